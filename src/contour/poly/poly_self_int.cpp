// The points where a polygon crosses itself.
#define MAT_MODULE "mat/mat_poly"
#include "contour/dipoly.h"
#include "kernel/base/holders.h"

int32_t mat__poly_si(mat__cont_rec_t *poly, uint8_t first_only, mat__point_t **points, int32_t *numpt) {
    CHECK(IS_PTR(poly));
    CHECK(IS_PTR(numpt));
    CHECK(IS_CHECKED_POLY(poly));

    static mat_ip_holder kept;
    mat__ip_t *ip;
    TRY(kept.ready(2, &ip));
    TRY(mat_dipoly_crossings_of(poly, first_only, *ip));
    if (IS_PTR(points)) {
        *points = nullptr;
        if (ip->num > 0) {
            mat__point_t *copy = NEW_ARRAY(mat__point_t, ip->num);
            CHECK_ALLOC(IS_PTR(copy));
            std::copy_n(ip->pt, ip->num, copy);
            *points = copy;
        }
    }
    *numpt = ip->num;
    return 0;
}
