// The window leaves out only what cannot affect the result, and no result depends on earlier calls.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include "boolean/cop/cop_internal.h"
#include "boolean/cop/cop_region_windows.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/picture.h"
#include "support/planes.h"
#include "support/regions.h"
#include "support/shapes.h"

namespace {

// Checks that a boolean operation may leave far-off parts of an operand aside without changing its
// outcome. run() sends a list of operands through mat__cop_do and checks that the result is valid;
// the tests then compare two such runs: with and without a frame that opens the window, before and
// after unrelated calls, or on a part of a region and on the whole. Operands point to contours
// owned by local holders, which have to live until the run is over.
constexpr int32_t PITCH = 20000, SIDE = 12 * PITCH;
constexpr int16_t UNION = MAT_COP_OP_UNION, INTERSECT = MAT_COP_OP_INTERSECT, DIFF = MAT_COP_OP_DIFF;

// A plane with a grid of square holes, each of which holds an island.
mat_cont_holder plane() {
    // The holes are centred on multiples of PITCH from 20000 to 220000, 11 by 11. The one at x =
    // 20000 spans 14000 to 26000 and its island 18000 to 22000, so 8000 of copper remain between
    // neighbouring holes.
    std::string text = test::square(0, 0, SIDE);
    for (int32_t x = PITCH; x < SIDE; x += PITCH) {
        for (int32_t y = PITCH; y < SIDE; y += PITCH)
            text += " | " + test::hole(x - 6000, y - 6000, 12000) + " | " + test::square(x - 2000, y - 2000, 4000);
    }
    return test::contour(text);
}

// The default last_op takes in the whole list. ASSERT cannot be used in a function that returns a
// value, so after a failure the caller still gets the holder.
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
    // Two points at the same height enclose nothing. The shape keeps a pointer to this array,
    // which has to outlive the runs below.
    mat__point_t two_points[] = {{PITCH, PITCH}, {2 * PITCH, PITCH}};
    mat__shape_t no_area = blank_shape(MAT_SHAPE_POLY);
    no_area.s.poly = {two_points, 2, 2, {0, 0}};
    // A case that leaves out first_op starts at operand 0. The last one starts at 2, so its
    // intersection at index 1 lies before the range.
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
        // The frame goes to the end of a copy, so the indices that first_op counts stay as they
        // are. Its opening spans -720000 to 960000, well clear of the shapes, so its union and its
        // difference cancel out.
        std::vector<mat__cop_shape_t> framed = c.operands;
        framed.push_back({cont_shape(frame), UNION});
        framed.push_back({cont_shape(frame), DIFF});
        EXPECT_EQ(test::mismatch(run(c.operands, c.first_op), run(framed, c.first_op), 4), "");
    }
}

// The range ends before last_op: with 1, start at index 0 counts and clip at index 1 does not. If
// clip narrowed the window all the same, little more than the plane's corner would be left. In the
// second call the operand without area takes up no index, so start is still number 0.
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
            // Shapes that shift by one unit a time run in between, so anything kept from the first
            // call has ample chance to be replaced.
            for (int32_t i = 0; i < 200; ++i)
                run({{test::circle({i, 0}, 5000), UNION}, {test::rect({0, i}, 9000, 900), DIFF}});
            // A plain truth test, since EXPECT_EQ would print both texts in full when they differ.
            EXPECT_TRUE(test::records_of(run({{cont_shape(copper), UNION}, {trace, op}})) == first);
        }
    }
}

// ---- Windows of one region ----

// A band that winds three times around the origin, and back along its inner side.
mat_cont_holder spiral() {
    // The outer side goes out with steps 0 to 299 and the inner one comes back, so i = 300 gives
    // step 299. A turn takes 100 steps and adds 100000 to the radius; the sides are 60000 apart,
    // which leaves 40000 free between turns.
    constexpr int32_t STEPS = 300, TURNS = 3;
    test::edges_t edges;
    for (int32_t i = 0; i < 2 * STEPS; ++i) {
        const bool is_outer = i < STEPS;
        const int32_t step = is_outer ? i : 2 * STEPS - 1 - i;
        const double angle = -2 * MAT_PI * TURNS * step / STEPS, r = (is_outer ? 260000 : 200000) + 1000.0 * step;
        edges.push_back(seg_rec({round_i32(r * std::cos(angle)), round_i32(r * std::sin(angle))}, {}));
    }
    mat_cont_holder cont;
    test::append(cont, edges);
    return cont;
}

// Long teeth at an angle of 45 degrees, with many edges each.
mat_cont_holder slanted_comb() {
    // go_to turns a point by 45 degrees and stretches it by the square root of 2. Before that,
    // even columns run up to 400000 and odd ones down again, which makes 60 teeth about 3333 wide.
    constexpr int32_t TEETH = 60, STEPS = 20, LENGTH = 20000;
    test::edges_t edges;
    const auto go_to = [&](int32_t x, int32_t y) { edges.push_back(seg_rec({x - y, x + y}, {})); };
    for (int32_t x = 0; x < 2 * TEETH; ++x) {
        for (int32_t step = 0; step <= STEPS; ++step)
            go_to(x * LENGTH / 6, (x % 2 ? STEPS - step : step) * LENGTH);
    }
    go_to(2 * TEETH * LENGTH / 6, -LENGTH);
    go_to(0, -LENGTH);
    mat_cont_holder cont;
    test::append(cont, edges);
    return cont;
}

// Outside the window a part may differ from its region, so both are intersected with the window
// before they are compared. One object answers all 60 queries of a region, which covers repeated
// use as well.
TEST(cop_region_windows, equal_the_region_within_and_have_few_edges) {
    std::mt19937 random(1);
    mat_cont_holder star;
    test::append(star, test::star({-70000, 90000}, 250000, 600, true, random));
    const std::pair<const char *, mat_cont_holder> regions[] = {
        {"band around the window", spiral()},
        {"boundary to and fro past the window", slanted_comb()},
        {"arcs", std::move(star)},
        {"holes and islands", plane()},
        {"holes on slits", test::contour("0,0 0,300000 100000,300000 100000,400000<150000,400000 100000,300000 "
                                         "200000,300000 250000,200000<200000,200000 200000,300000 400000,300000 "
                                         "400000,500000 500000,500000 500000,0")},
    };
    for (const auto &[name, region] : regions) {
        SCOPED_TRACE(name);
        mat_cop_region_windows windows(region);
        const mat__limits_t &box = box_of(region.cont);
        const auto side = static_cast<int32_t>(larger_side(box) / 25);
        for (int32_t i = 0; i < 60; ++i) {
            // The corner falls inside the box, but the window may reach past the right and upper
            // borders.
            const int32_t x = box.x_min + static_cast<int32_t>(random() % static_cast<uint64_t>(width_of(box)));
            const int32_t y = box.y_min + static_cast<int32_t>(random() % static_cast<uint64_t>(height_of(box)));
            const mat__shape_t window = test::rect({x, y}, side, side);
            const mat__cont_rec_t *part;
            ASSERT_EQ(windows.find_part(box_of(window.s.rect), &part), 0);
            // The comb has 2522 edges and the spiral 600, so a part that was merely a copy of the
            // region would fail here.
            EXPECT_LT(rec_count(part), 100);
            const mat_cont_holder found = run({{cont_shape(part), UNION}, {window, INTERSECT}});
            const mat_cont_holder expected = run({{cont_shape(region), UNION}, {window, INTERSECT}});
            EXPECT_EQ(test::mismatch(found, expected, 4), "") << test::picture_of({region, part, found});
        }
    }
}
