// Panel placement on 18 by 24 inch. A triangle of twice the size has twice the samples and twice the steps of the roll,
// so nesting it should take about four times as long.
#include <benchmark/benchmark.h>

#include <random>

#define MAT_MODULE "bench"
#include "mat/mat.h"
#include "support/outlines.h"

namespace {

using test::MIL;

constexpr int32_t INCH = 1000 * MIL;

void place(benchmark::State &state, const mat__cont_rec_t *board, int32_t gap, bool optimized) {
    const mat__place_border_t panel = {{{0, 0}, 18 * INCH, 24 * INCH}, nullptr, nullptr};
    const mat__place_consts_t consts = {0, optimized, gap, gap, 0, 0, -1, 1, 1, 0};
    for (auto _ : state) {
        mat__place_pack_t *packs = nullptr;
        mat__place_sr_t *srs = nullptr;
        int32_t num_packs = 0, num_srs = 0, copies = 0;
        double utilisation = 0;
        if (mat__place(board, &panel, &consts, &packs, &num_packs, &srs, &num_srs, &utilisation))
            state.SkipWithError("the placement failed");
        mat__place_n_shapes(srs, num_srs, packs, num_packs, &copies);
        state.counters["copies"] = copies;
        FREE_ARRAY(srs);
    }
}

// The argument is `optimized`.
void place_outline(benchmark::State &state, const char *name) {
    if (test::real_layers({name}).empty()) return state.SkipWithError("MAT_BOARDS is not set");
    place(state, test::outline_of(name), 100 * MIL, state.range(0));
}
BENCHMARK_CAPTURE(place_outline, hub, "hub-outline")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(place_outline, card, "card-outline")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// The argument scales a right triangle of 3 by 2 inch.
void place_nested_triangle(benchmark::State &state) {
    const int64_t unit = state.range(0) * INCH;
    place(state, test::contour("0,0 0," + std::to_string(2 * unit) + " " + std::to_string(3 * unit) + ",0"), 0, true);
}
BENCHMARK(place_nested_triangle)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

// The hard case of the column search: one tall piece makes a strip many pieces high, and the other sizes are odd.
void place_strips(benchmark::State &state) {
    std::mt19937 random(1);
    std::vector<int32_t> sizes = {INCH, 23 * INCH, 1};
    const auto side = [&] { return INCH / 2 + static_cast<int32_t>(random() % (2 * INCH)); };
    for (int64_t i = 0; i < state.range(0); ++i)
        sizes.insert(sizes.end(), {side(), side(), 20});
    for (auto _ : state)
        mat__multiplace_init(18 * INCH, 24 * INCH, sizes.data(), static_cast<int32_t>(sizes.size() / 3), nullptr, 0, 0);
}
BENCHMARK(place_strips)->Arg(5)->Arg(50)->Unit(benchmark::kMillisecond);

}  // namespace
