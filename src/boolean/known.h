// Contours that came out of a boolean operation, known by their content: whoever brings one back unchanged brings
// simple polygons that nothing crosses, islands directly before their holes. Callers write into their contours, so an
// address tells nothing.
//
//     HDR LIM | polygon polygon polygon | polygon | polygon polygon | ...      pages of whole polygons, some 4 KB each
//               print, box                print, ...
#pragma once

#include <cstdint>

#include "kernel/base/num.h"
#include "mat/cont.h"

// The content of records. Another content has another print, but for one in billions.
struct mat_print {
    uint64_t sum[2];
    friend bool operator==(const mat_print &, const mat_print &) = default;
};

// The print of records, which are copied on the way: both together cost little more than a copy.
mat_print mat_copy_printed(const mat__cont_rec_t *from, int32_t count, mat__cont_rec_t *to);
mat_print mat_print_of(const mat__cont_rec_t *from, int32_t count);

// Whether a polygon has an arc of more than half a turn.
bool mat_has_wide_arc(const mat__cont_rec_t *poly);

struct mat_known_page {
    mat_print print;
    mat__limits_t box;
    int32_t count;  // records
    bool has_island, has_wide_arc;
};

struct mat_known {
    int32_t nrec = 0;  // 0: nothing is known here
    int32_t flat = 0;  // the `prec_b` of the last operation, which was not above those before it
    bool has_wide_arc = false;
    mat__limits_t box = MAT_NO_LIMITS;
    mat_known_page *pages = nullptr;
    int32_t count = 0;  // of them

    // While it is made, pages are added in the order of the records, as far as there is room.
    void add(const mat_known_page &page);
    void add(const mat__cont_rec_t *polys, int32_t n, bool is_split = false);
    int32_t added = 0, room = 0;

    uint64_t last_use = 0;
    const mat__cont_rec_t *last_seen = nullptr;
    int64_t worth = 0;  // the lowest goes first: a large contour outlives many small ones
};

// All that is known, out of its place while somebody uses it: a call that runs inside finds nothing and starts anew.
// Remembering is no duty: where memory runs out, nothing is known and no operation fails.
class mat_known_loan {
public:
    mat_known_loan();
    ~mat_known_loan();
    mat_known_loan(const mat_known_loan &) = delete;
    mat_known_loan &operator=(const mat_known_loan &) = delete;

    // Those of so many records, the last one used first. The answer is their number.
    static constexpr int32_t most = 64;
    int32_t find(int32_t nrec, mat_known *(&found)[most]) const;
    void use(mat_known &known, const mat__cont_rec_t *as) const;

    // Begins a new one of so many records that are added in so many calls. Others are forgotten for it, but not one that
    // is in use; null when there is no room. It is known from its end on.
    mat_known *begin(int64_t nrec, int64_t calls, const mat_known *in_use = nullptr) const;
    void end(mat_known &made, const mat__cont_rec_t *result, int32_t prec_b) const;

    // Both for the result of an operation. It holds no wide arc if it is split.
    void add(const mat__cont_rec_t *result, int32_t prec_b, bool is_split) const;

private:
    struct mat_known_list *list;
};

// Contours of fewer records go through the engine as fast.
constexpr int32_t MAT_LEAST_KNOWN = 100;
