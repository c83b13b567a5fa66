// The debug dump of a session's elements, one item a line, written when the debug switch "mat_raster" is on.
#define MAT_MODULE "mat/mat_raster"
#include "boolean/cop/cop_dump_cont.h"
#include "boolean/raster/raster_internal.h"
#include "kernel/base/dump_file.h"

namespace {

mat_kept<mat_file> kept;
mat_file &file = kept.value;  // It belongs to the session that was opened last.
uint8_t polarity = 1;         // The polarity that the file has announced last.

void dump_shape(const mat__shape_t &shape, std::FILE *out) {
    const auto &s = shape.s;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_LINE:
        std::fprintf(out, "l %d %d %d %d %d %s\n", s.line.seg.ps.x, s.line.seg.ps.y, s.line.seg.pe.x, s.line.seg.pe.y,
                     static_cast<int32_t>(s.line.w.r), s.line.w.cap == MAT_CAP_SQUARE ? "s" : "r");
        break;
    case MAT_SHAPE_CIRCLE:
        std::fprintf(out, "c %d %d %d\n", s.circle.pc.x, s.circle.pc.y, s.circle.r);
        break;
    case MAT_SHAPE_SQUARE:
        std::fprintf(out, "s %d %d %d\n", s.square.pc.x, s.square.pc.y, s.square.r);
        break;
    case MAT_SHAPE_RECT:
        std::fprintf(out, "r %d %d %d %d\n", s.rect.pll.x, s.rect.pll.y, s.rect.w, s.rect.h);
        break;
    case MAT_SHAPE_ARC:
        std::fprintf(out, "a %d %d %d %d %d %d %d %s\n", s.arc.ps.x, s.arc.ps.y, s.arc.pe.x, s.arc.pe.y, s.arc.pc.x,
                     s.arc.pc.y, static_cast<int32_t>(s.arc.w.r), s.arc.flags.cw ? "c" : "n");
        break;
    case MAT_SHAPE_CONT:
        mat_cop_dump_cont(s.cont, out);
        break;
    case MAT_SHAPE_POINT:
    case MAT_SHAPE_SEG:
    case MAT_SHAPE_CURVE:
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
}

}  // namespace

void mat_raster_open_dump_if_wanted() {
    if (!vez__log_print_debug("mat_raster")) return;

    mat_raster_close_dump();
    file = mat_open_dump_file("/tmp/mat_raster");
    if (file) std::fputs("P\n", file.get());
}

void mat_raster_dump_element(const mat__raster_shape_t &element) {
    if (!file) return;

    if (element.polarity != polarity) std::fputs(element.polarity ? "P\n" : "N\n", file.get());
    polarity = element.polarity;
    if (element.kind == MAT_RASTER_KIND_SHAPE) return dump_shape(element.s.shape, file.get());
    const auto [x, y, sym] = element.s.sym;
    std::fprintf(file.get(), "S %d %d %d\n", static_cast<int32_t>(sym), x, y);
}

void mat_raster_dump_special(const mat__raster_special_t &special) {
    if (!file) return;

    std::fprintf(file.get(), "I %d\n", static_cast<int32_t>(special.sym));
    for (const mat__raster_shape_t &element : std::span(special.shapes, special.num_shapes))
        mat_raster_dump_element(element);
    std::fputs("Q\n", file.get());
}

void mat_raster_close_dump() {
    file.reset();
    polarity = 1;
}
