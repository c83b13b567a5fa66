/* A strip packer: rectangles of several sizes on one panel. */
#ifndef MAT_MULTIPLACE_H
#define MAT_MULTIPLACE_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Receives a piece as it lies, turned or not: its extents along x and y, and its centre. */
typedef void (*mat__multiplace_callback_t)(int32_t x_extent, int32_t y_extent, int32_t cx, int32_t cy);

/* Packs rectangles, which may be turned by a quarter turn, in horizontal strips from the bottom of a panel whose lower
 * left corner is the origin given. `sizes` holds n triples (w, h, quantity); a size with a side below 1 is skipped.
 * Pieces touch each other, and those that find no place are not reported. The call-back may be null. Failures are
 * MAT_PLACE_ERR_ARGUMENT and MAT_PLACE_ERR_MEMORY, and then no piece is reported. The latter also says that more than
 * 2^22 pieces would be placed. */
MAT_API int32_t mat__multiplace_init(int32_t width, int32_t height, const int32_t *sizes, int32_t n,
                                     mat__multiplace_callback_t callback, int32_t origin_x, int32_t origin_y);

#ifdef __cplusplus
}
#endif

#endif
