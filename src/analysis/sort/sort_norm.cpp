// Splits a shape into its position and its norm, and puts the two together again.
#define MAT_MODULE "mat/mat_sort"
#include <tuple>

#include "analysis/sort/sort.h"
#include "kernel/base/shapes.h"

namespace {

constexpr int64_t UPRIGHT_TOLERANCE = 5;  // In units: ends this close in x are ordered by y.

struct placed_norm_t {
    mat__point_t at;
    mat__sort_norm_t norm;
};

// A stroke starts at its left end, or at its lower one when it is upright, whichever way it was drawn.
bool is_drawn_from_start(const mat__point_t &ps, const mat__point_t &pe) {
    const int64_t dx = int64_t{pe.x} - ps.x, dy = int64_t{pe.y} - ps.y;
    return dx > UPRIGHT_TOLERANCE || (std::abs(dx) < UPRIGHT_TOLERANCE && dy > UPRIGHT_TOLERANCE);
}

placed_norm_t split_pad(const mat__point_t &centre, int32_t r, bool is_square) {
    mat__sort_norm_t norm = {};
    norm.r = r;
    norm.has_square_cap = is_square;
    return {centre, norm};
}

placed_norm_t split_stroke(mat__point_t ps, mat__point_t pe, mat__width_t w) {
    if (!is_drawn_from_start(ps, pe)) std::swap(ps, pe);
    placed_norm_t placed = split_pad(ps, w.r, w.cap);
    placed.norm.dx = int64_t{pe.x} - ps.x;
    placed.norm.dy = int64_t{pe.y} - ps.y;
    return placed;
}

// A full circle starts at its rightmost point.
placed_norm_t split_arc(mat__arc_t arc) {
    if (same_point(arc.ps, arc.pe))
        arc.ps = arc.pe = {sat_i32(int64_t{arc.pc.x} + round_i32(point_dist(arc.pc, arc.ps))), arc.pc.y};
    placed_norm_t placed = split_stroke(arc.ps, arc.pe, arc.w);
    placed.norm.is_clockwise = is_drawn_from_start(arc.ps, arc.pe) ? arc.flags.cw : !arc.flags.cw;
    placed.norm.cx = int64_t{arc.pc.x} - placed.at.x;
    placed.norm.cy = int64_t{arc.pc.y} - placed.at.y;
    return placed;
}

// The number of an equal norm, which is added when the search meets none.
int32_t find_or_add(mat__sort_table_t &context, const mat__sort_norm_t &norm, int32_t tolerance) {
    size_t low = 0, high = context.norm_order.size();
    while (low < high) {
        const size_t middle = (low + high) / 2;
        const int32_t order = mat_sort_compare_norms(norm, context.norms[context.norm_order[middle]], tolerance);
        if (order == 0) return context.norm_order[middle];
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    const int32_t number = static_cast<int32_t>(context.norms.size());
    context.norms.push_back(norm);
    context.norm_order.insert(context.norm_order.begin() + low, number);
    return number;
}

}  // namespace

int32_t mat_sort_compare_norms(const mat__sort_norm_t &a, const mat__sort_norm_t &b, int32_t tolerance) {
    assert(tolerance >= 0);
    for (const int64_t difference : {a.dx - b.dx, a.dy - b.dy, a.r - b.r}) {
        if (std::abs(difference) > tolerance) return difference < 0 ? -1 : 1;
    }
    const auto kind = [](const mat__sort_norm_t &n) {
        return std::tuple(n.has_flag, n.is_clockwise, n.has_square_cap, n.type);
    };
    if (kind(a) != kind(b)) return kind(a) < kind(b) ? -1 : 1;
    for (const int64_t difference : {a.cx - b.cx, a.cy - b.cy}) {
        if (std::abs(difference) > tolerance) return difference < 0 ? -1 : 1;
    }
    return 0;
}

void mat_sort_add_shape(mat__sort_table_t &context, const mat__sort_shape_t &given, int32_t tolerance) {
    const auto &s = given.shape.s;
    placed_norm_t placed;
    switch (mat__shape_type_t(given.shape.type)) {
    case MAT_SHAPE_LINE:
        placed = split_stroke(s.line.seg.ps, s.line.seg.pe, s.line.w);
        break;
    case MAT_SHAPE_CIRCLE:
        placed = split_pad(s.circle.pc, s.circle.r, false);
        break;
    case MAT_SHAPE_SQUARE:
        placed = split_pad(s.square.pc, s.square.r, true);
        break;
    case MAT_SHAPE_ARC:
        placed = split_arc(s.arc);
        break;
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_RECT:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_CONT:
    case MAT_SHAPE_NULL:
        return;
    }
    placed.norm.type = given.shape.type;
    placed.norm.has_flag = given.flag & 1;

    const int32_t key = static_cast<int32_t>(given.key);
    context.prims.push_back({placed.at, find_or_add(context, placed.norm, tolerance), given.id, key, false});
    if (key != MAT_SORT_NO_KEY) context.largest_key = std::max<int64_t>(context.largest_key, key);
}

mat__shape_t mat_sort_shape_at(const mat__sort_norm_t &norm, int64_t x, int64_t y) {
    const auto point = [&](int64_t dx, int64_t dy) { return mat__point_t{sat_i32(x + dx), sat_i32(y + dy)}; };
    const mat__point_t start = point(0, 0), end = point(norm.dx, norm.dy);
    const int32_t r = static_cast<int32_t>(norm.r);
    const mat__width_t w = width_of_stroke(r, norm.has_square_cap ? MAT_CAP_SQUARE : MAT_CAP_ROUND);
    switch (norm.type) {
    case MAT_SHAPE_LINE:
        return shape_of(mat__line_t{{start, end}, w});
    case MAT_SHAPE_CIRCLE:
        return shape_of(mat__circle_t{start, r});
    case MAT_SHAPE_SQUARE:
        return shape_of(mat__square_t{start, r});
    default:
        assert(norm.type == MAT_SHAPE_ARC);
        return shape_of(mat__arc_t{start, end, point(norm.cx, norm.cy), {norm.is_clockwise, 0, 0}, w});
    }
}
