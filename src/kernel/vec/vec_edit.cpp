// Single edges changed: moved to a side, trimmed, lengthened, joined to the next one.
//
//        ps'-------->pe'    ^ distance: an edge moves to its left; a negative distance moves it to its right
//        ps--------->pe     |
//
// An arc that comes out too short is kept as its chord.
#define MAT_MODULE "mat/mat_vec"
#include "kernel/vec/vec.h"

#include <cmath>

#include "kernel/base/check.h"
#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "mat/int.h"
#include "mat/trans.h"

namespace {

constexpr int32_t SHORTEST_TRIMMED = 400;  // units (1 micrometre); an arc that is trimmed alone has a longer chord
constexpr int32_t MIN_SHORTEST = 10, MAX_SHORTEST = 100;  // units; in an offset it is half the distance, within these
constexpr double MAX_RADIUS = 1073741823.0;               // of a bridge arc
constexpr double MIN_LEAN = 0.001;   // a normal that leans less towards the other point never reaches the centre
constexpr double NO_ANGLE = 0.0001;  // square units; smaller cross and dot products define no angle
constexpr double NEAR_HALF_TURN = 0.15707963267948966;  // pi / 20

bool is_unit(const mat__dpoint_t &n) {
    return same(dot(n, n), 1);
}

int32_t mat_vec_recentre_curve(mat__curve_t &curve) {
    mat__dcurve_t dcurve = to_dcurve(curve);
    double r;
    TRY(mat__trans_dcurve_round(&dcurve, &r));
    curve.pc = round_point(dcurve.pc);
    return 0;
}

}  // namespace

int32_t mat_vec_shortest_edge(double dist) {
    return std::clamp(round_i32(std::fabs(dist / 2)), MIN_SHORTEST, MAX_SHORTEST);
}

// ---- To the side ----

int32_t mat__vec_offset_seg(const mat__seg_t *seg, double dist, uint8_t, mat__seg_t *offset_p) {
    CHECK(IS_PTR(seg) && IS_PTR(offset_p));
    const auto [dx, dy] = between(seg->ps, seg->pe);
    const double len = std::sqrt(dx * dx + dy * dy);
    CHECK(len > 0.000001);

    const double move_x = dist * -dy / len;
    const double move_y = dist * dx / len;
    const double xs = seg->ps.x + move_x;
    const double ys = seg->ps.y + move_y;
    const double xe = seg->pe.x + move_x;
    const double ye = seg->pe.y + move_y;
    CHECK(SIZE_OF(xs) < 0x7fffffff && SIZE_OF(ys) < 0x7fffffff && SIZE_OF(xe) < 0x7fffffff && SIZE_OF(ye) < 0x7fffffff);
    *offset_p = {{round_i32(xs), round_i32(ys)}, {round_i32(xe), round_i32(ye)}};
    return 0;
}

int32_t mat__vec_offset_curve(const mat__curve_t *curve, double dist, uint8_t, mat__curve_t *curve_p) {
    CHECK(IS_PTR(curve) && IS_PTR(curve_p));
    const mat__arc_flags_t flags = curve->flags;
    const mat__dcurve_t arc = to_dcurve(*curve);
    const double len = point_dist(arc.ps, arc.pc);
    CHECK(len > 0.000001);

    const double radius = std::max(flags.cw ? len + dist : len - dist, 0.0);
    const double xs = arc.pc.x + (arc.ps.x - arc.pc.x) * radius / len;
    const double ys = arc.pc.y + (arc.ps.y - arc.pc.y) * radius / len;
    // clang-format off
    CHECK((SIZE_OF(xs)< 0x7fffffff)&&(SIZE_OF(ys) < 0x7fffffff));
    // clang-format on
    const double xe = arc.pc.x + (arc.pe.x - arc.pc.x) * radius / len;
    const double ye = arc.pc.y + (arc.pe.y - arc.pc.y) * radius / len;
    // clang-format off
    CHECK((SIZE_OF(xe)< 0x7fffffff)&&(SIZE_OF(ye) < 0x7fffffff));
    // clang-format on

    mat__curve_t moved = {{round_i32(xs), round_i32(ys)}, {round_i32(xe), round_i32(ye)}, curve->pc, flags};
    TRY(mat_vec_recentre_curve(moved));
    *curve_p = moved;
    return 0;
}

int32_t mat_vec_offset_edge_impl(const mat__cont_rec_t *edge, double dist, int32_t shortest, mat__cont_rec_t *edge_p) {
    CHECK(IS_PTR(edge) && IS_PTR(edge_p));
    CHECK(IS_EDGE(edge));

    edge_p->flags.type = edge->flags.type;
    if (is_seg(*edge)) {
        TRY(mat__vec_offset_seg(&edge->e.seg, dist, 0, &edge_p->e.seg));
        return 0;
    }
    mat__curve_t &arc = edge_p->e.curve;
    TRY(mat__vec_offset_curve(&edge->e.curve, dist, 0, &arc));
    if (point_dist(arc.ps, arc.pe) + 0.5 >= shortest) return 0;

    // A short chord: the arc is small or flat, or nearly a full circle.
    const int64_t out_x = std::abs(int64_t{arc.pe.x} - arc.pc.x);
    const int64_t out_y = std::abs(int64_t{arc.pe.y} - arc.pc.y);
    if (std::max(out_x, out_y) > shortest) {
        double w, ang, sweep;
        TRY(mat__trans_curve_representation(0, &arc, &w, &ang, &sweep));
        if (std::fabs(sweep) >= MAT_PI) return 0;
    }
    edge_p->flags.type = MAT_CONT_TYPE_SEG;
    return 0;
}

int32_t mat__vec_offset_edge(const mat__cont_rec_t *edge, double dist, mat__cont_rec_t *edge_p) {
    return mat_vec_offset_edge_impl(edge, dist, mat_vec_shortest_edge(dist), edge_p);
}

// ---- Trimmed ----

int32_t mat_vec_fix_curve_edge(mat__cont_rec_t *edge, int32_t shortest) {
    mat__curve_t &arc = edge->e.curve;
    if (point_dist(arc.ps, arc.pe) + 0.5 <= shortest || point_dist(arc.pe, arc.pc) + 0.5 <= shortest) {
        edge->flags.type = MAT_CONT_TYPE_SEG;
        return 0;
    }
    TRY(mat_vec_recentre_curve(arc));
    return 0;
}

int32_t mat_vec_trim_edge_impl(const mat__cont_rec_t *edge, const mat__point_t *pt, uint8_t at_start, int32_t shortest,
                               mat__cont_rec_t *edge_p) {
    CHECK(IS_PTR(edge) && IS_PTR(pt));
    CHECK(IS_PTR(edge_p));
    CHECK(IS_EDGE(edge));

    mat__cont_rec_t trimmed = *edge;
    (at_start ? trimmed.e.seg.ps : trimmed.e.seg.pe) = *pt;  // an arc's ends stand in the same place
    if (is_arc(trimmed)) TRY(mat_vec_fix_curve_edge(&trimmed, shortest));
    *edge_p = trimmed;
    return 0;
}

int32_t mat__vec_trim_edge(const mat__cont_rec_t *edge, const mat__point_t *pt, uint8_t at_start,
                           mat__cont_rec_t *edge_p) {
    return mat_vec_trim_edge_impl(edge, pt, at_start, SHORTEST_TRIMMED, edge_p);
}

// ---- Lengthened ----

int32_t mat_vec_extend_seg(const mat__seg_t *seg, double dist, uint8_t at_end, mat__seg_t *seg_p) {
    const mat__dpoint_t ps = to_dpoint(seg->ps);
    const mat__dpoint_t pe = to_dpoint(seg->pe);
    const double len = point_dist(ps, pe) + 0.5;
    // clang-format off
    CHECK(len > 0.000001&&len <0x7fffffff);
    // clang-format on

    const double dx = (pe.x - ps.x) * (len + dist) / len;
    const double dy = (pe.y - ps.y) * (len + dist) / len;
    const mat__dpoint_t moved = at_end ? mat__dpoint_t{ps.x + dx, ps.y + dy} : mat__dpoint_t{pe.x - dx, pe.y - dy};
    if (!strictly_fits_i32(moved)) return MAT_VEC_ERR_RANGE;
    *seg_p = *seg;
    (at_end ? seg_p->pe : seg_p->ps) = round_point(moved);
    return 0;
}

int32_t mat_vec_prolong_edge_impl(const mat__cont_rec_t *edge, double dist, uint8_t at_start, mat__cont_rec_t *edge_p) {
    CHECK(IS_PTR(edge) && IS_PTR(edge_p));
    CHECK(IS_EDGE(edge));

    if (is_seg(*edge)) {
        mat__seg_t seg;
        TRY(mat_vec_extend_seg(&edge->e.seg, dist, !at_start, &seg));
        *edge_p = seg_rec(seg.ps, seg.pe);
        return 0;
    }
    // The tangent there: the normal turned right points along the arc.
    double n[2];
    TRY(mat__vec_norm_to_edge(edge, at_start, n));
    const mat__point_t end = at_start ? edge->e.curve.ps : edge->e.curve.pe;
    const double ahead = at_start ? -dist : dist;
    const mat__dpoint_t tip_exact = {end.x + ahead * n[1], end.y - ahead * n[0]};
    if (!strictly_fits_i32(tip_exact)) return MAT_VEC_ERR_RANGE;
    const mat__point_t tip = trunc_point(tip_exact);
    *edge_p = at_start ? seg_rec(tip, end) : seg_rec(end, tip);
    return 0;
}

int32_t mat__vec_prolong_edge(const mat__cont_rec_t *edge, double dist, uint8_t at_start, mat__cont_rec_t *edge_p) {
    return mat_vec_prolong_edge_impl(edge, dist, at_start, edge_p);
}

int32_t mat_vec_find_line_inter_impl(const mat__seg_t *first, const mat__seg_t *next, double reach, mat__ip_t *ip) {
    CHECK(IS_PTR(first));
    CHECK(IS_PTR(next));
    CHECK(IS_PTR(ip));

    mat__seg_t first_long, next_long;
    int32_t status = mat_vec_extend_seg(first, reach, 1, &first_long);
    if (status == 0) status = mat_vec_extend_seg(next, reach, 0, &next_long);
    if (status == MAT_VEC_ERR_RANGE) {
        ip->num = 0;
        return 0;
    }
    TRY(status);
    TRY(mat__int_seg2seg(&first_long, &next_long, ip, 0));
    return 0;
}

int32_t mat__vec_find_line_inter(const mat__seg_t *first, const mat__seg_t *next, double reach, mat__ip_t *ip) {
    return mat_vec_find_line_inter_impl(first, next, reach, ip);
}

// ---- Joined to the next ----

int32_t mat_vec_tangent_circle(const mat__point_t *p1, const mat__dpoint_t *n1, const mat__point_t *p2,
                               const mat__dpoint_t *n2, mat__dpoint_t *pc_p, double *r_p) {
    if (!is_unit(*n1) || !is_unit(*n2)) return MAT_VEC_ERR_ARGUMENT;

    *pc_p = {-1, -1};
    *r_p = MAT_FAR;
    const mat__dpoint_t a = to_dpoint(*p1);
    const mat__dpoint_t b = to_dpoint(*p2);
    const mat__dpoint_t d = b - a;
    const double lean1 = dot(d, *n1);
    const double lean2 = dot(d, *n2);
    if (!(std::fabs(lean1) >= MIN_LEAN && std::fabs(lean2) >= MIN_LEAN)) return MAT_VEC_ERR_ARGUMENT;

    // On each normal the one point equally far from p1 and p2; the farther one gives the flatter arc.
    const double t1 = dot(d, d) / 2 / lean1;
    const double t2 = dot(d, d) / 2 / -lean2;
    const bool on_first = std::fabs(t1) >= std::fabs(t2);
    const double r = std::fabs(on_first ? t1 : t2);
    *pc_p = on_first ? a + t1 * *n1 : b + t2 * *n2;
    if (!same(point_dist(*pc_p, a) + 0.5, point_dist(*pc_p, b) + 0.5) || !(r < MAX_RADIUS)) return MAT_VEC_ERR_ARGUMENT;
    *r_p = r;
    return 0;
}

int32_t mat_vec_bridge_edges(const mat__cont_rec_t *first, const mat__cont_rec_t *last, mat__cont_rec_t *bridge_p,
                             int32_t *n_edges_p) {
    CHECK(IS_PTR(first) && IS_PTR(last) && IS_EDGE(first) && IS_EDGE(last), MAT_POLY_ERR_ARGUMENT);
    CHECK(IS_PTR(bridge_p) && IS_PTR(n_edges_p), MAT_POLY_ERR_ARGUMENT);

    *n_edges_p = 0;
    double n[2][2];
    if (mat__vec_norm_to_edge(first, 0, n[0]) || mat__vec_norm_to_edge(last, 1, n[1])) return 0;
    const mat__dpoint_t n1 = {n[0][0], n[0][1]};
    const mat__dpoint_t n2 = {n[1][0], n[1][1]};
    const mat__point_t ps = first->e.seg.pe;
    const mat__point_t pe = last->e.seg.ps;

    mat__dpoint_t centre;
    double r;
    if (mat_vec_tangent_circle(&ps, &n1, &pe, &n2, &centre, &r) || r > MAX_RADIUS || !strictly_fits_i32(centre)) {
        *bridge_p = seg_rec(ps, pe);
        *n_edges_p = 1;
        return 0;
    }

    const mat__point_t pc = round_point(centre);
    const mat__dpoint_t to_ps = between(pc, ps);
    const mat__dpoint_t to_pe = between(pc, pe);
    const double across = cross(to_ps, to_pe);
    const double along = dot(to_ps, to_pe);
    bool cw = across <= 0;
    if (std::fabs(across) > NO_ANGLE || std::fabs(along) > NO_ANGLE) {
        double angle = std::atan2(across, along);
        if (angle < 0) angle += MAT_FULL_TURN;
        // Near a half turn the rounded centre may lie on the wrong side of the chord: the normals determine the sense.
        if (std::fabs(angle - MAT_PI) <= NEAR_HALF_TURN) {
            const bool away1 = dot(to_ps, n1) > 0;
            const bool away2 = dot(to_pe, n2) > 0;
            if (away1 == away2) cw = away1;
        }
    }
    mat__cont_rec_t bridge = curve_rec(ps, pe, pc, cw);
    TRY(mat_vec_recentre_curve(bridge.e.curve));
    *bridge_p = bridge;
    *n_edges_p = 1;
    return 0;
}

// ---- Sides of corners ----

int32_t mat_vec_offset_line_in_lim(const mat__seg_t &line, double direction, const mat_vec_corner_side_t &other,
                                   double distance, const mat__limits_t &lim, mat__dseg_t &moved) {
    constexpr double HALF_TURN = 6.0;  // directions are hours of a clock
    const double turn = other.direction - direction;
    const bool equal = std::fabs(turn) < 1e-5;
    double sign;
    if (equal || turn == HALF_TURN || turn == -HALF_TURN) {
        CHECK_AS(other.is_arc, "int_type == 1");
        sign = equal == other.cw ? 1 : -1;
    } else {
        sign = (-HALF_TURN < turn && turn < 0) || turn > HALF_TURN ? -1 : 1;
    }

    const auto [x1, y1] = to_dpoint(line.ps);
    const auto [x2, y2] = to_dpoint(line.pe);
    if (x1 == x2) {
        const double x = y2 >= y1 ? x1 + sign * distance : x1 - sign * distance;
        moved = {{x, double(lim.y_min)}, {x, double(lim.y_max)}};
        return 0;
    }
    if (y1 == y2) {
        const double y = x2 >= x1 ? y1 - sign * distance : y1 + sign * distance;
        moved = {{double(lim.x_min), y}, {double(lim.x_max), y}};
        return 0;
    }

    // y = m x + b, drawn over the whole width, then over the whole height where it falls short of it.
    if (direction < HALF_TURN) sign = -sign;
    const double m = (y2 - y1) / (x2 - x1);
    const double b = y1 - m * x1 + distance / std::cos(std::atan(std::fabs(m))) * sign;
    const auto end = [&](double x, double y, bool rises_to_y) {
        const mat__dpoint_t p = {x, m * x + b};
        return (rises_to_y ? p.y < y : p.y > y) ? mat__dpoint_t{(y - b) / m, y} : p;
    };
    moved = {end(lim.x_min, m > 0 ? lim.y_min : lim.y_max, m < 0),
             end(lim.x_max, m > 0 ? lim.y_max : lim.y_min, m > 0)};
    return 0;
}
