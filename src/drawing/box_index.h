// Numbered boxes that may change, for the loops of this layer that would otherwise visit all pairs.
#pragma once

#include "kernel/base/holders.h"

// The functions return a status, and also throw when there is no memory.
class mat_box_index {
public:
    // The boxes get the numbers 0, 1, 2 and so on. An empty one is never found.
    int32_t build(mat_vector<mat__limits_t> all) {
        boxes = std::move(all);
        if (!has_table()) return 0;
        TRY(table.create(std::ssize(boxes)));
        for (int32_t i = 0; i < std::ssize(boxes); ++i)
            TRY(change(i, boxes[i]));
        return 0;
    }

    int32_t change(int32_t number, const mat__limits_t &box) {
        boxes[number] = box;
        return has_table() && !is_empty(box) ? table.enter(cells_of(box), number) : 0;
    }

    const mat__limits_t &operator[](int32_t number) const { return boxes[number]; }

    // Replaces the content of `found` by the numbers of the boxes that meet one, in ascending order.
    int32_t find(const mat__limits_t &box, mat_vector<int32_t> &found) {
        found.clear();
        auto consider = [&](int32_t number) {
            if (boxes_meet(box, boxes[number])) found.push_back(number);
        };
        if (has_table()) {
            TRY(table.find(cells_of(box), keys));
            std::for_each(keys.begin(), keys.end(), consider);
        } else {
            for (int32_t i = 0; i < std::ssize(boxes); ++i)
                consider(i);
        }
        return 0;
    }

private:
    static constexpr size_t FEW = 256;  // So many boxes are scanned faster than a cell table is searched.
    bool has_table() const { return boxes.size() > FEW; }

    mat_vector<mat__limits_t> boxes;
    mat_cell_table table;
    mat_ind_list keys;
};
