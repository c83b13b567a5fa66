// Operations on double-precision contours that no exported function reaches yet. They are tested like the rest, so that
// regions can be combined, compared and measured without rounding in between where an operation comes to need that.
//
//     dcont_read.cpp        lists what a contour holds
//     dcont_levels.cpp      nests its faces
//     dcont_combine.cpp     joins, intersects and subtracts contours, by means of dcont_boolean.cpp
//     dcont_query.cpp       finds common points, relations and distances behind handles, by means of
//                           dcont_intersect.cpp, dcont_relation.cpp and dcont_distance.cpp
//
// What dcont.h says of statuses, results and units holds here too.
#pragma once

#include "decompose/dcont/dcont_internal.h"
#include "mat/cop.h"
#include "mat/dist.h"

// Where a point lies.
enum mat__dcont_point_rel_t {
    DCONT_REL_NONE = 0,
    DCONT_REL_INSIDE = 1,
    DCONT_REL_OUTSIDE = 2,
    DCONT_REL_BOUNDARY = 3
};

// How a first object, a shape or a contour, lies relative to a second one, which is a contour.
enum mat__dcont_relation_t {
    DCONT_RELATION_NONE = 0,  // It could not be determined.
    DCONT_RELATION_POINT_INSIDE = DCONT_REL_INSIDE,
    DCONT_RELATION_POINT_OUTSIDE = DCONT_REL_OUTSIDE,
    DCONT_RELATION_POINT_BOUNDARY = DCONT_REL_BOUNDARY,
    DCONT_RELATION_APART = 4,
    DCONT_RELATION_TOUCH = 5,  // The boundaries touch, and the interiors do not meet.
    DCONT_RELATION_1_IN_2 = 6,
    DCONT_RELATION_2_IN_1 = 7,
    DCONT_RELATION_1_IN_2_TOUCH = 8,
    DCONT_RELATION_2_IN_1_TOUCH = 9,
    DCONT_RELATION_EQUAL = 10,  // The boundaries coincide wherever they meet.
    DCONT_RELATION_CROSS = 11
};

// One of the edges that meet at a vertex.
struct mat__dcont_vertex_info_t {
    int32_t np;           // the index of its contour point there
    int32_t nlocal_edge;  // the index of the edge
    double dir;           // the clock direction in which it leaves the vertex: 0 is +y, 3 is +x, 12 a full turn
    double r;             // the radius of an arc, or 0
    bool is_arc, cw, is_start;
};

// A point that two boundaries have in common, with the edge of each contour on which it lies.
struct mat__dcont_int_point_t {
    mat__dpoint_t pt;
    int32_t edge[2];
};
using mat_dcont_int_points = mat_vector<mat__dcont_int_point_t>;

// A distance in board units and the two points between which it was measured.
struct mat_dcont_distance_t {
    double dist = MAT_FAR;
    mat__dpoint_t points[2] = {};

    // The searches are local: nothing is measured when no edge lies in the cells around the other object.
    bool is_near() const { return dist < MAT_FAR; }
};

// ---- Reading. Faces that are at most one unit high after rounding are left out. ----

// The faces nested into a contour in inherited order; null when there are none.
int32_t mat_dcont_get_cont(int32_t dcd, mat_cont_holder &cont);

// The faces as a contour in which each island is followed by its holes, outer levels first; null when there are none.
// Faces may touch, but not cross or coincide.
int32_t mat_dcont_get_cont_levels(int32_t dcd, mat_cont_holder &cont);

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

// A new handle with the union, intersection or difference (mat__cop_op_t). For a difference the second contour must
// have been loaded with its polygons reversed. The first stays as it is; the second is only fit to be freed afterwards.
// With an empty first contour the result is a copy of the second for a union, and otherwise handle 0.
int32_t mat_dcont_boolean_dup(int32_t dcd1, int32_t dcd2, int32_t op, int32_t &dcd);

// Combines one or more operands in list order. The result is smoothed by the setup's prec_a, or by 800 units when the
// setup is null. Segments are intersected on rounded ends, so from the third operand on this can fail on valid input.
int32_t mat_dcont_contourize(const mat__cop_shape_t *operands, int32_t num, mat_cont_holder &cont,
                             const mat__cop_setup_t *setup);

// ---- Intersections and relations ----

// Appends the points where edges of the two meet; with first_only it stops as soon as the set holds a point.
int32_t mat_dcont_intersect_handles(int32_t dcd1, int32_t dcd2, mat__ip_t &ip, bool first_only);

// The same points with their edges. A point at a vertex is listed on both edges that meet there.
int32_t mat_dcont_get_intersections(int32_t dcd1, int32_t dcd2, mat_dcont_int_points &int_points);

int32_t mat_dcont_get_point_relation(int32_t dcd, const mat__dpoint_t &point, mat__dcont_point_rel_t &rel);

// A segment, also that of a line, is judged by its ends alone. Point polygons are refused.
int32_t mat_dcont_get_shape_relation(const mat__shape_t &shape, int32_t dcd, mat__dcont_relation_t &relation);

// ---- Distances. They are measured in whole units, to the edges in the index cells that the other object's box meets.
// ----

// The points lie on the first and on the second contour, but the other way round for DCONT_RELATION_1_IN_2.
int32_t mat_dcont_relation_distance(int32_t dcd1, int32_t dcd2, mat_dcont_distance_t &distance,
                                    mat__dcont_relation_t &relation);

// Whether a shape comes within max_dist of the region. The distance is 0 when they overlap, and MAT_FAR when nothing
// was measured. A shape with an area whose cells hold no edge is refused, unless max_dist is at most 0.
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

// ======== Between the files of the toolbox ========

// ---- Nesting (dcont_levels.cpp) ----

int32_t mat_dcont_to_cont_by_levels(const mat__dcont_t &dcont, mat_cont_holder &cont);

// ---- Common points (dcont_intersect.cpp) ----

// Appends the common points of two edges.
int32_t mat_dcont_intersect_edges(const mat__dcont_edge_t &edge1, const mat__dcont_edge_t &edge2, mat__ip_t &ip);

// Calls visit(edge index 1, edge index 2), which returns a status, for the pairs of edges whose boxes come close.
template <class Visit>
int32_t each_close_pair(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, Visit &&visit) {
    constexpr double REACH = 2;  // units; the kernels round and snap, so they find points a little outside the boxes
    mat_ind_list edges1, edges2;
    TRY(mat_dcont_find_box(dcont1, dcont2.limits, edges1));
    for (const int32_t e1 : edges1) {
        TRY(mat_dcont_find_box(dcont2, dcont1.edge(e1).limits, edges2));
        for (const int32_t e2 : edges2) {
            if (!boxes_apart(dcont1.edge(e1).limits, dcont2.edge(e2).limits, REACH)) TRY(visit(e1, e2));
        }
    }
    return 0;
}

int32_t mat_dcont_intersections(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, mat_dcont_int_points &points);

// An edge that meets the other boundary, and the pieces into which the common points divide it, in their order.
struct mat_dcont_split_t {
    int32_t edge;
    mat_dcont_edges pieces;
};

// The splits of the first (0) or second (1) contour of an intersection, by ascending edge. The record is not changed.
int32_t mat_dcont_splits_of(const mat__dcont_t &dcont, int32_t which, mat_dcont_int_points points,
                            mat_vector<mat_dcont_split_t> &splits);

// Where an edge lies that meets the other boundary at most at its ends, or runs along it.
int32_t mat_dcont_classify_edge(const mat__dcont_edge_t &edge, const mat__dcont_t &other,
                                mat__dcont_point_rel_t &where);

// ---- Boolean (dcont_boolean.cpp) ----

// The first record becomes the result. After MAT_DCONT_ERR_INCONSISTENT it still describes its old region.
int32_t mat_dcont_boolean(mat__dcont_t &dcont1, mat__dcont_t &dcont2, int32_t op);

// ---- Relations and distances (dcont_relation.cpp, dcont_distance.cpp) ----

int32_t mat_dcont_point_relation(const mat__dcont_t &dcont, const mat__dpoint_t &point, mat__dcont_point_rel_t &rel);

// Without `refine` all boundaries that meet count as crossing. The second function finds the common points itself.
int32_t mat_dcont_relation(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, const mat_dcont_int_points &points,
                           bool refine, mat__dcont_relation_t &relation);
int32_t mat_dcont_records_relation(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, bool refine,
                                   mat__dcont_relation_t &relation);
int32_t mat_dcont_shape_relation(const mat__shape_t &shape, const mat__dcont_t &dcont, bool refine,
                                 mat__dcont_relation_t &relation);

inline bool boundaries_meet(mat__dcont_relation_t relation) {
    return relation == DCONT_RELATION_TOUCH || relation >= DCONT_RELATION_1_IN_2_TOUCH;
}

// The points lie on the first and the second record; for DCONT_RELATION_1_IN_2 the other way round.
int32_t mat_dcont_distance(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, mat__dcont_relation_t relation,
                           mat_dcont_distance_t &distance);

// The first point lies on a point, segment or curve. A shape with an area is the second record of mat_dcont_distance.
int32_t mat_dcont_shape_distance(const mat__dcont_t &dcont, const mat__shape_t &shape, mat__dcont_relation_t relation,
                                 mat_dcont_distance_t &distance);
int32_t mat_dcont_point_distance_within(const mat__dcont_t &dcont, const mat__dpoint_t &point, double dist_max,
                                        mat_dcont_distance_t &distance);
int32_t mat_dcont_near_test(const mat__dcont_t &dcont, const mat__shape_t &shape, int32_t max_dist,
                            mat__dcont_relation_t relation, double &dist, bool &is_near);

template <class Work>
int32_t with_records(int32_t dcd1, int32_t dcd2, Work &&work) {
    mat__dcont_t *first = nullptr;
    TRY(mat_dcont_record_of(dcd1, first));
    return with_record(dcd2, [&](mat__dcont_t &second) { return work(*first, second); });
}
