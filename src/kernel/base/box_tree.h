// What lies near something: the polygons and edges of a contour by their boxes, the holes of an indexed one by cells.
#pragma once

#include "kernel/base/memory.h"
#include "kernel/base/rough_box.h"
#include "vez/midlevel.h"

// ---- Polygons ----

// The record indices of the holes of the first island whose cells meet those of a box, ascending. One for each use,
// kept from call to call.
struct mat_near_holes {
    vez__sort_ind_list_t list = {};
    mat_near_holes() = default;
    mat_near_holes(const mat_near_holes &) = delete;
    mat_near_holes &operator=(const mat_near_holes &) = delete;
    ~mat_near_holes() {
        if (list.magic == VEZ_SORT_IND_LIST_MAGIC) vez__sort_ind_list_destruct(&list);
    }
    int32_t find(const mat__cont_rec_t *cont, const mat__limits_t &box) {
        if (list.magic != VEZ_SORT_IND_LIST_MAGIC) {
            if (const int32_t status = vez__sort_ind_list_construct(&list, 10, 100)) return status;
        }
        const mat_cells_t cells = cells_of(box);
        return vez__2d_find(cont->e.hdr.h_ind_id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &list);
    }
    const int32_t *begin() const { return list.ind; }
    const int32_t *end() const { return list.ind + list.num; }
};

inline bool has_hole_index(const mat__cont_rec_t *cont) {
    return IS_IND_INH(cont) && has_poly_at(cont, 2);
}

// Where the polygons begin that the hole index doesn't cover: further islands, and what was added behind them.
inline int32_t behind_first_island(const mat__cont_rec_t *cont) {
    const int32_t next = cont[2].e.poly.next_isl;
    return next > 2 && next < cont->e.hdr.nrec ? next : cont->e.hdr.nrec;
}

// The polygons of a contour, or the one alone. With its near holes given, an indexed contour leaves out the others.
struct mat_polys_t {
    const mat__cont_rec_t *cont;
    const mat_near_holes *near_holes = nullptr;

    // Calls visit(poly), which returns a status, in record order; the first failure ends the walk.
    template <class Visit>
    int32_t each(Visit &&visit) const {
        int32_t status = 0;
        auto go_on = [&](const mat__cont_rec_t *poly, int32_t) { return (status = visit(poly)) == 0; };
        if (!near_holes) {
            each_poly(cont, go_on);
            return status;
        }
        const int32_t behind = behind_first_island(cont);
        if (!go_on(cont + 2, 2)) return status;
        for (const int32_t hole : *near_holes) {
            if (hole <= 2 || hole >= behind || !has_poly_at(cont, hole)) continue;
            if (!go_on(cont + hole, hole)) return status;
        }
        each_poly_between(cont, behind, cont->e.hdr.nrec, go_on);
        return status;
    }
};

// ---- Boxes of edges ----

inline mat__limits_t rough_box(const mat__cont_rec_t &edge) {
    return edge.flags.type == MAT_CONT_TYPE_SEG ? rough_box(edge.e.seg) : rough_box(edge.e.curve);
}

constexpr int32_t ARC_SLACK = 4;       // units by which an arc may leave its box, its ends lying off its circle
constexpr int32_t MAT_DIST_SLACK = 2;  // units by which a distance may come out too short, its radius cut to an integer

// A box that is no wider than the arc where the arc is flat; the rough one holds the whole circle.
//
//       .-''|''-.       The arc stands out from its chord by no more than h²/r, as long as it is up to half a turn.
//     ps---h|----pe     r is at least the way along the axes from the centre to an end, over the root of 2.
inline mat__limits_t close_box(const mat__curve_t &c) {
    const mat__limits_t ends = {std::min(c.ps.x, c.pe.x), std::min(c.ps.y, c.pe.y), std::max(c.ps.x, c.pe.x),
                                std::max(c.ps.y, c.pe.y)};
    mat__limits_t circle = rough_box(c);
    widen(circle, ends);

    const double dx = static_cast<double>(c.pe.x) - c.ps.x, dy = static_cast<double>(c.pe.y) - c.ps.y;
    const double sx = static_cast<double>(c.ps.x) - c.pc.x, sy = static_cast<double>(c.ps.y) - c.pc.y;
    const double ex = static_cast<double>(c.pe.x) - c.pc.x, ey = static_cast<double>(c.pe.y) - c.pc.y;
    const double way = std::min(std::fabs(sx) + std::fabs(sy), std::fabs(ex) + std::fabs(ey));
    const double side = dy * sx - dx * sy;  // above 0 with the centre on the left of the chord
    const bool up_to_half_turn = c.flags.cw ? side < 0 : side > 0;
    const bool one_radius = std::fabs(sx * sx + sy * sy - ex * ex - ey * ey) <= 2 * ARC_SLACK * way;
    if (!up_to_half_turn || !one_radius) return circle;

    const mat__limits_t arc = grown_box(ends, int64_t{trunc_i32(0.36 * (dx * dx + dy * dy) / way)} + ARC_SLACK);
    return {std::max(arc.x_min, circle.x_min), std::max(arc.y_min, circle.y_min), std::min(arc.x_max, circle.x_max),
            std::min(arc.y_max, circle.y_max)};
}

inline mat__limits_t close_box(const mat__cont_rec_t &edge) {
    return edge.flags.type == MAT_CONT_TYPE_SEG ? rough_box(edge.e.seg) : close_box(edge.e.curve);
}

// Holds the rough boxes of a polygon's edges too, but for flat arcs, whose circles have no end. Such an edge may be left
// out where its own place is too far away.
inline mat__limits_t rough_box_of_poly(const mat__cont_rec_t *poly) {
    const mat__limits_t &box = poly[1].e.lim.limits;
    const int64_t size = std::max(int64_t{box.x_max} - box.x_min, int64_t{box.y_max} - box.y_min);
    return grown_box(box, 2 * std::max<int64_t>(size, 0) + ARC_SLACK);
}

// ---- Many edges ----

// Edges or whole polygons in a tree of boxes, eight to a node. What follows each other along a boundary lies together;
// short runs of edges are ordered by place, so that polygons in any order make a good tree.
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
            found.push_back({poly, poly[1].e.lim.limits, poly[1].e.lim.limits});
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

// The edges of a contour, ready for a search once it is asked for. Few are kept in a row, many in a tree.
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
                if (++n_few > FEW) return -1;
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
