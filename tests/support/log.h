// What the library logs.
#pragma once

#include <string>

#include "vez/lowlevel.h"

namespace test {

// Collects the log while it lives.
struct log_watch {
    std::string text;

    log_watch() {
        vez__log_set_output(
            [](void *self, const char *, const char *line) { static_cast<log_watch *>(self)->text += line; }, this);
    }
    log_watch(const log_watch &) = delete;
    ~log_watch() { vez__log_set_output(nullptr, nullptr); }
};

}  // namespace test
