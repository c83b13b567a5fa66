// The rasteriser's records and stages. A session collects elements and renders them a slice of rows at a time:
//
//     raster_session.cpp   elements are dropped, widened and ordered; each slice gets those that reach into it
//     raster_shapes.cpp    rectangles, circles and lines become runs
//     raster_contour.cpp   contours, and the outlines of arcs and of some lines, become runs
//     raster_symbol.cpp    symbols are rasterised once and stamped
//     raster_slice.cpp     each run is merged into its row at once, so a rendered slice holds finished rows
//
// Doubles become integers by truncation toward zero throughout. Everything here throws when there is no memory.
#pragma once

#include <map>
#include <span>

#include "kernel/base/holders.h"
#include "mat/raster.h"

using mat_raster_runs_t = mat_vector<mat__raster_run_t>;

// The most rows that a slice or a symbol may hold: a bound on memory, far above the rows of any panel's slice.
constexpr int64_t MAT_RASTER_MAX_ROWS = 1 << 22;

// The lines from `first` up to, but without, `end`.
struct mat_raster_range_t {
    int64_t first, end;
};

// The rows that are being rendered, here called lines and counted from 0.
struct mat_raster_slice_t {
    int64_t x_min = 0, x_max = 0;  // Runs are clipped to these.
    int64_t bottom = 0, top = 0;
    int64_t pitch = 1;
    int64_t circle_step = 0;
    mat_vector<mat_raster_runs_t> lines;

    int64_t size() const { return std::ssize(lines); }
    int64_t centre(int64_t line) const { return bottom + pitch * line + pitch / 2; }

    // The line that a height lies in. It is negative below the slice.
    int64_t line_at(int64_t y) const {
        const int64_t rise = y - bottom;
        return rise / pitch - (rise % pitch < 0);
    }

    // The number of line centres up to a height, and below the slice the negative number of those above it.
    int64_t lines_up_to(int64_t y) const { return line_at(y + pitch / 2); }

    // The first line of a shape that begins at y, and the end of the lines of a stroke that ends at y.
    int64_t first_line(int64_t y) const { return std::max<int64_t>(lines_up_to(y), 0); }
    int64_t end_line(int64_t y) const { return y <= top - pitch / 2 ? lines_up_to(y) : size(); }

    // Unites a run with a line or subtracts it from the line. An empty or reversed run changes nothing.
    void paint(int64_t line, int64_t start, int64_t end, bool draws);
    void paint(mat_raster_range_t range, int64_t start, int64_t end, bool draws);
};

// Scans a contour by the even-odd rule. It keeps the edges that are active at the last row, from slice to slice.
class mat_raster_scanner_t {
public:
    bool is_loaded() const { return !edges.empty(); }
    int32_t load(const mat__cont_rec_t *cont);
    int32_t render(bool draws, mat_raster_slice_t &slice);

private:
    struct edge_t {
        int64_t y_min, y_max;
        mat__dcurve_t curve;  // A segment uses only the ends.
        double radius;        // It is negative for a segment.
    };

    void activate(int64_t centre);
    int32_t add_arc_crossings(const edge_t &arc, double y);
    int32_t sample(double height);
    int32_t sample_near(int64_t centre);

    mat__limits_t limits = MAT_NO_LIMITS;
    mat_vector<edge_t> edges;  // They are sorted by y_min.
    size_t next_edge = 0;      // The first edge that has not been activated.
    int64_t last_centre = INT64_MIN;
    mat_vector<const edge_t *> active;
    mat_vector<int32_t> crossings;
};

// Renders a plain shape. `outline` is the shape's own, and is loaded here if the shape needs it.
int32_t mat_raster_render_shape(const mat__shape_t &shape, bool draws, mat_raster_scanner_t &outline,
                                mat_raster_slice_t &slice);

// What an element does to the picture.
enum class mat_raster_polarity_t {
    ERASES,
    DRAWS,
    BOTH
};

// A rasterised symbol.
struct mat_raster_symbol_t {
    struct run_t {
        int32_t start, end;
        bool draws;
    };
    mat_raster_polarity_t polarity = mat_raster_polarity_t::DRAWS;
    mat__limits_t limits = {};  // A symbol without runs is a point at its origin.
    mat_vector<run_t> runs;
    mat_vector<size_t> row_starts;  // Row i has the runs from row_starts[i] up to row_starts[i + 1].
};

int32_t mat_raster_symbol_map(const mat__raster_special_t &special, const mat__raster_setup_t &setup,
                              mat_raster_symbol_t &symbol);
void mat_raster_stamp_symbol(const mat_raster_symbol_t &symbol, mat__point_t offset, bool draws,
                             mat_raster_slice_t &slice);

class mat_raster_session_t : mat_no_copy {
public:
    int32_t open(const mat__raster_setup_t &wanted);
    int32_t add_special(const mat__raster_special_t &special);
    int32_t add(const mat__raster_shape_t &element);

    // *line_p is null after the last row.
    int32_t next_line(mat__raster_line_t **line_p);
    void rewind() { cur_line = -1; }

private:
    struct entry_t {
        mat__raster_shape_t element;  // It has been widened, and its contour is `cont`.
        mat_cont_holder cont;
        int64_t layer;  // Neighbours in the order of adding share a layer while they have one polarity.
        int32_t x_min;
        int64_t first_slice, end_slice;
    };
    struct active_t {
        size_t entry;
        mat_raster_scanner_t outline;
    };

    void store(entry_t entry, mat_raster_polarity_t polarity, const mat__limits_t &limits);
    bool renders_before(size_t a, size_t b) const;
    void start_reading();
    void activate(int64_t slice_index);
    int32_t render_slice(int64_t slice_index);

    mat__raster_setup_t setup = {};
    int64_t num_rows = 0;
    int64_t cur_line = -1;  // The next row to hand out, or -1 while elements may be added.
    std::map<uint32_t, mat_raster_symbol_t, std::less<>, mat_allocator<std::pair<const uint32_t, mat_raster_symbol_t>>>
        symbols;
    mat_vector<entry_t> entries;
    mat_raster_polarity_t last_polarity = mat_raster_polarity_t::BOTH;
    mat_vector<size_t> waiting;   // The entries that no slice has reached yet, the next one last.
    mat_vector<active_t> active;  // The entries of the current slice, in rendering order.
    mat_raster_slice_t slice;
    mat_raster_runs_t gaps;
    mat__raster_line_t line = {};
};

// The intervals between x_min and x_max that the runs leave free.
void mat_raster_find_gaps(const mat_raster_runs_t &runs, int32_t x_min, int32_t x_max, mat_raster_runs_t &gaps);

// ---- The debug dump: one file for the process, written only while it is open ----

void mat_raster_open_dump_if_wanted();
void mat_raster_dump_element(const mat__raster_shape_t &element);
void mat_raster_dump_special(const mat__raster_special_t &special);
void mat_raster_close_dump();
