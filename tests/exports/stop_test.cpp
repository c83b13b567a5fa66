// The host stops an operation at each of its reports in turn. The table holds the operations that open progress frames,
// and those that are built on them and might mistake a stop for a failed attempt.

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "support/contours.h"
// The header above names the module for those below.
#include "drawing/pline/pline.h"
#include "kernel/base/progress.h"
#include "mat/mat.h"
#include "support/leaks.h"
#include "support/shapes.h"

namespace {

using test::MM;

// Counts the reports, and answers one of them with a request to stop. Every second such request is an exception.
class display_t : mat_no_copy {
public:
    // Reports are numbered from 0, so -1 equals none of them.
    static constexpr int32_t NEVER = -1;
    // Also the number of the next report, since `show` compares it before counting up.
    int32_t reports = 0;
    // `done` follows every report, while `done_at_stop` keeps the part at the request to stop and
    // stays 0 if none was made.
    double done = 0, done_at_stop = 0;

    // Registers its own address, so the object must stay where it is. The destructor clears the
    // display instead of restoring an earlier one, so a second display made meanwhile leaves the
    // first one deaf.
    explicit display_t(int32_t stopping_report) : stop_at(stopping_report) { vez__com_set_display(show, this); }
    ~display_t() { vez__com_set_display(nullptr, nullptr); }

private:
    // Asks for one stop only. With stop_at 3, reports 0, 1 and 2 get 0, the fourth throws, and any
    // later one gets 0 again, so an operation that overlooks the stop runs on to its end and is
    // found out.
    static int32_t show(void *context, const char *, double part) {
        display_t &display = *static_cast<display_t *>(context);
        display.done = part;
        if (display.reports++ != display.stop_at) return 0;
        display.done_at_stop = part;
        if (display.stop_at % 2) throw display.stop_at;
        return 1;
    }
    int32_t stop_at;
};

// A new frame runs from 0 to 1 only when no other is open around it and the display is not frozen.
bool progress_is_idle() {
    // Made before the frame, and so destroyed after it, which keeps the display registered for as
    // long as the frame lives.
    const display_t display(display_t::NEVER);
    mat_progress progress("probe", 1);
    // One of two steps is done, so an idle state gives exactly two reports, the last of them at 1
    // / 2 = 0.5.
    return progress.open(2) == 0 && progress.advance(1) == 0 && display.reports == 2 && display.done == 0.5;
}

bool is_stop(int32_t status) {
    // Each module has a stop code of its own, and an operation may pass on that of a module it is
    // built on, so any of them will do.
    constexpr int32_t STOPS[] = {MAT_CONT_ERR_STOPPED,  MAT_FILL_ERR_STOPPED,     MAT_FOPT_ERR_STOPPED,
                                 MAT_SORT_ERR_STOPPED,  MAT_PLINE_ERR_STOPPED,    MAT_BLAZE_ERR_STOPPED,
                                 MAT_DCONT_ERR_STOPPED, MAT_DECOMPOSE_ERR_STOPPED};
    return std::ranges::find(STOPS, status) != std::end(STOPS);
}

// ---- The operations: each frees what it gets, and describes it in `result` ----

using run_t = std::function<int32_t(std::string &result)>;

// Two islands, of which the first has a round and a square hole.
const std::string PLATES = test::square(0, 0, 2 * MM) + " | 300000,200000<200000,200000 | " +
                           test::hole(MM, MM, MM / 2) + " | " + test::square(3 * MM, 0, MM);
// The second and the fourth side cross near 457143,171429, which leaves two lobes of unequal size.
const std::string BOW_TIE = "0,0 0,400000 800000,0 800000,300000";

// The sides of a square, out of order. One corner has a gap of `gap` units.
std::vector<mat__shape_t> loose_edges(int32_t gap, int32_t half_width = 0) {
    // The third side runs from c to b, against the round of the others, so chaining has to cope
    // with a reversed edge. The last side ends at gap,0 instead of a: with a gap of 500 the corner
    // is open by 500 units, with 0 it is shut.
    const mat__point_t a = {0, 0}, b = {0, 9 * MM}, c = {9 * MM, 9 * MM}, d = {9 * MM, 0};
    return {test::line(a, b, half_width), test::line(c, d, half_width), test::line(c, b, half_width),
            test::line(d, {gap, 0}, half_width)};
}

// An operation that makes a contour, or replaces the one that it is given.
run_t on_contour(std::string text, std::function<int32_t(mat__cont_rec_t **cont, uint8_t *ok)> change) {
    // Captures by value, since the returned function outlives this call. Each run builds a new
    // contour from the text, so a stopped run cannot spoil the input of the next. An empty text
    // gives an empty holder, for operations that make their contour.
    return [=](std::string &result) {
        mat_cont_holder cont = text.empty() ? mat_cont_holder() : test::contour(text);
        uint8_t ok = 0;
        const int32_t status = change(&cont, &ok);
        // The flag goes into the text, so that a run which returns the right contour with the
        // wrong flag still differs from the whole one.
        if (cont) result = test::text_of(cont) + (ok ? " ok" : "");
        return status;
    };
}

run_t fill_by(int32_t method) {
    return [=](std::string &result) {
        mat__fill_setup_t setup;
        mat__fill_default_setup(&setup, 0);
        // Must follow the default setup, which would overwrite it.
        setup.method = method;
        mat__fill_lines_t lines;
        mat__fill_construct(&lines, 10);
        const int32_t status = mat__fill_contour(test::contour(PLATES), &lines, &setup);
        result = std::to_string(lines.num);
        // Runs after a stop as well, so lines made before it do not count as left behind.
        mat__fill_destruct(&lines);
        return status;
    };
}

run_t into_pieces(std::function<int32_t(const mat__cont_rec_t *, mat__poly_list_t *)> split) {
    return [=](std::string &result) {
        mat_poly_list_holder pieces;
        // The status is kept instead of returned at once, and the holder frees the pieces on every
        // way out.
        const int32_t status = split(test::contour(PLATES), &pieces);
        for (const mat__cont_rec_t *piece : std::span(pieces.polys, pieces.num))
            result += test::text_of(piece) + "\n";
        return status;
    };
}

int32_t fill_decompose(std::string &result) {
    mat__fill_poly_list_t pieces = {};
    const int32_t status = mat__fill_decompose(test::contour(PLATES), 0, 0, &pieces);
    result = std::to_string(pieces.num);
    // The count is read before this, as the list is given up here whether or not the call
    // succeeded.
    mat__fill_free_poly_list(&pieces, 1);
    return status;
}

int32_t net_with_borders(std::string &result) {
    mat__shape_t line = test::line({0, 0}, {MM / 4, MM / 4}, MM / 50);
    const mat__pat_t pattern = {&line, 1, MM / 4, MM / 4};
    const mat__pat_const_t options = {1000, 1000, MM / 20, MM / 20, 1, 0, {}};
    mat__shape_t *lines = nullptr, *borders = nullptr;
    int32_t num_lines = 0, num_borders = 0;
    // The arrays are freed below only after a success. After a stop mat__pat must have freed its
    // own, or the test finds the blocks still held.
    TRY(mat__pat(test::contour(PLATES), &pattern, &options, &lines, &num_lines, &borders, &num_borders, nullptr));
    result = std::to_string(num_lines) + " " + std::to_string(num_borders);
    // Each border owns a contour, which must go before the array that holds the only pointer to
    // it.
    for (const mat__shape_t &border : std::span(borders, num_borders))
        mat__cont_free(border.s.cont);
    for (mat__shape_t *array : {lines, borders})
        vez__mem_free(array, 1, MAT_MODULE, __LINE__);
    return 0;
}

int32_t chain_and_join(std::string &result) {
    // The gap of 500 is smaller than the 1000 given to the join below.
    std::vector<mat__shape_t> edges = loose_edges(500);
    mat_pline_set_holder set;
    TRY(mat__pline_edges2plines(edges.data(), nullptr, 4, 0, &set, nullptr));
    TRY(mat__pline_join_set(&set, 0, 1000, 0, 1));
    result = std::to_string(set.num);
    return 0;
}

run_t outline(int32_t gap, int32_t rounds) {
    return [=](std::string &result) {
        std::vector<mat__shape_t> edges = loose_edges(gap);
        // Starts as zeros, so that the type tells below whether a contour was made at all. The
        // holder then takes that contour over and frees it once it is described.
        mat__shape_t shape = {};
        const int32_t status = mat__util_shapes_to_outline(edges.data(), 4, 1000, 0, rounds, 0, &shape);
        if (shape.type == MAT_SHAPE_CONT) result = test::text_of(mat_cont_holder(shape.s.cont));
        return status;
    };
}

// Has the form that on_contour expects. It starts from an empty holder and leaves the flag alone,
// so its text never ends in "ok".
int32_t raster_union(mat__cont_rec_t **result, uint8_t *) {
    mat__cop_shape_t discs[] = {{test::circle({0, 0}, 40000), MAT_COP_OP_UNION},
                                {test::circle({50000, 0}, 40000), MAT_COP_OP_UNION}};
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    setup.method = MAT_COP_METHOD_BLAZE;
    return mat__cop_do(discs, 2, result, &setup);
}

int32_t families(std::string &result) {
    uint32_t handle = 0;
    // The only early return, taken before there is anything to free. From here on the status is
    // kept, so that both the result and the handle are freed after a stop too.
    TRY(mat__sort_init(&handle));
    for (uint32_t i = 0; i < 3; ++i) {
        // The first of three pads in a row has the key 7 and the other two have none.
        const mat__sort_shape_t pad = {i, i == 0 ? 7u : MAT_SORT_NO_KEY, test::circle({int32_t(i) * MM, 0}, 5000), 0};
        mat__sort_shape(handle, 0, &pad);
    }
    mat__sort_family_t *found = nullptr;
    int32_t count = 0;
    const int32_t status = mat__sort_process(handle, 0, 0, 0, &found, &count, MAT_SORT_MODE_ANY_ID);
    // found[0] exists only if the count is positive, which a stopped run need not reach.
    if (count > 0) result = std::to_string(found[0].num_groups);
    mat__sort_res_free(&found, &count);
    mat__sort_free(handle);
    return status;
}

int32_t verified_slivers(std::string &result) {
    mat__sliver_param_t param = {MAT_SLIVER_FIND_AREAS, MAT_SLIVER_DIFF_NET_IGNORE, MM / 10, MM / 10, 3000, 0, 0, 3};
    // A square with a slot from the top edge down to y = 100000, between x = 400000 and 420000:
    // 20000 wide and 700000 deep.
    mat_cont_holder slit = test::contour("0,0 0,800000 400000,800000 400000,100000 420000,100000 420000,800000 "
                                         "800000,800000 800000,0");
    mat__sliver_list_t slivers = {};
    const int32_t status = mat__sliver(&slit, 1, &param, &slivers, nullptr);
    result = std::to_string(slivers.count);
    // Both arrays of the list are the caller's to free, and this happens for every status.
    vez__mem_free(slivers.arr, 1, MAT_MODULE, __LINE__);
    vez__mem_free(slivers.dist, 1, MAT_MODULE, __LINE__);
    return status;
}

struct operation_t {
    const char *name;
    run_t run;
    bool may_go_on = false;  // Its header says that a stop need not end it.
    // The default 0 excuses nothing, because the test compares it only with a status that is not
    // 0.
    int32_t failure = 0;     // It reports a stop as this failure.
};

// Lets the test framework print a parameter by its name instead of as raw bytes. It must stay in
// the namespace of operation_t to be found.
std::ostream &operator<<(std::ostream &out, const operation_t &operation) {
    return out << operation.name;
}

std::vector<operation_t> operations() {
    using cont_p = mat__cont_rec_t **;
    using list_p = mat__poly_list_t *;
    // The names become parts of test names, so they must be unique and made of letters, digits and
    // underscores. The two outlines differ in their gap: 500 lies within the 1000 that `outline`
    // passes on, and 20000 far beyond it.
    return {
        {"enlarge", on_contour(PLATES, [](cont_p c, uint8_t *ok) { return mat__cont_enlarge(c, 9000, ok); })},
        {"stretch", on_contour(PLATES, [](cont_p c, uint8_t *ok) { return mat__cont_stretch(c, 9000, 0, ok); })},
        {"raster_union", on_contour("", raster_union)},
        {"blaze_clean", on_contour(BOW_TIE, [](cont_p c, uint8_t *) { return mat__blaze_clean(c, 10160); })},
        {"sip_fix_tol", on_contour(BOW_TIE, [](cont_p c, uint8_t *ok) { return mat__sip_fix_tol(c, 10160, ok); })},
        {"sip_fix_by_enlarge",
         on_contour(PLATES, [](cont_p c, uint8_t *ok) { return mat__sip_fix_by_enlarge(c, 0, ok); })},
        {"sip_fix_suit",
         on_contour(test::square(0, 0, 20000),
                    [](cont_p c, uint8_t *ok) { return mat__sip_fix_suit(c, nullptr, ok, nullptr); }),
         true},
        {"util_sip_fix", on_contour(BOW_TIE, [](cont_p c, uint8_t *ok) { return mat__util_sip_fix(c, ok); })},
        {"chain_and_join", chain_and_join},
        {"outline_by_chaining", outline(500, 1)},
        {"outline_by_joining", outline(20000, 5)},
        {"rout2prf",
         on_contour("",
                    [](cont_p c, uint8_t *) { return mat__util_rout2prf(loose_edges(MM, MM / 4).data(), 4, MM, c); })},
        {"own_fill", fill_by(MAT_FILL_METHOD_OWN)},
        {"onion", fill_by(MAT_FILL_METHOD_ONION)},
        {"fill_decompose", fill_decompose},
        {"net_with_borders", net_with_borders, false, MAT_PAT_ERR_ARGUMENT},
        {"decompose_controlled",
         into_pieces([](auto *cont, list_p list) { return mat__decompose_controlled(cont, 5000, 0, 1, 0, list); })},
        {"decompose_overlap",
         into_pieces([](auto *cont, list_p list) { return mat__decompose_overlap(cont, 5000, 0, list); })},
        {"decompose_convex",
         into_pieces([](auto *cont, list_p list) { return mat__decompose_convex(cont, 6, 0, list); })},
        {"families", families},
        {"verified_slivers", verified_slivers, true},
    };
}

class stop : public testing::TestWithParam<operation_t> {};

// A run without a stop gives the expected text and the number of reports. The operation is then
// run again for each chosen report, and once more at the end. Nothing here catches the exception
// of an odd report, so the operation itself must turn it into a status.
TEST_P(stop, ends_the_operation_and_leaves_nothing_behind) {
    const auto &[name, run, may_go_on, failure] = GetParam();
    std::string whole;
    int32_t reports;
    {
        // The block ends the display before the loop makes its own, whose registration this
        // destructor would otherwise clear at a later point.
        const display_t display(display_t::NEVER);
        ASSERT_EQ(run(whole), 0);
        reports = display.reports;
    }
    // Without a report the loop would not run once, and the test would pass without having stopped
    // anything.
    ASSERT_GT(reports, 0);

    // Each of the first reports, and ever fewer of the rest.
    for (int32_t report = 0; report < reports; report += 1 + report / 30) {
        // The step uses integer division: reports 0 to 30 are all taken, then 32, 34 and so on to
        // 60, then 63.
        SCOPED_TRACE("stopped at report " + std::to_string(report) + " of " + std::to_string(reports));
        const test::held_t held = test::held_blocks();
        std::string result;
        const display_t display(report);
        const int32_t status = run(result);
        if (status == 0) {
            // A stop at the last report, with the part at 1, comes when all is done, so success is
            // right there. In either case the result must then be the whole one, not a part passed
            // off as complete.
            ASSERT_TRUE(may_go_on || display.done_at_stop == 1) << "The stop was ignored with work left.";
            ASSERT_EQ(result, whole);
        } else {
            ASSERT_TRUE(is_stop(status) || status == failure) << status;
        }
        // A frame left open by the stop would distort the progress of every later operation. The
        // probe registers a display of its own and leaves none, so it has to come after the run.
        ASSERT_TRUE(progress_is_idle());
        ASSERT_EQ(test::held_beyond(held), "");
    }

    // By now no display is registered. This run shows that the stops left no lasting state that
    // changes a later result.
    std::string again;
    EXPECT_EQ(run(again), 0);
    EXPECT_EQ(again, whole);
}

INSTANTIATE_TEST_SUITE_P(host, stop, testing::ValuesIn(operations()), [](const auto &row) { return row.param.name; });

}  // namespace
