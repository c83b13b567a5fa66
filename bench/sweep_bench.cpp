// The sweep engine, retries included, beside the default engine on the same layers.
#include <benchmark/benchmark.h>

#include "mat/cop.h"
#include "support/boards.h"

namespace {

void all_layers(benchmark::State &state, mat__cop_method_t method) {
    std::vector<mat_operands> layers;
    for (const std::string &name : test::layers())
        layers.push_back(test::shapes_of(name));
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.method = method;
    vez__log_set_output([](void *, const char *, const char *) {}, nullptr);
    for (auto _ : state) {
        for (mat_operands &shapes : layers) {
            mat_cont_holder copper;
            if (mat__cop_do(shapes.data(), shapes.size(), &copper, &setup)) state.SkipWithError("no result");
        }
    }
    vez__log_set_output(nullptr, nullptr);
}
BENCHMARK_CAPTURE(all_layers, default_engine, MAT_COP_METHOD_NEW_CONTOURIZE)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(all_layers, sweep_engine, MAT_COP_METHOD_MAT_COP)->Unit(benchmark::kMillisecond);

}  // namespace
