// Numbers: one rule each for rounding, lengths, comparisons and cells.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "mat/types.h"
#include "quelm/portable.h"

constexpr int32_t MAT_FAR = 2147483647;  // an empty minimum; a distance that was not measured
constexpr double MAT_PI = 3.141592653589793;
constexpr double MAT_FULL_TURN = 2 * MAT_PI;
constexpr double MAT_SAME = 1e-6;  // doubles this close are equal

constexpr int32_t MAT_MIL = 10160;  // board units in a thousandth of an inch
constexpr double MAT_UNITS_PER_INCH = 1000 * MAT_MIL, MAT_MM_PER_INCH = 25.4;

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

inline mat__point_t trunc_point(const mat__dpoint_t &p) {
    return {trunc_i32(p.x), trunc_i32(p.y)};
}

// Whether a point lies within the coordinate range, its ends included; one that is no number does not.
inline bool fits_i32(const mat__dpoint_t &p) {
    return std::fabs(p.x) <= MAT_FAR && std::fabs(p.y) <= MAT_FAR;
}

// The same without the ends, at which a saturated coordinate cannot be told from a true one.
inline bool strictly_fits_i32(const mat__dpoint_t &p) {
    return std::fabs(p.x) < MAT_FAR && std::fabs(p.y) < MAT_FAR;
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

// The larger of the differences in x and in y.
inline int64_t chebyshev_dist(const mat__point_t &a, const mat__point_t &b) {
    return std::max(std::abs(int64_t{a.x} - b.x), std::abs(int64_t{a.y} - b.y));
}

// Whether two points differ by no more than a tolerance in each coordinate.
inline bool within(const mat__point_t &a, const mat__point_t &b, int64_t tolerance) {
    return chebyshev_dist(a, b) <= tolerance;
}

// Squared distances tell lengths apart whose square roots are equal in doubles.
inline double squared_dist(const mat__point_t &a, const mat__point_t &b) {
    const double dx = static_cast<double>(a.x) - b.x;
    const double dy = static_cast<double>(a.y) - b.y;
    return dx * dx + dy * dy;
}

// Straight distance in doubles: no difference of coordinates overflows.
inline double point_dist(const mat__point_t &a, const mat__point_t &b) {
    return std::sqrt(squared_dist(a, b));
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

// The distance of two points, rounded; at most MAT_FAR.
inline int32_t rounded_dist(const mat__point_t &a, const mat__point_t &b) {
    return int_len(point_dist(a, b));
}

// The distance plus 0.5, for lengths that are compared or computed with first and truncated later.
inline double biased_dist(const mat__point_t &a, const mat__point_t &b) {
    return point_dist(a, b) + 0.5;
}

// The rounded distance without an upper bound: two points can be further apart than MAT_FAR.
inline double wide_rounded_dist(const mat__point_t &a, const mat__point_t &b) {
    return std::trunc(biased_dist(a, b));
}

// (a + b) / 2 toward zero.
inline int32_t mid_i32(int32_t a, int32_t b) {
    return static_cast<int32_t>((static_cast<int64_t>(a) + b) / 2);
}

inline mat__point_t int_midpoint(const mat__point_t &a, const mat__point_t &b) {
    return {mid_i32(a.x, b.x), mid_i32(a.y, b.y)};
}

// Whether a value lies between two others, which may come in either order, or equals one.
inline bool is_between(int32_t v, int32_t a, int32_t b) {
    return std::min(a, b) <= v && v <= std::max(a, b);
}

inline int32_t sat_i32(int64_t v) {
    return static_cast<int32_t>(std::clamp<int64_t>(v, INT32_MIN, INT32_MAX));
}

// The absolute value; that of INT32_MIN is INT32_MAX.
inline int32_t abs_i32(int32_t v) {
    return sat_i32(std::abs(int64_t{v}));
}

// A point moved by whole units, kept within 32 bits.
inline mat__point_t moved_point(const mat__point_t &p, int64_t dx, int64_t dy) {
    return {sat_i32(p.x + dx), sat_i32(p.y + dy)};
}

// The new capacity of an array of capacity `old` that was found full at `count` entries; it grows by `min_growth` or
// more.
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
