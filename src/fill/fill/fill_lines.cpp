// The record that collects the strokes of a fill.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_internal.h"
#include "kernel/base/memory.h"
#include "kernel/base/shapes.h"

namespace {

constexpr int32_t FIXED_GROWTH = 1000;  // strokes that mat_fill_add_line and mat_fill_add_arc add to a full array
constexpr int32_t MIN_GROWTH = 10;      // strokes that mat_fill_add_shape adds at least

template <class Stroke>
int32_t append_stroke(Stroke *&strokes, int32_t &count, int32_t &capacity, const Stroke &stroke) {
    if (count >= capacity) {
        Stroke *resized =
            capacity <= INT32_MAX - FIXED_GROWTH ? RESIZE_ARRAY(strokes, capacity + FIXED_GROWTH) : nullptr;
        CHECK_ALLOC_AS(resized, "((ullong)(_new_buf) > 1000)");
        strokes = resized;
        capacity += FIXED_GROWTH;
    }
    strokes[count++] = stroke;
    return 0;
}

mat__width_t width_of_aperture(int32_t r, int32_t cap) {
    return width_of_stroke(r, cap & 1 ? MAT_CAP_SQUARE : MAT_CAP_ROUND);
}

}  // namespace

int32_t mat__fill_construct(mat__fill_lines_t *fl, int32_t lines) {
    CHECK(IS_PTR(fl));
    CHECK_AS(lines >= 0, "lines == 0");

    mat_array<mat__fill_line_t> line_array;
    mat_array<mat__fill_arc_t> arc_array;
    if (lines > 0) {
        line_array.reset(NEW_ARRAY(mat__fill_line_t, lines));
        CHECK_AS(line_array, "((ullong)(fl->lines) > 1000)", MAT_FILL_ERR_MEMORY);
        arc_array.reset(NEW_ARRAY(mat__fill_arc_t, lines));
        CHECK_AS(arc_array, "((ullong)(fl->arcs) > 1000)", MAT_FILL_ERR_MEMORY);
    }
    *fl = {MAT_FILL_LINES_MAGIC, line_array.release(), 0, lines, arc_array.release(), 0, lines};
    return 0;
}

int32_t mat__fill_destruct(mat__fill_lines_t *fl) {
    CHECK(IS_PTR(fl));
    CHECK(fl->magic == MAT_FILL_LINES_MAGIC);
    if (fl->num_alloc > 0) CHECK(IS_PTR(fl->lines));
    if (fl->num_alloc_arcs > 0) CHECK(IS_PTR(fl->arcs));

    if (fl->num_alloc > 0) FREE_ARRAY(fl->lines);
    if (fl->num_alloc_arcs > 0) FREE_ARRAY(fl->arcs);
    *fl = {MAT_FILL_LINES_MAGIC, nullptr, 0, 0, nullptr, 0, 0};
    return 0;
}

int32_t mat_fill_add_line(mat__point_t ps, mat__point_t pe, int32_t r, int32_t cap, mat__fill_lines_t *fill_lines) {
    CHECK(IS_PTR(fill_lines) && IS_PTR(fill_lines->lines));
    CHECK(fill_lines->magic == MAT_FILL_LINES_MAGIC);

    return append_stroke(fill_lines->lines, fill_lines->num, fill_lines->num_alloc,
                         {ps, pe, width_of_aperture(r, cap)});
}

int32_t mat_fill_add_arc(mat__point_t ps, mat__point_t pc, mat__point_t pe, bool cw, int32_t r, int32_t cap,
                         mat__fill_lines_t *fill_lines) {
    CHECK_AS(IS_PTR(fill_lines) && IS_PTR(fill_lines->arcs),
             "((ullong)(fill_arcs) > 1000) && ((ullong)(fill_arcs->arcs) > 1000)");
    CHECK_AS(fill_lines->magic == MAT_FILL_LINES_MAGIC, "fill_arcs->magic == 120558");

    return append_stroke(fill_lines->arcs, fill_lines->num_arcs, fill_lines->num_alloc_arcs,
                         {ps, pe, pc, {cw, 0, 0}, width_of_aperture(r, cap)});
}

int32_t mat_fill_add_shape(const mat__shape_t &stroke, mat__fill_lines_t &fl) {
    CHECK_AS(stroke.type == MAT_SHAPE_LINE || stroke.type == MAT_SHAPE_ARC, "ms.type & 0");

    const mat__line_t &line = stroke.s.line;
    const bool is_added =
        stroke.type == MAT_SHAPE_LINE
            ? append_to_array(fl.lines, fl.num, fl.num_alloc, {line.seg.ps, line.seg.pe, line.w}, MIN_GROWTH)
            : append_to_array(fl.arcs, fl.num_arcs, fl.num_alloc_arcs, stroke.s.arc, MIN_GROWTH);
    CHECK_AS(is_added, "((ullong)(_new_buf) > 1000)", MAT_UTIL_ERR_MEMORY);
    return 0;
}
