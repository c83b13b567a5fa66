// Numbers: one rule each for rounding, lengths, comparisons and cells.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "mat/types.h"

constexpr int32_t MAT_FAR = 2147483647;  // an empty minimum; a distance that was not measured
constexpr double MAT_PI = 3.141592653589793;
constexpr double MAT_SAME = 1e-6;  // doubles this close are equal

constexpr mat__limits_t MAT_NO_LIMITS = {MAT_FAR, MAT_FAR, -MAT_FAR, -MAT_FAR};
constexpr mat__limits_t MAT_EVERYWHERE = {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
constexpr mat__dlimits_t MAT_NO_DLIMITS = {2147483647.0, 2147483647.0, -2147483647.0, -2147483647.0};

// Toward zero; beyond 32 bits the nearest end of the range, and 0 for what is no number.
inline int32_t trunc_i32(double v) {
    if (v >= 2147483647.0) return INT32_MAX;
    if (v <= -2147483648.0) return INT32_MIN;
    return v == v ? static_cast<int32_t>(v) : 0;
}

// Half away from zero, with the same ends.
inline int32_t round_i32(double v) {
    return trunc_i32(v >= 0 ? v + 0.5 : v - 0.5);
}

inline mat__point_t round_point(const mat__dpoint_t &p) {
    return {round_i32(p.x), round_i32(p.y)};
}

inline mat__dpoint_t to_dpoint(const mat__point_t &p) {
    return {static_cast<double>(p.x), static_cast<double>(p.y)};
}

inline bool same(double a, double b) {
    return std::fabs(a - b) <= MAT_SAME;
}

inline bool same_point(const mat__point_t &a, const mat__point_t &b) {
    return a.x == b.x && a.y == b.y;
}

// Straight distance in doubles: no difference of coordinates overflows.
inline double point_dist(const mat__point_t &a, const mat__point_t &b) {
    const double dx = static_cast<double>(a.x) - b.x;
    const double dy = static_cast<double>(a.y) - b.y;
    return std::sqrt(dx * dx + dy * dy);
}

inline double point_dist(const mat__dpoint_t &a, const mat__dpoint_t &b) {
    const double dx = a.x - b.x;
    const double dy = a.y - b.y;
    return std::sqrt(dx * dx + dy * dy);
}

// The direction of (dx, dy) with length 1, exactly along an axis where it is that within MAT_SAME. (0, 0) points up.
inline mat__dpoint_t unit_dir(double dx, double dy) {
    if (-MAT_SAME < dx && dx < MAT_SAME) return {0, dy < 0 ? -1.0 : 1.0};
    if (-MAT_SAME < dy && dy < MAT_SAME) return {dx < 0 ? -1.0 : 1.0, 0};
    const double len = std::sqrt(dx * dx + dy * dy);
    return {dx / len, dy / len};
}

// A length rounded to an integer; lengths are never negative.
inline int32_t int_len(double len) {
    return trunc_i32(len + 0.5);
}

// (a + b) / 2 toward zero.
inline int32_t mid_i32(int32_t a, int32_t b) {
    return static_cast<int32_t>((static_cast<int64_t>(a) + b) / 2);
}

inline int32_t sat_i32(int64_t v) {
    return static_cast<int32_t>(std::clamp<int64_t>(v, INT32_MIN, INT32_MAX));
}

// The new capacity of an array of capacity `old` that was found full at `count` entries; it grows by `min_growth` or more.
inline int32_t grown(int32_t count, int32_t old, int32_t min_growth) {
    const int64_t more = std::max<int64_t>(min_growth, std::min<int64_t>(int64_t{2} * old, 1000000));
    return sat_i32(count + more);
}

constexpr int32_t MAT_CELL = 1 << 16;  // units across a cell of a cell table

// The cells of a box widened by one unit, so that boxes that touch at a cell border meet.
struct mat_cells_t {
    int32_t x1, y1, x2, y2;
};

inline int32_t cell_of(int64_t v) {
    return static_cast<int32_t>(std::clamp<int64_t>(v >> 16, INT16_MIN, INT16_MAX));
}

inline mat_cells_t cells_of(const mat__limits_t &box) {
    return {cell_of(int64_t{box.x_min} - 1), cell_of(int64_t{box.y_min} - 1), cell_of(int64_t{box.x_max} + 1),
            cell_of(int64_t{box.y_max} + 1)};
}

inline uint32_t width_word(mat__width_t w) {
    return w.r << 1 | w.cap;
}
