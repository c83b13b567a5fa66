// Shapes for tests. r is a radius or a half width.
#pragma once

#include "kernel/base/shapes.h"
#include "mat/trans.h"

namespace test {

// With 400000 units in an MM, int32_t coordinates reach about 5368 MM to either side of 0.
constexpr int32_t MIL = MAT_MIL, MM = 400000;

inline mat__shape_t point(mat__point_t p) {
    return shape_of(p);
}

inline mat__shape_t seg(mat__point_t ps, mat__point_t pe) {
    return shape_of(mat__seg_t{ps, pe});
}

// Equal ps and pe make a full circle in the drawing code.
inline mat__shape_t curve(mat__point_t ps, mat__point_t pe, mat__point_t pc, bool cw) {
    return shape_of(mat__curve_t{ps, pe, pc, {cw, 0, 0}});
}

// r is half the width of the stroke, so a line with r of 50 is 100 wide.
inline mat__shape_t line(mat__point_t ps, mat__point_t pe, int32_t r, mat__cap_t cap = MAT_CAP_ROUND) {
    return shape_of(mat__line_t{{ps, pe}, width_of_stroke(r, cap)});
}

inline mat__shape_t arc(mat__point_t ps, mat__point_t pe, mat__point_t pc, bool cw, int32_t r,
                        mat__cap_t cap = MAT_CAP_ROUND) {
    return shape_of(mat__arc_t{ps, pe, pc, {cw, 0, 0}, width_of_stroke(r, cap)});
}

inline mat__shape_t circle(mat__point_t pc, int32_t r) {
    return shape_of(mat__circle_t{pc, r});
}

inline mat__shape_t square(mat__point_t pc, int32_t r) {
    return shape_of(mat__square_t{pc, r});
}

// Placed by its lower left corner, unlike square() and circle(), which are placed by their centre.
inline mat__shape_t rect(mat__point_t lower_left, int32_t w, int32_t h) {
    return shape_of(mat__rect_t{lower_left, w, h});
}

// A point of a part, in the world.
inline mat__point_t moved(mat__point_t p, const mat__trans_t &t) {
    // Changes the local copy in place, so the caller's point keeps its value.
    mat__trans_local2world_p(&p, &t);
    return p;
}

}  // namespace test
