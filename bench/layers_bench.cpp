// The shapes of each layer combined, and the edges of its copper united as wide strokes, against Clipper. The chords are
// made before the clock starts. Real layers are read from the folder that MAT_BOARDS names.
#include <benchmark/benchmark.h>

#include "chords.h"
#include "support/boards.h"

namespace {

using operands_fn = mat_operands (*)(const std::string &layer);

mat_operands stroked_edges(const std::string &layer) {
    const mat_cont_holder copper = test::copper_of(layer);
    mat_operands strokes;
    each_poly(copper.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            strokes.add(stroke_of(edge, width_of_stroke(20 * test::MIL)));
    });
    return strokes;
}

void combined(benchmark::State &state, operands_fn make, const std::string &layer) {
    mat_operands operands = make(layer);
    for (auto _ : state) {
        mat_cont_holder result;
        if (operands.combine(result)) state.SkipWithError("failed");
    }
}

// Clipper runs once for each stretch of operands with the same operation.
void combined_by_clipper(benchmark::State &state, operands_fn make, const std::string &layer) {
    std::vector<std::pair<int16_t, ClipperLib::Paths>> stretches;
    for (const mat__cop_shape_t &operand : make(layer)) {
        mat_cont_holder outline;
        if (mat__cont_shape(&operand.shape, &outline)) continue;
        if (stretches.empty() || stretches.back().first != operand.op) stretches.push_back({operand.op, {}});
        for (ClipperLib::Path &path : paths_of(outline))
            stretches.back().second.push_back(std::move(path));
    }
    for (auto _ : state) {
        ClipperLib::Paths result;
        for (const auto &[op, paths] : stretches) {
            ClipperLib::Clipper clipper;
            clipper.AddPaths(result, ClipperLib::ptSubject, true);
            clipper.AddPaths(paths, ClipperLib::ptClip, true);
            clipper.Execute(op == MAT_COP_OP_DIFF ? ClipperLib::ctDifference : ClipperLib::ctUnion, result,
                            ClipperLib::pftNonZero, ClipperLib::pftNonZero);
        }
    }
}

void add_pair(const std::string &name, operands_fn make, const std::string &layer) {
    benchmark::RegisterBenchmark((name + "/" + layer).c_str(), combined, make, layer)->Unit(benchmark::kMillisecond);
    benchmark::RegisterBenchmark((name + "_clipper/" + layer).c_str(), combined_by_clipper, make, layer)
        ->Unit(benchmark::kMillisecond);
}

const bool are_layers_registered = [] {
    for (const std::string &layer : test::layers())
        add_pair("layer_shapes", test::shapes_of, layer);
    for (const std::string &layer : test::layers({"hub-top", "kit-bottom", "cpu-top", "painted-top"}))
        add_pair("layer_strokes", stroked_edges, layer);
    return true;
}();

}  // namespace
