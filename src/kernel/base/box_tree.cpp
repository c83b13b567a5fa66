// The tree of boxes.
#define MAT_MODULE "mat/mat_int"
#include "kernel/base/box_tree.h"

namespace {

// Every second bit of the result is one of the 32 bits.
uint64_t spread(uint32_t v) {
    uint64_t s = v;
    s = (s | s << 16) & 0x0000ffff0000ffffu;
    s = (s | s << 8) & 0x00ff00ff00ff00ffu;
    s = (s | s << 4) & 0x0f0f0f0f0f0f0f0fu;
    s = (s | s << 2) & 0x3333333333333333u;
    return (s | s << 1) & 0x5555555555555555u;
}

// The Morton code of a box's centre: the bits of x and y interleaved, so that nearby boxes mostly have nearby codes.
uint64_t place_of(const mat__limits_t &box) {
    auto middle = [](int32_t a, int32_t b) { return static_cast<uint32_t>(mid_i32(a, b)) ^ 0x80000000u; };
    return spread(middle(box.x_min, box.x_max)) | spread(middle(box.y_min, box.y_max)) << 1;
}

}  // namespace

void mat_box_tree::pack(const mat_vector<item_t> &found, mat_vector<run_t> &runs) {
    items.clear();
    levels.clear();
    if (found.size() > FAN * FAN) {
        for (run_t &run : runs)
            run.place = place_of(found[run.first].close);
        std::sort(runs.begin(), runs.end(), [](const run_t &a, const run_t &b) {
            return a.place != b.place ? a.place < b.place : a.first < b.first;
        });
    }
    items.reserve(found.size());
    for (const run_t &run : runs) {
        items.insert(items.end(), found.begin() + static_cast<ptrdiff_t>(run.first),
                     found.begin() + static_cast<ptrdiff_t>(run.last));
    }

    auto boxes_around = [](const auto &below) {
        mat_vector<node_t> level((below.size() + FAN - 1) / FAN, node_t{MAT_NO_LIMITS, MAT_NO_LIMITS});
        for (size_t i = 0; i < below.size(); ++i) {
            widen(level[i / FAN].close, below[i].close);
            widen(level[i / FAN].rough, below[i].rough);
        }
        return level;
    };
    if (items.empty()) return;
    levels.push_back(boxes_around(items));
    while (levels.back().size() > 1)
        levels.push_back(boxes_around(levels.back()));
}
