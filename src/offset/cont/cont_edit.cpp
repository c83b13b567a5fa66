// Local edits of a contour: a corner moved, an edge changed, a vertex removed, an edge split.
#define MAT_MODULE "mat/mat_cont"
#include "offset/cont/cont_edit.h"

#include "contour/cont/cont_internal.h"
#include "contour/poly/poly_internal.h"
#include "kernel/base/arc.h"
#include "mat/cont_offset.h"

namespace {

// Changes the counts after a polygon has gained or lost an edge record.
void count_edges(mat__cont_rec_t *cont, mat__cont_rec_t *poly, int32_t more) {
    poly->e.poly.nedge += more;
    if (IS_CONT(cont)) cont->e.hdr.nrec += more;
}

// Edits the polygon that has an edge at the record index nr. change(edit) works on the copy and returns a status.
template <class Change>
int32_t edit_poly(mat__cont_rec_t **cont_p, int32_t nr, Change &&change) {
    CHECK(IS_PTR(cont_p));
    int32_t poly_ind;
    TRY(mat_cont_poly_of_edge(*cont_p, nr, poly_ind));

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&] {
        mat_cont_edit_t edit;
        TRY(mat_cont_copy_records(*cont_p, 0, edit.copy));
        edit.old_poly = *cont_p + poly_ind;
        edit.poly = edit.copy.cont + poly_ind;
        const int32_t status = change(edit);
        return status ? status : mat_cont_apply_edit(*cont_p, edit);
    });
}

// Whether the record `next` is the edge that follows the record `nr` in the edited polygon.
bool is_followed_by(const mat_cont_edit_t &edit, int32_t nr, int32_t next) {
    const mat__cont_rec_t *cont = edit.copy;
    const int32_t poly_ind = static_cast<int32_t>(edit.poly - cont);
    if (nr < poly_ind + 2 || nr >= poly_ind + rec_count(edit.poly)) return false;
    return neighbour_of_edge(cont, poly_ind, nr, true) == next && is_edge_rec(cont[nr]) && is_edge_rec(cont[next]) &&
           same_point(end_of(cont[nr]), start_of(cont[next]));
}

// ---- Moving a corner ----

// An arc whose ends have been brought together reads as a full circle, or has found no centre that fits them.
bool has_collapsed(const mat__cont_rec_t &old_edge, const mat__cont_rec_t &edge) {
    if (is_seg(edge)) return false;
    const auto is_closed = [](const mat__cont_rec_t &e) {
        return chebyshev_dist(start_of(e), end_of(e)) < MAT_VEC_JOINT_TOL;
    };
    const mat__curve_t &arc = edge.e.curve;
    return (is_closed(edge) && !is_closed(old_edge)) ||
           std::fabs(point_dist(arc.ps, arc.pc) - point_dist(arc.pe, arc.pc)) > ARC_SLACK;
}

int32_t move_corner(mat_cont_edit_t &edit, int32_t nr1, int32_t nr2, const mat__point_t &point) {
    if (is_followed_by(edit, nr2, nr1)) std::swap(nr1, nr2);
    CHECK(is_followed_by(edit, nr1, nr2));

    mat__cont_rec_t &before = edit.copy.cont[nr1], &after = edit.copy.cont[nr2];
    edit.old_edges = {before, after};
    before.e.seg.pe = after.e.seg.ps = point;
    TRY(mat_poly_recentre_edge(&before));
    TRY(mat_poly_recentre_edge(&after));
    if (has_collapsed(edit.old_edges[0], before) || has_collapsed(edit.old_edges[1], after))
        return MAT_CONT_ERR_REFUSED;
    edit.new_edges = {before, after};
    return 0;
}

// ---- Changing an edge ----

bool is_same_edge(const mat__cont_rec_t &a, const mat__cont_rec_t &b) {
    if (a.flags.type != b.flags.type) return false;
    if (!same_point(start_of(a), start_of(b)) || !same_point(end_of(a), end_of(b))) return false;
    return is_seg(a) || (same_point(a.e.curve.pc, b.e.curve.pc) && a.e.curve.flags.cw == b.e.curve.flags.cw);
}

int32_t change_edge(mat_cont_edit_t &edit, int32_t nr, int32_t type, bool cw, const mat__point_t &pc, bool &changed) {
    mat__cont_rec_t &edge = edit.copy.cont[nr];
    const mat__point_t ps = start_of(edge), pe = end_of(edge);
    CHECK(ps.x != MAT_FAR && ps.y != MAT_FAR && pe.x != MAT_FAR && pe.y != MAT_FAR);

    const mat__cont_rec_t wanted = type == MAT_CONT_TYPE_SEG ? seg_rec(ps, pe) : curve_rec(ps, pe, pc, cw);
    changed = !is_same_edge(edge, wanted);
    edit.old_edges = {edge};
    if (changed) edge = wanted;
    edit.new_edges = {edge};
    return 0;
}

// ---- Removing a vertex ----

// The one edge that replaces two consecutive ones.
int32_t join_edges(const mat__cont_rec_t &before, const mat__cont_rec_t &after, mat__cont_rec_t &joined) {
    const mat__point_t ps = start_of(before), pe = end_of(after);
    if (is_seg(before) && is_seg(after)) {
        CHECK(!same_point(ps, pe));
        joined = seg_rec(ps, pe);
        return 0;
    }
    // An arc and a segment count as that arc twice.
    const mat__curve_t &a = (is_arc(before) ? before : after).e.curve, &b = (is_arc(after) ? after : before).e.curve;
    if (a.flags.cw != b.flags.cw) return MAT_CONT_ERR_OPPOSITE_ARCS;
    joined = curve_rec(ps, pe, int_midpoint(a.pc, b.pc), a.flags.cw);
    return mat_poly_recentre_edge(&joined);
}

// Two edges bound an area only when one of them is an arc.
bool can_lose_vertex(const mat__cont_rec_t *poly) {
    const int32_t nedge = poly->e.poly.nedge;
    return nedge > 3 || (nedge == 3 && std::ranges::any_of(edges_of(poly), is_arc));
}

int32_t remove_vertex(mat_cont_edit_t &edit, const mat__cont_corner_t &corner) {
    if (!can_lose_vertex(edit.poly)) return MAT_CONT_ERR_TOO_FEW_EDGES;
    mat__cont_rec_t *cont = edit.copy;
    const auto &before = corner.a[corner.a[0].is_start ? 1 : 0], &after = corner.a[corner.a[0].is_start ? 0 : 1];
    CHECK(!before.is_start && after.is_start);
    CHECK(is_followed_by(edit, before.nr, after.nr));
    CHECK(is_same_edge(cont[before.nr], before.edge) && is_same_edge(cont[after.nr], after.edge));
    CHECK(same_point(corner.coords, start_of(after.edge)));

    mat__cont_rec_t joined;
    if (const int32_t status = join_edges(before.edge, after.edge, joined)) return status;
    edit.old_edges = {before.edge, after.edge};
    edit.new_edges = {joined};

    const bool keeps_first = is_arc(corner.a[0].edge) && is_seg(corner.a[1].edge);
    const int32_t kept = corner.a[keeps_first ? 0 : 1].nr, removed = corner.a[keeps_first ? 1 : 0].nr;
    cont[kept] = joined;
    std::copy(cont + removed + 1, cont + rec_count(cont), cont + removed);
    count_edges(cont, edit.poly, -1);
    return 0;
}

// ---- Splitting an edge ----

// An empty part is a segment without length, because an arc with equal ends would be a full circle.
void cut_edge(mat__cont_rec_t &first, mat__cont_rec_t &second, const mat__point_t &at) {
    const mat__point_t ps = start_of(first), pe = end_of(second);
    first.e.seg.pe = second.e.seg.ps = at;
    if (same_point(at, pe)) {
        second = seg_rec(at, at);
    } else if (same_point(at, ps)) {
        first = seg_rec(at, at);
    }
}

// Later islands have moved by a record, so a chain of several is no longer true.
void unchain_islands(mat__cont_rec_t *cont) {
    each_poly(cont, [&](mat__cont_rec_t *poly, int32_t) {
        if (!is_island(poly) || poly->e.poly.next_isl == -1) return;
        poly->e.poly.next_isl = -1;
        cont->e.hdr.flags.is_inh = 0;
    });
}

}  // namespace

int32_t mat_cont_poly_of_edge(const mat__cont_rec_t *cont, int32_t nr, int32_t &poly_ind) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    CHECK(nr >= 2 && nr < rec_count(cont) && IS_EDGE(cont + nr));

    poly_ind = nr - 1;
    while (poly_ind > 0 && !is_poly_rec(cont[poly_ind]))
        --poly_ind;
    CHECK(IS_CHECKED_POLY(cont + poly_ind) && nr < poly_ind + rec_count(cont + poly_ind));
    return 0;
}

int32_t mat__cont_move_corner(mat__cont_rec_t **cont_p, int32_t nr1, int32_t nr2, mat__point_t point) {
    return edit_poly(cont_p, nr1, [&](mat_cont_edit_t &edit) { return move_corner(edit, nr1, nr2, point); });
}

int32_t mat__cont_change_edge(mat__cont_rec_t **cont_p, int32_t nr, int32_t new_edge_type, int32_t cw, int32_t xc,
                              int32_t yc, uint8_t *changed_p) {
    CHECK(IS_PTR(changed_p));
    CHECK_AS(new_edge_type == MAT_CONT_TYPE_SEG || new_edge_type == MAT_CONT_TYPE_CURVE,
             "new_edge_type == 3 || new_edge_type == 4");

    bool changed = false;
    const int32_t status = edit_poly(cont_p, nr, [&](mat_cont_edit_t &edit) {
        return change_edge(edit, nr, new_edge_type, cw != 0, {xc, yc}, changed);
    });
    *changed_p = status == 0 && changed;
    return status;
}

int32_t mat__cont_remove_vertex(mat__cont_rec_t **cont_p, const mat__cont_corner_t *corner) {
    CHECK(IS_PTR(corner));

    return edit_poly(cont_p, corner->a[0].nr, [&](mat_cont_edit_t &edit) { return remove_vertex(edit, *corner); });
}

int32_t mat__cont_split_edge(const mat__cont_rec_t *cont, int32_t nr, int32_t x, int32_t y,
                             mat__cont_rec_t **new_cont_p) {
    CHECK(IS_PTR(new_cont_p));
    int32_t poly_ind;
    TRY(mat_cont_poly_of_edge(cont, nr, poly_ind));

    mat_cont_holder copy;
    CHECK_ALLOC(mat_cont_copy_records(cont, 1, copy) == 0);
    mat__cont_rec_t *records = copy, *poly = records + poly_ind;
    std::copy(cont + nr, cont + rec_count(cont), records + nr + 1);
    cut_edge(records[nr], records[nr + 1], {x, y});
    count_edges(copy, poly, 1);
    if (IS_CONT(cont)) unchain_islands(copy);
    TRY(mat_cont_recalc_limits(copy, &poly, 1));
    *new_cont_p = copy.release();
    return 0;
}
