/*
 * Clipping: shapes cut by a region, and bands of grid tiles along a region's boundary.
 *
 * The region, called the clipper, is a shape of one of three types: a rectangle; a point polygon of at least 3 entries,
 * whose width is ignored; or a contour or closed polygon. Other types give MAT_CLIP_ERR_INTERNAL. Point polygons, as
 * clippers and as shapes, may hold arcs and several polygons (see mat/trans.h). A point on the boundary of an island is
 * inside, one on the boundary of a hole outside. Sizes are in board units.
 */
#ifndef MAT_CLIP_H
#define MAT_CLIP_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum mat__clip_rel_t {
    MAT_CLIP_REL_INSIDE = 1,
    MAT_CLIP_REL_OUTSIDE = 2,
    MAT_CLIP_REL_UNDECIDED = 4 /* never in a result */
} mat__clip_rel_t;

/* Added to the wanted relation in the mode of mat__clip. */
#define MAT_CLIP_MODE_UNUSED 8    /* accepted, without effect */
#define MAT_CLIP_MODE_CUT_PADS 16 /* circles, squares and rectangles are cut as areas */

/* A piece of a shape, or a whole one. The record owns the contour or the points of its shape. */
typedef struct mat__clip_rec_t {
    int32_t ind;      /* the index of the shape that it comes from */
    int32_t relation; /* a mat__clip_rel_t, or 0 for an area that was cut in mode 8 or 16 */
    mat__shape_t shape;
} mat__clip_rec_t;

/* Cuts shapes by the clipper `poly`. `mode` is the wanted relation, 1 or 2, to which 8 or 16 may be added; 8 and 16
 * alone are accepted too, and keep no piece of a segment, curve, line or arc.
 *
 * - Segments, curves and arcs are cut where their centre line meets the boundary, unless that is within 10 units of an
 *   end. Only the pieces of the wanted relation come back, and none for a segment under 10 units in both axes. Those of
 *   a stroked arc whose ends are not equally far from its centre may have a centre of their own.
 * - Lines are cut likewise, and each cut end is pulled in by the half width; their sides may stick out. Short pieces at
 *   the ends are dropped, and a line that is not cut comes back as it is. Lines without length and short round pieces
 *   between two cuts are cut as areas.
 * - Points, circles, squares and rectangles come back whole, whichever the wanted relation, with that of their centre.
 * - Contours and point polygons come back as contours: whole and outside where they have no point in common with the
 *   clipper, else cut as areas. With MAT_CLIP_MODE_CUT_PADS circles, squares and rectangles are cut so too, but keep
 *   their type when they lie apart from it. So check `relation`: a result may hold shapes of the unwanted one.
 * - With `keep_whole` every shape that has an area and a point in common with the clipper is cut as an area. Point
 *   polygons are refused then, with the status of mat__dist.
 *
 * A shape that is cut as an area comes back as one contour: its intersection with the clipper in the odd modes, else
 * its difference. When that is empty the shape comes back whole, as outside in the odd modes and else as inside.
 *
 * The records are in the order of the shapes; the array is null when there are none. Release them with mat__clip_free
 * and then the array with vez__mem_free. After a failure the outputs are not written. */
MAT_API int32_t mat__clip(const mat__shape_t *shapes, int32_t num_shapes, const mat__shape_t *poly, uint8_t keep_whole,
                          int32_t mode, mat__clip_rec_t **clipped_p, int32_t *num_clipped_p);

/* Frees the contours and points of n records and sets their pointers to null. The array itself stays the caller's; it
 * may be null when n is 0. */
MAT_API int32_t mat__clip_free(int32_t n, mat__clip_rec_t *ca);

/* The pieces of a segment that lie inside (`relation` 1) or outside (2) a contour or closed polygon, in order from its
 * start, cut as by mat__clip. `ind` is -1, or a cell table of the edges as for mat__int_seg2cont. The caller frees the
 * array with vez__mem_free; it is null when there is no such piece. */
MAT_API int32_t mat__clip_seg(const mat__seg_t *seg, const mat__cont_rec_t *clipper_poly, int32_t relation, int32_t ind,
                              mat__seg_t **segs_p, int32_t *num_segs_p);

/* A band along the inside of the boundary of the clipper `poly`: the cells of a grid that the boundary passes through,
 * each grown by width / 2 on every side, united and intersected with the clipper.
 *
 * A corner of a cell lies at (org_x, org_y). Cells measure step_x by step_y, both at least 1. With `diamond` the grid
 * is turned by 45 degrees: the sides of a cell are the vectors (step_y / 2, step_y / 2) and (-step_x / 2, step_x / 2),
 * and both steps are at least 2. A boundary that runs exactly along grid lines selects no cell. A grid so fine that
 * millions of cells are selected gives MAT_CLIP_ERR_MEMORY.
 *
 * The result is one inside record with a contour, or a null array when no cell is selected. Should the tiles not
 * overlap the clipper, the record holds their union as outside. Release it like the result of mat__clip. */
MAT_API int32_t mat__clip_partial_hatch(int32_t org_x, int32_t org_y, int32_t step_x, int32_t step_y, int32_t width,
                                        uint8_t diamond, const mat__shape_t *poly, mat__clip_rec_t **clipped_p,
                                        int32_t *num_clipped_p);

/* The cells of a grid that overlap a pad, grown and united as by mat__clip_partial_hatch, and intersected with `area`,
 * an operand of mat__cop_do. *result_cont is a contour for mat__cont_free, or null when no cell is selected.
 *
 * The pad is replaced by its outline as by mat__cont_shape2: unless it was a contour shape already, it holds a new
 * contour after success, which the caller frees. After a failure it is unchanged. */
MAT_API int32_t mat__clip_around_pad(int32_t org_x, int32_t org_y, int32_t step_x, int32_t step_y, int32_t width,
                                     uint8_t diamond, const mat__shape_t *area, mat__shape_t *pad,
                                     mat__cont_rec_t **result_cont);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__clip_rec_t) == 48 && offsetof(mat__clip_rec_t, shape) == 8);
#endif

#endif
