// Tangent snapping. It is decided once for a process, so each case runs in one of its own.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "kernel/int/int.h"
#include "mat/cop.h"
#include "support/environment.h"

namespace {

// Ends the process with 10 x the number of points where a segment meets a circle of radius 1000, and 1 more when they
// touch; 100 more when a snapped point is not where it belongs or was not counted.
[[noreturn]] void meet_and_exit(const char *engine, const char *tol, double dist) {
    test::set_environment("TEST_NEW_CONTOURIZE", engine);
    test::set_environment("MAX_TANGENT_TOL_PIX", tol);
    mat__cop_init();
    mat__int_debug_reset_tangent_info();

    mat__ip_t ip = {};
    mat__int_construct(&ip, 2);
    // A slope of 3 to 4 that passes the centre at `dist`; its foot lies at (-0.6, 0.8) x dist.
    const mat__dseg_t seg = {{7 - 0.6 * dist - 4000, 500 + 0.8 * dist - 3000},
                             {7 - 0.6 * dist + 4000, 500 + 0.8 * dist + 3000}};
    const mat__dcircle_t circle = {{7, 500}, 1000};
    if (mat_int_dseg2dcircle(seg, circle, ip, 0) != 0) std::exit(99);

    int32_t snaps, off_by_1;
    mat__int_debug_get_tangent_info(&snaps, &off_by_1, nullptr, nullptr);
    const bool snapped = snaps == 1 && off_by_1 == 1;  // without snapping there is no touch at these distances
    const bool right = std::fabs(ip.dpt[0].x - (7 - 0.6 * (1000 + dist) / 2)) < 1e-6 &&
                       std::fabs(ip.dpt[0].y - (500 + 0.8 * (1000 + dist) / 2)) < 1e-6;
    std::exit(ip.num * 10 + ip.tangent + (ip.tangent && !(snapped && right) ? 100 : 0));
}

TEST(meet_tangent_death, snaps_within_the_tolerance_of_the_environment) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const struct {
        const char *engine, *tol;
        double dist;
        int code;
    } cases[] = {
        {"NO", "0.3", 1000.25, 11}, {"no", "0.3", 999.75, 11}, {"NO", "0.3", 1000.5, 0},   {"NO", "0.3", 999.5, 20},
        {"NO", "", 999.75, 20},     {"NO", "2.0", 999.75, 20}, {"NO", "1e-7", 999.75, 20}, {"YES", "0.3", 999.75, 20},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.tol);
        EXPECT_EXIT(meet_and_exit(c.engine, c.tol, c.dist), testing::ExitedWithCode(c.code), "");
    }
}

}  // namespace
