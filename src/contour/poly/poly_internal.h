// Polygons: the parts of this folder, and what they share with each other and with the modules above.
//
//   file                   what is true after it
//   poly.cpp               Edges are chained: each but the last ends where the next one starts. Limits and top hold
//                          them.
//   poly_close.cpp         The last edge meets the first, and the polygon is known to be an island or a hole.
//   poly_split_arcs.cpp    No arc sweeps more than half a turn.
//   poly_edges.cpp         No edge runs straight back over the one before; edges are scaled and chained again.
//   poly_move.cpp          The polygon is offset, turned or scaled.
//   poly_simplify.cpp      The same outline, or nearly the same, has fewer edges; poly_smooth.h explains smoothing.
//   poly_repair.cpp        No coordinate is out of range or off the grid; spikes and short edges are marked.
//   poly_convert.cpp       The polygon is a list of points or of straight edges, made with poly_points.cpp.
//   poly_shapes.cpp        Shapes are the edges of a polygon, and are known to be a legal one.
//   poly_area.cpp, poly_measure.cpp, poly_self_int.cpp answer questions and change nothing.
#pragma once

#include "mat/poly.h"

// ---- Building and lists ----

// Appends one edge without rounding its arc. Where two edges reach the same top, one of them is moved a little.
int32_t mat_poly_add_edge_tie(mat__cont_rec_t **poly_p, mat__cont_rec_t *edge);

// Chains the last edge to the first and finishes the limits, without direction.
int32_t mat_poly_close_limits(mat__cont_rec_t *poly);

// The limits of one edge. With `round` an arc's centre is derived again first.
int32_t mat_poly_edge_limits(mat__cont_rec_t *edge, bool round, mat__limits_t &limits);

// Gives an edge its end, and then does the same.
int32_t mat_poly_end_edge(mat__cont_rec_t *edge, mat__point_t end, bool round, mat__limits_t &limits);

// Makes an arc consistent and rounds its three points; r is its radius.
int32_t mat_poly_recentre_arc(mat__curve_t &arc, double &r);

// The same for an edge; a segment stays.
int32_t mat_poly_recentre_edge(mat__cont_rec_t *edge);

// Removes, in place, the segments that are shorter than 3 units on both axes. Limits and top are not renewed.
int32_t mat_vec_drop_tiny_segs(mat__cont_rec_t *poly);

int32_t mat_poly_list_add(mat__poly_list_t *list, mat__cont_rec_t *poly);
int32_t mat_poly_list_truncate(int32_t start, mat__poly_list_t *list);

// A closed polygon of these edges, each given by its start point.
int32_t mat_poly_from_edges(mat__cont_rec_t *edges, int32_t n, mat__cont_rec_t **result);

// ---- Wide arcs ----

// A quick test without angles: true only for an arc that surely sweeps less than half a turn.
bool mat_poly_is_plainly_narrow(const mat__curve_t &arc);

// Whether an arc sweeps more than half a turn. Splitting gives its two halves, or one copy of any other edge.
bool mat_poly_is_wide_arc(const mat__curve_t &arc);
int32_t mat_poly_split_big_curve(const mat__cont_rec_t *edge, mat__cont_rec_t *e1, mat__cont_rec_t *e2, int32_t *ne);

// Whether two neighbouring arcs about one centre may become one: not where it would near half a turn.
bool mat_poly_arcs_joinable(const mat__curve_t &arc1, const mat__curve_t &arc2);

// Whether splitting may move an edge a little so that a polygon has a single top. That can make neighbours overlap.
enum class mat_top_ties_t {
    BREAK,
    KEEP
};

// A copy of a closed polygon in which every arc of more than half a turn is two.
int32_t mat_poly_split_wide_arcs(const mat__cont_rec_t *in_poly, mat_top_ties_t ties, mat__cont_rec_t **out_poly);

// The same for all polygons of a contour, which is replaced if there is such an arc.
int32_t mat_cont_split_wide_arcs(mat__cont_rec_t **cont_p, mat_top_ties_t ties, uint8_t *split_p);

// ---- Measures and edges ----

// The sum over the edges, positive for a clockwise polygon.
int32_t mat_poly_signed_area(const mat__cont_rec_t *poly, double &area);

int32_t mat_poly_merge_foldbacks(mat__cont_rec_t *poly);

// Gives each edge the start of the next one as its end.
int32_t mat_poly_rechain_edges(mat__cont_rec_t *poly);

struct mat_poly_scaling_t {
    double x, y;
    mat__point_t about;
};

// Scales an edge, which stays as it was when it would leave the coordinate range. The second one reverses the sense of
// an arc that the scaling mirrors.
int32_t mat_poly_scale_edge(mat__cont_rec_t &edge, const mat_poly_scaling_t &by);
int32_t mat_poly_scale_edge_mirror(mat__cont_rec_t &edge, const mat_poly_scaling_t &by);

// ---- Points for a display ----

// A growing array of points and how it is filled. An array begins with `num` 0.
struct mat_poly_gui_t {
    bool is_relative;           // each point but the first is stored as its distance from the one before
    double dev;                 // of chords from their arc; a point no farther than this from the last one is left out
    const mat__trans_t *trans;  // may be null
    const mat__limits_t *view;  // an arc whose circle lies outside it is drawn coarsely; may be null
    mat__point_t *&points;
    int32_t &num, &alloc;
    mat__point_t last = {};  // absolute
};

int32_t mat_poly_gui_add_point(mat_poly_gui_t &gui, const mat__point_t &point);
int32_t mat_poly_gui_add_arc(mat_poly_gui_t &gui, const mat__curve_t &arc);

// ---- Transforms ----

// Shrink a polygon by 10 units, and by -dist units in one attempt that keeps nearly collinear vertices.
int32_t mat_poly_shrink_10(mat__cont_rec_t *poly, mat__cont_rec_t **out_poly_p);
int32_t mat_poly_shrink_nosimp(mat__cont_rec_t *poly, int32_t dist, mat__cont_rec_t **out_poly_p);

// Turn a polygon clockwise about a point, the second one by the direction of a segment.
int32_t mat_poly_rotate_sincos(mat__cont_rec_t *poly, const mat__point_t *pc, double sin_fi, double cos_fi);
int32_t mat_poly_rotate_dir(mat__cont_rec_t *poly, const mat__point_t *pc, const mat__seg_t *seg);

// Scales a polygon about (x, y). One that would hardly grow is only moved.
int32_t mat_poly_scale(mat__cont_rec_t *poly, double scale_x, double scale_y, int32_t x, int32_t y);

enum mat_poly_relation_t {
    MAT_POLY_1_IN_2 = 1,
    MAT_POLY_2_IN_1 = 2,
    MAT_POLY_APART = 4
};

// How two polygons lie that do not cross.
int32_t mat_poly_relation(mat__cont_rec_t *poly1, mat__cont_rec_t *poly2, mat_poly_relation_t &relation);

// ---- Hull ----

// Of n points, counter-clockwise from the leftmost one. The pointers are reordered, the hull's come first; entry n is
// needed for a copy of the first. Returns the number of hull points.
int32_t mat_cont_conv_hull(const mat__point_t **points, int32_t n);
