// Polylines put together at coinciding ends.
//
// A chain may grow at its start thousands of times, and shifting it each time would take quadratic time. So it keeps
// unused slots in front of its first edge, as many as it has edges whenever they run out.
#define MAT_MODULE "mat/mat_pline"
#include "drawing/pline/pline.h"

using namespace polyline;

int32_t mat_pline_extender::reserve_front(int32_t count) {
    const int32_t shift = first >= count ? 0 : sat_i32(int64_t{count} + pline.num);
    TRY(mat_pline_reserve(pline, shift));
    if (shift == 0) return 0;
    std::copy_backward(pline.edge + first, pline.edge + pline.num, pline.edge + pline.num + shift);
    std::copy_backward(pline.ids.ids + first, pline.ids.ids + pline.num, pline.ids.ids + pline.num + shift);
    first += shift;
    pline.ids.num = pline.num += shift;
    return 0;
}

// Copies the edges and ids of another polyline into the slots from `at` on.
void mat_pline_extender::write(int32_t at, const mat__pline_t &other, bool reverse) {
    for (int32_t i = 0; i < other.num; ++i) {
        const int32_t from = reverse ? other.num - 1 - i : i;
        pline.edge[at + i] = reverse ? reversed_edge(other.edge[from]) : other.edge[from];
        pline.ids.ids[at + i] = id_at(other, from);
    }
}

// Gives the edge in a slot and the one before it a common point.
int32_t mat_pline_extender::weld(int32_t at) {
    const mat__point_t joint = int_midpoint(end_of(pline.edge[at - 1]), start_of(pline.edge[at]));
    TRY(mat_pline_move_start(pline.edge[at], joint));
    return mat_pline_move_end(pline.edge[at - 1], joint);
}

int32_t mat_pline_extender::prepend(const mat__pline_t &other, bool reverse) {
    TRY(reserve_front(other.num));
    first -= other.num;
    write(first, other, reverse);

    // The marks of a concatenation are those of its first part.
    pline.reserved_a = other.reserved_a;
    pline.reserved_b = other.reserved_b;
    pline.closed = other.closed;
    pline.cross_checked = other.cross_checked;
    return weld(first + other.num);
}

int32_t mat_pline_extender::append(const mat__pline_t &other, bool reverse) {
    TRY(mat_pline_reserve(pline, other.num));
    const int32_t at = pline.num;
    write(at, other, reverse);
    pline.ids.num = pline.num += other.num;
    return weld(at);
}

int32_t mat_pline_extender::bridge_from(const mat__point_t &point) {
    const mat__cont_rec_t bridge = seg_rec(point, start());
    TRY(reserve_front(1));
    --first;
    pline.edge[first] = bridge;
    pline.ids.ids[first] = -1;
    return weld(first + 1);
}

int32_t mat_pline_extender::bridge_to(const mat__point_t &point) {
    return mat_pline_add_edge(pline, seg_rec(end(), point), -1);
}

int32_t mat_pline_extender::concat(const mat__pline_t &other) {
    if (coincide(start(), end_of(other))) return prepend(other, false);
    if (coincide(end(), start_of(other))) return append(other, false);
    if (coincide(end(), end_of(other))) return append(other, true);
    if (coincide(start(), start_of(other))) return prepend(other, true);
    FAIL_CHECK("1!=1");
}

int32_t mat_pline_concat(mat__pline_t &p1, const mat__pline_t &p2) {
    if (p2.num == 0) return 0;
    if (p1.num == 0) return mat_pline_copy(p2, p1);
    return mat_pline_extender(p1).concat(p2);
}
