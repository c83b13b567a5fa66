// The stages of a decomposition, in running order, and the records that pass between them. They throw when there is no
// memory, and each appends to the pieces that it is given.
#pragma once

#include "decompose/dcont/dcont.h"
#include "fill/fill/fill_region.h"
#include "mat/decompose.h"

enum class mat_decompose_mode_t {
    SELECTED,  // two cuts for each hole
    PLAIN,     // cuts through every vertex
    MONOTONE   // the faces of a double-precision contour
};

struct mat__decompose_setup_t {
    mat_decompose_mode_t mode = mat_decompose_mode_t::PLAIN;
    int32_t max_edges = -1;       // of a monotone piece; below 1 there is no limit
    int32_t grow = 0;             // units by which neighbours overlap after the growth; 0 for none
    int32_t accuracy = 0;         // units by which the growth may move an outline
    int32_t overlap = 0;          // the half width in units of strokes along the cuts; below 1 there are none
    int32_t strip_overlap = 400;  // units by which a strip reaches into each neighbour

    bool selected() const { return mode == mat_decompose_mode_t::SELECTED; }
};

// ---- The driver ----

// Every island of a region in inherited order becomes pieces (decompose_islands.cpp).
int32_t mat_decompose_break_islands(mat__cont_rec_t *cont, const mat__decompose_setup_t &setup, mat_pieces_t &pieces);

// Afterwards no piece intersects itself (decompose_finish.cpp).
int32_t mat_decompose_repair(const mat__decompose_setup_t &setup, mat_pieces_t &pieces);

// Afterwards neighbours overlap, within the region that they were cut from (decompose_finish.cpp).
int32_t mat_decompose_grow(const mat__cont_rec_t *cont, const mat__decompose_setup_t &setup, mat_pieces_t &pieces);

// ---- The partition of one island ----

// A vertex from which cuts start.
struct mat_partition_point_t {
    mat__dpoint_t p;
    bool to_left, to_right;
};

struct mat_partition_graph_t {
    mat__cop_le_control_t store;
    mat__cop_gcont_t boundary{store};
    mat__cop_gcont_t cuts{store};  // Each cut is there once in each direction.
    mat_vector<mat_partition_point_t> points;
    mat__fill_lines_t strokes = {};  // It is constructed only when strokes are wanted.

    ~mat_partition_graph_t() {
        if (strokes.magic == MAT_FILL_LINES_MAGIC) mat__fill_destruct(&strokes);
    }
};

// Runs the three stages below and appends the outlines of the strokes. A failure is normal where edges nearly coincide,
// and may leave some pieces behind.
int32_t mat_decompose_partition(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup,
                                mat_pieces_t &pieces);

// Afterwards the boundary is in the graph, every edge monotone in x and y, and the points are chosen
// (decompose_graph.cpp).
int32_t mat_decompose_copy_to_graph(const mat__cont_rec_t *island, bool selected, mat_partition_graph_t &graph);

// Afterwards every cut ends in vertices of the boundary, no face has a hole, and the strokes are laid
// (decompose_cut.cpp).
int32_t mat_decompose_cut_all(mat_partition_graph_t &graph, const mat__decompose_setup_t &setup);

// The faces become pieces (decompose_trace.cpp).
int32_t mat_decompose_create_pieces(mat_partition_graph_t &graph, bool selected, mat_pieces_t &pieces);

// Whether a polygon is too small or too flat to be kept as a piece.
bool mat_decompose_is_sliver(const mat__cont_rec_t *poly, bool selected);
