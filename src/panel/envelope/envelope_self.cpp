// The board as its own envelope: a copy is turned by a half turn and rolled around it, and the best places give pairs.
#define MAT_MODULE "mat/mat_envelope"
#include "kernel/base/vec2.h"
#include "mat/cont.h"
#include "mat/cont_offset.h"
#include "mat/dist.h"
#include "mat/poly.h"
#include "panel/envelope/envelope.h"
#include "panel/fitcontsp.h"

namespace {

constexpr int32_t FITTING_DEPTH = 2;       // One try on the outline itself, and one on the smoothed outline.
constexpr int32_t OVERLAP_ALLOWED = 1016;  // Units by which two copies may come nearer than the gap.
constexpr int32_t SIMPLIFIED_BY = 508;     // Units; far less than the distance between the samples of the roll.
constexpr double GOOD_SCORE_RANGE = 0.05;  // below the best free place

// When the best free place scores less than this share of one that overlaps, the roll has missed the real fit.
constexpr double MIN_FREE_SHARE = 0.99;

// Tells whether copies of a contour at various places keep the gap from a fixed one.
class clearance_t {
public:
    int32_t prepare(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, int32_t gap) {
        fixed = c1;
        moving = c2;
        least_dist = std::max(gap - OVERLAP_ALLOWED, 0);
        if (gap >= OVERLAP_ALLOWED) return 0;

        uint8_t is_left = 0;
        TRY(mat__cont_dup_fn(c1, &shrunk, MAT_MODULE, __LINE__));
        TRY(mat__cont_enlarge(&shrunk, gap - OVERLAP_ALLOWED, &is_left));
        if (is_left) fixed = shrunk;
        return 0;
    }

    int32_t test(const mat__point_t &place, bool &is_free) const {
        mat_cont_holder moved;
        TRY(mat_moved_copy(moving, 0, place, moved));
        const mat__shape_t one = cont_shape(fixed), other = cont_shape(moved);
        uint8_t is_near = 0;
        int32_t dist = 0;
        TRY(mat__dist_near(&other, &one, least_dist, DIST_MODE_FULL, &is_near, &dist));
        is_free = !is_near;
        return 0;
    }

    // Moves a place away from the point where its copy is nearest to the fixed contour, until the gap is kept there.
    // Copies that overlap, or that need no gap, stay where they are.
    int32_t separate(mat__point_t &place) const {
        if (least_dist == 0) return 0;
        mat_cont_holder moved;
        TRY(mat_moved_copy(moving, 0, place, moved));
        const mat__shape_t one = cont_shape(fixed), other = cont_shape(moved);
        mat__dist_t nearest;
        TRY(mat__dist(&one, &other, &nearest, DIST_MODE_FULL));
        const double missing = least_dist + OVERLAP_ALLOWED - nearest.dist;
        if (nearest.dist <= 0 || missing <= 0) return 0;
        place = round_point(to_dpoint(place) + between(nearest.ps, nearest.pe) * (missing / nearest.dist));
        return 0;
    }

private:
    const mat__cont_rec_t *fixed = nullptr, *moving = nullptr;
    mat_cont_holder shrunk;
    int32_t least_dist = 0;
};

// The same place farther from the origin by the depth that a roll tolerates, along each axis on which it lies apart.
mat__point_t pushed_apart(const mat__point_t &place, int32_t step) {
    const auto pushed = [&](int32_t v) {
        return std::abs(v) <= step ? v : sat_i32(int64_t{v} + (v > 0 ? 1 : -1) * mat_roll_depth(step));
    };
    return {pushed(place.x), pushed(place.y)};
}

// The free places that score nearly as well as the best of them, best first. Of those within a step of each other only
// the first is tested and taken. With `separates`, a copy that is too near is moved away first.
int32_t getGoodPlaces(const clearance_t &clearance, int32_t step, bool separates,
                      mat_vector<mat__fitcont_place_t> places, mat_vector<mat__point_t> &good) {
    std::sort(places.begin(), places.end(), [](const mat__fitcont_place_t &a, const mat__fitcont_place_t &b) {
        return a.score != b.score ? a.score > b.score : a.iter < b.iter;
    });
    double best = 0;
    for (const mat__fitcont_place_t &place : places) {
        if (good.empty() ? place.score / places[0].score < MIN_FREE_SHARE : place.score < best - GOOD_SCORE_RANGE)
            break;
        mat__point_t at = {place.x, place.y};
        if (!good.empty() && same_dpoint(to_dpoint(at), to_dpoint(good.back()), step)) continue;
        if (separates) TRY(clearance.separate(at));
        for (const mat__point_t &p : {at, pushed_apart(at, step)}) {
            bool is_free = false;
            TRY(clearance.test(p, is_free));
            if (!is_free) continue;
            if (good.empty()) best = place.score;
            good.push_back(p);
            break;
        }
    }
    return 0;
}

// The outline with the margin around it, in few edges: the roll takes a sample of each.
int32_t enlarge_simplified(const mat__cont_rec_t *outline, int32_t margin, mat_cont_holder &enlarged) {
    mat_cont_holder simple;
    TRY(mat__cont_dup_fn(outline, &simple, MAT_MODULE, __LINE__));
    TRY(mat__poly_simplify_dev_based(&simple, SIMPLIFIED_BY));
    TRY(mat_offset_first_poly(simple, margin, &enlarged));
    return mat__poly_simplify_dev_based(&enlarged, SIMPLIFIED_BY);
}

}  // namespace

int32_t SelfEnvelope::createSelfNesting(mat_vector<mat__point_t> &offsets) const {
    // With the margin, the boxes of both boards start at the origin.
    const mat__point_t size = {sat_i32(limits.w), sat_i32(limits.h)};
    mat_cont_holder board, turned, rolled_on, rolling;
    TRY(mat_moved_copy(contour, 0, {sat_i32(-limits.x), sat_i32(-limits.y)}, board));
    TRY(mat_moved_copy(board, 2, size, turned));
    TRY(enlarge_simplified(board, margin, rolled_on));
    TRY(mat_moved_copy(rolled_on, 2, size, rolling));

    double area = 0;
    int32_t step = 0;
    mat_vector<mat__fitcont_place_t> found;
    TRY(mat__cont_calc_area(rolled_on, &area));
    TRY(mat__place_get_pnl_step_size(&step));
    const int32_t status = mat_fitcont_places(rolled_on, rolling, 2 * area, step, FITTING_DEPTH, found);
    if (found.empty()) return status;

    clearance_t clearance;
    TRY(clearance.prepare(board, turned, 2 * margin));
    TRY(getGoodPlaces(clearance, step, false, found, offsets));

    // The roll sees samples only. Between two of them a corner may come nearer than the gap, at all the best places.
    if (offsets.empty()) TRY(getGoodPlaces(clearance, step, true, std::move(found), offsets));
    return offsets.empty() ? status : 0;  // A roll that got stuck may have passed good places before.
}

mat_vector<Pack> SelfEnvelope::createPacks(bool keepSingle) const {
    mat_vector<mat__point_t> offsets;
    const bool failed = createSelfNesting(offsets) != 0;
    if (failed ? !keepSingle : offsets.empty()) return {};

    mat_vector<Pack> packs = {single()};
    for (const mat__point_t &offset : offsets)
        packs.push_back(pair(2, offset.x, offset.y));
    return packs;
}
