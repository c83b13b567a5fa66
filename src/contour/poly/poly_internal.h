// Polygons: what the files of this folder share.
#pragma once

#include "mat/poly.h"

// ---- Building and lists ----

// Appends one edge without rounding its arc, with the rule for ties at the top.
int32_t mat_poly_add_edge_tie(mat__cont_rec_t **poly_p, mat__cont_rec_t *edge);

// Chains the last edge to the first and finishes the limits, without direction.
int32_t mat_poly_close_limits(mat__cont_rec_t *poly);

// Limits of one edge; with `round` an arc's centre is derived again first.
int32_t mat_poly_edge_limits(mat__cont_rec_t *edge, uint8_t round, mat__limits_t *limits);

// The same after the edge got its end.
int32_t mat_poly_end_edge(mat__cont_rec_t *edge, const mat__point_t *end, uint8_t round, mat__limits_t *limits);

// A quick test without angles: true only for an arc that surely sweeps less than half a turn.
bool mat_poly_is_plainly_narrow(const mat__curve_t &arc);

// Whether an arc sweeps more than half a turn, and its two halves (e2 may be null: only the count is wanted).
bool mat_poly_is_wide_arc(const mat__curve_t &arc);
int32_t mat_poly_split_big_curve(const mat__cont_rec_t *edge, mat__cont_rec_t *e1, mat__cont_rec_t *e2, int32_t *ne);

// Whether splitting may move an edge a little so that a polygon has a single top. That can make neighbours overlap.
enum class mat_top_ties {
    BREAK,
    KEEP
};

// A copy of a closed polygon in which every arc of more than half a turn is two.
int32_t mat_poly_split_wide_arcs(const mat__cont_rec_t *in_poly, mat_top_ties ties, mat__cont_rec_t **out_poly);

// The same for all polygons of a contour, which is replaced if there is such an arc.
int32_t mat_cont_split_wide_arcs(mat__cont_rec_t **cont_p, mat_top_ties ties, uint8_t *split_p);

// Makes an arc consistent and rounds its three points; a segment stays.
int32_t mat_poly_recentre_edge(mat__cont_rec_t *edge);

// Removes, in place, the segments that are shorter than 3 units on both axes. Limits and top are not renewed.
int32_t mat_vec_drop_tiny_segs(mat__cont_rec_t *poly);

int32_t mat_poly_list_add(mat__poly_list_t *list, mat__cont_rec_t *poly);
int32_t mat_poly_list_truncate(int32_t start, mat__poly_list_t *list);

// A closed polygon of these edges, each given by its start point.
int32_t mat_poly_from_edges(mat__cont_rec_t *edges, int32_t n, mat__cont_rec_t **result);

// ---- Measures and edges ----

// The sum over the edges, positive for a clockwise polygon.
int32_t mat_poly_signed_area(const mat__cont_rec_t *poly, uint8_t exact, double *area);
double mat_poly_area_term_seg(const mat__point_t *ps, const mat__point_t *pe);
int32_t mat_poly_area_term_exact(const mat__cont_rec_t *edge, double *term);
int32_t mat_poly_area_term_caps(const mat__cont_rec_t *edge, double *term);

int32_t mat_poly_log_edge(const mat__cont_rec_t *edge);

// An arc split at the axis directions into 1 to 5 pieces, and a full circle into 4.
int32_t mat_poly_arc_quadrant_pieces(const mat__cont_rec_t *edge_in, mat__cont_rec_t *curves, int32_t *n_curve_p);
int32_t mat_poly_circle_quarters(const mat__cont_rec_t *edge, mat__cont_rec_t *curves, int32_t *n);
int32_t mat_poly_shape_inside(const mat__shape_t *shape, mat__cont_rec_t *poly, uint8_t *ok_p);
int32_t mat_poly_merge_foldbacks(mat__cont_rec_t *poly);
int32_t mat_poly_scale_edge(const mat__cont_rec_t *edge, double sx, double sy, int32_t x0, int32_t y0,
                            mat__cont_rec_t *out);
int32_t mat_poly_scale_edge_mirror(const mat__cont_rec_t *edge, double sx, double sy, int32_t x0, int32_t y0,
                                   mat__cont_rec_t *out);
int32_t mat_poly_set_arc_radius(mat__dcurve_t *dcurve, double old_r, double new_r);
int32_t mat_poly_rechain_edges(mat__cont_rec_t *poly);

// Whether two neighbouring arcs about one centre may become one: not where it would near half a turn.
bool mat_poly_arcs_joinable(const mat__cont_rec_t *arc1, const mat__cont_rec_t *arc2);

// ---- Points for a display ----

// Into a growing array; a point hardly away from the one before is left out. An array begins with *num 0.
int32_t mat_poly_gui_add_point(uint8_t relative, const mat__trans_t *trans, double dev, mat__point_t **points,
                               int32_t *num, int32_t *alloc, const mat__point_t *point);

// An arc whose circle lies outside the box is drawn coarsely; trans and box may be null.
int32_t mat_poly_gui_add_arc(uint8_t relative, const mat__trans_t *trans, const mat__limits_t *box, double dev,
                             mat__point_t **points, int32_t *num, int32_t *alloc, const mat__cont_rec_t *edge);

// ---- Transforms ----

int32_t mat_poly_shrink_10(mat__cont_rec_t *poly, mat__cont_rec_t **out_poly_p);
int32_t mat_poly_shrink_nosimp(mat__cont_rec_t *poly, int32_t dist, mat__cont_rec_t **out_poly_p);
int32_t mat_poly_rotate_sincos(mat__cont_rec_t *poly, const mat__point_t *pc, double sin_fi, double cos_fi);
int32_t mat_poly_rotate_dir(mat__cont_rec_t *poly, const mat__point_t *pc, const mat__seg_t *seg);
int32_t mat_poly_scale(mat__cont_rec_t *poly, double scale_x, double scale_y, int32_t x, int32_t y);
int32_t mat_poly_relation(mat__cont_rec_t *poly1, mat__cont_rec_t *poly2, int32_t *relation);

// ---- Hull ----

// Of n points, counter-clockwise from the leftmost one. The pointers are reordered, the hull's come first; entry n is
// needed for a copy of the first. Returns the number of hull points.
int32_t mat_cont_conv_hull(const mat__point_t **points, int32_t n);
