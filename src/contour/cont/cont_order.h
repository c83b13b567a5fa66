// Inherited order: islands with their holes behind them, the chain of islands, the index of holes.
#pragma once

#include "mat/cont.h"
#include "mat/cop.h"
#include "vez/lowlevel.h"

int32_t mat_cont_link_islands(mat__cont_rec_t *cont);

// MAT_CONT_ERR_ARGUMENT when the chain leaves the contour or turns back.
int32_t mat_cont_check_chain(const mat__cont_rec_t *cont);

// Takes deleted records out from a record index on; the second form keeps the hole index true.
int32_t mat_cont_compact_deleted(mat__cont_rec_t *cont, int32_t start);
int32_t mat_cont_compact_ind_inh(mat__cont_rec_t *cont);

// Enters every hole of the first island into a cell table.
int32_t mat_cont_fill_hole_index(mat__cont_rec_t *cont, int32_t index_id);

// Enters a polygon into a cell table under its box.
int32_t mat_cont_enter_poly(int32_t index_id, const mat__cont_rec_t *poly, int32_t key);

// Puts a hole behind those of an island, and enters it in the hole index where that knows the island.
int32_t mat_cont_append_hole(const mat__cont_rec_t *hole, mat__cont_rec_t **cont_p, int32_t isl = 2);

// Moves the records that were appended from an index on to the end of an island's run.
void mat_cont_move_into_run(mat__cont_rec_t *cont, int32_t from, int32_t isl = 2);

// Gives up the order and its index.
int32_t mat_cont_clear_inh(mat__cont_rec_t *cont);

// mat__cont_get_island remembers where the last island stood. Call this after freeing, moving or editing a contour.
void mat_cont_forget_island(const mat__cont_rec_t *cont);

// ---- Edits of indexed planes ----

// Holes that touch a shape, and record 2 (last) when it crosses the island's edge. *outside is 1 when the shape lies
// outside the island and touches nothing. flags: 1 a hole is met in one point, 2 the island's edge in fewer than two.
int32_t mat_cont_touching_holes(mat__cont_rec_t *cont, const mat__shape_t *shape, int32_t check_touch,
                                vez__sort_ind_list_t *touch_list, uint8_t *outside, uint32_t *flags);
int32_t mat_cont_touching_holes_shape(mat__cont_rec_t *cont, const mat__shape_t *shape,
                                      vez__sort_ind_list_t *touch_list, uint8_t *outside);

// Resizes the shape until it touches nothing in a single point.
int32_t mat_cont_touching_holes_near(mat__cont_rec_t *cont, mat__shape_t *shape, vez__sort_ind_list_t *touch_list,
                                     uint8_t *outside);
int32_t mat_cont_ind_add_shape_holes(mat__cont_rec_t **cont_p, const mat__shape_t *shape, mat__cont_rec_t **holes_cont);
int32_t mat_cont_ind_replace_island(mat__cont_rec_t **cont_p, const mat__cont_rec_t *poly);
int32_t mat_cont_ind_combine(mat__cont_rec_t **out_cont_p, mat__cont_rec_t *inh_cont);
int32_t mat_cont_ind_add_shape(mat__cont_rec_t **cont_p, const mat__shape_t *shape, mat__cont_rec_t **holes_cont);
int32_t mat_cont_ind_insert_islands(mat__cont_rec_t **cont_p, mat__cont_rec_t *isls_cont);

// The record of the island that outweighs all others, or -1, and the others' records. A hole among them is an error.
int32_t mat_cont_find_main_island(const mat__cont_rec_t *cont, int32_t *main_p, vez__sort_ind_list_t *isl_list);
int32_t mat_cont_free_operand_conts(mat__cop_shape_t *operands, int32_t from, int32_t to);

// ---- Single polygons ----

// 122: the first polygon's box lies in the second's, 123: the other way round, 124: neither.
int32_t mat_cont_poly_box_relation(mat__cont_rec_t *f_p, mat__cont_rec_t *s_p, int32_t *rel);
int32_t mat_cont_poly_to_cont(const mat__cont_rec_t *poly, uint8_t as_island, mat__cont_rec_t **cont_p);
