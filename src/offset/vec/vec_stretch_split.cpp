// Arcs cut before a stretch. The curvature of an ellipse changes monotonically between its axes, so a piece that stays
// within one quadrant is approximated well by few arcs, and the extreme points of the polygon stay exact vertices.
#define MAT_MODULE "mat/mat_vec"
#include "offset/vec/vec_stretch.h"

#include <optional>
#include <tuple>

#include "kernel/base/arc.h"
#include "mat/query.h"

namespace {

constexpr int32_t SPLIT_POINT_TOP_TOL = 2;  // units by which a rounded extreme point may miss the top of the box
constexpr int32_t ARC_START_TOP_TOL = 1;    // the same for the start of an arc

using points_t = mat_vector<mat__point_t>;

void mat_vec_arc_extreme_points(const mat__curve_t &arc, points_t &points) {
    const double r = std::trunc(biased_dist(arc.ps, arc.pc));
    for (const mat__dpoint_t &radius : {mat__dpoint_t{0, r}, {r, 0}, {0, -r}, {-r, 0}})
        points.push_back(round_point(to_dpoint(arc.pc) + radius));
}

int32_t mat_vec_arc_axis_points(const mat__curve_t &arc, const mat__point_t &centre, points_t &points) {
    mat__limits_t box;
    TRY(mat__trans_curve_limits(&arc, &box));
    const double r = biased_dist(arc.ps, arc.pc);
    const mat__dpoint_t away = between(arc.pc, centre);
    const auto half_chord = [&](double distance) { return std::sqrt(std::max(0.0, r * r - distance * distance)); };
    for (const double side : {1.0, -1.0}) {
        if (away.x != 0 && box.x_min < centre.x && centre.x < box.x_max)
            points.push_back({centre.x, round_i32(arc.pc.y + side * half_chord(away.x))});
        if (away.y != 0 && box.y_min < centre.y && centre.y < box.y_max)
            points.push_back({round_i32(arc.pc.x + side * half_chord(away.y)), centre.y});
    }
    return 0;
}

// Whether a point of the arc's circle lies on the arc and away from its ends.
bool mat_vec_point_inside_arc(const mat__curve_t &arc, const mat__point_t &p) {
    if (chebyshev_dist(p, arc.ps) < MAT_VEC_JOINT_TOL || chebyshev_dist(p, arc.pe) < MAT_VEC_JOINT_TOL) return false;
    int32_t inside = 0;
    return mat__query_pt_in_curve(&p, &arc, &inside) == 0 && inside == 1;
}

void mat_vec_sort_arc_points(const mat__curve_t &arc, points_t &points) {
    std::ranges::sort(points, {}, [&](const mat__point_t &p) {
        return std::tuple{sweep_of(to_dcurve({arc.ps, p, arc.pc, arc.flags})), p.x, p.y};
    });
}

// The points at which an arc is cut, in order along it.
int32_t find_split_points(const mat__curve_t &arc, const mat__point_t &centre, points_t &points) {
    points.clear();
    mat_vec_arc_extreme_points(arc, points);
    TRY(mat_vec_arc_axis_points(arc, centre, points));
    std::erase_if(points, [&](const mat__point_t &p) { return !mat_vec_point_inside_arc(arc, p); });
    mat_vec_sort_arc_points(arc, points);
    return 0;
}

int32_t mat_vec_add_split_arc(const mat__curve_t &arc, const points_t &points, int32_t shortest,
                              mat_vector<mat__cont_rec_t> &pieces) {
    for (size_t i = 0; i <= points.size(); ++i) {
        pieces.push_back(
            curve_rec(i == 0 ? arc.ps : points[i - 1], i == points.size() ? arc.pe : points[i], arc.pc, arc.flags.cw));
        TRY(mat_vec_fix_curve_edge(pieces.back(), shortest));
    }
    return 0;
}

// The number of the piece of an arc that starts at the top, if there is one.
std::optional<size_t> piece_at_top(const mat__curve_t &arc, const points_t &points, int64_t top) {
    if (std::abs(arc.ps.y - top) <= ARC_START_TOP_TOL) return 0;
    for (size_t i = 0; i < points.size(); ++i)
        if (std::abs(points[i].y - top) <= SPLIT_POINT_TOP_TOL) return i + 1;
    return std::nullopt;
}

}  // namespace

int32_t mat_vec_split_arcs_for_stretch(const mat__cont_rec_t *poly, const mat__point_t &centre, int32_t shortest,
                                       mat_vector<mat__cont_rec_t> &pieces) {
    const int32_t top = box_of(poly).y_max;
    std::optional<size_t> top_seg, top_arc;
    points_t points;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        CHECK(IS_EDGE(&edge));
        if (is_seg(edge)) {
            if (!top_seg && start_of(edge).y == top) top_seg = pieces.size();
            pieces.push_back(edge);
            continue;
        }
        TRY(find_split_points(edge.e.curve, centre, points));
        const std::optional<size_t> piece = piece_at_top(edge.e.curve, points, top);
        if (!top_arc && piece) top_arc = pieces.size() + *piece;
        TRY(mat_vec_add_split_arc(edge.e.curve, points, shortest, pieces));
    }
    const size_t first = top_seg.value_or(top_arc.value_or(0));
    std::rotate(pieces.begin(), pieces.begin() + static_cast<ptrdiff_t>(first), pieces.end());
    return 0;
}
