/* Utilities on shapes and contours. Every function returns a status, 0 for success. */
#ifndef MAT_UTIL_H
#define MAT_UTIL_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Draws the edges of a contour or closed polygon with a round pen of width |w| units, and adds the strokes (w above 0)
 * or subtracts them. The outline moves by w / 2, and corners become true arcs. *cont_p is freed and replaced by a
 * contour in inherited order, which is empty when nothing is left; after a failure it stays. */
MAT_API int32_t mat__util_thick_cont(mat__cont_rec_t **cont_p, int32_t w);

#ifdef __cplusplus
}
#endif

#endif
