// Decomposes a region island by island.
//
// Horizontal cuts can fail where edges nearly coincide or nearly run along a cut. Such an accident depends on the
// direction, so the island is rotated and tried again. An island that fails in all directions, or has very many edges,
// is divided into three overlapping vertical strips, each of which is treated as a region of its own.
#define MAT_MODULE "mat/mat_decompose"
#include "contour/poly/poly_internal.h"
#include "decompose/dcont/dcont.h"
#include "decompose/decompose/decompose_internal.h"
#include "kernel/base/progress.h"
#include "mat/cont.h"
#include "mat/cop.h"
#include "mat/poly.h"

namespace {

constexpr const char *ISLANDS_TEXT = "@$@#mat_decompose@$@#GENERAL@$@#588@$@#Decompose Break islands";
constexpr const char *SUBDIVIDE_TEXT = "@$@#mat_decompose@$@#GENERAL@$@#728@$@#Subdivide island";
constexpr const char *MAIN_TEXT = "@$@#mat_decompose@$@#GENERAL@$@#848@$@#Decompose-Main";

constexpr int32_t ANGLES[] = {0, 90, 30, 45, 60, 120, 135, 150};     // degrees, in the order of the tries
constexpr int32_t MAX_RECORDS = 5000, MAX_RECORDS_SELECTED = 25000;  // An island of so many is subdivided at once.
constexpr int32_t SIMPLE_RECORDS = 12;                               // Strips are no simpler than an island of so few.
constexpr int32_t STRIPS = 3;
constexpr double MIN_AREA = 1;  // square units; less is a piece that has collapsed to a line

// ---- Rotations ----

int32_t mat_decompose_convex_dcont(const mat__cont_rec_t *island, int32_t max_edges, mat_pieces_t &pieces) {
    mat_dcont_holder dcont;
    TRY(mat_dcont_create(dcont.dcd));
    TRY(mat_dcont_add_contour(island, dcont.dcd));
    TRY(mat_dcont_split_curves(dcont.dcd));
    TRY(mat_dcont_cut(dcont.dcd, true));
    TRY(mat_dcont_split_polys(dcont.dcd, max_edges));
    return mat_dcont_get_polys(dcont.dcd, pieces);
}

int32_t cut_island(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup, mat_pieces_t &pieces) {
    if (setup.mode == mat_decompose_mode_t::MONOTONE)
        return mat_decompose_convex_dcont(island, setup.max_edges, pieces);
    return mat_decompose_partition(island, setup, pieces);
}

bool encloses_area(const mat__cont_rec_t *piece) {
    double area;
    return mat__poly_calc_area(piece, &area) != 0 || std::fabs(area) >= MIN_AREA;
}

int32_t mat_decompose_main(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup, mat_pieces_t &pieces) {
    const mat__point_t centre = centre_of(box_of(island));
    mat_progress progress(MAIN_TEXT, MAT_DECOMPOSE_ERR_STOPPED);
    TRY(progress.open(1));

    int32_t failure = 0;
    for (const int32_t angle : ANGLES) {
        mat_cont_holder rotated;
        if (angle != 0) {
            TRY(mat__cont_dup_fn(island, &rotated, MAT_MODULE, __LINE__));
            TRY(mat__cont_rotate_fi(rotated, &centre, angle * MAT_PI / 180));
        }
        mat_pieces_t found;
        failure = progress.step(1, [&] { return cut_island(angle != 0 ? rotated.cont : island, setup, found); });
        if (failure == MAT_DECOMPOSE_ERR_STOPPED) break;
        if (failure) continue;

        for (mat_cont_holder &piece : found) {
            if (angle != 0) TRY(mat__cont_rotate_fi(piece, &centre, (360 - angle) * MAT_PI / 180));
            if (encloses_area(piece)) pieces.push_back(std::move(piece));
        }
        return progress.close();
    }
    return failure;
}

// ---- Strips ----

// The strips of a narrower island would be about as wide as the island, and the subdivision would not end.
bool can_subdivide(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup) {
    return width_of(box_of(island)) > STRIPS * (2 * int64_t{setup.strip_overlap} + 1);
}

mat__limits_t strip_of(const mat__limits_t &box, int32_t number, int32_t overlap) {
    const int64_t third = width_of(box) / STRIPS, left = box.x_min + number * third;
    mat__limits_t strip = grown_box({sat_i32(left), box.y_min, sat_i32(left + third), box.y_max}, overlap);

    // A tiny overlap does not make up for the remainder of the division.
    if (number == STRIPS - 1) strip.x_max = std::max(strip.x_max, box.x_max);
    return strip;
}

int32_t clip_to_box(const mat__cont_rec_t *island, const mat__limits_t &box, mat_cont_holder &part) {
    mat__cont_rec_t sides[] = {seg_rec({box.x_min, box.y_min}, {}), seg_rec({box.x_min, box.y_max}, {}),
                               seg_rec({box.x_max, box.y_max}, {}), seg_rec({box.x_max, box.y_min}, {})};
    mat_cont_holder rectangle;
    TRY(mat_poly_from_edges(sides, 4, &rectangle));
    mat__cop_setup_t exact;
    TRY(mat__cop_default_setup(&exact));
    exact.prec_a = exact.prec_b = 0;
    mat__cop_shape_t operands[] = {{cont_shape(island), MAT_COP_OP_UNION},
                                   {cont_shape(rectangle), MAT_COP_OP_INTERSECT}};
    return mat__cop_do(operands, 2, &part, &exact);
}

int32_t decompose_strip(const mat__cont_rec_t *island, int32_t number, const mat__decompose_setup_t &setup,
                        mat_pieces_t &pieces) {
    mat_cont_holder part;
    TRY(clip_to_box(island, strip_of(box_of(island), number, setup.strip_overlap), part));
    if (is_void(part)) return 0;

    TRY(mat__cont_make_inh(&part));
    if (IS_CONT(part.cont)) TRY(mat_dcont_fix_bad_holes(part));
    return mat_decompose_break_islands(part, setup, pieces);
}

int32_t mat_decompose_subdivide(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup,
                                mat_pieces_t &pieces) {
    mat_progress progress(SUBDIVIDE_TEXT, MAT_DECOMPOSE_ERR_STOPPED);
    TRY(progress.open(STRIPS));
    for (int32_t number = 0; number < STRIPS; ++number)
        TRY(progress.step(1, [&] { return decompose_strip(island, number, setup, pieces); }));
    return progress.close();
}

// ---- Islands ----

int32_t mat_decompose_island(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup, mat_pieces_t &pieces) {
    if (!can_subdivide(island, setup)) return mat_decompose_main(island, setup, pieces);

    const int32_t records = rec_count(island);
    if (records < (setup.selected() ? MAX_RECORDS_SELECTED : MAX_RECORDS)) {
        const size_t before = pieces.size();
        const int32_t status = mat_decompose_main(island, setup, pieces);
        const bool is_accident = status == MAT_DECOMPOSE_ERR_ARGUMENT || status == MAT_POLY_ERR_ARGUMENT;
        if (!is_accident || records <= SIMPLE_RECORDS) return status;
        pieces.resize(before);
    }
    return mat_decompose_subdivide(island, setup, pieces);
}

}  // namespace

int32_t mat_decompose_break_islands(mat__cont_rec_t *cont, const mat__decompose_setup_t &setup, mat_pieces_t &pieces) {
    if (is_void(cont)) return 0;
    uint32_t islands;
    TRY(mat__cont_get_nislands(cont, &islands));
    if (islands < 2) return mat_decompose_island(cont, setup, pieces);

    mat_progress progress(ISLANDS_TEXT, MAT_DECOMPOSE_ERR_STOPPED);
    TRY(progress.open(islands));
    for (uint32_t n = 0; n < islands; ++n) {
        mat_cont_holder island;
        TRY(mat__cont_get_island(cont, static_cast<int32_t>(n), &island));
        TRY(progress.step(1, [&] { return mat_decompose_island(island, setup, pieces); }));
    }
    return progress.close();
}

int32_t mat_decompose_partition(const mat__cont_rec_t *island, const mat__decompose_setup_t &setup,
                                mat_pieces_t &pieces) {
    mat_partition_graph_t graph;
    TRY(mat_decompose_copy_to_graph(island, setup.selected(), graph));
    TRY(mat_decompose_cut_all(graph, setup));
    TRY(mat_decompose_create_pieces(graph, setup.selected(), pieces));
    for (const mat__fill_line_t &stroke : std::span(graph.strokes.lines, static_cast<size_t>(graph.strokes.num))) {
        const mat__line_t line = {{stroke.ps, stroke.pe}, stroke.w};
        TRY(mat__cont_line(&line, &pieces.emplace_back()));
    }
    return 0;
}
