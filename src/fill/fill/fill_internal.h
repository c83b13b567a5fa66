// What all methods of filling share: setups, the choice of apertures, and the list of strokes.
#pragma once

#include "kernel/base/check.h"
#include "mat/fill.h"

// ---- Setups (fill_setup.cpp) ----

// The setups of operations that take none from the host.
extern const mat__fill_setup_t default_fill_setup, metric_fill_setup;

// While this is set, quantised apertures are snapped to the metric grid of 200 units as well.
extern bool round_in_metric;

// The multiple of 200 toward zero from a value, and that plus 200.
void mat_fill_grid200(int32_t value, int32_t *lo, int32_t *hi);

// Snaps the aperture limits inward and the overlap upward to the metric grid, unless the resolution is that grid.
void mat_fill_setup_round_metric(mat__fill_setup_t *setup);

// ---- Apertures (fill_setup.cpp): half widths, for a mat__cap_t ----

// The directions of quantisation. -2 and 2 are accepted for down and up too.
constexpr int32_t MAT_FILL_DOWN = -1, MAT_FILL_NEAREST = 0, MAT_FILL_UP = 1;

// A value rounded to the setup's grid and then limited to the cap's range. A setup that breaks its limits fails.
int32_t mat_fill_aperture_quantise(int32_t *r, int32_t dir, int32_t value, int32_t cap, const mat__fill_setup_t *setup);
int32_t mat_fill_aperture_quantise_ext(int32_t *r, int32_t dir, int32_t value, int32_t cap,
                                       const mat__fill_setup_t *setup);

// The smallest aperture of a setup.
int32_t mat_fill_aperture_min_setup(int32_t *r, int32_t cap, const mat__fill_setup_t *setup);

// ---- Strokes (fill_lines.cpp) ----

// These append to a record that was constructed with some capacity, and refuse one without arrays.
int32_t mat_fill_add_line(mat__point_t ps, mat__point_t pe, int32_t r, int32_t cap, mat__fill_lines_t *fill_lines);
int32_t mat_fill_add_arc(mat__point_t ps, mat__point_t pc, mat__point_t pe, bool cw, int32_t r, int32_t cap,
                         mat__fill_lines_t *fill_lines);

// Appends a line or arc shape, also to a record without arrays. Lack of memory gives MAT_UTIL_ERR_MEMORY.
int32_t mat_fill_add_shape(const mat__shape_t &stroke, mat__fill_lines_t &fill_lines);

// ---- Methods ----

int32_t mat_fill_own(const mat__cont_rec_t *contour, mat__fill_lines_t &fill_lines, const mat__fill_setup_t &setup);
int32_t mat_fill_quelm(const mat__cont_rec_t *contour, mat__fill_lines_t &fill_lines, const mat__fill_setup_t &setup);
