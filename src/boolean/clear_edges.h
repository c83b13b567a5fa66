// Edges of polygons in doubles: whether they keep plainly clear of each other, and on which side of them a point lies.
//
// Every test errs to one side: what is not plainly clear counts as close.
#pragma once

#include "contour/poly/poly_internal.h"
#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "mat/cop.h"

namespace mat_clear {

constexpr double clear = 64;  // units around other operands and large outlines
constexpr double apart = 8;   // units between edges; rounding moves them by one at most
constexpr double least_radius = 80;

struct vec_t {
    double x, y;
};
inline vec_t operator-(vec_t a, vec_t b) {
    return {a.x - b.x, a.y - b.y};
}
inline vec_t operator+(vec_t a, vec_t b) {
    return {a.x + b.x, a.y + b.y};
}
inline vec_t operator*(vec_t a, double k) {
    return {a.x * k, a.y * k};
}
inline double cross(vec_t a, vec_t b) {
    return a.x * b.y - a.y * b.x;
}
inline double dot(vec_t a, vec_t b) {
    return a.x * b.x + a.y * b.y;
}
inline double length(vec_t a) {
    return std::sqrt(dot(a, a));
}
inline vec_t to_vec(const mat__point_t &p) {
    return {double(p.x), double(p.y)};
}

struct extent_t {
    double x_min = 1e300, y_min = 1e300, x_max = -1e300, y_max = -1e300;
    void add(vec_t p, double r = 0) {
        x_min = std::min(x_min, p.x - r), x_max = std::max(x_max, p.x + r);
        y_min = std::min(y_min, p.y - r), y_max = std::max(y_max, p.y + r);
    }
    void add(const extent_t &e) {
        x_min = std::min(x_min, e.x_min), x_max = std::max(x_max, e.x_max);
        y_min = std::min(y_min, e.y_min), y_max = std::max(y_max, e.y_max);
    }
    bool meets_in_point(const extent_t &e) const {
        return std::min(x_max, e.x_max) - std::max(x_min, e.x_min) < 1 &&
               std::min(y_max, e.y_max) - std::max(y_min, e.y_min) < 1;
    }
    bool near(const extent_t &e, double d) const {
        return x_min <= e.x_max + d && e.x_min <= x_max + d && y_min <= e.y_max + d && e.y_min <= y_max + d;
    }
};

// An edge of up to half a turn.
struct edge_t {
    vec_t a, b, c;
    vec_t from_a, from_b;  // the directions in which it leaves its ends
    double length_2;       // the square of their length
    double r;
    double chord_2, wide;  // the square of the chord's length, and something up to half longer than the chord
    int32_t turn;          // 0 segment, 1 counter-clockwise, -1 clockwise
    extent_t box;

    // Of a point on the edge's line or circle: whether it may lie on the edge, or within d of it.
    bool may_hold(vec_t p, double d) const {
        if (turn) return cross(b - a, p - a) * -turn > -d * wide;
        return p.x > box.x_min - d && p.x < box.x_max + d && p.y > box.y_min - d && p.y < box.y_max + d;
    }
    bool is_near(vec_t p) const {
        if (turn) {
            const vec_t q = p - c;
            return std::fabs(dot(q, q) - r * r) < apart * (2 * r + apart) && may_hold(p, apart);
        }
        const double along = dot(from_a, p - a);
        return along > -apart * wide && along < chord_2 + apart * wide &&
               std::fabs(cross(from_a, p - a)) < apart * wide;
    }
};

// Two edges at a common vertex, by the directions in which they leave it: they stay close together, or one goes on
// where the other one ends.
inline bool is_sharp(const edge_t &e, vec_t from_e, const edge_t &f, vec_t from_f) {
    const double d = dot(from_e, from_f);
    return d > 0 && d * d > 0.94 * e.length_2 * f.length_2;
}
inline bool goes_on(const edge_t &e, vec_t from_e, const edge_t &f, vec_t from_f) {
    const double d = dot(from_e, from_f);
    return d < 0 && d * d > 0.8 * e.length_2 * f.length_2;
}

// Where the lines or circles of two edges meet, or nearly touch. `reach` is how far along them they stay close there.
inline int32_t meeting_points(const edge_t &e, const edge_t &f, vec_t *at, double &reach) {
    reach = apart;
    if (!e.turn && !f.turn) {
        const double turn = cross(e.from_a, f.from_a);
        if (std::fabs(turn) < 1e-9 * e.wide * f.wide) return 0;
        at[0] = e.a + e.from_a * (cross(f.a - e.a, f.from_a) / turn);
        return 1;
    }
    vec_t foot, along;
    double off, square;
    if (!e.turn || !f.turn) {
        const edge_t &line = e.turn ? f : e, &arc = e.turn ? e : f;
        along = line.from_a * (1 / std::sqrt(line.chord_2));
        foot = line.a + along * dot(arc.c - line.a, along);
        off = length(foot - arc.c) - arc.r;
        if (off > apart) return 0;
        square = -off * (2 * arc.r + off);
        if (off > -apart) reach = 3 * std::sqrt(2 * arc.r * apart);
    } else {
        const vec_t d = f.c - e.c;
        const double far = length(d), sum = e.r + f.r, rest = std::fabs(e.r - f.r);
        if (far > sum + apart || far < rest - apart) return 0;
        if (far < 0.5 && rest < 3) return 0;  // one circle: the ends tell
        if (far < rest + apart || far > sum - apart) {
            reach = INFINITY;
            at[0] = e.a;
            return 1;
        }
        const double x = (far * far + (e.r - f.r) * sum) / (2 * far);
        foot = e.c + d * (x / far);
        along = vec_t{-d.y, d.x} * (1 / far);
        square = (e.r - x) * (e.r + x);
    }
    const double half = std::sqrt(std::max(square, 0.0));
    at[0] = foot + along * half;
    at[1] = foot - along * half;
    return 2;
}

// Two edges from vertex v, at least one an arc: whether their lines or circles meet again only beyond them, plainly.
inline bool parts_for_good(const edge_t &e, const edge_t &f, vec_t v) {
    if (e.turn && f.turn) {
        const vec_t d = f.c - e.c;
        const double square = dot(d, d);
        if (square < 1) return false;
        const double k = 2 * cross(d, v - e.c) / square;
        const vec_t again = v + vec_t{d.y, -d.x} * k;
        const double way = k * k * square;
        return way > 64 * apart * apart && !(e.may_hold(again, apart) && f.may_hold(again, apart));
    }
    const edge_t &line = e.turn ? f : e, &arc = e.turn ? e : f;
    const vec_t d = (line.b - line.a) * (v.x == line.a.x && v.y == line.a.y ? 1 : -1);
    const double again = 2 * dot(arc.c - v, d), margin = 8 * apart * line.wide;
    return again < -margin || again > line.chord_2 + margin;
}

// Whether two edges of a polygon keep clear of each other but for the vertices that they share as neighbours.
inline bool are_clear(const edge_t &e, const edge_t &f, bool joined, bool closing) {
    if (!joined && !closing) {
        if (!e.box.near(f.box, apart)) return true;
    } else {
        if (joined != closing && e.box.meets_in_point(f.box)) return true;
        if (joined && is_sharp(e, e.from_b, f, f.from_a)) return false;
        if (closing && is_sharp(e, e.from_a, f, f.from_b)) return false;
    }
    if (!closing && (f.is_near(e.a) || e.is_near(f.b))) return false;
    if (!joined && (f.is_near(e.b) || e.is_near(f.a))) return false;
    if (joined != closing && (e.turn || f.turn) && parts_for_good(e, f, joined ? e.b : e.a)) return true;
    vec_t at[2];
    double reach;
    const int32_t n = meeting_points(e, f, at, reach);
    for (int32_t i = 0; i < n; ++i) {
        // Neighbours that go on in the same direction touch in their vertex as a matter of course.
        const auto is_at = [&](vec_t vertex, vec_t from_e, vec_t from_f) {
            const vec_t way = at[i] - vertex;
            const double square = dot(way, way);
            return square < apart * apart || (square < reach * reach && reach < 1e300 && goes_on(e, from_e, f, from_f));
        };
        if ((joined && is_at(e.b, e.from_b, f.from_a)) || (closing && is_at(e.a, e.from_a, f.from_b))) continue;
        if (reach > 1e300 || (e.may_hold(at[i], reach) && f.may_hold(at[i], reach))) return false;
    }
    return true;
}

// Whether one of two edges is an arc that passes over the other when it, or a piece of it, becomes its chord.
inline bool may_flatten(const edge_t &e, const edge_t &f, double flat) {
    return flat > 1 && (e.turn || f.turn) && e.box.near(f.box, flat + apart);
}

// An edge up to where the next one starts. False when the engine would change it; its box holds it even so.
inline bool load_edge(const mat__cont_rec_t &rec, const mat__point_t &end, double flat, edge_t &e) {
    e.a = to_vec(rec.e.seg.ps);
    e.b = to_vec(end);
    e.turn = 0;
    e.box = {std::min(e.a.x, e.b.x), std::min(e.a.y, e.b.y), std::max(e.a.x, e.b.x), std::max(e.a.y, e.b.y)};
    const vec_t d = e.b - e.a;
    e.chord_2 = dot(d, d);
    e.wide = std::fabs(d.x) + std::fabs(d.y);
    if (rec.flags.type == MAT_CONT_TYPE_SEG) {
        e.from_a = d;
        e.from_b = d * -1;
        e.length_2 = e.chord_2;
        return e.chord_2 >= 4 * apart * apart;
    }
    const int32_t turn = rec.e.curve.flags.cw ? -1 : 1;
    e.c = to_vec(rec.e.curve.pc);
    const vec_t p = e.a - e.c, q = e.b - e.c;
    const double pp = dot(p, p), qq = dot(q, q);
    e.length_2 = (pp + qq) / 2;
    e.r = std::sqrt(e.length_2);
    const bool becomes_chord = e.chord_2 < 8 * e.r * (flat + 1) && e.chord_2 < 0.6 * e.length_2;
    const double sine = cross(p, q) * turn;
    if (e.chord_2 < 4 * apart * apart || std::fabs(pp - qq) > 3.2 * e.r || e.r < least_radius || becomes_chord ||
        (sine < 2e-5 * e.length_2 && (sine < -1e-5 * e.length_2 || mat_poly_is_wide_arc(rec.e.curve)))) {
        // Its centre may move along the chord until both ends are as far.
        const double moved = std::fabs(pp - qq) / std::max(std::sqrt(e.chord_2), 1.0);
        e.box.add(e.c, std::sqrt(std::max(pp, qq)) + moved + 2);
        return false;
    }
    e.turn = turn;
    e.from_a = vec_t{-p.y, p.x} * turn;
    e.from_b = vec_t{q.y, -q.x} * turn;
    const vec_t o = e.c - e.a;
    const double side = cross(d, o) * -turn, by_x = -d.y * e.r * -turn, by_y = d.x * e.r * -turn;
    e.box.x_max = std::max(e.box.x_max, side + by_x > 0 ? e.c.x + e.r : e.a.x);
    e.box.x_min = std::min(e.box.x_min, side - by_x > 0 ? e.c.x - e.r : e.a.x);
    e.box.y_max = std::max(e.box.y_max, side + by_y > 0 ? e.c.y + e.r : e.a.y);
    e.box.y_min = std::min(e.box.y_min, side - by_y > 0 ? e.c.y - e.r : e.a.y);
    return true;
}

inline const mat__point_t &end_of(const mat__cont_rec_t *poly, int32_t edge) {
    return poly[edge + 1 < poly->e.poly.nedge ? edge + 3 : 2].e.seg.ps;
}

// A box around an edge, quickly: half of a chord holds the rise of an arc up to half a turn.
inline extent_t rough_box(const mat__cont_rec_t &edge) {
    const vec_t a = to_vec(edge.e.seg.ps), b = to_vec(edge.e.seg.pe);
    extent_t box = {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
    if (edge.flags.type != MAT_CONT_TYPE_CURVE) return box;
    const vec_t c = to_vec(edge.e.curve.pc), p = a - c, q = b - c;
    if (cross(p, q) * (edge.e.curve.flags.cw ? -1 : 1) > 0) {
        const double rise = (box.x_max - box.x_min + box.y_max - box.y_min) / 2 + 2;
        return {box.x_min - rise, box.y_min - rise, box.x_max + rise, box.y_max + rise};
    }
    // Where its ends lie unlike far from the centre, that moves along the chord.
    const double uneven = std::fabs(dot(p, p) - dot(q, q)) / std::max(length(b - a), 1.0);
    box.add(c, std::max(length(p), length(q)) + uneven + 2);
    return box;
}

// A box around the edges of polygons. Each ends where the next one of its polygon starts, whatever it says.
inline extent_t box_of_records(const mat__cont_rec_t *recs, int32_t n) {
    extent_t box;
    const mat__cont_rec_t *first = nullptr, *last = nullptr;
    const auto add_last = [&](const mat__cont_rec_t *next) {
        if (!last) return;
        mat__cont_rec_t edge = *last;
        edge.e.seg.pe = next->e.seg.ps;
        box.add(rough_box(edge));
    };
    for (const mat__cont_rec_t *rec = recs; rec < recs + n; ++rec) {
        if (is_poly_rec(*rec)) {
            add_last(first);
            first = last = nullptr;
        } else if (is_edge_rec(*rec)) {
            add_last(rec);
            last = rec;
            if (!first) first = rec;
        }
    }
    add_last(first);
    return box;
}

// How often edges of a polygon wind clockwise around a point that keeps clear of them. The others don't matter when they
// lie above the point, or below it. On a chord the point counts as a little to its right, or above it.
inline int32_t winding_of(mat_edges_t<const mat__cont_rec_t> edges, const mat__point_t &p) {
    const auto is_in_circle = [&](const mat__curve_t &arc) {
        const vec_t c = to_vec(arc.pc), q = to_vec(p) - c, s = to_vec(arc.ps) - c, t = to_vec(arc.pe) - c;
        return dot(q, q) < std::max(dot(s, s), dot(t, t)) && length(q) < (length(s) + length(t)) / 2;
    };
    int32_t winding = 0;
    for (const mat__cont_rec_t &edge : edges) {
        const mat__point_t &a = edge.e.seg.ps, &b = edge.e.seg.pe;
        const bool up = a.y <= p.y && p.y < b.y, down = b.y <= p.y && p.y < a.y;
        const bool bulges = edge.flags.type == MAT_CONT_TYPE_CURVE && is_in_circle(edge.e.curve);
        if (!up && !down && !bulges) continue;
        const __int128 turn =
            __int128(int64_t{b.x} - a.x) * (int64_t{p.y} - a.y) - __int128(int64_t{b.y} - a.y) * (int64_t{p.x} - a.x);
        winding += down && turn < 0;
        winding -= up && turn > 0;
        if (!bulges) continue;
        // Between an arc and its chord.
        const bool cw = edge.e.curve.flags.cw;
        const bool left = turn != 0 ? turn > 0 : a.y != b.y ? a.y > b.y : a.x < b.x;
        if (same_point(a, b) || left == cw) winding += cw ? 1 : -1;
    }
    return winding;
}

// A box that holds an operand; false when the operand has no area, or none that is easily told: then `known` is false.
inline bool box_of_operand(const mat__shape_t &shape, extent_t &box, bool &known) {
    switch (shape.type) {
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
        return false;
    case MAT_SHAPE_LINE:
        for (const mat__point_t &p : {shape.s.line.seg.ps, shape.s.line.seg.pe})
            box.add(to_vec(p), 1.5 * shape.s.line.w.r);
        return shape.s.line.w.r > 0;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        box.add(to_vec(shape.s.circle.pc), shape.s.circle.r);
        return shape.s.circle.r > 0;
    case MAT_SHAPE_RECT: {
        const mat__rect_t &r = shape.s.rect;
        box.add(to_vec(r.pll));
        box.add(to_vec(r.pll) + vec_t{double(r.w), double(r.h)});
        return r.w > 0 && r.h > 0;
    }
    case MAT_SHAPE_ARC: {
        const mat__arc_t &a = shape.s.arc;
        const double r = std::max(point_dist(a.ps, a.pc), point_dist(a.pe, a.pc));
        box.add(to_vec(a.pc), r + 1.5 * a.w.r);
        box.add(to_vec(a.ps), 1.5 * a.w.r);
        box.add(to_vec(a.pe), 1.5 * a.w.r);
        return a.w.r > 0;
    }
    case MAT_SHAPE_POLY: {
        constexpr int32_t least_marker = 0x7ffffff0;  // an x that describes an arc
        const mat__points_t &points = shape.s.poly;
        if (points.num_p < 0 || (points.num_p > 0 && !IS_PTR(points.p))) break;
        const mat__point_t *const begin = points.p, *const end = begin + points.num_p;
        if (std::any_of(begin, end, [](const mat__point_t &p) { return p.x >= least_marker; })) break;
        for (const mat__point_t *p = begin; p < end; ++p)
            box.add(to_vec(*p));
        return points.num_p > 2;
    }
    case MAT_SHAPE_CONT: {
        const mat__cont_rec_t *cont = shape.s.cont;
        if (!IS_PTR(cont) || !IS_CONT_OR_POLY(cont)) break;
        box = box_of_records(cont, rec_count(cont));
        return true;
    }
    default:
        break;
    }
    known = false;
    return false;
}

}  // namespace mat_clear
