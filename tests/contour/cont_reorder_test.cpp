// Polygons edited one by one, put into a contour again.
#include <gtest/gtest.h>

#include "mat/poly.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/picture.h"

namespace {

using test::faults_of;
using test::hole;
using test::square;
using test::text_of;

constexpr int32_t K = 1000000;

// Each text in polys is one polygon. Those that should become holes are given in the direction of
// an island, so the call itself has to find out what is a hole. ordered is the text expected after
// mat__cont_make_inh.
struct order_case_t {
    const char *name;
    std::vector<std::string> polys;
    std::string ordered;
};

void expect_ordered(const order_case_t &one) {
    SCOPED_TRACE(one.name);
    std::vector<mat_cont_holder> polys(one.polys.size());
    std::vector<mat__cont_rec_t *> list;
    for (size_t i = 0; i < polys.size(); ++i) {
        polys[i].reset(test::polygon(one.polys[i]).release());
        list.push_back(polys[i]);
    }
    mat_cont_holder cont;
    ASSERT_EQ(mat__cont_order_poly_to_cont(list.data(), static_cast<int32_t>(list.size()), &cont), 0);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    EXPECT_EQ(text_of(cont), one.ordered) << test::picture_of({cont});
    EXPECT_EQ(faults_of(cont), "");
    // The call may not alter its inputs: each must still read the same as a fresh polygon made
    // from its text.
    for (size_t i = 0; i < polys.size(); ++i)
        EXPECT_EQ(text_of(polys[i]), text_of(test::polygon(one.polys[i])));
}

TEST(cont_reorder, polygons_become_a_contour) {
    const order_case_t cases[] = {
        {"one", {square(0, 0, K)}, square(0, 0, K)},
        {"side by side", {square(0, 0, K), square(2 * K, 0, K)}, square(0, 0, K) + " | " + square(2 * K, 0, K)},
        {"crossing", {square(0, 0, 200), square(100, 0, 200)}, "0,0 0,200 300,200 300,0"},
        {"inside, the hole first", {square(K, K, K), square(0, 0, 5 * K)}, square(0, 0, 5 * K) + " | " + hole(K, K, K)},
        {"an island in a hole",
         {square(0, 0, 9 * K), square(K, K, 5 * K), square(2 * K, 2 * K, K), square(20 * K, 0, K)},
         square(0, 0, 9 * K) + " | " + hole(K, K, 5 * K) + " | " + square(2 * K, 2 * K, K) + " | " +
             square(20 * K, 0, K)},
        {"crossing holes",
         {square(0, 0, 9 * K), square(K, K, 2 * K), square(2 * K, K, 2 * K)},
         square(0, 0, 9 * K) + " | 1000000,1000000 4000000,1000000 4000000,3000000 1000000,3000000"},
    };
    for (const order_case_t &one : cases)
        expect_ordered(one);

    // No polygons at all is a success, and the output stays null.
    mat_cont_holder untouched;
    EXPECT_EQ(mat__cont_order_poly_to_cont(nullptr, 0, &untouched), 0);
    EXPECT_EQ(untouched.cont, nullptr);
}

// A polygon listed before a larger one whose edge it touches from within is a hole; one that touches from outside keeps
// its size, for the two are joined.
TEST(cont_reorder, touching_from_within_and_from_outside) {
    const std::string notched = "0,0 0,9000000 9000000,9000000 9000000,5000000 5000000,5000000 5000000,0";
    // Listed first, the square is drawn in by 1016 on every side, 1000000 - 2 * 1016 = 997968,
    // which leaves copper between the hole and the edge it touched. Across the slanted edge the
    // smaller square still sticks out, and 4001016 + 4998984 = 9000000 puts two of its corners on
    // the slant. In the notch, where it touches from outside, it is joined at full size.
    const order_case_t cases[] = {
        {"within",
         {square(0, K, K), square(0, 0, 9 * K)},
         square(0, 0, 9 * K) + " | " + hole(1016, K + 1016, K - 2032)},
        {"within, but after it", {square(0, 0, 9 * K), square(0, K, K)}, square(0, 0, 9 * K)},
        {"across a slanted edge",
         {square(4 * K, 4 * K, K), "0,0 0,9000000 9000000,0"},
         "0,0 0,9000000 4001016,4998984 4998984,4998984 4998984,4001016 9000000,0"},
        {"across a slanted edge, with a hole",
         {square(4 * K, 4 * K, K), square(4700000, 4700000, 100000), "0,0 0,9000000 9000000,0"},
         "0,0 0,9000000 4001016,4998984 4998984,4998984 4998984,4001016 9000000,0 | " + hole(4700000, 4700000, 100000)},
        {"in a notch",
         {square(5 * K, 0, K), notched},
         "0,0 0,9000000 9000000,9000000 9000000,5000000 5000000,5000000 5000000,1000000 6000000,1000000 6000000,0"},
    };
    for (const order_case_t &one : cases)
        expect_ordered(one);
}

TEST(cont_reorder, many_holes) {
    std::vector<mat__cont_rec_t *> polys;
    // Cells of 100000 hold squares of 50000 that start 9000 in, so they touch neither each other
    // nor the frame of 7000000: the last one ends at 6959000.
    constexpr int32_t SIDE = 70, PITCH = 100000;
    for (int32_t i = 0; i < SIDE * SIDE; ++i) {
        polys.push_back(test::polygon(square(i % SIDE * PITCH + 9000, i / SIDE * PITCH + 9000, 50000)).release());
    }
    // The frame comes after the 4900 squares it holds, so each hole is listed before its island.
    polys.push_back(test::polygon(square(0, 0, SIDE * PITCH)).release());
    mat_cont_holder cont;
    ASSERT_EQ(mat__cont_order_poly_to_cont(polys.data(), static_cast<int32_t>(polys.size()), &cont), 0);
    EXPECT_EQ(faults_of(cont), "");
    int32_t holes = 0;
    ASSERT_EQ(mat__cont_holes_isls(cont, &holes, nullptr, nullptr), 0);
    EXPECT_EQ(holes, SIDE * SIDE);
    for (mat__cont_rec_t *poly : polys)
        mat__cont_free(poly);
}

// A boolean operation has a second engine to fall back on: it may succeed all the same. Nothing may leak.
TEST(cont_reorder, failing_allocations) {
    const mat_cont_holder a = test::polygon(square(0, 0, 9 * K)), b = test::polygon(square(K, K, K));
    const mat_cont_holder c = test::polygon(square(20 * K, K, K));
    mat__cont_rec_t *polys[] = {a, b, c};
    // Each round makes a later allocation inside the call fail. Once the failure is still pending
    // after the call, the call needed fewer than n allocations, and there is nothing left to try.
    for (int64_t n = 1, pending = 0; !pending; ++n) {
        mat_cont_holder cont;
        vez__log_enable(0);
        vez__mem_fail_at(n);
        const int32_t status = mat__cont_order_poly_to_cont(polys, 3, &cont);
        // Read before vez__mem_fail_at(0) disarms the failure, which in turn comes before
        // faults_of, so that the check itself does not run into it.
        pending = vez__mem_fail_pending();
        vez__mem_fail_at(0);
        vez__log_enable(1);
        // Either status is accepted, but a contour reported as made must be free of faults.
        EXPECT_EQ(status ? "" : faults_of(cont), "");
    }
}

}  // namespace
