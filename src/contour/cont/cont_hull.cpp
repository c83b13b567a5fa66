// Convex hull of points by two chains.
//
//          d               Sorted by x, the lower chain runs from the leftmost point a over b to the rightmost c. The
//      a       c           rest, sorted the other way, gives the upper chain from c over d back to a.
//          b
//
// The stack of a chain is the front of the array itself: a point swaps places with what stands there, so none is lost.
#include "contour/poly/poly_internal.h"

#include <algorithm>

static bool mat_cont_cmp_hull_xy(const mat__point_t *a, const mat__point_t *b) {
    return a->x != b->x ? a->x < b->x : a->y > b->y;
}

static bool mat_cont_cmp_hull_xy_rev(const mat__point_t *a, const mat__point_t *b) {
    return mat_cont_cmp_hull_xy(b, a);
}

// Whether point i does not lie strictly left of the way from j to k.
static bool mat_cont_hull_turn(const mat__point_t *const *points, int32_t i, int32_t j, int32_t k) {
    const double px = points[j]->x, py = points[j]->y;
    const double qx = points[k]->x - px, qy = points[k]->y - py;
    const double rx = points[i]->x - px, ry = points[i]->y - py;
    return qy * rx - ry * qx <= 0;
}

// The index of the chain's last point.
template <class Before>
static int32_t mat_cont_hull_chain(const mat__point_t **points, int32_t n, Before before) {
    std::sort(points, points + n, before);
    if (n < 3) return 1;
    int32_t top = 1;
    for (int32_t i = 2; i < n; ++i) {
        while (top >= 1 && mat_cont_hull_turn(points, i, top, top - 1))
            --top;
        ++top;
        std::swap(points[top], points[i]);
    }
    return top;
}

int32_t mat_cont_conv_hull(const mat__point_t **points, int32_t n) {
    if (n <= 0) return 0;
    const int32_t lower = mat_cont_hull_chain(points, n, mat_cont_cmp_hull_xy);
    points[n] = points[0];
    return lower + mat_cont_hull_chain(points + lower, n - lower + 1, mat_cont_cmp_hull_xy_rev);
}
