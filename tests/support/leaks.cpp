// Finds leaks in any test, without telling anyone about scratch memory.
//
// Modules keep scratch memory from one call for the next, so a test may well end with more blocks held than it began
// with. Such tests run once more at the end: scratch memory is there by now, and what still gets more is a leak.

#include "support/leaks.h"

#include <gtest/gtest.h>

#include "vez/lowlevel.h"

namespace {

class leak_listener : public testing::EmptyTestEventListener {
public:
    std::string suspects;  // tests that ended with more held than before, as a filter
    bool repeats = false;  // whether this is their second run

    void OnTestStart(const testing::TestInfo &) override {
        held = test::held_blocks();
        bad = vez__mem_bad();
    }

    void OnTestEnd(const testing::TestInfo &info) override {
        EXPECT_EQ(vez__mem_bad(), bad) << "a block was released that was not held; the log above names the place";
        if (!info.result()->Passed()) return;
        const std::string more = test::held_beyond(held);
        if (more.empty()) return;

        if (repeats) {
            ADD_FAILURE() << "leaked by each run of this test:\n" << more;
        } else {
            suspects += std::string(suspects.empty() ? "" : ":") + info.test_suite_name() + "." + info.name();
        }
    }

private:
    test::held_t held;
    int64_t bad = 0;
};

}  // namespace

test::held_t test::held_blocks() {
    held_t held;
    const auto count = [](void *all, const void *, size_t, const char *file, int32_t line) {
        ++(*static_cast<held_t *>(all))[std::string(file) + ":" + std::to_string(line)];
    };
    vez__mem_visit(count, &held);
    return held;
}

std::string test::held_beyond(const held_t &before) {
    std::string more;
    for (const auto &[place, count] : held_blocks()) {
        const auto earlier = before.find(place);
        const int64_t added = count - (earlier == before.end() ? 0 : earlier->second);
        if (added > 0) more += "    " + place + ": " + std::to_string(added) + " blocks\n";
    }
    return more;
}

int test::run_all_tests_with_leak_check() {
    auto *listener = new leak_listener;
    testing::UnitTest::GetInstance()->listeners().Append(listener);
    const int result = RUN_ALL_TESTS();
    if (result != 0 || listener->suspects.empty()) return result;

    std::printf("\nOnce more, the tests that ended with more memory held than before:\n");
    listener->repeats = true;
    GTEST_FLAG_SET(filter, listener->suspects);
    return RUN_ALL_TESTS();
}
