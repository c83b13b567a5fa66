#define MAT_MODULE "tests"
// Inherited order: which hole belongs to which island, the chain, the hole index, and islands taken out.
#include "contour/cont/cont_order.h"

#include <gtest/gtest.h>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_point_index.h"
#include "mat/query.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/planes.h"
#include "vez/midlevel.h"

namespace {

using test::all;
using test::faults_of;
using test::hole;
using test::square;
using test::text_of;

// A plane whose island stands first, or behind its holes.
mat_cont_holder plane(int32_t holes, bool island_first = true) {
    mat_cont_holder cont = test::plane(holes, 100000, 20000);
    if (island_first) return mat_cont_holder(cont.release());
    std::rotate(cont + 2, cont + 8, cont + cont->e.hdr.nrec);
    return mat_cont_holder(cont.release());
}

TEST(cont_order, holes_find_their_islands) {
    const std::string a = square(0, 0, 1000), b = square(200, 200, 400), c = square(2000, 0, 1000);
    const std::string in_a = hole(100, 100, 600), in_b = hole(300, 300, 50), in_c = hole(2100, 100, 50);
    const std::string also_in_c = hole(2500, 100, 50), corner = hole(0, 0, 50), over_edge = hole(-1, 500, 50);
    const std::string beside = hole(5000, 5000, 50), far = hole(90000000, 0, 50);
    const std::string left = "-200,-200 -200,600 400,600 0,0", right = "0,0 1000,1000 1000,-1000";
    const std::string in_right = "0,0 300,-100 300,100";
    const std::string notched = "200,500 500,200 800,200 800,800 200,800";
    const std::string inscribed = "200,500 500,800 800,500 500,200", over_b = "199,400 300,300 300,500";
    const std::string large = "0,0 0,900 900,200", small = "300,0 600,400 700,400",
                      across = "300,0 500,0 500,200 300,200";
    const struct {
        const char *name;
        std::string before, after;
    } cases[] = {
        {"one island, a hole on its edge", all({a, corner, in_a}), all({a, corner, in_a})},
        {"hole before its island", all({in_a, a}), all({a, in_a})},
        {"islands only stay where they are", all({c, a}), all({c, a})},
        {"island in a hole", all({in_b, in_a, b, a}), all({a, in_a, b, in_b})},
        {"two islands, holes backwards", all({c, in_c, also_in_c, a, in_a}), all({a, in_a, c, also_in_c, in_c})},
        {"hole with its island's corner", all({a, c, corner}), all({a, corner, c})},
        {"hole a unit over the edge", all({c, a, over_edge}), all({a, over_edge, c})},
        {"hole beside its only island", all({a, beside}), all({a, beside})},
        {"hole beside two islands", all({c, a, in_a, beside}), all({a, in_a, c})},
        {"hole near nothing", all({a, far, in_a}), all({a, in_a})},
        {"hole left of its only island", all({a, hole(-500, 100, 50)}), a},
        {"hole between two islands, near the first", all({c, a, hole(1100, 0, 50)}), all({a, hole(1100, 0, 50), c})},
        {"holes only", all({in_a, in_b}), ""},
        {"islands touch where a hole begins", all({right, left, in_right}), all({left, right, in_right})},
        {"an island touches its hole's edge all around", all({inscribed, notched, a}), all({a, notched, inscribed})},
        {"a hole a unit over the edge of an island in a hole", all({a, in_a, b, over_b}), all({a, in_a, b, over_b})},
        {"a clearance across islands that overlap", all({small, large, across}), all({large, across, small})},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        mat_cont_holder cont = test::contour(one.before);
        ASSERT_EQ(mat__cont_make_inh(&cont), 0);
        EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS | test::STRAY_HOLES), "");
        EXPECT_EQ(text_of(cont), one.after);
        EXPECT_EQ(cont->e.hdr.flags.is_inh, !one.after.empty());
        const mat__cont_rec_t *same = cont;
        ASSERT_EQ(mat__cont_make_inh(&cont), 0);
        EXPECT_EQ(cont.cont, same);
    }
}

TEST(cont_order, more_than_ten_polygons_get_an_index) {
    for (const int32_t holes : {9, 10, 11, 20000}) {
        for (const bool first : {true, false}) {  // in place, and built anew
            mat_cont_holder cont = plane(holes, first);
            ASSERT_EQ(mat__cont_make_inh(&cont), 0);
            EXPECT_EQ(faults_of(cont), "");
            uint8_t indexed = 0;
            ASSERT_EQ(mat__cont_is_ind_inh(cont, &indexed), 0);
            EXPECT_EQ(indexed, holes >= 10) << holes;
        }
    }
}

// An outline of many edges, arcs among them, is read in bands; the answers are those of the plain test.
TEST(cont_order, holes_along_a_jagged_outline) {
    std::ostringstream text;
    const int32_t teeth = 100, pitch = 2000;
    text << "0,-10000";
    for (int32_t i = 0; i < teeth; ++i) {
        const int32_t y = i * pitch;
        text << " 0," << y << ">0," << y + 500 << " 0," << y + 1000 << " -900," << y + 1500;
    }
    text << " 0," << teeth * pitch << " 50000," << teeth * pitch << " 50000,-10000";
    std::string inside, outside;
    for (int32_t i = 0; i < teeth; ++i) {
        inside += " | " + hole(-400, i * pitch + 450, 100);
        outside += " | " + hole(-400, i * pitch + 1010, 2);
    }
    mat_cont_holder cont = test::contour(text.str() + inside);
    const mat__cont_rec_t *same = cont;
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    EXPECT_EQ(cont.cont, same);
    EXPECT_EQ(faults_of(cont), "");

    mat_cont_holder both = test::contour(text.str() + inside + outside);
    ASSERT_EQ(mat__cont_make_inh(&both), 0);
    EXPECT_EQ(faults_of(both), "");
}

TEST(cont_order, bands_answer_as_the_whole_polygon) {
    std::mt19937 random(1);
    for (int32_t round = 0; round < 60; ++round) {
        const int32_t n = 33 + round * 10, r = 300 << round % 12;
        mat_cont_holder cont;
        test::append(cont, test::star({0, 0}, r, n, true, random));
        const mat__cont_rec_t *poly = cont + 2;
        mat_poly_bands_t bands(poly);
        for (int32_t i = 0; i < 2000; ++i) {  // beside a vertex, level with one, or anywhere
            const mat__point_t near = poly[2 + random() % static_cast<uint32_t>(n)].e.seg.ps;
            const auto off = [&](int32_t by) { return static_cast<int32_t>(random() % (2u * by + 1)) - by; };
            const mat__point_t p = {i % 3 ? near.x + off(i % 2 ? 2 : r) : off(2 * r),
                                    i % 3 ? near.y + off(2) : off(2 * r)};
            int32_t expected = -1, inside = -1;
            ASSERT_EQ(mat__query_point_in_cont_poly(poly, &p, &expected), 0);
            ASSERT_EQ(bands.holds(p, &inside), 0);
            ASSERT_EQ(inside, expected) << p.x << ',' << p.y << " in " << text_of(cont);
        }
    }
}

std::string island_text(mat__cont_rec_t *cont, int32_t n) {
    mat_cont_holder island;
    EXPECT_EQ(mat__cont_get_island(cont, n, &island), 0);
    EXPECT_EQ(faults_of(island), "");
    return text_of(island);
}

TEST(cont_order, islands_one_by_one) {
    std::vector<std::string> runs;
    for (int32_t i = 0; i < 5; ++i) {
        runs.push_back(square(i * 1000, 0, 900));
        for (int32_t h = 3 * i; h-- > 0;)
            runs.back() += " | " + hole(i * 1000 + 50 * h + 10, 20, 20);
    }
    mat_cont_holder cont = test::contour(all(runs));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    ASSERT_EQ(faults_of(cont), "");
    uint32_t islands = 0;
    ASSERT_EQ(mat__cont_get_nislands(cont, &islands), 0);
    EXPECT_EQ(islands, 5u);
    for (const int32_t n : {0, 1, 2, 3, 4, 2, 3, 0, 4})
        EXPECT_EQ(island_text(cont, n), runs[n]) << n;

    mat_cont_holder none;
    EXPECT_EQ(mat__cont_get_island(cont, 5, &none), 19001);
    EXPECT_EQ(mat__cont_get_island(cont, 6, &none), 19001);
    EXPECT_EQ(mat__cont_get_island(cont, -1, &none), 19001);
    EXPECT_EQ(island_text(cont, 4), runs[4]);
    EXPECT_EQ(faults_of(cont), "");
}

// The place of the last island is forgotten with its contour: the next one may stand at the same address.
TEST(cont_order, a_new_contour_at_an_old_address) {
    for (int32_t round = 0; round < 20; ++round) {
        const std::string first = square(0, 0, 90), second = square(100, 0, 90);
        mat_cont_holder cont =
            test::contour(round % 2 ? all({first, hole(10, 10, 50), second}) : all({first, second, hole(110, 10, 50)}));
        ASSERT_EQ(mat__cont_make_inh(&cont), 0);
        EXPECT_EQ(island_text(cont, 0).substr(0, 3), "0,0");
        if (round % 3 == 0) continue;
        EXPECT_EQ(island_text(cont, 1).substr(0, 5), "100,0");
    }
}

TEST(cont_order, the_first_island_takes_the_index_along) {
    mat_cont_holder cont = plane(20), first;
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    const int32_t id = cont->e.hdr.h_ind_id;
    ASSERT_EQ(mat__cont_get_island(cont, 0, &first), 0);
    EXPECT_EQ(first->e.hdr.h_ind_id, id);
    EXPECT_EQ(cont->e.hdr.h_ind_id, -1);
    EXPECT_EQ(faults_of(first), "");
    EXPECT_EQ(faults_of(cont), "");
}

TEST(cont_order, main_islands) {
    const std::string a = square(0, 0, 1000), in_a = hole(100, 100, 600), b = square(200, 200, 400);
    const std::string c = square(2000, 0, 10), corner = square(1000, 1000, 100);  // it touches a
    mat_cont_holder cont = test::contour(all({a, in_a, b, hole(300, 300, 50), c, corner})), main;
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    uint32_t n = 0;
    ASSERT_EQ(mat__cont_get_main_islands(cont, &n, &main), 0);
    EXPECT_EQ(n, 3u);
    EXPECT_EQ(text_of(main), all({a, corner, c}));
    EXPECT_EQ(faults_of(main), "");
    EXPECT_TRUE(main->e.hdr.flags.is_inh);
}

TEST(cont_order, holes_come_and_go) {
    mat_cont_holder cont = plane(400);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    mat__shape_t shape = {MAT_SHAPE_CIRCLE, {}};
    mat_ind_list near;
    ASSERT_EQ(near.empty(10, 10), 0);
    for (int32_t i = 0; i < 300; ++i) {
        shape.s.circle = {{100000 + i * 1000, 60000}, 400};
        const int32_t at = cont->e.hdr.nrec;
        ASSERT_EQ(mat__cont_add_hole(&cont, &shape), 0);
        const mat__limits_t box = cont[at + 1].e.lim.limits;
        ASSERT_EQ(mat__cont_get_touching_rough(cont, &box, &near), 0);
        EXPECT_TRUE(std::binary_search(near.ind, near.ind + near.num, at));
        if (i % 3) continue;
        ASSERT_EQ(mat__cont_del_hole(cont, at), 0);
        ASSERT_EQ(mat__cont_get_touching_rough(cont, &box, &near), 0);
        EXPECT_FALSE(std::binary_search(near.ind, near.ind + near.num, at));
    }
    EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
    int32_t holes = 0, islands = 0;
    ASSERT_EQ(mat__cont_holes_isls(cont, &holes, &islands, nullptr), 0);
    EXPECT_EQ(holes, 600);
    EXPECT_EQ(islands, 1);
    ASSERT_EQ(mat_cont_compact_ind_inh(cont), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(cont->e.hdr.ndel, 0);

    for (const int32_t wrong : {-5, 0, 1, 3, cont->e.hdr.nrec - 1, cont->e.hdr.nrec, INT32_MAX}) {
        EXPECT_EQ(mat__cont_del_hole(cont, wrong), 19001);
    }
    shape.s.circle = {{-90000, 0}, 400};
    EXPECT_EQ(mat__cont_add_hole(&cont, &shape), 19001);
    EXPECT_EQ(faults_of(cont), "");
}

TEST(cont_order, a_hole_for_one_of_several_islands) {
    mat_cont_holder cont = test::contour(all({square(0, 0, 1000), square(2000, 0, 1000)}));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    mat__shape_t shape = {MAT_SHAPE_SQUARE, {}};
    shape.s.square = {{500, 500}, 10};
    ASSERT_EQ(mat__cont_add_hole(&cont, &shape), 0);
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(text_of(cont), all({square(0, 0, 1000), hole(490, 490, 20), square(2000, 0, 1000)}));

    // A region as the shape runs either way, alone or in a contour, but has one polygon. A copied hole is marked an
    // island.
    const std::string a = "2100,200 2150,300 2200,200", b = "2100,500 2200,500 2150,600", c = hole(2500, 500, 90);
    mat__cont_rec_t *copy;
    int32_t copies;
    uint8_t too_many, inner_islands, was_island;
    ASSERT_EQ(mat__cont_poly_dup(test::polygon(c), &copies, &too_many, &inner_islands, &copy, &was_island, 1), 0);
    const mat_cont_holder island = test::contour(a), other_hole = test::polygon(b), copied_hole(copy),
                          two = test::contour(all({a, b}));
    for (const auto &[region, status] : {std::pair{&island, 0}, {&other_hole, 0}, {&copied_hole, 0}, {&two, 19001}}) {
        const mat__shape_t of_region = cont_shape(*region);
        EXPECT_EQ(mat__cont_add_hole(&cont, &of_region), status);
    }
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_EQ(text_of(cont),
              all({square(0, 0, 1000), hole(490, 490, 20), square(2000, 0, 1000), "2100,200 2200,200 2150,300", b, c}));

    const std::string right = square(2000, 0, 1000), left = square(0, 0, 1000);
    mat_cont_holder backwards = test::contour(all({right, left}));
    ASSERT_EQ(mat__cont_make_inh(&backwards), 0);
    ASSERT_EQ(mat__cont_add_hole(&backwards, &shape), 0);
    EXPECT_EQ(faults_of(backwards), "");
    EXPECT_EQ(text_of(backwards), all({right, left, hole(490, 490, 20)}))
        << "the last island's hole needs no new order";
    test::expect_survives_failing_allocations([&] {
        mat_cont_holder copy;
        const int32_t status = mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__);
        return status ? status : mat__cont_add_hole(&copy, &shape);
    });
}

TEST(cont_order, given_up_also_when_shared) {
    mat_cont_holder cont = plane(20);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    const int32_t id = cont->e.hdr.h_ind_id;
    ASSERT_EQ(mat__cont_link(cont), 0);
    const mat_cont_holder shared(cont.cont);
    ASSERT_EQ(mat_cont_clear_inh(cont), 0);
    EXPECT_FALSE(vez__2d_legal_id(id));
    EXPECT_EQ(faults_of(cont), "");
    EXPECT_FALSE(cont->e.hdr.flags.is_inh);
}

// An island may be taken out like a hole; the others stay chained as long as nothing was in it.
TEST(cont_order, islands_go_too) {
    const std::string a = square(0, 0, 100), b = square(200, 0, 100), c = square(400, 0, 100), d = square(600, 0, 100);
    mat_cont_holder cont = test::contour(all({a, b, c, hole(410, 10, 50), d}));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    for (const auto &[at, islands] : {std::pair{8, 3u}, {26, 2u}}) {
        ASSERT_EQ(mat__cont_del_hole(cont, at), 0);
        EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
        uint32_t n = 0;
        ASSERT_EQ(mat__cont_get_nislands(cont, &n), 0);
        EXPECT_EQ(n, islands);
    }
    ASSERT_EQ(mat__cont_del_hole(cont, 14), 0);
    EXPECT_FALSE(cont->e.hdr.flags.is_inh);
    EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
}

// Records that claim what isn't there are refused, not followed.
TEST(cont_order, broken_chains) {
    const mat__shape_t shape = {MAT_SHAPE_CIRCLE, {.circle = {{50000, 50000}, 400}}};
    for (const int32_t next : {-2, 0, 2, 3, 9, 1 << 20, INT32_MAX, INT32_MIN}) {
        for (const bool of_edges : {false, true}) {
            SCOPED_TRACE(testing::Message() << next << (of_edges ? " edges" : " as the next island"));
            if (of_edges && next >= 0 && next < 10) continue;  // there are so many records
            mat_cont_holder cont = plane(20), made;
            ASSERT_EQ(mat__cont_make_inh(&cont), 0);
            (of_edges ? cont[2].e.poly.nedge : cont[2].e.poly.next_isl) = next;
            uint32_t n = 0;
            EXPECT_EQ(mat__cont_get_nislands(cont, &n), 19001);
            EXPECT_EQ(mat__cont_get_ntrailing(cont, &n), 19001);
            EXPECT_EQ(mat__cont_get_island(cont, 1, &made), 19001);
            EXPECT_EQ(mat__cont_add_hole(&cont, &shape), 19001);
            EXPECT_EQ(mat_cont_ind_replace_island(cont.cont, test::polygon(square(0, 0, 600000))), 19001);
        }
    }
}

TEST(cont_order, nothing_left) {
    mat_cont_holder cont = test::contour(square(0, 0, 10));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    ASSERT_EQ(mat__cont_del_hole(cont, 2), 0);
    EXPECT_EQ(faults_of(cont, test::WIDE_LIMITS), "");
    EXPECT_EQ(mat__cont_make_inh(&cont), 19001);
    mat_cont_compact_deleted(cont, 2);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    uint32_t n = 7;
    mat__cont_rec_t *main = nullptr;
    ASSERT_EQ(mat__cont_get_nislands(cont, &n), 0);
    EXPECT_EQ(n, 0u);
    ASSERT_EQ(mat__cont_get_main_islands(cont, &n, &main), 0);
    EXPECT_FALSE(main);
}

TEST(cont_order, failing_allocations) {
    for (const bool first : {true, false}) {
        const mat_cont_holder loose = plane(30, first);
        test::expect_survives_failing_allocations([&] {
            mat_cont_holder cont, main, island;
            uint32_t n = 0;
            int32_t status = mat__cont_dup_fn(loose, &cont, __FILE__, __LINE__);
            if (!status) status = mat__cont_make_inh(&cont);
            if (!status) status = mat__cont_get_main_islands(cont, &n, &main);
            if (!status) status = mat__cont_get_island(cont, 0, &island);
            return status;
        });
    }
    mat_cont_holder cont = plane(30);
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    mat__shape_t shape = {MAT_SHAPE_CIRCLE, {}};
    shape.s.circle = {{50000, 50000}, 400};
    test::expect_survives_failing_allocations([&] { return mat__cont_add_hole(&cont, &shape); },
                                              [&] { return text_of(cont) + faults_of(cont); });
}

}  // namespace
