// The raster engine's boundary graph, and the stages that work on it:
//
//     blaze.cpp            the operands are in a raster session
//     blaze_graph.cpp      the rows have become staircase boundaries
//     blaze_simplify.cpp   the staircases are straightened
//     blaze_trace.cpp      the boundaries are clockwise polygons; this file also runs the two stages before it
//     blaze.cpp            the polygons are smoothed and nested into a contour
//
// Everything here throws when there is no memory.
#pragma once

#include <span>

#include "kernel/base/progress.h"
#include "mat/raster.h"

constexpr const char *MAT_BLAZE_PROGRESS_TEXT = "@$@#mat_blaze@$@#GENERAL@$@#493@$@#Fast contourize";

struct mat_blaze_progress_t : mat_progress {
    mat_blaze_progress_t() : mat_progress(MAT_BLAZE_PROGRESS_TEXT, MAT_BLAZE_ERR_STOPPED, MAT_MODULE) {}
};

constexpr int32_t MAT_BLAZE_NONE = -1;

struct mat_blaze_point_t {
    int32_t x, y;
    int32_t segs[2];  // The second is MAT_BLAZE_NONE at the top of the newest row, where the boundary is still open.
    bool is_mid;      // The point lies on the centre of a row, and so on the true outline; corners of pixels do not.
};

struct mat_blaze_seg_t {
    int32_t pt1, pt2;
    int32_t boundary;  // The number of the last walk that passed it, or 0.
    bool is_removed;
};

// A point of a boundary, and the segment by which a walk leaves it.
struct mat_blaze_cursor_t {
    int32_t point, seg;
};

struct mat_blaze_graph_t {
    mat_vector<mat_blaze_point_t> points;
    mat_vector<mat_blaze_seg_t> segs;
    mat_vector<int32_t> tops;  // The upper corners of the newest row's runs, from left to right.

    // Adds the row above the last one. An empty row closes all boundaries.
    void add_row(std::span<const mat__raster_run_t> runs, int64_t centre, int32_t pixel);

    // Drops removed segments and the points without a segment, and forgets the walks.
    void compact();

    mat_blaze_cursor_t start_of(int32_t seg) const { return {segs[seg].pt1, seg}; }

    int32_t other_seg(int32_t point, int32_t seg) const {
        const int32_t *both = points[point].segs;
        return both[0] == seg ? both[1] : both[0];
    }

    // One point further along the boundary. Its segment is MAT_BLAZE_NONE at an open end.
    mat_blaze_cursor_t next(mat_blaze_cursor_t at) const {
        const mat_blaze_seg_t &seg = segs[at.seg];
        const int32_t point = seg.pt1 == at.point ? seg.pt2 : seg.pt1;
        return {point, other_seg(point, at.seg)};
    }

private:
    int32_t add_point(int32_t x, int64_t y, bool is_mid);
    void add_seg(int32_t pt1, int32_t pt2);
    void join_rows(std::span<const int32_t> bottoms);

    mat_vector<int32_t> new_bottoms, new_tops;  // They are kept only for their capacity.
};

// Straightens all boundaries, and lists a segment of each one that is closed and does not rise above y_limit.
int32_t mat_blaze_simplify(mat_blaze_graph_t &graph, int32_t pixel, int64_t y_limit, mat_vector<int32_t> &boundaries);

// Reads all rows of a raster session, and appends the boundaries of what it covers as clockwise polygons.
int32_t mat_blaze_trace(int32_t session, const mat__raster_setup_t &setup, mat_vector<mat_cont_holder> &polys);
