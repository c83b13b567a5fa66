// Pieces of boundaries in doubles. They use none of the library's geometry, so that they can judge it.
#pragma once

#include <algorithm>
#include <cmath>

#include "mat/records.h"

namespace boundaries {

constexpr double PI = 3.141592653589793;

struct vec {
    double x, y;
    vec operator+(vec o) const { return {x + o.x, y + o.y}; }
    vec operator-(vec o) const { return {x - o.x, y - o.y}; }
    vec operator*(double k) const { return {x * k, y * k}; }
    double length() const { return std::hypot(x, y); }
};

inline double cross(vec a, vec b) {
    return a.x * b.y - a.y * b.x;
}

inline vec to_vec(const mat__point_t &p) {
    return {double(p.x), double(p.y)};
}

// A straight way from p to q, or an arc about p with a radius, a start angle and a sweep, counter-clockwise above 0.
struct piece {
    bool straight;
    vec p, q;
    double r = 0, start = 0, sweep = 0;

    double length() const { return straight ? (q - p).length() : r * std::fabs(sweep); }

    vec at(double t) const {  // from 0 to 1
        if (straight) return p + (q - p) * t;
        return p + vec{std::cos(start + t * sweep), std::sin(start + t * sweep)} * r;
    }

    vec nearest(vec v) const {
        if (straight) {
            const vec d = q - p;
            const double l2 = d.x * d.x + d.y * d.y;
            const double t = l2 == 0 ? 0 : ((v.x - p.x) * d.x + (v.y - p.y) * d.y) / l2;
            return at(std::clamp(t, 0.0, 1.0));
        }
        double turn = std::remainder(std::atan2(v.y - p.y, v.x - p.x) - start, 2 * PI);
        if (sweep > 0 && turn < 0) turn += 2 * PI;
        if (sweep < 0 && turn > 0) turn -= 2 * PI;
        if (std::fabs(turn) <= std::fabs(sweep)) return at(turn / sweep);
        const vec first = at(0), last = at(1);
        return (v - first).length() < (v - last).length() ? first : last;
    }

    double distance(vec v) const { return (v - nearest(v)).length(); }

    // The distance from another piece, found by walking along this one.
    double gap(const piece &other) const {
        const auto away = [&](double t) { return other.distance(at(t)); };
        constexpr int STEPS = 48;
        double least = 1e300;
        for (int i = 0; i < STEPS; ++i) {
            double lo = double(i) / STEPS, hi = double(i + 1) / STEPS;
            for (int n = 0; n < 30; ++n) {  // the distance falls and rises again between two steps
                const double a = lo + (hi - lo) * 0.382, b = lo + (hi - lo) * 0.618;
                const bool is_a_nearer = away(a) < away(b);
                (is_a_nearer ? hi : lo) = is_a_nearer ? b : a;
            }
            least = std::min(least, away((lo + hi) / 2));
        }
        return least;
    }

    // The gap is no less than this: the way between the middles, less half the length of both.
    double least_gap(const piece &other) const {
        return (at(0.5) - other.at(0.5)).length() - (length() + other.length()) / 2;
    }

    // Signed distance from the infinite line or the full circle.
    double off(vec v) const {
        if (!straight) return (v - p).length() - r;
        const vec d = q - p;
        return d.length() == 0 ? (v - p).length() : (d.x * (v.y - p.y) - d.y * (v.x - p.x)) / d.length();
    }

    // Where along the piece the closest point lies.
    double along(vec v) const {
        if (straight) {
            const vec d = q - p;
            const double l2 = d.x * d.x + d.y * d.y;
            return l2 == 0 ? 0 : ((v.x - p.x) * d.x + (v.y - p.y) * d.y) / l2;
        }
        double a = std::atan2(v.y - p.y, v.x - p.x) - start;
        if (sweep < 0) a = -a;
        a = std::fmod(std::fmod(a, 2 * PI) + 2 * PI, 2 * PI);
        const double s = std::fabs(sweep);
        return a - s > (2 * PI - s) / 2 ? (a - 2 * PI) / s : a / s;
    }

    // How far the direction from v turns along the piece.
    double winding(vec v) const {
        const vec a = at(0) - v, b = at(1) - v;
        const bool is_round = !straight && std::fabs(sweep) > 2 * PI - 1e-12;
        const double chord = is_round ? 0 : std::atan2(cross(a, b), a.x * b.x + a.y * b.y);
        if (straight || (v - p).length() >= r) return chord;
        const double side = cross(b - a, a * -1);  // of v from the chord
        const bool is_under = is_round || (sweep > 0 ? side < 0 : side > 0);
        return chord + (is_under ? std::copysign(2 * PI, sweep) : 0);
    }
};

inline piece way(vec p, vec q) {
    return {true, p, q};
}

inline piece round_way(vec pc, double r, double start, double sweep) {
    return {false, pc, {}, r, start, sweep};
}

inline piece arc_of(const mat__point_t &ps, const mat__point_t &pe, const mat__point_t &pc, bool cw) {
    const vec s = to_vec(ps) - to_vec(pc), e = to_vec(pe) - to_vec(pc);
    const double start = std::atan2(s.y, s.x);
    double sweep = std::atan2(cross(s, e), s.x * e.x + s.y * e.y);
    if (cw && sweep >= 0) sweep -= 2 * PI;
    if (!cw && sweep <= 0) sweep += 2 * PI;
    return round_way(to_vec(pc), s.length(), start, sweep);
}

inline piece piece_of(const mat__seg_t &seg) {
    return way(to_vec(seg.ps), to_vec(seg.pe));
}

inline piece piece_of(const mat__curve_t &curve) {
    return arc_of(curve.ps, curve.pe, curve.pc, curve.flags.cw);
}

inline piece piece_of(const mat__circle_t &circle) {
    return round_way(to_vec(circle.pc), circle.r, 0, 2 * PI);
}

inline piece piece_of(const mat__cont_rec_t &edge) {
    return edge.flags.type == MAT_CONT_TYPE_SEG ? piece_of(edge.e.seg) : piece_of(edge.e.curve);
}

}  // namespace boundaries
