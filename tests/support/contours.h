// Contours as text, to write tests with and to read their failures:
//
//     0,0 0,90 90,90 90,0 | 30,30 60,30 60,60 30,60        a square with a square hole
//     100,0>0,0                                            a full circle about 0,0, clockwise
//     -50,0>0,0 50,0                                       its upper half, and the chord back
//
// Polygons are separated by |. Each edge stands as its start point; behind the start of an arc follow > (clockwise) or
// < and its centre. A clockwise polygon is an island, a counter-clockwise one a hole.
#pragma once

#include <string>
#include <vector>

#ifndef MAT_MODULE
#define MAT_MODULE "tests"
#endif
#include "kernel/base/holders.h"
#include "mat/cont.h"

namespace test {

// A contour, and a polygon alone: the caller's, freed with the holder. A text that makes none fails the test.
mat_cont_holder contour(const std::string &text);
mat_cont_holder polygon(const std::string &text);

// The polygons in record order, each from its lowest leftmost vertex on, so that texts of equal contours are equal.
std::string text_of(const mat__cont_rec_t *cont);

// Texts of a clockwise and a counter-clockwise square with its lower left corner at x, y.
std::string square(int32_t x, int32_t y, int32_t side);
std::string hole(int32_t x, int32_t y, int32_t side);

// The text of a contour from those of its polygons.
std::string all(const std::vector<std::string> &polys);

mat_cont_holder copy_of(const mat__cont_rec_t *cont);

// The link count of a contour's memory block.
int32_t links(const mat__cont_rec_t *cont);

// Every word of every record, a line each.
std::string records_of(const mat__cont_rec_t *cont);

// Of a contour or of a polygon alone.
double area_of(const mat__cont_rec_t *cont);

}  // namespace test
