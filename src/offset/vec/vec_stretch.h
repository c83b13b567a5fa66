// One island stretched by different amounts in x and in y. vec_stretch.cpp explains the method.
//
// Everything declared here throws std::bad_alloc when a container cannot grow.
#pragma once

#include "offset/vec/vec_offset_line.h"

// Stretches an island about a centre, so that on each axis its extent farthest from the centre moves outward by
// `amount`. The result is null when the island collapses, a bare copy when both amounts are below 100 units, and
// otherwise a contour, which is empty when no visible area is left.
int32_t mat_vec_stretch_island(const mat__cont_rec_t *poly, const mat__dpoint_t &amount, const mat__point_t &centre,
                               mat_cont_holder &result);

// The same about the centre of the island's box.
int32_t mat_vec_stretch_island_centre(const mat__cont_rec_t *poly, const mat__dpoint_t &amount,
                                      mat_cont_holder &result);

// The edges of a polygon from its top on, with each arc cut at its extreme points and where it crosses the horizontal
// and the vertical line through `centre`. Pieces that are too short are segments (vec_stretch_split.cpp).
int32_t mat_vec_split_arcs_for_stretch(const mat__cont_rec_t *poly, const mat__point_t &centre, int32_t shortest,
                                       mat_vector<mat__cont_rec_t> &pieces);
