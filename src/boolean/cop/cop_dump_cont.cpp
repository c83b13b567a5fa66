// A contour in a debug dump: each polygon is its start point, followed by the end of each edge.
#define MAT_MODULE "mat/mat_cop"
#include "boolean/cop/cop_dump_cont.h"

#include "kernel/base/check.h"
#include "kernel/base/records.h"

int32_t mat_cop_dump_cont(const mat__cont_rec_t *contour, std::FILE *fp) {
    CHECK(fp != nullptr && IS_PTR(contour) && IS_CONT_OR_POLY(contour), 0);

    std::fputs("C\n", fp);
    each_poly(contour, [&](const mat__cont_rec_t *poly, int32_t) {
        const int32_t nedge = poly->e.poly.nedge;
        const mat__point_t start = nedge > 0 ? poly[2].e.seg.ps : mat__point_t{};
        std::fprintf(fp, "%c %d %d %d\n", is_island(poly) ? 'i' : 'h', nedge, start.x, start.y);
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            const auto &[ps, pe, pc, flags] = edge.e.curve;
            if (is_seg(edge)) std::fprintf(fp, "e %d %d\n", pe.x, pe.y);
            if (is_arc(edge)) std::fprintf(fp, "c %d %d %d %d %c\n", pe.x, pe.y, pc.x, pc.y, flags.cw ? 'c' : 'n');
        }
    });
    std::fputs("E\n", fp);
    return 0;
}
