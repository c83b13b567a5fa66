// Placement of points, boxes and shapes; rotations about a point and small operations on single shapes.

#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/trans/trans_arc.h"
#include "mat/cont.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/print.h"
#include "support/shapes.h"

namespace {

mat__trans_t axis(mat__point_t origin, mat__point_t offset, int32_t angle, int32_t mirror, int32_t aux = 0) {
    return {origin, offset, angle, mirror, aux, 0, 0, 0};
}

mat__trans_t free_angle(double degrees, int32_t mirror = 0) {
    mat__trans_t t = axis({0, 0}, {0, 0}, 0, mirror);
    mat__trans_set_angle2(&t, degrees, 0);
    return t;
}

mat__point_t moved_back(mat__point_t p, const mat__trans_t &t) {
    mat__trans_world2local_p(&p, &t);
    return p;
}

TEST(trans, points) {
    const int32_t far = 2147483647;
    const struct {
        const char *name;
        mat__point_t from;
        mat__trans_t trans;
        mat__point_t to, mirrored_first;
    } cases[] = {
        {"nothing", {3, 4}, {}, {3, 4}, {3, 4}},
        {"quarter", {10, 0}, axis({0, 0}, {0, 0}, 1, 0), {0, -10}, {0, -10}},
        {"quarter of a point above", {0, 10}, axis({0, 0}, {0, 0}, 1, 0), {10, 0}, {10, 0}},
        {"quarter, mirrored", {0, 10}, axis({0, 0}, {0, 0}, 1, 1), {-10, 0}, {10, 0}},
        {"half with origin and offset", {110, 100}, axis({100, 100}, {5, 5}, 2, 0), {-5, 5}, {-105, -95}},
        {"three quarters", {10, 3}, axis({0, 0}, {1, 1}, 3, 0), {-2, 11}, {-2, 11}},
        {"free angle", {100, 0}, free_angle(45), {71, -71}, {71, -71}},
        {"free angle, mirrored", {100, 0}, free_angle(45, 1), {-71, -71}, {-71, 71}},
        {"illegal angle", {10, 20}, axis({1, 1}, {5, 5}, 4, 1), {10, 20}, {10, 20}},
        {"far and back", {far, -far}, axis({-far, far}, {-far, far}, 0, 0), {far, -far}, {0, 0}},
        {"out of the board", {far, 0}, axis({0, 0}, {far, -1}, 0, 0), {far, -1}, {far, -1}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(test::moved(c.from, c.trans), c.to) << c.name;
        mat__point_t p = c.from;
        mat__trans_356_local2world_p(&p, &c.trans);
        EXPECT_EQ(p, c.mirrored_first) << c.name;
    }
}

TEST(trans, back_and_composed) {
    std::mt19937 random(3);
    std::uniform_int_distribution<int32_t> place(-100000000, 100000000), code(0, 3), one(0, 1);
    const auto any = [&] {
        return axis({place(random), place(random)}, {place(random), place(random)}, code(random), one(random), 5);
    };
    for (int i = 0; i < 10000; ++i) {
        const mat__trans_t first = any();
        mat__trans_t second = any();
        const mat__point_t p = {place(random), place(random)};
        ASSERT_EQ(moved_back(test::moved(p, first), first), p);

        // Quarter turns compose exactly.
        mat__trans_t both = first;
        mat__trans_add(&both, &second);
        ASSERT_EQ(test::moved(p, both), test::moved(test::moved(p, first), second));
        ASSERT_EQ(both.aux, 0);
        mat__trans_sub(&both, &second);
        ASSERT_EQ(test::moved(p, both), test::moved(p, first));

        // A free angle on either side: within the rounding.
        mat__trans_set_angle2(&second, place(random) / 1e5, 0);
        ASSERT_LE(point_dist(moved_back(test::moved(p, second), second), p), 1.5);
        both = first;
        mat__trans_add(&both, &second);
        ASSERT_EQ(both.angle, -1);
        ASSERT_LE(point_dist(test::moved(p, both), test::moved(test::moved(p, first), second)), 2);
        both = second;
        mat__trans_add(&both, &first);
        ASSERT_LE(point_dist(test::moved(p, both), test::moved(test::moved(p, second), first)), 2);
        mat__trans_sub(&both, &first);
        ASSERT_LE(point_dist(test::moved(p, both), test::moved(p, second)), 2);
        ASSERT_TRUE(both.radians >= 0 && both.radians < 2 * MAT_PI);
    }
}

TEST(trans, composed_with_nothing_or_nonsense) {
    const mat__trans_t second = axis({1, 2}, {3, 4}, 1, 1, 7);
    mat__trans_t both = {};
    both.radians = 9;  // stale
    mat__trans_add(&both, &second);
    EXPECT_EQ(memcmp(&both, &second, sizeof both), 0);

    mat__trans_add(&both, nullptr);
    EXPECT_EQ(memcmp(&both, &second, sizeof both), 0);

    const mat__trans_t illegal = axis({0, 0}, {10, 10}, 17, 0);
    mat__trans_add(&both, &illegal);
    EXPECT_EQ(memcmp(&both, &second, sizeof both), 0);

    mat__trans_t huge = free_angle(30);
    huge.radians = 1e300;  // no loop by single turns
    mat__trans_add(&both, &huge);
    EXPECT_TRUE(both.radians >= 0 && both.radians < 2 * MAT_PI);
}

// Next to no turn at all, backward: the rounded sum with a full turn is a full turn.
TEST(trans, composed_angles_stay_below_a_full_turn) {
    mat__trans_t slightly_more = free_angle(89), none = free_angle(1);
    slightly_more.radians = std::nextafter(MAT_PI / 2, 2);
    none.radians = 0;
    mat__trans_t composed = axis({0, 0}, {0, 0}, 1, 1), inverse = {};
    mat__trans_add(&composed, &slightly_more);
    EXPECT_EQ(composed.radians, 0);
    mat__trans_sub(&inverse, &none);
    EXPECT_EQ(inverse.radians, 0);
}

TEST(trans, angles) {
    const struct {
        double angle, tolerance;
        int32_t code;
        double reduced;
    } cases[] = {
        {450, 0, 1, 90},      {45, 0, -1, 45},         {359.95, 0.1, 0, 359.95},
        {-90, 0, 3, 270},     {180.2, 0.1, -1, 180.2}, {270.0000005, -1, 3, 270.0000005},
        {90.5, 0.5, 1, 90.5}, {-1e-20, 0, 0, 0},
    };
    for (const auto &c : cases) {
        double angle = c.angle;
        EXPECT_EQ(mat__trans_angle_axis(&angle, c.tolerance), c.code) << c.angle;
        EXPECT_DOUBLE_EQ(angle, c.reduced);
    }
    EXPECT_EQ(mat__trans_rev_rot(30), 330);
    EXPECT_EQ(mat__trans_rev_rot(0), 0);

    mat__trans_t mirrored = axis({0, 0}, {0, 0}, 0, 1);
    mat__trans_set_angle(&mirrored, 90);
    EXPECT_EQ(mirrored.angle, 3);
    mat__trans_set_angle(&mirrored, 30);
    EXPECT_EQ(mirrored.angle, -1);
    EXPECT_DOUBLE_EQ(mirrored.radians, 330 * MAT_PI / 180);
    EXPECT_DOUBLE_EQ(mirrored.sin, -0.5);
}

TEST(trans, boxes) {
    const mat__limits_t box = {0, 0, 10, 20};
    const struct {
        const char *name;
        mat__limits_t from;
        mat__trans_t trans;
        mat__limits_t to, by_center;
    } cases[] = {
        {"quarter", box, axis({0, 0}, {0, 0}, 1, 0), {0, -10, 20, 0}, {5, -15, 15, 5}},
        {"mirrored", box, axis({0, 0}, {1, 0}, 0, 1), {-9, 0, 1, 20}, {-9, 0, 1, 20}},
        {"free angle", {0, 0, 100, 100}, free_angle(45), {0, -71, 141, 71}, {21, -50, 121, 50}},
        {"odd size", {0, 0, 11, 21}, axis({0, 0}, {0, 0}, 0, 0), {0, 0, 11, 21}, {0, 0, 10, 20}},
        {"empty", MAT_NO_LIMITS, axis({0, 0}, {7, 7}, 1, 0), MAT_NO_LIMITS, MAT_NO_LIMITS},
    };
    for (const auto &c : cases) {
        mat__limits_t limits = c.from;
        mat__trans_limits_local2world(&limits, &c.trans);
        EXPECT_EQ(limits, c.to) << c.name;
        if (c.trans.angle != -1) {
            mat__trans_limits_world2local(&limits, &c.trans);
            EXPECT_EQ(limits, c.from) << c.name;
        }
        limits = c.from;
        mat__trans_limits_local2world_by_center(&limits, &c.trans);
        EXPECT_EQ(limits, c.by_center) << c.name;
    }
}

TEST(trans, defining_points_of_shapes) {
    const mat__trans_t quarter = axis({0, 0}, {100, 0}, 1, 1);  // (x, y) to (100 - y, -x)
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_ARC;
    shape.s.arc = {{10, 0}, {0, 10}, {0, 0}, {0, 1, 0}, {0, 3}};
    ASSERT_EQ(mat__trans_shape2(&shape, &quarter), 0);
    EXPECT_EQ(shape.s.arc.ps, (mat__point_t{100, -10}));
    EXPECT_EQ(shape.s.arc.pe, (mat__point_t{90, 0}));
    EXPECT_EQ(shape.s.arc.pc, (mat__point_t{100, 0}));
    EXPECT_EQ(shape.s.arc.flags.cw, 1u);
    EXPECT_EQ(shape.s.arc.flags.convexity, 1u);
    EXPECT_EQ(shape.s.arc.w.r, 3u);

    mat__point_t points[] = {{1, 2}, {3, 4}, {5, 6}};
    shape = {};
    shape.type = MAT_SHAPE_POLY;
    shape.s.poly = {points, 2, 3, {0, 0}};
    ASSERT_EQ(mat__trans_shape2(&shape, &quarter), 0);
    EXPECT_EQ(points[0], (mat__point_t{98, -1}));
    EXPECT_EQ(points[1], (mat__point_t{96, -3}));
    EXPECT_EQ(points[2], (mat__point_t{5, 6}));

    shape = {};
    shape.type = MAT_SHAPE_RECT;
    shape.s.rect = {{10, 20}, 30, 40};
    ASSERT_EQ(mat__trans_shape2(&shape, &quarter), 0);
    EXPECT_EQ(shape.type, static_cast<uint32_t>(MAT_SHAPE_RECT));
    EXPECT_EQ(shape.s.rect.pll, (mat__point_t{40, -40}));
    EXPECT_EQ(shape.s.rect.w, 40);
    EXPECT_EQ(shape.s.rect.h, 30);

    shape.type = MAT_SHAPE_SEG;
    EXPECT_EQ(mat__trans_shape(&shape, &quarter), 18001);
}

// What a type can't hold becomes a contour; what has no width an empty one.
TEST(trans, shapes_that_become_contours) {
    const mat__trans_t slanted = free_angle(45), nothing = {};
    const struct {
        const char *name;
        mat__shape_t shape;
        const mat__trans_t *trans;
        const char *cont;
    } cases[] = {
        {"slanted rectangle", shape_of(mat__rect_t{{0, 0}, 1000, 1000}), &slanted, "0,0 707,707 1414,0 707,-707"},
        {"slanted rectangle without height", shape_of(mat__rect_t{{0, 0}, 1000, 0}), &slanted, ""},
        {"line that stays", shape_of(mat__line_t{{{0, 0}, {100, 0}}, {MAT_CAP_SQUARE, 10}}), &nothing,
         "-10,-10 -10,10 110,10 110,-10"},
        {"line without width", shape_of(mat__line_t{{{0, 0}, {100, 0}}, {MAT_CAP_SQUARE, 0}}), nullptr, ""},
    };
    for (const auto &c : cases) {
        mat__shape_t shape = c.shape;
        ASSERT_EQ(mat__trans_shape(&shape, c.trans), 0) << c.name;
        ASSERT_EQ(shape.type, static_cast<uint32_t>(MAT_SHAPE_CONT)) << c.name;
        const mat_cont_holder cont(shape.s.cont);
        EXPECT_EQ(test::text_of(cont), *c.cont ? test::text_of(test::contour(c.cont)) : "") << c.name;

        test::expect_survives_failing_allocations([&] {
            mat__shape_t again = c.shape;
            const int32_t status = mat__trans_shape3(&again, c.trans);
            if (status == 0) mat__cont_free(again.s.cont);
            EXPECT_EQ(again.type, status == 0 ? static_cast<uint32_t>(MAT_SHAPE_CONT) : c.shape.type);
            return status;
        });
    }
}

TEST(trans, a_contour_shape_in_place_and_as_a_copy) {
    const mat__trans_t right = axis({0, 0}, {100, 0}, 0, 0);
    mat_cont_holder cont = test::contour("0,0 0,90 90,90 90,0");
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_CONT;
    shape.s.cont = cont;
    ASSERT_EQ(mat__trans_shape(&shape, &right), 0);
    EXPECT_EQ(test::text_of(cont), "0,0 0,90 90,90 90,0");
    ASSERT_EQ(mat__trans_shape3(&shape, &right), 0);
    EXPECT_EQ(test::text_of(shape.s.cont), "200,0 200,90 290,90 290,0");
    mat__cont_free(shape.s.cont);
}

// ---- Rotations about a point ----

TEST(rotate, points_segments_and_arcs) {
    const mat__point_t o = {0, 0}, pc = {100, 200}, p = {5, 0};
    mat__point_t out = {};
    ASSERT_EQ(mat__trans_rotate_point(&p, &o, 0.8, 0.6, &out), 0);
    EXPECT_EQ(out, (mat__point_t{3, -4}));
    EXPECT_EQ(mat__trans_rotate_point(&p, &o, 1, 1, &out), 18001);
    const mat__point_t far = {2000000000, 2000000000};
    EXPECT_EQ(mat__trans_rotate_point_fi(&far, &o, MAT_PI / 4, &out), 18001);
    EXPECT_EQ(out, (mat__point_t{3, -4}));

    // In place; nothing changes when one point can't be moved.
    mat__seg_t seg = {{110, 200}, {100, 230}};
    ASSERT_EQ(mat__trans_rotate_seg_fi(&seg, &pc, MAT_PI / 2, &seg), 0);
    EXPECT_EQ(seg.ps, (mat__point_t{100, 190}));
    EXPECT_EQ(seg.pe, (mat__point_t{130, 200}));
    mat__curve_t curve = {{110, 200}, {100, 210}, {100, 200}, {1, 1, 0}};
    const mat__curve_t before = curve;
    ASSERT_EQ(mat__trans_rotate_curve_fi(&curve, &pc, MAT_PI, &curve), 0);
    EXPECT_EQ(curve.ps, (mat__point_t{90, 200}));
    EXPECT_EQ(curve.pe, (mat__point_t{100, 190}));
    EXPECT_EQ(curve.pc, pc);
    EXPECT_EQ(memcmp(&curve.flags, &before.flags, sizeof curve.flags), 0);
    curve.pc = far;
    const mat__curve_t stays = curve;
    EXPECT_EQ(mat__trans_rotate_curve_fi(&curve, &o, MAT_PI / 4, &curve), 18001);
    EXPECT_EQ(memcmp(&curve, &stays, sizeof curve), 0);
}

TEST(rotate, segments_lengthened_and_trimmed) {
    const int32_t far = 2147483647;
    const struct {
        mat__seg_t from;
        int32_t length;
        mat__seg_t to;
    } cases[] = {
        {{{0, 0}, {100, 0}}, 10, {{-10, 0}, {110, 0}}}, {{{100, 0}, {0, 0}}, 10, {{110, 0}, {-10, 0}}},
        {{{0, 0}, {10, 0}}, -6, {{5, 0}, {5, 0}}},      {{{0, 0}, {10, 0}}, -5, {{5, 0}, {5, 0}}},
        {{{0, 0}, {10, 10}}, 5, {{-5, -5}, {15, 15}}},  {{{0, 9}, {100, 0}}, -5, {{5, 4}, {95, 4}}},
        {{{7, 7}, {7, 7}}, 5, {{7, 7}, {7, 7}}},        {{{-far, 0}, {far, 1}}, far, {{-far - 1, -far}, {far, far}}},
    };
    for (const auto &c : cases) {
        mat__seg_t seg = c.from;
        ASSERT_EQ(mat__trans_enl_trim_segment(&seg, c.length, &seg), 0);
        EXPECT_EQ(seg.ps, c.to.ps) << c.length;
        EXPECT_EQ(seg.pe, c.to.pe) << c.length;
    }
}

TEST(rotate, a_slanted_line_drawn_with_an_upright_square) {
    const struct {
        mat__seg_t seg;
        const char *cont;
    } cases[] = {
        {{{0, 0}, {100, 50}}, "-10,-10 -10,10 90,60 110,60 110,40 10,-10"},
        {{{100, 50}, {0, 0}}, "-10,-10 -10,10 90,60 110,60 110,40 10,-10"},
        {{{0, 50}, {100, 0}}, "-10,40 -10,60 10,60 110,10 110,-10 90,-10"},
    };
    for (const auto &c : cases) {
        const mat__line_t line = {c.seg, {MAT_CAP_SQUARE, 10}};
        mat__shape_t shape = {};
        ASSERT_EQ(mat__trans_sqr_line_pointed_shape(&line, &shape), 0);
        ASSERT_EQ(shape.type, static_cast<uint32_t>(MAT_SHAPE_CONT));
        const mat_cont_holder cont(shape.s.cont);
        EXPECT_EQ(test::text_of(cont), test::text_of(test::contour(c.cont)));
    }
    mat__shape_t shape = {};
    for (const mat__line_t &line :
         {mat__line_t{{{0, 0}, {9, 0}}, {MAT_CAP_SQUARE, 10}}, mat__line_t{{{0, 0}, {9, 9}}, {MAT_CAP_ROUND, 10}},
          mat__line_t{{{0, 0}, {9, 9}}, {MAT_CAP_SQUARE, 0}}})
        EXPECT_EQ(mat__trans_sqr_line_pointed_shape(&line, &shape), 18001);
}

TEST(rotate, a_circle_broken_into_two_arcs) {
    mat__shape_t circle = {};
    circle.type = MAT_SHAPE_ARC;
    circle.s.arc = {{0, 7}, {0, 7}, {0, 0}, {0, 1, 0}, {0, 2}};
    mat__shape_t over, under;
    ASSERT_EQ(mat__trans_break_circle(&circle, &over, &under), 0);
    EXPECT_EQ(over.s.arc.ps, (mat__point_t{-7, 0}));
    EXPECT_EQ(over.s.arc.pe, (mat__point_t{7, 0}));
    EXPECT_EQ(under.s.arc.ps, (mat__point_t{7, 0}));
    EXPECT_EQ(under.s.arc.pe, (mat__point_t{-7, 0}));
    EXPECT_TRUE(over.s.arc.flags.cw && under.s.arc.flags.cw && over.s.arc.w.r == 2 && under.s.arc.w.r == 2);

    circle.s.arc.pe = {7, 0};
    ASSERT_EQ(mat__trans_break_circle(&circle, &over, &under), 0);
    EXPECT_EQ(over.type, 0u);
    EXPECT_EQ(under.type, 0u);
}

TEST(rotate, directions) {
    double sina, cosa, dist;
    ASSERT_EQ(mat__trans_get_params(&sina, &cosa, &dist, 1, 2, 4, 6), 0);
    EXPECT_DOUBLE_EQ(sina, 0.6);
    EXPECT_DOUBLE_EQ(cosa, 0.8);
    EXPECT_DOUBLE_EQ(dist, 5);
    double x = 4, y = 6;
    ASSERT_EQ(mat__trans_coord_back(&x, &y, 1, 2, sina, cosa), 0);
    EXPECT_NEAR(x, 1 + 3 * 0.8 + 4 * 0.6, 1e-12);
    EXPECT_NEAR(y, 2 - 3 * 0.6 + 4 * 0.8, 1e-12);
    ASSERT_EQ(mat__trans_get_params(&sina, &cosa, &dist, 3, 3, 3, 3), 0);
    EXPECT_TRUE(sina == 0 && cosa == 1 && dist == 0);
}

}  // namespace
