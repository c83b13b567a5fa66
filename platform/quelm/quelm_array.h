/*
 * The growing array that holds all records of the engine.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

#if defined(__linux__)
#include <sys/mman.h>
#endif

namespace quelm {

constexpr uint32_t none = 0xffffffffu;  // as an index

// The capacity of all arrays together.
inline uint64_t array_bytes = 0;

// Fresh memory is mapped page by page as it is touched, which costs more than filling it. So a large block asks for
// large pages, and its records begin on the boundary of one.
constexpr size_t LARGE_PAGE = size_t(2) << 20;

inline void *first_large_page(void *block, [[maybe_unused]] size_t bytes) {
    void *start = static_cast<char *>(block) + (0 - reinterpret_cast<uintptr_t>(block)) % LARGE_PAGE;
#if defined(__linux__)
    madvise(start, bytes, MADV_HUGEPAGE);
#endif
    return start;
}

// Plain records in one block. The block is not the support library's, since it outlives the call and would be reported
// as a leak. Growing leaves new records unwritten and throws when there is no
// memory; clearing keeps the block.
template <class T>
class Array {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    Array() = default;
    Array(const Array &) = delete;
    Array &operator=(const Array &) = delete;
    ~Array() { free_block(); }

    T *begin() { return at_; }
    T *end() { return at_ + size_; }
    const T *begin() const { return at_; }
    const T *end() const { return at_ + size_; }
    uint32_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    T &operator[](uint32_t i) { return at_[i]; }
    const T &operator[](uint32_t i) const { return at_[i]; }
    T &back() { return at_[size_ - 1]; }
    void clear() { set_size(0); }

    [[gnu::noinline]] void reserve(uint64_t capacity) {
        if (capacity <= capacity_) return;
        if (capacity >= none) throw std::bad_alloc();
        size_t bytes = capacity * sizeof(T);
        bool is_large = bytes >= LARGE_PAGE / 2;
        if (is_large) bytes = (bytes + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
        void *block = operator new(is_large ? bytes + LARGE_PAGE : bytes);
        T *moved = static_cast<T *>(is_large ? first_large_page(block, bytes) : block);
        capacity = std::min<uint64_t>(bytes / sizeof(T), none - 1);
        if (size_) memcpy(static_cast<void *>(moved), at_, size_ * sizeof(T));
        free_block();
        block_ = block;
        at_ = moved;
        capacity_ = uint32_t(capacity);
        array_bytes += capacity * sizeof(T);
        mark_spare(size_, capacity_, true);
    }
    void resize(uint64_t size) {
        if (size > capacity_) reserve(size + size / 4);
        set_size(uint32_t(size));
    }
    void assign(uint64_t size, const T &value) {
        resize(size);
        for (T &record : *this)
            record = value;
    }
    void push(T value) {
        if (size_ == capacity_) reserve(next_capacity());
        set_size(size_ + 1);
        back() = value;
    }

private:
    void *block_ = nullptr;
    T *at_ = nullptr;
    uint32_t size_ = 0, capacity_ = 0;

    // Spare capacity costs nothing until it is written, while every move touches fresh pages. So an array grows
    // fourfold, and once it has outgrown a few pages it skips to a size that holds a small board.
    uint64_t next_capacity() const {
        constexpr size_t FEW_PAGES = 16 << 10, SMALL_BOARD = 512 << 10;  // in bytes
        uint64_t fourfold = 4 * uint64_t(capacity_) + 16;
        return capacity_ * sizeof(T) < FEW_PAGES ? fourfold : std::max<uint64_t>(fourfold, SMALL_BOARD / sizeof(T));
    }

    void set_size(uint32_t size) {
        if (size < size_) mark_spare(size, size_, true);
        if (size > size_) mark_spare(size_, size, false);
        size_ = size;
    }

    // The address sanitizer reports every access to spare capacity.
    void mark_spare([[maybe_unused]] uint32_t first, [[maybe_unused]] uint32_t end, [[maybe_unused]] bool is_spare) {
#if defined(__SANITIZE_ADDRESS__)
        (is_spare ? __asan_poison_memory_region : __asan_unpoison_memory_region)(at_ + first,
                                                                                 (end - first) * sizeof(T));
#endif
    }

    void free_block() {
        array_bytes -= uint64_t(capacity_) * sizeof(T);
        operator delete(block_);
    }
};

// ---- A union-find forest, as the parent of each element ----

inline uint32_t find_root(Array<uint32_t> &parent, uint32_t i) {
    while (parent[i] != i) {
        parent[i] = parent[parent[i]];
        i = parent[i];
    }
    return i;
}

inline void join(Array<uint32_t> &parent, uint32_t a, uint32_t b) {
    a = find_root(parent, a);
    b = find_root(parent, b);
    if (a != b) parent[a < b ? b : a] = a < b ? a : b;
}

}  // namespace quelm
