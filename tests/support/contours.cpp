#include "support/contours.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <sstream>

#include "kernel/base/records.h"
#include "mat/poly.h"

namespace test {

static bool read_edge(std::istream &in, mat__cont_rec_t &edge) {
    mat__point_t ps, pc;
    char comma;
    if (!(in >> ps.x >> comma >> ps.y) || comma != ',') return false;
    edge = seg_rec(ps, ps);
    if (in.peek() != '<' && in.peek() != '>') return true;
    const bool cw = in.get() == '>';
    if (!(in >> pc.x >> comma >> pc.y) || comma != ',') return false;
    edge = curve_rec(ps, ps, pc, cw);
    return true;
}

static mat__cont_rec_t *read_polygon(std::istream &in) {
    std::vector<mat__cont_rec_t> edges;
    while ((in >> std::ws).peek() != '|' && in.good()) {
        edges.emplace_back();
        if (!read_edge(in, edges.back())) return nullptr;
    }
    const int32_t n = static_cast<int32_t>(edges.size());
    mat_cont_holder poly;
    if (n == 0 || mat__poly_create_fn(n + 2, &poly, __FILE__, __LINE__)) return nullptr;
    if (mat__poly_add_edges(&poly, edges.data(), n) || mat__poly_close(poly)) return nullptr;
    return poly->e.poly.flags.is_checked ? poly.release() : nullptr;
}

mat_cont_holder polygon(const std::string &text) {
    std::istringstream in(text);
    mat__cont_rec_t *poly = read_polygon(in);
    EXPECT_TRUE(poly) << "no polygon: " << text;
    return mat_cont_holder(poly);
}

mat_cont_holder contour(const std::string &text) {
    std::istringstream in(text);
    mat__cont_rec_t *cont = nullptr;
    int32_t status = mat__cont_create_fn(2, &cont, __FILE__, __LINE__);
    while (status == 0 && (in >> std::ws).good()) {
        const mat_cont_holder poly(read_polygon(in));
        status = poly ? mat__cont_add_phys_poly(poly, &cont) : 1;
        in >> std::ws;
        if (in.peek() == '|') in.get();
    }
    EXPECT_EQ(status, 0) << "no contour: " << text;
    return mat_cont_holder(cont);
}

static std::string text_of_edge(const mat__cont_rec_t &edge) {
    std::ostringstream out;
    out << edge.e.seg.ps.x << ',' << edge.e.seg.ps.y;
    if (edge.flags.type == MAT_CONT_TYPE_CURVE) {
        const mat__curve_t &arc = edge.e.curve;
        out << (arc.flags.cw ? '>' : '<') << arc.pc.x << ',' << arc.pc.y;
    }
    return out.str();
}

// Where the text begins: the lowest leftmost start, and among equal ones the first whose text is least.
static std::string text_of_polygon(const mat__cont_rec_t *poly) {
    const auto edges = edges_of(poly);
    const size_t n = edges.end() - edges.begin();
    const auto before = [](const mat__cont_rec_t &a, const mat__cont_rec_t &b) {
        return std::pair(a.e.seg.ps.x, a.e.seg.ps.y) < std::pair(b.e.seg.ps.x, b.e.seg.ps.y);
    };
    const auto least = std::min_element(edges.begin(), edges.end(), before);
    std::string best;
    for (size_t first = 0; first < n; ++first) {
        if (before(*least, edges.first[first])) continue;
        std::string text = text_of_edge(edges.first[first]);
        for (size_t i = 1; i < n; ++i)
            text.append(" ").append(text_of_edge(edges.first[(first + i) % n]));
        if (best.empty() || text < best) best = text;
    }
    return best;
}

std::string text_of(const mat__cont_rec_t *cont) {
    if (!cont) return "null";
    std::string text;
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        text.append(text.empty() ? "" : " | ").append(text_of_polygon(poly));
    });
    return text;
}

std::string square(int32_t x, int32_t y, int32_t side) {
    const int32_t x2 = x + side, y2 = y + side;
    std::ostringstream out;
    out << x << ',' << y << ' ' << x << ',' << y2 << ' ' << x2 << ',' << y2 << ' ' << x2 << ',' << y;
    return out.str();
}

std::string hole(int32_t x, int32_t y, int32_t side) {
    const int32_t x2 = x + side, y2 = y + side;
    std::ostringstream out;
    out << x << ',' << y << ' ' << x2 << ',' << y << ' ' << x2 << ',' << y2 << ' ' << x << ',' << y2;
    return out.str();
}

std::string all(const std::vector<std::string> &polys) {
    std::string text;
    for (const std::string &poly : polys)
        text += (text.empty() ? "" : " | ") + poly;
    return text;
}

mat_cont_holder copy_of(const mat__cont_rec_t *cont) {
    mat_cont_holder copy;
    EXPECT_EQ(mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__), 0);
    return copy;
}

int32_t links(const mat__cont_rec_t *cont) {
    int32_t n = 0;
    vez__mem_link_get(cont, &n);
    return n;
}

std::string records_of(const mat__cont_rec_t *cont) {
    std::ostringstream out;
    for (int32_t i = 0; i < rec_count(cont); ++i) {
        out << cont[i].flags.type;
        for (const int32_t word : cont[i].e.words)
            out << ' ' << word;
        out << '\n';
    }
    return out.str();
}

double area_of(const mat__cont_rec_t *cont) {
    double area = 0;
    EXPECT_EQ(is_poly_rec(*cont) ? mat__poly_calc_area(cont, &area) : mat__cont_calc_area(cont, &area), 0);
    return area;
}

}  // namespace test
