// Kinds of failure, for callers that try another method after one has failed.
#pragma once

#include <algorithm>

#include "kernel/base/check.h"

// Whether a status of any module says that memory ran out.
inline bool mat_is_out_of_memory(int32_t status) {
    return std::ranges::any_of(MAT_MODULES, [&](const mat_module_t &module) {
        return status == module.memory_status && status != module.check_status;
    });
}

// Some modules have one status for lack of memory and for bad input. This tells the two apart.
class mat_memory_watch {
public:
    bool saw_failure() const { return mat_failed_allocations != failures_before; }

private:
    int64_t failures_before = mat_failed_allocations;
};
