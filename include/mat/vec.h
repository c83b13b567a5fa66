/* Edges: normals, offsets, trims, projections, lengths. The left of the direction of travel is positive. */
#ifndef MAT_VEC_H
#define MAT_VEC_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Writes the unit normal to the left of an edge into normal_p[0] and normal_p[1]; for an arc, at its start or its
 * end. An edge without a direction gives MAT_VEC_ERR_ARGUMENT, which is not logged. */
MAT_API int32_t mat__vec_norm_to_edge(const mat__cont_rec_t *edge, uint8_t at_start, double *normal_p);

/* A segment moved to its left by `dist`, or to its right when that is negative. It fails without a length. `unused`
 * is not read. */
MAT_API int32_t mat__vec_offset_seg(const mat__seg_t *seg, double dist, uint8_t unused, mat__seg_t *offset_p);

/* An arc moved to its left by `dist`: a clockwise one grows. Its radius does not fall below 0. `unused` is not read. */
MAT_API int32_t mat__vec_offset_curve(const mat__curve_t *curve, double dist, uint8_t unused, mat__curve_t *curve_p);

/* An edge record moved to its left by `dist`. An arc that comes out shorter than about 100 units may become a
 * segment. */
MAT_API int32_t mat__vec_offset_edge(const mat__cont_rec_t *edge, double dist, mat__cont_rec_t *edge_p);

/* An edge with its start or its end replaced by a point. An arc gets a fitting centre, or becomes a segment when its
 * chord or its radius is under 400 units. */
MAT_API int32_t mat__vec_trim_edge(const mat__cont_rec_t *edge, const mat__point_t *pt, uint8_t at_start,
                                   mat__cont_rec_t *edge_p);

/* A segment lengthened by `dist` at its start or its end. For an arc the result is only the tangent segment of that
 * length. MAT_VEC_ERR_RANGE says that the new end would leave the coordinate range. */
MAT_API int32_t mat__vec_prolong_edge(const mat__cont_rec_t *edge, double dist, uint8_t at_start,
                                      mat__cont_rec_t *edge_p);

/* Where `first`, lengthened at its end by `reach`, meets `next`, lengthened at its start. The points replace those
 * of a set made by mat__int_construct. */
MAT_API int32_t mat__vec_find_line_inter(const mat__seg_t *first, const mat__seg_t *next, double reach, mat__ip_t *ip);

/* The foot of the perpendicular from a point to the line or circle of an edge record; *inside_p is 1 when it lies on
 * the edge itself. */
MAT_API int32_t mat__vec_project_on_edge(const mat__point_t *pt, const mat__cont_rec_t *e, mat__point_t *pt_p,
                                         uint8_t *inside_p);

/* The foot of the perpendicular from a point to the line of a segment; *inside_p is 1 when it lies between the ends.
 * A segment without length fails, unless the point is within a unit of it. */
MAT_API int32_t mat__vec_project_on_seg(const mat__point_t *pt, const mat__seg_t *seg, mat__point_t *pt_p,
                                        uint8_t *inside_p);

/* The point of an arc's circle that is nearest to a point; for the centre, the middle of the arc. *inside_p, which
 * may be null, is 1 when it lies on the arc. */
MAT_API int32_t mat__vec_project_on_curve(const mat__point_t *pt, const mat__curve_t *curve, mat__point_t *pt_p,
                                          uint8_t *inside_p);

/* The straight distance, plus 0.5, from the start of an edge to the foot of a point on it. */
MAT_API int32_t mat__vec_pt2start(const mat__point_t *pt, const mat__cont_rec_t *edge, double *d_p);

/* The distance along an edge from its start to the foot of a point on it; on a segment, plus 0.5. */
MAT_API int32_t mat__vec_full_pt2start(const mat__point_t *pt, const mat__cont_rec_t *edge, double *d_p);

/* The length of an edge record along the edge; of a segment, plus 0.5. */
MAT_API int32_t mat__vec_full_edge_length(const mat__cont_rec_t *edge, double *d_p);

/* The sagitta, plus 0.5, of the arc from p1 to p2 about pc; `dir` is 1 for clockwise and -1 for counter-clockwise.
 * It fails when the two radii differ by 10 units or more. */
MAT_API int32_t mat__vec_bulge(const mat__point_t *p1, const mat__point_t *p2, const mat__point_t *pc, int32_t dir,
                               double *bulge_p);

/* The sagitta of an arc: how far its middle lies from its chord. */
MAT_API int32_t mat__vec_bulge2(const mat__curve_t *curve, double *bulge);

/* A segment from the corner where s1 ends and s2 starts along the bisector of the smaller angle. The two must join
 * exactly; at a straight joint the result has no length. */
MAT_API int32_t mat__vec_bissec(const mat__seg_t *s1, const mat__seg_t *s2, mat__seg_t *split_p);

/* The distance of a point from the line through ps and pe: positive on its left, negative on its right, 0 when ps
 * equals pe. */
MAT_API int32_t mat__vec_on_which_side(const mat__point_t *ps, const mat__point_t *pe, const mat__point_t *pt,
                                       double *dist_p);

/* The point at a radius from pc in a direction, in radians counter-clockwise from the x axis, truncated to whole
 * units. */
MAT_API int32_t mat__vec_polar2cartesian(double angle, int32_t radius, const mat__point_t *pc, mat__point_t *pt);

/* The direction of a point from pc, in radians from 0 to 2 pi counter-clockwise from the x axis, and its distance
 * truncated to whole units. */
MAT_API int32_t mat__vec_cartesian2polar(const mat__point_t *pc, const mat__point_t *pt, double *angle,
                                         int32_t *radius);

/* ---- Offsets of one island; mat/cont_offset.h explains the corners and offsets whole contours ---- */

/* Grows a closed clockwise polygon by `dist` units, or shrinks it when that is negative, with long mitres. Below 100
 * units the result is a copy. It is a contour or a bare polygon that the caller frees with mat__cont_free, or null when
 * nothing is left. Where the offset fails it is tried again, at last with a distance that is up to 0.1 mil or 3 % off.
 * A hole gives MAT_VEC_ERR_ARGUMENT. */
MAT_API int32_t mat__vec_resize_island(const mat__cont_rec_t *poly, double dist, mat__cont_rec_t **result_p);

/* mat__vec_resize_island in one attempt, with mitres cut off at corner_factor (at least 0.5) times the distance. A
 * negative factor selects the long mitres. This and the next two try again only when material was evidently lost. */
MAT_API int32_t mat__vec_resize_island_eqd(const mat__cont_rec_t *poly, double dist, double corner_factor,
                                           mat__cont_rec_t **result_p);

/* mat__vec_resize_island in one attempt, without removing folds and nearly collinear vertices first. */
MAT_API int32_t mat__vec_resize_island_no_simplify(const mat__cont_rec_t *poly, double dist,
                                                   mat__cont_rec_t **result_p);

/* mat__vec_resize_island_eqd without removing folds and nearly collinear vertices first. */
MAT_API int32_t mat__vec_resize_island_eqd_no_simplify(const mat__cont_rec_t *poly, double dist, double corner_factor,
                                                       mat__cont_rec_t **result_p);

/* Receives an unfinished offset as thin lines and arcs, which are valid during the call. Its result is ignored, and it
 * must not start an offset itself. */
typedef int32_t (*mat__vec_debug_fn_t)(int32_t id, mat__shape_t *shapes, int32_t count);

/* From now on every offset calls `callback` with `id` after each edge and after closing its outline. A null call-back
 * or a negative id switches that off. */
MAT_API int32_t mat__vec_set_debug_env(mat__vec_debug_fn_t callback, int32_t id);

#ifdef __cplusplus
}
#endif

#endif
