// A trace meets a plane that came out of an earlier operation.
//
//     +--------------------------+     Only what the trace comes near (x) goes through the engine, and what nearly touches
//     |  o   o   o   o   o   o   |     that in its turn: then nothing that the engine sees comes close to the others, and they
//     |  o f--------------+  o   |     stay as they are. A frame of copper (f) stands for the island around.
//     |  o |  x===x===x   |  o   |
//     |  o +--------------+  o   |     The others are copied page by page. That tells whether they are still what came out
//     +--------------------------+     then; if not, all was in vain, and the operation has to take another road.
//
#define MAT_MODULE "mat/mat_cop"
#include "boolean/patch.h"

#include <iterator>
#include <map>

#include "boolean/clear_edges.h"
#include "boolean/far_polys.h"
#include "boolean/known.h"
#include "kernel/base/memory.h"

using namespace mat_clear;

namespace {

constexpr int32_t group_size = 32;  // pages whose boxes share one
constexpr int32_t least_page = 32;  // records; smaller ones grow together with their neighbours
constexpr int32_t edges_at_once = 16;
constexpr int32_t frame_margin = 1000;

extent_t to_extent(const mat__limits_t &box) {
    return {double(box.x_min), double(box.y_min), double(box.x_max), double(box.y_max)};
}

mat__limits_t to_limits(const extent_t &box, double margin) {
    return {trunc_i32(box.x_min - margin - 1), trunc_i32(box.y_min - margin - 1), trunc_i32(box.x_max + margin + 1),
            trunc_i32(box.y_max + margin + 1)};
}

double area_of(const mat__limits_t &box) {
    return (double(box.x_max) - box.x_min) * (double(box.y_max) - box.y_min);
}

const mat__limits_t &box_of(const mat__cont_rec_t *poly) {
    return poly[1].e.lim.limits;
}

// What an operand covers, with a margin.
struct reach_t {
    mat__limits_t box;
    mat__point_t at;  // a point of it
    bool slanted;     // a stroke: the box alone would hold much that is not near
    vec_t across;     // it lies within `half` of `middle` in this direction
    double middle, half;
    double area;

    bool meets(const extent_t &e) const {
        if (e.x_max < box.x_min || e.x_min > box.x_max || e.y_max < box.y_min || e.y_min > box.y_max) return false;
        if (!slanted) return true;
        const vec_t centre = {(e.x_min + e.x_max) / 2, (e.y_min + e.y_max) / 2};
        const double wide = std::fabs(across.x) * (e.x_max - e.x_min) + std::fabs(across.y) * (e.y_max - e.y_min);
        return std::fabs(dot(centre, across) - middle) <= half + wide / 2;
    }
};

reach_t reach_of(const mat__shape_t &shape, const extent_t &box, double margin) {
    const mat__limits_t inner = to_limits(box, 0);
    reach_t reach = {to_limits(box, margin),
                     {mid_i32(inner.x_min, inner.x_max), mid_i32(inner.y_min, inner.y_max)},
                     false,
                     {0, 0},
                     0,
                     0,
                     area_of(to_limits(box, margin))};
    if (shape.type != MAT_SHAPE_LINE) return reach;
    const mat__line_t &line = shape.s.line;
    reach.at = line.seg.ps;
    const vec_t along = to_vec(line.seg.pe) - to_vec(line.seg.ps);
    if (along.x == 0 || along.y == 0) return reach;
    reach.slanted = true;
    reach.across = vec_t{-along.y, along.x} * (1 / length(along));
    reach.middle = dot(to_vec(line.seg.ps), reach.across);
    reach.half = 1.5 * line.w.r + margin + 2;
    reach.area = 2 * reach.half * (length(along) + 2 * reach.half);
    return reach;
}

// An edge as it may be compared with others, or only a box around it.
struct near_edge_t : edge_t {
    bool is_plain = false;

    near_edge_t() : edge_t{} {}
    explicit near_edge_t(const mat__cont_rec_t &edge) : edge_t{} {
        is_plain = load_edge(edge, edge.e.seg.pe, 0, *this);
        if (!is_plain) box = rough_box(edge);
    }

    // Whether its line or circle passes by a box that meets its own.
    bool passes_by(const extent_t &e) const {
        if (!is_plain) return false;
        const vec_t half = {(e.x_max - e.x_min) / 2, (e.y_max - e.y_min) / 2};
        const vec_t centre = {e.x_min + half.x, e.y_min + half.y};
        if (!turn)
            return std::fabs(cross(from_a, centre - a)) > std::fabs(from_a.x) * half.y + std::fabs(from_a.y) * half.x;
        const vec_t off = {std::fabs(centre.x - c.x), std::fabs(centre.y - c.y)};
        const vec_t nearest = {std::max(off.x - half.x, 0.0), std::max(off.y - half.y, 0.0)};
        return length(nearest) > r + 2 || length(off + half) < r - 2;
    }
};

// A polygon with boxes around edges in a row, and around such boxes, so that a question to a long one looks at few edges.
class outline_t {
public:
    explicit outline_t(const mat__cont_rec_t *of) : poly(of) {
        for (int32_t i = 0; i < poly->e.poly.nedge; i += edges_at_once) {
            if (boxes.size() % boxes_at_once == 0) rows.emplace_back();
            extent_t &box = boxes.emplace_back();
            for (const mat__cont_rec_t &edge : edges_from(poly, i))
                box.add(rough_box(edge));
            rows.back().add(box);
        }
    }

    bool meets(const extent_t &box) const {
        return any_box(box, [](size_t) { return true; });
    }
    bool holds(const mat__point_t &p) const {
        int32_t winding = 0;
        any_box({-INFINITY, double(p.y), INFINITY, double(p.y)}, [&](size_t i) {
            winding += winding_of(edges_from(poly, int32_t(i) * edges_at_once), p);
            return false;
        });
        return winding != 0;
    }

    // Whether the test holds for an edge that may meet a box.
    template <class Test>
    bool any(const extent_t &box, Test test) const {
        return any_box(box, [&](size_t i) { return any_of(edges_from(poly, int32_t(i) * edges_at_once), box, test); });
    }
    template <class Test>
    static bool any_of(mat_edges_t<const mat__cont_rec_t> edges, const extent_t &box, Test test) {
        return std::any_of(edges.begin(), edges.end(),
                           [&](const mat__cont_rec_t &edge) { return rough_box(edge).near(box, 0) && test(edge); });
    }

private:
    static constexpr size_t boxes_at_once = 16;
    const mat__cont_rec_t *poly;
    mat_vector<extent_t> boxes, rows;

    static mat_edges_t<const mat__cont_rec_t> edges_from(const mat__cont_rec_t *poly, int32_t i) {
        return {poly + 2 + i, poly + 2 + std::min(i + edges_at_once, poly->e.poly.nedge)};
    }
    template <class Test>
    bool any_box(const extent_t &box, Test test) const {
        for (size_t row = 0; row < rows.size(); ++row) {
            if (!rows[row].near(box, 0)) continue;
            const size_t end = std::min(boxes.size(), (row + 1) * boxes_at_once);
            for (size_t i = row * boxes_at_once; i < end; ++i) {
                if (boxes[i].near(box, 0) && test(i)) return true;
            }
        }
        return false;
    }
};

class patch_t {
public:
    // False when the operands are none for this.
    bool load(const mat__cop_shape_t *ops, int32_t count, double flat_arc);

    // Cuts out what the others come near, taking the first operand for a contour that is known. False when it turns out
    // to be another one, or when too much is near.
    bool cut(const mat_known &as);
    mat_cont_holder inner;  // what was cut out

    // Puts the engine's result for it in its place. False when the first operand turns out to be another contour.
    // With `all` the whole is known from then on.
    bool close(mat_cont_holder &result, const mat_known_loan *all, int32_t prec_b);

private:
    // Where something else comes than the records of the first operand.
    struct place_t {
        int64_t key;  // twice the record, and 1 more for what begins there
        enum : int32_t {
            new_holes,
            new_islands,
            nothing
        } what;
        int32_t from, to;  // records that are left out
        friend bool operator<(const place_t &a, const place_t &b) {
            return a.key != b.key ? a.key < b.key : a.what < b.what;
        }
    };
    struct adopted_t {
        int32_t island, from, to;
    };
    struct piece_t {
        const mat__cont_rec_t *from;
        int32_t count, page;  // -1 when it is none as it stands
    };

    const mat__cont_rec_t *cont = nullptr;
    mat_vector<reach_t> reaches;
    bool intersects = false;
    double flat = 1;  // by less than that an arc moves when it becomes its chord

    const mat_known *known = nullptr;
    bool is_fine = true;               // so far it is known, and little of it is near
    mat_vector<int32_t> starts;        // of the pages
    mat_vector<mat__limits_t> groups;  // boxes of so many pages in a row
    mat_vector<uint64_t> looked_at;    // a bit for each page
    mat_vector<uint64_t> taken;        // a bit for the first record of each polygon that is cut out
    int64_t taken_size = 0;            // records
    mat_vector<int32_t> polys;         // these polygons
    std::map<int32_t, outline_t, std::less<>, mat_allocator<std::pair<const int32_t, outline_t>>>
        long_ones;                        // by record
    int32_t home = -1;                    // the island around all that is cut out
    mat__limits_t frame = MAT_NO_LIMITS;  // stands for it

    const mat__cont_rec_t *near = nullptr;  // the engine's result
    mat_vector<int32_t> islands;            // in it
    int32_t frame_island = -1;
    mat_vector<outline_t> outlines;
    mat_area_cells cells;
    mat_cell_lists in_cells;
    int32_t last_island = -1;  // two holes lie in the same one when no outline passes between them
    mat__limits_t last_box = MAT_NO_LIMITS;
    mat_vector<adopted_t> adopted;  // holes that stay, but not in their island
    mat_vector<place_t> places;
    mat_vector<piece_t> pieces;

    bool is_taken(int32_t at) const { return taken[size_t(at) / 64] >> (at % 64) & 1; }
    void take(int32_t at) {
        if (is_taken(at)) return;
        taken_size += rec_count(cont + at);
        if (taken_size > known->nrec / 2) is_fine = false;
        taken[size_t(at) / 64] |= uint64_t{1} << (at % 64);
        polys.push_back(at);
    }
    bool look_at(int32_t page);
    template <class Visit>
    void search(const mat__limits_t &box, Visit visit);
    bool is_long(int32_t at) const { return cont[at].e.poly.nedge > edges_at_once; }
    const outline_t &outline_of(int32_t at) { return long_ones.try_emplace(at, cont + at).first->second; }
    template <class Test>
    bool any_edge(int32_t at, const extent_t &box, Test test);
    void find_near();
    void find_close(size_t first);
    void find_around(const mat__point_t &p, mat_vector<int32_t> &around);
    void find_home();
    bool fill_inner();

    int32_t page_of(int32_t at) const {
        return int32_t(std::upper_bound(starts.begin(), starts.end(), at) - starts.begin()) - 1;
    }
    int32_t next_island(int32_t at);
    int32_t widest_island();
    void find_outlines();
    bool adopt(int32_t from, int32_t to, bool at_home);
    void add_far(int32_t from, int32_t to);
    void add_near(int32_t island);
    int32_t widest_new_island() const;
    void add_islands();
    void add_between(int32_t from, int32_t to);
    bool write(mat_cont_holder &result, const mat_known_loan *all, int32_t prec_b) const;
};

bool patch_t::load(const mat__cop_shape_t *ops, int32_t count, double flat_arc) {
    cont = ops[0].shape.s.cont;
    flat = flat_arc;
    for (int32_t i = 1; i < count; ++i) {
        extent_t box;
        bool is_told = true;
        const bool has_area = box_of_operand(ops[i].shape, box, is_told);
        if (!is_told || ops[i].op < MAT_COP_OP_UNION || ops[i].op > MAT_COP_OP_DIFF) return false;
        if (!has_area) continue;
        if (ops[i].op == MAT_COP_OP_INTERSECT) intersects = true;
        if (box.x_min <= box.x_max) {
            reaches.push_back(reach_of(ops[i].shape, box, clear + flat));
        } else if (ops[i].op == MAT_COP_OP_INTERSECT) {
            return false;
        }
    }
    return true;
}

// ---- What to cut out ----

// Whether a page is what it was. Only then its records are walked.
bool patch_t::look_at(int32_t page) {
    uint64_t &bits = looked_at[size_t(page) / 64];
    const uint64_t bit = uint64_t{1} << (page % 64);
    if (bits & bit) return is_fine;
    bits |= bit;
    const mat_known_page &is = known->pages[page];
    return is_fine = is_fine && mat_print_of(cont + starts[page], is.count) == is.print;
}

// Calls visit(at) for the polygons whose boxes meet a box.
template <class Visit>
void patch_t::search(const mat__limits_t &box, Visit visit) {
    const int32_t count = known->count;
    for (int32_t group = 0; group < int32_t(groups.size()); ++group) {
        if (!boxes_meet(groups[group], box)) continue;
        const int32_t end = std::min(count, (group + 1) * group_size);
        for (int32_t page = group * group_size; page < end; ++page) {
            if (!boxes_meet(known->pages[page].box, box)) continue;
            if (!look_at(page)) return;
            each_poly_between(cont, starts[page], starts[page + 1], [&](const mat__cont_rec_t *poly, int32_t at) {
                if (boxes_meet(box_of(poly), box)) visit(at);
            });
        }
    }
}

// Whether the test holds for an edge of a polygon that may meet a box.
template <class Test>
bool patch_t::any_edge(int32_t at, const extent_t &box, Test test) {
    return is_long(at) ? outline_of(at).any(box, test) : outline_t::any_of(edges_of(cont + at), box, test);
}

void patch_t::find_near() {
    for (const reach_t &reach : reaches) {
        const extent_t box = to_extent(reach.box);
        search(reach.box, [&](int32_t at) {
            if (is_taken(at) || !reach.meets(to_extent(box_of(cont + at)))) return;
            const bool comes_near = any_edge(at, box, [&](const mat__cont_rec_t &edge) {
                const near_edge_t e(edge);
                return reach.meets(e.box) && !e.passes_by(box);
            });
            if (comes_near) take(at);
        });
    }
}

// Takes what comes close to a polygon that was taken: the engine may move an edge by a unit.
void patch_t::find_close(size_t first) {
    const double margin = apart + flat;
    near_edge_t edges[edges_at_once];
    for (size_t i = first; i < polys.size(); ++i) {
        const mat__cont_rec_t *poly = cont + polys[i];
        for (int32_t from = 0; from < poly->e.poly.nedge; from += edges_at_once) {
            const int32_t n = std::min(edges_at_once, poly->e.poly.nedge - from);
            extent_t all;
            for (int32_t k = 0; k < n; ++k) {
                edges[k] = near_edge_t(poly[2 + from + k]);
                all.add(edges[k].box);
            }
            const mat__limits_t around_all = to_limits(all, margin);
            search(around_all, [&](int32_t at) {
                if (is_taken(at)) return;
                const extent_t box = to_extent(grown_box(box_of(cont + at), int64_t(margin)));
                const bool passes = std::none_of(
                    edges, edges + n, [&](const near_edge_t &e) { return e.box.near(box, 0) && !e.passes_by(box); });
                if (passes) return;
                const bool comes_close = any_edge(at, to_extent(around_all), [&](const mat__cont_rec_t &edge) {
                    const near_edge_t other(edge);
                    return std::any_of(edges, edges + n, [&](const near_edge_t &e) {
                        return e.box.near(other.box, margin) &&
                               (!e.is_plain || !other.is_plain || may_flatten(e, other, flat) ||
                                !are_clear(e, other, false, false));
                    });
                });
                if (comes_close) take(at);
            });
        }
    }
}

// The polygons around a point that were not cut out, in order.
void patch_t::find_around(const mat__point_t &p, mat_vector<int32_t> &around) {
    around.clear();
    search({p.x, p.y, p.x, p.y}, [&](int32_t at) {
        if (is_taken(at)) return;
        if (is_long(at) ? outline_of(at).holds(p) : winding_of(edges_of(cont + at), p) != 0) around.push_back(at);
    });
}

// Operands and polygons that are cut out have to lie in the same polygons of those that stay: takes the others. An edge
// counts as near by its box, so a polygon may be taken for it without the one that passes between.
void patch_t::find_home() {
    mat_vector<int32_t> common, around, between;
    do {
        bool is_first = true;
        const auto look_around = [&](const mat__point_t &p) {
            find_around(p, is_first ? common : around);
            if (!is_first)
                std::set_symmetric_difference(common.begin(), common.end(), around.begin(), around.end(),
                                              std::back_inserter(between));
            is_first = false;
        };
        common.clear();
        between.clear();
        for (const reach_t &reach : reaches)
            look_around(reach.at);
        for (const int32_t at : polys)
            look_around(cont[at + 2].e.seg.ps);
        const size_t first = polys.size();
        for (const int32_t at : between)
            take(at);
        find_close(first);
    } while (is_fine && !between.empty());

    home = -1;
    if (common.size() % 2 == 0) return;  // in a hole, or outside of all
    for (const int32_t at : common) {
        if (!cont[at].e.poly.flags.is_island) continue;
        if (home < 0 || area_of(box_of(cont + at)) < area_of(box_of(cont + home))) home = at;
    }
}

// False when there is no room for a frame.
bool patch_t::fill_inner() {
    mat__limits_t inside = MAT_NO_LIMITS;
    for (const reach_t &reach : reaches)
        widen(inside, reach.box);
    for (const int32_t at : polys)
        widen(inside, box_of(cont + at));
    frame = grown_box(inside, frame_margin);
    const bool has_room = inside.x_min - frame.x_min == frame_margin && frame.x_max - inside.x_max == frame_margin &&
                          inside.y_min - frame.y_min == frame_margin && frame.y_max - inside.y_max == frame_margin;
    if (home >= 0 && !has_room) return false;

    int64_t nrec = home < 0 ? 2 : 8;
    for (const int32_t at : polys)
        nrec += rec_count(cont + at);
    inner.reset(mat_cop_new_cont(nrec));
    mat__cont_rec_t *to = inner + 2;
    if (home >= 0) {
        to[0] = to[1] = {};
        to[0].flags.type = MAT_CONT_TYPE_POLY;
        to[0].e.poly.nedge = 4;
        to[0].e.poly.flags = {1, 1, 0};
        to[1].flags.type = MAT_CONT_TYPE_LIM;
        to[1].e.lim.limits = frame;
        const mat__point_t corners[] = {{frame.x_min, frame.y_min},
                                        {frame.x_min, frame.y_max},
                                        {frame.x_max, frame.y_max},
                                        {frame.x_max, frame.y_min}};
        for (int32_t i = 0; i < 4; ++i)
            to[2 + i] = seg_rec(corners[i], corners[(i + 1) % 4]);
        to += 6;
    }
    for (const int32_t at : polys)
        to = std::copy_n(cont + at, rec_count(cont + at), to);
    return true;
}

bool patch_t::cut(const mat_known &as) {
    double covered = 0;
    for (const reach_t &reach : reaches) {
        const mat__limits_t &a = reach.box, &b = as.box;
        if (!boxes_meet(a, b)) continue;
        const mat__limits_t common = {std::max(a.x_min, b.x_min), std::max(a.y_min, b.y_min),
                                      std::min(a.x_max, b.x_max), std::min(a.y_max, b.y_max)};
        covered += std::min(area_of(common), reach.area);
    }
    if (covered > area_of(as.box) / 2) return false;

    known = &as;
    is_fine = true;
    const int32_t count = as.count;
    starts.assign(1, 2);
    groups.assign((count + group_size - 1) / group_size, MAT_NO_LIMITS);
    for (int32_t i = 0; i < count; ++i) {
        starts.push_back(starts.back() + as.pages[i].count);
        widen(groups[i / group_size], as.pages[i].box);
    }
    looked_at.assign(count / 64 + 1, 0);
    taken.assign(as.nrec / 64 + 1, 0);
    taken_size = 0;
    polys.clear();
    long_ones.clear();

    find_near();
    find_close(0);
    find_home();
    return is_fine && fill_inner();
}

// ---- Putting the result in its place ----

// The first island from a record on; the end when there is none.
int32_t patch_t::next_island(int32_t at) {
    const int32_t count = known->count;
    int32_t found = known->nrec;
    for (int32_t page = page_of(at); page < count && found == known->nrec; ++page) {
        if (!known->pages[page].has_island || !look_at(page)) continue;
        each_poly_between(cont, std::max(at, starts[page]), starts[page + 1],
                          [&](const mat__cont_rec_t *poly, int32_t i) {
                              if (poly->e.poly.flags.is_island) found = i;
                              return found != i;
                          });
    }
    return found;
}

// Of those that stay.
int32_t patch_t::widest_island() {
    int32_t widest = -1;
    for (int32_t page = 0; page < known->count; ++page) {
        if (!known->pages[page].has_island || !look_at(page)) continue;
        each_poly_between(cont, starts[page], starts[page + 1], [&](const mat__cont_rec_t *poly, int32_t at) {
            if (!poly->e.poly.flags.is_island || is_taken(at)) return;
            if (widest < 0 || area_of(box_of(poly)) > area_of(box_of(cont + widest))) widest = at;
        });
    }
    return widest;
}

void patch_t::find_outlines() {
    const auto range_of = [&](int32_t i) {
        const mat__limits_t &box = box_of(near + islands[i]);
        return cells.range(box.x_min, box.y_min, box.x_max, box.y_max);
    };
    const mat__limits_t &area = near[1].e.lim.limits;
    const double n = double(islands.size()),
                 size = std::max(double(area.x_max) - area.x_min, double(area.y_max) - area.y_min);
    for (double side = std::max(size / std::sqrt(n), 1.0), places = INFINITY; places > 16 * n; side *= 2) {
        cells = {area, side};
        places = 0;
        for (int32_t i = 0; i < int32_t(islands.size()); ++i) {
            const auto r = range_of(i);
            places += double(r.x2 - r.x1 + 1) * (r.y2 - r.y1 + 1);
        }
    }
    in_cells.fill(cells, int32_t(islands.size()), range_of);
    for (const int32_t at : islands)
        outlines.emplace_back(near + at);
}

// Finds the new islands of holes that stay: of one that was cut out, or of the one around the operands, as far as they
// don't remain in it.
bool patch_t::adopt(int32_t from, int32_t to, bool at_home) {
    const int32_t n = int32_t(islands.size());
    if (from == to || (at_home && n == 1)) return true;
    if (!is_fine || n == 0) return false;  // without an island there are no holes: the contour is another one
    const auto give = [&](int32_t island, int32_t begin, int32_t end) {
        if (island < 0) is_fine = false;
        if (island == frame_island && at_home) return;
        if (!adopted.empty() && adopted.back().island == island && adopted.back().to == begin) {
            adopted.back().to = end;
        } else {
            adopted.push_back({island, begin, end});
        }
    };
    if (n == 1) {
        give(0, from, to);
        return true;
    }
    if (outlines.empty()) find_outlines();
    const auto is_free = [&](const mat__limits_t &box) {
        bool meets = false;
        cells.each(cells.range(box.x_min, box.y_min, box.x_max, box.y_max), [&](int32_t cell) {
            for (int32_t k = in_cells.first[cell]; k < in_cells.first[cell + 1] && !meets; ++k)
                meets = outlines[in_cells.in[k]].meets(to_extent(box));
        });
        return !meets;
    };
    const auto holder = [&](const mat__cont_rec_t *hole) {
        const mat__limits_t &own = box_of(hole);
        const int32_t cell = cells.row(own.y_min) * cells.nx + cells.column(own.x_min);
        int32_t found = at_home ? frame_island : -1;
        double least = INFINITY;
        for (int32_t k = in_cells.first[cell]; k < in_cells.first[cell + 1]; ++k) {
            const int32_t i = in_cells.in[k];
            const mat__limits_t &box = box_of(near + islands[i]);
            if (!box_holds(box, own) || area_of(box) >= least || !outlines[i].holds(hole[2].e.seg.ps)) continue;
            found = i;
            least = area_of(box);
        }
        return found;
    };
    const auto place = [&](const mat__cont_rec_t *hole, const mat__limits_t &box) {
        widen(last_box, box);
        if (last_island < 0 || !is_free(last_box)) last_island = holder(hole);
        last_box = box;
        return last_island;
    };
    for (int32_t page = page_of(from); from < to; ++page) {
        const int32_t end = std::min(to, starts[page + 1]);
        const mat__limits_t &box = known->pages[page].box;
        if (is_free(box)) {
            give(place(cont + from, box), from, end);
        } else if (!look_at(page)) {
            return false;
        } else {
            each_poly_between(cont, from, end, [&](const mat__cont_rec_t *hole, int32_t at) {
                give(place(hole, box_of(hole)), at, at + rec_count(hole));
            });
        }
        from = end;
    }
    return true;
}

void patch_t::add_far(int32_t from, int32_t to) {
    if (from >= to) return;
    for (int32_t page = page_of(from); from < to; ++page) {
        const int32_t end = std::min(to, starts[page + 1]);
        const bool whole = from == starts[page] && end == starts[page + 1] && end - from >= least_page;
        if (!whole) look_at(page);
        pieces.push_back({cont + from, end - from, whole ? page : -1});
        from = end;
    }
}

// An island of the engine's result, with its holes and those that it adopts.
void patch_t::add_near(int32_t island) {
    const int32_t own = island == frame_island ? rec_count(near + islands[island]) : 0;
    const int32_t from = islands[island] + own;
    const int32_t to = island + 1 < int32_t(islands.size()) ? islands[island + 1] : near->e.hdr.nrec;
    if (from < to) pieces.push_back({near + from, to - from, -1});
    const auto is_before = [](const adopted_t &holes, int32_t other) { return holes.island < other; };
    auto holes = std::lower_bound(adopted.begin(), adopted.end(), island, is_before);
    for (; holes != adopted.end() && holes->island == island; ++holes)
        add_far(holes->from, holes->to);
}

// Of the new ones.
int32_t patch_t::widest_new_island() const {
    int32_t widest = -1;
    for (int32_t i = 0; i < int32_t(islands.size()); ++i) {
        if (i == frame_island) continue;
        if (widest < 0 || area_of(box_of(near + islands[i])) > area_of(box_of(near + islands[widest]))) widest = i;
    }
    return widest;
}

// The widest one comes first: it lies in no other.
void patch_t::add_islands() {
    const int32_t widest = widest_new_island();
    if (widest >= 0) add_near(widest);
    for (int32_t i = 0; i < int32_t(islands.size()); ++i) {
        if (i != frame_island && i != widest) add_near(i);
    }
}

void patch_t::add_between(int32_t from, int32_t to) {
    auto place =
        std::lower_bound(places.begin(), places.end(), place_t{2 * int64_t{from} + 1, place_t::new_holes, 0, 0});
    int32_t at = from;
    for (; place != places.end() && place->key <= 2 * int64_t{to}; ++place) {
        add_far(at, place->from);
        at = std::max(at, place->to);
        if (place->what == place_t::new_holes) add_near(frame_island);
        if (place->what == place_t::new_islands) add_islands();
    }
    add_far(at, to);
}

bool patch_t::close(mat_cont_holder &result, const mat_known_loan *all, int32_t prec_b) {
    near = result;
    if (intersects) {  // nothing else is left, if it lies where it did
        for (int32_t page = 0; page < known->count; ++page)
            look_at(page);
        if (is_fine && all) all->add(result, prec_b, false);
        return is_fine;
    }
    islands.clear();
    outlines.clear();
    adopted.clear();
    places.clear();
    pieces.clear();
    frame_island = -1;
    each_poly(near, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (!poly->e.poly.flags.is_island) return;
        const mat__limits_t &box = box_of(poly);
        if (home >= 0 && box_holds(box, frame) && box_holds(frame, box)) frame_island = int32_t(islands.size());
        islands.push_back(at);
    });
    if (home >= 0 && (frame_island < 0 || near[islands[frame_island]].e.poly.nedge != 4)) return false;

    std::sort(polys.begin(), polys.end());
    int32_t first_island = known->nrec;
    const auto adopt_holes = [&](int32_t island) {
        last_island = -1;
        int32_t from = island + rec_count(cont + island);
        const int32_t to = next_island(from);
        auto next = std::lower_bound(polys.begin(), polys.end(), from);
        for (; next != polys.end() && *next < to; ++next) {
            if (!adopt(from, *next, island == home)) return false;
            from = *next + rec_count(cont + *next);
        }
        return adopt(from, to, island == home);
    };
    for (const int32_t at : polys) {
        places.push_back({2 * int64_t{at} + 1, place_t::nothing, at, at + rec_count(cont + at)});
        if (!cont[at].e.poly.flags.is_island) continue;
        first_island = std::min(first_island, at);
        if (!adopt_holes(at)) return false;
    }
    if (home >= 0) {
        if (!adopt_holes(home)) return false;
        // Where a hole was cut out, so that neighbours stay on one page.
        const int32_t from = home + rec_count(cont + home), to = next_island(from);
        const auto hole = std::lower_bound(polys.begin(), polys.end(), from);
        const int32_t at = hole != polys.end() && *hole < to ? *hole : to;
        places.push_back({2 * int64_t{at}, place_t::new_holes, at, at});
    }
    std::stable_sort(adopted.begin(), adopted.end(),
                     [](const adopted_t &a, const adopted_t &b) { return a.island < b.island; });
    for (const adopted_t &holes : adopted)
        places.push_back({2 * int64_t{holes.from} + 1, place_t::nothing, holes.from, holes.to});
    const int32_t nrec = known->nrec;
    // The first island has to be an outer one, and the widest is.
    const int32_t widest_new = widest_new_island();
    if (widest_new >= 0 && box_holds(box_of(near + islands[widest_new]), box_of(cont + 2))) first_island = 2;
    places.push_back(
        {2 * int64_t{first_island} + (first_island < nrec), place_t::new_islands, first_island, first_island});
    std::sort(places.begin(), places.end());

    const int32_t widest = first_island == 2 ? widest_island() : -1;
    if (widest >= 0 &&
        (widest_new < 0 || area_of(box_of(cont + widest)) > area_of(box_of(near + islands[widest_new])))) {
        const int32_t end = next_island(widest + rec_count(cont + widest));
        add_between(widest, end);
        add_between(2, widest);
        add_between(end, nrec);
    } else {
        add_between(2, nrec);
    }
    return is_fine && write(result, all, prec_b);
}

bool patch_t::write(mat_cont_holder &result, const mat_known_loan *all, int32_t prec_b) const {
    int64_t nrec = 2;
    for (const piece_t &piece : pieces)
        nrec += piece.count;
    mat_cont_holder whole(mat_cop_new_cont(nrec));
    mat_known *made = all ? all->begin(nrec, int64_t(2 * pieces.size()) + 1, known) : nullptr;
    mat_known none, &next = made ? *made : none;
    mat__cont_rec_t *to = whole + 2, *done = to;
    for (const piece_t &piece : pieces) {
        if (piece.page < 0) {
            to = std::copy_n(piece.from, piece.count, to);
            continue;
        }
        next.add(done, int32_t(to - done));
        const mat_known_page &page = known->pages[piece.page];
        if (!(mat_copy_printed(piece.from, piece.count, to) == page.print)) return false;
        next.add(page);
        done = to += piece.count;
    }
    next.add(done, int32_t(to - done));
    whole[1].e.lim.limits = next.box;
    if (made) all->end(next, whole, prec_b);
    result.reset(whole.release());
    return true;
}

}  // namespace

int32_t mat_cop_patch(const mat__cop_shape_t *cont_op, int32_t count, mat__cont_rec_t **res_cont_p,
                      const mat__cop_setup_t *setup, bool splits_arcs, mat_cop_engine_t *engine) {
    const auto is_cont = [](const mat__shape_t &shape) {
        return shape.type == MAT_SHAPE_CONT && IS_PTR(shape.s.cont) && IS_CONT_OR_POLY(shape.s.cont);
    };
    if (!is_cont(cont_op[0].shape) || setup->cb || setup->first_op > 1 || setup->last_op < count) return -1;
    // Two are joined or intersected the same either way round.
    const bool swaps = count == 2 && cont_op[1].op != MAT_COP_OP_DIFF && is_cont(cont_op[1].shape) &&
                       rec_count(cont_op[1].shape.s.cont) > rec_count(cont_op[0].shape.s.cont);
    const mat__cont_rec_t *cont = cont_op[swaps].shape.s.cont;
    if (!IS_CONT(cont) || cont->e.hdr.nrec < MAT_LEAST_KNOWN) return -1;

    const mat_known_loan all;
    mat_known *like[mat_known_loan::most];
    const int32_t n = all.find(cont->e.hdr.nrec, like);
    if (n == 0) return -1;
    mat_vector<mat__cop_shape_t> ops(cont_op, cont_op + count);
    if (swaps) std::swap(ops[0].shape, ops[1].shape);
    patch_t patch;
    const int32_t flat = std::max(setup->prec_b, 1);
    if (!patch.load(ops.data(), count, flat)) return -1;
    for (int32_t i = 0; i < n; ++i) {
        mat_known &known = *like[i];
        if (known.flat < flat || !patch.cut(known)) continue;
        ops[0].shape.s.cont = patch.inner;
        mat_cont_holder result;
        const int32_t status = engine(ops.data(), count, &result, setup, splits_arcs);
        if (status == 21998) return -1;  // not for want of memory: all together may do better
        TRY(status);
        all.use(known, cont);
        const bool splits = splits_arcs && known.has_wide_arc;  // all over the contour
        if (!patch.close(result, splits ? nullptr : &all, setup->prec_b)) continue;
        if (splits) {
            uint8_t was_split;
            TRY(mat__cont_split_curve(&result, &was_split));
            all.add(result, setup->prec_b, true);
        }
        *res_cont_p = result.release();
        return 0;
    }
    return -1;
}
