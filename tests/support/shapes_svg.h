// Draws shapes and contours, arcs as true arcs, for a look at what a test or a program made.
#pragma once

#include <string>

#include "mat/cont.h"

namespace test {

struct svg_drawing {
    // Contours and areas are filled, with their holes open; strokes have their width. A colour is any that CSS knows.
    void add(const mat__shape_t &shape, const std::string &colour = "steelblue");
    void add(const mat__cont_rec_t *cont, const std::string &colour = "steelblue");

    std::string svg() const;
    bool save(const std::string &path) const;

private:
    void path(const std::string &d, const std::string &colour, bool filled, const mat__width_t *width = nullptr);
    std::string move_to(mat__point_t to, double reach = 0);
    std::string line_to(mat__point_t to, double reach = 0);
    std::string arc_to(const mat__curve_t &curve, double reach = 0);
    void grow(double x, double y, double reach);

    std::string drawn;  // elements in board units, y upwards
    double x_min = 1e300, y_min = 1e300, x_max = -1e300, y_max = -1e300;
};

}  // namespace test
