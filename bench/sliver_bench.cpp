// Verified slivers in a plane with round holes and a pad 3 mil from the side of each.
#include <benchmark/benchmark.h>

#include "mat/sliver.h"
#include "support/planes.h"
#include "support/shapes.h"

static void slivers_in_a_plane(benchmark::State &state) {
    using test::MIL;
    const int32_t holes = static_cast<int32_t>(state.range(0));
    mat_cont_holder plane = test::plane(holes, 100 * MIL, 30 * MIL), pads;
    each_poly(plane.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const mat__point_t centre = centre_of(box_of(poly));
        const mat__circle_t circle = {{centre.x + 7 * MIL, centre.y}, 20 * MIL};
        mat_cont_holder pad;
        if (!is_island(poly) && mat__cont_circle(&circle, &pad) == 0) mat__cont_add_phys_cont(pad, &pads);
    });
    mat__cont_add_phys_cont(pads, &plane);
    mat__cont_make_inh(&plane);

    mat__sliver_param_t param = {
        MAT_SLIVER_FIND_SEGS, MAT_SLIVER_DIFF_NET_VERIFY, 5 * MIL, 10 * MIL, 10 * MIL, 0, 0, 3};
    for (auto _ : state) {
        mat__sliver_list_t slivers;
        if (mat__sliver(&plane, 1, &param, &slivers, nullptr)) state.SkipWithError("the search failed");
        state.counters["slivers"] = slivers.count;
        FREE_ARRAY(slivers.arr);
        FREE_ARRAY(slivers.dist);
    }
}
BENCHMARK(slivers_in_a_plane)->Arg(300)->Arg(3000)->Unit(benchmark::kMillisecond);
