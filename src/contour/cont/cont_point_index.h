// Many points against one polygon: its edges are sorted into horizontal bands after the first few queries, and each
// point looks at the edges of its own band only.
#pragma once

#include "kernel/base/memory.h"

// Units by which the box of a polygon may reach beyond that of one that holds it: both are rounded.
constexpr int32_t MAT_BOX_SLACK = 100;

struct mat_poly_bands_t {
    explicit mat_poly_bands_t(const mat__cont_rec_t *of) : poly(of) {}
    const mat__cont_rec_t *poly;

    // The answer of mat__query_point_in_cont_poly. Throws when memory runs out.
    int32_t holds(const mat__point_t &point, int32_t *inside);

    // Whether another polygon of the same contour lies in this one. Both may touch but don't cross. So its vertices and
    // the middles of its edges lie inside, but for a few that rounding has put outside; or they lie outside, but for a
    // few at which both touch. The majority of some that are spread over its outline decides.
    int32_t holds_poly(const mat__cont_rec_t *other, bool &is_held);

private:
    int32_t asked = 0;
    int64_t height = 0;                 // of a band; 0 while there are none
    mat_vector<mat__cont_rec_t> bands;  // one after the other, each as a polygon of its own
    mat_vector<int32_t> starts;

    void sort_edges();
};
