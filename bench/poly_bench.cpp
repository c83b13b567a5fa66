// Closing, measuring, searching and smoothing polygons of 100 to 100,000 edges, every fourth one an arc.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kernel/base/records.h"
#include "mat/poly.h"
#include "vez/lowlevel.h"

static std::vector<mat__cont_rec_t> ring(int32_t n) {
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < n; ++i) {
        const double angle = -2 * MAT_PI * i / n, r = i % 2 ? 1e8 : 0.9999e8;
        const mat__point_t ps = {round_i32(r * std::cos(angle)), round_i32(r * std::sin(angle))};
        edges.push_back(i % 4 ? seg_rec(ps, {}) : curve_rec(ps, {}, {}, true));
    }
    for (int32_t i = 0; i < n; i += 4) {
        const mat__point_t &ps = edges[i].e.seg.ps, &pe = edges[(i + 1) % n].e.seg.ps;
        edges[i].e.curve.pc = {mid_i32(ps.x + pe.y, pe.x - ps.y), mid_i32(ps.y - pe.x, pe.y + ps.x)};  // a quarter turn
    }
    return edges;
}

static mat__cont_rec_t *closed(std::vector<mat__cont_rec_t> &edges) {
    const int32_t n = static_cast<int32_t>(edges.size());
    mat__cont_rec_t *poly = nullptr;
    mat__poly_create_fn(n + 2, &poly, __FILE__, __LINE__);
    mat__poly_add_edges(&poly, edges.data(), n);
    mat__poly_close(poly);
    return poly;
}

static void poly_build_and_close(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = ring(static_cast<int32_t>(state.range(0)));
    for (auto _ : state)
        mat__poly_free(closed(edges));
    state.SetComplexityN(state.range(0));
}
BENCHMARK(poly_build_and_close)->RangeMultiplier(10)->Range(100, 100000)->Complexity();

static void poly_build_edge_by_edge(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = ring(static_cast<int32_t>(state.range(0)));
    for (auto _ : state) {
        mat__cont_rec_t *poly = nullptr;
        mat__poly_create_fn(2, &poly, __FILE__, __LINE__);
        for (mat__cont_rec_t &edge : edges)
            mat__poly_add_edges(&poly, &edge, 1);
        mat__poly_close(poly);
        mat__poly_free(poly);
    }
    state.SetComplexityN(state.range(0));
}
BENCHMARK(poly_build_edge_by_edge)->RangeMultiplier(10)->Range(100, 100000)->Complexity();

static void poly_area(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = ring(static_cast<int32_t>(state.range(0)));
    mat__cont_rec_t *poly = closed(edges);
    double area = 0;
    for (auto _ : state) {
        mat__poly_calc_area(poly, &area);
        benchmark::DoNotOptimize(area);
    }
    mat__poly_free(poly);
    state.SetComplexityN(state.range(0));
}
BENCHMARK(poly_area)->RangeMultiplier(10)->Range(100, 100000)->Complexity();

// The smallest polygons are the commonest: a pad.
static void poly_round_rect(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = {seg_rec({0, 100}, {}),    curve_rec({0, 900}, {}, {100, 900}, true),
                                          seg_rec({100, 1000}, {}), curve_rec({900, 1000}, {}, {900, 900}, true),
                                          seg_rec({1000, 900}, {}), curve_rec({1000, 100}, {}, {900, 100}, true),
                                          seg_rec({900, 0}, {}),    curve_rec({100, 0}, {}, {100, 100}, true)};
    for (auto _ : state)
        mat__poly_free(closed(edges));
}
BENCHMARK(poly_round_rect);

static void poly_check_shapes(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = ring(static_cast<int32_t>(state.range(0)));
    mat__cont_rec_t *poly = closed(edges);
    mat__shape_t *shapes = nullptr;
    int32_t n = 0;
    mat__cont_edges2shapes(poly, 0, &shapes, &n);
    uint8_t legal = 0;
    for (auto _ : state)
        mat__poly_check_shapes(shapes, n, 0, &legal);
    vez__mem_free(shapes, 1, __FILE__, __LINE__);
    mat__poly_free(poly);
    state.SetComplexityN(state.range(0));
}
BENCHMARK(poly_check_shapes)->RangeMultiplier(10)->Range(100, 100000)->Complexity();

static void poly_self_intersections(benchmark::State &state) {
    std::vector<mat__cont_rec_t> edges = ring(static_cast<int32_t>(state.range(0)));
    mat__cont_rec_t *poly = closed(edges);
    int32_t n = 0;
    for (auto _ : state)
        mat__poly_si(poly, 0, nullptr, &n);
    mat__poly_free(poly);
    state.SetComplexityN(state.range(0));
}
BENCHMARK(poly_self_intersections)->RangeMultiplier(10)->Range(100, 100000)->Complexity();

// A straight side in many pieces, and an outline that waves.
static void poly_smooth(benchmark::State &state) {
    const int32_t n = static_cast<int32_t>(state.range(0));
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < n; ++i) {
        const double angle = -2 * MAT_PI * i / n, r = n * 160.0 + 20000 * std::sin(i * 0.05);
        const mat__point_t on_ring = {round_i32(r * std::cos(angle)), round_i32(r * std::sin(angle))};
        edges.push_back(
            seg_rec(state.range(1) ? on_ring : mat__point_t{i * 1000, i == n - 1 ? -1000 : i % 2 * 40}, {}));
    }
    for (auto _ : state) {
        mat__cont_rec_t *poly = closed(edges);
        mat__poly_simplify_and_smoothen(&poly, 1000, 40, 10160000, 0);
        mat__poly_free(poly);
    }
    state.SetComplexityN(n);
}
BENCHMARK(poly_smooth)->ArgsProduct({benchmark::CreateRange(100, 100000, 10), {0}})->Complexity();
BENCHMARK(poly_smooth)->ArgsProduct({benchmark::CreateRange(100, 100000, 10), {1}})->Complexity();
