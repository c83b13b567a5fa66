// The boundary graph of a raster, built row by row. Each end of a run gives two vertical segments, and horizontal
// segments lie where only one of two neighbouring rows is covered.
//
//           t           t       t: the tops of the new row
//           m           m       m: its midpoints
//     s-----b           s       b: its bottoms; where a side goes straight on, the top s of the row below is shared
//     |                 |
//
// Runs that touch only in a corner each keep a point of their own there, so no point has more than two segments.
#define MAT_MODULE "mat/mat_blaze"
#include "boolean/blaze/blaze_internal.h"

int32_t mat_blaze_graph_t::add_point(int32_t x, int64_t y, bool is_mid) {
    points.push_back({x, sat_i32(y), {MAT_BLAZE_NONE, MAT_BLAZE_NONE}, is_mid});
    return static_cast<int32_t>(points.size()) - 1;
}

void mat_blaze_graph_t::add_seg(int32_t pt1, int32_t pt2) {
    for (const int32_t end : {pt1, pt2}) {
        int32_t *both = points[end].segs;
        assert(both[1] == MAT_BLAZE_NONE);
        both[both[0] != MAT_BLAZE_NONE] = static_cast<int32_t>(segs.size());
    }
    segs.push_back({pt1, pt2, 0, false});
}

// Adds the horizontal segments. In both lists left and right ends alternate. Taken from left to right, the corners that
// are not shared begin and end a segment in turn.
void mat_blaze_graph_t::join_rows(std::span<const int32_t> bottoms) {
    int32_t begun = MAT_BLAZE_NONE;
    for (size_t t = 0, b = 0; t < tops.size() || b < bottoms.size();) {
        bool take_top = b == bottoms.size();
        if (t < tops.size() && b < bottoms.size()) {
            if (tops[t] == bottoms[b]) {
                ++t;
                ++b;
                continue;
            }
            // Of two runs that touch in a corner, the left one comes first.
            const int32_t top_x = points[tops[t]].x, bottom_x = points[bottoms[b]].x;
            take_top = top_x != bottom_x ? top_x < bottom_x : t % 2 == 1;
        }
        const int32_t corner = take_top ? tops[t++] : bottoms[b++];
        if (begun != MAT_BLAZE_NONE) add_seg(begun, corner);
        begun = begun == MAT_BLAZE_NONE ? corner : MAT_BLAZE_NONE;
    }
}

void mat_blaze_graph_t::add_row(std::span<const mat__raster_run_t> runs, int64_t centre, int32_t pixel) {
    const int32_t half = pixel / 2;
    new_bottoms.clear();
    new_tops.clear();
    size_t below = 0;
    const auto add_side = [&](int32_t x) {
        while (below < tops.size() && points[tops[below]].x < x)
            ++below;
        const bool goes_on = below < tops.size() && points[tops[below]].x == x && below % 2 == new_tops.size() % 2;
        const int32_t bottom = goes_on ? tops[below] : add_point(x, centre - half, false);
        const int32_t mid = add_point(x, centre, true), top = add_point(x, centre + half, false);
        add_seg(bottom, mid);
        add_seg(mid, top);
        new_bottoms.push_back(bottom);
        new_tops.push_back(top);
    };
    for (size_t i = 0; i < runs.size(); ++i) {
        add_side(runs[i].r.start);
        while (i + 1 < runs.size() && int64_t{runs[i + 1].r.start} - runs[i].r.end < half)
            ++i;  // Gaps of less than half a pixel are closed.
        add_side(runs[i].r.end);
    }
    join_rows(new_bottoms);
    tops.swap(new_tops);
}

void mat_blaze_graph_t::compact() {
    mat_blaze_graph_t kept;
    mat_vector<int32_t> new_index(points.size(), MAT_BLAZE_NONE);
    const auto keep = [&](int32_t old) {
        if (new_index[old] == MAT_BLAZE_NONE)
            new_index[old] = kept.add_point(points[old].x, points[old].y, points[old].is_mid);
        return new_index[old];
    };
    for (const mat_blaze_seg_t &seg : segs) {
        if (seg.is_removed) continue;
        const int32_t pt1 = keep(seg.pt1);
        kept.add_seg(pt1, keep(seg.pt2));
    }
    for (int32_t &top : tops)
        top = new_index[top];

    // Copying back keeps the large arrays, which the next rows will fill again.
    points.assign(kept.points.begin(), kept.points.end());
    segs.assign(kept.segs.begin(), kept.segs.end());
}
