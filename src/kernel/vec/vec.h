// Single edges: what other modules need of them besides the exports of mat/vec.h. A distance is positive to the left.
#pragma once

#include <optional>

#include "mat/cont.h"
#include "mat/vec.h"

// An offset by a distance treats edges that are shorter than this many units as points.
int32_t mat_vec_shortest_edge(double dist);

// ---- Edges changed; `shortest` is the length of a chord below which an arc becomes a segment ----

int32_t mat_vec_offset_edge_impl(const mat__cont_rec_t &edge, double dist, int32_t shortest, mat__cont_rec_t &moved);
int32_t mat_vec_trim_edge_impl(const mat__cont_rec_t &edge, const mat__point_t &pt, bool at_start, int32_t shortest,
                               mat__cont_rec_t &trimmed);

// Gives an arc whose ends were moved a centre that fits them, or turns it into a segment when it is too short.
int32_t mat_vec_fix_curve_edge(mat__cont_rec_t &arc, int32_t shortest);

// A segment lengthened at one end; of an arc only the piece of its tangent that continues it there.
int32_t mat_vec_prolong_edge_impl(const mat__cont_rec_t &edge, double dist, bool at_start, mat__cont_rec_t &longer);

// ---- Two edges joined ----

// Where two segments meet after the first was lengthened at its end and the next at its start.
int32_t mat_vec_find_line_inter_impl(const mat__seg_t &first, const mat__seg_t &next, double reach, mat__ip_t &ip);

// The edge from the end of one offset edge to the start of the next: an arc that continues one of them without a kink,
// or a segment where there is none.
int32_t mat_vec_bridge_edges(const mat__cont_rec_t &first, const mat__cont_rec_t &last, mat__cont_rec_t &bridge);

// The point where a segment touches an arc without crossing it, if there is one.
int32_t mat_trans_seg_curve_tangent_point(const mat__seg_t &seg, const mat__curve_t &arc,
                                          std::optional<mat__point_t> &touch);

// ---- Measures ----

// The foot of the perpendicular from a point to the line of a segment, not rounded.
int32_t mat_vec_project_on_seg_d(const mat__point_t &pt, const mat__seg_t &seg, mat__dpoint_t &foot);

// The length along an edge from its start to a point on it; on a segment, plus 0.5.
int32_t mat_vec_edge_len_to_point(const mat__point_t &pt, const mat__cont_rec_t &edge, double &len);

// An edge drawn with a round pen.
mat__shape_t mat_vec_edge2wide_shape(const mat__cont_rec_t &edge, int32_t half_width);

// ---- Corners ----

// The bisector at b of the path from a over b to c, and the sine of the angle there.
int32_t mat_vec_split_equal_seg(const mat__point_t &a, const mat__point_t &b, const mat__point_t &c,
                                mat__seg_t &bisector);
int32_t mat_vec_corner_cross(const mat__point_t &a, const mat__point_t &b, const mat__point_t &c, double &sine);

// A side of a corner, and the hour of the clock at which it leaves that corner.
struct mat_vec_corner_side_t {
    double direction;
    bool is_arc, cw;
};

// The segment `line`, which leaves a corner in a direction, moved toward the other side and prolonged to the limits.
int32_t mat_vec_offset_line_in_lim(const mat__seg_t &line, double direction, const mat_vec_corner_side_t &other,
                                   double distance, const mat__limits_t &lim, mat__dseg_t &moved);
