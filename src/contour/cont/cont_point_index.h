// Many points against one polygon: its edges are sorted into horizontal bands after the first few queries, and each
// point looks at the edges of its own band only.
#pragma once

#include "kernel/base/memory.h"

struct mat_poly_bands {
    explicit mat_poly_bands(const mat__cont_rec_t *of) : poly(of) {}
    const mat__cont_rec_t *poly;

    // The answer of mat__query_point_in_cont_poly. Throws when memory runs out.
    int32_t holds(const mat__point_t &point, int32_t *inside);

private:
    int32_t asked = 0;
    int64_t height = 0;                 // of a band; 0 while there are none
    mat_vector<mat__cont_rec_t> bands;  // one after the other, each as a polygon of its own
    mat_vector<int32_t> starts;

    void sort_edges();
};
