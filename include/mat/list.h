/* Lists of shapes that own a reference to each contour they hold. */
#ifndef MAT_LIST_H
#define MAT_LIST_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#define MAT_LIST_MAGIC 0x11fade11

typedef struct mat__list_entry_t {
    mat__shape_t shape;
    uint8_t deleted;
} mat__list_entry_t;

typedef struct mat__list_t {
    uint32_t magic;    /* MAT_LIST_MAGIC once created */
    int32_t alloc;     /* entries that fit */
    int32_t list_size; /* entries in use, deleted ones too */
    int32_t count;     /* live entries */
    int32_t ncont;     /* live entries that are contours */
    mat__list_entry_t *buffer;
} mat__list_t;

/* Initialises a zeroed list, or empties one that was created before and drops its references to contours. To release
 * a list, call this once more and then free `buffer` with vez__mem_free. */
MAT_API int32_t mat__list_create(mat__list_t *list);

/* Appends a copy of a shape. A contour is shared and gets one more reference, as by mat__cont_link, so the caller still
 * frees its own; the points of a point polygon stay the caller's. */
MAT_API int32_t mat__list_add_shape(mat__list_t *list, const mat__shape_t *shape);

/* Iterates over the entries that are not deleted. Start with *serial 0; each call copies the next shape and advances
 * it. When it comes back as -1 the list has ended and no shape was written. A contour in the shape still belongs to the
 * list. Before the address of its pointer goes to a function that changes contours, add a reference by mat__cont_link.
 * The pointer then needs a mat__cont_free of its own. */
MAT_API int32_t mat__list_get_shape(const mat__list_t *list, int32_t *serial, mat__shape_t *shape);

/* Appends the entries of list2 that are not deleted to list1; contours are shared. */
MAT_API int32_t mat__list_append(mat__list_t *list1, const mat__list_t *list2);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__list_entry_t) == 48 && sizeof(mat__list_t) == 32);
#endif

#endif
