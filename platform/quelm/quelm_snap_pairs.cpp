/*
 * Snap rounding, one pair of edges: where they cross, and whether one touches the hot pixel of an end of the other.
 * The tests only note vertices on the edges; the rounds split them.
 */
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "quelm_snap.h"

namespace quelm {
namespace {

// Two edges from one vertex that diverge, meet again and never lie further apart than this count as not meeting again:
// rounded ends turn tangents slightly.
constexpr double THIN_LENS = 0.25;

// Arcs that overlap by less than this touch in one point.
constexpr double MAX_TANGENT_OVERLAP = 0.5;

// A bent edge that passes a vertex by less than this goes through it, wherever the edge was before: a crossing can't be
// told from none. What isn't at rest after some rounds drifts along its neighbours, a unit each round, and is caught by
// the next vertex.
constexpr double ON_EDGE_DISTANCE = 0.01, DRIFT_REACH = 0.5;

bool near_box(const Edge &e, double x, double y) {
    Box b = e.box();
    return x >= b.x0 - 0.5 && x <= b.x1 + 0.5 && y >= b.y0 - 0.5 && y <= b.y1 + 0.5;
}

}  // namespace

// Puts vertex p on edge i, or marks the end that p is.
void Snapper::cut(uint32_t i, Point p) {
    const Edge &e = w.edges[i];
    if (p == e.a) {
        mark_start(i);
    } else if (p == e.b) {
        mark_end(i);
    } else {
        if (w.snap.split_head[i] == none) w.snap.split_edges.push(i);
        w.snap.splits.push({p, w.snap.split_head[i]});
        w.snap.split_head[i] = w.snap.splits.size() - 1;
    }
}

// Whether a segment enters the hot pixel of p: the square whose points are rounded to p, halves away from zero. Of
// four squares that meet in a corner, a line through the corner enters one at most besides those it crosses.
static bool enters_hot_pixel(const Edge &e, Point p) {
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
bool Snapper::touches_hot_pixel(uint32_t i, Point p) {
    const Edge &e = w.edges[i];
    Box b = e.box();
    if (p.x < b.x0 - TIGHT_DISTANCE || p.x > b.x1 + TIGHT_DISTANCE || p.y < b.y0 - TIGHT_DISTANCE ||
        p.y > b.y1 + TIGHT_DISTANCE)
        return false;
    // What counts is where the edge was before it was bent: else vertices would draw it on and on.
    const Edge &whole = w.snap.whole_of[i] == none ? e : w.snap.wholes[w.snap.whole_of[i]];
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
    if (off >= 2 * TIGHT_DISTANCE * span) return false;
    is_tight = true;
    if (!in_box(e, p)) return false;
    bool at_edge = e.r == 0 && reach == 0.5 && std::fabs(off - reach * span) < 1e-3 * span;
    if (at_edge ? enters_hot_pixel(whole, p) : off < reach * span) return true;
    if (w.snap.whole_of[i] == none) return false;
    // An upright arc bulges beyond its ends: a vertex beside it would be taken for the leftmost one.
    if (e.a.x == e.b.x || e.a.y == e.b.y) return true;
    return std::fabs(side_of(e, p)) < (is_drifting ? DRIFT_REACH : ON_EDGE_DISTANCE);
}

// start + delta * numerator / denominator, rounded as any other number.
static int32_t round_exactly(int32_t start, int64_t delta, __int128 numerator, __int128 denominator) {
    __int128 sum = start * denominator + delta * numerator;
    if (denominator < 0) {
        denominator = -denominator;
        sum = -sum;
    }
    __int128 whole = (2 * (sum < 0 ? -sum : sum) + denominator) / (2 * denominator);
    return int32_t(sum < 0 ? -whole : whole);
}

// Two segments cross at k times the length of the first. Several lines may pass through a point halfway between whole
// numbers, and must all be rounded alike.
void Snapper::cross_segments(uint32_t i, uint32_t j, double k) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    double x = e.a.x + k * (double(e.b.x) - e.a.x), y = e.a.y + k * (double(e.b.y) - e.a.y);
    constexpr double TIE_MARGIN = 0.001;
    if (std::fabs(x - std::floor(x) - 0.5) < TIE_MARGIN || std::fabs(y - std::floor(y) - 0.5) < TIE_MARGIN) {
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

void Snapper::cross_at(uint32_t i, uint32_t j, double x, double y) {
    if (defers_crossings) {
        is_tight = true;
        w.snap.retry.push(i);
        w.snap.retry.push(j);
        return;
    }
    Box both = common(w.edges[i].box(), w.edges[j].box());
    Point p{round_away(x), round_away(y)};
    p.x = p.x < both.x0 ? both.x0 : p.x > both.x1 ? both.x1 : p.x;
    p.y = p.y < both.y0 ? both.y0 : p.y > both.y1 ? both.y1 : p.y;
    cut(i, p);
    cut(j, p);
}

// Whether two edges that leave a vertex towards these points diverge at once: then only the vertex lies in both boxes,
// whatever is done to them.
static bool diverge_at_once(Point from, Point e, Point f) {
    auto sign = [](int32_t a, int32_t b) { return (b > a) - (b < a); };
    int ex = sign(from.x, e.x), ey = sign(from.y, e.y), fx = sign(from.x, f.x), fy = sign(from.y, f.y);
    return ex * fx < 0 || ey * fy < 0 || (!ex && !fy) || (!ey && !fx);
}

// Whether two segments diverge at a fair angle, and end clear of each other.
static bool diverge_fairly(Point v, Point e, Point f) {
    Vec d = from(v, e), g = from(v, f);
    double turn = std::fabs(cross(d, g)), size_d = std::fabs(d.x) + std::fabs(d.y),
           size_g = std::fabs(g.x) + std::fabs(g.y);
    return turn > FAIR_SINE * size_d * size_g && turn > 2 * TIGHT_DISTANCE * std::max(size_d, size_g);
}

void Snapper::cross_pair(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    if ((e.next == j && diverge_at_once(e.b, e.a, f.b)) || (f.next == i && diverge_at_once(f.b, f.a, e.b))) return;
    bool aa = e.a == f.a, ab = e.a == f.b, ba = e.b == f.a, bb = e.b == f.b;
    int shared = aa + ab + ba + bb;
    if (shared) {
        if (aa) mark_start(i), mark_start(j);
        if (bb) mark_end(i), mark_end(j);
        // Neighbours in a loop share a vertex as a matter of course, unless the loop turns back on itself there.
        if (ab && (f.next != i || shared == 2)) mark_start(i), mark_end(j);
        if (ba && (e.next != j || shared == 2)) mark_end(i), mark_start(j);
        Point v = aa || ab ? e.a : e.b, to_e = aa || ab ? e.b : e.a, to_f = aa || ba ? f.b : f.a;
        if (shared == 1 &&
            (diverge_at_once(v, to_e, to_f) || (e.r == 0 && f.r == 0 && diverge_fairly(v, to_e, to_f)))) {
            w.marks[i] |= tight;
            w.marks[j] |= tight;
            return;
        }
        is_tight = true;
        if (shared == 2) return;  // circles, or a circle and a line, meet in no third point
    }

    if (e.r == 0 && f.r == 0 && settle_fair_seg_seg(i, j)) return;
    if (!shared && e.r == 0 && f.r != 0 && settle_fair_seg_arc(i, j)) return;
    if (!shared && e.r != 0 && f.r == 0 && settle_fair_seg_arc(j, i)) return;
    if (!shared && e.r != 0 && f.r != 0 && settle_fair_arc_arc(i, j)) return;

    bool was_snapped = false;
    if (!aa && !ab && touches_hot_pixel(j, e.a)) mark_start(i), cut(j, e.a), was_snapped = true;
    if (!ba && !bb && touches_hot_pixel(j, e.b)) mark_end(i), cut(j, e.b), was_snapped = true;
    if (!aa && !ba && touches_hot_pixel(i, f.a)) mark_start(j), cut(i, f.a), was_snapped = true;
    if (!ab && !bb && touches_hot_pixel(i, f.b)) mark_end(j), cut(i, f.b), was_snapped = true;
    if (was_snapped) {  // What is left of the pair meets again in the next round.
        // Neighbours that lie on each other turn back in their common vertex.
        if (ab) mark_start(i), mark_end(j);
        if (ba) mark_end(i), mark_start(j);
        return;
    }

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

// Settles two segments when they are clearly apart, or cross at a fair angle far from all ends, as most pairs do.
bool Snapper::settle_fair_seg_seg(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    Vec d = from(e.a, e.b), g = from(f.a, f.b), o = from(e.a, f.a);
    double turn = cross(d, g);
    double on_f = cross(o, d), on_e = cross(o, g);  // turn times the place of the crossing along f and e
    double size_d = std::fabs(d.x) + std::fabs(d.y), size_g = std::fabs(g.x) + std::fabs(g.y);
    double rim_f = 2 * TIGHT_DISTANCE * size_d, rim_e = 2 * TIGHT_DISTANCE * size_g;
    double sign = turn < 0 ? -1 : 1;
    double tf = on_f * sign, te = on_e * sign, all = turn * sign;
    if (tf < -rim_f || tf > all + rim_f || te < -rim_e || te > all + rim_e) return true;
    bool is_fair =
        all > FAIR_SINE * size_d * size_g && tf > rim_f && tf < all - rim_f && te > rim_e && te < all - rim_e;
    if (is_fair) cross_segments(i, j, on_e / turn);
    return is_fair;
}

// The same for segment i and arc j.
bool Snapper::settle_fair_seg_arc(uint32_t i, uint32_t j) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    double r;
    Vec d = from(e.a, e.b), o = from(e.a, f.a), chord = from(f.a, f.b);
    Vec c = o + arc_centre(chord, f.r, r);
    double square = dot(d, d), off = cross(d, c), wide = r + TIGHT_RADIUS, narrow = r - TIGHT_RADIUS;
    if (off * off > wide * wide * square) return true;
    Vec b = c - d;
    double to_a = dot(c, c), to_b = dot(b, b), inside = narrow > 0 ? narrow * narrow : 0;
    if (to_a < inside && to_b < inside) return true;
    double outside = wide * wide;
    if ((to_a >= inside && to_a <= outside) || (to_b >= inside && to_b <= outside)) return false;
    double rim = TIGHT_RADIUS * (std::fabs(d.x) + std::fabs(d.y)), side_a = cross(d, o), side_b = cross(d, o + chord);
    if (std::fabs(side_a) < rim || std::fabs(side_b) < rim) return false;
    double half = r * r * square - off * off;
    if (half < FAIR_SINE * FAIR_SINE * r * r * square) return false;
    half = std::sqrt(half) / square;
    double foot = dot(d, c) / square;
    for (double t : {foot - half, foot + half}) {
        if (t < 0 || t > 1) continue;
        double x = e.a.x + t * d.x, y = e.a.y + t * d.y;
        if (near_box(f, x, y)) cross_at(i, j, x, y);
    }
    return true;
}

bool Snapper::settle_fair_arc_arc(uint32_t i, uint32_t j) {
    smaller_first(i, j);
    const Edge &e = w.edges[i], &f = w.edges[j];
    double re, rf;
    Vec ea{0, 0}, eb = from(e.a, e.b), fa = from(e.a, f.a), fb = from(e.a, f.b);
    Vec ce = arc_centre(eb, e.r, re), cf = fa + arc_centre(fb - fa, f.r, rf), d = cf - ce;
    double square = dot(d, d), sum = re + rf + TIGHT_RADIUS, difference = std::fabs(re - rf) - TIGHT_RADIUS;
    if (square > sum * sum || (difference > 0 && square < difference * difference)) return true;
    auto near_circle = [](Vec p, Vec c, double r) {
        Vec q = p - c;
        double to = dot(q, q), wide = r + TIGHT_RADIUS, narrow = r > TIGHT_RADIUS ? r - TIGHT_RADIUS : 0;
        return to >= narrow * narrow && to <= wide * wide;
    };
    if (near_circle(ea, cf, rf) || near_circle(eb, cf, rf) || near_circle(fa, ce, re) || near_circle(fb, ce, re))
        return false;
    double along = (square + (re - rf) * (re + rf)) / 2;  // times the distance of the centres
    double half = re * re * square - along * along;
    if (half < FAIR_SINE * FAIR_SINE * re * re * rf * rf) return false;
    half = std::sqrt(half) / square;
    along /= square;
    for (double t : {-half, half}) {
        double x = e.a.x + ce.x + along * d.x - t * d.y, y = e.a.y + ce.y + along * d.y + t * d.x;
        if (near_box(e, x, y) && near_box(f, x, y)) cross_at(i, j, x, y);
    }
    return true;
}

// Segment i and arc j.
void Snapper::seg_arc(uint32_t i, uint32_t j, const Point *shared) {
    const Edge &e = w.edges[i], &f = w.edges[j];
    Vec d = from(e.a, e.b);
    double size = length(d), radius;
    Vec u = d * (1 / size);
    Vec c = from(e.a, f.a) + arc_centre(from(f.a, f.b), f.r, radius);
    double off = std::fabs(cross(u, c)), foot = dot(u, c);
    double gap = radius - off;
    if (gap < -TIGHT_DISTANCE) return;
    if (gap < TIGHT_DISTANCE) {
        is_tight = true;
    }
    if (gap < 0) return;
    double half = std::sqrt(gap * (radius + off));
    if (half < FAIR_SINE * radius) {
        is_tight = true;
    }
    Vec hit[2];
    int n = 0;
    for (double t : {foot - half, foot + half}) {
        Vec p{e.a.x + t * u.x, e.a.y + t * u.y};
        if (t < 0 || t > size || !near_box(f, p.x, p.y)) continue;
        if (shared) {
            Vec lens{p.x - shared->x, p.y - shared->y};
            if (dot(lens, lens) < 8 * radius * THIN_LENS) continue;
        }
        hit[n++] = p;
    }
    if (n == 2 && gap < MAX_TANGENT_OVERLAP) {
        cross_at(i, j, (hit[0].x + hit[1].x) / 2, (hit[0].y + hit[1].y) / 2);
        return;
    }
    for (int k = 0; k < n; k++)
        cross_at(i, j, hit[k].x, hit[k].y);
}

void Snapper::arc_arc(uint32_t i, uint32_t j, const Point *shared) {
    smaller_first(i, j);
    const Edge &e = w.edges[i], &f = w.edges[j];
    double re, rf;
    Vec ce = arc_centre(from(e.a, e.b), e.r, re);
    Vec cf = from(e.a, f.a) + arc_centre(from(f.a, f.b), f.r, rf);
    Vec d = cf - ce;
    double between = length(d);
    double outer = re + rf - between, inner = between - std::fabs(re - rf);
    double gap = outer < inner ? outer : inner;
    if (gap < -TIGHT_DISTANCE) return;
    if (gap < TIGHT_DISTANCE) {
        is_tight = true;
    }
    if (gap < 0 || between < 1e-9) return;
    double along = between / 2 + (re - rf) * (re + rf) / (2 * between);
    double square = (re - along) * (re + along);
    double half = square > 0 ? std::sqrt(square) : 0;
    if (half * between < FAIR_SINE * re * rf) {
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
            if (dot(lens, lens) * std::fabs(curve_e - curve_f) < 8 * THIN_LENS) continue;
        }
        hit[hits++] = at;
    }
    // Almost equal circles overlap by little as well, but far along both: no one point stands for that.
    if (hits == 2 && gap < MAX_TANGENT_OVERLAP && square < 2 * MAX_TANGENT_OVERLAP * re) {
        cross_at(i, j, (hit[0].x + hit[1].x) / 2, (hit[0].y + hit[1].y) / 2);
        return;
    }
    for (int k = 0; k < hits; k++)
        cross_at(i, j, hit[k].x, hit[k].y);
}

// Where a segment comes within `near` of a line or circle, as a range of places along it; false when that isn't one
// short range.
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
void Snapper::note_spot(uint32_t i, uint32_t j) {
    w.marks[i] |= tight;
    w.marks[j] |= tight;
    const Edge *e = &w.edges[i], *f = &w.edges[j];
    Box a = e->box(), b = f->box();
    const double rim = 2 * TIGHT_DISTANCE;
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
    w.snap.spots.push({i, j, area});
}

}  // namespace quelm
