// Pattern fills: a region covered with copies of a group of shapes on a grid.
//
// A panel takes millions of copies, and measuring each against the boundary would cost far more than placing it. So the
// boundary is traced across the grid first. Only the copies that can reach a traced cell are measured; all others are
// placed or left out by the side on which their cell lies. pat_internal.h lists the stages.
#define MAT_MODULE "mat/mat_pat"
#include "fill/pat/pat_internal.h"

namespace {

// The arguments of a call and what it has made so far.
struct job_t {
    const mat__pat_t &pat;
    const mat__pat_const_t &pat_const;
    mat__pat_display_t display;
    mat_pat_shapes fill = {}, border = {};
};

int32_t place_copies(const job_t &job, const mat__cont_rec_t *island, mat_pat_shapes &fill) {
    mat_pat_work_t work;
    TRY(mat_pat_prepare_pattern(box_of(island), job.pat, job.pat_const.cut_lines, work));

    const int64_t max_cells = (MAT_PAT_MAX_SHAPES - std::ssize(job.fill.list)) / mat_pat_weight(work.shapes);
    mat_clipper clipper(island);
    mat_pat_cells_t cells;
    TRY(mat_pat_grid_trace(clipper, work, job.pat_const.origin, max_cells, job.display, cells));
    TRY(mat_pat_primary_fill(work, cells, fill));
    return mat_pat_secondary_fill(clipper, work, job.pat_const, cells, fill);
}

int32_t mat_pat_island(job_t &job, const mat__cont_rec_t *island) {
    mat_pat_shapes fill, border;
    if (place_copies(job, island, fill)) return MAT_PAT_ERR_ARGUMENT;
    if (fill.list.empty()) return 0;

    TRY(mat_pat_border_rings(island, job.pat_const, border));
    mat_pat_join_lines(fill);
    job.fill.take_all_of(fill);
    job.border.take_all_of(border);
    return 0;
}

int32_t fill_islands(job_t &job, const mat__cont_rec_t *cont) {
    const bool is_empty = is_void(cont);
    if (is_empty) return 0;

    mat_cont_holder area;
    uint32_t islands = 0;
    TRY(mat_pat_fill_area(cont, job.pat_const, area));
    TRY(mat__cont_get_nislands(area, &islands));
    for (uint32_t i = 0; i < islands; ++i) {
        mat_cont_holder island;
        TRY(mat__cont_get_island(area, static_cast<int32_t>(i), &island));
        TRY(mat_pat_island(job, island));
    }
    return 0;
}

// The contours belong to the host's array from here on.
void hand_over(mat_pat_shapes &shapes, mat_array<mat__shape_t> &array, mat__shape_t **array_p, int32_t *count_p) {
    *array_p = array.release();
    *count_p = static_cast<int32_t>(shapes.list.size());
    shapes.list.clear();
}

}  // namespace

int32_t mat__pat(const mat__cont_rec_t *in_cont, const mat__pat_t *pat, const mat__pat_const_t *pat_const,
                 mat__shape_t **fill_shape_p, int32_t *num_fill_shape_p, mat__shape_t **border_shape_p,
                 int32_t *num_border_shape_p, mat__pat_display_t disp_shape_ptr) {
    CHECK(IS_PTR(in_cont)&&IS_CONT_OR_POLY(in_cont));
    CHECK_AS(IS_PTR(pat) && pat->n_shapes > 0 && pat->dx > 2 && pat->dy > 2,
             "((ullong)(pat) > 1000) &&pat->n_shapes>0 &&pat->dx>2 &&pat->dy>2");
    CHECK_AS(IS_PTR(pat_const) && pat_const->cont_margin >= 0 && pat_const->island_margin >= 0,
             "((ullong)(pat_const) > 1000) &&pat_const->cont_margin>=0 &&pat_const->island_margin>=0");
    CHECK(IS_PTR(fill_shape_p));
    CHECK(IS_PTR(num_fill_shape_p));
    CHECK(IS_PTR(border_shape_p));
    CHECK(IS_PTR(num_border_shape_p));
    CHECK_AS(!disp_shape_ptr || IS_PTR(disp_shape_ptr),
             "disp_shape_ptr == ((void *)0) || ((ullong)(disp_shape_ptr) > 1000)");

    return mat_no_throw(MAT_PAT_ERR_ARGUMENT, [&] {
        job_t job = {*pat, *pat_const, disp_shape_ptr};
        TRY(fill_islands(job, in_cont));

        mat_array<mat__shape_t> fill(host_array_of(job.fill.list)), border(host_array_of(job.border.list));
        hand_over(job.fill, fill, fill_shape_p, num_fill_shape_p);
        hand_over(job.border, border, border_shape_p, num_border_shape_p);
        return 0;
    });
}
