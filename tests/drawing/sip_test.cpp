// Finding and repairing self-intersections.
#include <gtest/gtest.h>

#include "drawing/plines.h"
#include "drawing/signed_distance.h"
#include "mat/mat.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/outlines.h"
#include "support/planes.h"
#include "support/regions.h"

namespace {

const std::string EIGHT = "0,0 0,400000 600000,100000 600000,300000";
const std::string SPIKED = "0,0 0,9000 4000,9000 4000,20000 4000,9000 9000,9000 9000,0";

int32_t polygons_in(const mat__cont_rec_t *cont) {
    int32_t count = -1;
    mat__cont_count_poly(cont, &count);
    return count;
}

bool crosses(mat__cont_rec_t *cont) {
    uint8_t found = 9;
    EXPECT_EQ(mat__sip_find_self_inter(cont, &found), 0);
    return found;
}

double perimeter_of(const mat__cont_rec_t *cont) {
    double sum = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            sum += test::true_edge(edge).length();
    });
    return sum;
}

TEST(sip, ListsCrossings) {
    const mat_cont_holder cont = test::contour(EIGHT + " | 0,900000 0,1300000 600000,1000000 600000,1200000");
    for (const uint8_t first_only : {0, 1}) {
        mat__cont_violation_list_t list;
        ASSERT_EQ(mat__sip_validate(cont, first_only, &list), 0);
        ASSERT_EQ(list.count, first_only ? 1 : 2);
        EXPECT_EQ(list.marks[0].kind, 1u);
        EXPECT_TRUE(same_point(list.marks[0].mark.s.point, {400000, 200000}));
        FREE_ARRAY(list.marks);
    }
    EXPECT_FALSE(crosses(test::contour(test::square(5, 5, 900))));
}

TEST(sip, CancelsWhatIsTravelledBothWays) {
    const struct {
        const char *name, *edges, *rest;
    } cases[] = {
        {"there and back", "0,0 90,30 0,0", ""},
        {"half way back", "0,0 90,30 30,10", "0,0 30,10;"},
        {"back beyond the start", "30,10 90,30 0,0", "30,10 0,0;"},
        {"each starts in the other", "10,0 0,0 | 5,0 15,0", "10,0 15,0;5,0 0,0;"},
        {"each ends in the other", "0,0 10,0 | 15,0 5,0", "0,0 5,0;15,0 10,0;"},
        {"one within the other", "0,0 20,0 | 15,0 5,0", "15,0 20,0;0,0 5,0;"},
        {"the same way", "0,0 10,0 | 5,0 15,0", "0,0 10,0;5,0 15,0;"},
        {"neighbours", "0,0 10,0 20,0", "0,0 10,0;10,0 20,0;"},
    };
    for (const auto &c : cases) {
        std::vector<mat__cont_rec_t> edges;
        for (const auto &path : test::paths_of(c.edges))
            edges.insert(edges.end(), path.begin(), path.end());
        mat_cont_holder cont;
        uint8_t found, fixed;
        ASSERT_EQ(mat__sip_edges2cont_and_fix(edges.data(), 2, 0, 0, &cont, &found, &fixed), 0);
        std::ostringstream rest;
        for (const mat__cont_rec_t &edge : edges) {
            const auto [ps, pe] = edge.e.seg;
            if (!same_point(ps, pe)) rest << ps.x << ',' << ps.y << ' ' << pe.x << ',' << pe.y << ';';
        }
        EXPECT_EQ(rest.str(), c.rest) << c.name;
    }
}

TEST(sip, MovesAVertexToACrossingBesideIt) {
    // The segment leaves the arc's end at a shallow angle and crosses the arc again 200 units further back.
    std::vector<mat__cont_rec_t> edges =
        test::paths_of("-600000,800000>0,0 0,1000000 -2000000,999800 -600000,800000")[0];
    mat_cont_holder cont;
    uint8_t found, fixed;
    ASSERT_EQ(mat__sip_edges2cont_and_fix(edges.data(), 3, 0, 1, &cont, &found, &fixed), 0);
    EXPECT_TRUE(found && fixed);
    EXPECT_NEAR(edges[0].e.curve.pe.x, -200, 2);
    EXPECT_TRUE(same_point(edges[0].e.curve.pe, edges[1].e.seg.ps));
}

// A copy with spikes in all directions at some vertices. Every other spike comes back in two pieces.
mat_cont_holder with_spikes(const mat__cont_rec_t *cont, int32_t every, int32_t reach) {
    std::mt19937 random(1);
    auto offset = [&] { return static_cast<int32_t>(random() % static_cast<uint32_t>(reach)) - reach / 2; };
    mat_cont_holder spiked;
    int32_t vertices = 0, spikes = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        test::edges_t edges;
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if (vertices++ % every == 0) {
                const mat__point_t foot = edge.e.seg.ps, half = {foot.x + offset(), foot.y + offset()};
                const mat__point_t tip = {2 * half.x - foot.x, 2 * half.y - foot.y};
                edges.push_back(seg_rec(foot, tip));
                if (spikes++ % 2) edges.push_back(seg_rec(tip, half));
                edges.push_back(seg_rec(edges.back().e.seg.pe, foot));
            }
            edges.push_back(edge);
        }
        test::append(spiked, edges);
    });
    return spiked;
}

void expect_spikes_removed(const mat__cont_rec_t *sound, int32_t every, int32_t reach) {
    mat_cont_holder cont = with_spikes(sound, every, reach);
    uint8_t found, fixed;
    ASSERT_EQ(mat__sip_fix(&cont, &found, &fixed), 0);
    ASSERT_TRUE(found && fixed);
    EXPECT_EQ(test::faults_of(cont), "");
    EXPECT_EQ(test::mismatch(cont, sound, 2000), "");
    // A spike has no area, so only the length of the boundary shows that it is gone.
    EXPECT_LT(perimeter_of(cont), perimeter_of(sound) + 2000);
}

TEST(sip, RemovesSpikesFromOutlinesAndCopper) {
    for (const std::string &name : test::real_layers({"hub-outline", "card-outline", "kit-outline"})) {
        SCOPED_TRACE(name);
        expect_spikes_removed(test::outline_of(name), 1, 100 * test::MIL);
    }
    for (const std::string &name : test::layers({"hub-top", "card-bottom", "cpu-top"})) {
        SCOPED_TRACE(name);
        expect_spikes_removed(test::copper_of(name), 7, 20 * test::MIL);
    }
}

// The holes of a pour are drawn as part of its outline, to which they are tied by cut lines of no width.
TEST(sip, RemovesCutLinesFromPours) {
    const auto expect_holes_set_free = [](const mat__cont_rec_t *drawn) {
        mat_cont_holder pour;
        ASSERT_EQ(mat__cont_dup_fn(drawn, &pour, MAT_MODULE, __LINE__), 0);
        ASSERT_EQ(mat__sip_fix(&pour, nullptr, nullptr), 0);
        EXPECT_GT(polygons_in(pour), 1);
        EXPECT_EQ(test::mismatch(pour, drawn, 2000), "");
    };
    expect_holes_set_free(test::polygon("0,0 0,30000 30000,30000 60000,30000 60000,60000 30000,60000 30000,30000 "
                                        "0,30000 0,90000 90000,90000 90000,0"));
    constexpr int32_t MIN_POUR_RECORDS = 1000;  // Smaller regions of these layers may have no holes.
    for (const std::string &name : test::real_layers({"hub-bottom", "card-bottom", "kit-bottom"})) {
        SCOPED_TRACE(name);
        for (const mat__cop_shape_t &operand : test::shapes_of(name)) {
            if (operand.shape.type == MAT_SHAPE_CONT && rec_count(operand.shape.s.cont) >= MIN_POUR_RECORDS)
                expect_holes_set_free(operand.shape.s.cont);
        }
    }
}

TEST(sip, ReplacesOnlyAFaultyContour) {
    mat_cont_holder cont = test::polygon(SPIKED);
    uint8_t found, fixed, doubled;
    ASSERT_EQ(mat__sip_find_parallel(cont, 0, &doubled), 0);
    EXPECT_TRUE(doubled);
    ASSERT_EQ(mat__sip_fix(&cont, &found, &fixed), 0);
    EXPECT_TRUE(found && fixed);
    EXPECT_EQ(test::faults_of(cont), "");
    EXPECT_EQ(box_of(cont).y_max, 9000);
    ASSERT_EQ(mat__sip_find_parallel(cont, 0, &doubled), 0);
    EXPECT_FALSE(doubled);

    const mat__cont_rec_t *sound = cont;
    ASSERT_EQ(mat__sip_fix(&cont, &found, &fixed), 0);
    EXPECT_FALSE(found || fixed);
    EXPECT_EQ(cont.cont, sound);
}

TEST(sip, SuiteStopsAtTheFirstRepairThatWorks) {
    for (const auto &[text, wanted] : {std::pair{SPIKED, 0}, {test::square(0, 0, 90000), 1}}) {
        mat_cont_holder cont = test::contour(text);
        int32_t steps = -1;
        ASSERT_EQ(mat__sip_fix_suit(&cont, nullptr, nullptr, &steps), 0);
        EXPECT_EQ(steps, wanted);
    }
}

TEST(sip, ShrinkingKeepsAContourThatWouldVanish) {
    for (const auto repair : {mat__sip_fix_by_enlarge, mat__sip_fix_by_enlarge2}) {
        for (const int32_t side : {900, 90000}) {
            mat_cont_holder cont = test::contour(test::square(0, 0, side));
            uint8_t ok = 9;
            ASSERT_EQ(repair(&cont, 1000, &ok), 0);
            EXPECT_EQ(ok, side > 900);
            EXPECT_NEAR(test::area_of(cont) / side / side, 1, 0.001);
        }
    }
}

TEST(sip, FigureOfEight) {
    mat_cont_holder eight = test::contour(EIGHT), loops;
    ASSERT_EQ(mat__sip_clean_self_inter(eight, 100, &loops), 0);
    EXPECT_EQ(polygons_in(loops), 2);
    EXPECT_NEAR(test::area_of(loops), 1e11, 1e7);

    uint8_t remains = 9;
    ASSERT_EQ(mat__util_sip_fix(&eight, &remains), 0);
    EXPECT_EQ(remains, crosses(eight));

    eight = test::contour(EIGHT);
    uint32_t mask = 0;
    ASSERT_EQ(mat__sip_check(&eight, &mask), 0);
    EXPECT_EQ(mask, uint32_t{MAT_SIP_FIXED_CROSSING});
    EXPECT_NEAR(test::area_of(eight), 1e11, 1e9);
}

TEST(sip, NestingAndRebuilding) {
    mat_cont_holder nested = test::contour(test::square(0, 0, 9000) + " | " + test::square(1000, 1000, 2000));
    uint32_t mask = 0;
    ASSERT_EQ(mat__sip_check(&nested, &mask), 0);
    EXPECT_EQ(mask, uint32_t{MAT_SIP_FIXED_NESTING});

    const mat_cont_holder notched = test::contour(test::square(0, 0, 9000) + " | " + test::hole(8000, 1000, 2000));
    mat_cont_holder rebuilt(notched.cont);
    EXPECT_EQ(mat__util_rebuild_cont(&rebuilt), 0);
    EXPECT_EQ(test::area_of(rebuilt), 81e6 - 2e6);
}

TEST(sip, FailingAllocations) {
    const mat_cont_holder eight = test::contour(EIGHT), spiked = test::contour(SPIKED);
    uint8_t flag;
    test::expect_survives_failing_allocations([&] { return mat__sip_find_self_inter(eight, &flag); });
    test::expect_survives_failing_allocations([&] { return mat__sip_find_parallel(spiked, 0, &flag); });
    test::expect_recovers_from_failing_allocations([&] {
        mat_cont_holder loops;
        TRY(mat__sip_clean_self_inter(eight, 100, &loops));
        EXPECT_EQ(polygons_in(loops), 2);
        return 0;
    });
}

// Whichever allocation fails, a repair either leaves the contour as it was or gives its usual region.
TEST(sip, FailingAllocationsInRepairs) {
    const std::string small_eight = "0,0 0,40000 60000,10000 60000,30000";
    const struct {
        const char *name;
        std::string faulty;
        int32_t (*repair)(mat__cont_rec_t **);
    } cases[] = {
        {"edges", SPIKED, [](auto cont_p) { return mat__sip_fix(cont_p, nullptr, nullptr); }},
        {"edges with arcs", "-600000,800000>0,0 0,1000000 -2000000,999800",
         [](auto cont_p) { return mat__sip_fix_simple(cont_p, nullptr, nullptr); }},
        {"raster", small_eight,
         [](auto cont_p) {
             uint8_t remains;
             return mat__sip_fix_tol(cont_p, 500, &remains);
         }},
        {"check", small_eight,
         [](auto cont_p) {
             uint32_t mask;
             return mat__sip_check(cont_p, &mask);
         }},
        {"nesting", test::square(0, 0, 9000) + " | " + test::square(1000, 1000, 5000),
         [](auto cont_p) {
             uint32_t mask;
             return mat__sip_check(cont_p, &mask);
         }},
        {"pen", SPIKED, [](auto cont_p) { return mat__sip_fix_by_enlarge2(cont_p, 200, nullptr); }},
        {"suite", small_eight, [](auto cont_p) { return mat__sip_fix_suit(cont_p, nullptr, nullptr, nullptr); }},
        {"find and repair", small_eight, [](auto cont_p) { return mat__util_sip_fix(cont_p, nullptr); }},
        {"find and repair a spike", SPIKED, [](auto cont_p) { return mat__util_sip_fix(cont_p, nullptr); }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const mat_cont_holder faulty = test::contour(c.faulty);
        mat_cont_holder usual = test::contour(c.faulty);
        ASSERT_EQ(c.repair(&usual), 0);
        ASSERT_NE(test::text_of(usual), test::text_of(faulty));
        test::expect_recovers_from_failing_allocations([&] {
            mat_cont_holder cont;
            TRY(mat__cont_dup_fn(faulty, &cont, MAT_MODULE, __LINE__));
            const int32_t status = c.repair(&cont);
            const bool is_unchanged =
                rec_count(cont) == rec_count(faulty) && test::area_of(cont) == test::area_of(faulty);
            const bool is_usual = std::fabs(test::area_of(cont) / test::area_of(usual) - 1) < 0.05;
            EXPECT_TRUE(is_unchanged || (status == 0 && is_usual)) << status;
            return status;
        });
    }
}

}  // namespace
