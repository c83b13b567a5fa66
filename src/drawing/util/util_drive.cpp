// Copies of a contour placed along a path and united.
#define MAT_MODULE "mat/mat_util"
#include "drawing/util/util_internal.h"
#include "mat/trans.h"

namespace {

constexpr double ARC_STEP = 100000;  // the step of mat__util_break_arc, which reads a value above 360 as a length

int32_t unite_at_ends(const mat__cont_rec_t *cont, const mat__seg_t &seg, mat_cont_holder &result) {
    mat_operands copies;
    for (const mat__point_t &place : {seg.ps, seg.pe}) {
        mat__trans_t shift = {};
        shift.offset = place;
        mat__shape_t copy = cont_shape(cont);
        TRY(mat__trans_shape(&copy, &shift));
        copies.add_owned(mat_cont_holder(copy.s.cont));
    }
    return copies.combine(result);
}

int32_t unite_along_arc(const mat__cont_rec_t *cont, const mat__curve_t &curve, mat_cont_holder &result) {
    double *coordinates;
    int32_t count;
    TRY(mat__util_break_arc(&curve, ARC_STEP, &coordinates, &count));
    mat_vector<mat__point_t> places;
    for (int32_t i = 0; i + 1 < count; i += 2)
        places.push_back(round_point({coordinates[i], coordinates[i + 1]}));
    CHECK_AS(!places.empty(), "npoints/2 > 0", MAT_UTIL_ERR_MEMORY);

    mat_operands pairs;
    for (size_t i = 1; i < places.size(); ++i) {
        mat_cont_holder pair;
        TRY(unite_at_ends(cont, {places[i - 1], places[i]}, pair));
        pairs.add_owned(std::move(pair));
    }
    return pairs.combine(result);
}

}  // namespace

int32_t mat__util_drive(const mat__cont_rec_t *cont, const mat__shape_t *trajectory, mat__cont_rec_t **ocont) {
    CHECK_AS(ocont != nullptr, "ocont != ((void *)0)");
    *ocont = nullptr;
    if (!cont || !trajectory) return 0;
    uint32_t kind;
    TRY(mat__cont_get_type(cont, &kind));
    if (kind == MAT_CONT_KIND_EMPTY) return mat__cont_dup_fn(cont, ocont, MAT_MODULE, __LINE__);
    CHECK_AS(trajectory->type == MAT_SHAPE_SEG || trajectory->type == MAT_SHAPE_CURVE, "trajectory->type & 0");

    mat_cont_holder result;
    TRY(mat_no_throw(MAT_UTIL_ERR_MEMORY, [&] {
        return trajectory->type == MAT_SHAPE_SEG ? unite_at_ends(cont, trajectory->s.seg, result)
                                                 : unite_along_arc(cont, trajectory->s.curve, result);
    }));
    *ocont = result.release();
    return 0;
}
