/*
 * Compares regions while forgiving thin differences along their edges. The difference of two
 * regions first loses its small islands, then is shrunk by half the permitted thickness, and what
 * survives is reported as text. Shrinking and growing both go through pen_offset(), which strokes
 * the edges and combines the strokes with the region in one boolean operation.
 */
#include "support/regions.h"

#include <sstream>
#include <stdexcept>

#include "kernel/base/shapes.h"
#include "mat/poly.h"

namespace test {
namespace {

// Leaves out the islands that are too small to hold a disc of this diameter, with their holes: most differences of two
// nearly equal regions are such slivers, and stroking them all would be slow.
mat_cont_holder without_specks(const mat__cont_rec_t *region, int32_t diameter) {
    mat_cont_holder kept;
    mat__cont_create_fn(rec_count(region), &kept, __FILE__, __LINE__);
    bool is_kept = false;
    // Holes follow their island in a contour, so they share the decision made for it. With a
    // diameter of 100 an island needs a box of at least 100 by 100 and an area of about 7854.
    each_poly(region, [&](const mat__cont_rec_t *poly, int32_t) {
        if (is_island(poly))
            is_kept = std::min(width_of(box_of(poly)), height_of(box_of(poly))) >= diameter &&
                      area_of(poly) >= MAT_PI / 4 * diameter * diameter;
        if (is_kept) mat__cont_add_phys_poly(poly, &kept);
    });
    return kept;
}

}  // namespace

mat_cont_holder result_of(mat_operands &operands) {
    mat_cont_holder result;
    if (const int32_t status = operands.combine(result))
        throw std::runtime_error("a boolean operation failed with " + std::to_string(status));
    return result;
}

mat_cont_holder combined(const mat__cont_rec_t *a, mat__cop_op_t op, const mat__cont_rec_t *b) {
    mat_operands operands;
    operands.add_borrowed(a);
    operands.add_borrowed(b, op);
    return result_of(operands);
}

mat_cont_holder pen_offset(const mat__cont_rec_t *region, int32_t distance) {
    mat_operands operands;
    operands.add_borrowed(region);
    // The pen's radius is the distance without its sign; the sign only selects whether the strokes
    // are added or taken away.
    each_poly(region, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            operands.add(stroke_of(edge, width_of_stroke(std::abs(distance))),
                         distance > 0 ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
    });
    return result_of(operands);
}

std::string excess(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t thickness) {
    const mat_cont_holder outside = without_specks(combined(a, MAT_COP_OP_DIFF, b), thickness);
    // Half the thickness, rounded up: 100 gives -50 and 101 gives -51.
    const mat_cont_holder core = pen_offset(outside, -(thickness + 1) / 2);
    // Two records are a contour without polygons. Otherwise the first polygon starts at record 2,
    // its limits are at 3 and its first edge at 4.
    if (rec_count(core) == 2) return "";
    const mat__point_t at = core[4].e.seg.ps;
    std::ostringstream text;
    text << "an area of " << area_of(core) << " lies deeper than " << thickness / 2 << " in the excess, first at "
         << at.x << "," << at.y << "\n";
    return text.str();
}

std::string mismatch(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t thickness) {
    const std::string only_a = excess(a, b, thickness), only_b = excess(b, a, thickness);
    return (only_a.empty() ? "" : "only in the first: " + only_a) +
           (only_b.empty() ? "" : "only in the second: " + only_b);
}

}  // namespace test
