#define MAT_MODULE "mat/mat_cont"
#include "kernel/base/uneven_arc.h"

#include <span>

int32_t mat_recentre_uneven_arc(mat__shape_t &arc) {
    constexpr double MAX_SWEEP = MAT_PI + 0.1;  // radians; half a turn whose ends were rounded to a coarse grid
    if (sweep_of(to_dcurve(arc.s.curve)) > MAX_SWEEP) return 0;
    const mat__shape_t *region = &arc;
    mat_uneven_arc_t outline;
    TRY(outline.replace_by_outline(region));
    if (region == &arc) return 0;

    mat__dpoint_t sum = {0, 0};
    int32_t sides = 0;
    for (const mat__cont_rec_t &edge : std::span(region->s.cont, rec_count(region->s.cont))) {
        if (!is_side(edge, arc.s.arc)) continue;
        sum = sum + to_dpoint(edge.e.curve.pc);
        ++sides;
    }
    if (sides == 0) return 0;
    arc.s.curve.pc = round_point(sum / sides);
    arc.s.curve.pc = centre_on_bisector(arc.s.curve);
    return 0;
}
