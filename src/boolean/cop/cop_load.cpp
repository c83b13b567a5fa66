// Turns a shape into the edges of a chain.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_sweep.h"

namespace {

// At normal precision a line that nearly follows an axis is made to follow it, so that its sides coincide with those
// of its neighbours and don't cross them at a tiny angle. The lengths are in units.
constexpr int64_t THIN_HALF_WIDTH = 1016;  // A thinner line is snapped by a part of its width, whatever its length.
constexpr int64_t THIN_SLACK = 100;        // added to that part
constexpr int64_t DOT_LENGTH = 20;         // A line up to this length has no direction to keep.
constexpr int64_t SMALL_SKEW = 254;        // is removed when the slope is below SMALL_SLOPE
constexpr double SMALL_SLOPE = 0.01;
constexpr int64_t LARGE_SKEW = 2032;  // is removed when the line is LARGE_SKEW_RATIO times as long
constexpr double LARGE_SKEW_RATIO = 1000;

// Whether the ends of a line are made equal in a coordinate in which they differ by `skew`, and in the other by
// `other`.
bool is_snapped(int64_t skew, int64_t other, int64_t half_width) {
    if (half_width < THIN_HALF_WIDTH) return skew <= half_width / 2 + THIN_SLACK;

    const auto [shorter, longer] = std::minmax(skew, other);
    const double slope = longer > DOT_LENGTH ? static_cast<double>(shorter) / static_cast<double>(longer) : 0;
    if (skew <= SMALL_SKEW && slope < SMALL_SLOPE) return true;
    return skew > 0 && skew <= LARGE_SKEW && static_cast<double>(other) / static_cast<double>(skew) > LARGE_SKEW_RATIO;
}

void snap_to_axes(mat__line_t &line) {
    auto &[ps, pe] = line.seg;
    const int64_t dx = std::abs(int64_t{ps.x} - pe.x), dy = std::abs(int64_t{ps.y} - pe.y);
    if (is_snapped(dx, dy, line.w.r)) ps.x = pe.x = mid_i32(ps.x, pe.x);
    if (is_snapped(dy, dx, line.w.r)) ps.y = pe.y = mid_i32(ps.y, pe.y);
}

int32_t append_records(const mat__cont_rec_t *cont, mat__cop_gcont_t &chain, bool reverse) {
    const int32_t count = rec_count(cont);
    for (int32_t i = 0; i < count; ++i) {
        const mat__cont_rec_t &rec = cont[reverse ? count - 1 - i : i];
        if (is_edge_rec(rec)) TRY(mat_cop_rec_edge(rec, chain, reverse, MAT_COP_BV_OUTSIDE));
    }
    return 0;
}

}  // namespace

int32_t mat_cop_shape_edges(const mat__shape_t &shape, mat__cop_gcont_t &chain, bool reverse) {
    if (shape.type == MAT_SHAPE_CONT) return append_records(shape.s.cont, chain, reverse);

    int32_t is_ultra_high;
    TRY(mat__cop_get_accuracy(&is_ultra_high));
    mat__shape_t snapped = shape;
    if (shape.type == MAT_SHAPE_LINE && !is_ultra_high) snap_to_axes(snapped.s.line);
    mat_cont_holder outline;
    TRY(mat__cont_shape(&snapped, &outline));
    return append_records(outline, chain, reverse);
}
