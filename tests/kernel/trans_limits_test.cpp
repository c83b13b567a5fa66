// Boxes of shapes, shapes in doubles and back, the algebra of boxes.
#include <gtest/gtest.h>

#include <cmath>
#include <ostream>
#include <random>

#include "kernel/base/num.h"
#include "mat/trans.h"

bool operator==(const mat__limits_t &a, const mat__limits_t &b) {
    return a.x_min == b.x_min && a.y_min == b.y_min && a.x_max == b.x_max && a.y_max == b.y_max;
}

std::ostream &operator<<(std::ostream &out, const mat__limits_t &box) {
    return out << '(' << box.x_min << ' ' << box.y_min << ' ' << box.x_max << ' ' << box.y_max << ')';
}

namespace {

mat__shape_t shape(mat__shape_type_t type) {
    mat__shape_t made = {};
    made.type = type;
    return made;
}

mat__curve_t arc(mat__point_t ps, mat__point_t pe, mat__point_t pc, bool cw) {
    return {ps, pe, pc, {cw, 0, 0}};
}

TEST(trans_limits, arcs) {
    const struct {
        const char *name;
        mat__curve_t arc;
        mat__limits_t box;
    } cases[] = {
        {"quarter", arc({100, 0}, {0, 100}, {0, 0}, false), {0, 0, 100, 100}},
        {"the other three quarters", arc({100, 0}, {0, 100}, {0, 0}, true), {-100, -100, 100, 100}},
        {"right half", arc({0, 50}, {0, -50}, {0, 0}, true), {0, -50, 50, 50}},
        {"left half", arc({0, 50}, {0, -50}, {0, 0}, false), {-50, -50, 0, 50}},
        {"left half upwards", arc({0, -50}, {0, 50}, {0, 0}, true), {-50, -50, 0, 50}},
        {"upper half", arc({-50, 0}, {50, 0}, {0, 0}, true), {-50, 0, 50, 50}},
        {"full circle from above", arc({7, 57}, {7, 57}, {7, 7}, true), {-43, -43, 57, 57}},
        {"full circle from the side", arc({40, 30}, {40, 30}, {0, 0}, true), {-50, -50, 50, 50}},
        {"short in one quadrant", arc({30, 40}, {40, 30}, {0, 0}, true), {30, 30, 40, 40}},
        {"long in one quadrant", arc({30, 40}, {40, 30}, {0, 0}, false), {-50, -50, 50, 50}},
        {"full turn to a unit below its start", arc({0, 50}, {0, 49}, {0, 0}, false), {-49, -49, 49, 50}},
        {"the same, a quarter turn on", arc({-50, 0}, {-49, 0}, {0, 0}, false), {-50, -49, 49, 49}},
        {"beyond 32 bits",
         arc({2147483647, 5}, {2147483647, 5}, {2147483647, -2000000000}, true),
         {147483642, -2147483648, 2147483647, 5}},
    };
    for (const auto &c : cases) {
        mat__limits_t box;
        ASSERT_EQ(mat__trans_curve_limits(&c.arc, &box), 0);
        EXPECT_EQ(box, c.box) << c.name;
    }
}

// The box of an arc holds every point of it, and each side is reached.
TEST(trans_limits, arcs_fill_their_boxes) {
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        const double r = std::pow(10, 2 + random() % 600 / 100.0);
        const double from = random() % 6283 / 1000.0, sweep = 0.001 + random() % 6280 / 1000.0;
        const bool cw = random() & 1;
        const auto at = [&](double angle) { return mat__dpoint_t{r * std::cos(angle), r * std::sin(angle)}; };
        const double to = cw ? from - sweep : from + sweep;
        const mat__dcurve_t curve = {at(from), at(to), {0, 0}, {cw, 0, 0}};
        mat__dlimits_t box, seen = MAT_NO_DLIMITS;
        ASSERT_EQ(mat__trans_dcurve_limits(&curve, -1.0, &box), 0);
        constexpr int STEPS = 400;
        for (int k = 0; k <= STEPS; ++k) {
            const mat__dpoint_t p = at(from + (to - from) * k / STEPS);
            seen = {std::min(seen.x_min, p.x), std::min(seen.y_min, p.y), std::max(seen.x_max, p.x),
                    std::max(seen.y_max, p.y)};
        }
        const double near = r * (1 - std::cos(MAT_PI / STEPS)) + 1e-6 * r;
        ASSERT_TRUE(std::fabs(box.x_min - seen.x_min) <= near && std::fabs(box.y_min - seen.y_min) <= near &&
                    std::fabs(box.x_max - seen.x_max) <= near && std::fabs(box.y_max - seen.y_max) <= near)
            << "radius " << r << " from " << from << (cw ? " cw " : " ccw ") << sweep;
    }
}

TEST(trans_limits, shapes) {
    mat__shape_t line = shape(MAT_SHAPE_LINE);
    line.s.line = {{{0, 0}, {1000, 1000}}, {MAT_CAP_ROUND, 100}};
    mat__shape_t level = shape(MAT_SHAPE_LINE);
    level.s.line = {{{1000, 0}, {0, 0}}, {MAT_CAP_SQUARE, 100}};
    mat__shape_t circle = shape(MAT_SHAPE_CIRCLE);
    circle.s.circle = {{10, 20}, 5};
    mat__shape_t rect = shape(MAT_SHAPE_RECT);
    rect.s.rect = {{3, 4}, 0, 7};
    mat__shape_t ring = shape(MAT_SHAPE_ARC);
    ring.s.arc = {{0, 50}, {0, -50}, {0, 0}, {1, 0, 0}, {MAT_CAP_ROUND, 10}};
    mat__point_t corners[] = {{5, 5}, {-5, 9}, {0, 0}};
    mat__shape_t poly = shape(MAT_SHAPE_POLY);
    poly.s.poly = {corners, 3, 3, {MAT_CAP_ROUND, 1000}};
    const struct {
        const char *name;
        mat__shape_t shape;
        mat__limits_t box;
        mat__point_t center;
    } cases[] = {
        {"round line", line, {-100, -100, 1100, 1100}, {500, 500}},
        {"level square line", level, {-100, -100, 1100, 100}, {500, 0}},
        {"circle", circle, {5, 15, 15, 25}, {10, 20}},
        {"rect without width", rect, {3, 4, 3, 11}, {3, 7}},
        {"stroked arc", ring, {-10, -60, 60, 60}, {0, 0}},
        {"points without their width", poly, {-5, 0, 5, 9}, {0, 4}},
        {"no points", shape(MAT_SHAPE_POLY), MAT_NO_LIMITS, {0, 0}},
    };
    mat__limits_t all = MAT_NO_LIMITS, box;
    for (const auto &c : cases) {
        mat__point_t center;
        ASSERT_EQ(mat__trans_shape_limits(&c.shape, &box), 0) << c.name;
        EXPECT_EQ(box, c.box) << c.name;
        ASSERT_EQ(mat__trans_shape_center(&c.shape, &center), 0) << c.name;
        EXPECT_TRUE(same_point(center, c.center)) << c.name << ' ' << center.x << ' ' << center.y;
        EXPECT_EQ(mat__trans_expand_limits_s(&all, &c.shape), 0);
    }
    const mat__shape_t listed[] = {line, level, circle, rect, ring, poly};
    EXPECT_EQ(mat__trans_shapes_limits(listed, 6, &box), 0);
    EXPECT_EQ(box, all);
    EXPECT_EQ(mat__trans_shapes_limits(nullptr, 0, &box), 0);
    EXPECT_EQ(box, MAT_NO_LIMITS);
    const mat__shape_t odd = shape(MAT_SHAPE_NULL);
    EXPECT_EQ(mat__trans_shape_limits(&odd, &box), 18001);
}

// The corners of a slanted line with square caps lie further out than its width.
TEST(trans_limits, slanted_square_line) {
    mat__shape_t line = shape(MAT_SHAPE_LINE);
    line.s.line = {{{0, 0}, {1000, 1000}}, {MAT_CAP_SQUARE, 100}};
    mat__limits_t box;
    ASSERT_EQ(mat__trans_shape_limits(&line, &box), 0);
    EXPECT_NEAR(box.x_min, -141, 1);
    EXPECT_NEAR(box.y_max, 1141, 1);
}

TEST(trans_limits, boxes) {
    const mat__limits_t a = {0, 0, 10, 10}, corner = {10, 10, 20, 20}, beside = {11, 0, 20, 10};
    mat__limits_t common = {1, 2, 3, 4};
    int32_t meets = -1;
    EXPECT_EQ(mat__trans_overlap_limits(&a, &beside, &common, &meets), 0);
    EXPECT_EQ(meets, 0);
    EXPECT_EQ(common, (mat__limits_t{1, 2, 3, 4}));
    EXPECT_EQ(mat__trans_overlap_limits(&a, &corner, &common, &meets), 0);
    EXPECT_EQ(meets, 1);
    EXPECT_EQ(common, (mat__limits_t{10, 10, 10, 10}));

    const struct {
        mat__box_t box;
        mat__limits_t limits;
    } anchored[] = {
        {{0, 0, 0, 5, 4}, {-2, -2, 2, 2}},
        {{1, 100, 100, 40, 20}, {100, 100, 140, 120}},
        {{2, 100, 100, 40, 20}, {60, 100, 100, 120}},
        {{3, 100, 100, 40, 20}, {100, 80, 140, 100}},
        {{4, 100, 100, 40, 20}, {60, 80, 100, 100}},
    };
    for (const auto &c : anchored) {
        mat__limits_t box;
        EXPECT_EQ(mat__trans_ps2limits(&c.box, &box), 0);
        EXPECT_EQ(box, c.limits) << "anchor " << c.box.anchor;
    }

    mat__limits_t grown = a, empty = MAT_NO_LIMITS;
    const mat__size_t size = {100, 200};
    EXPECT_EQ(mat__trans_expand_limits_z(&grown, &size), 0);
    EXPECT_EQ(grown, (mat__limits_t{-100, -200, 110, 210}));
    EXPECT_EQ(mat__trans_expand_limits_z(&empty, &size), 0);
    EXPECT_EQ(empty, MAT_NO_LIMITS);
}

TEST(trans_limits, doubles_and_back) {
    mat__dshape_t dshape = {};
    dshape.type = MAT_SHAPE_POINT;
    dshape.s.point = {-2.5, 2.5};
    mat__shape_t back;
    ASSERT_EQ(mat__trans_dshape2shape(&dshape, &back), 0);
    EXPECT_TRUE(same_point(back.s.point, {-3, 3}));

    mat__shape_t ring = shape(MAT_SHAPE_ARC);
    ring.s.arc = {{0, 50}, {0, -50}, {0, 0}, {1, 1, 0}, {MAT_CAP_SQUARE, 10}};
    ASSERT_EQ(mat__trans_shape2dshape(&ring, &dshape), 0);
    ASSERT_EQ(mat__trans_dshape2shape(&dshape, &back), 0);
    EXPECT_EQ(back.s.arc.flags.cw, 1u);
    EXPECT_EQ(back.s.arc.flags.convexity, 0u);
    EXPECT_EQ(width_word(back.s.arc.w), width_word(ring.s.arc.w));

    mat__shape_t poly = shape(MAT_SHAPE_POLY);
    EXPECT_EQ(mat__trans_shape2dshape(&poly, &dshape), 18002);
    EXPECT_EQ(mat__trans_dshape2shape(&dshape, &back), 18002);
}

}  // namespace
