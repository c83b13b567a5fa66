// Bands of edges, and what they answer about points and other polygons.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_point_index.h"

#include "kernel/base/arc.h"
#include "mat/query.h"

namespace {

constexpr int32_t FEW_EDGES = 32;     // a polygon of so many edges is read as fast as a band is found
constexpr int32_t FEW_POINTS = 8;     // and for so many points no band is made
constexpr int32_t SAMPLED_EDGES = 8;  // of a polygon, to tell where it lies; half as many may be taken
constexpr int32_t CLEAR_LEAD = 4;     // by so many points more one side wins: two edges don't both touch all along

// Where an edge can be crossed by a level ray, or hold a point between itself and its chord.
struct span_t {
    int64_t low, high;
};

span_t span_of(const mat__cont_rec_t &edge, const mat__limits_t &box) {
    mat__limits_t reach = rough_box(edge.e.seg);
    if (is_arc(edge)) {
        const mat__curve_t &arc = edge.e.curve;
        if (std::fabs(point_dist(arc.ps, arc.pc) - point_dist(arc.pe, arc.pc)) > 4) return {box.y_min, box.y_max};
        widen(reach, grown_box(rough_box(arc), 16));  // the centre is taken anew when a point is near
    }
    return {std::clamp(reach.y_min, box.y_min, box.y_max), std::clamp(reach.y_max, box.y_min, box.y_max)};
}

}  // namespace

void mat_poly_bands_t::sort_edges() {
    const mat__limits_t box = box_of(poly);
    const int64_t nedge = poly->e.poly.nedge;
    const int64_t size = height_of(box) + 1;
    if (size < 1) return;

    // Tall edges lie in many bands: take fewer of them then.
    int64_t n = nedge / 4, places;
    for (;; n /= 2) {
        if (n < 2) return;
        height = (size + n - 1) / n;
        places = 0;
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            const span_t span = span_of(edge, box);
            places += (span.high - box.y_min) / height - (span.low - box.y_min) / height + 1;
        }
        if (places <= 4 * nedge) break;
        height = 0;
    }

    const int64_t taken = height;
    height = 0;  // until all is in place
    starts.assign(n + 1, 0);
    const auto each_place = [&](auto &&visit) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            const span_t span = span_of(edge, box);
            for (int64_t i = (span.low - box.y_min) / taken; i <= (span.high - box.y_min) / taken; ++i)
                visit(i, edge);
        }
    };
    each_place([&](int64_t i, const mat__cont_rec_t &) { ++starts[i + 1]; });
    for (int64_t i = 0; i < n; ++i)
        starts[i + 1] += starts[i] + 2;
    bands.resize(starts[n]);
    for (int64_t i = 0; i < n; ++i) {
        std::copy_n(poly, 2, &bands[starts[i]]);
        bands[starts[i]].e.poly.nedge = 0;
    }
    each_place([&](int64_t i, const mat__cont_rec_t &edge) {
        mat__cont_rec_t *band = &bands[starts[i]];
        band[2 + band->e.poly.nedge++] = edge;
    });
    height = taken;
}

int32_t mat_poly_bands_t::holds(const mat__point_t &point, int32_t *inside) {
    if (poly->e.poly.nedge > FEW_EDGES && asked <= FEW_POINTS && ++asked > FEW_POINTS) sort_edges();
    const mat__limits_t &box = box_of(poly);
    const mat__cont_rec_t *edges = poly;
    if (height > 0 && point.y >= box.y_min && point.y <= box.y_max) {
        edges = &bands[starts[(int64_t{point.y} - box.y_min) / height]];
    }
    return mat__query_point_in_cont_poly(edges, &point, inside);
}

int32_t mat_poly_bands_t::holds_poly(const mat__cont_rec_t *other, bool &is_held) {
    is_held = false;
    if (!box_holds(grown_box(box_of(poly), MAT_BOX_SLACK), box_of(other))) return 0;

    int32_t majority = 0;  // points inside less points outside
    const auto test = [&](const mat__point_t &point) {
        int32_t is_inside;
        TRY(holds(point, &is_inside));
        majority += is_inside ? 1 : -1;
        return 0;
    };
    const int32_t nedge = other->e.poly.nedge, step = nedge / SAMPLED_EDGES + 1;
    for (int32_t i = 0; i < nedge && std::abs(majority) < CLEAR_LEAD; i += step) {
        TRY(test(start_of(other[2 + i])));
        TRY(test(middle_of(other[2 + i])));
    }
    // A circle of one edge may touch with one of its two points.
    if (majority == 0) TRY(test(centre_of(box_of(other))));
    is_held = majority > 0;
    return 0;
}
