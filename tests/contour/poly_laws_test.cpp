// What holds for every polygon: turned round, from another start, without wide arcs.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <sstream>
#include <vector>

#include "contour/poly/poly_internal.h"
#include "kernel/base/records.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

using test::area_of;
using test::faults_of;
using test::polygon;
using test::records_of;
using test::text_of;

// But for the rounding of arcs.
bool same_box(const mat__cont_rec_t *a, const mat__cont_rec_t *b) {
    const mat__limits_t &box1 = a[1].e.lim.limits, &box2 = b[1].e.lim.limits;
    return box_holds(grown_box(box1, 3), box2) && box_holds(grown_box(box2, 3), box1);
}

// A closed chain of segments and arcs of any sweep, some wide. The centres are off by their rounding.
std::vector<mat__cont_rec_t> random_edges(std::mt19937 &random, int32_t size) {
    const auto number = [&](int32_t low, int32_t high) {
        return std::uniform_int_distribution<int32_t>(low, high)(random);
    };
    const int32_t n = number(2, 12);
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < n; ++i)
        edges.push_back(seg_rec({number(-size, size), number(-size, size)}, {}));
    for (int32_t i = 0; i < n; ++i) {
        const mat__point_t ps = edges[i].e.seg.ps, pe = edges[(i + 1) % n].e.seg.ps;
        edges[i].e.seg.pe = pe;
        if (number(0, 1) || point_dist(ps, pe) < 20) continue;
        const double shift = number(-200, 200) / 100.0;
        const mat__point_t pc = {round_i32((ps.x + pe.x) / 2.0 - shift * (pe.y - ps.y)),
                                 round_i32((ps.y + pe.y) / 2.0 + shift * (pe.x - ps.x))};
        edges[i] = curve_rec(ps, pe, pc, number(0, 1));
    }
    return edges;
}

mat_cont_holder closed(std::vector<mat__cont_rec_t> edges) {
    const int32_t n = static_cast<int32_t>(edges.size());
    mat_cont_holder poly;
    EXPECT_EQ(mat__poly_create_fn(n + 2, &poly, __FILE__, __LINE__), 0);
    EXPECT_EQ(mat__poly_add_edges(&poly, edges.data(), n), 0);
    EXPECT_EQ(mat__poly_close(poly), 0);
    return mat_cont_holder(poly.release());
}

// Triangles from the first vertex, and for each arc the piece between it and its chord.
double area_by_triangles(const mat__cont_rec_t *poly) {
    const mat__dpoint_t o = to_dpoint(poly[2].e.seg.ps);
    double sum = 0;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        const mat__dpoint_t a = to_dpoint(edge.e.seg.ps), b = to_dpoint(edge.e.seg.pe);
        sum -= ((a.x - o.x) * (b.y - o.y) - (a.y - o.y) * (b.x - o.x)) / 2;
        if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
        const double r = point_dist(edge.e.curve.ps, edge.e.curve.pc);
        const mat__dpoint_t c = to_dpoint(edge.e.curve.pc);
        double turn = std::atan2(b.y - c.y, b.x - c.x) - std::atan2(a.y - c.y, a.x - c.x);
        if (edge.e.curve.flags.cw) turn = -turn;
        if (turn <= 0) turn += 2 * MAT_PI;
        const double piece = r * r * (turn - std::sin(turn)) / 2;
        sum += edge.e.curve.flags.cw ? piece : -piece;
    }
    return sum;
}

TEST(poly_laws, random_polygons) {
    std::mt19937 random(20101);
    for (int32_t run = 0; run < 20000 && !HasFailure(); ++run) {
        const int32_t size = run % 2 ? 2000 : 100000000;
        std::vector<mat__cont_rec_t> edges = random_edges(random, size);
        mat_cont_holder poly = closed(edges);
        SCOPED_TRACE(text_of(poly));
        const double size_of_error = 100.0 * size;  // an outline moved by the rounding of a few arcs
        const double area = area_of(poly);
        EXPECT_EQ(faults_of(poly), "");
        EXPECT_NEAR(area, area_by_triangles(poly), size_of_error);

        // Turned round twice it is the same, turned once it has the other direction.
        const std::string before = records_of(poly);
        EXPECT_EQ(mat__poly_change_dir(poly), 0);
        EXPECT_NEAR(area_of(poly), -area, size_of_error);
        EXPECT_EQ(faults_of(poly), "");
        EXPECT_EQ(mat__poly_change_dir(poly), 0);
        EXPECT_EQ(records_of(poly), before);

        // The same polygon from another start.
        std::rotate(edges.begin(), edges.begin() + edges.size() / 2, edges.end());
        const mat_cont_holder moved = closed(edges);
        EXPECT_NEAR(area_of(moved), area, size_of_error);
        EXPECT_LE(std::abs(int64_t{moved->e.poly.ytop} - poly->e.poly.ytop), 3);
        EXPECT_TRUE(same_box(poly, moved));
        double length = 0, moved_length = 0;
        EXPECT_EQ(mat__poly_calc_circumference(poly, &length), 0);
        EXPECT_EQ(mat__poly_calc_circumference(moved, &moved_length), 0);
        EXPECT_NEAR(length, moved_length, 20);

        // Without wide arcs it is the same region.
        mat__cont_rec_t *split = nullptr;
        uint8_t fixed = 0;
        EXPECT_EQ(mat__poly_split_curve(poly, &split, &fixed), 0);
        EXPECT_EQ(fixed, split != nullptr);
        const mat_cont_holder narrow(split);
        if (split) {
            EXPECT_EQ(faults_of(narrow), "");
            EXPECT_TRUE(same_box(poly, narrow));
            EXPECT_NEAR(area_of(narrow), area, size_of_error);
        }

        // Limits and top asked again from the edges.
        EXPECT_EQ(mat__poly_recalc_limits(poly), 0);
        EXPECT_EQ(faults_of(poly), "");
    }
}

// Any 32 bits may stand in a coordinate: whatever comes out, nothing breaks.
TEST(poly_laws, any_coordinates) {
    std::mt19937 random(20102);
    const int32_t far[] = {INT32_MIN, INT32_MIN + 1, -1, 0, 1, INT32_MAX - 1, INT32_MAX};
    const auto number = [&] { return random() % 3 ? static_cast<int32_t>(random()) : far[random() % 7]; };
    vez__log_enable(0);
    for (int32_t run = 0; run < 20000; ++run) {
        std::vector<mat__cont_rec_t> edges(1 + random() % 9);
        for (mat__cont_rec_t &edge : edges) {
            edge = curve_rec({number(), number()}, {number(), number()}, {number(), number()}, random() % 2);
            if (random() % 2) edge.flags.type = MAT_CONT_TYPE_SEG;
        }
        const int32_t n = static_cast<int32_t>(edges.size());
        mat_cont_holder poly, split;
        mat__poly_create_fn(2, &poly, __FILE__, __LINE__);
        if (mat__poly_add_edges_round(&poly, edges.data(), random() % 2, 0, n) || mat__poly_close(poly)) continue;

        double value;
        uint8_t flag;
        mat__poly_calc_area(poly, &value);
        mat__poly_calc_circumference(poly, &value);
        mat__poly_is_convex(poly, &flag);
        mat__poly_get_internal_angle(poly, 0, 1e-6, &value);
        mat__poly_invisible(poly, INT32_MAX, &flag);
        mat__poly_split_curve(poly, &split, &flag);
        mat__cont_rec_t edge = poly[2];
        mat_poly_scale_edge(edge, {0.5, -3, {number(), number()}});
        mat__poly_change_dir(poly);
        mat__poly_recalc_limits(poly);
        EXPECT_GE(poly->e.poly.ntop, 0);
        EXPECT_LT(poly->e.poly.ntop, poly->e.poly.nedge);
        mat__poly_filter_zero_length(poly);
        mat_poly_rechain_edges(poly);
    }
    vez__log_enable(1);
}

}  // namespace
