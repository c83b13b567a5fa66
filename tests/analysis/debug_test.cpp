// The text dump: its exact format, reading it back, damaged files, and the diagnostics in the log.
#include "mat/debug.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "support/alloc_failure.h"
#include "support/boards.h"
#include "support/invariants.h"
#include "support/shapes.h"

namespace {

namespace fs = std::filesystem;
// The line of dashes that opens and closes a dump.
const std::string RULE = std::string(33, '-') + "\n";

// Each test works in a folder of its own and collects the log.
class debug : public testing::Test {
protected:
    // Where C: is not a drive, C:/tmp is a relative path, so the current folder must be changed
    // before it is created. Taking the output once removes a dump that an earlier run may have
    // left.
    void SetUp() override {
        fs::create_directories(folder);
        fs::current_path(folder);
        fs::create_directories("C:/tmp");
        take_output();
        vez__log_set_output([](void *to, const char *, const char *text) { *static_cast<std::string *>(to) += text; },
                            &log);
    }
    // The log is detached first because its target is a member of this object. The current folder
    // is left before it is removed, as some systems refuse to delete a folder in use.
    void TearDown() override {
        vez__log_set_output(nullptr, nullptr);
        fs::current_path(home);
        fs::remove_all(folder);
    }
    // Reads the dump and deletes it, so that the next one starts empty; the writers add to a file
    // that is already there. A missing file gives an empty string.
    static std::string take_output() {
        std::ostringstream text;
        text << std::ifstream("C:/tmp/mat_debug.out").rdbuf();
        fs::remove("C:/tmp/mat_debug.out");
        return text.str();
    }
    // The stream is a temporary, so the file is complete and closed when the statement ends.
    // Earlier input is overwritten.
    static void set_input(const std::string &text) { std::ofstream("C:/tmp/mat_debug.in") << text; }
    static std::string dump_of(const mat__cont_rec_t *cont) {
        EXPECT_EQ(mat__debug_write_cont(cont), 0);
        return take_output();
    }
    static std::string dump_of(const mat__shape_t &shape) {
        EXPECT_EQ(mat__debug_write_shape(&shape), 0);
        return take_output();
    }

    const fs::path home = fs::current_path();
    // The random number keeps the folders of tests that run at the same time apart.
    const fs::path folder = fs::temp_directory_path() / ("mat_debug_" + std::to_string(std::random_device()()));
    std::string log;
};

// Replaces the first match only. If the text is not found, replace throws, so a damage that no
// longer matches the format fails the test instead of passing unnoticed.
std::string replaced(std::string text, const std::string &from, const std::string &to) {
    return text.replace(text.find(from), from.size(), to);
}

// Lengths are printed as integers and in inches of 10160000 units, so 10160 reads 0.001000. The
// writer for millimetres divides by 400000 instead, yet prints the same inch mark. The missing
// break between the contour count and its type is part of the format.
TEST_F(debug, writes_the_format) {
    EXPECT_EQ(dump_of(test::line({10160, -5080}, {0, 10160000}, 1016)),
              RULE +
                  "MAT_SHAPE\n   MAT_SHAPE_LINE\n"
                  "      ps = (10160, -5080) (0.001000\", -0.000500\")\n"
                  "      pe = (0, 10160000) (0.000000\", 1.000000\")\n"
                  "      cap = ROUND \n"
                  "      radius = 1016 (0.000100\")\n" +
                  RULE);

    const mat_cont_holder disc = test::polygon("400000,0>0,0");
    EXPECT_TRUE(dump_of(disc).starts_with(RULE + "MAT_SHAPE_CONT\n   # = 0MAT_CONT_TYPE_POLY\n      nedge = 1\n"));
    EXPECT_TRUE(
        dump_of(cont_shape(disc))
            .starts_with(RULE + "MAT_SHAPE\n   MAT_SHAPE_CONT\n      # = 0MAT_CONT_TYPE_POLY\n         nedge = 1\n"));
    ASSERT_EQ(mat__debug_write_cont_mm(disc), 0);
    EXPECT_NE(take_output().find("      x_max = 400000 (1.000000\")\n"), std::string::npos);

    // The percent sign must come out as it is, which shows that a memo is not taken as a format
    // string. The calls after it share one file, so the expected text also fixes their order.
    mat__debug_write_memo("100%s");
    mat__debug_write_shape(nullptr);
    mat__debug_write_cont(nullptr);
    mat__debug_write_int(nullptr);
    EXPECT_EQ(take_output(), "MEMO - 100%s\nNULL POINTER\n" + RULE + "MAT_SHAPE_CONT\nNULL POINTER\n" + RULE +
                                 "MAT_INT\n   NULL POINTER\n" + RULE);
}

// The extreme coordinates show that the text keeps all 32 bits of a value, with its sign.
TEST_F(debug, reads_shapes_back) {
    const mat__point_t a = {INT32_MIN, 7}, b = {-3, INT32_MAX}, c = {11, -13};
    for (const mat__shape_t &shape :
         {test::point(a), test::seg(a, b), test::curve(a, b, c, true), test::line(a, b, INT32_MAX, MAT_CAP_SQUARE),
          test::circle(c, 5), test::square(c, 6), test::rect(c, 8, 9), test::arc(a, b, c, false, 4)}) {
        const std::string text = dump_of(shape);
        set_input(text);
        mat__shape_t read;
        ASSERT_EQ(mat__debug_read_shape(&read), 0);
        EXPECT_EQ(read.type, shape.type);
        // Compares the whole of s, not just the fields that belong to the type of the shape.
        EXPECT_EQ(std::memcmp(&read.s, &shape.s, sizeof shape.s), 0) << text;
    }

    mat__shape_t read;
    const mat_cont_holder pad = test::contour(test::square(0, 0, 900) + " | 500,400<400,400");
    set_input(dump_of(cont_shape(pad)));
    ASSERT_EQ(mat__debug_read_shape(&read), 0);
    ASSERT_EQ(read.type, MAT_SHAPE_CONT);
    // The contour that was read belongs to the caller, and the temporary holder frees it.
    EXPECT_EQ(test::text_of(mat_cont_holder(read.s.cont)), test::text_of(pad));

    // A shape of this type can be written but is refused on reading. A text without any shape is
    // no error; type 0 tells that nothing was found.
    set_input(dump_of(blank_shape(MAT_SHAPE_POLY)));
    EXPECT_EQ(mat__debug_read_shape(&read), MAT_DEBUG_ERR_ARGUMENT);
    set_input("nothing here");
    EXPECT_EQ(mat__debug_read_shape(&read), 0);
    EXPECT_EQ(read.type, 0u);
}

TEST_F(debug, reads_layers_back) {
    for (const std::string &name : test::layers({"hub-top", "cpu-ground"})) {
        mat_cont_holder copper = test::copper_of(name), read;
        ASSERT_EQ(mat__cont_make_inh(&copper), 0);
        set_input(dump_of(copper));
        ASSERT_EQ(mat__debug_read_cont(&read), 0) << log;
        // The index is -1 in the contour that was read, although the dumped one had gone through
        // mat__cont_make_inh.
        EXPECT_EQ(read->e.hdr.h_ind_id, -1);
        EXPECT_EQ(test::text_of(read), test::text_of(copper));
        EXPECT_EQ(test::faults_of(read), "");
    }
}

// Each polygon still names the next island of the contour that it came from.
TEST_F(debug, reads_single_polygons_back) {
    mat_cont_holder cont = test::contour(test::square(0, 0, 900) + " | " + test::square(2000, 0, 900));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    int32_t count;
    uint8_t too_many, inner_islands, is_island_of[2];
    // Starts as null pointers, so that no slot holds a stray address.
    mat__cont_rec_t *polys[2] = {};
    ASSERT_EQ(mat__cont_poly_dup(cont, &count, &too_many, &inner_islands, polys, is_island_of, 2), 0);
    for (mat__cont_rec_t *poly : polys) {
        // Takes over the polygon at once, so it is freed even if an assertion leaves the loop
        // early.
        const mat_cont_holder owner(poly);
        set_input(dump_of(poly));
        mat_cont_holder read;
        ASSERT_EQ(mat__debug_read_cont(&read), 0);
        EXPECT_EQ(test::text_of(read), test::text_of(poly));
    }
}

TEST_F(debug, refuses_damaged_contours) {
    mat_cont_holder cont = test::contour(test::square(0, 0, 900) + " | " + test::square(2000, 0, 900));
    ASSERT_EQ(mat__cont_make_inh(&cont), 0);
    const std::string good = dump_of(cont);
    // Each pair damages one value at its first place in the dump. The counts are too small,
    // negative or far too large, and 13 is just one short of the 14 records. An island index of 14
    // lies just past the last record, and 2 points at a record that does not start an island. The
    // entry for ntop puts a 4 in front of the digits, so a value of 2 would become 42.
    const std::pair<const char *, const char *> damages[] = {
        {"nrec = 14", "nrec = 1"},         {"nrec = 14", "nrec = 2000000000"},  {"nrec = 14", "nrec = 13"},
        {"nedge = 4", "nedge = -1"},       {"nedge = 4", "nedge = 2147483647"}, {"ntop = ", "ntop = 4"},
        {"next_isl = 8", "next_isl = 14"}, {"next_isl = 8", "next_isl = 2"},    {"TYPE_HDR", "TYPE_SEG"},
        {"TYPE_SEG", "TYPE_HDR"},          {"TYPE_SEG", "TYPE_OTHER"},
    };
    for (const auto &[from, to] : damages) {
        set_input(replaced(good, from, to));
        mat_cont_holder read;
        EXPECT_EQ(mat__debug_read_cont(&read), MAT_DEBUG_ERR_ARGUMENT) << to;
    }

    // A file that is cut short, or has a long run of other characters anywhere, is refused or has all its records.
    for (size_t at = 0; at < good.size(); at += 7) {
        for (const std::string &text : {good.substr(0, at), std::string(good).insert(at, 500, 'x')}) {
            set_input(text);
            mat_cont_holder read;
            // Success with no contour is a valid answer too, for example when the cut comes before
            // the contour starts.
            if (mat__debug_read_cont(&read) != 0 || !read) continue;
            // A text that was cut must at least reach the last end point. One with an insertion is
            // longer than the good text and passes by itself, so there it matters that reading
            // comes to an orderly end.
            EXPECT_GT(text.size(), good.rfind("pe ="));
        }
    }
}

// The replay functions take both shapes from one input file, so two dumps are simply joined.
TEST_F(debug, replays_two_shapes) {
    const mat_cont_holder square = test::contour(test::square(0, 0, 1000));
    set_input(dump_of(cont_shape(square)) + dump_of(test::seg({500, 500}, {500, 3000})));
    ASSERT_EQ(mat__debug_int(), 0);
    // The segment runs up at x = 500 and leaves the square through its top edge at y = 1000, which
    // gives the point.
    EXPECT_TRUE(take_output().ends_with("\npt = (500, 1000) (0.000049\", 0.000098\")\n   tangent = FALSE\n" + RULE));

    set_input(dump_of(cont_shape(square)) + dump_of(test::circle({500, 12160}, 1000)));
    ASSERT_EQ(mat__debug_dist(), 0);
    // The circle reaches down to 12160 - 1000 = 11160 and the square up to 1000, so 10160 units
    // lie between them.
    EXPECT_TRUE(take_output().ends_with(
        "   dist = 10160 (0.001000\")\n   intrsect = FALSE\n   inclusion = MAT_DIST_INC_NONE\n" + RULE));
    // Both functions read the input anew on each attempt, so the file must stay until these two
    // checks are done. After its removal a missing file counts as an argument error.
    test::expect_survives_failing_allocations(mat__debug_dist);
    test::expect_survives_failing_allocations(mat__debug_int);

    fs::remove("C:/tmp/mat_debug.in");
    EXPECT_EQ(mat__debug_dist(), MAT_DEBUG_ERR_ARGUMENT);
}

TEST_F(debug, reading_and_writing_survive_failing_allocations) {
    const mat_cont_holder cont = test::contour(test::square(0, 0, 900) + " | 500,400<400,400");
    const mat__shape_t shape = cont_shape(cont);
    set_input(dump_of(shape));
    // The log callback appends to a string, so it is detached before allocations are made to fail.
    vez__log_set_output(nullptr, nullptr);
    test::expect_survives_failing_allocations([] {
        mat_cont_holder read;
        return mat__debug_read_cont(&read);
    });
    test::expect_survives_failing_allocations([] {
        mat__shape_t read;
        const int32_t status = mat__debug_read_shape(&read);
        // The contour pointer is set only by a successful read; after a failure it must not be
        // freed.
        if (status == 0) mat__cont_free(read.s.cont);
        return status;
    });

    // Zeroed results are enough here, as only the writing is tested and not the values.
    const mat__dist_t dist = {};
    const mat__ip_t points = {};
    test::expect_survives_failing_allocations([&] { return mat__debug_write_cont(cont); });
    test::expect_survives_failing_allocations([&] { return mat__debug_write_cont_mm(cont); });
    test::expect_survives_failing_allocations([&] { return mat__debug_write_shape(&shape); });
    test::expect_survives_failing_allocations([&] { return mat__debug_write_dist(&dist); });
    test::expect_survives_failing_allocations([&] { return mat__debug_write_int(&points); });
    test::expect_survives_failing_allocations([&] { return mat__debug_write_memo("a memo of some length"); });
}

// The outer square has the 4 segments and the round hole the 1 curve, so the two maxima come from
// different polygons.
TEST_F(debug, logs_statistics) {
    ASSERT_EQ(mat__debug_analyze_cont(test::contour(test::square(0, 0, 900) + " | 500,400<400,400")), 0);
    EXPECT_EQ(log, "Contour has: 11 records. 4 segments. 1 curves.\n   1 islands, 1 holes.\n"
                   "\n polygon with max number of curves has: 1 curves. 0 seg.\n"
                   "\n polygon with max number of segments has: 0 curves. 4 seg.\n");
}

// The self-tests take too long under sanitizers and without optimisation.
#if defined(NDEBUG) && !defined(__SANITIZE_ADDRESS__)
TEST_F(debug, self_tests_count_wrong_answers) {
    ASSERT_EQ(mat__debug_check_pt_in_curve(), 0);
    EXPECT_TRUE(log.ends_with("wrong cases: 0\n")) << log;
    EXPECT_NE(log.find("checked: 31000000 combinations"), std::string::npos);

    // The ends of the arcs in doubles are rounded off their circle, so about one probe an arc is disputed.
    ASSERT_EQ(mat__debug_check_dpt_in_dcurve(0), 0);
    // The number after the last colon of the log is the count of disputed probes. It is held below
    // a bound instead of at 0, since rounding makes some of them unavoidable.
    EXPECT_LT(std::stoi(log.substr(log.rfind(':') + 1)), 16000) << log;
}
#endif

}  // namespace
