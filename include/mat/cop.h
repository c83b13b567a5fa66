/* Boolean operations on lists of shapes and contours. */
#ifndef MAT_COP_H
#define MAT_COP_H

#include "mat/cont.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum mat__cop_method_t {
    MAT_COP_METHOD_MAT_COP = 0,
    MAT_COP_METHOD_NEW_CONTOURIZE = 1,
    MAT_COP_METHOD_BLAZE = 2
} mat__cop_method_t;

typedef struct mat__cop_setup_t {
    int32_t first_op;    /* operands are merged from this index on */
    int32_t last_op;     /* and below this one */
    int32_t cb_interval; /* operands between two calls of cb */
    int32_t (*cb)(int32_t operand, int32_t edges);
    uint8_t use_index;
    int32_t index_params[4];
    uint8_t log_index;
    uint8_t dump_on_error;
    int32_t prec_a; /* vertices may go where the outline moves by less */
    int32_t prec_b; /* short arcs that rise less than this become their chord */
    /* Chooses how mat__cop_do subtracts a second and last operand from a plane: a contour of one island with a hole
     * index (see mat__cont_make_inh).
     * 0: a shape that is clear of all boundaries becomes a hole of a copy, and the hole index passes from the plane to
     * that result. Other cuts go through the engine.
     * Not 0: the plane is edited in place where possible, and a shape that touches a boundary in a single point may be
     * resized by up to 500 units. Read the plane's pointer back from the first operand after every call, failed ones
     * included. When it equals the result the two are one contour, to be freed once. The functions of two contours
     * ignore this value. */
    uint8_t ind_inh_edit;
    uint32_t method; /* mat__cop_method_t */
} mat__cop_setup_t;

/* Readies the engines; every operation does it by itself. */
MAT_API int32_t mat__cop_init(void);

/* Joins the operands in list order. The result is a new contour, possibly without a polygon; *res_cont_p may be one of
 * the operands' own variables and is written only on success. A null setup stands for the default one.
 * A single operand gives mat__cont_shape of it: a plain copy or outline with nothing cleaned, perhaps a bare polygon;
 * a point polygon is taken only in a list of several, and only by the default engine. When the sweep engine has to
 * retry, it works on copies of the operands that it moves by up to 1400 units in all; when all its tries fail, it
 * writes them to the file /tmp/mat_cop. */
MAT_API int32_t mat__cop_do(mat__cop_shape_t *cont_op, int32_t num_cont_op, mat__cont_rec_t **res_cont_p,
                            const mat__cop_setup_t *cop_setup);

MAT_API int32_t mat__cop_union(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p,
                               const mat__cop_setup_t *cop_setup);
MAT_API int32_t mat__cop_intersect(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p,
                                   const mat__cop_setup_t *cop_setup);
MAT_API int32_t mat__cop_diff(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p,
                              const mat__cop_setup_t *cop_setup);

/* The union, tried engine after engine until one gives a result that is not empty. */
MAT_API int32_t mat__cop_union_back(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p);

/* Joins the first polygons of two contours or polygons that meet in exactly two points of one edge of the first, or
 * share the stretch between them. The result follows the second outline from one point to the other. *connected tells
 * whether they do; only then *res_cont_p receives a new contour, which the caller frees with mat__cont_free. Pass
 * same_orientation 0 when the polygons run opposite ways: if they meet at all, the second one is then reversed in
 * place, and stays so whatever the outcome. */
MAT_API int32_t mat__cop_side_connect(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p,
                                      uint8_t same_orientation, uint8_t *connected);

/* mat__cop_side_connect for a second polygon that covers a corner of the first: it meets two consecutive edges of the
 * first, and no others. */
MAT_API int32_t mat__cop_corner_connect(mat__cont_rec_t *cont1, mat__cont_rec_t *cont2, mat__cont_rec_t **res_cont_p,
                                        uint8_t same_orientation, uint8_t *connected);

MAT_API int32_t mat__cop_default_setup(mat__cop_setup_t *cop_setup);

/* The precision of setups that are filled from now on; accuracy is 1 for ultra-high and 0 for normal. */
MAT_API int32_t mat__cop_set_ultra_hi_prec(void);
MAT_API int32_t mat__cop_set_normal_prec(void);
MAT_API int32_t mat__cop_get_accuracy(int32_t *accuracy);
MAT_API int32_t mat__cop_set_accuracy(int32_t accuracy);

/* Frees the contours of a list of operands, and the list too when cont_op_alloc is given. */
MAT_API int32_t mat__cop_free(mat__cop_shape_t **cont_op_p, int32_t *num_cont_op_p, int32_t *cont_op_alloc);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__cop_shape_t) == 48 && offsetof(mat__cop_shape_t, op) == 40);
MAT_LAYOUT(sizeof(mat__cop_setup_t) == 64 && offsetof(mat__cop_setup_t, prec_a) == 48);
#endif

#endif
