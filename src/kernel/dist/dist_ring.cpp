// A stroked full circle as a contour: an island and its hole, one arc each. The points are written for each ring.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/dist/dist.h"

int32_t mat_dist_ring_template_init(mat__cont_rec_t *cont) {
    CHECK(IS_PTR(cont));

    constexpr uint32_t TYPES[] = {MAT_CONT_TYPE_HDR,   MAT_CONT_TYPE_LIM,  MAT_CONT_TYPE_POLY, MAT_CONT_TYPE_LIM,
                                  MAT_CONT_TYPE_CURVE, MAT_CONT_TYPE_POLY, MAT_CONT_TYPE_LIM,  MAT_CONT_TYPE_CURVE};
    for (int32_t i = 0; i < 8; ++i) {
        cont[i] = {};
        cont[i].flags.type = TYPES[i];
    }
    cont[0].e.hdr.nrec = 8;
    cont[0].e.hdr.h_ind_id = -1;
    cont[0].e.hdr.flags.is_inh = 1;
    for (const int32_t poly : {2, 5}) {
        cont[poly].e.poly.nedge = 1;
        cont[poly].e.poly.flags.is_island = poly == 2;
        cont[poly].e.poly.flags.is_checked = 1;
    }
    return 0;
}
