// Thick contours against the true offset.
#include <gtest/gtest.h>

#include "drawing/signed_distance.h"
#include "mat/mat.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/shapes.h"

namespace {

using namespace test;

constexpr double TOLERANCE = 500;  // units
constexpr int32_t MAX_PROBED_EDGES = 3000;

// Calls visit(edge) for the edges of a contour, or for an even sample of them.
template <class Visit>
void each_probed_edge(const mat__cont_rec_t *cont, Visit &&visit) {
    const int32_t stride = 1 + rec_count(cont) / MAX_PROBED_EDGES;
    int32_t number = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if (number++ % stride == 0) visit(boundaries::piece_of(edge));
        }
    });
}

TEST(util_thick, IsTheTrueOffsetOfCopper) {
    for (const std::string &name : layers({"hub-top", "kit-top", "battery-plane"})) {
        const mat_cont_holder copper = copper_of(name);
        for (const int32_t w : {10 * MIL, -10 * MIL}) {
            SCOPED_TRACE(name + ", w = " + std::to_string(w));
            mat_cont_holder thick;
            ASSERT_EQ(mat__cont_dup_fn(copper, &thick, MAT_MODULE, __LINE__), 0);
            ASSERT_EQ(mat__util_thick_cont(&thick, w), 0);
            EXPECT_EQ(faults_of(thick), "");
            signed_distance_t distance(copper, std::abs(w));

            // The new boundary keeps its distance from the old one.
            double worst = 0;
            each_probed_edge(thick, [&](const boundaries::piece &edge) {
                for (const double part : {0.0, 0.5}) {
                    const auto [x, y] = edge.at(part);
                    worst = std::max(worst, std::fabs(distance.at(round_point({x, y})) - w / 2));
                }
            });
            EXPECT_LE(worst, TOLERANCE);

            // No island or hole is missing: points just short of the offset and just beyond it are on the right side.
            mat_region result(thick);
            int32_t misplaced = 0;
            each_probed_edge(copper, [&](const boundaries::piece &edge) {
                const auto [x, y] = edge.at(0.5);
                const auto [ahead_x, ahead_y] = edge.at(0.501);
                const mat__dpoint_t left = {y - ahead_y, ahead_x - x};
                for (const double away : {w / 2 - 1.1 * TOLERANCE, w / 2 + 1.1 * TOLERANCE}) {
                    const mat__point_t probe = round_point(mat__dpoint_t{x, y} + left * (away / length(left)));
                    const double beyond = distance.at(probe) - w / 2;
                    misplaced += std::fabs(beyond) > TOLERANCE && holds(result, probe) != (beyond < 0);
                }
            });
            EXPECT_EQ(misplaced, 0);
        }
    }
}

// The outline and a round hole move toward each other until they touch, on each side in turn.
TEST(util_thick, PolygonsThatComeToTouchKeepTheirSize) {
    for (const char *round_hole : {"140000,60000<100000,60000", "140000,140000<100000,140000",
                                   "100000,100000<60000,100000", "180000,100000<140000,100000"}) {
        mat_cont_holder cont = contour(square(0, 0, 200000) + " | " + round_hole);
        ASSERT_EQ(mat__util_thick_cont(&cont, -20000), 0);
        EXPECT_NEAR(area_of(cont), 180000.0 * 180000 - MAT_PI * 50000 * 50000, 1e6) << round_hole;
    }
}

}  // namespace
