// Where the infinite line through a segment meets a circle, a rectangle or another such line.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include "kernel/base/check.h"
#include "kernel/base/rough_box.h"
#include "kernel/base/vec2.h"

namespace {

constexpr double MIN_LENGTH = 39.0;  // units; a shorter segment does not define a direction well enough
constexpr double NEARBY = 100;       // lengths of a segment; a crossing this near is no effect of rounding

// Lengthens a segment at both ends by whole multiples of itself until it spans a box on the axis that it runs along.
int32_t lengthen(mat__seg_t &seg, const mat__limits_t &box) {
    const int64_t dx = int64_t{seg.pe.x} - seg.ps.x, dy = int64_t{seg.pe.y} - seg.ps.y;
    if (point_dist(seg.ps, seg.pe) < MIN_LENGTH) return MAT_INT_ERR_SHORT_SEGMENT;

    const bool along_x = std::abs(dx) > std::abs(dy);
    const int64_t d = along_x ? dx : dy;
    const int64_t ps = along_x ? seg.ps.x : seg.ps.y, pe = along_x ? seg.pe.x : seg.pe.y;
    const int64_t lo = along_x ? box.x_min : box.y_min, hi = along_x ? box.x_max : box.y_max;

    // What each end is short of its side of the box.
    const int64_t missing = d > 0 ? std::max(hi - pe, ps - lo) : std::max(pe - lo, hi - ps);
    if (missing <= 0) return 0;
    const int64_t n = (missing + std::abs(d) - 1) / std::abs(d);

    const int64_t ends[] = {seg.ps.x - n * dx, seg.ps.y - n * dy, seg.pe.x + n * dx, seg.pe.y + n * dy};
    for (const int64_t v : ends) {
        if (v != sat_i32(v)) return MAT_INT_ERR_SHORT_SEGMENT;
    }
    seg = {{sat_i32(ends[0]), sat_i32(ends[1])}, {sat_i32(ends[2]), sat_i32(ends[3])}};
    return 0;
}

// The line through a segment: y = m x + b, or x = at.
struct line_t {
    bool vertical;
    double at, m, b;
};

line_t line_through(const mat__seg_t &seg) {
    const double d = static_cast<double>(seg.pe.x) - seg.ps.x;
    if (d == 0) return {true, static_cast<double>(seg.pe.x), 0, 0};
    const double m = (static_cast<double>(seg.pe.y) - seg.ps.y) / d;
    return {false, 0, m, seg.pe.y - seg.pe.x * m};
}

// Whether two lines cross only because the ends of their segments were rounded, as the opposite sides of a turned pad
// do. Rounding changes each vector by up to a unit in x and in y. Small segments with exact ends can differ as little
// in direction, but they lie close together and so cross nearby.
bool crosses_by_rounding(const mat__seg_t &seg1, const mat__seg_t &seg2, const mat__dpoint_t &crossing) {
    const mat__dpoint_t u = between(seg1.ps, seg1.pe), v = between(seg2.ps, seg2.pe);
    const double turn = std::fabs(cross(u, v));
    if (turn == 0) return false;  // A segment without length counts as vertical.
    if (turn > std::fabs(u.x) + std::fabs(u.y) + std::fabs(v.x) + std::fabs(v.y)) return false;
    return point_dist(crossing, to_dpoint(seg1.ps)) > NEARBY * length(u) ||
           point_dist(crossing, to_dpoint(seg2.ps)) > NEARBY * length(v);
}

}  // namespace

int32_t mat__int_virt_seg2circle(mat__seg_t *seg, const mat__circle_t *circle, mat__ip_t *ip, int32_t append) {
    CHECK(IS_PTR(seg) && IS_PTR(circle));

    if (const int32_t status = lengthen(*seg, rough_box(*circle))) return status;  // not logged
    TRY(mat__int_seg2circle(seg, circle, ip, append));
    return 0;
}

int32_t mat__int_virt_seg2rect(mat__seg_t *seg, const mat__rect_t *rect, mat__ip_t *ip, int32_t append) {
    CHECK(IS_PTR(seg) && IS_PTR(rect));

    if (const int32_t status = lengthen(*seg, rough_box(*rect))) return status;  // not logged
    TRY(mat__int_seg2rect(seg, rect, ip, append));
    return 0;
}

int32_t mat__int_virt_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, mat__ip_t *ip, int32_t append,
                              uint8_t *beyond1, uint8_t *beyond2) {
    CHECK(IS_PTR(seg1) && IS_PTR(seg2));
    CHECK(IS_PTR(ip));
    mat_int_reset(*ip, append);

    const line_t l1 = line_through(*seg1), l2 = line_through(*seg2);
    if (l1.vertical && l2.vertical) return 0;
    if (!l1.vertical && !l2.vertical && same(l1.m, l2.m)) return 0;

    mat__dpoint_t dpt;
    dpt.x = l1.vertical ? l1.at : l2.vertical ? l2.at : (l2.b - l1.b) / (l1.m - l2.m);
    dpt.y = l1.vertical ? l2.m * dpt.x + l2.b : l1.m * dpt.x + l1.b;
    if (!strictly_fits_i32(dpt) || crosses_by_rounding(*seg1, *seg2, dpt)) return 0;
    TRY(mat_int_add_dpoint(*ip, dpt));

    const mat__point_t pt = round_point(dpt);
    auto beyond = [&](const mat__seg_t &seg) { return !boxes_meet(rough_box(seg), box_around(pt)); };
    if (IS_PTR(beyond1)) *beyond1 = beyond(*seg1);
    if (IS_PTR(beyond2)) *beyond2 = beyond(*seg2);
    return 0;
}
