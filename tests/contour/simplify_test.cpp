// Polygons with fewer edges and the same outline.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "contour/poly_parts.h"
#include "kernel/records.h"
#include "mat/dist.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/print.h"

namespace {

// n chords of a circle about a point, clockwise or not.
void make_ring(int32_t n, int32_t r, mat__point_t pc, bool cw, mat_cont_holder &poly) {
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < n; ++i) {
        const double a = 2 * MAT_PI * i / n * (cw ? -1 : 1) + 0.1;
        const mat__point_t p = round_point({pc.x + r * std::cos(a), pc.y + r * std::sin(a)});
        edges.push_back(seg_rec(p, p));
    }
    EXPECT_EQ(mat_poly_from_edges(edges.data(), n, &poly), 0);
}

// How far any start point of an edge of `a` lies from the outline of `b`.
double farthest(const mat__cont_rec_t *a, const mat__cont_rec_t *b) {
    double most = 0;
    for (const mat__cont_rec_t &from : edges_of(a)) {
        double least = 1e18;
        for (const mat__cont_rec_t &edge : edges_of(b)) {
            mat__shape_t point = {}, shape;
            point.type = MAT_SHAPE_POINT;
            point.s.point = from.e.seg.ps;
            mat__cont_edge2shape(&edge, &shape, nullptr);
            mat__dist_t d = {};
            EXPECT_EQ(mat__dist(&point, &shape, &d, DIST_MODE_FULL), 0);
            least = std::min(least, double(std::abs(d.dist)));
        }
        most = std::max(most, least);
    }
    return most;
}

}  // namespace

TEST(simplify, joins_without_loss) {
    const struct {
        const char *name, *before, *after;
    } cases[] = {
        {"a side in three parts", "0,0 0,30 0,60 0,90 90,90 90,0", "0,0 0,90 90,90 90,0"},
        {"the first and the last edge stay apart", "0,30 0,90 90,90 90,0 0,0", "0,0 0,30 0,90 90,90 90,0"},
        {"slanted", "0,0 30,30 60,60 90,0", "0,0 60,60 90,0"},
        {"a bend of one unit stays", "0,0 300,301 600,600 900,0", "0,0 300,301 600,600 900,0"},
        {"two arcs of one circle", "-500,0>0,0 0,500>0,0 500,0", "-500,0>0,0 500,0"},
    };
    for (const auto &c : cases) {
        mat_cont_holder poly = test::polygon(c.before);
        ASSERT_EQ(mat__poly_simplify(&poly), 0) << c.name;
        EXPECT_EQ(test::text_of(poly), c.after) << c.name;
        EXPECT_EQ(test::faults_of(poly), "") << c.name;
    }
    mat_cont_holder open = test::polygon("0,0 0,90 90,90");
    open->e.poly.flags.is_checked = 0;
    EXPECT_EQ(mat__poly_simplify(&open), 20001);
}

TEST(simplify, joins_within_a_deviation) {
    const struct {
        const char *name, *before, *after;
    } cases[] = {
        {"sticks out 15", "0,0 0,1000 500,1015 1000,1000 1000,0", "0,0 0,1000 1000,1000 1000,0"},
        {"sticks out 25", "0,0 0,1000 500,1025 1000,1000 1000,0", "0,0 0,1000 500,1025 1000,1000 1000,0"},
        {"a flat arc in a straight side", "0,0 0,1000 400,1000>500,600 600,1000 1000,1000 1000,0",
         "0,0 0,1000 1000,1000 1000,0"},
    };
    for (const auto &c : cases) {
        mat_cont_holder poly = test::polygon(c.before);
        ASSERT_EQ(mat__poly_simplify_dev_based(&poly, 20), 0) << c.name;
        EXPECT_EQ(test::text_of(poly), c.after) << c.name;
        EXPECT_EQ(test::faults_of(poly), "") << c.name;
    }
}

TEST(smoothen, near_circles_become_circles) {
    for (const bool cw : {true, false}) {
        mat_cont_holder poly;
        make_ring(36, 100000, {7, -5}, cw, poly);
        ASSERT_EQ(mat__poly_simplify_and_smoothen(&poly, 1000, 40, 10160000, 0), 0);
        ASSERT_EQ(poly->e.poly.nedge, 1);
        EXPECT_EQ(poly->e.poly.flags.is_island, cw);
        EXPECT_EQ(poly.cont[2].e.curve.flags.cw, cw);
        EXPECT_NEAR(point_dist(poly.cont[2].e.curve.ps, poly.cont[2].e.curve.pc), 100000, 400);
    }
    mat_cont_holder square = test::polygon("0,0 0,2000 2000,2000 2000,0");
    mat__cont_rec_t *const before = square;
    ASSERT_EQ(mat__poly_simplify_and_smoothen(&square, 300, 40, 10160000, 0), 0);
    EXPECT_EQ(square.cont, before);
}

// 15 chords of one circle between straight sides.
TEST(smoothen, chords_become_an_arc) {
    std::vector<mat__cont_rec_t> edges;
    const double r = 20000;
    for (int i = 0; i <= 15; ++i) {
        const double a = MAT_PI / 2 + 0.75 - 0.1 * i;
        const mat__point_t p = round_point({r * std::cos(a), r * std::sin(a)});
        edges.push_back(seg_rec(p, p));
    }
    edges.push_back(seg_rec({60000, -50000}, {}));
    edges.push_back(seg_rec({-60000, -50000}, {}));
    mat_cont_holder poly;
    ASSERT_EQ(mat_poly_from_edges(edges.data(), int32_t(edges.size()), &poly), 0);
    ASSERT_EQ(mat__poly_simplify_and_smoothen(&poly, 1000, 40, 10160000, 0), 0);
    EXPECT_EQ(test::faults_of(poly), "");
    EXPECT_LE(poly->e.poly.nedge, 6);
    int arcs = 0;
    for (const mat__cont_rec_t &edge : edges_of(poly.cont)) {
        if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
        ++arcs;
        EXPECT_NEAR(point_dist(edge.e.curve.pc, {0, 0}), 0, 300);
    }
    EXPECT_EQ(arcs, 1);
}

TEST(smoothen, open_chains) {
    const auto chain = [](std::initializer_list<mat__point_t> points) {
        auto *shapes = NEW_ARRAY(mat__shape_t, points.size() - 1);
        for (size_t i = 0; i + 1 < points.size(); ++i) {
            shapes[i].type = MAT_SHAPE_LINE;
            shapes[i].s.line = {{points.begin()[i], points.begin()[i + 1]}, {MAT_CAP_ROUND, 50}};
        }
        return shapes;
    };
    mat__shape_t *shapes = chain({{0, 0}, {1000, 0}, {2000, 0}, {3000, 0}, {3000, 9000}});
    int32_t n = 4;
    ASSERT_EQ(mat__poly_simplify_lines(&shapes, &n, 10), 0);
    ASSERT_EQ(n, 2);
    EXPECT_EQ(shapes[0].s.line.seg.pe, (mat__point_t{3000, 0}));
    EXPECT_EQ(shapes[1].s.line.seg.pe, (mat__point_t{3000, 9000}));
    EXPECT_EQ(shapes[1].s.line.w.r, 50u);
    FREE_ARRAY(shapes);

    shapes = chain({{0, 0}, {9000, 0}, {9000, 9000}});
    mat__shape_t *const before = shapes;
    n = 2;
    ASSERT_EQ(mat__poly_simplify_lines(&shapes, &n, 10), 0);
    EXPECT_EQ(shapes, before);
    EXPECT_EQ(n, 2);
    FREE_ARRAY(shapes);
}

// Whatever the outline, no vertex moves farther than the tolerance allows.
TEST(smoothen, keeps_to_the_outline) {
    std::mt19937 random(3);
    for (int round = 0; round < 200; ++round) {
        const int32_t n = 10 + random() % 80, tol = 20 + random() % 2000;
        std::vector<mat__cont_rec_t> edges;
        double r = 100000;
        for (int32_t i = 0; i < n; ++i) {
            r = std::clamp(r + double(random() % 20001) - 10000, 50000.0, 200000.0);
            if (random() % 3 == 0) r = 100000;
            const double a = -2 * MAT_PI * i / n;
            const mat__point_t p = round_point({r * std::cos(a), r * std::sin(a)});
            edges.push_back(seg_rec(p, p));
        }
        mat_cont_holder poly, smooth;
        ASSERT_EQ(mat_poly_from_edges(edges.data(), n, &poly), 0);
        ASSERT_EQ(mat__cont_dup_fn(poly, &smooth, "test", 0), 0);
        ASSERT_EQ(mat__poly_simplify_and_smoothen(&smooth, tol, 40, 10160000, 0), 0);
        EXPECT_EQ(test::faults_of(smooth), "");
        EXPECT_LE(farthest(poly, smooth), std::max(tol, 200) + 3) << test::text_of(poly) << "\ntol " << tol;
    }
}

TEST(smoothen, survives_failing_allocations) {
    mat_cont_holder poly;
    make_ring(40, 50000, {0, 0}, true, poly);
    poly.cont[5].e.seg.ps.x += 9000;
    poly.cont[4].e.seg.pe.x += 9000;
    test::expect_survives_failing_allocations(
        [&] {
            mat__cont_rec_t *copy = nullptr;
            int32_t status = mat__cont_dup_fn(poly, &copy, "test", 0);
            if (status == 0) status = mat__poly_simplify_and_smoothen(&copy, 800, 40, 10160000, 0);
            if (copy) mat__poly_free(copy);
            return status;
        },
        [&] { return test::text_of(poly); });
}
