// Shape records made from their bodies, all other words 0. Radii and half widths are in board units.
#pragma once

#include <cstring>

#include "kernel/base/records.h"

inline mat__width_t width_of_stroke(int32_t half_width, mat__cap_t cap = MAT_CAP_ROUND) {
    return {static_cast<uint32_t>(cap), static_cast<uint32_t>(half_width)};
}

inline mat__shape_t blank_shape(mat__shape_type_t type) {
    mat__shape_t shape;
    std::memset(&shape, 0, sizeof shape);
    shape.type = type;
    return shape;
}

inline mat__shape_t shape_of(const mat__point_t &point) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_POINT);
    shape.s.point = point;
    return shape;
}

inline mat__shape_t shape_of(const mat__seg_t &seg) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_SEG);
    shape.s.seg = seg;
    return shape;
}

inline mat__shape_t shape_of(const mat__curve_t &curve) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_CURVE);
    shape.s.curve = curve;
    return shape;
}

inline mat__shape_t shape_of(const mat__line_t &line) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_LINE);
    shape.s.line = line;
    return shape;
}

inline mat__shape_t shape_of(const mat__circle_t &circle) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_CIRCLE);
    shape.s.circle = circle;
    return shape;
}

inline mat__shape_t shape_of(const mat__square_t &square) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_SQUARE);
    shape.s.square = square;
    return shape;
}

inline mat__shape_t shape_of(const mat__rect_t &rect) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_RECT);
    shape.s.rect = rect;
    return shape;
}

inline mat__shape_t shape_of(const mat__arc_t &arc) {
    mat__shape_t shape = blank_shape(MAT_SHAPE_ARC);
    shape.s.arc = arc;
    return shape;
}

// An edge record drawn with a pen, as a line or an arc shape.
inline mat__shape_t stroke_of(const mat__cont_rec_t &edge, mat__width_t w) {
    if (edge.flags.type == MAT_CONT_TYPE_SEG) return shape_of(mat__line_t{edge.e.seg, w});
    const mat__curve_t &curve = edge.e.curve;
    return shape_of(mat__arc_t{curve.ps, curve.pe, curve.pc, curve.flags, w});
}
