// Contours moved by a transformation, and compared.
#define MAT_MODULE "mat/mat_cont"
#include <cstdlib>

#include "contour/cont/cont_internal.h"
#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "mat/cont_offset.h"
#include "mat/dist.h"
#include "mat/poly.h"
#include "mat/trans.h"

// ---- Moving ----

int32_t mat__cont_trans_edge(mat__cont_rec_t *edge, const mat__trans_t *trans, uint8_t variant) {
    CHECK(IS_PTR(edge));
    if (!IS_PTR(trans)) return 0;

    const auto move = variant ? mat__trans_356_local2world_p : mat__trans_local2world_p;
    switch (edge->flags.type) {
    case MAT_CONT_TYPE_HDR:
    case MAT_CONT_TYPE_POLY:
    case MAT_CONT_TYPE_DEL:
        return 0;
    case MAT_CONT_TYPE_LIM:
        mat__trans_limits_local2world(&edge->e.lim.limits, trans);
        return 0;
    case MAT_CONT_TYPE_CURVE:
        move(&edge->e.curve.pc, trans);
        if (trans->mirror) edge->e.curve.flags.cw ^= 1;
        [[fallthrough]];
    case MAT_CONT_TYPE_SEG:
        move(&edge->e.seg.ps, trans);
        move(&edge->e.seg.pe, trans);
        return 0;
    default:
        FAIL_CHECK("((edge)->flags.type) & 0");
        return 0;
    }
}

// Mirroring turns every polygon around. Reversed, islands run clockwise again and holes counter-clockwise.
static int32_t restore_directions(mat__cont_rec_t *cont) {
    int32_t status = 0;
    each_poly(cont, [&](mat__cont_rec_t *poly, int32_t) {
        const uint32_t is_island = poly->e.poly.flags.is_island;
        status = mat__poly_change_dir(poly);
        poly->e.poly.flags.is_island = is_island;
        return status == 0;
    });
    return status;
}

int32_t mat__cont_trans2(mat__cont_rec_t *cont, const mat__trans_t *trans, uint8_t variant) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    if (!IS_PTR(trans)) return 0;

    const int32_t nrec = rec_count(cont);
    for (int32_t i = 0; i < nrec; ++i)
        TRY(mat__cont_trans_edge(cont + i, trans, variant));
    if (trans->mirror) TRY(restore_directions(cont));
    TRY(mat_cont_recalc_limits(cont, nullptr, 0));
    TRY(mat_cont_refill_hole_index(cont));
    return 0;
}

int32_t mat__cont_trans(mat__cont_rec_t *cont, const mat__trans_t *trans) {
    return mat__cont_trans2(cont, trans, 0);
}

// ---- Comparing ----

namespace {

bool is_near(int32_t a, int32_t b, int32_t tol) {
    return std::llabs(int64_t{a} - b) <= tol;
}

bool is_near(const mat__limits_t &a, const mat__limits_t &b, int32_t tol) {
    return is_near(a.x_max, b.x_max, tol) && is_near(a.x_min, b.x_min, tol) && is_near(a.y_max, b.y_max, tol) &&
           is_near(a.y_min, b.y_min, tol);
}

// Whether two records of one type say the same.
int32_t compare_records(const mat__cont_rec_t &a, const mat__cont_rec_t &b, int32_t tol, bool &equal) {
    switch (a.flags.type) {
    case MAT_CONT_TYPE_HDR:
    case MAT_CONT_TYPE_DEL:
        equal = true;
        return 0;
    case MAT_CONT_TYPE_POLY:
        equal = a.e.poly.flags.is_island == b.e.poly.flags.is_island;
        return 0;
    case MAT_CONT_TYPE_LIM:
        equal = is_near(a.e.lim.limits, b.e.lim.limits, tol);
        return 0;
    case MAT_CONT_TYPE_SEG:
        equal = within(a.e.seg.ps, b.e.seg.ps, tol) && within(a.e.seg.pe, b.e.seg.pe, tol);
        return 0;
    case MAT_CONT_TYPE_CURVE:
        equal = within(a.e.curve.ps, b.e.curve.ps, tol) && within(a.e.curve.pe, b.e.curve.pe, tol) &&
                within(a.e.curve.pc, b.e.curve.pc, tol) && a.e.curve.flags.cw == b.e.curve.flags.cw;
        return 0;
    default:
        FAIL_CHECK("type != type");
        return 0;
    }
}

}  // namespace

int32_t mat__cont_compare(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t tol, uint8_t *equal_p) {
    CHECK(IS_PTR(cont1) && IS_CONT_OR_POLY(cont1));
    CHECK(IS_PTR(cont2) && IS_CONT_OR_POLY(cont2));
    CHECK(IS_PTR(equal_p));

    *equal_p = 0;
    const int32_t nrec = rec_count(cont1);
    if (rec_count(cont2) != nrec) return 0;
    for (int32_t i = 0; i < nrec; ++i) {
        if (cont1[i].flags.type != cont2[i].flags.type) return 0;
        bool equal = false;
        TRY(compare_records(cont1[i], cont2[i], tol, equal));
        if (!equal) return 0;
    }
    *equal_p = 1;
    return 0;
}

int32_t mat__cont_compare_tol(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t tol,
                              uint8_t *equal_p) {
    CHECK(IS_PTR(equal_p));

    *equal_p = 0;
    mat__limits_t limits1, limits2;
    TRY(mat__cont_get_cont_limits(cont1, &limits1));
    TRY(mat__cont_get_cont_limits(cont2, &limits2));
    if (!is_near(limits1, limits2, tol)) return 0;

    TRY(mat__cont_compare(cont1, cont2, 0, equal_p));
    if (*equal_p) return 0;
    uint8_t included = 0;
    TRY(mat__cont_check_inclusion(cont1, cont2, tol, &included));
    if (included) TRY(mat__cont_check_inclusion(cont2, cont1, tol, &included));
    *equal_p = included;
    return 0;
}

int32_t mat__cont_check_inclusion(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t tol,
                                  uint8_t *equal_p) {
    CHECK(IS_PTR(cont1) && IS_CONT_OR_POLY(cont1));
    CHECK(IS_PTR(cont2) && IS_CONT_OR_POLY(cont2));
    CHECK(IS_PTR(equal_p));

    *equal_p = 0;
    mat_cont_holder changed;
    uint8_t ok = 1;
    TRY(mat__cont_dup_fn(cont2, &changed, MAT_MODULE, __LINE__));
    if (tol != 0) TRY(mat__cont_enlarge(&changed, tol, &ok));
    if (!ok || !changed) return 0;

    const mat__shape_t shape1 = cont_shape(cont1), shape2 = cont_shape(changed);
    mat__dist_t dist = {};
    TRY(mat__dist(&shape1, &shape2, &dist, DIST_MODE_BOUNDED));
    *equal_p = dist.inclusion == (tol > 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_2_IN_1);
    return 0;
}

// ---- Checking ----

int32_t mat_cont_needs_curve_split(const mat__cont_rec_t *cont, uint8_t *need_to_be_split) {
    CHECK(IS_PTR(need_to_be_split));
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));

    *need_to_be_split = 0;
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        status = mat__poly_has_curves2split(poly, need_to_be_split);
        return status == 0 && !*need_to_be_split;
    });
    TRY(status);
    return 0;
}
