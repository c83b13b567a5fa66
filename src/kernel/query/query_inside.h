// Where points lie: in outlines and chains of edges, on arcs and segments.
#pragma once

#include "mat/query.h"

int32_t mat_query_point_in_outline(const mat__outline_t *outline, const mat__point_t *point, int32_t *inside);

// Whether an arc runs past a point of its circle. The exported tests compare coordinates. An end that rounding took off
// the circle then hides the flat stretch beside it, of a thousand units and more on a large circle; here the direction
// from the centre counts too.
int32_t mat_query_on_curve(const mat__point_t *point, const mat__curve_t *curve, int32_t *on);
int32_t mat_query_on_dcurve(const mat__dpoint_t *dpt, const mat__dcurve_t *dcurve, int32_t *on);

// How often the ray from a point crosses a chain of segments and curves, and whether the point lies on it.
int32_t mat_query_dpoint_in_dshapes(const mat__dpoint_t *dpt, mat__dshape_t *dshapes, int32_t n, uint32_t *crossings,
                                    uint8_t *on_boundary);

// (pe.y differs from ps.y) + 2 (pe.x differs from ps.x): 0 a point, 1 vertical, 2 horizontal, 3 slanted.
int32_t mat_query_seg_kind(const mat__seg_t *seg, int32_t *type);
int32_t mat_query_line_kind(const mat__line_t *line, int32_t *type);

// The arc's clockwise bit on an island, its inverse on a hole.
int32_t mat_query_curve_sense(const mat__curve_t *curve, const mat__cont_rec_t *poly, int32_t *type);

// An arc cut to a short sweep from its start, and a shape's arc cut to a largest sweep at its end or start.
int32_t mat_query_curve_tail(mat__curve_t *curve, mat__point_t *end);
int32_t mat_query_curve_cut(const mat__shape_t **shape_p, mat__shape_t *buffer, uint32_t mode, double largest);

// Directions on the clock scale of 0 to 12 in which an edge starts and ends; kind 3 is a segment, 4 an arc.
int32_t mat_query_edge_clock_dirs(int32_t kind, double ps_x, double ps_y, double pe_x, double pe_y, double pc_x,
                                  double pc_y, int32_t cw, double *start_dir, double *end_dir);
int32_t mat_query_dpoint_on_dseg(const mat__dpoint_t *dpt, const mat__dseg_t *dseg, int32_t *on);
