// Whether two shapes meet, touching and containment included, and nothing else. Most pairs are decided from their
// centres and half sizes; outlines are intersected only near a corner.
#define MAT_MODULE "mat/mat_dist"
#include <algorithm>
#include <cmath>

#include "kernel/base/check.h"
#include "kernel/base/num.h"
#include "kernel/base/square_cap.h"
#include "kernel/dist/dist.h"
#include "kernel/int/int.h"

namespace {

constexpr double HALF_DIAGONAL = 1.4142135623730951;  // of a square, in half sides

mat__line_t as_line(const mat__seg_t &seg) {
    return {seg, {MAT_CAP_ROUND, 0}};
}

bool does_meet(const mat__dist_t &found) {
    return found.intersect || found.inclusion != MAT_DIST_INC_NONE;
}

// A polygon and a shape; a shape without width holds nothing.
template <class Shape>
int32_t touch_poly(const Shape &shape, bool has_area, const mat__cont_rec_t *poly, int32_t *touch_p) {
    mat__outline_t *outline = &mat_dist_scratch.outline1;
    TRY(outline_of(shape, outline));
    mat__dist_t found = {{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    TRY(mat_dist_outline2cont_noedge(outline, has_area, poly, DIST_MODE_INT_ONLY, 0, &found));
    *touch_p = does_meet(found);
    return 0;
}

// The first line has square caps.
int32_t touch_square_line(const mat__line_t &line1, const mat__line_t &line2, int32_t *touch_p) {
    mat_square_line square1, square2;
    TRY(square1.make(line1));
    if (!has_square_caps(line2)) {
        if (square1.is_rect()) return mat_dist_line2rect_touch(&line2, square1.rect(), touch_p);
        return touch_poly(line2, line2.w.r > 0, square1.poly, touch_p);
    }
    TRY(square2.make(line2));
    if (square1.is_rect() && square2.is_rect()) {
        return mat_dist_rect2rect_touch(square1.rect(), square2.rect(), touch_p);
    }
    if (square1.is_rect()) return touch_poly(*square1.rect(), true, square2.poly, touch_p);
    if (square2.is_rect()) return touch_poly(*square2.rect(), true, square1.poly, touch_p);

    mat__dist_t found = {{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    TRY(mat_dist_cont2cont_euclid(square1.poly, square2.poly, &found, DIST_MODE_INT_ONLY, 0));
    *touch_p = does_meet(found);
    return 0;
}

// Whether an end of one segment is within a distance of the other.
int32_t is_end_near(const mat__seg_t &ends, const mat__seg_t &seg, int64_t reach, int32_t *is_near) {
    for (const mat__point_t &end : {ends.ps, ends.pe}) {
        mat__point_t foot;
        int32_t dist;
        TRY(mat_dist_pt2seg_impl(&end, &seg, &foot, &dist));
        *is_near = dist <= reach;
        if (*is_near) break;
    }
    return 0;
}

}  // namespace

int32_t mat_dist_seg2line_touch(const mat__seg_t *seg, const mat__line_t *line, int32_t *touch_p) {
    const mat__line_t thin = as_line(*seg);
    return mat_dist_line2line_touch(&thin, line, touch_p);
}

int32_t mat_dist_seg2circle_touch(const mat__seg_t *seg, const mat__circle_t *circle, int32_t *touch_p) {
    const mat__line_t thin = as_line(*seg);
    return mat_dist_line2circle_touch(&thin, circle, touch_p);
}

int32_t mat_dist_seg2square_touch(const mat__seg_t *seg, const mat__square_t *square, int32_t *touch_p) {
    CHECK(IS_PTR(seg));

    const mat__line_t thin = as_line(*seg);
    return mat_dist_line2square_touch(&thin, square, touch_p);
}

int32_t mat_dist_line2line_touch(const mat__line_t *line1, const mat__line_t *line2, int32_t *touch_p) {
    if (has_square_caps(*line1)) return touch_square_line(*line1, *line2, touch_p);
    if (has_square_caps(*line2)) return touch_square_line(*line2, *line1, touch_p);

    const int64_t reach = int64_t{line1->w.r} + line2->w.r;
    TRY(is_end_near(line2->seg, line1->seg, reach, touch_p));
    if (*touch_p) return 0;
    TRY(is_end_near(line1->seg, line2->seg, reach, touch_p));
    if (*touch_p) return 0;
    TRY(mat__int_seg2seg(&line1->seg, &line2->seg, &mat_dist_scratch.ip, 0));
    *touch_p = mat_dist_scratch.ip.num > 0;
    return 0;
}

int32_t mat_dist_line2circle_touch(const mat__line_t *line, const mat__circle_t *circle, int32_t *touch_p) {
    if (has_square_caps(*line)) {
        mat_square_line square;
        TRY(square.make(*line));
        if (square.is_rect()) return mat_dist_rect2circle_touch(square.rect(), circle, touch_p);
        return touch_poly(*circle, true, square.poly, touch_p);
    }
    mat__point_t foot;
    int32_t dist;
    TRY(mat_dist_pt2seg_impl(&circle->pc, &line->seg, &foot, &dist));
    *touch_p = dist <= int64_t{line->w.r} + circle->r;
    return 0;
}

int32_t mat_dist_line2rect_touch(const mat__line_t *line, const mat__rect_t *rect, int32_t *touch_p) {
    CHECK(IS_PTR(line) && IS_PTR(rect) && IS_PTR(touch_p));
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    if (has_square_caps(*line)) {
        mat_square_line square;
        TRY(square.make(*line));
        if (square.is_rect()) return mat_dist_rect2rect_touch(square.rect(), rect, touch_p);
        return touch_poly(*rect, true, square.poly, touch_p);
    }
    const int64_t hx = rect->w / 2, hy = rect->h / 2;
    const mat__point_t c = moved_point(rect->pll, hx, hy);
    mat__dist_t to_stroke = {{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};
    TRY(mat_dist_pt2line(&c, line, DIST_MODE_FULL, &to_stroke));
    const mat__point_t t = to_stroke.pe;
    *touch_p = 1;
    if (to_stroke.inclusion != MAT_DIST_INC_NONE) return 0;
    if (to_stroke.dist <= hx + hy) {
        if (std::abs(int64_t{t.x} - c.x) <= hx && std::abs(int64_t{t.y} - c.y) <= hy) return 0;
        if (to_stroke.dist <= int_len(std::sqrt(double(hx) * hx + double(hy) * hy))) {
            mat__dist_t middle;
            TRY(mat_dist_seg2rect(&line->seg, rect, DIST_MODE_FULL, &middle.ps, &middle.pe, &middle.dist,
                                  &middle.intersect, &middle.inclusion));
            *touch_p = middle.dist <= int64_t{line->w.r};
            return 0;
        }
    }
    *touch_p = 0;
    return 0;
}

// Between the square's inner and its outer circle, f decides: the point of the line's middle nearest to the centre.
static int32_t touch_near_corner(const mat__line_t &line, const mat__square_t &square, const mat__point_t &f,
                                 int32_t *touch_p) {
    const mat__point_t pc = square.pc;
    const int64_t r = square.r, hw = line.w.r;
    const int64_t dx = int64_t{f.x} - pc.x, dy = int64_t{f.y} - pc.y;
    const int64_t adx = std::abs(dx), ady = std::abs(dy);
    const mat__point_t corner = moved_point(pc, (dx < 0 ? -r : r), (dy < 0 ? -r : r));
    *touch_p = 0;

    if (line.seg.ps.x == line.seg.pe.x || line.seg.ps.y == line.seg.pe.y) {
        if (!same_point(f, line.seg.ps) && !same_point(f, line.seg.pe)) return 0;
        if (std::max(adx, ady) > r + hw) return 0;
        if (std::min(adx, ady) > r) {
            const mat__seg_t side = {{sat_i32(pc.x - r), corner.y}, {sat_i32(pc.x + r), corner.y}};
            const mat__circle_t cap = {f, static_cast<int32_t>(hw)};
            TRY(mat__int_seg2circle(&side, &cap, &mat_dist_scratch.ip, 0));
            *touch_p = mat_dist_scratch.ip.num > 0;
            return 0;
        }
        *touch_p = 1;
        return 0;
    }

    CHECK((dx != 0 || dy != 0));
    mat__point_t foot;
    int32_t dist;
    TRY(mat_dist_pt2seg_impl(&corner, &line.seg, &foot, &dist));
    if (dist > hw && (adx > r || ady > r)) {
        mat__dist_t middle;
        TRY(mat_dist_seg2square(&line.seg, &square, &middle.ps, &middle.pe, &middle.dist, &middle.intersect,
                                &middle.inclusion));
        *touch_p = middle.dist <= hw;
        return 0;
    }
    *touch_p = 1;
    return 0;
}

int32_t mat_dist_line2square_touch(const mat__line_t *line, const mat__square_t *square, int32_t *touch_p) {
    if (has_square_caps(*line)) {
        const mat__rect_t rect = mat_dist_rect_of(*square);
        return mat_dist_line2rect_touch(line, &rect, touch_p);
    }
    mat__point_t f;
    int32_t dist;
    TRY(mat_dist_pt2seg_impl(&square->pc, &line->seg, &f, &dist));
    const int64_t hw = line->w.r;
    *touch_p = dist <= square->r + hw;
    if (*touch_p || dist > square->r * HALF_DIAGONAL + double(hw)) return 0;
    return touch_near_corner(*line, *square, f, touch_p);
}

int32_t mat_dist_circle2circle_touch(const mat__circle_t *circle1, const mat__circle_t *circle2, int32_t *touch_p) {
    const double reach = double(circle1->r) + circle2->r;
    const double dx = double(circle1->pc.x) - circle2->pc.x, dy = double(circle1->pc.y) - circle2->pc.y;
    *touch_p = reach * reach >= dx * dx + dy * dy;
    return 0;
}

// Halves are whole numbers: boxes of odd width that share a side come out as apart.
int32_t mat_dist_rect2rect_touch(const mat__rect_t *rect1, const mat__rect_t *rect2, int32_t *touch_p) {
    const auto apart = [](int64_t low1, int64_t size1, int64_t low2, int64_t size2) {
        return std::abs((low1 + size1 / 2) - (low2 + size2 / 2)) > size1 / 2 + size2 / 2;
    };
    *touch_p = !apart(rect1->pll.x, rect1->w, rect2->pll.x, rect2->w) &&
               !apart(rect1->pll.y, rect1->h, rect2->pll.y, rect2->h);
    return 0;
}

int32_t mat_dist_square2square_touch(const mat__square_t *square1, const mat__square_t *square2, int32_t *touch_p) {
    const int64_t reach = int64_t{square1->r} + square2->r;
    *touch_p = std::abs(int64_t{square1->pc.x} - square2->pc.x) <= reach &&
               std::abs(int64_t{square1->pc.y} - square2->pc.y) <= reach;
    return 0;
}

int32_t mat_dist_rect2circle_touch(const mat__rect_t *rect, const mat__circle_t *circle, int32_t *touch_p) {
    CHECK(IS_PTR(circle) && IS_PTR(rect) && IS_PTR(touch_p));
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    const int64_t hx = rect->w / 2, hy = rect->h / 2, r = circle->r;
    const int64_t adx = std::abs(circle->pc.x - (rect->pll.x + hx)), ady = std::abs(circle->pc.y - (rect->pll.y + hy));
    const double d2 = double(adx) * adx + double(ady) * ady;
    const double outer = std::sqrt(double(hx) * hx + double(hy) * hy) + double(r);
    const double inner = double(std::max(std::min(hx, hy), r));
    if (d2 > outer * outer) {
        *touch_p = 0;
    } else if (inner * inner > d2) {
        *touch_p = 1;
    } else if (adx < hx) {
        *touch_p = ady <= hy + r;
    } else if (ady > hy) {
        TRY(mat_int_rect2circle(rect, circle, &mat_dist_scratch.ip, 0));
        *touch_p = mat_dist_scratch.ip.num > 0;
    } else {
        *touch_p = adx <= r + hx;
    }
    return 0;
}

int32_t mat_dist_square2circle_touch(const mat__square_t *square, const mat__circle_t *circle, int32_t *touch_p) {
    const int64_t reach = int64_t{square->r} + circle->r;
    const int32_t dist = rounded_dist(square->pc, circle->pc);
    *touch_p = dist <= reach;
    if (*touch_p || dist > square->r * HALF_DIAGONAL + circle->r) return 0;

    const int64_t adx = std::abs(int64_t{square->pc.x} - circle->pc.x);
    const int64_t ady = std::abs(int64_t{square->pc.y} - circle->pc.y);
    if (std::max(adx, ady) > reach) return 0;
    *touch_p = std::min(adx, ady) <= square->r;
    if (*touch_p) return 0;
    TRY(mat_int_square2circle(square, circle, &mat_dist_scratch.ip, 0));
    *touch_p = mat_dist_scratch.ip.num > 0;
    return 0;
}
