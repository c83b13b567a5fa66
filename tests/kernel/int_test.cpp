// Where two shapes meet: segments, circles and arcs.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "kernel/base/vec2.h"
#include "kernel/int/int.h"
#include "support/alloc_failure.h"

namespace {

// A point set for one test. Its text is "x,y x,y", with a ~ before it when the shapes only touch.
struct points {
    // Zeroed first, so the fields that text() reads are defined even if the construct reports an
    // error.
    mat__ip_t ip = {};
    // The default room of 2 holds the results of most tables here; where boxes give four points,
    // the set has to grow on the way.
    explicit points(int32_t capacity = 2) { EXPECT_EQ(mat__int_construct(&ip, capacity), 0); }
    ~points() { mat__int_destruct(&ip); }
    // Reads the rounded points, so a crossing at 3,2.1 appears as "3,2". The order of the points
    // is part of the text, so the tables also fix the order in which a call stores them. A touch
    // that lies beyond the end of a segment sets the flag but adds no point, which gives "~"
    // alone.
    std::string text() const {
        std::ostringstream out;
        if (ip.tangent) out << '~';
        for (int32_t i = 0; i < ip.num; ++i)
            out << (i ? " " : "") << ip.pt[i].x << ',' << ip.pt[i].y;
        return out.str();
    }
};

TEST(int, segments) {
    // A common stretch is given by its two ends. Crossings are rounded to whole units, halves away
    // from zero: 3.5,5 becomes 4,5 and 2.5,-2.5 becomes 3,-3. The diagonals of the whole range
    // cross at -0.5,-0.5, hence -1,-1; their extents don't fit in 32 bits, so differences of
    // coordinates need a wider type. In "crossing at a slight angle" the gap runs from 3 to -3
    // over ten million units, and such a pair is expected to give no point.
    const struct {
        const char *name;
        mat__seg_t a, b;
        const char *points;
    } cases[] = {
        {"boxes apart", {{0, 0}, {10, 10}}, {{11, 0}, {20, 10}}, ""},
        {"horizontal, touching", {{0, 0}, {10, 0}}, {{10, 0}, {20, 0}}, "10,0"},
        {"horizontal, overlapping", {{0, 0}, {10, 0}}, {{5, 0}, {15, 0}}, "5,0 10,0"},
        {"horizontal, one inside, reversed", {{0, 0}, {10, 0}}, {{8, 0}, {2, 0}}, "8,0 2,0"},
        {"horizontal, one begins with the other", {{0, 0}, {20, 0}}, {{0, 0}, {10, 0}}, "10,0 0,0"},
        {"horizontal, parallel", {{0, 0}, {10, 0}}, {{0, 1}, {10, 1}}, ""},
        {"vertical, identical but reversed", {{0, 0}, {0, 10}}, {{0, 10}, {0, 0}}, "0,0 0,10"},
        {"vertical, touching", {{4, 0}, {4, 10}}, {{4, 20}, {4, 10}}, "4,10"},
        {"a dot on a vertical", {{0, 4}, {0, 4}}, {{0, 0}, {0, 9}}, "0,4 0,4"},
        {"a vertical under a dot", {{0, 0}, {0, 9}}, {{0, 4}, {0, 4}}, "0,4 0,4"},
        {"a dot on a horizontal", {{4, 0}, {4, 0}}, {{0, 0}, {9, 0}}, "4,0"},
        {"a dot on a slope", {{4, 4}, {4, 4}}, {{0, 0}, {9, 9}}, "4,4"},
        {"cross along the axes", {{-5, 2}, {5, 2}}, {{1, -5}, {1, 5}}, "1,2"},
        {"vertical and slope", {{3, 0}, {3, 10}}, {{0, 0}, {10, 7}}, "3,2"},
        {"slope passes beyond a vertical", {{3, 5}, {3, 10}}, {{0, 0}, {10, 7}}, ""},
        {"horizontal and slope", {{0, 5}, {10, 5}}, {{0, 0}, {7, 10}}, "4,5"},
        {"diagonals, touching", {{0, 0}, {10, 10}}, {{10, 10}, {20, 20}}, "10,10"},
        {"falling diagonals, touching", {{0, 10}, {10, 0}}, {{10, 0}, {20, -10}}, "10,0"},
        {"diagonals, overlapping", {{0, 0}, {10, 10}}, {{15, 15}, {5, 5}}, "5,5 10,10"},
        {"rounded away from zero", {{0, 0}, {5, -5}}, {{0, -5}, {5, 0}}, "3,-3"},
        {"nearly parallel", {{0, 0}, {10000000, 10000000}}, {{0, 5}, {10000000, 10000006}}, ""},
        {"crossing at a slight angle", {{0, 0}, {10000000, 10000000}}, {{0, 3}, {10000000, 9999997}}, ""},
        {"far away, identical but reversed",
         {{107074353, 109783932}, {107244334, 96166523}},
         {{107244334, 96166523}, {107074353, 109783932}},
         "107074353,109783932 107244334,96166523"},
        {"far away, a narrow corner",
         {{100006147, 100002010}, {100096431, 99964789}},
         {{100096417, 99964826}, {100006147, 100002010}},
         "100006147,100002010"},
        {"far away, a vertical goes on where a steep line ends",
         {{181695456, 211115485}, {181695456, 211115490}},
         {{181695455, 122120143}, {181695456, 211115485}},
         "181695456,211115485"},
        {"the whole range",
         {{INT32_MIN, INT32_MIN}, {INT32_MAX, INT32_MAX}},
         {{INT32_MIN, INT32_MAX}, {INT32_MAX, INT32_MIN}},
         "-1,-1"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        // A new set for each case, so a point left by one can't show up in the text of the next.
        points p;
        EXPECT_EQ(mat__int_seg2seg(&c.a, &c.b, &p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }
}

TEST(int, segments_keep_what_was_computed) {
    points p;
    const mat__seg_t v = {{3, 0}, {3, 10}}, g = {{0, 0}, {10, 7}};
    // Set by hand to see it cleared: the first call passes 0 as its last argument and starts the
    // set afresh, and the second passes 1 and adds behind what is there. A flag that survived
    // would put a ~ before the text.
    p.ip.tangent = 1;
    EXPECT_EQ(mat__int_seg2seg(&v, &g, &p.ip, 0), 0);
    EXPECT_EQ(mat__int_seg2seg(&g, &v, &p.ip, 1), 0);
    EXPECT_EQ(p.text(), "3,2 3,2");
    // The unrounded crossing is kept beside the rounded one: at x = 3 a slope of 7 to 10 is at
    // 2.1.
    EXPECT_DOUBLE_EQ(p.ip.dpt[1].y, 2.1);
}

// Pairs of segments in every position on a stretched grid, near the origin and ten inches away, where products of steep
// slopes lose their last digits: whether they meet doesn't depend on the place, and is the exact answer.
TEST(int, segments_meet_exactly_anywhere) {
    // The sign of the cross product: 1 when p is left of the line from ps to pe, -1 when it is
    // right, 0 when it is on it. The products reach 1111 x 9900011, about 1.1e10, so they are
    // taken in 64 bits; the differences still fit in 32.
    auto side = [](const mat__seg_t &s, const mat__point_t &p) {
        const int64_t c = int64_t{s.pe.x - s.ps.x} * (p.y - s.ps.y) - int64_t{s.pe.y - s.ps.y} * (p.x - s.ps.x);
        return (c > 0) - (c < 0);
    };
    // Tells whether the ranges a to b and c to d, each in either order, have no number in common.
    // The comparisons are strict, so ranges that share just an end are not apart.
    auto apart = [](int32_t a, int32_t b, int32_t c, int32_t d) {
        return std::max(a, b) < std::min(c, d) || std::max(c, d) < std::min(a, b);
    };
    std::mt19937 random(1);
    for (int32_t round = 0; round < 100000; ++round) {
        // Twelve places each way, so shared ends, dots, parallels and common lines come up often.
        // The steps of 101 and 900001 make slopes as steep as 98020 to 1.
        auto pt = [&] { return mat__point_t{int32_t(random() % 12) * 101, int32_t(random() % 12) * 900001}; };
        const mat__seg_t a = {pt(), pt()}, b = {pt(), pt()};
        // Two segments meet when neither has both ends strictly on one side of the other. That
        // alone would accept two separate pieces of one line, where all four sides are 0, so their
        // extents must overlap in x and in y as well.
        const bool meet = !apart(a.ps.x, a.pe.x, b.ps.x, b.pe.x) && !apart(a.ps.y, a.pe.y, b.ps.y, b.pe.y) &&
                          side(a, b.ps) * side(a, b.pe) <= 0 && side(b, a.ps) * side(b, a.pe) <= 0;
        // The expected answer is worked out once from the small coordinates; a shift moves both
        // segments alike and can't change it.
        for (const int32_t far : {0, 100000000}) {
            auto moved = [&](const mat__seg_t &s) {
                return mat__seg_t{{s.ps.x + far, s.ps.y + far}, {s.pe.x + far, s.pe.y + far}};
            };
            const mat__seg_t a2 = moved(a), b2 = moved(b);
            points p;
            ASSERT_EQ(mat__int_seg2seg(&a2, &b2, &p.ip, 0), 0);
            ASSERT_EQ(p.ip.num > 0, meet) << a2.ps.x << ',' << a2.ps.y << ' ' << a2.pe.x << ',' << a2.pe.y << " and "
                                          << b2.ps.x << ',' << b2.ps.y << ' ' << b2.pe.x << ',' << b2.pe.y;
        }
    }
}

// Points come in the direction of the segment, as in "110,10 -90,10". A line at exactly the radius
// from the centre sets the touch flag even when the segment stops short of the touching point. In
// "slanted" the direction is 3 to 4, so a radius of 500 gives 300,400. In "far apart" the distance
// in x is 4294967295, which a 32-bit difference can't hold.
TEST(int, segment_and_circle) {
    const struct {
        const char *name;
        mat__seg_t seg;
        mat__circle_t circle;
        const char *points;
    } cases[] = {
        {"through it, in its own direction", {{200, 10}, {-200, 10}}, {{10, 10}, 100}, "110,10 -90,10"},
        {"ends inside", {{200, 10}, {0, 10}}, {{10, 10}, 100}, "110,10"},
        {"inside", {{20, 10}, {0, 10}}, {{10, 10}, 100}, ""},
        {"a touch", {{-50, 100}, {50, 100}}, {{0, 0}, 100}, "~0,100"},
        {"a touch beyond the end", {{10, 100}, {50, 100}}, {{0, 0}, 100}, "~"},
        {"a dot on it", {{100, 0}, {100, 0}}, {{0, 0}, 100}, "~100,0"},
        {"slanted", {{-3000, -4000}, {3000, 4000}}, {{0, 0}, 500}, "-300,-400 300,400"},
        {"far apart", {{INT32_MIN, 0}, {INT32_MIN, 9}}, {{INT32_MAX, 0}, 5}, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        const mat__point_t held = {7, 7};
        // A point from elsewhere is put in first. The call that keeps must leave it at the front,
        // and the call that starts afresh must drop it, or 7,7 would appear in the text.
        mat_int_add_point(p.ip, held);
        EXPECT_EQ(mat__int_seg2circle(&c.seg, &c.circle, &p.ip, 1), 0);
        EXPECT_EQ(p.ip.pt[0].x, 7) << "points held before don't move";
        EXPECT_EQ(mat__int_seg2circle(&c.seg, &c.circle, &p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }

    points p;
    // A released set is refused like one that was never constructed. The destructor of p then
    // destructs it a second time, so mat__int_destruct has to accept that.
    mat__int_destruct(&p.ip);
    EXPECT_EQ(mat__int_seg2circle(&cases[0].seg, &cases[0].circle, &p.ip, 0), 16001);
}

// The circles have fractional centres and radii, and near matches are judged with a tolerance.
// Centres and radii that differ by 0.05 count as identical and give the single point -10,0 without
// a touch mark; radii 0.2 apart about one centre give nothing. A circle of radius 0 gives nothing
// even when it lies on the other. In "side by side" half the distance is 30, and the root of 2500
// - 900 is 40.
TEST(int, circles) {
    const struct {
        const char *name;
        mat__dcircle_t a, b;
        const char *points;
    } cases[] = {
        {"apart", {{0, 0}, 10}, {{30, 0}, 10}, ""},
        {"one inside the other", {{0, 0}, 100}, {{30, 0}, 10}, ""},
        {"identical", {{0, 0}, 10}, {{0.05, 0}, 10.05}, "-10,0"},
        {"concentric", {{0, 0}, 10}, {{0, 0}, 10.2}, ""},
        {"touching from outside", {{0, 0}, 10}, {{30, 0}, 20}, "~10,0"},
        {"touching from inside, the first larger", {{0, 0}, 30}, {{20, 0}, 10}, "~30,0"},
        {"touching from inside, the second larger", {{20, 0}, 10}, {{0, 0}, 30}, "~30,0"},
        {"side by side", {{0, 0}, 50}, {{60, 0}, 50}, "30,40 30,-40"},
        {"one above the other", {{0, 0}, 50}, {{0, 60}, 50}, "40,30 -40,30"},
        {"a dot", {{0, 0}, 10}, {{10, 0}, 0}, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        EXPECT_EQ(mat__int_dcircle2dcircle(&c.a, &c.b, &p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }
}

TEST(int, segment_and_arc) {
    // The first flag picks the way round from start to end: 0 runs counterclockwise over the first
    // quadrant, 1 runs clockwise over the other three.
    const mat__curve_t quarter = {{100, 0}, {0, 100}, {0, 0}, {0, 0, 0}};
    const mat__curve_t rest = {{100, 0}, {0, 100}, {0, 0}, {1, 0, 0}};
    // The start is 101 from the centre and the end 100, so the radius isn't unique. A segment from
    // the centre to 71,71 is 100.4 long: too short for the first radius, long enough for the
    // second.
    const mat__curve_t uneven = {{101, 0}, {0, 100}, {0, 0}, {0, 0, 0}};
    // In "half a unit before an end" the line meets the circle at about y = -0.995, just before
    // the arc begins, and the point still counts. Equal ends stand for the full circle, not for an
    // empty arc.
    const struct {
        const char *name;
        mat__seg_t seg;
        mat__curve_t curve;
        const char *points;
    } cases[] = {
        {"through both halves, the quarter", {{-200, -200}, {200, 200}}, quarter, "71,71"},
        {"through both halves, the rest", {{-200, -200}, {200, 200}}, rest, "-71,-71"},
        {"at an end", {{100, 0}, {300, 0}}, quarter, "100,0"},
        {"half a unit before an end", {{99, -1}, {300, 0}}, quarter, "100,-1"},
        {"only the radius at the end reaches it", {{0, 0}, {71, 71}}, uneven, "71,71"},
        {"a full circle", {{-200, 0}, {200, 0}}, {{0, 100}, {0, 100}, {0, 0}, {0, 0, 0}}, "-100,0 100,0"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        EXPECT_EQ(mat__int_seg2curve(&c.seg, &c.curve, &p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }
}

// A line near the centre of a round hole crosses its rim on either side, wherever the two arcs of the hole join and
// however their centre was rounded.
TEST(int, lines_near_the_centre_of_a_hole) {
    std::mt19937 random(1);
    // A whole number from -n to n, both included.
    const auto up_to = [&](int32_t n) { return static_cast<int32_t>(random() % (2 * n + 1)) - n; };
    for (int32_t i = 0; i < 50000; ++i) {
        const int32_t r = 3000 + static_cast<int32_t>(random() % 400000), reach = i % 2 ? 1000 : 6;
        // Two rounds in three use multiples of a quarter turn, where the ends of the arcs lie
        // along an axis; the others use steps of a thousandth of a half turn.
        const double angle = i % 3 ? up_to(2) * MAT_PI / 2 : up_to(1000) * MAT_PI / 1000;
        const mat__dpoint_t u = {std::cos(angle), std::sin(angle)}, middle = {up_to(1) * 3e6, up_to(1) * 5e6};
        // Places a point by its distance along u and across it from the middle, then rounds it to
        // whole units, as the ends and centres of real arcs are.
        const auto at = [&](double along, double across) {
            return round_point(middle + along * u + across * left_normal(u));
        };
        // The far end may be a unit too near or too far, and the centre a unit off along the line;
        // in one round of five it may be off across it too. The two ends then have different
        // radii, which the arcs must tolerate.
        const mat__point_t a = at(-r, 0), b = at(r + up_to(1), 0), centre = at(up_to(1), i % 5 ? 0 : up_to(1));
        // Both arcs turn the same way, one from a to b and one from b to a, so together they make
        // the whole rim. The direction changes every two rounds.
        const mat__curve_t halves[] = {{a, b, centre, {i % 4 < 2, 0, 0}}, {b, a, centre, {i % 4 < 2, 0, 0}}};
        // It begins and ends two radii out and strays at most 1000 to the side, while the radius
        // is at least 3000, so it has to cross the rim once on each side. With a reach of 6 the
        // crossing falls close to where the arcs join, where each arc might leave it to the other.
        const mat__seg_t line = {at(-2 * r, up_to(reach)), at(2 * r, up_to(reach))};
        points p;
        for (const mat__curve_t &half : halves)
            ASSERT_EQ(mat__int_seg2curve(&line, &half, &p.ip, 1), 0);
        // One entry for the side behind the middle and one for the side ahead. More than one point
        // on a side is allowed, because both arcs may report a crossing at their joint.
        bool is_crossed[2] = {};
        for (int32_t k = 0; k < p.ip.num; ++k)
            is_crossed[dot(p.ip.dpt[k] - middle, u) > 0] = true;
        EXPECT_TRUE(is_crossed[0] && is_crossed[1])
            << "arcs from " << a.x << ',' << a.y << " to " << b.x << ',' << b.y << " and back about " << centre.x << ','
            << centre.y << ", line " << line.ps.x << ',' << line.ps.y << ' ' << line.pe.x << ',' << line.pe.y << ": "
            << p.text();
    }
}

// With the radius given, a shared end takes the crossings near it, and two that it takes become one.
TEST(int, segment_and_arc_that_join) {
    // 100 divided by the root of 2, so DIAG,DIAG lies on the circle of radius 100 at 45 degrees.
    constexpr double DIAG = 70.710678118654755;
    const mat__dcurve_t quarter = {{100, 0}, {0, 100}, {0, 0}, {0, 0, 0}};
    const mat__dcurve_t diagonal = {{DIAG, DIAG}, {-100, 0}, {0, 0}, {0, 0, 0}};
    // The segment to 56.42364,84.70642 leaves the circle at DIAG,DIAG and cuts it again about 2
    // units on; the shared end takes both, so one point remains. A crossing far from the shared
    // end stays separate, as 0,100 does. In "nearly at the end" the crossing at y = -0.005 is just
    // outside the arc and is still given as its end.
    const struct {
        const char *name;
        mat__dseg_t seg;
        mat__dcurve_t curve;
        const char *points;
    } cases[] = {
        {"joined square to the arc", {{100, 0}, {300, 0}}, quarter, "100,0"},
        {"joined, two crossings 2 units apart", {{DIAG, DIAG}, {56.42364, 84.70642}}, diagonal, "71,71"},
        {"joined, and crossing elsewhere", {{100, 0}, {-10, 110}}, quarter, "100,0 0,100"},
        {"not joined", {{50, 0}, {50, 300}}, quarter, "50,87"},
        {"nearly at the end", {{90, -0.005}, {300, -0.005}}, quarter, "100,0"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        EXPECT_EQ(mat_int_dseg2dcurve_radius(c.seg, c.curve, 100, p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }
}

TEST(int, arcs) {
    // Counterclockwise from the bottom to the top, so this is the right half of the circle.
    const mat__curve_t right = {{0, -100}, {0, 100}, {0, 0}, {0, 0, 0}};
    // Arcs of one circle have no single crossings, so a common stretch is given by its ends: the
    // right half and the upper half share the quarter between 100,0 and 0,100. Rounded ends don't
    // lie exactly on a circle, 707,707 being 999.85 from the centre and not 1000, and such arcs
    // must still be taken as one circle. Radii of 100 and 102 about one centre are different
    // circles. Ends one unit apart in x and y meet in one point.
    const struct {
        const char *name;
        mat__curve_t a, b;
        const char *points;
    } cases[] = {
        {"crossing once", right, {{60, 0}, {60, 100}, {60, 50}, {1, 0, 0}}, "35,94"},
        {"two halves of a circle", right, {{0, 100}, {0, -100}, {0, 0}, {0, 0, 0}}, "0,-100 0,100"},
        {"a common stretch", right, {{100, 0}, {-100, 0}, {0, 0}, {0, 0, 0}}, "0,100 100,0"},
        {"identical", right, right, "0,-100 0,100"},
        {"side by side", right, {{120, 100}, {120, -100}, {120, 0}, {0, 0, 0}}, "60,80 60,-80"},
        {"a common stretch, the ends rounded off their circle",
         {{707, 707}, {-707, 707}, {0, 0}, {0, 0, 0}},
         {{0, 1000}, {-999, -45}, {0, 0}, {0, 0, 0}},
         "-707,707 0,1000"},
        {"far away, meeting end to end a unit apart",
         {{100707, 900707}, {99293, 900707}, {100000, 900000}, {0, 0, 0}},
         {{99292, 900706}, {99001, 899955}, {100000, 900000}, {0, 0, 0}},
         "99293,900707"},
        {"about one centre, two units apart", right, {{102, 0}, {-102, 0}, {0, 0}, {0, 0, 0}}, ""},
        {"back to back", right, {{120, -100}, {120, 100}, {120, 0}, {0, 0, 0}}, ""},
        {"a circle past an end",
         {{11, 18}, {-18, 8}, {-5, 19}, {1, 0, 0}},
         {{-18, 13}, {-18, 13}, {-20, 10}, {1, 0, 0}},
         ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        EXPECT_EQ(mat__int_curve2curve(&c.a, &c.b, &p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }

    points p;
    const mat__circle_t circle = {{0, 0}, 100};
    EXPECT_EQ(mat__int_circle2curve(&circle, &right, &p.ip, 0), 0);
    EXPECT_EQ(p.text(), "0,-100 0,100") << "an arc of the circle is reported by its ends";
    const mat__circle_t ring = {{100000, 900000}, 1000};
    // The ends are 999.85 and 1000.01 from the centre of a ring of radius 1000.
    const mat__curve_t part = {{100707, 900707}, {99001, 899955}, ring.pc, {1, 0, 0}};
    EXPECT_EQ(mat__int_circle2curve(&ring, &part, &p.ip, 0), 0);
    EXPECT_EQ(p.text(), "100707,900707 99001,899955") << "also when rounding took them off it";
}

TEST(int, boxes) {
    const mat__rect_t big = {{0, 0}, 100, 60};
    // Only outlines count, so a box inside another gives nothing. A corner where two edges end is
    // reported once: identical boxes give four points, not eight. A shared piece of an edge is
    // given by its ends, here from y = 20 to y = 60.
    const struct {
        const char *name;
        mat__rect_t rect;
        const char *points;
    } cases[] = {
        {"identical", big, "0,0 0,60 100,0 100,60"},
        {"inside", {{10, 10}, 20, 20}, ""},
        {"over a corner", {{50, 30}, 100, 100}, "50,60 100,30"},
        {"across", {{10, -10}, 20, 100}, "10,0 10,60 30,0 30,60"},
        {"sharing part of an edge", {{100, 20}, 50, 100}, "100,60 100,20"},
        {"apart", {{101, 0}, 5, 5}, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        EXPECT_EQ(mat_int_rect2rect(big, c.rect, p.ip, 0), 0);
        EXPECT_EQ(p.text(), c.points);
    }

    points p;
    // Both shapes end at exactly INT32_MAX, one as 0 plus its side and the other as INT32_MAX - 5
    // plus 5, so the far edges are the largest that still fit.
    const mat__square_t huge = {{0, 0}, INT32_MAX};
    const mat__rect_t at_edge = {{INT32_MAX - 5, 0}, 5, 5};
    EXPECT_EQ(mat_int_square2rect(huge, at_edge, p.ip, 0), 0);
    EXPECT_EQ(p.text(), "2147483647,0 2147483647,5");
}

TEST(int, pairs_that_have_no_points) {
    for (const uint32_t type : {0, 1, 256, 999, 1024}) {
        points p;
        // Set beforehand, so the empty text shows that a refused pair also clears the flag and
        // doesn't leave the result of an earlier call.
        p.ip.tangent = 1;
        const mat__shape_t seg = {MAT_SHAPE_SEG, {}}, other = {type, {}};
        EXPECT_EQ(mat__int(&seg, &other, &p.ip, 0), 16003) << type;
        EXPECT_EQ(mat__int(&other, &other, &p.ip, 0), 16003) << type;
        EXPECT_EQ(p.text(), "");
    }
}

TEST(int, lengthened_segments) {
    const mat__circle_t circle = {{1000, 0}, 100};
    // The segment grows at both ends by whole multiples of its own length until both crossings lie
    // on it. From 0 to 50, 20 steps would end at 1050, short of 1100; 21 steps give -1050 to 1100.
    // One that already spans the circle stays as it is. With status 16005 it is unchanged: a
    // length of 38 is refused, and in the last case a single step of 100 back from -2147483600
    // would pass INT32_MIN.
    const struct {
        const char *name;
        mat__seg_t seg;
        int32_t status;
        mat__seg_t after;
        const char *points;
    } cases[] = {
        {"reaches it by whole steps", {{0, 0}, {50, 0}}, 0, {{-1050, 0}, {1100, 0}}, "900,0 1100,0"},
        {"backwards", {{50, 0}, {0, 0}}, 0, {{1100, 0}, {-1050, 0}}, "1100,0 900,0"},
        {"spans it", {{0, 10}, {2000, 10}}, 0, {{0, 10}, {2000, 10}}, "901,10 1099,10"},
        {"too short", {{0, 0}, {38, 0}}, 16005, {{0, 0}, {38, 0}}, ""},
        {"leaves the coordinates",
         {{-2000000000, 0}, {-2000000000, 1000000}},
         0,
         {{-2000000000, -1000000}, {-2000000000, 2000000}},
         ""},
        {"can't reach it", {{-2147483600, 0}, {-2147483500, 0}}, 16005, {{-2147483600, 0}, {-2147483500, 0}}, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        // A copy, because the call writes the lengthened segment back into its argument.
        mat__seg_t seg = c.seg;
        EXPECT_EQ(mat__int_virt_seg2circle(&seg, &circle, &p.ip, 0), c.status);
        EXPECT_EQ(p.text(), c.points);
        EXPECT_TRUE(seg.ps.x == c.after.ps.x && seg.pe.x == c.after.pe.x && seg.ps.y == c.after.ps.y &&
                    seg.pe.y == c.after.pe.y)
            << seg.ps.x << ',' << seg.ps.y << ' ' << seg.pe.x << ',' << seg.pe.y;
    }
}

TEST(int, lines_through_segments) {
    // The flags tell whether the crossing of the two lines lies outside the first or the second
    // segment. In "nearly parallel" the gap of 10 closes by 1 for each 1000, so the lines cross at
    // 10000. In "out of range" it closes by 100 for each million and they would cross at x = 1e10,
    // which no coordinate can hold, so there is no point.
    const struct {
        const char *name;
        mat__seg_t a, b;
        const char *points;
        int32_t beyond1, beyond2;
    } cases[] = {
        {"beyond the first", {{0, 0}, {10, 0}}, {{20, -5}, {20, 5}}, "20,0", 1, 0},
        {"on both", {{0, 0}, {10, 10}}, {{0, 10}, {10, 0}}, "5,5", 0, 0},
        {"beyond both", {{0, 0}, {10, 10}}, {{100, 0}, {90, 10}}, "50,50", 1, 1},
        {"parallel", {{0, 0}, {10, 10}}, {{1, 0}, {11, 10}}, "", 9, 9},
        {"both vertical", {{0, 0}, {0, 10}}, {{0, 0}, {0, 10}}, "", 9, 9},
        {"nearly parallel", {{0, 0}, {1000, 0}}, {{0, 10}, {1000, 9}}, "10000,0", 1, 1},
        {"crossing at a small angle", {{0, 1}, {100000, -1}}, {{0, 0}, {100000, 0}}, "50000,0", 0, 0},
        {"out of range", {{0, 0}, {1000000, 0}}, {{0, 1000000}, {1000000, 999900}}, "", 9, 9},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points p;
        // 9 is neither answer, so finding it afterwards shows that the flags are left alone when
        // there is no point.
        uint8_t beyond1 = 9, beyond2 = 9;
        EXPECT_EQ(mat__int_virt_seg2seg(&c.a, &c.b, &p.ip, 0, &beyond1, &beyond2), 0);
        // The flags are optional. This call starts the set afresh, so the text below comes from
        // it, while the flags come from the call before.
        EXPECT_EQ(mat__int_virt_seg2seg(&c.a, &c.b, &p.ip, 0, nullptr, nullptr), 0);
        EXPECT_EQ(p.text(), c.points);
        EXPECT_EQ(beyond1, c.beyond1);
        EXPECT_EQ(beyond2, c.beyond2);
    }
}

TEST(int, survives_failing_allocations) {
    const mat__shape_t seg = {MAT_SHAPE_SEG, {.seg = {{-200, 0}, {200, 0}}}};
    const mat__shape_t circle = {MAT_SHAPE_CIRCLE, {.circle = {{0, 0}, 100}}};
    test::expect_survives_failing_allocations([&] {
        mat__ip_t ip = {};
        // Room for one point while the circle is crossed twice, so the set has to grow in the
        // middle of the calculation.
        int32_t status = mat__int_construct(&ip, 1);
        if (status) return status;
        status = mat__int(&seg, &circle, &ip, 0);
        // Checked whatever the status: the first crossing fits the room there is and must be
        // intact even when growing for the second fails.
        EXPECT_EQ(ip.pt[0].x, -100);
        mat__int_destruct(&ip);
        return status;
    });
}

}  // namespace
