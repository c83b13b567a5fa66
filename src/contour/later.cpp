#include "contour/later.h"

int32_t mat_vec_resize_engine(mat__cont_rec_t *, double, uint8_t, mat__cont_rec_t **) {
    return MAT_VEC_ERR_ARGUMENT;
}

int32_t mat_vec_resize_nosimp_engine(mat__cont_rec_t *, double, uint8_t, mat__cont_rec_t **) {
    return MAT_VEC_ERR_ARGUMENT;
}

int32_t mat_cont_enlarge(mat__cont_rec_t **, int32_t, uint8_t *) {
    return MAT_CONT_ERR_ARGUMENT;
}

int32_t mat_cop_edge_position(const mat__cont_rec_t *, const mat__cont_rec_t *, int32_t *) {
    return MAT_COP_ERR_ARGUMENT;
}
