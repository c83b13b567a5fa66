// The set of intersection points: construction, growth and removal of duplicates.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include <bit>

#include "kernel/base/memory.h"

namespace {

constexpr int32_t MORE_POINTS = 200;  // A full set grows by this, whatever its size.
constexpr int32_t FEW = 32;           // So many points are compared with each other; more of them take a hash table.

int32_t grow(mat__ip_t &ip) {
    const size_t capacity = static_cast<size_t>(ip.alloc) + MORE_POINTS;
    mat__point_t *pt = RESIZE_ARRAY(ip.pt, capacity);
    CHECK_ALLOC_AS(pt, "((ullong)(_new_buf) > 1000)");
    ip.pt = pt;
    mat__dpoint_t *dpt = RESIZE_ARRAY(ip.dpt, capacity);
    CHECK_ALLOC_AS(dpt, "((ullong)(_new_buf) > 1000)");
    ip.dpt = dpt;
    ip.alloc += MORE_POINTS;
    return 0;
}

// Points on a grid differ in few bits. A product carries these to its upper half only, so that is folded in and
// multiplied once more.
uint64_t hash_of(const mat__point_t &p) {
    constexpr uint64_t GOLDEN_RATIO = 0x9e3779b97f4a7c15u;  // times 2^64, made odd
    const uint64_t key = static_cast<uint64_t>(static_cast<uint32_t>(p.x)) << 32 | static_cast<uint32_t>(p.y);
    const uint64_t product = key * GOLDEN_RATIO;
    return (product ^ product >> 32) * GOLDEN_RATIO >> 32;
}

}  // namespace

int32_t mat__int_construct(mat__ip_t *ip, int32_t alloc) {
    CHECK(IS_PTR(ip));

    const int32_t capacity = std::max(alloc, 1);  // A set without capacity is taken to hold no arrays.
    ip->pt = NEW_ARRAY(mat__point_t, capacity);
    CHECK_AS(ip->pt, "ip->pt != ((void *)0)");
    ip->dpt = NEW_ARRAY(mat__dpoint_t, capacity);
    if (!ip->dpt) {
        FREE_ARRAY(ip->pt);
        ip->pt = nullptr;
        FAIL_CHECK("ip->dpt != ((void *)0)");
    }
    ip->magic = MAT_INT_MAGIC;
    ip->num = 0;
    ip->alloc = capacity;
    return 0;
}

int32_t mat__int_destruct(mat__ip_t *ip) {
    CHECK(IS_PTR(ip));
    CHECK(ip->magic == MAT_INT_MAGIC);

    if (ip->alloc != 0) {
        CHECK(IS_PTR(ip->pt));
        FREE_ARRAY(ip->pt);
        FREE_ARRAY(ip->dpt);
    }
    ip->pt = nullptr;
    ip->dpt = nullptr;
    ip->num = ip->alloc = 0;
    return 0;
}

int32_t mat_int_add_both(mat__ip_t &ip, const mat__point_t &pt, const mat__dpoint_t &dpt) {
    CHECK_AS(ip.magic == MAT_INT_MAGIC, "ip->magic == 161054");

    if (ip.num >= ip.alloc) TRY(grow(ip));
    ip.dpt[ip.num] = dpt;
    ip.pt[ip.num] = pt;
    ++ip.num;
    return 0;
}

int32_t mat_int_add_point(mat__ip_t &ip, const mat__point_t &pt) {
    return mat_int_add_both(ip, pt, to_dpoint(pt));
}

int32_t mat_int_add_dpoint(mat__ip_t &ip, const mat__dpoint_t &dpt) {
    return mat_int_add_both(ip, round_point(dpt), dpt);
}

int32_t mat_int_remove_duplicates(mat__ip_t &ip) {
    CHECK_AS(ip.magic == MAT_INT_MAGIC, "ip->magic == 161054");

    // The table has open addressing: 1 + the index of a kept point, or 0. Without memory for it, points are compared.
    const size_t slots = std::bit_ceil(static_cast<size_t>(ip.num) * 2);
    const mat_array<int32_t> table(ip.num > FEW ? NEW_ARRAY(int32_t, slots) : nullptr);
    int32_t kept = 0;
    for (int32_t i = 0; i < ip.num; ++i) {
        const mat__point_t p = ip.pt[i];
        if (table) {
            size_t at = hash_of(p) & (slots - 1);
            while (table[at] && !same_point(ip.pt[table[at] - 1], p))
                at = (at + 1) & (slots - 1);
            if (table[at]) continue;
            table[at] = kept + 1;
        } else if (std::any_of(ip.pt, ip.pt + kept, [&](const mat__point_t &other) { return same_point(other, p); })) {
            continue;
        }
        ip.pt[kept] = p;
        ip.dpt[kept] = ip.dpt[i];
        ++kept;
    }
    ip.num = kept;
    return 0;
}
