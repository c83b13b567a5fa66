// Reads contours and shapes in the format of debug_format.h, and replays computations on them.
//
// The file is not trusted. Records are collected as they come, so a false count allocates nothing, and every count and
// record number is checked before the contour is handed out.
#define MAT_MODULE "mat/mat_debug"
#include <charconv>
#include <span>
#include <string_view>

#include "analysis/debug/debug_format.h"
#include "kernel/base/check.h"
#include "kernel/base/dump_file.h"
#include "kernel/base/holders.h"
#include "kernel/base/shapes.h"
#include "mat/debug.h"
#include "mat/int.h"

namespace {

constexpr char INPUT_PATH[] = "C:/tmp/mat_debug.in";
constexpr int32_t LINE_SIZE = 200;  // A longer line is read as several.
constexpr int32_t FIRST_POINT_CAPACITY = 10;

// Fields are taken by position, one a line; their names are not checked. One that does not parse keeps its value.
class reader_t {
public:
    explicit reader_t(std::FILE *input) : file(input) {}

    bool has_ended() const { return ended; }

    // Reads up to the next line that contains the key.
    bool find(std::string_view key) {
        while (next_line()) {
            if (line.find(key) != line.npos) return true;
        }
        return false;
    }

    // The first type whose name the current line contains, or else the last of the table.
    uint32_t type_in_line(std::span<const mat_debug_type_name_t> names) const {
        for (const mat_debug_type_name_t &entry : names) {
            if (line.find(entry.name) != line.npos) return entry.type;
        }
        return names.back().type;
    }

    int32_t integer(const char *, int32_t value) {
        if (next_value()) take_number(value);
        return value;
    }
    int32_t length(const char *name, int32_t value) { return integer(name, value); }
    mat__point_t point(const char *, mat__point_t p) {
        if (next_value() && take('(') && take_number(p.x) && take(',')) take_number(p.y);
        return p;
    }
    bool boolean(const char *, bool value) { return next_value() ? take('T') : value; }
    bool cap(const char *, bool is_square) { return next_value() ? take('S') : is_square; }

private:
    bool next_line() {
        ended = ended || !std::fgets(buffer, LINE_SIZE, file);
        line = ended ? "" : buffer;
        return !ended;
    }

    void skip_blanks() { line.remove_prefix(std::min(line.find_first_not_of(" \t\r\n"), line.size())); }

    // Moves behind the equals sign of the next line that is not blank.
    bool next_value() {
        while (next_line()) {
            skip_blanks();
            if (line.empty()) continue;
            line.remove_prefix(std::min(line.find('='), line.size()));
            return take('=');
        }
        return false;
    }

    bool take(char wanted) {
        skip_blanks();
        if (!line.starts_with(wanted)) return false;
        line.remove_prefix(1);
        return true;
    }

    bool take_number(int32_t &value) {
        take('+');
        const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), value);
        line.remove_prefix(static_cast<size_t>(end - line.data()));
        return error == std::errc();
    }

    std::FILE *file;
    char buffer[LINE_SIZE];
    std::string_view line;  // The part of the buffer that is still to be parsed.
    bool ended = false;
};

// Opens the input file for the time of `read`, which returns a status.
template <class Read>
int32_t with_input(Read &&read) {
    const mat_file file(std::fopen(INPUT_PATH, "r"));
    CHECK_AS(file != nullptr, "FP != ((void *)0)");

    reader_t in(file.get());
    return mat_no_throw(MAT_DEBUG_ERR_ARGUMENT, [&] { return read(in); });
}

// The list stays empty when the file has no further record.
int32_t read_records(reader_t &in, mat_vector<mat__cont_rec_t> &records) {
    for (int64_t i = 0, count = 1; i < count; ++i) {
        const bool found = in.find("MAT_CONT_TYPE_");
        if (!found && i == 0) return 0;
        CHECK(found);
        const uint32_t type = in.type_in_line(MAT_DEBUG_RECORD_NAMES);
        CHECK(i != 0 || type == 0 || type == 1);
        if (type == MAT_CONT_TYPE_HDR) CHECK(i == 0);
        if (type == MAT_CONT_TYPE_NULL) FAIL_CHECK("type & 0");

        mat__cont_rec_t rec = {};
        rec.flags.type = type;
        mat_debug_record_fields(in, rec);
        CHECK(!in.has_ended());
        records.push_back(rec);
        if (i > 0) continue;
        count = is_poly_rec(rec) ? int64_t{rec.e.poly.nedge} + 2 : rec.e.hdr.nrec;
        CHECK(count >= 2 && count <= INT32_MAX - 2);
    }
    return 0;
}

// Links are followed from island to island in inherited order. Any other polygon may keep the `next_isl` of the contour
// that it came from.
int32_t check_polygon(const mat_vector<mat__cont_rec_t> &records, int32_t at) {
    const int32_t count = static_cast<int32_t>(records.size());
    const auto &poly = records[at].e.poly;
    CHECK(poly.nedge >= 0 && poly.nedge <= count - at - 2);
    CHECK(poly.ntop >= -1 && poly.ntop < std::max(poly.nedge, 1));
    const bool is_chained = records[0].flags.type == MAT_CONT_TYPE_HDR && records[0].e.hdr.flags.is_inh;
    if (!is_chained || !poly.flags.is_island || poly.next_isl == -1) return 0;

    CHECK(poly.next_isl > at && poly.next_isl < count);
    CHECK(is_poly_rec(records[poly.next_isl]));
    return 0;
}

int32_t read_contour(reader_t &in, mat_cont_holder &result) {
    mat_vector<mat__cont_rec_t> records;
    TRY(read_records(in, records));
    if (records.empty()) return 0;

    const int32_t count = static_cast<int32_t>(records.size());
    for (int32_t i = 0; i < count; ++i) {
        if (!is_poly_rec(records[i])) continue;
        TRY(check_polygon(records, i));
        records[i].e.poly.nalloc = i == 0 ? count : -1;
    }
    if (!is_poly_rec(records[0])) {
        records[0].e.hdr.nalloc = count;
        records[0].e.hdr.h_ind_id = -1;  // The table that the file names belongs to another contour.
    }

    void *c = mem_block(vez__mem_calloc(records.size(), sizeof(mat__cont_rec_t), 0, MAT_MODULE, __LINE__));
    CHECK_AS(IS_PTR(c), "c != ((void *)0)");
    result.reset(static_cast<mat__cont_rec_t *>(c));
    std::ranges::copy(records, result.cont);
    return 0;
}

// A shape with the owner of its contour.
struct owned_shape_t {
    mat__shape_t shape = blank_shape({});
    mat_cont_holder cont;
};

int32_t read_shape(reader_t &in, owned_shape_t &result) {
    if (!in.find("MAT_SHAPE") || !in.find("MAT_SHAPE_")) return 0;

    result.shape.type = in.type_in_line(MAT_DEBUG_SHAPE_NAMES);
    if (result.shape.type == MAT_SHAPE_CONT) {
        TRY(read_contour(in, result.cont));
        result.shape.s.cont = result.cont;
        return 0;
    }
    if (!mat_debug_shape_fields(in, result.shape)) FAIL_CHECK("type & 0");
    return 0;
}

int32_t read_two_shapes(owned_shape_t &first, owned_shape_t &second) {
    return with_input([&](reader_t &in) {
        TRY(read_shape(in, first));
        return read_shape(in, second);
    });
}

}  // namespace

int32_t mat__debug_read_cont(mat__cont_rec_t **cont_p) {
    CHECK(IS_PTR(cont_p));

    mat_cont_holder cont;
    TRY(with_input([&](reader_t &in) { return read_contour(in, cont); }));
    *cont_p = cont.release();
    return 0;
}

int32_t mat__debug_read_shape(mat__shape_t *shape) {
    CHECK(IS_PTR(shape));

    owned_shape_t read;
    *shape = read.shape;
    TRY(with_input([&](reader_t &in) { return read_shape(in, read); }));
    *shape = read.shape;
    read.cont.release();
    return 0;
}

int32_t mat__debug_dist() {
    owned_shape_t first, second;
    TRY(read_two_shapes(first, second));
    mat__dist_t dist = {};
    TRY(mat__dist(&first.shape, &second.shape, &dist, DIST_MODE_FULL));
    return mat__debug_write_dist(&dist);
}

int32_t mat__debug_int() {
    owned_shape_t first, second;
    TRY(read_two_shapes(first, second));
    mat_ip_holder points;
    mat__ip_t *ip = nullptr;
    TRY(points.ready(FIRST_POINT_CAPACITY, &ip));
    TRY(mat__int(&first.shape, &second.shape, ip, 0));
    return mat__debug_write_int(ip);
}
