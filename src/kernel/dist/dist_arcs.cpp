// The distances of stroked arcs. A stroke is everything within half its width of its centre line, an arc; its ends count
// as round.
//
//      ________
//     /  ____  \      Apart from it, a shape is measured from the centre line and the half width taken off. Inside, the
//    /  /    \  \     boundary counts, and it isn't everywhere half a width away: a wide arc covers its own inner side, and
//    \_/      \_/     near a closed ring its ends cover each other.
//
// No boundary crosses another when the first step of a kernel found nothing. Then point tests decide which shape holds which, but
// a ring can overlap a shape all the same: one that covers its hole and ends in its band.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/arc.h"
#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "kernel/dist/dist.h"
#include "kernel/int/int.h"
#include "kernel/query/query_inside.h"
#include "mat/cont.h"
#include "mat/int.h"
#include "mat/query.h"

namespace {

// Strokes whose centre lines are farther apart than their half widths and the rounding of their boundaries don't cross;
// there is no need to look.
bool may_meet(int32_t centre_dist, int64_t half_widths) {
    return centre_dist <= half_widths + 2 * MAT_DIST_ROUNDING;
}

void meet_at(const mat__point_t &p, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect,
             int32_t *inclusion) {
    *p1 = *p2 = p;
    *dist = 0;
    *intersect = 1;
    *inclusion = MAT_DIST_INC_NONE;
}

// From point q of the centre line the stroke reaches out to the point that faces p.
void reach_out(const mat__arc_t &arc, const mat__point_t &q, const mat__point_t &p, mat__point_t *p_on_arc,
               int32_t *dist) {
    int32_t unused;
    const mat__circle_t disc = {q, half_width(arc)};
    mat_dist_pt2circle_impl(&p, &disc, p_on_arc, dist, &unused);
}

// A circle holds what is in it; as a curve it is a line like the rest of a boundary.
void open_circles(mat__outline_t &outline) {
    for (int32_t i = 0; i < outline.num; ++i) {
        mat__shape_t &shape = outline.s[i];
        if (shape.type != MAT_SHAPE_CIRCLE) continue;
        const auto [pc, r] = shape.s.circle;
        const mat__point_t leftmost = {sat_i32(int64_t{pc.x} - r), pc.y};
        shape.type = MAT_SHAPE_CURVE;
        shape.s.curve = {leftmost, leftmost, pc, {}};
    }
}

// Writes two boundaries into the scratch.
template <class Shape1, class Shape2>
int32_t write_boundaries(const Shape1 &shape1, const Shape2 &shape2) {
    TRY(outline_of(shape1, &mat_dist_scratch.outline1));
    TRY(outline_of(shape2, &mat_dist_scratch.outline2));
    open_circles(mat_dist_scratch.outline1);
    open_circles(mat_dist_scratch.outline2);
    return 0;
}

// The distance of two boundaries, never negative. They stay in the scratch.
template <class Shape1, class Shape2>
int32_t boundary_dist(const Shape1 &shape1, const Shape2 &shape2, mat__dist_t *d) {
    TRY(write_boundaries(shape1, shape2));
    TRY(mat_dist_outline2outline(&mat_dist_scratch.outline1, &mat_dist_scratch.outline2, d));
    d->dist = abs_i32(d->dist);
    return 0;
}

// ---- Which shape holds which ----

bool holds(const mat__rect_t &rect, const mat__point_t &p) {
    return mat__query_point_in_rect(&p, &rect);
}

bool holds(const mat__arc_t &arc, const mat__point_t &p) {
    mat__point_t unused;
    int32_t dist;
    return mat_dist_pt2curve_impl(&p, arc_curve(&arc), &unused, &dist) == 0 && dist < half_width(arc);
}

// How many of a boundary's pieces start in a shape, -1 for all of them.
template <class Shape>
int32_t starts_in(const mat__outline_t &outline, const Shape &shape, mat__point_t *p) {
    int32_t n = 0;
    for (int32_t i = 0; i < outline.num; ++i) {
        const mat__point_t &start = outline.s[i].s.seg.ps;  // where curves and segments keep it
        if (!holds(shape, start)) continue;
        *p = start;
        ++n;
    }
    return n == outline.num ? -1 : n;
}

constexpr int32_t OVERLAP = 2;

bool is_box_in(const mat__limits_t &inner, const mat__limits_t &outer) {
    return box_holds(grown_box(outer, 4), inner);  // The margin is for the rounding of strokes.
}

// The inclusion of two shapes whose opened boundaries stand in the scratch, or OVERLAP and a point of both.
template <class Shape1, class Shape2>
int32_t relation(const Shape1 &shape1, const Shape2 &shape2, mat__point_t *p) {
    const mat__limits_t &box1 = mat_dist_scratch.outline1.limits, &box2 = mat_dist_scratch.outline2.limits;
    if (!is_box_in(box1, box2) && !is_box_in(box2, box1)) return MAT_DIST_INC_NONE;

    const int32_t n1 = starts_in(mat_dist_scratch.outline1, shape2, p);
    const int32_t n2 = starts_in(mat_dist_scratch.outline2, shape1, p);
    if (n1 == 0 && n2 == 0) return MAT_DIST_INC_NONE;
    if (n1 == -1 && n2 == 0) return MAT_DIST_INC_1_IN_2;
    if (n1 == 0 && n2 == -1) return MAT_DIST_INC_2_IN_1;
    return OVERLAP;
}

// How deep a stroke lies in another: its centre line is measured, and its half width taken off.
int32_t arc_in_arc(const mat__arc_t &inner, const mat__arc_t &outer, mat__point_t *p_on_inner, mat__point_t *p_on_outer,
                   int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d;
    TRY(boundary_dist(*arc_curve(&inner), outer, &d));
    reach_out(inner, d.ps, d.pe, p_on_inner, dist);
    *p_on_outer = d.pe;
    if (*dist > 0) {
        *dist = -*dist;
        *inclusion = MAT_DIST_INC_1_IN_2;
    } else {
        meet_at(d.pe, p_on_inner, p_on_outer, dist, intersect, inclusion);
    }
    return 0;
}

bool is_same_depth(int32_t boundary_dist, int32_t dist) {
    return std::abs(int64_t{boundary_dist} + dist) <= MAT_DIST_ROUNDING;
}

// Whether both arcs are full rings whose radii overlap without one range of radii holding the other. Then they are said to
// meet in the leftmost point of the ring with the smaller outer radius.
bool rings_overlap(const mat__arc_t &ring1, const mat__arc_t &ring2, mat__point_t *leftmost) {
    if (!same_point(ring1.ps, ring1.pe) || !same_point(ring2.ps, ring2.pe)) return false;
    const double r1 = point_dist(ring1.ps, ring1.pc), r2 = point_dist(ring2.ps, ring2.pc);
    const double inner1 = r1 - half_width(ring1), outer1 = r1 + half_width(ring1);
    const double inner2 = r2 - half_width(ring2), outer2 = r2 + half_width(ring2);
    if ((inner1 - inner2) * (outer1 - outer2) <= 0 || inner1 > outer2 || inner2 > outer1) return false;
    const mat__point_t &centre = outer2 > outer1 ? ring1.pc : ring2.pc;
    *leftmost = {trunc_i32(centre.x - std::min(outer1, outer2)), centre.y};
    return true;
}

// The ends are no farther apart than the stroke is wide.
bool is_short(const mat__arc_t &arc) {
    return rounded_dist(arc.ps, arc.pe) <= 2 * int64_t{half_width(arc)};
}

// Two strokes whose boundaries don't cross, though their centre lines are closer than their half widths together.
int32_t close_arcs(const mat__arc_t &arc1, const mat__arc_t &arc2, const mat_dist_best_t &lines,
                   mat__point_t *p_on_arc1, mat__point_t *p_on_arc2, int32_t *dist, int32_t *intersect,
                   int32_t *inclusion) {
    const int32_t hw1 = half_width(arc1), hw2 = half_width(arc2);
    mat__point_t shared;  // Strokes that only graze each other meet on the boundary of the wider one.
    int32_t unused;
    if (hw1 >= hw2) {
        reach_out(arc1, lines.p1, lines.p2, &shared, &unused);
    } else {
        reach_out(arc2, lines.p2, lines.p1, &shared, &unused);
    }
    TRY(write_boundaries(arc1, arc2));
    const int32_t related = relation(arc1, arc2, &shared);
    const bool is_nested = related == MAT_DIST_INC_1_IN_2 || related == MAT_DIST_INC_2_IN_1;

    if (!is_nested && rings_overlap(arc1, arc2, &shared)) {
        meet_at(shared, p_on_arc1, p_on_arc2, dist, intersect, inclusion);
    } else if (is_short(arc1) && is_short(arc2)) {
        mat_cont_holder cont1, cont2;
        mat__dist_t d;
        TRY(mat__cont_arc(&arc1, &cont1));
        TRY(mat__cont_arc(&arc2, &cont2));
        TRY(mat_dist_cont2cont_euclid(cont1, cont2, &d, DIST_MODE_FULL, 0));
        *p_on_arc1 = d.ps;
        *p_on_arc2 = d.pe;
        *dist = d.intersect ? 0 : d.dist;
        *intersect = d.intersect;
        *inclusion = d.inclusion;
    } else if (lines.dist >= std::max(hw1, hw2) && int64_t{hw1} + hw2 - lines.dist <= MAT_DIST_ROUNDING) {
        // They touch but for rounding.
        const mat__query_ext_t toward = {.type = 0, .dir = 0, .npoint = 1, .by = {.dist = hw1}};
        TRY(mat__query_point_extr(&lines.p1, &lines.p2, &toward, p_on_arc1));
        *p_on_arc2 = *p_on_arc1;
        *dist = 0;
    } else if (related == MAT_DIST_INC_1_IN_2) {
        TRY(arc_in_arc(arc1, arc2, p_on_arc1, p_on_arc2, dist, intersect, inclusion));
    } else if (related == MAT_DIST_INC_2_IN_1) {
        TRY(arc_in_arc(arc2, arc1, p_on_arc2, p_on_arc1, dist, intersect, inclusion));
        *inclusion = -*inclusion;
    } else {
        meet_at(shared, p_on_arc1, p_on_arc2, dist, intersect, inclusion);
    }
    return 0;
}

// A stroke covers part of the boundary that its centre line would give it when it is wide for its radius, or when it is
// more than half a turn long and its ends meet.
bool covers_itself(const mat__arc_t &arc) {
    constexpr int32_t SMALLEST_HOLE = 4;  // outlines leave out smaller ones
    const double hw = arc.w.r;
    if (point_dist(arc.ps, arc.pc) - hw < SMALLEST_HOLE) return true;
    if (same_point(arc.ps, arc.pe) || point_dist(arc.ps, arc.pe) >= 2 * hw) return false;
    const mat__point_t beyond_pc = {sat_i32(int64_t{2} * arc.pc.x - mid_i32(arc.ps.x, arc.pe.x)),
                                    sat_i32(int64_t{2} * arc.pc.y - mid_i32(arc.ps.y, arc.pe.y))};
    int32_t is_on_arc;
    return mat_query_on_curve(&beyond_pc, arc_curve(&arc), &is_on_arc) == 0 && is_on_arc;
}

}  // namespace

// The closest point of the centre line decides. Off the arc a tie of its ends takes ps.
int32_t mat_dist_pt2arc(const mat__point_t *point, const mat__arc_t *arc, mat__point_t *p_on_arc, int32_t *dist,
                        int32_t *inclusion) {
    const mat__point_t p = *point;
    const mat__circle_t circle = mat_dist_circle_cut(*arc_curve(arc));
    mat__point_t q;
    int32_t d, is_on_arc;
    mat_dist_pt2circle_impl(&p, &circle, &q, &d, inclusion);
    d = abs_i32(d);
    TRY(mat_query_on_curve(&q, arc_curve(arc), &is_on_arc));
    if (!is_on_arc) {
        const int32_t d1 = rounded_dist(p, arc->ps);
        const int32_t d2 = rounded_dist(p, arc->pe);
        q = d2 < d1 ? arc->pe : arc->ps;
        d = std::min(d1, d2);
    }
    *inclusion = MAT_DIST_INC_NONE;
    *p_on_arc = q;
    *dist = d;
    if (arc->w.r == 0) return 0;

    const mat__circle_t disc = {q, half_width(*arc)};
    mat_dist_pt2circle_impl(&p, &disc, p_on_arc, dist, inclusion);
    if (*dist >= 0 || !covers_itself(*arc)) return 0;

    mat__dist_t deep;
    TRY(boundary_dist(p, *arc, &deep));
    if (is_same_depth(deep.dist, *dist)) return 0;
    *p_on_arc = deep.pe;
    *dist = -deep.dist;
    return 0;
}

int32_t mat_dist_seg2arc(const mat__seg_t *seg, const mat__arc_t *arc, mat__point_t *p_on_arc, mat__point_t *p_on_seg,
                         int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    int32_t d, unused;
    mat__point_t on_seg, on_line;
    TRY(mat_dist_seg2curve(seg, arc_curve(arc), DIST_MODE_FULL, &on_seg, &on_line, &d, &unused));
    if (may_meet(d, half_width(*arc))) {
        TRY(mat_int_seg2arc(seg, arc, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_seg, p_on_arc, dist, intersect)) return 0;
    }
    *p_on_seg = on_seg;
    TRY(mat_dist_pt2arc(p_on_seg, arc, p_on_arc, dist, inclusion));
    if (*dist >= 0) return 0;

    // In the stroke: an end comes nearest to its boundary, or the point nearest to the centre, to its inner side, which
    // it may touch; rounding can put that point a little beyond. Where it lies farther outside, the hole is too small for a
    // boundary that could have been crossed.
    mat__point_t foot;
    TRY(mat_dist_pt2seg_impl(&arc->pc, seg, &foot, &unused));
    *dist = -MAT_FAR;
    const mat__point_t points[] = {seg->ps, seg->pe, foot};
    for (const mat__point_t &at : points) {
        mat__point_t q;
        TRY(mat_dist_pt2arc(&at, arc, &q, &d, &unused));
        const bool is_foot = &at == &points[2];
        if (is_foot && d >= 0) {
            if (d > MAT_DIST_ROUNDING || covers_itself(*arc)) continue;
            d = 0;
        }
        if (d <= int64_t{*dist} + (is_foot ? MAT_DIST_ROUNDING : 0)) continue;
        *p_on_seg = at;
        *p_on_arc = q;
        *dist = d;
    }
    if (*dist < 0) {
        *inclusion = MAT_DIST_INC_1_IN_2;
        if (!covers_itself(*arc)) return 0;
        mat__dist_t deep;
        TRY(boundary_dist(*seg, *arc, &deep));
        if (is_same_depth(deep.dist, *dist)) return 0;
        *p_on_seg = deep.ps;
        *p_on_arc = deep.pe;
        *dist = -deep.dist;
        return 0;
    }

    // Partly out of it: they cross where the segment leaves the disc about the closest point of the centre line.
    *inclusion = MAT_DIST_INC_NONE;
    *intersect = 1;
    if (*dist == 0) return 0;
    const mat__circle_t disc = {on_line, half_width(*arc)};
    TRY(mat_dist_seg2circle(seg, &disc, DIST_MODE_FULL, p_on_seg, p_on_arc, dist, &unused, &unused));
    *dist = 0;
    return 0;
}

int32_t mat_dist_arc2curve(const mat__arc_t *arc, const mat__curve_t *curve, mat__point_t *p_on_arc,
                           mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    mat__point_t on_line, on_curve;
    int32_t d, unused;
    TRY(mat_dist_curve2curve(arc_curve(arc), curve, DIST_MODE_FULL, &on_line, &on_curve, &d, &unused));
    const int32_t hw = half_width(*arc);
    if (may_meet(d, hw) || is_uneven(*curve)) {
        TRY(mat_int_arc2curve(arc, curve, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_arc, p_on_curve, dist, intersect)) return 0;
    }
    *p_on_curve = on_curve;
    if (d > hw) {
        reach_out(*arc, on_line, *p_on_curve, p_on_arc, dist);
        if (*dist >= 0) return 0;
    } else if (d < hw && holds(*arc, curve->ps) && holds(*arc, curve->pe)) {
        mat__dist_t in;
        TRY(boundary_dist(*arc, *curve, &in));
        if (in.dist > 0) {
            *p_on_arc = in.ps;
            *p_on_curve = in.pe;
            *dist = -in.dist;
            *inclusion = MAT_DIST_INC_2_IN_1;
            return 0;
        }
        *p_on_curve = in.pe;
    }
    meet_at(*p_on_curve, p_on_arc, p_on_curve, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_arc2arc(const mat__arc_t *arc1, const mat__arc_t *arc2, mat__point_t *p_on_arc1,
                         mat__point_t *p_on_arc2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    mat__point_t q1, q2;
    int32_t d, unused;
    TRY(mat_dist_curve2curve(arc_curve(arc1), arc_curve(arc2), DIST_MODE_FULL, &q1, &q2, &d, &unused));
    const int32_t hw1 = half_width(*arc1), hw2 = half_width(*arc2);
    const int64_t both = int64_t{hw1} + hw2;
    if (may_meet(d, both)) {
        TRY(mat_int_arc2arc(arc1, arc2, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_arc1, p_on_arc2, dist, intersect)) return 0;
    }
    if (d == both || (d == 0 && hw1 == hw2)) {
        *p_on_arc1 = q1;
        *p_on_arc2 = q2;
        *dist = 0;
        *intersect = 1;
        return 0;
    }
    if (d > both) {
        const mat__circle_t disc1 = {q1, hw1}, disc2 = {q2, hw2};
        TRY(mat_dist_circle2circle(&disc1, &disc2, DIST_MODE_NON_INT, p_on_arc1, p_on_arc2, dist, &unused, &unused));
        *dist = std::max(*dist, 0);
        return 0;
    }
    TRY(close_arcs(*arc1, *arc2, {q1, q2, d}, p_on_arc1, p_on_arc2, dist, intersect, inclusion));
    return 0;
}

// The stroke's point closest to the centre decides whether they are apart, and how deep the disc lies in the stroke. The
// centre line's farthest point gives how deep the stroke lies in the disc.
int32_t mat_dist_arc2circle(const mat__arc_t *arc, const mat__circle_t *circle, mat__point_t *p_on_arc,
                            mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK_AS(circle->r >= 0, "circle->r >=0", MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    mat__point_t q, on_arc;
    int32_t d, unused, do_cross, inc;
    TRY(mat_dist_pt2arc(&circle->pc, arc, &on_arc, &d, &unused));
    if (may_meet(d, circle->r)) {
        TRY(mat_int_circle2arc(circle, arc, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_arc, p_on_circle, dist, intersect)) return 0;
    }
    *p_on_arc = on_arc;
    mat_dist_pt2circle_impl(p_on_arc, circle, p_on_circle, dist, &unused);
    if (d >= 0 && *dist >= 0) return 0;
    if (d < 0 && *dist > 0) {
        *dist = -*dist;
        *inclusion = MAT_DIST_INC_2_IN_1;
        return 0;
    }
    mat__point_t shared = *p_on_circle;
    TRY(mat_dist_curve2circle(arc_curve(arc), circle, DIST_MODE_FULL, &q, p_on_circle, dist, &do_cross, &inc));
    const bool is_line_inside = !do_cross && inc == MAT_DIST_INC_1_IN_2;
    if (is_line_inside) shared = *p_on_circle;  // The stroke can only touch the circle where it comes nearest.
    if (is_line_inside && -*dist >= half_width(*arc)) {
        if (!same_point(q, arc->ps) && !same_point(q, arc->pe)) {  // between the ends the radius is rounded, not cut
            const mat__circle_t middle = mat_dist_circle_rounded(*arc_curve(arc));
            TRY(mat_dist_circle2circle(&middle, circle, DIST_MODE_NON_INT, &q, p_on_circle, dist, &do_cross, &inc));
        }
        reach_out(*arc, q, *p_on_circle, p_on_arc, dist);
        if (*dist > 0) {
            *dist = -*dist;
            *inclusion = MAT_DIST_INC_1_IN_2;
            return 0;
        }
    }
    meet_at(shared, p_on_arc, p_on_circle, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_rect2arc(const mat__rect_t *rect, const mat__arc_t *arc, mat__point_t *p_on_rect,
                          mat__point_t *p_on_arc, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    TRY(mat_int_rect2arc(rect, arc, &mat_dist_scratch.ip, 0));
    if (mat_dist_met(p_on_rect, p_on_arc, dist, intersect)) return 0;

    mat__dist_t d;
    TRY(boundary_dist(*arc, *rect, &d));
    mat__point_t shared = d.ps;
    const int32_t related = d.dist == 0 ? OVERLAP : relation(*arc, *rect, &shared);
    if (related == OVERLAP) {
        meet_at(shared, p_on_rect, p_on_arc, dist, intersect, inclusion);
        return 0;
    }
    *p_on_rect = d.pe;
    *p_on_arc = d.ps;
    *dist = related == MAT_DIST_INC_NONE ? d.dist : -d.dist;
    *inclusion = -related;

    // A ring is measured as a contour, and a box that is small beside another stroke from the centre line.
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    const int64_t hw = half_width(*arc);
    int32_t is_ring = 0;
    if (scratch.outline1.num != 4) {  // more or less than two sides and two caps
        TRY(outline_of(*arc, &scratch.outline1));
        TRY(mat_dist_arc_ring_cont(&scratch.outline1, arc, scratch.ring, &is_ring));
    }
    if (is_ring) {
        TRY(mat_dist_outline2cont_noedge(&scratch.outline2, 1, scratch.ring, DIST_MODE_NON_INT, 0, &d));
    } else if (related != MAT_DIST_INC_1_IN_2 && rect->w < 4 * hw && rect->h < 4 * hw && d.dist < 2 * hw) {
        d.ps = *p_on_rect;
        TRY(mat_dist_pt2arc(p_on_rect, arc, &d.pe, &d.dist, &d.inclusion));
    } else {
        return 0;
    }
    if (d.dist == 0 || std::abs(int64_t{d.dist} - *dist) > MAT_DIST_ROUNDING) return 0;
    *p_on_rect = d.ps;
    *p_on_arc = d.pe;
    *dist = d.dist;
    *inclusion = d.inclusion;
    return 0;
}

int32_t mat_dist_square2arc(const mat__square_t *square, const mat__arc_t *arc, mat__point_t *p_on_square,
                            mat__point_t *p_on_arc, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect = mat_dist_rect_of(*square);
    TRY(mat_dist_rect2arc(&rect, arc, p_on_square, p_on_arc, dist, intersect, inclusion));
    return 0;
}
