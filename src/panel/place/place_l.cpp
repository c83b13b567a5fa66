// Arrangements of L shapes. Two of them, one turned by a half turn, nest into a pair that is laid like a rectangle.
//
//     +-----------+
//     +-----+     |        +--+--------+        A standing pair has one member above the other, a laying pair has
//     |     |     |        |  +-----+  |        them side by side. Where an arm is thicker than the cut-out that takes
//     |     +-----+        +--------+--+        it, the members are shifted against each other by the excess.
//     +-----------+
//       standing              laying
#define MAT_MODULE "mat/mat_place"
#include "panel/place/place_internal.h"

namespace {

enum pair_t {
    STANDING,
    LAYING
};

// The box of a pair in the coordinates of its unturned member.
mat_place_rect_t pair_box(const mat_place_l_t &l, pair_t pair) {
    const int64_t wider = pair == LAYING ? l.box.w - l.cut.w : std::max<int64_t>(l.box.w - 2 * l.cut.w, 0);
    const int64_t higher = pair == STANDING ? l.box.h - l.cut.h : std::max<int64_t>(l.box.h - 2 * l.cut.h, 0);
    return {l.box.x - (l.is_cut_right() ? 0 : wider), l.box.y - (l.is_cut_top() ? 0 : higher), l.box.w + wider,
            l.box.h + higher};
}

// The lower or left member comes first.
mat_vector<mat_place_sr_t> mat_place_l_pair_pack(const mat_place_l_t &l, pair_t pair, const mat_place_rect_t &box) {
    const mat_place_sr_t unturned = {0, 0, 1, 1, box.w, box.h}, turned = mat_place_sr_turn(unturned, 2, box);
    if (pair == STANDING ? l.is_cut_top() : l.is_cut_right()) return {unturned, turned};
    return {turned, unturned};
}

// Rows of pairs. With unequal gaps a pair that is turned needs them the other way round, and so a pack of its own.
int32_t mat_place_pair_pack_rows(const mat_place_l_t &l, pair_t pair, const mat_place_rect_t &border, int64_t s,
                                 const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    const mat_place_l_t members[2] = {mat_place_l_grow_xy(l, 0, s), mat_place_l_grow_xy(l, s, 0)};
    if (!members[0].has_two_arms() || !members[1].has_two_arms()) return MAT_PLACE_ERR_ARGUMENT;
    const mat_place_rect_t boxes[2] = {pair_box(members[0], pair), pair_box(members[1], pair)};
    if (border.h + 2 * s < 2) return 0;

    TRY(mat_place_two_rect_rows(boxes[0], boxes[1], border.grown(0, s), 0, rules, layout));
    layout.move(0, -s);
    for (int32_t i = 0; i < (s == 0 ? 1 : 2); ++i)
        layout.packs.push_back(mat_place_l_pair_pack(members[i], pair, boxes[i]));
    for (mat_place_sr_t &sr : layout.srs)
        sr.sr_num = s == 0 ? 0 : sr.angle;
    return 0;
}

// The unturned members of a row of pairs line the bottom edge, and the others are lifted toward the top edge.
int32_t mat_place_l_pack_rows(const mat_place_l_t &l, pair_t pair, const mat_place_rect_t &border, int32_t angle,
                              bool is_compact, mat_place_layout_t &layout) {
    const mat_place_rect_t box = pair_box(l, pair);
    CHECK_AS(box.is_usable(), MAT_PLACE_RECT_TEXT("rect"));
    const int64_t side = mat_place_row_height(box, angle);
    const mat_place_sr_t row = mat_place_sr_row(box, border.w, angle, is_compact);
    if (border.h < side || row.nx < 1) return 0;

    // Members that lie side by side in the row can slide only as far as the cut-out is wider than the arm.
    int64_t lift = is_compact ? 0 : border.h - side;
    const bool are_side_by_side = (pair == STANDING) == (angle % 2 == 0);
    const int64_t play = pair == STANDING ? 2 * l.cut.w - l.box.w : 2 * l.cut.h - l.box.h;
    if (are_side_by_side && border.h < 2 * side) lift = std::min(lift, std::max<int64_t>(play, 0));
    layout.srs = {row, mat_place_sr_move(mat_place_sr_turn(row, 2, box), 0, lift)};
    return 0;
}

// Whether the turned member would lie below the other one in a row, so that lifting it would push them together.
bool is_upside_down(const mat_place_l_t &l, pair_t pair, int32_t angle) {
    return angle == (pair == STANDING ? (l.is_cut_top() ? 3 : 1) : (l.is_cut_right() ? 0 : 2));
}

}  // namespace

mat_place_l_t mat_place_l_grow_xy(const mat_place_l_t &l, int64_t dx, int64_t dy) {
    return {l.type,
            l.box.grown(dx, dy),
            {l.cut.x + (l.is_cut_right() ? dx : -dx), l.cut.y + (l.is_cut_top() ? dy : -dy), l.cut.w, l.cut.h}};
}

int32_t mat_place_l_any(const mat_place_l_t &l, const mat_place_rect_t &border, int64_t s,
                        const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    const mat_place_rect_t one = l.box.grown(0, s), frame = border.grown(0, s);
    if ((one.w > frame.w || one.h > frame.h) && (one.h > frame.w || one.w > frame.h)) return 0;

    TRY(mat_place_rect_rows(l.box, border, s, rules, layout));
    for (const pair_t pair : {STANDING, LAYING}) {
        mat_place_layout_t pairs;
        if (pair == STANDING ? rules.allow_stand : rules.allow_lay)
            TRY(mat_place_pair_pack_rows(l, pair, border, s, rules, pairs));
        layout.keep_better(std::move(pairs));
    }
    return 0;
}

int32_t mat_place_l_fixed(const mat_place_l_t &l, const mat_place_rect_t &border, int32_t angle,
                          const mat_place_rules_t &rules, mat_place_layout_t &layout) {
    for (const pair_t pair : {STANDING, LAYING}) {
        if (is_upside_down(l, pair, angle)) continue;
        mat_place_layout_t rows, columns;
        if (rules.allow_lay) TRY(mat_place_l_pack_rows(l, pair, border, angle, rules.is_compact, rows));
        if (rules.allow_stand)
            TRY(mat_place_l_pack_rows(l, pair, border.transposed(), angle, rules.is_compact, columns));
        columns.transpose_back(border.h);
        layout.keep_better(std::move(rows));
        layout.keep_better(std::move(columns));
    }
    mat_place_layout_t boxes;
    TRY(mat_place_rect_face_rows(l.box, border, angle, 0, rules, boxes));
    layout.keep_better(std::move(boxes));
    return 0;
}
