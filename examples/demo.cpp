// Takes a small board through the library, one function a step, and draws each step as a tile of one picture.
// Usage: demo PICTURE.svg
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

#include "mat/mat.h"
#include "svg.h"
#include "vez/lowlevel.h"

namespace {

// ---- Shapes in millimetres ----

constexpr double MM = 400000;  // board units

int32_t units(double millimetres) {
    return static_cast<int32_t>(std::lround(millimetres * MM));
}

mat__point_t at(double x, double y) {
    return {units(x), units(y)};
}

mat__width_t pen(double width) {
    return {MAT_CAP_ROUND, static_cast<uint32_t>(units(width / 2))};
}

mat__shape_t pad(mat__point_t centre, double diameter) {
    return {MAT_SHAPE_CIRCLE, {.circle = {centre, units(diameter / 2)}}};
}

mat__shape_t trace(mat__point_t from, mat__point_t to, double width) {
    return {MAT_SHAPE_LINE, {.line = {{from, to}, pen(width)}}};
}

// Counter-clockwise about the centre.
mat__shape_t bend(mat__point_t from, mat__point_t to, mat__point_t centre, double width) {
    return {MAT_SHAPE_ARC, {.arc = {from, to, centre, {}, pen(width)}}};
}

// ---- Statuses and owners ----

void must_work(int32_t status, const char *call) {
    if (status == 0) return;
    std::fprintf(stderr, "demo: %s failed with status %d\n", call, status);
    std::exit(1);
}
#define MUST(call) must_work(call, #call)

using contour = std::unique_ptr<mat__cont_rec_t, decltype([](mat__cont_rec_t *cont) { mat__cont_free(cont); })>;

mat__shape_t as_shape(mat__cont_rec_t *cont) {
    return {MAT_SHAPE_CONT, {.cont = cont}};
}

void free_array(void *array) {
    vez__mem_free(array, 1, __FILE__, __LINE__);
}

contour enlarged(const contour &cont, double by) {
    mat__cont_rec_t *copy = nullptr;
    uint8_t ok = 0;
    MUST(mat__cont_dup_fn(cont.get(), &copy, __FILE__, __LINE__));
    MUST(mat__cont_enlarge(&copy, units(by), &ok));
    return contour(copy);
}

// ---- The picture ----

std::FILE *picture = nullptr;
int32_t tiles = 0;

void open_picture(const char *file) {
    picture = std::fopen(file, "w");
    if (!picture) {
        std::fprintf(stderr, "demo: can't write %s\n", file);
        std::exit(1);
    }
    std::fputs("<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"1000\" height=\"950\" viewBox=\"-4 -28 140 133\">\n"
               "<rect x=\"-4\" y=\"-28\" width=\"140\" height=\"133\" fill=\"white\"/>\n",
               picture);
}

// Starts the next tile, and prints its caption. The picture's unit is a millimetre; a tile is drawn in board units.
template <class... Figures>
void next_tile(const char *format, Figures... figures) {
    char caption[100];
    std::snprintf(caption, sizeof caption, format, figures...);
    std::puts(caption);
    const int32_t x = tiles % 3 * 46, y = tiles / 3 * 33;
    if (tiles > 0) std::fputs("</g>\n", picture);
    std::fprintf(picture, "<text x=\"%d\" y=\"%d\" font-family=\"sans-serif\" font-size=\"2.8\">%s</text>\n", x, y + 4,
                 caption);
    std::fprintf(picture, "<g transform=\"translate(%d,%d) scale(%g,%g)\" ", x, y, 1 / MM, -1 / MM);
    std::fprintf(picture, "fill-rule=\"evenodd\" stroke-width=\"%d\">\n", units(0.2));
    ++tiles;
}

void close_picture() {
    std::fputs("</g>\n</svg>\n", picture);
    must_work(std::fclose(picture), "writing the picture");
}

// A region is tinted and has an outline, unless it is solid.
void draw(const mat__cont_rec_t *region, const char *colour, bool is_solid = false) {
    std::fprintf(picture, "<path fill=\"%s\" fill-opacity=\"%g\" stroke=\"%s\" d=\"", colour, is_solid ? 1 : 0.4,
                 is_solid ? "none" : colour);
    MUST(write_svg_path(picture, region));
    std::fputs("\"/>\n", picture);
}

void draw(const contour &region, const char *colour) {
    draw(region.get(), colour);
}

void draw(const mat__shape_t &shape, const char *colour) {
    mat__cont_rec_t *outline = nullptr;
    MUST(mat__cont_shape(&shape, &outline));
    draw(outline, colour, true);
    mat__cont_free(outline);
}

double area_of(const contour &cont) {
    double area = 0;
    MUST(mat__cont_calc_area(cont.get(), &area));
    return area / MM / MM;
}

// ---- The steps ----

// The edges of a drawing come in any order and direction, and their ends miss each other a little.
contour outline_from_loose_edges() {
    std::vector<mat__shape_t> edges = {trace(at(40, 20), at(40, 6), 0),
                                       trace(at(0, 0), at(30, 0.002), 0),
                                       trace(at(0, 24), at(36, 24), 0),
                                       trace(at(30, 6), at(40.002, 6), 0),
                                       bend(at(40, 20), at(36, 24), at(36, 20), 0),
                                       trace(at(0, 24), at(0, 0), 0),
                                       trace(at(30, 0), at(30, 6), 0)};
    mat__shape_t outline = {};
    MUST(mat__util_shapes_to_outline(edges.data(), static_cast<int32_t>(edges.size()), units(0.01), 0, 1, 0, &outline));
    contour board(outline.s.cont);
    next_tile("outline of %zu loose edges", edges.size());
    draw(board, "darkkhaki");
    return board;
}

// Two rows of pins, and a few vias.
std::vector<mat__point_t> holes() {
    std::vector<mat__point_t> centres = {at(26, 4), at(35, 19), at(34, 9), at(27, 20)};
    for (int32_t pin = 0; pin < 6; ++pin)
        centres.insert(centres.end(), {at(4 + 2.54 * pin, 5), at(4 + 2.54 * pin, 19)});
    return centres;
}

contour copper_united(const contour &board) {
    std::vector<mat__cop_shape_t> operands;
    for (const mat__point_t &centre : holes())
        operands.push_back({pad(centre, 1.6), MAT_COP_OP_UNION});
    for (const mat__shape_t &shape : {trace(at(16.7, 5), at(22, 5), 0.5), bend(at(22, 5), at(27, 10), at(22, 10), 0.5),
                                      trace(at(27, 10), at(27, 20), 0.5), trace(at(34, 9), at(35, 19), 0.8),
                                      trace(at(4, 5), at(4, 19), 0.5), trace(at(9.08, 5), at(14.16, 19), 0.5)})
        operands.push_back({shape, MAT_COP_OP_UNION});
    mat__cont_rec_t *united = nullptr;
    MUST(mat__cop_do(operands.data(), static_cast<int32_t>(operands.size()), &united, nullptr));
    contour copper(united);
    next_tile("%zu shapes united: %.1f mm2", operands.size(), area_of(copper));
    draw(board, "darkkhaki");
    draw(copper, "firebrick");
    return copper;
}

contour plane_cleared(const contour &board, const contour &copper) {
    mat__cont_rec_t *cleared = nullptr;
    MUST(mat__cop_diff(enlarged(board, -0.5).get(), enlarged(copper, 0.4).get(), &cleared, nullptr));
    contour plane(cleared);
    const mat__shape_t first = as_shape(copper.get()), second = as_shape(plane.get());
    int32_t gap = 0;
    MUST(mat__dist_dist(&first, &second, &gap));
    next_tile("plane, %.3f mm clear", gap / MM);
    draw(plane, "seagreen");
    draw(copper, "firebrick");
    return plane;
}

void necks_marked(contour &plane) {
    mat__sliver_param_t param = {
        MAT_SLIVER_FIND_BOTTLENECKS, MAT_SLIVER_DIFF_NET_IGNORE, units(0.3), units(1), units(1), 0, 0, 3};
    mat__sliver_list_t necks = {};
    mat__cont_rec_t *cont = plane.release();  // The search puts it into inherited order, which may move it.
    MUST(mat__sliver(&cont, 1, &param, nullptr, &necks));
    plane.reset(cont);
    next_tile("%d necks below 0.3 mm", necks.count);
    draw(plane, "seagreen");
    for (const mat__shape_t &neck : std::span(necks.arr, necks.count))
        draw(pad(neck.s.seg.ps, 1), "red");
    free_array(necks.arr);
    free_array(necks.dist);
}

void plane_filled(const contour &plane) {
    mat__fill_setup_t setup;
    mat__fill_lines_t strokes;
    MUST(mat__fill_default_setup(&setup, 1));
    setup.round = {units(0.15), units(1)};
    setup.allow_arcs = 1;
    MUST(mat__fill_construct(&strokes, 1000));
    MUST(mat__fill_contour(plane.get(), &strokes, &setup));
    next_tile("filled by %d strokes", strokes.num + strokes.num_arcs);
    for (const mat__fill_line_t &line : std::span(strokes.lines, strokes.num))
        draw({MAT_SHAPE_LINE, {.line = {{line.ps, line.pe}, line.w}}}, "#2e8b5740");
    for (const mat__arc_t &arc : std::span(strokes.arcs, strokes.num_arcs))
        draw({MAT_SHAPE_ARC, {.arc = arc}}, "#2e8b5740");
    mat__fill_destruct(&strokes);
}

void plane_dotted(const contour &plane) {
    mat__shape_t dot = pad(at(0, 0), 0.8);
    const mat__pat_t pattern = {&dot, 1, units(1.2), units(1.2)};
    mat__pat_const_t options = {};
    options.cont_margin = options.island_margin = MAT_PAT_NO_MARGIN + units(0.1);
    mat__shape_t *dots = nullptr, *borders = nullptr;  // Without a border width there are no borders.
    int32_t num_dots = 0, num_borders = 0;
    MUST(mat__pat(plane.get(), &pattern, &options, &dots, &num_dots, &borders, &num_borders, nullptr));
    next_tile("a pattern of %d dots", num_dots);
    draw(plane, "#2e8b5730");
    for (const mat__shape_t &shape : std::span(dots, num_dots))
        draw(shape, "seagreen");
    free_array(dots);
}

void plane_hatched(const contour &plane) {
    mat__shape_t cross[] = {trace(at(0, 0), at(1.6, 1.6), 0.25), trace(at(0, 1.6), at(1.6, 0), 0.25)};
    const mat__pat_t pattern = {cross, 2, units(1.6), units(1.6)};
    mat__pat_const_t options = {};
    options.cont_margin = options.island_margin = MAT_PAT_NO_MARGIN;
    options.cut_lines = 1;
    mat__shape_t *lines = nullptr, *borders = nullptr;
    int32_t num_lines = 0, num_borders = 0;
    MUST(mat__pat(plane.get(), &pattern, &options, &lines, &num_lines, &borders, &num_borders, nullptr));
    next_tile("a net of %d lines", num_lines);
    draw(plane, "#2e8b5730");
    for (const mat__shape_t &shape : std::span(lines, num_lines))
        draw(shape, "seagreen");
    free_array(lines);
}

void plane_decomposed(const contour &plane) {
    mat__fill_poly_list_t pieces = {};
    MUST(mat__fill_decompose(plane.get(), 0, 0, &pieces));
    next_tile("split into %d pieces", pieces.num);
    const char *const colours[] = {"seagreen", "steelblue", "goldenrod", "indianred"};
    for (int32_t i = 0; i < pieces.num; ++i)
        draw(pieces.polys[i], colours[i % 4]);
    mat__fill_free_poly_list(&pieces, 1);
}

void draw_path(const char *caption, const contour &board, const std::vector<mat__point_t> &path) {
    double length = 0;
    for (size_t i = 1; i < path.size(); ++i)
        length += std::hypot(path[i].x - path[i - 1].x, path[i].y - path[i - 1].y);
    next_tile(caption, length / MM);
    draw(board, "darkkhaki");
    for (size_t i = 0; i < path.size(); ++i) {
        if (i > 0) draw(trace(path[i - 1], path[i], 0.2), "navy");
        draw(pad(path[i], 0.9), "navy");
    }
}

void drill_path(const contour &board) {
    std::vector<mat__tsp_point_t> points;
    for (const mat__point_t &centre : holes())
        points.push_back({0, 0, 0, centre, 0});
    const mat__tsp_space_t machine = {1, {}, 1, 0, 1, 0};
    const mat__point_t anywhere = {MAT_TSP_NOT_GIVEN, MAT_TSP_NOT_GIVEN};
    const mat__tsp_constr_t constraints = {anywhere, anywhere, 0, units(0.025)};
    mat__tsp_route_t route = {};
    MUST(mat__tsp(&machine, points.data(), static_cast<int32_t>(points.size()), &constraints, 20, 0.001, &route));
    std::vector<mat__point_t> improved;
    for (const int32_t hole : std::span(route.rout, route.num))
        improved.push_back(points[hole].p);
    draw_path("drill path as given: %.0f mm", board, holes());
    draw_path("drill path improved: %.0f mm", board, improved);
    free_array(route.rout);
}

void barcode() {
    const mat__bar_param_t param = {MAT_BAR_CODE_39, units(12), MAT_BAR_SIZE_LABEL, units(40), 3, 1, 0};
    mat__shape_t *bars = nullptr, label;
    int32_t count = 0;
    MUST(mat__bar_create("REV-B", &param, &count, &bars, nullptr, &label));
    next_tile("barcode of %d bars", count);
    for (const mat__shape_t &bar : std::span(bars, count))
        draw(bar, "black");
    free_array(bars);
}

void panel(const contour &board) {
    constexpr double SCALE = 0.2;  // of the drawing
    const mat__place_border_t border = {{at(0, 0), units(200), units(120)}, nullptr, nullptr};
    const mat__place_consts_t consts = {1, 1, units(2), units(2), 0, 0, -1, 1, 1, 0};
    mat__place_pack_t *packs = nullptr;
    mat__place_sr_t *records = nullptr;
    int32_t num_packs = 0, num_records = 0, boards = 0;
    double utilisation = 0;
    MUST(mat__place(board.get(), &border, &consts, &packs, &num_packs, &records, &num_records, &utilisation));
    MUST(mat__place_n_shapes(records, num_records, packs, num_packs, &boards));
    next_tile("%d boards fill %.0f %% of a panel", boards, 100 * utilisation);
    draw({MAT_SHAPE_RECT, {.rect = {at(0, 0), units(200 * SCALE), units(120 * SCALE)}}}, "#eeeeee");
    for (const mat__place_sr_t &sr : std::span(records, num_records)) {
        for (int32_t k = 0; k < sr.nx * sr.ny; ++k) {
            mat__trans_t place = {};
            place.offset = {sr.x + k % sr.nx * sr.dx, sr.y + k / sr.nx * sr.dy};
            place.angle = sr.angle;
            mat__shape_t copy = as_shape(board.get());
            MUST(mat__trans_shape(&copy, &place));
            MUST(mat__cont_scale(&copy.s.cont, SCALE, SCALE, 0, 0));
            draw(contour(copy.s.cont), "darkkhaki");
        }
    }
    free_array(records);
}

}  // namespace

int main(int argc, char **argv) {
    const char *const file = argc > 1 ? argv[1] : "demo.svg";
    open_picture(file);
    const contour board = outline_from_loose_edges();
    const contour copper = copper_united(board);
    contour plane = plane_cleared(board, copper);
    necks_marked(plane);
    plane_filled(plane);
    plane_dotted(plane);
    plane_hatched(plane);
    plane_decomposed(plane);
    drill_path(board);
    barcode();
    panel(board);
    close_picture();
    std::printf("picture: %s\n", file);
    return 0;
}
