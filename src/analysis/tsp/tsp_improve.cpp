// Variable-depth k-opt search, after Lin and Kernighan.
//
//     t1 -x- t2      A search removes the edge from t1 to t2, which leaves a path with the free end t2. It joins the
//           /        free end to a candidate t3 and removes the edge from t3 to t4, so that t4 is the free end. It goes
//     t3 -x- t4      on in this way while each step gains, and keeps the best tour that closing to t1 would have given.
//
// The candidates of a stop are its neighbours in the order of the curve, so no neighbour lists are needed. Nodes are
// positions of the route as it was when the search began. The gains are estimates: two of the first steps count a
// length twice, which lets a search go deeper, and now and then accept a longer tour.
//
// A search neither starts at the last node nor joins to the first node of an interval. So an exchange that has to
// remove the edge from the last stop back to the first can be missed in both directions, however much it would gain.
#define MAT_MODULE "mat/mat_tsp"
#include <optional>

#include "analysis/tsp/tsp_chain.h"

namespace {

// The stops that are tried on either side along the curve, for each level. Narrow and wide windows alternate.
constexpr int32_t WINDOWS[MAT_TSP_WIDEST_LEVEL + 1] = {60, 6, 12, 24, 32, 50, 60, 20, 100, 30, 150, 30, 200, 30, 300};
constexpr double FIRST_BUDGET_FACTOR = 10;  // The first added edge may be this many times as long as the removed one.

struct candidate_t {
    int32_t node;
    double gain;  // The budget less the length of the added edge.
};

// The next step of a search, with the gain of the path once its edge is added.
struct step_t {
    int32_t node;
    double total_gain;
};

class search_t {
public:
    search_t(const mat_tsp_tour_t &searched, int32_t level)
        : tour(searched), window(std::min(WINDOWS[level], searched.size() / 2 + 1)) {}

    // Returns the improved tour, or null. It is valid until the next search.
    mat__tsp_chain_t *mat_tsp_kopt(int32_t node) {
        if (node == tour.size() - 1) return nullptr;
        t1 = node;
        best_gain = -MAT_FAR;
        std::optional<step_t> step = mat_tsp_kopt_start();
        while (step && step->total_gain >= 0 && step->total_gain > best_gain)
            step = take(*step);
        return chain.is_whole() && best_gain > 0 ? &best : nullptr;
    }

private:
    // The node to join to the free end t: the one whose removed edge most exceeds the added one, which must be shorter
    // than the budget.
    std::optional<candidate_t> mat_tsp_kopt_next(int32_t t, double budget) const {
        std::optional<candidate_t> chosen;
        double best_value = 0;
        const mat__point_t from = tour.at(t);
        const auto consider = [&](const mat_tsp_stop_t &stop) {
            const int32_t c = stop.position;
            if (mat_tsp_longer_axis_move(from, stop.p) >= budget || std::abs(c - t) <= 1 || c == t1) return;
            const double added = tour.cost(from, stop.p);
            if (added >= budget) return;
            const mat__tsp_interval_t &interval = mat_tsp_interval_of(chain, c);
            if (c == interval.first) return;
            const double value = tour.cost(tour.at(c - interval.step()), stop.p) - added;
            if (chosen && value <= best_value) return;
            chosen = {c, budget - added};
            best_value = value;
        };

        const int32_t last = tour.size() - 1;
        for (int32_t i = 0, ahead = tour.route[t], behind = ahead; i < window; ++i) {
            ahead = ahead == last ? 0 : ahead + 1;
            behind = behind == 0 ? last : behind - 1;
            consider(tour.stops[ahead]);
            consider(tour.stops[behind]);
        }
        return chosen;
    }

    void keep(double closing_gain) {
        best_gain = closing_gain;
        best = chain;
    }

    // Makes a 2-exchange. When that leads nowhere, the alternate first steps take its place.
    std::optional<step_t> mat_tsp_kopt_start() {
        mat_tsp_chain_init(chain, t1, tour.size());
        const int32_t t2 = t1 + 1;
        const double x1 = tour.cost(t1, t2);
        const std::optional<candidate_t> t3 = mat_tsp_kopt_next(t2, FIRST_BUDGET_FACTOR * x1);
        if (!t3) return {};

        const double g1 = x1 - tour.cost(t2, t3->node);
        const int32_t t4 = mat_tsp_chain_flip_before(chain, t3->node);
        const double x2 = tour.cost(t3->node, t4);
        const double closing_gain = g1 + x2 - tour.cost(t4, t1);
        if (closing_gain >= 0) keep(closing_gain);

        std::optional<candidate_t> t5 = mat_tsp_kopt_next(t4, x2);
        if (!t5) t5 = mat_tsp_kopt_next(t4, g1 + x2);
        const double total_gain = t5 ? g1 + t5->gain : -1;
        if (total_gain < closing_gain && closing_gain <= 0) return mat_tsp_kopt_start_alt();
        if (!t5) return {};
        return step_t{t5->node, total_gain};
    }

    // Removes the edge after t3 instead of the one before it. That splits off a cycle, which a later step must rejoin.
    std::optional<step_t> mat_tsp_kopt_start_alt() {
        mat_tsp_chain_init(chain, t1, tour.size());
        const int32_t t2 = t1 + 1;
        const double x1 = tour.cost(t1, t2);
        const std::optional<candidate_t> t3 = mat_tsp_kopt_next(t2, x1);
        if (!t3 || t3->node == mat_tsp_interval_of(chain, t3->node).last) return {};

        const int32_t t4 = mat_tsp_chain_cut_after(chain, t3->node);
        const double x2 = tour.cost(t3->node, t4);
        const double gain = x1 + x2 - tour.cost(t1, t4) - tour.cost(t2, t3->node);
        if (gain <= 0) return {};
        const std::optional<candidate_t> t5 = mat_tsp_kopt_next(t4, x2);
        if (!t5) return {};
        return step_t{t5->node, gain + t5->gain};
    }

    // Makes one exchange and chooses the next.
    std::optional<step_t> take(const step_t &step) {
        const int32_t free_end = mat_tsp_chain_flip_before(chain, step.node);
        const double removed = tour.cost(free_end, step.node);
        const double closing_gain = step.total_gain + removed - tour.cost(t1, free_end);
        if (closing_gain > 0 && closing_gain >= best_gain && chain.is_whole()) keep(closing_gain);

        const std::optional<candidate_t> next = mat_tsp_kopt_next(free_end, removed);
        if (!next) return {};
        return step_t{next->node, step.total_gain + next->gain};
    }

    const mat_tsp_tour_t &tour;
    const int32_t window;
    int32_t t1 = 0;
    mat__tsp_chain_t chain, best;
    double best_gain = 0;
};

bool have_same_ends(const mat_tsp_order_t &a, const mat_tsp_order_t &b) {
    return std::minmax(a.front(), a.back()) == std::minmax(b.front(), b.back());
}

}  // namespace

void mat_tsp_improve_pass(mat_tsp_tour_t &tour, int32_t level, mat_tsp_ends_t ends) {
    search_t search(tour, level);
    mat_tsp_order_t scratch;
    for (const mat_tsp_stop_t &stop : tour.stops) {
        mat__tsp_chain_t *improved = search.mat_tsp_kopt(stop.position);
        if (!improved) continue;
        if (ends == mat_tsp_ends_t::FREE) {
            mat_tsp_chain_apply(*improved, tour, scratch);
            continue;
        }
        mat_tsp_chain_to_route(*improved, tour.route, scratch);
        if (!have_same_ends(scratch, tour.route)) continue;
        tour.route.swap(scratch);
        mat_tsp_route_set_positions(tour);
    }
}
