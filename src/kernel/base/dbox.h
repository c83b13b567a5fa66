// Closed boxes in doubles.
#pragma once

#include "kernel/base/num.h"

inline mat__dlimits_t dbox_of(const mat__dpoint_t &a, const mat__dpoint_t &b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

inline mat__dlimits_t to_dbox(const mat__limits_t &box) {
    return {double(box.x_min), double(box.y_min), double(box.x_max), double(box.y_max)};
}

inline mat__limits_t rounded_box(const mat__dlimits_t &box) {
    return {round_i32(box.x_min), round_i32(box.y_min), round_i32(box.x_max), round_i32(box.y_max)};
}

inline mat__dlimits_t box_around(const mat__dpoint_t &p, double reach = 0) {
    return {p.x - reach, p.y - reach, p.x + reach, p.y + reach};
}

inline void widen(mat__dlimits_t &box, const mat__dlimits_t &by) {
    box = {std::min(box.x_min, by.x_min), std::min(box.y_min, by.y_min), std::max(box.x_max, by.x_max),
           std::max(box.y_max, by.y_max)};
}

inline mat__dlimits_t grown_dbox(const mat__dlimits_t &box, double d) {
    return {box.x_min - d, box.y_min - d, box.x_max + d, box.y_max + d};
}

inline bool boxes_meet(const mat__dlimits_t &a, const mat__dlimits_t &b) {
    return a.x_min <= b.x_max && b.x_min <= a.x_max && a.y_min <= b.y_max && b.y_min <= a.y_max;
}

// Whether a point lies in a box or within MAT_SAME of it.
inline bool box_reaches(const mat__dlimits_t &box, const mat__dpoint_t &p) {
    return p.x >= box.x_min - MAT_SAME && p.x <= box.x_max + MAT_SAME && p.y >= box.y_min - MAT_SAME &&
           p.y <= box.y_max + MAT_SAME;
}

// Whether a box lies inside another one, clear of its sides by more than MAT_SAME.
inline bool is_well_inside(const mat__dlimits_t &inner, const mat__dlimits_t &outer) {
    return inner.x_min > outer.x_min + MAT_SAME && inner.y_min > outer.y_min + MAT_SAME &&
           inner.x_max < outer.x_max - MAT_SAME && inner.y_max < outer.y_max - MAT_SAME;
}

// Whether two boxes are more than a gap apart in x or in y.
inline bool boxes_apart(const mat__dlimits_t &a, const mat__dlimits_t &b, double gap = MAT_SAME) {
    return b.x_min - a.x_max > gap || a.x_min - b.x_max > gap || b.y_min - a.y_max > gap || a.y_min - b.y_max > gap;
}

inline mat_cells_t cells_of(const mat__dlimits_t &box) {
    return cells_of(
        mat__limits_t{trunc_i32(box.x_min), trunc_i32(box.y_min), trunc_i32(box.x_max), trunc_i32(box.y_max)});
}
