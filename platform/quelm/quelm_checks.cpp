/*
 * What is true after each stage. Debug builds assert it, so that a fault shows in the stage that made it.
 */
#include <algorithm>

#include "quelm_stages.h"

namespace quelm {

// Each edge has a length, ends where the next one starts, and belongs to one loop.
bool loops_are_closed(const Work &w) {
    uint32_t count = 0;
    for (const Loop &loop : w.loops) {
        uint32_t i = loop.first;
        do {
            const Edge &e = w.edges[i];
            if (e.a == e.b || e.b != w.edges[e.next].a || ++count > w.edges.size()) return false;
            i = e.next;
        } while (i != loop.first);
    }
    return count == w.edges.size();
}

// Each edge lies in the box of its run, also after it was split.
bool runs_hold_all_edges(const Work &w) {
    uint32_t count = 0;
    for (const Run &run : w.index.sorted) {
        each_edge(w, run, [&](uint32_t i) {
            count += run.box.meets(box_around(w.edges[i].a)) && run.box.meets(box_around(w.edges[i].b));
        });
    }
    return count == w.edges.size();
}

// No two segments cross in a point that is no end of theirs. Arcs have no such exact test.
bool segments_do_not_cross(const Work &w) {
    auto separates = [](const Edge &e, const Edge &f) {
        int64_t dx = int64_t(e.b.x) - e.a.x, dy = int64_t(e.b.y) - e.a.y;
        auto side = [&](Point p) {
            __int128 turn = __int128(dx) * (int64_t(p.y) - e.a.y) - __int128(dy) * (int64_t(p.x) - e.a.x);
            return (turn > 0) - (turn < 0);
        };
        return side(f.a) * side(f.b) < 0;
    };
    bool is_crossed = false;
    for (const Edge &e : w.edges) {
        if (e.r != 0) continue;
        w.index.tree.each(e.box(), 0, [&](uint32_t k) {
            each_edge(w, w.index.sorted[k], [&](uint32_t j) {
                const Edge &f = w.edges[j];
                is_crossed |= f.r == 0 && separates(e, f) && separates(f, e);
            });
        });
    }
    return !is_crossed;
}

// The half edge after each one starts at its end and has the same face.
bool faces_are_cycles(const Work &w) {
    for (uint32_t half = 0; half < w.map.sides.size(); half++) {
        if (w.map.merged[half >> 1] == Merged::absorbed) continue;
        auto [next, face] = w.map.sides[half];
        if (end_vertex(w, half) != end_vertex(w, next ^ 1) || face != w.map.sides[next].face) return false;
    }
    return true;
}

// As many outer faces are listed inside other faces as there are components.
bool components_are_placed(const Work &w) {
    int64_t unplaced = 0;
    for (uint32_t loop = 0; loop < w.loops.size(); loop++)
        unplaced += w.map.component[loop] == loop;
    for (uint32_t first : w.faces.child) {
        for (uint32_t face = first; face != none && unplaced >= 0; face = w.faces.sibling[face])
            unplaced--;
    }
    return unplaced == 0;
}

// The outline of the result leaves each vertex as often as it arrives.
bool kept_chains_are_balanced(const Work &w) {
    Array<int32_t> balance;
    balance.assign(w.map.vertices.size(), 0);
    for (uint32_t c = 0; c < w.map.chains.size(); c++) {
        int32_t direction = (w.faces.kept[c] == kept_along) - (w.faces.kept[c] == kept_against);
        balance[w.map.chains[c].u] += direction;
        balance[w.map.chains[c].v] -= direction;
    }
    return std::ranges::all_of(balance, [](int32_t sum) { return sum == 0; });
}

bool rings_are_closed(const Work &w) {
    for (const Ring &ring : w.trace.rings) {
        const mat__qcont_rec_t *edges = &w.trace.records[ring.first];
        for (uint32_t k = 0; k < ring.count; k++) {
            if (to_point(edges[k].e.seg.pe) != to_point(edges[(k + 1) % ring.count].e.seg.ps)) return false;
        }
    }
    return true;
}

}  // namespace quelm
