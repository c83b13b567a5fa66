// Arcs: roundings, representations, centres, cuts, legality, points of ellipses.

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "kernel/trans/trans_arc.h"
#include "support/alloc_failure.h"
#include "vez/lowlevel.h"

namespace {

mat__dcurve_t darc(mat__dpoint_t ps, mat__dpoint_t pe, mat__dpoint_t pc, bool cw = false) {
    return {ps, pe, pc, {cw, 0, 0}};
}

// Difference between the radii at the two ends; it is 0 when both lie on one circle about pc.
double gap(const mat__dcurve_t &a) {
    return std::fabs(point_dist(a.ps, a.pc) - point_dist(a.pe, a.pc));
}

// Here w is the diameter, ang the direction of the start seen from the centre and sweep the signed
// turn, negative when clockwise. Both angles are in radians.
struct sweep_t {
    int32_t status;
    double w, ang, sweep;
};

// Mode 0 turns an arc into numbers, mode 1 goes the other way. The arc is taken by value because
// the call gets a pointer it could write through.
sweep_t represent(mat__dcurve_t a) {
    sweep_t s = {};
    s.status = mat__trans_dcurve_representation(0, &a, &s.w, &s.ang, &s.sweep);
    return s;
}

TEST(trans_arc, plain_rounding_moves_the_centre_along_one_axis) {
    // The centre slides along one axis until both ends are equally far. For the steep chord x
    // stays 0 and y solves 100^2 + y^2 = 90^2 + (50 - y)^2, which gives y = 6 and a radius of
    // sqrt(10036). Where the centre stays put, r is the mean of the two radii: 5 and 5 + 2e-7 give
    // 5 + 1e-7.
    const struct {
        const char *name;
        mat__dcurve_t arc;
        mat__dpoint_t pc;
        double r;
    } cases[] = {
        {"exact", darc({5, 0}, {0, 5}, {0, 0}), {0, 0}, 5},
        {"radii almost equal", darc({5, 0}, {0, 5 + 2e-7}, {0, 0}), {0, 0}, 5 + 1e-7},
        {"vertical chord keeps x", darc({30, 0}, {30, 80}, {0, 41}), {0, 40}, 50},
        {"horizontal chord keeps y", darc({0, 30}, {80, 30}, {41, 0}), {40, 0}, 50},
        {"steep chord keeps x", darc({100, 0}, {90, 50}, {0, 0}), {0, 6}, std::sqrt(10036.0)},
        {"flat chord keeps y", darc({0, 100}, {50, 90}, {0, 0}), {6, 0}, std::sqrt(10036.0)},
        {"away from the origin", darc({1100, 2000}, {1090, 2050}, {1000, 2000}), {1000, 2006}, std::sqrt(10036.0)},
        // The bisector of a chord of 2 units passes the centre far away: the arc of almost a turn stays as it is.
        {"undone", darc({1000, 0}, {1002, 1}, {0, 0}, true), {0, 0}, (1000 + std::sqrt(1002.0 * 1002 + 1)) / 2},
    };
    for (const auto &c : cases) {
        mat__dcurve_t arc = c.arc;
        double r = 0;
        ASSERT_EQ(mat__trans_dcurve_round(&arc, &r), 0) << c.name;
        EXPECT_NEAR(arc.pc.x, c.pc.x, 1e-9) << c.name;
        EXPECT_NEAR(arc.pc.y, c.pc.y, 1e-9) << c.name;
        EXPECT_NEAR(r, c.r, 1e-9) << c.name;
    }
}

TEST(trans_arc, strict_rounding_takes_the_nearest_centre) {
    // The nearest centre is the foot of the perpendicular from the old one to the chord's
    // bisector. For the chord (60, -21) the squared radii are 10000 and 9841; half their
    // difference, 79.5, over the squared chord length 4041 scales the shift against the chord. In
    // the last two rows only one coordinate moves: with x kept at 0, 19 * y = -80.5.
    const struct {
        const char *name;
        mat__dcurve_t arc;
        mat__dpoint_t pc;
    } cases[] = {
        {"vertical chord", darc({30, 0}, {30, 80}, {0, 41}), {0, 40}},
        {"horizontal chord", darc({0, 30}, {80, 30}, {41, 0}), {40, 0}},
        {"foot of the old centre", darc({0, 100}, {60, 79}, {0, 0}), {79.5 * -60 / 4041, 79.5 * 21 / 4041}},
        {"end above the centre stays there", darc({0, 100}, {60, 81}, {0, 0}), {0, -80.5 / 19}},
        {"end beside the centre stays there", darc({100, 0}, {81, 60}, {0, 0}), {-80.5 / 19, 0}},
    };
    for (const auto &c : cases) {
        mat__dcurve_t arc = c.arc;
        double r = 0;
        ASSERT_EQ(mat_trans_dcurve_check(arc, r), 0) << c.name;
        EXPECT_LT(gap(arc), 1e-6) << c.name;
        EXPECT_NEAR(r, point_dist(arc.ps, arc.pc), 1e-6) << c.name;
        EXPECT_NEAR(arc.pc.x, c.pc.x, 1e-9) << c.name;
        EXPECT_NEAR(arc.pc.y, c.pc.y, 1e-9) << c.name;
    }
}

// Any arc that was drawn on a true circle and stored in integers comes out consistent, its ends where they were.
TEST(trans_arc, both_roundings_make_stored_arcs_consistent) {
    // The fixed seed makes the engine repeat its sequence, so the index printed with a failure
    // leads back to the same arc.
    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> turn(0, 2 * MAT_PI), size(0, 1);
    for (int i = 0; i < 200000; ++i) {
        // The exponent is drawn evenly, which spreads the radii over all scales from about 2.7 to
        // 4.9e8. With centres within 5e8 of the origin, an end stays below 1e9 on either axis and
        // fits an int32_t.
        const double r = std::exp(1 + size(random) * 19);
        const mat__point_t pc = {round_i32((size(random) - 0.5) * 1e9), round_i32((size(random) - 0.5) * 1e9)};
        const double a = turn(random), b = turn(random);
        const mat__curve_t stored = {{round_i32(pc.x + r * std::cos(a)), round_i32(pc.y + r * std::sin(a))},
                                     {round_i32(pc.x + r * std::cos(b)), round_i32(pc.y + r * std::sin(b))},
                                     pc,
                                     {i % 2 == 0, 0, 0}};
        for (const bool strict : {false, true}) {
            // Both roundings change the arc in place, so each has to start from a fresh copy of
            // the stored one.
            mat__dcurve_t arc = to_dcurve(stored);
            double radius = -1;
            ASSERT_EQ(strict ? mat_trans_dcurve_check(arc, radius) : mat__trans_dcurve_round(&arc, &radius), 0) << i;
            ASSERT_NEAR(radius, (point_dist(arc.ps, arc.pc) + point_dist(arc.pe, arc.pc)) / 2, 1e-5) << i;
            ASSERT_TRUE(same_point(round_point(arc.ps), stored.ps) && same_point(round_point(arc.pe), stored.pe)) << i;
            // A centre that has not moved may keep the uneven radii that storing in integers
            // caused, so the tight limit on the gap holds only for a centre that was moved.
            const bool undone = arc.pc.x == pc.x && arc.pc.y == pc.y;
            ASSERT_TRUE(undone || gap(arc) < 1e-5) << i;
        }
    }
}

TEST(trans_arc, representation) {
    const double pi = MAT_PI;
    // Angles are measured from the positive x axis, and a start at (-5, -5) gives -0.75 pi, not
    // 1.25 pi. Equal ends mean a full turn. So do ends 0.5 apart at radius 4e6, an angle of
    // 1.25e-7, while 2 apart, 5e-7, is still told from a circle. The circle that is too large
    // keeps its diameter but reports no sweep, and an end on the centre zeroes all three numbers.
    const struct {
        const char *name;
        mat__dcurve_t arc;
        double w, ang, sweep;
    } cases[] = {
        {"quarter", darc({1000, 0}, {0, 1000}, {0, 0}), 2000, 0, pi / 2},
        {"quarter the long way", darc({1000, 0}, {0, 1000}, {0, 0}, true), 2000, 0, -1.5 * pi},
        {"over the cut at pi", darc({-5, 5}, {-5, -5}, {0, 0}), 10 * std::sqrt(2.0), 0.75 * pi, pi / 2},
        {"back over the cut", darc({-5, -5}, {-5, 5}, {0, 0}, true), 10 * std::sqrt(2.0), -0.75 * pi, -pi / 2},
        {"circle", darc({7, 1000}, {7, 1000}, {7, 0}), 2000, pi / 2, 2 * pi},
        {"circle clockwise", darc({7, 1000}, {7, 1000}, {7, 0}, true), 2000, pi / 2, -2 * pi},
        {"circle too large", darc({6e8, 0}, {6e8, 0}, {0, 0}), 1.2e9, 0, 0},
        {"start at the centre", darc({3, 3}, {9, 9}, {3, 3}), 0, 0, 0},
        {"end at the centre", darc({9, 9}, {3, 3}, {3, 3}), 0, 0, 0},
        {"tiny arc", darc({4e6, 0}, {4e6, 2}, {0, 0}), 8e6, 0, 5e-7},
        {"all but a tiny arc", darc({4e6, 0}, {4e6, 2}, {0, 0}, true), 8e6, 0, 5e-7 - 2 * pi},
        {"ends too close to tell", darc({4e6, 0}, {4e6, 0.5}, {0, 0}), 8e6, 0, 2 * pi},
    };
    for (const auto &c : cases) {
        const sweep_t s = represent(c.arc);
        EXPECT_NEAR(s.w, c.w, 1e-6) << c.name;
        EXPECT_NEAR(s.ang, c.ang, 1e-9) << c.name;
        EXPECT_NEAR(s.sweep, c.sweep, 1e-9) << c.name;
    }

    mat__dcurve_t arc = {};
    double w = 0, ang = 0, sweep = 0;
    // Only the mode is wrong here; 2 is neither of the two directions.
    EXPECT_EQ(mat__trans_dcurve_representation(2, &arc, &w, &ang, &sweep), 18001);
}

TEST(trans_arc, an_integer_curve_survives_its_representation) {
    std::mt19937_64 random(2);
    // These ranges also keep the sums for pe within int32_t: the largest partial sum is 1e9 +
    // 1.003e9, short of 2147483647. Much wider ranges would overflow on the way, even where the
    // final coordinate fits.
    std::uniform_int_distribution<int32_t> far(-1000000000, 1000000000), near(-3000000, 3000000);
    for (int i = 0; i < 20000; ++i) {
        mat__curve_t curve = {};
        curve.pc = {far(random), far(random)};
        curve.ps = {curve.pc.x + near(random), curve.pc.y + near(random)};
        curve.pe = {curve.pc.x - curve.ps.y + curve.pc.y, curve.pc.y + curve.ps.x - curve.pc.x};  // a quarter turn on
        curve.flags = {i % 2 == 0, i % 3 == 0, 5};

        double w, ang, sweep;
        mat__curve_t back = curve;
        ASSERT_EQ(mat__trans_curve_representation(0, &back, &w, &ang, &sweep), 0);
        // The end lies a quarter turn counter-clockwise from the start, so a clockwise curve has
        // to go the other three quarters.
        ASSERT_NEAR(sweep, i % 2 == 0 ? -1.5 * MAT_PI : 0.5 * MAT_PI, 1e-9);
        // Wipes what the way back must restore: both ends from the centre, diameter and angles,
        // and the direction from the sign of the sweep. With cw forced to 1, the curves that had 0
        // prove that it is written and not merely left alone.
        back.ps = back.pe = {0, 0};
        back.flags.cw = 1;
        ASSERT_EQ(mat__trans_arc_representation(1, &back, &w, &ang, &sweep), 0);
        // Comparing the bytes also covers the other two flag fields, which the conversion has to
        // leave untouched.
        ASSERT_EQ(memcmp(&back, &curve, sizeof curve), 0) << i;
    }
}

// The last answer is kept; a curve that differs in one field must not get it.
TEST(trans_arc, a_changed_curve_gets_its_own_representation) {
    mat__curve_t curve = {{1000, 0}, {0, 1000}, {0, 0}, {0, 0, 0}};
    double w, ang, sweep;
    ASSERT_EQ(mat__trans_curve_representation(0, &curve, &w, &ang, &sweep), 0);
    // Only the direction differs from the call before, so an answer kept by the points alone would
    // still say a quarter turn.
    curve.flags.cw = 1;
    ASSERT_EQ(mat__trans_curve_representation(0, &curve, &w, &ang, &sweep), 0);
    EXPECT_NEAR(sweep, -1.5 * MAT_PI, 1e-9);
    curve.pe = {-1000, 0};
    // The diameter and the start angle are the same as before the change. Spoiling them first
    // shows that each call fills in all outputs.
    w = ang = 17;
    ASSERT_EQ(mat__trans_curve_representation(0, &curve, &w, &ang, &sweep), 0);
    EXPECT_NEAR(sweep, -MAT_PI, 1e-9);
    EXPECT_EQ(w, 2000);
    EXPECT_EQ(ang, 0);
}

TEST(trans_arc, centre_of_three_points_on_a_circle) {
    // Each point is 10 away from the centre, for example (11, 10) by 8 and 6. Together they give
    // level, upright and slanted chords as well as diameters.
    const mat__dpoint_t on[] = {{13, 4}, {3, 14}, {-7, 4}, {3, -6}, {11, 10}, {-5, 10}, {11, -2}};  // about (3, 4)
    for (const auto &a : on) {
        for (const auto &b : on) {
            for (const auto &c : on) {
                // Compares addresses to skip triples that use one point twice, since two points do
                // not fix a circle. All orders of three different points are tried.
                if (&a == &b || &b == &c || &a == &c) continue;
                mat__dpoint_t pc = {};
                ASSERT_EQ(mat__trans_dcurve_points2center(&a, &b, &c, &pc), 0);
                EXPECT_NEAR(pc.x, 3, 1e-9);
                EXPECT_NEAR(pc.y, 4, 1e-9);
            }
        }
    }
}

TEST(trans_arc, centre_from_the_included_angle) {
    // At 180 degrees the centre lies on the chord, and beyond that it changes to the other side,
    // so the values just around 180 catch a wrong choice of side.
    for (const double angle : {1.0, 30.0, 90.0, 179.0, 180.0, 181.0, 270.0, 359.0}) {
        for (const mat__point_t pe : {mat__point_t{900000, 0}, {0, -900000}, {-700000, 300000}, {100001, 500003}}) {
            // The centre starts at a meaningless (77, 77) and must be replaced. With cw at 0 the
            // sweep is expected to be positive.
            mat__curve_t curve = {{100, 200}, pe, {77, 77}, {0, 0, 0}};
            ASSERT_EQ(mat__trans_curve_angle2center(&curve, angle), 0);
            double w, ang, sweep;
            ASSERT_EQ(mat__trans_curve_representation(0, &curve, &w, &ang, &sweep), 0);
            // The centre is stored in whole units, so the angle read back is only near the one
            // asked for.
            EXPECT_NEAR(sweep * 180 / MAT_PI, angle, 0.01);
        }
    }
}

// Each piece begins where the one before it ended, stays in one quadrant, and together they sweep the whole arc.
TEST(trans_arc, split_at_the_axis_directions) {
    const double r = 1000000;
    for (const bool cw : {false, true}) {
        for (int from = 0; from < 360; from += 15) {
            for (int by = 15; by < 360; by += 15) {
                // A clockwise arc ends at a smaller angle than it starts, so the same pair of from
                // and by covers both directions.
                const double a = from * MAT_PI / 180, b = (from + (cw ? -by : by)) * MAT_PI / 180;
                const mat__dcurve_t arc = darc({std::round(r * std::cos(a)), std::round(r * std::sin(a))},
                                               {std::round(r * std::cos(b)), std::round(r * std::sin(b))}, {0, 0}, cw);
                // Five is the most an arc of less than a full turn can need: it crosses at most
                // four axis directions.
                mat__dshape_t pieces[5];
                int32_t n = 0;
                ASSERT_EQ(mat_trans_dcurve_split(arc, pieces, n), 0) << from << " by " << by;
                double total = 0;
                mat__dpoint_t at = arc.ps;
                for (int i = 0; i < n; ++i) {
                    // The ends are read through s.seg for curves too, which relies on both structs
                    // beginning with ps and pe. Joints may be off by 2 units because of rounding.
                    ASSERT_LE(point_dist(pieces[i].s.seg.ps, at), 2) << from << " by " << by;
                    at = pieces[i].s.seg.pe;
                    // A piece can come back as a straight segment. It still has to join its
                    // neighbours but adds no sweep.
                    if (pieces[i].type == MAT_SHAPE_SEG) continue;
                    const sweep_t s = represent(pieces[i].s.curve);
                    ASSERT_LE(std::fabs(s.sweep), MAT_PI / 2 + 1e-5);
                    total += s.sweep;
                }
                ASSERT_LE(point_dist(arc.pe, at), 2);
                // A missing angle of 0.001 degrees is about 17 units along this circle, so only
                // very short pieces may have been left out as segments.
                ASSERT_NEAR(std::fabs(total) * 180 / MAT_PI, by, 0.001) << from;
            }
        }
    }

    mat__dshape_t pieces[5];
    int32_t n = 0;
    // Starting at 45 degrees, the cuts at 90, 180, 270 and 360 leave five pieces, the last one
    // ending at 35 degrees past the full turn.
    const mat__dcurve_t five = darc({707107, 707107}, {819152, 573576}, {0, 0});  // 45 to 395 degrees
    ASSERT_EQ(mat_trans_dcurve_split(five, pieces, n), 0);
    EXPECT_EQ(n, 5);
}

TEST(trans_arc, split_of_a_full_circle) {
    // The start (40, 70) lies on no axis direction, yet a full circle is cut into four quarters
    // and not into five pieces. The clockwise quarters follow one another, but the
    // counter-clockwise ones do not: after E to N comes S to E. Code that uses the pieces of a
    // circle can't count on each beginning where the last one ended.
    const struct {
        bool cw;
        const char *order;
    } cases[] = {{false, "EN SE WS NW"}, {true, "ES SW WN NE"}};
    for (const auto &c : cases) {
        const mat__dcurve_t circle = darc({40, 70}, {40, 70}, {10, 30}, c.cw);
        mat__dshape_t pieces[5];
        int32_t n = 0;
        ASSERT_EQ(mat_trans_dcurve_split(circle, pieces, n), 0);
        std::string order;
        // The radius is 50 about (10, 30), so the extremes are x = 60 and -40 and y = 80 and -20.
        // Exact comparison is meant: a cut that is slightly off is named with a question mark and
        // spoils the order.
        const auto name = [](const mat__dpoint_t &p) {
            return p.x == 60 ? 'E' : p.x == -40 ? 'W' : p.y == 80 ? 'N' : p.y == -20 ? 'S' : '?';
        };
        for (int i = 0; i < n; ++i) {
            if (i > 0) order += ' ';
            order += name(pieces[i].s.curve.ps);
            order += name(pieces[i].s.curve.pe);
            EXPECT_NEAR(represent(pieces[i].s.curve).sweep, c.cw ? -MAT_PI / 2 : MAT_PI / 2, 1e-9);
        }
        EXPECT_EQ(order, c.order);
    }
}

// Builds an arc whose top touches the origin and whose ends lie rise below it, from r - r *
// cos(half) = rise. It runs clockwise from left to right, so it is the short way over the top and
// not the rest of the circle.
mat__dcurve_t flat_arc(double r, double rise) {
    const double half = std::acos(1 - rise / r);
    return darc({r * std::sin(-half), r * std::cos(half) - r}, {r * std::sin(half), r * std::cos(half) - r}, {0, -r},
                true);
}

TEST(trans_arc, legality) {
    // The limit of int32_t as a double. The point stays one unit inside it, the segment reaches
    // it, and the circle passes it only with its radius: 2e9 + 2e8.
    const double far = 2147483647.0;
    mat__dshape_t point = {}, seg = {}, circle = {}, rect = {};
    point.type = MAT_SHAPE_POINT;
    point.s.point = {-far + 1, far - 1};
    seg.type = MAT_SHAPE_SEG;
    seg.s.seg = {{0, 0}, {0, -far}};
    circle.type = MAT_SHAPE_CIRCLE;
    circle.s.circle = {{0, 2e9}, 2e8};
    rect.type = MAT_SHAPE_RECT;
    const auto curve = [](const mat__dcurve_t &arc) {
        mat__dshape_t shape = {};
        shape.type = MAT_SHAPE_CURVE;
        shape.s.curve = arc;
        return shape;
    };
    // The type is what the shape should have after the call, which may turn a flat arc into a
    // segment in place. At radius 1e7 the change comes between a rise of 0.4 and 0.6. About a
    // centre 1e10 away even a rise of 99 becomes a segment, and at 101 the arc stays a curve and
    // is illegal.
    const struct {
        const char *name;
        mat__dshape_t shape;
        int legal;
        uint32_t type;
    } cases[] = {
        {"point", point, 1, MAT_SHAPE_POINT},
        {"segment too long", seg, 0, MAT_SHAPE_SEG},
        {"circle too high", circle, 0, MAT_SHAPE_CIRCLE},
        {"rectangle", rect, 0, MAT_SHAPE_RECT},
        {"arc", curve(darc({5, 0}, {0, 5}, {0, 0})), 1, MAT_SHAPE_CURVE},
        {"arc about a far centre", curve(darc({0, 0}, {1e8, 0}, {5e7, -3e9})), 0, MAT_SHAPE_CURVE},
        {"small arc, rise 0.4", curve(flat_arc(1e7, 0.4)), 1, MAT_SHAPE_SEG},
        {"small arc, rise 0.6", curve(flat_arc(1e7, 0.6)), 1, MAT_SHAPE_CURVE},
        {"far centre, rise 99", curve(flat_arc(1e10, 99)), 1, MAT_SHAPE_SEG},
        {"far centre, rise 101", curve(flat_arc(1e10, 101)), 0, MAT_SHAPE_CURVE},
    };
    for (const auto &c : cases) {
        mat__dshape_t shape = c.shape;
        uint8_t legal = 9;
        ASSERT_EQ(mat__trans_dshape_is_legal(&shape, &legal), 0) << c.name;
        EXPECT_EQ(legal, c.legal) << c.name;
        EXPECT_EQ(shape.type, c.type) << c.name;
        // Turning an arc into its chord must leave the ends where they were; for the other shapes
        // this only checks that the same bytes are unchanged.
        EXPECT_EQ(shape.s.seg.pe.x, c.shape.s.seg.pe.x) << c.name;
    }
}

TEST(trans_arc, a_flat_slanted_arc_becomes_its_chord_by_its_sagitta) {
    // The chord runs along (3, 4) and is 1000 long; the sagitta is about 125000 over the distance of the centre.
    const mat__dpoint_t middle = {7000300, -2000400}, half_chord = {300, 400}, normal = {-0.8, 0.6};
    // At 300000 the sagitta is about 0.42 and the arc becomes a segment, at 200000 it is about
    // 0.63 and the arc stays, which agrees with the limits for level arcs.
    for (const auto &[distance, type] : {std::pair{300000.0, MAT_SHAPE_SEG}, {200000.0, MAT_SHAPE_CURVE}}) {
        mat__dshape_t shape = {MAT_SHAPE_CURVE, {}, {}};
        // The normal points to the left of the chord. With the flags at zero the arc runs
        // counter-clockwise, so this side gives the short arc; on the other side it would be
        // nearly the whole circle.
        shape.s.curve = {middle - half_chord, middle + half_chord, middle + normal * distance, {}};
        uint8_t legal = 0;
        ASSERT_EQ(mat__trans_dshape_is_legal(&shape, &legal), 0);
        EXPECT_EQ(legal, 1);
        EXPECT_EQ(shape.type, type) << distance;
    }
}

TEST(trans_arc, points_of_an_ellipse) {
    // Angles are in degrees. Points are taken at each step from the start, and the end is added
    // even when the last step is short: 0, 40, 80, then 90. A sweep of 0 gives a single point.
    const struct {
        double start, sweep, step;
        std::vector<double> angles;
    } cases[] = {
        {0, 90, 30, {0, 30, 60, 90}},
        {0, 90, 40, {0, 40, 80, 90}},
        {10, -90, 40, {10, -30, -70, -80}},
        {170, 20, 100, {170, 190}},
        {33, 0, 5, {33}},
    };
    for (const auto &c : cases) {
        double *list = nullptr, *kept = nullptr;
        int32_t n = 0, n_kept = 0;
        ASSERT_EQ(mat__trans_break_arc(1000, -500, 400, 200, c.start, c.sweep, c.step, &list, &n), 0);
        // This variant returns an array that is not the caller's to free, unlike the one from
        // mat__trans_break_arc. In both, n counts doubles, two for each point.
        ASSERT_EQ(mat__trans_break_arc_stat(1000, -500, 400, 200, c.start, c.sweep, c.step, &kept, &n_kept), 0);
        ASSERT_EQ(n, static_cast<int32_t>(2 * c.angles.size()));
        ASSERT_EQ(n_kept, n);
        for (int32_t i = 0; i < n; i += 2) {
            const double x = list[i] - 1000, y = list[i + 1] + 500;
            EXPECT_NEAR(x * x / 200 / 200 + y * y / 100 / 100, 1, 1e-9);
            // The angle is the true direction from the centre, not the parameter of the ellipse.
            // The remainder folds whole turns away, since atan2 reports 190 degrees as -170.
            EXPECT_NEAR(std::remainder(std::atan2(y, x) * 180 / MAT_PI - c.angles[i / 2], 360), 0, 1e-6);
            EXPECT_EQ(list[i], kept[i]);
        }
        vez__mem_free(list, 1, "test", 1);
    }
}

TEST(trans_arc, refuses_too_many_points) {
    double *list = nullptr;
    int32_t n = 0;
    // Steps of 0.5 make 720 intervals and 721 points, which still fits; 0.49 would need 735
    // points.
    EXPECT_EQ(mat__trans_break_arc_stat(0, 0, 10, 10, 0, 360, 0.5, &list, &n), 0);
    EXPECT_EQ(n, 2 * 721);
    EXPECT_EQ(mat__trans_break_arc_stat(0, 0, 10, 10, 0, 360, 0.49, &list, &n), 18001);
    EXPECT_EQ(mat__trans_break_arc_stat(0, 0, 10, 10, 0, 360, 0, &list, &n), 18001);
    // The quotient 1e300 / 1e-300 is infinite as a double, so the number of points has to be
    // judged before it is converted to an integer.
    EXPECT_EQ(mat__trans_break_arc_stat(0, 0, 10, 10, 0, 1e300, 1e-300, &list, &n), 18001);
    EXPECT_EQ(mat__trans_break_arc(0, 0, 10, 10, 0, 1e300, 1e-300, &list, &n), 18002);
    EXPECT_EQ(mat__trans_break_arc(0, 0, 10, 10, 0, 360, -1, &list, &n), 18001);
    EXPECT_EQ(mat__trans_break_arc(0, 0, 10, 10, 1e300, 360, 1, &list, &n), 0);  // all steps are lost in the angle
    // Frees the list of the last successful call, which the caller owns.
    vez__mem_free(list, 1, "test", 1);

    // The list is freed only after success, since a failed call hands over nothing to free.
    test::expect_survives_failing_allocations([] {
        double *points = nullptr;
        int32_t count = 0;
        const int32_t status = mat__trans_break_arc(0, 0, 10, 10, 0, 360, 1, &points, &count);
        if (status == 0) vez__mem_free(points, 1, "test", 1);
        return status;
    });
}

TEST(trans_arc, point_of_an_ellipse) {
    double x = 9, y = 9;
    // An ellipse without width has its point at the centre whatever the angle, and the outputs are
    // written, not left at 9.
    EXPECT_EQ(mat__trans_arc_point(0, 10, 45, &x, &y), 0);
    EXPECT_EQ(x, 0);
    EXPECT_EQ(y, 0);
    EXPECT_EQ(mat__trans_arc_point(200, 100, 90, &x, &y), 0);
    EXPECT_NEAR(x, 0, 1e-9);
    EXPECT_NEAR(y, 50, 1e-9);
    // The angle is a true direction here as well: at 225 degrees x equals y although the axes
    // differ, which an angle used as the parameter would not give.
    EXPECT_EQ(mat__trans_arc_point(200, 100, 225, &x, &y), 0);
    EXPECT_NEAR(x, y, 1e-9);
    EXPECT_LT(y, 0);

    // An ellipse of height 0 is the stretch from -100 to 100 on the x axis. A ray along the axis
    // meets its end, while a ray at 30 or 90 degrees meets it only at the centre, so x is 0 there.
    const double flat[][2] = {{0, 100}, {30, 0}, {90, 0}, {180, -100}, {360, 100}};
    for (const auto &[angle, end] : flat) {
        EXPECT_EQ(mat__trans_arc_point(200, 0, angle, &x, &y), 0);
        EXPECT_NEAR(x, end, 1e-9) << angle;
        EXPECT_NEAR(y, 0, 1e-9) << angle;
    }
}

}  // namespace
