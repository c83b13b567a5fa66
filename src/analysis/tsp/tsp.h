// The records and the stages of the drill path optimiser. tsp.cpp gives the account.
//
// Functions that allocate throw std::bad_alloc.
#pragma once

#include <span>

#include "kernel/base/box.h"
#include "kernel/base/memory.h"
#include "mat/tsp.h"

// The working holes, sorted by set. `id` is a hole's position in the host's array, and `index` its place in the order
// of a column or row.
using mat_tsp_holes_t = mat_vector<mat__tsp_point_t>;
using mat_tsp_order_t = mat_vector<int32_t>;  // Positions in an array of holes or stops, in drilling order.

// A working hole that is on a tour.
struct mat_tsp_stop_t {
    int32_t hole;  // its position in the working holes
    int32_t set;
    int32_t position;  // on the route
    mat__point_t p;
    uint32_t code;  // its place along the space-filling curve
};

inline bool mat_tsp_is_group(int32_t set) {
    return set >= MAT_TSP_SET_GROUP;
}

inline bool mat_tsp_is_line(int32_t set) {
    return set >= MAT_TSP_SET_COLUMN && set < MAT_TSP_SET_GROUP;
}

// The sets that the host gives with small ids are treated as clusters.
inline bool mat_tsp_is_cluster(int32_t set) {
    return set > 0 && set < MAT_TSP_SET_COLUMN;
}

inline double mat_tsp_longer_axis_move(const mat__point_t &a, const mat__point_t &b) {
    return static_cast<double>(chebyshev_dist(a, b));
}

// A closed tour. Its stops are sorted by curve code, so that neighbours in the array are near each other on the board.
struct mat_tsp_tour_t {
    mat_vector<mat_tsp_stop_t> stops;
    mat_tsp_order_t route;  // It holds each stop once, and stops[route[k]].position is k.
    bool is_euclidean;

    int32_t size() const { return static_cast<int32_t>(route.size()); }
    const mat__point_t &at(int32_t position) const { return stops[route[position]].p; }

    // The cost of a move in the machine's metric, between two points or two positions of the route.
    double cost(const mat__point_t &a, const mat__point_t &b) const {
        return is_euclidean ? point_dist(a, b) : mat_tsp_longer_axis_move(a, b);
    }
    double cost(int32_t from, int32_t to) const { return cost(at(from), at(to)); }
};

// Restores `position` after the route has changed at the positions from `first` to before `last`.
inline void mat_tsp_route_set_positions(mat_tsp_tour_t &tour, int32_t first, int32_t last) {
    for (int32_t k = first; k < last; ++k)
        tour.stops[tour.route[k]].position = k;
}
inline void mat_tsp_route_set_positions(mat_tsp_tour_t &tour) {
    mat_tsp_route_set_positions(tour, 0, tour.size());
}

inline void mat_tsp_route_reverse(mat_tsp_tour_t &tour, int32_t first, int32_t last) {
    std::reverse(tour.route.begin() + first, tour.route.begin() + last);
    mat_tsp_route_set_positions(tour, first, last);
}
inline void mat_tsp_route_reverse(mat_tsp_tour_t &tour) {
    mat_tsp_route_reverse(tour, 0, tour.size());
}

// Makes the route start at one of its positions.
inline void mat_tsp_route_rotate(mat_tsp_tour_t &tour, int32_t position) {
    std::rotate(tour.route.begin(), tour.route.begin() + position, tour.route.end());
    mat_tsp_route_set_positions(tour);
}

// ---- tsp_sets.cpp ----

// Marks columns, rows and clusters among the free holes. Afterwards each set is contiguous and in its drilling order.
void mat_tsp_find_sets(mat_tsp_holes_t &holes, int32_t pitch);

// Every free hole and the first of each run of holes that are in one set.
mat_tsp_order_t mat_tsp_sets_compress(std::span<const mat__tsp_point_t> holes);

// The route with all holes of the selected sets in place of their first ones.
mat_tsp_order_t mat_tsp_sets_expand(const mat_tsp_order_t &route, const mat_tsp_holes_t &holes,
                                    bool (*is_selected)(int32_t set));

// ---- tsp_curve.cpp ----

// Maps points within some limits to their places along a Sierpinski curve.
struct mat__tsp_sfc_t {
    mat__point_t origin = {};
    double scale_x = 0, scale_y = 0;
    int32_t code_length = 0;
};

// Sets a curve up for the given limits. Points that are `resolution` units apart get different codes.
int32_t mat_tsp_space_setup(const mat__tsp_space_t &space, const mat__limits_t &limits, double resolution,
                            mat__tsp_sfc_t &curve);
uint32_t mat_tsp_sfc_code(const mat__point_t &p, const mat__tsp_sfc_t &curve);

// The tour that visits the holes of a route in its order.
mat_tsp_tour_t mat_tsp_recode_route(const mat_tsp_order_t &route, const mat_tsp_holes_t &holes,
                                    const mat__tsp_sfc_t &curve, bool is_euclidean);

// ---- tsp_improve.cpp ----

enum class mat_tsp_ends_t {
    FREE,
    KEPT  // The first and the last stop stay at the ends of the route, but may change places.
};

constexpr int32_t MAT_TSP_WIDEST_LEVEL = 14;

// Runs a k-opt search from every stop. The level selects how many candidates a step of the search looks at.
void mat_tsp_improve_pass(mat_tsp_tour_t &tour, int32_t level, mat_tsp_ends_t ends);

// ---- tsp_uncross.cpp ----

// Removes crossings of the open path. Its first and last stop stay.
int32_t mat_tsp_uncross(mat_tsp_tour_t &tour);

// ---- tsp_ends.cpp ----

// Makes the route run from the stop nearest to `start` to the one nearest to `end`, and drops the stops of groups.
int32_t mat_tsp_fix_ends(mat_tsp_tour_t &tour, const mat__point_t &start, const mat__point_t &end);
