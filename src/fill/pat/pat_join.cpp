// The lines of neighbouring copies that continue each other are joined, so that a net consists of long lines.
//
// Lines are collinear when they cross the axes at the same places, within a tolerance. Such a comparison is no order,
// so they are sorted exactly by one key after the other, and split into groups within the tolerance in between.
#define MAT_MODULE "mat/mat_pat"
#include <functional>
#include <span>
#include <tuple>

#include "fill/pat/pat_internal.h"

namespace {

constexpr int32_t MIN_LINES = 10;  // Fewer lines are left as they are.
constexpr int32_t TOLERANCE = 10;  // units in each axis; points this near are the same, and smaller shapes are specks
constexpr double MAX_DEVIATION = 15;  // units between a joint and the joined line: the tolerance in both axes

enum class slope_t {
    VERTICAL,
    HORIZONTAL,
    OBLIQUE
};

struct entry_t {
    mat__line_t line;
    slope_t slope;
    double x_intercept, y_intercept;  // 0 where there is none
    size_t index;
};
using entries_t = std::span<entry_t>;

entry_t entry_of(const mat__line_t &line, size_t index) {
    const mat__dpoint_t start = to_dpoint(line.seg.ps), along = between(line.seg.ps, line.seg.pe);
    if (along.x == 0) return {line, slope_t::VERTICAL, start.x, 0, index};
    if (along.y == 0) return {line, slope_t::HORIZONTAL, 0, start.y, index};
    const double slope = along.y / along.x, intercept = start.y - start.x * slope;
    return {line, slope_t::OBLIQUE, std::round(-intercept / slope), std::round(intercept), index};
}

bool mat_pat_pt_near(const mat__point_t &a, const mat__point_t &b) {
    return same_dpoint(to_dpoint(a), to_dpoint(b), TOLERANCE);
}

// Lengthens a run by a segment that starts or ends at one of its ends. One that turns off or runs back is refused.
bool extend(mat__seg_t &run, const mat__seg_t &next) {
    for (mat__point_t *end : {&run.pe, &run.ps}) {
        const mat__point_t &other_end = end == &run.pe ? run.ps : run.pe;
        for (const auto &[joint, new_end] : {next, mat__seg_t{next.pe, next.ps}}) {
            if (!mat_pat_pt_near(*end, joint)) continue;
            if (dist_from_seg(to_dpoint(*end), to_dpoint(other_end), to_dpoint(new_end)) > MAX_DEVIATION) continue;
            *end = new_end;
            return true;
        }
    }
    return false;
}

void join_collinear(entries_t entries, mat_vector<mat__shape_t> &joined) {
    std::ranges::sort(entries, {}, [](const entry_t &entry) {
        const mat__point_t middle = centre_of(rough_box(entry.line.seg));
        return std::tuple(entry.slope == slope_t::VERTICAL ? 0 : middle.x, middle.y, entry.index);
    });
    for (size_t i = 0; i < entries.size();) {
        mat__line_t run = entries[i++].line;
        while (i < entries.size() && extend(run.seg, entries[i].line.seg))
            ++i;
        joined.push_back(shape_of(run));
    }
}

// Sorts by a key, and visits each group of entries whose keys lie within a tolerance of its first one.
template <class Key, class Visit>
void each_group(entries_t entries, Key key, double tolerance, Visit visit) {
    std::ranges::sort(entries, {}, key);
    for (auto first = entries.begin(); first != entries.end();) {
        const double limit = std::invoke(key, *first) + tolerance;
        const auto last = std::ranges::upper_bound(first, entries.end(), limit, {}, key);
        visit(entries_t(first, last));
        first = last;
    }
}

// One exact number for the cap, the half width and the slope, in that order of rank.
double kind_of(const entry_t &entry) {
    return (entry.line.w.cap * 0x1p31 + entry.line.w.r) * 3 + static_cast<int32_t>(entry.slope);
}

bool is_speck(const mat__shape_t &shape) {
    return shape.type == MAT_SHAPE_CONT &&
           std::min(width_of(box_of(shape.s.cont)), height_of(box_of(shape.s.cont))) < TOLERANCE;
}

bool is_joinable(const mat__shape_t &shape) {
    return shape.type == MAT_SHAPE_LINE &&
           !same_dpoint(to_dpoint(shape.s.line.seg.ps), to_dpoint(shape.s.line.seg.pe), TOLERANCE - 1);
}

// The other shapes but for specks, and then the joined lines.
mat_vector<mat__shape_t> with_joined_lines(const mat_vector<mat__shape_t> &shapes) {
    mat_vector<mat__shape_t> result;
    mat_vector<entry_t> entries;
    for (const mat__shape_t &shape : shapes) {
        if (is_joinable(shape)) {
            entries.push_back(entry_of(shape.s.line, entries.size()));
        } else if (!is_speck(shape)) {
            result.push_back(shape);
        }
    }
    each_group(entries, kind_of, 0, [&](entries_t of_kind) {
        each_group(of_kind, &entry_t::x_intercept, TOLERANCE, [&](entries_t through_point) {
            each_group(through_point, &entry_t::y_intercept, TOLERANCE,
                       [&](entries_t collinear) { join_collinear(collinear, result); });
        });
    });
    return result;
}

}  // namespace

void mat_pat_join_lines(mat_pat_shapes &fill) {
    if (std::ranges::count(fill.list, uint32_t{MAT_SHAPE_LINE}, &mat__shape_t::type) < MIN_LINES) return;

    mat_no_throw(0, [&] {
        mat_vector<mat__shape_t> joined = with_joined_lines(fill.list);
        for (const mat__shape_t &shape : fill.list) {
            if (is_speck(shape)) mat__cont_free(shape.s.cont);
        }
        fill.list.swap(joined);
        return 0;
    });
}
