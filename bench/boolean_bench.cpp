// Boolean operations on copper as boards have it, next to a library that works with chords. Both get the same shapes;
// the chords keep within 0.25 mil of the arcs and are made before the clock starts.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <polyclipping/clipper.hpp>
#include <random>
#include <vector>

#include "mat/cop.h"
#include "vez/lowlevel.h"

namespace {

constexpr double mil = 10160;
constexpr double chord_error = 0.25 * mil;

using operands_t = std::vector<mat__cop_shape_t>;

mat__cop_shape_t line(double x1, double y1, double x2, double y2, double width, int16_t op) {
    mat__cop_shape_t operand = {};
    operand.shape.type = MAT_SHAPE_LINE;
    operand.shape.s.line = {{{int32_t(x1), int32_t(y1)}, {int32_t(x2), int32_t(y2)}},
                            {MAT_CAP_ROUND, uint32_t(width / 2)}};
    operand.op = op;
    return operand;
}

mat__cop_shape_t disc(double x, double y, double r, int16_t op) {
    mat__cop_shape_t operand = {};
    operand.shape.type = MAT_SHAPE_CIRCLE;
    operand.shape.s.circle = {{int32_t(x), int32_t(y)}, int32_t(r)};
    operand.op = op;
    return operand;
}

// Round-capped traces, 4 to 12 mil wide, 10 to 200 mil long, in any direction.
operands_t traces(int64_t n) {
    std::mt19937 random(1);
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    const double side = 72.7 * mil * std::sqrt(double(n));
    operands_t operands;
    for (int64_t i = 0; i < n; ++i) {
        const double x = between(0, side), y = between(0, side);
        const double length = between(10, 200) * mil, turn = between(0, 2 * M_PI);
        operands.push_back(line(x, y, x + length * std::cos(turn), y + length * std::sin(turn), between(4, 12) * mil,
                                MAT_COP_OP_UNION));
    }
    return operands;
}

// A plane minus n antipads, with a pad and two crossed spokes in every fourth, half of the spokes turned by 45 degrees.
operands_t plane(int64_t n, double shift) {
    std::mt19937 random(2);
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    const double side = 70 * mil * std::sqrt(double(n));
    operands_t operands(1);
    operands[0].shape.type = MAT_SHAPE_RECT;
    operands[0].shape.s.rect = {{int32_t(shift), int32_t(shift)}, int32_t(side), int32_t(side)};
    operands[0].op = MAT_COP_OP_UNION;
    operands_t pads;
    for (int64_t i = 0; i < n; ++i) {
        const double x = shift + between(0, side), y = shift + between(0, side), r = between(10, 20) * mil;
        operands.push_back(disc(x, y, r, MAT_COP_OP_DIFF));
        if (i % 4) continue;
        pads.push_back(disc(x, y, r / 2, MAT_COP_OP_UNION));
        const double turn = i % 8 ? M_PI / 4 : 0, reach = r + 3 * mil;
        for (const double a : {turn, turn + M_PI / 2}) {
            const double dx = reach * std::cos(a), dy = reach * std::sin(a);
            pads.push_back(line(x - dx, y - dy, x + dx, y + dy, 7 * mil, MAT_COP_OP_UNION));
        }
    }
    operands.insert(operands.end(), pads.begin(), pads.end());
    return operands;
}

// An area painted with overlapping strokes.
operands_t strokes(int64_t n) {
    std::mt19937 random(3);
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    const double c = std::cos(0.3), s = std::sin(0.3);
    operands_t operands;
    for (int64_t i = 0; i < n; ++i) {
        const double y = double(i) * 2.1 * mil, x1 = between(0, 200) * mil, x2 = between(300, 900) * mil;
        operands.push_back(
            line(x1 * c - y * s, x1 * s + y * c, x2 * c - y * s, x2 * s + y * c, 10 * mil, MAT_COP_OP_UNION));
    }
    return operands;
}

// Crossed lines at 45 degrees, 50 mil apart.
operands_t hatch(int64_t n) {
    const double side = 25 * mil * double(n);
    operands_t operands;
    for (int64_t i = 0; i < n; ++i) {
        const double at = (double(i) + 0.5) * 25 * mil * std::sqrt(2);
        const double from = std::max(0.0, at - side), to = std::min(at, side);
        const bool down = i % 2;
        operands.push_back(line(from, down ? at - from : side - at + from, to, down ? at - to : side - at + to,
                                10 * mil, MAT_COP_OP_UNION));
    }
    return operands;
}

// Traces that meet in one pad.
operands_t star(int64_t n) {
    operands_t operands;
    for (int64_t i = 0; i < n; ++i) {
        const double turn = 2 * M_PI * double(i) / double(n);
        operands.push_back(
            line(0, 0, 200 * mil * std::cos(turn), 200 * mil * std::sin(turn), 10 * mil, MAT_COP_OP_UNION));
    }
    return operands;
}

mat__cont_rec_t *joined(operands_t &operands) {
    mat__cont_rec_t *result = nullptr;
    if (mat__cop_do(operands.data(), int32_t(operands.size()), &result, nullptr)) std::abort();
    return result;
}

// ---- The same shapes with chords ----

void add_arc(ClipperLib::Path &path, double x, double y, double r, double from, double sweep) {
    const double step = 2 * std::acos(1 - std::min(1.0, chord_error / r));
    const int n = std::max(2, int(std::ceil(std::fabs(sweep) / step)));
    for (int i = 0; i <= n; ++i) {
        const double a = from + sweep * i / n;
        path.emplace_back(std::llround(x + r * std::cos(a)), std::llround(y + r * std::sin(a)));
    }
}

ClipperLib::Path chords_of(const mat__shape_t &shape) {
    ClipperLib::Path path;
    if (shape.type == MAT_SHAPE_CIRCLE) {
        add_arc(path, shape.s.circle.pc.x, shape.s.circle.pc.y, shape.s.circle.r, 0, 2 * M_PI);
        path.pop_back();
    } else if (shape.type == MAT_SHAPE_RECT) {
        const mat__rect_t &r = shape.s.rect;
        path = {{r.pll.x, r.pll.y}, {r.pll.x + r.w, r.pll.y}, {r.pll.x + r.w, r.pll.y + r.h}, {r.pll.x, r.pll.y + r.h}};
    } else {
        const mat__line_t &l = shape.s.line;
        const double a = std::atan2(double(l.seg.pe.y) - l.seg.ps.y, double(l.seg.pe.x) - l.seg.ps.x);
        add_arc(path, l.seg.pe.x, l.seg.pe.y, l.w.r, a - M_PI / 2, M_PI);
        add_arc(path, l.seg.ps.x, l.seg.ps.y, l.w.r, a + M_PI / 2, M_PI);
    }
    return path;
}

// One run for each stretch of operands with the same operation, as that library is meant to be used.
struct stretch_t {
    ClipperLib::ClipType type;
    ClipperLib::Paths paths;
};

std::vector<stretch_t> stretches_of(const operands_t &operands) {
    std::vector<stretch_t> stretches;
    int16_t last = 0;
    for (const mat__cop_shape_t &operand : operands) {
        if (operand.op != last) {
            stretches.push_back({operand.op == MAT_COP_OP_DIFF ? ClipperLib::ctDifference : ClipperLib::ctUnion, {}});
            last = operand.op;
        }
        stretches.back().paths.push_back(chords_of(operand.shape));
    }
    return stretches;
}

ClipperLib::Paths run(const ClipperLib::Paths &subject, const ClipperLib::Paths &clip, ClipperLib::ClipType type) {
    ClipperLib::Clipper clipper;
    clipper.AddPaths(subject, ClipperLib::ptSubject, true);
    clipper.AddPaths(clip, ClipperLib::ptClip, true);
    ClipperLib::Paths result;
    clipper.Execute(type, result, ClipperLib::pftNonZero, ClipperLib::pftNonZero);
    return result;
}

ClipperLib::Paths joined(const std::vector<stretch_t> &stretches) {
    ClipperLib::Paths result;
    for (const stretch_t &stretch : stretches)
        result = run(result, stretch.paths, stretch.type);
    return result;
}

// ---- The benchmarks ----

void join(benchmark::State &state, operands_t operands) {
    for (auto _ : state)
        mat__cont_free(joined(operands));
}

void join_chords(benchmark::State &state, const operands_t &operands) {
    const auto stretches = stretches_of(operands);
    for (auto _ : state)
        benchmark::DoNotOptimize(joined(stretches));
}

void trace_union(benchmark::State &state) {
    join(state, traces(state.range(0)));
}

void trace_union_chords(benchmark::State &state) {
    join_chords(state, traces(state.range(0)));
}

template <operands_t (*make)(int64_t)>
void shapes_united(benchmark::State &state) {
    join(state, make(state.range(0)));
}

template <operands_t (*make)(int64_t)>
void shapes_united_chords(benchmark::State &state) {
    join_chords(state, make(state.range(0)));
}

void plane_with_pads(benchmark::State &state) {
    join(state, plane(state.range(0), 0));
}

void plane_with_pads_chords(benchmark::State &state) {
    join_chords(state, plane(state.range(0), 0));
}

void planes_intersected(benchmark::State &state) {
    operands_t first = plane(state.range(0), 0), second = plane(state.range(0), 35 * mil);
    operands_t pair(2);
    pair[0].shape.type = pair[1].shape.type = MAT_SHAPE_CONT;
    pair[0].shape.s.cont = joined(first);
    pair[1].shape.s.cont = joined(second);
    pair[0].op = MAT_COP_OP_UNION;
    pair[1].op = MAT_COP_OP_INTERSECT;
    for (auto _ : state)
        mat__cont_free(joined(pair));
    for (mat__cop_shape_t &operand : pair)
        mat__cont_free(operand.shape.s.cont);
}

void planes_intersected_chords(benchmark::State &state) {
    const auto first = joined(stretches_of(plane(state.range(0), 0)));
    const auto second = joined(stretches_of(plane(state.range(0), 35 * mil)));
    for (auto _ : state)
        benchmark::DoNotOptimize(run(first, second, ClipperLib::ctIntersection));
}

// A trace against a plane: little more than copying the plane.
void trace_into_plane(benchmark::State &state) {
    operands_t holes = plane(state.range(0), 0);
    operands_t pair(2);
    pair[0].shape.type = MAT_SHAPE_CONT;
    pair[0].shape.s.cont = joined(holes);
    pair[0].op = MAT_COP_OP_UNION;
    pair[1] = line(100 * mil, 100 * mil, 300 * mil, 150 * mil, 20 * mil, MAT_COP_OP_DIFF);
    for (auto _ : state)
        mat__cont_free(joined(pair));
    mat__cont_free(pair[0].shape.s.cont);
}

// A hundred traces one after the other, each against the result of the one before: the time of one.
void traces_in_turn(benchmark::State &state) {
    operands_t holes = plane(state.range(0), 0);
    const double side = holes[0].shape.s.rect.w - 300 * mil;
    mat__cont_rec_t *first = joined(holes);
    for (auto _ : state) {
        std::mt19937 random(3);
        const auto place = [&] { return std::uniform_real_distribution<>(100 * mil, side)(random); };
        mat__cont_rec_t *so_far = first;
        for (int i = 0; i < 100; ++i) {
            const double x = place(), y = place();
            operands_t pair(1, line(x, y, x + 200 * mil, y + 50 * mil, 8 * mil, MAT_COP_OP_DIFF));
            pair.insert(pair.begin(), mat__cop_shape_t{});
            pair[0].shape.type = MAT_SHAPE_CONT;
            pair[0].shape.s.cont = so_far;
            pair[0].op = MAT_COP_OP_UNION;
            mat__cont_rec_t *next = joined(pair);
            if (so_far != first) mat__cont_free(so_far);
            so_far = next;
        }
        mat__cont_free(so_far);
    }
    state.counters["each"] =
        benchmark::Counter(100, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
    mat__cont_free(first);
}

void plane_copied(benchmark::State &state) {
    operands_t holes = plane(state.range(0), 0);
    mat__cont_rec_t *cont = joined(holes);
    for (auto _ : state) {
        mat__cont_rec_t *copy = nullptr;
        mat__cont_dup_fn(cont, &copy, "bench", __LINE__);
        mat__cont_free(copy);
    }
    mat__cont_free(cont);
}

}  // namespace

#define SIZES ->RangeMultiplier(10)->Range(1000, 100000)->Unit(benchmark::kMillisecond)
BENCHMARK(trace_union) SIZES;
BENCHMARK(trace_union_chords) SIZES;
BENCHMARK(plane_with_pads) SIZES;
BENCHMARK(plane_with_pads_chords) SIZES;
BENCHMARK(planes_intersected) SIZES;
BENCHMARK(planes_intersected_chords) SIZES;
BENCHMARK(shapes_united<strokes>) SIZES;
BENCHMARK(shapes_united_chords<strokes>) SIZES;
BENCHMARK(shapes_united<hatch>)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(shapes_united_chords<hatch>)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(shapes_united<star>)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);
BENCHMARK(shapes_united_chords<star>)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);
BENCHMARK(trace_into_plane)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);
BENCHMARK(traces_in_turn)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);
BENCHMARK(plane_copied)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);
