// Closing a polygon: the last edge ends at the first one's start, then limits, top and direction are final.
//
// A clockwise polygon is an island, a counter-clockwise one a hole. The sign of the area decides; for a single full
// circle its sense does.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/trans.h"

// ---- Closing ----

namespace {

int32_t chain_last_to_first(mat__cont_rec_t *poly, bool round) {
    auto &head = poly->e.poly;
    mat__cont_rec_t *edge = poly + 1 + head.nedge;
    CHECK(IS_EDGE(edge));
    mat__limits_t box;
    TRY(mat_poly_end_edge(edge, start_of(poly[2]), round, box));

    if (head.ntop < 0) head.ntop = 0;
    if (is_arc(*edge) && box.y_max > head.ytop) {
        head.ntop = head.nedge - 1;
        head.ytop = box.y_max;
    }
    widen(box_of(poly), box);
    return 0;
}

bool mat_poly_orient_by_area(const mat__cont_rec_t *poly) {
    double area = 0;
    return mat_poly_signed_area(poly, area) != 0 || area >= 0;
}

// A polygon of one edge: a full circle.
bool mat_poly_orient_by_curves(const mat__cont_rec_t *poly) {
    const uint32_t type = poly[2].flags.type;
    return SOFT_CHECK(type == 4) ? poly[2].e.curve.flags.cw : mat_poly_orient_by_area(poly);
}

}  // namespace

int32_t mat_poly_close_limits(mat__cont_rec_t *poly) {
    CHECK(IS_POLY(poly));
    CHECK_AS(poly->e.poly.nedge > 0, "nedge > 0");

    return chain_last_to_first(poly, true);
}

int32_t mat__poly_close_round(mat__cont_rec_t *poly, uint8_t round) {
    CHECK(IS_PTR(poly));
    CHECK(IS_POLY(poly));
    const int32_t nedge = poly->e.poly.nedge;
    CHECK(nedge > 0);

    TRY(chain_last_to_first(poly, round));
    const bool is_island = nedge == 1 ? mat_poly_orient_by_curves(poly) : mat_poly_orient_by_area(poly);
    poly->e.poly.flags.is_island = is_island;
    poly->e.poly.flags.is_checked = 1;
    return 0;
}

int32_t mat__poly_close(mat__cont_rec_t *poly) {
    return mat__poly_close_round(poly, 1);
}

int32_t mat_poly_from_edges(mat__cont_rec_t *edges, int32_t n, mat__cont_rec_t **result) {
    mat_cont_holder poly;
    TRY(mat__poly_create_fn(n + 2, &poly, MAT_MODULE, __LINE__));
    TRY(mat__poly_add_edges(&poly, edges, n));
    TRY(mat__poly_close(poly));
    *result = poly.release();
    return 0;
}

// ---- Direction ----

void mat__poly_reverse_edge(mat__cont_rec_t *edge) {
    if (!IS_PTR(edge) || !is_edge_rec(*edge)) return;
    std::swap(edge->e.seg.ps, edge->e.seg.pe);
    if (is_arc(*edge)) edge->e.curve.flags.cw ^= 1;
}

int32_t mat__poly_change_dir(mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly) && IS_CHECKED_POLY(poly));

    auto &head = poly->e.poly;
    for (mat__cont_rec_t &edge : edges_of(poly))
        mat__poly_reverse_edge(&edge);
    std::reverse(edges_of(poly).begin(), edges_of(poly).end());
    head.flags.is_island ^= 1;
    head.ntop = sat_i32(int64_t{head.nedge} - head.ntop - 1);
    return 0;
}

// ---- Limits and top from the edges ----

int32_t mat__poly_recalc_limits(mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly)&&IS_POLY(poly), MAT_CONT_ERR_ARGUMENT);

    // Below every coordinate but the lowest two, which then belong to the first edge.
    int32_t ytop = -MAT_FAR, ntop = poly->e.poly.nedge > 0 ? 0 : -1;
    mat__limits_t limits = MAT_NO_LIMITS;
    for (int32_t i = 0; i < poly->e.poly.nedge; ++i) {
        const mat__cont_rec_t &edge = poly[2 + i];
        const mat__point_t &ps = edge.e.seg.ps, &pe = edge.e.seg.pe;
        if (ps.y > ytop) {
            ntop = i;
            ytop = ps.y;
        }
        if (is_seg(edge)) {
            widen(limits, ps);
            widen(limits, pe);
        } else if (is_arc(edge)) {
            mat__limits_t box;
            TRY(mat__trans_curve_limits(&edge.e.curve, &box));
            widen(limits, box);
            if (box.y_max > ytop && box.y_max > pe.y) {
                ntop = i;
                ytop = box.y_max;
            }
        }
    }
    poly->e.poly.ntop = ntop;
    poly->e.poly.ytop = ytop;
    box_of(poly) = limits;
    return 0;
}

// ---- Edges of almost no length ----

int32_t mat_poly_recentre_arc(mat__curve_t &arc, double &r) {
    mat__dcurve_t consistent = to_dcurve(arc);
    TRY(mat__trans_dcurve_round(&consistent, &r));
    arc.ps = round_point(consistent.ps);
    arc.pe = round_point(consistent.pe);
    arc.pc = round_point(consistent.pc);
    return 0;
}

int32_t mat_poly_recentre_edge(mat__cont_rec_t *edge) {
    double r;
    return is_arc(*edge) ? mat_poly_recentre_arc(edge->e.curve, r) : 0;
}

namespace {

bool nearly_meet(const mat__point_t &a, const mat__point_t &b) {
    return chebyshev_dist(a, b) < 3;
}

}  // namespace

// The edge kept last is dropped when it is a segment that hardly leaves its start: the edge behind it starts there
// instead. Edge 0 comes again at the end, behind the last one.
int32_t mat_vec_drop_tiny_segs(mat__cont_rec_t *poly) {
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 2) return 0;

    mat__cont_rec_t *edges = poly + 2;
    int32_t kept = 0;
    for (int32_t i = 1; i <= nedge; ++i) {
        mat__cont_rec_t &edge = edges[i % nedge];
        const mat__cont_rec_t &slot = edges[kept];
        if (is_seg(slot) && nearly_meet(slot.e.seg.ps, edge.e.seg.ps)) {
            edge.e.seg.ps = slot.e.seg.ps;
            if (const int32_t status = mat_poly_recentre_edge(&edge)) {
                std::copy(edges + i, edges + nedge, edges + kept);  // still a closed chain
                poly->e.poly.nedge = kept + nedge - i;
                return status;
            }
        } else {
            ++kept;
        }
        if (i < nedge) edges[kept] = edge;
    }
    poly->e.poly.nedge = kept;
    return 0;
}

int32_t mat__poly_filter_zero_length(mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly));
    CHECK(IS_POLY(poly));
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 2) return 0;

    TRY(mat_vec_drop_tiny_segs(poly));
    TRY(mat_poly_merge_foldbacks(poly));
    if (poly->e.poly.nedge != nedge) TRY(mat__poly_recalc_limits(poly));
    return 0;
}
