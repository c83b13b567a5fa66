// The margin that changes the area of a contour by a factor. The area is no simple function of the margin, since pieces
// merge and vanish, so the margin is searched for: it moves in equal steps, and the step is halved at each overshoot.
#define MAT_MODULE "mat/mat_cont"
#include "mat/cont_offset.h"

#include "kernel/base/holders.h"

namespace {

constexpr int32_t MAX_TRIALS = 32;
constexpr int64_t STRIP_WIDTH = 15;  // units; the area may be off by a strip this wide along a quarter of its box
constexpr double FIRST_STEP = 0.25;  // of the side of a square that has the missing area

// The area of a contour enlarged by d. It is 0 when the islands vanish, and when the holes grow over them.
int32_t enlarged_area(const mat__cont_rec_t *cont, int32_t d, double &area) {
    mat_cont_holder copy;
    TRY(mat__cont_dup_fn(cont, &copy, MAT_MODULE, __LINE__));
    uint8_t exists;
    TRY(mat__cont_enlarge(&copy, d, &exists));
    area = 0;
    return exists ? mat__cont_calc_area(copy, &area) : 0;
}

int32_t search_margin(const mat__cont_rec_t *cont, double factor, int32_t &margin) {
    const mat__limits_t &box = box_of(cont);
    const double tolerance = static_cast<double>((width_of(box) + height_of(box) + 2) * STRIP_WIDTH / 2);
    double area;
    TRY(mat__cont_calc_area(cont, &area));
    const double target = area * factor;
    double missing = target - area;
    double step = std::copysign(FIRST_STEP * std::sqrt(std::fabs(missing)), missing);

    int32_t trials = 0;
    do {
        if ((step < 0) != (missing < 0)) step = -step / 2;
        const int32_t before = std::exchange(margin, trunc_i32(margin + step));
        if (margin == before) break;
        if (margin / 2 == 0) continue;

        TRY(enlarged_area(cont, margin / 2, area));
        ++trials;
        if (area < MAT_SAME) {
            margin = trunc_i32(margin - step);
            step /= 2;
        } else {
            missing = target - area;
        }
    } while (std::fabs(missing) > tolerance && trials < MAX_TRIALS);
    return 0;
}

}  // namespace

int32_t mat__cont_area_factor_to_margins(const mat__cont_rec_t *cont, double factor, int32_t *margin_p) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));
    CHECK(IS_PTR(margin_p));

    int32_t margin = 0;
    if (factor != 1.0) TRY(search_margin(cont, factor, margin));
    *margin_p = margin;
    return 0;
}
