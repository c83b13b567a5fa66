// Closed boxes in integers. Sizes are taken in 64 bits, areas in doubles.
#pragma once

#include "kernel/base/num.h"

// Boxes that only touch meet too.
inline bool boxes_meet(const mat__limits_t &a, const mat__limits_t &b) {
    return std::max(a.x_min, b.x_min) <= std::min(a.x_max, b.x_max) &&
           std::max(a.y_min, b.y_min) <= std::min(a.y_max, b.y_max);
}

inline bool box_holds(const mat__limits_t &outer, const mat__limits_t &inner) {
    return outer.x_min <= inner.x_min && outer.y_min <= inner.y_min && outer.x_max >= inner.x_max &&
           outer.y_max >= inner.y_max;
}

inline void widen(mat__limits_t &box, const mat__limits_t &by) {
    box.x_min = std::min(box.x_min, by.x_min);
    box.y_min = std::min(box.y_min, by.y_min);
    box.x_max = std::max(box.x_max, by.x_max);
    box.y_max = std::max(box.y_max, by.y_max);
}

inline void widen(mat__limits_t &box, const mat__point_t &by) {
    widen(box, mat__limits_t{by.x, by.y, by.x, by.y});
}

// The box of two points.
inline mat__limits_t box_of(const mat__point_t &a, const mat__point_t &b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

inline mat__limits_t box_of(const mat__rect_t &rect) {
    const auto [pll, w, h] = rect;
    return {pll.x, pll.y, sat_i32(int64_t{pll.x} + w), sat_i32(int64_t{pll.y} + h)};
}

// A box grown by d on each side, kept within 32 bits.
inline mat__limits_t grown_box(const mat__limits_t &box, int64_t d) {
    return {sat_i32(box.x_min - d), sat_i32(box.y_min - d), sat_i32(box.x_max + d), sat_i32(box.y_max + d)};
}

// The square that reaches so far from a point on each side.
inline mat__limits_t box_around(const mat__point_t &p, int64_t reach = 0) {
    return grown_box({p.x, p.y, p.x, p.y}, reach);
}

// A box moved by whole units, kept within 32 bits.
inline mat__limits_t moved_box(const mat__limits_t &box, int64_t dx, int64_t dy) {
    return {sat_i32(box.x_min + dx), sat_i32(box.y_min + dy), sat_i32(box.x_max + dx), sat_i32(box.y_max + dy)};
}

// Whether a box is empty, a line or a point.
inline bool has_no_area(const mat__limits_t &box) {
    return box.x_min >= box.x_max || box.y_min >= box.y_max;
}

inline bool is_empty(const mat__limits_t &box) {
    return box.x_min > box.x_max || box.y_min > box.y_max;
}

inline bool box_holds(const mat__limits_t &box, const mat__point_t &p) {
    return box.x_min <= p.x && p.x <= box.x_max && box.y_min <= p.y && p.y <= box.y_max;
}

// The point of a box that is nearest to p.
inline mat__point_t nearest_in(const mat__limits_t &box, const mat__point_t &p) {
    return {std::clamp(p.x, box.x_min, box.x_max), std::clamp(p.y, box.y_min, box.y_max)};
}

// The part that two boxes have in common; it is empty when they do not meet.
inline mat__limits_t common_box(const mat__limits_t &a, const mat__limits_t &b) {
    return {std::max(a.x_min, b.x_min), std::max(a.y_min, b.y_min), std::min(a.x_max, b.x_max),
            std::min(a.y_max, b.y_max)};
}

inline int64_t width_of(const mat__limits_t &box) {
    return int64_t{box.x_max} - box.x_min;
}

inline int64_t height_of(const mat__limits_t &box) {
    return int64_t{box.y_max} - box.y_min;
}

// The squared distance between two boxes, 0 where they meet.
inline double squared_gap(const mat__limits_t &a, const mat__limits_t &b) {
    const int64_t dx = std::max(int64_t{a.x_min} - b.x_max, int64_t{b.x_min} - a.x_max);
    const int64_t dy = std::max(int64_t{a.y_min} - b.y_max, int64_t{b.y_min} - a.y_max);
    const double gap_x = dx > 0 ? static_cast<double>(dx) : 0, gap_y = dy > 0 ? static_cast<double>(dy) : 0;
    return gap_x * gap_x + gap_y * gap_y;
}

inline int64_t smaller_side(const mat__limits_t &box) {
    return std::min(width_of(box), height_of(box));
}

inline int64_t larger_side(const mat__limits_t &box) {
    return std::max(width_of(box), height_of(box));
}

inline double area_of(const mat__limits_t &box) {
    return static_cast<double>(width_of(box)) * static_cast<double>(height_of(box));
}

// The middle, truncated toward zero.
inline mat__point_t centre_of(const mat__limits_t &box) {
    return {mid_i32(box.x_min, box.x_max), mid_i32(box.y_min, box.y_max)};
}
