#define MAT_MODULE "mat/mat_tsp"
#include "analysis/tsp/tsp_chain.h"

namespace tsp {

void chain_t::open_after(int32_t t1, int32_t count) {
    assert(t1 + 1 < count);
    intervals = {{t1 + 1, count - 1, true, 1}, {0, t1, true, 0}};
    cycle_size = 0;
}

size_t chain_t::find(int32_t node) const {
    size_t i = 0;
    while (!intervals[i].holds(node))
        ++i;
    return i;
}

// Returns the place of the new interval, which begins after the node.
size_t chain_t::split_after(int32_t node) {
    const size_t at = find(node);
    interval_t &old = intervals[at];
    assert(node != old.last);
    const interval_t rest = {node + old.step(), old.last, old.is_forward, static_cast<int32_t>(intervals.size())};
    old.last = node;
    intervals.insert(intervals.begin() + at + 1, rest);
    if (at < cycle_size) ++cycle_size;
    return at + 1;
}

void chain_t::reverse(size_t first, size_t last) {
    std::reverse(intervals.begin() + first, intervals.begin() + last);
    for (size_t i = first; i < last; ++i)
        intervals[i].turn();
}

int32_t chain_t::flip_before(int32_t c) {
    const int32_t p = c - interval_of(c).step();
    const size_t at = split_after(p);
    if (at < cycle_size) {
        std::rotate(intervals.begin(), intervals.begin() + at, intervals.begin() + cycle_size);
        reverse(0, cycle_size);
        cycle_size = 0;
    } else {
        reverse(cycle_size, at);
    }
    return p;
}

int32_t chain_t::cut_after(int32_t c) {
    assert(is_whole());
    cycle_size = split_after(c);
    return intervals[cycle_size].first;
}

void chain_t::write(const route_t &base, route_t &out) const {
    assert(is_whole());
    out.clear();
    const size_t start = find(0);
    for (size_t i = 0; i < intervals.size(); ++i) {
        const interval_t &interval = intervals[(start + i) % intervals.size()];
        for (int32_t k = 0; k < interval.length(); ++k)
            out.push_back(base[interval.first + k * interval.step()]);
    }
}

// The interval of node 0 counts together with its neighbour when they continue each other across the route's end.
size_t chain_t::longest(int32_t last_node) const {
    const size_t count = intervals.size();
    size_t best = 0;
    int32_t best_length = 0;
    for (size_t i = 0; i < count; ++i) {
        const interval_t &interval = intervals[i];
        const interval_t &neighbour = intervals[(interval.is_forward ? i + count - 1 : i + 1) % count];
        const bool continues =
            interval.holds(0) && neighbour.is_forward == interval.is_forward && neighbour.holds(last_node);
        const int32_t length = interval.length() + (continues ? neighbour.length() : 0);
        if (length < best_length || (length == best_length && interval.serial > intervals[best].serial)) continue;
        best = i;
        best_length = length;
    }
    return best;
}

void chain_t::apply(tour_t &tour, route_t &scratch) {
    assert(is_whole());
    const size_t count = intervals.size();
    size_t anchor = longest(tour.size() - 1);
    if (!intervals[anchor].is_forward) {
        reverse(0, count);
        anchor = count - 1 - anchor;
    }

    // Calls visit(interval, its new position) for each interval that is not in place.
    const auto each_moved = [&](auto &&visit) {
        int32_t position = intervals[anchor].first;
        for (size_t i = 0; i < count; ++i) {
            const interval_t &interval = intervals[(anchor + i) % count];
            if (!interval.is_forward || interval.first != position) visit(interval, position);
            position = static_cast<int32_t>((int64_t{position} + interval.length()) % tour.size());
        }
    };
    scratch.resize(tour.route.size());
    each_moved([&](const interval_t &interval, int32_t) {
        const int32_t lowest = std::min(interval.first, interval.last);
        std::copy_n(tour.route.begin() + lowest, interval.length(), scratch.begin() + lowest);
    });
    each_moved([&](const interval_t &interval, int32_t position) {
        const int32_t step = interval.step(), end = interval.last + step, size = tour.size();
        for (int32_t node = interval.first; node != end; node += step) {
            tour.route[position] = scratch[node];
            tour.stops[scratch[node]].index = position;
            if (++position == size) position = 0;
        }
    });
}

}  // namespace tsp
