// Arcs that sweep more than half a turn become two of half the sweep.
//
// The limit is compared exactly with the sweep as the arc representation gives it: the half circles at the ends of
// strokes stand right on it.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/arc.h"
#include "kernel/base/holders.h"
#include "kernel/trans/trans_arc.h"

namespace {

// Units by which the radii of a stroke's side differ at most when its arc has one radius: its ends are rounded twice.
constexpr double MAX_ROUNDING = 3;

constexpr double NEARLY_QUARTER = 1.5550883635269477;  // radians: 1 % less than a quarter turn
constexpr double NEARLY_HALF = 3.1101767270538954;

}  // namespace

// Arcs that are plainly no more than half a turn are told by the side of their end, without angles: the sine of the
// sweep stands above anything that rounding, or the tolerance for full circles, could make of it.
bool mat_poly_is_plainly_narrow(const mat__curve_t &arc) {
    const double sx = static_cast<double>(arc.ps.x) - arc.pc.x, sy = static_cast<double>(arc.ps.y) - arc.pc.y;
    const double ex = static_cast<double>(arc.pe.x) - arc.pc.x, ey = static_cast<double>(arc.pe.y) - arc.pc.y;
    const double cross = sx * ey - sy * ex;
    const double sizes = (std::fabs(sx) + std::fabs(sy)) * (std::fabs(ex) + std::fabs(ey));
    return (arc.flags.cw ? -cross : cross) > 1e-5 * sizes;
}

bool mat_poly_is_wide_arc(const mat__curve_t &arc) {
    if (mat_poly_is_plainly_narrow(arc)) return false;

    // The upper and lower halves of circles, of which a plane's holes consist, need no trigonometry either.
    const auto [left, right] = std::minmax(arc.ps.x, arc.pe.x);
    if (arc.ps.y == arc.pc.y && arc.pe.y == arc.pc.y && left < arc.pc.x && arc.pc.x < right) return false;
    return std::fabs(mat_trans_polar(arc).sweep) > MAT_PI;
}

int32_t mat_poly_split_big_curve(const mat__cont_rec_t *edge, mat__cont_rec_t *e1, mat__cont_rec_t *e2, int32_t *ne) {
    *e1 = *edge;
    *ne = 1;
    if (!is_arc(*edge) || !mat_poly_is_wide_arc(edge->e.curve)) return 0;

    const mat__curve_t &arc = edge->e.curve;
    mat_trans_polar_t half = mat_trans_polar(arc);
    half.sweep /= 2;
    // Of two radii the middle takes the mean, so that the reversed arc has the same middle.
    const bool has_two_radii = radius_gap(arc) > MAX_ROUNDING;
    if (has_two_radii) half.diameter = point_dist(arc.ps, arc.pc) + point_dist(arc.pe, arc.pc);
    const mat__curve_t first = round_curve(mat_trans_arc_about(to_dpoint(arc.pc), half));
    *e2 = *edge;
    e2->e.curve.ps = first.pe;
    e1->e.curve.pe = first.pe;
    if (!has_two_radii) e1->e.curve.ps = first.ps;
    *ne = 2;
    return 0;
}

bool mat_poly_arcs_joinable(const mat__curve_t &arc1, const mat__curve_t &arc2) {
    const double sweep1 = std::fabs(mat_trans_polar(arc1).sweep), sweep2 = std::fabs(mat_trans_polar(arc2).sweep);
    const double smaller = std::min(sweep1, sweep2), sum = sweep1 + sweep2;
    return smaller < NEARLY_QUARTER && (sum < NEARLY_HALF || smaller < MAT_PI / 4);
}

int32_t mat__poly_has_curves2split(const mat__cont_rec_t *poly, uint8_t *need_to_be_split) {
    CHECK(IS_PTR(poly));
    CHECK(IS_CHECKED_POLY(poly));
    CHECK(IS_PTR(need_to_be_split));

    const auto edges = edges_of(poly);
    *need_to_be_split = std::any_of(edges.begin(), edges.end(), [](const mat__cont_rec_t &edge) {
        return is_arc(edge) && mat_poly_is_wide_arc(edge.e.curve);
    });
    return 0;
}

int32_t mat_poly_split_wide_arcs(const mat__cont_rec_t *in_poly, mat_top_ties_t ties, mat__cont_rec_t **out_poly) {
    const bool may_move = ties == mat_top_ties_t::BREAK;
    mat_cont_holder poly;
    TRY(mat__poly_create_fn(sat_i32(int64_t{in_poly->e.poly.nedge} + 10), &poly, MAT_MODULE, __LINE__));
    for (const mat__cont_rec_t &edge : edges_of(in_poly)) {
        mat__cont_rec_t pieces[2];
        int32_t n = 0;
        TRY(mat_poly_split_big_curve(&edge, &pieces[0], &pieces[1], &n));
        TRY(mat__poly_add_edges_round(&poly, pieces, 0, may_move, n));
    }
    TRY(mat__poly_close_round(poly, may_move));
    if (!may_move) poly->e.poly.flags.is_island = is_island(in_poly);
    *out_poly = poly.release();
    return 0;
}

int32_t mat__poly_split_curve(const mat__cont_rec_t *in_poly, mat__cont_rec_t **out_poly, uint8_t *fixed_p) {
    CHECK(IS_PTR(in_poly) && IS_CHECKED_POLY(in_poly));
    CHECK(IS_PTR(out_poly));
    CHECK(IS_PTR(fixed_p));

    *out_poly = nullptr;
    *fixed_p = 0;
    uint8_t need = 0;
    TRY(mat__poly_has_curves2split(in_poly, &need));
    if (!need) return 0;

    TRY(mat_poly_split_wide_arcs(in_poly, mat_top_ties_t::BREAK, out_poly));
    *fixed_p = 1;
    return 0;
}
