/* Intersection points of the boundaries of shapes. Every function takes a set made by mat__int_construct, and
 * `append`: 1 adds to the points in it, 0 empties it first. All return a status.
 *
 * `tangent` of the set is 1 when a segment, arc or circle touches an arc or circle without crossing it. It is also 1
 * without a point, when only the full circle of an arc would be touched. For two segments it is always 0, and of other
 * shapes it says nothing. */
#ifndef MAT_INT_H
#define MAT_INT_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Initialises an empty point set with a capacity of `alloc` points, but at least 1; it grows by itself.
 * Release it with mat__int_destruct. */
MAT_API int32_t mat__int_construct(mat__ip_t *ip, int32_t alloc);

/* Frees the arrays of a point set. The record itself stays the caller's. */
MAT_API int32_t mat__int_destruct(mat__ip_t *ip);

/* The points where the boundaries of any two shapes intersect. A shape wholly inside the other gives none. Points
 * and point polygons are refused with MAT_INT_ERR_PAIR. */
MAT_API int32_t mat__int(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__ip_t *ip, int32_t append);

/* The intersection of two segments; for collinear ones that overlap, the two ends of the common part. Slanted ones
 * whose slopes differ by less than 1e-6 count as parallel: they meet only where one of them ends. */
MAT_API int32_t mat__int_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__ip_t *ip, int32_t append);

/* The 0 to 2 points where a segment intersects an arc; `tangent` is set when it only touches the circle. */
MAT_API int32_t mat__int_seg2curve(const mat__seg_t *seg, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);

/* The points where a segment intersects the boundary of a stroked line. */
MAT_API int32_t mat__int_seg2line(const mat__seg_t *seg, const mat__line_t *line, mat__ip_t *ip, int32_t append);

/* The 0 to 2 points where a segment intersects a circle, in the segment's direction. */
MAT_API int32_t mat__int_seg2circle(const mat__seg_t *seg, const mat__circle_t *circle, mat__ip_t *ip, int32_t append);

/* The points where a segment intersects the sides of a square. */
MAT_API int32_t mat__int_seg2square(const mat__seg_t *seg, const mat__square_t *square, mat__ip_t *ip, int32_t append);

/* The points where a segment intersects the sides of a rectangle. */
MAT_API int32_t mat__int_seg2rect(const mat__seg_t *seg, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);

/* The points where two arcs intersect; for arcs of one circle, the ends of their common part. */
MAT_API int32_t mat__int_curve2curve(const mat__curve_t *curve1, const mat__curve_t *curve2, mat__ip_t *ip,
                                     int32_t append);

/* The points where the boundary of a stroked line intersects an arc. */
MAT_API int32_t mat__int_line2curve(const mat__line_t *line, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);

/* The points where the boundary of a stroked line intersects the sides of a rectangle. */
MAT_API int32_t mat__int_line2rect(const mat__line_t *line, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);

/* The points where the sides of a rectangle intersect an arc. */
MAT_API int32_t mat__int_rect2curve(const mat__rect_t *rect, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);

/* The 0 to 2 points where two circles intersect; for equal circles, their leftmost point. */
MAT_API int32_t mat__int_circle2circle(const mat__circle_t *circle1, const mat__circle_t *circle2, mat__ip_t *ip,
                                       int32_t append);

/* The points where a circle intersects an arc; for an arc of that circle, its two ends. */
MAT_API int32_t mat__int_circle2curve(const mat__circle_t *circle, const mat__curve_t *curve, mat__ip_t *ip,
                                      int32_t append);

/* The points where a circle intersects the boundary of a contour or closed polygon, each once. */
MAT_API int32_t mat__int_circle2cont(const mat__circle_t *circle, const mat__cont_rec_t *cont, mat__ip_t *ip,
                                     int32_t append);

/* mat__int_dcircle2dcircle_tol with a tolerance of 0.1 unit. */
MAT_API int32_t mat__int_dcircle2dcircle(const mat__dcircle_t *dcircle1, const mat__dcircle_t *dcircle2, mat__ip_t *ip,
                                         int32_t append);

/* The 0 to 2 points where two circles in doubles intersect. Centres, and then radii, that differ by less than `tol`
 * units count as equal; equal circles give their leftmost point. */
MAT_API int32_t mat__int_dcircle2dcircle_tol(const mat__dcircle_t *dcircle1, const mat__dcircle_t *dcircle2,
                                             mat__ip_t *ip, int32_t append, double tol);

/* The points where two edge records intersect. A point where an arc only touches the other edge is left out unless
 * keep_tangent is set. */
MAT_API int32_t mat__int_edge2edge(const mat__cont_rec_t *edge1, const mat__cont_rec_t *edge2, mat__ip_t *ip,
                                   int32_t append, uint8_t keep_tangent);

/* The points where a segment crosses the boundary of a contour, ordered from its start. Bit 0 of `flags` also keeps
 * points that only touch. With bit 2 (value 4), *inout says where the segment starts: 1 inside, 2 outside, and on the
 * boundary the one that fits the crossings. It is 4 when that was not asked, when nothing is crossed, or when the first
 * edge that it meets runs along it. `ind` is -1, or a cell table (vez/midlevel.h) of the edges under the keys polygon
 * number * nrec + edge number. */
MAT_API int32_t mat__int_seg2cont(const mat__seg_t *seg, const mat__cont_rec_t *cont, int32_t append, uint32_t flags,
                                  int32_t ind, mat__ip_t *ip, int32_t *inout);

/* The same as mat__int_seg2cont for an arc. *inout is always 4. */
MAT_API int32_t mat__int_cont2curve(const mat__cont_rec_t *cont, const mat__curve_t *curve, int32_t append,
                                    uint32_t flags, int32_t ind, mat__ip_t *ip, int32_t *inout);

/* The points where the infinite line through a segment intersects a circle. *seg is lengthened in place to span the
 * circle. MAT_INT_ERR_SHORT_SEGMENT says that it is shorter than 39 units, or cannot be lengthened within the
 * coordinate range. */
MAT_API int32_t mat__int_virt_seg2circle(mat__seg_t *seg, const mat__circle_t *circle, mat__ip_t *ip, int32_t append);

/* The same as mat__int_virt_seg2circle for the sides of a rectangle. */
MAT_API int32_t mat__int_virt_seg2rect(mat__seg_t *seg, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);

/* The point where the infinite lines through two segments cross. Parallels have none, even when the rounding of their
 * ends has turned them a little, nor have lines that cross outside the coordinate range. *beyond1 and *beyond2, which
 * may be null, are set with the point: to 1 when it lies outside that segment, else to 0. */
MAT_API int32_t mat__int_virt_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__ip_t *ip, int32_t append,
                                      uint8_t *beyond1, uint8_t *beyond2);

/* Zeroes the process-wide counters of tangent snapping and switches the counting on. Snapping happens only with the
 * environment variable MAX_TANGENT_TOL_PIX and the sweep engine as the default. */
MAT_API int32_t mat__int_debug_reset_tangent_info(void);

/* The counters since the reset: all snapped points, and those that lay off by more than 1, 0.1 and 0.000001 units.
 * Each pointer may be null. */
MAT_API void mat__int_debug_get_tangent_info(int32_t *c1, int32_t *c2, int32_t *c3, int32_t *c4);

#ifdef __cplusplus
}
#endif

#endif
