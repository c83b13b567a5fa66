// The polygons of a contour that lie near a box, found through its hole index where it has one.
#pragma once

#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "vez/midlevel.h"

// The record indices of the holes of the first island whose cells meet those of a box, ascending. One for each use,
// kept from call to call.
struct mat_near_holes_t {
    mat_ind_list list;

    int32_t find(const mat__cont_rec_t *cont, const mat__limits_t &box) {
        if (const int32_t status = list.empty(10, 100)) return status;
        const mat_cells_t cells = cells_of(box);
        return vez__2d_find(cont->e.hdr.h_ind_id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &list);
    }
    const int32_t *begin() const { return list.ind; }
    const int32_t *end() const { return list.ind + list.num; }
};

inline bool has_hole_index(const mat__cont_rec_t *cont) {
    return IS_IND_INH(cont) && has_poly_at(cont, 2);
}

// Whether the index covers all holes: it knows only those of the first island, and here there is no other.
inline bool is_indexed_plane(const mat__cont_rec_t *cont) {
    return has_hole_index(cont) && cont[2].e.poly.next_isl == -1;
}

// Where the polygons begin that the hole index doesn't cover: further islands, and what was added behind them.
inline int32_t behind_first_island(const mat__cont_rec_t *cont) {
    const int32_t next = cont[2].e.poly.next_isl;
    return next > 2 && next < cont->e.hdr.nrec ? next : cont->e.hdr.nrec;
}

// The polygons of a contour, or the one alone. With its near holes given, an indexed contour leaves out the others.
struct mat_polys_t {
    const mat__cont_rec_t *cont;
    const mat_near_holes_t *near_holes = nullptr;

    // Calls visit(poly), which returns a status, in record order; the first failure ends the walk.
    template <class Visit>
    int32_t each(Visit &&visit) const {
        int32_t status = 0;
        auto go_on = [&](const mat__cont_rec_t *poly, int32_t) { return (status = visit(poly)) == 0; };
        if (!near_holes) {
            each_poly(cont, go_on);
            return status;
        }
        const int32_t behind = behind_first_island(cont);
        if (!go_on(cont + 2, 2)) return status;
        for (const int32_t hole : *near_holes) {
            if (hole <= 2 || hole >= behind || !has_poly_at(cont, hole)) continue;
            if (!go_on(cont + hole, hole)) return status;
        }
        each_poly_between(cont, behind, cont->e.hdr.nrec, go_on);
        return status;
    }
};
