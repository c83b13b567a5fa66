// Nested progress frames with weighted steps, shown by a function of the host.
//
//   part done   0 ........ base ............... base + share ........ 1
//   the frame              |  step  |  step  |  ....  |
//   a frame inside         |        |[frame ]|              fills the open step of the frame around it

#include <algorithm>

#include "catalogue.h"
#include "vez/lowlevel.h"

namespace {

struct frame_t {
    double base;    // part of the whole that was done when the frame was opened
    double share;   // part of the whole that the frame stands for
    int32_t steps;  // weights announced
    int32_t done;   // weights of finished steps
    int32_t open;   // weight of the open step, 0 without one
};

constexpr int32_t MAX_FRAMES = 64;  // frames nested deeper than this are counted only

frame_t frames[MAX_FRAMES];
int32_t depth;
int32_t times_frozen;
bool display_is_on = true;
bool stop_asked;
double shown;  // part last displayed: a frame with more steps than announced never moves it back

vez__com_display_fn_t host_display;
void *host_context;

frame_t *top() {
    return depth > 0 && depth <= MAX_FRAMES ? &frames[depth - 1] : nullptr;
}

double part_of(const frame_t &frame, int32_t weights) {
    const double part = frame.steps > 0 ? static_cast<double>(weights) / frame.steps : 0.0;
    return frame.base + frame.share * std::clamp(part, 0.0, 1.0);
}

void show(const char *text, double done) {
    if (!host_display || !display_is_on || times_frozen > 0) return;

    shown = std::clamp(std::max(shown, done), 0.0, 1.0);
    try {
        if (host_display(host_context, text ? catalogue_text(text) : "", shown) != 0) stop_asked = true;
    } catch (...) {  // The frames that are open must still be closed, perhaps while another exception passes them.
        stop_asked = true;
    }
}

void answer(uint8_t *stop) {
    if (stop) *stop = stop_asked && times_frozen == 0;
}

}  // namespace

void vez__com_set_display(vez__com_display_fn_t display, void *context) {
    host_display = display;
    host_context = context;
}

void vez__com_progress_frame_open(const char *text, int32_t steps, const char *, int32_t, uint8_t *stop) {
    frame_t opened = {0, 1, std::max(steps, 0), 0, 0};
    if (const frame_t *around = top()) {
        opened.base = part_of(*around, around->done);
        opened.share = part_of(*around, around->done + around->open) - opened.base;
    } else if (depth == 0) {
        stop_asked = false;
        shown = 0;
    }
    ++depth;
    if (frame_t *frame = top()) {
        *frame = opened;
        show(text, opened.base);
    }
    answer(stop);
}

void vez__com_progress_frame_close(const char *text, const char *, int32_t, uint8_t *stop) {
    if (const frame_t *frame = top()) show(text, frame->base + frame->share);
    answer(stop);
    if (depth > 0) --depth;
}

void vez__com_progress_step_open(const char *text, int32_t size, int32_t flag, const char *, int32_t, uint8_t *stop) {
    if (frame_t *frame = top()) {
        frame->done += frame->open;
        frame->open = std::max(size, 0);
        if (flag != 0) {
            frame->done += frame->open;
            frame->open = 0;
        }
        show(text, part_of(*frame, frame->done));
    }
    answer(stop);
}

void vez__com_progress_step_close(const char *text, int32_t, const char *, int32_t, uint8_t *stop) {
    if (frame_t *frame = top()) {
        frame->done += frame->open;
        frame->open = 0;
        show(text, part_of(*frame, frame->done));
    }
    answer(stop);
}

void vez__com_progress_freeze(int32_t on) {
    if (on) {
        ++times_frozen;
    } else if (times_frozen > 0) {
        --times_frozen;
    }
}

void vez__com_progress_display_enable(int32_t on) {
    display_is_on = on != 0;
}
