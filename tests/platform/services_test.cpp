// Log, configuration, progress, sorted lists, strings and files.

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "support/alloc_failure.h"
#include "support/environment.h"
#include "vez/lowlevel.h"

namespace {

// Collects what a host's own log receives.
class host_log {
public:
    std::string text;

    host_log() {
        vez__log_set_output(
            [](void *all, const char *severity, const char *line) {
                *static_cast<std::string *>(all) += std::string(severity) + "|" + line;
            },
            &text);
    }
    ~host_log() { vez__log_set_output(nullptr, nullptr); }
};

TEST(log, reaches_the_host_unless_it_is_off) {
    host_log log;
    vez__log_write("INTERNAL", "(%s) at %s %d\n", "a > 0", "mat/mat_cont", 12);
    vez__log_disable_stdout();
    vez__log_write("WARNING", "@$@#mat_cop@$@#GENERAL@$@#7@$@#%s\n", "soft");
    vez__log_enable_stdout();
    vez__log_enable(0);
    vez__log_enable(0);
    vez__log_enable(1);
    vez__log_write("ERROR", "still off\n");
    vez__log_enable(1);
    for (int i = 0; i < 25; ++i)
        vez__log_show_progress(i, -10, "edges", 25, "%d open", i / 5);
    EXPECT_EQ(log.text, "INTERNAL|(a > 0) at mat/mat_cont 12\nWARNING|soft\n"
                        "NONE|edges 0/25 0 openNONE|edges 10/25 2 openNONE|edges 20/25 4 open");

    const std::string long_text(5000, 'x');
    log.text.clear();
    vez__log_write("NONE", "%s", long_text.c_str());
    EXPECT_EQ(log.text, "NONE|" + long_text);
}

TEST(log, wipes_a_longer_counter_line) {
    testing::internal::CaptureStderr();
    vez__log_write_override("%s", "union 1199/1199");
    vez__log_write_override("%s", "trace 100/200");
    vez__log_write("NONE", "done\n");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "\runion 1199/1199\rtrace 100/200  \ndone\n");
}

TEST(log, knows_debug_switches_by_name) {
    test::set_environment("VEZ_DEBUG", "mat_raster,cop");
    EXPECT_TRUE(vez__log_print_debug("cop"));
    EXPECT_TRUE(vez__log_print_debug("mat_raster"));
    EXPECT_FALSE(vez__log_print_debug("mat"));
    test::set_environment("VEZ_DEBUG", "");
    EXPECT_FALSE(vez__log_print_debug("cop"));
}

TEST(configuration, asks_the_host_then_the_file) {
    char name[260];
    const std::string folder = testing::TempDir();
    ASSERT_EQ(vez__fs_tempname(folder.c_str(), "settings", name), 0);
    std::ofstream(name)
        << "\xEF\xBB\xBFwidth = 2.5e3  # units\n\n# more\nfast=yes\nhost = 1\r\nbroken = 12 mm\nno value\n"
           "late = 3\nlate = oops\n";
    test::set_environment("VEZ_CONFIG", name);

    const auto value_of = [](const char *key) {
        double value = 0;
        uint8_t found = 9;
        EXPECT_EQ(vez__cfg_get(key, &value, &found), 0);
        return found ? std::to_string(value) : "none";
    };
    host_log log;
    EXPECT_EQ(vez__cfg_set("host", 7), 0);
    EXPECT_EQ(value_of("width"), "2500.000000");
    EXPECT_EQ(value_of("fast"), "1.000000");
    EXPECT_EQ(value_of("host"), "7.000000");
    EXPECT_EQ(value_of("broken"), "none");
    EXPECT_EQ(value_of("late"), "none");
    EXPECT_EQ(value_of("missing"), "none");
    vez__cfg_unset("host");
    EXPECT_EQ(value_of("host"), "1.000000");
    const std::string place = std::string("WARNING|not a setting at ") + name;
    EXPECT_EQ(log.text, place + " 6: broken = 12 mm\n" + place + " 7: no value\n" + place + " 9: late = oops\n");

    test::set_environment("VEZ_CONFIG", "");
    EXPECT_EQ(value_of("width"), "none");
    std::remove(name);
}

TEST(progress, moves_through_nested_frames) {
    struct display_t {
        std::string text;
        double stop_at = 0.7;
    } display;
    vez__com_set_display(
        [](void *context, const char *text, double done) -> int32_t {
            auto *shown = static_cast<display_t *>(context);
            char line[64];
            std::snprintf(line, sizeof line, "%s %.3f\n", text, done);
            shown->text += line;
            return done >= shown->stop_at;
        },
        &display);

    uint8_t stop = 9;
    vez__com_progress_frame_open("all", 4, "here", 1, &stop);
    vez__com_progress_step_open("@$@#mat_fill@$@#GENERAL@$@#12@$@#read", 1, 1, "here", 1, &stop);
    vez__com_progress_step_open("join", 2, 0, "here", 1, &stop);
    vez__com_progress_frame_open("join", 2, "here", 1, nullptr);
    vez__com_progress_step_open("half", 1, 1, "here", 1, &stop);
    EXPECT_EQ(stop, 0);
    vez__com_progress_freeze(1);
    vez__com_progress_step_open("unseen", 1, 1, "here", 1, &stop);
    EXPECT_EQ(stop, 0);
    vez__com_progress_freeze(0);
    vez__com_progress_frame_close("join", "here", 1, &stop);
    EXPECT_EQ(stop, 1);
    vez__com_progress_step_close("join", 0, "here", 1, nullptr);
    vez__com_progress_frame_close("all", "here", 1, &stop);
    EXPECT_EQ(stop, 1);
    EXPECT_EQ(display.text,
              "all 0.000\nread 0.250\njoin 0.250\njoin 0.250\nhalf 0.500\njoin 0.750\njoin 0.750\nall 1.000\n");

    vez__com_progress_frame_open("next", 1, "here", 1, &stop);
    EXPECT_EQ(stop, 0);
    vez__com_progress_frame_close("next", "here", 1, nullptr);
    vez__com_set_display(nullptr, nullptr);
}

TEST(sorted_list, keeps_values_in_order_and_twice) {
    test::expect_survives_failing_allocations([] {
        vez__sort_ind_list_t list, copy;
        if (vez__sort_ind_list_construct(&list, 2, 3) != 0) return 1;
        int32_t status = 0;
        for (const int32_t value : {5, -3, 9, 5, INT32_MIN, 7, INT32_MAX, 5}) {
            if (status == 0) status = vez__sort_ind_list_add(&list, value);
        }
        if (status == 0) status = vez__sort_ind_list_dup(&list, &copy);
        if (status == 0) {
            const int32_t sorted[] = {INT32_MIN, -3, 5, 5, 5, 7, 9, INT32_MAX};
            EXPECT_TRUE(copy.num == 8 && std::equal(sorted, sorted + 8, copy.ind));
            vez__sort_ind_list_destruct(&copy);
        }
        vez__sort_ind_list_destruct(&list);
        return status;
    });
}

TEST(strings, append_and_compare) {
    char buffer[8] = "ab";
    EXPECT_STREQ(vez__str_ncat(buffer, "cd", sizeof buffer), "abcd");
    EXPECT_STREQ(vez__str_ncat(buffer, "efghij", sizeof buffer), "abcdefg");
    EXPECT_STREQ(vez__str_ncat(buffer, "x", sizeof buffer), "abcdefg");
    EXPECT_TRUE(vez__str_eq_nc_not_multibyte("Top Layer", "tOP lAYER"));
    EXPECT_FALSE(vez__str_eq_nc_not_multibyte("top", "topp"));
    EXPECT_FALSE(vez__str_eq_nc_not_multibyte("[", "{"));
}

TEST(files, get_names_of_their_own) {
    const std::string folder = testing::TempDir();
    char first[260], second[260];
    ASSERT_EQ(vez__fs_tempname(folder.c_str(), "report", first), 0);
    ASSERT_EQ(vez__fs_tempname(folder.c_str(), "report", second), 0);
    EXPECT_STRNE(first, second);
    EXPECT_TRUE(std::ifstream(first).good());
    std::remove(first);
    std::remove(second);
    EXPECT_NE(vez__fs_tempname((folder + "/not/there").c_str(), "report", first), 0);
}

}  // namespace
