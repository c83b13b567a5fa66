// Inherited order: each island is followed by the holes that lie in it, and the islands are chained. The holes of a
// large plane stand in a cell table besides, the hole index, so that an edit or a question finds the few near it.
//
//     HDR LIM | island  hole hole hole | island | island  hole |
//               next_isl ------------->  ------->  -1
#define MAT_MODULE "mat/mat_cont"
#include "contour/cont/cont_order.h"

#include <utility>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_point_index.h"
#include "kernel/base/holders.h"
#include "kernel/base/records.h"
#include "mat/poly.h"
#include "mat/query.h"
#include "vez/midlevel.h"

constexpr int32_t FEW_HOLES = 10;  // up to this many, a scan is faster than an index

// ---- Cell tables ----

int32_t mat_cont_enter_poly(int32_t index_id, const mat__cont_rec_t *poly, int32_t key) {
    const mat_cells_t cells = cells_of(box_of(poly));
    TRY(vez__2d_update(index_id, cells.x1, cells.y1, cells.x2, cells.y2, key));
    return 0;
}

static int32_t find_near(int32_t index_id, const mat__limits_t &box, vez__sort_ind_list_t *list) {
    const mat_cells_t cells = cells_of(box);
    TRY(vez__2d_find(index_id, cells.x1, cells.y1, cells.x2, cells.y2, 0, list));
    return 0;
}

// ---- Order and index of a contour whose polygons stand in place ----

int32_t mat_cont_link_islands(mat__cont_rec_t *cont) {
    int32_t last_isl = -1;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (!poly->e.poly.flags.is_island) return;
        if (last_isl != -1) cont[last_isl].e.poly.next_isl = at;
        last_isl = at;
    });
    const int32_t nrec = cont->e.hdr.nrec;
    CHECK(last_isl > 0 && last_isl < nrec);
    cont[last_isl].e.poly.next_isl = -1;
    mat_cont_forget_island(cont);
    return 0;
}

int32_t mat_cont_fill_hole_index(mat__cont_rec_t *cont, int32_t index_id) {
    CHECK(IS_PTR(cont) && IS_CONT(cont) && ((cont)->e.hdr.flags.is_inh));
    CHECK(((cont)->e.hdr.h_ind_id) == index_id || ((cont)->e.hdr.h_ind_id) == (-1));

    int32_t status = 0;
    const auto enter = [&](const mat__cont_rec_t *hole, int32_t at) {
        CHECK(IS_CHECKED_POLY(hole) && !((hole)->e.poly.flags.is_island));
        return mat_cont_enter_poly(index_id, hole, at);
    };
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (at > 2) status = enter(poly, at);
        return status == 0;
    });
    if (status) {
        vez__2d_delete(index_id);
        cont->e.hdr.h_ind_id = -1;  // it may have named this table
        return status;
    }
    cont->e.hdr.h_ind_id = index_id;
    return 0;
}

static int32_t build_hole_index(mat__cont_rec_t *cont, int64_t polys) {
    CHECK(((cont)->e.hdr.h_ind_id) == (-1));
    mat_cell_table table;
    TRY(table.create(polys));
    TRY(mat_cont_fill_hole_index(cont, table.release()));
    return 0;
}

int32_t mat_cont_compact_deleted(mat__cont_rec_t *cont, int32_t start) {
    CHECK(IS_PTR(cont) && IS_CONT(cont) && start < ((cont)->e.hdr.nrec));

    mat__cont_rec_t *end = std::remove_if(cont + start, cont + cont->e.hdr.nrec, is_deleted_rec);
    cont->e.hdr.nrec = static_cast<int32_t>(end - cont);
    cont->e.hdr.ndel = 0;
    mat_cont_forget_island(cont);
    return 0;
}

int32_t mat_cont_compact_ind_inh(mat__cont_rec_t *cont) {
    CHECK(IS_PTR(cont) && IS_CONT(cont));

    const int32_t index_id = cont->e.hdr.h_ind_id;
    if (index_id != -1) {
        CHECK(((&cont[2])->e.poly.next_isl) == (-1));
        TRY(vez__2d_clear(index_id));
    }
    const int32_t first_end = has_poly_at(cont, 2) ? cont[2].e.poly.nedge + 4 : 2;
    if (first_end < cont->e.hdr.nrec) TRY(mat_cont_compact_deleted(cont, first_end));
    if (index_id != -1) TRY(mat_cont_fill_hole_index(cont, index_id));
    TRY(mat_cont_link_islands(cont));
    return 0;
}

int32_t mat_cont_clear_inh(mat__cont_rec_t *cont) {
    CHECK(IS_PTR(cont));
    if (!IS_CONT(cont)) return 0;

    mat_cont_forget_island(cont);
    if (cont->e.hdr.h_ind_id != -1) {  // whoever else holds the contour sees the same header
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

struct entry_t {
    const mat__cont_rec_t *poly;
    mat__point_t low;  // the lower left corner of its box: what entries are sorted by lies side by side
    int32_t next;      // the next hole of the same island, -1 ends
    int32_t island;    // its place among the islands, -1 for a hole
    double area;       // of an island; 0 until it is needed
    bool is_island() const { return poly->e.poly.flags.is_island; }
    const mat__limits_t &box() const { return box_of(poly); }
};

// Where a polygon begins; one without edges has only its box.
mat__point_t start_of(const mat__cont_rec_t *poly) {
    const mat__limits_t &box = box_of(poly);
    return poly->e.poly.nedge > 0 ? poly[2].e.seg.ps : mat__point_t{box.x_min, box.y_min};
}

// Sorts polygons into runs of an island and its holes.
struct sorter_t {
    mat_vector<entry_t> entries;
    mat_vector<mat_poly_bands> islands;
    mat_cell_table table;  // the islands under their boxes
    mat_ind_list near;

    int32_t sort(const mat__cont_rec_t *cont);
    int32_t write(mat__cont_rec_t **cont_p) const;

private:
    int32_t find_island(int32_t hole, int32_t *island);
    int32_t find_innermost(const mat__cont_rec_t *hole, int32_t *island);
};

// From the left to the right. Holes come out backwards.
int32_t sorter_t::sort(const mat__cont_rec_t *cont) {
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const mat__limits_t &box = box_of(poly);
        entries.push_back({poly, {box.x_min, box.y_min}, -1, -1, 0});
    });
    std::sort(entries.begin(), entries.end(), [](const entry_t &a, const entry_t &b) {
        if (a.low.x != b.low.x) return a.low.x < b.low.x;
        if (a.low.y != b.low.y) return a.low.y < b.low.y;
        return a.is_island() != b.is_island() ? a.is_island() : a.poly < b.poly;
    });
    const int32_t n = static_cast<int32_t>(entries.size());
    TRY(table.create(n));
    TRY(near.empty(1000, 1000));
    for (int32_t i = 0; i < n; ++i) {
        if (!entries[i].is_island()) continue;
        TRY(mat_cont_enter_poly(table.id, entries[i].poly, i));
        entries[i].island = static_cast<int32_t>(islands.size());
        islands.emplace_back(entries[i].poly);
    }
    for (int32_t i = 0; i < n; ++i) {
        int32_t island = -1;
        if (!entries[i].is_island()) TRY(find_island(i, &island));
        if (island != -1) entries[i].next = std::exchange(entries[island].next, i);
    }
    return 0;
}

// A hole belongs to the only island whose box holds its own, or to the innermost that holds it. One beside all islands cuts
// nothing: it goes to the only island near it that begins further left, or nowhere.
int32_t sorter_t::find_island(int32_t hole, int32_t *island) {
    const mat__limits_t &box = entries[hole].box();
    *island = -1;
    TRY(find_near(table.id, box, &near));
    if (!SOFT_CHECK(near.num > 0)) return 0;
    const auto passed = std::lower_bound(near.ind, near.ind + near.num, hole) - near.ind;
    if (passed == 1) *island = near.ind[0];
    const int32_t *end = std::remove_if(near.ind, near.ind + near.num, [&](int32_t i) {
        return !box_holds(grown_box(entries[i].box(), MAT_BOX_SLACK), box);
    });
    near.num = static_cast<int32_t>(end - near.ind);
    if (near.num == 1) *island = near.ind[0];
    if (near.num > 1) TRY(find_innermost(entries[hole].poly, island));
    SOFT_CHECK(*island != -1);
    return 0;
}

// The smallest of the near islands that is larger than a hole and holds it. One that lies in the hole may touch its edge
// all around, but is smaller. A hole that crosses outlines lies in none, and goes to the leftmost.
int32_t sorter_t::find_innermost(const mat__cont_rec_t *hole, int32_t *island) {
    double hole_area, smallest = INFINITY;
    TRY(mat__poly_calc_area(hole, &hole_area));
    *island = near.ind[0];
    for (int32_t n = 0; n < near.num; ++n) {
        entry_t &entry = entries[near.ind[n]];
        if (entry.area == 0) TRY(mat__poly_calc_area(entry.poly, &entry.area));
        if (entry.area <= std::fabs(hole_area) || entry.area >= smallest) continue;
        bool held;
        TRY(islands[entry.island].holds_poly(hole, &held));
        if (!held) continue;
        smallest = entry.area;
        *island = near.ind[n];
    }
    return 0;
}

int32_t sorter_t::write(mat__cont_rec_t **cont_p) const {
    for (const entry_t &entry : entries) {
        if (!entry.is_island()) continue;
        TRY(mat_cont_append_poly_keep(entry.poly, cont_p));
        for (int32_t i = entry.next; i != -1; i = entries[i].next) {
            TRY(mat_cont_append_poly_keep(entries[i].poly, cont_p));
        }
    }
    return 0;
}

// Whether all holes lie in the one island before them.
int32_t holes_in_first(const mat__cont_rec_t *cont, bool *all) {
    mat_poly_bands island(cont + 2);
    int32_t status = 0, inside = 1;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (at > 2) status = island.holds(start_of(poly), &inside);
        return status == 0 && inside;
    });
    *all = inside;
    TRY(status);
    return 0;
}

int32_t rebuild_in_order(mat__cont_rec_t **cont_p, int32_t polys, int32_t islands) {
    mat_cont_holder made;
    {
        sorter_t sorter;
        TRY(sorter.sort(*cont_p));
        TRY(mat__cont_create_fn((*cont_p)->e.hdr.nrec, &made, MAT_MODULE, __LINE__));
        TRY(sorter.write(&made));
    }
    if (polys > FEW_HOLES && islands == 1) {
        made->e.hdr.flags.is_inh = 1;
        TRY(build_hole_index(made, polys));
    }
    TRY(mat_cont_link_islands(made));
    made->e.hdr.flags.is_inh = 1;
    mat__cont_rec_t *old = std::exchange(*cont_p, made.release());
    TRY(mat__cont_free(old));
    return 0;
}

}  // namespace

int32_t mat__cont_make_inh(mat__cont_rec_t **cont_p) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_CONT_OR_POLY(*cont_p));
    mat__cont_rec_t *cont = *cont_p;
    if (!IS_CONT(cont) || cont->e.hdr.flags.is_inh || cont->e.hdr.nrec == 2) return 0;

    int32_t poly_num = 0, n_isl = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        ++poly_num;
        n_isl += poly->e.poly.flags.is_island;
    });
    CHECK_AS(poly_num > 0, "poly_num > 0 && n_isl > 0");
    if (n_isl == 0) {
        cont->e.hdr.nrec = 2;
        cont->e.hdr.ndel = 0;
        return 0;
    }
    if (cont[2].flags.type == MAT_CONT_TYPE_DEL) TRY(mat_cont_compact_deleted(cont, 2));  // the chain begins there
    return mat_no_throw(MAT_CONT_ERR_MEMORY, [&]() -> int32_t {
        bool in_place = n_isl == poly_num;
        if (n_isl == 1 && cont[2].e.poly.flags.is_island) TRY(holes_in_first(cont, &in_place));
        if (!in_place) return rebuild_in_order(cont_p, poly_num, n_isl);

        TRY(mat_cont_link_islands(cont));
        cont->e.hdr.flags.is_inh = 1;
        if (n_isl == 1 && poly_num > FEW_HOLES) TRY(build_hole_index(cont, poly_num));
        return 0;
    });
}

// ---- Islands of an inherited contour ----

// Calls visit(record index) for each island along the chain. A chain that leaves the contour or turns back is broken.
template <class Visit>
static int32_t along_chain(const mat__cont_rec_t *cont, Visit &&visit) {
    for (int32_t nr = 2, last = 0; nr != -1;) {
        CHECK_AS(nr > last && has_poly_at(cont, nr), MAT_TEXT(nr > 0 && nr < nrec && IS_CHECKED_POLY(cont+nr)));
        visit(nr);
        last = nr + cont[nr].e.poly.nedge + 1;
        nr = cont[nr].e.poly.next_isl;
    }
    return 0;
}

int32_t mat_cont_check_chain(const mat__cont_rec_t *cont) {
    return along_chain(cont, [](int32_t) {});
}

int32_t mat__cont_get_nislands(const mat__cont_rec_t *cont, uint32_t *nisl) {
    CHECK(IS_PTR(cont) && IS_PTR(nisl) && IS_CONT_OR_POLY(cont));

    *nisl = !IS_CONT(cont);
    if (!IS_CONT(cont) || cont->e.hdr.nrec == 2) return 0;
    CHECK(((cont)->e.hdr.flags.is_inh));
    return along_chain(cont, [&](int32_t) { ++*nisl; });
}

int32_t mat__cont_get_ntrailing(const mat__cont_rec_t *cont, uint32_t *n) {
    CHECK(IS_PTR(cont) && IS_PTR(n) && IS_IND_INH(cont));

    uint32_t islands = 0;
    TRY(along_chain(cont, [&](int32_t) { ++islands; }));
    *n = islands - 1;
    return 0;
}

int32_t mat__cont_del_trailing(mat__cont_rec_t *cont) {
    CHECK(IS_PTR(cont) && IS_IND_INH(cont));

    const int32_t next = cont[2].e.poly.next_isl;
    if (next != -1) {
        CHECK(((&cont[2])->e.poly.next_isl) < ((cont)->e.hdr.nrec));
        CHECK(next > 2);
        cont->e.hdr.ndel -= static_cast<int32_t>(std::count_if(cont + next, cont + cont->e.hdr.nrec, is_deleted_rec));
        cont->e.hdr.nrec = next;
        cont[2].e.poly.next_isl = -1;
        mat_cont_forget_island(cont);
    }
    if (cont->e.hdr.ndel > 1000) TRY(mat_cont_compact_ind_inh(cont));
    return 0;
}

// The island that was asked for last: the next one follows it in the chain.
static struct {
    const mat__cont_rec_t *cont;
    int32_t n, isl_start;
} last_asked;

void mat_cont_forget_island(const mat__cont_rec_t *cont) {
    if (last_asked.cont == cont) last_asked.cont = nullptr;
}

static int32_t find_island(const mat__cont_rec_t *cont, int32_t n, int32_t *isl_start, int32_t *inh_end) {
    const int32_t nrec = cont->e.hdr.nrec;
    int32_t nr = 2, left = n;
    if (last_asked.cont == cont && last_asked.n < n && last_asked.isl_start < nrec) {
        nr = last_asked.isl_start;
        left = n - last_asked.n;
    }
    last_asked.cont = nullptr;
    *isl_start = *inh_end = -1;
    for (int32_t last = 0; nr != -1 && left >= 0; --left) {
        CHECK(nr > last && has_poly_at(cont, nr) && ((cont+nr)->e.poly.flags.is_island));
        if (left == 0) *isl_start = nr;
        last = nr + cont[nr].e.poly.nedge + 1;
        nr = cont[nr].e.poly.next_isl;
        *inh_end = nr == -1 ? nrec : nr > last ? nr : -1;
    }
    return 0;
}

int32_t mat__cont_get_island(mat__cont_rec_t *cont, int32_t n, mat__cont_rec_t **island_cont) {
    CHECK(IS_PTR(cont) && IS_PTR(island_cont) && IS_CONT_OR_POLY(cont));
    if (!IS_CONT(cont)) {
        CHECK(n == 0);
        return mat__cont_dup_fn(cont, island_cont, MAT_MODULE, __LINE__);
    }
    CHECK(((cont)->e.hdr.flags.is_inh));
    CHECK(n >= 0);

    const int32_t nrec = cont->e.hdr.nrec;
    int32_t isl_start = -1, inh_end = -1;
    if (nrec > 2) TRY(find_island(cont, n, &isl_start, &inh_end));
    CHECK(isl_start > 0 && inh_end > isl_start && inh_end <= nrec && isl_start < nrec - 2);

    const int32_t count = inh_end - isl_start;
    mat_cont_holder made;
    TRY(mat__cont_create_fn(count + 2, &made, MAT_MODULE, __LINE__));
    std::copy_n(cont + isl_start, count, made + 2);
    made->e.hdr.nrec = count + 2;
    made->e.hdr.flags.is_inh = 1;
    made->e.hdr.ndel = static_cast<int32_t>(std::count_if(made + 2, made + made->e.hdr.nrec, is_deleted_rec));
    box_of(made) = made[3].e.lim.limits;
    made[2].e.poly.next_isl = -1;
    if (n == 0 && cont->e.hdr.h_ind_id != -1) {
        made->e.hdr.h_ind_id = std::exchange(cont->e.hdr.h_ind_id, -1);
    } else {
        int32_t holes = -1, islands = 0;
        each_poly(made.cont, [&](const mat__cont_rec_t *poly, int32_t) {
            ++holes;
            islands += poly->e.poly.flags.is_island;
        });
        CHECK_AS(islands == 1, "!((&(*island_cont_p)[nr])->e.poly.flags.is_island)");
        if (holes > FEW_HOLES) TRY(build_hole_index(made, holes));
    }
    last_asked = {cont, n, isl_start};
    *island_cont = made.release();
    return 0;
}

// Appends the islands that lie in none of those appended before; a table finds the few that could hold one.
static int32_t append_main_islands(const mat__cont_rec_t *cont, mat__cont_rec_t **made_p, uint32_t *n) {
    mat_vector<mat_poly_bands> selected;
    mat_cell_table table;
    mat_ind_list near;
    TRY(near.empty(10, 100));
    TRY(table.create(0));
    const auto join = [&](const mat__cont_rec_t *island) {
        TRY(find_near(table.id, box_around(start_of(island)), &near));
        for (int32_t i = 0; i < near.num; ++i) {
            bool held;
            TRY(selected[near.ind[i]].holds_poly(island, &held));
            if (held) return 0;
        }
        TRY(mat_cont_enter_poly(table.id, island, static_cast<int32_t>(selected.size())));
        selected.emplace_back(island);
        return mat_cont_append_poly_keep(island, made_p);
    };
    int32_t status = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        if (poly->e.poly.flags.is_island) status = join(poly);
        return status == 0;
    });
    TRY(status);
    *n = static_cast<uint32_t>(selected.size());
    return 0;
}

int32_t mat__cont_get_main_islands(mat__cont_rec_t *cont, uint32_t *nisl, mat__cont_rec_t **main_cont) {
    CHECK(IS_PTR(cont) && IS_PTR(nisl) && IS_PTR(main_cont));
    CHECK(IS_CONT(cont));

    *nisl = 0;
    *main_cont = nullptr;
    if (cont->e.hdr.nrec == 2) return 0;
    CHECK(((cont)->e.hdr.flags.is_inh));
    const mat__cont_rec_t *poly = cont + 2;
    CHECK_AS(has_poly_at(cont, 2) && poly->e.poly.flags.is_island, MAT_TEXT(((poly)->e.poly.flags.is_island)));

    mat_cont_holder made;
    uint32_t n = 0;
    TRY(mat__cont_create_fn(cont->e.hdr.nrec, &made, MAT_MODULE, __LINE__));
    TRY(mat_no_throw(MAT_CONT_ERR_MEMORY, [&] { return append_main_islands(cont, &made, &n); }));
    TRY(mat__cont_make_inh(&made));
    *main_cont = made.release();
    *nisl = n;
    return 0;
}

// ---- Counts and the hole index ----

int32_t mat__cont_holes_isls(const mat__cont_rec_t *cont, int32_t *nholes, int32_t *nisls, int32_t *nedges) {
    CHECK(IS_PTR(cont) && IS_CONT_OR_POLY(cont));

    int32_t holes = 0, islands = 0, edges = 0;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        ++(poly->e.poly.flags.is_island ? islands : holes);
        edges += poly->e.poly.nedge;
    });
    if (IS_PTR(nholes)) *nholes = holes;
    if (IS_PTR(nisls)) *nisls = islands;
    if (IS_PTR(nedges)) *nedges = edges;
    return 0;
}

int32_t mat__cont_is_ind_inh(const mat__cont_rec_t *cont, uint8_t *is_ind_inh) {
    CHECK(IS_PTR(cont) && IS_PTR(is_ind_inh) && IS_CONT_OR_POLY(cont));

    *is_ind_inh = IS_IND_INH(cont);
    return 0;
}

int32_t mat__cont_get_touching_rough(const mat__cont_rec_t *cont, const mat__limits_t *limits,
                                     vez__sort_ind_list_t *touch_list) {
    CHECK(IS_PTR(cont) && IS_PTR(limits) && IS_PTR(touch_list));
    CHECK(IS_IND_INH(cont));

    return find_near(cont->e.hdr.h_ind_id, *limits, touch_list);
}

// ---- Single holes ----

void mat_cont_move_into_run(mat__cont_rec_t *cont, int32_t from, int32_t isl) {
    const int32_t to = cont[isl].e.poly.next_isl;
    if (to == -1) return;
    assert(isl < to && to <= from && from <= cont->e.hdr.nrec);
    const int32_t n = cont->e.hdr.nrec - from;
    mat_cont_forget_island(cont);
    std::rotate(cont + to, cont + from, cont + from + n);
    for (; cont[isl].e.poly.next_isl != -1; isl = cont[isl].e.poly.next_isl)
        cont[isl].e.poly.next_isl += n;
}

int32_t mat_cont_append_hole(const mat__cont_rec_t *hole, mat__cont_rec_t **cont_p, int32_t isl) {
    const int32_t nrec = (*cont_p)->e.hdr.nrec;
    const int32_t next = (*cont_p)[isl].e.poly.next_isl;
    const int32_t at = next == -1 ? nrec : next;
    const mat__limits_t box = box_of(*cont_p);
    TRY(mat_cont_append_poly_keep(hole, cont_p));
    mat__cont_rec_t *cont = *cont_p;
    if (const int32_t id = cont->e.hdr.h_ind_id; id != -1 && isl == 2) {
        const int32_t status = mat_cont_enter_poly(id, cont + nrec, at);
        if (status) {  // out again: the index must know every hole
            cont->e.hdr.nrec = nrec;
            box_of(cont) = box;
        }
        TRY(status);
    }
    mat_cont_move_into_run(cont, nrec, isl);
    return 0;
}

// The innermost island that holds a vertex of a hole, the first one if possible. One whose box doesn't hold the hole's
// counts only when there is no other; a hole beside all islands goes to the last.
static int32_t find_island_of(const mat__cont_rec_t *cont, const mat__cont_rec_t *hole, int32_t *isl) {
    const mat__limits_t &box = box_of(hole);
    for (const bool over_edge : {false, true}) {
        for (const mat__cont_rec_t &edge : edges_of(hole)) {
            *isl = -1;
            int32_t status = 0;
            const auto look_into = [&](int32_t at) {
                const mat__limits_t &around = box_of(cont + at);
                if (!over_edge && !box_holds(around, box)) return 0;
                if (*isl != -1 && box_holds(around, cont[*isl + 1].e.lim.limits)) return 0;
                int32_t inside = 0;
                TRY(mat__query_point_in_cont_poly(cont + at, &edge.e.seg.ps, &inside));
                if (inside) *isl = at;
                return 0;
            };
            TRY(along_chain(cont, [&](int32_t at) { status = status ? status : look_into(at); }));
            TRY(status);
            if (*isl != -1) return 0;
        }
    }
    return along_chain(cont, [&](int32_t at) { *isl = at; });
}

int32_t mat__cont_add_hole(mat__cont_rec_t **cont_p, const mat__shape_t *shape) {
    CHECK(IS_PTR(cont_p) && IS_PTR(*cont_p) && IS_PTR(shape));
    CHECK(IS_CONT(*cont_p));
    CHECK(((*cont_p)->e.hdr.flags.is_inh));

    mat_cont_holder hole;
    TRY(mat__cont_shape(shape, &hole));
    CHECK(boxes_meet(box_of(hole), box_of(*cont_p)));
    TRY(mat__poly_change_dir(hole));
    TRY(mat_cont_check_chain(*cont_p));
    int32_t isl = 2;
    if ((*cont_p)[2].e.poly.next_isl != -1) TRY(find_island_of(*cont_p, hole, &isl));
    return mat_cont_append_hole(hole, cont_p, isl);
}

// An island leaves the chain. Where it held holes, or began the chain, the order is gone.
static int32_t unchain_island(mat__cont_rec_t *cont, int32_t isl) {
    const int32_t next = cont[isl].e.poly.next_isl, nrec = cont->e.hdr.nrec;
    bool has_holes = false;
    each_poly_between(cont, isl + cont[isl].e.poly.nedge + 2, next > isl && next < nrec ? next : nrec,
                      [&](const mat__cont_rec_t *, int32_t) { has_holes = true; });
    for (int32_t before = 2, last = 0; !has_holes && before > last && before < isl;) {
        last = before;
        before = cont[before].e.poly.next_isl;
        if (before != isl) continue;
        cont[last].e.poly.next_isl = next;
        mat_cont_forget_island(cont);
        return 0;
    }
    return mat_cont_clear_inh(cont);
}

int32_t mat__cont_del_hole(mat__cont_rec_t *cont, int32_t h_ind) {
    CHECK(IS_PTR(cont) && IS_CONT(cont) && ((cont)->e.hdr.flags.is_inh));
    CHECK(h_ind < ((cont)->e.hdr.nrec));
    CHECK(has_poly_at(cont, h_ind));
    mat__cont_rec_t *hole = cont + h_ind;
    const int32_t n = hole->e.poly.nedge + 2;

    if (hole->e.poly.flags.is_island) {
        TRY(unchain_island(cont, h_ind));
    } else if (cont->e.hdr.h_ind_id != -1) {
        TRY(vez__2d_remove(cont->e.hdr.h_ind_id, h_ind));
    }
    for (int32_t i = 0; i < n; ++i)
        hole[i].flags.type = MAT_CONT_TYPE_DEL;
    cont->e.hdr.ndel += n;
    return 0;
}
