/* Contour fitting: the places where one contour nests closely against another. */
#ifndef MAT_FITCONT_H
#define MAT_FITCONT_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct mat__fitcont_setup_t {
    int32_t step;                            /* the distance between the samples of both outlines, in board units */
    int32_t reserved1, reserved2, reserved3; /* not read */
    uint64_t reserved4, reserved5;           /* not read */
} mat__fitcont_setup_t;

typedef struct mat__fitcont_place_t {
    double score; /* the area of both contours over that of the box around both */
    int32_t x, y; /* the translation of the moving contour */
    int32_t iter; /* the step of the roll that found the place, from 1 on */
} mat__fitcont_place_t;

/* The caller's array. Places are appended after `count`; those beyond the capacity are dropped. */
typedef struct mat__fitcont_places_t {
    int32_t capacity;             /* the entries that fit */
    int32_t count;                /* those in use; 0 to begin with */
    mat__fitcont_place_t *places; /* room for `capacity` entries */
} mat__fitcont_places_t;

/* Rolls c2 once around c1, sample by sample, and appends a place for each step. The boxes of both must start at the
 * origin and be larger than the step, else the status is MAT_FITCONT_ERR_NO_ROLL. Only samples of c1 are kept out of
 * c2, so a corner of c2 may reach into c1: check a place before it is used. When the roll gets stuck, or there are more
 * than 7500 samples, it is tried on smoothed contours; MAT_FITCONT_ERR_ARGUMENT follows `depth` failed tries, or 16
 * at most. `area1` and `area2` are the contours' areas in square units, which only enter the scores. */
MAT_API int32_t mat__fitcont_combine_two_contours(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, double area1,
                                                  double area2, const mat__fitcont_setup_t *setup,
                                                  mat__fitcont_places_t *places, int32_t depth);

/* The order of two places for qsort: -1, 0 or 1, the higher score first. It returns no status. */
MAT_API int mat__fitcont_compare_places(const void *a, const void *b);

/* The first polygon of a contour offset outward by r units and back, which closes notches narrower than 2 r. The caller
 * frees *new_cont with mat__cont_free. */
MAT_API int32_t mat__fitcont_smooth_cont(const mat__cont_rec_t *cont, int32_t r, mat__cont_rec_t **new_cont);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__fitcont_setup_t) == 32 && sizeof(mat__fitcont_place_t) == 24);
#endif

#endif
