// Sampled outlines inside the library.
#pragma once

#include "contour/cont/cont_prepared.h"
#include "kernel/base/holders.h"
#include "mat/fitcont.h"
#include "mat/fitcontsp.h"

struct mat_samples_holder : mat__fitcontsp_outline_t, mat_no_copy {
    mat_samples_holder() : mat__fitcontsp_outline_t{-1, 0, -1, nullptr, {}, {}} {}
    ~mat_samples_holder() {
        if (pts) mat__fitcontsp_free_outline(nullptr, this);
    }
};

inline mat__point_t point_of(const mat__fitcontsp_pt_t &p) {
    return {p.x, p.y};
}

// The vector from b to a.
inline mat__fitcontsp_pt_t operator-(const mat__fitcontsp_pt_t &a, const mat__fitcontsp_pt_t &b) {
    return {sat_i32(int64_t{a.x} - b.x), sat_i32(int64_t{a.y} - b.y), -1};
}

inline mat__limits_t moved_box(const mat__limits_t &box, const mat__fitcontsp_pt_t &by) {
    return moved_box(box, by.x, by.y);
}

// A rolling contour is shrunk by so many units, so that samples on its boundary do not count as inside.
inline int32_t mat_roll_depth(int32_t step) {
    return step / 100;
}

// A copy of a contour, turned clockwise about the origin and then moved.
int32_t mat_moved_copy(const mat__cont_rec_t *cont, int32_t quarters, mat__point_t by, mat_cont_holder &copy);

// A copy of the first polygon of a contour that is offset by d with a round pen.
int32_t mat_offset_first_poly(const mat__cont_rec_t *cont, int32_t d, mat__cont_rec_t **poly_p);

// mat__fitcont_combine_two_contours without a limit on the places. When every roll gets stuck, it fails, but `places`
// has those that were found before.
int32_t mat_fitcont_places(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, double both_areas, int32_t step,
                           int32_t depth, mat_vector<mat__fitcont_place_t> &places);

// mat__fitcontsp_find_overlap for a region that is asked many times. The search ends at `max_count` samples. Throws
// when there is no memory.
int32_t mat_fitcontsp_overlap(const mat__fitcontsp_pt_t &disp, mat_region &moving,
                              const mat__fitcontsp_outline_t &samples, const mat__limits_t &fixed_box,
                              int32_t max_count, mat__fitcontsp_outline_t &result);
