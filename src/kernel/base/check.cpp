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
