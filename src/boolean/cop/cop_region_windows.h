// The part of a region within a box, for boolean operations of one region with many small shapes.
#pragma once

#include "kernel/base/box_tree.h"
#include "kernel/base/holders.h"

// An operation reads all edges of its operands, and a pour whose holes hang on slits is a single polygon. So each shape is
// combined with an operand that equals the region within a window, a box around the shape, and has few edges elsewhere.
class mat_cop_region_windows {
public:
    // The contour or closed polygon must outlive this object and stay as it is. Throws when there is no memory.
    explicit mat_cop_region_windows(const mat__cont_rec_t *region);

    // A contour that has the region's winding number at each point of the window. Its edges may cross outside.
    int32_t copy(const mat__limits_t &window, mat_cont_holder &part) const;

private:
    class part_t;

    const mat__cont_rec_t *region;
    mat_box_tree polys;
    mat_vector<mat__limits_t> boxes;  // of runs of at least two edges, each at the record index of the run's middle

    mat__limits_t enter_run(int32_t first, int32_t last);
    void add_run(int32_t first, int32_t last, part_t &part) const;
};
