// A tour under change, as a short list of intervals of the unchanged route. A node is a position of that route.
//
// Reversing a stretch costs as much as it has intervals, however many stops they hold. The intervals stand in walking
// order and form a path from its free end to its fixed end. A separate cycle may stand in front of that path.
#pragma once

#include "analysis/tsp/tsp.h"

namespace tsp {

// The nodes from `first` to `last`, upwards or downwards.
struct interval_t {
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

class chain_t {
public:
    // Opens a route of `count` nodes after t1, which is not the last: the path runs from t1 + 1 round to t1.
    void open_after(int32_t t1, int32_t count);

    // Whether the path holds all nodes.
    bool is_whole() const { return cycle_size == 0; }

    const interval_t &interval_of(int32_t node) const { return intervals[find(node)]; }

    // Joins the free end to c, which is not the first node of its interval, and removes the edge that led to c. The
    // node p before c becomes the free end and is returned. If c lies on the cycle, the cycle joins the path.
    //
    //     free ... p  c ... fixed     becomes     p ... free  c ... fixed
    int32_t flip_before(int32_t c);

    // Closes the path up to c, which is not the last node of its interval, to a cycle. The node after c becomes the
    // free end and is returned.
    int32_t cut_after(int32_t c);

    // Writes the whole tour, beginning with the interval that holds node 0.
    void write(const route_t &base, route_t &out) const;

    // Rewrites the tour's route in place. The longest interval keeps its positions, so the fewest stops move.
    void apply(tour_t &tour, route_t &scratch);

private:
    size_t find(int32_t node) const;
    size_t split_after(int32_t node);
    void reverse(size_t first, size_t last);
    size_t longest(int32_t last_node) const;

    mat_vector<interval_t> intervals;
    size_t cycle_size = 0;  // This many intervals at the front form the cycle.
};

}  // namespace tsp
