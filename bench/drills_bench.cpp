// The drill path, Voronoi diagrams beside those of Boost.Polygon, and families, all on scattered holes.
#include <benchmark/benchmark.h>

#include <boost/polygon/voronoi.hpp>

#include "mat/sort.h"
#include "mat/tsp.h"
#include "mat/voronoiif.h"
#include "support/drills.h"

namespace {

using test::MIL;

test::points_t holes_for(const benchmark::State &state) {
    return test::scattered(static_cast<int32_t>(state.range(0)), 20000 * MIL);
}

void drill_path(benchmark::State &state) {
    std::vector<mat__tsp_point_t> holes;
    for (const mat__point_t &p : holes_for(state))
        holes.push_back({0, 0, 0, p, 0});
    const mat__tsp_space_t space = {1, {}, 1, 0, 1, 0};
    const mat__tsp_constr_t constr = {{MAT_TSP_NOT_GIVEN, 0}, {0, 0}, 0, MIL};
    for (auto _ : state) {
        mat__tsp_route_t route = {};
        if (mat__tsp(&space, holes.data(), static_cast<int32_t>(holes.size()), &constr, 5, 0.001, &route))
            state.SkipWithError("no route");
        FREE_ARRAY(route.rout);
    }
}
BENCHMARK(drill_path)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

void voronoi(benchmark::State &state) {
    const test::points_t sites = holes_for(state);
    for (auto _ : state) {
        mat__voronoi_t *diagram = nullptr;
        if (mat__voronoiif_get_voronoi(sites.data(), static_cast<uint32_t>(sites.size()), &diagram))
            state.SkipWithError("no diagram");
        mat__voronoiif_destroy_voronoi(diagram);
    }
}
BENCHMARK(voronoi)->Arg(100000)->Unit(benchmark::kMillisecond);

void voronoi_by_boost(benchmark::State &state) {
    const test::points_t sites = holes_for(state);
    for (auto _ : state) {
        boost::polygon::default_voronoi_builder builder;
        for (const mat__point_t &site : sites)
            builder.insert_point(site.x, site.y);
        boost::polygon::voronoi_diagram<double> diagram;
        builder.construct(&diagram);
    }
}
BENCHMARK(voronoi_by_boost)->Arg(100000)->Unit(benchmark::kMillisecond);

// Each group has four pads, of one of 50 sizes and with a pitch of its own. A quarter of the groups has seven copies,
// and the others have six.
void families(benchmark::State &state) {
    const uint32_t groups = static_cast<uint32_t>(state.range(0));
    const test::points_t places = test::scattered(static_cast<int32_t>(groups * 29 / 4), 20000 * MIL);
    for (auto _ : state) {
        uint32_t handle = 0;
        mat__sort_init(&handle);
        for (uint32_t id = 0; id < 4 * places.size(); ++id) {
            const uint32_t part = id / 4;
            const int32_t group = static_cast<int32_t>(part % groups), pin = static_cast<int32_t>(id % 4);
            const mat__point_t at = {places[part].x + pin * (20 * MIL + 100 * group), places[part].y};
            const mat__sort_shape_t pad = {id, part < groups ? part : MAT_SORT_NO_KEY,
                                           test::circle(at, MIL + group % 50 * 1000), 0};
            mat__sort_shape(handle, 10, &pad);
        }
        mat__sort_family_t *found = nullptr;
        int32_t count = 0;
        if (mat__sort_process(handle, 10, 10, 0, &found, &count, MAT_SORT_MODE_ANY_ID) || found[0].num_groups != 7)
            state.SkipWithError("copies are missing");
        mat__sort_res_free(&found, &count);
        mat__sort_free(handle);
    }
}
BENCHMARK(families)->Arg(4000)->Unit(benchmark::kMillisecond);

}  // namespace
