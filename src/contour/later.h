// Offsets of polygons and contours. Their engine is not part of the library yet: until it is, these return the internal
// code of their module.
#pragma once

#include "mat/cont.h"

// Offsets a polygon by a distance: one polygon when a single loop is wanted, else a contour of all pieces; null when nothing
// remains.
int32_t mat_vec_resize_engine(mat__cont_rec_t *poly, double dist, uint8_t single_loop, mat__cont_rec_t **out_p);
int32_t mat_vec_resize_nosimp_engine(mat__cont_rec_t *poly, double dist, uint8_t single_loop, mat__cont_rec_t **out_p);

// A polygon grown by a distance above 0, or shrunk by one below; null when nothing remains.
int32_t mat__poly_enlarge(mat__cont_rec_t *poly, int32_t dist, mat__cont_rec_t **out_poly_p);
int32_t mat__poly_shrink(mat__cont_rec_t *poly, int32_t dist, mat__cont_rec_t **out_poly_p);

// Offsets every polygon of a contour; *ok is 0 when nothing remains.
int32_t mat_cont_enlarge(mat__cont_rec_t **cont_p, int32_t dist, uint8_t *ok);

// Where the start of a polygon's edge lies to a contour.
int32_t mat_cop_edge_position(const mat__cont_rec_t *edge, const mat__cont_rec_t *cont, int32_t *position);
