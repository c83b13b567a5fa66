// Polygons that were edited one by one become a contour again. All come as islands.
//
// For a polygon that lies in no other one, all that lies in it is collected. What lies directly in it is cut out, what
// lies in that is joined again, and so on. At last the polygons that are left, which lie side by side or cross, are
// united.
#define MAT_MODULE "mat/mat_cont"
#include <span>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_nest.h"
#include "contour/cont/cont_prepared.h"
#include "kernel/base/holders.h"
#include "mat/cop.h"
#include "mat/poly.h"

namespace {

class ordering_t {
public:
    int32_t load(std::span<mat__cont_rec_t *const> polys);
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

    int32_t mat_cont_order_classify(int32_t id, relations_t &found);
    int32_t draw_inside(int32_t id, int32_t other, bool &is_inside);
    int32_t combine_inside(int32_t island, const mat_vector<int32_t> &inside);
    int32_t mat_cont_order_combine(const mat_vector<operand_t> &operands, mat__cont_rec_t **cont_p) const;
    void mat_cont_order_replace(int32_t id, mat__cont_rec_t *cont) {
        entries[id] = {mat_region(cont), mat_cont_holder(cont)};
    }
};

int32_t ordering_t::load(std::span<mat__cont_rec_t *const> polys) {
    TRY(table.create(std::ssize(polys)));
    for (mat__cont_rec_t *poly : polys) {
        CHECK(IS_PTR(poly));
        CHECK(IS_CHECKED_POLY(poly) && IS_ISLAND(poly));
        TRY(table.enter(cells_of(box_of(poly)), static_cast<int32_t>(entries.size())));
        entries.push_back({mat_region(poly)});
    }
    return 0;
}

int32_t ordering_t::mat_cont_order_classify(int32_t id, relations_t &found) {
    found = {};
    TRY(table.find(cells_of(entries[id].region.box()), near));
    for (const int32_t other : near) {
        if (other == id || !entries[other].cont()) continue;
        mat__dist_t dist = {};
        dist.dist = MAT_REGION_NEAR;
        TRY(mat_region::relate(entries[id].region, entries[other].region, DIST_MODE_BOUNDED, &dist));
        bool is_inside = dist.inclusion == MAT_DIST_INC_1_IN_2;
        if (dist.intersect) TRY(draw_inside(id, other, is_inside));
        if (is_inside) found.is_contained.push_back(other);
        if (dist.inclusion == MAT_DIST_INC_2_IN_1) found.contains.push_back(other);
    }
    return 0;
}

// A polygon that touches or crosses the edge of a larger one is shrunk: from within it can be a hole then. One that
// would lie beside it afterwards keeps its size, for the two are joined.
int32_t ordering_t::draw_inside(int32_t id, int32_t other, bool &is_inside) {
    const mat__limits_t &box = entries[id].region.box(), &around = entries[other].region.box();
    if (area_of(around) <= area_of(box) || !box_holds(around, box) || !IS_POLY(entries[id].cont())) return 0;

    mat_cont_holder shrunk;
    TRY(mat__poly_shrink(entries[id].cont(), -MAT_PARTING_STEP, &shrunk));
    if (!shrunk || !IS_CHECKED_POLY(shrunk.cont)) return 0;
    mat_region region(shrunk);
    mat__dist_t dist = {};
    dist.dist = MAT_REGION_NEAR;
    TRY(mat_region::relate(region, entries[other].region, DIST_MODE_BOUNDED, &dist));
    if (!dist.intersect && dist.inclusion == MAT_DIST_INC_NONE) return 0;
    is_inside = !dist.intersect;
    mat_cont_order_replace(id, shrunk.release());
    return 0;
}

int32_t ordering_t::combine_all_insides() {
    relations_t found;
    for (int32_t i = 0; i < std::ssize(entries); ++i) {
        if (!entries[i].cont()) continue;
        TRY(mat_cont_order_classify(i, found));
        if (found.is_contained.empty() && !found.contains.empty()) TRY(combine_inside(i, found.contains));
    }
    return 0;
}

int32_t ordering_t::combine_inside(int32_t island, const mat_vector<int32_t> &inside) {
    mat_vector<operand_t> operands = {{island, 0}};
    relations_t found;
    for (const int32_t id : inside) {
        TRY(mat_cont_order_classify(id, found));
        operands.push_back({id, std::max(1, static_cast<int32_t>(found.is_contained.size()))});
    }
    std::ranges::stable_sort(operands, {}, &operand_t::level);
    mat__cont_rec_t *combined = nullptr;
    TRY(mat_cont_order_combine(operands, &combined));
    for (const int32_t id : inside)
        mat_cont_order_replace(id, nullptr);
    mat_cont_order_replace(island, combined);
    return 0;
}

// Joins what stands at an even level, cuts out what stands at an odd one.
int32_t ordering_t::mat_cont_order_combine(const mat_vector<operand_t> &operands, mat__cont_rec_t **cont_p) const {
    mat_operands ops;
    for (const auto &[id, level] : operands)
        ops.add_borrowed(entries[id].cont(), level % 2 != 0 ? MAT_COP_OP_DIFF : MAT_COP_OP_UNION);
    TRY(mat__cop_do(ops.data(), ops.size(), cont_p, nullptr));
    return 0;
}

int32_t ordering_t::unite(mat__cont_rec_t **cont_p) {
    mat_vector<operand_t> left;
    for (int32_t i = 0; i < std::ssize(entries); ++i) {
        if (entries[i].cont()) left.push_back({i, 0});
    }
    if (left.size() > 1) return mat_cont_order_combine(left, cont_p);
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
        TRY(ordering.load({polys, static_cast<size_t>(n)}));
        TRY(ordering.combine_all_insides());
        return ordering.unite(cont);
    });
}
