// A contour or polygon prepared for repeated containment queries. It builds an edge tree on demand; a shape clear of
// all edges then needs only one point test.
#pragma once

#include <map>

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

    // The relation of two regions as mat__dist gives it, except that the distance is computed only where an edge of the
    // one comes within MAT_REGION_NEAR of the other. Both throw when memory runs out.
    static int32_t relate(mat_region &a, mat_region &b, int32_t mode, mat__dist_t *d);

private:
    int32_t asked = 0;
    mat_box_tree edges, polys;
    std::map<const mat__cont_rec_t *, mat_poly_bands_t, std::less<>,
             mat_allocator<std::pair<const mat__cont_rec_t *const, mat_poly_bands_t>>>
        bands;  // of the polygons that were asked for

    bool is_clear_of(const mat__limits_t &other);
    int32_t measure_clear(mat_region &other, int32_t inclusion, mat__dist_t *d);
};

constexpr int32_t MAT_REGION_NEAR = 10;
