// The sweep engine: the library's own boolean engine, and the backup of the default one.
//
// It keeps the result so far as a chain of loose edges and combines one operand after the other with it. Islands run
// clockwise; an operand to subtract is loaded in reverse. Loops are traced only once, at the end. Everything is
// computed in doubles with the tolerance MAT_SAME, so edges that nearly coincide can leave contradicting marks or open
// loops. The engine then fails, and cop_own_engine.cpp tries again with the operands changed a little.
//
//     stage       file             what is true after it
//     load        cop_load.cpp     The operand's edges are in the operand chain, all marked OUTSIDE.
//     mark        cop_mark.cpp     Each end of an edge is marked against the other chain. An edge on which a vertex of
//                                  the other chain lies is split there.
//     cross       cop_cross.cpp    The chains meet only at common ends, and overlaps are pairs of identical edges.
//     repair      cop_repair.cpp   No edge has one end inside and the other outside.
//     merge       cop_merge.cpp    The edges that bound the new result are in the result chain; after the last
//                                  operand their ends are in the set of points instead.
//     normalise   cop_merge.cpp    The result's edges have integer ends and the mark OUTSIDE, and none is touched.
//     trace       cop_trace.cpp    The points are joined into the polygons of a contour.
//
// All stages throw when there is no memory.
#pragma once

#include <cstdio>

#include "boolean/cop/cop_store.h"
#include "mat/cop.h"

// ---- Records ----

enum mat__cop_crit_mark_t : uint32_t {
    MAT_COP_CRIT_UNCONNECTED = 1,  // a point with an odd number of edges
    MAT_COP_CRIT_REJECTED = 2      // an edge whose marks could not be repaired
};

struct mat__cop_crit_t {
    mat__shape_t shape;
    uint32_t mark;
};

// What the tries of one operation record about their failures.
struct mat_cop_debug_t {
    bool collects = false;       // A stage goes on after a failure and lists all critical places.
    bool logs_failures = false;  // The failures that a retry usually cures are logged too.
    mat_vector<mat__cop_crit_t> critical;
};

// An operand list, and those of its operands that take no part.
struct mat_cop_list_t {
    std::span<mat__cop_shape_t> operands;
    mat_vector<uint8_t> is_skipped;

    explicit mat_cop_list_t(std::span<mat__cop_shape_t> all) : operands(all), is_skipped(all.size()) {}
    size_t size() const { return operands.size(); }

    // The operand that starts the result, whatever its operation; size() when all are skipped.
    size_t first_used() const { return static_cast<size_t>(std::ranges::find(is_skipped, 0) - is_skipped.begin()); }
};

// The operands from `begin` up to but not including `end`.
struct mat_cop_range_t {
    size_t begin, end;
    bool holds(size_t i) const { return begin <= i && i < end; }
};

// The operands that are merged into the result.
mat_cop_range_t mat_cop_merged_range(const mat_cop_list_t &list, const mat__cop_setup_t &setup);

// The state of one run. Nothing outlives it, so a run may start inside another one.
struct mat__cop_state_t {
    const mat__cop_setup_t &setup;
    mat_cop_debug_t &debug;
    mat__cop_le_control_t store;
    mat__cop_gcont_t result{store}, operand{store};
    mat_cop_points_t points;
    mat_vector<mat__cont_rec_t> loop;  // the edges of the loop that is being traced
    mat_ip_holder ip;
    bool has_directed_edges = true;  // The region lies to the right of each edge. Loose edges may run either way.

    mat__cop_state_t(const mat__cop_setup_t &run_setup, mat_cop_debug_t &tries) : setup(run_setup), debug(tries) {}
};

// ---- One run, and its stages ----

int32_t mat_cop_sweep(const mat_cop_list_t &list, const mat__cop_setup_t &setup, mat_cop_debug_t &debug,
                      mat_cont_holder &result);

// Appends the outline of a shape to a chain.
int32_t mat_cop_shape_edges(const mat__shape_t &shape, mat__cop_gcont_t &chain, bool reverse);

// Marks the ends of a chain's edges, and touches the edges that have no end outside.
int32_t mat_cop_mark_chain(mat__cop_gcont_t &chain, mat__cop_gcont_t &other);

// Splits both chains where they meet. An edge that is split or met at an end is touched.
int32_t mat_cop_int_chains(mat__cop_state_t &run);

int32_t mat_cop_fix_conflicts(mat__cop_state_t &run);

// Merges the operand chain into the result chain and normalises that.
int32_t mat_cop_merge(mat__cop_state_t &run, int32_t op);
int32_t mat_cop_merge_final(mat__cop_state_t &run, int32_t op);

// Merges an operand that has no point in common with the result.
void mat_cop_disjoint_rules(mat__cop_state_t &run, int32_t op);

int32_t mat_cop_contourize(mat__cop_state_t &run, mat_cont_holder &result);

// ---- What several stages need ----

// The mark that follows from the marks of an edge's ends: BOUNDARY yields to the other one.
inline mat__cop_bv_t mat_cop_edge_bv(const mat__cop_ledge_t &edge) {
    if (edge.f.bv1 == MAT_COP_BV_BOUNDARY) return edge.f.bv2;
    return edge.f.bv2 == MAT_COP_BV_BOUNDARY || edge.f.bv2 == edge.f.bv1 ? edge.f.bv1 : MAT_COP_BV_CONFLICT;
}

// The mark of an edge's midpoint against a chain.
mat__cop_bv_t mat_cop_edge_mid_bv(const mat__cop_ledge_t &edge, mat__cop_gcont_t &chain);

// Moves the ends of edges that lie within MAT_SAME of `from` onto a point of the other chain, and marks them BOUNDARY.
int32_t mat_cop_snap_vertex(mat__cop_gcont_t &chain, mat__dpoint_t from, mat__dpoint_t to);

// Where a point of an arc's circle lies on the arc.
enum mat_cop_sector_t {
    MAT_COP_OFF_ARC = 0,
    MAT_COP_ON_ARC = 1,
    MAT_COP_AT_LOWER_END = 2,
    MAT_COP_AT_UPPER_END = 3
};
mat_cop_sector_t mat_cop_sector(const mat__cop_ledge_t &arc, const mat__dpoint_t &point);

// The points where a segment meets the whole circle of an arc. They are valid until the next use of `run.ip`.
int32_t mat_cop_seg_circle_points(mat__cop_state_t &run, const mat__cop_ledge_t &seg, const mat__cop_ledge_t &arc,
                                  std::span<const mat__dpoint_t> &points);

// An edge rounded to a SEG or CURVE shape.
mat__shape_t mat_cop_rounded_shape(const mat__cop_ledge_t &edge);

// ---- Changes to the operands between two tries (cop_prepare.cpp) ----

// Skips the operands without area.
int32_t mat_cop_skip_list(mat_cop_list_t &list);

// Skip lines that are drawn again later, and join consecutive lines of one direction. Both return how many they
// skipped.
int32_t mat_cop_drop_dup_lines(mat_cop_list_t &list, const mat__cop_setup_t &setup);
int32_t mat_cop_glue_lines(mat_cop_list_t &list, const mat__cop_setup_t &setup);

// Moves each operand diagonally by another small distance; a higher `number` moves them further.
int32_t mat_cop_shake(std::span<mat__cop_shape_t> operands, int32_t number);

// ---- Dumps and reports (cop_dump.cpp) ----

// Whether an environment variable is set to exactly this value.
bool mat_cop_env_is(const char *name, const char *value);

// Write the operands as text to an open file, and to the file /tmp/mat_cop.
void mat_cop_write_ops(std::span<const mat__cop_shape_t> operands, std::FILE *fp);
void mat_cop_dump_ops(std::span<const mat__cop_shape_t> operands);

// Write the chains and the open loop, and the points, to the log.
void mat_cop_dump_local(const mat__cop_state_t &run);
void mat_cop_dump_points(const mat_cop_points_t &points);

// Lists a critical place once; and logs the list and empties it.
void mat_cop_crit_add_shape(mat_cop_debug_t &debug, const mat__shape_t &shape, uint32_t mark);
void mat_cop_crit_report(mat_cop_debug_t &debug);

// The file to which the tries of one operation write their counts of snapped tangents.
struct mat_cop_tangent_file_t {
    char name[260] = "";
};
void mat_cop_tangent_report(mat_cop_tangent_file_t &report, int32_t try_number, int32_t status);
