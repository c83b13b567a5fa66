// Conservative bounding boxes that cost a few additions. They reject most pairs before any exact test.
#pragma once

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "mat/trans.h"

inline mat__limits_t rough_box(const mat__seg_t &s) {
    return box_of(s.ps, s.pe);
}

// 1.42 covers the corners of a square cap.
inline mat__limits_t rough_box(const mat__line_t &l) {
    return grown_box(rough_box(l.seg), l.w.cap ? static_cast<int64_t>(l.w.r * 1.42) : l.w.r);
}

inline mat__limits_t rough_box(const mat__circle_t &c) {
    return box_around(c.pc, c.r);
}

inline mat__limits_t rough_box(const mat__square_t &s) {
    return box_around(s.pc, s.r);
}

inline mat__limits_t rough_box(const mat__rect_t &r) {
    return box_of(r);
}

// The Manhattan distance from the centre to an end is never less than the radius, so no square root is needed. 2 covers
// ends that lie off the circle by their rounding.
inline mat__limits_t rough_box(const mat__curve_t &c) {
    auto manhattan = [&](const mat__point_t &p) {
        return std::abs(int64_t{p.x} - c.pc.x) + std::abs(int64_t{p.y} - c.pc.y);
    };
    return box_around(c.pc, std::min(manhattan(c.ps), manhattan(c.pe)) + 2);
}

// A stroked arc takes its real box, which may fail: a status, and the box out. The same form for any other shape.
inline int32_t rough_box(const mat__arc_t &a, mat__limits_t *box) {
    const int32_t status = mat__trans_curve_limits(arc_curve(&a), box);
    if (status == 0) *box = grown_box(*box, a.w.r);
    return status;
}

template <class Shape>
int32_t rough_box(const Shape &shape, mat__limits_t *box) {
    *box = rough_box(shape);
    return 0;
}
