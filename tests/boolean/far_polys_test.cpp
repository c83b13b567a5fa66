// Polygons that no other operand comes near pass by the engine. The result has to be the one of the engine for all: a
// call-back sends everything through it. (Of two arcs that lie on each other the engine keeps either: with MAT_FAR_SEEDS=4000
// one case differs by a unit in a centre.)
#define MAT_MODULE "tests"
#include "boolean/far_polys.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <sstream>
#include <vector>

#include "boolean/known.h"
#include "boolean/patch.h"
#include "kernel/base/records.h"
#include "mat/cop.h"
#include "mat/query.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

// Runs boolean operations on boards of several hundred polygons twice, once as usual and once with
// a call-back set, and expects the same outcome. dice_t drives item(), board() and other(), so a
// seed fixes a board and its operands. sorted() and only_in() make results comparable in spite of
// a different order, operate() does the double run, and is_patched() tells whether the short way
// was taken. Later tests feed results back in as first operands, some of them after an edit, since
// known results and new contours take different ways.
constexpr int32_t pitch = 20000, across = 20;

// MAT_FAR_SEEDS replaces the usual count in the tests that ask here. atoi reads text that is no
// number as 0, and their loops then run no seed.
uint32_t wished_seeds(uint32_t usual) {
    const char *wish = std::getenv("MAT_FAR_SEEDS");
    return wish ? uint32_t(std::atoi(wish)) : usual;
}

// Every roll moves the sequence on, so an added or dropped roll changes all items and operands
// that are rolled after it with the same seed.
class dice_t {
public:
    explicit dice_t(uint32_t seed) : random(seed) {}
    int32_t operator()(int32_t n) { return int32_t(random() % uint32_t(n)); }

private:
    std::mt19937 random;
};

// The direction of the corners alone tells an island from a hole: islands run clockwise, holes
// anticlockwise. box(0, 0, 8, 4, false) gives 0,0 0,4 8,4 8,0 and with hole set 0,0 8,0 8,4 0,4.
std::string box(int32_t x, int32_t y, int32_t w, int32_t h, bool hole) {
    std::ostringstream out;
    out << x << ',' << y << ' ' << (hole ? x + w : x) << ',' << (hole ? y : y + h) << ' ' << x + w << ',' << y + h
        << ' ' << (hole ? x : x + w) << ',' << (hole ? y + h : y);
    return out.str();
}

// A stadium; a disc when it has no length.
std::string slot(int32_t x, int32_t y, int32_t r, int32_t length, bool hole) {
    // An arc's centre follows its start point, after < for anticlockwise or > for clockwise, and
    // the next point is the arc's end. A hole of radius 5 without length reads 0,5<0,0 0,-5<0,0:
    // two half circles, the second of which closes the outline.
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
    // Usual sizes are 1000 to 6999, within the cell's half width of 10000. One in twelve is
    // larger, up to 12999, and so reaches as much as 2999 into the neighbouring cell.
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
        // With d = 0 the outline goes up to y + r and back along the same edge; with 1 to 3 it
        // leaves a spike that is no wider than that.
        const int32_t d = dice(4);
        out << x - r << ',' << y << ' ' << x << ',' << y << ' ' << x << ',' << y + r << ' ' << x + d << ',' << y << ' '
            << x + r << ',' << y << ' ' << x << ',' << y - r;
        return out.str();
    }
    case 7:  // a lens, between arcs that are nearly tangent at times
        // The rolls set how far the centres lie from the common chord: 0 and 0 make a full disc, 2
        // and 2 a flat lens that bulges about 0.24 r to each side.
        out << x - r << ',' << y << '<' << x << ',' << y + dice(3) * r << ' ' << x + r << ',' << y << '<' << x << ','
            << y - dice(3) * r;
        return out.str();
    case 8:  // a full circle, and something inside or beside it
        // One point with a centre is a whole circle, as the arc ends where it began. The small
        // disc stands at the centre, halfway out or on the rim.
        out << x + r << ',' << y << (hole ? '<' : '>') << x << ',' << y;
        return out.str() + " | " + slot(x + dice(3) * r / 2, y, r / 4, 0, dice(2));
    case 9:  // three quarters of a disc
        out << x << ',' << y + r << (hole ? '<' : '>') << x << ',' << y << ' ' << (hole ? x + r : x - r) << ',' << y;
        return out.str() + " | " + slot(x + r / 3, y - r / 3, r / 4, 0, dice(2));
    default:
        return slot(x, y, r, 0, hole);
    }
}

// Items are written after the large outlines and may cross them. A quarter of the boards come as
// two halves with a slit between them, from 197000 to 200000.
std::string board(dice_t &dice) {
    const int32_t side = pitch * across;
    std::string text = dice(4)
                           ? box(0, 0, side, side, false)
                           : box(0, 0, side / 2 - 3000, side, false) + " | " + box(side / 2, 0, side / 2, side, false);
    if (dice(3) == 0) {  // a large hole, and a board in it
        // The hole spans 100000 to 300000 and the board in it 104000 to 295000, so the gap around
        // that board is 4000 wide on two sides and 5000 on the others.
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

// Gives a disc or a trace that starts on the board and may run past its right or upper border.
// When dx is 0 and y stays the same, the trace has a width but no length.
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
    // Walks the text and the records side by side: the text gives the outlines, the records tell
    // islands from holes. at starts behind the two records that head the contour and moves on by
    // nedge plus the two that head a polygon. The first polygon has to be an island, or
    // islands.back() would have nothing to refer to.
    std::istringstream in(test::text_of(cont));
    std::vector<std::vector<std::string>> islands;
    int32_t at = 2;
    for (std::string poly; std::getline(in, poly, '|'); at += cont[at].e.poly.nedge + 2) {
        if (cont[at].e.poly.flags.is_island) islands.emplace_back();
        while (!poly.empty() && poly.back() == ' ')
            poly.pop_back();
        islands.back().push_back(poly.substr(poly.find_first_not_of(' ')));
    }
    // The sort leaves out element 0, the island itself, so that it stays ahead of its holes
    // whatever their coordinates.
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

// Gives an empty text for equal inputs and otherwise the lines where the comparison stopped, so a
// failure shows two outlines and not two whole boards.
std::string first_difference(const std::string &a, const std::string &b) {
    std::istringstream one(a), two(b);
    std::string x, y;
    while (std::getline(one, x) && std::getline(two, y) && x == y) {
    }
    return a == b ? "" : "by itself " + x + "\nengine    " + y;
}

}  // namespace

TEST(far_polys, the_result_is_that_of_the_engine) {
    const uint32_t seeds = wished_seeds(60);
    // Counts the seeds for which mat_cop_find_far succeeds. Without the check at the end, the
    // comparison would also pass if no polygon ever went past the engine.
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
        // Seeds 3, 7, 11 and so on use other precisions. The second run shares this setup, so both
        // sides get the same ones.
        if (seed % 4 == 3) setup.prec_a = 254, setup.prec_b = 20;
        mat_far_polys far;
        used += mat_cop_find_far(operands.data(), count, &setup, far);
        mat_cont_holder result, expected;
        ASSERT_EQ(mat__cop_do(operands.data(), count, &result, &setup), 0);
        setup.cb = [](int32_t, int32_t) { return 0; };
        ASSERT_EQ(mat__cop_do(operands.data(), count, &expected, &setup), 0);
        EXPECT_EQ(test::faults_of(result), "");
        EXPECT_EQ(first_difference(sorted(result), sorted(expected)), "");
        // The usual run stops at the first failing seed; with another number of seeds it goes on
        // and reports them all.
        if (HasFailure() && seeds == 60) break;
    }
    EXPECT_GT(used, int32_t(seeds / 2));
}

TEST(far_polys, survive_failing_allocations) {
    dice_t dice(1);
    mat_cont_holder cont = test::contour(board(dice));
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.method = MAT_COP_METHOD_MAT_COP;  // no second try
    // The first pass works on the contour as test::contour made it, the second on the result that
    // replaces it at the end of the first.
    for (const char *of : {"a new contour", "a result"}) {
        SCOPED_TRACE(of);
        mat__cop_shape_t cut = {{MAT_SHAPE_LINE, {}}, MAT_COP_OP_DIFF};  // into islands with holes
        cut.shape.s.line = {{{7 * pitch, -pitch}, {8 * pitch, (across + 1) * pitch}}, {0, 500}};
        mat__cop_shape_t operands[3] = {{cont_shape(cont), MAT_COP_OP_UNION}, cut, other(dice)};
        test::expect_survives_failing_allocations(
            [&] {
                mat__cont_rec_t *result = nullptr;
                const int32_t status = mat__cop_do(operands, 3, &result, &setup);
                if (status == 0) mat__cont_free(result);
                return status;
            },
            [&] { return test::text_of(cont); });
        mat_cont_holder result;
        ASSERT_EQ(mat__cop_do(operands, 3, &result, &setup), 0);
        cont.reset(result.release());
    }
}

// ---- Results that go through further operations ----

namespace {

// A cut across the whole board, a window, or anything else.
mat__cop_shape_t next_other(dice_t &dice) {
    mat__cop_shape_t operand = other(dice);
    const int32_t side = pitch * across, at = dice(side);
    if (dice(8) == 0) {
        operand.op = MAT_COP_OP_DIFF;
        operand.shape.type = MAT_SHAPE_LINE;
        // Half of the cuts are upright, the others slant to a second random x. Both ends lie 20000
        // beyond the board, so they cut all the way through.
        operand.shape.s.line = {{{at, -pitch}, {dice(2) ? at : dice(side), side + pitch}}, {0, 300}};
    } else if (dice(40) == 0) {
        operand.op = MAT_COP_OP_INTERSECT;
        operand.shape.type = MAT_SHAPE_RECT;
        operand.shape.s.rect = {{at / 2, dice(side) / 2}, side / 2, side / 3};
    }
    return operand;
}

// The boxes of polygons that have no counterpart in another contour, up to some units, or have it in another island: of
// its own results the engine keeps every polygon, but not every vertex.
std::string only_in(const mat__cont_rec_t *cont, const mat__cont_rec_t *other) {
    constexpr int32_t units = 4;
    struct entry_t {
        mat__limits_t box, island;
    };
    // A hole takes over the box of the island last seen, so this relies on islands coming ahead of
    // their holes.
    const auto list = [](const mat__cont_rec_t *of) {
        std::vector<entry_t> entries;
        mat__limits_t island = {};
        each_poly(of, [&](const mat__cont_rec_t *poly, int32_t) {
            const mat__limits_t &box = poly[1].e.lim.limits;
            if (poly->e.poly.flags.is_island) island = box;
            entries.push_back({box, island});
        });
        return entries;
    };
    // Each box has to fit into the other one grown by 4 units. A one-sided test would also accept
    // a small box anywhere inside a large one.
    const auto alike = [](const mat__limits_t &a, const mat__limits_t &b) {
        return box_holds(grown_box(a, units), b) && box_holds(grown_box(b, units), a);
    };
    const std::vector<entry_t> all = list(other);
    std::ostringstream out;
    for (const entry_t &e : list(cont)) {
        const auto is_same = [&](const entry_t &f) { return alike(e.box, f.box) && alike(e.island, f.island); };
        // Counterparts are not used up, so the number of like polygons is not compared. What is
        // missing from cont itself shows only when the arguments are swapped.
        if (std::any_of(all.begin(), all.end(), is_same)) continue;
        for (const auto &[x1, y1, x2, y2] : {e.box, e.island})
            out << x1 << ',' << y1 << ' ' << x2 << ',' << y2 << "  ";
        out << '\n';
    }
    return out.str();
}

using operands_t = std::vector<mat__cop_shape_t>;

// Whether the polygons that the others don't come near stay out of the engine, the first operand being a known result.
// `look` sees what the engine gets instead.
bool is_patched(const operands_t &operands, void (*look)(const mat__cont_rec_t *) = nullptr) {
    // Both are static because the engine is passed as a plain function pointer, for which a lambda
    // must not capture anything. They are set anew on each call, so nothing stays from an earlier
    // one.
    static bool is_asked;
    static void (*looks)(const mat__cont_rec_t *);
    is_asked = false;
    looks = look;
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    mat_cont_holder none;
    const auto engine = [](const mat__cop_shape_t *ops, int32_t, mat__cont_rec_t **, const mat__cop_setup_t *, bool) {
        is_asked = true;
        if (looks) looks(ops[0].shape.s.cont);
        // Non-zero, as no result is written. The status of mat_cop_patch is not looked at, only
        // whether this lambda ran.
        return 21998;
    };
    mat_cop_patch(operands.data(), int32_t(operands.size()), &none, &setup, true, engine);
    return is_asked;
}

// Record 2 is the first polygon, 3 holds its limits and 4 its first edge; a contour of two records
// is empty and passes. A later island counts as enclosing when its box holds that of the first and
// the start of that edge lies in it. The box test spares the exact one for the other islands.
bool starts_with_an_outer_island(const mat__cont_rec_t *cont) {
    if (cont->e.hdr.nrec == 2) return true;
    bool is_outer = cont[2].e.poly.flags.is_island;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        int32_t inside = 0;
        if (at > 2 && poly->e.poly.flags.is_island && box_holds(poly[1].e.lim.limits, cont[3].e.lim.limits))
            mat__query_point_in_cont_poly(poly, &cont[4].e.seg.ps, &inside);
        is_outer = is_outer && !inside;
    });
    return is_outer;
}

// Compares with the engine's result for all, and gives the operation's own.
void operate(operands_t &operands, mat_cont_holder &result, int32_t prec_b = 1) {
    // A failed ASSERT leaves this function but not the calling test, so a caller that goes on with
    // the result has to look for failures itself.
    const int32_t count = int32_t(operands.size());
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.prec_b = prec_b;
    mat_cont_holder expected;
    ASSERT_EQ(mat__cop_do(operands.data(), count, &result, &setup), 0);
    setup.cb = [](int32_t, int32_t) { return 0; };
    ASSERT_EQ(mat__cop_do(operands.data(), count, &expected, &setup), 0);
    EXPECT_EQ(test::faults_of(result), "");
    EXPECT_TRUE(starts_with_an_outer_island(result) && starts_with_an_outer_island(expected));
    // The first call finds surplus polygons, the second missing ones.
    EXPECT_EQ(only_in(result, expected), "");
    EXPECT_EQ(only_in(expected, result), "");
}

// A union of a single operand turns the drawn board into an operation's own result, which is what
// is_patched() expects as first operand.
mat_cont_holder result_of(dice_t &dice) {
    mat_cont_holder cont = test::contour(board(dice)), result;
    mat__cop_shape_t operand = {cont_shape(cont), MAT_COP_OP_UNION};
    EXPECT_EQ(mat__cop_do(&operand, 1, &result, nullptr), 0);
    return mat_cont_holder(result.release());
}

}  // namespace

TEST(far_polys, results_go_through_operation_after_operation) {
    const uint32_t seeds = wished_seeds(40);
    for (uint32_t seed = 0; seed < seeds; ++seed) {
        SCOPED_TRACE(seed);
        dice_t dice(seed);
        mat_cont_holder so_far = result_of(dice);
        // Cuts and windows wear the board down, and the loop ends once 1000 records or fewer are
        // left, so is_patched() is demanded of large boards alone.
        for (int32_t step = 0; step < 8 && so_far->e.hdr.nrec > 1000; ++step) {
            SCOPED_TRACE(step);
            operands_t operands = {{cont_shape(so_far), MAT_COP_OP_UNION}};
            for (int32_t n = 1 + dice(4); n > 0; --n)
                operands.push_back(next_other(dice));
            EXPECT_TRUE(is_patched(operands));
            mat_cont_holder result;
            operate(operands, result);
            if (HasFatalFailure()) return;
            so_far.reset(result.release());
        }
        if (HasFailure()) break;
    }
}

// Whatever the contour is like, only what lies in the window matters.
TEST(far_polys, new_contours_cut_down_to_a_window) {
    int32_t used = 0;
    for (uint32_t seed = 0; seed < wished_seeds(20); ++seed) {
        SCOPED_TRACE(seed);
        dice_t dice(seed);
        mat_cont_holder cont = test::contour(board(dice)), result;
        mat__cop_shape_t window = {{MAT_SHAPE_RECT, {}}, MAT_COP_OP_INTERSECT};
        window.shape.s.rect = {{dice(8) * pitch, dice(8) * pitch}, dice(10) * pitch + 7000, 9 * pitch + 3000};
        operands_t operands = {{cont_shape(cont), MAT_COP_OP_UNION}, other(dice), window, other(dice)};
        mat__cop_setup_t setup;
        mat__cop_default_setup(&setup);
        mat_far_polys far;
        used += mat_cop_find_far(operands.data(), int32_t(operands.size()), &setup, far) && far.kept.empty();
        operate(operands, result);
        if (HasFailure()) break;
    }
    EXPECT_GT(used, 10);
}

TEST(far_polys, two_contours_either_way_round) {
    for (uint32_t seed = 0; seed < wished_seeds(10); ++seed) {
        SCOPED_TRACE(seed);
        dice_t dice(seed);
        mat_cont_holder so_far = result_of(dice);
        for (int32_t step = 0; step < 12; ++step) {
            SCOPED_TRACE(step);
            mat__cop_shape_t shape = other(dice);
            if (step % 6 == 0) shape.op = MAT_COP_OP_INTERSECT;
            mat_cont_holder second, result, expected;
            ASSERT_EQ(mat__cop_do(&shape, 1, &second, nullptr), 0);
            mat__cont_rec_t *a = so_far, *b = second;
            // A union or an intersection may swap its operands, a difference may not. In odd steps
            // the small contour therefore comes first where that is allowed.
            if (shape.op != MAT_COP_OP_DIFF && step % 2) std::swap(a, b);
            const auto operation = shape.op == MAT_COP_OP_UNION       ? mat__cop_union
                                   : shape.op == MAT_COP_OP_INTERSECT ? mat__cop_intersect
                                                                      : mat__cop_diff;
            ASSERT_EQ(operation(a, b, &result, nullptr), 0);
            operands_t operands = {{cont_shape(a), MAT_COP_OP_UNION}, {cont_shape(b), shape.op}};
            EXPECT_TRUE(is_patched(operands));
            operate(operands, expected);
            EXPECT_EQ(only_in(result, expected) + only_in(expected, result), "");
            // An intersection leaves at most the small shape, so after one the board from before
            // goes on to the next step.
            if (shape.op != MAT_COP_OP_INTERSECT) so_far.reset(result.release());
        }
        if (HasFailure()) break;
    }
}

// The engine gets a frame, the hole that a trace cuts, and its neighbour if that nearly touches it.
TEST(far_polys, what_touches_a_polygon_goes_with_it) {
    const int32_t side = pitch * across, r = 5000;
    std::string text = box(0, 0, side, side, false);
    for (int32_t i = 0; i < across * across / 4; ++i)
        text += " | " + slot(i / across * pitch + pitch / 2, i % across * pitch + pitch / 2, r, 0, true);
    for (const int32_t gap : {0, 1, 2, 30, 1000}) {
        SCOPED_TRACE(gap);
        // A 3-4-5 triangle puts the centres 2 r + gap apart, up to rounding: a gap of 30 gives
        // 6018 and 8024, a distance of 10030, so the rims are 30 apart.
        const int32_t x = side * 3 / 4, y = side / 2, dx = 3 * (2 * r + gap) / 5, dy = 4 * (2 * r + gap) / 5;
        mat_cont_holder cont =
            test::contour(text + " | " + slot(x, y, r, 0, true) + " | " + slot(x + dx, y + dy, r, 0, true));
        mat_cont_holder before;
        mat__cop_shape_t operand = {cont_shape(cont), MAT_COP_OP_UNION};
        ASSERT_EQ(mat__cop_do(&operand, 1, &before, nullptr), 0);
        mat__cop_shape_t trace = {{MAT_SHAPE_LINE, {}}, MAT_COP_OP_DIFF};
        // Crosses the rim of the first hole at x - 5000 and stays clear of the second, which lies
        // to the upper right.
        trace.shape.s.line = {{{x - 9000, y}, {x - 3000, y}}, {0, 700}};
        static int32_t polys;
        polys = 0;
        EXPECT_TRUE(is_patched({{cont_shape(before), MAT_COP_OP_UNION}, trace}, [](const mat__cont_rec_t *inner) {
            each_poly(inner, [](const mat__cont_rec_t *, int32_t) { ++polys; });
        }));
        // For the gaps 0, 1 and 2 the neighbour is part of what the engine gets; 30 and 1000 are
        // enough to leave it out.
        EXPECT_EQ(polys, gap < 8 ? 3 : 2);
    }
}

// Callers write into their contours. What they changed far from the other operand counts as much.
TEST(far_polys, a_result_that_was_edited_is_no_more_known) {
    using rec_t = mat__cont_rec_t;
    // hole points to the polygon's head record, with the limits at 1 and two arcs at 2 and 3. The
    // functions write straight into the result's records, and all but the last leave the limits as
    // they were.
    const struct {
        const char *name;
        void (*edit)(rec_t *hole);
    } edits[] = {
        {"a vertex moves into other holes",
         [](rec_t *hole) {
             // The first vertex is stored twice, as the start of the first edge and the end of the
             // last one, so both move and the outline stays closed.
             hole[2].e.seg.ps.x += 3 * pitch;
             hole[1 + hole->e.poly.nedge].e.seg.pe.x += 3 * pitch;
         }},
        {"a vertex moves by one unit",
         [](rec_t *hole) {
             hole[2].e.seg.ps.y += 1;
             hole[1 + hole->e.poly.nedge].e.seg.pe.y += 1;
         }},
        {"arcs become chords", [](rec_t *hole) { hole[2].flags.type = hole[3].flags.type = MAT_CONT_TYPE_SEG; }},
        {"arcs turn the other way", [](rec_t *hole) { hole[2].e.curve.flags.cw ^= 1; }},
        {"it passes for an island", [](rec_t *hole) { hole->e.poly.flags.is_island = 1; }},
        {"its limits are out of date", [](rec_t *hole) { hole[1].e.lim.limits.x_max += 5 * pitch; }},
    };
    const int32_t side = pitch * across;
    std::string text = box(0, 0, side, side, false);
    for (int32_t i = 0; i < across * across; ++i)
        text += " | " + slot(i / across * pitch + pitch / 2, i % across * pitch + pitch / 2, 5000, 0, true);
    for (const auto &[name, edit] : edits) {
        SCOPED_TRACE(name);
        mat_cont_holder cont = test::contour(text), result;
        mat__cop_shape_t operand = {cont_shape(cont), MAT_COP_OP_UNION};
        ASSERT_EQ(mat__cop_do(&operand, 1, &result, nullptr), 0);
        mat__cop_shape_t trace = {{MAT_SHAPE_LINE, {}}, MAT_COP_OP_DIFF};
        // Runs along y = 20000, between two rows of holes that leave 15000 to 25000 free, and far
        // from the hole that is edited.
        trace.shape.s.line = {{{pitch, pitch}, {3 * pitch, pitch}}, {0, 2000}};
        operands_t operands = {{cont_shape(result), MAT_COP_OP_UNION}, trace};
        // Makes sure that the result is known before the edit; otherwise the comparison afterwards
        // would say nothing about edits.
        EXPECT_TRUE(is_patched(operands));
        mat__cont_rec_t *middle = nullptr;
        each_poly(result.cont, [&](mat__cont_rec_t *poly, int32_t) {
            const mat__limits_t &at = poly[1].e.lim.limits;
            if (at.x_min > side / 2 && at.x_max < side / 2 + pitch && at.y_min > side / 2 && !middle) middle = poly;
        });
        ASSERT_TRUE(middle);
        edit(middle);
        mat_cont_holder after;
        operate(operands, after);
    }
}

// The same where only a part is wanted: what was moved there counts.
TEST(far_polys, a_hole_that_was_moved_into_a_window) {
    constexpr int32_t n = 60;
    std::string text = box(0, 0, n * pitch, n * pitch, false);
    for (int32_t i = 0; i < n * n; ++i)
        text += " | " + slot(i / n * pitch + pitch / 2, i % n * pitch + pitch / 2, 5000, 0, true);
    mat_cont_holder cont = test::contour(text), known, result;
    mat__cop_shape_t operand = {cont_shape(cont), MAT_COP_OP_UNION};
    ASSERT_EQ(mat__cop_do(&operand, 1, &known, nullptr), 0);
    mat__cont_rec_t *far = nullptr;
    each_poly(known.cont, [&](mat__cont_rec_t *poly, int32_t) {
        if (poly[1].e.lim.limits.x_min > n / 2 * pitch && poly[1].e.lim.limits.y_min > n / 2 * pitch && !far)
            far = poly;
    });
    ASSERT_TRUE(far);
    mat__trans_t move = {};
    // Brings the lower left corner of the hole's box to 135000 in both directions. Its centre is
    // then at 140000, 140000, midway between four holes whose centres are about 14142 away, so
    // with radii of 5000 it touches none of them.
    move.offset = {7 * pitch - 5000 - far[1].e.lim.limits.x_min, 7 * pitch - 5000 - far[1].e.lim.limits.y_min};
    ASSERT_EQ(mat__cont_trans(far, &move), 0);
    mat__cop_shape_t window = {{MAT_SHAPE_RECT, {}}, MAT_COP_OP_INTERSECT};
    window.shape.s.rect = {{5 * pitch, 5 * pitch}, 4 * pitch, 4 * pitch};
    operands_t operands = {{cont_shape(known), MAT_COP_OP_UNION}, window};
    operate(operands, result);
}

// ---- Odd neighbours ----

namespace {

mat__cop_shape_t trace(int32_t x, int32_t y, int32_t x2, int32_t y2, uint32_t r, int16_t op) {
    mat__cop_shape_t operand = {{MAT_SHAPE_LINE, {}}, op};
    operand.shape.s.line = {{{x, y}, {x2, y2}}, {0, r}};
    return operand;
}

// Many islands, or a board with many holes, beside something else.
std::string islands_and(const std::string &more) {
    std::string text = more;
    for (int32_t i = 0; i < across * across; ++i)
        text += " | " + box(i / across * pitch, i % across * pitch, 8000, 8000, false);
    return text;
}
std::string holes_and(const std::string &more) {
    // The board reaches down to -80000 while the rows of holes begin at 4000, so there is a free
    // strip at negative y for what the caller adds.
    std::string text = box(0, -4 * pitch, across * pitch, (across + 4) * pitch, false) + " | " + more;
    for (int32_t i = 0; i < across * across; ++i)
        text += " | " + slot(i / across * pitch + 9000, i % across * pitch + 9000, 5000, 0, true);
    return text;
}

// Both on a result and on the contour as it was made.
void operate_on(const std::string &text, const operands_t &others, int32_t prec_b = 1) {
    // known is the union of made alone. Running the others on both covers the way for known
    // results and the one for new contours, with the same prec_b throughout.
    mat_cont_holder made = test::contour(text), known;
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.prec_b = prec_b;
    mat__cop_shape_t operand = {cont_shape(made), MAT_COP_OP_UNION};
    ASSERT_EQ(mat__cop_do(&operand, 1, &known, &setup), 0);
    for (const mat__cont_rec_t *first : {known.cont, made.cont}) {
        SCOPED_TRACE(first == known ? "a result" : "a new contour");
        operands_t operands = {{cont_shape(first), MAT_COP_OP_UNION}};
        operands.insert(operands.end(), others.begin(), others.end());
        mat_cont_holder result;
        operate(operands, result, prec_b);
    }
}

}  // namespace

// A list of two points has no area, so it cuts nothing down.
TEST(far_polys, an_intersection_without_area) {
    mat__point_t points[] = {{3 * pitch, 3 * pitch}, {5 * pitch, 3 * pitch}};
    mat__cop_shape_t none = {{MAT_SHAPE_POLY, {}}, MAT_COP_OP_INTERSECT};
    none.shape.s.poly = {points, 2, 2, {0, 0}};
    operate_on(holes_and(slot(pitch, -pitch, 5000, 0, true)), {none});
}

TEST(far_polys, a_ring_around_the_first_island) {
    operands_t ring;
    // The island spans -20000 to -12000 and the ring's centre lines run at -24000 and -8000, 4000
    // away from it. Inside the ring the island that stood first is no longer an outer one, which
    // operate() would notice at the head of a result.
    const int32_t a = -pitch - 4000, b = -pitch + 12000;
    for (const auto &[x, y, x2, y2] : {mat__limits_t{a, a, a, b}, {a, b, b, b}, {b, b, b, a}, {b, a, a, a}})
        ring.push_back(trace(x, y, x2, y2, 500, MAT_COP_OP_UNION));
    operate_on(islands_and(box(-pitch, -pitch, 8000, 8000, false)), ring);
}

//    +--------------+      By its box the hole's long side is near the trace, but none of the steps between them is:
//    |  +-----+   _|       one may not go through the engine without the other.
//    |  |   /    _|   /
//    |  | /     _|  /
//    |  +      |  /  trace
TEST(far_polys, a_hole_behind_a_stepped_side) {
    const int32_t x = 30 * pitch;
    std::ostringstream island, hole, around, pad;
    island << x << ",0 " << x << ",100000 " << x + 100000 << ",100000";
    around << x << ",0";
    for (int32_t i = 1; i < 100; ++i) {
        // Zigzags by 100 units along the diagonal. Both lists visit the same points in opposite
        // order, as i and 100 - i are odd together: i = 1 here and i = 99 in around both give x +
        // 99100, 99000.
        island << ' ' << x + (100 - i) * 1000 + i % 2 * 100 << ',' << (100 - i) * 1000;
        around << ' ' << x + i * 1000 + i % 2 * 100 << ',' << i * 1000;
    }
    around << ' ' << x + 100000 << ",100000 " << x << ",100000";
    hole << x + 20000 << ",24000 " << x + 60000 << ",64000 " << x + 20000 << ",64000";
    pad << x + 20000 << ",24000 " << x + 20000 << ",64000 " << x + 60000 << ",64000";
    const std::string with_hole = island.str() + " | " + hole.str();
    const std::string with_pad = box(x - 5000, -5000, 200000, 200000, false) + " | " + around.str() + " | " + pad.str();
    for (const int16_t op : {MAT_COP_OP_UNION, MAT_COP_OP_DIFF}) {
        const mat__cop_shape_t along = trace(x + 32000, 28000, x + 52000, 48000, 500, op);
        operate_on(islands_and(with_hole), {along});
        operate_on(islands_and(with_pad), {along});
    }
}

// The centre of such an arc moves, and the arc reaches farther than its ends.
TEST(far_polys, an_arc_whose_ends_lie_unlike_far_from_its_centre) {
    const int32_t x = 3 * pitch, y = -2 * pitch;
    mat_cont_holder disc = test::contour(slot(x, y, 10000, 0, false));
    // Record 4 is the disc's first edge. The arc's start lies 10000 from the centre and its end
    // about 10019.5, and it goes the long way round, clockwise. The small hole begins 10150 above
    // the centre, just beyond that reach.
    disc[4] = curve_rec({x + 10000, y}, {x + 10007, y + 500}, {x, y}, true);
    disc[5] = seg_rec({x + 10007, y + 500}, {x + 10000, y});
    operate_on(holes_and(slot(x, y + 10250, 100, 0, true)), {{cont_shape(disc), MAT_COP_OP_DIFF}});
}

// What is left of a hole's side becomes its chord, but not where that would pass over the island in the hole.
TEST(far_polys, an_island_under_an_arc_that_is_cut_short) {
    const int32_t x = 3 * pitch, y = -2 * pitch, r = 5000;
    operands_t others(2, {{MAT_SHAPE_RECT, {}}, MAT_COP_OP_UNION});
    // The two rectangles cover the hole's right rim but for the 420 units above and below its
    // middle.
    others[0].shape.s.rect = {{x + r - 500, y + 420}, 1500, 600};
    others[1].shape.s.rect = {{x + r - 500, y - 1020}, 1500, 600};
    // The arc that remains bulges by about 17.7, so its chord runs near x + 4982. The island's tip
    // lies at x + 4991, 4988 or 4985, between chord and arc, so the chord would cut it off in all
    // three cases. The prec_b of 20 is larger than that bulge.
    for (const int32_t gap : {9, 12, 15}) {
        std::ostringstream island;
        island << x << ',' << y - 100 << ' ' << x << ',' << y + 100 << ' ' << x + r - gap << ',' << y;
        operate_on(holes_and(slot(x, y, r, 0, true) + " | " + island.str()), others, 20);
    }
}

// Where an island vanishes, the records behind it may turn out to be those of the other contour.
TEST(far_polys, contours_that_differ_in_the_last_island) {
    constexpr int32_t n = 60;
    std::string text, other;
    for (int32_t i = 0; i < n; ++i) {
        text += (i ? " | " : "") + box(i * pitch, 0, 8000, 8000, false);
        other += (i ? " | " : "") + box(i * pitch, 0, 8000, i < n - 1 ? 8000 : 7000, false);
    }
    mat_cont_holder first = test::contour(text), second = test::contour(other), a, b;
    mat__cop_shape_t operand = {cont_shape(first), MAT_COP_OP_UNION};
    ASSERT_EQ(mat__cop_do(&operand, 1, &a, nullptr), 0);
    operand.shape = cont_shape(second);
    ASSERT_EQ(mat__cop_do(&operand, 1, &b, nullptr), 0);
    // Removes one island a time, with a rectangle that is larger on all sides. The contours differ
    // in the height of the last island, 8000 against 7000, so when it is that one's turn both are
    // left with the same 59 islands.
    for (int32_t i = 0; i < n; ++i) {
        SCOPED_TRACE(i);
        mat__cop_shape_t cut = {{MAT_SHAPE_RECT, {}}, MAT_COP_OP_DIFF};
        cut.shape.s.rect = {{i * pitch - 100, -100}, 9000, 9000};
        for (const mat__cont_rec_t *cont : {b.cont, a.cont}) {
            operands_t operands = {{cont_shape(cont), MAT_COP_OP_UNION}, cut};
            mat_cont_holder result;
            operate(operands, result);
        }
    }
}

TEST(far_polys, every_bit_shows_in_a_print) {
    std::mt19937 random(1);
    std::vector<mat__cont_rec_t> records(300);
    uint32_t words[8];
    for (mat__cont_rec_t &rec : records) {
        // About a third of the words are zero and the others have no bits in the top byte, so the
        // print has to tell sparse records apart too.
        for (uint32_t &word : words)
            word = random() % 3 ? random() >> 8 : 0;
        std::memcpy(static_cast<void *>(&rec), words, sizeof words);
    }
    const int32_t n = int32_t(records.size());
    const mat_print print = mat_print_of(records.data(), n);
    std::vector<mat__cont_rec_t> copy(records.size());
    EXPECT_EQ(mat_copy_printed(records.data(), n, copy.data()), print);
    EXPECT_EQ(std::memcmp(static_cast<void *>(copy.data()), records.data(), 32 * records.size()), 0);
    for (int32_t i = 0; i < n; ++i) {
        for (int32_t bit = 0; bit < 256; ++bit) {
            // Flips one of the record's 256 bits and flips it back after the check, so a single
            // difference is tested at a time.
            char *byte = reinterpret_cast<char *>(&copy[i]) + bit / 8;
            *byte ^= char(1 << bit % 8);
            EXPECT_NE(mat_print_of(copy.data(), n), print) << i << ' ' << bit;
            *byte ^= char(1 << bit % 8);
        }
        // Swaps two records 128 places apart, wrapping round at 300, as 200 with 28. The print
        // therefore has to depend on where a record stands and not just on what it holds.
        std::swap(copy[i], copy[(i + 128) % n]);
        EXPECT_NE(mat_print_of(copy.data(), n), print) << i;
        std::swap(copy[i], copy[(i + 128) % n]);
    }
}

// A call inside another one finds nothing remembered, and must not harm what the outer one remembers.
TEST(far_polys, a_call_back_may_operate_too) {
    dice_t dice(3);
    static mat_cont_holder cont;
    cont.reset(result_of(dice).release());
    static const auto cut = [] {
        mat__cop_shape_t disc = {{MAT_SHAPE_CIRCLE, {}}, MAT_COP_OP_DIFF};
        disc.shape.s.circle = {{pitch, pitch}, pitch / 2};
        mat__cop_shape_t operands[2] = {{cont_shape(cont), MAT_COP_OP_UNION}, disc};
        mat_cont_holder result;
        EXPECT_EQ(mat__cop_do(operands, 2, &result, nullptr), 0);
        return only_in(cont, result) + only_in(result, cont);
    };
    static std::string alone, inside;
    alone = cut();
    // If the cut changed nothing, the comparisons below would hold between empty texts. inside
    // starts out empty, so the first of them also fails if the call-back never runs.
    EXPECT_NE(alone, "");
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.cb_interval = 1;
    setup.cb = [](int32_t, int32_t) {
        inside = cut();
        return 0;
    };
    operands_t operands = {{cont_shape(cont), MAT_COP_OP_UNION}, other(dice), other(dice)};
    mat_cont_holder result;
    ASSERT_EQ(mat__cop_do(operands.data(), 3, &result, &setup), 0);
    EXPECT_EQ(inside, alone);
    EXPECT_EQ(cut(), alone);
    cont.reset();
}
