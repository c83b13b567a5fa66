// How far an edge can travel along the x axis before it meets another edge.
//
//     e1 )   ------>  |        The shortest ray counts: from the ends of either edge, and from the points where both
//         )  ------>  | e2     run parallel at one height. Rays from e2 go the opposite way.
//     e1 )   ------>  |
//
// Other directions, in degrees clockwise, turn both edges first; the points come back turned.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/dist/dist.h"

namespace {

int32_t opposite(int32_t direction) {
    return direction == 0 ? 180 : 0;
}

mat__seg_t ray(const mat__point_t &from, int32_t direction) {
    return {from, {direction == 180 ? -MAT_FAR : MAT_FAR, from.y}};
}

mat__point_t half_size(const mat__limits_t &box) {
    return {sat_i32(width_of(box) / 2), sat_i32(height_of(box) / 2)};
}

void keep_shorter(const mat__dist_t &found, mat__dist_t &best) {
    if (found.dist < best.dist) best = found;
}

int32_t mat_dist_rotate_shape(const mat__point_t &pivot, double angle, mat__shape_t &edge) {
    const mat__shape_t old = edge;
    if (edge.type == MAT_SHAPE_SEG) return mat__trans_rotate_seg_fi(&old.s.seg, &pivot, angle, &edge.s.seg);
    return mat__trans_rotate_curve_fi(&old.s.curve, &pivot, angle, &edge.s.curve);
}

int32_t mat_dist_rotate_shape_pair(mat__shape_t &edge1, mat__shape_t &edge2, int32_t direction) {
    mat__limits_t limits1, limits2;
    TRY(mat__trans_shape_limits(&edge1, &limits1));
    TRY(mat__trans_shape_limits(&edge2, &limits2));
    widen(limits1, limits2);
    const mat__point_t pivot = half_size(limits1);
    const double angle = (360.0 - direction) * MAT_PI / 180;
    TRY(mat_dist_rotate_shape(pivot, angle, edge1));
    TRY(mat_dist_rotate_shape(pivot, angle, edge2));
    return 0;
}

// ---- One ray; the direction is 0 or 180 ----

int32_t mat_dist_pt2seg_dir(const mat__point_t &point, const mat__seg_t &seg, int32_t direction, mat__dist_t &d) {
    d = {point, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    if (!is_between(point.y, seg.ps.y, seg.pe.y)) return 0;

    const mat__ip_t &ip = mat_dist_scratch.ip;
    const mat__seg_t way = ray(point, direction);
    TRY(mat__int_seg2seg(&way, &seg, &mat_dist_scratch.ip, 0));
    if (ip.num > 0) d = {point, ip.pt[0], rounded_dist(point, ip.pt[0]), 0, MAT_DIST_INC_NONE};
    return 0;
}

int32_t mat_dist_pt2curve_dir(const mat__point_t &point, const mat__curve_t &curve, int32_t direction, mat__dist_t &d) {
    d = {point, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    mat__limits_t limits;
    TRY(mat__trans_curve_limits(&curve, &limits));
    if (!is_between(point.y, limits.y_min, limits.y_max)) return 0;

    const mat__ip_t &ip = mat_dist_scratch.ip;
    const mat__seg_t way = ray(point, direction);
    TRY(mat__int_seg2curve(&way, &curve, &mat_dist_scratch.ip, 0));
    for (int32_t i = 0; i < ip.num; ++i) {
        int32_t is_on_arc;
        TRY(mat__query_pt_in_curve(&ip.pt[i], &curve, &is_on_arc));
        if (is_on_arc) keep_shorter({point, ip.pt[i], rounded_dist(point, ip.pt[i]), 0, MAT_DIST_INC_NONE}, d);
    }
    return 0;
}

int32_t ray_to_edge(const mat__point_t &point, const mat__shape_t &edge, int32_t direction, mat__dist_t &d) {
    return edge.type == MAT_SHAPE_SEG ? mat_dist_pt2seg_dir(point, edge.s.seg, direction, d)
                                      : mat_dist_pt2curve_dir(point, edge.s.curve, direction, d);
}

// ---- Candidates ----

// The shorter ray from the two ends of an edge; of equals that from pe.
int32_t mat_dist_edge_ends2edge_dir(const mat__shape_t &edge1, const mat__shape_t &edge2, int32_t direction,
                                    mat__dist_t &d) {
    mat__dist_t start;
    TRY(ray_to_edge(ends_of(edge1).ps, edge2, direction, start));
    TRY(ray_to_edge(ends_of(edge1).pe, edge2, direction, d));
    keep_shorter(start, d);
    return 0;
}

// The segment's point nearest to the centre faces the bulge; where the segment is slanted, the arc's own points that
// run parallel to it do so exactly.
int32_t try_bulges(const mat__seg_t &seg, const mat__curve_t &curve, int32_t direction, mat__dist_t &best) {
    mat__dist_t found;
    TRY(mat_dist_pt2curve_dir(mat_dist_pt2seg_impl(curve.pc, seg).pe, curve, direction, found));
    keep_shorter(found, best);
    if (seg.ps.x == seg.pe.x || seg.ps.y == seg.pe.y) return 0;

    const mat__dpoint_t along =
        unit_dir(static_cast<double>(seg.pe.x) - seg.ps.x, static_cast<double>(seg.pe.y) - seg.ps.y);
    for (const double r : {point_dist(curve.ps, curve.pc), -point_dist(curve.ps, curve.pc)}) {
        const mat__point_t bulge = round_point({curve.pc.x - r * along.y, curve.pc.y + r * along.x});
        int32_t is_on_arc;
        TRY(mat__query_pt_in_curve(&bulge, &curve, &is_on_arc));
        if (!is_on_arc) continue;
        TRY(mat_dist_pt2seg_dir(bulge, seg, opposite(direction), found));
        if (found.dist < int64_t{best.dist} - MAT_DIST_ROUNDING) best = mat_dist_exchanged(found);
    }
    return 0;
}

// Two circles run parallel at one height where the radii there point the same way or opposite ways.
int32_t mat_dist_curve2curve_inner_dir(const mat__curve_t &curve1, const mat__curve_t &curve2, int32_t direction,
                                       mat__dist_t &best) {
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
            int32_t is_on_arc;
            TRY(mat__query_pt_in_curve(&bulge, &curve2, &is_on_arc));
            if (!is_on_arc) continue;
            mat__dist_t found;
            TRY(mat_dist_pt2curve_dir(bulge, curve1, opposite(direction), found));
            keep_shorter(mat_dist_exchanged(found), best);
        }
    }
    return 0;
}

// Two edges that don't cross.
int32_t measure_apart(mat__shape_t edge1, mat__shape_t edge2, int32_t direction, mat__dist_t &d) {
    if (direction != 0 && direction != 180) {
        TRY(mat_dist_rotate_shape_pair(edge1, edge2, direction));
        direction = 0;
    }
    mat__limits_t limits1, limits2;
    TRY(mat__trans_shape_limits(&edge1, &limits1));
    TRY(mat__trans_shape_limits(&edge2, &limits2));
    if (limits1.y_max < limits2.y_min || limits2.y_max < limits1.y_min) return 0;

    mat__dist_t back;
    TRY(mat_dist_edge_ends2edge_dir(edge1, edge2, direction, d));
    TRY(mat_dist_edge_ends2edge_dir(edge2, edge1, opposite(direction), back));
    keep_shorter(mat_dist_exchanged(back), d);
    if (edge1.type == MAT_SHAPE_CURVE)
        return mat_dist_curve2curve_inner_dir(edge1.s.curve, edge2.s.curve, direction, d);
    return edge2.type == MAT_SHAPE_CURVE ? try_bulges(edge1.s.seg, edge2.s.curve, direction, d) : 0;
}

}  // namespace

int32_t mat_dist_edge2edge_dir(const mat__shape_t &edge1, const mat__shape_t &edge2, int32_t mode, int32_t direction,
                               mat__dist_t &d) {
    if (edge1.type == MAT_SHAPE_CURVE && edge2.type == MAT_SHAPE_SEG) {
        TRY(mat_dist_edge2edge_dir(edge2, edge1, mode, opposite(direction), d));
        d = mat_dist_exchanged(d);
        return 0;
    }
    TRY(edge1.type == MAT_SHAPE_CURVE   ? mat_dist_curve2curve_int(edge1.s.curve, edge2.s.curve, mode, d)
        : edge2.type == MAT_SHAPE_CURVE ? mat_dist_seg2curve_int(edge1.s.seg, edge2.s.curve, mode, d)
                                        : mat_dist_seg2seg_int(edge1.s.seg, edge2.s.seg, mode, d));
    return mode == DIST_MODE_INT_ONLY || d.intersect ? 0 : measure_apart(edge1, edge2, direction, d);
}

static int32_t mat_dist_cont_pair_pivot(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2,
                                        mat__point_t &pivot) {
    CHECK_AS(IS_PTR(cont1) && IS_PTR(cont2), MAT_TEXT(IS_PTR(c1) && IS_PTR(c2)));

    mat__limits_t limits1, limits2;
    TRY(mat__cont_get_cont_limits(cont1, &limits1));
    TRY(mat__cont_get_cont_limits(cont2, &limits2));
    widen(limits1, limits2);
    pivot = half_size(limits1);
    return 0;
}

int32_t mat__dist_cont2cont_direction(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, mat__dist_t *mat_dist,
                                      int32_t dist_mode, int32_t direction, int32_t bound) {
    CHECK(IS_PTR(mat_dist));

    *mat_dist = MAT_DIST_NOTHING;
    if (direction == 0 || direction == 180) {
        return mat_dist_cont2cont(cont1, cont2, dist_mode, direction, *mat_dist, bound);
    }
    mat__point_t pivot;
    TRY(mat_dist_cont_pair_pivot(cont1, cont2, pivot));
    const double angle = (360.0 - direction) * MAT_PI / 180;
    mat_cont_holder turned1, turned2;
    TRY(mat__cont_dup_fn(cont1, &turned1, MAT_MODULE, __LINE__));
    TRY(mat__cont_dup_fn(cont2, &turned2, MAT_MODULE, __LINE__));
    TRY(mat__cont_rotate_fi(turned1, &pivot, angle));
    TRY(mat__cont_rotate_fi(turned2, &pivot, angle));
    return mat_dist_cont2cont(turned1, turned2, dist_mode, 0, *mat_dist, bound);
}
