// The entry of all fills, and the default method, which hands the contour to Quelm.
#define MAT_MODULE "mat/mat_fill"
#include "boolean/cop/cop_internal.h"
#include "fill/fill/fill_internal.h"

static mat__qfill_setup_t quelm_setup_of(const mat__fill_setup_t &setup) {
    mat__qfill_setup_t qsetup = {};
    qsetup.use_2d_index = setup.use_2d_index;
    std::ranges::copy(setup.index_2d_params, qsetup.index_2d_params);
    qsetup.quelm_flag1 = setup.quelm_flag1;
    qsetup.print = setup.print;
    qsetup.quelm_flag2 = setup.quelm_flag2;
    qsetup.overlap = setup.overlap;
    qsetup.accuracy = setup.accuracy;
    qsetup.round = {setup.round.min, setup.round.max};
    qsetup.square = {setup.square.min, setup.square.max};
    qsetup.resolution = setup.resolution;
    qsetup.allow_arcs = setup.allow_arcs;
    return qsetup;
}

int32_t mat_fill_quelm(const mat__cont_rec_t *contour, mat__fill_lines_t &fill_lines, const mat__fill_setup_t &setup) {
    mat__qcont_rec_t *qcont = nullptr;
    TRY(mat_util_cont_to_qcont(contour, &qcont));
    const mat__qfill_setup_t qsetup = quelm_setup_of(setup);
    mat__qshape_list_t result = {};
    vez__log_enable(0);
    const int32_t status = quelm__mat_fill_contour(qcont, &result, &qsetup);
    vez__log_enable(1);
    FREE_ARRAY(qcont);
    TRY(status);

    const mat_array<mat__qshape_t> qshapes(result.shapes);
    fill_lines.num = fill_lines.num_arcs = 0;
    for (int32_t i = 0; i < result.num; ++i) {
        mat__shape_t stroke;
        TRY(mat_util_qshape_to_shape(&qshapes[i], &stroke));
        TRY(mat_fill_add_shape(stroke, fill_lines));
    }
    return 0;
}

int32_t mat__fill_contour(const mat__cont_rec_t *contour, mat__fill_lines_t *fill_lines,
                          const mat__fill_setup_t *setup) {
    CHECK(IS_PTR(contour) && IS_PTR(fill_lines));

    mat__fill_setup_t defaults;
    if (!setup) {
        TRY(mat__fill_default_setup(&defaults, 0));
        setup = &defaults;
    }
    switch (setup->method) {
    case MAT_FILL_METHOD_QUELM:
        TRY(mat_fill_quelm(contour, *fill_lines, *setup));
        break;
    case MAT_FILL_METHOD_OWN:
        TRY(mat_fill_own(contour, *fill_lines, *setup));
        break;
    case MAT_FILL_METHOD_ONION:
        TRY(mat__fill_onion(contour, fill_lines, setup));
        break;
    }
    return 0;
}
