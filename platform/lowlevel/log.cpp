// The log, the error signal and the debug switches.

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "catalogue.h"
#include "vez/lowlevel.h"

namespace {

vez__log_fn_t host_output;
void *host_context;
int32_t times_off;       // calls that switched logging off and were not taken back
int32_t times_echo_off;  // the same for the console echo
int32_t open_length;     // of the line on the console that the next one may replace; 0 without one

int64_t error_count;
void (*error_signal)(void *context);
void *error_context;

const char *debug_switches() {
    const char *text = std::getenv("VEZ_DEBUG");
    return text ? text : "";
}

void count_nested(int32_t &off, bool on) {
    if (!on) {
        ++off;
    } else if (off > 0) {
        --off;
    }
}

bool nobody_listens() {
    return times_off > 0 || (!host_output && times_echo_off > 0);
}

void write_console(const char *severity, const char *text, bool replaces) {
    const size_t length = std::strlen(text);
    const bool ends = length > 0 && text[length - 1] == '\n';
    if (replaces) {
        const int32_t shown = static_cast<int32_t>(ends ? length - 1 : length);
        const int32_t rest = std::max(open_length - shown, 0);  // Spaces wipe out what a longer line leaves behind.
        std::fprintf(stderr, "\r%.*s%*s", shown, text, rest, "");
        open_length = shown;
        return;
    }
    if (open_length > 0) std::fputc('\n', stderr);
    open_length = 0;
    const bool plain = std::strcmp(severity, "NONE") == 0;
    std::fprintf(stderr, "%s%s%s%s", plain ? "" : severity, plain ? "" : ": ", text, ends ? "" : "\n");
}

void write_text(const char *severity, const char *text, bool replaces) {
    if (host_output) {
        host_output(host_context, severity, text);
    } else {
        write_console(severity, text, replaces);
    }
}

void write_values(const char *severity, bool replaces, const char *format, va_list values) {
    if (nobody_listens() || !format) return;

    format = catalogue_text(format);
    char line[1024];
    va_list again;
    va_copy(again, values);
    const int length = std::vsnprintf(line, sizeof line, format, values);
    if (length < 0) {
        write_text(severity, format, replaces);
    } else if (static_cast<size_t>(length) < sizeof line) {
        write_text(severity, line, replaces);
    } else if (char *all = static_cast<char *>(std::malloc(static_cast<size_t>(length) + 1))) {
        std::vsnprintf(all, static_cast<size_t>(length) + 1, format, again);
        write_text(severity, all, replaces);
        std::free(all);
    } else {
        write_text(severity, line, replaces);
    }
    va_end(again);
}

}  // namespace

void vez__log_set_output(vez__log_fn_t output, void *context) {
    host_output = output;
    host_context = context;
}

void vez__log_write(const char *severity, const char *format, ...) {
    va_list values;
    va_start(values, format);
    write_values(severity ? severity : "NONE", false, format, values);
    va_end(values);
}

// The console shows these lines only when some debug switch is on.
void vez__log_write_severity(int32_t, const char *format, ...) {
    if (!host_output && *debug_switches() == '\0') return;

    va_list values;
    va_start(values, format);
    write_values("DEBUG", false, format, values);
    va_end(values);
}

void vez__log_write_override(const char *format, ...) {
    va_list values;
    va_start(values, format);
    write_values("NONE", true, format, values);
    va_end(values);
}

void vez__log_status_check(const char *file, int32_t line) {
    vez__log_write("INTERNAL", "status at %s %d\n", file ? file : "?", static_cast<int>(line));
}

void vez__log_enable(int32_t on) {
    count_nested(times_off, on != 0);
}

void vez__log_disable_stdout(void) {
    count_nested(times_echo_off, false);
}

void vez__log_enable_stdout(void) {
    count_nested(times_echo_off, true);
}

void vez__log_show_progress(int64_t index, int32_t interval, const char *text, int64_t total, const char *format, ...) {
    const int64_t step = interval < 0 ? -static_cast<int64_t>(interval) : interval;
    if (step == 0 || index % step != 0 || nobody_listens()) return;

    char caption[256] = "";
    if (format) {
        va_list values;
        va_start(values, format);
        std::vsnprintf(caption, sizeof caption, format, values);
        va_end(values);
    }
    vez__log_write_override("%s %lld/%lld%s%s", text ? text : "", static_cast<long long>(index),
                            static_cast<long long>(total), *caption ? " " : "", caption);
}

int32_t vez__log_print_debug(const char *name) {
    if (!name || !*name) return 0;

    const size_t length = std::strlen(name);
    for (const char *at = debug_switches(); *at;) {
        const size_t word = std::strcspn(at, ",");
        if (word == length && std::memcmp(at, name, length) == 0) return 1;
        at += word + (at[word] == ',');
    }
    return 0;
}

void vez__err_sound(void) {
    ++error_count;
    if (error_signal) error_signal(error_context);
}

int64_t vez__err_count(void) {
    return error_count;
}

void vez__err_set_signal(void (*signal)(void *context), void *context) {
    error_signal = signal;
    error_context = context;
}
