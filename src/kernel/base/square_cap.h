// A line with square caps as the shape that it covers.
#pragma once

#include "kernel/base/holders.h"
#include "mat/trans.h"

// A rectangle, or, for a slanted line, a polygon that lives as long as this does.
struct mat_square_line {
    mat__shape_t shape = {};
    mat_cont_holder poly;

    int32_t make(const mat__line_t &line) {
        const int32_t status = mat__trans_sqr_line_shape(&line, &shape);
        if (status == 0 && shape.type == MAT_SHAPE_CONT) poly.reset(shape.s.cont);
        return status;
    }
    bool is_rect() const { return shape.type == MAT_SHAPE_RECT; }
    const mat__rect_t *rect() const { return &shape.s.rect; }
};

// A slanted line without width covers nothing that could be a polygon: its caps don't matter.
inline bool has_square_caps(const mat__line_t &line) {
    const mat__seg_t &seg = line.seg;
    return line.w.cap == MAT_CAP_SQUARE && (line.w.r > 0 || seg.ps.x == seg.pe.x || seg.ps.y == seg.pe.y);
}
