// Calls every export with well-formed but extreme arguments: coordinates at the ends of the range, sizes of 0, below 0
// and huge, degenerate arcs, empty contours. Nothing may crash or overflow.
//
//     extreme_calls [CASES [NAME [FIRST_CASE [SECONDS]]]]
//
// Shapes that span the coordinate range keep the raster engine busy for many seconds. A call is therefore abandoned after
// SECONDS of processor time, and listed; run it alone with more time to tell a long call from an endless one.
//
// The arguments come from the types and names of the parameters, so a new function is covered as soon as it is declared.
// Records that are not listed in `draw` are passed as zeros.
#include <sys/mman.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "exports/all_headers.inc"
#include "vez/lowlevel.h"

namespace {

constexpr int32_t ARRAY_SIZE = 4;     // Every pointer argument leads to this many entries.
constexpr int32_t MAX_ABANDONED = 3;  // calls of one function, after which its other cases are left out

// Parameters that count the entries of an array, or that name one.
const std::set<std::string> COUNTS = {"n",        "num",       "n_edges",    "n_poly",     "num_cont_op", "num_in",
                                      "num_pack", "num_polys", "num_shapes", "num_sr",     "array_dim",   "n_in_set",
                                      "alloc",    "nalloc",    "lines",      "iterations", "depth"};

// Self-tests take seconds, and dumps write files.
bool is_left_out(const std::string &name) {
    return name.starts_with("mat__debug_");
}

std::minstd_rand rng;

template <class T>
T one_of(std::initializer_list<T> values) {
    return values.begin()[rng() % values.size()];
}

template <class T>
T *zeroed(size_t count) {
    return static_cast<T *>(vez__mem_calloc(count, sizeof(T), 1, __FILE__, __LINE__));
}

template <class T>
void draw(T &) {}

template <class... T>
void draw_all(T &...values);

void draw(int32_t &v) {
    v = rng() % 2 ? one_of({0, 1, -1, 2, 3, 100, 10160, -10160, 1000000, -1000000, 1 << 30, -(1 << 30), INT32_MAX,
                            -INT32_MAX, INT32_MIN})
                  : static_cast<int32_t>(rng() % 2000000) - 500000;
}

void draw(uint32_t &v) {
    v = one_of({0u, 1u, 2u, 3u, 10160u, 1000000u, 1u << 31, UINT32_MAX});
}

void draw(uint8_t &v) {
    v = rng() % 2;
}

void draw(double &v) {
    v = one_of({0.0, 1.0, -1.0, 0.6, 0.8, 1e-9, 90.0, 10160.0, -1e6, 2147483647.0, -2147483648.0, 1e18});
}

void draw(mat__width_t &w) {
    w.cap = rng() % 2;
    w.r = one_of({0u, 1u, 10160u, 100000u, 1u << 30, 0x7fffffffu}) & 0x7fffffffu;
}

// clang-format off
void draw(mat__point_t &p) { draw_all(p.x, p.y); }
void draw(mat__dpoint_t &p) { draw_all(p.x, p.y); }
void draw(mat__fitcontsp_pt_t &p) { draw_all(p.x, p.y); }
void draw(mat__limits_t &b) { draw_all(b.x_min, b.y_min, b.x_max, b.y_max); }
void draw(mat__seg_t &s) { draw_all(s.ps, s.pe); }
void draw(mat__line_t &l) { draw_all(l.seg, l.w); }
void draw(mat__circle_t &c) { draw_all(c.pc, c.r); }
void draw(mat__dcircle_t &c) { draw_all(c.pc, c.r); }
void draw(mat__dcurve_t &c) { draw_all(c.ps, c.pe, c.pc); }
void draw(mat__square_t &s) { draw_all(s.pc, s.r); }
void draw(mat__rect_t &r) { draw_all(r.pll, r.w, r.h); }
void draw(mat__place_border_t &b) { draw(b.border); }
void draw(mat__ip_t &ip) { mat__int_construct(&ip, 4); }
// clang-format on

void draw(mat__curve_t &c) {
    draw_all(c.ps, c.pe, c.pc);
    if (rng() % 2) c.pe = rng() % 2 ? c.ps : c.pc;
    c.flags.cw = rng() % 2;
}

void draw(mat__arc_t &arc) {
    mat__curve_t curve = {};
    draw_all(curve, arc.w);
    arc = {curve.ps, curve.pe, curve.pc, curve.flags, arc.w};
}

void draw(mat__trans_t &t) {
    draw_all(t.origin, t.offset);
    t.mirror = rng() % 2;
    mat__trans_set_angle(&t, one_of({0.0, 90.0, 180.0, 270.0, 33.0}));
}

void draw(mat__place_consts_t &c) {
    draw_all(c.compact, c.poly_dist_x, c.poly_dist_y, c.border_dist);
    c.angle = one_of({-1, 0, 1});
}

void draw(mat__simple_t &simple) {
    simple.p = zeroed<mat__point_t>(ARRAY_SIZE);
    simple.num_p = rng() % (ARRAY_SIZE + 1);
    for (int32_t i = 0; i < simple.num_p; ++i)
        draw(simple.p[i]);
}

// A shape that is no contour and no point polygon.
void draw_plain(mat__shape_t &shape) {
    shape.type = 1u << rng() % 8;
    if (shape.type <= MAT_SHAPE_SEG)
        draw(shape.s.seg);
    else if (shape.type == MAT_SHAPE_LINE)
        draw(shape.s.line);
    else if (shape.type == MAT_SHAPE_CIRCLE || shape.type == MAT_SHAPE_SQUARE)
        draw(shape.s.circle);
    else if (shape.type == MAT_SHAPE_RECT)
        draw(shape.s.rect);
    else
        draw(shape.s.arc);
}

// Whatever the library makes of extreme shapes: an empty contour, a bare polygon, or a contour of several.
void draw(mat__cont_rec_t *&cont) {
    mat__cont_create_fn(8, &cont, __FILE__, __LINE__);
    for (uint32_t tries = rng() % 8; tries > 0; --tries) {
        mat__shape_t shape = {};
        mat__cont_rec_t *poly = nullptr;
        draw_plain(shape);
        if (mat__cont_shape(&shape, &poly) != 0) continue;
        if (tries % 2) {
            cont = poly;
            return;
        }
        mat__cont_add_phys_cont(poly, &cont);
    }
}

void draw(mat__shape_t &shape) {
    if (rng() % 5) return draw_plain(shape);
    shape.type = MAT_SHAPE_CONT;
    draw(shape.s.cont);
}

void draw(mat__cop_shape_t &operand) {
    draw(operand.shape);
    operand.op = one_of<int16_t>({MAT_COP_OP_UNION, MAT_COP_OP_DIFF});
}

template <class... T>
void draw_all(T &...values) {
    (draw(values), ...);
}

mat__cont_rec_t *edges() {
    auto *records = zeroed<mat__cont_rec_t>(ARRAY_SIZE);
    for (int32_t i = 0; i < ARRAY_SIZE; ++i) {
        records[i].flags.type = rng() % 2 ? MAT_CONT_TYPE_SEG : MAT_CONT_TYPE_CURVE;
        draw(records[i].e.curve);
    }
    return records;
}

// `parameter` is the text of its declaration.
template <class T>
T argument(const std::string &parameter) {
    const std::string name = parameter.substr(parameter.find_last_of(" *") + 1);
    using target = std::remove_cv_t<std::remove_pointer_t<T>>;
    if constexpr (!std::is_pointer_v<T>) {
        T value = {};
        draw(value);
        if constexpr (std::is_integral_v<T>) {
            if (COUNTS.contains(name)) value = static_cast<T>(rng() % (ARRAY_SIZE + 1));
        }
        return value;
    } else if constexpr (std::is_function_v<target>) {
        return nullptr;
    } else if constexpr (std::is_same_v<target, mat__cont_rec_t>) {
        if (name.find("edge") != std::string::npos || (name.size() <= 2 && name[0] == 'e')) return edges();
        mat__cont_rec_t *cont = nullptr;
        draw(cont);
        return cont;
    } else {
        void *memory = zeroed<char>(4096);
        if constexpr (requires { sizeof(target); } && !std::is_arithmetic_v<target>) {
            for (int32_t i = 0; i < ARRAY_SIZE; ++i)
                draw(static_cast<target *>(memory)[i]);
        }
        return static_cast<T>(memory);
    }
}

template <class Result, class... Args>
void call(Result (*function)(Args...), const char *parameters) {
    std::istringstream list(parameters);
    [[maybe_unused]] const auto next = [&] {
        std::string parameter;
        std::getline(list, parameter, ',');
        return parameter;
    };
    std::apply(function, std::tuple<Args...>{argument<Args>(next())...});
}

struct options_t {
    int32_t cases, first;
    double seconds;
};

// The cases of a function run in a process of their own, which tells the number of the case under way.
template <class Function>
bool survives(const char *name, Function function, const char *parameters, const options_t &options) {
    static auto &current = *static_cast<int32_t *>(
        mmap(nullptr, sizeof(int32_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const auto microseconds = static_cast<long>(options.seconds * 1e6);
    const itimerval limit = {{}, {microseconds / 1000000, microseconds % 1000000}};
    current = options.first;
    for (int32_t abandoned = 0; abandoned < MAX_ABANDONED; ++abandoned, ++current) {
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            for (; current < options.first + options.cases; ++current) {
                setitimer(ITIMER_PROF, &limit, nullptr);
                rng.seed(std::mt19937(current)());
                call(function, parameters);
            }
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        if (status == 0) break;
        const bool is_abandoned = WIFSIGNALED(status) && WTERMSIG(status) == SIGPROF;
        std::printf("%s: %s in case %d\n", name, is_abandoned ? "abandoned" : "FAULT", current);
        if (!is_abandoned) return false;
    }
    return true;
}

}  // namespace

int main(int argc, char **argv) {
    const options_t options = {argc > 1 ? std::atoi(argv[1]) : 200, argc > 3 ? std::atoi(argv[3]) : 0,
                               argc > 4 ? std::atof(argv[4]) : 0.2};
    const std::string prefix = argc > 2 ? argv[2] : "";
    vez__log_set_output([](void *, const char *, const char *) {}, nullptr);

    int functions = 0, faults = 0;
#define DECLARED(name, parameters)                                       \
    if (std::string(#name).starts_with(prefix) && !is_left_out(#name)) { \
        ++functions;                                                     \
        faults += !survives(#name, name, parameters, options);           \
    }
#include "exports/parameters.inc"
    std::printf("%d functions called %d times each: %d faults\n", functions, options.cases, faults);
    return faults || !functions;
}
