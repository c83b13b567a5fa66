// How far the boundary of a shape, given as an outline, is from a contour or from another outline.
//
//     measure_edges    the closest edge, or the first that is touched; boxes leave out those too far away
//     measure_polys    the same with the question whether one lies inside the other, which edges alone can't decide
//     measure_indexed  for a contour with a hole index: its holes near the outline, and its first island
#define MAT_MODULE "mat/mat_dist"
#include "kernel/dist/dist.h"

#include "kernel/base/box_tree.h"
#include "kernel/base/holders.h"
#include "kernel/dist/dist_containment.h"
#include "kernel/query/query_inside.h"
#include "mat/cont.h"

namespace {

struct found_t : mat__dist_t {
    const mat__cont_rec_t *edge = nullptr;  // the contour's closest
};

found_t nothing() {
    return {{{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE}, nullptr};
}

// Boundaries that cross in a point which no pair of pieces has reported.
found_t crossing(const mat__point_t &at, const mat__cont_rec_t *edge) {
    return {{at, at, 0, 1, MAT_DIST_INC_NONE}, edge};
}

// A cheap test for edges that are out of reach of an outline's piece.
struct piece_t {
    mat__limits_t box;
    mat__dpoint_t start, normal;  // of the line through a segment; a normal of 0 is none

    piece_t(const mat__shape_t &piece) : start{}, normal{} {
        const auto &s = piece.s;
        switch (piece.type) {
        case MAT_SHAPE_POINT:
            box = box_around(s.point);
            return;
        case MAT_SHAPE_CURVE:
            box = close_box(s.curve);
            return;
        case MAT_SHAPE_CIRCLE:
            box = MAT_EVERYWHERE;
            return;  // what lies inside counts as well
        }
        box = rough_box(s.seg);
        start = to_dpoint(s.seg.ps);
        const double dx = s.seg.pe.x - start.x, dy = s.seg.pe.y - start.y;
        const double len = std::sqrt(dx * dx + dy * dy);
        if (len > 0) normal = {-dy / len, dx / len};
    }

    //     ___     The box of an edge is at least h - w from the line: h is the height of its middle m above
    //    |_m_|    the line, w half its width seen along the line.
    //      h
    //    -----
    bool is_farther(const mat__limits_t &edge, int64_t dist) const {
        if (!boxes_meet(box, grown_box(edge, dist))) return true;
        const double mx = (static_cast<double>(edge.x_min) + edge.x_max) / 2 - start.x;
        const double my = (static_cast<double>(edge.y_min) + edge.y_max) / 2 - start.y;
        const double w = (static_cast<double>(edge.x_max) - edge.x_min) / 2 * std::fabs(normal.x) +
                         (static_cast<double>(edge.y_max) - edge.y_min) / 2 * std::fabs(normal.y);
        return std::fabs(mx * normal.x + my * normal.y) - w > static_cast<double>(dist);
    }
};

struct question_t {
    const mat__outline_t &outline;
    const mat_vector<piece_t> &pieces;
    bool has_area;
    int32_t mode, bound;
    int32_t farthest = MAT_FAR;  // Larger distances need not be exact.

    bool meets_only() const { return mode == DIST_MODE_INT_ONLY; }
    // The edges asked for lie near this box.
    mat__limits_t reach() const {
        if (meets_only()) return outline.limits;
        return bound > 0 ? grown_box(outline.limits, bound) : MAT_EVERYWHERE;
    }
};

// ---- Edges ----

// `ps` is the point on the outline's piece, `pe` the one on the edge.
int32_t measure_piece(const mat__cont_rec_t &edge, const mat__shape_t &piece, int32_t mode, mat__dist_t *d) {
    const mat__seg_t *seg = &edge.e.seg;
    const mat__curve_t *curve = &edge.e.curve;
    const bool straight = is_seg(edge);
    const auto &s = piece.s;
    switch (piece.type) {
    case MAT_SHAPE_POINT:
        d->ps = s.point;
        return straight ? mat_dist_pt2seg_impl(&s.point, seg, &d->pe, &d->dist)
                        : mat_dist_pt2curve_impl(&s.point, curve, &d->pe, &d->dist);
    case MAT_SHAPE_SEG:
        return straight ? mat_dist_seg2seg(&s.seg, seg, mode, &d->ps, &d->pe, &d->dist, &d->intersect)
                        : mat_dist_seg2curve(&s.seg, curve, mode, &d->ps, &d->pe, &d->dist, &d->intersect);
    case MAT_SHAPE_CURVE:
        return straight ? mat_dist_seg2curve(seg, &s.curve, mode, &d->pe, &d->ps, &d->dist, &d->intersect)
                        : mat_dist_curve2curve(&s.curve, curve, mode, &d->ps, &d->pe, &d->dist, &d->intersect);
    case MAT_SHAPE_CIRCLE:
        if (straight && mode == DIST_MODE_INT_ONLY) return mat_dist_seg2circle_touch(seg, &s.circle, &d->intersect);
        TRY(straight ? mat_dist_seg2circle(seg, &s.circle, mode, &d->pe, &d->ps, &d->dist, &d->intersect, &d->inclusion)
                     : mat_dist_curve2circle(curve, &s.circle, mode, &d->pe, &d->ps, &d->dist, &d->intersect,
                                             &d->inclusion));
        d->inclusion = -d->inclusion;
    }
    return 0;
}

constexpr int32_t ENOUGH = -1;  // ends a walk: the outline is touched

// Of an edge inside a disc and one outside it both belong to the contour, so it crosses the disc.
int32_t take(const mat__dist_t &d, const mat__cont_rec_t &edge, found_t *best) {
    if (d.intersect || d.dist == 0) {
        *best = {d, &edge};
        best->intersect = 1;
        best->inclusion = MAT_DIST_INC_NONE;
        return ENOUGH;
    }
    const bool inside_before = best->dist < 0;
    if (best->dist != MAT_FAR && inside_before != (d.dist < 0)) {
        *best = crossing(inside_before ? best->pe : d.pe, &edge);
        return ENOUGH;
    }
    if (inside_before ? d.dist > best->dist : d.dist < best->dist) *best = {d, &edge};
    return 0;
}

int32_t measure_edges(const question_t &q, const mat_polys_t &polys, int32_t limit, found_t *best) {
    *best = nothing();
    const mat__limits_t reach = q.reach();
    int64_t farthest;  // what is farther away can't be the closest
    mat__limits_t near;
    auto set_near = [&] {
        // A disc first needs any edge, to learn whether edges lie inside or outside it.
        const bool needs_side = q.outline.s[0].type == MAT_SHAPE_CIRCLE && best->dist == MAT_FAR;
        const int32_t dist = q.meets_only() ? 0 : needs_side ? q.farthest : std::min(best->dist, limit);
        const bool any = dist < 0 || dist == MAT_FAR;  // inside a disc too, all count
        farthest = any ? UINT32_MAX : int64_t{dist} + MAT_DIST_SLACK + ARC_SLACK;
        near = grown_box(q.outline.limits, farthest);
    };
    set_near();

    auto measure_edge = [&](const mat__cont_rec_t &edge, const mat__limits_t &rough) {
        const mat__limits_t box = is_arc(edge) ? close_box(edge.e.curve) : rough;
        if (!boxes_meet(box, near)) return 0;
        for (int32_t i = 0; i < q.outline.num; ++i) {
            if (q.pieces[static_cast<size_t>(i)].is_farther(box, farthest)) continue;
            mat__dist_t d = nothing();
            TRY(measure_piece(edge, q.outline.s[i], q.mode, &d));
            const int32_t before = best->dist;
            if (const int32_t enough = take(d, edge, best)) return enough;
            if (best->dist != before) set_near();
        }
        return 0;
    };
    const int32_t status = polys.each([&](const mat__cont_rec_t *poly) {
        if (!boxes_meet(rough_box_of_poly(poly), reach) || !boxes_meet(box_of(poly), near)) return 0;
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if (!is_edge_rec(edge)) continue;
            const mat__limits_t rough = rough_box(edge);
            if (!boxes_meet(rough, near) || !boxes_meet(rough, reach)) continue;
            if (const int32_t ended = measure_edge(edge, rough)) return ended;
        }
        return 0;
    });
    return status == ENOUGH ? 0 : status;
}

int32_t a_point_of(const mat__outline_t &outline, mat__point_t *point) {
    const mat__shape_t &first = outline.s[0];
    switch (first.type) {
    case MAT_SHAPE_POINT:
        *point = first.s.point;
        return 0;
    case MAT_SHAPE_SEG:
        *point = first.s.seg.ps;
        return 0;
    case MAT_SHAPE_CURVE:
        *point = first.s.curve.ps;
        return 0;
    case MAT_SHAPE_CIRCLE:
        *point = {sat_i32(int64_t{first.s.circle.pc.x} + first.s.circle.r), first.s.circle.pc.y};
        return 0;
    }
    FAIL_CHECK("outline->s[0].type != outline->s[0].type");
    return 0;
}

// The distance to the nearest of a sample of the vertices: the closest edge is no farther away.
int32_t sampled_distance(const mat__point_t &point, const mat_polys_t &polys) {
    constexpr int32_t EDGES_PER_SAMPLE = 16;
    double least = double{MAT_FAR} * MAT_FAR;
    polys.each([&](const mat__cont_rec_t *poly) {
        for (int32_t i = 0; i < poly->e.poly.nedge; i += EDGES_PER_SAMPLE) {
            const mat__dpoint_t way = to_dpoint(poly[2 + i].e.seg.ps) - to_dpoint(point);
            if (is_edge_rec(poly[2 + i])) least = std::min(least, way.x * way.x + way.y * way.y);
        }
        return 0;
    });
    return int_len(std::sqrt(least));
}

// In a large contour the search starts with a limit, so that boxes reject most edges from the first on.
int32_t measure_edges(const question_t &q, const mat_polys_t &polys, found_t *best) {
    int32_t limit = q.farthest;
    constexpr int32_t MANY = 100;
    if (limit == MAT_FAR && !q.meets_only() && rec_count(polys.cont) > MANY) {
        mat__point_t point;
        TRY(a_point_of(q.outline, &point));
        limit = sampled_distance(point, polys);
    }
    TRY(measure_edges(q, polys, limit, best));
    if (best->dist > limit && limit < q.farthest && !best->intersect)  // a bound left out that vertex's edges
        return measure_edges(q, polys, std::min(q.farthest, best->dist), best);
    return 0;
}

// ---- Insides ----

// Inside an island the outline may still cover a hole.
int32_t find_covered_hole(const question_t &q, const mat_polys_t &polys, found_t *result) {
    const int32_t status = polys.each([&](const mat__cont_rec_t *poly) {
        if (is_island(poly) || !boxes_meet(box_of(poly), q.outline.limits)) return 0;
        if (poly->e.poly.nedge < 1) return 0;
        CHECK_AS(is_edge_rec(poly[2]), "0");
        const mat__point_t vertex = poly[2].e.seg.ps;
        int32_t covered;
        TRY(mat_query_point_in_outline(&q.outline, &vertex, &covered));
        if (!covered) return 0;
        *result = crossing(vertex, poly + 2);
        return ENOUGH;
    });
    return status == ENOUGH ? 0 : status;
}

int32_t measure_polys(const question_t &q, const mat_polys_t &polys, found_t *result) {
    TRY(measure_edges(q, polys, result));
    if (result->intersect || rec_count(polys.cont) == 2) return 0;
    if (result->dist < 0 && !box_holds(q.outline.limits, box_of(polys.cont))) {
        *result = crossing(result->pe, result->edge);  // a bound left out the edges outside the disc
        return 0;
    }

    // For a disc, each edge measurement includes containment, unless only intersection is tested.
    const bool decided_by_edges = result->dist < 0 || (q.outline.s[0].type == MAT_SHAPE_CIRCLE && !q.meets_only());
    mat__point_t point;
    int32_t inside;
    TRY(a_point_of(q.outline, &point));
    TRY(mat__query_point_in_cont(polys.cont, &point, &inside));
    if (inside) {
        result->dist = -std::abs(result->dist);
        result->inclusion = MAT_DIST_INC_1_IN_2;
        if (q.has_area && !q.meets_only()) TRY(find_covered_hole(q, polys, result));
    } else if (q.has_area && !decided_by_edges && boxes_meet(polys.cont[1].e.lim.limits, q.outline.limits)) {
        mat_sides_t sides;
        TRY(sides.ask(
            polys, [&](const mat__point_t &p, int32_t *in) { return mat_query_point_in_outline(&q.outline, &p, in); }));
        if (sides.differ) {
            *result = crossing(result->ps, result->edge);
        } else if (sides.first) {
            result->dist = -result->dist;
            result->inclusion = MAT_DIST_INC_2_IN_1;
        }
    }
    if (q.meets_only() && result->inclusion != MAT_DIST_INC_NONE) result->dist = -1;
    return 0;
}

// ---- Contours with a hole index ----

// What the near holes say: the closest, or one that the outline covers. Decided: it touches a hole, or lies in one.
int32_t measure_holes(question_t q, const mat__cont_rec_t *cont, const mat_near_holes &holes, found_t *result,
                      bool *decided) {
    *result = nothing();
    *decided = false;
    for (const int32_t h_ind : holes) {
        CHECK(h_ind > 2 && h_ind < ((cont)->e.hdr.nrec));
        if (!is_poly_rec(cont[h_ind])) continue;
        const mat__limits_t &box = cont[h_ind + 1].e.lim.limits;
        const bool one_in_other = box_holds(q.outline.limits, box) || box_holds(box, q.outline.limits);
        q.farthest = one_in_other ? MAT_FAR : result->dist;

        found_t hole;
        TRY(measure_polys(q, {cont + h_ind}, &hole));
        if (hole.intersect || hole.inclusion == MAT_DIST_INC_1_IN_2) {
            *result = hole;
            if (!hole.intersect) result->dist = -hole.dist;
            result->inclusion = MAT_DIST_INC_NONE;
            *decided = true;
            return 0;
        }
        if (hole.inclusion == MAT_DIST_INC_2_IN_1) {
            *result = crossing(hole.ps, hole.edge);
            return 0;
        }
        if (hole.dist < result->dist) *result = hole;
    }
    return 0;
}

int32_t measure_indexed(const question_t &q, const mat__cont_rec_t *cont, found_t *result) {
    static mat_near_holes holes;
    const mat__limits_t &box = q.outline.limits, &limits = box_of(cont);
    const bool all_near = q.meets_only() || q.bound > 0;
    int32_t around = q.meets_only() ? 0 : q.bound > 0 ? q.bound : MAT_CELL;

    const bool one_island = behind_first_island(cont) == cont->e.hdr.nrec;
    if (one_island && !(limits.x_min < box.x_min && limits.y_min < box.y_min && box.x_max < limits.x_max &&
                        box.y_max < limits.y_max)) {
        return measure_polys(q, {cont + 2}, result);
    }
    found_t island = nothing();
    for (bool first = true;; first = false) {
        TRY(holes.find(cont, grown_box(box, around)));
        if (one_island) {
            bool decided;
            TRY(measure_holes(q, cont, holes, result, &decided));
            if (decided) return 0;
            if (first) TRY(measure_polys(q, {cont + 2}, &island));
            if (island.inclusion != MAT_DIST_INC_1_IN_2) {
                *result = island;
                return 0;
            }
            if (result->intersect) return 0;
            if (result->dist < -island.dist) {
                result->dist = -result->dist;
                result->inclusion = MAT_DIST_INC_1_IN_2;
            } else {
                *result = island;
            }
        } else {
            TRY(measure_polys(q, {cont, &holes}, result));
        }
        // A hole farther away than the search went may be closer than what was found.
        const int32_t dist = std::abs(result->dist);
        if (all_near || result->intersect || dist <= around) return 0;
        around = std::min(dist, sat_i32(int64_t{4} * around));
    }
}

}  // namespace

int32_t mat_dist_outline2cont(const mat__outline_t *outline, uint8_t has_area, const mat__cont_rec_t *cont,
                              int32_t mode, int32_t bound, mat__dist_t *mat_dist, mat__shape_t *closest_edge) {
    CHECK(outline->num > 0 && IS_PTR(cont) && IS_CONT_OR_POLY(cont));

    if (mode == DIST_MODE_INT_ONLY && !boxes_meet(outline->limits, box_of(cont))) {
        mat_dist->intersect = 0;
        mat_dist->inclusion = MAT_DIST_INC_NONE;
        return 0;
    }
    found_t result;
    TRY(mat_no_throw(MAT_DIST_ERR_MEMORY, [&] {
        static mat_vector<piece_t> pieces;
        pieces.clear();
        for (int32_t i = 0; i < outline->num; ++i)
            pieces.emplace_back(outline->s[i]);
        const question_t q = {*outline, pieces, has_area != 0, mode, bound};
        return has_hole_index(cont) ? measure_indexed(q, cont, &result) : measure_polys(q, {cont}, &result);
    }));
    *mat_dist = result;
    if (closest_edge && result.edge) TRY(mat__cont_edge2shape(result.edge, closest_edge, nullptr));
    return 0;
}

int32_t mat_dist_outline2cont_noedge(const mat__outline_t *outline, uint8_t has_area, const mat__cont_rec_t *cont,
                                     int32_t mode, int32_t bound, mat__dist_t *mat_dist) {
    return mat_dist_outline2cont(outline, has_area, cont, mode, bound, mat_dist, nullptr);
}

// ---- Two outlines ----

static int32_t measure_pieces(const mat__shape_t &a, const mat__shape_t &b, mat__dist_t *d) {
    constexpr uint32_t POINT = MAT_SHAPE_POINT, SEG = MAT_SHAPE_SEG, CURVE = MAT_SHAPE_CURVE, CIRCLE = MAT_SHAPE_CIRCLE;
    constexpr int32_t MODE = DIST_MODE_FULL;
    const bool swapped = a.type > b.type;
    const auto &s = swapped ? b.s : a.s;
    const auto &t = swapped ? a.s : b.s;
    mat__point_t *on_s = swapped ? &d->pe : &d->ps, *on_t = swapped ? &d->ps : &d->pe;
    int32_t *dist = &d->dist, *meets = &d->intersect, *inc = &d->inclusion;
    if ((a.type | b.type) & POINT) *on_s = s.point;
    switch (a.type | b.type) {
    case POINT:
        *on_t = t.point;
        *dist = rounded_dist(s.point, t.point);
        return 0;
    case POINT | SEG:
        return mat_dist_pt2seg_impl(&s.point, &t.seg, on_t, dist);
    case POINT | CURVE:
        return mat_dist_pt2curve_impl(&s.point, &t.curve, on_t, dist);
    case POINT | CIRCLE:
        return mat_dist_pt2circle_impl(&s.point, &t.circle, on_t, dist, inc);
    case SEG:
        return mat_dist_seg2seg(&s.seg, &t.seg, MODE, on_s, on_t, dist, meets);
    case SEG | CURVE:
        return mat_dist_seg2curve(&s.seg, &t.curve, MODE, on_s, on_t, dist, meets);
    case SEG | CIRCLE:
        return mat_dist_seg2circle(&s.seg, &t.circle, MODE, on_s, on_t, dist, meets, inc);
    case CURVE:
        return mat_dist_curve2curve(&s.curve, &t.curve, MODE, on_s, on_t, dist, meets);
    case CURVE | CIRCLE:
        return mat_dist_curve2circle(&s.curve, &t.circle, MODE, on_s, on_t, dist, meets, inc);
    case CIRCLE:
        return mat_dist_circle2circle(&s.circle, &t.circle, MODE, on_s, on_t, dist, meets, inc);
    }
    CHECK(0, MAT_DIST_ERR_PAIR);
}

static double gap_sqr(const mat__limits_t &a, const mat__limits_t &b) {
    const double dx = static_cast<double>(std::max(a.x_min, b.x_min)) - std::min(a.x_max, b.x_max);
    const double dy = static_cast<double>(std::max(a.y_min, b.y_min)) - std::min(a.y_max, b.y_max);
    return (dx > 0 ? dx * dx : 0) + (dy > 0 ? dy * dy : 0);
}

// The first of the closest pairs counts. The pair whose boxes lie closest is measured before the others: most of them
// are farther apart than that.
int32_t mat_dist_outline2outline(const mat__outline_t *outline1, const mat__outline_t *outline2,
                                 mat__dist_t *mat_dist) {
    CHECK(outline1 != ((void *)0) && outline2 != ((void *)0));

    constexpr int32_t MAX_COUNT = 8;  // pieces of a stroke or a box
    const int32_t n1 = outline1->num, n2 = outline2->num;
    const bool is_small = n1 <= MAX_COUNT && n2 <= MAX_COUNT && n1 * n2 > 2;
    double gaps[MAX_COUNT][MAX_COUNT];
    double enough = HUGE_VAL;
    if (is_small) {
        mat__limits_t boxes[MAX_COUNT];
        for (int32_t k = 0; k < n2; ++k)
            boxes[k] = piece_t(outline2->s[k]).box;
        int32_t i_near = 0, k_near = 0;
        for (int32_t i = 0; i < n1; ++i) {
            const mat__limits_t box = piece_t(outline1->s[i]).box;
            for (int32_t k = 0; k < n2; ++k) {
                gaps[i][k] = gap_sqr(box, boxes[k]);
                if (gaps[i][k] < gaps[i_near][k_near]) i_near = i, k_near = k;
            }
        }
        mat__dist_t d = nothing();
        TRY(measure_pieces(outline1->s[i_near], outline2->s[k_near], &d));
        enough = std::max(d.dist, 0) + static_cast<double>(MAT_DIST_SLACK);
    }

    mat__dist_t best = nothing();
    for (int32_t i = 0; i < n1 && !best.intersect; ++i) {
        for (int32_t k = 0; k < n2 && !best.intersect; ++k) {
            if (is_small && gaps[i][k] > enough * enough) continue;
            mat__dist_t d = nothing();
            TRY(measure_pieces(outline1->s[i], outline2->s[k], &d));
            if (!d.intersect && d.dist >= best.dist) continue;
            best = d;
            enough = std::min(enough, std::max(d.dist, 0) + static_cast<double>(MAT_DIST_SLACK));
        }
    }
    *mat_dist = best;
    return 0;
}

// ---- Shapes as outlines and contours ----

int32_t mat_dist_shape_outline(const mat__shape_t *shp, mat__outline_t *outline) {
    switch (shp->type) {
    case MAT_SHAPE_POINT:
        return mat_trans_point_outline(&shp->s.point, outline);
    case MAT_SHAPE_SEG:
        return outline_of(shp->s.seg, outline);
    case MAT_SHAPE_CURVE:
        return outline_of(shp->s.curve, outline);
    case MAT_SHAPE_LINE:
        return outline_of(shp->s.line, outline);
    case MAT_SHAPE_CIRCLE:
        return outline_of(shp->s.circle, outline);
    case MAT_SHAPE_SQUARE:
        return outline_of(shp->s.square, outline);
    case MAT_SHAPE_RECT:
        return outline_of(shp->s.rect, outline);
    case MAT_SHAPE_ARC:
        return outline_of(shp->s.arc, outline);
    }
    FAIL_CHECK("shp->type != shp->type");
    return 0;
}

// The two circles of a ring, as an island and its hole.
static int32_t write_ring(const mat__outline_t &outline, mat__cont_rec_t *ring) {
    const mat__circle_t outer = outline.s[0].s.circle, inner = outline.s[1].s.circle;
    const int64_t dr = int64_t{outer.r} - inner.r;
    CHECK(dr > 0);
    TRY(mat_dist_ring_template_init(ring));
    auto circle = [&](int32_t r, bool cw) {
        const mat__point_t left = {sat_i32(int64_t{outer.pc.x} - r), outer.pc.y};
        return curve_rec(left, left, outer.pc, cw);
    };
    ring[1].e.lim.limits = ring[3].e.lim.limits = outline.limits;
    ring[4] = circle(outer.r, true);
    ring[6].e.lim.limits = grown_box(outline.limits, -dr);
    ring[7] = circle(inner.r, false);
    return 0;
}

int32_t mat_dist_arc_ring_cont(const mat__outline_t *outline, const mat__arc_t *arc, mat__cont_rec_t *ring,
                               int32_t *is_cont_p) {
    CHECK(IS_PTR(outline) && IS_PTR(is_cont_p));

    *is_cont_p = 0;
    if (outline->num == 2 && outline->s[0].type == MAT_SHAPE_CIRCLE && outline->s[1].type == MAT_SHAPE_CIRCLE) {
        TRY(write_ring(*outline, ring));
        *is_cont_p = 1;
    }
    if (outline->num != 6) return 0;

    mat_cont_holder cont;
    int32_t nrec;
    TRY(mat__cont_arc(arc, &cont));
    TRY(mat__cont_get_nrec(cont, &nrec));
    if (nrec > MAT_RING_RECS) return 0;
    std::copy_n(cont.cont, nrec, ring);
    *is_cont_p = 1;
    return 0;
}
