// A session: elements are recorded as they are added, and rendered when reading reaches their slices.
//
// An element is active from the first slice that its limits reach to the last. The active ones are rendered layer by
// layer, which keeps drawing and erasing in order, and from left to right within a layer.
#define MAT_MODULE "mat/mat_raster"
#include <numeric>

#include "boolean/cop/cop_internal.h"
#include "boolean/raster/raster_internal.h"
#include "mat/cont.h"
#include "mat/trans.h"

namespace {

constexpr int32_t DEFAULT_LINES_PER_SLICE = 256;
constexpr int32_t DEFAULT_SHAPES = 1000;
constexpr int32_t MAX_RESERVED_SHAPES = 100'000;  // The host's expectation is only a hint.

// For a positive divisor.
int64_t divide_rounding_up(int64_t dividend, int64_t divisor) {
    return dividend / divisor + (dividend % divisor > 0);
}

bool is_too_thin(const mat__shape_t &shape, int32_t pitch) {
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        return static_cast<int32_t>(shape.s.line.w.r) < pitch / 4;
    case MAT_SHAPE_ARC:
        return static_cast<int32_t>(shape.s.arc.w.r) < pitch / 4;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        return shape.s.circle.r < pitch / 4;
    case MAT_SHAPE_RECT:
        return shape.s.rect.w < pitch / 2 || shape.s.rect.h < pitch / 2;
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_CONT:
    case MAT_SHAPE_NULL:
        break;
    }
    return false;
}

// A line that leaves an axis direction by less than a row is put into that direction.
void mat_raster_snap_line(mat__line_t &line, const mat__limits_t &limits, int32_t pitch) {
    auto &[ps, pe] = line.seg;
    const int64_t dx = std::abs(int64_t{ps.x} - pe.x), dy = std::abs(int64_t{ps.y} - pe.y);
    if (dx == 0 || dy == 0) return;

    const int64_t width = int64_t{2} * line.w.r;
    const int64_t span_x = width_of(limits) - width, span_y = height_of(limits) - width;
    if (dx < pitch && dx < dy) {
        if (span_x < pitch && span_y - dy < pitch) ps.x = pe.x = mid_i32(ps.x, pe.x);
    } else if (dy < pitch) {
        if (span_x - dx < pitch && span_y < pitch) ps.y = pe.y = mid_i32(ps.y, pe.y);
    }
}

// Keeps a shape from falling between two rows.
void widen_to_pitch(mat__shape_t &shape, const mat__limits_t &limits, int32_t pitch) {
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        mat_raster_snap_line(shape.s.line, limits, pitch);
        break;
    case MAT_SHAPE_ARC:
        shape.s.arc.w.r = std::max<uint32_t>(shape.s.arc.w.r, pitch / 2);
        break;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        shape.s.circle.r = std::max(shape.s.circle.r, pitch / 2);
        break;
    case MAT_SHAPE_RECT:
        shape.s.rect.w = std::max(shape.s.rect.w, pitch);
        shape.s.rect.h = std::max(shape.s.rect.h, pitch);
        break;
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_CONT:
    case MAT_SHAPE_NULL:
        break;
    }
}

mat_raster_polarity_t placed_polarity(mat_raster_polarity_t of_symbol, bool draws) {
    if (draws || of_symbol == mat_raster_polarity_t::BOTH) return of_symbol;
    return of_symbol == mat_raster_polarity_t::DRAWS ? mat_raster_polarity_t::ERASES : mat_raster_polarity_t::DRAWS;
}

}  // namespace

// ---- Collecting ----

int32_t mat_raster_session_t::open(const mat__raster_setup_t &wanted) {
    CHECK_ALLOC(wanted.resolution > 0);
    CHECK_ALLOC(wanted.lines_per_slice >= 0);

    setup = wanted;
    if (setup.lines_per_slice == 0) setup.lines_per_slice = DEFAULT_LINES_PER_SLICE;
    const int64_t height = height_of(setup.limits), pitch = setup.resolution, per_slice = setup.lines_per_slice;
    const int64_t num_slices = std::max<int64_t>(1, divide_rounding_up(height, pitch * per_slice));
    num_rows = height < 0 ? 0 : std::min(height / pitch + 1, num_slices * per_slice);
    const int64_t num_lines = std::min(per_slice, num_rows);
    CHECK_ALLOC(num_lines <= MAT_RASTER_MAX_ROWS);

    slice.x_min = setup.limits.x_min;
    slice.x_max = setup.limits.x_max;
    slice.pitch = pitch;
    slice.circle_step = setup.circle_step;
    slice.lines.resize(num_lines);
    entries.reserve(setup.expected_shapes < 0 ? DEFAULT_SHAPES : std::min(setup.expected_shapes, MAX_RESERVED_SHAPES));
    mat_raster_open_dump_if_wanted();
    return 0;
}

int32_t mat_raster_session_t::add_special(const mat__raster_special_t &special) {
    CHECK_AS(!symbols.contains(special.sym), "!map->valid");

    mat_raster_symbol_t symbol;
    TRY(mat_raster_symbol_map(special, setup, symbol));
    symbols.emplace(special.sym, std::move(symbol));
    mat_raster_dump_special(special);
    return 0;
}

int32_t mat_raster_session_t::add(const mat__raster_shape_t &element) {
    CHECK_AS(cur_line == -1, "rs->cur_line == -1");
    CHECK(element.kind == MAT_RASTER_KIND_SYMBOL || element.kind == MAT_RASTER_KIND_SHAPE);

    entry_t entry = {};
    entry.element = element;
    if (element.kind == MAT_RASTER_KIND_SYMBOL) {
        const auto [x, y, sym] = element.s.sym;
        CHECK(symbols.contains(sym));
        const mat_raster_symbol_t &symbol = symbols.at(sym);
        store(std::move(entry), placed_polarity(symbol.polarity, element.polarity), moved_box(symbol.limits, x, y));
        return 0;
    }

    mat__shape_t &shape = entry.element.s.shape;
    CHECK(mat_cop_has_count(shape));
    if (is_too_thin(shape, setup.resolution)) return 0;
    if (shape.type == MAT_SHAPE_CONT) {
        TRY(mat__cont_dup_fn(shape.s.cont, &entry.cont, MAT_MODULE, __LINE__));
        shape.s.cont = entry.cont;
    }
    mat__limits_t limits;
    TRY(mat__trans_shape_limits(&element.s.shape, &limits));
    widen_to_pitch(shape, limits, setup.resolution);
    store(std::move(entry), element.polarity ? mat_raster_polarity_t::DRAWS : mat_raster_polarity_t::ERASES, limits);
    return 0;
}

void mat_raster_session_t::store(entry_t entry, mat_raster_polarity_t polarity, const mat__limits_t &limits) {
    const bool opens_layer = polarity != last_polarity || polarity == mat_raster_polarity_t::BOTH;
    entry.layer = entries.empty() ? 0 : entries.back().layer + opens_layer;
    entry.x_min = limits.x_min;
    const int64_t slice_height = slice.pitch * setup.lines_per_slice, y_min = setup.limits.y_min;
    entry.first_slice = std::max<int64_t>(0, (limits.y_min - y_min) / slice_height);
    entry.end_slice = divide_rounding_up(limits.y_max - y_min, slice_height);
    entries.push_back(std::move(entry));
    last_polarity = polarity;
}

// ---- Reading ----

bool mat_raster_session_t::renders_before(size_t a, size_t b) const {
    return std::tie(entries[a].layer, entries[a].x_min, a) < std::tie(entries[b].layer, entries[b].x_min, b);
}

void mat_raster_session_t::start_reading() {
    active.clear();
    waiting.resize(entries.size());
    std::iota(waiting.begin(), waiting.end(), size_t{0});
    std::sort(waiting.begin(), waiting.end(), [&](size_t a, size_t b) {
        const int64_t first_a = entries[a].first_slice, first_b = entries[b].first_slice;
        return first_a != first_b ? first_a > first_b : renders_before(b, a);
    });
    cur_line = 0;

    for (const entry_t &entry : entries)
        mat_raster_dump_element(entry.element);
    mat_raster_close_dump();
}

// Merges the entries that begin in a slice into the active ones, and drops those that have ended.
void mat_raster_session_t::activate(int64_t slice_index) {
    const auto begun = std::partition_point(waiting.begin(), waiting.end(),
                                            [&](size_t entry) { return entries[entry].first_slice > slice_index; });
    mat_vector<active_t> merged;
    merged.reserve(active.size() + (waiting.end() - begun));  // Nothing below can fail.
    auto old = active.begin();
    for (auto fresh = waiting.end(); fresh != begun || old != active.end();) {
        const bool take_fresh = fresh != begun && (old == active.end() || renders_before(fresh[-1], old->entry));
        active_t next = take_fresh ? active_t{*--fresh, {}} : std::move(*old++);
        if (entries[next.entry].end_slice > slice_index) merged.push_back(std::move(next));
    }
    waiting.erase(begun, waiting.end());
    active = std::move(merged);
}

int32_t mat_raster_session_t::render_slice(int64_t slice_index) {
    const int64_t slice_height = slice.pitch * setup.lines_per_slice;
    slice.bottom = setup.limits.y_min + slice_height * slice_index;
    slice.top = std::min<int64_t>(setup.limits.y_max, slice.bottom + slice_height);
    for (mat_raster_runs_t &runs : slice.lines)
        runs.clear();

    activate(slice_index);
    for (auto &[entry, outline] : active) {
        const mat__raster_shape_t &element = entries[entry].element;
        if (element.kind == MAT_RASTER_KIND_SHAPE) {
            TRY(mat_raster_render_shape(element.s.shape, element.polarity, outline, slice));
        } else {
            const auto [x, y, sym] = element.s.sym;
            mat_raster_stamp_symbol(symbols.at(sym), {x, y}, element.polarity, slice);
        }
    }
    return 0;
}

int32_t mat_raster_session_t::next_line(mat__raster_line_t **line_p) {
    if (cur_line == -1) start_reading();
    *line_p = nullptr;
    if (cur_line >= num_rows) return 0;

    const int64_t in_slice = cur_line % setup.lines_per_slice;
    if (in_slice == 0) TRY(render_slice(cur_line / setup.lines_per_slice));
    if (!setup.positive_runs) mat_raster_find_gaps(slice.lines[in_slice], setup.limits.x_min, setup.limits.x_max, gaps);
    mat_raster_runs_t &runs = setup.positive_runs ? slice.lines[in_slice] : gaps;
    line = {sat_i32(slice.centre(in_slice)), runs.data(), sat_i32(runs.size()), sat_i32(runs.capacity())};
    ++cur_line;
    *line_p = &line;
    return 0;
}
