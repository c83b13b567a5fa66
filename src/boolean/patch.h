// Boolean operations that change a small part of a large contour, which came out of an earlier one.
#pragma once

#include "mat/cop.h"

using mat_cop_engine_t = int32_t(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                                 const mat__cop_setup_t *setup, bool splits_arcs);

// Lets the engine work on that part only. -1 when the operands are none for this; the engine's own failures otherwise.
// Throws when memory runs out.
int32_t mat_cop_patch(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                      const mat__cop_setup_t *setup, bool splits_arcs, mat_cop_engine_t *engine);
