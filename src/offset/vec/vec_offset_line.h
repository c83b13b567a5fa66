// Chains of edge records: the raw offset line, the loops that are cut off it, and the measures of their edges.
#pragma once

#include <span>

#include "kernel/base/box_tree.h"
#include "kernel/base/holders.h"
#include "kernel/base/vec2.h"
#include "kernel/vec/vec.h"

// ---- Edges ----

// Two points closer than this many units are the same joint of a chain; shorter records are not stored.
constexpr int32_t MAT_VEC_JOINT_TOL = 10;

inline mat__dpoint_t chord_of(const mat__cont_rec_t &edge) {
    return between(start_of(edge), end_of(edge));
}

// The point from which the size of an edge is measured to its end: a segment's start, or an arc's centre.
inline const mat__point_t &size_origin(const mat__cont_rec_t &edge) {
    return is_seg(edge) ? edge.e.seg.ps : edge.e.curve.pc;
}

// The larger component of a segment, or of an arc's radius.
inline int64_t size_of_edge(const mat__cont_rec_t &edge) {
    return chebyshev_dist(size_origin(edge), end_of(edge));
}

// A segment's length plus 0.5, or the length along an arc.
inline double mat_vec_edge_length(const mat__cont_rec_t &edge) {
    if (is_seg(edge)) return biased_dist(start_of(edge), end_of(edge));
    const mat__dcurve_t arc = to_dcurve(edge.e.curve);
    return sweep_of(arc) * radius_of(arc);
}

// How far a point is from an edge. An arc counts as if both its ends lay on the circle through its start.
inline double dist_from_arc(const mat__dpoint_t &p, const mat__dcurve_t &arc) {
    const mat__dpoint_t v = p - arc.pc, start = arc.ps - arc.pc, end = arc.pe - arc.pc;
    const double side = arc.flags.cw ? -1 : 1, turn = side * cross(start, end);
    const bool is_behind_start = side * cross(start, v) >= 0, is_before_end = side * cross(v, end) >= 0;
    const bool is_up_to_half_turn = turn > 0 || (turn == 0 && dot(start, end) < 0);
    const bool is_beside = is_up_to_half_turn ? is_behind_start && is_before_end : is_behind_start || is_before_end;
    return is_beside ? std::fabs(length(v) - length(start)) : std::min(point_dist(p, arc.ps), point_dist(p, arc.pe));
}

inline double dist_from(const mat__dpoint_t &p, const mat__cont_rec_t &edge) {
    if (is_arc(edge)) return dist_from_arc(p, to_dcurve(edge.e.curve));
    return dist_from_seg(p, to_dpoint(start_of(edge)), to_dpoint(end_of(edge)));
}

// These move one end of an edge to a point. An arc gets a fitting centre, or becomes a segment when it is too short.
inline int32_t trim_start(mat__cont_rec_t &edge, const mat__point_t &to, int32_t shortest) {
    return mat_vec_trim_edge_impl(edge, to, true, shortest, edge);
}

inline int32_t trim_end(mat__cont_rec_t &edge, const mat__point_t &to, int32_t shortest) {
    return mat_vec_trim_edge_impl(edge, to, false, shortest, edge);
}

// The unit direction of travel at the start or the end of an edge. The result is false for an edge that has none.
bool mat_vec_edge_direction(const mat__cont_rec_t &edge, bool at_start, mat__dpoint_t &direction);

// The exact bounding box of an edge.
int32_t mat_vec_edge_box(const mat__cont_rec_t &edge, mat__limits_t &box);

// ---- Lines ----

// Each record ends where the next one starts. Growing a line throws when there is no memory.
using mat__vec_offset_line_t = mat_vector<mat__cont_rec_t>;
using mat__vec_loops_t = mat_vector<mat__vec_offset_line_t>;

inline mat__limits_t box_of_line(const mat__vec_offset_line_t &line) {
    mat__limits_t box = MAT_NO_LIMITS;
    for (const mat__cont_rec_t &edge : line)
        widen(box, close_box(edge));
    return box;
}

// Appends a record. One smaller than MAT_VEC_JOINT_TOL is not stored: it only moves the end of the line.
int32_t mat_vec_offset_line_append(mat__vec_offset_line_t &line, const mat__cont_rec_t &edge, int32_t shortest);

// A spatial index of boxes that come and go at one end only. Each full group of eight consecutive boxes has a box on
// the next level. That prunes well because the records of a line that follow each other also lie near each other.
class mat_vec_box_stack {
public:
    size_t size() const { return levels[0].size(); }
    void push(mat__limits_t box);
    void truncate(size_t count);

    // Calls visit(index) for the boxes that meet `box`, from the last to the first, until a visit returns false.
    template <class Visit>
    void search_backward(const mat__limits_t &box, Visit &&visit) const {
        for (size_t level = 0; level < LEVELS && !levels[level].empty(); ++level) {
            const size_t count = levels[level].size();
            if (!search(level, count - count % FAN, count, box, visit)) return;
        }
    }

private:
    static constexpr size_t FAN = 8;
    static constexpr size_t LEVELS = 11;  // enough for 2^33 boxes

    template <class Visit>
    bool search(size_t level, size_t first, size_t last, const mat__limits_t &box, Visit &visit) const {
        for (size_t i = last; i-- > first;) {
            if (!boxes_meet(levels[level][i], box)) continue;
            if (!(level == 0 ? visit(i) : search(level - 1, i * FAN, (i + 1) * FAN, box, visit))) return false;
        }
        return true;
    }

    mat_vector<mat__limits_t> levels[LEVELS];
};

// A line with an index of its records. The index catches up with the records when it is searched.
class mat_vec_indexed_line {
public:
    const mat__vec_offset_line_t &records() const { return line; }
    size_t size() const { return line.size(); }
    bool empty() const { return line.empty(); }
    const mat__cont_rec_t &front() const { return line.front(); }
    const mat__cont_rec_t &back() const { return line.back(); }
    const mat__cont_rec_t &operator[](size_t i) const { return line[i]; }

    int32_t append(const mat__cont_rec_t &edge, int32_t shortest);
    void truncate(size_t count);
    void pop_back() { truncate(size() - 1); }
    void replace_front(const mat__cont_rec_t &edge);

    // Visits the indices of the records that may meet a box, in the way of mat_vec_box_stack.
    template <class Visit>
    void search_backward(const mat__limits_t &box, Visit &&visit) {
        while (boxes.size() < line.size())
            boxes.push(close_box(line[boxes.size()]));
        boxes.search_backward(box, visit);
    }

private:
    mat__vec_offset_line_t line;
    mat_vec_box_stack boxes;
};
