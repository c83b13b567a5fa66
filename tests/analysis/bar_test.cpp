/*
 * Tests bar codes by reading them back. A helper creates a code, copies its bars, text and box,
 * and frees the array of the library; a small decoder then turns the widths of bars and spaces
 * into characters. The tests compare that with the expected encoding, check the total widths and
 * the limit of the returned text, and provoke errors and failing allocations.
 */
#include "mat/bar.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "mat/status.h"
#include "support/alloc_failure.h"
#include "vez/lowlevel.h"

namespace {

struct label {
    int32_t status = 0;
    std::vector<mat__shape_t> bars;
    char text[MAT_BAR_TEXT_SIZE] = "";
    mat__shape_t box{};
};

// With keep_bars off the bars are freed without being copied, so the vector allocates nothing
// while allocations are made to fail.
label label_of(const char *text, const mat__bar_param_t &param, bool keep_bars = true) {
    label result;
    int32_t count = 0;
    mat__shape_t *bars = nullptr;
    result.status = mat__bar_create(text, &param, &count, &bars, result.text, &result.box);
    if (keep_bars) result.bars.assign(bars, bars + count);
    if (bars) vez__mem_free(bars, 1, "test", 0);
    return result;
}

// Decodes by the structure of the code: the bars are a two-of-five digit, and the wide space selects a row of ten.
std::string scanned(const label &l) {
    std::string text;
    for (size_t i = 0; i + 5 <= l.bars.size(); i += 5) {
        // The first bar of the start character is a narrow one and serves as the measure for all
        // others.
        const int32_t narrow = l.bars[0].s.rect.w;
        // Two wide bars add up to a digit. The sum for ten is 4 + 7 = 11, which is why 11 is
        // mapped to the last place of a row.
        const int weights[] = {1, 2, 4, 7, 0};
        int digit = 0, wide_space = 0, narrow_space = 0;
        for (int k = 0; k < 5; ++k) {
            const mat__rect_t &bar = l.bars[i + k].s.rect;
            if (bar.w > narrow) digit += weights[k];
            // The space after the fifth bar separates characters and carries no data, so it is
            // skipped.
            if (k < 4) (l.bars[i + k + 1].s.rect.pll.x - bar.pll.x - bar.w > narrow ? wide_space : narrow_space) = k;
        }
        const char *rows[] = {"UVWXYZ-. *", "1234567890", "ABCDEFGHIJ", "KLMNOPQRST"};
        // Wide bars with weights 1 and 0 and the third space wide give row 2, place 0, which is A.
        // Without a wide bar three spaces are wide, and the one narrow space selects the
        // character.
        text += digit ? rows[wide_space][digit == 11 ? 9 : digit - 1] : "%+/$"[narrow_space];
    }
    return text;
}

// The check character is the sum of the character values modulo 43: CODE 39 gives 113, the
// remainder is 27, and that is R. An empty text sums to 0.
TEST(Barcode, ScansAsTheEncodedTextInEverySizeMode) {
    const char *all = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%";
    const struct {
        uint32_t code;
        uint8_t check;
        const char *text, *encoded;
    } cases[] = {{1, 0, all, all},
                 {1, 0, "az#\xe9", "AZ  "},
                 {1, 1, "CODE 39", "CODE 39R"},
                 {2, 1, "", "0"},
                 {2, 0, "az$%+/:@`", "+A+Z/D/E/K/O/Z%V%W"},
                 {2, 0, "\x01\x1f;_{\x7f-", "$A%E%F%O%P%T-"}};
    for (const auto &c : cases) {
        for (int32_t mode = 0; mode <= 4; ++mode) {
            const label l = label_of(c.text, {c.code, 500, mode, 50000, 0, c.check, 1});
            EXPECT_STREQ(l.text, c.encoded);
            EXPECT_EQ(scanned(l), "*" + std::string(c.encoded) + "*");
        }
    }
}

// A single character with start and stop takes 69 units. Mode 1 rounds the unit down: 30480000 /
// 69 is 441739, and 69 of these are 30479991.
TEST(Barcode, HasTheWidthOfItsSizeMode) {
    const struct {
        const char *text;
        int32_t mode, size, width;
    } cases[] = {{"A", 0, 0, 6900},
                 {"A", 1, 30480000, 30479991},
                 {"AB", 2, 69000, 86000},
                 {"A", 3, 50, 5520},
                 {"A", 4, 50, 3450}};
    for (const auto &c : cases)
        EXPECT_EQ(label_of(c.text, {1, 500, c.mode, c.size, 0, 0, 0}).box.s.rect.w, c.width);
    EXPECT_EQ(label_of("A", {1, 500, 0, 0, 0, 0, 0}).bars.at(0).s.rect.pll.x, 1000);
}

// The text stops at 99 characters, while the bars hold all 150 and the two asterisks.
TEST(Barcode, CutsOnlyTheReturnedText) {
    const label l = label_of(std::string(150, '7').c_str(), {1, 500, 0, 0, 2, 0, 0});
    EXPECT_EQ(l.text, std::string(99, '7'));
    EXPECT_EQ(scanned(l).size(), 152u);
}

TEST(Barcode, ReportsFailures) {
    EXPECT_EQ(label_of("#", {1, 500, 0, 0, 0, 0, 0}).status, MAT_BAR_ERR_CHARACTER);
    EXPECT_EQ(label_of("A", {3, 500, 0, 0, 0, 0, 0}).status, MAT_BAR_ERR_ARGUMENT);
    EXPECT_EQ(label_of("A", {1, 500, 5, 0, 0, 0, 0}).status, MAT_BAR_ERR_ARGUMENT);
    EXPECT_EQ(label_of("A", {1, 500, 4, 0, 0, 0, 0}).status, MAT_BAR_ERR_ARGUMENT);
    EXPECT_EQ(label_of("A", {1, 500, 4, -50, 0, 0, 0}).status, MAT_BAR_ERR_ARGUMENT);
    EXPECT_EQ(label_of("A", {1, 500, 3, INT32_MAX, INT32_MAX, 0, 0}).status, MAT_BAR_ERR_ARGUMENT);
    test::expect_survives_failing_allocations([] { return label_of("Rev b", {2, 500, 0, 0, 0, 1, 0}, false).status; });
}

}  // namespace
