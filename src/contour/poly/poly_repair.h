// Marks of what is wrong with polygons, and repairs.
#pragma once

#include "mat/poly.h"

int32_t mat_cont_violation_add(mat__cont_violation_list_t *list, uint32_t kind, const mat__shape_t *mark);
int32_t mat_poly_validate_spikes(mat__cont_rec_t *poly_in, uint32_t first_only, int32_t maxlen, int32_t tol,
                                 mat__cont_violation_list_t *violations);
int32_t mat_poly_validate_short_edges(mat__cont_rec_t *poly_in, uint32_t first_only, int32_t min_len,
                                      mat__cont_violation_list_t *violations);
