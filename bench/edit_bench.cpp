// Planes with 2,000 and 20,000 round holes: putting them in order, and single edits, which should not cost the plane.
#define MAT_MODULE "bench"
#include <benchmark/benchmark.h>

#include "contour/cont/cont_order.h"
#include "support/planes.h"

namespace {

constexpr int32_t STEP = 508000, RADIUS = 150000;  // 50 mil from hole to hole

mat_cont_holder plane(benchmark::State &state, bool indexed) {
    mat_cont_holder cont = test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS);
    if (indexed && mat__cont_make_inh(&cont)) state.SkipWithError("no order");
    return mat_cont_holder(cont.release());
}

void make_inh(benchmark::State &state, mat_cont_holder cont) {
    for (auto _ : state) {
        state.PauseTiming();
        mat_cont_holder copy;
        mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__);
        state.ResumeTiming();
        if (mat__cont_make_inh(&copy)) state.SkipWithError("no order");
        state.PauseTiming();
        copy.reset();
        state.ResumeTiming();
    }
}

void order_in_place(benchmark::State &state) {
    make_inh(state, plane(state, false));
}
BENCHMARK(order_in_place)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// The island stands behind its holes.
void order_anew(benchmark::State &state) {
    mat_cont_holder cont = plane(state, false);
    std::rotate(cont + 2, cont + 8, cont + cont->e.hdr.nrec);
    make_inh(state, mat_cont_holder(cont.release()));
}
BENCHMARK(order_anew)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

mat__shape_t dot(int32_t i, int32_t holes) {
    const int32_t row = static_cast<int32_t>(std::sqrt(holes));
    mat__shape_t shape = {MAT_SHAPE_CIRCLE, {}};
    shape.s.circle = {{(i * 7 % row + 1) * STEP + STEP / 2, (i % row + 1) * STEP + STEP / 2}, 1000};
    return shape;
}

// The first hole moves a full contour to a larger block, which then has room for half as many records again.
void enter_hole(benchmark::State &state) {
    mat_cont_holder cont = plane(state, true);
    int32_t i = 0;
    mat__shape_t first = dot(0, static_cast<int32_t>(state.range(0)));
    mat__cont_add_hole(&cont, &first);
    for (auto _ : state) {
        const mat__shape_t shape = dot(++i, static_cast<int32_t>(state.range(0)));
        if (mat__cont_add_hole(&cont, &shape)) state.SkipWithError("no hole");
    }
}
BENCHMARK(enter_hole)->Arg(2000)->Arg(20000)->Iterations(900);

void delete_hole(benchmark::State &state) {
    mat_cont_holder cont = plane(state, true);
    int32_t at = 8;
    for (auto _ : state) {
        if (mat__cont_del_hole(cont, at)) state.SkipWithError("no hole");
        at += 4;
    }
}
BENCHMARK(delete_hole)->Arg(2000)->Arg(20000)->Iterations(1000);

// A trace across three holes, without what they take out of it.
void shape_within_plane(benchmark::State &state) {
    const mat_cont_holder cont = plane(state, true);
    mat__shape_t trace = {MAT_SHAPE_LINE, {}};
    trace.s.line = {{{STEP * 5 + 9, STEP * 5 + 7}, {STEP * 7, STEP * 5 + 20007}}, {MAT_CAP_ROUND, 30000}};
    for (auto _ : state) {
        mat_cont_holder part;
        if (mat__cont_shape_int_indinh(&trace, cont, &part)) state.SkipWithError("no part");
    }
}
BENCHMARK(shape_within_plane)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// Notches along the outline, which grows by four edges each time.
void notch(benchmark::State &state) {
    mat_cont_holder cont = plane(state, true), pieces;
    int32_t i = 0;
    mat__shape_t cut = {MAT_SHAPE_RECT, {}};
    for (auto _ : state) {
        cut.s.rect = {{-100, 10000 + 2000 * ++i}, 30100, 1000};
        if (mat_cont_ind_add_shape(cont.cont, cut, pieces)) state.SkipWithError("no notch");
    }
}
BENCHMARK(notch)->Arg(2000)->Arg(20000)->Iterations(200)->Unit(benchmark::kMicrosecond);

}  // namespace
