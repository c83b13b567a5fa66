/*
 * Points, boxes, vectors and the monotone edge.
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "quelm/portable.h"
#include "quelm/quelm.h"

namespace quelm {

struct Point {
    int32_t x, y;
    friend bool operator==(Point a, Point b) { return a.x == b.x && a.y == b.y; }
    friend bool operator!=(Point a, Point b) { return !(a == b); }
};

inline Point to_point(mat__qpoint_t p) {
    return {p.x, p.y};
}

// For hash tables of points: the upper half is as good as random.
inline uint64_t hash_of(Point p) {
    return (uint64_t(uint32_t(p.x)) << 32 | uint32_t(p.y)) * 0x9e3779b97f4a7c15u;
}

// The Manhattan distance.
inline int64_t manhattan_distance(Point a, Point b) {
    return std::llabs(int64_t(b.x) - a.x) + std::llabs(int64_t(b.y) - a.y);
}

struct Box {
    int32_t x0, y0, x1, y1;
    void widen(Point p) {
        x0 = p.x < x0 ? p.x : x0;
        y0 = p.y < y0 ? p.y : y0;
        x1 = p.x > x1 ? p.x : x1;
        y1 = p.y > y1 ? p.y : y1;
    }
    void widen(const Box &b) {
        widen(Point{b.x0, b.y0});
        widen(Point{b.x1, b.y1});
    }
    bool meets(const Box &b) const { return (x0 <= b.x1) & (b.x0 <= x1) & (y0 <= b.y1) & (b.y0 <= y1); }
};
inline Box common(const Box &a, const Box &b) {
    return {a.x0 > b.x0 ? a.x0 : b.x0, a.y0 > b.y0 ? a.y0 : b.y0, a.x1 < b.x1 ? a.x1 : b.x1, a.y1 < b.y1 ? a.y1 : b.y1};
}
constexpr Box NO_BOX{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};

inline Box box_around(Point p) {
    return {p.x, p.y, p.x, p.y};
}

// A monotone edge from a to b: a segment where r is 0 (of an arc too, when chords stand for it), else the short arc of
// radius |r| through both ends that turns left (r > 0) or right (r < 0).
struct Edge {
    Point a, b;
    double r;
    uint32_t source;
    uint32_t next;  // in its loop
    Box box() const {
        return {a.x < b.x ? a.x : b.x, a.y < b.y ? a.y : b.y, a.x < b.x ? b.x : a.x, a.y < b.y ? b.y : a.y};
    }
};

// Kept within 32 bits: an arc may reach over the end by a fraction of its rounding, and a box by any length.
inline int32_t round_away(double v) {
    int64_t whole = int64_t(v + (v < 0 ? -0.5 : 0.5));
    return int32_t(whole > INT32_MAX ? INT32_MAX : whole < INT32_MIN ? INT32_MIN : whole);
}

inline bool in_range(double v) {
    return v > -2147483647.5 && v < 2147483647.5;
}

struct Vec {
    double x, y;
};
inline Vec operator-(Vec a, Vec b) {
    return {a.x - b.x, a.y - b.y};
}
inline Vec operator+(Vec a, Vec b) {
    return {a.x + b.x, a.y + b.y};
}
inline Vec operator*(Vec a, double k) {
    return {a.x * k, a.y * k};
}
inline double cross(Vec a, Vec b) {
    return a.x * b.y - a.y * b.x;
}
inline double dot(Vec a, Vec b) {
    return a.x * b.x + a.y * b.y;
}
inline double length(Vec a) {
    return std::sqrt(dot(a, a));
}
// The quarter a direction lies in, the axis it starts on included: 0 is from +x to before +y.
inline int quarter_of(Vec v) {
    return v.y >= 0 && v.x > 0 ? 0 : v.x <= 0 && v.y > 0 ? 1 : v.x < 0 ? 2 : 3;
}
constexpr Vec AXES[4] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};  // The direction on which each quarter starts.

inline Vec from(Point origin, Point p) {
    return {double(p.x) - double(origin.x), double(p.y) - double(origin.y)};
}

// The centre of an arc, seen from its start, and the radius that fits (a chord longer than the diameter widens it).
inline Vec arc_centre(Vec chord, double r, double &radius) {
    double square = dot(chord, chord);
    double rise = r * r / square - 0.25;
    radius = std::fabs(r);
    if (rise <= 0) {
        radius = std::sqrt(square) / 2;
        return chord * 0.5;
    }
    double k = r > 0 ? std::sqrt(rise) : -std::sqrt(rise);
    return {chord.x / 2 - k * chord.y, chord.y / 2 + k * chord.x};
}

// The centre that the library gives an arc whose ends p and q, seen from its stored centre, differ in distance: where
// the bisector of the chord crosses the vertical through the stored centre, or the horizontal if the chord is flat.
inline Vec recentred(Vec p, Vec q) {
    Vec chord = q - p, middle = (p + q) * 0.5;
    if (std::fabs(chord.x) < std::fabs(chord.y)) return {0, middle.y + middle.x * chord.x / chord.y};
    return {middle.x + middle.y * chord.y / chord.x, 0};
}

// Whether such a move of the centre is out of all proportion, which happens when the ends, at distances ra and rb from
// the centre, lie close to each other.
inline bool is_recentring_unstable(Vec move, double ra, double rb, Vec chord) {
    return length(move) > std::fmax(1.0, (ra - rb) * (ra - rb)) && (ra + rb) / 2 > 100 * length(chord);
}

// The sagitta of an arc, above 0 to the right of its chord: a left turn bulges to the right.
inline double bulge(Vec chord, double r) {
    if (r == 0) return 0;
    double quarter = dot(chord, chord) / 4;
    double rise = r * r - quarter;
    double high = std::fabs(r);
    double h = rise <= 0 ? high : quarter / (high + std::sqrt(rise));
    return r > 0 ? h : -h;
}

// On which side of the edge p lies, seen along it: above 0 on the left. In units of distance near the edge.
inline double side_of(const Edge &e, Point p) {
    Vec chord = from(e.a, e.b), q = from(e.a, p);
    if (e.r == 0) return cross(chord, q) / length(chord);
    double radius;
    Vec c = arc_centre(chord, e.r, radius);
    double out = (dot(q, q) - 2 * dot(q, c)) / (2 * radius);
    return e.r > 0 ? -out : out;
}

inline bool in_box(const Edge &e, Point p) {
    Box b = e.box();
    return (p.x >= b.x0) & (p.x <= b.x1) & (p.y >= b.y0) & (p.y <= b.y1);
}

}  // namespace quelm
