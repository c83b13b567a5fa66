// Step-and-repeat records: turned, measured, counted and handed to the host.
#define MAT_MODULE "mat/mat_place"
#include "panel/place/place_internal.h"

namespace {

// Levels run from 0 to 3, so the limit also ends the count when a pack leads back to itself.
constexpr int32_t MAX_LEVELS = 4;  // of arrays of records that a count follows

// The smallest box around both. The far edges are compared as sums, as the two boxes need not
// start at the same place.
mat_place_rect_t united(const mat_place_rect_t &a, const mat_place_rect_t &b) {
    const int64_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.w, b.x + b.w) - x, std::max(a.y + a.h, b.y + b.h) - y};
}

// Only the copies in the corners of a grid reach its limits.
mat_place_rect_t mat_place_sr_limits(const mat_vector<mat_place_sr_t> &srs, const mat_place_layout_t &layout,
                                     const mat_place_rect_t &board) {
    // A pack without records has no limits, so an empty list must not get here, at the top or in a
    // pack.
    assert(!srs.empty());
    mat_place_rect_t all = {};
    for (const mat_place_sr_t &sr : srs) {
        const mat_place_rect_t one =
            (sr.sr_num < 0 ? board : mat_place_sr_limits(layout.packs[sr.sr_num], layout, board)).turned(sr.angle);
        // A grid adds one pitch for each copy after the first: three copies 10 wide at a pitch of
        // 12 span 10 + 2 * 12 = 34.
        const mat_place_rect_t grid = {sr.x + one.x, sr.y + one.y, one.w + (sr.nx - 1) * sr.dx,
                                       one.h + (sr.ny - 1) * sr.dy};
        // The first record replaces the zero box. Uniting with it would pull the origin into the
        // limits.
        all = &sr == srs.data() ? grid : united(all, grid);
    }
    return all;
}

// Turns 64-bit records into the 32-bit ones of the host. A value that saturation changes is out of
// range and fails the check, so a position is not clipped silently.
int32_t narrow(const mat_vector<mat_place_sr_t> &srs, mat_array<mat__place_sr_t> &array) {
    mat_vector<mat__place_sr_t> records;
    for (const mat_place_sr_t &sr : srs) {
        for (const int64_t value : {sr.x, sr.y, sr.nx, sr.ny, sr.dx, sr.dy})
            CHECK(value == sat_i32(value));
        records.push_back({sr.sr_num, sat_i32(sr.x), sat_i32(sr.y), sat_i32(sr.nx), sat_i32(sr.ny), sat_i32(sr.dx),
                           sat_i32(sr.dy), sr.angle});
    }
    array.reset(host_array_of(records));
    return 0;
}

// Counts boards through nested packs, one level deeper for each call. An empty list counts as 0
// before its pointer is looked at, so a null array with no records is accepted.
int32_t mat_place_count_shapes(const mat__place_sr_t *sr, int32_t num_sr, const mat__place_pack_t *pack,
                               int32_t num_pack, int32_t level, int32_t &count) {
    count = 0;
    if (num_sr < 1) return 0;
    CHECK_AS(level < MAX_LEVELS, "RECURSION_LEVEL_N_SHAPES <= 3");
    CHECK_AS(IS_PTR(sr), "(((ullong)(sr) > 1000) && num_sr > 0 )");
    for (int32_t i = 0; i < num_sr; ++i) {
        int32_t each = 1;
        if (sr[i].sr_num != -1) {
            CHECK_AS(sr[i].sr_num >= 0 && sr[i].sr_num < num_pack && IS_PTR(pack), "( sr[i].sr_num >= 0 && sr[i].sr_num < num_pack &&((ullong)(pack) > 1000))");
            TRY(mat_place_count_shapes(pack[sr[i].sr_num].sr, pack[sr[i].sr_num].num_sr, pack, num_pack, level + 1,
                                       each));
        }
        // The product is formed in double because it can exceed 32 bits: a grid of 50000 by 50000
        // gives 2.5e9 and is refused below instead of wrapping.
        const double sum = static_cast<double>(sr[i].nx) * sr[i].ny * each + count;
        CHECK_AS(std::fabs(sum) <= INT32_MAX, sr[i].sr_num == -1 ? "(float)sr[i].nx* sr[i].ny+(*num)<(float)0x7fffffff" : "(float)sr[i].nx*sr[i].ny*n+(*num)<(float)0x7fffffff");
        count = trunc_i32(sum);
    }
    return 0;
}

}  // namespace

// One quarter takes the point (x, y) to (y, -x), so {1, 2, 10, 5} becomes {2, -11, 5, 10}. The
// recursion ends at zero, so quarters must not be negative.
mat_place_rect_t mat_place_rect_t::turned(int32_t quarters) const {
    return quarters == 0 ? *this : mat_place_rect_t{y, -(x + w), h, w}.turned(quarters - 1);
}

// With each value below half of INT32_MAX, the far edges x + w and y + h still fit into 32 bits.
bool mat_place_rect_t::is_usable() const {
    return w > 1 && h > 1 && std::max({w, h, std::abs(x), std::abs(y)}) < INT32_MAX / 2;
}

// Turns each copy in place: the lower left corner of its turned box stays where it was. For the
// box {0, 0, 10, 5} a half turn gives {-10, -5, 10, 5}, so the record moves by (10, 5). A grid may
// take half turns; a quarter turn needs a single copy, as the rows and columns are not exchanged.
mat_place_sr_t mat_place_sr_turn(const mat_place_sr_t &sr, int32_t quarters, const mat_place_rect_t &box) {
    assert(quarters % 2 == 0 || sr.nx * sr.ny == 1);
    const mat_place_rect_t before = box.turned(sr.angle), after = box.turned(sr.angle + quarters);
    mat_place_sr_t turned = mat_place_sr_move(sr, before.x - after.x, before.y - after.y);
    turned.angle = (sr.angle + quarters) % 4;
    if (quarters % 2) std::swap(turned.dx, turned.dy);
    return turned;
}

// Looks one level into a pack, unlike mat_place_count_shapes, which follows packs inside packs.
int64_t mat_place_layout_t::count() const {
    int64_t sum = 0;
    for (const mat_place_sr_t &sr : srs)
        sum +=
            sr.nx * sr.ny * (sr.sr_num < 0 ? 1 : std::ssize(packs[sr.sr_num]));  // Each record of a pack is one board.
    return sum;
}

void mat_place_layout_t::move(int64_t dx, int64_t dy) {
    for (mat_place_sr_t &sr : srs)
        sr = mat_place_sr_move(sr, dx, dy);
}

// Takes (x, y) to (y, height - x). The last column becomes the bottom row, hence the extra term:
// with height 100, x 10 and three columns at pitch 20, the copies land at 90, 70 and 50, and the
// record starts at 50.
void mat_place_layout_t::transpose_back(int64_t height) {
    for (mat_place_sr_t &sr : srs)
        sr = {sr.y, height - sr.x - (sr.nx - 1) * sr.dx, sr.ny, sr.nx, sr.dy, sr.dx, (sr.angle + 1) % 4, sr.sr_num};
}

mat_place_rect_t mat_place_sr_limits(const mat_place_layout_t &layout, const mat_place_rect_t &board) {
    return mat_place_sr_limits(layout.srs, layout, board);
}

// Converts everything before it writes an output, so a value that does not fit leaves the caller's
// pointers as they were. Packs keep their order, since sr_num is an index into them.
int32_t mat_place_layout_t::hand_over(mat__place_pack_t **pack_p, int32_t *num_pack_p, mat__place_sr_t **sr_p,
                                      int32_t *num_sr_p) const {
    mat_array<mat__place_sr_t> top;
    mat_vector<mat_array<mat__place_sr_t>> members(packs.size());
    mat_vector<mat__place_pack_t> records;
    TRY(narrow(srs, top));
    for (size_t i = 0; i < packs.size(); ++i) {
        TRY(narrow(packs[i], members[i]));
        records.push_back({members[i].get(), static_cast<int32_t>(packs[i].size())});
    }
    *pack_p = host_array_of(records);
    *num_pack_p = static_cast<int32_t>(packs.size());
    *sr_p = top.release();
    *num_sr_p = static_cast<int32_t>(srs.size());
    // The records handed out point into these arrays, so ownership is given up last, when nothing
    // can fail any more.
    for (mat_array<mat__place_sr_t> &member : members)
        member.release();
    return 0;
}

int32_t mat__place_n_shapes(const mat__place_sr_t *sr, int32_t num_sr, const mat__place_pack_t *pack, int32_t num_pack,
                            int32_t *num_p) {
    // The count is summed directly in *num_p, so after an error it may hold a part of the sum.
    CHECK(IS_PTR(num_p));

    return mat_place_count_shapes(sr, num_sr, pack, num_pack, 0, *num_p);
}
