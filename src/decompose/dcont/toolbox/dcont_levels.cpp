// How the faces of a double-precision contour nest, and the contour that follows from it.
//
// The faces are taken by the area of their boxes, the largest first, and each claims the later ones that lie inside it.
// The last claim holds, so a face ends up under the smallest face around it. Even levels are islands, odd ones holes.
#define MAT_MODULE "mat/mat_dcont"
#include "decompose/dcont/toolbox/dcont_toolbox.h"
#include "mat/cont.h"
#include "mat/poly.h"

namespace {

struct node_t {
    mat_dcont_face_t face;
    mat__dlimits_t limits;
    int32_t level = 0;
    int32_t parent = -1;
    mat_vector<int32_t> children = {};
};
using nodes_t = mat_vector<node_t>;

nodes_t nodes_by_size(const mat__dcont_t &dcont) {
    nodes_t nodes;
    for (const mat_dcont_face_t &face : mat_dcont_faces(dcont))
        nodes.push_back({face, mat_dcont_poly_limits(dcont, face)});
    std::ranges::sort(nodes, {}, [](const node_t &node) {
        const mat__dlimits_t &box = node.limits;
        return std::pair(-(box.x_max - box.x_min) * (box.y_max - box.y_min), node.face.first);
    });
    return nodes;
}

int32_t find_parents(const mat__dcont_t &dcont, nodes_t &nodes) {
    mat_cell_table boxes;
    TRY(boxes.create(std::ssize(nodes)));
    for (int32_t i = 0; i < std::ssize(nodes); ++i)
        TRY(boxes.enter(cells_of(nodes[i].limits), i));

    mat_ind_list close;
    for (int32_t i = 0; i < std::ssize(nodes); ++i) {
        TRY(boxes.find(cells_of(nodes[i].limits), close));
        mat__dcont_t outer;
        for (const int32_t j : close) {
            if (j <= i || boxes_apart(nodes[i].limits, nodes[j].limits)) continue;
            if (outer.empty()) TRY(mat_dcont_add_face(dcont, nodes[i].face, outer));
            mat__dcont_t inner;
            TRY(mat_dcont_add_face(dcont, nodes[j].face, inner));

            mat__dcont_relation_t relation;
            TRY(mat_dcont_records_relation(outer, inner, true, relation));
            if (relation == DCONT_RELATION_APART || relation == DCONT_RELATION_TOUCH) continue;
            CHECK_AS(relation == DCONT_RELATION_2_IN_1 || relation == DCONT_RELATION_2_IN_1_TOUCH, "relation != relation");
            nodes[j].level = nodes[i].level + 1;
            nodes[j].parent = i;
        }
    }
    for (int32_t i = 0; i < std::ssize(nodes); ++i) {
        if (nodes[i].parent >= 0) nodes[nodes[i].parent].children.push_back(i);
    }
    return 0;
}

// The nodes of the even levels by level, and within one by parent.
mat_vector<int32_t> islands_in_order(const nodes_t &nodes) {
    mat_vector<int32_t> islands;
    for (int32_t i = 0; i < std::ssize(nodes); ++i) {
        if (nodes[i].level % 2 == 0) islands.push_back(i);
    }
    std::ranges::sort(islands, {}, [&](int32_t i) { return std::tuple(nodes[i].level, nodes[i].parent, i); });
    return islands;
}

int32_t append_island(const mat__dcont_t &dcont, const nodes_t &nodes, const node_t &island, mat_cont_holder &cont) {
    mat_cont_holder poly;
    TRY(mat_dcont_make_poly(dcont, island.face, poly));
    if (!poly) return 0;
    CHECK_AS(is_island(poly), "((poly)->e.poly.flags.is_island)");
    TRY(mat__cont_add_phys_poly(poly, &cont));

    for (const int32_t hole : island.children) {
        TRY(mat_dcont_make_poly(dcont, nodes[hole].face, poly));
        if (!poly) continue;
        if (!SOFT_CHECK(!((poly)->e.poly.flags.is_island))) TRY(mat__poly_change_dir(poly));
        TRY(mat__cont_add_phys_poly(poly, &cont));
    }
    return 0;
}

}  // namespace

int32_t mat_dcont_to_cont_by_levels(const mat__dcont_t &dcont, mat_cont_holder &cont) {
    mat_cont_holder result;
    if (!dcont.empty()) {
        nodes_t nodes = nodes_by_size(dcont);
        TRY(find_parents(dcont, nodes));
        TRY(mat__cont_create_fn(2, &result, MAT_MODULE, __LINE__));
        for (const int32_t island : islands_in_order(nodes))
            TRY(append_island(dcont, nodes, nodes[island], result));
    }
    cont = std::move(result);
    return 0;
}
