// Regions cut into monotone pieces in double precision: whole layers, and how the cost grows with a plane's holes.
#include <benchmark/benchmark.h>

#include "decompose/dconts.h"
#include "support/boards.h"
#include "support/planes.h"
#include "support/shapes.h"

namespace {

void cut_region(benchmark::State &state, const mat__cont_rec_t *region) {
    for (auto _ : state) {
        mat_pieces_t pieces;
        if (test::cut_into_pieces(region, true, 8, pieces)) state.SkipWithError("the region was not cut");
    }
}

void dcont_cut_plane(benchmark::State &state) {
    cut_region(state, test::plane(static_cast<int32_t>(state.range(0)), 50 * test::MIL, 15 * test::MIL));
}
BENCHMARK(dcont_cut_plane)->Arg(16 * 16)->Arg(32 * 32)->Unit(benchmark::kMillisecond);

const bool LAYERS_REGISTERED = [] {
    for (const std::string &name : test::layers({"cpu-top", "cpu-ground", "battery-plane"})) {
        const auto cut_layer = [name](benchmark::State &state) { cut_region(state, test::copper_of(name)); };
        benchmark::RegisterBenchmark(("dcont_cut_layer/" + name).c_str(), cut_layer)->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
