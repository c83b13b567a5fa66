// The strip packer. A strip is as high as the longest piece that is left. It starts with the column of pieces that
// fills its height best; the area to the right of each piece of a column is filled in the same way.
//
//     +-----+---+--+-+
//     |  b  | c |d | |      a, b: the first column
//     +---+-+-+-+--+ |      c, d: the fill beside b
//     | a | e | f |  |      e, f: the fill beside a
//     +---+---+---+--+
#define MAT_MODULE "mat/mat_place"
#include "mat/multiplace.h"

#include <numeric>

#include "kernel/base/memory.h"

namespace {

// The best column is a subset sum. A search that has tried this many combinations keeps the best one so far.
constexpr int32_t MAX_COMBINATIONS = 1000000;

// No panel holds as many pieces; a job that would place more counts as a lack of memory.
constexpr size_t MAX_PIECES = 1 << 22;

// One orientation of an item.
struct MultiplaceEntry {
    int32_t length, width;  // along y and along x
    size_t item;
};

struct area_t {
    int32_t x, y, w, h;
};

class MultiplacePacker {
public:
    MultiplacePacker(const int32_t *sizes, int32_t n) {
        for (const int32_t *size = sizes; n > 0; size += 3, --n) {
            if (size[0] < 1 || size[1] < 1 || size[2] < 1) continue;
            entries.push_back({size[0], size[1], remaining.size()});
            entries.push_back({size[1], size[0], remaining.size()});
            remaining.push_back(size[2]);
        }
        std::sort(entries.begin(), entries.end(), [](const MultiplaceEntry &a, const MultiplaceEntry &b) {
            return a.length != b.length ? a.length > b.length : a.item < b.item;
        });
    }

    mat_vector<area_t> pack(int32_t width, int32_t height) {
        int32_t y = 0;
        for (const MultiplaceEntry &entry : entries) {
            while (y < height && remaining[entry.item] > 0 && entry.length <= height - y) {
                const int32_t used = fill_strip({0, y, width, entry.length});
                if (used == 0) break;
                y += used;
            }
        }
        return std::move(placed);
    }

private:
    // Copies of one entry in a column.
    struct run_t {
        MultiplaceEntry entry;
        int32_t count;
    };

    // An entry that fits the area, with bounds on what it and all shorter entries can add to a column.
    struct candidate_t {
        MultiplaceEntry entry;
        int32_t divisor;  // of every sum of their lengths
        int64_t supply;   // no sum is larger
    };

    mat_vector<MultiplaceEntry> entries;  // longest first
    mat_vector<int32_t> remaining;        // copies of each item
    mat_vector<area_t> placed;

    mat_vector<candidate_t> candidates;
    mat_vector<run_t> trial, column;
    int32_t least_gap = 0, combinations = 0;

    // Extends `trial`, which leaves `gap` of the height free, by candidates from `first` on.
    void extend_column(size_t first, int32_t gap) {
        if (gap < least_gap) {
            least_gap = gap;
            column = trial;
        }
        for (size_t i = first; i < candidates.size(); ++i) {
            const auto &[entry, divisor, supply] = candidates[i];
            const int64_t best_possible = std::max<int64_t>(gap % divisor, gap - supply);
            for (int32_t count = std::min(remaining[entry.item], gap / entry.length); count > 0; --count) {
                if (best_possible >= least_gap || ++combinations > MAX_COMBINATIONS) return;
                remaining[entry.item] -= count;
                trial.push_back({entry, count});
                extend_column(i + 1, gap - count * entry.length);
                trial.pop_back();
                remaining[entry.item] += count;
            }
        }
    }

    // Sets `column` to the combination that is highest within the area, longest pieces first.
    void find_column(const area_t &area) {
        candidates.clear();
        int32_t divisor = 0;
        int64_t supply = 0;
        for (auto entry = entries.rbegin(); entry != entries.rend() && entry->length <= area.h; ++entry) {
            if (entry->width > area.w || remaining[entry->item] == 0) continue;
            divisor = std::gcd(divisor, entry->length);
            supply = std::min<int64_t>(supply + int64_t{remaining[entry->item]} * entry->length, area.h);
            candidates.push_back({*entry, divisor, supply});
        }
        std::reverse(candidates.begin(), candidates.end());
        column.clear();
        least_gap = area.h;
        combinations = 0;
        extend_column(0, area.h);
    }

    // Returns the height that the strip's first column uses.
    int32_t fill_strip(const area_t &strip) {
        int32_t used = 0;
        mat_vector<area_t> open = {strip};
        while (!open.empty()) {
            const area_t area = open.back();
            open.pop_back();
            find_column(area);

            const size_t first = placed.size();
            int32_t y = area.y;
            for (auto run = column.rbegin(); run != column.rend(); ++run) {
                if (placed.size() + run->count > MAX_PIECES) throw std::bad_alloc();
                remaining[run->entry.item] -= run->count;
                for (int32_t i = 0; i < run->count; ++i, y += run->entry.length)
                    placed.push_back({area.x, y, run->entry.width, run->entry.length});
            }
            used = std::max(used, y - strip.y);
            for (size_t i = placed.size(); i-- > first;)  // The lowest piece's area is filled first.
                open.push_back({area.x + placed[i].w, placed[i].y, area.w - placed[i].w, placed[i].h});
        }
        return used;
    }
};

}  // namespace

int32_t mat__multiplace_init(int32_t width, int32_t height, const int32_t *sizes, int32_t n,
                             mat__multiplace_callback_t callback, int32_t origin_x, int32_t origin_y) {
    CHECK(n < 1 || IS_PTR(sizes));

    return mat_no_throw(MAT_PLACE_ERR_MEMORY, [&] {
        for (const area_t &piece : MultiplacePacker(sizes, n).pack(width, height)) {
            if (callback)
                callback(piece.w, piece.h, sat_i32(int64_t{origin_x} + piece.x + piece.w / 2),
                         sat_i32(int64_t{origin_y} + piece.y + piece.h / 2));
        }
        return 0;
    });
}
