// Contours scaled by factors, stretched by distances, and moved to the origin.
#define MAT_MODULE "mat/mat_cont"
#include "mat/cont_offset.h"

#include "boolean/cop/cop_precision.h"
#include "contour/cont/cont_internal.h"
#include "contour/poly/poly_internal.h"
#include "offset/cont/cont_reshape.h"
#include "offset/vec/vec_stretch.h"

namespace {

constexpr double MIN_GROWTH = 5080;          // units, half a mil; a contour that would grow by less is only moved
constexpr double MIN_UNEQUAL_FACTOR = 0.94;  // Below it, unequal factors would distort arcs too much.
constexpr char PROGRESS_TEXT[] = "@$@#mat_cont@$@#GENERAL@$@#3716@$@#Stretch...";

// ---- Scaling ----

struct scaling_t {
    double sx, sy;
    mat__point_t centre;

    mat__dpoint_t image_of(const mat__point_t &p) const {
        const mat__dpoint_t away = between(centre, p);
        return {away.x * sx + centre.x, away.y * sy + centre.y};
    }
    int32_t apply(mat__cont_rec_t *poly) const { return mat_poly_scale(poly, sx, sy, centre.x, centre.y); }
};

int32_t move_centre(mat__cont_rec_t *cont, const scaling_t &scaling) {
    const mat__point_t centre = centre_of(box_of(cont));
    const mat__dpoint_t offset = scaling.image_of(centre) - to_dpoint(centre);
    CHECK(fits_i32(offset));

    mat__trans_t move = {};
    move.offset = trunc_point(offset);
    return mat__cont_trans(cont, &move);
}

int32_t scale_in_place(mat__cont_rec_t *cont, const scaling_t &scaling) {
    for (mat__cont_rec_t *poly : polys_of(cont))
        TRY(scaling.apply(poly));
    return mat_cont_recalc_limits(cont, nullptr, 0);
}

// A small hole is only moved and an arc stays circular, so a scaled hole may cross its island: it is subtracted anew.
int32_t mat_cont_scale_island(mat_island_polys_t polys, const scaling_t &scaling, mat_cont_holder &result) {
    return mat_cont_reshape_island(polys, result, [&](const mat__cont_rec_t *poly, mat_cont_holder &region) {
        TRY(mat__cont_dup_fn(poly, &region, MAT_MODULE, __LINE__));
        TRY(scaling.apply(region));
        return is_island(region) ? 0 : mat__poly_change_dir(region);
    });
}

int32_t mat_cont_scale_islands(mat__cont_rec_t *&cont, const scaling_t &scaling) {
    mat_cont_holder result;
    TRY(mat__cont_create_fn(rec_count(cont), &result, MAT_MODULE, __LINE__));
    const auto add_island = [&](mat_island_polys_t polys) {
        mat_cont_holder island;
        TRY(mat_cont_scale_island(polys, scaling, island));
        return island ? mat__cont_add_phys_cont(island, &result) : 0;
    };
    TRY(mat_cont_each_island(cont, add_island));
    replace_cont(cont, result);
    return 0;
}

int32_t scale(mat__cont_rec_t *&cont, const scaling_t &scaling) {
    const mat__limits_t box = box_of(cont);
    if (is_empty(box)) return 0;
    CHECK(fits_i32(scaling.image_of({box.x_min, box.y_min})));
    CHECK(fits_i32(scaling.image_of({box.x_max, box.y_max})));

    const double growth = std::max(std::fabs(scaling.sx - 1) * static_cast<double>(width_of(box)),
                                   std::fabs(scaling.sy - 1) * static_cast<double>(height_of(box)));
    TRY(mat_cont_unshare(cont));
    if (growth < MIN_GROWTH) return move_centre(cont, scaling);
    if (!IS_CONT(cont)) return scaling.apply(cont);

    CHECK_AS(
        same(scaling.sx, scaling.sy) || std::min(std::fabs(scaling.sx), std::fabs(scaling.sy)) >= MIN_UNEQUAL_FACTOR,
        "go_on");
    uint32_t kind;
    TRY(mat__cont_get_type(cont, &kind));
    return kind == MAT_CONT_KIND_ISLANDS ? scale_in_place(cont, scaling) : mat_cont_scale_islands(cont, scaling);
}

// ---- Stretching ----

struct interval_t {
    int32_t min, max;
};

// How far a part reaches from the middle of the whole towards its end, from 0 to 1, on the side where it reaches
// farther.
double share_of_reach(const interval_t &part, const interval_t &whole) {
    const double middle = mid_i32(whole.min, whole.max);
    const double below = middle - part.min, above = part.max - middle;
    const double half = below >= above ? middle - whole.min : whole.max - middle;
    return half > 0 ? std::max(below, above) / half : 0;
}

// Each polygon takes the share of the amount that makes the same affine map for all of them.
int32_t stretch_region(const mat__cont_rec_t *poly, const mat__limits_t &whole, const mat__dpoint_t &amount,
                       mat_cont_holder &region) {
    const mat__limits_t &box = box_of(poly);
    const mat__dpoint_t share = {amount.x * share_of_reach({box.x_min, box.x_max}, {whole.x_min, whole.x_max}),
                                 amount.y * share_of_reach({box.y_min, box.y_max}, {whole.y_min, whole.y_max})};
    mat_cont_holder island;
    TRY(mat_cont_copy_as_island(poly, island));
    return mat_vec_stretch_island(island, share, centre_of(whole), region);
}

int32_t mat_cont_stretch_core(mat__cont_rec_t *&cont, const mat__dpoint_t &amount, uint8_t &ok) {
    if (IS_CONT(cont)) {
        return mat_cont_reshape(cont, PROGRESS_TEXT, ok, [&](const mat__cont_rec_t *poly, mat_cont_holder &region) {
            return stretch_region(poly, box_of(cont), amount, region);
        });
    }
    mat_cont_holder result;
    TRY(mat_vec_stretch_island_centre(cont, amount, result));
    return mat_cont_replace_bare_poly(cont, result, ok);
}

}  // namespace

int32_t mat__cont_scale(mat__cont_rec_t **cont_p, double sx, double sy, int32_t cx, int32_t cy) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p));

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return scale(*cont_p, {sx, sy, {cx, cy}}); });
}

int32_t mat__cont_stretch(mat__cont_rec_t **cont_p, int32_t dx, int32_t dy, uint8_t *ok_p) {
    TRY(mat_cont_check_reshape(cont_p, ok_p));

    if (dx == 0 && dy == 0) return 0;
    const mat_cop_ultra_hi_prec precision;
    return mat_no_throw(MAT_CONT_ERR_ARGUMENT, [&] {
        return mat_cont_stretch_core(*cont_p, to_dpoint({dx, dy}), *ok_p);
    });
}

int32_t mat__cont_shift_to_0(const mat__cont_rec_t *cont, mat__trans_t *trans_p, mat__cont_rec_t **shifted_cont) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(trans_p) && IS_PTR(shifted_cont));

    mat_cont_holder copy;
    TRY(mat__cont_dup_fn(cont, &copy, MAT_MODULE, __LINE__));
    const mat__limits_t box = box_of(cont);
    CHECK(box.x_min > INT32_MIN && box.y_min > INT32_MIN);
    CHECK(width_of(box) <= INT32_MAX && height_of(box) <= INT32_MAX);
    mat__trans_t move = {};
    move.offset = {-box.x_min, -box.y_min};
    TRY(mat__cont_trans(copy, &move));
    *trans_p = move;
    *shifted_cont = copy.release();
    return 0;
}

int32_t mat__cont_symmetry_axis(const mat__cont_rec_t *cont, double *axis, double *axis_with_holes) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    CHECK(IS_PTR(axis));

    *axis = MAT_CONT_NO_AXIS;
    if (IS_PTR(axis_with_holes)) *axis_with_holes = MAT_CONT_NO_AXIS;
    return 0;
}
