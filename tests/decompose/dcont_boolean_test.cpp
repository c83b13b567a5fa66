// Double-precision contours combined, related and measured, with the integer functions as their judge.
#include <set>

#include "decompose/dconts.h"
#include "mat/int.h"
#include "mat/query.h"
#include "support/alloc_failure.h"
#include "support/invariants.h"
#include "support/picture.h"
#include "support/planes.h"
#include "support/regions.h"
#include "support/shapes.h"
#include "support/stop.h"

#include "decompose/dcont/toolbox/dcont_toolbox.h"

namespace {

constexpr mat__cop_op_t OPS[] = {MAT_COP_OP_UNION, MAT_COP_OP_INTERSECT, MAT_COP_OP_DIFF};

// A star, a rectangle or a disc within one index cell, so that the local searches reach everything.
mat_cont_holder random_region(std::mt19937 &random) {
    const auto between = [&](int32_t low, int32_t high) { return low + static_cast<int32_t>(random() % (high - low)); };
    const mat__point_t pc = {between(22000, 42000), between(22000, 42000)};
    const int32_t r = between(1000, 10000), height = between(1000, 20000);
    const mat__shape_t shapes[] = {test::rect(pc, 2 * r, height), test::circle(pc, 2 * r)};
    mat_cont_holder region;
    if (const uint32_t kind = random() % 4; kind < 2) {
        EXPECT_EQ(mat__cont_shape(&shapes[kind], &region), 0);
    } else {
        test::append(region, test::star(pc, r, between(5, 12), true, random));
    }
    return region;
}

int32_t contourize(mat_operands &operands, mat_cont_holder &result) {
    const mat__cop_setup_t exact = {};
    return mat_dcont_contourize(operands.data(), operands.size(), result, &exact);
}

void expect_like_integer_engine(mat_operands &operands, const mat__cont_rec_t *result) {
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.prec_a = setup.prec_b = 0;
    mat_cont_holder expected;
    ASSERT_EQ(mat__cop_do(operands.data(), operands.size(), &expected, &setup), 0);
    EXPECT_EQ(test::mismatch(result, expected, 3), "") << test::picture_of({expected, result});
    EXPECT_NEAR(test::area_of(result), test::area_of(expected), 200000);
}

void expect_all_operations(const mat__cont_rec_t *a, const mat__cont_rec_t *b) {
    for (const mat__cop_op_t op : OPS) {
        SCOPED_TRACE(test::text_of(a) + "  op " + std::to_string(op) + "  " + test::text_of(b));
        mat_operands operands;
        operands.add_borrowed(a);
        operands.add_borrowed(b, op);
        mat_cont_holder result;
        ASSERT_EQ(contourize(operands, result), 0);
        expect_like_integer_engine(operands, result);
    }
}

const std::string BIG = test::square(10000, 10000, 20000), DISC = "30000,20000>20000,20000";

const struct {
    const char *name;
    std::string a, b;
    int32_t relation, reverse_relation;
} PAIRS[] = {
    {"apart", BIG, test::square(40000, 10000, 5000), 4, 4},
    {"in a hole", BIG + " | " + test::hole(15000, 15000, 9000), test::square(16000, 16000, 5000), 4, 4},
    {"corners touch", BIG, test::square(30000, 30000, 5000), 5, 5},
    {"side shared", BIG, test::square(30000, 10000, 20000), 5, 5},
    {"side partly shared", BIG, test::square(30000, 15000, 20000), 5, 5},
    {"slanted side shared", "1000,1000 4000,9000 9000,3000", "4000,9000 12000,11000 9000,3000", 5, 5},
    {"discs touch", DISC, "40000,20000>35000,20000", 5, 5},
    {"halves of a disc", "10000,20000>20000,20000 30000,20000", "30000,20000>20000,20000 10000,20000", 5, 5},
    {"inside", BIG, test::square(15000, 15000, 5000), 7, 6},
    {"inside on a side", BIG, test::square(10000, 15000, 5000), 9, 8},
    {"inscribed disc", BIG, DISC, 9, 8},
    {"inscribed diamond", BIG, "10000,20000 20000,30000 30000,20000 20000,10000", 9, 8},
    {"half of a disc", DISC, "10000,20000>20000,20000 30000,20000", 9, 8},
    {"equal", BIG, BIG, 10, 10},
    {"equal discs", DISC, DISC, 10, 10},
    {"equal discs from other starts", DISC, "20000,30000>20000,20000", 10, 10},
    {"crossing", BIG, test::square(20000, 20000, 20000), 11, 11},
    {"crossing at vertices", BIG, "30000,10000 20000,20000 30000,30000 40000,20000", 11, 11},
};

TEST(dcont_boolean, touching_and_equal_operands) {
    for (const auto &c : PAIRS) {
        SCOPED_TRACE(c.name);
        expect_all_operations(test::contour(c.a), test::contour(c.b));
        expect_all_operations(test::contour(c.b), test::contour(c.a));
    }
}

TEST(dcont_boolean, two_random_operands) {
    std::mt19937 random(1);
    for (int32_t round = 0; round < 150; ++round) {
        const mat_cont_holder a = random_region(random), b = random_region(random);
        expect_all_operations(a, b);
    }
}

TEST(dcont_boolean, longer_lists_may_fail_but_are_never_wrong) {
    std::mt19937 random(2);
    int32_t failures = 0;
    for (int32_t round = 0; round < 100; ++round) {
        mat_operands operands;
        operands.add(test::line({20000, 25000}, {20000 + 200 * round, 25000 + 130 * round}, 4000));
        for (int32_t i = 0; i < 6; ++i)
            operands.add_owned(random_region(random), random() % 3 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
        mat_cont_holder result;
        if (contourize(operands, result) == 0) {
            expect_like_integer_engine(operands, result);
        } else {
            ++failures;
        }
    }
    EXPECT_LE(failures, 10);
}

TEST(dcont_boolean, handles_are_combined_into_a_copy) {
    const test::loaded big(BIG), reversed(test::hole(20000, 20000, 20000));
    mat_dcont_holder rest, empty, sum, none;
    mat_cont_holder cont;
    ASSERT_EQ(mat_dcont_boolean_dup(big.dcd, reversed.dcd, MAT_COP_OP_DIFF, rest.dcd), 0);
    ASSERT_EQ(mat_dcont_get_cont(rest.dcd, cont), 0);
    EXPECT_EQ(test::text_of(cont), "10000,10000 10000,30000 20000,30000 20000,20000 30000,20000 30000,10000");

    ASSERT_EQ(mat_dcont_create(empty.dcd), 0);
    ASSERT_EQ(mat_dcont_boolean_dup(empty.dcd, big.dcd, MAT_COP_OP_UNION, sum.dcd), 0);
    ASSERT_EQ(mat_dcont_get_cont(sum.dcd, cont), 0);
    EXPECT_EQ(test::text_of(cont), BIG);
    EXPECT_TRUE(mat_dcont_boolean_dup(empty.dcd, big.dcd, MAT_COP_OP_INTERSECT, none.dcd) == 0 && none.dcd == 0);
    EXPECT_EQ(mat_dcont_boolean_dup(big.dcd, sum.dcd, 4, none.dcd), MAT_DCONT_ERR_ARGUMENT);
    const mat__cop_shape_t operand = {};
    EXPECT_EQ(mat_dcont_contourize(&operand, 0, cont, nullptr), MAT_DCONT_ERR_ARGUMENT);
}

TEST(dcont_boolean, can_be_stopped) {
    mat_operands operands;
    operands.add(test::circle({0, 0}, 5000));
    mat_cont_holder result;
    EXPECT_EQ(test::asked_to_stop([&] { return contourize(operands, result); }), MAT_DCONT_ERR_STOPPED);
    EXPECT_EQ(result.cont, nullptr);
}

TEST(dcont_relation, a_crossing_at_a_vertex_is_listed_on_both_edges) {
    const test::loaded square(BIG), wedge("30000,30000 20000,40000 40000,40000");
    mat_dcont_int_points points;
    ASSERT_EQ(mat_dcont_get_intersections(square.dcd, wedge.dcd, points), 0);
    std::set<int32_t> edges[2];
    for (const mat__dcont_int_point_t &p : points) {
        EXPECT_TRUE(p.pt.x == 30000 && p.pt.y == 30000);
        edges[0].insert(p.edge[0]);
        edges[1].insert(p.edge[1]);
    }
    EXPECT_TRUE(edges[0] == std::set({1, 2}) && edges[1] == std::set({0, 2}));

    const test::loaded crossing(test::square(20000, 20000, 20000));
    for (const bool first_only : {false, true}) {
        mat_ip_holder set;
        mat__ip_t *ip = nullptr;
        ASSERT_EQ(set.ready(1, &ip), 0);
        ASSERT_EQ(mat_dcont_intersect_handles(square.dcd, crossing.dcd, *ip, first_only), 0);
        EXPECT_EQ(ip->num, first_only ? 1 : 2);
    }
}

TEST(dcont_relation, each_code_in_both_orders) {
    for (const auto &c : PAIRS) {
        const test::loaded a(c.a), b(c.b);
        mat_dcont_distance_t distance;
        mat__dcont_relation_t relation;
        EXPECT_EQ(mat_dcont_relation_distance(a.dcd, b.dcd, distance, relation), 0) << c.name;
        EXPECT_EQ(relation, c.relation) << c.name;
        EXPECT_EQ(mat_dcont_relation_distance(b.dcd, a.dcd, distance, relation), 0) << c.name;
        EXPECT_EQ(relation, c.reverse_relation) << c.name;
        EXPECT_NEAR(point_dist(distance.points[0], distance.points[1]), distance.dist, 1) << c.name;
    }
}

TEST(dcont_relation, shapes) {
    const struct {
        mat__shape_t shape;
        int32_t relation;
    } cases[] = {
        {test::point({20000, 20000}), 1},
        {test::point({30001, 20000}), 2},
        {test::point({30000, 20000}), 3},
        {test::seg({20000, 20000}, {30000, 20000}), 8},
        {test::seg({30000, 20000}, {40000, 20000}), 5},
        {test::seg({20000, 20000}, {40000, 20000}), 11},
        {test::seg({30000, 15000}, {30000, 25000}), 11},
        {test::seg({10000, 15000}, {30000, 25000}), 8},
        {test::curve({32000, 15000}, {32000, 25000}, {32000, 20000}, true), 11},
        {test::curve({32000, 15000}, {32000, 25000}, {32000, 20000}, false), 4},
        {test::line({31000, 20000}, {40000, 25000}, 999), 4},
        {test::line({31000, 20000}, {40000, 25000}, 1000), 5},
        {test::line({31000, 20000}, {40000, 25000}, 1001), 11},
        {test::line({31000, 20000}, {40000, 25000}, 999, MAT_CAP_SQUARE), 11},
        {test::arc({15000, 20000}, {25000, 20000}, {20000, 20000}, true, 1000), 6},
        {test::circle({25000, 20000}, 5000), 8},
        {test::circle({30000, 20000}, 1), 11},
        {test::square({20000, 20000}, 10000), 10},
        {test::rect({5000, 5000}, 30000, 30000), 7},
    };
    const test::loaded big(BIG);
    mat__dcont_relation_t relation;
    for (const auto &c : cases) {
        EXPECT_EQ(mat_dcont_get_shape_relation(c.shape, big.dcd, relation), 0);
        EXPECT_EQ(relation, c.relation) << "case " << &c - cases;
    }
    EXPECT_EQ(mat_dcont_get_shape_relation(test::circle({0, 0}, 0), big.dcd, relation), MAT_DCONT_ERR_ARGUMENT);
}

TEST(dcont_relation, near_tests_and_their_reach) {
    const test::loaded big(BIG);
    int32_t dist = 0;
    bool is_near = false;
    for (const auto &[max_dist, expected] : {std::pair{0, MAT_FAR}, {9, 10}, {10, 10}}) {
        ASSERT_EQ(mat_dcont_shape_near_distance(big.dcd, test::point({30010, 20000}), max_dist, dist, is_near), 0);
        EXPECT_EQ(dist, expected);
        EXPECT_EQ(is_near, max_dist == 10);
    }

    mat__dist_t record;
    ASSERT_EQ(mat_dcont_shape_dist(big.dcd, test::seg({20000, 20000}, {27000, 21000}), 0, record, is_near), 0);
    EXPECT_TRUE(record.dist == -3000 && record.inclusion == MAT_DIST_INC_1_IN_2 && record.pe.x == 30000);
    ASSERT_EQ(mat_dcont_shape_dist(big.dcd, test::circle({25000, 20000}, 5000), 0, record, is_near), 0);
    EXPECT_TRUE(record.dist == 0 && record.intersect && record.inclusion == MAT_DIST_INC_1_IN_2);

    double measured = 0;
    EXPECT_TRUE(mat_dcont_point_distance(big.dcd, {70000, 20000}, measured) == 0 && measured == MAT_FAR);
    EXPECT_TRUE(mat_dcont_point_distance_max(big.dcd, {70000, 20000}, 5000, measured) == 0 && measured == 40000);
    EXPECT_EQ(mat_dcont_point_distance_max(big.dcd, {70000, 20000}, -0.5, measured), MAT_DCONT_ERR_ARGUMENT);
}

TEST(dcont_relation, random_points_and_regions_agree_with_the_integer_functions) {
    std::mt19937 random(3);
    for (int32_t round = 0; round < 500; ++round) {
        const mat_cont_holder a = random_region(random), b = random_region(random);
        SCOPED_TRACE(test::text_of(a) + "  and  " + test::text_of(b));
        const mat__shape_t shape_a = cont_shape(a), shape_b = cont_shape(b);
        mat__dist_t found, expected;
        bool is_near = false;
        ASSERT_EQ(mat_dcont_cont_relation(shape_a, shape_b, found, DIST_MODE_FULL, is_near), 0);
        ASSERT_EQ(mat__dist(&shape_a, &shape_b, &expected, DIST_MODE_FULL), 0);
        EXPECT_TRUE(is_near);
        EXPECT_EQ(found.intersect, expected.intersect);
        EXPECT_EQ(found.inclusion, expected.inclusion);
        EXPECT_NEAR(found.dist, expected.dist, 2);

        const test::loaded dcont(a);
        each_poly(b.cont, [&](const mat__cont_rec_t *poly, int32_t) {
            for (const mat__cont_rec_t &edge : edges_of(poly)) {
                const mat__point_t &p = edge.e.seg.ps;
                double clearance = 0;
                int32_t inside = 0;
                mat__dcont_point_rel_t where;
                ASSERT_EQ(mat_dcont_point_distance(dcont.dcd, to_dpoint(p), clearance), 0);
                ASSERT_EQ(mat_dcont_get_point_relation(dcont.dcd, to_dpoint(p), where), 0);
                ASSERT_EQ(mat__query_point_in_cont(a, &p, &inside), 0);
                EXPECT_TRUE(clearance <= 2 || where == (inside ? DCONT_REL_INSIDE : DCONT_REL_OUTSIDE));
            }
        });
    }
}

TEST(dcont_levels, each_island_comes_before_its_holes) {
    const std::string outer = "9000,0>0,0", gap = "7000,0<0,0", inner = "5000,0>0,0", eye = "3000,0<0,0";
    const std::string beside = test::square(20000, 0, 8000), touching = "20000,4000 23000,2000 23000,6000";
    const std::string BAR = " | ";
    const test::loaded target(eye + BAR + touching + BAR + inner + BAR + beside + BAR + gap + BAR + outer);
    mat_cont_holder cont;
    ASSERT_EQ(mat_dcont_get_cont_levels(target.dcd, cont), 0);
    EXPECT_EQ(test::text_of(cont), outer + BAR + gap + BAR + beside + BAR + touching + BAR + inner + BAR + eye);

    const test::loaded crossing(BIG + BAR + test::square(20000, 20000, 15000));
    EXPECT_EQ(mat_dcont_get_cont_levels(crossing.dcd, cont), MAT_DCONT_ERR_ARGUMENT);
}

TEST(dcont_boolean, survives_failing_allocations) {
    const mat_cont_holder frame = test::contour(BIG + " | " + test::hole(15000, 15000, 9000));
    const test::loaded loaded_frame(frame);
    mat_operands operands;
    operands.add_borrowed(frame);
    operands.add(test::line({5000, 5000}, {20000, 21000}, 2000), MAT_COP_OP_DIFF);
    mat_cont_holder expected;
    ASSERT_EQ(contourize(operands, expected), 0);

    // The cell table can do without some of its memory.
    test::expect_recovers_from_failing_allocations([&] {
        mat_cont_holder cont;
        TRY(contourize(operands, cont));
        EXPECT_EQ(std::memcmp(cont.cont + 2, expected.cont + 2, (rec_count(expected) - 2) * sizeof(mat__cont_rec_t)),
                  0);
        return 0;
    });
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder cont;
        mat_dcont_holder copy;
        mat__dist_t record;
        bool is_near = false;
        TRY(mat_dcont_dup(loaded_frame.dcd, copy.dcd));
        TRY(mat_dcont_get_cont_levels(copy.dcd, cont));
        TRY(mat_dcont_shape_dist(copy.dcd, test::circle({40000, 20000}, 2000), 9000, record, is_near));
        return mat_dcont_cont_relation(cont_shape(frame), test::square({11000, 20000}, 1000), record, DIST_MODE_FULL,
                                       is_near);
    });
}

}  // namespace
