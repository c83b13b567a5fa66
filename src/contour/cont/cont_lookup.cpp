// The polygon at a point, and polygons as contours of their own: the queries of an editor.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"

#include "contour/cont/cont_internal.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "kernel/base/shapes.h"
#include "mat/cont.h"
#include "mat/dist.h"
#include "mat/query.h"
#include "vez/midlevel.h"

// ---- Boxes of polygons ----

int32_t mat_cont_poly_box_relation(mat__cont_rec_t *f_p, mat__cont_rec_t *s_p, int32_t *rel) {
    CHECK(IS_PTR(f_p) && IS_PTR(s_p) && IS_PTR(rel));
    CHECK(IS_CHECKED_POLY(f_p));
    CHECK(IS_CHECKED_POLY(s_p));

    const mat__limits_t &f = box_of(f_p), &s = box_of(s_p);
    *rel = box_holds(s, f) ? 122 : box_holds(f, s) ? 123 : 124;
    return 0;
}

static bool has_inner_island(const mat__cont_rec_t *cont, const mat__cont_rec_t *poly) {
    const mat__limits_t &box = box_of(poly);
    bool found = false;
    each_poly(cont, [&](const mat__cont_rec_t *other, int32_t) {
        found = other != poly && other->e.poly.flags.is_island && box_holds(box, box_of(other));
        return !found;
    });
    return found;
}

// ---- The polygon at a point ----

// Where the box of a polygon reaches that comes closer to a point than tol.
static mat__limits_t reach_around(const mat__point_t &pt, int32_t tol) {
    return box_around(pt, std::max(tol, 0) + int64_t{2});  // distances are rounded
}

// In the polygon, on its edge, or closer to it than tol.
static int32_t is_at(mat__cont_rec_t *poly, const mat__point_t *pt, int32_t tol, bool *at) {
    *at = false;
    if (!boxes_meet(box_of(poly), reach_around(*pt, tol))) return 0;

    int32_t inside;
    TRY(mat__query_point_in_cont_poly(poly, pt, &inside));
    *at = inside;
    if (inside || tol <= 0) return 0;
    const mat__shape_t shape = cont_shape(poly);
    const mat__shape_t point = shape_of(*pt);
    mat__dist_t dist = {};
    TRY(mat__dist(&shape, &point, &dist, DIST_MODE_FULL));
    *at = std::abs(int64_t{dist.dist}) < tol;
    return 0;
}

static int32_t find_poly_at(bool holes_only, mat__cont_rec_t *cont_p, int32_t tol, const mat__point_t *pt_p,
                            mat__cont_rec_t **poly_p, int32_t *poly_ind_p, uint8_t *inner_isls_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(pt_p) && IS_PTR(poly_p) && IS_PTR(poly_ind_p) && IS_PTR(inner_isls_p));
    CHECK(IS_CONT(cont_p));

    *poly_p = nullptr;
    *poly_ind_p = -1;
    *inner_isls_p = 0;
    uint32_t kind;
    TRY(mat__cont_get_type(cont_p, &kind));
    int32_t closest = -1;
    const auto look_at = [&](int32_t i) {
        mat__cont_rec_t *poly = cont_p + i;
        if (holes_only && is_island(poly)) return 0;
        if (closest != -1 && !box_holds(box_of(cont_p + closest), box_of(poly))) return 0;
        bool at;
        TRY(is_at(poly, pt_p, tol, &at));
        if (at) closest = i;
        return 0;
    };
    if (kind == MAT_CONT_KIND_IND_ONE) {  // the index knows the few holes that can be there
        static mat_ind_list near;
        const mat__limits_t box = reach_around(*pt_p, tol);
        TRY(near.empty(10, 100));
        TRY(mat__cont_get_touching_rough(cont_p, &box, &near));
        for (int32_t n = 0; n < near.num; ++n) {
            CHECK(has_poly_at(cont_p, near.ind[n]));
            TRY(look_at(near.ind[n]));
        }
        TRY(look_at(2));
    } else {
        int32_t status = 0;
        each_poly(cont_p, [&](const mat__cont_rec_t *, int32_t i) { return (status = look_at(i)) == 0; });
        TRY(status);
    }
    if (closest == -1) return 0;
    *poly_p = cont_p + closest;
    *poly_ind_p = closest;
    *inner_isls_p = kind != MAT_CONT_KIND_IND_ONE && has_inner_island(cont_p, *poly_p);
    return 0;
}

int32_t mat__cont_get_hole(mat__cont_rec_t *cont, int32_t tol, const mat__point_t *pt, mat__cont_rec_t **poly_p,
                           int32_t *poly_ind, uint8_t *inner_isls) {
    return find_poly_at(true, cont, tol, pt, poly_p, poly_ind, inner_isls);
}

int32_t mat__cont_get_poly_tol(mat__cont_rec_t *cont, int32_t tol, const mat__point_t *pt, mat__cont_rec_t **poly_p,
                               int32_t *poly_ind, uint8_t *inner_isls) {
    return find_poly_at(false, cont, tol, pt, poly_p, poly_ind, inner_isls);
}

// ---- Polygons as contours ----

int32_t mat_cont_poly_to_cont(const mat__cont_rec_t *poly_p, uint8_t as_island, mat__cont_rec_t **cont) {
    CHECK(IS_PTR(poly_p) && IS_PTR(cont));
    CHECK(((poly_p+1)->flags.type) == 2);

    const int32_t n = poly_p->e.poly.nedge + 2;
    mat__cont_rec_t *made = nullptr;
    TRY(mat__cont_create_fn(n + 2, &made, MAT_MODULE, __LINE__));
    made->e.hdr.nrec = n + 2;
    made[1] = poly_p[1];
    std::copy_n(poly_p, n, made + 2);
    if (as_island) made[2].e.poly.flags.is_island = 1;
    *cont = made;
    return 0;
}

namespace {

// The islands of a contour under their boxes.
struct islands_t {
    const mat__cont_rec_t *cont;
    mat_cell_table table;
    mat_ind_list near;

    int32_t enter() {
        TRY(table.create(0));
        TRY(near.empty(10, 100));
        int32_t status = 0;
        each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
            if (poly->e.poly.flags.is_island) status = mat_cont_enter_poly(table.id, poly, at);
            return status == 0;
        });
        return status;
    }
    int32_t any_in(const mat__limits_t &box, bool *found) {
        const mat_cells_t cells = cells_of(box);
        TRY(vez__2d_find(table.id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &near));
        *found =
            std::any_of(near.ind, near.ind + near.num, [&](int32_t i) { return box_holds(box, box_of(cont + i)); });
        return 0;
    }
};

}  // namespace

int32_t mat__cont_poly_dup(mat__cont_rec_t *cont_p, int32_t *npoly_p, uint8_t *too_many_p, uint8_t *inner_isls_p,
                           mat__cont_rec_t **poly_array, uint8_t *isls_array, int32_t array_dim) {
    CHECK(IS_PTR(cont_p) && IS_PTR(npoly_p) && IS_PTR(poly_array) && IS_PTR(too_many_p) && IS_PTR(inner_isls_p) &&
          IS_PTR(isls_array));
    CHECK(IS_CONT_OR_POLY(cont_p) && array_dim > 0);

    *npoly_p = 0;
    *too_many_p = 0;
    *inner_isls_p = 0;
    islands_t islands = {cont_p, {}, {}};
    if (IS_CONT(cont_p)) TRY(islands.enter());
    int32_t made = 0, status = 0;
    const auto add = [&](const mat__cont_rec_t *poly) {
        const bool is_island = poly->e.poly.flags.is_island;
        bool inner = false;
        if (!is_island && IS_CONT(cont_p)) TRY(islands.any_in(box_of(poly), &inner));
        *inner_isls_p = inner;
        *too_many_p = !inner && made == array_dim;
        if (*inner_isls_p || *too_many_p) return 0;
        TRY(mat_cont_poly_to_cont(poly, 1, &poly_array[made]));
        isls_array[made++] = is_island;
        return 0;
    };
    each_poly(cont_p, [&](const mat__cont_rec_t *poly, int32_t) {
        status = add(poly);
        return status == 0 && !*inner_isls_p && !*too_many_p;
    });
    if (status || *inner_isls_p || *too_many_p) {
        while (made > 0) {
            mat__cont_free(poly_array[--made]);
            poly_array[made] = nullptr;
        }
    }
    TRY(status);
    *npoly_p = made;
    return 0;
}
