// Contours in numbers: stars with straight and curved edges, rectangles whose round corners are divided into chords,
// planes with a grid of holes and an index of them.
#pragma once

#include <random>
#include <vector>

#ifndef MAT_MODULE
#define MAT_MODULE "tests"
#endif
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/poly.h"
#include "vez/midlevel.h"

namespace test {

using edges_t = std::vector<mat__cont_rec_t>;

inline void append(mat_cont_holder &cont, edges_t edges) {
    const int32_t n = static_cast<int32_t>(edges.size());
    mat_cont_holder poly;
    if (!cont) mat__cont_create_fn(n + 4, &cont, __FILE__, __LINE__);
    mat__poly_create_fn(n + 2, &poly, __FILE__, __LINE__);
    mat__poly_add_edges(&poly, edges.data(), n);
    mat__poly_close(poly);
    mat__cont_add_phys_poly(poly, &cont);
}

// Points all around pc, at distances from r to 2 r, closer to r where there are many. Some edges are arcs, mostly flat
// ones. Clockwise for an island.
inline edges_t star(mat__point_t pc, double r, int32_t n, bool island, std::mt19937 &random) {
    auto part = [&] { return static_cast<double>(random() % 1000) / 1000; };
    std::vector<mat__point_t> points;
    for (int32_t i = 0; i < n; ++i) {
        const double angle = (island ? -2 : 2) * MAT_PI * i / n, d = r * (1 + part() * std::min(1.0, 8.0 / n));
        points.push_back({round_i32(pc.x + d * std::cos(angle)), round_i32(pc.y + d * std::sin(angle))});
    }
    edges_t edges;
    for (int32_t i = 0; i < n; ++i) {
        const mat__point_t ps = points[static_cast<size_t>(i)], pe = points[static_cast<size_t>((i + 1) % n)];
        if (random() % 2) {
            edges.push_back(seg_rec(ps, {}));
            continue;
        }
        // The centre lies on the chord's perpendicular, 2 to 20 chords away: the arc stands out by little.
        const double k = (random() % 2 ? 1 : -1) * (2 + 18 * part() * part());
        const mat__point_t c = {round_i32((ps.x + pe.x) / 2.0 - k * (pe.y - ps.y)),
                                round_i32((ps.y + pe.y) / 2.0 + k * (pe.x - ps.x))};
        edges.push_back(curve_rec(ps, {}, c, k < 0));
    }
    return edges;
}

inline edges_t box(const mat__limits_t &b) {
    return {seg_rec({b.x_min, b.y_min}, {}), seg_rec({b.x_min, b.y_max}, {}), seg_rec({b.x_max, b.y_max}, {}),
            seg_rec({b.x_max, b.y_min}, {})};
}

// A rectangle with rounded corners of `chords` chords altogether, turned about its centre pc by an angle in radians.
// With w and h of 2 r it is a disc, with one of them a slot.
inline edges_t rounded_box(mat__point_t pc, double w, double h, double r, int32_t chords, double turned, bool island) {
    edges_t edges;
    for (int32_t i = 0; i < chords; ++i) {
        const double angle = (island ? -2 : 2) * MAT_PI * (i + 0.5) / chords, c = std::cos(angle), s = std::sin(angle);
        const double x = r * c + std::copysign(w / 2 - r, c), y = r * s + std::copysign(h / 2 - r, s);
        edges.push_back(seg_rec({round_i32(pc.x + x * std::cos(turned) - y * std::sin(turned)),
                                 round_i32(pc.y + x * std::sin(turned) + y * std::cos(turned))},
                                {}));
    }
    return edges;
}

inline edges_t round_hole(mat__point_t pc, int32_t r) {
    return {curve_rec({pc.x + r, pc.y}, {}, pc, false), curve_rec({pc.x - r, pc.y}, {}, pc, false)};
}

// Gives a contour whose first island comes first an index of the holes behind it.
inline void add_index(mat_cont_holder &cont) {
    int32_t id = -1, behind = cont->e.hdr.nrec;
    vez__2d_create(0, 0, nullptr, &id);
    each_poly(cont.cont, [&](mat__cont_rec_t *poly, int32_t i) {
        const mat_cells_t cells = cells_of(poly[1].e.lim.limits);
        if (poly->e.poly.flags.is_island && i > 2) behind = std::min(behind, i);
        if (i > 2 && i < behind) vez__2d_update(id, cells.x1, cells.y1, cells.x2, cells.y2, i);
    });
    mat__cont_rec_t *last = nullptr;
    each_poly(cont.cont, [&](mat__cont_rec_t *poly, int32_t i) {
        if (!poly->e.poly.flags.is_island) return;
        if (last) last->e.poly.next_isl = i;
        poly->e.poly.next_isl = -1;
        last = poly;
    });
    cont->e.hdr.h_ind_id = id;
    cont->e.hdr.flags.is_inh = 1;
}

// A square from 0,0 to size,size with round holes, `step` from one to the next.
inline mat_cont_holder plane(int32_t holes, int32_t step, int32_t radius, int32_t *size = nullptr) {
    const int32_t side = static_cast<int32_t>(std::sqrt(holes)) + 1, width = (side + 1) * step;
    mat_cont_holder cont;
    mat__cont_create_fn(holes * 4 + 10, &cont, __FILE__, __LINE__);
    append(cont, box({0, 0, width, width}));
    for (int32_t i = 0; i < holes; ++i) {
        append(cont, round_hole({(i % side + 1) * step, (i / side + 1) * step}, radius));
    }
    if (size) *size = width;
    return mat_cont_holder(cont.release());
}

}  // namespace test
