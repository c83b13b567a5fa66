// Intersects any two shapes: the pair of their types selects the routine.
#define MAT_MODULE "mat/mat_int"
#include "kernel/int/int.h"

#include <utility>

#include "kernel/base/check.h"
#include "kernel/base/shapes.h"
#include "kernel/base/uneven_arc.h"

namespace {

// `a` is the shape with the smaller type; of two with one type, the caller's first.
int32_t intersect_pair(const mat__shape_t &a, const mat__shape_t &b, mat__ip_t &ip, int32_t append) {
    constexpr uint32_t SEG = MAT_SHAPE_SEG, CURVE = MAT_SHAPE_CURVE, LINE = MAT_SHAPE_LINE, CIRCLE = MAT_SHAPE_CIRCLE,
                       SQUARE = MAT_SHAPE_SQUARE, RECT = MAT_SHAPE_RECT, ARC = MAT_SHAPE_ARC, CONT = MAT_SHAPE_CONT;
    // clang-format off
    switch (a.type | b.type) {
    case SEG: return mat__int_seg2seg(&a.s.seg, &b.s.seg, &ip, append);
    case CURVE: return mat__int_curve2curve(&a.s.curve, &b.s.curve, &ip, append);
    case SEG | CURVE: return mat__int_seg2curve(&a.s.seg, &b.s.curve, &ip, append);
    case LINE: return mat_int_line2line(a.s.line, b.s.line, ip, append);
    case SEG | LINE: return mat__int_seg2line(&a.s.seg, &b.s.line, &ip, append);
    case CURVE | LINE: return mat__int_line2curve(&b.s.line, &a.s.curve, &ip, append);
    case CIRCLE: return mat__int_circle2circle(&a.s.circle, &b.s.circle, &ip, append);
    case SEG | CIRCLE: return mat__int_seg2circle(&a.s.seg, &b.s.circle, &ip, append);
    case CURVE | CIRCLE: return mat__int_circle2curve(&b.s.circle, &a.s.curve, &ip, append);
    case LINE | CIRCLE: return mat_int_line2circle(a.s.line, b.s.circle, ip, append);
    case SQUARE: return mat_int_square2square(a.s.square, b.s.square, ip, append);
    case SEG | SQUARE: return mat__int_seg2square(&a.s.seg, &b.s.square, &ip, append);
    case CURVE | SQUARE: return mat_int_square2curve(b.s.square, a.s.curve, ip, append);
    case LINE | SQUARE: return mat_int_line2square(a.s.line, b.s.square, ip, append);
    case CIRCLE | SQUARE: return mat_int_square2circle(b.s.square, a.s.circle, ip, append);
    case RECT: return mat_int_rect2rect(a.s.rect, b.s.rect, ip, append);
    case SEG | RECT: return mat__int_seg2rect(&a.s.seg, &b.s.rect, &ip, append);
    case CURVE | RECT: return mat__int_rect2curve(&b.s.rect, &a.s.curve, &ip, append);
    case LINE | RECT: return mat__int_line2rect(&a.s.line, &b.s.rect, &ip, append);
    case CIRCLE | RECT: return mat_int_circle2rect(a.s.circle, b.s.rect, ip, append);
    case SQUARE | RECT: return mat_int_square2rect(a.s.square, b.s.rect, ip, append);
    case ARC: return mat_int_arc2arc(a.s.arc, b.s.arc, ip, append);
    case SEG | ARC: return mat_int_seg2arc(a.s.seg, b.s.arc, ip, append);
    case CURVE | ARC: return mat_int_arc2curve(b.s.arc, a.s.curve, ip, append);
    case LINE | ARC: return mat_int_line2arc(a.s.line, b.s.arc, ip, append);
    case CIRCLE | ARC: return mat_int_circle2arc(a.s.circle, b.s.arc, ip, append);
    case SQUARE | ARC: return mat_int_square2arc(a.s.square, b.s.arc, ip, append);
    case RECT | ARC: return mat_int_rect2arc(a.s.rect, b.s.arc, ip, append);
    case CONT: return mat_int_cont2cont(a.s.cont, b.s.cont, ip, append);
    case SEG | CONT: return mat_int_seg2cont_pts(a.s.seg, b.s.cont, ip, append);
    case CURVE | CONT: return mat_int_curve2cont_pts(a.s.curve, b.s.cont, ip, append);
    case LINE | CONT: return mat_int_line2cont(a.s.line, b.s.cont, ip, append);
    case CIRCLE | CONT: return mat__int_circle2cont(&a.s.circle, b.s.cont, &ip, append);
    case SQUARE | CONT: return mat_int_square2cont(a.s.square, b.s.cont, ip, append);
    case RECT | CONT: return mat_int_rect2cont(a.s.rect, b.s.cont, ip, append);
    case ARC | CONT: return mat_int_arc2cont(a.s.arc, b.s.cont, ip, append);
    }
    // clang-format on
    FAIL_CHECK("0", MAT_INT_ERR_PAIR);
}

}  // namespace

int32_t mat__int(const mat__shape_t *shape1, const mat__shape_t *shape2, mat__ip_t *ip, int32_t append) {
    CHECK(IS_PTR(shape1) && IS_PTR(shape2));
    CHECK(IS_PTR(ip));
    mat_int_reset(*ip, append);
    CHECK_AS(is_one_type(shape1->type) && is_one_type(shape2->type), "0", MAT_INT_ERR_PAIR);

    mat_uneven_arc_t arc1, arc2;
    TRY(arc1.replace_by_outline(shape1));
    TRY(arc2.replace_by_outline(shape2));
    if (shape1->type > shape2->type) std::swap(shape1, shape2);
    TRY(intersect_pair(*shape1, *shape2, *ip, append));
    return 0;
}
