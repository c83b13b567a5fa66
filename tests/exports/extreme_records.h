// The records of the public headers for extreme_calls.cpp: `draw` gives each a sound form whose fields may turn
// extreme, and `release` checks it after the call and frees it as a host would.
#pragma once

#include <cstdio>
#include <cstdlib>

#include "extreme_values.h"

namespace extreme {

// Prints the fault and ends the process at once with status 1, without running destructors or exit
// handlers. In a forked case that status is what `survives` reads as "fails as said above", and
// the next case goes on in a new child. Called from `main` itself, it ends the whole run.
inline void require(bool holds, const char *fault) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", fault);
    std::_Exit(1);
}

// ---- Geometry ----

inline void draw(mat__dpoint_t &p) {
    // A point on whole coordinates is moved off the grid, so that (100, 200) becomes (100.25,
    // 199.5). Each coordinate then passes through `field` once more, this time as a double.
    mat__point_t whole = {};
    draw(whole);
    p = {field(whole.x + 0.25), field(whole.y - 0.5)};
}

inline void draw(mat__dcircle_t &circle) {
    draw(circle.pc);
    circle.r = field(state.frame.half / 2);
}

inline void draw(mat__dcurve_t &d) {
    mat__curve_t c = {};
    draw(c);
    // The factor 1.0 hands `field` a double, so the converted values are drawn as doubles and not
    // as the integers of the curve.
    const auto convert = [](mat__point_t p) { return mat__dpoint_t{field(1.0 * p.x), field(1.0 * p.y)}; };
    d = {convert(c.ps), convert(c.pe), convert(c.pc), c.flags};
}

inline void draw(mat__dshape_t &d) {
    // The type is a single bit, from 1 << 0 to 1 << 7. The library converts the plain shape, and
    // only curves and circles are then drawn anew, so that their double fields can turn extreme
    // one by one.
    const mat__shape_t shape = plain_shape(1u << below(8));
    mat__trans_shape2dshape(&shape, &d);
    if (d.type == MAT_SHAPE_CURVE) draw(d.s.curve);
    if (d.type == MAT_SHAPE_CIRCLE) draw(d.s.circle);
}

inline void draw(mat__box_t &box) {
    mat__rect_t rect = {};
    draw(rect);
    box = {static_cast<int16_t>(field(below(5))), rect.pll.x, rect.pll.y, rect.w, rect.h};
}

inline void draw(mat__size_t &size) {
    size = {small_length(), small_length()};
}

inline void draw(mat__trans_t &t) {
    draw(t.origin);
    draw(t.offset);
    t.mirror = flag();
    // The angle goes through the library's setter and not into the record directly. The value 33
    // is the only one in the list that is no multiple of 90 degrees.
    mat__trans_set_angle(&t, field(one_of({0.0, 90.0, 180.0, 270.0, 33.0})));
}

inline void draw(mat__query_ext_t &ext) {
    ext = {flag(), flag(), choice({1, 2}), {small_length()}};
    // The meaning of `by` depends on the type: for type 1 the length just stored is replaced by a
    // ratio, for the other types it stands.
    if (ext.type == 1) ext.by.ratio = field(0.5);
}

inline void draw(mat__ip_t &ip) {
    mat__int_construct(&ip, 1);
}

inline void draw(vez__sort_ind_list_t &list) {
    vez__sort_ind_list_construct(&list, 1, 1);
}

// ---- Lists ----

template <class T>
T *drawn_array(int32_t count);

// Between 0 and 3 shapes are added, so an empty outline is among the sound forms. The number given
// to the constructor is drawn separately and may be lower than the number of shapes.
inline void draw(mat__outline_t &outline) {
    mat__trans_construct(&outline, below(3));
    for (int32_t i = below(4); i > 0; --i) {
        const mat__shape_t shape = area_shape();
        mat__trans_outline_add(&shape, &outline);
    }
}

inline void draw(mat__list_t &list) {
    mat__list_create(&list);
    for (int32_t i = below(4); i > 0; --i) {
        const mat__shape_t shape = area_shape();
        mat__list_add_shape(&list, &shape);
    }
}

inline void draw(mat__util_shape_array_t &array) {
    array = {new_array<mat__shape_t>(1), 1, 1};
    draw_area(array.s[0]);
}

inline void draw(mat__pline_set_t &set) {
    // The edges form two chains, at 0 to 7 and at 8 to 11. A count of 7 cuts the last edge off the
    // first chain, 8 takes just that chain, and 12 takes both. The edges belong to this function,
    // the resulting set to `release`.
    std::vector<mat__shape_t> shapes(12);
    draw_chain(&shapes[0], 8);
    draw_chain(&shapes[8], 4);
    mat__pline_edges2plines(shapes.data(), nullptr, one_of({7, 8, 12}), small_length(), &set, nullptr);
    if (flag()) mat__pline_close_set(&set, flag(), small_length());
}

// ---- Boolean operations, fills and patterns ----

inline void draw(mat__cop_shape_t &operand) {
    draw_area(operand.shape);
    // Intersection comes up for one value of twelve only; union and difference share the other
    // eleven.
    operand.op = below(12) ? one_of<int16_t>({MAT_COP_OP_UNION, MAT_COP_OP_DIFF}) : int16_t{MAT_COP_OP_INTERSECT};
}

inline void draw(mat__cop_setup_t &s) {
    // The defaults must come first, because the loops below pass each value through `field` as it
    // stands. A field that does not turn extreme thus keeps the library's default.
    mat__cop_default_setup(&s);
    for (int32_t *value : {&s.first_op, &s.last_op, &s.cb_interval, &s.prec_b})
        *value = field(*value);
    for (int32_t &value : s.index_params)
        value = field(value);
    s.cb = [](int32_t, int32_t) { return 0; };
    s.use_index = flag();
    s.prec_a = length(800);
    s.ind_inh_edit = flag();
    s.method = static_cast<uint32_t>(field(below(3)));
}

inline void draw(mat__cont_enlarge_filter_t &filter) {
    // The answers are drawn while the tested function runs, so the random sequence depends on how
    // often and in which order the library asks. It repeats because `run_case` seeds the generator
    // from the case number. The lambda captures nothing, as it has to become a plain function
    // pointer.
    filter.hole_fn = [](mat__cont_rec_t *, void *, uint8_t *passed, int32_t, int32_t *enlarge_hole_by) {
        *passed = flag();
        *enlarge_hole_by = small_length();
        return 0;
    };
}

inline void draw(mat__raster_setup_t &s) {
    draw(s.limits);
    s.resolution = length(50);
    s.circle_step = length(400);
    s.lines_per_slice = choice({0, 7});
    s.expected_shapes = field(-1);
    s.positive_runs = flag();
}

inline void draw(mat__raster_shape_t &element) {
    element = {below(4) != 0, MAT_RASTER_KIND_SHAPE, {}};
    draw_area(element.s.shape);
}

inline void draw(mat__raster_special_t &symbol) {
    symbol = {static_cast<uint32_t>(choice({1, 2})), 2, new_array<mat__raster_shape_t>(2), {}};
    draw(symbol.shapes[0]);
    draw(symbol.shapes[1]);
    draw(symbol.limits);
}

inline void draw(mat__raster_line_t &row) {
    // Both runs are filled below, although the count in use may be 0, 1 or 2. Their sound values
    // ascend, for example -50, 40, 200, 300.
    row = {0, new_array<mat__raster_run_t>(2), below(3), 2};
    row.runs[0].r = {field(-50), below(100)};
    row.runs[1].r = {200, field(300)};
}

inline void draw(mat__fill_setup_t &s) {
    mat__fill_default_setup(&s, below(2));
    for (int32_t &value : s.index_2d_params)
        value = field(value);
    s.use_2d_index = flag();
    s.overlap = length(200);
    s.accuracy = length(200);
    s.round = {length(50), length(4)};
    s.square = flag() ? mat__fill_range_t{} : mat__fill_range_t{length(50), length(4)};
    s.resolution = length(200);
    s.allow_arcs = flag();
    s.method = field(below(3));
}

inline void draw(mat__fill_lines_t &strokes) {
    mat__fill_construct(&strokes, 1);
}

inline void draw(mat__fill_poly_list_t &list) {
    // The list starts empty, with an array for one pointer. What the call adds is checked and
    // freed by `release`, which goes by the number in the list at that time.
    list = {MAT_FILL_POLY_LIST_MAGIC, new_array<mat__cont_rec_t *>(1), 0, 1};
}

inline void draw(mat__pat_t &pattern) {
    // The shapes are drawn in a smaller frame about the origin: a half of 1000 becomes 100. The
    // frame of the case has to be back before the steps and the later arguments are drawn, and
    // `check_usable` also takes its query point from it.
    const frame_t frame = state.frame;
    state.frame = {0, 0, frame.half / 10};
    pattern.n_shapes = 1 + below(2);
    pattern.shapes = new_array<mat__shape_t>(pattern.n_shapes);
    for (int32_t i = 0; i < pattern.n_shapes; ++i)
        draw_area(pattern.shapes[i]);
    state.frame = frame;
    pattern.dx = length(4);
    pattern.dy = length(5);
}

inline void draw(mat__pat_const_t &c) {
    c = {length(100), length(100), flag() ? length(50) : 0, flag() ? length(50) : 0, flag(), flag(), {}};
    draw(c.origin);
}

inline void draw(mat__util_spacings_t &spacings) {
    spacings = {length(5), length(8)};
}

// ---- Analysis ----

inline void draw(mat__bar_param_t &p) {
    p = {
        static_cast<uint32_t>(choice({1, 2})), length(4), field(below(5)), length(200), choice({0, 2}), flag(), flag()};
}

inline void draw(mat__sliver_param_t &p) {
    p = {field(below(4)), field(below(3)), length(10), length(20), length(50), 0, length(200), field(1.5)};
}

inline void draw(mat__tsp_space_t &space) {
    space = {flag(), {}, choice({100, 300}), 0, field(100), 0};
}

inline void draw(mat__tsp_point_t &hole) {
    // Repeating a value raises its share: four of the seven entries are 0, so most holes belong to
    // set 0.
    hole.set = choice({0, 0, 0, 0, 1, 2, MAT_TSP_SET_GROUP});
    draw(hole.p);
}

inline void draw(mat__tsp_constr_t &c) {
    // Both ends start as not given, and each is drawn independently for two values of three. So a
    // route may have both ends fixed, only one of them, or none.
    c.start_pt = c.end_pt = {MAT_TSP_NOT_GIVEN, MAT_TSP_NOT_GIVEN};
    if (below(3)) draw(c.start_pt);
    if (below(3)) draw(c.end_pt);
    c.pitch_tol = length(one_of({3, 50}));
}

// The shapes of a row of like pads, so that components and groups find copies.
inline mat__shape_t pad(int32_t i) {
    mat__shape_t shape = {MAT_SHAPE_CIRCLE, {}};
    // The row runs along ordinate 0 in steps of an eighth: `i` = 0 gives -0.5, 4 gives 0 and 11
    // gives 0.875. The same `i` asks for the same circle again.
    as_one_field([&] { shape.s.circle = {point_at(i / 8.0 - 0.5, 0), length(25)}; });
    return shape;
}

inline void draw(mat__sort_shape_t &s) {
    // One number serves as the first member, decides on the key and places the pad, so two
    // elements that draw the same `i` can agree in all three. Numbers 0 to 2 get key 1, the others
    // none. One shape in four is an area instead of a pad.
    const int32_t i = below(12);
    s = {static_cast<uint32_t>(field(i)), static_cast<uint32_t>(field(i < 3 ? 1 : MAT_SORT_NO_KEY)),
         below(4) ? pad(i) : area_shape(), 0};
}

inline void draw(mat__plcm_hints_t &h) {
    h = {field(0),
         0,
         flag(),
         {},
         flag(),
         new_array<mat__shape_t>(3),
         3,
         below(2),
         flag(),
         small_length(),
         flag(),
         flag(),
         flag(),
         flag(),
         flag(),
         0,
         flag(),
         0,
         choice({0, 1})};
    // Without this draw the transformation stays all zero, as set above.
    if (flag()) draw(h.trans);
    // The loop relies on `num_shapes` matching the three elements allocated above. The pads lie at
    // -0.5, -0.375 and -0.25.
    for (int32_t i = 0; i < h.num_shapes; ++i)
        h.shapes[i] = pad(i);
}

inline void draw(mat__plcm_ptset_t &set) {
    set = {drawn_array<mat__point_t>(state.count), state.count, 0};
}

inline void draw(mat__voronoi_t *&diagram) {
    // The sites are needed only to build the diagram and are freed here, before the tested
    // function sees it. The diagram itself is left to `release`.
    mat__point_t *sites = drawn_array<mat__point_t>(12);
    mat__voronoiif_get_voronoi(sites, 12, &diagram);
    free_array(sites);
}

// ---- Panels ----

inline void draw(mat__place_consts_t &c) {
    c = {flag(),
         below(4) == 0,
         small_length(),
         small_length(),
         0,
         small_length(),
         choice({-1, -1, -1, 0, 1, 2, 3}),
         flag(),
         flag(),
         0};
}

inline void draw(mat__place_border_t &b) {
    // Nine and seven halves can pass the coordinate range in an extreme frame, so `saturated`
    // limits them first. A half of 1000 gives 9000 by 7000.
    b.border = {{field(0), field(0)}, field(saturated(9 * state.frame.half)), field(saturated(7 * state.frame.half))};
}

inline void draw(mat__place_env_t &env) {
    env.type = choice({0, MAT_PLACE_SHAPE_RECT, MAT_PLACE_SHAPE_CIRCLE, MAT_PLACE_SHAPE_L_LL, MAT_PLACE_SHAPE_L_UL,
                       MAT_PLACE_SHAPE_L_UR, MAT_PLACE_SHAPE_L_LR});
    // The second box starts on the side away from the corner in the type's name: at (0, 0) for
    // `MAT_PLACE_SHAPE_L_LL`, at (-0.5, -0.5) for `MAT_PLACE_SHAPE_L_UR`. The other types get the
    // same two boxes, with the second at (-0.5, -0.5).
    const bool is_left = env.type == MAT_PLACE_SHAPE_L_LL || env.type == MAT_PLACE_SHAPE_L_UL;
    const bool is_low = env.type == MAT_PLACE_SHAPE_L_LL || env.type == MAT_PLACE_SHAPE_L_LR;
    env.s.l = {{point_at(-0.5, -0.5), length(1), length(1)},
               {point_at(is_left ? 0 : -0.5, is_low ? 0 : -0.5), length(2), length(2)}};
}

inline void draw(mat__place_sr_t &sr) {
    sr = {choice({-1, -1, -1, 0}), 0, 0, field(2), field(3), length(1), length(1), field(below(4))};
}

inline void draw(mat__place_pack_t &pack) {
    pack = {new_array<mat__place_sr_t>(1), 1};
    draw(pack.sr[0]);
}

inline void draw(mat__place_packs_t &packs) {
    mat__cont_rec_t *cont = polygon();
    mat__place_create_packs(cont, nullptr, nullptr, &packs);
    mat__cont_free(cont);
}

inline void draw(mat__fitcont_setup_t &setup) {
    setup.step = length(20);
}

inline void draw(mat__fitcont_places_t &places) {
    // The capacity, 0 to 49, does not pass through `field`, since it has to tell the true size of
    // the array allocated next. With a larger one the call could write behind the array.
    places = {below(50), 0, nullptr};
    places.places = new_array<mat__fitcont_place_t>(places.capacity);
}

inline void draw(mat__fitcontsp_pt_t &p) {
    mat__point_t point = {};
    draw(point);
    p = {point.x, point.y, 0};
}

inline void draw(mat__fitcontsp_outline_t &outline) {
    mat__cont_rec_t *cont = polygon();
    outline.num_alloc = -1;
    mat__fitcontsp_get_outline(cont, length(20), &outline);
    mat__cont_free(cont);
}

// This definition has to stay below the `draw` overloads. The records live outside this namespace,
// so the call in the loop finds just the overloads declared above it; a new one belongs further
// up. The declaration near the top lets earlier overloads use the template.
template <class T>
T *drawn_array(int32_t count) {
    // The count may be 0 or -1 when `run_case` picks an extreme `state.count`. The loop then draws
    // nothing, and the count still goes to `new_array` unchanged.
    T *array = new_array<T>(count);
    for (int32_t i = 0; i < count; ++i)
        draw(array[i]);
    return array;
}

// ---- After the call ----

// The records of a contour or a polygon must add up, and the library must be able to read them.
inline void check_usable(mat__cont_rec_t *cont) {
    // A contour comes in two forms: a bare polygon, or a header with its limits followed by
    // polygons. For a bare one the end is its edges plus two leading records, so a square ends at
    // 6; otherwise the header gives the number of records.
    const bool is_bare = cont->flags.type == MAT_CONT_TYPE_POLY;
    require((is_bare || cont->flags.type == MAT_CONT_TYPE_HDR) && cont[1].flags.type == MAT_CONT_TYPE_LIM,
            "a contour has lost its head");
    const int32_t end = is_bare ? cont->e.poly.nedge + 2 : cont->e.hdr.nrec;
    // This comes before the walk, which would otherwise read records beyond the allocated ones.
    require(end <= (is_bare ? cont->e.poly.nalloc : cont->e.hdr.nalloc), "a contour exceeds its capacity");
    for (int32_t i = is_bare ? 0 : 2; i < end; ++i) {
        if (cont[i].flags.type == MAT_CONT_TYPE_DEL) continue;
        const int32_t edges = cont[i].e.poly.nedge;
        // The bound on the edges keeps the inner loop within `end`: a bare square has 4 edges, and
        // 6 - 0 - 2 = 4 just fits.
        require(cont[i].flags.type == MAT_CONT_TYPE_POLY && edges >= 0 && edges <= end - i - 2, "a polygon is damaged");
        // The first increment steps to the record after the polygon's own, the ones in the loop to
        // its edges. With 4 edges at `i` = 2, `last` is 7, records 4 to 7 are read, and the outer
        // loop goes on at 8.
        for (const int32_t last = ++i + edges; i < last;) {
            const uint32_t type = cont[++i].flags.type;
            require(type == MAT_CONT_TYPE_SEG || type == MAT_CONT_TYPE_CURVE, "an edge is damaged");
        }
    }
    // The queries are made to see whether the library gets through the contour. Their statuses and
    // `inside` are not looked at; only the area must be finite.
    const mat__point_t point = {saturated(state.frame.x), saturated(state.frame.y)};
    int32_t inside = 0;
    double area = 0;
    mat__query_point_in_cont(cont, &point, &inside);
    mat__cont_calc_area(cont, &area);
    require(std::isfinite(area), "a contour has no area");
}

// Records without an overload own nothing.
struct nothing_t {};

// The return type matters here: `OWNS_MEMORY` takes a record for an owner when its `release`
// returns something other than `nothing_t`. An overload for an owning record therefore returns
// void, and it is preferred to this template on an equal match.
template <class T>
nothing_t release(T &) {
    return {};
}

inline void release(mat__cont_rec_t *&cont) {
    // A null contour is accepted, as a call may leave none. The check has to precede the freeing
    // because it reads the records.
    if (cont) check_usable(cont);
    mat__cont_free(cont);
}

inline void release(mat__shape_t &shape) {
    // The type is read after the call, so a shape that the function has turned into another kind
    // is freed as what it is now. Only contours and polygons own memory.
    if (shape.type == MAT_SHAPE_CONT) release(shape.s.cont);
    if (shape.type == MAT_SHAPE_POLY) free_array(shape.s.poly.p);
}

template <class T>
void release_array(T *array, int32_t count);

// clang-format off
inline void release(mat__dshape_t &d) { if (d.type == MAT_SHAPE_POLY) free_array(d.s.poly.p); }
inline void release(mat__points_t &list) { free_array(list.p); }
inline void release(mat__simple_t &list) { free_array(list.p); }
inline void release(mat__ip_t &ip) { mat__int_destruct(&ip); }
inline void release(vez__sort_ind_list_t &list) { vez__sort_ind_list_destruct(&list); }
inline void release(mat__outline_t &outline) { mat__trans_destruct(&outline); }
inline void release(mat__list_t &list) { mat__list_create(&list), free_array(list.buffer); }
inline void release(mat__util_shape_array_t &array) { release_array(array.s, array.num); }
inline void release(mat__pline_set_t &set) { mat__pline_free_set(&set); }
inline void release(mat__poly_list_t &list) { release_array(list.polys, list.num); }
inline void release(mat__cont_violation_list_t &list) { free_array(list.marks); }
inline void release(mat__cop_shape_t &operand) { release(operand.shape); }
inline void release(mat__raster_shape_t &element) { release(element.s.shape); }
// The number is the constant from `draw`, not a member that the call could have changed.
inline void release(mat__raster_special_t &symbol) { release_array(symbol.shapes, 2); }
inline void release(mat__raster_line_t &row) { free_array(row.runs); }
inline void release(mat__clip_rec_t &piece) { release(piece.shape); }
inline void release(mat__fill_lines_t &strokes) { mat__fill_destruct(&strokes); }
inline void release(mat__fill_poly_list_t &list) { release_array(list.polys, list.num); }
inline void release(mat__pat_t &pattern) { release_array(pattern.shapes, pattern.n_shapes); }
inline void release(mat__sliver_list_t &list) { release_array(list.arr, list.count), free_array(list.dist); }
inline void release(mat__tsp_route_t &route) { free_array(route.rout); }
inline void release(mat__sort_group_t &group) { free_array(group.keys); }
inline void release(mat__sort_family_t &f) { free_array(f.shapes), release_array(f.groups, f.num_groups); }
// Freeing the array is enough, because `draw` fills it with circles, which own nothing.
inline void release(mat__plcm_hints_t &hints) { free_array(hints.shapes); }
inline void release(mat__plcm_resp_set_t &set) { free_array(set.r); }
inline void release(mat__plcm_ptset_t &set) { free_array(set.p); }
inline void release(mat__voronoi_t *&diagram) { mat__voronoiif_destroy_voronoi(diagram); }
inline void release(mat__place_pack_t &pack) { free_array(pack.sr); }
inline void release(mat__place_packs_t &packs) { mat__place_delete_packs(&packs); }
inline void release(mat__fitcont_places_t &places) { free_array(places.places); }
inline void release(mat__fitcontsp_outline_t &outline) { mat__fitcontsp_free_outline(nullptr, &outline); }
// clang-format on

template <class T>
constexpr bool OWNS_MEMORY = !std::is_same_v<decltype(release(std::declval<T &>())), nothing_t>;

// Like `drawn_array`, this must stay below the overloads it is to find. Elements go before the
// array that holds them; a null array or a count below 1 skips the loop.
template <class T>
void release_array(T *array, int32_t count) {
    for (int32_t i = 0; array && i < count; ++i)
        release(array[i]);
    free_array(array);
}

}  // namespace extreme
