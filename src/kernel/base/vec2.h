// Vectors of the plane: mat__dpoint_t with operators, and the exact turn of integer points.
#pragma once

#include "kernel/base/num.h"

inline mat__dpoint_t operator+(const mat__dpoint_t &u, const mat__dpoint_t &v) {
    return {u.x + v.x, u.y + v.y};
}

inline mat__dpoint_t operator-(const mat__dpoint_t &u, const mat__dpoint_t &v) {
    return {u.x - v.x, u.y - v.y};
}

inline mat__dpoint_t operator-(const mat__dpoint_t &v) {
    return {-v.x, -v.y};
}

inline mat__dpoint_t operator*(const mat__dpoint_t &v, double k) {
    return {v.x * k, v.y * k};
}

inline mat__dpoint_t operator*(double k, const mat__dpoint_t &v) {
    return v * k;
}

inline mat__dpoint_t operator/(const mat__dpoint_t &v, double k) {
    return {v.x / k, v.y / k};
}

// The vector from one integer point to another. It is exact: no difference of coordinates overflows.
inline mat__dpoint_t between(const mat__point_t &from, const mat__point_t &to) {
    return to_dpoint(to) - to_dpoint(from);
}

inline double dot(const mat__dpoint_t &u, const mat__dpoint_t &v) {
    return u.x * v.x + u.y * v.y;
}

// Above 0 when v turns left (counter-clockwise) from u.
inline double cross(const mat__dpoint_t &u, const mat__dpoint_t &v) {
    return u.x * v.y - u.y * v.x;
}

inline double length(const mat__dpoint_t &v) {
    return std::sqrt(dot(v, v));
}

// The vector turned counter-clockwise by a quarter turn.
inline mat__dpoint_t left_normal(const mat__dpoint_t &v) {
    return {-v.y, v.x};
}

inline mat__dpoint_t midpoint(const mat__dpoint_t &a, const mat__dpoint_t &b) {
    return (a + b) / 2;
}

// Whether two points agree within a tolerance in each coordinate.
inline bool same_dpoint(const mat__dpoint_t &a, const mat__dpoint_t &b, double tolerance = MAT_SAME) {
    return std::fabs(a.x - b.x) <= tolerance && std::fabs(a.y - b.y) <= tolerance;
}

// The distance from p to the segment from a to b.
inline double dist_from_seg(const mat__dpoint_t &p, const mat__dpoint_t &a, const mat__dpoint_t &b) {
    const mat__dpoint_t along = b - a;
    const double len2 = dot(along, along);
    const double t = len2 > 0 ? std::clamp(dot(p - a, along) / len2, 0.0, 1.0) : 0;
    return point_dist(p, a + t * along);
}

// Whether p lies to the right of the line from a to b. The products are rounded to doubles, unlike those of exact_turn.
inline bool lies_right(const mat__point_t &a, const mat__point_t &b, const mat__point_t &p) {
    return cross(between(a, b), between(a, p)) < 0;
}

// 1, 0 or -1: c lies left of the line from a to b, on it, or right of it. The answer is exact.
inline int32_t exact_turn(const mat__point_t &a, const mat__point_t &b, const mat__point_t &c) {
    const __int128 left = __int128{int64_t{b.x} - a.x} * (int64_t{c.y} - a.y);
    const __int128 right = __int128{int64_t{b.y} - a.y} * (int64_t{c.x} - a.x);
    return (left > right) - (left < right);
}
