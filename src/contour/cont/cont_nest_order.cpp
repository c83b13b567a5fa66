// The contour of nested polygons: each island, its holes, then the islands in these.
//
// Hosts rely on the order in which the islands and holes come, so it is fixed. The entries are numbered level by level,
// each level reserves numbers for those below it, and the numbers give the order. It is not that of a walk through the
// tree of islands: an inner island can come behind the next outer one. Only where the numbers fail are there other
// ways:
//
//     numbers meet    A hole would come behind another island than its own, so the tree is walked.
//     they run out    mat__cont_make_inh orders the contour, and also chains its islands.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_nest.h"

#include <numeric>

#include "mat/poly.h"

namespace {

using hdls_t = std::span<const mat__cont_poly_hdl_t>;

constexpr int32_t NONE = -1;

bool is_hole(const mat__cont_poly_hdl_t &hdl) {
    return hdl.depth % 2 != 0;
}

// For each entry the island that holds it, over a hole or directly.
mat_vector<int32_t> islands_around(hdls_t hdls) {
    mat_vector<int32_t> around(hdls.size(), NONE);
    for (size_t i = hdls.size(); i-- > 0;) {  // Parents are larger, so they come first.
        const int32_t parent = hdls[i].parent;
        if (parent != NONE) around[i] = is_hole(hdls[parent]) ? around[parent] : parent;
    }
    return around;
}

// Numbers the entries in the order in which they are to stand: islands from the largest on, holes right behind theirs,
// then what lies in the holes. False when there are not enough numbers.
bool number(hdls_t hdls, int32_t max_depth, mat_vector<int64_t> &keys) {
    constexpr int64_t LAST = MAT_FAR;
    mat_vector<int64_t> count(static_cast<size_t>(max_depth) + 1), capacity(count), used(count);
    for (const mat__cont_poly_hdl_t &hdl : hdls)
        ++count[hdl.depth];
    capacity[max_depth] = 1;
    for (int32_t d = max_depth; d-- > 0;) {
        capacity[d] =
            std::min(LAST, d % 2 != 0 ? capacity[d + 1] + 1 : std::max<int64_t>(count[d], 1) * capacity[d + 1]);
    }
    bool is_enough = true;
    keys.assign(hdls.size(), LAST);
    for (size_t i = hdls.size(); i-- > 0;) {
        const int32_t d = hdls[i].depth;
        const int64_t before = hdls[i].parent == NONE ? 0 : keys[hdls[i].parent];
        if (is_hole(hdls[i])) {
            keys[i] = before + 1;
        } else if ((LAST - 1 - before) / capacity[d] > used[d]) {
            keys[i] = used[d]++ * capacity[d] + 1 + before;
        } else {
            is_enough = false;
        }
    }
    return is_enough;
}

// An island, its holes from the smallest on, then the islands in these holes from the largest on, each in the same way.
mat_vector<int32_t> walk(hdls_t hdls, const mat_vector<int32_t> &around) {
    struct run_t {
        int32_t first_hole = NONE, first_island = NONE;
        int32_t next = NONE;  // with the same island around it
    };
    mat_vector<run_t> runs(hdls.size() + 1);
    const int32_t outside = static_cast<int32_t>(hdls.size());
    for (int32_t i = outside; i-- > 0;) {
        run_t &run = runs[around[i] == NONE ? outside : around[i]];
        runs[i].next = std::exchange(is_hole(hdls[i]) ? run.first_hole : run.first_island, i);
    }
    mat_vector<int32_t> sorted, open;
    for (int32_t i = outside;;) {
        for (int32_t hole = runs[i].first_hole; hole != NONE; hole = runs[hole].next)
            sorted.push_back(hole);
        for (int32_t inner = runs[i].first_island; inner != NONE; inner = runs[inner].next)
            open.push_back(inner);
        if (open.empty()) return sorted;
        i = open.back();
        open.pop_back();
        sorted.push_back(i);
    }
}

// False when the numbers ran out: then the contour is still to be put in order.
bool order(hdls_t hdls, mat_vector<int32_t> &sorted) {
    sorted.resize(hdls.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    const int32_t max_depth = std::ranges::max(hdls, {}, &mat__cont_poly_hdl_t::depth).depth;
    if (max_depth == 0) return true;

    mat_vector<int64_t> keys;
    const bool is_enough = number(hdls, max_depth, keys);
    std::ranges::stable_sort(sorted, {}, [&](int32_t i) { return keys[i]; });
    if (!is_enough) return false;

    // Below several outer islands numbers can meet, and a hole comes behind another island than its own.
    const mat_vector<int32_t> around = islands_around(hdls);
    int32_t island = NONE;
    const bool is_in_order = std::ranges::all_of(sorted, [&](int32_t i) {
        if (is_hole(hdls[i])) return around[i] == island;
        island = i;
        return true;
    });
    if (!is_in_order) sorted = walk(hdls, around);
    return true;
}

}  // namespace

int32_t mat_cont_build_nested(std::span<const mat__cont_poly_hdl_t> hdls, mat_cont_holder &made) {
    mat_vector<int32_t> sorted;
    const bool is_ordered = order(hdls, sorted);
    int64_t nrec = 2;
    for (const mat__cont_poly_hdl_t &hdl : hdls)
        nrec += rec_count(hdl.poly);
    TRY(mat__cont_create_fn(sat_i32(nrec), &made, MAT_MODULE, __LINE__));
    for (const int32_t i : sorted) {
        const int32_t at = made->e.hdr.nrec;
        TRY(mat__cont_add_phys_poly(hdls[i].poly, &made));
        made[at].e.poly.next_isl = -1;
        if (is_hole(hdls[i])) TRY(mat__poly_change_dir(made + at));
    }
    return is_ordered ? 0 : mat__cont_make_inh(&made);
}
