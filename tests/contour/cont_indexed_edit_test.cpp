// Edits of indexed planes: order, index, limits and areas hold through each of them.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include <random>

#include "contour/cont/cont_order.h"
#include "mat/cop.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/planes.h"
#include "support/shapes.h"

namespace {

using test::circle, test::rect;

using test::area_of;
using test::faults_of;
using test::text_of;

constexpr int32_t STEP = 100000, RADIUS = 20000;

// Round holes in rows at multiples of STEP, from record 8 on; the island reaches from 0 to a multiple of STEP.
mat_cont_holder plane(int32_t holes) {
    mat_cont_holder cont = test::plane(holes, STEP, RADIUS);
    EXPECT_EQ(mat__cont_make_inh(&cont), 0);
    return mat_cont_holder(cont.release());
}

TEST(cont_indexed_edit, holes_that_touch_a_shape) {
    const mat_cont_holder cont = plane(100);
    const int32_t edge = cont[1].e.lim.limits.x_max;
    const struct {
        const char *name;
        mat__shape_t shape;
        std::vector<int32_t> touched;
        bool outside;
        uint32_t flags;
    } cases[] = {
        {"in the copper", circle({150000, 150000}, 10000), {}, false, 0},
        {"beside the plane", circle({-150000, 150000}, 10000), {}, true, 0},
        {"in a hole", circle({STEP, STEP}, 100), {8}, false, 0},
        {"around a hole", circle({STEP, STEP}, 30000), {8}, false, 0},
        {"over two holes", rect({90000, 90000}, 120000, 20000), {8, 12}, false, 0},
        {"over the edge", circle({0, 50000}, 10000), {2}, false, 0},
        {"over the edge and a hole", rect({-500, 90000}, 100000, 20000), {8, 2}, false, 0},
        {"around the plane", rect({-500, -500}, edge + 1000, edge + 1000), {}, false, 0},
        {"at a hole in one point", rect({STEP + RADIUS, 90000}, 1000, 20000), {}, false, 1},
        {"at the edge from outside in one point", circle({-1000, 50000}, 1000), {}, false, 2},
    };
    mat_ind_list touched;
    ASSERT_EQ(touched.empty(10, 10), 0);
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        bool outside;
        uint32_t flags;
        ASSERT_EQ(mat_cont_touching_holes(cont, one.shape, touched, outside, &flags), 0);
        EXPECT_EQ(outside, one.outside);
        EXPECT_EQ(flags, one.flags);
        if (one.touched.empty() && touched.num > 2) {  // all of it
            EXPECT_EQ(touched.num, 101);
            EXPECT_EQ(touched.ind[100], 2);
            continue;
        }
        EXPECT_EQ(std::vector<int32_t>(touched.ind, touched.ind + touched.num), one.touched);
    }
}

// A single touch is lost by a change of size: away from a hole, onto the edge of the island.
TEST(cont_indexed_edit, resized_until_nothing_touches) {
    const mat_cont_holder cont = plane(100);
    mat_ind_list touched;
    ASSERT_EQ(touched.empty(10, 10), 0);
    bool outside;
    mat__shape_t at_hole = circle({STEP + RADIUS + 10000, STEP}, 10000);
    ASSERT_EQ(mat_cont_touching_holes_near(cont, at_hole, touched, outside), 0);
    EXPECT_EQ(at_hole.s.circle.r, 9975);
    EXPECT_EQ(touched.num, 0);
    mat__shape_t at_edge = circle({-10000, 50000}, 10000);
    ASSERT_EQ(mat_cont_touching_holes_near(cont, at_edge, touched, outside), 0);
    EXPECT_EQ(at_edge.s.circle.r, 10002);
    EXPECT_EQ(touched.num, 1);
    EXPECT_FALSE(outside);
}

// What the plane leaves of a shape is what a boolean operation with all of it leaves.
TEST(cont_indexed_edit, shape_within_a_plane) {
    const mat_cont_holder cont = plane(100);
    std::mt19937 random(5);
    for (int32_t i = 0; i < 100; ++i) {
        const int32_t x = static_cast<int32_t>(random() % 1200000), y = static_cast<int32_t>(random() % 1200000);
        const int32_t size = 20000 + static_cast<int32_t>(random() % 200000);
        mat__shape_t shape = i % 2 ? circle({x, y}, size / 2) : rect({x, y}, size, size / 3);
        mat_cont_holder part, outline, whole;
        ASSERT_EQ(mat__cont_shape_int_indinh(&shape, cont, &part), 0);
        ASSERT_EQ(mat__cont_shape(&shape, &outline), 0);
        ASSERT_EQ(mat__cop_intersect(outline, cont, &whole, nullptr), 0);
        EXPECT_EQ(faults_of(part), "");
        mat_ind_list touched;
        bool outside;
        ASSERT_EQ(touched.empty(10, 10), 0);
        ASSERT_EQ(mat_cont_touching_holes(cont, shape, touched, outside), 0);
        const double expected = outside ? area_of(outline) : area_of(whole);
        EXPECT_NEAR(area_of(part), expected, 1e6) << x << ' ' << y << ' ' << size;
    }
}

TEST(cont_indexed_edit, the_copper_in_a_ring_goes_on) {
    mat_cont_holder cont = plane(100), inner;
    const double area = area_of(cont);
    const mat_cont_holder ring = test::contour("150000,130000>150000,150000 | 150000,140000<150000,150000");
    const mat__shape_t shape = cont_shape(ring);
    ASSERT_EQ(mat_cont_ind_add_shape_holes(cont.cont, shape, inner), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(faults_of(inner), "");
    EXPECT_NEAR(area_of(cont) + area_of(inner), area - area_of(ring), 1);
}

TEST(cont_indexed_edit, main_island) {
    const struct {
        const char *islands;
        int32_t main, others;
    } cases[] = {
        {"0,0 0,10 10,10 10,0 | 20,0 20,10 22,10 22,0", 2, 1},  // 100 and 20
        {"0,0 0,10 10,10 10,0 | 20,0 20,7 23,7 23,0", -1, 2},   // and 21
        {"20,0 20,10 22,10 22,0 | 0,0 0,10 10,10 10,0", 8, 1}, {"0,0 0,10 10,10 10,0", 2, 0}, {"", -1, 0},
    };
    for (const auto &one : cases) {
        const mat_cont_holder cont = test::contour(one.islands);
        mat_ind_list others;
        int32_t main_isl;
        ASSERT_EQ(others.empty(10, 10), 0);
        ASSERT_EQ(mat_cont_find_main_island(cont, main_isl, others), 0);
        EXPECT_EQ(main_isl, one.main) << one.islands;
        EXPECT_EQ(others.num, one.others) << one.islands;
    }
    const mat_cont_holder hole = test::contour("0,0 0,90 90,90 90,0 | 30,30 60,30 60,60 30,60");
    mat_ind_list others;
    int32_t main_isl;
    ASSERT_EQ(others.empty(10, 10), 0);
    EXPECT_EQ(mat_cont_find_main_island(hole, main_isl, others), 19001);
}

// The first island with another outline, of any number of edges, with and without islands behind the plane.
TEST(cont_indexed_edit, the_island_is_replaced_in_place) {
    for (const int32_t holes : {0, 1, 12, 100}) {
        for (const bool trailing : {false, true}) {
            SCOPED_TRACE(testing::Message() << holes << " holes, trailing " << trailing);
            mat_cont_holder cont = plane(std::max(holes, 10));
            for (int32_t i = holes; i < 10; ++i)
                ASSERT_EQ(mat__cont_del_hole(cont, 8 + 4 * (i - holes)), 0);
            const mat_cont_holder more = test::contour("-900,0 -900,90 -810,90 -810,0 | -800,0 -800,90 -710,90 -710,0");
            if (trailing) {
                ASSERT_EQ(mat_cont_ind_insert_islands(cont.cont, more), 0);
            }
            const double rest = area_of(cont) - area_of(cont + 2);
            const int32_t side = cont[3].e.lim.limits.x_max;
            for (const int32_t n : {5, 4, 9, 300, 20, 19, 18, 40, 700, 3}) {
                std::ostringstream text;
                text << "0,0 0," << side;
                for (int32_t i = 0; i < n - 3; ++i)
                    text << ' ' << (i + 1) * 100 << ',' << side + i % 2 * 50;
                text << ' ' << side << ',' << side << ' ' << side << ",0";
                const mat_cont_holder island = test::polygon(text.str());
                ASSERT_EQ(mat_cont_ind_replace_island(cont.cont, island), 0);
                ASSERT_EQ(faults_of(cont), "") << n;
                EXPECT_EQ(text_of(cont + 2), text_of(island));
                EXPECT_NEAR(area_of(cont) - area_of(island), rest, 1);
            }
        }
    }
}

TEST(cont_indexed_edit, cut_at_the_edge_and_in_two) {
    mat_cont_holder cont = plane(100), pieces;
    const double area = area_of(cont);
    const int32_t side = cont[3].e.lim.limits.x_max, id = cont->e.hdr.h_ind_id;
    mat__shape_t notch = rect({-100, 40000}, 30100, 1000), corner = rect({-100, 20000}, 30100, 1000);
    ASSERT_EQ(mat_cont_ind_add_shape(cont.cont, notch, pieces), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_FALSE(pieces.cont);
    EXPECT_NEAR(area_of(cont), area - 3e7, 1);
    corner.s.rect = {{-100, 30000}, side + 200, 1000};  // a strip below the holes falls off
    ASSERT_EQ(mat_cont_ind_add_shape(cont.cont, corner, pieces), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(faults_of(pieces), "");
    EXPECT_EQ(cont->e.hdr.h_ind_id, id);
    EXPECT_NEAR(area_of(cont) + area_of(pieces), area - 3e7 - side * 1e3, 1);

    mat__shape_t middle = rect({-100, side / 2 + 40000}, side + 200, 1000);
    const double before = area_of(cont);
    ASSERT_EQ(mat_cont_ind_add_shape(cont.cont, middle, pieces), 0);
    EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
    EXPECT_FALSE(cont->e.hdr.flags.is_inh);
    EXPECT_NEAR(area_of(cont), before - side * 1e3, 1);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    EXPECT_EQ(faults_of(cont), "");
    uint32_t islands = 0;
    ASSERT_EQ(mat__cont_get_nislands(cont, &islands), 0);
    EXPECT_EQ(islands, 2u);
    EXPECT_NEAR(area_of(cont), before - side * 1e3, 1);
}

// The plane as it was stays with the caller, without its index.
TEST(cont_indexed_edit, a_contour_cut_out_of_all) {
    const mat_cont_holder old = plane(100), cut = test::contour("50000,50000 50000,250000 250000,250000 250000,50000");
    const double area = area_of(old);
    mat__cont_rec_t *left = old;
    ASSERT_EQ(mat_cont_ind_combine(left, cut), 0);
    const mat_cont_holder result(left);
    ASSERT_NE(result.cont, old.cont);
    EXPECT_EQ(faults_of(result), "");
    EXPECT_EQ(faults_of(old), "");
    EXPECT_EQ(old->e.hdr.h_ind_id, -1);
    EXPECT_NEAR(area_of(result), area - 4e10 + 4 * MAT_PI * RADIUS * RADIUS, 1e6);
}

TEST(cont_indexed_edit, islands_take_their_holes_along) {
    mat_cont_holder cont = plane(400);
    const int32_t end = cont->e.hdr.nrec;
    const mat_cont_holder few =
        test::contour("150000,150000 150000,350000 350000,350000 350000,150000 | 0,1 0,2 1,2 1,1");
    ASSERT_EQ(mat_cont_ind_insert_islands(cont.cont, few), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(cont->e.hdr.ndel, 4 * 4);
    EXPECT_EQ(cont[2].e.poly.next_isl, end);
    uint32_t trailing = 0;
    ASSERT_EQ(mat__cont_get_ntrailing(cont, &trailing), 0);
    EXPECT_EQ(trailing, 2u);
    ASSERT_EQ(mat__cont_del_trailing(cont), 0);
    EXPECT_EQ(faults_of(cont), "");

    const mat_cont_holder many =
        test::contour("50000,50000 50000,1250000 1250000,1250000 1250000,50000 | 0,1 0,2 1,2 1,1");
    const double area = area_of(cont);
    ASSERT_EQ(mat_cont_ind_insert_islands(cont.cont, many), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(cont->e.hdr.h_ind_id, -1);
    EXPECT_FALSE(cont->e.hdr.flags.is_inh);
    EXPECT_NEAR(area_of(cont), area + area_of(many), 1);
}

// Any edits one after the other, on the same plane.
void edit_often(int32_t holes, int32_t edits) {
    mat_cont_holder cont = plane(holes), pieces;
    mat_ind_list near;
    ASSERT_EQ(near.empty(10, 10), 0);
    std::mt19937 random(3);
    const auto below = [&](int32_t n) { return static_cast<int32_t>(random() % static_cast<uint32_t>(n)); };
    int32_t trailing = 0;
    for (int32_t i = 0; i < edits; ++i) {
        const int32_t kind = below(5), x = STEP * (1 + below(21)), y = STEP * (1 + below(19));
        SCOPED_TRACE(testing::Message() << "edit " << i << " of kind " << kind);
        double area = area_of(cont);
        if (kind == 0) {  // a hole between the holes
            const mat__shape_t shape = circle({x + STEP / 2, y + STEP / 2}, 1000 + i);
            mat_cont_holder outline;
            ASSERT_EQ(mat__cont_shape(&shape, &outline), 0);
            ASSERT_EQ(mat_cont_ind_add_shape_holes(cont.cont, shape, pieces), 0);
            area -= area_of(outline);
        } else if (kind == 1) {  // a hole less
            const mat__limits_t box = {x, y, x, y};
            ASSERT_EQ(mat__cont_get_touching_rough(cont, &box, &near), 0);
            if (near.num == 0) continue;
            area -= area_of(cont + near.ind[0]);
            ASSERT_EQ(mat__cont_del_hole(cont, near.ind[0]), 0);
        } else if (kind == 2) {  // a notch in the outline
            const mat__shape_t notch = rect({-100, 5000 + 5000 * i}, 30100, 1000);
            ASSERT_EQ(mat_cont_ind_add_shape(cont.cont, notch, pieces), 0);
            area -= 3e7;
        } else if (kind == 3) {  // an island behind the plane
            std::ostringstream text;
            text << x << ',' << y << ' ' << x << ',' << y + 200 << ' ' << x + 200 << ',' << y + 200 << ' ' << x + 200
                 << ',' << y;
            const mat_cont_holder island = test::contour(text.str());
            ASSERT_EQ(mat_cont_ind_insert_islands(cont.cont, island), 0);
            area += 4e4;
            ++trailing;
        } else if (i % 4 == 0) {  // and all of them gone
            ASSERT_EQ(mat__cont_del_trailing(cont), 0);
            area -= 4e4 * std::exchange(trailing, 0);
        }
        ASSERT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
        ASSERT_NEAR(area_of(cont), area, 10);
    }
    EXPECT_FALSE(pieces.cont);
}

TEST(cont_indexed_edit, many_edits) {
    edit_often(400, 400);
    edit_often(20000, 20);
}

// A boolean operation that fails is tried once more with another engine, so success is allowed here; leaks show at the
// end of the test.
TEST(cont_indexed_edit, failing_allocations) {
    const mat_cont_holder cont = plane(30), islands = test::contour("0,1 0,2 1,2 1,1 | 3,1 3,2 4,2 4,1");
    const mat__shape_t shape = rect({-500, 90000}, 100000, 20000);
    const std::string before = text_of(cont);
    const auto edit = [&] {
        mat_cont_holder part, copy, pieces;
        if (mat__cont_shape_int_indinh(&shape, cont, &part)) return;
        if (mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__)) return;
        copy->e.hdr.flags.is_inh = 0;
        if (mat__cont_make_inh(&copy) || mat_cont_ind_add_shape(copy.cont, shape, pieces)) return;
        mat_cont_ind_insert_islands(copy.cont, islands);
    };
    for (int64_t n = 1;; ++n) {
        vez__mem_fail_at(n);
        edit();
        if (vez__mem_fail_pending()) break;
        ASSERT_EQ(text_of(cont) + faults_of(cont), before) << n;
    }
    vez__mem_fail_at(0);
}

}  // namespace
