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

// Whether a status of any module says that the host stopped the operation.
inline bool mat_is_stop(int32_t status) {
    constexpr int32_t STOPS[] = {MAT_CONT_ERR_STOPPED,  MAT_COP_ERR_STOPPED,   MAT_FILL_ERR_STOPPED,
                                 MAT_SORT_ERR_STOPPED,  MAT_PLINE_ERR_STOPPED, MAT_FOPT_ERR_STOPPED,
                                 MAT_BLAZE_ERR_STOPPED, MAT_DCONT_ERR_STOPPED, MAT_DECOMPOSE_ERR_STOPPED};
    return std::ranges::find(STOPS, status) != std::end(STOPS);
}

// Some modules have one status for lack of memory and for bad input. This tells the two apart.
class mat_memory_watch {
public:
    bool saw_failure() const { return mat_failed_allocations != failures_before; }

private:
    int64_t failures_before = mat_failed_allocations;
};
