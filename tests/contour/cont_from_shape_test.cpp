/*
 * Checks how contours are made from simple shapes: circles, boxes, strokes, points and boxes with
 * cut corners. Tables give the expected contour as text, in which > stands before the centre of a
 * clockwise arc, < before that of a counter-clockwise one, and | between polygons; islands run
 * clockwise, holes the other way. The last test has no table: strokes_t draws random lines and
 * arcs, centre_line_t works out by geometry alone how far a point is from the centre line, and the
 * answer is compared with what the contour and the outlines say of the same point.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kernel/base/records.h"
#include "kernel/query/query.h"
#include "kernel/trans/trans_outline.h"
#include "mat/trans.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/picture.h"
#include "support/print.h"
#include "support/shapes.h"

namespace {

using test::line, test::arc, test::rect;

constexpr mat__cap_t ROUND = MAT_CAP_ROUND, SQUARE = MAT_CAP_SQUARE;

// Both kinds are described by s.circle. For a square r is half the side: centre (5, 7) and r 50
// give corners from (-45, -43) to (55, 57).
mat__shape_t round_or_square(uint32_t type, mat__point_t pc, int32_t r) {
    mat__shape_t shape = {};
    shape.type = type;
    shape.s.circle = {pc, r};
    return shape;
}

// The corners can be worked out by hand. The line to (300, 400) has direction (0.6, 0.8), so a
// half width of 50 puts its side at (-40, 30); a square cap goes back by another (30, 40), which
// gives (-70, -10).
TEST(cont_from_shape, outlines) {
    // Some cases stand at a limit. A ring of radius 1000 keeps a hole of radius 11 at half width
    // 989, but none at 990. The ends (1000, 0) and (917, 399) make a full ring when the arc goes
    // the long way and stay a short arc the other way. The wide round caps meet at (-435, -435),
    // which is 1500 from both ends.
    const struct {
        const char *what;
        mat__shape_t shape;
        std::string cont;
    } cases[] = {
        {"a circle", round_or_square(MAT_SHAPE_CIRCLE, {5, 7}, 50), "-45,7>5,7"},
        {"a square", round_or_square(MAT_SHAPE_SQUARE, {5, 7}, 50), "-45,-43 -45,57 55,57 55,-43"},
        {"a box", rect({5, 7}, 10, 20), "5,7 5,27 15,27 15,7"},
        {"a line", line({0, 0}, {10, 0}, 1), "0,-1>0,0 0,1 10,1>10,0 10,-1"},
        {"a line downwards", line({0, 900}, {0, 0}, 100), "-100,0 -100,900>0,900 100,900 100,0>0,0"},
        {"a slanted line", line({0, 0}, {300, 400}, 50), "-40,30 260,430>300,400 340,370 40,-30>0,0"},
        {"a dot", line({5, 7}, {5, 7}, 50), "-45,7>5,7"},
        {"a line with square caps", line({0, 0}, {900, 0}, 50, SQUARE), "-50,-50 -50,50 950,50 950,-50"},
        {"a slanted one", line({0, 0}, {300, 400}, 50, SQUARE), "-70,-10 290,470 370,410 10,-70"},
        {"a falling one", line({0, 0}, {300, -400}, 50, SQUARE), "-70,10 10,70 370,-410 290,-470"},
        {"a square dot", line({5, 7}, {5, 7}, 50, SQUARE), "-45,-43 -45,57 55,57 55,-43"},

        {"a quarter turn", arc({10000, 0}, {0, 10000}, {0, 0}, false, 100),
         "0,9900>0,10000 0,10100>0,0 10100,0>10000,0 9900,0<0,0"},
        {"the same backwards", arc({0, 10000}, {10000, 0}, {0, 0}, true, 100),
         "0,9900>0,10000 0,10100>0,0 10100,0>10000,0 9900,0<0,0"},
        {"with square caps", arc({0, 10000}, {10000, 0}, {0, 0}, true, 100, SQUARE),
         "0,9900 0,10100>0,0 10100,0 9900,0<0,0"},
        {"wide, with square caps", arc({0, 1000}, {1000, 0}, {0, 0}, true, 1500, SQUARE), "0,0 0,2500>0,0 2500,0"},
        {"wide", arc({0, 1000}, {1000, 0}, {0, 0}, true, 1500), "-435,-435>0,1000 0,2500>0,0 2500,0>1000,0"},
        {"wide, three quarters", arc({1000, 0}, {0, 1000}, {0, 0}, true, 1500),
         "-1768,-1768>0,0 0,2500>-1,1000 1435,1435>1000,-1 2500,0>0,0"},
        {"of half width 1", arc({10000, 0}, {0, 10000}, {0, 0}, false, 1),
         "0,9999>0,10000 0,10001>0,0 10001,0>10000,0 9999,0<0,0"},
        {"a ring", arc({1000, 0}, {1000, 0}, {0, 0}, false, 989), "-1989,0>0,0 | -11,0<0,0"},
        {"a ring without a hole", arc({1000, 0}, {1000, 0}, {0, 0}, false, 990), "-1990,0>0,0"},
        {"an almost closed ring", arc({1000, 0}, {917, 399}, {0, 0}, true, 100), "-1100,0>0,0 | -900,0<0,0"},
        {"a short arc", arc({1000, 0}, {917, 399}, {0, 0}, false, 100),
         "819,379>917,399 1015,419 1098,20>1000,0 902,-20"},
        {"a short arc with square caps", arc({1000, 0}, {917, 399}, {0, 0}, false, 100, SQUARE),
         "825,359 1009,439>0,1 1100,0 900,0<0,-1"},
        {"caps that overlap", arc({10000, 0}, {8000, 6000}, {0, 0}, true, 4000),
         "-13282,-4427>0,0 11200,8400>8000,6000 11324,3775>10000,0 14000,0>0,0 | "
         "-5692,-1897<0,0 6000,0>10000,0 6676,2225>8001,6000 4800,3600<0,0"},
        {"caps that overlap, no hole", arc({10000, 0}, {8000, 6000}, {0, 0}, true, 9990),
         "-18964,-6321>0,0 15992,11994>8000,6000 17990,5997>10000,0 19990,0>0,0"},
    };
    for (const auto &c : cases) {
        mat_cont_holder cont;
        ASSERT_EQ(mat__cont_shape(&c.shape, &cont), 0) << c.what;
        EXPECT_EQ(test::text_of(cont), c.cont) << c.what;
        EXPECT_EQ(test::faults_of(cont), "") << c.what;
        // Makes the same contour again while allocations fail. Each attempt begins with an empty
        // holder and hands its return code to the helper.
        test::expect_survives_failing_allocations([&] {
            mat_cont_holder again;
            return mat__cont_shape(&c.shape, &again);
        });
    }
}

TEST(cont_from_shape, from_points) {
    // Runs counter-clockwise, has (9, 0) twice and repeats its first point at the end. The contour
    // must come out clockwise with four corners; two points alone are refused and leave no
    // contour.
    const mat__point_t left_turn[] = {{0, 0}, {9, 0}, {9, 0}, {9, 9}, {0, 9}, {0, 0}};
    mat_cont_holder cont;
    EXPECT_EQ(mat__cont_create_simple(left_turn, 2, 0, &cont), 19001);
    EXPECT_EQ(cont.cont, nullptr);
    ASSERT_EQ(mat__cont_create_simple(left_turn, 6, 0, &cont), 0);
    EXPECT_EQ(test::text_of(cont), "0,0 0,9 9,9 9,0");
    EXPECT_EQ(test::faults_of(cont), "");

    const mat__point_t thin[] = {{0, 0}, {90000, 0}, {180000, 0}};
    for (const int8_t shrink : {0, 1}) {
        cont.reset();
        ASSERT_EQ(mat__cont_create_simple(thin, 3, shrink, &cont), 0);
        EXPECT_EQ(test::text_of(cont), "0,0 90000,0 180000,0");
    }

    const mat__limits_t limits = {0, 0, 10, 20};
    cont.reset();
    ASSERT_EQ(mat__cont_limits2poly(&limits, &cont), 0);
    EXPECT_EQ(test::text_of(cont), "0,0 0,20 10,20 10,0");
    EXPECT_EQ(cont->e.poly.nedge, 4);
    // Two records come before the edges, the polygon's own and its box. The first edge starts at
    // (10, 0), the corner before the one that the text begins with.
    EXPECT_EQ(cont[2].e.seg.ps, (mat__point_t{10, 0}));

    cont.reset();
    EXPECT_EQ(mat__cont_limits2poly(&MAT_NO_LIMITS, &cont), 0);
    EXPECT_EQ(cont.cont, nullptr);
}

TEST(cont_from_shape, shapes_changed_in_place) {
    mat__shape_t shape = round_or_square(MAT_SHAPE_CIRCLE, {5, 7}, 50);
    ASSERT_EQ(mat__cont_shape2(&shape), 0);
    ASSERT_EQ(shape.type, uint32_t{MAT_SHAPE_CONT});
    // The holder takes over the contour that replaced the circle, while shape keeps the bare
    // pointer. The second call finds a contour already and must leave that pointer as it is.
    const mat_cont_holder cont(shape.s.cont);
    EXPECT_EQ(test::text_of(cont), "-45,7>5,7");
    EXPECT_EQ(mat__cont_shape2(&shape), 0);
    EXPECT_EQ(shape.s.cont, cont.cont);

    mat__shape_t point = {};
    point.type = MAT_SHAPE_POINT;
    EXPECT_EQ(mat__cont_shape2(&point), 19001);
    EXPECT_EQ(point.type, uint32_t{MAT_SHAPE_POINT});
}

TEST(cont_from_shape, rounded_boxes) {
    // r may be at most half the shorter side: a height of 200 allows 100, while 101 yields success
    // but no contour. Where 2 * r equals a side, the straight edges along it vanish instead of
    // staying with length 0. A small r, such as 50, gives straight cuts in place of arcs.
    const struct {
        const char *what;
        mat__point_t pc;
        int32_t w, h, r;
        std::string cont;
    } cases[] = {
        {"straight cuts",
         {5000, 3000},
         1000,
         600,
         50,
         "4500,2750 4500,3250 4550,3300 5450,3300 5500,3250 5500,2750 5450,2700 4550,2700"},
        {"quarter circles",
         {5000, 3000},
         1000,
         600,
         100,
         "4500,2800 4500,3200>4600,3200 4600,3300 5400,3300>5400,3200 "
         "5500,3200 5500,2800>5400,2800 5400,2700 4600,2700>4600,2800"},
        {"no top and bottom",
         {0, 0},
         400,
         1000,
         200,
         "-200,-300 -200,300>0,300 0,500>0,300 200,300 200,-300>0,-300 0,-500>0,-300"},
        {"a circle of quarters", {0, 0}, 400, 400, 200, "-200,0>0,0 0,200>0,0 200,0>0,0 0,-200>0,0"},
        {"no corners", {0, 0}, 400, 200, 0, "-200,-100 -200,100 200,100 200,-100"},
        {"too round", {0, 0}, 400, 200, 101, "none"},
        {"less than none", {0, 0}, 400, 200, -5, "none"},
    };
    for (const auto &c : cases) {
        mat_cont_holder cont;
        ASSERT_EQ(mat__cont_rect_rounded(&c.pc, c.w, c.h, c.r, &cont), 0) << c.what;
        EXPECT_EQ(cont ? test::text_of(cont) : "none", c.cont) << c.what;
        EXPECT_EQ(cont ? test::faults_of(cont) : "", "") << c.what;
    }
}

TEST(cont_from_shape, boxes_with_cut_corners) {
    const mat__limits_t inside = {100, 50, 900, 550}, touching = {0, 50, 900, 550};
    // The box to keep has its corner at (100, 50) and limits the cut. A chamfer through it
    // satisfies x + y = 150, so 150 is the most. An arc of radius r about (r, r) passes through it
    // when (r - 100)^2 + (r - 50)^2 = r^2, which gives 250. A rounded cut takes cut_x for both
    // directions, as the case with 200 and 7 shows. Cuts of 9, or of 501 on a side of 1000, give
    // success without a contour.
    const struct {
        const char *what;
        int32_t cut_x, cut_y;
        const mat__limits_t *keep;
        bool round, ignore_limits;
        std::string cont;
    } cases[] = {
        {"chamfers", 200, 100, nullptr, false, false, "0,100 0,500 200,600 800,600 1000,500 1000,100 800,0 200,0"},
        {"rounded", 200, 7, nullptr, true, false,
         "0,200 0,400>200,400 200,600 800,600>800,400 1000,400 1000,200>800,200 800,0 200,0>200,200"},
        {"too small to be round", 99, 99, nullptr, true, false,
         "0,99 0,501 99,600 901,600 1000,501 1000,99 901,0 99,0"},
        {"cut as far as the box inside allows", 400, 300, &inside, true, false,
         "0,250 0,350>250,350 250,600 750,600>750,350 1000,350 1000,250>750,250 750,0 250,0>250,250"},
        {"chamfered as far as it allows", 400, 300, &inside, false, false,
         "0,150 0,450 150,600 850,600 1000,450 1000,150 850,0 150,0"},
        {"cut through the box inside", 300, 300, &inside, true, true,
         "0,300>300,300 300,600 700,600>700,300 1000,300>700,300 700,0 300,0>300,300"},
        {"no cut", 9, 100, nullptr, false, false, "none"},
        {"no cut upwards", 100, 9, nullptr, false, false, "none"},
        {"a box that touches the side", 100, 100, &touching, false, false, "none"},
        {"cuts that meet", 501, 100, nullptr, false, false, "none"},
    };
    const mat__rect_t rect = {{0, 0}, 1000, 600};
    for (const auto &c : cases) {
        mat_cont_holder cont;
        ASSERT_EQ(mat__cont_created_rounded_rect(&rect, c.cut_x, c.cut_y, c.keep, &cont, c.round, c.ignore_limits), 0);
        EXPECT_EQ(cont ? test::text_of(cont) : "none", c.cont) << c.what;
        EXPECT_EQ(cont ? test::faults_of(cont) : "", "") << c.what;
    }
}

// ---- Strokes against their own definition: all points within the half width of the centre line ----
//
// A square cap prolongs a line by the half width, and cuts an arc off along the radius.

struct centre_line_t {
    mat__shape_t shape;
    mat__dpoint_t ps, pe, pc;
    // sweep stays 0 for a line, and that is how at() and dist() tell it from an arc.
    double radius = 0, from = 0, sweep = 0;  // of an arc, counter-clockwise

    explicit centre_line_t(const mat__shape_t &s) : shape(s) {
        ps = to_dpoint(s.s.seg.ps);
        pe = to_dpoint(s.s.seg.pe);
        pc = ps;
        if (s.type != MAT_SHAPE_ARC) return;
        // A clockwise arc covers the same points as the counter-clockwise one with its ends
        // swapped, so the other methods need to know one direction only. pc and from have to be
        // set before turn_to() is called, as it measures from them.
        if (s.s.arc.flags.cw) std::swap(ps, pe);
        pc = to_dpoint(s.s.arc.pc);
        radius = (point_dist(ps, pc) + point_dist(pe, pc)) / 2;
        from = std::atan2(ps.y - pc.y, ps.x - pc.x);
        sweep = turn_to(pe);
    }
    double turn_to(const mat__dpoint_t &p) const {
        // The result is above 0 and at most a full turn. From 3 to -3 radians the difference is
        // -6, which becomes 0.28. The start itself gives a full turn, not 0, so an arc that ends
        // where it starts has the sweep of a ring.
        const double turn = std::atan2(p.y - pc.y, p.x - pc.x) - from;
        return turn > 0 ? turn : turn + 2 * MAT_PI;
    }
    mat__dpoint_t at(double t) const {
        if (sweep == 0) return {ps.x + t * (pe.x - ps.x), ps.y + t * (pe.y - ps.y)};
        return {pc.x + radius * std::cos(from + t * sweep), pc.y + radius * std::sin(from + t * sweep)};
    }
    double dist(const mat__dpoint_t &p, bool square) const {
        if (sweep > 0) {
            if (turn_to(p) <= sweep) return std::fabs(point_dist(p, pc) - radius);
            // Past its ends an arc with square caps has nothing, and 1e300 is more than any half
            // width. With round caps the nearer end counts.
            return square ? 1e300 : std::min(point_dist(p, ps), point_dist(p, pe));
        }
        const double len = std::max(point_dist(ps, pe), 1.0), ux = (pe.x - ps.x) / len, uy = (pe.y - ps.y) / len;
        const double along = (p.x - ps.x) * ux + (p.y - ps.y) * uy, aside = (p.y - ps.y) * ux - (p.x - ps.x) * uy;
        // For a line from (0, 0) to (100, 0) the point (130, 40) is 30 beyond and 40 aside: its
        // distance is 50 with round caps, and 40 with square ones, where the larger of the two
        // decides.
        const double beyond = std::max({0.0, -along, along - len});
        return square ? std::max(beyond, std::fabs(aside)) : std::hypot(beyond, aside);
    }
    // How far a point is from the radii through the ends.
    double from_cuts(const mat__dpoint_t &p) const {
        // Angle times distance from the centre is the length along a circle, close to the true
        // distance while the angle is small. The radius through the start can be near on either
        // side, hence both turn and the rest of the full turn.
        const double turn = turn_to(p);
        return point_dist(p, pc) * std::min({turn, 2 * MAT_PI - turn, std::fabs(turn - sweep)});
    }
};

struct strokes_t {
    std::mt19937 random{1};
    double real(double from, double to) { return std::uniform_real_distribution<double>(from, to)(random); }
    // Even on a logarithmic scale: sizes from 1 to 10 come up as often as those from 1e6 to 1e7.
    double size(double from, double to) { return std::exp(real(std::log(from), std::log(to))); }
    mat__point_t place() { return {round_i32(real(-1e8, 1e8)), round_i32(real(-1e8, 1e8))}; }

    mat__cap_t cap() { return real(0, 1) < 0.3 ? SQUARE : ROUND; }
    mat__shape_t line() {
        const mat__point_t ps = place();
        // A length of at least 1 moves one coordinate by 0.7 or more, which rounds to at least 1.
        // So the ends never coincide, and dist() has a direction to work with.
        const double len = size(1, 1e7), a = real(-MAT_PI, MAT_PI);
        return ::line(ps, {round_i32(ps.x + len * std::cos(a)), round_i32(ps.y + len * std::sin(a))},
                      uint32_t(size(1, 2e6)), cap());
    }
    // Of any sweep, some flat and some almost closed; any width, some as wide as their radius.
    mat__shape_t arc(int32_t i) {
        mat__curve_t c = {};
        c.pc = place();
        double w = 2 * size(2, 2e7), ang = real(-MAT_PI, MAT_PI), sweep = real(-6.28, 6.28);
        // copysign keeps the direction drawn above, so flat and almost closed arcs run both ways.
        // The test leaves out every fourth i; as 3, 4 and 5 share no factor, each kind of sweep
        // still meets each kind of width.
        if (i % 3 == 0) sweep = std::copysign(size(1e-4, 0.5), sweep);
        if (i % 3 == 1) sweep = std::copysign(2 * MAT_PI - size(1e-4, 0.5), sweep);
        EXPECT_EQ(mat__trans_curve_representation(1, &c, &w, &ang, &sweep), 0);
        const double r = i % 5 == 0 ? w / 2 * real(0.9, 1.1) : size(1, 2e6);
        return ::arc(c.ps, c.pe, c.pc, c.flags.cw, uint32_t(std::max(r, 1.0)), cap());
    }
};

TEST(cont_from_shape, strokes_are_what_lies_near_their_centre_line) {
    strokes_t any;
    for (int32_t i = 0; i < 20000; ++i) {
        const mat__shape_t shape = i % 4 == 0 ? any.line() : any.arc(i);
        const centre_line_t centre_line(shape);
        const bool is_arc = shape.type == MAT_SHAPE_ARC;
        const mat__width_t width = is_arc ? shape.s.arc.w : shape.s.line.w;
        const double r = width.r, radius = centre_line.radius;
        const mat__dpoint_t &ps = centre_line.ps, &pe = centre_line.pe;
        if (is_arc && std::fabs(ps.x - pe.x) < 500 && std::fabs(ps.y - pe.y) < 500) continue;  // a dot or a ring

        mat_cont_holder cont;
        mat__outline_t outline = {};
        mat__doutline_t doutline = {};
        ASSERT_EQ(mat__cont_shape(&shape, &cont), 0);
        ASSERT_EQ(test::faults_of(cont, r < 100 ? test::ANY_DIRECTION : test::NOTHING), "");
        if (is_arc) {
            ASSERT_EQ(mat_trans_arc_outline(shape.s.arc, outline), 0);
            ASSERT_EQ(mat_trans_arc_doutline(shape.s.arc, doutline), 0);
        } else {
            ASSERT_EQ(mat__trans_line_outline(&shape.s.line, &outline), 0);
        }

        // The ends of each side are rounded, and of an almost closed arc that moves the far side.
        const bool square = width.cap == SQUARE;
        const double chord = std::max(point_dist(ps, pe), 1.0);
        // Rounding an end by up to a unit shifts the far parts of a stroke by more, the shorter
        // the chord: a radius of 1e6 over a chord of 1000 gives 3 + 6000. A square cap tilts
        // likewise when the line is short for its width.
        const double tol = is_arc ? 3 + 6 * radius / chord : square ? 3 + 3 * r / chord : 3;
        for (int k = 0; k < 40; ++k) {
            // Anywhere, or near the boundary.
            mat__dpoint_t p = centre_line.at(k % 8 < 2 ? k % 8 : any.real(0, 1));
            const double a = any.real(-MAT_PI, MAT_PI);
            // Every third point falls anywhere within twice the reach of the stroke; the others
            // aim for the band around the boundary, just wide enough to get past the tolerance.
            const double d = k % 3 == 0 ? any.real(0, 2) * (r + radius) : r + any.real(-1, 1) * (tol + 20);
            const mat__point_t pt = round_point({p.x + d * std::cos(a), p.y + d * std::sin(a)});
            p = to_dpoint(pt);
            const double dist = centre_line.dist(p, square);
            if (std::fabs(dist - r) <= tol) continue;
            // At a square cut dist() jumps from a small value to 1e300, so the check above does
            // not notice that the point is close to the boundary there.
            if (is_arc && square && centre_line.from_cuts(p) < tol + 6 * r / std::min(chord, radius)) continue;
            const bool expected = dist < r;
            // Called only when an assertion fails, so the picture costs nothing otherwise.
            const auto described = [&] {
                return ::testing::Message() << "i " << i << ", r " << r << ", sweep " << centre_line.sweep << ", at "
                                            << pt << test::picture_of({cont});
            };
            // Neither 0 nor 1, so a query that returns without an answer fails the comparison.
            int32_t inside = 9;
            ASSERT_EQ(mat__query_point_in_cont(cont, &pt, &inside), 0);
            ASSERT_EQ(inside, expected) << described();

            // An arc's outline has round caps, and an inner side this close to the centre is straight.
            if (is_arc && square) continue;
            if (is_arc && point_dist(p, centre_line.pc) < 200 && std::fabs(radius - r) < 102) continue;
            bool in_outline = false;
            ASSERT_EQ(mat_query_point_in_outline(outline, pt, in_outline), 0);
            ASSERT_EQ(in_outline, expected) << "outline, " << described();
            if (!is_arc) continue;
            mat_query_crossings_t crossings;
            ASSERT_EQ(mat_query_dpoint_in_dshapes(p, std::span(doutline.s, doutline.num), crossings), 0);
            // Inside means that a ray from the point crosses the outline an odd number of times.
            ASSERT_EQ(crossings.count % 2, uint32_t{expected}) << "outline in doubles, " << described();
        }
        mat__trans_destruct(&outline);
        vez__mem_free(doutline.s, 1, MAT_MODULE, __LINE__);
    }
}

}  // namespace
