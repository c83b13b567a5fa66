// Chains of edge records and their index.
#define MAT_MODULE "mat/mat_vec"
#include "offset/vec/vec_offset_line.h"

bool mat_vec_edge_direction(const mat__cont_rec_t &edge, bool at_start, mat__dpoint_t &direction) {
    double normal[2];
    if (mat__vec_norm_to_edge(&edge, at_start, normal)) return false;
    direction = {normal[1], -normal[0]};
    return true;
}

int32_t mat_vec_edge_box(const mat__cont_rec_t &edge, mat__limits_t &box) {
    if (is_arc(edge)) return mat__trans_curve_limits(&edge.e.curve, &box);
    box = rough_box(edge.e.seg);
    return 0;
}

int32_t mat_vec_offset_line_append(mat__vec_offset_line_t &line, const mat__cont_rec_t &edge, int32_t shortest) {
    if (size_of_edge(edge) < MAT_VEC_JOINT_TOL) return line.empty() ? 0 : trim_end(line.back(), end_of(edge), shortest);
    line.push_back(edge);
    return 0;
}

void mat_vec_box_stack::push(mat__limits_t box) {
    for (mat_vector<mat__limits_t> &level : levels) {
        if (level.empty()) level.reserve(4 * FAN);
        level.push_back(box);
        if (level.size() % FAN != 0) return;
        for (size_t i = level.size() - FAN; i < level.size(); ++i)
            widen(box, level[i]);
    }
}

void mat_vec_box_stack::truncate(size_t count) {
    for (mat_vector<mat__limits_t> &level : levels) {
        if (level.size() <= count) return;
        level.resize(count);
        count /= FAN;
    }
}

int32_t mat_vec_indexed_line::append(const mat__cont_rec_t &edge, int32_t shortest) {
    const size_t before = size();
    TRY(mat_vec_offset_line_append(line, edge, shortest));
    if (size() == before && before > 0) boxes.truncate(before - 1);  // The end of the last record has moved.
    return 0;
}

void mat_vec_indexed_line::truncate(size_t count) {
    line.resize(count);
    boxes.truncate(count);
}

void mat_vec_indexed_line::replace_front(const mat__cont_rec_t &edge) {
    line.front() = edge;
    boxes.truncate(0);
}
