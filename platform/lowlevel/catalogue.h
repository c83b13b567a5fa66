// Messages arrive as catalogue entries, "@$@#module@$@#GENERAL@$@#number@$@#text". There are no translations, so the
// user is shown the entry's own text.
#pragma once

#include <cstring>

// Any other message is returned as it is.
inline const char *catalogue_text(const char *message) {
    constexpr char SEPARATOR[] = "@$@#";
    constexpr size_t LENGTH = sizeof SEPARATOR - 1;
    if (std::strncmp(message, SEPARATOR, LENGTH) != 0) return message;

    const char *separator = message;
    for (int field = 0; field < 3 && separator; ++field)
        separator = std::strstr(separator + LENGTH, SEPARATOR);
    return separator ? separator + LENGTH : message;
}
