// The text format of dumps. The fields of each record are listed once, for the writer and the reader alike.
//
//     ---------------------------------
//     MAT_SHAPE
//        MAT_SHAPE_CIRCLE
//           pc = (10160, 0) (0.001000", 0.000000")
//           radius = 5080 (0.000500")
//     ---------------------------------
//
// `Fields` has a function for each form of line: integer, length, point, boolean and cap. Each takes the field's name
// and value and returns the value that the field is to have: the writer the one that it was given, the reader the one
// in the file.
#pragma once

#include "kernel/base/records.h"

struct mat_debug_type_name_t {
    uint32_t type;
    const char *name;
};

constexpr mat_debug_type_name_t MAT_DEBUG_RECORD_NAMES[] = {
    {MAT_CONT_TYPE_HDR, "MAT_CONT_TYPE_HDR"},     {MAT_CONT_TYPE_POLY, "MAT_CONT_TYPE_POLY"},
    {MAT_CONT_TYPE_LIM, "MAT_CONT_TYPE_LIM"},     {MAT_CONT_TYPE_SEG, "MAT_CONT_TYPE_SEG"},
    {MAT_CONT_TYPE_CURVE, "MAT_CONT_TYPE_CURVE"}, {MAT_CONT_TYPE_DEL, "MAT_CONT_TYPE_DEL"},
    {MAT_CONT_TYPE_NULL, "MAT_CONT_TYPE_NULL"},
};

constexpr mat_debug_type_name_t MAT_DEBUG_SHAPE_NAMES[] = {
    {MAT_SHAPE_POINT, "MAT_SHAPE_POINT"},   {MAT_SHAPE_SEG, "MAT_SHAPE_SEG"},
    {MAT_SHAPE_CURVE, "MAT_SHAPE_CURVE"},   {MAT_SHAPE_LINE, "MAT_SHAPE_LINE"},
    {MAT_SHAPE_CIRCLE, "MAT_SHAPE_CIRCLE"}, {MAT_SHAPE_SQUARE, "MAT_SHAPE_SQUARE"},
    {MAT_SHAPE_RECT, "MAT_SHAPE_RECT"},     {MAT_SHAPE_ARC, "MAT_SHAPE_ARC"},
    {MAT_SHAPE_POLY, "MAT_SHAPE_POLY"},     {MAT_SHAPE_CONT, "MAT_SHAPE_CONT"},
    {MAT_SHAPE_NULL, "MAT_SHAPE_NULL"},
};

template <class Fields, class Edge>
void mat_debug_end_fields(Fields &fields, Edge &edge) {
    edge.ps = fields.point("ps", edge.ps);
    edge.pe = fields.point("pe", edge.pe);
}

template <class Fields, class Curve>
void mat_debug_curve_fields(Fields &fields, Curve &curve) {
    mat_debug_end_fields(fields, curve);
    curve.pc = fields.point("pc", curve.pc);
    curve.flags.cw = fields.boolean("cw", curve.flags.cw);
    curve.flags.convexity = fields.boolean("convexity", curve.flags.convexity);
}

template <class Fields>
void mat_debug_width_fields(Fields &fields, mat__width_t &w) {
    w.cap = fields.cap("cap", w.cap);
    w.r = static_cast<uint32_t>(fields.length("radius", w.r));
}

template <class Fields, class Pad>
void mat_debug_pad_fields(Fields &fields, Pad &pad) {
    pad.pc = fields.point("pc", pad.pc);
    pad.r = fields.length("radius", pad.r);
}

// The result is false for an unknown type.
template <class Fields>
bool mat_debug_record_fields(Fields &fields, mat__cont_rec_t &rec) {
    auto &e = rec.e;
    switch (rec.flags.type) {
    case MAT_CONT_TYPE_HDR:
        e.hdr.nrec = fields.integer("nrec", e.hdr.nrec);
        e.hdr.nalloc = fields.integer("nalloc", e.hdr.nalloc);
        e.hdr.h_ind_id = fields.integer("h_ind_id", e.hdr.h_ind_id);
        e.hdr.flags.is_inh = fields.boolean("is_inh", e.hdr.flags.is_inh);
        e.hdr.ndel = fields.integer("ndel", e.hdr.ndel);
        return true;
    case MAT_CONT_TYPE_POLY:
        e.poly.nedge = fields.integer("nedge", e.poly.nedge);
        e.poly.nalloc = fields.integer("nalloc", e.poly.nalloc);
        e.poly.ntop = fields.integer("ntop", e.poly.ntop);
        e.poly.ytop = fields.integer("ytop", e.poly.ytop);
        e.poly.next_isl = fields.integer("next_isl", e.poly.next_isl);
        e.poly.flags.is_island = fields.boolean("is_island", e.poly.flags.is_island);
        e.poly.flags.is_checked = fields.boolean("is_checked", e.poly.flags.is_checked);
        return true;
    case MAT_CONT_TYPE_LIM:
        e.lim.xff = fields.length("xff", e.lim.xff);
        e.lim.yff = fields.length("yff", e.lim.yff);
        e.lim.limits.x_min = fields.length("x_min", e.lim.limits.x_min);
        e.lim.limits.y_min = fields.length("y_min", e.lim.limits.y_min);
        e.lim.limits.x_max = fields.length("x_max", e.lim.limits.x_max);
        e.lim.limits.y_max = fields.length("y_max", e.lim.limits.y_max);
        return true;
    case MAT_CONT_TYPE_SEG:
        mat_debug_end_fields(fields, e.seg);
        return true;
    case MAT_CONT_TYPE_CURVE:
        mat_debug_curve_fields(fields, e.curve);
        return true;
    default:
        return is_deleted_rec(rec);
    }
}

// The result is false for a contour, a point polygon and an unknown type, which have no list of fields.
template <class Fields>
bool mat_debug_shape_fields(Fields &fields, mat__shape_t &shape) {
    auto &s = shape.s;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_POINT:
        s.point = fields.point("point", s.point);
        return true;
    case MAT_SHAPE_SEG:
        mat_debug_end_fields(fields, s.seg);
        return true;
    case MAT_SHAPE_CURVE:
        mat_debug_curve_fields(fields, s.curve);
        return true;
    case MAT_SHAPE_CIRCLE:
        mat_debug_pad_fields(fields, s.circle);
        return true;
    case MAT_SHAPE_SQUARE:
        mat_debug_pad_fields(fields, s.square);
        return true;
    case MAT_SHAPE_LINE:
        mat_debug_end_fields(fields, s.line.seg);
        mat_debug_width_fields(fields, s.line.w);
        return true;
    case MAT_SHAPE_ARC:
        mat_debug_curve_fields(fields, s.arc);
        mat_debug_width_fields(fields, s.arc.w);
        return true;
    case MAT_SHAPE_RECT:
        s.rect.pll = fields.point("ll_corner", s.rect.pll);
        s.rect.w = fields.length("width", s.rect.w);
        s.rect.h = fields.length("height", s.rect.h);
        return true;
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_CONT:
    case MAT_SHAPE_NULL:
        break;
    }
    return false;
}
