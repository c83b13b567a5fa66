// Progress frames that close themselves, so that a failed or stopped operation leaves none open.
//
//     mat_progress progress(TEXT, MAT_..._ERR_STOPPED);
//     TRY(progress.open(count));
//     for (...) TRY(progress.advance(1));
//     return progress.close();
#pragma once

#include "kernel/base/holders.h"

// Each call returns `stopped_status` when the host has asked to stop, and 0 otherwise.
// An operation that cannot be stopped passes 0.
class mat_progress : mat_no_copy {
public:
    mat_progress(const char *frame_text, int32_t status_when_stopped, const char *module_name = MAT_MODULE)
        : text(frame_text), module(module_name), stopped_status(status_when_stopped) {}
    ~mat_progress() {
        if (is_in_step) vez__com_progress_step_close(text, 1, module, 0, nullptr);
        if (is_open) close();
    }

    int32_t open(int64_t steps) {
        is_open = true;
        vez__com_progress_frame_open(text, sat_i32(steps), module, 0, &stop);
        return status();
    }

    // A step that is done with this call.
    int32_t advance(int32_t weight) {
        vez__com_progress_step_open(text, weight, 1, module, 0, &stop);
        return status();
    }

    // A step that lasts while `work` runs, which returns a status. The frames that it opens fill the step.
    template <class Work>
    int32_t step(int32_t weight, Work &&work) {
        is_in_step = true;
        vez__com_progress_step_open(text, weight, 0, module, 0, &stop);
        const int32_t failure = status() ? status() : work();
        is_in_step = false;
        vez__com_progress_step_close(text, failure != 0, module, 0, &stop);
        return failure ? failure : status();
    }

    int32_t close() {
        is_open = false;
        vez__com_progress_frame_close(text, module, 0, &stop);
        return status();
    }

private:
    int32_t status() const { return stop ? stopped_status : 0; }

    const char *text, *module;
    int32_t stopped_status;
    uint8_t stop = 0;
    bool is_open = false, is_in_step = false;
};

// While one of these lives, the display stands still and no stop is reported.
struct mat_progress_freeze : mat_no_copy {
    mat_progress_freeze() { vez__com_progress_freeze(1); }
    ~mat_progress_freeze() { vez__com_progress_freeze(0); }
};
