// Edits of planes: one large island with thousands of holes and a hole index. A shape is joined to the few holes that
// it touches, the island's outline is exchanged in place, and nothing else is read.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"

#include <utility>

#include "contour/cont/cont_internal.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/cont_offset.h"
#include "mat/cop.h"
#include "mat/dist.h"
#include "mat/int.h"
#include "mat/poly.h"
#include "mat/trans.h"
#include "vez/midlevel.h"

// Measures with a bound of one unit, which is enough to decide whether two shapes touch.
static int32_t dist_up_to_1(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__dist_t *dist) {
    *dist = {};
    dist->dist = 1;
    TRY(mat__dist(shape1, shape2, dist, DIST_MODE_BOUNDED));
    return 0;
}

// ---- Holes that touch a shape ----

static int32_t count_intersections(const mat__shape_t *shape1, const mat__shape_t *shape2, int32_t *n) {
    static mat_ip_static kept;
    mat__ip_t *ip;
    TRY(kept.ready(100, &ip));
    TRY(mat__int(shape1, shape2, ip, 0));
    *n = ip->num;
    return 0;
}

// With check_touch a hole that meets the shape in one point only is reported in *single.
static int32_t test_hole(const mat__cont_rec_t *hole, const mat__shape_t *shape, bool check_touch, bool *meets,
                         bool *single) {
    const mat__shape_t as_shape = cont_shape(hole);
    mat__dist_t dist = {};
    *single = false;
    TRY(mat__dist(&as_shape, shape, &dist, DIST_MODE_INT_ONLY));
    *meets = dist.intersect;
    if (!dist.intersect || !check_touch) return 0;

    int32_t points = 0;
    TRY(count_intersections(&as_shape, shape, &points));
    if (points >= 2) return 0;
    if (points == 0) TRY(dist_up_to_1(&as_shape, shape, &dist));
    *single = points == 1 || dist.inclusion == MAT_DIST_INC_NONE;
    return 0;
}

int32_t mat_cont_touching_holes(mat__cont_rec_t *cont, const mat__shape_t *shape, int32_t check_touch,
                                vez__sort_ind_list_t *touch_list, uint8_t *outside_p, uint32_t *flags) {
    CHECK(IS_PTR(cont) && IS_PTR(shape) && IS_PTR(touch_list) && IS_PTR(outside_p));
    CHECK(IS_CONT(cont) && ((cont)->e.hdr.h_ind_id) != (-1) && ((cont)->e.hdr.flags.is_inh));
    CHECK(has_poly_at(cont, 2));

    *outside_p = 0;
    *flags = 0;
    mat__limits_t box;
    TRY(mat__trans_shape_limits(shape, &box));
    TRY(mat__cont_get_touching_rough(cont, &box, touch_list));
    int32_t kept = 0;
    for (int32_t i = 0; i < touch_list->num && !*flags; ++i) {
        const int32_t t_ind = touch_list->ind[i];
        CHECK(t_ind > 2 && t_ind < ((cont)->e.hdr.nrec));
        CHECK(has_poly_at(cont, t_ind));
        bool meets, single;
        TRY(test_hole(cont + t_ind, shape, check_touch, &meets, &single));
        if (single) *flags |= 1;
        if (meets && !single) touch_list->ind[kept++] = t_ind;
    }
    touch_list->num = kept;

    const mat__shape_t island = cont_shape(cont + 2);
    mat__dist_t dist;
    TRY(dist_up_to_1(&island, shape, &dist));
    if (!dist.intersect && dist.inclusion != MAT_DIST_INC_1_IN_2) {
        if (dist.inclusion == MAT_DIST_INC_2_IN_1) return 0;
        CHECK(touch_list->num == 0);
        *outside_p = 1;
        return 0;
    }
    if (check_touch && dist.intersect && dist.inclusion == MAT_DIST_INC_NONE) {
        int32_t points = 0;
        TRY(count_intersections(&island, shape, &points));
        if (points < 2) {
            *flags |= 2;
            return 0;
        }
    }
    TRY(vez__sort_ind_list_add(touch_list, 2));
    std::rotate(touch_list->ind, touch_list->ind + 1, touch_list->ind + touch_list->num);  // it stands last
    return 0;
}

int32_t mat_cont_touching_holes_shape(mat__cont_rec_t *cont, const mat__shape_t *shape,
                                      vez__sort_ind_list_t *touch_list, uint8_t *outside) {
    uint32_t flags;
    TRY(mat_cont_touching_holes(cont, shape, 0, touch_list, outside, &flags));
    return 0;
}

// ---- A shape resized until it touches nothing in a single point ----

constexpr int32_t MAX_PASSES = 10;
constexpr int32_t SHRINK_STEP = 50;  // units off its size, away from a hole that it touches
constexpr int32_t GROW_STEP = 5;     // and onto it, across the island's edge
constexpr int32_t GROW_STEP_CONT = 50;

// The width that has to stay about what it is; -1 for shapes without one.
static int32_t size_of(const mat__shape_t *shape, int64_t *size) {
    mat__limits_t box;
    *size = -1;
    switch (shape->type) {
    case MAT_SHAPE_LINE:
        *size = int64_t{2} * shape->s.line.w.r;
        break;
    case MAT_SHAPE_ARC:
        *size = int64_t{2} * shape->s.arc.w.r;
        break;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        *size = int64_t{2} * shape->s.circle.r;
        break;
    case MAT_SHAPE_RECT:
        *size = std::min(shape->s.rect.w, shape->s.rect.h);
        break;
    case MAT_SHAPE_CONT:
        TRY(mat__cont_get_cont_limits(shape->s.cont, &box));
        *size = smaller_side(box);
        break;
    default:
        break;
    }
    return 0;
}

// *done is 0 when the shape can't be resized any further.
static int32_t resize(mat__shape_t *shape, int64_t size, int32_t step, uint8_t *done) {
    *done = 1;
    const int32_t half = sat_i32(size / 2);
    switch (shape->type) {
    case MAT_SHAPE_LINE:
        shape->s.line.w.r = static_cast<uint32_t>(half) & INT32_MAX;
        break;
    case MAT_SHAPE_ARC:
        shape->s.arc.w.r = static_cast<uint32_t>(half) & INT32_MAX;
        break;
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        shape->s.circle.r = half;
        break;
    case MAT_SHAPE_RECT: {
        mat__rect_t &rect = shape->s.rect;
        rect = {moved_point(rect.pll, step, step), sat_i32(int64_t{rect.w} - 2 * step),
                sat_i32(int64_t{rect.h} - 2 * step)};
        break;
    }
    default: {
        mat_cont_holder copy;
        TRY(mat__cont_dup_fn(shape->s.cont, &copy, MAT_MODULE, __LINE__));
        TRY(mat__cont_enlarge(&copy, -2 * step, done));
        if (!*done) return 0;
        mat__cont_rec_t *old = shape->s.cont;
        shape->s.cont = copy.release();
        TRY(mat__cont_free(old));
    }
    }
    return 0;
}

int32_t mat_cont_touching_holes_near(mat__cont_rec_t *cont, mat__shape_t *shape, vez__sort_ind_list_t *touch_list,
                                     uint8_t *outside) {
    CHECK(IS_PTR(shape));

    int64_t size;
    TRY(size_of(shape, &size));
    const int32_t min_size = size > 0 ? round_i32(double(size) * 0.9) : 0;
    const int32_t max_size = size > 0 ? round_i32(double(size) * 1.1) : 0;
    for (int32_t pass = 0; pass < MAX_PASSES; ++pass) {
        uint32_t flags;
        TRY(mat_cont_touching_holes(cont, shape, 1, touch_list, outside, &flags));
        if (!flags) return 0;
        const int32_t grow = shape->type == MAT_SHAPE_CONT ? GROW_STEP_CONT : GROW_STEP;
        const int32_t step = flags & 2 ? -grow : SHRINK_STEP;
        size -= step;
        if (size < min_size || size > max_size) break;
        uint8_t done;
        TRY(resize(shape, size, step, &done));
        if (!done) break;
    }
    return mat_cont_touching_holes_shape(cont, shape, touch_list, outside);
}

// ---- A shape within a plane ----

int32_t mat_cont_free_operand_conts(mat__cop_shape_t *operands, int32_t from, int32_t to) {
    for (int32_t i = from; i < to; ++i)
        TRY(mat__cont_free(operands[i].shape.s.cont));
    return 0;
}

// The polygon as an operand of its own: holes are cut out, the island clips.
static int32_t add_operand(const mat__cont_rec_t *poly, mat__cop_shape_t *operand) {
    mat_cont_holder copy;
    TRY(mat__cont_dup_fn(poly, &copy, MAT_MODULE, __LINE__));
    operand->op = is_island(copy) ? MAT_COP_OP_INTERSECT : MAT_COP_OP_DIFF;
    if (!is_island(copy)) TRY(mat__poly_change_dir(copy));
    operand->shape = cont_shape(copy.release());
    return 0;
}

int32_t mat__cont_shape_int_indinh(const mat__shape_t *shape, mat__cont_rec_t *cont, mat__cont_rec_t **result) {
    CHECK(IS_PTR(shape) && IS_PTR(cont) && IS_PTR(result));

    static mat_ind_list touch_list;
    uint8_t outside;
    TRY(touch_list.empty(10, 100));
    TRY(mat_cont_touching_holes_shape(cont, shape, &touch_list, &outside));
    if (touch_list.num == 0) return mat__cont_shape(shape, result);

    const int32_t n = touch_list.num + 1;
    const mat_array<mat__cop_shape_t> my_cont_op(NEW_ARRAY(mat__cop_shape_t, n));
    CHECK_AS(my_cont_op, "((ullong)(my_cont_op) > 1000)", MAT_CONT_ERR_MEMORY);
    my_cont_op[0].shape = *shape;
    my_cont_op[0].op = MAT_COP_OP_UNION;
    int32_t made = 1, status = 0;
    for (; made < n && status == 0; made += status == 0) {
        status = add_operand(cont + touch_list.ind[made - 1], &my_cont_op[made]);
    }
    if (status == 0) status = mat__cop_do(my_cont_op.get(), n, result, nullptr);
    const int32_t freed = mat_cont_free_operand_conts(my_cont_op.get(), 1, made);
    TRY(status);
    TRY(freed);
    return 0;
}

// ---- Shapes cut out of a plane ----

// Appends to a list of islands that is made when it is needed.
static int32_t add_to_holes_cont(const mat__cont_rec_t *poly, mat__cont_rec_t **holes_cont) {
    if (!*holes_cont) TRY(mat__cont_create_fn(300, holes_cont, MAT_MODULE, __LINE__));
    TRY(mat__cont_add_phys_poly(poly, holes_cont));
    return 0;
}

int32_t mat_cont_ind_add_shape_holes(mat__cont_rec_t **cont_p, const mat__shape_t *shape,
                                     mat__cont_rec_t **holes_cont) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_PTR(shape) && IS_PTR(holes_cont));
    CHECK(IS_CONT(*cont_p));
    CHECK(((*cont_p)->e.hdr.flags.is_inh));
    CHECK(((*cont_p)->e.hdr.h_ind_id) != (-1));
    TRY(mat_cont_check_chain(*cont_p));

    mat_cont_holder outline;
    TRY(mat__cont_shape(shape, &outline));
    CHECK(boxes_meet(box_of(outline), box_of(*cont_p)));
    mat__cont_rec_t *first = outline;
    if (IS_CONT(outline.cont)) {  // copper within the shape's own holes goes on
        TRY(mat__cont_get_first_poly(outline, &first));
        int32_t status = 0;
        const auto add = [&](mat__cont_rec_t *hole) {
            CHECK(!((hole)->e.poly.flags.is_island));
            TRY(mat__poly_change_dir(hole));
            return add_to_holes_cont(hole, holes_cont);
        };
        each_poly(outline.cont, [&](mat__cont_rec_t *poly, int32_t) {
            if (poly != first) status = add(poly);
            return status == 0;
        });
        TRY(status);
    }
    TRY(mat__poly_change_dir(first));
    return mat_cont_append_hole(first, cont_p);
}

// Where the run of the first island ends.
static int32_t first_run_end(const mat__cont_rec_t *cont) {
    const int32_t next = cont[2].e.poly.next_isl;
    return next == -1 ? cont->e.hdr.nrec : next;
}

//     HDR LIM | island  DEL hole hole hole |       The new island is longer: holes behind the old one go to the end of
//     HDR LIM | new island......  hole hole hole'  the run until it fits, and are entered in the index again.
static int32_t reserve(mat__cont_rec_t **cont_p, int32_t wanted, int32_t *available) {
    for (int32_t i = 2 + *available; *available < wanted && i < first_run_end(*cont_p); i = 2 + *available) {
        const mat__cont_rec_t &rec = (*cont_p)[i];
        if (!is_poly_rec(rec)) {
            ++*available;
            continue;
        }
        CHECK(has_poly_at(*cont_p, i));
        const int32_t n = rec.e.poly.nedge + 2;
        TRY(mat_cont_append_hole(*cont_p + i, cont_p));
        TRY(mat__cont_del_hole(*cont_p, i));
        *available += n;
    }
    return 0;
}

int32_t mat_cont_ind_replace_island(mat__cont_rec_t **cont_p, const mat__cont_rec_t *poly) {
    CHECK(IS_PTR(poly) && IS_CHECKED_POLY(poly));
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_IND_INH(*cont_p));
    TRY(mat_cont_check_chain(*cont_p));

    const int32_t n = poly->e.poly.nedge + 2;
    const int32_t old_n = (*cont_p)[2].e.poly.nedge + 2;
    int32_t available = old_n;
    TRY(reserve(cont_p, n, &available));
    mat__cont_rec_t *cont = *cont_p;
    mat_cont_forget_island(cont);
    if (available < n && cont[2].e.poly.next_isl == -1) {  // nothing else is left
        const mat__cont_rec_t header = cont[0];
        cont->e.hdr.nrec = 2;
        cont->e.hdr.ndel = 0;
        const int32_t status = mat_cont_append_poly_keep(poly, cont_p);
        if (status) cont[0] = header;
        TRY(status);
        cont = *cont_p;
    } else {
        const int32_t deleted = available - old_n;
        if (available < n) {
            const int32_t nrec = cont->e.hdr.nrec;
            TRY(mat_cont_append_poly_keep(poly, cont_p));
            cont = *cont_p;
            mat_cont_move_into_run(cont, nrec);
            available += n;
        }
        const int32_t next_isl = cont[2].e.poly.next_isl;
        std::copy_n(poly, n, cont + 2);
        cont[2].e.poly.next_isl = next_isl;
        for (int32_t i = n; i < available; ++i)
            cont[2 + i].flags.type = MAT_CONT_TYPE_DEL;
        cont->e.hdr.ndel += available - n - deleted;
    }
    mat__limits_t box = box_of(poly);
    for (int32_t isl = cont[2].e.poly.next_isl; isl != -1; isl = cont[isl].e.poly.next_isl) {
        widen(box, box_of(cont + isl));
    }
    box_of(cont) = box;
    return 0;
}

int32_t mat_cont_ind_combine(mat__cont_rec_t **out_cont_p, mat__cont_rec_t *inh_cont) {
    CHECK(IS_PTR(out_cont_p) && IS_PTR(*out_cont_p) && IS_IND_INH(*out_cont_p) && IS_PTR(inh_cont) && IS_CONT(inh_cont));

    TRY(vez__2d_delete((*out_cont_p)->e.hdr.h_ind_id));
    (*out_cont_p)->e.hdr.h_ind_id = -1;
    mat__cop_shape_t operands[2] = {{cont_shape(*out_cont_p), MAT_COP_OP_UNION},
                                    {cont_shape(inh_cont), MAT_COP_OP_DIFF}};
    TRY(mat__cop_do(operands, 2, out_cont_p, nullptr));
    return 0;
}

constexpr double MAIN_SHARE = 5.0;  // the main island's box is so many times as large as any other

int32_t mat_cont_find_main_island(const mat__cont_rec_t *cont, int32_t *main_p, vez__sort_ind_list_t *isl_list) {
    CHECK(IS_PTR(cont) && IS_CONT(cont) && IS_PTR(main_p) && IS_PTR(isl_list));

    *main_p = -1;
    double largest = -1, second = -1;
    int32_t status = 0;
    const auto weigh = [&](int32_t nr) -> int32_t {
        if (!SOFT_CHECK(((&cont[nr])->e.poly.flags.is_island))) return MAT_CONT_ERR_ARGUMENT;
        TRY(vez__sort_ind_list_add(isl_list, nr));
        const mat__limits_t &box = box_of(cont + nr);
        const double area = area_of(box);
        if (area > largest) {
            second = std::exchange(largest, area);
            *main_p = nr;
        } else {
            second = std::max(second, area);
        }
        return 0;
    };
    each_poly(cont, [&](const mat__cont_rec_t *, int32_t at) { return (status = weigh(at)) == 0; });
    if (status) return status;
    if (largest < MAIN_SHARE * second) *main_p = -1;
    int32_t *end = std::remove(isl_list->ind, isl_list->ind + isl_list->num, *main_p);
    isl_list->num = static_cast<int32_t>(end - isl_list->ind);
    return 0;
}

// The island fell into pieces of which none outweighs the others: an ordinary contour of the holes and the pieces.
static int32_t replace_by_pieces(mat__cont_rec_t **cont_p, const mat__cont_rec_t *pieces) {
    TRY(mat_cont_clear_inh(*cont_p));
    TRY(mat__cont_add_phys_cont(pieces, cont_p));
    mat__cont_rec_t *island = *cont_p + 2;
    const int32_t n = island->e.poly.nedge + 2;
    for (int32_t i = 0; i < n; ++i)
        island[i].flags.type = MAT_CONT_TYPE_DEL;
    TRY(mat_cont_compact_deleted(*cont_p, 2));
    return 0;
}

int32_t mat_cont_ind_add_shape(mat__cont_rec_t **cont_p, const mat__shape_t *shape, mat__cont_rec_t **holes_cont) {
    CHECK(IS_PTR(cont_p) && IS_PTR(shape) && IS_PTR(*cont_p) && IS_IND_INH(*cont_p));
    CHECK(IS_PTR(holes_cont));
    TRY(mat_cont_check_chain(*cont_p));

    mat_cont_holder left;
    mat__cop_shape_t operands[2] = {{cont_shape(*cont_p + 2), MAT_COP_OP_UNION}, {*shape, MAT_COP_OP_DIFF}};
    TRY(mat__cop_do(operands, 2, &left, nullptr));

    static mat_ind_list others;
    int32_t main_isl;
    TRY(others.empty(10, 100));
    TRY(mat_cont_find_main_island(left, &main_isl, &others));
    if (main_isl == -1) return replace_by_pieces(cont_p, left);

    TRY(mat_cont_ind_replace_island(cont_p, left + main_isl));
    for (int32_t i = 0; i < others.num; ++i)
        TRY(add_to_holes_cont(left + others.ind[i], holes_cont));
    return 0;
}

// ---- Islands behind the plane ----

constexpr int32_t MANY_HOLES = 100;  // for more than these it is cheaper to make the order anew

// The holes of the plane that lie in a new island follow it, and leave the index.
static int32_t move_holes_of(int32_t isl, mat__cont_rec_t **cont_p) {
    static mat_ind_list near_holes;
    TRY(near_holes.empty(10, 100));
    const mat__limits_t box = box_of(*cont_p + isl);
    TRY(mat__cont_get_touching_rough(*cont_p, &box, &near_holes));
    if (near_holes.num > MANY_HOLES) {
        TRY(mat_cont_clear_inh(*cont_p));
        return 0;
    }
    for (int32_t i = 0; i < near_holes.num; ++i) {
        const mat__cont_rec_t *hole = *cont_p + near_holes.ind[i];
        CHECK(has_poly_at(*cont_p, near_holes.ind[i]) && !((hole)->e.poly.flags.is_island));
        if (!box_holds(box, box_of(hole))) continue;
        const mat__shape_t island_shape = cont_shape(*cont_p + isl), hole_shape = cont_shape(hole);
        mat__dist_t dist;
        TRY(dist_up_to_1(&island_shape, &hole_shape, &dist));
        if (dist.inclusion != MAT_DIST_INC_2_IN_1) continue;
        TRY(mat_cont_append_poly_at(near_holes.ind[i], cont_p));
        (*cont_p)->e.hdr.flags.is_inh = 1;
        TRY(mat__cont_del_hole(*cont_p, near_holes.ind[i]));
    }
    return 0;
}

// *last_isl is the end of the chain, and moves on to the new island.
static int32_t insert_island(mat__cont_rec_t **cont_p, const mat__cont_rec_t *poly, int32_t *last_isl) {
    CHECK(IS_CHECKED_POLY(poly) && ((poly)->e.poly.flags.is_island));

    const int32_t isl = (*cont_p)->e.hdr.nrec;
    TRY(mat_cont_append_poly_keep(poly, cont_p));
    mat__cont_rec_t *cont = *cont_p;
    cont[isl].e.poly.next_isl = -1;
    if (!cont->e.hdr.flags.is_inh) return 0;  // given up for an island before this one
    cont[*last_isl].e.poly.next_isl = isl;
    *last_isl = isl;
    return move_holes_of(isl, cont_p);
}

int32_t mat_cont_ind_insert_islands(mat__cont_rec_t **cont_p, mat__cont_rec_t *isls_cont) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_PTR(isls_cont) && IS_CONT(isls_cont) && IS_IND_INH(*cont_p), MAT_COP_ERR_ARGUMENT);
    TRY(mat_cont_check_chain(*cont_p));

    int32_t last_isl = 2;
    while ((*cont_p)[last_isl].e.poly.next_isl != -1)
        last_isl = (*cont_p)[last_isl].e.poly.next_isl;
    int32_t status = 0;
    each_poly(isls_cont, [&](const mat__cont_rec_t *poly, int32_t) {
        return (status = insert_island(cont_p, poly, &last_isl)) == 0;
    });
    TRY(status);
    return 0;
}
