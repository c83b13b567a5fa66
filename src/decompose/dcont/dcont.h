// Double-precision contours behind integer handles: graphs of segments and arcs that can be cut into simple faces,
// combined and measured without rounding in between.
//
// A region is split into pieces that are monotone in y like this:
//
//     mat_dcont_holder dcont;
//     TRY(mat_dcont_create(dcont.dcd));
//     TRY(mat_dcont_add_contour(island, dcont.dcd));
//     TRY(mat_dcont_split_curves(dcont.dcd));
//     TRY(mat_dcont_cut(dcont.dcd, true));
//     TRY(mat_dcont_split_polys(dcont.dcd, max_edges));
//     mat_dcont_polys pieces;
//     TRY(mat_dcont_get_polys(dcont.dcd, pieces));
//
// The decomposition uses these functions, mat_dcont_retrace_cont and mat_dcont_fix_bad_holes. The others are a tested
// toolbox that no exported function reaches yet. Seven files serve it alone: dcont_boolean.cpp, dcont_combine.cpp,
// dcont_distance.cpp, dcont_intersect.cpp, dcont_levels.cpp, dcont_query.cpp and dcont_relation.cpp.
//
// Every function returns a status and throws nothing. A bad handle gives MAT_DCONT_ERR_ARGUMENT. Edges that do not close
// into faces give MAT_DCONT_ERR_TOPOLOGY; the same region mostly succeeds when it is rotated. After a failed change a
// contour is only fit to be freed. Results replace what the output held. All lengths are in board units.
#pragma once

#include "decompose/dcont/dcont_types.h"
#include "mat/cop.h"
#include "mat/dist.h"

// ---- Life cycle ----

// Handles are numbered from 50000, the lowest free one first; 0 stands for no contour.
int32_t mat_dcont_create(int32_t &dcd);
bool mat_dcont_is_valid(int32_t dcd);

// Handle 0 is allowed.
int32_t mat_dcont_free(int32_t dcd);

// The copy of a contour without edges is handle 0.
int32_t mat_dcont_dup(int32_t source_dcd, int32_t &dcd);

// Frees a handle at the end of its scope.
struct mat_dcont_holder : mat_no_copy {
    int32_t dcd = 0;
    ~mat_dcont_holder() { mat_dcont_free(dcd); }
    int32_t release() { return std::exchange(dcd, 0); }
};

// ---- Loading and cutting ----

// Loads a contour or a checked polygon into a handle that has no edges yet. Its polygons become the faces, in their
// order and direction. Arcs that rise at most one unit above their chord become segments.
int32_t mat_dcont_add_contour(const mat__cont_rec_t *cont, int32_t dcd);

// Splits the arcs where they pass an axis direction. The two cutting functions below rely on that.
int32_t mat_dcont_split_curves(int32_t dcd);

// Cuts horizontally through the interior from every vertex, or, with `selected`, from those where the boundary does not
// simply pass upwards or downwards. The faces then have no holes and are monotone in y; they need not be convex.
int32_t mat_dcont_cut(int32_t dcd, bool selected);

// Cuts monotone faces of more than max_edges edges into horizontal bands of at most so many, but of four where the limit
// is lower; below 1 it does nothing. The limit holds once edges that continue each other are joined.
int32_t mat_dcont_split_polys(int32_t dcd, int32_t max_edges);

// ---- Reading. Faces that are at most one unit high after rounding are left out. ----

// The faces as bare islands, smoothed by 800 units where that keeps their area.
int32_t mat_dcont_get_polys(int32_t dcd, mat_dcont_polys &polys);

// The faces nested into a contour in inherited order; null when there are none.
int32_t mat_dcont_get_cont(int32_t dcd, mat_cont_holder &cont);

// The faces as a contour in which each island is followed by its holes, outer levels first; null when there are none.
// Faces may touch, but not cross or coincide.
int32_t mat_dcont_get_cont_levels(int32_t dcd, mat_cont_holder &cont);

// The faces in their own order and direction, smoothed by `tol` where they have more than 8 edges. It is never null.
int32_t mat_dcont_get_cont_simplified(int32_t dcd, mat_cont_holder &cont, int32_t tol);

// A contour loaded and read back without smoothing. The result is always a contour, and not in inherited order.
int32_t mat_dcont_retrace_cont(const mat__cont_rec_t *cont, mat_cont_holder &out);

// The next face as an island. The cursor starts at -1, then holds the face's number, and is -1 again at the end, where
// the polygon is null. A handle supports one iteration at a time.
int32_t mat_dcont_get_next_poly(int32_t dcd, mat_cont_holder &poly, int32_t &cursor);

// The same with the face's edges and limits in doubles. A face that only rounding makes too low is returned too, with a
// null polygon.
int32_t mat_dcont_get_next_poly_shapes(int32_t dcd, mat_cont_holder &poly, int32_t &cursor, mat_dcont_dshapes &dshapes,
                                       mat__dlimits_t &limits);

// Each cut once, as a segment from left to right.
int32_t mat_dcont_get_diagonals(int32_t dcd, mat_dcont_dshapes &dshapes);

// Whether a cut runs between the ends of a horizontal segment.
int32_t mat_dcont_has_cut(int32_t dcd, const mat__dshape_t &dshape, bool &flag);

int32_t mat_dcont_get_limits(int32_t dcd, mat__dlimits_t &limits);

// The edges that meet at a vertex, without cuts; none when the point is no vertex.
int32_t mat_dcont_get_vertex_info(int32_t dcd, const mat__dpoint_t &point, mat_vector<mat__dcont_vertex_info_t> &info);
int32_t mat_dcont_get_vertex_shapes(int32_t dcd, const mat__dpoint_t &point, mat_dcont_dshapes &dshapes);

// The edges in the index cells of a point or a window.
int32_t mat_dcont_get_point_dshapes(int32_t dcd, const mat__dpoint_t &point, mat_dcont_dshapes &dshapes);
int32_t mat_dcont_get_window_dshapes(int32_t dcd, const mat__dlimits_t &window, mat_dcont_dshapes &dshapes);

// ---- Combining ----

// A new handle with the union, intersection or difference (mat__cop_op_t). For a difference the second contour must have
// been loaded with its polygons reversed. The first stays as it is; the second is only fit to be freed afterwards. With
// an empty first contour the result is a copy of the second for a union, and otherwise handle 0.
int32_t mat_dcont_boolean_dup(int32_t dcd1, int32_t dcd2, int32_t op, int32_t &dcd);

// Combines one or more operands in list order. The result is smoothed by the setup's prec_a, or by 800 units when the
// setup is null. Segments are intersected on rounded ends, so from the third operand on this can fail on valid input.
int32_t mat_dcont_contourize(const mat__cop_shape_t *operands, int32_t num, mat_cont_holder &cont,
                             const mat__cop_setup_t *setup);

// Replaces a contour in inherited order when it has holes that meet other polygons in exactly two points, both on one
// edge: these holes are subtracted from their islands. A contour in another order gives MAT_CONT_ERR_ARGUMENT.
int32_t mat_dcont_fix_bad_holes(mat_cont_holder &cont);

// ---- Intersections and relations ----

// Appends the points where edges of the two meet; with first_only it stops as soon as the set holds a point.
int32_t mat_dcont_intersect_handles(int32_t dcd1, int32_t dcd2, mat__ip_t &ip, bool first_only);

// The same points with their edges. A point at a vertex is listed on both edges that meet there.
int32_t mat_dcont_get_intersections(int32_t dcd1, int32_t dcd2, mat_dcont_int_points &int_points);

int32_t mat_dcont_get_point_relation(int32_t dcd, const mat__dpoint_t &point, mat__dcont_point_rel_t &rel);

// A segment, also that of a line, is judged by its ends alone. Point polygons are refused.
int32_t mat_dcont_get_shape_relation(const mat__shape_t &shape, int32_t dcd, mat__dcont_relation_t &relation);

// ---- Distances. They are measured in whole units, to the edges in the index cells that the other object's box meets. ----

// The points lie on the first and on the second contour, but the other way round for DCONT_RELATION_1_IN_2.
int32_t mat_dcont_relation_distance(int32_t dcd1, int32_t dcd2, mat_dcont_distance_t &distance,
                                    mat__dcont_relation_t &relation);

// Whether a shape comes within max_dist of the region. The distance is 0 when they overlap, and MAT_FAR when nothing was
// measured. A shape with an area whose cells hold no edge is refused, unless max_dist is at most 0.
int32_t mat_dcont_shape_near_distance(int32_t dcd, const mat__shape_t &shape, int32_t max_dist, int32_t &dist,
                                      bool &is_near);

// The same as a distance record, which is negative for inclusion. It is filled when the shape is near; a point that is
// near is refused.
int32_t mat_dcont_shape_dist(int32_t dcd, const mat__shape_t &shape, int32_t max_dist, mat__dist_t &mat_dist,
                             bool &is_near);

// The distance to the edges around a point, or to those around the square that reaches dist_max from it. It is MAT_FAR
// when there are none, and it may exceed dist_max.
int32_t mat_dcont_point_distance(int32_t dcd, const mat__dpoint_t &point, double &dist);
int32_t mat_dcont_point_distance_max(int32_t dcd, const mat__dpoint_t &point, double dist_max, double &dist);

// The distance record of two shapes with an area in DIST_MODE_FULL. Other shapes and modes leave it untouched.
int32_t mat_dcont_cont_relation(const mat__shape_t &shape1, const mat__shape_t &shape2, mat__dist_t &mat_dist,
                                int32_t dist_mode, bool &is_near);
