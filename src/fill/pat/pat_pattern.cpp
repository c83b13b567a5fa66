// The working copy of a pattern: it is measured, repeated into a larger cell where it is small, and moved to (0, 0).
#define MAT_MODULE "mat/mat_pat"
#include <span>

#include "fill/pat/pat_internal.h"

namespace {

constexpr int64_t LARGE_SIZE = INT32_MAX / 15;       // units; a pattern beyond this in both axes always counts as large
constexpr int64_t MAX_TILED_PITCH = INT32_MAX / 30;  // units; a pitch from here on is not multiplied
constexpr double SMALL_PITCH = 0.012;                // of the island's size; a pattern below it is tiled
constexpr size_t ENOUGH_SHAPES = 15;                 // A cell with as many shapes is not tiled.
constexpr int32_t MAX_TILING_ROUNDS = 10;

// An interval by its centre and half its length. Halving truncates, and the places of the copies depend on that.
struct span_t {
    int64_t centre, half;
    int64_t low() const { return centre - half; }
    int64_t high() const { return centre + half; }
};

struct extent_t {
    span_t x, y;
};

span_t stroke_span(int64_t start, int64_t end, int64_t r) {
    const int64_t centre = (start + end) / 2;
    return {centre, std::abs(start - centre) + r};
}

extent_t extent_of(const mat__shape_t &shape) {
    const auto &s = shape.s;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        return {stroke_span(s.line.seg.ps.x, s.line.seg.pe.x, s.line.w.r),
                stroke_span(s.line.seg.ps.y, s.line.seg.pe.y, s.line.w.r)};
    case MAT_SHAPE_CIRCLE:
        return {{s.circle.pc.x, s.circle.r}, {s.circle.pc.y, s.circle.r}};
    case MAT_SHAPE_SQUARE:
        return {{s.square.pc.x, s.square.r}, {s.square.pc.y, s.square.r}};
    case MAT_SHAPE_RECT:
        return {{int64_t{s.rect.pll.x} + s.rect.w / 2, s.rect.w / 2},
                {int64_t{s.rect.pll.y} + s.rect.h / 2, s.rect.h / 2}};
    case MAT_SHAPE_CONT: {
        const mat__limits_t &box = box_of(s.cont);
        return {{centre_of(box).x, width_of(box) / 2}, {centre_of(box).y, height_of(box) / 2}};
    }
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_ARC:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
    return {};  // check_shapes refuses a pattern with such a shape.
}

int32_t check_shapes(const mat__pat_t *pat) {
    CHECK(IS_PTR(pat->shapes));
    for (int32_t i = 0; i < pat->n_shapes; ++i) {
        CHECK(pat->shapes[i].type == MAT_SHAPE_CIRCLE || pat->shapes[i].type == MAT_SHAPE_RECT ||
              pat->shapes[i].type == MAT_SHAPE_SQUARE || pat->shapes[i].type == MAT_SHAPE_CONT ||
              pat->shapes[i].type == MAT_SHAPE_LINE);
        const mat__shape_t &shape = pat->shapes[i];
        CHECK(shape.type != MAT_SHAPE_CONT || (IS_PTR(shape.s.cont) && IS_CONT_OR_POLY(shape.s.cont)));
        const extent_t extent = extent_of(shape);
        CHECK(extent.x.half >= 0 && extent.y.half >= 0);
    }
    return 0;
}

int32_t mat_pat_extent(std::span<const mat__shape_t> shapes, mat_pat_xy_t &corner, mat_pat_xy_t &size) {
    extent_t all = extent_of(shapes.front());
    for (const mat__shape_t &shape : shapes) {
        const extent_t one = extent_of(shape);
        const int64_t xmin = std::min(all.x.low(), one.x.low()), xmax = std::max(all.x.high(), one.x.high());
        const int64_t ymin = std::min(all.y.low(), one.y.low()), ymax = std::max(all.y.high(), one.y.high());
        CHECK_AS(std::max({std::abs(xmin), std::abs(xmax), std::abs(ymin), std::abs(ymax)}) < INT32_MAX / 2,
                 "(((xmax)>0 ? (xmax) : -(xmax)) < 0x7fffffff/2) && (((ymax)>0 ? (ymax) : -(ymax)) < 0x7fffffff/2) && "
                 "(((xmin)>0 ? (xmin) : -(xmin)) < 0x7fffffff/2) && (((ymin)>0 ? (ymin) : -(ymin)) < 0x7fffffff/2)");
        all = {stroke_span(xmax, xmin, 0), stroke_span(ymax, ymin, 0)};
        corner = {xmin, ymin};
    }
    size = {2 * all.x.half, 2 * all.y.half};
    return 0;
}

int32_t mat_pat_move_shapes(std::span<const mat__shape_t> shapes, const mat_pat_xy_t &by, mat_pat_shapes &moved) {
    for (const mat__shape_t &shape : shapes)
        TRY(mat_pat_move_shape(shape, by, moved));
    return 0;
}

int64_t repeats_for(int64_t size, int64_t pitch) {
    return pitch < MAX_TILED_PITCH ? (size - 1 + pitch) / pitch + 1 : 1;
}

int32_t mat_pat_tile(mat_pat_work_t &work) {
    const int64_t nx = repeats_for(work.size.x, work.pitch.x), ny = repeats_for(work.size.y, work.pitch.y);
    CHECK(nx * ny <= MAT_PAT_MAX_SHAPES / mat_pat_weight(work.shapes));

    mat_pat_shapes tiled;
    for (int64_t i = 0; i < nx; ++i) {
        for (int64_t j = 0; j < ny; ++j)
            TRY(mat_pat_move_shapes(work.shapes.list, {i * work.pitch.x, j * work.pitch.y}, tiled));
    }
    work.shapes.list.swap(tiled.list);
    work.pitch = {work.pitch.x * nx, work.pitch.y * ny};
    return 0;
}

bool is_worth_tiling(const mat_pat_work_t &work, const mat__limits_t &island) {
    const double rx = static_cast<double>(work.pitch.x) / static_cast<double>(width_of(island));
    const double ry = static_cast<double>(work.pitch.y) / static_cast<double>(height_of(island));
    return std::min(rx, ry) < SMALL_PITCH && work.shapes.list.size() < ENOUGH_SHAPES;
}

bool stays_in_range(const span_t &span, int64_t by) {
    return std::abs(by) < INT32_MAX && span.low() + by > INT32_MIN + 2 && span.high() + by < INT32_MAX - 2;
}

}  // namespace

int32_t mat_pat_move_shape(const mat__shape_t &shape, const mat_pat_xy_t &by, mat_pat_shapes &moved) {
    const extent_t extent = extent_of(shape);
    CHECK(stays_in_range(extent.x, by.x) && stays_in_range(extent.y, by.y));

    const mat__point_t offset = {static_cast<int32_t>(by.x), static_cast<int32_t>(by.y)};
    const auto move = [&](mat__point_t &point) { point = {point.x + offset.x, point.y + offset.y}; };
    mat__shape_t copy = shape;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        move(copy.s.line.seg.ps);
        move(copy.s.line.seg.pe);
        break;
    case MAT_SHAPE_CIRCLE:
        move(copy.s.circle.pc);
        break;
    case MAT_SHAPE_SQUARE:
        move(copy.s.square.pc);
        break;
    case MAT_SHAPE_RECT:
        move(copy.s.rect.pll);
        break;
    case MAT_SHAPE_CONT: {
        mat__trans_t translation = {};
        translation.offset = offset;
        mat_cont_holder cont;
        TRY(mat__cont_dup_fn(shape.s.cont, &cont, MAT_MODULE, __LINE__));
        TRY(mat__cont_trans(cont, &translation));
        moved.add(std::move(cont));
        return 0;
    }
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_ARC:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;  // No pattern has such a shape.
    }
    moved.add(copy);
    return 0;
}

int32_t mat_pat_prepare_pattern(const mat__limits_t &island, const mat__pat_t &pat, bool cut_lines,
                                mat_pat_work_t &work) {
    TRY(check_shapes(&pat));
    const std::span<const mat__shape_t> shapes(pat.shapes, static_cast<size_t>(pat.n_shapes));
    mat_pat_xy_t corner = {};
    TRY(mat_pat_extent(shapes, corner, work.size));
    CHECK_AS(width_of(island) > 0 && height_of(island) > 0,
             "limits.x_max-limits.x_min>0 && limits.y_max-limits.y_min>0");

    work.is_large = (width_of(island) <= work.size.x - 2 && height_of(island) <= work.size.y - 2) ||
                    (work.size.x > LARGE_SIZE && work.size.y > LARGE_SIZE);
    work.pitch = {pat.dx, pat.dy};
    TRY(mat_pat_move_shapes(shapes, {0, 0}, work.shapes));
    for (int32_t round = 0; cut_lines && round < MAX_TILING_ROUNDS && is_worth_tiling(work, island); ++round) {
        TRY(mat_pat_tile(work));
        TRY(mat_pat_extent(work.shapes.list, corner, work.size));
    }

    mat_pat_shapes at_origin;
    TRY(mat_pat_move_shapes(work.shapes.list, {-corner.x, -corner.y}, at_origin));
    work.shapes.list.swap(at_origin.list);
    return 0;
}
