// Whether a segment crosses a contour at a vertex, or only touches it there.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int_along_edge.h"

#include "kernel/base/shapes.h"
#include "mat/dist.h"

namespace {

// Units by which two rounded coordinates may differ that count as equal: each can be off by one.
constexpr int32_t ROUNDING = 2;

// Units by which a segment is moved aside to pass a vertex: well beyond MAT_INT_SAME_POINT.
constexpr double SIDESTEP = 10;

// Whether a segment meets one of two edges. One that runs almost along an edge does.
int32_t mat_int_seg_meets_edge_pair(const mat__cont_rec_t &edge1, const mat__cont_rec_t &edge2, const mat__seg_t &s,
                                    bool &meets) {
    CHECK_AS(is_edge_rec(edge1), "((edge1)->flags.type)==3 ||((edge1)->flags.type)==4");
    CHECK_AS(is_edge_rec(edge2), "((edge2)->flags.type)==3 ||((edge2)->flags.type)==4");
    const double len = biased_dist(s.ps, s.pe);
    CHECK(len > 4);

    meets = true;
    for (const mat__cont_rec_t *edge : {&edge1, &edge2}) {
        if (is_seg(*edge) && std::fabs(mat_int_seg_cross(edge->e.seg, s)) / len <= MAT_INT_SAME_POINT) return 0;
    }
    const mat__shape_t shape = shape_of(s);
    for (const mat__cont_rec_t *edge : {&edge1, &edge2}) {
        const mat__shape_t other = shape_of_edge(*edge);
        mat__dist_t mat_dist = {};
        TRY(mat__dist(&shape, &other, &mat_dist, DIST_MODE_INT_ONLY));
        if (mat_dist.intersect) return 0;
    }
    meets = false;
    return 0;
}

// How an edge runs up or down where it ends or starts, at q.
double rise_at(const mat__cont_rec_t &edge, const mat__point_t &q, bool ends_there) {
    if (is_seg(edge)) return static_cast<double>(edge.e.seg.pe.y) - edge.e.seg.ps.y;
    const mat__dpoint_t radius = between(edge.e.curve.pc, q);
    if (std::fabs(radius.x) >= MAT_INT_SAME_POINT) return edge.e.curve.flags.cw ? -radius.x : radius.x;
    return ends_there ? radius.y : -radius.y;
}

}  // namespace

int32_t mat_int_vertex_class(const mat__seg_t &s, const mat__cont_rec_t &cur, const mat__cont_rec_t &next,
                             const mat__point_t &q, mat_int_vertex_t &vertex) {
    vertex = {};
    const mat__point_t ps = cur.e.seg.ps, pe = cur.e.seg.pe;
    const int64_t dx = int64_t{s.pe.x} - s.ps.x, dy = int64_t{s.pe.y} - s.ps.y;
    if (std::abs(dy) > ROUNDING) {
        if (biased_dist(pe, q) >= MAT_INT_SAME_POINT) return 0;
        vertex.at_end = true;
        vertex.crosses = same_point(ps, pe);
        const double len = biased_dist(s.ps, s.pe);
        CHECK(len >= 1 && len < 0x7fffffff);

        //      \ /      Moved a little to the left or right, the segment misses an edge pair that turns back.
        //    ---V---
        const int64_t ox = trunc_i32(-SIDESTEP * static_cast<double>(dy) / len);
        const int64_t oy = trunc_i32(SIDESTEP * static_cast<double>(dx) / len);
        for (const int32_t side : {1, -1}) {
            auto moved = [&](const mat__point_t &p) { return moved_point(p, side * ox, side * oy); };
            bool meets;
            TRY(mat_int_seg_meets_edge_pair(cur, next, {moved(s.ps), moved(s.pe)}, meets));
            vertex.touches = !meets;
            if (vertex.touches) break;
        }
        return 0;
    }

    // A level segment: at the vertex the contour goes on up or down, or turns back.
    if (std::abs(int64_t{q.y} - pe.y) > ROUNDING) return 0;
    vertex.at_end = true;
    if (std::abs(int64_t{q.x} - pe.x) <= ROUNDING) vertex.crosses = pe.x == ps.x;
    const double rise1 = rise_at(cur, q, true), rise2 = rise_at(next, q, false);
    const bool level1 = std::fabs(rise1) < MAT_INT_SAME_POINT, level2 = std::fabs(rise2) < MAT_INT_SAME_POINT;
    vertex.touches = level1 == level2 && (level1 || (rise1 > 0) != (rise2 > 0));
    return 0;
}
