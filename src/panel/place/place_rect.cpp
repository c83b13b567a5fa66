// Arrangements of rectangles.
//
//     +----+----+--+--+       In any orientation: a block of laying copies left of a split, and a block of standing
//     +----+----+  |  |       ones right of it. Every split at a whole number of laying copies is tried.
//     +----+----+--+--+
//     +----+----+  |  |       At a fixed code: two rows, or two columns, along opposite edges of the panel, turned
//     +----+----+--+--+       against each other so that the same side of each board faces its edge.
#define MAT_MODULE "mat/mat_place"
#include "panel/place/place_internal.h"

namespace {

// How many copies of a size fit into a length with a gap between them, and the spare length before, between and after.
struct run_t {
    // The spare length is what each of the count + 1 places gets, rounded down.
    int64_t size, gap, count, spare;

    // Adding one gap to the length pays for the gap that the last copy does not need. Length 110,
    // size 30 and gap 5 give 115 / 35 = 3 copies, and the remaining 10 over 4 places gives a spare
    // of 2. The gap may be negative as long as size + gap stays positive.
    run_t(int64_t length, int64_t of_size, int64_t with_gap) : size(of_size), gap(with_gap) {
        assert(size + gap > 0);
        count = std::max<int64_t>((length + gap) / (size + gap), 0);
        spare = (length + gap - count * (size + gap)) / (count + 1);
    }
    int64_t pitch(bool is_compact) const { return size + gap + (is_compact ? 0 : spare); }
    // Counts a gap after the last copy too. It cancels out when two runs with the same gap are
    // compared.
    int64_t tight_length() const { return count * (size + gap); }
};

// The quarter turns that put the side of a code along the bottom edge.
int32_t row_turns(int32_t angle) {
    return angle ^ 1;
}

}  // namespace

// The gap of 2 * s lies between rows; columns touch each other. A caller that needs a gap between
// columns has to put it into the boxes.
int32_t mat_place_two_rect_rows(const mat_place_rect_t &laying, const mat_place_rect_t &unturned_standing,
                                const mat_place_rect_t &border, int64_t s, const mat_place_rules_t &rules,
                                mat_place_layout_t &layout) {
    CHECK_AS(laying.is_usable() && unturned_standing.is_usable(), MAT_PLACE_RECT_TEXT("rect"));
    CHECK_AS(border.is_usable(), MAT_PLACE_RECT_TEXT("border"));
    const mat_place_rect_t standing = unturned_standing.turned(1);
    const int64_t gap = 2 * s;
    CHECK(laying.h + gap >= 1 && standing.h + gap >= 1);

    const run_t lay_rows(border.h, laying.h, gap), stand_rows(border.h, standing.h, gap);
    const int64_t rows_lay = rules.allow_lay && laying.w < border.w ? lay_rows.count : 0;
    const int64_t rows_stand = rules.allow_stand && standing.w < border.w ? stand_rows.count : 0;
    // Standing columns that fit into the width left over by the given number of laying columns.
    const auto standing_beside = [&](int64_t columns) {
        return rows_stand ? (border.w - columns * laying.w) / standing.w : 0;
    };
    const auto count_with = [&](int64_t columns) { return columns * rows_lay + standing_beside(columns) * rows_stand; };
    const int64_t max_lay = rows_lay ? border.w / laying.w : 0;
    CHECK_AS(std::max(count_with(0), count_with(max_lay)) <= INT32_MAX, "((float)((int)(boundary/rect->w))* rows_laying + (float)((int)((border->w-boundary)/rect->h)) * rows_standing)<0x7fffffff");
    // Without standing rows there is nothing to trade, so all laying columns are taken at once.
    // Otherwise the search starts at none, and a tie keeps the split with fewer laying columns.
    // For a border of 100 by 50, a box of 30 by 20 and no gap, 0 to 3 laying columns give 5, 5, 6
    // and 6 boards, so 2 are kept.
    int64_t n_lay = rows_stand ? 0 : max_lay;
    for (int64_t columns = n_lay + 1; columns <= max_lay; ++columns) {
        if (count_with(columns) > count_with(n_lay)) n_lay = columns;
    }

    const int64_t n_stand = standing_beside(n_lay);
    const bool is_compact = rules.is_compact;
    // The free width is shared by the places before, between and after all columns of both blocks.
    const int64_t spare_x =
        is_compact ? 0 : (border.w - n_lay * laying.w - n_stand * standing.w) / (n_lay + n_stand + 1);
    const auto add_block = [&](const mat_place_rect_t &box, int32_t angle, int64_t left, int64_t columns,
                               const run_t &rows, const run_t &others) {
        // In a compact layout the lower block is centred on the higher one. Two laying rows of 20
        // beside one standing row of 30 raise the standing block by (40 - 30) / 2 = 5.
        const int64_t centring =
            n_lay && n_stand ? std::max<int64_t>(others.tight_length() - rows.tight_length(), 0) / 2 : 0;
        const int64_t bottom = is_compact ? gap + centring : rows.spare;
        if (columns)
            layout.srs.push_back(
                {left - box.x, bottom - box.y, columns, rows.count, box.w + spare_x, rows.pitch(is_compact), angle});
    };
    layout = {};
    add_block(laying, 0, spare_x, n_lay, lay_rows, stand_rows);
    add_block(standing, 1, spare_x + n_lay * (laying.w + spare_x), n_stand, stand_rows, lay_rows);
    return 0;
}

int32_t mat_place_rect_rows(const mat_place_rect_t &rect, const mat_place_rect_t &border, int64_t s,
                            const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    return mat_place_two_rect_rows(rect, rect, border, s, rules, layout);
}

// Tries the split in both directions, since a block above another can hold more than a block
// beside it. The second try exchanges laying and standing, so it is made only if both are allowed.
int32_t mat_place_rect_any(const mat_place_rect_t &rect, const mat_place_rect_t &border, int64_t s,
                           const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    TRY(mat_place_rect_rows(rect, border, s, rules, layout));
    const mat_place_rect_t transposed_border = border.transposed().grown(s, s);
    if (!rules.allow_lay || !rules.allow_stand || !transposed_border.is_usable()) return 0;

    // In the transposed frame the two gaps change places.
    mat_place_layout_t transposed;
    // Growing the box by s and passing -s moves the gap from the rows to the columns. A box of 30
    // by 20 with s = 2 becomes 34 by 24, and the gap of -4 brings the row pitch back to 20.
    TRY(mat_place_rect_rows(rect.grown(s, s), transposed_border, -s, rules, transposed));
    // Positions were measured from the corner of the grown border, which lies s outside the real
    // one. The extra s in the height and the move by -s take that out again.
    transposed.transpose_back(border.h + s);
    transposed.move(-s, 0);
    layout.keep_better(std::move(transposed));
    return 0;
}

// The single copy is turned before it is repeated, because mat_place_sr_turn takes a quarter turn
// for one copy only. Its dx is then the width of the turned copy and serves as the size of the
// run. If the length is too short, nx is 0 and the caller has to drop the row.
mat_place_sr_t mat_place_sr_row(const mat_place_rect_t &rect, int64_t length, int32_t angle, bool is_compact) {
    mat_place_sr_t row = mat_place_sr_turn(mat_place_sr_t::at_origin(rect), row_turns(angle), rect);
    const run_t run(length, row.dx, 0);
    row.nx = run.count;
    row.dx = run.pitch(is_compact);
    return mat_place_sr_move(row, is_compact ? 0 : run.spare, 0);
}

int32_t mat_place_rect_face_rows(const mat_place_rect_t &rect, const mat_place_rect_t &border, int32_t angle, int64_t s,
                                 const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    CHECK_AS(rect.is_usable(), MAT_PLACE_RECT_TEXT("rect"));
    // Side is the depth of a line of boards measured from its edge, and face is the length that
    // each board takes along that edge.
    const int64_t side = mat_place_row_height(rect, angle), face = rect.w + rect.h - side, gap = 2 * s;
    CHECK(face + gap >= 1);

    const mat_place_sr_t row = mat_place_sr_row(rect, border.w, angle, rules.is_compact);
    // Two rows need both depths and the gap between them; a lower border takes one row or none.
    const int64_t rows = border.h >= side + std::max<int64_t>(side + gap, 0) ? 2 : border.h >= side;

    // A column is a row turned by one more quarter, so the same side of the board faces the left
    // edge.
    mat_place_sr_t column = mat_place_sr_turn(mat_place_sr_t::at_origin(rect), (row_turns(angle) + 1) % 4, rect);
    const run_t run(border.h, face, gap);
    column.ny = run.count;
    column.dy = run.pitch(rules.is_compact);
    column.y += (rules.is_compact ? gap : run.spare) / 2;
    const int64_t columns = std::min<int64_t>(border.w / side, 2);

    // If both directions are allowed, rows must hold strictly more boards, so a tie goes to the
    // columns.
    const bool takes_rows = rules.allow_lay && (!rules.allow_stand || rows * row.nx > columns * column.ny);
    const mat_place_sr_t &first = takes_rows ? row : column;
    // A line without copies makes an empty layout, which is not an error.
    const int64_t lines = first.nx * first.ny == 0 ? 0 : takes_rows ? rows : columns;
    layout = {};
    if (lines >= 1) layout.srs.push_back(first);
    // The half turn leaves each copy in its place, so the move alone carries the line to the
    // opposite edge: with a border height of 100 and a side of 30, the second row is lifted by 70.
    if (lines == 2)
        layout.srs.push_back(mat_place_sr_move(mat_place_sr_turn(first, 2, rect), takes_rows ? 0 : border.w - side,
                                               takes_rows ? border.h - side : 0));
    return 0;
}
