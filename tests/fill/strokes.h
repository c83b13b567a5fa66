// The judge of fills: strokes that stray outside a region, and places inside it that stay bare.
//
//     test::fill_lines lines;
//     ASSERT_EQ(mat__fill_contour(region, &lines, &setup), 0);
//     test::stroke_judge judge(region, lines);
//     EXPECT_EQ(judge.strays(setup.accuracy).count, 0);
//
// Uniting the strokes of a layer takes many seconds. So each stroke is measured against the boundary, and bare
// places are looked for by sampling.
#pragma once

#include <optional>
#include <ostream>
#include <random>
#include <vector>

#include "support/contours.h"
// The header above names the module for those below.
#include "fill/clip/clip_internal.h"
#include "fill/fill/fill_internal.h"
#include "support/shapes.h"

namespace test {

// A constructed record that releases itself.
struct fill_lines : mat__fill_lines_t, mat_no_copy {
    explicit fill_lines(int32_t capacity = 0) : mat__fill_lines_t() { mat__fill_construct(this, capacity); }
    ~fill_lines() { mat__fill_destruct(this); }
};

inline mat__fill_setup_t default_setup(int32_t units = 0) {
    mat__fill_setup_t setup;
    mat__fill_default_setup(&setup, units);
    return setup;
}

inline std::vector<mat__shape_t> strokes_of(const mat__fill_lines_t &fill) {
    std::vector<mat__shape_t> strokes;
    for (const mat__fill_line_t &one : std::span(fill.lines, fill.num))
        strokes.push_back(shape_of(mat__line_t{{one.ps, one.pe}, one.w}));
    for (const mat__fill_arc_t &one : std::span(fill.arcs, fill.num_arcs))
        strokes.push_back(shape_of(one));
    return strokes;
}

inline mat__width_t &width_in(mat__shape_t &stroke) {
    return stroke.type == MAT_SHAPE_LINE ? stroke.s.line.w : stroke.s.arc.w;
}

inline std::optional<mat__shape_t> thinned(mat__shape_t stroke, int32_t by) {
    if (width_in(stroke).r <= by) return std::nullopt;
    width_in(stroke).r -= by;
    return stroke;
}

// How many of the strokes or samples are at fault, and where the first one is.
struct faults_t {
    int32_t count = 0, tried = 0;
    mat__point_t first = {};

    void add(bool is_fault, const mat__point_t &at) {
        ++tried;
        if (is_fault && count++ == 0) first = at;
    }
    bool none() const { return count == 0 && tried > 0; }
    double share() const { return static_cast<double>(count) / tried; }
    friend std::ostream &operator<<(std::ostream &out, const faults_t &faults) {
        return out << faults.count << " of " << faults.tried << ", first at " << faults.first.x << ","
                   << faults.first.y;
    }
};

// What a fill has to cover: each disc of `radius` that fits into the region, but for its outer `margin`. It has to do
// so with strokes whose half width is less by `loss`.
struct cover_t {
    int32_t radius, margin, loss = 0;
};

class stroke_judge {
public:
    stroke_judge(const mat__cont_rec_t *of, const mat__fill_lines_t &fill) : region(of), strokes(strokes_of(fill)) {
        table.create(std::ssize(strokes));
        for (int32_t i = 0; i < std::ssize(strokes); ++i) {
            mat__limits_t box;
            mat__trans_shape_limits(&strokes[i], &box);
            table.enter(cells_of(box), i);
        }
    }

    // Strokes whose aperture is beyond the setup's limits, or neither a limit nor on its grid.
    faults_t illegal_apertures(const mat__fill_setup_t &setup) const {
        faults_t faults;
        for (mat__shape_t stroke : strokes) {
            const mat__width_t w = width_in(stroke);
            int32_t below = 0, above = 0;
            mat_fill_aperture_quantise(&below, MAT_FILL_DOWN, w.r, w.cap, &setup);
            mat_fill_aperture_quantise(&above, MAT_FILL_UP, w.r, w.cap, &setup);
            faults.add(below != w.r && above != w.r, stroke.s.point);
        }
        return faults;
    }

    // Strokes that leave the region by more than the tolerance. Those that are no wider than it are not judged.
    faults_t strays(int32_t tolerance) {
        faults_t faults;
        for (const mat__shape_t &stroke : strokes) {
            if (const auto inner = thinned(stroke, tolerance)) faults.add(!holds(*inner), stroke.s.point);
        }
        return faults;
    }

    // Samples spread evenly over the region: the share of the faults is that of the bare area.
    faults_t bare_area(const cover_t &cover, int32_t samples) {
        const mat__limits_t &box = box_of(region.contour());
        faults_t faults;
        for (int32_t i = 0; i < samples; ++i) {
            const mat__dpoint_t centre = {box.x_min + part() * static_cast<double>(width_of(box)),
                                          box.y_min + part() * static_cast<double>(height_of(box))};
            try_disc(centre, cover, faults);
        }
        return faults;
    }

    // Samples around the vertices, within a few radii and within many: that is where fills fail.
    faults_t bare_corners(const cover_t &cover, int32_t samples_per_vertex) {
        faults_t faults;
        each_poly(region.contour(), [&](const mat__cont_rec_t *poly, int32_t) {
            for (const mat__cont_rec_t &edge : edges_of(poly)) {
                for (int32_t i = 0; i < samples_per_vertex; ++i)
                    try_disc(to_dpoint(edge.e.seg.ps) + direction() * cover.radius * std::pow(32, part() * part()),
                             cover, faults);
            }
        });
        return faults;
    }

private:
    mat_clipper region;
    std::vector<mat__shape_t> strokes;
    mat_cell_table table;
    mat_ind_list found;
    std::mt19937 random{1};

    double part() { return static_cast<double>(random()) / 4294967296.0; }

    mat__dpoint_t direction() {
        const double angle = 2 * MAT_PI * part();
        return {std::cos(angle), std::sin(angle)};
    }

    bool holds(const mat__shape_t &shape) {
        bool touches = true;
        mat__clip_rel_t relation = MAT_CLIP_REL_OUTSIDE;
        return region.touches_boundary(shape, &touches) == 0 && !touches &&
               region.relation_of(shape.s.point, &relation) == 0 && relation == MAT_CLIP_REL_INSIDE;
    }

    bool is_covered(const mat__point_t &p, int32_t loss) {
        table.find(cells_of({p.x, p.y, p.x, p.y}), found);
        const mat__shape_t at = point(p);
        return std::any_of(found.begin(), found.end(), [&](int32_t i) {
            const auto stroke = thinned(strokes[i], loss);
            mat__dist_t dist = {};
            return stroke && mat__dist(&at, &*stroke, &dist, DIST_MODE_FULL) == 0 && dist.dist <= 0;
        });
    }

    void try_disc(const mat__dpoint_t &centre, const cover_t &cover, faults_t &faults) {
        if (!holds(circle(round_point(centre), cover.radius))) return;
        const mat__point_t p = round_point(centre + direction() * std::max(cover.radius - cover.margin, 0));
        faults.add(!is_covered(p, cover.loss), p);
    }
};

}  // namespace test
