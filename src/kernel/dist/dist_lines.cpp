// The distances of stroked lines. A line with round caps is its middle segment and the discs about it; one with square
// caps is measured as the rectangle or the polygon that it covers.
//
// A search for crossings is costly, so the middle segment is measured first: strokes that are surely apart need none.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/square_cap.h"
#include "kernel/dist/dist.h"
#include "kernel/int/int.h"

namespace {

// Whether middles are farther apart than their half widths and the rounding of both outlines.
bool are_surely_apart(const mat__dist_t &middles, int64_t half_widths) {
    constexpr int64_t ROUNDING = 4;
    return middles.dist > half_widths + ROUNDING;
}

// A shape with an area, or one without, against the polygon of a line.
template <class Shape>
int32_t shape_to_poly(const Shape &shape, bool has_area, const mat__cont_rec_t *poly, int32_t mode, mat__dist_t &d) {
    mat__outline_t &outline = mat_dist_scratch.outline1;
    TRY(outline_of(shape, &outline));
    return mat_dist_outline2cont(outline, has_area, poly, mode, d);
}

template <class Shape>
int32_t poly_to_shape(const mat__cont_rec_t *poly, const Shape &shape, bool has_area, int32_t mode, mat__dist_t &d) {
    TRY(shape_to_poly(shape, has_area, poly, mode, d));
    d = mat_dist_exchanged(d);
    return 0;
}

// ---- A point ----

// A line along an axis: `along` is the coordinate that changes, `across` the other.
int32_t point_to_axis_line(const mat__point_t &point, const mat__line_t &line, int32_t mat__point_t::*along,
                           int32_t mat__point_t::*across, int32_t mode, mat__dist_t &d) {
    mat__point_t low = line.seg.ps, high = line.seg.pe;
    if (!(low.*along < high.*along)) std::swap(low, high);
    const int32_t hw = half_width_of(line);
    if (point.*along < low.*along || point.*along > high.*along) {
        const mat__circle_t cap = {point.*along < low.*along ? low : high, hw};
        if (mode == DIST_MODE_INT_ONLY) {
            d.intersect = point_dist(point, cap.pc) <= hw;
        } else {
            d = mat_dist_pt2circle_impl(point, cap);
        }
        return 0;
    }
    const int64_t off = int64_t{point.*across} - low.*across;
    const int64_t gap = std::abs(off) - hw;
    if (mode == DIST_MODE_INT_ONLY) {
        d.intersect = gap <= 0;
        return 0;
    }
    d.pe.*along = point.*along;
    d.pe.*across = sat_i32(int64_t{low.*across} + (off >= 0 ? hw : -int64_t{hw}));
    d.dist = sat_i32(gap);
    d.inclusion = gap <= 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;
    return 0;
}

int32_t point_to_square_line(const mat__point_t &point, const mat__line_t &line, int32_t mode, mat__dist_t &d) {
    mat_square_line square;
    TRY(square.make(line));
    if (!square.is_rect()) return shape_to_poly(point, false, square.poly, mode, d);
    d = mat_dist_pt2rect(point, *square.rect());
    return 0;
}

// ---- A segment ----

// Where a segment leaves a stroke: it is widened by as little as makes it meet the outline.
int32_t find_exit(const mat__seg_t &seg, const mat__line_t &line, int32_t nearer_end, mat__dist_t &d) {
    const mat__ip_t &ip = mat_dist_scratch.ip;
    for (const uint32_t hw : {nearer_end >= 2 ? nearer_end + 1u : 2u, 3u}) {
        const mat__line_t widened = {seg, {MAT_CAP_ROUND, hw}};
        TRY(mat_int_line2line(widened, line, mat_dist_scratch.ip, 0));
        if (ip.num == 0) continue;
        d = mat_dist_meeting(ip.num == 1 ? ip.pt[0] : int_midpoint(ip.pt[0], ip.pt[1]));
        return 0;
    }
    d = mat_dist_meeting(d.pe);
    return 0;
}

// A segment that leaves a cap by more than rounding may still lie in the line. Then its crossing with the cap gives the
// distance, even in the mode that ignores crossings.
int32_t seg_to_cap(const mat__seg_t &seg, const mat__circle_t &cap, int32_t mode, mat__dist_t &d) {
    const auto beyond = [&](const mat__point_t &end) { return int64_t{rounded_dist(end, cap.pc)} - cap.r; };
    const bool leaves = beyond(seg.ps) < -1 && beyond(seg.pe) > 1;
    return mat_dist_seg2circle(seg, cap, leaves ? DIST_MODE_FULL : mode, d);
}

//      ____________________      The segment's nearest point to the stroke is one of its ends, or the point nearest to
//     (  a--------------b  )     an end a or b of the middle. Inside the stroke the end nearer to its edge counts.
//      ````````````````````
int32_t seg_to_round_line(const mat__seg_t &seg, const mat__line_t &line, int32_t mode, mat__dist_t &d) {
    const int32_t hw = half_width_of(line);
    TRY(seg_to_cap(seg, {line.seg.ps, hw}, mode, d));
    bool is_inside = d.inclusion != MAT_DIST_INC_NONE;
    if (!is_inside && !d.intersect) {
        mat__dist_t cap = MAT_DIST_NOTHING;
        TRY(seg_to_cap(seg, {line.seg.pe, hw}, mode, cap));
        is_inside = cap.inclusion != MAT_DIST_INC_NONE;
        if (is_inside || cap.dist < d.dist) d = cap;
    }

    mat__dist_t start = MAT_DIST_NOTHING, end = MAT_DIST_NOTHING;
    TRY(mat_dist_pt2line(seg.ps, line, DIST_MODE_FULL, start));
    TRY(mat_dist_pt2line(seg.pe, line, DIST_MODE_FULL, end));
    is_inside = is_inside || start.inclusion != MAT_DIST_INC_NONE;
    if (is_inside || start.dist < d.dist) d = start;
    d.intersect = 0;
    d.inclusion = is_inside ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;

    const bool is_end_inside = end.inclusion != MAT_DIST_INC_NONE;
    if (is_inside && !is_end_inside && end.dist != 0) {
        return find_exit(seg, line, std::min(std::abs(start.dist), end.dist), d);
    }
    if (!is_inside && is_end_inside) {
        if (end.dist >= -1) {
            d = mat_dist_meeting(end.pe);
        } else if (d.dist == 1) {
            d = mat_dist_meeting(start.pe);
        } else if (d.dist == 0) {
            d.intersect = 1;
        } else {
            CHECK_AS(mode != DIST_MODE_NON_INT, "*dist == 0");
            return find_exit(seg, line, std::min(d.dist, -end.dist), d);
        }
        return 0;
    }
    if (is_inside ? end.dist > d.dist : end.dist < d.dist) d = {end.ps, end.pe, end.dist, end.intersect, d.inclusion};
    // The search for crossings takes sides at a slight angle for parallel ones. A segment that crosses both sides also
    // crosses the middle.
    if (d.dist > 0) return mat_dist_seg2seg_int(seg, line.seg, mode, d);
    if (d.dist < 0) return 0;
    if (is_inside) {
        d.dist = -1;  // It runs along the edge, but inside.
    } else {
        d.intersect = 1;
    }
    return 0;
}

// ---- A disc ----

// The stroke is as wide as the circle or wider: its disc nearest to the circle's centre is measured.
int32_t wide_line_to_circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t &d) {
    const int32_t hw = half_width_of(line);
    const mat__dist_t middle = mat_dist_pt2seg_impl(circle.pc, line.seg);
    const double dx = double(line.seg.ps.x) - line.seg.pe.x, dy = double(line.seg.ps.y) - line.seg.pe.y;
    if (middle.dist == 0 && (dx != 0 || dy != 0)) {
        const double len = std::sqrt(dx * dx + dy * dy);
        const auto beside = [&](double r) -> mat__point_t {
            return {trunc_i32(circle.pc.x + r * (dy / len)), trunc_i32(circle.pc.y + r * (-dx / len))};
        };
        const int32_t dist = circle.r - hw;
        d = {beside(hw), beside(circle.r), dist, dist == 0, dist == 0 ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1};
        return 0;
    }
    TRY(mat_dist_circle2circle({middle.pe, hw}, circle, DIST_MODE_NON_INT, d));
    if (d.dist > 0) return 0;
    if (d.dist < 0 && d.inclusion == MAT_DIST_INC_2_IN_1) {
        if (!mat_dist_is_at_foot(middle.dist, hw)) return 0;
        d.ps = mat_dist_stroke_foot(circle.pc, line.seg, {middle.pe, hw}).at;
        d.pe = mat_dist_pt2circle_impl(d.ps, circle).pe;
        return 0;
    }
    if (d.dist < -1 && mode == DIST_MODE_NON_INT) {  // They cross, and nobody has looked for that.
        mat_check_failed_softly("*inclusion == MAT_DIST_INC_2_IN_1", MAT_MODULE, __LINE__);
        return MAT_DIST_ERR_ARGUMENT;
    }
    d = {d.pe, d.pe, 0, 1, d.inclusion};
    return 0;
}

int32_t narrow_line_to_circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t &d) {
    mat__dist_t middle = MAT_DIST_NOTHING;
    TRY(mat_dist_seg2circle(line.seg, circle, DIST_MODE_NON_INT, middle));
    TRY(mat_dist_circle2circle({middle.ps, half_width_of(line)}, circle, DIST_MODE_NON_INT, d));
    const bool is_apart_or_inside = d.dist > 0 || (d.dist < 0 && d.inclusion == MAT_DIST_INC_1_IN_2);
    if (is_apart_or_inside || (d.dist < -1 && mode == DIST_MODE_NON_INT)) return 0;
    d = {d.ps, d.ps, 0, 1, d.inclusion};
    return 0;
}

int32_t square_line_to_circle(const mat__line_t &line, const mat__circle_t &circle, mat__dist_t &d) {
    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) return mat_dist_rect2circle(*square.rect(), circle, DIST_MODE_NON_INT, d);
    TRY(poly_to_shape(square.poly, circle, true, DIST_MODE_NON_INT, d));
    d.intersect = 0;  // The caller has looked for crossings, if they were asked for.
    return 0;
}

// ---- A rectangle ----

// The line's middle lies in the rectangle: the end nearer to a side counts.
void line_in_rect(const mat__line_t &line, const mat__rect_t &rect, mat__dist_t &d) {
    const mat__dist_t start = mat_dist_pt2rect(line.seg.ps, rect), end = mat_dist_pt2rect(line.seg.pe, rect);
    const mat__dist_t &nearer = end.dist > start.dist ? end : start;
    const mat__dist_t cap = mat_dist_pt2circle_impl(nearer.pe, {nearer.ps, half_width_of(line)});
    d = {cap.pe, nearer.pe, -cap.dist, 0, MAT_DIST_INC_NONE};
    if (d.dist < 0) {
        d.inclusion = MAT_DIST_INC_1_IN_2;
    } else {
        d.intersect = 1;  // The stroke reaches out by that much.
    }
}

// `d` holds the distance from the lower left corner. The stroke's point there tells which part of the rectangle faces
// it.
int32_t line_beside_rect(const mat__line_t &line, const mat__rect_t &rect, mat__dist_t &d) {
    const int64_t dx = int64_t{d.ps.x} - rect.pll.x, dy = int64_t{d.ps.y} - rect.pll.y;
    const bool is_in_x = 0 <= dx && dx <= rect.w, is_in_y = 0 <= dy && dy <= rect.h;
    if (((dx == 0 || dx == rect.w) && is_in_y) || ((dy == 0 || dy == rect.h) && is_in_x)) {
        d = mat_dist_meeting(d.ps);
        return 0;
    }
    const auto [part, side] = mat_dist_facing(d.ps, rect);
    mat__dist_t from_rect = MAT_DIST_NOTHING;
    switch (part) {
    case mat_dist_facing_t::INSIDE:
        line_in_rect(line, rect, d);
        return 0;
    case mat_dist_facing_t::LOWER_LEFT:
        return 0;
    case mat_dist_facing_t::OTHER_CORNER:
        TRY(mat_dist_pt2line(side.ps, line, DIST_MODE_FULL, from_rect));
        break;
    case mat_dist_facing_t::SIDE:
        TRY(mat_dist_seg2line(side, line, DIST_MODE_NON_INT, from_rect));
    }
    d = {from_rect.pe, from_rect.ps, from_rect.dist, 0, MAT_DIST_INC_NONE};
    if (d.dist < 0) d = mat_dist_meeting(d.pe);
    return 0;
}

// The corners of the rectangle tell whether it lies in the stroke.
int32_t round_line_to_rect(const mat__line_t &line, const mat__rect_t &rect, int32_t mode, mat__dist_t &d) {
    constexpr int32_t ROUNDING = 2;
    const int32_t x2 = sat_i32(int64_t{rect.pll.x} + rect.w), y2 = sat_i32(int64_t{rect.pll.y} + rect.h);
    mat__dist_t corners[] = {MAT_DIST_NOTHING, MAT_DIST_NOTHING, MAT_DIST_NOTHING, MAT_DIST_NOTHING};
    const auto all_outside = [&] {
        return std::ranges::all_of(corners, [](auto &corner) { return corner.dist >= 0; });
    };
    const auto all_inside = [&] { return std::ranges::all_of(corners, [](auto &corner) { return corner.dist <= 0; }); };

    TRY(mat_dist_pt2line(rect.pll, line, DIST_MODE_FULL, corners[0]));
    if (corners[0].dist <= ROUNDING) {  // Otherwise the others don't matter.
        TRY(mat_dist_pt2line({rect.pll.x, y2}, line, DIST_MODE_FULL, corners[1]));
        TRY(mat_dist_pt2line({x2, rect.pll.y}, line, DIST_MODE_FULL, corners[2]));
        TRY(mat_dist_pt2line({x2, y2}, line, DIST_MODE_FULL, corners[3]));
        if (!all_outside() && !all_inside()) {
            for (mat__dist_t &corner : corners) {
                if (std::abs(corner.dist) <= ROUNDING) corner.dist = 0;
            }
        }
        if (!all_outside() && !all_inside()) {  // They cross, which rounding has hidden from the search.
            CHECK_AS(mode != DIST_MODE_NON_INT, "all_outside || all_inside", MAT_TRANS_ERR_ARGUMENT);
            const auto depth = [](const mat__dist_t &corner) { return std::abs(corner.dist); };
            d = mat_dist_meeting(std::ranges::min_element(corners, {}, depth)->pe);
            return 0;
        }
    }
    if (!all_inside()) {
        d = {corners[0].pe, corners[0].ps, corners[0].dist, 0, MAT_DIST_INC_NONE};
        return line_beside_rect(line, rect, d);
    }
    const mat__dist_t &nearest = *std::ranges::max_element(corners, {}, &mat__dist_t::dist);
    const bool touches = nearest.dist == 0;
    d = {nearest.pe, nearest.ps, nearest.dist, touches, touches ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1};
    return 0;
}

// ---- Another line ----

int32_t equal_lines(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t &d) {
    mat__dist_t middles = MAT_DIST_NOTHING;
    TRY(mat_dist_seg2seg(line1.seg, line2.seg, mode, middles));
    TRY(mat_dist_circle2circle({middles.ps, half_width_of(line1)}, {middles.pe, half_width_of(line2)}, mode, d));
    if (d.dist < 0 && mode != DIST_MODE_NON_INT) d = mat_dist_meeting(d.ps);
    d.inclusion = MAT_DIST_INC_NONE;  // Neither can lie in the other.
    return 0;
}

// One cap of a line against another line: crossings are sought only when the distance leaves the question open.
int32_t line_to_cap(const mat__line_t &line, const mat__circle_t &cap, mat__dist_t &d) {
    d = MAT_DIST_NOTHING;
    if (mat_dist_line2circle(line, cap, DIST_MODE_NON_INT, d) == 0) return 0;
    d = MAT_DIST_NOTHING;
    return mat_dist_line2circle(line, cap, DIST_MODE_FULL, d);
}

int32_t wide_to_narrow(const mat__line_t &wide, const mat__line_t &narrow, int32_t mode, mat__dist_t &d) {
    const mat__circle_t start_cap = {narrow.seg.ps, half_width_of(narrow)};
    const mat__circle_t end_cap = {narrow.seg.pe, half_width_of(narrow)};
    TRY(line_to_cap(wide, start_cap, d));
    if (d.dist == 0) {
        d = {d.ps, d.pe, 0, 1, MAT_DIST_INC_NONE};
        return 0;
    }
    mat__dist_t other;
    TRY(line_to_cap(wide, end_cap, other));
    if (d.dist < 0 && other.dist <= 0) {
        if (other.dist > d.dist) d = other;
        d.intersect = d.dist == 0;
        d.inclusion = d.dist == 0 ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1;
        return 0;
    }
    if (d.dist < 0) {  // One cap lies inside, one outside.
        other = MAT_DIST_NOTHING;
        TRY(mat_dist_line2circle(wide, end_cap, DIST_MODE_FULL, other));
        CHECK_AS(other.intersect || mode != DIST_MODE_NON_INT, "int1");
        d = other.intersect ? other : mat_dist_meeting(d.pe);
        return 0;
    }
    if (other.dist < d.dist) d = other;
    for (const mat__point_t &end : {wide.seg.ps, wide.seg.pe}) {
        const mat__circle_t cap = {end, half_width_of(wide)};
        other = MAT_DIST_NOTHING;
        TRY(mode == DIST_MODE_NON_INT ? mat_dist_line2circle(narrow, cap, mode, other)
                                      : line_to_cap(narrow, cap, other));
        if (other.dist < d.dist) d = mat_dist_exchanged(other);
    }
    if (d.dist < 0 && mode != DIST_MODE_NON_INT) d = mat_dist_meeting(d.ps);
    d.intersect = d.dist == 0;
    d.inclusion = MAT_DIST_INC_NONE;
    return d.dist > 0 ? mat_dist_seg2seg_int(wide.seg, narrow.seg, mode, d) : 0;  // See seg_to_round_line.
}

int32_t square_line_to_line(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t &d) {
    mat_square_line square1, square2;
    TRY(square1.make(line1));
    if (!has_square_caps(line2)) {
        if (!square1.is_rect()) return poly_to_shape(square1.poly, line2, line2.w.r > 0, mode, d);
        TRY(mat_dist_line2rect(line2, *square1.rect(), DIST_MODE_NON_INT, d));
        d = mat_dist_exchanged(d);
        return 0;
    }
    TRY(square2.make(line2));
    if (square1.is_rect() && square2.is_rect()) {
        return mat_dist_rect2rect(*square1.rect(), *square2.rect(), DIST_MODE_NON_INT, d);
    }
    if (square1.is_rect()) return shape_to_poly(*square1.rect(), true, square2.poly, mode, d);
    if (square2.is_rect()) return poly_to_shape(square1.poly, *square2.rect(), true, mode, d);
    return mat_dist_cont2cont_euclid(square1.poly, square2.poly, mode, d);
}

// ---- A stroked arc ----

int32_t square_line_to_arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t &d) {
    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) return mat_dist_rect2arc(*square.rect(), arc, d);

    mat_dist_scratch_t &scratch = mat_dist_scratch;
    bool is_ring;
    TRY(outline_of(arc, &scratch.outline1));
    TRY(mat_dist_arc_ring_cont(scratch.outline1, arc, is_ring));
    TRY(is_ring ? mat_dist_cont2cont_euclid(scratch.ring, square.poly, DIST_MODE_FULL, d)
                : mat_dist_outline2cont(scratch.outline1, arc.w.r > 0, square.poly, DIST_MODE_FULL, d));
    d = mat_dist_exchanged(d);
    return 0;
}

// A disc is measured at its deepest point against the other stroke.
bool is_disc(const mat__outline_t &outline) {
    return outline.num == 1 && outline.s[0].type == MAT_SHAPE_CIRCLE;
}

int32_t round_line_to_arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t &d) {
    const int64_t hw = line.w.r, arc_hw = arc.w.r;
    mat__dist_t middles = MAT_DIST_NOTHING;
    TRY(mat_dist_seg2curve(line.seg, *arc_curve(&arc), DIST_MODE_FULL, middles));
    if (!are_surely_apart(middles, hw + arc_hw)) {
        TRY(mat_int_line2arc(line, arc, mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }

    const mat__outline_t &line_outline = mat_dist_scratch.outline2, &arc_outline = mat_dist_scratch.outline1;
    bool is_ring;
    TRY(outline_of(line, &mat_dist_scratch.outline2));
    TRY(outline_of(arc, &mat_dist_scratch.outline1));
    TRY(mat_dist_arc_ring_cont(arc_outline, arc, is_ring));
    if (is_ring) {
        TRY(mat_dist_outline2cont(line_outline, hw > 0, mat_dist_scratch.ring, DIST_MODE_FULL, d));
        if (d.dist == 0) d.intersect = 1;
        return 0;
    }
    TRY(mat_dist_outline2outline(arc_outline, line_outline, d));
    if (d.dist < 0 && is_disc(arc_outline)) {
        const mat__circle_t disc = arc_outline.s[0].s.circle;
        d = MAT_DIST_NOTHING;
        return mat_dist_line2circle(line, disc, DIST_MODE_FULL, d);
    }
    if (d.dist < 0 && is_disc(line_outline)) {
        const mat__circle_t disc = line_outline.s[0].s.circle;
        TRY(mat_dist_arc2circle(arc, disc, d));
        d = mat_dist_exchanged(d);
        return 0;
    }

    // The closest points are measured again against the stroke that may cover part of its own outline there.
    d = {d.pe, d.ps, d.dist, d.dist == 0, MAT_DIST_INC_NONE};
    if (d.dist == 0) return 0;
    if (hw < 2 * arc_hw && d.dist < 2 * arc_hw) {
        mat__dist_t on_line;
        TRY(mat_dist_pt2arc(d.ps, arc, on_line));
        d = {on_line.ps, on_line.pe, on_line.dist, on_line.dist == 0, on_line.inclusion};
    }
    if (hw > arc_hw && d.dist < hw && d.dist > 0) {
        mat__dist_t on_arc = MAT_DIST_NOTHING;
        TRY(mat_dist_pt2line(d.pe, line, DIST_MODE_FULL, on_arc));
        const int32_t inclusion = on_arc.dist < 0 ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_NONE;
        d = {on_arc.pe, on_arc.ps, on_arc.dist, on_arc.dist == 0, inclusion};
    }
    return 0;
}

}  // namespace

// ---- The kernels ----

int32_t mat_dist_pt2line(const mat__point_t &point, const mat__line_t &line, int32_t mode, mat__dist_t &d) {
    const auto &[ps, pe] = line.seg;
    d.ps = point;
    if (has_square_caps(line)) return point_to_square_line(point, line, mode, d);
    if (same_point(ps, pe)) {
        d = mat_dist_pt2circle_impl(point, {ps, half_width_of(line)});
        if (line.w.r == 0) d.inclusion = MAT_DIST_INC_NONE;
        return 0;
    }
    if (ps.x == pe.x) return point_to_axis_line(point, line, &mat__point_t::y, &mat__point_t::x, mode, d);
    if (ps.y == pe.y) return point_to_axis_line(point, line, &mat__point_t::x, &mat__point_t::y, mode, d);

    const mat__circle_t disc = {mat_dist_pt2seg_impl(point, line.seg).pe, half_width_of(line)};
    if (mode == DIST_MODE_INT_ONLY) {
        d.intersect = disc.r > point_dist(point, disc.pc);  // The edge itself is outside.
    } else {
        d = mat_dist_stroke_foot(point, line.seg, disc).from(point);
    }
    return 0;
}

int32_t mat_dist_seg2line(const mat__seg_t &seg, const mat__line_t &line, int32_t mode, mat__dist_t &d) {
    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        mat__dist_t middle = MAT_DIST_NOTHING;
        TRY(mat_dist_seg2seg(seg, line.seg, mode, middle));
        if (are_surely_apart(middle, line.w.r)) mode = DIST_MODE_NON_INT;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_seg2line(&seg, &line, &mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    if (!has_square_caps(line)) return seg_to_round_line(seg, line, mode, d);

    mat_square_line square;
    TRY(square.make(line));
    if (!square.is_rect()) return shape_to_poly(seg, false, square.poly, mode, d);
    return mat_dist_seg2rect(seg, *square.rect(), DIST_MODE_NON_INT, d);
}

int32_t mat_dist_line2line(const mat__line_t &line1, const mat__line_t &line2, int32_t mode, mat__dist_t &d) {
    if (mode == DIST_MODE_FULL && !has_square_caps(line1) && !has_square_caps(line2)) {
        mat__dist_t middles = MAT_DIST_NOTHING;
        TRY(mat_dist_seg2seg(line1.seg, line2.seg, mode, middles));
        if (are_surely_apart(middles, int64_t{line1.w.r} + line2.w.r)) mode = DIST_MODE_NON_INT;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_line2line(line1, line2, mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    if (has_square_caps(line1)) return square_line_to_line(line1, line2, mode, d);
    if (!has_square_caps(line2)) {
        if (line1.w.r == line2.w.r) return equal_lines(line1, line2, mode, d);
        if (line1.w.r > line2.w.r) return wide_to_narrow(line1, line2, mode, d);
    }
    TRY(has_square_caps(line2) ? square_line_to_line(line2, line1, mode, d) : wide_to_narrow(line2, line1, mode, d));
    d = mat_dist_exchanged(d);
    return 0;
}

int32_t mat_dist_line2circle(const mat__line_t &line, const mat__circle_t &circle, int32_t mode, mat__dist_t &d) {
    CHECK_AS(circle.r >= 0, "circle->r >= 0", MAT_DIST_ERR_SHAPE);

    if (circle.r == 0) {
        TRY(mat_dist_pt2line(circle.pc, line, DIST_MODE_FULL, d));
        d = mat_dist_exchanged(d);
        return 0;
    }
    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        const mat__dist_t middle = mat_dist_pt2seg_impl(circle.pc, line.seg);
        if (are_surely_apart(middle, int64_t{line.w.r} + circle.r)) mode = DIST_MODE_NON_INT;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat_int_line2circle(line, circle, mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    if (has_square_caps(line)) return square_line_to_circle(line, circle, d);
    return half_width_of(line) >= circle.r ? wide_line_to_circle(line, circle, mode, d)
                                           : narrow_line_to_circle(line, circle, mode, d);
}

int32_t mat_dist_line2rect(const mat__line_t &line, const mat__rect_t &rect, int32_t mode, mat__dist_t &d) {
    CHECK_AS(rect.w >= 0 && rect.h >= 0, "rect->w >= 0 && rect->h >= 0", MAT_DIST_ERR_SHAPE);

    if (mode == DIST_MODE_FULL && !has_square_caps(line)) {
        mat__dist_t middle = MAT_DIST_NOTHING;
        TRY(mat_dist_seg2rect(line.seg, rect, mode, middle));
        if (are_surely_apart(middle, line.w.r)) mode = DIST_MODE_NON_INT;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_line2rect(&line, &rect, &mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    if (!has_square_caps(line)) return round_line_to_rect(line, rect, mode, d);

    mat_square_line square;
    TRY(square.make(line));
    if (square.is_rect()) return mat_dist_rect2rect(*square.rect(), rect, DIST_MODE_NON_INT, d);
    return poly_to_shape(square.poly, rect, true, DIST_MODE_NON_INT, d);
}

int32_t mat_dist_line2curve(const mat__line_t &line, const mat__curve_t &curve, mat__dist_t &d) {
    if (has_square_caps(line)) {
        mat_square_line square;
        TRY(square.make(line));
        if (square.is_rect()) return mat_dist_rect2curve(*square.rect(), curve, d);
        return poly_to_shape(square.poly, curve, false, DIST_MODE_FULL, d);
    }

    const int32_t hw = half_width_of(line);
    mat__dist_t middle = MAT_DIST_NOTHING;
    TRY(mat_dist_seg2curve(line.seg, curve, DIST_MODE_FULL, middle));
    if (!are_surely_apart(middle, hw)) {
        TRY(mat__int_line2curve(&line, &curve, &mat_dist_scratch.ip, 0));
        if (mat_dist_meet_at_crossing(d)) return 0;
    }
    if (middle.dist == hw) {
        d = mat_dist_meeting(middle.pe);
        return 0;
    }
    if (middle.dist > hw) {
        const mat__dist_t disc = mat_dist_pt2circle_impl(middle.pe, {middle.ps, hw});
        d = {disc.pe, disc.ps, disc.dist, disc.dist == 0, MAT_DIST_INC_NONE};
        return 0;
    }
    // The curve reaches into the stroke and doesn't cross its edge.
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    TRY(outline_of(curve, &scratch.outline1));
    TRY(outline_of(line, &scratch.outline2));
    TRY(mat_dist_outline2outline(scratch.outline1, scratch.outline2, d));
    const bool touches = d.dist == 0;
    d = {d.pe, d.ps, -std::abs(d.dist), touches, touches ? MAT_DIST_INC_NONE : MAT_DIST_INC_2_IN_1};
    return 0;
}

int32_t mat_dist_line2arc(const mat__line_t &line, const mat__arc_t &arc, mat__dist_t &d) {
    return has_square_caps(line) ? square_line_to_arc(line, arc, d) : round_line_to_arc(line, arc, d);
}
