// An ellipse as concentric round strokes along its major axis, each with end circles that touch the ellipse. The first
// two touch it at the ends of the axes; the gap between two neighbours is split until its chord nearly touches the
// ellipse. Where a long ellipse is far flatter than the end circles, deep gaps are left then, and more strokes close
// them.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_internal.h"
#include "kernel/base/holders.h"
#include "kernel/base/shapes.h"
#include "kernel/base/vec2.h"
#include "kernel/int/int.h"

namespace {

constexpr int32_t MAX_STROKES = 500;  // Beyond this many no gap is split.
constexpr int32_t ROUNDING = 2;       // units, by which rounded strokes may miss the ellipse
constexpr double DEPTH_GROWTH = 1.1;  // of the gaps, until the maximum of strokes is enough

// A stroke, and the point of the first quadrant in which it touches the ellipse.
struct contact_t {
    mat__point_t p;
    mat__line_t stroke;
};

bool shares_coordinate(const mat__point_t &p, const mat__point_t &q) {
    return p.x == q.x || p.y == q.y;
}

// An ellipse whose semi-axis a, along x, is not shorter than b.
struct ellipse_t {
    double a, b;
    int32_t tolerance;
    mat__fill_lines_t &fill_lines;
    mat_ip_holder crossings = {};

    int32_t add_stroke(int32_t cx, int32_t r, contact_t &contact) {
        contact.stroke = {{{-cx, 0}, {cx, 0}}, width_of_stroke(r)};
        return mat_fill_add_line({-cx, 0}, {cx, 0}, r, MAT_CAP_ROUND, &fill_lines);
    }

    // Whether the outlines of two strokes cross within the tolerance of the ellipse, measured along a ray from its
    // centre.
    int32_t meet_near_outline(const mat__line_t &first, const mat__line_t &second, bool &is_near) {
        mat__ip_t *ip = nullptr;
        TRY(crossings.ready(10, &ip));
        TRY(mat_int_line2line(first, second, *ip, 0));
        is_near = std::any_of(ip->pt, ip->pt + ip->num, [&](const mat__point_t &q) {
            if (q.x <= 0 || q.y < 0) return false;
            const double slope = static_cast<double>(q.y) / q.x,
                         x = a / std::sqrt(slope * slope * (a / b) * (a / b) + 1);
            return rounded_dist(round_point({x, slope * x}), q) < tolerance;
        });
        return 0;
    }

    // The new stroke touches the ellipse where its tangent is parallel to the chord between the two contacts. Where
    // these are only units apart, that point can round to the same x or y as one of them. Then there is no chord to go
    // on with.
    int32_t mat_fill_ellipse_gap(const contact_t &first, const contact_t &second) {
        const mat__dpoint_t chord = between(first.p, second.p);
        const double k = chord.x / chord.y, q = a / b, y = -b * k / std::sqrt(k * k + q * q);
        contact_t middle = {round_point({-q * q * y / k, y}), {}};
        if (shares_coordinate(middle.p, first.p) || shares_coordinate(middle.p, second.p)) return 0;
        const int32_t depth = round_i32(cross(chord, between(first.p, middle.p)) / int_len(length(chord)));
        if (std::abs(int64_t{depth}) < tolerance / 8 || fill_lines.num > MAX_STROKES) return 0;
        bool is_closed = false;
        TRY(meet_near_outline(first.stroke, second.stroke, is_closed));
        if (is_closed) return 0;

        const double height = middle.p.y;
        const double x = a * std::sqrt(1 - (height / b) * (height / b)), subnormal = x * b * b / (a * a);
        TRY(add_stroke(round_i32(x - subnormal), round_i32(length({subnormal, height})), middle));
        TRY(mat_fill_ellipse_gap(middle, first));
        return mat_fill_ellipse_gap(second, middle);
    }

    // The half width of the stroke that ends at (cx, 0) and touches the ellipse.
    double radius_at(double cx) const { return b * std::sqrt(std::max(1 - cx * cx / (a * a - b * b), 0.0)); }

    // How far apart the ends of two neighbours on both sides of (cx, 0) may lie. With r for the half width there, their
    // gap is r - sqrt(r * r - d * d) deep, where d is half that distance times a / sqrt(a * a - b * b).
    double largest_step(double cx, double depth) const {
        const double r = std::max(radius_at(cx), depth);
        return 2 * std::sqrt((1 - b * b / (a * a)) * depth * (2 * r - depth));
    }

    // Whether two neighbours leave no deeper gap. It is no deeper than the difference of their half widths, either.
    bool is_shallow(double outer, double inner, double depth) const {
        return outer - inner <= largest_step((outer + inner) / 2, depth) ||
               radius_at(inner) - radius_at(outer) <= depth;
    }

    // The ends of the strokes that are missing between those with the given ends, which descend.
    mat_vector<int32_t> missing_ends(const mat_vector<int32_t> &ends, double depth) const {
        mat_vector<int32_t> missing;
        for (size_t i = 1; i < ends.size(); ++i) {
            int32_t cx = ends[i - 1];
            while (!is_shallow(cx, ends[i], depth) && missing.size() <= MAX_STROKES) {
                cx = trunc_i32(cx - largest_step(cx, depth));
                missing.push_back(cx);
            }
        }
        return missing;
    }

    // Closes the gaps that are deeper than that. When this takes more than the maximum of strokes, all but the first
    // two are placed anew, so that no gap is much deeper than others.
    int32_t close_deep_gaps(double depth) {
        if (a == b) return 0;
        mat_vector<int32_t> ends;
        for (const mat__fill_line_t &line : std::span(fill_lines.lines, static_cast<size_t>(fill_lines.num)))
            ends.push_back(line.pe.x);
        std::ranges::sort(ends, std::greater());
        mat_vector<int32_t> missing = missing_ends(ends, depth);
        for (; !missing.empty() && std::ssize(missing) + fill_lines.num > MAX_STROKES; depth *= DEPTH_GROWTH) {
            fill_lines.num = 2;
            ends = {ends.front(), ends.back()};
            missing = missing_ends(ends, depth);
        }
        for (const int32_t cx : missing)
            TRY(mat_fill_add_line({-cx, 0}, {cx, 0}, round_i32(radius_at(cx)), MAT_CAP_ROUND, &fill_lines));
        return 0;
    }
};

int32_t mat_fill_ellipse_wide(int32_t width, int32_t height, int32_t tolerance, mat__fill_lines_t &fill_lines) {
    const int32_t a = width / 2, b = height / 2;
    CHECK_AS(a >= b && b > tolerance, "r_w >= r_h && r_h > tolerance");
    CHECK_AS(b > 0, "r_h > 0");

    ellipse_t ellipse = {static_cast<double>(a), static_cast<double>(b), tolerance / 2, fill_lines};
    const double end_radius = ellipse.b * ellipse.b / ellipse.a;  // of curvature
    contact_t end = {{a, 0}, {}}, top = {{0, b}, {}};
    TRY(ellipse.add_stroke(a - round_i32(end_radius), trunc_i32(end_radius), end));
    TRY(ellipse.add_stroke(0, b, top));
    TRY(ellipse.mat_fill_ellipse_gap(end, top));
    return ellipse.close_deep_gaps(std::max(tolerance, ROUNDING + 1) - ROUNDING);
}

int32_t fill_ellipse(int32_t width, int32_t height, int32_t tolerance, mat__fill_lines_t &fill_lines,
                     mat__cont_rec_t **cont_p) {
    TRY(mat_fill_ellipse_wide(std::max(width, height), std::min(width, height), tolerance, fill_lines));
    mat_operands strokes;
    for (int32_t i = 0; i < fill_lines.num; ++i) {
        mat__fill_line_t &line = fill_lines.lines[i];
        if (width < height) line = {{0, line.ps.x}, {0, line.pe.x}, line.w};
        if (cont_p) strokes.add(shape_of(mat__line_t{{line.ps, line.pe}, line.w}));
    }
    if (!cont_p) return 0;
    mat_cont_holder united;
    TRY(strokes.combine(united));
    *cont_p = united.release();
    return 0;
}

}  // namespace

int32_t mat__fill_ellipse(int32_t width, int32_t height, int32_t tolerance, mat__fill_lines_t *fill_lines,
                          mat__cont_rec_t **cont_p) {
    mat__fill_lines_t local;
    mat__fill_lines_t &lines = fill_lines ? *fill_lines : local;
    TRY(mat__fill_construct(&lines, 100));
    const int32_t status =
        mat_no_throw(MAT_FILL_ERR_MEMORY, [&] { return fill_ellipse(width, height, tolerance, lines, cont_p); });
    if (!fill_lines) mat__fill_destruct(&local);
    return status;
}
