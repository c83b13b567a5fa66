// Contours moved by transformations, and compared.

#include <cmath>

#include <gtest/gtest.h>

#include "contour/cont/cont_internal.h"
#include "kernel/base/num.h"
#include "mat/trans.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/print.h"

namespace {

using test::faults_of;
using test::text_of;

mat__trans_t axis(mat__point_t origin, mat__point_t offset, int32_t angle, int32_t mirror) {
    return {origin, offset, angle, mirror, 0, 0, 0, 0};
}

TEST(cont_trans, moved_and_turned) {
    const struct {
        const char *name, *from;
        mat__trans_t trans;
        uint8_t variant;
        const char *to;
    } cases[] = {
        {"quarter", "0,0 0,20 10,20 10,0", axis({0, 0}, {0, 0}, 1, 0), 0, "0,-10 0,0 20,0 20,-10"},
        {"arcs keep their direction", "-90,0>0,0 90,0 | 0,40<0,30", axis({0, 0}, {0, 0}, 2, 0), 0,
         "-90,0 90,0>0,0 | 0,-40<0,-30"},
        {"mirrored", "0,0 0,90 90,90 | 10,50 30,50 30,70", axis({0, 0}, {100, 0}, 0, 1), 0,
         "10,90 100,90 100,0 | 70,50 90,50 70,70"},
        {"mirrored arc", "0,0 0,90>0,0 90,0", axis({0, 0}, {0, 0}, 0, 1), 0, "-90,0>0,0 0,90 0,0"},
        {"about an origin", "0,0 0,20 10,20 10,0", axis({10, 0}, {10, 0}, 1, 1), 0, "-10,0 -10,10 10,10 10,0"},
        {"mirrored first", "0,0 0,20 10,20 10,0", axis({10, 0}, {10, 0}, 1, 1), 1, "10,0 10,10 30,10 30,0"},
    };
    for (const auto &c : cases) {
        mat_cont_holder cont = test::contour(c.from);
        ASSERT_EQ(mat__cont_trans2(cont, &c.trans, c.variant), 0) << c.name;
        EXPECT_EQ(text_of(cont), text_of(test::contour(c.to))) << c.name;
        EXPECT_EQ(faults_of(cont), "") << c.name;
    }
}

TEST(cont_trans, turned_by_a_free_angle) {
    mat_cont_holder cont = test::contour("0,0 0,90000 90000,90000 90000,0 | 20000,20000 50000,30000 30000,50000");
    double before = 0, after = 0;
    ASSERT_EQ(mat__cont_calc_area(cont, &before), 0);
    mat__trans_t trans = axis({5, 7}, {100, -300}, 0, 1);
    mat__trans_set_angle(&trans, 30);
    ASSERT_EQ(mat__cont_trans(cont, &trans), 0);
    EXPECT_EQ(faults_of(cont), "");
    ASSERT_EQ(mat__cont_calc_area(cont, &after), 0);
    EXPECT_NEAR(after / before, 1, 1e-4);
}

TEST(cont_trans, compared_record_by_record) {
    const char *const frame = "0,0 0,90 90,90 90,0 | 30,50<50,50";
    const struct {
        const char *other;
        int32_t tol;
        int equal;
    } cases[] = {
        {frame, 0, 1},
        {"0,0 0,90 90,90 90,0 | 31,50<50,50", 0, 0},
        {"0,0 0,90 90,90 90,0 | 31,50<50,50", 1, 1},
        {"0,0 0,90 90,90 90,0", 100, 0},
        {"0,0 0,90 90,90 90,0 | 30,50>50,50", 0, 0},
    };
    const mat_cont_holder cont = test::contour(frame);
    for (const auto &c : cases) {
        const mat_cont_holder other = test::contour(c.other);
        uint8_t equal = 9;
        ASSERT_EQ(mat__cont_compare(cont, other, c.tol, &equal), 0);
        EXPECT_EQ(equal, c.equal) << c.other << " within " << c.tol;
    }
}

TEST(cont_trans, compared_as_regions_by_their_boxes_first) {
    const mat_cont_holder cont = test::contour("0,0 0,90 90,90 90,0"), wider = test::contour("0,0 0,90 92,90 92,0");
    uint8_t equal = 9;
    ASSERT_EQ(mat__cont_compare_tol(cont, wider, 1, &equal), 0);
    EXPECT_EQ(equal, 0);
    ASSERT_EQ(mat__cont_compare_tol(cont, cont, 1, &equal), 0);
    EXPECT_EQ(equal, 1);
}

// A tolerance of 0 asks for the second contour in the first, and needs no offset.
TEST(cont_trans, included) {
    const mat_cont_holder outer = test::contour("0,0 0,90 90,90 90,0"),
                          inner = test::contour("10,10 10,20 20,20 20,10");
    uint8_t included = 9;
    ASSERT_EQ(mat__cont_check_inclusion(outer, inner, 0, &included), 0);
    EXPECT_EQ(included, 1);
    ASSERT_EQ(mat__cont_check_inclusion(inner, outer, 0, &included), 0);
    EXPECT_EQ(included, 0);
}

TEST(cont_trans, arcs_to_split_are_found_in_every_polygon) {
    const struct {
        const char *cont;
        bool need;
    } cases[] = {
        {"0,0 0,90 90,90 90,0", false},
        {"-90,0>0,0 90,0", false},
        {"0,0 0,90 90,90 90,0 | 30,50<50,50", true},
    };
    for (const auto &c : cases) {
        bool need = !c.need;
        ASSERT_EQ(mat_cont_needs_curve_split(test::contour(c.cont), need), 0);
        EXPECT_EQ(need, c.need) << c.cont;
    }
}

}  // namespace
