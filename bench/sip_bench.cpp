// How the repair of edges grows with their number.
#include <benchmark/benchmark.h>

#include "mat/sip.h"
#include "support/contours.h"

namespace {

// A grid of triangles, each with a spike.
void sip_fix_spikes(benchmark::State &state) {
    constexpr int32_t STEP = 200000, SIDE = 100000, ACROSS = 100;
    std::vector<mat__cont_rec_t> drawn;
    for (int32_t i = 0; i < state.range(0); ++i) {
        const int32_t x = i % ACROSS * STEP, y = i / ACROSS * STEP;
        const mat__point_t corners[] = {{x, y}, {x - 9000, y - 7000}, {x, y}, {x, y + SIDE}, {x + SIDE, y}};
        for (int32_t k = 0; k < 5; ++k)
            drawn.push_back(seg_rec(corners[k], corners[(k + 1) % 5]));
    }
    for (auto _ : state) {
        std::vector<mat__cont_rec_t> edges = drawn;
        mat_cont_holder cont;
        uint8_t found, fixed = 0;
        mat__sip_edges2cont_and_fix(edges.data(), static_cast<int32_t>(edges.size()), 0, 0, &cont, &found, &fixed);
        if (!fixed) state.SkipWithError("not repaired");
    }
}
BENCHMARK(sip_fix_spikes)->Arg(1500)->Arg(6000)->Unit(benchmark::kMillisecond);

}  // namespace
