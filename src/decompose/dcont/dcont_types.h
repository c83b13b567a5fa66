// The values that the operations on double-precision contours hand out.
#pragma once

#include "kernel/base/holders.h"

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

using mat_dcont_dshapes = mat_vector<mat__dshape_t>;
using mat_dcont_polys = mat_vector<mat_cont_holder>;
