// The walk around the faces of a partition. The region lies to the right of each edge, so a walk that always takes the
// sharpest right turn goes once around a face. All decisions are taken on doubles.
//
//     mat_fill_walk_t walk = {chain};
//     for (...) TRY(mat_cop_cp_ce_add(chain[id], id, walk.points));
//     if (!mat_fill_sort_points(walk)) ...
//     next = mat_fill_next_point(walk, arrival);
#pragma once

#include "fill/fill/fill_region.h"

// Which edges a walk may follow from their end to their start.
enum class mat_fill_backwards_t {
    NONE,
    BOUNDARY  // all but cuts, for a boundary that may cross itself
};

struct mat_fill_walk_t {
    const mat__cop_gcont_t &chain;  // any chain of the store that holds the edges
    mat_fill_backwards_t backwards = mat_fill_backwards_t::NONE;
    mat_cop_points_t points = {};

    const mat__cop_ledge_t &edge_of(const mat__cop_cp_t &point) const {
        return chain[points.ce_array[static_cast<size_t>(point.e)].local_edge];
    }
    const mat__cop_ledge_t &edge_at(int32_t np) const { return edge_of(points[np]); }
};

// Brings the ends of the edges together by location and makes their directions comparable. It fails where an odd number
// of them meet, which no walk can use up.
bool mat_fill_sort_points(mat_fill_walk_t &walk);

// The unused point by which a walk leaves the location at which it has arrived, or MAT_COP_NONE.
int32_t mat_fill_next_point(const mat_fill_walk_t &walk, int32_t arrival);
