// Linking the edges of a double-precision contour into faces.
//
// The interior lies to the right of every edge, so a walk that takes the sharpest right turn at each vertex goes around
// one face. All directions point away from the vertex, and a turn is measured clockwise from the way back:
//
//               b
//               |             Arriving from a, the turns are 3 to c, 6 to b and 9 to d: the walk goes on to d.
//         c ----+---- d       Edges that leave in the same direction are told apart by how they bend.
//               |
//               a
//
// An edge is walked backwards only where none leads on forwards. Where a round hole touches another edge, rounding can
// swap the order of their tangents, and a walk that followed the wrong edge backwards would enclose the hole.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/dcont_internal.h"
#include "kernel/base/clock.h"

namespace {

constexpr double NEAR_TIE = 9.999999999999999e-6;  // clock units; tangents that differ by less may be in either order

// How an edge bends as it leaves a point; a higher value lies further clockwise.
enum bend_t {
    BENDS_LEFT,
    STRAIGHT,
    BENDS_RIGHT
};

enum way_t {
    FORWARDS,
    BACKWARDS
};

class tracer_t {
public:
    explicit tracer_t(mat__dcont_t &graph) : dcont(graph), visited(graph.cp_array.size()) {}

    int32_t trace_all() {
        dcont.first = dcont.last = dcont.poly_cursor = -1;
        for (int32_t np = 0; np < dcont.num_points(); ++np) {
            if (dcont.point(np).is_start && !visited[static_cast<size_t>(np)]) TRY(trace_face(np));
        }
        return 0;
    }

private:
    int32_t trace_face(int32_t start) {
        for (int32_t np = start;;) {
            const int32_t arrival = walk_edge(np);
            if (dcont.point(arrival).vertex == dcont.point(start).vertex) break;
            np = choose_next(dcont.point(arrival), FORWARDS);
            if (np < 0) np = choose_next(dcont.point(arrival), BACKWARDS);
            if (np < 0) return unconnected(arrival);
        }
        dcont.edge(dcont.last).eop = true;
        return 0;
    }

    // Appends the edge of a point to the chain, and returns the point at its other end.
    int32_t walk_edge(int32_t np) {
        const int32_t index = dcont.point(np).nlocal_edge;
        mat__dcont_edge_t &edge = dcont.edge(index);
        edge.is_backwards = np != edge.ps;
        edge.eop = false;
        edge.next = -1;
        edge.prev = dcont.last;
        (dcont.last < 0 ? dcont.first : dcont.edge(dcont.last).next) = index;
        dcont.last = index;
        visited[static_cast<size_t>(edge.ps)] = visited[static_cast<size_t>(edge.pe)] = true;
        return edge.is_backwards ? edge.ps : edge.pe;
    }

    // The point by which the walk leaves a vertex, or -1.
    int32_t choose_next(const mat__dcont_cp_t &arrival, way_t way) const {
        int32_t best = -1;
        double best_turn = -MAT_FAR;
        for (int32_t np = arrival.vertex; np < arrival.vertex + arrival.nt; ++np) {
            const mat__dcont_cp_t &cp = dcont.point(np);
            if (visited[static_cast<size_t>(np)] || cp.is_start != (way == FORWARDS)) continue;
            if (arrival.nt == 2) return np;
            if (!cp.is_start && edge_of(cp).is_cut) continue;  // The other edge of the pair leads that way.

            const double turn = turn_to(arrival, cp);
            if (turn > best_turn + MAT_SAME) {
                best = np;
                best_turn = turn;
            } else if (turn > best_turn - NEAR_TIE && wins_tie(arrival, cp, dcont.point(best))) {
                if (bend_of(cp) == STRAIGHT && bend_of(dcont.point(best)) == STRAIGHT) best_turn = turn;
                best = np;
            }
        }
        return best;
    }

    // An edge that leaves along the way back has turned by nothing or by a full turn, depending on its side of it.
    double turn_to(const mat__dcont_cp_t &arrival, const mat__dcont_cp_t &cp) const {
        double turn = cp.dir - arrival.dir;
        if (MAT_CLOCK_TURN - turn < MAT_SAME) turn -= MAT_CLOCK_TURN;
        if (turn < -MAT_SAME) turn += MAT_CLOCK_TURN;
        const bool is_back = std::fabs(turn) < MAT_SAME || MAT_CLOCK_TURN - turn < MAT_SAME;
        if (!is_back) return turn;
        return lies_left_of_way_back(arrival, cp) ? MAT_CLOCK_TURN : 0;
    }

    bool lies_left_of_way_back(const mat__dcont_cp_t &arrival, const mat__dcont_cp_t &cp) const {
        if (bend_of(cp) != STRAIGHT) return bend_of(cp) == BENDS_LEFT;
        if (bend_of(arrival) != STRAIGHT) return bend_of(arrival) == BENDS_RIGHT;
        return !arrival.is_start && cp.is_start && cross(-chord_of(arrival), chord_of(cp)) > MAT_SAME;
    }

    bool wins_tie(const mat__dcont_cp_t &arrival, const mat__dcont_cp_t &cp, const mat__dcont_cp_t &best) const {
        if (bend_of(cp) != bend_of(best)) return bend_of(cp) > bend_of(best);
        if (bend_of(cp) == STRAIGHT)
            return cp.is_start && best.is_start && cross(chord_of(best), chord_of(cp)) < -MAT_SAME;
        return radius_wins_tie(arrival.dir, edge_of(cp).r, edge_of(best).r);
    }

    int32_t unconnected(int32_t np) const {
        mat_check_failed_softly("cont_np >= 0", MAT_MODULE, __LINE__);
        vez__log_write("INTERNAL", "@$@#mat_dcont@$@#GENERAL@$@#4007@$@#Unconnected point(%d): (%f %f)", np,
                       dcont.point(np).pt.x, dcont.point(np).pt.y);
        return MAT_DCONT_ERR_TOPOLOGY;
    }

    const mat__dcont_edge_t &edge_of(const mat__dcont_cp_t &cp) const { return dcont.edge(cp.nlocal_edge); }
    mat__dpoint_t chord_of(const mat__dcont_cp_t &cp) const { return edge_of(cp).curve.pe - edge_of(cp).curve.ps; }

    bend_t bend_of(const mat__dcont_cp_t &cp) const {
        if (!edge_of(cp).is_arc) return STRAIGHT;
        return bool(edge_of(cp).curve.flags.cw) == cp.is_start ? BENDS_RIGHT : BENDS_LEFT;
    }

    mat__dcont_t &dcont;
    mat_vector<uint8_t> visited;  // for each contour point
};

}  // namespace

int32_t mat_dcont_normalize(mat__dcont_t &dcont) {
    TRY(mat_dcont_sort_points(dcont));
    return mat_dcont_reconnect(dcont);
}

int32_t mat_dcont_reconnect(mat__dcont_t &dcont) {
    return tracer_t(dcont).trace_all();
}

mat_dcont_face_t mat_dcont_face_at(const mat__dcont_t &dcont, int32_t first_edge) {
    mat_dcont_face_t face = {first_edge, 0, first_edge};
    while (face.behind >= 0) {
        const mat__dcont_edge_t &edge = dcont.edge(face.behind);
        ++face.count;
        face.behind = edge.next;
        if (edge.eop) break;
    }
    return face;
}

mat_vector<mat_dcont_face_t> mat_dcont_faces(const mat__dcont_t &dcont) {
    mat_vector<mat_dcont_face_t> faces;
    for (int32_t first = dcont.first; first >= 0; first = faces.back().behind)
        faces.push_back(mat_dcont_face_at(dcont, first));
    return faces;
}

mat__dlimits_t mat_dcont_poly_limits(const mat__dcont_t &dcont, const mat_dcont_face_t &face) {
    mat__dlimits_t limits = MAT_NO_DLIMITS;
    each_edge(dcont, face, [&](const mat__dcont_edge_t &edge) { widen(limits, edge.limits); });
    return limits;
}
