// Removes crossings from the route, taken as an open path.
//
//     A   D        A   D
//       X     to   |   |      Where the edge AB crosses CD, the stretch from B to C is reversed.
//     C   B        C   B
//
// A cell table gives the entries near AB. Each entry leads to one of its two stops, and both edges at that stop are
// tried. The entry that led to a crossing is the one that leaves the table, though it may stand for the other edge;
// so a few crossings can remain.
#define MAT_MODULE "mat/mat_tsp"
#include "analysis/tsp/tsp.h"
#include "kernel/base/holders.h"
#include "kernel/base/rough_box.h"
#include "mat/int.h"
#include "vez/midlevel.h"

namespace {

constexpr int32_t MAX_PASSES = 1000;
constexpr int32_t NONE = -1;

class uncrosser_t {
public:
    explicit uncrosser_t(mat_tsp_tour_t &changed) : tour(changed) {}

    int32_t mat_tsp_uncross_passes() {
        TRY(points.ready(10, &ip));
        TRY(table.create(tour.size()));
        for (int32_t k = 0; k < tour.size(); ++k)
            TRY(mat_tsp_seg_index_add(k, (k + 1) % tour.size()));

        bool has_gained = true;
        for (int32_t pass = 0; has_gained && pass < MAX_PASSES; ++pass) {
            has_gained = false;
            for (int32_t edge = 0; edge + 1 < tour.size(); ++edge)
                TRY(mat_tsp_uncross_edge(edge, has_gained));
        }
        return 0;
    }

private:
    // The two stops of an edge, the lower one first.
    using entry_t = std::pair<int32_t, int32_t>;

    entry_t entry_of(int32_t from, int32_t to) const { return std::minmax(tour.route[from], tour.route[to]); }
    mat_cells_t cells_between(int32_t from, int32_t to) const {
        return cells_of(rough_box(mat__seg_t{tour.at(from), tour.at(to)}));
    }

    int32_t mat_tsp_seg_index_add(int32_t from, int32_t to) {
        entries.push_back(entry_of(from, to));
        return table.enter(cells_between(from, to), static_cast<int32_t>(entries.size()) - 1);
    }

    // Finds an edge at a position that crosses the given edge. Edges are named by the position of their start.
    int32_t find_crossing(int32_t edge, int32_t position, int32_t &crossing) {
        crossing = NONE;
        if (position == tour.size() - 1) return 0;
        const mat__seg_t ab = {tour.at(edge), tour.at(edge + 1)};
        for (const int32_t other : {position, position - 1}) {
            if (other < 0 || std::abs(other - edge) <= 1) continue;
            const mat__seg_t cd = {tour.at(other), tour.at(other + 1)};
            TRY(mat__int_seg2seg(&ab, &cd, ip, 0));
            if (ip->num == 0) continue;
            crossing = other;
            break;
        }
        return 0;
    }

    // Removes the crossing of this edge that gains most, if that is a whole unit or more.
    int32_t mat_tsp_uncross_edge(int32_t a, bool &has_gained) {
        const int32_t b = a + 1;
        int32_t own_key = NONE, best_key = NONE, best_c = NONE;
        double best_gain = 0;
        TRY(table.find(cells_between(a, b), found));
        for (const int32_t key : found) {
            if (entries[key] == entry_of(a, b)) own_key = key;
            int32_t c = NONE;
            TRY(find_crossing(a, tour.stops[entries[key].first].position, c));
            if (c == NONE) continue;
            const double gain =
                std::trunc(tour.cost(c, c + 1) + tour.cost(a, b) - tour.cost(a, c) - tour.cost(b, c + 1));
            if (gain <= best_gain) continue;
            best_gain = gain;
            best_key = key;
            best_c = c;
        }
        if (own_key == NONE || best_key == NONE) return 0;

        TRY(vez__2d_remove(table.id, own_key));
        TRY(vez__2d_remove(table.id, best_key));
        TRY(mat_tsp_seg_index_add(a, best_c));
        TRY(mat_tsp_seg_index_add(b, best_c + 1));
        mat_tsp_route_reverse(tour, std::min(a, best_c) + 1, std::max(a, best_c) + 1);
        has_gained = true;
        return 0;
    }

    mat_tsp_tour_t &tour;
    mat_cell_table table;
    mat_vector<entry_t> entries;  // The keys of the table are positions in this array.
    mat_ind_list found;
    mat_ip_holder points;
    mat__ip_t *ip = nullptr;
};

}  // namespace

int32_t mat_tsp_uncross(mat_tsp_tour_t &tour) {
    return uncrosser_t(tour).mat_tsp_uncross_passes();
}
