#include "contour/later.h"

int32_t mat_cop_edge_position(const mat__cont_rec_t *, const mat__cont_rec_t *, int32_t *) {
    return MAT_COP_ERR_ARGUMENT;
}
