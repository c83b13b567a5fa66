/* Single polygons: building, closing, measuring, simplifying. A polygon is a POLY record, its LIM and its edges; most
 * functions want one that was closed. Every function but mat__poly_reverse_edge returns a status, 0 for success. */
#ifndef MAT_POLY_H
#define MAT_POLY_H

#include "mat/cont.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Building ---- */

/* An empty polygon with room for n records; file and line are the caller's own. */
MAT_API int32_t mat__poly_create_fn(int32_t n, mat__cont_rec_t **poly_p, const char *file, int32_t line);
MAT_API int32_t mat__poly_free(mat__cont_rec_t *poly);

/* Appends chained edges, each given by its start; arcs over half a turn are split. *poly_p may move. */
MAT_API int32_t mat__poly_add_edges(mat__cont_rec_t **poly_p, mat__cont_rec_t *edges, int32_t n);
MAT_API int32_t mat__poly_add_edges_round(mat__cont_rec_t **poly_p, mat__cont_rec_t *edges, uint8_t round, uint8_t tie,
                                          int32_t n);
MAT_API int32_t mat__poly_add_mat_shapes(mat__cont_rec_t **poly_p, const mat__shape_t *shapes, int32_t n);

/* Whether shapes make a legal polygon, or a chain where open_ok is set. */
MAT_API int32_t mat__poly_check_shapes(const mat__shape_t *shapes, int32_t n, uint8_t open_ok, uint8_t *legal);
MAT_API int32_t mat__poly_check_shapes_tol(const mat__shape_t *shapes, int32_t n, uint8_t open_ok, uint8_t *legal,
                                           int32_t tol);

/* Ends the last edge at the first one's start and sets limits, top and direction. */
MAT_API int32_t mat__poly_close(mat__cont_rec_t *poly);
MAT_API int32_t mat__poly_close_round(mat__cont_rec_t *poly, uint8_t round);

/* Turns an island into a hole and back. */
MAT_API int32_t mat__poly_change_dir(mat__cont_rec_t *poly);
MAT_API void mat__poly_reverse_edge(mat__cont_rec_t *edge);

/* ---- Access and measures ---- */

MAT_API int32_t mat__poly_get_limits(const mat__cont_rec_t *poly, mat__limits_t *limits);
MAT_API int32_t mat__poly_get_nedges(const mat__cont_rec_t *poly, int32_t *nedge_p);
MAT_API int32_t mat__poly_get_edge(mat__cont_rec_t *poly, int32_t ne, mat__cont_rec_t **edge_p);
MAT_API int32_t mat__poly_recalc_limits(mat__cont_rec_t *poly);

/* The area is positive for a clockwise polygon. */
MAT_API int32_t mat__poly_calc_area(const mat__cont_rec_t *poly, double *area_p);
MAT_API int32_t mat__poly_calc_circumference(const mat__cont_rec_t *poly, double *circumference_p);

MAT_API int32_t mat__poly_is_convex(mat__cont_rec_t *poly, uint8_t *is_convex);
MAT_API int32_t mat__poly_is_convex_tol(mat__cont_rec_t *poly, double tol, uint8_t *is_convex);

/* The angle in radians inside the polygon where an edge starts. */
MAT_API int32_t mat__poly_get_internal_angle(mat__cont_rec_t *poly, int32_t cur_edge_num, double tol, double *angle_p);

/* Whether the polygon lies inside a stroke of half width tol along a diagonal of its box. */
MAT_API int32_t mat__poly_invisible(mat__cont_rec_t *poly, int32_t tol, uint8_t *ok_p);

/* Points where the polygon crosses itself, as an array for the caller to free; points may be null. */
MAT_API int32_t mat__poly_si(mat__cont_rec_t *poly, uint8_t first_only, mat__point_t **points, int32_t *numpt);

/* ---- Changing ---- */

/* Drops edges of almost no length and merges those that fold back. */
MAT_API int32_t mat__poly_filter_zero_length(mat__cont_rec_t *poly);

/* Splits arcs that sweep more than half a turn; *out_poly is null when there is none. */
MAT_API int32_t mat__poly_has_curves2split(const mat__cont_rec_t *poly, uint8_t *need_to_be_split);
MAT_API int32_t mat__poly_split_curve(const mat__cont_rec_t *in_poly, mat__cont_rec_t **out_poly, uint8_t *fixed_p);

MAT_API int32_t mat__poly_rotate_fi(mat__cont_rec_t *poly, const mat__point_t *pc, double fi);
MAT_API int32_t mat__poly_scale_surface(mat__cont_rec_t *poly, double scale_x, double scale_y, int32_t x, int32_t y);

/* Joins edges without loss, within a deviation, or by fitting arcs; the polygon is replaced. */
MAT_API int32_t mat__poly_simplify(mat__cont_rec_t **poly_p);
MAT_API int32_t mat__poly_simplify_dev_based(mat__cont_rec_t **poly_p, int32_t dev);
MAT_API int32_t mat__poly_simplify_and_smoothen(mat__cont_rec_t **poly_p, int32_t tol, int32_t factor,
                                                int32_t max_radius, int32_t mode);

/* The same for an open chain of shapes. */
MAT_API int32_t mat__poly_simplify_lines(mat__shape_t **shapes_p, int32_t *nshapes_p, int32_t dev);

/* Replaces arcs whose centre lies too far away, and rounds coordinates to a grid. */
MAT_API int32_t mat__poly_fix_poly_with_illegal_segments(mat__cont_rec_t **poly_p, int32_t tol, uint8_t *is_fixed_p);
MAT_API int32_t mat__poly_round_coord(mat__cont_rec_t *poly, double tol);

/* ---- Polygons as points ---- */

typedef struct mat__simple_t {
    mat__point_t *p; /* the first point stands again at the end */
    int32_t num_p;
} mat__simple_t;

MAT_API int32_t mat__poly_cont2simple(const mat__cont_rec_t *poly, mat__simple_t *simple_p);
MAT_API int32_t mat__poly_cont2simple_tol(const mat__cont_rec_t *poly, mat__simple_t *simple_p, double tol);
MAT_API int32_t mat__poly_break_curves(const mat__cont_rec_t *poly, double ratio, mat__cont_rec_t **seg_poly_p);

/* Points for a display, into the caller's growing array; arcs outside the limits are drawn coarsely. */
MAT_API int32_t mat__poly_gui_array(const mat__cont_rec_t *poly, uint8_t relative, const mat__trans_t *trans,
                                    double ratio, mat__point_t **points, int32_t *num, int32_t *alloc);
MAT_API int32_t mat__poly_gui_arraylim(const mat__cont_rec_t *poly, uint8_t relative, const mat__trans_t *trans,
                                       const mat__limits_t *limits, double ratio, mat__point_t **points, int32_t *num,
                                       int32_t *alloc);

/* ---- Lists of polygons ---- */

/* An empty list is all zero. */
MAT_API int32_t mat__poly_list_free(mat__poly_list_t *list, uint8_t free_polys);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__simple_t) == 16 && sizeof(mat__poly_list_t) == 24);
#endif

#endif
