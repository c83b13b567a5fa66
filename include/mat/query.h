/* Questions about shapes: inside or outside, lengths and areas, arcs and angles. */
#ifndef MAT_QUERY_H
#define MAT_QUERY_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Points in shapes ---- */

/* Returns 1 when the point lies in the circle or on it, else 0. This is no status. */
MAT_API int32_t mat__query_point_in_circle(const mat__point_t *point, const mat__circle_t *circle);

/* Returns 1 when the point lies in the square or on its border, else 0. This is no status. */
MAT_API int32_t mat__query_point_in_square(const mat__point_t *point, const mat__square_t *square);

/* Returns 1 when the point lies in the rectangle or on its border, else 0. This is no status. */
MAT_API int32_t mat__query_point_in_rect(const mat__point_t *point, const mat__rect_t *rect);

/* Returns 1 when the point lies in a circle, square, rectangle or contour, else 0; always 0 for other shapes,
 * strokes included. This is no status. */
MAT_API int32_t mat__query_point_in_shape(const mat__point_t *point, const mat__shape_t *shape);

/* *inside is 1 when the point lies within one closed polygon or on its boundary, be that an island or a hole. */
MAT_API int32_t mat__query_point_in_cont_poly(const mat__cont_rec_t *poly, const mat__point_t *point, int32_t *inside);

/* *in_cont is 1 when the point lies in a contour or bare polygon. The boundary of an island counts as inside, that
 * of a hole as outside. A plane with many holes answers much faster after mat__cont_make_inh. */
MAT_API int32_t mat__query_point_in_cont(const mat__cont_rec_t *cont, const mat__point_t *point, int32_t *in_cont);

/* ---- Arcs and angles ---- */

/* *inside is 1 when a point of the arc's circle lies on the arc, the ends included. Its distance from the centre is
 * not checked. */
MAT_API int32_t mat__query_pt_in_curve(const mat__point_t *point, const mat__curve_t *curve, int32_t *inside);

/* The same in doubles. *result is 0 off the arc and 1 on it; at an end it is 2 when the arc continues above that end
 * and 3 when it continues below. */
MAT_API int32_t mat__query_dpt_in_dcurve(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, int32_t *result);

/* The same as mat__query_dpt_in_dcurve for any point: one that is more than `tol` units from the circle gives 0. */
MAT_API int32_t mat__query_dpt_in_dcurve_acc(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, double tol,
                                             int32_t *result);

/* The centre and the sense of the arc from ps to pe that sweeps `angle` degrees, counter-clockwise positive. An
 * angle of 0 is taken as 0.1 degree. */
MAT_API int32_t mat__query_get_arc_data(mat__point_t ps, mat__point_t pe, double angle, mat__point_t *pc, uint8_t *cw);

/* Returns 1 when a direction lies within the signed sweep that starts at start_angle, else 0. All three are radians,
 * counter-clockwise, and both directions come from one range, be it 0 to 2 pi or -pi to pi. This is no status. */
MAT_API int32_t mat__query_in_arc_extent(double angle, double start_angle, double sweep);

/* The angle in radians, never negative, that the arc turns from its start to the direction of a point. start_angle
 * is null, or the direction of the start if the caller has it already. A point at the centre fails. */
MAT_API int32_t mat__query_angdist_pt2curveps(const mat__point_t *point, const mat__curve_t *curve,
                                              const double *start_angle, double *dist);

/* The point halfway along an arc of any sweep. */
MAT_API int32_t mat__query_curve_mid_pt(const mat__curve_t *curve, mat__point_t *mid);

/* The largest angle in radians that a chord may span so that it stays within dist_from_arc of a circle of this
 * diameter. */
MAT_API int32_t mat__query_delta_to_chord_angle(int32_t dist_from_arc, double diameter, double *angle_p);

/* mat__query_delta_to_chord_angle, in radians, for a distance in doubles, which must be less than the diameter. */
MAT_API int32_t mat__query_delta_to_chord_angle_double(double dist_from_arc, double diameter, double *angle_p);

/* Moves the end of an arc along its radius onto the circle through its start, when it is more than 2 units off. */
MAT_API int32_t mat__query_fix_curve_end(mat__curve_t *curve);

/* ---- Lines and corners ---- */

/* Two segments of a stroked line; either result may be null. `cross` spans its width at the fraction `ratio` (0 to
 * 1) of its length. `along` is its centre line, prolonged at both ends by `extension`, or by the half width when
 * that is negative. */
MAT_API int32_t mat__query_line_cross_sect(const mat__line_t *line, double ratio, int32_t extension, mat__seg_t *along,
                                           mat__seg_t *cross);

/* The sine and cosine of the angle at the corner where shape1 ends and shape2 starts, both segments or curves:
 * counter-clockwise from the direction back along shape1 to the direction on along shape2. Where they do not join,
 * the corner is the middle of the gap or the crossing of their end tangents; `flag` prefers a crossing that lies
 * beyond the gap. */
MAT_API int32_t mat__query_sin(const mat__shape_t *shape1, const mat__shape_t *shape2, double *sin_p, double *cos_p,
                               uint8_t flag);

/* A segment about w long across the corner where shape1 ends and shape2 starts, both segments or curves. It is
 * shorter where a side is too short, and can be far longer beside a curve. *ok_p is 0 when there is none. */
MAT_API int32_t mat__query_close_tri(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t w,
                                     mat__shape_t *close_seg_p, uint8_t *ok_p);

/* The points of a circle whose tangents pass through a point. point_p takes up to two of them, and *npoint_p is
 * their number: 0 for a point inside or on the circle. */
MAT_API int32_t mat__query_tangency_point(const mat__circle_t *circle, const mat__point_t *point, mat__point_t *point_p,
                                          int32_t *npoint_p);

/* The parallel of a segment at the distance `dist`, on the side on which a point lies. */
MAT_API int32_t mat__query_parallel_seg(const mat__seg_t *seg, int32_t dist, const mat__point_t *point,
                                        mat__seg_t *new_seg_p);

/* A request to move a point along the direction of two points. */
typedef struct mat__query_ext_t {
    int32_t type;   /* 0: by `dist`; 1: by `ratio` times the distance of the points */
    int32_t dir;    /* 0: toward the other point; 1: away from it */
    int32_t npoint; /* the point to start from, 1 or 2 */
    union {
        int32_t dist; /* in board units, for type 0 */
        double ratio; /* for type 1 */
    } by;
} mat__query_ext_t;

/* A point on the line through point1 and point2, as the request describes it, truncated to whole units. */
MAT_API int32_t mat__query_point_extr(const mat__point_t *point1, const mat__point_t *point2,
                                      const mat__query_ext_t *ext_struc, mat__point_t *new_point_p);

/* The segment between those two of the four ends that lie farthest apart. */
MAT_API int32_t mat__query_unify_segs(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__seg_t *unified_seg_p);

/* ---- Whole shapes ---- */

/* Halves a segment, line, curve or arc: *shape keeps the first half and *second gets the other. Of any other shape
 * only the type is copied. */
MAT_API int32_t mat__query_split(mat__shape_t *shape, mat__shape_t *second);

/* *equal_p is 1 when two shapes have the same type and the same fields; contours are compared by mat__cont_compare.
 * Point polygons are never equal. */
MAT_API int32_t mat__query_are_shapes_equal(const mat__shape_t *shape1, const mat__shape_t *shape2, uint8_t *equal_p);

/* The length of a curve or arc along its centre line; of a segment or line, its length plus 0.5, ready to be
 * truncated. Other shapes fail. */
MAT_API int32_t mat__query_shape_len(const mat__shape_t *trace, double *len);

/* The area of a shape in square units, the caps of a stroke included; 0 for points, segments, curves and point
 * polygons. The overlap of an arc with itself is counted twice. Square caps add a whole square to an arc. */
MAT_API int32_t mat__query_shape_area(const mat__shape_t *shape, double *surface);

/* *flag_p is 1 when a contour shape of one polygon is an upright rectangle whose corners are cut by at most
 * `tolerance`, or an oval along an axis. *shape_rect_line is then that rectangle or round-capped line. */
MAT_API int32_t mat__query_is_cont_almost_rect_or_line(const mat__shape_t *cont_shape, int32_t tolerance,
                                                       uint8_t *flag_p, mat__shape_t *shape_rect_line);

/* The chain of shapes from the index `start` to the index `end` whose gaps, each less than `bound`, have the least
 * sum. *path is an array of segments across the gaps, from the end backward, which the caller frees with
 * vez__mem_free; *path_dist is the sum. Without a chain they are null and 2147483647. */
MAT_API int32_t mat__query_find_shortest_path(const mat__shape_t *shapes, int32_t n, int32_t bound, int32_t start,
                                              int32_t end, mat__shape_t **path, int32_t *path_num, int32_t *path_dist);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__query_ext_t) == 24);
#endif

#endif
