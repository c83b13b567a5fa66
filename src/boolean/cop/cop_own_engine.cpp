// The road of the own engine: it runs the same component as the default road.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_internal.h"

int32_t mat_cop_own_engine(mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                           const mat__cop_setup_t *setup) {
    if (count > 1) return mat_cop_quelm_do(cont_op, count, res_cont_p, setup);

    // The component joins two operands at least: a point has no area and changes nothing.
    mat__cop_shape_t pair[2] = {cont_op[0], {}};
    pair[1].shape.type = MAT_SHAPE_POINT;
    pair[1].op = MAT_COP_OP_UNION;
    return mat_cop_quelm_do(pair, 2, res_cont_p, setup);
}
