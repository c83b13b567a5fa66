// Boxes for the parts of a pin that stand out of a component's body.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_internal.h"
#include "kernel/base/holders.h"
#include "mat/cont_offset.h"
#include "mat/cop.h"
#include "mat/query.h"
#include "mat/trans.h"

namespace {

constexpr int32_t NEAR = 100;  // units: a pin that stays farther from the body is all visible
constexpr int64_t PROBE = 10;  // a point so far beyond the pin's side shows whether the body lies there

// Whether a large rectangle inside reaches nearly to the box on each side.
bool mat_cont_is_rect_like(mat__cont_rec_t *cont, uint32_t size) {
    mat__limits_t inner;
    if (mat__cont_get_inner_limits(cont, &inner)) return false;
    const mat__limits_t &box = box_of(cont);
    return int64_t{box.x_max} - inner.x_max < size && int64_t{box.y_max} - inner.y_max < size &&
           int64_t{inner.x_min} - box.x_min < size && int64_t{inner.y_min} - box.y_min < size;
}

int32_t enlarged(const mat__cont_rec_t *poly, int64_t dist, mat_cont_holder &made) {
    uint8_t ok;
    TRY(mat__cont_dup_fn(poly, &made, MAT_MODULE, __LINE__));
    TRY(mat__cont_enlarge(&made, sat_i32(dist), &ok));
    return 0;
}

int32_t without_box(mat__cont_rec_t *cont, const mat__limits_t &box, mat_cont_holder &rest) {
    mat_cont_holder rect;
    TRY(mat__cont_limits2poly(&box, &rect));
    TRY(mat__cop_diff(cont, rect, &rest, nullptr));
    return 0;
}

// ---- A pin at the edge of the body ----

// The pin's side on which the body lies.
enum facing_t {
    BOTTOM,
    TOP,
    LEFT,
    RIGHT,
    NOWHERE
};

int32_t find_facing(const mat__cont_rec_t *body, const mat__limits_t &pin, facing_t &facing) {
    const int32_t x = mid_i32(pin.x_min, pin.x_max), y = mid_i32(pin.y_min, pin.y_max);
    const mat__point_t probes[] = {{x, sat_i32(pin.y_min - PROBE)},
                                   {x, sat_i32(pin.y_max + PROBE)},
                                   {sat_i32(pin.x_min - PROBE), y},
                                   {sat_i32(pin.x_max + PROBE), y}};
    for (const facing_t side : {BOTTOM, TOP, LEFT, RIGHT}) {
        int32_t is_inside;
        TRY(mat__query_point_in_cont_poly(body, &probes[side], &is_inside));
        facing = side;
        if (is_inside) return 0;
    }
    facing = NOWHERE;
    return 0;
}

//      .----.         A pin with rounded far corners, the body below it. What is left of its box beside the pin are the
//     |  T   |        free corners; they end the straight part. The rest of the pin, T, gives the box, which reaches
//     +------+        back to the body.
//     |      |
//     +------+  body
int32_t narrow_far_end(const mat__cont_rec_t *poly, facing_t facing, mat__limits_t &output) {
    const mat__limits_t box = box_of(poly);
    mat_cont_holder pin, wide, rect, corners, far_end;
    TRY(enlarged(poly, NEAR, wide));
    TRY(mat__cont_limits2poly(&box, &rect));
    TRY(mat__cop_diff(rect, wide, &corners, nullptr));
    if (is_void(corners)) return 0;

    mat__limits_t straight = box;
    each_poly(corners.cont, [&](const mat__cont_rec_t *corner, int32_t) {
        const mat__limits_t &q = box_of(corner);
        if (facing == BOTTOM && q.y_max >= box.y_max) straight.y_max = q.y_min;
        if (facing == TOP && q.y_min <= box.y_min) straight.y_min = q.y_max;
        if (facing == LEFT && q.x_max >= box.x_max) straight.x_max = q.x_min;
        if (facing == RIGHT && q.x_min <= box.x_min) straight.x_min = q.x_max;
    });
    if (has_no_area(straight)) return 0;

    const bool is_upright = facing == BOTTOM || facing == TOP;
    const int32_t dx = is_upright ? NEAR : 0, dy = is_upright ? 0 : NEAR;
    TRY(mat__trans_expand_limits_d(&straight, dx, dy));
    TRY(mat__cont_dup_fn(poly, &pin, MAT_MODULE, __LINE__));
    TRY(without_box(pin, straight, far_end));
    const mat__cont_rec_t *end = mat_cont_only_poly(far_end);
    if (!end) return 0;
    output = box_of(end);
    if (facing == BOTTOM) output.y_min = box.y_min;
    if (facing == TOP) output.y_max = box.y_max;
    if (facing == LEFT) output.x_min = box.x_min;
    if (facing == RIGHT) output.x_max = box.x_max;
    return 0;
}

}  // namespace

int32_t mat__cont_edge_pin_approx(mat__cont_rec_t *body_poly, mat__cont_rec_t *pin_poly, uint32_t size_tol,
                                  uint32_t enlarge, mat__limits_t *output_limits) {
    CHECK(IS_PTR(body_poly) && IS_PTR(pin_poly) && IS_PTR(output_limits));
    CHECK(IS_CHECKED_POLY(body_poly));
    CHECK(IS_CHECKED_POLY(pin_poly));

    *output_limits = box_of(pin_poly);
    mat__dist_t dist = {};
    TRY(mat_cont_dist(pin_poly, body_poly, DIST_MODE_FULL, dist));
    if (!dist.intersect && dist.dist > NEAR) return 0;
    if (!mat_cont_is_rect_like(pin_poly, size_tol)) return 0;
    mat_cont_holder wide_body, visible, poly;
    TRY(enlarged(body_poly, enlarge, wide_body));
    if (wide_body) TRY(mat_cont_dist(pin_poly, wide_body, DIST_MODE_FULL, dist));
    if (dist.inclusion == MAT_DIST_INC_1_IN_2) return 0;

    TRY(mat__cop_diff(pin_poly, body_poly, &visible, nullptr));
    const mat__cont_rec_t *only = mat_cont_only_poly(visible);
    if (!only) return 0;
    TRY(mat__cont_dup_fn(only, &poly, MAT_MODULE, __LINE__));
    *output_limits = box_of(poly);
    if (!mat_cont_is_rect_like(poly, size_tol)) return 0;
    facing_t facing;
    TRY(find_facing(body_poly, box_of(poly), facing));
    return facing == NOWHERE ? 0 : narrow_far_end(poly, facing, *output_limits);
}

// ---- A pin at a corner of the body ----

namespace {

using boxes_t = mat_vector<mat__limits_t>;

void add_boxes(const mat__cont_rec_t *cont, boxes_t &boxes) {
    if (cont) each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) { boxes.push_back(box_of(poly)); });
}

// What of the pin lies in a strip beside the body.
int32_t add_beside(mat__cont_rec_t *pin, const mat__limits_t &strip, boxes_t &boxes) {
    mat_cont_holder rect, part;
    TRY(mat__cont_limits2poly(&strip, &rect));
    TRY(mat__cop_intersect(pin, rect, &part, nullptr));
    add_boxes(part, boxes);
    return 0;
}

int32_t find_parts(mat__cont_rec_t *pin_poly, const mat__limits_t &body, boxes_t &boxes) {
    const mat__limits_t pin = box_of(pin_poly);
    const int32_t left = sat_i32(int64_t{pin.x_min} - NEAR), right = sat_i32(int64_t{pin.x_max} + NEAR);
    mat_cont_holder above_and_below;
    TRY(without_box(pin_poly, {left, body.y_min, right, body.y_max}, above_and_below));
    add_boxes(above_and_below, boxes);
    if (pin.x_max > body.x_max) TRY(add_beside(pin_poly, {body.x_max, body.y_min, right, body.y_max}, boxes));
    if (pin.x_min < body.x_min) TRY(add_beside(pin_poly, {left, body.y_min, body.x_min, body.y_max}, boxes));
    return 0;
}

}  // namespace

int32_t mat__cont_corner_pin_approx(mat__cont_rec_t *body_poly, mat__cont_rec_t *pin_poly,
                                    mat__limits_t **limits_array_p, int32_t *num_limits_p) {
    CHECK(IS_PTR(body_poly) && IS_PTR(pin_poly) && IS_PTR(limits_array_p) && IS_PTR(num_limits_p));
    CHECK(IS_CHECKED_POLY(body_poly));
    CHECK(IS_CHECKED_POLY(pin_poly));

    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        boxes_t boxes;
        TRY(find_parts(pin_poly, box_of(body_poly), boxes));
        if (boxes.empty()) return 0;
        mat__limits_t *limits = NEW_ARRAY(mat__limits_t, boxes.size());
        CHECK_ALLOC_AS(limits, "((ullong)(_new_buf) > 1000)");
        std::ranges::copy(boxes, limits);
        *limits_array_p = limits;
        *num_limits_p = static_cast<int32_t>(boxes.size());
        return 0;
    });
}
