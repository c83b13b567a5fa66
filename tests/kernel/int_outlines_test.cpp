// Any two shapes, against boundaries that this file describes by itself and meets by walking along them.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <sstream>
#include <vector>

#include "kernel/int/int.h"
#include "support/boundaries.h"
#include "support/shapes.h"

namespace {

using namespace boundaries;

using boundary = std::vector<piece>;

boundary box(double x, double y, double w, double h) {
    const vec a = {x, y}, b = {x + w, y}, c = {x + w, y + h}, d = {x, y + h};
    return {way(a, b), way(b, c), way(c, d), way(d, a)};
}

// The side of a stroked arc that lies `dr` further from the centre.
piece side_of(const mat__arc_t &arc, double dr) {
    piece side = arc_of(arc.ps, arc.pe, arc.pc, arc.flags.cw);
    side.r += dr;
    return side;
}

boundary boundary_of(const mat__shape_t &s) {
    switch (s.type) {
    case MAT_SHAPE_SEG:
        return {piece_of(s.s.seg)};
    case MAT_SHAPE_CURVE:
        return {piece_of(s.s.curve)};
    case MAT_SHAPE_CIRCLE:
        return {piece_of(s.s.circle)};
    case MAT_SHAPE_SQUARE: {
        const double r = s.s.square.r;
        return box(s.s.square.pc.x - r, s.s.square.pc.y - r, 2 * r, 2 * r);
    }
    case MAT_SHAPE_RECT:
        return box(s.s.rect.pll.x, s.s.rect.pll.y, s.s.rect.w, s.s.rect.h);
    case MAT_SHAPE_LINE: {
        const double r = s.s.line.w.r;
        const vec a = to_vec(s.s.line.seg.ps), b = to_vec(s.s.line.seg.pe);
        const vec u = (b - a) * (1 / (b - a).length()), n = vec{-u.y, u.x} * r;
        if (s.s.line.w.cap == MAT_CAP_SQUARE) {
            const vec a2 = a - u * r, b2 = b + u * r;
            return {way(a2 + n, b2 + n), way(b2 + n, b2 - n), way(b2 - n, a2 - n), way(a2 - n, a2 + n)};
        }
        const double dir = std::atan2(n.y, n.x);
        return {way(a + n, b + n), way(a - n, b - n), {false, a, {}, r, dir, PI}, {false, b, {}, r, dir, -PI}};
    }
    case MAT_SHAPE_ARC: {
        const mat__arc_t &a = s.s.arc;
        const double r = a.w.r;
        const piece in = side_of(a, -r), out = side_of(a, r);
        const double turn = a.flags.cw ? PI : -PI;
        return {in,
                out,
                {false, to_vec(a.ps), {}, r, in.start, turn},
                {false, to_vec(a.pe), {}, r, in.start + in.sweep, -turn}};
    }
    }
    return {};
}

std::string text_of(const mat__shape_t &s) {
    std::ostringstream out;
    out << "type " << s.type << ':';
    for (size_t i = 0; i < (sizeof s.s) / 4; ++i)
        out << ' ' << reinterpret_cast<const int32_t *>(&s.s)[i];
    return out.str();
}

// Crossings of two boundaries that are no glancing touches and lie well inside both pieces, so that rounding can't
// take them away; and the angle at which they cross, as its sine.
struct crossing {
    vec at;
    double sine;
};

std::vector<crossing> crossings(const boundary &a, const boundary &b) {
    std::vector<crossing> found;
    constexpr double MARGIN = 60;
    for (const piece &p : a) {
        for (const piece &q : b) {
            if (p.length() < 4 * MARGIN || q.length() < 4 * MARGIN) continue;
            const int steps = 256;
            for (int i = 0; i < steps; ++i) {
                double lo = double(i) / steps, hi = double(i + 1) / steps;
                const bool from = q.off(p.at(lo)) > 0;
                if (from == (q.off(p.at(hi)) > 0)) continue;
                for (int n = 0; n < 40; ++n) {
                    const double mid = (lo + hi) / 2;
                    ((q.off(p.at(mid)) > 0) == from ? lo : hi) = mid;
                }
                const vec at = p.at(lo);
                const double l = lo * p.length(), m = q.along(at) * q.length();
                if (l < MARGIN || l > p.length() - MARGIN || m < MARGIN || m > q.length() - MARGIN) continue;
                const double step = 1 / p.length();
                const double sine = std::fabs(q.off(p.at(lo + step)) - q.off(p.at(lo - step))) / 2;
                if (sine > 0.1) found.push_back({at, sine});
            }
        }
    }
    return found;
}

struct shapes {
    std::mt19937 random{7};
    int32_t in(int32_t lo, int32_t hi) { return lo + int32_t(random() % uint32_t(hi - lo + 1)); }
    mat__point_t point() { return {in(0, 200000), in(0, 200000)}; }
    mat__shape_t of(uint32_t type) {
        mat__shape_t s = {};
        s.type = type;
        switch (type) {
        case MAT_SHAPE_SEG:
            s.s.seg = {point(), point()};
            break;
        case MAT_SHAPE_LINE:
            s.s.line.seg = {point(), point()};
            if (in(0, 3) == 0) s.s.line.seg.pe.x = s.s.line.seg.ps.x + 1;
            if (in(0, 3) == 0) s.s.line.seg.pe.y = s.s.line.seg.ps.y + 1;
            if (in(0, 5) == 0) s.s.line.seg.pe.x = s.s.line.seg.ps.x;
            s.s.line.w = {uint32_t(in(0, 1)), uint32_t(in(1000, 30000))};
            break;
        case MAT_SHAPE_CIRCLE:
            s.s.circle = {point(), in(100, 100000)};
            break;
        case MAT_SHAPE_SQUARE:
            s.s.square = {point(), in(100, 100000)};
            break;
        case MAT_SHAPE_RECT:
            s.s.rect = {point(), in(100, 100000), in(100, 100000)};
            break;
        default: {  // arcs whose stroke doesn't bite its own tail
            const mat__point_t pc = point();
            const double r = in(20000, 100000), start = in(0, 6283) / 1000.0, sweep = in(700, 5000) / 1000.0;
            auto end = [&](double a) {
                return mat__point_t{int32_t(std::lround(pc.x + r * std::cos(a))),
                                    int32_t(std::lround(pc.y + r * std::sin(a)))};
            };
            s.s.arc = {end(start), end(start + sweep), pc, {0, 0, 0}, {0, 0}};
            if (in(0, 1)) {
                std::swap(s.s.arc.ps, s.s.arc.pe);
                s.s.arc.flags.cw = 1;
            }
            if (type == MAT_SHAPE_ARC) s.s.arc.w.r = uint32_t(in(600, 6000));
        }
        }
        return s;
    }
};

double distance(const boundary &b, vec v) {
    double least = 1e300;
    for (const piece &p : b)
        least = std::min(least, p.distance(v));
    return least;
}

// Every point lies on both boundaries, every crossing has its point, and the order of the shapes doesn't matter.
TEST(int_outlines, boundaries_meet_where_points_are) {
    constexpr uint32_t types[] = {MAT_SHAPE_SEG,    MAT_SHAPE_CURVE, MAT_SHAPE_LINE, MAT_SHAPE_CIRCLE,
                                  MAT_SHAPE_SQUARE, MAT_SHAPE_RECT,  MAT_SHAPE_ARC};
    shapes make;
    mat__ip_t ip = {}, swapped = {};
    ASSERT_EQ(mat__int_construct(&ip, 2), 0);
    ASSERT_EQ(mat__int_construct(&swapped, 2), 0);
    for (size_t i = 0; i < std::size(types); ++i) {
        for (size_t j = i; j < std::size(types); ++j) {
            const uint32_t type1 = types[i], type2 = types[j];
            int32_t met = 0;
            for (int32_t round = 0; round < 400; ++round) {
                const mat__shape_t a = make.of(type1), b = make.of(type2);
                SCOPED_TRACE(text_of(a) + "\n" + text_of(b));
                ASSERT_EQ(mat__int(&a, &b, &ip, 0), 0);
                ASSERT_EQ(mat__int(&b, &a, &swapped, 0), 0);
                ASSERT_EQ(ip.num, swapped.num);

                const boundary ba = boundary_of(a), bb = boundary_of(b);
                for (int32_t k = 0; k < ip.num; ++k) {
                    const vec v = to_vec(ip.pt[k]);
                    ASSERT_LT(distance(ba, v), 5) << v.x << ',' << v.y;
                    ASSERT_LT(distance(bb, v), 5) << v.x << ',' << v.y;
                }
                for (const crossing &c : crossings(ba, bb)) {
                    double least = 1e300;
                    for (int32_t k = 0; k < ip.num; ++k)
                        least = std::min(least, (to_vec(ip.pt[k]) - c.at).length());
                    ASSERT_LT(least, 4 / c.sine) << "nothing at " << c.at.x << ',' << c.at.y;
                    ++met;
                }
            }
            EXPECT_GT(met, 50) << type1 << ' ' << type2;
        }
    }
    mat__int_destruct(&ip);
    mat__int_destruct(&swapped);
}

// Two stroked arcs of a trace, joined without a bend. Their caps are the two halves of one circle, and meet in the
// corners of the strokes.
TEST(int_outlines, smoothly_joined_arcs) {
    const struct {
        const char *name;
        mat__shape_t a, b;
    } cases[] = {
        {"turning the same way",
         test::arc({40434894, 47272898}, {40612687, 47528752}, {40437988, 47460449}, false, 54528),
         test::arc({40612687, 47528752}, {40401012, 47567509}, {40494867, 47482687}, false, 54528)},
        {"S-shaped", test::arc({37196700, 42236883}, {36785250, 42656809}, {36885034, 42343043}, false, 72204),
         test::arc({36785250, 42656809}, {36490543, 42726930}, {36696188, 42936859}, true, 72204)},
    };
    mat__ip_t ip = {};
    ASSERT_EQ(mat__int_construct(&ip, 2), 0);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        ASSERT_EQ(mat__int(&c.a, &c.b, &ip, 0), 0);
        const vec joint = to_vec(c.a.s.arc.pe), centre = to_vec(c.a.s.arc.pc);
        const vec across = (centre - joint) * (c.a.s.arc.w.r / (centre - joint).length());
        for (const vec &corner : {joint + across, joint - across}) {
            double least = 1e300;
            for (int32_t i = 0; i < ip.num; ++i)
                least = std::min(least, (to_vec(ip.pt[i]) - corner).length());
            EXPECT_LT(least, 3) << corner.x << ',' << corner.y;
        }
    }
    mat__int_destruct(&ip);
}

}  // namespace
