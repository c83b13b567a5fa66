/* Points where shapes meet. Every routine takes two shape bodies, the set for the points and whether to append to it:
 * 0 empties the set first. */
#ifndef MAT_INT_H
#define MAT_INT_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Makes room for `alloc` points; the set grows by itself afterwards. */
MAT_API int32_t mat__int_construct(mat__ip_t *ip, int32_t alloc);
MAT_API int32_t mat__int_destruct(mat__ip_t *ip);

/* Any two shapes. */
MAT_API int32_t mat__int(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__ip_t *ip, int32_t append);

MAT_API int32_t mat__int_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_seg2curve(const mat__seg_t *seg, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_seg2line(const mat__seg_t *seg, const mat__line_t *line, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_seg2circle(const mat__seg_t *seg, const mat__circle_t *circle, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_seg2square(const mat__seg_t *seg, const mat__square_t *square, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_seg2rect(const mat__seg_t *seg, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_curve2curve(const mat__curve_t *curve1, const mat__curve_t *curve2, mat__ip_t *ip,
                                     int32_t append);
MAT_API int32_t mat__int_line2curve(const mat__line_t *line, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_line2rect(const mat__line_t *line, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_rect2curve(const mat__rect_t *rect, const mat__curve_t *curve, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_circle2circle(const mat__circle_t *circle1, const mat__circle_t *circle2, mat__ip_t *ip,
                                       int32_t append);
MAT_API int32_t mat__int_circle2curve(const mat__circle_t *circle, const mat__curve_t *curve, mat__ip_t *ip,
                                      int32_t append);
MAT_API int32_t mat__int_circle2cont(const mat__circle_t *circle, const mat__cont_rec_t *cont, mat__ip_t *ip,
                                     int32_t append);

/* Two circles in doubles; circles whose centres lie closer than the tolerance are concentric. */
MAT_API int32_t mat__int_dcircle2dcircle(const mat__dcircle_t *dcircle1, const mat__dcircle_t *dcircle2, mat__ip_t *ip,
                                         int32_t append);
MAT_API int32_t mat__int_dcircle2dcircle_tol(const mat__dcircle_t *dcircle1, const mat__dcircle_t *dcircle2,
                                             mat__ip_t *ip, int32_t append, double tol);

/* Two contour edges; keep_tangent also keeps the point where they only touch. */
MAT_API int32_t mat__int_edge2edge(const mat__cont_rec_t *edge1, const mat__cont_rec_t *edge2, mat__ip_t *ip,
                                   int32_t append, uint8_t keep_tangent);

/* Crossings of a segment or an arc with a contour, in order along it. `ind` is a cell table of the contour's edges or
 * -1. *inout tells where the edge starts: 1 inside, 2 outside, 4 undecided; bit 2 of flags asks for it. */
MAT_API int32_t mat__int_seg2cont(const mat__seg_t *seg, const mat__cont_rec_t *cont, int32_t append, uint32_t flags,
                                  int32_t ind, mat__ip_t *ip, int32_t *inout);
MAT_API int32_t mat__int_cont2curve(const mat__cont_rec_t *cont, const mat__curve_t *curve, int32_t append,
                                    uint32_t flags, int32_t ind, mat__ip_t *ip, int32_t *inout);

/* The segment is lengthened until it reaches the shape's box; it comes back lengthened. */
MAT_API int32_t mat__int_virt_seg2circle(mat__seg_t *seg, const mat__circle_t *circle, mat__ip_t *ip, int32_t append);
MAT_API int32_t mat__int_virt_seg2rect(mat__seg_t *seg, const mat__rect_t *rect, mat__ip_t *ip, int32_t append);

/* Where the lines through two segments cross, and whether that lies beyond either segment. */
MAT_API int32_t mat__int_virt_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__ip_t *ip, int32_t append,
                                      uint8_t *beyond1, uint8_t *beyond2);

/* Counts of what tangent snapping did since the reset, which also switches the counting on. */
MAT_API int32_t mat__int_debug_reset_tangent_info(void);
MAT_API void mat__int_debug_get_tangent_info(int32_t *c1, int32_t *c2, int32_t *c3, int32_t *c4);

#ifdef __cplusplus
}
#endif

#endif
