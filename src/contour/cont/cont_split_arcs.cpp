// The arcs of a whole contour that sweep more than half a turn are split.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_internal.h"
#include "contour/poly/poly_internal.h"
#include "kernel/base/holders.h"
#include "mat/cont.h"

int32_t mat_cont_split_wide_arcs(mat__cont_rec_t **cont_p, mat_top_ties ties, uint8_t *split_p) {
    *split_p = 0;
    uint8_t need = 0;
    TRY(mat_cont_needs_curve_split(*cont_p, &need));
    if (!need) return 0;

    // Memory for all pieces at once, beyond the capacity that the contour records: a large contour would move many
    // times.
    const int64_t nrec = rec_count(*cont_p);
    int64_t more = 0;
    each_poly(*cont_p, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            more += is_arc(edge) && !mat_poly_is_plainly_narrow(edge.e.curve);
    });
    mat_cont_holder whole;
    TRY(mat__cont_create_fn(sat_i32(nrec + 100 + more + more / 8), &whole, MAT_MODULE, __LINE__));
    whole->e.hdr.nalloc = sat_i32(nrec + 100);
    int32_t status = 0;
    each_poly(*cont_p, [&](const mat__cont_rec_t *poly, int32_t) {
        mat_cont_holder split;
        uint8_t fixed = 0;
        status = mat__poly_has_curves2split(poly, &fixed);
        if (status == 0 && fixed) status = mat_poly_split_wide_arcs(poly, ties, &split);
        if (status == 0) status = mat__cont_add_phys_poly(fixed ? split.cont : poly, &whole);
        return status == 0;
    });
    TRY(status);
    mat__cont_free(*cont_p);
    *cont_p = whole.release();
    *split_p = 1;
    return 0;
}

int32_t mat__cont_split_curve(mat__cont_rec_t **cont_p, uint8_t *split_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p) && IS_PTR(split_p));

    return mat_cont_split_wide_arcs(cont_p, mat_top_ties::BREAK, split_p);
}
