// Regions split into pieces in each mode: whole layers, and how the cost grows with a plane's holes.
#include <benchmark/benchmark.h>

#include "decompose/decompositions.h"
#include "support/boards.h"
#include "support/planes.h"
#include "support/shapes.h"

namespace {

template <class Make>
void register_region(const std::string &name, Make make_region) {
    for (const test::decomposition_t &way : test::DECOMPOSITIONS) {
        const auto decompose = [way, make_region](benchmark::State &state) {
            const mat_cont_holder region = make_region();
            for (auto _ : state) {
                mat_poly_list_holder pieces;
                if (way.run(region, &pieces)) state.SkipWithError("the region was not decomposed");
            }
        };
        benchmark::RegisterBenchmark(("decompose/" + name + "/" + way.name).c_str(), decompose)
            ->Unit(benchmark::kMillisecond);
    }
}

const bool REGIONS_REGISTERED = [] {
    for (const int32_t holes : {16 * 16, 32 * 32})
        register_region(std::to_string(holes), [holes] { return test::plane(holes, 50 * test::MIL, 15 * test::MIL); });
    for (const std::string &name : test::layers({"cpu-top", "cpu-ground", "battery-plane"}))
        register_region(name, [name] { return test::copper_of(name); });
    return true;
}();

}  // namespace
