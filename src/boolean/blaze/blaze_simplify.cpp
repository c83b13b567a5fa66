// Straightens the staircases of the boundary graph.
//
// The midpoints of the rows lie on the true outline, and the corners of the pixels do not. A window of four points,
// P0 to P3, moves along each boundary and removes P1, or P1 and P2, where a rule allows it. The first walk mostly takes
// out the corners, and a second one the midpoints that then lie in line.
//
//         step:       P3          bump:   P1-------P2
//                     |                   |         |
//           P1-------P2                   P0       P3
//           |                            /           .
//           P0                          A             P4
#define MAT_MODULE "mat/mat_blaze"
#include "boolean/blaze/blaze_internal.h"

namespace {

constexpr double MAX_EXCESS = 2.0;      // The units by which removed points may shorten the boundary from one P0 on.
constexpr int64_t STEP_TOLERANCE = 2;   // A step's diagonal passes its tread's middle by less than these units.
constexpr int64_t MIN_BUMP_WIDTH = 11;  // From this width in units on, a tenth of the top is more than one unit.
constexpr double BUMP_INSET = 10;       // Each side of a bump leans inward by its top's width divided by this.
constexpr double STAIR_SLOPE_WEIGHT = 0.4;  // A stair's tolerance of half a pixel grows by this share at 45 degrees.
constexpr int64_t STAIR_LOOK_AHEAD = 5;     // P3 may deviate this many times as far as P1.
constexpr int32_t CLOSING_STEPS = 5;        // These take the window across the point at which the walk began.
constexpr int32_t STEPS_PER_REPORT = 100;

struct offset_t {
    int64_t x, y;
};

offset_t operator-(const mat_blaze_point_t &to, const mat_blaze_point_t &from) {
    return {int64_t{to.x} - from.x, int64_t{to.y} - from.y};
}

double distance(const mat_blaze_point_t &a, const mat_blaze_point_t &b) {
    return point_dist(mat__point_t{a.x, a.y}, mat__point_t{b.x, b.y});
}

class window_t {
public:
    window_t(mat_blaze_graph_t &boundaries, int32_t pixel_size) : graph(boundaries), pixel(pixel_size) {}

    // Walks a boundary once, from a segment on. `closed_at` is a segment of it when the walk came round, or else
    // MAT_BLAZE_NONE.
    int32_t walk(int32_t start_seg, int32_t number, int64_t y_limit, mat_blaze_progress_t &progress,
                 int32_t *closed_at);

private:
    mat_blaze_point_t &p(int32_t i) { return graph.points[at[i].point]; }
    bool fill();
    void advance();
    bool remove(int32_t count);

    // The rules return whether they removed a point.
    bool apply_rules();
    bool straighten();
    bool straighten_stair();
    bool cut_step();
    bool shape_bump(const mat_blaze_point_t &before, const mat_blaze_point_t &after);

    mat_blaze_graph_t &graph;
    int32_t pixel;
    mat_blaze_cursor_t at[4] = {};
    int32_t filled = 0;
    int32_t start = MAT_BLAZE_NONE;  // The point at which the walk began.
    bool has_come_round = false;
    double excess = 0;
    int64_t steps = 0;
};

// Fills the empty places of the window. The result is false at an open end of the boundary.
bool window_t::fill() {
    for (; filled < 4; ++filled) {
        if (at[filled - 1].seg == MAT_BLAZE_NONE) return false;
        at[filled] = graph.next(at[filled - 1]);
        has_come_round |= at[filled].point == start;
    }
    return true;
}

void window_t::advance() {
    std::copy(at + 1, at + 4, at);
    filled = 3;
    excess = 0;
}

// Removes one or two points behind P0, unless fewer than three would remain.
bool window_t::remove(int32_t count) {
    const mat_blaze_cursor_t kept = at[count + 1];
    if (kept.seg != MAT_BLAZE_NONE && graph.next(kept).point == at[0].point) return false;

    for (int32_t i = 1; i <= count; ++i)
        graph.segs[at[i].seg].is_removed = true;
    mat_blaze_seg_t &bridge = graph.segs[at[0].seg];
    bridge.pt1 = at[0].point;
    bridge.pt2 = kept.point;
    int32_t *both = graph.points[kept.point].segs;
    both[both[0] != at[count].seg] = at[0].seg;
    std::copy(at + count + 1, at + 4, at + 1);
    filled = 4 - count;
    return true;
}

// P0 and P2 are midpoints: P1 goes when it lies in line with them, or nearly so.
bool window_t::straighten() {
    const mat_blaze_point_t &p0 = p(0), &p1 = p(1), &p2 = p(2);
    if ((p0.x == p1.x && p1.x == p2.x) || (p0.y == p1.y && p1.y == p2.y)) return remove(1);

    if (is_between(p1.x, p0.x, p2.x) && is_between(p1.y, p0.y, p2.y)) {
        excess = std::min(MAX_EXCESS, distance(p0, p1) + distance(p1, p2) - distance(p0, p2) + excess);
        if (excess < MAX_EXCESS) return remove(1);
    }
    return p1.is_mid && p(3).is_mid && straighten_stair();
}

// All four are midpoints: P1 goes when it and P3 lie close to the line P0 P2 and on one side of it. P0 then becomes a
// fixed corner, so that the deviations cannot add up.
bool window_t::straighten_stair() {
    offset_t to1 = p(1) - p(0), to2 = p(2) - p(0), to3 = p(3) - p(0);
    if (to2.x == 0 || to2.y == 0) return false;

    // From here on x is the main axis of P0 P2, and points toward P2.
    const bool is_steep = std::abs(to2.x) <= std::abs(to2.y), is_backward = (is_steep ? to2.y : to2.x) < 0;
    for (offset_t *offset : {&to1, &to2, &to3}) {
        if (is_steep) std::swap(offset->x, offset->y);
        if (is_backward) offset->x = -offset->x;
    }
    if (to1.x < 1 || to1.x >= to2.x || to2.x >= to3.x) return false;

    const double slope = static_cast<double>(to2.y) / static_cast<double>(to2.x);
    const auto deviation = [&](const offset_t &to) {
        return static_cast<int64_t>(static_cast<double>(to.y) - slope * static_cast<double>(to.x));
    };
    const int64_t off1 = deviation(to1), off3 = deviation(to3);
    const int64_t tolerance = trunc_i32((STAIR_SLOPE_WEIGHT * std::fabs(slope) + 1) * (pixel / 2));
    if (std::abs(off1) >= tolerance || std::abs(off3) >= STAIR_LOOK_AHEAD * tolerance || off1 * off3 < 0) return false;
    p(0).is_mid = false;
    return remove(1);
}

// Two corners lie between the midpoints P0 and P3: a step becomes its diagonal.
bool window_t::cut_step() {
    const mat_blaze_point_t &p0 = p(0), &p1 = p(1), &p2 = p(2), &p3 = p(3);
    if (p0.x != p1.x || p1.y != p2.y || p2.x != p3.x) return false;
    if (std::abs(int64_t{mid_i32(p0.y, p3.y)} - p1.y) < STEP_TOLERANCE) return remove(2);

    const int32_t seg_before = graph.other_seg(at[0].point, at[0].seg);
    if (p0.y != p3.y || seg_before == MAT_BLAZE_NONE || at[3].seg == MAT_BLAZE_NONE) return false;
    const mat_blaze_point_t &after = graph.points[graph.next(at[3]).point];
    return after.is_mid && shape_bump(graph.points[graph.next({at[0].point, seg_before}).point], after);
}

// A bump or a notch, between the points A and P4. It stays a rectangle where both neighbouring stretches are upright.
// Where neither A nor P4 lies ahead of its foot in the direction of the top, the sides lean inward by the slopes of
// those stretches. In any other case, that of the drawing included, the bump is flattened.
bool window_t::shape_bump(const mat_blaze_point_t &before, const mat_blaze_point_t &after) {
    const auto [run_in, rise_in] = p(0) - before;
    const auto [run_out, rise_out] = after - p(3);
    const auto [width, height] = p(2) - p(0);
    const bool is_bump = rise_in > 0 && height > 0 && rise_out < 0,
               is_notch = rise_in < 0 && height < 0 && rise_out > 0;
    if (!is_bump && !is_notch) return remove(2);
    if (run_in == 0 && run_out == 0) return false;

    const int64_t sense = width < 0 ? -1 : 1;
    if (sense * width < MIN_BUMP_WIDTH || sense * run_in < 0 || sense * run_out > 0) return remove(2);

    const double w = static_cast<double>(width), h = static_cast<double>(height);
    const double move1 = round_i32(static_cast<double>(run_in) * h / static_cast<double>(rise_in) + w / BUMP_INSET);
    const double move2 = round_i32(static_cast<double>(run_out) * h / static_cast<double>(-rise_out) - w / BUMP_INSET);
    if (std::fabs(move1) + std::fabs(move2) <= std::fabs(w)) {
        p(1).x = trunc_i32(p(1).x + move1);
        p(2).x = trunc_i32(p(2).x + move2);
        return false;
    }

    // The sides would cross below the top, so they end in an apex.
    const double apex_x = round_i32(move1 * w / (move1 - move2)), apex_y = round_i32(apex_x * h / move1);
    if (std::fabs(apex_x) >= std::fabs(w) || std::fabs(apex_y) >= std::fabs(h)) return remove(2);
    p(2).x = trunc_i32(p(0).x + apex_x);
    p(2).y = trunc_i32(p(0).y + apex_y);
    return remove(1);
}

bool window_t::apply_rules() {
    if (!p(0).is_mid) return false;
    if (p(2).is_mid) return straighten();
    return !p(1).is_mid && p(3).is_mid && cut_step();
}

int32_t window_t::walk(int32_t start_seg, int32_t number, int64_t y_limit, mat_blaze_progress_t &progress,
                       int32_t *closed_at) {
    *closed_at = MAT_BLAZE_NONE;
    at[0] = graph.start_of(start_seg);
    filled = 1;
    start = at[0].point;
    has_come_round = false;
    excess = 0;
    for (int32_t closing = 0; closing < CLOSING_STEPS; closing += has_come_round) {
        if (p(0).y > y_limit || !fill()) return 0;

        // An earlier walk has already found that this boundary is not finished.
        int32_t &boundary = graph.segs[at[0].seg].boundary;
        if (boundary != 0 && boundary != number) return 0;
        boundary = number;
        if (!apply_rules()) advance();
        if (++steps % STEPS_PER_REPORT == 0) TRY(progress.advance(STEPS_PER_REPORT));
    }
    *closed_at = at[0].seg;
    return 0;
}

}  // namespace

int32_t mat_blaze_simplify(mat_blaze_graph_t &graph, int32_t pixel, int64_t y_limit, mat_vector<int32_t> &boundaries) {
    mat_blaze_progress_t progress;
    TRY(progress.open(std::ssize(graph.segs)));
    window_t window(graph, pixel);
    int32_t number = 0;
    for (int32_t seg = 0; seg < std::ssize(graph.segs); ++seg) {
        if (graph.segs[seg].is_removed || graph.segs[seg].boundary != 0) continue;
        int32_t closed_at;
        TRY(window.walk(seg, ++number, y_limit, progress, &closed_at));
        const int32_t again = closed_at != MAT_BLAZE_NONE ? closed_at : seg;
        if (graph.segs[again].is_removed) continue;
        TRY(window.walk(again, number, y_limit, progress, &closed_at));
        if (closed_at != MAT_BLAZE_NONE) boundaries.push_back(closed_at);
    }
    return progress.close();
}
