// Arcs in doubles: seen from their centre, made consistent, cut and turned.
#pragma once

#include "kernel/base/records.h"
#include "mat/trans.h"

// An arc as seen from its centre, with angles in radians, counter-clockwise.
struct mat_trans_polar_t {
    double diameter;
    double start;  // the direction of the start from the x axis
    double sweep;  // below 0 for a clockwise arc
};

// All three are 0 when an end lies on the centre. The form of an integer arc is kept until another one is asked for.
mat_trans_polar_t mat_trans_polar(const mat__dcurve_t &arc);
mat_trans_polar_t mat_trans_polar(const mat__curve_t &arc);

// The arc about a centre that has this form, its ends rounded to whole units.
mat__dcurve_t mat_trans_arc_about(const mat__dpoint_t &pc, const mat_trans_polar_t &polar);

// Gives an arc this form about its own centre.
void mat_trans_set_polar(mat__curve_t &arc, const mat_trans_polar_t &polar);

// The strict rounding: the centre moves to the nearest point that is equally far from both ends, the radius `r`.
int32_t mat_trans_dcurve_check(mat__dcurve_t &arc, double &r);

// Cuts an arc at the axis directions into `num` curves, or segments where they have hardly any sweep.
int32_t mat_trans_dcurve_split(const mat__dcurve_t &arc, mat__dshape_t (&pieces)[5], int32_t &num);

// mat__trans_rotate_seg for an arc.
int32_t mat_trans_rotate_curve(const mat__curve_t *curve, const mat__point_t *pc, double sin_fi, double cos_fi,
                               mat__curve_t *curve_p);

// The arc of an edge record in doubles, with its ends and centre made consistent by mat__trans_dcurve_round.
inline int32_t consistent_arc(const mat__cont_rec_t &edge, mat__dcurve_t &arc) {
    double r;
    arc = to_dcurve(edge.e.curve);
    return mat__trans_dcurve_round(&arc, &r);
}
