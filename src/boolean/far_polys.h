// Polygons of the first operand that no other operand comes near. They need no engine: a union or a difference leaves
// them as they are, an intersection removes them.
#pragma once

#include "kernel/base/check.h"
#include "kernel/base/memory.h"
#include "kernel/base/num.h"
#include "mat/cop.h"

// Cells over a contour's area. What lies beyond counts to the cells at the border.
struct mat_area_cells {
    double x0 = 0, y0 = 0, side = 1, per_unit = 1;
    int32_t nx = 1, ny = 1;

    mat_area_cells() = default;
    mat_area_cells(const mat__limits_t &area, double of_side)
        : x0(area.x_min), y0(area.y_min), side(of_side), per_unit(1 / of_side),
          nx(int32_t((double(area.x_max) - area.x_min) / side) + 1),
          ny(int32_t((double(area.y_max) - area.y_min) / side) + 1) {}

    struct range_t {
        int32_t x1, y1, x2, y2;
    };
    int32_t column(double x) const { return int32_t(std::clamp((x - x0) * per_unit, 0.0, nx - 1.0)); }
    int32_t row(double y) const { return int32_t(std::clamp((y - y0) * per_unit, 0.0, ny - 1.0)); }
    range_t range(double x_min, double y_min, double x_max, double y_max) const {
        return {column(x_min), row(y_min), column(x_max), row(y_max)};
    }
    template <class Visit>
    void each(const range_t &r, Visit visit) const {
        for (int32_t y = r.y1; y <= r.y2; ++y) {
            for (int32_t x = r.x1; x <= r.x2; ++x)
                visit(y * nx + x);
        }
    }
};

// The numbers of things by the cells under their boxes: those of cell i stand from first[i] to first[i + 1].
struct mat_cell_lists {
    mat_vector<int32_t> first, in;

    template <class RangeOf>
    void fill(const mat_area_cells &cells, int32_t count, RangeOf range_of) {
        first.assign(size_t(cells.nx) * cells.ny + 1, 0);
        for (int32_t k = 0; k < count; ++k)
            cells.each(range_of(k), [&](int32_t i) { ++first[i]; });
        int32_t sum = 0;
        for (int32_t &n : first)
            n = sum += n;
        in.resize(sum);
        for (int32_t k = 0; k < count; ++k)
            cells.each(range_of(k), [&](int32_t i) { in[--first[i]] = k; });
    }
};

struct mat_far_polys {
    struct poly_t {
        int32_t at;  // record of the first operand
        bool island;
    };
    mat_area_cells cells;
    mat_vector<poly_t> kept;  // they belong to the result as they are
    mat_cont_holder rest;     // the other polygons of the first operand, for the engine
};

// Parts the first operand. False when that isn't worth it, or the operands are not what they should be.
bool mat_cop_find_far(const mat__cop_shape_t *ops, int32_t count, const mat__cop_setup_t *setup, mat_far_polys &far);

// Adds the polygons that were kept to the result of the others. False when a hole's island can't be told.
bool mat_cop_add_far(const mat__cont_rec_t *first, const mat_far_polys &far, mat_cont_holder &result);

// A contour with room for so many records, to be filled with polygons. Throws when memory runs out.
mat__cont_rec_t *mat_cop_new_cont(int64_t nrec);
