// Failing allocations, for every operation that allocates:
//
//     test::expect_survives_failing_allocations(
//         [&] {
//             mat__cont_t *copy = nullptr;
//             const int32_t status = mat__cont_dup(board, &copy);
//             if (status == 0) mat__cont_free(copy);
//             return status;
//         },
//         [&] { return text_of(board); });
//
// The operation runs again and again, each of its allocations failing in turn, those of C++ containers included, and at
// last once with none failing. Demanded are a non-zero status whenever an allocation failed, 0 in the last run, the
// same text from `snapshot` after each failed run as before it, and nothing held that wasn't before.
//
// Scratch memory that a module keeps for its next call needs no mark, here or in any other test: a block counts as
// leaked when the same thing, done once more, holds one more. See leaks.cpp.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace test {

// `run` does nothing but call the operation and, when it succeeded, release what it gave.
// `snapshot` is the caller's data as text, or empty where the operation changes none.
void expect_survives_failing_allocations(const std::function<int32_t()> &run,
                                         const std::function<std::string()> &snapshot = {});

// The same for an operation that tries again after a failure, as boolean operations do with their backup engine. It may
// succeed although an allocation failed, so `run` has to check the result itself.
void expect_recovers_from_failing_allocations(const std::function<int32_t()> &run);

}  // namespace test
