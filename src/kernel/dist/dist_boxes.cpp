// The distances of boxes from segments, boxes, circles and curves. Squares are measured as boxes.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/dist/dist.h"
#include "kernel/int/int.h"
#include "kernel/query/query_inside.h"
#include "mat/int.h"
#include "mat/query.h"

namespace {

mat__point_t corner(const mat__rect_t &rect, bool is_right, bool is_top) {
    return {is_right ? sat_i32(int64_t{rect.pll.x} + rect.w) : rect.pll.x,
            is_top ? sat_i32(int64_t{rect.pll.y} + rect.h) : rect.pll.y};
}

mat__seg_t standing_side(const mat__rect_t &rect, bool is_right) {
    return {corner(rect, is_right, false), corner(rect, is_right, true)};
}

mat__seg_t lying_side(const mat__rect_t &rect, bool is_top) {
    return {corner(rect, false, is_top), corner(rect, true, is_top)};
}

}  // namespace

// ---- Segments ----

// The zone of q, the point of the segment nearest to the lower left corner, determines which corner or side faces it.
int32_t mat_dist_seg2rect(const mat__seg_t *seg, const mat__rect_t *rect, int32_t mode, mat__point_t *p_on_seg,
                          mat__point_t *p_on_rect, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    const mat__rect_t box = *rect;
    const mat__seg_t ends = *seg;
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_seg2rect(&ends, &box, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_seg, p_on_rect, dist, intersect)) return 0;
    }

    mat__point_t q;
    TRY(mat_dist_pt2seg_impl(&box.pll, &ends, &q, dist));
    *p_on_seg = q;
    *p_on_rect = box.pll;
    if (*dist == 0) {
        *p_on_seg = box.pll;
        *intersect = 1;
        return 0;
    }
    const int32_t zone = zone_of(q, box);
    if (mode == DIST_MODE_INT_ONLY) {
        *intersect = zone == 5;
        return 0;
    }

    mat__seg_t side;
    switch (zone) {
    case 0:
        return 0;
    case 2:
    case 8:
    case 10: {
        const mat__point_t facing = corner(box, zone != 8, zone != 2);
        *p_on_rect = facing;
        TRY(mat_dist_pt2seg_impl(&facing, &ends, p_on_seg, dist));
        return 0;
    }
    case 1:
        side = lying_side(box, false);
        break;
    case 4:
        side = standing_side(box, false);
        break;
    case 6:
        side = standing_side(box, true);
        break;
    case 9:
        side = lying_side(box, true);
        break;
    default: {  // in the box: the end nearer to its boundary decides
        mat__point_t q2;
        int32_t d2, inc2;
        TRY(mat_dist_pt2rect(&ends.ps, &box, p_on_rect, dist, inclusion));
        TRY(mat_dist_pt2rect(&ends.pe, &box, &q2, &d2, &inc2));
        *p_on_seg = ends.ps;
        if (d2 > *dist) {
            *p_on_seg = ends.pe;
            *p_on_rect = q2;
            *dist = d2;
        }
        CHECK(*dist <= 0);
        if (*dist == 0) {
            *inclusion = MAT_DIST_INC_NONE;
            *intersect = 1;
        }
        return 0;
    }
    }
    int32_t unused;
    TRY(mat_dist_seg2seg(&side, &ends, DIST_MODE_NON_INT, p_on_rect, p_on_seg, dist, &unused));
    *intersect = *dist == 0;
    return 0;
}

int32_t mat_dist_seg2square(const mat__seg_t *seg, const mat__square_t *square, mat__point_t *p_on_seg,
                            mat__point_t *p_on_square, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect = mat_dist_rect_of(*square);
    TRY(mat_dist_seg2rect(seg, &rect, DIST_MODE_FULL, p_on_seg, p_on_square, dist, intersect, inclusion));
    return 0;
}

// ---- Boxes ----

int32_t mat_dist_rect2rect(const mat__rect_t *rect1, const mat__rect_t *rect2, int32_t mode, mat__point_t *p_on_rect1,
                           mat__point_t *p_on_rect2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(rect1->w >= 0 && rect1->h >= 0 && rect2->w >= 0 && rect2->h >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t &a = *rect1, &b = *rect2;
    const double cx = (b.pll.x + b.w / 2.0) - (a.pll.x + a.w / 2.0);
    const double cy = (b.pll.y + b.h / 2.0) - (a.pll.y + a.h / 2.0);
    const bool is_apart_x = std::fabs(cx) - (a.w / 2.0 + b.w / 2.0) > 0;
    if (is_apart_x || std::fabs(cy) - (a.h / 2.0 + b.h / 2.0) > 0) {
        const mat__seg_t facing = is_apart_x ? standing_side(a, cx > 0) : lying_side(a, cy > 0);
        TRY(mat_dist_seg2rect(&facing, &b, DIST_MODE_NON_INT, p_on_rect1, p_on_rect2, dist, intersect, inclusion));
        return 0;
    }

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_rect2rect(&a, &b, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_rect1, p_on_rect2, dist, intersect)) return 0;
    }

    // One holds the other: of the inner one's standing sides the one nearer to the outer one's boundary decides.
    int32_t unused;
    if (b.w <= a.w && b.h <= a.h) {
        const mat__seg_t side = standing_side(b, cx > 0);
        TRY(mat_dist_seg2rect(&side, &a, DIST_MODE_NON_INT, p_on_rect2, p_on_rect1, dist, intersect, &unused));
        *inclusion = MAT_DIST_INC_2_IN_1;
    } else {
        const mat__seg_t side = standing_side(a, cx <= 0);
        TRY(mat_dist_seg2rect(&side, &b, DIST_MODE_NON_INT, p_on_rect1, p_on_rect2, dist, intersect, &unused));
        *inclusion = MAT_DIST_INC_1_IN_2;
    }
    return 0;
}

int32_t mat_dist_square2square(const mat__square_t *square1, const mat__square_t *square2, int32_t mode,
                               mat__point_t *p_on_square1, mat__point_t *p_on_square2, int32_t *dist,
                               int32_t *intersect, int32_t *inclusion) {
    CHECK(square1->r >= 0 && square2->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect1 = mat_dist_rect_of(*square1);
    const mat__rect_t rect2 = mat_dist_rect_of(*square2);
    TRY(mat_dist_rect2rect(&rect1, &rect2, mode, p_on_square1, p_on_square2, dist, intersect, inclusion));
    return 0;
}

int32_t mat_dist_square2rect(const mat__square_t *square, const mat__rect_t *rect, int32_t mode,
                             mat__point_t *p_on_square, mat__point_t *p_on_rect, int32_t *dist, int32_t *intersect,
                             int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect1 = mat_dist_rect_of(*square);
    TRY(mat_dist_rect2rect(&rect1, rect, mode, p_on_square, p_on_rect, dist, intersect, inclusion));
    return 0;
}

// ---- Circles ----

int32_t mat_dist_rect2circle(const mat__rect_t *rect, const mat__circle_t *circle, int32_t mode,
                             mat__point_t *p_on_rect, mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect,
                             int32_t *inclusion) {
    CHECK(rect->w >= 0 && rect->h >= 0 && circle->r >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    const mat__rect_t box = *rect;
    const mat__circle_t disc = *circle;
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_rect2circle(&box, &disc, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_rect, p_on_circle, dist, intersect)) return 0;
    }

    const int64_t diameter = int64_t{2} * disc.r;
    if (box.w < diameter && box.h < diameter && mat__query_point_in_circle(&box.pll, &disc)) {
        // The box in the disc: one of its corners farthest from the centre decides.
        const mat__seg_t farther = standing_side(box, round_i32(box.pll.x + box.w * 0.5) > disc.pc.x);
        TRY(mat_dist_seg2circle(&farther, &disc, DIST_MODE_NON_INT, p_on_rect, p_on_circle, dist, intersect,
                                inclusion));
        return 0;
    }

    int32_t depth, unused;
    TRY(mat_dist_pt2rect(&disc.pc, &box, p_on_rect, &depth, &unused));
    const mat__point_t q = *p_on_rect;
    mat_dist_pt2circle_impl(&q, &disc, p_on_circle, dist, &unused);
    if (depth < 0) {
        *dist = sat_i32(-int64_t{*dist});
        *inclusion = MAT_DIST_INC_2_IN_1;
    }
    return 0;
}

int32_t mat_dist_square2circle(const mat__square_t *square, const mat__circle_t *circle, int32_t mode,
                               mat__point_t *p_on_square, mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect,
                               int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect = mat_dist_rect_of(*square);
    TRY(mat_dist_rect2circle(&rect, circle, mode, p_on_square, p_on_circle, dist, intersect, inclusion));
    return 0;
}

// ---- Curves ----

// The full circle of the curve decides where its closest point lies on the curve. Else the closest points are an end of
// the curve and a corner of the box, or, with the curve in the box, where it bulges toward a side.
int32_t mat_dist_rect2curve(const mat__rect_t *rect, const mat__curve_t *curve, mat__point_t *p_on_rect,
                            mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    TRY(mat__int_rect2curve(rect, curve, &mat_dist_scratch.ip, 0));
    if (mat_dist_met(p_on_rect, p_on_curve, dist, intersect)) return 0;

    const mat__circle_t circle = mat_dist_circle_rounded(*curve);
    int32_t do_meet, is_on_arc = 0;
    TRY(mat_dist_rect2circle(rect, &circle, DIST_MODE_FULL, p_on_rect, p_on_curve, dist, &do_meet, inclusion));
    const bool is_graze = do_meet;
    if (do_meet) {  // perhaps for the rounded radius only
        int32_t depth, unused;
        TRY(mat_dist_pt2rect(&circle.pc, rect, p_on_rect, &depth, &unused));
        mat_dist_pt2circle_impl(p_on_rect, &circle, p_on_curve, dist, &unused);
        *inclusion = depth < 0 ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_NONE;
        do_meet = std::abs(int64_t{*dist}) > MAT_DIST_GRAZE;
    }
    if (!do_meet) TRY(mat_query_on_curve(p_on_curve, curve, &is_on_arc));
    if (is_on_arc) {
        if (is_graze) {  // the circle crosses the box elsewhere: the curve is where its start is
            mat__point_t q;
            int32_t depth;
            TRY(mat_dist_pt2rect(&curve->ps, rect, &q, &depth, inclusion));
            *inclusion = -*inclusion;
            if (depth < 0) *dist = -std::abs(*dist);
        }
        if (*inclusion == MAT_DIST_INC_2_IN_1) {
            *dist = -std::abs(*dist);
        } else {  // a box in the curve's circle is in nothing
            *inclusion = MAT_DIST_INC_NONE;
            *dist = sat_i32(std::abs(int64_t{*dist}));
        }
        return 0;
    }

    // A depth is negative: the greatest is nearest to the boundary. Other points than the ends count where they are nearer
    // by more than rounding.
    mat__point_t q;
    int32_t d, unused;
    TRY(mat_dist_pt2rect(&curve->ps, rect, p_on_rect, dist, inclusion));
    TRY(mat_dist_pt2rect(&curve->pe, rect, &q, &d, &unused));
    *p_on_curve = curve->ps;
    if (std::abs(int64_t{d}) < std::abs(int64_t{*dist})) {
        *p_on_rect = q;
        *p_on_curve = curve->pe;
        *dist = d;
    }
    if (*dist < 0) {
        *inclusion = MAT_DIST_INC_2_IN_1;
        const int64_t r = circle.r;
        for (const auto &[dx, dy] : {std::pair{-r, int64_t{0}}, {r, int64_t{0}}, {int64_t{0}, -r}, {int64_t{0}, r}}) {
            const mat__point_t bulge = moved_point(circle.pc, dx, dy);
            TRY(mat_query_on_curve(&bulge, curve, &is_on_arc));
            if (!is_on_arc) continue;
            TRY(mat_dist_pt2rect(&bulge, rect, &q, &d, &unused));
            if (d <= int64_t{*dist} + MAT_DIST_ROUNDING) continue;
            *p_on_rect = q;
            *p_on_curve = bulge;
            *dist = std::min(d, 0);
        }
        return 0;
    }
    *inclusion = MAT_DIST_INC_NONE;
    for (const int32_t i : {0, 1, 2, 3}) {
        const mat__point_t at = corner(*rect, i & 1, i & 2);
        TRY(mat_dist_pt2curve_impl(&at, curve, &q, &d));
        if (d >= int64_t{*dist} - MAT_DIST_ROUNDING) continue;
        *p_on_rect = at;
        *p_on_curve = q;
        *dist = d;
    }
    return 0;
}

int32_t mat_dist_square2curve(const mat__square_t *square, const mat__curve_t *curve, mat__point_t *p_on_square,
                              mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect = mat_dist_rect_of(*square);
    TRY(mat_dist_rect2curve(&rect, curve, p_on_square, p_on_curve, dist, intersect, inclusion));
    return 0;
}
