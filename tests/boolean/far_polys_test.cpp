// Polygons that no other operand comes near pass by the engine. The result has to be the one of the engine for all: a
// call-back sends everything through it. (Of two arcs that lie on each other the engine keeps either: with MAT_FAR_SEEDS=4000
// one case differs by a unit in a centre.)
#define MAT_MODULE "tests"
#include "boolean/far_polys.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>
#include <vector>

#include "mat/cop.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

constexpr int32_t pitch = 20000, across = 20;

class dice_t {
public:
    explicit dice_t(uint32_t seed) : random(seed) {}
    int32_t operator()(int32_t n) { return int32_t(random() % uint32_t(n)); }

private:
    std::mt19937 random;
};

std::string box(int32_t x, int32_t y, int32_t w, int32_t h, bool hole) {
    std::ostringstream out;
    out << x << ',' << y << ' ' << (hole ? x + w : x) << ',' << (hole ? y : y + h) << ' ' << x + w << ',' << y + h
        << ' ' << (hole ? x : x + w) << ',' << (hole ? y + h : y);
    return out.str();
}

// A stadium; a disc when it has no length.
std::string slot(int32_t x, int32_t y, int32_t r, int32_t length, bool hole) {
    std::ostringstream out;
    const int32_t x2 = x + length;
    if (hole) {
        out << x << ',' << y + r << '<' << x << ',' << y << ' ' << x << ',' << y - r;
        if (length) out << ' ' << x2 << ',' << y - r;
        out << '<' << x2 << ',' << y << (length ? " " : "");
        if (length) out << x2 << ',' << y + r;
    } else {
        out << x2 << ',' << y + r << '>' << x2 << ',' << y << ' ' << x2 << ',' << y - r;
        if (length) out << ' ' << x << ',' << y - r;
        out << '>' << x << ',' << y << (length ? " " : "");
        if (length) out << x << ',' << y + r;
    }
    return out.str();
}

// Anything a cell of the board may hold, as a hole or as an island.
std::string item(dice_t &dice, int32_t x, int32_t y) {
    const bool hole = dice(5) != 0;
    const int32_t r = dice(12) ? 1000 + dice(6000) : 9000 + dice(4000);  // the largest reach into the next cell
    std::ostringstream out;
    switch (dice(12)) {
    case 0:
        return box(x - r, y - r, 2 * r, r, hole);
    case 1:
        return slot(x - r / 2, y, r / 2, r, hole);
    case 2:  // two quarters of a ring: the arcs are concentric
        out << x << ',' << y + r << '<' << x << ',' << y << ' ' << x - r << ',' << y << ' ' << x - r / 2 << ',' << y
            << '>' << x << ',' << y << ' ' << x << ',' << y + r / 2;
        return out.str();
    case 3:  // an island in a hole
        return slot(x, y, r, 0, true) + " | " + slot(x, y, r / 2, 0, false);
    case 4:  // twice the same
        return slot(x, y, r, 0, hole) + " | " + slot(x, y, r, 0, hole);
    case 5:  // crosses itself
        out << x - r << ',' << y - r << ' ' << x + r << ',' << y + r / 2 << ' ' << x + r << ',' << y - r << ' ' << x - r
            << ',' << y + r;
        return out.str();
    case 6: {  // turns back on an edge, or nearly
        const int32_t d = dice(4);
        out << x - r << ',' << y << ' ' << x << ',' << y << ' ' << x << ',' << y + r << ' ' << x + d << ',' << y << ' '
            << x + r << ',' << y << ' ' << x << ',' << y - r;
        return out.str();
    }
    case 7:  // a lens, between arcs that are nearly tangent at times
        out << x - r << ',' << y << '<' << x << ',' << y + dice(3) * r << ' ' << x + r << ',' << y << '<' << x << ','
            << y - dice(3) * r;
        return out.str();
    case 8:  // a full circle, and something inside or beside it
        out << x + r << ',' << y << (hole ? '<' : '>') << x << ',' << y;
        return out.str() + " | " + slot(x + dice(3) * r / 2, y, r / 4, 0, dice(2));
    case 9:  // three quarters of a disc
        out << x << ',' << y + r << (hole ? '<' : '>') << x << ',' << y << ' ' << (hole ? x + r : x - r) << ',' << y;
        return out.str() + " | " + slot(x + r / 3, y - r / 3, r / 4, 0, dice(2));
    default:
        return slot(x, y, r, 0, hole);
    }
}

std::string board(dice_t &dice) {
    const int32_t side = pitch * across;
    std::string text = dice(4)
                           ? box(0, 0, side, side, false)
                           : box(0, 0, side / 2 - 3000, side, false) + " | " + box(side / 2, 0, side / 2, side, false);
    if (dice(3) == 0) {  // a large hole, and a board in it
        text += " | " + box(side / 4, side / 4, side / 2, side / 2, true);
        text += " | " + box(side / 4 + 4000, side / 4 + 4000, side / 2 - 9000, side / 2 - 9000, false);
    }
    if (dice(4) == 0) text += " | " + box(side / 3, side / 5, side / 2, side / 4, dice(2));
    for (int32_t x = 0; x < across; ++x) {
        for (int32_t y = 0; y < across; ++y)
            text += " | " + item(dice, x * pitch + pitch / 2, y * pitch + pitch / 2);
    }
    return text;
}

mat__cop_shape_t other(dice_t &dice) {
    mat__cop_shape_t operand = {};
    operand.op = dice(2) ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF;
    const int32_t x = dice(pitch * across), y = dice(pitch * across), r = 500 + dice(6000);
    if (dice(2)) {
        operand.shape.type = MAT_SHAPE_CIRCLE;
        operand.shape.s.circle = {{x, y}, 4 * r};
    } else {
        operand.shape.type = MAT_SHAPE_LINE;
        const int32_t dx = dice(3) ? dice(9 * pitch) : 0;
        operand.shape.s.line = {{{x, y}, {x + dx, dice(4) ? y : y + dice(5 * pitch)}},
                                {uint32_t(dice(2)), uint32_t(r)}};
    }
    return operand;
}

// Each island with its holes on a line of its own, in order.
std::string sorted(const mat__cont_rec_t *cont) {
    std::istringstream in(test::text_of(cont));
    std::vector<std::vector<std::string>> islands;
    int32_t at = 2;
    for (std::string poly; std::getline(in, poly, '|'); at += cont[at].e.poly.nedge + 2) {
        if (cont[at].e.poly.flags.is_island) islands.emplace_back();
        while (!poly.empty() && poly.back() == ' ')
            poly.pop_back();
        islands.back().push_back(poly.substr(poly.find_first_not_of(' ')));
    }
    for (auto &island : islands)
        std::sort(island.begin() + 1, island.end());
    std::sort(islands.begin(), islands.end());
    std::string text;
    for (const auto &island : islands) {
        for (const auto &poly : island)
            text += poly + "\n";
        text += "\n";
    }
    return text;
}

std::string first_difference(const std::string &a, const std::string &b) {
    std::istringstream one(a), two(b);
    std::string x, y;
    while (std::getline(one, x) && std::getline(two, y) && x == y) {
    }
    return a == b ? "" : "by itself " + x + "\nengine    " + y;
}

}  // namespace

TEST(far_polys, the_result_is_that_of_the_engine) {
    const char *wish = std::getenv("MAT_FAR_SEEDS");
    const uint32_t seeds = wish ? uint32_t(std::atoi(wish)) : 60;
    int32_t used = 0;
    for (uint32_t seed = 0; seed < seeds; ++seed) {
        SCOPED_TRACE(seed);
        dice_t dice(seed);
        mat_cont_holder cont = test::contour(board(dice));
        std::vector<mat__cop_shape_t> operands(1);
        operands[0].shape.type = MAT_SHAPE_CONT;
        operands[0].shape.s.cont = cont;
        operands[0].op = MAT_COP_OP_UNION;
        for (int32_t n = 1 + dice(4); n > 0; --n)
            operands.push_back(other(dice));
        const int32_t count = int32_t(operands.size());

        mat__cop_setup_t setup;
        mat__cop_default_setup(&setup);
        if (seed % 4 == 3) setup.prec_a = 254, setup.prec_b = 20;
        mat_far_polys far;
        used += mat_cop_find_far(operands.data(), count, &setup, far);
        mat_cont_holder result, expected;
        ASSERT_EQ(mat__cop_do(operands.data(), count, &result, &setup), 0);
        setup.cb = [](int32_t, int32_t) { return 0; };
        ASSERT_EQ(mat__cop_do(operands.data(), count, &expected, &setup), 0);
        EXPECT_EQ(test::faults_of(result), "");
        EXPECT_EQ(first_difference(sorted(result), sorted(expected)), "");
        if (HasFailure() && !wish) break;
    }
    EXPECT_GT(used, int32_t(seeds / 2));
}

TEST(far_polys, survive_failing_allocations) {
    dice_t dice(1);
    mat_cont_holder cont = test::contour(board(dice));
    mat__cop_shape_t operands[2] = {{}, other(dice)};
    operands[0].shape.type = MAT_SHAPE_CONT;
    operands[0].shape.s.cont = cont;
    operands[0].op = MAT_COP_OP_UNION;
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.method = MAT_COP_METHOD_MAT_COP;  // no second try
    test::expect_survives_failing_allocations(
        [&] {
            mat__cont_rec_t *result = nullptr;
            const int32_t status = mat__cop_do(operands, 2, &result, &setup);
            if (status == 0) mat__cont_free(result);
            return status;
        },
        [&] { return test::text_of(cont); });
}
