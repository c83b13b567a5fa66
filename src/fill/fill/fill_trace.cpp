// The last stage of a partition (see fill_partition.h): its faces as polygons. The ends of all edges are sorted, so that
// those at one location stand side by side. The region lies to the right of each edge, so a walk that always takes the
// sharpest right turn goes once around a face. All decisions are taken on doubles; only the polygons are rounded.
#define MAT_MODULE "mat/mat_fill"
#include "contour/poly/poly_internal.h"
#include "fill/fill/fill_partition.h"
#include "kernel/base/clock.h"
#include "offset/vec/vec_offset_line.h"

namespace {

constexpr int32_t PIECE_RECORDS = 8;      // the first capacity of a piece, which seldom has more than four edges
constexpr int32_t MIN_SIZE_DIVISOR = 16;  // Pieces up to this part of the resolution, the finest aperture, are dropped.
constexpr double HOURS_PER_RADIAN = 6 / MAT_PI;

struct tracer_t {
    const mat_fill_graph_t &graph;
    int32_t min_size;
    mat_cop_points_t points;

    const mat__cop_ledge_t &edge_of(const mat__cop_cp_t &point) const {
        return graph.g_cont[points.ce_array[static_cast<size_t>(point.e)].local_edge];
    }
    const mat__cop_ledge_t &edge_at(int32_t np) const { return edge_of(points[np]); }
};

// ---- Sorting ----

int32_t mat_fill_make_contour_points(const mat_fill_graph_t &graph, mat_cop_points_t &points) {
    for (int32_t id = 0; id < std::ssize(graph.store.local_edges); ++id)
        TRY(mat_cop_cp_ce_add(graph.g_cont[id], id, points));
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

// Turns the direction of each arc at one location from its tangent to a chord.
//
//             _..--  arc        At a cusp p two edges are tangent. The centre of an arc is rounded, so it may leave p on
//     p.___.-'                  the wrong side of the other edge and cross it a few units on, by far less than a unit.
//      -----------  segment     Tangents would then send the walk around the wrong face.
//
// Chords of one length, shorter than all edges there, have the order of the edges themselves. An arc that only rises or
// only falls also stays on its side of a cut.
void aim_along_chords(const tracer_t &tracer, std::span<mat__cop_cp_t> group) {
    double chord = HUGE_VAL;
    for (const mat__cop_cp_t &point : group) {
        const mat__cop_ledge_t &edge = tracer.edge_of(point);
        if (edge.f.bve != MAT_FILL_CUT) chord = std::min(chord, point_dist(edge.geom.ps, edge.geom.pe) / 2);
    }
    for (mat__cop_cp_t &point : group) {
        if (!point.is_arc) continue;
        const double hours =
            std::asin(chord / (2 * point_dist(point.p, tracer.edge_of(point).geom.pc))) * HOURS_PER_RADIAN;
        point.dir = std::fmod(point.dir + (point.bend() == MAT_COP_BENDS_RIGHT ? hours : MAT_CLOCK_TURN - hours),
                              MAT_CLOCK_TURN);
    }
}

// The hours by which an edge leaves clockwise from the edge of arrival; the more, the sharper the right turn. Single
// precision makes tangent edges equal, and their bends then decide whether that is no turn or a full one.
float hours_between(const mat__cop_cp_t &arrival, const mat__cop_cp_t &leaving) {
    float hours = static_cast<float>(leaving.dir) - static_cast<float>(arrival.dir);
    if (hours < 0) hours += MAT_CLOCK_TURN;
    if (hours >= MAT_SAME) return hours;
    const bool is_behind =
        leaving.bend() == MAT_COP_BENDS_LEFT || (arrival.bend() == MAT_COP_BENDS_RIGHT && !leaving.is_arc);
    return is_behind ? MAT_CLOCK_TURN : hours;
}

// Whether the edge at point k is to be preferred to the one at `best`, which leaves in the same direction.
bool wins_tie(const tracer_t &tracer, int32_t arrival, int32_t k, int32_t best) {
    const mat_cop_points_t &points = tracer.points;
    if (points[k].bend() != points[best].bend()) return points[k].bend() > points[best].bend();
    if (!points[k].is_arc) return points[k].dir > points[best].dir;

    const double r = tracer.edge_at(k).cons.curve.r, best_r = tracer.edge_at(best).cons.curve.r;
    return radius_wins_tie(static_cast<float>(points[arrival].dir), r, best_r);
}

void log_unconnected(int32_t np, const mat__dpoint_t &p) {
    vez__log_write("INTERNAL", "@$@#mat_fill@$@#GENERAL@$@#12196@$@#Unconnected point(%d): (%f %f inch) (%f %f mm)", np,
                   p.x / MAT_UNITS_PER_INCH, p.y / MAT_UNITS_PER_INCH, p.x * MAT_MM_PER_INCH / MAT_UNITS_PER_INCH,
                   p.y * MAT_MM_PER_INCH / MAT_UNITS_PER_INCH);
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

// The rounded edges of the face that begins at a point, without those that rounding makes vanish.
int32_t walk_face(tracer_t &tracer, int32_t start, mat_vector<mat__cont_rec_t> &edges) {
    mat_cop_points_t &points = tracer.points;
    edges.clear();
    for (int32_t from = start;;) {
        const int32_t to = mat_cop_ce_other_point(points, from);
        mat_cop_cp_take(points, from);
        mat_cop_cp_take(points, to);

        const mat__cop_ledge_t &edge = tracer.edge_at(from);
        const mat__point_t ps = round_point(points[from].p), pe = round_point(points[to].p);
        if (!same_point(ps, pe) || (edge.is_arc() && std::fabs(edge.cons.curve.sweep) > MAT_PI)) {
            // The walk runs against an edge where the boundary crosses itself, and an arc then turns the other way.
            const bool is_cw = points[from].bend() == MAT_COP_BENDS_RIGHT;
            edges.push_back(edge.is_arc() ? curve_rec(ps, pe, round_point(edge.geom.pc), is_cw) : seg_rec(ps, pe));
        }
        if (identical(points[to].p, points[start].p)) return 0;
        TRY(mat_fill_next_point(tracer, to, from));
    }
}

bool is_negligible(const mat__limits_t &box, int32_t min_size) {
    return larger_side(box) <= min_size || width_of(box) == 0 || height_of(box) == 0;
}

bool is_closed_arc(const mat__cont_rec_t &edge) {
    return is_arc(edge) && same_point(edge.e.curve.ps, edge.e.curve.pe);
}

// The polygon of these edges, or null where it is negligible.
int32_t make_piece(std::span<const mat__cont_rec_t> edges, int32_t min_size, mat_cont_holder &piece) {
    if (edges.size() <= 2 && std::ranges::all_of(edges, is_seg)) return 0;

    mat_cont_holder poly;
    TRY(mat__poly_create_fn(PIECE_RECORDS, &poly, MAT_MODULE, __LINE__));
    for (mat__cont_rec_t edge : edges)
        TRY(mat_poly_add_edge_tie(&poly, &edge));
    TRY(mat__poly_close_round(poly, 0));
    if (is_negligible(box_of(poly.cont), min_size)) return 0;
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

void mat_fill_debug_print(const mat_cop_points_t &points) {
    constexpr int32_t PRINTED_UNIT = 1000;
    vez__log_write_severity(0, "---------------------------------------\n");
    for (int32_t i = 0; const mat__cop_cp_t &point : points.cp_array) {
        const mat__point_t p = round_point(point.p);
        vez__log_write_severity(0, "P%-4d: (%-5d %-5d) e=%4d nt=%d %s %c %s\n", i++, p.x / PRINTED_UNIT,
                                p.y / PRINTED_UNIT, point.e, point.nt, point.is_start ? "Start" : "End  ",
                                point.is_arc ? 'A' : 'S', point.is_cw ? "CW " : "CCW");
    }
    for (int32_t i = 0; const mat__cop_ce_t &edge : points.ce_array)
        vez__log_write_severity(0, "E%-4d: ps = %-4d pe = %-4d  local_edge=%-4d\n", i++, edge.ps, edge.pe,
                                edge.local_edge);
}

}  // namespace

int32_t mat_fill_trace_pieces(const mat_fill_graph_t &graph, const mat__fill_setup_t &setup,
                              mat_vector<mat_cont_holder> &pieces) {
    tracer_t tracer = {graph, setup.resolution / MIN_SIZE_DIVISOR, {}};
    mat_cop_points_t &points = tracer.points;
    TRY(mat_fill_make_contour_points(graph, points));
    TRY(mat_fill_sort_points(points));
    for (int32_t np = 0; np < points.size(); np += points[np].nt)
        aim_along_chords(tracer, {&points[np], static_cast<size_t>(points[np].nt)});

    mat_vector<mat__cont_rec_t> edges;
    for (int32_t np = 0; np < points.size(); ++np) {
        if (!points[np].is_start || points[np].nt < 2) continue;
        mat_cont_holder piece;
        const int32_t status = mat_fill_trace_piece(tracer, np, edges, piece);
        if (status != 0 && setup.print) mat_fill_debug_print(points);
        TRY(status);
        if (piece) pieces.push_back(std::move(piece));
    }
    return 0;
}
