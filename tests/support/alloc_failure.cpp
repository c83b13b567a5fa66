#include "support/alloc_failure.h"

#include <cstdlib>
#include <new>
#include <optional>

#include <gtest/gtest.h>

#include "support/leaks.h"
#include "vez/lowlevel.h"

namespace {

int64_t new_countdown;  // the `operator new` that fails: the n-th from now on, 0 for none

// One way for an allocation to fail.
struct failure_t {
    const char *name;
    void (*fail_at)(int64_t n);
    bool (*pending)();
};

constexpr failure_t failures[] = {
    {"block", vez__mem_fail_at, [] { return vez__mem_fail_pending() != 0; }},
    {"C++ object", [](int64_t n) { new_countdown = n; }, [] { return new_countdown != 0; }},
};

struct outcome_t {
    bool hit;
    std::optional<int32_t> status;  // none when an exception came out
};

outcome_t run_with(const failure_t &failure, int64_t n, const std::function<int32_t()> &run) {
    outcome_t outcome = {};
    vez__log_enable(0);
    failure.fail_at(n);
    try {
        outcome.status = run();
    } catch (...) {
    }
    outcome.hit = !failure.pending();
    failure.fail_at(0);
    vez__log_enable(1);
    return outcome;
}

// Runs that hold more than before may be filling a module's scratch memory, which ends after a few.
constexpr int scratch_runs = 20;

// Lets the n-th allocation fail. `hit` tells whether there was one; the answer is what went wrong, or empty.
std::string fail_one(const failure_t &failure, int64_t n, const std::function<int32_t()> &run,
                     const std::function<std::string()> &snapshot, bool may_recover, bool &hit) {
    std::string more;
    for (int i = 0; i < scratch_runs; ++i) {
        const std::string before = snapshot ? snapshot() : "";
        const test::held_t held = test::held_blocks();
        const outcome_t outcome = run_with(failure, n, run);
        hit = outcome.hit;

        if (!outcome.status) return "an exception came out";
        if (hit && *outcome.status == 0 && !may_recover) return "a failed allocation is no success";
        if (!hit && *outcome.status != 0) return "status " + std::to_string(*outcome.status) + " with none failing";
        if (hit && snapshot && snapshot() != before) {
            return "the caller's data changed\nfrom " + before + "\nto   " + snapshot();
        }
        more = test::held_beyond(held);
        if (more.empty()) return "";
    }
    return "leaked by each run:\n" + more;
}

void fail_each(const std::function<int32_t()> &run, const std::function<std::string()> &snapshot, bool may_recover) {
    for (const failure_t &failure : failures) {
        bool hit = true;
        // Each of the first hundred, and ever fewer of the rest.
        for (int64_t n = 1; hit; n += 1 + n / 100) {
            const std::string fault = fail_one(failure, n, run, snapshot, may_recover, hit);
            if (fault.empty()) continue;

            ADD_FAILURE() << fault << "\n(" << failure.name << " " << n << " failing)";
            return;
        }
    }
}

}  // namespace

void test::expect_survives_failing_allocations(const std::function<int32_t()> &run,
                                               const std::function<std::string()> &snapshot) {
    fail_each(run, snapshot, false);
}

void test::expect_recovers_from_failing_allocations(const std::function<int32_t()> &run) {
    fail_each(run, {}, true);
}

// Every allocation of C++ objects in a test program passes here.
void *operator new(size_t size) {
    if (new_countdown != 0 && --new_countdown == 0) throw std::bad_alloc();

    void *block = std::malloc(size != 0 ? size : 1);
    if (!block) throw std::bad_alloc();
    return block;
}

// Who asks this way can go on without, as std::stable_sort does.
void *operator new(size_t size, const std::nothrow_t &) noexcept {
    return std::malloc(size != 0 ? size : 1);
}

void operator delete(void *block) noexcept {
    std::free(block);
}

void operator delete(void *block, size_t) noexcept {
    std::free(block);
}
