// Polygons that were edited one by one become a contour again. All come as islands.
//
//     classify         which of the others lie in a polygon, and in which of them it lies
//     combine_inside   one that lies in no other: what lies in it is cut out, what lies in that is joined again, and so on
//     unite            what is left lies side by side or crosses
#define MAT_MODULE "mat/mat_cont"
#include <utility>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_order.h"
#include "contour/cont/cont_prepared.h"
#include "kernel/base/holders.h"
#include "mat/cop.h"
#include "mat/poly.h"

namespace {

class ordering_t {
public:
    int32_t load(mat__cont_rec_t **polys, int32_t n);
    int32_t combine_all_insides();
    int32_t unite(mat__cont_rec_t **cont_p);

private:
    struct entry_t {
        mat_region region;          // a polygon, later a contour; null when it became part of another entry
        mat_cont_holder made = {};  // owns the region unless it is one of the polygons that were given
        mat__cont_rec_t *cont() const { return region.cont; }
    };
    struct relations_t {
        mat_vector<int32_t> contains, is_contained;
    };
    struct operand_t {
        int32_t id, level;
    };
    mat_vector<entry_t> entries;
    mat_cell_table table;
    mat_ind_list near;

    void replace(int32_t id, mat__cont_rec_t *cont) { entries[id] = {mat_region(cont), mat_cont_holder(cont)}; }
    int32_t classify(int32_t id, relations_t *found);
    int32_t draw_inside(int32_t id, int32_t other, bool *inside);
    int32_t combine_inside(int32_t island, const mat_vector<int32_t> &inside);
    int32_t combine(const mat_vector<operand_t> &operands, mat__cont_rec_t **cont_p) const;
};

int32_t ordering_t::load(mat__cont_rec_t **polys, int32_t n) {
    TRY(table.create(n));
    TRY(near.empty(1000, 1000));
    for (int32_t i = 0; i < n; ++i) {
        mat__cont_rec_t *poly = polys[i];
        CHECK(IS_PTR(poly));
        CHECK(IS_CHECKED_POLY(poly) && ((poly)->e.poly.flags.is_island));
        entries.push_back({mat_region(poly)});
        TRY(mat_cont_enter_poly(table.id, poly, i));
    }
    return 0;
}

int32_t ordering_t::classify(int32_t id, relations_t *found) {
    *found = {};
    const mat_cells_t cells = cells_of(entries[id].region.box());
    TRY(vez__2d_find(table.id, cells.x1, cells.y1, cells.x2, cells.y2, 1, &near));
    for (int32_t n = 0; n < near.num; ++n) {
        const int32_t other = near.ind[n];
        if (other == id || !entries[other].cont()) continue;
        mat__dist_t d = {};
        d.dist = MAT_REGION_NEAR;
        TRY(mat_region::relate(entries[id].region, entries[other].region, DIST_MODE_BOUNDED, &d));
        bool inside = d.inclusion == MAT_DIST_INC_1_IN_2;
        if (d.intersect) TRY(draw_inside(id, other, &inside));
        if (inside) found->is_contained.push_back(other);
        if (d.inclusion == MAT_DIST_INC_2_IN_1) found->contains.push_back(other);
    }
    return 0;
}

// A polygon that touches or crosses the edge of a larger one is shrunk: from within it can be a hole then. One that would
// lie beside it afterwards keeps its size, for the two are joined.
int32_t ordering_t::draw_inside(int32_t id, int32_t other, bool *inside) {
    const mat__limits_t &box = entries[id].region.box(), &around = entries[other].region.box();
    if (area_of(around) <= area_of(box) || !box_holds(around, box) || !IS_POLY(entries[id].cont())) return 0;

    mat_cont_holder shrunk;
    TRY(mat__poly_shrink(entries[id].cont(), -MAT_PARTING_STEP, &shrunk));
    if (!shrunk || !IS_CHECKED_POLY(shrunk.cont)) return 0;
    mat_region region(shrunk);
    mat__dist_t d = {};
    d.dist = MAT_REGION_NEAR;
    TRY(mat_region::relate(region, entries[other].region, DIST_MODE_BOUNDED, &d));
    if (!d.intersect && d.inclusion == MAT_DIST_INC_NONE) return 0;
    *inside = !d.intersect;
    replace(id, shrunk.release());
    return 0;
}

int32_t ordering_t::combine_all_insides() {
    relations_t found;
    for (int32_t i = 0; i < static_cast<int32_t>(entries.size()); ++i) {
        if (!entries[i].cont()) continue;
        TRY(classify(i, &found));
        if (found.is_contained.empty() && !found.contains.empty()) TRY(combine_inside(i, found.contains));
    }
    return 0;
}

int32_t ordering_t::combine_inside(int32_t island, const mat_vector<int32_t> &inside) {
    mat_vector<operand_t> operands = {{island, 0}};
    relations_t found;
    for (const int32_t id : inside) {
        TRY(classify(id, &found));
        operands.push_back({id, std::max(1, static_cast<int32_t>(found.is_contained.size()))});
    }
    std::stable_sort(operands.begin(), operands.end(),
                     [](const operand_t &a, const operand_t &b) { return a.level < b.level; });
    mat__cont_rec_t *combined = nullptr;
    TRY(combine(operands, &combined));
    for (const int32_t id : inside)
        replace(id, nullptr);
    replace(island, combined);
    return 0;
}

// Joins what stands at an even level, cuts out what stands at an odd one.
int32_t ordering_t::combine(const mat_vector<operand_t> &operands, mat__cont_rec_t **cont_p) const {
    mat_operands ops;
    for (const auto &[id, level] : operands)
        ops.add_borrowed(entries[id].cont(), level % 2 != 0 ? MAT_COP_OP_DIFF : MAT_COP_OP_UNION);
    TRY(mat__cop_do(ops.data(), ops.size(), cont_p, nullptr));
    return 0;
}

int32_t ordering_t::unite(mat__cont_rec_t **cont_p) {
    mat_vector<operand_t> left;
    for (int32_t i = 0; i < static_cast<int32_t>(entries.size()); ++i) {
        if (entries[i].cont()) left.push_back({i, 0});
    }
    if (left.size() > 1) return combine(left, cont_p);
    *cont_p = entries[left[0].id].made.release();  // One of several is left only as a combination.
    return 0;
}

}  // namespace

int32_t mat__cont_order_poly_to_cont(mat__cont_rec_t **polys, int32_t n, mat__cont_rec_t **cont) {
    CHECK(n >= 0);
    if (n == 0) return 0;
    CHECK(IS_PTR(polys));
    CHECK(IS_PTR(cont));
    if (n == 1) {
        CHECK(IS_PTR(*polys));
        return mat__cont_dup_fn(*polys, cont, MAT_MODULE, __LINE__);
    }
    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        ordering_t ordering;
        TRY(ordering.load(polys, n));
        TRY(ordering.combine_all_insides());
        return ordering.unite(cont);
    });
}
