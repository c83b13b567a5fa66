// Cuts horizontally from each partition point to the nearest boundary, as the fill does (fill_partition.h), and lays
// strokes along the cuts where they are wanted.
#define MAT_MODULE "mat/mat_decompose"
#include "decompose/decompose/decompose_internal.h"

namespace {

constexpr int32_t MIN_INDEXED_EDGES = 32;  // Fewer edges are read faster than an index is built.

// Round strokes cover the cut as far as they stay inside the island.
int32_t lay_strokes(mat_partition_graph_t &graph, const mat__dpoint_t &from, double to_x, int32_t half_width) {
    mat__fill_setup_t apertures = default_fill_setup;
    apertures.overlap = apertures.round.min = half_width;
    const int32_t y = trunc_i32(from.y);
    return mat_fill_place_hline(trunc_i32(from.x), y, trunc_i32(to_x), y, graph.boundary, apertures, &graph.strokes);
}

}  // namespace

int32_t mat_decompose_cut_all(mat_partition_graph_t &graph, const mat__decompose_setup_t &setup) {
    if (!graph.points.empty() && graph.boundary.num >= MIN_INDEXED_EDGES) {
        mat_cop_gcont_create_index(graph.boundary, nullptr);
        if (setup.selected()) mat_cop_gcont_create_index(graph.cuts, nullptr);
    }
    mat_fill_on_cut_t on_cut;
    if (setup.overlap > 0) {
        TRY(mat__fill_construct(&graph.strokes, sat_i32(std::ssize(graph.points) + 1)));
        on_cut = [&](const mat__dpoint_t &from, const mat__dpoint_t &to) {
            return lay_strokes(graph, from, to.x, setup.overlap);
        };
    }
    mat_ip_static ip;
    for (const mat_fill_cut_start_t &point : graph.points)
        TRY(mat_fill_partition_point(graph, point, setup.selected(), ip, on_cut));
    return 0;
}
