// Recognition of simple pads: a model is fitted to the contour, and its sizes come back with the average distance
// between the two. The caller decides whether that is near enough.
//
//     1--------0     The corners in the order of all arrays. One is cut when the contour stays away from it.
//     |        |
//     2--------3
#define MAT_MODULE "mat/mat_cont"
#include <array>
#include <optional>

#include "contour/cont/cont_internal.h"
#include "kernel/base/arc.h"
#include "kernel/base/holders.h"
#include "kernel/base/shapes.h"
#include "mat/poly.h"

namespace {

constexpr double MIN_AREA = 10.0;                    // of a box that is recognised
constexpr double CORNER_LOSS = 0.8584073464102069;   // 4 - pi: what four round corners of radius 1 lose
constexpr double ROUND_DEPTH = 0.41421356237309515;  // root 2 - 1: how far a round corner of radius 1 stays away
constexpr double DISC_TO_BOX = 0.10730091830127586;  // (4 - pi) / 8: average distance of a disc of radius 1 to its box
constexpr double MAX_UNEVENNESS = 5;                 // of a circle: times the tolerance that areas keep
constexpr double ROOT_2 = 1.4142135623730951;
constexpr double HALF_ROOT_2 = 0.7071067811865476;

struct measures_t {
    mat__limits_t box;
    double w, h, area;
    bool is_tiny() const { return w <= 0 || h <= 0 || w * h < MIN_AREA; }
};

int32_t measure(const mat__cont_rec_t *cont, measures_t &m) {
    TRY(mat__cont_get_cont_limits(cont, &m.box));
    TRY(mat__cont_calc_area(cont, &m.area));
    m.area = std::fabs(m.area);  // A hole polygon alone has the outline of an island.
    m.w = static_cast<double>(width_of(m.box));
    m.h = static_cast<double>(height_of(m.box));
    return 0;
}

// ---- Rectangles, ovals, circles ----

// The rectangle or the stadium that fills the contour's box.
struct envelope_t {
    mat__seg_t skeleton = {};  // its centre line, r from each side
    int32_t r = 0;
    int32_t avr_dist = MAT_FAR;
    double diff = 2147483647.0;
};

// Twice the area by which the outline stands out of the stadium in one place and back from it in another. The
// difference of their areas doesn't show it.
//
//        .---p---.    A short piece of the outline about p lies d outside the stadium, or -d inside. Between it and the
//       |    |    |   stadium lies a strip of that height; at the round ends it is a part of a sector about q.
//       |  s-q--  |
double mat_cont_cancelled_area(const mat__cont_rec_t *cont, const mat__seg_t &skeleton, double r) {
    constexpr int32_t MAX_PIECES = 16;         // of an edge
    constexpr double PIECES_PER_RADIUS = 8.0;  // of its length
    const mat__dpoint_t s = to_dpoint(skeleton.ps), axis = between(skeleton.ps, skeleton.pe);
    const double len2 = dot(axis, axis);
    double outside = 0, inside = 0;
    const auto pieces_of = [&](double length) {
        return std::clamp(std::ceil(length / r * PIECES_PER_RADIUS), 1.0, double{MAX_PIECES});
    };
    const auto add = [&](const mat__dpoint_t &p, const mat__dpoint_t &piece) {
        const double at = len2 > 0 ? dot(p - s, axis) / len2 : -1;
        const mat__dpoint_t q = s + std::clamp(at, 0.0, 1.0) * axis;
        const double distance = point_dist(p, q), d = distance - r;
        if (std::fabs(d) <= 1 || distance == 0) return;  // a unit, for the outline is rounded
        const double height = at > 0 && at < 1 ? d : d * (distance + r) / (2 * distance);
        (d > 0 ? outside : inside) += height * cross(piece, p - q) / distance;
    };
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if (is_seg(edge)) {
                const mat__dpoint_t chord = between(start_of(edge), end_of(edge));
                const double pieces = pieces_of(length(chord));
                for (double i = 0.5; i < pieces; ++i)
                    add(to_dpoint(start_of(edge)) + i / pieces * chord, chord / pieces);
                continue;
            }
            const mat__dcurve_t arc = to_dcurve(edge.e.curve);
            const double sweep = sweep_of(arc), pieces = pieces_of(sweep * point_dist(arc.ps, arc.pc));
            const double step = sweep / pieces, turn = arc.flags.cw ? -step : step;
            const double sine = portable::sin(turn), cosine = portable::cos(turn);
            mat__dpoint_t spoke = point_after(arc, step / 2) - arc.pc;
            for (double i = 0.5; i < pieces; ++i) {
                add(arc.pc + spoke, left_normal(spoke) * turn);
                spoke = spoke * cosine + left_normal(spoke) * sine;
            }
        }
    });
    return 2 * std::min(std::fabs(outside), std::fabs(inside));
}

int32_t mat_cont_envelope_fit(const mat__cont_rec_t *cont, bool is_stadium, envelope_t &fit) {
    measures_t m;
    TRY(measure(cont, m));
    if (m.is_tiny()) return 0;

    const int32_t r = round_i32((m.w > m.h ? m.h : m.w) / 2);
    const int64_t left = int64_t{m.box.x_min} + r, low = int64_t{m.box.y_min} + r;
    const mat__point_t start = {sat_i32(left), sat_i32(low)};
    const mat__point_t end = m.w > m.h ? mat__point_t{sat_i32(int64_t{m.box.x_max} - r), start.y}
                                       : mat__point_t{start.x, sat_i32(int64_t{m.box.y_max} - r)};
    const double l = std::fabs(m.w - m.h), radius = r;
    const double perim = is_stadium ? 2 * (MAT_PI * radius + l) : 2 * (m.w + m.h);
    const double area = is_stadium ? 2 * l * radius + MAT_PI * radius * radius : m.w * m.h;
    CHECK(perim > 1.0);
    CHECK_AS(area > 1.0, "envelop_surf > 1.0");
    const double cancelled = is_stadium ? mat_cont_cancelled_area(cont, {start, end}, radius) : 0;
    fit = {{start, end}, r, round_i32((std::fabs(area - m.area) + cancelled) / perim), 1 - m.area / area};
    return 0;
}

}  // namespace

int32_t mat__cont_is_rect(const mat__cont_rec_t *cont, double *diff_p, int32_t *avr_dist_p, mat__rect_t *rect_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(diff_p));
    CHECK(IS_PTR(avr_dist_p));
    CHECK(IS_PTR(rect_p));

    *rect_p = {};
    *avr_dist_p = MAT_FAR;
    *diff_p = 1000.0;
    envelope_t fit;
    TRY(mat_cont_envelope_fit(cont, false, fit));
    *diff_p = fit.diff;
    *avr_dist_p = fit.avr_dist;
    if (std::fabs(fit.diff) >= 1.0 || fit.avr_dist == MAT_FAR) return 0;
    const auto [ps, pe] = fit.skeleton;
    const int64_t r = fit.r;
    *rect_p = {{sat_i32(std::min(ps.x, pe.x) - r), sat_i32(std::min(ps.y, pe.y) - r)},
               sat_i32(std::abs(int64_t{pe.x} - ps.x) + 2 * r),
               sat_i32(std::abs(int64_t{pe.y} - ps.y) + 2 * r)};
    return 0;
}

int32_t mat__cont_is_oval(const mat__cont_rec_t *cont, double *diff_p, int32_t *avr_dist_p, int32_t *r_p,
                          mat__seg_t *seg_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(diff_p));
    CHECK(IS_PTR(avr_dist_p));
    CHECK(IS_PTR(r_p));
    CHECK(IS_PTR(seg_p));

    *seg_p = {};
    *avr_dist_p = MAT_FAR;
    *diff_p = 1000.0;
    *r_p = 0;
    envelope_t fit;
    TRY(mat_cont_envelope_fit(cont, true, fit));
    *seg_p = fit.skeleton;
    *avr_dist_p = fit.avr_dist;
    *diff_p = fit.diff;
    *r_p = fit.r;
    return 0;
}

namespace {

// Whether the outline of a contour runs near the circle in its box, and its holes take too little of the box to matter.
// Areas alone don't tell a disc from a square that is turned a little, or from a larger pad with a hole.
int32_t is_near_circle(const mat__cont_rec_t *cont, double tol, bool &is_near) {
    const mat__limits_t &box = box_of(cont);
    const double w = static_cast<double>(width_of(box)), h = static_cast<double>(height_of(box)), r = (w + h) / 4;
    const mat__dpoint_t pc = {box.x_min + w / 2, box.y_min + h / 2};
    const auto is_on = [&](const mat__point_t &p) {
        return std::fabs(point_dist(to_dpoint(p), pc) - r) < MAX_UNEVENNESS * tol * r + 1;  // a unit, for p is rounded
    };
    const mat__cont_rec_t *only = mat_cont_only_poly(cont);  // which may be a hole polygon
    double holes = 0;
    is_near = true;
    TRY(try_each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        if (!is_near) return 0;
        if (is_island(poly) || poly == only) {
            is_near = std::ranges::all_of(
                edges_of(poly), [&](const auto &edge) { return is_on(start_of(edge)) && is_on(middle_of(edge)); });
            return 0;
        }
        double area;
        TRY(mat__poly_calc_area(poly, &area));
        holes += std::fabs(area);
        return 0;
    }));
    is_near &= holes < tol * w * h;
    return 0;
}

}  // namespace

int32_t mat__cont_is_circle(const mat__cont_rec_t *cont, double tolerance, uint8_t *result) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(result));

    *result = 0;
    const double tol = tolerance == -1.0 ? 0.01 : tolerance;
    if (IS_CHECKED_POLY(cont) && cont->e.poly.nedge == 1) {
        *result = 1;
        return 0;
    }
    double diff;
    int32_t avr_dist;
    mat__rect_t rect;
    TRY(mat__cont_is_rect(cont, &diff, &avr_dist, &rect));
    const double ratio = 1 - diff;
    const double r = static_cast<double>((int64_t{rect.w} + rect.h) / 4);
    bool is_circle = std::fabs(ratio - MAT_PI / 4) < tol &&
                     std::fabs(std::trunc(avr_dist - DISC_TO_BOX * r)) < tol * r &&
                     std::fabs(static_cast<double>(rect.w) - rect.h) < MAX_UNEVENNESS * tol * r;
    if (is_circle) TRY(is_near_circle(cont, tol, is_circle));
    *result = is_circle;
    return 0;
}

// ---- Rounded rectangles ----

namespace {

// How far the contour lies from a rounded rectangle 2t larger on all sides, less these 2t. `dist` comes with the
// distance that bounds the search.
int32_t find_outer_distance(const mat__cont_rec_t *cont, const measures_t &m, int64_t r0, int64_t t, mat__dist_t &dist,
                            int64_t &outer) {
    const mat__point_t centre = centre_of(m.box);
    mat_cont_holder container;
    TRY(mat__cont_rect_rounded(&centre, trunc_i32(m.w + 4.0 * t), trunc_i32(m.h + 4.0 * t), sat_i32(r0 + 2 * t),
                               &container));
    CHECK_AS(container.cont, "container.s.cont != ((void *)0)");
    TRY(mat_cont_dist(container, cont, DIST_MODE_BOUNDED, dist));
    outer = dist.inclusion == MAT_DIST_INC_2_IN_1 ? std::abs(dist.dist + 2 * t) : 2 * t;
    return 0;
}

}  // namespace

int32_t mat__cont_is_round_rect(const mat__cont_rec_t *cont, int32_t tolerance, int32_t *avr_dist_p, int32_t *r_p,
                                int32_t *w_p, int32_t *h_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(avr_dist_p));
    CHECK(IS_PTR(r_p));
    CHECK(IS_PTR(w_p));
    CHECK(IS_PTR(h_p));

    *avr_dist_p = MAT_FAR;
    *r_p = *w_p = *h_p = 0;
    measures_t m;
    TRY(measure(cont, m));
    *w_p = trunc_i32(m.w);
    *h_p = trunc_i32(m.h);
    if (m.is_tiny()) return 0;

    const double radius2 = (m.w * m.h - m.area) / CORNER_LOSS;
    CHECK(radius2 >= 0);
    const int32_t r0 = round_i32(std::min(std::min(std::sqrt(radius2), m.h / 2), m.w / 2));
    const int64_t t = tolerance;
    const int64_t rr = std::max<int64_t>(t + 1, r0);
    const mat__rect_t inner = {{sat_i32(m.box.x_min + rr), sat_i32(m.box.y_min + rr)},
                               trunc_i32(m.w - 2.0 * static_cast<double>(rr)),
                               trunc_i32(m.h - 2.0 * static_cast<double>(rr))};
    if (inner.w <= 0 || inner.h <= 0) {
        *avr_dist_p = sat_i32(rr);
        *r_p = r0;
        return 0;
    }
    const mat__shape_t shape = cont_shape(cont);
    const mat__shape_t inner_shape = shape_of(inner);
    mat__dist_t dist = {};
    TRY(mat__dist(&shape, &inner_shape, &dist, DIST_MODE_BOUNDED));
    const int64_t from_inner = dist.inclusion == MAT_DIST_INC_2_IN_1 ? rr + dist.dist : 2 * t;

    int64_t from_outer;
    TRY(find_outer_distance(cont, m, r0, t, dist, from_outer));
    *avr_dist_p = sat_i32(dist.inclusion == MAT_DIST_INC_2_IN_1 ? std::max(from_outer, std::abs(from_inner)) : 2 * t);
    *r_p = r0;
    if (from_outer <= t && from_inner <= t) return 0;
    const int64_t middle = (from_outer + from_inner) / 2;
    if (middle >= t) return 0;
    const int64_t by = middle - from_inner;
    *r_p = sat_i32(r0 + by);
    *w_p = sat_i32(*w_p + 2 * by);
    *h_p = sat_i32(*h_p + 2 * by);
    *avr_dist_p = sat_i32(middle);
    return 0;
}

// ---- Cut corners ----

namespace {

struct corner_t {
    int32_t dist;   // from the contour
    double dx, dy;  // from its closest point, without sign
};
using corners_t = std::array<corner_t, 4>;

// Which corners are cut, and their averages. Without `are_alike` the contour is no such rectangle.
struct cuts_t {
    int32_t is_cut[4] = {};
    int32_t count = 0;
    int32_t depth = 0;       // how far the corners are from the contour
    int32_t dx = 0, dy = 0;  // the legs of chamfers
    bool are_alike = false;

    void compare(const corners_t &corners, int64_t t, double average) {
        are_alike = count == 0 || std::ranges::all_of(corners, [&](const corner_t &corner) {
                        return corner.dist < t || std::abs(int64_t{corner.dist} - trunc_i32(average)) <= t;
                    });
        for (size_t k = 0; are_alike && k < corners.size(); ++k)
            is_cut[k] = corners[k].dist >= t;
    }
};

int32_t measure_corners(const mat__cont_rec_t *cont, const mat__limits_t &box, corners_t &corners) {
    const mat__point_t points[] = {
        {box.x_max, box.y_max}, {box.x_min, box.y_max}, {box.x_min, box.y_min}, {box.x_max, box.y_min}};
    const mat__shape_t shape = cont_shape(cont);
    for (size_t k = 0; k < corners.size(); ++k) {
        const mat__shape_t corner = shape_of(points[k]);
        mat__dist_t dist = {};
        dist.dist = sat_i32(smaller_side(box) / 2);
        TRY(mat__dist(&shape, &corner, &dist, DIST_MODE_BOUNDED));
        corners[k] = {dist.dist, std::fabs(static_cast<double>(dist.ps.x) - points[k].x),
                      std::fabs(static_cast<double>(dist.ps.y) - points[k].y)};
    }
    return 0;
}

// How deep the corners are cut, each alike on both sides of its diagonal.
void mat_cont_corner_depths(const corners_t &corners, int64_t t, cuts_t &cuts) {
    double sum = 0;
    for (const auto &[dist, dx, dy] : corners) {
        if (dist <= t) continue;
        if (static_cast<double>(t) > 10 * std::min(dx, dy)) return;  // The closest point lies along an edge.
        const double slope = dy / dx, steepness = slope < 1 ? 1 / slope : slope;
        if (steepness - 1 > 2.0 * static_cast<double>(t) / dist) return;
        sum += dist;
        ++cuts.count;
    }
    const double average = cuts.count > 0 ? sum / cuts.count : 0;
    cuts.compare(corners, t, average);
    cuts.depth = round_i32(average);
}

//           /|       The closest point p of the chamfer lies square to it: the legs follow from
//     dy   / |       its distance and the direction from p to the corner.
//         p  |
//        /   |
//       +----+  dx
void mat_cont_corner_cuts(const corners_t &corners, int64_t t, cuts_t &cuts) {
    double depth = 0, leg_x = 0, leg_y = 0;
    for (const auto &[dist, dx, dy] : corners) {
        if (dist < t || dx == 0) continue;
        const double alpha = portable::atan2(dy, dx);
        const double sin_alpha = portable::sin(alpha), cos_alpha = portable::cos(alpha);
        if (sin_alpha < MAT_SAME || cos_alpha < MAT_SAME) continue;
        depth += dist;
        leg_x += dist / cos_alpha;
        leg_y += dist / sin_alpha;
        ++cuts.count;
    }
    const int32_t n = std::max(cuts.count, 1);
    cuts.compare(corners, t, depth / n);
    cuts.dx = round_i32(leg_x / n);
    cuts.dy = round_i32(leg_y / n);
}

// Both fits begin with this. `fits` is set where there are alike corners and a box to fit a model to.
int32_t measure_cut_rect(const mat__cont_rec_t *cont, int64_t t, decltype(mat_cont_corner_depths) find_cuts,
                         measures_t &m, cuts_t &cuts, bool &fits) {
    corners_t corners;
    TRY(measure(cont, m));
    TRY(measure_corners(cont, m.box, corners));
    find_cuts(corners, t, cuts);
    fits = cuts.are_alike && !m.is_tiny();
    return 0;
}

// The corners of a model, round or chamfered, whichever comes nearer to the contour's area.
struct corner_model_t {
    bool is_round;
    int32_t size;      // the radius, or the leg of a chamfer
    int32_t avr_dist;  // between the model and the contour
};

std::optional<corner_model_t> fit_corners(const measures_t &m, const cuts_t &cuts, int32_t tolerance) {
    const double min_side = std::min(m.w, m.h);
    double depth = cuts.depth, leg = depth * ROOT_2;
    const int32_t overlap = tolerance / -10;
    if (m.w - 2 * leg < overlap || m.h - 2 * leg < overlap) return {};
    if (leg > m.w / 2 || leg > m.h / 2) {
        leg = min_side / 2;
        depth = trunc_i32(leg * HALF_ROOT_2);
    }
    const double radius = depth / ROUND_DEPTH;
    int32_t r = round_i32(radius);
    double round_area = 2 * m.w * m.h;  // far off, for a radius that doesn't fit
    if (tolerance + min_side / 2 >= r) {
        if (r > min_side / 2) {
            r = trunc_i32(min_side / 2);
            depth = trunc_i32(r * ROUND_DEPTH);
        }
        round_area = m.w * m.h - cuts.count * (radius * radius * CORNER_LOSS * 0.25);
    }
    const double chamfer_area = m.w * m.h - cuts.count * (depth * depth);
    const double round_diff = std::fabs(m.area - round_area), chamfer_diff = std::fabs(m.area - chamfer_area);
    if (round_diff > chamfer_diff) {
        const double perim = 2 * (m.w - 2 * leg) + 2 * (m.h - 2 * leg) + 8 * depth;
        if (perim == 0) return {};
        return corner_model_t{false, trunc_i32(depth / HALF_ROOT_2), trunc_i32(chamfer_diff / perim)};
    }
    const double perim = 2 * (m.w - 2.0 * r) + 2 * (m.h - 2.0 * r) + 2 * MAT_PI * r;
    if (perim == 0) return {};
    return corner_model_t{r > 0, r, trunc_i32(round_diff / perim)};
}

}  // namespace

int32_t mat__cont_is_round_rect_gen(const mat__cont_rec_t *cont, int32_t tolerance, uint8_t *round_p,
                                    int32_t *avr_dist_p, int32_t *r_p, int32_t *w_p, int32_t *h_p, int32_t *corners_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(round_p));
    CHECK(IS_PTR(avr_dist_p));
    CHECK(IS_PTR(r_p));
    CHECK(IS_PTR(w_p));
    CHECK(IS_PTR(h_p));
    CHECK(IS_PTR(corners_p));

    *round_p = 0;
    std::fill_n(corners_p, 4, 0);
    *avr_dist_p = MAT_FAR;
    *r_p = *w_p = *h_p = 0;
    measures_t m;
    cuts_t cuts;
    bool fits;
    TRY(measure_cut_rect(cont, tolerance, mat_cont_corner_depths, m, cuts, fits));
    if (!cuts.are_alike) return 0;
    *w_p = trunc_i32(m.w);
    *h_p = trunc_i32(m.h);
    const std::optional<corner_model_t> model = fits ? fit_corners(m, cuts, tolerance) : std::nullopt;
    if (!model) return 0;
    *round_p = model->is_round;
    *r_p = model->size;
    *avr_dist_p = model->avr_dist;
    std::copy_n(cuts.is_cut, 4, corners_p);
    return 0;
}

int32_t mat__cont_is_asymmetric_chamfered_rect_gen(const mat__cont_rec_t *cont, uint32_t tolerance, int32_t *avr_dist_p,
                                                   int32_t *dx_p, int32_t *dy_p, int32_t *w_p, int32_t *h_p,
                                                   int32_t *corners_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(avr_dist_p));
    CHECK(IS_PTR(dx_p));
    CHECK(IS_PTR(dy_p));
    CHECK(IS_PTR(w_p));
    CHECK(IS_PTR(h_p));
    CHECK(IS_PTR(corners_p));

    std::fill_n(corners_p, 4, 0);
    *avr_dist_p = *dx_p = *dy_p = MAT_FAR;
    *w_p = *h_p = 0;
    measures_t m;
    cuts_t cuts;
    bool fits;
    TRY(measure_cut_rect(cont, tolerance, mat_cont_corner_cuts, m, cuts, fits));
    if (!cuts.are_alike) return 0;
    *w_p = trunc_i32(m.w);
    *h_p = trunc_i32(m.h);
    const double overlap = static_cast<double>(int64_t{tolerance} / -10);
    if (!fits || m.w - 2.0 * cuts.dx < overlap || m.h - 2.0 * cuts.dy < overlap) return 0;

    const int32_t dx = std::min(cuts.dx, trunc_i32(m.w / 2)), dy = std::min(cuts.dy, trunc_i32(m.h / 2));
    const double cx = dx, cy = dy;
    const double model_area = m.w * m.h - cuts.count * (cx * cy / 2);
    const double perim = 2 * m.w + 2 * m.h + cuts.count * (std::sqrt(cx * cx + cy * cy) - cx - cy);
    if (perim <= 0) return 0;
    *avr_dist_p = trunc_i32(std::fabs(m.area - model_area) / perim);
    *dx_p = dx;
    *dy_p = dy;
    std::copy_n(cuts.is_cut, 4, corners_p);
    return 0;
}
