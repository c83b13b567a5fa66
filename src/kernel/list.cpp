// Lists of shapes that share the contours they hold.
#define MAT_MODULE "mat/mat_list"
#include "mat/list.h"

#include "kernel/base/memory.h"
#include "kernel/base/num.h"
#include "mat/cont.h"

// clang-format off
#define IS_LIST(l) (IS_PTR(l) && l->magic == MAT_LIST_MAGIC)
// clang-format on

namespace {

bool holds_cont(const mat__list_entry_t &entry) {
    return !entry.deleted && entry.shape.type == MAT_SHAPE_CONT;
}

// Releases the contours and keeps the buffer. What was released is marked, so that a list that failed halfway can be
// emptied again.
int32_t mat_list_clear(mat__list_t &list) {
    for (int32_t i = 0; list.ncont > 0 && i < list.list_size; ++i) {
        mat__list_entry_t &entry = list.buffer[i];
        if (!holds_cont(entry)) continue;
        TRY(mat__cont_free(entry.shape.s.cont));
        entry.deleted = 1;
        --list.count;
        --list.ncont;
    }
    list.list_size = list.count = list.ncont = 0;
    return 0;
}

int32_t grow_to(mat__list_t &list, int32_t alloc) {
    mat__list_entry_t *larger = RESIZE_ARRAY(list.buffer, alloc);
    CHECK_ALLOC_AS(larger, "((ullong)(_new_buf) > 1000)");
    list.buffer = larger;
    list.alloc = alloc;
    return 0;
}

// Appends to a list with spare capacity. An entry with a contour counts only once it holds its reference.
int32_t put(mat__list_t &list, const mat__shape_t &shape) {
    mat__list_entry_t &entry = list.buffer[list.list_size];
    entry = {shape, 0};
    if (shape.type == MAT_SHAPE_CONT) {
        TRY(vez__mem_link_add(shape.s.cont));
        ++list.ncont;
    }
    ++list.count;
    ++list.list_size;
    return 0;
}

}  // namespace

int32_t mat__list_create(mat__list_t *list) {
    CHECK(IS_PTR(list));

    if (list->magic == MAT_LIST_MAGIC) return mat_list_clear(*list);
    *list = {};
    list->magic = MAT_LIST_MAGIC;
    return 0;
}

int32_t mat__list_add_shape(mat__list_t *list, const mat__shape_t *shape) {
    CHECK(IS_LIST(list) && IS_PTR(shape));

    const mat__shape_t copy = *shape;  // it may be an entry of this list
    if (list->list_size >= list->alloc) TRY(grow_to(*list, grown(list->list_size, list->alloc, 20)));
    return put(*list, copy);
}

int32_t mat__list_get_shape(const mat__list_t *list, int32_t *serial_p, mat__shape_t *shape_p) {
    CHECK(IS_LIST(list) && IS_PTR(serial_p) && IS_PTR(shape_p) && *serial_p >= 0);

    int32_t i = *serial_p;
    while (i < list->list_size && list->buffer[i].deleted)
        ++i;
    *serial_p = i < list->list_size ? i + 1 : -1;
    if (*serial_p != -1) *shape_p = list->buffer[i].shape;
    return 0;
}

int32_t mat__list_append(mat__list_t *list1, const mat__list_t *list2) {
    CHECK(IS_LIST(list1) && IS_LIST(list2));

    const int64_t needed = int64_t{list1->list_size} + list2->count;
    if (needed > list1->alloc) TRY(grow_to(*list1, sat_i32(needed)));
    const int32_t end = list2->list_size;
    for (int32_t i = 0; i < end; ++i) {
        if (!list2->buffer[i].deleted) TRY(put(*list1, mat__shape_t(list2->buffer[i].shape)));
    }
    return 0;
}
