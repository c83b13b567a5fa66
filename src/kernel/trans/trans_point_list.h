// The entries of a point polygon.
#pragma once

#include "mat/trans.h"

// Whether an entry, in integers or doubles, is a marker, which makes an edge an arc, and not a point.
template <class Point>
bool is_marker(const Point &entry) {
    return entry.x >= MAT_POLY_MARK_SEG;
}
