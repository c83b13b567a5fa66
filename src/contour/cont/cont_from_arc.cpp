// Outlines of stroked arcs.
//
//            C1 end ____ C2 start      The arc runs clockwise from ps to pe about pc, half width r.
//          .--'             '--.       C1 is the cap about ps, from its inner point over the end to its outer point,
//         ps    .-- --.         pe     C2 the cap about pe, from its outer point to its inner one.
//       C1 start       C2 end
//                 pc
#define MAT_MODULE "mat/mat_cont"
#include <cmath>

#include "contour/poly/poly_internal.h"
#include "kernel/base/arc.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "kernel/int/int.h"
#include "mat/cont.h"
#include "mat/trans.h"

namespace {

constexpr int32_t SHORT_CHORD = 500;      // ends closer than this are one place
constexpr double MIN_HOLE_RADIUS = 10.0;  // a ring's hole is kept when its radius is above this
constexpr int32_t THIN = 100;             // rounding moves the sides of a stroke by up to this
constexpr double MIN_INNER_RADIUS =
    4.0;                           // an inner arc of a smaller radius is straight: its ends are too rough for one
constexpr double NO_HOLE = 400.0;  // a hole whose box has this area is none

bool is_short(double dx, double dy) {
    return std::fabs(dx) < SHORT_CHORD && std::fabs(dy) < SHORT_CHORD;
}

mat__cont_rec_t curve_from(const mat__point_t &ps, const mat__point_t &pc, bool cw = true) {
    return curve_rec(ps, ps, pc, cw);
}

// A half circle about a point, clockwise from an angle.
int32_t make_cap(const mat__point_t &about, double r, double from, mat__curve_t *cap) {
    *cap = {};
    cap->pc = about;
    double w = 2 * r, sweep = -MAT_PI;
    return mat__trans_curve_representation(1, cap, &w, &from, &sweep);
}

// Appends the clockwise piece of a cap between two points. Caps that nearly coincide may cross a little beyond their
// ends, as the ends are rounded: the piece that runs backward there is a segment, not a nearly full circle.
void add_cap_piece(const mat__point_t &from, const mat__point_t &to, const mat__point_t &about, mat__cont_rec_t *edges,
                   int32_t &n) {
    if (same_point(from, to)) return;
    const bool is_back = !lies_right(about, from, to) && squared_dist(from, to) < squared_dist(from, about);
    edges[n++] = is_back ? seg_rec(from, from) : curve_from(from, about);
}

int32_t island_from_edges(mat__cont_rec_t *edges, int32_t n, mat__cont_rec_t **result) {
    mat_cont_holder poly;
    TRY(mat_poly_from_edges(edges, n, &poly));
    CHECK(((poly)->e.poly.flags.is_island));
    *result = poly.release();
    return 0;
}

int32_t island_with_hole(const mat__cont_rec_t *island, const mat__cont_rec_t *hole, mat__cont_rec_t **result) {
    mat_cont_holder cont;
    TRY(mat__cont_create_fn(rec_count(island) + rec_count(hole) + 2, &cont, MAT_MODULE, __LINE__));
    TRY(mat__cont_add_phys_poly(island, &cont));
    TRY(mat__cont_add_phys_poly(hole, &cont));
    *result = cont.release();
    return 0;
}

int32_t ring_or_disc(const mat__point_t &pc, double radius, int32_t r, bool has_hole, mat__cont_rec_t **result) {
    mat_cont_holder outer, hole;
    mat__cont_rec_t edge = curve_from({trunc_i32(pc.x - radius - r), pc.y}, pc);
    TRY(mat_poly_from_edges(&edge, 1, &outer));
    if (!has_hole) {
        *result = outer.release();
        return 0;
    }
    edge = curve_from({trunc_i32(pc.x - radius + r), pc.y}, pc, false);
    TRY(mat_poly_from_edges(&edge, 1, &hole));
    return island_with_hole(outer, hole, result);
}

// The stroke is as wide as the circle, and there is no inner arc. The circles of the caps cross on both sides of the
// chord; the caps meet where the arc isn't: on the right of the way from ps to pe.
int32_t mat_cont_arc_wide(const mat__arc_t *cw_arc, mat__ip_t *ip, double ang, double sweep, double diameter,
                          mat__cont_rec_t **contour_p) {
    CHECK(IS_PTR(contour_p) && IS_PTR(cw_arc) && IS_PTR(ip));

    const int32_t r = static_cast<int32_t>(cw_arc->w.r);
    const mat__circle_t start = {cw_arc->ps, r}, end = {cw_arc->pe, r};
    TRY(mat__int_circle2circle(&start, &end, ip, 0));
    CHECK(ip->num >= 1);
    const bool first = ip->num == 1 || lies_right(cw_arc->ps, cw_arc->pe, ip->pt[0]);
    const mat__point_t x = ip->pt[first ? 0 : 1];

    mat__curve_t outer = *arc_curve(cw_arc);
    double w = diameter + 2.0 * r;
    TRY(mat__trans_curve_representation(1, &outer, &w, &ang, &sweep));
    mat__cont_rec_t edges[3] = {};
    edges[0].flags.type = MAT_CONT_TYPE_CURVE;
    edges[0].e.curve = outer;
    int32_t n = 1;
    add_cap_piece(outer.pe, x, cw_arc->pe, edges, n);
    add_cap_piece(x, outer.ps, cw_arc->ps, edges, n);
    return island_from_edges(edges, n, contour_p);
}

// More than half a turn, and the caps overlap: an island and the hole that the caps leave.
int32_t overlapping_caps(const mat__arc_t *arc, const mat__curve_t &c1, const mat__curve_t &c2, mat__ip_t *ip,
                         bool has_hole, mat__cont_rec_t **result) {
    TRY(mat__int_curve2curve(&c1, &c2, ip, 0));
    if (ip->num < 2) {
        // The rounded ends give the caps different radii, and where they nearly coincide their crossings move far.
        const int32_t r = static_cast<int32_t>(arc->w.r);
        const mat__circle_t start = {arc->ps, r}, end = {arc->pe, r};
        TRY(mat__int_circle2circle(&start, &end, ip, 0));
    }
    mat__point_t x_out = int_midpoint(arc->ps, arc->pe), x_in = x_out;
    if (ip->num == 1) {
        x_out = x_in = ip->pt[0];
    } else if (ip->num > 1) {
        const bool first_out = squared_dist(ip->pt[0], arc->pc) > squared_dist(ip->pt[1], arc->pc);
        x_out = ip->pt[first_out ? 0 : 1];
        x_in = ip->pt[first_out ? 1 : 0];
    }

    mat_cont_holder island, hole;
    mat__cont_rec_t edges[3] = {curve_from(c1.pe, arc->pc)};
    int32_t n = 1;
    add_cap_piece(c2.ps, x_out, arc->pe, edges, n);
    add_cap_piece(x_out, c1.pe, arc->ps, edges, n);
    TRY(island_from_edges(edges, n, &island));
    if (has_hole) {
        edges[0] = curve_from(c2.pe, arc->pc, false);
        n = 1;
        if (!within(c1.ps, c2.pe, 1)) {  // else the hole is round
            add_cap_piece(c1.ps, x_in, arc->ps, edges, n);
            add_cap_piece(x_in, c2.pe, arc->pe, edges, n);
        }
        TRY(mat_poly_from_edges(edges, n, &hole));
        const double inner_poly_area = area_of(box_of(hole));
        if (inner_poly_area > NO_HOLE) {
            if (!is_island(hole)) return island_with_hole(island, hole, result);
            CHECK(inner_poly_area < (500 * 500));
        }
    }
    *result = island.release();
    return 0;
}

// A cap's edge from a point: a clockwise curve, or a straight edge that keeps the words of that curve.
mat__cont_rec_t cap_from(const mat__point_t &ps, const mat__point_t &about, bool is_square) {
    mat__cont_rec_t edge = curve_from(ps, about);
    if (is_square) edge.flags.type = MAT_CONT_TYPE_SEG;
    return edge;
}

// ---- Arcs whose ends lie at different distances from the centre ----

// The point nearest to an arc's centre that lies equally far from both ends.
mat__point_t centre_on_bisector(const mat__curve_t &arc) {
    const mat__dpoint_t pc = to_dpoint(arc.pc), ps = to_dpoint(arc.ps), pe = to_dpoint(arc.pe), chord = pe - ps;
    return round_point(pc - chord * (dot(pc - midpoint(ps, pe), chord) / dot(chord, chord)));
}

// An arc with one radius in the place of an uneven one. Up to half a turn the ends stay and the centre moves. The chord
// of a longer arc may be short, and its far side would swing out about such a centre: there the ends move to their mean
// distance from the centre.
mat__arc_t with_one_radius(const mat__arc_t &arc, bool is_long) {
    mat__arc_t even = arc;
    if (!is_long) {
        even.pc = centre_on_bisector(*arc_curve(&arc));
        return even;
    }
    const mat__dpoint_t pc = to_dpoint(arc.pc), start = to_dpoint(arc.ps) - pc, end = to_dpoint(arc.pe) - pc;
    const double radius = (length(start) + length(end)) / 2;
    even.ps = round_point(pc + start * (radius / length(start)));
    even.pe = round_point(pc + end * (radius / length(end)));
    return even;
}

// Closing the outline of an uneven arc gives each side a centre of its own. The farther these lie apart, the narrower the
// stroke gets in places, until its sides cross. Up to half a turn it loses no more than their distance, on the far side of a
// nearly full turn twice as much.
bool do_sides_part(const mat__cont_rec_t *outline, const mat__arc_t &arc, bool is_long) {
    constexpr int32_t ROUNDING = 4;  // units; the centre of a cap moves by less
    const double max_gap = is_long ? arc.w.r / 4.0 : arc.w.r;
    const auto is_side = [&](const mat__cont_rec_t &edge) {
        const mat__point_t &pc = edge.e.curve.pc;
        return is_arc(edge) && !within(pc, arc.ps, ROUNDING) && !within(pc, arc.pe, ROUNDING);
    };
    for (const mat__cont_rec_t &outer : edges_of(outline)) {
        if (!is_side(outer) || !outer.e.curve.flags.cw) continue;
        for (const mat__cont_rec_t &inner : edges_of(outline)) {
            if (!is_side(inner) || inner.e.curve.flags.cw) continue;
            if (point_dist(outer.e.curve.pc, inner.e.curve.pc) > max_gap) return true;
        }
    }
    return false;
}

// Appends a side of an arc, in halves when they are asked for: each half has a centre of its own between its ends.
int32_t add_side(const mat__cont_rec_t &side, bool halved, mat__cont_rec_t *edges, int32_t &n) {
    if (!halved) {
        edges[n++] = curve_from(side.e.curve.ps, side.e.curve.pc, side.e.curve.flags.cw);
        return 0;
    }
    int32_t count;
    TRY(mat_poly_split_big_curve(&side, &edges[n], &edges[n + 1], &count));
    for (const int32_t end = n + count; n < end; ++n)
        edges[n].e.curve.pc = centre_on_bisector(edges[n].e.curve);
    return 0;
}

// Two sides and two caps.
int32_t capped_outline(const mat__arc_t &arc, const mat__curve_t &c1, const mat__curve_t &c2, double diameter,
                       bool halved, mat__cont_rec_t **result) {
    const double width = 2.0 * arc.w.r;
    const bool is_square = arc.w.cap == MAT_CAP_SQUARE;
    const bool is_sector = is_square && width >= diameter;  // the stroke covers the centre: its apex lies there
    const bool has_caps = width > 0;
    mat__cont_rec_t edges[6];
    int32_t n = 0;
    if (has_caps) edges[n++] = cap_from(is_sector ? arc.pc : c1.ps, arc.ps, is_square);
    if (!within(c1.pe, c2.ps, 1)) TRY(add_side(curve_rec(c1.pe, c2.ps, arc.pc, true), halved, edges, n));
    if (has_caps) edges[n++] = cap_from(c2.ps, arc.pe, is_square);
    if (!is_sector && !within(c2.pe, c1.ps, 1)) {
        const bool is_tight = diameter / 2 - arc.w.r < MIN_INNER_RADIUS;
        if (is_tight) {
            edges[n++] = seg_rec(c2.pe, c2.pe);
        } else {
            TRY(add_side(curve_rec(c2.pe, c1.ps, arc.pc, false), halved, edges, n));
        }
    }
    return mat_poly_from_edges(edges, n, result);
}

// `two_radii` says that the ends lie at different distances from the centre.
int32_t outline_of_arc(const mat__arc_t &arc, bool two_radii, mat__cont_rec_t **result) {
    mat__arc_t cw_arc = arc;
    if (!arc.flags.cw) {
        std::swap(cw_arc.ps, cw_arc.pe);
        cw_arc.flags.cw = 1;
    }
    double diameter, ang, sweep;
    TRY(mat__trans_arc_representation(0, arc_curve(&cw_arc), &diameter, &ang, &sweep));
    if (two_radii) diameter = point_dist(arc.ps, arc.pc) + point_dist(arc.pe, arc.pc);
    const int32_t r = static_cast<int32_t>(arc.w.r);
    const double width = 2.0 * r;
    const double dx = double(arc.pe.x) - arc.ps.x;
    const double dy = double(arc.pe.y) - arc.ps.y;
    const bool is_square = arc.w.cap == MAT_CAP_SQUARE;
    const bool is_long = std::fabs(sweep) > MAT_PI;
    const bool has_hole = round_i32(diameter / 2) > r + MIN_HOLE_RADIUS;

    if (same_point(arc.ps, arc.pe) || (is_short(dx, dy) && is_long)) {
        return ring_or_disc(arc.pc, diameter / 2, r, has_hole, result);
    }
    if (!is_square && is_short(dx, dy)) {
        const mat__line_t line = {{arc.ps, arc.pe}, {MAT_CAP_ROUND, arc.w.r}};
        return mat__cont_line(&line, result);
    }

    const bool caps_overlap = !is_square && width * width >= dx * dx + dy * dy;
    const bool covers_centre = width >= diameter;
    if (two_radii && caps_overlap && (covers_centre || is_long)) {  // the caps may lie in each other
        return outline_of_arc(with_one_radius(arc, is_long), false, result);
    }
    static mat_ip_static kept;
    mat__ip_t *ip;
    TRY(kept.ready(2, &ip));
    if (caps_overlap && covers_centre) return mat_cont_arc_wide(&cw_arc, ip, ang, sweep, diameter, result);

    mat__curve_t c1, c2;
    double end_ang = ang + sweep;
    if (end_ang < -MAT_PI) end_ang += MAT_FULL_TURN;
    TRY(make_cap(cw_arc.ps, r, ang > 0 ? ang - MAT_PI : ang + MAT_PI, &c1));
    TRY(make_cap(cw_arc.pe, r, end_ang, &c2));
    if (caps_overlap && is_long) return overlapping_caps(&cw_arc, c1, c2, ip, has_hole, result);

    mat_cont_holder poly;
    TRY(capped_outline(cw_arc, c1, c2, diameter, false, &poly));
    if (two_radii && (!is_island(poly) || do_sides_part(poly, arc, is_long))) {
        if (!is_long) return outline_of_arc(with_one_radius(arc, false), false, result);
        poly.reset();
        TRY(capped_outline(cw_arc, c1, c2, diameter, true, &poly));
    }
    // The sides of a thin stroke may cross, each being an arc of its own through rounded ends.
    if (!is_island(poly) && r <= THIN) TRY(mat__poly_change_dir(poly));
    CHECK(((poly)->e.poly.flags.is_island));
    *result = poly.release();
    return 0;
}

}  // namespace

int32_t mat__cont_arc(const mat__arc_t *arc, mat__cont_rec_t **result) {
    CHECK(IS_PTR(arc) && IS_PTR(result));

    return outline_of_arc(*arc, is_uneven(*arc_curve(arc)), result);
}
