// The board as its own envelope: a copy is turned by a half turn and rolled around it, and the best places give pairs.
#define MAT_MODULE "mat/mat_envelope"
#include "kernel/base/vec2.h"
#include "mat/cont.h"
#include "mat/cont_offset.h"
#include "mat/fitcont.h"
#include "panel/envelope/envelope.h"
#include "panel/fitcontsp.h"

namespace {

constexpr int32_t MAX_PLACES = 10000;
constexpr int32_t FITTING_DEPTH = 2;       // One try on the outline itself, and one on the smoothed outline.
constexpr int32_t OVERLAP_ALLOWED = 1016;  // Units; two copies that touch may reach this far into each other.
constexpr double GOOD_SCORE_RANGE = 0.05;  // below the best free place

// When the best free place scores less than this share of one that overlaps, the roll has missed the real fit.
constexpr double MIN_FREE_SHARE = 0.99;

// The places where c2 does not overlap c1 and that score nearly as well as the best of those, best first.
int32_t good_places(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, mat_vector<mat__fitcont_place_t> places,
                    mat_vector<mat__fitcont_place_t> &good) {
    std::sort(places.begin(), places.end(), [](const mat__fitcont_place_t &a, const mat__fitcont_place_t &b) {
        return a.score != b.score ? a.score > b.score : a.iter < b.iter;
    });
    mat_cont_holder shrunk;
    uint8_t ok = 0;
    TRY(mat__cont_dup_fn(c1, &shrunk, MAT_MODULE, __LINE__));
    TRY(mat__cont_enlarge(&shrunk, -OVERLAP_ALLOWED, &ok));
    const mat__shape_t fixed = cont_shape(ok ? shrunk.cont : c1);

    for (const mat__fitcont_place_t &place : places) {
        if (good.empty() ? place.score / places[0].score < MIN_FREE_SHARE
                         : place.score < good[0].score - GOOD_SCORE_RANGE)
            break;
        mat_cont_holder moved;
        TRY(mat_moved_copy(c2, 0, {place.x, place.y}, moved));
        const mat__shape_t other = cont_shape(moved);
        mat__dist_t relation;
        TRY(mat__dist(&other, &fixed, &relation, DIST_MODE_INT_ONLY));
        if (!relation.intersect && !relation.inclusion) good.push_back(place);
    }
    return 0;
}

}  // namespace

int32_t SelfEnvelope::createSelfNesting(mat_vector<mat__point_t> &offsets) const {
    mat_cont_holder grown, fixed, turned;  // The boxes of the latter two start at the origin.
    double area = 0;
    TRY(mat_offset_first_poly(contour, margin, &grown));
    TRY(mat__cont_calc_area(grown, &area));
    TRY(mat_moved_copy(grown, 0, {sat_i32(-limits.x), sat_i32(-limits.y)}, fixed));
    TRY(mat_moved_copy(fixed, 2, {sat_i32(limits.w), sat_i32(limits.h)}, turned));

    mat__fitcont_setup_t setup = {};
    mat_vector<mat__fitcont_place_t> found(MAX_PLACES), good;
    mat__fitcont_places_t places = {MAX_PLACES, 0, found.data()};
    TRY(mat__place_get_pnl_step_size(&setup.step));
    TRY(mat__fitcont_combine_two_contours(fixed, turned, area, area, &setup, &places, FITTING_DEPTH));
    found.resize(places.count);
    TRY(good_places(fixed, turned, std::move(found), good));

    for (const mat__fitcont_place_t &place : good) {
        const mat__point_t at = {place.x, place.y};
        if (offsets.empty() || !same_dpoint(to_dpoint(at), to_dpoint(offsets.back()), setup.step))
            offsets.push_back(at);
    }
    return 0;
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
