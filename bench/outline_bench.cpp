// Covering rectangles and validation beside those of GEOS, on polygons of segments alone: GEOS knows no arcs.
#include <benchmark/benchmark.h>
#include <geos_c.h>

#include <cmath>

#include "mat/poly.h"
#include "support/contours.h"

namespace {

// A star of n edges; every second vertex lies on its hull.
mat_cont_holder star(int32_t n, const mat__point_t &centre, double r) {
    std::vector<mat__point_t> points;
    for (int32_t i = 0; i < n; ++i) {
        const double angle = MAT_FULL_TURN * i / n + 0.3, distance = i % 2 ? r : 0.8 * r;
        points.push_back(round_point({centre.x + distance * std::cos(angle), centre.y + distance * std::sin(angle)}));
    }
    mat_cont_holder poly;
    mat__cont_create_simple(points.data(), n, 0, &poly);
    return poly;
}

// A square plate with n holes of 24 edges.
mat_cont_holder plate(int32_t n) {
    constexpr int32_t STEP = 500000;
    const int32_t side = static_cast<int32_t>(std::lround(std::sqrt(n)));
    mat_cont_holder cont = test::contour(test::square(0, 0, (side + 1) * STEP));
    for (int32_t i = 0; i < side * side; ++i) {
        const mat_cont_holder hole = star(24, {(i % side + 1) * STEP, (i / side + 1) * STEP}, 100000);
        mat__poly_change_dir(hole);
        mat__cont_add_phys_poly(hole, &cont);
    }
    return cont;
}

class geos_polygon_t {
public:
    explicit geos_polygon_t(const mat__cont_rec_t *cont) {
        std::vector<GEOSGeometry *> rings;  // the outline first
        each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
            const unsigned n = static_cast<unsigned>(poly->e.poly.nedge);
            GEOSCoordSequence *points = GEOSCoordSeq_create_r(context, n + 1, 2);
            for (unsigned i = 0; i <= n; ++i) {
                const mat__point_t &p = start_of(edges_of(poly).first[i % n]);
                GEOSCoordSeq_setXY_r(context, points, i, p.x, p.y);
            }
            rings.push_back(GEOSGeom_createLinearRing_r(context, points));
        });
        polygon = GEOSGeom_createPolygon_r(context, rings[0], rings.data() + 1, unsigned(rings.size() - 1));
    }
    ~geos_polygon_t() {
        GEOSGeom_destroy_r(context, polygon);
        GEOS_finish_r(context);
    }
    const GEOSContextHandle_t context = GEOS_init_r();
    GEOSGeometry *polygon;
};

void cover_rect(benchmark::State &state) {
    const mat_cont_holder poly = star(static_cast<int32_t>(state.range(0)), {}, 1e8);
    for (auto _ : state) {
        mat__trans_t trans;
        double filled;
        if (mat__cont_cover_rect_dir(poly, &trans, &filled)) state.SkipWithError("no rectangle");
    }
}
BENCHMARK(cover_rect)->Arg(4)->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

void cover_rect_geos(benchmark::State &state) {
    const geos_polygon_t geos(star(static_cast<int32_t>(state.range(0)), {}, 1e8));
    for (auto _ : state)
        GEOSGeom_destroy_r(geos.context, GEOSMinimumRotatedRectangle_r(geos.context, geos.polygon));
}
BENCHMARK(cover_rect_geos)->Arg(4)->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

void validate_plate(benchmark::State &state) {
    const mat_cont_holder cont = plate(static_cast<int32_t>(state.range(0)));
    for (auto _ : state) {
        uint32_t n = 0, *types = nullptr;
        mat__shape_t *marks = nullptr;
        if (mat__cont_validate_control(cont, 0, 0, 0, 0, 0, 0, &n, &types, &marks) || n)
            state.SkipWithError("not valid");
    }
}
BENCHMARK(validate_plate)->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

void validate_plate_geos(benchmark::State &state) {
    const geos_polygon_t geos(plate(static_cast<int32_t>(state.range(0))));
    for (auto _ : state) {
        if (GEOSisValid_r(geos.context, geos.polygon) != 1) state.SkipWithError("not valid");
    }
}
BENCHMARK(validate_plate_geos)->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
