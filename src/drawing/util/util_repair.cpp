// Contours freed of self-intersections, and rebuilt from their polygons.
#define MAT_MODULE "mat/mat_util"
#include <tuple>

#include "contour/cont/cont_internal.h"
#include "drawing/box_index.h"
#include "drawing/util/util_internal.h"
#include "mat/blaze.h"
#include "mat/query.h"
#include "mat/sip.h"

namespace {

constexpr int32_t SHRINK = 100;        // units; the least distance by which an enlargement moves an outline
constexpr int32_t FINE_ACCURACY = 40;  // units; it selects the finest pixel of the raster engine

// Sorts polygons so that what lies in a later one follows it, the larger polygons first. A hole is thus cut before the
// islands in it are added. The others keep their order.
int32_t outer_first(const mat_vector<mat__cont_rec_t *> &polys, mat_vector<const mat__cont_rec_t *> &sorted) {
    mat_vector<mat__limits_t> boxes;
    for (const mat__cont_rec_t *poly : polys)
        boxes.push_back(box_of(poly));
    mat_box_index index;
    TRY(index.build(boxes));

    mat_vector<std::tuple<int32_t, double, int32_t>> order;  // the last polygon around each, minus its size, its number
    mat_vector<int32_t> nearby;
    for (int32_t i = 0; i < std::ssize(polys); ++i) {
        int32_t last_around = i;
        TRY(index.find(boxes[i], nearby));
        for (auto j = std::upper_bound(nearby.begin(), nearby.end(), i); j != nearby.end(); ++j) {
            if (!box_holds(boxes[*j], boxes[i]) || box_holds(boxes[i], boxes[*j])) continue;
            int32_t inside = 0;
            TRY(mat__query_point_in_cont_poly(polys[*j], &start_of(polys[i][2]), &inside));
            if (inside) last_around = *j;
        }
        order.emplace_back(last_around, -area_of(boxes[i]), i);
    }
    std::sort(order.begin(), order.end());
    for (const auto &[last_around, size, i] : order)
        sorted.push_back(polys[i]);
    return 0;
}

// The holes are turned only after the operation, which gets turned copies, so that a failure changes nothing.
int32_t rebuild(mat__cont_rec_t *&cont) {
    const mat_vector<mat__cont_rec_t *> polys = polys_of(cont);
    mat_cont_holder result;
    if (polys.size() >= 2) {
        mat_vector<const mat__cont_rec_t *> sorted;
        mat_operands operands;
        TRY(outer_first(polys, sorted));
        for (const mat__cont_rec_t *poly : sorted)
            TRY(mat_cont_add_operand(poly, operands));
        TRY(operands.combine(result));
    }
    for (mat__cont_rec_t *poly : polys) {
        if (!is_island(poly)) TRY(mat__poly_change_dir(poly));
    }
    if (result) cont = result.release();
    return 0;
}

// Of a shared contour a copy is rebuilt, so that the others keep their holes.
int32_t rebuild_copy(mat__cont_rec_t *&cont) {
    mat_cont_holder copy;
    TRY(mat_cont_copy_records(cont, 0, copy));
    mat__cont_rec_t *rebuilt = copy;
    TRY(rebuild(rebuilt));
    if (rebuilt == copy) copy.release();
    cont = rebuilt;
    return 0;
}

}  // namespace

int32_t mat__util_sip_fix(mat__cont_rec_t **cont_p, uint8_t *found) {
    CHECK(IS_PTR(cont_p));

    uint8_t crosses = 0, fixed = 0;
    TRY(mat__sip_find_self_inter(*cont_p, &crosses));
    if (IS_PTR(found)) *found = crosses;
    if (!crosses) return 0;

    TRY(mat__sip_fix_by_enlarge(cont_p, SHRINK, &fixed));
    if (!fixed) TRY(mat__sip_fix(cont_p, nullptr, &fixed));
    if (IS_PTR(found)) return mat__sip_find_self_inter(*cont_p, found);
    if (fixed) return 0;
    // mat__blaze_clean alone would make a hole of what a polygon runs around twice.
    uint8_t still_crosses = 0;
    TRY(mat__sip_fix_tol(cont_p, FINE_ACCURACY, &still_crosses));
    return still_crosses ? mat__blaze_clean(cont_p, FINE_ACCURACY) : 0;
}

int32_t mat__util_rebuild_cont(mat__cont_rec_t **cont_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p));

    return mat_no_throw(MAT_UTIL_ERR_MEMORY,
                        [&] { return mat_cont_is_shared(*cont_p) ? rebuild_copy(*cont_p) : rebuild(*cont_p); });
}
