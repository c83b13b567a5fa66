// Building polygons: appending, closing, turning, limits and top.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "contour/poly_parts.h"
#define MAT_MODULE "tests"
#include "kernel/memory.h"
#include "kernel/records.h"
#include "support/alloc_failure.h"

namespace {

using edges_t = std::vector<mat__cont_rec_t>;

mat__cont_rec_t at(int32_t x, int32_t y) {
    return seg_rec({x, y}, {});
}

void close_into(mat_cont_holder &poly, edges_t edges) {
    ASSERT_EQ(mat__poly_create_fn(static_cast<int32_t>(edges.size()) + 2, &poly, __FILE__, __LINE__), 0);
    ASSERT_EQ(mat__poly_add_edges(&poly, edges.data(), static_cast<int32_t>(edges.size())), 0);
    ASSERT_EQ(mat__poly_close(poly), 0);
}

TEST(poly, square_closes_as_island) {
    mat_cont_holder poly;
    close_into(poly, {at(0, 0), at(0, 1000), at(1000, 1000), at(1000, 0)});
    EXPECT_EQ(poly->e.poly.nedge, 4);
    EXPECT_EQ(poly->e.poly.ntop, 1);
    EXPECT_EQ(poly->e.poly.ytop, 1000);
    EXPECT_TRUE(poly->e.poly.flags.is_island);
    double area = 0;
    EXPECT_EQ(mat__poly_calc_area(poly, &area), 0);
    EXPECT_EQ(area, 1e6);
    mat__poly_free(poly.release());
}

}  // namespace
