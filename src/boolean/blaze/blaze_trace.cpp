// From rows to polygons. The graph of a large raster would not fit into memory, so from time to time it is flushed:
// the boundaries that are complete become polygons, and the open ones are straightened as far as they go.
#define MAT_MODULE "mat/mat_blaze"
#include "boolean/blaze/blaze_internal.h"
#include "contour/poly/poly_internal.h"
#include "mat/poly.h"

namespace {

constexpr int64_t FLUSH_GROWTH = 500'000;  // About this many segments are added between two flushes.
constexpr int64_t FLUSH_MARGIN = 4;        // A flush stays this many pixels below the next row.
constexpr int32_t ROWS_PER_REPORT = 100;

// Takes a closed boundary out of the graph.
int32_t mat_blaze_trace_poly(mat_blaze_graph_t &graph, int32_t start_seg, mat_vector<mat_cont_holder> &polys) {
    mat_vector<mat__cont_rec_t> edges;
    for (mat_blaze_cursor_t at = graph.start_of(start_seg); !graph.segs[at.seg].is_removed;) {
        graph.segs[at.seg].is_removed = true;
        const mat_blaze_point_t &from = graph.points[at.point];
        at = graph.next(at);
        const mat_blaze_point_t &to = graph.points[at.point];
        if (from.x != to.x || from.y != to.y) edges.push_back(seg_rec({from.x, from.y}, {to.x, to.y}));
    }
    const int32_t count = static_cast<int32_t>(edges.size());
    if (count < 3) return 0;  // It encloses nothing.

    mat_cont_holder poly;
    TRY(mat_poly_from_edges(edges.data(), count, &poly));
    if (!is_island(poly)) TRY(mat__poly_change_dir(poly));
    polys.push_back(std::move(poly));
    return 0;
}

int32_t mat_blaze_make_polys(mat_blaze_graph_t &graph, std::span<const int32_t> boundaries,
                             mat_vector<mat_cont_holder> &polys) {
    mat_blaze_progress_t progress;
    TRY(progress.open(std::ssize(boundaries)));
    for (const int32_t start_seg : boundaries) {
        TRY(mat_blaze_trace_poly(graph, start_seg, polys));
        TRY(progress.advance(1));
    }
    return progress.close();
}

int32_t mat_blaze_flush(mat_blaze_graph_t &graph, int32_t pixel, int64_t y_limit, mat_vector<mat_cont_holder> &polys) {
    const mat_progress_freeze freeze;
    mat_vector<int32_t> boundaries;
    TRY(mat_blaze_simplify(graph, pixel, y_limit, boundaries));
    TRY(mat_blaze_make_polys(graph, boundaries, polys));
    graph.compact();
    return 0;
}

int32_t mat_blaze_scan_lines(int32_t session, const mat__raster_setup_t &setup, mat_blaze_graph_t &graph,
                             mat_vector<mat_cont_holder> &polys) {
    const int32_t pixel = setup.resolution;
    mat_blaze_progress_t progress;
    TRY(progress.open(height_of(setup.limits) / pixel));
    int64_t centre = int64_t{setup.limits.y_min} + pixel / 2, growth = 0;
    for (int64_t row = 1;; ++row, centre += pixel) {
        mat__raster_line_t *line;
        TRY(mat__raster_get_line(session, &line));
        if (!line) break;
        growth += std::ssize(graph.tops) + 1 + int64_t{4} * line->num_runs;
        if (growth > FLUSH_GROWTH) {
            TRY(mat_blaze_flush(graph, pixel, centre - FLUSH_MARGIN * pixel, polys));
            growth = 0;
        }
        graph.add_row({line->runs, static_cast<size_t>(line->num_runs)}, centre, pixel);
        if (row % ROWS_PER_REPORT == 0) TRY(progress.advance(ROWS_PER_REPORT));
    }
    graph.add_row({}, centre, pixel);
    return progress.close();
}

}  // namespace

int32_t mat_blaze_trace(int32_t session, const mat__raster_setup_t &setup, mat_vector<mat_cont_holder> &polys) {
    mat_blaze_graph_t graph;
    mat_vector<int32_t> boundaries;
    mat_blaze_progress_t progress;
    TRY(progress.open(100));
    TRY(progress.step(40, [&] { return mat_blaze_scan_lines(session, setup, graph, polys); }));
    TRY(progress.step(40, [&] { return mat_blaze_simplify(graph, setup.resolution, INT64_MAX, boundaries); }));
    TRY(progress.step(20, [&] { return mat_blaze_make_polys(graph, boundaries, polys); }));
    return progress.close();
}
