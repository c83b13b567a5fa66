// Convex hull of points by two chains.
//
//          d               Sorted by x, the lower chain runs from the leftmost point a over b to the rightmost c. The
//      a       c           rest, sorted the other way, gives the upper chain from c over d back to a.
//          b
//
// The stack of a chain is the front of the array itself: a point swaps places with what stands there, so none is lost.
#define MAT_MODULE "mat/mat_cont"
#include "contour/poly/poly_internal.h"
#include "kernel/base/memory.h"
#include "mat/cont.h"

namespace {

bool mat_cont_cmp_hull_xy(const mat__point_t *a, const mat__point_t *b) {
    return a->x != b->x ? a->x < b->x : a->y > b->y;
}

bool mat_cont_cmp_hull_xy_rev(const mat__point_t *a, const mat__point_t *b) {
    return mat_cont_cmp_hull_xy(b, a);
}

// Whether a point does not lie strictly left of the way from `from` to `to`.
bool mat_cont_hull_turn(const mat__point_t &point, const mat__point_t &from, const mat__point_t &to) {
    const double px = from.x, py = from.y;
    const double qx = to.x - px, qy = to.y - py, rx = point.x - px, ry = point.y - py;
    return qy * rx - ry * qx <= 0;
}

// The index of the chain's last point.
int32_t mat_cont_hull_chain(const mat__point_t **points, int32_t n, decltype(mat_cont_cmp_hull_xy) before) {
    std::sort(points, points + n, before);
    if (n < 3) return 1;
    int32_t top = 1;
    for (int32_t i = 2; i < n; ++i) {
        while (top >= 1 && mat_cont_hull_turn(*points[i], *points[top], *points[top - 1]))
            --top;
        std::swap(points[++top], points[i]);
    }
    return top;
}

}  // namespace

int32_t mat_cont_conv_hull(const mat__point_t **points, int32_t n) {
    if (n <= 0) return 0;
    const int32_t lower = mat_cont_hull_chain(points, n, mat_cont_cmp_hull_xy);
    points[n] = points[0];
    return lower + mat_cont_hull_chain(points + lower, n - lower + 1, mat_cont_cmp_hull_xy_rev);
}

int32_t mat__cont_points2conv_hull(const mat__point_t *points, int32_t npoints, mat__point_t **ch_points_p,
                                   int32_t *num_ch_points_p) {
    CHECK(IS_PTR(points));
    CHECK(IS_PTR(ch_points_p) && IS_PTR(num_ch_points_p));
    CHECK(npoints > 0);

    const mat_array<const mat__point_t *> order(NEW_ARRAY(const mat__point_t *, int64_t{npoints} + 1));
    CHECK_ALLOC_AS(order, "((ullong)(ch_points) > 1000)");
    for (int32_t i = 0; i < npoints; ++i)
        order[i] = points + i;
    const int32_t n = mat_cont_conv_hull(order.get(), npoints);
    mat__point_t *hull = NEW_ARRAY(mat__point_t, n);
    CHECK_ALLOC_AS(hull, "((ullong)(*ch_points_p) > 1000)");
    std::transform(order.get(), order.get() + n, hull, [](const mat__point_t *point) { return *point; });
    *ch_points_p = hull;
    *num_ch_points_p = n;
    return 0;
}
