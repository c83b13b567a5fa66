/*
 * Contours enlarged and shrunk. Distances are in board units; a positive one makes the material grow, so that islands
 * become larger and holes smaller. Every function returns a status, 0 for success.
 *
 * Arcs stay arcs about the same centre. A corner that opens is filled by a mitre, which is cut off where it gets long:
 *
 *   round        at about three times the distance, or up to eleven times in a polygon with sharper corners. Despite
 *                the name no arc is made. A failed offset is tried again in other ways.
 *   equidistant  at the distance times the factor of mat__cont_setcorner_control. There is one attempt only.
 *
 * True round corners come from mat__cont_offset_poly and mat__cont_enlarge_by_expand_edges, which are slower.
 */
#ifndef MAT_CONT_OFFSET_H
#define MAT_CONT_OFFSET_H

#include "mat/cont.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Enlarging and shrinking ---- */

/* Enlarges a contour or bare island by d, or shrinks it when d is negative, with round corners. Below 100 units the
 * outline does not move.
 *
 * When *ok_p is 1, *cont_p was freed and replaced (or d is 0): a contour by a contour in inherited order, which is empty
 * if its holes have grown over all of it, and a bare polygon by a polygon or a contour. *ok_p is 0 when every island
 * has vanished: a contour then STAYS as it was, and a bare polygon is replaced by an empty contour.
 *
 * A contour is first put into inherited order, so *cont_p may move even when the call fails. MAT_CONT_ERR_STOPPED says
 * that the host has stopped it. A bare hole gives MAT_VEC_ERR_ARGUMENT. */
MAT_API int32_t mat__cont_enlarge(mat__cont_rec_t **cont_p, int32_t d, uint8_t *ok_p);

/* Call-backs that see each polygon of a contour before it is offset, and must not change it. Either may be null. A
 * status other than 0 ends the enlargement with that status. */
typedef struct mat__cont_enlarge_filter_t {
    /* Called for each island. What it writes to *passed and *amount has no effect. */
    int32_t (*island_fn)(mat__cont_rec_t *island, void *island_ctx, uint8_t *passed, int32_t *amount);
    /* Handed to island_fn. */
    void *island_ctx;
    /* Called for each hole with *passed 1 and *enlarge_hole_by 0. The hole shrinks by d_hole less *enlarge_hole_by, or
     * keeps its size when *passed is cleared. */
    int32_t (*hole_fn)(mat__cont_rec_t *hole, void *hole_ctx, uint8_t *passed, int32_t d_hole,
                       int32_t *enlarge_hole_by);
    /* Handed to hole_fn. */
    void *hole_ctx;
} mat__cont_enlarge_filter_t;

/* mat__cont_enlarge with islands growing by d_isl and holes shrinking by d_hole. `filter` may be null, and is not
 * called for a bare polygon. `round` 0 selects equidistant corners. A bare polygon with d_isl 0 stays, with *ok_p 0
 * unless d_hole is 0 too and there is no filter. */
MAT_API int32_t mat__cont_enlarge_2(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole,
                                    const mat__cont_enlarge_filter_t *filter, uint8_t round, uint8_t *ok_p);

/* mat__cont_enlarge_2 without a filter. A bare polygon keeps its folds and nearly collinear vertices, and gets one
 * attempt only; the polygons of a contour are simplified all the same. */
MAT_API int32_t mat__cont_enlarge_no_simplify(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole, uint8_t round,
                                              uint8_t *ok_p);

/* mat__cont_enlarge with equidistant corners for the corner modes 0 and 1, and round corners for 2 to 255. */
MAT_API int32_t mat__cont_enlarge_with_corner_ctrl(mat__cont_rec_t **cont_p, int32_t d, int32_t corner_mode,
                                                   uint8_t *ok_p);

/* Offsets each polygon on its own, as mat__poly_enlarge and mat__poly_shrink do. Nothing is united, so the results may
 * overlap, and of a polygon that falls apart one piece remains. *cont_p is freed and replaced when *ok_p is 1; it
 * stays, with *ok_p 0, when d is 0 or nothing is left. */
MAT_API int32_t mat__cont_enlarge_old(mat__cont_rec_t **cont_p, int32_t d, uint8_t *ok_p);

/* Unites a contour or bare polygon with its edges, drawn with a round pen of radius d_isl on islands and d_hole on
 * holes. When *ok_p is 1, *cont_p was freed and replaced (or both amounts are 0). A negative amount and a failed
 * boolean operation give status 0 with *ok_p 0 and the same region as before. */
MAT_API int32_t mat__cont_enlarge_by_expand_edges(mat__cont_rec_t **cont_p, int32_t d_isl, int32_t d_hole,
                                                  uint8_t *ok_p);

/* The exact offset of a contour or bare polygon by a round pen of radius |d|, below 2^30, as a new contour that the
 * caller frees with mat__cont_free. It is empty when nothing is left, and a plain copy when d is 0. */
MAT_API int32_t mat__cont_offset_poly(const mat__cont_rec_t *in, int32_t d, mat__cont_rec_t **out_p);

/* Searches for the margin that multiplies the area of a contour or bare polygon by `factor`: the contour is to be
 * enlarged by HALF of *margin_p. After 31 trial enlargements the margin is returned as it stands, with status 0. */
MAT_API int32_t mat__cont_area_factor_to_margins(const mat__cont_rec_t *cont, double factor, int32_t *margin_p);

/* ---- Process-wide settings and counters ---- */

/* Sets how far equidistant corners reach, in multiples of the distance, from 0 to 2. Factors below 0.5 act as 0.5. At 1,
 * the default, right angles stay sharp and sharper corners are cut off. */
MAT_API int32_t mat__cont_setcorner_control(double factor);

/* Sets the factor of mat__cont_setcorner_control back to 1. */
MAT_API int32_t mat__cont_setcorner_control_default(void);

/* Sets the count of mat__cont_num_of_changed_holes to 0. */
MAT_API int32_t mat__cont_init_changed_holes_ctr(void);

/* The number of holes that mat__cont_enlarge and its variants have offset by an amount other than 0 since the count was
 * last reset. Calls that the library makes for other operations count too. */
MAT_API int32_t mat__cont_num_of_changed_holes(uint32_t *n_p);

#ifdef __cplusplus
}
#endif

#endif
