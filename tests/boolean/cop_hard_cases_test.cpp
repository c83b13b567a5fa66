// Operands from real boards and at the limits, through the default engine.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include <array>
#include <random>
#include <set>

#include "boolean/cop/cop_internal.h"
#include "kernel/base/records.h"
#include "mat/cop.h"
#include "mat/poly.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/regions.h"
#include "support/shapes.h"

namespace {

uint32_t count_violations(mat__cont_rec_t *cont) {
    uint32_t count = 0, *types = nullptr;
    mat__shape_t *marks = nullptr;
    EXPECT_EQ(mat__cont_validate_control(cont, 0, 0, 0, 0, 0, 0, &count, &types, &marks), 0);
    vez__mem_free(types, 0, MAT_MODULE, __LINE__);
    vez__mem_free(marks, 0, MAT_MODULE, __LINE__);
    return count;
}

mat_cont_holder island(const std::string &text) {
    mat_cont_holder poly = test::polygon(text);
    if (!poly->e.poly.flags.is_island) mat__poly_change_dir(poly);
    return poly;
}

bool has_repeated_edge(const mat__cont_rec_t *cont) {
    std::set<std::array<int32_t, 4>> seen;
    bool found = false;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if (edge.flags.type != MAT_CONT_TYPE_SEG) continue;
            const auto [ps, pe] = edge.e.seg;
            seen.insert({ps.x, ps.y, pe.x, pe.y});
            found |= seen.contains({pe.x, pe.y, ps.x, ps.y});
        }
    });
    return found;
}

TEST(cop_hard_cases, a_circle_is_taken_from_everything) {
    const mat__limits_t limits = {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    mat_cont_holder everything, result, circle = test::polygon("1000,0>0,0");
    ASSERT_EQ(mat__cont_limits2poly(&limits, &everything), 0);
    ASSERT_EQ(mat__cop_diff(everything, circle, &result, nullptr), 0);
    int32_t polys = 0;
    ASSERT_EQ(mat__cont_count_poly(result, &polys), 0);
    EXPECT_EQ(polys, 2);
}

TEST(cop_hard_cases, polygons_touch_in_points_only) {
    const struct {
        const char *polygons[3];
        int16_t second_op;
    } cases[] = {
        {{"1000,4000 2000,0 0,0", "2000,4000 3000,2000 2000,2000 0,1000", "3000,2000 2000,2000 0,1000 2001,4000"},
         MAT_COP_OP_DIFF},
        {{"1,1001 2001,1 2001,0 1,1000", "1999,-1 -1,999 -1,1000 1999,0", "2000,0 0,1000 0,1001 2000,1"},
         MAT_COP_OP_UNION},
    };
    for (const auto &c : cases) {
        mat_operands operands;
        operands.add_owned(island(c.polygons[0]));
        operands.add_owned(island(c.polygons[1]), c.second_op);
        operands.add_owned(island(c.polygons[2]));
        const mat_cont_holder result = test::result_of(operands);
        EXPECT_FALSE(has_repeated_edge(result)) << test::text_of(result);
    }
}

TEST(cop_hard_cases, splitting_the_result_moves_nothing) {
    mat_operands operands;
    operands.add(test::rect({4000, 4000}, 4000, 1));
    operands.add_owned(island("4000,4000 0,4000 4000,8000"));
    operands.add_owned(island("4000,4000 8000,4000 4000,0"));
    operands.add(test::circle({8000, 0}, 4000));
    mat_cont_holder result = test::result_of(operands);
    EXPECT_EQ(count_violations(result), 0u) << test::text_of(result);
}

TEST(cop_hard_cases, the_exported_splitter_leaves_no_empty_edge) {
    mat_cont_holder poly, split;
    mat__cont_rec_t edges[] = {curve_rec({10161, 48078}, {0, 30480}, {20320, 30480}, true),
                               seg_rec({0, 30480}, {-10160, 30480}),
                               seg_rec({-10160, 30480}, {-10160, 50800}),
                               seg_rec({-10160, 50800}, {-10159, 50800}),
                               seg_rec({-10159, 50800}, {-10159, 50801}),
                               seg_rec({-10159, 50801}, {10161, 50801}),
                               seg_rec({10161, 50801}, {10161, 48078})};
    ASSERT_EQ(mat__poly_create_fn(10, &poly, MAT_MODULE, __LINE__), 0);
    for (mat__cont_rec_t &edge : edges)
        ASSERT_EQ(mat__poly_add_edges_round(&poly, &edge, 0, 0, 1), 0);
    ASSERT_EQ(mat__poly_close(poly), 0);
    uint8_t was_split = 0;
    ASSERT_EQ(mat__poly_split_curve(poly, &split, &was_split), 0);
    ASSERT_TRUE(was_split);
    for (const mat__cont_rec_t &edge : edges_of(split.cont))
        EXPECT_FALSE(same_point(edge.e.seg.ps, edge.e.seg.pe)) << test::text_of(split);
}

TEST(cop_hard_cases, a_shape_covers_its_outline) {
    const mat__shape_t shapes[] = {
        test::arc({21102320, 38994080}, {21498560, 38018720}, {21427440, 38567360}, false, 66040),
        test::arc({100000, 0}, {300, 103000}, {0, 0}, false, 9000, MAT_CAP_SQUARE),
        test::arc({100000, 0}, {0, 100000}, {0, 0}, true, 9000),
        test::line({-5000, 300}, {70000, 41000}, 8000),
        test::line({-5000, 300}, {70000, 41000}, 8000, MAT_CAP_SQUARE),
        test::circle({77, -99}, 5000),
        test::square({77, -99}, 5000),
    };
    for (const mat__shape_t &shape : shapes) {
        mat_operands operands;
        operands.add(shape);
        operands.add(shape);
        mat_cont_holder outline;
        ASSERT_EQ(mat__cont_shape(&shape, &outline), 0);
        EXPECT_EQ(test::mismatch(test::result_of(operands), outline, 20), "") << test::text_of(outline);
    }
}

TEST(cop_hard_cases, a_layer_equals_the_outlines_of_its_shapes) {
    for (const std::string &name : test::layers({"painted-top", "hub-top"})) {
        mat_operands shapes = test::shapes_of(name), outlines;
        for (const mat__cop_shape_t &operand : std::span(shapes.data(), size_t(shapes.size()))) {
            mat_cont_holder outline;
            ASSERT_EQ(mat__cont_shape(&operand.shape, &outline), 0);
            outlines.add_owned(std::move(outline), operand.op);
        }
        EXPECT_EQ(test::mismatch(test::result_of(shapes), test::result_of(outlines), 100), "") << name;
    }
}

// Strokes that cover a patch many times over.
mat_operands scribble(int32_t count, int16_t op) {
    std::mt19937 random(1);
    const auto below = [&](uint32_t n) { return int32_t(random() % n); };
    mat_operands operands;
    for (int32_t i = 0; i < count; ++i) {
        const mat__point_t ps = {below(100000), below(100000)};
        operands.add(test::line(ps, {ps.x + below(40000), ps.y + below(40000) - 20000}, 20000), op);
    }
    return operands;
}

TEST(cop_hard_cases, crowded_strokes_give_what_they_give_one_by_one) {
    constexpr mat__cop_op_t ADD = MAT_COP_OP_UNION, CUT = MAT_COP_OP_DIFF, CLIP = MAT_COP_OP_INTERSECT;
    const struct {
        const char *name;
        std::vector<mat__cop_op_t> ops;  // which repeat
    } cases[] = {{"added", {ADD}},
                 {"subtracted", {CUT}},
                 {"added and subtracted in turn", {ADD, CUT}},
                 {"clipped now and then", {ADD, ADD, CUT, ADD, CUT, ADD, CLIP, ADD, CUT}}};
    mat_operands strokes = scribble(600, ADD);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        mat_operands all;
        mat_cont_holder expected = test::contour(test::square(-10000, 30000, 200000));
        all.add_owned(test::contour(test::square(-10000, 30000, 200000)));
        for (size_t i = 0; i < size_t(strokes.size()); ++i) {
            const mat__cop_op_t op = c.ops[i % c.ops.size()];
            mat_cont_holder outline;
            ASSERT_EQ(mat__cont_shape(&strokes.data()[i].shape, &outline), 0);
            expected = test::combined(expected, op, outline);
            all.add(strokes.data()[i].shape, op);
        }
        const mat_cont_holder result = test::result_of(all);
        EXPECT_EQ(test::faults_of(result, test::WIDE_LIMITS), "");
        EXPECT_EQ(test::mismatch(result, expected, 20), "");
    }
}

// Their outlines cross half a million times near the common point, and each crossing is gone with the next stroke.
TEST(cop_hard_cases, a_thousand_strokes_through_one_point_added_and_subtracted_in_turn) {
    constexpr int32_t COUNT = 1000, LENGTH = 1000000, HALF_WIDTH = 5000;
    mat_operands strokes;
    for (int32_t i = 0; i < COUNT; ++i) {
        const double angle = i * 2.4;
        const mat__point_t end = round_point({LENGTH * std::cos(angle), LENGTH * std::sin(angle)});
        const mat__point_t start = i % 3 ? mat__point_t{0, 0} : mat__point_t{-end.x, -end.y};
        strokes.add(i % 2 ? test::line(start, end, HALF_WIDTH) : test::line(end, start, HALF_WIDTH),
                    i % 2 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
    }
    const mat_cont_holder result = test::result_of(strokes);
    mat_cont_holder last;
    ASSERT_EQ(mat__cont_shape(&strokes.data()[COUNT - 1].shape, &last), 0);
    EXPECT_EQ(test::faults_of(result, test::WIDE_LIMITS), "");
    EXPECT_EQ(test::excess(last, result, 20), "");
}

// Each line lies in the next one, which is longer, but for half a unit. The last one lies seven units off the first.
TEST(cop_hard_cases, lines_that_nearly_lie_in_each_other_keep_their_sides) {
    mat_operands lines;
    for (int32_t i = 0; i < 15; ++i) {
        const int32_t reach = 1000 + 700 * i;
        lines.add(test::line({i - 2 * reach, -reach}, {i + 2 * reach, reach}, 1000), MAT_COP_OP_UNION);
    }
    const mat_cont_holder result = test::result_of(lines);
    mat_cont_holder first;
    ASSERT_EQ(mat__cont_shape(&lines.data()[0].shape, &first), 0);
    EXPECT_EQ(test::excess(first, result, 3), "");
}

TEST(cop_hard_cases, a_thousand_almost_equal_discs_are_a_disc) {
    std::mt19937 random(2);
    mat_operands discs;
    for (int32_t i = 0; i < 1000; ++i)
        discs.add(test::circle({int32_t(random() % 10), int32_t(random() % 10)}, 100000 + int32_t(random() % 10)));
    EXPECT_EQ(test::mismatch(test::result_of(discs), test::contour("100018,5>5,5"), 20), "");
}

TEST(cop_hard_cases, groups_survive_failing_allocations) {
    mat_operands operands = scribble(80, MAT_COP_OP_UNION);
    operands.add(test::arc({100000, 0}, {300, 103000}, {0, 0}, false, 9000));
    for (int32_t i = 0; i < 40; ++i)
        operands.add(test::circle({40000, 500 * i}, 20000), i % 2 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
    mat__cop_setup_t setup;
    ASSERT_EQ(mat__cop_default_setup(&setup), 0);
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder result;
        return mat_cop_quelm_do(operands.data(), operands.size(), &result, &setup);
    });
}

}  // namespace
