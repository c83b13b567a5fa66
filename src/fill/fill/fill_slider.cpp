// The body of a piece: rows of horizontal strokes whose end circles touch its two sides. The notches that the rows leave
// along the sides determine the aperture with which the corner cover starts.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_own.h"

namespace {

constexpr int32_t TOP_REACHED = 4;     // units below the top of a band within which a row is its last
constexpr int32_t APEX_LIFT = 100;     // units by which a band keeps off the apex, where its sides meet
constexpr int32_t MIN_END_SLACK = 10;  // units by which the end of a row may always overlap a side

struct row_t {
    std::array<mat__point_t, 2> ends;  // left, right
    int64_t r;
};

using sides_t = std::array<mat_fill_edge_t, 2>;  // left, right

// The row that lies on the level y, if there is a circle that touches that level and each side.
std::optional<row_t> row_on(mat_filler_t &f, const mat_fill_piece_t &piece, sides_t sides, int64_t y, int64_t r) {
    for (mat_fill_edge_t &side : sides) {
        if (side.ps.y > side.pe.y) side = side.backward();
        const mat_fill_points_t crossings = mat_fill_level_crossings(f, piece, side, y);
        REQUIRE(crossings.size() == 1);
        side.ps = crossings[0];
    }
    row_t row = {{}, r};
    for (size_t k = 0; k < 2; ++k) {
        const mat_fill_edge_t level = mat_fill_edge_t::between(sides[1 - k].ps, sides[k].ps);
        const mat_fill_points_t centres = mat_fill_circle_tangent_edges(f, piece, level, sides[k], r);
        if (centres.empty()) return {};
        REQUIRE(centres.size() == 1);
        row.ends[k] = centres[0];
    }
    if (row.ends[0].x > row.ends[1].x) std::swap(row.ends[0], row.ends[1]);
    return row;
}

// How far the outline of a row stays from the sides at the height y.
int64_t gap_at(const row_t &row, const sides_t &sides, int64_t y) {
    int64_t gap = 0;
    for (size_t k = 0; k < 2; ++k) {
        const int64_t rise = std::abs(y - row.ends[k].y);
        REQUIRE(rise <= row.r + 1);  // The centre is rounded.
        const int64_t reach = round_i32(std::sqrt(std::max<int64_t>(row.r * row.r - rise * rise, 0)));
        const mat__point_t outermost = mat_fill_point(row.ends[k].x + (k == 0 ? -reach : reach), y);
        gap = std::max<int64_t>(gap, mat_fill_dist(shape_of(outermost), sides[k].shape()).dist);
    }
    return gap;
}

bool mat_fill_stroke_end_clear(const row_t &row, const sides_t &sides, int32_t accuracy) {
    const int64_t room = row.r - std::max(accuracy / 10, MIN_END_SLACK);
    return room < 1 || std::ranges::all_of(row.ends, [&](const mat__point_t &end) {
               return mat_fill_dist(shape_of(end), sides[0].shape()).dist > room &&
                      mat_fill_dist(shape_of(end), sides[1].shape()).dist > room;
           });
}

// Rows stop short of a convex arc, since the chords that are stroked along it lie inside it.
void stroke_row(mat_filler_t &f, row_t row, const sides_t &sides) {
    const int32_t accuracy = f.setup.accuracy;
    if (int64_t{row.ends[1].x} - row.ends[0].x > int64_t{2} * accuracy) {
        if (sides[0].is_arc && sides[0].flags.cw) row.ends[0].x += accuracy;
        if (sides[1].is_arc && sides[1].flags.cw) row.ends[1].x -= accuracy;
    }
    if (mat_fill_stroke_end_clear(row, sides, accuracy)) f.line(row.ends[0], row.ends[1], row.r);
}

}  // namespace

int64_t mat_fill_band_slider(mat_filler_t &f, const mat_fill_piece_t &piece, int32_t a, int32_t b, int64_t r,
                             int64_t y_min, int64_t y_max) {
    const mat_fill_edge_t &first = piece.edge(a), &second = piece.edge(b);
    REQUIRE(y_min < y_max && first.ps.y == second.pe.y && second.ps.y == first.pe.y);
    const bool first_is_left = first.pe.x != second.ps.x ? first.pe.x < second.ps.x : first.ps.x < second.pe.x;
    const sides_t sides = first_is_left ? sides_t{first, second} : sides_t{second, first};

    // A band of little more than one row gets two equal ones.
    const int64_t height = y_max - y_min, overlap = f.setup.overlap, r_min = f.setup.round.min;
    if (height < overlap + 2 * (r_min + r) && height != 2 * r && height > 2 * overlap)
        r = std::min(r, f.aperture(MAT_FILL_UP, (height + overlap) / 4));
    const int64_t max_radius = r;

    std::optional<row_t> previous;
    int64_t gap = 0;
    for (int64_t y = y_min, joint = y_min; y < y_max;) {
        if (y + 2 * r > y_max && r_min <= (y_max - y) / 2) r = f.aperture(MAT_FILL_UP, (y_max - y) / 2);
        if (y + 2 * r > y_max) y = y_max - 2 * r - MAT_FILL_SLACK;
        if (y < y_min) {
            mat_fill_centre_stroke(f, piece);
            return 0;
        }
        const std::optional<row_t> row = row_on(f, piece, sides, y, r);
        if (!row) {
            REQUIRE(y + 2 * r == y_max);
            --y;
            continue;
        }
        gap = previous ? std::max({gap, gap_at(*previous, sides, joint), gap_at(*row, sides, joint)})
                       : gap_at(*row, sides, joint) / 2;
        stroke_row(f, *row, sides);
        if (y + 2 * r >= y_max - TOP_REACHED) break;

        previous = row;
        joint = 2 * r > overlap ? y + f.row_step(r) + overlap / 2 : y + 2 * r;
        y += f.row_step(r);
    }
    if (height == 2 * r) return -r;
    REQUIRE(gap / 2 <= max_radius);
    return gap / 2;
}

int64_t mat_fill_triangle(mat_filler_t &f, const mat_fill_piece_t &piece, int32_t base, int64_t r) {
    const mat_fill_points_t apex =
        mat_fill_circle_tangent_edges(f, piece, piece.edge(base + 1), piece.edge(base + 2), r);
    REQUIRE(apex.size() == 1);

    const mat__limits_t &box = piece.box;
    if (piece.vertex(base).y == box.y_min)
        return mat_fill_band_slider(f, piece, base + 1, base + 2, r, box.y_min, apex[0].y + r);
    const int64_t bottom = apex[0].y - r;
    return mat_fill_band_slider(f, piece, base + 1, base + 2, r, bottom + (bottom == box.y_min ? APEX_LIFT : 0),
                                box.y_max);
}

void mat_fill_slide_band(mat_filler_t &f, const mat_fill_piece_t &piece, int32_t a, int32_t b, int64_t r) {
    if (r >= piece.height() / 2) return;
    const int32_t before = f.out.num;
    for (int64_t y = piece.box.y_min; y < piece.box.y_max && f.out.num == before; y += std::max<int64_t>(r / 2, 1)) {
        const int32_t status = mat_fill_attempt([&] { mat_fill_band_slider(f, piece, a, b, r, y, piece.box.y_max); });
        if (mat_fill_is_final(status)) throw mat_fill_failure{status};
    }
}
