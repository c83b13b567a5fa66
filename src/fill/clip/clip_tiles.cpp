// Tile hatching: the cells of a grid that a region or its boundary selects, grown and united.
//
//         +---+---+              +          The cell (i, j) has its lower or lower left corner at origin + i A + j B.
//         |   |   |            /   \  .     Squares:  A = (step_x, 0)              B = (0, step_y)
//         B---+---+           B     A       Diamonds: A = (step_y, step_y) / 2     B = (-step_x, step_x) / 2
//         |   |   |            \   /
//         o---A---+              o
//
// Testing every cell would cost as much as the region's area. So whole blocks of cells are tested, and halved only
// while they can hold a selected cell.
#define MAT_MODULE "mat/mat_clip"
#include <array>

#include "fill/clip/clip_internal.h"

namespace {

constexpr int32_t TEST_MARGIN = -1;     // units; a cell that the boundary only touches from outside is not selected
constexpr int32_t MAX_TESTS = 1 << 22;  // of blocks and cells; a grid that needs more is far too fine for the region

struct grid_t {
    mat__point_t origin;
    int32_t step_x, step_y;
    int32_t width;
    bool is_diamond;

    bool is_valid() const { return std::min(step_x, step_y) >= (is_diamond ? 2 : 1); }

    // How far a tile reaches beyond its cell: across a side of a square, and along an axis at a corner of a diamond.
    int64_t tile_margin() const { return (is_diamond ? static_cast<int64_t>(width * std::sqrt(2.0)) : width) / 2; }
};

// The cells from (i, j) on, ni along A and nj along B.
struct block_t {
    int64_t i, j, ni, nj;
};

// Corners in doubles, which hold them exactly also beyond the range of coordinates.
using corners_t = std::array<mat__dpoint_t, 4>;

// The cells that meet a box.
block_t block_over(const grid_t &grid, const mat__limits_t &box) {
    const mat__dpoint_t low = between(grid.origin, {box.x_min, box.y_min}),
                        high = between(grid.origin, {box.x_max, box.y_max});
    auto index = [](double v, int32_t step) { return static_cast<int64_t>(std::floor(v / step)); };
    auto block = [&](double a_min, double a_max, int32_t a_step, double b_min, double b_max, int32_t b_step) {
        const int64_t i = index(a_min, a_step), j = index(b_min, b_step);
        return block_t{i, j, index(a_max, a_step) - i + 1, index(b_max, b_step) - j + 1};
    };
    if (!grid.is_diamond) return block(low.x, high.x, grid.step_x, low.y, high.y, grid.step_y);
    // A step along A changes x + y alone, and a step along B changes y - x alone.
    return block(low.x + low.y, high.x + high.y, grid.step_y / 2 * 2, low.y - high.x, high.y - low.x,
                 grid.step_x / 2 * 2);
}

// The outline of a block with a margin around it. A margin below 0 leaves at least one unit.
corners_t corners_of(const grid_t &grid, const block_t &block, int64_t margin) {
    const int64_t a_step = grid.is_diamond ? grid.step_y / 2 : grid.step_x;
    const int64_t b_step = grid.is_diamond ? grid.step_x / 2 : grid.step_y;
    const mat__dpoint_t a_dir = {1, grid.is_diamond ? 1.0 : 0.0}, b_dir = left_normal(a_dir);
    const double side_margin = static_cast<double>(margin) / (grid.is_diamond ? 2 : 1);

    const mat__dpoint_t start = to_dpoint(grid.origin) + a_dir * (static_cast<double>(block.i * a_step) - side_margin) +
                                b_dir * (static_cast<double>(block.j * b_step) - side_margin);
    const mat__dpoint_t a = a_dir * std::max(static_cast<double>(block.ni * a_step) + 2 * side_margin, 1.0);
    const mat__dpoint_t b = b_dir * std::max(static_cast<double>(block.nj * b_step) + 2 * side_margin, 1.0);
    return {start, start + a, start + a + b, start + b};
}

bool is_in_range(const corners_t &corners) {
    return std::ranges::all_of(corners, [](const mat__dpoint_t &p) { return same_dpoint(p, {0, 0}, MAT_FAR); });
}

int32_t mat_clip_tile(const corners_t &corners, mat_cont_holder &tile) {
    std::array<mat__point_t, 4> points;
    std::ranges::transform(corners, points.begin(), round_point);
    return mat__cont_create_simple(points.data(), 4, 0, &tile);
}

// Collects the cells that the boundary passes through and, with `takes_inner`, of those inside it.
struct selection_t {
    const grid_t &grid;
    mat_clipper &clipper;
    bool takes_inner;
    mat_vector<block_t> cells = {};
    int32_t tests = 0;

    int32_t is_selected(const corners_t &corners, bool *selected) {
        mat_cont_holder tile;
        TRY(mat_clip_tile(corners, tile));
        TRY(clipper.touches_boundary(cont_shape(tile), selected));
        if (*selected || !takes_inner) return 0;
        mat__clip_rel_t relation;
        TRY(clipper.relation_of(round_point(corners[0]), &relation));
        *selected = relation == MAT_CLIP_REL_INSIDE;
        return 0;
    }

    int32_t visit(const block_t &block) {
        CHECK_ALLOC(++tests <= MAX_TESTS);
        const bool is_cell = block.ni == 1 && block.nj == 1;
        const corners_t corners = corners_of(grid, block, TEST_MARGIN);
        bool selected = true;  // A block that exceeds the range of coordinates is halved untested.
        if (is_cell || is_in_range(corners)) TRY(is_selected(corners, &selected));
        if (!selected) return 0;

        if (is_cell) {
            cells.push_back(block);
            return 0;
        }
        const auto [i, j, ni, nj] = block;
        TRY(visit(ni >= nj ? block_t{i, j, ni / 2, nj} : block_t{i, j, ni, nj / 2}));
        return visit(ni >= nj ? block_t{i + ni / 2, j, ni - ni / 2, nj} : block_t{i, j + nj / 2, ni, nj - nj / 2});
    }
};

int32_t select_tiles(const grid_t &grid, mat_clipper &clipper, bool takes_inner, mat_operands &tiles) {
    const mat__limits_t &box = box_of(clipper.contour());
    if (is_empty(box)) return 0;
    selection_t selection = {grid, clipper, takes_inner};
    TRY(selection.visit(block_over(grid, box)));

    // The tiles are made last, so that a grid that is refused has taken little memory.
    for (const block_t &cell : selection.cells) {
        mat_cont_holder tile;
        TRY(mat_clip_tile(corners_of(grid, cell, grid.tile_margin()), tile));
        tiles.add_owned(std::move(tile));
    }
    return 0;
}

}  // namespace

int32_t mat__clip_partial_hatch(int32_t org_x, int32_t org_y, int32_t step_x, int32_t step_y, int32_t width,
                                uint8_t diamond, const mat__shape_t *poly, mat__clip_rec_t **clipped_p,
                                int32_t *num_clipped_p) {
    const grid_t grid = {{org_x, org_y}, step_x, step_y, width, diamond != 0};
    CHECK(IS_PTR(poly), MAT_CLIP_ERR_ARGUMENT);
    CHECK(IS_PTR(clipped_p), MAT_CLIP_ERR_ARGUMENT);
    CHECK(IS_PTR(num_clipped_p), MAT_CLIP_ERR_ARGUMENT);
    CHECK(grid.is_valid(), MAT_CLIP_ERR_ARGUMENT);

    return mat_no_throw(MAT_CLIP_ERR_MEMORY, [&] {
        mat_cont_holder region;
        mat_operands tiles;
        TRY(mat_clip_shape_to_cont(*poly, region));
        mat_clipper clipper(region);
        TRY(select_tiles(grid, clipper, false, tiles));

        mat_clip_records records;
        if (!tiles.empty()) {
            mat_cont_holder band;
            TRY(tiles.combine(band));
            records.add(0, MAT_CLIP_REL_UNDECIDED, std::move(band));
            TRY(mat_clip_resolve_whole(records, MAT_CLIP_REL_INSIDE, clipper));
        }
        records.hand_over(clipped_p, num_clipped_p);
        return 0;
    });
}

int32_t mat__clip_around_pad(int32_t org_x, int32_t org_y, int32_t step_x, int32_t step_y, int32_t width,
                             uint8_t diamond, const mat__shape_t *area, mat__shape_t *pad,
                             mat__cont_rec_t **result_cont) {
    const grid_t grid = {{org_x, org_y}, step_x, step_y, width, diamond != 0};
    CHECK(IS_PTR(pad), MAT_CLIP_ERR_ARGUMENT);
    CHECK(IS_PTR(result_cont), MAT_CLIP_ERR_ARGUMENT);
    *result_cont = nullptr;
    CHECK(IS_PTR(area), MAT_CLIP_ERR_ARGUMENT);
    CHECK(grid.is_valid(), MAT_CLIP_ERR_ARGUMENT);

    return mat_no_throw(MAT_CLIP_ERR_MEMORY, [&] {
        mat__shape_t outline = *pad;
        TRY(mat__cont_shape2(&outline));
        mat_cont_holder new_outline(pad->type == MAT_SHAPE_CONT ? nullptr : outline.s.cont);
        mat_cont_holder region, result;
        mat_operands tiles;
        TRY(mat_clip_shape_to_cont(outline, region));
        mat_clipper clipper(region);
        TRY(select_tiles(grid, clipper, true, tiles));
        if (!tiles.empty()) {
            tiles.add(*area, MAT_COP_OP_INTERSECT);
            TRY(tiles.combine(result));
        }
        *pad = outline;
        new_outline.release();
        *result_cont = result.release();
        return 0;
    });
}
