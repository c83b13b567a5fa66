/*
 * Tests two queries about the corner between consecutive segments or arcs. One returns the sine
 * and cosine of the angle between the two sides, the other a short segment that closes the corner
 * into a triangle of a given width. The tables hold plain corners, sides that don't meet, arcs and
 * sides without length. Both queries return an error for other types of shape, while a corner that
 * can't be closed is reported through a flag next to a successful return.
 */
#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "mat/query.h"
#include "support/shapes.h"

namespace {

using test::seg, test::curve;

TEST(query_corner, sine_and_cosine) {
    // The two sides leave a gap with its middle at (950,50). Seen from there the far ends lie at
    // (-950,-50) and (50,950), vectors of equal length, so the product of their lengths is this
    // sum of squares. Their dot and cross products divided by it are the cosine and sine expected
    // for flag 0.
    const double gap_len = 950.0 * 950 + 50.0 * 50;
    // The angle is the one between the sides as seen from the corner: straight on gives a cosine
    // of -1, folding back 1. The sine is negative for a left turn. With the flag at 1 a gap is
    // seen from the apex, where the extended sides meet, here (1000,0), and the right angle comes
    // out clean.
    const struct {
        const char *what;
        mat__shape_t a, b;
        uint8_t flag;
        double sine, cosine;
    } cases[] = {
        {"left turn", seg({0, 0}, {10, 0}), seg({10, 0}, {10, 10}), 0, -1, 0},
        {"right turn", seg({0, 0}, {10, 0}), seg({10, 0}, {10, -10}), 0, 1, 0},
        {"straight on", seg({0, 0}, {10, 0}), seg({10, 0}, {20, 0}), 0, 0, -1},
        {"back", seg({0, 0}, {10, 0}), seg({10, 0}, {5, 0}), 0, 0, 1},
        {"a side without length", seg({10, 0}, {10, 0}), seg({10, 0}, {5, 0}), 0, 0, 1},
        {"into an arc without a bend", seg({-900, 0}, {0, 0}), curve({0, 0}, {1000, 1000}, {0, 1000}, false), 0, 0, -1},
        {"from an arc back along its tangent", curve({1000, 1000}, {0, 0}, {0, 1000}, true), seg({0, 0}, {900, 0}), 0,
         0, 1},
        {"apart, both vertical", seg({0, 0}, {0, 10}), seg({5, 10}, {5, 0}), 0, 0, 1},
        {"apart, as seen from the gap", seg({0, 0}, {900, 0}), seg({1000, 100}, {1000, 1000}), 0,
         (50.0 * 50 - 950.0 * 950) / gap_len, -2 * 950.0 * 50 / gap_len},
        {"apart, as seen from the apex", seg({0, 0}, {900, 0}), seg({1000, 100}, {1000, 1000}), 1, -1, 0},
    };
    for (const auto &c : cases) {
        double sine = 9, cosine = 9;
        EXPECT_EQ(mat__query_sin(&c.a, &c.b, &sine, &cosine, c.flag), 0) << c.what;
        EXPECT_NEAR(sine, c.sine, 1e-9) << c.what;
        EXPECT_NEAR(cosine, c.cosine, 1e-9) << c.what;
    }
}

// The closing segment runs from the second shape to the first where a segment meets an arc, otherwise the other way.
TEST(query_corner, closing_segments) {
    const mat__shape_t floor = seg({0, 0}, {10000, 0}), back = seg({10000, 0}, {0, 0});
    const mat__shape_t rising = curve({10000, 0}, {5000, 5000}, {10000, 5000}, true);
    const mat__shape_t falling = curve({5000, 5000}, {10000, 0}, {10000, 5000}, false);
    // The closing segment is about w long. At a right angle both legs are 100 / sqrt 2 = 70.7,
    // which ends at 930 on the first side. Legs longer than a side are cut to the shorter one:
    // with w 9000 both become 600. A fold back still succeeds, with a segment of no length.
    const struct {
        const char *what;
        mat__shape_t a, b;
        int32_t w;
        mat__seg_t closing;
    } cases[] = {
        {"a square corner", seg({0, 0}, {1000, 0}), seg({1000, 0}, {1000, 1000}), 100, {{930, 0}, {1000, 70}}},
        {"a right corner whose sine is rounded beyond 1",
         seg({100, 800}, {0, 0}),
         seg({0, 0}, {-800, 100}),
         100,
         {{8, 69}, {-69, 8}}},
        {"sides shorter than the legs",
         seg({0, 0}, {1000, 0}),
         seg({1000, 0}, {1000, 600}),
         9000,
         {{400, 0}, {1000, 600}}},
        {"apart", seg({0, 0}, {900, 0}), seg({1000, 100}, {1000, 1000}), 100, {{930, 0}, {1000, 70}}},
        {"folded back", seg({0, 0}, {1000, 0}), seg({1000, 0}, {400, 0}), 100, {{400, 0}, {400, 0}}},
        {"parallel, apart", seg({0, 0}, {1000, 0}), seg({1000, 50}, {400, 50}), 100, {{400, 0}, {400, 50}}},
        {"a side and an arc", floor, rising, 500, {{7820, 500}, {7764, 0}}},
        {"an arc and a side", falling, back, 500, {{7764, 0}, {7820, 500}}},
        {"two arcs",
         curve({-5000, 5000}, {0, 0}, {0, 5000}, false),
         curve({0, 0}, {-5000, -5000}, {0, -5000}, false),
         500,
         {{-1599, 262}, {-1599, -262}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        mat__shape_t closing = {};
        uint8_t ok = 9;
        EXPECT_EQ(mat__query_close_tri(&c.a, &c.b, c.w, &closing, &ok), 0);
        EXPECT_EQ(ok, 1);
        EXPECT_EQ(closing.type, uint32_t{MAT_SHAPE_SEG});
        // One unit of tolerance covers how the legs are brought to integers.
        EXPECT_NEAR(closing.s.seg.ps.x, c.closing.ps.x, 1);
        EXPECT_NEAR(closing.s.seg.ps.y, c.closing.ps.y, 1);
        EXPECT_NEAR(closing.s.seg.pe.x, c.closing.pe.x, 1);
        EXPECT_NEAR(closing.s.seg.pe.y, c.closing.pe.y, 1);
    }
}

TEST(query_corner, nothing_to_close) {
    // These calls succeed but leave ok at 0. For the apex out of reach, the second side drops 2000
    // in 1e9, so from a height of 10000 it meets the first one 5e9 further on, at x = 7e9, beyond
    // 32 bits.
    const struct {
        const char *what;
        mat__shape_t a, b;
        int32_t w;
    } cases[] = {
        {"apart, both vertical", seg({0, 0}, {0, 10}), seg({5, 10}, {5, 0}), 10},
        {"a side without length", seg({0, 0}, {0, 0}), seg({0, 0}, {5, 0}), 10},
        {"an apex out of reach", seg({0, 0}, {2000000000, 0}), seg({2000000000, 10000}, {1000000000, 12000}), 10},
        {"a width beyond the radius", curve({0, 100}, {100, 0}, {0, 0}, true), curve({100, 0}, {0, -100}, {0, 0}, true),
         -200},
    };
    for (const auto &c : cases) {
        mat__shape_t closing = {};
        uint8_t ok = 9;
        EXPECT_EQ(mat__query_close_tri(&c.a, &c.b, c.w, &closing, &ok), 0) << c.what;
        EXPECT_EQ(ok, 0) << c.what;
    }
    // A circle has no side to measure from, so it is refused as the second shape as well as the
    // first.
    mat__shape_t circle = {}, closing = {};
    circle.type = MAT_SHAPE_CIRCLE;
    double sine, cosine;
    uint8_t ok;
    EXPECT_EQ(mat__query_sin(&cases[0].a, &circle, &sine, &cosine, 0), 17001);
    EXPECT_EQ(mat__query_close_tri(&circle, &cases[0].a, 5, &closing, &ok), 17001);
}

}  // namespace
