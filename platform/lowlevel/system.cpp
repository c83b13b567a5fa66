// Strings, environment, files and time.

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include <fcntl.h>
#if defined(_WIN32)
#include <io.h>
#include <process.h>
#else
#include <unistd.h>
#endif

#include "vez/lowlevel.h"

namespace {

constexpr size_t NAME_SIZE = 260;

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

}  // namespace

int32_t vez__str_strcmp(const char *a, const char *b) {
    return std::strcmp(a, b);
}

const char *vez__str_strstr(const char *text, const char *key) {
    return std::strstr(text, key);
}

char *vez__str_ncat(char *buffer, const char *text, size_t limit) {
    size_t end = 0;
    while (end < limit && buffer[end] != '\0')
        ++end;
    if (end == limit) return buffer;

    while (end + 1 < limit && *text != '\0')
        buffer[end++] = *text++;
    buffer[end] = '\0';
    return buffer;
}

int32_t vez__str_eq_nc_not_multibyte(const char *a, const char *b) {
    while (*a != '\0' && lower(*a) == lower(*b)) {
        ++a;
        ++b;
    }
    return lower(*a) == lower(*b);
}

const char *vez__str_cur_date(void) {
    static char text[32];
    const std::time_t now = std::time(nullptr);
    const std::tm *parts = std::localtime(&now);
    if (!parts || std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", parts) == 0) text[0] = '\0';
    return text;
}

const char *vez__unix_getenv(const char *name) {
    return name ? std::getenv(name) : nullptr;
}

int32_t vez__fs_tempname(const char *folder, const char *prefix, char *name) {
    if (!folder || !prefix || !name) return 1;

    static unsigned last;
    const char *slash = *folder == '\0' || std::strchr("/\\", folder[std::strlen(folder) - 1]) ? "" : "/";
    for (int tries = 0; tries < 100000; ++tries) {
        const int length = std::snprintf(name, NAME_SIZE, "%s%s%s%lx_%u", folder, slash, prefix,
                                         static_cast<unsigned long>(getpid()), ++last);
        if (length < 0 || static_cast<size_t>(length) >= NAME_SIZE) break;
        const int file = open(name, O_CREAT | O_EXCL | O_RDWR, 0600);
        if (file >= 0) {
            close(file);
            return 0;
        }
        if (errno != EEXIST) break;
    }
    name[0] = '\0';
    return 1;
}

int64_t vez__unix_start_time(void) {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

int64_t vez__unix_end_time(int64_t start) {
    return vez__unix_start_time() - start;
}
