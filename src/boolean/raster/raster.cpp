// The exports of the rasteriser and the table of its sessions. raster_internal.h lists the stages.
#define MAT_MODULE "mat/mat_raster"
#include "boolean/raster/raster_internal.h"

namespace {

constexpr int32_t FIRST_HANDLE = 141090;

// A free slot is null. Sessions keep their addresses, because hosts hold pointers to their rows.
mat_kept<mat_vector<std::shared_ptr<mat_raster_session_t>>> kept;
auto &sessions = kept.value;

bool is_open(int32_t rsd) {
    return rsd >= FIRST_HANDLE && rsd - FIRST_HANDLE < std::ssize(sessions) && sessions[rsd - FIRST_HANDLE];
}

mat_raster_session_t &session_of(int32_t rsd) {
    return *sessions[rsd - FIRST_HANDLE];
}

bool has_its_runs(const mat__raster_line_t *line) {
    return line->num_runs <= 0 || IS_PTR(line->runs);
}

}  // namespace

int32_t mat__raster_get(const mat__raster_setup_t *setup_st, int32_t *rsd_p) {
    CHECK(IS_PTR(setup_st) && IS_PTR(rsd_p));

    return mat_no_throw(MAT_RASTER_ERR_MEMORY, [&] {
        auto session = std::allocate_shared<mat_raster_session_t>(mat_allocator<mat_raster_session_t>());
        TRY(session->open(*setup_st));
        const auto slot = std::find(sessions.begin(), sessions.end(), nullptr) - sessions.begin();
        if (slot == std::ssize(sessions)) sessions.emplace_back();
        sessions[slot] = std::move(session);
        *rsd_p = FIRST_HANDLE + static_cast<int32_t>(slot);
        return 0;
    });
}

int32_t mat__raster_add_special(int32_t rsd, const mat__raster_special_t *sym_shape) {
    CHECK(is_open(rsd));
    CHECK(IS_PTR(sym_shape));
    CHECK(sym_shape->num_shapes == 0 || IS_PTR(sym_shape->shapes));
    CHECK_ALLOC(sym_shape->sym != UINT32_MAX);

    return mat_no_throw(MAT_RASTER_ERR_MEMORY, [&] { return session_of(rsd).add_special(*sym_shape); });
}

int32_t mat__raster_shape(int32_t rsd, const mat__raster_shape_t *shape_p) {
    CHECK(is_open(rsd));
    CHECK(IS_PTR(shape_p));

    return mat_no_throw(MAT_RASTER_ERR_MEMORY, [&] { return session_of(rsd).add(*shape_p); });
}

int32_t mat__raster_get_line(int32_t rsd, mat__raster_line_t **line_p) {
    CHECK(is_open(rsd));
    CHECK(IS_PTR(line_p));

    return mat_no_throw(MAT_RASTER_ERR_MEMORY, [&] { return session_of(rsd).next_line(line_p); });
}

int32_t mat__raster_get_line_reset(int32_t rsd) {
    CHECK(is_open(rsd));

    session_of(rsd).rewind();
    return 0;
}

int32_t mat__raster_close(int32_t rsd) {
    CHECK(is_open(rsd));

    sessions[rsd - FIRST_HANDLE].reset();
    return 0;
}

int32_t mat__raster_int_line(const mat__raster_line_t *line1_p, const mat__raster_line_t *line2_p,
                             mat__raster_line_t *int_line_p) {
    CHECK(IS_PTR(line1_p) && IS_PTR(line2_p) && IS_PTR(int_line_p));
    CHECK(has_its_runs(line1_p) && has_its_runs(line2_p));

    const mat__raster_line_t line1 = *line1_p, line2 = *line2_p;
    *int_line_p = {};
    return mat_no_throw(MAT_RASTER_ERR_MEMORY, [&] {
        mat_raster_runs_t common;
        for (int32_t i = 0, j = 0; i < line1.num_runs && j < line2.num_runs;) {
            const auto a = line1.runs[i].r, b = line2.runs[j].r;
            if (b.end > a.start && b.start < a.end) {
                const int32_t cs = std::max(a.start, b.start), ce = std::min(a.end, b.end);
                CHECK(cs < ce);
                common.push_back({{cs, ce}});
            }
            ++(b.end >= a.end ? i : j);
        }
        const int32_t count = static_cast<int32_t>(common.size());
        *int_line_p = {0, host_array_of(common), count, count};
        return 0;
    });
}
