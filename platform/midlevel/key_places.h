// Where the entries of each key stand in the tree, for removing a key.
#pragma once

#include "cell_tree.h"

namespace cells {

class key_places_t {
public:
    // Answers false when memory runs out.
    bool add(place_t place) {
        int32_t record = free_record;
        if (record != NONE) {
            free_record = records[record].next;
        } else {
            if (!records.reserve(1) || (records.size() >= buckets.size() && !spread())) return false;
            record = records.add();
        }
        records[record].place = place;
        link(record);
        return true;
    }

    // Forgets a key, calling visit(place) for each of its places.
    template <typename F>
    void take(int32_t key, F visit) {
        if (buckets.size() == 0) return;
        for (int32_t *link = &buckets[bucket_of(key)].first; *link != NONE;) {
            const int32_t record = *link;
            if (records[record].place.key != key) {
                link = &records[record].next;
                continue;
            }
            *link = records[record].next;
            records[record].next = free_record;
            free_record = record;
            visit(records[record].place);
        }
    }

    void clear() {
        records.clear();
        buckets.clear();
        free_record = NONE;
    }

private:
    static constexpr int32_t NONE = -1;

    struct record_t {
        place_t place;
        int32_t next;
    };
    struct bucket_t {
        int32_t first;
    };

    pool_t<record_t> records;
    pool_t<bucket_t> buckets;  // a power of two, or none
    int32_t free_record = NONE;

    int32_t bucket_of(int32_t key) const {
        const uint32_t mixed = static_cast<uint32_t>(key) * 0x9e3779b1u;
        return static_cast<int32_t>((mixed ^ mixed >> 15) & static_cast<uint32_t>(buckets.size() - 1));
    }

    void link(int32_t record) {
        bucket_t &bucket = buckets[bucket_of(records[record].place.key)];
        records[record].next = bucket.first;
        bucket.first = record;
    }

    // Doubles the buckets. Only called with no record free.
    bool spread() {
        const int32_t more = std::max(buckets.size(), 64);
        if (!buckets.reserve(more)) return false;
        for (int32_t i = 0; i < more; ++i)
            buckets.add();
        for (int32_t i = 0; i < buckets.size(); ++i)
            buckets[i].first = NONE;
        for (int32_t i = 0; i < records.size(); ++i)
            link(i);
        return true;
    }
};

}  // namespace cells
