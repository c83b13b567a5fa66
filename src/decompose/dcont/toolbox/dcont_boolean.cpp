// Union, intersection and difference of two double-precision contours, on their edge graphs.
//
//   1. Both contours are split where their boundaries meet, so that an edge lies inside the other region, outside it,
//      or on a twin: an edge of the other contour that takes the same way.
//   2. The operation keeps the edges of one side. Of twins in the same direction it keeps one, of opposite ones none.
//      The second contour of a difference arrives reversed, so the same rule holds for it.
//   3. The kept edges form a new graph. As many must arrive at each vertex as leave it; otherwise rounding has made the
//      crossings contradict each other, and the operands still have all their edges for another try.
//   4. The new graph is traced and replaces the first contour.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"

namespace {

constexpr double SAME_WAY = 0.01;  // units between the midpoints of twins, whose centres were derived independently

enum class twin_t {
    NONE,
    SAME_DIRECTION,
    OPPOSITE
};

struct keep_rule_t {
    mat__dcont_point_rel_t side;
    bool keeps_twins;
};

int32_t mat_dcont_split_at_points(mat__dcont_t &dcont, int32_t which, const mat_dcont_int_points &points) {
    mat_vector<mat_dcont_split_t> splits;
    TRY(mat_dcont_splits_of(dcont, which, points, splits));
    for (const mat_dcont_split_t &split : splits)
        TRY(mat_dcont_replace_edge(dcont, split.edge, split.pieces));
    return 0;
}

// The ends alone do not decide: the two halves of a circle share them, and a full circle has them both ways.
twin_t twin_kind(const mat__dcont_edge_t &a, const mat__dcont_edge_t &b) {
    const bool along = same_dpoint(a.curve.ps, b.curve.ps) && same_dpoint(a.curve.pe, b.curve.pe);
    const bool against = same_dpoint(a.curve.ps, b.curve.pe) && same_dpoint(a.curve.pe, b.curve.ps);
    if (a.is_arc != b.is_arc || (!along && !against)) return twin_t::NONE;
    if (!same_dpoint(mat_dcont_edge_midpoint(a), mat_dcont_edge_midpoint(b), SAME_WAY)) return twin_t::NONE;
    return (along && against ? a.curve.flags.cw == b.curve.flags.cw : along) ? twin_t::SAME_DIRECTION
                                                                             : twin_t::OPPOSITE;
}

twin_t find_twin(const mat__dcont_edge_t &edge, const mat__dcont_t &other) {
    twin_t twin = twin_t::NONE;
    for (const mat__dcont_cp_t &cp : mat_dcont_vertex_at(other, edge.curve.ps)) {
        const twin_t kind = twin_kind(edge, other.edge(cp.nlocal_edge));
        if (kind != twin_t::NONE) twin = kind;
    }
    return twin;
}

int32_t collect_kept(const mat__dcont_t &dcont, const mat__dcont_t &other, const keep_rule_t &rule, int32_t op,
                     mat_dcont_edges &kept) {
    for (int32_t i = dcont.first; i >= 0; i = dcont.edge(i).next) {
        const mat__dcont_edge_t &edge = dcont.edge(i);
        if (edge.ps < 0) continue;

        const twin_t twin = find_twin(edge, other);
        bool keep = twin == twin_t::SAME_DIRECTION && rule.keeps_twins;
        if (twin == twin_t::NONE) {
            mat__dcont_point_rel_t where;
            TRY(mat_dcont_classify_edge(edge, other, where));
            CHECK_AS(where != DCONT_REL_BOUNDARY, "be_type != 0",
                     op == MAT_COP_OP_UNION ? MAT_DCONT_ERR_INCONSISTENT : MAT_DCONT_ERR_ARGUMENT);
            keep = where == rule.side;
        }
        if (!keep) continue;
        kept.push_back(edge);
        kept.back().start_crosses = kept.back().end_crosses = false;
    }
    return 0;
}

bool is_balanced(const mat__dcont_t &dcont) {
    for (int32_t np = 0; np < dcont.num_points(); np += dcont.point(np).nt) {
        const std::span vertex = dcont.vertex_of(dcont.point(np));
        if (2 * std::ranges::count_if(vertex, &mat__dcont_cp_t::is_start) != std::ssize(vertex)) return false;
    }
    return true;
}

// An odd vertex fails the sort; here that is one more kind of imbalance.
int32_t sort_balanced(mat__dcont_t &dcont) {
    if (mat_dcont_sort_points(dcont) != 0) return MAT_DCONT_ERR_INCONSISTENT;
    CHECK(is_balanced(dcont), MAT_DCONT_ERR_INCONSISTENT);
    return 0;
}

}  // namespace

int32_t mat_dcont_boolean(mat__dcont_t &dcont1, mat__dcont_t &dcont2, int32_t op) {
    mat_dcont_int_points points;
    TRY(mat_dcont_intersections(dcont1, dcont2, points));
    if (!points.empty()) {
        TRY(mat_dcont_split_at_points(dcont1, 0, points));
        TRY(mat_dcont_split_at_points(dcont2, 1, points));
        TRY(mat_dcont_sort_points(dcont1));
        TRY(mat_dcont_sort_points(dcont2));
    }

    const keep_rule_t rule1 = {op == MAT_COP_OP_INTERSECT ? DCONT_REL_INSIDE : DCONT_REL_OUTSIDE, true};
    const keep_rule_t rule2 = {op == MAT_COP_OP_UNION ? DCONT_REL_OUTSIDE : DCONT_REL_INSIDE, false};
    mat_dcont_edges kept;
    TRY(collect_kept(dcont1, dcont2, rule1, op, kept));
    TRY(collect_kept(dcont2, dcont1, rule2, op, kept));

    mat__dcont_t result;
    TRY(mat_dcont_append_edges(result, kept));
    TRY(sort_balanced(result));
    TRY(mat_dcont_reconnect(result));
    mat_dcont_swap(dcont1, result);
    return 0;
}
