/*
 * Self-intersecting polygons ("SIP" in the log): finding and repairing them.
 *
 * The repairs take the address of the pointer to a contour or closed polygon. When one replaces it, the old one is
 * freed; otherwise, and after a failure, the region stays as it was. Sizes are in board units. Every function but
 * mat__sip_tolerance returns a status, 0 for success.
 */
#ifndef MAT_SIP_H
#define MAT_SIP_H

#include "mat/cont.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Finding ---- */

/* Lists the points where a polygon of a contour intersects itself, as point marks of kind 1; two different polygons
 * are not compared. With first_only the first point alone is listed, and logged. *violations is overwritten without
 * being freed; the caller frees its `marks` with vez__mem_free. */
MAT_API int32_t mat__sip_validate(mat__cont_rec_t *cont, uint8_t first_only, mat__cont_violation_list_t *violations);

/* *found is 1 when a polygon of a contour intersects itself. The first such point is logged. */
MAT_API int32_t mat__sip_find_self_inter(mat__cont_rec_t *cont, uint8_t *found);

/* *found is 1 when a segment of at least 10 * tol that is parallel to an axis within tol has the same ends, within
 * tol in x and in y and in either direction, as an earlier segment that is exactly parallel to that axis. */
MAT_API int32_t mat__sip_find_parallel(const mat__cont_rec_t *cont, int32_t tol, uint8_t *found);

/* ---- Repair of edges ---- */

/* Sets the process-wide `tol` with which mat__sip_fix and mat__sip_fix_simple try again after a repair with a `tol` of
 * 0 has failed. It is 0 at first, for no second attempt; a negative t changes nothing. Returns the tolerance that is
 * now in force; this is no status. */
MAT_API int32_t mat__sip_tolerance(int32_t t);

/* Repairs, in place, `num` SEG and CURVE records that form closed loops. Stretches that segments travel both ways are
 * cancelled, and removed edges become segments without length. Ends within `tol` in x and in y count as the joint of a
 * spike. With check_curves, a vertex where an arc and its neighbour cross again close by moves to that crossing. Edges
 * that simply cross are not repaired.
 *
 * *found is 1 when an edge changed or has no length. The edges are then made into a new contour in inherited order,
 * *poly_p, which the caller frees with mat__cont_free, and *fixed is 1; it is null when no edge is left. When the
 * contour cannot be built the status is still 0, with *fixed 0. For `num` 0 nothing is written. */
MAT_API int32_t mat__sip_edges2cont_and_fix(mat__cont_rec_t *edges, int32_t num, int32_t tol, uint8_t check_curves,
                                            mat__cont_rec_t **poly_p, uint8_t *found, uint8_t *fixed);

/* mat__sip_edges2cont_and_fix on the edges of *poly_p, which is replaced when a contour results; a bare polygon then
 * comes back as a contour. The outcome is logged. `found` and `fixed` may be null, and are not written for an empty
 * contour. The rebuilt polygons are smoothed, which merges a segment shorter than 500 units into the next one. That can
 * make a needle of this width cross itself; mat__util_sip_fix repairs such crossings. */
MAT_API int32_t mat__sip_fix(mat__cont_rec_t **poly_p, uint8_t *found, uint8_t *fixed);

/* mat__sip_fix without the log lines. Both leave edges that simply cross, as in a bow tie, and *found is 0 for them:
 * mat__sip_find_self_inter finds those, and mat__sip_clean_self_inter repairs them. */
MAT_API int32_t mat__sip_fix_simple(mat__cont_rec_t **poly_p, uint8_t *found, uint8_t *fixed);

/* ---- Repair of regions ---- */

/* Traces a contour anew, as mat__blaze_clean_simplify_control does with the accuracy `tol`. One that intersects itself
 * first passes through mat__sip_clean_self_inter. When the result still intersects itself it is discarded and
 * *sip_found is 1. */
MAT_API int32_t mat__sip_fix_tol(mat__cont_rec_t **poly, int32_t tol, uint8_t *sip_found);

/* Shrinks a contour by `tol`, where 0 means 100, and grows it back, both with mat__cont_enlarge. One that intersects
 * itself first passes through mat__sip_clean_self_inter. `ok` may be null; it gets 0 when nothing would be left or when
 * it would still intersect itself, and the contour then stays. */
MAT_API int32_t mat__sip_fix_by_enlarge(mat__cont_rec_t **cont_p, int32_t tol, uint8_t *ok);

/* mat__sip_fix_by_enlarge with mat__util_thick_cont, so that the outline moves by tol / 2 and convex corners are
 * rounded. A failure of that function gives status 0 with *ok 0. */
MAT_API int32_t mat__sip_fix_by_enlarge2(mat__cont_rec_t **cont_p, int32_t tol, uint8_t *ok);

/* Tries four repairs until one succeeds: 0, mat__sip_fix, unless a polygon still intersects itself afterwards; 1,
 * mat__sip_fix_tol with 500; 2, the same with the configuration key "sip_repair_tolerance" (mils, by default 0.25); 3,
 * mat__sip_fix_by_enlarge with that tolerance. A sound contour is thus traced anew by repair 1. *steps is the number of
 * the successful repair, or 4. *found and *fixed are those of the last repair that wrote them. All three may be null.
 * Failed repairs give no status, and a stop by the host ends only the repair that is running. */
MAT_API int32_t mat__sip_fix_suit(mat__cont_rec_t **cont_p, uint8_t *found, uint8_t *fixed, int32_t *steps);

#define MAT_SIP_FIXED_CROSSING 1 /* a polygon intersected itself, and the contour was repaired */
#define MAT_SIP_FIXED_NESTING 2  /* the number of holes or of islands changed */

/* Rebuilds a contour of several holes or several islands with mat__cont_make_inh_by_nesting. That gives
 * MAT_CONT_ERR_ARGUMENT when two polygons cross by more than 0.1 mil, and may shrink one that touches another from
 * within by as much. If a polygon intersects itself, the contour is then replaced by the loops around all that its
 * polygons enclose, as by mat__sip_clean_self_inter; what still crosses is traced anew with the raster engine.
 * *fix_mask is a sum of the two values above. A failure of the second stage does not undo the first. */
MAT_API int32_t mat__sip_check(mat__cont_rec_t **cont_p, uint32_t *fix_mask);

/* Replaces each polygon that intersects itself by the loops around all that it encloses: a bow tie becomes two islands,
 * and a plate whose boundary runs along a slit to a hole and back becomes an island with a hole. Loops that
 * mat__poly_invisible reports for `tol`, which must be above 0, are left out. The result is a new contour in inherited
 * order, which the caller frees with mat__cont_free; it is null after a failure. `cont` is not changed. */
MAT_API int32_t mat__sip_clean_self_inter(const mat__cont_rec_t *cont, int32_t tol, mat__cont_rec_t **clean_cont_p);

#ifdef __cplusplus
}
#endif

#endif
