// Any two shapes, thousands of them with a fixed seed: what the library says of their distance and their crossings
// against a walk along boundaries that figures.h describes by itself.
//
// A share of the cases runs by default. MAT_LAWS=full runs them all.
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <optional>

#include "figures.h"
#include "mat/dist.h"
#include "mat/int.h"
#include "support/print.h"

namespace {

using namespace pairs;

constexpr double MEETING = 0.01;  // boundaries walked to within this cross
constexpr double EXACT = 2;       // units: agreement of the library with the walk

// ---- The truth ----

struct gap {
    double size = 1e300;
    vec on_a = {}, on_b = {};
    void take(double d, vec p, vec q) {
        if (d < size) *this = {d, p, q};
    }
};

// The least distance of the walked boundary from the other one, or something less than `enough`.
gap walk(const pieces &walked, const pieces &other, double enough) {
    gap least;
    const auto look = [&](const piece &p, double t) {
        const vec v = p.at(t), q = nearest(other, v);
        const double d = (v - q).length();
        least.take(d, v, q);
        return d;
    };
    constexpr int STEPS = 48;
    for (const piece &p : walked) {
        const int steps = p.length() == 0 ? 0 : STEPS;
        const double step = p.length() / STEPS;
        double d[STEPS + 1];
        for (int i = 0; i <= steps; ++i)
            d[i] = look(p, steps ? double(i) / steps : 0);
        for (int i = 0; i <= steps && steps; ++i) {
            const double before = i ? d[i - 1] : d[i], after = i < steps ? d[i + 1] : d[i];
            if (d[i] > before || d[i] > after || d[i] - step > least.size) continue;
            double lo = std::max(i - 1, 0) / double(steps), hi = std::min(i + 1, steps) / double(steps);
            for (int n = 0; n < 70 && least.size > enough; ++n) {
                const double a = lo + (hi - lo) * 0.382, b = lo + (hi - lo) * 0.618;
                const bool is_left = look(p, a) < look(p, b);
                (is_left ? hi : lo) = is_left ? b : a;
            }
        }
    }
    return least;
}

gap gap_between(const std::vector<pieces> &a, const std::vector<pieces> &b) {
    gap least;
    for (const pieces &p : a) {
        for (const pieces &q : b) {
            const gap there = walk(p, q, MEETING / 2);
            least.take(there.size, there.on_a, there.on_b);
            if (least.size < MEETING) return least;
            const gap back = walk(q, p, MEETING / 2);
            least.take(back.size, back.on_b, back.on_a);
            if (least.size < MEETING) return least;
        }
    }
    return least;
}

struct truth {
    double dist;  // as the library has it: negative inside, 0 where the shapes overlap without that
    int32_t inclusion;
    double woven = 0;  // shapes that overlap though their boundaries lie this far apart
};

truth measure(const figure &a, const figure &b, vec shift = {0, 0}) {
    std::vector<pieces> moved = a.boundary;
    for (pieces &part : moved) {
        for (piece &p : part) {
            p.p = p.p + shift;
            p.q = p.q + shift;
        }
    }
    const double gap = gap_between(moved, b.boundary).size;
    if (gap < MEETING) return {0, 0};
    // No part of a boundary crosses the other shape's: each lies inside or outside as a whole.
    size_t a_in_b = 0, b_in_a = 0;
    for (const pieces &p : moved)
        a_in_b += b.covers && b.covers(p[0].at(0.5));
    for (const pieces &q : b.boundary)
        b_in_a += a.covers && a.covers(q[0].at(0.5) - shift);
    if (a_in_b == 0 && b_in_a == 0) return {gap, 0};
    if (a_in_b == moved.size() && b_in_a == 0) return {-gap, MAT_DIST_INC_1_IN_2};
    if (b_in_a == b.boundary.size() && a_in_b == 0) return {-gap, MAT_DIST_INC_2_IN_1};
    return {0, 0, gap};
}

// Shapes that overlap however one of them is moved by a few units: no rounding takes that away.
bool do_surely_overlap(const figure &a, const figure &b, double by) {
    for (int i = 0; i < 8; ++i) {
        const vec shift = vec{std::cos(i * PI / 4), std::sin(i * PI / 4)} * by;
        if (measure(a, b, shift).dist != 0) return false;
    }
    return true;
}

double distance_from(const figure &f, vec v) {
    double least = 1e300;
    for (const pieces &part : f.boundary)
        least = std::min(least, (v - nearest(part, v)).length());
    return least;
}

// Whether the boundary of a shape lies partly inside and partly outside the other one, by more than rounding on both
// sides.
bool do_surely_cross(const figure &a, const figure &b, double by) {
    if (!b.covers) return a.covers ? do_surely_cross(b, a, by) : true;
    bool is_in = false, is_out = false;
    for (const pieces &part : a.boundary) {
        for (const piece &p : part) {
            for (double t = 0; t <= 1; t += 1.0 / 64) {
                const vec v = p.at(t);
                double off = 1e300;
                for (const pieces &side : b.boundary)
                    off = std::min(off, (v - nearest(side, v)).length());
                if (off > by) (b.covers(v) ? is_in : is_out) = true;
            }
        }
    }
    return is_in && is_out;
}

// ---- Shapes moved ----

using mover = std::function<mat__point_t(const mat__point_t &)>;

std::string moved_text(const std::string &text, const mover &move) {
    std::ostringstream out;
    std::istringstream in(text);
    char c;
    while (in.get(c)) {
        if (c != '-' && !std::isdigit(c)) {
            out << c;
            continue;
        }
        in.unget();
        mat__point_t p;
        in >> p.x >> c >> p.y;
        out << move(p).x << ',' << move(p).y;
    }
    return out.str();
}

// A figure moved or turned by quarters.
figure moved(const figure &f, const mover &move) {
    figure m;
    m.shape = f.shape;
    auto &s = m.shape.s;
    switch (f.shape.type) {
    case MAT_SHAPE_RECT: {
        const mat__point_t a = move(s.rect.pll), b = move({s.rect.pll.x + s.rect.w, s.rect.pll.y + s.rect.h});
        s.rect = {{std::min(a.x, b.x), std::min(a.y, b.y)}, std::abs(a.x - b.x), std::abs(a.y - b.y)};
        break;
    }
    case MAT_SHAPE_CONT:
        set_contour(moved_text(f.contour_text, move), f.has_index, &m);
        break;
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_ARC:
        s.curve.pc = move(s.curve.pc);
        [[fallthrough]];
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_LINE:
        s.seg.pe = move(s.seg.pe);
        [[fallthrough]];
    default:
        s.point = move(s.point);
    }
    describe(&m);
    return m;
}

mat__point_t quarter_turn(const mat__point_t &p) {
    return {p.y + 1000, 500 - p.x};
}

// ---- The laws ----

const char *name_of(uint32_t type) {
    switch (type) {
    case MAT_SHAPE_POINT:
        return "point";
    case MAT_SHAPE_SEG:
        return "seg";
    case MAT_SHAPE_CURVE:
        return "curve";
    case MAT_SHAPE_LINE:
        return "line";
    case MAT_SHAPE_CIRCLE:
        return "circle";
    case MAT_SHAPE_SQUARE:
        return "square";
    case MAT_SHAPE_RECT:
        return "rect";
    case MAT_SHAPE_ARC:
        return "arc";
    }
    return "cont";
}

std::string text_of(const figure &f) {
    std::ostringstream out;
    const auto &s = f.shape.s;
    const auto point = [&](const mat__point_t &p) { out << " {" << p.x << ", " << p.y << '}'; };
    out << name_of(f.shape.type);
    switch (f.shape.type) {
    case MAT_SHAPE_CONT:
        out << " \"" << f.contour_text << '"';
        break;
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_ARC:
        point(s.arc.ps);
        point(s.arc.pe);
        point(s.arc.pc);
        out << (s.arc.flags.cw ? " cw" : " ccw");
        if (f.shape.type == MAT_SHAPE_ARC) out << " r " << s.arc.w.r;
        break;
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_LINE:
        point(s.seg.ps);
        point(s.seg.pe);
        if (f.shape.type == MAT_SHAPE_LINE) out << (s.line.w.cap ? " square r " : " round r ") << s.line.w.r;
        break;
    case MAT_SHAPE_RECT:
        point(s.rect.pll);
        out << ' ' << s.rect.w << " x " << s.rect.h;
        break;
    default:
        point(s.point);
        if (f.shape.type != MAT_SHAPE_POINT) out << " r " << s.circle.r;
    }
    return out.str();
}

std::string text_of(const mat__dist_t &d) {
    std::ostringstream out;
    out << d.dist << ' ' << d.ps << ' ' << d.pe << (d.intersect ? " meets" : "") << " inclusion " << d.inclusion;
    return out.str();
}

struct laws {
    const figure &a, &b;
    std::map<std::string, std::string> broken = {};

    void fail(const std::string &law, const std::string &what) { broken.emplace(law, what); }

    mat__dist_t ask(const figure &first, const figure &second, int32_t mode, int32_t bound = 0) {
        mat__dist_t d = {{7, 7}, {7, 7}, bound, 7, 7};
        if (const int32_t status = mat__dist(&first.shape, &second.shape, &d, mode)) {
            fail("status", "mode " + std::to_string(mode) + ": " + std::to_string(status));
        }
        return d;
    }

    void check() {
        const truth real = measure(a, b);
        const double slack = EXACT + a.slack + b.slack + a.coarse + b.coarse;
        const bool overlap = real.dist == 0 && a.coarse + b.coarse == 0 && do_surely_overlap(a, b, slack + 1) &&
                             (real.woven > 0 || do_surely_cross(a, b, slack));
        const bool apart = std::fabs(real.dist) > slack;

        const mat__dist_t full = ask(a, b, DIST_MODE_FULL);
        const std::string says = text_of(full) + ", walked " + std::to_string(real.dist);
        // Contours that interlace, and stroked arcs measured as contours, meet and keep the distance of boundaries.
        const bool are_conts =
            b.shape.type == MAT_SHAPE_CONT && (a.shape.type == MAT_SHAPE_CONT || a.shape.type == MAT_SHAPE_ARC);
        const bool interlace = a.boundary.size() + b.boundary.size() > 2 && real.dist == 0;
        if (are_conts && interlace && full.intersect && full.dist > 0) {
            if (full.dist < real.woven - slack) fail("interlaced contours", says);
            check_clearance(full, true);
            return;
        }
        if (std::fabs(full.dist - real.dist) > slack) fail("distance", says);
        if (overlap && full.dist != 0) fail("overlap is 0", says);
        if ((full.dist == 0) != (full.intersect != 0)) fail("meeting is 0", says);
        if (apart && full.inclusion != real.inclusion) fail("inclusion", says);
        if (apart) {
            // Of what lies near the middle of a stroke, the direction to its edge is open by rounding.
            const bool in_stroke = stroke_of(real.inclusion == MAT_DIST_INC_1_IN_2 ? b : a) > 0 && real.inclusion;
            const double off_a = distance_from(a, to_vec(full.ps)) - (in_stroke ? 2 * stroke_of(a) : 0);
            const double off_b = distance_from(b, to_vec(full.pe)) - (in_stroke ? 2 * stroke_of(b) : 0);
            if (std::max(off_a, off_b) > slack) fail("closest points lie on the shapes", says);
            const double between = (to_vec(full.ps) - to_vec(full.pe)).length();
            if (std::fabs(between - std::abs(full.dist)) > slack) fail("closest points are that far apart", says);
        }

        const mat__dist_t back = ask(b, a, DIST_MODE_FULL);
        const bool same_type = a.shape.type == b.shape.type;
        if (std::abs(back.dist - full.dist) > (same_type ? EXACT + a.coarse + b.coarse : 0) ||
            (apart && back.inclusion != -full.inclusion)) {
            fail("exchanged", says + "; " + text_of(back));
        }
        if (!same_type && full.dist != 0 && !(back.ps == full.pe && back.pe == full.ps)) {
            fail("points exchanged", says + "; " + text_of(back));
        }

        const figure a2 = moved(a, quarter_turn), b2 = moved(b, quarter_turn);
        const mat__dist_t turn = ask(a2, b2, DIST_MODE_FULL);
        if (std::abs(turn.dist - full.dist) > slack || (apart && turn.inclusion != full.inclusion)) {
            fail("turned", says + "; " + text_of(turn));
        }

        if (apart || overlap) {
            const mat__dist_t touch = ask(a, b, DIST_MODE_INT_ONLY);
            if ((touch.intersect != 0) != (real.dist <= 0)) fail("only whether they meet", says);
            const mat__dist_t touch2 = ask(b, a, DIST_MODE_INT_ONLY);
            if ((touch2.intersect != 0) != (real.dist <= 0)) fail("only whether they meet, exchanged", says);
        }
        if (apart) {
            const mat__dist_t plain = ask(a, b, DIST_MODE_NON_INT);
            if (std::abs(plain.dist - full.dist) > 1 || plain.inclusion != full.inclusion) {
                fail("without looking for crossings", says + "; " + text_of(plain));
            }
            const mat__dist_t bounded = ask(a, b, DIST_MODE_BOUNDED, std::abs(full.dist) + 1);
            if (bounded.dist != full.dist) fail("within a bound", says + "; " + text_of(bounded));
        }
        check_clearance(full, apart || overlap);
        check_crossings(real, overlap, slack);
    }

    void check_clearance(const mat__dist_t &full, bool is_clear) {
        int32_t clearance = -1, near_dist = -1;
        uint8_t is_near = 2;
        if (mat__dist_dist(&a.shape, &b.shape, &clearance)) fail("clearance", "status");
        const int32_t wanted = full.intersect ? 0 : std::max(full.dist, 0);
        if (std::abs(clearance - wanted) > EXACT) fail("clearance", std::to_string(clearance) + ", " + text_of(full));
        for (const int32_t more : {-3, 0, 3}) {
            if (clearance + more <= 0 && !is_clear) continue;  // only asked whether they meet
            // Edges of contours that lie beyond the threshold by part of a unit aren't looked at.
            if (more == 0 && clearance > 0 && b.shape.type == MAT_SHAPE_CONT) continue;
            const int32_t threshold = std::max(clearance + more, 0);
            if (mat__dist_near(&a.shape, &b.shape, threshold, DIST_MODE_FULL, &is_near, &near_dist)) {
                fail("nearness", "status");
            }
            if (is_near != (clearance <= threshold)) fail("nearness", std::to_string(threshold) + ", " + text_of(full));
        }
    }

    static double stroke_of(const figure &f) {
        if (f.shape.type == MAT_SHAPE_LINE) return f.shape.s.line.w.r;
        return f.shape.type == MAT_SHAPE_ARC ? f.shape.s.arc.w.r : 0;
    }

    void check_crossings(const truth &real, bool overlap, double slack) {
        if (a.shape.type == MAT_SHAPE_POINT || b.shape.type == MAT_SHAPE_POINT) return;
        mat__ip_t ip = {};
        mat__int_construct(&ip, 4);
        if (mat__int(&a.shape, &b.shape, &ip, 0)) fail("crossings", "status");
        if (std::fabs(real.dist) > slack && ip.num) fail("crossings", "some, of shapes apart");
        if (overlap && real.woven == 0 && !ip.num && do_surely_cross(a, b, slack + 1)) fail("crossings", "none");
        for (int32_t i = 0; i < ip.num; ++i) {
            const double off = std::max(distance_from(a, to_vec(ip.pt[i])), distance_from(b, to_vec(ip.pt[i])));
            if (off > slack + 1) fail("crossings lie on both", std::to_string(off));
        }
        mat__int_destruct(&ip);
    }
};

// The second shape moved until it all but touches the first.
figure moved_close(const figure &a, const figure &b, maker &make) {
    const gap between = gap_between(a.boundary, b.boundary);
    const vec way = between.on_a - between.on_b;
    const int32_t dx = int32_t(std::lround(way.x)) + make.up_to(6) - 3;
    const int32_t dy = int32_t(std::lround(way.y)) + make.up_to(6) - 3;
    return moved(b, [=](const mat__point_t &p) { return mat__point_t{p.x + dx, p.y + dy}; });
}

constexpr uint32_t TYPES[] = {MAT_SHAPE_POINT,  MAT_SHAPE_SEG,  MAT_SHAPE_CURVE, MAT_SHAPE_LINE, MAT_SHAPE_CIRCLE,
                              MAT_SHAPE_SQUARE, MAT_SHAPE_RECT, MAT_SHAPE_ARC,   MAT_SHAPE_CONT};

class any_two : public testing::TestWithParam<std::pair<uint32_t, uint32_t>> {};

TEST_P(any_two, keep_the_laws_of_distances) {
    const auto [type1, type2] = GetParam();
    const char *wanted = std::getenv("MAT_LAWS");
    const int cases = wanted && std::string(wanted) == "full" ? 5000 : 200;
    maker make(type1 * 1000 + type2);
    std::map<std::string, int> broken;
    for (int i = 0; i < cases; ++i) {
        const double size1 = std::pow(10, 0.3 + 7 * make.part()), size2 = size1 * std::pow(10, 1 - 2 * make.part());
        const vec about = {(make.part() - 0.5) * 1e8, (make.part() - 0.5) * 1e8};
        const figure a = make.make(type1, about, std::min(size1, 2e7));
        figure b = make.make(type2, about, std::min(size2, 2e7));
        if (make.once_in(3)) b = moved_close(a, b, make);
        laws laws{a, b};
        laws.check();
        for (const auto &[law, what] : laws.broken) {
            if (++broken[law] > 1) continue;
            ADD_FAILURE() << law << " (case " << i << ")\n  " << text_of(a) << "\n  " << text_of(b) << "\n  " << what;
        }
    }
    for (const auto &[law, count] : broken)
        ADD_FAILURE() << law << ": " << count << " of " << cases;
}

std::vector<std::pair<uint32_t, uint32_t>> all_pairs() {
    std::vector<std::pair<uint32_t, uint32_t>> all;
    for (uint32_t a : TYPES) {
        for (uint32_t b : TYPES) {
            if (a <= b) all.emplace_back(a, b);
        }
    }
    return all;
}

INSTANTIATE_TEST_SUITE_P(pairs, any_two, testing::ValuesIn(all_pairs()), [](const auto &param) {
    return std::string(name_of(param.param.first)) + "_" + name_of(param.param.second);
});

// An end that rounding took off its circle beside an axis, where the arc runs almost flat: what lies there must not
// fall off the arc.
TEST(arcs, ends_beside_an_axis) {
    maker make(1);
    for (const double r : {1e4, 1e5, 1e6, 1e7}) {
        for (int i = 0; i < 3000; ++i) {
            const double flat = std::sqrt(r), end = (make.part() * 2 - 1) * 3 * flat,
                         at = end - 5 - 4 * flat * make.part();
            const int32_t x = int32_t(std::lround(at)), low = -int32_t(r), r2 = int32_t(r * (0.1 + make.part()));
            mat__shape_t arc = {}, point = {}, circle = {}, across = {};
            arc.type = across.type = MAT_SHAPE_CURVE;
            arc.s.curve.ps = {int32_t(std::lround(-r * std::cos(1))), int32_t(std::lround(-r * std::sin(1)))};
            arc.s.curve.pe = {int32_t(std::lround(end)), -int32_t(std::lround(std::sqrt(r * r - end * end)))};
            point.type = MAT_SHAPE_POINT;
            point.s.point = {x, low - 10};
            circle.type = MAT_SHAPE_CIRCLE;
            circle.s.circle = {{x + r2, low}, r2};
            across.s.curve = {{x + r2, low - r2}, {x + r2, low + r2}, {x + r2, low}, {1, 0, 0}};

            mat__dist_t d;
            ASSERT_EQ(mat__dist(&arc, &point, &d, DIST_MODE_FULL), 0);
            ASSERT_NEAR(d.dist, to_vec(point.s.point).length() - r, EXACT) << r << ' ' << end << ' ' << x;
            for (const mat__shape_t &other : {circle, across}) {
                ASSERT_EQ(mat__dist(&arc, &other, &d, DIST_MODE_FULL), 0);
                ASSERT_EQ(d.dist, 0) << other.type << ' ' << r << ' ' << end << ' ' << x;
            }
        }
    }
}

}  // namespace
