// Pattern fills: what passes between the stages. pat.cpp explains the method.
//
//     mat_pat_fill_area          the margins are applied, and the area is in inherited order          pat_area.cpp
//   and for each island of it:
//     mat_pat_prepare_pattern    the working pattern is tiled, and its box starts at (0, 0)           pat_pattern.cpp
//     mat_pat_grid_trace         the cells are known whose copies lie inside or may meet the boundary pat_grid.cpp
//     mat_pat_primary_fill       the former hold whole copies                                         pat_cells.cpp
//     mat_pat_secondary_fill     the shapes of the latter are kept, dropped or cut                    pat_cells.cpp
//     mat_pat_border_rings       the rings are made and decomposed                                    pat_area.cpp
//     mat_pat_join_lines         lines that continue each other are one                               pat_join.cpp
//
// All of it throws when there is no memory.
#pragma once

#include "fill/clip/clip_internal.h"
#include "kernel/base/shapes.h"
#include "mat/mat.h"

// The number of shapes that one call may place; they take 640 MB.
constexpr int64_t MAT_PAT_MAX_SHAPES = 1 << 24;

// Shapes that own their contours until they are handed to the host.
class mat_pat_shapes : mat_no_copy {
public:
    ~mat_pat_shapes() { truncate(0); }

    // The first form takes shapes that own nothing.
    void add(const mat__shape_t &shape) { list.push_back(shape); }
    void add(mat_cont_holder cont) {
        add(cont_shape(cont));
        cont.release();
    }

    void take_last_of(mat_pat_shapes &other) {
        list.push_back(other.list.back());
        other.list.pop_back();
    }

    void take_all_of(mat_pat_shapes &other) {
        if (list.empty()) return list.swap(other.list);
        list.insert(list.end(), other.list.begin(), other.list.end());
        other.list.clear();
    }

    void truncate(size_t count) {
        for (; list.size() > count; list.pop_back()) {
            if (list.back().type == MAT_SHAPE_CONT) mat__cont_free(list.back().s.cont);
        }
    }

    mat_vector<mat__shape_t> list;
};

// What shapes count toward MAT_PAT_MAX_SHAPES: a record of a contour takes about as much memory as a shape.
inline int64_t mat_pat_weight(const mat_pat_shapes &shapes) {
    int64_t weight = 0;
    for (const mat__shape_t &shape : shapes.list)
        weight += 1 + (shape.type == MAT_SHAPE_CONT ? rec_count(shape.s.cont) : 0);
    return weight;
}

// A place or a size that need not fit 32 bits.
struct mat_pat_xy_t {
    int64_t x, y;
};

// The working copy of the pattern for one island.
struct mat_pat_work_t {
    mat_pat_shapes shapes;
    mat_pat_xy_t pitch = {};
    mat_pat_xy_t size = {};  // of the box of the shapes, with round caps; it may be a unit off
    bool is_large = false;   // The host's pattern is larger than the island.
};

// The lower left corners of the cells that get a copy, in the order of filling.
struct mat_pat_cells_t {
    mat_vector<mat_pat_xy_t> inside, boundary;
};

// ---- The stages ----

int32_t mat_pat_fill_area(const mat__cont_rec_t *cont, const mat__pat_const_t &pat_const, mat_cont_holder &area);

int32_t mat_pat_prepare_pattern(const mat__limits_t &island, const mat__pat_t &pat, bool cut_lines,
                                mat_pat_work_t &work);

// It fails rather than list more than `max_cells` cells.
int32_t mat_pat_grid_trace(mat_clipper &island, const mat_pat_work_t &work, const mat__point_t &origin,
                           int64_t max_cells, mat__pat_display_t display, mat_pat_cells_t &cells);

int32_t mat_pat_primary_fill(const mat_pat_work_t &work, const mat_pat_cells_t &cells, mat_pat_shapes &fill);

int32_t mat_pat_secondary_fill(mat_clipper &island, const mat_pat_work_t &work, const mat__pat_const_t &pat_const,
                               const mat_pat_cells_t &cells, mat_pat_shapes &fill);

int32_t mat_pat_border_rings(const mat__cont_rec_t *island, const mat__pat_const_t &pat_const, mat_pat_shapes &border);

// Without memory it leaves the shapes as they are.
void mat_pat_join_lines(mat_pat_shapes &fill);

// ---- Shared steps ----

// Appends a moved copy of a pattern shape. It fails when the copy would leave the coordinate range.
int32_t mat_pat_move_shape(const mat__shape_t &shape, const mat_pat_xy_t &by, mat_pat_shapes &moved);

// Appends the pieces of a region's decomposition, or the region itself where the decomposition gives up.
int32_t mat_pat_decompose_to_shapes(mat_cont_holder region, mat_pat_shapes &shapes);
