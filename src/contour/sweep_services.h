// The two services of the sweep engine (src/boolean/cop/) that contours need. They are no exports, and this layer lies
// below the engine's, so they are declared here.
#pragma once

#include "mat/records.h"

// A new contour from SEG and CURVE records in any order that form closed loops. Loops may touch but not cross; they
// become islands and holes by how they nest, and those of at most 10 units in width or height are left out.
// *cres_p is null after a failure.
int32_t mat_cop_edges2cont(const mat__cont_rec_t *edges, int32_t n, mat__cont_rec_t **cres_p);

// Where an edge lies to a contour or polygon: 0 inside, 1 outside, 2 on the boundary. The first of its start, its end
// and its midpoint that is not on the boundary decides.
int32_t mat_cop_edge_position(const mat__cont_rec_t *edge, const mat__cont_rec_t *cont, int32_t *position);
