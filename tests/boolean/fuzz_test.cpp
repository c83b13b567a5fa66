// Boolean operations on whatever a caller may hand over: any coordinates, widths and radii, contours with broken counts,
// directions and arcs. Nothing may crash or hang, and what succeeds is a legal contour. MAT_FUZZ_SECONDS=600 goes on for
// ten minutes, with another start each time; MAT_FUZZ_SEED=n begins with that case.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <random>

#include "boolean/cop/cop_internal.h"
#include "boolean/cop/cop_sweep.h"
#include "kernel/base/records.h"
#include "mat/cop.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

class source {
public:
    explicit source(uint32_t seed) : random(seed) {}

    int32_t below(int32_t n) { return int32_t(random() % uint32_t(n)); }

    // Mostly on a small lattice, so that things meet; at times anywhere, or at the very ends.
    int32_t coordinate() {
        const int32_t kind = below(40);
        if (kind == 0) return int32_t(random());
        if (kind == 1) return below(2) ? INT32_MAX - below(3) : INT32_MIN + below(3);
        return (below(9) - 4) * scale + (below(4) ? 0 : below(5) - 2);
    }
    mat__point_t point() {
        const int32_t x = coordinate();
        return {x, coordinate()};
    }
    int32_t size() { return below(30) ? below(4) * scale + below(3) : int32_t(random()); }

    mat__shape_t shape(mat_cont_holder &owned) {
        mat__shape_t s = {};
        s.type = 1u << below(10);
        const mat__width_t w = {uint32_t(below(2)), uint32_t(size()) & 0x7fffffff};
        switch (s.type) {
        case MAT_SHAPE_LINE:
            s.s.line = {{point(), point()}, w};
            break;
        case MAT_SHAPE_CIRCLE:
        case MAT_SHAPE_SQUARE:
            s.s.circle = {point(), size()};
            break;
        case MAT_SHAPE_RECT:
            s.s.rect = {point(), size(), size()};
            break;
        case MAT_SHAPE_POLY: {
            for (auto &p : points)
                p = point();
            s.s.poly = {points, below(7), 6, w};
            break;
        }
        case MAT_SHAPE_CONT:
            make_contour(owned);
            s.s.cont = owned;
            break;
        default:
            s.s.arc = {point(), point(), point(), {uint32_t(below(2)), 0, 0}, w};
        }
        return s;
    }

    int32_t scale = 1;

private:
    std::mt19937 random;
    mat__point_t points[6];

    // One to three polygons of unchained edges; at times a count or a type is any number.
    void make_contour(mat_cont_holder &owned) {
        const int32_t capacity = 40;
        ASSERT_EQ(mat__cont_create_fn(capacity, &owned, "fuzz", __LINE__), 0);
        mat__cont_rec_t *cont = owned;
        int32_t n = 2;
        for (int32_t polys = 1 + below(3); polys > 0; --polys) {
            const int32_t nedge = 1 + below(6);
            cont[n] = cont[n + 1] = {};
            cont[n].flags.type = MAT_CONT_TYPE_POLY;
            cont[n].e.poly.nedge = nedge;
            cont[n].e.poly.flags = {uint32_t(below(2)), 1, 0};
            cont[n + 1].flags.type = MAT_CONT_TYPE_LIM;
            for (int32_t i = 0; i < nedge; ++i) {
                cont[n + 2 + i] = below(3) ? seg_rec(point(), point()) : curve_rec(point(), point(), point(), below(2));
            }
            if (below(40) == 0) cont[n].e.poly.nedge = int32_t(random());
            if (below(40) == 0) cont[n + below(nedge + 2)].flags.type = below(16);
            n += nedge + 2;
        }
        cont->e.hdr.nrec = n;
    }
};

// The sweep engine may refuse such operands, but it has to return. Its retries are left out, because the last of them
// takes seconds to rasterise the whole coordinate range.
void sweep_once(std::span<mat__cop_shape_t> operands, const mat__cop_setup_t &setup) {
    mat_cop_list_t list(operands);
    mat_cop_debug_t debug;
    mat_cont_holder result;
    if (mat_cop_skip_list(list) == 0) mat_cop_sweep(list, setup, debug, result);
}

}  // namespace

// Cases of longer runs that gave illegal results, or none after many seconds.
constexpr uint32_t once_failed[] = {11428586,   3378338794, 123745312, 855371224, 661026142,  530458064, 3745090844,
                                    2960235686, 1689944861, 543163715, 358078483, 4018400751, 795776651, 510501462};

// What takes longest needs a few milliseconds, with the sanitizers on a busy machine a hundred times that.
constexpr double longest = 3;

TEST(cop_fuzz, any_operands) {
    const char *seconds = std::getenv("MAT_FUZZ_SECONDS");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
    const char *seed_text = std::getenv("MAT_FUZZ_SEED");
    const uint32_t first = seed_text ? uint32_t(std::strtoul(seed_text, nullptr, 10))
                           : seconds ? std::random_device()()
                                     : 1;
    mat__cop_setup_t setup;
    ASSERT_EQ(mat__cop_default_setup(&setup), 0);
    vez__log_enable(0);
    int64_t succeeded = 0, rounds = 0;
    for (; rounds < 3000 || std::chrono::steady_clock::now() < end; ++rounds) {
        const uint32_t seed =
            rounds < int64_t(std::size(once_failed)) && !seed_text ? once_failed[rounds] : first + uint32_t(rounds);
        source from(seed);
        from.scale = 1 << from.below(28);
        const int32_t n = 1 + from.below(6);
        mat_cont_holder owned[6], result;
        mat__cop_shape_t operands[6];
        operands[1] = {{MAT_SHAPE_POINT, {}}, MAT_COP_OP_UNION};  // The default engine takes two operands at least.
        for (int32_t i = 0; i < n; ++i)
            operands[i] = {from.shape(owned[i]), int16_t(1 + from.below(3))};
        const auto start = std::chrono::steady_clock::now();
        const int32_t status = mat_cop_quelm_do(operands, std::max(n, 2), &result, &setup);
        sweep_once({operands, static_cast<size_t>(n)}, setup);
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
        ASSERT_LT(taken.count(), longest) << "MAT_FUZZ_SEED=" << seed;
        ASSERT_NE(status, 21998) << "MAT_FUZZ_SEED=" << seed;  // the engine got lost
        if (status) continue;
        ++succeeded;
        ASSERT_EQ(test::faults_of(result, test::WIDE_LIMITS), "") << "MAT_FUZZ_SEED=" << seed << "\n"
                                                                  << test::text_of(result);
        uint8_t was_split;
        mat__cont_split_curve(&result, &was_split);
    }
    vez__log_enable(1);
    EXPECT_GT(succeeded, rounds / 2);
}
