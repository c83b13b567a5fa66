// Diagnostics that go to the log: the statistics of a contour, and the self-tests of the point-in-arc predicates.
//
// A self-test builds arcs of 2000 sweeps from each of four start angles. It asks about 4000 points round the circle of
// each, whose angles from the start give the expected answers.
#define MAT_MODULE "mat/mat_debug"
#include <ctime>

#include "kernel/base/check.h"
#include "kernel/base/holders.h"
#include "kernel/base/vec2.h"
#include "kernel/int/int.h"
#include "mat/cont.h"
#include "mat/debug.h"
#include "mat/query.h"
#include "mat/trans.h"

namespace {

constexpr double SWEEP_STEP = MAT_FULL_TURN / 1000, PROBE_STEP = MAT_FULL_TURN / 4000;
constexpr double LAST_PROBE = 6.281614510852791;  // In radians: one step short of a full turn.
constexpr double DIAMETER = 10160, OUTER_DIAMETER = 11160;
constexpr double END_TOLERANCE = 2;     // In units: the end of an arc in doubles is rounded, and its probes are not.
constexpr double RADIUS_TOLERANCE = 1;  // In units, for the predicate that checks the radius.
constexpr int32_t ALL_CHECKS = 32000000, CHECKS_PER_REPORT = 1000000;
constexpr int32_t MISMATCHES_LOGGED = 10, CHECKS_LOGGED = 4;

// Counts the checks of a self-test and logs its progress.
struct tally_t {
    int32_t checked = 0, wrong = 0;
    std::time_t start = std::time(nullptr);

    // The result says whether this is a mismatch that is to be logged.
    bool count(bool is_right) {
        if (++checked % CHECKS_PER_REPORT == 0)
            vez__log_write_severity(1, "checked: %d combinations, out of: %d", checked, ALL_CHECKS);
        return !is_right && ++wrong <= MISMATCHES_LOGGED;
    }
    void log_totals() const {
        vez__log_write_severity(1, "checked: %d combinations, time: %d sec, wrong cases: %d\n", checked,
                                static_cast<int32_t>(std::time(nullptr) - start), wrong);
    }
};

// A point of the circle, and its angle from the start of the arc.
template <class Point>
struct probe_t {
    Point p;
    double angle;

    bool is_within(double sweep) const { return sweep < 0 ? angle >= sweep : angle <= sweep; }
};

// Calls check(start angle, sweep, probes) for each arc; place(start angle, angle, point) makes a probe.
template <class Point, class Place, class Check>
int32_t each_arc(double first_sweep, Place &&place, Check &&check) {
    for (const double start : {0.0, MAT_PI / 2, MAT_PI, 3 * MAT_PI / 2}) {
        mat_vector<probe_t<Point>> clockwise, counter_clockwise;
        for (double angle = -LAST_PROBE; angle <= 0; angle += PROBE_STEP)
            TRY(place(start, angle, clockwise.emplace_back(probe_t<Point>{{}, angle}).p));
        for (double angle = 0; angle <= LAST_PROBE; angle += PROBE_STEP)
            TRY(place(start, angle, counter_clockwise.emplace_back(probe_t<Point>{{}, angle}).p));
        for (double sweep = first_sweep; sweep < MAT_FULL_TURN; sweep += SWEEP_STEP)
            TRY(check(start, sweep, sweep < 0 ? clockwise : counter_clockwise));
    }
    return 0;
}

int32_t make_arc(double start, double sweep, mat__curve_t &arc) {
    double diameter = DIAMETER;
    arc = {};
    return mat__trans_curve_representation(1, &arc, &diameter, &start, &sweep);
}

int32_t make_arc(double diameter, double start, double sweep, mat__dcurve_t &arc) {
    arc = {};
    return mat__trans_dcurve_representation(1, &arc, &diameter, &start, &sweep);
}

int32_t place_rounded(double start, double angle, mat__point_t &p) {
    mat__curve_t arc;
    TRY(make_arc(start, angle, arc));
    p = arc.pe;
    return 0;
}

// The point lies on the circle without rounding: it is where the ray to the end of a larger arc crosses it.
int32_t place_on_circle(double start, double angle, mat__ip_t &ip, mat__dpoint_t &p) {
    mat__dcurve_t outer;
    TRY(make_arc(OUTER_DIAMETER, start, angle, outer));
    const mat__dseg_t ray = {{0, 0}, outer.pe};
    const mat__dcircle_t circle = {{0, 0}, DIAMETER / 2};
    TRY(mat_int_dseg2dcircle(ray, circle, ip, 0));
    CHECK_AS(ip.num == 1, "npoints == 1");
    p = ip.dpt[0];
    return 0;
}

int32_t check_probe(const mat__curve_t &arc, double sweep, const probe_t<mat__point_t> &probe, tally_t &tally) {
    const mat__point_t &p = probe.p;
    const bool expected =
        same_point(arc.ps, arc.pe) || same_point(p, arc.ps) || same_point(p, arc.pe) || probe.is_within(sweep);
    int32_t inside = 0;
    TRY(mat__query_pt_in_curve(&p, &arc, &inside));
    if (!tally.count((inside != 0) == expected)) return 0;

    vez__log_write_severity(0, "\npoint x=%d, y=%d, wrongly reported '%s'\n", p.x, p.y, inside ? "in" : "out");
    vez__log_write_severity(0, "curve (%s): xs=%d, ys=%d, xe=%d, ye=%d\n", arc.flags.cw ? "CW" : "CCW", arc.ps.x,
                            arc.ps.y, arc.pe.x, arc.pe.y);
    return 0;
}

void log_arc(const char *prefix, const mat__dcurve_t &arc) {
    vez__log_write_severity(0, "%scurve (%s): xs=%f, ys=%f, xe=%f, ye=%f\n", prefix, arc.flags.cw ? "CW" : "CCW",
                            arc.ps.x, arc.ps.y, arc.pe.x, arc.pe.y);
}

int32_t check_probe(const mat__dcurve_t &arc, double sweep, const probe_t<mat__dpoint_t> &probe, int32_t mode,
                    tally_t &tally) {
    const mat__dpoint_t &p = probe.p;
    if (tally.checked < CHECKS_LOGGED) {
        vez__log_write_severity(0, "checking point x=%f, y=%f, ", p.x, p.y);
        log_arc("and ", arc);
    }
    int32_t plain = 0, with_radius = 0;
    if (mode != 1) TRY(mat__query_dpt_in_dcurve(&p, &arc, &plain));
    if (mode != 0) TRY(mat__query_dpt_in_dcurve_acc(&p, &arc, RADIUS_TOLERANCE, &with_radius));
    const bool inside = mode == 1 ? with_radius : plain;
    const bool is_on_arc = same_dpoint(arc.ps, arc.pe) || same_dpoint(p, arc.ps, END_TOLERANCE) ||
                           same_dpoint(p, arc.pe, END_TOLERANCE) || probe.is_within(sweep);
    const bool expected = mode == 0 || mode == 1 ? is_on_arc : with_radius != 0;
    if (!tally.count(inside == expected)) return 0;

    vez__log_write_severity(0, "\npoint x=%f, y=%f, wrongly reported '%s'\n", p.x, p.y, inside ? "in" : "out");
    log_arc("", arc);
    return 0;
}

struct edge_counts_t {
    int32_t segs = 0, curves = 0;
};

}  // namespace

int32_t mat__debug_analyze_cont(const mat__cont_rec_t *cont) {
    int32_t nrec = 0;
    TRY(mat__cont_get_nrec(cont, &nrec));

    int32_t islands = 0, holes = 0;
    edge_counts_t all, current, most_curves, most_segs;
    const auto end_polygon = [&] {
        if (current.curves > most_curves.curves) most_curves = current;
        if (current.segs > most_segs.segs) most_segs = current;
        all = {all.segs + current.segs, all.curves + current.curves};
        current = {};
    };
    for (int32_t i = 0; i < nrec; ++i) {
        switch (cont[i].flags.type) {
        case MAT_CONT_TYPE_POLY:
            end_polygon();
            ++(is_island(cont + i) ? islands : holes);
            break;
        case MAT_CONT_TYPE_SEG:
            ++current.segs;
            break;
        case MAT_CONT_TYPE_CURVE:
            ++current.curves;
            break;
        case MAT_CONT_TYPE_HDR:
        case MAT_CONT_TYPE_LIM:
        case MAT_CONT_TYPE_DEL:
            break;
        default:
            vez__log_write_severity(0, "mat__debug_analyze_cont: Wrong record type at %d\n", i);
        }
    }
    end_polygon();

    vez__log_write_severity(0, "Contour has: %d records. %d segments. %d curves.", nrec, all.segs, all.curves);
    vez__log_write_severity(0, "\n   %d islands, %d holes.\n", islands, holes);
    vez__log_write_severity(0, "\n polygon with max number of curves has: %d curves. %d seg.\n", most_curves.curves,
                            most_curves.segs);
    vez__log_write_severity(0, "\n polygon with max number of segments has: %d curves. %d seg.\n", most_segs.curves,
                            most_segs.segs);
    return 0;
}

int32_t mat__debug_check_pt_in_curve() {
    tally_t tally;
    const auto check = [&](double start, double sweep, const auto &probes) {
        mat__curve_t arc;
        TRY(make_arc(start, sweep, arc));
        for (const auto &probe : probes)
            TRY(check_probe(arc, sweep, probe, tally));
        return 0;
    };
    TRY(mat_no_throw(MAT_DEBUG_ERR_ARGUMENT,
                     [&] { return each_arc<mat__point_t>(-MAT_FULL_TURN, place_rounded, check); }));
    tally.log_totals();
    return 0;
}

int32_t mat__debug_check_dpt_in_dcurve(int32_t mode) {
    mat_ip_holder points;
    mat__ip_t *ip = nullptr;
    TRY(points.ready(2, &ip));

    tally_t tally;
    const auto place = [&](double start, double angle, mat__dpoint_t &p) {
        return place_on_circle(start, angle, *ip, p);
    };
    const auto check = [&](double start, double sweep, const auto &probes) {
        mat__dcurve_t arc;
        TRY(make_arc(DIAMETER, start, sweep, arc));
        TRY(place(start, 0, arc.ps));
        for (const auto &probe : probes)
            TRY(check_probe(arc, sweep, probe, mode, tally));
        return 0;
    };
    const double first_sweep = -MAT_FULL_TURN + SWEEP_STEP;
    TRY(mat_no_throw(MAT_DEBUG_ERR_ARGUMENT, [&] { return each_arc<mat__dpoint_t>(first_sweep, place, check); }));
    tally.log_totals();
    return 0;
}
