// Tangent snapping, normally off: a segment that passes a circle at nearly its radius is taken to touch it once.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include <cstdio>

#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/vec2.h"
#include "kernel/dist/dist.h"
#include "mat/cop.h"

namespace {

double tangent_tol = -1.0;  // in units; below 0 nothing is snapped
bool tol_decided = false;

bool debugging = false;
int32_t counters[4];  // snaps; snapped points off by more than 1, 0.1 and 0.000001 units
mat_ip_holder debug_points;

// The tolerance that the environment asks for, or -1.
double wanted_tol() {
    const char *text = vez__unix_getenv("MAX_TANGENT_TOL_PIX");
    float tol;
    if (!text || std::sscanf(text, "%f", &tol) != 1) return -1.0;
    return tol >= MAT_SAME && tol <= 1.0f ? tol : -1.0;
}

// Decides the tolerance once for the process. It holds only where boolean operations use the library's own engine.
void mat_int_tangent_tol_init() {
    if (tol_decided) return;
    tol_decided = true;
    tangent_tol = wanted_tol();
    if (tangent_tol < 0) return;

    mat__cop_setup_t setup;
    if (mat__cop_default_setup(&setup) == 0 && setup.method == MAT_COP_METHOD_NEW_CONTOURIZE) tangent_tol = -1.0;
}

// From a point to the infinite line through two others; -1 when these are closer than a unit on both axes.
double mat_int_dpt2dline_dist(const mat__dpoint_t &c, const mat__dpoint_t &ps, const mat__dpoint_t &pe) {
    const mat__dpoint_t way = pe - ps;
    if (std::fabs(way.x) < 1 && std::fabs(way.y) < 1) return -1.0;
    return std::fabs(way.y * c.x - way.x * c.y - pe.y * ps.x + ps.y * pe.x) / length(way);
}

// The point at a distance from the centre, square to the segment and on its side.
mat__dpoint_t mat_int_line_normal_point(const mat__dcircle_t &circle, const mat__dseg_t &dseg, double dist) {
    const mat__dpoint_t n = left_normal(unit_dir(dseg.pe.x - dseg.ps.x, dseg.pe.y - dseg.ps.y));
    return circle.pc + dist * (dot(n, dseg.ps - circle.pc) > 0 ? n : -n);
}

// Compares a snapped point with the one that is found without snapping.
void mat_int_tangent_debug_check(const mat__dcircle_t &circle, const mat__dseg_t &dseg, const mat__dpoint_t &snapped) {
    if (!debugging) return;
    mat__ip_t *ip;
    if (debug_points.ready(2, &ip)) {
        vez__log_write("WARNING", "Don't trust results of tangent debugging\n");
        debugging = false;
        return;
    }

    ++counters[0];
    const double tol = tangent_tol;
    tangent_tol = -1.0;
    const int32_t status = mat_int_dseg2dcircle_core(dseg, circle, *ip, 0);
    tangent_tol = tol;
    if (status || ip->num != 1 || !ip->tangent) {
        ++counters[1];
        return;
    }
    const double off = point_dist(snapped, to_dpoint(ip->pt[0]));
    if (off > 1.0) {
        ++counters[1];
    } else if (off > 0.1) {
        ++counters[2];
    } else if (off > MAT_SAME) {
        ++counters[3];
    }
}

}  // namespace

bool mat_int_tangent_snap(const mat__dcircle_t &circle, const mat__dseg_t &dseg, mat__dpoint_t &point) {
    mat_int_tangent_tol_init();
    if (tangent_tol <= MAT_SAME) return false;

    const double r = circle.r;
    const double d = mat_int_dpt2dline_dist(circle.pc, dseg.ps, dseg.pe);
    if (d < MAT_SAME || std::fabs(d - r) > tangent_tol) return false;

    mat__dpoint_t closest;
    double ds;
    if (mat_dist_dpt2dseg(&circle.pc, &dseg, &closest, &ds) != 0) return false;
    if (std::fabs(ds - r) > std::min(1.0, tangent_tol + 0.5)) return false;

    point = mat_int_line_normal_point(circle, dseg, (r + d) / 2);
    mat_int_tangent_debug_check(circle, dseg, point);
    return true;
}

int32_t mat__int_debug_reset_tangent_info(void) {
    debugging = true;
    std::fill(counters, counters + 4, 0);
    return 0;
}

void mat__int_debug_get_tangent_info(int32_t *c1, int32_t *c2, int32_t *c3, int32_t *c4) {
    int32_t *const out[] = {c1, c2, c3, c4};
    for (int32_t i = 0; i < 4; ++i) {
        if (IS_PTR(out[i])) *out[i] = counters[i];
    }
}
