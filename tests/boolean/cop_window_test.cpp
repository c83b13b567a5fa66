// The window leaves out only what cannot affect the result, and no result depends on earlier calls.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include "boolean/cop/cop_internal.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/regions.h"
#include "support/shapes.h"

namespace {

constexpr int32_t PITCH = 20000, SIDE = 12 * PITCH;
constexpr int16_t UNION = MAT_COP_OP_UNION, INTERSECT = MAT_COP_OP_INTERSECT, DIFF = MAT_COP_OP_DIFF;

// A plane with a grid of square holes, each of which holds an island.
mat_cont_holder plane() {
    std::string text = test::square(0, 0, SIDE);
    for (int32_t x = PITCH; x < SIDE; x += PITCH) {
        for (int32_t y = PITCH; y < SIDE; y += PITCH)
            text += " | " + test::hole(x - 6000, y - 6000, 12000) + " | " + test::square(x - 2000, y - 2000, 4000);
    }
    return test::contour(text);
}

mat_cont_holder run(std::vector<mat__cop_shape_t> operands, int32_t first_op = 0, int32_t last_op = INT32_MAX) {
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.first_op = first_op;
    setup.last_op = last_op;
    mat_cont_holder result;
    EXPECT_EQ(mat__cop_do(operands.data(), static_cast<int32_t>(operands.size()), &result, &setup), 0);
    EXPECT_EQ(test::faults_of(result), "");
    return result;
}

}  // namespace

TEST(cop_window, the_result_is_that_of_all_polygons) {
    const mat_cont_holder copper = plane();
    const mat__shape_t large = cont_shape(copper), trace = test::line({31000, 33000}, {75000, 61000}, 5000);
    const mat__shape_t pad = test::circle({200000, 180000}, 9000), outside = test::circle({-90000, 0}, 9000);
    mat__point_t two_points[] = {{PITCH, PITCH}, {2 * PITCH, PITCH}};
    mat__shape_t no_area = blank_shape(MAT_SHAPE_POLY);
    no_area.s.poly = {two_points, 2, 2, {0, 0}};
    const struct {
        const char *name;
        std::vector<mat__cop_shape_t> operands;
        int32_t first_op = 0;
    } cases[] = {
        {"plane and trace", {{large, UNION}, {trace, INTERSECT}}},
        {"trace and plane", {{trace, UNION}, {large, INTERSECT}}},
        {"trace minus plane", {{trace, UNION}, {large, DIFF}}},
        {"two shapes far apart minus plane", {{trace, UNION}, {pad, UNION}, {large, DIFF}}},
        {"a union after the intersection", {{large, UNION}, {trace, INTERSECT}, {pad, UNION}, {large, DIFF}}},
        {"the plane again at the end", {{large, UNION}, {trace, INTERSECT}, {large, UNION}}},
        {"a shape beside the plane", {{outside, UNION}, {large, DIFF}}},
        {"nothing in common", {{outside, UNION}, {large, INTERSECT}}},
        {"a list of points without area is skipped", {{large, UNION}, {no_area, INTERSECT}}},
        {"a line without width is skipped", {{large, UNION}, {test::line({0, 0}, {9, 9}, 0), INTERSECT}}},
        {"a difference starts the result", {{no_area, UNION}, {large, DIFF}, {trace, DIFF}}},
        {"an intersection before the range", {{large, UNION}, {trace, INTERSECT}, {pad, DIFF}}, 2},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        // A frame around everything, added and removed again, opens the window without changing the result.
        const mat_cont_holder frame = test::contour(test::square(-4 * SIDE, -4 * SIDE, 9 * SIDE) + " | " +
                                                    test::hole(-3 * SIDE, -3 * SIDE, 7 * SIDE));
        std::vector<mat__cop_shape_t> framed = c.operands;
        framed.push_back({cont_shape(frame), UNION});
        framed.push_back({cont_shape(frame), DIFF});
        EXPECT_EQ(test::mismatch(run(c.operands, c.first_op), run(framed, c.first_op), 4), "");
    }
}

TEST(cop_window, an_intersection_behind_the_range_narrows_nothing) {
    const mat_cont_holder copper = plane();
    const mat__cop_shape_t start = {cont_shape(copper), UNION}, clip = {test::circle({0, 0}, 900), INTERSECT};
    const mat__cop_shape_t no_area = {test::circle({0, 0}, 0), UNION};
    EXPECT_EQ(test::area_of(run({start, clip}, 0, 1)), test::area_of(copper));
    EXPECT_EQ(test::area_of(run({no_area, start, clip}, 0, 1)), test::area_of(copper));
}

TEST(cop_window, survives_failing_allocations) {
    const mat_cont_holder copper = plane();
    mat__cop_shape_t operands[] = {{test::circle({PITCH, PITCH}, 9000), UNION}, {cont_shape(copper), DIFF}};
    test::expect_survives_failing_allocations([&] {
        mat_operands reduced;
        mat__cop_setup_t setup;
        mat__cop_default_setup(&setup);
        return mat_no_throw(MAT_COP_ERR_MEMORY, [&] { return mat_cop_apply_window(operands, setup, reduced); });
    });
}

TEST(cop_window, the_same_call_gives_the_same_records_whatever_ran_before) {
    for (const std::string &name : test::layers({"hub-top", "cpu-ground"})) {
        SCOPED_TRACE(name);
        const mat_cont_holder copper = test::copper_of(name);
        const mat__point_t middle = centre_of(box_of(copper));
        const mat__shape_t trace = test::line(middle, {middle.x + 300 * test::MIL, middle.y + 90 * test::MIL}, 9000);
        for (const int16_t op : {UNION, INTERSECT, DIFF}) {
            const std::string first = test::records_of(run({{cont_shape(copper), UNION}, {trace, op}}));
            for (int32_t i = 0; i < 200; ++i)
                run({{test::circle({i, 0}, 5000), UNION}, {test::rect({0, i}, 9000, 900), DIFF}});
            EXPECT_TRUE(test::records_of(run({{cont_shape(copper), UNION}, {trace, op}})) == first);
        }
    }
}
