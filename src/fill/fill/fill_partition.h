// The partition of a region by horizontal cuts. A cut runs from a partition point through the region to the nearest
// boundary on its left or right. Where every vertex is such a point, a piece has at most two sides that are not level.
//
//        .-----------.           The stages, and what is true after each:
//       /.....a.......\          1. mat_fill_copy_to_graph  The boundary consists of edges that only rise or only fall.
//      /     / \       \         2. mat_fill_partition      Each cut is there once in each direction, and the boundary
//     /.....b---c.......\                                   is split where a cut ends.
//     '-----------------'        3. mat_fill_trace_pieces   Each face is a polygon.
//
// All stages throw when there is no memory. Where rounding defeats them they fail a soft check, and the caller tries
// again with a rotated copy.
#pragma once

#include <cstdlib>
#include <functional>
#include <set>

#include "boolean/cop/cop_precision.h"
#include "fill/fill/fill_walk.h"
#include "kernel/base/failures.h"

// While one of these lives, the host's configuration holds for precision and apertures.
class mat_fill_configuration : mat_no_copy {
public:
    mat_fill_configuration() { round_in_metric = is_configured("round_fill_aperture_in_metric"); }
    ~mat_fill_configuration() { round_in_metric = false; }

private:
    const mat_cop_ultra_hi_prec precision{mat_cop_asks_ultra_hi_prec()};
};

// Whether a failure is none of the geometry, so that another attempt would only hide it.
inline bool mat_fill_is_final(int32_t status) {
    return status == MAT_FILL_ERR_STOPPED || mat_is_out_of_memory(status);
}

// Whether the numbers of pieces and strokes are logged. The variable is read once, and its value does not matter.
inline bool mat_fill_is_verbose() {
    static const bool is_verbose = std::getenv("MAT_FILL_PRINT") != nullptr;
    return is_verbose;
}

// Points in the order of their arrival, each once.
class mat_fill_point_list {
public:
    void add(const mat__dpoint_t &p) {
        if (known.emplace(std::llround(p.x / MAT_SAME), std::llround(p.y / MAT_SAME)).second) points.push_back(p);
    }
    auto size() const { return std::ssize(points); }
    auto begin() const { return points.begin(); }
    auto end() const { return points.end(); }

private:
    using key_t = std::pair<int64_t, int64_t>;
    std::set<key_t, std::less<>, mat_allocator<key_t>> known;
    mat_vector<mat__dpoint_t> points;
};

struct mat_fill_graph_t {
    mat__cop_le_control_t store;     // No edge is ever removed, so it holds them in the order of their making.
    mat__cop_gcont_t g_cont{store};  // the boundary
    mat__cop_gcont_t cuts{store};    // Cuts stop no ray, so they are kept out of the chain that rays search.
    mat_fill_point_list partition_points;
};

// Which ends of a polygon's edges become partition points.
enum class mat_fill_cut_at_t {
    EVERY_END,
    TOP_AND_BOTTOM  // those within a unit of the highest or the lowest of them
};

// Adds the edges of one polygon to the boundary, each arc split at its top and bottom.
int32_t mat_fill_copy_edges(std::span<const mat__cont_rec_t> edges, mat_fill_cut_at_t cut_at, mat_fill_graph_t &graph);

// The same for a contour or a polygon, with every end a partition point and with a progress frame.
int32_t mat_fill_copy_to_graph(const mat__cont_rec_t *cont, mat_fill_graph_t &graph);

// Cuts at every partition point. `check_duplicates` is needed when not every end is one.
int32_t mat_fill_partition(mat_fill_graph_t &graph, bool check_duplicates);

// Called once for each cut, when it has been made. A status other than 0 ends the partition.
using mat_fill_on_cut_t = std::function<int32_t(const mat__dpoint_t &from, const mat__dpoint_t &to)>;

// The same after mat_fill_copy_to_graph, with a progress frame.
int32_t mat_fill_partition_with_seams(mat_fill_graph_t &graph, const mat_fill_on_cut_t &on_cut);

struct mat_fill_face_t {
    mat_cont_holder poly;
    mat__dpoint_t start;  // The walk around it began here, at its leftmost vertex and the lowest of several.
};

// The faces from left to right, as closed polygons. Left out are those without area, and those that are neither wider
// nor higher than a sixteenth of the setup's resolution. With the setup's `print`, a walk that fails logs the graph.
// `backwards` says which edges may be followed from their end to their start.
int32_t mat_fill_trace_pieces(const mat_fill_graph_t &graph, const mat__fill_setup_t &setup,
                              mat_vector<mat_fill_face_t> &pieces,
                              mat_fill_backwards_t backwards = mat_fill_backwards_t::BOUNDARY);

// Drops the vertex between two segments where the second ends less than 1000 units from the first. The first and the
// last vertex stay, and so do enough of a long run of such vertices to keep its shape to 3000 units. The polygon is as
// it was after a failure, and where it would lose its whole area.
int32_t mat_fill_poly_drop_vertices(mat_cont_holder &poly);

// Writes a setup and a contour that could not be partitioned to /tmp/mat_fill, for a report of the fault.
void mat_fill_dump(const mat__cont_rec_t *cont, const mat__fill_setup_t &setup);
