// Edges of a polygon changed in place: fold-backs merged, edges scaled and chained again.
#define MAT_MODULE "mat/mat_poly"
#include "contour/poly_parts.h"

#include "kernel/check.h"
#include "kernel/records.h"
#include "mat/trans.h"
#include "mat/vec.h"

// ---- Fold-backs ----

// Whether b runs back along a:
//
//     c----a====b      a from its start to b's start, b back to c. One end lies on the other segment.
//
static bool folds_back(const mat__cont_rec_t &a, const mat__cont_rec_t &b) {
    if (a.flags.type != MAT_CONT_TYPE_SEG || b.flags.type != MAT_CONT_TYPE_SEG) return false;
    const double there = point_dist(a.e.seg.ps, b.e.seg.ps);
    const double back = point_dist(b.e.seg.ps, b.e.seg.pe);
    const double left = point_dist(a.e.seg.ps, b.e.seg.pe);
    return same(left + std::min(there, back), std::max(there, back));
}

int32_t mat_poly_merge_foldbacks(mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly), 20001);
    CHECK(IS_POLY(poly), 20001);
    const int32_t nedge = poly->e.poly.nedge;
    if (nedge < 2) return 0;

    mat__cont_rec_t *edges = poly + 2;
    int32_t kept = 0;
    for (int32_t i = 1; i < nedge; ++i) {
        if (folds_back(edges[kept], edges[i])) {
            edges[kept].e.seg.pe = edges[i].e.seg.pe;
        } else {
            edges[++kept] = edges[i];
        }
    }
    // The last one kept meets the first.
    if (folds_back(edges[kept], edges[0])) {
        edges[0].e.seg.ps = edges[kept].e.seg.ps;
    } else {
        ++kept;
    }
    poly->e.poly.nedge = kept;
    return 0;
}
