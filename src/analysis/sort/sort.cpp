// Families of repeated shape groups: the contexts, the stages of processing, and the result that the host receives.
//
// Each shape is split into a position and a norm, and equal norms are stored once (sort_norm.cpp). Processing sorts
// the shapes by key and position, finds the copies of each reference group (sort_match.cpp), and writes the families.
// It works on a copy of the shapes, which replaces those of the context only when all has succeeded.
#define MAT_MODULE "mat/mat_sort"
#include "analysis/sort/sort.h"

#include <span>
#include <tuple>

namespace {

constexpr char SORT_TEXT[] = "@$@#mat_sort@$@#GENERAL@$@#473@$@#Sort...";
constexpr char FAMILIES_TEXT[] = "@$@#mat_sort@$@#GENERAL@$@#1033@$@#Sort/Families";
constexpr uint32_t FIRST_HANDLE = 20000;
constexpr uint8_t FLAG_SET = 255;

// A free slot is null. While a context is processed, the host's progress function may open others, and even free this
// one.
using context_t = std::shared_ptr<mat__sort_table_t>;
mat_kept<mat_vector<context_t>> kept;
mat_vector<context_t> &contexts = kept.value;

int32_t find_context(uint32_t sortd, context_t &context) {
    CHECK_AS(sortd >= FIRST_HANDLE && sortd - FIRST_HANDLE < contexts.size(),
             "((sortd) >= 20000 && (sortd) < 20000 + sort_table_num)");
    context = contexts[sortd - FIRST_HANDLE];
    CHECK_AS(context, "stable->busy");
    return 0;
}

// The result until the host takes it over. It can be freed at any stage of its making.
struct result_t : mat_no_copy {
    mat__sort_family_t *families = nullptr;
    int32_t count = 0;

    ~result_t() { mat__sort_res_free(&families, &count); }
};

mat_vector<mat__sort_prim_t> sorted(mat_vector<mat__sort_prim_t> prims) {
    std::ranges::sort(prims, {},
                      [](const mat__sort_prim_t &p) { return std::tuple(p.key, p.at.x, p.at.y, p.norm, p.id); });
    return prims;
}

int32_t write_template(const mat__sort_table_t &context, const mat_vector<mat__sort_prim_t> &prims,
                       const mat_sort_copy_t &copy, mat__sort_family_t &family) {
    family.shapes = NEW_ARRAY(mat__sort_shape_t, copy.members.size());
    CHECK_AS(IS_PTR(family.shapes), "((ullong)(fam->shapes) > 1000)", MAT_SORT_ERR_MEMORY);

    const mat__point_t origin = prims[copy.anchor].at;
    for (const int32_t member : copy.members) {
        const mat__sort_prim_t &prim = prims[member];
        const mat__sort_norm_t &norm = context.norms[prim.norm];
        const mat__shape_t shape =
            mat_sort_shape_at(norm, int64_t{prim.at.x} - origin.x, int64_t{prim.at.y} - origin.y);
        family.shapes[family.num_shapes++] = {prim.id, copy.key, shape, norm.has_flag ? FLAG_SET : uint8_t{0}};
    }
    const std::span shapes(family.shapes, copy.members.size());
    if (std::ranges::count(shapes, FLAG_SET, &mat__sort_shape_t::flag))
        std::ranges::sort(shapes, {}, &mat__sort_shape_t::id);
    family.filled = 1;
    return 0;
}

int32_t write_copies(const mat_vector<mat__sort_prim_t> &prims, const mat_sort_copies_t &copies,
                     mat__sort_family_t &family) {
    family.groups = NEW_ARRAY(mat__sort_group_t, copies.size());
    CHECK_AS(IS_PTR(family.groups), "((ullong)(fam->groups) > 1000)", MAT_SORT_ERR_MEMORY);
    family.alloc_groups = static_cast<int32_t>(copies.size());

    for (const mat_sort_copy_t &copy : copies) {
        const int32_t size = static_cast<int32_t>(copy.members.size());
        const mat__point_t origin = prims[copy.anchor].at;
        mat__sort_group_t *group = &family.groups[family.num_groups++];
        *group = {copy.key, NEW_ARRAY(uint32_t, size), size, size, origin.x, origin.y};
        CHECK_ALLOC(IS_PTR(group->keys));
        std::ranges::transform(copy.members, group->keys, [&](int32_t member) { return prims[member].id; });
    }
    return 0;
}

int32_t write_families(const mat__sort_table_t &context, const mat_vector<mat__sort_prim_t> &prims,
                       const mat_vector<mat_sort_copies_t> &found, result_t &result) {
    if (found.empty()) return 0;
    mat_sort_progress_t progress(FAMILIES_TEXT);
    TRY(progress.open(std::ssize(prims)));

    mat__sort_family_t *families = result.families = NEW_ARRAY(mat__sort_family_t, found.size());
    CHECK_ALLOC(IS_PTR(families));
    for (const mat_sort_copies_t &copies : found) {
        mat__sort_family_t &family = families[result.count++];
        if (copies.empty()) continue;
        TRY(write_template(context, prims, copies.front(), family));
        TRY(write_copies(prims, copies, family));
        TRY(progress.count(copies.size() * copies.front().members.size()));
    }
    return progress.close();
}

int32_t process(mat__sort_table_t &context, const mat_sort_rules_t &rules, result_t &result) {
    mat_progress progress(SORT_TEXT, MAT_SORT_ERR_STOPPED);
    TRY(progress.open(10));

    mat_vector<mat__sort_prim_t> prims = sorted(context.prims);
    TRY(progress.advance(1));
    int64_t largest_key = context.largest_key;
    mat_vector<mat_sort_copies_t> found;
    TRY(progress.step(8, [&] { return mat_sort_find_copies(prims, context.norms, rules, largest_key, found); }));
    TRY(progress.step(1, [&] { return write_families(context, prims, found, result); }));

    context.prims = std::move(prims);
    context.largest_key = largest_key;
    return 0;
}

}  // namespace

int32_t mat__sort_init(uint32_t *sortd_p) {
    CHECK(IS_PTR(sortd_p));

    return mat_no_throw(MAT_SORT_ERR_MEMORY, [&] {
        context_t context = std::allocate_shared<mat__sort_table_t>(mat_allocator<mat__sort_table_t>());
        const auto slot = std::ranges::find(contexts, nullptr) - contexts.begin();
        if (slot == std::ssize(contexts)) contexts.emplace_back();
        contexts[slot] = std::move(context);
        *sortd_p = FIRST_HANDLE + static_cast<uint32_t>(slot);
        return 0;
    });
}

int32_t mat__sort_free(uint32_t sortd) {
    context_t context;
    TRY(find_context(sortd, context));

    contexts[sortd - FIRST_HANDLE] = nullptr;
    return 0;
}

int32_t mat__sort_shape(uint32_t sortd, int32_t tol, const mat__sort_shape_t *sort_shape) {
    context_t context;
    TRY(find_context(sortd, context));
    CHECK(IS_PTR(sort_shape));

    const int32_t status = mat_no_throw(MAT_SORT_ERR_MEMORY, [&] {
        mat_sort_add_shape(*context, *sort_shape, std::max(tol, 0));
        return 0;
    });
    if (status != 0) contexts[sortd - FIRST_HANDLE] = nullptr;
    return status;
}

int32_t mat__sort_process(uint32_t sortd, int32_t tol, int32_t pos_tol, uint32_t, mat__sort_family_t **families_p,
                          int32_t *num_families_p, uint32_t mode) {
    context_t context;
    TRY(find_context(sortd, context));
    CHECK(IS_PTR(families_p));
    CHECK(IS_PTR(num_families_p));

    result_t result;
    TRY(mat_no_throw(MAT_SORT_ERR_MEMORY, [&] {
        return process(*context, {std::max(tol, 0), pos_tol, mode}, result);
    }));
    *families_p = std::exchange(result.families, nullptr);
    *num_families_p = result.count;
    return 0;
}

int32_t mat__sort_res_free(mat__sort_family_t **families_p, int32_t *num_families_p) {
    CHECK(IS_PTR(families_p) && IS_PTR(num_families_p));
    mat__sort_family_t *families = *families_p;
    if (!families || *num_families_p == 0) return 0;
    CHECK(IS_PTR(families));

    for (int32_t i = 0; i < *num_families_p; ++i) {
        for (int32_t k = 0; k < families[i].num_groups; ++k)
            FREE_ARRAY(families[i].groups[k].keys);
        FREE_ARRAY(families[i].groups);
        FREE_ARRAY(families[i].shapes);
    }
    FREE_ARRAY(families);
    *families_p = nullptr;
    *num_families_p = 0;
    return 0;
}
