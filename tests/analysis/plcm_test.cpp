// The placement check finds parts that were planted on pads, and the registration finds planted transformations.
#include "mat/plcm.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <span>

#include "mat/trans.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/contours.h"
#include "support/print.h"
#include "support/shapes.h"

namespace {

using test::circle, test::MIL, test::rect;
using test::moved;
using shapes_t = std::vector<mat__shape_t>;
using points_t = std::vector<mat__point_t>;

// The origin stays at zero, so the local point (0, 0) lands exactly on `at`, and the turn and the
// mirroring happen about that point. Tests that need another fixed point set `origin` themselves
// afterwards.
mat__trans_t placement(mat__point_t at, double degrees, int32_t mirror = 0) {
    mat__trans_t trans = {};
    trans.offset = at;
    trans.mirror = mirror;
    mat__trans_set_angle2(&trans, degrees, 0);
    return trans;
}

// Drill positions at least 50 mil apart: those of a real board, or scattered ones.
points_t positions(const std::string &name) {
    points_t all, apart;
    // The seed is fixed and the numbers are reduced with `%`, not with a library distribution, so
    // "generated" gives the same points in every run and with every standard library. The two
    // draws per point stand in a braced list, which is evaluated from left to right, so x and y
    // don't swap either.
    std::mt19937 random(7);
    if (name == "generated") {
        for (int32_t i = 0; i < 150; ++i)
            all.push_back({2000 * MIL + int32_t(random() % (1500 * MIL)), -int32_t(random() % (1500 * MIL))});
    } else {
        // The circle member is read without a look at the type of the shape, so a layer named here
        // must consist of round drills.
        for (const mat__cop_shape_t &drill : test::shapes_of(name))
            all.push_back(drill.shape.s.circle.pc);
    }
    for (const mat__point_t &p : all) {
        // Greedy and dependent on the order: a point is dropped when it is too near to one that
        // was kept, not to one that was dropped. Of points at 0, 40 and 80 mil on a line, 0 and 80
        // stay, since the 40 between them is already gone. A distance of exactly 50 mil is enough.
        if (std::ranges::none_of(apart, [&](auto &q) { return point_dist(p, q) < 50 * MIL; })) apart.push_back(p);
    }
    return apart;
}

// A body and round pins whose centres `trans` carries onto the given points.
shapes_t part_on(const points_t &points, const mat__trans_t &trans, int32_t r) {
    // Slot 0 is held free for the body, so pin i of the points becomes part[i + 1]. This offset
    // runs through all the tests below.
    shapes_t part(1);
    for (mat__point_t p : points) {
        // World to local is the inverse of the planting: a response whose transformation equals
        // `trans` brings each pin back to its point. The loop works on a copy of the point, so the
        // caller's list stays in board coordinates.
        mat__trans_world2local_p(&p, &trans);
        part.push_back(circle(p, r));
    }
    // The body is the box of the pins, so it can be filled in after they exist. There must be at
    // least one point, since &part[1] is taken without a check.
    mat__limits_t box;
    mat__trans_shapes_limits(&part[1], int32_t(points.size()), &box);
    mat__trans_limits2rect(&box, &part[0]);
    return part;
}

// The state of the module with a workspace of pads, for the length of a test.
struct board_t {
    shapes_t pads;
    explicit board_t(shapes_t shapes, const uint32_t *values = nullptr) : pads(std::move(shapes)) {
        // EXPECT and not ASSERT, because a failing ASSERT returns from the function, which
        // GoogleTest can't do in a constructor or destructor.
        EXPECT_EQ(mat__plcm_ctor(), 0);
        EXPECT_EQ(mat__plcm_set_workspace(pads.data(), values, int32_t(pads.size())), 0);
    }
    ~board_t() { EXPECT_EQ(mat__plcm_dtor(), 0); }
};

shapes_t round_pads(const points_t &points, int32_t r) {
    shapes_t pads;
    for (const mat__point_t &p : points)
        pads.push_back(circle(p, r));
    return pads;
}

// Takes over the array of the set: `owner` releases it on return, after the result has been copied
// out. The caller must not free or read set.r afterwards.
std::vector<mat__plcm_resp_t> taken(const mat__plcm_resp_set_t &set) {
    const mat_array<mat__plcm_resp_t> owner(set.r);
    return {set.r, set.r + set.num};
}

// `part` has the body at index 0, but `types` has entries for the pins alone: types[i] belongs to
// part[i + 1]. The count passed on still includes the body. Since a status other than 0 is
// reported as a test failure here, tests that expect an error call mat__plcm_check directly.
std::vector<mat__plcm_resp_t> check(const shapes_t &part, mat__point_t pos, double angle = 0, int32_t mirror = 0,
                                    const mat__plcm_hints_t &hints = {}, const uint32_t *types = nullptr) {
    mat__plcm_resp_set_t set = {};
    EXPECT_EQ(mat__plcm_check(part.data(), types, int32_t(part.size()), pos, angle, mirror, &hints, &set), 0);
    return taken(set);
}

// How far the pins of a response lie from where they were planted.
double error_of(const mat__plcm_resp_t &resp, const shapes_t &part, const mat__trans_t &planted) {
    double error = 0;
    for (size_t i = 1; i < part.size(); ++i) {
        mat__point_t centre;
        mat__trans_shape_center(&part[i], &centre);
        error = std::max(error, point_dist(moved(centre, resp.trans), moved(centre, planted)));
    }
    return error;
}

double least_error(const std::vector<mat__plcm_resp_t> &responses, const shapes_t &part, const mat__trans_t &planted) {
    // With no responses the huge start value is returned, so an EXPECT_LE on the result fails
    // without a separate test for an empty list.
    double least = 1e300;
    for (const mat__plcm_resp_t &resp : responses)
        least = std::min(least, error_of(resp, part, planted));
    return least;
}

constexpr mat__point_t AT = {3000 * MIL, -1000 * MIL};
// The box of these four points reaches 100 mil to the left and right of AT and 150 mil up and
// down, so AT is its centre. No turn by 90, 180 or 270 degrees carries the set onto itself, so a
// full match has one orientation.
const points_t CORNER = {
    {AT.x - 100 * MIL, AT.y}, {AT.x + 100 * MIL, AT.y}, {AT.x + 100 * MIL, AT.y + 150 * MIL}, {AT.x, AT.y - 150 * MIL}};

}  // namespace

TEST(plcm, a_planted_part_is_found_in_every_orientation) {
    for (const std::string &name : test::layers({"hub-drills", "card-drills", "kit-drills"})) {
        points_t points = positions(name);
        const board_t board(round_pads(points, 10 * MIL));
        // The counters run at different periods to mix the cases: four angles, two sides and 2 to
        // 8 pins. For k = 13 the angle is 90, the part is mirrored (13 / 4 = 3, an odd number) and
        // has 2 + 6 = 8 pins. The layer must therefore offer at least 8 positions.
        for (int32_t k = 0; k < 24; ++k) {
            SCOPED_TRACE(name + " " + std::to_string(k));
            // Read from the board and not from `points`, because `points` is sorted anew in each
            // round while the pads keep their order.
            const mat__point_t seed = board.pads[k * 7 % points.size()].s.circle.pc;
            // The nearest neighbours of the seed become the pins, with the seed itself first at
            // distance 0. Ties are common on real boards and the sort isn't stable, so x and y
            // settle them and the choice of pins is reproducible.
            std::ranges::sort(points, {}, [&](auto &p) { return std::tuple(point_dist(p, seed), p.x, p.y); });
            const points_t pins(points.begin(), points.begin() + 2 + k % 7);
            mat__limits_t box = MAT_NO_LIMITS;
            for (const mat__point_t &p : pins)
                widen(box, p);
            const double angle = 90 * (k % 4);
            const int32_t mirror = k / 4 % 2;
            const mat__trans_t planted = placement(centre_of(box), angle, mirror);
            const shapes_t part = part_on(pins, planted, 10 * MIL);
            const mat__point_t pos = planted.offset;

            // The same pins on the board are described from three origins: the centre of their
            // box, a pin, and a corner of the box. The part is rebuilt for each, so the local
            // coordinates differ while the expected copper doesn't.
            for (const mat__point_t origin : {pos, pins[0], {box.x_min, box.y_max}}) {
                const mat__trans_t at_origin = placement(origin, angle, mirror);
                const shapes_t given = part_on(pins, at_origin, 10 * MIL);
                const auto exact = check(given, origin, angle, mirror);
                ASSERT_FALSE(exact.empty());
                EXPECT_EQ(exact[0].quality, 9998);
                EXPECT_EQ(error_of(exact[0], given, at_origin), 0);
                // Best first is a promise that other tests build on when they look at the first
                // response alone.
                EXPECT_TRUE(std::ranges::is_sorted(exact, std::greater(), &mat__plcm_resp_t::quality));
            }

            // Here the given position is off by 2 mil. Pins may also fit on neighbouring drills,
            // so the planted place needs to be among the responses but not at their head.
            EXPECT_LE(least_error(check(part, {pos.x + 2 * MIL, pos.y}, angle, mirror), part, planted), 10);
            // An error of 30 mil is searched with a tolerance of 100 mil, which takes both fields:
            // `use_tol` announces that `tol` is set.
            mat__plcm_hints_t wide = {};
            wide.use_tol = 1;
            wide.tol = 100 * MIL;
            EXPECT_LE(least_error(check(part, {pos.x, pos.y - 30 * MIL}, angle, mirror, wide), part, planted), 10);
        }
    }
}

TEST(plcm, rectangular_pins_at_a_free_angle_and_a_body_of_points) {
    const mat__trans_t planted = placement(AT, 30);
    mat__point_t outline[] = {{-90 * MIL, -90 * MIL}, {-90 * MIL, 90 * MIL}, {90 * MIL, 0}};
    shapes_t part = {blank_shape(MAT_SHAPE_POLY)}, pads;
    // The polygon refers to `outline` and doesn't own it, which is why the points can be compared
    // after the search to see that they weren't transformed in place.
    part[0].s.poly = {outline, 3, 3, {0, 0}};
    for (const mat__point_t p : {mat__point_t{-80 * MIL, 0}, {80 * MIL, 0}, {80 * MIL, 60 * MIL}}) {
        part.push_back(rect({p.x - 10 * MIL, p.y - 5 * MIL}, 20 * MIL, 10 * MIL));
        // A pin of 20 by 10 mil has a half diagonal of about 11.2 mil, so it fits into the round
        // pad of radius 15 at any angle. Pins are stored in the part's coordinates, pads are
        // carried onto the board.
        pads.push_back(circle(moved(p, planted), 15 * MIL));
    }
    const board_t board(pads);
    const auto found = check(part, AT, 30);
    ASSERT_FALSE(found.empty());
    EXPECT_LE(error_of(found[0], part, planted), 3);
    EXPECT_EQ(found[0].out, 0);
    EXPECT_EQ(outline[2], (mat__point_t{90 * MIL, 0})) << "the host's points stay where they are";

    const mat__plcm_hints_t hints = {};
    // The lambda is run with allocations that fail, so a status other than 0 is a valid outcome
    // and has to be returned to the helper. That rules out check(), which expects 0. The array is
    // freed on both paths.
    test::expect_survives_failing_allocations([&] {
        mat__plcm_resp_set_t set = {};
        const int32_t status = mat__plcm_check(part.data(), nullptr, 4, AT, 30, 0, &hints, &set);
        if (status == 0) {
            EXPECT_EQ(set.num, int32_t(found.size())) << "a failed check leaves no response behind";
        }
        FREE_ARRAY(set.r);
        return status;
    });
}

// The box of the pin's arcs is rounded, here to a unit short of the part's origin.
TEST(plcm, a_curved_pin_may_end_at_the_origin_of_its_part) {
    const mat_cont_holder pad =
        test::contour("61133719,-42659993>61149275,-42644437 61133719,-42628880 61328880,-42433719>61344437,-42449275 "
                      "61359993,-42433719 61484444,-42558169>61468887,-42573726 61484444,-42589282 "
                      "61289282,-42784444>61273726,-42768887 61258169,-42784444");
    const mat_cont_holder pin = test::copy_of(pad);
    mat__trans_t to_part = {};
    // The arc about (61468887, -42573726) has a radius of about 22000.9, so the contour ends on
    // the right at about 61490887.9. The arc about (61273726, -42768887) ends below at about
    // -42790887.9. After the move both edges thus lie within a unit of 0, where rounding decides
    // on which side of the origin the box ends.
    to_part.origin = {61490888, -42790888};
    ASSERT_EQ(mat__cont_trans(pin, &to_part), 0);
    // The shape refers to the contour in `pad`, which is declared earlier and so outlives the
    // board.
    const board_t board({cont_shape(pad), circle(AT, MIL)});
    EXPECT_FALSE(check({rect({-200000, 100000}, 50000, 50000), cont_shape(pin)}, to_part.origin).empty());
}

TEST(plcm, which_pads_a_pin_may_take) {
    const shapes_t part = part_on(CORNER, placement(AT, 0), 10 * MIL);
    const mat__point_t p = CORNER[2];
    const mat__shape_t usual = circle(p, 12 * MIL), oblong = rect({p.x - 20 * MIL, p.y - 12 * MIL}, 40 * MIL, 24 * MIL);
    // Each row replaces the pad and the types at CORNER[2], the other three pins keep a plain pad.
    // The pin has a radius of 10 mil. The plane's centre is about 1556 mil away, so with its
    // radius of 1600 it covers the whole pin and is refused all the same. Types are bit masks: 17
    // and 16 share a bit, 1 and 16 don't, and two zeros match.
    const struct {
        const char *name;
        mat__shape_t pad;
        uint32_t pad_type, pin_type;
        uint8_t any_shape;
        int32_t misses;
        int32_t pads_mismatch;  // -1: no placement
    } cases[] = {
        {"round on round", usual, 0, 0, 0, 0, 0},
        {"round on square", test::square(p, 12 * MIL), 0, 0, 0, 0, 1},
        {"round on oblong", oblong, 0, 0, 0, 0, -1},
        {"round on oblong, any shape", oblong, 0, 0, 1, 0, 1},
        {"under half its size", circle(p, 4 * MIL), 0, 0, 0, 0, -1},
        {"a plane", circle({p.x + 1100 * MIL, p.y + 1100 * MIL}, 1600 * MIL), 0, 0, 0, 0, -1},
        {"masks share a bit", usual, 17, 16, 0, 0, 0},
        {"masks share none", usual, 1, 16, 0, 0, -1},
        {"a special pad in place of a miss", usual, 8, 2, 0, 2, 0},
        {"no pad, one miss allowed", circle({0, 0}, MIL), 0, 0, 0, 1, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        shapes_t pads = round_pads(CORNER, 12 * MIL);
        pads[2] = c.pad;
        // Index 2 is right for both lists, because `types` has no entry for the body: the pin at
        // CORNER[2] is part[3] but types[2].
        const uint32_t values[] = {0, 0, c.pad_type, 0}, types[] = {0, 0, c.pin_type, 0};
        const board_t board(pads, values);
        mat__plcm_hints_t hints = {};
        hints.any_shape = c.any_shape;
        hints.misses = c.misses;
        const auto found = check(part, AT, 0, 0, hints, types);
        ASSERT_EQ(found.empty(), c.pads_mismatch < 0);
        if (found.empty()) continue;
        EXPECT_EQ(found[0].pads_mismatch, c.pads_mismatch);
        // `out` is 1 in the row that has no pad under the pin. The special pad shares no bit with
        // its pin either, but with two misses allowed it must be reported with `out` at 0.
        EXPECT_EQ(found[0].out, c.misses == 1);
    }
}

// Each case is tried with its pads in every order. All sizes are in mils.
TEST(plcm, the_order_of_the_pads_does_not_matter) {
    const points_t pins = {{0, 0}, {40 * MIL, 0}, {0, 40 * MIL}, {15 * MIL, 20 * MIL}};
    // An empty transformation leaves the points as they are, so the part is described in board
    // coordinates and the right answer is the identity, whatever position the case passes in.
    const shapes_t part = part_on(pins, {}, 5 * MIL);
    const auto pad = [](int32_t x, int32_t y, int32_t r) { return circle({x * MIL, y * MIL}, r * MIL); };
    // In the first case the position is the centre of the 2 mil pad and lies 10 mil outside the
    // edge of the large one. In the second it lies 6 mil from the centre of a pad with radius 10,
    // thus on it, and 13 mil from the small one. In the last two, types 8 and 1 share no bit with
    // the pins' type 2. With one miss allowed, two special pads are accepted and three are not.
    const struct {
        const char *name;
        shapes_t others;  // besides a pad under each pin
        std::vector<uint32_t> pad_types;
        mat__point_t pos;
        int32_t misses;
        int32_t out;  // -1: no placement
    } cases[] = {
        {"a small pad at the position", {pad(70, 20, 2), pad(140, 20, 60)}, {}, {70, 20}, 0, -1},
        {"a large pad at the position", {pad(58, 20, 10), pad(52, 33, 2)}, {}, {52, 20}, 0, 0},
        {"two special pads", {pad(54, 0, 6), pad(0, 54, 6)}, {0, 8, 8, 0, 1, 1}, {0, 0}, 1, 1},
        {"three special pads", {pad(54, 0, 6), pad(0, 54, 6)}, {0, 8, 8, 8, 1, 1}, {0, 0}, 1, -1},
    };
    for (const auto &c : cases) {
        shapes_t given = round_pads(pins, 6 * MIL);
        given.insert(given.end(), c.others.begin(), c.others.end());
        std::vector<int32_t> order(given.size());
        // Starting from the sorted order is what makes next_permutation visit all of them: 6 pads
        // give 720 orders per case.
        std::iota(order.begin(), order.end(), 0);
        do {
            SCOPED_TRACE(c.name + (" " + testing::PrintToString(order)));
            shapes_t pads;
            std::vector<uint32_t> pad_types;
            // Types are picked with the same index as the pads, so each type travels with its pad
            // through the permutation.
            for (const int32_t i : order) {
                pads.push_back(given[i]);
                pad_types.push_back(c.pad_types.empty() ? 0 : c.pad_types[i]);
            }
            const board_t board(pads, pad_types.data());
            mat__plcm_hints_t hints = {};
            hints.misses = c.misses;
            const uint32_t fixed[] = {2, 2, 2, 2};
            const auto found = check(part, {c.pos.x * MIL, c.pos.y * MIL}, 0, 0, hints, fixed);
            ASSERT_EQ(found.empty(), c.out < 0);
            // In a do-while loop `continue` goes to the condition, so the next order is still
            // produced.
            if (found.empty()) continue;
            EXPECT_EQ(error_of(found[0], part, {}), 0);
            EXPECT_EQ(found[0].out, c.out);
        } while (std::ranges::next_permutation(order).found);
    }
}

// Pins lie within both, so the earlier pads of the list determine the placement.
TEST(plcm, vias_listed_after_the_pads_do_not_move_a_part) {
    shapes_t pads = round_pads(CORNER, 30 * MIL);
    // The via's centre is 5 mil from that of the pin (4 and 3 along the axes), and 5 + 10 = 15
    // stays within its radius of 16. A placement centred on the vias would also be valid, and the
    // error of 0 below rules it out.
    for (const mat__point_t &p : CORNER)
        pads.push_back(circle({p.x - 4 * MIL, p.y + 3 * MIL}, 16 * MIL));
    const board_t board(pads);
    const mat__trans_t planted = placement(AT, 0);
    const shapes_t part = part_on(CORNER, planted, 10 * MIL);
    const auto found = check(part, AT);
    ASSERT_FALSE(found.empty());
    EXPECT_EQ(error_of(found[0], part, planted), 0);
}

// Each side of the part determines only the place along it, where its pads are as wide as the pins.
TEST(plcm, a_part_with_four_rows_is_found_on_pads_that_are_longer_outward) {
    constexpr int32_t PINS = 11, PITCH = 50 * MIL, WIDTH = 20 * MIL, INNER = 270 * MIL, OUTER = 330 * MIL;
    // Lengthening a pad outward moves its centre by half as much: 0.5, 3, 1.5 and 13.5 mil on the
    // four sides. Averaging the centres over all pins would shift the part by (13.5 - 3) / 4,
    // about 2.6 mil, along the axis of sides 1 and 3. The check must find the true place instead.
    const int32_t longer[] = {MIL, 6 * MIL, 3 * MIL, 27 * MIL};
    shapes_t part = {rect({-INNER, -INNER}, 2 * INNER, 2 * INNER)}, pads;
    for (int32_t side = 0; side < 4; ++side) {
        for (int32_t i = 0; i < PINS; ++i) {
            // Each row is built on the right side, with pin indices from -5 to 5 around the
            // middle, and then turned into place. Pin and pad start from the same corner, so their
            // inner edges coincide and the extra length points away from the body.
            const mat__point_t corner = {INNER, (i - PINS / 2) * PITCH - WIDTH / 2};
            part.push_back(rect(corner, OUTER - INNER, WIDTH));
            pads.push_back(rect(corner, OUTER - INNER + longer[side], WIDTH));
            const mat__trans_t on_part = placement({0, 0}, 90 * side), on_board = placement(AT, 90 * side);
            ASSERT_EQ(mat__trans_shape2(&part.back(), &on_part) + mat__trans_shape2(&pads.back(), &on_board), 0);
        }
    }
    const board_t board(pads);
    for (const int32_t off : {0, 1, -5, 8}) {
        const auto found = check(part, {AT.x + off * MIL, AT.y - off * MIL});
        ASSERT_FALSE(found.empty());
        // The limit of 10 is in plain coordinate units, while the offsets tried are in mils.
        EXPECT_LE(error_of(found[0], part, placement(AT, 0)), 10) << off;
        EXPECT_GE(found[0].quality, 9500) << off;
    }
}

// The pads of the other two pins are larger and lie beside them.
TEST(plcm, pins_that_determine_the_position_lie_on_their_pads) {
    shapes_t pads = round_pads(CORNER, 12 * MIL);
    // These pads are 9 mil off but have a radius of 22, so the pins still lie within them (9 + 10
    // = 19). Averaging all four pads would move the part by 4.5 mil, yet pins 0 and 3 have just 2
    // mil of play in theirs.
    for (const size_t i : {1, 2})
        pads[i] = circle({CORNER[i].x + 9 * MIL, CORNER[i].y}, 22 * MIL);
    const board_t board(pads);
    const mat__trans_t planted = placement(AT, 0);
    const shapes_t part = part_on(CORNER, planted, 10 * MIL);
    // The nonzero types pick pins 0 and 3, the ones whose pads are centred, as those that
    // determine the position.
    const uint32_t types[] = {2, 0, 0, 2};
    const auto found = check(part, {AT.x + 2 * MIL, AT.y}, 0, 0, {}, types);
    ASSERT_FALSE(found.empty());
    EXPECT_LE(error_of(found[0], part, planted), 10);
}

// The component's origin lies far from its pin, so only the expected position leads to the pad.
TEST(plcm, a_pin_on_a_special_pad_counts_once) {
    // Types 8 and 2 share no bit, so the pin can use this pad solely as a special one, at the cost
    // of the single miss that is allowed. Were the pin charged twice, the limit would be exceeded
    // and nothing found.
    const uint32_t special = 8, fixed = 2;
    const board_t board({circle(AT, 12 * MIL)}, &special);
    const mat__point_t origin = {AT.x - 500 * MIL, AT.y};
    mat__plcm_hints_t hints = {};
    hints.misses = 1;
    EXPECT_FALSE(check(part_on({AT}, placement(origin, 0), 10 * MIL), origin, 0, 0, hints, &fixed).empty());
}

TEST(plcm, marked_and_used_pads_are_avoided) {
    const mat__trans_t planted = placement(AT, 0);
    // mat__plcm_mark_id takes no transformation, so its shapes are given in board coordinates.
    // mat__plcm_mark_used gets the part in its own coordinates together with the placement.
    const shapes_t part = part_on(CORNER, planted, 10 * MIL), placed = part_on(CORNER, {}, 10 * MIL);
    const board_t board(round_pads(CORNER, 12 * MIL));
    ASSERT_EQ(mat__plcm_mark_id(placed.data(), 5, 7), 0);

    mat__plcm_hints_t hints = {};
    hints.id = 8;
    EXPECT_TRUE(check(part, AT, 0, 0, hints).empty());
    hints.id = 7;
    EXPECT_FALSE(check(part, AT, 0, 0, hints).empty());
    // A pad that has an id can't be claimed with another one.
    EXPECT_EQ(mat__plcm_mark_id(placed.data(), 5, 9), MAT_PLCM_ERR_ARGUMENT);

    EXPECT_EQ(mat__plcm_mark_used(part.data(), nullptr, 5, &planted), 0);
    EXPECT_EQ(mat__plcm_mark_used(part.data(), nullptr, 5, &planted), MAT_PLCM_ERR_ARGUMENT);
    // Use outweighs the id: with the matching id 7, which found a placement a moment ago, the pads
    // are now refused.
    EXPECT_TRUE(check(part, AT, 0, 0, hints).empty());
}

TEST(plcm, a_pad_under_two_pins_is_used_once) {
    const mat__trans_t planted = placement(AT, 0);
    const shapes_t part = part_on({AT, {AT.x + 20 * MIL, AT.y}, {AT.x - 20 * MIL, AT.y}}, planted, 5 * MIL);
    const board_t board(round_pads({AT}, 40 * MIL));
    mat__plcm_hints_t hints = {};
    // All three pins lie within the pad (20 + 5 < 40), but it serves one of them, so the other two
    // need the two misses.
    hints.misses = 2;
    ASSERT_FALSE(check(part, AT, 0, 0, hints).empty());

    // Marking succeeds although the pad lies under three pins of the same part. A repeated marking
    // by one call must be told apart from a second call, which is an error as the test above
    // shows.
    EXPECT_EQ(mat__plcm_mark_used(part.data(), nullptr, 4, &planted), 0);
    EXPECT_TRUE(check(part, AT, 0, 0, hints).empty());
}

TEST(plcm, the_reference_of_the_first_pin_decides_between_symmetric_placements) {
    const points_t ends = {CORNER[0], CORNER[1]};
    const shapes_t part = part_on(ends, placement(AT, 0), 10 * MIL);
    // The pins stand in reverse order, so the first pin of the previous component is at the right
    // end. With two equal pins both directions fit the pads, and this reference tips the choice to
    // a half turn. `trans.angle` counts quarter turns, hence 2.
    shapes_t previous = part_on({ends[1], ends[0]}, {}, 10 * MIL);
    const board_t board(round_pads(ends, 12 * MIL));
    EXPECT_EQ(check(part, AT).at(0).trans.angle, 0);

    mat__plcm_hints_t hints = {};
    hints.shapes = previous.data();
    hints.num_shapes = 3;
    hints.pin1_ref = 1;
    EXPECT_EQ(check(part, AT, 0, 0, hints).at(0).trans.angle, 2);

    mat__plcm_resp_set_t set = {};
    // The previous component has a body and two pins. Index 0 was accepted above, 2 points past
    // the last pin, and a list with nothing but the body has no pin to refer to.
    hints.ref_index = 2;
    EXPECT_EQ(mat__plcm_check(part.data(), nullptr, 3, AT, 0, 0, &hints, &set), MAT_PLCM_ERR_ARGUMENT);
    hints.ref_index = 0;
    hints.num_shapes = 1;
    EXPECT_EQ(mat__plcm_check(part.data(), nullptr, 3, AT, 0, 0, &hints, &set), MAT_PLCM_ERR_ARGUMENT);
}

TEST(plcm, a_pattern_is_found_at_each_quarter_turn_that_fits) {
    const points_t square = {
        {AT.x - 50 * MIL, AT.y}, {AT.x, AT.y + 50 * MIL}, {AT.x + 50 * MIL, AT.y}, {AT.x, AT.y - 50 * MIL}};
    const shapes_t pattern = part_on(square, placement(AT, 0), 10 * MIL);
    const board_t board(round_pads(square, 12 * MIL));
    mat__plcm_resp_set_t set = {};
    ASSERT_EQ(mat__plcm_check_pattern(pattern.data(), 5, AT, 5 * MIL, &set), 0);
    const auto found = taken(set);
    // An ASSERT, since the loop indexes four responses. The errors are measured pin by pin, so the
    // loop also fixes the order of the responses: 0, 90, 180, 270 degrees.
    ASSERT_EQ(found.size(), 4u);
    for (int32_t i = 0; i < 4; ++i)
        EXPECT_EQ(error_of(found[i], pattern, placement(AT, 90 * i)), 0);
}

TEST(plcm, a_pattern_is_found_however_it_was_turned) {
    const shapes_t boards[] = {{circle({0, -20 * MIL}, 20 * MIL), circle({20 * MIL, -80 * MIL}, 30 * MIL)},
                               {circle({5 * MIL, -46 * MIL}, 25 * MIL), circle({0, 36 * MIL}, 35 * MIL),
                                circle({100 * MIL, 36 * MIL}, 35 * MIL)}};
    for (const shapes_t &pads : boards) {
        const board_t board(pads);
        for (int32_t quarter = 0; quarter < 4; ++quarter) {
            const mat__trans_t planted = placement({10 * MIL, -30 * MIL}, 90 * quarter);
            // The pins are made with radius 0 and then get the radius of their own pad, because
            // part_on gives one radius to all. The search isn't told an angle, so each of the four
            // quarters has to be discovered.
            shapes_t pattern = part_on({pads[0].s.circle.pc, pads[1].s.circle.pc}, planted, 0);
            for (int32_t pin = 0; pin < 2; ++pin)
                pattern[pin + 1].s.circle.r = pads[pin].s.circle.r;
            mat__plcm_resp_set_t set = {};
            ASSERT_EQ(mat__plcm_check_pattern(pattern.data(), 3, planted.offset, 50 * MIL, &set), 0);
            EXPECT_EQ(least_error(taken(set), pattern, planted), 0) << pads.size() << " pads, quarter " << quarter;
        }
    }
}

// Turned by 90 degrees, every pin still touches a pad. The moves that are tried and refused there must not lead away.
TEST(plcm, a_placement_beside_the_pads_does_not_come_first) {
    const shapes_t pads = {circle({40 * MIL, 20 * MIL}, 30 * MIL), circle({-60 * MIL, -60 * MIL}, 20 * MIL),
                           circle({-100 * MIL, 40 * MIL}, 25 * MIL)};
    shapes_t part = {rect({-125 * MIL, -80 * MIL}, 195 * MIL, 145 * MIL)};
    // The pins are copies of the pads, so the identity fits perfectly and is the expected answer.
    // The position passed in is about 36 mil away from it, which gives the turned placement a
    // chance to be tried.
    part.insert(part.end(), pads.begin(), pads.end());
    const board_t board(pads);
    // at() throws on an empty result, which fails the test instead of reading past the end.
    EXPECT_LE(error_of(check(part, {-30 * MIL, -20 * MIL}).at(0), part, {}), 2);
}

TEST(plcm, a_wire_is_stretched_until_it_fits) {
    const board_t board(round_pads({{AT.x, AT.y - 80 * MIL}, {AT.x, AT.y + 80 * MIL}}, 4 * MIL));
    const shapes_t given = part_on({{-20 * MIL, 0}, {20 * MIL, 0}}, {}, 3 * MIL);
    mat__plcm_hints_t hints = {};
    // Each run starts from a fresh copy, because the call takes the wire as writable. The
    // distances rise from 100 mil in steps of 20, and the pads are 160 mil apart: an end at 140
    // stops too early and leaves `pin_dist` at -1, an end at 200 lets 160 be reached.
    const auto run = [&](int32_t end_dist, int32_t &pin_dist) {
        shapes_t wire = given;
        mat__plcm_resp_set_t set = {};
        EXPECT_EQ(mat__plcm_check_wire(wire.data(), nullptr, 3, AT, 90, 0, -1, &hints, 100 * MIL, 20 * MIL, end_dist,
                                       &set, &pin_dist),
                  0);
        return taken(set);
    };
    int32_t pin_dist = -1;
    EXPECT_TRUE(run(140 * MIL, pin_dist).empty());
    EXPECT_EQ(pin_dist, -1);
    EXPECT_EQ(run(200 * MIL, pin_dist).at(0).trans.angle, 1);
    EXPECT_EQ(pin_dist, 160 * MIL);
}

// Its pins lie on the pads long before they reach the centres.
TEST(plcm, a_wire_gets_the_distance_of_its_pads) {
    const board_t board(round_pads({{AT.x - 75 * MIL, AT.y}, {AT.x + 75 * MIL, AT.y}}, 20 * MIL));
    shapes_t wire = part_on({{-20 * MIL, 0}, {20 * MIL, 0}}, {}, 3 * MIL);
    mat__plcm_hints_t hints = {};
    mat__plcm_resp_set_t set = {};
    int32_t pin_dist = -1;
    // Pins of radius 3 lie fully on the pads from a distance of 2 * (75 - 20 + 3) = 116 mil on, so
    // the step at 120 would already fit. The result must still be 150, the distance of the pad
    // centres.
    ASSERT_EQ(mat__plcm_check_wire(wire.data(), nullptr, 3, AT, 0, 0, -1, &hints, 100 * MIL, 10 * MIL, 200 * MIL, &set,
                                   &pin_dist),
              0);
    EXPECT_FALSE(taken(set).empty());
    EXPECT_EQ(pin_dist, 150 * MIL);
}

TEST(plcm, a_wire_taken_from_the_hints_lies_on_their_pins) {
    const board_t board(round_pads({AT}, MIL));
    // Each of these vectors is 500 mil long, the slanted ones being 3-4-5 triangles, so the
    // expected distance is exact in every direction.
    for (const mat__point_t to : {mat__point_t{300, 400}, {-300, 400}, {-300, -400}, {500, 0}, {-500, 0}, {0, -500}}) {
        shapes_t previous = part_on({AT, {AT.x + to.x * MIL, AT.y + to.y * MIL}}, {}, 3 * MIL);
        mat__plcm_hints_t hints = {};
        hints.use_shapes = 1;
        hints.shapes = previous.data();
        hints.num_shapes = 3;
        // A negative value puts the second pin on the left of the wire, so the direction from pin
        // 1 to pin 2 is reversed. Together with the mirroring this covers the ways in which the
        // angle could come out a half turn wrong.
        for (const int32_t pin2 : {250 * MIL, -250 * MIL}) {
            for (const int32_t mirror : {0, 1}) {
                SCOPED_TRACE(testing::Message() << "to " << to << ", pin 2 at " << pin2 << ", mirror " << mirror);
                shapes_t wire = part_on({{-pin2, 0}, {pin2, 0}}, {}, 3 * MIL);
                mat__plcm_resp_set_t set = {};
                int32_t pin_dist = -1;
                // The three distances are 1 mil each, so stretching can't produce 500. The length
                // and the place must come from the hints.
                ASSERT_EQ(mat__plcm_check_wire(wire.data(), nullptr, 3, AT, 0, mirror, -1, &hints, MIL, MIL, MIL, &set,
                                               &pin_dist),
                          0);
                const mat__plcm_resp_t resp = taken(set).at(0);
                EXPECT_EQ(pin_dist, 500 * MIL);
                EXPECT_EQ(moved({-pin2, 0}, resp.trans), previous[1].s.circle.pc);
                EXPECT_EQ(moved({pin2, 0}, resp.trans), previous[2].s.circle.pc);
            }
        }
    }
}

// Each step is repeated when it has failed, and the outcome must be that of a session without a failure. The pins are
// contours, so that copying them allocates.
TEST(plcm, a_session_goes_on_after_failing_allocations) {
    const mat__trans_t planted = placement(AT, 0);
    const shapes_t pads = round_pads(CORNER, 12 * MIL), placed = part_on(CORNER, {}, 10 * MIL);
    shapes_t part = part_on(CORNER, planted, 10 * MIL);
    std::vector<mat_cont_holder> outlines;
    // Skips the body. `outlines` holds the contours to which the pins refer and has to live as
    // long as `part`.
    for (mat__shape_t &pin : std::span(part).subspan(1)) {
        ASSERT_EQ(mat__cont_shape(&pin, &outlines.emplace_back()), 0);
        pin = cont_shape(outlines.back());
    }
    const shapes_t given_wire = part_on({{-20 * MIL, 0}, {20 * MIL, 0}}, {}, 10 * MIL);
    shapes_t wire = given_wire;

    test::expect_survives_failing_allocations([&] {
        int32_t failure = 0;
        // A failed call is repeated at once and must then succeed, so it may not leave half a
        // change behind. The status is remembered and returned at the end, so the helper learns
        // that an allocation failed although the session was completed.
        const auto step = [&](auto &&call) {
            if (const int32_t status = call()) {
                failure = status;
                EXPECT_EQ(call(), 0);
            }
        };
        const auto count_of = [&](auto &&search) {
            // The same set is passed again when the search is repeated, so a failed search must
            // leave it usable.
            mat__plcm_resp_set_t set = {};
            step([&] { return search(&set); });
            FREE_ARRAY(set.r);
            return set.num;
        };
        mat__plcm_hints_t hints = {};
        const auto component = [&](auto *set) {
            return mat__plcm_check(part.data(), nullptr, 5, AT, 0, 0, &hints, set);
        };
        const auto pattern = [&](auto *set) { return mat__plcm_check_pattern(part.data(), 5, AT, 100 * MIL, set); };
        const auto stretched = [&](auto *set) {
            // Both values are reset here and not outside, since step() may run this twice: the
            // wire could have been changed by the failed attempt. The distances tried are 150, 200
            // and 250 mil, and 200 is the distance between CORNER[0] and CORNER[1].
            int32_t pin_dist = -1;
            wire = given_wire;
            const int32_t status = mat__plcm_check_wire(wire.data(), nullptr, 3, AT, 0, 0, -1, &hints, 150 * MIL,
                                                        50 * MIL, 250 * MIL, set, &pin_dist);
            EXPECT_EQ(pin_dist, status ? -1 : 200 * MIL);
            return status;
        };

        step(mat__plcm_ctor);
        step([&] { return mat__plcm_set_workspace(pads.data(), nullptr, 4); });
        step([&] { return mat__plcm_mark_id(placed.data(), 5, 7); });
        EXPECT_EQ(count_of(component), 0) << "the pads belong to another component";
        // The lambdas hold the hints by reference, so this one change applies to all later
        // component and wire searches.
        hints.id = 7;
        EXPECT_EQ(count_of(component), 1);
        EXPECT_EQ(count_of(pattern), 1);
        // The wire's two pins are equal, so it fits in both directions. The component and the
        // pattern have no such symmetry and fit once.
        EXPECT_EQ(count_of(stretched), 2);
        step([&] { return mat__plcm_mark_used(part.data(), nullptr, 5, &planted); });
        EXPECT_EQ(count_of(component), 0) << "the pads are used";
        EXPECT_EQ(mat__plcm_dtor(), 0);
        return failure;
    });
}

TEST(plcm, qualities_as_percentages) {
    // The scale isn't linear: the first 1000 below 10000 cost ten points, the next 9000 cost
    // eight. The last pair checks that a value near the lowest int32_t ends at 0.
    for (const auto &[quality, score] : {std::pair{10000, 100}, {9000, 90}, {0, 82}, {-2147483647, 0}})
        EXPECT_EQ(mat__plcm_quality2score(quality), score);
}

TEST(plcm_reg, a_planted_transformation_is_found_and_its_quality_is_the_count) {
    for (const std::string &name : test::layers({"card-drills", "kit-drills"})) {
        for (int32_t k = 0; k < 8; ++k) {
            SCOPED_TRACE(name + " " + std::to_string(k));
            points_t reference = positions(name), points = reference;
            const mat__trans_t planted = placement({9000 * MIL + 77, 4000 * MIL}, 90 * k, k >= 4);
            for (size_t i = 0; i < points.size(); ++i) {
                // Shifts the points by 0, 10 or 20 units in turn, which stays below the tolerance
                // of 50 given to the registration. The match is therefore close but not exact.
                points[i].x += int32_t(i % 3) * 10;
                mat__trans_world2local_p(&points[i], &planted);
            }
            const int32_t n = int32_t(points.size());
            const mat__plcm_ptset_t onto = {reference.data(), n, 0}, from = {points.data(), n, 0};
            mat__trans_t found;
            double quality;
            ASSERT_EQ(mat__plcm_reg(&onto, &from, 90, 50, &found, &quality), 0);
            const auto matched = std::ranges::count_if(points, [&](const mat__point_t &p) {
                return std::ranges::any_of(reference, [&](auto &q) { return point_dist(moved(p, found), q) <= 50; });
            });
            // The count is divided by n + 1, so even a complete match stays below 100: for 150
            // points it is about 99.34. Counting anew with the transformation that was found ties
            // the quality to the result actually returned.
            EXPECT_DOUBLE_EQ(quality, double(matched) * 100 / (n + 1));
            if (name == "generated") {
                EXPECT_EQ(matched, n);
            }
        }
    }
}

TEST(plcm_reg, survives_failing_allocations) {
    points_t reference = positions("generated"), points;
    for (const mat__point_t &p : reference)
        points.push_back(moved(p, placement(AT, 90)));
    const mat__plcm_ptset_t onto = {reference.data(), int32_t(points.size()), 0}, from = {points.data(), onto.num_p, 0};
    test::expect_survives_failing_allocations([&] {
        mat__trans_t found = {};
        double quality;
        const int32_t status = mat__plcm_reg(&onto, &from, 90, 50, &found, &quality);
        // The points were turned by 90 degrees, so the way back is 270, three quarter turns. After
        // a failure the zeroed structure must still have its angle at 0.
        EXPECT_EQ(found.angle, status ? 0 : 3);
        return status;
    });
}

// Many holes of such a set fall on others after a whole step, or after a turn about one of them.
TEST(plcm_reg, a_set_on_a_grid_is_carried_onto_itself) {
    points_t reference;
    // Integer division cuts both coordinates toward zero to a multiple of 100 mil: (2199, -1450)
    // becomes (2100, -1400). Positions 50 mil apart can fall on the same grid point, so the set
    // may contain duplicates, and each still counts.
    for (const mat__point_t &p : positions("generated"))
        reference.push_back({p.x / (100 * MIL) * 100 * MIL, p.y / (100 * MIL) * 100 * MIL});
    const int32_t n = int32_t(reference.size());
    for (int32_t k = 0; k < 16; ++k) {
        // Up to k = 7 the origin equals the offset, so the set turns about one of its own holes.
        // From 8 on hole 0 is carried onto hole k as well. The mirroring changes every four
        // rounds.
        mat__trans_t away = placement(reference[k], 90 * k, k / 4 % 2);
        away.origin = reference[k < 8 ? k : 0];
        points_t points;
        for (const mat__point_t &p : reference)
            points.push_back(moved(p, away));
        // The registration gets a copy of the reference, so a reordering there can't disturb the
        // comparison of reference[0] with points[0] below. `points` is passed directly, so that
        // comparison also relies on its order being kept.
        points_t sorted = reference;
        const mat__plcm_ptset_t onto = {sorted.data(), n, 0}, from = {points.data(), n, 0};
        mat__trans_t found;
        double quality;
        ASSERT_EQ(mat__plcm_reg(&onto, &from, 100, 1, &found, &quality), 0);
        EXPECT_DOUBLE_EQ(quality, 100.0 * n / (n + 1)) << k;
        // The count alone can't tell a neighbouring grid step from the right answer if most holes
        // match, so one known pair is compared exactly.
        EXPECT_EQ(moved(points[0], found), reference[0]) << k;
    }
}

TEST(plcm_reg, the_identity_stays_when_it_suffices_or_nothing_else_is_found) {
    const points_t five = {{0, 0}, {900, 100}, {500, 800}, {100, 600}, {1000, 700}};
    const points_t row = {{0, 0}, {100, 100}, {300, 300}, {700, 700}, {900, 900}};
    // In the first row all five points match without a move, which gives 5 * 100 / 6. The others
    // are shifted by 5000 and have no usable solution or ask for none, so the quality is 0.
    const struct {
        const char *name;
        points_t points;
        mat__point_t shift;
        uint32_t correlation;
        double quality;
    } cases[] = {{"equal sets", five, {0, 0}, 100, 500.0 / 6},
                 {"no correlation is asked for", five, {5000, 0}, 0, 0},
                 {"three points", {five.begin(), five.begin() + 3}, {5000, 0}, 50, 0},
                 {"points on one line", row, {5000, 0}, 50, 0}};
    for (const auto &c : cases) {
        points_t reference = c.points, points;
        for (const mat__point_t &p : c.points)
            points.push_back({p.x + c.shift.x, p.y + c.shift.y});
        const mat__plcm_ptset_t onto = {reference.data(), int32_t(points.size()), 0},
                                from = {points.data(), onto.num_p, 0};
        mat__trans_t found;
        double quality;
        // Finding nothing isn't an error: the status is 0, and a caller has to read the quality to
        // tell the cases apart.
        ASSERT_EQ(mat__plcm_reg(&onto, &from, c.correlation, 1, &found, &quality), 0) << c.name;
        EXPECT_DOUBLE_EQ(quality, c.quality) << c.name;
        // The point (3, 4) would be moved by any shift, quarter turn or mirroring about an axis,
        // so one point is enough to recognise the identity among these.
        EXPECT_EQ(moved({3, 4}, found), (mat__point_t{3, 4})) << c.name;
        // The correlation is a percentage, and 101 is the first value above its range.
        EXPECT_EQ(mat__plcm_reg(&onto, &from, 101, 1, &found, &quality), MAT_PLCM_ERR_REG_ARGUMENT);
    }
}
