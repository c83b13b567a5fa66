// Questions about one polygon: its inner angles, whether it is convex, whether it is too thin to be seen.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly/poly_internal.h"

#include "kernel/base/check.h"
#include "kernel/base/records.h"
#include "kernel/base/shapes.h"
#include "kernel/query/query_inside.h"
#include "mat/cont.h"
#include "mat/dist.h"
#include "mat/trans.h"
#include "mat/vec.h"

// ---- Angles ----

// From edge `start` on, forwards or backwards around the polygon, the first that leaves its starting point.
static const mat__cont_rec_t *mat_poly_next_solid_edge(const mat__cont_rec_t *poly, int32_t n, int32_t start,
                                                       int32_t step) {
    int32_t i = (start + n) % n;
    for (int32_t tries = 1; tries < n && same_point(poly[2 + i].e.seg.ps, poly[2 + i].e.seg.pe); ++tries) {
        i = (i + step + n) % n;
    }
    return poly + 2 + i;
}

static bool is_full_circle(const mat__cont_rec_t &edge) {
    if (!is_arc(edge)) return false;
    mat__curve_t curve = edge.e.curve;
    double w, ang, sweep;
    return mat__trans_curve_representation(0, &curve, &w, &ang, &sweep) == 0 && same(std::fabs(sweep), MAT_FULL_TURN);
}

//     P \   / E      The normals at the common point, of E as it runs and of P run backwards, enclose the angle. A
//        \ /         straight polygon has pi there, one that turns the wrong way a negative angle.
//
int32_t mat__poly_get_internal_angle(mat__cont_rec_t *poly, int32_t cur_edge_num, double tol, double *angle_p) {
    CHECK(IS_PTR(poly));
    CHECK(IS_CHECKED_POLY(poly));
    CHECK(IS_PTR(angle_p));
    const int32_t nedges = poly->e.poly.nedge;
    CHECK(cur_edge_num < nedges);
    CHECK(cur_edge_num >= 0);

    *angle_p = 0;
    const mat__cont_rec_t *edge = mat_poly_next_solid_edge(poly, nedges, cur_edge_num, 1);
    if (nedges == 1 && is_full_circle(*edge)) {
        *angle_p = edge->e.curve.flags.cw ? MAT_PI : -MAT_PI;
        return 0;
    }
    mat__cont_rec_t previous = *mat_poly_next_solid_edge(poly, nedges, cur_edge_num - 1, -1);
    mat__poly_reverse_edge(&previous);
    double a[2], b[2];
    TRY(mat__vec_norm_to_edge(edge, 1, a));
    TRY(mat__vec_norm_to_edge(&previous, 1, b));

    const double cosine = a[0] * b[0] + a[1] * b[1];
    double angle = 0;
    if (1 - cosine <= tol) return 0;
    if (1 + cosine <= tol) {
        angle = MAT_PI;
    } else {
        angle = std::atan2(a[1] * b[0] - a[0] * b[1], cosine);
    }
    *angle_p = is_island(poly) ? angle : -angle;
    return 0;
}

int32_t mat__poly_is_convex_tol(mat__cont_rec_t *poly, double tol, uint8_t *is_convex) {
    CHECK(IS_PTR(poly));
    CHECK(IS_CHECKED_POLY(poly));
    CHECK(IS_PTR(is_convex));

    *is_convex = 1;
    for (int32_t i = 0; i < poly->e.poly.nedge; ++i) {
        const mat__cont_rec_t &edge = poly[2 + i];
        if (is_arc(edge)) {
            int32_t bulges_out = 0;
            TRY(mat_query_curve_sense(&edge.e.curve, poly, &bulges_out));
            if (!bulges_out) {
                *is_convex = 0;
                return 0;
            }
        }
        double angle = 0;
        TRY(mat__poly_get_internal_angle(poly, i, tol, &angle));
        if (angle < -tol && angle != -MAT_PI) {  // on a hole, -pi is straight on
            *is_convex = 0;
            return 0;
        }
    }
    return 0;
}

int32_t mat__poly_is_convex(mat__cont_rec_t *poly, uint8_t *is_convex) {
    return mat__poly_is_convex_tol(poly, 1e-6, is_convex);
}

// ---- Thin polygons ----

int32_t mat_poly_shape_inside(const mat__shape_t *shape, mat__cont_rec_t *poly, uint8_t *ok_p) {
    CHECK(IS_PTR(shape));
    CHECK(IS_PTR(poly));
    CHECK(IS_PTR(ok_p));
    CHECK_AS(poly->e.poly.nedge >= -1, "nedge > 0");

    *ok_p = poly->e.poly.nedge <= 0;
    if (*ok_p) return 0;
    for (const mat__cont_rec_t &rec : edges_of(poly)) {
        const mat__cont_rec_t *edge = &rec;
        CHECK(IS_EDGE(edge));
        mat__shape_t edge_shape;
        mat__dist_t found = {};
        TRY(mat__cont_edge2shape(edge, &edge_shape, nullptr));
        TRY(mat__dist(shape, &edge_shape, &found, DIST_MODE_FULL));
        if (found.inclusion != MAT_DIST_INC_2_IN_1) return 0;
    }
    *ok_p = 1;
    return 0;
}

int32_t mat__poly_invisible(mat__cont_rec_t *poly, int32_t tol, uint8_t *ok_p) {
    CHECK(IS_PTR(poly));
    CHECK(IS_PTR(ok_p));
    CHECK(tol > 0);
    CHECK(IS_POLY(poly));

    const mat__limits_t &box = box_of(poly);
    mat__shape_t diagonal = shape_of(
        mat__line_t{{{box.x_min, box.y_min}, {box.x_max, box.y_max}}, {MAT_CAP_ROUND, static_cast<uint32_t>(tol)}});
    TRY(mat_poly_shape_inside(&diagonal, poly, ok_p));
    if (*ok_p) return 0;
    diagonal.s.line.seg = {{box.x_max, box.y_min}, {box.x_min, box.y_max}};
    TRY(mat_poly_shape_inside(&diagonal, poly, ok_p));
    return 0;
}
