// What a double-precision contour holds: its faces one by one or as a contour, its cuts, vertices and edges.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "mat/cont.h"

namespace {

// Steps an iteration to its next face. At the end the cursor becomes -1.
mat_dcont_face_t next_face(mat__dcont_t &dcont, int32_t &cursor) {
    const int32_t first = cursor == -1 ? dcont.first : cursor >= 0 ? dcont.poly_cursor : -1;
    const mat_dcont_face_t face = mat_dcont_face_at(dcont, first);
    dcont.poly_cursor = face.behind;
    cursor = first < 0 ? -1 : cursor + 1;
    return face;
}

mat_vector<mat__dcont_vertex_info_t> mat_dcont_vertex_info(const mat__dcont_t &dcont, const mat__dpoint_t &point) {
    mat_vector<mat__dcont_vertex_info_t> info;
    for (const mat__dcont_cp_t &cp : mat_dcont_vertex_at(dcont, point)) {
        const mat__dcont_edge_t &edge = dcont.edge(cp.nlocal_edge);
        if (edge.is_cut) continue;
        info.push_back({cp.is_start ? edge.ps : edge.pe, cp.nlocal_edge, cp.dir, edge.r, edge.is_arc,
                        edge.curve.flags.cw != 0, cp.is_start});
    }
    return info;
}

}  // namespace

int32_t mat_dcont_get_cont(int32_t dcd, mat_cont_holder &cont) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        mat_pieces_t polys;
        TRY(mat_dcont_make_islands(dcont, polys));
        mat_vector<mat__cont_rec_t *> list(polys.begin(), polys.end());
        mat_cont_holder nested;
        if (!list.empty()) TRY(mat__cont_create_from_npoly(list.data(), static_cast<int32_t>(list.size()), 0, &nested));
        cont = std::move(nested);
        return 0;
    });
}

int32_t mat_dcont_get_cont_levels(int32_t dcd, mat_cont_holder &cont) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) { return mat_dcont_to_cont_by_levels(dcont, cont); });
}

int32_t mat_dcont_get_next_poly(int32_t dcd, mat_cont_holder &poly, int32_t &cursor) {
    return with_record(dcd, [&](mat__dcont_t &dcont) {
        do {
            TRY(mat_dcont_make_island(dcont, next_face(dcont, cursor), poly));
        } while (!poly && cursor >= 0);
        return 0;
    });
}

int32_t mat_dcont_get_next_poly_shapes(int32_t dcd, mat_cont_holder &poly, int32_t &cursor, mat_dcont_dshapes &dshapes,
                                       mat__dlimits_t &limits) {
    return with_record(dcd, [&](mat__dcont_t &dcont) {
        mat_dcont_face_t face;
        do {
            face = next_face(dcont, cursor);
            limits = mat_dcont_poly_limits(dcont, face);
        } while (cursor >= 0 && limits.y_max - limits.y_min <= MAT_SAME);

        dshapes.clear();
        each_edge(dcont, face,
                  [&](const mat__dcont_edge_t &edge) { dshapes.push_back(mat_dcont_edge_to_dshape(edge)); });
        return mat_dcont_make_island(dcont, face, poly);
    });
}

int32_t mat_dcont_get_diagonals(int32_t dcd, mat_dcont_dshapes &dshapes) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        dshapes.clear();
        for (int32_t i = dcont.first; i >= 0; i = dcont.edge(i).next) {
            const mat__dcont_edge_t &edge = dcont.edge(i);
            if (edge.is_cut && edge.curve.ps.x < edge.curve.pe.x) dshapes.push_back(mat_dcont_edge_to_dshape(edge));
        }
        return 0;
    });
}

int32_t mat_dcont_has_cut(int32_t dcd, const mat__dshape_t &dshape, bool &flag) {
    flag = false;
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        if (dshape.type != MAT_SHAPE_SEG) return 0;
        flag = std::ranges::any_of(mat_dcont_vertex_at(dcont, dshape.s.seg.ps), [&](const mat__dcont_cp_t &cp) {
            const mat__dcont_edge_t &edge = dcont.edge(cp.nlocal_edge);
            return edge.is_cut && same_dpoint(cp.is_start ? edge.curve.pe : edge.curve.ps, dshape.s.seg.pe);
        });
        return 0;
    });
}

int32_t mat_dcont_get_limits(int32_t dcd, mat__dlimits_t &limits) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        limits = dcont.limits;
        return 0;
    });
}

int32_t mat_dcont_get_vertex_info(int32_t dcd, const mat__dpoint_t &point, mat_vector<mat__dcont_vertex_info_t> &info) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        info = mat_dcont_vertex_info(dcont, point);
        return 0;
    });
}

int32_t mat_dcont_get_vertex_shapes(int32_t dcd, const mat__dpoint_t &point, mat_dcont_dshapes &dshapes) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) {
        dshapes.clear();
        for (const mat__dcont_vertex_info_t &end : mat_dcont_vertex_info(dcont, point))
            dshapes.push_back(mat_dcont_edge_to_dshape(dcont.edge(end.nlocal_edge)));
        return 0;
    });
}

int32_t mat_dcont_get_point_dshapes(int32_t dcd, const mat__dpoint_t &point, mat_dcont_dshapes &dshapes) {
    return mat_dcont_get_window_dshapes(dcd, box_around(point), dshapes);
}

int32_t mat_dcont_get_window_dshapes(int32_t dcd, const mat__dlimits_t &window, mat_dcont_dshapes &dshapes) {
    return with_record(dcd, [&](const mat__dcont_t &dcont) { return mat_dcont_get_dshapes(dcont, window, dshapes); });
}
