// Contours moved by a transformation, and compared.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_internal.h"
#include "kernel/base/holders.h"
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
    }
}

namespace {

// Mirroring turns every polygon around. Reversed, islands run clockwise again and holes counter-clockwise.
int32_t restore_directions(mat__cont_rec_t *cont) {
    return try_each_poly(cont, [](mat__cont_rec_t *poly, int32_t) {
        const bool was_island = is_island(poly);
        const int32_t status = mat__poly_change_dir(poly);
        poly->e.poly.flags.is_island = was_island;
        return status;
    });
}

}  // namespace

int32_t mat__cont_trans2(mat__cont_rec_t *cont, const mat__trans_t *trans, uint8_t variant) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    if (!IS_PTR(trans)) return 0;

    const int32_t nrec = rec_count(cont);
    for (int32_t i = 0; i < nrec; ++i)
        TRY(mat__cont_trans_edge(cont + i, trans, variant));
    if (trans->mirror) TRY(restore_directions(cont));
    TRY(mat_cont_recalc_limits(cont, nullptr, 0));
    return mat_cont_refill_hole_index(cont);
}

int32_t mat__cont_trans(mat__cont_rec_t *cont, const mat__trans_t *trans) {
    return mat__cont_trans2(cont, trans, 0);
}

// ---- Comparing ----

namespace {

bool is_near(int32_t a, int32_t b, int32_t tol) {
    return std::abs(int64_t{a} - b) <= tol;
}

bool is_near(const mat__limits_t &a, const mat__limits_t &b, int32_t tol) {
    return is_near(a.x_max, b.x_max, tol) && is_near(a.x_min, b.x_min, tol) && is_near(a.y_max, b.y_max, tol) &&
           is_near(a.y_min, b.y_min, tol);
}

// Whether two records of one type say the same.
bool are_equal(const mat__cont_rec_t &a, const mat__cont_rec_t &b, int32_t tol) {
    if (is_poly_rec(a)) return is_island(&a) == is_island(&b);
    if (a.flags.type == MAT_CONT_TYPE_LIM) return is_near(a.e.lim.limits, b.e.lim.limits, tol);
    if (!is_edge_rec(a)) return true;
    const mat__curve_t &arc1 = a.e.curve, &arc2 = b.e.curve;
    return within(start_of(a), start_of(b), tol) && within(end_of(a), end_of(b), tol) &&
           (is_seg(a) || (within(arc1.pc, arc2.pc, tol) && arc1.flags.cw == arc2.flags.cw));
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
        CHECK_AS(cont1[i].flags.type <= MAT_CONT_TYPE_DEL, "type != type");
        if (!are_equal(cont1[i], cont2[i], tol)) return 0;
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
    mat_cont_holder resized;
    uint8_t ok = 1;
    TRY(mat__cont_dup_fn(cont2, &resized, MAT_MODULE, __LINE__));
    if (tol != 0) TRY(mat__cont_enlarge(&resized, tol, &ok));
    if (!ok || !resized) return 0;

    const mat__shape_t shape1 = cont_shape(cont1), shape2 = cont_shape(resized);
    mat__dist_t dist = {};
    TRY(mat__dist(&shape1, &shape2, &dist, DIST_MODE_BOUNDED));
    *equal_p = dist.inclusion == (tol > 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_2_IN_1);
    return 0;
}
