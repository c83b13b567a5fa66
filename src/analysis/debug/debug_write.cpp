// Appends records to the dump file, in the format of debug_format.h.
#define MAT_MODULE "mat/mat_debug"
#include <span>

#include "analysis/debug/debug_format.h"
#include "kernel/base/check.h"
#include "kernel/base/dump_file.h"
#include "mat/debug.h"

namespace {

constexpr char OUTPUT_PATH[] = "C:/tmp/mat_debug.out";
constexpr char SEPARATOR[] = "---------------------------------";
constexpr char NULL_POINTER[] = "NULL POINTER";
constexpr char UNKNOWN_RECORD[] = "Unknown contour record type";
constexpr char UNKNOWN_SHAPE[] = "Unknown shape type";

// Writes lines at one depth of indentation.
struct writer_t {
    std::FILE *file;
    int32_t indent = 0;
    double per_inch = 1;  // The factor from inches to the unit that is shown in brackets.

    writer_t indented() const { return {file, indent + 3, per_inch}; }
    writer_t unindented() const { return {file, 0, per_inch}; }
    double shown(int32_t units) const { return units * per_inch / MAT_UNITS_PER_INCH; }

    void line(const char *text) const { std::fprintf(file, "%*s%s\n", indent, "", text); }
    void word(const char *name, const char *value) const {
        std::fprintf(file, "%*s%s = %s\n", indent, "", name, value);
    }

    int32_t integer(const char *name, int32_t value, const char *suffix = "") const {
        std::fprintf(file, "%*s%s = %d%s\n", indent, "", name, value, suffix);
        return value;
    }
    int32_t length(const char *name, int32_t value) const {
        std::fprintf(file, "%*s%s = %d (%f\")\n", indent, "", name, value, shown(value));
        return value;
    }
    mat__point_t point(const char *name, mat__point_t p) const {
        std::fprintf(file, "%*s%s = (%d, %d) (%f\", %f\")\n", indent, "", name, p.x, p.y, shown(p.x), shown(p.y));
        return p;
    }
    bool boolean(const char *name, bool value) const {
        word(name, value ? "TRUE " : "FALSE");
        return value;
    }
    bool cap(const char *name, bool is_square) const {
        word(name, is_square ? "SQUARE" : "ROUND ");
        return is_square;
    }
};

const char *name_of(uint32_t type, std::span<const mat_debug_type_name_t> names, const char *unknown) {
    const auto found = std::ranges::find(names, type, &mat_debug_type_name_t::type);
    return found == names.end() ? unknown : found->name;
}

// Opens the output file, lets `write` add to it, and closes it.
template <class Write>
int32_t append(Write &&write) {
    mat_file file = mat_open_dump_file(OUTPUT_PATH, mat_dump_mode_t::APPEND);
    CHECK_AS(file != nullptr, "FP != ((void *)0)");

    write(writer_t{file.get()});
    const int status = std::ferror(file.get()) ? EOF : std::fclose(file.release());
    CHECK(status == 0);
    return 0;
}

// The same between two separator lines and under a heading. `write` receives an indented writer.
template <class Write>
int32_t append_framed(const char *heading, Write &&write) {
    return append([&](const writer_t &out) {
        out.line(SEPARATOR);
        out.line(heading);
        write(out.indented());
        out.line(SEPARATOR);
    });
}

void write_records(const writer_t &out, const mat__cont_rec_t *cont) {
    if (!IS_PTR(cont)) return out.unindented().line(NULL_POINTER);

    int64_t count = is_poly_rec(*cont) ? int64_t{cont->e.poly.nedge} + 2 : 1;
    const writer_t fields = out.indented();
    for (int32_t i = 0; i < count; ++i) {
        mat__cont_rec_t rec = cont[i];
        if (rec.flags.type == MAT_CONT_TYPE_HDR) count = rec.e.hdr.nrec;
        out.integer("#", i, name_of(rec.flags.type, MAT_DEBUG_RECORD_NAMES, UNKNOWN_RECORD));
        if (!mat_debug_record_fields(fields, rec)) out.integer(UNKNOWN_RECORD, rec.flags.type);
    }
}

int32_t append_contour(const mat__cont_rec_t *cont, double per_inch) {
    return append([&](writer_t out) {
        out.per_inch = per_inch;
        out.line(SEPARATOR);
        out.line("MAT_SHAPE_CONT");
        write_records(out.indented(), cont);
        if (IS_PTR(cont)) out.line(SEPARATOR);
    });
}

void write_shape(const writer_t &out, mat__shape_t shape) {
    out.line(name_of(shape.type, MAT_DEBUG_SHAPE_NAMES, UNKNOWN_SHAPE));
    const writer_t fields = out.indented();
    if (shape.type == MAT_SHAPE_CONT) return write_records(fields, shape.s.cont);
    if (shape.type == MAT_SHAPE_POLY) return fields.line(" -- unimplemented");
    if (!mat_debug_shape_fields(fields, shape))
        out.unindented().integer(UNKNOWN_SHAPE, static_cast<int32_t>(shape.type));
}

const char *inclusion_name(int32_t inclusion) {
    switch (inclusion) {
    case MAT_DIST_INC_NONE:
        return "MAT_DIST_INC_NONE";
    case MAT_DIST_INC_1_IN_2:
        return "MAT_DIST_INC_1_IN_2";
    case MAT_DIST_INC_2_IN_1:
        return "MAT_DIST_INC_2_IN_1";
    default:
        return "   Unknown inclusion value";
    }
}

}  // namespace

int32_t mat__debug_write_cont(const mat__cont_rec_t *cont) {
    return append_contour(cont, 1);
}

int32_t mat__debug_write_cont_mm(const mat__cont_rec_t *cont) {
    return append_contour(cont, MAT_MM_PER_INCH);
}

int32_t mat__debug_write_shape(const mat__shape_t *shape) {
    if (!IS_PTR(shape)) return append([](const writer_t &out) { out.line(NULL_POINTER); });
    return append_framed("MAT_SHAPE", [&](const writer_t &out) { write_shape(out, *shape); });
}

int32_t mat__debug_write_dist(const mat__dist_t *dist) {
    return append_framed("MAT_DIST", [&](const writer_t &out) {
        if (!IS_PTR(dist)) return out.line(NULL_POINTER);
        out.point("ps", dist->ps);
        out.point("pe", dist->pe);
        out.length("dist", dist->dist);
        out.boolean("intrsect", dist->intersect);
        out.word("inclusion", inclusion_name(dist->inclusion));
    });
}

int32_t mat__debug_write_int(const mat__ip_t *ip) {
    return append_framed("MAT_INT", [&](const writer_t &out) {
        if (!IS_PTR(ip)) return out.line(NULL_POINTER);
        out.integer("magic", ip->magic);
        out.integer("num", ip->num);
        out.integer("alloc", ip->alloc);
        for (int32_t i = 0; IS_PTR(ip->pt) && i < ip->num; ++i)
            out.unindented().point("pt", ip->pt[i]);
        out.boolean("tangent", ip->tangent);
    });
}

int32_t mat__debug_write_memo(const char *text) {
    CHECK(IS_PTR(text));

    return append([&](const writer_t &out) { std::fprintf(out.file, "MEMO - %s\n", text); });
}
