// Distances in doubles, found by walking along one edge and asking each point for its distance from the other.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "mat/types.h"

namespace test {

// A segment, or an arc about a centre (a circle when it has no ends).
struct edge_t {
    bool straight;
    double px, py, qx, qy;           // the ends
    double cx, cy, r, start, sweep;  // the arc

    explicit edge_t(const mat__seg_t &s)
        : straight(true), px(s.ps.x), py(s.ps.y), qx(s.pe.x), qy(s.pe.y), cx(0), cy(0), r(0), start(0), sweep(0) {}
    explicit edge_t(const mat__circle_t &c)
        : straight(false), px(c.pc.x + double(c.r)), py(c.pc.y), qx(px), qy(py), cx(c.pc.x), cy(c.pc.y), r(c.r),
          start(0), sweep(TURN) {}
    explicit edge_t(const mat__curve_t &c)
        : straight(false), px(c.ps.x), py(c.ps.y), qx(c.pe.x), qy(c.pe.y), cx(c.pc.x), cy(c.pc.y),
          r(std::hypot(px - cx, py - cy)), start(std::atan2(py - cy, px - cx)),
          sweep(std::atan2(qy - cy, qx - cx) - start) {
        if (c.flags.cw && sweep >= 0) sweep -= TURN;
        if (!c.flags.cw && sweep <= 0) sweep += TURN;
    }

    // The point at a part t of the way, 0 to 1.
    std::pair<double, double> at(double t) const {
        if (straight) return {px + t * (qx - px), py + t * (qy - py)};
        return {cx + r * std::cos(start + t * sweep), cy + r * std::sin(start + t * sweep)};
    }

    double from(double x, double y) const {
        if (straight) {
            const double dx = qx - px, dy = qy - py, l2 = dx * dx + dy * dy;
            const double t = l2 == 0 ? 0 : std::clamp(((x - px) * dx + (y - py) * dy) / l2, 0.0, 1.0);
            return std::hypot(x - px - t * dx, y - py - t * dy);
        }
        double along = (std::atan2(y - cy, x - cx) - start) * (sweep < 0 ? -1 : 1);
        along = std::fmod(std::fmod(along, TURN) + TURN, TURN);
        if (along <= std::fabs(sweep)) return std::fabs(std::hypot(x - cx, y - cy) - r);
        return std::min(std::hypot(x - px, y - py), std::hypot(x - qx, y - qy));
    }

    double from(const edge_t &other) const {
        auto away = [&](double t) {
            const auto [x, y] = at(t);
            return other.from(x, y);
        };
        constexpr int STEPS = 48;
        double least = 1e300;
        for (int i = 0; i < STEPS; ++i) {
            double lo = double(i) / STEPS, hi = double(i + 1) / STEPS;
            for (int n = 0; n < 30; ++n) {  // the distance falls and rises again between two steps
                const double a = lo + (hi - lo) * 0.382, b = lo + (hi - lo) * 0.618;
                (away(a) < away(b) ? hi : lo) = away(a) < away(b) ? b : a;
            }
            least = std::min(least, away((lo + hi) / 2));
        }
        return least;
    }

    // No less than this: the way between the middles, less half the length of both.
    double at_least_from(const edge_t &other) const {
        const auto [x1, y1] = at(0.5);
        const auto [x2, y2] = other.at(0.5);
        return std::hypot(x1 - x2, y1 - y2) - (length() + other.length()) / 2;
    }

    double length() const { return straight ? std::hypot(qx - px, qy - py) : r * std::fabs(sweep); }

private:
    static constexpr double TURN = 2 * 3.141592653589793;
};

}  // namespace test
