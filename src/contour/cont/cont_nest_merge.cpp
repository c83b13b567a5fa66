// Merging polygons that cross: each group of them becomes the outline of its union.
//
//     +---+            a crosses b and b crosses c, so all three are one group. The union may enclose a gap: its polygon
//     | a |---+---+    is an entry of its own and becomes a hole when the entries are nested.
//     +---| b | c |
//         +---+---+
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_nest.h"
#include "contour/cont/cont_order.h"
#include "contour/cont/cont_prepared.h"
#include "contour/poly/poly_internal.h"
#include "kernel/base/holders.h"
#include "mat/cop.h"

namespace {

using hdl_t = mat__cont_poly_hdl_t;

class merger_t : mat_no_copy {
public:
    merger_t(hdl_t *hdls_, int32_t num_) : hdls(hdls_), num(num_) {}
    ~merger_t() {
        for (const hdl_t &hdl : made)
            mat__cont_free(hdl.poly);
    }

    int32_t merge();
    int32_t write(hdl_t **hdls_p, int32_t *num_p);

private:
    hdl_t *hdls;
    int32_t num;
    mat_vector<hdl_t> made;  // what unions have besides their outlines: the gaps in them
    mat_vector<mat_region> regions;
    mat_vector<int32_t> group, inner;
    mat_vector<uint8_t> is_taken;  // into the group
    mat_cell_table table;          // of entries behind the current one that were not merged yet
    mat_ind_list near;

    int32_t find_group(int32_t first);
    int32_t leave_out_inner(size_t from);
    int32_t find_near(int32_t i);
    int32_t lies_in(int32_t i, int32_t other, bool *inside);
    int32_t unite();
};

int32_t merger_t::merge() {
    TRY(near.empty(100, 100));
    TRY(table.create(num));
    is_taken.assign(static_cast<size_t>(num), 0);
    for (int32_t i = 0; i < num; ++i) {
        TRY(mat_cont_enter_poly(table.id, hdls[i].poly, i));
        regions.emplace_back(hdls[i].poly);
    }
    for (int32_t i = 0; i < num; ++i) {
        if (hdls[i].dead) continue;
        TRY(find_group(i));
        if (group.size() > 1) TRY(unite());
        for (const int32_t j : group)
            is_taken[j] = 0;
    }
    return 0;
}

// An entry and all that it crosses, and that these cross.
int32_t merger_t::find_group(int32_t first) {
    group.assign(1, first);
    is_taken[first] = 1;
    TRY(vez__2d_remove(table.id, first));
    size_t direct = 0;
    for (size_t at = 0; at < group.size(); ++at) {
        const int32_t i = group[at];
        TRY(find_near(i));
        for (int32_t n = 0; n < near.num; ++n) {
            const int32_t j = near.ind[n];
            if (is_taken[j]) continue;
            mat__dist_t d = {};
            TRY(mat_region::relate(regions[i], regions[j], DIST_MODE_INT_ONLY, &d));
            if (!d.intersect || d.inclusion != MAT_DIST_INC_NONE) continue;
            is_taken[j] = 1;
            group.push_back(j);
        }
        if (at == 0) direct = group.size();
    }
    return leave_out_inner(direct);
}

//     +--a------+          b crosses a, and also c, which lies within a. Once a and b are one, nothing crosses c any more:
//     |  +-c-+  |          it stays a polygon of its own and becomes a hole.
//     |  | +-|--|--b-+
//     |  +-|-+  |    |
//     +----|----+    |
//          +---------+
int32_t merger_t::leave_out_inner(size_t from) {
    size_t left = from;
    for (size_t at = from; at < group.size(); ++at) {
        const int32_t i = group[at];
        bool is_inner = false;
        TRY(find_near(i));
        for (int32_t n = 0; n < near.num && !is_inner; ++n)
            TRY(lies_in(i, near.ind[n], &is_inner));
        if (!is_inner) TRY(lies_in(i, group[0], &is_inner));
        if (is_inner) {
            inner.push_back(i);
        } else {
            group[left++] = i;
        }
    }
    group.resize(left);
    for (const int32_t i : inner)
        is_taken[i] = 0;
    inner.clear();
    return 0;
}

int32_t merger_t::find_near(int32_t i) {
    const mat_cells_t cells = cells_of(hdls[i].limits);
    TRY(vez__2d_find(table.id, cells.x1, cells.y1, cells.x2, cells.y2, 1, &near));
    return 0;
}

int32_t merger_t::lies_in(int32_t i, int32_t other, bool *inside) {
    if (!is_taken[other] || i == other || !box_holds(hdls[other].limits, hdls[i].limits)) return 0;
    mat__dist_t d = {};
    TRY(mat_region::relate(regions[i], regions[other], DIST_MODE_INT_ONLY, &d));
    *inside = d.inclusion == MAT_DIST_INC_1_IN_2;
    return 0;
}

int32_t merger_t::unite() {
    const int32_t count = static_cast<int32_t>(group.size());
    mat_array<mat__cop_shape_t> cont_op(NEW_ARRAY(mat__cop_shape_t, count));
    CHECK_AS(cont_op, "((ullong)(cont_op) > 1000)", MAT_CONT_ERR_MEMORY);
    for (int32_t k = 0; k < count; ++k) {  // the first entry comes last
        cont_op[k] = {cont_shape(hdls[group[(k + 1) % count]].poly), MAT_COP_OP_UNION};
    }
    mat_cont_holder united;
    TRY(mat__cop_do(cont_op.get(), count, &united, nullptr));
    if (!united || !IS_CONT(united.cont) || united->e.hdr.nrec <= 2) return 0;
    const mat__cont_rec_t *outline = united + 2;
    if (!IS_CHECKED_POLY(outline) || !outline->e.poly.flags.is_island || outline->e.poly.nedge < 2) return 0;

    const size_t first = made.size();
    int32_t status = 0;
    const auto take = [&](mat__cont_rec_t *poly) {
        made.emplace_back();
        TRY(mat_poly_from_edges(poly + 2, poly->e.poly.nedge, &made.back().poly));
        if (!made.back().poly->e.poly.flags.is_island) TRY(mat__poly_change_dir(made.back().poly));
        made.back() = mat_cont_poly_hdl(made.back().poly, 1);
        return 0;
    };
    each_poly(united.cont, [&](mat__cont_rec_t *poly, int32_t) { return (status = take(poly)) == 0; });
    TRY(status);
    for (const int32_t i : group) {
        if (i != group[0]) TRY(vez__2d_remove(table.id, i));
        if (hdls[i].owned) mat__cont_free(hdls[i].poly);
        hdls[i].owned = 0;
        hdls[i].dead = 1;
    }
    hdls[group[0]] = made[first];  // the outline; the others stand behind all entries
    made.erase(made.begin() + static_cast<ptrdiff_t>(first));
    return 0;
}

// The entries that are left, and the new ones behind them, in an array of their own.
int32_t merger_t::write(hdl_t **hdls_p, int32_t *num_p) {
    const auto is_dead = [](const hdl_t &hdl) { return hdl.dead != 0; };
    if (std::none_of(hdls, hdls + num, is_dead)) return 0;

    hdl_t *new_hdl_arr = NEW_ARRAY(hdl_t, int64_t{num} + static_cast<int64_t>(made.size()));
    CHECK_ALLOC(IS_PTR(new_hdl_arr));
    hdl_t *end = std::remove_copy_if(hdls, hdls + num, new_hdl_arr, is_dead);
    end = std::copy(made.begin(), made.end(), end);
    made.clear();
    FREE_ARRAY(hdls);
    *hdls_p = new_hdl_arr;
    *num_p = static_cast<int32_t>(end - new_hdl_arr);
    return 0;
}

}  // namespace

int32_t mat_cont_merge_poly_hdls(mat__cont_poly_hdl_t **poly_hdl_arr_p, int32_t *num_hdls_p) {
    CHECK(IS_PTR(poly_hdl_arr_p) && IS_PTR(*poly_hdl_arr_p));
    CHECK(IS_PTR(num_hdls_p));

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        merger_t merger(*poly_hdl_arr_p, *num_hdls_p);
        TRY(merger.merge());
        return merger.write(poly_hdl_arr_p, num_hdls_p);
    });
}
