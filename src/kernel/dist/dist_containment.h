// Tells whether the polygons of a contour lie inside or outside another shape, by their first vertices. Where no
// boundaries cross, one vertex decides for the whole polygon.
#pragma once

#include "kernel/base/box_tree.h"
#include "kernel/base/check.h"
#include "kernel/query/query.h"

inline int32_t mat_dist_point_in_outline(const mat__outline_t &outline, const mat__point_t &point, bool &is_inside) {
    return mat_query_point_in_outline(outline, point, is_inside);
}

// A point that a shape shares with a contour when it covers some of its polygons whole: the shape's closest point, or,
// where that one isn't known to lie on the copper, a point of the contour in the shape.
inline mat__point_t mat_dist_common_point(const mat__cont_rec_t *cont, const mat__point_t &of_shape,
                                          const mat__point_t &of_cont) {
    int32_t is_on_copper = 0;
    const int32_t status = mat__query_point_in_cont(cont, &of_shape, &is_on_copper);
    return status == 0 && is_on_copper ? of_shape : of_cont;
}

struct mat_dist_sides_t {
    bool first = false;   // whether the first polygon lies inside
    bool differ = false;  // whether another one lies on the other side
    int32_t asked = 0;

    // Asks is_inside(point, answer), which returns a status, for up to `most` polygons, or until the answers differ.
    template <class IsInside>
    int32_t ask(const mat_polys_t &polys, IsInside &&is_inside, int32_t most = MAT_FAR) {
        constexpr int32_t DONE = -1;  // ends the walk
        const int32_t status = polys.each([&](const mat__cont_rec_t *poly) {
            if (asked == most || differ) return DONE;
            if (poly->e.poly.nedge < 1) return 0;
            CHECK_AS(is_edge_rec(poly[2]), "((rec)->flags.type) != ((rec)->flags.type)", MAT_DIST_ERR_ARGUMENT);
            bool answer;
            TRY(is_inside(start_of(poly[2]), answer));
            if (asked++ == 0) first = answer;
            differ = answer != first;
            return 0;
        });
        return status == DONE ? 0 : status;
    }
};
