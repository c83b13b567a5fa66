// The edge store, as the sweep engine, the fills and the decomposition use it; and the services built on it.
#define MAT_MODULE "tests"
#include "boolean/cop/cop_store.h"

#include <gtest/gtest.h>

#include <random>

#include "contour/sweep_services.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/print.h"

namespace {

int32_t add_arc(mat__cop_gcont_t &chain, mat__point_t ps, mat__point_t pe, mat__point_t pc, bool cw) {
    EXPECT_EQ(mat_cop_rec_edge(curve_rec(ps, pe, pc, cw), chain, false, MAT_COP_BV_OUTSIDE), 0);
    return chain.last;
}

std::vector<int32_t> listed(std::span<const int32_t> edges) {
    return {edges.begin(), edges.end()};
}

std::vector<mat__cont_rec_t> shuffled_edges(const mat__cont_rec_t *cont) {
    std::vector<mat__cont_rec_t> edges;
    std::copy_if(cont, cont + rec_count(cont), std::back_inserter(edges), is_edge_rec);
    std::shuffle(edges.begin(), edges.end(), std::mt19937(1));
    return edges;
}

}  // namespace

TEST(cop_store, the_index_follows_splits_and_reused_edges) {
    using ids = std::vector<int32_t>;
    for (const auto order : {mat_cop_search_order_t::BY_INDEX, mat_cop_search_order_t::ALONG_CHAIN}) {
        mat__cop_le_control_t store;
        mat__cop_gcont_t chain(store);
        mat_cop_gcont_create_index(chain, nullptr, order);
        const int32_t gone = mat_cop_gcont_append(chain, mat_cop_seg_edge({0, 5}, {9, 5}));
        const int32_t edge = mat_cop_gcont_append(chain, mat_cop_seg_edge({0, 0}, {1e6, 0}));
        mat_cop_le_remove(chain, gone);
        ASSERT_EQ(mat_cop_le_split(chain, edge, {5e5, 0}), 0);

        EXPECT_EQ(listed(mat_cop_all_edges(chain)), ids({edge, gone}));
        EXPECT_EQ(listed(mat_cop_edges_near(chain, {0, 0, 9, 9})), ids({edge}));
        EXPECT_EQ(listed(mat_cop_edges_near(chain, {9e5, 0, 9e5, 0})), ids({gone}));
        EXPECT_EQ(listed(mat_cop_edges_near(chain, {5e5, 0, 5e5, 0})),
                  order == mat_cop_search_order_t::BY_INDEX ? ids({gone, edge}) : ids({edge, gone}));
        mat_cop_gcont_reset(chain);
        EXPECT_EQ(store.num_free, 2);
        EXPECT_TRUE(mat_cop_edges_near(chain, {0, 0, 1e6, 9}).empty());
    }
}

// A zigzag of 1000 edges that an index with the usual cells would hold in two rows.
TEST(cop_store, a_row_index_finds_little_more_than_the_edges_at_a_height) {
    constexpr double X = 7e6, Y = -9e6, STEP = 90;
    mat__cop_le_control_t store;
    mat__cop_gcont_t chain(store);
    for (int32_t i = 0; i < 1000; ++i)
        mat_cop_gcont_append(
            chain, mat_cop_seg_edge({X + i % 2 * 4e5, Y + i * STEP}, {X + (i + 1) % 2 * 4e5, Y + (i + 1) * STEP}));
    mat_cop_gcont_create_row_index(chain, nullptr);
    for (int32_t i = 0; i < 1000; ++i)
        ASSERT_EQ(mat_cop_le_split(chain, i, {X + 2e5, Y + (i + 0.5) * STEP}), 0);

    for (double y = Y; y <= Y + 1000 * STEP; y += STEP / 4) {
        const auto found = listed(mat_cop_edges_near(chain, {X, y, X + 4e5, y}));
        EXPECT_LE(found.size(), 4u);
        for (int32_t id = 0; id < chain.num; ++id) {
            const bool is_at_height = chain[id].lim.y_min <= y && y <= chain[id].lim.y_max;
            EXPECT_TRUE(!is_at_height || std::ranges::count(found, id) == 1) << id << " at " << y;
        }
    }
}

TEST(cop_store, pieces_of_a_circle) {
    const struct {
        const char *name;
        double r, turn;  // the cut lies so many radians behind the start
        bool is_head_an_arc, is_tail_an_arc;
    } cases[] = {
        {"in the middle", 1e5, 2, true, true},
        {"half a unit behind the start", 1e5, 5e-6, false, true},
        {"half a unit before the end", 1e5, 2 * MAT_PI - 5e-6, true, false},
        {"a flat piece of 1.5 units", 150, 0.01, false, true},
        {"a bent piece of 8 units", 80, 0.1, true, true},
        {"a flat piece of 20 units", 1e6, 2e-5, true, true},
    };
    for (const auto &c : cases) {
        for (const double sense : {1.0, -1.0}) {
            SCOPED_TRACE(std::string(c.name) + (sense < 0 ? ", clockwise" : ""));
            mat__cop_le_control_t store;
            mat__cop_gcont_t chain(store);
            const mat__point_t start = {round_i32(c.r), 0};
            const int32_t circle = add_arc(chain, start, start, {0, 0}, sense < 0);
            ASSERT_EQ(mat_cop_le_split(chain, circle, {c.r * std::cos(c.turn), sense * c.r * std::sin(c.turn)}), 0);
            ASSERT_EQ(chain.num, 2);
            const mat__cop_ledge_t &head = chain[circle], &tail = chain[chain.last];
            EXPECT_EQ(head.is_arc(), c.is_head_an_arc);
            EXPECT_EQ(tail.is_arc(), c.is_tail_an_arc);
            EXPECT_TRUE(!head.is_arc() || same(head.cons.curve.sweep, sense * c.turn));
            EXPECT_TRUE(!tail.is_arc() || same(tail.cons.curve.sweep, sense * (2 * MAT_PI - c.turn)));
        }
    }
}

TEST(cop_store, the_ends_at_one_location_sort_clockwise) {
    mat__cop_le_control_t store;
    mat__cop_gcont_t chain(store);
    const auto add_seg = [&](mat__dpoint_t to) { return mat_cop_gcont_append(chain, mat_cop_seg_edge({0, 0}, to)); };
    const int32_t down = add_seg({0, -9}), right = add_seg({9, 0}), up = add_seg({0, 9}), left = add_seg({-9, 0});
    const int32_t down_bending_right = add_arc(chain, {0, 0}, {-50, -50}, {-50, 0}, true);
    const int32_t up_bending_left = add_arc(chain, {0, 0}, {-50, 50}, {-50, 0}, false);
    add_seg({0, 1e-7});
    mat_cop_points_t points;
    for (const int32_t id : mat_cop_all_edges(chain))
        ASSERT_EQ(mat_cop_cp_ce_add(chain[id], id, points), 0);
    mat_cop_cp_order(points);
    mat_cop_cp_link(points);

    std::vector<int32_t> order;
    for (int32_t np = 0; np < points.size(); ++np) {
        EXPECT_NE(points[mat_cop_ce_other_point(points, np)].is_start, points[np].is_start);
        if (points[np].is_start) order.push_back(points.edge_of(np).local_edge);
    }
    EXPECT_EQ(order, std::vector({down_bending_right, left, up_bending_left, up, right, down}));
}

TEST(cop_store, where_segments_are_split) {
    const struct {
        const char *name;
        mat__dseg_t a, b;
        std::vector<mat__point_t> points;
    } cases[] = {
        {"crossing", {{100, 100}, {200, 300}}, {{100, 300}, {200, 100}}, {{150, 200}}},
        {"an end on the other", {{0, 0}, {10, 0}}, {{4, 0}, {9, 7}}, {{4, 0}}},
        {"a common end", {{0, 0}, {10, 0}}, {{10, 0}, {9, 7}}, {}},
        {"identical", {{0, 0}, {10, 5}}, {{10, 5}, {0, 0}}, {}},
        {"parallel", {{0, 0}, {10, 5}}, {{0, 1}, {10, 6}}, {}},
        {"overlapping", {{0, 0}, {0, 10}}, {{0, 5}, {0, 20}}, {{0, 5}, {0, 10}}},
        {"one within the other", {{2, 18}, {6, 14}}, {{20, 0}, {0, 20}}, {{2, 18}, {6, 14}}},
        {"crossing at a tiny angle", {{0, 0}, {1e8, 1e8}}, {{0, 5}, {1e8, 1e8 - 5}}, {{50000000, 50000000}}},
    };
    mat_ip_holder holder;
    mat__ip_t *ip;
    ASSERT_EQ(holder.ready(1, &ip), 0);
    for (const auto &c : cases) {
        ASSERT_EQ(mat_cop_dseg_int(c.a, c.b, *ip, false), 0);
        EXPECT_EQ(std::vector(ip->pt, ip->pt + ip->num), c.points) << c.name;
    }
}

TEST(cop_store, loose_edges_become_their_contour) {
    for (const char *text : {
             "",
             "0,0 0,1000 1000,1000 1000,0 | 1000,1000 1000,2000 2000,2000 2000,1000",
             "0,0 100,900 900,1000 1000,0 | 300,300 600,300 600,600 300,600 | 400,400 400,500 500,500 500,400",
             "-1000,0>-500,0 0,0>-500,0 | 0,0>700,0 1400,0>700,0",
         }) {
        const mat_cont_holder cont = test::contour(text);
        std::vector<mat__cont_rec_t> edges = shuffled_edges(cont);
        const int32_t n = static_cast<int32_t>(edges.size());
        edges.reserve(1);
        mat_cont_holder traced;
        ASSERT_EQ(mat_cop_edges2cont(edges.data(), n, &traced), 0) << text;
        EXPECT_EQ(test::faults_of(traced), "");
        EXPECT_EQ(rec_count(traced), rec_count(cont)) << test::text_of(traced);
        EXPECT_NEAR(test::area_of(traced), test::area_of(cont), 1e-3) << test::text_of(traced);

        mat_cont_holder open;
        if (n > 0) {
            EXPECT_EQ(mat_cop_edges2cont(edges.data(), n - 1, &open), MAT_COP_ERR_ARGUMENT);
        }
    }
}

TEST(cop_store, tracing_survives_failing_allocations) {
    const auto edges = shuffled_edges(test::contour(test::square(0, 0, 900) + " | " + test::hole(300, 300, 200)));
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder traced;
        return mat_cop_edges2cont(edges.data(), static_cast<int32_t>(edges.size()), &traced);
    });
}

TEST(cop_store, position_of_an_edge) {
    // A square with a half disc on top and a round hole.
    const mat_cont_holder region = test::contour("0,0 0,1000>500,1000 1000,1000 1000,0 | 600,500<500,500");
    const struct {
        const char *name;
        mat__cont_rec_t edge;
        mat__cop_bv_t position;
    } cases[] = {
        {"leaving", seg_rec({100, 100}, {-100, 100}), MAT_COP_BV_INSIDE},
        {"entering, level with two vertices", seg_rec({-100, 1000}, {100, 100}), MAT_COP_BV_OUTSIDE},
        {"level with a vertex", seg_rec({300, 1000}, {0, 0}), MAT_COP_BV_INSIDE},
        {"level with the top of the hole", seg_rec({100, 600}, {0, 0}), MAT_COP_BV_INSIDE},
        {"level with the top of the arc", seg_rec({100, 1500}, {0, 0}), MAT_COP_BV_OUTSIDE},
        {"from the boundary into the hole", seg_rec({0, 500}, {500, 500}), MAT_COP_BV_OUTSIDE},
        {"along a side", seg_rec({0, 100}, {0, 900}), MAT_COP_BV_BOUNDARY},
        {"a chord", seg_rec({0, 1000}, {500, 1500}), MAT_COP_BV_INSIDE},
        {"an arc from corner to corner", curve_rec({0, 0}, {1000, 0}, {500, 0}, false), MAT_COP_BV_OUTSIDE},
    };
    for (const auto &c : cases) {
        int32_t position = -1;
        ASSERT_EQ(mat_cop_edge_position(&c.edge, region, &position), 0);
        EXPECT_EQ(position, c.position) << c.name;
    }
}
