// Building polygons: appending, closing, limits and top.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <sstream>
#include <vector>

#include "contour/poly/poly_internal.h"
#include "kernel/base/records.h"
#include "support/alloc_failure.h"
#include "support/contours.h"

namespace {

using test::area_of;
using test::polygon;
using test::records_of;
using test::text_of;

TEST(poly, closing) {
    const struct {
        const char *text;
        int32_t nedge, ntop, ytop;
        mat__limits_t limits;
        double area;
    } cases[] = {
        {"0,0 0,1000 1000,1000 1000,0", 4, 1, 1000, {0, 0, 1000, 1000}, 1e6},
        {"0,0 1000,0 1000,1000 0,1000", 4, 2, 1000, {0, 0, 1000, 1000}, -1e6},
        {"-1000,0>0,0", 1, 0, 1000, {-1000, -1000, 1000, 1000}, MAT_PI * 1e6},
        {"0,-1000<0,0", 1, 0, 1000, {-1000, -1000, 1000, 1000}, -MAT_PI * 1e6},
        {"0,-1000>0,0 0,1000", 2, 0, 1000, {-1000, -1000, 0, 1000}, MAT_PI / 2 * 1e6},
        {"0,1000>0,0 0,-1000", 2, 0, 1000, {0, -1000, 1000, 1000}, MAT_PI / 2 * 1e6},
        {"0,0 1000,0<0,0 0,1000", 3, 1, 1000, {0, 0, 1000, 1000}, -MAT_PI / 4 * 1e6},
        // A wide arc in the middle becomes two; as the last edge it stays whole.
        {"0,0 0,1000>0,0 -1000,0", 4, 1, 1000, {-1000, -1000, 1000, 1000}, MAT_PI * 0.75e6},
        {"-1000,0 0,0 0,1000>0,0", 3, 2, 1000, {-1000, -1000, 1000, 1000}, MAT_PI * 0.75e6},
        {"0,0 5,0", 2, 0, 0, {0, 0, 5, 0}, 0},
        {"-2147483648,-2147483648 2147483647,-2147483648",
         2,
         0,
         -2147483647,
         {-2147483648, -2147483648, 2147483647, -2147483647},
         0},
        {"-2147483648,-2147483648 -2147483648,2147483647 2147483647,2147483647 2147483647,-2147483648",
         4,
         1,
         2147483647,
         {-2147483648, -2147483648, 2147483647, 2147483647},
         4294967295.0 * 4294967295.0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.text);
        const mat_cont_holder poly = polygon(c.text);
        const auto &head = poly->e.poly;
        EXPECT_EQ(head.nedge, c.nedge);
        EXPECT_EQ(head.ntop, c.ntop);
        EXPECT_EQ(head.ytop, c.ytop);
        EXPECT_EQ(head.next_isl, -1);
        EXPECT_EQ(head.flags.is_island, c.area >= 0);
        EXPECT_TRUE(head.flags.is_checked);
        mat__limits_t limits;
        EXPECT_EQ(mat__poly_get_limits(poly, &limits), 0);
        EXPECT_EQ(std::memcmp(&limits, &c.limits, sizeof limits), 0)
            << limits.x_min << ' ' << limits.y_min << ' ' << limits.x_max << ' ' << limits.y_max;
        EXPECT_NEAR(area_of(poly), c.area, 2e-4 * std::fabs(c.area));
    }
}

TEST(poly, wide_arc_is_split_at_its_middle) {
    EXPECT_EQ(text_of(polygon("0,0 0,1000>0,0 -1000,0")), "-1000,0 0,0 0,1000>0,0 707,-707>0,0");
}

TEST(poly, growth_keeps_what_was_built) {
    mat__cont_rec_t *poly = nullptr;
    ASSERT_EQ(mat__poly_create_fn(1, &poly, __FILE__, __LINE__), 0);
    EXPECT_EQ(poly->e.poly.nalloc, 3);
    for (int32_t i = 0; i < 25; ++i) {
        mat__cont_rec_t edge = seg_rec({i, i % 2 * 100}, {});
        edge.e.words[6] = i;  // stroked arcs keep something here
        ASSERT_EQ(mat__poly_add_edges(&poly, &edge, 1), 0);
        EXPECT_EQ(poly->e.poly.nalloc, i == 0 ? 3 : i < 10 ? 12 : i < 19 ? 21 : 30);
    }
    // The polygon's own edges may be appended to it.
    ASSERT_EQ(mat__poly_add_edges(&poly, poly + 2, 25), 0);
    ASSERT_EQ(mat__poly_close(poly), 0);
    for (int32_t i = 0; i < 50; ++i) {
        EXPECT_EQ(poly[2 + i].e.seg.ps.x, i % 25);
        EXPECT_EQ(poly[2 + i].e.words[6], i % 25);
    }
    mat__poly_free(poly);
}

// Two tops at one height, built edge by edge: one of them is moved.
TEST(poly, one_top) {
    const struct {
        const char *name;
        std::vector<mat__cont_rec_t> edges;
        int32_t ntop, ytop;
        const char *text;
    } cases[] = {
        {"a level segment behind an arc",
         {curve_rec({-100, 0}, {}, {0, 0}, true), seg_rec({100, 0}, {}), seg_rec({200, -50}, {}),
          seg_rec({200, 100}, {}), seg_rec({300, 100}, {}), seg_rec({300, -90}, {})},
         3,
         101,
         "-100,0>0,0 100,0 200,-50 200,101 300,101 300,-90"},
        {"half a disc behind a corner",
         {seg_rec({0, 0}, {}), seg_rec({0, 100}, {}), seg_rec({50, 50}, {}), curve_rec({200, 0}, {}, {300, 0}, true),
          seg_rec({400, 0}, {}), seg_rec({400, -90}, {})},
         1,
         100,
         "0,0 0,100 50,50 200,0>300,-10 400,0 400,-90"},
        {"two corners stay",
         {seg_rec({0, 0}, {}), seg_rec({0, 100}, {}), seg_rec({50, 50}, {}), seg_rec({200, 100}, {}),
          seg_rec({400, 0}, {}), seg_rec({400, -90}, {})},
         1,
         100,
         "0,0 0,100 50,50 200,100 400,0 400,-90"},
        {"one top over two edges",
         {seg_rec({0, 0}, {}), seg_rec({0, 100}, {}), seg_rec({50, 100}, {}), seg_rec({200, 100}, {}),
          seg_rec({400, 0}, {})},
         1,
         100,
         "0,0 0,100 50,100 200,100 400,0"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        mat_cont_holder poly;
        ASSERT_EQ(mat__poly_create_fn(2, &poly, __FILE__, __LINE__), 0);
        for (mat__cont_rec_t edge : c.edges)
            ASSERT_EQ(mat_poly_add_edge_tie(&poly, &edge), 0);
        ASSERT_EQ(mat__poly_close_round(poly, 0), 0);
        EXPECT_EQ(text_of(poly), c.text);
        EXPECT_EQ(poly->e.poly.ntop, c.ntop);
        EXPECT_EQ(poly->e.poly.ytop, c.ytop);
        EXPECT_EQ(poly->e.poly.next_isl, -1);
    }
}

TEST(poly, no_memory) {
    const mat_cont_holder square = polygon("0,0 0,90 90,90 90,0");
    const mat__cont_rec_t wide[] = {curve_rec({0, 1000}, {}, {0, 0}, true), seg_rec({-1000, 0}, {})};
    bool kept = true;  // what a failed append found
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder poly;
        if (mat__cont_dup_fn(square, &poly, __FILE__, __LINE__)) return 20002;
        mat__cont_rec_t edges[] = {wide[0], wide[1]};
        const int32_t status = mat__poly_add_edges(&poly, edges, 2);
        if (status != 0) kept = kept && std::memcmp(poly, square, 6 * sizeof *poly) == 0;
        return status;
    });
    EXPECT_TRUE(kept);
}

TEST(poly, failures) {
    mat_cont_holder poly = polygon("0,0 0,10 10,10");
    mat__cont_rec_t lim = poly[1], edge = seg_rec({0, 0}, {});
    mat__cont_rec_t *edge_p = nullptr, *not_poly = &lim;
    EXPECT_EQ(mat__poly_add_edges(&poly, &edge, 0), 20001);
    EXPECT_EQ(mat__poly_add_edges(&not_poly, &edge, 1), 20001);
    EXPECT_EQ(mat__poly_get_edge(poly, 3, &edge_p), 20001);
    EXPECT_EQ(mat__poly_get_edge(poly, -1, &edge_p), 20001);
    EXPECT_EQ(mat__poly_recalc_limits(&lim), 19001);

    // A record that is no edge: the polygon stays what it was.
    const std::string before = records_of(poly);
    mat__cont_rec_t mixed[3] = {seg_rec({0, 0}, {}), lim, seg_rec({5, 5000}, {})};
    EXPECT_EQ(mat__poly_add_edges(&poly, mixed, 3), 20001);
    EXPECT_EQ(poly->e.poly.nedge, 3);
    EXPECT_EQ(poly->e.poly.ytop, 10);

    mat_cont_holder empty;
    ASSERT_EQ(mat__poly_create_fn(-5, &empty, __FILE__, __LINE__), 0);
    EXPECT_EQ(mat__poly_close(empty), 20001);
    EXPECT_EQ(mat__poly_change_dir(empty), 20001);
}

}  // namespace
