// Cell tables against a plain list of boxes.

#include <algorithm>
#include <ostream>
#include <random>
#include <set>
#include <vector>

#include <gtest/gtest.h>

#include "support/alloc_failure.h"
#include "vez/midlevel.h"

namespace {

struct box_t {
    int32_t x1, y1, x2, y2, key;
};

bool meet(const box_t &a, const box_t &b) {
    return a.x1 <= b.x2 && a.x2 >= b.x1 && a.y1 <= b.y2 && a.y2 >= b.y1;
}

// Boxes and searches of one kind: where they lie and how long their sides get.
struct load_t {
    const char *name;
    int32_t from, to, width, height;
};

void PrintTo(const load_t &load, std::ostream *out) {
    *out << load.name;
}

constexpr load_t loads[] = {
    {"small boxes on a board", -700, 800, 3, 3},
    {"crowded", 0, 12, 2, 2},
    {"long edges across", -2000, 2000, 3000, 1},
    {"long edges upwards", -2000, 2000, 1, 3000},
    {"the whole grid", -32768, 32767, 40000, 40000},
    {"sparse", -32768, 32767, 2, 2},
    {"one place", 5, 5, 0, 0},
};

class cells : public testing::TestWithParam<load_t> {
protected:
    std::mt19937 random{7};
    std::vector<box_t> held;
    int32_t id = 0;
    vez__sort_ind_list_t list = {};

    void SetUp() override {
        ASSERT_EQ(vez__2d_create(0, 0, nullptr, &id), 0);
        ASSERT_EQ(vez__sort_ind_list_construct(&list, 10, 10), 0);
    }

    void TearDown() override {
        vez__sort_ind_list_destruct(&list);
        EXPECT_EQ(vez__2d_delete(id), 0);
    }

    int32_t between(int32_t from, int32_t to) { return std::uniform_int_distribution<int32_t>(from, to)(random); }

    box_t any_box(int32_t key) {
        const load_t &load = GetParam();
        const int32_t x = between(load.from, load.to);
        const int32_t y = between(load.from, load.to);
        return {x, y, std::min(x + between(0, load.width), 32767), std::min(y + between(0, load.height), 32767), key};
    }

    void enter(const box_t &box) {
        held.push_back(box);
        ASSERT_EQ(vez__2d_update(id, box.x1, box.y1, box.x2, box.y2, box.key), 0);
    }

    void search(int32_t table, const box_t &range) {
        std::set<int32_t> keys;
        for (const box_t &box : held) {
            if (meet(box, range)) keys.insert(box.key);
        }
        ASSERT_EQ(vez__2d_find(table, range.x1, range.y1, range.x2, range.y2, 0, &list), 0);
        ASSERT_EQ(std::vector(list.ind, list.ind + list.num), std::vector(keys.begin(), keys.end()))
            << range.x1 << ' ' << range.y1 << ' ' << range.x2 << ' ' << range.y2;
    }

    void search_around(int32_t table) {
        for (int i = 0; i < 50; ++i)
            ASSERT_NO_FATAL_FAILURE(search(table, any_box(0)));
        search(table, {-32768, -32768, 32767, 32767, 0});
        search(table, {0, 3, 32767, 3, 0});
    }
};

INSTANTIATE_TEST_SUITE_P(loads, cells, testing::ValuesIn(loads), [](const auto &info) {
    std::string name = info.param.name;
    std::replace(name.begin(), name.end(), ' ', '_');
    return name;
});

TEST_P(cells, finds_what_lies_under_a_range) {
    for (const int32_t count : {1, 15, 17, 300, 3000}) {
        while (std::ssize(held) < count)
            ASSERT_NO_FATAL_FAILURE(enter(any_box(between(-50, 5000))));
        ASSERT_NO_FATAL_FAILURE(search_around(id));
    }
}

TEST_P(cells, forgets_removed_keys) {
    for (int32_t key = 0; key < 2000; ++key)
        ASSERT_NO_FATAL_FAILURE(enter(any_box(key % 1700)));
    int32_t copy = 0;
    ASSERT_EQ(vez__2d_dup(id, &copy), 0);

    const std::vector<box_t> all = held;
    for (const int32_t left : {1500, 100, 3, 0}) {
        for (int32_t key = 1699; key >= left; --key)
            ASSERT_EQ(vez__2d_remove(id, key), 0);
        std::erase_if(held, [=](const box_t &box) { return box.key >= left; });
        ASSERT_NO_FATAL_FAILURE(search_around(id));
    }
    for (int32_t key = 0; key < 300; ++key)
        ASSERT_NO_FATAL_FAILURE(enter(any_box(key)));
    ASSERT_NO_FATAL_FAILURE(search_around(id));

    held = all;
    ASSERT_NO_FATAL_FAILURE(search_around(copy));
    ASSERT_EQ(vez__2d_clear(copy), 0);
    held.clear();
    ASSERT_NO_FATAL_FAILURE(search_around(copy));
    ASSERT_EQ(vez__2d_delete(copy), 0);
    EXPECT_FALSE(vez__2d_legal_id(copy));
}

// Keys come and go while searches run, among them keys that lie under many boxes.
TEST_P(cells, stays_right_while_keys_come_and_go) {
    for (int round = 0; round < 20; ++round) {
        const int32_t most = round % 5 == 4 ? 0 : between(1, 600);
        for (int i = 0; i < 200; ++i)
            ASSERT_NO_FATAL_FAILURE(enter(any_box(between(0, 600))));
        for (int32_t key = 0; key < most; ++key) {
            ASSERT_EQ(vez__2d_remove(id, key), 0);
            std::erase_if(held, [=](const box_t &box) { return box.key == key; });
        }
        ASSERT_NO_FATAL_FAILURE(search_around(id));
    }
}

TEST(cell_tables, lose_nothing_when_memory_runs_out) {
    int32_t id = 0;
    vez__sort_ind_list_t list;
    ASSERT_EQ(vez__2d_create(0, 0, nullptr, &id), 0);
    ASSERT_EQ(vez__sort_ind_list_construct(&list, 1, 1), 0);
    const auto keys = [&] {
        EXPECT_EQ(vez__2d_find(id, -100, -100, 100, 100, 0, &list), 0);
        return testing::PrintToString(std::vector(list.ind, list.ind + list.num));
    };
    int32_t next = 0;
    const auto enter_one = [&] {
        const int32_t status = vez__2d_update(id, next % 37, next % 41, next % 37, next % 41 + 1, next);
        next += status == 0;
        return status;
    };
    while (next < 400)
        test::expect_survives_failing_allocations(enter_one);
    for (int32_t key = 300; key < next; ++key)
        EXPECT_EQ(vez__2d_remove(id, key), 0);
    ASSERT_EQ(vez__2d_find(id, 0, 0, 100, 100, 0, &list), 0);
    EXPECT_EQ(list.num, 300);

    test::expect_survives_failing_allocations(
        [&] {
            int32_t copy = 0;
            const int32_t status = vez__2d_dup(id, &copy);
            if (status != 0) return status;
            vez__sort_ind_list_t found;
            int32_t result = vez__sort_ind_list_construct(&found, 1, 1);
            if (result == 0) result = vez__2d_find(copy, 0, 0, 100, 100, 0, &found);
            if (result == 0) result = vez__2d_remove(copy, 5);
            vez__sort_ind_list_destruct(&found);
            return vez__2d_delete(copy) != 0 ? 1 : result;
        },
        keys);
    vez__sort_ind_list_destruct(&list);
    ASSERT_EQ(vez__2d_delete(id), 0);
}

}  // namespace
