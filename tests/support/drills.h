// Positions of holes: generated ones, those of real boards, and the TSPLIB problems in the folder that MAT_DRILLS
// names.
#pragma once

#include <fstream>
#include <random>

#include "support/boards.h"
#include "support/shapes.h"

namespace test {

using points_t = std::vector<mat__point_t>;

// Points at random in a square whose lower left corner is at (low, low).
inline points_t scattered(int32_t count, int64_t side, int32_t low = -1000 * MIL, uint32_t seed = 1) {
    std::mt19937 random(seed);
    const auto coordinate = [&] { return static_cast<int32_t>(low + static_cast<int64_t>(random()) % side); };
    points_t points;
    while (std::ssize(points) < count)
        points.push_back({coordinate(), coordinate()});
    return points;
}

inline points_t lattice(int32_t columns, int32_t rows, int32_t step, mat__point_t corner) {
    points_t points;
    for (int32_t i = 0; i < columns * rows; ++i)
        points.push_back({corner.x + i % columns * step, corner.y + i / columns * step});
    return points;
}

// The same order with every standard library, which std::shuffle does not promise.
inline points_t shuffled(points_t points) {
    std::mt19937 random(2);
    for (size_t i = points.size(); i > 1; --i)
        std::swap(points[i - 1], points[random() % i]);
    return points;
}

// The holes of a real file such as "hub-drills".
inline points_t drills_of(const std::string &name) {
    points_t points;
    for (const mat__cop_shape_t &hole : shapes_of(name)) {
        if (hole.shape.type == MAT_SHAPE_CIRCLE) points.push_back(hole.shape.s.circle.pc);
    }
    return points;
}

// A problem such as "pcb442", with its unit taken as a mil.
inline points_t tsplib_problem(const std::string &folder, const std::string &name) {
    std::ifstream in(folder + "/" + name + ".tsp");
    for (std::string word; in >> word && word != "NODE_COORD_SECTION";) {
    }
    points_t points;
    for (double number, x, y; in >> number >> x >> y;)
        points.push_back(round_point({x * MIL, y * MIL}));
    return points;
}

}  // namespace test
