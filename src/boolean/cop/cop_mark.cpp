// Marks the ends of a chain's edges as inside, outside or on the boundary of the region of another chain.
//
// A ray is cast from the point towards +x and its crossings are counted. An edge that ends at the ray's height counts
// with its upper end and not with its lower one, so that a ray through a vertex counts it once. A vertex that lies on
// an edge of the other chain splits that edge and moves onto the cut: both chains then have exactly the same vertex.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_sweep.h"
#include "contour/sweep_services.h"
#include "mat/query.h"

namespace {

// ---- The ray against one edge ----

struct ray_hit_t {
    int32_t crossings = 0;
    std::optional<mat__dpoint_t> boundary;  // the point of the edge at which the ray starts
};

ray_hit_t crossing_if(bool crosses) {
    return {crosses, std::nullopt};
}

ray_hit_t boundary_at(const mat__dpoint_t &location) {
    return {0, location};
}

// The point lies in the box of the segment.
ray_hit_t hit_near_seg(const mat__cop_ledge_t &seg, const mat__dpoint_t &p) {
    const mat__dpoint_t &ps = seg.geom.ps, &pe = seg.geom.pe;
    const mat__dlimits_t &box = seg.lim;
    if (same(p.y, box.y_min)) {
        if (same_dpoint(p, ps)) return boundary_at(ps);
        if (same_dpoint(p, pe)) return boundary_at(pe);
        return same(p.y, box.y_max) ? boundary_at(p) : ray_hit_t{};
    }
    if (seg.f.ornt == MAT_COP_HORIZONTAL) return {};
    if (seg.f.ornt == MAT_COP_VERTICAL) {
        if (same(p.y, box.y_max)) return boundary_at(same(ps.y, box.y_max) ? ps : pe);
        return boundary_at({box.x_min + (p.y - box.y_min) / (box.y_max - box.y_min) * (box.x_max - box.x_min), p.y});
    }
    const auto [slope, offset] = seg.cons.seg;
    const double y = slope * p.x + offset;
    if (std::fabs(p.y - y) < MAT_SAME) return boundary_at({p.x, y});
    return crossing_if((p.y - offset) / slope > p.x + MAT_SAME);
}

// The x at which the circle of an arc has the height y, the lower one first. An end at that height is taken as it is.
std::pair<double, double> circle_abscissas(const mat__cop_ledge_t &arc, double y) {
    const mat__dpoint_t &ps = arc.geom.ps, &pe = arc.geom.pe, &pc = arc.geom.pc;
    const auto ordered = [](double a, double b) { return std::pair(std::min(a, b), std::max(a, b)); };
    const bool at_start = same(y, ps.y), at_end = same(y, pe.y);
    if (at_start && at_end) {
        auto [low, high] = ordered(ps.x, pe.x);
        if (same(low, high)) (ps.x > pc.x ? low : high) = 2 * pc.x - ps.x;
        return {low, high};
    }
    if (at_start || at_end) {
        const double x = at_start ? ps.x : pe.x;
        return ordered(x, same(x, pc.x) ? x : 2 * pc.x - x);
    }
    const double r = point_dist(ps, pc), dy = y - pc.y;  // A restored radius misses the ends by more than MAT_SAME.
    const double half_chord = std::sqrt(std::max(r * r - dy * dy, 0.0));
    return same(half_chord, 0) ? ordered(pc.x, pc.x) : ordered(pc.x - half_chord, pc.x + half_chord);
}

bool counts_as_crossing(mat_cop_sector_t sector) {
    return sector == MAT_COP_ON_ARC || sector == MAT_COP_AT_UPPER_END;
}

ray_hit_t hit_near_arc(const mat__cop_ledge_t &arc, const mat__dpoint_t &p) {
    const auto [x_low, x_high] = circle_abscissas(arc, p.y);
    const mat_cop_sector_t high = mat_cop_sector(arc, {x_high, p.y});
    if (same(x_high, p.x)) return high == MAT_COP_OFF_ARC ? ray_hit_t{} : boundary_at({x_high, p.y});
    if (x_high < p.x) return {};

    if (x_high == x_low) {
        if (!same(x_high, arc.geom.pc.x)) return crossing_if(counts_as_crossing(high));

        // The ray is a tangent. It counts only an arc that ends at the top of its circle.
        const bool has_end_here = same(p.y, arc.geom.ps.y) || same(p.y, arc.geom.pe.y);
        return crossing_if(high != MAT_COP_OFF_ARC && p.y > arc.geom.pc.y + MAT_SAME && has_end_here);
    }
    ray_hit_t hit = crossing_if(counts_as_crossing(high));
    if (x_low < p.x - MAT_SAME) return hit;
    const mat_cop_sector_t low = mat_cop_sector(arc, {x_low, p.y});
    if (same(x_low, p.x) && low != MAT_COP_OFF_ARC) return boundary_at({x_low, p.y});
    hit.crossings += counts_as_crossing(low);
    return hit;
}

// The ray meets the box of the edge. For most edges that lie wholly to the right, the heights of their ends decide.
ray_hit_t hit_edge(const mat__cop_ledge_t &edge, const mat__dpoint_t &p) {
    const bool is_to_the_right = edge.lim.x_min - MAT_SAME > p.x;
    if (!edge.is_arc()) return is_to_the_right ? crossing_if(edge.lim.y_min + MAT_SAME < p.y) : hit_near_seg(edge, p);

    const double ys = edge.geom.ps.y, ye = edge.geom.pe.y;
    if (!is_to_the_right || same(ys, p.y) != same(ye, p.y)) return hit_near_arc(edge, p);
    return crossing_if(!same(ys, p.y) && (ys > p.y) != (ye > p.y));
}

// ---- The ray against a chain ----

struct position_t {
    mat__cop_bv_t bv;
    int32_t edge = MAT_COP_NONE;  // For a point on the boundary: the edge, and the exact location on it.
    mat__dpoint_t location = {};
};

position_t mat_cop_point_position(const mat__dpoint_t &p, mat__cop_gcont_t &chain) {
    if (chain.num == 0 || !box_reaches(chain.lim, p)) return {MAT_COP_BV_OUTSIDE};

    int32_t crossings = 0;
    for (const int32_t id : mat_cop_edges_near(chain, {p.x, p.y, MAT_FAR, p.y})) {
        const mat__cop_ledge_t &edge = chain[id];
        const mat__dlimits_t &box = edge.lim;
        if (p.y > box.y_max + MAT_SAME || p.y < box.y_min - MAT_SAME || p.x > box.x_max + MAT_SAME) continue;
        if (edge.f.from_operand) continue;
        const ray_hit_t hit = hit_edge(edge, p);
        if (hit.boundary) return {MAT_COP_BV_BOUNDARY, id, *hit.boundary};
        crossings += hit.crossings;
    }
    return {crossings % 2 ? MAT_COP_BV_INSIDE : MAT_COP_BV_OUTSIDE};
}

// ---- Vertices ----

// Moves the ends of an edge that lie within `tolerance` of `from`.
int32_t move_ends(mat__cop_gcont_t &chain, int32_t id, const mat__dpoint_t &from, const mat__dpoint_t &to,
                  double tolerance) {
    mat__cop_ledge_t &edge = chain[id];
    bool has_moved = false;
    for (mat__dpoint_t *end : {&edge.geom.ps, &edge.geom.pe}) {
        if (!same_dpoint(*end, from, tolerance) || identical(*end, to)) continue;
        *end = to;
        has_moved = true;
    }
    if (!has_moved) return 0;

    const mat__dlimits_t old_lim = edge.lim;
    if (edge.is_arc()) {
        TRY(mat_cop_arc_rederive(edge));
    } else {
        mat_cop_le_seg_setup(edge, MAT_SAME);
    }
    mat_cop_le_reindex(chain, id, old_lim);
    return 0;
}

int32_t mat_cop_move_vertex(mat__cop_gcont_t &chain, mat__dpoint_t from, mat__dpoint_t to) {
    if (identical(from, to)) return 0;
    for (const int32_t id : mat_cop_edges_near(chain, dbox_of(from, from)))
        TRY(move_ends(chain, id, from, to, 0));
    return 0;
}

// The position of a vertex. The other chain is split where the vertex lies on it.
int32_t locate_and_split(const mat__dpoint_t &vertex, mat__cop_gcont_t &other, position_t &position) {
    position = mat_cop_point_position(vertex, other);
    return position.bv == MAT_COP_BV_BOUNDARY ? mat_cop_le_split(other, position.edge, position.location) : 0;
}

int32_t mark_vertex(mat__cop_gcont_t &chain, mat__dpoint_t vertex, mat__cop_gcont_t &other, mat__cop_bv_t &bv) {
    position_t position;
    TRY(locate_and_split(vertex, other, position));
    bv = position.bv;
    return bv == MAT_COP_BV_BOUNDARY ? mat_cop_move_vertex(chain, vertex, position.location) : 0;
}

void set_end_mark(mat__cop_gcont_t &chain, int32_t id, mat__cop_bv_t bv) {
    chain[id].f.bv2 = bv;
    if (chain[id].f.bv1 != MAT_COP_BV_OUTSIDE && bv != MAT_COP_BV_OUTSIDE) mat_cop_le_touch(chain, id);
}

// The end of the last edge is not moved: it is usually the start of an earlier edge, and has been moved with that.
int32_t mark_last_end(mat__cop_gcont_t &chain, int32_t id, mat__cop_gcont_t &other) {
    const mat__dpoint_t end = chain[id].geom.pe;
    position_t position;
    TRY(locate_and_split(end, other, position));
    if (position.bv == MAT_COP_BV_BOUNDARY &&
        !SOFT_CHECK(chain[id].f.bv2 == MAT_COP_BV_BOUNDARY || position.location.x == end.x)) {
        return MAT_COP_ERR_ARGUMENT;
    }
    set_end_mark(chain, id, position.bv);
    return 0;
}

}  // namespace

int32_t mat_cop_mark_chain(mat__cop_gcont_t &chain, mat__cop_gcont_t &other) {
    if (chain.num == 0 || other.num == 0) return 0;

    const bool takes_all = chain.order == mat_cop_search_order_t::ALONG_CHAIN;
    const std::span<const int32_t> found = takes_all ? mat_cop_all_edges(chain) : mat_cop_edges_near(chain, other.lim);
    int32_t previous = MAT_COP_NONE;
    for (const int32_t id : mat_vector<int32_t>(found.begin(), found.end())) {
        const mat__dpoint_t start = chain[id].geom.ps;
        mat__cop_bv_t start_mark;
        TRY(mark_vertex(chain, start, other, start_mark));
        if (start_mark == MAT_COP_BV_INSIDE && !is_well_inside(dbox_of(start, start), other.lim))
            start_mark = MAT_COP_BV_OUTSIDE;

        // Consecutive edges usually share a vertex, which is then tested once.
        if (previous != MAT_COP_NONE) {
            const mat__dpoint_t end = chain[previous].geom.pe;
            mat__cop_bv_t end_mark = start_mark;
            if (!identical(end, chain[id].geom.ps)) TRY(mark_vertex(chain, end, other, end_mark));
            set_end_mark(chain, previous, end_mark);
        }
        chain[id].f.bv1 = start_mark;
        previous = id;
    }
    return previous == MAT_COP_NONE ? 0 : mark_last_end(chain, previous, other);
}

int32_t mat_cop_snap_vertex(mat__cop_gcont_t &chain, mat__dpoint_t from, mat__dpoint_t to) {
    for (const int32_t id : mat_cop_edges_near(chain, dbox_of(from, from))) {
        mat__cop_ledge_t &edge = chain[id];
        const bool at_start = same_dpoint(edge.geom.ps, from), at_end = same_dpoint(edge.geom.pe, from);
        if (!at_start && !at_end) continue;
        if (at_start) edge.f.bv1 = MAT_COP_BV_BOUNDARY;
        if (at_end) edge.f.bv2 = MAT_COP_BV_BOUNDARY;
        mat_cop_le_touch(chain, id);
        TRY(move_ends(chain, id, from, to, MAT_SAME));
    }
    return 0;
}

mat_cop_sector_t mat_cop_sector(const mat__cop_ledge_t &arc, const mat__dpoint_t &point) {
    int32_t sector = MAT_COP_OFF_ARC;
    mat__query_dpt_in_dcurve(&point, &arc.geom, &sector);  // It fails only for null pointers.
    return static_cast<mat_cop_sector_t>(sector);
}

mat__cop_bv_t mat_cop_edge_mid_bv(const mat__cop_ledge_t &edge, mat__cop_gcont_t &chain) {
    return mat_cop_point_position(mat_cop_le_midpoint(edge), chain).bv;
}

int32_t mat_cop_edge_position(const mat__cont_rec_t *edge, const mat__cont_rec_t *cont, int32_t *position) {
    CHECK(IS_EDGE(edge));

    return mat_no_throw(MAT_COP_ERR_MEMORY, [&] {
        mat__cop_le_control_t store;
        mat__cop_gcont_t region(store), probe(store);
        TRY(mat_cop_shape_edges(cont_shape(cont), region, false));
        for (const mat__point_t &end : {edge->e.seg.ps, edge->e.seg.pe}) {
            *position = mat_cop_point_position(to_dpoint(end), region).bv;
            if (*position != MAT_COP_BV_BOUNDARY) return 0;
        }
        TRY(mat_cop_rec_edge(*edge, probe, false, MAT_COP_BV_CONFLICT));
        if (probe.num > 0) *position = mat_cop_edge_mid_bv(probe[probe.first], region);
        return 0;
    });
}
