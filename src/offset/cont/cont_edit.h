// Local edits of a contour. Each is made on a copy (cont_edit.cpp), which replaces the host's contour only after it has
// been validated (cont_edit_apply.cpp).
#pragma once

#include "kernel/base/shapes.h"
#include "offset/vec/vec_offset_line.h"

// An edit of one polygon.
struct mat_cont_edit_t {
    const mat__cont_rec_t *old_poly = nullptr;  // the polygon in the host's contour
    mat_cont_holder copy;                       // the edited contour; its limits are still the old ones
    mat__cont_rec_t *poly = nullptr;            // the polygon in the copy
    mat_vector<mat__cont_rec_t> old_edges, new_edges;
};

// The record index of the polygon that has an edge at the record index nr. It fails when there is no such edge.
int32_t mat_cont_poly_of_edge(const mat__cont_rec_t *cont, int32_t nr, int32_t &poly_ind);

// Validates an edit and replaces `cont` by its result. It throws std::bad_alloc when a container cannot grow.
int32_t mat_cont_apply_edit(mat__cont_rec_t *&cont, mat_cont_edit_t &edit);

// The edge that follows or precedes the one at the record index nr in its polygon, as a record index.
inline int32_t neighbour_of_edge(const mat__cont_rec_t *cont, int32_t poly_ind, int32_t nr, bool following) {
    const int32_t first = poly_ind + 2, last = first + cont[poly_ind].e.poly.nedge - 1;
    if (following) return nr == last ? first : nr + 1;
    return nr == first ? last : nr - 1;
}
