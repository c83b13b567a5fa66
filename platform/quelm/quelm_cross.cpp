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
 * Looking again at everything would double the work. A pair of edges that cross at a fair angle, or that stay some units
 * apart, can't be disturbed by a bend of one unit: only edges marked `tight` and short parts are looked at again.
 */
#include <initializer_list>
#include <utility>

#include "quelm_parts.h"

namespace quelm {
namespace {

constexpr int max_rounds = 60;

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

// Arcs that overlap by less than this touch in one point.
constexpr double touch = 0.5;

bool near_box(const Edge &e, double x, double y) {
    Box b = e.box();
    return x >= b.x0 - 0.5 && x <= b.x1 + 0.5 && y >= b.y0 - 0.5 && y <= b.y1 + 0.5;
}

class Crosser {
public:
    explicit Crosser(Work &work) : w(work), reach(work.reach) {}

    void first_round();
    bool next_round();
    void crowded_round();
    void split_all();
    uint64_t most_splits = 0;

private:
    Work &w;
    double reach;
    bool many_parts = false;  // the runs no longer tell what lies where

    void meet(uint32_t i, uint32_t j);
    void meet_runs(const Run &a, const Run &b);
    void find_doubles();
    void share_with_doubles();
    bool is_apart(uint32_t i, uint32_t j) const {
        uint32_t loop = w.sources[w.edges[i].source].loop;
        return loop == w.sources[w.edges[j].source].loop && w.loops[loop].simple;
    }
    bool led_through(uint32_t i, Point p, uint32_t at_edge);
    void cross_at(uint32_t i, uint32_t j, double x, double y);
    void cut(uint32_t i, Point p);
    void mark_start(uint32_t i) { w.marks[i] |= junction; }
    void mark_end(uint32_t i) { w.marks[w.edges[i].next] |= junction; }
    bool seg_arc_fair(uint32_t i, uint32_t j);
    // Half the chord that two circles share is told from the smaller one: against a radius of billions it would be lost.
    void smaller_first(uint32_t &i, uint32_t &j) const {
        if (std::fabs(w.edges[i].r) > std::fabs(w.edges[j].r)) std::swap(i, j);
    }
    bool arc_arc_fair(uint32_t i, uint32_t j);
    void seg_arc(uint32_t i, uint32_t j, const Point *shared);
    void arc_arc(uint32_t i, uint32_t j, const Point *shared);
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

// Whether edge i passes so close to p, a vertex of another edge, that it has to go through it; marks a near miss.
bool Crosser::led_through(uint32_t i, Point p, uint32_t at_edge) {
    const Edge &e = w.edges[i];
    Box b = e.box();
    if (p.x < b.x0 - close || p.x > b.x1 + close || p.y < b.y0 - close || p.y > b.y1 + close) return false;
    Vec chord = from(e.a, e.b), q = from(e.a, p);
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
    w.marks[i] |= tight;
    w.marks[at_edge] |= tight;
    return off < reach * span && in_box(e, p);
}

void Crosser::cross_at(uint32_t i, uint32_t j, double x, double y) {
    Box a = w.edges[i].box(), b = w.edges[j].box();
    Box both{a.x0 > b.x0 ? a.x0 : b.x0, a.y0 > b.y0 ? a.y0 : b.y0, a.x1 < b.x1 ? a.x1 : b.x1,
             a.y1 < b.y1 ? a.y1 : b.y1};
    Point p{round_away(x), round_away(y)};
    p.x = p.x < both.x0 ? both.x0 : p.x > both.x1 ? both.x1 : p.x;
    p.y = p.y < both.y0 ? both.y0 : p.y > both.y1 ? both.y1 : p.y;
    cut(i, p);
    cut(j, p);
}

// Whether f, the edge after e, leaves e behind: then only their common vertex lies in both boxes, whatever is done to them.
static bool goes_on(const Edge &e, const Edge &f) {
    auto sign = [](int32_t from, int32_t to) { return (to > from) - (to < from); };
    int ex = sign(e.a.x, e.b.x), ey = sign(e.a.y, e.b.y), fx = sign(f.a.x, f.b.x), fy = sign(f.a.y, f.b.y);
    return ex * fx > 0 || ey * fy > 0 || (!ex && !fy) || (!ey && !fx);
}

void Crosser::meet(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    if ((e.next == j && goes_on(e, f)) || (f.next == i && goes_on(f, e))) return;
    bool aa = e.a == f.a, ab = e.a == f.b, ba = e.b == f.a, bb = e.b == f.b;
    int shared = aa + ab + ba + bb;
    if (shared) {
        if (aa) mark_start(i), mark_start(j);
        if (bb) mark_end(i), mark_end(j);
        // Neighbours in a loop share a vertex as a matter of course, unless the loop turns back on itself there.
        if (ab && (f.next != i || shared == 2)) mark_start(i), mark_end(j);
        if (ba && (e.next != j || shared == 2)) mark_end(i), mark_start(j);
        w.marks[i] |= tight;
        w.marks[j] |= tight;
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
            double k = on_e / turn;
            cross_at(i, j, e.a.x + k * d.x, e.a.y + k * d.y);
            return;
        }
    }

    if (!shared && e.r == 0 && f.r != 0 && seg_arc_fair(i, j)) return;
    if (!shared && e.r != 0 && f.r == 0 && seg_arc_fair(j, i)) return;
    if (!shared && e.r != 0 && f.r != 0 && arc_arc_fair(i, j)) return;

    bool led = false;
    if (!aa && !ab && led_through(j, e.a, i)) mark_start(i), cut(j, e.a), led = true;
    if (!ba && !bb && led_through(j, e.b, i)) mark_end(i), cut(j, e.b), led = true;
    if (!aa && !ba && led_through(i, f.a, j)) mark_start(j), cut(i, f.a), led = true;
    if (!ab && !bb && led_through(i, f.b, j)) mark_end(j), cut(i, f.b), led = true;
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
        w.marks[i] |= tight;
        w.marks[j] |= tight;
        cross_at(i, j, e.a.x + te * d.x, e.a.y + te * d.y);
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
        w.marks[i] |= tight;
        w.marks[j] |= tight;
    }
    if (gap < 0) return;
    double half = std::sqrt(gap * (radius + off));
    if (half < fair_angle * radius) {
        w.marks[i] |= tight;
        w.marks[j] |= tight;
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
        w.marks[i] |= tight;
        w.marks[j] |= tight;
    }
    if (gap < 0 || between < 1e-9) return;
    double along = between / 2 + (re - rf) * (re + rf) / (2 * between);
    double square = (re - along) * (re + along);
    double half = square > 0 ? std::sqrt(square) : 0;
    if (half * between < fair_angle * re * rf) {
        w.marks[i] |= tight;
        w.marks[j] |= tight;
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
    if (hits == 2 && gap < touch) {
        cross_at(i, j, (hit[0].x + hit[1].x) / 2, (hit[0].y + hit[1].y) / 2);
        return;
    }
    for (int k = 0; k < hits; k++)
        cross_at(i, j, hit[k].x, hit[k].y);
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
    // Eight runs at a time go through the tree together.
    for (uint32_t node = 0; node * 8 < w.sorted.size(); node++) {
        const Boxes &boxes = w.tree.eight(node);
        visit_runs(w, boxes.around(), node, [&](uint32_t k) {
            const Run &other = w.sorted[k];
            uint32_t mask = boxes.meeting(other.box);
            if (k < node * 8 + 8) mask &= (1u << (k & 7)) - 1;
            for (; mask; mask &= mask - 1) {
                const Run &run = w.sorted[node * 8 + uint32_t(__builtin_ctz(mask))];
                if (run.beside(other)) continue;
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

// Looks at the parts that were bent. False when there are none left.
bool Crosser::next_round() {
    if (w.again.empty()) return false;
    if (w.again.size() > 64 && w.again.size() > w.edges.size() / 8) {
        crowded_round();
        return true;
    }
    for (uint32_t i : w.again) {
        if (w.splits.size() > most_splits) return true;
        Box box = w.edges[i].box();
        uint32_t loop = w.sources[w.edges[i].source].loop;
        bool simple = w.loops[loop].simple;
        Run part(i, loop);
        part.add(w.edges[i]);
        part.find_spine(w.edges);
        visit_runs(w, box, 0, [&](uint32_t k) {
            const Run &run = w.sorted[k];
            if ((simple && run.loop == loop) || run.beside(part)) return;
            each_edge(w, run, [&](uint32_t j) {
                if (j == i || (j < i && (w.marks[j] & fresh)) || !w.edges[j].box().meets(box)) return;
                meet(i, j);
            });
        });
    }
    return true;
}

// Of fresh parts that lie on each other only one is looked at: traces that end on one pad, strokes that fill an area.
void Crosser::find_doubles() {
    w.next_double.assign(w.edges.size(), none);
    uint32_t size = 16;
    while (size < 2 * uint64_t(w.again.size()))
        size *= 2;
    Array<uint32_t> &table = w.scratch[3];
    table.assign(size, none);
    for (uint32_t i : w.again) {
        const Edge &e = w.edges[i];
        bool turned = e.b.x < e.a.x || (e.b.x == e.a.x && e.b.y < e.a.y);
        Point low = turned ? e.b : e.a, high = turned ? e.a : e.b;
        uint64_t key = (uint64_t(uint32_t(low.x)) << 32 | uint32_t(low.y)) * 0x9e3779b97f4a7c15u;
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
        w.next_double[i] = w.next_double[first];
        w.next_double[first] = i;
        w.marks[i] |= doubled;
        for (uint32_t k : {i, first}) {
            w.marks[k] |= tight;
            mark_start(k);
            mark_end(k);
        }
    }
}

// What was found for one of them holds for all.
void Crosser::share_with_doubles() {
    for (uint32_t k = 0, n = w.split_edges.size(); k < n; k++) {
        uint32_t i = w.split_edges[k];
        for (uint32_t other = w.next_double[i]; other != none; other = w.next_double[other]) {
            for (uint32_t s = w.split_head[i]; s != none; s = w.splits[s].next)
                cut(other, w.splits[s].at);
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
    for (uint32_t node = 0; node * 8 < n; node++) {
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
                if (!is_apart(i, j)) meet(i, j);
            }
        });
    }
    share_with_doubles();
    many_parts = true;
}

// Splits every edge at the vertices that were put on it, in their order along it.
void Crosser::split_all() {
    for (uint32_t i : w.again)
        w.marks[i] &= uint8_t(~(fresh | doubled));
    w.again.clear();
    Array<uint32_t> &order = w.scratch[2];
    for (uint32_t i : w.split_edges) {
        order.clear();
        Point a = w.edges[i].a, b = w.edges[i].b;
        auto distance = [&](uint32_t s) {
            Point p = w.splits[s].at;
            int64_t dx = int64_t(p.x) - a.x, dy = int64_t(p.y) - a.y;
            return (dx < 0 ? -dx : dx) + (dy < 0 ? -dy : dy);
        };
        for (uint32_t s = w.split_head[i]; s != none; s = w.splits[s].next) {
            uint32_t k = order.size();
            order.push(s);
            int64_t d = distance(s);
            if (k > 64) continue;
            for (; k > 0 && distance(order[k - 1]) > d; k--)
                order[k] = order[k - 1];
            order[k] = s;
        }
        if (order.size() > 64) {
            // Heap sort: no second array, and the same order every time.
            uint32_t n = order.size();
            auto less = [&](uint32_t s, uint32_t t) {
                int64_t ds = distance(s), dt = distance(t);
                return ds != dt ? ds < dt : s < t;
            };
            auto sink = [&](uint32_t root, uint32_t size) {
                for (uint32_t child; (child = 2 * root + 1) < size; root = child) {
                    if (child + 1 < size && less(order[child], order[child + 1])) child++;
                    if (!less(order[root], order[child])) break;
                    uint32_t s = order[root];
                    order[root] = order[child];
                    order[child] = s;
                }
            };
            for (uint32_t k = n / 2; k-- > 0;)
                sink(k, n);
            for (uint32_t k = n; k-- > 1;) {
                uint32_t s = order[0];
                order[0] = order[k];
                order[k] = s;
                sink(0, k);
            }
        }
        w.split_head[i] = none;
        many_parts |= order.size() > most_parts;

        uint32_t last = w.edges[i].next, before = i, first_part = w.edges.size();
        double r = w.edges[i].r;
        uint32_t source = w.edges[i].source;
        Point at = a;
        for (uint32_t s : order) {
            Point p = w.splits[s].at;
            if (p == at || p == b) continue;
            uint32_t part = w.edges.size();
            w.edges[before].b = p;
            w.edges[before].next = part;
            w.edges.push({p, b, r, source, last});
            w.marks.push(junction);
            w.split_head.push(none);
            before = part;
            at = p;
        }
        bool all = w.marks[i] & tight, short_before = false;
        w.marks[i] &= uint8_t(~tight);
        uint32_t added = none;  // the last part that was added
        auto add = [&](uint32_t part) {
            if (part == added) return;
            added = part;
            w.marks[part] |= fresh;
            w.again.push(part);
        };
        before = i;
        for (uint32_t part = i;; part = part == i ? first_part : part + 1) {
            if (part >= w.edges.size()) break;
            const Edge &e = w.edges[part];
            bool is_short = std::llabs(int64_t(e.b.x) - e.a.x) + std::llabs(int64_t(e.b.y) - e.a.y) < short_part;
            if (is_short) add(before);
            if (all || is_short || short_before) add(part);
            short_before = is_short;
            before = part;
        }
    }
    w.split_edges.clear();
    w.splits.clear();
    if (many_parts && !w.again.empty()) {
        renew_runs(w);
        many_parts = false;
    }
}

}  // namespace

// False when the edges won't come to rest.
bool cross_edges(Work &w) {
    w.split_head.assign(w.edges.size(), none);
    w.splits.clear();
    w.split_edges.clear();
    w.again.clear();

    Crosser crosser(w);
    crosser.first_round();
    crosser.split_all();
    uint64_t most_edges = 4 * uint64_t(w.edges.size()) + 10000;
    crosser.most_splits = 32 * most_edges;  // one vertex is put on an edge by every pair that finds it
    for (int round = 1; round < max_rounds; round++) {
        if (!crosser.next_round()) return true;
        if (w.edges.size() > most_edges || w.splits.size() > crosser.most_splits)
            return false;  // edges are led to and fro between vertices
        crosser.split_all();
    }
    return w.again.empty();
}

}  // namespace quelm
