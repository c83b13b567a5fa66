// A strip tree: bounding strips around runs of edges, so that many edges are tested against a tolerance band at once.
//
//      a----.    .-----.         A strip runs from the first point of its edges to the last and is as wide as they
//            '--'       '--z     need: of edges that go one way it is narrow, however many they are.
//
#pragma once

#include <cmath>

#include "kernel/base/memory.h"
#include "kernel/base/records.h"
#include "kernel/base/vec2.h"

constexpr double MAT_STRIP_SLACK = 3;  // units by which a distance of the integer kernel may be off

struct mat_strip_t {
    mat__dpoint_t a, z;
    double width;  // to either side; without end when arcs are among the edges
};

class mat_strips_t {
public:
    const mat__cont_rec_t *const poly;
    explicit mat_strips_t(const mat__cont_rec_t *of) : poly(of) {}

    // Finds the first edge from `first` on that doesn't fit, or `last`. fits(i, ok) asks one edge and returns a status;
    // surely(strip) is true only when every edge inside the strip fits.
    template <class Surely, class Fits>
    int32_t first_misfit(int32_t first, int32_t last, Surely &&surely, Fits &&fits, int32_t &stop) {
        if (last - first >= MANY && levels.empty()) build();
        for (stop = first; stop < last;) {
            if (const int32_t n = sure_run(stop, last, surely)) {
                stop += n;
                continue;
            }
            bool ok;
            TRY(fits(stop, ok));
            if (!ok) break;
            ++stop;
        }
        return 0;
    }

private:
    static constexpr int32_t FEW = 8;    // edges of the shortest strips; they double from level to level
    static constexpr int32_t MANY = 64;  // are worth building strips
    mat_vector<mat_vector<mat_strip_t>> levels;

    // The length of the longest run of edges from `at` whose strip passes the test, or 0.
    template <class Surely>
    int32_t sure_run(int32_t at, int32_t last, Surely &surely) const {
        if (at % FEW) return 0;
        for (size_t k = levels.size(); k-- > 0;) {
            const int32_t n = FEW << k;
            if (at % n == 0 && n <= last - at && surely(levels[k][at / n])) return n;
        }
        return 0;
    }

    void build() {
        const int32_t nedge = poly->e.poly.nedge;
        for (int32_t n = FEW; n <= nedge / 2; n *= 2) {
            mat_vector<mat_strip_t> &level = levels.emplace_back();
            for (int32_t at = 0; at + n <= nedge; at += n)
                level.push_back(strip_over(poly + 2 + at, n));
        }
    }

    static mat_strip_t strip_over(const mat__cont_rec_t *edges, int32_t n) {
        mat_strip_t strip = {to_dpoint(edges[0].e.seg.ps), to_dpoint(edges[n - 1].e.seg.pe), 0};
        for (int32_t i = 0; i < n; ++i) {
            if (!is_seg(edges[i])) {
                strip.width = HUGE_VAL;
                break;
            }
            strip.width = std::max(strip.width, dist_from_seg(to_dpoint(edges[i].e.seg.ps), strip.a, strip.z));
        }
        return strip;
    }
};
