// The first two stages of a partition (see fill_partition.h): the boundary in monotonic edges, and the cuts.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_partition.h"

#include "kernel/base/arc.h"
#include "mat/query.h"

namespace {

// Units. An end of an arc that is this near to the vertical through the centre is made its top or bottom, since a split
// there would leave a piece too flat to tell its ends apart by height.
constexpr double NEAR_EXTREME = 50;

constexpr double RAY_OVERSHOOT = 100;  // units by which a ray reaches beyond the region
constexpr double SAME_ROUNDED = 1;     // units; ends of cuts and levels that differ by less are the same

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
    edge.set_marks(MAT_FILL_BOUNDARY);
    TRY(mat_cop_le_arc_setup(edge));
    align_centre(edge);

    const int32_t first = mat_cop_gcont_append(chain, edge);
    const mat__dpoint_t up = {0, edge.cons.curve.r};
    TRY(split_arcs_at(chain, first, arc.pc + up, MAT_PI / 2));
    return split_arcs_at(chain, first, arc.pc - up, -MAT_PI / 2);
}

bool is_at_level(double y, const mat_fill_levels_t &levels) {
    return std::fabs(y - levels.top) < SAME_ROUNDED || std::fabs(y - levels.bottom) < SAME_ROUNDED;
}

// ---- The cuts ----

// The nearest crossing of a ray from a vertex, if the ray starts into the region and not along an edge.
int32_t find_cut_end(mat__cop_gcont_t &g_cont, const mat_fill_ray_t &ray, mat_ip_static &ip,
                     std::optional<mat__fill_cross_t> &cut_end) {
    const mat__dpoint_t &p = ray.from;
    const bool leftward = ray.is_leftward();
    std::optional<mat__fill_cross_t> nearest, crossing;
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
        if (!nearest || (leftward ? crossing->p.x > nearest->p.x : crossing->p.x < nearest->p.x)) nearest = crossing;
    }
    if (is_inside) cut_end = nearest;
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

}  // namespace

int32_t mat_fill_copy_edge(const mat__cont_rec_t &rec, const std::optional<mat_fill_levels_t> &levels,
                           mat_fill_graph_t &graph) {
    mat__cop_gcont_t &chain = graph.g_cont;
    const int32_t before = chain.last;
    TRY(rec.flags.type == MAT_CONT_TYPE_CURVE ? append_monotonic_arcs(rec.e.curve, chain)
                                              : mat_cop_rec_edge(rec, chain, false, MAT_FILL_BOUNDARY));

    for (int32_t id = before == MAT_COP_NONE ? chain.first : chain[before].next; id != MAT_COP_NONE;
         id = chain[id].next) {
        for (const mat__dpoint_t &end : {chain[id].geom.ps, chain[id].geom.pe}) {
            if (!levels || is_at_level(end.y, *levels)) graph.partition_points.add(end);
        }
    }
    return 0;
}

int32_t mat_fill_partition(mat_fill_graph_t &graph, bool check_duplicates, const mat_fill_on_cut_t &on_cut) {
    if (check_duplicates) mat_cop_gcont_create_index(graph.cuts, nullptr);
    const double left = graph.g_cont.lim.x_min - RAY_OVERSHOOT, right = graph.g_cont.lim.x_max + RAY_OVERSHOOT;
    mat_ip_static ip;
    for (const mat__dpoint_t &p : graph.partition_points) {
        std::optional<mat__fill_cross_t> left_end, right_end;
        TRY(find_cut_end(graph.g_cont, {p, left}, ip, left_end));
        TRY(find_cut_end(graph.g_cont, {p, right}, ip, right_end));
        for (const std::optional<mat__fill_cross_t> &end : {left_end, right_end}) {
            if (!end) continue;
            TRY(add_cut(graph, p, *end, check_duplicates));
            // A cut between two vertices is found from both.
            if (on_cut && (!end->is_vertex || end->p.x >= p.x)) TRY(on_cut(p, end->p));
        }
    }
    return 0;
}
