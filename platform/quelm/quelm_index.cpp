/*
 * The runs of edges in spatial order, and a tree of boxes over them.
 *
 * Runs that lie near each other stand near each other (in the order of a curve that fills the plane), so eight
 * neighbours share a small box, and so do eight such boxes. The boxes stay true while edges are split: a part never
 * leaves the box of the whole.
 */
#include "quelm_parts.h"

namespace quelm {
void sort_keys(Work &w, Array<uint64_t> &keys) {
    uint32_t n = keys.size();
    Array<uint64_t> &other = w.scratch64[1];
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

// Makes runs of the edges as they are now, for when some have fallen into many parts.
void renew_runs(Work &w) {
    w.runs.clear();
    for (uint32_t l = 0; l < w.loops.size(); l++) {
        uint32_t start = w.loops[l].first, i = start;
        do {
            Run run(i, l);
            do {
                run.add(w.edges[i]);
                i = w.edges[i].next;
            } while (i != start && run.count < run_length);
            w.runs.push(run);
        } while (i != start);
    }
    w.whole_edges = w.edges.size();
    index_runs(w);
}

void index_runs(Work &w) {
    uint32_t n = w.runs.size();
    w.num_levels = 0;
    w.sorted.resize(n);
    w.nodes.clear();
    w.all = no_box;
    if (n == 0) return;

    Box &all = w.all;
    for (const Run &run : w.runs)
        all.widen(run.box);
    Array<uint64_t> &keys = w.scratch64[0];
    keys.resize(n);
    PlaceKey key(all);
    for (uint32_t i = 0; i < n; i++) {
        const Box &b = w.runs[i].box;
        keys[i] = uint64_t(key((double(b.x0) + b.x1) / 2, (double(b.y0) + b.y1) / 2)) << 32 | i;
    }
    sort_keys(w, keys);
    for (uint32_t i = 0; i < n; i++)
        w.sorted[i] = w.runs[uint32_t(keys[i])];

    uint32_t below = n;
    do {
        TreeLevel level{w.nodes.size(), (below + 7) / 8};
        w.nodes.resize(uint64_t(level.first) + level.count);
        for (uint32_t k = 0; k < level.count * 8; k++) {
            Box box = no_box;
            if (k < below)
                box = w.num_levels == 0 ? w.sorted[k].box : w.nodes[w.levels[w.num_levels - 1].first + k].around();
            w.nodes[level.first + k / 8].set(int(k % 8), box);
        }
        w.levels[w.num_levels++] = level;
        below = level.count;
    } while (below > 1);
}

}  // namespace quelm
