// Contours made thicker or thinner by drawing their edges with a round pen.
#define MAT_MODULE "mat/mat_util"
#include "mat/util.h"

#include "kernel/base/holders.h"
#include "kernel/base/shapes.h"
#include "mat/cont.h"

namespace {

// The contour, followed by its edges as strokes that are added (w above 0) or subtracted.
mat_operands thick_operands(const mat__cont_rec_t *cont, int32_t w) {
    const mat__width_t pen = width_of_stroke(std::abs(w / 2));
    mat_operands operands;
    operands.add_borrowed(cont);
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            operands.add(stroke_of(edge, pen), w > 0 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
    });
    return operands;
}

}  // namespace

int32_t mat__util_thick_cont(mat__cont_rec_t **cont_p, int32_t w) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p));

    if (w == 0 || rec_count(*cont_p) <= 2) return 0;
    mat_cont_holder result;
    TRY(mat_no_throw(MAT_UTIL_ERR_MEMORY, [&] { return thick_operands(*cont_p, w).combine(result); }));
    TRY(mat__cont_make_inh_by_nesting(&result));
    TRY(mat__cont_make_inh(&result));
    mat__cont_free(std::exchange(*cont_p, result.release()));
    return 0;
}
