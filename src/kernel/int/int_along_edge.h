// Where a segment or an arc crosses a contour, in order along it.
//
// Intersecting it with each contour edge is not enough: a vertex belongs to two edges, and may be crossed or only
// touched. These are the stages:
//
//     stage                    file                what is true after it
//     walk_t                   int_along_edge.cpp  The contour's edges have been intersected in turn.
//     mat_int_vertex_class     int_vertex.cpp      Each point at a vertex is a crossing or a touch, or has been left to
//                                                  the next edge. The walk asks for this.
//     mat_int_sort_along_edge  int_along_edge.cpp  The points are ordered from the start on.
//     remove_pairs             int_along_edge.cpp  Two crossings in one place, which are a touch, are gone.
//     mat_int_keep_changes     int_sides.cpp       Where rounding may have decided, each point has the inside before it
//                                                  and the outside behind it, or the other way round.
//     mat_int_start_side       int_sides.cpp       The first crossing has told on which side the start lies.
//
// All stages throw when there is no memory.
#pragma once

#include "kernel/base/memory.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "kernel/int/int.h"

constexpr int32_t MAT_INT_SAME_POINT = 4;  // units; closer points count as one

inline bool mat_int_coincide(const mat__point_t &a, const mat__point_t &b) {
    return within(a, b, MAT_INT_SAME_POINT);
}

inline double mat_int_seg_cross(const mat__seg_t &a, const mat__seg_t &b) {
    return cross(between(a.ps, a.pe), between(b.ps, b.pe));
}

// A point at a contour edge's end counts with the next edge, unless the contour turns back there: then it is a touch,
// which is reported for both edges and recognised later as a pair of equal points.
struct mat_int_vertex_t {
    bool crosses = true;
    bool touches = false;
    bool at_end = false;  // near the end of the edge at all
};

// Classifies a point q of the contour edge `cur`, which `next` follows. `s` is the segment that crosses them, or the
// arc's tangent.
int32_t mat_int_vertex_class(const mat__seg_t &s, const mat__cont_rec_t &cur, const mat__cont_rec_t &next,
                             const mat__point_t &q, mat_int_vertex_t &vertex);

// What the walk has seen besides the points.
struct mat_int_seen_t {
    const mat__cont_rec_t *first_crossed = nullptr;  // the contour edge that is crossed closest to the start
    bool hit_vertex = false;
    bool hit_start = false;             // the edge's own
    mat_vector<mat__point_t> doubtful;  // points at which rounding may decide whether the contour is crossed
    mat_vector<mat__seg_t> followed;    // contour edges that a segment runs along
};

// Keeps the crossings among the points from an index on. `in_pair` marks those that were touches at first sight.
int32_t mat_int_keep_changes(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, mat__ip_t &ip, int32_t from,
                             mat_int_seen_t &seen, const mat_vector<uint8_t> &in_pair);

// `inout` is a mat__clip_rel_t, and stays as it is where nothing tells. The points are crossings alone, or touches too.
int32_t mat_int_start_side(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, const mat_int_seen_t &seen,
                           const mat__ip_t &ip, int32_t from, bool with_touches, int32_t &inout);
