#include "cell_tree.h"

#include <algorithm>
#include <bit>
#include <climits>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace cells {

namespace {

constexpr int32_t MAX_HEIGHT = 32;

bool operator<(place_t a, place_t b) {
    return (a.code < b.code) | ((a.code == b.code) & (a.key < b.key));
}

// Asks for a node's memory ahead of its use, for all of its cache lines at once.
template <typename T>
void prefetch(const T &node) {
    for (size_t at = 0; at < sizeof node; at += 64)
        __builtin_prefetch(reinterpret_cast<const char *>(&node) + at);
}

void put(boxes_t &boxes, int i, box_t box) {
    boxes.x1[i] = box.x1;
    boxes.y1[i] = box.y1;
    boxes.x2[i] = box.x2;
    boxes.y2[i] = box.y2;
}

void widen(boxes_t &boxes, int i, box_t box) {
    boxes.x1[i] = std::min(boxes.x1[i], box.x1);
    boxes.y1[i] = std::min(boxes.y1[i], box.y1);
    boxes.x2[i] = std::max(boxes.x2[i], box.x2);
    boxes.y2[i] = std::max(boxes.y2[i], box.y2);
}

box_t bound_of(const boxes_t &boxes, int count) {
    box_t all = get(boxes, 0);
    for (int i = 1; i < count; ++i) {
        all = {std::min(all.x1, boxes.x1[i]), std::min(all.y1, boxes.y1[i]), std::max(all.x2, boxes.x2[i]),
               std::max(all.y2, boxes.y2[i])};
    }
    return all;
}

bool covers(box_t a, box_t b) {
    return a.x1 <= b.x1 && a.y1 <= b.y1 && a.x2 >= b.x2 && a.y2 >= b.y2;
}

#if defined(__SSE2__)

// A search range, each side in all lanes.
struct range_t {
    __m128i x1, y1, x2, y2;

    explicit range_t(box_t box)
        : x1(_mm_set1_epi16(box.x1)), y1(_mm_set1_epi16(box.y1)), x2(_mm_set1_epi16(box.x2)),
          y2(_mm_set1_epi16(box.y2)) {}

    // One bit for each of the first `count` boxes that meets the range.
    uint32_t meets(const boxes_t &boxes, int32_t count) const {
        const __m128i apart = _mm_packs_epi16(half_apart(boxes, 0), half_apart(boxes, LANES / 2));
        return ~static_cast<uint32_t>(_mm_movemask_epi8(apart)) & ((1u << count) - 1);
    }

private:
    __m128i half_apart(const boxes_t &boxes, int from) const {
        const auto side = [from](const int16_t *of) {
            return _mm_load_si128(reinterpret_cast<const __m128i *>(of + from));
        };
        return _mm_or_si128(_mm_or_si128(_mm_cmpgt_epi16(side(boxes.x1), x2), _mm_cmpgt_epi16(x1, side(boxes.x2))),
                            _mm_or_si128(_mm_cmpgt_epi16(side(boxes.y1), y2), _mm_cmpgt_epi16(y1, side(boxes.y2))));
    }
};

#else

struct range_t {
    box_t range;

    explicit range_t(box_t box) : range(box) {}

    uint32_t meets(const boxes_t &boxes, int32_t count) const {
        uint32_t bits = 0;
        for (int i = 0; i < count; ++i) {
            const bool apart =
                boxes.x1[i] > range.x2 || boxes.x2[i] < range.x1 || boxes.y1[i] > range.y2 || boxes.y2[i] < range.y1;
            bits |= static_cast<uint32_t>(!apart) << i;
        }
        return bits;
    }
};

#endif

// The last child that begins at or before a place, or the first.
int slot_of(const inner_t &inner, place_t place) {
    int slot = 0;
    for (int step = LANES / 2; step > 0; step /= 2) {
        const int next = slot + step;
        slot = next < inner.count && inner.code[next] <= place.code ? next : slot;
    }
    while (slot > 0 && inner.code[slot] == place.code && inner.key[slot] > place.key)
        --slot;
    return slot;
}

// Where to cut a full node in two: near the middle, where the Z curve makes its widest jump.
template <typename F>
int cut_of(F code_at) {
    constexpr int MIN_FILL = NODE_SIZE / 3;
    int best = NODE_SIZE / 2;
    uint64_t widest = 0;
    for (int i = MIN_FILL; i <= NODE_SIZE - MIN_FILL; ++i) {
        const uint64_t jump = code_at(i - 1) ^ code_at(i);
        if (std::bit_width(jump) > std::bit_width(widest)) {
            widest = jump;
            best = i;
        }
    }
    return best;
}

constexpr uint64_t EVERY_FOURTH = 0x1111111111111111;

// Puts three zeros before each of 16 bits.
uint64_t spread(uint32_t value) {
    uint64_t bits = value;
    bits = (bits | bits << 24) & 0x000000ff000000ff;
    bits = (bits | bits << 12) & 0x000f000f000f000f;
    bits = (bits | bits << 6) & 0x0303030303030303;
    return (bits | bits << 3) & EVERY_FOURTH;
}

// Where one side of a box begins, in every fourth bit, with a mark two bits higher for each bit below its length.
uint64_t code_of(int32_t from, int32_t to) {
    const int length = static_cast<int>(std::bit_width(static_cast<uint32_t>(to - from)));
    const uint64_t below = length < 16 ? EVERY_FOURTH & ((uint64_t{1} << 4 * length) - 1) : EVERY_FOURTH;
    return (spread(static_cast<uint32_t>(from + 0x8000)) & ~below) | below << 2;
}

void move_child(const inner_t &from, int i, inner_t &to, int j) {
    put(to.box, j, get(from.box, i));
    to.child[j] = from.child[i];
    to.code[j] = from.code[i];
    to.key[j] = from.key[i];
}

void remove_slot(inner_t &inner, int slot) {
    for (int i = slot + 1; i < inner.count; ++i)
        move_child(inner, i, inner, i - 1);
    --inner.count;
}

}  // namespace

// The bits of x and y in turn, the highest first: the cells of an aligned square follow each other. Bits below the
// length of a side are only marked. So a long box stands behind all small ones of the square that is about its size,
// next to others of its shape, and does not widen the leaves of small ones.
place_t place_of(box_t box, int32_t key) {
    return {code_of(box.x1, box.x2) << 1 | code_of(box.y1, box.y2), key};
}

int32_t tree_t::new_leaf() {
    if (free_leaf == NONE) return leaves.add();
    const int32_t node = free_leaf;
    free_leaf = leaves[node].count;
    return node;
}

int32_t tree_t::new_inner() {
    if (free_inner == NONE) return inners.add();
    const int32_t node = free_inner;
    free_inner = inners[node].count;
    return node;
}

bool tree_t::is_full(int32_t node, int32_t level) const {
    return (level == 0 ? leaves[node].count : inners[node].count) == NODE_SIZE;
}

box_t tree_t::bound(int32_t node, int32_t level) const {
    return level == 0 ? bound_of(leaves[node].box, leaves[node].count) : bound_of(inners[node].box, inners[node].count);
}

void tree_t::raise_root() {
    const int32_t top = new_inner();
    inner_t &inner = inners[top];
    inner.count = 1;
    inner.child[0] = root;
    inner.code[0] = 0;
    inner.key[0] = INT_MIN;
    put(inner.box, 0, bound(root, height));
    root = top;
    ++height;
}

// Moves the upper part of a full leaf to another one, and answers where that begins.
place_t tree_t::split_leaf(leaf_t &left, leaf_t &right) {
    const leaf_t all = left;
    place_t places[NODE_SIZE];
    int32_t rank[NODE_SIZE] = {};
    for (int i = 0; i < NODE_SIZE; ++i) {
        places[i] = place_of(get(all.box, i), all.key[i]);
        for (int j = 0; j < i; ++j) {
            const bool before = places[i] < places[j];
            rank[i] += !before;
            rank[j] += before;
        }
    }
    int32_t order[NODE_SIZE];
    for (int i = 0; i < NODE_SIZE; ++i)
        order[rank[i]] = i;

    const int cut = cut_of([&](int i) { return places[order[i]].code; });
    left.count = cut;
    right.count = NODE_SIZE - cut;
    for (int i = 0; i < NODE_SIZE; ++i) {
        leaf_t &to = i < cut ? left : right;
        const int j = i < cut ? i : i - cut;
        put(to.box, j, get(all.box, order[i]));
        to.key[j] = all.key[order[i]];
    }
    return places[order[cut]];
}

place_t tree_t::split_inner(inner_t &left, inner_t &right) {
    const int cut = cut_of([&](int i) { return left.code[i]; });
    for (int i = cut; i < NODE_SIZE; ++i)
        move_child(left, i, right, i - cut);
    left.count = cut;
    right.count = NODE_SIZE - cut;
    return {right.code[0], right.key[0]};
}

// Splits the full child in a slot; the upper part goes to the slot behind it.
void tree_t::split_child(inner_t &parent, int32_t slot, int32_t level) {
    const int32_t left = parent.child[slot];
    const int32_t right = level == 0 ? new_leaf() : new_inner();
    const place_t begin =
        level == 0 ? split_leaf(leaves[left], leaves[right]) : split_inner(inners[left], inners[right]);

    for (int i = parent.count; i > slot + 1; --i)
        move_child(parent, i - 1, parent, i);
    ++parent.count;
    parent.child[slot + 1] = right;
    parent.code[slot + 1] = begin.code;
    parent.key[slot + 1] = begin.key;
    put(parent.box, slot, bound(left, level));
    put(parent.box, slot + 1, bound(right, level));
}

tree_t::entered tree_t::enter(box_t box, int32_t key) {
    // At most one new node a level and a new root.
    if (!leaves.reserve(1) || !inners.reserve(height + 1)) return entered::no_memory;
    const place_t place = place_of(box, key);
    if (root == NONE) {
        root = new_leaf();
        leaves[root].count = 0;
    }

    // Full nodes split on the way down, so that the node above always has a free slot for the second half.
    if (is_full(root, height)) raise_root();
    int32_t node = root;
    for (int32_t level = height; level > 0; --level) {
        inner_t &inner = inners[node];
        int slot = slot_of(inner, place);
        if (level == 1) prefetch(leaves[inner.child[slot]]);
        if (is_full(inner.child[slot], level - 1)) {
            split_child(inner, slot, level - 1);
            slot += !(place < place_t{inner.code[slot + 1], inner.key[slot + 1]});
        }
        if (place < place_t{inner.code[slot], inner.key[slot]}) {
            inner.code[slot] = place.code;
            inner.key[slot] = place.key;
        }
        widen(inner.box, slot, box);
        node = inner.child[slot];
    }

    leaf_t &leaf = leaves[node];
    for (int i = 0; i < leaf.count; ++i) {
        if (leaf.key[i] == key && covers(get(leaf.box, i), box)) return entered::was_there;
    }
    put(leaf.box, leaf.count, box);
    leaf.key[leaf.count++] = key;
    return entered::yes;
}

bool tree_t::reserve(int32_t keys) {
    constexpr int32_t USUAL_FILL = NODE_SIZE * 2 / 3;  // entries in a node
    return leaves.reserve(keys / USUAL_FILL + 1) && inners.reserve(keys / USUAL_FILL / USUAL_FILL + 1);
}

bool tree_t::copy(const tree_t &other) {
    if (!leaves.copy(other.leaves) || !inners.copy(other.inners)) return false;
    free_leaf = other.free_leaf;
    free_inner = other.free_inner;
    root = other.root;
    height = other.height;
    return true;
}

void tree_t::clear() {
    leaves.clear();
    inners.clear();
    free_leaf = free_inner = root = NONE;
    height = 0;
}

void tree_t::remove(place_t place) {
    if (root == NONE) return;
    if (remove_below(root, height, place)) return clear();

    while (height > 0 && inners[root].count == 1) {
        const int32_t top = root;
        root = inners[top].child[0];
        --height;
        inners[top].count = free_inner;
        free_inner = top;
    }
}

// Answers whether nothing is left in the node.
bool tree_t::remove_below(int32_t node, int32_t level, place_t place) {
    if (level == 0) {
        leaf_t &leaf = leaves[node];
        for (int i = leaf.count - 1; i >= 0; --i) {
            if (leaf.key[i] != place.key) continue;
            --leaf.count;
            put(leaf.box, i, get(leaf.box, leaf.count));
            leaf.key[i] = leaf.key[leaf.count];
        }
        return leaf.count == 0;
    }

    // Entries of the very place where a child begins may stand in the child before it as well.
    inner_t &inner = inners[node];
    for (int slot = slot_of(inner, place); slot >= 0; --slot) {
        const bool begins_here = inner.code[slot] == place.code && inner.key[slot] == place.key;
        const int32_t child = inner.child[slot];
        if (level == 1) prefetch(leaves[child]);
        if (!remove_below(child, level - 1, place)) {
            put(inner.box, slot, bound(child, level - 1));
        } else {
            int32_t &count = level == 1 ? leaves[child].count : inners[child].count;
            int32_t &first_free = level == 1 ? free_leaf : free_inner;
            count = first_free;
            first_free = child;
            remove_slot(inner, slot);
        }
        if (!begins_here) break;
    }
    return inner.count == 0;
}

bool tree_t::find(box_t box, vez__sort_ind_list_t &list) const {
    if (root == NONE) return true;

    const range_t range(box);
    struct visit_t {
        int32_t node, level;
    };
    visit_t open[MAX_HEIGHT * NODE_SIZE];
    int count = 0;
    open[count++] = {root, height};
    while (count > 0) {
        const visit_t next = open[--count];
        if (next.level > 0) {
            const inner_t &inner = inners[next.node];
            for (uint32_t bits = range.meets(inner.box, inner.count); bits != 0; bits &= bits - 1) {
                const int32_t child = inner.child[std::countr_zero(bits)];
                if (next.level == 1) {
                    prefetch(leaves[child]);
                } else {
                    prefetch(inners[child]);
                }
                open[count++] = {child, next.level - 1};
            }
            continue;
        }
        const leaf_t &leaf = leaves[next.node];
        if (list.alloc - list.num < NODE_SIZE && !reserve_more(list, NODE_SIZE)) return false;
        for (uint32_t bits = range.meets(leaf.box, leaf.count); bits != 0; bits &= bits - 1) {
            list.ind[list.num++] = leaf.key[std::countr_zero(bits)];
        }
    }
    return true;
}

}  // namespace cells
