// Removes small holes and islands from contours.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_order.h"
#include "contour/cont/cont_point_index.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/poly.h"
#include "vez/midlevel.h"

int32_t mat_cont_is_small(const mat__cont_rec_t *poly, int64_t size, int64_t mode, bool or_equal, bool *small) {
    const mat__limits_t &box = box_of(poly);
    const bool narrow = width_of(box) <= size;
    const bool low = height_of(box) <= size;
    *small = (mode == 0 && (narrow || low)) || (mode == 1 && narrow && low);
    if (mode != 2) return 0;
    double area = 0;
    TRY(mat__poly_calc_area(poly, &area));
    const double limit = static_cast<double>(size) * static_cast<double>(size);
    *small = std::fabs(area) < limit || (or_equal && std::fabs(area) == limit);
    return 0;
}

// ---- Holes ----

namespace {

// The small holes of a contour, under their boxes.
struct small_holes_t {
    mat_vector<int32_t> at;  // record indices, ascending
    mat_vector<mat_poly_bands> outlines;
    mat_cell_table table;
    mat_ind_list near;

    int32_t find(const mat__cont_rec_t *cont, int32_t min_size, int32_t mode);
    int32_t hold(const mat__cont_rec_t *island, bool *held);
    bool include(int32_t i) const { return std::binary_search(at.begin(), at.end(), i); }
};

int32_t small_holes_t::find(const mat__cont_rec_t *cont, int32_t min_size, int32_t mode) {
    TRY(table.create(0));
    TRY(near.empty(10, 100));
    int32_t status = 0;
    const auto look_at = [&](const mat__cont_rec_t *poly, int32_t i) {
        bool is_small = false;
        if (!is_island(poly)) TRY(mat_cont_is_small(poly, min_size, mode, false, &is_small));
        if (!is_small) return 0;
        TRY(mat_cont_enter_poly(table.id, poly, static_cast<int32_t>(at.size())));
        at.push_back(i);
        outlines.emplace_back(poly);
        return 0;
    };
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t i) { return (status = look_at(poly, i)) == 0; });
    return status;
}

int32_t small_holes_t::hold(const mat__cont_rec_t *island, bool *held) {
    const mat_cells_t cells = cells_of(box_of(island));
    *held = false;
    TRY(vez__2d_find(table.id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &near));
    for (int32_t i = 0; i < near.num && !*held; ++i) {
        TRY(outlines[near.ind[i]].holds_poly(island, held));
    }
    return 0;
}

// A hole goes with all that lies in it: the islands there, and their holes.
int32_t clean_holes(mat__cont_rec_t *cont, int32_t min_size, int32_t mode) {
    small_holes_t small;
    TRY(small.find(cont, min_size, mode));
    mat_vector<int32_t> gone;
    bool with_island = false;
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t i) {
        if (is_island(poly)) status = small.hold(poly, &with_island);
        if (with_island || small.include(i)) gone.push_back(i);
        return status == 0;
    });
    TRY(status);
    for (size_t i = gone.size(); i-- > 0;)  // an island after its holes, so that the others stay in order
        TRY(mat__cont_del_hole(cont, gone[i]));
    // With islands behind the indexed one the deleted records stay until those go.
    const bool trailing = IS_IND_INH(cont) && cont[2].e.poly.next_isl != -1;
    if (cont->e.hdr.ndel > 0 && !trailing) TRY(mat_cont_compact_ind_inh(cont));
    return 0;
}

}  // namespace

int32_t mat__cont_clean_holes(mat__cont_rec_t **cont_p, int32_t min_size, int32_t mode) {
    CHECK(IS_PTR(cont_p));
    mat__cont_rec_t *cont = *cont_p;
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));
    if (!IS_CONT(cont) || cont->e.hdr.nrec == 2) return 0;

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return clean_holes(cont, min_size, mode); });
}

// ---- Polygons of both kinds, one by one ----

int32_t mat__cont_clean_islands_holes(mat__cont_rec_t **cont_p, int32_t min_size, int32_t mode) {
    CHECK(IS_PTR(cont_p));
    mat__cont_rec_t *cont = *cont_p;
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));

    bool any_small = false;
    if (!IS_CONT(cont) && mode == 2) return 0;
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        status = mat_cont_is_small(poly, min_size, mode, false, &any_small);
        return status == 0 && !any_small;
    });
    TRY(status);
    if (!any_small) return 0;

    mat_cont_holder made;
    TRY(mat__cont_create_fn(IS_CONT(cont) ? cont->e.hdr.nrec : 2, &made, MAT_MODULE, __LINE__));
    if (IS_CONT(cont)) {
        const auto keep = [&](const mat__cont_rec_t *poly) {
            bool is_below = false;
            TRY(mat_cont_is_small(poly, min_size, mode, false, &is_below));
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
