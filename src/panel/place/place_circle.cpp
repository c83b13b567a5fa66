// The arrangement of circles: hexagonal rows, every other one shifted by a radius, unless a plain grid holds as many.
#define MAT_MODULE "mat/mat_place"
#include "panel/place/place_internal.h"

namespace {

// The unshifted rows and the shifted ones are two grids. A circle may overhang the frame by one unit.
struct hexagonal_t {
    int64_t w, h, r;
    int64_t step = static_cast<int64_t>(std::sqrt(3.0) / 2 * static_cast<double>(2 * r) + 1.0);  // from row to row
    int64_t cols_1 = (w + 1) / (2 * r), cols_2 = (w - r + 1) / (2 * r);
    int64_t rows_1 = rows_in(h), rows_2 = rows_in(h - step);

    int64_t rows_in(int64_t height) const { return height >= 2 * r ? (height - 2 * r + 1) / (2 * step) + 1 : 0; }
    int64_t count() const { return cols_1 * rows_1 + cols_2 * rows_2; }
};

mat_place_layout mat_place_hex_rows(const hexagonal_t &hex, const mat__point_t &centre, bool is_compact) {
    const int64_t r = hex.r, diameter = 2 * r;
    const int64_t used_x = hex.cols_2 >= hex.cols_1 ? hex.cols_2 * diameter + r : hex.cols_1 * diameter;
    const int64_t used_y = (hex.rows_1 + hex.rows_2 - 1) * hex.step + diameter;
    const int64_t spare_x = is_compact ? 0 : (hex.w - used_x) / (hex.cols_1 + 1);
    const int64_t spare_y = is_compact ? 0 : (hex.h - used_y) / (hex.rows_1 + hex.rows_2 + 1);

    mat_place_layout layout;
    layout.srs.push_back({spare_x + r - centre.x, spare_y + r - centre.y, hex.cols_1, hex.rows_1, diameter + spare_x,
                          2 * hex.step + spare_y});
    mat_place_sr shifted = layout.srs[0].moved(r + spare_x / 2, hex.step + spare_y / 2);
    shifted.nx = hex.cols_2;
    shifted.ny = hex.rows_2;
    if (shifted.nx && shifted.ny) layout.srs.push_back(shifted);
    return layout;
}

mat_place_layout mat_place_circle_hex(const mat__circle_t &circle, const mat_place_rect &border, bool is_compact) {
    if (int64_t{2} * circle.r > std::min(border.w, border.h)) return {};
    const hexagonal_t plain = {border.w, border.h, circle.r}, transposed = {border.h, border.w, circle.r};
    if (plain.count() > transposed.count()) return mat_place_hex_rows(plain, circle.pc, is_compact);
    mat_place_layout layout = mat_place_hex_rows(transposed, circle.pc, is_compact);
    layout.transpose_back(border.h);
    return layout;
}

}  // namespace

int32_t mat_place_circle_any(const mat__circle_t &circle, const mat_place_rect &box, const mat_place_rect &border,
                             const mat_place_rules &rules, mat_place_layout &layout) {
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
    const mat_place_rect centre = {circle.pc.x, circle.pc.y, 0, 0};
    const int32_t angle = rules.allow_lay ? 0 : 1;
    for (mat_place_sr &sr : layout.srs) {
        const mat_place_rect before = centre.turned(sr.angle), after = centre.turned(angle);
        sr = sr.moved(before.x - after.x, before.y - after.y);
        sr.angle = angle;
    }
    return 0;
}
