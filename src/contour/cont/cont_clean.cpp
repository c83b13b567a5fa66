// Removes small holes and islands from contours.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/poly.h"

static int32_t is_small(const mat__cont_rec_t *poly, int32_t min_size, int32_t mode, bool *is_below) {
    const mat__limits_t &box = box_of(poly);
    const bool narrow = width_of(box) <= min_size;
    const bool low = height_of(box) <= min_size;
    double area = 0;
    *is_below = false;
    switch (mode) {
    case 0:
        *is_below = narrow || low;
        break;
    case 1:
        *is_below = narrow && low;
        break;
    case 2:
        TRY(mat__poly_calc_area(poly, &area));
        *is_below = std::fabs(area) < double(min_size) * min_size;
        break;
    default:
        break;
    }
    return 0;
}

int32_t mat__cont_clean_holes(mat__cont_rec_t **cont_p, int32_t min_size, int32_t mode) {
    CHECK(IS_PTR(cont_p));
    mat__cont_rec_t *cont = *cont_p;
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));
    if (!IS_CONT(cont) || cont->e.hdr.nrec == 2) return 0;

    const auto clean = [&](const mat__cont_rec_t *poly, int32_t at) {
        bool is_below = false;
        if (!is_island(poly)) TRY(is_small(poly, min_size, mode, &is_below));
        if (is_below) TRY(mat__cont_del_hole(cont, at));
        return 0;
    };
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) { return (status = clean(poly, at)) == 0; });
    TRY(status);
    // With islands behind the indexed one the deleted records stay until those go.
    const bool trailing = IS_IND_INH(cont) && cont[2].e.poly.next_isl != -1;
    if (cont->e.hdr.ndel > 0 && !trailing) TRY(mat_cont_compact_ind_inh(cont));
    return 0;
}

int32_t mat__cont_clean_islands_holes(mat__cont_rec_t **cont_p, int32_t min_size, int32_t mode) {
    CHECK(IS_PTR(cont_p));
    mat__cont_rec_t *cont = *cont_p;
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));

    bool any_small = false;
    if (!IS_CONT(cont) && mode == 2) return 0;
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        status = is_small(poly, min_size, mode, &any_small);
        return status == 0 && !any_small;
    });
    TRY(status);
    if (!any_small) return 0;

    mat_cont_holder made;
    TRY(mat__cont_create_fn(IS_CONT(cont) ? cont->e.hdr.nrec : 2, &made, MAT_MODULE, __LINE__));
    if (IS_CONT(cont)) {
        const auto keep = [&](const mat__cont_rec_t *poly) {
            bool is_below = false;
            TRY(is_small(poly, min_size, mode, &is_below));
            if (!is_below) TRY(mat__cont_add_phys_poly(poly, &made));
            return 0;
        };
        each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) { return (status = keep(poly)) == 0; });
        TRY(status);
    }
    *cont_p = made.release();
    TRY(mat__cont_free(cont));
    return 0;
}
