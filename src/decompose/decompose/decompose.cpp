// Splits a region into polygons without holes.
//
// A working copy is decomposed island by island, by horizontal cuts. Pieces that rounding has made intersect themselves
// are then redrawn, and on request all are grown into their neighbours. decompose_internal.h lists the stages.
#define MAT_MODULE "mat/mat_decompose"
#include "contour/poly/poly_internal.h"
#include "decompose/dcont/dcont.h"
#include "decompose/decompose/decompose_internal.h"
#include "kernel/base/progress.h"
#include "mat/cont.h"

namespace {

constexpr const char *PROGRESS_TEXT = "@$@#mat_decompose@$@#GENERAL@$@#411@$@#Decompose ...";

int32_t make_working_copy(const mat__cont_rec_t *cont, const mat__decompose_setup_t &setup, mat_progress &progress,
                          mat_cont_holder &copy) {
    if (setup.selected()) {
        TRY(progress.step(1, [&] { return mat_dcont_retrace_cont(cont, copy); }));
    } else {
        TRY(mat__cont_dup_fn(cont, &copy, MAT_MODULE, __LINE__));
    }
    return progress.step(1, [&] { return mat__cont_make_inh(&copy); });
}

int32_t run_stages(const mat__cont_rec_t *cont, const mat__decompose_setup_t &setup, mat_pieces_t &pieces) {
    mat_progress progress(PROGRESS_TEXT, MAT_DECOMPOSE_ERR_STOPPED);
    mat_cont_holder copy;
    TRY(progress.open(setup.grow > 0 ? 16 : 4));
    TRY(make_working_copy(cont, setup, progress, copy));
    TRY(progress.step(2, [&] { return mat_decompose_break_islands(copy, setup, pieces); }));
    TRY(progress.step(1, [&] { return mat_decompose_repair(setup, pieces); }));
    if (setup.grow > 0) {
        TRY(progress.step(10, [&] { return mat_decompose_grow(copy, setup, pieces); }));
        TRY(progress.step(1, [&] { return mat_decompose_repair(setup, pieces); }));
    }
    return progress.close();
}

int32_t mat_decompose_do(const mat__cont_rec_t *cont, const mat__decompose_setup_t &setup,
                         mat__poly_list_t *poly_list) {
    CHECK(IS_PTR(cont));
    CHECK(IS_CONT_OR_POLY(cont));
    CHECK(IS_PTR(poly_list));
    CHECK_AS(poly_list->num == 0 && !poly_list->polys, "poly_list->num == 0 && poly_list->polys == ((void *)0)");

    mat_pieces_t pieces;
    TRY(mat_no_throw(MAT_DECOMPOSE_ERR_MEMORY, [&] { return run_stages(cont, setup, pieces); }));
    mat_poly_list_holder result;
    for (mat_cont_holder &piece : pieces) {
        TRY(mat_poly_list_add(&result, piece));
        piece.release();
    }
    *poly_list = result.release();
    return 0;
}

}  // namespace

int32_t mat__decompose_controlled(const mat__cont_rec_t *cont, int32_t grow, int32_t /*reserved*/, uint8_t selected,
                                  int32_t accuracy, mat__poly_list_t *poly_list) {
    mat__decompose_setup_t setup;
    setup.mode = selected ? mat_decompose_mode_t::SELECTED : mat_decompose_mode_t::PLAIN;
    setup.accuracy = accuracy;
    if (selected && grow > 0) {
        setup.grow = grow;
        setup.strip_overlap = grow / 4;
    }
    TRY(mat_decompose_do(cont, setup, poly_list));
    return 0;
}

int32_t mat__decompose_overlap(const mat__cont_rec_t *cont, int32_t overlap, int32_t accuracy,
                               mat__poly_list_t *poly_list) {
    mat__decompose_setup_t setup;
    setup.mode = mat_decompose_mode_t::SELECTED;
    setup.accuracy = accuracy;
    setup.overlap = overlap;
    TRY(mat_decompose_do(cont, setup, poly_list));
    return 0;
}

int32_t mat__decompose_convex(const mat__cont_rec_t *cont, int32_t max_edges, int32_t mode,
                              mat__poly_list_t *poly_list) {
    mat__decompose_setup_t setup;
    setup.mode = mode == MAT_DECOMPOSE_PARTITION ? mat_decompose_mode_t::PLAIN : mat_decompose_mode_t::MONOTONE;
    setup.max_edges = max_edges;
    TRY(mat_decompose_do(cont, setup, poly_list));
    return 0;
}
