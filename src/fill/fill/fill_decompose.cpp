// The decomposition of a contour into the pieces of its partition (see fill_partition.h). Horizontal cuts are sensitive
// to vertices at nearly one height, so a partition that fails is tried again on rotated copies.
#define MAT_MODULE "mat/mat_fill"
#include <cstdlib>

#include "contour/poly/poly_internal.h"
#include "fill/fill/fill_partition.h"
#include "kernel/base/config.h"
#include "kernel/base/failures.h"
#include "kernel/base/hole_index.h"
#include "kernel/base/progress.h"
#include "mat/cont.h"
#include "mat/cop.h"
#include "offset/vec/vec_offset_line.h"

namespace {

constexpr int32_t ATTEMPT_ANGLES[] = {0, 90, 180, 270, 45, 135, 30, 120};  // degrees
constexpr int32_t LEVELLING = 2032;       // units (0.2 mil); a cut so near to a hole's vertex would leave a sliver
constexpr double THINNING = 1000;         // units within which a segment adds nothing to the one before it
constexpr int32_t MIN_SIZE_DIVISOR = 16;  // Pieces up to this part of the resolution, the finest aperture, are dropped.

using pieces_t = mat_vector<mat_cont_holder>;

struct request_t {
    int32_t island_offset, hole_offset;
    bool controlled;
    const mat__fill_setup_t &setup;
};

// ---- One attempt ----

// Moves vertices between segments that lie just inside the top or the bottom of a hole to that level.
void level_vertices(mat_vector<mat__cont_rec_t> &edges, const mat_fill_levels_t &levels) {
    for (size_t i = 1; i + 1 < edges.size(); ++i) {
        if (!is_seg(edges[i - 1]) || !is_seg(edges[i])) continue;
        int32_t &y = edges[i].e.seg.ps.y;
        if (y < levels.top && y > int64_t{levels.top} - LEVELLING) {
            y = levels.top;
        } else if (y > levels.bottom && y < int64_t{levels.bottom} + LEVELLING) {
            y = levels.bottom;
        }
        edges[i - 1].e.seg.pe.y = y;
    }
}

int32_t copy_offset_poly(const mat__cont_rec_t *poly, const request_t &request, mat_fill_graph_t &graph) {
    mat_cont_holder offset_poly;
    if (const int32_t offset = is_island(poly) ? request.island_offset : request.hole_offset) {
        const auto resize = offset > 0 ? mat__poly_enlarge : mat__poly_shrink;
        TRY(resize(const_cast<mat__cont_rec_t *>(poly), offset, &offset_poly));
        if (!offset_poly) return 0;
        poly = offset_poly;
    }

    mat_vector<mat__cont_rec_t> edges(edges_of(poly).begin(), edges_of(poly).end());
    std::optional<mat_fill_levels_t> levels;
    if (request.controlled) {
        levels = {poly->e.poly.ytop, box_of(poly).y_min};
        if (!is_island(poly)) level_vertices(edges, *levels);
    }
    for (const mat__cont_rec_t &edge : edges)
        TRY(mat_fill_copy_edge(edge, levels, graph));
    return 0;
}

int32_t mat_fill_decompose_pieces(const mat__cont_rec_t *cont, const request_t &request, pieces_t &pieces) {
    mat_fill_graph_t graph;
    if (request.setup.use_2d_index) mat_cop_gcont_create_index(graph.g_cont, request.setup.index_2d_params);
    TRY(mat_polys_t{cont}.each([&](const mat__cont_rec_t *poly) { return copy_offset_poly(poly, request, graph); }));
    TRY(mat_fill_partition(graph, request.controlled));
    TRY(mat_fill_trace_pieces(graph, request.setup.resolution / MIN_SIZE_DIVISOR, pieces));

    for (mat_cont_holder &poly : pieces) {
        TRY(mat__poly_simplify(&poly));
        if (!request.controlled) continue;
        if (!SOFT_CHECK(((poly)->e.poly.flags.is_island))) return MAT_FILL_ERR_ARGUMENT;
        TRY(mat_fill_poly_drop_vertices(poly));
    }
    static const bool is_verbose = std::getenv("MAT_FILL_PRINT") != nullptr;
    if (is_verbose)
        vez__log_write_severity(0, " \n A total of %d polygons were generated \n", static_cast<int32_t>(pieces.size()));
    return 0;
}

// ---- All attempts ----

int32_t rotate(mat__cont_rec_t *cont, const mat__point_t &centre, int32_t degrees) {
    return mat__cont_rotate_fi(cont, &centre, degrees * MAT_PI / 180);
}

int32_t decompose_with_retries(const mat__cont_rec_t *contour, const request_t &request, pieces_t &pieces) {
    const mat__point_t centre = centre_of(box_of(contour));
    mat_progress progress("@$@#mat_fill@$@#GENERAL@$@#4650@$@#Decompose-Main", MAT_FILL_ERR_STOPPED);
    TRY(progress.open(1));
    for (const int32_t angle : ATTEMPT_ANGLES) {
        mat_cont_holder copy;
        if (angle != 0) {
            TRY(mat__cont_dup_fn(contour, &copy, MAT_MODULE, __LINE__));
            TRY(rotate(copy, centre, angle));
        }
        const int32_t status =
            progress.step(1, [&] { return mat_fill_decompose_pieces(copy ? copy.cont : contour, request, pieces); });
        if (status == 0) {
            for (mat_cont_holder &piece : pieces)
                TRY(angle == 0 ? 0 : rotate(piece, centre, 360 - angle));
            return progress.close();
        }
        if (mat_fill_is_final(status)) return status;
        pieces.clear();
    }
    mat_fill_dump(contour, request.setup);
    return progress.close();
}

int32_t hand_over(pieces_t &pieces, mat__fill_poly_list_t &list) {
    if (pieces.empty()) return 0;
    mat__cont_rec_t **polys = NEW_ARRAY(mat__cont_rec_t *, pieces.size());
    CHECK_ALLOC(IS_PTR(polys));
    std::ranges::transform(pieces, polys, &mat_cont_holder::release);
    list.polys = polys;
    list.num = list.num_alloc = static_cast<int32_t>(pieces.size());
    return 0;
}

}  // namespace

int32_t mat_fill_poly_drop_vertices(mat_cont_holder &poly) {
    const int32_t n = poly->e.poly.nedge;
    const mat__cont_rec_t *edges = edges_of(poly.cont).begin();
    auto is_dropped = [&](int32_t i) {
        if (i == 0 || i == n - 1 || !is_seg(edges[i - 1]) || !is_seg(edges[i])) return false;
        const mat__seg_t &before = edges[i - 1].e.seg;
        return dist_from_seg(to_dpoint(edges[i].e.seg.pe), to_dpoint(before.ps), to_dpoint(before.pe)) < THINNING;
    };

    mat_cont_holder thinned;
    TRY(mat__poly_create_fn(n + 2, &thinned, MAT_MODULE, __LINE__));
    for (int32_t i = 0; i < n; ++i) {
        mat__cont_rec_t edge = edges[i];
        if (!is_dropped(i)) TRY(mat_poly_add_edge_tie(&thinned, &edge));
    }
    TRY(mat__poly_close_round(thinned, 0));
    poly = std::move(thinned);
    return 0;
}

int32_t mat__fill_decompose(const mat__cont_rec_t *contour, int32_t island_offset, int32_t hole_offset,
                            mat__fill_poly_list_t *poly_list) {
    TRY(mat__fill_decompose_controlled(contour, island_offset, hole_offset, 0, poly_list));
    return 0;
}

int32_t mat__fill_decompose_controlled(const mat__cont_rec_t *contour, int32_t island_offset, int32_t hole_offset,
                                       uint8_t controlled, mat__fill_poly_list_t *poly_list) {
    CHECK(IS_PTR(poly_list));
    CHECK_AS(poly_list->num == 0 && poly_list->num_alloc == 0 && !poly_list->polys,
             "poly_list->num == 0 && poly_list->num_alloc == 0 && poly_list->polys == ((void *)0)");
    CHECK(IS_PTR(contour) && IS_CONT_OR_POLY(contour));

    poly_list->magic = MAT_FILL_POLY_LIST_MAGIC;
    return mat_no_throw(MAT_FILL_ERR_MEMORY, [&] {
        const mat_fill_configuration configuration;
        pieces_t pieces;
        TRY(decompose_with_retries(contour, {island_offset, hole_offset, controlled != 0, *fill_setup}, pieces));
        return hand_over(pieces, *poly_list);
    });
}

int32_t mat__fill_free_poly_list(mat__fill_poly_list_t *poly_list, uint8_t free_polys) {
    CHECK(IS_PTR(poly_list) && poly_list->magic == MAT_FILL_POLY_LIST_MAGIC);

    if (free_polys) {
        CHECK(poly_list->num == 0 || IS_PTR(poly_list->polys));
        for (int32_t i = 0; i < poly_list->num; ++i)
            TRY(mat__poly_free(std::exchange(poly_list->polys[i], nullptr)));
    }
    if (poly_list->polys) FREE_ARRAY(poly_list->polys);
    *poly_list = {MAT_FILL_POLY_LIST_MAGIC, nullptr, 0, 0};
    return 0;
}
