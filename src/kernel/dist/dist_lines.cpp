// Distances of stroked lines. A line with round caps is its middle segment and discs about it; one with square caps is
// measured as the rectangle or the polygon that it covers.
//
// A kernel fills one record in its own order: ps on the first shape, pe on the second.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/dist/dist.h"

#include <utility>

#include "kernel/base/check.h"
#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/base/square_cap.h"
#include "kernel/int/int.h"
#include "kernel/query/query_inside.h"

namespace {

constexpr mat__dist_t NOTHING_FOUND = {{0, 0}, {0, 0}, MAT_FAR, 0, MAT_DIST_INC_NONE};

void meet_at(const mat__point_t &p, mat__dist_t *d) {
    *d = {p, p, 0, 1, MAT_DIST_INC_NONE};
}

// The same where one shape lies in the other and touches it from inside.
void touch_at(const mat__point_t &p, mat__dist_t *d) {
    *d = {p, p, 0, 1, d->inclusion};
}

// The shapes meet at the first point that an intersection routine left in the scratch.
bool meet_at_found(mat__dist_t *d) {
    if (mat_dist_scratch.ip.num == 0) return false;
    meet_at(mat_dist_scratch.ip.pt[0], d);
    return true;
}

// Strokes whose middles are further apart than their half widths, and by more than the rounding of their outlines:
// looking for a crossing would be in vain.
bool is_surely_apart(int32_t middles, int64_t reach) {
    constexpr int64_t ROUNDING = 4;
    return middles > reach + ROUNDING;
}

void give(const mat__dist_t &d, mat__point_t *on_first, mat__point_t *on_second, int32_t *dist, int32_t *intersect,
          int32_t *inclusion) {
    *on_first = d.ps;
    *on_second = d.pe;
    *dist = d.dist;
    *intersect = d.intersect;
    *inclusion = d.inclusion;
}

// The same two shapes in the other order.
void exchange(mat__dist_t *d) {
    std::swap(d->ps, d->pe);
    d->inclusion = -d->inclusion;
}

int32_t disc_to_disc(const mat__point_t &pc1, int32_t r1, const mat__point_t &pc2, int32_t r2, int32_t mode,
                     mat__dist_t *d) {
    const mat__circle_t disc1 = {pc1, r1}, disc2 = {pc2, r2};
    return mat_dist_circle2circle(&disc1, &disc2, mode, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion);
}

int32_t seg_to_disc(const mat__seg_t &seg, const mat__circle_t &disc, int32_t mode, mat__dist_t *d) {
    return mat_dist_seg2circle(&seg, &disc, mode, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion);
}

// A shape with an area, or one without, against the polygon of a line.
template <class Shape>
int32_t shape_to_poly(const Shape &shape, bool has_area, const mat__cont_rec_t *poly, int32_t mode, mat__dist_t *d) {
    mat__outline_t *outline = &mat_dist_scratch.outline1;
    TRY(outline_of(shape, outline));
    return mat_dist_outline2cont_noedge(outline, has_area, poly, mode, 0, d);
}

// ---- A point: ps is the point, pe lies on the line ----

// Along an axis: `along` is the coordinate that changes, `across` the other.
int32_t point_to_axis_line(const mat__point_t &point, const mat__line_t &line, int32_t mat__point_t::*along,
                           int32_t mat__point_t::*across, int32_t mode, mat__dist_t *d) {
    mat__point_t low = line.seg.ps, high = line.seg.pe;
    if (!(low.*along < high.*along)) std::swap(low, high);
    const int32_t hw = half_width(line);
    const bool beyond = point.*along < low.*along || point.*along > high.*along;
    if (beyond) {
        const mat__circle_t cap = {point.*along < low.*along ? low : high, hw};
        if (mode != DIST_MODE_INT_ONLY) return mat_dist_pt2circle_impl(&point, &cap, &d->pe, &d->dist, &d->inclusion);
        d->intersect = point_dist(point, cap.pc) <= hw;
        return 0;
    }
    const int64_t off = int64_t{point.*across} - low.*across;
    const int64_t gap = std::abs(off) - hw;
    if (mode == DIST_MODE_INT_ONLY) {
        d->intersect = gap <= 0;
        return 0;
    }
    d->pe.*along = point.*along;
    d->pe.*across = sat_i32(int64_t{low.*across} + (off >= 0 ? hw : -int64_t{hw}));
    d->dist = sat_i32(gap);
    d->inclusion = gap <= 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;
    return 0;
}

int32_t point_to_slanted_line(const mat__point_t &point, const mat__line_t &line, int32_t mode, mat__dist_t *d) {
    mat__circle_t disc = {{0, 0}, half_width(line)};
    int32_t to_middle;
    TRY(mat_dist_pt2seg_impl(&point, &line.seg, &disc.pc, &to_middle));
    if (mode != DIST_MODE_INT_ONLY) return mat_dist_pt2circle_impl(&point, &disc, &d->pe, &d->dist, &d->inclusion);
    d->intersect = disc.r > point_dist(point, disc.pc);  // the edge itself is outside
    return 0;
}

int32_t point_to_line(const mat__point_t &point, const mat__line_t &line, int32_t mode, mat__dist_t *d) {
    d->ps = point;
    if (has_square_caps(line)) {
        mat_square_line square;
        TRY(square.make(line));
        if (square.is_rect()) return mat_dist_pt2rect(&point, square.rect(), &d->pe, &d->dist, &d->inclusion);
        TRY(mat_trans_point_outline(&point, &mat_dist_scratch.outline1));
        return mat_dist_outline2cont_noedge(&mat_dist_scratch.outline1, 0, square.poly, mode, 0, d);
    }
    int32_t kind;
    TRY(mat_query_line_kind(&line, &kind));
    switch (kind) {
    case 0:
        if (line.w.r > 0) {
            const mat__circle_t disc = {line.seg.ps, half_width(line)};
            return mat_dist_pt2circle_impl(&point, &disc, &d->pe, &d->dist, &d->inclusion);
        }
        d->pe = line.seg.ps;
        d->dist = rounded_dist(point, d->pe);
        d->inclusion = MAT_DIST_INC_NONE;
        return 0;
    case 1:
        return point_to_axis_line(point, line, &mat__point_t::y, &mat__point_t::x, mode, d);
    case 2:
        return point_to_axis_line(point, line, &mat__point_t::x, &mat__point_t::y, mode, d);
    }
    return point_to_slanted_line(point, line, mode, d);
}

// ---- A segment ----

// Where a segment leaves a stroke: it is widened by as little as makes it meet the outline.
int32_t find_exit(const mat__seg_t &seg, const mat__line_t &line, int32_t nearer_end, mat__dist_t *d) {
    mat__ip_t *ip = &mat_dist_scratch.ip;
    mat__line_t widened = {seg, {MAT_CAP_ROUND, nearer_end >= 2 ? nearer_end + 1u : 2u}};
    TRY(mat_int_line2line(&widened, &line, ip, 0));
    if (ip->num == 0) {
        widened.w.r = 3;
        TRY(mat_int_line2line(&widened, &line, ip, 0));
    }
    if (ip->num == 0) {
        meet_at(d->pe, d);
        return 0;
    }
    const mat__point_t *p = ip->pt;
    meet_at(ip->num == 1 ? p[0] : int_midpoint(p[0], p[1]), d);
    return 0;
}

// Where a segment leaves a cap by more than rounding, it may still lie in the line: then its crossing gives the distance
// even in a mode that ignores crossings.
int32_t seg_to_cap(const mat__seg_t &seg, const mat__circle_t &cap, int32_t mode, mat__dist_t *d) {
    const auto beyond = [&](const mat__point_t &end) { return int64_t{rounded_dist(end, cap.pc)} - cap.r; };
    if (beyond(seg.ps) < -1 && beyond(seg.pe) > 1) mode = DIST_MODE_FULL;
    return seg_to_disc(seg, cap, mode, d);
}

//      ____________________        The segment's nearest point to the stroke is one of its ends, or the point nearest
//     (  a--------------b  )       to an end a or b of the middle. Inside the stroke the end nearer to its edge counts.
//      ````````````````````
int32_t seg_to_round_line(const mat__seg_t &seg, const mat__line_t &line, int32_t mode, mat__dist_t *d) {
    const mat__circle_t start = {line.seg.ps, half_width(line)}, end = {line.seg.pe, half_width(line)};
    TRY(seg_to_cap(seg, start, mode, d));
    bool inside = d->inclusion != MAT_DIST_INC_NONE;
    if (!inside && !d->intersect) {
        mat__dist_t at_end = NOTHING_FOUND;
        TRY(seg_to_cap(seg, end, mode, &at_end));
        inside = at_end.inclusion != MAT_DIST_INC_NONE;
        if (inside || at_end.dist < d->dist) *d = at_end;
    }
    d->intersect = 0;

    mat__dist_t ps = NOTHING_FOUND, pe = NOTHING_FOUND;
    TRY(point_to_line(seg.ps, line, DIST_MODE_FULL, &ps));
    TRY(point_to_line(seg.pe, line, DIST_MODE_FULL, &pe));
    if (inside || ps.inclusion != MAT_DIST_INC_NONE || ps.dist < d->dist) *d = ps;
    inside = inside || ps.inclusion != MAT_DIST_INC_NONE;
    d->inclusion = inside ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;

    const bool end_in = pe.inclusion != MAT_DIST_INC_NONE;
    if (inside && !end_in && pe.dist != 0) return find_exit(seg, line, std::min(std::abs(ps.dist), pe.dist), d);
    if (!inside && end_in) {
        if (pe.dist >= -1) {
            meet_at(pe.pe, d);
        } else if (d->dist == 1) {
            meet_at(ps.pe, d);
        } else if (d->dist == 0) {
            d->intersect = 1;
        } else {
            CHECK_AS(mode != DIST_MODE_NON_INT, "*dist == 0");
            return find_exit(seg, line, std::min(d->dist, -pe.dist), d);
        }
        return 0;
    }
    if (inside ? pe.dist > d->dist : pe.dist < d->dist) {
        const int32_t inclusion = d->inclusion;
        *d = pe;
        d->inclusion = inclusion;
    }
    if (d->dist != 0) return 0;
    if (inside) {
        d->dist = -1;  // along the edge, but inside
    } else {
        d->intersect = 1;
    }
    return 0;
}

int32_t seg_to_line(const mat__seg_t &seg, const mat__line_t &line, int32_t mode, mat__dist_t *d) {
    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        TRY(mat_dist_seg2seg(&seg, &line.seg, mode, &d->ps, &d->pe, &d->dist, &d->intersect));
        if (is_surely_apart(d->dist, line.w.r)) mode = DIST_MODE_NON_INT;
        *d = NOTHING_FOUND;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_seg2line(&seg, &line, &mat_dist_scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }
    if (!has_square_caps(line)) return seg_to_round_line(seg, line, mode, d);

    mat_square_line square;
    TRY(square.make(line));
    if (!square.is_rect()) return shape_to_poly(seg, false, square.poly, mode, d);
    return mat_dist_seg2rect(&seg, square.rect(), DIST_MODE_NON_INT, &d->ps, &d->pe, &d->dist, &d->intersect,
                             &d->inclusion);
}

// ---- A disc: ps lies on the line, pe on the circle ----

// The stroke is as wide as the circle or wider: its disc nearest to the centre is measured.
int32_t wide_line_to_circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t *d) {
    const int32_t hw = half_width(line);
    mat__point_t q;
    int32_t to_middle;
    TRY(mat_dist_pt2seg_impl(&circle.pc, &line.seg, &q, &to_middle));
    const double dx = double(line.seg.ps.x) - line.seg.pe.x, dy = double(line.seg.ps.y) - line.seg.pe.y;
    if (to_middle == 0 && (dx != 0 || dy != 0)) {
        const double len = std::sqrt(dx * dx + dy * dy);
        const auto beside = [&](double r) -> mat__point_t {
            return {trunc_i32(circle.pc.x + r * (dy / len)), trunc_i32(circle.pc.y + r * (-dx / len))};
        };
        const int32_t dist = circle.r - hw;
        *d = {beside(hw), beside(circle.r), dist, dist == 0, dist == 0 ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1};
        return 0;
    }
    TRY(disc_to_disc(q, hw, circle.pc, circle.r, DIST_MODE_NON_INT, d));
    if (d->dist > 0 || (d->dist < 0 && d->inclusion == MAT_DIST_INC_2_IN_1)) return 0;
    if (d->dist < -1 && mode == DIST_MODE_NON_INT) {
        const int32_t *inclusion = &d->inclusion;
        if (!SOFT_CHECK(*inclusion == MAT_DIST_INC_2_IN_1))
            return MAT_DIST_ERR_ARGUMENT;  // they cross, and nobody looked for that
    }
    touch_at(d->pe, d);
    return 0;
}

int32_t narrow_line_to_circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t *d) {
    mat__dist_t middle = NOTHING_FOUND;
    TRY(seg_to_disc(line.seg, circle, DIST_MODE_NON_INT, &middle));
    TRY(disc_to_disc(middle.ps, half_width(line), circle.pc, circle.r, DIST_MODE_NON_INT, d));
    const bool is_apart_or_in = d->dist > 0 || (d->dist < 0 && d->inclusion == MAT_DIST_INC_1_IN_2);
    if (is_apart_or_in || (d->dist < -1 && mode == DIST_MODE_NON_INT)) return 0;
    touch_at(d->ps, d);
    return 0;
}

int32_t line_to_circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t *d) {
    if (circle.r == 0) {
        TRY(point_to_line(circle.pc, line, DIST_MODE_FULL, d));
        exchange(d);
        return 0;
    }
    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        TRY(mat_dist_pt2seg_impl(&circle.pc, &line.seg, &d->ps, &d->dist));
        if (is_surely_apart(d->dist, int64_t{line.w.r} + circle.r)) mode = DIST_MODE_NON_INT;
        *d = NOTHING_FOUND;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_line2circle(&line, &circle, &mat_dist_scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }
    if (has_square_caps(line)) {
        mat_square_line square;
        TRY(square.make(line));
        if (square.is_rect()) {
            return mat_dist_rect2circle(square.rect(), &circle, DIST_MODE_NON_INT, &d->ps, &d->pe, &d->dist,
                                        &d->intersect, &d->inclusion);
        }
        TRY(shape_to_poly(circle, true, square.poly, DIST_MODE_NON_INT, d));
        exchange(d);
        d->intersect = 0;  // left to who asked for crossings
        return 0;
    }
    return half_width(line) >= circle.r ? wide_line_to_circle(line, circle, mode, d)
                                        : narrow_line_to_circle(line, circle, mode, d);
}

// ---- A rectangle: ps lies on the line, pe on the rectangle ----

// The line's middle lies in the rectangle: the end nearer to a side counts.
int32_t line_in_rect(const mat__line_t &line, const mat__rect_t &rect, mat__dist_t *d) {
    mat__point_t on_rect, on_rect2;
    int32_t depth, depth2, inclusion;
    TRY(mat_dist_pt2rect(&line.seg.ps, &rect, &on_rect, &depth, &inclusion));
    TRY(mat_dist_pt2rect(&line.seg.pe, &rect, &on_rect2, &depth2, &inclusion));
    mat__circle_t disc = {line.seg.ps, half_width(line)};
    if (depth2 > depth) {
        disc.pc = line.seg.pe;
        on_rect = on_rect2;
    }
    TRY(mat_dist_pt2circle_impl(&on_rect, &disc, &d->ps, &d->dist, &inclusion));
    d->pe = on_rect;
    d->dist = -d->dist;
    if (d->dist >= 0) {  // the stroke reaches out by that much
        d->intersect = 1;
    } else {
        d->inclusion = MAT_DIST_INC_1_IN_2;
    }
    return 0;
}

//      8 | 9 | 10       t, the stroke's point nearest to the lower left corner, determines which corner or side of the
//     ---+---+---       rectangle is nearest to the stroke: the one of t's zone.
//      4 | 5 | 6
//     ---+---+---
//      0 | 1 | 2
int32_t line_beside_rect(const mat__line_t &line, const mat__rect_t &rect, mat__dist_t *d) {
    const int64_t dx = int64_t{d->ps.x} - rect.pll.x, dy = int64_t{d->ps.y} - rect.pll.y;
    const bool in_x = 0 <= dx && dx <= rect.w, in_y = 0 <= dy && dy <= rect.h;
    if (((dx == 0 || dx == rect.w) && in_y) || ((dy == 0 || dy == rect.h) && in_x)) {
        meet_at(d->ps, d);
        return 0;
    }
    const mat__point_t ll = rect.pll;
    const mat__point_t ur = moved_point(ll, rect.w, rect.h);
    const mat__point_t lr = {ur.x, ll.y}, ul = {ll.x, ur.y};
    mat__seg_t side;
    switch (zone_of(d->ps, rect)) {
    case 0:
        return 0;
    case 2:
        side = {lr, lr};
        break;
    case 8:
        side = {ul, ul};
        break;
    case 10:
        side = {ur, ur};
        break;
    case 1:
        side = {ll, lr};
        break;
    case 4:
        side = {ll, ul};
        break;
    case 6:
        side = {lr, ur};
        break;
    case 9:
        side = {ul, ur};
        break;
    default:
        return line_in_rect(line, rect, d);
    }
    if (same_point(side.ps, side.pe)) {
        TRY(point_to_line(side.ps, line, DIST_MODE_FULL, d));
    } else {
        TRY(seg_to_line(side, line, DIST_MODE_NON_INT, d));
    }
    std::swap(d->ps, d->pe);
    d->intersect = 0;
    d->inclusion = MAT_DIST_INC_NONE;
    if (d->dist < 0) meet_at(d->pe, d);
    return 0;
}

int32_t round_line_to_rect(const mat__line_t &line, const mat__rect_t &rect, int32_t mode, mat__dist_t *d) {
    constexpr int32_t FAR_CORNER = 2;  // a corner further out than rounding takes it: no need for the others
    const int32_t x2 = sat_i32(int64_t{rect.pll.x} + rect.w), y2 = sat_i32(int64_t{rect.pll.y} + rect.h);
    const mat__point_t corners[] = {rect.pll, {rect.pll.x, y2}, {x2, rect.pll.y}, {x2, y2}};
    mat__dist_t at[4];
    int32_t lowest = MAT_FAR, highest = -MAT_FAR, best = 0;
    bool all_outside = false, all_inside = false;
    const auto judge = [&] {
        lowest = std::min({at[0].dist, at[1].dist, at[2].dist, at[3].dist});
        highest = std::max({at[0].dist, at[1].dist, at[2].dist, at[3].dist});
        all_outside = lowest >= 0;
        all_inside = highest <= 0;
    };
    for (int i = 0; i < 4; ++i) {
        at[i] = NOTHING_FOUND;
        TRY(point_to_line(corners[i], line, DIST_MODE_FULL, &at[i]));
        if (i == 0 && at[0].dist > FAR_CORNER) {
            all_outside = true;
            break;
        }
    }
    if (!all_outside) {
        judge();
        if (!all_outside && !all_inside) {
            for (mat__dist_t &corner : at) {
                if (std::abs(corner.dist) <= FAR_CORNER) corner.dist = 0;
            }
            judge();
        }
        if (!all_outside && !all_inside && mode != DIST_MODE_NON_INT) {  // a crossing that rounding hid
            const auto least = [](const mat__dist_t &a, const mat__dist_t &b) {
                return std::abs(a.dist) < std::abs(b.dist);
            };
            meet_at(std::min_element(at, at + 4, least)->pe, d);
            return 0;
        }
        CHECK(all_outside || all_inside, MAT_TRANS_ERR_ARGUMENT);
    }
    if (all_inside) {
        for (int i = 1; i < 4; ++i) {
            if (at[i].dist > at[best].dist) best = i;
        }
    }
    *d = at[best];
    std::swap(d->ps, d->pe);
    d->inclusion = MAT_DIST_INC_NONE;
    if (!all_inside) return line_beside_rect(line, rect, d);
    if (d->dist != 0) {
        d->inclusion = MAT_DIST_INC_2_IN_1;
    } else {
        d->intersect = 1;
    }
    return 0;
}

int32_t line_to_rect(const mat__line_t &line, const mat__rect_t &rect, int32_t mode, mat__dist_t *d) {
    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        TRY(mat_dist_seg2rect(&line.seg, &rect, mode, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion));
        if (is_surely_apart(d->dist, line.w.r)) mode = DIST_MODE_NON_INT;
        *d = NOTHING_FOUND;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_line2rect(&line, &rect, &mat_dist_scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }
    if (!has_square_caps(line)) return round_line_to_rect(line, rect, mode, d);

    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) {
        return mat_dist_rect2rect(square.rect(), &rect, DIST_MODE_NON_INT, &d->ps, &d->pe, &d->dist, &d->intersect,
                                  &d->inclusion);
    }
    TRY(shape_to_poly(rect, true, square.poly, DIST_MODE_NON_INT, d));
    exchange(d);
    return 0;
}

// ---- Another line ----

int32_t equal_lines(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t *d) {
    mat__point_t q1, q2;
    TRY(mat_dist_seg2seg(&line1.seg, &line2.seg, mode, &q1, &q2, &d->dist, &d->intersect));
    TRY(disc_to_disc(q1, half_width(line1), q2, half_width(line2), mode, d));
    if (d->dist < 0 && mode != DIST_MODE_NON_INT) meet_at(d->ps, d);  // neither can lie in the other
    d->inclusion = MAT_DIST_INC_NONE;
    return 0;
}

// One cap of a line against another line: crossings are sought only when the distance leaves the question open.
int32_t line_to_cap(const mat__line_t &line, const mat__point_t &end, int32_t hw, mat__dist_t *d) {
    const mat__circle_t cap = {end, hw};
    if (line_to_circle(line, cap, DIST_MODE_NON_INT, d) == 0) return 0;
    *d = NOTHING_FOUND;
    TRY(line_to_circle(line, cap, DIST_MODE_FULL, d));
    return 0;
}

// ps lies on the wide line, pe on the narrow one.
int32_t wide_to_narrow(const mat__line_t &wide, const mat__line_t &narrow, int32_t mode, mat__dist_t *d) {
    TRY(line_to_cap(wide, narrow.seg.ps, half_width(narrow), d));
    if (d->dist == 0) {
        d->intersect = 1;
        d->inclusion = MAT_DIST_INC_NONE;
        return 0;
    }
    mat__dist_t other = NOTHING_FOUND;
    TRY(line_to_cap(wide, narrow.seg.pe, half_width(narrow), &other));
    if (d->dist < 0 && other.dist <= 0) {
        if (other.dist > d->dist) *d = other;
        d->intersect = d->dist == 0;
        d->inclusion = d->dist == 0 ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1;
        return 0;
    }
    if (d->dist < 0) {  // one cap inside, one outside
        const mat__circle_t cap = {narrow.seg.pe, half_width(narrow)};
        mat__dist_t crossing = NOTHING_FOUND;
        TRY(line_to_circle(wide, cap, DIST_MODE_FULL, &crossing));
        if (crossing.intersect) {
            *d = crossing;
            return 0;
        }
        CHECK_AS(mode != DIST_MODE_NON_INT, "int1");
        meet_at(d->pe, d);
        return 0;
    }
    if (other.dist < d->dist) *d = other;
    for (const mat__point_t &end : {wide.seg.ps, wide.seg.pe}) {
        other = NOTHING_FOUND;
        const mat__circle_t cap = {end, half_width(wide)};
        TRY(mode == DIST_MODE_NON_INT ? line_to_circle(narrow, cap, mode, &other)
                                      : line_to_cap(narrow, end, cap.r, &other));
        exchange(&other);
        if (other.dist < d->dist) *d = other;
    }
    if (d->dist < 0 && mode != DIST_MODE_NON_INT) meet_at(d->ps, d);
    d->intersect = d->dist == 0;
    d->inclusion = MAT_DIST_INC_NONE;
    return 0;
}

int32_t round_lines(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t *d) {
    if (line1.w.r == line2.w.r) return equal_lines(line1, line2, mode, d);
    if (line1.w.r > line2.w.r) return wide_to_narrow(line1, line2, mode, d);
    TRY(wide_to_narrow(line2, line1, mode, d));
    exchange(d);
    return 0;
}

// The first line has square caps.
int32_t square_line_to_line(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t *d) {
    mat_square_line square1, square2;
    TRY(square1.make(line1));
    if (!has_square_caps(line2)) {
        if (square1.is_rect()) {
            TRY(line_to_rect(line2, *square1.rect(), DIST_MODE_NON_INT, d));
        } else {
            TRY(shape_to_poly(line2, line2.w.r > 0, square1.poly, mode, d));
        }
        exchange(d);
        return 0;
    }
    TRY(square2.make(line2));
    if (square1.is_rect() && square2.is_rect()) {
        return mat_dist_rect2rect(square1.rect(), square2.rect(), DIST_MODE_NON_INT, &d->ps, &d->pe, &d->dist,
                                  &d->intersect, &d->inclusion);
    }
    if (square1.is_rect()) return shape_to_poly(*square1.rect(), true, square2.poly, mode, d);
    if (square2.is_rect()) {
        TRY(shape_to_poly(*square2.rect(), true, square1.poly, mode, d));
        exchange(d);
        return 0;
    }
    return mat_dist_cont2cont_euclid(square1.poly, square2.poly, d, mode, 0);
}

int32_t line_to_line(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t *d) {
    if (mode == DIST_MODE_FULL && !has_square_caps(line1) && !has_square_caps(line2)) {
        TRY(mat_dist_seg2seg(&line1.seg, &line2.seg, mode, &d->ps, &d->pe, &d->dist, &d->intersect));
        if (is_surely_apart(d->dist, int64_t{line1.w.r} + line2.w.r)) mode = DIST_MODE_NON_INT;
        *d = NOTHING_FOUND;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_line2line(&line1, &line2, &mat_dist_scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }
    if (has_square_caps(line1)) return square_line_to_line(line1, line2, mode, d);
    if (has_square_caps(line2)) {
        TRY(square_line_to_line(line2, line1, mode, d));
        exchange(d);
        return 0;
    }
    return round_lines(line1, line2, mode, d);
}

// ---- Curves and stroked arcs: ps lies on the line ----

int32_t round_line_to_curve(const mat__line_t &line, const mat__curve_t &curve, mat__dist_t *d) {
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    mat__dist_t middle = NOTHING_FOUND;
    const int32_t hw = half_width(line);
    TRY(mat_dist_seg2curve(&line.seg, &curve, DIST_MODE_FULL, &middle.ps, &middle.pe, &middle.dist, &middle.intersect));
    if (!is_surely_apart(middle.dist, hw)) {
        TRY(mat__int_line2curve(&line, &curve, &scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }
    if (middle.dist == hw) {
        meet_at(middle.pe, d);
        return 0;
    }
    if (middle.dist > hw) {
        const mat__circle_t disc = {middle.ps, hw};
        d->pe = middle.pe;
        TRY(mat_dist_pt2circle_impl(&middle.pe, &disc, &d->ps, &d->dist, &d->inclusion));
        d->inclusion = MAT_DIST_INC_NONE;
        d->intersect = d->dist == 0;
        return 0;
    }
    // It reaches into the stroke and doesn't cross its edge.
    TRY(mat_trans_curve_outline(&curve, &scratch.outline1));
    TRY(mat__trans_line_outline(&line, &scratch.outline2));
    TRY(mat_dist_outline2outline(&scratch.outline1, &scratch.outline2, d));
    std::swap(d->ps, d->pe);
    d->dist = -std::abs(d->dist);
    d->intersect = d->dist == 0;
    d->inclusion = d->dist == 0 ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1;
    return 0;
}

int32_t line_to_curve(const mat__line_t &line, const mat__curve_t &curve, mat__dist_t *d) {
    if (!has_square_caps(line)) return round_line_to_curve(line, curve, d);

    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) {
        return mat_dist_rect2curve(square.rect(), &curve, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion);
    }
    TRY(shape_to_poly(curve, false, square.poly, DIST_MODE_FULL, d));
    exchange(d);
    return 0;
}

int32_t square_line_to_arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t *d) {
    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) {
        return mat_dist_rect2arc(square.rect(), &arc, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion);
    }
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    int32_t is_cont = 0;
    TRY(mat_trans_arc_outline(&arc, &scratch.outline1));
    TRY(mat_dist_arc_ring_cont(&scratch.outline1, &arc, scratch.ring, &is_cont));
    if (is_cont) {
        TRY(mat_dist_cont2cont_euclid(scratch.ring, square.poly, d, DIST_MODE_FULL, 0));
    } else {
        TRY(mat_dist_outline2cont_noedge(&scratch.outline1, arc.w.r > 0, square.poly, DIST_MODE_FULL, 0, d));
    }
    exchange(d);
    return 0;
}

// An outline inside a disc is measured at its deepest point, as a disc against the stroke there.
bool is_disc(const mat__outline_t &outline) {
    return outline.num == 1 && outline.s[0].type == MAT_SHAPE_CIRCLE;
}

int32_t round_line_to_arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t *d) {
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    mat__dist_t middle = NOTHING_FOUND;
    TRY(mat_dist_seg2curve(&line.seg, arc_curve(&arc), DIST_MODE_FULL, &middle.ps, &middle.pe, &middle.dist,
                           &middle.intersect));
    if (!is_surely_apart(middle.dist, int64_t{line.w.r} + arc.w.r)) {
        TRY(mat_int_line2arc(&line, &arc, &scratch.ip, 0));
        if (meet_at_found(d)) return 0;
    }

    int32_t is_cont = 0;
    TRY(mat__trans_line_outline(&line, &scratch.outline2));
    TRY(mat_trans_arc_outline(&arc, &scratch.outline1));
    TRY(mat_dist_arc_ring_cont(&scratch.outline1, &arc, scratch.ring, &is_cont));
    if (is_cont) {
        TRY(mat_dist_outline2cont_noedge(&scratch.outline2, line.w.r > 0, scratch.ring, DIST_MODE_FULL, 0, d));
        if (d->dist == 0) d->intersect = 1;
        return 0;
    }
    TRY(mat_dist_outline2outline(&scratch.outline1, &scratch.outline2, d));
    if (d->dist < 0 && is_disc(scratch.outline1)) {
        const mat__circle_t disc = scratch.outline1.s[0].s.circle;
        return line_to_circle(line, disc, DIST_MODE_FULL, d);
    }
    if (d->dist < 0 && is_disc(scratch.outline2)) {
        const mat__circle_t disc = scratch.outline2.s[0].s.circle;
        TRY(mat_dist_arc2circle(&arc, &disc, &d->ps, &d->pe, &d->dist, &d->intersect, &d->inclusion));
        exchange(d);
        return 0;
    }
    std::swap(d->ps, d->pe);
    d->inclusion = MAT_DIST_INC_NONE;
    if (d->dist == 0) {
        d->intersect = 1;
        return 0;
    }
    const int64_t hw = line.w.r, arc_hw = arc.w.r;
    if (hw < 2 * arc_hw && d->dist < 2 * arc_hw) {
        const mat__point_t on_line = d->ps;
        TRY(mat_dist_pt2arc(&on_line, &arc, &d->pe, &d->dist, &d->inclusion));
        CHECK(d->dist >= 0 || d->inclusion == MAT_DIST_INC_1_IN_2);
        if (d->dist == 0) d->intersect = 1;
    }
    if (hw > arc_hw && d->dist < hw && d->dist > 0) {
        mat__dist_t on_arc = NOTHING_FOUND;
        TRY(point_to_line(d->pe, line, DIST_MODE_FULL, &on_arc));
        d->ps = on_arc.pe;
        d->dist = on_arc.dist;
        d->inclusion = on_arc.dist < 0 ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_NONE;
        if (d->dist == 0) d->intersect = 1;
    }
    return 0;
}

}  // namespace

// ---- The kernels ----

int32_t mat_dist_pt2line(const mat__point_t *point, const mat__line_t *line, int32_t mode, mat__dist_t *mat_dist_p) {
    CHECK(IS_PTR(point) && IS_PTR(line) && IS_PTR(mat_dist_p));
    return point_to_line(*point, *line, mode, mat_dist_p);
}

int32_t mat_dist_seg2line(const mat__seg_t *seg, const mat__line_t *line, int32_t mode, mat__point_t *p_on_seg,
                          mat__point_t *p_on_line, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(IS_PTR(line) && IS_PTR(seg) && IS_PTR(p_on_line) && IS_PTR(p_on_seg) && IS_PTR(dist) && IS_PTR(intersect) &&
              IS_PTR(inclusion));
    mat__dist_t d = NOTHING_FOUND;
    TRY(seg_to_line(*seg, *line, mode, &d));
    give(d, p_on_seg, p_on_line, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_line2line(const mat__line_t *line1, const mat__line_t *line2, int32_t mode, mat__point_t *p_on_line1,
                           mat__point_t *p_on_line2, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(IS_PTR(line1) && IS_PTR(line2) && IS_PTR(p_on_line1) && IS_PTR(p_on_line2) && IS_PTR(dist) &&
              IS_PTR(intersect) && IS_PTR(inclusion));
    mat__dist_t d = NOTHING_FOUND;
    TRY(line_to_line(*line1, *line2, mode, &d));
    give(d, p_on_line1, p_on_line2, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_line2circle(const mat__line_t *line, const mat__circle_t *circle, int32_t mode,
                             mat__point_t *p_on_line, mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect,
                             int32_t *inclusion) {
    CHECK(IS_PTR(line) && IS_PTR(circle) && IS_PTR(p_on_circle) && IS_PTR(p_on_line) && IS_PTR(dist));
    CHECK(circle->r >= 0, MAT_DIST_ERR_SHAPE);
    mat__dist_t d = NOTHING_FOUND;
    // Logged by the kernel itself where lines that cross are asked for their distance all the same.
    if (const int32_t status = line_to_circle(*line, *circle, mode, &d)) return status;
    give(d, p_on_line, p_on_circle, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_line2rect(const mat__line_t *line, const mat__rect_t *rect, int32_t mode, mat__point_t *p_on_line,
                           mat__point_t *p_on_rect, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(IS_PTR(line) && IS_PTR(rect) && IS_PTR(p_on_rect) && IS_PTR(p_on_line) && IS_PTR(dist));
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);
    mat__dist_t d = NOTHING_FOUND;
    TRY(line_to_rect(*line, *rect, mode, &d));
    give(d, p_on_line, p_on_rect, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_line2square(const mat__line_t *line, const mat__square_t *square, int32_t mode,
                             mat__point_t *p_on_line, mat__point_t *p_on_square, int32_t *dist, int32_t *intersect,
                             int32_t *inclusion) {
    CHECK(IS_PTR(square));
    const mat__rect_t rect = mat_dist_rect_of(*square);
    return mat_dist_line2rect(line, &rect, mode, p_on_line, p_on_square, dist, intersect, inclusion);
}

int32_t mat_dist_line2curve(const mat__line_t *line, const mat__curve_t *curve, mat__point_t *p_on_curve,
                            mat__point_t *p_on_line, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(IS_PTR(line) && IS_PTR(curve) && IS_PTR(p_on_curve) && IS_PTR(p_on_line) && IS_PTR(dist));
    mat__dist_t d = NOTHING_FOUND;
    TRY(line_to_curve(*line, *curve, &d));
    give(d, p_on_line, p_on_curve, dist, intersect, inclusion);
    return 0;
}

int32_t mat_dist_line2arc(const mat__line_t *line, const mat__arc_t *arc, mat__point_t *p_on_arc,
                          mat__point_t *p_on_line, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(IS_PTR(line) && IS_PTR(arc) && IS_PTR(p_on_arc) && IS_PTR(p_on_line) && IS_PTR(dist));
    mat__dist_t d = NOTHING_FOUND;
    TRY(has_square_caps(*line) ? square_line_to_arc(*line, *arc, &d) : round_line_to_arc(*line, *arc, &d));
    give(d, p_on_line, p_on_arc, dist, intersect, inclusion);
    return 0;
}
