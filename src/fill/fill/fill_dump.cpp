// The text dump of a contour that could not be partitioned: the setup, then each polygon as a start and its edges'
// ends.
#define MAT_MODULE "mat/mat_fill"
#include "fill/fill/fill_partition.h"
#include "kernel/base/dump_file.h"

void mat_fill_dump(const mat__cont_rec_t *cont, const mat__fill_setup_t &setup) {
    const mat_file file = mat_open_dump_file("/tmp/mat_fill");
    std::FILE *fp = file.get();
    CHECK_AS(fp, "fp != ((void *)0)", void());

    std::fprintf(fp, "SMR %d\nSXR %d\nSMS %d\nSXS %d\nSAC %d\nSOV %d\n", setup.round.min, setup.round.max,
                 setup.square.min, setup.square.max, setup.accuracy, setup.overlap);
    each_poly(cont, [&](const mat__cont_rec_t *poly, int32_t) {
        const int32_t nedge = poly->e.poly.nedge;
        const mat__point_t start = nedge > 0 ? poly[2].e.seg.ps : mat__point_t{};
        std::fprintf(fp, "%c %d %d %d\n", is_island(poly) ? 'i' : 'h', nedge, start.x, start.y);
        for (const mat__cont_rec_t &edge : edges_of(poly)) {
            const mat__curve_t &c = edge.e.curve;
            if (is_seg(edge)) {
                std::fprintf(fp, "e %d %d\n", edge.e.seg.pe.x, edge.e.seg.pe.y);
            } else {
                std::fprintf(fp, "c %d %d %d %d %c\n", c.pe.x, c.pe.y, c.pc.x, c.pc.y, c.flags.cw ? 'c' : 'n');
            }
        }
    });
}
