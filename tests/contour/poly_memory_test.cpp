// Every operation on polygons that allocates, with each of its allocations failing.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "contour/dipoly.h"
#include "contour/poly/poly_internal.h"
#include "contour/poly/poly_repair.h"
#include "kernel/base/records.h"
#include "support/alloc_failure.h"
#include "support/contours.h"

namespace {

// Works on a copy and frees what it is given.
int32_t on_copy(const mat__cont_rec_t *of, const std::function<int32_t(mat_cont_holder &)> &change) {
    mat_cont_holder copy;
    const int32_t status = mat__cont_dup_fn(of, &copy, "test", 0);
    return status ? status : change(copy);
}

TEST(poly_memory, every_operation) {
    // Waves, a wide arc, and one about a centre too far away.
    std::vector<mat__cont_rec_t> edges;
    for (int32_t i = 0; i < 120; ++i) {
        edges.push_back(seg_rec({i * 1000, round_i32(4000 * std::sin(i * 0.1)) + i % 2 * 40}, {}));
    }
    edges.push_back(curve_rec({130000, -50000}, {}, {130000, -60000}, true));
    edges.push_back(seg_rec({120000, -60000}, {}));
    edges.push_back(seg_rec({0, -60000}, {}));
    mat_cont_holder poly, far;
    ASSERT_EQ(mat_poly_from_edges(edges.data(), int32_t(edges.size()), &poly), 0);
    ASSERT_EQ(mat__cont_dup_fn(poly, &far, "test", 0), 0);
    far.cont[far->e.poly.nedge + 1] = curve_rec({0, -60000}, {0, 0}, {2000000000, -30000}, true);
    mat__shape_t *shapes = nullptr;
    int32_t num_shapes = 0;
    ASSERT_EQ(mat__cont_edges2shapes(poly, 50, &shapes, &num_shapes), 0);

    std::vector<mat__shape_t> edge_shapes(shapes, shapes + num_shapes);
    for (mat__shape_t &shape : edge_shapes)
        shape.type = shape.type == MAT_SHAPE_LINE ? MAT_SHAPE_SEG : MAT_SHAPE_CURVE;

    const auto array_of = [](mat__simple_t &simple, int32_t status) {
        FREE_ARRAY(simple.p);
        return status;
    };
    const struct {
        const char *name;
        std::function<int32_t(mat_cont_holder &)> run;
    } operations[] = {
        {"add_mat_shapes", [&](mat_cont_holder &p) { return mat__poly_add_mat_shapes(&p, shapes, num_shapes); }},
        {"check_shapes",
         [&](mat_cont_holder &) {
             uint8_t legal;
             return mat__poly_check_shapes(edge_shapes.data(), num_shapes, 0, &legal);
         }},
        {"split_curve",
         [](mat_cont_holder &p) {
             mat_cont_holder split;
             uint8_t fixed;
             return mat__poly_split_curve(p, &split, &fixed);
         }},
        {"simplify", [](mat_cont_holder &p) { return mat__poly_simplify(&p); }},
        {"simplify_dev_based", [](mat_cont_holder &p) { return mat__poly_simplify_dev_based(&p, 20); }},
        {"simplify_and_smoothen",
         [](mat_cont_holder &p) { return mat__poly_simplify_and_smoothen(&p, 1000, 40, 10160000, 0); }},
        {"simplify_lines",
         [&](mat_cont_holder &) {
             mat__shape_t *path = NEW_ARRAY(mat__shape_t, num_shapes);
             if (!path) return 20002;
             std::copy_n(shapes, num_shapes, path);
             int32_t n = num_shapes;
             const int32_t status = mat__poly_simplify_lines(&path, &n, 1000);
             FREE_ARRAY(path);
             return status;
         }},
        {"cont2simple",
         [&](mat_cont_holder &p) {
             mat__simple_t simple = {};
             return array_of(simple, mat__poly_cont2simple(p, &simple));
         }},
        {"gui_array",
         [&](mat_cont_holder &p) {
             mat__simple_t simple = {};
             int32_t alloc = 0;
             return array_of(simple, mat__poly_gui_array(p, 0, nullptr, 1, &simple.p, &simple.num_p, &alloc));
         }},
        {"break_curves",
         [](mat_cont_holder &p) {
             mat_cont_holder broken;
             return mat__poly_break_curves(p, 1, &broken);
         }},
        {"si",
         [&](mat_cont_holder &p) {
             mat__simple_t simple = {};
             return array_of(simple, mat__poly_si(p, 0, &simple.p, &simple.num_p));
         }},
        {"dipoly",
         [](mat_cont_holder &p) {
             mat__dipoly_t dpoly = {};
             const int32_t status = mat_dipoly_build(dpoly, p);
             mat_dipoly_free(dpoly);
             return status;
         }},
        {"fix_poly_with_illegal_segments",
         [&](mat_cont_holder &) {
             return on_copy(far, [](mat_cont_holder &p) {
                 mat__cont_rec_t *fixed = p;
                 uint8_t is_fixed;
                 const int32_t status = mat__poly_fix_poly_with_illegal_segments(&fixed, 10, &is_fixed);
                 if (fixed != p) mat__poly_free(fixed);
                 return status;
             });
         }},
        {"list_add",
         [](mat_cont_holder &p) {
             mat__poly_list_t list = {};
             const int32_t status = mat_poly_list_add(&list, p);
             mat__poly_list_free(&list, 0);
             return status;
         }},
    };
    for (const auto &[name, run] : operations) {
        SCOPED_TRACE(name);
        test::expect_survives_failing_allocations([&] { return on_copy(poly, run); });
    }
    FREE_ARRAY(shapes);
}

}  // namespace
