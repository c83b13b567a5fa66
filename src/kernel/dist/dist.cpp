// How far apart any two shapes are: the pair of their types picks the routine that measures.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/dist/dist.h"

#include <bit>
#include <utility>

#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/num.h"
#include "kernel/base/uneven_arc.h"
#include "mat/cont.h"
#include "mat/int.h"

namespace {

constexpr uint32_t POINT = MAT_SHAPE_POINT, SEG = MAT_SHAPE_SEG, CURVE = MAT_SHAPE_CURVE, LINE = MAT_SHAPE_LINE,
                   CIRCLE = MAT_SHAPE_CIRCLE, SQUARE = MAT_SHAPE_SQUARE, RECT = MAT_SHAPE_RECT, ARC = MAT_SHAPE_ARC,
                   CONT = MAT_SHAPE_CONT;

// Where a type stands in a pair: every routine takes the shape with the lower place first.
int32_t place_of(uint32_t type) {
    switch (type) {
    case POINT:
        return 0;
    case SEG:
        return 1;
    case LINE:
        return 2;
    case SQUARE:
        return 3;
    case RECT:
        return 4;
    case ARC:
        return 5;
    case CURVE:
        return 6;
    case CIRCLE:
        return 7;
    }
    return 8;
}

// These pairs write to the caller's slots: nothing is left to exchange.
bool is_direct(uint32_t pair) {
    return pair == (POINT | SEG) || pair == (POINT | CURVE) || pair == (SEG | CURVE);
}

// Whether a shape can hold another one.
bool has_area(const mat__shape_t &shape) {
    if (shape.type == LINE) return shape.s.line.w.r > 0;
    if (shape.type == ARC) return shape.s.arc.w.r > 0;
    return shape.type & (CIRCLE | SQUARE | RECT);
}

int32_t measure_cont(const mat__shape_t &a, const mat__cont_rec_t *cont, int32_t mode, int32_t bound, mat__dist_t *d) {
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    TRY(mat_dist_shape_outline(&a, &scratch.outline1));
    if (a.type == ARC) {
        int32_t is_cont = 0;
        TRY(mat_dist_arc_ring_cont(&scratch.outline1, &a.s.arc, scratch.ring, &is_cont));
        if (is_cont) return mat_dist_cont2cont_euclid(scratch.ring, cont, d, mode, bound);
    }
    return mat_dist_outline2cont_noedge(&scratch.outline1, has_area(a), cont, mode, bound, d);
}

// `a` goes first to the routine. The point on it is written to on_a, the one on `b` to on_b.
int32_t measure_pair(const mat__shape_t &a, const mat__shape_t &b, int32_t mode, int32_t bound, mat__point_t *on_a,
                     mat__point_t *on_b, mat__dist_t *d) {
    const bool touch = mode == DIST_MODE_INT_ONLY;
    int32_t *dist = &d->dist, *meets = &d->intersect, *inc = &d->inclusion;
    const auto &s = a.s;
    const auto &t = b.s;

    // clang-format off
    if (a.type == POINT) *on_a = s.point;
    switch (a.type | b.type) {
    case POINT:
        *on_b = t.point;
        *dist = rounded_dist(s.point, t.point);
        return 0;
    case POINT | SEG: return mat_dist_pt2seg_impl(&s.point, &t.seg, on_b, dist);
    case POINT | CURVE: return mat_dist_pt2curve_impl(&s.point, &t.curve, on_b, dist);
    case POINT | LINE: return mat_dist_pt2line(&s.point, &t.line, mode, d);
    case POINT | CIRCLE: return mat_dist_pt2circle_impl(&s.point, &t.circle, on_b, dist, inc);
    case POINT | SQUARE: return mat_dist_pt2square(&s.point, &t.square, on_b, dist, inc);
    case POINT | RECT: return mat_dist_pt2rect(&s.point, &t.rect, on_b, dist, inc);
    case POINT | ARC: return mat_dist_pt2arc(&s.point, &t.arc, on_b, dist, inc);

    case SEG: return mat_dist_seg2seg(&s.seg, &t.seg, mode, on_a, on_b, dist, meets);
    case SEG | CURVE: return mat_dist_seg2curve(&s.seg, &t.curve, mode, on_a, on_b, dist, meets);
    case SEG | LINE:
        if (touch) return mat_dist_seg2line_touch(&s.seg, &t.line, meets);
        return mat_dist_seg2line(&s.seg, &t.line, mode, on_a, on_b, dist, meets, inc);
    case SEG | CIRCLE:
        if (touch) return mat_dist_seg2circle_touch(&s.seg, &t.circle, meets);
        return mat_dist_seg2circle(&s.seg, &t.circle, mode, on_a, on_b, dist, meets, inc);
    case SEG | SQUARE:
        if (touch) return mat_dist_seg2square_touch(&s.seg, &t.square, meets);
        return mat_dist_seg2square(&s.seg, &t.square, on_a, on_b, dist, meets, inc);
    case SEG | RECT: return mat_dist_seg2rect(&s.seg, &t.rect, mode, on_a, on_b, dist, meets, inc);
    case SEG | ARC: return mat_dist_seg2arc(&s.seg, &t.arc, on_b, on_a, dist, meets, inc);

    case LINE:
        if (touch) return mat_dist_line2line_touch(&s.line, &t.line, meets);
        return mat_dist_line2line(&s.line, &t.line, mode, on_a, on_b, dist, meets, inc);
    case LINE | CURVE: return mat_dist_line2curve(&s.line, &t.curve, on_b, on_a, dist, meets, inc);
    case LINE | CIRCLE:
        if (touch) return mat_dist_line2circle_touch(&s.line, &t.circle, meets);
        return mat_dist_line2circle(&s.line, &t.circle, mode, on_a, on_b, dist, meets, inc);
    case LINE | SQUARE:
        if (touch) return mat_dist_line2square_touch(&s.line, &t.square, meets);
        return mat_dist_line2square(&s.line, &t.square, mode, on_a, on_b, dist, meets, inc);
    case LINE | RECT:
        if (touch) return mat_dist_line2rect_touch(&s.line, &t.rect, meets);
        return mat_dist_line2rect(&s.line, &t.rect, mode, on_a, on_b, dist, meets, inc);
    case LINE | ARC: return mat_dist_line2arc(&s.line, &t.arc, on_b, on_a, dist, meets, inc);

    case CURVE: return mat_dist_curve2curve(&s.curve, &t.curve, mode, on_a, on_b, dist, meets);
    case CURVE | CIRCLE:  // asked only whether they meet, the routine would miss a curve inside the disc
        return mat_dist_curve2circle(&s.curve, &t.circle, touch ? DIST_MODE_FULL : mode, on_a, on_b, dist, meets, inc);
    case SQUARE | CURVE: return mat_dist_square2curve(&s.square, &t.curve, on_a, on_b, dist, meets, inc);
    case RECT | CURVE: return mat_dist_rect2curve(&s.rect, &t.curve, on_a, on_b, dist, meets, inc);
    case ARC | CURVE: return mat_dist_arc2curve(&s.arc, &t.curve, on_a, on_b, dist, meets, inc);

    case CIRCLE:
        if (touch) return mat_dist_circle2circle_touch(&s.circle, &t.circle, meets);
        return mat_dist_circle2circle(&s.circle, &t.circle, mode, on_a, on_b, dist, meets, inc);
    case SQUARE | CIRCLE:
        if (touch) return mat_dist_square2circle_touch(&s.square, &t.circle, meets);
        return mat_dist_square2circle(&s.square, &t.circle, mode, on_a, on_b, dist, meets, inc);
    case RECT | CIRCLE:
        if (touch) return mat_dist_rect2circle_touch(&s.rect, &t.circle, meets);
        return mat_dist_rect2circle(&s.rect, &t.circle, mode, on_a, on_b, dist, meets, inc);
    case ARC | CIRCLE: return mat_dist_arc2circle(&s.arc, &t.circle, on_a, on_b, dist, meets, inc);

    case SQUARE:
        if (touch) return mat_dist_square2square_touch(&s.square, &t.square, meets);
        return mat_dist_square2square(&s.square, &t.square, mode, on_a, on_b, dist, meets, inc);
    case SQUARE | RECT: return mat_dist_square2rect(&s.square, &t.rect, mode, on_a, on_b, dist, meets, inc);
    case SQUARE | ARC: return mat_dist_square2arc(&s.square, &t.arc, on_a, on_b, dist, meets, inc);
    case RECT: return mat_dist_rect2rect(&s.rect, &t.rect, mode, on_a, on_b, dist, meets, inc);
    case RECT | ARC: return mat_dist_rect2arc(&s.rect, &t.arc, on_a, on_b, dist, meets, inc);
    case ARC: return mat_dist_arc2arc(&s.arc, &t.arc, on_a, on_b, dist, meets, inc);

    case CONT: return mat_dist_cont2cont_euclid(s.cont, t.cont, d, mode, bound);
    case POINT | CONT: case SEG | CONT: case CURVE | CONT: case LINE | CONT:
    case CIRCLE | CONT: case SQUARE | CONT: case RECT | CONT: case ARC | CONT:
        return measure_cont(a, t.cont, mode, bound, d);
    }
    // clang-format on
    CHECK(0, MAT_DIST_ERR_PAIR);
}

// Brings what a routine found into the caller's order.
int32_t finish(int32_t dist_mode, bool exchanged, mat__dist_t *mat_dist) {
    if (dist_mode == DIST_MODE_INT_ONLY) {
        if (mat_dist->dist == 0) mat_dist->intersect = 1;
        if (mat_dist->inclusion == MAT_DIST_INC_NONE) return 0;
        CHECK(mat_dist->dist <= 0);
        mat_dist->intersect = 1;
        return 0;
    }
    if (dist_mode == DIST_MODE_FULL && mat_dist->dist == 0) {
        mat_dist->intersect = 1;
        return 0;
    }
    if (exchanged) std::swap(mat_dist->ps, mat_dist->pe);
    if (mat_dist->dist >= 0) return 0;
    if (mat_dist->inclusion == MAT_DIST_INC_NONE) {
        mat_check_failed(MAT_TEXT(mat_dist->inclusion != MAT_DIST_INC_NONE), MAT_MODULE, __LINE__);
        vez__log_write("INTERNAL", "(%.4f,%.4f)\"->(%.4f,%.4f)\"", mat_dist->ps.x / MAT_UNITS_PER_INCH,
                       mat_dist->ps.y / MAT_UNITS_PER_INCH, mat_dist->pe.x / MAT_UNITS_PER_INCH,
                       mat_dist->pe.y / MAT_UNITS_PER_INCH);
        return MAT_DIST_ERR_ARGUMENT;
    }
    if (exchanged) mat_dist->inclusion = -mat_dist->inclusion;
    return 0;
}

}  // namespace

int32_t mat__dist(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *mat_dist, int32_t dist_mode) {
    TRY(mat_dist_init_statics());
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(mat_dist));
    int32_t bound = 0;
    if (dist_mode == DIST_MODE_BOUNDED) {
        bound = mat_dist->dist;
        dist_mode = DIST_MODE_FULL;
    }
    CHECK(dist_mode == DIST_MODE_FULL || dist_mode == DIST_MODE_INT_ONLY || dist_mode == DIST_MODE_NON_INT);

    mat_dist->intersect = 0;
    mat_dist->inclusion = MAT_DIST_INC_NONE;
    mat_dist->dist = MAT_FAR;
    CHECK_AS(std::has_single_bit(shape1->type) && std::has_single_bit(shape2->type), "0", MAT_DIST_ERR_PAIR);

    mat_uneven_arc arc1, arc2;
    TRY(arc1.replace_by_outline(shape1));
    TRY(arc2.replace_by_outline(shape2));
    bool exchanged = place_of(shape1->type) > place_of(shape2->type);
    if (exchanged) std::swap(shape1, shape2);
    mat__point_t *on_a = &mat_dist->ps, *on_b = &mat_dist->pe;
    if (exchanged && is_direct(shape1->type | shape2->type)) {
        std::swap(on_a, on_b);
        exchanged = false;
    }
    TRY(measure_pair(*shape1, *shape2, dist_mode, bound, on_a, on_b, mat_dist));
    return finish(dist_mode, exchanged, mat_dist);
}

int32_t mat__dist_3d(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t z_dim_dist, mat__dist_t *mat_dist,
                     int32_t dist_mode) {
    CHECK(z_dim_dist >= 0);

    TRY(mat__dist(shape1, shape2, mat_dist, dist_mode));
    const double d = mat_dist->intersect ? 0 : mat_dist->dist;  // interlaced contours keep that of their boundaries
    const double z = z_dim_dist;
    if (z_dim_dist < 1 || dist_mode == DIST_MODE_INT_ONLY || mat_dist->dist == MAT_FAR) return 0;
    const double len = std::sqrt(d * d + z * z);
    mat_dist->dist = round_i32(d < 0 ? -len : len);
    return 0;
}

// ---- Clearances: a distance of 0 or less needs no closest points, so strokes and discs are their middles less r ----

namespace {

bool has_round_cap(const mat__shape_t &shape) {
    return shape.type != LINE || shape.s.line.w.cap == MAT_CAP_ROUND;
}

// True for the pairs that have such a shortcut; *d_p is then how far apart they are.
int32_t quick_clearance(const mat__shape_t *a, const mat__shape_t *b, int32_t mode, int64_t *d_p, bool *done) {
    *done = false;
    if (!has_round_cap(*a) || !has_round_cap(*b)) return 0;
    if (a->type > b->type) std::swap(a, b);
    const auto &s = a->s;
    const auto &t = b->s;
    mat__point_t p1, p2;
    int32_t d = MAT_FAR, meets = 0;
    int64_t r = 0;

    const uint32_t pair = std::has_single_bit(a->type) && std::has_single_bit(b->type) ? a->type | b->type : 0;
    switch (pair) {
    case POINT:
        d = rounded_dist(s.point, t.point);
        break;
    case LINE:
        TRY(mat_dist_seg2seg(&s.line.seg, &t.line.seg, mode, &p1, &p2, &d, &meets));
        r = int64_t{s.line.w.r} + t.line.w.r;
        break;
    case POINT | LINE:
        TRY(mat_dist_pt2seg_impl(&s.point, &t.line.seg, &p1, &d));
        r = t.line.w.r;
        break;
    case SEG | LINE:
        TRY(mat_dist_seg2seg(&s.seg, &t.line.seg, mode, &p1, &p2, &d, &meets));
        r = t.line.w.r;
        break;
    case CIRCLE:
        d = rounded_dist(s.circle.pc, t.circle.pc);
        r = int64_t{s.circle.r} + t.circle.r;
        break;
    case POINT | CIRCLE:
        d = rounded_dist(s.point, t.circle.pc);
        r = t.circle.r;
        break;
    case SEG | CIRCLE:
        TRY(mat_dist_pt2seg_impl(&t.circle.pc, &s.seg, &p1, &d));
        r = t.circle.r;
        break;
    case LINE | CIRCLE:
        TRY(mat_dist_pt2seg_impl(&t.circle.pc, &s.line.seg, &p1, &d));
        r = int64_t{s.line.w.r} + t.circle.r;
        break;
    default:
        return 0;
    }
    *d_p = d - r;
    *done = true;
    return 0;
}

// The gap between the boxes of two contours, 0 where they meet. An empty contour is far from everything.
int32_t box_gap(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t *gap) {
    mat__limits_t a, b;
    TRY(mat__trans_shape_limits(shape1, &a));
    TRY(mat__trans_shape_limits(shape2, &b));
    if (a.x_min > a.x_max || b.x_min > b.x_max) {
        *gap = MAT_FAR;
        return 0;
    }
    const double dx = std::max({0.0, double{1} * a.x_min - b.x_max, double{1} * b.x_min - a.x_max});
    const double dy = std::max({0.0, double{1} * a.y_min - b.y_max, double{1} * b.y_min - a.y_max});
    *gap = int_len(std::sqrt(dx * dx + dy * dy));
    return 0;
}

// A contour and a line, circle, square or contour, for nearness: only what lies within the threshold is looked at.
int32_t near_cont(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t threshold, int32_t mode, int64_t *d) {
    mat__dist_t found = {};
    found.dist = MAT_FAR;
    if (threshold < 1) mode = DIST_MODE_INT_ONLY;
    if (shape1->type == CONT && shape2->type == CONT) {
        int32_t gap = 0;
        TRY(box_gap(shape1, shape2, &gap));
        *d = MAT_FAR;
        if (gap > std::max(threshold, 0)) return 0;
        TRY(mat_dist_cont2cont_euclid(shape1->s.cont, shape2->s.cont, &found, mode, threshold));
    } else {
        const mat__shape_t *cont = shape1->type == CONT ? shape1 : shape2;
        const mat__shape_t *other = shape1->type == CONT ? shape2 : shape1;
        TRY(mat_dist_shape_outline(other, &mat_dist_scratch.outline1));
        TRY(mat_dist_outline2cont_noedge(&mat_dist_scratch.outline1, has_area(*other), cont->s.cont, mode, threshold,
                                         &found));
    }
    *d = found.intersect ? 0 : found.dist;
    return 0;
}

bool is_near_cont_pair(uint32_t pair) {
    return pair == CONT || pair == (LINE | CONT) || pair == (CIRCLE | CONT) || pair == (SQUARE | CONT);
}

}  // namespace

int32_t mat__dist_near(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t threshold, int32_t dist_mode,
                       uint8_t *near_p, int32_t *dist_p) {
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(near_p) && IS_PTR(dist_p) && dist_mode != DIST_MODE_INT_ONLY);
    TRY(mat_dist_init_statics());

    if (dist_mode == DIST_MODE_BOUNDED) dist_mode = DIST_MODE_FULL;  // the threshold is the bound
    int64_t d = MAT_FAR;
    bool done = false;
    TRY(quick_clearance(shape1, shape2, dist_mode, &d, &done));
    const bool is_round = has_round_cap(*shape1) && has_round_cap(*shape2);
    if (!done && is_round && is_near_cont_pair(shape1->type | shape2->type)) {
        TRY(near_cont(shape1, shape2, threshold, dist_mode, &d));
    } else if (!done) {
        mat__dist_t found = {};
        TRY(mat__dist(shape1, shape2, &found, dist_mode));
        d = found.intersect ? 0 : found.dist;  // contours that interlace keep the distance of their boundaries
    }
    *dist_p = sat_i32(std::max<int64_t>(d, 0));
    *near_p = d <= threshold;
    return 0;
}

int32_t mat__dist_dist(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t *dist_p) {
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(dist_p));
    TRY(mat_dist_init_statics());

    int64_t d = 0;
    bool done = false;
    TRY(quick_clearance(shape1, shape2, DIST_MODE_FULL, &d, &done));
    if (!done) {
        mat__dist_t found = {};
        TRY(mat__dist(shape1, shape2, &found, DIST_MODE_FULL));
        d = found.intersect ? 0 : found.dist;  // contours that interlace keep the distance of their boundaries
    }
    *dist_p = sat_i32(std::max<int64_t>(d, 0));
    return 0;
}

// ---- Infinite lines ----

int32_t mat__dist_virt(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *mat_dist, uint8_t *virt1,
                       uint8_t *virt2) {
    TRY(mat_dist_init_statics());
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(mat_dist));

    mat_dist->dist = MAT_FAR;
    mat_dist->intersect = 0;
    mat__point_t *ps = &mat_dist->ps, *pe = &mat_dist->pe;
    uint8_t beyond1 = 0, beyond2 = 0;
    if (shape1->type == POINT && shape2->type == POINT) {
        *ps = shape1->s.point;
        *pe = shape2->s.point;
        mat_dist->dist = rounded_dist(*ps, *pe);
    } else if (shape1->type == SEG && shape2->type == SEG) {
        TRY(mat_dist_seg2seg_virt(&shape1->s.seg, &shape2->s.seg, ps, pe, &mat_dist->dist, &beyond1, &beyond2));
    } else if (shape1->type == POINT && shape2->type == SEG) {
        *ps = shape1->s.point;
        TRY(mat_dist_pt2seg_virt(ps, &shape2->s.seg, pe, &mat_dist->dist, &beyond2));
    } else if (shape1->type == SEG && shape2->type == POINT) {
        *pe = shape2->s.point;
        TRY(mat_dist_pt2seg_virt(pe, &shape1->s.seg, ps, &mat_dist->dist, &beyond1));
    } else {
        CHECK(0, MAT_DIST_ERR_PAIR);
    }
    if (IS_PTR(virt1)) *virt1 = beyond1;
    if (IS_PTR(virt2)) *virt2 = beyond2;
    return 0;
}

int32_t mat__dist_pt2shape_virt(const mat__point_t *pt, const mat__shape_t *shape, mat__point_t *closest, int32_t *dist,
                                uint8_t *virt) {
    CHECK(IS_PTR(shape));

    if (shape->type == SEG) return mat_dist_pt2seg_virt(pt, &shape->s.seg, closest, dist, virt);
    if (shape->type == CURVE) return mat_dist_pt2curve_virt(pt, &shape->s.curve, closest, dist, virt);
    return 0;
}

// ---- Contours ----

int32_t mat__dist_pt2cont(const mat__point_t *pt, const mat__cont_rec_t *cont, mat__dist_t *mat_dist,
                          mat__shape_t *closest_edge) {
    CHECK(IS_PTR(pt));
    CHECK(IS_PTR(cont));
    CHECK(IS_PTR(mat_dist));
    CHECK(IS_PTR(closest_edge));
    TRY(mat_dist_init_statics());

    TRY(mat_trans_point_outline(pt, &mat_dist_scratch.outline1));
    TRY(mat_dist_outline2cont(&mat_dist_scratch.outline1, 0, cont, DIST_MODE_FULL, 0, mat_dist, closest_edge));
    return 0;
}

// The side of a box's outline that an edge of the box's contour lies on.
static int32_t find_side(const mat__outline_t &outline, const mat__seg_t &edge) {
    constexpr int64_t NEAR = 100;  // the contour's edges may have been cut at the corners
    mat__limits_t box;
    if (mat__trans_seg_limits(&edge, &box)) return -1;
    for (int32_t i = 0; i < outline.num; ++i) {
        mat__limits_t side;
        if (mat__trans_shape_limits(&outline.s[i], &side)) return -1;
        if (side.x_min <= box.x_min + NEAR && side.x_max >= box.x_max - NEAR && side.y_min <= box.y_min + NEAR &&
            side.y_max >= box.y_max - NEAR) {
            return i;
        }
    }
    return -1;
}

int32_t mat__dist_pt2limits(const mat__point_t *pt, const mat__limits_t *limits, mat__dist_t *mat_dist,
                            mat__seg_t *closest_edge, int32_t *side) {
    CHECK(IS_PTR(pt));
    CHECK(IS_PTR(limits));
    CHECK(IS_PTR(mat_dist));
    CHECK(IS_PTR(closest_edge));

    mat__shape_t rect, edge = {};
    TRY(mat__trans_limits2rect(limits, &rect));
    mat_cont_holder cont;
    TRY(mat__cont_shape(&rect, &cont));
    mat__dist_t found = {};
    TRY(mat__dist_pt2cont(pt, cont, &found, &edge));
    if (edge.type != SEG) return MAT_DIST_ERR_ARGUMENT;
    if (side) {
        TRY(mat_trans_rect_outline(&rect.s.rect, &mat_dist_scratch.outline1));
        const int32_t i = find_side(mat_dist_scratch.outline1, edge.s.seg);
        if (i < 0) return MAT_DIST_ERR_ARGUMENT;
        *side = i;
    }
    *mat_dist = found;
    *closest_edge = edge.s.seg;
    return 0;
}

int32_t mat__dist_cont2cont_direction(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, mat__dist_t *mat_dist,
                                      int32_t dist_mode, int32_t direction, int32_t bound) {
    CHECK(IS_PTR(mat_dist));

    if (direction == 0 || direction == 180) {
        return mat_dist_cont2cont(cont1, cont2, mat_dist, dist_mode, direction, bound);
    }
    mat__point_t pivot;
    TRY(mat_dist_cont_pair_pivot(cont1, cont2, &pivot));
    const double fi = (360.0 - direction) * MAT_PI / 180;
    mat_cont_holder turned1, turned2;
    TRY(mat__cont_dup_fn(cont1, &turned1, MAT_MODULE, __LINE__));
    TRY(mat__cont_dup_fn(cont2, &turned2, MAT_MODULE, __LINE__));
    TRY(mat__cont_rotate_fi(turned1, &pivot, fi));
    TRY(mat__cont_rotate_fi(turned2, &pivot, fi));
    return mat_dist_cont2cont(turned1, turned2, mat_dist, dist_mode, 0, bound);
}

// Two contours interlace when the polygons of one do not all lie on the same side of the other.
static int32_t conts_interlace(const mat__cont_rec_t *cont1, const mat__cont_rec_t *cont2, int32_t *inter) {
    int32_t n1 = 0, n2 = 0, in = 0;
    TRY(mat_dist_count_polys(cont1, &n1));
    TRY(mat_dist_count_polys(cont2, &n2));
    if (n1 == 0 || n2 == 0) return 0;
    TRY(mat_dist_polys_vs_cont(cont1, cont2, n1, inter, &in));
    if (!*inter) TRY(mat_dist_polys_vs_cont(cont2, cont1, n2, inter, &in));
    return 0;
}

int32_t mat__dist_interlace(const mat__shape_t *shape1, const mat__shape_t *shape2, uint8_t test_int,
                            uint8_t *interlace) {
    CHECK(IS_PTR(shape1) && IS_PTR(shape2) && IS_PTR(interlace));
    TRY(mat_dist_init_statics());

    *interlace = 0;
    mat_uneven_arc arc1, arc2;
    TRY(arc1.replace_by_outline(shape1));
    TRY(arc2.replace_by_outline(shape2));
    mat_dist_scratch_t &scratch = mat_dist_scratch;
    if (test_int) {
        TRY(mat__int(shape1, shape2, &scratch.ip, 0));
        if (scratch.ip.num > 0) *interlace = 1;
    }
    int32_t inter = 0;
    if (shape1->type == CONT && shape2->type == CONT) {
        TRY(conts_interlace(shape1->s.cont, shape2->s.cont, &inter));
    } else {
        if (shape2->type == CONT) std::swap(shape1, shape2);
        CHECK_AS(shape1->type == CONT, "shp1->type != shp1->type");
        int32_t n_poly = 0, in = 0;
        TRY(mat_dist_shape_outline(shape2, &scratch.outline1));
        TRY(mat_dist_count_polys(shape1->s.cont, &n_poly));
        TRY(mat_dist_polys_vs_outline(shape1->s.cont, &scratch.outline1, n_poly, &inter, &in));
        inter = inter && has_area(*shape2);  // nothing lies inside a line
    }
    if (inter) *interlace = 1;
    return 0;
}
