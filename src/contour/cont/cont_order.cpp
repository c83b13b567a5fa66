// Making the inherited order: each island is followed by the holes that lie in it, and the islands are chained. The
// holes of a large plane have an index besides, a cell table, so that an edit or a question finds the few near it.
//
// Most contours are in order already and are only linked. For the others the islands are entered in a cell table, each
// hole looks there for the smallest island that holds it, and the contour is written anew.
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"

#include <tuple>

#include "contour/cont/cont_point_index.h"
#include "mat/poly.h"
#include "vez/midlevel.h"

// ---- Order and index of a contour whose polygons stand in place ----

int32_t mat_cont_link_islands(mat__cont_rec_t *cont) {
    int32_t last_isl = -1;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (!is_island(poly)) return;
        if (last_isl != -1) cont[last_isl].e.poly.next_isl = at;
        last_isl = at;
    });
    CHECK_AS(last_isl != -1, "last_isl > 0 && last_isl < nrec");
    cont[last_isl].e.poly.next_isl = -1;
    mat_cont_forget_island(cont);
    return 0;
}

int32_t mat_cont_fill_hole_index(mat__cont_rec_t *cont, int32_t index_id) {
    const int32_t status = try_each_poly(cont, [&](const mat__cont_rec_t *hole, int32_t at) {
        if (at == 2) return 0;
        CHECK(IS_CHECKED_POLY(hole) && !IS_ISLAND(hole));
        const mat_cells_t cells = cells_of(box_of(hole));
        return vez__2d_update(index_id, cells.x1, cells.y1, cells.x2, cells.y2, at);
    });
    if (status) vez__2d_delete(index_id);
    cont->e.hdr.h_ind_id = status ? -1 : index_id;
    TRY(status);
    return 0;
}

int32_t mat_cont_build_hole_index(mat__cont_rec_t *cont, int32_t expected_holes) {
    CHECK_AS(cont->e.hdr.h_ind_id == -1, "((cont)->e.hdr.h_ind_id) == (-1)");
    mat_cell_table table;
    TRY(table.create(expected_holes));
    return mat_cont_fill_hole_index(cont, table.release());
}

void mat_cont_compact_deleted(mat__cont_rec_t *cont, int32_t start) {
    const mat__cont_rec_t *end = std::remove_if(cont + start, cont + cont->e.hdr.nrec, is_deleted_rec);
    cont->e.hdr.nrec = static_cast<int32_t>(end - cont);
    cont->e.hdr.ndel = 0;
    mat_cont_forget_island(cont);
}

int32_t mat_cont_compact_ind_inh(mat__cont_rec_t *cont) {
    const int32_t index_id = cont->e.hdr.h_ind_id;
    if (index_id != -1) {
        CHECK_AS(cont[2].e.poly.next_isl == -1, "((&cont[2])->e.poly.next_isl) == (-1)");
        TRY(vez__2d_clear(index_id));
    }
    const int32_t behind_first = has_poly_at(cont, 2) ? cont[2].e.poly.nedge + 4 : 2;
    if (behind_first < cont->e.hdr.nrec) mat_cont_compact_deleted(cont, behind_first);
    if (index_id != -1) TRY(mat_cont_fill_hole_index(cont, index_id));
    TRY(mat_cont_link_islands(cont));
    return 0;
}

int32_t mat_cont_clear_inh(mat__cont_rec_t *cont) {
    if (!IS_CONT(cont)) return 0;

    mat_cont_forget_island(cont);
    if (cont->e.hdr.h_ind_id != -1) {  // Whoever else holds the contour sees the same header.
        TRY(vez__2d_delete(cont->e.hdr.h_ind_id));
        cont->e.hdr.h_ind_id = -1;
    }
    if (!cont->e.hdr.flags.is_inh) return 0;
    cont->e.hdr.flags.is_inh = 0;
    for (int32_t next = cont->e.hdr.nrec > 2 ? 2 : -1; next != -1;) {
        CHECK_AS(has_poly_at(cont, next), MAT_TEXT(IS_CHECKED_POLY(cont+ next)), 0);
        next = std::exchange(cont[next].e.poly.next_isl, -1);
    }
    return 0;
}

// ---- Making the order ----

namespace {

constexpr int32_t NONE = -1;

struct entry_t {
    const mat__cont_rec_t *poly;
    mat__point_t low;   // the lower left corner of its box: what entries are sorted by lies side by side
    int32_t next_hole;  // of the same island, or NONE
    int32_t island;     // its place among the islands, NONE for a hole
    double area;        // of an island; 0 until it is needed
    const mat__limits_t &box() const { return box_of(poly); }
};

// Sorts polygons into runs of an island and its holes.
class sorter_t {
public:
    int32_t sort(const mat__cont_rec_t *cont);
    int32_t write(mat_cont_holder &made) const;

private:
    mat_vector<entry_t> entries;
    mat_vector<mat_poly_bands_t> islands;
    mat_cell_table table;  // the islands under their boxes
    mat_ind_list near;

    int32_t find_island(int32_t hole, int32_t &island);
    int32_t find_innermost(const mat__cont_rec_t *hole, int32_t &island);
};

// The islands come from the left to the right, the holes of each from the right to the left.
int32_t sorter_t::sort(const mat__cont_rec_t *cont) {
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const mat__limits_t &box = box_of(poly);
        entries.push_back({poly, {box.x_min, box.y_min}, NONE, NONE, 0});
    });
    std::ranges::sort(entries, {}, [](const entry_t &entry) {
        return std::tuple(entry.low.x, entry.low.y, !is_island(entry.poly), entry.poly);
    });
    const int32_t n = static_cast<int32_t>(entries.size());
    TRY(table.create(n));
    for (int32_t i = 0; i < n; ++i) {
        if (!is_island(entries[i].poly)) continue;
        TRY(table.enter(cells_of(entries[i].box()), i));
        entries[i].island = static_cast<int32_t>(islands.size());
        islands.emplace_back(entries[i].poly);
    }
    for (int32_t i = 0; i < n; ++i) {
        int32_t island = NONE;
        if (!is_island(entries[i].poly)) TRY(find_island(i, island));
        if (island != NONE) entries[i].next_hole = std::exchange(entries[island].next_hole, i);
    }
    return 0;
}

// A hole belongs to the only island whose box holds its own, or to the innermost that holds it. One beside all islands
// cuts nothing: it goes to the only island near it that begins further left, or nowhere.
int32_t sorter_t::find_island(int32_t hole, int32_t &island) {
    const mat__limits_t &box = entries[hole].box();
    TRY(table.find(cells_of(box), near));
    if (!SOFT_CHECK(near.num > 0)) return 0;
    const auto further_left = std::lower_bound(near.begin(), near.end(), hole) - near.begin();
    if (further_left == 1) island = near.ind[0];
    const int32_t *end = std::remove_if(near.ind, near.ind + near.num, [&](int32_t i) {
        return !box_holds(grown_box(entries[i].box(), MAT_BOX_SLACK), box);
    });
    near.num = static_cast<int32_t>(end - near.ind);
    if (near.num == 1) island = near.ind[0];
    if (near.num > 1) TRY(find_innermost(entries[hole].poly, island));
    SOFT_CHECK_AS(island != NONE, "*island != -1");
    return 0;
}

// The smallest of the near islands that is larger than a hole and holds it. One that lies in the hole may touch its
// edge all around, but is smaller. A hole that crosses outlines lies in none, and goes to the leftmost.
int32_t sorter_t::find_innermost(const mat__cont_rec_t *hole, int32_t &island) {
    double hole_area, smallest = INFINITY;
    TRY(mat__poly_calc_area(hole, &hole_area));
    island = near.ind[0];
    for (const int32_t i : near) {
        entry_t &entry = entries[i];
        if (entry.area == 0) TRY(mat__poly_calc_area(entry.poly, &entry.area));
        if (entry.area <= std::fabs(hole_area) || entry.area >= smallest) continue;
        bool is_held;
        TRY(islands[entry.island].holds_poly(hole, is_held));
        if (!is_held) continue;
        smallest = entry.area;
        island = i;
    }
    return 0;
}

int32_t sorter_t::write(mat_cont_holder &made) const {
    for (const entry_t &entry : entries) {
        if (!is_island(entry.poly)) continue;
        TRY(mat_cont_append_poly_keep(entry.poly, made.cont));
        for (int32_t i = entry.next_hole; i != NONE; i = entries[i].next_hole)
            TRY(mat_cont_append_poly_keep(entries[i].poly, made.cont));
    }
    return 0;
}

// Whether all holes lie in the one island before them.
int32_t holes_in_first(const mat__cont_rec_t *cont, bool &are_inside) {
    mat_poly_bands_t island(cont + 2);
    are_inside = true;
    return try_each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (at == 2 || !are_inside) return 0;
        int32_t is_inside;
        TRY(island.holds(mat_cont_first_point(poly), &is_inside));
        are_inside = is_inside != 0;
        return 0;
    });
}

int32_t write_in_order(const mat__cont_rec_t *cont, mat_cont_holder &made) {
    sorter_t sorter;
    TRY(sorter.sort(cont));
    TRY(mat__cont_create_fn(cont->e.hdr.nrec, &made, MAT_MODULE, __LINE__));
    return sorter.write(made);
}

int32_t rebuild_in_order(mat__cont_rec_t *&cont, const mat_cont_counts_t &counts) {
    mat_cont_holder made;
    TRY(write_in_order(cont, made));
    if (counts.polys() > MAT_CONT_FEW_HOLES && counts.islands == 1)
        TRY(mat_cont_build_hole_index(made, counts.polys()));
    TRY(mat_cont_link_islands(made));
    made->e.hdr.flags.is_inh = 1;
    return mat__cont_free(std::exchange(cont, made.release()));
}

int32_t make_inh(mat__cont_rec_t *&cont, const mat_cont_counts_t &counts) {
    bool is_in_order = counts.holes == 0;
    if (counts.islands == 1 && is_island(cont + 2)) TRY(holes_in_first(cont, is_in_order));
    if (!is_in_order) return rebuild_in_order(cont, counts);

    TRY(mat_cont_link_islands(cont));
    cont->e.hdr.flags.is_inh = 1;
    const bool has_index = counts.islands == 1 && counts.polys() > MAT_CONT_FEW_HOLES;
    return has_index ? mat_cont_build_hole_index(cont, counts.polys()) : 0;
}

}  // namespace

int32_t mat__cont_make_inh(mat__cont_rec_t **cont_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p));
    mat__cont_rec_t *cont = *cont_p;
    if (!IS_CONT(cont) || cont->e.hdr.flags.is_inh || cont->e.hdr.nrec == 2) return 0;

    const mat_cont_counts_t counts = mat_cont_counts(cont);
    CHECK_AS(counts.polys() > 0, "poly_num > 0 && n_isl > 0");
    if (counts.islands == 0 || is_deleted_rec(cont[2])) {  // Records go or move. Otherwise all holders gain the order.
        TRY(mat_cont_unshare(*cont_p));
        cont = *cont_p;
    }
    if (counts.islands == 0) {
        cont->e.hdr.nrec = 2;
        cont->e.hdr.ndel = 0;
        return 0;
    }
    if (is_deleted_rec(cont[2])) mat_cont_compact_deleted(cont, 2);  // The chain begins there.
    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return make_inh(*cont_p, counts); });
}
