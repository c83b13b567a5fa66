// Contours enlarged and shrunk, islands and holes together.
//
// Each polygon is offset on its own, a hole as the island that would fill it; cont_reshape.h combines the results.
#define MAT_MODULE "mat/mat_cont"
#include "mat/cont_offset.h"

#include "contour/cont/cont_internal.h"
#include "kernel/base/shapes.h"
#include "mat/poly.h"
#include "mat/sip.h"
#include "mat/util.h"
#include "offset/cont/cont_reshape.h"
#include "offset/vec/vec_offset.h"

namespace {

constexpr double DEFAULT_CORNER_FACTOR = 1.0;
constexpr double MAX_REPAIR_SHIFT = 1;         // units by which a sound repair may move an outline, on average
constexpr int32_t MAX_OFFSET = INT32_MAX / 2;  // units, of a contour whose edges are thickened by twice as much
constexpr char PROGRESS_TEXT[] = "@$@#mat_cont@$@#GENERAL@$@#3969@$@#Enlarging...";

double corner_factor = DEFAULT_CORNER_FACTOR;
uint32_t changed_holes = 0;

struct enlargement_t {
    int32_t d_isl, d_hole;
    const mat__cont_enlarge_filter_t *filter = nullptr;
    mat_vec_corners_t corners = mat_vec_corners_t::LONG_MITRES;
    bool simplify = true;  // Only a bare polygon is ever offset without simplifying.
};

// ---- One polygon ----

int32_t resize_island(const mat__cont_rec_t *island, double dist, mat_vec_corners_t corners, bool simplify,
                      mat_cont_holder &result) {
    if (corners == mat_vec_corners_t::LONG_MITRES)
        return (simplify ? mat__vec_resize_island : mat__vec_resize_island_no_simplify)(island, dist, &result);
    return (simplify ? mat__vec_resize_island_eqd : mat__vec_resize_island_eqd_no_simplify)(island, dist, corner_factor,
                                                                                            &result);
}

// The distance by which the material grows at a polygon, after the filter has had its say.
int32_t mat_cont_enlarge_filter(mat__cont_rec_t *poly, const enlargement_t &how, double &growth) {
    const mat__cont_enlarge_filter_t *filter = how.filter;
    uint8_t passed = 1;
    int32_t enlarge_hole_by = 0;
    if (is_island(poly)) {
        if (filter && IS_PTR(filter->island_fn))
            TRY(filter->island_fn(poly, filter->island_ctx, &passed, &enlarge_hole_by));
        growth = how.d_isl;
        return 0;
    }
    if (filter && IS_PTR(filter->hole_fn))
        TRY(filter->hole_fn(poly, filter->hole_ctx, &passed, how.d_hole, &enlarge_hole_by));
    growth = passed ? static_cast<double>(how.d_hole) - enlarge_hole_by : 0;
    if (growth != 0) ++changed_holes;
    return 0;
}

// A trace as wide as twice the distance leaves a hairline, whose rounded sides may cross. The repair can then run round
// the pad behind the crossing the wrong way. A sound repair hardly changes the area; otherwise a union settles the
// crossings.
int32_t repair_region(mat_cont_holder &region) {
    TRY(mat__cont_link(region));
    mat_cont_holder original(region.cont);
    uint8_t is_fixed = 0;
    TRY(mat__sip_fix_simple(&region, nullptr, &is_fixed));
    if (!is_fixed) return 0;

    double before, after, outline;
    TRY(mat__cont_calc_area(original, &before));
    TRY(mat__cont_calc_area(region, &after));
    TRY(mat__cont_calc_circumference(original, &outline));
    if (std::fabs(after - before) <= MAX_REPAIR_SHIFT * outline) return 0;

    mat_operands operands;
    operands.add_borrowed(original);
    operands.add_borrowed(original);  // A single operand would only be copied.
    return operands.combine(region);
}

// The region that a polygon encloses after its offset; null when nothing is left.
int32_t offset_region(mat__cont_rec_t *poly, const enlargement_t &how, mat_cont_holder &region) {
    double growth;
    TRY(mat_cont_enlarge_filter(poly, how, growth));
    if (is_island(poly)) {
        TRY(resize_island(poly, growth, how.corners, true, region));
    } else {
        mat_cont_holder reversed;
        TRY(mat_cont_copy_as_island(poly, reversed));
        TRY(resize_island(reversed, -growth, how.corners, true, region));
    }
    return region ? repair_region(region) : 0;
}

// ---- A whole contour ----

int32_t enlarge_contour(mat__cont_rec_t *&cont, const enlargement_t &how, uint8_t &ok) {
    return mat_cont_reshape(cont, PROGRESS_TEXT, ok, [&](mat__cont_rec_t *poly, mat_cont_holder &region) {
        return offset_region(poly, how, region);
    });
}

int32_t enlarge_bare_poly(mat__cont_rec_t *&poly, const enlargement_t &how, uint8_t &ok) {
    if (how.d_isl == 0) return 0;
    mat_cont_holder result;
    TRY(resize_island(poly, how.d_isl, how.corners, how.simplify, result));
    return mat_cont_replace_bare_poly(poly, result, ok);
}

int32_t mat_cont_enlarge_core(mat__cont_rec_t **cont_p, const enlargement_t &how, uint8_t *ok_p) {
    TRY(mat_cont_check_reshape(cont_p, ok_p));

    if (how.d_isl == 0 && how.d_hole == 0 && !how.filter) {
        *ok_p = 1;
        return 0;
    }
    if (!IS_CONT(*cont_p)) return enlarge_bare_poly(*cont_p, how, *ok_p);
    return mat_no_throw(MAT_CONT_ERR_ARGUMENT, [&] { return enlarge_contour(*cont_p, how, *ok_p); });
}

mat_vec_corners_t corners_of(bool round) {
    return round ? mat_vec_corners_t::LONG_MITRES : mat_vec_corners_t::EQUIDISTANT;
}

// ---- Other ways to enlarge ----

int32_t offset_single_loop(mat__cont_rec_t *poly, int32_t d, mat_cont_holder &result) {
    return d > 0 ? mat__poly_enlarge(poly, d, &result) : mat__poly_shrink(poly, d, &result);
}

int32_t offset_each_poly(mat__cont_rec_t *cont, int32_t d, mat_cont_holder &result) {
    if (!IS_CONT(cont)) return offset_single_loop(cont, d, result);
    for (mat__cont_rec_t *poly : polys_of(cont)) {
        mat_cont_holder moved;
        TRY(offset_single_loop(poly, d, moved));
        if (!moved) continue;
        if (!result) TRY(mat__cont_create_fn(rec_count(cont), &result, MAT_MODULE, __LINE__));
        TRY(mat__cont_add_phys_poly(moved, &result));
    }
    return 0;
}

// The result is null when the boolean operation fails for another reason than lack of memory.
int32_t unite_with_thick_edges(const mat__cont_rec_t *cont, int32_t d_isl, int32_t d_hole, mat_cont_holder &result) {
    mat_cont_holder copy;
    TRY(mat__cont_dup_fn(cont, &copy, MAT_MODULE, __LINE__));
    mat_operands operands;
    operands.add_owned(std::move(copy));
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const int32_t d = is_island(poly) ? d_isl : d_hole;
        if (d == 0) return;
        for (const mat__cont_rec_t &edge : edges_of(poly))
            operands.add(stroke_of(edge, width_of_stroke(d)));
    });
    const int32_t status = operands.combine(result);
    return mat_is_out_of_memory(status) ? status : 0;
}

}  // namespace

int32_t mat__cont_enlarge(mat__cont_rec_t **cont_p, int32_t d, uint8_t *ok_p) {
    return mat_cont_enlarge_core(cont_p, {d, d}, ok_p);
}

int32_t mat__cont_enlarge_2(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole,
                            const mat__cont_enlarge_filter_t *filter, uint8_t round, uint8_t *ok_p) {
    return mat_cont_enlarge_core(cont_p, {d_isl, d_hole, IS_PTR(filter) ? filter : nullptr, corners_of(round)}, ok_p);
}

int32_t mat__cont_enlarge_no_simplify(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole, uint8_t round,
                                      uint8_t *ok_p) {
    return mat_cont_enlarge_core(
        cont_p, {.d_isl = d_isl, .d_hole = d_hole, .corners = corners_of(round), .simplify = false}, ok_p);
}

int32_t mat__cont_enlarge_with_corner_ctrl(mat__cont_rec_t **cont_p, int32_t d, int32_t corner_mode, uint8_t *ok_p) {
    const bool round = corner_mode != 1 && static_cast<uint8_t>(corner_mode) != 0;
    return mat_cont_enlarge_core(cont_p, {.d_isl = d, .d_hole = d, .corners = corners_of(round)}, ok_p);
}

int32_t mat__cont_enlarge_old(mat__cont_rec_t **cont_p, int32_t d, uint8_t *ok_p) {
    TRY(mat_cont_check_reshape(cont_p, ok_p));

    if (d == 0) return 0;
    mat_cont_holder result;
    TRY(mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return offset_each_poly(*cont_p, d, result); }));
    *ok_p = result != nullptr;
    if (result) replace_cont(*cont_p, result);
    return 0;
}

int32_t mat__cont_enlarge_by_expand_edges(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole, uint8_t *ok_p) {
    TRY(mat_cont_check_reshape(cont_p, ok_p));

    *ok_p = d_isl == 0 && d_hole == 0;
    if (*ok_p || d_isl < 0 || d_hole < 0) return 0;
    TRY(mat__cont_make_inh(cont_p));
    mat_cont_holder result;
    TRY(mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return unite_with_thick_edges(*cont_p, d_isl, d_hole, result); }));
    *ok_p = result != nullptr;
    if (result) replace_cont(*cont_p, result);
    return 0;
}

int32_t mat__cont_offset_poly(const mat__cont_rec_t *in, int32_t d, mat__cont_rec_t **out_p) {
    CHECK(IS_PTR(in) && IS_PTR(out_p));
    CHECK_AS(d >= -MAX_OFFSET && d <= MAX_OFFSET, "d >= -0x3fffffff && d <= 0x3fffffff");

    mat_cont_holder copy;
    TRY(mat__cont_dup_fn(in, &copy, MAT_MODULE, __LINE__));
    TRY(mat__util_thick_cont(&copy, 2 * d));
    *out_p = copy.release();
    return 0;
}

// ---- Settings and counters ----

int32_t mat__cont_setcorner_control(double factor) {
    CHECK(factor >= 0.0 && factor <= 2.0);

    corner_factor = factor;
    return 0;
}

int32_t mat__cont_setcorner_control_default(void) {
    corner_factor = DEFAULT_CORNER_FACTOR;
    return 0;
}

int32_t mat__cont_init_changed_holes_ctr(void) {
    changed_holes = 0;
    return 0;
}

int32_t mat__cont_num_of_changed_holes(uint32_t *n_p) {
    CHECK(IS_PTR(n_p));

    *n_p = changed_holes;
    return 0;
}
