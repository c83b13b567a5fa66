// One region for each stroked arc, whatever asks for it.
//
// In real data the ends of an arc often lie at different distances from its centre, and no circle about the centre
// passes through both. Left to themselves, boxes, distances, intersections and boolean operations would each bend such
// an arc in another way. So all of them take the contour that mat__cont_arc makes of it:
//
//     mat_uneven_arc_t arc;
//     TRY(arc.replace_by_outline(shape));
#pragma once

#include "kernel/base/arc.h"
#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "mat/cont.h"
#include "mat/status.h"

class mat_uneven_arc_t {
public:
    // Points `shape` to the contour of an uneven arc, which this object owns. Any other shape stays, and so does an arc
    // that is too degenerate to have an outline.
    int32_t replace_by_outline(const mat__shape_t *&shape) {
        if (shape->type != MAT_SHAPE_ARC || shape->s.arc.w.r == 0 || !is_uneven(*arc_curve(&shape->s.arc))) return 0;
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
