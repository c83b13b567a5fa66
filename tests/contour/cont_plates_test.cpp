// Random plates of nested discs and diamonds go through five conversions, and the copper that
// comes out is compared with what is expected. plate_maker gathers the shapes as operands, and
// result_of turns them into one contour. The conversions share one signature, take the plate as
// const and return a contour of their own, so a table can run them all on the same plate.
#define MAT_MODULE "tests"
// Islands in the holes of islands: every way that takes such a contour apart and puts it together again keeps its
// copper.
#include <random>

#include <gtest/gtest.h>

#include "mat/mat.h"
#include "support/invariants.h"
#include "support/picture.h"
#include "support/regions.h"
#include "support/shapes.h"

namespace {

using namespace test;

// Shapes within shapes, cut out and added by turns. Some touch the one around them, or each other, in a corner or along
// a tangent.
struct plate_maker {
    std::mt19937 random;
    mat_operands operands = {};

    // Sets n shapes in a row through pc, at most r to either side, and fills each before going on
    // to the next. Depths 0, 2 and 4 add copper, 1 and 3 cut it.
    void fill(mat__point_t pc, int32_t r, int32_t depth) {
        if (depth == 5 || r < 20000) return;
        const int32_t n = 1 + static_cast<int32_t>(random() % 3), step = r / n;
        const bool touches = random() % 2;
        for (int32_t i = 0; i < n; ++i) {
            const int32_t size = n > 1 && touches ? step : step * 3 / 5;
            // With n = 3, r = 300000 and touches set, the centres lie at -200000, 0 and 200000
            // from pc.x and the shapes of size 100000 meet. Without it the size is 60000, which
            // leaves gaps of 80000. A single touching shape is pushed against the left end.
            const mat__point_t at = {pc.x - r + 2 * step * i + (touches ? size : step), pc.y};
            const bool is_round = random() % 2;
            const mat__cop_op_t op = depth % 2 ? MAT_COP_OP_DIFF : MAT_COP_OP_UNION;
            if (is_round) {
                operands.add(circle(at, size), op);
            } else {
                const mat__point_t corners[] = {
                    {at.x - size, at.y}, {at.x, at.y + size}, {at.x + size, at.y}, {at.x, at.y - size}};
                mat_cont_holder diamond;
                mat__cont_create_simple(corners, 4, 0, &diamond);
                operands.add_owned(std::move(diamond), op);
            }
            // The circle inside a diamond has the radius size / sqrt(2), about 0.707 of size; 7/10
            // stays just below, so nothing inside reaches past its sides.
            fill(at, is_round ? size : size * 7 / 10, depth + 1);
        }
    }
};

mat_cont_holder ordered(const mat__cont_rec_t *plate) {
    mat_cont_holder cont = copy_of(plate);
    EXPECT_EQ(mat__cont_make_inh(&cont), 0);
    EXPECT_EQ(faults_of(cont), "");
    return cont;
}

mat_cont_holder rebuilt(const mat__cont_rec_t *plate) {
    const mat_cont_holder old = copy_of(plate);
    mat__cont_rec_t *cont = old;
    EXPECT_EQ(mat__util_rebuild_cont(&cont), 0);
    // When the call leaves the pointer alone, old still owns that contour, and a second holder
    // around it would free it twice.
    return cont == old ? copy_of(plate) : mat_cont_holder(cont);
}

mat_cont_holder from_edges(const mat__cont_rec_t *plate) {
    std::vector<mat__cont_rec_t> edges;
    mat__cont_rec_t edge;
    // The cursor is tested between the call and push_back, so the record of the call that sets it
    // to -1 is not kept.
    for (int32_t cursor = 0; mat__cont_get_next_edge(plate, &cursor, &edge) == 0 && cursor != -1;)
        edges.push_back(edge);
    mat_cont_holder cont;
    EXPECT_EQ(mat__cont_create_from_edges(edges.data(), static_cast<int32_t>(edges.size()), &cont), 0);
    return cont;
}

mat_cont_holder from_list(const mat__cont_rec_t *plate) {
    mat__points_t list = {};
    mat_cont_holder cont;
    EXPECT_EQ(mat__trans_cont_to_poly(plate, MAT_POLY_MARK_CENTRE, &list), 0);
    EXPECT_EQ(mat__trans_poly_to_cont(&list, &cont), 0);
    FREE_ARRAY(list.p);
    return cont;
}

// Offsets work island by island: a hole that was given to the wrong one would be filled.
mat_cont_holder shrunk(const mat__cont_rec_t *plate) {
    mat_cont_holder cont = copy_of(plate);
    uint8_t ok = 0;
    EXPECT_EQ(mat__cont_enlarge(&cont, -1000, &ok), 0);
    return cont;
}

TEST(cont_plates, islands_in_holes_survive) {
    const struct {
        const char *name;
        mat_cont_holder (*make)(const mat__cont_rec_t *plate);
        int32_t thickness;
    } ways[] = {
        {"put in order", ordered, 100},          {"rebuilt", rebuilt, 100}, {"edges and back", from_edges, 100},
        {"point list and back", from_list, 100}, {"shrunk", shrunk, 1000},  // a thin neck beside a tangent may go
    };
    for (uint32_t seed = 0; seed < 100 && !testing::Test::HasFailure(); ++seed) {
        plate_maker maker = {std::mt19937(seed)};
        maker.fill({300000, 400000}, 2000000, 0);
        const mat_cont_holder plate = result_of(maker.operands), smaller = pen_offset(plate, -1000);
        for (const auto &way : ways) {
            const mat_cont_holder made = way.make(plate);
            EXPECT_EQ(mismatch(made, way.make == shrunk ? smaller : plate, way.thickness), "")
                << way.name << ": " << text_of(plate) << '\n'
                << picture_of({plate, made});
        }
    }
}

}  // namespace
