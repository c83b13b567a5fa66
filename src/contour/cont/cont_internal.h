// Contours: what the files of this folder share.
#pragma once

#include "mat/cont.h"

// Appends a copy of the contour's own polygon at a record index.
int32_t mat_cont_append_poly_at(int32_t poly_ind, mat__cont_rec_t **cont_p);

// mat__cont_add_phys_poly for edits that keep the inherited order and its index valid themselves.
int32_t mat_cont_append_poly_keep(const mat__cont_rec_t *poly, mat__cont_rec_t **cont_p);

// Recomputes the limits of the listed polygons (null: of all) and of the contour.
int32_t mat_cont_recalc_limits(mat__cont_rec_t *cont, mat__cont_rec_t **polys, int32_t n);
int32_t mat_cont_poly_in_list(const mat__cont_rec_t *poly, mat__cont_rec_t **polys, int32_t n, uint8_t *found);

// Enters the holes of an indexed contour again after they moved; with further islands the index is given up.
int32_t mat_cont_refill_hole_index(mat__cont_rec_t *cont);

// Whether a polygon is small by a mode of mat__cont_clean_holes. In mode 2 an area of exactly size squared counts as small
// only with `or_equal`.
int32_t mat_cont_is_small(const mat__cont_rec_t *poly, int64_t size, int64_t mode, bool or_equal, bool *small);

// Whether any polygon has an arc of more than half a turn.
int32_t mat_cont_needs_curve_split(const mat__cont_rec_t *cont, uint8_t *need_to_be_split);
