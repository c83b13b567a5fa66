// Takes prints of contour records and keeps those of earlier results, page by page, so that a
// contour that comes back can be told by its content. A loan takes the shared list out of an
// atomic pointer and puts it back at its end, so no lock is needed meanwhile. find() offers
// candidates by record count alone; the caller still has to compare their prints. A new entry goes
// through begin(), mat_known::add() and end(), and only end() makes it findable. The pages of all
// entries share one block, which is compacted when room runs short.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/known.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <new>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

#include "contour/poly/poly_internal.h"
#include "kernel/base/records.h"

namespace {

constexpr int32_t page_size = 128;  // records, unless one polygon has more

// Two words times two others, each with a key of its own added: NH, a universal hash. Keys lie so that no sum is 0 for
// coordinates up to 2^30, and then a single word that changes always shows.
struct keys_t {
    // Aligned because the SSE2 loop reads the keys as whole __m128i values.
    alignas(16) uint32_t word[8 * page_size];
    constexpr keys_t() : word() {
        uint64_t state = 0;
        for (uint32_t &key : word) {
            state += 0x9e3779b97f4a7c15;
            uint64_t z = (state ^ (state >> 30)) * 0xbf58476d1ce4e5b9;
            z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
            // The top 31 bits plus 2^30 give keys from 2^30 to just below 3 * 2^30, so adding a
            // coordinate from -2^30 to just below 2^30 does not wrap around 32 bits.
            key = uint32_t((z ^ (z >> 31)) >> 33) + (1u << 30);
        }
    }
};
constexpr keys_t keys;

// Every block of up to 128 records meets the same keys, so the sum is rotated by 9 bits between
// blocks; otherwise two full blocks could change places unnoticed. Without copies, `to` is not
// touched and may be null. No records give a print of zeros.
template <bool copies>
mat_print print_of(const mat__cont_rec_t *from, int32_t count, mat__cont_rec_t *to) {
    static_assert(sizeof(mat__cont_rec_t) == 32);
#if defined(__SSE2__)
    __m128i sum = _mm_setzero_si128();
    while (count > 0) {
        const int32_t n = std::min(count, page_size);
        const auto *key = reinterpret_cast<const __m128i *>(keys.word);
        __m128i more[2] = {_mm_setzero_si128(), _mm_setzero_si128()};
        for (int32_t i = 0; i < n; ++i) {
            for (int32_t k = 0; k < 2; ++k) {
                const __m128i words = _mm_loadu_si128(reinterpret_cast<const __m128i *>(from + i) + k);
                if (copies) _mm_storeu_si128(reinterpret_cast<__m128i *>(to + i) + k, words);
                const __m128i x = _mm_add_epi32(words, key[2 * i + k]);
                // Multiplies the low word of each 64-bit lane by the high one: words 0 * 1 and 4 *
                // 5 go to sum[0], 2 * 3 and 6 * 7 to sum[1].
                more[k] = _mm_add_epi64(more[k], _mm_mul_epu32(x, _mm_srli_epi64(x, 32)));
            }
        }
        sum = _mm_or_si128(_mm_slli_epi64(sum, 9), _mm_srli_epi64(sum, 55));  // the order of blocks counts
        sum = _mm_add_epi64(sum, _mm_add_epi64(more[0], more[1]));
        from += n;
        if (copies) to += n;
        count -= n;
    }
    mat_print print;
    _mm_storeu_si128(reinterpret_cast<__m128i *>(print.sum), sum);
    return print;
#else
    mat_print print = {};
    while (count > 0) {
        const int32_t n = std::min(count, page_size);
        for (uint64_t &sum : print.sum)
            sum = sum << 9 | sum >> 55;
        for (int32_t i = 0; i < n; ++i) {
            uint32_t words[8];
            std::memcpy(words, from + i, sizeof words);
            if (copies) std::memcpy(static_cast<void *>(to + i), words, sizeof words);
            // k / 2 % 2 sends the pairs to the same sums as the SSE2 lanes, so both ways give
            // equal prints.
            for (int32_t k = 0; k < 8; k += 2)
                print.sum[k / 2 % 2] +=
                    uint64_t{words[k] + keys.word[8 * i + k]} * (words[k + 1] + keys.word[8 * i + k + 1]);
        }
        from += n;
        if (copies) to += n;
        count -= n;
    }
    return print;
#endif
}

}  // namespace

mat_print mat_copy_printed(const mat__cont_rec_t *from, int32_t count, mat__cont_rec_t *to) {
    return print_of<true>(from, count, to);
}

mat_print mat_print_of(const mat__cont_rec_t *from, int32_t count) {
    return print_of<false>(from, count, nullptr);
}

// ---- One contour ----

bool mat_has_wide_arc(const mat__cont_rec_t *poly) {
    const auto is_wide = [](const mat__cont_rec_t &edge) {
        return edge.flags.type == MAT_CONT_TYPE_CURVE && mat_poly_is_wide_arc(edge.e.curve);
    };
    const auto edges = edges_of(poly);
    return std::any_of(edges.begin(), edges.end(), is_wide);
}

// The box grows even when there is no room for the page: patch_t::write uses an entry without room
// just to gather the limits. end() notices pages that were dropped, as their records are missing
// from its sum.
void mat_known::add(const mat_known_page &page) {
    widen(box, page.box);
    if (added < room) pages[added++] = page;
}

void mat_known::add(const mat__cont_rec_t *polys, int32_t n, bool is_split) {
    const mat_known_page empty = {{}, MAT_NO_LIMITS, 0, false, false};
    mat_known_page page = empty;
    const mat__cont_rec_t *from = polys;
    const auto close = [&] {
        if (page.count == 0) return;
        page.print = mat_print_of(from, page.count);
        from += page.count;
        add(page);
        page = empty;
    };
    each_poly_between(polys, 0, n, [&](const mat__cont_rec_t *poly, int32_t) {
        const int32_t size = poly->e.poly.nedge + 2;
        // A polygon is never divided. After 60 and 60 records, another 60 would make 180, so the
        // page closes at 120. One of 200 records gets a page for itself.
        if (page.count + size > page_size) close();
        widen(page.box, poly[1].e.lim.limits);
        page.count += size;
        page.has_island = page.has_island || poly->e.poly.flags.is_island;
        page.has_wide_arc = page.has_wide_arc || (!is_split && mat_has_wide_arc(poly));
    });
    close();
}

// ---- All of them ----

// The pages stand in one block, untouched until they are needed: small blocks that stay would come to lie between the
// large ones that come and go.
struct mat_known_list {
    static constexpr int32_t least_room = 1 << 12, room = 1 << 17;  // five megabytes know of half a gigabyte

    int32_t nrec[mat_known_loan::most] = {};  // of each, side by side
    mat_known known[mat_known_loan::most];
    uint64_t uses = 0;
    // The base that use() adds to. It rises as entries are forgotten, so an old large one doesn't
    // stay for good.
    int64_t worth = 0;                        // of the last one that was forgotten
    int32_t used = 0, in_reach = least_room;  // more of them are touched only when they are needed
    mat_known_page pages[room];

    bool forget_least(const mat_known *in_use);
    bool make_room(int64_t count, const mat_known *in_use);
};

// Equal worth is decided by the older use. The pages stay behind as a gap until make_room()
// compacts the block.
bool mat_known_list::forget_least(const mat_known *in_use) {
    mat_known *least = nullptr;
    for (mat_known &one : known) {
        if (one.nrec == 0 || &one == in_use) continue;
        if (!least || one.worth < least->worth || (one.worth == least->worth && one.last_use < least->last_use))
            least = &one;
    }
    if (!least) return false;
    // The maximum keeps the base from falling when an entry goes whose worth end() has set to 0.
    worth = std::max(worth, least->worth);
    nrec[least - known] = 0;
    *least = {};
    return true;
}

// Room for so many pages behind those that are used.
bool mat_known_list::make_room(int64_t count, const mat_known *in_use) {
    if (used + count <= in_reach) return true;
    if (count > room / 4) return false;
    const auto held = [&] {
        int64_t sum = count;
        for (const mat_known &one : known)
            sum += one.count;
        return sum;
    };
    while (held() > room / 2 && forget_least(in_use)) {
    }
    if (held() > room) return false;
    // With 3000 pages held, the reach becomes 12000, which leaves 9000 before the next compaction.
    in_reach = int32_t(std::clamp<int64_t>(4 * held(), least_room, room));
    mat_known *in_order[mat_known_loan::most];
    for (int32_t i = 0; i < mat_known_loan::most; ++i)
        in_order[i] = &known[i];
    // In the order of their addresses, pages move only towards the front and overwrite none that
    // are still to be copied. Entries get new `pages` pointers here, so a caller must read them
    // again after begin().
    std::sort(in_order, in_order + mat_known_loan::most,
              [](const auto *a, const auto *b) { return a->pages < b->pages; });
    used = 0;
    for (mat_known *one : in_order) {
        if (one->count == 0) continue;
        std::copy_n(one->pages, one->count, pages + used);
        one->pages = pages + used;
        used += one->count;
    }
    return true;
}

namespace {

std::atomic<mat_known_list *> kept{nullptr};

struct release_t {
    ~release_t() { delete kept.exchange(nullptr); }
} at_exit;

}  // namespace

mat_known_loan::mat_known_loan() : list(kept.exchange(nullptr)) {
    // No parentheses after the type: they would zero the whole block first and so touch all its
    // pages.
    if (!list) list = new (std::nothrow) mat_known_list;
}

mat_known_loan::~mat_known_loan() {
    // Another loan may have put its own list back meanwhile; that one is deleted and the last to
    // end stays.
    delete kept.exchange(list);
}

int32_t mat_known_loan::find(int32_t nrec, mat_known *(&found)[most]) const {
    int32_t n = 0;
    for (int32_t i = 0; list && i < most; ++i) {
        if (list->nrec[i] == nrec) found[n++] = &list->known[i];
    }
    std::sort(found, found + n, [](const auto *a, const auto *b) { return a->last_use > b->last_use; });
    return n;
}

void mat_known_loan::use(mat_known &known, const mat__cont_rec_t *as) const {
    known.last_use = ++list->uses;
    known.last_seen = as;
    // Rounding to a power of two lets similar sizes tie, so that the last use decides. From a base
    // of 0, 5000 records are worth 8192 and 100 are worth 128.
    known.worth = list->worth + int64_t(std::bit_ceil(uint32_t(known.nrec)));
}

mat_known *mat_known_loan::begin(int64_t nrec, int64_t calls, const mat_known *in_use) const {
    // For 1000 records in one call this is 15 + 1 = 16 pages.
    const int64_t most_pages = 2 * nrec / page_size + calls;  // two neighbours hold more than one page could
    if (!list || !list->make_room(most_pages, in_use)) return nullptr;
    const auto is_free = [](const mat_known &one) { return one.nrec == 0; };
    mat_known *made = std::find_if(list->known, list->known + most, is_free);
    if (made == list->known + most) {
        list->forget_least(in_use);
        made = std::find_if(list->known, list->known + most, is_free);
    }
    *made = {};
    // Neither `used` nor the entry's `nrec` changes before end(). An entry can thus be abandoned
    // without cleaning up, but only one may be in the making at a time.
    made->pages = list->pages + list->used;
    made->room = int32_t(most_pages);
    return made;
}

void mat_known_loan::end(mat_known &made, const mat__cont_rec_t *result, int32_t prec_b) const {
    const int32_t nrec = result->e.hdr.nrec;
    // Starts with the HDR and LIM records, which belong to no page.
    int64_t sum = 2;
    bool has_wide_arc = false;
    for (int32_t i = 0; i < made.added; ++i) {
        sum += made.pages[i].count;
        has_wide_arc |= made.pages[i].has_wide_arc;
    }
    if (sum != nrec) return;  // other records lie between the polygons
    // Addresses are only compared, never read through. This has to come before use(), or the new
    // entry would lose its own worth.
    for (mat_known &other : list->known) {
        // Where the result stands now there is no other contour any more. If there is a copy of it, its use will show.
        if (other.last_seen < result + nrec && result < other.last_seen + other.nrec) other.worth = 0;
    }
    made.nrec = list->nrec[&made - list->known] = nrec;
    // At least 1, like the value that mat_cop_patch compares it with.
    made.flat = std::max(prec_b, 1);
    made.has_wide_arc = has_wide_arc;
    made.count = made.added;
    list->used += made.count;
    use(made, result);
}

// The prints are taken from the records as they stand, so whatever still changes the result, such
// as splitting its arcs, has to be done before.
void mat_known_loan::add(const mat__cont_rec_t *result, int32_t prec_b, bool is_split) const {
    const int32_t nrec = result->e.hdr.nrec;
    if (nrec < MAT_LEAST_KNOWN) return;
    if (mat_known *made = begin(nrec, 1)) {
        made->add(result + 2, nrec - 2, is_split);
        end(*made, result, prec_b);
    }
}
