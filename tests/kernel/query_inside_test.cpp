/*
 * Tests whether a point lies in a contour, an outline or a single shape. Chosen contours check
 * edges, vertices and arc tops, where a ray can be counted twice or missed. Random closed chains
 * are then put to three queries, each with its own form of the same edges, and compared with a ray
 * count over short straight pieces. A further test gives one of two equal contours an index of its
 * holes and expects equal answers, and the last one covers circles, squares and rectangles up to
 * the limits of 32-bit coordinates.
 */
#include "kernel/query/query.h"
#include "mat/cont.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "mat/trans.h"
#include "support/contours.h"
#include "vez/midlevel.h"

namespace {

int32_t in_cont(const mat__cont_rec_t *cont, const mat__point_t &p) {
    // The value -1 is neither answer, so a query that leaves it unset fails the comparison.
    int32_t inside = -1;
    EXPECT_EQ(mat__query_point_in_cont(cont, &p, &inside), 0);
    return inside;
}

TEST(query_inside, boundaries_and_vertices) {
    // In the texts a vertex may be followed by the centre of the arc that leaves it, after > for
    // clockwise and < for counter-clockwise. A single vertex with a centre is a full circle.
    // Polygons are split by a bar, islands running clockwise and holes counter-clockwise.
    const struct {
        const char *contour;
        std::vector<mat__point_t> inside, outside;
    } cases[] = {
        // A square with a square hole: the island's edge is inside, the hole's is not.
        {"0,0 0,90 90,90 90,0 | 30,30 60,30 60,60 30,60",
         {{0, 0}, {0, 45}, {90, 90}, {45, 0}, {45, 90}, {10, 30}, {10, 60}, {29, 45}},
         {{-1, 45}, {-5, 0}, {-5, 90}, {45, 91}, {30, 30}, {30, 45}, {45, 60}, {45, 45}}},
        // The ray passes vertices that point up, down and sideways.
        {"0,0 20,40 40,0 60,40 80,0 100,60 -20,60",
         {{-10, 40}, {20, 41}, {40, 40}, {40, 0}, {19, 40}, {61, 42}},
         {{-30, 60}, {-10, 0}, {20, 0}, {60, 0}, {60, 39}, {-18, 40}}},
        // A full circle, met at its top, its bottom and beside.
        {"100,0>0,0",
         {{0, 100}, {0, -100}, {-100, 0}, {60, 80}, {0, 0}, {-99, 0}},
         {{1, 100}, {-1, 100}, {-50, 100}, {-50, -100}, {-101, 0}, {61, 80}}},
        // Half circles that end at the top and the bottom of their circle.
        {"0,-100>0,0 0,100>0,0",
         {{-100, 0}, {-99, 0}, {0, 100}, {0, 0}, {99, 0}},
         {{-50, 100}, {-50, -100}, {-101, 0}, {-1, 100}}},
        {"0,-100>0,0 0,100", {{-50, 0}, {0, 50}, {0, -100}}, {{1, 50}, {-50, 100}, {-50, -100}, {50, 0}}},
        // Rounded corners, one of them bitten out: points between an arc and its chord.
        {"0,20 0,80>20,80 20,100 80,100<100,100 100,80 100,0 20,0>20,20",
         {{6, 94}, {1, 80}, {0, 80}, {80, 80}, {85, 85}, {10, 10}, {50, 100}},
         {{5, 95}, {86, 88}, {90, 90}, {2, 2}, {-5, 80}, {-5, 20}, {-5, 100}}},
        // Level with an end of an arc, which crosses that height again at x = 387.14, and the same mirrored.
        {"387,392<531,365 674,337<518,298", {{388, 337}}, {{387, 337}, {387, 336}}},
        {"-674,337<-531,365 -387,392<-518,298", {{-388, 337}}, {{-387, 337}, {-387, 336}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.contour);
        const mat_cont_holder cont = test::contour(c.contour);
        for (const mat__point_t &p : c.inside)
            EXPECT_EQ(in_cont(cont, p), 1) << p.x << "," << p.y;
        for (const mat__point_t &p : c.outside)
            EXPECT_EQ(in_cont(cont, p), 0) << p.x << "," << p.y;
    }
}

// ---- The same answers whatever the boundary is made of ----

// A closed chain of segments and arcs of every sweep, crossing itself as it likes.
std::vector<mat__cont_rec_t> random_chain(std::mt19937 &random) {
    std::uniform_real_distribution<double> unit(0, 1);
    const double size = std::pow(10.0, 2 + 6 * unit(random));
    // Mostly 2 to 6 corners, and about one time in eight up to 41.
    const int n = 2 + random() % (random() % 8 ? 5 : 40);
    std::vector<mat__point_t> corners;
    for (int i = 0; i < n; ++i)
        corners.push_back({round_i32(size * unit(random)), round_i32(size * unit(random))});
    std::vector<mat__cont_rec_t> edges;
    for (int i = 0; i < n; ++i) {
        const mat__point_t a = corners[i];
        const mat__point_t b = corners[(i + 1) % n];
        // The offset reaches about 14 chord lengths to either side, which gives nearly straight
        // arcs and nearly full ones. One in four is 0, with the centre on the chord: half a
        // circle.
        const double off = random() % 4 ? std::tan(1.5 * (2 * unit(random) - 1)) : 0;  // of the centre, in chords
        // The centre is the middle of the chord moved along the chord turned a quarter to the
        // left. It is rounded, so the two ends are not exactly as far from it.
        const mat__point_t pc = {round_i32((a.x + b.x) / 2.0 - (b.y - a.y) * off),
                                 round_i32((a.y + b.y) / 2.0 + (b.x - a.x) * off)};
        edges.push_back(random() % 2 ? curve_rec(a, b, pc, random() % 2) : seg_rec(a, b));
    }
    return edges;
}

// The chain as short segments, which miss its arcs by less than `error`.
std::vector<mat__dpoint_t> sampled(const std::vector<mat__cont_rec_t> &edges, double &error) {
    std::vector<mat__dpoint_t> points;
    error = 0;
    for (const mat__cont_rec_t &edge : edges) {
        // Each edge adds its start and not its end, which is the start of the next one. Reading it
        // through the segment member works for arcs too, as both begin with their ends.
        points.push_back(to_dpoint(edge.e.seg.ps));
        if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
        mat__dcurve_t arc = to_dcurve(edge.e.curve);
        double r, w, ang, sweep;
        EXPECT_EQ(mat__trans_dcurve_round(&arc, &r), 0);
        EXPECT_EQ(mat__trans_dcurve_representation(0, &arc, &w, &ang, &sweep), 0);
        constexpr int pieces = 400;
        // A chord over an angle of t misses its arc by r (1 - cos(t / 2)). Taking the whole t
        // gives about four times that, which leaves room for rounding. A full turn in 400 pieces
        // has t = 0.0157, so the bound is 0.00012 r, or 123 units at a radius of a million.
        error = std::max(error, r * (1 - std::cos(sweep / pieces)));
        for (int i = 1; i < pieces; ++i) {
            const double at = ang + sweep * i / pieces;
            points.push_back({arc.pc.x + r * std::cos(at), arc.pc.y + r * std::sin(at)});
        }
    }
    return points;
}

// Crossings of a ray to the right, or -1 when the point is nearer than `near` to the boundary.
int32_t crossings_of(const std::vector<mat__dpoint_t> &points, const mat__point_t &p, double near) {
    const double y = p.y + 0.25;  // no vertex lies level with it
    int32_t count = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        const mat__dpoint_t &a = points[i];
        const mat__dpoint_t &b = points[(i + 1) % points.size()];
        const double dx = b.x - a.x, dy = b.y - a.y;
        // The nearest place on the piece, held between its ends. The small term keeps the division
        // defined for a piece without length.
        const double t = std::clamp(((p.x - a.x) * dx + (y - a.y) * dy) / (dx * dx + dy * dy + 1e-9), 0.0, 1.0);
        // This near, the gap between arc and chord or the shift of y could change the count, so
        // the point has no dependable answer.
        if (std::hypot(a.x + t * dx - p.x, a.y + t * dy - y) < near) return -1;
        // A piece counts when one end is below the ray and the other is not, so a vertex shared by
        // two pieces is not counted twice. It also means dy is not 0 in the division.
        if ((a.y < y) != (b.y < y) && a.x + (y - a.y) / dy * dx > p.x) ++count;
    }
    return count;
}

// Many of the points lie level with a vertex or with the top or bottom of an arc's circle.
TEST(query_inside, random_boundaries_against_short_segments) {
    std::mt19937 random(7);
    int checked = 0;
    for (int round = 0; round < 6000; ++round) {
        const std::vector<mat__cont_rec_t> edges = random_chain(random);
        const int32_t n = static_cast<int32_t>(edges.size());
        double error;
        const std::vector<mat__dpoint_t> points = sampled(edges, error);

        // The box is taken from the samples and grown by their error, as an arc may bulge a little
        // past them. Points are drawn from it, and two of the queries are given it.
        mat__limits_t box = MAT_NO_LIMITS;
        for (const mat__dpoint_t &p : points)
            widen(box, round_point(p));
        box = grown_box(box, static_cast<int64_t>(error) + 3);
        // The polygon form is a run of records: the polygon, its limits, then the edges. The query
        // gets a pointer to the first one and finds the rest behind it, so this order matters.
        std::vector<mat__cont_rec_t> poly(2);
        poly[0].flags.type = MAT_CONT_TYPE_POLY;
        poly[0].e.poly.nedge = n;
        poly[0].e.poly.flags.is_checked = 1;
        poly[1].flags.type = MAT_CONT_TYPE_LIM;
        poly[1].e.lim.limits = box;
        poly.insert(poly.end(), edges.begin(), edges.end());
        // The other two queries take the same edges as integer shapes and as shapes in doubles.
        std::vector<mat__shape_t> shapes(n);
        std::vector<mat__dshape_t> dshapes(n);
        for (int32_t i = 0; i < n; ++i) {
            ASSERT_EQ(mat__cont_edge2shape(&edges[i], &shapes[i], nullptr), 0);
            ASSERT_EQ(mat__trans_shape2dshape(&shapes[i], &dshapes[i]), 0);
        }
        const mat__outline_t outline = {shapes.data(), n, n, box};

        for (int i = 0; i < 12; ++i) {
            const mat__cont_rec_t &edge = edges[random() % n];
            // The width is taken in 64 bits so that the difference of two coordinates can't
            // overflow.
            mat__point_t p = {box.x_min + static_cast<int32_t>(random() % (int64_t{box.x_max} - box.x_min)),
                              box.y_min + static_cast<int32_t>(random() % (int64_t{box.y_max} - box.y_min))};
            // Every second point is level with the start of an edge, where the ray runs through a
            // vertex.
            if (i % 2) p.y = edge.e.seg.ps.y;
            // Points 0 and 6 are set level with the circle of an arc, the first with its bottom
            // and the other with its top, where a ray just touches.
            if (i % 6 == 0 && edge.flags.type == MAT_CONT_TYPE_CURVE) {
                const double r = point_dist(edge.e.curve.ps, edge.e.curve.pc);
                p.y = round_i32(edge.e.curve.pc.y + (i % 4 ? r : -r));
            }
            const int32_t count = crossings_of(points, p, error + 3);
            if (count < 0) continue;
            ++checked;
            int32_t in_poly = -1;
            bool in_outline = false;
            mat_query_crossings_t crossings;
            ASSERT_EQ(mat__query_point_in_cont_poly(poly.data(), &p, &in_poly), 0);
            ASSERT_EQ(mat_query_point_in_outline(outline, p, in_outline), 0);
            ASSERT_EQ(mat_query_dpoint_in_dshapes(to_dpoint(p), dshapes, crossings), 0);
            // The text is built when an assertion fails, not for each of the many points that
            // pass.
            const auto where = [&] { return testing::Message() << "round " << round << " at " << p.x << "," << p.y; };
            // An odd number of crossings means inside, also for chains that cross themselves.
            ASSERT_EQ(in_poly, count & 1) << where();
            ASSERT_EQ(in_outline, count & 1) << where();
            // Points close to the boundary were skipped above, so none of these may be reported as
            // lying on it.
            ASSERT_FALSE(crossings.on_boundary) << where();
            ASSERT_EQ(crossings.inside(), count & 1) << where();
        }
    }
    // Of the 72,000 points drawn, enough must be left after skipping for the comparison to mean
    // something.
    EXPECT_GT(checked, 40000);
}

// ---- Contours with a hole index ----

// A plane with a grid of round holes and, behind them, an island that the index knows nothing of, with its hole.
mat_cont_holder plane(int holes) {
    // With 12 holes a side the first island is 650,000 wide and the second one reaches from there
    // to 1,300,000. The holes are full circles of radius 15,000 around grid points 50,000 apart,
    // so they touch neither each other nor the edge.
    const int32_t step = 50000, size = step * (holes + 1);
    const std::string s = std::to_string(size), far = std::to_string(2 * size);
    std::string text = "0,0 0," + s + " " + s + "," + s + " " + s + ",0";
    for (int i = 0; i < holes * holes; ++i) {
        const std::string y = std::to_string(step * (i / holes + 1));
        const int32_t x = step * (i % holes + 1);
        text += " | " + std::to_string(x + 15000) + "," + y + "<" + std::to_string(x) + "," + y;
    }
    text += " | " + s + ",0 " + s + "," + s + " " + far + "," + s + " " + far + ",0";
    return test::contour(text);
}

TEST(query_inside, hole_index_changes_no_answer) {
    const mat_cont_holder plain = plane(12);
    const mat_cont_holder indexed = plane(12);
    int32_t id = -1, trailing = -1;
    ASSERT_EQ(vez__2d_create(0, 0, nullptr, &id), 0);
    // Each hole is entered under the index cells that its box covers, with its position in the
    // contour as the value. The limits are read from the record after the polygon.
    each_poly(indexed.cont, [&](mat__cont_rec_t *poly, int32_t i) {
        const mat_cells_t cells = cells_of(poly[1].e.lim.limits);
        if (!poly->e.poly.flags.is_island) {
            EXPECT_EQ(vez__2d_update(id, cells.x1, cells.y1, cells.x2, cells.y2, i), 0);
        } else if (i > 2) {
            trailing = i;
        }
    });
    // The second island is not in the index. It is linked from the first one instead, so that it
    // can still be reached.
    indexed->e.hdr.h_ind_id = id;
    indexed->e.hdr.flags.is_inh = 1;
    indexed.cont[2].e.poly.next_isl = trailing;

    int32_t inside = 0;
    // The grid covers both islands and a margin around them, 201 columns of 45 points.
    for (int32_t x = -7000; x < 1400000; x += 7000) {
        for (int32_t y = -5000; y < 660000; y += 15000) {
            const int32_t expected = in_cont(plain, {x, y});
            ASSERT_EQ(in_cont(indexed, {x, y}), expected) << x << "," << y;
            inside += expected;
        }
    }
    // Guards against both contours agreeing just because everything came out as outside.
    EXPECT_GT(inside, 5000);
}

// ---- Outlines of circles, plain shapes ----

TEST(query_inside, plain_shapes) {
    mat__shape_t circle = {}, square = {}, rect = {}, point = {};
    circle.type = MAT_SHAPE_CIRCLE;
    circle.s.circle = {{10, 20}, 5};
    square.type = MAT_SHAPE_SQUARE;
    // The right edge would be at 2147483650, past the largest 32-bit integer, and the left one at
    // 2147483630. An edge worked out in 32 bits would get the first square case wrong.
    square.s.square = {{2147483640, 20}, 10};
    rect.type = MAT_SHAPE_RECT;
    // The right edge is -2147483640 + 2147483647 = 7, so x = 7 is inside and x = 8 is not.
    rect.s.rect = {{-2147483640, 0}, 2147483647, 10};
    point.type = MAT_SHAPE_POINT;
    const struct {
        const mat__shape_t *shape;
        mat__point_t p;
        int32_t inside;
    } cases[] = {
        {&circle, {13, 24}, 1},
        {&circle, {14, 24}, 0},
        {&circle, {2147483647, -2147483647}, 0},
        {&square, {2147483647, 30}, 1},
        {&square, {2147483629, 20}, 0},
        {&square, {-2147483640, 20}, 0},
        {&rect, {7, 10}, 1},
        {&rect, {8, 10}, 0},
        {&rect, {-2147483640, 0}, 1},
        {&point, {0, 0}, 0},
        {nullptr, {0, 0}, 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(mat__query_point_in_shape(&c.p, c.shape), c.inside) << c.p.x << "," << c.p.y;

    // Two circles about one centre, with radii 5 and 3, form a ring when both are in the outline:
    // (14,20) is 4 from the centre and lies in one of them, the centre lies in both and so is
    // outside. The corners tested are within the box but outside the larger circle.
    mat__shape_t ring[2] = {circle, circle};
    ring[1].s.circle.r = 3;
    const mat__outline_t disc = {ring, 1, 1, {5, 15, 15, 25}};
    const mat__outline_t both = {ring, 2, 2, {5, 15, 15, 25}};
    const auto in = [](const mat__outline_t &outline, const mat__point_t &p) {
        bool inside = false;
        EXPECT_EQ(mat_query_point_in_outline(outline, p, inside), 0);
        return inside;
    };
    EXPECT_TRUE(in(disc, {13, 24}) && in(disc, {10, 20}) && in(both, {14, 20}) && in(both, {6, 20}));
    EXPECT_FALSE(in(disc, {14, 24}) || in(both, {10, 20}) || in(both, {14, 24}) || in(both, {6, 24}));
}

}  // namespace
