/*
 * The engine's door: takes the operands through the stages of quelm_parts.h.
 */
#include <atomic>
#if defined(__linux__)
#include <sys/mman.h>
#endif

#include "quelm_parts.h"
#include "vez/lowlevel.h"

namespace quelm {

void *grow(void *old, size_t used, size_t size) {
#if defined(__linux__)
    // Fresh memory is mapped page by page as it is touched, which costs more than filling it: large pages for all.
    constexpr size_t large_page = size_t(2) << 20;
    if (size >= large_page) {
        void *fresh = nullptr;
        if (posix_memalign(&fresh, large_page, size)) return nullptr;
        madvise(fresh, size, MADV_HUGEPAGE);
        if (used) memcpy(fresh, old, used);
        std::free(old);
        return fresh;
    }
#endif
    (void)used;
    return std::realloc(old, size);
}

namespace {

// One kept set of arrays. An operation takes it away while it runs, so one inside a call-back gets its own.
std::atomic<Work *> kept{nullptr};

struct Release {
    ~Release() { delete kept.exchange(nullptr); }
} at_exit;

class Loan {
public:
    Loan() : work(kept.exchange(nullptr)) {
        if (!work) work = new Work;
    }
    ~Loan() { delete kept.exchange(work); }
    Loan(const Loan &) = delete;
    Loan &operator=(const Loan &) = delete;
    Work *work;
};

// Joins operand `first` and those in [second, last).
int32_t combine(const mat__qop_t *operands, int32_t first, int32_t second, int32_t last, int32_t prec_b,
                mat__qcont_rec_t **result) {
    Loan loan;
    Work &w = *loan.work;
    // An attempt that fails is repeated with edges led through vertices from further away, then with chords.
    struct {
        double reach;
        bool chords;
    } const attempts[] = {{0.5, false}, {0.75, false}, {0.5, true}, {0.75, true}, {0.9, true}};
    int32_t status = not_planar;
    for (const auto &attempt : attempts) {
        w.reach = attempt.reach;
        w.chords = attempt.chords;
        status = load_operands(w, operands, first, second, last);
        if (status) return status;
        index_runs(w);
        status = not_planar;
        if (cross_edges(w) && build_map(w) && place_components(w) && mark_faces(w)) {
            status = done;
            break;
        }
        if (w.hopeless) break;
    }
    if (status) return status;
    trace_result(w, prec_b);
    *result = write_result(w);
    return *result ? done : no_memory;
}

struct Held {
    mat__qcont_rec_t *cont = nullptr;
    Held() = default;
    Held(const Held &) = delete;
    Held &operator=(const Held &) = delete;
    ~Held() { vez__mem_free(cont, 0, __FILE__, __LINE__); }
    void take(mat__qcont_rec_t *next) {
        vez__mem_free(cont, 0, __FILE__, __LINE__);
        cont = next;
    }
};

// With a call-back the list is joined in stages, each on the contour of the one before.
int32_t combine_in_stages(const mat__qop_t *operands, int32_t second, int32_t last, const mat__qcop_setup_t &setup,
                          mat__qcont_rec_t **result) {
    using Callback = void (*)(int32_t, int32_t);
    Callback cb = reinterpret_cast<Callback>(uintptr_t(setup.cb));
    Held so_far;
    int32_t reported = 0, from = second;
    Array<mat__qop_t> stage;
    for (int32_t i = second; i < last; i++) {
        bool report = int64_t(i) - reported >= setup.cb_interval;
        if (!report && i + 1 < last) continue;
        stage.clear();
        mat__qop_t head = operands[0];
        if (so_far.cont) {
            memset(static_cast<void *>(&head), 0, sizeof head);
            head.shape.type = 512;
            head.shape.s.cont = so_far.cont;
            head.op = 1;
        }
        stage.push(head);
        for (int32_t k = from; k <= i; k++)
            stage.push(operands[k]);
        mat__qcont_rec_t *next = nullptr;
        int32_t status = combine(stage.begin(), 0, 1, int32_t(stage.size()), setup.prec_b, &next);
        if (status) return status;
        so_far.take(next);
        from = i + 1;
        if (report) {
            int32_t edges = 0;
            for (int32_t k = 2; k < next->e.hdr.nrec; k++)
                edges += next[k].type == 3 || next[k].type == 4;
            cb(i, edges);
            reported = i;
        }
    }
    *result = so_far.cont;
    so_far.cont = nullptr;
    return done;
}

}  // namespace
}  // namespace quelm

int32_t quelm__mat_init(void) {
    return 0;
}

int32_t quelm__mat_dcop_do(mat__qop_t *operands, int32_t count, mat__qcont_rec_t **result,
                           const mat__qcop_setup_t *setup) {
    using namespace quelm;
    if (!operands || count < 1 || !result || !setup) return bad_argument;
    *result = nullptr;

    int32_t second = setup->first_op > 1 ? setup->first_op : 1;
    int32_t last = setup->last_op < count ? setup->last_op : count;
    if (last < second) last = second;  // the range is empty
    try {
        if (setup->cb && second < last) return combine_in_stages(operands, second, last, *setup, result);
        return combine(operands, 0, second, last, setup->prec_b, result);
    } catch (const std::bad_alloc &) {
        return no_memory;
    }
}
