// One region for each stroked arc, whatever asks for it.
//
// In real data the ends of an arc often lie at different distances from its centre, and no circle about the centre
// passes through both. Left to themselves, boxes, distances, intersections and boolean operations would each bend such
// an arc in another way. So all of them take the contour that mat__cont_arc makes of it:
//
//     mat_uneven_arc_t arc;
//     TRY(arc.replace_by_outline(shape));
//
// What cuts arcs into pieces gives such an arc one radius first, so that the pieces lie in that contour:
//
//     TRY(give_one_radius(shape));
#pragma once

#include "kernel/base/arc.h"
#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "mat/cont.h"
#include "mat/status.h"

inline bool is_uneven_stroke(const mat__shape_t &shape) {
    return shape.type == MAT_SHAPE_ARC && shape.s.arc.w.r != 0 && is_uneven(shape.s.curve);
}

class mat_uneven_arc_t {
public:
    // Points `shape` to the contour of an uneven arc, which this object owns. Any other shape stays, and so does an arc
    // that is too degenerate to have an outline.
    int32_t replace_by_outline(const mat__shape_t *&shape) {
        if (!is_uneven_stroke(*shape)) return 0;
        const int32_t status = mat__cont_arc(&shape->s.arc, &outline);
        if (status == MAT_CONT_ERR_ARGUMENT || status == MAT_TRANS_ERR_ARGUMENT) return 0;
        TRY(status);
        outline_shape = cont_shape(outline);
        shape = &outline_shape;
        return 0;
    }

private:
    mat_cont_holder outline;
    mat__shape_t outline_shape;
};

// Whether an edge of a stroked arc's outline is one of its sides, and neither a cap nor straight.
inline bool is_side(const mat__cont_rec_t &edge, const mat__arc_t &arc) {
    constexpr int32_t ROUNDING = 4;  // units; the centre of a cap moves by less
    return is_arc(edge) && !within(edge.e.curve.pc, arc.ps, ROUNDING) && !within(edge.e.curve.pc, arc.pe, ROUNDING);
}

// Moves the centre of an uneven arc to where the sides of its outline have theirs. Its ends stay, and so does an arc of
// clearly more than half a turn: each side of its outline has two centres.
int32_t mat_recentre_uneven_arc(mat__shape_t &arc);

inline int32_t give_one_radius(mat__shape_t &shape) {
    return is_uneven_stroke(shape) ? mat_recentre_uneven_arc(shape) : 0;
}
