#define MAT_MODULE "mat/mat_tsp"
#include "analysis/tsp/tsp_chain.h"

void mat_tsp_chain_init(mat__tsp_chain_t &chain, int32_t t1, int32_t count) {
    assert(t1 + 1 < count);
    chain.intervals = {{t1 + 1, count - 1, true, 1}, {0, t1, true, 0}};
    chain.cycle_size = 0;
}

size_t mat_tsp_chain_find(const mat__tsp_chain_t &chain, int32_t node) {
    size_t i = 0;
    while (!chain.intervals[i].holds(node))
        ++i;
    return i;
}

// Returns the place of the new interval, which begins after the node.
static size_t mat_tsp_chain_split(mat__tsp_chain_t &chain, int32_t node) {
    const size_t at = mat_tsp_chain_find(chain, node);
    mat__tsp_interval_t &old = chain.intervals[at];
    assert(node != old.last);
    const mat__tsp_interval_t rest = {node + old.step(), old.last, old.is_forward,
                                      static_cast<int32_t>(chain.intervals.size())};
    old.last = node;
    chain.intervals.insert(chain.intervals.begin() + at + 1, rest);
    if (at < chain.cycle_size) ++chain.cycle_size;
    return at + 1;
}

static void mat_tsp_chain_reverse(mat__tsp_chain_t &chain, size_t first, size_t last) {
    std::reverse(chain.intervals.begin() + first, chain.intervals.begin() + last);
    for (size_t i = first; i < last; ++i)
        chain.intervals[i].turn();
}

int32_t mat_tsp_chain_flip_before(mat__tsp_chain_t &chain, int32_t c) {
    const int32_t p = c - mat_tsp_interval_of(chain, c).step();
    const size_t at = mat_tsp_chain_split(chain, p);
    if (at < chain.cycle_size) {
        std::rotate(chain.intervals.begin(), chain.intervals.begin() + at, chain.intervals.begin() + chain.cycle_size);
        mat_tsp_chain_reverse(chain, 0, chain.cycle_size);
        chain.cycle_size = 0;
    } else {
        mat_tsp_chain_reverse(chain, chain.cycle_size, at);
    }
    return p;
}

int32_t mat_tsp_chain_cut_after(mat__tsp_chain_t &chain, int32_t c) {
    assert(chain.is_whole());
    chain.cycle_size = mat_tsp_chain_split(chain, c);
    return chain.intervals[chain.cycle_size].first;
}

void mat_tsp_chain_to_route(const mat__tsp_chain_t &chain, const mat_tsp_order_t &base, mat_tsp_order_t &out) {
    assert(chain.is_whole());
    out.clear();
    const size_t start = mat_tsp_chain_find(chain, 0);
    for (size_t i = 0; i < chain.intervals.size(); ++i) {
        const mat__tsp_interval_t &interval = chain.intervals[(start + i) % chain.intervals.size()];
        for (int32_t k = 0; k < interval.length(); ++k)
            out.push_back(base[interval.first + k * interval.step()]);
    }
}

// The interval of node 0 counts together with its neighbour when they continue each other across the route's end.
static size_t mat_tsp_chain_longest(const mat__tsp_chain_t &chain, int32_t last_node) {
    const size_t count = chain.intervals.size();
    size_t best = 0;
    int32_t best_length = 0;
    for (size_t i = 0; i < count; ++i) {
        const mat__tsp_interval_t &interval = chain.intervals[i];
        const mat__tsp_interval_t &neighbour = chain.intervals[(interval.is_forward ? i + count - 1 : i + 1) % count];
        const bool continues =
            interval.holds(0) && neighbour.is_forward == interval.is_forward && neighbour.holds(last_node);
        const int32_t length = interval.length() + (continues ? neighbour.length() : 0);
        if (length < best_length || (length == best_length && interval.serial > chain.intervals[best].serial)) continue;
        best = i;
        best_length = length;
    }
    return best;
}

void mat_tsp_chain_apply(mat__tsp_chain_t &chain, mat_tsp_tour_t &tour, mat_tsp_order_t &scratch) {
    assert(chain.is_whole());
    const size_t count = chain.intervals.size();
    size_t anchor = mat_tsp_chain_longest(chain, tour.size() - 1);
    if (!chain.intervals[anchor].is_forward) {
        mat_tsp_chain_reverse(chain, 0, count);
        anchor = count - 1 - anchor;
    }

    // Calls visit(interval, its new position) for each interval that is not in place.
    const auto each_moved = [&](auto &&visit) {
        int32_t position = chain.intervals[anchor].first;
        for (size_t i = 0; i < count; ++i) {
            const mat__tsp_interval_t &interval = chain.intervals[(anchor + i) % count];
            if (!interval.is_forward || interval.first != position) visit(interval, position);
            position = static_cast<int32_t>((int64_t{position} + interval.length()) % tour.size());
        }
    };
    scratch.resize(tour.route.size());
    each_moved([&](const mat__tsp_interval_t &interval, int32_t) {
        const int32_t lowest = std::min(interval.first, interval.last);
        std::copy_n(tour.route.begin() + lowest, interval.length(), scratch.begin() + lowest);
    });
    each_moved([&](const mat__tsp_interval_t &interval, int32_t position) {
        const int32_t step = interval.step(), end = interval.last + step, size = tour.size();
        for (int32_t node = interval.first; node != end; node += step) {
            tour.route[position] = scratch[node];
            tour.stops[scratch[node]].position = position;
            if (++position == size) position = 0;
        }
    });
}
