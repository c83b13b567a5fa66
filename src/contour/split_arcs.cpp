// Arcs that sweep more than half a turn become two of half the sweep.
//
// The limit is compared exactly with the sweep as the arc representation gives it: the half circles at the ends of
// strokes stand right on it.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly_parts.h"

#include "kernel/check.h"
#include "kernel/records.h"
#include "mat/trans.h"

// Arcs that are plainly no more than half a turn are told by the side of their end, without angles: the sine of the
// sweep stands above anything that rounding, or the tolerance for full circles, could make of it.
static bool is_plainly_narrow(const mat__curve_t &arc) {
    const double sx = static_cast<double>(arc.ps.x) - arc.pc.x, sy = static_cast<double>(arc.ps.y) - arc.pc.y;
    const double ex = static_cast<double>(arc.pe.x) - arc.pc.x, ey = static_cast<double>(arc.pe.y) - arc.pc.y;
    const double cross = sx * ey - sy * ex;
    const double sizes = (std::fabs(sx) + std::fabs(sy)) * (std::fabs(ex) + std::fabs(ey));
    return (arc.flags.cw ? -cross : cross) > 1e-5 * sizes;
}

bool mat_poly_is_wide_arc(const mat__curve_t &arc) {
    if (is_plainly_narrow(arc)) return false;
    mat__curve_t copy = arc;
    double w, ang, sweep;
    return mat__trans_curve_representation(0, &copy, &w, &ang, &sweep) == 0 && std::fabs(sweep) > MAT_PI;
}

int32_t mat_poly_split_big_curve(const mat__cont_rec_t *edge, mat__cont_rec_t *e1, mat__cont_rec_t *e2, int32_t *ne) {
    CHECK(IS_PTR(edge) && IS_PTR(e1) && IS_PTR(ne), 20001);
    *e1 = *edge;
    *ne = 1;
    if (edge->flags.type != MAT_CONT_TYPE_CURVE || !mat_poly_is_wide_arc(edge->e.curve)) return 0;

    *ne = 2;
    if (!e2) return 0;
    *e2 = *edge;
    double w, ang, sweep;
    TRY(mat__trans_curve_representation(0, &e1->e.curve, &w, &ang, &sweep));
    sweep /= 2;
    TRY(mat__trans_curve_representation(1, &e1->e.curve, &w, &ang, &sweep));
    e2->e.curve.ps = e1->e.curve.pe;
    return 0;
}
