// Contours: the parts of the module, and what its files share.
//
// A contour is one array of records: a header, the box of all, then one polygon after the other, each with its own box
// and its edges. Islands run clockwise, holes counter-clockwise.
//
//     part        files (cont_*.cpp)                 what is true after it
//     records     store, access, trans, split_arcs   The header knows how many records there are, every polygon is
//                                                    closed, and the box of the contour holds those of all.
//     creation    from_shape, from_arc, from_edges,  A shape is one clockwise polygon; a ring has a hole besides.
//                 join_lines
//     nesting     nest*, reorder                     Polygons that all came as islands are the islands and holes of one
//                                                    contour.
//     order       order, islands                     The holes in an island stand behind it, the islands are chained,
//                                                    and the holes of a large plane have an index.
//     edits       hole_edit, indexed_edit, clean     The order and the index still hold, or both are given up.
//     questions   lookup, recognise, cover_rect,     The contour is as it was.
//                 inner_limits, pins, validate, hull
//
// cont_order.h declares what keeps the order, cont_nest.h the entries of the nesting. Many questions about one polygon
// or one contour are answered by cont_point_index.h and cont_prepared.h.
#pragma once

#include "kernel/base/records.h"
#include "mat/cont.h"
#include "mat/dist.h"

class mat_operands;
struct mat_cont_holder;

// Conditions that recur in the checks of this module. Like those of check.h they stand in the log as they expand.
#define IS_INH(c) ((c)->e.hdr.flags.is_inh)
#define IS_ISLAND(p) ((p)->e.poly.flags.is_island)
#define NREC(c) ((c)->e.hdr.nrec)

// A copy with spare capacity and without the hole index. Unlike mat__cont_dup_fn it keeps every record index.
int32_t mat_cont_copy_records(const mat__cont_rec_t *cont, int32_t spare, mat_cont_holder &copy);

// Whether a contour or polygon has several holders. A polygon inside a contour counts as having one.
bool mat_cont_is_shared(const mat__cont_rec_t *cont);

// Call this before changing a contour or polygon in place whose pointer the caller passed by address. Where others hold
// it too, the pointer is moved to a copy with the same record indices and a hole index of its own, and theirs stays as
// it was.
int32_t mat_cont_unshare(mat__cont_rec_t *&cont);

// Whether a record is one of a contour's, or of a polygon's alone.
bool mat_cont_is_part_of(const mat__cont_rec_t *rec, const mat__cont_rec_t *cont);

struct mat_cont_counts_t {
    int32_t islands = 0, holes = 0, edges = 0;
    int32_t polys() const { return islands + holes; }
};

inline mat_cont_counts_t mat_cont_counts(const mat__cont_rec_t *cont) {
    mat_cont_counts_t counts;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        ++(is_island(poly) ? counts.islands : counts.holes);
        counts.edges += poly->e.poly.nedge;
    });
    return counts;
}

// The only polygon of a contour, or null.
inline const mat__cont_rec_t *mat_cont_only_poly(const mat__cont_rec_t *cont) {
    const mat__cont_rec_t *first = nullptr, *second = nullptr;
    const auto visit = [&](const mat__cont_rec_t *poly, int32_t) {
        (first ? second : first) = poly;
        return !second;
    };
    if (cont) each_poly(cont, visit);
    return second ? nullptr : first;
}

// mat__dist between two contours or polygons. A bound is given in `dist`.
inline int32_t mat_cont_dist(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t mode,
                             mat__dist_t &dist) {
    const mat__shape_t shape1 = cont_shape(cont1), shape2 = cont_shape(cont2);
    return mat__dist(&shape1, &shape2, &dist, mode);
}

// A copy of an island, or the island that would fill a hole.
int32_t mat_cont_copy_as_island(const mat__cont_rec_t *poly, mat_cont_holder &island);

// Adds a polygon to the operands that make up a contour: an island is united with them, and a hole subtracted. Throws
// when there is no memory.
int32_t mat_cont_add_operand(const mat__cont_rec_t *poly, mat_operands &operands);

// Appends a copy of the contour's own polygon at a record index.
int32_t mat_cont_append_poly_at(int32_t poly_ind, mat__cont_rec_t *&cont);

// mat__cont_add_phys_poly for edits that keep the inherited order and its index valid themselves.
int32_t mat_cont_append_poly_keep(const mat__cont_rec_t *poly, mat__cont_rec_t *&cont);

// Recomputes the limits of the listed polygons (null: of all) and of the contour.
int32_t mat_cont_recalc_limits(mat__cont_rec_t *cont, mat__cont_rec_t **polys, int32_t n);

// Enters the holes of an indexed contour again after they moved; with further islands the index is given up.
int32_t mat_cont_refill_hole_index(mat__cont_rec_t *cont);

// Whether a polygon is small by a mode of mat__cont_clean_holes. In mode 2 an area of exactly size squared counts as
// small only with `or_equal`.
int32_t mat_cont_is_small_poly(const mat__cont_rec_t *poly, int64_t size, int64_t mode, bool or_equal, bool &is_small);

// Whether any polygon has an arc of more than half a turn.
int32_t mat_cont_needs_curve_split(const mat__cont_rec_t *cont, bool &needs_split);

// How the boxes of two polygons lie to each other. Equal ones lie in each other.
enum mat_cont_box_relation_t : int32_t {
    MAT_CONT_BOX_IN_SECOND = 122,
    MAT_CONT_BOX_HOLDS_SECOND = 123,
    MAT_CONT_BOX_APART = 124  // or crossing
};
mat_cont_box_relation_t mat_cont_poly_box_relation(const mat__cont_rec_t *first, const mat__cont_rec_t *second);
