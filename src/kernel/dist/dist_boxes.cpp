// The distances of boxes from segments, boxes, circles and curves. Squares are measured as boxes.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/dist/dist.h"
#include "kernel/int/int.h"

namespace {

mat__point_t corner(const mat__rect_t &rect, bool is_right, bool is_top) {
    return {is_right ? sat_i32(int64_t{rect.pll.x} + rect.w) : rect.pll.x,
            is_top ? sat_i32(int64_t{rect.pll.y} + rect.h) : rect.pll.y};
}

mat__seg_t vertical_side(const mat__rect_t &rect, bool is_right) {
    return {corner(rect, is_right, false), corner(rect, is_right, true)};
}

mat__seg_t horizontal_side(const mat__rect_t &rect, bool is_top) {
    return {corner(rect, false, is_top), corner(rect, true, is_top)};
}

// A segment in the box: its end nearer to the boundary is the closest point.
int32_t seg_in_rect(const mat__seg_t &seg, const mat__rect_t &rect, mat__dist_t &d) {
    const mat__dist_t start = mat_dist_pt2rect(seg.ps, rect), end = mat_dist_pt2rect(seg.pe, rect);
    const mat__dist_t &nearer = end.dist > start.dist ? end : start;
    const bool touches = nearer.dist == 0;
    d = {nearer.ps, nearer.pe, nearer.dist, touches, touches ? MAT_DIST_INC_NONE : start.inclusion};
    CHECK_AS(d.dist <= 0, "*dist <= 0");
    return 0;
}

// The distance by the full circle of a curve, which counts where the circle's closest point lies on the curve.
int32_t measure_full_circle(const mat__rect_t &rect, const mat__curve_t &curve, mat__dist_t &d, bool &is_on_curve) {
    const mat__circle_t circle = mat_dist_circle_rounded(curve);
    TRY(mat_dist_rect2circle(rect, circle, DIST_MODE_FULL, d));
    bool is_inside = d.inclusion == MAT_DIST_INC_2_IN_1;
    if (d.intersect) {  // The curve itself doesn't cross the box: its circle does so elsewhere, or by its rounding.
        const mat__point_t nearest_to_centre = mat_dist_pt2rect(circle.pc, rect).pe;
        d = mat_dist_pt2circle_impl(nearest_to_centre, circle);
        is_inside = mat_dist_pt2rect(curve.ps, rect).dist < 0;
        is_on_curve = abs_i32(d.dist) <= MAT_DIST_GRAZE;
        if (!is_on_curve) return 0;
    }
    is_on_curve = mat_dist_is_on_curve(d.pe, curve);
    const int32_t dist = abs_i32(d.dist);  // A box in the curve's circle lies in nothing.
    d = {d.ps, d.pe, is_inside ? -dist : dist, 0, is_inside ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_NONE};
    return 0;
}

// A curve in the box is closest to a side at an end, or where it bulges towards a side. `d` holds the nearer end. The
// bulge replaces it where it is nearer to the boundary by more than rounding. Distances are negative here.
void measure_bulges(const mat__rect_t &rect, const mat__curve_t &curve, mat__dist_t &d) {
    const auto [pc, r] = mat_dist_circle_rounded(curve);
    for (const mat__point_t &bulge : {moved_point(pc, -int64_t{r}, 0), moved_point(pc, r, 0),
                                      moved_point(pc, 0, -int64_t{r}), moved_point(pc, 0, r)}) {
        if (!mat_dist_is_on_curve(bulge, curve)) continue;
        const mat__dist_t from_bulge = mat_dist_pt2rect(bulge, rect);
        if (from_bulge.dist <= int64_t{d.dist} + MAT_DIST_ROUNDING) continue;
        d = {from_bulge.pe, bulge, std::min(from_bulge.dist, 0), 0, MAT_DIST_INC_2_IN_1};
    }
}

}  // namespace

//        |      |
//    ----+------+----     q is the point of a segment or stroke that is nearest to the lower left corner. The part of
//        | rect |  q      the box that q's cell of this grid borders on faces the whole shape.
//    ----+------+----
//        |      |
mat_dist_facing_t mat_dist_facing(const mat__point_t &q, const mat__rect_t &rect) {
    const int64_t dx = int64_t{q.x} - rect.pll.x, dy = int64_t{q.y} - rect.pll.y;
    const bool is_right = dx >= rect.w, is_top = dy >= rect.h;
    const bool is_beside = dx < 0 || is_right, is_above_or_below = dy < 0 || is_top;
    if (!is_beside && !is_above_or_below) return {mat_dist_facing_t::INSIDE, {}};
    if (!is_beside) return {mat_dist_facing_t::SIDE, horizontal_side(rect, is_top)};
    if (!is_above_or_below) return {mat_dist_facing_t::SIDE, vertical_side(rect, is_right)};
    if (!is_right && !is_top) return {mat_dist_facing_t::LOWER_LEFT, {rect.pll, rect.pll}};
    const mat__point_t at = corner(rect, is_right, is_top);
    return {mat_dist_facing_t::OTHER_CORNER, {at, at}};
}

int32_t mat_dist_seg2rect(const mat__seg_t &seg, const mat__rect_t &rect, int32_t mode, mat__dist_t &d) {
    CHECK_AS(rect.w >= 0 && rect.h >= 0, "rect->w >= 0 && rect->h >= 0", MAT_DIST_ERR_SHAPE);

    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_seg2rect(&seg, &rect, &mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    d = mat_dist_exchanged(mat_dist_pt2seg_impl(rect.pll, seg));
    if (d.dist == 0) {
        d = mat_dist_meeting(rect.pll);
        return 0;
    }
    const auto [part, side] = mat_dist_facing(d.ps, rect);
    if (mode == DIST_MODE_INT_ONLY) {
        d.intersect = part == mat_dist_facing_t::INSIDE;
        return 0;
    }
    switch (part) {
    case mat_dist_facing_t::INSIDE:
        return seg_in_rect(seg, rect, d);
    case mat_dist_facing_t::LOWER_LEFT:
        return 0;
    case mat_dist_facing_t::OTHER_CORNER:
        d = mat_dist_exchanged(mat_dist_pt2seg_impl(side.ps, seg));
        return 0;
    case mat_dist_facing_t::SIDE:
        TRY(mat_dist_seg2seg(side, seg, DIST_MODE_NON_INT, d));
        d = mat_dist_exchanged(d);
        d.intersect = d.dist == 0;
    }
    return 0;
}

int32_t mat_dist_rect2rect(const mat__rect_t &rect1, const mat__rect_t &rect2, int32_t mode, mat__dist_t &d) {
    CHECK_AS(rect1.w >= 0 && rect1.h >= 0 && rect2.w >= 0 && rect2.h >= 0,
             "rect1->w >= 0 && rect1->h >= 0 && rect2->w >= 0 && rect2->h >= 0", MAT_DIST_ERR_SHAPE);

    // From the centre of the first box to that of the second.
    const double dx = (rect2.pll.x + rect2.w / 2.0) - (rect1.pll.x + rect1.w / 2.0);
    const double dy = (rect2.pll.y + rect2.h / 2.0) - (rect1.pll.y + rect1.h / 2.0);
    if (std::fabs(dx) > rect1.w / 2.0 + rect2.w / 2.0) {
        return mat_dist_seg2rect(vertical_side(rect1, dx > 0), rect2, DIST_MODE_NON_INT, d);
    }
    if (std::fabs(dy) > rect1.h / 2.0 + rect2.h / 2.0) {
        return mat_dist_seg2rect(horizontal_side(rect1, dy > 0), rect2, DIST_MODE_NON_INT, d);
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_rect2rect(rect1, rect2, mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }

    //     ______________
    //    |       ____   |      One box holds the other. The inner one lies off the centre towards one of the vertical
    //    |   .  | .  |  |      sides, and its own side there has the corner that is nearest to the boundary.
    //    |      |____|  |
    //    |______________|
    const bool holds_second = rect2.w <= rect1.w && rect2.h <= rect1.h;
    const int32_t status = holds_second ? mat_dist_seg2rect(vertical_side(rect2, dx > 0), rect1, DIST_MODE_NON_INT, d)
                                        : mat_dist_seg2rect(vertical_side(rect1, dx <= 0), rect2, DIST_MODE_NON_INT, d);
    if (holds_second) std::swap(d.ps, d.pe);
    d.inclusion = status ? MAT_DIST_INC_NONE : holds_second ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_1_IN_2;
    return status;
}

int32_t mat_dist_rect2circle(const mat__rect_t &rect, const mat__circle_t &circle, int32_t mode, mat__dist_t &d) {
    CHECK_AS(rect.w >= 0 && rect.h >= 0 && circle.r >= 0, "rect->w >= 0 && rect->h >= 0 && circle->r >= 0",
             MAT_DIST_ERR_SHAPE);

    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_rect2circle(rect, circle, mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }

    const int64_t diameter = int64_t{2} * circle.r;
    if (rect.w < diameter && rect.h < diameter && mat__query_point_in_circle(&rect.pll, &circle)) {
        // The box lies in the disc. The corner farthest from the centre is nearest to the circle.
        const bool is_right = round_i32(rect.pll.x + rect.w * 0.5) > circle.pc.x;
        return mat_dist_seg2circle(vertical_side(rect, is_right), circle, DIST_MODE_NON_INT, d);
    }
    const mat__dist_t from_centre = mat_dist_pt2rect(circle.pc, rect);
    d = mat_dist_pt2circle_impl(from_centre.pe, circle);
    d.inclusion = MAT_DIST_INC_NONE;
    if (from_centre.dist < 0) {
        d.dist = sat_i32(-int64_t{d.dist});
        d.inclusion = MAT_DIST_INC_2_IN_1;
    }
    return 0;
}

int32_t mat_dist_rect2curve(const mat__rect_t &rect, const mat__curve_t &curve, mat__dist_t &d) {
    CHECK_AS(rect.w >= 0 && rect.h >= 0, "rect->w >= 0 && rect->h >= 0", MAT_DIST_ERR_SHAPE);

    TRY(mat__int_rect2curve(&rect, &curve, &mat_dist_scratch.ip, 0));
    if (mat_dist_meet_at_crossing(d)) return 0;

    bool is_on_curve;
    TRY(measure_full_circle(rect, curve, d, is_on_curve));
    if (is_on_curve) return 0;

    const mat__dist_t start = mat_dist_pt2rect(curve.ps, rect), end = mat_dist_pt2rect(curve.pe, rect);
    d = mat_dist_exchanged(abs_i32(end.dist) < abs_i32(start.dist) ? end : start);
    if (d.dist < 0) {
        measure_bulges(rect, curve, d);
        return 0;
    }
    for (const int32_t i : {0, 1, 2, 3}) {  // A corner counts where it is nearer than the ends by more than rounding.
        const mat__dist_t from_corner = mat_dist_pt2curve_impl(corner(rect, i & 1, i & 2), curve);
        if (from_corner.dist < int64_t{d.dist} - MAT_DIST_ROUNDING) d = from_corner;
    }
    return 0;
}

// The crossings of a square and a segment are sought in every mode.
int32_t mat_dist_square(const mat__shape_t &a, const mat__shape_t &b, int32_t mode, mat__dist_t &d) {
    const auto &s = a.s;
    const auto &t = b.s;
    const mat__rect_t box = mat_dist_rect_of(a.type == MAT_SHAPE_SQUARE ? s.square : t.square);
    if (a.type == b.type) {
        CHECK_AS(s.square.r >= 0 && t.square.r >= 0, "square1->r >= 0 && square2->r >= 0", MAT_DIST_ERR_SHAPE);
        return mat_dist_rect2rect(box, mat_dist_rect_of(t.square), mode, d);
    }
    CHECK_AS(box.w >= 0, "square->r >= 0", MAT_DIST_ERR_SHAPE);
    if (a.type == MAT_SHAPE_SEG) return mat_dist_seg2rect(s.seg, box, DIST_MODE_FULL, d);
    if (b.type == MAT_SHAPE_RECT) return mat_dist_rect2rect(box, t.rect, mode, d);
    if (b.type == MAT_SHAPE_ARC) return mat_dist_rect2arc(box, t.arc, d);
    if (b.type == MAT_SHAPE_CURVE) return mat_dist_rect2curve(box, t.curve, d);
    return mat_dist_rect2circle(box, t.circle, mode, d);
}
