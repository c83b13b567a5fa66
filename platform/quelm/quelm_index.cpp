/*
 * The runs of edges in spatial order, and a tree of boxes over them.
 *
 * Runs that lie near each other stand near each other (in the order of a curve that fills the plane), so eight
 * neighbours share a small box, and so do eight such boxes. The boxes stay true while edges are split: a part never
 * leaves the box of the whole.
 */
#include "quelm_parts.h"

namespace quelm {
namespace {

uint32_t spread(uint32_t v)
{
    v = (v | (v << 8)) & 0x00ff00ff;
    v = (v | (v << 4)) & 0x0f0f0f0f;
    v = (v | (v << 2)) & 0x33333333;
    return (v | (v << 1)) & 0x55555555;
}

} // namespace

void index_runs(Work &w)
{
    uint32_t n = w.runs.size();
    w.num_levels = 0;
    w.sorted.resize(n);
    w.boxes.clear();
    if (n == 0)
        return;

    Box all = no_box;
    for (const Run &run : w.runs)
        all.widen(run.box);
    double sx = 65535.0 / (double(all.x1) - all.x0 + 1), sy = 65535.0 / (double(all.y1) - all.y0 + 1);

    // Sort by the places' keys, two digits of 16 bits.
    Array<uint64_t> &keys = w.scratch64[0], &other = w.scratch64[1];
    keys.resize(n);
    other.resize(n);
    Array<uint32_t> &tally = w.scratch[0];
    tally.assign(1 << 12, 0);
    for (uint32_t i = 0; i < n; i++) {
        const Box &b = w.runs[i].box;
        uint32_t x = uint32_t((double(b.x0) / 2 + double(b.x1) / 2 - all.x0) * sx);
        uint32_t y = uint32_t((double(b.y0) / 2 + double(b.y1) / 2 - all.y0) * sy);
        keys[i] = uint64_t(spread(x) | spread(y) << 1) << 32 | i;
    }
    for (int shift = 32; shift < 64; shift += 11) {
        memset(tally.begin(), 0, (1 << 12) * sizeof(uint32_t));
        for (uint64_t key : keys)
            tally[uint32_t(key >> shift & 2047) + 1]++;
        for (uint32_t i = 1; i < 2048; i++)
            tally[i] += tally[i - 1];
        for (uint64_t key : keys)
            other[tally[uint32_t(key >> shift & 2047)]++] = key;
        uint64_t *from = other.begin(), *to = keys.begin();
        memcpy(to, from, n * sizeof(uint64_t));
    }
    for (uint32_t i = 0; i < n; i++)
        w.sorted[i] = w.runs[uint32_t(keys[i])];

    // levels[0] bounds eight runs each, and so on up to one box.
    uint32_t below = n;
    do {
        TreeLevel level{w.boxes.size(), (below + 7) / 8};
        for (uint32_t i = 0; i < level.count; i++) {
            Box box = no_box;
            for (uint32_t k = i * 8; k < i * 8 + 8 && k < below; k++)
                box.widen(w.num_levels == 0 ? w.sorted[k].box : w.boxes[w.levels[w.num_levels - 1].first + k]);
            w.boxes.push(box);
        }
        w.levels[w.num_levels++] = level;
        below = level.count;
    } while (below > 1);
}

} // namespace quelm
