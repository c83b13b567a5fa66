/* Regions split into polygons without holes, for output formats and machines that take nothing else.
 *
 * Each function takes a contour or a closed polygon, which it does not change, and a list that must be empty (all
 * zero). The list receives bare islands; the caller frees it with mat__poly_list_free(poly_list, 1). After a failure it
 * is still empty. MAT_DECOMPOSE_ERR_STOPPED: the host stopped the call through the progress display.
 * A bare polygon should be an island: one that runs counter-clockwise is a hole, and may give no pieces or a failure.
 *
 * Cuts are horizontal, but an island on which they fail is cut in another direction. An island of very many edges is
 * first divided into vertical strips, whose pieces overlap by 800 units. */
#ifndef MAT_DECOMPOSE_H
#define MAT_DECOMPOSE_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

#define MAT_DECOMPOSE_MONOTONE 3  /* Cuts where the boundary turns back in y, then bands of few edges. */
#define MAT_DECOMPOSE_PARTITION 4 /* Cuts through every vertex. */

/* With `selected` 0, cuts through every vertex: most pieces have three or four edges, and those up to 10 units high are
 * left out. `grow` and `accuracy` have no effect then.
 * Otherwise cuts only from the leftmost and the rightmost point of each hole, which gives few pieces; those up to 100
 * units high are left out, and one that intersects itself is redrawn to within 2540 units. With `grow` above 0 and more
 * than one piece, each then grows by up to grow / 2 units within the region, and by several times that at pointed ends,
 * whose mitres mat/cont_offset.h describes. So neighbours overlap, as strips do by grow / 2. The outlines may move by
 * `accuracy` units in this, and pieces up to 400 units high and wide are left out.
 * `reserved` is ignored. */
MAT_API int32_t mat__decompose_controlled(const mat__cont_rec_t *cont, int32_t grow, int32_t reserved, uint8_t selected,
                                          int32_t accuracy, mat__poly_list_t *poly_list);

/* The pieces of mat__decompose_controlled with `selected` and without growth. With `overlap` above 0, those of each
 * island are followed by the outlines of round strokes of that half width, in units, which cover the cuts as far as
 * they fit into the region. `accuracy` has no effect. */
MAT_API int32_t mat__decompose_overlap(const mat__cont_rec_t *cont, int32_t overlap, int32_t accuracy,
                                       mat__poly_list_t *poly_list);

/* Pieces that every horizontal line meets in one stretch, smoothed by 800 units where that changes their area by at
 * most a tenth. They need not be convex. They have at most max_edges edges, or four where the limit is lower; below 1
 * there is no limit. With `mode` MAT_DECOMPOSE_PARTITION the result is instead that of mat__decompose_controlled
 * without `selected`. Any other mode counts as MAT_DECOMPOSE_MONOTONE. */
MAT_API int32_t mat__decompose_convex(const mat__cont_rec_t *cont, int32_t max_edges, int32_t mode,
                                      mat__poly_list_t *poly_list);

#ifdef __cplusplus
}
#endif

#endif
