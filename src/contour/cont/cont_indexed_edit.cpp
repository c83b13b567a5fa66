// Edits of planes: one large island with thousands of holes and a hole index. A shape is joined to the few holes that
// it touches, the island's outline is exchanged in place, and nothing else is read.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"
#include "kernel/base/shapes.h"
#include "mat/cont_offset.h"
#include "mat/cop.h"
#include "mat/dist.h"
#include "mat/int.h"
#include "mat/poly.h"
#include "mat/trans.h"
#include "vez/midlevel.h"

namespace {

constexpr int32_t ISLAND = 2;  // the record at which the plane's own island begins

// Measures with a bound of one unit, which is enough to decide whether two shapes touch.
int32_t relate(const mat__shape_t &shape1, const mat__shape_t &shape2, mat__dist_t &dist) {
    dist = {};
    dist.dist = 1;
    TRY(mat__dist(&shape1, &shape2, &dist, DIST_MODE_BOUNDED));
    return 0;
}

// ---- Holes that touch a shape ----

int32_t count_intersections(const mat__shape_t &shape1, const mat__shape_t &shape2, int32_t &count) {
    static mat_ip_holder kept;
    mat__ip_t *ip;
    TRY(kept.ready(100, &ip));
    TRY(mat__int(&shape1, &shape2, ip, 0));
    count = ip->num;
    return 0;
}

enum class contact_t {
    NONE,
    SINGLE_POINT,
    CROSSING
};

// A single point counts as a crossing unless it is asked for.
int32_t find_contact(const mat__cont_rec_t *hole, const mat__shape_t &shape, bool seeks_points, contact_t &contact) {
    const mat__shape_t hole_shape = cont_shape(hole);
    mat__dist_t dist = {};
    TRY(mat__dist(&hole_shape, &shape, &dist, DIST_MODE_INT_ONLY));
    contact = dist.intersect ? contact_t::CROSSING : contact_t::NONE;
    if (!dist.intersect || !seeks_points) return 0;

    int32_t points;
    TRY(count_intersections(hole_shape, shape, points));
    if (points >= 2) return 0;
    if (points == 0) TRY(relate(hole_shape, shape, dist));
    if (points == 1 || dist.inclusion == MAT_DIST_INC_NONE) contact = contact_t::SINGLE_POINT;
    return 0;
}

}  // namespace

int32_t mat_cont_touching_holes(const mat__cont_rec_t *cont, const mat__shape_t &shape, mat_ind_list &touched,
                                bool &is_outside, uint32_t *single_touches) {
    CHECK_AS(IS_IND_INH(cont), MAT_TEXT(IS_CONT(cont) && ((cont)->e.hdr.h_ind_id) != (-1) && IS_INH(cont)));
    CHECK(has_poly_at(cont, 2));

    is_outside = false;
    uint32_t singles = 0;
    mat__limits_t box;
    TRY(mat__trans_shape_limits(&shape, &box));
    TRY(mat__cont_get_touching_rough(cont, &box, &touched));
    int32_t kept = 0;
    for (int32_t i = 0; i < touched.num && !singles; ++i) {
        const int32_t t_ind = touched.ind[i];
        CHECK(t_ind > 2 && t_ind < NREC(cont));
        CHECK(has_poly_at(cont, t_ind));
        contact_t contact;
        TRY(find_contact(cont + t_ind, shape, single_touches, contact));
        if (contact == contact_t::SINGLE_POINT) singles = MAT_CONT_TOUCHES_HOLE;
        if (contact == contact_t::CROSSING) touched.ind[kept++] = t_ind;
    }
    touched.num = kept;

    const mat__shape_t island = cont_shape(cont + ISLAND);
    mat__dist_t dist;
    TRY(relate(island, shape, dist));
    bool crosses_edge = dist.intersect || dist.inclusion == MAT_DIST_INC_1_IN_2;
    if (!crosses_edge && dist.inclusion != MAT_DIST_INC_2_IN_1) {
        CHECK_AS(touched.num == 0, "touch_list->num == 0");
        is_outside = true;
    }
    if (single_touches && dist.intersect && dist.inclusion == MAT_DIST_INC_NONE) {
        int32_t points;
        TRY(count_intersections(island, shape, points));
        crosses_edge = points >= 2;
        if (!crosses_edge) singles |= MAT_CONT_TOUCHES_EDGE;
    }
    if (single_touches) *single_touches = singles;
    if (!crosses_edge) return 0;
    TRY(vez__sort_ind_list_add(&touched, ISLAND));
    std::rotate(touched.ind, touched.ind + 1, touched.ind + touched.num);  // It stands last.
    return 0;
}

// ---- A shape resized until it touches nothing in a single point ----

namespace {

constexpr int32_t MAX_PASSES = 10;
constexpr int32_t SHRINK_STEP = 50;  // units off its size, away from a hole that it touches
constexpr int32_t GROW_STEP = 5;     // and onto it, across the island's edge
constexpr int32_t GROW_STEP_CONT = 50;

// The width that has to stay about what it is; -1 for shapes without one.
int32_t measure_width(const mat__shape_t &shape, int64_t &width) {
    width = -1;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
    case MAT_SHAPE_ARC:
        width = int64_t{2} * half_width_of(shape);
        break;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        width = int64_t{2} * shape.s.circle.r;
        break;
    case MAT_SHAPE_RECT:
        width = std::min(shape.s.rect.w, shape.s.rect.h);
        break;
    case MAT_SHAPE_CONT:
        mat__limits_t box;
        TRY(mat__cont_get_cont_limits(shape.s.cont, &box));
        width = smaller_side(box);
        break;
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
    return 0;
}

// `is_done` is 0 when the shape can't be resized any further.
int32_t resize(mat__shape_t &shape, int64_t width, int32_t step, uint8_t &is_done) {
    is_done = 1;
    const int32_t half = sat_i32(width / 2);
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        shape.s.line.w.r = static_cast<uint32_t>(half) & INT32_MAX;
        return 0;
    case MAT_SHAPE_ARC:
        shape.s.arc.w.r = static_cast<uint32_t>(half) & INT32_MAX;
        return 0;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        shape.s.circle.r = half;
        return 0;
    case MAT_SHAPE_RECT: {
        const auto [pll, w, h] = shape.s.rect;
        shape.s.rect = {moved_point(pll, step, step), sat_i32(int64_t{w} - 2 * step), sat_i32(int64_t{h} - 2 * step)};
        return 0;
    }
    case MAT_SHAPE_CONT: {
        mat_cont_holder copy;
        TRY(mat__cont_dup_fn(shape.s.cont, &copy, MAT_MODULE, __LINE__));
        TRY(mat__cont_enlarge(&copy, -2 * step, &is_done));
        return is_done ? mat__cont_free(std::exchange(shape.s.cont, copy.release())) : 0;
    }
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
    is_done = 0;
    return 0;
}

}  // namespace

int32_t mat_cont_touching_holes_near(const mat__cont_rec_t *cont, mat__shape_t &shape, mat_ind_list &touched,
                                     bool &is_outside) {
    int64_t width;
    TRY(measure_width(shape, width));
    const int32_t min_width = width > 0 ? round_i32(double(width) * 0.9) : 0;
    const int32_t max_width = width > 0 ? round_i32(double(width) * 1.1) : 0;
    for (int32_t pass = 0; pass < MAX_PASSES; ++pass) {
        uint32_t single_touches;
        TRY(mat_cont_touching_holes(cont, shape, touched, is_outside, &single_touches));
        if (!single_touches) return 0;
        const int32_t grow = shape.type == MAT_SHAPE_CONT ? GROW_STEP_CONT : GROW_STEP;
        const int32_t step = single_touches & MAT_CONT_TOUCHES_EDGE ? -grow : SHRINK_STEP;
        width -= step;
        if (width < min_width || width > max_width) break;
        uint8_t is_done;
        TRY(resize(shape, width, step, is_done));
        if (!is_done) break;
    }
    return mat_cont_touching_holes(cont, shape, touched, is_outside);
}

// ---- A shape within a plane ----

namespace {

// A shape of the caller's, and polygons that are freed with the list.
struct operands_t : mat_no_copy {
    mat_array<mat__cop_shape_t> items;
    int32_t count = 0;

    ~operands_t() {
        for (int32_t i = 1; i < count; ++i)
            mat__cont_free(items[i].shape.s.cont);
    }

    // Holes are cut out, the island clips.
    int32_t add(const mat__cont_rec_t *poly) {
        mat_cont_holder copy;
        TRY(mat_cont_copy_as_island(poly, copy));
        const int16_t op = is_island(poly) ? MAT_COP_OP_INTERSECT : MAT_COP_OP_DIFF;
        items[count++] = {cont_shape(copy.release()), op};
        return 0;
    }
};

}  // namespace

int32_t mat__cont_shape_int_indinh(const mat__shape_t *shape, mat__cont_rec_t *cont, mat__cont_rec_t **result) {
    CHECK(IS_PTR(shape) && IS_PTR(cont) && IS_PTR(result));

    static mat_ind_list touched;
    bool is_outside;
    TRY(touched.empty(10, 100));
    TRY(mat_cont_touching_holes(cont, *shape, touched, is_outside));
    if (touched.num == 0) return mat__cont_shape(shape, result);

    operands_t operands;
    operands.items.reset(NEW_ARRAY(mat__cop_shape_t, touched.num + 1));
    CHECK_ALLOC_AS(operands.items, "((ullong)(my_cont_op) > 1000)");
    operands.items[operands.count++] = {*shape, MAT_COP_OP_UNION};
    for (const int32_t at : touched)
        TRY(operands.add(cont + at));
    TRY(mat__cop_do(operands.items.get(), operands.count, result, nullptr));
    return 0;
}

// ---- Shapes cut out of a plane ----

namespace {

int32_t keep_island(const mat__cont_rec_t *island, mat_cont_holder &islands) {
    if (!islands) TRY(mat__cont_create_fn(300, &islands, MAT_MODULE, __LINE__));
    return mat__cont_add_phys_poly(island, &islands);
}

}  // namespace

int32_t mat_cont_ind_add_shape_holes(mat__cont_rec_t *&cont, const mat__shape_t &shape, mat_cont_holder &islands) {
    TRY(mat_cont_check_chain(cont));
    mat_cont_holder outline;
    TRY(mat__cont_shape(&shape, &outline));
    CHECK_AS(boxes_meet(box_of(outline), box_of(cont)), "boxes_meet(box_of(outline), box_of(*cont_p))");
    mat__cont_rec_t *first = outline;
    if (IS_CONT(outline.cont)) TRY(mat__cont_get_first_poly(outline, &first));
    TRY(try_each_poly(outline.cont, [&](mat__cont_rec_t *hole, int32_t) {
        if (hole == first) return 0;
        CHECK(!IS_ISLAND(hole));
        TRY(mat__poly_change_dir(hole));
        return keep_island(hole, islands);
    }));
    TRY(mat__poly_change_dir(first));
    return mat_cont_append_hole(first, cont);
}

namespace {

// Where the run of the first island ends.
int32_t first_run_end(const mat__cont_rec_t *cont) {
    const int32_t next = cont[ISLAND].e.poly.next_isl;
    return next == -1 ? cont->e.hdr.nrec : next;
}

//     HDR LIM | island  DEL hole hole hole |       The new island is longer: holes behind the old one go to the end of
//     HDR LIM | new island......  hole hole hole'  the run until it fits, and are entered in the index again.
int32_t reserve(mat__cont_rec_t *&cont, int32_t wanted, int32_t &available) {
    for (int32_t i = ISLAND + available; available < wanted && i < first_run_end(cont); i = ISLAND + available) {
        if (!is_poly_rec(cont[i])) {
            ++available;
            continue;
        }
        CHECK_AS(has_poly_at(cont, i), "has_poly_at(*cont_p, i)");
        const int32_t n = rec_count(cont + i);
        TRY(mat_cont_append_hole(cont + i, cont));
        TRY(mat__cont_del_hole(cont, i));
        available += n;
    }
    return 0;
}

// Writes a polygon over the first `available` records of the plane's own; those that it leaves are deleted.
void write_island(mat__cont_rec_t *cont, const mat__cont_rec_t *poly, int32_t available) {
    const int32_t n = rec_count(poly), next_isl = cont[ISLAND].e.poly.next_isl;
    std::copy_n(poly, n, cont + ISLAND);
    cont[ISLAND].e.poly.next_isl = next_isl;
    for (int32_t i = n; i < available; ++i)
        cont[ISLAND + i].flags.type = MAT_CONT_TYPE_DEL;
    cont->e.hdr.ndel += available - n;
}

// The island is gone, or fell into pieces of which none outweighs the others: an ordinary contour of the holes and the
// pieces. The box shrinks to the pieces, which hold all holes.
int32_t replace_by_pieces(mat__cont_rec_t *&cont, const mat__cont_rec_t *pieces) {
    TRY(mat_cont_clear_inh(cont));
    TRY(mat__cont_add_phys_cont(pieces, &cont));
    mat__cont_rec_t *island = cont + ISLAND;
    for (int32_t n = rec_count(island); n > 0; --n)
        island[n - 1].flags.type = MAT_CONT_TYPE_DEL;
    mat_cont_compact_deleted(cont, ISLAND);
    box_of(cont) = box_of(pieces);
    return 0;
}

}  // namespace

int32_t mat_cont_ind_replace_island(mat__cont_rec_t *&cont, const mat__cont_rec_t *poly) {
    TRY(mat_cont_check_chain(cont));
    const int32_t n = rec_count(poly), old_n = rec_count(cont + ISLAND);
    int32_t available = old_n;
    TRY(reserve(cont, n, available));
    mat_cont_forget_island(cont);
    if (available < n && cont[ISLAND].e.poly.next_isl == -1) {  // Nothing else is left in the plane.
        const mat__cont_rec_t header = cont[0];
        cont->e.hdr.nrec = 2;
        cont->e.hdr.ndel = 0;
        const int32_t status = mat_cont_append_poly_keep(poly, cont);
        if (status) cont[0] = header;
        TRY(status);
    } else {
        const int32_t deleted = available - old_n;
        if (available < n) {
            const int32_t nrec = cont->e.hdr.nrec;
            TRY(mat_cont_append_poly_keep(poly, cont));
            mat_cont_move_into_run(cont, nrec);
            available += n;
        }
        cont->e.hdr.ndel -= deleted;
        write_island(cont, poly, available);
    }
    mat__limits_t box = box_of(poly);
    for (int32_t isl = cont[ISLAND].e.poly.next_isl; isl != -1; isl = cont[isl].e.poly.next_isl)
        widen(box, box_of(cont + isl));
    box_of(cont) = box;
    return 0;
}

int32_t mat_cont_ind_combine(mat__cont_rec_t *&cont, const mat__cont_rec_t *cut) {
    TRY(vez__2d_delete(cont->e.hdr.h_ind_id));
    cont->e.hdr.h_ind_id = -1;
    mat__cop_shape_t operands[] = {{cont_shape(cont), MAT_COP_OP_UNION}, {cont_shape(cut), MAT_COP_OP_DIFF}};
    TRY(mat__cop_do(operands, 2, &cont, nullptr));
    return 0;
}

int32_t mat_cont_find_main_island(const mat__cont_rec_t *cont, int32_t &main_island, mat_ind_list &others) {
    constexpr double MAIN_SHARE = 5.0;  // The main island's box is so many times as large as any other.
    main_island = -1;
    double largest = -1, second = -1;
    const int32_t status = try_each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) -> int32_t {
        if (!SOFT_CHECK_AS(is_island(poly), "((&cont[nr])->e.poly.flags.is_island)")) return MAT_CONT_ERR_ARGUMENT;
        TRY(vez__sort_ind_list_add(&others, at));
        const double area = area_of(box_of(poly));
        second = std::max(second, std::min(area, largest));
        if (area > largest) main_island = at;
        largest = std::max(largest, area);
        return 0;
    });
    if (status) return status;
    if (largest < MAIN_SHARE * second) main_island = -1;
    int32_t *end = std::remove(others.ind, others.ind + others.num, main_island);
    others.num = static_cast<int32_t>(end - others.ind);
    return 0;
}

int32_t mat_cont_ind_add_shape(mat__cont_rec_t *&cont, const mat__shape_t &shape, mat_cont_holder &islands) {
    TRY(mat_cont_check_chain(cont));
    mat_cont_holder left;
    mat__cop_shape_t operands[] = {{cont_shape(cont + ISLAND), MAT_COP_OP_UNION}, {shape, MAT_COP_OP_DIFF}};
    TRY(mat__cop_do(operands, 2, &left, nullptr));

    static mat_ind_list others;
    int32_t main_island;
    TRY(others.empty(10, 100));
    TRY(mat_cont_find_main_island(left, main_island, others));
    if (main_island == -1) return replace_by_pieces(cont, left);

    TRY(mat_cont_ind_replace_island(cont, left + main_island));
    for (const int32_t at : others)
        TRY(keep_island(left + at, islands));
    return 0;
}

// ---- Islands behind the plane ----

namespace {

constexpr int32_t MANY_HOLES = 100;  // for more than these it is cheaper to make the order anew

// The holes of the plane that lie in a new island follow it, and leave the index.
int32_t move_holes_of(int32_t isl, mat__cont_rec_t *&cont) {
    static mat_ind_list near_holes;
    TRY(near_holes.empty(10, 100));
    const mat__limits_t box = box_of(cont + isl);
    TRY(mat__cont_get_touching_rough(cont, &box, &near_holes));
    if (near_holes.num > MANY_HOLES) return mat_cont_clear_inh(cont);

    for (const int32_t at : near_holes) {
        const mat__cont_rec_t *hole = cont + at;
        CHECK_AS(has_poly_at(cont, at) && !is_island(hole),
                 "has_poly_at(*cont_p, near_holes.ind[i]) && !((hole)->e.poly.flags.is_island)");
        if (!box_holds(box, box_of(hole))) continue;
        mat__dist_t dist;
        TRY(relate(cont_shape(cont + isl), cont_shape(hole), dist));
        if (dist.inclusion != MAT_DIST_INC_2_IN_1) continue;
        TRY(mat_cont_append_poly_at(at, cont));
        cont->e.hdr.flags.is_inh = 1;
        TRY(mat__cont_del_hole(cont, at));
    }
    return 0;
}

// `last_isl` is the end of the chain, and moves on to the new island.
int32_t mat_cont_ind_insert_island(mat__cont_rec_t *&cont, const mat__cont_rec_t *poly, int32_t &last_isl) {
    CHECK(IS_CHECKED_POLY(poly) && IS_ISLAND(poly));

    const int32_t isl = cont->e.hdr.nrec;
    TRY(mat_cont_append_poly_keep(poly, cont));
    cont[isl].e.poly.next_isl = -1;
    if (!cont->e.hdr.flags.is_inh) return 0;  // It was given up for an island before this one.
    cont[last_isl].e.poly.next_isl = isl;
    last_isl = isl;
    return move_holes_of(isl, cont);
}

}  // namespace

int32_t mat_cont_ind_insert_islands(mat__cont_rec_t *&cont, const mat__cont_rec_t *islands) {
    TRY(mat_cont_check_chain(cont));
    int32_t last_isl = ISLAND;
    while (cont[last_isl].e.poly.next_isl != -1)
        last_isl = cont[last_isl].e.poly.next_isl;
    return try_each_poly(islands, [&](const mat__cont_rec_t *poly, int32_t) {
        return mat_cont_ind_insert_island(cont, poly, last_isl);
    });
}
