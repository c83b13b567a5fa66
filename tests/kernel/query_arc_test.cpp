/*
 * Tests the arc queries of the kernel: whether a point lies on an arc, in integers and in doubles,
 * and the directions, centres, angles, cuts and cross-sections derived from arcs and segments. The
 * first test compares three point queries with an answer known from how the arc was built, over
 * many random radii and sweeps. The others run tables of chosen cases, mostly at ends, near axes,
 * on full circles and at the limits of the integers, where rounding can turn an answer over. Arcs
 * are given both clockwise and counter-clockwise, as the direction decides which part of the
 * circle the two ends stand for.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/query/query.h"

namespace {

mat__point_t on_circle(const mat__point_t &pc, double r, double angle) {
    return {round_i32(pc.x + r * std::cos(angle)), round_i32(pc.y + r * std::sin(angle))};
}

// Every arc, whatever its ends and its sweep, holds the points of its circle that its sweep passes, and no others. Ends
// and points are off the circle by their rounding.
TEST(query_arc, points_on_arcs_of_every_sweep) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> unit(0, 1);
    for (int i = 0; i < 200000; ++i) {
        // The radius runs from 10 to 1e8, spread evenly over its powers of ten. With centres up to
        // 1e7 the coordinates stay within 32 bits.
        const double r = std::pow(10.0, 1 + 7 * unit(random));
        const mat__point_t pc = {round_i32(1e7 * unit(random)), round_i32(1e7 * unit(random))};
        // Every third arc starts on an axis, where one coordinate hardly changes along the circle
        // and rounding matters most.
        const double start = i % 3 ? 2 * MAT_PI * unit(random) : MAT_PI / 2 * (i % 4);
        const double sweep = 2 * MAT_PI * unit(random);
        const bool cw = i & 1;
        mat__curve_t arc = {on_circle(pc, r, start), on_circle(pc, r, start + sweep), pc, {0, 0, 0}};
        // The arc was laid out counter-clockwise from start. Swapping its ends along with the flag
        // describes the same stretch of circle, so the expected answer doesn't depend on cw.
        if (cw) std::swap(arc.ps, arc.pe), arc.flags.cw = 1;

        const double way = 2 * MAT_PI * unit(random);
        // The angle to the nearer end: way and 2 pi - way both measure to the start, from ahead
        // and from behind. With a sweep of 1 and way at 6.2 the start is nearest, 0.083 behind.
        const double to_end = std::min({way, 2 * MAT_PI - way, std::fabs(way - sweep)});
        // Within 3 units of an end the rounding of the points could decide, and ends that close to
        // each other could be taken for a full circle or for a tiny arc.
        if (to_end * r < 3 || std::min(sweep, 2 * MAT_PI - sweep) * r < 3) continue;
        const mat__point_t p = on_circle(pc, r, start + way);
        const mat__dpoint_t dp = to_dpoint(p);
        const mat__dcurve_t darc = to_dcurve(arc);
        int32_t plain = -1, in_doubles = -1, accurate = -1;
        ASSERT_EQ(mat__query_pt_in_curve(&p, &arc, &plain), 0);
        ASSERT_EQ(mat__query_dpt_in_dcurve(&dp, &darc, &in_doubles), 0);
        ASSERT_EQ(mat__query_dpt_in_dcurve_acc(&dp, &darc, 2.0, &accurate), 0);
        const int32_t expected = way < sweep;
        ASSERT_EQ(plain, expected) << "r " << r << " start " << start << " sweep " << sweep << " way " << way;
        ASSERT_EQ(in_doubles, expected) << "r " << r << " start " << start << " sweep " << sweep << " way " << way;
        // The accurate query is compared just beyond 2e-6 radians from an end. At a radius of 1e8
        // that is 200 units, far more than the 3 skipped above; below a radius of 1.5e6 the 3
        // units are the stricter limit.
        if (to_end > 2e-6) {
            ASSERT_EQ(accurate, expected) << "r " << r << " start " << start << " sweep " << sweep << " way " << way;
        }
    }
}

// Code 0 means the point is not on the arc and 1 that it is on it, also at the joint of a full
// circle. At the left and right ends here the code tells where the arc lies: 2 when it runs above
// that end, 3 when below, whichever way the arc is given.
TEST(query_arc, ends_and_full_circles) {
    const struct {
        const char *what;
        mat__dcurve_t arc;
        mat__dpoint_t p;
        int32_t code;
    } cases[] = {
        {"first end of the clockwise way, right", {{100, 0}, {0, -100}, {0, 0}, {1, 0, 0}}, {100, 0}, 3},
        {"last end, right", {{0, 100}, {100, 0}, {0, 0}, {1, 0, 0}}, {100, 0}, 2},
        {"last end, right, given counter-clockwise", {{100, 0}, {0, 100}, {0, 0}, {0, 0, 0}}, {100, 0}, 2},
        {"first end, left", {{-100, 0}, {0, 100}, {0, 0}, {1, 0, 0}}, {-100, 0}, 2},
        {"last end, left", {{0, -100}, {-100, 0}, {0, 0}, {1, 0, 0}}, {-100, 0}, 3},
        {"full circle at its end", {{100, 0}, {100, 0}, {0, 0}, {1, 0, 0}}, {100, 0}, 1},
        {"full circle elsewhere", {{100, 0}, {100, 0}, {0, 0}, {0, 0, 0}}, {-60, 80}, 1},
        {"just behind an end", {{100, 0}, {0, 100}, {0, 0}, {0, 0, 0}}, {99.99, -1.41}, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        int32_t code = -1;
        EXPECT_EQ(mat__query_dpt_in_dcurve(&c.p, &c.arc, &code), 0);
        EXPECT_EQ(code, c.code);
        EXPECT_EQ(mat__query_dpt_in_dcurve_acc(&c.p, &c.arc, 1.0, &code), 0);
        EXPECT_EQ(code, c.code);
    }
}

// Beside an end that stands near an axis, points off the circle come after it only when both coordinates say so.
TEST(query_arc, points_off_the_circle) {
    // Clockwise from (999999,1000) x first grows and y falls. (999998,500) is lower, as a point
    // after the end should be, but its x is too small, so it is out; (1000005,1001) fails by its
    // y. At the other end, (-1,-1000000) has passed it in x and (0,-1000001) in y.
    const struct {
        mat__point_t p;
        int32_t inside;
    } cases[] = {
        {{1000000, 0}, 1},   {{999999, 999}, 1}, {{1000000, 500}, 1}, {{999998, 500}, 0}, {{1000005, 1001}, 0},
        {{999999, 1000}, 1}, {{5, -1000000}, 1}, {{-1, -1000000}, 0}, {{1, -999999}, 1},  {{0, -1000001}, 0},
    };
    for (const bool cw : {true, false}) {
        mat__curve_t arc = {{999999, 1000}, {0, -1000000}, {0, 0}, {1, 0, 0}};
        // The same stretch of circle given the other way round must hold the same points.
        if (!cw) std::swap(arc.ps, arc.pe), arc.flags.cw = 0;
        const mat__dcurve_t darc = to_dcurve(arc);
        for (const auto &[p, expected] : cases) {
            SCOPED_TRACE(testing::Message() << p.x << "," << p.y);
            int32_t inside = -1, code = -1;
            EXPECT_EQ(mat__query_pt_in_curve(&p, &arc, &inside), 0);
            EXPECT_EQ(inside, expected);
            // The shift is far smaller than a unit and must not change an answer, even for the
            // point that is exactly an end.
            const mat__dpoint_t dp = {p.x + 5e-7, p.y - 5e-7};
            EXPECT_EQ(mat__query_dpt_in_dcurve(&dp, &darc, &code), 0);
            // The double query may answer with a code for an end, so any code but 0 counts as
            // being on the arc.
            EXPECT_EQ(code != 0, expected);
        }
    }
}

// Ends a few units apart whose rounding makes x and y disagree about their order: a tiny arc stays tiny, and a nearly
// closed ring stays a ring.
TEST(query_arc, ends_a_few_units_apart) {
    // Counter-clockwise from the x axis y should grow and x shrink, but here both grow. The
    // counter-clockwise arc is a few units long and misses the far side; the clockwise one is
    // nearly the whole ring and holds it, hence the expected value equals cw.
    const mat__point_t pc = {0, 0}, below = {100000, 0}, above = {100001, 5}, far_side = {-100000, 0};
    for (const bool cw : {false, true}) {
        const mat__curve_t arc = {below, above, pc, {cw, 0, 0}};
        int32_t inside = -1;
        EXPECT_EQ(mat__query_pt_in_curve(&far_side, &arc, &inside), 0);
        EXPECT_EQ(inside, cw);
    }
    // On a circle of five inches the angle between the ends is below the tolerance of angles.
    const mat__dcurve_t tiny_arc = {{50000000, 0}, {50000000, 30}, {0, 0}, {0, 0, 0}};
    const mat__dpoint_t opposite = {-50000000, 0};
    int32_t code = -1;
    EXPECT_EQ(mat__query_dpt_in_dcurve_acc(&opposite, &tiny_arc, 1.0, &code), 0);
    EXPECT_EQ(code, 0);
}

// Directions are hours on a clock face: 3 is right, 6 down, 9 left and 0 up. Each is seen from its
// own end looking into the edge, so the two of a segment are 6 apart. A quarter from (100,0)
// counter-clockwise to (0,100) leaves upwards, 0, and seen back from its end runs to the right, 3.
TEST(query_arc, clock_directions) {
    const struct {
        bool is_arc;
        mat__dpoint_t ps, pe;
        bool cw;
        double start, end;
    } cases[] = {
        {false, {0, 0}, {5, 0}, false, 3, 9},      {false, {0, 0}, {-5, 0}, false, 9, 3},
        {false, {0, 0}, {0, 5}, false, 0, 6},      {false, {0, 0}, {0, -5}, false, 6, 0},
        {false, {0, 0}, {-1e-20, 5}, false, 0, 6}, {true, {100, 0}, {0, 100}, false, 0, 3},
        {true, {0, 100}, {100, 0}, true, 3, 0},    {true, {-100, 0}, {100, 0}, true, 0, 0},
    };
    mat_query_clock_dirs_t dirs;
    for (const auto &c : cases) {
        EXPECT_EQ(mat_query_edge_clock_dirs({c.ps, c.pe, {0, 0}, {c.cw, 0, 0}}, c.is_arc, dirs), 0);
        EXPECT_NEAR(dirs.start, c.start, 1e-9);
        EXPECT_NEAR(dirs.end, c.end, 1e-9);
        // Straight up has to be 0 and not 12. The segment leaning left by 1e-20 would round to 12
        // if the result were not folded back.
        EXPECT_LT(std::max(dirs.start, dirs.end), 12.0);
    }
    // A segment whose ends coincide has no direction, and neither has an arc that starts at its
    // own centre.
    EXPECT_EQ(mat_query_edge_clock_dirs({{1, 1}, {1, 1}, {0, 0}, {}}, false, dirs), MAT_QUERY_ERR_ARGUMENT);
    EXPECT_EQ(mat_query_edge_clock_dirs({{0, 0}, {1, 1}, {0, 0}, {}}, true, dirs), MAT_QUERY_ERR_ARGUMENT);
}

TEST(query_arc, centres_from_included_angles) {
    // The sign of the angle gives the direction, positive being counter-clockwise, and whole turns
    // drop out: 540 acts as 180. From (1000,0) to (0,1000), -90 and 270 share the centre
    // (1000,1000), once the short way and once the long way round. In the last case the true
    // centre lies far beyond 32 bits, and the result is held 10 short of the largest integer.
    const struct {
        mat__point_t ps, pe;
        double angle;
        mat__point_t pc;
        uint8_t cw;
    } cases[] = {
        {{100, 0}, {-100, 0}, 180, {0, 0}, 0},
        {{100, 0}, {-100, 0}, -180, {0, 0}, 1},
        {{100, 0}, {-100, 0}, 540, {0, 0}, 0},
        {{1000, 0}, {0, 1000}, 90, {0, 0}, 0},
        {{1000, 0}, {0, 1000}, -90, {1000, 1000}, 1},
        {{1000, 0}, {0, 1000}, 270, {1000, 1000}, 0},
        {{107000, 98000}, {101000, 106000}, -270, {100000, 99000}, 1},
        {{0, 0}, {2147483647, 2147483647}, 0.001, {-2147483637, 2147483637}, 0},
    };
    for (const auto &c : cases) {
        mat__point_t pc = {};
        uint8_t cw = 9;
        EXPECT_EQ(mat__query_get_arc_data(c.ps, c.pe, c.angle, &pc, &cw), 0);
        EXPECT_EQ(cw, c.cw);
        EXPECT_NEAR(pc.x, c.pc.x, 1);
        EXPECT_NEAR(pc.y, c.pc.y, 1);
    }
}

TEST(query_arc, angles_along_arcs) {
    // With pi/2 as the last argument both 0 and pi/2 are in; with -pi/2 the angle -pi/2 is in but
    // 0 is not.
    EXPECT_TRUE(mat__query_in_arc_extent(0, 0, MAT_PI / 2));
    EXPECT_TRUE(mat__query_in_arc_extent(MAT_PI / 2, 0, MAT_PI / 2));
    EXPECT_FALSE(mat__query_in_arc_extent(2, 0, MAT_PI / 2));
    EXPECT_TRUE(mat__query_in_arc_extent(-MAT_PI / 2, 0, -MAT_PI / 2));
    EXPECT_FALSE(mat__query_in_arc_extent(0, 0, -MAT_PI / 2));

    const mat__point_t below = {0, -70}, centre = {0, 0};
    mat__curve_t arc = {{100, 0}, {0, 100}, centre, {0, 0, 0}};
    double dist = -1;
    // The angle is measured from the arc's start in the direction of the arc: from the right to
    // the bottom it is three quarters of a turn counter-clockwise and one quarter clockwise.
    EXPECT_EQ(mat__query_angdist_pt2curveps(&below, &arc, nullptr, &dist), 0);
    EXPECT_NEAR(dist, 3 * MAT_PI / 2, 1e-9);
    arc.flags.cw = 1;
    EXPECT_EQ(mat__query_angdist_pt2curveps(&below, &arc, nullptr, &dist), 0);
    EXPECT_NEAR(dist, MAT_PI / 2, 1e-9);
    // A start angle passed in takes the place of the arc's own. Here it is where the point lies,
    // so nothing is left to travel.
    const double start = -MAT_PI / 2;
    EXPECT_EQ(mat__query_angdist_pt2curveps(&below, &arc, &start, &dist), 0);
    EXPECT_EQ(dist, 0);
    // The centre itself has no angle, so the call is refused.
    EXPECT_EQ(mat__query_angdist_pt2curveps(&centre, &arc, nullptr, &dist), 17001);
}

// Half a turn about the origin, clockwise over the top.
TEST(query_arc, parts_of_arcs) {
    const mat__curve_t whole = {{-1000, 0}, {1000, 0}, {0, 0}, {1, 1, 0}};
    mat__point_t mid = {};
    EXPECT_EQ(mat__query_curve_mid_pt(&whole, &mid), 0);
    EXPECT_TRUE(same_point(mid, {0, 1000}));

    mat__curve_t tail = whole;
    // The start stays and the end is pulled back to 0.1 radians from it: 1000 cos 0.1 = 995 and
    // 1000 sin 0.1 = 99.8, rounded to 100.
    mat_query_curve_tail(tail);
    EXPECT_TRUE(same_point(tail.pe, {-995, 100}) && same_point(tail.ps, whole.ps));

    // Cutting keeps the named end and moves the other so that the sweep is no more than the given
    // one. Half a turn cut to pi/2 ends halfway, at the top when clockwise and at the bottom
    // otherwise. A limit of 4 is more than pi, so the arc stays whole.
    const struct {
        mat_query_keep_t kept;
        bool cw;
        double largest;
        mat__point_t ps, pe;
    } cases[] = {
        {mat_query_keep_t::END, true, MAT_PI / 2, {0, 1000}, {1000, 0}},
        {mat_query_keep_t::START, true, MAT_PI / 2, {-1000, 0}, {0, 1000}},
        {mat_query_keep_t::END, false, MAT_PI / 2, {0, -1000}, {1000, 0}},
        {mat_query_keep_t::START, false, MAT_PI / 2, {-1000, 0}, {0, -1000}},
        {mat_query_keep_t::END, true, 4, {-1000, 0}, {1000, 0}},
    };
    for (const auto &c : cases) {
        mat__curve_t cut = whole;
        cut.flags.cw = c.cw;
        mat_query_curve_cut(cut, c.kept, c.largest);
        EXPECT_TRUE(same_point(cut.ps, c.ps) && same_point(cut.pe, c.pe)) << cut.ps.y << ", " << cut.pe.y;
        // The flags have to come through the cut unchanged.
        EXPECT_TRUE(cut.flags.cw == c.cw && cut.flags.convexity);
    }
}

// Being in line is not enough: (11,11) lies beyond the end. For a segment without length a cross
// product is 0 for every point, so (5,5) shows that its extent is checked as well.
TEST(query_arc, points_on_segments) {
    const struct {
        mat__dpoint_t p;
        mat__dseg_t seg;
        bool is_on;
    } cases[] = {
        {{0, 0}, {{0, 0}, {10, 10}}, true},    {{5, 5}, {{0, 0}, {10, 10}}, true}, {{5, 6}, {{0, 0}, {10, 10}}, false},
        {{11, 11}, {{0, 0}, {10, 10}}, false}, {{3, 0}, {{0, 0}, {10, 0}}, true},  {{3, 1}, {{0, 0}, {10, 0}}, false},
        {{5, 5}, {{3, 3}, {3, 3}}, false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(mat_query_dpoint_on_dseg(c.p, c.seg), c.is_on) << c.p.x << ", " << c.p.y;
}

TEST(query_arc, cross_sections) {
    // The first segment follows the line, lengthened at both ends by the extension, or by the half
    // width when that is -1. The second crosses it at the given ratio of its length, and its ends
    // come in order of x, then y, whichever way the line runs. In the slanted case the direction
    // is (0.6,0.8): 10 along it is (6,8), and 50 across it from the middle (150,200) gives
    // (110,230) and (190,170).
    const struct {
        const char *what;
        mat__line_t line;
        double ratio;
        int32_t extension;
        mat__seg_t along, cross;
    } cases[] = {
        {"to the right", {{{0, 0}, {100, 0}}, {1, 10}}, 0.5, 3, {{-3, 0}, {103, 0}}, {{50, -10}, {50, 10}}},
        {"to the left, by its half width",
         {{{100, 0}, {0, 0}}, {1, 10}},
         0,
         -1,
         {{110, 0}, {-10, 0}},
         {{100, -10}, {100, 10}}},
        {"down", {{{0, 100}, {0, 0}}, {0, 10}}, 1, 5, {{0, 105}, {0, -5}}, {{-10, 0}, {10, 0}}},
        {"slanted", {{{0, 0}, {300, 400}}, {1, 50}}, 0.5, 10, {{-6, -8}, {306, 408}}, {{110, 230}, {190, 170}}},
        {"a point", {{{7, 7}, {7, 7}}, {0, 2}}, 0.5, -1, {{7, 5}, {7, 9}}, {{5, 7}, {9, 7}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        mat__seg_t along = {}, cross = {};
        EXPECT_EQ(mat__query_line_cross_sect(&c.line, c.ratio, c.extension, &along, &cross), 0);
        EXPECT_TRUE(same_point(along.ps, c.along.ps) && same_point(along.pe, c.along.pe))
            << along.ps.x << "," << along.ps.y << " " << along.pe.x << "," << along.pe.y;
        EXPECT_TRUE(same_point(cross.ps, c.cross.ps) && same_point(cross.pe, c.cross.pe))
            << cross.ps.x << "," << cross.ps.y << " " << cross.pe.x << "," << cross.pe.y;
        // A ratio above 1 would lie off the line and is refused.
        EXPECT_EQ(mat__query_line_cross_sect(&c.line, 1.5, 0, &along, &cross), 17001);
    }
}

}  // namespace
