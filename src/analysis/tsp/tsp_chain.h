// A tour under change, as a short list of intervals of the unchanged route. A node is a position of that route.
//
// Reversing a stretch costs as much as it has intervals, however many stops they hold. The intervals stand in walking
// order and form a path from its free end to its fixed end. A separate cycle may stand in front of that path.
#pragma once

#include "analysis/tsp/tsp.h"

// The nodes from `first` to `last`, upwards or downwards.
struct mat__tsp_interval_t {
    int32_t first, last;
    bool is_forward;
    int32_t serial;  // Intervals are numbered as they are made; the older one wins a tie of lengths.

    int32_t step() const { return is_forward ? 1 : -1; }
    int32_t length() const { return std::abs(last - first) + 1; }
    bool holds(int32_t node) const {
        return is_forward ? first <= node && node <= last : last <= node && node <= first;
    }
    void turn() { *this = {last, first, !is_forward, serial}; }
};

struct mat__tsp_chain_t {
    mat_vector<mat__tsp_interval_t> intervals;
    size_t cycle_size = 0;  // This many intervals at the front form the cycle.

    // Whether the path holds all nodes.
    bool is_whole() const { return cycle_size == 0; }
};

// Opens a route of `count` nodes after t1, which is not the last: the path runs from t1 + 1 round to t1.
void mat_tsp_chain_init(mat__tsp_chain_t &chain, int32_t t1, int32_t count);

// The place of the interval that holds a node.
size_t mat_tsp_chain_find(const mat__tsp_chain_t &chain, int32_t node);

inline const mat__tsp_interval_t &mat_tsp_interval_of(const mat__tsp_chain_t &chain, int32_t node) {
    return chain.intervals[mat_tsp_chain_find(chain, node)];
}

// Joins the free end to c, which is not the first node of its interval, and removes the edge that led to c. The node p
// before c becomes the free end and is returned. If c lies on the cycle, the cycle joins the path.
//
//     free ... p  c ... fixed     becomes     p ... free  c ... fixed
int32_t mat_tsp_chain_flip_before(mat__tsp_chain_t &chain, int32_t c);

// Closes the path up to c, which is not the last node of its interval, to a cycle. The node after c becomes the free
// end and is returned.
int32_t mat_tsp_chain_cut_after(mat__tsp_chain_t &chain, int32_t c);

// Writes the whole tour, beginning with the interval that holds node 0.
void mat_tsp_chain_to_route(const mat__tsp_chain_t &chain, const mat_tsp_order_t &base, mat_tsp_order_t &out);

// Rewrites the tour's route in place. The longest interval keeps its positions, so the fewest stops move.
void mat_tsp_chain_apply(mat__tsp_chain_t &chain, mat_tsp_tour_t &tour, mat_tsp_order_t &scratch);
