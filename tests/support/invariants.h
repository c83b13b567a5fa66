// What holds for every legal contour and polygon. Ask after each operation that makes or changes one:
//
//     EXPECT_EQ(test::faults_of(cont), "");
#pragma once

#include <cstdint>
#include <string>

#include "mat/cont.h"

namespace test {

// What an operation is allowed to leave behind.
enum allowed_t : uint32_t {
    NOTHING = 0,
    WIDE_LIMITS = 1,    // boxes that hold their edges without touching them, as after a slanted turn or a removed hole
    OLD_TOP = 2,        // the top as it was before the polygon moved
    ANY_DIRECTION = 4,  // islands and holes that are known by their flag only
    STRAY_HOLES = 8     // holes in inherited order that lie outside their island
};

// A line for each fault, empty when the contour is legal: records and counts, chained edges, arcs about their centre,
// limits, directions, tops, inherited order with its chain, the hole index.
std::string faults_of(const mat__cont_rec_t *cont, uint32_t allowed = NOTHING);

}  // namespace test
