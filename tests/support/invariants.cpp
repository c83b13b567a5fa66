#include "support/invariants.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <sstream>
#include <vector>

#include "contour/poly/poly_internal.h"
#include "kernel/base/records.h"
#include "mat/trans.h"
#include "vez/midlevel.h"

namespace test {
namespace {

constexpr int32_t NEAR = 2;  // units by which a box or a top may miss what it was rounded from

// Collects the faults of one contour; each line says where.
struct checker_t {
    std::ostringstream faults;
    uint32_t allowed;
    int32_t at = 0;  // the record that is looked at

    template <class... Words>
    bool demand(bool holds, const Words &...words) {
        if (holds) return true;
        faults << "record " << at << ": ";
        (faults << ... << words) << '\n';
        return false;
    }
    bool allows(allowed_t what) const { return (allowed & what) != 0; }
};

std::string text(const mat__limits_t &box) {
    std::ostringstream out;
    out << '(' << box.x_min << ' ' << box.y_min << ' ' << box.x_max << ' ' << box.y_max << ')';
    return out.str();
}

// An arc has two boxes: about its centre as stored, and about the one that lies equally far from both ends. On a large
// arc they differ by some units; its limits may be taken from either.
struct boxes_t {
    mat__limits_t stored = MAT_NO_LIMITS, rounded = MAT_NO_LIMITS;
};

void widen(boxes_t &boxes, const mat__cont_rec_t &edge) {
    mat__limits_t box = MAT_NO_LIMITS;
    mat__trans_edge_limits(&edge, &box);
    widen(boxes.stored, box);
    if (edge.flags.type == MAT_CONT_TYPE_CURVE) {
        mat__cont_rec_t copy = edge;
        mat_poly_edge_limits(&copy, true, box);
    }
    widen(boxes.rounded, box);
}

// Whether a box holds what it is the box of, and no more.
void check_box(checker_t &is, const mat__limits_t &box, const boxes_t &content, int64_t near) {
    const auto &[a, b] = content;
    const int64_t least =
        std::min({std::max(a.x_min, b.x_min) - int64_t{box.x_min}, std::max(a.y_min, b.y_min) - int64_t{box.y_min},
                  int64_t{box.x_max} - std::min(a.x_max, b.x_max), int64_t{box.y_max} - std::min(a.y_max, b.y_max)});
    const int64_t most =
        std::max({std::min(a.x_min, b.x_min) - int64_t{box.x_min}, std::min(a.y_min, b.y_min) - int64_t{box.y_min},
                  int64_t{box.x_max} - std::max(a.x_max, b.x_max), int64_t{box.y_max} - std::max(a.y_max, b.y_max)});
    is.demand(least >= -near, "limits ", text(box), " don't hold ", text(a));
    is.demand(most <= near || is.allows(WIDE_LIMITS), "limits ", text(box), " wider than ", text(a));
}

// Twice the area between an edge and the x axis, and the area that an arc bulges out over its chord. Clockwise is above
// 0.
long double area_of(const mat__cont_rec_t *poly) {
    long double sum = 0;
    for (const mat__cont_rec_t &edge : edges_of(poly)) {
        const auto [ps, pe] = edge.e.seg;
        sum += (static_cast<long double>(pe.x) - ps.x) * (static_cast<long double>(pe.y) + ps.y) / 2;
        if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
        const mat__curve_t &c = edge.e.curve;
        const double r = (point_dist(c.ps, c.pc) + point_dist(c.pe, c.pc)) / 2;
        double sweep = std::atan2(double(c.ps.y) - c.pc.y, double(c.ps.x) - c.pc.x) -
                       std::atan2(double(c.pe.y) - c.pc.y, double(c.pe.x) - c.pc.x);
        if (!c.flags.cw) sweep = -sweep;
        if (sweep <= 0) sweep += 2 * MAT_PI;
        const double bulge = r * r * (sweep - std::sin(sweep)) / 2;
        sum += c.flags.cw ? bulge : -bulge;
    }
    return sum;
}

void check_edges(checker_t &is, const mat__cont_rec_t *poly) {
    const auto edges = edges_of(poly);
    const mat__cont_rec_t *last = edges.end() - 1;
    for (const mat__cont_rec_t &edge : edges) {
        ++is.at;
        if (!is.demand(is_edge_rec(edge), "type ", edge.flags.type, " among the edges")) return;
        const mat__point_t end = last->e.seg.pe;
        const mat__point_t start = edge.e.seg.ps;
        is.demand(same_point(end, start), "starts at ", start.x, ',', start.y, " but the edge before ends at ", end.x,
                  ',', end.y);
        last = &edge;
        if (edge.flags.type != MAT_CONT_TYPE_CURVE) continue;
        const double rs = point_dist(edge.e.curve.ps, edge.e.curve.pc);
        const double re = point_dist(edge.e.curve.pe, edge.e.curve.pc);
        is.demand(std::fabs(rs - re) <= 4, "the arc's ends lie ", rs, " and ", re, " from its centre");
    }
}

void check_top(checker_t &is, const mat__cont_rec_t *poly) {
    const auto &p = poly->e.poly;
    if (is.allows(OLD_TOP) || !is.demand(p.ntop >= 0 && p.ntop < p.nedge, "top edge ", p.ntop, " of ", p.nedge)) return;
    const int32_t top = poly[1].e.lim.limits.y_max;
    boxes_t edge;
    widen(edge, poly[2 + p.ntop]);
    const int32_t reached = std::clamp(p.ytop, std::min(edge.stored.y_max, edge.rounded.y_max),
                                       std::max(edge.stored.y_max, edge.rounded.y_max));
    is.demand(is.allows(WIDE_LIMITS) || std::abs(int64_t{top} - p.ytop) <= NEAR, "ytop ", p.ytop, " under a box up to ",
              top);
    is.demand(std::abs(int64_t{reached} - p.ytop) <= NEAR, "top edge ", p.ntop, " reaches ", reached, ", not ", p.ytop);
}

// False when the records can't be walked over.
bool check_poly(checker_t &is, const mat__cont_rec_t *poly, int32_t capacity) {
    const auto &p = poly->e.poly;
    if (!is.demand(capacity >= 2 && p.nedge >= 1 && p.nedge <= capacity - 2, p.nedge, " edges in ", capacity,
                   " records"))
        return false;
    if (!is.demand(poly[1].flags.type == MAT_CONT_TYPE_LIM, "no limits behind the polygon")) return false;
    is.demand(p.flags.is_checked, "not checked");

    const int32_t at = is.at++;
    check_edges(is, poly);
    is.at = at;
    boxes_t content;
    for (const mat__cont_rec_t &edge : edges_of(poly))
        widen(content, edge);
    check_box(is, poly[1].e.lim.limits, content, NEAR);
    check_top(is, poly);

    const long double area = area_of(poly);
    const mat__limits_t &box = content.stored;
    const double size = double(box.x_max) - box.x_min + box.y_max - box.y_min;
    const bool flat = std::fabs(area) <= NEAR * size;  // no direction to speak of
    is.demand(flat || is.allows(ANY_DIRECTION) || (area > 0) == p.flags.is_island,
              p.flags.is_island ? "island" : "hole", " of area ", static_cast<double>(area));
    return true;
}

struct poly_t {
    const mat__cont_rec_t *rec;
    int32_t at;
    bool island() const { return rec->e.poly.flags.is_island; }
    const mat__limits_t &box() const { return rec[1].e.lim.limits; }
};

// Islands chained from record 2 on, each followed by its holes.
void check_order(checker_t &is, const std::vector<poly_t> &polys) {
    is.at = 2;
    if (!is.demand(!polys.empty() && polys[0].at == 2 && polys[0].island(),
                   "no island at the head of inherited order")) {
        return;
    }
    const poly_t *island = nullptr;
    for (const poly_t &poly : polys) {
        is.at = poly.at;
        if (!poly.island()) {
            is.demand(is.allows(STRAY_HOLES) || boxes_meet(poly.box(), island->box()), "hole outside its island");
            continue;
        }
        if (island) {
            is.demand(island->rec->e.poly.next_isl == poly.at, "the island before names ", island->rec->e.poly.next_isl,
                      " as the next one");
        }
        island = &poly;
    }
    is.at = island->at;
    is.demand(island->rec->e.poly.next_isl == -1, "last island names ", island->rec->e.poly.next_isl,
              " as the next one");
}

// The index knows every hole of the first island under the cells of its box, and nothing else.
void check_index(checker_t &is, const mat__cont_rec_t *cont, const std::vector<poly_t> &polys) {
    const int32_t id = cont->e.hdr.h_ind_id;
    is.at = 0;
    if (id == -1 || !is.demand(cont->e.hdr.flags.is_inh, "hole index without inherited order")) return;
    if (!is.demand(vez__2d_legal_id(id), "no cell table ", id)) return;

    vez__sort_ind_list_t keys = {};
    vez__sort_ind_list_construct(&keys, 10, 100);
    const auto first_hole = polys.begin() + !polys.empty();
    const auto holes_end = std::find_if(first_hole, polys.end(), [](auto &p) { return p.island(); });
    const auto holes = holes_end - first_hole;
    for (auto poly = first_hole; poly < holes_end; ++poly) {
        is.at = poly->at;
        for (const mat__point_t corner :
             {mat__point_t{poly->box().x_min, poly->box().y_min}, mat__point_t{poly->box().x_max, poly->box().y_max}}) {
            const mat_cells_t cells = cells_of({corner.x, corner.y, corner.x, corner.y});
            vez__2d_find(id, cells.x1, cells.y1, cells.x2, cells.y2, 0, &keys);
            is.demand(std::binary_search(keys.ind, keys.ind + keys.num, poly->at), "hole not found in its index");
        }
    }
    is.at = 0;
    int32_t counts[4] = {};
    vez__2d_get_info(id, counts);
    is.demand(counts[0] == static_cast<int32_t>(holes), "hole index has ", counts[0], " keys for ", holes, " holes");
    vez__sort_ind_list_destruct(&keys);
}

void check_cont(checker_t &is, const mat__cont_rec_t *cont) {
    const auto &h = cont->e.hdr;
    if (!is.demand(h.nrec >= 2 && h.nrec <= h.nalloc, h.nrec, " records in a capacity of ", h.nalloc)) return;

    std::vector<poly_t> polys;
    mat__limits_t content = MAT_NO_LIMITS;
    int32_t deleted = 0;
    for (int32_t i = 2; i < h.nrec;) {
        is.at = i;
        if (cont[i].flags.type == MAT_CONT_TYPE_DEL) {
            ++deleted, ++i;
            continue;
        }
        if (!is.demand(is_poly_rec(cont[i]), "type ", cont[i].flags.type, " between polygons")) return;
        if (!check_poly(is, cont + i, h.nrec - i)) return;
        polys.push_back({cont + i, i});
        widen(content, polys.back().box());
        i += cont[i].e.poly.nedge + 2;
    }
    is.at = 0;
    is.demand(h.ndel == deleted, "ndel ", h.ndel, " for ", deleted, " deleted records");
    is.at = 1;
    if (!polys.empty() || !is.allows(WIDE_LIMITS)) check_box(is, cont[1].e.lim.limits, {content, content}, 0);
    if (h.flags.is_inh) check_order(is, polys);
    check_index(is, cont, polys);
}

}  // namespace

std::string faults_of(const mat__cont_rec_t *cont, uint32_t allowed) {
    checker_t is;
    is.allowed = allowed;
    if (reinterpret_cast<uintptr_t>(cont) <= 1000) return "no contour\n";
    if (!is.demand(cont->flags.type <= MAT_CONT_TYPE_POLY && cont[1].flags.type == MAT_CONT_TYPE_LIM,
                   "neither contour nor polygon")) {
        return is.faults.str();
    }
    if (is_poly_rec(*cont)) {
        const int32_t capacity = cont->e.poly.nalloc;
        check_poly(is, cont, capacity);
    } else {
        check_cont(is, cont);
    }
    return is.faults.str();
}

}  // namespace test
