// Calls every export with well-formed but extreme arguments: coordinates at the ends of the range, sizes of 0, below 0
// and huge, degenerate arcs, empty contours.
//
//     extreme_calls [CASES [NAME [FIRST_CASE [SECONDS]]]]
//
// NAME is a regular expression for the functions to call, and SECONDS the processor time that one case may take.
//
// A shape that spans the coordinate range has millions of raster rows or grid cells, which takes seconds. So long
// operations are stopped through the progress display, as a host would, and the few COSTLY functions are spared such
// shapes. With EXTREME_PATIENT in the environment neither is done. With EXTREME_NO_FORK the first function runs in this
// process, for a debugger.
//
// A case fails when it crashes, takes too much time or memory, leaks, leaves a progress frame open, changes a const
// argument or leaves a contour that cannot be read. A function fails too when no case returns 0, since its cases
// then end at its first checks.
//
// The arguments come from the types and names of the parameters (extreme_arguments.h), so a new function is covered as
// soon as it is declared. A new record needs its `draw` and `release` in extreme_records.h.
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <ctime>
#include <filesystem>
#include <regex>
#include <sstream>
#include <tuple>
#include <utility>

#include "extreme_arguments.h"

using namespace extreme;

namespace {

constexpr int32_t DEFAULT_CASES = 200;
constexpr double DEFAULT_SECONDS = 120;      // It is processor time, so the load of the machine hardly counts.
constexpr long MAX_KILOBYTES = 3000 * 1000;  // A pattern fill at its limit of shapes takes about 2 GB.
constexpr double SLOW_SECONDS = 1;           // Slower cases are listed.
constexpr int32_t MAX_FAULTS = 3;            // After so many, the other cases of a function are left out.

// These return no status.
const names_t NO_STATUS = {"sip_tolerance", "plcm_quality2score"};

// These can take seconds without a chance to stop them.
const std::regex COSTLY("clip_(partial_hatch|around_pad)|raster_.*|sliver|util_drive|place_(create|for|delete)_pack.*");

// These take seconds whatever their arguments.
const names_t SELF_TESTS = {"debug_check_pt_in_curve", "debug_check_dpt_in_dcurve"};

struct export_t {
    const char *name;  // without the prefix mat__
    const char *declaration;
    bool (*call)(const parameter_t *);  // It tells whether the result was 0.
};

// ---- One case ----

template <class Result, class... Args>
bool draw_and_call(Result (*function)(Args...), const parameter_t *parameters) {
    [[maybe_unused]] const auto next = [&]() -> const parameter_t & { return *parameters++; };
    std::tuple<Args...> arguments{argument<Args>(next())...};
    std::apply([](auto &...each) { adjust({&each...}); }, arguments);
    if constexpr (std::is_same_v<Result, int32_t>) {
        return std::apply(function, arguments) == 0;
    } else {
        std::apply(function, arguments);
        return true;
    }
}

const export_t EXPORTS[] = {
#define DECLARED(name, parameters) {&#name[5], parameters, [](const parameter_t *p) { return draw_and_call(name, p); }},
#include "exports/parameters.inc"
};

std::vector<parameter_t> parameters_of(const export_t &function) {
    std::vector<parameter_t> parameters;
    std::istringstream list(function.declaration);
    for (std::string text; std::getline(list, text, ',');)
        parameters.push_back({text.substr(text.find_last_of(" *") + 1), parameters.size()});
    return parameters;
}

// The host stops an operation after so many reports of progress, unless it is patient.
constexpr int32_t MAX_REPORTS = 1000;
const bool IS_PATIENT = std::getenv("EXTREME_PATIENT");

// A request to stop is forgotten when the outermost frame opens, so it outlives a frame only inside another one.
bool has_open_frame() {
    uint8_t stop = 0;
    for (const vez__com_display_fn_t display :
         {+[](void *, const char *, double) { return 1; }, vez__com_display_fn_t{}}) {
        vez__com_set_display(display, nullptr);
        vez__com_progress_frame_open("", 1, __FILE__, __LINE__, &stop);
        vez__com_progress_frame_close("", __FILE__, __LINE__, nullptr);
    }
    return stop;
}

// `fields` is the number of fields of a sound call, or 0 to make that call.
bool run_case(const export_t &function, int32_t number, int32_t fields) {
    const std::vector<parameter_t> parameters = parameters_of(function);
    state = {};
    state.rng.seed(std::mt19937(static_cast<uint32_t>(number))());
    state.is_frugal = !IS_PATIENT && std::regex_match(function.name, COSTLY);
    state.count = one_of({3, 4, 6, 8});
    if (fields > 0) {
        if (below(4) == 0) state.frame = extreme_frame();
        if (below(8) == 0) state.count = one_of({-1, 0, 1, 2, 30});
        if (below(8) == 0) state.one_in = 3;
        for (int32_t i = below(3); i > 0; --i)
            state.chosen[i - 1] = 1 + below(fields);
    }
    call = {function.name, {}, std::vector<int32_t *>(parameters.size()), {}};
    vez__com_set_display(
        [](void *reports, const char *, double) -> int32_t {
            return !IS_PATIENT && ++*static_cast<int32_t *>(reports) > MAX_REPORTS;
        },
        zeroed<int32_t>(1));
    prepare();
    const bool is_ok = function.call(parameters.data());
    for (const auto &step : call.after)
        step();
    require(!has_open_frame(), "a progress frame was left open");
    return is_ok;
}

// Modules keep scratch memory for their next call, so only what grows on every repetition is a leak.
bool run_case_without_leak(const export_t &function, int32_t number, int32_t fields) {
    for (int32_t repetition = 0; repetition < 4; ++repetition) {
        const int64_t held = vez__mem_held();
        const bool is_ok = run_case(function, number, fields);
        require(vez__mem_bad() == 0, "a block was freed that was not held");
        if (vez__mem_held() <= held) return is_ok;
    }
    vez__mem_visit(
        [](void *is_listed, const void *, size_t, const char *file, int32_t line) {
            if (!std::exchange(*static_cast<bool *>(is_listed), true)) std::fprintf(stderr, "%s:%d: ", file, line);
        },
        zeroed<bool>(1));
    require(false, "this block has leaked");
    return false;
}

// ---- The cases of a function, in a process of their own ----

struct options_t {
    int32_t cases, first;
    double seconds;
};

// It is shared with the parent process, which goes on behind a case that has failed.
struct progress_t {
    int32_t current, successes;
    double seconds;
};

double processor_seconds() {
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

volatile double deadline;

void watch(int) {
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    if (usage.ru_maxrss > MAX_KILOBYTES) std::raise(SIGXFSZ);
    if (processor_seconds() > deadline) std::raise(SIGXCPU);
}

void run_cases(const export_t &function, const options_t &options, progress_t &progress) {
    const itimerval ticks = {{0, 50000}, {0, 50000}};
    deadline = DEFAULT_SECONDS;
    std::signal(SIGPROF, watch);
    setitimer(ITIMER_PROF, &ticks, nullptr);

    progress.successes += run_case(function, 0, 0);
    if (SELF_TESTS.contains(function.name)) return;
    const int32_t fields = std::max(state.fields, 1);
    for (; progress.current < options.first + options.cases; ++progress.current) {
        const double start = processor_seconds();
        deadline = start + options.seconds;
        progress.successes += run_case_without_leak(function, progress.current, fields);
        const double seconds = processor_seconds() - start;
        progress.seconds += seconds;
        if (seconds > SLOW_SECONDS) std::printf("%s: case %d takes %.1f s\n", function.name, progress.current, seconds);
    }
}

const char *fault_of(int status) {
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGXCPU) return "takes too long";
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGXFSZ) return "takes too much memory";
    return WIFSIGNALED(status) ? "crashes" : "fails as said above";
}

bool survives(const export_t &function, const options_t &options) {
    static auto &progress = *static_cast<progress_t *>(
        mmap(nullptr, sizeof(progress_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    progress = {options.first, 0, 0};
    int32_t faults = 0;
    for (; faults < MAX_FAULTS; ++faults, ++progress.current) {
        const pid_t child = std::getenv("EXTREME_NO_FORK") ? 0 : fork();
        if (child == 0) {
            run_cases(function, options, progress);
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        if (status == 0) break;
        std::printf("%s: FAULT: case %d %s\n", function.name, progress.current, fault_of(status));
    }
    std::printf("%s: %d calls return 0, in %.1f s\n", function.name, progress.successes, progress.seconds);
    const bool is_shallow = !progress.successes && options.cases >= DEFAULT_CASES && !NO_STATUS.contains(function.name);
    if (is_shallow) std::printf("%s: FAULT: no case gets through\n", function.name);
    return !faults && !is_shallow;
}

}  // namespace

int main(int argc, char **argv) {
    const options_t options = {argc > 1 ? std::atoi(argv[1]) : DEFAULT_CASES, argc > 3 ? std::atoi(argv[3]) : 0,
                               argc > 4 ? std::atof(argv[4]) : DEFAULT_SECONDS};
    const std::regex wanted(argc > 2 ? argv[2] : ".*");
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    vez__log_set_output([](void *, const char *, const char *) {}, nullptr);

    // The text dumps go to C:/tmp below the working directory.
    std::string folder = std::filesystem::temp_directory_path() / "extreme_calls.XXXXXX";
    require(mkdtemp(folder.data()) && chdir(folder.c_str()) == 0, "there is no temporary folder");
    std::filesystem::create_directories("C:/tmp");

    int called = 0, failed = 0;
    for (const export_t &function : EXPORTS) {
        if (!std::regex_match(function.name, wanted)) continue;
        ++called;
        failed += !survives(function, options);
    }
    std::filesystem::remove_all(folder);
    std::printf("%d functions called %d times each: %d failed\n", called, options.cases, failed);
    return failed || !called;
}
