// Questions about shapes: where points lie, which way edges run, what a corner looks like.
//
// A point and a region pass through these stages of query_inside.cpp:
//
//     stage                         what is true after it
//     box_holds                     Only polygons whose boxes hold the point are left. A hole index finds them in a
//                                   plane with many holes.
//     mat_query_ray_cross_seg,      The ray from the point toward larger x has been crossed with each edge: an arc as
//     mat_query_ray_cross_dcurve    its chord, and as the region between the chord and the arc.
//     inside()                      The point is inside when the number of crossings is odd, or on the boundary.
//
// Two shapes and their corner pass through these stages of query_corner.cpp:
//
//     stage                         what is true after it
//     corner_t                      The directions in which both shapes leave the corner are known.
//     cross_end_lines               Shapes that don't join have a corner all the same: arcs are cut to the part beside
//                                   it, and the lines that continue the shapes cross in its apex.
//     answer, or close_...          The sides, seen from the apex, have given the angle or the closing segment.
//
// Questions about one arc need a single step, and stand in query_arc.cpp. Whole shapes are measured, compared and
// recognised in query.cpp, which also constructs points and segments.
#pragma once

#include <span>

#include "kernel/base/records.h"
#include "mat/query.h"

// ---- Points in regions (query_inside.cpp) ----

// The crossings of the ray that have been found so far. A point on the boundary ends the count.
struct mat_query_crossings_t {
    uint32_t count = 0;
    bool on_boundary = false;
    bool inside() const { return on_boundary || count % 2 == 1; }
};

int32_t mat_query_point_in_outline(const mat__outline_t &outline, const mat__point_t &point, bool &inside);

// The crossings with a chain of segments and curves. Its arcs are made consistent in place.
int32_t mat_query_dpoint_in_dshapes(const mat__dpoint_t &point, std::span<mat__dshape_t> chain,
                                    mat_query_crossings_t &crossings);

// ---- Points on edges (query_arc.cpp) ----

// Whether an arc runs past a point of its circle. The exported tests compare coordinates. An end that rounding took off
// the circle then hides the flat stretch beside it, of a thousand units and more on a large circle; here the direction
// from the centre counts too.
bool mat_query_on_curve(const mat__point_t &point, const mat__curve_t &curve);
bool mat_query_on_dcurve(const mat__dpoint_t &point, const mat__dcurve_t &curve);

// The same by the direction from the centre alone, however near an end the point lies.
bool mat_query_in_dcurve_sector(const mat__dpoint_t &point, const mat__dcurve_t &curve);

bool mat_query_dpoint_on_dseg(const mat__dpoint_t &point, const mat__dseg_t &seg);

// ---- Kinds and directions of edges ----

enum mat_query_kind_t {
    MAT_QUERY_DOT,
    MAT_QUERY_VERTICAL,
    MAT_QUERY_HORIZONTAL,
    MAT_QUERY_SLANTED
};

inline mat_query_kind_t mat_query_seg_kind(const mat__seg_t &seg) {
    return static_cast<mat_query_kind_t>((seg.pe.y != seg.ps.y) + 2 * (seg.pe.x != seg.ps.x));
}

inline mat_query_kind_t mat_query_line_kind(const mat__line_t &line) {
    return mat_query_seg_kind(line.seg);
}

// Whether an arc of a polygon bulges out of the material: clockwise on an island, counter-clockwise on a hole.
inline bool mat_query_curve_sense(const mat__curve_t &curve, const mat__cont_rec_t *poly) {
    return curve.flags.cw == is_island(poly);
}

// The directions, in hours on a clock face, in which an edge leaves its two ends.
struct mat_query_clock_dirs_t {
    double start, end;
};

// The centre of a segment is not read. An edge without a direction fails: a segment with equal ends, or an arc with an
// end in its centre.
int32_t mat_query_edge_clock_dirs(const mat__dcurve_t &edge, bool is_arc, mat_query_clock_dirs_t &dirs);

// ---- Parts of arcs ----

// Cuts an arc to a short sweep from its start.
void mat_query_curve_tail(mat__curve_t &curve);

// Cuts an arc to a largest sweep at one of its ends.
enum class mat_query_keep_t {
    START,
    END
};
void mat_query_curve_cut(mat__curve_t &curve, mat_query_keep_t kept, double largest);
