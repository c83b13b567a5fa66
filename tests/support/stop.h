// A host that asks to stop:
//
//     EXPECT_EQ(test::asked_to_stop([&] { return mat__cont_enlarge(&cont, 1000, &ok); }), MAT_CONT_ERR_STOPPED);
#pragma once

#include "vez/lowlevel.h"

namespace test {

// The status of an operation whose progress display asks to stop as soon as the part `from`, 0 to 1, is done.
template <class Operation>
int32_t asked_to_stop(Operation &&operation, double from = 0) {
    vez__com_set_display(
        [](void *limit, const char *, double done) -> int32_t { return done >= *static_cast<double *>(limit); }, &from);
    const int32_t status = operation();
    vez__com_set_display(nullptr, nullptr);
    return status;
}

}  // namespace test
