// Tells polygons that pass through a boolean operation untouched.
//
//     +--------------------------+     A trace meets a plane of many holes: only those in cells that the trace or the
//     |  o   o   o   o   o   o   |     outline touches (x) have to go through the engine. The others have to be what the
//     |  o   x===x===x   o   o   |     engine would make of them: simple polygons, clear of their neighbours, whose inside
//     |  o   o   o   o   o   o   |     and outside differ.
//     +--------------------------+
//
// Every test errs to one side: what is not plainly clear goes through the engine.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/far_polys.h"

#include "boolean/clear_edges.h"

using namespace mat_clear;

namespace {

constexpr int32_t least_polys = 200;  // below this the engine is fast enough
constexpr int32_t most_edges = 40;    // of a polygon that may pass: its edges are compared with each other
constexpr int32_t most_cells = 16;    // under its box
constexpr int32_t most_in_cell = 24;

struct small_t {
    int32_t at;
    bool clockwise, passes;
    extent_t box, slanted;  // the slanted one is empty until somebody needs it
    mat_area_cells::range_t cells;
};

// A polygon's limits in axes turned by 45 degrees.
extent_t slanted_box(const mat__cont_rec_t *poly) {
    constexpr double half = 0.70710678118654752;
    extent_t box;
    const auto add = [&](vec_t p) { box.add(vec_t{(p.x + p.y) * half, (p.y - p.x) * half}); };
    for (int32_t i = 0; i < poly->e.poly.nedge; ++i) {
        edge_t e;
        const bool fine = load_edge(poly[2 + i], end_of(poly, i), 0, e);
        add(e.a);
        if (!fine) {
            for (const double x : {e.box.x_min, e.box.x_max}) {
                add({x, e.box.y_min});
                add({x, e.box.y_max});
            }
        }
        if (!e.turn) continue;
        for (const vec_t way : {vec_t{half, half}, {half, -half}, {-half, half}, {-half, -half}}) {
            const vec_t top = e.c + way * e.r;
            if (cross(e.b - e.a, top - e.a) * -e.turn > 0) add(top);
        }
    }
    return box;
}

// Whether one side of the recorded limits is right: exactly at a vertex, within a unit at an arc.
bool side_is(int32_t side, double reached, double vertices) {
    return side == reached || (reached != vertices && std::fabs(side - reached) <= 1);
}

// Whether the engine would leave a polygon as it is, if nothing else came near.
bool is_final(const mat__cont_rec_t *poly, double flat, edge_t *edges, small_t &small) {
    const int32_t n = poly->e.poly.nedge;
    extent_t vertices;
    bool fine = n >= 2 && poly[1].flags.type == MAT_CONT_TYPE_LIM;
    double area = 0;         // within the chords
    double out = 0, in = 0;  // at most added and taken away by arcs
    for (int32_t i = 0; i < n; ++i) {
        const mat__point_t &end = end_of(poly, i);
        edge_t &e = edges[i];
        fine &= load_edge(poly[2 + i], end, flat, e) && same_point(poly[2 + i].e.seg.pe, end);
        small.box.add(e.box);
        vertices.add(e.a);
        area -= cross(e.a - edges[0].a, e.b - edges[0].a) / 2;
        if (!e.turn || !fine) continue;
        (e.turn < 0 ? out : in) += e.wide * e.chord_2 / (5 * e.r);
    }
    if (!fine) return false;
    if (area - in <= 1 && area + out >= -1) {  // rarely that close: the arcs have a say
        for (int32_t i = 0; i < n; ++i) {
            const edge_t &e = edges[i];
            if (!e.turn) continue;
            const double cap = std::sqrt(e.chord_2) * (e.r - std::sqrt(std::max(0.0, e.length_2 - e.chord_2 / 4)));
            area -= e.turn * 0.72 * cap;
        }
        if (std::fabs(area) < 0.1 * (in + out) + 1) return false;
    }
    small.clockwise = area > 0;

    const mat__limits_t &lim = poly[1].e.lim.limits;
    const extent_t &box = small.box;
    const int32_t top = poly->e.poly.ntop;
    const bool right_records =
        side_is(lim.x_min, box.x_min, vertices.x_min) && side_is(lim.x_max, box.x_max, vertices.x_max) &&
        side_is(lim.y_min, box.y_min, vertices.y_min) && side_is(lim.y_max, box.y_max, vertices.y_max) &&
        poly->e.poly.ytop == lim.y_max && top >= 0 && top < n && edges[top].box.y_max >= lim.y_max - 1.0;
    if (!right_records || box.x_max - box.x_min < 2 * apart || box.y_max - box.y_min < 2 * apart) return false;

    if (n == 2 && edges[0].turn && edges[0].turn == edges[1].turn && length(edges[0].c - edges[1].c) < 0.5) return true;
    for (int32_t i = 0; i < n; ++i) {
        for (int32_t j = i + 1; j < n; ++j) {
            if (!are_clear(edges[i], edges[j], j == i + 1, i == 0 && j == n - 1)) return false;
        }
    }
    return true;
}

// The polygons of a contour in plain order; false when other records lie between them.
bool list_polys(const mat__cont_rec_t *cont, mat_vector<int32_t> &polys) {
    const int32_t n = cont->e.hdr.nrec;
    for (int32_t i = 2; i < n;) {
        if (is_deleted_rec(cont[i])) {
            ++i;
            continue;
        }
        if (!is_poly_rec(cont[i])) return false;
        const int32_t nedge = cont[i].e.poly.nedge;
        if (nedge < 1 || nedge > n - i - 2) return false;
        polys.push_back(i);
        i += nedge + 2;
    }
    return true;
}

class finder {
public:
    finder(const mat__cont_rec_t *first, const mat_area_cells &over, double flat_arc)
        : cont(first), cells(over), flat(flat_arc), margin(clear + flat_arc), taken(size_t(over.nx) * over.ny, 0) {}

    void take(const extent_t &box) {
        cells.each(range(box, margin), [&](int32_t i) { taken[i] = 1; });
    }
    bool add(int32_t at);
    void find(mat_vector<mat_far_polys::poly_t> &kept, mat_vector<int32_t> &dropped);

private:
    const mat__cont_rec_t *cont;
    const mat_area_cells &cells;
    double flat, margin;        // an arc that becomes its chord moves by less than `flat`
    mat_vector<uint8_t> taken;  // by other operands, or by the outline of a large polygon
    mat_vector<int32_t> large;
    mat_vector<small_t> small;
    int64_t steps = 0;
    edge_t edges[most_edges], other_edges[most_edges];

    mat_area_cells::range_t range(const extent_t &box, double d) const {
        return cells.range(box.x_min - d, box.y_min - d, box.x_max + d, box.y_max + d);
    }
    void part_neighbours();
    bool keep_clear(const small_t &s, const small_t &t);
    bool is_free(const small_t &s) const {
        bool all = true;
        cells.each(s.cells, [&](int32_t i) { all &= !taken[i]; });
        return all;
    }
    bool trace(const mat__cont_rec_t &edge);
};

// Takes the cells along an edge of a large polygon.
bool finder::trace(const mat__cont_rec_t &edge) {
    const vec_t a = to_vec(edge.e.seg.ps), b = to_vec(edge.e.seg.pe);
    const mat__curve_t &arc = edge.e.curve;
    const bool is_arc = edge.flags.type == MAT_CONT_TYPE_CURVE;
    double way = length(b - a), r = 0, from = 0, sweep = 0;
    if (is_arc) {
        const vec_t p = a - to_vec(arc.pc), q = b - to_vec(arc.pc);
        r = (length(p) + length(q)) / 2;
        if (std::fabs(length(p) - length(q)) > 4) return false;
        from = std::atan2(p.y, p.x);
        sweep = std::atan2(cross(p, q), dot(p, q)) * (arc.flags.cw ? -1 : 1);
        if (sweep <= 1e-9) sweep += 2 * MAT_PI;
        way = sweep * r;
        if (arc.flags.cw) sweep = -sweep;
    }
    const double parts = std::floor(way / cells.side) + 1;
    steps += int64_t(parts);
    if (steps > 40 * int64_t(taken.size()) + 100000) return false;
    const auto at = [&](double k) {
        if (!is_arc) return a + (b - a) * (k / parts);
        const double angle = from + sweep * (k / parts);
        return to_vec(arc.pc) + vec_t{std::cos(angle), std::sin(angle)} * r;
    };
    vec_t before = at(0);
    for (double k = 1; k <= parts; ++k) {
        const vec_t next = at(k);
        extent_t box;
        box.add(before, is_arc ? std::min(r, way / parts / 2) : 0);
        box.add(next, is_arc ? std::min(r, way / parts / 2) : 0);
        take(box);
        before = next;
    }
    return true;
}

bool finder::add(int32_t at) {
    const mat__cont_rec_t *poly = cont + at;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        if (!is_edge_rec(edge)) return false;
    }
    if (poly->e.poly.nedge <= most_edges) {
        small_t s{at, false, false, {}, {}, {}};
        s.passes = is_final(poly, flat, edges, s);
        const auto &r = s.cells = range(s.box, margin / 2);
        if (int64_t{r.x2 - r.x1 + 1} * (r.y2 - r.y1 + 1) <= most_cells) {
            small.push_back(s);
            return true;
        }
    }
    large.push_back(at);
    const mat__cont_rec_t *last = poly + 1 + poly->e.poly.nedge;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        if (!same_point(last->e.seg.pe, edge.e.seg.ps) || !trace(edge)) return false;
        last = &edge;
    }
    return true;
}

// Whether two polygons lie beside each other though their boxes meet, by all pairs of their edges.
bool finder::keep_clear(const small_t &s, const small_t &t) {
    const auto holds = [](const extent_t &a, const extent_t &b) {
        return a.x_min <= b.x_min && a.y_min <= b.y_min && a.x_max >= b.x_max && a.y_max >= b.y_max;
    };
    if (holds(s.box, t.box) || holds(t.box, s.box)) return false;
    const int32_t n = cont[s.at].e.poly.nedge, m = cont[t.at].e.poly.nedge;
    for (int32_t i = 0; i < n; ++i) {
        if (!load_edge(cont[s.at + 2 + i], end_of(cont + s.at, i), flat, edges[i])) return false;
    }
    for (int32_t j = 0; j < m; ++j) {
        const edge_t &f = other_edges[j];
        if (!load_edge(cont[t.at + 2 + j], end_of(cont + t.at, j), flat, other_edges[j])) return false;
        for (int32_t i = 0; i < n; ++i) {
            if (may_flatten(edges[i], f, flat) || !are_clear(edges[i], f, false, false)) return false;
        }
    }
    return true;
}

// Small polygons that are not plainly clear of each other go through the engine.
void finder::part_neighbours() {
    const auto slanted = [&](small_t &s) -> const extent_t & {
        if (s.slanted.x_min > s.slanted.x_max) s.slanted = slanted_box(cont + s.at);
        return s.slanted;
    };
    mat_cell_lists lists;
    lists.fill(cells, int32_t(small.size()), [&](int32_t k) { return small[k].cells; });
    const auto &[first, in] = lists;
    for (size_t i = 0; i + 1 < first.size(); ++i) {
        const bool crowded = first[i + 1] - first[i] > most_in_cell;
        for (int32_t k = first[i]; k < first[i + 1]; ++k) {
            small_t &s = small[in[k]];
            if (crowded) s.passes = false;
            for (int32_t m = k + 1; m < first[i + 1] && !crowded; ++m) {
                small_t &t = small[in[m]];
                if ((s.passes || t.passes) && s.box.near(t.box, margin) && slanted(s).near(slanted(t), margin) &&
                    !keep_clear(s, t))
                    s.passes = t.passes = false;
            }
        }
    }
}

void finder::find(mat_vector<mat_far_polys::poly_t> &kept, mat_vector<int32_t> &dropped) {
    part_neighbours();
    // Free cells side by side lie in the same large polygons.
    constexpr int32_t unknown = INT32_MIN;
    mat_vector<int32_t> winding(taken.size(), unknown), path;
    for (const small_t &s : small) {
        if (!s.passes || !is_free(s)) continue;
        const int32_t start = cells.row(s.box.y_min) * cells.nx + cells.column(s.box.x_min);
        if (winding[start] == unknown) {
            winding[start] = 0;
            for (const int32_t at : large)
                winding[start] += winding_of(edges_of(cont + at), cont[s.at + 2].e.seg.ps);
            path.assign(1, start);
            while (!path.empty()) {
                const int32_t i = path.back(), x = i % cells.nx, y = i / cells.nx;
                path.pop_back();
                const auto go = [&](bool inside, int32_t next) {
                    if (!inside || taken[next] || winding[next] != unknown) return;
                    winding[next] = winding[start];
                    path.push_back(next);
                };
                go(x > 0, i - 1);
                go(x + 1 < cells.nx, i + 1);
                go(y > 0, i - cells.nx);
                go(y + 1 < cells.ny, i + cells.nx);
            }
        }
        const int32_t outside = winding[start], inside = outside + (s.clockwise ? 1 : -1);
        if ((inside > 0) != (outside > 0))
            kept.push_back({s.at, inside > 0});
        else
            dropped.push_back(s.at);
    }
}

void copy_poly(const mat__cont_rec_t *poly, mat__cont_rec_t *to, bool island) {
    const int32_t n = poly->e.poly.nedge;
    to[0] = to[1] = {};
    to[0].flags.type = MAT_CONT_TYPE_POLY;
    to[0].e.poly.nedge = n;
    to[0].e.poly.nalloc = n + 2;
    to[0].e.poly.ntop = poly->e.poly.ntop;
    to[0].e.poly.ytop = poly->e.poly.ytop;
    to[0].e.poly.next_isl = -1;
    to[0].e.poly.flags = {island, 1, 0};
    to[1].flags.type = MAT_CONT_TYPE_LIM;
    to[1].e.lim.limits = poly[1].e.lim.limits;
    for (int32_t i = 2; i < n + 2; ++i) {
        const mat__curve_t &c = poly[i].e.curve;
        to[i] = poly[i].flags.type == MAT_CONT_TYPE_SEG ? seg_rec(c.ps, c.pe) : curve_rec(c.ps, c.pe, c.pc, c.flags.cw);
    }
}

}  // namespace

mat__cont_rec_t *mat_cop_new_cont(int64_t nrec) {
    if (nrec > INT32_MAX) throw std::bad_alloc();
    auto *cont = static_cast<mat__cont_rec_t *>(
        vez__mem_malloc(size_t(nrec) * sizeof(mat__cont_rec_t), 1, MAT_MODULE, __LINE__));
    if (!IS_PTR(cont)) throw std::bad_alloc();
    cont[0] = cont[1] = {};
    cont[0].e.hdr.nrec = cont[0].e.hdr.nalloc = int32_t(nrec);
    cont[0].e.hdr.h_ind_id = -1;
    cont[1].flags.type = MAT_CONT_TYPE_LIM;
    cont[1].e.lim.limits = MAT_NO_LIMITS;
    return cont;
}

// What is left for the engine.
static void fill_rest(const mat__cont_rec_t *cont, const mat_vector<int32_t> &polys, mat_far_polys &far) {
    int64_t nrec = 2;
    for (const int32_t at : polys)
        nrec += rec_count(cont + at);
    far.rest.reset(mat_cop_new_cont(nrec));
    mat__cont_rec_t *to = far.rest + 2;
    for (const int32_t at : polys)
        to = std::copy_n(cont + at, rec_count(cont + at), to);
}

// Of what an operand is to be cut down to, nothing else matters, whatever the polygons are like.
static bool drop_beyond(const mat__cont_rec_t *cont, const mat_vector<int32_t> &polys, const extent_t &window,
                        mat_far_polys &far) {
    mat_vector<int32_t> left;
    for (const int32_t at : polys) {
        if (box_of_records(cont + at, rec_count(cont + at)).near(window, clear)) left.push_back(at);
    }
    if (left.size() > polys.size() - polys.size() / 4) return false;
    fill_rest(cont, left, far);
    return true;
}

bool mat_cop_find_far(const mat__cop_shape_t *ops, int32_t count, const mat__cop_setup_t *setup, mat_far_polys &far) {
    const mat__cont_rec_t *cont = ops[0].shape.s.cont;
    if (ops[0].shape.type != MAT_SHAPE_CONT || !IS_PTR(cont) || !IS_CONT(cont)) return false;
    if (cont->e.hdr.nrec < 4 * least_polys || setup->cb || setup->first_op > 1 || setup->last_op < count) return false;
    mat_vector<int32_t> polys;
    if (!list_polys(cont, polys) || int32_t(polys.size()) < least_polys) return false;

    // Limits that are out of date only make cells that serve badly.
    const mat__limits_t &lim = cont[1].e.lim.limits;
    if (cont[1].flags.type != MAT_CONT_TYPE_LIM || lim.x_min >= lim.x_max || lim.y_min >= lim.y_max) return false;
    const extent_t all{double(lim.x_min), double(lim.y_min), double(lim.x_max), double(lim.y_max)};
    const double wide = all.x_max - all.x_min, high = all.y_max - all.y_min, n = double(polys.size());
    far.cells = {lim, std::max({std::sqrt(wide * high / n), std::max(wide, high) / n, 1.0})};
    const mat_area_cells &cells = far.cells;

    finder find(cont, cells, std::max(setup->prec_b, 1));
    double covered = 0;
    for (int32_t i = 1; i < count; ++i) {
        extent_t box;
        bool known = true;
        const bool has_area = box_of_operand(ops[i].shape, box, known);
        if (!known || ops[i].op < MAT_COP_OP_UNION || ops[i].op > MAT_COP_OP_DIFF) return false;
        if (!has_area) continue;
        if (ops[i].op == MAT_COP_OP_INTERSECT) return drop_beyond(cont, polys, box, far);
        if (box.x_min > box.x_max) continue;
        const double over_x = std::min(box.x_max, all.x_max) - std::max(box.x_min, all.x_min);
        const double over_y = std::min(box.y_max, all.y_max) - std::max(box.y_min, all.y_min);
        covered += std::max(over_x + cells.side, 0.0) * std::max(over_y + cells.side, 0.0);
        if (covered > wide * high / 2) return false;
        find.take(box);
    }
    for (const int32_t at : polys) {
        if (!find.add(at)) return false;
    }
    mat_vector<int32_t> dropped;
    find.find(far.kept, dropped);
    if (far.kept.size() + dropped.size() < polys.size() / 4) return false;

    mat_vector<int32_t> left;
    size_t k = 0, d = 0;
    for (const int32_t at : polys) {
        if (k < far.kept.size() && far.kept[k].at == at) {
            ++k;
        } else if (d < dropped.size() && dropped[d] == at) {
            ++d;
        } else {
            left.push_back(at);
        }
    }
    fill_rest(cont, left, far);
    return true;
}

bool mat_cop_add_far(const mat__cont_rec_t *first, const mat_far_polys &far, mat_cont_holder &result) {
    if (far.kept.empty()) return true;
    const mat__cont_rec_t *near = result;
    mat_vector<int32_t> islands;
    int32_t widest = -1;
    const auto box = [&](int32_t island) -> const mat__limits_t & { return near[islands[island] + 1].e.lim.limits; };
    const auto size = [&](int32_t island) {
        const mat__limits_t &b = box(island);
        return (double(b.x_max) - b.x_min) * (double(b.y_max) - b.y_min);
    };
    each_poly(near, [&](const mat__cont_rec_t *poly, int32_t at) {
        if (!poly->e.poly.flags.is_island) return;
        islands.push_back(at);
        if (const int32_t last = int32_t(islands.size()) - 1; widest < 0 || size(last) > size(widest)) widest = last;
    });

    // A hole belongs to the innermost island around it: mostly the widest one, where no other is about.
    const mat_area_cells &cells = far.cells;
    mat_vector<uint8_t> others(size_t(cells.nx) * cells.ny, 0);
    int64_t steps = 0;
    constexpr int64_t most_steps = 4000000;
    for (int32_t i = 0; i < int32_t(islands.size()); ++i) {
        if (i == widest) continue;
        const auto r = cells.range(box(i).x_min, box(i).y_min, box(i).x_max, box(i).y_max);
        steps += int64_t{r.x2 - r.x1 + 1} * (r.y2 - r.y1 + 1);
        if (steps > most_steps) return false;
        cells.each(r, [&](int32_t c) { others[c] = 1; });
    }
    const auto island_around = [&](int32_t at) {
        const mat__limits_t &own = first[at + 1].e.lim.limits;
        if (widest < 0) return -1;
        if (!others[cells.row(own.y_min) * cells.nx + cells.column(own.x_min)]) {
            return box_holds(box(widest), own) ? widest : -1;
        }
        int32_t best = -1;
        for (int32_t i = 0; i < int32_t(islands.size()); ++i) {
            if (!box_holds(box(i), own) || (best >= 0 && size(i) >= size(best))) continue;
            const mat__cont_rec_t *island = near + islands[i];
            steps += island->e.poly.nedge;
            if (steps > most_steps) return -1;
            if (winding_of(edges_of(island), first[at + 2].e.seg.ps) > 0) best = i;
        }
        steps += int64_t(islands.size());
        return best;
    };

    mat_vector<int32_t> next(far.kept.size(), -1), holes(islands.size(), -1);
    int64_t nrec = near->e.hdr.nrec;
    for (int32_t k = int32_t(far.kept.size()); k-- > 0;) {
        nrec += rec_count(first + far.kept[k].at);
        if (far.kept[k].island) continue;
        const int32_t island = island_around(far.kept[k].at);
        if (island < 0) return false;
        next[k] = holes[island];
        holes[island] = k;
    }

    mat_cont_holder whole(mat_cop_new_cont(nrec));
    mat__cont_rec_t *to = whole + 2;
    whole[1].e.lim.limits = near[1].e.lim.limits;
    const auto add = [&](const mat_far_polys::poly_t &poly) {
        copy_poly(first + poly.at, to, poly.island);
        to += rec_count(to);
    };
    for (size_t i = 0; i < islands.size(); ++i) {
        const int32_t end = i + 1 < islands.size() ? islands[i + 1] : near->e.hdr.nrec;
        to = std::copy(near + islands[i], near + end, to);
        for (int32_t k = holes[i]; k >= 0; k = next[k])
            add(far.kept[k]);
    }
    for (const auto &poly : far.kept) {
        if (!poly.island) continue;
        widen(whole[1].e.lim.limits, first[poly.at + 1].e.lim.limits);
        add(poly);
    }
    result.reset(whole.release());
    return true;
}
