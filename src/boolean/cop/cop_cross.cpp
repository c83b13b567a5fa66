// Splits the edges of the result and of the operand wherever they meet.
//
// A crossing becomes the common end of four edges, and a stretch along which both boundaries run becomes one identical
// edge in each chain. Each pair of edges a (of the result) and b (of the operand) whose boxes meet gives the points at
// which a and b are to be cut; the new pieces are tested in the same walk.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_sweep.h"
#include "kernel/base/arc.h"
#include "kernel/base/shapes.h"
#include "kernel/int/int.h"

namespace {

using edge_t = mat__cop_ledge_t;

constexpr int64_t MAX_GROWTH = 20;      // A chain that grows by this factor, crossings aside, is split without end.
constexpr int64_t MAX_CROSSINGS = 2;    // of two edges
constexpr double TANGENT_REACH = 1016;  // units; a lone point this near a common end is that end, found inexactly

// The points at which one edge is to be cut.
struct cut_points_t {
    int32_t num = 0;
    mat__dpoint_t at[2] = {};

    void add(const mat__dpoint_t &point) {
        assert(num < 2);
        at[num++] = point;
    }
    std::span<const mat__dpoint_t> all() const { return {at, static_cast<size_t>(num)}; }
};

struct cuts_t {
    cut_points_t a, b;
    bool is_overlap = false;  // Otherwise a and b hold the same points.
};

template <class... Points>
cut_points_t at(const Points &...points) {
    return {sizeof...(points), {points...}};
}

cuts_t overlap(const cut_points_t &a, const cut_points_t &b) {
    return {a, b, true};
}

bool is_end_of(const edge_t &edge, const mat__dpoint_t &point) {
    return same_dpoint(point, edge.geom.ps) || same_dpoint(point, edge.geom.pe);
}

// ---- Two segments ----

bool is_between(double v, double low, double high) {
    return v >= low - MAT_SAME && v <= high + MAT_SAME;
}

// Segments with a common end have no other point in common unless they overlap.
cuts_t crossing(const edge_t &a, const edge_t &b, const mat__dpoint_t &point) {
    if (is_end_of(b, a.geom.ps) || is_end_of(b, a.geom.pe)) return {};
    return {at(point), at(point)};
}

// Two segments of one line. Each is cut at those ends of the other that lie within it.
cuts_t collinear_overlap(const edge_t &a, const edge_t &b) {
    const auto ends_of = [&](const edge_t &seg) -> mat__dseg_t {
        const mat__dlimits_t &box = seg.lim;
        if (a.f.ornt == MAT_COP_VERTICAL) return {{a.geom.ps.x, box.y_min}, {a.geom.ps.x, box.y_max}};
        if (a.f.ornt == MAT_COP_HORIZONTAL) return {{box.x_min, a.geom.ps.y}, {box.x_max, a.geom.ps.y}};
        if (a.cons.seg.slope > 0) return {{box.x_min, box.y_min}, {box.x_max, box.y_max}};
        return {{box.x_min, box.y_max}, {box.x_max, box.y_min}};
    };
    const auto is_beyond = [&](const mat__dpoint_t &p, const mat__dpoint_t &q) {
        return a.f.ornt == MAT_COP_VERTICAL ? p.y > q.y + MAT_SAME : p.x > q.x + MAT_SAME;
    };
    const auto [low_a, high_a] = ends_of(a);
    const auto [low_b, high_b] = ends_of(b);
    if (a.f.ornt != MAT_COP_OBLIQUE && !(is_beyond(high_b, low_a) && is_beyond(high_a, low_b))) return {};

    cuts_t cuts = overlap({}, {});
    if (is_beyond(low_b, low_a)) cuts.a.add(low_b);
    if (is_beyond(high_a, high_b)) cuts.a.add(high_b);
    if (is_beyond(low_a, low_b)) cuts.b.add(low_a);
    if (is_beyond(high_b, high_a)) cuts.b.add(high_a);
    return cuts;
}

cuts_t mat_cop_int_vert_horz(const edge_t &a, const edge_t &b) {
    const mat__dpoint_t p = {a.geom.ps.x, b.geom.ps.y};
    if (!is_between(p.y, a.lim.y_min, a.lim.y_max) || !is_between(p.x, b.lim.x_min, b.lim.x_max)) return {};
    return crossing(a, b, p);
}

cuts_t mat_cop_int_vert_obl(const edge_t &a, const edge_t &b) {
    const double x = a.geom.ps.x, y = b.cons.seg.slope * x + b.cons.seg.offset;
    if (a.lim.y_max < b.lim.y_min - MAT_SAME || b.lim.y_max + MAT_SAME < a.lim.y_min) return {};
    if (!is_between(x, b.lim.x_min, b.lim.x_max) || !is_between(y, a.lim.y_min, a.lim.y_max)) return {};
    return crossing(a, b, {x, y});
}

cuts_t mat_cop_int_horz_obl(const edge_t &a, const edge_t &b) {
    const double y = a.geom.ps.y, x = (y - b.cons.seg.offset) / b.cons.seg.slope;
    if (a.lim.x_max < b.lim.x_min - MAT_SAME || b.lim.x_max + MAT_SAME < a.lim.x_min) return {};
    if (!is_between(y, b.lim.y_min, b.lim.y_max) || !is_between(x, a.lim.x_min, a.lim.x_max)) return {};
    return crossing(a, b, {x, y});
}

cuts_t mat_cop_int_obl_obl(const edge_t &a, const edge_t &b) {
    const auto [slope_a, offset_a] = a.cons.seg;
    const auto [slope_b, offset_b] = b.cons.seg;
    if (!same(slope_a, slope_b)) {
        const double x = (offset_b - offset_a) / (slope_a - slope_b);
        const auto [slope, offset] = std::fabs(slope_a) < std::fabs(slope_b) ? a.cons.seg : b.cons.seg;
        const mat__dpoint_t p = {x, slope * x + offset};  // The flatter line gives y with the smaller error.
        return box_reaches(a.lim, p) && box_reaches(b.lim, p) ? crossing(a, b, p) : cuts_t{};
    }
    // Two lines that meet at x = 0 have the same offset, but may lie apart where the edges are.
    const double slope_gap = slope_a - slope_b, offset_gap = offset_a - offset_b;
    const double from = std::max(a.lim.x_min, b.lim.x_min), to = std::min(a.lim.x_max, b.lim.x_max);
    if (same(slope_gap * from + offset_gap, 0) && same(slope_gap * to + offset_gap, 0)) {
        if (b.lim.y_min - MAT_SAME > a.lim.y_max || a.lim.y_min > b.lim.y_max + MAT_SAME) return {};
        return collinear_overlap(a, b);
    }

    // The lines are nearly parallel. They cross when the ends of a lie on different sides of b.
    const mat__dpoint_t &ps = a.geom.ps, &pe = a.geom.pe;
    const double below_start = ps.x * slope_b - ps.y + offset_b, below_end = pe.x * slope_b - pe.y + offset_b;
    if (!(below_start * below_end < 0)) return {};
    const mat__dpoint_t p = ps + std::fabs(below_start) / (std::fabs(below_start) + std::fabs(below_end)) * (pe - ps);
    return is_well_inside(dbox_of(p, p), b.lim) ? cuts_t{at(p), at(p)} : cuts_t{};
}

cuts_t cuts_of_segs(const edge_t &a, const edge_t &b) {
    if (a.f.ornt > b.f.ornt) return cuts_of_segs(b, a);  // These can only cross, which is symmetric.
    if (a.f.ornt == MAT_COP_OBLIQUE) return mat_cop_int_obl_obl(a, b);
    const bool is_vertical = a.f.ornt == MAT_COP_VERTICAL;
    if (b.f.ornt == MAT_COP_OBLIQUE) return is_vertical ? mat_cop_int_vert_obl(a, b) : mat_cop_int_horz_obl(a, b);
    if (a.f.ornt != b.f.ornt) return mat_cop_int_vert_horz(a, b);
    const bool is_one_line = is_vertical ? same(a.geom.ps.x, b.geom.ps.x) : same(a.geom.ps.y, b.geom.ps.y);
    return is_one_line ? collinear_overlap(a, b) : cuts_t{};
}

int32_t mat_cop_int_segs(const edge_t &a, const edge_t &b, cuts_t &cuts) {
    cuts = cuts_of_segs(a, b);
    if (!cuts.is_overlap) return 0;
    for (const cut_points_t &points : {cuts.a, cuts.b}) {
        for (const mat__dpoint_t &point : points.all())
            CHECK(box_reaches(a.lim, point) && box_reaches(b.lim, point));
    }
    return 0;
}

// ---- Two arcs of one circle ----

// An arc run counter-clockwise, from the angle `from` at the point `low` to the angle `to` at the point `high`.
struct interval_t {
    double from, to;
    mat__dpoint_t low, high;
};

interval_t mat_cop_arc_interval(const edge_t &arc) {
    const double start = normalised_angle(arc.cons.curve.ang), sweep = arc.cons.curve.sweep;
    if (sweep >= 0) return {start, start + sweep, arc.geom.ps, arc.geom.pe};
    const double from = normalised_angle(start + sweep);
    return {from, from - sweep, arc.geom.pe, arc.geom.ps};
}

cuts_t mat_cop_overlap_arcs(const edge_t &arc_a, const edge_t &arc_b) {
    const interval_t a = mat_cop_arc_interval(arc_a), b = mat_cop_arc_interval(arc_b);
    enum place_t {
        WITHIN,
        AT_END,
        BEYOND
    };
    const auto place_in_b = [&](double turn) {
        return turn == 0 || b.from + turn == b.to ? AT_END : b.from + turn < b.to ? WITHIN : BEYOND;
    };
    const double to_low = normalised_angle(a.from - b.from), to_high = normalised_angle(a.to - b.from);
    const place_t low = place_in_b(to_low), high = place_in_b(to_high);
    const bool is_forward = to_high > to_low;  // Otherwise a passes the low end of b on its way.

    if (low == WITHIN) {
        if (high == WITHIN) return overlap(is_forward ? at() : at(b.low, b.high), at(a.low, a.high));
        return overlap(high == AT_END && is_forward ? at() : at(b.high), at(a.low));
    }
    if (high == WITHIN) return overlap(low == AT_END && is_forward ? at() : at(b.low), at(a.high));
    if (low == BEYOND && high == BEYOND) return overlap(is_forward ? at() : at(b.low, b.high), at());
    if (high == BEYOND && same_dpoint(a.low, b.low)) return overlap(at(b.high), at());
    if (low == BEYOND && same_dpoint(a.high, b.high)) return overlap(at(b.low), at());
    return {};
}

// ---- An arc and another edge ----

mat__ip_t *point_set_of(mat__cop_state_t &run) {
    mat__ip_t *ip = nullptr;
    if (run.ip.ready(2, &ip) != 0) throw std::bad_alloc();
    return ip;
}

// The cuts at the points found, less those that only stand for ends which the two edges have in common.
cuts_t without_common_ends(const edge_t &arc, const edge_t &other, cut_points_t found) {
    const bool shares_start = is_end_of(other, arc.geom.ps), shares_end = is_end_of(other, arc.geom.pe);
    if (found.num == 0 || (!shares_start && !shares_end)) return {found, found};
    if (shares_start && shares_end && !same_dpoint(arc.geom.ps, arc.geom.pe)) return {};

    const mat__dpoint_t common = shares_start ? arc.geom.ps : arc.geom.pe;
    const mat__dpoint_t first = found.at[0] - common, second = found.at[1] - common;
    if (found.num == 2) {
        const bool is_second_farther =
            std::fabs(second.x) + std::fabs(second.y) > std::fabs(first.x) + std::fabs(first.y);
        found = at(found.at[is_second_farther]);
        return {found, found};
    }
    const double away = std::max(std::fabs(first.x), std::fabs(first.y));
    const bool is_common_end = other.is_arc() ? away <= TANGENT_REACH : away < TANGENT_REACH;
    return is_common_end ? cuts_t{} : cuts_t{found, found};
}

int32_t cuts_of_seg_and_arc(mat__cop_state_t &run, const edge_t &seg, const edge_t &arc, cuts_t &cuts) {
    std::span<const mat__dpoint_t> points;
    TRY(mat_cop_seg_circle_points(run, seg, arc, points));
    CHECK(points.size() <= 2);
    cut_points_t found;
    for (const mat__dpoint_t &point : points) {
        if (mat_cop_sector(arc, point) != MAT_COP_OFF_ARC) found.add(point);
    }
    cuts = without_common_ends(arc, seg, found);
    return 0;
}

int32_t cuts_of_arcs(mat__cop_state_t &run, const edge_t &a, const edge_t &b, cuts_t &cuts) {
    if (same_dpoint(a.geom.pc, b.geom.pc) && same(a.cons.curve.r, b.cons.curve.r)) {
        cuts = mat_cop_overlap_arcs(a, b);
        return 0;
    }
    mat__ip_t *ip = point_set_of(run);
    TRY(mat_int_dcurve2dcurve(a.geom, b.geom, *ip, 0));
    if (ip->num > 2) return 0;  // The arcs lie on one circle after all, and these points are their own ends.
    cut_points_t found;
    for (int32_t i = 0; i < ip->num; ++i)
        found.add(ip->dpt[i]);
    cuts = without_common_ends(a, b, found);
    return 0;
}

// ---- Chains ----

int32_t split_at(mat__cop_gcont_t &chain, int32_t edge, const cut_points_t &points) {
    if (points.num == 2) return mat_cop_le_split_two(chain, edge, points.at[0], points.at[1]);
    return points.num == 1 ? mat_cop_le_split(chain, edge, points.at[0]) : 0;
}

// Splits an edge and appends its new pieces to the candidates of the walk.
int32_t split_and_list(mat__cop_gcont_t &chain, int32_t edge, const cut_points_t &points,
                       mat_vector<int32_t> &candidates) {
    const int32_t old_last = chain.last;
    TRY(split_at(chain, edge, points));
    for (int32_t piece = chain[old_last].next; piece != MAT_COP_NONE; piece = chain[piece].next)
        candidates.push_back(piece);
    return 0;
}

int32_t mat_cop_int_edge_pair(mat__cop_state_t &run, const edge_t &a, const edge_t &b, cuts_t &cuts) {
    if (a.is_arc()) return b.is_arc() ? cuts_of_arcs(run, a, b, cuts) : cuts_of_seg_and_arc(run, b, a, cuts);
    return b.is_arc() ? cuts_of_seg_and_arc(run, a, b, cuts) : mat_cop_int_segs(a, b, cuts);
}

void find_candidates(mat__cop_gcont_t &chain, const mat__dlimits_t &box, mat_vector<int32_t> &candidates) {
    const std::span<const int32_t> found = mat_cop_edges_near(chain, box);
    candidates.assign(found.begin(), found.end());
}

}  // namespace

int32_t mat_cop_int_chains(mat__cop_state_t &run) {
    mat__cop_gcont_t &result = run.result, &operand = run.operand;
    const int64_t num_operand = operand.num;
    int64_t num_e_limit = MAX_GROWTH * std::max(result.num, operand.num);
    mat_vector<int32_t> of_result, of_operand;
    find_candidates(result, operand.lim, of_result);
    const size_t num_unsplit = of_result.size();  // The pieces of these edges are appended.
    for (size_t i = 0; i < of_result.size(); ++i) {
        const int32_t a = of_result[i];
        if (!boxes_meet(result[a].lim, operand.lim)) continue;
        find_candidates(operand, result[a].lim, of_operand);
        if (i < num_unsplit) num_e_limit += MAX_CROSSINGS * std::min<int64_t>(std::ssize(of_operand), num_operand);
        for (size_t j = 0; j < of_operand.size(); ++j) {
            const int32_t b = of_operand[j];
            if (!boxes_meet(result[a].lim, operand[b].lim)) continue;
            cuts_t cuts;
            TRY(mat_cop_int_edge_pair(run, result[a], operand[b], cuts));
            TRY(split_and_list(result, a, cuts.a, of_result));
            TRY(split_and_list(operand, b, cuts.b, of_operand));
            if (!SOFT_CHECK(result.num < num_e_limit && operand.num < num_e_limit)) return MAT_COP_ERR_ARGUMENT;
        }
    }
    return 0;
}

int32_t mat_cop_seg_circle_points(mat__cop_state_t &run, const edge_t &seg, const edge_t &arc,
                                  std::span<const mat__dpoint_t> &points) {
    const mat__dseg_t dseg = {seg.geom.ps, seg.geom.pe};
    const mat__dcircle_t circle = {arc.geom.pc, arc.cons.curve.r};
    mat__ip_t *ip = point_set_of(run);
    TRY(mat_int_dseg2dcircle(dseg, circle, *ip, 0));
    points = {ip->dpt, static_cast<size_t>(ip->num)};
    return 0;
}

int32_t mat_cop_dseg_int(const mat__dseg_t &e1, const mat__dseg_t &e2, mat__ip_t &ip, bool append) {
    if (!append) ip.num = 0;
    ip.tangent = 0;
    cuts_t cuts;
    TRY(mat_cop_int_segs(mat_cop_seg_edge(e1.ps, e1.pe), mat_cop_seg_edge(e2.ps, e2.pe), cuts));
    if (!cuts.is_overlap) cuts.b = {};
    for (const cut_points_t &points : {cuts.a, cuts.b}) {
        for (const mat__dpoint_t &point : points.all())
            TRY(mat_int_add_dpoint(ip, point));
    }
    return 0;
}
