// Arcs in doubles: making them consistent, cutting them, turning them into legal integer shapes.
#pragma once

#include "kernel/base/records.h"
#include "mat/trans.h"

// The strict rounding: the arc consistent in place, its radius out.
int32_t mat_trans_dcurve_check(mat__dcurve_t *curve, double *r_p);

// The arc cut at the axis directions into at most 5 shapes.
int32_t mat_trans_dcurve_split(const mat__dcurve_t *dcurve_in, mat__dshape_t *dshapes, int32_t *n_shape_p);

int32_t mat_trans_dseg_limits(const mat__dseg_t *dseg, mat__dlimits_t *dlimits);

// Clockwise about a point; the output may be the input.
int32_t mat_trans_rotate_curve(const mat__curve_t *curve, const mat__point_t *pc, double sin_fi, double cos_fi,
                               mat__curve_t *curve_p);

// The arc of an edge record in doubles, with its ends and centre made consistent by mat__trans_dcurve_round.
inline int32_t consistent_arc(const mat__cont_rec_t &edge, mat__dcurve_t &arc) {
    double r;
    arc = to_dcurve(edge.e.curve);
    return mat__trans_dcurve_round(&arc, &r);
}
