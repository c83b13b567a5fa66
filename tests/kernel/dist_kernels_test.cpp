// Distances of points, segments, curves and circles: the tables name the cases that a change could tip over.
#include <gtest/gtest.h>

#include "kernel/dist/dist.h"
#include "support/shapes.h"

namespace {

struct result {
    int32_t status = 0;
    mat__point_t p1 = {-77, -77}, p2 = {-77, -77};
    int32_t dist = -77, intersect = 0, inclusion = 0;
    bool operator==(const result &o) const {
        return status == o.status && same_point(p1, o.p1) && same_point(p2, o.p2) && dist == o.dist &&
               intersect == o.intersect && inclusion == o.inclusion;
    }
};

std::ostream &operator<<(std::ostream &out, const result &r) {
    return out << "status " << r.status << " (" << r.p1.x << ',' << r.p1.y << ") (" << r.p2.x << ',' << r.p2.y
               << ") dist " << r.dist << " intersect " << r.intersect << " inclusion " << r.inclusion;
}

// Runs a kernel on a record whose points and distance show whether they have been written.
template <class Kernel, class... Args>
result run(Kernel &&kernel, const Args &...args) {
    mat__dist_t d = {{-77, -77}, {-77, -77}, -77, 0, MAT_DIST_INC_NONE};
    const int32_t status = kernel(args..., d);
    return {status, d.ps, d.pe, d.dist, d.intersect, d.inclusion};
}

struct measure_kernels : testing::Test {
    void SetUp() override { ASSERT_EQ(mat_dist_init_statics(), 0); }
};

constexpr int32_t IN = MAT_DIST_INC_1_IN_2;

TEST_F(measure_kernels, point_and_segment) {
    const struct {
        const char *what;
        mat__point_t p;
        mat__seg_t seg;
        mat__point_t q;
        int32_t dist;
    } cases[] = {
        {"a segment of no length", {3, 4}, {{0, 0}, {0, 0}}, {0, 0}, 5},
        {"beside a vertical one", {-4, 10}, {{3, 20}, {3, 0}}, {3, 10}, 7},
        {"below a vertical one", {0, -4}, {{3, 20}, {3, 0}}, {3, 0}, 5},
        {"beside a horizontal one, level with its end", {10, 5}, {{10, 0}, {-10, 0}}, {10, 0}, 5},
        {"right of a horizontal one", {13, 4}, {{10, 0}, {-10, 0}}, {10, 0}, 5},
        {"the foot on a slanted one", {0, 10}, {{0, 0}, {10, 10}}, {5, 5}, 7},
        {"beyond a slanted one's start", {-3, -4}, {{0, 0}, {10, 10}}, {0, 0}, 5},
        {"one that is almost flat, far from the origin",
         {100000000, 7},
         {{-200000000, 0}, {200000000, 1}},
         {100000000, 1},
         6},
        {"across all coordinates",
         {INT32_MIN, 0},
         {{INT32_MAX, INT32_MIN}, {INT32_MAX, INT32_MAX}},
         {INT32_MAX, 0},
         INT32_MAX},
    };
    for (const auto &c : cases) {
        result r;
        r.status = mat__dist_pt2seg(&c.p, &c.seg, &r.p2, &r.dist);
        EXPECT_EQ(r, (result{0, r.p1, c.q, c.dist})) << c.what;
    }
}

TEST_F(measure_kernels, point_and_box) {
    const mat__rect_t box = {{0, 0}, 100, 60};
    const struct {
        const char *what;
        mat__point_t p, q;
        int32_t dist, inclusion;
    } cases[] = {
        {"below left", {-3, -4}, {0, 0}, 5, 0},
        {"above", {50, 70}, {50, 60}, 10, 0},
        {"right", {110, 60}, {100, 60}, 10, 0},
        {"on a side", {50, 0}, {50, 0}, 0, 0},
        {"inside, as near to the left as to the bottom", {10, 10}, {0, 10}, -10, IN},
        {"inside, near the top", {90, 55}, {90, 60}, -5, IN},
    };
    for (const auto &c : cases) {
        const mat__dist_t d = mat_dist_pt2rect(c.p, box);
        EXPECT_EQ((result{0, d.ps, d.pe, d.dist, d.intersect, d.inclusion}),
                  (result{0, c.p, c.q, c.dist, 0, c.inclusion}))
            << c.what;
    }
}

// Between its ends an arc and its stroke are measured alike; a tie of the ends and the rounding differ.
TEST_F(measure_kernels, point_and_round_shapes) {
    const mat__arc_t arc = {{100, 0}, {-100, 0}, {0, 0}, {}, {MAT_CAP_ROUND, 0}};  // the upper half, counter-clockwise
    const mat__arc_t stroke = {{100, 0}, {-100, 0}, {0, 0}, {}, {MAT_CAP_ROUND, 10}};
    const mat__circle_t disc = {{0, 0}, 100};
    const mat__curve_t &curve = reinterpret_cast<const mat__curve_t &>(arc);
    const mat__point_t below = {0, -89}, above = {0, 130}, on_line = {0, 95}, middle = {0, 0}, edge = {60, 80};
    const struct {
        const char *what;
        int kind;  // 0 curve, 1 arc, 2 circle
        const void *shape;
        mat__point_t p, q;
        int32_t dist, inclusion;
    } cases[] = {
        {"curve, equally far from both ends", 0, &curve, below, {-100, 0}, 133, 0},  // 133.87
        {"arc, equally far from both ends", 1, &arc, below, {100, 0}, 134, 0},
        {"curve, facing it", 0, &curve, above, {0, 100}, 30, 0},
        {"stroke, facing it", 1, &stroke, above, {0, 110}, 20, 0},
        {"stroke, in it", 1, &stroke, on_line, {0, 90}, -5, IN},
        {"circle, at its centre", 2, &disc, middle, {100, 0}, -100, IN},
        {"circle, on it", 2, &disc, edge, edge, 0, 0},
    };
    for (const auto &c : cases) {
        result r;
        switch (c.kind) {
        case 0:
            r.status = mat__dist_pt2curve(&c.p, static_cast<const mat__curve_t *>(c.shape), &r.p2, &r.dist);
            break;
        case 1:
            r = run(mat_dist_pt2arc, c.p, *static_cast<const mat__arc_t *>(c.shape));
            break;
        default:
            r.status =
                mat__dist_pt2circle(&c.p, static_cast<const mat__circle_t *>(c.shape), &r.p2, &r.dist, &r.inclusion);
        }
        EXPECT_EQ(r, (result{0, r.p1, c.q, c.dist, 0, c.inclusion})) << c.what;
    }
}

TEST_F(measure_kernels, two_segments) {
    const struct {
        const char *what;
        mat__seg_t seg1, seg2;
        int32_t mode;
        result r;
    } cases[] = {
        {"crossing", {{0, 0}, {10, 10}}, {{0, 10}, {10, 0}}, DIST_MODE_FULL, {0, {5, 5}, {5, 5}, 0, 1}},
        {"crossing, only whether",
         {{0, 0}, {10, 10}},
         {{0, 10}, {10, 0}},
         DIST_MODE_INT_ONLY,
         {0, {-77, -77}, {-77, -77}, -77, 1}},
        {"crossing unnoticed", {{0, 0}, {10, 0}}, {{4, -3}, {4, 50}}, DIST_MODE_NON_INT, {0, {4, 0}, {4, -3}, 3, 0}},
        {"parallel: the first of equal ends",
         {{0, 0}, {10, 0}},
         {{0, 5}, {10, 5}},
         DIST_MODE_FULL,
         {0, {0, 0}, {0, 5}, 5, 0}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(run(mat_dist_seg2seg, c.seg1, c.seg2, c.mode), c.r) << c.what;
    }
}

TEST_F(measure_kernels, segment_and_circle) {
    const mat__circle_t disc = {{0, 0}, 100};
    const struct {
        const char *what;
        mat__seg_t seg;
        mat__circle_t circle;
        int32_t mode;
        result r;
    } cases[] = {
        {"inside: the end farther from the centre",
         {{10, 0}, {0, 70}},
         disc,
         DIST_MODE_FULL,
         {0, {0, 70}, {0, 100}, -30, 0, IN}},
        {"apart", {{-50, 130}, {50, 130}}, disc, DIST_MODE_FULL, {0, {0, 130}, {0, 100}, 30, 0, 0}},
        {"a circle of no size", {{-50, 130}, {50, 130}}, {{0, 0}, 0}, DIST_MODE_FULL, {0, {0, 130}, {0, 0}, 130, 0, 0}},
        {"crossing unnoticed, from outside",
         {{200, 0}, {0, 0}},
         disc,
         DIST_MODE_NON_INT,
         {0, {100, 0}, {100, 0}, 0, 1, 0}},
        {"crossing unnoticed, from inside", {{0, 0}, {200, 0}}, disc, DIST_MODE_NON_INT, {15001}},
        {"crossing unnoticed: where the foot of the centre lies",
         {{-200, 60}, {200, 60}},
         disc,
         DIST_MODE_NON_INT,
         {0, {0, 100}, {0, 100}, 0, 1, 0}},
        {"a negative radius", {{0, 0}, {200, 0}}, {{0, 0}, -1}, DIST_MODE_FULL, {15003}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(run(mat_dist_seg2circle, c.seg, c.circle, c.mode), c.r) << c.what;
    }
}

// The curve's circle, its radius cut to an integer, crosses the disc that the curve itself only comes near.
TEST_F(measure_kernels, curve_that_grazes_a_circle) {
    const mat__curve_t curve = {{-10, -3}, {-9, -5}, {-7, -1}, {}};
    const mat__circle_t disc = {{-11, -4}, 3};
    const result r = run(mat_dist_curve2circle, curve, disc, DIST_MODE_FULL);
    EXPECT_EQ(r.status, 0);
    EXPECT_TRUE(r.dist >= 0 || r.inclusion == IN) << r;
}

TEST_F(measure_kernels, two_circles) {
    const struct {
        const char *what;
        mat__circle_t circle1, circle2;
        result r;
    } cases[] = {
        {"concentric", {{9, 9}, 5}, {{9, 9}, 3}, {0, {14, 9}, {12, 9}, -2, 0, -IN}},
        {"the first in the second, off its centre", {{60, 0}, 10}, {{0, 0}, 100}, {0, {70, 0}, {100, 0}, -30, 0, IN}},
        {"the second in the first, off its centre", {{0, 0}, 100}, {{60, 0}, 10}, {0, {100, 0}, {70, 0}, -30, 0, -IN}},
        {"apart", {{0, 0}, 10}, {{50, 0}, 10}, {0, {10, 0}, {40, 0}, 30, 0, 0}},
        {"touching", {{0, 0}, 10}, {{20, 0}, 10}, {0, {10, 0}, {10, 0}, 0, 1, 0}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(run(mat_dist_circle2circle, c.circle1, c.circle2, DIST_MODE_FULL), c.r) << c.what;
    }
}

TEST_F(measure_kernels, box_and_segment) {
    const mat__rect_t box = {{0, 0}, 100, 60};
    const struct {
        const char *what;
        mat__seg_t seg;
        int32_t mode;
        result r;
    } cases[] = {
        {"inside", {{50, 30}, {90, 30}}, DIST_MODE_FULL, {0, {90, 30}, {100, 30}, -10, 0, IN}},
        {"touching a side", {{50, 60}, {50, 90}}, DIST_MODE_FULL, {0, {50, 60}, {50, 60}, 0, 1, 0}},
        {"crossing unnoticed", {{50, 30}, {150, 30}}, DIST_MODE_NON_INT, {15001}},
        {"past the upper right corner", {{140, 60}, {100, 100}}, DIST_MODE_FULL, {0, {120, 80}, {100, 60}, 28, 0, 0}},
        {"above", {{20, 70}, {80, 75}}, DIST_MODE_FULL, {0, {20, 70}, {20, 60}, 10, 0, 0}},
    };
    for (const auto &c : cases) {
        const result r = run(mat_dist_seg2rect, c.seg, box, c.mode);
        if (c.r.status) {
            EXPECT_EQ(r.status, c.r.status) << c.what;
        } else {
            EXPECT_EQ(r, c.r) << c.what;
        }
    }
    const mat__seg_t inside = {{50, 30}, {90, 30}};
    EXPECT_EQ(run(mat_dist_seg2rect, inside, box, DIST_MODE_INT_ONLY).intersect, 1) << "a segment in the box meets it";
}

// The corner and the end are the square root of 34 apart: 6, as from the end to the box, not 5, as from the corner to
// the curve.
TEST_F(measure_kernels, box_and_curves) {
    const mat__rect_t box = {{0, 0}, 100, 60};
    const mat__curve_t curve = {{103, 65}, {303, 65}, {203, 65}, {1, 0, 0}};
    EXPECT_EQ(run(mat_dist_rect2curve, box, curve), (result{0, {100, 60}, {103, 65}, 6}));

    // From its outline the stroke would be a unit farther away.
    const mat__rect_t pad = {{-40666, -40666}, 81332, 81332};
    const mat__arc_t stroke = {{-267201, 264285}, {-470194, 291711}, {-411287, -37226}, {}, {MAT_CAP_ROUND, 174751}};
    EXPECT_EQ(run(mat_dist_rect2arc, pad, stroke), (result{0, {-40666, 40666}, {-142836, 141520}, 143563}));
}

TEST_F(measure_kernels, endless_lines_and_full_circles) {
    const mat__point_t p = {7, 30}, q = {7, 5}, slanted = {0, 10};
    const mat__seg_t standing = {{0, 0}, {0, 10}}, diagonal = {{0, 0}, {10, 5}}, steep = {{0, 0}, {1, 2000}};
    const struct {
        const char *what;
        mat__point_t p;
        mat__seg_t seg;
        mat__point_t foot;
        int32_t dist;
        uint8_t virt;
    } cases[] = {
        {"beyond its end", p, standing, {0, 30}, 7, 1},
        {"beside it", q, standing, {0, 5}, 7, 0},
        {"a foot that is cut, not rounded", slanted, diagonal, {4, 2}, 9, 0},
        {"a foot on a steep line", {50, 1000}, steep, {0, 1000}, 50, 0},
    };
    for (const auto &c : cases) {
        mat__point_t foot;
        int32_t dist;
        uint8_t virt;
        const mat__shape_t seg = shape_of(c.seg);
        ASSERT_EQ(mat__dist_pt2shape_virt(&c.p, &seg, &foot, &dist, &virt), 0);
        EXPECT_EQ((result{0, foot, {}, dist, virt}), (result{0, c.foot, {}, c.dist, c.virt})) << c.what;
    }

    const mat__shape_t upper = test::curve({100, 0}, {-100, 0}, {0, 0}, false);
    const struct {
        const char *what;
        mat__point_t p, q;
        int32_t dist;
        uint8_t virt;
    } arcs[] = {
        {"above", {0, 130}, {0, 100}, 30, 0},
        {"below, facing the rest of the circle", {0, -130}, {0, -100}, 30, 1},
        {"at the centre", {0, 0}, {100, 0}, 100, 0},
    };
    for (const auto &c : arcs) {
        mat__point_t on_curve;
        int32_t dist;
        uint8_t virt;
        ASSERT_EQ(mat__dist_pt2shape_virt(&c.p, &upper, &on_curve, &dist, &virt), 0);
        EXPECT_EQ((result{0, on_curve, {}, dist, virt}), (result{0, c.q, {}, c.dist, c.virt})) << c.what;
    }

    const mat__shape_t low = test::seg({0, 0}, {10, 0}), high = test::seg({50, 7}, {90, 7});
    const mat__shape_t across = test::seg({30, 5}, {30, 10});
    uint8_t virt1, virt2;
    const auto to_lines = [&](const mat__shape_t &seg1, const mat__shape_t &seg2, mat__dist_t &d) {
        return mat__dist_virt(&seg1, &seg2, &d, &virt1, &virt2);
    };
    EXPECT_EQ(run(to_lines, low, high), (result{0, {0, 0}, {0, 7}, 7}));
    EXPECT_EQ(virt1 * 10 + virt2, 1) << "parallel lines are measured from the start of the first";
    EXPECT_EQ(run(to_lines, low, across), (result{0, {30, 0}, {30, 0}, 0}));
    EXPECT_EQ(virt1 * 10 + virt2, 11);
}

TEST_F(measure_kernels, shapes_in_doubles_are_rounded) {
    const mat__dpoint_t p = {-0.5, 3.5};
    const mat__dseg_t seg = {{-10.2, 0.4}, {10, 0}};
    mat__dpoint_t foot;
    double dist;
    ASSERT_EQ(mat_dist_dpt2dseg(&p, &seg, &foot, &dist), 0);
    EXPECT_EQ(foot.x, -1);
    EXPECT_EQ(dist, 4);
}

// The first edge travels toward larger x, or smaller, until it meets the second.
TEST_F(measure_kernels, along_a_direction) {
    const mat__shape_t point_up = {MAT_SHAPE_SEG, {.seg = {{0, -500}, {0, 500}}}};
    const mat__shape_t above = {MAT_SHAPE_SEG, {.seg = {{50, 600}, {90, 700}}}};
    const mat__shape_t wall = {MAT_SHAPE_SEG, {.seg = {{300, -100}, {300, 900}}}};
    const mat__shape_t leaning = {MAT_SHAPE_SEG, {.seg = {{-800, -800}, {800, 800}}}};
    const mat__shape_t bulge = {MAT_SHAPE_CURVE, {.curve = {{400, 300}, {400, -300}, {400, 0}, {}}}};    // to the left
    const mat__shape_t bowl = {MAT_SHAPE_CURVE, {.curve = {{-400, -300}, {-400, 300}, {-400, 0}, {}}}};  // to the right
    const mat__shape_t high_bulge = {MAT_SHAPE_CURVE, {.curve = {{400, 700}, {400, 100}, {400, 400}, {}}}};
    const mat__shape_t off_leaning = {MAT_SHAPE_CURVE, {.curve = {{1000, 300}, {1000, -300}, {1000, 0}, {}}}};
    const struct {
        const char *what;
        mat__shape_t edge1, edge2;
        int32_t direction;
        result r;
    } cases[] = {
        {"one above the other", point_up, above, 0, {0, {0, 0}, {0, 0}, MAT_FAR}},
        {"toward a wall", point_up, wall, 0, {0, {0, 500}, {300, 500}, 300}},
        {"away from the wall", point_up, wall, 180, {0, {0, 500}, {0, 0}, MAT_FAR}},
        {"toward a bulge", point_up, bulge, 0, {0, {0, 0}, {100, 0}, 100}},
        {"crossing", leaning, point_up, 0, {0, {0, 0}, {0, 0}, 0, 1}},
        {"two bulges", bowl, bulge, 0, {0, {-100, 0}, {100, 0}, 200}},
        // Closest where both run parallel, at height 200: 2 sqrt(300^2 - 200^2) less than the centres' 800.
        {"two bulges on different heights", bowl, high_bulge, 0, {0, {-176, 200}, {176, 200}, 352}},
        // The arc's point whose radius stands on the line lies 300 / sqrt 2 up and left of its centre.
        {"a slanted line toward a bulge", leaning, off_leaning, 0, {0, {212, 212}, {788, 212}, 576}},
    };
    for (const auto &c : cases) {
        mat__dist_t d = MAT_DIST_NOTHING;
        const int32_t status = mat_dist_edge2edge_dir(c.edge1, c.edge2, DIST_MODE_FULL, c.direction, d);
        EXPECT_EQ((result{status, d.ps, d.pe, d.dist, d.intersect}), c.r) << c.what;
    }

    // Directions run clockwise: 90 is down. The points come back turned.
    const mat__shape_t low = test::seg({0, 0}, {100, 0}), high = test::seg({0, 40}, {100, 40});
    EXPECT_EQ(run(mat_dist_edge2edge_dir, high, low, DIST_MODE_FULL, 90).dist, 40);
}

}  // namespace

TEST(dist_rings, overlapping_rings_meet_in_the_leftmost_point_of_the_smaller) {
    const mat__shape_t rings[] = {test::arc({1000, 0}, {1000, 0}, {0, 0}, true, 100),
                                  test::arc({1100, 0}, {1100, 0}, {0, 0}, true, 100)};
    for (const int first : {0, 1}) {
        mat__dist_t d = {};
        ASSERT_EQ(mat__dist(&rings[first], &rings[1 - first], &d, DIST_MODE_FULL), 0);
        EXPECT_EQ(d.intersect, 1);
        EXPECT_TRUE(same_point(d.ps, {-1100, 0}) && same_point(d.pe, {-1100, 0})) << d.ps.x << "," << d.ps.y;
    }
}

TEST(dist_rings, segment_that_touches_the_inner_side) {
    const auto ring = [](int32_t radius, int32_t r) { return test::arc({radius, 0}, {radius, 0}, {0, 0}, false, r); };
    const struct {
        mat__shape_t arc, inside;
    } cases[] = {
        {ring(62781, 11823), test::seg({-47744, -18111}, {-51035, -7412})},
        {ring(51902, 25898), test::seg({-31520, 14373}, {12092, 33912})},  // a unit deep in the hole, by rounding
        {test::arc({66483, 18530}, {1090, 69008}, {0, 0}, true, 7493), test::seg({-36006, -49928}, {-41282, -45855})},
    };
    for (const auto &[arc, inside] : cases) {
        mat__dist_t d = {};
        ASSERT_EQ(mat__dist(&inside, &arc, &d, DIST_MODE_FULL), 0);
        EXPECT_TRUE(d.dist == 0 && d.intersect == 1 && d.inclusion == MAT_DIST_INC_NONE) << d.dist;
    }
}

// Along a tangent the point of contact is only known to some units.
TEST(dist_arcs, strokes_meet_where_their_boundaries_do) {
    const mat__shape_t uneven = test::arc({52011, -57291}, {-80645, -4166}, {-2208, -71}, true, 1049);
    const struct {
        const char *what;
        mat__shape_t arc, other;
        mat__point_t at;
    } cases[] = {
        {"an uneven arc and a disc", uneven, test::circle({-69989, -3611}, 9622), {-79600, -4068}},
        {"an uneven arc and a segment", uneven, test::seg({-79700, -4166}, {-70000, -4166}), {-79596, -4166}},
        {"an uneven arc and a curve",
         test::arc({-93013, -2099}, {-92673, -1290}, {-5938, 405}, true, 9051),
         test::curve({-67109, 16708}, {-64175, 16788}, {-66057, -832}, false),
         {-83628, -968}},
        {"an uneven arc without width and a stroke",
         test::arc({-8256, 12034}, {6178, 8342}, {-1401, 8342}, true, 0),
         test::arc({3225, 10768}, {6240, 10056}, {3873, 6772}, false, 427),
         {6092, 10457}},
        {"two uneven arcs",
         test::arc({-63327, 39020}, {60761, 51718}, {-1543, 49498}, false, 2072),
         test::arc({-26963, 154}, {28095, 3194}, {572, -773}, true, 5035),
         {-28700, -4572}},
        {"an arc that touches a disc from inside",
         test::arc({-2092, 30169}, {-7529, 28909}, {-1578, 15599}, true, 2924),
         test::circle({1961, 602}, 32779),
         {-8458, 31681}},
        {"two arcs that graze each other",
         test::arc({-5205, -39665}, {-4375, -39770}, {36, -1746}, true, 31),
         test::arc({-17264, 24519}, {-23253, 15869}, {-22322, 21623}, false, 81),
         {-26397, 25902}},
    };
    for (const auto &c : cases) {
        mat__dist_t d = {};
        ASSERT_EQ(mat__dist(&c.arc, &c.other, &d, DIST_MODE_FULL), 0) << c.what;
        EXPECT_TRUE(d.dist == 0 && d.intersect) << c.what << ": " << d.dist;
        EXPECT_LE(point_dist(d.ps, c.at), 20) << c.what << ": " << d.ps.x << "," << d.ps.y;
    }
}

TEST(dist_arcs, strokes_whose_ends_meet) {
    const struct {
        const char *what;
        mat__shape_t arc1, arc2;
        int32_t dist, inclusion;
    } cases[] = {
        {"a small ring in the band of a large one, their radii overlapping",
         test::arc({6000, 3000}, {6000, 3000}, {5000, 3000}, true, 100),
         test::arc({10000, 0}, {10000, 0}, {0, 0}, true, 9000), -3731, IN},
        {"a short arc that passes a ring by a unit",
         test::arc({-10834, 74301}, {-10938, 81492}, {-1201, 78036}, true, 19275),
         test::arc({126883, 58081}, {126883, 58081}, {43860, 49521}, false, 746), 1, 0},
    };
    for (const auto &c : cases) {
        mat__dist_t d = {};
        ASSERT_EQ(mat__dist(&c.arc1, &c.arc2, &d, DIST_MODE_FULL), 0) << c.what;
        EXPECT_EQ(d.dist, c.dist) << c.what;
        EXPECT_EQ(d.inclusion, c.inclusion) << c.what;
    }
}
