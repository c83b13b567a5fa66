// Planes with 2,000 and 20,000 round holes: how far traces and other planes are, and where they meet.
#include <benchmark/benchmark.h>

#define MAT_MODULE "bench"
#include "kernel/int/int.h"
#include "mat/dist.h"
#include "support/planes.h"

namespace {

constexpr int32_t STEP = 508000;  // 50 mil from hole to hole
constexpr int32_t RADIUS = 150000;

// Stroked lines of a length, in all directions, anywhere on a plane of a size.
std::vector<mat__shape_t> traces(int32_t size, int32_t length) {
    std::mt19937 random(1);
    std::vector<mat__shape_t> all(1024);
    for (mat__shape_t &trace : all) {
        auto at = [&] { return static_cast<int32_t>(random() % static_cast<uint32_t>(size)); };
        const mat__point_t ps = {at(), at()};
        const double angle = at();
        trace.type = MAT_SHAPE_LINE;
        trace.s.line.seg = {ps,
                            {round_i32(ps.x + length * std::cos(angle)), round_i32(ps.y + length * std::sin(angle))}};
        trace.s.line.w = {0, 20000};
    }
    return all;
}

void measure_traces(benchmark::State &state, int32_t length, int32_t mode, bool indexed = true) {
    int32_t size = 0;
    mat_cont_holder cont = test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS, &size);
    if (indexed) test::add_index(cont);
    const mat__shape_t plane = cont_shape(cont);
    const std::vector<mat__shape_t> shapes = traces(size, length);
    size_t i = 0;
    for (auto _ : state) {
        mat__dist_t d = {{}, {}, 50000, 0, 0};
        mat__dist(&shapes[i++ % shapes.size()], &plane, &d, mode);
        benchmark::DoNotOptimize(d);
    }
}

void trace_from_plane(benchmark::State &state) {
    measure_traces(state, 600000, DIST_MODE_FULL);
}
void trace_from_plane_bounded(benchmark::State &state) {
    measure_traces(state, 600000, DIST_MODE_BOUNDED);
}
void trace_meets_plane(benchmark::State &state) {
    measure_traces(state, 600000, DIST_MODE_INT_ONLY);
}
void long_trace_from_plane(benchmark::State &state) {
    measure_traces(state, 20000000, DIST_MODE_FULL);
}
void trace_from_plain_plane(benchmark::State &state) {
    measure_traces(state, 600000, DIST_MODE_FULL, false);
}
BENCHMARK(trace_from_plane)->Arg(2000)->Arg(20000);
BENCHMARK(trace_from_plane_bounded)->Arg(2000)->Arg(20000);
BENCHMARK(trace_meets_plane)->Arg(2000)->Arg(20000);
BENCHMARK(long_trace_from_plane)->Arg(2000)->Arg(20000);
BENCHMARK(trace_from_plain_plane)->Arg(2000)->Arg(20000);

// The second plane lies beside the first, or over it with smaller holes and a smaller outline.
void measure_planes(benchmark::State &state, bool beside, bool indexed) {
    const int32_t holes = static_cast<int32_t>(state.range(0));
    int32_t size = 0;
    mat_cont_holder cont1 = test::plane(holes, STEP, RADIUS, &size), cont2 = test::plane(holes, STEP, RADIUS - 20000);
    if (indexed) test::add_index(cont1);
    if (beside) {
        mat__trans_t move = {};
        move.offset = {size + 100000, 0};
        mat__cont_trans(cont2, &move);
    } else {
        cont2.reset();
        test::append(cont2, test::box({50000, 50000, size - 50000, size - 50000}));
        const int32_t side = static_cast<int32_t>(std::sqrt(holes)) + 1;
        for (int32_t i = 0; i < holes; ++i) {
            test::append(cont2, test::round_hole({(i % side + 1) * STEP, (i / side + 1) * STEP}, RADIUS + 20000));
        }
    }
    if (indexed) test::add_index(cont2);
    const mat__shape_t plane1 = cont_shape(cont1), plane2 = cont_shape(cont2);
    for (auto _ : state) {
        mat__dist_t d;
        mat__dist(&plane1, &plane2, &d, DIST_MODE_FULL);
        benchmark::DoNotOptimize(d);
    }
}

void plane_beside_plane(benchmark::State &state) {
    measure_planes(state, true, true);
}
void plane_over_plane(benchmark::State &state) {
    measure_planes(state, false, true);
}
void plain_plane_over_plane(benchmark::State &state) {
    measure_planes(state, false, false);
}
BENCHMARK(plane_beside_plane)->Arg(2000)->Arg(20000);
BENCHMARK(plane_over_plane)->Arg(2000)->Arg(20000);
BENCHMARK(plain_plane_over_plane)->Arg(2000)->Arg(20000);

// Two contours of many edges that cross each other, and that lie beside each other.
void two_stars(benchmark::State &state, bool cross, bool measure) {
    std::mt19937 random(1);
    const int32_t n = static_cast<int32_t>(state.range(0));
    mat_cont_holder cont1, cont2;
    test::append(cont1, test::star({0, 0}, 1e7, n, true, random));
    test::append(cont2, test::star({cross ? 1000000 : 45000000, 0}, 1e7, n, true, random));
    const mat__shape_t star1 = cont_shape(cont1), star2 = cont_shape(cont2);
    mat__ip_t ip = {};
    mat__int_construct(&ip, 100);
    for (auto _ : state) {
        mat__dist_t d;
        if (measure) mat__dist(&star1, &star2, &d, DIST_MODE_FULL);
        if (!measure) mat__int(&star1, &star2, &ip, 0);
        benchmark::DoNotOptimize(ip.num);
    }
    mat__int_destruct(&ip);
}

void contours_meet(benchmark::State &state) {
    two_stars(state, true, false);
}
void contours_apart(benchmark::State &state) {
    two_stars(state, false, true);
}
BENCHMARK(contours_meet)->Arg(10)->Arg(1000)->Arg(10000);
BENCHMARK(contours_apart)->Arg(10)->Arg(1000)->Arg(10000);

void segment_crosses_plane(benchmark::State &state) {
    int32_t size = 0, inout = 0;
    const mat_cont_holder plane = test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS, &size);
    const std::vector<mat__shape_t> shapes = traces(size, 5000000);
    mat__ip_t ip = {};
    mat__int_construct(&ip, 100);
    size_t i = 0;
    for (auto _ : state) {
        mat__int_seg2cont(&shapes[i++ % shapes.size()].s.seg, plane, 0, 4, -1, &ip, &inout);
        benchmark::DoNotOptimize(ip.num);
    }
    mat__int_destruct(&ip);
}
BENCHMARK(segment_crosses_plane)->Arg(2000)->Arg(20000);

}  // namespace
