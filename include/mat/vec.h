/* Edges: normals, offsets, trims, projections, lengths. The left of the direction of travel is positive. */
#ifndef MAT_VEC_H
#define MAT_VEC_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The unit normal (x, y) to the left of an edge, of an arc at its start or its end. */
MAT_API int32_t mat__vec_norm_to_edge(const mat__cont_rec_t *edge, uint8_t at_start, double *normal_p);

/* An edge moved to its left. `unused` is not read. */
MAT_API int32_t mat__vec_offset_seg(const mat__seg_t *seg, double dist, uint8_t unused, mat__seg_t *offset_p);
MAT_API int32_t mat__vec_offset_curve(const mat__curve_t *curve, double dist, uint8_t unused, mat__curve_t *curve_p);
MAT_API int32_t mat__vec_offset_edge(const mat__cont_rec_t *edge, double dist, mat__cont_rec_t *edge_p);

/* An edge with another start or end point, and one lengthened at its start or end. */
MAT_API int32_t mat__vec_trim_edge(const mat__cont_rec_t *edge, const mat__point_t *pt, uint8_t at_start,
                                   mat__cont_rec_t *edge_p);
MAT_API int32_t mat__vec_prolong_edge(const mat__cont_rec_t *edge, double dist, uint8_t at_start,
                                      mat__cont_rec_t *edge_p);

/* Where the first segment, lengthened at its end, meets the next, lengthened at its start. */
MAT_API int32_t mat__vec_find_line_inter(const mat__seg_t *first, const mat__seg_t *next, double reach, mat__ip_t *ip);

/* The foot of a point on an edge's line or circle, and whether it lies on the edge itself. */
MAT_API int32_t mat__vec_project_on_edge(const mat__point_t *pt, const mat__cont_rec_t *e, mat__point_t *pt_p,
                                         uint8_t *inside_p);
MAT_API int32_t mat__vec_project_on_seg(const mat__point_t *pt, const mat__seg_t *seg, mat__point_t *pt_p,
                                        uint8_t *inside_p);
MAT_API int32_t mat__vec_project_on_curve(const mat__point_t *pt, const mat__curve_t *curve, mat__point_t *pt_p,
                                          uint8_t *inside_p);

/* From the edge's start to the foot of a point: straight, and along the edge; and the whole edge. */
MAT_API int32_t mat__vec_pt2start(const mat__point_t *pt, const mat__cont_rec_t *edge, double *d_p);
MAT_API int32_t mat__vec_full_pt2start(const mat__point_t *pt, const mat__cont_rec_t *edge, double *d_p);
MAT_API int32_t mat__vec_full_edge_length(const mat__cont_rec_t *edge, double *d_p);

/* How far an arc rises over its chord. */
MAT_API int32_t mat__vec_bulge(const mat__point_t *p1, const mat__point_t *p2, const mat__point_t *pc, int32_t dir,
                               double *bulge_p);
MAT_API int32_t mat__vec_bulge2(const mat__curve_t *curve, double *bulge);

/* The bisector of the corner where s1 ends and s2 starts. */
MAT_API int32_t mat__vec_bissec(const mat__seg_t *s1, const mat__seg_t *s2, mat__seg_t *split_p);

/* The distance of a point from the line ps to pe, signed by its side. */
MAT_API int32_t mat__vec_on_which_side(const mat__point_t *ps, const mat__point_t *pe, const mat__point_t *pt,
                                       double *dist_p);

MAT_API int32_t mat__vec_polar2cartesian(double angle, int32_t radius, const mat__point_t *pc, mat__point_t *pt);
MAT_API int32_t mat__vec_cartesian2polar(const mat__point_t *pc, const mat__point_t *pt, double *angle,
                                         int32_t *radius);

#ifdef __cplusplus
}
#endif

#endif
