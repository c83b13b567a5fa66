// Edges of a polygon changed in place: fold-backs merged, edges scaled and chained again.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "mat/trans.h"
#include "mat/vec.h"

// ---- Fold-backs ----

namespace {

// Whether b runs back along a:
//
//     c----a====b      a from its start to b's start, b back to c. One end lies on the other segment.
//
bool folds_back(const mat__cont_rec_t &a, const mat__cont_rec_t &b) {
    if (!is_seg(a) || !is_seg(b)) return false;
    const double there = point_dist(a.e.seg.ps, b.e.seg.ps);
    const double back = point_dist(b.e.seg.ps, b.e.seg.pe);
    const double left = point_dist(a.e.seg.ps, b.e.seg.pe);
    return same(left + std::min(there, back), std::max(there, back));
}

}  // namespace

int32_t mat_poly_merge_foldbacks(mat__cont_rec_t *poly) {
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 2) return 0;

    mat__cont_rec_t *edges = poly + 2;
    int32_t kept = 0;
    for (int32_t i = 1; i < nedge; ++i) {
        if (folds_back(edges[kept], edges[i])) {
            edges[kept].e.seg.pe = edges[i].e.seg.pe;
        } else {
            edges[++kept] = edges[i];
        }
    }
    // The last one kept meets the first.
    if (folds_back(edges[kept], edges[0])) {
        edges[0].e.seg.ps = edges[kept].e.seg.ps;
    } else {
        ++kept;
    }
    poly->e.poly.nedge = kept;
    return 0;
}

// ---- Scaling ----

namespace {

mat__dpoint_t scaled(const mat__point_t &p, const mat_poly_scaling_t &by) {
    const auto [x, y] = between(by.about, p);
    return {x * by.x + by.about.x, y * by.y + by.about.y};
}

// The centre moves along the bisector of the chord, as far as the new radius asks.
void mat_poly_set_arc_radius(mat__dcurve_t &arc, double new_r) {
    const mat__dpoint_t m = midpoint(arc.ps, arc.pe);
    const double half_chord = point_dist(m, arc.ps);
    const double height = point_dist(m, arc.pc);
    const double h2 = new_r * new_r - half_chord * half_chord;
    if (h2 <= 0 || height == 0) return;
    const double factor = std::sqrt(h2) / height;
    arc.pc = {m.x + (arc.pc.x - m.x) * factor, m.y + (arc.pc.y - m.y) * factor};
}

// Scaled unevenly, an arc would be part of an ellipse. It gets the mean radius of that where it is flat enough.
int32_t widen_scaled_arc(const mat__curve_t &from, const mat_poly_scaling_t &by, double r, mat__dcurve_t &arc) {
    const double old_r = std::max(point_dist(from.ps, from.pc), point_dist(from.pe, from.pc));
    const double expected = old_r * std::sqrt((by.x * by.x + by.y * by.y) / 2);
    if (expected <= r) return 0;
    const auto [ps, pe, pc, flags] = round_curve(arc);
    double bulge;
    TRY(mat__vec_bulge(&pe, &ps, &pc, flags.cw ? -1 : 1, &bulge));
    if (r > bulge + 5) mat_poly_set_arc_radius(arc, expected);
    return 0;
}

int32_t scale_edge(mat__cont_rec_t &edge, const mat_poly_scaling_t &by, bool mirrors) {
    CHECK_AS(is_edge_rec(edge), "( (((edge)->flags.type) == 3) || (((edge)->flags.type) == 4))");
    const mat__curve_t &from = edge.e.curve;
    const mat__dpoint_t ps = scaled(from.ps, by), pe = scaled(from.pe, by);
    const mat__dpoint_t pc = is_arc(edge) ? scaled(from.pc, by) : ps;
    CHECK_AS(strictly_fits_i32(ps) && strictly_fits_i32(pe) && strictly_fits_i32(pc),
             "(((_xx)>0 ? (_xx) : -(_xx)) < 0x7fffffff) && (((_yy)>0 ? (_yy) : -(_yy)) < 0x7fffffff)");
    mat__cont_rec_t scaled_edge = edge;
    mat__curve_t &to = scaled_edge.e.curve;
    to.ps = round_point(ps);
    to.pe = round_point(pe);
    if (is_arc(edge)) {
        to.pc = round_point(pc);
        to.flags.cw ^= mirrors;
        mat__dcurve_t arc = to_dcurve(to);
        double r;
        TRY(mat__trans_dcurve_round(&arc, &r));
        if (by.x != by.y) TRY(widen_scaled_arc(from, by, r, arc));
        to.ps = round_point(arc.ps);
        to.pe = round_point(arc.pe);
        to.pc = round_point(arc.pc);
    }
    edge = scaled_edge;
    return 0;
}

}  // namespace

int32_t mat_poly_scale_edge(mat__cont_rec_t &edge, const mat_poly_scaling_t &by) {
    return scale_edge(edge, by, false);
}

int32_t mat_poly_scale_edge_mirror(mat__cont_rec_t &edge, const mat_poly_scaling_t &by) {
    return scale_edge(edge, by, by.x * by.y < 0);
}

int32_t mat_poly_rechain_edges(mat__cont_rec_t *poly) {
    if (poly->e.poly.nedge <= 0) return 0;
    mat__cont_rec_t *previous = poly + 1 + poly->e.poly.nedge;
    for (mat__cont_rec_t &edge : edges_of(poly)) {
        previous->e.seg.pe = edge.e.seg.ps;
        TRY(mat_poly_recentre_edge(previous));
        previous = &edge;
    }
    return 0;
}
