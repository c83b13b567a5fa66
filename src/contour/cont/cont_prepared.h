// A contour or polygon that is asked again and again how others lie to it. Most of them lie clear of its edges: once it pays,
// a tree of its edges tells that, and a few of them which side of it.
#pragma once

#include "contour/cont/cont_point_index.h"
#include "kernel/base/box_tree.h"
#include "kernel/base/records.h"
#include "mat/dist.h"

class mat_region {
public:
    explicit mat_region(mat__cont_rec_t *of) : cont(of) {}

    mat__cont_rec_t *cont;
    const mat__limits_t &box() const { return box_of(cont); }

    // The answer of mat__query_point_in_cont.
    int32_t holds(const mat__point_t &point, int32_t *inside);

    // How two of them lie to each other: mat__dist, but for the distance, which is told only where an edge of the one comes
    // within MAT_REGION_NEAR of the other. Both throw when memory runs out.
    static int32_t relate(mat_region &a, mat_region &b, int32_t mode, mat__dist_t *d);

private:
    int32_t asked = 0;
    mat_box_tree edges, polys;
    mat_vector<mat_poly_bands> bands;  // of each polygon, in record order

    bool is_clear_of(const mat__limits_t &other);
    int32_t measure_clear(mat_region &other, int32_t inclusion, mat__dist_t *d);
};

constexpr int32_t MAT_REGION_NEAR = 10;
