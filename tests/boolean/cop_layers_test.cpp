// Whole layers against a judge that shares no code with the engines: a point is copper when the last shape that holds
// it was added, not subtracted.
#include <gtest/gtest.h>

#include <deque>

#include "support/boards.h"
// The support header comes first: it names the module.
#include "contour/cont/cont_prepared.h"
#include "kernel/base/arc.h"
#include "mat/query.h"
#include "mat/trans.h"

namespace {

constexpr int32_t TOLERANCE = 100;    // units
constexpr size_t MAX_PROBES = 30000;  // of one layer

class painter_t {
public:
    explicit painter_t(const std::string &layer) : shapes(test::shapes_of(layer)) {
        EXPECT_EQ(table.create(shapes.size()), 0);
        for (const mat__cop_shape_t &operand : shapes) {
            // Strokes have no point test of their own.
            mat_cont_holder &outline = outlines.emplace_back();
            if (operand.shape.type & (MAT_SHAPE_LINE | MAT_SHAPE_ARC)) mat__cont_shape(&operand.shape, &outline);
            regions.emplace_back(operand.shape.type == MAT_SHAPE_CONT ? operand.shape.s.cont : outline.cont);
            mat__limits_t box;
            EXPECT_EQ(mat__trans_shape_limits(&operand.shape, &box), 0);
            EXPECT_EQ(table.enter(cells_of(outline ? box_of(outline.cont) : box), static_cast<int32_t>(centres.size())),
                      0);
            centres.push_back(centre_of(box));
        }
    }

    bool is_copper(const mat__point_t &p) {
        EXPECT_EQ(table.find(cells_of({p.x, p.y, p.x, p.y}), found), 0);
        for (int32_t k = found.num; k-- > 0;) {
            const int32_t i = found.ind[k];
            int32_t inside = 0;
            if (regions[i].cont)
                regions[i].holds(p, &inside);
            else
                inside = mat__query_point_in_shape(&p, &shapes.data()[i].shape);
            if (inside) return shapes.data()[i].op == MAT_COP_OP_UNION;
        }
        return false;
    }

    std::vector<mat__point_t> centres;  // of the shapes' boxes

private:
    mat_operands shapes;
    std::vector<mat_cont_holder> outlines;
    std::deque<mat_region> regions;
    mat_cell_table table;
    mat_ind_list found;
};

// Points just to the left and right of the middle of every edge.
void add_probes(const mat__cont_rec_t *cont, std::vector<mat__point_t> &probes) {
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            const mat__dpoint_t chord = between(edge.e.seg.ps, edge.e.seg.pe);
            const mat__dpoint_t aside = left_normal(unit_dir(chord.x, chord.y)) * TOLERANCE;
            const mat__dpoint_t middle = edge.flags.type == MAT_CONT_TYPE_SEG ? to_dpoint(edge.e.seg.ps) + chord / 2
                                                                              : midpoint(to_dcurve(edge.e.curve));
            probes.insert(probes.end(), {round_point(middle + aside), round_point(middle - aside)});
        }
    });
}

TEST(cop_layers, equal_their_shapes_painted_in_order) {
    for (const std::string &layer : test::layers()) {
        const mat_cont_holder copper = test::copper_of(layer);
        mat_region result(copper);
        painter_t painter(layer);
        std::vector<mat__point_t> probes = painter.centres;
        add_probes(copper, probes);

        // A difference counts when it also holds half the tolerance away on every side.
        const auto differs_around = [&](const mat__point_t &p) {
            constexpr int32_t H = TOLERANCE / 2;
            return std::ranges::all_of(std::initializer_list<mat__point_t>{{0, 0}, {H, 0}, {-H, 0}, {0, H}, {0, -H}},
                                       [&](mat__point_t d) {
                                           int32_t inside = 0;
                                           result.holds({p.x + d.x, p.y + d.y}, &inside);
                                           return (inside != 0) != painter.is_copper({p.x + d.x, p.y + d.y});
                                       });
        };
        std::vector<std::pair<int32_t, int32_t>> wrong;
        for (size_t i = 0; i < probes.size(); i += probes.size() / MAX_PROBES * 2 + 1) {
            if (differs_around(probes[i])) wrong.emplace_back(probes[i].x, probes[i].y);
        }
        EXPECT_TRUE(wrong.empty()) << layer << ": " << wrong.size() << " at " << testing::PrintToString(wrong);
    }
}

}  // namespace
