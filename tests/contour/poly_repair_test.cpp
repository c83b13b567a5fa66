// Marks on polygons, and repairs.
#include "contour/poly/poly_repair.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kernel/base/records.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/print.h"

namespace {

struct marks_t {
    mat__cont_violation_list_t list = {};
    ~marks_t() { FREE_ARRAY(list.marks); }
    std::string text() const {
        std::string all;
        for (int32_t i = 0; i < list.count; ++i) {
            const mat__cont_violation_t &v = list.marks[i];
            all += std::to_string(v.kind);
            all += '@';
            all += std::to_string(v.mark.s.point.x);
            all += ',';
            all += std::to_string(v.mark.s.point.y);
            all += ' ';
        }
        return all;
    }
};

}  // namespace

TEST(poly_repair, spikes_and_short_edges_are_marked) {
    mat_cont_holder spiked = test::polygon("0,0 0,9000 4000,9000 4000,10000 4005,10000 4005,9000 9000,9000 9000,0");
    marks_t spikes;
    ASSERT_EQ(mat_poly_validate_spikes(spiked, 0, 900, 10, &spikes.list), 0);
    EXPECT_EQ(spikes.text(), "7@4002,10000 ");

    marks_t shorts;
    ASSERT_EQ(mat_poly_validate_short_edges(spiked, 0, 100, &shorts.list), 0);
    EXPECT_EQ(shorts.text(), "8@4002,10000 ");

    mat_cont_holder triangle = test::polygon("0,0 0,9000 5,0");
    marks_t none;
    ASSERT_EQ(mat_poly_validate_spikes(triangle, 0, 20000, 10, &none.list), 0);
    EXPECT_EQ(none.text(), "");
}

// An arc that is all but straight, about a centre beyond the board.
TEST(poly_repair, far_arcs_become_chords) {
    int32_t most_edges = 0;
    for (const int32_t tol : {1, 0, -5, 100}) {
        mat_cont_holder poly = test::polygon("0,0 1000000,0 1000000,-1000000 0,-1000000");
        poly->e.poly.flags.is_checked = 1;
        mat__cont_rec_t *arc = poly.cont + 2;
        *arc = curve_rec({0, 0}, {1000000, 0}, {500000, -2000000000}, true);
        mat__cont_rec_t *rebuilt = poly;
        uint8_t is_fixed = 0;
        ASSERT_EQ(mat__poly_fix_poly_with_illegal_segments(&rebuilt, tol, &is_fixed), 0);
        EXPECT_EQ(is_fixed, 1);
        ASSERT_NE(rebuilt, poly.cont);
        EXPECT_EQ(test::faults_of(rebuilt), "");
        EXPECT_GE(rebuilt->e.poly.nedge, tol == 100 ? 4 : 5);
        if (tol == 1) most_edges = rebuilt->e.poly.nedge;
        EXPECT_LE(rebuilt->e.poly.nedge, most_edges) << "A tolerance below 1 counts as 1.";
        // The arc rises 62.5 units over its chord.
        EXPECT_NEAR(rebuilt[1].e.lim.limits.y_max, tol == 100 ? 0 : 62.5, 1);
        mat__poly_free(rebuilt);
    }

    // Other arcs stay as they are, wide ones too.
    mat_cont_holder mixed = test::polygon("0,0 1000000,0 1000000,-1000000 0,-1000000");
    mixed.cont[2] = curve_rec({0, 0}, {1000000, 0}, {500000, -2000000000}, true);
    mixed.cont[4] = curve_rec({1000000, -1000000}, {0, -1000000}, {500000, -900000}, false);
    mat__cont_rec_t *repaired = mixed;
    uint8_t was_fixed = 0;
    ASSERT_EQ(mat__poly_fix_poly_with_illegal_segments(&repaired, 100, &was_fixed), 0);
    EXPECT_EQ(test::text_of(repaired), "0,-1000000 0,0 1000000,0 1000000,-1000000<500000,-900000");
    mat__poly_free(repaired);

    // A radius beyond 32 bits.
    mat_cont_holder flat = test::polygon("-1000200000,-999700000 -999800000,-1000300000 -1001000000,-1001000000");
    flat.cont[2] = curve_rec({-1000200000, -999700000}, {-999800000, -1000300000}, {2000000000, 1000000000}, false);
    repaired = flat;
    ASSERT_EQ(mat__poly_fix_poly_with_illegal_segments(&repaired, 2, &was_fixed), 0);
    EXPECT_EQ(repaired->e.poly.nedge, 6);
    mat__poly_free(repaired);

    mat_cont_holder near = test::polygon("0,0>500,-500 1000,0 1000,-1000");
    mat__cont_rec_t *same = near;
    uint8_t is_fixed = 1;
    EXPECT_EQ(mat__poly_fix_poly_with_illegal_segments(&same, 1, &is_fixed), 0);
    EXPECT_EQ(is_fixed, 0);
    EXPECT_EQ(same, near.cont);

    mat_cont_holder far = test::polygon("0,0 1016000000,0 1016000000,-9");
    same = far;
    EXPECT_EQ(mat__poly_fix_poly_with_illegal_segments(&same, 1, &is_fixed), 0);
    far.cont[3].e.seg.pe.x = 1016000001;
    EXPECT_EQ(mat__poly_fix_poly_with_illegal_segments(&same, 1, &is_fixed), 20001);
    EXPECT_EQ(same, far.cont);
}

TEST(poly_repair, coordinates_on_a_grid) {
    mat_cont_holder poly = test::polygon("-150,149 -150,1150 950,1150 950,149");
    ASSERT_EQ(mat__poly_round_coord(poly, 100), 0);
    EXPECT_EQ(test::text_of(poly), "-200,100 -200,1200 1000,1200 1000,100");
    EXPECT_EQ(test::faults_of(poly), "");
    EXPECT_EQ(mat__poly_round_coord(poly, 0.5), 20001);
}
