// Round holes would cut a plane into many pieces with concave sides. So where there is room, the four corners between a
// nearly round hole and its box are stroked here, and the hole becomes a rectangle. Other such holes become circles.
//
//     +--------      A corner gets a square stroke along each side, a round one along the tangent across it, and ever
//     |   /.--       smaller ones along the tangents across the corners that this leaves. A ring of square strokes
//     |  /'          around the box overlaps the rest of the fill.
//     | |
#define MAT_MODULE "mat/mat_fopt"
#include "fill/fill/fill_own.h"
#include "kernel/base/hole_index.h"
#include "kernel/base/progress.h"
#include "mat/cont.h"

namespace {

constexpr int32_t MAX_LEVEL = 10;               // of the subdivision of a corner
constexpr int32_t MARGIN = 500;                 // units by which the fixed strokes are wider than needed
constexpr int64_t PART_OVERLAP = 1000;          // units, between the parts of a slanted stroke that was split
constexpr int64_t MAX_COORDINATE = 1016000000;  // 100 inches
constexpr int64_t MAX_PARTS = 1 << 16;          // of one stroke; more are needed only by apertures far too small
constexpr double BRUSH_SHARE = 0.55;            // of the gap in a corner: the half width that covers it with overlap
constexpr double SQRT_2 = 1.4142135623730951, SIN_45 = SQRT_2 / 2, TAN_22_5 = SQRT_2 - 1;

struct pass_t {
    const mat__fill_setup_t &setup;
    mat__fill_lines_t &out;
    mat__cap_t split_cap;
    int32_t r_min;
};

struct stroke_t {
    int64_t xs, ys, xe, ye, w;
    mat__cap_t cap;
    int32_t sign;  // the side from which the parts of a split stroke are laid
};

// What round parts do at the start of a split stroke: the same as square ones, or stay nearer to it.
enum class start_t {
    LIKE_SQUARE,
    SHORT
};

int64_t whole(double v) {
    return trunc_i32(v);
}

void require(bool condition, const char *text) {
    if (condition) return;
    mat_check_failed(text, MAT_MODULE, __LINE__);
    throw mat_fill_failure{MAT_FOPT_ERR_ARGUMENT};
}

// ---- Strokes ----

int64_t aperture_above(const pass_t &pass, int64_t value, mat__cap_t cap) {
    int32_t r = 0;
    MUST(mat_fill_aperture_quantise_ext(&r, MAT_FILL_UP, sat_i32(value), cap, &pass.setup));
    return r;
}

// A half width of at least the value. One beyond the largest aperture stands for a stroke that will be split.
int64_t mat_fopt_quantise(const pass_t &pass, int64_t value, mat__cap_t cap) {
    require(value > 0, "cur > 0");
    const int64_t r = aperture_above(pass, value, pass.split_cap == MAT_CAP_SQUARE ? cap : MAT_CAP_ROUND);
    return r >= value ? r : value - value % pass.setup.resolution + pass.setup.resolution;
}

void add_line(pass_t &pass, int64_t xs, int64_t ys, int64_t xe, int64_t ye, int64_t w, mat__cap_t cap) {
    MUST(mat_fill_add_line(mat_fill_point(xs, ys), mat_fill_point(xe, ye), sat_i32(w), cap, &pass.out));
}

struct parts_t {
    int64_t count, w, step;
};

parts_t parts_of(const pass_t &pass, int64_t w, int64_t count, mat__cap_t cap) {
    if (count > MAX_PARTS) throw mat_fill_failure{MAT_FILL_ERR_MEMORY};
    if (count == 1) return {1, w, 0};
    const int32_t smallest = cap == MAT_CAP_SQUARE ? pass.setup.square.min : pass.setup.round.min;
    const int64_t part = aperture_above(pass, w / count + smallest / 2, cap);
    return {count, part, 2 * (w - part) / (count - 1)};
}

void split_straight(pass_t &pass, const stroke_t &s, start_t start) {
    const mat__cap_t cap = s.cap == MAT_CAP_SQUARE ? pass.split_cap : MAT_CAP_ROUND;
    const int32_t largest = cap == MAT_CAP_SQUARE ? pass.setup.square.max : pass.setup.round.max;
    const parts_t parts = parts_of(pass, s.w, s.w / largest + 1, cap);
    const int64_t m = s.xe >= s.xs && s.ye >= s.ys ? s.sign : -s.sign, d = (s.w - parts.w) * m;
    const bool is_short = cap == MAT_CAP_ROUND && start == start_t::SHORT;
    for (int64_t i = 0; i < parts.count; ++i) {
        const int64_t across = i * m * parts.step - d;
        if (s.ys == s.ye) {
            add_line(pass, s.xs - (is_short ? m * s.w : d), s.ys + across, s.xe + d, s.ys + across, parts.w, cap);
        } else {
            const int64_t ys = s.ys + (is_short ? (s.w - 2 * parts.w) * m : d);
            add_line(pass, s.xs + across, ys, s.xs + across, s.ye - d, parts.w, cap);
        }
    }
}

void split_slanted(pass_t &pass, const stroke_t &s) {
    parts_t parts = parts_of(pass, s.w, s.w / pass.setup.round.max + 1, MAT_CAP_ROUND);
    while (parts.step > 2 * parts.w - std::min(PART_OVERLAP, parts.w))
        parts = parts_of(pass, s.w, parts.count + 1, MAT_CAP_ROUND);

    const mat__dpoint_t along = between(mat_fill_point(s.xs, s.ys), mat_fill_point(s.xe, s.ye));
    const mat__dpoint_t normal = left_normal(along) / length(along) * (along.x * along.y > 0 ? -s.sign : s.sign);
    for (int64_t i = 0; i < parts.count; ++i) {
        const mat__dpoint_t shift = normal * static_cast<double>(s.w - parts.w - i * parts.step);
        const int64_t dx = whole(shift.x), dy = whole(shift.y);
        add_line(pass, s.xs + dx, s.ys + dy, s.xe + dx, s.ye + dy, parts.w, MAT_CAP_ROUND);
    }
}

// Adds a stroke, as several side by side if it is too wide for one aperture.
void mat_fopt_stroke(pass_t &pass, const stroke_t &s, start_t start = start_t::LIKE_SQUARE) {
    require(std::max({std::abs(s.xs), std::abs(s.ys), std::abs(s.xe), std::abs(s.ye)}) <= MAX_COORDINATE,
            "((xs) >= -100*1000*10160 && (xs) <= 100*1000*10160)");
    if (s.w < (s.cap == MAT_CAP_SQUARE ? pass.setup.square.max : pass.setup.round.max))
        return add_line(pass, s.xs, s.ys, s.xe, s.ye, s.w, s.cap);
    s.xs == s.xe || s.ys == s.ye ? split_straight(pass, s, start) : split_slanted(pass, s);
}

// ---- Corners ----

// The measures of the fixed strokes, the same in all corners of a box whose sides are `half` from the centre.
struct corner_plan_t {
    double gap;        // from the corner to the circle
    int64_t side;      // half the width of the strip along a side
    int64_t wanted;    // the half width that the diagonal stroke needs
    int64_t diagonal;  // and the one that it gets
    int64_t ring;      // the half width of the ring; 0 for none
};

corner_plan_t plan_corner(const pass_t &pass, int64_t half, int64_t r) {
    corner_plan_t plan = {};
    plan.gap = static_cast<double>(whole(static_cast<double>(half) / SIN_45) - r);
    plan.side = whole(TAN_22_5 * plan.gap / 2);
    plan.wanted = plan.side + plan.side / 10;
    plan.diagonal = mat_fopt_quantise(pass, std::max<int64_t>(plan.wanted + MARGIN, 1), MAT_CAP_ROUND);
    const int64_t ring = whole((SIN_45 + 1) * static_cast<double>(plan.diagonal) / 2);
    if (ring >= pass.r_min / 4) plan.ring = mat_fopt_quantise(pass, ring + MARGIN, MAT_CAP_SQUARE);
    return plan;
}

void mat_fopt_corner_strokes(pass_t &pass, const mat__point_t &corner, const mat__circle_t &hole) {
    const int64_t sx = corner.x <= hole.pc.x ? 1 : -1, sy = corner.y <= hole.pc.y ? 1 : -1;
    // Local coordinates run from the corner into the box.
    auto local = [&](int64_t xs, int64_t ys, int64_t xe, int64_t ye, int64_t w, mat__cap_t cap, int32_t sign) {
        return stroke_t{corner.x + sx * xs, corner.y + sy * ys, corner.x + sx * xe, corner.y + sy * ye, w, cap, sign};
    };
    const corner_plan_t plan = plan_corner(pass, std::abs(int64_t{hole.pc.y} - corner.y), hole.r);
    if (const int64_t s = plan.side; s >= pass.r_min / 4) {
        const int64_t w = mat_fopt_quantise(pass, s + MARGIN, MAT_CAP_SQUARE), end = whole(plan.gap) - w;
        mat_fopt_stroke(pass, local(2 * s - w, s, 2 * s - w, end, w, MAT_CAP_SQUARE, -1), start_t::SHORT);
        mat_fopt_stroke(pass, local(s, 2 * s - w, end, 2 * s - w, w, MAT_CAP_SQUARE, 1), start_t::SHORT);
    }
    const int64_t outer = whole(-static_cast<double>(plan.diagonal) * SIN_45);
    const int64_t inner = whole(2 * plan.gap * SIN_45) + outer;
    mat_fopt_stroke(pass, local(inner, outer, outer, inner, plan.diagonal, MAT_CAP_ROUND, -1));

    if (const int64_t w = plan.ring; sx == sy && w > 0) {
        const int64_t end = int64_t{2} * hole.r + w;
        mat_fopt_stroke(pass, local(-w, -w, end, -w, w, MAT_CAP_SQUARE, 1));
        mat_fopt_stroke(pass, local(-w, -w, -w, end, w, MAT_CAP_SQUARE, -1));
    }
}

// A stroke along the tangent across a corner, then the same for the two corners at the ends of that tangent. At level 0
// the fixed diagonal stroke takes its place.
void mat_fopt_corner_subdivide(pass_t &pass, int32_t level, const mat__point_t &corner, const mat__circle_t &hole) {
    if (level >= MAX_LEVEL) return;
    const double distance = std::trunc(point_dist(corner, hole.pc)), gap = distance - hole.r;
    const int64_t wanted = whole(BRUSH_SHARE * gap);
    if (wanted < std::max(pass.setup.accuracy / 2, 1)) return;

    const int64_t brush = mat_fopt_quantise(pass, wanted, MAT_CAP_ROUND);
    const mat__dpoint_t inward = between(corner, hole.pc) / distance;
    const mat__dpoint_t half = left_normal(inward) * (gap * std::tan(MAT_PI / 2 - MAT_PI / (4 << level)));
    auto at = [&](double depth, int64_t side) {
        return mat_fill_point(corner.x + whole(inward.x * depth) + side * whole(half.x),
                              corner.y + whole(inward.y * depth) + side * whole(half.y));
    };
    if (level > 0) {
        const mat__point_t a = at(gap - static_cast<double>(brush), -1), b = at(gap - static_cast<double>(brush), 1);
        mat_fopt_stroke(pass, {a.x, a.y, b.x, b.y, brush, MAT_CAP_ROUND, -1});
    }
    mat_fopt_corner_subdivide(pass, level + 1, at(gap, 1), hole);
    mat_fopt_corner_subdivide(pass, level + 1, at(gap, -1), hole);
}

void mat_fopt_cover_corners(pass_t &pass, const mat__limits_t &box, const mat__circle_t &hole) {
    for (const int64_t y : {int64_t{box.y_min}, int64_t{2} * hole.pc.y - box.y_min}) {
        for (const int64_t x : {int64_t{box.x_min}, int64_t{2} * hole.pc.x - box.x_min}) {
            mat_fopt_corner_subdivide(pass, 0, mat_fill_point(x, y), hole);
            mat_fopt_corner_strokes(pass, mat_fill_point(x, y), hole);
        }
    }
}

// ---- Holes ----

bool is_nearly_round(const mat__cont_rec_t *hole, const mat__circle_t &circle, int32_t accuracy) {
    auto inclusion = [&](int64_t r) {
        return mat_fill_dist(shape_of(mat__circle_t{circle.pc, sat_i32(r)}), cont_shape(hole)).inclusion;
    };
    return inclusion(std::max<int64_t>(int64_t{circle.r} - accuracy, 1)) == MAT_DIST_INC_1_IN_2 &&
           inclusion(int64_t{circle.r} + accuracy) == MAT_DIST_INC_2_IN_1;
}

// Writes the records of a hole over those of a deleted one, which has no fewer.
void put_hole_back(mat__cont_rec_t *cont, int32_t at, std::span<const mat__cont_rec_t> records) {
    std::ranges::copy(records, cont + at);
    cont->e.hdr.ndel -= static_cast<int32_t>(records.size());
    if (!has_hole_index(cont)) return;
    mat_cell_table index;
    index.id = cont->e.hdr.h_ind_id;
    const int32_t status = index.enter(cells_of(box_of(cont + at)), at);
    index.release();
    MUST(status);
}

void rewrite_as_circle(mat_vector<mat__cont_rec_t> &hole, const mat__circle_t &circle) {
    hole.resize(3);
    const mat__limits_t box = grown_box({circle.pc.x, circle.pc.y, circle.pc.x, circle.pc.y}, std::max(circle.r, 1));
    hole[0].e.poly.nedge = 1;
    hole[0].e.poly.ytop = circle.pc.y;
    box_of(hole.data()) = box;
    hole[2] = curve_rec({box.x_min, circle.pc.y}, {box.x_min, circle.pc.y}, circle.pc, false);
}

mat__shape_t rect_around(const mat__limits_t &box, int64_t by) {
    const mat__limits_t outer = grown_box(box, by);
    return shape_of(mat__rect_t{{outer.x_min, outer.y_min}, sat_i32(width_of(outer)), sat_i32(height_of(outer))});
}

// The shadow is the contour with all its holes still round, under the same record indices.
void treat_hole(pass_t &pass, mat_cont_holder &cont, mat__cont_rec_t *shadow, int32_t at, bool &has_rectangles) {
    const mat__limits_t box = box_of(shadow + at);
    const mat__circle_t circle = {mat_fill_point(box.x_min + width_of(box) / 2, box.y_min + height_of(box) / 2),
                                  sat_i32((width_of(box) + height_of(box)) / 4)};
    if (!is_nearly_round(shadow + at, circle, pass.setup.accuracy)) return;

    const corner_plan_t plan = plan_corner(pass, height_of(box) / 2, circle.r);
    const int64_t ring = plan.side < pass.r_min / 4 ? pass.r_min : 2 * plan.ring;
    const mat__shape_t rectangle = rect_around(box, ring / 2);
    mat_vector<mat__cont_rec_t> hole(shadow + at, shadow + at + shadow[at].e.poly.nedge + 2);
    MUST(mat__cont_del_hole(shadow, at));
    MUST(mat__cont_del_hole(cont, at));

    const mat__dist_t room = mat_fill_dist(rect_around(box, ring), cont_shape(shadow));
    if (circle.r >= pass.r_min && room.dist < 0 && room.inclusion != MAT_DIST_INC_2_IN_1 &&
        !(has_rectangles && mat_fill_dist(rectangle, cont_shape(cont)).dist == 0)) {
        has_rectangles = true;
        MUST(mat__cont_add_hole(&cont, &rectangle));
        mat_fopt_cover_corners(pass, box, circle);
    } else {
        rewrite_as_circle(hole, circle);
        put_hole_back(cont, at, hole);
    }
    put_hole_back(shadow, at, hole);
}

}  // namespace

int32_t mat_fopt_round_holes(mat_cont_holder &cont, const mat__fill_setup_t &setup, mat__fill_lines_t &fill_lines) {
    const bool has_squares = setup.square.max > 0;
    pass_t pass = {setup, fill_lines, has_squares ? MAT_CAP_SQUARE : MAT_CAP_ROUND,
                   has_squares ? std::min(setup.round.min, setup.square.min) : setup.round.min};
    mat_progress progress("@$@#mat_fopt@$@#GENERAL@$@#59@$@#Fopt-Main", MAT_FOPT_ERR_STOPPED);
    TRY(progress.open(rec_count(cont)));

    mat_cont_holder shadow;
    TRY(mat_fill_ordered_copy(cont, shadow));
    bool has_rectangles = false;
    for (int32_t at = 0; at < rec_count(shadow); ++at) {
        const mat__cont_rec_t *poly = shadow.cont + at;
        if (!is_poly_rec(*poly) || is_island(poly)) continue;
        TRY(progress.advance(poly->e.poly.nedge + 2));
        TRY(mat_fill_attempt([&] { treat_hole(pass, cont, shadow, at, has_rectangles); }));
    }
    return progress.close();
}
