// What is not part of the library yet. Until it is, this returns the internal code of its module.
#pragma once

#include "mat/cont.h"

// Where the start of a polygon's edge lies to a contour.
int32_t mat_cop_edge_position(const mat__cont_rec_t *edge, const mat__cont_rec_t *cont, int32_t *position);
