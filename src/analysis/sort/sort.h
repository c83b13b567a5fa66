// The records and the stages of the search for families. sort.cpp gives the account.
#pragma once

#include "kernel/base/progress.h"
#include "mat/sort.h"

// A shape without its position.
struct mat__sort_norm_t {
    uint32_t type;
    bool has_square_cap, is_clockwise, has_flag;
    int64_t dx, dy;  // From the start to the end of a stroke.
    int64_t r;
    int64_t cx, cy;  // From the start to the centre of an arc.
};

// A placed shape.
struct mat__sort_prim_t {
    mat__point_t at;  // The centre of a pad, or the start of a stroke.
    int32_t norm;
    uint32_t id;
    int32_t key;
    bool is_taken;  // An earlier call has put it into a reference group or a copy.
};

struct mat__sort_table_t {
    mat_vector<mat__sort_norm_t> norms;
    mat_vector<int32_t> norm_order;  // The numbers of the norms, in the order of mat_sort_compare_norms.
    mat_vector<mat__sort_prim_t> prims;
    int64_t largest_key = 0;
};

// ---- sort_norm.cpp ----

// Below, at or above 0. With a tolerance equality is not transitive, so this is no order for std::sort.
int32_t mat_sort_compare_norms(const mat__sort_norm_t &a, const mat__sort_norm_t &b, int32_t tolerance);

// Adds a prim, and its norm unless an equal one is there. Throws when there is no memory.
void mat_sort_add_shape(mat__sort_table_t &context, const mat__sort_shape_t &shape, int32_t tolerance);

mat__shape_t mat_sort_shape_at(const mat__sort_norm_t &norm, int64_t x, int64_t y);

// ---- sort_match.cpp ----

struct mat_sort_rules_t {
    int32_t norm_tolerance, place_tolerance;
    uint32_t mode;
};

// Prims are named by their positions in the sorted array.
struct mat_sort_copy_t {
    uint32_t key;
    int32_t anchor;               // The prim that matches the first one of the reference group.
    mat_vector<int32_t> members;  // Ascending.
};

using mat_sort_copies_t = mat_vector<mat_sort_copy_t>;

// Finds the copies of each reference group, in the order of their first members, and marks the prims of both as taken.
// The prims are sorted by key, x and y. The copies get the keys after `largest_key`, which is raised.
int32_t mat_sort_find_copies(mat_vector<mat__sort_prim_t> &prims, const mat_vector<mat__sort_norm_t> &norms,
                             const mat_sort_rules_t &rules, int64_t &largest_key, mat_vector<mat_sort_copies_t> &found);

constexpr int32_t MAT_SORT_PRIMS_PER_STEP = 1000;  // Progress is shown, and a stop is noticed, after this many prims.

// Progress that is counted in prims.
class mat_sort_progress_t : public mat_progress {
public:
    explicit mat_sort_progress_t(const char *frame_text) : mat_progress(frame_text, MAT_SORT_ERR_STOPPED) {}

    int32_t count(size_t prims) {
        pending += static_cast<int32_t>(prims);
        return pending < MAT_SORT_PRIMS_PER_STEP ? 0 : advance(std::exchange(pending, 0));
    }

private:
    int32_t pending = 0;
};
