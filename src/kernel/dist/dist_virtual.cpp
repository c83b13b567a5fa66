// Distances from infinite lines and full circles, and from shapes in doubles, which are rounded and measured as
// integers.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "kernel/dist/dist.h"
#include "kernel/trans/trans_arc.h"
#include "mat/int.h"
#include "mat/query.h"

namespace {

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

mat__dshape_t dshape_of(const mat__dpoint_t &point) {
    mat__dshape_t shape = {};
    shape.type = MAT_SHAPE_POINT;
    shape.s.point = point;
    return shape;
}

mat__dshape_t dshape_of(const mat__dseg_t &seg) {
    mat__dshape_t shape = {};
    shape.type = MAT_SHAPE_SEG;
    shape.s.seg = seg;
    return shape;
}

mat__dshape_t dshape_of(const mat__dcurve_t &curve) {
    mat__dshape_t shape = {};
    shape.type = MAT_SHAPE_CURVE;
    shape.s.curve = {curve.ps, curve.pe, curve.pc, {curve.flags.cw, 0, 0}};
    return shape;
}

mat__shape_t rounded(const mat__dshape_t &dshape) {
    mat__shape_t shape = {};
    shape.type = dshape.type;
    if (dshape.type == MAT_SHAPE_POINT) {
        shape.s.point = round_point(dshape.s.point);
    } else if (dshape.type == MAT_SHAPE_SEG) {
        shape.s.seg = {round_point(dshape.s.seg.ps), round_point(dshape.s.seg.pe)};
    } else if (dshape.type == MAT_SHAPE_CURVE) {
        const mat__dcurve_t &c = dshape.s.curve;
        shape.s.curve = {round_point(c.ps), round_point(c.pe), round_point(c.pc), {c.flags.cw, 0, 0}};
    }
    return shape;
}

}  // namespace

// ---- Infinite lines and full circles ----

int32_t mat_dist_pt2seg_virt(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg, int32_t *dist,
                             uint8_t *virt) {
    CHECK(IS_PTR(point) && IS_PTR(seg) && IS_PTR(p_on_seg) && IS_PTR(dist) && IS_PTR(virt));

    const auto [ps, pe] = *seg;
    const mat__point_t foot = foot_on_line(*point, *seg);
    *dist = rounded_dist(*point, foot);
    *virt = !is_between(foot.x, ps.x, pe.x) || !is_between(foot.y, ps.y, pe.y);
    *p_on_seg = foot;
    return 0;
}

int32_t mat_dist_pt2curve_virt(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                               int32_t *dist, uint8_t *virt) {
    CHECK(IS_PTR(point) && IS_PTR(curve) && IS_PTR(dist) && IS_PTR(virt));

    *dist = MAT_FAR;
    if (p_on_curve) *p_on_curve = {MAT_FAR, MAT_FAR};

    mat__dcurve_t dcurve = to_dcurve(*curve);
    double r;
    TRY(mat__trans_dcurve_round(&dcurve, &r));
    const double dx = point->x - dcurve.pc.x;
    const double dy = point->y - dcurve.pc.y;
    if (std::fabs(dx) < MAT_SAME && std::fabs(dy) < MAT_SAME) {
        *dist = trunc_i32(r);
        if (p_on_curve) *p_on_curve = curve->ps;
        *virt = 0;
        return 0;
    }
    const mat__dpoint_t dir = unit_dir(dx, dy);
    const mat__dpoint_t q = {dcurve.pc.x + r * dir.x, dcurve.pc.y + r * dir.y};
    int32_t is_on_arc;
    TRY(mat__query_dpt_in_dcurve(&q, &dcurve, &is_on_arc));
    *dist = int_len(point_dist(to_dpoint(*point), q));
    if (p_on_curve) *p_on_curve = round_point(q);
    *virt = !is_on_arc;
    return 0;
}

int32_t mat_dist_seg2seg_virt(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__point_t *p_on_seg1,
                              mat__point_t *p_on_seg2, int32_t *dist, uint8_t *virt1, uint8_t *virt2) {
    mat__ip_t &ip = mat_dist_scratch.ip;
    TRY(mat__int_virt_seg2seg(seg1, seg2, &ip, 0, virt1, virt2));
    if (ip.num > 0) {
        *p_on_seg1 = *p_on_seg2 = ip.pt[0];
        *dist = 0;
        return 0;
    }
    // Parallel lines are as far apart everywhere.
    TRY(mat_dist_pt2seg_virt(&seg1->ps, seg2, p_on_seg2, dist, virt2));
    *p_on_seg1 = seg1->ps;
    *virt1 = 0;
    return 0;
}

// ---- Shapes in doubles ----

int32_t mat_dist_dshape2dshape(const mat__dshape_t *dshape1, const mat__dshape_t *dshape2, mat__dpoint_t *dp1,
                               mat__dpoint_t *dp2, double *dist) {
    TRY(mat_dist_init_statics());

    const mat__shape_t shape1 = rounded(*dshape1), shape2 = rounded(*dshape2);
    const auto &a = shape1.s;
    const auto &b = shape2.s;
    mat__point_t p1, p2;
    int32_t d, intersect;
    bool has_p2 = true;
    if (shape1.type == MAT_SHAPE_POINT && shape2.type == MAT_SHAPE_SEG) {
        TRY(mat_dist_pt2seg_impl(&a.point, &b.seg, &p1, &d));
        has_p2 = false;
    } else if (shape1.type == MAT_SHAPE_POINT && shape2.type == MAT_SHAPE_CURVE) {
        TRY(mat_dist_pt2curve_impl(&a.point, &b.curve, &p1, &d));
        has_p2 = false;
    } else if (shape1.type == MAT_SHAPE_SEG && shape2.type == MAT_SHAPE_SEG) {
        TRY(mat_dist_seg2seg(&a.seg, &b.seg, DIST_MODE_FULL, &p1, &p2, &d, &intersect));
    } else if (shape1.type == MAT_SHAPE_SEG && shape2.type == MAT_SHAPE_CURVE) {
        TRY(mat_dist_seg2curve(&a.seg, &b.curve, DIST_MODE_FULL, &p1, &p2, &d, &intersect));
    } else {
        CHECK(shape1.type == MAT_SHAPE_CURVE && shape2.type == MAT_SHAPE_CURVE, MAT_DIST_ERR_PAIR);
        TRY(mat_dist_curve2curve(&a.curve, &b.curve, DIST_MODE_FULL, &p1, &p2, &d, &intersect));
    }
    if (dp1) *dp1 = to_dpoint(p1);
    if (dp2 && has_p2) *dp2 = to_dpoint(p2);
    if (IS_PTR(dist)) *dist = d;
    return 0;
}

int32_t mat_dist_dpt2dseg(const mat__dpoint_t *dpt, const mat__dseg_t *dseg, mat__dpoint_t *dp, double *dist) {
    const mat__dshape_t shape1 = dshape_of(*dpt), shape2 = dshape_of(*dseg);
    TRY(mat_dist_dshape2dshape(&shape1, &shape2, dp, nullptr, dist));
    return 0;
}

int32_t mat_dist_dpt2dcurve(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, mat__dpoint_t *dp, double *dist) {
    const mat__dshape_t shape1 = dshape_of(*dpt), shape2 = dshape_of(*dcurve);
    TRY(mat_dist_dshape2dshape(&shape1, &shape2, dp, nullptr, dist));
    return 0;
}

int32_t mat_dist_dseg2dseg(const mat__dseg_t *dseg1, const mat__dseg_t *dseg2, mat__dpoint_t *dp1, mat__dpoint_t *dp2,
                           double *dist) {
    const mat__dshape_t shape1 = dshape_of(*dseg1), shape2 = dshape_of(*dseg2);
    TRY(mat_dist_dshape2dshape(&shape1, &shape2, dp1, dp2, dist));
    return 0;
}

int32_t mat_dist_dseg2dcurve(const mat__dseg_t *dseg, const mat__dcurve_t *dcurve, mat__dpoint_t *dp1,
                             mat__dpoint_t *dp2, double *dist) {
    const mat__dshape_t shape1 = dshape_of(*dseg), shape2 = dshape_of(*dcurve);
    TRY(mat_dist_dshape2dshape(&shape1, &shape2, dp1, dp2, dist));
    return 0;
}

int32_t mat_dist_dcurve2dcurve(const mat__dcurve_t *dcurve1, const mat__dcurve_t *dcurve2, mat__dpoint_t *dp1,
                               mat__dpoint_t *dp2, double *dist) {
    const mat__dshape_t shape1 = dshape_of(*dcurve1), shape2 = dshape_of(*dcurve2);
    TRY(mat_dist_dshape2dshape(&shape1, &shape2, dp1, dp2, dist));
    return 0;
}
