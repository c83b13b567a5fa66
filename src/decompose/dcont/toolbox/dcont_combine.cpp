// Boolean operations in double precision: of two handles, and of a list of operands.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "kernel/base/progress.h"

namespace {

// A list of shapes is folded from left to right into one running double-precision contour, which
// is converted to an integer contour at the end. When rounding makes a step inconsistent, the
// running contour is rounded to the grid and the step is tried once more. The variant for two
// handles works on a duplicate of the first.
constexpr const char *PROGRESS_TEXT = "@$@#mat_dcont@$@#GENERAL@$@#1577@$@#Dcont Contourize";
constexpr int32_t OPERANDS_PER_STEP = 20;

int32_t combine_with(mat__dcont_t &sum, const mat__cop_shape_t &operand) {
    mat__dcont_t second;
    TRY(mat_dcont_add_shape(operand, second));
    // The operand is built anew for each call, since the boolean splits its second contour in
    // place.
    return mat_dcont_boolean(sum, second, operand.op);
}

// Rounds the vertices to the grid, where the segment kernel is exact.
int32_t reload_rounded(mat__dcont_t &dcont, int32_t tol) {
    mat_cont_holder rounded;
    TRY(mat_dcont_to_cont(dcont, rounded, tol));
    mat__dcont_t reloaded;
    TRY(mat_dcont_add_cont(rounded, MAT_COP_OP_UNION, reloaded));
    // The swap comes last, so a failed conversion leaves the contour as it was.
    mat_dcont_swap(dcont, reloaded);
    return 0;
}

int32_t contourize(std::span<const mat__cop_shape_t> operands, int32_t tol, mat_cont_holder &cont) {
    // 50 operands give 3 steps and an interval of 16, so progress advances at 16, 32 and 48. The
    // interval is at least 1 for any non-empty list.
    const size_t steps = operands.size() / OPERANDS_PER_STEP + 1, interval = operands.size() / steps;
    mat_progress progress(PROGRESS_TEXT, MAT_DCONT_ERR_STOPPED);
    TRY(progress.open(static_cast<int64_t>(steps)));

    mat__dcont_t sum;
    TRY(mat_dcont_add_shape(operands[0], sum));
    for (size_t i = 1; i < operands.size(); ++i) {
        int32_t status = combine_with(sum, operands[i]);
        // At i == 1 the sum is still the first operand alone, and no retry is made.
        if (status == MAT_DCONT_ERR_INCONSISTENT && i > 1) {
            TRY(reload_rounded(sum, tol));
            status = combine_with(sum, operands[i]);
        }
        TRY(status == MAT_DCONT_ERR_INCONSISTENT ? MAT_DCONT_ERR_TOPOLOGY : status);
        if (i % interval == 0) TRY(progress.advance(1));
    }

    // The caller's contour is assigned only after conversion and progress have both succeeded.
    mat_cont_holder result;
    TRY(mat_dcont_to_cont(sum, result, tol));
    TRY(progress.close());
    cont = std::move(result);
    return 0;
}

}  // namespace

int32_t mat_dcont_boolean_dup(int32_t dcd1, int32_t dcd2, int32_t op, int32_t &dcd) {
    dcd = 0;
    TRY(mat_dcont_check_op(op));

    return with_records(dcd1, dcd2, [&](const mat__dcont_t &dcont1, mat__dcont_t &dcont2) {
        // With an empty first contour a union is a duplicate of the second; the other operations
        // succeed with dcd left at 0.
        if (dcont1.empty()) return op == MAT_COP_OP_UNION ? mat_dcont_dup(dcd2, dcd) : 0;

        mat_dcont_holder copy;
        TRY(mat_dcont_dup(dcd1, copy.dcd));
        TRY(with_record(copy.dcd, [&](mat__dcont_t &result) { return mat_dcont_boolean(result, dcont2, op); }));
        dcd = copy.release();
        return 0;
    });
}

int32_t mat_dcont_contourize(const mat__cop_shape_t *operands, int32_t num, mat_cont_holder &cont,
                             const mat__cop_setup_t *setup) {
    CHECK(IS_PTR(operands));
    CHECK(num > 0);

    const int32_t tol = setup ? setup->prec_a : DCONT_SMOOTH_TOL;
    return mat_no_throw(MAT_DCONT_ERR_MEMORY, [&] {
        return contourize({operands, static_cast<size_t>(num)}, tol, cont);
    });
}
