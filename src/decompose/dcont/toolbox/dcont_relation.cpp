// How a shape or a second contour lies relative to a double-precision contour.
//
// Two contours whose boundaries do not meet are told apart by one point of each. Where they meet, the edges that take
// part are divided at the common points: pieces on both sides of the other boundary mean a crossing, and pieces on one
// side a touch. A stroke is its skeleton together with the distance that the skeleton keeps from the boundary.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "kernel/base/shapes.h"
#include "kernel/query/query.h"

namespace {

using relation_t = mat__dcont_relation_t;
using place_t = mat__dcont_point_rel_t;

// ---- Two contours ----

// The sides of the other boundary on which pieces were found.
struct sides_t {
    bool inside = false, outside = false;
};

int32_t sides_of_pieces(const mat__dcont_t &dcont, int32_t which, const mat__dcont_t &other,
                        const mat_dcont_int_points &points, sides_t &sides) {
    mat_vector<mat_dcont_split_t> splits;
    TRY(mat_dcont_splits_of(dcont, which, points, splits));
    for (const mat_dcont_split_t &split : splits) {
        for (const mat__dcont_edge_t &piece : split.pieces) {
            place_t where;
            TRY(mat_dcont_classify_edge(piece, other, where));
            sides.inside |= where == DCONT_REL_INSIDE;
            sides.outside |= where == DCONT_REL_OUTSIDE;
        }
        if (sides.inside && sides.outside) break;
    }
    return 0;
}

// The side of the first edge that does not seem to run along the other boundary.
int32_t side_of_first_edge(const mat__dcont_t &dcont, const mat__dcont_t &other, place_t &where) {
    where = DCONT_REL_BOUNDARY;
    for (int32_t i = dcont.first; i >= 0 && where == DCONT_REL_BOUNDARY; i = dcont.edge(i).next)
        TRY(mat_dcont_classify_edge(dcont.edge(i), other, where));
    return 0;
}

// Which contour holds the other, when they touch and their interiors meet. The first edges decide. Whole edges can all
// touch at their ends and midpoints, as those of an inscribed circle do; the pieces at the touches decide then.
int32_t touching_inclusion(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, bool pieces1_inside,
                           relation_t &relation) {
    place_t rel_start1, rel_start2;
    TRY(side_of_first_edge(dcont1, dcont2, rel_start1));
    if (rel_start1 == DCONT_REL_INSIDE || (rel_start1 == DCONT_REL_BOUNDARY && pieces1_inside)) {
        relation = DCONT_RELATION_1_IN_2_TOUCH;
        return 0;
    }
    TRY(side_of_first_edge(dcont2, dcont1, rel_start2));
    CHECK_AS(rel_start2 != DCONT_REL_OUTSIDE, "rel_start1 == DCONT_REL_INSIDE || rel_start2 == DCONT_REL_INSIDE");
    relation = DCONT_RELATION_2_IN_1_TOUCH;
    return 0;
}

int32_t mat_dcont_relation_refine(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2,
                                  const mat_dcont_int_points &points, relation_t &relation) {
    sides_t sides1, sides2;
    TRY(sides_of_pieces(dcont1, 0, dcont2, points, sides1));
    if (sides1.inside == sides1.outside) {
        relation = sides1.inside ? DCONT_RELATION_CROSS : DCONT_RELATION_EQUAL;
        return 0;
    }

    // A boundary that stays outside the second contour may still run around it.
    if (sides1.outside) TRY(sides_of_pieces(dcont2, 1, dcont1, points, sides2));
    if (sides1.inside || (sides2.inside && !sides2.outside))
        return touching_inclusion(dcont1, dcont2, sides1.inside, relation);
    relation = sides2.inside ? DCONT_RELATION_CROSS : DCONT_RELATION_TOUCH;
    return 0;
}

int32_t mat_dcont_relation_apart(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, relation_t &relation) {
    place_t rel_start1, rel_start2;
    TRY(mat_dcont_point_relation(dcont2, dcont1.edge(dcont1.first).curve.ps, rel_start1));
    CHECK(rel_start1 != DCONT_REL_BOUNDARY);
    if (rel_start1 == DCONT_REL_INSIDE) {
        relation = DCONT_RELATION_1_IN_2;
        return 0;
    }
    TRY(mat_dcont_point_relation(dcont1, dcont2.edge(dcont2.first).curve.ps, rel_start2));
    relation = rel_start2 == DCONT_REL_INSIDE ? DCONT_RELATION_2_IN_1 : DCONT_RELATION_APART;
    return 0;
}

// ---- A shape and a contour ----

int32_t outline_relation(const mat__shape_t &shape, const mat__dcont_t &dcont, bool refine, relation_t &relation) {
    mat__dcont_t outline;
    TRY(mat_dcont_add_outline(shape, MAT_COP_OP_UNION, outline));
    return mat_dcont_records_relation(outline, dcont, refine, relation);
}

// The relation of something that lies wholly where one of its points lies.
relation_t relation_by_place(place_t where, relation_t on_boundary) {
    if (where == DCONT_REL_BOUNDARY) return on_boundary;
    return where == DCONT_REL_INSIDE ? DCONT_RELATION_1_IN_2 : DCONT_RELATION_APART;
}

relation_t touching(relation_t clear) {
    if (clear == DCONT_RELATION_1_IN_2) return DCONT_RELATION_1_IN_2_TOUCH;
    return clear == DCONT_RELATION_APART ? DCONT_RELATION_TOUCH : clear;
}

// The ends decide, and the midpoint when both lie on the boundary. Crossings in between are not searched.
int32_t mat_dcont_seg_relation(const mat__seg_t &seg, const mat__dcont_t &dcont, relation_t &relation) {
    const mat__dpoint_t ps = to_dpoint(seg.ps), pe = to_dpoint(seg.pe);
    place_t start, end;
    TRY(mat_dcont_point_relation(dcont, ps, start));
    TRY(mat_dcont_point_relation(dcont, pe, end));
    if (start != DCONT_REL_BOUNDARY && end != DCONT_REL_BOUNDARY) {
        relation = start == end ? relation_by_place(start, DCONT_RELATION_CROSS) : DCONT_RELATION_CROSS;
        return 0;
    }
    place_t where = start == DCONT_REL_BOUNDARY ? end : start;
    if (where == DCONT_REL_BOUNDARY) TRY(mat_dcont_point_relation(dcont, midpoint(ps, pe), where));
    relation = touching(relation_by_place(where, DCONT_RELATION_CROSS));
    return 0;
}

int32_t mat_dcont_curve_relation(const mat__curve_t &curve, const mat__dcont_t &dcont, relation_t &relation) {
    const mat__dcont_edge_t arc = mat_dcont_arc_edge(to_dcurve(curve), point_dist(curve.ps, curve.pc));
    mat_ip_holder set;
    mat__ip_t *ip = nullptr;
    TRY(set.ready(4, &ip));
    mat_ind_list candidates;
    TRY(mat_dcont_find_box(dcont, arc.limits, candidates));
    for (const int32_t i : candidates) {
        TRY(mat_dcont_intersect_edges(arc, dcont.edge(i), *ip));
        if (ip->num == 0) continue;
        relation = DCONT_RELATION_CROSS;
        return 0;
    }

    place_t start;
    TRY(mat_dcont_point_relation(dcont, arc.curve.ps, start));
    relation = relation_by_place(start, DCONT_RELATION_NONE);
    return 0;
}

// A point, segment or curve drawn with a round pen of radius r.
int32_t stroke_relation(const mat__shape_t &skeleton, double r, const mat__dcont_t &dcont, relation_t &relation) {
    relation_t rel_skeleton;
    TRY(mat_dcont_shape_relation(skeleton, dcont, false, rel_skeleton));
    CHECK_AS(rel_skeleton != DCONT_RELATION_NONE, "rel_skeleton != rel_skeleton");
    if (skeleton.type == MAT_SHAPE_POINT)
        rel_skeleton = relation_by_place(static_cast<place_t>(rel_skeleton), DCONT_RELATION_CROSS);

    relation = DCONT_RELATION_CROSS;
    if (boundaries_meet(rel_skeleton)) return 0;
    mat_dcont_distance_t clearance;
    TRY(mat_dcont_shape_distance(dcont, skeleton, rel_skeleton, clearance));
    if (clearance.dist >= r - MAT_SAME) relation = same(clearance.dist, r) ? touching(rel_skeleton) : rel_skeleton;
    return 0;
}

int32_t mat_dcont_line_relation(const mat__line_t *line, const mat__dcont_t &dcont, bool refine, relation_t &relation) {
    CHECK(line->w.r > 0);

    TRY(stroke_relation(shape_of(line->seg), line->w.r, dcont, relation));
    if (line->w.cap == MAT_CAP_ROUND || relation == DCONT_RELATION_CROSS) return 0;
    return outline_relation(shape_of(*line), dcont, refine, relation);
}

}  // namespace

int32_t mat_dcont_point_relation(const mat__dcont_t &dcont, const mat__dpoint_t &point, mat__dcont_point_rel_t &rel) {
    rel = DCONT_REL_OUTSIDE;
    if (boxes_apart(dcont.limits, box_around(point), 1.0)) return 0;

    mat_dcont_dshapes edges;
    TRY(mat_dcont_get_dshapes(dcont, {point.x, point.y, std::max(point.x, dcont.limits.x_max), point.y}, edges));
    if (edges.empty()) return 0;

    mat_query_crossings_t crossings;
    TRY(mat_query_dpoint_in_dshapes(point, edges, crossings));
    rel = crossings.on_boundary ? DCONT_REL_BOUNDARY : crossings.inside() ? DCONT_REL_INSIDE : DCONT_REL_OUTSIDE;
    return 0;
}

int32_t mat_dcont_relation(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, const mat_dcont_int_points &points,
                           bool refine, relation_t &relation) {
    relation = DCONT_RELATION_APART;
    if (dcont1.empty() || dcont2.empty() || boxes_apart(dcont1.limits, dcont2.limits)) return 0;
    if (points.empty()) return mat_dcont_relation_apart(dcont1, dcont2, relation);
    if (refine) return mat_dcont_relation_refine(dcont1, dcont2, points, relation);
    relation = DCONT_RELATION_CROSS;
    return 0;
}

int32_t mat_dcont_records_relation(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, bool refine,
                                   relation_t &relation) {
    mat_dcont_int_points points;
    TRY(mat_dcont_intersections(dcont1, dcont2, points));
    return mat_dcont_relation(dcont1, dcont2, points, refine, relation);
}

int32_t mat_dcont_shape_relation(const mat__shape_t &shape, const mat__dcont_t &dcont, bool refine,
                                 relation_t &relation) {
    relation = DCONT_RELATION_NONE;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_POINT: {
        place_t where;
        TRY(mat_dcont_point_relation(dcont, to_dpoint(shape.s.point), where));
        relation = static_cast<relation_t>(where);
        return 0;
    }
    case MAT_SHAPE_SEG:
        return mat_dcont_seg_relation(shape.s.seg, dcont, relation);
    case MAT_SHAPE_CURVE:
        return mat_dcont_curve_relation(shape.s.curve, dcont, relation);
    case MAT_SHAPE_LINE:
        return mat_dcont_line_relation(&shape.s.line, dcont, refine, relation);
    case MAT_SHAPE_ARC:
        CHECK_AS(shape.s.arc.w.r > 0, "arc->w.r > 0");
        return stroke_relation(shape_of(*arc_curve(&shape.s.arc)), shape.s.arc.w.r, dcont, relation);
    case MAT_SHAPE_CIRCLE:
        CHECK_AS(shape.s.circle.r > 0, "circle->r > 0");
        return stroke_relation(shape_of(shape.s.circle.pc), shape.s.circle.r, dcont, relation);
    case MAT_SHAPE_SQUARE:
    case MAT_SHAPE_RECT:
    case MAT_SHAPE_CONT:
        return outline_relation(shape, dcont, refine, relation);
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
    FAIL_CHECK("shape->type != shape->type");
}
