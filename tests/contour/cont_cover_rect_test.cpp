// The smallest rectangle around a polygon.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kernel/base/num.h"
#include "mat/trans.h"
#include "support/contours.h"
#include "support/print.h"

namespace {

TEST(cont_cover_rect, a_rectangle_at_any_angle) {
    const struct {
        const char *text;
        double degrees, filled;
    } cases[] = {
        {"0,0 0,400000 1000000,400000 1000000,0", 0, 1},
        {"0,0 0,1000000 400000,1000000 400000,0", 90, 1},
        {"0,0 -200000,346410 666025,846410 866025,500000", 30, 1},
        {"0,0 4295,19533 1957639,-409937 1953345,-429471", 167.6, 1},
        {"0,0 1200000,600000 900000,1200000 -300000,600000", 26.56, 1},  // a hole polygon alone
        {"0,0 0,1 1,1 1,0", 0, 0},                                       // hardly more than a point
        {"0,0 0,400 1000,400 1000,0 | 2000,0 2000,400 3000,400 3000,0", 0, 0},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.text);
        mat__trans_t trans;
        double filled = 9;
        ASSERT_EQ(mat__cont_cover_rect_dir(test::contour(one.text), &trans, &filled), 0);
        EXPECT_NEAR(filled, one.filled, 0.002);
        if (one.filled == 0) {
            EXPECT_EQ(trans.angle, 0);
            continue;
        }
        EXPECT_EQ(trans.angle, -1);
        EXPECT_NEAR(trans.sin, std::sin(one.degrees * MAT_PI / 180), 0.002);
        EXPECT_NEAR(trans.cos, std::cos(one.degrees * MAT_PI / 180), 0.002);
        EXPECT_NEAR(trans.sin, std::sin(trans.radians), 1e-12);
        EXPECT_NEAR(trans.cos, std::cos(trans.radians), 1e-12);
    }
}

// Under the transformation the rectangle lies along the axes: its box is filled as much as was said.
TEST(cont_cover_rect, the_transformation_leads_into_its_frame) {
    std::mt19937 random(7);
    for (int32_t i = 0; i < 500; ++i) {
        const double fi = random() % 1000 * MAT_PI / 1000;
        const int32_t w = 100000 + static_cast<int32_t>(random() % 1000000), h = 5000;
        std::ostringstream text;
        const double corners[][2] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        for (const auto &[u, v] : corners) {
            text << std::lround(u * w * std::cos(fi) - v * h * std::sin(fi)) << ','
                 << std::lround(u * w * std::sin(fi) + v * h * std::cos(fi)) << ' ';
        }
        mat_cont_holder cont = test::contour(text.str());
        mat__trans_t trans;
        double filled = 0, area = 0;
        ASSERT_EQ(mat__cont_cover_rect_dir(cont, &trans, &filled), 0);
        ASSERT_EQ(mat__cont_calc_area(cont, &area), 0);
        ASSERT_EQ(mat__cont_trans(cont, &trans), 0);
        const mat__limits_t &box = cont[1].e.lim.limits;
        EXPECT_NEAR(area / ((double(box.x_max) - box.x_min) * (double(box.y_max) - box.y_min)), filled, 0.001)
            << text.str();
        EXPECT_GT(filled, 0.998) << text.str();
    }
}

}  // namespace
