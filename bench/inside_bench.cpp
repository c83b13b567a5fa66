// Points in a plane with 2,000 and 20,000 round holes, with and without its hole index, and in polygons of many edges.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#define MAT_MODULE "bench"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/poly.h"
#include "mat/query.h"
#include "vez/midlevel.h"

namespace {

constexpr int32_t STEP = 508000;  // 50 mil from hole to hole
constexpr int32_t RADIUS = 150000;

void add(mat_cont_holder &cont, std::vector<mat__cont_rec_t> edges) {
    mat_cont_holder poly;
    mat__poly_create_fn(static_cast<int32_t>(edges.size()) + 2, &poly, __FILE__, __LINE__);
    mat__poly_add_edges(&poly, edges.data(), static_cast<int32_t>(edges.size()));
    mat__poly_close(poly);
    mat__cont_add_phys_poly(poly, &cont);
}

int32_t plane(mat_cont_holder &cont, int32_t holes, bool indexed) {
    const int32_t side = static_cast<int32_t>(std::sqrt(holes)) + 1, size = (side + 1) * STEP;
    mat__cont_create_fn(holes * 4 + 10, &cont, __FILE__, __LINE__);
    add(cont, {seg_rec({0, 0}, {}), seg_rec({0, size}, {}), seg_rec({size, size}, {}), seg_rec({size, 0}, {})});
    for (int32_t i = 0; i < holes; ++i) {
        const mat__point_t pc = {(i % side + 1) * STEP, (i / side + 1) * STEP};
        add(cont, {curve_rec({pc.x + RADIUS, pc.y}, {}, pc, false), curve_rec({pc.x - RADIUS, pc.y}, {}, pc, false)});
    }
    if (!indexed) return size;
    int32_t id = -1;
    vez__2d_create(0, 0, nullptr, &id);
    each_poly(cont.cont, [&](const mat__cont_rec_t *poly, int32_t i) {
        const mat_cells_t cells = cells_of(poly[1].e.lim.limits);
        if (i > 2) vez__2d_update(id, cells.x1, cells.y1, cells.x2, cells.y2, i);
    });
    cont->e.hdr.h_ind_id = id;
    cont->e.hdr.flags.is_inh = 1;
    return size;
}

void ask(benchmark::State &state, const mat__cont_rec_t *cont, const mat__limits_t &box) {
    std::mt19937 random(1);
    std::vector<mat__point_t> points(4096);
    for (mat__point_t &p : points) {
        p = {box.x_min + static_cast<int32_t>(random() % static_cast<uint32_t>(box.x_max - box.x_min)),
             box.y_min + static_cast<int32_t>(random() % static_cast<uint32_t>(box.y_max - box.y_min))};
    }
    size_t i = 0;
    int32_t inside = 0;
    for (auto _ : state) {
        mat__query_point_in_cont(cont, &points[i++ % points.size()], &inside);
        benchmark::DoNotOptimize(inside);
    }
}

void point_in_indexed_plane(benchmark::State &state) {
    mat_cont_holder cont;
    const int32_t size = plane(cont, static_cast<int32_t>(state.range(0)), true);
    ask(state, cont, {0, 0, size, size});
}
BENCHMARK(point_in_indexed_plane)->Arg(2000)->Arg(20000);

void point_in_plain_plane(benchmark::State &state) {
    mat_cont_holder cont;
    const int32_t size = plane(cont, static_cast<int32_t>(state.range(0)), false);
    ask(state, cont, {0, 0, size, size});
}
BENCHMARK(point_in_plain_plane)->Arg(2000)->Arg(20000);

// A ring of edges, every other one an arc.
void point_in_polygon(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges;
    const int32_t n = static_cast<int32_t>(state.range(0));
    for (int32_t i = 0; i < n; ++i) {
        const double angle = -2 * MAT_PI * i / n;
        const mat__point_t ps = {round_i32(1e8 * std::cos(angle)), round_i32(1e8 * std::sin(angle))};
        edges.push_back(i % 2 ? seg_rec(ps, {}) : curve_rec(ps, {}, {0, 0}, true));
    }
    mat_cont_holder cont;
    mat__cont_create_fn(n + 4, &cont, __FILE__, __LINE__);
    add(cont, edges);
    ask(state, cont, {-100000000, -100000000, 100000000, 100000000});
}
BENCHMARK(point_in_polygon)->Arg(10)->Arg(1000);

}  // namespace
