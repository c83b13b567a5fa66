// The first two stages of a partition (see fill_partition.h): the boundary in monotonic edges, and the cuts.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_partition.h"

#include "kernel/base/arc.h"
#include "kernel/base/progress.h"
#include "mat/query.h"

namespace {

// Units. An end of an arc that is this near to the vertical through the centre is made its top or bottom, since a split
// there would leave a piece too flat to tell its ends apart by height.
constexpr double NEAR_EXTREME = 50;

constexpr double RAY_OVERSHOOT = 100;  // units by which a ray reaches beyond the region
constexpr double SAME_ROUNDED = 1;     // units; ends of cuts and levels that differ by less are the same
constexpr double MAX_SLIT_GAP = 100;   // units along a ray by which rounding parts the sides of a nearly level slit

constexpr int32_t ITEMS_PER_STEP = 300;  // records or partition points in a step of the progress display

// ---- The boundary ----

// Moves the centre along the bisector of the chord until it lies straight above or below an end that nearly does.
void align_centre(mat__cop_ledge_t &edge) {
    mat__dcurve_t &arc = edge.geom;
    const double start_off = std::fabs(arc.ps.x - arc.pc.x), end_off = std::fabs(arc.pe.x - arc.pc.x);
    auto is_near = [](double off) { return off >= MAT_SAME && off < NEAR_EXTREME; };
    const mat__dpoint_t chord = arc.pe - arc.ps;
    if ((!is_near(start_off) && !is_near(end_off)) || std::fabs(chord.y) < MAT_SAME) return;

    const mat__dpoint_t &extreme = start_off < NEAR_EXTREME ? arc.ps : arc.pe;
    arc.pc = {extreme.x, arc.pc.y + (arc.pc.x - extreme.x) * chord.x / chord.y};
    edge.cons.curve.r = std::fabs(extreme.y - arc.pc.y);
}

// Splits the first of the arcs from `first` to the end of the chain that holds a point of their circle.
int32_t split_arcs_at(mat__cop_gcont_t &chain, int32_t first, const mat__dpoint_t &point, double angle) {
    for (int32_t id = first; id != MAT_COP_NONE; id = chain[id].next) {
        int32_t is_on_arc = 0;
        if (chain[id].is_arc()) TRY(mat__query_dpt_in_dcurve(&point, &chain[id].geom, &is_on_arc));
        if (is_on_arc) return mat_cop_le_split(chain, id, point, angle);
    }
    return 0;
}

int32_t append_monotonic_arcs(const mat__curve_t &curve, mat__cop_gcont_t &chain) {
    mat__cop_ledge_t edge;
    mat__dcurve_t &arc = edge.geom;
    arc = to_dcurve(curve);
    if (same_point(curve.ps, curve.pe)) arc.ps = arc.pe = arc.pc + mat__dpoint_t{0, radius_of(arc)};
    CHECK_AS(!identical(arc.ps, arc.pc) || !identical(arc.pe, arc.pc),
             "(dxs != 0. || dys != 0.) && (dxe != 0. || dye != 0.)");
    edge.set_marks(MAT_FILL_BOUNDARY);
    TRY(mat_cop_le_arc_setup(edge));
    align_centre(edge);

    const int32_t first = mat_cop_gcont_append(chain, edge);
    const mat__dpoint_t up = {0, edge.cons.curve.r};
    TRY(split_arcs_at(chain, first, arc.pc + up, MAT_PI / 2));
    return split_arcs_at(chain, first, arc.pc - up, -MAT_PI / 2);
}

int32_t mat_fill_copy_edge(const mat__cont_rec_t &rec, mat__cop_gcont_t &chain) {
    return is_arc(rec) ? append_monotonic_arcs(rec.e.curve, chain)
                       : mat_cop_rec_edge(rec, chain, false, MAT_FILL_BOUNDARY);
}

// The top and the bottom are taken from the edges as they now are. The polygon's own limits come from rounded centres,
// and a hole for which both were a unit off would get no cut at all.
void mat_fill_add_partition_points(std::span<const mat__cop_ledge_t> edges, mat_fill_cut_at_t cut_at,
                                   mat_fill_point_list &points) {
    double bottom = HUGE_VAL, top = -HUGE_VAL;
    for (const mat__cop_ledge_t &edge : edges) {
        bottom = std::min(bottom, edge.geom.ps.y);
        top = std::max(top, edge.geom.ps.y);
    }
    for (const mat__cop_ledge_t &edge : edges) {
        for (const mat__dpoint_t &end : {edge.geom.ps, edge.geom.pe}) {
            const bool is_extreme = std::min(top - end.y, end.y - bottom) < SAME_ROUNDED;
            if (is_extreme || cut_at == mat_fill_cut_at_t::EVERY_END) points.add(end);
        }
    }
}

// ---- The cuts ----

// Whether an edge has the region on its far side, as a ray meets it.
bool faces_away(const mat__cop_ledge_t &edge, const mat_fill_ray_t &ray) {
    return ray.is_leftward() ? edge.geom.pe.y < edge.geom.ps.y : edge.geom.pe.y > edge.geom.ps.y;
}

// The nearest crossing of a ray from a vertex, if the ray starts into the region and not along an edge. Rounding can
// exchange the two sides of a slit without width; then the ray meets the one that faces away first, and ends at the
// other one.
int32_t find_cut_end(mat__cop_gcont_t &g_cont, const mat_fill_ray_t &ray, mat_ip_holder &ip,
                     std::optional<mat__fill_cross_t> &cut_end) {
    const mat__dpoint_t &p = ray.from;
    const bool leftward = ray.is_leftward();
    std::optional<mat__fill_cross_t> nearest, nearest_facing, crossing;
    const auto is_nearer_than = [&](const std::optional<mat__fill_cross_t> &other) {
        return !other || (leftward ? crossing->p.x > other->p.x : crossing->p.x < other->p.x);
    };
    bool is_inside = false;
    for (const int32_t id : mat_cop_edges_near(g_cont, ray.box())) {
        const mat__cop_ledge_t &edge = g_cont[id];
        if (same_dpoint(edge.geom.ps, p) || same_dpoint(edge.geom.pe, p)) {
            const bool is_level = !edge.is_arc() && edge.f.ornt == MAT_COP_HORIZONTAL;
            if (is_level && (leftward ? edge.lim.x_min < p.x : edge.lim.x_max > p.x)) return 0;
            continue;
        }
        TRY(mat_fill_ray_crossing(ray, g_cont, id, ip, crossing));
        if (!crossing) continue;
        if (crossing->counts) is_inside = !is_inside;
        if (is_nearer_than(nearest)) nearest = crossing;
        if (!faces_away(edge, ray) && is_nearer_than(nearest_facing)) nearest_facing = crossing;
    }
    if (!is_inside) return 0;
    const bool is_slit = nearest_facing && std::fabs(nearest_facing->p.x - nearest->p.x) < MAX_SLIT_GAP;
    cut_end = is_slit ? nearest_facing : nearest;
    return 0;
}

bool mat_fill_cut_exists(mat__cop_gcont_t &cuts, const mat__dpoint_t &a, const mat__dpoint_t &b) {
    auto is_at = [](const mat__dpoint_t &p, const mat__dpoint_t &q) {
        return std::fabs(p.x - q.x) < SAME_ROUNDED && std::fabs(p.y - q.y) < SAME_ROUNDED;
    };
    // Where duplicates are checked, each cut is there in both directions at all times.
    return std::ranges::any_of(mat_cop_edges_near(cuts, dbox_of(a, a)),
                               [&](int32_t id) { return is_at(cuts[id].geom.ps, a) && is_at(cuts[id].geom.pe, b); });
}

int32_t add_cut(mat_fill_graph_t &graph, const mat__dpoint_t &p, const mat__fill_cross_t &end, bool check_duplicates) {
    if (check_duplicates && end.is_vertex && mat_fill_cut_exists(graph.cuts, p, end.p)) return 0;

    mat_cop_gcont_append(graph.cuts, mat_cop_seg_edge(p, end.p, MAT_FILL_CUT));
    // A vertex that is a partition point adds the way back in its own turn.
    if (check_duplicates || !end.is_vertex) mat_cop_gcont_append(graph.cuts, mat_cop_seg_edge(end.p, p, MAT_FILL_CUT));
    return end.is_vertex ? 0 : mat_cop_le_split(graph.g_cont, end.edge, end.p);
}

int32_t mat_fill_partition_point(mat_fill_graph_t &graph, const mat__dpoint_t &p, bool check_duplicates,
                                 mat_ip_holder &ip, const mat_fill_on_cut_t &on_cut) {
    std::optional<mat__fill_cross_t> left_end, right_end;
    TRY(find_cut_end(graph.g_cont, {p, graph.g_cont.lim.x_min - RAY_OVERSHOOT}, ip, left_end));
    TRY(find_cut_end(graph.g_cont, {p, graph.g_cont.lim.x_max + RAY_OVERSHOOT}, ip, right_end));
    for (const std::optional<mat__fill_cross_t> &end : {left_end, right_end}) {
        if (!end) continue;
        TRY(add_cut(graph, p, *end, check_duplicates));
        // A cut between two vertices is found from both.
        if (on_cut && (!end->is_vertex || end->p.x >= p.x)) TRY(on_cut(p, end->p));
    }
    return 0;
}

}  // namespace

int32_t mat_fill_copy_edges(std::span<const mat__cont_rec_t> edges, mat_fill_cut_at_t cut_at, mat_fill_graph_t &graph) {
    const size_t first = graph.store.local_edges.size();
    for (const mat__cont_rec_t &edge : edges)
        TRY(mat_fill_copy_edge(edge, graph.g_cont));
    mat_fill_add_partition_points(std::span(graph.store.local_edges).subspan(first), cut_at, graph.partition_points);
    return 0;
}

int32_t mat_fill_copy_to_graph(const mat__cont_rec_t *cont, mat_fill_graph_t &graph) {
    mat_progress progress("@$@#mat_fill@$@#GENERAL@$@#11307@$@#Copying...", MAT_FILL_ERR_STOPPED);
    const int32_t count = rec_count(cont);
    TRY(progress.open(count));
    for (int32_t i = 0; i < count; ++i) {
        if (i > 0 && i % ITEMS_PER_STEP == 0) TRY(progress.advance(ITEMS_PER_STEP));
        if (is_edge_rec(cont[i])) TRY(mat_fill_copy_edges({cont + i, 1}, mat_fill_cut_at_t::EVERY_END, graph));
    }
    return progress.close();
}

int32_t mat_fill_partition(mat_fill_graph_t &graph, bool check_duplicates) {
    if (check_duplicates) mat_cop_gcont_create_index(graph.cuts, nullptr);
    mat_ip_holder ip;
    for (const mat__dpoint_t &p : graph.partition_points)
        TRY(mat_fill_partition_point(graph, p, check_duplicates, ip, {}));
    return 0;
}

int32_t mat_fill_partition_with_seams(mat_fill_graph_t &graph, const mat_fill_on_cut_t &on_cut) {
    mat_progress progress("@$@#mat_fill@$@#GENERAL@$@#1749@$@#Partitioning...", MAT_FILL_ERR_STOPPED);
    TRY(progress.open(graph.partition_points.size()));
    mat_ip_holder ip;
    for (int32_t i = 0; const mat__dpoint_t &p : graph.partition_points) {
        if (i > 0 && i % ITEMS_PER_STEP == 0) TRY(progress.advance(ITEMS_PER_STEP));
        TRY(mat_fill_partition_point(graph, p, false, ip, on_cut));
        ++i;
    }
    return progress.close();
}
