// The road through Quelm: operands into exchange records, the call, the result back into a contour.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_internal.h"
#include "boolean/far_polys.h"
#include "boolean/known.h"
#include "boolean/patch.h"
#include "kernel/base/check.h"
#include "kernel/base/memory.h"

static int32_t run_quelm(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                         const mat__cop_setup_t *setup) {
    *res_cont_p = nullptr;
    mat__qcop_setup_t qsetup;
    mat_cop_quelm_setup(setup, &qsetup);
    mat__qop_t *qops = nullptr;
    TRY(mat_cop_quelm_ops(cont_op, count, &qops));

    mat__qcont_rec_t *qresult = nullptr;
    vez__log_enable(0);
    int32_t status = quelm__mat_dcop_do(qops, count, &qresult, &qsetup);
    vez__log_enable(1);
    mat_cop_quelm_code(&status);
    for (int32_t i = 0; i < count; ++i) {  // it may be an operand's own array
        mat__qshape_t &shape = qops[i].shape;
        if (shape.type == MAT_SHAPE_CONT && shape.s.cont == qresult) shape.s.cont = nullptr;
    }
    if (!status) status = mat_util_take_qcont(&qresult, res_cont_p);
    mat_cop_quelm_free(qops, count, qresult);
    TRY(status);
    return 0;
}

static int32_t run_and_split(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                             const mat__cop_setup_t *setup, bool splits_arcs) {
    mat_cont_holder result;
    TRY(run_quelm(cont_op, count, &result, setup));
    uint8_t was_split;
    if (splits_arcs) TRY(mat__cont_split_curve(&result, &was_split));
    *res_cont_p = result.release();
    return 0;
}

// Without the polygons of the first operand that nothing comes near. -1 when that isn't worth it.
static int32_t run_without_far(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                               const mat__cop_setup_t *setup, bool splits_arcs) {
    mat_far_polys far;
    if (!mat_cop_find_far(cont_op, count, setup, far)) return -1;
    mat_vector<mat__cop_shape_t> ops(cont_op, cont_op + count);
    ops[0].shape.s.cont = far.rest;
    mat_cont_holder result;
    const int32_t status = run_and_split(ops.data(), count, &result, setup, splits_arcs);
    if (status == 21998) return -1;  // not for want of memory: all together may do better
    TRY(status);
    if (!mat_cop_add_far(cont_op[0].shape.s.cont, far, result)) return -1;
    *res_cont_p = result.release();
    return 0;
}

int32_t mat_cop_quelm_do(mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                         const mat__cop_setup_t *setup, bool *is_split) {
    *res_cont_p = nullptr;
    const bool splits_arcs = is_split != nullptr;
    mat_cont_holder result;
    bool is_patched = true;
    int32_t status = mat_at_door(21002, [&] {
        const int32_t patched = mat_cop_patch(cont_op, count, &result, setup, splits_arcs, run_and_split);
        if (patched != -1) return patched;
        is_patched = false;
        return run_without_far(cont_op, count, &result, setup, splits_arcs);
    });
    if (status == -1) status = run_and_split(cont_op, count, &result, setup, splits_arcs);
    TRY(status);
    if (!is_patched) mat_known_loan().add(result, setup->prec_b, splits_arcs);
    if (splits_arcs) *is_split = true;
    *res_cont_p = result.release();
    return 0;
}

// Quelm numbers its failures in ranges of its own.
void mat_cop_quelm_code(int32_t *status) {
    if (*status >= 15001) {
        *status = 21998;
    } else if (*status >= 11001 && *status <= 13000) {
        *status = 21999;
    }
}

int32_t mat_cop_quelm_setup(const mat__cop_setup_t *setup, mat__qcop_setup_t *qsetup) {
    *qsetup = {};
    qsetup->first_op = setup->first_op;
    qsetup->last_op = setup->last_op;
    qsetup->cb_interval = setup->cb_interval;
    qsetup->cb = reinterpret_cast<uint64_t>(setup->cb);
    qsetup->use_index = setup->use_index;
    for (int i = 0; i < 4; ++i)
        qsetup->index_params[i] = setup->index_params[i];
    qsetup->log_index = setup->log_index;
    qsetup->dump_on_error = setup->dump_on_error;
    qsetup->prec_a = setup->prec_a;
    qsetup->prec_b = setup->prec_b;
    switch (setup->method) {
    case MAT_COP_METHOD_MAT_COP:
        qsetup->method = 0;
        break;
    case MAT_COP_METHOD_BLAZE:
        qsetup->method = 3;
        break;
    default:
        qsetup->method = 1;
    }
    return 0;
}

int32_t mat_cop_quelm_ops(const mat__cop_shape_t *cont_op, int32_t count, mat__qop_t **qops_p) {
    *qops_p = nullptr;
    mat__qop_t *f = NEW_ARRAY(mat__qop_t, count);
    CHECK(IS_PTR(f), 21002);
    for (int32_t i = 0; i < count; ++i) {
        const int16_t op = cont_op[i].op;
        if (op < MAT_COP_OP_UNION || op > MAT_COP_OP_DIFF) {
            mat_cop_quelm_free(f, i, nullptr);
            CHECK_AS(false, "m[i].op != m[i].op", 21001);
        }
        f[i].op = static_cast<uint16_t>(op);
        if (const int32_t status = mat_util_shape_to_qshape(&cont_op[i].shape, &f[i].shape)) {
            mat_cop_quelm_free(f, i, nullptr);
            TRY(status);
        }
    }
    *qops_p = f;
    return 0;
}

void mat_cop_quelm_free(mat__qop_t *qops, int32_t count, mat__qcont_rec_t *qresult) {
    for (int32_t i = 0; i < count; ++i) {
        mat__qshape_t &shape = qops[i].shape;
        if (shape.type == MAT_SHAPE_CONT) {
            if (shape.s.cont != qresult) FREE_ARRAY(shape.s.cont);
            shape.s.cont = nullptr;
        } else if (shape.type == MAT_SHAPE_POLY) {
            FREE_ARRAY(shape.s.poly.p);
            shape.s.poly.p = nullptr;
        }
    }
    FREE_ARRAY(qresult);
    FREE_ARRAY(qops);
}
