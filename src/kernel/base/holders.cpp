#define MAT_MODULE "mat/mat_cont"
#include "kernel/base/holders.h"

#include "mat/cop.h"
#include "mat/int.h"
#include "mat/poly.h"
#include "vez/midlevel.h"

void mat_cont_holder::reset(mat__cont_rec_t *next) {
    if (cont) mat__cont_free(cont);
    cont = next;
}

mat_cont_array::~mat_cont_array() {
    std::for_each(begin(), end(), mat__cont_free);
    FREE_ARRAY(items);
}

mat_poly_list_holder::~mat_poly_list_holder() {
    if (magic == MAT_POLY_LIST_MAGIC) mat__poly_list_free(this, 1);
}

mat_ip_holder::~mat_ip_holder() {
    if (ip.alloc > 0) mat__int_destruct(&ip);
}

int32_t mat_ip_holder::ready(int32_t capacity, mat__ip_t **ip_p) {
    if (ip.alloc == 0) TRY(mat__int_construct(&ip, capacity));
    *ip_p = &ip;
    return 0;
}

mat_cell_table::~mat_cell_table() {
    if (id != -1) vez__2d_delete(id);
}

int32_t mat_cell_table::create(int64_t expected_keys) {
    assert(id == -1);
    const int32_t params[4] = {30, 30, sat_i32(expected_keys + 500), 30};
    TRY(vez__2d_create(0, 0, params, &id));
    return 0;
}

int32_t mat_cell_table::enter(const mat_cells_t &cells, int32_t key) {
    return vez__2d_update(id, cells.x1, cells.y1, cells.x2, cells.y2, key);
}

int32_t mat_cell_table::find(const mat_cells_t &cells, mat_ind_list &found) const {
    TRY(found.empty(10, 100));
    return vez__2d_find(id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &found);
}

int32_t mat_operands::combine(mat_cont_holder &result) {
    mat_cont_holder combined;
    TRY(mat__cop_do(data(), size(), &combined, nullptr));
    result = std::move(combined);
    return 0;
}
