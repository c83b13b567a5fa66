// What is held, by the source line that asked for it.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace test {

using held_t = std::map<std::string, int64_t>;  // "file:line" and the number of blocks

held_t held_blocks();

// A line for each place that holds more blocks now than in `before`, empty when there is none.
std::string held_beyond(const held_t &before);

// Runs all tests. One that passes fails all the same when it releases a block twice or leaks.
int run_all_tests_with_leak_check();

}  // namespace test
