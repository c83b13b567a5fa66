// For the files that still take the results one by one.
#pragma once
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "kernel/base/check.h"

// Adapts callers that want each result through its own pointer to distance routines that fill a
// single mat__dist_t. The usual path packs the caller's current values with mat_dist_garbage,
// calls the overload of the same name that takes references, then copies the fields back out and
// returns the status. Squares are first turned into rectangles and follow the rectangle path.
// mat_dist_met reads intersection points left in the shared mat_dist_scratch, so it must run while
// they are still those of the shapes in question. mat_dist_best_t stands apart and keeps the
// closest pair offered to it.
struct mat_dist_best_t {
    mat__point_t p1, p2;
    int32_t dist;

    // The comparison is strict, so on a tie the earlier pair stays: with dist at 50, an offer of
    // 50 is ignored and 49 replaces all three fields together. There is no default for dist, so
    // the owner must set it, to a large value or a real candidate, before the first call.
    void take(const mat__point_t &on1, const mat__point_t &on2, int32_t d) {
        if (d < dist) *this = {on1, on2, d};
    }
    // Copies whatever is held, even if no offer was ever accepted; in that case the caller gets
    // the starting values back.
    void write(mat__point_t *p_on1, mat__point_t *p_on2, int32_t *dist_p) const {
        *p_on1 = p1;
        *p_on2 = p2;
        *dist_p = dist;
    }
};
// From here on, every whole token half_width in an including file turns into half_width_of, member
// names included. Headers included before this one keep the plain name, so include order matters.
#define half_width half_width_of
// Turns a recorded intersection into a finished answer: both ends become the first recorded point,
// at distance 0. The caller has to have filled mat_dist_scratch.ip beforehand.
inline bool mat_dist_met(mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    // With no recorded point the outputs stay untouched, so the caller can go on to compute a real
    // distance into them.
    if (mat_dist_scratch.ip.num <= 0) return false;
    *p1 = *p2 = mat_dist_scratch.ip.pt[0];
    *dist = 0;
    *intersect = 1;
    return true;
}
// Seeds the result with what the caller's variables hold now. If the routine leaves ps, pe or dist
// unset, the copy back then restores the old values instead of writing noise. intersect and
// inclusion start at 0, so for those an unset field reaches the caller as 0. All three pointers
// are read here and must not be null.
inline mat__dist_t mat_dist_garbage(const mat__point_t *p1, const mat__point_t *p2, const int32_t *dist) {
    return {*p1, *p2, *dist, 0, 0};
}
// The call inside is not recursion: two reference arguments select the overload that returns a
// mat__dist_t. Only its pe end is passed on, and the status is always 0.
inline int32_t mat_dist_pt2seg_impl(const mat__point_t *point, const mat__seg_t *shape, mat__point_t *p, int32_t *dist) {
    const mat__dist_t d = mat_dist_pt2seg_impl(*point, *shape);
    *p = d.pe; *dist = d.dist; return 0;
}
inline int32_t mat_dist_pt2curve_impl(const mat__point_t *point, const mat__curve_t *shape, mat__point_t *p, int32_t *dist) {
    const mat__dist_t d = mat_dist_pt2curve_impl(*point, *shape);
    *p = d.pe; *dist = d.dist; return 0;
}
// Same scheme as the segment form, with inclusion passed on as well because a circle encloses an
// area.
inline int32_t mat_dist_pt2circle_impl(const mat__point_t *point, const mat__circle_t *shape, mat__point_t *p, int32_t *dist, int32_t *inclusion) {
    const mat__dist_t d = mat_dist_pt2circle_impl(*point, *shape);
    *p = d.pe; *dist = d.dist; *inclusion = d.inclusion; return 0;
}
inline int32_t mat_dist_pt2rect(const mat__point_t *point, const mat__rect_t *rect, mat__point_t *p, int32_t *dist, int32_t *inclusion) {
    // Zero width or height is accepted; only a negative one is reported and returns 15003, with
    // the outputs left unwritten.
    if (!(rect->w >= 0 && rect->h >= 0)) { mat_check_failed("rect->w >= 0 && rect->h >= 0", "mat/mat_dist", 1); return 15003; }
    const mat__dist_t d = mat_dist_pt2rect(*point, *rect);
    *p = d.pe; *dist = d.dist; *inclusion = d.inclusion; return 0;
}
inline int32_t mat_dist_pt2square(const mat__point_t *point, const mat__square_t *square, mat__point_t *p, int32_t *dist, int32_t *inclusion) {
    // Checked before the conversion so that the report names the square's r rather than the w or h
    // of a rectangle the caller never supplied.
    if (!(square->r >= 0)) { mat_check_failed("square->r >= 0", "mat/mat_dist", 1); return 15003; }
    const mat__rect_t rect = mat_dist_rect_of(*square);
    // Goes through the pointer form, so the derived rectangle also passes the w and h check there.
    return mat_dist_pt2rect(point, &rect, p, dist, inclusion);
}
// Pattern for the two-shape wrappers below: ps goes to p1 and pe to p2. The outputs are written
// whatever the status is, so a non-zero return does not mean they were left alone; intersect in
// particular may have been reset to 0. There is no inclusion output here, so that field is
// dropped.
inline int32_t mat_dist_seg2seg(const mat__seg_t *a, const mat__seg_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2seg(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
// Differs from mat_dist_seg2seg only in the routine it reaches; seeding, copy back and status are
// handled alike.
inline int32_t mat_dist_seg2seg_int(const mat__seg_t *a, const mat__seg_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2seg_int(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
inline int32_t mat_dist_seg2curve(const mat__seg_t *a, const mat__curve_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2curve(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
inline int32_t mat_dist_seg2curve_int(const mat__seg_t *a, const mat__curve_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2curve_int(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
inline int32_t mat_dist_curve2curve(const mat__curve_t *a, const mat__curve_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_curve2curve(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
inline int32_t mat_dist_curve2curve_int(const mat__curve_t *a, const mat__curve_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_curve2curve_int(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; return status;
}
// From here inclusion is copied out too, since one of the shapes can contain the other. It becomes
// 0 when the routine does not set it.
inline int32_t mat_dist_seg2circle(const mat__seg_t *a, const mat__circle_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2circle(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_curve2circle(const mat__curve_t *a, const mat__circle_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_curve2circle(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_circle2circle(const mat__circle_t *a, const mat__circle_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_circle2circle(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_seg2rect(const mat__seg_t *a, const mat__rect_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2rect(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_rect2rect(const mat__rect_t *a, const mat__rect_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_rect2rect(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_rect2circle(const mat__rect_t *a, const mat__circle_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_rect2circle(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
// Takes no mode, unlike the other rectangle wrappers above, and the overload it calls has no such
// parameter either.
inline int32_t mat_dist_rect2curve(const mat__rect_t *a, const mat__curve_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_rect2curve(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
// Contains a return, so it leaves the function that uses it and fits only functions returning
// int32_t. The do/while (0) makes it behave as one statement before a semicolon. The macro is not
// undefined later, so SQ stays visible to including files.
#define SQ(sq) do { if (!((sq)->r >= 0)) { mat_check_failed("square->r >= 0", "mat/mat_dist", 1); return 15003; } } while (0)
inline int32_t mat_dist_seg2square(const mat__seg_t *a, const mat__square_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // The mode is fixed at 0 because this signature offers none. SQ must come first, so that a
    // negative r returns before any output is touched.
    SQ(b); const mat__rect_t r = mat_dist_rect_of(*b); return mat_dist_seg2rect(a, &r, 0, p1, p2, dist, intersect, inclusion); }
inline int32_t mat_dist_square2curve(const mat__square_t *b, const mat__curve_t *a, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // The square takes the first place in the call, so p1 receives the end reported for the square
    // and p2 the one for the curve, although the parameters are named b and a.
    SQ(b); const mat__rect_t r = mat_dist_rect_of(*b); return mat_dist_rect2curve(&r, a, p1, p2, dist, intersect, inclusion); }
inline int32_t mat_dist_square2circle(const mat__square_t *b, const mat__circle_t *a, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    SQ(b); const mat__rect_t r = mat_dist_rect_of(*b); return mat_dist_rect2circle(&r, a, mode, p1, p2, dist, intersect, inclusion); }
inline int32_t mat_dist_square2rect(const mat__square_t *b, const mat__rect_t *a, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    SQ(b); const mat__rect_t r = mat_dist_rect_of(*b); return mat_dist_rect2rect(&r, a, mode, p1, p2, dist, intersect, inclusion); }
inline int32_t mat_dist_square2square(const mat__square_t *b, const mat__square_t *a, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // Both radii are tested in one condition, so there is a single report for the pair and it does
    // not say which one was negative.
    if (!(a->r >= 0 && b->r >= 0)) { mat_check_failed("square1->r >= 0 && square2->r >= 0", "mat/mat_dist", 1); return 15003; }
    // b is the first square despite its letter; keeping r before r2 is what ties p1 to b and p2 to
    // a.
    const mat__rect_t r = mat_dist_rect_of(*b), r2 = mat_dist_rect_of(*a); return mat_dist_rect2rect(&r, &r2, mode, p1, p2, dist, intersect, inclusion); }
// Classifies a point against the rectangle in a 3 by 3 grid. The column adds 0, 1 or 2 and the row
// 0, 4 or 8, so the low two bits give the column, the next two the row, and 5 means inside. The
// upper edges are exclusive: for pll (10, 10) and w = h = 20, the point (30, 15) has dx 20 and dy
// 5, giving 2 + 4 = 6.
inline int32_t zone_of(const mat__point_t &q, const mat__rect_t &rect) {
    // Widened before subtracting, since the difference of two far apart 32-bit coordinates can
    // overflow int32_t.
    const int64_t dx = int64_t{q.x} - rect.pll.x;
    const int64_t dy = int64_t{q.y} - rect.pll.y;
    return (dx < 0 ? 0 : dx < rect.w ? 1 : 2) + (dy < 0 ? 0 : dy < rect.h ? 4 : 8);
}
inline int32_t mat_dist_seg2arc(const mat__seg_t *a, const mat__arc_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // Only the local pointers are exchanged, so ps ends up in the caller's p2 and pe in the
    // caller's p1. The swap has to precede the seeding: otherwise values left unset by the routine
    // would come back in each other's place.
    std::swap(p1, p2); mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2arc(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_arc2curve(const mat__arc_t *a, const mat__curve_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_arc2curve(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_arc2circle(const mat__arc_t *a, const mat__circle_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_arc2circle(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_arc2arc(const mat__arc_t *a, const mat__arc_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_arc2arc(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
// Reached directly for rectangles and through mat_dist_square2arc for squares, so a change in how
// the outputs are ordered here affects both.
inline int32_t mat_dist_rect2arc(const mat__rect_t *a, const mat__arc_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_rect2arc(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_square2arc(const mat__square_t *b, const mat__arc_t *a, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    SQ(b); const mat__rect_t r = mat_dist_rect_of(*b); return mat_dist_rect2arc(&r, a, p1, p2, dist, intersect, inclusion); }
inline int32_t mat_dist_pt2arc(const mat__point_t *point, const mat__arc_t *shape, mat__point_t *p, int32_t *dist, int32_t *inclusion) {
    // Unlike the two-shape wrappers, this one starts with an unseeded result and returns at once
    // on a non-zero status. The caller's outputs are therefore written only on success.
    mat__dist_t d; if (const int32_t status = mat_dist_pt2arc(*point, *shape, d)) return status;
    *p = d.pe; *dist = d.dist; *inclusion = d.inclusion; return 0;
}
// References select this form and pointers the one it forwards to; the explicit address-of
// operators are what keep it from calling itself.
inline int32_t mat_dist_outline2outline(const mat__outline_t &a, const mat__outline_t &b, mat__dist_t &d) { return mat_dist_outline2outline(&a, &b, &d); }
// The argument order changes on the way: the result comes before mode in the pointer form, and
// bound stays last. Leaving bound out passes 0.
inline int32_t mat_dist_cont2cont_euclid(const mat__cont_rec_t *a, const mat__cont_rec_t *b, int32_t mode, mat__dist_t &d, int32_t bound = 0) { return mat_dist_cont2cont_euclid(a, b, &d, mode, bound); }
// Here bound moves ahead of the result, unlike in the contour pair above. edge is optional and is
// forwarded as a null pointer when omitted.
inline int32_t mat_dist_outline2cont(const mat__outline_t &a, bool has_area, const mat__cont_rec_t *b, int32_t mode, mat__dist_t &d, int32_t bound = 0, mat__shape_t *edge = nullptr) { return mat_dist_outline2cont(&a, has_area, b, mode, bound, &d, edge); }
// Lends the shared mat_dist_scratch.ring to the routine, so callers should not count on its
// contents surviving this call. The flag is assigned whatever the status is; any non-zero integer
// becomes true, and an unset one reads as false.
inline int32_t mat_dist_arc_ring_cont(const mat__outline_t &o, const mat__arc_t &a, bool &is) { int32_t i = 0; const int32_t s = mat_dist_arc_ring_cont(&o, &a, mat_dist_scratch.ring, &i); is = i; return s; }
inline int32_t mat_dist_seg2line(const mat__seg_t *a, const mat__line_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_seg2line(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2line(const mat__line_t *a, const mat__line_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_line2line(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2circle(const mat__line_t *a, const mat__circle_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_line2circle(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2rect(const mat__line_t *a, const mat__rect_t *b, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_line2rect(*a, *b, mode, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2curve(const mat__line_t *a, const mat__curve_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // Same exchange as in mat_dist_seg2arc: the caller's p1 receives pe and p2 receives ps, with
    // the seed values taken in that same order.
    std::swap(p1, p2); mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_line2curve(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2arc(const mat__line_t *a, const mat__arc_t *b, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // Swapped here as well, whereas the line wrappers for circles and rectangles keep ps with p1.
    // Check this when copying one wrapper to make another.
    std::swap(p1, p2); mat__dist_t d = mat_dist_garbage(p1, p2, dist);
    const int32_t status = mat_dist_line2arc(*a, *b, d);
    *p1 = d.ps; *p2 = d.pe; *dist = d.dist; *intersect = d.intersect; *inclusion = d.inclusion; return status;
}
inline int32_t mat_dist_line2square(const mat__line_t *b, const mat__square_t *a, int32_t mode, mat__point_t *p1, mat__point_t *p2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    // The line stays first in the call, so p1 gets the end reported for the line and p2 the one
    // for the square, though the letters b and a suggest the reverse.
    const mat__rect_t r = mat_dist_rect_of(*a); return mat_dist_line2rect(b, &r, mode, p1, p2, dist, intersect, inclusion); }
// The caller already supplies a mat__dist_t, so nothing is seeded or copied: the routine works
// directly on *d, which must not be null, and its status is returned as is.
inline int32_t mat_dist_pt2line(const mat__point_t *point, const mat__line_t *line, int32_t mode, mat__dist_t *d) { return mat_dist_pt2line(*point, *line, mode, *d); }
