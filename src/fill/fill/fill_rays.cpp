// Horizontal rays against the edges of a region. For parity an edge includes its upper end and not its lower one, so a
// ray through a vertex counts as if it ran just below it.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_region.h"
#include "kernel/int/int.h"
#include "mat/query.h"

namespace {

using crossing_t = std::optional<mat__fill_cross_t>;

bool is_behind(const mat_fill_ray_t &ray, double x) {
    return ray.is_leftward() ? x > ray.from.x : x < ray.from.x;
}

crossing_t mat_fill_hseg_seg_int(const mat_fill_ray_t &ray, const mat__cop_ledge_t &edge, int32_t id) {
    const double y = ray.from.y;
    const mat__dpoint_t &ps = edge.geom.ps, &pe = edge.geom.pe;
    const bool is_vertex = same(y, edge.lim.y_min) || same(y, edge.lim.y_max);
    const bool counts = y > edge.lim.y_min + MAT_SAME;

    if (edge.f.ornt == MAT_COP_VERTICAL) return mat__fill_cross_t{{ps.x, y}, id, is_vertex, counts};
    if (edge.f.ornt == MAT_COP_HORIZONTAL) {
        if (!same(y, edge.lim.y_max)) return {};
        return mat__fill_cross_t{{ray.is_leftward() ? edge.lim.x_max : edge.lim.x_min, y}, id, is_vertex, false};
    }
    const double x = same(y, pe.y) ? pe.x : same(y, ps.y) ? ps.x : ps.x + (y - ps.y) / edge.cons.seg.slope;
    if (!box_reaches(ray.box(), {x, y})) return {};
    return mat__fill_cross_t{{x, y}, id, is_vertex, counts};
}

// The point at which a ray meets an arc at a height other than that of its ends.
int32_t cross_inside_arc(const mat_fill_ray_t &ray, const mat__cop_ledge_t &edge, mat_ip_holder &scratch,
                         std::optional<mat__dpoint_t> &point) {
    const mat__dcurve_t &arc = edge.geom;
    const mat__dseg_t seg = {ray.from, {ray.to_x, ray.from.y}};
    const mat__dcircle_t circle = {arc.pc, edge.cons.curve.r};
    mat__ip_t *ip = nullptr;
    TRY(scratch.ready(2, &ip));
    TRY(mat_int_dseg2dcircle(seg, circle, *ip, 0));

    for (const mat__dpoint_t &q : std::span(ip->dpt, static_cast<size_t>(ip->num))) {
        auto is_nearly = [&](const mat__dpoint_t &end) { return same(q.x, end.x) && std::fabs(q.y - end.y) < 1; };
        int32_t is_on_arc = 0;
        TRY(mat__query_dpt_in_dcurve(&q, &arc, &is_on_arc));
        if (!is_on_arc && !is_nearly(arc.ps) && !is_nearly(arc.pe)) continue;
        if (!SOFT_CHECK(!point && same(q.y, ray.from.y))) return MAT_FILL_ERR_ARGUMENT;
        point = q;
    }
    return 0;
}

int32_t mat_fill_hseg_arc_int(const mat_fill_ray_t &ray, const mat__cop_ledge_t &edge, int32_t id, mat_ip_holder &ip,
                              crossing_t &crossing) {
    const mat__dcurve_t &arc = edge.geom;
    const double y = ray.from.y;
    const bool is_vertex = same(y, arc.ps.y) || same(y, arc.pe.y);
    std::optional<mat__dpoint_t> point;
    if (is_vertex) {
        point = same(y, arc.pe.y) ? arc.pe : arc.ps;
        if (is_behind(ray, point->x)) return 0;
    } else {
        TRY(cross_inside_arc(ray, edge, ip, point));
        if (!point) return 0;
        if (!SOFT_CHECK(!is_behind(ray, point->x))) return MAT_FILL_ERR_ARGUMENT;
    }

    // The limits of an arc whose centre was aligned with an end can reach a little below that end.
    const bool is_circle_bottom = is_vertex && same(point->x, arc.pc.x) && point->y < arc.pc.y;
    const bool counts = !same(point->y, edge.lim.y_min) && !is_circle_bottom;
    if (counts && !SOFT_CHECK(is_vertex || !same(point->y, edge.lim.y_max))) return MAT_FILL_ERR_ARGUMENT;
    crossing = mat__fill_cross_t{{point->x, y}, id, is_vertex, counts};
    return 0;
}

}  // namespace

int32_t mat_fill_ray_crossing(const mat_fill_ray_t &ray, const mat__cop_gcont_t &g_cont, int32_t id, mat_ip_holder &ip,
                              crossing_t &crossing) {
    const mat__cop_ledge_t &edge = g_cont[id];
    crossing.reset();
    if (edge.f.bve == MAT_FILL_CUT || !boxes_meet(grown_dbox(edge.lim, MAT_SAME), ray.box())) return 0;
    if (edge.is_arc()) return mat_fill_hseg_arc_int(ray, edge, id, ip, crossing);
    crossing = mat_fill_hseg_seg_int(ray, edge, id);
    return 0;
}

int32_t mat_fill_point_in_gcont(mat__cop_gcont_t &g_cont, const mat__dpoint_t &p, bool &is_inside) {
    is_inside = false;
    if (p.x < g_cont.lim.x_min - MAT_SAME) return 0;

    const mat_fill_ray_t ray = {p, g_cont.lim.x_min - 1};
    mat_ip_holder ip;
    for (const int32_t id : mat_cop_edges_near(g_cont, ray.box())) {
        crossing_t crossing;
        TRY(mat_fill_ray_crossing(ray, g_cont, id, ip, crossing));
        if (crossing && crossing->counts) is_inside = !is_inside;
    }
    return 0;
}
