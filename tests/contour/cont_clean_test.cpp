// Small polygons taken out.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_order.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/planes.h"

namespace {

using test::all;
using test::faults_of;
using test::text_of;

const std::string ISLAND = "0,0 0,9000 9000,9000 9000,0";
const std::string SLOT = "100,100 200,100 200,5100 100,5100";             // 100 x 5000
const std::string JUST_100 = "1000,1000 1100,1000 1100,1100 1000,1100";   // area 10000
const std::string BELOW_100 = "2000,1000 2099,1000 2099,1101 2000,1101";  // 99 x 101: area 9999
const std::string DOT = "3000,3000 3000,3050 3050,3050 3050,3000";        // an island

TEST(cont_clean, what_is_small) {
    const struct {
        int32_t min_size, mode;
        std::vector<std::string> left;
    } cases[] = {
        {100, 0, {ISLAND}},
        {99, 0, {ISLAND, SLOT, JUST_100}},
        {100, 1, {ISLAND, SLOT, BELOW_100}},
        {100, 2, {ISLAND, SLOT, JUST_100}},
        {100, 3, {ISLAND, SLOT, JUST_100, BELOW_100}},
        {-100, 0, {ISLAND, SLOT, JUST_100, BELOW_100}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(testing::Message() << "min_size " << one.min_size << " mode " << one.mode);
        mat_cont_holder cont = test::contour(all({ISLAND, SLOT, JUST_100, BELOW_100}));
        mat_cont_holder loose = test::contour(all({ISLAND, SLOT, JUST_100, BELOW_100}));
        ASSERT_EQ(mat__cont_make_inh(&cont), 0);
        ASSERT_EQ(mat__cont_clean_holes(&cont, one.min_size, one.mode), 0);
        EXPECT_EQ(text_of(cont), all(one.left));
        EXPECT_EQ(faults_of(cont), "");
        ASSERT_EQ(mat__cont_clean_islands_holes(&loose, one.min_size, one.mode), 0);
        EXPECT_EQ(text_of(loose), all(one.left));
        EXPECT_EQ(faults_of(loose), "");
    }
}

// Islands and holes are judged one by one.
TEST(cont_clean, a_small_island_leaves_its_hole) {
    mat_cont_holder cont = test::contour(all({DOT, SLOT}));
    ASSERT_EQ(mat__cont_clean_islands_holes(&cont, 60, 1), 0);
    EXPECT_EQ(text_of(cont), SLOT);
    mat_cont_holder small = test::polygon(DOT), kept = test::polygon(DOT);
    ASSERT_EQ(mat__cont_clean_islands_holes(&small, 100, 1), 0);
    EXPECT_EQ(text_of(small), "");
    EXPECT_EQ(faults_of(small), "");
    ASSERT_EQ(mat__cont_clean_islands_holes(&kept, 100, 2), 0);
    EXPECT_EQ(text_of(kept), DOT);
}

TEST(cont_clean, a_hole_goes_with_what_lies_in_it) {
    const std::string ring = "1000,1000 3000,1000 3000,3000 1000,3000", pad = "1000,2000 2000,3000 3000,2000 2000,1000";
    const std::string drill = "1900,1900 2100,1900 2100,2100 1900,2100",
                      dot = "1950,1950 1950,2050 2050,2050 2050,1950";
    const std::string large = "4000,4000 8000,4000 8000,8000 4000,8000",
                      kept = "5000,5000 5000,6000 6000,6000 6000,5000";
    mat_cont_holder cont = test::contour(all({ISLAND, ring, large, pad, drill, dot, kept}));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    ASSERT_EQ(mat__cont_clean_holes(&cont, 2000, 1), 0);
    EXPECT_EQ(text_of(cont), all({ISLAND, large, kept}));
    EXPECT_EQ(faults_of(cont), "");
}

TEST(cont_clean, a_plane_keeps_its_index) {
    mat_cont_holder cont = test::plane(400, 100000, 20000);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    mat__shape_t dot = {MAT_SHAPE_CIRCLE, {}};
    for (int32_t i = 0; i < 50; ++i) {
        dot.s.circle = {{100000 * i / 3 + 60000, 60000}, 500};
        ASSERT_EQ(mat__cont_add_hole(&cont, &dot), 0);
    }
    const int32_t id = cont->e.hdr.h_ind_id;
    ASSERT_EQ(mat__cont_clean_holes(&cont, 1000, 0), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(cont->e.hdr.h_ind_id, id);
    int32_t holes = 0;
    ASSERT_EQ(mat__cont_holes_isls(cont, &holes, nullptr, nullptr), 0);
    EXPECT_EQ(holes, 400);

    // Islands behind the plane: what is deleted stays in place until they go.
    const mat_cont_holder more = test::contour("-900,0 -900,90 -810,90 -810,0");
    ASSERT_EQ(mat_cont_ind_insert_islands(cont.cont, more), 0);
    ASSERT_EQ(mat__cont_clean_holes(&cont, 40000, 0), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(cont->e.hdr.ndel, 1600);
    ASSERT_EQ(mat__cont_del_trailing(cont), 0);
    EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
    EXPECT_EQ(cont->e.hdr.nrec, 8);
}

TEST(cont_clean, failing_allocations) {
    const mat_cont_holder cont = test::contour(all({ISLAND, SLOT, JUST_100, BELOW_100}));
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder copy;
        int32_t status = mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__);
        if (!status) status = mat__cont_clean_islands_holes(&copy, 100, 1);
        if (!status) status = mat__cont_make_inh(&copy);
        if (!status) status = mat__cont_clean_holes(&copy, 100, 0);
        return status;
    });
}

}  // namespace
