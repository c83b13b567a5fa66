// Random shapes, and what they cover, described anew: pieces of boundary and a test of points. Nothing here calls the
// library but to make contours.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "mat/cont.h"
#include "support/boundaries.h"
#include "support/contours.h"

namespace pairs {

using namespace boundaries;

using pieces = std::vector<piece>;

inline vec nearest(const pieces &all, vec v) {
    vec best = {};
    double least = 1e300;
    for (const piece &p : all) {
        const vec q = p.nearest(v);
        const double d = (v - q).length();
        if (d < least) {
            least = d;
            best = q;
        }
    }
    return best;
}

// A shape with its boundary, each part of it connected. A shape that covers nothing is its own boundary.
struct figure {
    mat__shape_t shape = {};
    std::string contour_text;
    bool has_index = false;
    std::shared_ptr<mat__cont_rec_t> cont;
    std::vector<pieces> boundary;
    std::function<bool(vec)> covers;  // empty when it has no area
    double slack = 0;                 // units that its own rounding leaves open
    double coarse = 0;                // units by which the library takes it for something simpler
};

inline pieces path(const std::vector<vec> &corners) {
    pieces all;
    for (size_t i = 0; i < corners.size(); ++i)
        all.push_back(way(corners[i], corners[(i + 1) % corners.size()]));
    return all;
}

inline void make_box(vec low, vec high, figure *f) {
    f->boundary = {path({low, {low.x, high.y}, high, {high.x, low.y}})};
    f->covers = [=](vec v) { return low.x <= v.x && v.x <= high.x && low.y <= v.y && v.y <= high.y; };
}

// The stroke of a middle line: of all the sides and caps that could bound it, what isn't covered.
inline void make_stroke(const piece &middle, double r, figure *f) {
    f->covers = [=](vec v) { return middle.distance(v) <= r; };
    pieces sides;
    if (middle.straight) {
        const vec d = middle.q - middle.p;
        const vec n = d.length() == 0 ? vec{0, 0} : vec{-d.y, d.x} * (r / d.length());
        const double dir = std::atan2(n.y, n.x);
        if (d.length() == 0) {
            f->boundary = {{round_way(middle.p, r, 0, 2 * PI)}};
            return;
        }
        f->boundary = {{way(middle.p + n, middle.q + n), way(middle.p - n, middle.q - n),
                        round_way(middle.p, r, dir, PI), round_way(middle.q, r, dir, -PI)}};
        return;
    }
    if (middle.r > r) sides.push_back(round_way(middle.p, middle.r - r, middle.start, middle.sweep));
    sides.push_back(round_way(middle.p, middle.r + r, middle.start, middle.sweep));
    if (std::fabs(middle.sweep) > 2 * PI - 1e-12) {
        for (const piece &side : sides)
            f->boundary.push_back({side});
        return;
    }
    sides.push_back(round_way(middle.at(0), r, 0, 2 * PI));
    sides.push_back(round_way(middle.at(1), r, 0, 2 * PI));
    pieces exposed;
    for (const piece &side : sides) {
        const auto is_free = [&](double t) { return middle.distance(side.at(t)) > r * (1 - 1e-9) - 1e-6; };
        constexpr int STEPS = 720;
        double from = -1;
        for (int i = 0; i < STEPS; ++i) {
            const double t = double(i) / STEPS, next = double(i + 1) / STEPS;
            const bool now = is_free(t), then = is_free(next);
            double cut = next;
            if (now != then) {
                double lo = t, hi = next;
                for (int n = 0; n < 50; ++n)
                    (is_free((lo + hi) / 2) == now ? lo : hi) = (lo + hi) / 2;
                cut = lo;
            }
            if (now && from < 0) from = t;
            if (!now && then) from = cut;
            if (from >= 0 && ((now && !then) || i == STEPS - 1)) {
                const double to = then ? next : cut;
                exposed.push_back(round_way(side.p, side.r, side.start + from * side.sweep, (to - from) * side.sweep));
                from = -1;
            }
        }
    }
    f->boundary = {exposed};
}

// Chains of the exposed pieces that don't hang together are parts of their own: the hole of an almost closed ring.
inline void split_parts(figure *f) {
    std::vector<pieces> parts;
    for (const pieces &all : f->boundary) {
        std::vector<int> part(all.size());
        for (size_t i = 0; i < all.size(); ++i)
            part[i] = int(i);
        const auto ends_meet = [](const piece &a, const piece &b) {
            const double tol = 1e-3 * (1 + a.r + b.r) * 1e-3 + 0.01;
            for (double s : {0.0, 1.0}) {
                for (double t : {0.0, 1.0}) {
                    if ((a.at(s) - b.at(t)).length() < tol) return true;
                }
            }
            return false;
        };
        for (size_t i = 0; i < all.size(); ++i) {
            for (size_t k = 0; k < i; ++k) {
                if (part[i] == part[k] || !ends_meet(all[i], all[k])) continue;
                const int old = part[i], now = part[k];
                for (int &p : part) {
                    if (p == old) p = now;
                }
            }
        }
        for (size_t i = 0; i < all.size(); ++i) {
            pieces chain;
            for (size_t k = 0; k < all.size(); ++k) {
                if (part[k] == int(i)) chain.push_back(all[k]);
            }
            if (!chain.empty()) parts.push_back(chain);
        }
    }
    f->boundary = parts;
}

inline void set_contour(const std::string &text, bool has_index, figure *f) {
    mat_cont_holder cont = test::contour(text);
    if (has_index) mat__cont_make_inh(&cont);
    f->contour_text = text;
    f->has_index = has_index;
    f->cont.reset(cont.release(), mat__cont_free);
    f->shape.s.cont = f->cont.get();
}

// ---- Where the library says something else on purpose ----

// A ring whose hole is narrower than this has none: no such arcs are made.
constexpr double PINHOLE = 12;

// The ends of an arc are rounded to units, and so lie on two circles.
inline double end_off(const mat__curve_t &c) {
    return std::fabs((to_vec(c.ps) - to_vec(c.pc)).length() - (to_vec(c.pe) - to_vec(c.pc)).length());
}

inline void set_exceptions_of_arc(const mat__curve_t &c, double r, const piece &middle, figure *f) {
    const double off = end_off(c);
    const vec way = to_vec(c.pe) - to_vec(c.ps);
    const double chord = way.length(), sweep = std::fabs(middle.sweep);
    f->slack = off + 0.5;  // its radius is cut or rounded to units
    if (chord == 0) return;

    // The centre is moved until both ends have one distance from it. That turns the normals along which the sides of a
    // stroke lie, and moves the far side of an arc of more than half a turn, by 100 units at most.
    f->slack += off * r / chord;
    if (sweep > PI && middle.r <= 100 * chord) f->coarse = 2 * off * middle.r / chord;

    // Ends closer than this are one place: a short stroke is a dot, an almost closed one a ring.
    constexpr double ONE_PLACE = 500;
    if (r > 0 && std::max(std::fabs(way.x), std::fabs(way.y)) < ONE_PLACE) {
        const double bulge = (middle.at(0.5) - (middle.at(0) + middle.at(1)) * 0.5).length();
        f->coarse += sweep > PI ? chord : bulge + chord;
    }

    // So near its centre the inner side of a stroke is a straight way.
    const double inner_r = middle.r - r;
    if (r > 0 && inner_r > 0 && inner_r < 100) f->coarse += 2 * inner_r;

    // Where the caps of a stroke run into each other they may cross at a flat angle.
    const bool overlaps_itself = r >= middle.r || (sweep > PI && chord <= 2 * r);
    if (overlaps_itself) f->coarse += std::sqrt(2 * r * (off + 1));
}

inline void describe(figure *f) {
    const auto &s = f->shape.s;
    if (f->shape.type == MAT_SHAPE_CURVE || f->shape.type == MAT_SHAPE_ARC) {
        const double r = f->shape.type == MAT_SHAPE_ARC ? s.arc.w.r : 0;
        set_exceptions_of_arc(s.curve, r, piece_of(s.curve), f);
    }
    switch (f->shape.type) {
    case MAT_SHAPE_POINT:
        f->boundary = {{way(to_vec(s.point), to_vec(s.point))}};
        break;
    case MAT_SHAPE_SEG:
        f->boundary = {{piece_of(s.seg)}};
        break;
    case MAT_SHAPE_CURVE:
        f->boundary = {{piece_of(s.curve)}};
        break;
    case MAT_SHAPE_CIRCLE: {
        const vec pc = to_vec(s.circle.pc);
        const double r = s.circle.r;
        f->boundary = {{round_way(pc, r, 0, 2 * PI)}};
        f->covers = [=](vec v) { return (v - pc).length() <= r; };
        break;
    }
    case MAT_SHAPE_SQUARE: {
        const vec pc = to_vec(s.square.pc), r = {double(s.square.r), double(s.square.r)};
        make_box(pc - r, pc + r, f);
        break;
    }
    case MAT_SHAPE_RECT: {
        const vec ll = to_vec(s.rect.pll);
        make_box(ll, ll + vec{double(s.rect.w), double(s.rect.h)}, f);
        break;
    }
    case MAT_SHAPE_LINE: {
        const vec a = to_vec(s.line.seg.ps), b = to_vec(s.line.seg.pe);
        const double r = s.line.w.r;
        const vec d = (a - b).length() == 0 ? vec{0, 1} : (b - a) * (1 / (b - a).length());
        if (r == 0) {
            f->boundary = {{way(a, b)}};
        } else if (s.line.w.cap == MAT_CAP_ROUND) {
            if (d.x != 0 && d.y != 0) f->slack = 0.5;  // the ends of its sides are rounded
            make_stroke(way(a, b), r, f);
        } else {
            if (d.x != 0 && d.y != 0) f->slack = 1.5;  // its corners are rounded, its ends cut to units
            const vec n = {-d.y * r, d.x * r}, a2 = a - d * r, b2 = b + d * r;
            f->boundary = {path({a2 + n, b2 + n, b2 - n, a2 - n})};
            const double half = (b2 - a2).length() / 2;
            f->covers = [=](vec v) {
                const vec m = v - (a2 + b2) * 0.5;
                return std::fabs(m.x * d.x + m.y * d.y) <= half && std::fabs(cross(d, m)) <= r;
            };
        }
        break;
    }
    case MAT_SHAPE_ARC: {
        const piece middle = arc_of(s.arc.ps, s.arc.pe, s.arc.pc, s.arc.flags.cw);
        if (s.arc.w.r == 0) {
            f->boundary = {{middle}};
        } else {
            make_stroke(middle, s.arc.w.r, f);
            split_parts(f);
        }
        break;
    }
    case MAT_SHAPE_CONT: {
        const mat__cont_rec_t *c = s.cont;
        for (int32_t i = 2; i < c->e.hdr.nrec; i += c[i].e.poly.nedge + 2) {
            pieces loop;
            for (int32_t k = i + 2; k < i + 2 + c[i].e.poly.nedge; ++k) {
                if (is_arc(c[k])) f->slack = std::max(f->slack, end_off(c[k].e.curve) + 0.5);
                loop.push_back(piece_of(c[k]));
            }
            f->boundary.push_back(loop);
        }
        const std::vector<pieces> loops = f->boundary;
        f->covers = [=](vec v) {
            double turns = 0;
            for (const pieces &loop : loops) {
                for (const piece &p : loop)
                    turns += p.winding(v);
            }
            return std::fabs(turns) > PI;
        };
        break;
    }
    }
}

// ---- Making them ----

struct maker {
    std::mt19937 random;
    explicit maker(uint32_t seed) : random(seed) {}

    double part() { return random() / 4294967296.0; }
    bool once_in(int n) { return random() % uint32_t(n) == 0; }
    int32_t up_to(double size) { return int32_t(std::lround(part() * size)); }
    mat__point_t point(vec about, double size) {
        return {int32_t(std::lround(about.x + (part() * 2 - 1) * size)),
                int32_t(std::lround(about.y + (part() * 2 - 1) * size))};
    }

    // Ends rounded off the circle; a sweep from a tiny one to the full circle.
    mat__curve_t curve(vec about, double size) {
        for (;;) {
            mat__curve_t c = {};
            c.pc = point(about, size);
            const double r = std::max(2.0, size * (once_in(3) ? part() * part() : part()));
            double sweep = once_in(3) ? std::pow(10, -4 * part()) * 2 * PI : part() * 2 * PI;
            const double start = once_in(4) ? PI / 2 * double(random() % 4) : part() * 2 * PI;
            const auto end = [&](double a) {
                return mat__point_t{int32_t(std::lround(c.pc.x + r * std::cos(a))),
                                    int32_t(std::lround(c.pc.y + r * std::sin(a)))};
            };
            c.flags.cw = random() % 2;
            c.ps = end(start);
            if (once_in(6)) {
                c.pe = c.ps;
                return c;
            }
            if (once_in(8)) sweep = PI;
            c.pe = end(start + (c.flags.cw ? -sweep : sweep));
            // Ends in one direction from the centre don't say which way round the arc goes.
            const vec s = to_vec(c.ps) - to_vec(c.pc), e = to_vec(c.pe) - to_vec(c.pc);
            if (cross(s, e) != 0 || s.x * e.x + s.y * e.y < 0) return c;
        }
    }

    // Corners on a circle, joined by chords and by arcs of that circle, clockwise from a corner on.
    std::string loop(mat__point_t pc, double r, bool is_island, double *inner_r) {
        const int n = 3 + int(random() % 6);
        const double first = part() * 2 * PI;
        std::vector<mat__point_t> corners;
        for (int i = 0; i < n; ++i) {
            const double a = first - 2 * PI * (i + 0.5 * part()) / n;
            corners.push_back(
                {int32_t(std::lround(pc.x + r * std::cos(a))), int32_t(std::lround(pc.y + r * std::sin(a)))});
        }
        if (!is_island) std::reverse(corners.begin(), corners.end());
        std::ostringstream text;
        *inner_r = r;
        for (int i = 0; i < n; ++i) {
            text << (i ? " " : "") << corners[i].x << ',' << corners[i].y;
            if (once_in(3)) {
                text << (is_island ? '>' : '<') << pc.x << ',' << pc.y;
            } else {
                *inner_r =
                    std::min(*inner_r, way(to_vec(corners[i]), to_vec(corners[(i + 1) % n])).distance(to_vec(pc)));
            }
        }
        return text.str();
    }

    std::string circle(mat__point_t pc, int32_t r, bool is_island) {
        std::ostringstream text;
        text << pc.x + r << ',' << pc.y << (is_island ? '>' : '<') << pc.x << ',' << pc.y;
        return text.str();
    }

    // One or two islands, each with a hole or none; or a plate with many round holes, which gets an index of them.
    std::string contour(vec about, double size, bool *has_index) {
        const mat__point_t pc = point(about, size);
        double r = std::max(size * (0.2 + 0.8 * part()), 60.0);
        *has_index = once_in(4) && r > 1000;
        std::ostringstream text;
        double inner;
        if (*has_index) {
            const int32_t w = int32_t(r), step = w / 4;
            text << pc.x << ',' << pc.y << ' ' << pc.x << ',' << pc.y + w << ' ' << pc.x + w << ',' << pc.y + w << ' '
                 << pc.x + w << ',' << pc.y;
            for (int i = 0; i < 16; ++i) {
                const mat__point_t at = {pc.x + step / 2 + step * (i % 4), pc.y + step / 2 + step * (i / 4)};
                text << " | " << circle(at, int32_t(step * (0.1 + 0.3 * part())), false);
            }
            return text.str();
        }
        text << loop(pc, r, true, &inner);
        if (once_in(2) && inner > 20) text << " | " << loop(pc, inner * (0.3 + 0.6 * part()), false, &inner);
        if (once_in(3)) {
            const mat__point_t other = {int32_t(pc.x + 2.5 * r), pc.y};
            text << " | " << loop(other, r, true, &inner);
        }
        return text.str();
    }

    figure make(uint32_t type, vec about, double size) {
        figure f;
        f.shape.type = type;
        auto &s = f.shape.s;
        switch (type) {
        case MAT_SHAPE_POINT:
            s.point = point(about, size);
            break;
        case MAT_SHAPE_SEG:
        case MAT_SHAPE_LINE:
            s.seg = {point(about, size), point(about, size)};
            if (once_in(4)) s.seg.pe.x = s.seg.ps.x + int32_t(random() % 2);
            if (once_in(4)) s.seg.pe.y = s.seg.ps.y + int32_t(random() % 2);
            if (type == MAT_SHAPE_LINE)
                s.line.w = {uint32_t(random() % 2), uint32_t(once_in(10) ? 0 : up_to(size * part()))};
            break;
        case MAT_SHAPE_CIRCLE:
            s.circle = {point(about, size), up_to(size)};
            break;
        case MAT_SHAPE_SQUARE:
            s.square = {point(about, size), up_to(size)};
            break;
        case MAT_SHAPE_RECT:
            s.rect = {point(about, size), up_to(size * 1.5), up_to(size * 1.5)};
            break;
        case MAT_SHAPE_CURVE:
            s.curve = curve(about, size);
            break;
        case MAT_SHAPE_ARC: {
            reinterpret_cast<mat__curve_t &>(s.arc) = curve(about, size);
            const double r = (to_vec(s.arc.ps) - to_vec(s.arc.pc)).length();
            s.arc.w = {0, uint32_t(up_to(once_in(4) ? size : r * 0.7 * part()))};
            if (once_in(10)) s.arc.w.r = 0;
            if (s.arc.w.r <= r && s.arc.w.r > r - PINHOLE) s.arc.w.r = uint32_t(r) + 1;
            break;
        }
        case MAT_SHAPE_CONT: {
            bool has_index = false;
            const std::string text = contour(about, size, &has_index);
            set_contour(text, has_index, &f);
            break;
        }
        }
        describe(&f);
        return f;
    }
};

}  // namespace pairs
