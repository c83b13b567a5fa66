// The decomposition by horizontal cuts, and strokes along horizontal runs.
#include <gtest/gtest.h>

#include <sstream>

#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/planes.h"
#include "support/regions.h"
// The support headers name the module, which this one needs.
#include "fill/fill/fill_partition.h"

using namespace test;

namespace {

struct decomposition : mat__fill_poly_list_t, mat_no_copy {
    int32_t status;

    decomposition(const mat__cont_rec_t *cont, bool controlled, int32_t island_offset = 0, int32_t hole_offset = 0)
        : mat__fill_poly_list_t() {
        status = mat__fill_decompose_controlled(cont, island_offset, hole_offset, controlled, this);
    }
    ~decomposition() { mat__fill_free_poly_list(this, 1); }
    std::span<mat__cont_rec_t *> pieces() const { return {polys, static_cast<size_t>(num)}; }

    double area() const {
        double sum = 0;
        for (const mat__cont_rec_t *piece : pieces())
            sum += area_of(piece);
        return sum;
    }

    // Empty when the pieces make up the region, each part of it once.
    std::string fault(const mat__cont_rec_t *region, int32_t tolerance) const {
        if (status != 0 || num == 0) return "no pieces";
        mat_operands operands;
        for (const mat__cont_rec_t *piece : pieces())
            operands.add_borrowed(piece);
        mat_cont_holder united;
        if (operands.combine(united)) return "the pieces cannot be united";
        if (std::fabs(area() - area_of(united)) > 0.002 * area()) return "the pieces overlap";
        return mismatch(united, region, tolerance);
    }
};

const std::string FRAME = square(0, 0, 900000) + " | " + hole(300000, 300000, 300000);
const std::string ROUND_HOLE = square(0, 0, 900000) + " | 550000,450000<450000,450000";

TEST(fill_decompose, cuts_at_vertices_or_only_at_extremes) {
    const struct {
        const char *name;
        std::string text;
        int32_t pieces, controlled_pieces;
    } cases[] = {
        {"square", square(0, 0, 900000), 1, 1},
        {"disc", "100000,0>0,0", 1, 1},
        {"frame", FRAME, 4, 4},
        {"round hole", ROUND_HOLE, 4, 4},
        {"cut between two vertices", "0,-90000 -90000,0 0,90000 90000,0", 2, 1},
        {"slanted", "5000000,7000000 4900000,7300000 5200000,7400000 5300000,7100000", 3, 1},
        {"holes at one height", FRAME + " | " + hole(700000, 300000, 100000), 6, 6},
        {"arc that starts beside its top", "10,100000>0,0 100000,0 0,0", 1, 1},
    };
    for (const auto &c : cases) {
        for (const bool controlled : {false, true}) {
            const mat_cont_holder cont = contour(c.text);
            const decomposition result(cont, controlled);
            EXPECT_EQ(result.num, controlled ? c.controlled_pieces : c.pieces) << c.name << controlled;
            EXPECT_EQ(result.fault(cont, 200), "") << c.name << controlled;
        }
    }
}

TEST(fill_decompose, pieces_make_up_the_islands_of_a_layer) {
    for (const std::string &name : layers({"hub-top", "kit-top", "cpu-ground"})) {
        const mat_cont_holder copper = copper_of(name);
        std::vector<mat_cont_holder> islands;
        each_poly(copper.cont, [&](mat__cont_rec_t *poly, int32_t) {
            if (is_island(poly)) mat__cont_create_fn(2, &islands.emplace_back(), __FILE__, __LINE__);
            mat__cont_add_phys_poly(poly, &islands.back());
        });
        for (const bool controlled : {false, true}) {
            size_t bad = 0, pieces = 0, many_sided = 0;
            for (const mat_cont_holder &island : islands) {
                const decomposition result(island, controlled);
                bad += !result.fault(island, controlled ? 3100 : 200).empty();
                pieces += result.pieces().size();
                for (const mat__cont_rec_t *piece : result.pieces())
                    many_sided += !controlled && piece->e.poly.nedge > 4;
            }
            EXPECT_LE(bad, islands.size() / 100) << name << controlled;
            EXPECT_LE(many_sided, pieces / 100) << name;
        }
    }
}

TEST(fill_decompose, offsets_apply_to_islands_and_holes_apart) {
    const mat_cont_holder frame = contour(FRAME);
    const mat_cont_holder expected = contour(square(50000, 50000, 800000) + " | " + hole(400000, 400000, 100000));
    EXPECT_EQ(decomposition(frame, false, -50000, 100000).fault(expected, 200), "");
    EXPECT_EQ(decomposition(frame, false, 0, 200000).fault(contour(square(0, 0, 900000)), 200), "");
}

TEST(fill_decompose, levels_holes_without_changing_the_contour) {
    const mat_cont_holder cont =
        contour(square(0, 0, 900000) + " | 300000,300000 600000,301500 600000,600000 300000,600000");
    const std::string before = records_of(cont);
    EXPECT_EQ(decomposition(cont, true).fault(contour(FRAME), 200), "");
    EXPECT_EQ(records_of(cont), before);
}

TEST(fill_decompose, thinning_drops_the_start_of_short_segments) {
    const std::pair<std::string, std::string> cases[] = {
        {"0,0 0,9000 600,9000 9000,8000 9000,0", "0,0 600,9000 9000,8000 9000,0"},
        {"0,0 0,5000 0,9000 9000,8000 9000,0", "0,0 0,5000 0,9000 9000,8000 9000,0"},
        {"0,0 0,9000 9000,8000 600,0", "0,0 0,9000 9000,8000 600,0"},
    };
    for (const auto &[before, after] : cases) {
        mat_cont_holder poly = polygon(before);
        EXPECT_EQ(mat_fill_poly_drop_vertices(poly), 0);
        EXPECT_EQ(text_of(poly), after);
    }
}

TEST(fill_decompose, refuses_a_used_list_and_what_is_no_contour) {
    const mat_cont_holder frame = contour(FRAME);
    decomposition result(frame, false);
    EXPECT_EQ(mat__fill_decompose(frame, 0, 0, &result), MAT_FILL_ERR_ARGUMENT);
    EXPECT_EQ(result.num, 4);
    EXPECT_EQ(mat__fill_free_poly_list(&result, 1), 0);
    EXPECT_EQ(mat__fill_decompose(frame.cont + 4, 0, 0, &result), MAT_FILL_ERR_ARGUMENT);
    EXPECT_EQ(mat__fill_free_poly_list(&result, 0), 0);
}

TEST(fill_decompose, survives_failing_allocations) {
    const mat_cont_holder cont = contour(ROUND_HOLE);
    for (const bool controlled : {false, true}) {
        expect_recovers_from_failing_allocations([&] {
            const decomposition result(cont, controlled);
            EXPECT_EQ(result.num, result.status == 0 ? 4 : 0);
            return result.status;
        });
    }
}

TEST(fill_place_hline, strokes_the_parts_of_a_run_that_are_clear) {
    const std::string ramp = "0,0 0,500000 600000,500000 600000,5000 400000,3000 380000,2800 360000,2600";
    const struct {
        const char *name;
        std::string region;
        int32_t xs, xe, y, overlap;
        std::string strokes;
    } cases[] = {
        {"too short", FRAME, 100000, 100009, 100000, 0, ""},
        {"free", FRAME, 200000, 100000, 100000, 0, "100002..199998 r5080 "},
        {"from side to side", FRAME, 0, 900000, 100000, 0, "5080..894920 r5080 "},
        {"wide overlap", FRAME, 0, 900000, 100000, 9000, "10160..889840 r10160 "},
        {"across a hole", FRAME, 0, 900000, 450000, 0, "5084..294918 r5080 605082..894918 r5080 "},
        {"inside a hole", FRAME, 400000, 500000, 450000, 0, ""},
        {"too near to the bottom", FRAME, 100000, 200000, 3000, 0, ""},
        {"into short edges at a flat angle", ramp, 0, 590000, 7500, 0, "5084..335038 r5080 "},
    };
    for (const auto &c : cases) {
        const mat_cont_holder region = contour(c.region);
        mat_fill_graph_t graph;
        each_poly(region.cont, [&](const mat__cont_rec_t *poly, int32_t) {
            for (const mat__cont_rec_t &edge : edges_of(poly))
                mat_fill_copy_edge(edge, {}, graph);
        });
        mat__fill_setup_t setup;
        mat__fill_default_setup(&setup, 0);
        setup.overlap = c.overlap;
        mat__fill_lines_t lines;
        mat__fill_construct(&lines, 1);
        EXPECT_EQ(mat_fill_place_hline(c.xs, c.y, c.xe, c.y, graph.g_cont, setup, &lines), 0) << c.name;
        std::ostringstream text;
        for (const mat__fill_line_t &line : std::span(lines.lines, static_cast<size_t>(lines.num)))
            text << line.ps.x << ".." << line.pe.x << " r" << line.w.r << " ";
        EXPECT_EQ(text.str(), c.strokes) << c.name;
        mat__fill_destruct(&lines);
    }
}

}  // namespace
