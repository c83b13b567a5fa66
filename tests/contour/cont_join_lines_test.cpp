#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kernel/base/shapes.h"
#include "mat/query.h"
#include "support/contours.h"
#include "support/invariants.h"
#include "support/picture.h"
#include "support/print.h"
#include "support/regions.h"

namespace {

constexpr uint32_t ROUND = MAT_CAP_ROUND, SQUARE = MAT_CAP_SQUARE;

std::string text_of(const mat__line_t &line) {
    const auto &[ps, pe] = line.seg;
    return std::to_string(ps.x) + "," + std::to_string(ps.y) + " " + std::to_string(pe.x) + "," + std::to_string(pe.y) +
           " r" + std::to_string(line.w.r);
}

TEST(cont_join_lines, corners) {
    const struct {
        const char *what;
        mat__line_t l1, l2;
        std::string new_l1, new_l2, patch;
    } cases[] = {
        {"a left turn",
         {{{0, 0}, {100000, 0}}, {ROUND, 1000}},
         {{{100000, 0}, {100000, 100000}}, {ROUND, 1000}},
         "0,0 99999,0 r1000",
         "100000,0 100000,100000 r1000",
         "98999,1000 99000,1000 101000,0 101000,-1000 99999,-1000"},
        {"a right turn",
         {{{0, 0}, {100000, 0}}, {ROUND, 1000}},
         {{{100000, 0}, {100000, -100000}}, {ROUND, 1000}},
         "0,0 99999,0 r1000",
         "100000,0 100000,-100000 r1000",
         "98999,-1000 99999,1000 101000,1000 101000,0 99000,-1000"},
        {"ends 5 units apart",
         {{{0, 0}, {100000, 0}}, {SQUARE, 1000}},
         {{{100005, 0}, {100005, 100000}}, {SQUARE, 1000}},
         "0,0 100004,0 r1000",
         "100005,0 100005,100000 r1000",
         "99004,1000 99005,1000 101005,0 101005,-1000 100004,-1000"},
        {"ends that can't meet",
         {{{0, 0}, {100000, 0}}, {ROUND, 1000}},
         {{{100005, 90}, {200005, 100000}}, {ROUND, 1000}},
         "0,0 100000,0 r1",
         "100005,90 200005,100000 r1",
         "none"},
        {"the first shorter than wide",
         {{{0, 0}, {1500, 0}}, {ROUND, 1000}},
         {{{1500, 0}, {1500, 9000}}, {ROUND, 1000}},
         "0,0 0,0 r1",
         "1500,0 1500,9000 r1000",
         "0,-1000 0,1000 500,0 2500,0"},
        {"the second shorter than wide",
         {{{0, 0}, {9000, 0}}, {ROUND, 1000}},
         {{{9000, 0}, {9000, 1500}}, {ROUND, 1000}},
         "0,0 9000,0 r1000",
         "0,0 0,0 r1",
         "8000,1500 10000,1500 9000,-1000 9000,1000"},
        {"turning back sharply, with sides that meet far off",
         {{{0, 0}, {1000000, 0}}, {ROUND, 10000}},
         {{{1000000, 0}, {500000, 300000}}, {ROUND, 10000}},
         "0,0 1000000,0 r10000",
         "1000000,0 500000,300000 r10000",
         "none"},
        {"turning back, where rounding exchanges the corners on the inner side",
         {{{0, 0}, {100000, 0}}, {SQUARE, 1000}},
         {{{100000, 0}, {0, 51000}}, {SQUARE, 1000}},
         "0,0 103162,0 r1000",
         "102818,-1437 0,51000 r1000",
         "95839,1000 103272,-546 104163,-1000 103162,-1000"},
        {"collinear",
         {{{0, 0}, {9000, 0}}, {ROUND, 1000}},
         {{{9000, 0}, {19000, 9}}, {ROUND, 1000}},
         "0,0 9000,0 r1000",
         "9000,0 19000,9 r1000",
         "none"},
        {"no length",
         {{{9000, 0}, {9000, 0}}, {ROUND, 1000}},
         {{{9000, 0}, {9000, 5000}}, {ROUND, 1000}},
         "9000,0 9000,0 r1000",
         "9000,0 9000,5000 r1000",
         "none"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        mat__line_t n1 = {}, n2 = {};
        mat_cont_holder patch;
        ASSERT_EQ(mat__cont_join_lines(&c.l1, &c.l2, 20000, &n1, &n2, &patch), 0);
        EXPECT_EQ(text_of(n1), c.new_l1);
        EXPECT_EQ(text_of(n2), c.new_l2);
        EXPECT_EQ(patch ? test::text_of(patch) : "none", c.patch);
        EXPECT_EQ(patch ? test::faults_of(patch) : "", "");
    }
}

// Whether a point lies in a stroke, 3 units wider.
bool in_stroke(const mat__line_t &line, const mat__dpoint_t &p) {
    const mat__dpoint_t ps = to_dpoint(line.seg.ps);
    const double len = point_dist(line.seg.ps, line.seg.pe), r = line.w.r + 3.0;
    const double ux = (line.seg.pe.x - ps.x) / len, uy = (line.seg.pe.y - ps.y) / len;
    const double along = (p.x - ps.x) * ux + (p.y - ps.y) * uy, aside = (p.y - ps.y) * ux - (p.x - ps.x) * uy;
    const double beyond = std::max({0.0, -along, along - len});
    return std::fabs(aside) <= r && (line.w.cap == MAT_CAP_SQUARE ? beyond <= r : std::hypot(aside, beyond) <= r);
}

// The mitred joint is covered whole: both strokes up to the corner, and the corner out to where their sides meet.
TEST(cont_join_lines, cover_the_joint) {
    std::mt19937 random(1);
    const auto any = [&](int32_t from, int32_t to) { return std::uniform_int_distribution<int32_t>(from, to)(random); };
    int joined = 0;
    for (int i = 0; i < 4000; ++i) {
        const mat__point_t corner = {any(-1000000, 1000000), any(-1000000, 1000000)};
        const auto far = [&] { return mat__point_t{corner.x + any(-900000, 900000), corner.y + any(-900000, 900000)}; };
        mat__line_t l1 = {{far(), corner}, {uint32_t(any(0, 1)), uint32_t(any(100, 60000))}};
        mat__line_t l2 = {{corner, far()}, {l1.w.cap, uint32_t(any(100, 60000))}};
        mat__line_t n1, n2;
        mat_cont_holder patch;
        ASSERT_EQ(mat__cont_join_lines(&l1, &l2, 2000000, &n1, &n2, &patch), 0);
        if (!patch || n1.w.r != l1.w.r || n2.w.r != l2.w.r) continue;
        ASSERT_EQ(test::faults_of(patch), "");
        ++joined;

        const double len1 = point_dist(l1.seg.ps, corner), len2 = point_dist(corner, l2.seg.pe);
        const mat__dpoint_t u1 = {(double(corner.x) - l1.seg.ps.x) / len1, (double(corner.y) - l1.seg.ps.y) / len1};
        const mat__dpoint_t u2 = {(double(l2.seg.pe.x) - corner.x) / len2, (double(l2.seg.pe.y) - corner.y) / len2};
        const double sine = u1.x * u2.y - u1.y * u2.x, cosine = u1.x * u2.x + u1.y * u2.y;
        const double out = sine > 0 ? -1 : 1;  // the outer side
        const double r1 = l1.w.r, r2 = l2.w.r;
        // The outer corner, from the corner along each line.
        const double to_out = (r2 - r1 * cosine) / std::fabs(sine);
        const double to_out2 = (r1 - r2 * cosine) / std::fabs(sine);
        for (int k = 0; k < 60; ++k) {
            const double a = any(5, 995) / 1000.0, b = any(-995, 995) / 1000.0;
            const bool first = k % 2;
            const mat__dpoint_t &u = first ? u1 : u2;
            const double r = first ? r1 : r2;
            const double end = b * out > 0 ? (first ? to_out : to_out2) * std::fabs(b) : 0;
            const double t = first ? -len1 + a * (len1 + end) : a * (len2 + end) - end;
            const mat__dpoint_t p = {corner.x + t * u.x - b * r * u.y, corner.y + t * u.y + b * r * u.x};
            // What sticks out beyond the other line's outer side is cut off.
            const mat__dpoint_t &other = first ? u2 : u1;
            const double beyond = out * ((p.y - corner.y) * other.x - (p.x - corner.x) * other.y);
            if (beyond > (first ? r2 : r1)) continue;
            bool covered = in_stroke(n1, p) || in_stroke(n2, p);
            for (const auto &[dx, dy] : {std::pair{0, 0}, {3, 0}, {-3, 0}, {0, 3}, {0, -3}}) {
                const mat__point_t at = {round_i32(p.x) + dx, round_i32(p.y) + dy};
                int32_t in_patch = 0;
                EXPECT_EQ(mat__query_point_in_cont(patch, &at, &in_patch), 0);
                covered = covered || in_patch;
            }
            if (covered) continue;
            FAIL() << text_of(l1) << " | " << text_of(l2) << " cap " << l1.w.cap << ": " << round_point(p)
                   << test::picture_of({patch});
        }
    }
    EXPECT_GT(joined, 3000);
}

// However sharp the turn, short the lines and small the reach, the trace stays in one piece.
TEST(cont_join_lines, never_cut_the_trace) {
    std::mt19937 random(1);
    const auto any = [&](int32_t from, int32_t to) { return std::uniform_int_distribution<int32_t>(from, to)(random); };
    for (int i = 0; i < 500; ++i) {
        const mat__point_t corner = {any(-1000000, 1000000), any(-1000000, 1000000)};
        const int32_t len = i % 2 ? 900000 : 60000;
        const auto far = [&] { return mat__point_t{corner.x + any(-len, len), corner.y + any(-len, len)}; };
        const mat__width_t w = {uint32_t(any(0, 1)), uint32_t(any(100, 60000))};
        const mat__line_t l1 = {{far(), corner}, w}, l2 = {{corner, far()}, w};
        mat__line_t n1, n2;
        mat_cont_holder patch;
        ASSERT_EQ(mat__cont_join_lines(&l1, &l2, 2 * w.r, &n1, &n2, &patch), 0);

        mat_operands pieces;
        for (const mat__line_t &line : {n1, n2}) {
            if (line.w.r == w.r) pieces.add(shape_of(line));
        }
        if (patch) pieces.add_borrowed(patch);
        const mat_cont_holder trace = test::result_of(pieces);
        int32_t islands;
        ASSERT_EQ(mat__cont_holes_isls(trace, nullptr, &islands, nullptr), 0);
        ASSERT_EQ(islands, 1) << text_of(l1) << " | " << text_of(l2) << " cap " << w.cap << test::picture_of({trace});
    }
}

}  // namespace
