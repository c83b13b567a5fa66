// Placement by one envelope, in rows and columns. All stages throw when there is no memory.
//
//     place_envelope.cpp  the board has a rectangle, a circle or an L around it
//     place_core.cpp      the envelope is enlarged by half the gap, so that envelopes may touch; an arrangement runs
//     place_rect.cpp, place_circle.cpp, place_l.cpp
//                         the arrangements: copies lie in a frame whose origin is the inner border's lower left corner
//     place_core.cpp      the layout is centred, moved onto the panel and checked
//
// place_layout.cpp has the step-and-repeat records that pass between them, and place.cpp the exports.
#pragma once

#include <array>

#include "kernel/base/box.h"
#include "kernel/base/memory.h"
#include "mat/place.h"

// Boxes and records are held in 64 bits until the layout is complete.
struct mat_place_rect_t {
    int64_t x, y, w, h;

    mat_place_rect_t grown(int64_t dx, int64_t dy) const { return {x - dx, y - dy, w + 2 * dx, h + 2 * dy}; }
    mat_place_rect_t transposed() const { return {0, 0, h, w}; }

    // The rectangle turned clockwise about the origin.
    mat_place_rect_t turned(int32_t quarters) const;

    // Whether it has an area, and its corner and sizes lie within half the coordinate range.
    bool is_usable() const;
};

inline mat_place_rect_t mat_place_rect_of(const mat__rect_t &rect) {
    return {rect.pll.x, rect.pll.y, rect.w, rect.h};
}

inline mat__rect_t mat_place_narrowed(const mat_place_rect_t &rect) {
    return {{sat_i32(rect.x), sat_i32(rect.y)}, sat_i32(rect.w), sat_i32(rect.h)};
}

// The logged text of a failed is_usable.
#define MAT_PLACE_RECT_TEXT(r)                                                                             \
    "( ((ullong)(" r ") > 1000)&&(" r ")->w>1 &&(" r ")->h>1 && abs((" r ")->w) < 0x7fffffff/2 && abs((" r \
    ")->h) < 0x7fffffff/2 && abs((" r ")->pll.x) < 0x7fffffff/2 && abs((" r ")->pll.y) < 0x7fffffff/2 )"

// mat__place_sr_t.
struct mat_place_sr_t {
    int64_t x, y, nx, ny, dx, dy;
    int32_t angle = 0;
    int32_t sr_num = -1;

    // One unturned copy whose box starts at the origin.
    static mat_place_sr_t at_origin(const mat_place_rect_t &box) { return {-box.x, -box.y, 1, 1, box.w, box.h}; }
};

inline mat_place_sr_t mat_place_sr_move(const mat_place_sr_t &sr, int64_t dx, int64_t dy) {
    return {sr.x + dx, sr.y + dy, sr.nx, sr.ny, sr.dx, sr.dy, sr.angle, sr.sr_num};
}

// Each copy turned clockwise so that the lower left corner of its box stays. For odd turns there must be one copy.
mat_place_sr_t mat_place_sr_turn(const mat_place_sr_t &sr, int32_t quarters, const mat_place_rect_t &box);

struct mat_place_layout_t {
    mat_vector<mat_place_sr_t> srs;
    mat_vector<mat_vector<mat_place_sr_t>> packs;  // Their records place boards, not further packs.

    int64_t count() const;
    void move(int64_t dx, int64_t dy);

    // Maps a layout of the transposed frame onto the frame of this height, by a clockwise quarter turn.
    void transpose_back(int64_t height);

    // Replaces this layout by one with more copies.
    void keep_better(mat_place_layout_t other) {
        if (other.count() > count()) *this = std::move(other);
    }

    // Gives the records to the host; nothing is written after a failure.
    int32_t hand_over(mat__place_pack_t **pack_p, int32_t *num_pack_p, mat__place_sr_t **sr_p, int32_t *num_sr_p) const;
};

// The box around all copies of a board with this box.
mat_place_rect_t mat_place_sr_limits(const mat_place_layout_t &layout, const mat_place_rect_t &board);

// Rows of circles in a frame of w by h, which they may overhang by one unit. Every other row is shifted by a radius;
// the unshifted rows are one grid, and the shifted ones another.
//
//      2 2 2
//     1 1 1 1
struct mat_hexagonal_rows_t {
    int64_t w, h, r;
    int64_t step = static_cast<int64_t>(std::sqrt(3.0) / 2 * static_cast<double>(2 * r) + 1.0);  // from row to row
    int64_t cols_1 = (w + 1) / (2 * r), cols_2 = (w - r + 1) / (2 * r);
    int64_t rows_1 = rows_in(h), rows_2 = rows_in(h - step);

    int64_t rows_in(int64_t height) const { return height >= 2 * r ? (height - 2 * r + 1) / (2 * step) + 1 : 0; }

    // Both grids, by the lower left corners of the circles' boxes.
    std::array<mat_place_sr_t, 2> grids(bool is_compact) const;
};

inline int64_t mat_place_hex_count(const mat_hexagonal_rows_t &rows) {
    return rows.cols_1 * rows.rows_1 + rows.cols_2 * rows.rows_2;
}

// What every arrangement needs to know.
struct mat_place_rules_t {
    bool is_compact, allow_lay, allow_stand;
};

// An L: its box less a cut-out in the corner that the type names.
struct mat_place_l_t {
    int32_t type;
    mat_place_rect_t box, cut;

    bool is_cut_right() const { return type == MAT_PLACE_SHAPE_L_LL || type == MAT_PLACE_SHAPE_L_UL; }
    bool is_cut_top() const { return type == MAT_PLACE_SHAPE_L_LL || type == MAT_PLACE_SHAPE_L_LR; }

    bool has_cut_out() const {
        return box.w > 1 && box.h > 1 && cut.w > 1 && cut.h > 1 && cut.x >= box.x && cut.y >= box.y;
    }
    bool has_two_arms() const { return has_cut_out() && cut.w < box.w && cut.h < box.h; }
};

// The cut-out keeps its size and stays in its corner.
mat_place_l_t mat_place_l_grow_xy(const mat_place_l_t &l, int64_t dx, int64_t dy);

// ---- Envelopes ----

double mat_place_poly_area(const mat__simple_t &poly);
mat_place_rect_t mat_place_poly_bound_rect(const mat__simple_t &poly);
int32_t mat_place_calc_env_poly(const mat__simple_t &poly, mat__place_env_t &env);

// ---- Arrangements ----
//
// An envelope is enlarged by half the gap across x on all sides. `s` is what half the gap across y has beyond that, so
// rows are 2 s apart. `angle` is the host's code 0 to 3. An empty layout is no failure.

// Rows of unturned copies on the left and of turned ones on the right, each kind with a box of its own.
int32_t mat_place_two_rect_rows(const mat_place_rect_t &laying, const mat_place_rect_t &standing,
                                const mat_place_rect_t &border, int64_t s, const mat_place_rules_t &rules,
                                mat_place_layout_t &layout);
int32_t mat_place_rect_rows(const mat_place_rect_t &rect, const mat_place_rect_t &border, int64_t s,
                            const mat_place_rules_t &rules, mat_place_layout_t &layout);
int32_t mat_place_rect_any(const mat_place_rect_t &rect, const mat_place_rect_t &border, int64_t s,
                           const mat_place_rules_t &rules, mat_place_layout_t &layout);
int32_t mat_place_rect_face_rows(const mat_place_rect_t &rect, const mat_place_rect_t &border, int32_t angle, int64_t s,
                                 const mat_place_rules_t &rules, mat_place_layout_t &layout);

// The row of copies along the bottom edge for a code, and the height of their boxes.
mat_place_sr_t mat_place_sr_row(const mat_place_rect_t &rect, int64_t length, int32_t angle, bool is_compact);
inline int64_t mat_place_row_height(const mat_place_rect_t &rect, int32_t angle) {
    return angle % 2 == 0 ? rect.w : rect.h;
}

// `box` is the rectangle that is laid in plain rows when those hold as many copies.
int32_t mat_place_circle_any(const mat__circle_t &circle, const mat_place_rect_t &box, const mat_place_rect_t &border,
                             const mat_place_rules_t &rules, mat_place_layout_t &layout);

int32_t mat_place_l_any(const mat_place_l_t &l, const mat_place_rect_t &border, int64_t s,
                        const mat_place_rules_t &rules, mat_place_layout_t &layout);
int32_t mat_place_l_fixed(const mat_place_l_t &l, const mat_place_rect_t &border, int32_t angle,
                          const mat_place_rules_t &rules, mat_place_layout_t &layout);

// ---- The whole ----

int32_t mat_place_core(const mat__simple_t &poly, const mat__place_env_t *env, const mat__place_border_t &border,
                       const mat__place_consts_t &consts, mat_place_layout_t &layout, double &utilisation);
