// The fillers of pieces with one or two edges: circles, half discs and lenses.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_own.h"
#include "mat/poly.h"
#include "mat/query.h"

namespace {

// Rows parallel to the chord of a half disc.
void stroke_rows(mat_filler_t &f, const mat_fill_piece_t &piece, const mat_fill_edge_t &arc, int64_t r) {
    const bool is_dome = arc.ps.y == piece.box.y_min;
    const int64_t step = f.row_step(r);
    for (int64_t depth = step; depth < piece.height() - step; depth += step) {
        mat_fill_points_t ends =
            mat_fill_level_crossings(f, piece, arc, is_dome ? piece.box.y_min + depth : piece.box.y_max - depth);
        REQUIRE(ends.size() == 2, "int_points.num == 2");
        if ((ends[0].x < ends[1].x) == is_dome) std::swap(ends[0], ends[1]);
        mat_fill_edge_t cap = {{ends[0], ends[1], arc.pc, arc.flags}, true};
        cap.flags.cw = 0;
        const mat_fill_points_t centres =
            mat_fill_circle_tangent_edges(f, piece, cap, mat_fill_edge_t::between(cap.pe, cap.ps), r);
        REQUIRE(centres.size() == 2, "npoints == 2");
        f.line(centres[0], centres[1], r);
    }
}

// Strokes along the chord and the arc of a half disc, ever smaller and further into its two corners.
void stroke_rim(mat_filler_t &f, const mat_fill_piece_t &piece, int32_t a, int64_t depth, int64_t r) {
    const mat_fill_edge_t &arc = piece.edge(a);
    auto off_start = [&](const mat__point_t &p) { return std::abs(int64_t{p.x} - arc.ps.x); };
    mat_fill_arc_strokes_t along_arc = {arc.pc, arc.radius() >= f.setup.accuracy
                                                    ? mat_fill_chord_angle(f, arc.radius())
                                                    : mat_fill_arc_strokes_t::COARSE_CHORD_ANGLE};
    for (;;) {
        const mat_fill_points_t centres = mat_fill_circle_tangent_edges(f, piece, piece.edge(0), piece.edge(1), r);
        REQUIRE(!centres.empty(), "npoints > 0");
        mat__point_t p0 = centres.front(), p1 = centres.back();
        if (p0.x != p1.x && (p0.x < p1.x) != (piece.vertex(0).x < piece.vertex(1).x)) std::swap(p0, p1);
        f.line(p0, p1, r);

        const bool is_reversed = off_start(p1) < off_start(p0);
        bool is_covered = false;
        if (centres.size() > 1) {
            mat__curve_t path = {p0, p1, arc.pc, arc.flags};
            is_covered = mat_fill_extend_to_corner(f, piece, a, 0, r, path.ps);
            is_covered &= mat_fill_extend_to_corner(f, piece, a, 1, r, path.pe);
            if (is_reversed) path.flags.cw = !arc.flags.cw;
            if (r < depth / 2) along_arc.extend(f, mat_fill_span_of(path), r, true, true);
        }
        const mat__circle_t circle = {is_reversed ? p1 : p0, sat_i32(r)};
        const mat__dist_t to_corner = mat_fill_dist(shape_of(circle), shape_of(arc.ps));
        REQUIRE(!to_corner.intersect, "!dist_st.intersect");
        if (is_covered || to_corner.dist <= f.setup.accuracy) return;

        const int64_t reach = trunc_i32(point_dist(p0, arc.ps));
        const int64_t next = f.aperture(MAT_FILL_UP, reach <= 2 * r ? (reach - r) / 2 : r / 2);
        if (next >= r) return;
        r = next;
    }
}

// The point of a side of a lens at the height y.
mat__point_t point_at(mat_filler_t &f, const mat_fill_piece_t &lens, const mat_fill_edge_t &side, int64_t y) {
    const mat_fill_points_t crossings = mat_fill_level_crossings(f, lens, side, y);
    REQUIRE(crossings.size() == 1, "int_points.num == 2");  // The log counts both sides.
    return crossings[0];
}

// Fills the part of a lens between the height y and a tip. The first side runs into that tip and the second out of it.
void fill_tip(mat_filler_t &f, const mat_fill_piece_t &lens, const mat_fill_edge_t &in, const mat_fill_edge_t &out,
              int64_t y) {
    const mat__point_t from = point_at(f, lens, in, y), to = point_at(f, lens, out, y);
    mat__cont_rec_t edges[] = {seg_rec(to, from), curve_rec(from, in.pe, in.pc, in.flags.cw),
                               curve_rec(in.pe, to, out.pc, out.flags.cw)};
    // An arc between equal points would be a full circle.
    REQUIRE(!same_point(from, in.pe) && !same_point(to, in.pe), "int_points.num == 2");
    mat_cont_holder half;
    MUST(mat__poly_create_fn(5, &half, MAT_MODULE, __LINE__));
    MUST(mat__poly_add_edges(&half, edges, 3));
    MUST(mat__poly_close(half));
    mat_fill_piece(f, half);
}

}  // namespace

// A flash in the centre, and rings from the boundary inward until they overlap it.
void mat_fill_class_0_circle(mat_filler_t &f, const mat_fill_piece_t &piece) {
    const mat_fill_edge_t &circle = piece.edge(0);
    const int64_t radius = trunc_i32(circle.radius()), overlap = f.setup.overlap;
    const int64_t flash = f.aperture(MAT_FILL_DOWN, radius);
    f.line(circle.pc, circle.pc, flash);
    if (std::abs(flash - radius) < f.setup.accuracy / 2) return;

    int64_t r = f.aperture(MAT_FILL_UP, (radius - flash + overlap) / 2);
    const mat_fill_arc_strokes_t rings = {circle.pc, mat_fill_chord_angle(f, circle.radius())};
    for (double outer = circle.radius();;) {
        while (static_cast<double>(2 * r) > outer) {
            const int64_t smaller = f.aperture(MAT_FILL_DOWN, r - 1);
            if (smaller >= r) break;
            r = smaller;
        }
        const double ring = outer - static_cast<double>(r), inner = ring - static_cast<double>(r);
        if (inner <= 0) return;
        rings.stroke(f, {2 * ring, 0, MAT_FULL_TURN}, r);
        if (static_cast<double>(flash - std::min(overlap, r)) >= inner) return;
        outer = ring;
    }
}

// One flash where the whole circle fits. Otherwise strokes along the rim, and rows first where those would not meet.
void mat_fill_class_1_half_disc(mat_filler_t &f, const mat_fill_piece_t &piece) {
    const int32_t a = piece.edge(0).is_arc ? 0 : 1;
    const mat_fill_edge_t &arc = piece.edge(a);
    const int64_t radius = trunc_i32(arc.radius()), flash = f.aperture(MAT_FILL_NEAREST, radius);
    const bool is_matched = std::fabs(arc.radius() - static_cast<double>(flash)) < f.setup.accuracy / 2;
    if (is_matched && mat_fill_circle_fits(f, arc.pc, radius)) return f.line(arc.pc, arc.pc, flash);

    int32_t holds_centre = 0;
    MUST(mat__query_point_in_cont_poly(piece.poly, &arc.pc, &holds_centre));
    const double to_chord = point_dist(int_midpoint(arc.ps, arc.pe), arc.pc);
    const double exact_depth = arc.radius() + (holds_centre ? to_chord : -to_chord);
    const int64_t depth = static_cast<int64_t>(exact_depth);
    int64_t r = f.aperture(MAT_FILL_UP, f.setup.overlap / 2 + depth / 4);
    if (2 * r > depth) r = f.aperture(MAT_FILL_UP, depth / 4);
    if (2 * r > depth) return;

    if (static_cast<double>(4 * r) < exact_depth) stroke_rows(f, piece, arc, r);
    stroke_rim(f, piece, a, depth, r);
}

// Two triangles that overlap at half the height.
void mat_fill_class_2_lens(mat_filler_t &f, const mat_fill_piece_t &piece) {
    const int64_t middle = centre_of(piece.box).y;
    const int32_t up = piece.edge(0).ps.y < piece.edge(0).pe.y ? 0 : 1;
    const mat_fill_edge_t &rising = piece.edge(up), &falling = piece.edge(up + 1);
    REQUIRE(rising.ps.y != rising.pe.y, "vp[0].y != vp[1].y");
    if (point_at(f, piece, rising, middle).x == point_at(f, piece, falling, middle).x) return;

    fill_tip(f, piece, rising, falling, middle);
    const int64_t raised = middle + f.setup.overlap, top = rising.pe.y;
    fill_tip(f, piece, falling, rising, raised > top ? (middle + top) / 2 : raised);
}
