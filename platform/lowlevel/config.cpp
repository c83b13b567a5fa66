// Configuration values: set by the host, else read from a text file.

#include <charconv>
#include <cstdlib>
#include <fstream>
#include <map>
#include <new>
#include <string>
#include <string_view>

#include "vez/lowlevel.h"

namespace {

using values_t = std::map<std::string, double, std::less<>>;

struct config_t {
    values_t set_by_host;
    std::string file_name;  // the file that `in_file` was read from
    values_t in_file;
};

// The values are never destroyed, since a host may still call while the process exits.
config_t &config() {
    static union kept_t {
        config_t all;
        kept_t() : all() {}
        ~kept_t() {}
    } kept;
    return kept.all;
}

std::string_view trim(std::string_view text) {
    constexpr std::string_view SPACE = " \t\r\n";
    const size_t first = text.find_first_not_of(SPACE);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(SPACE) - first + 1);
}

bool read_value(std::string_view text, double &value) {
    for (const std::string_view word : {"yes", "true", "on"}) {
        if (text == word) return value = 1, true;
    }
    for (const std::string_view word : {"no", "false", "off"}) {
        if (text == word) return value = 0, true;
    }
    if (!text.empty() && text[0] == '+') text.remove_prefix(1);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

void read_file(const std::string &name, values_t &values) {
    std::ifstream file(name);
    if (!file) {
        vez__log_write("WARNING", "no configuration file %s\n", name.c_str());
        return;
    }
    std::string line;
    for (int number = 1; std::getline(file, line); ++number) {
        if (number == 1 && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);  // the byte order mark of UTF-8
        const std::string_view text = trim(std::string_view(line).substr(0, line.find('#')));
        if (text.empty()) continue;

        const size_t equals = text.find('=');
        const std::string_view key = trim(text.substr(0, equals));
        double value = 0;
        if (equals == text.npos || key.empty() || !read_value(trim(text.substr(equals + 1)), value)) {
            vez__log_write("WARNING", "not a setting at %s %d: %s\n", name.c_str(), number, line.c_str());
            if (const auto earlier = values.find(key); earlier != values.end()) values.erase(earlier);
            continue;
        }
        values.insert_or_assign(std::string(key), value);
    }
}

}  // namespace

int32_t vez__cfg_get(const char *key, double *value, uint8_t *found) {
    if (!key || !value || !found) return 1;

    *found = 0;
    try {
        config_t &all = config();
        if (!all.set_by_host.empty()) {
            if (const auto it = all.set_by_host.find(std::string_view(key)); it != all.set_by_host.end()) {
                *value = it->second;
                *found = 1;
                return 0;
            }
        }
        const char *name = std::getenv("VEZ_CONFIG");
        if (!name || !*name) return 0;
        if (all.file_name != name) {
            values_t values;
            read_file(name, values);
            all.file_name = name;
            all.in_file.swap(values);
        }
        if (const auto it = all.in_file.find(std::string_view(key)); it != all.in_file.end()) {
            *value = it->second;
            *found = 1;
        }
        return 0;
    } catch (const std::exception &) {
        return 1;
    }
}

int32_t vez__cfg_set(const char *key, double value) {
    if (!key) return 1;

    try {
        config().set_by_host.insert_or_assign(key, value);
        return 0;
    } catch (const std::bad_alloc &) {
        return 1;
    }
}

void vez__cfg_unset(const char *key) {
    if (!key) return;

    values_t &values = config().set_by_host;
    if (const auto it = values.find(std::string_view(key)); it != values.end()) values.erase(it);
}
