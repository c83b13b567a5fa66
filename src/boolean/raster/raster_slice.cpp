// The rows of a slice. Each is a sorted list of runs that neither overlap nor touch, and stays so with every new run.
// Elements are rendered from left to right within a layer, so most runs land at or near the end of their row.
#define MAT_MODULE "mat/mat_raster"
#include "boolean/raster/raster_internal.h"

namespace {

void unite(mat_raster_runs_t &row, int32_t start, int32_t end) {
    if (row.empty() || row.back().r.end < start) return row.push_back({{start, end}});

    const auto first = std::partition_point(row.begin(), row.end(), [&](auto run) { return run.r.end < start; });
    const auto last = std::find_if(first, row.end(), [&](auto run) { return run.r.start > end; });
    if (first == last) {
        row.insert(first, {{start, end}});
        return;
    }
    first->r = {std::min(start, first->r.start), std::max(end, last[-1].r.end)};
    row.erase(first + 1, last);
}

void subtract(mat_raster_runs_t &row, int32_t start, int32_t end) {
    auto first = std::partition_point(row.begin(), row.end(), [&](auto run) { return run.r.end <= start; });
    if (first == row.end()) return;

    if (first->r.start < start) {
        const int32_t old_end = std::exchange(first->r.end, start);
        ++first;
        if (old_end > end) {
            row.insert(first, {{end, old_end}});
            return;
        }
    }
    const auto last = std::find_if(first, row.end(), [&](auto run) { return run.r.end > end; });
    if (last != row.end()) last->r.start = std::max(last->r.start, end);
    row.erase(first, last);
}

}  // namespace

void mat_raster_slice_t::paint(int64_t line, int64_t start, int64_t end, bool draws) {
    assert(line >= 0 && line < size());
    start = std::max(start, x_min);
    end = std::min(end, x_max);
    if (start >= end) return;
    (draws ? unite : subtract)(lines[line], static_cast<int32_t>(start), static_cast<int32_t>(end));
}

void mat_raster_slice_t::paint(mat_raster_range_t range, int64_t start, int64_t end, bool draws) {
    for (int64_t line = range.first; line < std::min(range.end, size()); ++line)
        paint(line, start, end, draws);
}

void mat_raster_find_gaps(const mat_raster_runs_t &runs, int32_t x_min, int32_t x_max, mat_raster_runs_t &gaps) {
    gaps.clear();
    int32_t start = x_min;
    for (const mat__raster_run_t &run : runs) {
        if (start < run.r.start) gaps.push_back({{start, run.r.start}});
        start = run.r.end;
    }
    if (start < x_max) gaps.push_back({{start, x_max}});
}
