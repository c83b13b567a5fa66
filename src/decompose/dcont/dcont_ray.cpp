// Horizontal rays in a double-precision contour: where a cut ends.
//
// A ray runs through the interior when it crosses the boundary an odd number of times. An edge is counted unless the
// ray is level with its lowest point, so that a vertex on the ray counts once where the boundary passes it, and twice
// or not at all where the boundary turns. Horizontal edges, earlier cuts among them, are never counted but do end a
// cut.
#define MAT_MODULE "mat/mat_dcont"
#include <optional>

#include "decompose/dcont/dcont_internal.h"
#include "mat/query.h"

namespace {

constexpr double END_SLACK = 1;  // units in y by which a crossing straight above or below an end of an arc may miss it

struct ray_t {
    mat__dpoint_t from;
    mat_dcont_side_t side;
    mat__dcont_cross_t nearest = {};
    int32_t total_int = 0;  // the crossings that count

    double ahead(double x) const { return (x - from.x) * static_cast<int>(side); }
    bool is_behind(double x) const { return ahead(x) < -MAT_SAME; }

    void add(const mat__dcont_cross_t &crossing, bool counts) {
        total_int += counts;
        if (nearest.edge < 0 || ahead(crossing.pt.x) < ahead(nearest.pt.x) - MAT_SAME) nearest = crossing;
    }
};

bool is_vertical(const mat__dcont_edge_t &seg) {
    return same(seg.curve.ps.x, seg.curve.pe.x);
}

bool is_horizontal(const mat__dcont_edge_t &edge) {
    return !edge.is_arc && !is_vertical(edge) && same(edge.curve.ps.y, edge.curve.pe.y);
}

void cross_seg(const mat__dcont_edge_t &seg, int32_t index, ray_t &ray) {
    const mat__dpoint_t &ps = seg.curve.ps, &pe = seg.curve.pe;
    const mat__dlimits_t &box = seg.limits;
    const double y = ray.from.y;
    if (is_horizontal(seg)) {
        const bool starts_within = box.x_min + MAT_SAME < ray.from.x && ray.from.x < box.x_max - MAT_SAME;
        ray.add({{std::clamp(ray.from.x, box.x_min, box.x_max), y}, index, !starts_within}, false);
        return;
    }

    double x = ps.x;
    if (same(y, pe.y)) {
        x = pe.x;
    } else if (!is_vertical(seg) && !same(y, ps.y)) {
        x += (y - ps.y) / ((ps.y - pe.y) / (ps.x - pe.x));
    }
    if (!ray.is_behind(x)) ray.add({{x, y}, index, same(y, box.y_min) || same(y, box.y_max)}, y > box.y_min + MAT_SAME);
}

// Where an arc within one quadrant passes the ray between its ends; nothing when that is behind the start.
int32_t inner_crossing(const mat__dcont_edge_t &arc, const ray_t &ray, std::optional<mat__dpoint_t> &crossing) {
    const mat__dcurve_t &c = arc.curve;
    const double rise = ray.from.y - c.pc.y;
    const double half_chord = std::sqrt(std::max(arc.r * arc.r - rise * rise, 0.0));
    for (const double offset : {-half_chord, half_chord}) {
        const mat__dpoint_t p = {c.pc.x + offset, ray.from.y};
        if (ray.is_behind(p.x)) continue;

        int32_t on = 0;
        TRY(mat__query_dpt_in_dcurve(&p, &c, &on));
        const auto is_beside = [&](const mat__dpoint_t &end) {
            return same(p.x, end.x) && std::fabs(p.y - end.y) <= END_SLACK;
        };
        if (!on && !is_beside(c.ps) && !is_beside(c.pe)) continue;

        const bool is_only_crossing = !crossing || half_chord < MAT_SAME;
        if (!SOFT_CHECK(is_only_crossing)) return MAT_DCONT_ERR_ARGUMENT;
        crossing = p;
    }
    return 0;
}

int32_t cross_arc(const mat__dcont_edge_t &arc, int32_t index, ray_t &ray) {
    const mat__dcurve_t &c = arc.curve;
    const double y = ray.from.y;
    if (same(y, c.ps.y) || same(y, c.pe.y)) {
        const mat__dpoint_t &end = same(y, c.pe.y) ? c.pe : c.ps;
        const bool is_lowest = same(end.y, arc.limits.y_min) || (same(end.x, c.pc.x) && end.y < c.pc.y);
        if (!ray.is_behind(end.x)) ray.add({end, index, true}, !is_lowest);
        return 0;
    }

    std::optional<mat__dpoint_t> crossing;
    TRY(inner_crossing(arc, ray, crossing));
    if (!crossing) return 0;
    const bool lies_below_top = !same(y, arc.limits.y_max);
    if (!SOFT_CHECK(lies_below_top)) return MAT_DCONT_ERR_ARGUMENT;
    ray.add({*crossing, index, false}, !same(y, arc.limits.y_min));
    return 0;
}

}  // namespace

int32_t mat_dcont_nearest_crossing(const mat__dcont_t &dcont, const mat__dpoint_t &from, mat_dcont_side_t side,
                                   mat_ind_list &candidates, mat__dcont_cross_t &nearest) {
    nearest = {};
    mat__dlimits_t way = box_around(from);
    widen(way, box_around(mat__dpoint_t{side == DCONT_RIGHT ? dcont.limits.x_max : dcont.limits.x_min, from.y}));
    TRY(mat_dcont_find_box(dcont, way, candidates));

    ray_t ray = {from, side};
    for (const int32_t index : candidates) {
        const mat__dcont_edge_t &edge = dcont.edge(index);
        if (boxes_apart(edge.limits, way)) continue;

        const mat__dpoint_t &ps = edge.curve.ps, &pe = edge.curve.pe;
        if (same_dpoint(ps, from) || same_dpoint(pe, from)) {
            if (is_horizontal(edge) && std::max(ray.ahead(ps.x), ray.ahead(pe.x)) > MAT_SAME) return 0;
        } else if (edge.is_arc) {
            TRY(cross_arc(edge, index, ray));
        } else {
            cross_seg(edge, index, ray);
        }
    }
    if (ray.total_int % 2 == 1 || same_dpoint(ray.nearest.pt, from)) nearest = ray.nearest;
    return 0;
}
