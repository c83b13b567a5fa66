// Each module's name in the log, and the two statuses that its checks return unless they name another.
#pragma once

#include <cstdint>
#include <string_view>

#include "mat/status.h"

struct mat_module_t {
    std::string_view log_name;
    int32_t check_status;   // after a failed check
    int32_t memory_status;  // after a failed allocation
};

constexpr mat_module_t MAT_MODULES[] = {
    {"mat/mat_dist", MAT_DIST_ERR_ARGUMENT, MAT_DIST_ERR_MEMORY},
    {"mat/mat_int", MAT_INT_ERR_ARGUMENT, MAT_INT_ERR_MEMORY},
    {"mat/mat_query", MAT_QUERY_ERR_ARGUMENT, MAT_QUERY_ERR_ARGUMENT},
    {"mat/mat_trans", MAT_TRANS_ERR_ARGUMENT, MAT_TRANS_ERR_MEMORY},
    {"mat/mat_cont", MAT_CONT_ERR_ARGUMENT, MAT_CONT_ERR_MEMORY},
    {"mat/mat_poly", MAT_POLY_ERR_ARGUMENT, MAT_POLY_ERR_MEMORY},
    {"mat/mat_cop", MAT_COP_ERR_ARGUMENT, MAT_COP_ERR_MEMORY},
    {"mat/mat_fill", MAT_FILL_ERR_ARGUMENT, MAT_FILL_ERR_MEMORY},
    {"mat/mat_vec", MAT_VEC_ERR_ARGUMENT, MAT_VEC_ERR_ARGUMENT},
    {"mat/mat_place", MAT_PLACE_ERR_ARGUMENT, MAT_PLACE_ERR_MEMORY},
    {"mat/mat_pat", MAT_PAT_ERR_ARGUMENT, MAT_PAT_ERR_ARGUMENT},
    {"mat/mat_raster", MAT_RASTER_ERR_ARGUMENT, MAT_RASTER_ERR_MEMORY},
    {"mat/mat_sort", MAT_SORT_ERR_ARGUMENT, MAT_SORT_ERR_MEMORY},
    {"mat/mat_sip", MAT_SIP_ERR_ARGUMENT, MAT_SIP_ERR_MEMORY},
    {"mat/mat_debug", MAT_DEBUG_ERR_ARGUMENT, MAT_DEBUG_ERR_ARGUMENT},
    {"mat/mat_util", MAT_UTIL_ERR_ARGUMENT, MAT_UTIL_ERR_MEMORY},
    {"mat/mat_clip", MAT_CLIP_ERR_INTERNAL, MAT_CLIP_ERR_MEMORY},
    {"mat/mat_list", MAT_LIST_ERR_ARGUMENT, MAT_LIST_ERR_MEMORY},
    {"mat/mat_bar", MAT_BAR_ERR_ARGUMENT, MAT_BAR_ERR_MEMORY},
    {"mat/mat_tsp", MAT_TSP_ERR_ARGUMENT, MAT_TSP_ERR_ARGUMENT},
    {"mat/mat_pline", MAT_PLINE_ERR_ARGUMENT, MAT_PLINE_ERR_MEMORY},
    {"mat/mat_fopt", MAT_FOPT_ERR_ARGUMENT, MAT_FOPT_ERR_MEMORY},
    {"mat/mat_blaze", MAT_BLAZE_ERR_ARGUMENT, MAT_BLAZE_ERR_MEMORY},
    {"mat/mat_plcm", MAT_PLCM_ERR_ARGUMENT, MAT_PLCM_ERR_MEMORY},
    {"mat/mat_dipoly", MAT_DIPOLY_ERR_ARGUMENT, MAT_DIPOLY_ERR_ARGUMENT},
    {"mat/mat_sliver", MAT_SLIVER_ERR_ARGUMENT, MAT_SLIVER_ERR_MEMORY},
    {"mat/mat_dcont", MAT_DCONT_ERR_ARGUMENT, MAT_DCONT_ERR_MEMORY},
    {"mat/mat_voronoiif", MAT_VORONOI_ERR_ARGUMENT, MAT_VORONOI_ERR_ARGUMENT},
    {"mat/mat_envelope", MAT_ENVELOPE_ERR_ARGUMENT, MAT_ENVELOPE_ERR_ARGUMENT},
    {"mat/mat_fitcont", MAT_FITCONT_ERR_ARGUMENT, MAT_FITCONT_ERR_ARGUMENT},
    {"mat/mat_fitcontsp", MAT_FITCONTSP_ERR_ARGUMENT, MAT_FITCONTSP_ERR_ARGUMENT},
    {"mat/mat_decompose", MAT_DECOMPOSE_ERR_ARGUMENT, MAT_DECOMPOSE_ERR_MEMORY},
    {"tests", -1, -1},
};

// A name that is not in the table does not compile.
consteval mat_module_t mat_module(std::string_view log_name) {
    const mat_module_t *module = MAT_MODULES;
    while (module->log_name != log_name)
        ++module;
    return *module;
}
