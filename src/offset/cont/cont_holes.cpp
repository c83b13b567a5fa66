// Gaps between shapes closed, and single holes moved, resized or removed.
#define MAT_MODULE "mat/mat_cont"
#include "mat/cont_offset.h"

#include "offset/cont/cont_reshape.h"
#include "offset/vec/vec_stretch.h"

namespace {

int32_t close_gaps(std::span<const mat__shape_t> shapes, int32_t d, mat_cont_holder &cont) {
    mat_operands operands;
    for (const mat__shape_t &shape : shapes)
        operands.add(shape);
    TRY(operands.combine(cont));
    uint8_t ok;
    TRY(mat__cont_enlarge_no_simplify(&cont, d, 0, 0, &ok));
    CHECK(ok);
    TRY(mat__cont_enlarge_no_simplify(&cont, -d, -d, 0, &ok));
    CHECK(ok);
    return mat__cont_make_inh(&cont);
}

struct hole_change_t {
    int32_t mode;
    mat__point_t offset;
    int32_t d;
};

// A copy of a contour without one of its holes.
int32_t copy_without(mat__cont_rec_t *cont, const mat__cont_rec_t *hole, mat_cont_holder &rest) {
    mat_vector<mat__cont_rec_t *> polys = polys_of(cont);
    const bool is_part_of_contour = std::erase(polys, hole) == 1;
    CHECK(is_part_of_contour && !is_island(hole));

    TRY(mat__cont_create_fn(rec_count(cont), &rest, MAT_MODULE, __LINE__));
    for (const mat__cont_rec_t *poly : polys)
        TRY(mat__cont_add_phys_poly(poly, &rest));
    return 0;
}

// The region that a hole takes after the change; null when there is none.
int32_t changed_region(const mat__cont_rec_t *hole, const hole_change_t &change, mat_cont_holder &region) {
    if (change.mode == MAT_CONT_HOLE_SHIFT) return 0;
    mat_cont_holder island;
    TRY(copy_as_island(hole, island));
    if (change.mode == MAT_CONT_HOLE_RESIZE) return mat__vec_resize_island(island, change.d * 0.5, &region);

    const mat__limits_t &box = box_of(hole);
    CHECK(fits_i32(to_dpoint({box.x_min, box.y_min}) + to_dpoint(change.offset)));
    CHECK(fits_i32(to_dpoint({box.x_max, box.y_max}) + to_dpoint(change.offset)));
    mat__trans_t move = {};
    move.offset = change.offset;
    TRY(mat__cont_trans(island, &move));
    region = std::move(island);
    return 0;
}

int32_t change_hole(mat__cont_rec_t *&cont, const mat__cont_rec_t *old_hole, const mat__cont_rec_t *hole,
                    const hole_change_t &change) {
    mat_cont_holder rest, region, result;
    TRY(copy_without(cont, old_hole, rest));
    TRY(changed_region(hole, change, region));
    // Subtracting nothing still merges the islands that lay in the hole with the material around them.
    if (!region) TRY(mat__cont_create_fn(2, &region, MAT_MODULE, __LINE__));
    mat_operands operands;
    operands.add_borrowed(rest);
    operands.add_borrowed(region, MAT_COP_OP_DIFF);
    TRY(operands.combine(result));
    replace_cont(cont, result);
    return 0;
}

}  // namespace

int32_t mat__cont_repare(const mat__shape_t *shapes, int32_t n, int32_t d, mat__cont_rec_t **result_p) {
    CHECK(IS_PTR(shapes) && n > 0);
    CHECK(d > INT32_MIN);
    CHECK(IS_PTR(result_p));

    mat_cont_holder result;
    TRY(mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return close_gaps({shapes, static_cast<size_t>(n)}, d, result); }));
    *result_p = result.release();
    return 0;
}

int32_t mat__cont_hole_op(mat__cont_rec_t **cont_p, const mat__cont_rec_t *hole_p, int32_t hole_ind, int32_t mode,
                          int32_t dx, int32_t dy, int32_t d, uint8_t *changed_p) {
    CHECK_AS(mode == MAT_CONT_HOLE_MOVE || mode == MAT_CONT_HOLE_RESIZE || mode == MAT_CONT_HOLE_SHIFT,
             "mode == 543 || mode == 544 || mode == 545");
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_PTR(hole_p) && IS_PTR(changed_p));
    CHECK(IS_CONT(*cont_p) && IS_CHECKED_POLY(hole_p));

    *changed_p = 0;
    if (mode == MAT_CONT_HOLE_MOVE && dx == 0 && dy == 0) return 0;
    if (mode == MAT_CONT_HOLE_RESIZE && d == 0) return 0;
    const bool is_indexed = IS_IND_INH(*cont_p);
    CHECK(!is_indexed || has_poly_at(*cont_p, hole_ind));
    const mat__cont_rec_t *old_hole = is_indexed ? *cont_p + hole_ind : hole_p;
    TRY(mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return change_hole(*cont_p, old_hole, hole_p, {mode, {dx, dy}, d}); }));
    *changed_p = 1;
    return 0;
}
