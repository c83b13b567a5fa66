// Fills and clipping on plates with 400 and 1600 round holes: the time should grow about four times. So should that of
// boards whose rounded corners are divided into 2000 and 8000 chords.
// Hatch lines are clipped by real copper.
#include <benchmark/benchmark.h>

#include <polyclipping/clipper.hpp>

#define MAT_MODULE "bench"
#include "kernel/base/arc.h"
#include "mat/mat.h"
#include "support/boards.h"
#include "support/planes.h"
#include "support/shapes.h"

namespace {

using test::MIL;

constexpr int32_t STEP = 70 * MIL, RADIUS = 15 * MIL;

mat_cont_holder plate_for(const benchmark::State &state) {
    return test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS);
}

void measure_fill(benchmark::State &state, const mat__cont_rec_t *region, mat__fill_method_t method) {
    mat__fill_setup_t setup;
    mat__fill_default_setup(&setup, 0);
    setup.method = method;
    mat__fill_lines_t lines;
    mat__fill_construct(&lines, 1000);
    for (auto _ : state) {
        if (mat__fill_contour(region, &lines, &setup)) state.SkipWithError("the fill failed");
    }
    state.counters["strokes"] = lines.num + lines.num_arcs;
    mat__fill_destruct(&lines);
}

void fill_plate(benchmark::State &state, mat__fill_method_t method) {
    measure_fill(state, plate_for(state), method);
}
BENCHMARK_CAPTURE(fill_plate, default, MAT_FILL_METHOD_QUELM)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(fill_plate, own, MAT_FILL_METHOD_OWN)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);

void fill_board(benchmark::State &state, mat__fill_method_t method) {
    const int32_t side = 100 * test::MM, radius = test::MM;
    mat_cont_holder board;
    test::append(board, test::rounded_box({0, 0}, side, side, radius, static_cast<int32_t>(state.range(0)), 0, true));
    measure_fill(state, board, method);
}
BENCHMARK_CAPTURE(fill_board, default, MAT_FILL_METHOD_QUELM)->Arg(2000)->Arg(8000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(fill_board, own, MAT_FILL_METHOD_OWN)->Arg(2000)->Arg(8000)->Unit(benchmark::kMillisecond);

void decompose_plate(benchmark::State &state) {
    const mat_cont_holder plate = plate_for(state);
    for (auto _ : state) {
        mat__fill_poly_list_t pieces = {};
        if (mat__fill_decompose(plate, 0, 0, &pieces)) state.SkipWithError("the decomposition failed");
        state.counters["pieces"] = pieces.num;
        mat__fill_free_poly_list(&pieces, 1);
    }
}
BENCHMARK(decompose_plate)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);

void measure_clip(benchmark::State &state, const std::vector<mat__shape_t> &shapes, const mat__cont_rec_t *plate,
                  int32_t mode) {
    const mat__shape_t clipper = cont_shape(plate);
    for (auto _ : state) {
        mat__clip_rec_t *records = nullptr;
        int32_t count = 0;
        if (mat__clip(shapes.data(), static_cast<int32_t>(shapes.size()), &clipper, 0, mode, &records, &count))
            state.SkipWithError("clipping failed");
        state.counters["pieces"] = count;
        mat__clip_free(count, records);
        FREE_ARRAY(records);
    }
}

// A pad over the rim of each hole.
void clip_pads(benchmark::State &state) {
    const mat_cont_holder plate = plate_for(state);
    std::vector<mat__shape_t> pads;
    each_poly(plate.cont,
              [&](const mat__cont_rec_t *poly, int32_t) { pads.push_back(test::circle(poly[2].e.seg.ps, RADIUS)); });
    measure_clip(state, pads, plate, MAT_CLIP_REL_INSIDE + MAT_CLIP_MODE_CUT_PADS);
}
BENCHMARK(clip_pads)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);

void fill_with_dots(benchmark::State &state) {
    const mat_cont_holder plate = plate_for(state);
    mat__shape_t dot = test::circle({0, 0}, 3 * MIL);
    const mat__pat_t pattern = {&dot, 1, 10 * MIL, 10 * MIL};
    const mat__pat_const_t constants = {1000, 1000, 0, 0, 0, 0, {0, 0}};
    for (auto _ : state) {
        mat__shape_t *dots = nullptr, *border = nullptr;
        int32_t count = 0, border_count = 0;
        if (mat__pat(plate, &pattern, &constants, &dots, &count, &border, &border_count, nullptr))
            state.SkipWithError("the fill failed");
        state.counters["dots"] = count;
        FREE_ARRAY(dots);
    }
}
BENCHMARK(fill_with_dots)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);

// Segments at 30 degrees, 10 mils apart, across a box.
std::vector<mat__shape_t> hatch_over(const mat__limits_t &box) {
    const int32_t rise = round_i32(static_cast<double>(width_of(box)) * std::tan(MAT_PI / 6));
    std::vector<mat__shape_t> segs;
    for (int32_t y = box.y_min - rise; y < box.y_max; y += round_i32(10 * MIL / std::cos(MAT_PI / 6)))
        segs.push_back(test::seg({box.x_min, y}, {box.x_max, y + rise}));
    return segs;
}

void clip_hatch(benchmark::State &state, const char *layer) {
    if (test::real_layers({layer}).empty()) return state.SkipWithError("MAT_BOARDS is not set");
    const mat_cont_holder copper = test::copper_of(layer);
    measure_clip(state, hatch_over(box_of(copper)), copper, MAT_CLIP_REL_INSIDE);
}
BENCHMARK_CAPTURE(clip_hatch, cpu_top, "cpu-top")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(clip_hatch, cpu_ground, "cpu-ground")->Unit(benchmark::kMillisecond);

// The same by a library that works with chords. They keep within 0.25 mil of their arcs.
void clip_hatch_by_chords(benchmark::State &state, const char *layer) {
    if (test::real_layers({layer}).empty()) return state.SkipWithError("MAT_BOARDS is not set");
    const mat_cont_holder copper = test::copper_of(layer);
    ClipperLib::Paths polys, segs;
    each_poly(copper.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        polys.emplace_back();
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            polys.back().emplace_back(edge.e.seg.ps.x, edge.e.seg.ps.y);
            if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
            const mat__dcurve_t arc = to_dcurve(edge.e.curve);
            const double step = 2 * std::acos(std::max(0.0, 1 - MIL / 4.0 / radius_of(arc)));
            const double chords = std::ceil(sweep_of(arc) / step);
            for (int32_t i = 1; i < chords; ++i) {
                const mat__point_t p = round_point(point_after(arc, sweep_of(arc) * i / chords));
                polys.back().emplace_back(p.x, p.y);
            }
        }
    });
    for (const mat__shape_t &one : hatch_over(box_of(copper)))
        segs.push_back({{one.s.seg.ps.x, one.s.seg.ps.y}, {one.s.seg.pe.x, one.s.seg.pe.y}});
    for (auto _ : state) {
        ClipperLib::Clipper clipper;
        ClipperLib::PolyTree pieces;
        clipper.AddPaths(segs, ClipperLib::ptSubject, false);
        clipper.AddPaths(polys, ClipperLib::ptClip, true);
        clipper.Execute(ClipperLib::ctIntersection, pieces);
        state.counters["pieces"] = pieces.Total();
    }
}
BENCHMARK_CAPTURE(clip_hatch_by_chords, cpu_top, "cpu-top")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(clip_hatch_by_chords, cpu_ground, "cpu-ground")->Unit(benchmark::kMillisecond);

}  // namespace
