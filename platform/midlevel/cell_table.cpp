// The cell tables and their ids.

#include <algorithm>
#include <new>

#include "cell_tree.h"
#include "key_places.h"
#include "vez/midlevel.h"

namespace cells {

namespace {

struct table_t {
    tree_t tree;
    key_places_t places;
    bool knows_places = false;  // only tables that keys are taken out of need to know

    bool learn_places();
    bool enter(box_t box, int32_t key);
    bool remove(int32_t key);
    void clear();
};

// Tables by id; a free place holds null. Ids are looked up far more often than made.
struct slot_t {
    table_t *table;
    int32_t next_free;
};

// The slots are never destroyed, since a host may still call while the process exits.
union kept_t {
    pool_t<slot_t> slots;
    kept_t() : slots() {}
    ~kept_t() {}
} kept;
pool_t<slot_t> &slots = kept.slots;
int32_t first_free = -1;

bool table_t::learn_places() {
    if (knows_places) return true;

    bool fits = true;
    tree.for_each_leaf([&](const leaf_t &leaf) {
        for (int i = 0; i < leaf.count && fits; ++i)
            fits = places.add(place_of(get(leaf.box, i), leaf.key[i]));
    });
    if (!fits) places.clear();
    knows_places = fits;
    return fits;
}

bool table_t::enter(box_t box, int32_t key) {
    const tree_t::entered entered = tree.enter(box, key);
    if (entered == tree_t::entered::yes && knows_places && !places.add(place_of(box, key))) {
        places.clear();
        knows_places = false;
    }
    return entered != tree_t::entered::no_memory;
}

bool table_t::remove(int32_t key) {
    if (!learn_places()) return false;

    places.take(key, [this](place_t place) { tree.remove(place); });
    return true;
}

void table_t::clear() {
    tree.clear();
    places.clear();
    knows_places = false;
}

table_t *table_of(int32_t id) {
    return id > 0 && id <= slots.size() ? slots[id - 1].table : nullptr;
}

int16_t cell(int32_t number) {
    return static_cast<int16_t>(std::clamp(number, INT16_MIN, INT16_MAX));
}

}  // namespace

}  // namespace cells

using namespace cells;

int32_t vez__2d_legal_id(int32_t id) {
    return table_of(id) != nullptr;
}

int32_t vez__2d_create(int32_t, int32_t, const int32_t *, int32_t *id) {
    if (!id || !slots.reserve(1)) return 1;
    void *block = vez__mem_malloc(sizeof(table_t), 1, __FILE__, __LINE__);
    if (reinterpret_cast<uintptr_t>(block) <= FAILED_ADDRESS) return 1;

    int32_t slot = first_free;
    if (slot >= 0) {
        first_free = slots[slot].next_free;
    } else {
        slot = slots.add();
    }
    slots[slot].table = new (block) table_t;
    *id = slot + 1;
    return 0;
}

int32_t vez__2d_delete(int32_t id) {
    table_t *table = table_of(id);
    if (!table) return 1;

    table->~table_t();
    vez__mem_free(table, 1, __FILE__, __LINE__);
    slots[id - 1] = {nullptr, first_free};
    first_free = id - 1;
    return 0;
}

int32_t vez__2d_clear(int32_t id) {
    table_t *table = table_of(id);
    if (!table) return 1;

    table->clear();
    return 0;
}

int32_t vez__2d_dup(int32_t id, int32_t *new_id) {
    const table_t *table = table_of(id);
    int32_t copy = 0;
    if (!table || !new_id || vez__2d_create(0, 0, nullptr, &copy) != 0) return 1;
    if (!table_of(copy)->tree.copy(table->tree)) {
        vez__2d_delete(copy);
        return 1;
    }
    *new_id = copy;
    return 0;
}

int32_t vez__2d_set_init_quant(int32_t id, int32_t n) {
    table_t *table = table_of(id);
    return !table || !table->tree.reserve(std::clamp(n, 0, 1000000));
}

int32_t vez__2d_update(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t key) {
    table_t *table = table_of(id);
    if (!table) return 1;

    if (x1 > x2 || y1 > y2) return 0;
    return !table->enter({cell(x1), cell(y1), cell(x2), cell(y2)}, key);
}

int32_t vez__2d_remove(int32_t id, int32_t key) {
    table_t *table = table_of(id);
    return !table || !table->remove(key);
}

int32_t vez__2d_find(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t, vez__sort_ind_list_t *list) {
    const table_t *table = table_of(id);
    if (!table || !list || list->magic != VEZ_SORT_IND_LIST_MAGIC) return 1;

    list->num = 0;
    if (x1 > x2 || y1 > y2) return 0;
    if (table->tree.find({cell(x1), cell(y1), cell(x2), cell(y2)}, *list) && sort_distinct(*list)) return 0;

    list->num = 0;
    return 1;
}

int32_t vez__2d_locate(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t mode,
                       vez__sort_ind_list_t *list) {
    return vez__2d_find(id, x1, y1, x2, y2, mode, list);
}

// The tables are in order at all times.
int32_t vez__2d_sort(int32_t id, int32_t) {
    return !table_of(id);
}

int32_t vez__2d_enable_sort(int32_t id, int32_t) {
    return !table_of(id);
}

int32_t vez__2d_get_info(int32_t id, int32_t *words) {
    const table_t *table = table_of(id);
    if (!table || !words) return 1;

    int32_t boxes = 0, groups = 0, fullest = 0;
    table->tree.for_each_leaf([&](const leaf_t &leaf) {
        boxes += leaf.count;
        ++groups;
        fullest = std::max(fullest, leaf.count);
    });
    words[0] = boxes;
    words[1] = groups;
    words[2] = fullest;
    words[3] = table->tree.levels();
    return 0;
}
