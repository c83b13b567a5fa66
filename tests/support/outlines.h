// The outlines of real boards as regions.
#pragma once

#include "mat/cont.h"
#include "support/boards.h"
#include "support/shapes.h"

namespace test {

// What a thin pen along the edges of a layer such as "hub-outline" encloses, as one polygon.
inline mat_cont_holder outline_of(const std::string &name) {
    mat_operands strokes;
    for (const mat__cop_shape_t &edge : shapes_of(name)) {
        mat__shape_t shape = edge.shape;
        (shape.type == MAT_SHAPE_LINE ? shape.s.line.w : shape.s.arc.w) = width_of_stroke(MIL);
        strokes.add(shape);
    }
    mat_cont_holder ring, board;
    mat__cont_rec_t *largest = nullptr;
    if (strokes.combine(ring) != 0) return board;
    each_poly(ring.cont, [&](mat__cont_rec_t *poly, int32_t) {
        if (!largest || area_of(box_of(poly)) > area_of(box_of(largest))) largest = poly;
    });
    mat__cont_dup_fn(largest, &board, __FILE__, __LINE__);
    return board;
}

}  // namespace test
