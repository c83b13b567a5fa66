// Points and boxes compared, and printed when a test fails.
#pragma once

#include <ostream>

#include "mat/dist.h"

// Equality is exact, without a tolerance. The operators stay in the global namespace like the
// types they take, since gtest finds them there by argument-dependent lookup.
inline bool operator==(const mat__point_t &a, const mat__point_t &b) {
    return a.x == b.x && a.y == b.y;
}

inline bool operator==(const mat__limits_t &a, const mat__limits_t &b) {
    return a.x_min == b.x_min && a.y_min == b.y_min && a.x_max == b.x_max && a.y_max == b.y_max;
}

inline std::ostream &operator<<(std::ostream &out, const mat__point_t &p) {
    return out << "(" << p.x << ", " << p.y << ")";
}

inline std::ostream &operator<<(std::ostream &out, const mat__limits_t &l) {
    return out << "(" << l.x_min << ", " << l.y_min << ", " << l.x_max << ", " << l.y_max << ")";
}

// Prints both points with the operator above, so a failed comparison shows where the distance was
// measured.
inline std::ostream &operator<<(std::ostream &out, const mat__dist_t &d) {
    return out << d.dist << " from " << d.ps << " to " << d.pe << ", meets " << d.intersect << ", inside "
               << d.inclusion;
}
