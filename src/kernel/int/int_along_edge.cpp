// Where a segment or an arc crosses a contour, in order along it.
//
// Intersecting it with each contour edge is not enough: a vertex belongs to two edges, and may be crossed or only
// touched.
//
//     walk            intersects the contour's edges in turn and classifies each vertex as a crossing or a touch
//     sort_along      orders the crossings from the start on
//     remove_pairs    two crossings in one place are a touch
//     keep_changes    where rounding may have decided, drops the points that have the same side before and after
//     where_it_starts derives from the first crossing on which side the start lies
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include "kernel/base/box_tree.h"
#include "kernel/base/holders.h"
#include "kernel/base/memory.h"
#include "kernel/base/shapes.h"
#include "kernel/base/vec2.h"
#include "kernel/query/query_inside.h"
#include "mat/cont.h"
#include "mat/dist.h"
#include "mat/query.h"

// clang-format off
#define IS_EDGE_PTR(e) IS_PTR(e)&&IS_EDGE(e)
// clang-format on

// ---- Two edges ----

static int32_t edge2edge(const mat__cont_rec_t *edge1, const mat__cont_rec_t *edge2, mat__ip_t *ip, int32_t append,
                         bool keep_tangent, bool rounded) {
    CHECK(IS_EDGE_PTR(edge1));
    CHECK(IS_EDGE_PTR(edge2));
    CHECK(IS_READY_SET(ip));

    const bool straight1 = is_seg(*edge1), straight2 = is_seg(*edge2);
    if (straight1 && straight2) return mat__int_seg2seg(&edge1->e.seg, &edge2->e.seg, ip, append);

    const int32_t before = append ? ip->num : 0;
    if (straight1 || straight2) {
        const mat__seg_t *seg = straight1 ? &edge1->e.seg : &edge2->e.seg;
        const mat__curve_t *curve = straight1 ? &edge2->e.curve : &edge1->e.curve;
        TRY((rounded ? mat_int_seg2curve_round : mat__int_seg2curve)(seg, curve, ip, append));
    } else {
        TRY((rounded ? mat_int_curve2curve_round : mat__int_curve2curve)(&edge1->e.curve, &edge2->e.curve, ip, append));
    }
    if (!keep_tangent && ip->tangent && ip->num > before) --ip->num;
    return 0;
}

int32_t mat__int_edge2edge(const mat__cont_rec_t *edge1, const mat__cont_rec_t *edge2, mat__ip_t *ip, int32_t append,
                           uint8_t keep_tangent) {
    return edge2edge(edge1, edge2, ip, append, keep_tangent, false);
}

int32_t mat_int_edge2edge_round(const mat__cont_rec_t *edge1, const mat__cont_rec_t *edge2, mat__ip_t *ip,
                                int32_t append, uint8_t keep_tangent) {
    return edge2edge(edge1, edge2, ip, append, keep_tangent, true);
}

// ---- Classifying a vertex ----

namespace {

constexpr double SAME_POINT = 4.0;  // units; closer points count as one

bool coincide(const mat__point_t &a, const mat__point_t &b) {
    return within(a, b, 4);
}

double cross(const mat__seg_t &a, const mat__seg_t &b) {
    return ::cross(between(a.ps, a.pe), between(b.ps, b.pe));
}

// The tangent at a point, `len` long, counter-clockwise.
int32_t tangent_seg(const mat__curve_t &arc, const mat__point_t &pt, int32_t len, mat__seg_t *seg_p) {
    CHECK(len > 1);

    const auto [rx, ry] = between(arc.pc, pt);
    const double l = std::sqrt(rx * rx + ry * ry) + 0.5;
    const double r = biased_dist(arc.pc, arc.pe);
    const mat__point_t q = round_point({arc.pc.x + rx * r / l, arc.pc.y + ry * r / l});
    const int64_t tx = trunc_i32(ry * len / (2 * l)), ty = trunc_i32(-rx * len / (2 * l));
    *seg_p = {moved_point(q, tx, ty), {sat_i32(q.x - tx), sat_i32(q.y - ty)}};
    return 0;
}

mat__shape_t shape_of(const mat__cont_rec_t &edge) {
    mat__shape_t shape = {};
    mat__cont_edge2shape(&edge, &shape, nullptr);
    return shape;
}

// Whether a segment meets one of two edges. One that runs almost along an edge does.
int32_t meets_one_of(const mat__cont_rec_t &edge1, const mat__cont_rec_t &edge2, const mat__seg_t &s, bool *meets) {
    CHECK_AS(is_edge_rec(edge1), "((edge1)->flags.type)==3 ||((edge1)->flags.type)==4");
    CHECK_AS(is_edge_rec(edge2), "((edge2)->flags.type)==3 ||((edge2)->flags.type)==4");
    const double len = biased_dist(s.ps, s.pe);
    CHECK(len > 4);

    *meets = true;
    for (const mat__cont_rec_t *edge : {&edge1, &edge2}) {
        if (is_seg(*edge) && std::fabs(cross(edge->e.seg, s)) / len <= SAME_POINT) return 0;
    }
    const mat__shape_t shape = shape_of(s);
    for (const mat__cont_rec_t *edge : {&edge1, &edge2}) {
        const mat__shape_t other = shape_of(*edge);
        mat__dist_t mat_dist = {};
        TRY(mat__dist(&shape, &other, &mat_dist, DIST_MODE_INT_ONLY));
        if (mat_dist.intersect) return 0;
    }
    *meets = false;
    return 0;
}

// How a contour edge runs up or down at its end q, or the next one at its start.
double rise_at_end(const mat__cont_rec_t &edge, const mat__point_t &q) {
    if (is_seg(edge)) return static_cast<double>(edge.e.seg.pe.y) - edge.e.seg.ps.y;
    const auto [ps, pe, pc, flags] = edge.e.curve;
    const double rise = flags.cw ? static_cast<double>(pc.x) - q.x : static_cast<double>(q.x) - pc.x;
    return std::fabs(rise) < SAME_POINT ? static_cast<double>(q.y) - pc.y : rise;
}

double rise_at_start(const mat__cont_rec_t &edge, const mat__point_t &q) {
    if (is_seg(edge)) return static_cast<double>(edge.e.seg.pe.y) - edge.e.seg.ps.y;
    const auto [ps, pe, pc, flags] = edge.e.curve;
    const double rise = flags.cw ? static_cast<double>(pc.x) - q.x : static_cast<double>(q.x) - pc.x;
    return std::fabs(rise) < SAME_POINT ? static_cast<double>(pc.y) - q.y : rise;
}

// A point at a contour edge's end counts with the next edge, unless the contour turns back there: then it is a touch,
// which is reported for both edges and recognised later as a pair of equal points.
struct vertex_t {
    bool crosses = true;
    bool touches = false;
    bool at_end = false;  // near the end of the edge at all
};

int32_t class_of(const mat__seg_t &s, const mat__cont_rec_t &cur, const mat__cont_rec_t &next, const mat__point_t &q,
                 vertex_t *vertex) {
    *vertex = {};
    const mat__point_t ps = cur.e.seg.ps, pe = cur.e.seg.pe;
    const int64_t dx = int64_t{s.pe.x} - s.ps.x, dy = int64_t{s.pe.y} - s.ps.y;
    if (std::abs(dy) > 2) {
        if (biased_dist(pe, q) >= SAME_POINT) return 0;
        vertex->at_end = true;
        vertex->crosses = same_point(ps, pe);
        const double len = biased_dist(s.ps, s.pe);
        CHECK(len >= 1 && len < 0x7fffffff);

        //      \ /      Moved a little to the left or right, the segment misses an edge pair that turns back.
        //    ---V---
        const int64_t ox = trunc_i32(-10 * static_cast<double>(dy) / len);
        const int64_t oy = trunc_i32(10 * static_cast<double>(dx) / len);
        for (const int32_t side : {1, -1}) {
            auto moved = [&](const mat__point_t &p) { return moved_point(p, side * ox, side * oy); };
            bool meets;
            TRY(meets_one_of(cur, next, {moved(s.ps), moved(s.pe)}, &meets));
            if (meets) continue;
            vertex->touches = true;
            return 0;
        }
        return 0;
    }

    // A level segment: at the vertex the contour goes on up or down, or turns back.
    if (std::abs(int64_t{q.y} - pe.y) > 2) return 0;
    vertex->at_end = true;
    if (std::abs(int64_t{q.x} - pe.x) <= 2) vertex->crosses = pe.x == ps.x;
    const double rise1 = rise_at_end(cur, q), rise2 = rise_at_start(next, q);
    const bool level1 = std::fabs(rise1) < SAME_POINT, level2 = std::fabs(rise2) < SAME_POINT;
    vertex->touches = level1 == level2 && (level1 || (rise1 > 0) != (rise2 > 0));
    return 0;
}

// ---- The walk ----

// The direction of an edge at one of its points, and how much it turns there, in radians a unit.
mat__dpoint_t direction_at(const mat__cont_rec_t &edge, const mat__point_t &p) {
    return is_seg(edge) ? between(edge.e.seg.ps, edge.e.seg.pe) : left_normal(between(edge.e.curve.pc, p));
}

double curvature_of(const mat__cont_rec_t &edge) {
    return is_seg(edge) ? 0 : 1 / point_dist(edge.e.curve.ps, edge.e.curve.pc);
}

class walk_t {
public:
    walk_t(const mat__cont_rec_t &of, bool keep, mat__ip_t *points) : edge(of), keep_touches(keep), ip(points) {}

    const mat__cont_rec_t *first_crossed = nullptr;  // the contour edge that is crossed closest to the start
    bool hit_vertex = false;
    bool hit_start = false;             // the edge's own
    mat_vector<mat__point_t> doubtful;  // points at which rounding may decide whether the contour is crossed

    int32_t visit(const mat__cont_rec_t *of_poly, int32_t edge_id) {
        const mat__cont_rec_t &other = of_poly[2 + edge_id];
        if (of_poly != poly) {
            TRY(end_poly());
            poly = of_poly;
            first_edge = &other;
            start_count = ip->num;
        }
        if (!at_end && !boxes_meet(box, rough_box(other))) return pass_over();
        const int32_t n_pt_prev = ip->num;
        TRY(edge2edge(&edge, &other, ip, 1, true, false));
        int32_t meets_start = at_end;
        if (!keep_touches) {
            if (is_doubtful(other, n_pt_prev)) doubtful.insert(doubtful.end(), ip->pt + n_pt_prev, ip->pt + ip->num);
            // An arc can pass between two edges whose ends were rounded off their circles, and meet neither.
            if (!at_end && is_arc(edge) && passes(start_of(other)))
                TRY(mat_query_on_curve(&start_of(other), &edge.e.curve, &meets_start));
        }
        if (meets_start) TRY(add_vertex(other, n_pt_prev));
        return keep_own_points(edge_id, n_pt_prev);
    }

    // Skips an edge that is too far away. It still clears the tangent flag, which describes the last edge tested.
    int32_t pass_over() {
        ip->tangent = 0;
        return 0;
    }

    // The last edge of a polygon ends where its first one starts.
    int32_t end_poly() {
        if (at_end && first_edge) TRY(add_vertex(*first_edge, start_count));
        at_end = false;
        return 0;
    }

private:
    const mat__cont_rec_t &edge;
    const bool keep_touches;
    mat__ip_t *const ip;
    const mat__limits_t box = rough_box(edge);
    const mat__cont_rec_t *poly = nullptr, *first_edge = nullptr;
    int32_t start_count = 0;
    bool at_end = false;  // the edge before ended on the segment or arc
    double min_key = MAT_FAR;

    // Whether the edge, prolonged, passes a vertex so closely that rounding decides on which side.
    bool passes(const mat__point_t &vertex) const {
        if (is_arc(edge)) {
            const mat__curve_t &arc = edge.e.curve;
            return std::fabs(point_dist(vertex, arc.pc) - point_dist(arc.ps, arc.pc)) <= SAME_POINT;
        }
        const mat__seg_t &seg = edge.e.seg;
        return std::fabs(cross(seg, {seg.ps, vertex})) <= SAME_POINT * point_dist(seg.ps, seg.pe);
    }

    // Whether rounding may decide if, or how often, a contour edge is crossed: it is only touched, or met at one of its
    // ends, or crossed at a flat angle. Two arcs that cross at a small angle a meet again after they were a²/2k apart, or
    // more, where k is the sum of their curvatures.
    bool is_doubtful(const mat__cont_rec_t &other, int32_t from) const {
        if (ip->num == from) return false;
        if (ip->tangent || passes(start_of(other)) || passes(end_of(other))) return true;
        return std::any_of(ip->pt + from, ip->pt + ip->num, [&](const mat__point_t &q) {
            const mat__dpoint_t along = direction_at(edge, q), along_other = direction_at(other, q);
            const double sine = ::cross(along, along_other) / (length(along) * length(along_other));
            return sine * sine < 2 * (curvature_of(edge) + curvature_of(other)) * SAME_POINT;
        });
    }

    // The start of a contour edge counts as a crossing even when the intersection with that edge missed it.
    int32_t add_vertex(const mat__cont_rec_t &other, int32_t n_pt_prev) {
        const mat__point_t vertex = other.e.seg.ps;
        double d = MAT_FAR;
        for (int32_t i = n_pt_prev; i < ip->num; ++i) {
            d = biased_dist(vertex, ip->pt[i]);
            if (d <= SAME_POINT) return 0;
        }
        if (d <= 5.0) return 0;
        doubtful.push_back(vertex);
        return mat_int_add_point(ip, vertex);
    }

    double key_of(const mat__point_t &p) const {
        const mat__seg_t &seg = edge.e.seg;
        const bool level = std::abs(int64_t{seg.pe.y} - seg.ps.y) < 4;
        return level ? std::fabs(static_cast<double>(p.x) - seg.ps.x) : biased_dist(p, seg.ps);
    }

    // Keeps those intersection points of a contour edge that are attributed to it and not to the next edge.
    int32_t keep_own_points(int32_t edge_id, int32_t n_pt_prev) {
        const bool straight = is_seg(edge);
        const mat__cont_rec_t &cur = poly[2 + edge_id];
        const mat__cont_rec_t &next = poly[2 + (edge_id + 1) % poly->e.poly.nedge];
        at_end = false;
        int32_t kept = n_pt_prev;
        for (int32_t i = n_pt_prev; i < ip->num; ++i) {
            const mat__point_t q = ip->pt[i];
            mat__seg_t local = edge.e.seg;
            if (!straight) {
                const double rad = point_dist(edge.e.curve.ps, edge.e.curve.pc);
                CHECK(rad > 1);
                TRY(tangent_seg(edge.e.curve, q, sat_i32(2 * int64_t{int_len(rad)}), &local));
            }
            vertex_t vertex;
            TRY(class_of(local, cur, next, q, &vertex));
            hit_vertex |= vertex.at_end;
            hit_start |= coincide(q, edge.e.seg.ps);
            if (!vertex.crosses) at_end = true;
            if (!vertex.crosses && !vertex.touches) continue;
            ip->pt[kept] = q;
            ip->dpt[kept] = ip->dpt[i];
            ++kept;
            if (straight && vertex.crosses && key_of(q) < min_key) {
                min_key = key_of(q);
                first_crossed = &cur;
            }
        }
        ip->num = kept;
        return 0;
    }
};

int32_t walk_all(walk_t &walk, const mat__cont_rec_t *cont, const mat__cont_rec_t &edge) {
    const mat__limits_t box = rough_box(edge);
    return mat_polys_t{cont}.each([&](const mat__cont_rec_t *poly) {
        if (!boxes_meet(rough_box_of_poly(poly), box)) return walk.pass_over();
        for (int32_t i = 0; i < poly->e.poly.nedge; ++i)
            TRY(walk.visit(poly, i));
        return 0;
    });
}

// ---- A caller's index of the contour's edges ----

// Its keys are the polygon's number times the contour's record count, plus the edge's number. When they exceed 32 bits,
// the index cannot be used.
bool keys_fit(const mat__cont_rec_t *cont) {
    const int64_t nrec = cont->e.hdr.nrec;
    if (nrec < 1) return false;
    if (nrec * (nrec / 3) <= INT32_MAX) return true;
    int64_t polys = 0;
    each_poly(cont, [&](const mat__cont_rec_t *, int32_t) { ++polys; });
    return polys * nrec <= INT32_MAX;
}

// The record index of the next polygon, from a record on.
int32_t poly_from(const mat__cont_rec_t *cont, int32_t from) {
    int32_t found = -1;
    each_poly_between(cont, from, rec_count(cont), [&](const mat__cont_rec_t *, int32_t at) {
        found = at;
        return false;
    });
    return found;
}

int32_t walk_indexed(walk_t &walk, const mat__cont_rec_t *cont, const mat__cont_rec_t &edge, int32_t ind) {
    mat__limits_t box;
    TRY(mat__trans_edge_limits(&edge, &box));
    static mat_ind_list list;
    TRY(list.empty(1000, 1000));
    TRY(vez__2d_find(ind, cell_of(box.x_min), cell_of(box.y_min), cell_of(box.x_max), cell_of(box.y_max), 1, &list));

    const int32_t first = cont->flags.type == MAT_CONT_TYPE_HDR ? 2 : 0;
    int32_t at = poly_from(cont, first), number = 0;  // the polygon that was reached
    for (int32_t i = 0; i < list.num; ++i) {
        const int32_t id = list.ind[i];
        const int32_t poly_id = id / cont->e.hdr.nrec, edge_id = id % cont->e.hdr.nrec;
        if (id >= 0 && poly_id < number) {
            at = poly_from(cont, first);
            number = 0;
        }
        for (; at != -1 && number < poly_id; ++number)
            at = poly_from(cont, at + 2 + cont[at].e.poly.nedge);
        CHECK_AS(id >= 0 && at != -1, "id>= 0 && poly_id<poly_num");
        const int32_t nedges = cont[at].e.poly.nedge;
        CHECK(edge_id < nedges);
        TRY(walk.visit(cont + at, edge_id));
    }
    return 0;
}

// ---- Order and pairs ----

// How far along the edge a point lies, as a number that grows.
double along(const mat__cont_rec_t &edge, const mat__ip_t *ip, int32_t i) {
    if (is_seg(edge)) {
        const auto [ps, pe] = edge.e.seg;
        const int64_t dx = int64_t{pe.x} - ps.x, dy = int64_t{pe.y} - ps.y;
        if (std::abs(dx) >= std::abs(dy)) return dx > 0 ? ip->pt[i].x : -static_cast<double>(ip->pt[i].x);
        return dy > 0 ? ip->pt[i].y : -static_cast<double>(ip->pt[i].y);
    }
    const auto [ps, pe, pc, flags] = edge.e.curve;
    auto angle_from_start = [&, pc = pc, ps = ps, cw = flags.cw](double x, double y) {
        const double angle = std::atan2(y - pc.y, x - pc.x) - std::atan2(double(ps.y) - pc.y, double(ps.x) - pc.x);
        const double turned = std::fmod(cw ? -angle : angle, MAT_FULL_TURN);
        return turned < 0 ? turned + MAT_FULL_TURN : turned;
    };
    const double angle = angle_from_start(ip->dpt[i].x, ip->dpt[i].y);
    if (same_point(ps, pe)) return angle == 0 && !flags.cw ? MAT_FULL_TURN : angle;  // a circle's start is its end too
    const double sweep = angle_from_start(pe.x, pe.y);
    const bool before_start = angle > sweep + (MAT_FULL_TURN - sweep) / 2;  // by its rounding
    return before_start ? angle - MAT_FULL_TURN : angle;
}

int32_t sort_along(const mat__cont_rec_t &edge, mat__ip_t *ip, int32_t from) {
    const int32_t n = ip->num - from;
    if (n <= 1) return 0;
    if (is_seg(edge)) {
        const auto [dx, dy] = between(edge.e.seg.ps, edge.e.seg.pe);
        CHECK(SIZE_OF(dx) > 0 || SIZE_OF(dy) > 0);
    }

    struct entry_t {
        double key;
        mat__point_t pt;
        mat__dpoint_t dpt;
        int32_t found;
    };
    mat_vector<entry_t> entries;
    for (int32_t i = from; i < ip->num; ++i)
        entries.push_back({along(edge, ip, i), ip->pt[i], ip->dpt[i], i});
    auto exchange = [&](size_t a, size_t b) {
        if (entries[b].key < entries[a].key) std::swap(entries[a], entries[b]);
    };
    if (n == 2) {
        exchange(0, 1);
    } else if (n == 3) {
        exchange(0, 2);
        exchange(1, 2);
        exchange(0, 1);
    } else {
        std::stable_sort(entries.begin(), entries.end(), [](auto &a, auto &b) { return a.key < b.key; });
    }
    if (is_arc(edge)) {  // Coincident points keep the order in which they were found.
        auto is_turned = [](const entry_t &a, const entry_t &b) { return a.found > b.found && coincide(a.pt, b.pt); };
        for (size_t i = 1; i < entries.size(); ++i) {
            for (size_t k = i; k > 0 && is_turned(entries[k - 1], entries[k]); --k)
                std::swap(entries[k - 1], entries[k]);
        }
    }
    for (size_t i = 0; i < entries.size(); ++i) {
        ip->pt[static_cast<size_t>(from) + i] = entries[i].pt;
        ip->dpt[static_cast<size_t>(from) + i] = entries[i].dpt;
    }
    return 0;
}

// Removes pairs of coincident points, which are touches. With `in_pair`, the first point of a pair stays and is marked
// there.
int32_t remove_pairs(mat__ip_t *ip, int32_t from, bool keep_one, mat_vector<uint8_t> *in_pair) {
    TRY(mat_int_add_point(ip, {MAT_FAR, MAT_FAR}));  // a sentinel that is near no point
    const int32_t n = ip->num - 1;
    int32_t out = from;
    for (int32_t k = from; k < n; ++k) {
        ip->pt[out] = ip->pt[k];
        ip->dpt[out] = ip->dpt[k];
        const bool pair = coincide(ip->pt[k], ip->pt[k + 1]);
        if (in_pair) in_pair->push_back(pair);
        if (!pair || keep_one || in_pair) ++out;
        if (pair) ++k;
    }
    ip->num = out;
    return 0;
}

// ---- Inside and outside ----

// The side on which a piece of the edge lies, determined at its midpoint.
struct piece_side_t {
    mat__point_t middle;
    int32_t inside;  // -1 when undecided
};

int32_t side_of_piece(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, const mat__point_t &a,
                      const mat__point_t &b, piece_side_t *side) {
    constexpr double SHORT = 10;
    *side = {int_midpoint(a, b), -1};
    if (point_dist(a, b) < SHORT) return 0;
    if (is_arc(edge)) {
        const mat__curve_t piece = {a, b, edge.e.curve.pc, edge.e.curve.flags};
        TRY(mat__query_curve_mid_pt(&piece, &side->middle));
    }
    return mat__query_point_in_cont(cont, &side->middle, &side->inside);
}

// What lies on the boundary lies on neither side.
int32_t forget_if_on_boundary(const mat__cont_rec_t *cont, piece_side_t *side) {
    const auto [x, y] = side->middle;
    constexpr int32_t NEAR = 2;
    for (const mat__point_t &p : {mat__point_t{sat_i32(int64_t{x} - NEAR), y},
                                  {sat_i32(int64_t{x} + NEAR), y},
                                  {x, sat_i32(int64_t{y} - NEAR)},
                                  {x, sat_i32(int64_t{y} + NEAR)}}) {
        if (side->inside == -1) return 0;
        int32_t inside;
        TRY(mat__query_point_in_cont(cont, &p, &inside));
        if (inside != side->inside) side->inside = -1;
    }
    return 0;
}

// Calls visit(first, end) for each group of points whose number of crossings contradicts the sides before and behind it.
// sides[i] lies before point i.
//
//     out  p0  in  p1  ?  p2  out      p1 and p2 have an undecided piece between them: they count together
template <class Visit>
void each_misfit(const mat_vector<piece_side_t> &sides, const mat_vector<uint8_t> &crosses, Visit &&visit) {
    const size_t n = crosses.size();
    for (size_t i = 0, next; i < n; i = next) {
        int32_t changes = crosses[i];
        for (next = i + 1; next < n && sides[next].inside == -1; ++next)
            changes += crosses[next];
        const int32_t before = sides[i].inside, after = sides[next].inside;
        if (before != -1 && after != -1 && (before != after) != (changes % 2 == 1)) visit(i, next);
    }
}

// Corrects which points are crossings where the sides of the pieces between them surely say otherwise. At first only the
// pieces beside doubtful points are asked for their side, since each question costs as much as the walk.
int32_t correct_crossings(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, const mat__point_t *pt,
                          const mat_vector<uint8_t> &in_doubt, mat_vector<uint8_t> &crosses) {
    const size_t n = crosses.size();
    mat_vector<piece_side_t> sides(n + 1, {{}, -1});
    auto find_sides = [&](bool beside_doubt) {
        for (size_t i = 0; i <= n; ++i) {
            const bool is_beside = (i > 0 && in_doubt[i - 1]) || (i < n && in_doubt[i]);
            if (is_beside != beside_doubt) continue;
            TRY(side_of_piece(edge, cont, i ? pt[i - 1] : edge.e.seg.ps, i < n ? pt[i] : edge.e.seg.pe, &sides[i]));
        }
        return 0;
    };
    TRY(find_sides(true));
    bool fits = true;
    each_misfit(sides, crosses, [&](size_t, size_t) { fits = false; });
    if (fits) return 0;

    TRY(find_sides(false));
    const mat_vector<piece_side_t> seen = sides;
    for (piece_side_t &side : sides)
        TRY(forget_if_on_boundary(cont, &side));
    each_misfit(sides, crosses, [&](size_t first, size_t end) {
        int32_t before = sides[first].inside;
        for (size_t k = first; k < end; ++k) {
            const int32_t after = k + 1 < end ? seen[k + 1].inside : sides[end].inside;
            crosses[k] = after != -1 && after != before;
            if (after != -1) before = after;
        }
    });
    return 0;
}

// Keeps the crossings. Single points are crossings and pairs are touches, as long as nothing speaks against it.
int32_t keep_changes(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, mat__ip_t *ip, int32_t from,
                     mat_vector<mat__point_t> &doubtful, const mat_vector<uint8_t> &in_pair) {
    const size_t n = in_pair.size();
    const mat__point_t *const pt = ip->pt + from;
    auto key = [](const mat__point_t &p) { return std::pair(p.x, p.y); };
    std::ranges::sort(doubtful, {}, key);
    mat_vector<uint8_t> crosses(n), in_doubt(n);
    for (size_t i = 0; i < n; ++i) {
        crosses[i] = !in_pair[i];
        in_doubt[i] = in_pair[i] || std::ranges::binary_search(doubtful, key(pt[i]), {}, key);
    }
    TRY(correct_crossings(edge, cont, pt, in_doubt, crosses));

    int32_t out = from;
    for (size_t i = 0; i < n; ++i) {
        if (!crosses[i]) continue;
        ip->pt[out] = pt[i];
        ip->dpt[out] = ip->dpt[static_cast<size_t>(from) + i];
        ++out;
    }
    ip->num = out;
    return 0;
}

enum {
    INSIDE = 1,
    OUTSIDE = 2,
    UNDECIDED = 4
};
enum {
    KEEP_TOUCHES = 1,
    FIND_START_SIDE = 4
};  // the flags

int32_t where_it_starts(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, const walk_t &walk,
                        const mat__ip_t *ip, int32_t from, int32_t *inout) {
    const mat__cont_rec_t *first = walk.first_crossed;
    if (!first || !is_seg(edge) || ip->num <= from) return 0;
    const mat__seg_t &seg = edge.e.seg;
    if (is_seg(*first) && std::fabs(cross(first->e.seg, seg)) < 4.0) return 0;

    // Where nothing else decides, a start on the boundary counts as inside.
    bool inside = is_arc(*first) || cross(first->e.seg, {first->e.seg.ps, seg.ps}) <= 0;
    if (walk.hit_vertex || walk.hit_start || is_arc(*first)) {  // the first crossing may have been a touch
        piece_side_t start = {seg.ps, 0};
        TRY(mat__query_point_in_cont(cont, &seg.ps, &start.inside));
        if (walk.hit_start) TRY(forget_if_on_boundary(cont, &start));
        if (start.inside == -1) {  // The first piece decides then. It lies behind a crossing in the start itself.
            const int32_t behind = coincide(seg.ps, ip->pt[from]);
            const mat__point_t end = from + behind < ip->num ? ip->pt[from + behind] : seg.pe;
            TRY(side_of_piece(edge, cont, seg.ps, end, &start));
            TRY(forget_if_on_boundary(cont, &start));
            if (start.inside != -1) start.inside ^= behind;
        }
        if (start.inside != -1) inside = start.inside;
    }
    *inout = inside ? INSIDE : OUTSIDE;
    return 0;
}

int32_t edge2cont(const mat__cont_rec_t &edge, const mat__cont_rec_t *cont, int32_t append, uint32_t flags, int32_t ind,
                  mat__ip_t *ip, int32_t *inout_p) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    CHECK(IS_PTR(ip));
    CHECK(IS_PTR(inout_p));
    CHECK(ip->magic == MAT_INT_MAGIC);
    TRY(mat_int_reset(ip, append));

    *inout_p = UNDECIDED;
    const int32_t from = append == 1 ? ip->num : 0;
    const bool keep_touches = flags & KEEP_TOUCHES;
    walk_t walk(edge, keep_touches, ip);
    if (ind >= 0 && keys_fit(cont)) {
        TRY(walk_indexed(walk, cont, edge, ind));
    } else {
        TRY(walk_all(walk, cont, edge));
    }
    TRY(walk.end_poly());
    TRY(sort_along(edge, ip, from));
    mat_vector<uint8_t> in_pair;
    const bool ask = !walk.doubtful.empty() && !keep_touches;
    TRY(remove_pairs(ip, from, keep_touches, ask ? &in_pair : nullptr));
    if (ask) TRY(keep_changes(edge, cont, ip, from, walk.doubtful, in_pair));
    if (flags & FIND_START_SIDE) TRY(where_it_starts(edge, cont, walk, ip, from, inout_p));
    return 0;
}

}  // namespace

int32_t mat_int_edge2near_edges(const mat__cont_rec_t &edge, std::span<const mat_poly_edge_t> near_edges,
                                mat__ip_t *ip) {
    TRY(mat_int_reset(ip, 0));
    walk_t walk(edge, true, ip);
    for (const mat_poly_edge_t &other : near_edges)
        TRY(walk.visit(other.poly, other.number));
    TRY(walk.end_poly());
    TRY(sort_along(edge, ip, 0));
    return remove_pairs(ip, 0, true, nullptr);
}

int32_t mat__int_seg2cont(const mat__seg_t *seg, const mat__cont_rec_t *cont, int32_t append, uint32_t flags,
                          int32_t ind, mat__ip_t *ip, int32_t *inout_p) {
    CHECK(IS_PTR(seg));

    const mat__cont_rec_t edge = seg_rec(seg->ps, seg->pe);
    TRY(mat_no_throw(MAT_INT_ERR_MEMORY, [&] { return edge2cont(edge, cont, append, flags, ind, ip, inout_p); }));
    return 0;
}

int32_t mat__int_cont2curve(const mat__cont_rec_t *cont, const mat__curve_t *curve, int32_t append, uint32_t flags,
                            int32_t ind, mat__ip_t *ip, int32_t *inout_p) {
    CHECK(IS_PTR(curve));

    mat__cont_rec_t edge = curve_rec(curve->ps, curve->pe, curve->pc, false);
    edge.e.curve.flags = curve->flags;
    TRY(mat_no_throw(MAT_INT_ERR_MEMORY, [&] { return edge2cont(edge, cont, append, flags, ind, ip, inout_p); }));
    return 0;
}
