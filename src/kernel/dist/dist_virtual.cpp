// Distances from infinite lines and full circles, and from shapes in doubles, which are rounded and measured as
// integers.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/vec2.h"
#include "kernel/dist/dist.h"
#include "kernel/trans/trans_arc.h"

namespace {

// ---- Infinite lines and full circles ----

// What is measured of a shape, and whether it lies beyond the shape itself.
struct virtual_t {
    mat__point_t point;
    int32_t dist;
    bool is_beyond;
};

// The foot's x is cut to an integer and y follows from it, wrong by as much as the line is steep. On lines steeper than
// this, where that is more than a tenth of a mil, both are computed along the line.
constexpr double STEEP = 1000;

mat__point_t foot_on_line(const mat__point_t &point, const mat__seg_t &seg) {
    const auto [ps, pe] = seg;
    const double dx = static_cast<double>(pe.x) - ps.x;
    const double dy = static_cast<double>(pe.y) - ps.y;
    if (dx == 0) return {ps.x, point.y};
    if (dy == 0) return {point.x, ps.y};

    const double m = dy / dx;
    const double across = dx / dy;
    if (std::fabs(m) > STEEP) {
        const double ux = static_cast<double>(point.x) - ps.x;
        const double uy = static_cast<double>(point.y) - ps.y;
        const double t = (ux * dx + uy * dy) / (dx * dx + dy * dy);
        return {trunc_i32(ps.x + t * dx), trunc_i32(ps.y + t * dy)};
    }
    const double b1 = ps.y - m * ps.x;
    const double b2 = point.y + across * point.x;
    const int32_t x = trunc_i32((b1 - b2) / (-across - m));
    return {x, trunc_i32(x * m + b1)};
}

virtual_t mat_dist_pt2seg_virt(const mat__point_t &point, const mat__seg_t &seg) {
    const mat__point_t foot = foot_on_line(point, seg);
    const bool is_beside = is_between(foot.x, seg.ps.x, seg.pe.x) && is_between(foot.y, seg.ps.y, seg.pe.y);
    return {foot, rounded_dist(point, foot), !is_beside};
}

int32_t mat_dist_pt2curve_virt(const mat__point_t &point, const mat__curve_t &curve, virtual_t &found) {
    mat__dcurve_t arc = to_dcurve(curve);
    double r;
    TRY(mat__trans_dcurve_round(&arc, &r));
    const mat__dpoint_t from_centre = to_dpoint(point) - arc.pc;
    if (std::fabs(from_centre.x) < MAT_SAME && std::fabs(from_centre.y) < MAT_SAME) {
        found = {curve.ps, trunc_i32(r), false};
        return 0;
    }
    const mat__dpoint_t q = arc.pc + r * unit_dir(from_centre.x, from_centre.y);
    int32_t is_on_arc;
    TRY(mat__query_dpt_in_dcurve(&q, &arc, &is_on_arc));
    found = {round_point(q), int_len(point_dist(to_dpoint(point), q)), !is_on_arc};
    return 0;
}

// ---- Shapes in doubles ----

// Where the caller asks for the points.
void write_result(const mat__dist_t &d, mat__dpoint_t *on1, mat__dpoint_t *on2, double *dist) {
    if (on1) *on1 = to_dpoint(d.ps);
    if (on2) *on2 = to_dpoint(d.pe);
    *dist = d.dist;
}

}  // namespace

int32_t mat__dist_virt(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *mat_dist, uint8_t *virt1,
                       uint8_t *virt2) {
    TRY(mat_dist_init_statics());
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(mat_dist));

    mat_dist->dist = MAT_FAR;
    mat_dist->intersect = 0;
    const bool is_point1 = shape1->type == MAT_SHAPE_POINT, is_point2 = shape2->type == MAT_SHAPE_POINT;
    CHECK_AS((is_point1 || shape1->type == MAT_SHAPE_SEG) && (is_point2 || shape2->type == MAT_SHAPE_SEG), "0",
             MAT_DIST_ERR_PAIR);

    const mat__seg_t &seg1 = shape1->s.seg, &seg2 = shape2->s.seg;
    virtual_t on1 = {seg1.ps, 0, false}, on2 = {seg2.ps, 0, false};  // A point stands where a segment has its start.
    if (is_point1 && is_point2) {
        on2.dist = rounded_dist(on1.point, on2.point);
    } else if (is_point1) {
        on2 = mat_dist_pt2seg_virt(on1.point, seg2);
    } else if (is_point2) {
        on1 = mat_dist_pt2seg_virt(on2.point, seg1);
    } else {
        const mat__ip_t &ip = mat_dist_scratch.ip;
        uint8_t beyond1 = 0, beyond2 = 0;
        TRY(mat__int_virt_seg2seg(&seg1, &seg2, &mat_dist_scratch.ip, 0, &beyond1, &beyond2));
        if (ip.num > 0) {
            on1 = {ip.pt[0], 0, beyond1 != 0};
            on2 = {ip.pt[0], 0, beyond2 != 0};
        } else {
            on2 = mat_dist_pt2seg_virt(seg1.ps, seg2);  // Parallel lines are as far apart everywhere.
        }
    }
    mat_dist->ps = on1.point;
    mat_dist->pe = on2.point;
    mat_dist->dist = std::max(on1.dist, on2.dist);
    if (IS_PTR(virt1)) *virt1 = on1.is_beyond;
    if (IS_PTR(virt2)) *virt2 = on2.is_beyond;
    return 0;
}

int32_t mat__dist_pt2shape_virt(const mat__point_t *pt, const mat__shape_t *shape, mat__point_t *closest, int32_t *dist,
                                uint8_t *virt) {
    CHECK(IS_PTR(shape));
    if (shape->type != MAT_SHAPE_SEG && shape->type != MAT_SHAPE_CURVE) return 0;

    virtual_t found = {{MAT_FAR, MAT_FAR}, MAT_FAR, false};
    int32_t status = 0;
    if (shape->type == MAT_SHAPE_SEG) {
        CHECK_AS(IS_PTR(pt) && IS_PTR(closest) && IS_PTR(dist) && IS_PTR(virt),
                 MAT_TEXT(IS_PTR(point) && IS_PTR(seg) && IS_PTR(p_on_seg) && IS_PTR(dist) && IS_PTR(virt)));
        found = mat_dist_pt2seg_virt(*pt, shape->s.seg);
    } else {
        CHECK_AS(IS_PTR(pt) && IS_PTR(dist) && IS_PTR(virt),
                 MAT_TEXT(IS_PTR(point) && IS_PTR(curve) && IS_PTR(dist) && IS_PTR(virt)));
        status = mat_dist_pt2curve_virt(*pt, shape->s.curve, found);
    }
    if (closest) *closest = found.point;
    *dist = found.dist;
    if (status == 0) *virt = found.is_beyond;
    return status;
}

int32_t mat_dist_dpt2dseg(const mat__dpoint_t *point, const mat__dseg_t *seg, mat__dpoint_t *on_seg, double *dist) {
    write_result(mat_dist_pt2seg_impl(round_point(*point), round_seg(*seg)), nullptr, on_seg, dist);
    return 0;
}

int32_t mat_dist_dpt2dcurve(const mat__dpoint_t *point, const mat__dcurve_t *curve, mat__dpoint_t *on_curve,
                            double *dist) {
    write_result(mat_dist_pt2curve_impl(round_point(*point), round_curve(*curve)), nullptr, on_curve, dist);
    return 0;
}

int32_t mat_dist_dseg2dseg(const mat__dseg_t *seg1, const mat__dseg_t *seg2, mat__dpoint_t *on1, mat__dpoint_t *on2,
                           double *dist) {
    mat__dist_t d = MAT_DIST_NOTHING;
    TRY(mat_dist_init_statics());
    TRY(mat_dist_seg2seg(round_seg(*seg1), round_seg(*seg2), DIST_MODE_FULL, d));
    write_result(d, on1, on2, dist);
    return 0;
}

int32_t mat_dist_dseg2dcurve(const mat__dseg_t *seg, const mat__dcurve_t *curve, mat__dpoint_t *on1, mat__dpoint_t *on2,
                             double *dist) {
    mat__dist_t d = MAT_DIST_NOTHING;
    TRY(mat_dist_init_statics());
    TRY(mat_dist_seg2curve(round_seg(*seg), round_curve(*curve), DIST_MODE_FULL, d));
    write_result(d, on1, on2, dist);
    return 0;
}

int32_t mat_dist_dcurve2dcurve(const mat__dcurve_t *curve1, const mat__dcurve_t *curve2, mat__dpoint_t *on1,
                               mat__dpoint_t *on2, double *dist) {
    mat__dist_t d = MAT_DIST_NOTHING;
    TRY(mat_dist_init_statics());
    TRY(mat_dist_curve2curve(round_curve(*curve1), round_curve(*curve2), DIST_MODE_FULL, d));
    write_result(d, on1, on2, dist);
    return 0;
}
