// Distances from a double-precision contour.
//
// The searches are local on purpose: they measure the edges in the index cells that the other object's box meets, and
// do not widen when those are empty. The kernels measure in whole units.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "kernel/dist/dist.h"

namespace {

// Of nearly equal distances the first one holds.
void keep_shorter(mat_dcont_distance_t &best, const mat_dcont_distance_t &found) {
    // Distance and points are replaced together. As best starts at MAT_FAR, the first real
    // measurement is taken.
    if (found.dist < best.dist - MAT_SAME) best = found;
}

int32_t mat_dcont_edge_distance(const mat__dcont_edge_t &edge1, const mat__dcont_edge_t &edge2,
                                mat_dcont_distance_t &best) {
    // Rounding can bring two edges closer than their boxes by this many units.
    constexpr double KERNEL_SLACK = 2 * ARC_SLACK;
    // The bound tightens as best shrinks, so a short distance found early spares the later pairs
    // their exact measurement.
    if (boxes_apart(edge1.limits, edge2.limits, best.dist + KERNEL_SLACK)) return 0;

    const mat__dseg_t seg1 = edge1.seg(), seg2 = edge2.seg();
    mat_dcont_distance_t found;
    // The first point belongs to edge1 in every branch. The mixed kernel takes the segment first,
    // so when edge1 is the arc both the edges and the point arguments are exchanged.
    mat__dpoint_t *on1 = &found.points[0], *on2 = &found.points[1];
    if (edge1.is_arc && edge2.is_arc) {
        TRY(mat_dist_dcurve2dcurve(&edge1.curve, &edge2.curve, on1, on2, &found.dist));
    } else if (edge1.is_arc) {
        TRY(mat_dist_dseg2dcurve(&seg2, &edge1.curve, on2, on1, &found.dist));
    } else if (edge2.is_arc) {
        TRY(mat_dist_dseg2dcurve(&seg1, &edge2.curve, on1, on2, &found.dist));
    } else {
        TRY(mat_dist_dseg2dseg(&seg1, &seg2, on1, on2, &found.dist));
    }
    keep_shorter(best, found);
    return 0;
}

// From the edges of the outer contour around the inner one to all edges of the inner one.
int32_t inclusion_distance(const mat__dcont_t &outer, const mat__dcont_t &inner, mat_dcont_distance_t &distance) {
    mat_ind_list around;
    TRY(mat_dcont_find_box(outer, inner.limits, around));
    for (const int32_t i : around) {
        // Walking the chain rather than the array leaves out the removed edges.
        for (int32_t j = inner.first; j >= 0; j = inner.edge(j).next)
            TRY(mat_dcont_edge_distance(outer.edge(i), inner.edge(j), distance));
    }
    return 0;
}

int32_t distance_to_edge(const mat__dcont_t &dcont, const mat__dcont_edge_t &edge, mat_dcont_distance_t &distance) {
    mat_ind_list around;
    // The list comes from whole cells, so it can hold edges outside the box; they are measured
    // like the others.
    TRY(mat_dcont_find_box(dcont, edge.limits, around));
    for (const int32_t i : around)
        TRY(mat_dcont_edge_distance(edge, dcont.edge(i), distance));
    return 0;
}

int32_t area_distance(const mat__dcont_t &dcont, const mat__shape_t &shape, mat__dcont_relation_t relation,
                      mat_dcont_distance_t &distance) {
    mat__dcont_t outline;
    // Shapes with an area become a contour themselves, which reduces the task to contour against
    // contour.
    TRY(mat_dcont_add_outline(shape, MAT_COP_OP_UNION, outline));
    TRY(mat_dcont_distance(dcont, outline, relation, distance));
    // Finding nothing nearby is an error here, whereas a segment, curve or point then just keeps
    // MAT_FAR.
    CHECK_AS(distance.is_near(), "ok");
    return 0;
}

}  // namespace

int32_t mat_dcont_distance(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, mat__dcont_relation_t relation,
                           mat_dcont_distance_t &distance) {
    distance = {};
    // No points are determined in this case; they keep their default values and only the distance
    // is meaningful.
    if (boundaries_meet(relation)) {
        distance.dist = 0;
        return 0;
    }
    // The outer contour goes first, because only its edges are filtered by the box of the other
    // one. Filtering the inner edges by the outer box would drop nothing useful.
    if (relation == DCONT_RELATION_1_IN_2) return inclusion_distance(dcont2, dcont1, distance);
    if (relation == DCONT_RELATION_2_IN_1) return inclusion_distance(dcont1, dcont2, distance);

    // For the remaining relations each contour is filtered by the limits of the other. If either
    // list is empty, the distance stays at MAT_FAR.
    mat_ind_list edges1, edges2;
    TRY(mat_dcont_find_box(dcont1, dcont2.limits, edges1));
    TRY(mat_dcont_find_box(dcont2, dcont1.limits, edges2));
    for (const int32_t i : edges1) {
        for (const int32_t j : edges2)
            TRY(mat_dcont_edge_distance(dcont1.edge(i), dcont2.edge(j), distance));
    }
    return 0;
}

int32_t mat_dcont_point_distance_within(const mat__dcont_t &dcont, const mat__dpoint_t &point, double dist_max,
                                        mat_dcont_distance_t &distance) {
    // A value below zero by no more than rounding passes here and is raised to 0 for the box.
    CHECK_AS(dist_max >= -MAT_SAME, "( (dist_max)-(0) >= -0.000001 )");

    distance = {};
    mat_ind_list around;
    // The maximum only chooses the cells to search. An edge in those cells can be farther away
    // than dist_max and is still reported, so callers must compare the distance themselves.
    TRY(mat_dcont_find_box(dcont, box_around(point, std::max(dist_max, 0.0)), around));
    for (const int32_t i : around) {
        const mat__dcont_edge_t &edge = dcont.edge(i);
        const mat__dseg_t seg = edge.seg();
        // The first point is the query point itself; the kernel fills in the second one and the
        // distance.
        mat_dcont_distance_t found = {MAT_FAR, {point, {}}};
        TRY(edge.is_arc ? mat_dist_dpt2dcurve(&point, &edge.curve, &found.points[1], &found.dist)
                        : mat_dist_dpt2dseg(&point, &seg, &found.points[1], &found.dist));
        keep_shorter(distance, found);
    }
    return 0;
}

int32_t mat_dcont_shape_distance(const mat__dcont_t &dcont, const mat__shape_t &shape, mat__dcont_relation_t relation,
                                 mat_dcont_distance_t &distance) {
    distance = {};
    const auto &s = shape.s;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_POINT:
        // With a reach of 0 only the edges in the cells at the point itself are measured.
        return mat_dcont_point_distance_within(dcont, to_dpoint(s.point), 0, distance);
    case MAT_SHAPE_SEG:
        return distance_to_edge(dcont, mat_dcont_seg_edge(to_dpoint(s.seg.ps), to_dpoint(s.seg.pe)), distance);
    case MAT_SHAPE_CURVE:
        // The radius is derived from the start point and the centre.
        return distance_to_edge(dcont, mat_dcont_arc_edge(to_dcurve(s.curve), point_dist(s.curve.ps, s.curve.pc)),
                                distance);
    // These types all go on to the outline below, the only path on which the relation matters.
    case MAT_SHAPE_LINE:
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
    case MAT_SHAPE_RECT:
    case MAT_SHAPE_ARC:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_CONT:
    case MAT_SHAPE_NULL:
        break;
    }
    return area_distance(dcont, shape, relation, distance);
}

int32_t mat_dcont_near_test(const mat__dcont_t &dcont, const mat__shape_t &shape, int32_t max_dist,
                            mat__dcont_relation_t relation, double &dist, bool &is_near) {
    CHECK_AS(relation != DCONT_RELATION_NONE, "rel != rel");

    // Every relation other than outside and apart means a shared point or containment, which
    // counts as near at distance 0. The inclusion distances are therefore not reached from here.
    is_near = relation != DCONT_RELATION_POINT_OUTSIDE && relation != DCONT_RELATION_APART;
    dist = is_near ? 0 : MAT_FAR;
    // Without a positive reach nothing is measured, and dist stays at MAT_FAR instead of giving
    // the real gap.
    if (is_near || max_dist <= 0) return 0;

    mat_dcont_distance_t distance;
    TRY(mat_dcont_shape_distance(dcont, shape, relation, distance));
    dist = distance.dist;
    // The limit itself counts as near: with max_dist 10, a distance of 10 plus half of MAT_SAME
    // passes and 10.5 does not, though dist still reports it.
    is_near = distance.is_near() && dist - max_dist <= MAT_SAME;
    return 0;
}
