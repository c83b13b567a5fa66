// Fill setups, and the apertures that they allow.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_internal.h"
#include "kernel/base/num.h"

namespace {

constexpr int32_t METRIC_GRID = 200;    // units: half a micrometre
constexpr int32_t MIN_RESOLUTION = 16;  // the finest grid of apertures is a sixteenth of the resolution

constexpr mat__fill_setup_t static_setup(int32_t overlap, int32_t round_min) {
    mat__fill_setup_t setup = {1, {30, 30, 10000, 30}, 0, 0, 0, 0, 0, {}, {}, 0, 0, MAT_FILL_METHOD_QUELM};
    setup.overlap = overlap;
    setup.accuracy = setup.resolution = 1270;
    setup.round = {round_min, 127000};
    setup.square = {overlap, 127000};
    return setup;
}

// The value itself where it is on the metric grid, else the grid value above it.
int32_t metric_above(int32_t value) {
    int32_t lo, hi;
    mat_fill_grid200(value, &lo, &hi);
    return value == lo ? lo : hi;
}

void round_range_metric(mat__fill_range_t &range) {
    range = {metric_above(range.min), range.max / METRIC_GRID * METRIC_GRID};
    if (range.min > range.max) std::swap(range.min, range.max);
}

int32_t to_grid(int32_t value, int32_t dir, int32_t resolution) {
    const int32_t step = resolution / (value < resolution / 8 ? 16 : value < resolution / 2 ? 8 : 2);
    const int32_t rest = value % step;
    const bool goes_up = dir > 0 ? rest > 0 : dir == 0 && rest > step - rest;
    return sat_i32(int64_t{value} - rest + (goes_up ? step : 0));
}

// Moves q, the grid value of `value`, to the metric grid. It may move against the direction, as long as it stays on the
// wanted side of the value itself.
int32_t to_metric_grid(int32_t q, int32_t value, int32_t dir) {
    int32_t lo, hi;
    mat_fill_grid200(q, &lo, &hi);
    if (q == lo) return q;

    auto is_nearer_hi = [&](int64_t v) { return std::abs(hi - v) < std::abs(lo - v); };
    if (dir < 0) return hi < value && is_nearer_hi(q) ? hi : lo;
    if (dir > 0) return lo > value && !is_nearer_hi(q) ? lo : hi;
    return is_nearer_hi(value) ? hi : lo;
}

}  // namespace

// ---- Setups ----

const mat__fill_setup_t default_fill_setup = static_setup(1270, 79);
const mat__fill_setup_t metric_fill_setup = static_setup(1800, 200);
bool round_in_metric = false;

int32_t mat__fill_default_setup(mat__fill_setup_t *fill_setup, int32_t units) {
    CHECK(IS_PTR(fill_setup));

    const bool is_metric = units == 1 || units == 3;
    const int32_t smallest = is_metric ? 5000 : 5080;
    *fill_setup = default_fill_setup;
    fill_setup->resolution = is_metric ? 1600 : 10160;
    fill_setup->round = fill_setup->square = {smallest, 128 * smallest};
    fill_setup->overlap = fill_setup->accuracy = smallest / 2;
    return 0;
}

void mat_fill_grid200(int32_t value, int32_t *lo, int32_t *hi) {
    *lo = value / METRIC_GRID * METRIC_GRID;
    *hi = sat_i32(int64_t{*lo} + METRIC_GRID);
}

void mat_fill_setup_round_metric(mat__fill_setup_t *setup) {
    if (setup->resolution == METRIC_GRID) return;
    round_range_metric(setup->round);
    if (setup->square.max != 0) round_range_metric(setup->square);  // A swap would turn square apertures on.
    setup->overlap = metric_above(setup->overlap);
}

// ---- Apertures ----

int32_t mat_fill_aperture_quantise(int32_t *r, int32_t dir, int32_t value, int32_t cap,
                                   const mat__fill_setup_t *setup) {
    const mat__fill_range_t &round = setup->round, &square = setup->square;
    CHECK_AS(IS_PTR(r) && (square.max > square.min || square.max == 0) && round.max > round.min && square.min >= 0 &&
                 round.min > 0,
             "((ullong)(r) > 1000) && (fill_setup->square.max > fill_setup->square.min || fill_setup->square.max == 0) && "
             "fill_setup->round.max > fill_setup->round.min && fill_setup->square.min >= 0 && fill_setup->round.min > 0");
    CHECK_AS(setup->resolution >= MIN_RESOLUTION, "fill_setup->resolution >= MIN_RESOLUTION");
    CHECK_AS(dir >= -2 && dir <= 2, "dir != dir");

    *r = to_grid(value, dir, setup->resolution);
    if (round_in_metric && setup->resolution != METRIC_GRID) *r = to_metric_grid(*r, value, dir);
    if (cap != MAT_CAP_ROUND && cap != MAT_CAP_SQUARE) return 0;
    const mat__fill_range_t &range = cap == MAT_CAP_ROUND ? round : square;
    *r = std::min(std::max(*r, range.min), range.max);
    return 0;
}

int32_t mat_fill_aperture_quantise_ext(int32_t *r, int32_t dir, int32_t value, int32_t cap,
                                       const mat__fill_setup_t *setup) {
    TRY(mat_fill_aperture_quantise(r, dir, value, cap, setup));
    return 0;
}

int32_t mat_fill_aperture_min_setup(int32_t *r, int32_t cap, const mat__fill_setup_t *setup) {
    CHECK(IS_PTR(r));
    CHECK_AS(cap == MAT_CAP_ROUND || cap == MAT_CAP_SQUARE, "cap != cap");
    if (cap == MAT_CAP_ROUND) CHECK_AS(setup->round.min > 0, "fill_setup->round.min > 0");
    if (cap == MAT_CAP_SQUARE) CHECK_AS(setup->square.min > 0, "fill_setup->square.min > 0");

    *r = cap == MAT_CAP_ROUND ? setup->round.min : setup->square.min;
    return 0;
}
