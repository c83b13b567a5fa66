// Families: planted copies are found and incomplete ones are not; tolerances, id modes, templates and failures.
#include "mat/sort.h"

#include <gtest/gtest.h>

#include "support/alloc_failure.h"
#include "support/drills.h"
#include "support/print.h"
#include "support/stop.h"

namespace {

using shapes_t = std::vector<mat__sort_shape_t>;
using ids_t = std::vector<std::vector<uint32_t>>;
constexpr uint32_t FREE = MAT_SORT_NO_KEY;

struct family_search_t : mat_no_copy {
    uint32_t handle = 0;
    mat__sort_family_t *families = nullptr;
    int32_t count = 0, status = 0;

    explicit family_search_t(const shapes_t &shapes) {
        status = mat__sort_init(&handle);
        for (size_t i = 0; i < shapes.size() && status == 0; ++i)
            status = mat__sort_shape(handle, 0, &shapes[i]);
    }
    ~family_search_t() {
        mat__sort_res_free(&families, &count);
        if (status == 0) mat__sort_free(handle);
    }
    int32_t process(int32_t tol = 0, int32_t pos_tol = 0, uint32_t mode = MAT_SORT_MODE_ANY_ID) {
        mat__sort_res_free(&families, &count);
        return status ? status : mat__sort_process(handle, tol, pos_tol, 0, &families, &count, mode);
    }
    ids_t copies(int32_t family) const {
        ids_t ids;
        for (int32_t k = 0; k < families[family].num_groups; ++k) {
            const mat__sort_group_t &group = families[family].groups[k];
            ids.emplace_back(group.keys, group.keys + group.num_keys);
        }
        return ids;
    }
};

// A part with each kind of shape, whose ids fall from left to right. Its strokes may be drawn backwards.
void plant(shapes_t &shapes, mat__point_t at, uint32_t key, uint32_t id, uint8_t flag, bool backwards = false) {
    const auto p = [&](int32_t x, int32_t y) { return mat__point_t{at.x + x, at.y + y}; };
    shapes.push_back({id + 4, key, test::circle(p(0, 0), 30), 0});
    shapes.push_back({id + 3, key, test::square(p(100, -50), 30), flag});
    shapes.push_back(
        {id + 2, key, backwards ? test::line(p(260, 90), p(200, 10), 5) : test::line(p(200, 10), p(260, 90), 5), 0});
    shapes.push_back({id + 1, key,
                      backwards ? test::arc(p(350, 50), p(300, 0), p(350, 0), false, 5)
                                : test::arc(p(300, 0), p(350, 50), p(350, 0), true, 5),
                      flag});
    const mat__point_t on_ring = backwards ? p(400, 20) : p(380, 0);
    shapes.push_back({id, key, test::arc(on_ring, on_ring, p(400, 0), true, 5), 0});
}

TEST(families, finds_planted_copies_but_no_incomplete_ones) {
    for (const uint8_t flag : {0, 1}) {
        shapes_t shapes = {{1, 9, test::circle({5, 5}, 77), 0}, {2, 3, test::rect({0, 0}, 9, 9), 0}};
        plant(shapes, {-7000, 300}, 7, 10, flag);
        const test::points_t places = test::scattered(90, 1000 * test::MIL);
        for (uint32_t i = 0; i < places.size(); ++i) {
            plant(shapes, places[i], FREE, 100 + 10 * i, flag, i % 2);
            if (i % 3 == 1) shapes.erase(shapes.end() - 1 - i % 5);
            if (i % 3 == 2) shapes[shapes.size() - 1 - i % 5].flag ^= 1;
        }

        family_search_t search(shapes);
        ASSERT_EQ(search.process(), 0);
        ASSERT_EQ(search.count, 2);
        EXPECT_EQ(search.families[1].num_groups + search.families[1].num_shapes + search.families[1].filled, 0);
        const mat__sort_family_t &family = search.families[0];
        ASSERT_EQ(family.num_groups, 30);
        for (uint32_t k = 0; k < 30; ++k) {
            const mat__sort_group_t &group = family.groups[k];
            const uint32_t id = group.keys[4];
            EXPECT_EQ(search.copies(0)[k], (std::vector{id + 4, id + 3, id + 2, id + 1, id}));
            EXPECT_EQ((mat__point_t{group.x, group.y}), places[(id - 100) / 10]);
            EXPECT_EQ(group.key, 10 + k);
        }

        ASSERT_EQ(family.num_shapes, 5);
        const mat__sort_shape_t &arc = family.shapes[flag ? 1 : 3];
        const mat__shape_t expected = test::arc({300, 0}, {350, 50}, {350, 0}, true, 5);
        EXPECT_EQ(std::memcmp(&arc.shape.s, &expected.s, sizeof expected.s), 0);
        EXPECT_EQ(std::tuple(arc.id, arc.key, arc.flag), std::tuple(family.groups[0].keys[3], 10u, flag ? 255 : 0));
    }
}

TEST(families, follows_tolerances_and_id_modes) {
    const auto pad = [](uint32_t id, int32_t x, int32_t y, int32_t r, uint32_t key = FREE) {
        return mat__sort_shape_t{id, key, test::circle({x, y}, r), 0};
    };
    const struct {
        const char *name;
        shapes_t free;
        int32_t tol, pos_tol;
        uint32_t mode;
        ids_t copies;
    } cases[] = {
        {"within both", {pad(1, 500, 0, 12), pad(2, 497, 103, 18)}, 2, 3, 0, {{2, 1}}},
        {"too large", {pad(1, 500, 0, 13), pad(2, 500, 100, 20)}, 2, 3, 0, {}},
        {"too far", {pad(1, 500, 0, 10), pad(2, 500, 104, 20)}, 2, 3, 0, {}},
        {"the nearest", {pad(1, 500, 0, 10), pad(2, 498, 101, 20), pad(3, 501, 101, 21)}, 2, 3, 0, {{1, 3}}},
        {"the first of a tie", {pad(1, 500, 0, 10), pad(2, 502, 100, 20), pad(3, 501, 101, 21)}, 2, 3, 0, {{1, 3}}},
        {"a shape serves once", {pad(1, 500, 0, 10), pad(2, 501, 0, 10), pad(3, 500, 100, 20)}, 0, 3, 0, {{1, 3}}},
        {"ids shifted up", {pad(70, 500, 0, 10), pad(71, 500, 100, 20)}, 0, 0, 1, {{70, 71}}},
        {"ids shifted down", {pad(30, 500, 0, 10), pad(31, 500, 100, 20)}, 0, 0, 1, {{30, 31}}},
        {"ids out of step", {pad(70, 500, 0, 10), pad(72, 500, 100, 20)}, 0, 0, 1, {}},
        {"another mode", {pad(70, 500, 0, 10), pad(71, 500, 100, 20)}, 0, 0, 2, {}},
    };
    for (const auto &c : cases) {
        shapes_t shapes = c.free;
        shapes.insert(shapes.end(), {pad(50, 0, 0, 10, 1), pad(51, 0, 100, 20, 1)});
        family_search_t search(shapes);
        ASSERT_EQ(search.process(c.tol, c.pos_tol, c.mode), 0);
        EXPECT_EQ(search.copies(0), c.copies) << c.name;
    }
}

shapes_t part_with_one_copy() {
    shapes_t shapes;
    plant(shapes, {0, 0}, 1, 10, 1);
    plant(shapes, {900, 900}, FREE, 20, 1);
    return shapes;
}

TEST(families, can_be_processed_again_after_a_stop) {
    family_search_t search(part_with_one_copy());
    EXPECT_EQ(test::asked_to_stop([&] { return search.process(); }, 0.85), MAT_SORT_ERR_STOPPED);
    ASSERT_EQ(search.process(), 0);
    EXPECT_EQ(search.copies(0).size(), 1u);
    ASSERT_EQ(search.process(), 0);
    EXPECT_EQ(search.count, 0);
}

TEST(families, reuses_closed_handles_and_refuses_them_meanwhile) {
    const family_search_t other({});
    const uint32_t closed = family_search_t({}).handle;
    EXPECT_NE(closed, other.handle);
    for (const uint32_t handle : {closed, 0u, 29999u})
        EXPECT_EQ(mat__sort_free(handle), MAT_SORT_ERR_ARGUMENT);
    EXPECT_EQ(family_search_t({}).handle, closed);
}

TEST(families, survives_failing_allocations) {
    const shapes_t shapes = part_with_one_copy();
    test::expect_survives_failing_allocations([&] { return family_search_t(shapes).process(1, 1); });
}

// The progress function of a host that looks for other families, and gives up the search under way at last.
TEST(families, searches_may_be_opened_and_freed_while_one_runs) {
    shapes_t shapes;
    for (uint32_t i = 0; i < 50; ++i)
        plant(shapes, {int32_t(i) * 5000, 0}, i == 0 ? 7 : FREE, 10 * i, 0);
    static std::vector<std::unique_ptr<family_search_t>> others;
    static uint32_t running;
    family_search_t search(shapes);
    running = search.handle;
    vez__com_set_display(
        [](void *given, const char *, double) -> int32_t {
            if (others.size() == 8) return 0;
            others.push_back(std::make_unique<family_search_t>(*static_cast<shapes_t *>(given)));
            if (others.size() == 8) mat__sort_free(running);
            return others.back()->status;
        },
        &shapes);
    EXPECT_EQ(search.process(), 0);
    vez__com_set_display(nullptr, nullptr);
    EXPECT_EQ(search.families[0].num_groups, 49);
    EXPECT_EQ(others.size(), 8);
    others.clear();
}

}  // namespace
