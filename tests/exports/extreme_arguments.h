// The argument for a parameter of an export, from its type and its name, for extreme_calls.cpp.
//
// The tables name a parameter as "name" for all functions, or as "function name" without the prefix mat__.
#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "extreme_records.h"

namespace extreme {

using names_t = std::set<std::string>;

// Every array has state.count entries, and these parameters say so.
const names_t COUNTS = {"n",        "num",       "n_edges", "n_poly",    "n_shapes", "num_cont_op", "num_in",
                        "num_pack", "num_polys", "num_sr",  "array_dim", "n_in_set", "num_shapes",  "edges_num"};
const names_t ARRAYS = {"shapes",    "s_arr", "shape_set", "candidate",  "pattern",   "points",
                        "points_in", "edges", "cont_op",   "polys",      "poly_list", "sr",
                        "pack",      "ca",    "th_edges",  "poly_array", "cont_p_arr"};

// Pointers to results that have more than one entry.
const std::map<std::string, int32_t> CAPACITIES = {
    {"corners_p", 4}, {"normal_p", 2}, {"query_tangency_point point_p", 2},
    {"rects", 10},    {"numImg", 10},  {"out_text", MAT_BAR_TEXT_SIZE}};

// A pointer that is not const leads to an input when it is the first parameter, and otherwise to a result, which is
// passed as zeros if the record can own memory. These are the exceptions.
const names_t LATER_INPUTS = {"cont_add_phys_poly cont_p",
                              "cont_add_phys_cont dest_p",
                              "cont_add_poly cont_p",
                              "cont_subtract_poly cont_p",
                              "clip_around_pad pad",
                              "ip",
                              "touch_list",
                              "fill_contour fill_lines",
                              "fill_onion fill_lines",
                              "fill_cover_arc fill_lines",
                              "trans_line_outline outline",
                              "o",
                              "o2",
                              "places",
                              "fitcontsp_get_outline pts",
                              "fitcontsp_find_overlap result",
                              "fitcontsp_free_outline pts"};
const names_t FIRST_RESULTS = {"debug_read_cont cont_p", "debug_read_shape shape", "int_construct ip",
                               "fill_construct fl", "trans_construct outline"};

// The caller does not free what these lead to: the call has done so, or it belongs to something else.
const names_t NOT_OWNED = {"cont_free cont",
                           "poly_free poly",
                           "voronoiif_destroy_voronoi voronoi",
                           "place_delete_packs packs",
                           "cont_get_poly poly_p",
                           "cont_get_first_poly poly_p",
                           "cont_get_next_poly poly_p",
                           "cont_get_hole poly_p",
                           "cont_get_poly_tol poly_p",
                           "poly_get_edge edge_p",
                           "util_get_edge_pse ps_p",
                           "util_get_edge_pse pe_p",
                           "util_break_arc points_p",
                           "trans_break_arc_stat point_list",
                           "dist_list_p",
                           "raster_get_line line_p",
                           "query_split second"};

// A host that asks for a capacity gets that much memory, so these stay moderate.
const names_t REQUESTED_CAPACITIES = {"alloc", "nalloc", "lines", "poly_create_fn n"};
constexpr int32_t MAX_CAPACITY = 1000000;

// The sound values of integers that are no lengths.
const std::map<std::string, std::vector<int32_t>> CHOICES = [] {
    std::map<std::string, std::vector<int32_t>> table = {
        {"mode", {0, 1, 2}},
        {"dist_mode", {0, 1, 2, 3}},
        {"flags", {0, 1, 2, 3, 4, 5}},
        {"ind", {-1}},
        {"relation", {1, 2}},
        {"cap", {-1, 0, 1}},
        {"dir", {-1, 1}},
        {"pin_move", {-1, 1}},
        {"direction", {-1, 0, 45, 90}},
        {"correlation", {0, 50, 100}},
        {"level", {0, 1, 3, 6}},
        {"rounds", {0, 1, 3, 6}},
        {"new_edge_type", {MAT_CONT_TYPE_SEG, MAT_CONT_TYPE_CURVE}},
        {"code", {0, MAT_POLY_MARK_CENTRE, MAT_POLY_MARK_CW_ANGLE}},
        {"trans_cont_to_poly mode", {0, MAT_POLY_MARK_CENTRE, MAT_POLY_MARK_CW_ANGLE}},
        {"clip mode", {1, 2, 8, 16, 17, 18}},
        {"decompose_convex mode", {MAT_DECOMPOSE_MONOTONE, MAT_DECOMPOSE_PARTITION}},
        {"cont_get_closest mode", {MAT_CONT_CLOSEST_EDGE, MAT_CONT_CLOSEST_CORNER}},
        {"cont_hole_op mode", {MAT_CONT_HOLE_MOVE, MAT_CONT_HOLE_RESIZE, MAT_CONT_HOLE_SHIFT}},
        {"util_shapes_to_outline mode", {0, 1, 3, 4, 9, 17, 33, 65, 129, 257, 512}},
        {"util_shapes_to_outline2 mode", {0, 1, 3, 4, 9, 17, 33, 65, 129, 257, 512}},
        {"voronoiif_get_legal_vertices min", {INT32_MIN}},
        {"voronoiif_get_legal_edges min", {INT32_MIN}},
        {"max", {INT32_MAX}}};
    for (const char *name : {"append", "cw", "mirror", "mirror2", "outer_only", "close_mode", "all_chords", "snap",
                             "first_only", "size_mode", "ind_inh_edit"})
        table[name] = {0, 1};
    for (const char *name : {"ang2", "corner_mode", "cur_edge_num", "ne", "start", "end", "depth", "iterations",
                             "factor", "units", "id", "max_edges", "cont_get_island n"})
        table[name] = {0, 1, 2, 3};
    for (const char *name : {"np", "nr", "nr1", "nr2", "h_ind", "hole_ind"})
        table[name] = {2, 4, 5, 6, 7, 8};
    return table;
}();

const names_t X_COORDINATES = {"x", "xc", "xs", "xe", "cx", "org_x", "origin_x"};
const names_t Y_COORDINATES = {"y", "yc", "ys", "ye", "cy", "org_y", "origin_y"};
const names_t SIGNED_LENGTHS = {"d", "d_isl", "d_hole", "dist", "dx", "dy", "w", "len", "length", "hole_offset"};
const names_t LARGE_LENGTHS = {"height",
                               "diameter",
                               "bound",
                               "max_radius",
                               "reach",
                               "end_dist",
                               "h",
                               "fill_ellipse width",
                               "multiplace_init width",
                               "cont_rect_rounded width"};
const names_t STEPS = {"step", "step_x", "step_y"};

// The sound values of doubles that are no lengths.
const std::map<std::string, std::vector<double>> REAL_CHOICES = [] {
    std::map<std::string, std::vector<double>> table = {{"sin_fi", {0.6}},
                                                        {"cos_fi", {0.8}},
                                                        {"sina", {0.6}},
                                                        {"cosa", {0.8}},
                                                        {"min_improve_ratio", {0.001}},
                                                        {"chord_angle", {1, 10}},
                                                        {"util_break_arc step", {10, 100000}},
                                                        {"area1", {1e12}},
                                                        {"area2", {1e12}}};
    for (const char *name : {"angle", "fi", "start", "start_angle", "sweep", "value"})
        table[name] = {0, 1, -2.5, 45, 90, -180};
    for (const char *name : {"factor", "corner_factor", "sx", "sy", "scale_x", "scale_y"})
        table[name] = {0.95, 1, 1.5};
    for (const char *name : {"ratio", "tolerance", "poly_is_convex_tol tol", "poly_get_internal_angle tol"})
        table[name] = {1e-4, 0.01};
    return table;
}();

// The call that is being made.
struct call_t {
    std::string function;                       // without the prefix mat__
    std::vector<std::function<void()>> after;   // checks and releases, run in order after the call
    std::vector<int32_t *> counts;              // by position: the results that could count an array, or null
    std::vector<std::shared_ptr<void>> memory;  // what the pointers lead to, in blocks of the exact size
};

inline call_t call;

struct parameter_t {
    std::string name;
    size_t position;

    template <class Table>
    auto entry_in(const Table &table) const {
        const auto special = table.find(call.function + " " + name);
        return special != table.end() ? special : table.find(name);
    }
    template <class Table>
    bool is_in(const Table &table) const {
        return entry_in(table) != table.end();
    }
};

template <class T>
T *zeroed(int32_t count) {
    T *array = new T[static_cast<size_t>(std::max(count, 0))]();
    call.memory.emplace_back(array, std::default_delete<T[]>());
    return array;
}

// ---- Sessions ----

constexpr int32_t MAX_ROWS = 1000;  // rows that are read from a raster session; the host decides how many it wants

inline int32_t raster_session() {
    mat__raster_setup_t setup = {};
    mat__raster_special_t symbol = {};
    mat__raster_shape_t element = {}, placed = {flag(), MAT_RASTER_KIND_SYMBOL, {}};
    draw(setup), draw(symbol), draw(element);
    placed.s.sym = {small_length(), small_length(), symbol.sym};
    int32_t session = -1;
    mat__raster_get(&setup, &session);
    mat__raster_add_special(session, &symbol);
    mat__raster_shape(session, &element);
    mat__raster_shape(session, &placed);
    release(symbol), release(element);
    call.after.push_back([=] {
        mat__raster_line_t *row = nullptr;
        for (int32_t i = 0; i < MAX_ROWS && mat__raster_get_line(session, &row) == 0 && row;)
            ++i;
        mat__raster_close(session);
    });
    return session;
}

inline uint32_t sort_session() {
    uint32_t session = 0;
    mat__sort_init(&session);
    for (int32_t i = 0; i < 12; ++i) {
        mat__sort_shape_t shape = {};
        draw(shape);
        mat__sort_shape(session, small_length(), &shape);
    }
    call.after.push_back([=] { mat__sort_free(session); });
    return session;
}

// Sets up what a function needs besides its arguments.
inline void prepare() {
    mat__cop_set_accuracy(below(4));
    if (call.function.starts_with("plcm_")) {
        mat__shape_t *pads = zeroed<mat__shape_t>(12);
        for (int32_t i = 0; i < 12; ++i)
            pads[i] = i < 10 ? pad(i) : area_shape();
        mat__plcm_ctor();
        mat__plcm_set_workspace(pads, nullptr, 12);
        call.after.push_back(mat__plcm_dtor);
    }
    if (call.function.starts_with("debug_")) {  // The input file is a dump of two shapes.
        std::remove("C:/tmp/mat_debug.out");
        for (mat__shape_t shape : {mat__shape_t{}, mat__shape_t{}}) {
            draw(shape);
            mat__debug_write_shape(&shape);
            release(shape);
        }
        std::rename("C:/tmp/mat_debug.out", "C:/tmp/mat_debug.in");
    }
}

// ---- Values ----

inline int32_t integer(const parameter_t &p) {
    if (p.is_in(REQUESTED_CAPACITIES)) return std::min(field(below(4)), MAX_CAPACITY);
    if (p.is_in(CHOICES)) {
        const auto &values = p.entry_in(CHOICES)->second;
        return field(values[state.rng() % values.size()]);
    }
    if (p.is_in(COUNTS)) return state.count;
    if (p.name == "rsd") return field(raster_session());
    if (p.name == "sortd") return field(static_cast<int32_t>(sort_session()));
    if (p.is_in(X_COORDINATES)) return field(saturated(state.frame.x + place() * state.frame.half));
    if (p.is_in(Y_COORDINATES)) return field(saturated(state.frame.y + place() * state.frame.half));
    if (p.is_in(LARGE_LENGTHS)) return length(one_of({1, 2}));
    if (p.is_in(STEPS)) return length(one_of({3, 8}));
    return p.is_in(SIGNED_LENGTHS) && flag() ? saturated(-1.0 * small_length()) : small_length();
}

inline double real(const parameter_t &p) {
    if (!p.is_in(REAL_CHOICES)) return field(1.0 * integer(p));
    const auto &values = p.entry_in(REAL_CHOICES)->second;
    return field(values[state.rng() % values.size()]);
}

inline const char *text(const parameter_t &p) {
    if (p.name == "file") return __FILE__;
    if (p.name.ends_with("pattern")) return is_extreme() ? one_of({"", "0", "x"}) : one_of({"1", "123"});
    static const std::string LONG_TEXT(500, 'w');
    return is_extreme() ? one_of({"", "\xff\x01~", "%s%n", LONG_TEXT.c_str()}) : "Board 42";
}

// ---- Pointers ----

// Results, and the arrays of numbers that the headers describe one by one.
template <class T>
T *numbers(const parameter_t &p) {
    std::vector<double> values;
    const auto add = [&](int32_t count, auto &&next) { std::generate_n(std::back_inserter(values), count, next); };
    if (p.name == "dash_len") add(10, [] { return length(10); });
    if (p.name == "angles") add(2, [] { return field(one_of({0.0, 30.0, 90.0})); });
    if (p.name == "sizes")
        add(3 * state.count, [i = 0]() mutable { return ++i % 3 ? length(2 + below(9)) : field(5); });
    if (p.is_in(names_t{"types", "values", "s_arr_f_ind", "isls_array"})) add(state.count, [] { return below(5); });
    if (p.is_in(names_t{"x", "y", "w"})) add(1, [&] { return integer(p); });
    if (p.is_in(names_t{"angle", "ang", "sweep", "start_angle"})) add(1, [] { return field(1.0); });
    if (p.is_in(names_t{"shapes_num", "nshapes_p", "num_cont_op_p"})) add(1, [] { return state.count; });

    T *array =
        zeroed<T>(p.is_in(CAPACITIES) ? p.entry_in(CAPACITIES)->second : std::max<int32_t>(1, std::ssize(values)));
    std::ranges::transform(values, array, [](double v) { return static_cast<T>(v); });
    if constexpr (std::is_same_v<T, int32_t>) call.counts[p.position] = array;
    return array;
}

// An array that the library makes or replaces. The next int32_t result counts it, or else the one before it.
template <class T>
T **array_result(const parameter_t &p) {
    T **result = zeroed<T *>(1);
    if constexpr (std::is_same_v<T, mat__shape_t>) {
        if (p.name == "shapes" || p.name == "shapes_p") draw_chain(*result = new_array<T>(state.count), state.count);
    } else if constexpr (std::is_same_v<T, mat__cop_shape_t>) {
        if (state.count > 0) *result = new_array<T>(state.count);
        for (int32_t i = 0; i < state.count; ++i)
            (*result)[i].shape = {MAT_SHAPE_CONT, {.cont = contour()}};
    }
    if (p.is_in(NOT_OWNED)) return result;
    call.after.push_back([=] {
        const auto is_count = [](const int32_t *count) { return count != nullptr; };
        const auto next = std::find_if(call.counts.begin() + p.position, call.counts.end(), is_count);
        const auto last = std::find_if(call.counts.rbegin(), call.counts.rend(), is_count);
        release_array(*result, next != call.counts.end() ? **next : last != call.counts.rend() ? **last : 0);
    });
    return result;
}

template <class T>
void draw_entries(T *entries, int32_t count, const parameter_t &) {
    for (int32_t i = 0; i < count; ++i)
        draw(entries[i]);
}

inline void draw_entries(mat__shape_t *shapes, int32_t count, const parameter_t &p) {
    const bool wants_chain =
        call.function.starts_with("pline_") || call.function.starts_with("poly_") || call.function.starts_with("util_");
    const bool wants_edge = names_t{"dist_virt", "query_sin", "query_close_tri", "util_drive"}.contains(call.function);
    if (p.is_in(ARRAYS) && wants_chain && below(4)) return draw_chain(shapes, count);
    for (int32_t i = 0; i < count; ++i) {
        if (call.function.starts_with("plcm_") && below(8))
            shapes[i] = pad(i);
        else if (wants_edge && !is_extreme())
            shapes[i] = plain_shape(one_of({MAT_SHAPE_SEG, MAT_SHAPE_SEG, MAT_SHAPE_CURVE}));
        else
            flag() ? draw(shapes[i]) : draw_area(shapes[i]);
    }
}

inline bool wants_polygon(const parameter_t &p) {
    if (call.function == "poly_free") return true;
    return p.name.find("poly") != std::string::npos && !call.function.starts_with("sip_") && !is_extreme();
}

inline void draw_entries(mat__cont_rec_t **conts, int32_t count, const parameter_t &p) {
    for (int32_t i = 0; i < count; ++i) {
        if (wants_polygon(p))
            conts[i] = polygon();
        else
            draw(conts[i]);
    }
}

// Has the bytes of an input compared after the call.
inline void expect_unchanged(const void *input, size_t size) {
    call.after.push_back([=, before = std::string(static_cast<const char *>(input), size)] {
        require(std::memcmp(input, before.data(), size) == 0, "a const argument was changed");
    });
}

// One record or an array of them.
template <class T>
T *records(const parameter_t &p, bool is_const) {
    const bool is_array =
        p.is_in(ARRAYS) && !std::is_same_v<T, mat__poly_list_t> && !std::is_same_v<T, mat__fill_poly_list_t>;
    const int32_t count = p.is_in(CAPACITIES) ? p.entry_in(CAPACITIES)->second
                          : is_array          ? std::max(state.count, 0)
                                              : 1;
    T *entries = zeroed<T>(count + (call.function == "util_shapes_to_outline"));  // It appends a shape.
    const bool is_input = is_const || (p.position == 0 ? !p.is_in(FIRST_RESULTS) : p.is_in(LATER_INPUTS));
    if (is_input || !OWNS_MEMORY<T>) draw_entries(entries, count, p);
    if (is_const) expect_unchanged(entries, count * sizeof(T));
    if (!p.is_in(NOT_OWNED))
        call.after.push_back([=] { std::for_each_n(entries, count, [](T &entry) { release(entry); }); });
    return entries;
}

// A contour, a polygon, an edge or an array of edges.
inline mat__cont_rec_t *contour_or_edges(const parameter_t &p, bool is_const) {
    if (p.name.starts_with("edge") || p.name == "e" || p.name == "seg_p") {
        const int32_t count = p.is_in(ARRAYS) ? state.count : 1;
        mat__cont_rec_t *edges = zeroed<mat__cont_rec_t>(count);
        if (count > 1) as_one_field([&] { std::ranges::copy(ring(count, 0, 0, 0.9), edges); });
        if (count != 1) return edges;
        edges->flags.type = one_of({MAT_CONT_TYPE_SEG, MAT_CONT_TYPE_CURVE});
        edges->flags.type == MAT_CONT_TYPE_SEG ? draw(edges->e.seg) : draw(edges->e.curve);
        return edges;
    }
    mat__cont_rec_t *cont = nullptr;
    draw_entries(&cont, 1, p);
    int32_t count = 0;
    if (is_const && mat__cont_get_nrec(cont, &count) == 0) expect_unchanged(cont, count * sizeof *cont);
    if (!p.is_in(NOT_OWNED)) call.after.push_back([=]() mutable { release(cont); });
    return cont;
}

template <class T>
T argument(const parameter_t &p) {
    using target = std::remove_const_t<std::remove_pointer_t<T>>;
    constexpr bool is_const = std::is_const_v<std::remove_pointer_t<T>>;
    if constexpr (std::is_same_v<T, uint8_t> || std::is_same_v<T, int8_t>) {
        return static_cast<T>(flag());
    } else if constexpr (std::is_integral_v<T>) {
        return static_cast<T>(integer(p));
    } else if constexpr (std::is_same_v<T, double>) {
        return real(p);
    } else if constexpr (!std::is_pointer_v<T>) {
        return *records<T>(p, true);
    } else if constexpr (std::is_function_v<target>) {
        return nullptr;
    } else if constexpr (std::is_same_v<T, const char *>) {
        return text(p);
    } else if constexpr (std::is_void_v<target>) {
        return zeroed<mat__fitcont_place_t>(1);
    } else if constexpr (std::is_arithmetic_v<target>) {
        return numbers<target>(p);
    } else if constexpr (std::is_same_v<target, mat__cont_rec_t>) {
        return contour_or_edges(p, is_const);
    } else if constexpr (std::is_same_v<target, mat__voronoi_t>) {
        return *records<mat__voronoi_t *>(p, is_const);
    } else if constexpr (std::is_same_v<target, mat__cont_rec_t *>) {
        return p.name == "edges_p" ? array_result<mat__cont_rec_t>(p) : records<target>(p, false);
    } else if constexpr (std::is_pointer_v<target> && !std::is_same_v<target, mat__voronoi_t *>) {
        return const_cast<T>(array_result<std::remove_const_t<std::remove_pointer_t<target>>>(p));
    } else {
        return records<target>(p, is_const);
    }
}

// ---- Arguments that depend on each other, and unusual ownership ----

// The address of each argument of the call.
struct arguments_t {
    std::vector<void *> addresses;

    template <class T>
    T &at(size_t position) const {
        return *static_cast<T *>(addresses[position]);
    }
};

// For calls that put a new contour in the place of one that stays the caller's.
inline void release_if_replaced(mat__cont_rec_t **place) {
    call.after.push_back([=, old = *place]() mutable {
        if (*place != old) release(old);
    });
}

inline void adjust(std::initializer_list<void *> addresses) {
    using cont_t = mat__cont_rec_t *;
    const arguments_t a = {addresses};
    const std::string &f = call.function;
    const auto after = [](std::function<void()> step) { call.after.insert(call.after.begin(), step); };

    if (f == "util_rebuild_cont" || f == "poly_fix_poly_with_illegal_segments" ||
        (f == "fitcontsp_resize_cont" && a.at<int32_t>(1) == 0))
        release_if_replaced(a.at<cont_t *>(0));
    if (f == "trans_shape" && a.at<mat__shape_t *>(0)->type == MAT_SHAPE_CONT)
        release_if_replaced(&a.at<mat__shape_t *>(0)->s.cont);
    if (f == "cont_link") after([cont = a.at<cont_t>(0)] { mat__cont_free(cont); });
    if (f == "raster_get") {
        *a.at<int32_t *>(1) = -1;
        after([session = a.at<int32_t *>(1)] { mat__raster_close(*session); });
    }
    if (f == "sort_init") after([session = a.at<uint32_t *>(0)] { mat__sort_free(*session); });
    // These results share the points of a point polygon.
    if (f == "util_thick_edge" || f == "util_shapes_to_outline" || f == "util_shapes_to_outline2") {
        mat__shape_t *shape = a.at<mat__shape_t *>(f == "util_thick_edge" ? 1 : 6);
        after([shape] { shape->type &= ~uint32_t{MAT_SHAPE_POLY}; });
    }
    if (f == "util_add_shape") after([count = a.at<int32_t *>(1)] { *count = 0; });  // The entry owns nothing.
    if (f == "vec_bissec") {
        mat__seg_t *next = zeroed<mat__seg_t>(1);
        *next = {a.at<mat__seg_t *>(0)->pe, a.at<mat__seg_t *>(1)->pe};
        a.at<mat__seg_t *>(1) = next;
    }
    if (f == "query_close_tri" || f == "query_sin") {
        mat__shape_t *next = zeroed<mat__shape_t>(1);
        *next = *a.at<mat__shape_t *>(1);
        if (next->type == MAT_SHAPE_SEG) next->s.seg.ps = a.at<mat__shape_t *>(0)->s.seg.pe;
        if (a.at<mat__shape_t *>(0)->type <= MAT_SHAPE_CURVE) a.at<mat__shape_t *>(1) = next;
    }
    if (f == "cop_do") {  // A plane that was edited in place is the result too.
        after([operands = a.at<mat__cop_shape_t *>(0), result = a.at<cont_t *>(2)] {
            if (state.count > 0 && operands->shape.type == MAT_SHAPE_CONT && operands->shape.s.cont == *result)
                *result = nullptr;
        });
    }
    if (f == "cont_hole_op") {
        const mat__point_t point = point_at(-1.5 / 7, -1 / 7.0);
        mat__cont_get_hole(*a.at<cont_t *>(0), 0, &point, &a.at<cont_t>(1), &a.at<int32_t>(2), zeroed<uint8_t>(1));
    }
    if (f == "cont_remove_vertex") {
        auto *corner = a.at<mat__cont_corner_t *>(1) = zeroed<mat__cont_corner_t>(1);
        mat__cont_get_closest(*a.at<cont_t *>(0), point_at(place(), 0), MAT_CONT_CLOSEST_CORNER, zeroed<int32_t>(1),
                              nullptr, corner);
    }
    if (f == "fitcont_combine_two_contours" || f == "fitcontsp_move2touch") {
        for (cont_t *cont : {&a.at<cont_t>(0), &a.at<cont_t>(1)}) {
            if (mat__cont_shift_to_0(*cont, zeroed<mat__trans_t>(1), cont) == 0)
                call.after.push_back([shifted = *cont]() mutable { release(shifted); });
        }
    }
}

}  // namespace extreme
