// Edges and corners: offsets, trims, lengths, tangents.
#pragma once

#include "mat/cont.h"
#include "mat/vec.h"

// What an offset by a distance takes for a point: edges shorter than this many units.
int32_t mat_vec_shortest_edge(double dist);

// The exported forms of these, with the length below which an arc is kept as its chord.
int32_t mat_vec_offset_edge_impl(const mat__cont_rec_t *edge, double dist, int32_t shortest, mat__cont_rec_t *edge_p);
int32_t mat_vec_trim_edge_impl(const mat__cont_rec_t *edge, const mat__point_t *pt, uint8_t at_start, int32_t shortest,
                               mat__cont_rec_t *edge_p);

int32_t mat_vec_prolong_edge_impl(const mat__cont_rec_t *edge, double dist, uint8_t at_start, mat__cont_rec_t *edge_p);

// An arc whose chord or radius is too short becomes a segment, any other gets its centre again.
int32_t mat_vec_fix_curve_edge(mat__cont_rec_t *edge, int32_t shortest);
int32_t mat_vec_extend_seg(const mat__seg_t *seg, double dist, uint8_t at_end, mat__seg_t *seg_p);
int32_t mat_vec_find_line_inter_impl(const mat__seg_t *first, const mat__seg_t *next, double reach, mat__ip_t *ip);

// The circle through p1 and p2 with its centre on one of the normals there.
int32_t mat_vec_tangent_circle(const mat__point_t *p1, const mat__dpoint_t *n1, const mat__point_t *p2,
                               const mat__dpoint_t *n2, mat__dpoint_t *pc_p, double *r_p);

// The edge that joins the end of one offset edge to the start of the next.
int32_t mat_vec_bridge_edges(const mat__cont_rec_t *first, const mat__cont_rec_t *last, mat__cont_rec_t *bridge_p,
                             int32_t *n_edges_p);

int32_t mat_vec_project_on_seg_d(const mat__point_t *pt, const mat__seg_t *seg, mat__dpoint_t *pt_p, uint8_t *inside_p);

// From the edge's start to a point on it: along the edge, and straight.
int32_t mat_vec_edge_len_to_point(const mat__point_t *pt, const mat__cont_rec_t *edge, double *len);
int32_t mat_vec_start_dist_to_point(const mat__point_t *pt, const mat__cont_rec_t *edge, double *dist);

// The bisector at B of the path from A over B to C, and the size of the cross product of the directions there.
int32_t mat_vec_split_equal_seg(int32_t ax, int32_t ay, int32_t bx, int32_t by, int32_t cx, int32_t cy,
                                mat__seg_t *split);
int32_t mat_vec_corner_cross(int32_t ax, int32_t ay, int32_t bx, int32_t by, int32_t cx, int32_t cy, double *cp);

int32_t mat_vec_edge2wide_shape(const mat__cont_rec_t *edge, int32_t half_width, mat__shape_t *shape);

// A side of a corner, and the hour of the clock at which it leaves that corner.
struct mat_vec_corner_side_t {
    double direction;
    bool is_arc, cw;
};

// The segment `line`, which leaves a corner in a direction, moved toward the other side and prolonged to the limits.
int32_t mat_vec_offset_line_in_lim(const mat__seg_t &line, double direction, const mat_vec_corner_side_t &other,
                                   double distance, const mat__limits_t &lim, mat__dseg_t &moved);

// Whether a segment touches an arc, and where; whether a segment's line is tangent to a circle.
int32_t mat_trans_seg_curve_tangent_point(const mat__cont_rec_t *seg, const mat__cont_rec_t *curve, mat__point_t *tp_p,
                                          uint8_t *found);
int32_t mat_trans_dseg_dcircle_tangent(const mat__dseg_t *dseg, const mat__dcircle_t *dcircle, uint8_t *tangent);
