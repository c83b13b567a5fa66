/*
 * Families of repeated shape groups: where else on a layer the pads of a component stand.
 *
 * The host opens a context and adds shapes. Those that share a key form a reference group. Processing finds the
 * translated copies of each reference group among the shapes without a key; turned and mirrored ones are not sought.
 * A handle that is not open gives MAT_SORT_ERR_ARGUMENT.
 */
#ifndef MAT_SORT_H
#define MAT_SORT_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#define MAT_SORT_NO_KEY 2147483647

/* The ids that the shapes of a copy may have. With any other mode only groups of one shape find copies. */
#define MAT_SORT_MODE_ANY_ID 0
/* Each id exceeds that of its reference shape by as much as the ids of the first shapes differ. In a group of two
 * shapes it may also be lower by that much. */
#define MAT_SORT_MODE_SHIFTED_ID 1

typedef struct mat__sort_shape_t {
    /* The host's name for the shape. */
    uint32_t id;
    /* The reference group of the shape, or MAT_SORT_NO_KEY for a shape that may be part of a copy. */
    uint32_t key;
    /* A line, circle, square or arc. Shapes of other types are ignored. */
    mat__shape_t shape;
    /* Shapes only match when they agree in bit 0. In a template it is 255 or 0. */
    uint8_t flag;
} mat__sort_shape_t;

/* One copy of a reference group. */
typedef struct mat__sort_group_t {
    /* A new key, above those that the host gave. */
    uint32_t key;
    /* The ids of its shapes, ordered by x and then by y. */
    uint32_t *keys;
    int32_t num_keys;
    int32_t alloc_keys;
    /* The place of the shape that matches the group's first one: a centre, or the left or else lower end of a
     * stroke. */
    int32_t x, y;
} mat__sort_group_t;

/* The copies of one reference group. It is all zero when there are none. */
typedef struct mat__sort_family_t {
    /* The template: the shapes of the first copy, relative to its x and y. They are ordered like its `keys`, or by id
     * when one of them has the flag. */
    mat__sort_shape_t *shapes;
    int32_t num_shapes;
    /* The copies, ordered by x and then by y. The reference group is not among them. */
    mat__sort_group_t *groups;
    int32_t num_groups;
    int32_t alloc_groups;
    /* 1 when there is a template. */
    uint8_t filled;
} mat__sort_family_t;

/* Opens an empty context, which the caller closes with mat__sort_free. Handles count from 20000 and are reused. */
MAT_API int32_t mat__sort_init(uint32_t *sortd_p);

/* Closes a context. Results that were taken from it stay valid. */
MAT_API int32_t mat__sort_free(uint32_t sortd);

/* Adds a shape. If its extents and radius are within `tol` units of an earlier shape's, it may take that one's. After
 * MAT_SORT_ERR_MEMORY the context is closed. */
MAT_API int32_t mat__sort_shape(uint32_t sortd, int32_t tol, const mat__sort_shape_t *sort_shape);

/* Finds one family for each reference group, in the order of their keys as signed numbers; a shape joins at most one
 * copy. Sizes may differ by `tol` units, and places by `pos_tol` units in x and in y. `mode` is a MAT_SORT_MODE_...
 * The caller frees the result with mat__sort_res_free; without reference groups it is null and 0. A further call
 * handles only reference groups that were added since. A failure, such as MAT_SORT_ERR_STOPPED, changes neither the
 * context nor the results. */
MAT_API int32_t mat__sort_process(uint32_t sortd, int32_t tol, int32_t pos_tol, uint32_t unused,
                                  mat__sort_family_t **families_p, int32_t *num_families_p, uint32_t mode);

/* Frees the families with all their arrays and sets both values to 0. An empty result is allowed. */
MAT_API int32_t mat__sort_res_free(mat__sort_family_t **families_p, int32_t *num_families_p);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__sort_shape_t) == 56 && sizeof(mat__sort_group_t) == 32 && sizeof(mat__sort_family_t) == 40);
#endif

#endif
