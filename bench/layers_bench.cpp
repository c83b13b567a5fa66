// The shapes of each layer combined, and the edges of its copper united as wide strokes, against Clipper. The chords
// are made before the clock starts. Also a pad's distance to the layer's largest island, beside a point test. Real
// layers are read from the folder that MAT_BOARDS names.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <fstream>
#include <random>

#include "chords.h"
#include "mat/dist.h"
#include "mat/query.h"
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

mat_operands almost_equal_discs(const std::string &) {
    std::mt19937 random(2);
    const auto few_units = [&] { return static_cast<int32_t>(random() % 10); };
    mat_operands discs;
    for (int32_t i = 0; i < 1000; ++i)
        discs.add(shape_of(mat__circle_t{{few_units(), few_units()}, 10 * test::MIL + few_units()}));
    return discs;
}

// Reports the peak resident memory of the whole process during its lifetime, as Linux counts it.
class peak_memory_counter {
public:
    explicit peak_memory_counter(benchmark::State &state) : state_(state) {
        malloc_trim(0);
        std::ofstream("/proc/self/clear_refs") << "5";  // This resets the peak.
    }
    ~peak_memory_counter() {
        std::ifstream status("/proc/self/status");
        double kilobytes = 0;
        for (std::string word; status >> word;) {
            if (word == "VmHWM:") status >> kilobytes;
        }
        state_.counters["peak_MB"] = kilobytes / 1024;
    }

private:
    benchmark::State &state_;
};

void combined(benchmark::State &state, operands_fn make, const std::string &layer) {
    mat_operands operands = make(layer);
    const peak_memory_counter counter(state);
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
    const peak_memory_counter counter(state);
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

// Asks about random places in the box of the island that has the most records.
template <class Ask>
void ask_largest_island(benchmark::State &state, const std::string &layer, Ask ask) {
    mat_cont_holder copper = test::copper_of(layer), largest;
    mat__cont_make_inh(&copper.cont);
    uint32_t islands = 0;
    mat__cont_get_nislands(copper, &islands);
    for (uint32_t i = 0; i < islands; ++i) {
        mat_cont_holder island;
        if (mat__cont_get_island(copper, static_cast<int32_t>(i), &island)) continue;
        if (!largest.cont || island->e.hdr.nrec > largest->e.hdr.nrec) largest = std::move(island);
    }
    const mat__limits_t box = largest.cont[1].e.lim.limits;
    std::mt19937 random(1);
    const auto between = [&](int32_t low, int32_t high) {
        return low + static_cast<int32_t>(random() % static_cast<uint32_t>(high - low));
    };
    for (auto _ : state) {
        if (ask(largest.cont, {between(box.x_min, box.x_max), between(box.y_min, box.y_max)}))
            state.SkipWithError("failed");
    }
}

void pad_distance(benchmark::State &state, const std::string &layer) {
    ask_largest_island(state, layer, [](mat__cont_rec_t *island, mat__point_t at) {
        const mat__shape_t pad = test::circle(at, 30 * test::MIL), plane = cont_shape(island);
        mat__dist_t dist = {};
        return mat__dist(&pad, &plane, &dist, DIST_MODE_FULL);
    });
}

void point_test(benchmark::State &state, const std::string &layer) {
    ask_largest_island(state, layer, [](mat__cont_rec_t *island, mat__point_t at) {
        int32_t is_inside;
        return mat__query_point_in_cont(island, &at, &is_inside);
    });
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
    add_pair("discs", almost_equal_discs, "1000");
    for (const std::string &layer : test::layers({"kit-bottom"})) {
        benchmark::RegisterBenchmark(("island_pad_distance/" + layer).c_str(), pad_distance, layer);
        benchmark::RegisterBenchmark(("island_point_test/" + layer).c_str(), point_test, layer);
    }
    return true;
}();

}  // namespace
