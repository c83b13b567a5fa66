// Horizontal cuts through a double-precision contour.
//
// A cut runs from a vertex to the first edge that its ray meets, and splits that edge. It is a pair of opposite
// segments, so that the faces above and below it each walk one forwards. All cuts are planned before the first is made,
// since making one moves the edges.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/dcont_internal.h"
#include "kernel/base/clock.h"

namespace {

struct cut_t {
    mat__dpoint_t from;
    mat_dcont_side_t side;
};
using cuts_t = mat_vector<cut_t>;

int32_t mat_dcont_cut_at(mat__dcont_t &dcont, const cut_t &cut, mat_ind_list &scratch) {
    mat__dcont_cross_t hit;
    TRY(mat_dcont_nearest_crossing(dcont, cut.from, cut.side, scratch, hit));
    if (hit.edge < 0) return 0;

    if (!same_dpoint(hit.pt, cut.from)) {
        mat__dcont_edge_t pair[2] = {mat_dcont_seg_edge(cut.from, hit.pt), mat_dcont_seg_edge(hit.pt, cut.from)};
        pair[0].is_cut = pair[1].is_cut = true;
        TRY(mat_dcont_append_edges(dcont, pair));
    }
    if (hit.is_vertex) return 0;

    const mat__dcont_edge_t &edge = dcont.edge(hit.edge);
    mat__dcont_edge_t pieces[2];
    TRY(mat_dcont_edge_piece(edge, edge.curve.ps, hit.pt, pieces[0]));
    TRY(mat_dcont_edge_piece(edge, hit.pt, edge.curve.pe, pieces[1]));
    return mat_dcont_replace_edge(dcont, hit.edge, pieces);
}

int32_t make_cuts(mat__dcont_t &dcont, const cuts_t &cuts) {
    mat_ind_list scratch;
    for (const cut_t &cut : cuts)
        TRY(mat_dcont_cut_at(dcont, cut, scratch));
    return 0;
}

// 1 for a clock direction that points upwards, -1 downwards, and 0 horizontally.
int32_t climb_of(double dir) {
    if (same(dir, MAT_CLOCK_EAST) || same(dir, MAT_CLOCK_WEST)) return 0;
    return MAT_CLOCK_EAST < dir && dir < MAT_CLOCK_WEST ? -1 : 1;
}

// Whether the boundary goes through a vertex monotonically in y, so that it needs no cut.
int32_t mat_dcont_vertex_passes(std::span<const mat__dcont_cp_t> vertex, bool &passes) {
    passes = false;
    if (vertex.size() != 2) return 0;
    CHECK(vertex[0].is_start != vertex[1].is_start);

    passes = climb_of(vertex[0].dir) * climb_of(vertex[1].dir) < 0;
    return 0;
}

// Plans cuts through a monotone face, from the bottom up, so that no band between two of them has more than max_edges
// corners. Each corner comes with the cut that would start there, in ascending order.
//
//       r------n     A cut at p ends in q on the other side, a corner of the bands above and below. If the band went on
//      /       |     to the next corner n, its top would be nr instead of pq, and p would still be one of its corners.
//     q--------p
//    /          |
//   /___________|
void plan_bands(const cuts_t &corners, int32_t max_edges, cuts_t &cuts) {
    const auto first_above = [&](size_t i) {
        const double y = corners[i].from.y;
        while (i < corners.size() && same(corners[i].from.y, y))
            ++i;
        return i;
    };
    const auto limit = static_cast<size_t>(max_edges);
    size_t next = first_above(0);
    size_t band = std::min<size_t>(next, 2);  // the corners of the band so far
    while (next < corners.size() && band + corners.size() - next > limit) {
        const size_t here = std::exchange(next, first_above(next));
        if (next == corners.size()) return;
        band += next - here;
        if (band + 2 <= limit) continue;  // The band can go on to the next corner.
        cuts.push_back(corners[here]);
        band = 2;
    }
}

}  // namespace

int32_t mat_dcont_cut_vertices(mat__dcont_t &dcont, bool selected) {
    cuts_t cuts;
    for (int32_t np = 0; np < dcont.num_points(); np += dcont.point(np).nt) {
        const mat__dcont_cp_t &cp = dcont.point(np);
        bool passes = false;
        if (selected) TRY(mat_dcont_vertex_passes(dcont.vertex_of(cp), passes));
        if (!passes) cuts.insert(cuts.end(), {{cp.pt, DCONT_LEFT}, {cp.pt, DCONT_RIGHT}});
    }
    return make_cuts(dcont, cuts);
}

int32_t mat_dcont_split_big_polys(mat__dcont_t &dcont, int32_t max_edges, bool &changed) {
    changed = false;
    if (max_edges < 1) return 0;

    cuts_t cuts, corners;
    for (const mat_dcont_face_t &face : mat_dcont_faces(dcont)) {
        if (face.count <= max_edges) continue;
        corners.clear();
        each_edge(dcont, face, [&](const mat__dcont_edge_t &edge) {
            const mat__dcurve_t curve = edge.walked();
            corners.push_back({curve.ps, curve.pe.y > curve.ps.y ? DCONT_RIGHT : DCONT_LEFT});
        });
        std::ranges::sort(corners, {}, [](const cut_t &cut) { return std::pair(cut.from.y, cut.from.x); });
        plan_bands(corners, max_edges, cuts);
    }
    changed = !cuts.empty();
    return make_cuts(dcont, cuts);
}
