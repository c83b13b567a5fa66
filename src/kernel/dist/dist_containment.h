// Classifies the polygons of a contour as inside or outside another shape by their first vertices. Where no boundaries
// cross, that decides for the whole polygon.
#pragma once

#include "kernel/base/box_tree.h"

struct mat_sides_t {
    int32_t first = 0;  // the answer for the first polygon
    bool differ = false;
    int32_t asked = 0;

    // is_inside(point, answer) returns a status. The walk ends with the first answer that differs.
    template <class IsInside>
    int32_t ask(const mat_polys_t &polys, IsInside &&is_inside, int32_t most = MAT_FAR) {
        const int32_t status = polys.each([&](const mat__cont_rec_t *poly) {
            if (asked == most || differ) return DONE;
            if (poly->e.poly.nedge < 1) return 0;
            CHECK_AS(is_edge_rec(poly[2]), "((rec)->flags.type) != ((rec)->flags.type)", MAT_DIST_ERR_ARGUMENT);
            int32_t inside;
            TRY(is_inside(poly[2].e.seg.ps, &inside));
            if (asked++ == 0) first = inside;
            differ = (inside != 0) != (first != 0);
            return 0;
        });
        return status == DONE ? 0 : status;
    }

private:
    static constexpr int32_t DONE = -1;
};
