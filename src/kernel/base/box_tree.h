// The edges or polygons of a contour in a tree of bounding boxes: the spatial index of a set that does not change.
#pragma once

#include "kernel/base/arc.h"
#include "kernel/base/hole_index.h"
#include "kernel/base/records.h"
#include "kernel/base/rough_box.h"

// ---- Boxes of edges ----

inline mat__limits_t rough_box(const mat__cont_rec_t &edge) {
    return is_seg(edge) ? rough_box(edge.e.seg) : rough_box(edge.e.curve);
}

inline mat__limits_t close_box(const mat__cont_rec_t &edge) {
    return is_seg(edge) ? rough_box(edge.e.seg) : close_box(edge.e.curve);
}

// A box that holds the rough boxes of a polygon's edges. Only a flat arc, whose circle is huge, can exceed it, and the
// arc itself never does.
inline mat__limits_t rough_box_of_poly(const mat__cont_rec_t *poly) {
    const mat__limits_t &box = box_of(poly);
    const int64_t size = std::max(int64_t{box.x_max} - box.x_min, int64_t{box.y_max} - box.y_min);
    return grown_box(box, 2 * std::max<int64_t>(size, 0) + ARC_SLACK);
}

// ---- Many edges ----

// Edges or whole polygons in a tree of boxes, eight to a node. Consecutive edges stay together; short runs of them are
// sorted in Morton order, so that polygons in any order make a good tree.
class mat_box_tree {
public:
    struct item_t {
        const mat__cont_rec_t *rec;
        mat__limits_t close, rough;
    };

    // Takes the edges for which wanted(item) holds. Throws when there is no memory.
    template <class Wanted>
    void build_of_edges(const mat_polys_t &polys, Wanted &&wanted) {
        mat_vector<item_t> found;
        mat_vector<run_t> runs;
        polys.each([&](const mat__cont_rec_t *poly) {
            size_t first = found.size();
            for (const mat__cont_rec_t &edge : edges_of(poly)) {
                const item_t item = item_of(edge);
                if (wanted(item)) found.push_back(item);
                if (found.size() - first == FAN) {
                    runs.push_back({0, first, found.size()});
                    first = found.size();
                }
            }
            if (found.size() > first) runs.push_back({0, first, found.size()});
            return 0;
        });
        pack(found, runs);
    }

    void build_of_polys(const mat_polys_t &polys) {
        mat_vector<item_t> found;
        mat_vector<run_t> runs;
        polys.each([&](const mat__cont_rec_t *poly) {
            found.push_back({poly, box_of(poly), box_of(poly)});
            runs.push_back({0, found.size() - 1, found.size()});
            return 0;
        });
        pack(found, runs);
    }

    static item_t item_of(const mat__cont_rec_t &edge) { return {&edge, close_box(edge), rough_box(edge)}; }

    bool empty() const { return items.empty(); }

    // Calls visit(item) for each item whose boxes pass meets(close, rough), and asks the same of the boxes around many.
    // What `meets` refers to may change on the way.
    template <class Meets, class Visit>
    void search(Meets &&meets, Visit &&visit) const {
        if (!items.empty()) search(levels.size(), 0, meets, visit);
    }

private:
    static constexpr size_t FAN = 8;
    struct run_t {
        uint64_t place;
        size_t first, last;
    };
    struct node_t {
        mat__limits_t close, rough;
    };

    void pack(const mat_vector<item_t> &found, mat_vector<run_t> &runs);

    // Level 0 are the items, the top level has one node.
    template <class Meets, class Visit>
    void search(size_t level, size_t at, Meets &meets, Visit &visit) const {
        if (level == 0) {
            if (meets(items[at].close, items[at].rough)) visit(items[at]);
            return;
        }
        const node_t &node = levels[level - 1][at];
        if (!meets(node.close, node.rough)) return;
        const size_t below = level == 1 ? items.size() : levels[level - 2].size();
        for (size_t i = at * FAN; i < std::min((at + 1) * FAN, below); ++i)
            search(level - 1, i, meets, visit);
    }

    mat_vector<item_t> items;
    mat_vector<mat_vector<node_t>> levels;
};

// The edges of a contour, indexed on demand: few of them in an array, many in a tree.
class mat_edge_set {
public:
    mat_polys_t polys;
    mat__limits_t limits;
    int32_t nrec;
    bool is_kept = false;  // it is going to be measured with many others

    explicit mat_edge_set(const mat_polys_t &of)
        : polys(of), limits(of.cont[1].e.lim.limits), nrec(rec_count(of.cont)) {}

    // At first only the wanted edges are taken. Once that was done a few times, all are.
    template <class Wanted>
    void prepare(Wanted &&wanted) {
        if (has_all) return;
        has_all = is_kept && ++times > 3;
        n_few = 0;
        polys.each([&](const mat__cont_rec_t *poly) {
            for (const mat__cont_rec_t &edge : edges_of(poly)) {
                const mat_box_tree::item_t item = mat_box_tree::item_of(edge);
                if (!has_all && !wanted(item)) continue;
                if (n_few < FEW) few[n_few] = item;
                if (++n_few > FEW) return 1;  // Any value but 0 ends the walk.
            }
            return 0;
        });
        if (n_few > FEW)
            tree.build_of_edges(polys, [&](const mat_box_tree::item_t &item) { return has_all || wanted(item); });
    }

    template <class Meets, class Visit>
    void search(Meets &&meets, Visit &&visit) const {
        if (n_few > FEW) return tree.search(meets, visit);
        for (int32_t i = 0; i < n_few; ++i) {
            if (meets(few[i].close, few[i].rough)) visit(few[i]);
        }
    }

private:
    static constexpr int32_t FEW = 16;
    mat_box_tree::item_t few[FEW];
    int32_t n_few = 0;  // above FEW: they are in the tree
    int32_t times = 0;
    bool has_all = false;
    mat_box_tree tree;
};
