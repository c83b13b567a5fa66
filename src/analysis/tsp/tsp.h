// The records and the stages of the drill path optimiser. tsp.cpp gives the account.
//
// Two arrays of mat__tsp_point_t are in use, and their fields mean different things:
//
//     array            `id`                              `index`                           order
//     working holes    position in the host's array      order within a column or row      by set
//     stops of a tour  position in the working holes     position on the tour              by curve code
//
// Functions that allocate throw std::bad_alloc.
#pragma once

#include "kernel/base/box.h"
#include "kernel/base/memory.h"
#include "mat/tsp.h"

namespace tsp {

using holes_t = mat_vector<mat__tsp_point_t>;
using route_t = mat_vector<int32_t>;  // Positions in an array of holes, in drilling order.

inline bool is_group(int32_t set) {
    return set >= MAT_TSP_SET_GROUP;
}

inline bool is_line(int32_t set) {
    return set >= MAT_TSP_SET_COLUMN && set < MAT_TSP_SET_GROUP;
}

// The sets that the host gives with small ids are treated as clusters.
inline bool is_cluster(int32_t set) {
    return set > 0 && set < MAT_TSP_SET_COLUMN;
}

inline double longer_axis_move(const mat__point_t &a, const mat__point_t &b) {
    return static_cast<double>(chebyshev_dist(a, b));
}

// A closed tour. Its stops are sorted by curve code, so that neighbours in the array are near each other on the board.
struct tour_t {
    holes_t stops;
    route_t route;  // It holds each stop once, and stops[route[k]].index is k.
    bool is_euclidean;

    int32_t size() const { return static_cast<int32_t>(route.size()); }
    const mat__point_t &at(int32_t position) const { return stops[route[position]].p; }

    // The cost of a move in the machine's metric, between two points or two positions of the route.
    double cost(const mat__point_t &a, const mat__point_t &b) const {
        return is_euclidean ? point_dist(a, b) : longer_axis_move(a, b);
    }
    double cost(int32_t from, int32_t to) const { return cost(at(from), at(to)); }

    // Restores `index` after the route has changed at the positions from `first` to before `last`.
    void renumber(int32_t first, int32_t last) {
        for (int32_t k = first; k < last; ++k)
            stops[route[k]].index = k;
    }
    void renumber() { renumber(0, size()); }

    void reverse(int32_t first, int32_t last) {
        std::reverse(route.begin() + first, route.begin() + last);
        renumber(first, last);
    }
    void reverse() { reverse(0, size()); }

    void start_at(int32_t position) {
        std::rotate(route.begin(), route.begin() + position, route.end());
        renumber();
    }
};

// ---- tsp_sets.cpp ----

// Marks columns, rows and clusters among the free holes. Afterwards each set is contiguous and in its drilling order.
void find_sets(holes_t &holes, int32_t pitch);

// Every free hole and the first hole of each set.
route_t compress(const holes_t &holes);

// The route with all holes of the selected sets in place of their first ones.
route_t expand(const route_t &route, const holes_t &holes, bool (*is_selected)(int32_t set));

// ---- tsp_curve.cpp ----

// Maps points within some limits to their places along a Sierpinski curve.
class curve_t {
public:
    // Points that are `resolution` units apart get different codes.
    int32_t set_up(const mat__tsp_space_t &space, const mat__limits_t &limits, double resolution);
    uint32_t code_of(const mat__point_t &p) const;

private:
    mat__point_t origin = {};
    double scale_x = 0, scale_y = 0;
    int32_t code_length = 0;
};

// The tour that visits the holes of a route in its order.
tour_t make_tour(const route_t &route, const holes_t &holes, const curve_t &curve, bool is_euclidean);

// ---- tsp_improve.cpp ----

enum class ends_t {
    FREE,
    KEPT  // The first and the last stop stay at the ends of the route, but may change places.
};

constexpr int32_t WIDEST_LEVEL = 14;

// Runs a k-opt search from every stop. The level selects how many candidates a step of the search looks at.
void improve(tour_t &tour, int32_t level, ends_t ends);

// ---- tsp_uncross.cpp ----

// Removes crossings of the open path. Its first and last stop stay.
int32_t uncross(tour_t &tour);

// ---- tsp_ends.cpp ----

// Makes the route run from the stop nearest to `start` to the one nearest to `end`, and drops the stops of groups.
int32_t fix_ends(tour_t &tour, const mat__point_t &start, const mat__point_t &end);

}  // namespace tsp
