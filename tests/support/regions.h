// Regions compared by the default boolean engine:
//
//     EXPECT_EQ(test::mismatch(result, expected, 100), "");
#pragma once

#include <string>

#include "support/contours.h"

namespace test {

// The operands combined in their order. A failure throws.
mat_cont_holder result_of(mat_operands &operands);

// The union, intersection or difference of two regions.
mat_cont_holder combined(const mat__cont_rec_t *a, mat__cop_op_t op, const mat__cont_rec_t *b);

// The exact offset by a round pen: the region with its edges stroked and added (distance above 0) or subtracted.
mat_cont_holder pen_offset(const mat__cont_rec_t *region, int32_t distance);

// Empty when nothing of `a` that is thicker than `thickness` lies outside `b`; otherwise it says how much, and where.
std::string excess(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t thickness);

// The same in both directions.
std::string mismatch(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t thickness);

}  // namespace test
