// Which of the loops that are cut off the raw offset line belong to the result, and the result made of them.
//
//     the source moves   loop that runs like the source        loop that runs the other way
//     outward            the outline, if it holds the source   a closed pocket, if it lies beside the source
//     inward             a piece, if it lies in the source     never
//
// With the default corners a loop must also keep most of the distance from the source. The loop that holds the start of
// the line is exempt, since dropping it would lose the outline itself. It can be wrong all the same, so the finished
// result is measured against the source once more (vec_offset_clearance.cpp).
#define MAT_MODULE "mat/mat_vec"
#include "offset/vec/vec_offset.h"

#include "contour/poly/poly_internal.h"
#include "mat/dist.h"
#include "mat/query.h"

namespace {

using edge_t = mat__cont_rec_t;

// ---- Single loops ----

// Trims the overhanging ends of a loop to their crossing. Where the ends meet already, another crossing belongs to a
// hairline that hangs on the loop.
int32_t mat_vec_loop_close_at_crossing(mat__vec_offset_line_t &loop, int32_t shortest, mat__ip_t &scratch) {
    if (loop.size() < 2) {
        loop.clear();
        return 0;
    }
    if (same_point(end_of(loop.back()), start_of(loop.front()))) return 0;
    const mat__limits_t around_last = grown_box(close_box(loop.back()), MAT_VEC_CROSSING_SLACK);
    mat_vec_crossing_t crossing;
    size_t first = loop.size() - 1;
    while (first > 0 && !crossing) {
        const edge_t &record = loop[--first];
        if (boxes_meet(around_last, close_box(record))) TRY(mat_vec_edge_cross(loop.back(), record, scratch, crossing));
    }
    const mat__point_t point = crossing.value_or(start_of(loop.front()));
    loop.erase(loop.begin(), loop.begin() + static_cast<ptrdiff_t>(first));
    TRY(trim_start(loop.front(), point, shortest));
    return trim_end(loop.back(), point, shortest);
}

// Whether a loop can bound an area. Two records cannot when one runs back along the other.
bool mat_vec_loop_is_proper(const mat__vec_offset_line_t &loop, int32_t shortest) {
    if (loop.size() != 2) return loop.size() > 2 || (loop.size() == 1 && is_arc(loop[0]));
    if (is_seg(loop[0]) != is_seg(loop[1])) return true;
    if (is_seg(loop[0])) return std::fabs(cross(chord_of(loop[0]), chord_of(loop[1]))) > shortest;

    const mat__curve_t &a = loop[0].e.curve, &b = loop[1].e.curve;
    const bool on_one_circle = std::fabs(point_dist(a.pe, a.pc) - point_dist(b.pe, b.pc)) <= shortest &&
                               chebyshev_dist(a.pc, b.pc) < MAT_VEC_JOINT_TOL;
    return !on_one_circle || a.flags.cw == b.flags.cw;
}

// ---- A loop against the source ----

// Which of the source (1) and a polygon (2) lies in the other. Their outlines are apart, so one point decides.
int32_t inclusion_of(mat_vec_offset_t &offset, const edge_t *poly, int32_t &inclusion) {
    const edge_t *source = offset.poly;
    int32_t holds_source = 0, is_in_source = 0;
    if (box_holds(box_of(poly), box_of(source))) {
        TRY(mat__query_point_in_cont_poly(poly, &start_of(source[2]), &holds_source));
    } else if (box_holds(box_of(source), box_of(poly))) {
        TRY(mat_vec_source_holds(offset, start_of(poly[2]), is_in_source));
    }
    inclusion = holds_source ? MAT_DIST_INC_1_IN_2 : is_in_source ? MAT_DIST_INC_2_IN_1 : MAT_DIST_INC_NONE;
    return 0;
}

int32_t mat_vec_loop_check(mat_vec_offset_t &offset, const mat__vec_offset_line_t &loop, bool &ok) {
    ok = false;
    mat_cont_holder poly;
    if (loop.size() >= 2) TRY(mat_vec_loop_to_poly(loop, offset.tol.shortest, poly));
    const bool is_like_source = poly && is_island(poly) == offset.source_is_island;
    if (!poly || (!offset.moves_outward() && !is_like_source)) return 0;
    const int32_t wanted = !offset.moves_outward() ? MAT_DIST_INC_2_IN_1
                           : is_like_source        ? MAT_DIST_INC_1_IN_2
                                                   : MAT_DIST_INC_NONE;
    if (wanted == MAT_DIST_INC_1_IN_2 && !box_holds(box_of(poly), box_of(offset.poly))) return 0;

    bool is_clear;
    TRY(mat_vec_poly_keeps_clear(offset, poly, offset.has_long_mitres() ? mat_vec_loop_clearance(offset) : 1,
                                 is_clear));
    if (!is_clear && offset.has_long_mitres()) return 0;

    int32_t inclusion = MAT_DIST_INC_NONE;
    if (is_clear) TRY(inclusion_of(offset, poly, inclusion));
    ok = inclusion == wanted;
    return 0;
}

// ---- The result ----

// The polygons of the result so far.
class collected_polys_t {
public:
    void add(mat_cont_holder poly) {
        boxes.push(box_of(poly));
        polys.push_back(std::move(poly));
    }

    // How they (1) lie to another polygon (2). Those whose boxes it does not meet have no say.
    int32_t relate(const edge_t *poly, mat__dist_t &relation) const {
        mat_cont_holder nearby;
        int32_t status = 0;
        boxes.search_backward(box_of(poly), [&](size_t i) {
            status = mat__cont_add_phys_cont(polys[i], &nearby);
            return status == 0;
        });
        if (status || !nearby) return status;
        const mat__shape_t earlier = cont_shape(nearby), later = cont_shape(poly);
        return mat__dist(&earlier, &later, &relation, DIST_MODE_INT_ONLY);
    }

    // Hands out the polygon when there is only one.
    bool take_only(mat_cont_holder &poly) {
        if (polys.size() != 1) return false;
        poly = std::move(polys[0]);
        return true;
    }

    int32_t to_cont(mat_cont_holder &cont) const {
        int64_t nrec = 2;
        for (const mat_cont_holder &poly : polys)
            nrec += rec_count(poly);
        TRY(mat__cont_create_fn(sat_i32(nrec), &cont, MAT_MODULE, __LINE__));
        for (const mat_cont_holder &poly : polys)
            TRY(mat__cont_add_phys_poly(poly, &cont));
        return 0;
    }

private:
    mat_vector<mat_cont_holder> polys;
    mat_vec_box_stack boxes;
};

// The loops that run like the source, as they are. One that moved outward must span the source as well: a scrap that
// was cut off after it must not take its place.
int32_t loops_like_source(mat_vec_offset_t &offset, mat_cont_holder &result) {
    const mat__limits_t allowed = grown_box(offset.expected, 2 * offset.tol.shortest);
    collected_polys_t collected;
    for (const mat__vec_offset_line_t &loop : offset.loops) {
        mat_cont_holder poly;
        TRY(mat_vec_loop_to_poly(loop, offset.tol.shortest, poly));
        const bool is_like_source = poly && is_island(poly) == offset.source_is_island;
        if (is_like_source && box_holds(allowed, box_of(poly)) &&
            (!offset.moves_outward() || box_holds(box_of(poly), box_of(offset.poly)))) {
            collected.add(std::move(poly));
        } else {
            TRY(mat_vec_loop_dropped(offset, loop));
        }
    }
    return collected.take_only(result) ? 0 : collected.to_cont(result);
}

int32_t all_loops(mat_vec_offset_t &offset, mat_cont_holder &result) {
    const mat__limits_t allowed = grown_box(offset.expected, offset.tol.shortest);
    collected_polys_t collected;
    bool islands_cross = false;
    for (const mat__vec_offset_line_t &loop : offset.loops) {
        mat_cont_holder poly;
        TRY(mat_vec_loop_to_poly(loop, offset.tol.shortest, poly));
        const bool is_like_source = poly && is_island(poly) == offset.source_is_island;
        const bool is_stray = is_like_source && !box_holds(allowed, box_of(poly));
        // A spike can also make an outline pass for a hole.
        if (is_stray || !is_like_source) TRY(mat_vec_loop_dropped(offset, loop));
        if (!poly || is_stray) continue;
        if (!is_like_source) mat_vec_note_loop(offset, loop, false);

        mat__dist_t relation = {};
        if (offset.source_is_island && is_island(poly)) TRY(collected.relate(poly, relation));
        if (relation.inclusion == MAT_DIST_INC_2_IN_1) continue;
        islands_cross = islands_cross || relation.intersect;

        // A polygon that cannot be simplified is taken as it is.
        const int32_t status = mat__poly_simplify_dev_based(&poly, MAT_VEC_SIMPLIFY_DEV);
        if (mat_is_out_of_memory(status)) return status;
        collected.add(std::move(poly));
    }
    TRY(collected.to_cont(result));
    return islands_cross ? mat_vec_normalize_offset(result, true, offset.has_long_mitres()) : 0;
}

}  // namespace

int32_t mat_vec_source_holds(mat_vec_offset_t &offset, const mat__point_t &point, int32_t &holds) {
    if (!offset.source_bands) offset.source_bands.emplace(offset.poly.cont);
    return offset.source_bands->holds(point, &holds);
}

int32_t mat_vec_loop_to_poly(const mat__vec_offset_line_t &loop, int32_t shortest, mat_cont_holder &poly) {
    poly.reset();
    if (!mat_vec_loop_is_proper(loop, shortest)) return 0;

    mat__vec_offset_line_t edges = loop;  // Building a polygon overwrites the ends of the edges.
    TRY(mat_poly_from_edges(edges.data(), static_cast<int32_t>(edges.size()), &poly));
    uint8_t is_invisible;
    TRY(mat__poly_invisible(poly, shortest, &is_invisible));
    if (is_invisible) poly.reset();
    return 0;
}

int32_t mat_vec_loops_add(mat_vec_offset_t &offset, mat__vec_offset_line_t &loop, bool force) {
    if (loop.empty()) return 0;
    TRY(mat_vec_loop_close_at_crossing(loop, offset.tol.shortest, *offset.points));
    return mat_vec_loops_add_closed(offset, loop, force);
}

int32_t mat_vec_loops_add_closed(mat_vec_offset_t &offset, const mat__vec_offset_line_t &loop, bool force) {
    bool ok = force && offset.trusts_start;
    if (!ok) TRY(mat_vec_loop_check(offset, loop, ok));
    if (!ok) return mat_vec_loop_dropped(offset, loop);
    offset.loops.push_back(loop);
    return 0;
}

int32_t mat_vec_loops_to_cont(mat_vec_offset_t &offset, mat_cont_holder &result) {
    result.reset();
    if (std::ranges::all_of(offset.loops, &mat__vec_offset_line_t::empty)) return 0;
    return offset.single_loop ? loops_like_source(offset, result) : all_loops(offset, result);
}

int32_t mat_vec_keep_largest_poly(mat_cont_holder &cont) {
    if (!IS_CONT(cont)) return 0;
    const mat__cont_rec_t *largest = nullptr;
    double largest_area = 0;
    each_poly(cont.cont, [&](const mat__cont_rec_t *poly, int32_t) {
        double area = 0;
        if (mat__poly_calc_area(poly, &area) != 0 || std::fabs(area) <= largest_area) return;
        largest = poly;
        largest_area = std::fabs(area);
    });
    mat_cont_holder copy;
    if (largest) TRY(mat__cont_dup_fn(largest, &copy, MAT_MODULE, __LINE__));
    cont = std::move(copy);
    return 0;
}
