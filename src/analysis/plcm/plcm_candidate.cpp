// A component as a candidate of the placement check: building, copying and moving it.
#define MAT_MODULE "mat/mat_plcm"
#include <numeric>

#include "analysis/plcm/plcm_internal.h"
#include "kernel/base/vec2.h"
#include "mat/cont.h"
#include "mat/trans.h"

constexpr int32_t IN_LINE = 101600;  // units (0.01 inch); pins closer than this on an axis stand in one row

int32_t mat_plcm_shape_t::measure() {
    TRY(mat__trans_shape_limits(&shape, &box));
    return mat__trans_shape_center(&shape, &centre);
}

int32_t mat_plcm_shape_t::assign(const mat__shape_t &from) {
    shape = from;
    TRY(measure());
    cont.reset();
    if (from.type == MAT_SHAPE_CONT) {
        TRY(mat__cont_dup_fn(from.s.cont, &cont, MAT_MODULE, __LINE__));
        shape.s.cont = cont;
    } else if (from.type == MAT_SHAPE_POLY) {
        points.assign(from.s.poly.p, from.s.poly.p + std::max(from.s.poly.num_p, 0));
        shape.s.poly.p = points.data();
    }
    return 0;
}

int32_t mat_plcm_shape_t::transform(const mat__trans_t &trans) {
    TRY(mat__trans_shape2(&shape, &trans));
    // An old contour has been freed and replaced, and a rectangle under a free angle has become one.
    if (shape.type == MAT_SHAPE_CONT) cont.cont = shape.s.cont;
    return measure();
}

static mat__limits_t box_of_shapes(const mat__plcm_cand_t &cand) {
    mat__limits_t box = cand.body.box;
    for (const mat_plcm_shape_t &pin : cand.pins)
        widen(box, pin.box);
    return box;
}

int32_t mat__plcm_cand_t::build(const mat__shape_t *shapes, const uint32_t *types, int32_t num_shapes) {
    CHECK(num_shapes >= 2);

    mat_vector<mat_plcm_shape_t> given(num_shapes - 1);
    for (size_t i = 0; i < given.size(); ++i)
        TRY(given[i].assign(shapes[i + 1]));
    mat_vector<int32_t> order(given.size());
    std::iota(order.begin(), order.end(), 0);
    const auto key = [&](int32_t i) {
        const mat__dpoint_t from_first = between(given[0].centre, given[i].centre);
        return std::pair(-dot(from_first, from_first), i);
    };
    std::sort(order.begin() + 1, order.end(), [&](int32_t a, int32_t b) { return key(a) < key(b); });

    mat__plcm_cand_t built;
    TRY(built.body.assign(shapes[0]));
    for (const int32_t i : order) {
        built.pins.push_back(std::move(given[i]));
        built.pin_types.push_back(types ? types[i] : 0);
    }
    built.limits = box_of_shapes(built);
    built.ref1 = built.pins[0].centre;
    if (built.num_pins() > 1) built.ref2 = built.pins[1].centre;
    *this = std::move(built);
    return 0;
}

int32_t mat__plcm_cand_t::copy_from(mat__plcm_cand_t &source) {
    TRY(source.apply_pending());
    TRY(body.assign(source.body.shape));
    pins.resize(source.pins.size());
    for (size_t i = 0; i < pins.size(); ++i)
        TRY(pins[i].assign(source.pins[i].shape));
    limits = source.limits;
    pin_types = source.pin_types;
    pads = source.pads;
    ref1 = source.ref1;
    ref2 = source.ref2;
    trans = source.trans;
    pending = {};
    applied = true;
    m = source.m;
    special = 0;
    return 0;
}

void mat__plcm_cand_t::transform(const mat__trans_t &by) {
    mat__trans_add(&pending, &by);
    mat__trans_local2world_p(&ref1, &by);
    mat__trans_local2world_p(&ref2, &by);
    applied = false;
}

void mat__plcm_cand_t::translate(int64_t dx, int64_t dy) {
    if (dx == 0 && dy == 0) return;
    mat__trans_t move = {};
    move.offset = {sat_i32(dx), sat_i32(dy)};
    transform(move);
}

void mat__plcm_cand_t::put_pin0_at(const mat__point_t &p) {
    translate(int64_t{p.x} - ref1.x, int64_t{p.y} - ref1.y);
}

void mat__plcm_cand_t::turn_about_pin0(double degrees, int32_t mirror) {
    if (std::fabs(degrees) < MAT_SAME && !mirror) return;
    mat__trans_t turn = {};
    turn.origin = turn.offset = ref1;
    turn.mirror = mirror;
    mat__trans_set_angle2(&turn, degrees, 0);
    transform(turn);
}

int32_t mat__plcm_cand_t::apply_pending() {
    if (applied) return 0;
    TRY(body.transform(pending));
    for (mat_plcm_shape_t &pin : pins)
        TRY(pin.transform(pending));
    if (pending.angle == -1) {
        limits = box_of_shapes(*this);
    } else {
        mat__trans_limits_local2world(&limits, &pending);
    }
    mat__trans_add(&trans, &pending);
    pending = {};
    applied = true;
    return 0;
}

mat_vector<double> mat_plcm_pin_weights(const mat__plcm_cand_t &cand) {
    const int32_t n = cand.num_pins();
    mat_vector<double> weights(n, 1.0);
    if (n < 3 || n > 5) return weights;

    for (int32_t i = 0; i < n; ++i) {
        int32_t out_of_line = 0;
        for (const mat_plcm_shape_t &other : cand.pins) {
            const auto [dx, dy] = between(cand.pins[i].centre, other.centre);
            out_of_line += (std::fabs(dx) >= IN_LINE) + (std::fabs(dy) >= IN_LINE);
        }
        weights[i] = static_cast<double>(out_of_line + 1) / n - 1;
    }
    const double lowest = std::ranges::min(weights);
    for (double &weight : weights)
        weight = lowest > 0 ? weight / lowest : 1.0;
    return weights;
}
