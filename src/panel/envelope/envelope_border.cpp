// Patterns that fill a whole border as one pack: hexagonal rows of circles, and diagonal chains of L shapes.
#define MAT_MODULE "mat/mat_envelope"
#include "panel/envelope/envelope.h"

namespace {

constexpr int64_t MAX_CHAIN_COPIES = 1000000;  // Each copy is a record of its own.

// Two interleaved lattices of circles. The second lies a radius further along the rows, and `rowStep` above the first.
//
//      2 2 2
//     1 1 1 1
struct hexagonal_t {
    int64_t rowStep, rows1, cols1, rows2, cols2;

    // `step_margin` is added to the exact row step; the second lattice may exceed the rows' length by `excess`.
    hexagonal_t(int64_t diam, int64_t length, int64_t stack, int64_t step_margin, int64_t excess) {
        rowStep =
            static_cast<int64_t>(std::sqrt(3.0) / 2 * static_cast<double>(diam) + static_cast<double>(step_margin));
        const auto rows_in = [&](int64_t height) {
            return height >= diam ? (1 + height - diam) / (2 * rowStep) + 1 : 0;
        };
        rows1 = rows_in(stack);
        rows2 = rows_in(stack - rowStep);
        cols1 = (length + 1) / diam;
        cols2 = std::max<int64_t>(0, (length - diam / 2 + excess) / diam);
    }

    int64_t count() const { return cols1 * rows1 + cols2 * rows2; }
};

// The same grid with x and y exchanged; the copies are not turned.
mat_place_sr exchanged(const mat_place_sr &grid) {
    return {grid.y, grid.x, grid.ny, grid.nx, grid.dy, grid.dx};
}

}  // namespace

std::optional<Pack> RoundEnvelope::placeInBorder(const mat_place_rect &border, mat_rotation_mode mode,
                                                 bool is_compact) const {
    const int64_t diam = limits.w, r = diam / 2;
    const bool is_along_y = hexagonal_t(diam, border.h, border.w, MAT_MIL, 1).count() >
                            hexagonal_t(diam, border.w, border.h, MAT_MIL, 1).count();
    const int64_t length = is_along_y ? border.h : border.w, stack = is_along_y ? border.w : border.h;
    const auto [rowStep, rows1, cols1, rows2, cols2] = hexagonal_t(diam, length, stack, 1, MAT_MIL);
    if (rows2 == 0 || cols2 == 0) return {};

    int64_t spacing_x = 0, spacing_y = 0;
    if (!is_compact) {
        spacing_x = cols2 >= cols1 ? (length - cols2 * diam - r) / (cols2 + 1) : (length - cols1 * diam) / (cols1 + 1);
        spacing_y = (stack - (rows1 + rows2 - 1) * rowStep - diam) / (rows1 + rows2 + 1);
        CHECK(spacing_y >= 0 && spacing_x >= 0, std::optional<Pack>());
    }

    const mat_place_sr first = {0, 0, cols1, rows1, spacing_x + diam, spacing_y + 2 * rowStep};
    const mat_place_sr second = {r + spacing_x / 2, rowStep + spacing_y / 2, cols2, rows2, first.dx, first.dy};
    Pack pack = {{}, 0, 0, board_area, true};
    for (const mat_place_sr &along_x : {first, second}) {
        const mat_place_sr grid = is_along_y ? exchanged(along_x) : along_x;
        const mat_place_sr image = image_at(mode == mat_rotation_mode::TURNED ? 1 : 0, grid.x, grid.y);
        pack.images.push_back({image.x, image.y, grid.nx, grid.ny, grid.dx, grid.dy, image.angle});
        pack.w = std::max(pack.w, grid.x + (grid.nx - 1) * grid.dx + diam);
        pack.h = std::max(pack.h, grid.y + (grid.ny - 1) * grid.dy + diam);
    }
    return pack;
}

// The main chain starts with an elbow in the lower or upper left corner of the border, and each copy lies in the cut-out
// of the one before it. Further chains start along both edges that meet there. They are counted against one side of the
// border only, so the pack may be too large to be used.
std::optional<Pack> LEnvelope::placeInBorder(const mat_place_rect &border, mat_rotation_mode mode, bool) const {
    if (border.h < limits.h || border.w < limits.w) return {};
    if (std::max(border.w / armWidth, border.h / armHeight) > MAX_CHAIN_COPIES) return {};
    const bool is_turned = mode == mat_rotation_mode::TURNED;
    const int32_t quarters = !is_turned                                      ? (corner <= UPPER_LEFT ? 0 : 2)
                             : corner == LOWER_LEFT || corner == LOWER_RIGHT ? 1
                                                                             : 3;
    const bool is_downward = (corner + quarters) % 4 == UPPER_LEFT;
    const int64_t w = is_turned ? limits.h : limits.w, h = is_turned ? limits.w : limits.h;
    const int64_t step_x = is_turned ? armHeight : armWidth, step_y = is_turned ? armWidth : armHeight;
    const auto count_along_x = [&](int64_t x) { return (border.w - x - w) / step_x + 1; };
    const auto count_along_y = [&](int64_t y) { return (border.h - y - h) / step_y + 1; };

    // A chain is a grid record whose nx copies step in both directions at once; y counts away from the corner.
    mat_vector<mat_place_sr> chains = {{0, 0, std::min(count_along_x(0), count_along_y(0)), 1, step_x, step_y}};
    if (chains[0].nx < 1) return {};
    const int64_t px = h / step_y * step_x + w, py = w / step_x * step_y + h;
    for (int64_t y = py; count_along_y(y) > 0; y += py)
        chains.push_back({0, y, count_along_y(y), 1, step_x, step_y});
    for (int64_t x = px; count_along_x(x) > 0; x += px)
        chains.push_back({x, 0, count_along_x(x), 1, step_x, step_y});

    Pack pack = {{}, 0, 0, board_area};
    int64_t copies = 0;
    for (const mat_place_sr &chain : chains) {
        pack.w = std::max(pack.w, chain.x + (chain.nx - 1) * step_x + w);
        pack.h = std::max(pack.h, chain.y + (chain.nx - 1) * step_y + h);
        copies += chain.nx;
    }
    if (copies > MAX_CHAIN_COPIES) return {};
    for (const mat_place_sr &chain : chains) {
        for (int64_t j = 0; j < chain.nx; ++j) {
            const int64_t y = chain.y + j * step_y;
            pack.images.push_back(image_at(quarters, chain.x + j * step_x, is_downward ? pack.h - h - y : y));
        }
    }
    return pack;
}
