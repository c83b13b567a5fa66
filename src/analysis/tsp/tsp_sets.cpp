// Finds columns and rows of equally spaced holes, and clusters of holes closer than the pitch tolerance.
//
// The free holes are sorted across the direction of the lines and then along it, and cut into bands. Within a band,
// the gaps between consecutive holes decide. Columns are sought first, and rows among the holes that are left.
#define MAT_MODULE "mat/mat_tsp"
#include <span>
#include <tuple>

#include "analysis/tsp/tsp.h"

namespace {

constexpr int64_t BIN = 101600;              // In units: holes are sorted on a grid of 10 mil.
constexpr int64_t LINE_TOLERANCE = BIN / 2;  // In units: how far a hole may be off its line, or a gap off the spacing.
constexpr int32_t MIN_HOLES_FOR_LINE = 4;    // This many must be left in the band where a line starts.
constexpr int32_t SETS_PER_RANGE = MAT_TSP_SET_ROW - MAT_TSP_SET_COLUMN;

using axis_t = int32_t mat__point_t::*;

void mat_tsp_sort_by_set(mat_tsp_holes_t &holes) {
    const auto key = [](const mat__tsp_point_t &hole) {
        return std::tuple(hole.set, mat_tsp_is_line(hole.set) ? hole.index : 0, hole.id);
    };
    std::ranges::sort(holes, {}, key);
}

// Hands out the ids of one range. Beyond its end it gives 0, so that further holes stay free.
struct set_ids_t {
    int32_t first, used = 0;

    int32_t next() { return used < SETS_PER_RANGE ? first + used++ : 0; }
};

// The search for the lines of one direction.
struct detection_t {
    axis_t across, along;
    int32_t pitch;
    set_ids_t lines;
    set_ids_t &clusters;
    std::span<mat__tsp_point_t> holes = {};  // The free ones.

    void run(mat_tsp_holes_t &all) {
        mat_tsp_sort_by_set(all);
        holes = {all.begin(), std::ranges::find_if(all, [](const mat__tsp_point_t &hole) { return hole.set != 0; })};
        std::ranges::sort(holes, {}, [&](const mat__tsp_point_t &hole) {
            return std::tuple((hole.p.*across + BIN / 2) / BIN, (hole.p.*along + BIN / 2) / BIN, hole.id);
        });

        const int32_t count = static_cast<int32_t>(holes.size());
        for (int32_t first = 0, last = 0; first < count; first = ++last) {
            while (last + 1 < count && apart(across, first, last + 1) <= LINE_TOLERANCE)
                ++last;
            mark_band(first, last);
        }
    }

    int64_t apart(axis_t axis, int32_t i, int32_t j) const {
        return std::abs(int64_t{holes[i].p.*axis} - holes[j].p.*axis);
    }

    void mark_band(int32_t i, int32_t last) {
        while (i < last) {
            const int64_t gap = apart(along, i, i + 1);
            if (gap < pitch)
                i = mark_cluster(i, last);
            else if (last - i + 1 >= MIN_HOLES_FOR_LINE && std::abs(2 * gap - apart(along, i, i + 2)) < LINE_TOLERANCE)
                i = mark_line(i, last, gap);
            else
                ++i;
        }
    }

    // Returns the last hole of the line, which the next set may take over as its first.
    int32_t mark_line(int32_t first, int32_t last, int64_t spacing) {
        const int32_t set = lines.next();
        for (int32_t j = first;; ++j) {
            holes[j].set = set;
            holes[j].index = j;
            if (j == last || std::abs(spacing - apart(along, j, j + 1)) >= LINE_TOLERANCE) return j;
        }
    }

    // Returns the first hole that is not in the cluster.
    int32_t mark_cluster(int32_t first, int32_t last) {
        const int32_t set = clusters.next();
        int32_t j = first;
        for (; j <= last && mat_tsp_longer_axis_move(holes[first].p, holes[j].p) < pitch; ++j)
            holes[j].set = set;
        return j;
    }
};

}  // namespace

void mat_tsp_find_sets(mat_tsp_holes_t &holes, int32_t pitch) {
    set_ids_t clusters = {MAT_TSP_SET_CLUSTER};
    detection_t{&mat__point_t::x, &mat__point_t::y, pitch, {MAT_TSP_SET_COLUMN}, clusters}.run(holes);
    detection_t{&mat__point_t::y, &mat__point_t::x, pitch, {MAT_TSP_SET_ROW}, clusters}.run(holes);
    mat_tsp_sort_by_set(holes);
}

mat_tsp_order_t mat_tsp_sets_compress(std::span<const mat__tsp_point_t> holes) {
    mat_tsp_order_t route;
    for (size_t i = 0; i < holes.size(); ++i) {
        if (i == 0 || holes[i].set == 0 || holes[i].set != holes[i - 1].set) route.push_back(static_cast<int32_t>(i));
    }
    return route;
}

mat_tsp_order_t mat_tsp_sets_expand(const mat_tsp_order_t &route, const mat_tsp_holes_t &holes,
                                    bool (*is_selected)(int32_t set)) {
    mat_tsp_order_t expanded;
    for (const int32_t first : route) {
        expanded.push_back(first);
        const int32_t set = holes[first].set;
        if (!is_selected(set)) continue;
        for (int32_t i = first + 1; i < std::ssize(holes) && holes[i].set == set; ++i)
            expanded.push_back(i);
    }
    return expanded;
}
