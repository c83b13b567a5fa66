// Polygons turned, scaled, and turned into points.
#include <gtest/gtest.h>

#include <string>

#include "contour/poly/poly_internal.h"
#include "mat/trans.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

const mat__point_t origin = {0, 0};

std::string points_of(const mat__simple_t &simple) {
    std::string text;
    for (int32_t i = 0; i < simple.num_p; ++i) {
        if (i) text += ' ';
        text += std::to_string(simple.p[i].x);
        text += ',';
        text += std::to_string(simple.p[i].y);
    }
    return text;
}

}  // namespace

TEST(poly_move, half_a_turn) {
    mat_cont_holder poly = test::polygon("0,0 0,50 100,50 100,0");
    ASSERT_EQ(mat__poly_rotate_fi(poly, &origin, 3.141592653589793), 0);
    EXPECT_EQ(test::faults_of(poly), "");
    EXPECT_EQ(test::text_of(poly), "-100,-50 -100,0 0,0 0,-50");
    EXPECT_EQ(poly->e.poly.ytop, 0);
    EXPECT_EQ(mat_poly_rotate_sincos(poly, &origin, 1, 1), 20001);
}

TEST(poly_move, scaled) {
    const struct {
        const char *name, *before;
        double x, y;
        const char *after;
    } cases[] = {
        {"little growth only moves", "0,0 0,10000 10000,10000 10000,0", 1.1, 1.1,
         "500,500 500,10500 10500,10500 10500,500"},
        {"doubled", "0,0 0,10000 10000,10000 10000,0", 2, 2, "0,0 0,20000 20000,20000 20000,0"},
        {"wider", "0,0 0,10000 10000,10000 10000,0", 2, 1, "0,0 0,10000 20000,10000 20000,0"},
    };
    for (const auto &c : cases) {
        mat_cont_holder poly = test::polygon(c.before);
        ASSERT_EQ(mat_poly_scale(poly, c.x, c.y, 0, 0), 0) << c.name;
        EXPECT_EQ(test::text_of(poly), c.after) << c.name;
        EXPECT_EQ(test::faults_of(poly), "") << c.name;
    }
    // A surface is an island whatever it was, and mirrored by a factor below 0.
    for (const char *text : {"0,0 0,90 90,90 90,0", "0,0 90,0 90,90 0,90"}) {
        mat_cont_holder poly = test::polygon(text);
        ASSERT_EQ(mat__poly_scale_surface(poly, -1, 1, 0, 0), 0);
        EXPECT_EQ(test::text_of(poly), "-90,0 -90,90 0,90 0,0");
        EXPECT_EQ(test::faults_of(poly), "");
    }
}

TEST(poly_convert, points) {
    mat_cont_holder square = test::polygon("0,0 0,1000 1000,1000 1000,0");
    mat__simple_t simple;
    ASSERT_EQ(mat__poly_cont2simple(square, &simple), 0);
    EXPECT_EQ(points_of(simple), "0,0 0,1000 1000,1000 1000,0 0,0");
    int32_t alloc = 5;
    ASSERT_EQ(mat__poly_gui_array(square, 1, nullptr, 1.0, &simple.p, &simple.num_p, &alloc), 0);
    EXPECT_EQ(points_of(simple), "0,0 0,1000 1000,0 0,-1000 -1000,0");
    EXPECT_EQ(mat__poly_gui_array(square, 1, nullptr, 0.0, &simple.p, &simple.num_p, &alloc), 20001);

    // A circle: chords within half a pixel, and one point when a pixel is larger than the circle.
    mat_cont_holder circle = test::polygon("-100,0>0,0");
    ASSERT_EQ(mat__poly_gui_array(circle, 0, nullptr, 1.0, &simple.p, &simple.num_p, &alloc), 0);
    EXPECT_NEAR(simple.num_p, 64, 2);
    ASSERT_EQ(mat__poly_gui_array(circle, 0, nullptr, 0.001, &simple.p, &simple.num_p, &alloc), 0);
    EXPECT_EQ(simple.num_p, 1);

    // Out of view it is eight chords. Chords leave the circle by an eighth of the tolerance; no two points are the
    // same.
    const mat__limits_t elsewhere = {1000, 0, 2000, 9};
    ASSERT_EQ(mat__poly_gui_arraylim(circle, 0, nullptr, &elsewhere, 1.0, &simple.p, &simple.num_p, &alloc), 0);
    EXPECT_EQ(simple.num_p, 9);
    FREE_ARRAY(simple.p);
    for (const auto &[tol, count] : {std::pair{10.0, 21}, {1.0, 64}, {0.0, 649}}) {
        ASSERT_EQ(mat__poly_cont2simple_tol(circle, &simple, tol), 0);
        EXPECT_NEAR(simple.num_p, count, 2) << tol;
        FREE_ARRAY(simple.p);
    }
}

TEST(poly_convert, arcs_broken_into_chords) {
    mat_cont_holder straight = test::polygon("0,0 0,90 90,90 90,0"), round = test::polygon("-100000,0>0,0 100000,0");
    mat_cont_holder copy, broken;
    ASSERT_EQ(mat__poly_break_curves(straight, 1.0, &copy), 0);
    EXPECT_EQ(test::text_of(copy), test::text_of(straight));
    ASSERT_EQ(mat__poly_break_curves(round, 0.01, &broken), 0);
    EXPECT_EQ(test::faults_of(broken), "");
    double exact, chords;
    mat__poly_calc_area(round, &exact);
    mat__poly_calc_area(broken, &chords);
    EXPECT_LT(chords, exact);
    EXPECT_GT(chords, exact - 314160.0 * 50);
    test::expect_survives_failing_allocations([&] {
        mat__cont_rec_t *result = nullptr;
        const int32_t status = mat__poly_break_curves(round, 0.01, &result);
        if (status == 0) mat__poly_free(result);
        return status;
    });
}
