/*
 * Checks queries on integer shapes (tangents, parallels, halves, equality, lengths and areas,
 * shortest chains) against results worked out by hand. Many tests walk a table of cases: shape()
 * packs a body into a tagged mat__shape_t, the query runs, and its status and its outputs are
 * checked apart. Outputs often start at values that no right answer has, such as 9 for a flag, so
 * a query that returns 0 without writing them fails. The chain tests receive an array from the
 * query, which chain_t holds and frees.
 */
#include "mat/query.h"

#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/print.h"
#include "support/shapes.h"

namespace {

using test::seg;

// Writes the body over the start of the shape's union with no check that Body is the struct that
// type stands for, so each caller has to pair them. The shape is zeroed first, which leaves the
// bytes past a short body at zero.
template <class Body>
mat__shape_t shape(mat__shape_type_t type, const Body &body) {
    mat__shape_t s = {};
    s.type = type;
    reinterpret_cast<Body &>(s.s) = body;
    return s;
}

// The second field of the circle is its radius: tangents from distance 2000 touch at x = 1000 *
// 1000 / 2000 = 500 and y = 1000 * sqrt(3) / 2, about 866, above and below. A point inside has no
// tangent, which is a count of 0 and not an error.
TEST(query, tangency_points) {
    const mat__circle_t circle = {{0, 0}, 1000};
    const mat__point_t outside = {2000, 0}, inside = {500, 0};
    mat__point_t found[2] = {};
    int32_t n = -1;
    EXPECT_EQ(mat__query_tangency_point(&circle, &outside, found, &n), 0);
    ASSERT_EQ(n, 2);
    EXPECT_EQ(found[0].x, found[1].x);
    EXPECT_EQ(found[0].y, -found[1].y);
    EXPECT_NEAR(found[0].x, 500, 1);
    EXPECT_NEAR(std::abs(found[0].y), 866, 1);
    EXPECT_EQ(mat__query_tangency_point(&circle, &inside, found, &n), 0);
    EXPECT_EQ(n, 0);
}

TEST(query, parallel_segments) {
    // An offset of 100 across a diagonal is 70.71 on either axis, and the results drop the
    // fraction: -70.71 gives -70 and 929.29 gives 929. The third and fifth rows put side on the
    // line itself and pin down which way the copy goes then. The copy keeps the direction of seg.
    // In the last row x would pass the int32_t maximum and stays at it.
    const struct {
        mat__seg_t seg;
        int32_t dist;
        mat__point_t side;
        mat__seg_t parallel;
    } cases[] = {
        {{{0, 0}, {1000, 1000}}, 100, {0, 1000}, {{-70, 70}, {929, 1070}}},
        {{{1000, 1000}, {0, 0}}, 100, {0, 1000}, {{929, 1070}, {-70, 70}}},
        {{{0, 0}, {1000, 1000}}, 100, {500, 500}, {{-70, 70}, {929, 1070}}},
        {{{0, 0}, {1000, 1000}}, 100, {1000, 0}, {{70, -70}, {1070, 929}}},
        {{{5, 0}, {5, 9}}, 10, {5, 3}, {{15, 0}, {15, 9}}},
        {{{5, 9}, {5, 0}}, 10, {4, 3}, {{-5, 9}, {-5, 0}}},
        {{{0, 5}, {9, 5}}, 10, {4, 3}, {{0, -5}, {9, -5}}},
        {{{2147483647, 0}, {2147483647, 9}}, 10, {2147483647, 3}, {{2147483647, 0}, {2147483647, 9}}},
    };
    for (const auto &c : cases) {
        mat__seg_t parallel = {};
        EXPECT_EQ(mat__query_parallel_seg(&c.seg, c.dist, &c.side, &parallel), 0);
        EXPECT_EQ(parallel.ps, c.parallel.ps);
        EXPECT_EQ(parallel.pe, c.parallel.pe);
    }
}

TEST(query, extended_points) {
    // With dir 0 the point picked by npoint moves towards the other one, with dir 1 away from it.
    // For type 1 the amount is a share of the distance between the points. Example: (300, 400) is
    // 500 from the origin, so 50 further out is (330, 440). Points that coincide give no
    // direction: a distance then goes along y, up for dir 0 and down for dir 1, and a ratio moves
    // nothing.
    const struct {
        mat__point_t p1, p2;
        int32_t type, dir, npoint;
        double amount;
        mat__point_t moved;
    } cases[] = {
        {{0, 0}, {1000, 0}, 1, 0, 1, 0.5, {500, 0}},
        {{0, 0}, {1000, 0}, 1, 1, 1, 0.5, {-500, 0}},
        {{0, 0}, {1000, 500}, 1, 0, 1, 0.5, {499, 249}},
        {{0, 0}, {1000, 500}, 1, 1, 1, 0.5, {-499, -249}},
        {{0, 0}, {0, -70}, 0, 0, 1, 30, {0, -30}},
        {{0, 0}, {0, -70}, 0, 1, 2, 30, {0, -100}},
        {{7, 7}, {7, 7}, 0, 0, 1, 30, {7, 37}},
        {{7, 7}, {7, 7}, 0, 1, 1, 30, {7, -23}},
        {{7, 7}, {7, 7}, 1, 0, 2, 3, {7, 7}},
        {{0, 0}, {300, 400}, 0, 1, 2, 50, {330, 440}},
    };
    for (const auto &c : cases) {
        mat__query_ext_t request = {c.type, c.dir, c.npoint, {}};
        // The table holds both kinds of amount as a double; only the member that type selects is
        // filled, a distance in whole units or a ratio.
        if (c.type == 0) request.by.dist = static_cast<int32_t>(c.amount);
        if (c.type == 1) request.by.ratio = c.amount;
        mat__point_t moved = {};
        EXPECT_EQ(mat__query_point_extr(&c.p1, &c.p2, &request, &moved), 0);
        EXPECT_EQ(moved, c.moved);
    }
    const mat__point_t p = {0, 0};
    mat__point_t moved = {};
    // One field at a time is out of range: type 2, dir 2, npoint 0 and npoint 3.
    for (const mat__query_ext_t &bad : {mat__query_ext_t{2, 0, 1, {}}, {0, 2, 1, {}}, {0, 0, 0, {}}, {0, 0, 3, {}}}) {
        EXPECT_EQ(mat__query_point_extr(&p, &p, &bad, &moved), 17001);
    }
}

TEST(query, united_segments) {
    // The segment over starts beyond a and runs back into it, so the union has to come from the
    // outermost ends and not from the order in which they are given.
    const mat__seg_t a = {{0, 0}, {10, 0}}, touching = {{10, 0}, {20, 0}}, over = {{20, 0}, {5, 0}};
    for (const mat__seg_t &b : {touching, over}) {
        mat__seg_t all = {};
        EXPECT_EQ(mat__query_unify_segs(&a, &b, &all), 0);
        EXPECT_EQ(all.ps, (mat__point_t{0, 0}));
        EXPECT_EQ(all.pe, (mat__point_t{20, 0}));
    }
}

// The first half replaces the given shape and the second goes to the output. The middle (-2.5,
// -3.5) becomes (-3, -4), where a plain cast would give (-2, -3). Both halves must use the same
// rounded point, or a gap opens between them.
TEST(query, halves) {
    mat__shape_t line = shape(MAT_SHAPE_LINE, mat__line_t{{{-5, -7}, {0, 0}}, {1, 30}});
    mat__shape_t second = {};
    EXPECT_EQ(mat__query_split(&line, &second), 0);
    EXPECT_EQ(line.s.seg.pe, (mat__point_t{-3, -4}));
    EXPECT_EQ(second.s.seg.ps, (mat__point_t{-3, -4}));
    EXPECT_EQ(second.s.seg.pe, (mat__point_t{0, 0}));
    // The second half inherits the width together with its cap: {1, 30} packs into 30 * 2 + 1 =
    // 61.
    EXPECT_EQ(width_word(second.s.line.w), 61u);

    // Equal ends mean a full circle, so the cut falls opposite the start, at (-100, 0), and the
    // second half takes over the flags and the width.
    mat__shape_t ring = shape(MAT_SHAPE_ARC, mat__arc_t{{100, 0}, {100, 0}, {0, 0}, {1, 1, 0}, {0, 30}});
    EXPECT_EQ(mat__query_split(&ring, &second), 0);
    EXPECT_EQ(ring.s.arc.ps, (mat__point_t{100, 0}));
    EXPECT_EQ(ring.s.arc.pe, (mat__point_t{-100, 0}));
    EXPECT_EQ(second.s.arc.ps, (mat__point_t{-100, 0}));
    EXPECT_EQ(second.s.arc.pe, (mat__point_t{100, 0}));
    EXPECT_TRUE(second.s.arc.flags.cw && second.s.arc.flags.convexity && second.s.arc.w.r == 30);
}

TEST(query, equal_shapes) {
    const mat_cont_holder square = test::contour("0,0 0,9 9,9 9,0"), other = test::contour("0,0 0,9 9,9 9,1");
    const mat__curve_t curve = {{100, 0}, {0, 100}, {0, 0}, {0, 0, 0}};
    mat__curve_t marked = curve, turned = curve;
    marked.flags.convexity = 1;
    turned.flags.cw = 1;
    // The convexity mark does not count towards equality, while the direction of a curve and the
    // cap of a line do. Two empty poly shapes are reported as unequal, with status 0.
    const struct {
        const char *what;
        mat__shape_t a, b;
        uint8_t equal;
    } cases[] = {
        {"curves but for the mark", shape(MAT_SHAPE_CURVE, curve), shape(MAT_SHAPE_CURVE, marked), 1},
        {"curves but for the direction", shape(MAT_SHAPE_CURVE, curve), shape(MAT_SHAPE_CURVE, turned), 0},
        {"lines but for the cap", shape(MAT_SHAPE_LINE, mat__line_t{{{0, 0}, {1, 1}}, {0, 5}}),
         shape(MAT_SHAPE_LINE, mat__line_t{{{0, 0}, {1, 1}}, {1, 5}}), 0},
        {"a circle and a square", shape(MAT_SHAPE_CIRCLE, mat__circle_t{{0, 0}, 5}),
         shape(MAT_SHAPE_SQUARE, mat__square_t{{0, 0}, 5}), 0},
        {"rectangles", shape(MAT_SHAPE_RECT, mat__rect_t{{0, 0}, 5, 6}),
         shape(MAT_SHAPE_RECT, mat__rect_t{{0, 0}, 5, 6}), 1},
        {"poly", shape(MAT_SHAPE_POLY, mat__points_t{}), shape(MAT_SHAPE_POLY, mat__points_t{}), 0},
        {"contours", shape(MAT_SHAPE_CONT, square.cont), shape(MAT_SHAPE_CONT, square.cont), 1},
        {"contours of other corners", shape(MAT_SHAPE_CONT, square.cont), shape(MAT_SHAPE_CONT, other.cont), 0},
    };
    for (const auto &c : cases) {
        uint8_t equal = 9;
        EXPECT_EQ(mat__query_are_shapes_equal(&c.a, &c.b, &equal), 0) << c.what;
        EXPECT_EQ(equal, c.equal) << c.what;
    }
    // An unsupported type is an error even when both arguments are the same object.
    const mat__shape_t odd = shape(static_cast<mat__shape_type_t>(3), 0);
    uint8_t equal;
    EXPECT_EQ(mat__query_are_shapes_equal(&odd, &odd, &equal), 19001);
}

TEST(query, lengths_and_areas) {
    const mat_cont_holder frame = test::contour("0,0 0,90 90,90 90,0 | 30,30 60,30 60,60 30,60");
    const mat__arc_t half_ring = {{-1000, 0}, {1000, 0}, {0, 0}, {1, 0, 0}, {0, 10}};
    // Segments and lines report half a unit more than the distance of their ends: 5 gives 5.5. The
    // width of a line is a radius: 100 * 20 = 2000, plus pi * 10 * 10 for two round caps or 2 * 10
    // * 20 = 400 for two square ones. A square is given by half its side, so 200000 squared is
    // 4e10, but a rectangle by its full sides. The frame is 90 * 90 less a hole of 30 * 30.
    const struct {
        mat__shape_t shape;
        double len, area;  // -1: no length
    } cases[] = {
        {seg({0, 0}, {3, 4}), 5.5, 0},
        {shape(MAT_SHAPE_LINE, mat__line_t{{{0, 0}, {100, 0}}, {0, 10}}), 100.5, 2000 + 100 * MAT_PI},
        {shape(MAT_SHAPE_LINE, mat__line_t{{{0, 0}, {100, 0}}, {1, 10}}), 100.5, 2400},
        {shape(MAT_SHAPE_ARC, half_ring), 1000 * MAT_PI, 20000 * MAT_PI + 100 * MAT_PI},
        {shape(MAT_SHAPE_CIRCLE, mat__circle_t{{5, 5}, 100000}), -1, 1e10 * MAT_PI},
        {shape(MAT_SHAPE_SQUARE, mat__square_t{{5, 5}, 100000}), -1, 4e10},
        {shape(MAT_SHAPE_RECT, mat__rect_t{{5, 5}, 100000, 200000}), -1, 2e10},
        {shape(MAT_SHAPE_CONT, frame.cont), -1, 7200},
    };
    for (const auto &c : cases) {
        double len = -1, area = -1;
        // A shape without a length is refused, and the check of len that follows shows that the
        // refused call left the -1 in place.
        EXPECT_EQ(mat__query_shape_len(&c.shape, &len), c.len < 0 ? 17001 : 0);
        EXPECT_DOUBLE_EQ(len, c.len);
        EXPECT_EQ(mat__query_shape_area(&c.shape, &area), 0);
        EXPECT_DOUBLE_EQ(area, c.area);
    }
}

TEST(query, corrected_arc_ends) {
    // The start sets the radius, 1000. An end that is 2 off is kept, one that is 3 off moves along
    // its ray onto the circle: (-1200, -1600) is 2000 out and comes back to (-600, -800).
    const struct {
        mat__point_t pe, corrected;
    } cases[] = {{{0, 1002}, {0, 1002}}, {{0, 1003}, {0, 1000}}, {{0, 990}, {0, 1000}}, {{-1200, -1600}, {-600, -800}}};
    for (const auto &c : cases) {
        mat__curve_t curve = {{1000, 0}, c.pe, {0, 0}, {0, 0, 0}};
        EXPECT_EQ(mat__query_fix_curve_end(&curve), 0);
        EXPECT_EQ(curve.pe, c.corrected);
    }
}

TEST(query, chord_angles) {
    // The angle is pi at half the diameter and a full turn at the whole diameter, where it stops:
    // 900 gives no more than 100 does.
    const struct {
        int32_t dist;
        double diameter, angle;
    } cases[] = {{0, 100, 0}, {50, 100, MAT_PI}, {100, 100, 2 * MAT_PI}, {900, 100, 2 * MAT_PI}};
    double angle = -1;
    for (const auto &c : cases) {
        EXPECT_EQ(mat__query_delta_to_chord_angle(c.dist, c.diameter, &angle), 0);
        EXPECT_NEAR(angle, c.angle, 1e-12);
    }
    // The two variants differ at the edges. The integer one refuses -1 and caps large distances;
    // the double one takes -1e-7 as 0 and refuses a distance equal to the diameter.
    EXPECT_EQ(mat__query_delta_to_chord_angle(-1, 100, &angle), 17001);
    EXPECT_EQ(mat__query_delta_to_chord_angle_double(50, 100, &angle), 0);
    EXPECT_NEAR(angle, MAT_PI, 1e-12);
    EXPECT_EQ(mat__query_delta_to_chord_angle_double(-1e-7, 100, &angle), 0);
    EXPECT_EQ(angle, 0);
    EXPECT_EQ(mat__query_delta_to_chord_angle_double(100, 100, &angle), 17001);
}

TEST(query, contours_that_are_nearly_rectangles_or_lines) {
    const mat__shape_t none = {};
    const mat__shape_t box = shape(MAT_SHAPE_RECT, mat__rect_t{{0, 0}, 1000, 400});
    // In the strings, > or < after a corner starts an arc about the point that follows, the sign
    // giving its direction, and | begins a hole. The tolerance passed is 15, so corners cut by 10
    // still make a box and a corner cut by 30 does not. A line is found with its ends at the
    // centres of the round ends and half the height, 200 of 400, as its radius.
    const struct {
        const char *contour;
        mat__shape_t found;
    } cases[] = {
        {"0,0 0,400 1000,400 1000,0", box},
        {"0,10 0,390 10,400 990,400 1000,390 1000,10 990,0 10,0", box},
        {"0,10 0,390>10,390 10,400 990,400>990,390 1000,390 1000,10>990,10 990,0 10,0>10,10", box},
        {"0,30 0,390 10,400 990,400 1000,390 1000,10 990,0 30,0", none},
        {"0,0 0,400 500,400 500,200 1000,200 1000,0", none},
        {"0,0 0,400 1000,400 1000,0 | 10,10 20,10 20,20", none},
        {"200,0>200,200 200,400 800,400>800,200 800,0",
         shape(MAT_SHAPE_LINE, mat__line_t{{{200, 200}, {800, 200}}, {0, 200}})},
        {"0,800>200,800 400,800 400,200>200,200 0,200",
         shape(MAT_SHAPE_LINE, mat__line_t{{{200, 800}, {200, 200}}, {0, 200}})},
        {"200,0<200,200 200,400 800,400>800,200 800,0", none},  // an end bitten out
        {"200,0>800,200 200,400 800,400>200,200 800,0", none},  // flat ends
        {"0,0 0,300 300,300>300,200 400,200>300,100", none},    // one side lies, the other stands
    };
    for (const auto &c : cases) {
        const mat_cont_holder cont = test::contour(c.contour);
        const mat__shape_t given = shape(MAT_SHAPE_CONT, cont.cont);
        mat__shape_t found = {};
        uint8_t flag = 9, equal = 0;
        EXPECT_EQ(mat__query_is_cont_almost_rect_or_line(&given, 15, &flag, &found), 0) << c.contour;
        EXPECT_EQ(flag, c.found.type != 0) << c.contour;
        // Type 0 marks a row where nothing should be found. After a wrong flag there is no pair to
        // compare either.
        if (!flag || !c.found.type) continue;
        EXPECT_EQ(mat__query_are_shapes_equal(&found, &c.found, &equal), 0) << c.contour;
        EXPECT_TRUE(equal) << c.contour;
    }
}

// ---- Chains of shapes ----

struct chain_t {
    int32_t status, num = -1, dist = -1;
    mat__shape_t *path = nullptr;
    chain_t(const std::vector<mat__shape_t> &shapes, int32_t bound, int32_t start, int32_t end) {
        status = mat__query_find_shortest_path(shapes.data(), static_cast<int32_t>(shapes.size()), bound, start, end,
                                               &path, &num, &dist);
    }
    // The array belongs to this object, so a copy would free it a second time.
    chain_t(const chain_t &) = delete;
    ~chain_t() {
        if (path) FREE_ARRAY(path);
    }
};

// Pads in a row 100 apart, a shortcut past the second, and one far away.
TEST(query, shortest_chains) {
    std::vector<mat__shape_t> pads;
    for (const mat__point_t &pc : {mat__point_t{0, 0}, {300, 0}, {600, 0}, {900, 0}, {9000, 0}}) {
        pads.push_back(shape(MAT_SHAPE_CIRCLE, mat__circle_t{pc, 100}));
    }
    pads.push_back(seg({150, 150}, {750, 150}));

    // From the rim of pad 0 to the segment it is sqrt(150 * 150 * 2) - 100 = 112.1, just within
    // the bound of 113 and counted as 112. Two such hops make 224 and beat the three gaps of the
    // row, 300. The path lists the connecting pieces from the end back to the start, so path[1] is
    // the first hop.
    const chain_t row(pads, 113, 0, 3);
    EXPECT_EQ(row.status, 0);
    EXPECT_EQ(row.num, 2);  // past the row by the segment
    ASSERT_TRUE(row.path);
    EXPECT_EQ(row.path[1].s.seg.pe, (mat__point_t{150, 150}));
    EXPECT_EQ(row.path[0].s.seg.ps, (mat__point_t{750, 150}));
    EXPECT_EQ(row.dist, 2 * 112);

    // From a pad in a plane to one beside the plane.
    const std::vector<mat__shape_t> nested = {shape(MAT_SHAPE_CIRCLE, mat__circle_t{{0, 0}, 1000}),
                                              shape(MAT_SHAPE_CIRCLE, mat__circle_t{{0, 0}, 10000}),
                                              shape(MAT_SHAPE_CIRCLE, mat__circle_t{{12000, 0}, 1000})};
    // The direct gap of 10000 exceeds the bound. The pad lies in the plane, so that step costs
    // nothing, and from the plane's rim at 10000 to the next pad's edge at 11000 it is 1000.
    EXPECT_EQ(chain_t(nested, 5000, 0, 2).dist, 1000);

    // Finding no chain is a success with a null path and MAT_FAR. A start that is also the end
    // gives a path without hops, except in a list of one shape, which counts as no chain.
    const chain_t out_of_reach(pads, 101, 0, 4), too_far(pads, 50, 0, 1), itself(pads, 101, 2, 2),
        alone({pads[0]}, 9, 0, 0);
    for (const chain_t *none : {&out_of_reach, &too_far, &alone}) {
        EXPECT_EQ(none->status, 0);
        EXPECT_TRUE(!none->path && none->num == 0 && none->dist == MAT_FAR);
    }
    EXPECT_TRUE(itself.status == 0 && itself.path && itself.num == 0 && itself.dist == 0);
    // The six shapes have indexes 0 to 5, so 6 is the first one past the end. With an empty list
    // the same call succeeds although index 0 does not exist.
    EXPECT_EQ(chain_t(pads, 101, 0, 6).status, 17001);
    EXPECT_EQ(chain_t(pads, 101, -1, 2).status, 17001);
    EXPECT_EQ(chain_t({}, 101, 0, 0).status, 0);
    std::vector<mat__shape_t> with_points = pads;  // can't be measured, however far away
    with_points.push_back(shape(MAT_SHAPE_POLY, mat__points_t{}));
    EXPECT_EQ(chain_t(with_points, 101, 0, 1).status, 15002);
    test::expect_survives_failing_allocations([&] { return chain_t(pads, 101, 0, 3).status; });
}

}  // namespace
