// The file is opened without following a link, examined through its handle, and only then emptied.
#include "kernel/base/dump_file.h"

#include <fcntl.h>

#ifdef _WIN32
#include <io.h>
#include <windows.h>

mat_file mat_open_dump_file(const char *path, mat_dump_mode_t mode) {
    const bool append = mode == mat_dump_mode_t::APPEND;
    const HANDLE handle = CreateFileA(path, GENERIC_WRITE | FILE_READ_ATTRIBUTES, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                      nullptr, OPEN_ALWAYS, FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    if (handle == INVALID_HANDLE_VALUE) return nullptr;

    BY_HANDLE_FILE_INFORMATION info;
    const bool is_plain = GetFileInformationByHandle(handle, &info) && info.nNumberOfLinks == 1 &&
                          !(info.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT);
    const bool is_ready = is_plain && (append || SetEndOfFile(handle));
    const int flags = _O_WRONLY | _O_TEXT | (append ? _O_APPEND : 0);
    const int descriptor = is_ready ? _open_osfhandle(reinterpret_cast<intptr_t>(handle), flags) : -1;
    if (descriptor < 0) {
        CloseHandle(handle);
        return nullptr;
    }
    mat_file file(_fdopen(descriptor, append ? "a" : "w"));
    if (!file) _close(descriptor);
    return file;
}

#else
#include <sys/stat.h>
#include <unistd.h>

mat_file mat_open_dump_file(const char *path, mat_dump_mode_t mode) {
    const bool append = mode == mat_dump_mode_t::APPEND;

    // O_NONBLOCK keeps a named pipe from stalling the call.
    const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | (append ? O_APPEND : 0);
    const int descriptor = open(path, flags, 0666);
    if (descriptor < 0) return nullptr;

    struct stat info;
    const bool is_plain = fstat(descriptor, &info) == 0 && S_ISREG(info.st_mode) && info.st_nlink == 1;
    const bool is_ready = is_plain && (append || ftruncate(descriptor, 0) == 0);
    mat_file file(is_ready ? fdopen(descriptor, append ? "a" : "w") : nullptr);
    if (!file) close(descriptor);
    return file;
}
#endif
