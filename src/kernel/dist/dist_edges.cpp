// The distances of segments, curves and circles among themselves.
#define MAT_MODULE "mat/mat_dist"
#include "kernel/base/check.h"
#include "kernel/dist/dist.h"
#include "kernel/query/query_inside.h"
#include "mat/int.h"
#include "mat/query.h"

namespace {

// Two circles whose radii are rounded. Where they cross by no more than that rounding they only touch, and the closest
// points are those on the line through the centres, as of circles apart.
enum class crossing_t {
    NONE,
    GRAZE,
    REAL
};

int32_t rounded_circles(const mat__circle_t &circle1, const mat__circle_t &circle2, mat__point_t *p1, mat__point_t *p2,
                        int32_t *dist, int32_t *inclusion, crossing_t *crossing) {
    int32_t intersect;
    TRY(mat_dist_circle2circle(&circle1, &circle2, DIST_MODE_FULL, p1, p2, dist, &intersect, inclusion));
    *crossing = crossing_t::NONE;
    if (!intersect) return 0;

    TRY(mat_dist_circle2circle(&circle1, &circle2, DIST_MODE_NON_INT, p1, p2, dist, &intersect, inclusion));
    *crossing = abs_i32(*dist) > MAT_DIST_GRAZE ? crossing_t::REAL : crossing_t::GRAZE;
    return 0;
}

}  // namespace

// ---- Segments and curves ----

int32_t mat_dist_seg2seg_int(const mat__seg_t *seg1, const mat__seg_t *seg2, int32_t mode, mat__point_t *p_on_seg1,
                             mat__point_t *p_on_seg2, int32_t *dist, int32_t *intersect) {
    *intersect = 0;
    if (mode == DIST_MODE_NON_INT) return 0;

    mat__ip_t &ip = mat_dist_scratch.ip;
    TRY(mat__int_seg2seg(seg1, seg2, &ip, 0));
    if (mode == DIST_MODE_INT_ONLY) {
        *intersect = ip.num > 0;
        return 0;
    }
    CHECK(ip.num <= 2);
    mat_dist_met(p_on_seg1, p_on_seg2, dist, intersect);
    return 0;
}

// Segments that don't cross are closest at an end of one of them.
int32_t mat_dist_seg2seg(const mat__seg_t *seg1, const mat__seg_t *seg2, int32_t mode, mat__point_t *p_on_seg1,
                         mat__point_t *p_on_seg2, int32_t *dist, int32_t *intersect) {
    TRY(mat_dist_seg2seg_int(seg1, seg2, mode, p_on_seg1, p_on_seg2, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;

    mat__point_t q;
    int32_t d;
    mat_dist_best_t best;
    TRY(mat_dist_pt2seg_impl(&seg1->ps, seg2, &q, &d));
    best = {seg1->ps, q, d};
    TRY(mat_dist_pt2seg_impl(&seg1->pe, seg2, &q, &d));
    best.take(seg1->pe, q, d);
    TRY(mat_dist_pt2seg_impl(&seg2->ps, seg1, &q, &d));
    best.take(q, seg2->ps, d);
    TRY(mat_dist_pt2seg_impl(&seg2->pe, seg1, &q, &d));
    best.take(q, seg2->pe, d);
    best.write(p_on_seg1, p_on_seg2, dist);
    return 0;
}

int32_t mat_dist_seg2curve_int(const mat__seg_t *seg, const mat__curve_t *curve, int32_t mode, mat__point_t *p_on_seg,
                               mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect) {
    *intersect = 0;
    if (mode == DIST_MODE_NON_INT) return 0;

    mat__ip_t &ip = mat_dist_scratch.ip;
    TRY(mat__int_seg2curve(seg, curve, &ip, 0));
    if (mode == DIST_MODE_INT_ONLY) {
        *intersect = ip.num > 0;
    } else {
        mat_dist_met(p_on_seg, p_on_curve, dist, intersect);
    }
    return 0;
}

int32_t mat_dist_seg2curve(const mat__seg_t *seg, const mat__curve_t *curve, int32_t mode, mat__point_t *p_on_seg,
                           mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect) {
    TRY(mat_dist_seg2curve_int(seg, curve, mode, p_on_seg, p_on_curve, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;

    const mat__circle_t circle = mat_dist_circle_cut(*curve);
    int32_t do_meet, inclusion, is_on_arc;
    TRY(mat_dist_seg2circle(seg, &circle, DIST_MODE_FULL, p_on_seg, p_on_curve, dist, &do_meet, &inclusion));
    *dist = abs_i32(*dist);
    TRY(mat_query_on_curve(p_on_curve, curve, &is_on_arc));
    if (is_on_arc) {
        *intersect = do_meet;
        return 0;
    }

    mat__point_t q;
    int32_t d;
    mat_dist_best_t best;
    TRY(mat_dist_pt2curve_impl(&seg->ps, curve, &q, &d));
    best = {seg->ps, q, d};
    TRY(mat_dist_pt2curve_impl(&seg->pe, curve, &q, &d));
    best.take(seg->pe, q, d);
    TRY(mat_dist_pt2seg_impl(&curve->ps, seg, &q, &d));
    best.take(q, curve->ps, d);
    TRY(mat_dist_pt2seg_impl(&curve->pe, seg, &q, &d));
    best.take(q, curve->pe, d);
    best.write(p_on_seg, p_on_curve, dist);
    return 0;
}

int32_t mat_dist_seg2curve_alias(const mat__seg_t *seg, const mat__curve_t *curve, int32_t mode, mat__point_t *p_on_seg,
                                 mat__point_t *p_on_curve, int32_t *dist, int32_t *intersect) {
    return mat_dist_seg2curve(seg, curve, mode, p_on_seg, p_on_curve, dist, intersect);
}

int32_t mat_dist_curve2curve_int(const mat__curve_t *curve1, const mat__curve_t *curve2, int32_t mode,
                                 mat__point_t *p_on_curve1, mat__point_t *p_on_curve2, int32_t *dist,
                                 int32_t *intersect) {
    *intersect = 0;
    if (mode == DIST_MODE_NON_INT) return 0;

    mat__ip_t &ip = mat_dist_scratch.ip;
    TRY(mat__int_curve2curve(curve1, curve2, &ip, 0));
    if (mode == DIST_MODE_INT_ONLY) {
        *intersect = ip.num > 0;
    } else {
        mat_dist_met(p_on_curve1, p_on_curve2, dist, intersect);
    }
    return 0;
}

int32_t mat_dist_curve2curve(const mat__curve_t *curve1, const mat__curve_t *curve2, int32_t mode,
                             mat__point_t *p_on_curve1, mat__point_t *p_on_curve2, int32_t *dist, int32_t *intersect) {
    TRY(mat_dist_curve2curve_int(curve1, curve2, mode, p_on_curve1, p_on_curve2, dist, intersect));
    if (mode == DIST_MODE_INT_ONLY || *intersect) return 0;

    int32_t inclusion;
    crossing_t crossing;
    TRY(rounded_circles(mat_dist_circle_rounded(*curve1), mat_dist_circle_rounded(*curve2), p_on_curve1, p_on_curve2,
                        dist, &inclusion, &crossing));
    if (crossing != crossing_t::REAL) {
        int32_t is_on1, is_on2;
        TRY(mat_query_on_curve(p_on_curve1, curve1, &is_on1));
        TRY(mat_query_on_curve(p_on_curve2, curve2, &is_on2));
        if (is_on1 && is_on2) {
            *dist = abs_i32(*dist);
            return 0;
        }
    }

    mat__point_t q;
    int32_t d;
    mat_dist_best_t best;
    TRY(mat_dist_pt2curve_impl(&curve1->ps, curve2, &q, &d));
    best = {curve1->ps, q, d};
    TRY(mat_dist_pt2curve_impl(&curve1->pe, curve2, &q, &d));
    best.take(curve1->pe, q, d);
    TRY(mat_dist_pt2curve_impl(&curve2->ps, curve1, &q, &d));
    best.take(q, curve2->ps, d);
    TRY(mat_dist_pt2curve_impl(&curve2->pe, curve1, &q, &d));
    best.take(q, curve2->pe, d);
    best.write(p_on_curve1, p_on_curve2, dist);
    return 0;
}

// ---- Circles: discs, which can hold the other shape ----

// The start in the disc: the end nearer to the circle decides. Else the point of the segment nearest to the centre does.
int32_t mat_dist_seg2circle(const mat__seg_t *seg, const mat__circle_t *circle, int32_t mode, mat__point_t *p_on_seg,
                            mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect, int32_t *inclusion) {
    CHECK(circle->r >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    const mat__circle_t disc = *circle;
    if (disc.r == 0) {
        *p_on_circle = disc.pc;
        TRY(mat_dist_pt2seg_impl(&disc.pc, seg, p_on_seg, dist));
        return 0;
    }
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_seg2circle(seg, &disc, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_seg, p_on_circle, dist, intersect)) return 0;
    }

    const mat__seg_t ends = *seg;
    if (rounded_dist(ends.ps, disc.pc) <= disc.r) {
        mat__point_t q1, q2;
        int32_t d1, d2, inc1, inc2;
        mat_dist_pt2circle_impl(&ends.ps, &disc, &q1, &d1, &inc1);
        mat_dist_pt2circle_impl(&ends.pe, &disc, &q2, &d2, &inc2);
        const int64_t size1 = abs_i32(d1), size2 = abs_i32(d2);
        if (d1 < 0 && d2 > 0) {  // one end on the circle but for rounding, or a crossing that nobody looked for
            CHECK_AS(std::min(size1, size2) <= 1,
                     "((((dist_1)>0 ? (dist_1) : -(dist_1)))<(((*dist)>0 ? (*dist) : -(*dist)))?(((dist_1)>0 ? "
                     "(dist_1) : -(dist_1))):(((*dist)>0 ? (*dist) : -(*dist)))) <= 1");
            *p_on_seg = *p_on_circle = size2 < size1 ? ends.pe : ends.ps;
            *dist = 0;
            *intersect = 1;
            return 0;
        }
        const bool is_end = d2 > d1 && d2 <= 0;
        *p_on_seg = is_end ? ends.pe : ends.ps;
        *p_on_circle = is_end ? q2 : q1;
        *dist = is_end ? d2 : d1;
        *inclusion = is_end ? inc2 : inc1;
        if (*inclusion == MAT_DIST_INC_1_IN_2) return 0;
        *intersect = 1;
        CHECK(*dist == 0);
        return 0;
    }

    TRY(mat_dist_pt2seg_impl(&disc.pc, &ends, p_on_seg, dist));
    const mat__point_t foot = *p_on_seg;
    mat_dist_pt2circle_impl(&foot, &disc, p_on_circle, dist, inclusion);
    if (*inclusion == MAT_DIST_INC_NONE && *dist != 0) return 0;
    *inclusion = MAT_DIST_INC_NONE;
    *intersect = 1;
    *p_on_seg = *p_on_circle;
    *dist = 0;
    return 0;
}

int32_t mat_dist_curve2circle(const mat__curve_t *curve, const mat__circle_t *circle, int32_t mode,
                              mat__point_t *p_on_curve, mat__point_t *p_on_circle, int32_t *dist, int32_t *intersect,
                              int32_t *inclusion) {
    CHECK(circle->r >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    if (mode != DIST_MODE_NON_INT) {
        mat__ip_t &ip = mat_dist_scratch.ip;
        TRY(mat__int_circle2curve(circle, curve, &ip, 0));
        if (mode == DIST_MODE_INT_ONLY) {
            *intersect = ip.num > 0;
            return 0;
        }
        if (mat_dist_met(p_on_curve, p_on_circle, dist, intersect)) return 0;
    }

    crossing_t crossing;
    int32_t is_on_arc = 0;
    TRY(rounded_circles(mat_dist_circle_cut(*curve), *circle, p_on_curve, p_on_circle, dist, inclusion, &crossing));
    if (crossing != crossing_t::REAL) TRY(mat_query_on_curve(p_on_curve, curve, &is_on_arc));
    if (is_on_arc && crossing == crossing_t::GRAZE) {  // in the disc or beside it, as its start is
        mat__point_t q;
        int32_t d;
        mat_dist_pt2circle_impl(&curve->ps, circle, &q, &d, inclusion);
        *dist = d < 0 ? -abs_i32(*dist) : abs_i32(*dist);
        return 0;
    }
    if (is_on_arc) {
        if (*inclusion == MAT_DIST_INC_1_IN_2) return 0;
        *inclusion = MAT_DIST_INC_NONE;  // the disc may lie in the curve's circle, and a curve holds nothing
        *dist = abs_i32(*dist);
        return 0;
    }

    mat__point_t q2;
    int32_t d2;
    *p_on_curve = curve->ps;
    mat_dist_pt2circle_impl(&curve->ps, circle, p_on_circle, dist, inclusion);
    mat_dist_pt2circle_impl(&curve->pe, circle, &q2, &d2, inclusion);
    if (abs_i32(d2) < abs_i32(*dist)) {
        *p_on_curve = curve->pe;
        *p_on_circle = q2;
        *dist = d2;
    }
    // A curve that leaves the disc is in nothing; nobody looked for its crossing.
    const bool leaves = mode == DIST_MODE_NON_INT && d2 >= 0;
    *inclusion = *dist < 0 && !leaves ? MAT_DIST_INC_1_IN_2 : MAT_DIST_INC_NONE;
    return 0;
}

//     d12: centre 1 from circle 2, d21: centre 2 from circle 1; negative inside.
int32_t mat_dist_circle2circle(const mat__circle_t *circle1, const mat__circle_t *circle2, int32_t mode,
                               mat__point_t *p_on_circle1, mat__point_t *p_on_circle2, int32_t *dist,
                               int32_t *intersect, int32_t *inclusion) {
    CHECK(circle1->r >= 0 && circle2->r >= 0, MAT_DIST_ERR_SHAPE);

    *intersect = 0;
    *inclusion = MAT_DIST_INC_NONE;
    if (mode != DIST_MODE_NON_INT) {
        TRY(mat__int_circle2circle(circle1, circle2, &mat_dist_scratch.ip, 0));
        if (mat_dist_met(p_on_circle1, p_on_circle2, dist, intersect)) return 0;
    }

    int32_t d12, d21, unused;
    mat__point_t q1, q2;
    mat_dist_pt2circle_impl(&circle1->pc, circle2, &q2, &d12, &unused);
    mat_dist_pt2circle_impl(&circle2->pc, circle1, &q1, &d21, &unused);
    if (d12 >= 0 && d21 >= 0) {  // apart
        *p_on_circle1 = q1;
        *p_on_circle2 = q2;
        *dist = round_i32((double{1} * d12 - circle1->r - circle2->r + d21) / 2);
        return 0;
    }

    if (d12 < 0 && (d21 >= 0 || circle1->r < circle2->r)) {  // circle 1 in circle 2
        mat_dist_pt2circle_impl(&q2, circle1, &q1, dist, &unused);
        *inclusion = MAT_DIST_INC_1_IN_2;
        if (*dist > 0) *dist = -*dist;
    } else {
        mat_dist_pt2circle_impl(&q1, circle2, &q2, dist, &unused);
        if (d12 < 0) {  // circle 2 in circle 1, about its centre
            *inclusion = MAT_DIST_INC_2_IN_1;
            if (*dist > 0) *dist = -*dist;
        } else if (*dist == 0 || *dist == -1) {  // touching but for rounding
            *dist = 0;
            *intersect = 1;
            q1 = q2;
        } else {
            *inclusion = MAT_DIST_INC_2_IN_1;
            *dist = sat_i32(-int64_t{*dist});
        }
    }
    *p_on_circle1 = q1;
    *p_on_circle2 = q2;
    return 0;
}
