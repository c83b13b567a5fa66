/* The records of contours and polygons (mat/cont.h explains their order), lists of polygons, and boolean operands. */
#ifndef MAT_RECORDS_H
#define MAT_RECORDS_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum mat__cont_type_t {
    MAT_CONT_TYPE_HDR = 0,
    MAT_CONT_TYPE_POLY = 1,
    MAT_CONT_TYPE_LIM = 2,
    MAT_CONT_TYPE_SEG = 3,
    MAT_CONT_TYPE_CURVE = 4,
    MAT_CONT_TYPE_DEL = 5,
    MAT_CONT_TYPE_NULL = 999 /* ends tables of names */
} mat__cont_type_t;

struct mat__cont_rec_t {
    struct {
        uint32_t type : 4; /* mat__cont_type_t */
        uint32_t spare : 28;
    } flags;
    union {
        struct {
            int32_t nrec;     /* records in use, this one and deleted ones included */
            int32_t nalloc;   /* the capacity in records */
            int32_t h_ind_id; /* cell table of the first island's holes, or -1 */
            struct {
                uint32_t is_inh : 1; /* each island is followed by its holes, islands are chained */
                uint32_t spare : 31;
            } flags;
            int32_t ndel; /* deleted records */
            int32_t spare[2];
        } hdr;
        struct {
            int32_t nedge;    /* the edges, which follow the LIM record */
            int32_t nalloc;   /* the capacity in records, of a bare polygon */
            int32_t ntop;     /* the edge that reaches the top, or -1 */
            int32_t ytop;     /* the highest y */
            int32_t next_isl; /* record of the next island in inherited order, or -1 */
            struct {
                uint32_t is_island : 1;  /* clockwise; 0 for a hole */
                uint32_t is_checked : 1; /* closed, with limits and direction */
                uint32_t spare : 30;
            } flags;
            int32_t spare;
        } poly;
        struct {
            int32_t xff, yff;     /* carried along, never applied */
            mat__limits_t limits; /* the box of the contour or polygon before it */
            int32_t spare;
        } lim;
        mat__seg_t seg;     /* of MAT_CONT_TYPE_SEG */
        mat__curve_t curve; /* of MAT_CONT_TYPE_CURVE */
        int32_t words[7];
    } e;
};

#define MAT_POLY_LIST_MAGIC 260306

/* A growing list of polygons. An empty one is all zero; mat__poly_list_free releases it. */
typedef struct mat__poly_list_t {
    uint32_t magic; /* MAT_POLY_LIST_MAGIC once something was added */
    mat__cont_rec_t **polys;
    int32_t num;
    int32_t num_alloc;
} mat__poly_list_t;

typedef enum mat__cop_op_t {
    MAT_COP_OP_UNION = 1,
    MAT_COP_OP_INTERSECT = 2,
    MAT_COP_OP_DIFF = 3
} mat__cop_op_t;

/* An operand: it is joined to the result of the operands before it. */
typedef struct mat__cop_shape_t {
    mat__shape_t shape; /* a contour in it stays the caller's */
    int16_t op;         /* mat__cop_op_t */
} mat__cop_shape_t;

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__cont_rec_t) == 32 && offsetof(mat__cont_rec_t, e) == 4);
MAT_LAYOUT(offsetof(mat__cont_rec_t, e.hdr.ndel) == 20 && offsetof(mat__cont_rec_t, e.poly.flags) == 24);
#endif

#endif
