// The two internal entries of the offset layer (offset/vec/vec_resize.cpp) that polygons and nesting call upward.
#pragma once

#include "mat/records.h"

// Offsets a closed polygon to the left of its edges, trying several ways. With single_loop the result is one bare
// polygon; otherwise it holds all loops, which may overlap. It is null when nothing is left.
int32_t mat_vec_resize_engine(const mat__cont_rec_t *poly, double dist, bool single_loop, mat__cont_rec_t **result_p);

// The same in one attempt, without simplifying the polygon first.
int32_t mat_vec_resize_nosimp_engine(const mat__cont_rec_t *poly, double dist, bool single_loop,
                                     mat__cont_rec_t **result_p);
