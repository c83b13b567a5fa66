// Contour fitting. The moving contour touches the fixed one in a pair of samples, one of each outline; the pair
// determines its translation. It rolls around the fixed contour by advancing either sample of the pair, as long as no
// fixed sample gets inside it. Where both advances are blocked, the contact has passed to another pair, which a
// correction finds. Every position is scored by how well both contours fill their common box.
#define MAT_MODULE "mat/mat_fitcont"
#include "mat/fitcont.h"

#include "mat/cont.h"
#include "mat/poly.h"
#include "panel/fitcontsp.h"

namespace {

constexpr int32_t MAX_STEPS_QTY = 15000;
constexpr int32_t MAX_CORRECTION_ROUNDS = 10;
constexpr int32_t MAX_DEPTH =
    16;  // Smoothing an outline again changes next to nothing, so more tries would be in vain.
constexpr int32_t MIN_STEPS_AROUND = 8;  // Before that many steps the contour has not yet left its start.

// Going round takes about a step for each sample, or fewer where notches are skipped. A contour that is back near its
// start before this share of the steps has only passed a sharp tip, and is on the other side of it.
constexpr int32_t MIN_SHARE_AROUND = 4;

// A contour's samples, and the one in which it touches the other contour.
struct side_t {
    mat_samples_holder outline;
    mat__limits_t box = MAT_NO_LIMITS;  // of the samples
    mat__fitcontsp_pt_t current = {};

    int32_t sample(const mat__cont_rec_t *cont, int32_t step) {
        if (mat__fitcontsp_get_outline(cont, step, &outline) != 0) return MAT_FITCONT_ERR_NO_ROLL;
        for (int32_t i = 0; i < outline.num; ++i)
            widen(box, point_of(outline.pts[i]));
        const bool is_usable = box.x_min <= step && box.y_min <= step && width_of(box) > step && height_of(box) > step;
        return is_usable ? 0 : MAT_FITCONT_ERR_NO_ROLL;
    }

    const mat__fitcontsp_pt_t &next() const { return outline.pts[(current.id + 1) % outline.num]; }
};

// Replaces arcs by chords that stay within a tolerance: a point is tested against them several times as fast.
int32_t break_arcs(mat_cont_holder &cont, int32_t tolerance) {
    mat_cont_holder chords;
    TRY(mat__cont_create_fn(rec_count(cont), &chords, MAT_MODULE, __LINE__));
    TRY(try_each_poly(cont.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        mat_cont_holder broken;
        TRY(mat__poly_break_curves(poly, 0.5 / tolerance, &broken));
        return mat__cont_add_phys_poly(broken, &chords);
    }));
    cont = std::move(chords);
    return 0;
}

class roll_t {
public:
    mat_vector<mat__fitcont_place_t> places;

    roll_t(int32_t sample_step, double both_areas) : step(sample_step), area(both_areas) {}

    // Brings the contours into touch.
    int32_t start(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2) {
        TRY(fixed.sample(c1, step));
        TRY(moving.sample(c2, step));
        mat__fitcontsp_pt_t disp, p1, p2;
        if (mat__fitcontsp_move2touch(c1, c2, &disp, &p1, &p2) != 0) return MAT_FITCONT_ERR_NO_ROLL;

        const bool failed = mat__fitcontsp_find_points(nullptr, &p1, &fixed.outline, step, &fixed.current) ||
                            mat__fitcontsp_find_points(nullptr, &p2, &moving.outline, step, &moving.current) ||
                            mat__cont_dup_fn(c2, &shrunk, MAT_MODULE, __LINE__) ||
                            (step >= 100 && (mat__fitcontsp_resize_cont(&shrunk, -mat_roll_depth(step)) ||
                                             break_arcs(shrunk, mat_roll_depth(step))));
        region.cont = shrunk;
        fixed_box = box_of(c1);
        return failed ? MAT_FITCONT_ERR_ARGUMENT : 0;
    }

    int32_t run() {
        const int32_t samples = fixed.outline.num + moving.outline.num, budget = 2 * samples;
        if (budget > MAX_STEPS_QTY) {
            vez__log_write("WARNING",
                           "@$@#mat_fitcont@$@#GENERAL@$@#848@$@#Number of steps = %d has exceeded MAX_STEPS_QTY = %d",
                           budget, MAX_STEPS_QTY);
            return MAT_FITCONT_ERR_NO_ROLL;
        }
        const mat__point_t first = point_of(translation());
        const int32_t steps_around = std::max(MIN_STEPS_AROUND, samples / MIN_SHARE_AROUND);
        int32_t idle_left = std::max(10, samples / 200);
        for (int32_t iter = 1; iter <= budget + 1; ++iter) {
            bool is_free = false;
            TRY(advance(is_free));
            if (!is_free) {
                side = side == &moving ? &fixed : &moving;
                TRY(advance(is_free));
            }
            for (int32_t round = 0; round < MAX_CORRECTION_ROUNDS && !is_free; ++round)
                TRY(correct(is_free));

            if (is_free)
                record_place(iter);
            else if (--idle_left < 0)
                return MAT_FITCONT_ERR_NO_ROLL;
            if (iter >= steps_around && point_dist(first, point_of(translation())) < 2.0 * step) break;
        }
        return 0;
    }

private:
    int32_t step;
    double area;
    side_t fixed, moving;
    side_t *side = &moving;  // The side that advances.
    mat_cont_holder shrunk;
    mat_region region{nullptr};  // of `shrunk`
    mat__limits_t fixed_box = {};
    mat_samples_holder overlap;

    mat__fitcontsp_pt_t translation() const { return fixed.current - moving.current; }
    mat__fitcontsp_pt_t advanced_translation() const {
        return side == &moving ? fixed.current - moving.next() : fixed.next() - moving.current;
    }

    int32_t find_overlap(const mat__fitcontsp_pt_t &at, int32_t max_count, bool &is_free) {
        TRY(mat_fitcontsp_overlap(at, region, fixed.outline, fixed_box, max_count, overlap));
        is_free = overlap.num == 0;
        return 0;
    }

    int32_t advance(bool &is_free) {
        TRY(find_overlap(advanced_translation(), 1, is_free));
        if (is_free) side->current = side->next();
        return 0;
    }

    // One round of a correction: the contact passes to the fixed sample that would reach deepest into the moving
    // contour, and to the moving sample next to it.
    int32_t correct(bool &is_free) {
        const mat__fitcontsp_pt_t before = translation(), blocked = advanced_translation(), no_direction = {};
        side = &moving;
        TRY(find_overlap(blocked, INT32_MAX, is_free));
        if (is_free) return 0;

        mat__fitcontsp_pt_t on_fixed = fixed.current, on_moving = moving.current;
        double deepest = 0;
        for (int32_t i = 0; i < overlap.num; ++i) {
            mat__fitcontsp_pt_t nearest;
            double depth = 0;
            TRY(mat__fitcontsp_dist_to_cont(&blocked, &no_direction, &overlap.pts[i], shrunk, &moving.outline, &nearest,
                                            &depth));
            if (depth < deepest) continue;
            deepest = depth;
            on_fixed = overlap.pts[i];
            on_moving = nearest;
        }
        const bool is_ahead = on_moving.id > moving.current.id || on_fixed.id > fixed.current.id;
        fixed.current = is_ahead ? on_fixed : fixed.next();
        moving.current = is_ahead ? on_moving : moving.next();

        TRY(find_overlap(before, 1, is_free));
        return is_free ? find_overlap(translation(), 1, is_free) : 0;
    }

    void record_place(int32_t iter) {
        const mat__fitcontsp_pt_t at = translation();
        mat__limits_t both = moved_box(moving.box, at);
        widen(both, fixed.box);
        const double score = area / area_of(both);
        if (score > 0) places.push_back({score, at.x, at.y, iter});
    }
};

// Appends the places of the deepest try first.
int32_t combine(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, double area, int32_t step, int32_t depth,
                mat_vector<mat__fitcont_place_t> &places) {
    mat_cont_holder smooth1, smooth2;
    for (; depth >= 1; --depth) {
        roll_t roll(step, area);
        TRY(roll.start(c1, c2));
        const int32_t status = roll.run();
        places.insert(places.begin(), roll.places.begin(), roll.places.end());
        if (status == 0) return 0;

        mat_cont_holder next1, next2;
        if (mat__fitcont_smooth_cont(c1, step, &next1) || mat__fitcont_smooth_cont(c2, step, &next2)) break;
        c1 = smooth1 = std::move(next1);
        c2 = smooth2 = std::move(next2);
    }
    return MAT_FITCONT_ERR_ARGUMENT;
}

}  // namespace

int32_t mat_fitcont_places(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, double both_areas, int32_t step,
                           int32_t depth, mat_vector<mat__fitcont_place_t> &places) {
    return mat_no_throw(MAT_FITCONT_ERR_ARGUMENT,
                        [&] { return combine(c1, c2, both_areas, step, std::min(depth, MAX_DEPTH), places); });
}

int32_t mat__fitcont_combine_two_contours(const mat__cont_rec_t *c1, const mat__cont_rec_t *c2, double area1,
                                          double area2, const mat__fitcont_setup_t *setup,
                                          mat__fitcont_places_t *places, int32_t depth) {
    CHECK(IS_PTR(c1) && IS_PTR(c2));
    CHECK(IS_PTR(setup));
    CHECK(IS_PTR(places));
    if (!IS_PTR(places->places) || places->count < 0) return MAT_FITCONT_ERR_ARGUMENT;

    mat_vector<mat__fitcont_place_t> found;
    TRY(mat_fitcont_places(c1, c2, area1 + area2, setup->step, depth, found));
    for (const mat__fitcont_place_t &place : found) {
        if (places->count < places->capacity) places->places[places->count++] = place;
    }
    return 0;
}

int mat__fitcont_compare_places(const void *a, const void *b) {
    if (!IS_PTR(a) || !IS_PTR(b)) return 0;

    const double first = static_cast<const mat__fitcont_place_t *>(a)->score,
                 second = static_cast<const mat__fitcont_place_t *>(b)->score;
    return (first < second) - (first > second);
}

int32_t mat__fitcont_smooth_cont(const mat__cont_rec_t *cont, int32_t r, mat__cont_rec_t **new_cont) {
    CHECK(IS_PTR(new_cont));

    mat_cont_holder grown;
    TRY(mat_offset_first_poly(cont, r, &grown));
    return mat_offset_first_poly(grown, sat_i32(-int64_t{r}), new_cont);
}
