#define MAT_MODULE "tests"
#include "kernel/vec/vec.h"
#include "support/contours.h"

#include <gtest/gtest.h>

#include <random>

#include "kernel/base/records.h"
#include "kernel/int/int.h"
#include "mat/trans.h"
#include "support/print.h"

namespace {

constexpr int32_t SEG = MAT_CONT_TYPE_SEG, CURVE = MAT_CONT_TYPE_CURVE;

TEST(vec, an_offset_takes_edges_up_to_half_its_distance_for_points) {
    const std::pair<double, int32_t> cases[] = {{5, 10}, {50, 25}, {150, 75}, {1000, 100}, {-150, 75}, {1e300, 100}};
    for (const auto &[dist, shortest] : cases)
        EXPECT_EQ(mat_vec_shortest_edge(dist), shortest) << dist;
}

TEST(vec, offsets) {
    const struct {
        const char *what;
        mat__cont_rec_t edge;
        double dist;
        int32_t type;
        mat__point_t ps, pe;
    } cases[] = {
        {"a segment to its left", seg_rec({0, 0}, {1000, 0}), 10, SEG, {0, 10}, {1000, 10}},
        {"a segment to its right", seg_rec({0, 0}, {1000, 0}), -10, SEG, {0, -10}, {1000, -10}},
        {"a slanted segment", seg_rec({0, 0}, {300, 400}), 2.5, SEG, {-2, 2}, {298, 402}},
        {"a left-hand arc inwards", curve_rec({1000, 0}, {0, 1000}, {0, 0}, false), 300, CURVE, {700, 0}, {0, 700}},
        {"a right-hand arc outwards", curve_rec({0, 1000}, {1000, 0}, {0, 0}, true), 300, CURVE, {0, 1300}, {1300, 0}},
        {"an arc that vanishes", curve_rec({100, 0}, {0, 100}, {0, 0}, false), 150, SEG, {0, 0}, {0, 0}},
        {"a flat arc, short", curve_rec({50, 9000}, {0, 9000}, {25, 0}, false), 200, SEG, {49, 8800}, {1, 8800}},
        {"nearly a circle", curve_rec({50, 9000}, {0, 9000}, {25, 0}, true), 200, CURVE, {51, 9200}, {-1, 9200}},
        {"a full circle", curve_rec({9000, 0}, {9000, 0}, {0, 0}, true), 200, CURVE, {9200, 0}, {9200, 0}},
    };
    for (const auto &c : cases) {
        mat__cont_rec_t out = {};
        EXPECT_EQ(mat__vec_offset_edge(&c.edge, c.dist, &out), 0) << c.what;
        EXPECT_EQ(out.flags.type, c.type) << c.what;
        EXPECT_EQ(out.e.seg.ps, c.ps) << c.what;
        EXPECT_EQ(out.e.seg.pe, c.pe) << c.what;
    }

    const mat__cont_rec_t refused[] = {seg_rec({5, 5}, {5, 5}), curve_rec({5, 5}, {9, 9}, {5, 5}, true),
                                       seg_rec({2147483640, 0}, {2147483640, -9}), mat__cont_rec_t{}};
    for (const mat__cont_rec_t &edge : refused) {
        mat__cont_rec_t out = {};
        EXPECT_EQ(mat__vec_offset_edge(&edge, 100, &out), 23001);
    }
}

// Forth and back leaves an edge where it was, and every point of the offset edge lies at the distance.
TEST(vec, offset_arcs_keep_their_distance) {
    std::mt19937 random(1);
    const auto any = [&](int32_t from, int32_t to) { return std::uniform_int_distribution<int32_t>(from, to)(random); };
    for (int i = 0; i < 20000; ++i) {
        mat__curve_t curve = {};
        curve.pc = {any(-1000000000, 1000000000), any(-1000000000, 1000000000)};
        double w = 2.0 * any(2000, 20000000), ang = any(-3000, 3000) / 1000.0, sweep = any(-6000, 6000) / 1000.0;
        if (std::fabs(sweep) < 0.3) continue;
        ASSERT_EQ(mat__trans_curve_representation(1, &curve, &w, &ang, &sweep), 0);
        const mat__cont_rec_t edge = curve_rec(curve.ps, curve.pe, curve.pc, curve.flags.cw);
        const double dist = any(-1000, 1000);
        mat__cont_rec_t out = {};
        ASSERT_EQ(mat__vec_offset_edge(&edge, dist, &out), 0);
        if (out.flags.type != CURVE) continue;
        const double outward = curve.flags.cw ? dist : -dist;
        ASSERT_NEAR(point_dist(out.e.curve.ps, curve.pc), w / 2 + outward, 2) << i;
        ASSERT_NEAR(point_dist(out.e.curve.pe, curve.pc), w / 2 + outward, 2) << i;
        ASSERT_EQ(out.e.curve.flags.cw, curve.flags.cw);
        mat__cont_rec_t back = {};
        ASSERT_EQ(mat__vec_offset_edge(&out, -dist, &back), 0);
        ASSERT_LE(point_dist(back.e.curve.ps, curve.ps), 3) << i;
        ASSERT_LE(point_dist(back.e.curve.pe, curve.pe), 3) << i;
    }
}

TEST(vec, trims) {
    const mat__cont_rec_t arc = curve_rec({1000, 0}, {-1000, 0}, {0, 0}, false);
    const mat__cont_rec_t seg = seg_rec({0, 0}, {1000, 0});
    const struct {
        const char *what;
        const mat__cont_rec_t *edge;
        mat__point_t pt;
        uint8_t at_start;
        mat__cont_rec_t expected;
    } cases[] = {
        {"a segment's start", &seg, {600, 5}, 1, seg_rec({600, 5}, {1000, 0})},
        {"a segment's end", &seg, {600, 5}, 0, seg_rec({0, 0}, {600, 5})},
        {"an arc down to a chord of 399", &arc, {920, 391}, 0, curve_rec({1000, 0}, {920, 391}, {0, 0}, false)},
        {"an arc down to a chord of 400", &arc, {920, 392}, 0, curve_rec({1000, 0}, {920, 392}, {0, 0}, false)},
        {"an arc, off its circle", &arc, {0, 1100}, 0, curve_rec({1000, 0}, {0, 1100}, {0, 95}, false)},
    };
    for (const auto &c : cases) {
        mat__cont_rec_t out = {};
        EXPECT_EQ(mat__vec_trim_edge(c.edge, &c.pt, c.at_start, &out), 0) << c.what;
        EXPECT_EQ(out.e.curve.ps, c.expected.e.curve.ps) << c.what;
        EXPECT_EQ(out.e.curve.pe, c.expected.e.curve.pe) << c.what;
        const bool is_short = point_dist(out.e.curve.ps, out.e.curve.pe) + 0.5 <= 400;
        EXPECT_EQ(out.flags.type, c.edge == &seg || is_short ? SEG : CURVE) << c.what;
        if (out.flags.type != CURVE) continue;
        EXPECT_NEAR(point_dist(out.e.curve.ps, out.e.curve.pc), point_dist(out.e.curve.pe, out.e.curve.pc), 1.5)
            << c.what;
    }
}

TEST(vec, prolonged) {
    const struct {
        const char *what;
        mat__cont_rec_t edge;
        double dist;
        uint8_t at_start;
        mat__point_t ps, pe;
    } cases[] = {
        // Scaled by 15.5 / 10.5: a length counts half a unit more than it is.
        {"a short segment's end", seg_rec({0, 0}, {10, 0}), 5, 0, {0, 0}, {15, 0}},
        {"a segment's start", seg_rec({0, 0}, {1000, 0}), 500, 1, {-500, 0}, {1000, 0}},
        {"a point", seg_rec({7, 7}, {7, 7}), 500, 1, {7, 7}, {7, 7}},
        {"an arc's end", curve_rec({1000, 0}, {0, 1000}, {0, 0}, false), 300, 0, {0, 1000}, {-300, 1000}},
        {"an arc's start", curve_rec({1000, 0}, {0, 1000}, {0, 0}, false), 300, 1, {1000, -300}, {1000, 0}},
        {"a right-hand arc's end", curve_rec({0, 1000}, {1000, 0}, {0, 0}, true), 300, 0, {1000, 0}, {1000, -300}},
        {"a right-hand arc's start", curve_rec({0, 1000}, {1000, 0}, {0, 0}, true), 300, 1, {-300, 1000}, {0, 1000}},
    };
    for (const auto &c : cases) {
        mat__cont_rec_t out = {};
        EXPECT_EQ(mat__vec_prolong_edge(&c.edge, c.dist, c.at_start, &out), 0) << c.what;
        EXPECT_EQ(out.flags.type, SEG) << c.what;
        EXPECT_EQ(out.e.seg.ps, c.ps) << c.what;
        EXPECT_EQ(out.e.seg.pe, c.pe) << c.what;
    }
}

TEST(vec, lengthened_until_they_meet) {
    const struct {
        const char *what;
        mat__seg_t first, next;
        double reach;
        int32_t num;
        mat__point_t at;
    } cases[] = {
        {"a corner", {{0, 0}, {900, 0}}, {{1000, 100}, {1000, 1000}}, 200, 1, {1000, 0}},
        {"out of reach", {{0, 0}, {900, 0}}, {{1000, 100}, {1000, 1000}}, 50, 0, {}},
        {"beyond all coordinates", {{0, 0}, {2000000000, 0}}, {{2147483000, 5}, {2147483000, 9}}, 1e9, 0, {}},
    };
    mat_ip_holder kept;
    for (const auto &c : cases) {
        mat__ip_t *ip;
        ASSERT_EQ(kept.ready(2, &ip), 0);
        ip->num = 1;
        EXPECT_EQ(mat__vec_find_line_inter(&c.first, &c.next, c.reach, ip), 0) << c.what;
        ASSERT_EQ(ip->num, c.num) << c.what;
        if (c.num) {
            EXPECT_EQ(ip->pt[0], c.at) << c.what;
        }
    }
}

// Two edges of a corner moved apart; the arc between them leaves the first without a kink.
TEST(vec, bridges) {
    const mat__cont_rec_t up = seg_rec({0, 0}, {0, 1000}), right = seg_rec({1000, 2000}, {5000, 2000});
    const mat__cont_rec_t on = seg_rec({0, 1500}, {0, 3000}), down = seg_rec({2000, 1000}, {2000, 0});
    const mat__cont_rec_t left = seg_rec({-1000, 2000}, {-5000, 2000}), point = seg_rec({5, 5}, {5, 5});
    const struct {
        const char *what;
        mat__cont_rec_t first, last;
        mat__cont_rec_t bridge;
    } cases[] = {
        {"a right turn", up, right, curve_rec({0, 1000}, {1000, 2000}, {1000, 1000}, true)},
        {"a left turn", up, left, curve_rec({0, 1000}, {-1000, 2000}, {-1000, 1000}, false)},
        {"straight on", up, on, seg_rec({0, 1000}, {0, 1500})},
        {"half a turn right", up, down, curve_rec({0, 1000}, {2000, 1000}, {1000, 1000}, true)},
        {"half a turn left", up, seg_rec({-2000, 1000}, {-2000, 0}),
         curve_rec({0, 1000}, {-2000, 1000}, {-1000, 1000}, false)},
        {"no direction", up, point, seg_rec({0, 1000}, {5, 5})},
    };
    for (const auto &c : cases) {
        mat__cont_rec_t bridge = {};
        EXPECT_EQ(mat_vec_bridge_edges(c.first, c.last, bridge), 0) << c.what;
        EXPECT_EQ(memcmp(&bridge, &c.bridge, sizeof bridge), 0) << c.what;
    }
}

TEST(vec, feet_of_points) {
    const mat__cont_rec_t seg = seg_rec({0, 0}, {1000, 0}), slanted = seg_rec({0, 0}, {300, 400});
    const mat__cont_rec_t quarter = curve_rec({1000, 0}, {0, 1000}, {0, 0}, false);
    const mat__cont_rec_t rest = curve_rec({1000, 0}, {0, 1000}, {0, 0}, true);
    const mat__cont_rec_t circle = curve_rec({1000, 0}, {1000, 0}, {0, 0}, true);
    const mat__cont_rec_t big = curve_rec({2000000000, 0}, {0, 2000000000}, {0, 0}, false);
    const struct {
        const char *what;
        mat__point_t pt;
        const mat__cont_rec_t *edge;
        mat__point_t foot;
        uint8_t inside;
    } cases[] = {
        {"beside the start", {-1, 1}, &seg, {0, 0}, 1},
        {"beside the end", {1001, -1}, &seg, {1000, 0}, 1},
        {"above", {400, 70}, &seg, {400, 0}, 1},
        {"beyond the end", {1500, 0}, &seg, {1500, 0}, 0},
        {"before the start", {-2, 0}, &seg, {-2, 0}, 0},
        {"on a slant", {400, 300}, &slanted, {288, 384}, 1},
        {"at the centre", {0, 0}, &quarter, {707, 707}, 1},
        {"outside the arc", {3000, 4000}, &quarter, {600, 800}, 1},
        {"inside the arc", {3, 4}, &quarter, {600, 800}, 1},
        {"behind the centre", {-3, -4}, &quarter, {-600, -800}, 0},
        {"the long way round", {-3, -4}, &rest, {-600, -800}, 1},
        {"in the gap of the long way", {3, 4}, &rest, {600, 800}, 0},
        {"a full circle", {3, 4}, &circle, {600, 800}, 1},
        {"where products overflow", {30, 40}, &big, {1200000000, 1600000000}, 1},
        {"where products overflow, behind", {-30, 40}, &big, {-1200000000, 1600000000}, 0},
    };
    for (const auto &c : cases) {
        mat__point_t foot = {};
        uint8_t inside = 9;
        EXPECT_EQ(mat__vec_project_on_edge(&c.pt, c.edge, &foot, &inside), 0) << c.what;
        EXPECT_EQ(foot, c.foot) << c.what;
        EXPECT_EQ(inside, c.inside) << c.what;
    }
    mat__point_t foot;
    const mat__point_t pt = {9, 9};
    EXPECT_EQ(mat__vec_project_on_curve(&pt, &quarter.e.curve, &foot, nullptr), 0);
    uint8_t inside;
    const mat__seg_t none = {{0, 0}, {0, 0}};
    EXPECT_EQ(mat__vec_project_on_seg(&pt, &none, &foot, &inside), 23001);
}

TEST(vec, lengths) {
    const mat__cont_rec_t seg = seg_rec({0, 0}, {1000, 0}), quarter = curve_rec({1000, 0}, {0, 1000}, {0, 0}, false);
    const mat__cont_rec_t circle = curve_rec({1000, 0}, {1000, 0}, {0, 0}, true);
    const double turn = 2000 * MAT_PI;
    const struct {
        const char *what;
        mat__point_t pt;
        const mat__cont_rec_t *edge;
        double straight, along, whole;
    } cases[] = {
        {"a segment", {300, 50}, &seg, 300.5, 300.5, 1000.5},
        {"an arc", {0, 500}, &quarter, std::sqrt(2e6) + 0.5, turn / 4, turn / 4},
        {"an arc's start", {500, 0}, &quarter, 0.5, 0, turn / 4},
        {"behind an arc", {-500, 0}, &quarter, 2000.5, turn / 2, turn / 4},
        {"a circle", {0, -500}, &circle, std::sqrt(2e6) + 0.5, turn / 4, turn},
    };
    for (const auto &c : cases) {
        double straight = -1, along = -1, whole = -1;
        EXPECT_EQ(mat__vec_pt2start(&c.pt, c.edge, &straight), 0) << c.what;
        EXPECT_EQ(mat__vec_full_pt2start(&c.pt, c.edge, &along), 0) << c.what;
        EXPECT_EQ(mat__vec_full_edge_length(c.edge, &whole), 0) << c.what;
        EXPECT_NEAR(straight, c.straight, 1e-6) << c.what;
        EXPECT_NEAR(along, c.along, 1e-6) << c.what;
        EXPECT_NEAR(whole, c.whole, 1e-6) << c.what;
    }
}

TEST(vec, bulges) {
    const mat__point_t a = {100, 0}, b = {0, 100}, c = {0, 0}, off = {0, 112};
    double bulge;
    EXPECT_EQ(mat__vec_bulge(&a, &b, &c, 1, &bulge), 0);
    EXPECT_NEAR(bulge, 100.5 + std::sqrt(5000), 1e-9);
    EXPECT_EQ(mat__vec_bulge(&a, &b, &c, -1, &bulge), 0);
    EXPECT_NEAR(bulge, 100.5 - std::sqrt(5000), 1e-9);
    EXPECT_EQ(mat__vec_bulge(&b, &a, &c, 1, &bulge), 0);
    EXPECT_NEAR(bulge, 100.5 - std::sqrt(5000), 1e-9);
    EXPECT_EQ(mat__vec_bulge(&a, &b, &c, 0, &bulge), 23001);
    EXPECT_EQ(mat__vec_bulge(&a, &off, &c, 1, &bulge), 23001);

    const mat__curve_t quarter = {a, b, c, {0, 0, 0}}, rest = {a, b, c, {1, 0, 0}};
    EXPECT_EQ(mat__vec_bulge2(&quarter, &bulge), 0);
    EXPECT_NEAR(bulge, 100 - std::sqrt(5000), 1e-9);
    EXPECT_EQ(mat__vec_bulge2(&rest, &bulge), 0);
    EXPECT_NEAR(bulge, 100 + std::sqrt(5000), 1e-9);
}

TEST(vec, corners_and_sides) {
    const mat__seg_t in = {{1000, 0}, {0, 0}}, out = {{0, 0}, {0, 300}}, apart = {{1, 0}, {0, 300}};
    mat__seg_t split = {};
    EXPECT_EQ(mat__vec_bissec(&in, &out, &split), 0);
    EXPECT_EQ(split.ps, (mat__point_t{0, 0}));
    EXPECT_EQ(split.pe, (mat__point_t{1000, 1000}));
    EXPECT_EQ(mat__vec_bissec(&in, &apart, &split), 23001);
    double sine;
    EXPECT_EQ(mat_vec_corner_cross({1000, 0}, {0, 0}, {300, 400}, sine), 0);
    EXPECT_NEAR(sine, 0.8, 1e-12);

    const struct {
        mat__point_t ps, pe, pt;
        double dist;
    } sides[] = {
        {{0, 0}, {100, 0}, {0, 10}, 10},
        {{100, 0}, {0, 0}, {0, 10}, -10},
        {{5, 5}, {5, 5}, {0, 10}, 0},
        {{-2147483647, 0}, {2147483647, 0}, {0, -2147483647}, -2147483647},
    };
    for (const auto &c : sides) {
        double dist = 99;
        EXPECT_EQ(mat__vec_on_which_side(&c.ps, &c.pe, &c.pt, &dist), 0);
        EXPECT_DOUBLE_EQ(dist, c.dist);
    }
}

TEST(vec, polar_coordinates) {
    const mat__point_t pc = {0, 0};
    const struct {
        mat__point_t pt;
        double angle;
        int32_t radius;
    } cases[] = {
        {{5, 0}, 0, 5},
        {{0, 5}, MAT_PI / 2, 5},
        {{0, -5}, 1.5 * MAT_PI, 5},
        {{-5, 0}, MAT_PI, 5},
        {{0, 0}, 0, 0},
        {{2147483647, 2147483647}, MAT_PI / 4, 2147483647},
        {{1000000, 1400}, 0.0014, 1000000},
        {{-1000000, -1400}, MAT_PI + 0.0014, 1000000},
    };
    for (const auto &c : cases) {
        double angle = 99;
        int32_t radius = 99;
        EXPECT_EQ(mat__vec_cartesian2polar(&pc, &c.pt, &angle, &radius), 0);
        EXPECT_NEAR(angle, c.angle, 1e-9) << c.pt;
        EXPECT_EQ(radius, c.radius) << c.pt;
    }
    mat__point_t pt;
    EXPECT_EQ(mat__vec_polar2cartesian(MAT_PI / 3, -999, &pc, &pt), 0);
    EXPECT_EQ(pt, (mat__point_t{-499, -865}));
}

TEST(vec, offset_sides_of_a_corner_span_the_limits) {
    const mat__limits_t lim = {0, 0, 1000, 500};
    const double root = std::sqrt(2), flat = std::sqrt(101);
    const struct {
        const char *what;
        mat__seg_t line;
        double direction, other;
        bool cw;
        mat__dseg_t moved;
    } cases[] = {
        {"upwards", {{100, 0}, {100, 50}}, 0, 3, false, {{130, 0}, {130, 500}}},
        {"downwards", {{100, 50}, {100, 0}}, 6, 9, false, {{70, 0}, {70, 500}}},
        {"to the right", {{0, 100}, {50, 100}}, 3, 6, false, {{0, 70}, {1000, 70}}},
        {"to the left, turning back", {{50, 100}, {0, 100}}, 9, 6, false, {{0, 70}, {1000, 70}}},
        {"rising", {{0, 0}, {50, 50}}, 1.5, 4.5, false, {{0, -30 * root}, {1000, 1000 - 30 * root}}},
        {"falling, from the right",
         {{1000, 0}, {950, 50}},
         10.5,
         1.5,
         false,
         {{0, 1000 + 30 * root}, {1000 + 30 * root, 0}}},
        {"rising above the floor",
         {{0, 200}, {100, 210}},
         7,
         4,
         false,
         {{-2000 + 30 * flat, 0}, {3000 + 30 * flat, 500}}},
        {"straight on", {{100, 0}, {100, 50}}, 1, 1, true, {{130, 0}, {130, 500}}},
        {"straight back", {{100, 0}, {100, 50}}, 1, 7, true, {{70, 0}, {70, 500}}},
    };
    for (const auto &c : cases) {
        mat__dseg_t moved = {};
        EXPECT_EQ(mat_vec_offset_line_in_lim(c.line, c.direction, {c.other, true, c.cw}, 30, lim, moved), 0);
        EXPECT_NEAR(moved.ps.x, c.moved.ps.x, 1e-6) << c.what;
        EXPECT_NEAR(moved.ps.y, c.moved.ps.y, 1e-6) << c.what;
        EXPECT_NEAR(moved.pe.x, c.moved.pe.x, 1e-6) << c.what;
        EXPECT_NEAR(moved.pe.y, c.moved.pe.y, 1e-6) << c.what;
    }
    mat__dseg_t moved;
    EXPECT_EQ(mat_vec_offset_line_in_lim({{0, 0}, {0, 9}}, 1, {1, false, true}, 30, lim, moved), 23001);
}

TEST(vec, tangent_to_an_arc) {
    const mat__curve_t upper_half = {{1000, 0}, {-1000, 0}, {0, 0}, {}};
    const struct {
        const char *what;
        mat__seg_t seg;
        std::optional<mat__point_t> touch;
    } cases[] = {
        {"on top", {{-500, 1000}, {500, 1000}}, {{0, 1000}}},
        {"below, where there is no arc", {{-500, -1000}, {500, -1000}}, {}},
        {"beside the top", {{100, 1000}, {500, 1000}}, {}},
        {"a unit above", {{-500, 1001}, {500, 1001}}, {}},
        {"slanted", {{-2000, 585}, {-585, 2000}}, {}},
        {"slanted, touching", {{-1414, 0}, {0, 1414}}, {{-707, 707}}},
    };
    for (const auto &c : cases) {
        std::optional<mat__point_t> touch;
        EXPECT_EQ(mat_trans_seg_curve_tangent_point(c.seg, upper_half, touch), 0) << c.what;
        EXPECT_EQ(touch, c.touch) << c.what;
    }
}

}  // namespace
