// Boolean operations on whatever a caller may hand over: any coordinates, widths and radii, contours with broken
// counts, directions and arcs. Nothing may crash or hang, and what succeeds is a legal contour. MAT_FUZZ_SECONDS=600
// goes on for ten minutes, with another start each time. A failure prints its case as text for fuzz_cases.inc.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <random>
#include <sstream>

#include "boolean/cop/cop_internal.h"
#include "boolean/cop/cop_sweep.h"
#include "kernel/base/records.h"
#include "mat/cop.h"
#include "support/contours.h"
#include "support/invariants.h"

namespace {

constexpr int32_t CAPACITY = 40;  // records of a contour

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

    mat__shape_t shape(mat_cont_holder &owned, mat__point_t (&points)[6]) {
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

    // One to three polygons of unchained edges; at times a count or a type is any number.
    void make_contour(mat_cont_holder &owned) {
        ASSERT_EQ(mat__cont_create_fn(CAPACITY, &owned, "fuzz", __LINE__), 0);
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

constexpr int32_t MAX_OPERANDS = 6;

// A list of operands. Its text has the words of each operand as they lie in memory, followed by those of its points or
// records, so that broken contours can be written down too.
struct case_t {
    std::vector<mat__cop_shape_t> operands;
    mat_cont_holder contours[MAX_OPERANDS];
    mat__point_t points[MAX_OPERANDS][6] = {};

    explicit case_t(uint32_t seed) {
        source from(seed);
        from.scale = 1 << from.below(28);
        for (int32_t i = 0, n = 1 + from.below(MAX_OPERANDS); i < n; ++i)
            operands.push_back({from.shape(contours[i], points[i]), int16_t(1 + from.below(3))});
    }

    explicit case_t(const std::string &text) {
        std::istringstream in(text);
        const auto read = [&](void *to, size_t bytes) {
            for (size_t at = 0; at < bytes; at += sizeof(int32_t)) {
                int32_t word = 0;
                in >> word;
                std::memcpy(static_cast<char *>(to) + at, &word, sizeof word);
            }
        };
        for (mat__cop_shape_t one = {}; in >> one.op >> one.shape.type; operands.push_back(one)) {
            const size_t i = operands.size();
            auto &body = one.shape.s;
            if (one.shape.type == MAT_SHAPE_CONT) {
                int32_t nrec = 0;
                in >> nrec;
                mat__cont_create_fn(CAPACITY, &contours[i], "fuzz", __LINE__);
                body.cont = contours[i];
                body.cont->e.hdr.nrec = nrec;
                read(body.cont + 2, (nrec - 2) * sizeof *body.cont);
            } else if (one.shape.type == MAT_SHAPE_POLY) {
                body.poly = {points[i], 0, 6, {}};
                in >> body.poly.num_p;
                read(&body.poly.w, sizeof body.poly.w);
                read(points[i], sizeof points[i]);
            } else {
                read(&body, sizeof body);
            }
        }
    }

    std::string text() const {
        std::string out;
        const auto write = [&](const void *from, size_t bytes) {
            for (size_t at = 0; at < bytes; at += sizeof(int32_t)) {
                int32_t word;
                std::memcpy(&word, static_cast<const char *>(from) + at, sizeof word);
                out += std::to_string(word) + " ";
            }
        };
        for (const auto &[shape, op] : operands) {
            out += std::to_string(op) + " " + std::to_string(shape.type) + " ";
            if (shape.type == MAT_SHAPE_CONT) {
                out += std::to_string(rec_count(shape.s.cont)) + " ";
                write(shape.s.cont + 2, (rec_count(shape.s.cont) - 2) * sizeof *shape.s.cont);
            } else if (shape.type == MAT_SHAPE_POLY) {
                out += std::to_string(shape.s.poly.num_p) + " ";
                write(&shape.s.poly.w, sizeof shape.s.poly.w);
                write(shape.s.poly.p, sizeof points[0]);
            } else {
                write(&shape.s, sizeof shape.s);
            }
        }
        return out;
    }
};

// Returns whether the default engine gave a result.
bool check(case_t &&one) {
    SCOPED_TRACE(one.text());
    mat__cop_setup_t setup;
    mat__cop_default_setup(&setup);
    std::vector<mat__cop_shape_t> padded = one.operands;  // The default engine takes two operands at least.
    if (padded.size() == 1) padded.push_back({{MAT_SHAPE_POINT, {}}, MAT_COP_OP_UNION});
    const auto n = static_cast<int32_t>(padded.size());

    mat_cont_holder of_engine, of_export;
    const int32_t status = mat_cop_quelm_do(padded.data(), n, &of_engine, &setup);
    EXPECT_NE(status, 21998);  // The engine got lost.
    if (status == 0) {
        EXPECT_EQ(test::faults_of(of_engine, test::WIDE_LIMITS), "") << test::text_of(of_engine);
        EXPECT_EQ(mat__cop_do(padded.data(), n, &of_export, &setup), 0);
    }
    if (of_export) {
        EXPECT_EQ(test::faults_of(of_export, test::WIDE_LIMITS), "") << test::text_of(of_export);
    }
    sweep_once(one.operands, setup);
    return status == 0;
}

// Cases of longer runs that gave illegal results, or none after many seconds.
const char *const ONCE_FAILED[] = {
#include "fuzz_cases.inc"
};

}  // namespace

TEST(cop_fuzz, cases_that_once_failed) {
    vez__log_enable(0);
    for (const std::string text : ONCE_FAILED)
        check(case_t(text));
    vez__log_enable(1);
}

TEST(cop_fuzz, any_operands) {
    const char *seconds = std::getenv("MAT_FUZZ_SECONDS");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
    const uint32_t first = seconds ? std::random_device()() : 1;
    vez__log_enable(0);
    uint32_t succeeded = 0, rounds = 0;
    for (; (rounds < 3000 || std::chrono::steady_clock::now() < end) && !HasFailure(); ++rounds)
        succeeded += check(case_t(first + rounds));
    vez__log_enable(1);
    EXPECT_GT(succeeded, rounds / 2);
}
