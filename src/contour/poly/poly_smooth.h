// Smoothing: the edges of a polygon or chain as entries that passes merge, replace by arcs, and join.
//
//   pass                          file                   what is true after it
//   mat_poly_smooth_merge_segs    poly_smooth.cpp        Nearly straight runs of segments are one segment.
//   mat_poly_smooth_fit_arcs      poly_smooth_arcs.cpp   Chains of chords are one arc.
//   mat_poly_smooth_join_pass     poly_smooth_join.cpp   Neighbours about one centre are one arc, and short segments
//                                                        belong to a neighbour.
//   mat_poly_smooth_extend_pass   poly_smooth_join.cpp   An edge goes on over neighbours that lie on its line or
//                                                        circle.
//
// A change is accepted only when every input edge that it covers lies within the tolerance: inside a new segment
// stroked with it, or between two circles about the centre of a new arc. Only the first and the last edge are tested
// against the stroked arc itself; the arc must also go round its centre as the edges do.
//
// Everything here throws when there is no memory.
#pragma once

#include "contour/poly/poly_strips.h"
#include "kernel/base/shapes.h"
#include "mat/poly.h"

enum mat_smooth_state_t {
    MAT_SMOOTH_RAW,
    MAT_SMOOTH_IGNORED,  // absorbed by a neighbour
    MAT_SMOOTH_REWRITTEN,
    MAT_SMOOTH_FITTED_CW,
    MAT_SMOOTH_FITTED_CCW
};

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
    void measure();                                 // angle, dx, dy, len and is_short from the ends
    void span(mat__point_t from, mat__point_t to);  // gives a segment new ends

    // The angle by which a point that runs along the edge turns about a centre, counter-clockwise above 0.
    double turn_about(const mat__point_t &centre) const;
};

using mat_smooth_edges_t = mat_vector<mat__poly_smooth_edge_t>;

struct mat_smooth_how_t {
    int32_t tol;         // how far the outline may move
    int32_t factor;      // centres of one arc lie within tol * factor
    int32_t max_radius;  // of a fitted arc
    int32_t mode;        // 1: nearly parallel edges give no centre, arcs are concentric within tol / 2 rather than 100
    bool is_path = false;  // a path to be stroked, not an outline
};

// One smoothing. The passes change the entries; the input stays as it is.
struct mat_smoothing_t {
    const mat_smooth_how_t how;
    mat_strips_t input;
    mat_smooth_edges_t edges;  // one for each input edge, at the same index

    mat_smoothing_t(const mat__cont_rec_t *poly, const mat_smooth_how_t &with);
    int32_t size() const { return static_cast<int32_t>(edges.size()); }
    int32_t next_kept(int32_t i) const;  // size() when all entries after i are ignored
    bool has_joined() const;             // whether there are fewer edges than before
};

int32_t mat_poly_smooth_pipeline(mat_smoothing_t &smoothing);

int32_t mat_poly_smooth_merge_segs(mat_smoothing_t &smoothing);
int32_t mat_poly_smooth_fit_arcs(mat_smoothing_t &smoothing);
int32_t mat_poly_smooth_join_pass(mat_smoothing_t &smoothing);
int32_t mat_poly_smooth_extend_pass(mat_smoothing_t &smoothing);

// Whether the input edges from `first` up to but without `last` lie inside a segment stroked with the tolerance.
int32_t mat_poly_smooth_line_band(mat_smoothing_t &smoothing, int32_t first, int32_t last, const mat__seg_t &seg,
                                  bool &inside);

// Finds the first input edge from `first` on that lies farther than the tolerance from an arc of radius r, or `last`.
int32_t mat_poly_smooth_arc_band(mat_smoothing_t &smoothing, int32_t first, int32_t last, const mat__curve_t &arc,
                                 int32_t r, int32_t &stop);

// Whether an arc sweeps by about the angle by which the edges that it would replace turn about its centre. It may
// otherwise be the rest of their circle, or lack a whole turn.
bool mat_poly_smooth_sweeps_by(const mat__curve_t &arc, double turn);

// A closed polygon of the entries that are not ignored.
int32_t mat_poly_from_edge_array(const mat_smooth_edges_t &edges, mat__cont_rec_t **l_poly);
