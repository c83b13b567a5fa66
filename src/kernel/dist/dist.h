// Distance kernels: two shape bodies, the closest points, the distance, whether the shapes meet and which holds the other.
// The distance is positive apart, 0 touching or crossing, negative inside. A mode is one of mat__dist_mode_t.
#pragma once

#include "kernel/base/shapes.h"
#include "kernel/query/query_inside.h"
#include "kernel/trans/trans_outline.h"
#include "mat/cont.h"
#include "mat/dist.h"
#include "mat/int.h"

// What a kernel starts from.
constexpr mat__dist_t MAT_DIST_NOTHING = {{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};

// Two shapes that meet in a point.
inline mat__dist_t mat_dist_meeting(const mat__point_t &at) {
    return {at, at, 0, 1, MAT_DIST_INC_NONE};
}

// The same two shapes in the other order.
inline mat__dist_t mat_dist_exchanged(const mat__dist_t &d) {
    return {d.pe, d.ps, d.dist, d.intersect, -d.inclusion};
}

// The memory that the kernels share: a point set, two outlines and a contour for stroked rings. Any kernel may overwrite
// all of it.
constexpr int32_t MAT_RING_RECS = 16;
struct mat_dist_scratch_t {
    mat__ip_t ip;
    mat__outline_t outline1, outline2;
    mat__cont_rec_t ring[MAT_RING_RECS];
    ~mat_dist_scratch_t();
};
extern mat_dist_scratch_t mat_dist_scratch;

// Readies the scratch once; every entry that uses it calls this first.
int32_t mat_dist_init_statics();

// After a search for crossings into the shared set: the first one is the closest point of both shapes.
inline bool mat_dist_meet_at_crossing(mat__dist_t &d) {
    if (mat_dist_scratch.ip.num <= 0) return false;
    d = mat_dist_meeting(mat_dist_scratch.ip.pt[0]);
    return true;
}

// Whether a curve runs past a point of its circle.
inline bool mat_dist_is_on_curve(const mat__point_t &point, const mat__curve_t &curve) {
    int32_t is_on = 0;
    return mat_query_on_curve(&point, &curve, &is_on) == 0 && is_on;
}

// The circle that a curve runs on, its radius cut to an integer, and rounded to one.
inline mat__circle_t mat_dist_circle_cut(const mat__curve_t &curve) {
    return {curve.pc, trunc_i32(point_dist(curve.ps, curve.pc))};
}
inline mat__circle_t mat_dist_circle_rounded(const mat__curve_t &curve) {
    return {curve.pc, rounded_dist(curve.ps, curve.pc)};
}

// Circles with rounded radii that cross by no more than this only touch.
constexpr int32_t MAT_DIST_GRAZE = 2;

// The closest points of the quick test stay unless the full test finds a distance that differs by more than rounding.
constexpr int32_t MAT_DIST_ROUNDING = 2;

inline mat__rect_t mat_dist_rect_of(const mat__square_t &square) {
    const int32_t side = sat_i32(int64_t{2} * square.r);
    return {{sat_i32(int64_t{square.pc.x} - square.r), sat_i32(int64_t{square.pc.y} - square.r)}, side, side};
}

// ---- A point and a shape; ps is the point ----

mat__dist_t mat_dist_pt2seg_impl(const mat__point_t &point, const mat__seg_t &seg);
mat__dist_t mat_dist_pt2curve_impl(const mat__point_t &point, const mat__curve_t &curve);
mat__dist_t mat_dist_pt2circle_impl(const mat__point_t &point, const mat__circle_t &circle);
mat__dist_t mat_dist_pt2rect(const mat__point_t &point, const mat__rect_t &rect);
int32_t mat_dist_pt2line(const mat__point_t &point, const mat__line_t &line, int32_t mode, mat__dist_t &d);
int32_t mat_dist_pt2arc(const mat__point_t &point, const mat__arc_t &arc, mat__dist_t &d);

// ---- Pairs ----

// Those that end in _int only look for a crossing.
int32_t mat_dist_seg2seg_int(const mat__seg_t &seg1, const mat__seg_t &seg2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_seg2curve_int(const mat__seg_t &seg, const mat__curve_t &curve, int32_t mode, mat__dist_t &d);
int32_t mat_dist_curve2curve_int(const mat__curve_t &curve1, const mat__curve_t &curve2, int32_t mode, mat__dist_t &d);

int32_t mat_dist_seg2seg(const mat__seg_t &seg1, const mat__seg_t &seg2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_seg2curve(const mat__seg_t &seg, const mat__curve_t &curve, int32_t mode, mat__dist_t &d);
int32_t mat_dist_curve2curve(const mat__curve_t &curve1, const mat__curve_t &curve2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_edge2edge(const mat__cont_rec_t &edge1, const mat__cont_rec_t &edge2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_seg2circle(const mat__seg_t &seg, const mat__circle_t &circle, int32_t mode, mat__dist_t &d);
int32_t mat_dist_curve2circle(const mat__curve_t &curve, const mat__circle_t &circle, int32_t mode, mat__dist_t &d);
int32_t mat_dist_circle2circle(const mat__circle_t &circle1, const mat__circle_t &circle2, int32_t mode,
                               mat__dist_t &d);

int32_t mat_dist_seg2rect(const mat__seg_t &seg, const mat__rect_t &rect, int32_t mode, mat__dist_t &d);
int32_t mat_dist_rect2rect(const mat__rect_t &rect1, const mat__rect_t &rect2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_rect2circle(const mat__rect_t &rect, const mat__circle_t &circle, int32_t mode, mat__dist_t &d);
int32_t mat_dist_rect2curve(const mat__rect_t &rect, const mat__curve_t &curve, mat__dist_t &d);

// The part of a box that faces a point: a side, or a corner as a segment without length.
struct mat_dist_facing_t {
    enum {
        INSIDE,
        SIDE,
        LOWER_LEFT,
        OTHER_CORNER
    } part;
    mat__seg_t side;
};
mat_dist_facing_t mat_dist_facing(const mat__point_t &q, const mat__rect_t &rect);

int32_t mat_dist_seg2line(const mat__seg_t &seg, const mat__line_t &line, int32_t mode, mat__dist_t &d);
int32_t mat_dist_line2line(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t &d);
int32_t mat_dist_line2circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t &d);
int32_t mat_dist_line2rect(const mat__line_t &line, const mat__rect_t &rect, int32_t mode, mat__dist_t &d);
int32_t mat_dist_line2curve(const mat__line_t &line, const mat__curve_t &curve, mat__dist_t &d);
int32_t mat_dist_line2arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t &d);

int32_t mat_dist_seg2arc(const mat__seg_t &seg, const mat__arc_t &arc, mat__dist_t &d);
int32_t mat_dist_arc2curve(const mat__arc_t &arc, const mat__curve_t &curve, mat__dist_t &d);
int32_t mat_dist_arc2circle(const mat__arc_t &arc, const mat__circle_t &circle, mat__dist_t &d);
int32_t mat_dist_rect2arc(const mat__rect_t &rect, const mat__arc_t &arc, mat__dist_t &d);
int32_t mat_dist_arc2arc(const mat__arc_t &arc1, const mat__arc_t &arc2, mat__dist_t &d);


// The point on the arc, or the curve, comes first in these three.


// ---- Whether two shapes meet, nothing else ----

int32_t mat_dist_seg2line_touch(const mat__seg_t *seg, const mat__line_t *line, int32_t *touch_p);
int32_t mat_dist_seg2circle_touch(const mat__seg_t *seg, const mat__circle_t *circle, int32_t *touch_p);
int32_t mat_dist_seg2square_touch(const mat__seg_t *seg, const mat__square_t *square, int32_t *touch_p);
int32_t mat_dist_line2line_touch(const mat__line_t *line1, const mat__line_t *line2, int32_t *touch_p);
int32_t mat_dist_line2circle_touch(const mat__line_t *line, const mat__circle_t *circle, int32_t *touch_p);
int32_t mat_dist_line2rect_touch(const mat__line_t *line, const mat__rect_t *rect, int32_t *touch_p);
int32_t mat_dist_line2square_touch(const mat__line_t *line, const mat__square_t *square, int32_t *touch_p);
int32_t mat_dist_circle2circle_touch(const mat__circle_t *circle1, const mat__circle_t *circle2, int32_t *touch_p);
int32_t mat_dist_rect2rect_touch(const mat__rect_t *rect1, const mat__rect_t *rect2, int32_t *touch_p);
int32_t mat_dist_square2square_touch(const mat__square_t *square1, const mat__square_t *square2, int32_t *touch_p);
int32_t mat_dist_rect2circle_touch(const mat__rect_t *rect, const mat__circle_t *circle, int32_t *touch_p);
int32_t mat_dist_square2circle_touch(const mat__square_t *square, const mat__circle_t *circle, int32_t *touch_p);

// ---- Along a direction: -1 is the plain distance, 0 toward larger x, 180 toward smaller x ----

int32_t mat_dist_seg2seg_dir(const mat__seg_t *seg1, const mat__seg_t *seg2, int32_t mode, int32_t direction,
                             mat__point_t *p_on_seg1, mat__point_t *p_on_seg2, int32_t *dist, int32_t *intersect);
int32_t mat_dist_seg2curve_dir(const mat__seg_t *seg, const mat__curve_t *curve, int32_t mode, int32_t direction,
                               mat__point_t *p_on_seg, mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect);
int32_t mat_dist_curve2curve_dir(const mat__curve_t *curve1, const mat__curve_t *curve2, int32_t mode,
                                 int32_t direction, mat__point_t *p_on_curve1, mat__point_t *p_on_curve2, int32_t *dist,
                                 int32_t *intersect);
int32_t mat_dist_rotate_shape(const mat__shape_t *shape, const mat__point_t *pivot, double angle,
                              mat__shape_t *rotated);
int32_t mat_dist_cont_pair_pivot(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, mat__point_t *pivot);

// ---- Infinite lines and full circles; `virt` is 1 when the closest point lies off the shape itself ----

int32_t mat_dist_pt2seg_virt(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg, int32_t *dist,
                             uint8_t *virt);
int32_t mat_dist_pt2curve_virt(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                               int32_t *dist, uint8_t *virt);
int32_t mat_dist_seg2seg_virt(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__point_t *p_on_seg1,
                              mat__point_t *p_on_seg2, int32_t *dist, uint8_t *virt1, uint8_t *virt2);

// ---- Shapes in doubles, measured by the integer kernels ----

int32_t mat_dist_dshape2dshape(const mat__dshape_t *dshape1, const mat__dshape_t *dshape2, mat__dpoint_t *dp1,
                               mat__dpoint_t *dp2, double *dist);
int32_t mat_dist_dpt2dseg(const mat__dpoint_t *dpt, const mat__dseg_t *dseg, mat__dpoint_t *dp, double *dist);
int32_t mat_dist_dpt2dcurve(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, mat__dpoint_t *dp, double *dist);
int32_t mat_dist_dseg2dseg(const mat__dseg_t *dseg1, const mat__dseg_t *dseg2, mat__dpoint_t *dp1, mat__dpoint_t *dp2,
                           double *dist);
int32_t mat_dist_dseg2dcurve(const mat__dseg_t *dseg, const mat__dcurve_t *dcurve, mat__dpoint_t *dp1,
                             mat__dpoint_t *dp2, double *dist);
int32_t mat_dist_dcurve2dcurve(const mat__dcurve_t *dcurve1, const mat__dcurve_t *dcurve2, mat__dpoint_t *dp1,
                               mat__dpoint_t *dp2, double *dist);

// ---- Contours and outlines. A bound of 0 is none. ----

int32_t mat_dist_cont2cont_euclid(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, mat__dist_t *mat_dist,
                                  int32_t mode, int32_t bound);
int32_t mat_dist_cont2cont(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, mat__dist_t *mat_dist,
                           int32_t mode, int32_t direction, int32_t bound);
int32_t mat_dist_count_polys(const mat__cont_rec_t *cont, int32_t *n);
int32_t mat_dist_polys_vs_cont(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t n_poly,
                               int32_t *inter, int32_t *in);
int32_t mat_dist_polys_vs_outline(const mat__cont_rec_t *cont, const mat__outline_t *outline, int32_t n_poly,
                                  int32_t *inter, int32_t *rel);
int32_t mat_dist_shape_outline(const mat__shape_t *shp, mat__outline_t *outline);
int32_t mat_dist_outline2cont_noedge(const mat__outline_t *outline, uint8_t has_area, const mat__cont_rec_t *cont,
                                     int32_t mode, int32_t bound, mat__dist_t *mat_dist);
int32_t mat_dist_outline2cont(const mat__outline_t *outline, uint8_t has_area, const mat__cont_rec_t *cont,
                              int32_t mode, int32_t bound, mat__dist_t *mat_dist, mat__shape_t *closest_edge);
int32_t mat_dist_outline2outline(const mat__outline_t *outline1, const mat__outline_t *outline2, mat__dist_t *mat_dist);

// Writes a stroked arc as a contour into the buffer; *is_cont is 0 when it is none.
int32_t mat_dist_arc_ring_cont(const mat__outline_t *outline, const mat__arc_t *arc, mat__cont_rec_t *ring,
                               int32_t *is_cont);
int32_t mat_dist_ring_template_init(mat__cont_rec_t *ring);

#include "kernel/dist/dist_old.h"
