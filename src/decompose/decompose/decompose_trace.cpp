// Turns the faces of the partition graph into pieces.
//
// The material lies to the right of every edge. A walk that takes the sharpest right turn at each vertex therefore goes
// once around a face. Each edge is used once; a cut is there twice, for the faces on its two sides.
//
// Edges are walked forwards only. At a cusp, rounding can swap the order of the two edges, and a walk that followed the
// wrong one backwards would enclose a hole as if it were material.
#define MAT_MODULE "mat/mat_decompose"
#include "contour/poly/poly_internal.h"
#include "decompose/decompose/decompose_internal.h"
#include "fill/fill/fill_walk.h"

namespace {

constexpr int32_t MAX_TINY_SIZE = 39;  // units; a piece that is no higher and no wider is left by rounding
constexpr int32_t MAX_SLIVER_HEIGHT = 10, MAX_SLIVER_HEIGHT_SELECTED = 100;  // units between two cuts

class tracer_t {
public:
    tracer_t(mat_partition_graph_t &of_graph, bool is_selected) : graph(of_graph), selected(is_selected) {}

    int32_t make_points() {
        points.cp_array.reserve(2 * graph.store.local_edges.size());
        for (mat__cop_gcont_t *chain : {&graph.boundary, &graph.cuts}) {
            for (const int32_t edge : mat_cop_all_edges(*chain))
                TRY(mat_cop_cp_ce_add((*chain)[edge], edge, points));
        }
        return 0;
    }

    // An odd number of ends at a vertex cannot be walked.
    int32_t sort_points() {
        if (mat_fill_sort_points(walk)) return 0;
        mat_check_failed_softly("(ng % 2) == 0", MAT_MODULE, __LINE__);
        return MAT_DECOMPOSE_ERR_ARGUMENT;
    }

    int32_t create_pieces(mat_pieces_t &pieces) {
        for (int32_t np = 0; np < points.size(); ++np) {
            if (!points[np].is_start || points[np].nt <= 1) continue;
            TRY(trace_piece(np));
            TRY(append_piece(pieces));
        }
        return 0;
    }

private:
    mat_partition_graph_t &graph;
    const bool selected;
    mat_fill_walk_t walk{graph.boundary};
    mat_cop_points_t &points = walk.points;
    mat_vector<mat__cont_rec_t> records;  // the rounded edges of the piece in hand

    bool is_at(int32_t np, const mat__dpoint_t &vertex) const {
        return np >= 0 && np < points.size() && same_dpoint(points[np].p, vertex);
    }

    int32_t report_unconnected(int32_t np) const {
        vez__log_write("INTERNAL",
                       selected ? "@$@#mat_decompose@$@#GENERAL@$@#3409@$@#Unconnected point(%d): (%f %f)"
                                : "@$@#mat_decompose@$@#GENERAL@$@#3192@$@#Unconnected point(%d): (%f %f)",
                       np, points[np].p.x, points[np].p.y);
        return MAT_DECOMPOSE_ERR_ARGUMENT;
    }

    // ---- One piece ----

    // An edge that rounds to a point is left out, or an arc would become a full circle.
    void record_edge(int32_t from, int32_t to) {
        const mat__cop_ledge_t &edge = walk.edge_at(from);
        const mat__point_t ps = round_point(points[from].p), pe = round_point(points[to].p);
        if (same_point(ps, pe) && (!edge.is_arc() || std::fabs(edge.cons.curve.sweep) <= MAT_PI)) return;

        const bool cw = points[from].is_cw;
        records.push_back(edge.is_arc() ? curve_rec(ps, pe, round_point(edge.geom.pc), cw) : seg_rec(ps, pe));
    }

    int32_t trace_piece(int32_t start) {
        records.clear();
        for (int32_t cont_np = start;;) {
            const int32_t arrival = mat_cop_ce_other_point(points, cont_np);
            mat_cop_cp_take(points, cont_np);
            mat_cop_cp_take(points, arrival);
            record_edge(cont_np, arrival);
            if (is_at(arrival, points[start].p)) return 0;

            cont_np = mat_fill_next_point(walk, arrival);
            if (!SOFT_CHECK(cont_np >= 0)) return report_unconnected(arrival);
        }
    }

    int32_t append_piece(mat_pieces_t &pieces) {
        if (records.empty()) return 0;
        const int32_t count = static_cast<int32_t>(records.size());
        mat_cont_holder poly;
        TRY(mat__poly_create_fn(count + 2, &poly, MAT_MODULE, __LINE__));
        TRY(mat__poly_add_edges_round(&poly, records.data(), 0, 1, count));
        TRY(mat_poly_close_limits(poly));
        if (mat_decompose_is_sliver(poly, selected)) return 0;

        TRY(mat__poly_close_round(poly, 0));
        TRY(mat__poly_simplify(&poly));
        if (!SOFT_CHECK(((poly)->e.poly.flags.is_island))) return MAT_DECOMPOSE_ERR_ARGUMENT;
        pieces.push_back(std::move(poly));
        return 0;
    }
};

}  // namespace

bool mat_decompose_is_sliver(const mat__cont_rec_t *poly, bool selected) {
    const int64_t width = width_of(box_of(poly)), height = height_of(box_of(poly));
    if (width == 0 || std::max(width, height) <= MAX_TINY_SIZE) return true;
    if (height <= (selected ? MAX_SLIVER_HEIGHT_SELECTED : MAX_SLIVER_HEIGHT)) return true;

    return poly->e.poly.nedge == 2 && std::ranges::all_of(edges_of(poly), is_seg);
}

int32_t mat_decompose_create_pieces(mat_partition_graph_t &graph, bool selected, mat_pieces_t &pieces) {
    tracer_t tracer(graph, selected);
    TRY(tracer.make_points());
    TRY(tracer.sort_points());
    return tracer.create_pieces(pieces);
}
