// A drawing beside a failure:
//
//     EXPECT_EQ(test::text_of(sum), c.sum) << test::picture_of({a, b, sum});
#pragma once

#include <initializer_list>
#include <string>

#include "mat/cont.h"

namespace test {

// Draws regions, the last one over the others, into a file named after the running test, and tells where it is.
std::string picture_of(std::initializer_list<const mat__cont_rec_t *> regions);

}  // namespace test
