// Distances of two shapes, as a design-rule check asks for them: near each other, mostly apart.
#include <benchmark/benchmark.h>

#include "mat/dist.h"

namespace {

mat__shape_t line(mat__point_t ps, mat__point_t pe, uint32_t r, uint32_t cap = MAT_CAP_ROUND) {
    mat__shape_t s = {};
    s.type = MAT_SHAPE_LINE;
    s.s.line = {{ps, pe}, {cap, r}};
    return s;
}

mat__shape_t arc(mat__point_t ps, mat__point_t pe, mat__point_t pc, uint32_t r) {
    mat__shape_t s = {};
    s.type = MAT_SHAPE_ARC;
    s.s.arc = {ps, pe, pc, {0, 0, 0}, {0, r}};
    return s;
}

mat__shape_t box(uint32_t type, mat__point_t at, int32_t w, int32_t h = 0) {
    mat__shape_t s = {};
    s.type = type;
    s.s.rect = {at, w, h};
    return s;
}

const mat__shape_t TRACE = line({0, 0}, {400000, 300000}, 25000);
const mat__shape_t BEND = arc({100000, 0}, {0, 100000}, {0, 0}, 25000);

const struct {
    const char *name;
    mat__shape_t other;
} OTHERS[] = {
    {"trace", line({100000, 0}, {500000, 300000}, 25000)},
    {"wider_trace", line({150000, 0}, {550000, 300000}, 40000)},
    {"crossing_trace", line({400000, 0}, {0, 300000}, 25000)},
    {"trace_with_square_caps", line({150000, 0}, {550000, 300000}, 25000, MAT_CAP_SQUARE)},
    {"round_pad", box(MAT_SHAPE_CIRCLE, {250000, 70000}, 40000)},
    {"pad", box(MAT_SHAPE_RECT, {250000, 50000}, 60000, 30000)},
    {"bend", arc({400000, 0}, {300000, 100000}, {300000, 0}, 25000)},
};

void measure(benchmark::State &state, const mat__shape_t &shape, const mat__shape_t &other, int32_t mode) {
    mat__dist_t d = {};
    for (auto _ : state) {
        mat__dist(&shape, &other, &d, mode);
        benchmark::DoNotOptimize(d);
    }
}

const bool added = [] {
    for (const auto &[name, other] : OTHERS) {
        for (const auto &[first, shape] : {std::pair{"trace_and_", &TRACE}, {"bend_and_", &BEND}}) {
            const std::string title = std::string("dist/") + first + name;
            benchmark::RegisterBenchmark(title.c_str(), measure, *shape, other, DIST_MODE_FULL);
            benchmark::RegisterBenchmark((title + "/meet").c_str(), measure, *shape, other, DIST_MODE_INT_ONLY);
        }
    }
    return true;
}();

}  // namespace
