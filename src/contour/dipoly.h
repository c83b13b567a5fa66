// A polygon in doubles with an index of its edges, for searches of where it crosses itself.
#pragma once

#include "mat/poly.h"
#include "vez/lowlevel.h"

struct mat__dedge_t {
    mat__limits_t lim;
    int32_t type;  // MAT_SHAPE_SEG or MAT_SHAPE_CURVE
    mat__dpoint_t ps, pe;
    union {
        struct {
            mat__dpoint_t pc;
            mat__arc_flags_t flags;
        } arc;            // ps, pe, pc and flags make a mat__dcurve_t
        mat__seg_t iseg;  // the exact segment
    } u;
    int32_t len;
    double cum_len;  // of all edges before this one
};
static_assert(sizeof(mat__dedge_t) == 96);

struct mat__dipoly_t {
    uint32_t index_id;  // 0 when there are few edges
    int32_t nedge;
    double total_len;
    mat__dedge_t *edge;
    mat__limits_t lim;
    vez__sort_ind_list_t cand;  // what index searches found
    const mat__cont_rec_t *poly;
};

int32_t mat_dipoly_init(mat__dipoly_t *dpoly);
int32_t mat_dipoly_build(mat__dipoly_t *dpoly, const mat__cont_rec_t *poly);
int32_t mat_dipoly_free(mat__dipoly_t *dpoly);

// Partners of an edge that come after it; edges by a box, and by a box of cells.
int32_t mat_dipoly_find_after(mat__dipoly_t *dpoly, int32_t cur, vez__sort_ind_list_t *resp);
int32_t mat_dipoly_find_edge(mat__dipoly_t *dpoly, const mat__limits_t *lim);
int32_t mat_dipoly_find_box(mat__dipoly_t *dpoly, int32_t x0, int32_t y0, int32_t x1, int32_t y1);
int32_t mat_dipoly_remove_edge(mat__dipoly_t *dpoly, int32_t i);
int32_t mat_dipoly_int_edges(const mat__dedge_t *de1, const mat__dedge_t *de2, mat__ip_t *ip, int32_t append);
int32_t mat_dipoly_is_end(const mat__dedge_t *de, const mat__dpoint_t *dpt, uint8_t *is_end);
int32_t mat_dipoly_self_int(mat__dipoly_t *dpoly, uint8_t first_only, mat__ip_t *ip);
int32_t mat_dipoly_edge2shape(const mat__dedge_t *edge, mat__shape_t *shape);

// The points where a polygon crosses itself, for callers that need no copy in doubles of their own.
int32_t mat_dipoly_crossings_of(const mat__cont_rec_t *poly, uint8_t first_only, mat__ip_t *ip);
