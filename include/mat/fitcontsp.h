/* Outlines sampled at even steps, and the queries on them that contour fitting (fitcont.h) stands on. A contour may
 * also be a closed polygon. Bad arguments and lack of memory give MAT_FITCONTSP_ERR_ARGUMENT. */
#ifndef MAT_FITCONTSP_H
#define MAT_FITCONTSP_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A sample with its index in the outline; also a plain point or vector, whose `id` is not read. */
typedef struct mat__fitcontsp_pt_t {
    int32_t x, y;
    int32_t id;
} mat__fitcontsp_pt_t;

/* Samples in the order of the edges. Set num_alloc to -1 before the first use; the record can then be filled again and
 * again, and is released by mat__fitcontsp_free_outline. */
typedef struct mat__fitcontsp_outline_t {
    int32_t num_alloc; /* the capacity of pts */
    int32_t num;
    int32_t ind_id; /* the cell table of the samples, or -1 */
    mat__fitcontsp_pt_t *pts;
    mat__fitcontsp_pt_t min, max; /* the box of the contour, or of an overlap */
} mat__fitcontsp_outline_t;

/* Accepts two call-backs for debug drawing, which are never called. Returns 0. */
MAT_API int32_t mat__fitcontsp_init(void (*draw_point)(void), void (*draw_cont)(void));

/* Samples each edge from its start on, every `step` units; `step` is at least 1. A sample within 100 units of the one
 * before it is left out. An outline of more than 2^21 steps is refused. The record may hold memory after a failure
 * too. */
MAT_API int32_t mat__fitcontsp_get_outline(const mat__cont_rec_t *cont, int32_t step, mat__fitcontsp_outline_t *pts);

/* Frees the samples and their cell table, and sets num_alloc to -1. A record that holds nothing is refused. */
MAT_API int32_t mat__fitcontsp_free_outline(const void *unused, mat__fitcontsp_outline_t *pts);

/* The translation that makes cont2 touch cont1 from the right, and the touching point on each, in that contour's own
 * coordinates. cont2 must lie at x from 0 on. */
MAT_API int32_t mat__fitcontsp_move2touch(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2,
                                          mat__fitcontsp_pt_t *disp, mat__fitcontsp_pt_t *p1, mat__fitcontsp_pt_t *p2);

/* The sample nearest to p. The search reaches r units along each axis and up to two cells of 65536 units more; it fails
 * when there is no sample. */
MAT_API int32_t mat__fitcontsp_find_points(const void *unused, const mat__fitcontsp_pt_t *p,
                                           const mat__fitcontsp_outline_t *pts, int32_t r, mat__fitcontsp_pt_t *found);

/* From q = p - offset, finds where the segment to q + dir first meets the contour, or the contour's nearest point when
 * dir is (0, 0). *found is the sample of the contour's outline next to that point, and *dist its distance from q plus
 * 0.5. *dist is -1 when the contour is not met, or when mat__fitcontsp_find_points has no sample there for r =
 * 10160. */
MAT_API int32_t mat__fitcontsp_dist_to_cont(const mat__fitcontsp_pt_t *offset, const mat__fitcontsp_pt_t *dir,
                                            const mat__fitcontsp_pt_t *p, const mat__cont_rec_t *cont,
                                            const mat__fitcontsp_outline_t *pts, mat__fitcontsp_pt_t *found,
                                            double *dist);

/* The samples of s_cont's outline that lie inside d_cont moved by disp. They keep their ids and their order; a run
 * across the start of the outline stays in one piece. The result's box is the common part of both contours' boxes. */
MAT_API int32_t mat__fitcontsp_find_overlap(const mat__fitcontsp_pt_t *disp, const mat__cont_rec_t *d_cont,
                                            const mat__fitcontsp_outline_t *s_outline, const mat__cont_rec_t *s_cont,
                                            mat__fitcontsp_outline_t *result);

/* mat__cont_enlarge by d units, which fails when nothing is left. With d = 0, *cont_p becomes a copy, and the original
 * is not freed. */
MAT_API int32_t mat__fitcontsp_resize_cont(mat__cont_rec_t **cont_p, int32_t d);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__fitcontsp_outline_t) == 48);
#endif

#endif
