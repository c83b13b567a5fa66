/*
 * Makes edges meet in shared integer vertices only.
 *
 * Crossings are rounded, which bends the edges a little:
 *
 *        \   /                      \  /
 *         \ /                        \/         The rounded crossing x may lie on the other side of a third edge, or
 *          o     becomes      ------ x ---      a bent edge may cross one it only passed before. So an edge that
 *         / \                        /\         touches the unit square around a vertex is led through that vertex,
 *        /   \                      /  \        and what was bent is looked at again, until nothing changes.
 *
 * Three things keep that short:
 *   - A pair of edges that cross at a fair angle, or that stay some units apart, can't be disturbed by a bend of one unit.
 *     Only parts near a spot where a pair is closer than that are looked at again, and short parts.
 *   - Whether an edge touches a vertex's square is asked of the edge as it was before it was first bent. Bent edges would
 *     be drawn from vertex to vertex.
 *   - Where edges lie on each other in numbers, as in areas painted with strokes, equal parts are looked at once.
 */
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "quelm_parts.h"

namespace quelm {
namespace {

constexpr int max_rounds = 60;

// Pairs of edges. A board of a million traces has a hundredth of that; hundreds of shapes that lie on each other, but for a
// few units, can have more. Then the operation fails, after some ten seconds.
constexpr uint64_t most_looks = 500000000;

// More would not fit into memory; a board of a million traces has half of it.
constexpr uint32_t most_edges_ever = 50000000;

// Units of distance under which a pair of edges is tight, and the length and the sine of the angle that belong to it:
// an edge that passes through a crossing of two others crosses each of them within close / fair_angle of it.
constexpr double close = 3;
constexpr double apart = 4.5;  // `close` as the distance of two points
constexpr double fair_angle = 0.05;
constexpr int64_t short_part = 80;

// Once an edge falls into more parts than this, the runs are made anew: looking through all parts would take too long.
constexpr uint32_t most_parts = 48;

// Two edges from one vertex that part, meet again and never lie further apart than this count as not meeting again:
// rounded ends turn tangents by a hair.
constexpr double hair = 0.25;

// Arcs between the same ends that rise by almost the same are split alike.
constexpr double same_bulge = 0.01;

// A bent edge that passes a vertex by less than this goes through it, wherever the edge was before: a crossing can't be told
// from none. What isn't at rest after some rounds creeps along its neighbours, a unit each round, and is caught by the next
// vertex.
constexpr double on_edge = 0.01, caught = 0.5;
constexpr int creeping = 6;

// With more boxes than this around a part and its seven neighbours, vertices are looked at instead of pairs.
constexpr uint64_t most_around = 100;

// Arcs that overlap by less than this touch in one point.
constexpr double touch = 0.5;

bool near_box(const Edge &e, double x, double y) {
    Box b = e.box();
    return x >= b.x0 - 0.5 && x <= b.x1 + 0.5 && y >= b.y0 - 0.5 && y <= b.y1 + 0.5;
}

class Crosser {
public:
    explicit Crosser(Work &work);
    bool run();

private:
    // The parts an edge was cut into.
    struct Parts {
        uint32_t first, others;
        uint32_t operator[](uint32_t k) const { return k == 0 ? first : others + k - 1; }
    };

    Work &w;
    double reach;
    uint64_t looks = 0;  // at pairs of edges
    uint32_t num_doubles = 0;
    uint64_t most_splits = 0;
    bool defer = false;       // bent edges may still cross: first they are led through all vertices
    bool many_runs;           // else each meets too few for a closer look at where it runs
    bool creeps = false;      // some edges still follow each other
    bool many_parts = false;  // the runs no longer tell what lies where
    bool all_parts = false;   // of what is split now are looked at again
    bool is_tight = false;    // the pair that is looked at

    // Rounds
    void first_round();
    void next_round();
    void crowded_round();
    bool is_dense(uint32_t n) const;
    void lead_through_all();
    void find_doubles();
    void extend_doubles() {
        while (w.next_double.size() < w.edges.size())
            w.next_double.push(none);
    }

    // Pairs
    void meet_runs(const Run &a, const Run &b);
    void meet(uint32_t i, uint32_t j) {
        looks++;
        is_tight = false;
        cross_pair(i, j);
        if (is_tight) note_spot(i, j);
    }
    void cross_pair(uint32_t i, uint32_t j);
    bool seg_arc_fair(uint32_t i, uint32_t j);
    bool arc_arc_fair(uint32_t i, uint32_t j);
    void seg_arc(uint32_t i, uint32_t j, const Point *shared);
    void arc_arc(uint32_t i, uint32_t j, const Point *shared);
    // Half the chord that two circles share is told from the smaller one: against a radius of billions it would be lost.
    void smaller_first(uint32_t &i, uint32_t &j) const {
        if (std::fabs(w.edges[i].r) > std::fabs(w.edges[j].r)) std::swap(i, j);
    }
    bool led_through(uint32_t i, Point p);
    void note_spot(uint32_t i, uint32_t j);
    bool can_not_meet(uint32_t i, uint32_t j) const {
        uint32_t loop = w.sources[w.edges[i].source].loop;
        return loop == w.sources[w.edges[j].source].loop && w.loops[loop].simple;
    }

    // Vertices
    void cross_segments(uint32_t i, uint32_t j, double k);
    void cross_at(uint32_t i, uint32_t j, double x, double y);
    void cut(uint32_t i, Point p);
    void mark_start(uint32_t i) { w.marks[i] |= junction; }
    void mark_end(uint32_t i) { w.marks[w.edges[i].next] |= junction; }
    void split_all();
    void split(uint32_t i);
    template <class At>
    Parts cut_up(uint32_t i, uint32_t n, At at);
    void look_again(const Parts &parts, uint32_t n, Vec way);
};

// Puts vertex p on edge i, or marks the end that p is.
void Crosser::cut(uint32_t i, Point p) {
    const Edge &e = w.edges[i];
    if (p == e.a) {
        mark_start(i);
    } else if (p == e.b) {
        mark_end(i);
    } else {
        if (w.split_head[i] == none) w.split_edges.push(i);
        w.splits.push({p, w.split_head[i]});
        w.split_head[i] = w.splits.size() - 1;
    }
}

// Whether a segment enters the unit square around p: the square whose points are rounded to p, halves away from zero. Of
// four squares that meet in a corner, a line through the corner enters one at most besides those it crosses.
static bool enters_square(const Edge &e, Point p) {
    int64_t dx = int64_t(e.b.x) - e.a.x, dy = int64_t(e.b.y) - e.a.y;
    __int128 turn = __int128(dx) * (int64_t(p.y) - e.a.y) - __int128(dy) * (int64_t(p.x) - e.a.x);
    __int128 off = 2 * (turn < 0 ? -turn : turn);
    int64_t span = std::llabs(dx) + std::llabs(dy);
    if (off != span) return off < span;
    // Through a corner: on which side of p?
    bool right = (dy > 0) == (turn > 0), above = (dx < 0) == (turn > 0);
    return p.x != 0 && p.y != 0 && right == (p.x < 0) && above == (p.y < 0);
}

// Whether edge i passes so close to p, a vertex of another edge, that it has to go through it; marks a near miss.
bool Crosser::led_through(uint32_t i, Point p) {
    const Edge &e = w.edges[i];
    Box b = e.box();
    if (p.x < b.x0 - close || p.x > b.x1 + close || p.y < b.y0 - close || p.y > b.y1 + close) return false;
    // What counts is where the edge was before it was bent: else vertices would draw it on and on.
    const Edge &whole = w.whole_of[i] == none ? e : w.wholes[w.whole_of[i]];
    Vec chord = from(whole.a, whole.b), q = from(whole.a, p);
    double off, span;
    if (e.r == 0) {
        off = std::fabs(cross(chord, q));
        span = std::fabs(chord.x) + std::fabs(chord.y);
    } else {
        double radius;
        Vec c = arc_centre(chord, e.r, radius);
        Vec out = q - c;
        off = std::fabs(dot(q, q) - 2 * dot(q, c)) / 2;
        span = std::fabs(out.x) + std::fabs(out.y);
    }
    if (off >= 2 * close * span) return false;
    is_tight = true;
    if (!in_box(e, p)) return false;
    bool at_edge = e.r == 0 && reach == 0.5 && std::fabs(off - reach * span) < 1e-3 * span;
    if (at_edge ? enters_square(whole, p) : off < reach * span) return true;
    if (w.whole_of[i] == none) return false;
    // An upright arc bulges beyond its ends: a vertex beside it would be taken for the leftmost one.
    if (e.a.x == e.b.x || e.a.y == e.b.y) return true;
    return std::fabs(side_of(e, p)) < (creeps ? caught : on_edge);
}

// start + way * part / all, rounded as any other number.
static int32_t round_exactly(int32_t start, int64_t way, __int128 part, __int128 all) {
    __int128 sum = start * all + way * part;
    if (all < 0) {
        all = -all;
        sum = -sum;
    }
    __int128 whole = (2 * (sum < 0 ? -sum : sum) + all) / (2 * all);
    return int32_t(sum < 0 ? -whole : whole);
}

// Two segments cross at k times the length of the first. Several lines may pass through a point halfway between whole
// numbers, and must all be rounded alike.
void Crosser::cross_segments(uint32_t i, uint32_t j, double k) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    double x = e.a.x + k * (double(e.b.x) - e.a.x), y = e.a.y + k * (double(e.b.y) - e.a.y);
    constexpr double sure = 0.001;
    if (std::fabs(x - std::floor(x) - 0.5) < sure || std::fabs(y - std::floor(y) - 0.5) < sure) {
        int64_t dx = int64_t(e.b.x) - e.a.x, dy = int64_t(e.b.y) - e.a.y, gx = int64_t(f.b.x) - f.a.x,
                gy = int64_t(f.b.y) - f.a.y, ox = int64_t(f.a.x) - e.a.x, oy = int64_t(f.a.y) - e.a.y;
        __int128 turn = __int128(dx) * gy - __int128(dy) * gx, on_e = __int128(ox) * gy - __int128(oy) * gx;
        if (turn != 0) {
            x = round_exactly(e.a.x, dx, on_e, turn);
            y = round_exactly(e.a.y, dy, on_e, turn);
        }
    }
    cross_at(i, j, x, y);
}

void Crosser::cross_at(uint32_t i, uint32_t j, double x, double y) {
    if (defer) {
        is_tight = true;
        w.retry.push(i);
        w.retry.push(j);
        return;
    }
    Box a = w.edges[i].box(), b = w.edges[j].box();
    Box both{a.x0 > b.x0 ? a.x0 : b.x0, a.y0 > b.y0 ? a.y0 : b.y0, a.x1 < b.x1 ? a.x1 : b.x1,
             a.y1 < b.y1 ? a.y1 : b.y1};
    Point p{round_away(x), round_away(y)};
    p.x = p.x < both.x0 ? both.x0 : p.x > both.x1 ? both.x1 : p.x;
    p.y = p.y < both.y0 ? both.y0 : p.y > both.y1 ? both.y1 : p.y;
    cut(i, p);
    cut(j, p);
}

// Whether two edges that leave a vertex towards these points part at once: then only the vertex lies in both boxes,
// whatever is done to them.
static bool part_at_once(Point from, Point e, Point f) {
    auto sign = [](int32_t a, int32_t b) { return (b > a) - (b < a); };
    int ex = sign(from.x, e.x), ey = sign(from.y, e.y), fx = sign(from.x, f.x), fy = sign(from.y, f.y);
    return ex * fx < 0 || ey * fy < 0 || (!ex && !fy) || (!ey && !fx);
}

// Whether two segments part at a fair angle, and end clear of each other.
static bool part_fairly(Point v, Point e, Point f) {
    Vec d = from(v, e), g = from(v, f);
    double turn = std::fabs(cross(d, g)), size_d = std::fabs(d.x) + std::fabs(d.y),
           size_g = std::fabs(g.x) + std::fabs(g.y);
    return turn > fair_angle * size_d * size_g && turn > 2 * close * std::max(size_d, size_g);
}

void Crosser::cross_pair(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    if ((e.next == j && part_at_once(e.b, e.a, f.b)) || (f.next == i && part_at_once(f.b, f.a, e.b))) return;
    bool aa = e.a == f.a, ab = e.a == f.b, ba = e.b == f.a, bb = e.b == f.b;
    int shared = aa + ab + ba + bb;
    if (shared) {
        if (aa) mark_start(i), mark_start(j);
        if (bb) mark_end(i), mark_end(j);
        // Neighbours in a loop share a vertex as a matter of course, unless the loop turns back on itself there.
        if (ab && (f.next != i || shared == 2)) mark_start(i), mark_end(j);
        if (ba && (e.next != j || shared == 2)) mark_end(i), mark_start(j);
        Point v = aa || ab ? e.a : e.b, to_e = aa || ab ? e.b : e.a, to_f = aa || ba ? f.b : f.a;
        if (shared == 1 && (part_at_once(v, to_e, to_f) || (e.r == 0 && f.r == 0 && part_fairly(v, to_e, to_f)))) {
            w.marks[i] |= tight;
            w.marks[j] |= tight;
            return;
        }
        is_tight = true;
        if (shared == 2) return;  // circles, or a circle and a line, meet in no third point
    }

    if (e.r == 0 && f.r == 0) {
        // Far apart, or crossing well inside both: most pairs.
        Vec d = from(e.a, e.b), g = from(f.a, f.b), o = from(e.a, f.a);
        double turn = cross(d, g);
        double on_f = cross(o, d), on_e = cross(o, g);  // turn times the place of the crossing along f and e
        double size_d = std::fabs(d.x) + std::fabs(d.y), size_g = std::fabs(g.x) + std::fabs(g.y);
        double rim_f = 2 * close * size_d, rim_e = 2 * close * size_g;
        double sign = turn < 0 ? -1 : 1;
        double tf = on_f * sign, te = on_e * sign, all = turn * sign;
        if (tf < -rim_f || tf > all + rim_f || te < -rim_e || te > all + rim_e) return;
        if (all > fair_angle * size_d * size_g && tf > rim_f && tf < all - rim_f && te > rim_e && te < all - rim_e) {
            cross_segments(i, j, on_e / turn);
            return;
        }
    }

    if (!shared && e.r == 0 && f.r != 0 && seg_arc_fair(i, j)) return;
    if (!shared && e.r != 0 && f.r == 0 && seg_arc_fair(j, i)) return;
    if (!shared && e.r != 0 && f.r != 0 && arc_arc_fair(i, j)) return;

    bool led = false;
    if (!aa && !ab && led_through(j, e.a)) mark_start(i), cut(j, e.a), led = true;
    if (!ba && !bb && led_through(j, e.b)) mark_end(i), cut(j, e.b), led = true;
    if (!aa && !ba && led_through(i, f.a)) mark_start(j), cut(i, f.a), led = true;
    if (!ab && !bb && led_through(i, f.b)) mark_end(j), cut(i, f.b), led = true;
    if (led) return;  // what is left of the pair meets again in the next round

    const Point *common = nullptr;
    if (shared) common = aa || ab ? &e.a : &e.b;

    if (e.r == 0 && f.r == 0) {
        if (shared) return;
        Vec d = from(e.a, e.b), g = from(f.a, f.b), o = from(e.a, f.a);
        double turn = cross(d, g), on_f = cross(o, d), on_e = cross(o, g);
        if (turn == 0) return;
        double tf = on_f / turn, te = on_e / turn;
        if (tf < 0 || tf > 1 || te < 0 || te > 1) return;
        is_tight = true;
        cross_segments(i, j, te);
    } else if (e.r == 0) {
        seg_arc(i, j, common);
    } else if (f.r == 0) {
        seg_arc(j, i, common);
    } else {
        arc_arc(i, j, common);
    }
}

// Settles segment i and arc j when they are clearly apart, or cross at a fair angle far from all ends.
bool Crosser::seg_arc_fair(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    double r;
    Vec d = from(e.a, e.b), o = from(e.a, f.a), chord = from(f.a, f.b);
    Vec c = o + arc_centre(chord, f.r, r);
    double square = dot(d, d), off = cross(d, c), wide = r + apart, narrow = r - apart;
    if (off * off > wide * wide * square) return true;
    Vec b = c - d;
    double to_a = dot(c, c), to_b = dot(b, b), inside = narrow > 0 ? narrow * narrow : 0;
    if (to_a < inside && to_b < inside) return true;
    double outside = wide * wide;
    if ((to_a >= inside && to_a <= outside) || (to_b >= inside && to_b <= outside)) return false;
    double rim = apart * (std::fabs(d.x) + std::fabs(d.y)), side_a = cross(d, o), side_b = cross(d, o + chord);
    if (std::fabs(side_a) < rim || std::fabs(side_b) < rim) return false;
    double half = r * r * square - off * off;
    if (half < fair_angle * fair_angle * r * r * square) return false;
    half = std::sqrt(half) / square;
    double foot = dot(d, c) / square;
    for (double t : {foot - half, foot + half}) {
        if (t < 0 || t > 1) continue;
        double x = e.a.x + t * d.x, y = e.a.y + t * d.y;
        if (near_box(f, x, y)) cross_at(i, j, x, y);
    }
    return true;
}

bool Crosser::arc_arc_fair(uint32_t i, uint32_t j) {
    smaller_first(i, j);
    const Edge &e = w.edges[i], &f = w.edges[j];
    double re, rf;
    Vec ea{0, 0}, eb = from(e.a, e.b), fa = from(e.a, f.a), fb = from(e.a, f.b);
    Vec ce = arc_centre(eb, e.r, re), cf = fa + arc_centre(fb - fa, f.r, rf), d = cf - ce;
    double square = dot(d, d), sum = re + rf + apart, difference = std::fabs(re - rf) - apart;
    if (square > sum * sum || (difference > 0 && square < difference * difference)) return true;
    auto near_circle = [](Vec p, Vec c, double r) {
        Vec q = p - c;
        double to = dot(q, q), wide = r + apart, narrow = r > apart ? r - apart : 0;
        return to >= narrow * narrow && to <= wide * wide;
    };
    if (near_circle(ea, cf, rf) || near_circle(eb, cf, rf) || near_circle(fa, ce, re) || near_circle(fb, ce, re))
        return false;
    double along = (square + (re - rf) * (re + rf)) / 2;  // times the distance of the centres
    double half = re * re * square - along * along;
    if (half < fair_angle * fair_angle * re * re * rf * rf) return false;
    half = std::sqrt(half) / square;
    along /= square;
    for (double t : {-half, half}) {
        double x = e.a.x + ce.x + along * d.x - t * d.y, y = e.a.y + ce.y + along * d.y + t * d.x;
        if (near_box(e, x, y) && near_box(f, x, y)) cross_at(i, j, x, y);
    }
    return true;
}

// Segment i and arc j.
void Crosser::seg_arc(uint32_t i, uint32_t j, const Point *shared) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    Vec d = from(e.a, e.b);
    double size = length(d), radius;
    Vec u = d * (1 / size);
    Vec c = from(e.a, f.a) + arc_centre(from(f.a, f.b), f.r, radius);
    double off = std::fabs(cross(u, c)), foot = dot(u, c);
    double gap = radius - off;
    if (gap < -close) return;
    if (gap < close) {
        is_tight = true;
    }
    if (gap < 0) return;
    double half = std::sqrt(gap * (radius + off));
    if (half < fair_angle * radius) {
        is_tight = true;
    }
    Vec hit[2];
    int n = 0;
    for (double t : {foot - half, foot + half}) {
        Vec p{e.a.x + t * u.x, e.a.y + t * u.y};
        if (t < 0 || t > size || !near_box(f, p.x, p.y)) continue;
        if (shared) {
            Vec lens{p.x - shared->x, p.y - shared->y};
            if (dot(lens, lens) < 8 * radius * hair) continue;
        }
        hit[n++] = p;
    }
    if (n == 2 && gap < touch) {
        cross_at(i, j, (hit[0].x + hit[1].x) / 2, (hit[0].y + hit[1].y) / 2);
        return;
    }
    for (int k = 0; k < n; k++)
        cross_at(i, j, hit[k].x, hit[k].y);
}

void Crosser::arc_arc(uint32_t i, uint32_t j, const Point *shared) {
    smaller_first(i, j);
    const Edge &e = w.edges[i], &f = w.edges[j];
    double re, rf;
    Vec ce = arc_centre(from(e.a, e.b), e.r, re);
    Vec cf = from(e.a, f.a) + arc_centre(from(f.a, f.b), f.r, rf);
    Vec d = cf - ce;
    double between = length(d);
    double outer = re + rf - between, inner = between - std::fabs(re - rf);
    double gap = outer < inner ? outer : inner;
    if (gap < -close) return;
    if (gap < close) {
        is_tight = true;
    }
    if (gap < 0 || between < 1e-9) return;
    double along = between / 2 + (re - rf) * (re + rf) / (2 * between);
    double square = (re - along) * (re + along);
    double half = square > 0 ? std::sqrt(square) : 0;
    if (half * between < fair_angle * re * rf) {
        is_tight = true;
    }
    Vec u = d * (1 / between), n{-u.y, u.x};
    Vec hit[2];
    int hits = 0;
    for (double t : {-half, half}) {
        Vec p = ce + u * along + n * t;
        Vec at{e.a.x + p.x, e.a.y + p.y};
        if (!near_box(e, at.x, at.y) || !near_box(f, at.x, at.y)) continue;
        if (shared) {
            Vec lens{at.x - shared->x, at.y - shared->y}, v = from(e.a, *shared);
            double curve_e = cross(lens, ce - v) > 0 ? 1 / re : -1 / re;
            double curve_f = cross(lens, cf - v) > 0 ? 1 / rf : -1 / rf;
            if (dot(lens, lens) * std::fabs(curve_e - curve_f) < 8 * hair) continue;
        }
        hit[hits++] = at;
    }
    // Almost equal circles overlap by little as well, but far along both: no one point stands for that.
    if (hits == 2 && gap < touch && square < 2 * touch * re) {
        cross_at(i, j, (hit[0].x + hit[1].x) / 2, (hit[0].y + hit[1].y) / 2);
        return;
    }
    for (int k = 0; k < hits; k++)
        cross_at(i, j, hit[k].x, hit[k].y);
}

// The part of a segment within `near` of a line or circle, as a range of places along it; false when that isn't one short
// part.
static bool near_range(const Edge &seg, const Edge &f, double near, double &from_t, double &to_t) {
    Vec d = from(seg.a, seg.b), o = from(seg.a, f.a);
    double square = dot(d, d);
    if (f.r == 0) {
        Vec g = from(f.a, f.b);
        double turn = cross(d, g), wide = near * length(g);
        if (std::fabs(turn) < wide) return false;
        double middle = cross(o, g) / turn, half = wide / std::fabs(turn);
        from_t = middle - half;
        to_t = middle + half;
        return true;
    }
    double r;
    Vec c = o + arc_centre(from(f.a, f.b), f.r, r);
    double off = cross(d, c), outer = (r + near) * (r + near) * square - off * off;
    if (outer < 0) return false;
    double inner = r > near ? (r - near) * (r - near) * square - off * off : -1;
    double foot = dot(d, c) / square, far = std::sqrt(outer) / square;
    from_t = foot - far;
    to_t = foot + far;
    if (inner <= 0) return true;
    // Near the circle in two places: the arc is at one of them, or the segment ends between.
    double hole = std::sqrt(inner) / square;
    Box b = f.box();
    auto at_arc = [&](double t) {
        double x = seg.a.x + t * d.x, y = seg.a.y + t * d.y, rim = (far - hole) * length(d) + 2 * near;
        return t > -far && t < 1 + far && x > b.x0 - rim && x < b.x1 + rim && y > b.y0 - rim && y < b.y1 + rim;
    };
    bool first = at_arc(foot - (far + hole) / 2), second = at_arc(foot + (far + hole) / 2);
    if (first && second) return false;
    if (first) to_t = foot - hole;
    if (second) from_t = foot + hole;
    return first || second;
}

// Notes where a tight pair is close: once an edge is split, only its parts there are looked at again.
void Crosser::note_spot(uint32_t i, uint32_t j) {
    w.marks[i] |= tight;
    w.marks[j] |= tight;
    const Edge *e = &w.edges[i], *f = &w.edges[j];
    Box a = e->box(), b = f->box();
    constexpr double rim = 2 * close;
    double x0 = std::max(a.x0, b.x0) - rim, x1 = std::min(a.x1, b.x1) + rim;
    double y0 = std::max(a.y0, b.y0) - rim, y1 = std::min(a.y1, b.y1) + rim;
    if (e->r != 0) std::swap(e, f);
    double t0, t1;
    if (e->r == 0 && near_range(*e, *f, rim, t0, t1)) {
        Vec d = from(e->a, e->b);
        double xs = e->a.x + t0 * d.x, xe = e->a.x + t1 * d.x, ys = e->a.y + t0 * d.y, ye = e->a.y + t1 * d.y;
        x0 = std::max(x0, std::min(xs, xe) - rim);
        x1 = std::min(x1, std::max(xs, xe) + rim);
        y0 = std::max(y0, std::min(ys, ye) - rim);
        y1 = std::min(y1, std::max(ys, ye) + rim);
    }
    Box area{round_away(x0), round_away(y0), round_away(x1), round_away(y1)};
    for (uint32_t k : {i, j}) {
        w.spots.push({area, w.spot_head[k]});
        w.spot_head[k] = w.spots.size() - 1;
    }
}

void Crosser::meet_runs(const Run &a, const Run &b) {
    uint32_t near_b[8];
    Box box_b[8];
    int n = 0;
    for (uint32_t j = b.first, k = b.count; k > 0; j = w.edges[j].next, k--) {
        Box box = w.edges[j].box();
        if (box.meets(a.box)) {
            near_b[n] = j;
            box_b[n++] = box;
        }
    }
    if (n == 0) return;
    for (uint32_t i = a.first; i < a.first + a.count; i++) {
        Box box = w.edges[i].box();
        if (!box.meets(b.box)) continue;
        for (int k = 0; k < n; k++) {
            if (box.meets(box_b[k])) meet(i, near_b[k]);
        }
    }
}

void Crosser::first_round() {
    auto are_beside = [&](Run &a, Run &b) {
        if (!many_runs) return false;
        if (!a.has_spine()) a.find_spine(w.edges);
        if (!b.has_spine()) b.find_spine(w.edges);
        return a.beside(b);
    };

    // Eight runs at a time go through the tree together.
    for (uint32_t node = 0; node * 8 < w.sorted.size() && looks < most_looks; node++) {
        const Boxes &boxes = w.tree.eight(node);
        visit_runs(w, boxes.around(), node, [&](uint32_t k) {
            Run &other = w.sorted[k];
            uint32_t mask = boxes.meeting(other.box);
            if (k < node * 8 + 8) mask &= (1u << (k & 7)) - 1;
            for (; mask; mask &= mask - 1) {
                Run &run = w.sorted[node * 8 + uint32_t(__builtin_ctz(mask))];
                if (are_beside(run, other)) continue;
                if (other.loop != run.loop || !w.loops[run.loop].simple) meet_runs(run, other);
            }
        });
    }
    for (const Run &run : w.sorted) {
        if (w.loops[run.loop].simple) continue;
        for (uint32_t a = run.first; a < run.first + run.count; a++) {
            for (uint32_t b = a + 1; b < run.first + run.count; b++) {
                if (w.edges[a].box().meets(w.edges[b].box())) meet(a, b);
            }
        }
    }
}

// Looks at the parts that were bent.
void Crosser::next_round() {
    if (w.again.size() > 64 && w.again.size() > w.edges.size() / 8) {
        crowded_round();
        return;
    }
    for (uint32_t i : w.again) {
        if (w.splits.size() > most_splits) return;
        Box box = w.edges[i].box();
        uint32_t loop = w.sources[w.edges[i].source].loop;
        bool simple = w.loops[loop].simple;
        Run part(i, loop);
        part.add(w.edges[i]);
        if (many_runs) part.find_spine(w.edges);
        visit_runs(w, box, 0, [&](uint32_t k) {
            const Run &run = w.sorted[k];
            if ((simple && run.loop == loop) || (many_runs && run.has_spine() && run.beside(part))) return;
            each_edge(w, run, [&](uint32_t j) {
                if (j == i || (w.marks[j] & doubled) || (j < i && (w.marks[j] & fresh)) || !w.edges[j].box().meets(box))
                    return;
                meet(i, j);
            });
        });
    }
}

// Of fresh parts that lie on each other only one is looked at: traces that end on one pad, strokes that fill an area.
void Crosser::find_doubles() {
    extend_doubles();
    uint32_t size = 16;
    while (size < 2 * uint64_t(w.again.size()))
        size *= 2;
    Array<uint32_t> &table = w.scratch[3];
    table.assign(size, none);
    for (uint32_t i : w.again) {
        const Edge &e = w.edges[i];
        bool turned = e.b.x < e.a.x || (e.b.x == e.a.x && e.b.y < e.a.y);
        Point low = turned ? e.b : e.a, high = turned ? e.a : e.b;
        uint64_t key = hash_of(low);
        key = (key ^ (key >> 29) ^ (uint64_t(uint32_t(high.x)) << 32 | uint32_t(high.y))) * 0xbf58476d1ce4e5b9u;
        uint32_t at = uint32_t(key >> 32) & (size - 1);
        for (; table[at] != none; at = (at + 1) & (size - 1)) {
            const Edge &f = w.edges[table[at]];
            bool same = e.a == f.a && e.b == f.b, against = e.a == f.b && e.b == f.a;
            if (!same && !against) continue;
            if (e.r != f.r) {
                Vec chord = from(e.a, e.b);
                if (std::fabs(bulge(chord, e.r) - bulge(chord, same ? f.r : -f.r)) > same_bulge) continue;
            }
            break;
        }
        uint32_t first = table[at];
        if (first == none) {
            table[at] = i;
            continue;
        }
        uint32_t last = i;  // of those it stands for itself
        while (w.next_double[last] != none)
            last = w.next_double[last];
        w.next_double[last] = w.next_double[first];
        w.next_double[first] = i;
        w.marks[i] |= doubled;
        num_doubles++;
        for (uint32_t k : {i, first}) {
            w.marks[k] |= tight;
            mark_start(k);
            mark_end(k);
        }
    }
}

// The next round where a good part of all edges is fresh: they get an index of their own, and eight neighbours at a time
// go through it.
void Crosser::crowded_round() {
    find_doubles();
    Array<uint32_t> &parts = w.scratch[3], &order = w.scratch[4];
    parts.clear();
    for (uint32_t i = 0; i < w.edges.size(); i++) {
        if (!(w.marks[i] & doubled)) parts.push(i);
    }
    uint32_t n = parts.size();
    const Array<uint64_t> &keys = in_spatial_order(w, n, [&](uint32_t k) { return w.edges[parts[k]].box(); });
    order.resize(n);
    for (uint32_t k = 0; k < n; k++)
        order[k] = parts[uint32_t(keys[k])];
    w.part_tree.build(n, [&](uint32_t k) { return w.edges[order[k]].box(); });
    many_parts = true;
    if (defer && is_dense(n)) {
        lead_through_all();
        return;
    }
    for (uint32_t node = 0; node * 8 < n && looks < most_looks; node++) {
        const Boxes &boxes = w.part_tree.eight(node);
        uint32_t bent = 0;
        for (uint32_t k = node * 8; k < node * 8 + 8 && k < n; k++)
            bent |= uint32_t((w.marks[order[k]] & fresh) != 0) << (k & 7);
        w.part_tree.each(boxes.around(), node, [&](uint32_t k) {
            uint32_t j = order[k];
            uint32_t mask = boxes.meeting(w.edges[j].box());
            if (!(w.marks[j] & fresh)) mask &= bent;
            if (k < node * 8 + 8) mask &= (1u << (k & 7)) - 1;
            for (; mask; mask &= mask - 1) {
                uint32_t i = order[node * 8 + uint32_t(__builtin_ctz(mask))];
                if (!can_not_meet(i, j)) meet(i, j);
            }
        });
    }
}

// Whether most parts have very many others around them.
bool Crosser::is_dense(uint32_t n) const {
    uint64_t found = 0, looks = 0;
    for (uint32_t node = 0, step = n / 8 / 64 + 1; node * 8 < n; node += step, looks++) {
        const Boxes &boxes = w.part_tree.eight(node);
        w.part_tree.each(boxes.around(), 0, [&](uint32_t) { found++; });
    }
    return found > looks * most_around;
}

// Leads fresh parts through all vertices near them: there are fewer of these than pairs of edges that meet in them. What
// else there is between the parts is left to the next round.
void Crosser::lead_through_all() {
    uint32_t size = 16, edges = w.edges.size();
    while (size < edges + uint64_t(edges) / 2)
        size *= 2;
    Array<uint32_t> &table = w.scratch[5];
    table.assign(size, none);
    Array<uint32_t> &starts = w.scratch[3], &order = w.scratch[4];  // an edge that starts at each vertex
    starts.clear();
    for (uint32_t i = 0; i < edges; i++) {
        Point p = w.edges[i].a;
        uint32_t at = uint32_t(hash_of(p) >> 32) & (size - 1);
        while (table[at] != none && w.edges[table[at]].a != p)
            at = (at + 1) & (size - 1);
        if (table[at] == none) {
            table[at] = i;
            starts.push(i);
        } else {
            mark_start(i);
            mark_start(table[at]);
        }
    }
    uint32_t n = starts.size();
    auto point = [&](uint32_t i) {
        Point p = w.edges[i].a;
        return Box{p.x, p.y, p.x, p.y};
    };
    const Array<uint64_t> &keys = in_spatial_order(w, n, [&](uint32_t k) { return point(starts[k]); });
    order.resize(n);
    for (uint32_t k = 0; k < n; k++)
        order[k] = starts[uint32_t(keys[k])];
    w.part_tree.build(n, [&](uint32_t k) { return point(order[k]); });
    for (uint32_t i : w.again) {
        if (w.marks[i] & doubled) continue;
        w.retry.push(i);
        Point a = w.edges[i].a, b = w.edges[i].b;
        w.part_tree.each(w.edges[i].box(), 0, [&](uint32_t k) {
            Point p = w.edges[order[k]].a;
            if (p == a || p == b || !led_through(i, p)) return;
            mark_start(order[k]);
            cut(i, p);
        });
    }
    all_parts = true;
}

// Splits every edge at the vertices that were put on it, in their order along it.
void Crosser::split_all() {
    for (uint32_t i : w.again)
        w.marks[i] &= uint8_t(~fresh);
    w.again.clear();
    constexpr uint32_t ahead = 12;  // edges that are on their way from memory
    for (uint32_t k = 0, n = w.split_edges.size(); k < n; k++) {
        if (k + ahead < n) {
            uint32_t later = w.split_edges[k + ahead];
            __builtin_prefetch(&w.edges[later], 1);
            __builtin_prefetch(&w.split_head[later], 1);
        }
        split(w.split_edges[k]);
    }
    for (uint32_t i : w.retry) {
        if (w.marks[i] & fresh) continue;
        w.marks[i] |= fresh;
        w.again.push(i);
    }
    w.retry.clear();
    all_parts = false;
    w.split_edges.clear();
    w.splits.clear();
    if (many_parts && !w.again.empty()) {
        renew_runs(w);
        many_parts = false;
    }
}

// Cuts an edge at n points that stand in their order along it.
template <class At>
Crosser::Parts Crosser::cut_up(uint32_t i, uint32_t n, At at) {
    if (w.whole_of[i] == none) {
        w.whole_of[i] = w.wholes.size();
        w.wholes.push(w.edges[i]);
    }
    Edge part = w.edges[i];
    Parts parts{i, w.edges.size()};
    for (uint32_t k = 0, last = i; k < n; k++) {
        part.a = at(k);
        w.edges[last].b = part.a;
        last = w.edges[last].next = w.edges.size();
        w.edges.push(part);
        w.marks.push(junction);
        w.split_head.push(none);
        w.spot_head.push(none);
        w.whole_of.push(w.whole_of[i]);
    }
    return parts;
}

void Crosser::split(uint32_t i) {
    struct Stop {
        int64_t way;  // from the start, along the axes
        Point at;
    };
    Point a = w.edges[i].a, b = w.edges[i].b;
    Vec d = from(a, b);
    auto before = [&](const Stop &s, const Stop &t) {
        if (s.way != t.way) return s.way < t.way;
        double ahead = dot(d, from(s.at, t.at));
        return ahead != 0 ? ahead > 0 : s.at.x < t.at.x;
    };
    static_assert(sizeof(Stop) == 2 * sizeof(uint64_t));
    Array<uint64_t> &bytes = w.scratch64[0];
    uint32_t n = 0;
    for (uint32_t s = w.split_head[i]; s != none; s = w.splits[s].next) {
        bytes.resize(2ull * (n + 1));
        Point p = w.splits[s].at;
        reinterpret_cast<Stop *>(bytes.begin())[n++] = {way_to(a, p), p};
    }
    Stop *stops = reinterpret_cast<Stop *>(bytes.begin());
    if (n > 1) std::sort(stops, stops + n, before);
    w.split_head[i] = none;
    many_parts |= n > most_parts;

    // Each vertex once, and never back: of two side by side only one is on the way.
    uint32_t kept = 0;
    for (uint32_t k = 0; k < n; k++) {
        Point last = kept ? stops[kept - 1].at : a;
        if (stops[k].at != last && stops[k].at != b && in_box({last, b, 0, 0, 0}, stops[k].at))
            stops[kept++] = stops[k];
    }
    n = kept;
    Parts all = cut_up(i, n, [&](uint32_t k) { return stops[k].at; });
    uint32_t other = i < w.next_double.size() ? w.next_double[i] : none;
    if (other != none) w.next_double[i] = none;
    while (other != none) {
        // Its equals fall into equal parts.
        uint32_t after = w.next_double[other];
        bool same = w.edges[other].a == a;
        Parts theirs = cut_up(other, n, [&](uint32_t k) { return stops[same ? k : n - 1 - k].at; });
        extend_doubles();
        for (uint32_t k = 0; k <= n; k++) {
            uint32_t part = theirs[same ? k : n - k];
            w.marks[part] |= doubled;
            num_doubles += k > 0;
            w.next_double[part] = w.next_double[all[k]];
            w.next_double[all[k]] = part;
        }
        other = after;
    }

    look_again(all, n + 1, d);
    w.marks[i] &= uint8_t(~tight);
    w.spot_head[i] = none;
}

// Of the n parts of an edge: the short ones and those beside them, and what lies at a spot.
void Crosser::look_again(const Parts &parts, uint32_t n, Vec way) {
    auto add = [&](uint32_t k) {
        uint8_t &marks = w.marks[parts[k]];
        if (!(marks & fresh)) w.again.push(parts[k]);
        marks |= fresh;
    };
    for (uint32_t k = 0; k < n; k++) {
        const Edge &e = w.edges[parts[k]];
        if (all_parts) add(k);
        if (way_to(e.a, e.b) >= short_part) continue;
        if (k > 0) add(k - 1);
        add(k);
        if (k + 1 < n) add(k + 1);
    }
    for (uint32_t s = w.spot_head[parts[0]]; s != none; s = w.spots[s].next) {
        const Box &area = w.spots[s].area;
        // Along the edge the parts enter the area once and leave it once.
        uint32_t low = 0, high = n;
        while (low < high) {
            uint32_t k = (low + high) / 2;
            Point end = w.edges[parts[k]].b;
            bool ahead = (way.x > 0 ? end.x < area.x0 : way.x < 0 && end.x > area.x1) ||
                         (way.y > 0 ? end.y < area.y0 : way.y < 0 && end.y > area.y1);
            if (ahead)
                low = k + 1;
            else
                high = k;
        }
        for (; low < n && w.edges[parts[low]].box().meets(area); low++)
            add(low);
    }
}

Crosser::Crosser(Work &work) : w(work), reach(work.reach), many_runs(work.sorted.size() > 60) {
    w.hopeless = false;
    w.split_head.assign(w.edges.size(), none);
    w.spot_head.assign(w.edges.size(), none);
    w.whole_of.assign(w.edges.size(), none);
    w.wholes.clear();
    w.spots.clear();
    w.next_double.clear();
    w.splits.clear();
    w.split_edges.clear();
    w.again.clear();
    w.retry.clear();
}

bool Crosser::run() {
    first_round();
    split_all();
    uint64_t most_edges = 4 * uint64_t(w.edges.size()) + 10000;
    most_splits = 32 * most_edges;  // one vertex is put on an edge by every pair that finds it
    for (int round = 1; round < max_rounds && !w.again.empty(); round++) {
        defer = round <= 2;
        creeps = round > creeping;
        next_round();
        w.hopeless = looks >= most_looks || w.edges.size() > most_edges_ever;
        // Edges may be led to and fro between vertices.
        if (w.hopeless || w.edges.size() - num_doubles > most_edges || w.splits.size() > most_splits) return false;
        split_all();
    }
    return w.again.empty();
}

}  // namespace

// False when the edges won't come to rest.
bool cross_edges(Work &w) {
    return Crosser(w).run();
}

}  // namespace quelm
