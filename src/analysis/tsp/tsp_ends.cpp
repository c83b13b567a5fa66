// Turns the closed tour into a path with given ends.
//
//     entry ... a  exit ... z     becomes     entry ... a  z ... exit
//
// The stops of groups are dropped, which cuts the tour into more runs than these two. The runs are then strung
// together greedily, each entered at its nearer end, but never at the exit.
#define MAT_MODULE "mat/mat_tsp"
#include "analysis/tsp/tsp_chain.h"

namespace {

constexpr int32_t SAME_PLACE = 10;  // In units: a duplicate of the entry or the exit counts as that hole.
constexpr int32_t NONE = -1;

using runs_t = mat_vector<mat__tsp_interval_t>;

bool lies_at(const mat__point_t &p, const mat__point_t &place) {
    return std::abs(int64_t{p.x} - place.x) <= SAME_PLACE && std::abs(int64_t{p.y} - place.y) < SAME_PLACE;
}

// The nearest stop that is not dropped, or NONE.
int32_t nearest_stop(const mat_tsp_tour_t &tour, const mat__point_t &target) {
    int32_t nearest = NONE;
    double least = HUGE_VAL;
    for (int32_t i = 0; i < tour.size(); ++i) {
        const double dist = wide_rounded_dist(tour.stops[i].p, target);
        if (mat_tsp_is_group(tour.stops[i].set) || dist >= least) continue;
        least = dist;
        nearest = i;
    }
    return nearest;
}

bool is_dropped(const mat_tsp_tour_t &tour, int32_t position) {
    return mat_tsp_is_group(tour.stops[tour.route[position]].set);
}

// The stretches of the route between dropped stops. The exit starts a run of its own.
runs_t kept_runs(const mat_tsp_tour_t &tour, int32_t exit) {
    runs_t runs;
    for (int32_t k = 0; k < tour.size(); ++k) {
        if (is_dropped(tour, k)) continue;
        if (runs.empty() || k == exit || runs.back().last != k - 1)
            runs.push_back({k, k, true, 0});
        else
            runs.back().last = k;
    }
    return runs;
}

// When all ends that are left lie at the entry or the exit, the runs keep their order.
void order_greedily(runs_t &runs, const mat_tsp_tour_t &tour, int32_t exit) {
    for (size_t slot = 1; slot < runs.size(); ++slot) {
        const mat__point_t &from = tour.at(runs[slot - 1].last);
        size_t nearest = slot;
        int32_t nearest_end = runs[slot].first == exit ? runs[slot].last : runs[slot].first;
        double least = HUGE_VAL;
        for (size_t i = slot; i < runs.size(); ++i) {
            for (const int32_t end : {runs[i].last, runs[i].first}) {
                const mat__point_t &p = tour.at(end);
                if (lies_at(p, tour.at(0)) || lies_at(p, tour.at(exit)) || wide_rounded_dist(from, p) >= least)
                    continue;
                least = wide_rounded_dist(from, p);
                nearest = i;
                nearest_end = end;
            }
        }
        std::swap(runs[slot], runs[nearest]);
        if (runs[slot].first != nearest_end) runs[slot].turn();
    }
}

// Makes the tour follow the runs, and removes the stops that are in none.
void follow(const runs_t &runs, mat_tsp_tour_t &tour) {
    int32_t count = 0;
    for (const mat__tsp_interval_t &run : runs) {
        for (int32_t k = 0; k < run.length(); ++k)
            tour.stops[tour.route[run.first + k * run.step()]].position = count++;
    }
    std::erase_if(tour.stops, [](const mat_tsp_stop_t &stop) { return mat_tsp_is_group(stop.set); });
    tour.route.resize(tour.stops.size());
    for (int32_t i = 0; i < count; ++i)
        tour.route[tour.stops[i].position] = i;
}

}  // namespace

int32_t mat_tsp_fix_ends(mat_tsp_tour_t &tour, const mat__point_t &start, const mat__point_t &end) {
    const int32_t entry_id = nearest_stop(tour, start), exit_id = nearest_stop(tour, end);
    CHECK_AS(entry_id != NONE, "entry_id >= 0 && entry_id < num");

    mat_tsp_route_rotate(tour, tour.stops[entry_id].position);
    int32_t exit = exit_id == entry_id ? tour.size() - 1 : tour.stops[exit_id].position;
    while (is_dropped(tour, exit))
        --exit;
    runs_t runs = kept_runs(tour, exit);
    order_greedily(runs, tour, exit);
    follow(runs, tour);
    return 0;
}
