// Owners: each frees what it holds at the end of its scope.
#pragma once

#include <utility>

#include "kernel/base/memory.h"
#include "kernel/base/records.h"

struct mat_no_copy {
    mat_no_copy() = default;
    mat_no_copy(const mat_no_copy &) = delete;
    mat_no_copy &operator=(const mat_no_copy &) = delete;
};

// A contour or a polygon. `&holder` is the address of the pointer, for functions that store or replace a contour.
struct mat_cont_holder {
    mat__cont_rec_t *cont = nullptr;

    mat_cont_holder() = default;
    explicit mat_cont_holder(mat__cont_rec_t *owned) : cont(owned) {}
    mat_cont_holder(mat_cont_holder &&other) noexcept : cont(other.release()) {}
    mat_cont_holder &operator=(mat_cont_holder &&other) noexcept {
        reset(other.release());
        return *this;
    }
    ~mat_cont_holder() {
        if (cont) reset();
    }
    void reset(mat__cont_rec_t *next = nullptr);
    mat__cont_rec_t *release() { return std::exchange(cont, nullptr); }
    mat__cont_rec_t **operator&() { return &cont; }
    operator mat__cont_rec_t *() const { return cont; }
    mat__cont_rec_t *operator->() const { return cont; }
};

// An array of contours or polygons as the exports hand it out, with the contours in it.
struct mat_cont_array : mat_no_copy {
    mat__cont_rec_t **items = nullptr;
    int32_t num = 0;
    ~mat_cont_array();
    mat__cont_rec_t **begin() const { return items; }
    mat__cont_rec_t **end() const { return items + num; }
};

// A list of polygons, with the polygons in it.
struct mat_poly_list_holder : mat__poly_list_t, mat_no_copy {
    mat_poly_list_holder() : mat__poly_list_t() {}
    ~mat_poly_list_holder();
    mat__poly_list_t release() { return std::exchange<mat__poly_list_t>(*this, {}); }
};

// A sorted index list for the time of a call, or kept from call to call as a static.
struct mat_ind_list : vez__sort_ind_list_t, mat_no_copy {
    mat_ind_list() : vez__sort_ind_list_t() {}
    ~mat_ind_list() { vez__sort_ind_list_destruct(this); }

    // Constructs the list at its first use and clears it at later ones.
    int32_t empty(int32_t capacity, int32_t growth) {
        if (magic != VEZ_SORT_IND_LIST_MAGIC) return vez__sort_ind_list_construct(this, capacity, growth);
        vez__sort_ind_list_clear(this);
        return 0;
    }
    const int32_t *begin() const { return ind; }
    const int32_t *end() const { return ind + num; }
};

// A set of intersection points that is constructed at its first use; a local, or a static kept from call to call.
struct mat_ip_holder : mat_no_copy {
    mat__ip_t ip = {};
    ~mat_ip_holder();
    int32_t ready(int32_t capacity, mat__ip_t **ip_p);
};

// A cell table: the spatial index of a set that changes. A fixed set of edges or polygons takes mat_box_tree.
struct mat_cell_table : mat_no_copy {
    int32_t id = -1;
    ~mat_cell_table();
    int32_t create(int64_t expected_keys);
    int32_t enter(const mat_cells_t &cells, int32_t key);

    // Replaces the content of `found` by the keys under these cells, in ascending order.
    int32_t find(const mat_cells_t &cells, mat_ind_list &found) const;
    int32_t release() { return std::exchange(id, -1); }
};

// The operands of a boolean operation. Adding throws when there is no memory.
class mat_operands {
public:
    // A contour in the shape stays its owner's and must outlive the operation.
    void add(const mat__shape_t &shape, int16_t op = MAT_COP_OP_UNION) { list.push_back({shape, op}); }
    void add_borrowed(const mat__cont_rec_t *cont, int16_t op = MAT_COP_OP_UNION) { add(cont_shape(cont), op); }
    void add_owned(mat_cont_holder cont, int16_t op = MAT_COP_OP_UNION) {
        owned.push_back(std::move(cont));
        add_borrowed(owned.back(), op);
    }

    bool empty() const { return list.empty(); }
    int32_t size() const { return static_cast<int32_t>(list.size()); }
    mat__cop_shape_t *data() { return list.data(); }
    auto begin() const { return list.begin(); }
    auto end() const { return list.end(); }

    // mat__cop_do with the default setup. The old content of `result` is freed after success and may be an operand.
    int32_t combine(mat_cont_holder &result);

private:
    mat_vector<mat__cop_shape_t> list;
    mat_vector<mat_cont_holder> owned;
};

// The polygons of a contour in record order; they stay the contour's. Throws when there is no memory.
template <class Rec>
mat_vector<Rec *> polys_of(Rec *cont) {
    mat_vector<Rec *> polys;
    each_poly(cont, [&](Rec *poly, int32_t) { polys.push_back(poly); });
    return polys;
}

inline mat_vector<mat__cont_rec_t *> polys_of(const mat_cont_holder &holder) {
    return polys_of(holder.cont);
}
