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
#include "kernel/base/clock.h"

namespace {

constexpr int32_t MAX_TINY_SIZE = 39;  // units; a piece that is no higher and no wider is left by rounding
constexpr int32_t MAX_SLIVER_HEIGHT = 10, MAX_SLIVER_HEIGHT_SELECTED = 100;  // units between two cuts

constexpr double SAME_DIRECTION = 1e-5;  // hours on the clock face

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

    // Brings the ends of the edges together by vertex. An odd number of them cannot be walked.
    int32_t sort_points() {
        mat_cop_cp_order(points);
        mat_cop_cp_link(points);
        for (int32_t first = 0, ng; first < points.size(); first += ng) {
            for (ng = 1; is_at(first + ng, points[first].p);)
                ++ng;
            if (!SOFT_CHECK((ng % 2) == 0)) return MAT_DECOMPOSE_ERR_ARGUMENT;
            for (int32_t np = first; np < first + ng; ++np)
                points[np].nt = ng;
        }
        return 0;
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
    mat_cop_points_t points;
    mat_vector<mat__cont_rec_t> records;  // the rounded edges of the piece in hand

    const mat__cop_ledge_t &edge_at(int32_t np) const { return graph.boundary[points.edge_of(np).local_edge]; }

    bool is_at(int32_t np, const mat__dpoint_t &vertex) const {
        return np >= 0 && np < points.size() && same_dpoint(points[np].p, vertex);
    }

    // ---- The turn at a vertex ----

    // The hours clockwise from the way back to a way on. Where the two leave together, it is none or a full turn,
    // depending on the side to which they part.
    double turn_between(int32_t arrival, int32_t departure) const {
        const mat__cop_cp_t &back = points[arrival], &on = points[departure];
        double turn = on.dir - back.dir;
        if (MAT_CLOCK_TURN - turn < SAME_DIRECTION) turn -= MAT_CLOCK_TURN;
        if (turn < -SAME_DIRECTION) turn += MAT_CLOCK_TURN;
        if (std::fabs(turn) >= SAME_DIRECTION) return turn;

        if (!selected && !back.is_arc && !on.is_arc) {
            const mat__dcurve_t &in = edge_at(arrival).geom, &out = edge_at(departure).geom;
            return cross(in.ps - in.pe, out.pe - out.ps) > MAT_SAME ? MAT_CLOCK_TURN : 0;
        }
        const bool parts_to_left = on.is_arc ? on.bend() == MAT_COP_BENDS_LEFT : back.bend() == MAT_COP_BENDS_RIGHT;
        if (!parts_to_left) return turn;
        return selected ? MAT_CLOCK_TURN : turn + MAT_CLOCK_TURN;
    }

    // Of two ways on in one direction, whether the first one bends further to the right.
    bool wins_tie(int32_t arrival, int32_t candidate, int32_t best) const {
        const mat__cop_bend_t bend = points[candidate].bend(), best_bend = points[best].bend();
        if (bend != best_bend || bend == MAT_COP_STRAIGHT) return bend > best_bend;

        const double r = edge_at(candidate).cons.curve.r, best_r = edge_at(best).cons.curve.r;
        return radius_wins_tie(points[arrival].dir, r, best_r);
    }

    // The point at which the walk leaves a vertex, or MAT_COP_NONE.
    int32_t next_point(int32_t arrival) const {
        int32_t best = MAT_COP_NONE;
        double best_turn = -1;
        for (const int32_t step : {-1, 1}) {
            for (int32_t np = arrival + step; is_at(np, points[arrival].p); np += step) {
                if (points[np].nt == 0 || !points[np].is_start) continue;
                const double turn = turn_between(arrival, np);
                if (turn < best_turn - SAME_DIRECTION) continue;
                if (turn <= best_turn + SAME_DIRECTION && !wins_tie(arrival, np, best)) continue;
                best = np;
                best_turn = turn;
            }
        }
        return best;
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
        const mat__cop_ledge_t &edge = edge_at(from);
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

            cont_np = next_point(arrival);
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

    const auto is_seg = [](const mat__cont_rec_t &edge) { return edge.flags.type == MAT_CONT_TYPE_SEG; };
    return poly->e.poly.nedge == 2 && std::ranges::all_of(edges_of(poly), is_seg);
}

int32_t mat_decompose_create_pieces(mat_partition_graph_t &graph, bool selected, mat_pieces_t &pieces) {
    tracer_t tracer(graph, selected);
    TRY(tracer.make_points());
    TRY(tracer.sort_points());
    return tracer.create_pieces(pieces);
}
