// A contour reshaped polygon by polygon: what enlarging, stretching, scaling and editing share.
//
// The holes of an island are subtracted from that island alone, because another island may lie in one of them or grow
// into it. At last all islands are united.
//
// Everything declared here throws std::bad_alloc when a container cannot grow.
#pragma once

#include <span>

#include "kernel/base/progress.h"
#include "mat/cont.h"
#include "mat/poly.h"

// An island followed by its holes.
using mat_island_polys_t = std::span<mat__cont_rec_t *const>;

// Checks the arguments of an export that replaces a contour and reports that in a byte, and clears the byte.
inline int32_t mat_cont_check_reshape(mat__cont_rec_t **cont_p, uint8_t *ok_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p) && IS_PTR(ok_p));

    *ok_p = 0;
    return 0;
}

// Frees a host's contour and hands it another one.
inline void replace_cont(mat__cont_rec_t *&cont, mat_cont_holder &by) {
    mat__cont_free(std::exchange(cont, by.release()));
}

// The same for a bare polygon, which becomes an empty contour when it has vanished.
inline int32_t mat_cont_replace_bare_poly(mat__cont_rec_t *&poly, mat_cont_holder &by, uint8_t &ok) {
    ok = by != nullptr;
    if (!by) TRY(mat__cont_create_fn(2, &by, MAT_MODULE, __LINE__));
    replace_cont(poly, by);
    return 0;
}

// Puts a contour into inherited order and calls visit(mat_island_polys_t), which returns a status, for each island.
template <class Visit>
int32_t mat_cont_each_island(mat__cont_rec_t *&cont, Visit &&visit) {
    TRY(mat__cont_make_inh(&cont));
    const mat_vector<mat__cont_rec_t *> polys = polys_of(cont);
    for (auto first = polys.begin(); first != polys.end();) {
        const auto next = std::find_if(first + 1, polys.end(), is_island);
        TRY(visit(mat_island_polys_t{first, next}));
        first = next;
    }
    return 0;
}

// The new region of an island less those of its holes; null when the island vanishes. reshape(poly, region) gives the
// region that a polygon is to enclose, or null, and returns a status.
template <class Reshape>
int32_t mat_cont_reshape_island(mat_island_polys_t polys, mat_cont_holder &result, Reshape &&reshape) {
    mat_cont_holder island;
    mat_operands operands;
    for (mat__cont_rec_t *poly : polys) {
        mat_cont_holder region;
        TRY(reshape(poly, region));
        if (is_island(poly)) {
            island = std::move(region);
        } else if (island && region) {
            if (operands.empty()) operands.add_borrowed(island);
            operands.add_owned(std::move(region), MAT_COP_OP_DIFF);
        }
    }
    if (!operands.empty()) TRY(operands.combine(island));
    result = std::move(island);
    return 0;
}

// Replaces a contour by the union of its reshaped islands, in inherited order, and sets `ok`. The contour stays when
// every island vanishes. Each island has a progress frame with one step for each polygon.
template <class Reshape>
int32_t mat_cont_reshape(mat__cont_rec_t *&cont, const char *progress_text, uint8_t &ok, Reshape &&reshape) {
    mat_operands islands;
    const auto add_island = [&](mat_island_polys_t polys) {
        mat_progress progress(progress_text, MAT_CONT_ERR_STOPPED);
        TRY(progress.open(std::ssize(polys)));
        const auto step = [&](mat__cont_rec_t *poly, mat_cont_holder &region) {
            return progress.step(1, [&] { return reshape(poly, region); });
        };
        mat_cont_holder island;
        TRY(mat_cont_reshape_island(polys, island, step));
        if (island) islands.add_owned(std::move(island));
        return progress.close();
    };
    TRY(mat_cont_each_island(cont, add_island));
    if (islands.empty()) return 0;

    mat_cont_holder united, result;
    TRY(islands.combine(united));
    if (IS_CONT(united.cont)) {
        result = std::move(united);
    } else {
        TRY(mat__cont_add_phys_cont(united, &result));
    }
    TRY(mat__cont_make_inh(&result));
    replace_cont(cont, result);
    ok = 1;
    return 0;
}
