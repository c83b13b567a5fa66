// Single pieces of the own fill method: their classes, the strokes that simple ones get, and the laws for all.
// The strokes in the tables were worked out by hand for the inch defaults: apertures are multiples of 5080, and overlap
// and accuracy are 2540.
#include <gtest/gtest.h>

#include "fill/strokes.h"
// The header above names the module for that below.
#include "fill/fill/fill_own.h"
#include "support/log.h"

using namespace test;

namespace {

using change_t = void (*)(mat__fill_setup_t &);
// A lambda without captures converts to a plain function pointer, which lets such changes stand in
// the constant tables below.
constexpr change_t DEFAULTS = [](mat__fill_setup_t &) {};
// With both square limits at zero, the expected strokes below are all round.
constexpr change_t ROUND_ONLY = [](mat__fill_setup_t &setup) { setup.square = {0, 0}; };

// A square of 1800000 a side around the origin. It is an island for pieces that should have copper
// on every side, where a stroke may reach past the edges of its piece.
const char *const WIDE_PLATE = "-900000,-900000 -900000,900000 900000,900000 900000,-900000";

// An island that is ready for strokes.
struct island_t {
    // The filler is a member, so it is already built from setup when the body applies the change.
    // The tests count on it seeing that change.
    island_t(const std::string &text, change_t change) : region(contour(text)) {
        change(setup);
        // A fatal ASSERT cannot be used in a constructor, so a failed copy is only reported here
        // and the test goes on.
        EXPECT_EQ(mat_fill_copy_to_graph(region, filler.graph), 0);
    }

    // Returns 0 or an error code, and leaves the strokes in lines. The piece may be smaller than
    // the island: the island decides where copper is allowed, the piece what has to be filled.
    int32_t fill(const std::string &piece) {
        return mat_fill_attempt([&] {
            mat_fill_index_strokes(filler);
            mat_fill_piece(filler, polygon(piece));
        });
    }

    // Each stroke as its ends, then o (round) or s (square) and its half width. An arc has its centre in between.
    std::string strokes() const {
        auto at = [](const mat__point_t &p) { return std::to_string(p.x) + "," + std::to_string(p.y) + " "; };
        // The brackets matter: the choice yields a bare C string, and only adding the std::string
        // from to_string joins the two.
        auto size = [](mat__width_t w) { return (w.cap == MAT_CAP_ROUND ? "o" : "s") + std::to_string(w.r) + "; "; };
        std::string text;
        // Lines are written before arcs, whatever order the filler made them in, so expected texts
        // have to list them that way too.
        for (const mat__fill_line_t &line : std::span(lines.lines, lines.num))
            text += at(line.ps) + at(line.pe) + size(line.w);
        for (const mat__fill_arc_t &arc : std::span(lines.arcs, lines.num_arcs))
            text += at(arc.ps) + at(arc.pc) + at(arc.pe) + size(arc.w);
        // Drops the last "; ". Without strokes, size() - 2 wraps round to a huge count, which
        // substr cuts to the length of the text, so the result is empty.
        return text.substr(0, text.size() - 2);
    }

    // Members are built in this order, and the filler takes setup and lines, so it has to stay
    // last. It is then also the first to be destroyed.
    mat_cont_holder region;
    mat__fill_setup_t setup = default_setup();
    fill_lines lines{10};
    mat_filler_t filler{setup, lines};
};

// One piece of each class that has a filler, in the order of their numbers.
const char *const PIECES[] = {
    "303000,0>0,0",
    "-300000,0>0,0 300000,0",
    "0,-300000>400000,0 0,300000>-400000,0",
    "0,0 100000,500000 500000,0",
    "0,0 0,300000 500000,300000 500000,0",
    "0,0>500000,0 500000,500000 400000,0",
    "0,0>500000,0 200000,400000>-100000,0 400000,0",
    "0,0<0,500000 500000,500000 600000,0",
    "0,0<0,300000 300000,300000<600000,300000 600000,0",
    "0,0>500000,0 500000,500000<1000000,500000 1000000,0",
    "0,0 200000,400000 600000,400000 600000,0",
    "0,0 200000,400000 500000,400000 800000,0",
    "0,0>400000,0 400000,400000 700000,400000 700000,0",
    "0,0>400000,0 400000,400000 600000,400000 800000,0",
    "0,0>300000,0 300000,300000 500000,300000>500000,0 800000,0",
    "0,0<0,400000 400000,400000 700000,400000 700000,0",
    "0,0<0,400000 400000,400000 600000,400000 800000,0",
    "0,0<-400000,300000 0,600000 205000,600000<605000,300000 205000,0",  // Its neck is too narrow for any aperture.
    "0,0<0,400000 400000,400000 600000,400000>600000,0 1000000,0",
};

// Needs neither island nor setup: the class follows from the outline alone.
int32_t class_of(const char *text) {
    return mat_fill_classify_piece(mat_fill_piece_t(polygon(text)));
}

// Fills a piece that is its own island, then checks the laws that hold for any fill, without
// knowing the strokes.
void expect_covered(const std::string &piece, change_t change) {
    SCOPED_TRACE(piece);
    island_t island(piece, change);
    // A failure leaves only this helper, so a calling loop goes on with its next piece.
    ASSERT_EQ(island.fill(piece), 0);
    const mat__fill_setup_t &setup = island.setup;
    // The judge copies the strokes when it is built, so it has to come after the fill.
    stroke_judge judge(island.region, island.lines);
    // By default the tolerance is 2 * 2540 - 100 = 4980, just below the smallest half width of
    // 5080. At 5080 the judge would skip the thinnest strokes, as nothing is left of them after
    // thinning. Bare places are sought with discs of the smallest round aperture, less the
    // accuracy at their rim. none() also fails when nothing was tried, so a piece without strokes
    // does not pass.
    for (const faults_t &faults : {judge.illegal_apertures(setup), judge.strays(2 * setup.accuracy - 100),
                                   judge.bare_area({setup.round.min, setup.accuracy}, 3000)})
        EXPECT_TRUE(faults.none()) << faults;
}

TEST(fill_piece, has_the_class_of_its_sides) {
    // The index is the expected class, from 0 to 18, so a new piece has to go to the place of its
    // number.
    for (int32_t number = 0; number < std::ssize(PIECES); ++number)
        EXPECT_EQ(class_of(PIECES[number]), number);
    // Near misses of the classes above, each breaking one condition. All have to end in the
    // catch-all class 20.
    for (const char *other : {
             "0,0 0,900 900,100",                    // no horizontal edge
             "0,-900>0,0 0,900",                     // a vertical chord
             "0,0>500,0 800,400 900,0",              // an arc above the apex
             "0,0>400,300 800,600 1500,600 1500,0",  // an arc above the upper edge
             "0,0 0,900 900,800 900,0",              // one horizontal edge of four
             "0,0 0,900 500,900 900,500 900,0",      // five edges
         })
        EXPECT_EQ(class_of(other), 20) << other;
}

TEST(fill_piece, of_each_class_is_covered_from_inside) {
    const change_t small_arcs = [](mat__fill_setup_t &setup) {
        // A largest half width of 50800 is small against most of the pieces, so they need several
        // strokes side by side instead of one wide one.
        setup.round.max = setup.square.max = 50800;
        setup.allow_arcs = 1;
    };
    for (const change_t change : {DEFAULTS, ROUND_ONLY, small_arcs}) {
        for (const char *piece : PIECES)
            expect_covered(piece, change);
    }
}

// The left side moves by 1500 in x over 100000000 in y, one unit for about 66667, so its shift
// from row to row is lost in whole units. Errors that add up over the rows would show as bare or
// stray places.
TEST(fill_piece, rounding_loses_no_strokes) {
    // Thousands of rows along a side that is nearly vertical.
    expect_covered("0,0 1500,100000000 300000,100000000 300000,0",
                   [](mat__fill_setup_t &setup) { setup.round.max = 10160; });
    // The triangle of the chords is too thin for any aperture, and the arc makes room for it.
    expect_covered("-434407,389799 -431267,389799>-432837,212690 -381267,43248", DEFAULTS);
}

TEST(fill_piece, a_wedge_is_filled_from_where_it_has_room) {
    island_t island("0,0 100000,1000000 130000,1000000 2000,0", DEFAULTS);
    EXPECT_EQ(island.fill("0,0 100000,1000000 130000,1000000 2000,0"), 0);
    stroke_judge judge(island.region, island.lines);
    // Stricter than expect_covered, which allows nearly twice the accuracy.
    EXPECT_TRUE(judge.strays(island.setup.accuracy).none());
    // The rows start where the wedge is about 10160 wide, and follow each other at 7620.
    EXPECT_NEAR(island.lines.num, 93, 3);
}

// The texts must match to the unit. For example, a height of 8000 takes a half width of 5080 at y
// = 4000, which sticks out by 1080, within the accuracy of 2540. At a height of 2000 it would
// stick out by 4080, so that stroke appears only amid copper. Of the rings, the first has its
// centre line at 1000000 - 254000 = 746000 and the next at 492000. The inner edge of that one, at
// 238000, lies within the flash of 254000, so no third follows.
TEST(fill_piece, simple_ones_get_known_strokes) {
    const struct {
        const char *name, *piece, *island;  // null: the piece is the whole island
        change_t change;
        const char *strokes;
    } cases[] = {
        {"a circle of an aperture's size", "102000,0>0,0", nullptr, DEFAULTS, "0,0 0,0 o101600"},
        {"rings until they overlap the flash", "1000000,0>0,0", nullptr,
         [](mat__fill_setup_t &setup) { setup.round.max = 254000, setup.allow_arcs = 1; },
         "0,0 0,0 o254000; 746000,0 0,0 746000,0 o254000; 492000,0 0,0 492000,0 o254000"},
        {"a half disc whose circle fits", "-101600,0>0,0 101600,0", WIDE_PLATE, DEFAULTS, "0,0 0,0 o101600"},
        {"one whose radius misses by less than half the accuracy", "-100330,300>0,0 100330,300", WIDE_PLATE, DEFAULTS,
         "0,0 0,0 o101600"},
        {"a shallow half disc", "-30000,0>0,-112500 30000,0", nullptr, DEFAULTS, ""},

        {"a rectangle of an aperture's height", "0,0 0,30480 203200,30480 203200,0", nullptr, DEFAULTS,
         "15240,15240 187960,15240 s15240"},
        {"a square between two apertures", "0,0 0,35000 35000,35000 35000,0", nullptr, DEFAULTS,
         "15240,15240 19760,15240 s15240; 5080,29920 29920,29920 s5080"},
        {"a rectangle wider than the largest", "0,0 0,100000 45000,100000 45000,0", nullptr,
         [](mat__fill_setup_t &setup) { setup.square.max = 10160; },
         "10160,10160 10160,89840 s10160; 27940,10160 27940,89840 s10160; 39920,5080 39920,94920 s5080"},
        {"a rectangle a little too low", "0,0 0,8000 100000,8000 100000,0", nullptr, DEFAULTS,
         "5080,4000 94920,4000 s5080"},
        {"a rectangle far too narrow", "0,0 0,100000 4000,100000 4000,0", nullptr, DEFAULTS, ""},

        {"too low and just too short", "0,0 0,8000 10160,8000 10160,0", nullptr, ROUND_ONLY, ""},
        {"too low and just long enough", "0,0 0,8000 10161,8000 10161,0", nullptr, ROUND_ONLY,
         "5080,4000 5081,4000 o5080"},
        {"far too low, amid copper", "0,0 0,2000 100000,2000 100000,0", WIDE_PLATE, DEFAULTS,
         "0,1000 100000,1000 o5080"},
        {"far too low, and alone", "0,0 0,2000 100000,2000 100000,0", nullptr, DEFAULTS, ""},
        {"a hairline of four inches, in bounded time", "0,0 4000000,40000000 4007000,40000000 7000,0", nullptr,
         DEFAULTS, ""},
        {"of no class and low", "0,0 50000,2000 100000,500", WIDE_PLATE, DEFAULTS, "0,1000 100000,1000 o5080"},
        {"of no class and negligible", "0,0 50000,508 100000,100", WIDE_PLATE, DEFAULTS, ""},

        {"one row, and the corners", "0,0 0,20320 200000,20320 200000,0", nullptr, ROUND_ONLY,
         "10160,10160 189840,10160 o10160; 5080,5080 5080,15240 o5080; 5080,15240 194920,15240 o5080; "
         "194920,15240 194920,5080 o5080; 5080,5080 194920,5080 o5080"},
        {"two equal rows, and sides that reach into the neighbours", "0,0 0,35000 200000,35000 200000,0",
         "0,-90000 0,90000 200000,90000 200000,-90000", ROUND_ONLY,
         "10160,10160 189840,10160 o10160; 10160,24838 189840,24838 o10160; 5080,0 5080,35000 o5080; "
         "5080,29920 194920,29920 o5080; 194920,35000 194920,0 o5080; 5080,5080 194920,5080 o5080"},

        {"a D: flash, square side and row", "0,-50800>0,0 0,50800 300000,50800 300000,-50800", nullptr, DEFAULTS,
         "0,0 0,0 o50800; 269520,-20320 269520,20320 s30480; 2540,0 249200,0 o50800"},
        {"a low piece beside a convex arc", "-48000,0>0,0 -47329,8000 100000,8000 100000,0", WIDE_PLATE, DEFAULTS,
         "-42249,2920 94920,2920 s5080"},
        {"a stadium", "0,-50800>0,0 0,50800 300000,50800>300000,0 300000,-50800", nullptr, DEFAULTS,
         "0,0 300000,0 o50800"},
        {"a part of a rising track", "0,0 300000,300000 371842,300000 71842,0", WIDE_PLATE, DEFAULTS,
         "17960,-17960 353881,317960 o25400"},
        {"a part of a falling track", "0,0 -300000,300000 -228158,300000 71842,0", WIDE_PLATE, DEFAULTS,
         "53881,-17960 -282039,317960 o25400"},
    };
    for (const auto &c : cases) {
        island_t island(c.island ? c.island : c.piece, c.change);
        EXPECT_EQ(island.fill(c.piece), 0) << c.name;
        // Compares the order of the strokes as well, so a filler that makes the same ones in
        // another order fails here.
        EXPECT_EQ(island.strokes(), c.strokes) << c.name;
    }
}

// A failed fill has to return the argument error and also log the condition that failed. The first
// two cases share a piece to check two parts of its log. The problem area is in inches: 2032000
// units are 0.2, so an inch has 10160000.
TEST(fill_piece, failures_are_logged) {
    const struct {
        const char *piece;
        change_t change;
        const char *logged;
    } cases[] = {
        {"0,0 0,1016000 2032000,100", DEFAULTS, "(class != class)"},
        {"0,0 0,1016000 2032000,100", DEFAULTS, "problem area: xmin=0.000000, xmax=0.200000, ymin=0.000000, ymax=0.1"},
        {PIECES[3], [](mat__fill_setup_t &setup) { setup.overlap = 0; }, "(orig_circle.r != 0)"},
        // The last row has less room than it needs.
        {"-298500,0>0,0 298500,0", [](mat__fill_setup_t &setup) { setup.round.max = 50800; }, "(npoints == 2)"},
    };
    for (const auto &c : cases) {
        island_t island(c.piece, c.change);
        // Has to exist before the fill, whose messages it collects.
        log_watch log;
        EXPECT_EQ(island.fill(c.piece), MAT_FILL_ERR_ARGUMENT) << c.logged;
        EXPECT_NE(log.text.find(c.logged), std::string::npos) << log.text;
    }
}

// The cut at y = 0 runs from the corner at 0,0 to the one at 150000,0. The stroke ends 10160 short
// of the upright left side but 20320 short of the slanting right one, where the same distance
// along the cut gives less room.
TEST(fill_strokes, along_a_cut_keep_off_its_ends) {
    const std::string sides = "0,-50000 0,0 0,50000 250000,50000 150000,0 50000,-50000";
    const std::pair<std::string, const char *> cases[] = {
        {sides, "10160,0 129680,0 o5080"},
        {sides + " | 60000,3000 70000,3000 65000,9000", ""},  // A hole reaches into the stroke.
    };
    for (const auto &[text, strokes] : cases) {
        island_t island(text, DEFAULTS);
        // Calls the stroke helper directly, without a piece. The hole begins 3000 above the cut,
        // less than the half width of 5080, and the stroke is then dropped altogether, not split
        // or shortened.
        mat_fill_hstroke(island.filler, 150000, 0, 0);
        EXPECT_EQ(island.strokes(), strokes);
    }
}

// The piece spans 0 to 100000, but the island only 12000 to 88000, so the full stroke does not
// fit. Both ends move in equally, here by 21894. A half width of 5080 would fit from 17080 on, and
// the growing steps overshoot that.
TEST(fill_strokes, the_centre_stroke_shortens_by_growing_steps) {
    island_t island("12000,-90000 12000,90000 88000,90000 88000,-90000", DEFAULTS);
    mat_fill_centre_stroke(island.filler, mat_fill_piece_t(polygon("0,0 0,2000 100000,2000 100000,0")));
    EXPECT_EQ(island.strokes(), "21894,1000 78106,1000 o5080");
}

// Only the number of strokes is checked. A plain rectangle gets none, and neither does a frame
// 4000 wide, which has no room for an aperture. A frame 30000 wide gets one per edge, 4 outside
// and 4 around the hole. The round hole is followed by chords: 360 / 26 is 13.8, hence 14.
TEST(fill_strokes, follow_the_outline_of_all_but_simple_pieces) {
    const std::pair<const char *, int32_t> cases[] = {
        {PIECES[4], 0},
        {"0,0 0,90000 90000,80000 90000,0", 4},
        {"0,0 0,90000 90000,90000 90000,0 | 4000,4000 86000,4000 86000,86000 4000,86000", 0},  // a thin frame
        {"0,0 0,90000 90000,90000 90000,0 | 30000,30000 60000,30000 60000,60000 30000,60000", 8},
        {"0,0 0,90000 90000,90000 90000,0 | 65000,45000<45000,45000", 4 + 14},  // chords of 26 degrees at most
    };
    for (const auto &[text, count] : cases) {
        island_t island(text, DEFAULTS);
        mat_fill_outline_pass(island.filler, island.region);
        EXPECT_EQ(island.lines.num, count) << text;
    }
}

}  // namespace
