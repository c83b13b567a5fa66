// Polygons as points and as straight edges.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"
#include "kernel/base/memory.h"
#include "kernel/base/records.h"
#include "mat/cont.h"

namespace {

// The points of a polygon; the last one is the first.
int32_t mat_poly_gui_array_impl(const mat__cont_rec_t *poly, mat_poly_gui_t &gui) {
    gui.num = 0;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        CHECK_AS(is_edge_rec(edge), "0");
        TRY(is_seg(edge) ? mat_poly_gui_add_point(gui, start_of(edge)) : mat_poly_gui_add_arc(gui, edge.e.curve));
    }
    if (gui.num == 0) return 0;
    gui.trans = nullptr;  // The first point is transformed already, and it is repeated even within a pixel of the last.
    gui.dev = 0;
    return mat_poly_gui_add_point(gui, mat__point_t{gui.points[0]});
}

bool is_straight(const mat__cont_rec_t *poly) {
    const auto edges = edges_of(poly);
    return std::all_of(edges.begin(), edges.end(), is_seg);
}

int32_t to_simple(const mat__cont_rec_t *poly, double ratio, mat__simple_t *simple_p) {
    CHECK(IS_PTR(simple_p));

    *simple_p = {};
    int32_t alloc = 0;
    const int32_t status = mat__poly_gui_array(poly, 0, nullptr, ratio, &simple_p->p, &simple_p->num_p, &alloc);
    if (status) {
        FREE_ARRAY(simple_p->p);
        *simple_p = {};
    }
    TRY(status);
    return 0;
}

}  // namespace

int32_t mat__poly_gui_array(const mat__cont_rec_t *poly, uint8_t relative, const mat__trans_t *trans, double ratio,
                            mat__point_t **points, int32_t *num, int32_t *alloc) {
    return mat__poly_gui_arraylim(poly, relative, trans, nullptr, ratio, points, num, alloc);
}

int32_t mat__poly_gui_arraylim(const mat__cont_rec_t *poly, uint8_t relative, const mat__trans_t *trans,
                               const mat__limits_t *limits, double ratio, mat__point_t **points, int32_t *num,
                               int32_t *alloc) {
    CHECK(IS_PTR(poly) && IS_PTR(points) && IS_PTR(num) && IS_PTR(alloc));
    CHECK(IS_POLY(poly));
    CHECK(ratio > 0);

    mat_poly_gui_t gui = {relative != 0, 0.5 / ratio, trans, limits, *points, *num, *alloc};
    return mat_poly_gui_array_impl(poly, gui);
}

int32_t mat__poly_cont2simple(const mat__cont_rec_t *poly, mat__simple_t *simple_p) {
    return to_simple(poly, 1.0, simple_p);
}

int32_t mat__poly_cont2simple_tol(const mat__cont_rec_t *poly, mat__simple_t *simple_p, double tol) {
    return to_simple(poly, tol <= MAT_SAME ? 1000000.0 : 1 / tol, simple_p);
}

int32_t mat__poly_break_curves(const mat__cont_rec_t *poly, double ratio, mat__cont_rec_t **seg_poly_p) {
    CHECK(IS_PTR(poly));
    CHECK(IS_POLY(poly));
    CHECK(IS_PTR(seg_poly_p));

    *seg_poly_p = nullptr;
    if (is_straight(poly)) return mat__cont_dup_fn(poly, seg_poly_p, MAT_MODULE, __LINE__);
    mat__simple_t simple;
    TRY(to_simple(poly, ratio, &simple));
    const int32_t num_p = simple.num_p - 1;
    mat__cont_rec_t *edges = num_p > 0 ? NEW_ARRAY(mat__cont_rec_t, num_p) : nullptr;
    for (int32_t i = 0; edges && i < num_p; ++i)
        edges[i] = seg_rec(simple.p[i], simple.p[i]);
    FREE_ARRAY(simple.p);
    CHECK_ALLOC(num_p > 0);
    CHECK_ALLOC_AS(edges, "(edges) != ((void *)0)");
    const int32_t status = mat_poly_from_edges(edges, num_p, seg_poly_p);
    FREE_ARRAY(edges);
    TRY(status);
    return 0;
}
