// Regions split into pieces in each mode: whole layers, how the cost grows with a plane's holes, and straight edges
// only. Beside them stand the trapezoids of Boost.Polygon, which works with chords.
#include <benchmark/benchmark.h>

#include <boost/polygon/polygon.hpp>

#include "chords.h"
#include "decompose/decompositions.h"
#include "mat/fill.h"
#include "support/boards.h"
#include "support/planes.h"

namespace {

using test::MIL;

template <class Run>
void register_way(const std::string &name, Run run) {
    benchmark::RegisterBenchmark(("decompose/" + name).c_str(), run)->Unit(benchmark::kMillisecond);
}

void cut_for_fill(benchmark::State &state, const mat__cont_rec_t *region, bool controlled) {
    for (auto _ : state) {
        mat__fill_poly_list_t pieces = {};
        if (mat__fill_decompose_controlled(region, 0, 0, controlled, &pieces) || pieces.num == 0)
            state.SkipWithError("the region was not decomposed");
        state.counters["pieces"] = pieces.num;
        mat__fill_free_poly_list(&pieces, 1);
    }
}

void cut_by_boost(benchmark::State &state, const mat__cont_rec_t *region) {
    namespace boost_polygon = boost::polygon;
    const ClipperLib::Paths paths = paths_of(region);
    for (auto _ : state) {
        boost_polygon::polygon_set_data<int32_t> set;
        for (const ClipperLib::Path &path : paths) {
            std::vector<boost_polygon::point_data<int32_t>> points;
            for (const ClipperLib::IntPoint &p : path)
                points.emplace_back(static_cast<int32_t>(p.X), static_cast<int32_t>(p.Y));
            boost_polygon::polygon_data<int32_t> polygon(points.begin(), points.end());
            set.insert(polygon, !ClipperLib::Orientation(path));
        }
        std::vector<boost_polygon::polygon_data<int32_t>> pieces;
        set.get_trapezoids(pieces, boost_polygon::VERTICAL);
        state.counters["pieces"] = static_cast<double>(pieces.size());
    }
}

template <class Make>
void register_region(const std::string &name, Make make_region) {
    for (const bool controlled : {false, true}) {
        register_way(name + (controlled ? "/fill_controlled" : "/fill"),
                     [=](benchmark::State &state) { cut_for_fill(state, make_region(), controlled); });
    }
    register_way(name + "/boost", [=](benchmark::State &state) { cut_by_boost(state, make_region()); });
    for (const test::decomposition_t &way : test::DECOMPOSITIONS) {
        register_way(name + "/" + way.name, [=](benchmark::State &state) {
            const mat_cont_holder region = make_region();
            for (auto _ : state) {
                mat_poly_list_holder pieces;
                if (way.run(region, &pieces)) state.SkipWithError("the region was not decomposed");
            }
        });
    }
}

// Slots of eight chords in a square, each turned by another angle: traces as islands, or the clearances of a pour.
mat_cont_holder slots(int32_t count, bool in_a_pour) {
    const int32_t side = static_cast<int32_t>(std::sqrt(count)) + 1, step = 100 * MIL;
    mat_cont_holder cont;
    mat__cont_create_fn(10 * count, &cont, __FILE__, __LINE__);
    if (in_a_pour) test::append(cont, test::box({-step, -step, side * step, side * step}));
    for (int32_t i = 0; i < count; ++i)
        test::append(
            cont, test::rounded_box({i % side * step, i / side * step}, 80 * MIL, 10 * MIL, 5 * MIL, 8, i, !in_a_pour));
    return cont;
}

const bool REGIONS_REGISTERED = [] {
    for (const int32_t holes : {16 * 16, 32 * 32})
        register_region(std::to_string(holes), [holes] { return test::plane(holes, 50 * MIL, 15 * MIL); });
    register_region("traces", [] { return slots(32000, false); });
    register_region("pour", [] { return slots(4000, true); });
    for (const std::string &name : test::layers({"cpu-top", "cpu-ground", "battery-plane"}))
        register_region(name, [name] { return test::copper_of(name); });
    return true;
}();

}  // namespace
