// The distance of a point from segments, curves, circles and boxes, and the scratch that all distance kernels share.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/dist/dist.h"
#include "kernel/query/query_inside.h"
#include "mat/int.h"
#include "mat/query.h"

mat_dist_scratch_t mat_dist_scratch = {};

mat_dist_scratch_t::~mat_dist_scratch_t() {
    if (ip.magic == MAT_INT_MAGIC) mat__int_destruct(&ip);
    mat__trans_destruct(&outline1);
    mat__trans_destruct(&outline2);
}

int32_t mat_dist_init_statics(void) {
    static bool is_first = true;
    if (!is_first) return 0;

    // What an earlier try got stays.
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    TRY(mat_dist_ring_template_init(scratch.ring));
    if (!scratch.outline1.s) TRY(mat__trans_construct(&scratch.outline1, 6));
    if (!scratch.outline2.s) TRY(mat__trans_construct(&scratch.outline2, 6));
    TRY(mat__int_construct(&scratch.ip, 4));
    is_first = false;
    return 0;
}

namespace {

int32_t gap(int64_t a, int64_t b) {
    return sat_i32(a < b ? b - a : a - b);
}

void take_end(const mat__point_t &point, const mat__point_t &end, mat__point_t *p_on_seg, int32_t *dist) {
    *p_on_seg = end;
    *dist = rounded_dist(point, end);
}

void pt2vseg(const mat__point_t &point, const mat__seg_t &vseg, mat__point_t *p_on_seg, int32_t *dist) {
    const auto &[low, high] = vseg.ps.y < vseg.pe.y ? vseg : mat__seg_t{vseg.pe, vseg.ps};
    if (point.y < low.y) return take_end(point, low, p_on_seg, dist);
    if (point.y > high.y) return take_end(point, high, p_on_seg, dist);
    *p_on_seg = {low.x, point.y};
    *dist = gap(low.x, point.x);
}

void pt2hseg(const mat__point_t &point, const mat__seg_t &hseg, mat__point_t *p_on_seg, int32_t *dist) {
    const auto &[left, right] = hseg.ps.x < hseg.pe.x ? hseg : mat__seg_t{hseg.pe, hseg.ps};
    if (point.x < left.x) return take_end(point, left, p_on_seg, dist);
    if (point.x > right.x) return take_end(point, right, p_on_seg, dist);
    *p_on_seg = {point.x, left.y};
    *dist = gap(left.y, point.y);
}

// The foot on a slanted segment, where the perpendicular y = a x + b through the point cuts it. Of a segment that lies
// almost flat b is so large that y would lose whole units: there the foot is measured from the start.
constexpr double STEEPEST = 1LL << 53;

int32_t pt2dseg(const mat__point_t &point, const mat__seg_t &dseg, mat__point_t *p_on_seg, int32_t *dist) {
    const auto [ps, pe] = dseg;
    const double dx = static_cast<double>(ps.x) - pe.x;
    const double dy = static_cast<double>(ps.y) - pe.y;
    const double a = -dx / dy;
    const double b = point.y - a * point.x;
    const double s1 = ps.y - a * ps.x - b;
    const double s2 = pe.y - a * pe.x - b;
    if ((s1 <= 0 && s2 <= 0) || (s1 >= 0 && s2 >= 0)) {  // both ends on one side: no foot between them
        take_end(point, std::fabs(s2) > std::fabs(s1) ? ps : pe, p_on_seg, dist);
        return 0;
    }

    if (std::fabs(b) > STEEPEST) {
        const double ux = static_cast<double>(point.x) - ps.x;
        const double uy = static_cast<double>(point.y) - ps.y;
        const double t = (ux * dx + uy * dy) / (dx * dx + dy * dy);
        take_end(point, round_point({ps.x + t * dx, ps.y + t * dy}), p_on_seg, dist);
        return 0;
    }
    const double av = -1 / a;
    CHECK(a != av);
    const double x = (ps.y - av * ps.x - b) / (a - av);
    take_end(point, round_point({x, a * x + b}), p_on_seg, dist);
    return 0;
}

}  // namespace

int32_t mat_dist_pt2seg_impl(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg, int32_t *dist) {
    CHECK(IS_PTR(point) && IS_PTR(seg) && IS_PTR(p_on_seg) && IS_PTR(dist));

    const mat__point_t p = *point;
    if (seg->ps.x != seg->pe.x && seg->ps.y != seg->pe.y) return pt2dseg(p, *seg, p_on_seg, dist);
    if (seg->ps.y != seg->pe.y) {
        pt2vseg(p, *seg, p_on_seg, dist);
    } else if (seg->ps.x != seg->pe.x) {
        pt2hseg(p, *seg, p_on_seg, dist);
    } else {
        take_end(p, seg->ps, p_on_seg, dist);
    }
    return 0;
}

int32_t mat_dist_pt2circle_impl(const mat__point_t *point, const mat__circle_t *circle, mat__point_t *p_on_circle,
                                int32_t *dist, int32_t *inclusion) {
    const auto [pc, r] = *circle;
    const double d = point_dist(*point, pc);
    if (d < MAT_SAME) {
        *p_on_circle = {sat_i32(int64_t{pc.x} + r), pc.y};
        *dist = sat_i32(-int64_t{r});
        *inclusion = MAT_DIST_INC_1_IN_2;
        return 0;
    }
    const double scale = r / d;
    const double dx = static_cast<double>(point->x) - pc.x;
    const double dy = static_cast<double>(point->y) - pc.y;
    *p_on_circle = round_point({pc.x + dx * scale, pc.y + dy * scale});
    *dist = sat_i32(static_cast<int64_t>(d + 0.5) - r);
    *inclusion = *dist < 0 ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;
    return 0;
}

// Off the arc a tie of the ends takes pe, and the distance is cut, not rounded.
int32_t mat_dist_pt2curve_impl(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                               int32_t *dist) {
    CHECK(IS_PTR(point) && IS_PTR(curve) && IS_PTR(p_on_curve) && IS_PTR(dist));

    const mat__circle_t circle = mat_dist_circle_cut(*curve);
    mat__point_t on_circle;
    int32_t d, inclusion, is_on_arc;
    mat_dist_pt2circle_impl(point, &circle, &on_circle, &d, &inclusion);
    TRY(mat_query_on_curve(&on_circle, curve, &is_on_arc));
    if (is_on_arc) {
        *p_on_curve = on_circle;
        *dist = gap(d, 0);
        return 0;
    }
    const double d1 = squared_dist(*point, curve->ps);
    const double d2 = squared_dist(*point, curve->pe);
    *p_on_curve = d2 > d1 ? curve->ps : curve->pe;
    *dist = trunc_i32(std::sqrt(std::min(d1, d2)));
    return 0;
}

int32_t mat_dist_pt2square(const mat__point_t *point, const mat__square_t *square, mat__point_t *p_on_square,
                           int32_t *dist, int32_t *inclusion) {
    CHECK(square->r >= 0, MAT_DIST_ERR_SHAPE);

    const mat__rect_t rect = mat_dist_rect_of(*square);
    TRY(mat_dist_pt2rect(point, &rect, p_on_square, dist, inclusion));
    return 0;
}

// Outside, the closest point is the point itself moved into the box. Inside, it is the foot on the nearer of the two
// sides that meet in the point's quarter; a tie takes the left or right side.
int32_t mat_dist_pt2rect(const mat__point_t *point, const mat__rect_t *rect, mat__point_t *p_on_rect, int32_t *dist,
                         int32_t *inclusion) {
    CHECK(rect->w >= 0 && rect->h >= 0, MAT_DIST_ERR_SHAPE);

    *inclusion = MAT_DIST_INC_NONE;
    const mat__point_t p = *point;
    const int64_t x1 = rect->pll.x, x2 = x1 + rect->w;
    const int64_t y1 = rect->pll.y, y2 = y1 + rect->h;
    const bool is_between_x = x1 <= p.x && p.x <= x2;
    const bool is_between_y = y1 <= p.y && p.y <= y2;
    if (!is_between_x || !is_between_y) {
        const mat__point_t q = {sat_i32(std::clamp<int64_t>(p.x, x1, x2)), sat_i32(std::clamp<int64_t>(p.y, y1, y2))};
        *p_on_rect = q;
        if (is_between_x) {
            *dist = gap(p.y, q.y);
        } else if (is_between_y) {
            *dist = gap(p.x, q.x);
        } else {
            *dist = rounded_dist(p, q);
        }
        return 0;
    }

    const bool is_left = p.x - x1 < rect->w / 2;
    const bool is_low = p.y - y1 < rect->h / 2;
    const int64_t depth_x = is_left ? p.x - x1 : x2 - p.x;
    const int64_t depth_y = is_low ? p.y - y1 : y2 - p.y;
    if (depth_x <= depth_y) {
        *p_on_rect = {sat_i32(is_left ? x1 : x2), p.y};
    } else {
        *p_on_rect = {p.x, sat_i32(is_low ? y1 : y2)};
    }
    const int64_t depth = std::min(depth_x, depth_y);
    *dist = sat_i32(-depth);
    if (depth != 0) *inclusion = MAT_DIST_INC_1_IN_2;
    return 0;
}

int32_t mat__dist_pt2seg(const mat__point_t *point, const mat__seg_t *seg, mat__point_t *p_on_seg, int32_t *dist) {
    return mat_dist_pt2seg_impl(point, seg, p_on_seg, dist);
}

int32_t mat__dist_pt2curve(const mat__point_t *point, const mat__curve_t *curve, mat__point_t *p_on_curve,
                           int32_t *dist) {
    return mat_dist_pt2curve_impl(point, curve, p_on_curve, dist);
}

int32_t mat__dist_pt2circle(const mat__point_t *point, const mat__circle_t *circle, mat__point_t *p_on_circle,
                            int32_t *dist, int32_t *inclusion) {
    CHECK(IS_PTR(point) && IS_PTR(circle) && IS_PTR(p_on_circle) && IS_PTR(dist) && IS_PTR(inclusion));

    return mat_dist_pt2circle_impl(point, circle, p_on_circle, dist, inclusion);
}
