// The points that the boundaries of two double-precision contours have in common, the pieces into which they divide the
// edges, and on which side of the other boundary such a piece lies.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "kernel/int/int.h"

namespace {

// The segment kernel rounds, so a crossing can miss a vertex by this many units on each axis.
constexpr double SNAP_REACH = 1;

// The edge that goes on from a start backwards, or from an end forwards; -1 when there is none.
int32_t neighbour_at(const mat__dcont_t &dcont, int32_t np) {
    if (np < 0) return -1;
    const mat__dcont_cp_t &own = dcont.point(np);
    for (const mat__dcont_cp_t &cp : dcont.vertex_of(own)) {
        if (cp.is_start != own.is_start) return cp.nlocal_edge;
    }
    return -1;
}

// Moves the points at vertices of one contour exactly onto them, and lists each on both edges that meet there.
int32_t mat_dcont_snap_points(const mat__dcont_t &dcont, int32_t which, mat_dcont_int_points &points) {
    mat_vector<mat_vector<size_t>> on_edge(points.empty() ? 0 : dcont.local_edges.size());
    for (size_t k = 0; k < points.size(); ++k)
        on_edge[points[k].edge[which]].push_back(k);

    for (size_t k = 0; k < points.size(); ++k) {
        const mat__dcont_edge_t &edge = dcont.edge(points[k].edge[which]);
        const bool at_start = same_dpoint(points[k].pt, edge.curve.ps);
        if (edge.is_closed() || (!at_start && !same_dpoint(points[k].pt, edge.curve.pe))) continue;

        const mat__dpoint_t vertex = points[k].pt = at_start ? edge.curve.ps : edge.curve.pe;
        const int32_t neighbour = neighbour_at(dcont, at_start ? edge.ps : edge.pe);
        CHECK_AS(neighbour >= 0, at_start ? "nps >= 0" : "npe >= 0", MAT_DCONT_ERR_INCONSISTENT);

        mat_vector<size_t> &there = on_edge[neighbour];
        const auto offset_of = [&](size_t i) {
            return std::max(std::fabs(points[i].pt.x - vertex.x), std::fabs(points[i].pt.y - vertex.y));
        };
        const auto closest = std::ranges::min_element(there, {}, offset_of);
        if (closest != there.end() && offset_of(*closest) < SNAP_REACH) {
            points[*closest].pt = vertex;
            continue;
        }
        mat__dcont_int_point_t added = points[k];
        added.edge[which] = neighbour;
        there.push_back(points.size());
        points.push_back(added);
    }
    return 0;
}

// Divides an edge at the points on it. A point that rounding put beyond an end divides nothing.
int32_t split_edge(const mat__dcont_edge_t &edge, std::span<mat__dcont_int_point_t> points, mat_dcont_edges &pieces) {
    const auto length_to = [&](const mat__dcont_int_point_t &p) { return mat_dcont_length_to(edge, p.pt); };
    std::ranges::sort(points, {}, [&](const auto &p) { return std::tuple(length_to(p), p.pt.x, p.pt.y); });

    bool at_start = false, at_end = false;
    mat__dpoint_t from = edge.curve.ps;
    for (const mat__dcont_int_point_t &p : points) {
        const bool is_end = same_dpoint(p.pt, edge.curve.pe);
        at_start |= same_dpoint(p.pt, edge.curve.ps);
        at_end |= is_end;
        if (is_end || same_dpoint(p.pt, from) || length_to(p) <= 0 || length_to(p) >= mat_dcont_edge_length(edge))
            continue;
        TRY(mat_dcont_edge_piece(edge, from, p.pt, pieces.emplace_back()));
        from = p.pt;
    }
    if (pieces.empty()) {
        pieces.push_back(edge);
    } else {
        TRY(mat_dcont_edge_piece(edge, from, edge.curve.pe, pieces.emplace_back()));
    }

    for (mat__dcont_edge_t &piece : pieces)
        piece.start_crosses = piece.end_crosses = true;
    pieces.front().start_crosses = at_start;
    pieces.back().end_crosses = at_end;
    return 0;
}

}  // namespace

int32_t mat_dcont_intersect_edges(const mat__dcont_edge_t &edge1, const mat__dcont_edge_t &edge2, mat__ip_t &ip) {
    const mat__dseg_t seg1 = edge1.seg(), seg2 = edge2.seg();
    if (edge1.is_arc && edge2.is_arc) return mat_int_dcurve2dcurve(edge1.curve, edge2.curve, ip, 1);
    if (edge1.is_arc) return mat_int_dseg2dcurve_radius(seg2, edge1.curve, edge1.r, ip, 1);
    if (edge2.is_arc) return mat_int_dseg2dcurve_radius(seg1, edge2.curve, edge2.r, ip, 1);
    return mat_int_dseg2dseg_rounded(seg1, seg2, ip, 1);
}

int32_t mat_dcont_intersections(const mat__dcont_t &dcont1, const mat__dcont_t &dcont2, mat_dcont_int_points &points) {
    points.clear();
    mat_ip_holder set;
    mat__ip_t *ip = nullptr;
    TRY(set.ready(4, &ip));
    TRY(each_close_pair(dcont1, dcont2, [&](int32_t e1, int32_t e2) {
        ip->num = 0;
        TRY(mat_dcont_intersect_edges(dcont1.edge(e1), dcont2.edge(e2), *ip));
        for (int32_t i = 0; i < ip->num; ++i)
            points.push_back({ip->dpt[i], {e1, e2}});
        return 0;
    }));
    TRY(mat_dcont_snap_points(dcont1, 0, points));
    return mat_dcont_snap_points(dcont2, 1, points);
}

int32_t mat_dcont_splits_of(const mat__dcont_t &dcont, int32_t which, mat_dcont_int_points points,
                            mat_vector<mat_dcont_split_t> &splits) {
    const auto edge_of = [&](const mat__dcont_int_point_t &p) { return p.edge[which]; };
    std::ranges::sort(points, {}, edge_of);
    for (auto from = points.begin(); from != points.end();) {
        const int32_t edge = edge_of(*from);
        const auto to = std::ranges::upper_bound(from, points.end(), edge, {}, edge_of);
        splits.push_back({edge, {}});
        TRY(split_edge(dcont.edge(edge), {from, to}, splits.back().pieces));
        from = to;
    }
    return 0;
}

int32_t mat_dcont_classify_edge(const mat__dcont_edge_t &edge, const mat__dcont_t &other,
                                mat__dcont_point_rel_t &where) {
    mat__dcont_point_rel_t start = DCONT_REL_BOUNDARY, end = DCONT_REL_BOUNDARY;
    if (!edge.start_crosses) TRY(mat_dcont_point_relation(other, edge.curve.ps, start));
    if (!edge.end_crosses) TRY(mat_dcont_point_relation(other, edge.curve.pe, end));
    CHECK_AS(start != DCONT_REL_INSIDE || end != DCONT_REL_OUTSIDE, "!(bv1 == 0 && bv2 == 1)");
    CHECK_AS(start != DCONT_REL_OUTSIDE || end != DCONT_REL_INSIDE, "!(bv1 == 1 && bv2 == 0)");

    where = start == DCONT_REL_BOUNDARY ? end : start;
    if (where == DCONT_REL_BOUNDARY) TRY(mat_dcont_point_relation(other, mat_dcont_edge_midpoint(edge), where));
    return 0;
}
