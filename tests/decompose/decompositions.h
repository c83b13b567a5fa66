// The ways to decompose a region, for tests and benchmarks.
#pragma once

#include "mat/decompose.h"

namespace test {

struct decomposition_t {
    const char *name;
    int32_t (*run)(const mat__cont_rec_t *, mat__poly_list_t *);
    int32_t thickness;  // units by which the pieces may differ from the region
    double area_error;  // the same as a part of the area; 0 where the pieces overlap
};

inline const decomposition_t PLAIN = {
    "plain", [](auto *cont, auto *list) { return mat__decompose_controlled(cont, 0, 0, 0, 0, list); }, 200, 0.001};
inline const decomposition_t SELECTED = {
    "selected", [](auto *cont, auto *list) { return mat__decompose_controlled(cont, 0, 0, 1, 0, list); }, 3000, 0.001};
inline const decomposition_t MONOTONE = {
    "monotone", [](auto *cont, auto *list) { return mat__decompose_convex(cont, 8, 3, list); }, 2000, 0.01};
inline const decomposition_t GROWN = {
    "grown", [](auto *cont, auto *list) { return mat__decompose_controlled(cont, 20000, 0, 1, 800, list); }, 3000, 0};
inline const decomposition_t STROKED = {
    "stroked", [](auto *cont, auto *list) { return mat__decompose_overlap(cont, 10000, 800, list); }, 3000, 0};

inline const decomposition_t DECOMPOSITIONS[] = {PLAIN, SELECTED, MONOTONE, GROWN, STROKED};

}  // namespace test
