// The last stage of a partition (see fill_partition.h): its faces as polygons. The ends of all edges are sorted, so that
// those at one location stand side by side. The region lies to the right of each edge, so a walk that always takes the
// sharpest right turn goes once around a face. All decisions are taken on doubles; only the polygons are rounded.
#define MAT_MODULE "mat/mat_fill"
#include "contour/poly/poly_internal.h"
#include "fill/fill/fill_partition.h"
#include "offset/vec/vec_offset_line.h"

namespace {

constexpr int32_t PIECE_RECORDS = 8;  // the first capacity of a piece, which seldom has more than four edges
constexpr float FULL_TURN = 12;       // Directions are hours on a clock face.
constexpr double EAST = 3, WEST = 9;
constexpr double UNITS_PER_INCH = 10160000, MM_PER_INCH = 25.4;

struct tracer_t {
    const mat_fill_graph_t &graph;
    int32_t min_size;
    mat_cop_points_t points;

    const mat__cop_ledge_t &edge_at(int32_t np) const {
        return graph.store.local_edges[static_cast<size_t>(points.edge_of(np).local_edge)];
    }
};

// ---- Sorting ----

int32_t mat_fill_make_contour_points(const mat__cop_gcont_t &chain, mat_cop_points_t &points) {
    for (int32_t id = chain.first; id != MAT_COP_NONE; id = chain[id].next)
        TRY(mat_cop_cp_ce_add(chain[id], id, points));
    return 0;
}

// Sorts the points and gives each the size of its group. That size is even, but the exact sort can put a stranger
// between points that differ by a rounding error; the missing one is then fetched from further on.
int32_t mat_fill_sort_points(mat_cop_points_t &points) {
    mat_cop_cp_order(points);
    const auto begin = points.cp_array.begin(), end = points.cp_array.end();
    for (auto group = begin; group != end;) {
        auto belongs = [location = group->p](const mat__cop_cp_t &point) { return same_dpoint(point.p, location); };
        auto behind = std::find_if_not(group, end, belongs);
        while ((behind - group) % 2 != 0) {
            const auto misplaced = std::find_if(behind, end, belongs);
            if (!SOFT_CHECK(misplaced != end)) return MAT_FILL_ERR_ARGUMENT;
            vez__log_write_severity(0, "misplaced point found at %d\n", static_cast<int32_t>(misplaced - begin));
            std::rotate(behind, misplaced, misplaced + 1);
            behind = std::find_if_not(behind, end, belongs);
        }
        for (const auto size = static_cast<int32_t>(behind - group); group != behind; ++group)
            group->nt = size;
    }
    mat_cop_cp_link(points);
    return 0;
}

// ---- The choice of the next edge ----

// The hours by which an edge leaves clockwise from the edge of arrival; the more, the sharper the right turn. Single
// precision makes tangent edges equal, and their bends then decide whether that is no turn or a full one.
float hours_between(const mat__cop_cp_t &arrival, const mat__cop_cp_t &leaving) {
    float hours = static_cast<float>(leaving.dir) - static_cast<float>(arrival.dir);
    if (hours < 0) hours += FULL_TURN;
    if (hours >= MAT_SAME) return hours;
    const bool is_behind =
        leaving.bend() == MAT_COP_BENDS_LEFT || (arrival.bend() == MAT_COP_BENDS_RIGHT && !leaving.is_arc);
    return is_behind ? FULL_TURN : hours;
}

// Whether the edge at point k is to be preferred to the one at `best`, which leaves in the same direction.
bool wins_tie(const tracer_t &tracer, int32_t arrival, int32_t k, int32_t best) {
    const mat_cop_points_t &points = tracer.points;
    if (points[k].bend() != points[best].bend()) return points[k].bend() > points[best].bend();
    if (!points[k].is_arc) return points[k].dir > points[best].dir;

    const double r = tracer.edge_at(k).cons.curve.r, best_r = tracer.edge_at(best).cons.curve.r;
    const float back = static_cast<float>(points[arrival].dir);
    return (same(back, WEST) && r > best_r) || (same(back, EAST) && r < best_r);
}

void log_unconnected(int32_t np, const mat__dpoint_t &p) {
    vez__log_write("INTERNAL", "@$@#mat_fill@$@#GENERAL@$@#12196@$@#Unconnected point(%d): (%f %f inch) (%f %f mm)", np,
                   p.x / UNITS_PER_INCH, p.y / UNITS_PER_INCH, p.x * MM_PER_INCH / UNITS_PER_INCH,
                   p.y * MM_PER_INCH / UNITS_PER_INCH);
}

// The unused point by which the walk leaves the location of `arrival`. A cut is left at its start only.
int32_t mat_fill_next_point(const tracer_t &tracer, int32_t arrival, int32_t &cont_np) {
    const mat_cop_points_t &points = tracer.points;
    cont_np = MAT_COP_NONE;
    float most_hours = 0;
    for (const int32_t step : {-1, 1}) {
        for (int32_t k = arrival + step; k >= 0 && k < points.size() && same_dpoint(points[k].p, points[arrival].p);
             k += step) {
            if (points[k].nt == 0 || (!points[k].is_start && tracer.edge_at(k).f.bve == MAT_FILL_CUT)) continue;
            const float hours = hours_between(points[arrival], points[k]);
            if (cont_np == MAT_COP_NONE || hours > most_hours ||
                (same(hours, most_hours) && wins_tie(tracer, arrival, k, cont_np))) {
                cont_np = k;
                most_hours = hours;
            }
        }
    }
    if (SOFT_CHECK(cont_np >= 0)) return 0;
    log_unconnected(arrival, points[arrival].p);
    return MAT_FILL_ERR_ARGUMENT;
}

// ---- Pieces ----

void use_point(mat_cop_points_t &points, int32_t np) {
    mat_cop_cp_take(points, np);
    points[np].nt = 0;
}

// The rounded edges of the face that begins at a point, without those that rounding makes vanish.
int32_t walk_face(tracer_t &tracer, int32_t start, mat_vector<mat__cont_rec_t> &edges) {
    mat_cop_points_t &points = tracer.points;
    edges.clear();
    for (int32_t from = start;;) {
        const int32_t to = mat_cop_ce_other_point(points, from);
        use_point(points, from);
        use_point(points, to);

        const mat__cop_ledge_t &edge = tracer.edge_at(from);
        const mat__point_t ps = round_point(points[from].p), pe = round_point(points[to].p);
        if (!same_point(ps, pe) || (edge.is_arc() && std::fabs(edge.cons.curve.sweep) > MAT_PI)) {
            edges.push_back(edge.is_arc() ? curve_rec(ps, pe, round_point(edge.geom.pc), points[from].is_cw)
                                          : seg_rec(ps, pe));
        }
        if (identical(points[to].p, points[start].p)) return 0;
        TRY(mat_fill_next_point(tracer, to, from));
    }
}

bool is_negligible(const mat__limits_t &box, int32_t min_size) {
    return std::max(width_of(box), height_of(box)) <= min_size || width_of(box) == 0 || height_of(box) == 0;
}

bool is_closed_arc(const mat__cont_rec_t &edge) {
    return edge.flags.type == MAT_CONT_TYPE_CURVE && same_point(edge.e.curve.ps, edge.e.curve.pe);
}

// The polygon of these edges, or null where it is negligible.
int32_t make_piece(std::span<const mat__cont_rec_t> edges, int32_t min_size, mat_cont_holder &piece) {
    if (edges.size() <= 2 && std::ranges::all_of(edges, is_seg)) return 0;

    mat_cont_holder poly;
    TRY(mat__poly_create_fn(PIECE_RECORDS, &poly, MAT_MODULE, __LINE__));
    for (mat__cont_rec_t edge : edges)
        TRY(mat_poly_add_edge_tie(&poly, &edge));
    const int32_t close_status = mat__poly_close_round(poly, 0);  // It fails for a piece too thin to have a direction.
    if (is_negligible(box_of(poly.cont), min_size)) return 0;
    TRY(close_status);
    piece = std::move(poly);
    return 0;
}

int32_t mat_fill_trace_piece(tracer_t &tracer, int32_t start, mat_vector<mat__cont_rec_t> &edges,
                             mat_cont_holder &piece) {
    TRY(walk_face(tracer, start, edges));

    // A tiny arc whose ends have passed each other looks like a full circle. The rest of its face shows what it is.
    if (std::ranges::any_of(edges, is_closed_arc) && !std::ranges::all_of(edges, is_closed_arc)) {
        mat_vector<mat__cont_rec_t> rest = edges;
        std::erase_if(rest, is_closed_arc);
        TRY(make_piece(rest, tracer.min_size, piece));
        if (!piece) return 0;
    }
    return make_piece(edges, tracer.min_size, piece);
}

}  // namespace

int32_t mat_fill_trace_pieces(const mat_fill_graph_t &graph, int32_t min_size, mat_vector<mat_cont_holder> &pieces) {
    tracer_t tracer = {graph, min_size, {}};
    mat_cop_points_t &points = tracer.points;
    TRY(mat_fill_make_contour_points(graph.g_cont, points));
    TRY(mat_fill_make_contour_points(graph.cuts, points));
    TRY(mat_fill_sort_points(points));

    mat_vector<mat__cont_rec_t> edges;
    for (int32_t np = 0; np < points.size(); ++np) {
        if (!points[np].is_start || points[np].nt < 2) continue;
        mat_cont_holder piece;
        TRY(mat_fill_trace_piece(tracer, np, edges, piece));
        if (piece) pieces.push_back(std::move(piece));
    }
    return 0;
}
