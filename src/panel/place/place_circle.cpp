// The arrangement of circles: hexagonal rows, every other one shifted by a radius, unless a plain grid holds as many.
#define MAT_MODULE "mat/mat_place"
#include "panel/place/place_internal.h"

namespace {

mat_place_layout_t mat_place_hex_rows(const mat_hexagonal_rows_t &hex, const mat__point_t &centre, bool is_compact) {
    mat_place_layout_t layout;
    for (const mat_place_sr_t &grid : hex.grids(is_compact)) {
        if (grid.nx && grid.ny) layout.srs.push_back(mat_place_sr_move(grid, hex.r - centre.x, hex.r - centre.y));
    }
    return layout;
}

mat_place_layout_t mat_place_circle_hex(const mat__circle_t &circle, const mat_place_rect_t &border, bool is_compact) {
    if (int64_t{2} * circle.r > std::min(border.w, border.h)) return {};
    const mat_hexagonal_rows_t plain = {border.w, border.h, circle.r}, transposed = {border.h, border.w, circle.r};
    if (mat_place_hex_count(plain) > mat_place_hex_count(transposed))
        return mat_place_hex_rows(plain, circle.pc, is_compact);
    mat_place_layout_t layout = mat_place_hex_rows(transposed, circle.pc, is_compact);
    layout.transpose_back(border.h);
    return layout;
}

}  // namespace

std::array<mat_place_sr_t, 2> mat_hexagonal_rows_t::grids(bool is_compact) const {
    const int64_t diameter = 2 * r;
    const int64_t used_x = cols_2 >= cols_1 ? cols_2 * diameter + r : cols_1 * diameter;
    const int64_t used_y = (rows_1 + rows_2 - 1) * step + diameter;
    const int64_t spare_x = is_compact ? 0 : (w - used_x) / (cols_1 + 1);
    const int64_t spare_y = is_compact ? 0 : (h - used_y) / (rows_1 + rows_2 + 1);
    const mat_place_sr_t first = {spare_x, spare_y, cols_1, rows_1, diameter + spare_x, 2 * step + spare_y};
    mat_place_sr_t second = mat_place_sr_move(first, r + spare_x / 2, step + spare_y / 2);
    second.nx = cols_2;
    second.ny = rows_2;
    return {first, second};
}

int32_t mat_place_circle_any(const mat__circle_t &circle, const mat_place_rect_t &box, const mat_place_rect_t &border,
                             const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    CHECK_AS(circle.r > 1, "((ullong)(circle) > 1000) &&circle->r>1");
    CHECK_AS(box.w > 1, "limits->w > 1");
    CHECK_AS(box.h > 1, "limits->h > 1");
    CHECK_AS(border.is_usable(), MAT_PLACE_RECT_TEXT("border"));

    const int64_t diameter = int64_t{2} * circle.r;
    const auto grid_of = [&](int64_t w, int64_t h) { return (border.w / w) * (border.h / h); };
    const int64_t in_grid = std::max({grid_of(diameter, diameter), rules.allow_lay ? grid_of(box.w, box.h) : 0,
                                      rules.allow_stand ? grid_of(box.h, box.w) : 0});
    layout = mat_place_circle_hex(circle, border, rules.is_compact);
    if (layout.count() <= in_grid) return mat_place_rect_rows(box, border, 0, rules, layout);

    // A record turns the board about the origin, so it is moved to keep the circle's centre in place.
    const mat_place_rect_t centre = {circle.pc.x, circle.pc.y, 0, 0};
    const int32_t angle = rules.allow_lay ? 0 : 1;
    for (mat_place_sr_t &sr : layout.srs) {
        const mat_place_rect_t before = centre.turned(sr.angle), after = centre.turned(angle);
        sr = mat_place_sr_move(sr, before.x - after.x, before.y - after.y);
        sr.angle = angle;
    }
    return 0;
}
