// Smoothing: the edges of a polygon or chain as entries that passes merge, replace by arcs, and join.
#pragma once

#include "contour/poly/poly_strips.h"
#include "kernel/base/memory.h"
#include "mat/poly.h"

enum mat_smooth_state_t {
    MAT_SMOOTH_RAW,
    MAT_SMOOTH_IGNORED,  // absorbed by a neighbour
    MAT_SMOOTH_REWRITTEN,
    MAT_SMOOTH_FITTED_CW,
    MAT_SMOOTH_FITTED_CCW
};

// One entry for each edge, at the same index.
struct mat__poly_smooth_edge_t {
    double angle;  // of its chord, which is (dx, dy), len long
    double dx, dy;
    double len;
    bool is_short;
    mat__point_t pc;  // of an arc; in a segment the fitting keeps a candidate here
    mat__point_t ps, pe;
    mat_smooth_state_t state;
    mat__cont_type_t type;  // MAT_CONT_TYPE_SEG or MAT_CONT_TYPE_CURVE
    uint8_t cw;

    bool is_arc() const { return type == MAT_CONT_TYPE_CURVE; }
    bool is_fitted() const { return state == MAT_SMOOTH_FITTED_CW || state == MAT_SMOOTH_FITTED_CCW; }
    bool is_ignored() const { return state == MAT_SMOOTH_IGNORED; }
    mat__curve_t curve() const { return {ps, pe, pc, {cw, 0, 0}}; }
    void measure();  // angle, dx, dy, len and is_short from the ends

    // The angle by which a point that runs along the edge turns about a centre, counter-clockwise above 0.
    double turn_about(const mat__point_t &centre) const;
};

using mat_smooth_edges = mat_vector<mat__poly_smooth_edge_t>;

struct mat_smooth_how_t {
    int32_t tol;         // how far the outline may move
    int32_t factor;      // centres of one arc lie within tol * factor
    int32_t max_radius;  // of a fitted arc
    int32_t mode;        // 1: nearly parallel edges give no centre, arcs are concentric within tol / 2 rather than 100
    bool is_path = false;  // a path to be stroked, not an outline
};

// Runs all passes; *num_ignored is 0 when they changed nothing that counts. Throws when memory runs out.
int32_t mat_poly_smooth_pipeline(const mat__cont_rec_t *poly, const mat_smooth_how_t &how, mat_smooth_edges &edges,
                                 int32_t *num_ignored);

// The pass after the merging of segments and before the joining: arcs in place of chains of chords.
int32_t mat_poly_smooth_fit_arcs(mat_strips &input, const mat_smooth_how_t &how, int32_t sag_min,
                                 mat_smooth_edges &edges, int32_t *num_ignored);

// The first input edge from `first` on that lies farther than tol from an arc of radius r, or `last`.
int32_t mat_poly_smooth_arc_band(mat_strips &input, int32_t first, int32_t last, const mat__curve_t &arc, int32_t r,
                                 int32_t tol, int32_t *stop);

// Whether an arc sweeps by about the angle by which the edges that it would replace turn about its centre. It may
// otherwise be the rest of their circle, or lack a whole turn.
bool mat_poly_smooth_sweeps_by(const mat__curve_t &arc, double turn);

// A closed polygon of the entries that are not ignored.
int32_t mat_poly_from_edge_array(const mat_smooth_edges &edges, mat__cont_rec_t **l_poly);
