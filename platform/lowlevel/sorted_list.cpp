// Sorted index lists.

#include <algorithm>
#include <cstring>

#include "vez/lowlevel.h"

namespace {

constexpr uintptr_t FAILED_ADDRESS = 1000;  // an allocation that failed gives at most this

bool allocate(vez__sort_ind_list_t *list, int32_t capacity) {
    void *block = vez__mem_realloc(list->ind, sizeof(int32_t) * static_cast<size_t>(capacity), 1, __FILE__, __LINE__);
    if (reinterpret_cast<uintptr_t>(block) <= FAILED_ADDRESS) return false;

    list->ind = static_cast<int32_t *>(block);
    list->alloc = capacity;
    return true;
}

}  // namespace

int32_t vez__sort_ind_list_construct(vez__sort_ind_list_t *list, int32_t capacity, int32_t growth) {
    if (!list) return 1;

    *list = {nullptr, 0, 0, std::max(growth, 1), 0};
    if (!allocate(list, std::max(capacity, 1))) return 1;
    list->magic = VEZ_SORT_IND_LIST_MAGIC;
    return 0;
}

void vez__sort_ind_list_destruct(vez__sort_ind_list_t *list) {
    if (!list || list->magic != VEZ_SORT_IND_LIST_MAGIC) return;

    vez__mem_free(list->ind, 1, __FILE__, __LINE__);
    *list = {};
}

void vez__sort_ind_list_clear(vez__sort_ind_list_t *list) {
    if (list) list->num = 0;
}

int32_t vez__sort_ind_list_add(vez__sort_ind_list_t *list, int32_t value) {
    if (!list || list->magic != VEZ_SORT_IND_LIST_MAGIC) return 1;
    if (list->num >= list->alloc) {
        const int64_t wanted = int64_t{list->num} + std::max(list->growth, list->num / 2);
        if (list->num == INT32_MAX) return 1;
        if (!allocate(list, static_cast<int32_t>(std::min<int64_t>(wanted, INT32_MAX)))) return 1;
    }

    int32_t *end = list->ind + list->num++;
    if (end == list->ind || end[-1] <= value) {
        *end = value;
        return 0;
    }
    int32_t *place = std::upper_bound(list->ind, end, value);
    std::memmove(place + 1, place, sizeof(int32_t) * static_cast<size_t>(end - place));
    *place = value;
    return 0;
}

int32_t vez__sort_ind_list_dup(const vez__sort_ind_list_t *from, vez__sort_ind_list_t *to) {
    if (!from || !to || from->magic != VEZ_SORT_IND_LIST_MAGIC) return 1;
    if (vez__sort_ind_list_construct(to, std::max(from->num, from->alloc), from->growth) != 0) return 1;

    vez__mem_memcpy(to->ind, from->ind, sizeof(int32_t) * static_cast<size_t>(from->num));
    to->num = from->num;
    return 0;
}
