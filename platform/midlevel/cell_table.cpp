// 2-D cell tables.

#include <algorithm>
#include <map>
#include <memory>
#include <new>
#include <vector>

#include "vez/midlevel.h"

namespace {

struct entry_t {
    int32_t x1, y1, x2, y2, key;
};
using table_t = std::vector<entry_t>;

std::vector<std::unique_ptr<table_t>> tables;

}  // namespace

int32_t vez__2d_legal_id(int32_t id) {
    return id > 0 && static_cast<size_t>(id) <= tables.size() && tables[id - 1];
}

int32_t vez__2d_create(int32_t, int32_t, const int32_t *, int32_t *id) try {
    if (!id) return 1;
    auto free_place = std::find(tables.begin(), tables.end(), nullptr);
    if (free_place == tables.end()) free_place = tables.emplace(tables.end());
    *free_place = std::make_unique<table_t>();
    *id = static_cast<int32_t>(free_place - tables.begin()) + 1;
    return 0;
} catch (const std::bad_alloc &) {
    return 1;
}

int32_t vez__2d_delete(int32_t id) {
    if (!vez__2d_legal_id(id)) return 1;
    tables[id - 1].reset();
    return 0;
}

int32_t vez__2d_clear(int32_t id) {
    if (!vez__2d_legal_id(id)) return 1;
    tables[id - 1]->clear();
    return 0;
}

int32_t vez__2d_dup(int32_t id, int32_t *new_id) try {
    if (!vez__2d_legal_id(id) || vez__2d_create(0, 0, nullptr, new_id) != 0) return 1;
    *tables[*new_id - 1] = *tables[id - 1];
    return 0;
} catch (const std::bad_alloc &) {
    return 1;
}

int32_t vez__2d_set_init_quant(int32_t id, int32_t) {
    return !vez__2d_legal_id(id);
}

int32_t vez__2d_update(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t key) try {
    if (!vez__2d_legal_id(id)) return 1;
    if (x1 > x2 || y1 > y2) return 0;
    tables[id - 1]->push_back({std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2), key});
    return 0;
} catch (const std::bad_alloc &) {
    return 1;
}

int32_t vez__2d_remove(int32_t id, int32_t key) {
    if (!vez__2d_legal_id(id)) return 1;
    std::erase_if(*tables[id - 1], [=](const entry_t &entry) { return entry.key == key; });
    return 0;
}

int32_t vez__2d_find(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t, vez__sort_ind_list_t *list) {
    if (!vez__2d_legal_id(id) || !list) return 1;
    vez__sort_ind_list_clear(list);
    for (const entry_t &entry : *tables[id - 1]) {
        if (entry.x1 > x2 || entry.x2 < x1 || entry.y1 > y2 || entry.y2 < y1) continue;
        if (vez__sort_ind_list_add(list, entry.key) != 0) return 1;
    }
    list->num = static_cast<int32_t>(std::unique(list->ind, list->ind + list->num) - list->ind);
    return 0;
}

int32_t vez__2d_locate(int32_t id, int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t mode,
                       vez__sort_ind_list_t *list) {
    return vez__2d_find(id, x1, y1, x2, y2, mode, list);
}

int32_t vez__2d_sort(int32_t id, int32_t) {
    return !vez__2d_legal_id(id);
}

int32_t vez__2d_enable_sort(int32_t id, int32_t) {
    return !vez__2d_legal_id(id);
}

int32_t vez__2d_get_info(int32_t id, int32_t *words) {
    if (!vez__2d_legal_id(id) || !words) return 1;
    const int32_t count = static_cast<int32_t>(tables[id - 1]->size());
    words[0] = words[2] = words[3] = count;
    words[1] = count > 0;
    return 0;
}
