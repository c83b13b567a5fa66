// A host that loads the library, and calls it again while the process exits. Its exit handler runs after the
// destructors of all that the library keeps from call to call.

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <initializer_list>

#include "exports/all_headers.inc"
#include "vez/lowlevel.h"

namespace {

void *library;

template <class Function>
Function *function(const char *name) {
    return reinterpret_cast<Function *>(dlsym(library, name));
}
#define CALL(name) function<decltype(name)>(#name)

mat__shape_t circle(int32_t x, int32_t y, int32_t r) {
    mat__shape_t shape = {MAT_SHAPE_CIRCLE, {}};
    shape.s.circle = {{x, y}, r};
    return shape;
}

// Work that uses the kept arrays: a plane with an index of its holes, distances, intersections, a union and a setting.
double results() {
    constexpr int32_t STEP = 200000;
    const mat__limits_t box = {0, 0, 9 * STEP, 9 * STEP};
    mat__shape_t plane = {MAT_SHAPE_CONT, {}}, arc = {MAT_SHAPE_ARC, {}};
    mat__cont_rec_t *square = nullptr, *sum = nullptr;
    CALL(mat__cont_limits2poly)(&box, &square);
    CALL(mat__cont_add_phys_cont)(square, &plane.s.cont);
    CALL(mat__cont_make_inh)(&plane.s.cont);
    for (int32_t i = 0; i < 64; ++i) {
        const mat__shape_t hole = circle(STEP * (1 + i % 8), STEP * (1 + i / 8), 50000);
        CALL(mat__cont_add_hole)(&plane.s.cont, &hole);
    }
    mat__cont_rec_t *indexed = nullptr;
    CALL(mat__cont_add_phys_cont)(plane.s.cont, &indexed);
    CALL(mat__cont_make_inh)(&indexed);
    CALL(mat__cont_free)(plane.s.cont);
    plane.s.cont = indexed;

    const mat__shape_t pad = circle(3 * STEP / 2, 3 * STEP / 2, 10000);
    mat__dist_t dist = {};
    CALL(mat__dist)(&plane, &pad, &dist, DIST_MODE_FULL);

    mat__ip_t points = {};
    arc.s.arc = {{0, STEP}, {STEP, 0}, {0, 0}, {1, 0, 0}, {MAT_CAP_ROUND, 9000}};
    mat__shape_t other_arc = arc;
    other_arc.s.arc.flags.cw = 0;
    CALL(mat__int_construct)(&points, 100);
    CALL(mat__int)(&arc, &other_arc, &points, 0);
    CALL(mat__int)(&plane, &plane, &points, 1);

    double area = 0, setting = 0;
    uint8_t is_set = 0;
    CALL(mat__cop_union)(plane.s.cont, square, &sum, nullptr);
    CALL(mat__cont_calc_area)(sum, &area);
    CALL(vez__cfg_get)("kept", &setting, &is_set);
    const double result = dist.dist + points.num + area + setting;
    CALL(mat__int_destruct)(&points);
    for (mat__cont_rec_t *cont : {square, indexed, sum})
        CALL(mat__cont_free)(cont);
    return result;
}

double expected;

void call_again() {
    const double result = results();
    if (result == expected) return;
    std::printf("%.17g while the process exits, %.17g before\n", result, expected);
    std::fflush(stdout);
    std::_Exit(1);
}

}  // namespace

int main(int argc, char **argv) {
    std::atexit(call_again);
    library = argc == 2 ? dlopen(argv[1], RTLD_LAZY) : nullptr;
    if (!library) {
        std::printf("usage: exit_calls LIBRARY\n%s\n", argc == 2 ? dlerror() : "");
        std::_Exit(2);
    }
    CALL(vez__cfg_set)("kept", 0.5);
    expected = results();
    std::printf("%.17g\n", expected);
    return 0;
}
