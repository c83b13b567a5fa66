// The keys of a cell table and the boxes of cells they were entered under, as a tree of boxes.
//
//     inner            [  .  |  .  |  .  ]             a box around everything below each child
//                       /       |       \              .
//     leaves    [b b b b]  [b b b]  [b b b b b]        the boxes entered, each once whatever its size
//
// Entries are ordered along a Z curve, so that a leaf holds neighbours; nodes split and vanish as in a B-tree. A search
// looks only into nodes whose box meets its range: its cost follows what it finds, be the range a cell, a strip across
// the grid or all of it, and a box of thousands of cells costs no more than one.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "vez/lowlevel.h"

namespace cells {

constexpr uintptr_t FAILED_ADDRESS = 1000;  // an allocation that failed gives at most this

// Both corners belong to the box.
struct box_t {
    int16_t x1, y1, x2, y2;
};

// Where an entry stands in the order of the tree.
struct place_t {
    uint64_t code;  // see place_of
    int32_t key;
};

// Boxes side by side, so that one instruction tests several. A node uses one less than there are.
constexpr int LANES = 16;
constexpr int NODE_SIZE = LANES - 1;

struct alignas(64) boxes_t {
    int16_t x1[LANES], y1[LANES], x2[LANES], y2[LANES];
};

struct leaf_t {
    boxes_t box;
    int32_t key[NODE_SIZE];
    int32_t count;
};

// All that lies below a child stands at or behind its place, but for the first, which takes what stands before, too.
struct inner_t {
    boxes_t box;
    int32_t child[NODE_SIZE];
    int32_t count;
    uint64_t code[NODE_SIZE];
    int32_t key[NODE_SIZE];
};

// Records in one block that begins at a cache line, named by their index.
template <typename T>
class pool_t {
public:
    pool_t() = default;
    pool_t(const pool_t &) = delete;
    pool_t &operator=(const pool_t &) = delete;
    ~pool_t() { vez__mem_free(block, 1, __FILE__, __LINE__); }

    T &operator[](int32_t index) { return records[index]; }
    const T &operator[](int32_t index) const { return records[index]; }

    int32_t size() const { return used; }

    // Reserves capacity for so many more calls of add; answers false when there is no memory.
    bool reserve(int32_t more) { return capacity - used >= more || grow(more); }
    int32_t add() { return used++; }
    void clear() { used = 0; }

    bool copy(const pool_t &other) {
        clear();
        if (!reserve(other.used)) return false;
        vez__mem_memcpy(records, other.records, sizeof(T) * static_cast<size_t>(other.used));
        used = other.used;
        return true;
    }

private:
    T *records = nullptr;
    int32_t used = 0;
    int32_t capacity = 0;
    void *block = nullptr;

    bool grow(int32_t more) {
        constexpr uintptr_t CACHE_LINE = 64;
        const int64_t wanted = std::max(int64_t{used} + more, int64_t{capacity} * 2);
        if (wanted > INT32_MAX) return false;
        const char *old = static_cast<char *>(block);
        const size_t offset = old ? reinterpret_cast<char *>(records) - old : 0;
        const size_t size = sizeof(T) * static_cast<size_t>(wanted) + CACHE_LINE;
        void *grown = vez__mem_realloc(block, size, 1, __FILE__, __LINE__);
        if (reinterpret_cast<uintptr_t>(grown) <= FAILED_ADDRESS) return false;

        block = grown;
        records =
            reinterpret_cast<T *>((reinterpret_cast<uintptr_t>(grown) + CACHE_LINE - 1) / CACHE_LINE * CACHE_LINE);
        vez__mem_memmove(records, static_cast<char *>(grown) + offset, sizeof(T) * static_cast<size_t>(used));
        capacity = static_cast<int32_t>(wanted);
        return true;
    }
};

class tree_t {
public:
    enum class entered {
        yes,
        was_there,
        no_memory
    };

    // A key that lies under all of the box already is left as it is, and so is the tree when memory runs out.
    entered enter(box_t box, int32_t key);
    bool reserve(int32_t keys);
    bool copy(const tree_t &other);

    // Takes the entries of a key out that stand at its place.
    void remove(place_t place);
    void clear();

    // Appends the key of each entry that meets the range, or answers false when memory runs out.
    bool find(box_t range, vez__sort_ind_list_t &list) const;

    int32_t levels() const { return height; }

    // Calls visit(leaf) for each leaf.
    template <typename F>
    void for_each_leaf(F visit) const {
        if (root != NONE) walk(root, height, visit);
    }

private:
    static constexpr int32_t NONE = -1;

    pool_t<leaf_t> leaves;
    pool_t<inner_t> inners;
    int32_t free_leaf = NONE;  // released nodes, linked through their count
    int32_t free_inner = NONE;
    int32_t root = NONE;
    int32_t height = 0;  // levels above the leaves

    int32_t new_leaf();
    int32_t new_inner();
    bool is_full(int32_t node, int32_t level) const;
    box_t bound(int32_t node, int32_t level) const;
    void raise_root();
    void split_child(inner_t &parent, int32_t slot, int32_t level);
    place_t split_leaf(leaf_t &left, leaf_t &right);
    place_t split_inner(inner_t &left, inner_t &right);
    bool remove_below(int32_t node, int32_t level, place_t place);

    template <typename F>
    void walk(int32_t node, int32_t level, F &visit) const {
        if (level == 0) return visit(leaves[node]);
        const inner_t &inner = inners[node];
        for (int i = 0; i < inner.count; ++i)
            walk(inner.child[i], level - 1, visit);
    }
};

inline box_t get(const boxes_t &boxes, int i) {
    return {boxes.x1[i], boxes.y1[i], boxes.x2[i], boxes.y2[i]};
}

place_t place_of(box_t box, int32_t key);

// Reserves capacity for so many more values in a list.
bool reserve_more(vez__sort_ind_list_t &list, int32_t more);

// Puts a list in ascending order, each value once. Answers false when memory runs out.
bool sort_distinct(vez__sort_ind_list_t &list);

}  // namespace cells
