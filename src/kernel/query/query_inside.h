// The old forms of the calls in query.h.
#pragma once

#include "kernel/query/query.h"

inline int32_t mat_query_point_in_outline(const mat__outline_t *outline, const mat__point_t *point, int32_t *inside) {
    bool is_inside = false;
    const int32_t status = mat_query_point_in_outline(*outline, *point, is_inside);
    *inside = is_inside;
    return status;
}
inline int32_t mat_query_on_curve(const mat__point_t *point, const mat__curve_t *curve, int32_t *on) {
    *on = mat_query_on_curve(*point, *curve);
    return 0;
}
inline int32_t mat_query_line_kind(const mat__line_t *line, int32_t *type) {
    *type = mat_query_line_kind(*line);
    return 0;
}
inline int32_t mat_query_curve_sense(const mat__curve_t *curve, const mat__cont_rec_t *poly, int32_t *type) {
    *type = mat_query_curve_sense(*curve, poly);
    return 0;
}
