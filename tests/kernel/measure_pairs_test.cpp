// Any two shapes: their distance against one measured by walking along them, in either order and turned.
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <sstream>
#include <vector>

#include "mat/dist.h"
#include "mat/trans.h"
#include "support/truth.h"

namespace {

// Checks mat__dist on random pairs of shapes against a distance found by brute force. Each shape
// record is reduced to a solid: a core of edges, a radius about it and perhaps a filled inside.
// walked() follows the core of one solid while asking the other how far away it is, does the same
// the other way round, and then looks for one shape lying in the other. The test compares that
// answer with the kernel's for both orders of the pair and after turning both shapes, within an
// allowance that depends on the shape types.
struct vec {
    double x, y;
    vec operator+(vec o) const { return {x + o.x, y + o.y}; }
    vec operator-(vec o) const { return {x - o.x, y - o.y}; }
    vec operator*(double k) const { return {x * k, y * k}; }
};

vec to_vec(const mat__point_t &p) {
    return {double(p.x), double(p.y)};
}

// Everything within a radius of a core of edges; a box also fills its core.
struct solid {
    // An empty core is possible, for a type solid_of() doesn't know; away() and least() then stay
    // near their starting value of 1e300.
    std::vector<test::edge_t> core;
    double r = 0;
    bool is_filled = false; // the core runs counter-clockwise

    // Positive outside, negative inside: how far the boundary is, as if no part of the shape covered another.
    double away(vec v) const {
        // A point is inside a filled core when it lies left of, or on, each counter-clockwise
        // edge. That holds for convex outlines, which the boxes here are. Elsewhere the radius is
        // taken off the distance to the core, so a point 3 from the core of a stroke with r 10
        // gives -7.
        double least = 1e300;
        bool is_inside = is_filled;
        for (const test::edge_t &e : core) {
            least = std::min(least, e.from(v.x, v.y));
            is_inside &= (e.qx - e.px) * (v.y - e.py) - (e.qy - e.py) * (v.x - e.px) >= 0;
        }
        return is_inside ? -least : least - r;
    }

    // The least of f along the core: of samples, then about the best ones.
    double least(const std::function<double(vec)> &f) const {
        // The samples find the valleys, as the function may have several along one edge, and the
        // search below refines each of them.
        constexpr int STEPS = 64;
        double found = 1e300;
        for (const test::edge_t &e : core) {
            auto at = [&](double t) {
                const auto [x, y] = e.at(t);
                return f({x, y});
            };
            double sampled[STEPS + 1];
            for (int i = 0; i <= STEPS; ++i)
                found = std::min(found, sampled[i] = at(double(i) / STEPS));
            for (int i = 0; i <= STEPS; ++i) {
                // A sample with a smaller neighbour is no valley. Equal neighbours don't rule it
                // out, so flat stretches are searched too.
                if ((i > 0 && sampled[i - 1] < sampled[i]) || (i < STEPS && sampled[i + 1] < sampled[i])) continue;
                double lo = std::max(i - 1, 0) / double(STEPS), hi = std::min(i + 1, STEPS) / double(STEPS);
                // Each round keeps 0.618 of the bracket, so 30 rounds shrink it about two million
                // times. The bracket spans at most two steps, one to either side of the sample,
                // and is cut off at the ends of the edge.
                for (int n = 0; n < 30; ++n) {
                    const double a = lo + (hi - lo) * 0.382, b = lo + (hi - lo) * 0.618;
                    (at(a) < at(b) ? hi : lo) = at(a) < at(b) ? b : a;
                }
                found = std::min(found, at((lo + hi) / 2));
            }
        }
        return found;
    }
};

// The ends are set directly after construction, so they don't pass through integer points as those
// of a segment record do.
test::edge_t way(vec a, vec b) {
    test::edge_t e(mat__seg_t{});
    e.px = a.x, e.py = a.y, e.qx = b.x, e.qy = b.y;
    return e;
}

// The corners must come counter-clockwise, since away() takes the left of each edge as inside. The
// radius is 0: a box is bounded by its edges alone.
solid filled(vec a, vec b, vec c, vec d) {
    return {{way(a, b), way(b, c), way(c, d), way(d, a)}, 0, true};
}

solid solid_of(const mat__shape_t &s) {
    const auto &b = s.s;
    switch (s.type) {
    // Points and circles become an edge of no length, so that least() and away() need no case of
    // their own for them.
    case MAT_SHAPE_POINT: return {{way(to_vec(b.point), to_vec(b.point))}};
    case MAT_SHAPE_SEG: return {{test::edge_t(b.seg)}};
    case MAT_SHAPE_CURVE: return {{test::edge_t(b.curve)}};
    case MAT_SHAPE_ARC: return {{test::edge_t(b.curve)}, double(b.arc.w.r)};
    case MAT_SHAPE_CIRCLE: return {{way(to_vec(b.circle.pc), to_vec(b.circle.pc))}, double(b.circle.r)};
    case MAT_SHAPE_SQUARE: {
        const vec c = to_vec(b.square.pc);
        const double r = b.square.r;
        return filled(c + vec{-r, -r}, c + vec{r, -r}, c + vec{r, r}, c + vec{-r, r});
    }
    case MAT_SHAPE_RECT: {
        const vec p = to_vec(b.rect.pll);
        const double w = b.rect.w, h = b.rect.h;
        return filled(p, p + vec{w, 0}, p + vec{w, h}, p + vec{0, h});
    }
    case MAT_SHAPE_LINE: {
        const vec p = to_vec(b.line.seg.ps), q = to_vec(b.line.seg.pe);
        const double r = b.line.w.r, len = std::hypot(q.x - p.x, q.y - p.y);
        if (b.line.w.cap == MAT_CAP_ROUND) return {{way(p, q)}, r};
        // u is the half width along the line and n the same turned a quarter to the left; a line
        // without length becomes an upright square. From (0,0) to (30,40) with r 10, u is (6,8)
        // and n is (-8,6), which gives the corners (2,-14), (44,42), (28,54) and (-14,-2),
        // counter-clockwise.
        const vec u = len > 0 ? (q - p) * (r / len) : vec{r, 0}, n = {-u.y, u.x};
        return filled(p - u - n, q + u - n, q + u + n, p - u + n);
    }
    }
    return {};
}

// The distance is negative when one shape lies in the other, 0 when they touch or cross, and
// inclusion tells which one is inside.
struct answer {
    double dist;
    int32_t inclusion;
};

bool has_area(const solid &s) {
    return s.r > 0 || s.is_filled;
}

// How deep a shape lies in another, negative when it doesn't. A hole of the other may lie in the shape: about its centre.
double depth_in(const solid &a, const solid &b) {
    if (!has_area(b)) return -1;
    // Walking follows just the edges of a. A box set around the hole of a ring-like stroke can
    // have all its edges in the stroke while the hole is not covered, so the centre of the arc is
    // tested by itself.
    const vec pc = {b.core[0].cx, b.core[0].cy};
    if (!b.core[0].straight && a.away(pc) < 0 && b.away(pc) > 0) return -1;
    return a.least([&](vec v) { return -b.away(v); }) - a.r;
}

answer walked(const solid &a, const solid &b) {
    // Both directions are needed. For a circle of radius 10 in the middle of a square with half
    // side 100, walking the square's edges gives 90, as if they were apart, while the circle's
    // centre gives -100 - 10 = -110. The smaller one shows they are not apart, and depth_in() then
    // finds 100 - 10 = 90, so the answer is -90.
    const double apart = std::min(a.least([&](vec v) { return b.away(v); }) - a.r,
                                  b.least([&](vec v) { return a.away(v); }) - b.r);
    if (apart > 0) return {apart, MAT_DIST_INC_NONE};
    if (const double depth = depth_in(a, b); depth > 0) return {-depth, MAT_DIST_INC_1_IN_2};
    if (const double depth = depth_in(b, a); depth > 0) return {-depth, MAT_DIST_INC_2_IN_1};
    return {0, MAT_DIST_INC_NONE};
}

// A wide stroke, or one whose ends meet, covers part of what would be its boundary: things in it lie deeper.
bool covers_itself(const mat__shape_t &s) {
    if (s.type != MAT_SHAPE_ARC) return false;
    const test::edge_t arc(s.s.curve);
    const double hw = s.s.arc.w.r;
    // Either the half width about reaches the centre, so no hole is left, or the two ends of a
    // long sweep come so close that their caps overlap. The factors include cases one percent
    // short of that.
    return hw > 0.99 * arc.r || (std::fabs(arc.sweep) > 3 && std::hypot(arc.px - arc.qx, arc.py - arc.qy) < 2.02 * hw);
}

// A stroked arc whose ends lie this close counts as a dot, and the corners of slanted lines are cut to integers twice.
double slack(const mat__shape_t &s) {
    const mat__arc_t &a = s.s.arc;
    if (s.type == MAT_SHAPE_ARC && std::abs(a.ps.x - a.pe.x) < 500 && std::abs(a.ps.y - a.pe.y) < 500) return 360;
    return s.type == MAT_SHAPE_LINE && s.s.line.w.cap == MAT_CAP_SQUARE ? 3 : 1.5;
}

// Dumps the whole union as 32-bit words, which suits every type and lets a failing pair be rebuilt
// from the message.
std::string text_of(const mat__shape_t &s) {
    std::ostringstream out;
    out << "type " << s.type << ':';
    for (size_t i = 0; i < (sizeof s.s) / 4; ++i)
        out << ' ' << reinterpret_cast<const int32_t *>(&s.s)[i];
    return out.str();
}

// Shapes of all sizes near each other: apart, meeting, in one another.
struct shapes {
    // The seed is fixed, so a failing pair turns up again at the same place in the sequence.
    std::mt19937 random{11};
    int32_t in(int32_t lo, int32_t hi) { return lo + int32_t(random() % uint32_t(hi - lo + 1)); }
    // Drawing the exponent instead of the size makes each doubling equally likely, so small shapes
    // are not crowded out by large ones.
    int32_t size() { return int32_t(std::exp2(in(800, 1700) / 100.0)); } // 256 to 131,072
    // The braces make the draw for x come before the one for y; arguments in parentheses would
    // leave that order open.
    mat__point_t near(mat__point_t p, int32_t d) { return {p.x + in(-d, d), p.y + in(-d, d)}; }
    mat__shape_t of(uint32_t type) {
        mat__shape_t s = {};
        s.type = type;
        const int32_t d = size();
        const mat__point_t p = near({0, 0}, 60000);
        switch (type) {
        case MAT_SHAPE_POINT: s.s.point = p; break;
        case MAT_SHAPE_SEG: s.s.seg = {p, near(p, d)}; break;
        case MAT_SHAPE_LINE: s.s.line = {{p, near(p, d)}, {uint32_t(in(0, 1)), uint32_t(size())}}; break;
        case MAT_SHAPE_CIRCLE: s.s.circle = {p, d}; break;
        case MAT_SHAPE_SQUARE: s.s.square = {p, d}; break;
        case MAT_SHAPE_RECT: s.s.rect = {p, d, size()}; break;
        // Curves and arcs share this branch, and the curve is later read from the same leading
        // fields of the union. Rounding puts the ends slightly off the circle.
        default: {
            const double start = in(0, 6283) / 1000.0, sweep = in(200, 6000) / 1000.0;
            auto end = [&](double a) {
                return mat__point_t{int32_t(std::lround(p.x + d * std::cos(a))),
                                    int32_t(std::lround(p.y + d * std::sin(a)))};
            };
            s.s.arc = {end(start), end(start + sweep), p, {uint32_t(in(0, 1)), 0, 0}, {0, 0}};
            // One in six gets equal ends, which stands for a full circle.
            if (in(0, 5) == 0) s.s.arc.pe = s.s.arc.ps;
            // The half width stays at least 10 below the radius. As d is 256 or more, the limit is
            // positive.
            if (type == MAT_SHAPE_ARC) s.s.arc.w.r = uint32_t(std::min(size(), d - 10));
        }
        }
        return s;
    }
};

mat__dist_t dist(const mat__shape_t &a, const mat__shape_t &b, int32_t mode) {
    mat__dist_t d = {};
    EXPECT_EQ(mat__dist(&a, &b, &d, mode), 0);
    return d;
}

// Eight types against eight, 150 rounds each, make 9600 pairs unless the environment asks for
// another number of rounds.
TEST(measure_pairs, distances_are_those_walked) {
    constexpr uint32_t types[] = {MAT_SHAPE_POINT,  MAT_SHAPE_SEG,    MAT_SHAPE_CURVE, MAT_SHAPE_LINE,
                                  MAT_SHAPE_CIRCLE, MAT_SHAPE_SQUARE, MAT_SHAPE_RECT,  MAT_SHAPE_ARC};
    const char *more = std::getenv("MEASURE_PAIRS"); // rounds for a longer search
    const int rounds = more ? std::atoi(more) : 150;
    mat__trans_t quarter = {};
    quarter.angle = 1;
    shapes make;
    for (const uint32_t type1 : types) {
        for (const uint32_t type2 : types) {
            for (int i = 0; i < rounds; ++i) {
                const mat__shape_t a = make.of(type1), b = make.of(type2);
                SCOPED_TRACE(text_of(a) + "\n" + text_of(b));
                const solid sa = solid_of(a), sb = solid_of(b);
                const answer want = walked(sa, sb);
                // The allowances of the two shapes add up: 3 for two plain ones, up to 720 for two
                // arcs that may count as dots.
                const double near = slack(a) + slack(b);
                const mat__dist_t d = dist(a, b, DIST_MODE_FULL);

                const mat__dist_t back = dist(b, a, DIST_MODE_FULL);
                // The shape that contains the other decides: if its stroke covers part of its own
                // boundary, the walked depth is too small. The reported distance may then be
                // further below zero, and just the upper bound is checked.
                const bool is_deeper = want.dist < 0 && covers_itself(want.inclusion == MAT_DIST_INC_1_IN_2 ? b : a);
                EXPECT_LE(d.dist, want.dist + near);
                EXPECT_LE(sa.away(to_vec(d.ps)), near + 4) << d.ps.x << ',' << d.ps.y;
                EXPECT_LE(sb.away(to_vec(d.pe)), near + 4) << d.pe.x << ',' << d.pe.y;
                EXPECT_TRUE(is_deeper || d.dist >= want.dist - near) << d.dist << ' ' << want.dist;
                // In full mode a shape lying wholly in another has a negative distance and does
                // not count as intersecting. The mode asked for below reports both cases as an
                // intersection.
                EXPECT_EQ(d.intersect, d.dist == 0);
                EXPECT_NEAR(std::hypot(double(d.ps.x) - d.pe.x, double(d.ps.y) - d.pe.y), std::abs(d.dist), 3);
                EXPECT_NEAR(back.dist, d.dist, 2);
                // Closer to zero than the allowance, rounding decides between apart, touching and
                // inside, so the kind of answer is not compared there.
                if (std::fabs(want.dist) > near) {
                    EXPECT_EQ(d.inclusion, want.inclusion) << want.dist;
                    // Swapping the shapes swaps the two inclusion codes, which are each other's
                    // negative.
                    EXPECT_EQ(back.inclusion, -d.inclusion);
                    EXPECT_EQ(dist(a, b, DIST_MODE_INT_ONLY).intersect, d.dist <= 0);
                }

                // The transform works in place, so copies are turned. Both get the same turn,
                // which must leave their distance as it was.
                mat__shape_t turned_a = a, turned_b = b;
                ASSERT_EQ(mat__trans_shape2(&turned_a, &quarter), 0);
                ASSERT_EQ(mat__trans_shape2(&turned_b, &quarter), 0);
                EXPECT_NEAR(dist(turned_a, turned_b, DIST_MODE_FULL).dist, d.dist, near);
            }
        }
    }
}

} // namespace
