// What is found wrong with contours, and hulls.
#include <gtest/gtest.h>

#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/planes.h"
#include "support/print.h"

namespace {

struct asked_t {
    uint32_t first_only = 0, size = 0, size_mode = 0;
    int32_t spike = 0, shortest = 0;
};

// One mark after the other: its kind and its point, or its box.
std::string marks_of(mat__cont_rec_t *cont, const asked_t &ask = {}) {
    uint32_t n = 9, *types = nullptr;
    mat__shape_t *marks = nullptr;
    EXPECT_EQ(mat__cont_validate_control(cont, ask.first_only, ask.size, ask.size_mode, ask.spike, ask.shortest, 0, &n,
                                         &types, &marks),
              0);
    std::ostringstream out;
    for (uint32_t i = 0; i < n; ++i) {
        out << types[i] << " at ";
        const auto &s = marks[i].s;
        if (marks[i].type == MAT_SHAPE_POINT) out << s.point << ' ';
        if (marks[i].type == MAT_SHAPE_RECT) out << s.rect.pll << "+" << s.rect.w << "x" << s.rect.h << ' ';
    }
    EXPECT_EQ(n == 0, types == nullptr && marks == nullptr);
    vez__mem_free(types, 1, "test", 1);
    vez__mem_free(marks, 1, "test", 1);
    return out.str();
}

const std::string BOARD = "0,0 0,9000 9000,9000 9000,0";
const std::string HOLE = "1000,1000 2000,1000 2000,2000 1000,2000";

TEST(cont_validate, what_is_wrong) {
    const struct {
        const char *name;
        std::string text;
        asked_t ask;
        std::string marks;
    } cases[] = {
        {"nothing", BOARD + " | " + HOLE, {}, ""},
        {"empty", "", {}, ""},
        {"islands that cross",
         BOARD + " | 8000,8000 8000,10000 10000,10000 10000,8000",
         {},
         "1 at (8000, 9000) 1 at (9000, 8000) 2 at (8000, 8000)+2000x2000 "},
        {"the first alone", BOARD + " | 8000,8000 8000,10000 10000,10000 10000,8000", {1}, "1 at (8000, 9000) "},
        {"crosses itself", "0,0 0,9000 9000,0 9000,8000", {}, "1 at (4765, 4235) "},
        {"a hole only", HOLE, {}, "3 at (1000, 1000)+1000x1000 "},
        {"a hole outside",
         BOARD + " | 11000,1000 12000,1000 12000,2000 11000,2000",
         {},
         "3 at (11000, 1000)+1000x1000 "},
        {"an island in an island",
         BOARD + " | 1000,1000 1000,2000 2000,2000 2000,1000",
         {},
         "2 at (1000, 1000)+1000x1000 "},
        {"narrow", "0,0 0,5000 50,5000 50,0", {0, 100, 0}, "4 at (0, 0)+50x5000 "},
        {"narrow, but high", "0,0 0,5000 50,5000 50,0", {0, 100, 1}, ""},
        {"narrow, but large", "0,0 0,5000 50,5000 50,0", {0, 100, 2}, ""},
        {"as large as that", "0,0 0,200 50,200 50,0", {0, 100, 2}, "4 at (0, 0)+50x200 "},
        {"a short edge", "0,0 0,9000 50,9000 9000,5000 9000,0", {0, 0, 0, 0, 100}, "8 at (25, 9000) "},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        EXPECT_EQ(marks_of(test::contour(one.text), one.ask), one.marks);
    }
    EXPECT_EQ(marks_of(test::polygon(BOARD)), "");
}

TEST(cont_validate, a_plane_of_many_holes) {
    constexpr int32_t STEP = 100000;
    int32_t size = 0;
    mat_cont_holder cont = test::plane(20000, STEP, 20000, &size);
    EXPECT_EQ(marks_of(cont), "");

    // One side of this island runs through the middle of each hole of a column, 141 of them.
    test::append(cont, test::box({10 * STEP, STEP / 2, 10 * STEP + STEP / 2, size - 1000}));
    const std::string marks = marks_of(cont);
    int32_t crossings = 0;
    for (size_t at = 0; (at = marks.find("1 at (", at)) != std::string::npos; ++at)
        ++crossings;
    EXPECT_EQ(crossings, 282);
}

TEST(cont_validate, hulls) {
    const struct {
        const char *name;
        std::vector<mat__point_t> points, hull;
    } cases[] = {
        {"a square, its centre, a point on its edge",
         {{5, 5}, {10, 10}, {0, 0}, {10, 0}, {5, 0}, {0, 10}},
         {{0, 10}, {0, 0}, {10, 0}, {10, 10}}},
        {"one point", {{3, 4}}, {{3, 4}, {3, 4}}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        mat__point_t *hull = nullptr;
        int32_t n = 0;
        ASSERT_EQ(mat__cont_points2conv_hull(one.points.data(), static_cast<int32_t>(one.points.size()), &hull, &n), 0);
        EXPECT_EQ(std::vector<mat__point_t>(hull, hull + n), one.hull);
        vez__mem_free(hull, 1, "test", 1);
    }
}

TEST(cont_validate, failing_allocations) {
    const mat_cont_holder cont =
        test::contour(BOARD + " | 8000,8000 8000,10000 10000,10000 10000,8000 | 0,0 9,0 9,9 0,9");
    test::expect_survives_failing_allocations([&] {
        uint32_t n = 0, *types = nullptr;
        mat__shape_t *marks = nullptr;
        const int32_t status = mat__cont_validate_control(cont, 0, 100, 0, 100, 100, 0, &n, &types, &marks);
        vez__mem_free(types, 1, "test", 1);
        vez__mem_free(marks, 1, "test", 1);
        return status;
    });
    const mat__point_t points[] = {{0, 0}, {1, 5}, {7, 2}};
    test::expect_survives_failing_allocations([&] {
        mat__point_t *hull = nullptr;
        int32_t n = 0;
        const int32_t status = mat__cont_points2conv_hull(points, 3, &hull, &n);
        vez__mem_free(hull, 1, "test", 1);
        return status;
    });
}

}  // namespace
