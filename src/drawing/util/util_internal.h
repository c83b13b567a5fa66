// What the shape utilities share.
//
//     util_edge.cpp                           ends, lengths and centres of single edges
//     util_thick.cpp                          shapes and contours made wider
//     util_compare.cpp                        comparison and simplification
//     util_repair.cpp                         contours repaired and rebuilt
//     util_dash.cpp                           dashes and hatches
//     util_outline.cpp, util_outline_join.cpp the outline of a drawing
//     util_rout.h                             the profile of a rout path, in several files
//     util_drive.cpp                          copies of a contour along a path
//
// Functions that take or fill vectors throw when there is no memory.
#pragma once

#include "drawing/pline/pline.h"
#include "kernel/base/shapes.h"
#include "mat/util.h"

using mat_util_shapes_t = mat_vector<mat__shape_t>;
using mat_util_shape_span_t = std::span<const mat__shape_t>;

// ---- Edge shapes ----

// Of a LINE or ARC.
inline mat__width_t &pen_of(mat__shape_t &stroke) {
    return stroke.type == MAT_SHAPE_LINE ? stroke.s.line.w : stroke.s.arc.w;
}

inline mat__shape_t skeleton_of(const mat__shape_t &edge) {
    return is_straight(edge) ? shape_of(edge.s.seg) : shape_of(edge.s.curve);
}

// An edge drawn with another pen.
inline mat__shape_t stroked(const mat__shape_t &edge, mat__width_t pen) {
    if (is_straight(edge)) return shape_of(mat__line_t{edge.s.seg, pen});
    const mat__curve_t &curve = edge.s.curve;
    return shape_of(mat__arc_t{curve.ps, curve.pe, curve.pc, curve.flags, pen});
}

inline void mat_util_reverse_edge(mat__shape_t &edge) {
    std::swap(ends_of(edge).ps, ends_of(edge).pe);
    if (is_curved(edge)) edge.s.curve.flags.cw = !edge.s.curve.flags.cw;
}

// The arguments `end` and `mode` of mat__util_enlarge_edge.
constexpr int32_t AT_START = 1, AT_END = 2;
constexpr int32_t BY_LENGTH = 0, BY_ANGLE = 1;

// ---- Owners ----

// A shape with its contour, if it has one.
struct mat_util_shape_holder : mat__shape_t, mat_no_copy {
    mat_util_shape_holder() : mat__shape_t() {}
    ~mat_util_shape_holder() {
        if (type == MAT_SHAPE_CONT) mat__cont_free(s.cont);
    }
    mat__shape_t release() { return std::exchange<mat__shape_t>(*this, {}); }
};

// Overwrites `copy` with a shape, whose contour is duplicated. A failure leaves it as it was.
int32_t mat_util_copy_shape(const mat__shape_t &shape, mat__shape_t &copy);

// The polygons of the closed polylines.
inline int32_t polygons_of(mat__pline_set_t &set, mat_cont_array &polys) {
    int32_t *ids = nullptr;
    TRY(mat__pline_plines2polys(&set, 1, 0, &polys.items, &ids, &polys.num));
    FREE_ARRAY(ids);
    return 0;
}

// ---- Outlines ----

// Whether a contour, which may be null, is large enough to be the outline of a drawing whose box has this area.
bool mat_util_outline_accept(const mat__cont_rec_t *cont, double box_area, int32_t mode);

// A copy of the largest acceptable polygon. It stays null when there is none, or a second one of comparable size.
int32_t mat_util_largest_poly(const mat__cont_rec_t *cont, int32_t mode, double box_area, mat_cont_holder &largest);

// The outer boundary of the shapes that touch each other, with `box` around all shapes. It stays null if there is none.
int32_t mat_util_join_shapes(mat_util_shape_span_t shapes, const mat__limits_t &box, int32_t tol, int32_t rounds,
                             int32_t mode, mat_cont_holder &outline);
