/*
 * Turns shapes and contours into SVG path elements. Each add() composes path data from move_to(),
 * line_to() and arc_to(), which also widen the bounding box through grow(), and path() appends the
 * finished element to the drawn text. Only svg() turns the box into a view and wraps the elements,
 * so shapes can be added in any order and later ones lie on top. Coordinates stay in board units,
 * and a group that mirrors y puts them upright.
 */
#include "support/shapes_svg.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <numbers>

#include "mat/trans.h"

namespace test {
namespace {

// For short pieces only: whatever goes beyond 399 characters is cut off. Path data and colours,
// which have no such limit, are therefore joined as strings.
[[gnu::format(printf, 1, 2)]] std::string text(const char *format, ...) {
    char buffer[400];
    va_list values;
    va_start(values, format);
    std::vsnprintf(buffer, sizeof buffer, format, values);
    va_end(values);
    return buffer;
}

}  // namespace

// reach is half the stroke's width, so that the box takes in the stroke and not just its middle
// line.
void svg_drawing::grow(double x, double y, double reach) {
    x_min = std::min(x_min, x - reach);
    y_min = std::min(y_min, y - reach);
    x_max = std::max(x_max, x + reach);
    y_max = std::max(y_max, y + reach);
}

std::string svg_drawing::move_to(mat__point_t to, double reach) {
    grow(to.x, to.y, reach);
    return text("M%d,%d", to.x, to.y);
}

std::string svg_drawing::line_to(mat__point_t to, double reach) {
    grow(to.x, to.y, reach);
    return text("L%d,%d", to.x, to.y);
}

std::string svg_drawing::arc_to(const mat__curve_t &curve, double reach) {
    constexpr double full = 2 * std::numbers::pi;
    const double x = curve.pc.x, y = curve.pc.y;
    const double r = std::hypot(curve.ps.x - x, curve.ps.y - y);
    const double start = std::atan2(curve.ps.y - y, curve.ps.x - x);
    const double end = std::atan2(curve.pe.y - y, curve.pe.x - x);
    double sweep = curve.flags.cw ? start - end : end - start;
    // Brings the sweep above 0 and up to a full turn. Counter-clockwise from 170 to -170 degrees
    // gives -340, which becomes 20; equal ends give 0, which becomes the full circle.
    if (sweep <= 0) sweep += full;

    // Samples the arc because it can bulge beyond its ends. On a full circle a step is 11.25
    // degrees, so an extreme between two samples is missed by less than 0.5 % of r, which the
    // margin in svg() covers.
    constexpr int steps = 32;
    for (int i = 0; i <= steps; ++i) {
        const double angle = start + (curve.flags.cw ? -sweep : sweep) * i / steps;
        grow(x + r * std::cos(angle), y + r * std::sin(angle), reach);
    }
    // SVG's sweep flag is 1 for growing angles, which is counter-clockwise here as y points
    // upwards inside the mirrored group.
    const int turn = !curve.flags.cw;
    if (curve.ps.x == curve.pe.x && curve.ps.y == curve.pe.y) {  // a full circle, as two halves
        // SVG leaves out an arc whose ends coincide, so the first half goes to the point opposite
        // the start: from 100,0 about 0,0 that is -100,0.
        return text("A%.3f,%.3f 0 0 %d %.0f,%.0f", r, r, turn, 2 * x - curve.ps.x, 2 * y - curve.ps.y) +
               text("A%.3f,%.3f 0 0 %d %d,%d", r, r, turn, curve.pe.x, curve.pe.y);
    }
    return text("A%.3f,%.3f 0 %d %d %d,%d", r, r, sweep > full / 2, turn, curve.pe.x, curve.pe.y);
}

void svg_drawing::path(const std::string &d, const std::string &colour, bool filled, const mat__width_t *width) {
    drawn += "<path d=\"" + d + "\" stroke=\"" + colour + "\" fill=\"" + (filled ? colour : "none") + "\"";
    // Without a width the element inherits the thin stroke of the group in svg().
    if (width) {
        drawn += text(" stroke-opacity=\"0.4\" stroke-linejoin=\"round\" stroke-width=\"%u\" stroke-linecap=\"%s\"",
                      2 * width->r, width->cap == MAT_CAP_ROUND ? "round" : "square");
    }
    drawn += "/>\n";
}

void svg_drawing::add(const mat__shape_t &shape, const std::string &colour) {
    const auto &s = shape.s;
    const auto box = [&](double x, double y, double w, double h) {
        const mat__point_t ll = {static_cast<int32_t>(x), static_cast<int32_t>(y)};
        const mat__point_t ur = {static_cast<int32_t>(x + w), static_cast<int32_t>(y + h)};
        path(move_to(ll) + line_to({ll.x, ur.y}) + line_to(ur) + line_to({ur.x, ll.y}) + "Z", colour, true);
    };
    switch (shape.type) {
    case MAT_SHAPE_POINT:  // a dot as wide as the thin lines
        // A subpath of no length shows only through its caps, and the group's round ones make the
        // dot.
        path(move_to(s.point) + "h0", colour, false);
        break;
    case MAT_SHAPE_SEG:
        path(move_to(s.seg.ps) + line_to(s.seg.pe), colour, false);
        break;
    case MAT_SHAPE_CURVE:
        path(move_to(s.curve.ps) + arc_to(s.curve), colour, false);
        break;
    case MAT_SHAPE_LINE: {
        const double reach = s.line.w.r;
        path(move_to(s.line.seg.ps, reach) + line_to(s.line.seg.pe, reach), colour, false, &s.line.w);
        break;
    }
    case MAT_SHAPE_ARC: {
        const mat__curve_t curve = {s.arc.ps, s.arc.pe, s.arc.pc, s.arc.flags};
        // move_to() needs no reach here, as arc_to() samples the start as well.
        path(move_to(curve.ps) + arc_to(curve, s.arc.w.r), colour, false, &s.arc.w);
        break;
    }
    case MAT_SHAPE_CIRCLE: {
        const mat__point_t start = {s.circle.pc.x + s.circle.r, s.circle.pc.y};
        path(move_to(start) + arc_to({start, start, s.circle.pc, {}}), colour, true);
        break;
    }
    case MAT_SHAPE_SQUARE: {
        const double r = s.square.r;
        box(s.square.pc.x - r, s.square.pc.y - r, 2 * r, 2 * r);
        break;
    }
    case MAT_SHAPE_RECT:
        box(s.rect.pll.x, s.rect.pll.y, s.rect.w, s.rect.h);
        break;
    case MAT_SHAPE_POLY: {  // its arcs as their chords
        std::string d;
        for (int32_t i = 0; i < s.poly.num_p; ++i) {
            // Entries with x from MAT_POLY_MARK_SEG up are marks, not points. The entry just
            // before a centre mark is an arc's centre and is skipped too, so the outline runs
            // straight to the next corner.
            if (s.poly.p[i].x >= MAT_POLY_MARK_SEG) continue;
            if (i + 1 < s.poly.num_p && s.poly.p[i + 1].x == MAT_POLY_MARK_CENTRE) continue;
            d += d.empty() ? move_to(s.poly.p[i]) : line_to(s.poly.p[i]);
        }
        path(d, colour, false);
        break;
    }
    case MAT_SHAPE_CONT:
        add(s.cont, colour);
        break;
    }
}

void svg_drawing::add(const mat__cont_rec_t *cont, const std::string &colour) {
    if (!cont) return;
    // Takes a whole contour or a single polygon inside one. A polygon has two records, itself and
    // its limits, before its edges.
    const bool alone = cont->flags.type == MAT_CONT_TYPE_POLY;
    const int32_t n = alone ? cont->e.poly.nedge + 2 : cont->e.hdr.nrec;
    std::string d;
    bool is_first_edge = true;
    for (const mat__cont_rec_t *rec = cont; rec != cont + n; ++rec) {
        if (rec->flags.type == MAT_CONT_TYPE_POLY) is_first_edge = true;
        if (rec->flags.type != MAT_CONT_TYPE_SEG && rec->flags.type != MAT_CONT_TYPE_CURVE) continue;
        // Each polygon begins a new subpath of the same path, so the group's even-odd rule leaves
        // holes open. The start of a curve is read through seg too, which relies on both kinds
        // keeping ps in the same place.
        if (is_first_edge) d += move_to(rec->e.seg.ps);
        is_first_edge = false;
        d += rec->flags.type == MAT_CONT_TYPE_SEG ? line_to(rec->e.seg.pe) : arc_to(rec->e.curve);
    }
    if (!d.empty()) path(d, colour, true);
}

std::string svg_drawing::svg() const {
    // The box is still inside out as long as nothing was added.
    if (x_min > x_max) return "<svg xmlns=\"http://www.w3.org/2000/svg\"/>\n";
    // At least 1, so that a single point doesn't lead to a division by zero below.
    const double size = std::max({x_max - x_min, y_max - y_min, 1.0});
    const double margin = size / 20;
    const double w = x_max - x_min + 2 * margin, h = y_max - y_min + 2 * margin;
    // The longer side becomes 1000 pixels: a box of 20000 by 10000 has margins of 1000, hence
    // 22000 by 12000, and is shown at 1000 by 545.
    const double pixels = 1000 / std::max(w, h);
    return text("<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"%.0f\" height=\"%.0f\" ", w * pixels, h * pixels) +
           text("viewBox=\"%.0f %.0f %.0f %.0f\">\n", x_min - margin, -y_max - margin, w, h) +
           text("<rect x=\"%.0f\" y=\"%.0f\" ", x_min - margin, -y_max - margin) +
           "width=\"100%\" height=\"100%\" fill=\"white\"/>\n" +
           text("<g transform=\"scale(1,-1)\" stroke-width=\"%.3f\" stroke-linecap=\"round\" ", size / 500) +
           "fill-rule=\"evenodd\" fill-opacity=\"0.4\">\n" + drawn + "</g>\n</svg>\n";
}

bool svg_drawing::save(const std::string &path) const {
    std::FILE *file = std::fopen(path.c_str(), "w");
    if (!file) return false;
    const std::string content = svg();
    const bool written_all = std::fwrite(content.data(), 1, content.size(), file) == content.size();
    // Closing comes first so that it happens even after a short write; it also flushes the buffer,
    // so a full disk may show only here.
    return (std::fclose(file) == 0) && written_all;
}

}  // namespace test
