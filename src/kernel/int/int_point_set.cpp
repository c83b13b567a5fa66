// The set of intersection points: construction, growth and removal of duplicates.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include "kernel/base/check.h"
#include "kernel/base/memory.h"
#include "kernel/base/num.h"

constexpr int32_t MORE_POINTS = 200;  // a full set grows by this, whatever its size

int32_t mat__int_construct(mat__ip_t *ip, int32_t alloc) {
    CHECK(IS_PTR(ip));

    const int32_t capacity = std::max(alloc, 1);  // A set without capacity is taken to hold no arrays.
    ip->pt = NEW_ARRAY(mat__point_t, capacity);
    CHECK(ip->pt != ((void *)0));
    ip->dpt = NEW_ARRAY(mat__dpoint_t, capacity);
    if (!ip->dpt) {
        FREE_ARRAY(ip->pt);
        ip->pt = nullptr;
    }
    CHECK(ip->dpt != ((void *)0));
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

static int32_t reserve(mat__ip_t *ip) {
    const size_t capacity = static_cast<size_t>(ip->alloc) + MORE_POINTS;
    void *_new_buf = RESIZE_ARRAY(ip->pt, capacity);
    CHECK_ALLOC(IS_PTR(_new_buf));
    ip->pt = static_cast<mat__point_t *>(_new_buf);
    _new_buf = RESIZE_ARRAY(ip->dpt, capacity);
    CHECK_ALLOC(IS_PTR(_new_buf));
    ip->dpt = static_cast<mat__dpoint_t *>(_new_buf);
    ip->alloc += MORE_POINTS;
    return 0;
}

int32_t mat_int_reset(mat__ip_t *ip, int32_t append) {
    CHECK(IS_PTR(ip));

    if (!append) ip->num = 0;
    ip->tangent = 0;
    return 0;
}

int32_t mat_int_add_both(mat__ip_t *ip, const mat__point_t &pt, const mat__dpoint_t &dpt) {
    CHECK(IS_PTR(ip));
    CHECK(ip->magic == MAT_INT_MAGIC);

    if (ip->num >= ip->alloc) TRY(reserve(ip));
    ip->dpt[ip->num] = dpt;
    ip->pt[ip->num] = pt;
    ++ip->num;
    return 0;
}

int32_t mat_int_add_point(mat__ip_t *ip, const mat__point_t &pt) {
    return mat_int_add_both(ip, pt, to_dpoint(pt));
}

int32_t mat_int_add_dpoint(mat__ip_t *ip, const mat__dpoint_t &dpt) {
    return mat_int_add_both(ip, round_point(dpt), dpt);
}

// Most sets hold a handful of points: those are compared with each other. Beyond that a table of the points kept so
// far, with open addressing, says whether a point is new.
int32_t mat_int_remove_duplicates(mat__ip_t *ip) {
    CHECK(IS_PTR(ip));
    CHECK(ip->magic == MAT_INT_MAGIC);

    const int32_t n = ip->num;
    int32_t kept = 0;
    auto keep = [&](int32_t i) {
        ip->pt[kept] = ip->pt[i];
        ip->dpt[kept] = ip->dpt[i];
        ++kept;
    };

    constexpr int32_t FEW = 32;
    size_t slots = 64;
    while (slots < static_cast<size_t>(n) * 2)
        slots *= 2;
    int32_t *table = n > FEW ? NEW_ARRAY(int32_t, slots) : nullptr;  // 1 + index of a kept point; 0 is free
    if (!table) {                                                    // few points, or no memory for the table
        for (int32_t i = 0; i < n; ++i) {
            int32_t k = 0;
            while (k < kept && !same_point(ip->pt[k], ip->pt[i]))
                ++k;
            if (k == kept) keep(i);
        }
        ip->num = kept;
        return 0;
    }
    for (int32_t i = 0; i < n; ++i) {
        const mat__point_t &p = ip->pt[i];
        const uint64_t key = static_cast<uint64_t>(static_cast<uint32_t>(p.x)) << 32 | static_cast<uint32_t>(p.y);
        size_t at = (key * 0x9e3779b97f4a7c15u >> 20) & (slots - 1);
        while (table[at] && !same_point(ip->pt[table[at] - 1], p))
            at = (at + 1) & (slots - 1);
        if (table[at]) continue;
        keep(i);
        table[at] = kept;
    }
    FREE_ARRAY(table);
    ip->num = kept;
    return 0;
}
