// Memory blocks that know who asked for them.
//
// A header stands before each block and links it into the list of all that are held, so that a report can name the
// file and line of every block nobody released. The memory comes from the C runtime; a few large blocks are cached
// after their release, because fresh pages cost more than most work on them.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#if defined(__linux__)
#include <sys/mman.h>
#endif

#include "vez/lowlevel.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
constexpr bool CACHES_BLOCKS = false;  // The sanitizer must see every release.
#else
constexpr bool CACHES_BLOCKS = true;
#define ASAN_POISON_MEMORY_REGION(from, size) ((void)(from), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(from, size) ((void)(from), (void)(size))
#endif

namespace {

// A runtime writes its own marks over the first 16 bytes of what was released: `magic` lies behind them.
struct alignas(16) header_t {
    header_t *next;
    header_t *prev;
    const char *file;
    size_t capacity;  // bytes that fit behind the header, at least those asked for
    int32_t line;
    int32_t references;
    uint64_t magic;
};
static_assert(sizeof(header_t) % 16 == 0);

constexpr uint64_t HELD_MAGIC = 0x6b636f6c42646c48;
constexpr uint64_t FREED_MAGIC = 0x6b636f6c42657246;

// From this size on, a block that grows gets half its old size more, for callers that grow by a constant.
constexpr size_t LARGE_BLOCK = 1024;

// Released large blocks, the last one first.
class block_cache_t {
public:
    block_cache_t() = default;
    block_cache_t(const block_cache_t &) = delete;
    block_cache_t &operator=(const block_cache_t &) = delete;

    // Returns the cached blocks to the runtime; false when there were none.
    bool clear() {
        if (count == 0) return false;
        while (count > 0)
            drop_last();
        return true;
    }

    static constexpr size_t MIN_SIZE = size_t(64) << 10;

    // The smallest that holds so many bytes without wasting half of them, or null.
    header_t *take(size_t capacity) {
        int32_t best = -1;
        for (int32_t i = 0; i < count; ++i) {
            const size_t size = blocks[i]->capacity;
            if (size >= capacity && size / 2 <= capacity && (best < 0 || size < blocks[best]->capacity)) best = i;
        }
        if (best < 0) return nullptr;
        header_t *header = blocks[best];
        bytes -= header->capacity;
        std::copy(blocks + best + 1, blocks + count, blocks + best);
        --count;
        return header;
    }
    bool keep(header_t *header) {
        if (!CACHES_BLOCKS || header->capacity > MAX_BYTES) return false;
        while (count == MAX_BLOCKS || bytes + header->capacity > MAX_BYTES)
            drop_last();
        std::copy_backward(blocks, blocks + count, blocks + count + 1);
        blocks[0] = header;
        bytes += header->capacity;
        ++count;
        return true;
    }

private:
    static constexpr int32_t MAX_BLOCKS = 8;
    static constexpr size_t MAX_BYTES = size_t(64) << 20;
    header_t *blocks[MAX_BLOCKS] = {};
    int32_t count = 0;
    size_t bytes = 0;

    void drop_last() {
        --count;
        bytes -= blocks[count]->capacity;
        std::free(blocks[count]);
    }
};

// It is emptied when the library is unloaded, and stays usable for what a host calls while the process exits.
block_cache_t block_cache;
struct at_unload_t {
    ~at_unload_t() { block_cache.clear(); }
} at_unload;

header_t held_list = {&held_list, &held_list, nullptr, 0, 0, 0, 0};
int64_t held_count;
int64_t bad_count;
int64_t fail_countdown;

// Whether a test wants this allocation to fail.
inline bool must_fail() {
    return fail_countdown != 0 && --fail_countdown == 0;
}

inline header_t *header_of(const void *block) {
    return static_cast<header_t *>(const_cast<void *>(block)) - 1;
}

// Fresh memory is mapped page by page as it is touched, which costs more than filling it: asks for large pages.
inline void *in_large_pages(void *memory, size_t size) {
#if defined(__linux__)
    constexpr uintptr_t PAGE = 4096;
    if (memory && size >= size_t(4) << 20) {
        const uintptr_t start = (reinterpret_cast<uintptr_t>(memory) + PAGE - 1) & ~(PAGE - 1);
        madvise(reinterpret_cast<void *>(start), size - PAGE, MADV_HUGEPAGE);
    }
#else
    (void)size;
#endif
    return memory;
}

// Runs an allocation of the runtime. If it fails, the cache is emptied and it runs once more.
template <class Allocate>
header_t *with_second_try(Allocate &&allocate) {
    void *memory = allocate();
    if (!memory && block_cache.clear()) memory = allocate();
    return static_cast<header_t *>(memory);
}

inline header_t *take(size_t capacity) {
    if (capacity >= block_cache_t::MIN_SIZE) {
        if (header_t *header = block_cache.take(capacity)) return header;
    }
    header_t *header =
        with_second_try([&] { return in_large_pages(std::malloc(sizeof(header_t) + capacity), capacity); });
    if (header) header->capacity = capacity;
    return header;
}

inline void give_back(header_t *header) {
    if (header->capacity >= block_cache_t::MIN_SIZE && block_cache.keep(header)) return;
    std::free(header);
}

inline void *hold(header_t *header, const char *file, int32_t line) {
    header->next = held_list.next;
    header->prev = &held_list;
    header->next->prev = header;
    held_list.next = header;
    header->file = file;
    header->line = line;
    header->references = 1;
    header->magic = HELD_MAGIC;
    ++held_count;
    return header + 1;
}

// A block that is not held was released before, never came from here, or was written over from in front.
// Leaving it alone costs at most its memory.
[[gnu::cold, gnu::noinline]] void report_bad(const char *what, const void *block, const char *file, int32_t line) {
    ++bad_count;
    const bool freed = header_of(block)->magic == FREED_MAGIC;
    vez__log_write("INTERNAL", "%s of a block that %s at %s %d\n", what, freed ? "was released before" : "is not held",
                   file ? file : "?", static_cast<int>(line));
    vez__err_sound();
#if !defined(NDEBUG)
    std::abort();
#endif
}

}  // namespace

void *vez__mem_malloc(size_t size, int32_t, const char *file, int32_t line) {
    if (must_fail() || size > SIZE_MAX - sizeof(header_t)) return nullptr;

    header_t *header = take(size);
    return header ? hold(header, file, line) : nullptr;
}

void *vez__mem_calloc(size_t count, size_t size, int32_t, const char *file, int32_t line) {
    if (must_fail() || (size != 0 && count > (SIZE_MAX - sizeof(header_t)) / size)) return nullptr;

    const size_t capacity = count * size;
    // Clearing pages that are there takes less time than mapping cleared ones.
    if (capacity >= block_cache_t::MIN_SIZE) {
        if (header_t *header = block_cache.take(capacity)) return std::memset(hold(header, file, line), 0, capacity);
    }
    header_t *header = with_second_try([&] { return std::calloc(1, sizeof(header_t) + capacity); });
    if (!header) return nullptr;
    header->capacity = capacity;
    return hold(header, file, line);
}

void *vez__mem_realloc(void *block, size_t size, int32_t flag, const char *file, int32_t line) {
    if (!block) return vez__mem_malloc(size, flag, file, line);
    if (must_fail() || size > SIZE_MAX / 4) return nullptr;
    header_t *header = header_of(block);
    if (header->magic != HELD_MAGIC) {
        report_bad("growth", block, file, line);
        return nullptr;
    }

    const size_t old = header->capacity;
    if (size > old || size < old / 2) {
        size_t capacity = size;
        if (size > old && old >= LARGE_BLOCK) capacity = std::max(size, old + old / 2);
        header->magic = FREED_MAGIC;  // for whoever still uses the old address
        auto resize = [&] { return std::realloc(header, sizeof(header_t) + capacity); };
        header_t *moved = with_second_try(resize);
        if (!moved && capacity > size) {
            capacity = size;
            moved = with_second_try(resize);
        }
        if (moved) header = moved;
        header->magic = HELD_MAGIC;
        if (!moved) return nullptr;

        header->next->prev = header;
        header->prev->next = header;
        header->capacity = capacity;
    }
    header->file = file;
    header->line = line;
    ASAN_UNPOISON_MEMORY_REGION(header + 1, size);
    ASAN_POISON_MEMORY_REGION(reinterpret_cast<char *>(header + 1) + size, header->capacity - size);
    return header + 1;
}

void vez__mem_free(void *block, int32_t, const char *file, int32_t line) {
    if (!block) return;
    header_t *header = header_of(block);
    if (header->magic != HELD_MAGIC) return report_bad("release", block, file, line);
    if (--header->references > 0) return;

    header->next->prev = header->prev;
    header->prev->next = header->next;
    header->magic = FREED_MAGIC;
    --held_count;
    ASAN_UNPOISON_MEMORY_REGION(block, header->capacity);
    give_back(header);
}

void vez__mem_memcpy(void *to, const void *from, size_t size) {
    if (size != 0) std::memcpy(to, from, size);
}

void vez__mem_memmove(void *to, const void *from, size_t size) {
    if (size != 0 && to != from) std::memmove(to, from, size);
}

void vez__mem_move(void *to, const void *from, size_t size) {
    vez__mem_memmove(to, from, size);
}

int32_t vez__mem_link_add(void *block) {
    if (!block || header_of(block)->magic != HELD_MAGIC) return 1;

    ++header_of(block)->references;
    return 0;
}

int32_t vez__mem_link_get(const void *block, int32_t *count) {
    if (!block || !count || header_of(block)->magic != HELD_MAGIC) return 1;

    *count = header_of(block)->references;
    return 0;
}

int64_t vez__mem_held(void) {
    return held_count;
}

int64_t vez__mem_bad(void) {
    return bad_count;
}

void vez__mem_visit(vez__mem_visit_fn_t visit, void *context) {
    for (const header_t *header = held_list.next; header != &held_list; header = header->next) {
        visit(context, header + 1, header->capacity, header->file ? header->file : "?", header->line);
    }
}

void vez__mem_report(void) {
    vez__mem_visit(
        [](void *, const void *, size_t size, const char *file, int32_t line) {
            vez__log_write("NONE", "%llu bytes held from %s %d\n", static_cast<unsigned long long>(size), file,
                           static_cast<int>(line));
        },
        nullptr);
    vez__log_write("NONE", "%lld blocks held\n", static_cast<long long>(held_count));
}

void vez__mem_fail_at(int64_t n) {
    fail_countdown = n > 0 ? n : 0;
}

int32_t vez__mem_fail_pending(void) {
    return fail_countdown != 0;
}
