// Simple pads recognised in contours.
#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "mat/poly.h"
#include "support/contours.h"
#include "support/print.h"

namespace {

mat_cont_holder rounded(mat__point_t pc, int32_t w, int32_t h, int32_t r) {
    mat_cont_holder cont;
    EXPECT_EQ(mat__cont_rect_rounded(&pc, w, h, r, &cont), 0);
    return mat_cont_holder(cont.release());
}

// Goes up from the lower left corner and round clockwise, without repeating the first point:
// box(0, 0, 2, 4) gives 0,0 0,4 2,4 2,0.
std::string box(int32_t x, int32_t y, int32_t w, int32_t h) {
    std::ostringstream out;
    out << x << ',' << y << ' ' << x << ',' << y + h << ' ' << x + w << ',' << y + h << ' ' << x + w << ',' << y;
    return out.str();
}

const std::string L_SHAPE = "0,0 0,10000 5000,10000 5000,5000 10000,5000 10000,0";
// A point followed by > and a centre starts a clockwise arc to the next point, and < turns the
// other way. The left end is made of two quarter arcs and the right end of one half circle, so the
// answer must not depend on how an end is split.
const std::string STADIUM = "0,1000>1000,1000 1000,2000 4000,2000>4000,1000 4000,0 1000,0>1000,1000";
const std::string TINY = box(0, 0, 2, 4);

TEST(cont_recognise, rectangles) {
    // The L lacks a quarter of its box: 25000000 of 100000000 gives the diff of 0.25, and over the
    // circumference of 40000 it gives the distance of 625. A tiny or empty contour is no error;
    // the call returns 0 with the largest int32_t in both measures and an empty rectangle.
    const struct {
        std::string text;
        double diff;
        int32_t avr_dist;
        mat__rect_t rect;
    } cases[] = {
        {box(0, 0, 10000, 10000), 0, 0, {{0, 0}, 10000, 10000}},
        {box(2000000000, -2000000000, 100000, 30000), 0, 0, {{2000000000, -2000000000}, 100000, 30000}},
        {L_SHAPE, 0.25, 625, {{0, 0}, 10000, 10000}},
        {TINY, 2147483647.0, 2147483647, {{0, 0}, 0, 0}},
        {"", 2147483647.0, 2147483647, {{0, 0}, 0, 0}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.text);
        const mat_cont_holder cont = test::contour(one.text);
        double diff = 0;
        int32_t avr_dist = 0;
        mat__rect_t rect;
        ASSERT_EQ(mat__cont_is_rect(cont, &diff, &avr_dist, &rect), 0);
        EXPECT_DOUBLE_EQ(diff, one.diff);
        EXPECT_EQ(avr_dist, one.avr_dist);
        EXPECT_EQ(rect.pll, one.rect.pll);
        EXPECT_EQ(rect.w, one.rect.w);
        EXPECT_EQ(rect.h, one.rect.h);
    }
}

TEST(cont_recognise, ovals) {
    // The oval in a box of 5000 by 2000 has the area 3000 * 2000 + pi * 1000 * 1000 = 9141593,
    // which is 858407 less than the box. Over the oval's area that is 0.0939, negative because the
    // contour is the larger of the two, and over its circumference of 12283 it is 70.
    const struct {
        std::string text;
        double diff;
        int32_t avr_dist;
    } cases[] = {
        {STADIUM, 0, 0}, {box(0, 0, 5000, 2000), -0.0939, 70},  // its corners stand out of the oval
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.text);
        const mat_cont_holder cont = test::contour(one.text);
        // Starts at 1 so that the 0 expected for the stadium has to come from the call.
        double diff = 1;
        int32_t avr_dist = 0, r = 0;
        mat__seg_t seg;
        ASSERT_EQ(mat__cont_is_oval(cont, &diff, &avr_dist, &r, &seg), 0);
        EXPECT_NEAR(diff, one.diff, 1e-4);
        EXPECT_EQ(avr_dist, one.avr_dist);
        EXPECT_EQ(r, 1000);
        EXPECT_EQ(seg.ps, (mat__point_t{1000, 1000}));
        EXPECT_EQ(seg.pe, (mat__point_t{4000, 1000}));
    }
}

// A house has the area of the disc in its box, but stands out of it at the corners and back from it at the roof.
TEST(cont_recognise, areas_that_cancel_make_no_oval) {
    for (const double degrees : {0.0, 90.0, 180.0, 270.0}) {
        // The walls enclose 100000 * 57080 = 5.708e9 and the roof 100000 * 42920 / 2 = 2.146e9,
        // together 7.854e9, as much as a disc of radius 50000. So diff comes out near 0, and only
        // avr_dist, where parts that stand out and parts that fall short add up, tells the house
        // from a disc.
        const mat_cont_holder house = test::contour("0,0 0,57080 50000,100000 100000,57080 100000,0");
        const mat__point_t origin = {};
        ASSERT_EQ(mat__cont_rotate_fi(house, &origin, degrees * MAT_PI / 180), 0);
        double diff = 1;
        int32_t avr_dist = 0, r = 0;
        mat__seg_t seg;
        ASSERT_EQ(mat__cont_is_oval(house, &diff, &avr_dist, &r, &seg), 0);
        EXPECT_NEAR(diff, 0, 1e-4);
        EXPECT_NEAR(avr_dist, 6848, 70);  // the area between the two over the circumference
    }
}

TEST(cont_recognise, a_hole_polygon_alone) {
    for (const std::string &text : {box(0, 0, 1000000, 300000), STADIUM, std::string("1000,0>0,0 -1000,0>0,0")}) {
        SCOPED_TRACE(text);
        const mat_cont_holder island = test::polygon(text), hole = test::copy_of(island);
        ASSERT_EQ(mat__poly_change_dir(hole), 0);
        // The results are compared exactly, doubles included: the direction of a lone polygon may
        // not change even the sign of a measure.
        const auto answers = [](const mat__cont_rec_t *poly) {
            double rect_diff, oval_diff;
            int32_t rect_dist, oval_dist, round_dist, r, w, h;
            mat__rect_t rect;
            mat__seg_t seg;
            uint8_t is_circle;
            EXPECT_EQ(mat__cont_is_rect(poly, &rect_diff, &rect_dist, &rect), 0);
            EXPECT_EQ(mat__cont_is_oval(poly, &oval_diff, &oval_dist, &r, &seg), 0);
            EXPECT_EQ(mat__cont_is_circle(poly, -1, &is_circle), 0);
            EXPECT_EQ(mat__cont_is_round_rect(poly, 10, &round_dist, &r, &w, &h), 0);
            return std::tuple(rect_diff, rect_dist, rect.w, oval_diff, oval_dist, is_circle, round_dist, r, w, h);
        };
        EXPECT_EQ(answers(hole), answers(island));
    }
}

TEST(cont_recognise, circles) {
    std::ostringstream ring;  // 36 chords
    // Sine for x and cosine for y start the ring at the top and run clockwise. Its chords enclose
    // about 0.5% less than the disc, which a tolerance of -1.0 lets pass and 1e-4 does not.
    for (int32_t i = 0; i < 36; ++i) {
        ring << std::lround(100000 * std::sin(i * MAT_PI / 18)) << ','
             << std::lround(100000 * std::cos(i * MAT_PI / 18)) << ' ';
    }
    // Some refused shapes fill their square box about as a disc would, so area alone does not
    // settle it. The L has 100000 * 53700 + 46300 * 53700 = 7.856e9 against 7.854e9 for the disc,
    // and the square with a hole 4000000 - 849487 = 3150513 against 3141593.
    const struct {
        std::string text;
        double tolerance;
        bool is_circle;
    } cases[] = {
        {"1000,0>0,0 -1000,0>0,0", -1.0, true},
        {ring.str(), -1.0, true},
        {ring.str(), 1e-4, false},
        {box(0, 0, 1000, 1000), -1.0, false},
        {STADIUM, -1.0, false},
        {TINY, -1.0, false},
        {"1000,0>0,0 | 100,0<0,0", -1.0, true},                           // a disc with a tiny hole
        {box(0, 0, 2000, 2000) + " | 1520,1000<1000,1000", -1.0, false},  // as much area as a disc
        {"0,0 0,100000 53700,100000 53700,53700 100000,53700 100000,0", -1.0, false},
        {"-112700,-84900 -84900,112700 112700,84900 84900,-112700", -1.0, false},  // a square, turned
    };
    for (const auto &one : cases) {
        // Neither 0 nor 1, so a call that leaves it unwritten fails the comparison.
        uint8_t is_circle = 9;
        ASSERT_EQ(mat__cont_is_circle(test::contour(one.text), one.tolerance, &is_circle), 0);
        EXPECT_EQ(is_circle, one.is_circle) << one.text;
    }
    uint8_t is_circle = 0;
    ASSERT_EQ(mat__cont_is_circle(test::polygon("1000,0>0,0"), 0, &is_circle), 0);
    EXPECT_TRUE(is_circle);

    // Four turns around the whole plane put the average distance from the box at INT32_MIN. The sanitizer watches this.
    const std::string turn =
        "-2000000000,-2000000000 -2000000000,2000000000 2000000000,2000000000 2000000000,-2000000000 ";
    // One turn is 4000000000 wide, more than an int32_t holds, and encloses 1.6e19, more than an
    // int64_t holds. The blank at the end of the text keeps the turns apart when they are joined.
    ASSERT_EQ(mat__cont_is_circle(test::polygon(turn + turn + turn + turn), 10, &is_circle), 0);
    EXPECT_FALSE(is_circle);
}

TEST(cont_recognise, rounded_rectangles) {
    const struct {
        const char *name;
        mat_cont_holder cont;
        int32_t tolerance, r, w, h;
        bool fits;
    } cases[] = {
        {"rounded", rounded({0, 0}, 100000, 60000, 10000), 100, 10000, 100000, 60000, true},
        {"far away", rounded({-2000000000, 2000000000}, 100000, 60000, 10000), 100, 10000, 100000, 60000, true},
        {"sharp", test::contour(box(0, 0, 100000, 60000)), 100, 0, 100000, 60000, true},
        {"sharp, far away", test::contour(box(2000000000, 2000000000, 100001, 60001)), 100, 0, 100001, 60001, true},
        {"nearly an oval", rounded({0, 0}, 100000, 60000, 29000), 2000, 29000, 100000, 60000, true},
        {"one corner missing", test::contour("0,0 0,60000 50000,60000 50000,30000 100000,30000 100000,0"), 100, 0, 0, 0,
         false},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        int32_t avr_dist = 0, r = 0, w = 0, h = 0;
        ASSERT_EQ(mat__cont_is_round_rect(one.cont, one.tolerance, &avr_dist, &r, &w, &h), 0);
        // The call returns 0 for shapes that do not fit as well; the distance it reports is what
        // the caller has to hold against the tolerance.
        EXPECT_EQ(avr_dist <= one.tolerance, one.fits) << avr_dist;
        if (!one.fits) continue;
        EXPECT_NEAR(r, one.r, 1);
        EXPECT_NEAR(w, one.w, 1);
        EXPECT_NEAR(h, one.h, 1);
    }
}

TEST(cont_recognise, cut_corners) {
    using corners_t = std::array<int32_t, 4>;
    const struct {
        const char *name;
        std::string text;
        bool fits, round;
        // One r serves for the cut corners together, so radii of 10000 and 20000 in the same
        // outline do not fit, nor does a chamfer of 30000 by 10000.
        int32_t r;
        // The flags go counterclockwise: upper right, upper left, lower left, lower right. A cut
        // at 0,60000 alone therefore gives {0, 1, 0, 0}.
        corners_t cut;
    } cases[] = {
        {"two rounded",
         "0,0 0,60000 90000,60000>90000,50000 100000,50000 100000,10000>90000,10000 90000,0",
         true,
         true,
         10000,
         {1, 0, 0, 1}},
        {"all rounded", test::text_of(rounded({50000, 30000}, 100000, 60000, 10000)), true, true, 10000, {1, 1, 1, 1}},
        {"one chamfered", "0,0 0,50000 10000,60000 100000,60000 100000,0", true, false, 10000, {0, 1, 0, 0}},
        {"sharp", box(0, 0, 100000, 60000), true, false, 0, {0, 0, 0, 0}},
        {"chamfered unevenly", "0,0 0,50000 30000,60000 100000,60000 100000,0", false, false, 0, {0, 0, 0, 0}},
        {"round and sharper",
         "0,0 0,60000 90000,60000>90000,50000 100000,50000 100000,20000>80000,20000 80000,0",
         false,
         false,
         0,
         {0, 0, 0, 0}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        uint8_t round = 9;
        int32_t avr_dist = 0, r = 0, w = 0, h = 0;
        corners_t cut;
        ASSERT_EQ(mat__cont_is_round_rect_gen(test::contour(one.text), 100, &round, &avr_dist, &r, &w, &h, cut.data()),
                  0);
        EXPECT_EQ(avr_dist <= 100, one.fits) << avr_dist;
        EXPECT_EQ(round, one.round);
        EXPECT_NEAR(r, one.r, 2);
        EXPECT_EQ(cut, one.cut);
        EXPECT_EQ(w, one.fits ? 100000 : 0);
        EXPECT_EQ(h, one.fits ? 60000 : 0);
    }
}

TEST(cont_recognise, uneven_chamfers) {
    const struct {
        const char *name;
        std::string text;
        bool fits;
        // The size of a chamfer along x and y, shared by the cut corners: from 0,5900 to 300,6000
        // is 300 and 100. One corner cut by 1000 both ways breaks the pattern, and the flags are
        // then all 0.
        int32_t dx, dy;
        std::array<int32_t, 4> cut;
    } cases[] = {
        {"all four", "0,100 0,5900 300,6000 9700,6000 10000,5900 10000,100 9700,0 300,0", true, 300, 100, {1, 1, 1, 1}},
        {"two", "0,0 0,5900 300,6000 9700,6000 10000,5900 10000,0", true, 300, 100, {1, 1, 0, 0}},
        {"none", box(0, 0, 10000, 6000), true, 0, 0, {0, 0, 0, 0}},
        {"one deeper", "0,0 0,5900 300,6000 9000,6000 10000,5000 10000,0", false, 0, 0, {0, 0, 0, 0}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        int32_t avr_dist = 0, dx = 0, dy = 0, w = 0, h = 0;
        std::array<int32_t, 4> cut;
        ASSERT_EQ(mat__cont_is_asymmetric_chamfered_rect_gen(test::contour(one.text), 20, &avr_dist, &dx, &dy, &w, &h,
                                                             cut.data()),
                  0);
        EXPECT_EQ(avr_dist <= 20, one.fits) << avr_dist;
        EXPECT_EQ(cut, one.cut);
        if (!one.fits) continue;
        EXPECT_NEAR(dx, one.dx, 5);
        EXPECT_NEAR(dy, one.dy, 5);
        EXPECT_EQ(w, 10000);
        EXPECT_EQ(h, 6000);
    }
}

}  // namespace
