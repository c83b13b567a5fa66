// The distance of a point from segments, curves, circles and boxes, and the scratch that all distance kernels share.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/base/vec2.h"
#include "kernel/dist/dist.h"

mat_dist_scratch_t mat_dist_scratch = {};

int32_t mat_dist_init_statics() {
    static bool is_ready = false;
    if (is_ready) return 0;

    // What an earlier call allocated before it failed is kept.
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    if (!scratch.outline1.s) TRY(mat__trans_construct(&scratch.outline1, 6));
    if (!scratch.outline2.s) TRY(mat__trans_construct(&scratch.outline2, 6));
    TRY(mat__int_construct(&scratch.ip, 4));
    is_ready = true;
    return 0;
}

namespace {

// From a point outside a box, or beside a segment that is one: the nearest point is the point itself moved into the
// box.
mat_dist_foot_t point_to_limits(const mat__point_t &point, const mat__limits_t &box) {
    const mat__point_t q = nearest_in(box, point);
    const int64_t dx = std::abs(int64_t{point.x} - q.x), dy = std::abs(int64_t{point.y} - q.y);
    return {q, dx == 0 || dy == 0 ? sat_i32(dx + dy) : rounded_dist(point, q), MAT_DIST_INC_NONE};
}

mat_dist_foot_t point_to_point(const mat__point_t &point, const mat__point_t &q) {
    return {q, rounded_dist(point, q), MAT_DIST_INC_NONE};
}

// The foot on a slanted segment lies where the perpendicular y = a x + b through the point cuts it. Of a segment that
// is almost horizontal, b is so large that y would lose whole units: there the foot is measured from the start.
mat_dist_foot_t point_to_slanted(const mat__point_t &point, const mat__seg_t &seg) {
    constexpr double MAX_EXACT_B = 1LL << 53;
    const auto [ps, pe] = seg;
    const double dx = static_cast<double>(ps.x) - pe.x;
    const double dy = static_cast<double>(ps.y) - pe.y;
    const double a = -dx / dy;
    const double b = point.y - a * point.x;
    const double s1 = ps.y - a * ps.x - b;
    const double s2 = pe.y - a * pe.x - b;
    if ((s1 <= 0 && s2 <= 0) || (s1 >= 0 && s2 >= 0)) {  // Both ends lie on one side of the perpendicular.
        return point_to_point(point, std::fabs(s2) > std::fabs(s1) ? ps : pe);
    }

    if (std::fabs(b) > MAX_EXACT_B) {
        const double ux = static_cast<double>(point.x) - ps.x;
        const double uy = static_cast<double>(point.y) - ps.y;
        const double t = (ux * dx + uy * dy) / (dx * dx + dy * dy);
        return point_to_point(point, round_point({ps.x + t * dx, ps.y + t * dy}));
    }
    const double slope = -1 / a;
    const double x = (ps.y - slope * ps.x - b) / (a - slope);
    return point_to_point(point, round_point({x, a * x + b}));
}

}  // namespace

mat_dist_foot_t mat_dist_foot(const mat__point_t &point, const mat__seg_t &seg) {
    const auto &[ps, pe] = seg;
    if (ps.x != pe.x && ps.y != pe.y) return point_to_slanted(point, seg);
    return point_to_limits(point,
                           {std::min(ps.x, pe.x), std::min(ps.y, pe.y), std::max(ps.x, pe.x), std::max(ps.y, pe.y)});
}

mat_dist_foot_t mat_dist_foot(const mat__point_t &point, const mat__circle_t &circle) {
    const auto [pc, r] = circle;
    const double from_centre = point_dist(point, pc);
    if (from_centre < MAT_SAME) {
        return {{sat_i32(int64_t{pc.x} + r), pc.y}, sat_i32(-int64_t{r}), MAT_DIST_INC_1_IN_2};
    }
    const double scale = r / from_centre;
    const double dx = static_cast<double>(point.x) - pc.x;
    const double dy = static_cast<double>(point.y) - pc.y;
    const int32_t dist = sat_i32(static_cast<int64_t>(from_centre + 0.5) - r);
    return {round_point({pc.x + dx * scale, pc.y + dy * scale}), dist,
            dist < 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE};
}

mat_dist_foot_t mat_dist_foot(const mat__point_t &point, const mat__curve_t &curve) {
    const mat_dist_foot_t foot = mat_dist_foot(point, mat_dist_circle_cut(curve));
    if (mat_dist_is_on_curve(foot.at, curve)) return {foot.at, abs_i32(foot.dist), MAT_DIST_INC_NONE};

    const double d1 = squared_dist(point, curve.ps);
    const double d2 = squared_dist(point, curve.pe);
    return {d2 > d1 ? curve.ps : curve.pe, trunc_i32(std::sqrt(std::min(d1, d2))), MAT_DIST_INC_NONE};
}

// Inside, the nearest point is the foot on the nearer of the two sides that meet in the point's quarter of the box. Of
// equals the left or right side counts.
mat_dist_foot_t mat_dist_foot(const mat__point_t &point, const mat__rect_t &rect) {
    const int64_t x1 = rect.pll.x, x2 = x1 + rect.w;
    const int64_t y1 = rect.pll.y, y2 = y1 + rect.h;
    if (point.x < x1 || point.x > x2 || point.y < y1 || point.y > y2) {
        return point_to_limits(point, {rect.pll.x, rect.pll.y, sat_i32(x2), sat_i32(y2)});
    }

    const bool is_left = point.x - x1 < rect.w / 2;
    const bool is_low = point.y - y1 < rect.h / 2;
    const int64_t depth_x = is_left ? point.x - x1 : x2 - point.x;
    const int64_t depth_y = is_low ? point.y - y1 : y2 - point.y;
    const mat__point_t q = depth_x <= depth_y ? mat__point_t{sat_i32(is_left ? x1 : x2), point.y}
                                              : mat__point_t{point.x, sat_i32(is_low ? y1 : y2)};
    const int64_t depth = std::min(depth_x, depth_y);
    return {q, sat_i32(-depth), depth > 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE};
}

// ---- Round strokes ----

namespace {

// The direction in which a point beside a centre line leaves the stroke: square to the line, on the point's own side. A
// stroke as wide as its circle has no inner side. `nearest` is the stroke's disc there.
mat__dpoint_t way_out(const mat__seg_t &middle, const mat__circle_t &, const mat__point_t &point) {
    const mat__dpoint_t along = between(middle.ps, middle.pe), left = left_normal(along) / length(along);
    return cross(along, between(middle.ps, point)) >= 0 ? left : -left;
}

mat__dpoint_t way_out(const mat__curve_t &middle, const mat__circle_t &nearest, const mat__point_t &point) {
    const mat__dpoint_t outward = between(middle.pc, nearest.pc);
    const double radius = point_dist(middle.ps, middle.pc);
    const bool is_outside = nearest.r >= radius || point_dist(point, middle.pc) >= radius;
    return outward / (is_outside ? length(outward) : -length(outward));
}

//   ___________q__    The edge is reached from the foot f by way of the point p. Beside f that way is wrong: f has been
//            /        rounded, and the way may even lead along the stroke, to a point q inside it.
//   ------- f p ---
template <class Middle>
mat_dist_foot_t stroke_foot(const mat__point_t &point, const Middle &middle, const mat__circle_t &nearest) {
    const auto [f, hw] = nearest;
    mat_dist_foot_t found = mat_dist_foot(point, nearest);
    if (found.dist >= 0 || !mat_dist_is_at_foot(double(hw) + found.dist, hw)) return found;
    if (mat_dist_foot(found.at, middle).dist >= hw - MAT_DIST_ROUNDING) return found;
    found.at = round_point(to_dpoint(f) + way_out(middle, nearest, point) * hw);
    return found;
}

}  // namespace

mat_dist_foot_t mat_dist_stroke_foot(const mat__point_t &point, const mat__seg_t &middle,
                                     const mat__circle_t &nearest) {
    return stroke_foot(point, middle, nearest);
}

mat_dist_foot_t mat_dist_stroke_foot(const mat__point_t &point, const mat__curve_t &middle,
                                     const mat__circle_t &nearest) {
    return stroke_foot(point, middle, nearest);
}

// ---- Exports ----

int32_t mat__dist_pt2seg(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg, int32_t *dist) {
    CHECK(IS_PTR(point) && IS_PTR(seg) && IS_PTR(p_on_seg) && IS_PTR(dist));

    const mat_dist_foot_t foot = mat_dist_foot(*point, *seg);
    *p_on_seg = foot.at;
    *dist = foot.dist;
    return 0;
}

int32_t mat__dist_pt2curve(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                           int32_t *dist) {
    CHECK(IS_PTR(point) && IS_PTR(curve) && IS_PTR(p_on_curve) && IS_PTR(dist));

    const mat_dist_foot_t foot = mat_dist_foot(*point, *curve);
    *p_on_curve = foot.at;
    *dist = foot.dist;
    return 0;
}

int32_t mat__dist_pt2circle(const mat__point_t *point, const mat__circle_t *circle, mat__point_t *p_on_circle,
                            int32_t *dist, int32_t *inclusion) {
    CHECK(IS_PTR(point) && IS_PTR(circle) && IS_PTR(p_on_circle) && IS_PTR(dist) && IS_PTR(inclusion));

    const mat_dist_foot_t foot = mat_dist_foot(*point, *circle);
    *p_on_circle = foot.at;
    *dist = foot.dist;
    *inclusion = foot.inclusion;
    return 0;
}
