// One run of the sweep engine over a list of operands. The stages are listed in cop_sweep.h.
//
// An operand costs about as much as the part of the result that it touches: the result's edges near it are found by a
// cell index, and a union or a difference merges and normalises only the touched ones.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_sweep.h"

#include "vez/midlevel.h"

namespace {

constexpr int32_t MAX_UNINDEXED_EDGES = 50;  // A longer operand chain is searched faster with an index.
constexpr size_t MAX_QUIET_OPERANDS = 1000;  // A longer list logs its progress.
constexpr int32_t PROGRESS_INTERVAL = 100;   // operands

void log_index_statistics(const mat__cop_gcont_t &chain, size_t operand) {
    int32_t words[4] = {};
    if (!chain.is_indexed() || vez__2d_get_info(chain.index.id, words) != 0) return;
    vez__log_write_severity(0, "  %d\t%d\n", static_cast<int32_t>(operand), words[0] + words[3]);
}

// Loads an operand and cuts it and the result at each other. `needs_merge` is false when they are disjoint.
int32_t overlay(mat__cop_state_t &run, const mat__cop_shape_t &operand, size_t index, bool &needs_merge) {
    needs_merge = false;
    mat_cop_gcont_delete_index(run.operand);
    mat_cop_gcont_reset(run.operand);
    TRY(mat_cop_shape_edges(operand.shape, run.operand, operand.op == MAT_COP_OP_DIFF));
    if (!boxes_meet(run.result.lim, run.operand.lim)) return 0;

    if (run.operand.num > MAX_UNINDEXED_EDGES)
        mat_cop_gcont_create_index(run.operand, nullptr, mat_cop_search_order_t::ALONG_CHAIN);
    TRY(mat_cop_mark_chain(run.result, run.operand));
    TRY(mat_cop_mark_chain(run.operand, run.result));
    if (run.setup.log_index) log_index_statistics(run.result, index);
    TRY(mat_cop_int_chains(run));
    needs_merge = run.result.touched_first != MAT_COP_NONE || run.operand.touched_first != MAT_COP_NONE;
    return 0;
}

// Leaves the ends of the result's edges in the set of points.
int32_t merge_operands(mat__cop_state_t &run, const mat_cop_list_t &list) {
    const mat__cop_setup_t &setup = run.setup;
    const mat_cop_range_t range = mat_cop_merged_range(list, setup);
    int32_t final_op = MAT_COP_OP_UNION;  // A union with an empty operand chain keeps the result as it is.
    int32_t last_call = 0;
    for (size_t i = range.begin; i < range.end; ++i) {
        const int32_t number = static_cast<int32_t>(i), op = list.operands[i].op;
        if (range.end > MAX_QUIET_OPERANDS) {
            vez__log_show_progress(number, PROGRESS_INTERVAL, "shapes", static_cast<int64_t>(range.end - range.begin),
                                   nullptr);
        }
        if (list.is_skipped[i]) continue;

        bool needs_merge;
        TRY(overlay(run, list.operands[i], i, needs_merge));
        if (!needs_merge) {
            mat_cop_disjoint_rules(run, op);
        } else if (i + 1 < range.end) {
            TRY(mat_cop_merge(run, op));
        } else {
            final_op = op;
        }
        if (setup.cb && number - last_call >= setup.cb_interval) {
            setup.cb(number, run.result.num);
            last_call = number;
        }
    }
    return mat_cop_merge_final(run, final_op);
}

}  // namespace

mat_cop_range_t mat_cop_merged_range(const mat_cop_list_t &list, const mat__cop_setup_t &setup) {
    return {std::max(list.first_used() + 1, static_cast<size_t>(std::max(setup.first_op, 0))),
            std::min(list.size(), static_cast<size_t>(std::max(setup.last_op, 0)))};
}

int32_t mat_cop_sweep(const mat_cop_list_t &list, const mat__cop_setup_t &setup, mat_cop_debug_t &debug,
                      mat_cont_holder &result) {
    if (mat_cop_env_is("MAT_COP_DEBUG", "1")) mat_cop_dump_ops(list.operands);
    result.reset();
    const auto num_used = std::ranges::count(list.is_skipped, 0);
    if (num_used == 0) return mat__cont_create_fn(2, &result, MAT_MODULE, __LINE__);

    const mat__shape_t &first = list.operands[list.first_used()].shape;
    if (num_used == 1) return mat__cont_shape(&first, &result);

    mat__cop_state_t run(setup, debug);
    if (setup.use_index) mat_cop_gcont_create_index(run.result, setup.index_params);
    TRY(mat_cop_shape_edges(first, run.result, false));
    TRY(merge_operands(run, list));
    return mat_cop_contourize(run, result);
}
