// Conversions between the library's records and Quelm's exchange records: flag bits become whole bytes, a width word
// becomes cap and half width.
#define MAT_MODULE "mat/mat_util"
#include "boolean/cop/cop_internal.h"
#include "kernel/base/check.h"
#include "kernel/base/memory.h"
#include "kernel/base/records.h"
#include "mat/cont.h"

namespace {

// Coordinates pass unchanged in both directions, with no scaling or offset, so from_q undoes to_q
// exactly.
mat__qpoint_t to_q(const mat__point_t &p) {
    return {p.x, p.y};
}

mat__point_t from_q(const mat__qpoint_t &p) {
    return {p.x, p.y};
}

// The bytes are compared with 0 rather than cut down to one bit. A byte of 2 therefore means true,
// where keeping its lowest bit would give false.
mat__arc_flags_t arc_flags(uint8_t cw, uint8_t convexity) {
    return {cw != 0, convexity != 0, 0};
}

// One record there; false when its type is none of a contour's.
bool rec_to_q(const mat__cont_rec_t &m, mat__qcont_rec_t &f) {
    f = {};
    f.type = m.flags.type;
    switch (m.flags.type) {
    case MAT_CONT_TYPE_HDR:
        f.e.hdr.nrec = m.e.hdr.nrec;
        f.e.hdr.nalloc = m.e.hdr.nalloc;
        // The id is not carried over: both directions write -1 instead of the source's value.
        f.e.hdr.h_ind_id = -1;
        f.e.hdr.is_inh = m.e.hdr.flags.is_inh;
        f.e.hdr.ndel = m.e.hdr.ndel;
        return true;
    case MAT_CONT_TYPE_POLY:
        f.e.poly.nedge = m.e.poly.nedge;
        f.e.poly.nalloc = m.e.poly.nalloc;
        f.e.poly.ntop = m.e.poly.ntop;
        f.e.poly.ytop = m.e.poly.ytop;
        f.e.poly.next_isl = m.e.poly.next_isl;
        f.e.poly.is_island = m.e.poly.flags.is_island;
        f.e.poly.is_checked = m.e.poly.flags.is_checked;
        return true;
    case MAT_CONT_TYPE_LIM: {
        const mat__limits_t &box = m.e.lim.limits;
        // The values are matched by position, so this list must follow the field order of the
        // exchange record.
        f.e.lim = {m.e.lim.xff, m.e.lim.yff, box.x_min, box.y_min, box.x_max, box.y_max, 0};
        return true;
    }
    case MAT_CONT_TYPE_SEG:
        f.e.seg.ps = to_q(m.e.seg.ps);
        f.e.seg.pe = to_q(m.e.seg.pe);
        return true;
    case MAT_CONT_TYPE_CURVE: {
        const mat__curve_t &c = m.e.curve;
        f.e.curve = {to_q(c.ps), to_q(c.pe), to_q(c.pc), uint8_t(c.flags.cw), uint8_t(c.flags.convexity), {}};
        return true;
    }
    default:
        // A deleted record is accepted, but only its type is carried over.
        return m.flags.type == MAT_CONT_TYPE_DEL;
    }
}

// And back.
bool rec_from_q(const mat__qcont_rec_t &f, mat__cont_rec_t &m) {
    // This wipes m before f is read, so the two must not be the same memory. mat_util_take_qcont,
    // which converts in place, passes a copy for that reason.
    m = {};
    // The mask fits the type into its flag field, while the switch tests the unmasked value. A
    // type of 17 would be stored as 1 but is not converted as type 1.
    m.flags.type = f.type & 15;
    switch (f.type) {
    case MAT_CONT_TYPE_HDR:
        m.e.hdr.nrec = f.e.hdr.nrec;
        m.e.hdr.nalloc = f.e.hdr.nalloc;
        m.e.hdr.h_ind_id = -1;
        m.e.hdr.flags.is_inh = f.e.hdr.is_inh != 0;
        m.e.hdr.ndel = f.e.hdr.ndel;
        return true;
    case MAT_CONT_TYPE_POLY:
        m.e.poly.nedge = f.e.poly.nedge;
        m.e.poly.nalloc = f.e.poly.nalloc;
        m.e.poly.ntop = f.e.poly.ntop;
        m.e.poly.ytop = f.e.poly.ytop;
        m.e.poly.next_isl = f.e.poly.next_isl;
        m.e.poly.flags.is_island = f.e.poly.is_island != 0;
        m.e.poly.flags.is_checked = f.e.poly.is_checked != 0;
        return true;
    case MAT_CONT_TYPE_LIM:
        m.e.lim.xff = f.e.lim.xff;
        m.e.lim.yff = f.e.lim.yff;
        m.e.lim.limits = {f.e.lim.x_min, f.e.lim.y_min, f.e.lim.x_max, f.e.lim.y_max};
        return true;
    case MAT_CONT_TYPE_SEG:
        m.e.seg = {from_q(f.e.seg.ps), from_q(f.e.seg.pe)};
        return true;
    case MAT_CONT_TYPE_CURVE: {
        const auto &c = f.e.curve;
        m.e.curve = {from_q(c.ps), from_q(c.pe), from_q(c.pc), arc_flags(c.cw, c.convexity)};
        return true;
    }
    default:
        return f.type == MAT_CONT_TYPE_DEL;
    }
}

}  // namespace

// Polygons and contours get newly allocated arrays that belong to the caller afterwards. The
// target is overwritten without being released, so it must not hold the last pointer to an earlier
// array.
int32_t mat_util_shape_to_qshape(const mat__shape_t *m, mat__qshape_t *vf) {
    CHECK(IS_PTR(m) && IS_PTR(vf));

    mat__qshape_t *f = vf;
    *f = {};
    f->type = m->type;
    switch (mat__shape_type_t(m->type)) {
    case MAT_SHAPE_POINT:
        f->s.point = to_q(m->s.point);
        return 0;
    case MAT_SHAPE_SEG:
        f->s.seg = {to_q(m->s.seg.ps), to_q(m->s.seg.pe)};
        return 0;
    case MAT_SHAPE_CURVE: {
        const mat__curve_t &c = m->s.curve;
        f->s.curve = {to_q(c.ps), to_q(c.pe), to_q(c.pc), uint8_t(c.flags.cw), uint8_t(c.flags.convexity)};
        return 0;
    }
    case MAT_SHAPE_LINE: {
        const mat__line_t &l = m->s.line;
        f->s.line = {to_q(l.seg.ps), to_q(l.seg.pe), l.w.cap, l.w.r};
        return 0;
    }
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        // A square is read through the circle member as well, which relies on both having the same
        // layout of centre and size.
        f->s.circle = {to_q(m->s.circle.pc), m->s.circle.r};
        return 0;
    case MAT_SHAPE_RECT:
        f->s.rect = {to_q(m->s.rect.pll), m->s.rect.w, m->s.rect.h};
        return 0;
    case MAT_SHAPE_ARC: {
        const mat__arc_t &a = m->s.arc;
        f->s.arc = {to_q(a.ps), to_q(a.pe), to_q(a.pc), uint8_t(a.flags.cw), uint8_t(a.flags.convexity),
                    {},         a.w.cap,    a.w.r};
        return 0;
    }
    case MAT_SHAPE_POLY: {
        const int32_t num_p = m->s.poly.num_p;
        // A polygon without points may have a null array; one with points may not.
        CHECK(num_p >= 0 && (num_p == 0 || IS_PTR(m->s.poly.p)));
        f->s.poly.p = NEW_ARRAY(mat__qpoint_t, num_p);
        CHECK_ALLOC(IS_PTR(f->s.poly.p));
        // The count is stored only once the array exists, so a failed allocation never pairs it
        // with missing points.
        f->s.poly.num_p = num_p;
        for (int32_t i = 0; i < num_p; ++i)
            f->s.poly.p[i] = to_q(m->s.poly.p[i]);
        return 0;
    }
    case MAT_SHAPE_CONT:
        TRY(mat_util_cont_to_qcont(m->s.cont, &f->s.cont));
        return 0;
    case MAT_SHAPE_NULL:
        break;
    }
    // Supported types return from their own case, so only null shapes and unknown types end here.
    // The type has already been written to the target by then.
    FAIL_CHECK("m->type & 0");
}

int32_t mat_util_cont_to_qcont(const mat__cont_rec_t *m, mat__qcont_rec_t **vf_p) {
    CHECK(IS_PTR(m) && IS_PTR(vf_p));

    *vf_p = nullptr;
    int32_t count;
    // A lone polygon has two records ahead of its first edge, so 4 edges make 6 records. For a
    // full contour the library supplies the count.
    if (IS_POLY(m)) {
        count = m->e.poly.nedge + 2;  // closed or not
    } else {
        TRY(mat__cont_get_nrec(m, &count));
    }
    // Also stops a negative edge count before it turns into a huge size_t: nedge = -3 gives -1 and
    // is refused.
    CHECK(count >= 2);
    auto *f = static_cast<mat__qcont_rec_t *>(
        mem_block(vez__mem_malloc(size_t(count) * sizeof(mat__qcont_rec_t), 1, MAT_MODULE, __LINE__)));
    CHECK_ALLOC(IS_PTR(f));
    // The first record takes over the source's nalloc here. It is replaced by count after the
    // loop, because the new block has room for exactly that many records.
    for (int32_t i = 0; i < count; ++i) {
        // One unknown record spoils the whole copy. The block is released and the caller's pointer
        // stays null, as it is set only after the last record.
        if (rec_to_q(m[i], f[i])) continue;
        FREE_ARRAY(f);
        FAIL_CHECK("((&m[i])->flags.type) & 0");
    }
    (f->type == MAT_CONT_TYPE_HDR ? f->e.hdr.nalloc : f->e.poly.nalloc) = count;
    *vf_p = f;
    return 0;
}

// Unlike the opposite direction, this does not clear the target first; it writes the type and the
// fields of the matching member.
int32_t mat_util_qshape_to_shape(const mat__qshape_t *vf, mat__shape_t *m) {
    CHECK(IS_PTR(vf) && IS_PTR(m));

    const mat__qshape_t *f = vf;
    m->type = f->type;
    switch (mat__shape_type_t(f->type)) {
    case MAT_SHAPE_POINT:
        m->s.point = from_q(f->s.point);
        return 0;
    case MAT_SHAPE_SEG:
        m->s.seg = {from_q(f->s.seg.ps), from_q(f->s.seg.pe)};
        return 0;
    case MAT_SHAPE_CURVE: {
        const auto &c = f->s.curve;
        m->s.curve = {from_q(c.ps), from_q(c.pe), from_q(c.pc), arc_flags(c.cw, c.convexity)};
        return 0;
    }
    case MAT_SHAPE_LINE: {
        const auto &l = f->s.line;
        // The masks fit cap and half width into 1 and 31 bits. The half width should not be
        // negative, since -1 would turn into 2147483647.
        m->s.line = {{from_q(l.ps), from_q(l.pe)}, {l.cap & 1, l.r & 0x7fffffff}};
        return 0;
    }
    case MAT_SHAPE_CIRCLE:
    case MAT_SHAPE_SQUARE:
        m->s.circle = {from_q(f->s.circle.pc), f->s.circle.r};
        return 0;
    case MAT_SHAPE_RECT:
        m->s.rect = {from_q(f->s.rect.pll), f->s.rect.w, f->s.rect.h};
        return 0;
    case MAT_SHAPE_ARC: {
        const auto &a = f->s.arc;
        m->s.arc = {
            from_q(a.ps), from_q(a.pe), from_q(a.pc), arc_flags(a.cw, a.convexity), {a.cap & 1, a.r & 0x7fffffff}};
        return 0;
    }
    case MAT_SHAPE_POLY: {
        const int32_t num_p = f->s.poly.num_p;
        m->s.poly.p = NEW_ARRAY(mat__point_t, num_p);
        CHECK_ALLOC(IS_PTR(m->s.poly.p));
        // The array is exactly as long as the polygon, so capacity and count start out equal.
        m->s.poly.num_p = m->s.poly.num_alloc = num_p;
        for (int32_t i = 0; i < num_p; ++i)
            m->s.poly.p[i] = from_q(f->s.poly.p[i]);
        return 0;
    }
    case MAT_SHAPE_CONT:
        // The contour may come back simpler than it went in, because one without an island is
        // replaced by an empty one.
        TRY(mat_util_qcont_to_cont(f->s.cont, &m->s.cont));
        return 0;
    case MAT_SHAPE_NULL:
        break;
    }
    FAIL_CHECK("f->type & 0");
}

// The source is only read and stays with the caller, while the result is a new block.
// mat_util_take_qcont is the variant that reuses the source's block.
int32_t mat_util_qcont_to_cont(const mat__qcont_rec_t *vf, mat__cont_rec_t **m_p) {
    CHECK(IS_PTR(vf) && IS_PTR(m_p));

    *m_p = nullptr;
    const mat__qcont_rec_t *f = vf;
    int32_t count;
    if (f->type == MAT_CONT_TYPE_POLY) {
        count = f->e.poly.nedge + 2;
    } else if (f->type == MAT_CONT_TYPE_HDR) {
        count = f->e.hdr.nrec;
        // A contour with holes but no island becomes a fresh one created with two records. Below
        // three records there is no polygon to look at, so it is copied as it is.
        if (count >= 3 && mat_util_qcont_hole_check(f)) return mat__cont_create_fn(2, m_p, MAT_MODULE, __LINE__);
    } else {
        return MAT_UTIL_ERR_ARGUMENT;
    }
    auto *m = static_cast<mat__cont_rec_t *>(
        mem_block(vez__mem_malloc(size_t(count) * sizeof(mat__cont_rec_t), 0, MAT_MODULE, __LINE__)));
    CHECK_ALLOC(IS_PTR(m));
    for (int32_t i = 0; i < count; ++i) {
        if (rec_from_q(f[i], m[i])) continue;
        FREE_ARRAY(m);
        FAIL_CHECK("f[i].type & 0");
    }
    (f->type == MAT_CONT_TYPE_HDR ? m->e.hdr.nalloc : m->e.poly.nalloc) = count;
    *m_p = m;
    return 0;
}

// Turns the usual contour into library records within its own block, which saves an allocation.
// *f_p is then null and the block belongs to *m_p. In other cases the result is a copy and *f_p is
// left untouched, so the caller still has to release whatever it points to.
int32_t mat_util_take_qcont(mat__qcont_rec_t **f_p, mat__cont_rec_t **m_p) {
    // Converting in place needs record i to start at the same byte in both forms.
    static_assert(sizeof(mat__qcont_rec_t) == sizeof(mat__cont_rec_t));
    mat__qcont_rec_t *f = *f_p;
    // The count is tested before f[2] is read. An island as the first polygon already rules out
    // the holes-only case, so mat_util_qcont_hole_check need not run on this path.
    const bool usual = IS_PTR(f) && f->type == MAT_CONT_TYPE_HDR && f->e.hdr.nrec > 2 &&
                       f[2].type == MAT_CONT_TYPE_POLY && f[2].e.poly.is_island;
    if (!usual) return mat_util_qcont_to_cont(f, m_p);

    const int32_t count = f->e.hdr.nrec;
    auto *m = reinterpret_cast<mat__cont_rec_t *>(f);
    for (int32_t i = 0; i < count; ++i) {
        // f[i] and m[i] are the same memory, and rec_from_q clears its target before reading the
        // source, so the record is copied out first.
        const mat__qcont_rec_t rec = f[i];
        CHECK_AS(rec_from_q(rec, m[i]), "f[i].type & 0");
    }
    m->e.hdr.nalloc = count;
    *m_p = m;
    *f_p = nullptr;
    return 0;
}

// Tells whether a contour lacks an island; one with no polygons at all also gives true. The first
// island found settles the answer.
bool mat_util_qcont_hole_check(const mat__qcont_rec_t *f) {
    CHECK(f[0].type == 0, false);
    int32_t hole_cnt = 0;
    // Polygons start at index 2, behind the contour's two leading records.
    for (int32_t i = 2; i < f->e.hdr.nrec; ++i) {
        if (f[i].type != MAT_CONT_TYPE_POLY) continue;
        if (f[i].e.poly.is_island) return false;
        ++hole_cnt;
        // Together with the loop's own step this lands on the record after the last edge. A hole
        // at index 2 with 4 edges fills 2 to 7: i becomes 7, then 8.
        i += f[i].e.poly.nedge + 1;
    }
    SOFT_CHECK(hole_cnt <= 1);
    return true;
}
