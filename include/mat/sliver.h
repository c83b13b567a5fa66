/* Narrow places of copper: slivers, which are gaps narrower than a width, and bottlenecks, which are necks of
 * material. */
#ifndef MAT_SLIVER_H
#define MAT_SLIVER_H

#include "mat/dist.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum mat__sliver_mode_t {
    MAT_SLIVER_FIND_SEGS = 0,       /* gaps, each as the segment between its closest points */
    MAT_SLIVER_FIND_AREAS = 1,      /* gaps, each as a contour of its region */
    MAT_SLIVER_FIND_LINES = 2,      /* gaps, each as a line with square caps that covers its region */
    MAT_SLIVER_FIND_BOTTLENECKS = 3 /* necks, as segments in the report list; diff_net_mode must be 1 or 2 */
} mat__sliver_mode_t;

/* What happens to gaps between different islands. Any other value acts as 0. */
typedef enum mat__sliver_diff_net_t {
    MAT_SLIVER_DIFF_NET_VERIFY = 0,  /* they are verified like gaps within one polygon */
    MAT_SLIVER_DIFF_NET_MEASURE = 1, /* each place gives one segment or more in the report list */
    MAT_SLIVER_DIFF_NET_IGNORE = 2   /* they are not searched */
} mat__sliver_diff_net_t;

/* Lengths are in board units. There are no defaults, and `width` alone finds only measured gaps between islands. As a
 * start, take twice the width for length_min, five times for perim_min, and 3 for dist2sliver_min. perim_min keeps out
 * corners and short slots: a slot must be at least half as long. */
typedef struct mat__sliver_param_t {
    int32_t mode;           /* mat__sliver_mode_t */
    int32_t diff_net_mode;  /* mat__sliver_diff_net_t */
    int32_t width;          /* the widest gap or neck that is sought */
    int32_t perim_min;      /* the least length of outline between the two sides of a place in one polygon */
    int32_t length_min;     /* the least length of a verified sliver, `margin` included */
    int32_t probe_half;     /* written by mat__sliver: 1.2 times length_min, the reach of the verification */
    int32_t margin;         /* reported regions and lines are enlarged by this and 1016 more */
    double dist2sliver_min; /* the least ratio of that outline to the width; 0 finds nothing within one polygon */
} mat__sliver_param_t;

/* The caller frees the contours among the shapes with mat__cont_free, and `arr` and `dist` with vez__mem_free. */
typedef struct mat__sliver_list_t {
    mat__shape_t *arr; /* the places, of the shape type that the mode names */
    int32_t *dist;     /* for each shape the width that was measured at it */
    void **poly_key;   /* always null */
    int32_t count;     /* the entries of `arr` and `dist` */
} mat__sliver_list_t;

/* Finds the narrow places in and between n contours, at least one. Each is put into inherited order, so the pointers in
 * the array may be replaced. A gap is verified by closing it (enlarging and shrinking the copper around it): gaps with
 * a long enough region go to *slivers_p, and places that were only measured to *report_p. Either list may be null; the
 * old content of both is overwritten. One place can be listed several times, except as segments within one polygon.
 *
 * Every place where two islands come within `width` is examined, and in the search for necks every place where a hole
 * comes that near to the outline or another hole. Near edges of islands that touch or overlap are listed too, so unite
 * each net first, and find shorts by mat__dist with DIST_MODE_INT_ONLY.
 *
 * The search is not complete: a long gap gives regions only around the closest points of its edges, and a gap that runs
 * all round a pad is in neither list when the pad is so small that the whole ring lies within 1.2 times length_min of
 * such points. The call shows progress, and for that switches the display on (vez__com_progress_display_enable), but a
 * stop takes effect only when a gap is verified (MAT_CONT_ERR_STOPPED). n < 1, and an unknown mode once a sliver is
 * found, give MAT_SLIVER_ERR_ARGUMENT; after a failure both lists are empty. */
MAT_API int32_t mat__sliver(mat__cont_rec_t **cont_p_arr, int32_t n, mat__sliver_param_t *param_p,
                            mat__sliver_list_t *slivers_p, mat__sliver_list_t *report_p);

/* The places where two shapes with an area come within `dist` units: a record for each near edge of the shape with more
 * edges, on which `ps` lies, the closest first. The one record of mat__dist comes instead when there is no such place,
 * when a shape has several islands, and, unless `all` is set, when the shapes overlap. The array belongs to the library
 * and is overwritten by the next call. Null arguments give MAT_DIST_ERR_ARGUMENT. */
MAT_API int32_t mat__sliver_list(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t dist, uint8_t all,
                                 const mat__dist_t **dist_list_p, int32_t *n_list_p);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__sliver_param_t) == 40 && sizeof(mat__sliver_list_t) == 32);
#endif

#endif
