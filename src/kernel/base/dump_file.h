// Debug dumps have fixed names in folders that all users may write to. Somebody else could put a link there, so that
// the dump would overwrite another file of the user.
#pragma once

#include <cstdio>
#include <memory>

struct mat_file_close {
    void operator()(std::FILE *file) const { std::fclose(file); }
};
using mat_file = std::unique_ptr<std::FILE, mat_file_close>;

enum class mat_dump_mode_t {
    REPLACE,
    APPEND
};

// Opens a text file for writing, and creates it where it is missing. The result is null when that fails, and when the
// name is a symbolic link, one of several hard links, or anything but a regular file.
mat_file mat_open_dump_file(const char *path, mat_dump_mode_t mode = mat_dump_mode_t::REPLACE);
