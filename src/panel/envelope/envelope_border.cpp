// Patterns that fill a whole border as one pack: hexagonal rows of circles, and diagonal chains of L shapes.
#define MAT_MODULE "mat/mat_envelope"
#include "panel/envelope/envelope.h"

namespace {

constexpr int64_t MAX_CHAIN_COPIES = 1000000;  // Each copy is a record of its own.

// The same grid with x and y exchanged; the copies are not turned.
mat_place_sr_t exchanged(const mat_place_sr_t &grid) {
    return {grid.y, grid.x, grid.ny, grid.nx, grid.dy, grid.dx};
}

}  // namespace

mat_vector<Pack> RoundEnvelope::placeInBorder(const mat_place_rect_t &border, mat_rotation_mode_t mode,
                                              bool is_compact) const {
    const int64_t r = limits.w / 2;
    const mat_hexagonal_rows_t along_x = {border.w, border.h, r}, along_y = {border.h, border.w, r};
    const bool is_along_y = mat_place_hex_count(along_y) > mat_place_hex_count(along_x);
    const mat_hexagonal_rows_t &rows = is_along_y ? along_y : along_x;
    if (rows.rows_2 == 0 || rows.cols_2 == 0) return {};

    const auto grids = rows.grids(is_compact);
    Pack pack = {{}, 0, 0, board_area, true};
    for (const mat_place_sr_t &along_row : grids) {
        const mat_place_sr_t from_first = mat_place_sr_move(along_row, -grids[0].x, -grids[0].y);
        const mat_place_sr_t grid = is_along_y ? exchanged(from_first) : from_first;
        const mat_place_sr_t image = image_at(mode == mat_rotation_mode_t::TURNED ? 1 : 0, grid.x, grid.y);
        pack.images.push_back({image.x, image.y, grid.nx, grid.ny, grid.dx, grid.dy, image.angle});
        pack.w = std::max(pack.w, grid.x + (grid.nx - 1) * grid.dx + limits.w);
        pack.h = std::max(pack.h, grid.y + (grid.ny - 1) * grid.dy + limits.h);
    }
    return {pack};
}

// The main chain starts with an elbow in the lower or upper left corner of the border, and each copy lies in the
// cut-out of the one before it. Further chains start along both edges that meet there, as close together as they can.
// Each ends where its next copy would leave the border.
std::optional<Pack> LEnvelope::chains_in(const mat_place_rect_t &border, bool is_turned) const {
    if (std::max(border.w / armWidth, border.h / armHeight) > MAX_CHAIN_COPIES) return {};
    const int32_t quarters = !is_turned                                      ? (corner <= UPPER_LEFT ? 0 : 2)
                             : corner == LOWER_LEFT || corner == LOWER_RIGHT ? 1
                                                                             : 3;
    const bool is_downward = (corner + quarters) % 4 == UPPER_LEFT;
    const int64_t w = is_turned ? limits.h : limits.w, h = is_turned ? limits.w : limits.h;
    const int64_t step_x = is_turned ? armHeight : armWidth, step_y = is_turned ? armWidth : armHeight;

    // A chain is a grid record whose nx copies step in both directions at once; y counts away from the corner.
    mat_vector<mat_place_sr_t> chains;
    const auto add_chains = [&](int64_t x, int64_t y, int64_t dx, int64_t dy) {
        for (; x + w <= border.w && y + h <= border.h; x += dx, y += dy) {
            const int64_t steps = std::min((border.w - x - w) / step_x, (border.h - y - h) / step_y);
            chains.push_back({x, y, steps + 1, 1, step_x, step_y});
        }
    };
    const int64_t px = h / step_y * step_x + w, py = w / step_x * step_y + h;
    add_chains(0, 0, 0, py);
    add_chains(px, 0, px, 0);
    if (chains.empty()) return {};

    Pack pack = {{}, 0, 0, board_area};
    int64_t copies = 0;
    for (const mat_place_sr_t &chain : chains) {
        pack.w = std::max(pack.w, chain.x + (chain.nx - 1) * step_x + w);
        pack.h = std::max(pack.h, chain.y + (chain.nx - 1) * step_y + h);
        copies += chain.nx;
    }
    if (copies > MAX_CHAIN_COPIES) return {};
    for (const mat_place_sr_t &chain : chains) {
        for (int64_t j = 0; j < chain.nx; ++j) {
            const int64_t y = chain.y + j * step_y;
            pack.images.push_back(image_at(quarters, chain.x + j * step_x, is_downward ? pack.h - h - y : y));
        }
    }
    return pack;
}

// Where copies may both lie and stand, either way of filling the border can hold more of them.
mat_vector<Pack> LEnvelope::placeInBorder(const mat_place_rect_t &border, mat_rotation_mode_t mode, bool) const {
    mat_vector<Pack> patterns;
    for (const bool is_turned : {false, true}) {
        if (mode == (is_turned ? mat_rotation_mode_t::UNTURNED : mat_rotation_mode_t::TURNED)) continue;
        if (auto pattern = chains_in(border, is_turned)) patterns.push_back(std::move(*pattern));
    }
    return patterns;
}
