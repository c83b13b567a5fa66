// Edges of a polygon changed in place: fold-backs merged, edges scaled and chained again.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "mat/trans.h"
#include "mat/vec.h"

// ---- Fold-backs ----

// Whether b runs back along a:
//
//     c----a====b      a from its start to b's start, b back to c. One end lies on the other segment.
//
static bool folds_back(const mat__cont_rec_t &a, const mat__cont_rec_t &b) {
    if (!is_seg(a) || !is_seg(b)) return false;
    const double there = point_dist(a.e.seg.ps, b.e.seg.ps);
    const double back = point_dist(b.e.seg.ps, b.e.seg.pe);
    const double left = point_dist(a.e.seg.ps, b.e.seg.pe);
    return same(left + std::min(there, back), std::max(there, back));
}

int32_t mat_poly_merge_foldbacks(mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly));
    CHECK(IS_POLY(poly));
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

// A point scaled about another; false when it leaves the 32 bits.
static bool scale_point(const mat__point_t &p, double sx, double sy, const mat__point_t &about, mat__point_t *out) {
    const double x = (static_cast<double>(p.x) - about.x) * sx + about.x;
    const double y = (static_cast<double>(p.y) - about.y) * sy + about.y;
    *out = {round_i32(x), round_i32(y)};
    return strictly_fits_i32({x, y});
}

int32_t mat_poly_set_arc_radius(mat__dcurve_t *dcurve, double old_r, double new_r) {
    CHECK(IS_PTR(dcurve) && old_r > 0 && new_r > 0);

    const mat__dpoint_t m = {(dcurve->ps.x + dcurve->pe.x) / 2, (dcurve->ps.y + dcurve->pe.y) / 2};
    const double half_chord = point_dist(m, dcurve->ps);
    const double height = point_dist(m, dcurve->pc);
    const double h2 = new_r * new_r - half_chord * half_chord;
    if (h2 <= 0 || height == 0) return 0;
    const double factor = std::sqrt(h2) / height;
    dcurve->pc = {m.x + (dcurve->pc.x - m.x) * factor, m.y + (dcurve->pc.y - m.y) * factor};
    return 0;
}

// Scaled unevenly, an arc would be part of an ellipse. It gets the mean radius of that where it is flat enough.
static int32_t widen_scaled_arc(const mat__curve_t &from, double sx, double sy, double r, mat__dcurve_t *arc) {
    const double expected =
        std::max(point_dist(from.ps, from.pc), point_dist(from.pe, from.pc)) * std::sqrt((sx * sx + sy * sy) / 2);
    if (expected <= r) return 0;
    const mat__point_t p1 = round_point(arc->pe), p2 = round_point(arc->ps), pc = round_point(arc->pc);
    double bulge;
    TRY(mat__vec_bulge(&p1, &p2, &pc, arc->flags.cw ? -1 : 1, &bulge));
    if (r > bulge + 5) TRY(mat_poly_set_arc_radius(arc, r, expected));
    return 0;
}

static int32_t scale_edge(const mat__cont_rec_t *edge, double sx, double sy, const mat__point_t &about, bool mirror,
                          mat__cont_rec_t *out) {
    CHECK(IS_EDGE(edge));
    const bool is_curve = is_arc(*edge);
    const mat__curve_t &from = edge->e.curve;
    mat__cont_rec_t scaled = *edge;
    mat__curve_t &to = scaled.e.curve;
    CHECK_AS(scale_point(from.ps, sx, sy, about, &to.ps) && scale_point(from.pe, sx, sy, about, &to.pe) &&
                 (!is_curve || scale_point(from.pc, sx, sy, about, &to.pc)),
             "(((_xx)>0 ? (_xx) : -(_xx)) < 0x7fffffff) && (((_yy)>0 ? (_yy) : -(_yy)) < 0x7fffffff)");

    if (is_curve) {
        to.flags.cw ^= mirror;
        mat__dcurve_t arc = to_dcurve(to);
        double r;
        TRY(mat__trans_dcurve_round(&arc, &r));
        if (sx != sy) TRY(widen_scaled_arc(from, sx, sy, r, &arc));
        to.ps = round_point(arc.ps);
        to.pe = round_point(arc.pe);
        to.pc = round_point(arc.pc);
    }
    *out = scaled;
    return 0;
}

int32_t mat_poly_scale_edge(const mat__cont_rec_t *edge, double sx, double sy, int32_t x0, int32_t y0,
                            mat__cont_rec_t *out) {
    return scale_edge(edge, sx, sy, {x0, y0}, false, out);
}

int32_t mat_poly_scale_edge_mirror(const mat__cont_rec_t *edge, double sx, double sy, int32_t x0, int32_t y0,
                                   mat__cont_rec_t *out) {
    return scale_edge(edge, sx, sy, {x0, y0}, sx * sy < 0, out);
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
