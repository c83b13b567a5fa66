// Area and circumference of polygons.
//
// The area is a sum over the edges, each with the area between it and the x axis; arcs add or take the area between
// themselves and their chords. It is positive for a clockwise polygon.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"
#include "mat/cont.h"
#include "mat/query.h"
#include "mat/trans.h"

constexpr int32_t MIN_SECTOR_CHORD = 10;  // units; with closer ends, rounding makes the sector's angle unreliable
constexpr double MIN_SECTOR_SWEEP =
    0.001;                              // radians; the sector of a flatter or nearly closed arc loses too many digits
constexpr double SWEEP_SLACK = 0.0001;  // radians by which rounded ends can miss a quarter or a full turn

static double seg_term(const mat__point_t &ps, const mat__point_t &pe) {
    return (ps.y * 0.5 + pe.y * 0.5) * (static_cast<double>(pe.x) - ps.x);
}

double mat_poly_area_term_seg(const mat__point_t *ps, const mat__point_t *pe) {
    return seg_term(*ps, *pe);
}

// ---- Arcs by their sector ----

static bool far_apart(const mat__point_t &a, const mat__point_t &b) {
    return chebyshev_dist(b, a) >= MIN_SECTOR_CHORD;
}

int32_t mat_poly_area_term_exact(const mat__cont_rec_t *edge, double *term) {
    *term = 0;
    if (edge->flags.type == MAT_CONT_TYPE_SEG) *term = seg_term(edge->e.seg.ps, edge->e.seg.pe);
    if (!is_arc(*edge)) return 0;
    const mat__curve_t &arc = edge->e.curve;
    if (!far_apart(arc.ps, arc.pe)) return mat_poly_area_term_caps(edge, term);

    const auto [sx, sy] = between(arc.pc, arc.ps);
    const auto [ex, ey] = between(arc.pc, arc.pe);
    double sweep = std::atan2(sy, sx) - std::atan2(ey, ex);
    if (sweep <= 0) {
        sweep = arc.flags.cw ? sweep + MAT_FULL_TURN : -sweep;
    } else if (!arc.flags.cw) {
        sweep = MAT_FULL_TURN - sweep;
    }
    if (sweep < MIN_SECTOR_SWEEP || MAT_FULL_TURN - sweep < MIN_SECTOR_SWEEP)
        return mat_poly_area_term_caps(edge, term);

    const double sector = (sx * sx + sy * sy) * sweep / 2;
    *term = seg_term(arc.ps, arc.pc) + seg_term(arc.pc, arc.pe) + (arc.flags.cw ? sector : -sector);
    return 0;
}

// ---- Arcs by pieces within a quadrant, each its chord and the cap above it ----

int32_t mat_poly_circle_quarters(const mat__cont_rec_t *edge, mat__cont_rec_t *curves, int32_t *n) {
    const mat__curve_t &circle = edge->e.curve;
    const mat__point_t &pc = circle.pc;
    const int64_t r = rounded_dist(circle.pe, pc);
    const mat__point_t corners[5] = {{sat_i32(pc.x + r), pc.y},
                                     {pc.x, sat_i32(pc.y - r)},
                                     {sat_i32(pc.x - r), pc.y},
                                     {pc.x, sat_i32(pc.y + r)},
                                     {sat_i32(pc.x + r), pc.y}};
    for (int32_t i = 0; i < 4; ++i) {
        curves[i] = *edge;
        curves[i].e.curve.ps = corners[circle.flags.cw ? i : i + 1];
        curves[i].e.curve.pe = corners[circle.flags.cw ? i + 1 : i];
    }
    *n = 4;
    return 0;
}

int32_t mat_poly_arc_quadrant_pieces(const mat__cont_rec_t *edge_in, mat__cont_rec_t *curves, int32_t *n_curve_p) {
    CHECK(IS_PTR(edge_in));
    CHECK(IS_PTR(curves));
    CHECK(IS_PTR(n_curve_p));
    CHECK(((edge_in)->flags.type) == 4);

    curves[0] = *edge_in;
    *n_curve_p = 0;
    mat__curve_t arc = edge_in->e.curve;
    double w, ang, sweep;
    TRY(mat__trans_curve_representation(0, &arc, &w, &ang, &sweep));
    sweep = std::clamp(sweep, -MAT_FULL_TURN, MAT_FULL_TURN);

    const bool above = arc.ps.y >= arc.pc.y && arc.pe.y >= arc.pc.y;
    const bool below = arc.ps.y <= arc.pc.y && arc.pe.y <= arc.pc.y;
    if (std::fabs(sweep) < MAT_PI / 2 - SWEEP_SLACK && (above || below)) {
        *n_curve_p = 1;
        return 0;
    }
    if (std::fabs(sweep) + SWEEP_SLACK > MAT_FULL_TURN) return mat_poly_circle_quarters(edge_in, curves, n_curve_p);

    if (ang < 0) ang += MAT_FULL_TURN;
    if (!(ang >= 0.0)) mat_poly_log_edge(edge_in);
    CHECK(ang >= 0.0);

    // Cut at each axis direction that lies ahead, until the end.
    const bool ccw = sweep > 0;
    const double end = ang + sweep;
    int32_t n_seg = 0;
    for (int32_t quarter = 0; ccw ? ang < end - MAT_SAME : ang > end + MAT_SAME; ++quarter) {
        const double axis = (ccw ? quarter : 4 - quarter) * (MAT_PI / 2);
        const double cut = ccw ? std::min(axis, end) : std::max(axis, end);
        double piece = cut - ang;
        if (ccw ? piece <= MAT_SAME : piece >= -MAT_SAME) continue;
        if (n_seg >= 5) mat_poly_log_edge(edge_in);
        CHECK_AS(n_seg < 5, ccw ? "n_seg<5" : "n_seg < 5");
        curves[n_seg] = *edge_in;
        TRY(mat__trans_curve_representation(1, &curves[n_seg].e.curve, &w, &ang, &piece));
        ang = cut;
        ++n_seg;
    }
    *n_curve_p = n_seg;
    return 0;
}

int32_t mat_poly_area_term_caps(const mat__cont_rec_t *edge, double *term) {
    *term = 0;
    if (edge->flags.type == MAT_CONT_TYPE_SEG) {
        *term = seg_term(edge->e.seg.ps, edge->e.seg.pe);
        return 0;
    }
    CHECK_AS(edge->flags.type == MAT_CONT_TYPE_CURVE, "((edge)->flags.type) == -1");

    mat__cont_rec_t pieces[5];
    int32_t n_curve = 0;
    TRY(mat_poly_arc_quadrant_pieces(edge, pieces, &n_curve));
    if (n_curve == 0) *term = seg_term(edge->e.curve.ps, edge->e.curve.pe);

    double sum = *term;
    for (int32_t i = 0; i < n_curve; ++i) {
        mat__curve_t &piece = pieces[i].e.curve;
        double w, ang, sweep;
        TRY(mat__trans_curve_representation(0, &piece, &w, &ang, &sweep));
        const double turn = std::fabs(sweep);
        const double cap_area = (turn - std::sin(turn)) * (w * w) / 8;
        if (cap_area < 0.0) mat_poly_log_edge(edge);
        CHECK(cap_area >= 0.0);
        const double chord = seg_term(piece.ps, piece.pe);
        sum += lies_right(piece.ps, piece.pe, piece.pc) ? chord + cap_area : chord - cap_area;
    }
    // The pieces lie on a true circle, the arc's ends beside it; the gaps are added, since their terms are as large as
    // the coordinates.
    if (n_curve > 0) {
        const mat__curve_t &arc = edge->e.curve, &first = pieces[0].e.curve, &last = pieces[n_curve - 1].e.curve;
        const bool full = n_curve == 4 && (same_point(first.ps, last.pe) || same_point(first.pe, last.ps));
        sum += full ? seg_term(arc.ps, arc.pe) : seg_term(arc.ps, first.ps) + seg_term(last.pe, arc.pe);
    }
    *term = sum;
    return 0;
}

// ---- Polygons ----

int32_t mat_poly_signed_area(const mat__cont_rec_t *poly, uint8_t exact, double *area) {
    double sum = 0;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        if (edge.flags.type == MAT_CONT_TYPE_SEG) {
            sum += seg_term(edge.e.seg.ps, edge.e.seg.pe);
            continue;
        }
        double term;
        TRY(exact ? mat_poly_area_term_exact(&edge, &term) : mat_poly_area_term_caps(&edge, &term));
        sum += term;
    }
    *area = sum;
    return 0;
}

int32_t mat__poly_calc_area(const mat__cont_rec_t *poly, double *area_p) {
    CHECK(IS_PTR(poly) && IS_CHECKED_POLY(poly) && IS_PTR(area_p));

    TRY(mat_poly_signed_area(poly, 1, area_p));
    return 0;
}

int32_t mat__poly_calc_circumference(const mat__cont_rec_t *poly, double *circumference_p) {
    CHECK(IS_PTR(poly) && IS_CHECKED_POLY(poly));
    CHECK(IS_PTR(circumference_p));

    double sum = 0.0;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        mat__shape_t shape;
        double len;
        TRY(mat__cont_edge2shape(&edge, &shape, nullptr));
        TRY(mat__query_shape_len(&shape, &len));
        sum += len;
    }
    *circumference_p = sum;
    return 0;
}

// ---- The edge whose check failed, for the log ----

int32_t mat_poly_log_edge(const mat__cont_rec_t *edge) {
    const bool is_seg = edge->flags.type == MAT_CONT_TYPE_SEG;
    const mat__point_t &ps = edge->e.seg.ps, &pe = edge->e.seg.pe;
    const auto mm = [](int32_t v) { return v * MAT_MM_PER_INCH / MAT_UNITS_PER_INCH; };
    const auto inch = [](int32_t v) { return v / MAT_UNITS_PER_INCH; };
    vez__log_write("NONE",
                   is_seg ? "@$@#mat_poly@$@#GENERAL@$@#87@$@#Segment coordinates (mm): XS=%f,YS=%f,XE=%f,YE=%f\n"
                          : "@$@#mat_poly@$@#GENERAL@$@#98@$@#Curve coordinates (mm): XS=%f,YS=%f,XE=%f,YE=%f\n",
                   mm(ps.x), mm(ps.y), mm(pe.x), mm(pe.y));
    vez__log_write("NONE",
                   is_seg ? "@$@#mat_poly@$@#GENERAL@$@#92@$@#Segment coordinates (Inch): XS=%f,YS=%f,XE=%f,YE=%f\n"
                          : "@$@#mat_poly@$@#GENERAL@$@#103@$@#Curve coordinates (Inch): XS=%f,YS=%f,XE=%f,YE=%f\n",
                   inch(ps.x), inch(ps.y), inch(pe.x), inch(pe.y));
    return 0;
}
