// Points judged against a region in doubles, and so without the engines that make regions.
#pragma once

#include <gtest/gtest.h>

#include "support/contours.h"

#include "contour/cont/cont_prepared.h"
#include "support/boundaries.h"

namespace test {

inline bool holds(mat_region &region, const mat__point_t &point) {
    int32_t inside = 0;
    EXPECT_EQ(region.holds(point, &inside), 0);
    return inside;
}

// The distance from the boundary of a region: negative inside it, and `reach` at most.
class signed_distance_t {
public:
    signed_distance_t(mat__cont_rec_t *cont, int32_t max_distance) : region(cont), reach(max_distance) {
        edges.build_of_edges(mat_polys_t(cont), [](const auto &) { return true; });
    }

    double at(const mat__point_t &p) {
        const mat__limits_t around = grown_box({p.x, p.y, p.x, p.y}, reach);
        double distance = reach;
        edges.search([&](const mat__limits_t &close, const mat__limits_t &) { return boxes_meet(close, around); },
                     [&](const mat_box_tree::item_t &item) {
                         distance = std::min(distance, boundaries::piece_of(*item.rec).distance(boundaries::to_vec(p)));
                     });
        return holds(region, p) ? -distance : distance;
    }

private:
    mat_region region;
    int32_t reach;
    mat_box_tree edges;
};

}  // namespace test
