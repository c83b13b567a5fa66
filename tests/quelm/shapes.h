/*
 * Operands for tests of the engine, and an oracle that shares nothing with it: the outline of each operand as plain
 * edges, what a horizontal line meets of them, and the list of operands folded between the places it meets.
 */
#ifndef TESTS_QUELM_SHAPES_H
#define TESTS_QUELM_SHAPES_H

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "quelm/quelm.h"
#include "vez/lowlevel.h"

namespace quelm_test {

constexpr double pi = 3.141592653589793;

struct Edge {
    double ax, ay, bx, by;
    int turn = 0;  // 0 segment, 1 counter-clockwise, -1 clockwise
    double cx = 0, cy = 0;
};

// One operand with the memory it points to.
struct Operand {
    mat__qop_t op{};
    std::vector<mat__qpoint_t> points;
    std::vector<mat__qcont_rec_t> records;
    std::vector<Edge> outline;
    bool any_winding = false;  // filled where the winding isn't 0, else where it is above 0
    bool skipped = false;      // has no area
    std::string text;
};

inline std::string format(const char *form, ...) __attribute__((format(printf, 1, 2)));
inline std::string format(const char *form, ...) {
    char text[400];
    va_list values;
    va_start(values, form);
    vsnprintf(text, sizeof text, form, values);
    va_end(values);
    return text;
}

inline void add_polygon(Operand &o, const std::vector<mat__qpoint_t> &p) {
    for (size_t i = 0; i < p.size(); i++) {
        const mat__qpoint_t &a = p[i], &b = p[(i + 1) % p.size()];
        if (a.x != b.x || a.y != b.y) o.outline.push_back({double(a.x), double(a.y), double(b.x), double(b.y)});
    }
}

inline Operand make(int op, uint32_t type) {
    Operand o;
    memset(static_cast<void *>(&o.op), 0, sizeof o.op);
    o.op.op = uint16_t(op);
    o.op.shape.type = type;
    return o;
}

inline Operand circle(int op, int x, int y, int r) {
    Operand o = make(op, 16);
    o.op.shape.s.circle.pc = {x, y};
    o.op.shape.s.circle.r = r;
    o.skipped = r <= 0;
    o.outline.push_back({double(x) - r, double(y), double(x) - r, double(y), -1, double(x), double(y)});
    o.text = format("circle(%d, %d, %d, %d)", op, x, y, r);
    return o;
}

inline Operand rect(int op, int x, int y, int w, int h) {
    Operand o = make(op, 64);
    o.op.shape.s.rect.pll = {x, y};
    o.op.shape.s.rect.w = w;
    o.op.shape.s.rect.h = h;
    o.skipped = w <= 0 || h <= 0;
    add_polygon(o, {{x, y}, {x, y + h}, {x + w, y + h}, {x + w, y}});
    o.text = format("rect(%d, %d, %d, %d, %d)", op, x, y, w, h);
    return o;
}

inline Operand square(int op, int x, int y, int r) {
    Operand o = make(op, 32);
    o.op.shape.s.circle.pc = {x, y};
    o.op.shape.s.circle.r = r;
    o.skipped = r <= 0;
    add_polygon(o, {{x - r, y - r}, {x - r, y + r}, {x + r, y + r}, {x + r, y - r}});
    o.text = format("square(%d, %d, %d, %d)", op, x, y, r);
    return o;
}

inline Operand line(int op, int x0, int y0, int x1, int y1, int r, bool square_cap = false) {
    Operand o = make(op, 8);
    o.op.shape.s.line.ps = {x0, y0};
    o.op.shape.s.line.pe = {x1, y1};
    o.op.shape.s.line.r = uint32_t(r);
    o.op.shape.s.line.cap = square_cap;
    o.skipped = r == 0;
    o.text = format("line(%d, %d, %d, %d, %d, %d%s)", op, x0, y0, x1, y1, r, square_cap ? ", true" : "");
    double dx = double(x1) - x0, dy = double(y1) - y0, size = std::hypot(dx, dy);
    double ux = size > 0 ? dx / size * r : r, uy = size > 0 ? dy / size * r : 0;
    double ax = x0, ay = y0, bx = x1, by = y1;
    if (square_cap) {
        if (dx == 0 || dy == 0) {  // the square about the end points, whatever the direction
            double lx = std::min(ax, bx) - r, ly = std::min(ay, by) - r, hx = std::max(ax, bx) + r,
                   hy = std::max(ay, by) + r;
            o.outline = {{lx, ly, lx, hy}, {lx, hy, hx, hy}, {hx, hy, hx, ly}, {hx, ly, lx, ly}};
            return o;
        }
        ax -= ux, ay -= uy, bx += ux, by += uy;
    }
    double px[4] = {ax - uy, bx - uy, bx + uy, ax + uy}, py[4] = {ay + ux, by + ux, by - ux, ay - ux};
    if (size > 0 || square_cap) o.outline.push_back({px[0], py[0], px[1], py[1]});
    o.outline.push_back({px[1], py[1], px[2], py[2], square_cap ? 0 : -1, bx, by});
    if (size > 0 || square_cap) o.outline.push_back({px[2], py[2], px[3], py[3]});
    o.outline.push_back({px[3], py[3], px[0], py[0], square_cap ? 0 : -1, ax, ay});
    return o;
}

// The stroke of an arc with round ends, or cut off straight: its band, and a disc for each end.
inline Operand arc(int op, int x0, int y0, int x1, int y1, int cx, int cy, bool cw, int r, bool square_cap = false) {
    Operand o = make(op, 128);
    o.op.shape.s.arc.ps = {x0, y0};
    o.op.shape.s.arc.pe = {x1, y1};
    o.op.shape.s.arc.pc = {cx, cy};
    o.op.shape.s.arc.cw = cw;
    o.op.shape.s.arc.r = uint32_t(r);
    o.op.shape.s.arc.cap = square_cap;
    o.skipped = r == 0;
    o.text = format("arc(%d, %d, %d, %d, %d, %d, %d, %s, %d%s)", op, x0, y0, x1, y1, cx, cy, cw ? "true" : "false", r,
                    square_cap ? ", true" : "");
    if (!cw) std::swap(x0, x1), std::swap(y0, y1);
    double radius = std::hypot(double(x0) - cx, double(y0) - cy);
    double a = std::atan2(double(y0) - cy, double(x0) - cx), b = std::atan2(double(y1) - cy, double(x1) - cx);
    double out = radius + r, in = std::max(radius - r, 0.0);
    if (x0 == x1 && y0 == y1) {
        o.outline.push_back({cx + out, double(cy), cx + out, double(cy), -1, double(cx), double(cy)});
        if (in > 10) o.outline.push_back({cx + in, double(cy), cx + in, double(cy), 1, double(cx), double(cy)});
        return o;
    }
    double osx = cx + out * cos(a), osy = cy + out * sin(a), otx = cx + out * cos(b), oty = cy + out * sin(b);
    double isx = cx + in * cos(a), isy = cy + in * sin(a), itx = cx + in * cos(b), ity = cy + in * sin(b);
    o.outline.push_back({osx, osy, otx, oty, -1, double(cx), double(cy)});
    o.outline.push_back({otx, oty, itx, ity});
    if (in > 0) o.outline.push_back({itx, ity, isx, isy, 1, double(cx), double(cy)});
    o.outline.push_back({isx, isy, osx, osy});
    if (!square_cap) {
        o.outline.push_back({double(x0) - r, double(y0), double(x0) - r, double(y0), -1, double(x0), double(y0)});
        o.outline.push_back({double(x1) - r, double(y1), double(x1) - r, double(y1), -1, double(x1), double(y1)});
    }
    return o;
}

inline std::string to_text(const std::vector<mat__qpoint_t> &points) {
    std::string text = "{";
    for (const mat__qpoint_t &p : points)
        text += format("%s{%d, %d}", text.size() > 1 ? ", " : "", p.x, p.y);
    return text + "}";
}

inline Operand poly(int op, const std::vector<mat__qpoint_t> &points) {
    Operand o = make(op, 256);
    o.points = points;
    o.op.shape.s.poly.num_p = int32_t(points.size());
    o.any_winding = true;
    o.skipped = points.size() < 3;
    add_polygon(o, points);
    o.text = format("poly(%d, ", op) + to_text(points) + ")";
    return o;
}

inline bool is_clockwise(const std::vector<mat__qpoint_t> &p) {
    double area = 0;
    for (size_t i = 0; i < p.size(); i++) {
        const mat__qpoint_t &a = p[i], &b = p[(i + 1) % p.size()];
        area += (double(b.x) - a.x) * (double(a.y) + b.y);
    }
    return area > 0;
}

// Those of a polygon, or of a full circle as `cont` takes it.
inline decltype(mat__qcont_rec_t::e.lim) limits_of(const std::vector<mat__qpoint_t> &p) {
    int r = p.size() == 2 ? std::abs(p[1].x) : 0;
    auto [left, right] =
        std::minmax_element(p.begin(), r ? p.begin() + 1 : p.end(), [](auto &a, auto &b) { return a.x < b.x; });
    auto [low, high] =
        std::minmax_element(p.begin(), r ? p.begin() + 1 : p.end(), [](auto &a, auto &b) { return a.y < b.y; });
    return {0, 0, left->x - r, low->y - r, right->x + r, high->y + r, 0};
}

// A contour of polygons; one of two points {x, y}, {r, 0} is a full circle, clockwise for r > 0.
inline Operand cont(int op, const std::vector<std::vector<mat__qpoint_t>> &polygons) {
    Operand o = make(op, 512);
    mat__qcont_rec_t blank;
    memset(static_cast<void *>(&blank), 0, sizeof blank);
    o.records.assign(2, blank);
    o.records[1].type = 2;
    o.text = format("cont(%d, {", op);
    for (const auto &p : polygons) {
        o.text += (o.text.back() == '{' ? "" : ", ") + to_text(p);
        mat__qcont_rec_t head = blank;
        head.type = 1;
        head.e.poly.nedge = p.size() == 2 ? 1 : int32_t(p.size());
        head.e.poly.is_island = p.size() == 2 ? p[1].x > 0 : is_clockwise(p);
        o.records.push_back(head);
        head = blank;
        head.type = 2;
        head.e.lim = limits_of(p);
        o.records.push_back(head);
        mat__qcont_rec_t edge = blank;
        if (p.size() == 2) {
            int r = p[1].x;
            edge.type = 4;
            edge.e.curve.ps = edge.e.curve.pe = {p[0].x - r, p[0].y};
            edge.e.curve.pc = p[0];
            edge.e.curve.cw = r > 0;
            o.records.push_back(edge);
            o.outline.push_back({double(p[0].x) - r, double(p[0].y), double(p[0].x) - r, double(p[0].y), r > 0 ? -1 : 1,
                                 double(p[0].x), double(p[0].y)});
            continue;
        }
        add_polygon(o, p);
        for (size_t i = 0; i < p.size(); i++) {
            edge.type = 3;
            edge.e.seg.ps = p[i];
            edge.e.seg.pe = p[(i + 1) % p.size()];
            o.records.push_back(edge);
        }
    }
    o.records[0].e.hdr.nrec = int32_t(o.records.size());
    o.text += "})";
    return o;
}

// A corner of a region and the edge that leaves it: an arc where turn isn't 0 (1 counter-clockwise, -1 clockwise).
struct Corner {
    int x, y;
    int turn = 0, cx = 0, cy = 0;
};

inline Operand region(int op, const std::vector<Corner> &corners) {
    Operand o = cont(op, std::vector<std::vector<mat__qpoint_t>>{});
    mat__qcont_rec_t rec;
    memset(static_cast<void *>(&rec), 0, sizeof rec);
    rec.type = 1;
    rec.e.poly.nedge = int32_t(corners.size());
    o.records.push_back(rec);
    o.records.push_back(o.records[1]);
    o.text = format("region(%d, {", op);
    for (size_t i = 0; i < corners.size(); i++) {
        const Corner &a = corners[i], &b = corners[(i + 1) % corners.size()];
        memset(static_cast<void *>(&rec), 0, sizeof rec);
        rec.type = a.turn ? 4 : 3;
        rec.e.curve.ps = {a.x, a.y};
        rec.e.curve.pe = {b.x, b.y};
        o.text += format(a.turn ? "%s{%d, %d, %d, %d, %d}" : "%s{%d, %d}", i ? ", " : "", a.x, a.y, a.turn, a.cx, a.cy);
        if (a.turn) {
            rec.e.curve.pc = {a.cx, a.cy};
            rec.e.curve.cw = a.turn < 0;
        }
        o.records.push_back(rec);
        o.outline.push_back({double(a.x), double(a.y), double(b.x), double(b.y), a.turn, double(a.cx), double(a.cy)});
    }
    o.records[0].e.hdr.nrec = int32_t(o.records.size());
    o.text += "})";
    return o;
}

inline std::vector<Edge> edges_of(const mat__qcont_rec_t *cont) {
    std::vector<Edge> edges;
    for (int i = 2; i < cont->e.hdr.nrec; i++) {
        const mat__qcont_rec_t &r = cont[i];
        if (r.type == 3)
            edges.push_back({double(r.e.seg.ps.x), double(r.e.seg.ps.y), double(r.e.seg.pe.x), double(r.e.seg.pe.y)});
        else if (r.type == 4)
            edges.push_back({double(r.e.curve.ps.x), double(r.e.curve.ps.y), double(r.e.curve.pe.x),
                             double(r.e.curve.pe.y), r.e.curve.cw ? -1 : 1, double(r.e.curve.pc.x),
                             double(r.e.curve.pc.y)});
    }
    return edges;
}

// A result as an operand of the next operation.
inline Operand cont(int op, const mat__qcont_rec_t *result) {
    Operand o = make(op, 512);
    o.records.assign(result, result + result->e.hdr.nrec);
    o.outline = edges_of(result);
    o.text = format("cont(%d, <a result>)", op);
    return o;
}

struct Result {
    int32_t status = -1;
    mat__qcont_rec_t *cont = nullptr;
    Result() = default;
    Result(Result &&other) : status(other.status), cont(other.cont) { other.cont = nullptr; }
    Result &operator=(Result &&other) {
        std::swap(status, other.status);
        std::swap(cont, other.cont);
        return *this;
    }
    Result(const Result &) = delete;
    ~Result() { vez__mem_free(cont, 0, __FILE__, __LINE__); }
};

inline Result combine(std::vector<Operand> &list, int prec_a = 0, int prec_b = 1) {
    std::vector<mat__qop_t> ops;
    for (Operand &o : list) {
        if (o.op.shape.type == 256) o.op.shape.s.poly.p = o.points.data();
        if (o.op.shape.type == 512) o.op.shape.s.cont = o.records.data();
        ops.push_back(o.op);
    }
    mat__qcop_setup_t setup;
    memset(&setup, 0, sizeof setup);
    setup.last_op = setup.cb_interval = INT32_MAX;
    setup.prec_a = prec_a;
    setup.prec_b = prec_b;
    setup.method = 1;
    Result r;
    r.status = quelm__mat_dcop_do(ops.data(), int32_t(ops.size()), &r.cont, &setup);
    return r;
}

// ---- Measures ----

inline double sweep_of(const Edge &e) {
    double a = std::atan2(e.ay - e.cy, e.ax - e.cx), b = std::atan2(e.by - e.cy, e.bx - e.cx);
    double sweep = (b - a) * e.turn;
    if (e.ax == e.bx && e.ay == e.by) return 2 * pi;
    return sweep <= 0 ? sweep + 2 * pi : sweep;
}

// Clockwise counts above 0.
inline double area_of(const std::vector<Edge> &edges) {
    double sum = 0;
    double ox = edges.empty() ? 0 : edges[0].ax, oy = edges.empty() ? 0 : edges[0].ay;
    for (const Edge &e : edges) {
        sum -= ((e.ax - ox) * (e.by - oy) - (e.bx - ox) * (e.ay - oy)) / 2;
        if (e.turn) {
            double r = (std::hypot(e.ax - e.cx, e.ay - e.cy) + std::hypot(e.bx - e.cx, e.by - e.cy)) / 2,
                   s = sweep_of(e);
            sum -= e.turn * r * r / 2 * (s - std::sin(s));
        }
    }
    return sum;
}

inline double area_of(const mat__qcont_rec_t *cont) {
    return area_of(edges_of(cont));
}

inline int count_polygons(const mat__qcont_rec_t *cont, int island) {
    int n = 0;
    for (int i = 2; i < cont->e.hdr.nrec; i++)
        n += cont[i].type == 1 && cont[i].e.poly.is_island == island;
    return n;
}

inline double distance(const Edge &e, double x, double y) {
    double ends = std::min(std::hypot(x - e.ax, y - e.ay), std::hypot(x - e.bx, y - e.by));
    if (!e.turn) {
        double dx = e.bx - e.ax, dy = e.by - e.ay, t = ((x - e.ax) * dx + (y - e.ay) * dy) / (dx * dx + dy * dy);
        return t > 0 && t < 1 ? std::hypot(x - e.ax - t * dx, y - e.ay - t * dy) : ends;
    }
    Edge part = e;
    part.bx = x, part.by = y;
    if (sweep_of(part) > sweep_of(e)) return ends;
    return std::min(ends, std::fabs(std::hypot(x - e.cx, y - e.cy) - std::hypot(e.ax - e.cx, e.ay - e.cy)));
}

struct Crossing {
    double x;
    int owner, up;  // up: +1 for an edge that goes up, -1 down
};

// Where the height y meets the edges. False when it passes too close to an end of an arc to tell.
inline bool cross_line(const std::vector<Edge> &edges, double y, int owner, std::vector<Crossing> &found) {
    for (const Edge &e : edges) {
        bool up = e.ay < y && e.by >= y, down = e.ay >= y && e.by < y;
        if (!e.turn) {
            if (up || down) found.push_back({e.ax + (y - e.ay) / (e.by - e.ay) * (e.bx - e.ax), owner, up ? 1 : -1});
            continue;
        }
        double r = (std::hypot(e.ax - e.cx, e.ay - e.cy) + std::hypot(e.bx - e.cx, e.by - e.cy)) / 2, h = y - e.cy;
        double wide = r * r - h * h;
        int sum = 0;
        if (wide > 0) {
            wide = std::sqrt(wide);
            for (int side : {-1, 1}) {
                Edge part = e;
                part.bx = e.cx + side * wide, part.by = y;
                if (sweep_of(part) > sweep_of(e)) continue;
                found.push_back({part.bx, owner, side * e.turn});
                sum += side * e.turn;
            }
        }
        if (sum != int(up) - int(down)) return false;
    }
    return true;
}

// ---- Laws ----

// An arc's ends are rounded, so where it touches something smoothly it may overlap it by a little.
constexpr double hair = 0.71;  // half the diagonal of a unit square

// The arc as it is read: about the place nearest to its centre that is equally far from both ends.
inline Edge centred(Edge e) {
    double dx = e.bx - e.ax, dy = e.by - e.ay, square = dx * dx + dy * dy;
    if (e.turn && square > 0) {
        double t = (((e.ax + e.bx) / 2 - e.cx) * dx + ((e.ay + e.by) / 2 - e.cy) * dy) / square;
        e.cx += t * dx, e.cy += t * dy;
    }
    return e;
}

inline bool on_arc(const Edge &e, double x, double y) {
    Edge part = e;
    part.bx = x, part.by = y;
    return !e.turn || sweep_of(part) <= sweep_of(e);
}

// How far one would have to be moved so that the two don't cross.
inline double overlap(const Edge &given_e, const Edge &given_f) {
    Edge e = centred(given_e), f = centred(given_f);
    if (!e.turn && f.turn) std::swap(e, f);
    double re = std::hypot(e.ax - e.cx, e.ay - e.cy), rf = std::hypot(f.ax - f.cx, f.ay - f.cy);
    double px[2], py[2], lens = 1e300;
    int n = 0;
    auto found = [&](double x, double y) {
        if (on_arc(e, x, y) && on_arc(f, x, y)) px[n] = x, py[n++] = y;
    };
    double dx = f.bx - f.ax, dy = f.by - f.ay, size = std::hypot(dx, dy);
    if (!e.turn) {
        double gx = e.bx - e.ax, gy = e.by - e.ay, turn = dx * gy - dy * gx;
        if (turn == 0) return 0;
        double s = ((e.ax - f.ax) * gy - (e.ay - f.ay) * gx) / turn,
               t = ((e.ax - f.ax) * dy - (e.ay - f.ay) * dx) / turn;
        if (s <= 0 || s >= 1 || t <= 0 || t >= 1) return 0;
        n = 1;
    } else if (!f.turn) {
        double t = ((e.cx - f.ax) * dx + (e.cy - f.ay) * dy) / size,
               off = ((e.cx - f.ax) * dy - (e.cy - f.ay) * dx) / size;
        double wide = (re - off) * (re + off);
        if (wide <= 0) return 0;
        wide = std::sqrt(wide);
        for (double s : {t - wide, t + wide}) {
            if (s > 0 && s < size) found(f.ax + dx / size * s, f.ay + dy / size * s);
        }
        lens = re - std::fabs(off);
    } else {
        double ux = f.cx - e.cx, uy = f.cy - e.cy, apart = std::hypot(ux, uy);
        if (apart < 1e-9) return 0;
        double along = apart / 2 + (re - rf) * (re + rf) / (2 * apart), wide = (re - along) * (re + along);
        if (wide <= 0) return 0;
        wide = std::sqrt(wide);
        ux /= apart, uy /= apart;
        for (double s : {-wide, wide})
            found(e.cx + ux * along - uy * s, e.cy + uy * along + ux * s);
        lens = std::min(re + rf - apart, apart - std::fabs(re - rf));
    }
    if (n == 0) return 0;
    double by = std::min(std::min(distance(f, e.ax, e.ay), distance(f, e.bx, e.by)),
                         std::min(distance(e, f.ax, f.ay), distance(e, f.bx, f.by)));
    return n == 2 ? std::min(by, lens) : by;
}

// Whether two segments lie on one line and have more than a point in common.
inline bool share_a_stretch(const Edge &e, const Edge &f) {
    if (e.turn || f.turn) return false;
    __int128 dx = int64_t(e.bx - e.ax), dy = int64_t(e.by - e.ay);
    auto across = [&](double x, double y) { return dx * int64_t(y - e.ay) - dy * int64_t(x - e.ax); };
    auto along = [&](double x, double y) { return dx * int64_t(x - e.ax) + dy * int64_t(y - e.ay); };
    if (across(f.ax, f.ay) != 0 || across(f.bx, f.by) != 0) return false;
    __int128 a = along(f.ax, f.ay), b = along(f.bx, f.by);
    return std::max(a, b) > 0 && std::min(a, b) < along(e.bx, e.by);
}

// A contour's own rules. `slack` is how far an edge may reach over an arc, or over what was one.
inline std::string illegal(const mat__qcont_rec_t *cont, double slack = hair) {
    if (!cont || cont->type != 0 || cont[1].type != 2) return "no header";
    if (cont->e.hdr.ndel || cont->e.hdr.is_inh || cont->e.hdr.h_ind_id != -1) return "header fields";
    int n = cont->e.hdr.nrec, i = 2;
    bool first = true;
    std::vector<int> owner;
    std::vector<Edge> all;
    int polygon = 0;
    double area_before = INFINITY;  // of the last island
    while (i < n) {
        const mat__qcont_rec_t &p = cont[i], &lim = cont[i + 1];
        if (p.type != 1 || lim.type != 2) return format("record %d is no polygon", i);
        if (!p.e.poly.is_checked || p.e.poly.next_isl != -1) return format("polygon %d: flags", i);
        if (first && !p.e.poly.is_island) return "a hole comes first";
        first = false;
        std::vector<Edge> edges;
        for (int k = i + 2; k < i + 2 + p.e.poly.nedge; k++) {
            const mat__qcont_rec_t &e = cont[k], &next = cont[k + 1 < i + 2 + p.e.poly.nedge ? k + 1 : i + 2];
            if (e.type != 3 && e.type != 4) return format("record %d is no edge", k);
            if (e.e.seg.pe.x != next.e.seg.ps.x || e.e.seg.pe.y != next.e.seg.ps.y)
                return format("record %d doesn't end where the next one starts", k);
            bool closed = e.e.seg.ps.x == e.e.seg.pe.x && e.e.seg.ps.y == e.e.seg.pe.y;
            if (closed && (e.type == 3 || p.e.poly.nedge > 1)) return format("record %d has no length", k);
            if (e.type == 4) {
                double ra =
                    std::hypot(double(e.e.curve.ps.x) - e.e.curve.pc.x, double(e.e.curve.ps.y) - e.e.curve.pc.y);
                double rb =
                    std::hypot(double(e.e.curve.pe.x) - e.e.curve.pc.x, double(e.e.curve.pe.y) - e.e.curve.pc.y);
                if (std::fabs(ra - rb) > 2.1 || ra == 0 || rb == 0)
                    return format("record %d: radii %.2f and %.2f", k, ra, rb);
            }
        }
        mat__qcont_rec_t part[2] = {cont[0], cont[1]};
        (void)part;
        for (int k = i + 2; k < i + 2 + p.e.poly.nedge; k++) {
            const mat__qcont_rec_t &r = cont[k];
            Edge e{double(r.e.seg.ps.x), double(r.e.seg.ps.y), double(r.e.seg.pe.x), double(r.e.seg.pe.y)};
            if (r.type == 4) e.turn = r.e.curve.cw ? -1 : 1, e.cx = r.e.curve.pc.x, e.cy = r.e.curve.pc.y;
            edges.push_back(e);
            owner.push_back(polygon);
            if (std::min(e.ax, e.bx) < lim.e.lim.x_min || std::max(e.ax, e.bx) > lim.e.lim.x_max ||
                std::min(e.ay, e.by) < lim.e.lim.y_min || std::max(e.ay, e.by) > lim.e.lim.y_max)
                return format("record %d lies outside the limits", k);
        }
        double area = area_of(edges);
        if ((area > 0) != (p.e.poly.is_island != 0)) return format("polygon %d runs the wrong way", i);
        if (area > area_before * (1 + 1e-9)) return format("island %d is larger than the one before it", i);
        if (area > 0) area_before = area;
        all.insert(all.end(), edges.begin(), edges.end());
        i += p.e.poly.nedge + 2;
        polygon++;
    }
    if (i != n) return "number of records";

    for (size_t a = 0; a < all.size(); a++) {
        for (size_t b = 0; b < a; b++) {
            const Edge &e = all[a], &f = all[b];
            if (share_a_stretch(e, f))
                return format("two edges run along (%.0f, %.0f)-(%.0f, %.0f)", e.ax, e.ay, e.bx, e.by);
            double by = overlap(e, f);
            if (by > (e.turn || f.turn || slack > hair ? slack : 1e-6))
                return format("%s (%.0f, %.0f)-(%.0f, %.0f) and %s (%.0f, %.0f)-(%.0f, %.0f) cross, by %.3f",
                              e.turn ? "arc" : "edge", e.ax, e.ay, e.bx, e.by, f.turn ? "arc" : "edge", f.ax, f.ay,
                              f.bx, f.by, by);
        }
    }
    return "";
}

inline bool fold(const std::vector<Operand> &list, const std::vector<int> &winding) {
    bool in = false, first = true;
    for (size_t i = 0; i < list.size(); i++) {
        if (list[i].skipped) continue;
        bool own = list[i].any_winding ? winding[i] != 0 : winding[i] > 0;
        int op = first ? 1 : list[i].op.op;
        first = false;
        in = op == 1 ? in || own : op == 2 ? in && own : in && !own;
    }
    return in;
}

// Compares a result with the folded list along some horizontal lines: between any two neighbouring crossings, at places
// more than `near` units from every outline.
inline std::string differs(const std::vector<Operand> &list, const mat__qcont_rec_t *cont, int lines,
                           double near = 5.8) {
    double y0 = 1e300, y1 = -1e300;
    for (const Operand &o : list) {
        for (const Edge &e : o.outline) {
            double r = e.turn ? std::hypot(e.ax - e.cx, e.ay - e.cy) : 0;
            y0 = std::min({y0, e.ay, e.turn ? e.cy - r : e.ay});
            y1 = std::max({y1, e.ay, e.turn ? e.cy + r : e.ay});
        }
    }
    std::vector<Edge> result = edges_of(cont);
    std::vector<Crossing> found;
    std::vector<int> winding(list.size() + 1);
    for (int k = 0; k < lines; k++) {
        double y = std::floor(y0 + (y1 - y0) * (k + 0.37) / lines) + 0.4567;
        found.clear();
        bool clear = cross_line(result, y, int(list.size()), found);
        for (size_t i = 0; i < list.size(); i++)
            clear = clear && (list[i].skipped || cross_line(list[i].outline, y, int(i), found));
        if (!clear) continue;
        std::sort(found.begin(), found.end(), [](const Crossing &a, const Crossing &b) { return a.x < b.x; });
        std::fill(winding.begin(), winding.end(), 0);
        for (size_t i = 0; i + 1 < found.size(); i++) {
            winding[size_t(found[i].owner)] += found[i].up;
            if (found[i + 1].x - found[i].x < 2 * near || fold(list, winding) == (winding.back() > 0)) continue;
            double x = (found[i].x + found[i + 1].x) / 2, clearance = 1e300;
            for (const Operand &o : list) {
                for (const Edge &e : o.outline)
                    clearance = o.skipped ? clearance : std::min(clearance, distance(e, x, y));
            }
            if (clearance > near)
                return format("(%.1f, %.1f) is %s, %.1f from any outline", x, y, winding.back() > 0 ? "in" : "out",
                              clearance);
        }
    }
    return "";
}

// ---- Reports ----

inline std::string to_text(const std::vector<Operand> &list) {
    std::string text;
    for (const Operand &o : list)
        text += "    " + o.text + ",\n";
    return text;
}

inline void draw(const std::string &path, const std::vector<Operand> &list, const mat__qcont_rec_t *cont) {
    double x0 = 1e300, y0 = 1e300, x1 = -1e300, y1 = -1e300;
    for (const Operand &o : list) {
        for (const Edge &e : o.outline) {
            double r = e.turn ? std::hypot(e.ax - e.cx, e.ay - e.cy) : 0, x = e.turn ? e.cx : e.ax,
                   y = e.turn ? e.cy : e.ay;
            x0 = std::min(x0, x - r), x1 = std::max(x1, x + r), y0 = std::min(y0, y - r), y1 = std::max(y1, y + r);
        }
    }
    FILE *out = fopen(path.c_str(), "w");
    if (!out) return;
    double scale = 1000 / std::max({x1 - x0, y1 - y0, 1.0});
    auto px = [&](double x) { return (x - x0) * scale + 20; };
    auto py = [&](double y) { return (y1 - y) * scale + 20; };
    auto path_of = [&](const std::vector<Edge> &edges) {
        double lx = 1e300, ly = 0;
        for (const Edge &e : edges) {
            if (e.ax != lx || e.ay != ly) fprintf(out, "M%.3f %.3f ", px(e.ax), py(e.ay));
            double r = std::hypot(e.ax - e.cx, e.ay - e.cy) * scale;
            if (!e.turn) {
                fprintf(out, "L%.3f %.3f ", px(e.bx), py(e.by));
            } else {
                double a = std::atan2(e.ay - e.cy, e.ax - e.cx), s = sweep_of(e);
                double mx = e.cx + r / scale * std::cos(a + e.turn * s / 2),
                       my = e.cy + r / scale * std::sin(a + e.turn * s / 2);
                fprintf(out, "A%.3f %.3f 0 %d %d %.3f %.3f ", r, r, s > 2 * pi, e.turn < 0, px(mx), py(my));
                fprintf(out, "A%.3f %.3f 0 %d %d %.3f %.3f ", r, r, s > 2 * pi, e.turn < 0, px(e.bx), py(e.by));
            }
            lx = e.bx, ly = e.by;
        }
    };
    fprintf(out,
            "<svg xmlns='http://www.w3.org/2000/svg' width='%.0f' height='%.0f'><rect width='100%%' height='100%%' "
            "fill='white'/>\n",
            (x1 - x0) * scale + 40, (y1 - y0) * scale + 40);
    if (cont) {
        fprintf(out, "<path fill='#fb8' stroke='#c40' stroke-width='4' d='");
        path_of(edges_of(cont));
        fprintf(out, "'/>\n");
    }
    static const char *colour[4] = {"black", "green", "blue", "red"};
    for (const Operand &o : list) {
        fprintf(out, "<path fill='none' stroke='%s' stroke-width='1' d='", colour[o.op.op & 3]);
        path_of(o.outline);
        fprintf(out, "'/>\n");
    }
    fprintf(out, "</svg>\n");
    fclose(out);
}

}  // namespace quelm_test

#endif
