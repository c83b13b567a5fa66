// A small board: two signals in a ground plane that keeps clear of them. Prints what the library measures on it and
// draws it. Usage: demo PICTURE.svg
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "mat/cop.h"
#include "mat/dist.h"
#include "support/shapes_svg.h"

namespace {

constexpr double mm = 400000;  // board units
constexpr double clearance = 0.3 * mm;

int32_t units(double millimetres) {
    return static_cast<int32_t>(millimetres * mm);
}

mat__point_t at(double x, double y) {
    return {units(x), units(y)};
}

mat__width_t wide(double width) {
    return {MAT_CAP_ROUND, static_cast<uint32_t>(units(width / 2))};
}

mat__shape_t pad(mat__point_t centre, double diameter) {
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_CIRCLE;
    shape.s.circle = {centre, units(diameter / 2)};
    return shape;
}

mat__shape_t trace(mat__point_t from, mat__point_t to, double width) {
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_LINE;
    shape.s.line = {{from, to}, wide(width)};
    return shape;
}

// Counter-clockwise about the centre.
mat__shape_t bend(mat__point_t from, mat__point_t to, mat__point_t centre, double width) {
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_ARC;
    shape.s.arc = {from, to, centre, {}, wide(width)};
    return shape;
}

// The room that a shape needs about itself.
mat__shape_t with_clearance(mat__shape_t shape) {
    if (shape.type == MAT_SHAPE_CIRCLE) shape.s.circle.r += static_cast<int32_t>(clearance);
    if (shape.type == MAT_SHAPE_LINE) shape.s.line.w.r += static_cast<uint32_t>(clearance);
    if (shape.type == MAT_SHAPE_ARC) shape.s.arc.w.r += static_cast<uint32_t>(clearance);
    return shape;
}

void must_work(int32_t status, const char *what) {
    if (status == 0) return;
    std::fprintf(stderr, "demo: %s failed with status %d\n", what, status);
    std::exit(1);
}

mat__cont_rec_t *combined(std::vector<mat__cop_shape_t> operands) {
    mat__cont_rec_t *result = nullptr;
    must_work(mat__cop_do(operands.data(), static_cast<int32_t>(operands.size()), &result, nullptr), "mat__cop_do");
    return result;
}

// Prints a line about a region, which stands in the picture too.
void report(test::svg_drawing &picture, mat__point_t label_at, const char *name, const mat__cont_rec_t *cont) {
    int32_t holes = 0, islands = 0;
    double area = 0;
    must_work(mat__cont_holes_isls(cont, &holes, &islands, nullptr), "mat__cont_holes_isls");
    must_work(mat__cont_calc_area(cont, &area), "mat__cont_calc_area");
    char line[200];
    std::snprintf(line, sizeof line, "%s: %.2f mm2, islands: %d, holes: %d", name, area / mm / mm, islands, holes);
    std::puts(line);
    picture.label(label_at, line);
}

mat__shape_t as_shape(mat__cont_rec_t *cont) {
    mat__shape_t shape = {};
    shape.type = MAT_SHAPE_CONT;
    shape.s.cont = cont;
    return shape;
}

}  // namespace

int main(int argc, char **argv) {
    const std::string file = argc > 1 ? argv[1] : "demo.svg";

    mat__shape_t board = {};
    board.type = MAT_SHAPE_RECT;
    board.s.rect = {at(0, 0), units(40), units(24)};
    const std::vector<mat__shape_t> copper = {
        // one signal around the corner,
        pad(at(5, 5), 2.4), trace(at(5, 5), at(15, 5), 0.6), bend(at(15, 5), at(20, 10), at(15, 10), 0.6),
        trace(at(20, 10), at(20, 19), 0.6), pad(at(20, 19), 2.4),
        // the other one slanted, to a pad of two overlapping ones
        pad(at(27, 5), 2), trace(at(27, 5), at(35, 17), 0.8), pad(at(35, 17), 2), pad(at(34, 18), 2)};

    std::vector<mat__cop_shape_t> join, cut = {{board, MAT_COP_OP_UNION}};
    for (const mat__shape_t &shape : copper) {
        join.push_back({shape, MAT_COP_OP_UNION});
        cut.push_back({with_clearance(shape), MAT_COP_OP_DIFF});
    }
    mat__cont_rec_t *signals = combined(join);
    mat__cont_rec_t *plane = combined(cut);

    test::svg_drawing picture;
    picture.add(plane, "seagreen");
    picture.add(signals, "firebrick");
    report(picture, at(0, -1.5), "signals", signals);
    report(picture, at(0, -3), "plane", plane);

    const mat__shape_t signals_shape = as_shape(signals), plane_shape = as_shape(plane);
    int32_t gap = 0;
    must_work(mat__dist_dist(&signals_shape, &plane_shape, &gap), "mat__dist_dist");
    std::printf("closest to each other: %.4f mm\n", gap / mm);

    mat__cont_free(signals);
    mat__cont_free(plane);
    if (!picture.save(file)) {
        std::fprintf(stderr, "demo: can't write %s\n", file.c_str());
        return 1;
    }
    std::printf("picture: %s\n", file.c_str());
    return 0;
}
