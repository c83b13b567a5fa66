/*
 * Records as text, for a developer who wants to look at them or to replay a computation.
 *
 * Dumps are appended to "C:/tmp/mat_debug.out", and records are read from "C:/tmp/mat_debug.in", which has the same
 * format. The folder must exist; outside Windows it is a folder "C:" below the working directory. A file that cannot
 * be opened or written gives MAT_DEBUG_ERR_ARGUMENT, and so does an output file that is a link.
 */
#ifndef MAT_DEBUG_H
#define MAT_DEBUG_H

#include "mat/dist.h"
#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Dumps every record of a contour or bare polygon, with lengths in units and in inches. Null is dumped as
 * "NULL POINTER". */
MAT_API int32_t mat__debug_write_cont(const mat__cont_rec_t *cont);

/* The same as mat__debug_write_cont with millimetres in place of inches; they carry the inch mark all the same. */
MAT_API int32_t mat__debug_write_cont_mm(const mat__cont_rec_t *cont);

/* Dumps a shape, or "NULL POINTER". The points of a MAT_SHAPE_POLY are left out. */
MAT_API int32_t mat__debug_write_shape(const mat__shape_t *shape);

/* Dumps a distance result, or "NULL POINTER". */
MAT_API int32_t mat__debug_write_dist(const mat__dist_t *dist);

/* Dumps a set of intersection points, or "NULL POINTER". */
MAT_API int32_t mat__debug_write_int(const mat__ip_t *ip);

/* Appends the line "MEMO - " with the text, which must not be null. */
MAT_API int32_t mat__debug_write_memo(const char *text);

/* Reads the first contour or bare polygon of the input file; the caller frees it with mat__cont_free. It has no hole
 * index. A file without any gives null and the status 0. Records that are missing, or counts and record numbers that
 * do not fit, give MAT_DEBUG_ERR_ARGUMENT and leave *cont_p untouched. The geometry is not validated. */
MAT_API int32_t mat__debug_read_cont(mat__cont_rec_t **cont_p);

/* Reads the first shape of the input file; the caller frees the contour of a MAT_SHAPE_CONT with mat__cont_free. The
 * shape is all zero after a failure, and also, with the status 0, when the file has none. A MAT_SHAPE_POLY cannot be
 * read. */
MAT_API int32_t mat__debug_read_shape(mat__shape_t *shape);

/* Reads the first two shapes of the input file and dumps their mat__dist in DIST_MODE_FULL. */
MAT_API int32_t mat__debug_dist(void);

/* Reads the first two shapes of the input file and dumps the points that mat__int finds for them. */
MAT_API int32_t mat__debug_int(void);

/* Logs the numbers of records, segments, curves, islands and holes of a contour or closed polygon, and the edge counts
 * of the polygons with the most curves and the most segments. */
MAT_API int32_t mat__debug_analyze_cont(const mat__cont_rec_t *cont);

/* A self-test of mat__query_pt_in_curve with 32 million queries, which takes seconds. Wrong answers are counted in
 * the log and do not change the status. */
MAT_API int32_t mat__debug_check_pt_in_curve(void);

/* The same self-test in doubles. Mode 0 tests mat__query_dpt_in_dcurve, mode 1 mat__query_dpt_in_dcurve_acc, and any
 * other mode compares the two with each other. Some mismatches next to the rounded ends of the arcs are normal. */
MAT_API int32_t mat__debug_check_dpt_in_dcurve(int32_t mode);

#ifdef __cplusplus
}
#endif

#endif
