// Converts polygons to points for a display. Arcs become chords, and points within a pixel of the previous one are
// dropped.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/memory.h"
#include "kernel/base/num.h"
#include "mat/trans.h"

static mat__point_t last_shown;  // of the array that is being filled, in any mode absolute

int32_t mat_poly_gui_add_point(uint8_t relative, const mat__trans_t *trans, double dev, mat__point_t **points,
                               int32_t *num, int32_t *alloc, const mat__point_t *point) {
    if (*num >= *alloc) {
        const int32_t capacity = sat_i32(int64_t{*num} + 200);
        mat__point_t *grown_points = RESIZE_ARRAY(*points, capacity);
        if (!grown_points) {
            FREE_ARRAY(*points);
            *points = nullptr;
            *num = *alloc = 0;
        }
        CHECK_AS(grown_points, "((ullong)(points) > 1000)");
        *points = grown_points;
        *alloc = capacity;
    }

    mat__point_t p = *point;
    if (trans) mat__trans_local2world_p(&p, trans);
    const int64_t dx = int64_t{p.x} - last_shown.x, dy = int64_t{p.y} - last_shown.y;
    const int32_t pixel = trunc_i32(std::min(dev, 254.0));
    if (*num > 0 && std::abs(dx) <= pixel && std::abs(dy) <= pixel) return 0;
    (*points)[*num] = relative && *num > 0 ? mat__point_t{sat_i32(dx), sat_i32(dy)} : p;
    ++*num;
    last_shown = p;
    return 0;
}

static bool is_in_view(const mat__curve_t &arc, double r, const mat__trans_t *trans, const mat__limits_t &box) {
    mat__point_t pc = arc.pc;
    if (trans) mat__trans_local2world_p(&pc, trans);
    const double reach = r + 1;
    return pc.x + reach >= box.x_min && pc.x - reach <= box.x_max && pc.y + reach >= box.y_min &&
           pc.y - reach <= box.y_max;
}

int32_t mat_poly_gui_add_arc(uint8_t relative, const mat__trans_t *trans, const mat__limits_t *box, double dev,
                             mat__point_t **points, int32_t *num, int32_t *alloc, const mat__cont_rec_t *edge) {
    mat__curve_t arc = edge->e.curve;
    double w, ang, sweep;
    TRY(mat__trans_curve_representation(0, &arc, &w, &ang, &sweep));
    const double r = w / 2;

    // The chord that stays within dev of the arc, between half a degree and an eighth of a turn.
    double chord_angle = MAT_PI / 4;
    if (r > 0 && 2 * dev <= r) {
        chord_angle = box && !is_in_view(arc, r, trans, *box) ? MAT_PI : std::acos(std::min((r - dev) / r, 1.0));
    }
    const double degree = 180 / MAT_PI;
    double *coords = nullptr;
    int32_t n = 0;
    TRY(mat__trans_break_arc_stat(arc.pc.x, arc.pc.y, w, w, ang * degree, sweep * degree,
                                  std::clamp(chord_angle * degree, 0.5, 45.0), &coords, &n));
    for (int32_t i = 0; i + 1 < n; i += 2) {
        const mat__point_t point = {round_i32(coords[i]), round_i32(coords[i + 1])};
        TRY(mat_poly_gui_add_point(relative, trans, dev, points, num, alloc, &point));
    }
    return 0;
}
