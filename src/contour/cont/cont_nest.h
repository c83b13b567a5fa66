// Nesting of polygons: which lies in which.
#pragma once

#include "mat/cont.h"

// One polygon on its way into a contour.
struct mat__cont_poly_hdl_t {
    double area;    // of its box
    int32_t depth;  // polygons that contain it
    int32_t parent;
    mat__cont_rec_t *poly;  // a checked island
    mat__limits_t limits;
    uint8_t owned;  // this entry frees the polygon
    uint8_t dead;   // merged into another entry
};

// An entry of a polygon. Only an owned one frees it.
mat__cont_poly_hdl_t mat_cont_poly_hdl(mat__cont_rec_t *poly, uint8_t owned);

// Nests polygons. Where a list for them is given, pieces split off by shrinking are collected: then there is no contour,
// but a list of all polygons to nest anew, which the caller frees.
int32_t mat_cont_nest_polys(mat__cont_rec_t **poly_list, int32_t num_polys, int32_t max_shrink,
                            mat__cont_rec_t **cont_p, mat__cont_rec_t ***alt_poly_list_pt, int32_t *alt_num_p);

// Merges polygons that cross each other, directly or over others; the array may be replaced by another one.
int32_t mat_cont_merge_poly_hdls(mat__cont_poly_hdl_t **poly_hdl_arr_p, int32_t *num_hdls_p);
