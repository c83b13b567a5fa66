// Offsets of whole layers, judged against the round pen.
#include "support/boards.h"

#include <gtest/gtest.h>

#include "mat/mat.h"
#include "offset/vec/vec_offset_line.h"
#include "support/invariants.h"
#include "support/regions.h"
#include "support/shapes.h"

namespace {

using test::copy_of;
using test::MIL;

// The offset by a round pen, with a disc about each opening corner that holds its mitre up to three times the distance.
mat_cont_holder pen_with_mitres(const mat__cont_rec_t *copper, int32_t d) {
    const mat__cop_op_t op = d > 0 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF;
    mat_operands operands;
    operands.add_owned(test::pen_offset(copper, d));
    each_poly(copper, [&](const mat__cont_rec_t *poly, int32_t) {
        const mat__cont_rec_t *previous = edges_of(poly).end() - 1;
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            mat__dpoint_t in, out;
            if (!mat_vec_edge_direction(*std::exchange(previous, &edge), false, in)) continue;
            if (!mat_vec_edge_direction(edge, true, out) || cross(in, out) * d > 0 || dot(in, out) > 0.999) continue;
            const double mitre = std::min(3.0, std::sqrt(2 / std::max(1 + dot(in, out), 0.01)));
            operands.add(test::circle(start_of(edge), round_i32(mitre * std::abs(d))), op);
        }
    });
    return test::result_of(operands);
}

// The area that `a` has moved over and `b` has not.
double moved_beyond(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t d) {
    return test::area_of(d > 0 ? test::combined(a, MAT_COP_OP_DIFF, b) : test::combined(b, MAT_COP_OP_DIFF, a));
}

void expect_like_the_pen(const std::string &name, const mat__cont_rec_t *copper, int32_t d) {
    const int32_t allowance = (d > 0 ? 1400 : -1400) + d / 100;
    const mat_cont_holder least = test::pen_offset(copper, d - allowance),
                          most = pen_with_mitres(copper, d + allowance);
    const double band = std::fabs(test::area_of(least) - test::area_of(copper));
    for (const uint8_t round : {1, 0}) {
        SCOPED_TRACE(testing::Message() << name << " by " << d / MIL << " mil, round " << int{round});
        mat_cont_holder result = copy_of(copper);
        uint8_t ok;
        EXPECT_EQ(mat__cont_enlarge_2(&result, d, d, nullptr, round, &ok), 0);
        if (!ok) result = test::contour("");
        EXPECT_TRUE(!ok || result->e.hdr.flags.is_inh);
        EXPECT_EQ(test::faults_of(result), "");
        EXPECT_LE(moved_beyond(least, result, d) / band, 0.005);
        EXPECT_LE(moved_beyond(result, most, d) / band, 0.02);
    }
}

TEST(cont_enlarge_boards, copper_moves_like_under_a_round_pen) {
    for (const std::string &name : test::layers({"hub-bottom", "card-top", "kit-top", "battery-plane", "cpu-ground"})) {
        const mat_cont_holder copper = test::copper_of(name);
        for (const int32_t mils : {1, 5, 20, -1, -5, -20})
            expect_like_the_pen(name, copper, mils * MIL);
    }
}

TEST(cont_enlarge_boards, thick_edges_are_the_round_pen) {
    for (const std::string &name : test::layers({"hub-top"})) {
        SCOPED_TRACE(name);
        const mat_cont_holder copper = test::copper_of(name);
        for (const int32_t d : {5 * MIL, -5 * MIL}) {
            const mat_cont_holder exact = test::pen_offset(copper, d);
            mat_cont_holder thick, expanded = copy_of(copper);
            ASSERT_EQ(mat__cont_offset_poly(copper, d, &thick), 0);
            EXPECT_EQ(test::faults_of(thick), "");
            EXPECT_EQ(test::mismatch(thick, exact, 100), "");

            uint8_t ok;
            ASSERT_EQ(mat__cont_enlarge_by_expand_edges(&expanded, d, d, &ok), 0);
            EXPECT_EQ(ok, d > 0);
            EXPECT_EQ(test::mismatch(expanded, d > 0 ? exact : copper, 100), "");
        }
    }
}

}  // namespace
