// Exact offsets of contours. They ask no more of the engine than quelm.h says, and are compiled into the library like
// portable.h, so that a host can still bring an engine of its own.
#pragma once

#include "quelm/quelm.h"

namespace quelm {

// Grows the region of a contour or a bare polygon by `distance` units, with round corners, or shrinks it where that is
// below 0. On success `result` holds a contour, possibly without a polygon, which the caller frees with vez__mem_free.
// An arc that rises less than `min_sagitta` units over its chord can become the chord.
//
// The status is not 0 where outlines cross or lie on each other, and where a polygon has no area. Such a region can be
// united with its stroked edges, or these subtracted.
int32_t offset_contour(const mat__qcont_rec_t *cont, int32_t distance, int32_t min_sagitta, mat__qcont_rec_t **result);

}  // namespace quelm
