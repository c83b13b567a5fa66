// The smallest rectangle that covers a polygon, at any angle: the box of the turned polygon is measured at twelve angles, and
// the best of them is refined until the box is filled no better.
#define MAT_MODULE "mat/mat_cont"
#include <utility>

#include "kernel/base/check.h"
#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "kernel/trans/trans_arc.h"
#include "mat/cont.h"

namespace {

constexpr double COARSE_STEP = 0.2617993877991494;  // 15 degrees
constexpr int32_t COARSE_STEPS = 11;
constexpr double FINE_STEP = 5.0;    // degrees
constexpr double TOLERANCE = 0.001;  // of the part that is filled
constexpr int32_t MAX_ROUNDS = 20;

struct dir_t {
    double sin, cos;
};

dir_t turned(const dir_t &a, const dir_t &by) {
    return {a.sin * by.cos + a.cos * by.sin, a.cos * by.cos - a.sin * by.sin};
}

// The box of a contour that is rotated clockwise, without making the rotated one.
int32_t rotated_box(const mat__cont_rec_t *cont, const mat__point_t &pc, const dir_t &fi, mat__limits_t *box) {
    *box = MAT_NO_LIMITS;
    const auto add = [&](const mat__cont_rec_t &edge) {
        if (is_arc(edge)) {
            mat__curve_t curve;
            mat__limits_t limits;
            TRY(mat_trans_rotate_curve(&edge.e.curve, &pc, fi.sin, fi.cos, &curve));
            TRY(mat__trans_curve_limits(&curve, &limits));
            widen(*box, limits);
            return 0;
        }
        mat__seg_t seg;
        TRY(mat__trans_rotate_seg(&edge.e.seg, &pc, fi.sin, fi.cos, &seg));
        widen(*box, seg.ps);
        widen(*box, seg.pe);
        return 0;
    };
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            if ((status = add(edge))) return false;
        }
        return true;
    });
    return status;
}

// The line across a box along its longer side; false when the box is hardly more than a point.
bool limits_axis(const mat__limits_t &box, mat__seg_t *axis) {
    const int64_t w = width_of(box), h = height_of(box);
    if (w < 2 && h < 2) return false;
    const mat__point_t middle = centre_of(box);
    *axis = w < h ? mat__seg_t{{middle.x, box.y_min}, {middle.x, box.y_max}}
                  : mat__seg_t{{box.x_min, middle.y}, {box.x_max, middle.y}};
    return true;
}

// The axis of the smallest of the boxes at twelve angles.
int32_t coarse_dir(const mat__cont_rec_t *cont, mat__seg_t *best, bool *found) {
    const mat__limits_t box = box_of(cont);
    *found = limits_axis(box, best);
    if (!*found) return 0;
    const mat__point_t centre = centre_of(box);
    double best_value = area_of(box);
    double fi = 0;
    for (int32_t i = 0; i < COARSE_STEPS; ++i) {
        fi += COARSE_STEP;
        const dir_t dir = {std::sin(fi), std::cos(fi)};
        mat__limits_t rotated;
        mat__seg_t axis;
        TRY(rotated_box(cont, centre, dir, &rotated));
        const double area = area_of(rotated);
        if (!limits_axis(rotated, &axis) || area >= best_value) continue;
        TRY(mat__trans_rotate_seg(&axis, &centre, -dir.sin, dir.cos, best));
        best_value = area;
    }
    return 0;
}

// A direction, and how far the box in its frame is from being filled.
struct probe_t {
    dir_t dir;
    double filled;
    double unfilled;  // or overfilled
};

class refinement_t {
public:
    refinement_t(const mat__cont_rec_t *cont_, const mat__point_t &pivot_, double area_)
        : cont(cont_), pivot(pivot_), area(area_) {}

    int32_t refine(const dir_t &start, double delta, probe_t *best);
    bool is_flat = false;  // a box without area was met

private:
    const mat__cont_rec_t *cont;
    const mat__point_t pivot;
    const double area;

    int32_t measure(const dir_t &dir, probe_t *probe);
};

int32_t refinement_t::measure(const dir_t &dir, probe_t *probe) {
    mat__limits_t box;
    TRY(rotated_box(cont, pivot, dir, &box));
    is_flat = area_of(box) == 0;
    if (!is_flat) *probe = {dir, area / area_of(box), std::fabs(1 - area / area_of(box))};
    return 0;
}

// Three directions, a step between them, close in on the best filled box. The step is halved each time.
//
//     lower  centre  upper        the best of them becomes the centre, or the centre moves toward its better neighbour
int32_t refinement_t::refine(const dir_t &start, double delta, probe_t *best) {
    dir_t step = {std::sin(delta), std::cos(delta)};
    const auto back = [&] { return dir_t{-step.sin, step.cos}; };
    probe_t centre, upper, lower;
    TRY(measure(start, &centre));
    if (is_flat) return 0;
    *best = centre;
    if (centre.unfilled < TOLERANCE) return 0;
    TRY(measure(turned(start, step), &upper));
    if (is_flat) return 0;
    TRY(measure(turned(start, back()), &lower));
    if (is_flat) return 0;

    double best_value = 0;
    for (int32_t round = 0; round < MAX_ROUNDS; ++round) {
        best_value = std::min(std::min(centre.unfilled, upper.unfilled), lower.unfilled);
        const double rise_up = std::fabs(upper.unfilled - centre.unfilled);
        const double rise_down = std::fabs(lower.unfilled - centre.unfilled);
        if (best_value < TOLERANCE || (rise_up < TOLERANCE && rise_down < TOLERANCE)) break;
        step = {std::sqrt((1 - step.cos) / 2), std::sqrt((1 + step.cos) / 2)};

        const bool centre_is_best = std::fabs(best_value - centre.unfilled) < TOLERANCE / 2;
        const bool upper_is_best = std::fabs(best_value - upper.unfilled) < TOLERANCE / 2;
        const bool upward = centre_is_best ? lower.unfilled > upper.unfilled : upper_is_best;
        const dir_t &from = centre_is_best ? centre.dir : upward ? upper.dir : lower.dir;
        probe_t next;
        TRY(measure(turned(from, upward ? step : back()), &next));
        if (is_flat) break;
        (upward ? lower : upper) = centre;
        if (centre_is_best) {
            centre = next;
        } else {
            centre = std::exchange(upward ? upper : lower, next);
        }
    }
    is_flat = false;
    const double enough = best_value + TOLERANCE / 4;
    *best = lower.unfilled <= enough ? lower : upper.unfilled <= enough ? upper : centre;
    best->filled = 1 - best->unfilled;
    return 0;
}

}  // namespace

int32_t mat__cont_cover_rect_dir(const mat__cont_rec_t *cont, mat__trans_t *trans, double *cor_p) {
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(trans));
    CHECK(IS_PTR(cor_p));

    *cor_p = 0;
    *trans = {};
    int32_t polys = 0;
    double area = 0;
    mat__seg_t axis;
    bool found = false;
    TRY(mat__cont_count_poly(cont, &polys));
    if (polys != 1) return 0;
    TRY(coarse_dir(cont, &axis, &found));
    if (!found) return 0;
    TRY(mat__cont_calc_area(cont, &area));

    const double len = point_dist(axis.ps, axis.pe);
    CHECK(len > 0);
    const mat__point_t pivot = int_midpoint(axis.ps, axis.pe);
    const dir_t start = {(static_cast<double>(axis.pe.y) - axis.ps.y) / len,
                         (static_cast<double>(axis.pe.x) - axis.ps.x) / len};
    refinement_t refinement(cont, pivot, area);
    probe_t best;
    TRY(refinement.refine(start, FINE_STEP * MAT_PI / 180, &best));
    if (refinement.is_flat) return 0;
    const double fi = std::atan2(best.dir.sin, best.dir.cos);
    trans->origin = pivot;
    trans->angle = -1;
    trans->radians = fi < 0 ? fi + MAT_FULL_TURN : fi;
    trans->sin = best.dir.sin;
    trans->cos = best.dir.cos;
    *cor_p = best.filled;
    return 0;
}
