/*
 * The fill: its records and stages. It uses the boolean engine through quelm__mat_dcop_do alone.
 *
 *     quelm_fill_offset.cpp     regions shrunk, and subtracted after growing
 *     quelm_fill_strokes.cpp    the outline of a region as strokes
 *     quelm_fill.cpp            the choice of apertures and of the regions that each one fills
 *
 * All of it throws Failure or std::bad_alloc; quelm__mat_fill_contour turns them into a status.
 */
#pragma once

#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "quelm/quelm.h"

namespace quelm::fill {

struct Failure {
    int32_t status;
};

enum RecordType : uint32_t {
    HDR_RECORD = 0,
    POLY_RECORD = 1,
    LIM_RECORD = 2,
    SEG_RECORD = 3,
    CURVE_RECORD = 4
};

enum ShapeType : uint32_t {
    LINE_SHAPE = 8,
    ARC_SHAPE = 128,
    CONT_SHAPE = 512
};

// ---- Geometry ----

struct Vec {
    double x, y;

    Vec operator+(Vec v) const { return {x + v.x, y + v.y}; }
    Vec operator-(Vec v) const { return {x - v.x, y - v.y}; }
    Vec operator*(double k) const { return {x * k, y * k}; }
    double dot(Vec v) const { return x * v.x + y * v.y; }
    double cross(Vec v) const { return x * v.y - y * v.x; }
    double length() const { return std::sqrt(dot(*this)); }
    Vec turned_left() const { return {-y, x}; }
};

// Rounds half away from zero; fails beyond the range of coordinates.
mat__qpoint_t rounded(Vec p);

// A segment or an arc from a to b. The region lies on its right.
struct Edge {
    Vec a, b;
    Vec centre = {0, 0};
    double sweep = 0;  // radians, counter-clockwise above 0; 0 for a segment

    bool is_arc() const { return sweep != 0; }
    double radius() const { return (a - centre).length(); }
    double length() const { return is_arc() ? radius() * std::fabs(sweep) : (b - a).length(); }

    // The point of an arc after a fraction of its sweep.
    Vec point_at(double fraction) const {
        const Vec start = a - centre;
        return centre + start * std::cos(sweep * fraction) + start.turned_left() * std::sin(sweep * fraction);
    }
};

// ---- Regions ----

struct Loop {
    std::vector<Edge> edges;  // never empty, and none of them without length
    bool is_island;
    double breadth;  // the smaller side of its bounding box
};

// Loops that do not cross: clockwise islands and counter-clockwise holes.
using Region = std::vector<Loop>;

// The region of a caller's contour, whose polygons may stand in any order and may cross.
Region region_of(const mat__qcont_rec_t *cont);

// The points of the region that lie at least `distance` from its boundary.
Region shrunk(const Region &region, double distance);

// The points of `region` that lie at least `distance` from `other`.
Region clear_of(const Region &region, const Region &other, double distance);

// ---- Strokes ----

struct Pen {
    int32_t radius;
    double accuracy;  // a stroke's centre line keeps within 3/4 of this from the outline that it follows
    bool allow_arcs;
};

void stroke_outline(const Region &region, const Pen &pen, std::vector<mat__qshape_t> &strokes);

}  // namespace quelm::fill
