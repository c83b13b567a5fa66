/* Boxes, centres, transformations, arcs and outlines of shapes. Functions that return int32_t return a status, 0 for
 * success, unless they say otherwise. */
#ifndef MAT_TRANS_H
#define MAT_TRANS_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Limits ---- */

/* The point grown by dx and dy on both sides. */
MAT_API int32_t mat__trans_pt_limits(const mat__point_t *point, int32_t dx, int32_t dy, mat__limits_t *limits);

/* The box of a segment, of an arc, of a contour edge, of any shape with its width, of many shapes. */
MAT_API int32_t mat__trans_seg_limits(const mat__seg_t *seg, mat__limits_t *limits);
MAT_API int32_t mat__trans_curve_limits(const mat__curve_t *curve, mat__limits_t *limits);
MAT_API int32_t mat__trans_edge_limits(const mat__cont_rec_t *edge, mat__limits_t *limits);
MAT_API int32_t mat__trans_shape_limits(const mat__shape_t *shape, mat__limits_t *limits);
MAT_API int32_t mat__trans_shapes_limits(const mat__shape_t *shapes, int32_t n, mat__limits_t *limits);

/* The box of an arc in doubles; a negative radius is derived from the arc. */
MAT_API int32_t mat__trans_dcurve_limits(const mat__dcurve_t *dcurve, double radius, mat__dlimits_t *dlimits);
MAT_API int32_t mat__trans_dshape_limits(const mat__dshape_t *dshape, mat__dlimits_t *dlimits);

MAT_API int32_t mat__trans_shape_center(const mat__shape_t *shape, mat__point_t *center);

/* Shapes in doubles and back. The points of a poly are allocated and belong to the caller. */
MAT_API int32_t mat__trans_shape2dshape(const mat__shape_t *shape, mat__dshape_t *dshape);
MAT_API int32_t mat__trans_dshape2shape(const mat__dshape_t *dshape, mat__shape_t *shape);

/* A box as a rectangle shape, and a box placed by its anchor. */
MAT_API int32_t mat__trans_limits2rect(const mat__limits_t *limits, mat__shape_t *shape);
MAT_API int32_t mat__trans_ps2limits(const mat__box_t *box, mat__limits_t *limits);

/* Widens limits2 to hold limits1. */
MAT_API int32_t mat__trans_expand_limits(const mat__limits_t *limits1, mat__limits_t *limits2);

/* Widens limits to hold a shape or a point, or by a distance on each side. */
MAT_API int32_t mat__trans_expand_limits_s(mat__limits_t *limits, const mat__shape_t *shape);
MAT_API int32_t mat__trans_expand_limits_p(mat__limits_t *limits, const mat__point_t *point);
MAT_API int32_t mat__trans_expand_limits_d(mat__limits_t *limits, int32_t dx, int32_t dy);
MAT_API int32_t mat__trans_expand_limits_z(mat__limits_t *limits, const mat__size_t *sz);

/* The common part of two boxes; *overlap is 0 and `lo` untouched when they share no point. */
MAT_API int32_t mat__trans_overlap_limits(const mat__limits_t *l1, const mat__limits_t *l2, mat__limits_t *lo,
                                          int32_t *overlap);

/* ---- Transformations. A null transformation moves nothing. ---- */

MAT_API void mat__trans_local2world(int32_t *x, int32_t *y, const mat__trans_t *trans);
MAT_API void mat__trans_world2local(int32_t *x, int32_t *y, const mat__trans_t *trans);
MAT_API void mat__trans_local2world_p(mat__point_t *point, const mat__trans_t *trans);
MAT_API void mat__trans_world2local_p(mat__point_t *point, const mat__trans_t *trans);

/* The variant that mirrors first and knows no origin. */
MAT_API void mat__trans_356_local2world(int32_t *x, int32_t *y, const mat__trans_t *trans);
MAT_API void mat__trans_356_local2world_p(mat__point_t *point, const mat__trans_t *trans);

/* An angle in degrees brought into 0 to below 360, and the same of the angle the other way round. */
MAT_API double mat__trans_mod_rot(double angle);
MAT_API double mat__trans_rev_rot(double angle);

/* The number of quarter turns, 0 to 3, that the angle in degrees is within the tolerance; otherwise -1. */
MAT_API int32_t mat__trans_angle_axis(double *angle, double tolerance);

/* Sets the rotation of a transformation from an angle in degrees. */
MAT_API void mat__trans_set_angle(mat__trans_t *trans, double angle);
MAT_API void mat__trans_set_angle2(mat__trans_t *trans, double angle, double tolerance);

/* t1 becomes t1 followed by t2, or by the reverse of t2. */
MAT_API void mat__trans_add(mat__trans_t *t1, const mat__trans_t *t2);
MAT_API void mat__trans_sub(mat__trans_t *t1, const mat__trans_t *t2);
MAT_API void mat__trans_reverse(const mat__trans_t *trans, mat__trans_t *trans_p);

/* Composes two rotations by quarter turns with their mirrors into the first. */
MAT_API void mat__trans_add_ang_mirror(int32_t *ang1, int32_t *mirror1, int32_t ang2, int32_t mirror2);

/* The box of the moved box; by its centre: the same box about the moved centre. */
MAT_API void mat__trans_limits_local2world(mat__limits_t *limits, const mat__trans_t *trans);
MAT_API void mat__trans_limits_world2local(mat__limits_t *limits, const mat__trans_t *trans);
MAT_API void mat__trans_limits_local2world_by_center(mat__limits_t *limits, const mat__trans_t *trans);

/* Moves a shape, which becomes a contour where its type can't hold the result. The old contour of a contour shape
 * stays the caller's; mat__trans_shape3 frees it. mat__trans_shape2 moves the defining points where it can. */
MAT_API int32_t mat__trans_shape(mat__shape_t *shape, const mat__trans_t *trans);
MAT_API int32_t mat__trans_shape2(mat__shape_t *shape, const mat__trans_t *trans);
MAT_API int32_t mat__trans_shape3(mat__shape_t *shape, const mat__trans_t *trans);

/* ---- Rotations about a point, clockwise ---- */

MAT_API int32_t mat__trans_rotate_point(const mat__point_t *pt, const mat__point_t *pc, double sin_fi, double cos_fi,
                                        mat__point_t *pt_p);
MAT_API int32_t mat__trans_rotate_point_fi(const mat__point_t *pt, const mat__point_t *pc, double fi,
                                           mat__point_t *pt_p);
MAT_API int32_t mat__trans_rotate_seg(const mat__seg_t *seg, const mat__point_t *pc, double sin_fi, double cos_fi,
                                      mat__seg_t *seg_p);
MAT_API int32_t mat__trans_rotate_seg_fi(const mat__seg_t *seg, const mat__point_t *pc, double fi, mat__seg_t *seg_p);
MAT_API int32_t mat__trans_rotate_curve_fi(const mat__curve_t *curve, const mat__point_t *pc, double fi,
                                           mat__curve_t *curve_p);

/* Moves the ends of a segment apart by the length along each axis on which they differ, or together. */
MAT_API int32_t mat__trans_enl_trim_segment(const mat__seg_t *seg, int32_t length, mat__seg_t *seg_p);

/* The outline of a slanted line drawn with a square aperture that keeps to the axes. */
MAT_API int32_t mat__trans_sqr_line_pointed_shape(const mat__line_t *line, mat__shape_t *shape);

/* A full-circle arc as two half arcs; both are cleared for any other shape. */
MAT_API int32_t mat__trans_break_circle(const mat__shape_t *circ, mat__shape_t *arc1, mat__shape_t *arc2);

/* Sine, cosine and length of the way from (a, b) to (c, d), and the point turned back by such a direction. */
MAT_API int32_t mat__trans_get_params(double *sina, double *cosa, double *dist, double a, double b, double c, double d);
MAT_API int32_t mat__trans_coord_back(double *x, double *y, double cx, double cy, double sina, double cosa);

/* ---- Arcs ---- */

/* Gives both ends of the arc the same distance from its centre, and returns that radius. */
MAT_API int32_t mat__trans_dcurve_round(mat__dcurve_t *dcurve, double *r);

/* Mode 0: an arc to its diameter, start angle and signed sweep in radians; mode 1: back, about the arc's centre. */
MAT_API int32_t mat__trans_curve_representation(int32_t mode, mat__curve_t *curve, double *w, double *ang,
                                                double *sweep);
MAT_API int32_t mat__trans_arc_representation(int32_t mode, mat__curve_t *arc, double *w, double *ang, double *sweep);
MAT_API int32_t mat__trans_dcurve_representation(int32_t mode, mat__dcurve_t *dcurve, double *w, double *ang,
                                                 double *sweep);

/* The centre of the circle through three points. */
MAT_API int32_t mat__trans_dcurve_points2center(const mat__dpoint_t *p1, const mat__dpoint_t *p2,
                                                const mat__dpoint_t *p3, mat__dpoint_t *pc);

/* Sets the arc's centre from its ends and the angle in degrees that it sweeps. */
MAT_API int32_t mat__trans_curve_angle2center(mat__curve_t *curve, double angle);

/* Whether a double shape can become an integer one; a small, nearly straight arc may be replaced by its chord. */
MAT_API int32_t mat__trans_dshape_is_legal(mat__dshape_t *dshape, uint8_t *legal_shape);

/* The points of an arc of an ellipse, angles in degrees, as x, y, x, y; *npoints counts the coordinates. The first
 * form allocates the list for the caller, the second gives a buffer that the next call writes again. */
MAT_API int32_t mat__trans_break_arc(double x, double y, double w, double h, double start_angle, double sweep,
                                     double chord_angle, double **point_list, int32_t *npoints);
MAT_API int32_t mat__trans_break_arc_stat(double x, double y, double w, double h, double start_angle, double sweep,
                                          double chord_angle, double **point_list, int32_t *npoints);

/* The point of an ellipse about the origin in a direction given in degrees. */
MAT_API int32_t mat__trans_arc_point(double w, double h, double angle, double *x, double *y);

/* ---- Outlines ---- */

MAT_API int32_t mat__trans_construct(mat__outline_t *outline, int32_t alloc);
MAT_API void mat__trans_destruct(mat__outline_t *outline);

/* Recomputes the outline's limits from its shapes. */
MAT_API int32_t mat__trans_outline_limits(mat__outline_t *outline);

/* Appends a copy of a shape, a contour duplicated. */
MAT_API int32_t mat__trans_outline_add(const mat__shape_t *shape, mat__outline_t *o);

/* Moves all shapes of o1 to the end of o2. */
MAT_API int32_t mat__trans_outline_merge(mat__outline_t *o1, mat__outline_t *o2);

/* Moves every shape of an outline. */
MAT_API int32_t mat__trans_outline(mat__outline_t *o, const mat__trans_t *trans);

/* The boundary of a stroked line. */
MAT_API int32_t mat__trans_line_outline(const mat__line_t *line, mat__outline_t *outline);

/* A square-capped line as a rectangle, or as a contour where it is slanted. */
MAT_API int32_t mat__trans_sqr_line_shape(const mat__line_t *line, mat__shape_t *shape);

/* ---- Point lists with arc markers ----
 *
 * An entry whose x is one of these values says that the edge there is an arc.
 */
#define MAT_POLY_MARK_SEG 2147483632       /* an ordinary point; never stored */
#define MAT_POLY_MARK_CENTRE 2147483633    /* the entry before is the arc's centre; y is its clockwise bit */
#define MAT_POLY_MARK_CW_ANGLE 2147483634  /* clockwise; y is the sweep in degrees times 10,000,000 */
#define MAT_POLY_MARK_CCW_ANGLE 2147483635 /* the same, counter-clockwise */

/* Appends a point and, for a marker code, its marker. */
MAT_API int32_t mat__trans_poly_add_point(mat__points_t *poly, const mat__point_t *pt, int32_t code, double value);

/* The edges of a list. Bit 0 of flags flips large arcs, bit 1 keeps the list as one chain. */
MAT_API int32_t mat__trans_poly_to_edges(const mat__points_t *poly, uint16_t flags, mat__cont_rec_t **edges_p,
                                         int32_t *ne_p);
MAT_API int32_t mat__trans_poly_to_cont(const mat__points_t *poly, mat__cont_rec_t **cont);

/* Appends the polygons of a contour to a list; mode is 0 (arcs as chords) or the marker to write arcs with. */
MAT_API int32_t mat__trans_cont_to_poly(const mat__cont_rec_t *cont, int32_t mode, mat__points_t *poly_p);

#ifdef __cplusplus
}
#endif

#endif
