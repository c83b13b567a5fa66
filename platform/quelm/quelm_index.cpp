/*
 * The runs of edges in spatial order, and a tree of boxes over them.
 *
 * Runs that lie near each other stand near each other (in Morton order), so eight
 * neighbours share a small box, and so do eight such boxes. The boxes stay true while edges are split: a part never
 * leaves the box of the whole.
 */
#include <algorithm>
#include <initializer_list>

#include "quelm_stages.h"

namespace quelm {

// A radix sort by the upper halves of the keys; equal ones stay in order.
void MortonOrder::sort_keys() {
    uint32_t n = keys.size();
    constexpr uint32_t MIN_RADIX_SORT = 500;  // the tables below cost as much
    if (n < MIN_RADIX_SORT) {
        std::sort(keys.begin(), keys.end());  // the lower halves rise with the place
        return;
    }
    other.resize(n);
    uint64_t *from = keys.begin(), *to = other.begin();
    uint32_t start[3][2049];
    memset(start, 0, sizeof start);
    for (uint64_t key : keys) {
        for (int digit = 0; digit < 3; digit++)
            start[digit][(key >> (32 + 11 * digit) & 2047) + 1]++;
    }
    for (int digit = 0; digit < 3; digit++) {
        uint32_t *place = start[digit];
        for (int i = 1; i <= 2048; i++)
            place[i] += place[i - 1];
        for (uint32_t i = 0; i < n; i++)
            to[place[from[i] >> (32 + 11 * digit) & 2047]++] = from[i];
        uint64_t *swap = from;
        from = to;
        to = swap;
    }
    if (n) memcpy(keys.begin(), other.begin(), n * sizeof(uint64_t));
}

void Run::find_spine(const Array<Edge> &edges) {
    // Along the longest edge, if that makes up most of the run: else the box tells as much.
    const Edge *longest = nullptr;
    int64_t longest_length = -1;
    for (uint32_t i = first, k = 0; k < count; i = edges[i].next, k++) {
        int64_t edge_length = manhattan_distance(edges[i].a, edges[i].b);
        if (edge_length > longest_length) {
            longest_length = edge_length;
            longest = &edges[i];
        }
    }
    from = to = longest->a;
    length = 0;
    half_width = 1e30f;
    if (2 * longest_length <= manhattan_distance({box.x0, box.y0}, {box.x1, box.y1})) return;

    Point origin = longest->a;
    Vec u = quelm::from(origin, longest->b);
    u = u * (1 / quelm::length(u));
    double low = 0, high = 0, right = 0, left = 0;
    for (uint32_t i = first, k = 0; k < count; i = edges[i].next, k++) {
        const Edge &e = edges[i];
        // An arc of up to a quarter rises over its chord by a fifth of it at most.
        double rise = e.r == 0 ? 0 : 0.21 * (std::fabs(double(e.b.x) - e.a.x) + std::fabs(double(e.b.y) - e.a.y));
        for (Point p : {e.a, e.b}) {
            Vec q = quelm::from(origin, p);
            double along = dot(u, q), off = cross(u, q);
            low = std::min(low, along - rise);
            high = std::max(high, along + rise);
            right = std::min(right, off - rise);
            left = std::max(left, off + rise);
        }
    }
    Vec middle = Vec{-u.y, u.x} * ((left + right) / 2);
    auto at = [&](double t) {
        return Point{round_away(origin.x + middle.x + t * u.x), round_away(origin.y + middle.y + t * u.y)};
    };
    from = at(low);
    to = at(high);
    length = float(quelm::length(quelm::from(from, to))) * 1.0001f;
    half_width = float(left - right) * 0.501f;  // a little more than half: no float may round it down
    for (Point p : {from, to}) {                // it would lie beyond the coordinates
        if (p.x == INT32_MIN || p.x == INT32_MAX || p.y == INT32_MIN || p.y == INT32_MAX) half_width = 1e30f;
    }
}

// Makes runs of the edges as they are now, for when some have fallen into many parts.
void renew_runs(Work &w) {
    w.load.runs.clear();
    for (uint32_t l = 0; l < w.loops.size(); l++) {
        uint32_t start = w.loops[l].first, i = start;
        do {
            Run run(i, l);
            do {
                run.add(w.edges[i]);
                i = w.edges[i].next;
            } while (i != start && run.count < RUN_LENGTH);
            w.load.runs.push(run);
        } while (i != start);
    }
    w.index.whole_edges = w.edges.size();
    index_runs(w);
}

void index_runs(Work &w) {
    uint32_t n = w.load.runs.size();
    w.index.sorted.resize(n);
    w.index.tree.clear();
    w.index.all = NO_BOX;
    if (n == 0) return;

    Box &all = w.index.all;
    for (const Run &run : w.load.runs)
        all.widen(run.box);
    const Array<uint64_t> &keys =
        w.morton.sort(n, w.index.all, [&](uint32_t i) -> const Box & { return w.load.runs[i].box; });
    for (uint32_t i = 0; i < n; i++)
        w.index.sorted[i] = w.load.runs[uint32_t(keys[i])];

    w.index.tree.build(n, [&](uint32_t k) { return w.index.sorted[k].box; });
}

}  // namespace quelm
