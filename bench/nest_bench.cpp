// Planes of loose polygons, put into a contour and validated: the cost grows with their number, not with its square.
#include <benchmark/benchmark.h>

#include "support/planes.h"

namespace {

constexpr int32_t STEP = 508000, RADIUS = 150000;  // 50 mil from hole to hole

// The polygons of a plane, all as islands.
struct loose_t {
    std::vector<mat__cont_rec_t *> polys;
    explicit loose_t(const benchmark::State &state) {
        const mat_cont_holder cont = test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS);
        each_poly(cont.cont, [&](mat__cont_rec_t *poly, int32_t) {
            polys.emplace_back();
            mat__cont_dup_fn(poly, &polys.back(), __FILE__, __LINE__);
            if (!poly->e.poly.flags.is_island) mat__poly_change_dir(polys.back());
        });
    }
    ~loose_t() {
        for (mat__cont_rec_t *poly : polys)
            mat__cont_free(poly);
    }
    int32_t num() const { return static_cast<int32_t>(polys.size()); }
};

void nest(benchmark::State &state) {
    loose_t loose(state);
    for (auto _ : state) {
        mat_cont_holder cont;
        if (mat__cont_create_from_npoly(loose.polys.data(), loose.num(), -1, &cont)) state.SkipWithError("no contour");
    }
}
BENCHMARK(nest)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

void order_modified(benchmark::State &state) {
    loose_t loose(state);
    for (auto _ : state) {
        mat_cont_holder cont;
        if (mat__cont_order_poly_to_cont(loose.polys.data(), loose.num(), &cont)) state.SkipWithError("no contour");
    }
}
BENCHMARK(order_modified)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

void validate(benchmark::State &state) {
    mat_cont_holder cont = test::plane(static_cast<int32_t>(state.range(0)), STEP, RADIUS);
    for (auto _ : state) {
        uint32_t n = 0, *types = nullptr;
        mat__shape_t *marks = nullptr;
        if (mat__cont_validate_control(cont, 0, 0, 0, 0, 0, 0, &n, &types, &marks) || n)
            state.SkipWithError("not valid");
    }
}
BENCHMARK(validate)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

}  // namespace
