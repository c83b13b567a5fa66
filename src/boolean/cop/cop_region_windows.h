// The part of a region within a box, for boolean operations of one region with many small shapes.
#pragma once

#include "kernel/base/box_tree.h"
#include "kernel/base/holders.h"

// An operation reads all edges of its operands, and a pour whose holes hang on slits is a single polygon. So each shape
// is combined with an operand that equals the region within a window, a box around the shape, and has few edges
// elsewhere.
class mat_cop_region_windows {
public:
    // The contour or closed polygon must outlive this object and stay as it is.
    explicit mat_cop_region_windows(const mat__cont_rec_t *of) : region(of) {}

    // A contour that has the region's winding number at each point of the window, until the next call. Its edges may
    // cross outside. It is the region itself where a part would not be smaller. Throws when there is no memory.
    int32_t find_part(const mat__limits_t &window, const mat__cont_rec_t **part_p);

private:
    class shortened_t;

    const mat__cont_rec_t *region;
    mat_cont_holder part;
    mat_box_tree polys;
    // Of runs of at least two edges, each at the record index of the run's middle, and of whole polygons, each at its
    // own. They are computed when a polygon is first shortened.
    mat_vector<mat__limits_t> boxes;

    mat__limits_t enter_run(int32_t first, int32_t last);
    void add_run(int32_t first, int32_t last, shortened_t &poly) const;
    int32_t add_shortened(int32_t at, const mat__limits_t &window);
};
