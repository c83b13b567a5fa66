// Regions split into pieces: the pieces are islands that cover the region.
#include <span>

#include "decompose/dconts.h"
#include "decompose/decompositions.h"
#include "mat/cont.h"
#include "mat/poly.h"
#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/boundaries.h"
#include "support/picture.h"
#include "support/planes.h"
#include "support/regions.h"
#include "support/stop.h"

namespace {

using test::decomposition_t;

const std::string FRAME = test::square(0, 0, 90000) + " | " + test::hole(30000, 30000, 30000);

struct pieces_t : mat_poly_list_holder {
    pieces_t(const decomposition_t &way, const mat__cont_rec_t *region) { EXPECT_EQ(way.run(region, this), 0); }
    std::span<mat__cont_rec_t *> all() const { return {polys, static_cast<size_t>(num)}; }
    double area() const {
        double sum = 0;
        for (const mat__cont_rec_t *piece : all())
            sum += test::area_of(piece);
        return sum;
    }
};

void expect_cover(const decomposition_t &way, const pieces_t &pieces, const mat__cont_rec_t *region) {
    SCOPED_TRACE(way.name);
    mat_operands operands;
    for (const mat__cont_rec_t *piece : pieces.all()) {
        ASSERT_TRUE(IS_CHECKED_POLY(piece) && is_island(piece));
        ASSERT_GE(test::area_of(piece), 1);
        operands.add_borrowed(piece);
    }
    mat_cont_holder united;
    ASSERT_EQ(operands.combine(united), 0);
    EXPECT_EQ(test::mismatch(united, region, way.thickness), "") << test::picture_of({region, united});
    if (way.area_error > 0) {
        EXPECT_NEAR(pieces.area() / test::area_of(region), 1, way.area_error);
    }
}

void expect_all_cover(const mat__cont_rec_t *region) {
    const std::string before = test::records_of(region);
    for (const decomposition_t &way : test::DECOMPOSITIONS)
        expect_cover(way, pieces_t(way, region), region);
    EXPECT_EQ(test::records_of(region), before);
}

TEST(decompose, a_frame_is_cut_as_each_mode_says) {
    const mat_cont_holder frame = test::contour(FRAME);
    EXPECT_EQ(pieces_t(test::PLAIN, frame).num, 4);
    EXPECT_EQ(pieces_t(test::SELECTED, frame).num, 2);
    EXPECT_EQ(pieces_t(test::MONOTONE, frame).num, 4);
    EXPECT_NEAR(pieces_t(test::GROWN, frame).area(), test::area_of(frame) + 2 * 30000.0 * 20000, 1e6);
    const pieces_t stroked(test::STROKED, frame);
    EXPECT_EQ(stroked.num, 4);
    EXPECT_NEAR(stroked.area(), test::area_of(frame) + 2 * (10000.0 * 20000 + MAT_PI * 10000 * 10000), 1e6);
    for (const int32_t mode : {MAT_DECOMPOSE_PARTITION, 7}) {
        mat_poly_list_holder list;
        EXPECT_EQ(mat__decompose_convex(frame, 0, mode, &list), 0);
        EXPECT_EQ(list.num, 4);
    }
}

TEST(decompose, pieces_cover_named_regions) {
    const std::string plate = test::square(0, 0, 900000) + " | ";
    const std::pair<const char *, std::string> cases[] = {
        {"ring", "700000,-300000>500000,-300000 | 600000,-300000<500000,-300000"},
        {"holes in a row", plate + "300000,400000<200000,400000 | 700000,400000<600000,400000"},
        {"holes with a common vertex",
         plate + test::hole(100000, 100000, 200000) + " | " + test::hole(300000, 300000, 200000)},
        {"hole on the left side", plate + "0,400000 200000,300000 200000,500000"},
        {"hole on the right side", plate + "900000,400000 700000,500000 700000,300000"},
        {"hole on the bottom", plate + "400000,0 500000,200000 300000,200000"},
        {"round hole on the side", plate + "200000,400000<100000,400000"},
        {"holes that touch each other and the side with their arcs",
         "0,0 13800,25 13805,-2783 13825,-13775 25,-13800 | 4150,-5510<5530,-5510 6910,-5510<5530,-5510 | "
         "4155,-8273 4162,-12413 8302,-12405 8299,-10612<6912,-6711 10882,-5538<11045,-2783 13805,-2783<11045,-2783 "
         "11034,-23<11045,-2783 8285,-2805<6912,-6711 6905,-2571 6910,-5510 6915,-8268"},
        {"hole whose arcs touch the side with rounded centres",
         "0,0 0,3000000 0,5000000 4000000,5000000<4000000,4000000 3508380,3129190<4500000,3000000 5000000,2133975 "
         "5000000,0 | 0,3000000<1000000,3000000 588562,2088562 500000,2000000 1500000,1000000 2500000,2000000 "
         "1911438,2588562<1000000,3000000 1210431,3977609<1000000,3000000"},
        {"holes that touch the bottom and the side",
         "0,0 0,5000000 5000000,5000000 5000000,3000000 5000000,0 2000000,0 | 3000000,3000000<4000000,3000000 "
         "5000000,3000000<4000000,3000000 | 3500000,500000 4500000,500000 4500000,1500000 3500000,1500000 | "
         "1588562,1911438<2000000,1000000 2000000,0<2000000,1000000 2911438,588562<2500000,1500000 "
         "3500000,1500000<2500000,1500000"},
        {"hole with a corner on the top", plate + "300000,600000 600000,600000 450000,900000"},
        {"low step", "0,0 0,100000 100000,100000 100000,100300 200000,100300 200000,0"},
        {"needle beside a plate", test::square(0, 0, 900000) + " | 1000000,0 1000002,0 20000000,-7000000"},
        {"island in a hole", plate + test::hole(100000, 100000, 700000) + " | " + test::square(300000, 300000, 99999)},
        {"nearly full arc that ends at its top", "2000,99980>1970,-20 -1000,99936"},
        {"hole with a cusp", test::square(10300000, 5300000, 200000) +
                                 " | 10398529,5410200 10408920,5410200 10408920,5445760>10342880,5445760"},
        {"trace beside a plane", plate + test::hole(9000, 9000, 9000) + " | 0,-6000 0,-2000 900000,-2000 900000,-6000"},
        {"trace around a plane",
         test::square(0, 0, 900000) + " | -6000,-6000 -6000,900000 -2000,900000 -2000,-2000 900000,-2000 900000,-6000"},
    };
    for (const auto &[name, text] : cases) {
        SCOPED_TRACE(name);
        expect_all_cover(test::contour(text));
    }
    expect_all_cover(test::polygon("1000000,0 1200000,700000 1900000,100000 1300000,200000"));
}

TEST(decompose, pieces_cover_random_planes) {
    std::mt19937 random(5);
    for (int32_t round = 0; round < 25; ++round) {
        mat_cont_holder plane;
        test::append(plane, test::star({700000, -300000}, 1000000, 30, true, random));
        for (int32_t i = 0; i < 9; ++i)
            test::append(plane,
                         test::star({300000 + i % 3 * 400000, -700000 + i / 3 * 400000}, 80000, 9, false, random));
        SCOPED_TRACE(test::text_of(plane));
        expect_all_cover(plane);
    }
}

// On a coarse grid, cuts run into vertices and along edges, and holes touch each other and the outline.
TEST(decompose, pieces_cover_plates_with_cutouts_on_a_grid) {
    constexpr int32_t PITCH = 500000;
    std::mt19937 random(7);
    const auto steps = [&](uint32_t most) { return PITCH * static_cast<int32_t>(1 + random() % most); };
    const auto at = [](int32_t x, int32_t y) { return std::to_string(x) + "," + std::to_string(y); };
    for (int32_t round = 0; round < 200; ++round) {
        std::vector<mat_cont_holder> shapes;
        shapes.push_back(test::contour(test::square(0, 0, 10 * PITCH)));
        for (int32_t i = 0; i < 6; ++i) {
            const int32_t x = steps(9), y = steps(9), r = steps(2);
            const std::string cutouts[] = {test::square(x, y, r), at(x + r, y) + ">" + at(x, y),
                                           at(x - r, y) + " " + at(x, y + r) + " " + at(x + r, y) + " " + at(x, y - r)};
            shapes.push_back(test::contour(cutouts[random() % 3]));
        }
        mat_operands operands;
        for (const mat_cont_holder &shape : shapes)
            operands.add_borrowed(shape, shape.cont == shapes[0].cont ? MAT_COP_OP_UNION : MAT_COP_OP_DIFF);
        mat_cont_holder plate;
        ASSERT_EQ(operands.combine(plate), 0);
        SCOPED_TRACE(test::text_of(plate));
        expect_all_cover(plate);
    }
}

TEST(decompose, a_piece_that_intersects_itself_is_redrawn) {
    const mat_cont_holder looped = test::contour("0,0 0,900000 500000,900000 400000,990000 400000,800000 900000,0");
    const pieces_t pieces(test::SELECTED, looped);
    EXPECT_NEAR(pieces.area() / test::area_of(looped), 1, 0.02);
    for (mat__cont_rec_t *piece : pieces.all()) {
        int32_t crossings = -1;
        EXPECT_EQ(mat__poly_si(piece, 1, nullptr, &crossings), 0);
        EXPECT_EQ(crossings, 0);
    }
}

TEST(decompose, no_piece_has_more_edges_than_allowed) {
    for (const double turned : {0.0, 0.4}) {
        mat_cont_holder plate;
        test::append(plate, test::rounded_box({700000, -300000}, 1000000, 800000, 300000, 24, turned, true));
        test::append(plate, test::rounded_box({700000, -300000}, 200000, 200000, 100000, 24, turned, false));
        for (const int32_t max_edges : {4, 5, 6, 8, 12}) {
            mat_poly_list_holder pieces;
            ASSERT_EQ(mat__decompose_convex(plate, max_edges, MAT_DECOMPOSE_MONOTONE, &pieces), 0);
            EXPECT_GT(pieces.num, 4);
            for (int32_t i = 0; i < pieces.num; ++i)
                EXPECT_LE(pieces.polys[i]->e.poly.nedge, max_edges) << "turned by " << turned;
        }
    }
}

TEST(decompose, an_edge_limit_below_that_of_a_trapezoid_loses_nothing) {
    const mat_cont_holder plane = test::plane(9, 500000, 150000);
    test::decomposition_t way = test::MONOTONE;
    way.run = [](auto *cont, auto *list) { return mat__decompose_convex(cont, 1, MAT_DECOMPOSE_MONOTONE, list); };
    expect_cover(way, pieces_t(way, plane), plane);
}

TEST(decompose, smoothing_keeps_the_area_of_small_pieces) {
    for (const std::string text :
         {"0,0 0,400 500,400 500,0", "0,0 0,2000 2500,2000 2500,0", "-900,-100 -500,300 100000,300 100400,-100",
          "281,97 200,-97 157,-456 -104,-214 -231,-80 -448,218 -70,202 106,217"}) {
        const mat_cont_holder region = test::contour(text);
        for (const int32_t max_edges : {0, 4}) {
            mat_poly_list_holder pieces;
            ASSERT_EQ(mat__decompose_convex(region, max_edges, MAT_DECOMPOSE_MONOTONE, &pieces), 0);
            double area = 0;
            for (int32_t i = 0; i < pieces.num; ++i)
                area += test::area_of(pieces.polys[i]);
            EXPECT_NEAR(area / test::area_of(region), 1, 0.1) << text;
        }
    }
}

TEST(decompose, pieces_cover_layers) {
    for (const std::string &name : test::layers({"hub-top", "kit-top", "cpu-ground", "battery-plane", "painted-top"})) {
        SCOPED_TRACE(name);
        const mat_cont_holder copper = test::copper_of(name);
        expect_all_cover(copper);

        const pieces_t monotone(test::MONOTONE, copper);
        EXPECT_EQ(std::ranges::count_if(monotone.all(), [](auto *piece) { return piece->e.poly.nedge > 8; }), 0);
        const pieces_t plain(test::PLAIN, copper);
        EXPECT_GE(std::ranges::count_if(plain.all(), [](auto *piece) { return piece->e.poly.nedge <= 4; }),
                  0.95 * plain.num);
        int32_t holes, islands;
        ASSERT_EQ(mat__cont_holes_isls(copper, &holes, &islands, nullptr), 0);
        EXPECT_LE(pieces_t(test::SELECTED, copper).num, 1.25 * (holes + islands));
    }
}

// The share of the places on a region's cuts where a disc of that half width fits but no stroke lies.
double bare_share(const mat__cont_rec_t *region, int32_t half_width) {
    std::vector<boundaries::piece> outline;
    each_poly(region, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly))
            outline.push_back(boundaries::piece_of(edge));
    });
    mat_poly_list_holder stroked;
    EXPECT_EQ(mat__decompose_overlap(region, half_width, 0, &stroked), 0);
    const auto fits = [&](const mat__point_t &p) {
        return std::ranges::all_of(
            outline, [&](const auto &edge) { return edge.distance(boundaries::to_vec(p)) > half_width + 2; });
    };
    const auto is_stroked = [&](const mat__point_t &p) {
        return std::any_of(stroked.polys, stroked.polys + stroked.num, [&](const mat__cont_rec_t *poly) {
            const mat__limits_t &box = box_of(poly);
            return height_of(box) == 2 * half_width && std::abs(box.y_min + half_width - p.y) <= 1 &&
                   box.x_min <= p.x && p.x <= box.x_max;
        });
    };
    const pieces_t pieces(test::SELECTED, region);
    double places = 0, bare = 0;
    for (const mat__cont_rec_t *piece : pieces.all()) {
        for (const mat__cont_rec_t &edge : edges_of(piece)) {
            const mat__point_t ps = start_of(edge), pe = end_of(edge);
            if (is_arc(edge) || ps.y != pe.y || ps.x > pe.x) continue;
            for (int32_t i = 1; i < 6; ++i) {
                const mat__point_t p = {round_i32(ps.x + i * (double(pe.x) - ps.x) / 6), ps.y};
                if (!fits(p)) continue;
                ++places;
                bare += !is_stroked(p);
            }
        }
    }
    EXPECT_GT(places, 0);
    return bare / places;
}

TEST(decompose, strokes_cover_the_cuts_wherever_they_fit) {
    const mat_cont_holder plate = test::contour(
        test::square(0, 0, 900000) + " | 300000,300000 594000,422000 600000,450000 595000,458000 300000,600000");
    EXPECT_EQ(bare_share(plate, 10000), 0);
    for (const std::string &name : test::layers({"hub-top", "card-bottom"})) {
        mat_cont_holder copper = test::copper_of(name);
        const mat__point_t origin = {};
        ASSERT_EQ(mat__cont_rotate_fi(copper, &origin, 0.3), 0);
        for (const int32_t half_width : {5000, 20000})
            EXPECT_LE(bare_share(copper, half_width), 0.001) << name;
    }
}

TEST(decompose, slivers_are_left_out) {
    const struct {
        const decomposition_t &way;
        int32_t width, height, pieces;
    } cases[] = {{test::PLAIN, 5000, 10, 0}, {test::PLAIN, 5000, 11, 1},     {test::PLAIN, 39, 39, 0},
                 {test::PLAIN, 40, 39, 1},   {test::SELECTED, 5000, 100, 0}, {test::SELECTED, 5000, 101, 1}};
    for (const auto &c : cases) {
        mat_cont_holder region;
        test::append(region, test::box({0, 0, c.width, c.height}));
        EXPECT_EQ(pieces_t(c.way, region).num, c.pieces) << c.width << " by " << c.height;
    }
}

TEST(decompose, a_large_island_is_cut_into_strips_unless_it_is_narrow) {
    const mat_cont_holder plane = test::plane(1300, 500000, 150000);
    const pieces_t pieces(test::PLAIN, plane);
    expect_cover(test::PLAIN, pieces, plane);
    EXPECT_GT(pieces.area(), test::area_of(plane) * 1.00001);

    test::edges_t saw = {seg_rec({1000, 0}, {})};
    for (int32_t i = 0; i <= 5000; ++i)
        saw.push_back(seg_rec({i % 2 * 300, i * 1000}, {}));
    saw.push_back(seg_rec({1000, 5000000}, {}));
    mat_cont_holder narrow;
    test::append(narrow, saw);
    EXPECT_EQ(pieces_t(test::PLAIN, narrow).num, 5000);
}

TEST(decompose, extreme_arguments_return) {
    const std::string huge =
        "-2147483647,-2147483647 -2147483647,2147483647 2147483647,2147483000 2147483647,-2147483647";
    for (const std::string &text : {FRAME, huge + " | 2000000000,5<0,0"}) {
        for (const int32_t size : {INT32_MIN, 1, INT32_MAX}) {
            mat_poly_list_holder plain, grown, monotone, stroked;
            const int32_t stroke_status = mat__decompose_overlap(test::contour(text), size, size, &stroked);
            EXPECT_EQ(stroke_status == 0, stroked.num > 0);
            EXPECT_EQ(mat__decompose_controlled(test::contour(text), size, 0, 0, size, &plain), 0);
            EXPECT_EQ(mat__decompose_convex(test::contour(text), size, size, &monotone), 0);
            const int32_t status = mat__decompose_controlled(test::contour(text), size, 0, 1, size, &grown);
            EXPECT_TRUE(plain.num > 0 && monotone.num > 0 && (status == 0) == (grown.num > 0));
        }
    }
}

TEST(decompose, empty_input_a_used_list_and_a_stop) {
    const mat_cont_holder frame = test::contour(FRAME);
    mat_cont_holder empty;
    ASSERT_EQ(mat__cont_create_fn(2, &empty, __FILE__, __LINE__), 0);
    for (const decomposition_t &way : test::DECOMPOSITIONS) {
        EXPECT_EQ(pieces_t(way, empty).num, 0);
        pieces_t used(way, frame);
        const int32_t count = used.num;
        EXPECT_EQ(way.run(frame, &used), MAT_DECOMPOSE_ERR_ARGUMENT);
        EXPECT_EQ(used.num, count);

        mat_poly_list_holder list;
        EXPECT_EQ(test::asked_to_stop([&] { return way.run(frame, &list); }), MAT_DECOMPOSE_ERR_STOPPED);
        EXPECT_EQ(list.polys, nullptr);
    }
}

// A try that fails for lack of memory is followed by the next rotation.
TEST(decompose, recovers_from_failing_allocations) {
    const mat_cont_holder frame = test::contour(FRAME);
    for (const decomposition_t &way : test::DECOMPOSITIONS) {
        SCOPED_TRACE(way.name);
        test::expect_recovers_from_failing_allocations([&] {
            mat_poly_list_holder list;
            const int32_t status = way.run(frame, &list);
            EXPECT_TRUE(status ? list.num == 0 : list.num >= 2);
            return status;
        });
    }
}

TEST(dcont_holes, a_hole_with_two_points_on_one_edge_is_opened) {
    const std::pair<std::string, int32_t> cases[] = {
        {test::hole(30000, 30000, 30000), 1},
        {"0,40000 20000,30000 20000,50000", 1},
        {"0,30000 30000,0 40000,40000", 1},
        {test::hole(0, 30000, 30000), 0},
        {"0,30000 30000,30000 30000,60000 0,60000 10000,45000", 0},
        {test::hole(0, 30000, 40000) + " | " + test::square(10000, 40000, 9000), 0},
    };
    for (const auto &[hole, holes_left] : cases) {
        mat_cont_holder region = test::contour(test::square(0, 0, 90000) + " | " + hole);
        const double area = test::area_of(region);
        EXPECT_EQ(mat_dcont_fix_bad_holes(region), MAT_CONT_ERR_ARGUMENT);
        ASSERT_EQ(mat__cont_make_inh(&region), 0);
        ASSERT_EQ(mat_dcont_fix_bad_holes(region), 0);
        int32_t holes;
        ASSERT_EQ(mat__cont_holes_isls(region, &holes, nullptr, nullptr), 0);
        EXPECT_EQ(holes, holes_left) << hole;
        EXPECT_NEAR(test::area_of(region), area, 1e6) << hole;
    }
}

}  // namespace
