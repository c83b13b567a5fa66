// Cuts horizontally from each partition point to the nearest boundary.
//
//     |      ___      |
//     h-----p   \     |       The ray from p to the left crosses the boundary an odd number of times, so it starts in
//     |      \__/     |       the material and is cut up to its first hit h. That to the right starts in the hole.
//
// An edge counts as crossed when it reaches the ray from below, which keeps the parity right at vertices.
//
// The fill has a cutter of its own (fill_partition.cpp). It refuses arcs that aren't monotonic and then turns the
// region, which fills depend on; its crossings would make a decomposition up to a fifth slower.
#define MAT_MODULE "mat/mat_decompose"
#include "decompose/decompose/decompose_internal.h"

namespace {

constexpr int32_t MIN_INDEXED_EDGES = 32;  // Fewer edges are read faster than an index is built.
constexpr double SAME_CUT = 1;             // units within which the ends of two cuts make them one

// The direction of a ray, as the sign of x.
constexpr double LEFT = -1, RIGHT = 1;

struct hit_t {
    mat__dpoint_t p;
    int32_t edge;
    bool is_vertex;
};

// The x at which an edge passes a height strictly between those of its ends.
double x_at(const mat__cop_ledge_t &edge, double y) {
    const mat__dcurve_t &g = edge.geom;
    if (!edge.is_arc()) return edge.f.ornt == MAT_COP_VERTICAL ? g.ps.x : g.ps.x + (y - g.ps.y) / edge.cons.seg.slope;

    const double r = edge.cons.curve.r, dy = y - g.pc.y, dx = std::sqrt(std::max((r - dy) * (r + dy), 0.0));
    const bool is_right_half = (g.pe.y < g.ps.y) == static_cast<bool>(g.flags.cw);
    return is_right_half ? g.pc.x + dx : g.pc.x - dx;
}

// The first point of an edge on the line of a ray. A vertex is given as it is stored, so that edges meet exactly.
std::optional<hit_t> hit_on_line(const mat__cop_ledge_t &edge, int32_t id, const mat__dpoint_t &p, double side) {
    const mat__dpoint_t ps = edge.geom.ps, pe = edge.geom.pe;
    const bool at_start = same(p.y, ps.y), at_end = same(p.y, pe.y);
    if (at_start && at_end) {
        if (edge.lim.x_min + MAT_SAME < p.x && p.x < edge.lim.x_max - MAT_SAME) return hit_t{p, id, false};
        return hit_t{side * ps.x < side * pe.x ? ps : pe, id, true};
    }
    if (at_start || at_end) return hit_t{at_end ? pe : ps, id, true};
    if ((ps.y < p.y) == (pe.y < p.y)) return std::nullopt;
    return hit_t{{x_at(edge, p.y), p.y}, id, false};
}

// The end of the cut from p to one side. There is none when the ray starts outside the material or along an edge.
std::optional<hit_t> cast_ray(mat__cop_gcont_t &boundary, const mat__dpoint_t &p, double side) {
    const mat__dlimits_t ray = dbox_of(p, {side == LEFT ? boundary.lim.x_min : boundary.lim.x_max, p.y});
    const mat__dlimits_t reach = grown_dbox(ray, MAT_SAME);
    std::optional<hit_t> nearest;
    bool is_inside = false;
    for (const int32_t id : mat_cop_edges_near(boundary, ray)) {
        const mat__cop_ledge_t &edge = boundary[id];
        if (!boxes_meet(edge.lim, reach)) continue;
        const mat__dpoint_t ps = edge.geom.ps, pe = edge.geom.pe;
        if (identical(ps, p) || identical(pe, p)) {
            if (same(ps.y, pe.y) && std::max(side * ps.x, side * pe.x) > side * p.x) return std::nullopt;
            continue;
        }

        const std::optional<hit_t> hit = hit_on_line(edge, id, p, side);
        if (!hit || side * (hit->p.x - p.x) < -MAT_SAME) continue;
        if (p.y > std::min(ps.y, pe.y) + MAT_SAME) is_inside = !is_inside;
        if (!nearest || side * hit->p.x < side * nearest->p.x) nearest = hit;
    }
    return is_inside ? nearest : std::nullopt;
}

// Every cut has its opposite, so that one direction is enough to look for.
bool mat_decompose_cut_exists(mat__cop_gcont_t &cuts, const mat__dpoint_t &a, const mat__dpoint_t &b) {
    return std::ranges::any_of(mat_cop_edges_near(cuts, dbox_of(a, a)), [&](int32_t cut) {
        return same_dpoint(cuts[cut].geom.ps, a, SAME_CUT) && same_dpoint(cuts[cut].geom.pe, b, SAME_CUT);
    });
}

// Round strokes cover the cut as far as they stay inside the island.
int32_t lay_strokes(mat_partition_graph_t &graph, const mat__dpoint_t &from, double to_x, int32_t half_width) {
    mat__fill_setup_t apertures = default_fill_setup;
    apertures.overlap = apertures.round.min = half_width;
    const int32_t y = trunc_i32(from.y);
    return mat_fill_place_hline(trunc_i32(from.x), y, trunc_i32(to_x), y, graph.boundary, apertures, &graph.strokes);
}

int32_t add_cut(mat_partition_graph_t &graph, const mat__dpoint_t &p, const hit_t &hit,
                const mat__decompose_setup_t &setup) {
    if (setup.selected() && hit.is_vertex && mat_decompose_cut_exists(graph.cuts, hit.p, p)) return 0;

    // Where every vertex is a partition point, a cut between two of them is found from both ends, one direction each.
    const bool is_found_twice = hit.is_vertex && !setup.selected();
    mat_cop_gcont_append(graph.cuts, mat_cop_seg_edge(p, hit.p, MAT_FILL_CUT));
    if (!is_found_twice) mat_cop_gcont_append(graph.cuts, mat_cop_seg_edge(hit.p, p, MAT_FILL_CUT));
    if (!hit.is_vertex) TRY(mat_cop_le_split(graph.boundary, hit.edge, hit.p));
    if (setup.overlap > 0) TRY(lay_strokes(graph, p, hit.p.x, setup.overlap));
    return 0;
}

int32_t mat_decompose_cut_point(mat_partition_graph_t &graph, const mat_partition_point_t &point,
                                const mat__decompose_setup_t &setup) {
    const std::optional<hit_t> hits[] = {point.to_left ? cast_ray(graph.boundary, point.p, LEFT) : std::nullopt,
                                         point.to_right ? cast_ray(graph.boundary, point.p, RIGHT) : std::nullopt};
    for (const std::optional<hit_t> &hit : hits) {
        if (hit) TRY(add_cut(graph, point.p, *hit, setup));
    }
    return 0;
}

}  // namespace

int32_t mat_decompose_cut_all(mat_partition_graph_t &graph, const mat__decompose_setup_t &setup) {
    if (!graph.points.empty() && graph.boundary.num >= MIN_INDEXED_EDGES) {
        mat_cop_gcont_create_index(graph.boundary, nullptr);
        if (setup.selected()) mat_cop_gcont_create_index(graph.cuts, nullptr);
    }
    if (setup.overlap > 0) TRY(mat__fill_construct(&graph.strokes, sat_i32(std::ssize(graph.points) + 1)));
    for (const mat_partition_point_t &point : graph.points)
        TRY(mat_decompose_cut_point(graph, point, setup));
    return 0;
}
