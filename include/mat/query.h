/* Questions about shapes: inside or outside, lengths and areas, arcs and angles. */
#ifndef MAT_QUERY_H
#define MAT_QUERY_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Points in shapes: these four return the answer itself, 1 inside or on the edge. ---- */

MAT_API int32_t mat__query_point_in_circle(const mat__point_t *point, const mat__circle_t *circle);
MAT_API int32_t mat__query_point_in_square(const mat__point_t *point, const mat__square_t *square);
MAT_API int32_t mat__query_point_in_rect(const mat__point_t *point, const mat__rect_t *rect);

/* Circles, squares, rectangles and contours; 0 for any other shape. */
MAT_API int32_t mat__query_point_in_shape(const mat__point_t *point, const mat__shape_t *shape);

/* Points in one polygon of a contour and in a whole contour, its edge included. */
MAT_API int32_t mat__query_point_in_cont_poly(const mat__cont_rec_t *poly, const mat__point_t *point, int32_t *inside);
MAT_API int32_t mat__query_point_in_cont(const mat__cont_rec_t *cont, const mat__point_t *point, int32_t *in_cont);

/* ---- Arcs and angles ---- */

/* Whether a point of the arc's circle lies on the arc: 0 no, 1 yes; in doubles also 2 and 3 at an end, the arc running
 * above or below that end. */
MAT_API int32_t mat__query_pt_in_curve(const mat__point_t *point, const mat__curve_t *curve, int32_t *inside);
MAT_API int32_t mat__query_dpt_in_dcurve(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, int32_t *result);
MAT_API int32_t mat__query_dpt_in_dcurve_acc(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, double tol,
                                             int32_t *result);

/* Centre and sense of the arc between two points that sweeps an angle in degrees. */
MAT_API int32_t mat__query_get_arc_data(mat__point_t ps, mat__point_t pe, double angle, mat__point_t *pc, uint8_t *cw);

/* Whether an angle lies in a sweep that starts at another; returns the answer itself. */
MAT_API int32_t mat__query_in_arc_extent(double angle, double start_angle, double sweep);

/* The angle from the arc's start along the arc to the direction of a point; start_angle may be null. */
MAT_API int32_t mat__query_angdist_pt2curveps(const mat__point_t *point, const mat__curve_t *curve,
                                              const double *start_angle, double *dist);
MAT_API int32_t mat__query_curve_mid_pt(const mat__curve_t *curve, mat__point_t *mid);

/* The angle of a chord that stays within a distance of its circle. */
MAT_API int32_t mat__query_delta_to_chord_angle(int32_t dist_from_arc, double diameter, double *angle_p);
MAT_API int32_t mat__query_delta_to_chord_angle_double(double dist_from_arc, double diameter, double *angle_p);

/* Moves an arc's end along its radius onto the circle of its start. */
MAT_API int32_t mat__query_fix_curve_end(mat__curve_t *curve);

/* ---- Lines and corners ---- */

/* The segment across a square-capped line at a part of its length, and along it; either may be null. */
MAT_API int32_t mat__query_line_cross_sect(const mat__line_t *line, double ratio, int32_t extension, mat__seg_t *along,
                                           mat__seg_t *cross);

/* Sine and cosine of the angle between two edges at their corner. */
MAT_API int32_t mat__query_sin(const mat__shape_t *shape1, const mat__shape_t *shape2, double *sin_p, double *cos_p,
                               uint8_t flag);

/* A segment of length w that closes the corner of two edges; *ok_p is 0 where there is none. */
MAT_API int32_t mat__query_close_tri(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t w,
                                     mat__shape_t *close_seg_p, uint8_t *ok_p);

/* The points (0 to 2) of a circle whose tangents pass through a point. */
MAT_API int32_t mat__query_tangency_point(const mat__circle_t *circle, const mat__point_t *point, mat__point_t *point_p,
                                          int32_t *npoint_p);

/* The parallel of a segment at a distance, on the side of a point. */
MAT_API int32_t mat__query_parallel_seg(const mat__seg_t *seg, int32_t dist, const mat__point_t *point,
                                        mat__seg_t *new_seg_p);

/* A request to move a point along the direction of two points. */
typedef struct mat__query_ext_t {
    int32_t type;   /* 0: by `dist`; 1: by `ratio` times the distance of the points */
    int32_t dir;    /* 0: toward the other point; 1: away from it */
    int32_t npoint; /* the point to start from, 1 or 2 */
    union {
        int32_t dist;
        double ratio;
    } by;
} mat__query_ext_t;

MAT_API int32_t mat__query_point_extr(const mat__point_t *point1, const mat__point_t *point2,
                                      const mat__query_ext_t *ext_struc, mat__point_t *new_point_p);

/* The segment between the two farthest of four ends. */
MAT_API int32_t mat__query_unify_segs(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__seg_t *unified_seg_p);

/* ---- Whole shapes ---- */

/* Halves a straight or curved shape: it keeps its first half. */
MAT_API int32_t mat__query_split(mat__shape_t *shape, mat__shape_t *second);
MAT_API int32_t mat__query_are_shapes_equal(const mat__shape_t *shape1, const mat__shape_t *shape2, uint8_t *equal_p);
MAT_API int32_t mat__query_shape_len(const mat__shape_t *trace, double *len);
MAT_API int32_t mat__query_shape_area(const mat__shape_t *shape, double *surface);

/* Whether a contour shape is nearly a rectangle or a line, and which. */
MAT_API int32_t mat__query_is_cont_almost_rect_or_line(const mat__shape_t *cont_shape, int32_t tolerance,
                                                       uint8_t *flag_p, mat__shape_t *shape_rect_line);

/* The shortest chain of shapes, each within `bound` of the next, from one index to another; the path is allocated. */
MAT_API int32_t mat__query_find_shortest_path(const mat__shape_t *shapes, int32_t n, int32_t bound, int32_t start,
                                              int32_t end, mat__shape_t **path, int32_t *path_num, int32_t *path_dist);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__query_ext_t) == 24);
#endif

#endif
