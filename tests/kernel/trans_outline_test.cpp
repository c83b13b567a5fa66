// Checks how thick lines, rectangles and arcs are turned into an outline, a list of simple shapes
// with a bounding box, and how such lists are filled, merged and moved. The table tests build an
// outline, print it with text_of and compare the string, so the order and direction of the shapes
// count as much as their coordinates. The box is compared separately, through limits. Outlines
// live in outline_holder, which releases them when a test or an allocation-failure run ends early.
#define MAT_MODULE "tests"
#include "kernel/trans/trans_outline.h"

#include <gtest/gtest.h>

#include <sstream>

#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/print.h"

namespace {

// Entries separated by |: a point; two points with -> for a segment; with > or < and the centre for a curve; a centre
// with its radius for a circle.
std::string text_of(const mat__outline_t &outline) {
    std::ostringstream text;
    const auto put = [&](const mat__point_t &p) -> std::ostream & { return text << p.x << ',' << p.y; };
    for (int32_t i = 0; i < outline.num; ++i) {
        const mat__shape_t &shape = outline.s[i];
        // The curve view is read before the type is known. This works because a segment's end
        // points and a circle's centre lie where a curve keeps ps and pe; a type without a leading
        // point, such as a contour, can't be printed here.
        const auto &[ps, pe, pc, flags] = shape.s.curve;
        text << (i > 0 ? " | " : "");
        put(ps);
        if (shape.type == MAT_SHAPE_CIRCLE) text << " r" << shape.s.circle.r;
        // The comma keeps both outputs under the one if; a semicolon in its place would print pe
        // for the other types too.
        if (shape.type == MAT_SHAPE_SEG) text << "->", put(pe);
        if (shape.type == MAT_SHAPE_CURVE) text << (flags.cw ? '>' : '<'), put(pc) << ' ', put(pe);
    }
    return text.str();
}

// Starts as an empty outline, so the destructor also works on one that was never filled. Don't
// copy a holder: both copies would hand the same shape array to mat__trans_destruct.
struct outline_holder : mat__outline_t {
    outline_holder() : mat__outline_t{} {}
    ~outline_holder() { mat__trans_destruct(this); }
};

constexpr uint32_t ROUND = MAT_CAP_ROUND, SQUARE = MAT_CAP_SQUARE;

// The number beside the cap is half the width. For the slanted line of length 500 and half width
// 50, the sideways step is 50 * (400, -300) / 500 = (40, -30), which gives the sides
// 40,-30->340,370 and -40,30->260,430. A square cap also reaches 50 along the line, (30, 40), so
// one corner is (0, 0) - (30, 40) + (-40, 30) = -70,-10.
TEST(trans_outline, boxes_and_lines) {
    const struct {
        const char *what;
        mat__line_t line;
        std::string outline;
        mat__limits_t limits;
    } cases[] = {
        {"upwards",
         {{{0, 0}, {0, 1000}}, {ROUND, 100}},
         "-100,0->-100,1000 | 100,0->100,1000 | -100,0<0,0 100,0 | -100,1000>0,1000 100,1000",
         {-100, -100, 100, 1100}},
        {"to the right",
         {{{0, 0}, {1000, 0}}, {ROUND, 100}},
         "0,-100->1000,-100 | 0,100->1000,100 | 0,-100>0,0 0,100 | 1000,-100<1000,0 1000,100",
         {-100, -100, 1100, 100}},
        {"slanted",
         {{{0, 0}, {300, 400}}, {ROUND, 50}},
         "40,-30>0,0 -40,30 | 340,370<300,400 260,430 | 40,-30->340,370 | -40,30->260,430",
         {-50, -50, 350, 450}},
        {"no length", {{{5, 7}, {5, 7}}, {ROUND, 50}}, "5,7 r50", {-45, -43, 55, 57}},
        {"no width", {{{0, 0}, {300, 400}}, {ROUND, 0}}, "0,0->300,400", {0, 0, 300, 400}},
        {"no width, square", {{{0, 0}, {300, 400}}, {SQUARE, 0}}, "0,0->300,400", {0, 0, 300, 400}},
        {"square, no length",
         {{{0, 0}, {0, 0}}, {SQUARE, 50}},
         "-50,-50->-50,50 | 50,50->-50,50 | 50,50->50,-50 | -50,-50->50,-50",
         {-50, -50, 50, 50}},
        {"square, slanted",
         {{{0, 0}, {300, 400}}, {SQUARE, 50}},
         "-70,-10->290,470 | 290,470->370,410 | 370,410->10,-70 | 10,-70->-70,-10",
         {-70, -70, 370, 470}},
    };
    // Shared by the cases and by the rectangle below, so a call has to replace the shapes of the
    // call before it; shapes left over would show up in the text.
    outline_holder outline;
    for (const auto &c : cases) {
        ASSERT_EQ(mat__trans_line_outline(&c.line, &outline), 0) << c.what;
        EXPECT_EQ(text_of(outline), c.outline) << c.what;
        EXPECT_EQ(outline.limits, c.limits) << c.what;
    }

    const mat__rect_t rect = {{0, 0}, 10, 20}, inside_out = {{0, 0}, -1, 20};
    ASSERT_EQ(mat_trans_rect_outline(rect, outline), 0);
    // The four sides don't run head to tail: the second ends where the first ends. Code that
    // chains them must be ready to reverse a side.
    EXPECT_EQ(text_of(outline), "0,0->0,20 | 10,20->0,20 | 10,20->10,0 | 0,0->10,0");
    EXPECT_EQ(mat_trans_rect_outline(inside_out, outline), 18001);
}

// Outer and inner radius are the arc's radius plus and minus the half width. A hole of radius 2
// vanishes, an inner side of radius 50 becomes the segment 50,0->0,50, and a half width above the
// radius leaves no inner side. Caps of radius 4000 around 10000,0 and 8000,6000, about 6325 apart,
// overlap and are cut where they meet, at 11324,3775 and 6676,2225. With ends some 23.5 degrees
// apart, the long way round gives a full ring and the short way one disc at the rounded midpoint.
TEST(trans_outline, stroked_arcs) {
    const struct {
        const char *what;
        mat__arc_t arc;
        std::string outline;
        mat__limits_t limits;
    } cases[] = {
        {"no width",
         {{10000, 0}, {0, 10000}, {0, 0}, {0, 1, 0}, {ROUND, 0}},
         "10000,0<0,0 0,10000",
         {0, 0, 10000, 10000}},
        {"a quarter",
         {{10000, 0}, {0, 10000}, {0, 0}, {0, 1, 0}, {ROUND, 100}},
         "10100,0>10000,0 9900,0 | 0,9900>0,10000 0,10100 | "
         "10100,0<0,0 0,10100 | 9900,0<0,0 0,9900",
         {-100, -100, 10100, 10100}},
        {"a quarter, clockwise",
         {{0, 10000}, {10000, 0}, {0, 0}, {1, 0, 0}, {ROUND, 100}},
         "0,10100<0,10000 0,9900 | 9900,0<10000,0 10100,0 | "
         "0,10100>0,0 10100,0 | 0,9900>0,0 9900,0",
         {-100, -100, 10100, 10100}},
        {"a ring",
         {{1000, 0}, {1000, 0}, {0, 0}, {1, 0, 0}, {ROUND, 100}},
         "0,0 r1100 | 0,0 r900",
         {-1100, -1100, 1100, 1100}},
        {"a ring with a hole of 2",
         {{1000, 0}, {1000, 0}, {0, 0}, {1, 0, 0}, {ROUND, 998}},
         "0,0 r1998",
         {-1998, -1998, 1998, 1998}},
        {"almost closed",
         {{1000, 0}, {917, 399}, {0, 0}, {1, 0, 0}, {ROUND, 100}},
         "0,0 r1100 | 0,0 r900",
         {-1100, -1100, 1100, 1100}},
        {"short", {{1000, 0}, {917, 399}, {0, 0}, {0, 0, 0}, {ROUND, 100}}, "959,200 r100", {859, 100, 1059, 300}},
        {"an inner side near the centre",
         {{1000, 0}, {0, 1000}, {0, 0}, {0, 0, 0}, {ROUND, 950}},
         "1950,0>1000,0 50,0 | 0,50>0,1000 0,1950 | 1950,0<0,0 0,1950 | 50,0->0,50",
         {-950, -950, 1950, 1950}},
        {"caps that overlap",
         {{10000, 0}, {8000, 6000}, {0, 0}, {1, 0, 0}, {ROUND, 4000}},
         "14000,0>0,0 11200,8400 | 11200,8400>8000,6000 11324,3775 | 11324,3775>10000,0 14000,0 | "
         "6000,0>0,0 4800,3600 | 4800,3600<8000,6000 6676,2225 | 6676,2225<10000,0 6000,0",
         {-14000, -14000, 14000, 14000}},
        {"wide",
         {{1000, 0}, {0, 1000}, {0, 0}, {0, 0, 0}, {ROUND, 1500}},
         "0,2500>0,0 2500,0 | 2500,0>1000,0 -435,-435 | -435,-435>0,1000 0,2500",
         {-1500, -1500, 2500, 2500}},
        {"wide, square",
         {{1000, 0}, {0, 1000}, {0, 0}, {0, 0, 0}, {SQUARE, 1500}},
         "0,2500>0,0 2500,0 | 2500,0>1000,0 -435,-435 | -435,-435>0,1000 0,2500",
         {-1500, -1500, 2500, 2500}},
    };
    for (const auto &c : cases) {
        outline_holder outline;
        ASSERT_EQ(mat_trans_arc_outline(c.arc, outline), 0) << c.what;
        EXPECT_EQ(text_of(outline), c.outline) << c.what;
        EXPECT_EQ(outline.limits, c.limits) << c.what;
        // The outline is local to the lambda, so a run that breaks off has its partial result
        // destroyed before the next one starts empty.
        test::expect_survives_failing_allocations([&] {
            outline_holder again;
            return mat_trans_arc_outline(c.arc, again);
        });
    }
}

TEST(trans_outline, collects_merges_and_moves) {
    const mat_cont_holder cont = test::contour("0,0 0,90 90,90 90,0");
    mat__shape_t region = {}, seg = {}, disc = {};
    region.type = MAT_SHAPE_CONT;
    // Only borrowed: cont stays the owner and must outlive region. Adding region to an outline
    // therefore has to copy the contour, or it would be released twice.
    region.s.cont = cont;
    seg.type = MAT_SHAPE_SEG;
    seg.s.seg = {{100, 100}, {200, 200}};
    disc.type = MAT_SHAPE_CIRCLE;
    disc.s.circle = {{500, 500}, 50};

    outline_holder a, b;
    // Asks for room for one shape, so that the second add has to enlarge the array while its
    // source lies in that same array.
    ASSERT_EQ(mat__trans_construct(&a, 1), 0);
    EXPECT_EQ(mat__trans_outline_add(&seg, &a), 0);
    EXPECT_EQ(mat__trans_outline_add(&a.s[0], &a), 0);  // the array moves under the shape
    EXPECT_EQ(text_of(a), "100,100->200,200 | 100,100->200,200");
    EXPECT_EQ(a.limits, (mat__limits_t{0, 0, 200, 200}));  // from the origin, until they are asked for
    EXPECT_EQ(mat__trans_outline_limits(&a), 0);
    EXPECT_EQ(a.limits, (mat__limits_t{100, 100, 200, 200}));

    // b was never constructed; an empty outline takes shapes as well.
    EXPECT_EQ(mat__trans_outline_add(&region, &b), 0);
    EXPECT_NE(b.s[0].s.cont, cont.cont);
    EXPECT_EQ(mat__trans_outline_add(&disc, &b), 0);
    // Kept before the merge, which clears b.s. Finding the same pointer in a.s[2] afterwards shows
    // that the contour changed owner and was not copied.
    mat__cont_rec_t *own = b.s[0].s.cont;
    EXPECT_EQ(mat__trans_outline_merge(&b, &a), 0);
    EXPECT_EQ(b.num, 0);
    EXPECT_EQ(b.s, nullptr);
    ASSERT_EQ(a.num, 4);
    EXPECT_EQ(a.s[2].s.cont, own);
    // The union of the segments' 100 to 200, the square's 0 to 90 and the disc's 450 to 550.
    EXPECT_EQ(a.limits, (mat__limits_t{0, 0, 550, 550}));

    mat__trans_t up = {};
    up.offset = {0, 1000};
    EXPECT_EQ(mat__trans_outline(&a, &up), 0);
    EXPECT_EQ(a.limits, (mat__limits_t{0, 1000, 550, 1550}));
    EXPECT_EQ(a.s[0].s.seg.ps, (mat__point_t{100, 1100}));

    EXPECT_EQ(mat__trans_construct(&b, -1), 18002);
    test::expect_survives_failing_allocations([&] {
        outline_holder c, d;
        int32_t status = mat__trans_construct(&c, 1);
        // The first failure skips the remaining steps and is returned, while c and d are destroyed
        // in whatever state they have reached.
        if (!status) status = mat__trans_outline_add(&region, &c);
        if (!status) status = mat__trans_outline_add(&seg, &c);
        if (!status) status = mat__trans_outline_add(&disc, &d);
        return status ? status : mat__trans_outline_merge(&c, &d);
    });
}

}  // namespace
