// Nesting: closed polygons are classified as islands and holes and become a contour. All come as islands; one that lies
// in an odd number of others becomes a hole.
//
//     load         an entry for each polygon
//     find_depths  sorts the entries from the smallest box to the largest, and counts for each polygon those that hold it;
//                  the smallest of them is its parent
//     part         separates two that touch or cross: the smaller one is shrunk
//     order        each island, its holes, then the islands in these
//     build        the contour
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_nest.h"

#include <numeric>
#include <utility>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_order.h"
#include "contour/cont/cont_prepared.h"
#include "contour/offset_engines.h"
#include "kernel/base/holders.h"
#include "mat/poly.h"

mat__cont_poly_hdl_t mat_cont_poly_hdl(mat__cont_rec_t *poly, uint8_t owned) {
    const mat__limits_t &box = box_of(poly);
    return {area_of(box), 0, -1, poly, box, owned, 0};
}

namespace {

using hdl_t = mat__cont_poly_hdl_t;

constexpr int32_t MAX_STEPS = 9;
constexpr int32_t BOUND = MAT_REGION_NEAR;  // whether polygons touch needs no distance beyond this

class nesting_t : mat_no_copy {
public:
    explicit nesting_t(int32_t max_shrink_) : max_shrink(max_shrink_) {}
    ~nesting_t();

    int32_t load(mat__cont_rec_t **poly_list, int32_t num_polys);
    int32_t merge_crossing() { return mat_cont_merge_poly_hdls(&hdls, &num); }

    // settle(entry, a larger one, how they lie to each other) is asked where the first is not simply inside or beside.
    template <class Settle>
    int32_t find_depths(Settle &&settle);
    int32_t part(int32_t i, int32_t c, mat__dist_t *d);
    int32_t part_simply(int32_t i, int32_t c, mat__dist_t *d);

    int32_t build(mat__cont_rec_t **cont_p) const;
    int32_t hand_over(mat__cont_rec_t ***polys, int32_t *num_p);

    bool wants_pieces = false;
    mat_cont_array pieces;  // split off by shrinking

private:
    hdl_t *hdls = nullptr;
    int32_t num = 0;
    const int32_t max_shrink;
    mat_vector<mat_region> regions;  // the entries' polygons

    int32_t shrink_further(mat_cont_holder &poly, int32_t c, mat__dist_t *d);
    int32_t add_piece(const mat__cont_rec_t *poly);
    void replace(int32_t i, mat__cont_rec_t *poly);
    bool is_hole(int32_t i) const { return hdls[i].depth % 2 != 0; }
    mat_vector<int32_t> islands_around() const;
    bool number(int32_t max_depth, mat_vector<int64_t> &keys) const;
    void walk(const mat_vector<int32_t> &around, mat_vector<int32_t> &sorted) const;
    bool order(mat_vector<int32_t> &sorted) const;
};

nesting_t::~nesting_t() {
    for (int32_t i = 0; i < num; ++i) {
        if (hdls[i].owned) mat__cont_free(hdls[i].poly);
    }
    FREE_ARRAY(hdls);
}

int32_t nesting_t::load(mat__cont_rec_t **poly_list, int32_t num_polys) {
    hdls = NEW_ARRAY(hdl_t, num_polys);
    CHECK_AS(hdls, "((ullong)(_new_buf) > 1000)", MAT_CONT_ERR_MEMORY);
    for (int32_t i = 0; i < num_polys; ++i) {
        mat__cont_rec_t *poly = poly_list[i];
        CHECK(IS_PTR(poly));
        CHECK(IS_CHECKED_POLY(poly) && ((poly)->e.poly.flags.is_island));
        hdls[num++] = mat_cont_poly_hdl(poly, 0);
    }
    return 0;
}

// ---- Depths ----

template <class Settle>
int32_t nesting_t::find_depths(Settle &&settle) {
    mat_vector<int32_t> by_area(static_cast<size_t>(num));
    for (int32_t i = 0; i < num; ++i)
        by_area[i] = i;
    std::sort(by_area.begin(), by_area.end(),
              [&](int32_t a, int32_t b) { return hdls[a].area != hdls[b].area ? hdls[a].area < hdls[b].area : a < b; });
    const mat_vector<hdl_t> loaded(hdls, hdls + num);
    for (int32_t i = 0; i < num; ++i)
        hdls[i] = loaded[by_area[i]];

    mat_cell_table table;
    TRY(table.create(num));
    for (int32_t i = 0; i < num; ++i) {
        TRY(mat_cont_enter_poly(table.id, hdls[i].poly, i));
        regions.emplace_back(hdls[i].poly);
    }
    mat_ind_list near;
    TRY(near.empty(1000, 1000));
    for (int32_t i = 0; i < num; ++i) {
        TRY(vez__2d_remove(table.id, i));  // only larger ones can hold it
        const mat_cells_t cells = cells_of(hdls[i].limits);
        TRY(vez__2d_find(table.id, cells.x1, cells.y1, cells.x2, cells.y2, 1, &near));
        for (int32_t n = 0; n < near.num; ++n) {
            const int32_t c = near.ind[n];
            mat__dist_t d = {};
            d.dist = BOUND;
            TRY(mat_region::relate(regions[i], regions[c], DIST_MODE_BOUNDED, &d));
            if (d.intersect || d.inclusion == MAT_DIST_INC_2_IN_1) TRY(settle(i, c, &d));
            if (d.inclusion != MAT_DIST_INC_1_IN_2) continue;
            ++hdls[i].depth;
            if (hdls[i].parent == -1) hdls[i].parent = c;
        }
    }
    return 0;
}

void nesting_t::replace(int32_t i, mat__cont_rec_t *poly) {
    if (hdls[i].owned) mat__cont_free(hdls[i].poly);
    hdls[i].poly = poly;
    hdls[i].owned = 1;
    regions[i] = mat_region(poly);
}

int32_t measure(mat__cont_rec_t *poly1, mat__cont_rec_t *poly2, mat__dist_t *d) {
    const mat__shape_t shape1 = cont_shape(poly1), shape2 = cont_shape(poly2);
    TRY(mat__dist(&shape1, &shape2, d, DIST_MODE_BOUNDED));
    return 0;
}

int32_t may_cross_itself(const char *number) {
    vez__log_write("WARNING", "@$@#mat_cont@$@#GENERAL@$@#%s@$@#Contour may contain illegal self intersection\n",
                   number);
    return MAT_CONT_ERR_ARGUMENT;
}

int32_t nesting_t::add_piece(const mat__cont_rec_t *poly) {
    mat__cont_rec_t **_new_buf = RESIZE_ARRAY(pieces.items, pieces.num + 1);
    CHECK_ALLOC(IS_PTR(_new_buf));
    pieces.items = _new_buf;
    TRY(mat__cont_dup_fn(poly, &pieces.items[pieces.num], MAT_MODULE, __LINE__));
    ++pieces.num;
    return 0;
}

// What remains of the smaller polygon lies inside the larger one or beside it. Where it fell apart, its first piece takes its
// place and the others are collected.
int32_t nesting_t::part(int32_t i, int32_t c, mat__dist_t *d) {
    mat_cont_holder shrunk;
    TRY(mat_vec_resize_engine(hdls[i].poly, -MAT_PARTING_STEP, 0, &shrunk));
    if (!shrunk) return 0;

    int32_t status = 0;
    bool is_first = true;
    const auto take = [&](const mat__cont_rec_t *poly, bool *go_on) {
        if (!std::exchange(is_first, false)) {
            *go_on = wants_pieces;
            return wants_pieces ? add_piece(poly) : 0;
        }
        mat_cont_holder first;
        TRY(mat__cont_dup_fn(poly, &first, MAT_MODULE, __LINE__));
        TRY(measure(first, hdls[c].poly, d));
        if (d->intersect) TRY(shrink_further(first, c, d));
        if (d->intersect) return may_cross_itself("6441");
        if (d->inclusion == MAT_DIST_INC_2_IN_1) return may_cross_itself("6466");
        *go_on = d->inclusion == MAT_DIST_INC_1_IN_2;
        if (*go_on) replace(i, first.release());
        return 0;
    };
    each_poly(shrunk.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        bool go_on = true;
        if (is_island(poly)) status = take(poly, &go_on);
        return status == 0 && go_on;
    });
    return status;
}

int32_t nesting_t::shrink_further(mat_cont_holder &poly, int32_t c, mat__dist_t *d) {
    for (int32_t k = 1; k <= MAX_STEPS && MAT_PARTING_STEP * k < max_shrink; ++k) {
        mat_cont_holder shrunk;
        TRY(mat_vec_resize_engine(poly, -MAT_PARTING_STEP * k, 0, &shrunk));
        mat__cont_rec_t *only = nullptr;
        int32_t polys = 0;
        if (shrunk)
            each_poly(shrunk.cont, [&](mat__cont_rec_t *one, int32_t) {
                only = one;
                ++polys;
            });
        if (polys != 1) return 0;
        if (!is_island(only)) continue;
        TRY(measure(only, hdls[c].poly, d));
        if (d->intersect) continue;
        mat__cont_rec_t *copy = nullptr;
        TRY(mat__cont_dup_fn(only, &copy, MAT_MODULE, __LINE__));
        poly.reset(copy);
        return 0;
    }
    return 0;
}

// Where crossings are known to be slight: what is left after one step lies inside, unless it lies beside.
int32_t nesting_t::part_simply(int32_t i, int32_t c, mat__dist_t *d) {
    mat_cont_holder shrunk;
    TRY(mat__poly_shrink(hdls[i].poly, -MAT_PARTING_STEP, &shrunk));
    if (!shrunk || !IS_CHECKED_POLY(shrunk.cont)) return 0;
    TRY(measure(shrunk, hdls[c].poly, d));
    if (!d->intersect && d->inclusion == MAT_DIST_INC_NONE) return 0;
    d->inclusion = MAT_DIST_INC_1_IN_2;
    replace(i, shrunk.release());
    return 0;
}

// ---- The contour ----

// For each entry the island that holds it, over a hole or directly; -1 outside of all.
mat_vector<int32_t> nesting_t::islands_around() const {
    mat_vector<int32_t> around(static_cast<size_t>(num), -1);
    for (int32_t i = num; i-- > 0;) {  // parents are larger: they come first
        const int32_t parent = hdls[i].parent;
        if (parent != -1) around[i] = is_hole(parent) ? around[parent] : parent;
    }
    return around;
}

// Numbers the entries in the order in which they are to stand: islands from the largest on, holes right behind theirs,
// then what lies in the holes. Each level reserves numbers for those below it; false when there are not enough numbers.
bool nesting_t::number(int32_t max_depth, mat_vector<int64_t> &keys) const {
    constexpr int64_t LAST = MAT_FAR;
    mat_vector<int64_t> count(static_cast<size_t>(max_depth) + 1), capacity(count), used(count);
    for (int32_t i = 0; i < num; ++i)
        ++count[hdls[i].depth];
    capacity[max_depth] = 1;
    for (int32_t d = max_depth; d-- > 0;) {
        capacity[d] =
            std::min(LAST, d % 2 != 0 ? capacity[d + 1] + 1 : std::max<int64_t>(count[d], 1) * capacity[d + 1]);
    }
    bool is_enough = true;
    keys.assign(static_cast<size_t>(num), LAST);
    for (int32_t i = num; i-- > 0;) {
        const int32_t d = hdls[i].depth;
        const int64_t before = hdls[i].parent == -1 ? 0 : keys[hdls[i].parent];
        if (is_hole(i)) {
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
void nesting_t::walk(const mat_vector<int32_t> &around, mat_vector<int32_t> &sorted) const {
    struct run_t {
        int32_t first_hole = -1, first_island = -1;
        int32_t next = -1;  // with the same island around it
    };
    mat_vector<run_t> runs(static_cast<size_t>(num) + 1);
    const int32_t outside = num;
    for (int32_t i = num; i-- > 0;) {
        run_t &run = runs[around[i] == -1 ? outside : around[i]];
        runs[i].next = std::exchange(is_hole(i) ? run.first_hole : run.first_island, i);
    }
    sorted.clear();
    mat_vector<int32_t> open;
    for (int32_t i = outside;;) {
        for (int32_t hole = runs[i].first_hole; hole != -1; hole = runs[hole].next)
            sorted.push_back(hole);
        for (int32_t inner = runs[i].first_island; inner != -1; inner = runs[inner].next)
            open.push_back(inner);
        if (open.empty()) return;
        i = open.back();
        open.pop_back();
        sorted.push_back(i);
    }
}

// False when the numbers ran out: then the contour is still to be put in order.
bool nesting_t::order(mat_vector<int32_t> &sorted) const {
    sorted.resize(static_cast<size_t>(num));
    std::iota(sorted.begin(), sorted.end(), 0);
    int32_t max_depth = 0;
    for (int32_t i = 0; i < num; ++i)
        max_depth = std::max(max_depth, hdls[i].depth);
    if (max_depth == 0) return true;

    mat_vector<int64_t> keys;
    const bool is_enough = number(max_depth, keys);
    std::stable_sort(sorted.begin(), sorted.end(), [&](int32_t a, int32_t b) { return keys[a] < keys[b]; });
    if (!is_enough) return false;

    // Below several outer islands numbers can meet, and a hole comes behind another island than its own.
    const mat_vector<int32_t> around = islands_around();
    int32_t island = -1;
    const bool is_in_order = std::all_of(sorted.begin(), sorted.end(), [&](int32_t i) {
        if (is_hole(i)) return around[i] == island;
        island = i;
        return true;
    });
    if (!is_in_order) walk(around, sorted);
    return true;
}

int32_t nesting_t::build(mat__cont_rec_t **cont_p) const {
    mat_vector<int32_t> sorted;
    const bool is_ordered = order(sorted);
    int64_t nrec = 2;
    for (int32_t i = 0; i < num; ++i)
        nrec += rec_count(hdls[i].poly);
    mat_cont_holder made;
    TRY(mat__cont_create_fn(sat_i32(nrec), &made, MAT_MODULE, __LINE__));
    for (const int32_t i : sorted) {
        const int32_t at = made->e.hdr.nrec;
        TRY(mat__cont_add_phys_poly(hdls[i].poly, &made));
        made[at].e.poly.next_isl = -1;
        if (is_hole(i)) TRY(mat__poly_change_dir(made + at));
    }
    if (!is_ordered) TRY(mat__cont_make_inh(&made));
    *cont_p = made.release();
    return 0;
}

// All polygons and the pieces, each the receiver's own.
int32_t nesting_t::hand_over(mat__cont_rec_t ***polys, int32_t *num_p) {
    mat_cont_array all;
    all.items = NEW_ARRAY(mat__cont_rec_t *, int64_t{num} + pieces.num);
    CHECK_AS(all.items, "((ullong)(_new_buf) > 1000)", MAT_CONT_ERR_MEMORY);
    for (int32_t i = 0; i < num; ++i) {
        all.items[i] = hdls[i].poly;
        if (!hdls[i].owned) TRY(mat__cont_dup_fn(hdls[i].poly, &all.items[i], MAT_MODULE, __LINE__));
        hdls[i].owned = 0;
        ++all.num;
    }
    std::copy_n(pieces.items, pieces.num, all.items + num);
    all.num += std::exchange(pieces.num, 0);
    *polys = std::exchange(all.items, nullptr);
    *num_p = std::exchange(all.num, 0);
    return 0;
}

}  // namespace

int32_t mat_cont_nest_polys(mat__cont_rec_t **poly_list, int32_t num_polys, int32_t max_shrink,
                            mat__cont_rec_t **cont_p, mat__cont_rec_t ***alt_poly_list_pt, int32_t *alt_num_p) {
    CHECK(IS_PTR(poly_list));
    CHECK(num_polys > 0);
    CHECK(IS_PTR(*poly_list));
    CHECK(IS_PTR(cont_p));
    if (IS_PTR(alt_num_p)) {
        CHECK(IS_PTR(alt_poly_list_pt));
        *alt_num_p = 0;
    }
    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        nesting_t nesting(max_shrink);
        nesting.wants_pieces = IS_PTR(alt_num_p);
        TRY(nesting.load(poly_list, num_polys));
        TRY(nesting.find_depths([&](int32_t i, int32_t c, mat__dist_t *d) {
            if (d->intersect) TRY(nesting.part(i, c, d));
            return d->inclusion == MAT_DIST_INC_2_IN_1 ? may_cross_itself("6501") : 0;
        }));
        return nesting.pieces.num > 0 ? nesting.hand_over(alt_poly_list_pt, alt_num_p) : nesting.build(cont_p);
    });
}

int32_t mat__cont_create_from_npoly(mat__cont_rec_t **poly_list, int32_t num_polys, int32_t max_shrink,
                                    mat__cont_rec_t **cont_p) {
    mat_cont_array polys;
    TRY(mat_cont_nest_polys(poly_list, num_polys, max_shrink, cont_p, &polys.items, &polys.num));
    while (polys.num > 0) {  // pieces may fall apart again
        mat_cont_array next;
        TRY(mat_cont_nest_polys(polys.items, polys.num, max_shrink, cont_p, &next.items, &next.num));
        std::swap(polys.items, next.items);
        std::swap(polys.num, next.num);
    }
    return 0;
}

int32_t mat__cont_create_from_npoly_int(mat__cont_rec_t **poly_list, uint32_t num_polys, uint8_t keep_crossing,
                                        mat__cont_rec_t **cont_p) {
    CHECK(IS_PTR(poly_list));
    CHECK(num_polys > 0);
    CHECK(num_polys <= INT32_MAX);
    CHECK(IS_PTR(*poly_list));
    CHECK(IS_PTR(cont_p));

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        nesting_t nesting(0);
        TRY(nesting.load(poly_list, static_cast<int32_t>(num_polys)));
        if (!keep_crossing) TRY(nesting.merge_crossing());
        TRY(nesting.find_depths(
            [&](int32_t i, int32_t c, mat__dist_t *d) { return d->intersect ? nesting.part_simply(i, c, d) : 0; }));
        return nesting.build(cont_p);
    });
}

int32_t mat__cont_make_inh_by_nesting(mat__cont_rec_t **cont_p) {
    CHECK_AS(IS_PTR(cont_p), "((ullong)(cont) > 1000)", MAT_COP_ERR_ARGUMENT);
    mat__cont_rec_t *cont = *cont_p;
    CHECK(IS_PTR(cont), MAT_COP_ERR_ARGUMENT);
    CHECK(IS_CONT_OR_POLY(cont));

    int32_t n = 0;
    TRY(mat__cont_count_poly(cont, &n));
    if (n == 0) return 0;
    mat_cont_array copies;
    copies.items = NEW_ARRAY(mat__cont_rec_t *, n);
    CHECK_AS(copies.items, "(poly_list) != ((void *)0)", MAT_COP_ERR_MEMORY);
    int32_t status = 0;
    const auto copy = [&](const mat__cont_rec_t *poly) {
        mat__cont_rec_t *&made = copies.items[copies.num];
        TRY(mat__cont_dup_fn(poly, &made, MAT_MODULE, __LINE__));
        ++copies.num;
        if (!is_island(poly)) TRY(mat__poly_change_dir(made));
        return 0;
    };
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) { return (status = copy(poly)) == 0; });
    TRY(status);
    mat__cont_rec_t *nested = nullptr;
    TRY(mat__cont_create_from_npoly(copies.items, copies.num, -1, &nested));
    *cont_p = nested;
    TRY(mat__cont_free(cont));
    return 0;
}
