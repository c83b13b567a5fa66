// How far an edge can travel along the x axis before it meets another edge.
//
//     e1 )   ------>  |         The shortest ray counts: from the ends of either edge, and from the points where the two
//         )  ------>  | e2      run parallel at one height. Rays from e2 go the opposite way.
//     e1 )   ------>  |
//
// Other directions, in degrees clockwise, turn both edges first; the points come back turned.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "kernel/base/shapes.h"
#include "kernel/dist/dist.h"
#include "mat/cont.h"
#include "mat/int.h"
#include "mat/query.h"

namespace {

constexpr mat_dist_best_t NO_HIT = {{0, 0}, {0, 0}, MAT_FAR};

int32_t opposite(int32_t direction) {
    return direction == 0 ? 180 : 0;
}

bool is_along_x(int32_t direction) {
    return direction == 0 || direction == 180;
}

mat__seg_t ray(const mat__point_t &from, int32_t direction) {
    return {from, {direction == 180 ? -MAT_FAR : MAT_FAR, from.y}};
}

mat__point_t half_size(const mat__limits_t &box) {
    return {sat_i32((int64_t{box.x_max} - box.x_min) / 2), sat_i32((int64_t{box.y_max} - box.y_min) / 2)};
}

int32_t mat_dist_rotate_shape_pair(mat__shape_t *shape1, mat__shape_t *shape2, int32_t direction) {
    mat__limits_t limits1, limits2;
    TRY(mat__trans_shape_limits(shape1, &limits1));
    TRY(mat__trans_shape_limits(shape2, &limits2));
    widen(limits1, limits2);
    const mat__point_t pivot = half_size(limits1);
    const double angle = (360.0 - direction) * MAT_PI / 180;
    const mat__shape_t s1 = *shape1, s2 = *shape2;
    TRY(mat_dist_rotate_shape(&s1, &pivot, angle, shape1));
    TRY(mat_dist_rotate_shape(&s2, &pivot, angle, shape2));
    return 0;
}

// ---- One ray; the direction is 0 or 180 ----

int32_t mat_dist_pt2seg_dir(const mat__point_t &point, const mat__seg_t &seg, int32_t direction, mat__point_t *p_on_seg,
                            int32_t *dist) {
    *p_on_seg = {0, 0};
    *dist = MAT_FAR;
    if (point.y < std::min(seg.ps.y, seg.pe.y) || point.y > std::max(seg.ps.y, seg.pe.y)) return 0;

    mat__ip_t &ip = mat_dist_scratch.ip;
    const mat__seg_t way = ray(point, direction);
    TRY(mat__int_seg2seg(&way, &seg, &ip, 0));
    if (ip.num <= 0) return 0;
    *p_on_seg = ip.pt[0];
    *dist = rounded_dist(point, ip.pt[0]);
    return 0;
}

int32_t mat_dist_pt2curve_dir(const mat__point_t &point, const mat__curve_t &curve, int32_t direction,
                              mat__point_t *p_on_curve, int32_t *dist) {
    *p_on_curve = {0, 0};
    *dist = MAT_FAR;
    mat__limits_t limits;
    TRY(mat__trans_curve_limits(&curve, &limits));
    if (point.y < limits.y_min || point.y > limits.y_max) return 0;

    mat__ip_t &ip = mat_dist_scratch.ip;
    const mat__seg_t way = ray(point, direction);
    TRY(mat__int_seg2curve(&way, &curve, &ip, 0));
    for (int32_t i = 0; i < ip.num; ++i) {
        int32_t is_on_arc;
        TRY(mat__query_pt_in_curve(&ip.pt[i], &curve, &is_on_arc));
        const int32_t d = rounded_dist(point, ip.pt[i]);
        if (!is_on_arc || d >= *dist) continue;
        *p_on_curve = ip.pt[i];
        *dist = d;
    }
    return 0;
}

int32_t ray_to_edge(const mat__point_t &point, const mat__shape_t &edge, int32_t direction, mat__point_t *p_on_edge,
                    int32_t *dist) {
    return edge.type == MAT_SHAPE_SEG ? mat_dist_pt2seg_dir(point, edge.s.seg, direction, p_on_edge, dist)
                                      : mat_dist_pt2curve_dir(point, edge.s.curve, direction, p_on_edge, dist);
}

// ---- Candidates ----

// Segments and curves begin with their ends. A tie takes pe.
int32_t mat_dist_edge_ends2edge_dir(const mat__shape_t &edge1, const mat__shape_t &edge2, int32_t direction,
                                    mat_dist_best_t *best) {
    const auto [ps, pe] = edge1.s.seg;
    mat__point_t q1, q2;
    int32_t d1, d2;
    TRY(ray_to_edge(ps, edge2, direction, &q1, &d1));
    TRY(ray_to_edge(pe, edge2, direction, &q2, &d2));
    *best = d1 < d2 ? mat_dist_best_t{ps, q1, d1} : mat_dist_best_t{pe, q2, d2};
    return 0;
}

// The segment's point nearest to the centre faces the bulge; where the segment is slanted, the arc's own points that run
// parallel to it do so exactly.
int32_t inner_points(const mat__seg_t &seg, const mat__curve_t &curve, int32_t direction, mat_dist_best_t *best) {
    mat__point_t q, hit;
    int32_t d;
    TRY(mat_dist_pt2seg_impl(&curve.pc, &seg, &q, &d));
    TRY(mat_dist_pt2curve_dir(q, curve, direction, &hit, &d));
    best->take(q, hit, d);
    if (seg.ps.x == seg.pe.x || seg.ps.y == seg.pe.y) return 0;

    const mat__dpoint_t along =
        unit_dir(static_cast<double>(seg.pe.x) - seg.ps.x, static_cast<double>(seg.pe.y) - seg.ps.y);
    for (const double r : {point_dist(curve.ps, curve.pc), -point_dist(curve.ps, curve.pc)}) {
        const mat__point_t bulge = round_point({curve.pc.x - r * along.y, curve.pc.y + r * along.x});
        int32_t is_on_arc;
        TRY(mat__query_pt_in_curve(&bulge, &curve, &is_on_arc));
        if (!is_on_arc) continue;
        TRY(mat_dist_pt2seg_dir(bulge, seg, opposite(direction), &hit, &d));
        if (d < int64_t{best->dist} - MAT_DIST_ROUNDING) best->take(hit, bulge, d);
    }
    return 0;
}

// Two circles run parallel at one height where the radii there point the same way or opposite ways.
int32_t mat_dist_curve2curve_inner_dir(const mat__curve_t &curve1, const mat__curve_t &curve2, int32_t direction,
                                       mat_dist_best_t *best) {
    const double r1 = rounded_dist(curve1.ps, curve1.pc);
    const double r2 = rounded_dist(curve2.ps, curve2.pc);
    if (r1 == 0) return 0;
    const double dy = static_cast<double>(curve2.pc.y) - curve1.pc.y;
    for (const double s : {r1 + r2, r2 - r1}) {
        if (s == 0 && dy != 0) return 0;
        const double t = s == 0 ? 0 : std::round(r1 / s * dy);
        const double v = std::round(r2 / r1 * t);
        const double h_sqr = r2 * r2 - v * v;
        if (h_sqr < 0) continue;
        const double h = std::round(std::sqrt(h_sqr));
        for (const double x : {curve2.pc.x - h, curve2.pc.x + h}) {
            const mat__point_t bulge = round_point({x, curve2.pc.y - v});
            mat__point_t hit;
            int32_t is_on_arc, d;
            TRY(mat__query_pt_in_curve(&bulge, &curve2, &is_on_arc));
            if (!is_on_arc) continue;
            TRY(mat_dist_pt2curve_dir(bulge, curve1, opposite(direction), &hit, &d));
            best->take(hit, bulge, d);
        }
    }
    return 0;
}

// ---- Two edges that don't cross ----

int32_t edge2edge_dir(mat__shape_t edge1, mat__shape_t edge2, int32_t direction, mat__point_t *p_on_edge1,
                      mat__point_t *p_on_edge2, int32_t *dist) {
    if (!is_along_x(direction)) {
        TRY(mat_dist_rotate_shape_pair(&edge1, &edge2, direction));
        direction = 0;
    }
    mat__limits_t limits1, limits2;
    TRY(mat__trans_shape_limits(&edge1, &limits1));
    TRY(mat__trans_shape_limits(&edge2, &limits2));
    if (limits1.y_max < limits2.y_min || limits2.y_max < limits1.y_min) return 0;

    mat_dist_best_t best, back;
    TRY(mat_dist_edge_ends2edge_dir(edge1, edge2, direction, &best));
    TRY(mat_dist_edge_ends2edge_dir(edge2, edge1, opposite(direction), &back));
    best.take(back.p2, back.p1, back.dist);
    if (edge1.type == MAT_SHAPE_CURVE) {
        TRY(mat_dist_curve2curve_inner_dir(edge1.s.curve, edge2.s.curve, direction, &best));
    } else if (edge2.type == MAT_SHAPE_CURVE) {
        TRY(inner_points(edge1.s.seg, edge2.s.curve, direction, &best));
    }
    best.write(p_on_edge1, p_on_edge2, dist);
    return 0;
}

}  // namespace

int32_t mat_dist_seg2seg_dir(const mat__seg_t *seg1, const mat__seg_t *seg2, int32_t mode, int32_t direction,
                             mat__point_t *p_on_seg1, mat__point_t *p_on_seg2, int32_t *dist, int32_t *intersect) {
    if (direction == -1) return mat_dist_seg2seg(seg1, seg2, mode, p_on_seg1, p_on_seg2, dist, intersect);

    NO_HIT.write(p_on_seg1, p_on_seg2, dist);
    TRY(mat_dist_seg2seg_int(seg1, seg2, mode, p_on_seg1, p_on_seg2, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;
    TRY(edge2edge_dir(shape_of(*seg1), shape_of(*seg2), direction, p_on_seg1, p_on_seg2, dist));
    return 0;
}

int32_t mat_dist_seg2curve_dir(const mat__seg_t *seg, const mat__curve_t *curve, int32_t mode, int32_t direction,
                               mat__point_t *p_on_seg, mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect) {
    if (direction == -1) return mat_dist_seg2curve(seg, curve, mode, p_on_seg, p_on_curve, dist, intersect);

    NO_HIT.write(p_on_seg, p_on_curve, dist);
    TRY(mat_dist_seg2curve_int(seg, curve, mode, p_on_seg, p_on_curve, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;
    TRY(edge2edge_dir(shape_of(*seg), shape_of(*curve), direction, p_on_seg, p_on_curve, dist));
    return 0;
}

int32_t mat_dist_curve2curve_dir(const mat__curve_t *curve1, const mat__curve_t *curve2, int32_t mode,
                                 int32_t direction, mat__point_t *p_on_curve1, mat__point_t *p_on_curve2, int32_t *dist,
                                 int32_t *intersect) {
    if (direction == -1) return mat_dist_curve2curve(curve1, curve2, mode, p_on_curve1, p_on_curve2, dist, intersect);

    NO_HIT.write(p_on_curve1, p_on_curve2, dist);
    TRY(mat_dist_curve2curve_int(curve1, curve2, mode, p_on_curve1, p_on_curve2, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;
    TRY(edge2edge_dir(shape_of(*curve1), shape_of(*curve2), direction, p_on_curve1, p_on_curve2, dist));
    return 0;
}

// ---- Turning ----

int32_t mat_dist_rotate_shape(const mat__shape_t *s, const mat__point_t *pc, double angle, mat__shape_t *rot_s) {
    CHECK(IS_PTR(s) && IS_PTR(pc));
    CHECK(IS_PTR(rot_s));

    rot_s->type = s->type;
    switch (s->type) {
    case MAT_SHAPE_POINT:
        TRY(mat__trans_rotate_point_fi(&s->s.point, pc, angle, &rot_s->s.point));
        return 0;
    case MAT_SHAPE_SEG:
        TRY(mat__trans_rotate_seg_fi(&s->s.seg, pc, angle, &rot_s->s.seg));
        return 0;
    case MAT_SHAPE_CURVE:
        TRY(mat__trans_rotate_curve_fi(&s->s.curve, pc, angle, &rot_s->s.curve));
        return 0;
    }
    return MAT_DIST_ERR_ARGUMENT;
}

int32_t mat_dist_cont_pair_pivot(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, mat__point_t *pt) {
    CHECK(IS_PTR(c1) && IS_PTR(c2));
    CHECK(IS_PTR(pt));

    mat__limits_t limits1, limits2;
    TRY(mat__cont_get_cont_limits(c1, &limits1));
    TRY(mat__cont_get_cont_limits(c2, &limits2));
    widen(limits1, limits2);
    *pt = half_size(limits1);
    return 0;
}
