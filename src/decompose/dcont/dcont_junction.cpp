// Spikes at the junctions of edges.
//
// Where an arc and its neighbour meet in a cusp, rounding the centre can make them cross a second time:
//
//     before ------x--------v       The thin loop between the vertex v and the crossing x has the wrong direction, so
//     after  __.-'' ''---''         the tracer would take it for a face. The vertex moves to x.
//
// Intersecting edges that are nearly tangent is ill-conditioned, and the kernels snap x onto v. But v is known to lie
// on both, so x is its mirror image in their common axis of symmetry.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/dcont_internal.h"

namespace {

constexpr double MAX_CUSP_VERSINE = 0.001;  // 1 - cos of the angle between the edges, which is about 2.56 degrees

mat__dpoint_t unit(const mat__dpoint_t &v) {
    return unit_dir(v.x, v.y);
}

// The other point that an arc's circle shares with the line or circle of a second edge through the vertex.
mat__dpoint_t second_crossing(const mat__dcont_edge_t &arc, const mat__dcont_edge_t &other,
                              const mat__dpoint_t &vertex) {
    const mat__dpoint_t across_axis =
        unit(other.is_arc ? left_normal(other.curve.pc - arc.curve.pc) : other.curve.pe - other.curve.ps);
    return vertex + 2 * dot(arc.curve.pc - vertex, across_axis) * across_axis;
}

// Whether a point of an edge's line or circle lies between its ends, and on neither.
bool lies_within(const mat__dcont_edge_t &edge, const mat__dpoint_t &point) {
    const double along = mat_dcont_length_to(edge, point);
    return along > 0 && along < mat_dcont_edge_length(edge) && !same_dpoint(point, edge.curve.pe);
}

mat__dpoint_t heading_at(const mat__dcont_edge_t &edge, const mat__dpoint_t &point) {
    return edge.is_arc ? tangent_at(edge.curve, point) : edge.curve.pe - edge.curve.ps;
}

bool is_cusp(const mat__dcont_edge_t &before, const mat__dcont_edge_t &after) {
    if (!before.is_arc && !after.is_arc) return false;
    if (before.is_arc && after.is_arc && before.curve.flags.cw != after.curve.flags.cw) return false;
    if (!same_dpoint(before.curve.pe, after.curve.ps) || same_dpoint(before.curve.ps, after.curve.pe)) return false;

    const mat__dpoint_t back = -heading_at(before, before.curve.pe), ahead = heading_at(after, after.curve.ps);
    if (same_dpoint(back, {}) || same_dpoint(ahead, {})) return false;
    return 1 - dot(unit(back), unit(ahead)) < MAX_CUSP_VERSINE;
}

mat__dcont_edge_t with_ends(const mat__dcont_edge_t &edge, const mat__dpoint_t &ps, const mat__dpoint_t &pe) {
    return edge.is_arc ? mat_dcont_arc_edge({ps, pe, edge.curve.pc, edge.curve.flags}, edge.r)
                       : mat_dcont_seg_edge(ps, pe);
}

}  // namespace

void mat_dcont_trim_junction(mat__dcont_edge_t &before, mat__dcont_edge_t &after) {
    if (!is_cusp(before, after)) return;

    const mat__dpoint_t vertex = before.is_arc ? second_crossing(before, after, before.curve.pe)
                                               : second_crossing(after, before, before.curve.pe);
    if (!lies_within(before, vertex) || !lies_within(after, vertex)) return;

    before = with_ends(before, before.curve.ps, vertex);
    after = with_ends(after, vertex, after.curve.pe);
}
