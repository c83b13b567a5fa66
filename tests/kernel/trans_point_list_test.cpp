// Outlines as lists of points with arc markers.

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "kernel/base/num.h"
#include "kernel/base/records.h"
#include "mat/trans.h"
#include "support/alloc_failure.h"
#include "support/contours.h"
#include "support/print.h"
#include "support/shapes.h"

namespace {

// These values stand in x and turn a point into a marker. Its y then holds the direction for a
// centre, 1 for clockwise and 0 for counterclockwise, or an angle in units of 1e-7 degrees.
constexpr int32_t CENTRE = MAT_POLY_MARK_CENTRE, CW = MAT_POLY_MARK_CW_ANGLE, CCW = MAT_POLY_MARK_CCW_ANGLE;

// A list that frees its points.
struct list_t {
    // Starts empty, so that the destructor has nothing to free if no point was ever added.
    mat__points_t poly = {};
    ~list_t() { FREE_ARRAY(poly.p); }
    std::string text() const {
        std::string out;
        for (int32_t i = 0; i < poly.num_p; ++i) {
            const int32_t x = poly.p[i].x;
            // Markers are shown by name, which keeps their numeric values out of the expected
            // strings.
            const std::string name = x == CENTRE ? "C" : x == CW ? "CW" : x == CCW ? "CCW" : std::to_string(x);
            if (i) out += ' ';
            out.append(name).append(",").append(std::to_string(poly.p[i].y));
        }
        return out;
    }
};

// Segments as "ps-pe", arcs as "ps>pe@pc" (clockwise) or "ps<pe@pc".
std::string text_of_edges(const mat__cont_rec_t *edges, int32_t ne) {
    const auto text = [](const mat__point_t &p) { return std::to_string(p.x).append(",").append(std::to_string(p.y)); };
    std::string out;
    for (int32_t i = 0; i < ne; ++i) {
        const mat__curve_t &c = edges[i].e.curve;
        // The type has to come from the flags: a full circle has equal end points and could not be
        // told from an empty segment by its coordinates.
        const bool arc = edges[i].flags.type == MAT_CONT_TYPE_CURVE;
        if (i) out += ' ';
        out.append(text(c.ps)).append(!arc ? "-" : c.flags.cw ? ">" : "<").append(text(c.pe));
        if (arc) out.append("@").append(text(c.pc));
    }
    return out;
}

// Reads a list and returns its edges as text, or "status N" on failure, so that a table can expect
// an error like any other result. The vector is taken by value because the list needs a pointer to
// writable points; poly only borrows that storage.
std::string edges_of_list(std::vector<mat__point_t> points, uint16_t flags = 0) {
    const mat__points_t poly = {points.data(), static_cast<int32_t>(points.size()), 0, {0, 0}};
    mat__cont_rec_t *edges = nullptr;
    int32_t ne = 0;
    const int32_t status = mat__trans_poly_to_edges(&poly, flags, &edges, &ne);
    if (status != 0) return std::string("status ").append(std::to_string(status));
    const std::string out = text_of_edges(edges, ne);
    FREE_ARRAY(edges);
    return out;
}

// Code 0 and the segment code add the point alone and ignore the value. Angles are scaled by 1e7
// and must fit in 32 bits, which end near 214.7 degrees, so 270 is stored as 270 - 360 = -90, or
// -900000000. The fraction is cut off, not rounded: 0.00000019 gives 1.9 and is stored as 1.
TEST(trans_point_list, appended_points) {
    const struct {
        int32_t code;
        double value;
        const char *text;
    } cases[] = {
        {0, 7, "1000,0"},
        {MAT_POLY_MARK_SEG, 7, "1000,0"},
        {CENTRE, 1, "1000,0 C,1"},
        {CCW, 270.0, "1000,0 CCW,-900000000"},
        {CCW, -90.0, "1000,0 CCW,-900000000"},
        {CW, 180.0, "1000,0 CW,1800000000"},
        {CW, 0.00000019, "1000,0 CW,1"},
    };
    for (const auto &c : cases) {
        list_t list;
        const mat__point_t p = {1000, 0};
        ASSERT_EQ(mat__trans_poly_add_point(&list.poly, &p, c.code, c.value), 0);
        EXPECT_EQ(list.text(), c.text);
        // The first allocation makes room for 11 points, whether one or two were added. A
        // different growth step has to be changed here too.
        EXPECT_EQ(list.poly.num_alloc, 11);
    }
}

// A centre stands between start and end with its marker behind it; an angle marker follows the end
// point. The angle counts counterclockwise and the marker picks the way round, so CW with 90
// degrees means 270 degrees clockwise. Angle 0 is a full circle, with the centre in place of the
// end point. Returning to the first point closes a polygon, unless flag 2 keeps one chain. With
// flag 1, the nearly full turn around -100000,5 is read as the short arc the other way, while true
// full circles keep their direction.
TEST(trans_point_list, lists_read_as_edges) {
    const struct {
        const char *name;
        std::vector<mat__point_t> list;
        uint16_t flags;
        const char *edges;
    } cases[] = {
        {"one point", {{5, 5}}, 0, ""},
        {"closed", {{0, 0}, {9, 0}, {9, 9}, {0, 0}}, 0, "0,0-9,0 9,0-9,9 9,9-0,0"},
        {"two polygons", {{0, 0}, {9, 0}, {0, 0}, {50, 0}, {60, 0}, {50, 0}}, 0, "0,0-9,0 9,0-0,0 50,0-60,0 60,0-50,0"},
        {"one chain", {{0, 0}, {9, 0}, {0, 0}, {50, 0}, {60, 0}}, 2, "0,0-9,0 9,0-0,0 0,0-50,0 50,0-60,0"},
        {"about a centre", {{1000, 0}, {0, 0}, {CENTRE, 0}, {0, 1000}}, 0, "1000,0<0,1000@0,0"},
        {"by an angle", {{1000, 0}, {0, 1000}, {CCW, 900000000}, {0, 0}}, 0, "1000,0<0,1000@0,0 0,1000-0,0"},
        {"the long way", {{1000, 0}, {0, 1000}, {CW, 900000000}}, 0, "1000,0>0,1000@0,0"},
        {"a centre behind an angle",
         {{1000, 0}, {0, 1000}, {CCW, 900000000}, {0, 0}, {CENTRE, 0}, {-1000, 0}},
         0,
         "1000,0<0,1000@0,0 0,1000<-1000,0@0,0"},
        {"full circles",
         {{90, 0}, {0, 0}, {CW, 0}, {90, 0}, {390, 0}, {300, 0}, {CENTRE, 0}, {390, 0}},
         0,
         "90,0>90,0@0,0 390,0<390,0@300,0"},
        {"full circle, its centre first", {{0, 0}, {90, 0}, {CCW, 0}}, 1, "90,0<90,0@0,0"},
        {"huge among short edges",
         {{0, 0}, {0, 10}, {-100000, 5}, {CENTRE, 0}, {0, 0}},
         1,
         "0,0-0,10 0,10>0,0@-100000,5"},
        {"a ring, whose full circles are no huge arcs",
         {{350, 0}, {0, 0}, {CENTRE, 1}, {350, 0}, {250, 0}, {0, 0}, {CENTRE, 0}, {250, 0}},
         1,
         "350,0>350,0@0,0 250,0<250,0@0,0"},
        {"starts with a marker", {{CENTRE, 0}, {5, 5}}, 0, "status 18001"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(edges_of_list(c.list, c.flags), c.edges) << c.name;
}

// A disc, a half disc, a square with a round hole: the largest first, as they are written.
constexpr const char *shapes =
    "9000,0>8000,0 | -1000,0>0,0 1000,0 | 5000,0 5000,900 5900,900 5900,0 | 5600,500<5500,500";

// Mode 0 writes arcs without markers, so a half disc shrinks to its chord. Either angle mode
// writes the marker that fits the arc, not the one asked for: mode CCW gives CW,-900000000 for a
// clockwise quarter. A full circle has its centre written as a point, followed by angle 0 in the
// angle modes. Polygons end by repeating their first point and come out by size, here with areas
// 81, 25 and 0.5.
TEST(trans_point_list, contours_written) {
    const struct {
        const char *cont;
        int32_t mode;
        const char *text;
    } cases[] = {
        {"-1000,0>0,0 1000,0", 0, "-1000,0 1000,0 -1000,0"},
        {"-1000,0>0,0 1000,0", CENTRE, "-1000,0 0,0 C,1 1000,0 -1000,0"},
        {"-1000,0>0,0 1000,0", CCW, "-1000,0 1000,0 CW,1800000000 -1000,0"},
        {"0,0 0,1000>0,0 1000,0", CCW, "0,0 0,1000 1000,0 CW,-900000000 0,0"},
        {"0,0 1000,0<0,0 0,1000", CW, "0,0 1000,0 0,1000 CCW,900000000 0,0"},
        {"9000,0>8000,0", 0, "9000,0 8000,0 9000,0"},
        {"9000,0>8000,0", CENTRE, "9000,0 8000,0 C,1 9000,0"},
        {"9000,0<8000,0", CW, "9000,0 8000,0 CCW,0 9000,0"},
        {"4,4 4,5 5,4 | 0,0 0,9 9,9 9,0 | 2,2 7,2 7,7 2,7", 0,
         "0,0 0,9 9,9 9,0 0,0 2,2 7,2 7,7 2,7 2,2 4,4 4,5 5,4 4,4"},
    };
    for (const auto &c : cases) {
        list_t list;
        const mat_cont_holder cont = test::contour(c.cont);
        ASSERT_EQ(mat__trans_cont_to_poly(cont, c.mode, &list.poly), 0);
        EXPECT_EQ(list.text(), c.text) << c.cont;
    }
}

// Returns copies of the edges, polygon after polygon, so that a test can transform them without
// touching the contour.
std::vector<mat__cont_rec_t> edges_in(const mat__cont_rec_t *cont) {
    std::vector<mat__cont_rec_t> edges;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            edges.push_back(edge);
    });
    return edges;
}

TEST(trans_point_list, edges_survive_writing_and_reading) {
    const mat_cont_holder cont = test::contour(shapes);
    const std::vector<mat__cont_rec_t> edges = edges_in(cont);
    const std::string written = text_of_edges(edges.data(), static_cast<int32_t>(edges.size()));
    // Mode 0 is left out because it loses the arcs and could not give the same edges back.
    for (const int32_t mode : {CENTRE, CW, CCW}) {
        list_t list;
        ASSERT_EQ(mat__trans_cont_to_poly(cont, mode, &list.poly), 0);
        // The braces hold two pointers, which makes a vector of the points between them, not a
        // list of two points.
        EXPECT_EQ(edges_of_list({list.poly.p, list.poly.p + list.poly.num_p}), written) << list.text();
    }
}

// A list is turned and mirrored like the edges that it stands for, and its markers are not points of its box.
TEST(trans_point_list, transformed_lists) {
    const mat_cont_holder cont = test::contour(shapes);
    // Mirroring reverses the sense of rotation, so the markers have to change along with the
    // points. The run without it shows that they otherwise stay as they are.
    for (const int32_t mirror : {0, 1}) {
        const mat__trans_t trans = {{100, 200}, {70000, -30000}, 1, mirror, 0, 0, 0, 0};
        std::vector<mat__cont_rec_t> edges = edges_in(cont);
        // The reference result: the edges go through the same transformation one at a time, as
        // shapes, and are then turned back into edges.
        for (mat__cont_rec_t &edge : edges) {
            mat__shape_t shape = shape_of_edge(edge);
            ASSERT_EQ(mat__trans_shape2(&shape, &trans), 0);
            ASSERT_EQ(mat__cont_shape2edge(&shape, &edge), 0);
        }
        const std::string moved = text_of_edges(edges.data(), static_cast<int32_t>(edges.size()));
        for (const int32_t mode : {CENTRE, CW}) {
            list_t list;
            ASSERT_EQ(mat__trans_cont_to_poly(cont, mode, &list.poly), 0);
            mat__shape_t shape = {};
            shape.type = MAT_SHAPE_POLY;
            // Copies the structure but not the points, so the transformation below shows up in
            // list.poly.p, and list remains the one that frees them.
            shape.s.poly = list.poly;
            mat__limits_t box;
            ASSERT_EQ(mat__trans_shape_limits(&shape, &box), 0);
            // The box covers the listed points, not the bulge of the arcs: the half disc reaches
            // up to 1000, yet the top is 900, from the square. It has to be taken before the
            // transformation moves the points.
            EXPECT_EQ(box, (mat__limits_t{-1000, 0, 9000, 900}));
            ASSERT_EQ(mat__trans_shape2(&shape, &trans), 0);
            EXPECT_EQ(edges_of_list({list.poly.p, list.poly.p + list.poly.num_p}), moved) << list.text();
        }
    }
}

TEST(trans_point_list, no_memory) {
    const mat_cont_holder cont = test::contour(shapes);
    test::expect_survives_failing_allocations([&] {
        // Local to the lambda, so that points gathered before a failed allocation are freed with
        // it.
        list_t list;
        return mat__trans_cont_to_poly(cont, CENTRE, &list.poly);
    });
    // Built once with memory available, since only the reading is to fail below; it serves as
    // input for the runs.
    list_t list;
    ASSERT_EQ(mat__trans_cont_to_poly(cont, CENTRE, &list.poly), 0);
    test::expect_survives_failing_allocations([&] {
        mat__cont_rec_t *edges = nullptr;
        int32_t ne = 0;
        const int32_t status = mat__trans_poly_to_edges(&list.poly, 0, &edges, &ne);
        // Runs after a failure too, so edges must then be either still null or an array that can
        // be freed.
        FREE_ARRAY(edges);
        return status;
    });
}

}  // namespace
