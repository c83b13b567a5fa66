#include <gtest/gtest.h>

#include "support/alloc_failure.h"
#include "support/contours.h"
// The support headers come first: they name the module.
#include "mat/fill.h"
#include "mat/query.h"

TEST(fill_ellipse, covers_the_ellipse_and_no_more) {
    constexpr int32_t TOLERANCE = 1000, MAX_STRAY = 10;
    for (const auto &[w, h] : {std::pair{200000, 100000}, {400000, 1200000}, {300000, 300000}, {900000, 800000}}) {
        mat_cont_holder covered;
        ASSERT_EQ(mat__fill_ellipse(w, h, TOLERANCE, nullptr, &covered), 0) << w << " by " << h;
        for (double angle = 0; angle < 2 * MAT_PI; angle += 0.01) {
            const auto is_covered = [&, a = w / 2, b = h / 2](int32_t beyond) {
                const mat__point_t p = round_point({(a + beyond) * std::cos(angle), (b + beyond) * std::sin(angle)});
                int32_t inside = 0;
                EXPECT_EQ(mat__query_point_in_cont(covered, &p, &inside), 0);
                return inside != 0;
            };
            ASSERT_TRUE(is_covered(-TOLERANCE) && !is_covered(MAX_STRAY)) << w << " by " << h << " at " << angle;
        }
    }
}

TEST(fill_ellipse, first_strokes_and_failures) {
    mat__fill_lines_t strokes;
    ASSERT_EQ(mat__fill_ellipse(200000, 100000, 1000, &strokes, nullptr), 0);
    EXPECT_EQ(strokes.lines[0].pe.x, 75000);
    EXPECT_EQ(strokes.lines[0].w.r, 25000u);
    EXPECT_EQ(strokes.lines[1].w.r, 50000u);
    mat__fill_destruct(&strokes);

    EXPECT_EQ(mat__fill_ellipse(200000, 2000, 1000, nullptr, nullptr), MAT_FILL_ERR_ARGUMENT);
    test::expect_survives_failing_allocations([] { return mat__fill_ellipse(200000, 100000, 1000, nullptr, nullptr); });
}
