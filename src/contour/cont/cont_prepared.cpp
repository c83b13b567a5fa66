// The answers of a prepared contour. Small contours and the first few questions don't pay for a tree.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_prepared.h"

#include "contour/cont/cont_internal.h"
#include "mat/query.h"

constexpr int32_t FEW_RECORDS = 32;  // up to this many, a scan is as fast as a tree
constexpr int32_t FEW_QUESTIONS = 8;

// Whether no edge comes near a box. False also while there is no tree yet.
bool mat_region::is_clear_of(const mat__limits_t &other) {
    if (rec_count(cont) <= FEW_RECORDS || (asked <= FEW_QUESTIONS && ++asked <= FEW_QUESTIONS)) return false;
    if (edges.empty()) edges.build_of_edges({cont}, [](const mat_box_tree::item_t &) { return true; });
    const mat__limits_t around = grown_box(other, MAT_REGION_NEAR + ARC_SLACK);
    bool is_clear = true;
    edges.search(
        [&](const mat__limits_t &close, const mat__limits_t &) { return is_clear && boxes_meet(close, around); },
        [&](const mat_box_tree::item_t &) { is_clear = false; });
    return is_clear;
}

// The few polygons whose boxes may hold the point come from the hole index of a plane, or else from a tree. Each gets
// its bands when it is first asked, so a few questions about a plane never walk over all of its holes.
int32_t mat_region::holds(const mat__point_t &point, int32_t *inside) {
    const mat__cont_rec_t *only = mat_cont_only_poly(cont);
    if (!only && rec_count(cont) <= FEW_RECORDS) return mat__query_point_in_cont(cont, &point, inside);

    int32_t polys_around = 0;
    const auto ask = [&](const mat__cont_rec_t *poly) {
        if (IS_CHECKED_POLY(poly) && !box_holds(box_of(poly), point)) return 0;
        int32_t is_inside;
        TRY(bands.try_emplace(poly, poly).first->second.holds(point, &is_inside));
        polys_around += is_inside;
        return 0;
    };
    int32_t status = 0;
    if (only) {
        status = ask(only);
    } else if (is_indexed_plane(cont)) {
        static mat_near_holes_t near_holes;
        TRY(near_holes.find(cont, box_around(point)));
        status = mat_polys_t{cont, &near_holes}.each(ask);
    } else {
        if (polys.empty()) polys.build_of_polys({cont});
        polys.search([&](const mat__limits_t &close, const mat__limits_t &) { return box_holds(close, point); },
                     [&](const mat_box_tree::item_t &item) { status = status ? status : ask(item.rec); });
    }
    *inside = polys_around & 1;
    return status;
}

// The other one lies clear of every edge here, so one of its points decides for the whole.
int32_t mat_region::measure_clear(mat_region &other, int32_t inclusion, mat__dist_t *d) {
    const mat__cont_rec_t *first = nullptr;
    each_poly(other.cont, [&](const mat__cont_rec_t *poly, int32_t) { return (first = poly, false); });
    int32_t is_inside = 0;
    if (first) TRY(holds(start_of(first[2]), &is_inside));
    if (is_inside) *d = {{}, {}, -MAT_FAR, 0, inclusion};
    return 0;
}

int32_t mat_region::relate(mat_region &a, mat_region &b, int32_t mode, mat__dist_t *d) {
    const int32_t bound = d->dist;
    *d = {{}, {}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    if (!boxes_meet(grown_box(a.box(), MAT_REGION_NEAR), b.box())) return 0;
    if (b.is_clear_of(a.box())) return b.measure_clear(a, MAT_DIST_INC_1_IN_2, d);
    if (a.is_clear_of(b.box())) return a.measure_clear(b, MAT_DIST_INC_2_IN_1, d);

    d->dist = bound;
    return mat_cont_dist(a.cont, b.cont, mode, *d);
}
