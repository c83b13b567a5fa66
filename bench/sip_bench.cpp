// The repair of an outline that crosses itself, against GEOS; and how the repair of edges grows with their number.
#include <benchmark/benchmark.h>
#include <geos_c.h>

#include "mat/sip.h"
#include "support/contours.h"
#include "support/planes.h"

namespace {

// A gear of so many edges, two of whose corners are exchanged here and there. It grows with the number.
test::edges_t crossing_outline(int64_t edges) {
    constexpr int32_t EDGES_PER_CROSSING = 20;
    std::vector<mat__point_t> corners;
    for (int64_t i = 0; i < edges; ++i) {
        const double angle = -2 * MAT_PI * static_cast<double>(i) / static_cast<double>(edges);
        const double r = 5e3 * static_cast<double>(edges) + (i % 4 < 2 ? 0 : 1e6);
        corners.push_back({round_i32(r * std::cos(angle)), round_i32(r * std::sin(angle))});
    }
    for (size_t i = 1; i < corners.size(); i += EDGES_PER_CROSSING)
        std::swap(corners[i - 1], corners[i]);
    test::edges_t outline;
    for (size_t i = 0; i < corners.size(); ++i)
        outline.push_back(seg_rec(corners[i], corners[(i + 1) % corners.size()]));
    return outline;
}

void sip_check(benchmark::State &state) {
    mat_cont_holder drawn;
    test::append(drawn, crossing_outline(state.range(0)));
    for (auto _ : state) {
        mat_cont_holder cont = test::copy_of(drawn);
        uint32_t mask = 0;
        if (mat__sip_check(&cont, &mask) || mask != MAT_SIP_FIXED_CROSSING) state.SkipWithError("not repaired");
    }
}
BENCHMARK(sip_check)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void sip_check_geos(benchmark::State &state) {
    const GEOSContextHandle_t geos = GEOS_init_r();
    const test::edges_t outline = crossing_outline(state.range(0));
    const auto size = static_cast<unsigned>(outline.size());
    GEOSCoordSequence *ring = GEOSCoordSeq_create_r(geos, size + 1, 2);
    for (unsigned i = 0; i <= size; ++i) {
        const mat__point_t &corner = outline[i % size].e.seg.ps;
        GEOSCoordSeq_setXY_r(geos, ring, i, corner.x, corner.y);
    }
    GEOSGeometry *drawn = GEOSGeom_createPolygon_r(geos, GEOSGeom_createLinearRing_r(geos, ring), nullptr, 0);
    for (auto _ : state) {
        GEOSGeometry *valid = GEOSMakeValid_r(geos, drawn);
        if (!valid) state.SkipWithError("not repaired");
        GEOSGeom_destroy_r(geos, valid);
    }
    GEOSGeom_destroy_r(geos, drawn);
    GEOS_finish_r(geos);
}
BENCHMARK(sip_check_geos)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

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
