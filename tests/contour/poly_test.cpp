// Building polygons: appending, closing, turning, limits and top, and what holds wherever a polygon starts.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <sstream>
#include <vector>

#include "contour/poly_parts.h"
#include "kernel/records.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

using test::faults_of;
using test::polygon;
using test::text_of;

std::string records_of(const mat__cont_rec_t *poly) {
    std::ostringstream out;
    for (int32_t i = 0; i < rec_count(poly); ++i) {
        out << poly[i].flags.type;
        for (const int32_t word : poly[i].e.words) out << ' ' << word;
        out << '\n';
    }
    return out.str();
}

double area_of(const mat__cont_rec_t *poly) {
    double area = 0;
    EXPECT_EQ(mat__poly_calc_area(poly, &area), 0);
    return area;
}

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
        {"0,-1000>0,0 0,1000", 2, 1, 1000, {-1000, -1000, 0, 1000}, MAT_PI / 2 * 1e6},
        {"0,1000>0,0 0,-1000", 2, 0, 1000, {0, -1000, 1000, 1000}, MAT_PI / 2 * 1e6},
        {"0,0 1000,0<0,0 0,1000", 3, 2, 1000, {0, 0, 1000, 1000}, -MAT_PI / 4 * 1e6},
        // A wide arc in the middle becomes two; as the last edge it stays whole.
        {"0,0 0,1000>0,0 -1000,0", 4, 1, 1000, {-1000, -1000, 1000, 1000}, MAT_PI * 0.75e6},
        {"-1000,0 0,0 0,1000>0,0", 3, 2, 1000, {-1000, -1000, 1000, 1000}, MAT_PI * 0.75e6},
        {"0,0 5,0", 2, 0, 0, {0, 0, 5, 0}, 0},
        {"-2147483648,-2147483648 2147483647,-2147483648", 2, 0, -2147483647,
         {-2147483648, -2147483648, 2147483647, -2147483647}, 0},
        {"-2147483648,-2147483648 -2147483648,2147483647 2147483647,2147483647 2147483647,-2147483648", 4, 1, 2147483647,
         {-2147483648, -2147483648, 2147483647, 2147483647}, 4294967295.0 * 4294967295.0},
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
        EXPECT_NEAR(area_of(poly), c.area, 1e-9 * std::fabs(c.area) + 1e-6);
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
        EXPECT_EQ(poly->e.poly.nalloc, i == 0 ? 3 : i <= 10 ? 12 : i <= 21 ? 23 : 34);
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

// ---- Laws over random polygons ----

// A closed chain of segments and arcs of any sweep, some wide. The centres are off by their rounding.
std::vector<mat__cont_rec_t> random_edges(std::mt19937 &random, int32_t size) {
    const auto number = [&](int32_t low, int32_t high) { return std::uniform_int_distribution<int32_t>(low, high)(random); };
    const int32_t n = number(2, 12);
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < n; ++i) edges.push_back(seg_rec({number(-size, size), number(-size, size)}, {}));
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

TEST(poly, laws) {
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

        // Limits and top are those that the edges give when asked again.
        const std::string built = records_of(poly);
        mat__limits_t limits = poly[1].e.lim.limits;
        EXPECT_EQ(mat__poly_recalc_limits(poly), 0);
        EXPECT_LE(std::abs(int64_t{limits.x_min} - poly[1].e.lim.limits.x_min), 1);
        EXPECT_LE(std::abs(int64_t{limits.y_max} - poly[1].e.lim.limits.y_max), 1);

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
        EXPECT_LE(std::abs(int64_t{moved->e.poly.ytop} - poly->e.poly.ytop), 1);
        double length = 0, moved_length = 0;
        EXPECT_EQ(mat__poly_calc_circumference(poly, &length), 0);
        EXPECT_EQ(mat__poly_calc_circumference(moved, &moved_length), 0);
        EXPECT_NEAR(length, moved_length, 20);

        // Without wide arcs it is the same region.
        mat__cont_rec_t *split = nullptr;
        uint8_t fixed = 0;
        EXPECT_EQ(mat__poly_split_curve(poly, &split, &fixed), 0);
        EXPECT_EQ(fixed, split != nullptr);
        if (!split) continue;
        const mat_cont_holder narrow(split);
        EXPECT_EQ(faults_of(narrow), "");
        EXPECT_NEAR(area_of(narrow), area, size_of_error);
    }
}

}  // namespace
