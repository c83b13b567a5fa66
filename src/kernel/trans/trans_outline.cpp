// Outlines: the boundary of a shape as points, segments, curves and circles, in integers and, for stroked arcs, in
// doubles.
#define MAT_MODULE "mat/mat_trans"
#include "kernel/trans/trans_outline.h"

#include <algorithm>
#include <cmath>

#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "kernel/int/int.h"
#include "kernel/query/query_inside.h"
#include "mat/poly.h"
#include "mat/query.h"

namespace {

constexpr int32_t SHORT_CHORD = 500;   // ends closer than this on both axes are one place
constexpr double NEAR_CENTRE = 100.0;  // an inner arc that starts closer to its centre is a segment

// The next entry of an outline, of its type; null when there is no memory, and then the outline is empty.
template <class Outline>
auto *next_entry(Outline *outline, uint32_t type) {
    if (outline->num >= outline->alloc) {
        const int32_t alloc = grown(outline->num, outline->alloc, 10);
        auto *_new_buf = RESIZE_ARRAY(outline->s, alloc);
        if (!IS_PTR(_new_buf)) {
            FREE_ARRAY(outline->s);
            *outline = {nullptr, 0, 0, outline->limits};
            return _new_buf;
        }
        outline->s = _new_buf;
        outline->alloc = alloc;
    }
    auto *entry = outline->s + outline->num++;
    *entry = {};
    entry->type = type;
    return entry;
}

// Appends one primitive, its body given as in the shape's union.
#define ADD(outline, shape_type, member, ...)                                  \
    do {                                                                       \
        auto *entry_ = next_entry(outline, shape_type);                        \
        CHECK_AS(entry_, "((ullong)(_new_buf) > 1000)", MAT_TRANS_ERR_MEMORY); \
        entry_->s.member = __VA_ARGS__;                                        \
    } while (0)

int32_t add_box(const mat__limits_t &box, mat__outline_t *outline) {
    const mat__point_t ll = {box.x_min, box.y_min}, ul = {box.x_min, box.y_max};
    const mat__point_t lr = {box.x_max, box.y_min}, ur = {box.x_max, box.y_max};
    for (const mat__seg_t &side : {mat__seg_t{ll, ul}, {ur, ul}, {ur, lr}, {ll, lr}}) {
        ADD(outline, MAT_SHAPE_SEG, seg, side);
    }
    outline->limits = box;
    return 0;
}

// ---- Stroked arcs, once for integers and once for doubles ----

struct in_ints {
    using point = mat__point_t;
    using curve = mat__curve_t;
    using outline = mat__outline_t;
    static constexpr double SLACK = 0;
    static constexpr double COVER_MARGIN = 6;  // a stroke this much short of the diameter covers the centre
    static int32_t represent(int32_t mode, curve *c, double *w, double *ang, double *sweep) {
        return mat__trans_curve_representation(mode, c, w, ang, sweep);
    }
    static int32_t intersect(const curve *a, const curve *b, mat__ip_t *ip) {
        return mat__int_curve2curve(a, b, ip, 0);
    }
    static const point *points(const mat__ip_t *ip) { return ip->pt; }
    static bool same_place(const point &a, const point &b) { return same_point(a, b); }
    static point middle(const curve &arc) {
        return round_point({(double(arc.ps.x) + arc.pe.x) / 2, (double(arc.ps.y) + arc.pe.y) / 2});
    }
};

struct in_doubles {
    using point = mat__dpoint_t;
    using curve = mat__dcurve_t;
    using outline = mat__doutline_t;
    static constexpr double SLACK = MAT_SAME;
    static constexpr double COVER_MARGIN = 2 + MAT_SAME;
    static int32_t represent(int32_t mode, curve *c, double *w, double *ang, double *sweep) {
        return mat__trans_dcurve_representation(mode, c, w, ang, sweep);
    }
    static int32_t intersect(const curve *a, const curve *b, mat__ip_t *ip) {
        return mat_int_dcurve2dcurve(a, b, ip, 0);
    }
    static const point *points(const mat__ip_t *ip) { return ip->dpt; }
    static bool same_place(const point &a, const point &b) { return same(a.x, b.x) && same(a.y, b.y); }
    static point middle(const curve &arc) { return {(arc.ps.x + arc.pe.x) / 2, (arc.ps.y + arc.pe.y) / 2}; }
};

template <class In>
int32_t make_cap(const typename In::point &about, double r, double from, double sweep, typename In::curve *cap) {
    *cap = {};
    cap->pc = about;
    double w = 2 * r;
    return In::represent(1, cap, &w, &from, &sweep);
}

// The piece of a cap between two points. Caps that nearly coincide may cross a little beyond their ends, as these are
// rounded: the piece that runs backward there is a segment, not a nearly full circle.
template <class In>
int32_t add_cap_piece(const typename In::point &from, const typename In::point &to, const typename In::point &about,
                      bool cw, typename In::outline *outline) {
    if (In::same_place(from, to)) return 0;
    const double ux = double(from.x) - about.x, uy = double(from.y) - about.y;
    const double vx = double(to.x) - about.x, vy = double(to.y) - about.y;
    const double left = ux * vy - uy * vx;
    if ((cw ? left >= 0 : left <= 0) && ux * vx + uy * vy > 0) {
        ADD(outline, MAT_SHAPE_SEG, seg, {from, to});
    } else {
        ADD(outline, MAT_SHAPE_CURVE, curve, {from, to, about, {cw, 0, 0}});
    }
    return 0;
}

// An arc whose caps overlap, walked clockwise from a to b: the outer arc with the caps up to Q_out, where they cross
// outside, and the inner arc with the caps up to Q_in, where they cross inside.
template <class In>
int32_t add_overlapping_caps(const typename In::curve &arc, const mat__point_t &centre, double r, double ang,
                             double sweep, typename In::outline *outline) {
    typename In::point a = arc.ps, b = arc.pe;
    if (!arc.flags.cw) {
        std::swap(a, b);
        ang += sweep;
        if (ang > MAT_PI) ang -= MAT_FULL_TURN;
        sweep = -sweep;
    }
    double end = ang + sweep;
    if (end < -MAT_PI) end += MAT_FULL_TURN;
    typename In::curve cap_a, cap_b;
    TRY(make_cap<In>(a, r, ang > 0 ? ang - MAT_PI : ang + MAT_PI, -MAT_PI, &cap_a));
    TRY(make_cap<In>(b, r, end, -MAT_PI, &cap_b));

    static mat_ip_static kept;
    mat__ip_t *ip;
    TRY(kept.ready(2, &ip));
    TRY(In::intersect(&cap_a, &cap_b, ip));
    if (ip->num < 2) {
        // The rounded ends give the caps different radii, and where they nearly coincide their crossings move far.
        const mat__dcircle_t about_a = {{double(a.x), double(a.y)}, r}, about_b = {{double(b.x), double(b.y)}, r};
        TRY(mat__int_dcircle2dcircle(&about_a, &about_b, ip, 0));
    }
    typename In::point q_out = In::middle(arc), q_in = q_out;
    if (ip->num == 1) {
        q_out = q_in = In::points(ip)[0];
    } else if (ip->num > 1) {
        const auto from_centre = [&](const mat__point_t &p) {
            const double dx = double(p.x) - centre.x, dy = double(p.y) - centre.y;
            return dx * dx + dy * dy;
        };
        const bool first_out = from_centre(ip->pt[0]) > from_centre(ip->pt[1]) + In::SLACK;
        q_out = In::points(ip)[first_out ? 0 : 1];
        q_in = In::points(ip)[first_out ? 1 : 0];
    }
    const mat__arc_flags_t cw = {1, 0, 0};
    ADD(outline, MAT_SHAPE_CURVE, curve, {cap_a.pe, cap_b.ps, arc.pc, cw});
    TRY(add_cap_piece<In>(cap_b.ps, q_out, b, true, outline));
    TRY(add_cap_piece<In>(q_out, cap_a.pe, a, true, outline));
    if (std::fabs(double(cap_a.ps.x) - cap_b.pe.x) <= 1 && std::fabs(double(cap_a.ps.y) - cap_b.pe.y) <= 1) {
        ADD(outline, MAT_SHAPE_CURVE, curve, {cap_a.ps, cap_a.ps, arc.pc, cw});  // the caps leave a round hole
        return 0;
    }
    ADD(outline, MAT_SHAPE_CURVE, curve, {cap_a.ps, cap_b.pe, arc.pc, cw});
    TRY(add_cap_piece<In>(cap_b.pe, q_in, b, false, outline));
    return add_cap_piece<In>(q_in, cap_a.ps, a, false, outline);
}

// Two caps, the outer arc and the inner one.
template <class In>
int32_t add_caps_and_sides(const typename In::curve &arc, double r, double ang, double sweep,
                           typename In::outline *outline) {
    const double turn = arc.flags.cw ? MAT_PI : -MAT_PI;
    typename In::curve start, end;
    TRY(make_cap<In>(arc.ps, r, ang, turn, &start));
    TRY(make_cap<In>(arc.pe, r, ang + sweep - MAT_PI, turn, &end));
    ADD(outline, MAT_SHAPE_CURVE, curve, start);
    ADD(outline, MAT_SHAPE_CURVE, curve, end);
    const typename In::point sides[2][2] = {{start.ps, end.pe}, {start.pe, end.ps}};
    for (const auto &[from, to] : sides) {
        if (In::same_place(from, to)) continue;
        const double to_centre = std::fabs(double(from.x) - arc.pc.x) + std::fabs(double(from.y) - arc.pc.y);
        if (to_centre < NEAR_CENTRE) {
            ADD(outline, MAT_SHAPE_SEG, seg, {from, to});
        } else {
            ADD(outline, MAT_SHAPE_CURVE, curve, {from, to, arc.pc, {arc.flags.cw, 0, 0}});
        }
    }
    return 0;
}

// The primitives of an arc whose stroke has a width and whose ends lie apart. *covers_centre is 1, and nothing added,
// when the boundary is to be taken from the arc's contour.
template <class In>
int32_t add_stroked_arc(const typename In::curve &arc, const mat__point_t &centre, double r, double diameter,
                        double ang, double sweep, typename In::outline *outline, bool *covers_centre) {
    const double dx = double(arc.pe.x) - arc.ps.x;
    const double dy = double(arc.pe.y) - arc.ps.y;
    const bool caps_overlap = 4 * r * r + In::SLACK >= dx * dx + dy * dy;
    const bool is_plain = std::fabs(sweep) <= MAT_PI && 2 * r + In::SLACK < diameter;
    *covers_centre = caps_overlap && !is_plain && diameter <= 2 * r + In::COVER_MARGIN;
    if (*covers_centre) return 0;
    return caps_overlap && !is_plain ? add_overlapping_caps<In>(arc, centre, r, ang, sweep, outline)
                                     : add_caps_and_sides<In>(arc, r, ang, sweep, outline);
}

// Whether the ends nearly coincide. A short arc is then drawn as a dot, and one of more than half a turn as a ring.
bool ends_coincide(const mat__arc_t *arc) {
    return std::fabs(double(arc->pe.x) - arc->ps.x) < SHORT_CHORD &&
           std::fabs(double(arc->pe.y) - arc->ps.y) < SHORT_CHORD;
}

int32_t set_arc_limits(const mat__arc_t *arc, mat__limits_t *limits) {
    TRY(mat__trans_curve_limits(arc_curve(arc), limits));
    *limits = grown_box(*limits, arc->w.r);
    return 0;
}

}  // namespace

// ---- The record ----

int32_t mat__trans_construct(mat__outline_t *outline, int32_t alloc) {
    CHECK(IS_PTR(outline));

    *outline = {};
    if (alloc == 0) return 0;
    CHECK_AS(alloc > 0, "outline->alloc > 0", MAT_TRANS_ERR_MEMORY);
    outline->s = NEW_ARRAY(mat__shape_t, alloc);
    CHECK_AS(outline->s, "(outline->s) != ((void *)0)", MAT_TRANS_ERR_MEMORY);
    outline->alloc = alloc;
    return 0;
}

void mat__trans_destruct(mat__outline_t *outline) {
    if (!IS_PTR(outline)) return;
    for (int32_t i = 0; i < outline->num; ++i) {
        if (outline->s[i].type == MAT_SHAPE_CONT) mat__cont_free(outline->s[i].s.cont);
    }
    FREE_ARRAY(outline->s);
    *outline = {};
}

int32_t mat__trans_outline_limits(mat__outline_t *outline) {
    CHECK(IS_PTR(outline));

    TRY(mat__trans_shapes_limits(outline->s, outline->num, &outline->limits));
    return 0;
}

int32_t mat__trans_outline_add(const mat__shape_t *shape, mat__outline_t *o) {
    CHECK(IS_PTR(o));
    CHECK(IS_PTR(shape));

    mat__shape_t copy = *shape;  // it may stand in the array that grows
    if (o->num >= o->alloc) {
        const int32_t alloc = sat_i32(o->num + std::clamp<int64_t>(int64_t{2} * o->alloc, 1, 1000000));
        mat__shape_t *_new_buf = RESIZE_ARRAY(o->s, alloc);
        if (!IS_PTR(_new_buf)) mat__trans_destruct(o);
        CHECK_ALLOC(IS_PTR(_new_buf));
        o->s = _new_buf;
        o->alloc = alloc;
    }
    if (copy.type == MAT_SHAPE_CONT) TRY(mat__cont_dup_fn(copy.s.cont, &copy.s.cont, MAT_MODULE, __LINE__));
    o->s[o->num++] = copy;
    TRY(mat__trans_expand_limits_s(&o->limits, &copy));
    return 0;
}

int32_t mat__trans_outline_merge(mat__outline_t *o1, mat__outline_t *o2) {
    if (!IS_PTR(o1) || o1->num == 0) return 0;
    CHECK(IS_PTR(o2));

    widen(o2->limits, o1->limits);
    const int32_t num = sat_i32(int64_t{o1->num} + o2->num);
    if (num >= o2->alloc) {
        const int32_t alloc = grown(num, o2->alloc, o1->num);
        mat__shape_t *_new_buf = RESIZE_ARRAY(o2->s, alloc);
        if (!IS_PTR(_new_buf)) {
            o2->alloc = 0;
            mat__trans_destruct(o2);
        }
        CHECK_ALLOC(IS_PTR(_new_buf));
        o2->s = _new_buf;
        o2->alloc = alloc;
    }
    std::copy_n(o1->s, o1->num, o2->s + o2->num);
    o2->num = num;
    FREE_ARRAY(o1->s);
    *o1 = {};
    return 0;
}

int32_t mat__trans_outline(mat__outline_t *o, const mat__trans_t *trans) {
    CHECK(IS_PTR(o));

    for (int32_t i = 0; i < o->num; ++i) {
        // A shape without width stays what it is.
        const bool is_thin = o->s[i].type & (MAT_SHAPE_POINT | MAT_SHAPE_SEG | MAT_SHAPE_CURVE);
        TRY(is_thin ? mat__trans_shape2(&o->s[i], trans) : mat__trans_shape3(&o->s[i], trans));
    }
    return mat__trans_outline_limits(o);
}

// ---- Simple shapes ----

int32_t mat_trans_point_outline(const mat__point_t *point, mat__outline_t *outline) {
    CHECK(IS_PTR(point) && IS_PTR(outline));

    outline->num = 0;
    ADD(outline, MAT_SHAPE_POINT, point, *point);
    outline->limits = box_around(*point, 0);
    return 0;
}

int32_t mat_trans_seg_outline(const mat__seg_t *seg, mat__outline_t *outline) {
    CHECK(IS_PTR(seg) && IS_PTR(outline));

    outline->num = 0;
    ADD(outline, MAT_SHAPE_SEG, seg, *seg);
    TRY(mat__trans_seg_limits(seg, &outline->limits));
    return 0;
}

int32_t mat_trans_curve_outline(const mat__curve_t *curve, mat__outline_t *outline) {
    CHECK(IS_PTR(curve) && IS_PTR(outline));

    outline->num = 0;
    ADD(outline, MAT_SHAPE_CURVE, curve, *curve);
    TRY(mat__trans_curve_limits(curve, &outline->limits));
    return 0;
}

int32_t mat_trans_circle_outline(const mat__circle_t *circle, mat__outline_t *outline) {
    CHECK(IS_PTR(circle) && circle->r >= 0 && IS_PTR(outline));

    outline->num = 0;
    ADD(outline, MAT_SHAPE_CIRCLE, circle, *circle);
    outline->limits = box_around(circle->pc, circle->r);
    return 0;
}

int32_t mat_trans_rect_outline(const mat__rect_t *rect, mat__outline_t *outline) {
    CHECK(IS_PTR(rect) && IS_PTR(outline));
    CHECK(rect->w >= 0 && rect->h >= 0);

    outline->num = 0;
    const mat__point_t &ll = rect->pll;
    return add_box({ll.x, ll.y, sat_i32(int64_t{ll.x} + rect->w), sat_i32(int64_t{ll.y} + rect->h)}, outline);
}

int32_t mat_trans_square_outline(const mat__square_t *square, mat__outline_t *outline) {
    CHECK(IS_PTR(square) && IS_PTR(outline));
    CHECK(square->r >= 0);

    outline->num = 0;
    return add_box(box_around(square->pc, square->r), outline);
}

// ---- Stroked lines ----

int32_t mat__trans_line_outline(const mat__line_t *line, mat__outline_t *outline) {
    CHECK(IS_PTR(line) && IS_PTR(outline));

    outline->num = 0;
    const mat__point_t ps = line->seg.ps, pe = line->seg.pe;
    const int64_t r = line->w.r;
    if (r > 0 && line->w.cap == MAT_CAP_SQUARE) {
        mat__shape_t shape = {};
        TRY(mat__trans_sqr_line_shape(line, &shape));
        if (shape.type == MAT_SHAPE_RECT) return mat_trans_rect_outline(&shape.s.rect, outline);
        const mat_cont_holder poly(shape.s.cont);
        for (const mat__cont_rec_t &rec : edges_of(poly.cont)) {
            const mat__cont_rec_t *edge = &rec;
            CHECK(((edge)->flags.type) == 3);
            ADD(outline, MAT_SHAPE_SEG, seg, edge->e.seg);
        }
        outline->limits = box_of(poly.cont);
        return 0;
    }

    mat__limits_t ends = box_around(ps, 0);
    widen(ends, pe);
    const mat__limits_t limits = grown_box(ends, r);
    int32_t kind;
    TRY(mat_query_line_kind(line, &kind));
    if (r == 0) {
        ADD(outline, MAT_SHAPE_SEG, seg, line->seg);
    } else if (kind == 0) {
        ADD(outline, MAT_SHAPE_CIRCLE, circle, {ps, static_cast<int32_t>(r)});
    } else if (kind == 3) {
        const double ang = std::atan2(double(ps.y) - pe.y, double(ps.x) - pe.x) + MAT_PI / 2;
        mat__curve_t start, end;
        TRY(make_cap<in_ints>(ps, double(r), ang, -MAT_PI, &start));
        TRY(make_cap<in_ints>(pe, double(r), ang, MAT_PI, &end));
        ADD(outline, MAT_SHAPE_CURVE, curve, start);
        ADD(outline, MAT_SHAPE_CURVE, curve, end);
        ADD(outline, MAT_SHAPE_SEG, seg, {start.ps, end.ps});
        ADD(outline, MAT_SHAPE_SEG, seg, {start.pe, end.pe});
    } else {
        // Two sides and two caps; each cap runs from the lower or left side to the other.
        const bool upright = kind == 1;
        const auto side = [&](const mat__point_t &p, int64_t d) -> mat__point_t {
            return upright ? mat__point_t{sat_i32(p.x + d), p.y} : mat__point_t{p.x, sat_i32(p.y + d)};
        };
        const uint32_t cw = upright ? ps.y > pe.y : ps.x < pe.x;
        ADD(outline, MAT_SHAPE_SEG, seg, {side(ps, -r), side(pe, -r)});
        ADD(outline, MAT_SHAPE_SEG, seg, {side(ps, r), side(pe, r)});
        ADD(outline, MAT_SHAPE_CURVE, curve, {side(ps, -r), side(ps, r), ps, {cw, 0, 0}});
        ADD(outline, MAT_SHAPE_CURVE, curve, {side(pe, -r), side(pe, r), pe, {1 - cw, 0, 0}});
    }
    outline->limits = limits;
    return 0;
}

int32_t mat__trans_sqr_line_shape(const mat__line_t *line, mat__shape_t *shape) {
    CHECK(IS_PTR(line) && IS_PTR(shape));
    CHECK(line->w.cap == 1);

    const mat__point_t ps = line->seg.ps, pe = line->seg.pe;
    const int64_t r = line->w.r;
    if (ps.x == pe.x || ps.y == pe.y) {
        const mat__point_t ll = {std::min(ps.x, pe.x), std::min(ps.y, pe.y)};
        const int64_t dx = std::abs(int64_t{pe.x} - ps.x), dy = std::abs(int64_t{pe.y} - ps.y);
        shape->type = MAT_SHAPE_RECT;
        shape->s.rect = {{sat_i32(ll.x - r), sat_i32(ll.y - r)}, sat_i32(dx + 2 * r), sat_i32(dy + 2 * r)};
        return 0;
    }

    const mat__point_t low = ps.y < pe.y ? ps : pe, high = ps.y < pe.y ? pe : ps;
    mat__query_ext_t away = {};
    away.dir = 1;
    away.by.dist = static_cast<int32_t>(r);
    mat__point_t e1, e2;
    away.npoint = 1;
    TRY(mat__query_point_extr(&low, &high, &away, &e1));
    away.npoint = 2;
    TRY(mat__query_point_extr(&low, &high, &away, &e2));
    const double dx = double(e2.x) - e1.x, dy = double(e2.y) - e1.y;
    const double len = std::sqrt(dx * dx + dy * dy);
    const int64_t p = round_i32(double(r) * dy / len), q = round_i32(double(r) * std::fabs(dx) / len);
    const auto corner = [](const mat__point_t &e, int64_t x, int64_t y) {
        const mat__point_t at = moved_point(e, x, y);
        return seg_rec(at, at);
    };
    mat__cont_rec_t rising[4] = {corner(e1, -p, q), corner(e2, -p, q), corner(e2, p, -q), corner(e1, p, -q)};
    mat__cont_rec_t falling[4] = {corner(e1, p, q), corner(e1, -p, -q), corner(e2, -p, -q), corner(e2, p, q)};

    mat_cont_holder poly;
    TRY(mat__poly_create_fn(6, &poly, MAT_MODULE, __LINE__));
    for (int i = 0; i < 4; ++i)
        TRY(mat__poly_add_edges(&poly, dx > 0 ? &rising[i] : &falling[i], 1));
    TRY(mat__poly_close(poly));
    CHECK(((poly)->e.poly.flags.is_island));
    shape->type = MAT_SHAPE_CONT;
    shape->s.cont = poly.release();
    return 0;
}

// ---- Stroked arcs ----

int32_t mat_trans_arc_outline(const mat__arc_t *arc, mat__outline_t *outline) {
    CHECK(IS_PTR(arc) && IS_PTR(outline));

    outline->num = 0;
    mat__curve_t curve = *arc_curve(arc);
    double diameter, ang, sweep;
    TRY(mat__trans_arc_representation(0, &curve, &diameter, &ang, &sweep));
    const int64_t r = arc->w.r;
    if (r == 0) {
        ADD(outline, MAT_SHAPE_CURVE, curve, curve);
        return set_arc_limits(arc, &outline->limits);
    }
    if (same_point(arc->ps, arc->pe) || (ends_coincide(arc) && std::fabs(sweep) > MAT_PI)) {
        const int32_t outer = round_i32(diameter / 2 + double(r));
        const int64_t inner = outer - 2 * r;
        ADD(outline, MAT_SHAPE_CIRCLE, circle, {arc->pc, outer});
        if (inner >= 4) ADD(outline, MAT_SHAPE_CIRCLE, circle, {arc->pc, static_cast<int32_t>(inner)});
        outline->limits = box_around(arc->pc, outer);
        return 0;
    }
    if (ends_coincide(arc)) {
        const mat__point_t middle = in_ints::middle(curve);
        ADD(outline, MAT_SHAPE_CIRCLE, circle, {middle, static_cast<int32_t>(r)});
        outline->limits = box_around(middle, r);
        return 0;
    }
    bool covers_centre;
    TRY(add_stroked_arc<in_ints>(curve, arc->pc, double(r), diameter, ang, sweep, outline, &covers_centre));
    if (covers_centre) TRY(mat_trans_arc_outline_from_cont(arc, outline));
    return set_arc_limits(arc, &outline->limits);
}

int32_t mat_trans_arc_outline_from_cont(const mat__arc_t *arc, mat__outline_t *outline) {
    CHECK(IS_PTR(arc) && IS_PTR(outline));

    // An outline has round caps whatever the arc's are.
    mat__arc_t round = *arc;
    round.w.cap = MAT_CAP_ROUND;
    mat_cont_holder cont;
    TRY(mat__cont_arc(&round, &cont));
    int32_t n_edge = 0;
    if (IS_CHECKED_POLY(cont)) n_edge = cont->e.poly.nedge;
    CHECK(IS_CHECKED_POLY(cont) && (((3) <= (n_edge)) && ((n_edge) <= (7))));
    for (mat__cont_rec_t &edge : edges_of(cont.cont)) {
        const bool is_curve = is_arc(edge);
        double diameter = 3, ang, sweep;
        if (is_curve && n_edge > 3) TRY(mat__trans_curve_representation(0, &edge.e.curve, &diameter, &ang, &sweep));
        if (!is_curve || diameter < 3.0) {
            ADD(outline, MAT_SHAPE_SEG, seg, edge.e.seg);
        } else {
            ADD(outline, MAT_SHAPE_CURVE, curve, edge.e.curve);
        }
    }
    return 0;
}

int32_t mat_trans_arc_doutline(const mat__arc_t *arc, mat__doutline_t *outline) {
    CHECK(IS_PTR(arc) && IS_PTR(outline));

    outline->num = 0;
    mat__dcurve_t curve = to_dcurve(*arc_curve(arc));
    double radius, diameter, ang, sweep;
    TRY(mat__trans_dcurve_round(&curve, &radius));
    TRY(mat__trans_dcurve_representation(0, &curve, &diameter, &ang, &sweep));
    const double r = arc->w.r;
    if (r == 0) {
        ADD(outline, MAT_SHAPE_CURVE, curve, curve);
        return set_arc_limits(arc, &outline->limits);
    }
    if (in_doubles::same_place(curve.ps, curve.pe) || (ends_coincide(arc) && std::fabs(sweep) > MAT_PI)) {
        const double outer = diameter / 2 + r;
        ADD(outline, MAT_SHAPE_CIRCLE, circle, {curve.pc, outer});
        if (outer - 2 * r > 1.000001) ADD(outline, MAT_SHAPE_CIRCLE, circle, {curve.pc, outer - 2 * r});
        outline->limits = {round_i32(curve.pc.x - outer), round_i32(curve.pc.y - outer), round_i32(curve.pc.x + outer),
                           round_i32(curve.pc.y + outer)};
        return 0;
    }

    // A dot and a stroke that covers the centre come from the integer outline.
    mat__outline_t in_integers = {};
    int32_t status = 0;
    bool covers_centre = false;
    if (ends_coincide(arc)) {
        const mat__line_t line = {{round_point(curve.ps), round_point(curve.pe)}, {MAT_CAP_ROUND, arc->w.r}};
        status = mat__trans_line_outline(&line, &in_integers);
        outline->limits = in_integers.limits;
    } else {
        TRY(add_stroked_arc<in_doubles>(curve, arc->pc, r, diameter, ang, sweep, outline, &covers_centre));
        TRY(set_arc_limits(arc, &outline->limits));
        if (covers_centre) status = mat_trans_arc_outline_from_cont(arc, &in_integers);
    }
    if (!status) status = mat_trans_outline_to_doutline(&in_integers, outline);
    mat__trans_destruct(&in_integers);
    TRY(status);
    return 0;
}

int32_t mat_trans_outline_to_doutline(const mat__outline_t *outline, mat__doutline_t *doutline) {
    CHECK(IS_PTR(outline) && IS_PTR(doutline));

    for (int32_t i = 0; i < outline->num; ++i) {
        const mat__shape_t &shape = outline->s[i];
        switch (shape.type) {
        case MAT_SHAPE_POINT:
            ADD(doutline, MAT_SHAPE_POINT, point, to_dpoint(shape.s.point));
            break;
        case MAT_SHAPE_SEG:
            ADD(doutline, MAT_SHAPE_SEG, seg, {to_dpoint(shape.s.seg.ps), to_dpoint(shape.s.seg.pe)});
            break;
        case MAT_SHAPE_CURVE:
            ADD(doutline, MAT_SHAPE_CURVE, curve, to_dcurve(shape.s.curve));
            break;
        case MAT_SHAPE_CIRCLE:
            ADD(doutline, MAT_SHAPE_CIRCLE, circle, {to_dpoint(shape.s.circle.pc), double(shape.s.circle.r)});
            break;
        default:
            FAIL_CHECK("outline->s[i].type & 0", MAT_TRANS_ERR_SHAPE_TYPE);
        }
    }
    return 0;
}
