/* Distances between shapes. */
#ifndef MAT_DIST_H
#define MAT_DIST_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum mat__dist_inc_t {
    MAT_DIST_INC_NONE = 0,
    MAT_DIST_INC_1_IN_2 = 1,
    MAT_DIST_INC_2_IN_1 = -1
} mat__dist_inc_t;

typedef enum mat__dist_mode_t {
    DIST_MODE_FULL = 0,
    DIST_MODE_INT_ONLY = 1, /* only whether the shapes meet */
    DIST_MODE_NON_INT = 2,  /* for shapes that don't cross: most that do are refused */
    DIST_MODE_BOUNDED = 3   /* full, with an upper bound passed in `dist` */
} mat__dist_mode_t;

typedef struct mat__dist_t {
    mat__point_t ps; /* the closest point on shape 1 */
    mat__point_t pe; /* and on shape 2 */
    /* Positive apart, 0 touching or crossing, negative when one shape lies in the other; 2147483647: nothing measured. */
    int32_t dist;
    int32_t intersect;
    int32_t inclusion; /* mat__dist_inc_t */
} mat__dist_t;

MAT_API int32_t mat__dist(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *mat_dist,
                          int32_t dist_mode);

/* The distance of shapes on two heights, z_dim_dist apart. */
MAT_API int32_t mat__dist_3d(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t z_dim_dist,
                             mat__dist_t *mat_dist, int32_t dist_mode);

/* Whether two shapes are at most `threshold` apart, and their distance, never below 0. */
MAT_API int32_t mat__dist_near(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t threshold,
                               int32_t dist_mode, uint8_t *near_p, int32_t *dist_p);

/* The clearance between two shapes, never below 0. */
MAT_API int32_t mat__dist_dist(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t *dist_p);

/* The distance of points and endless lines through segments; the flags, each optional, say whether the closest point
 * lies beyond the segment. */
MAT_API int32_t mat__dist_virt(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *mat_dist,
                               uint8_t *virt1, uint8_t *virt2);
MAT_API int32_t mat__dist_pt2shape_virt(const mat__point_t *pt, const mat__shape_t *shape, mat__point_t *closest,
                                        int32_t *dist, uint8_t *virt);

/* A point and a contour, with the closest edge as a segment or curve shape. */
MAT_API int32_t mat__dist_pt2cont(const mat__point_t *pt, const mat__cont_rec_t *cont, mat__dist_t *mat_dist,
                                  mat__shape_t *closest_edge);

/* A point and the outline of a box, with the closest side and, where asked for, its index. */
MAT_API int32_t mat__dist_pt2limits(const mat__point_t *pt, const mat__limits_t *limits, mat__dist_t *mat_dist,
                                    mat__seg_t *closest_edge, int32_t *side);

MAT_API int32_t mat__dist_pt2seg(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg,
                                 int32_t *dist);
MAT_API int32_t mat__dist_pt2curve(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                                   int32_t *dist);
MAT_API int32_t mat__dist_pt2circle(const mat__point_t *point, const mat__circle_t *circle, mat__point_t *p_on_circle,
                                    int32_t *dist, int32_t *inclusion);

/* How far the first contour can move before it meets the second. The direction is in degrees clockwise from the
 * x axis. */
MAT_API int32_t mat__dist_cont2cont_direction(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2,
                                              mat__dist_t *mat_dist, int32_t dist_mode, int32_t direction,
                                              int32_t bound);

/* Whether two shapes interlace; `test_int` asks for a test for crossings first. */
MAT_API int32_t mat__dist_interlace(const mat__shape_t *shape1, const mat__shape_t *shape2, uint8_t test_int,
                                    uint8_t *interlace);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__dist_t) == 28);
#endif

#endif
