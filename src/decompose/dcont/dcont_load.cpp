// Filling a double-precision contour from integer contours, shapes and faces, and splitting its arcs at the axes.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/dcont_internal.h"
#include "kernel/trans/trans_arc.h"
#include "mat/cont.h"

namespace {

// Makes the edges from `first` on one face, in the direction that the operation asks for.
void finish_face(mat_dcont_edges &edges, size_t first, int32_t op) {
    const std::span face = std::span(edges).subspan(first);
    if (face.empty()) return;

    if (op == MAT_COP_OP_DIFF) {
        std::ranges::reverse(face);
        std::ranges::transform(face, face.begin(), mat_dcont_reversed_edge);
    }
    for (size_t i = 0; i < face.size(); ++i)
        mat_dcont_trim_junction(face[i], face[(i + 1) % face.size()]);
    face.back().eop = true;
}

int32_t load(mat__dcont_t &dcont, const mat_dcont_edges &edges) {
    CHECK(dcont.empty());

    TRY(mat_dcont_append_edges(dcont, edges));
    return mat_dcont_sort_points(dcont);
}

// The clockwise outline of a line with round caps. Its corners are not rounded to the grid.
mat_dcont_edges round_line_outline(const mat__line_t &line) {
    constexpr mat__arc_flags_t CW = {1, 0, 0};
    const mat__dpoint_t ps = to_dpoint(line.seg.ps), pe = to_dpoint(line.seg.pe);
    const double r = line.w.r;
    if (r == 0) return {};
    if (same_dpoint(ps, pe)) return {mat_dcont_arc_edge({{ps.x - r, ps.y}, {ps.x - r, ps.y}, ps, CW}, r)};

    const mat__dpoint_t left = r * left_normal(unit_dir(pe.x - ps.x, pe.y - ps.y));
    return {mat_dcont_seg_edge(ps + left, pe + left), mat_dcont_arc_edge({pe + left, pe - left, pe, CW}, r),
            mat_dcont_seg_edge(pe - left, ps - left), mat_dcont_arc_edge({ps - left, ps + left, ps, CW}, r)};
}

// The point of an arc's circle in the axis direction that is nearest to a point.
mat__dpoint_t axis_point(const mat__dcont_edge_t &arc, const mat__dpoint_t &rounded) {
    const mat__dpoint_t v = rounded - arc.curve.pc;
    const bool is_sideways = std::fabs(v.x) > std::fabs(v.y);
    return arc.curve.pc + arc.r * (is_sideways ? unit_dir(v.x, 0) : unit_dir(0, v.y));
}

// The pieces of an arc between the axis directions; none when it lies within one quadrant.
int32_t quadrant_pieces(const mat__dcont_edge_t &arc, mat_dcont_edges &pieces) {
    mat__dshape_t shapes[5];
    int32_t n_curves = 0;
    TRY(mat_trans_dcurve_split(arc.curve, shapes, n_curves));
    CHECK(n_curves > 0);
    pieces.clear();
    if (n_curves == 1) return 0;

    // The kernel rounds the ends of the pieces to the grid, which takes them past the axes. They go back to their
    // places.
    if (!arc.is_closed()) {
        mat__dpoint_t from = arc.curve.ps;
        for (int32_t i = 0; i < n_curves; ++i) {
            mat__dseg_t &ends = shapes[i].s.seg;
            ends = {from, i + 1 < n_curves ? axis_point(arc, ends.pe) : arc.curve.pe};
            from = ends.pe;
        }
    }
    for (const mat__dshape_t &shape : std::span(shapes, static_cast<size_t>(n_curves)))
        TRY(mat_dcont_dshape_to_edge(shape, pieces.emplace_back()));
    return 0;
}

}  // namespace

int32_t mat_dcont_check_op(int32_t op) {
    CHECK_AS(op == MAT_COP_OP_UNION || op == MAT_COP_OP_INTERSECT || op == MAT_COP_OP_DIFF, "op != op");
    return 0;
}

int32_t mat_dcont_add_cont(const mat__cont_rec_t *cont, int32_t op, mat__dcont_t &dcont) {
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));
    TRY(mat_dcont_check_op(op));

    mat_dcont_edges edges;
    edges.reserve(static_cast<size_t>(std::max(rec_count(cont), 0)));
    TRY(try_each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const size_t first = edges.size();
        for (const mat__cont_rec_t &record : edges_of(poly))
            TRY(mat_dcont_cont_edge_to_edge(record, edges.emplace_back()));
        finish_face(edges, first, op);
        return 0;
    }));
    return load(dcont, edges);
}

int32_t mat_dcont_add_outline(const mat__shape_t &shape, int32_t op, mat__dcont_t &dcont) {
    if (shape.type == MAT_SHAPE_CONT) return mat_dcont_add_cont(shape.s.cont, op, dcont);

    mat_cont_holder outline;
    TRY(mat__cont_shape(&shape, &outline));
    return mat_dcont_add_cont(outline, op, dcont);
}

int32_t mat_dcont_add_shape(const mat__cop_shape_t &operand, mat__dcont_t &dcont) {
    const mat__shape_t &shape = operand.shape;
    if (shape.type != MAT_SHAPE_LINE || shape.s.line.w.cap != MAT_CAP_ROUND)
        return mat_dcont_add_outline(shape, operand.op, dcont);

    TRY(mat_dcont_check_op(operand.op));
    mat_dcont_edges edges = round_line_outline(shape.s.line);
    finish_face(edges, 0, operand.op);
    return load(dcont, edges);
}

int32_t mat_dcont_add_face(const mat__dcont_t &source, const mat_dcont_face_t &face, mat__dcont_t &dcont) {
    mat_dcont_edges edges;
    each_edge(source, face, [&](const mat__dcont_edge_t &edge) {
        edges.push_back(edge.is_backwards ? mat_dcont_reversed_edge(edge) : edge);
    });
    return load(dcont, edges);
}

int32_t mat_dcont_split_arcs(mat__dcont_t &dcont) {
    mat_dcont_edges pieces;
    for (int32_t i = dcont.first, next = -1; i >= 0; i = next) {
        next = dcont.edge(i).next;
        if (!dcont.edge(i).is_arc) continue;
        TRY(quadrant_pieces(dcont.edge(i), pieces));
        if (!pieces.empty()) TRY(mat_dcont_replace_edge(dcont, i, pieces));
    }
    return 0;
}
