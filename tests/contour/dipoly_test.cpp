// Where polygons cross themselves.
#include "contour/dipoly.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "contour/poly/poly_internal.h"
#include "kernel/base/records.h"
#include "kernel/int/int.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/contours.h"
#include "support/print.h"

namespace {

std::vector<mat__point_t> crossings_of(mat__cont_rec_t *poly, uint8_t first_only = 0) {
    mat__point_t *points = nullptr;
    int32_t n = -1;
    EXPECT_EQ(mat__poly_si(poly, first_only, &points, &n), 0);
    std::vector<mat__point_t> found(points, points + n);
    FREE_ARRAY(points);
    return found;
}

using points_t = std::vector<mat__point_t>;

}  // namespace

TEST(dipoly, crossings) {
    const struct {
        const char *name, *poly;
        points_t points;
    } cases[] = {
        {"a square", "0,0 0,900 900,900 900,0", {}},
        {"an eight", "0,0 900,900 900,0 0,900", {{450, 450}}},
        {"an eight whose sides cross at a slight angle",
         "0,0 10000000,10000000 20000000,5000000 9000000,8999998 1000000,1000002 -5000000,5000000",
         {{5000000, 5000000}}},
        {"a lens of two arcs", "0,0>300,-400 600,0>300,400", {}},
        {"a vertex twice", "0,0 0,90000 90000,90000 90000,90000 90000,0", {}},
        {"a vertex in three parts", "0,0 0,90000 90000,90000 90004,90002 90006,89998 90000,0", {}},
        {"a closing vertex in two parts", "0,3 0,90000 90000,90000 90000,0 2,0", {}},
        {"a bow crossed by its arc", "0,0>500,0 1000,0 1000,300 0,300", {{900, 300}, {100, 300}}},
    };
    for (const auto &c : cases) {
        mat_cont_holder poly = test::polygon(c.poly);
        EXPECT_EQ(crossings_of(poly), c.points) << c.name;
    }
    // A pentagram turns to one side throughout, but goes round twice.
    mat_cont_holder pentagram = test::polygon("0,1000 588,-809 -951,309 951,309 -588,-809");
    EXPECT_EQ(crossings_of(pentagram).size(), 5u);

    // Two crossings, of which the first is enough.
    mat_cont_holder poly = test::polygon("0,0 900,900 1800,0 1800,900 900,0 0,900");
    EXPECT_EQ(crossings_of(poly).size(), 2u);
    EXPECT_EQ(crossings_of(poly, 1).size(), 1u);
    int32_t n = 0;
    EXPECT_EQ(mat__poly_si(poly, 0, nullptr, &n), 0);
    EXPECT_EQ(n, 2);
}

// The index finds what a search over all pairs finds, in the same order, whatever the polygon's size.
TEST(dipoly, finds_what_all_pairs_give) {
    std::mt19937 random(5);
    for (int round = 0; round < 300; ++round) {
        const int32_t size = 1 << (5 + round % 25);
        std::uniform_int_distribution<int32_t> at(-size, size), count(3, 60), kind(0, 3);
        std::vector<mat__cont_rec_t> edges(count(random));
        for (auto &edge : edges)
            edge = seg_rec({at(random), at(random)}, {});
        for (size_t i = 0; i < edges.size(); ++i) {
            if (kind(random)) continue;
            const mat__point_t a = edges[i].e.seg.ps, b = edges[(i + 1) % edges.size()].e.seg.ps;
            edges[i] = curve_rec(a, a, {mid_i32(a.x, b.x) + (b.y - a.y) / 4, mid_i32(a.y, b.y) - (b.x - a.x) / 4},
                                 random() & 1);
        }
        mat_cont_holder poly;
        ASSERT_EQ(mat_poly_from_edges(edges.data(), int32_t(edges.size()), &poly), 0);

        mat__dipoly_t dpoly = {};
        ASSERT_EQ(mat_dipoly_build(dpoly, poly), 0);
        mat__ip_t met = {};
        mat__int_construct(&met, 10);
        // Neighbours meet in the vertex between them, which may be edges shorter than 10 units in all.
        const auto follows = [&](int32_t from, int32_t to) {
            int64_t gap = 0;
            for (int32_t k = (from + 1) % dpoly.nedge; k != to; k = (k + 1) % dpoly.nedge)
                gap += dpoly.edge[k].len;
            return gap < 10;
        };
        points_t expected;
        for (int32_t i = 0; i < dpoly.nedge; ++i) {
            for (int32_t j = i + 1; j < dpoly.nedge; ++j) {
                ASSERT_EQ(mat_dipoly_int_edges(dpoly.edge[i], dpoly.edge[j], met), 0);
                for (int32_t k = 0; k < met.num; ++k) {
                    const bool is_vertex = (follows(i, j) && mat_dipoly_is_end(dpoly.edge[i], met.dpt[k])) ||
                                           (follows(j, i) && mat_dipoly_is_end(dpoly.edge[j], met.dpt[k]));
                    if (!is_vertex) expected.push_back(met.pt[k]);
                }
            }
        }
        mat__int_destruct(&met);
        mat_dipoly_free(dpoly);
        ASSERT_EQ(crossings_of(poly), expected) << test::text_of(poly);
    }
}

// Turning a layer rounds its vertices, so that short edges get other directions.
TEST(dipoly, a_turned_layer_does_not_cross_itself) {
    for (const std::string &name : test::layers({"kit-bottom", "hub-bottom"})) {
        const mat_cont_holder copper = test::copper_of(name);
        for (const double angle : {0.37, 0.74, 1.11}) {
            const mat_cont_holder turned = test::copy_of(copper);
            const mat__point_t centre = {0, 0};
            ASSERT_EQ(mat__cont_rotate_fi(turned, &centre, angle), 0);
            each_poly(turned.cont, [&](mat__cont_rec_t *poly, int32_t) {
                EXPECT_EQ(crossings_of(poly), points_t{}) << name << " turned by " << angle;
            });
        }
    }
}

TEST(dipoly, survives_failing_allocations) {
    mat_cont_holder poly =
        test::polygon("0,0 900,900 1800,0 1800,900 900,0 0,900 -10,800 -20,700 -30,600 -40,500 -50,400 -60,9");
    test::expect_survives_failing_allocations([&] {
        mat__point_t *points = nullptr;
        int32_t n;
        const int32_t status = mat__poly_si(poly, 0, &points, &n);
        if (status == 0) FREE_ARRAY(points);
        return status;
    });
}
