// Repaired copies of an island that could not be filled. Each of its polygons is repaired on its own.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_own.h"
#include "kernel/base/hole_index.h"
#include "kernel/base/progress.h"
#include "mat/cont.h"
#include "mat/poly.h"
#include "mat/vec.h"

namespace {

constexpr int32_t ISLAND_BAND = 100, HOLE_BAND = 200;  // units that cleaning takes off along the edges
constexpr double MAIN_PART = 0.95;                     // of its box, spanned by the part of a polygon that is kept
constexpr double OPENING = 2540;                       // units; parts narrower than twice this vanish

// A repair replaces an island polygon by another, or by null.
using repair_t = int32_t (*)(mat_cont_holder &poly, bool is_hole);

int32_t keep_poly(const mat__cont_rec_t *kept, mat_cont_holder &poly) {
    mat_cont_holder copy;
    if (kept) TRY(mat__cont_dup_fn(kept, &copy, MAT_MODULE, __LINE__));
    poly = std::move(copy);
    return 0;
}

mat_vector<const mat__cont_rec_t *> polys_in(const mat__cont_rec_t *cont) {
    mat_vector<const mat__cont_rec_t *> polys;
    if (cont) each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) { polys.push_back(poly); });
    return polys;
}

int32_t mat_fill_clean_poly(mat_cont_holder &poly, bool is_hole) {
    mat_operands operands;
    operands.add_borrowed(poly);
    for (const mat__cont_rec_t &edge : edges_of(poly.cont))
        operands.add(stroke_of(edge, width_of_stroke(is_hole ? HOLE_BAND : ISLAND_BAND)), MAT_COP_OP_DIFF);
    const mat_progress_freeze freeze;
    mat_cont_holder rest;
    TRY(operands.combine(rest));

    const auto parts = polys_in(rest);
    if (parts.empty()) return keep_poly(nullptr, poly);
    if (parts.size() == 1) {
        CHECK_AS(is_island(parts[0]), "((res_cont)->e.poly.flags.is_island)");
        return keep_poly(parts[0], poly);
    }
    const auto big = std::ranges::find_if(parts, [&](const mat__cont_rec_t *part) {
        return is_island(part) && area_of(box_of(part)) > MAIN_PART * area_of(box_of(poly.cont));
    });
    CHECK_AS(big != parts.end(), "big_ind >= 0");
    return keep_poly(*big, poly);
}

// A resize may give a contour or a bare polygon. This keeps its polygon, and fails softly unless there is just one.
int32_t keep_only_poly(const mat__cont_rec_t *resized, const char *check_text, mat_cont_holder &poly) {
    const auto parts = polys_in(resized);
    if (!SOFT_CHECK_AS(parts.size() == 1, check_text)) return MAT_FILL_ERR_ARGUMENT;
    return keep_poly(parts[0], poly);
}

// The morphological opening: a shrink, and a growth by the same distance.
int32_t open_poly(mat_cont_holder &poly, bool) {
    if (poly->e.poly.nedge == 1) return 0;
    mat_cont_holder shrunk, grown_again;
    TRY(mat__vec_resize_island_eqd(poly, -OPENING, 1, &shrunk));
    if (!shrunk) return keep_poly(nullptr, poly);
    TRY(keep_only_poly(shrunk, "((clean_poly)->e.hdr.nrec) == ((&clean_poly[2])->e.poly.nedge) + 2 + 2", poly));

    TRY(mat__vec_resize_island_eqd(poly, OPENING, 1, &grown_again));
    if (!SOFT_CHECK_AS(grown_again, "((ullong)(resize_cont) > 1000)")) return MAT_FILL_ERR_ARGUMENT;
    return keep_only_poly(grown_again, "((resize_cont)->e.hdr.nrec) == ((&resize_cont[2])->e.poly.nedge) + 2 + 2",
                          poly);
}

// Holes are repaired as islands and turned round again. An island that vanishes takes its holes with it.
int32_t repair_polys(const mat__cont_rec_t *island, repair_t repair, mat_cont_holder &result) {
    mat_cont_holder repaired;
    TRY(mat__cont_create_fn(rec_count(island), &repaired, MAT_MODULE, __LINE__));
    const auto sources = polys_in(island);
    for (const mat__cont_rec_t *source : sources) {
        const bool is_hole = source != sources.front();
        CHECK_AS(is_island(source) != is_hole,
                 is_hole ? "!((&cont[nr])->e.poly.flags.is_island)" : "((&cont[nr])->e.poly.flags.is_island)");
        mat_cont_holder poly;
        TRY(keep_poly(source, poly));
        if (is_hole) TRY(mat__poly_change_dir(poly));
        TRY(repair(poly, is_hole));
        if (!poly && !is_hole) break;
        if (!poly) continue;
        CHECK_AS(is_island(poly), "((&cont[nr])->e.poly.flags.is_island) == ((clean_poly)->e.poly.flags.is_island)");
        if (is_hole) TRY(mat__poly_change_dir(poly));
        TRY(mat__cont_add_phys_poly(poly, &repaired));
    }
    result = std::move(repaired);
    return 0;
}

}  // namespace

int32_t mat_fill_clean_cont(const mat__cont_rec_t *island, mat_cont_holder &result) {
    return repair_polys(island, mat_fill_clean_poly, result);
}

int32_t mat_fill_resize_cont(const mat__cont_rec_t *island, mat_cont_holder &result) {
    return repair_polys(island, open_poly, result);
}
