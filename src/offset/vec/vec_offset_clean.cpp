// The working copy of a polygon is cleaned before it is offset. A tiny edge has an arbitrary direction, and the offset
// would magnify it into a spike as long as the distance.
#define MAT_MODULE "mat/mat_vec"
#include "offset/vec/vec_offset.h"

#include "contour/poly/poly_internal.h"
#include "mat/query.h"

namespace {

constexpr double TINY_OF_DIST = 0.01;  // A segment is negligible when it is shorter than this share of the distance
constexpr double TINY_OF_NEIGHBOURS = 0.1;  // and than this share of each of its neighbours.

bool is_negligible(const mat__cont_rec_t &e1, const mat__cont_rec_t &e2, const mat__cont_rec_t &e3, double dist) {
    if (!is_seg(e2)) return false;
    const double len2 = mat_vec_edge_length(e2);
    if (std::fabs(dist) * TINY_OF_DIST <= len2) return false;
    const double len1 = std::trunc(mat_vec_edge_length(e1)), len3 = std::trunc(mat_vec_edge_length(e3));
    if (std::min(len1, len3) * TINY_OF_NEIGHBOURS <= len2) return false;

    // The blunt tip of a spike stays: without it the corner would be sharper still.
    return is_arc(e1) || is_arc(e3) || std::trunc(biased_dist(start_of(e1), end_of(e3))) >= std::max(len1, len3);
}

// Removes negligible segments and folds in one pass over the triples of consecutive edges.
int32_t mat_vec_cut_folds(mat__cont_rec_t *poly, const mat_vec_fold_rule_t &rule) {
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 4) return 0;

    mat__cont_rec_t *edges = poly + 2, *e1 = edges;
    for (int32_t middle = 1; middle < nedge; ++middle) {
        mat__cont_rec_t &e2 = edges[middle], &e3 = edges[(middle + 1) % nedge];
        if (e1 == &e3) break;

        bool cut = is_negligible(*e1, e2, e3, rule.dist);
        TRY(cut ? trim_end(*e1, start_of(e3), rule.shortest) : mat_vec_fold_three_edges(*e1, e2, e3, rule, cut));
        if (!cut) {
            e1 = &e2;
            continue;
        }
        e2.flags.type = MAT_CONT_TYPE_DEL;
        if (is_seg(e3) && same_point(start_of(e3), end_of(e3))) {
            e3.flags.type = MAT_CONT_TYPE_DEL;
            ++middle;
        }
    }
    return mat_vec_drop_deleted_edges(poly, rule.shortest);
}

// Removes tiny segments. `ok` is cleared when what remains cannot be closed.
int32_t mat_vec_offset_prepare_poly(mat__cont_rec_t *poly, bool &ok) {
    const int32_t before = poly->e.poly.nedge;
    TRY(mat_vec_drop_tiny_segs(poly));
    const int32_t after = poly->e.poly.nedge;
    ok = after == before || (after > 0 && mat__poly_recalc_limits(poly) == 0 && mat__poly_close_round(poly, 0) == 0);
    return 0;
}

int32_t simplify(mat_cont_holder &poly, double dist, const mat_vec_tol_t &tol) {
    const bool was_island = is_island(poly);
    const int32_t fold_size = std::max(trunc_i32(std::fabs(dist)) / 5, tol.joint_fold_size());
    TRY(mat_vec_cut_folds(poly, {fold_size, tol.shortest, dist}));
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 2 || (nedge == 2 && is_seg(poly[2]) && is_seg(poly[3]))) return 0;

    if (const int32_t status = mat__poly_simplify_dev_based(&poly, MAT_VEC_SIMPLIFY_DEV)) {
        if (mat_is_out_of_memory(status)) return status;
        TRY(mat__poly_filter_zero_length(poly));
    }
    poly->e.poly.flags.is_island = was_island;
    poly->e.poly.flags.is_checked = 1;
    return 0;
}

}  // namespace

int32_t mat_vec_drop_deleted_edges(mat__cont_rec_t *poly, int32_t shortest) {
    const auto edges = edges_of(poly);
    const int32_t nedge =
        static_cast<int32_t>(std::remove_if(edges.begin(), edges.end(), is_deleted_rec) - edges.begin());
    if (nedge == poly->e.poly.nedge) return 0;

    poly->e.poly.nedge = nedge;
    for (int32_t i = 0; i < nedge; ++i) {
        const mat__point_t next_start = start_of(poly[2 + (i + 1) % nedge]);
        if (!same_point(end_of(poly[2 + i]), next_start)) TRY(trim_end(poly[2 + i], next_start, shortest));
    }
    return mat__poly_recalc_limits(poly);
}

int32_t mat_vec_offset_clean_copy(mat_vec_offset_t &offset, const mat__cont_rec_t *in_poly) {
    TRY(mat__cont_dup_fn(in_poly, &offset.poly, MAT_MODULE, __LINE__));
    bool ok;
    TRY(mat_vec_offset_prepare_poly(offset.poly, ok));
    if (ok) return offset.simplify ? simplify(offset.poly, offset.dist, offset.tol) : 0;

    offset.poly.reset();
    return mat__cont_dup_fn(in_poly, &offset.poly, MAT_MODULE, __LINE__);
}

int32_t mat_vec_offset_two_edges(mat_cont_holder &poly) {
    mat__limits_t box0, box1;
    TRY(mat_vec_edge_box(poly[2], box0));
    TRY(mat_vec_edge_box(poly[3], box1));
    const int32_t larger = larger_side(box0) > larger_side(box1) ? 0 : 1;

    const mat__cont_rec_t &whole = poly[2 + larger];
    mat__point_t middle = centre_of(rough_box(whole.e.seg));
    if (is_arc(whole)) TRY(mat__query_curve_mid_pt(&whole.e.curve, &middle));
    mat__cont_rec_t edges[3] = {poly[2], whole, poly[3]};
    edges[larger].e.seg.pe = edges[larger + 1].e.seg.ps = middle;

    mat_cont_holder split;
    TRY(mat_poly_from_edges(edges, 3, &split));
    poly = std::move(split);
    return 0;
}
