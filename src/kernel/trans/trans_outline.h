// Outlines: the boundary of a shape as points, segments, curves and circles. Every builder empties the outline first,
// but for the one that takes an arc's boundary from its contour, which appends.
#pragma once

#include "mat/trans.h"

// The same in doubles.
struct mat__doutline_t {
    mat__dshape_t *s;
    int32_t num;
    int32_t alloc;
    mat__limits_t limits;
};

int32_t mat_trans_point_outline(const mat__point_t &point, mat__outline_t &outline);
int32_t mat_trans_seg_outline(const mat__seg_t &seg, mat__outline_t &outline);
int32_t mat_trans_curve_outline(const mat__curve_t &curve, mat__outline_t &outline);
int32_t mat_trans_circle_outline(const mat__circle_t &circle, mat__outline_t &outline);
int32_t mat_trans_rect_outline(const mat__rect_t &rect, mat__outline_t &outline);
int32_t mat_trans_square_outline(const mat__square_t &square, mat__outline_t &outline);
int32_t mat_trans_arc_outline(const mat__arc_t &arc, mat__outline_t &outline);
int32_t mat_trans_arc_doutline(const mat__arc_t &arc, mat__doutline_t &outline);
int32_t mat_trans_arc_outline_from_cont(const mat__arc_t &arc, mat__outline_t &outline);

// Appends the primitives of an outline to one in doubles.
int32_t mat_trans_outline_to_doutline(const mat__outline_t &outline, mat__doutline_t &doutline);

// An outline that frees itself: a local one, or a static one that each call fills again.
struct mat_outline_holder : mat__outline_t {
    mat_outline_holder() : mat__outline_t{} {}
    ~mat_outline_holder() { mat__trans_destruct(this); }
};

// The builder for each body.
inline int32_t outline_of(const mat__point_t &shape, mat__outline_t *o) {
    return mat_trans_point_outline(shape, *o);
}
inline int32_t outline_of(const mat__seg_t &shape, mat__outline_t *o) {
    return mat_trans_seg_outline(shape, *o);
}
inline int32_t outline_of(const mat__curve_t &shape, mat__outline_t *o) {
    return mat_trans_curve_outline(shape, *o);
}
inline int32_t outline_of(const mat__line_t &shape, mat__outline_t *o) {
    return mat__trans_line_outline(&shape, o);
}
inline int32_t outline_of(const mat__circle_t &shape, mat__outline_t *o) {
    return mat_trans_circle_outline(shape, *o);
}
inline int32_t outline_of(const mat__square_t &shape, mat__outline_t *o) {
    return mat_trans_square_outline(shape, *o);
}
inline int32_t outline_of(const mat__rect_t &shape, mat__outline_t *o) {
    return mat_trans_rect_outline(shape, *o);
}
inline int32_t outline_of(const mat__arc_t &shape, mat__outline_t *o) {
    return mat_trans_arc_outline(shape, *o);
}
