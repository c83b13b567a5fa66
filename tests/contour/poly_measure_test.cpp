// Inner angles, convexity, thin polygons.
#include <gtest/gtest.h>

#include <cmath>

#include "kernel/base/num.h"
#include "mat/poly.h"
#include "support/contours.h"

namespace {

using test::polygon;

TEST(poly_measure, convexity) {
    const struct {
        const char *name, *island;
        bool convex;
    } cases[] = {
        {"rectangle", "0,0 0,90 200,90 200,0", true},
        {"a vertex on a side", "0,0 0,40 0,90 200,90 200,0", true},
        {"an edge without length", "0,0 0,90 0,90 200,90 200,0", true},
        {"L", "0,0 0,90 40,90 40,40 200,40 200,0", false},
        {"circle", "-50,0>0,0", true},
        {"slot", "0,0>0,50 0,100 200,100>200,50 200,0", true},
        {"rounded corner", "0,0 0,900>100,900 100,1000 1000,1000 1000,0", true},
        {"corner cut out round", "0,0 0,900<0,1000 100,1000 1000,1000 1000,0", false},
        {"a notch under a flat arc", "0,0 0,90>500,-10000 1000,90 1000,0 500,45", false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const mat_cont_holder poly = polygon(c.island);
        ASSERT_TRUE(poly->e.poly.flags.is_island);
        uint8_t is_convex = 9;
        EXPECT_EQ(mat__poly_is_convex(poly, &is_convex), 0);
        EXPECT_EQ(is_convex, c.convex);
        // As a hole it has the same shape.
        EXPECT_EQ(mat__poly_change_dir(poly), 0);
        EXPECT_EQ(mat__poly_is_convex(poly, &is_convex), 0);
        EXPECT_EQ(is_convex, c.convex) << "as a hole";
    }
}

TEST(poly_measure, a_hole_is_as_large_as_the_island_it_was) {
    for (const char *text : {"-900,0>0,0", "1000,700>100,700", "0,-900>0,0 0,900>0,0", "0,0 0,900>0,0 900,0",
                             "900,0>0,0 900,-3 0,-3", "50000,0>50100,0"}) {
        const mat_cont_holder poly = polygon(text);
        double island = 0, hole = 0;
        EXPECT_EQ(mat__poly_calc_area(poly, &island), 0);
        EXPECT_EQ(mat__poly_change_dir(poly), 0);
        EXPECT_EQ(mat__poly_calc_area(poly, &hole), 0);
        EXPECT_GT(island, 0) << text;
        EXPECT_NEAR(hole, -island, 1) << text;
    }
}

TEST(poly_measure, internal_angle) {
    const struct {
        const char *text;
        int32_t edge;
        double angle;
    } cases[] = {
        {"0,0 0,90 90,90 90,0", 0, MAT_PI / 2},
        {"0,0 0,90 90,90 90,0", 3, MAT_PI / 2},
        {"0,0 90,0 90,90 0,90", 2, MAT_PI / 2},
        {"0,0 0,90 90,0", 1, MAT_PI / 4},
        {"0,0 0,40 0,90 90,90 90,0", 1, MAT_PI},
        {"0,0 0,90 40,90 40,40 90,40 90,0", 3, -MAT_PI / 2},
        {"0,0 0,90 0,300 0,90 90,90 90,0", 2, 0},
        {"-50,0>0,0", 0, MAT_PI},
        {"-50,0<0,0", 0, -MAT_PI},
    };
    for (const auto &c : cases) {
        double angle = 9;
        EXPECT_EQ(mat__poly_get_internal_angle(polygon(c.text), c.edge, 1e-6, &angle), 0);
        EXPECT_NEAR(angle, c.angle, 1e-9) << c.text;
    }
    double angle;
    EXPECT_EQ(mat__poly_get_internal_angle(polygon("0,0 0,90 90,0"), 3, 1e-6, &angle), 20001);
    EXPECT_EQ(mat__poly_get_internal_angle(polygon("0,0 0,90 90,0"), -1, 1e-6, &angle), 20001);
}

TEST(poly_measure, invisible) {
    const struct {
        const char *text;
        int32_t tol;
        int32_t status;
        bool invisible;
    } cases[] = {
        {"0,0 0,300 10000,300 10000,0", 300, 0, true},  // Two corners lie 299.87 from either diagonal.
        {"0,0 0,300 10000,300 10000,0", 299, 0, false},
        {"0,0 0,300 10000,300 10000,0", 250, 0, false},
        {"0,300 10000,300 10000,0", 10, 0, false},
        {"0,9000 5000,4002 9000,0", 10, 0, true},  // along the falling diagonal
        {"0,0 0,300 10000,300 10000,0", 0, 20001, false},
    };
    for (const auto &c : cases) {
        uint8_t invisible = 0;
        EXPECT_EQ(mat__poly_invisible(polygon(c.text), c.tol, &invisible), c.status);
        EXPECT_EQ(invisible, c.invisible) << c.text << ", " << c.tol;
    }
    for (const int32_t nedge : {0, -1}) {  // nothing is to be seen of it
        const mat_cont_holder empty = polygon("0,0 0,90 90,0");
        empty->e.poly.nedge = nedge;
        uint8_t invisible = 0;
        EXPECT_EQ(mat__poly_invisible(empty, 10, &invisible), 0);
        EXPECT_EQ(invisible, 1) << nedge;
        empty->e.poly.nedge = 3;
    }
}

}  // namespace
