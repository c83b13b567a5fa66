// Calls every function that the public headers declare with each of its pointers null in turn, and the others good.
//
// The names come from the headers (exported_names.inc, made by the build), the arguments from the functions' own types,
// so a new function is covered as soon as it is declared. Nothing may crash or hang, and a call that succeeds with all
// its pointers must fail without the one for a result.

#include <dlfcn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "exports/all_headers.inc"
#include "vez/lowlevel.h"

namespace {

// Results that a call may succeed without: left out by choice, or not reached by it. Positions count from 0.
constexpr struct {
    // Matched whole against the text that EXPORTED makes of the function's name, so a renamed
    // function loses its entry here.
    std::string_view name;
    // Bit i stands for argument i. For mat__sip_fix the value is 2 | 4 = 6, which exempts the
    // second and third arguments and no other.
    uint32_t arguments;  // a bit each
} optional_results[] = {
    {"mat__clip_free", 1u << 1},
    {"mat__cont_free", 1u << 0},
    {"mat__cont_holes_isls", 1u << 1 | 1u << 2 | 1u << 3},
    {"mat__cont_order_poly_to_cont", 1u << 0 | 1u << 2},
    {"mat__cont_symmetry_axis", 1u << 2},
    {"mat__cop_do", 1u << 0},
    {"mat__cop_free", 1u << 2},
    {"mat__dist_pt2limits", 1u << 4},
    {"mat__dist_pt2shape_virt", 1u << 2 | 1u << 3 | 1u << 4},
    {"mat__dist_virt", 1u << 3 | 1u << 4},
    {"mat__fill_ellipse", 1u << 3 | 1u << 4},
    {"mat__fitcontsp_init", 1u << 0 | 1u << 1},
    {"mat__int_virt_seg2seg", 1u << 4 | 1u << 5},
    {"mat__multiplace_init", 1u << 4},
    {"mat__pline_edges2plines", 1u << 0 | 1u << 5},
    {"mat__pline_edges2plines_c", 1u << 0 | 1u << 8},
    {"mat__pline_sort_polys", 1u << 0 | 1u << 5},
    {"mat__pline_sort_polys_pcad", 1u << 0 | 1u << 2},
    {"mat__pline_sort_thick_polys", 1u << 0 | 1u << 6},
    {"mat__poly_free", 1u << 0},
    {"mat__poly_si", 1u << 2},
    {"mat__query_line_cross_sect", 1u << 3 | 1u << 4},
    {"mat__sip_edges2cont_and_fix", 1u << 0 | 1u << 4 | 1u << 5 | 1u << 6},
    {"mat__sip_fix", 1u << 1 | 1u << 2},
    {"mat__sip_fix_by_enlarge", 1u << 2},
    {"mat__sip_fix_by_enlarge2", 1u << 2},
    {"mat__sip_fix_simple", 1u << 1 | 1u << 2},
    {"mat__sip_fix_suit", 1u << 1 | 1u << 2 | 1u << 3},
    {"mat__sliver", 1u << 3 | 1u << 4},
    {"mat__trans_angle_axis", 1u << 0},
    {"mat__trans_outline_merge", 1u << 0 | 1u << 1},
    {"mat__util_get_edge_pse", 1u << 1 | 1u << 2},
    {"mat__util_shapes_to_outline", 1u << 0},
    {"mat__util_shapes_to_outline2", 1u << 0},
    {"mat__util_sip_fix", 1u << 1},
    {"mat__vec_project_on_curve", 1u << 3},
    {"mat__vec_set_debug_env", 1u << 0},
};

// What a contour argument points to.
enum kind_t {
    // try_nulls runs from ZEROS up to KINDS, so ZEROS stays first and KINDS last. Every kind but
    // ZEROS also turns the numeric arguments from 0 to 1.
    ZEROS,
    CONTOUR,
    POLYGON,
    EDGE,
    KINDS
};
// Indexed by kind_t, so the order must follow the enum.
constexpr const char *kind_names[] = {"zeros", "a contour", "a polygon", "an edge"};

// Writes the records by hand instead of calling the library. A contour is a header, its limits, a
// polygon, its limits and four edges; a polygon starts at the third of these, and an edge is the
// four segments alone.
mat__cont_rec_t *square(kind_t kind) {
    constexpr mat__limits_t box = {0, 0, 1000000, 1000000};
    // The first corner is repeated at the end, so that edge i can run from corner i to corner i +
    // 1 without wrapping round. The order is clockwise: up, right, down, left.
    constexpr mat__point_t corners[] = {{0, 0}, {0, 1000000}, {1000000, 1000000}, {1000000, 0}, {0, 0}};
    auto *rec = static_cast<mat__cont_rec_t *>(vez__mem_calloc(64, sizeof(mat__cont_rec_t), 0, __FILE__, __LINE__));
    if (kind == ZEROS) return rec;
    auto *at = rec;
    if (kind == CONTOUR) {
        // The count must equal the records written below: 1 header + 1 limits + 1 polygon + 1
        // limits + 4 edges = 8.
        at->e.hdr.nrec = 8;
        at->e.hdr.nalloc = 64;
        at->e.hdr.h_ind_id = -1;
        ++at;
        at->flags.type = MAT_CONT_TYPE_LIM;
        at->e.lim.limits = box;
        ++at;
    }
    if (kind != EDGE) {
        at->flags.type = MAT_CONT_TYPE_POLY;
        at->e.poly.nedge = 4;
        // A bare polygon states the room of the block itself, the 64 records allocated above.
        // Inside a contour the header has already stated it.
        at->e.poly.nalloc = kind == POLYGON ? 64 : 0;
        at->e.poly.ntop = 1;
        at->e.poly.ytop = box.y_max;
        at->e.poly.next_isl = -1;
        at->e.poly.flags.is_island = 1;
        at->e.poly.flags.is_checked = 1;
        ++at;
        at->flags.type = MAT_CONT_TYPE_LIM;
        at->e.lim.limits = box;
        ++at;
    }
    // `at` stands just behind whatever was written before, so the edges fill records 4 to 7 of a
    // contour, 2 to 5 of a polygon and 0 to 3 of a bare edge.
    for (int i = 0; i < 4; ++i, ++at) {
        at->flags.type = MAT_CONT_TYPE_SEG;
        at->e.seg = {corners[i], corners[i + 1]};
    }
    return rec;
}

// A good argument of type T.
template <class T>
T good(kind_t kind) {
    // Structures passed by value, and enumerations, which are not arithmetic types, are zero for
    // every kind.
    if constexpr (!std::is_pointer_v<T>) {
        if constexpr (std::is_arithmetic_v<T>)
            return static_cast<T>(kind == ZEROS ? 0 : 1);
        else
            return T{};
    } else if constexpr (std::is_function_v<std::remove_pointer_t<T>>) {
        // The unary plus turns the lambda into a plain function pointer, since a closure object
        // cannot be cast to one.
        return reinterpret_cast<T>(reinterpret_cast<void (*)()>(+[]() -> int32_t { return 0; }));
    } else {
        using target = std::remove_cv_t<std::remove_pointer_t<T>>;
        if constexpr (std::is_same_v<target, mat__cont_rec_t>) return square(kind);
        // One zeroed block of 4096 bytes serves any target, so neither void nor a type that is
        // only declared needs a sizeof. This test frees none of the arguments: they go when the
        // child process ends.
        void *memory = vez__mem_calloc(1, 4096, 1, __FILE__, __LINE__);
        if constexpr (std::is_same_v<target, mat__cont_rec_t *>) {
            *static_cast<mat__cont_rec_t **>(memory) = square(kind);
        } else if constexpr (std::is_same_v<target, mat__shape_t>) {
            auto *shape = static_cast<mat__shape_t *>(memory);
            // A shape holds a bare polygon under the same type as a full contour. With ZEROS, the
            // type and all the rest stay 0.
            if (kind == CONTOUR || kind == POLYGON) {
                shape->type = MAT_SHAPE_CONT;
                shape->s.cont = square(kind);
            } else if (kind == EDGE) {
                shape->type = MAT_SHAPE_LINE;
                shape->s.line = {{{0, 0}, {1000000, 0}}, {MAT_CAP_ROUND, 50000}};
            }
        } else if constexpr (std::is_same_v<target, mat__ip_t>) {
            // The mark is set for every kind, ZEROS included, so a function that checks it gets
            // past that check.
            static_cast<mat__ip_t *>(memory)->magic = MAT_INT_MAGIC;
        }
        return static_cast<T>(memory);
    }
}

// Any pointer to something not const is taken for a result. That includes arguments that are both
// read and written, and callbacks, because a function type is never const; those that may be null
// belong in optional_results.
template <class T>
constexpr bool is_result = std::is_pointer_v<T> && !std::is_const_v<std::remove_pointer_t<T>>;

// For mat__sip_fix, with the bits 6, argument 1 gives 6 >> 1 = 3, whose lowest bit is set, while
// argument 0 gives 6, whose lowest bit is not.
bool is_optional(std::string_view name, int argument) {
    for (const auto &one : optional_results)
        if (one.name == name && (one.arguments >> argument & 1)) return true;
    return false;
}

// The call under way, for the report when it never returns.
struct progress_t {
    // The child writes these fields before each call and the parent reads them after its death, so
    // they must lie in shared memory and hold no pointers to the child's own.
    kind_t kind;
    // The position from 0, or -1 while all pointers are good.
    int null_argument;
    int faults;
};

template <class Result, class... Args, size_t... I>
Result call(Result (*function)(Args...), [[maybe_unused]] kind_t kind, [[maybe_unused]] int null_argument,
            std::index_sequence<I...>) {
    return function((std::is_pointer_v<Args> && static_cast<int>(I) == null_argument ? Args{} : good<Args>(kind))...);
}

template <class Result, class... Args>
void try_nulls(const char *name, Result (*function)(Args...), progress_t &progress) {
    if (!(std::is_pointer_v<Args> || ...)) return;  // Nothing can be null, and the self-tests take seconds.
    constexpr auto positions = std::index_sequence_for<Args...>();
    // The last false keeps the array from having no elements: the return above is decided at run
    // time, so this line is compiled for functions without arguments too.
    constexpr bool pointers[] = {std::is_pointer_v<Args>..., false};
    bool needed[] = {is_result<Args>..., false};
    for (int kind = ZEROS; kind < KINDS; ++kind) {
        progress.kind = static_cast<kind_t>(kind);
        // Noted before the call with all pointers good, so that a crash there is not blamed on a
        // null.
        progress.null_argument = -1;
        bool succeeds = false;
        // Only an int32_t is read as a status, with 0 for success. Functions of other types skip
        // this call and are only watched for a crash or a hang.
        if constexpr (std::is_same_v<Result, int32_t>) succeeds = call(function, progress.kind, -1, positions) == 0;
        for (int i = 0; i < static_cast<int>(sizeof...(Args)); ++i) {
            if (!pointers[i]) continue;
            progress.null_argument = i;
            if constexpr (std::is_same_v<Result, int32_t>) {
                const bool failed = call(function, progress.kind, i, positions) != 0;
                // A success without the result counts only if the same kind succeeded with all
                // pointers. Otherwise nothing shows that the call ever got as far as its result.
                if (succeeds && !failed && needed[i] && !is_optional(name, i)) {
                    needed[i] = false;  // reported once
                    std::printf("%s: succeeds with %s and no pointer for its result (argument %d)\n", name,
                                kind_names[kind], i);
                    ++progress.faults;
                }
            } else {
                call(function, progress.kind, i, positions);
            }
        }
    }
}

// Each function has a process of its own, so that a crash is reported with the call that made it.
template <class Function>
int try_in_child(const char *name, void *address, progress_t &progress) {
    // Clears what the function before left, while there is still only one process.
    progress = {};
    // Text still in the buffer would be copied by fork and printed by both processes.
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        // A call that hangs is ended by SIGALRM after 20 seconds, and is then reported like a
        // crash.
        alarm(20);
        try_nulls(name, reinterpret_cast<Function>(address), progress);
        // _exit does not flush, so the faults printed by the child would be lost without this. It
        // is used because exit would also run the handlers inherited from the parent.
        std::fflush(stdout);
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Any other status means that the child never reached _exit(0). The call noted in progress is
    // then the culprit, and the function counts as one fault, whatever it had counted before.
    if (status == 0) return progress.faults;
    const std::string null = progress.null_argument < 0 ? "no" : std::to_string(progress.null_argument);
    std::printf("%s: %s with %s and %s argument null\n", name,
                WIFSIGNALED(status) ? strsignal(WTERMSIG(status)) : "stopped", kind_names[progress.kind], null.c_str());
    return 1;
}

}  // namespace

int main(int argc, char **argv) {
    void *library = argc == 2 ? dlopen(argv[1], RTLD_LAZY) : nullptr;
    if (!library) {
        std::printf("usage: null_calls LIBRARY\n%s\n", argc == 2 ? dlerror() : "");
        return 2;
    }
    // Set before the first fork, so that every child inherits the silent log.
    vez__log_set_output([](void *, const char *, const char *) {}, nullptr);
    // MAP_SHARED is what lets the parent see the child's writes. In ordinary memory each process
    // would have its own copy after fork.
    auto &progress = *static_cast<progress_t *>(
        mmap(nullptr, sizeof(progress_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    int functions = 0, faults = 0;
// The type comes from the declaration through decltype, which does not evaluate the name, and the
// address from the library. A declared name that the library lacks is passed over and not counted.
#define EXPORTED(name)                                                     \
    if (void *address = dlsym(library, #name)) {                           \
        ++functions;                                                       \
        faults += try_in_child<decltype(&name)>(#name, address, progress); \
    }
#include "exports/exported_names.inc"
    std::printf("%d functions called with each pointer null: %d faults\n", functions, faults);
    // Finding no function at all is a failure too, or a wrong library would pass with 0 faults.
    return faults || !functions;
}
