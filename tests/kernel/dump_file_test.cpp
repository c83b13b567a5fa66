// Dump files are replaced or continued, and never written through a link.
#include "kernel/base/dump_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "vez/lowlevel.h"

namespace {

std::string content_of(const std::string &path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(dump_file, replaces_appends_and_refuses_links) {
    char name[260];
    ASSERT_EQ(vez__fs_tempname(testing::TempDir().c_str(), "dump", name), 0);
    const std::string path = name, link = path + ".link";
    std::fputs("a long first text", mat_open_dump_file(name).get());
    std::fputs("one ", mat_open_dump_file(name).get());
    std::fputs("two", mat_open_dump_file(name, mat_dump_mode_t::APPEND).get());
    EXPECT_EQ(content_of(path), "one two");

#ifndef _WIN32  // Making a symbolic link takes a privilege there.
    std::filesystem::create_symlink(path, link);
    EXPECT_FALSE(mat_open_dump_file(link.c_str()));
    std::filesystem::remove(link);
#endif
    std::filesystem::create_hard_link(path, link);
    EXPECT_FALSE(mat_open_dump_file(link.c_str()));
    EXPECT_EQ(content_of(path), "one two");
    std::filesystem::remove(link);
    std::filesystem::remove(path);
}
