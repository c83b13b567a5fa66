// Symbols. A symbol is rasterised in a session of its own, which tells where it draws. If it also erases, a second
// session with all polarities inverted tells where it does that. A placement only copies the runs.
#define MAT_MODULE "mat/mat_raster"
#include "boolean/raster/raster_internal.h"

namespace {

using elements_t = std::span<const mat__raster_shape_t>;

int32_t load(mat_raster_session_t &session, const mat__raster_setup_t &setup, elements_t elements, bool inverted) {
    TRY(session.open(setup));
    for (mat__raster_shape_t element : elements) {
        if (inverted) element.polarity = !element.polarity;
        TRY(session.add(element));
    }
    return 0;
}

void append_runs(const mat__raster_line_t &line, bool draws, mat_raster_symbol_t &symbol) {
    for (const mat__raster_run_t &run : std::span(line.runs, line.num_runs))
        symbol.runs.push_back({run.r.start, run.r.end, draws});
}

}  // namespace

int32_t mat_raster_symbol_map(const mat__raster_special_t &special, const mat__raster_setup_t &setup,
                              mat_raster_symbol_t &symbol) {
    if (smaller_side(special.limits) < setup.resolution) return 0;
    CHECK_ALLOC(height_of(special.limits) / setup.resolution <= MAT_RASTER_MAX_ROWS);

    const elements_t elements(special.shapes, special.num_shapes);
    const bool draws = std::ranges::any_of(elements, &mat__raster_shape_t::polarity);
    const bool erases = !std::ranges::all_of(elements, &mat__raster_shape_t::polarity);
    if (erases) symbol.polarity = draws ? mat_raster_polarity_t::BOTH : mat_raster_polarity_t::ERASES;

    mat__raster_setup_t nested = setup;
    nested.limits = special.limits;
    // A stroke or rectangle that ends near the top of a raster can get the last row although it ends below the row's
    // centre. With a row more, the symbol's shapes stay clear of that and have the rows that they have when drawn
    // directly.
    nested.limits.y_max = sat_i32(int64_t{special.limits.y_max} + setup.resolution);
    nested.positive_runs = 1;
    mat_raster_session_t drawn, erased;
    TRY(load(drawn, nested, elements, false));
    if (erases) TRY(load(erased, nested, elements, true));
    for (;;) {
        symbol.row_starts.push_back(symbol.runs.size());
        mat__raster_line_t *line;
        TRY(drawn.next_line(&line));
        if (!line) break;
        append_runs(*line, true, symbol);
        if (!erases) continue;
        TRY(erased.next_line(&line));
        append_runs(*line, false, symbol);
        std::sort(symbol.runs.begin() + symbol.row_starts.back(), symbol.runs.end(),
                  [](const auto &a, const auto &b) { return std::tie(a.start, b.draws) < std::tie(b.start, a.draws); });
    }
    if (!symbol.runs.empty()) symbol.limits = special.limits;
    return 0;
}

void mat_raster_stamp_symbol(const mat_raster_symbol_t &symbol, mat__point_t offset, bool draws,
                             mat_raster_slice_t &slice) {
    if (symbol.runs.empty()) return;

    const int64_t lowest_line = slice.line_at(int64_t{symbol.limits.y_min} + offset.y);
    const int64_t end_line = std::min<int64_t>(slice.size(), lowest_line + std::ssize(symbol.row_starts) - 1);
    for (int64_t line = std::max<int64_t>(lowest_line, 0); line < end_line; ++line) {
        const int64_t row = line - lowest_line;
        for (size_t i = symbol.row_starts[row]; i < symbol.row_starts[row + 1]; ++i) {
            const mat_raster_symbol_t::run_t &run = symbol.runs[i];
            slice.paint(line, int64_t{run.start} + offset.x, int64_t{run.end} + offset.x, run.draws == draws);
        }
    }
}
