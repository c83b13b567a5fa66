// The raster engine at two pixel sizes, and cuts into an indexed plane next to a plain copy of it.
#include <benchmark/benchmark.h>

#define MAT_MODULE "bench"
#include "mat/blaze.h"
#include "support/planes.h"
#include "support/shapes.h"

namespace {

constexpr int32_t STEP = 50 * test::MIL, RADIUS = 15 * test::MIL, HOLES = 20000;

// Pads with a trace each. The argument is the accuracy, four times the pixel.
void raster_engine(benchmark::State &state) {
    mat_operands operands;
    for (int32_t i = 0; i < 1600; ++i) {
        const mat__point_t pad = {i % 40 * 2 * STEP, i / 40 * 2 * STEP};
        operands.add(test::circle(pad, RADIUS));
        operands.add(test::line(pad, {pad.x + STEP, pad.y + i % 3 * STEP / 2}, RADIUS / 4));
    }
    mat__cop_setup_t setup = {};
    setup.prec_a = static_cast<int32_t>(state.range(0));
    for (auto _ : state) {
        mat_cont_holder result;
        if (mat__blaze_do(operands.data(), operands.size(), &result, &setup)) state.SkipWithError("failed");
    }
}

// A clear disc on the default path (0) and on the extended one (1), and a trace between two holes on the latter (2).
void indexed_plane_cut(benchmark::State &state) {
    mat_cont_holder plane = test::plane(HOLES, STEP, RADIUS);
    test::add_index(plane);
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.ind_inh_edit = state.range(0) > 0;
    int32_t i = 0;
    for (auto _ : state) {
        const mat__point_t hole = {(i % 50 * 2 + 1) * STEP, (i / 50 + 1) * STEP};
        const mat__shape_t shape = state.range(0) == 2 ? test::line(hole, {hole.x + STEP, hole.y}, RADIUS / 4)
                                                       : test::circle({hole.x + STEP / 2, hole.y + STEP / 2}, RADIUS);
        mat__cop_shape_t operands[] = {{cont_shape(plane.release()), MAT_COP_OP_UNION}, {shape, MAT_COP_OP_DIFF}};
        if (mat__cop_do(operands, 2, &plane, &setup) || !IS_IND_INH(plane.cont)) state.SkipWithError("not indexed");
        if (operands[0].shape.s.cont != plane.cont) mat__cont_free(operands[0].shape.s.cont);
        ++i;
    }
}

void indexed_plane_copied(benchmark::State &state) {
    const mat_cont_holder plane = test::plane(HOLES, STEP, RADIUS);
    for (auto _ : state) {
        mat_cont_holder copy;
        mat__cont_dup_fn(plane, &copy, MAT_MODULE, __LINE__);
    }
}

}  // namespace

BENCHMARK(raster_engine)->Arg(10160)->Arg(2540)->Unit(benchmark::kMillisecond);
BENCHMARK(indexed_plane_cut)->DenseRange(0, 2)->Iterations(200)->Unit(benchmark::kMillisecond);
BENCHMARK(indexed_plane_copied)->Unit(benchmark::kMillisecond);
