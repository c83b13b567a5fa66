// Numbers, shapes and contours for extreme_calls.cpp.
//
// A call whose arguments are all extreme ends at its first check. So every value is a field with a sound and an extreme
// form, the fields of a call are counted as they are drawn, and a case makes only one or two of them extreme.
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "mat/mat.h"
#include "vez/lowlevel.h"

namespace extreme {

// The square in which sound geometry lies. Sound lengths are fractions of its size.
struct frame_t {
    double x, y, half;
};

constexpr frame_t SOUND_FRAME = {300000, -200000, 2000000};

// What is being drawn.
struct draw_state_t {
    std::minstd_rand rng;
    frame_t frame = SOUND_FRAME;
    int32_t count = 0;        // The number of entries of every array of the call.
    int32_t fields = 0;       // The number of fields drawn so far.
    int32_t chosen[2] = {};   // The numbers of the extreme fields, from 1.
    uint32_t one_in = 0;      // Not 0: besides, one field in so many is extreme.
    bool is_counting = true;  // It is false inside a shape or a contour, which counts as one field.
    bool is_frugal = false;   // No tiny step and no huge shape is drawn, since the work grows with their ratio.
};

inline draw_state_t state;

inline int32_t below(int32_t n) {
    return static_cast<int32_t>(state.rng() % static_cast<uint32_t>(n));
}

template <class T>
T one_of(std::initializer_list<T> values) {
    return values.begin()[state.rng() % values.size()];
}

// Begins a field, and tells whether it is to be extreme.
inline bool is_extreme() {
    if (state.is_counting && std::ranges::count(state.chosen, ++state.fields)) return true;
    return state.one_in && state.rng() % state.one_in == 0;
}

// ---- Numbers ----

inline int32_t saturated(double v) {
    return static_cast<int32_t>(std::clamp<double>(v, INT32_MIN, INT32_MAX));
}

inline int32_t field(int32_t sound) {
    if (!is_extreme()) return sound;
    if (!state.is_frugal && below(5) == 0) return one_of({1, 2, 3, 100});
    if (state.is_frugal && !state.is_counting) return one_of({0, 1, -1, 10160, -1000000});
    return one_of({0, 0, -1, 10160, -10160, 1000000, -1000000, 100000000, (1 << 30) - 1, 1 << 30, -(1 << 30), INT32_MAX,
                   INT32_MAX, -INT32_MAX, INT32_MIN});
}

inline double field(double sound) {
    if (!is_extreme()) return sound;
    return one_of({0.0, 1.0, -1.0, 1e-9, -1e-9, 1e-300, 1e-3, 360.0, 10160.0, -1e6, 2147483647.0, -2147483648.0, 1e18,
                   -1e18, 1e300});
}

inline int32_t choice(std::initializer_list<int32_t> sound) {
    return field(one_of(sound));
}

inline uint8_t flag() {
    return static_cast<uint8_t>(below(2));
}

// A length of which so many make half the frame.
inline int32_t length(int32_t parts) {
    return field(saturated(std::ceil(state.frame.half / parts)));
}

inline int32_t small_length() {
    return length(one_of({20, 50, 200, 800}));
}

// ---- Points and shapes ----

inline frame_t extreme_frame() {
    const double edge = INT32_MAX - SOUND_FRAME.half;
    if (!state.is_frugal && below(8) < 3) return {0, 0, one_of<double>({1e8, (1 << 30) - 1, INT32_MAX})};
    return one_of<frame_t>({{0, 0, 4},
                            {-70, 900, 400},
                            {edge, edge, SOUND_FRAME.half},
                            {-edge - 1, -edge - 1, SOUND_FRAME.half},
                            {edge, -edge, SOUND_FRAME.half}});
}

// Draws something of many fields as one. Its extreme form has a frame of its own, or some extreme fields.
template <class Draw>
void as_one_field(Draw &&draw) {
    if (!state.is_counting) return draw();
    const bool extreme = is_extreme();
    const draw_state_t outer = state;
    state.is_counting = false;
    state.one_in = extreme && flag() ? one_of({2u, 8u}) : 0;
    if (extreme && !state.one_in) state.frame = extreme_frame();
    draw();
    state.frame = outer.frame;
    state.one_in = outer.one_in;
    state.is_counting = true;
}

// The point of the frame at u and v, which run from -1 to 1.
inline mat__point_t point_at(double u, double v) {
    const frame_t &f = state.frame;
    return {field(saturated(f.x + u * f.half)), field(saturated(f.y + v * f.half))};
}

// Half of the places lie on a coarse grid, so that things touch and coincide.
inline double place() {
    return flag() ? (below(5) - 2) / 4.0 : (below(1001) - 500) / 1000.0;
}

// Records without an overload are results, and stay zero.
template <class T>
void draw(T &) {}

inline void draw(mat__point_t &p) {
    const double u = place();
    p = point_at(u, place());
}

inline void draw(mat__width_t &w) {
    w.cap = below(4) == 0;
    w.r = static_cast<uint32_t>(small_length()) & INT32_MAX;
}

inline void draw(mat__seg_t &s) {
    draw(s.ps);
    draw(s.pe);
    if (is_extreme()) s.pe = s.ps;
}

inline void draw(mat__curve_t &c) {
    const double u = place(), v = place(), r = one_of({0.1, 0.25, 0.5});
    const double from = below(12) * M_PI / 6, to = below(12) * M_PI / 6;
    c.ps = point_at(u + r * std::cos(from), v + r * std::sin(from));
    c.pe = point_at(u + r * std::cos(to), v + r * std::sin(to));
    c.pc = point_at(u, v);
    c.flags.cw = flag();
    if (is_extreme()) c.pe = one_of({c.ps, c.pc});
    if (is_extreme()) c.ps = c.pc;
}

inline void draw(mat__line_t &line) {
    draw(line.seg);
    draw(line.w);
}

inline void draw(mat__arc_t &arc) {
    mat__curve_t c = {};
    draw(c);
    arc = {c.ps, c.pe, c.pc, c.flags, {}};
    draw(arc.w);
}

inline void draw(mat__circle_t &circle) {
    draw(circle.pc);
    circle.r = length(one_of({2, 4, 20}));
}

inline void draw(mat__square_t &square) {
    draw(square.pc);
    square.r = length(one_of({2, 4, 20}));
}

inline void draw(mat__rect_t &rect) {
    draw(rect.pll);
    rect.w = length(one_of({2, 4, 20}));
    rect.h = length(one_of({2, 4, 20}));
}

inline void draw(mat__limits_t &box) {
    const mat__point_t low = point_at(place() - 0.5, -0.5), high = point_at(0.5, place() + 0.5);
    box = {low.x, low.y, high.x, high.y};
}

// ---- Chains of edges, polygons and contours ----

// An array as the library makes them, so that it may be freed or grown there.
template <class T>
T *new_array(int32_t count) {
    return static_cast<T *>(vez__mem_calloc(static_cast<size_t>(std::max(count, 0)), sizeof(T), 1, __FILE__, __LINE__));
}

inline void free_array(const void *array) {
    vez__mem_free(const_cast<void *>(array), 1, __FILE__, __LINE__);
}

// A closed clockwise chain of n edges about the place u, v. Its vertices lie on two circles, and arcs on the outer one.
inline std::vector<mat__cont_rec_t> ring(int32_t n, double u, double v, double radius) {
    std::vector<mat__cont_rec_t> edges(static_cast<size_t>(std::max(n, 0)));
    const double start = one_of({0.0, M_PI / 4, 0.3});
    bool was_outer = false;
    for (int32_t i = 0; i < n; ++i) {
        const bool is_outer = n < 5 || below(3);
        const double r = is_outer ? radius : radius * 0.6, angle = start - 2 * M_PI * i / n;
        edges[i].flags.type = MAT_CONT_TYPE_SEG;
        edges[i].e.seg.ps = edges[(i + n - 1) % n].e.seg.pe =
            point_at(u + r * std::cos(angle), v + r * std::sin(angle));
        if (n < 3 || (was_outer && is_outer && below(3) == 0)) {
            mat__cont_rec_t &arc = edges[n < 3 ? i : i - 1];
            arc.flags.type = MAT_CONT_TYPE_CURVE;
            arc.e.curve.pc = point_at(u, v);
            arc.e.curve.flags.cw = 1;
        }
        was_outer = is_outer;
    }
    return edges;
}

// A closed polygon of such a chain, or null when the library refuses it.
inline mat__cont_rec_t *ring_polygon(double u, double v, double radius) {
    std::vector<mat__cont_rec_t> edges = ring(one_of({1, 2, 3, 4, 4, 6, 9, 14}), u, v, radius);
    mat__cont_rec_t *poly = nullptr;
    mat__poly_create_fn(16, &poly, __FILE__, __LINE__);
    if (mat__poly_add_edges(&poly, edges.data(), static_cast<int32_t>(edges.size())) == 0 && mat__poly_close(poly) == 0)
        return poly;
    mat__poly_free(poly);
    return nullptr;
}

// A shape of a type from MAT_SHAPE_POINT to MAT_SHAPE_ARC.
inline mat__shape_t plain_shape(uint32_t type) {
    mat__shape_t shape = {type, {}};
    as_one_field([&] {
        if (type == MAT_SHAPE_POINT) draw(shape.s.point);
        if (type == MAT_SHAPE_SEG) draw(shape.s.seg);
        if (type == MAT_SHAPE_CURVE) draw(shape.s.curve);
        if (type == MAT_SHAPE_LINE) draw(shape.s.line);
        if (type == MAT_SHAPE_CIRCLE) draw(shape.s.circle);
        if (type == MAT_SHAPE_SQUARE) draw(shape.s.square);
        if (type == MAT_SHAPE_RECT) draw(shape.s.rect);
        if (type == MAT_SHAPE_ARC) draw(shape.s.arc);
    });
    return shape;
}

inline mat__shape_t area_shape() {
    return plain_shape(one_of({MAT_SHAPE_LINE, MAT_SHAPE_CIRCLE, MAT_SHAPE_SQUARE, MAT_SHAPE_RECT, MAT_SHAPE_ARC}));
}

// A bare polygon: a ring or the outline of a shape.
inline mat__cont_rec_t *polygon() {
    mat__cont_rec_t *poly = nullptr;
    as_one_field([&] {
        while (!poly) {
            const mat__shape_t shape = area_shape();
            const double u = place();
            if (flag())
                poly = ring_polygon(u, place(), one_of({0.1, 0.5}));
            else if (mat__cont_shape(&shape, &poly) != 0)
                poly = nullptr;
        }
    });
    return poly;
}

// Appends a polygon, which may be null, and frees it.
inline void add_polygon(mat__cont_rec_t *&cont, mat__cont_rec_t *poly, bool as_hole) {
    if (poly && as_hole) mat__poly_change_dir(poly);
    if (poly) mat__cont_add_phys_cont(poly, &cont);
    mat__cont_free(poly);
}

// An island with up to 12 holes, which get an index, and perhaps a second island. The extreme forms include the empty
// contour and polygons that cross each other.
inline mat__cont_rec_t *contour() {
    mat__cont_rec_t *cont = nullptr;
    mat__cont_create_fn(2, &cont, __FILE__, __LINE__);
    as_one_field([&] {
        if (is_extreme()) return;
        add_polygon(cont, ring_polygon(0, 0, 1), false);
        for (int32_t i = one_of({0, 1, 3, 12}) - 1; i >= 0; --i)
            add_polygon(cont, ring_polygon((i % 4 - 1.5) / 7, (i / 4 - 1) / 7.0, 0.05), true);
        if (below(3) == 0) add_polygon(cont, ring_polygon(0.88, 0.88, 0.12), false);
        if (is_extreme()) add_polygon(cont, polygon(), flag());
        if (below(4)) mat__cont_make_inh(&cont);
    });
    return cont;
}

inline void draw(mat__cont_rec_t *&cont) {
    cont = below(3) ? contour() : polygon();
}

// A closed list of points in a new array.
inline void draw(mat__simple_t &list) {
    as_one_field([&] {
        const auto edges = ring(is_extreme() ? below(3) : one_of({3, 4, 6, 12}), 0, 0, 1);
        list.num_p = edges.empty() ? 0 : static_cast<int32_t>(edges.size()) + 1;
        list.p = new_array<mat__point_t>(list.num_p);
        for (int32_t i = 0; i < list.num_p; ++i)
            list.p[i] = edges[i % edges.size()].e.seg.ps;
    });
}

inline void draw(mat__points_t &poly) {
    mat__simple_t list = {};
    draw(list);
    poly = {list.p, list.num_p, list.num_p, {}};
    if (poly.num_p > 4 && flag())
        poly.p[2] = {one_of({MAT_POLY_MARK_CENTRE, MAT_POLY_MARK_CW_ANGLE}), choice({0, 1, 900000000})};
}

inline void draw(mat__shape_t &shape) {
    shape = plain_shape(1u << below(8));
    const int32_t kind = below(16);
    if (kind > 4) return;
    shape.type = kind ? MAT_SHAPE_CONT : MAT_SHAPE_POLY;
    kind ? draw(shape.s.cont) : draw(shape.s.poly);
}

// A shape that has an area, unless it is extreme.
inline void draw_area(mat__shape_t &shape) {
    if (is_extreme()) return draw(shape);
    shape = area_shape();
    if (below(3)) return;
    shape.type = MAT_SHAPE_CONT;
    draw(shape.s.cont);
}

// A ring as shapes, with or without a width.
inline void draw_chain(mat__shape_t *shapes, int32_t n) {
    as_one_field([&] {
        mat__width_t w = {};
        draw(w);
        const bool has_width = flag();
        const auto edges = ring(n, 0, 0, 0.9);
        for (int32_t i = 0; i < n; ++i)
            mat__cont_edge2shape(&edges[i], &shapes[i], has_width ? &w : nullptr);
    });
    if (n > 2 && flag()) shapes[1].s.seg.pe = point_at(place(), 0);  // a gap
}

}  // namespace extreme
