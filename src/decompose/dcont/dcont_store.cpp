// The store of a double-precision contour: the chain of edges, their cell table, and the sorted contour points.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/dcont_internal.h"
#include "kernel/query/query.h"
#include "vez/midlevel.h"

namespace {

// Edges live in an array that only grows, so an edge's index stays valid after it is cut up or
// removed; the chain runs through the array by prev and next, and a cell table finds edges by box.
// Insertion and removal keep the chain and the table current at once but leave the contour points
// alone. After such changes mat_dcont_sort_points must run again before ps, pe, the vertex groups
// or mat_dcont_vertex_at can be relied on.
bool has_points(const mat__dcont_edge_t &edge) {
    return !edge.is_removed && (edge.is_arc || !edge.is_closed());
}

// Links a new edge behind another one, or into an empty chain behind -1.
int32_t mat_dcont_insert_edge_after(mat__dcont_t &dcont, mat__dcont_edge_t edge, int32_t after) {
    // A straight edge whose ends coincide has no direction to compute, while a closed arc still
    // has tangents.
    if (has_points(edge)) {
        mat_query_clock_dirs_t dirs;
        TRY(mat_query_edge_clock_dirs(edge.curve, edge.is_arc, dirs));
        edge.start_dir = dirs.start;
        edge.end_dir = dirs.end;
    }
    // The edge has no contour points until the next sort, and one that has_points rejects keeps -1
    // after it too; the boolean operation skips edges by that mark.
    edge.ps = edge.pe = -1;
    edge.prev = after;
    edge.next = after < 0 ? -1 : dcont.edge(after).next;

    // With a chain 0-1, inserting behind 0 gives index 2 with prev 0 and next 1, and then both
    // neighbours are pointed at 2.
    const auto index = static_cast<int32_t>(dcont.local_edges.size());
    dcont.local_edges.push_back(edge);
    (edge.prev < 0 ? dcont.first : dcont.edge(edge.prev).next) = index;
    (edge.next < 0 ? dcont.last : dcont.edge(edge.next).prev) = index;
    // The limits only ever widen here. Removing an edge does not shrink them, so they can exceed
    // the edges that remain.
    widen(dcont.limits, edge.limits);
    return dcont.index.enter(cells_of(edge.limits), index);
}

int32_t mat_dcont_remove_edge(mat__dcont_t &dcont, int32_t index) {
    mat__dcont_edge_t &edge = dcont.edge(index);
    (edge.prev < 0 ? dcont.first : dcont.edge(edge.prev).next) = edge.next;
    (edge.next < 0 ? dcont.last : dcont.edge(edge.next).prev) = edge.prev;
    // The entry stays in the array, because erasing it would shift the indices held by the chain,
    // the cell table and the points.
    edge.is_removed = true;
    return vez__2d_remove(dcont.index.id, index);
}

using points_t = std::span<mat__dcont_cp_t>;

// Sorts points by one coordinate, and calls visit(run) for each run that lies within MAT_SAME of its first point.
template <class Visit>
void each_run(points_t points, double mat__dpoint_t::*axis, Visit &&visit) {
    std::ranges::sort(points, {}, [&](const mat__dcont_cp_t &cp) { return cp.pt.*axis; });
    for (size_t from = 0, to = 0; from < points.size(); from = to) {
        // The run is measured from its first point, not from neighbour to neighbour: at 0, 0.6 and
        // 1.2 times MAT_SAME the third point opens a new run.
        do {
            ++to;
        } while (to < points.size() && same(points[to].pt.*axis, points[from].pt.*axis));
        visit(points.subspan(from, to - from));
    }
}

void form_vertex(mat__dcont_t &dcont, points_t vertex) {
    // Arriving ends come before starts, and equal kinds go by edge index, so the order within a
    // vertex does not depend on rounding.
    std::ranges::sort(vertex, {}, [](const mat__dcont_cp_t &cp) { return std::pair(cp.is_start, cp.nlocal_edge); });
    // The span must view cp_array itself, as its offset becomes the vertex number: four points
    // from offset 4 all get vertex 4 and nt 4, and their edges get 4 to 7 as ps or pe.
    const auto first = static_cast<int32_t>(vertex.data() - dcont.cp_array.data());
    int32_t np = first;
    for (mat__dcont_cp_t &cp : vertex) {
        cp.vertex = first;
        cp.nt = static_cast<int32_t>(vertex.size());
        mat__dcont_edge_t &edge = dcont.edge(cp.nlocal_edge);
        (cp.is_start ? edge.ps : edge.pe) = np++;
    }
}

}  // namespace

int32_t mat_dcont_append_edges(mat__dcont_t &dcont, std::span<const mat__dcont_edge_t> edges) {
    if (dcont.index.id == -1) {
        TRY(dcont.index.create(std::ssize(edges)));
        dcont.local_edges.reserve(edges.size());
    }
    // The last edge is read anew in each round, which keeps the given order. The span must not
    // view dcont.local_edges, since an insertion may reallocate it.
    for (const mat__dcont_edge_t &edge : edges)
        TRY(mat_dcont_insert_edge_after(dcont, edge, dcont.last));
    return 0;
}

int32_t mat_dcont_replace_edge(mat__dcont_t &dcont, int32_t index, std::span<const mat__dcont_edge_t> pieces) {
    int32_t after = index;
    for (const mat__dcont_edge_t &piece : pieces) {
        TRY(mat_dcont_insert_edge_after(dcont, piece, after));
        after = dcont.edge(after).next;
        dcont.edge(after).is_cut = dcont.edge(index).is_cut;
    }
    // The last piece takes over the end of the face. Replacing 1 in 0-1-2 by two pieces gives
    // 0-1-3-4-2, and then 0-3-4-2 once the old edge, needed as the anchor until now, is unlinked.
    dcont.edge(after).eop = dcont.edge(index).eop;
    return mat_dcont_remove_edge(dcont, index);
}

int32_t mat_dcont_sort_points(mat__dcont_t &dcont) {
    dcont.cp_array.clear();
    dcont.cp_array.reserve(2 * dcont.local_edges.size());
    for (int32_t i = 0; i < std::ssize(dcont.local_edges); ++i) {
        const mat__dcont_edge_t &edge = dcont.edge(i);
        if (!has_points(edge)) continue;
        dcont.cp_array.push_back({edge.curve.ps, edge.start_dir, i, 0, 0, true});
        dcont.cp_array.push_back({edge.curve.pe, edge.end_dir, i, 0, 0, false});
    }

    // Points are grouped by x first and then by y within each column, so inside a column the order
    // follows y even where x differs slightly.
    each_run(dcont.cp_array, &mat__dpoint_t::x, [&](points_t column) {
        each_run(column, &mat__dpoint_t::y, [&](points_t vertex) { form_vertex(dcont, vertex); });
    });
    // A vertex with an odd number of points cannot pair arrivals with departures; a lone open
    // edge, for example, leaves two vertices with nt 1.
    for (const mat__dcont_cp_t &cp : dcont.cp_array)
        CHECK_AS(cp.nt % 2 == 0, "ng % 2 == 0", MAT_DCONT_ERR_TOPOLOGY);
    return 0;
}

std::span<const mat__dcont_cp_t> mat_dcont_vertex_at(const mat__dcont_t &dcont, const mat__dpoint_t &point) {
    // This must follow the order of the sort: within the column of the point only y decides, and
    // elsewhere only x.
    const auto found = std::ranges::partition_point(dcont.cp_array, [&](const mat__dcont_cp_t &cp) {
        return same(cp.pt.x, point.x) ? cp.pt.y < point.y - MAT_SAME : cp.pt.x < point.x;
    });
    // The search stops at the first point not before the wanted one, which may belong to another
    // vertex.
    if (found == dcont.cp_array.end() || !same_dpoint(found->pt, point)) return {};
    return dcont.vertex_of(*found);
}

int32_t mat_dcont_find_box(const mat__dcont_t &dcont, const mat__dlimits_t &box, mat_ind_list &found) {
    // This also covers a contour whose cell table has not been created yet.
    if (dcont.empty() || box.x_min > box.x_max || box.y_min > box.y_max) return found.empty(1, 1);
    return dcont.index.find(cells_of(box), found);
}

int32_t mat_dcont_get_dshapes(const mat__dcont_t &dcont, const mat__dlimits_t &box, mat_dcont_dshapes &dshapes) {
    mat_ind_list found;
    TRY(mat_dcont_find_box(dcont, box, found));
    dshapes.clear();
    dshapes.reserve(static_cast<size_t>(found.num));
    for (const int32_t i : found)
        dshapes.push_back(mat_dcont_edge_to_dshape(dcont.edge(i)));
    return 0;
}

int32_t mat_dcont_copy(const mat__dcont_t &source, mat__dcont_t &target) {
    // The duplicate's id overwrites the target's, so an index already held there would be lost.
    assert(!source.empty() && target.index.id == -1);
    target.local_edges = source.local_edges;
    target.cp_array = source.cp_array;
    target.first = source.first;
    target.last = source.last;
    target.limits = source.limits;
    return vez__2d_dup(source.index.id, &target.index.id);
}

void mat_dcont_swap(mat__dcont_t &a, mat__dcont_t &b) {
    std::swap(a.local_edges, b.local_edges);
    std::swap(a.cp_array, b.cp_array);
    std::swap(a.first, b.first);
    std::swap(a.last, b.last);
    std::swap(a.limits, b.limits);
    // The index ids must move along with the edges, because the table stores positions in
    // local_edges.
    std::swap(a.index.id, b.index.id);
    std::swap(a.poly_cursor, b.poly_cursor);
}
