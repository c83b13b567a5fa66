// Code 39 barcodes. The text is first spelled in the 43 characters of the code. The length of the spelling gives the
// narrow width, and then each character is drawn as five bars and four spaces, three of the nine being wide.
#define MAT_MODULE "mat/mat_bar"
#include "mat/bar.h"

#include <algorithm>
#include <string_view>

#include "kernel/base/check.h"
#include "kernel/base/memory.h"
#include "kernel/base/shapes.h"

namespace {

// A character's position is its check value.
constexpr std::string_view ALPHABET = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%";

// A pattern has one bit for each element, set where it is wide. The highest of the nine bits is the first bar.
constexpr uint16_t PATTERNS[ALPHABET.size()] = {
    0x034, 0x121, 0x061, 0x160, 0x031, 0x130, 0x070, 0x025, 0x124, 0x064, 0x109, 0x049, 0x148, 0x019, 0x118,
    0x058, 0x00D, 0x10C, 0x04C, 0x01C, 0x103, 0x043, 0x142, 0x013, 0x112, 0x052, 0x007, 0x106, 0x046, 0x016,
    0x181, 0x0C1, 0x1C0, 0x091, 0x190, 0x0D0, 0x085, 0x184, 0x0C4, 0x0A8, 0x0A2, 0x08A, 0x02A};
constexpr uint16_t START_STOP_PATTERN = 0x094;

constexpr int64_t QUIET_ZONE = 10;       // In narrow widths, at each end of the label.
constexpr int64_t GAP = 2;               // In narrow widths, between two characters.
constexpr int64_t DEFAULT_NARROW = 100;  // In units.
constexpr int64_t MIN_NARROW = 80;       // In units.
constexpr int64_t DEFAULT_RATIO = 3;

// The characters first to last are spelled as the shift character, if there is one, and consecutive characters.
struct spelling_rule_t {
    unsigned char first, last;
    char shift, spelling_of_first;
};
constexpr spelling_rule_t COMMON_RULES[] = {
    {'0', '9', 0, '0'}, {'A', 'Z', 0, 'A'}, {'-', '.', 0, '-'}, {' ', ' ', 0, ' '}};
constexpr spelling_rule_t PLAIN_RULES[] = {
    {'$', '%', 0, '$'}, {'/', '/', 0, '/'}, {'+', '+', 0, '+'}, {'a', 'z', 0, 'A'}};
constexpr spelling_rule_t FULL_ASCII_RULES[] = {{1, 26, '$', 'A'},    {27, 31, '%', 'A'},   {'!', ',', '/', 'A'},
                                                {'/', '/', '/', 'O'}, {':', ':', '/', 'Z'}, {';', '?', '%', 'F'},
                                                {'@', '@', '%', 'V'}, {'[', '_', '%', 'K'}, {'`', '`', '%', 'W'},
                                                {'a', 'z', '+', 'A'}, {'{', 127, '%', 'P'}};

// Appends the spelling of a character. The result is false when no rule covers it.
template <size_t N>
bool spell_by(const spelling_rule_t (&rules)[N], unsigned char c, mat_vector<char> &spelling) {
    for (const spelling_rule_t &rule : rules) {
        if (c < rule.first || c > rule.last) continue;
        if (rule.shift) spelling.push_back(rule.shift);
        spelling.push_back(static_cast<char>(rule.spelling_of_first + (c - rule.first)));
        return true;
    }
    return false;
}

int32_t spell(std::string_view text, const mat__bar_param_t &param, mat_vector<char> &spelling) {
    for (const char byte : text) {
        const auto c = static_cast<unsigned char>(byte);
        if (spell_by(COMMON_RULES, c, spelling)) continue;
        if (param.code_id == MAT_BAR_CODE_39 ? spell_by(PLAIN_RULES, c, spelling)
                                             : spell_by(FULL_ASCII_RULES, c, spelling))
            continue;
        if (!param.substitute) return MAT_BAR_ERR_CHARACTER;
        spelling.push_back(' ');
    }
    if (param.check_char) {
        size_t sum = 0;
        for (const char c : spelling)
            sum += ALPHABET.find(c);
        spelling.push_back(ALPHABET[sum % ALPHABET.size()]);
    }
    return 0;
}

// The width of a label in narrow widths, with its start and stop characters. It saturates just above 32 bits.
int64_t label_length(size_t characters, int64_t ratio) {
    const int64_t pitch = 6 + 3 * ratio + GAP;
    if (characters > static_cast<size_t>(INT32_MAX / pitch)) return int64_t{INT32_MAX} + 1;
    return 2 * QUIET_ZONE + (static_cast<int64_t>(characters) + 2) * pitch - GAP;
}

int64_t narrow_width(const mat__bar_param_t &param, size_t characters, int64_t ratio) {
    switch (param.size_mode) {
    case MAT_BAR_SIZE_LABEL:
        return std::max(MIN_NARROW, param.size / label_length(characters, ratio));
    case MAT_BAR_SIZE_ONE_CHAR:
        return std::max(MIN_NARROW, param.size / label_length(param.check_char ? 2 : 1, ratio));
    case MAT_BAR_SIZE_NARROW:
        return std::max<int64_t>(MIN_NARROW, param.size);
    case MAT_BAR_SIZE_NARROW_EXACT:
        return param.size;
    default:
        return DEFAULT_NARROW;
    }
}

mat__shape_t rectangle(int64_t x, int64_t width, int32_t height) {
    return shape_of(mat__rect_t{{static_cast<int32_t>(x), 0}, static_cast<int32_t>(width), height});
}

mat_vector<mat__shape_t> bars_of(const mat_vector<char> &spelling, int64_t narrow, int64_t wide, int32_t height) {
    mat_vector<mat__shape_t> bars;
    int64_t x = QUIET_ZONE * narrow;
    const auto draw = [&](uint16_t pattern) {
        for (int bit = 8; bit >= 0; --bit) {
            const int64_t width = (pattern >> bit & 1) ? wide : narrow;
            if (bit % 2 == 0) bars.push_back(rectangle(x, width, height));
            x += width;
        }
        x += GAP * narrow;
    };
    draw(START_STOP_PATTERN);
    for (const char c : spelling)
        draw(PATTERNS[ALPHABET.find(c)]);
    draw(START_STOP_PATTERN);
    return bars;
}

}  // namespace

int32_t mat__bar_create(const char *text, const mat__bar_param_t *barc, int32_t *num_shape_p, mat__shape_t **shape_p,
                        char *out_text, mat__shape_t *bb_r) {
    CHECK(IS_PTR(text));
    CHECK(IS_PTR(barc));
    CHECK(IS_PTR(num_shape_p) && IS_PTR(shape_p));
    CHECK(IS_PTR(bb_r));
    CHECK_AS(barc->code_id == MAT_BAR_CODE_39 || barc->code_id == MAT_BAR_CODE_39_FULL_ASCII,
             "i<(sizeof(code_table)/sizeof((code_table)[0]))");
    CHECK(barc->size_mode >= MAT_BAR_SIZE_DEFAULT && barc->size_mode <= MAT_BAR_SIZE_NARROW_EXACT);

    return mat_no_throw(MAT_BAR_ERR_MEMORY, [&]() -> int32_t {
        mat_vector<char> spelling;
        TRY(spell(text, *barc, spelling));
        const int64_t ratio = barc->ratio > 0 ? barc->ratio : DEFAULT_RATIO;
        const int64_t length = label_length(spelling.size(), ratio);
        const int64_t narrow = narrow_width(*barc, spelling.size(), ratio);
        CHECK(narrow > 0);
        CHECK(length <= INT32_MAX && narrow * length <= INT32_MAX);

        const mat_vector<mat__shape_t> bars = bars_of(spelling, narrow, ratio * narrow, barc->height);
        *shape_p = host_array_of(bars);
        *num_shape_p = static_cast<int32_t>(bars.size());
        *bb_r = rectangle(0, narrow * length, barc->height);
        if (IS_PTR(out_text)) {
            *std::copy_n(spelling.begin(), std::min<size_t>(spelling.size(), MAT_BAR_TEXT_SIZE - 1), out_text) = '\0';
        }
        return 0;
    });
}
