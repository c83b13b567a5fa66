/*
 * Operands to loops of monotone edges.
 *
 * An arc is cut where its circle is highest, lowest, leftmost and rightmost:
 *
 *         q---.          Each edge runs to one side and up or down only. So a point of the circle that lies in the
 *       /      \         box of an edge lies on the edge, and crossings need no angles.
 *      a        b
 */
#include "quelm_stages.h"

namespace quelm {
namespace {

// Below this size the two sides of a shape can touch once its vertices are rounded.
constexpr double thin = 16;

constexpr double chord_rise = 0.25;

class Loader {
public:
    explicit Loader(Work &work) : w(work) {}

    void shape(const mat__qshape_t &shape, uint32_t operand, uint32_t record);

private:
    Work &w;
    uint32_t index = 0;
    uint32_t first_edge = 0, first_source = 0;

    void begin() {
        first_edge = w.edges.size();
        first_source = w.sources.size();
    }
    void go_to(Point a);
    void segment(Point a, Point b);
    void arc(Point a, Point b, Point c, bool cw);
    void full_circle(Point c, double r, bool cw) { arc(at(c.x - r, c.y), at(c.x - r, c.y), c, cw); }
    void end(bool simple);

    int32_t coordinate(double v) {
        if (in_range(v)) return round_away(v);
        w.load.overflow = true;
        return 0;
    }
    Point at(double x, double y) { return {coordinate(x), coordinate(y)}; }

    void rectangle(double x0, double y0, double x1, double y1);
    void line(Point ps, Point pe, bool square, double r);
    void stroked_arc(Point ps, Point pe, Point pc, bool cw, bool square, double r);
    void points(const mat__qpoint_t *p, int32_t n);
    void polygon(const mat__qcont_rec_t *rec, uint32_t i, uint32_t last);
};

// A loop stays closed whatever it is made of: a gap before `a` is bridged.
void Loader::go_to(Point a) {
    if (w.edges.size() > first_edge && w.edges.back().b != a) segment(w.edges.back().b, a);
}

void Loader::segment(Point a, Point b) {
    go_to(a);
    if (a == b) return;
    uint32_t source = w.sources.size();
    w.sources.push({a, {0, 0}, 0, w.loops.size(), 0, 0, 0});
    w.edges.push({a, b, 0, source, 0});
}

void Loader::arc(Point a, Point b, Point c, bool cw) {
    go_to(a);
    Vec p = from(c, a), q = from(c, b);
    double ra = length(p), rb = length(q);
    if (ra == 0 || rb == 0) {
        segment(a, b);  // an end on the centre: there is no arc to speak of
        return;
    }
    Vec centre{0, 0}, chord = q - p;
    double r = (ra + rb) / 2, square = dot(chord, chord);
    if (std::fabs(ra - rb) > 2 && square > 0) {
        // Ends at different distances: the centre moves onto the bisector.
        Vec moved = recentred(p, q);
        if (length(moved) > std::fmax(1.0, (ra - rb) * (ra - rb)) && r > 100 * std::sqrt(square)) {
            // It would fly off, so the arc keeps its mean radius. One that is almost a circle keeps its centre too, and
            // segments lead to its ends.
            double turn = cross(p, chord);
            if (cw ? turn >= 0 : turn <= 0) {
                Vec s = p * (r / ra), t = q * (r / rb);
                arc(at(c.x + s.x, c.y + s.y), at(c.x + t.x, c.y + t.y), c, cw);
                return;
            }
            double radius;
            moved = p + arc_centre(chord, cw ? -r : r, radius);
        }
        if (!in_range(c.x + moved.x) || !in_range(c.y + moved.y)) {
            segment(a, b);
            return;
        }
        p = p - moved;
        q = q - moved;
        r = length(p);
        c = at(c.x + moved.x, c.y + moved.y);
        centre = from(c, a) - p;
    }

    uint32_t source = w.sources.size();
    uint32_t first = w.edges.size();
    double turn = cw ? -r : r;

    // Cuts on the axes strictly between the ends, in counter-clockwise order from s to t.
    Vec s = cw ? q : p, t = cw ? p : q;
    int from_quarter = quarter_of(s), cuts = (quarter_of(t) - from_quarter) & 3;
    if (cuts == 0 && !(cross(s, t - s) > 0)) cuts = 4;
    Point cut[5];
    int n = 0;
    static const double axis_x[4] = {1, 0, -1, 0}, axis_y[4] = {0, 1, 0, -1};
    for (int k = 1; k <= cuts; k++) {
        int quarter = (from_quarter + k) & 3;
        bool at_end = k == cuts && (t.x == 0 || t.y == 0);
        if (!at_end) cut[n++] = at(c.x + centre.x + r * axis_x[quarter], c.y + centre.y + r * axis_y[quarter]);
    }
    // A circle of a few units has no room for arcs between whole numbers: chords stand for it, and so they do for every
    // arc once the map didn't come out right. They come from one source, so the result has the arc again.
    int chords = 1;
    if (r < smallest_radius || w.load.chords)
        chords = int(std::ceil(1.5708 / std::sqrt(8 * chord_rise / std::fmax(r, 1))));

    Point before = a;
    auto edge_to = [&](Point next) {
        if (next == before) return;
        if (chords == 1) {
            w.edges.push({before, next, turn, source, 0});
        } else {
            Point start = before;
            Vec u = from(c, before) - centre, v = from(c, next) - centre;
            double angle = std::atan2(cross(u, v), dot(u, v)), begin = std::atan2(u.y, u.x);
            for (int k = 1; k <= chords; k++) {
                double at_angle = begin + angle * k / chords;
                Point p = k == chords
                              ? next
                              : at(c.x + centre.x + r * std::cos(at_angle), c.y + centre.y + r * std::sin(at_angle));
                if (p == start) continue;
                w.edges.push({start, p, 0, source, 0});
                start = p;
            }
        }
        before = next;
    };
    for (int k = 0; k < n; k++) {
        Point next = cut[cw ? n - 1 - k : k];
        if (next != b || k + 1 < n) edge_to(next);
    }
    edge_to(b);
    if (w.edges.size() == first) return;
    w.sources.push({a, c, chords == 1 ? turn : 0, w.loops.size(), 1, cw, a == b});
}

void Loader::end(bool simple) {
    if (w.edges.size() > first_edge) go_to(w.edges[first_edge].a);
    uint32_t n = w.edges.size() - first_edge;
    if (n < 2) {
        w.edges.resize(first_edge);
        w.sources.resize(first_source);
        return;
    }
    uint32_t loop = w.loops.size();
    uint32_t left = first_edge;
    Run run(first_edge, loop);
    for (uint32_t i = first_edge; i < first_edge + n; i++) {
        Edge &e = w.edges[i];
        e.next = i + 1;
        Point best = w.edges[left].a;
        if (e.a.x < best.x || (e.a.x == best.x && e.a.y < best.y)) left = i;
        if (run.count == run_length) {
            w.load.runs.push(run);
            run = Run(i, loop);
        }
        run.add(e);
    }
    w.load.runs.push(run);
    w.edges.back().next = first_edge;
    w.loops.push({index, first_edge, left, simple});
}

void Loader::rectangle(double x0, double y0, double x1, double y1) {
    begin();
    Point a = at(x0, y0), c = at(x1, y1);
    Point b{a.x, c.y}, d{c.x, a.y};
    segment(a, b);
    segment(b, c);
    segment(c, d);
    segment(d, a);
    end(x1 - x0 >= thin && y1 - y0 >= thin);
}

//         1 ------------------ 2
//       (   ps              pe  )        The caps run clockwise about the ends of the line.
//         4 ------------------ 3
void Loader::line(Point ps, Point pe, bool square, double r) {
    Vec d = from(ps, pe);
    if (square && (d.x == 0 || d.y == 0)) {
        rectangle(std::fmin(ps.x, pe.x) - r, std::fmin(ps.y, pe.y) - r, std::fmax(ps.x, pe.x) + r,
                  std::fmax(ps.y, pe.y) + r);
        return;
    }
    begin();
    if (ps == pe) {
        full_circle(ps, r, true);
        end(2 * r >= thin);
        return;
    }
    Vec along = d * (r / length(d));
    Point a = ps, b = pe;
    if (square) {
        a = at(std::trunc(ps.x - along.x), std::trunc(ps.y - along.y));
        b = at(std::trunc(pe.x + along.x), std::trunc(pe.y + along.y));
        d = from(a, b);
        along = d * (r / length(d));
        along = {double(round_away(along.x)), double(round_away(along.y))};
    }
    Point p1 = at(a.x - along.y, a.y + along.x), p2 = at(b.x - along.y, b.y + along.x);
    Point p3 = at(b.x + along.y, b.y - along.x), p4 = at(a.x + along.y, a.y - along.x);
    segment(p1, p2);
    if (square)
        segment(p2, p3);
    else
        arc(p2, p3, pe, true);
    segment(p3, p4);
    if (square)
        segment(p4, p1);
    else
        arc(p4, p1, ps, true);
    end(2 * r >= thin);
}

// The band along an arc. Where it is wider than the arc's own radius, or its caps meet, it is laid together from a
// sector and two discs: loops of one operand may overlap.
void Loader::stroked_arc(Point ps, Point pe, Point pc, bool cw, bool square, double r) {
    if (!cw) {
        Point p = ps;
        ps = pe;
        pe = p;
    }
    Vec s = from(pc, ps), t = from(pc, pe);
    double rs = length(s), rt = length(t);
    if (rs == 0 || rt == 0) {
        line(ps, pe, square, r);
        return;
    }
    double radius = (rs + rt) / 2;
    Vec chord = t - s;
    bool beyond_half = cross(s, t) > 0;  // clockwise from s to t
    bool ends_meet = std::fabs(chord.x) < 500 && std::fabs(chord.y) < 500;
    if (ps == pe || (ends_meet && beyond_half)) {
        begin();
        full_circle(pc, std::trunc(radius + r), true);
        end(true);
        if (std::round(radius) > r + 10) {
            begin();
            full_circle(pc, std::trunc(radius - r), false);
            end(true);
        }
        return;
    }
    if (ends_meet && !square) {
        line(ps, pe, false, r);
        return;
    }
    Vec us = s * (1 / rs), ut = t * (1 / rt);
    Point outer_s = at(pc.x + us.x * (radius + r), pc.y + us.y * (radius + r));
    Point outer_t = at(pc.x + ut.x * (radius + r), pc.y + ut.y * (radius + r));
    if (r >= radius) {
        begin();
        segment(pc, outer_s);
        arc(outer_s, outer_t, pc, true);
        segment(outer_t, pc);
        end(false);
        if (!square) {
            line(ps, ps, false, r);
            line(pe, pe, false, r);
        }
        return;
    }
    Point inner_s = at(pc.x + us.x * (radius - r), pc.y + us.y * (radius - r));
    Point inner_t = at(pc.x + ut.x * (radius - r), pc.y + ut.y * (radius - r));
    bool apart = dot(chord, chord) > (2 * r + thin) * (2 * r + thin);
    begin();
    arc(outer_s, outer_t, pc, true);
    if (square)
        segment(outer_t, inner_t);
    else
        arc(outer_t, inner_t, pe, true);
    if (inner_t != inner_s) arc(inner_t, inner_s, pc, false);
    if (square)
        segment(inner_s, outer_s);
    else
        arc(inner_s, outer_s, ps, true);
    end(apart && std::fabs(rs - rt) < 3 && radius - r >= thin && r >= thin);
}

// A list of points, closed or not, with markers for arcs. After a polygon that ends on its own start another one may
// follow; when that one doesn't close, the list was a single polygon that passes through its start.
void Loader::points(const mat__qpoint_t *p, int32_t n) {
    begin();
    Point start = to_point(p[0]), before = start;
    bool many = true;
    for (int32_t j = 1; j < n; j++) {
        if (p[j].x >= first_mark) continue;
        Point next = to_point(p[j]);
        if (j + 2 < n && p[j + 1].x == arc_mark_centre) {
            Point centre = next;
            next = to_point(p[j + 2]);
            arc(before, next, centre, p[j + 1].y & 1);
            j += 2;
        } else if (j + 1 < n && (p[j + 1].x == arc_mark_cw || p[j + 1].x == arc_mark_ccw)) {
            bool cw = p[j + 1].x == arc_mark_cw;
            double angle = p[j + 1].y / 10000000.0;
            if (p[j + 1].y == 0) {
                // A full circle: its centre between its start and, after the marker, its end, or before its start.
                if (j + 2 < n && to_point(p[j + 2]) == before) {
                    arc(before, before, next, cw);
                    next = before;
                    j++;
                } else {
                    arc(next, next, before, cw);
                    next = before;
                }
            } else if (next != before) {
                Vec chord = from(before, next);
                double k = 0.5 / std::tan(angle * (3.141592653589793 / 360));
                arc(before, next, at(before.x + chord.x / 2 - k * chord.y, before.y + chord.y / 2 + k * chord.x), cw);
            }
            j += 1;
        } else {
            segment(before, next);
        }
        before = next;
        if (next == start && many && w.edges.size() > first_edge && j + 1 < n) {
            int32_t again = j + 2;
            while (again < n && to_point(p[again]) == to_point(p[j + 1]))
                again++;
            while (again < n && to_point(p[again]) != to_point(p[j + 1]))
                again++;
            many = again < n;
            if (many) {
                end(false);
                begin();
                before = start = to_point(p[++j]);
            }
        }
    }
    segment(before, start);
    end(false);
}

// The polygon whose first edge is record i. An edge ends where the next one starts, the last one where the first does.
void Loader::polygon(const mat__qcont_rec_t *rec, uint32_t i, uint32_t last) {
    begin();
    const mat__qcont_rec_t *held = nullptr, *head = &rec[i];
    auto edge = [&](const mat__qcont_rec_t &e, mat__qpoint_t end_at) {
        if (e.type == record_segment)
            segment(to_point(e.e.seg.ps), to_point(end_at));
        else
            arc(to_point(e.e.curve.ps), to_point(end_at), to_point(e.e.curve.pc), e.e.curve.cw & 1);
    };
    for (; i < last && rec[i].type != record_poly; i++) {
        if (!is_edge(rec[i])) continue;
        if (held) edge(*held, rec[i].e.seg.ps);
        held = &rec[i];
    }
    edge(*held, head->e.seg.ps);
    end(false);
}

void Loader::shape(const mat__qshape_t &shape, uint32_t operand, uint32_t record) {
    index = operand;
    double x = shape.s.circle.pc.x, y = shape.s.circle.pc.y, r = shape.s.circle.r;
    switch (shape.type) {
    case shape_line:
        line(to_point(shape.s.line.ps), to_point(shape.s.line.pe), shape.s.line.cap == square_cap, shape.s.line.r);
        break;
    case shape_circle:
        line(to_point(shape.s.circle.pc), to_point(shape.s.circle.pc), false, r);
        break;
    case shape_square:
        rectangle(x - r, y - r, x + r, y + r);
        break;
    case shape_rect:
        rectangle(x, y, x + shape.s.rect.w, y + shape.s.rect.h);
        break;
    case shape_arc:
        stroked_arc(to_point(shape.s.arc.ps), to_point(shape.s.arc.pe), to_point(shape.s.arc.pc), shape.s.arc.cw & 1,
                    shape.s.arc.cap == square_cap, shape.s.arc.r);
        break;
    case shape_poly:
        points(shape.s.poly.p, shape.s.poly.num_p);
        break;
    default:
        auto records = polygon_records(shape.s.cont);
        polygon(records.data(), record, uint32_t(records.size()));
    }
}

// Whether a shape was loaded before under the same operation, with no other operation in between: pads and traces are
// often drawn several times over, and each pair of equal shapes meets everywhere.
bool is_repeated(const Work &w, std::span<const mat__qop_t> operands, const Array<uint64_t> &keys, uint32_t k) {
    const Item &item = w.load.items[uint32_t(keys[k])];
    const mat__qshape_t &shape = operands[item.operand].shape;
    if (shape.type >= shape_poly ||
        w.load.op_kind[item.operand] == op_intersection)  // all of an intersection's operands have a say
        return false;
    constexpr uint32_t look_back = 8;
    for (uint32_t i = 1; i <= look_back && i <= k && keys[k - i] >> 32 == keys[k] >> 32; i++) {
        const Item &other = w.load.items[uint32_t(keys[k - i])];
        if (other.stretch == item.stretch && memcmp(&operands[other.operand].shape, &shape, sizeof shape) == 0)
            return true;
    }
    return false;
}

}  // namespace

// Loads the operands shape by shape in Morton order, so that what lies close in the plane lies close in memory.
int32_t load_operands(Work &w, std::span<const mat__qop_t> operands) {
    w.sources.clear();
    w.edges.clear();
    w.loops.clear();
    w.load.runs.clear();
    w.load.op_kind.clear();
    w.load.op_rule.clear();
    w.load.overflow = false;

    w.load.items.clear();
    uint32_t stretch = 0;
    Box all = no_box;
    auto add = [&](const Item &item) {
        w.load.items.push(item);
        all.widen(item.at);
    };
    for (uint32_t operand = 0; operand < operands.size(); operand++) {
        const mat__qshape_t &shape = operands[operand].shape;
        w.load.op_kind.push(uint8_t(operands[operand].op));
        w.load.op_rule.push(shape.type == shape_poly ? FillRule::non_zero : FillRule::positive);
        if (operand > 0 && w.load.op_kind[operand] != w.load.op_kind[operand - 1]) stretch++;
        if (shape.type != shape_cont) {
            mat__qpoint_t at = shape.type == shape_poly ? shape.s.poly.p[0] : shape.s.point;
            add({operand, 0, stretch, to_point(at)});
            continue;
        }
        auto records = polygon_records(shape.s.cont);
        bool starts_polygon = true;
        for (uint32_t record = 0; record < records.size(); record++) {
            if (records[record].type == record_poly) starts_polygon = true;
            if (starts_polygon && is_edge(records[record])) {
                add({operand, record, stretch, to_point(records[record].e.seg.ps)});
                starts_polygon = false;
            }
        }
    }

    Loader loader(w);
    const Array<uint64_t> &keys =
        w.morton.sort(w.load.items.size(), all, [&](uint32_t i) { return box_around(w.load.items[i].at); });
    constexpr uint32_t ahead = 8;  // shapes on their way from memory: the caller's list has no spatial order
    for (uint32_t k = 0; k < keys.size(); k++) {
        if (k + 2 * ahead < keys.size()) __builtin_prefetch(&w.load.items[uint32_t(keys[k + 2 * ahead])]);
        if (k + ahead < keys.size()) __builtin_prefetch(&operands[w.load.items[uint32_t(keys[k + ahead])].operand]);
        const Item &item = w.load.items[uint32_t(keys[k])];
        if (!is_repeated(w, operands, keys, k)) loader.shape(operands[item.operand].shape, item.operand, item.record);
    }
    if (w.sources.size() >= max_sources) throw std::bad_alloc();
    w.index.whole_edges = w.edges.size();
    w.marks.assign(w.edges.size(), 0);
    return w.load.overflow ? out_of_range : done;
}

}  // namespace quelm
