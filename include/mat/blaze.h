/*
 * The raster engine of the boolean operations. It succeeds on input that defeats the exact engines, such as contours
 * that cross themselves, at the price of detail of the size of a pixel.
 *
 * The pixel follows from an accuracy in board units: it is 254 for an accuracy below 1016, and otherwise a quarter of
 * the accuracy, rounded down to a multiple of 4. Operands that span more than 52 inches in y may get a larger one, so
 * that there are about 2^21 rows at most. All three functions show progress, and return MAT_BLAZE_ERR_STOPPED when the
 * host stops them.
 */
#ifndef MAT_BLAZE_H
#define MAT_BLAZE_H

#include "mat/cop.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Adds and subtracts `num` operands in list order. They are lines, arcs, circles, squares, rectangles or contours, and
 * stay the caller's; an intersection gives MAT_BLAZE_ERR_ARGUMENT. Of the setup only prec_a is read, as the accuracy; a
 * null setup means 2540. Outlines are smoothed within three pixels, but at most 2540 units. A corner where two long
 * sides lie nearly in line can move farther, by about the square root of their length in units. Polygons no wider or no
 * higher than a pixel are dropped. The result is a new contour, possibly empty, which the caller frees with
 * mat__cont_free. Its islands are followed by their holes, but is_inh is not set. *res_cont_p is written only on
 * success. */
MAT_API int32_t mat__blaze_do(const mat__cop_shape_t *shapes, int32_t num, mat__cont_rec_t **res_cont_p,
                              const mat__cop_setup_t *setup);

/* Rasterises a contour or closed polygon by the even-odd rule and traces it again, as mat__blaze_do does. On success
 * *cont is freed and replaced by the new contour. */
MAT_API int32_t mat__blaze_clean(mat__cont_rec_t **cont, int32_t accuracy);

/* mat__blaze_clean with the smoothing tolerance of the configuration key "mat_blaze_simplify_tol", in mils. Without
 * that key, or with 0, nothing is smoothed. */
MAT_API int32_t mat__blaze_clean_simplify_control(mat__cont_rec_t **cont, int32_t accuracy);

#ifdef __cplusplus
}
#endif

#endif
