#define MAT_MODULE "mat/mat_check"
#include "kernel/base/check.h"

void mat_check_failed(const char *condition, const char *module, int32_t line) {
    vez__log_write("INTERNAL", "(%s) at %s %d\n", condition, module, line);
    vez__err_sound();
}

void mat_check_failed_softly(const char *condition, const char *module, int32_t line) {
    vez__log_disable_stdout();
    vez__log_write("INTERNAL", "(%s) at %s %d\n", condition, module, line);
    vez__log_enable_stdout();
}

void mat_callee_failed(int32_t status, const char *module, int32_t line) {
    // Cell tables and index lists have one status for all failures. With the arguments they get here, it means memory.
    constexpr int32_t SUPPORT_LIBRARY_FAILED = 1;
    if (status == SUPPORT_LIBRARY_FAILED) ++mat_failed_allocations;
    vez__log_status_check(module, line);
}
