// What the sweep engine writes for those who study a failure. Nothing here fails its caller.
//
//     MAT_COP_DEBUG=1                       the operands before each run, to /tmp/mat_cop
//     MAT_COP_ERR_DEBUG=1                   the operands after each failed try, the critical places, the tangent report
//     MAT_COP_ERR_DEBUG=TANGENT_INACCURACY  the tangent report alone
//     MAT_COP_IND_ERR_DEBUG=1               the operands of a union that fails inside the edit of an indexed plane
//     dump_on_error in the setup            the chains and the points, to the log
#define MAT_MODULE "mat/mat_cop"
#include <cstdlib>
#include <cstring>

#include "boolean/cop/cop_dump_cont.h"
#include "boolean/cop/cop_sweep.h"
#include "kernel/base/dump_file.h"
#include "kernel/base/rough_box.h"
#include "mat/int.h"

namespace {

// The path is fixed, so the operand dumps share one file rather than getting a name per run as the
// tangent report does.
constexpr char OPERAND_FILE[] = "/tmp/mat_cop";
constexpr char RULE[] = "---------------------------------------\n";

// ---- Operands ----

void dump_box(const mat__limits_t &box, std::FILE *fp) {
    // Squares and rectangles both arrive here as boxes, so a reader of the dump can't tell from an
    // r line which of the two the operand was.
    std::fprintf(fp, "r %d %d %d %d\n", box.x_min, box.y_min, box.x_max, box.y_max);
}

// Each shape begins with a letter that tells a reader of the dump how to take the numbers after
// it. Types marked N/I leave only that note, and polygons and null shapes write nothing, so their
// polarity line or node then stands without a shape.
void dump_shape(const mat__shape_t &shape, std::FILE *fp) {
    // These references are bound before the type is known. Their fields may be read only under the
    // matching case, because the members share storage.
    const mat__line_t &line = shape.s.line;
    const mat__arc_t &arc = shape.s.arc;
    switch (mat__shape_type_t(shape.type)) {
    case MAT_SHAPE_POINT:
        std::fputs("Point - N/I\n", fp);
        break;
    case MAT_SHAPE_SEG:
        std::fputs("Seg - N/I\n", fp);
        break;
    case MAT_SHAPE_CURVE:
        std::fputs("Curve - N/I\n", fp);
        break;
    case MAT_SHAPE_LINE:
        // The half width shares a word with the cap flag, and the cast hands %d a plain int. A
        // line from (0, 0) to (100, 0) with half width 5 and a square cap gives "l 0 0 100 0 5 S".
        std::fprintf(fp, "l %d %d %d %d %d %s\n", line.seg.ps.x, line.seg.ps.y, line.seg.pe.x, line.seg.pe.y,
                     static_cast<int32_t>(line.w.r), line.w.cap == MAT_CAP_SQUARE ? "S" : " ");
        break;
    case MAT_SHAPE_CIRCLE:
        std::fprintf(fp, "c %d %d %d\n", shape.s.circle.pc.x, shape.s.circle.pc.y, shape.s.circle.r);
        break;
    case MAT_SHAPE_SQUARE:
        return dump_box(rough_box(shape.s.square), fp);
    case MAT_SHAPE_RECT:
        return dump_box(rough_box(shape.s.rect), fp);
    case MAT_SHAPE_ARC:
        // The order is start, end, centre, half width, then c for clockwise or n for the other
        // way. The cap of an arc is not written.
        std::fprintf(fp, "a %d %d %d %d %d %d %d %s\n", arc.ps.x, arc.ps.y, arc.pe.x, arc.pe.y, arc.pc.x, arc.pc.y,
                     static_cast<int32_t>(arc.w.r), arc.flags.cw ? "c" : "n");
        break;
    case MAT_SHAPE_CONT:
        mat_cop_dump_cont(shape.s.cont, fp);
        break;
    case MAT_SHAPE_POLY:
    case MAT_SHAPE_NULL:
        break;
    }
}

// ---- Chains ----

char mat_cop_bv_char(mat__cop_bv_t bv) {
    // The value is used directly as an index: 0 gives I, 1 gives O, 2 gives B and 3 gives ?. The
    // string must stay in step with the numbering of the enum.
    return "IOB?"[bv];
}

// Follows the next links from first, so edges come out in chain order, not storage order. The edge
// count in the heading is the chain's own counter; comparing it with the lines that follow shows
// whether counter and links agree.
void dump_chain(const mat__cop_gcont_t &chain, int32_t number) {
    vez__log_write_severity(0, " c%d (%d edges) lim=(%d %d) (%d %d) \n-------------------------------------\n", number,
                            chain.num, round_i32(chain.lim.x_min), round_i32(chain.lim.y_min),
                            round_i32(chain.lim.x_max), round_i32(chain.lim.y_max));
    int32_t position = 0;
    // The position counts steps and id is the storage index. With first = 5 and chain[5].next = 2,
    // the lines begin "0 s 5" and "1 s 2" for segments. Only MAT_COP_NONE ends the walk.
    for (int32_t id = chain.first; id != MAT_COP_NONE; id = chain[id].next, ++position) {
        const mat__cop_ledge_t &e = chain[id];
        // Rounding is for display only, so ends that differ by a fraction of a unit can look equal
        // in the log.
        const mat__point_t ps = round_point(e.geom.ps), pe = round_point(e.geom.pe), pc = round_point(e.geom.pc);
        const char bv1 = mat_cop_bv_char(e.f.bv1), bv2 = mat_cop_bv_char(e.f.bv2), bve = mat_cop_bv_char(e.f.bve);
        if (e.is_arc()) {
            vez__log_write_severity(0, "%2d c%2d : %-5d %-5d %-5d %-5d %-5d %-5d %s bv1=%c bv2=%c bve=%c\n", position,
                                    id, ps.x, ps.y, pe.x, pe.y, pc.x, pc.y, e.geom.flags.cw ? "CW" : "CCW", bv1, bv2,
                                    bve);
        } else {
            vez__log_write_severity(0, "%2d s%2d : %-5d %-5d %-5d %-5d bv1=%c bv2=%c bve=%c\n", position, id, ps.x,
                                    ps.y, pe.x, pe.y, bv1, bv2, bve);
        }
    }
}

// An empty loop leaves no trace in the log, not even a heading. Segments and arcs share one
// running number, so the number is the edge's index in the loop.
void dump_loop(const mat_vector<mat__cont_rec_t> &loop) {
    if (!loop.empty()) vez__log_write_severity(0, "res (%d edges)\n", static_cast<int32_t>(loop.size()));
    int32_t position = 0;
    for (const mat__cont_rec_t &edge : loop) {
        const mat__curve_t &c = edge.e.curve;
        if (is_seg(edge)) {
            vez__log_write_severity(0, "s%d : (%-5d %-5d) (%-5d %-5d)\n", position++, c.ps.x, c.ps.y, c.pe.x, c.pe.y);
        } else {
            vez__log_write_severity(0, "c%d : (%-5d %-5d) (%-5d %-5d) c=(%-5d %-5d) %s\n", position++, c.ps.x, c.ps.y,
                                    c.pe.x, c.pe.y, c.pc.x, c.pc.y, c.flags.cw ? "CW" : "CCW");
        }
    }
}

// ---- Critical places ----

// The shapes are points, segments and curves whose unused words are 0.
bool is_same_place(const mat__shape_t &a, const mat__shape_t &b) {
    // Any of the three types is read through the curve member, which covers up to three points.
    // The type must match too: a segment from (5, 5) to (0, 0) would otherwise equal the point (5,
    // 5) with its zero words. Curve flags are not compared, so two arcs over the same points count
    // as one place whatever their direction.
    const mat__curve_t &ca = a.s.curve, &cb = b.s.curve;
    return a.type == b.type && same_point(ca.ps, cb.ps) && same_point(ca.pe, cb.pe) && same_point(ca.pc, cb.pc);
}

void log_in_inches(const char *label, const mat__point_t &p) {
    // %f takes a double, so MAT_UNITS_PER_INCH has to be a floating constant; with an integer the
    // quotient would be the wrong type for the format.
    vez__log_write_severity(0, "%s %10.6f - %10.6f\n", label, p.x / MAT_UNITS_PER_INCH, p.y / MAT_UNITS_PER_INCH);
}

// Whatever is neither a point nor a segment is printed as a curve, so a new kind of critical shape
// needs its own branch here.
void log_place(const mat__shape_t &shape) {
    if (shape.type == MAT_SHAPE_POINT) return log_in_inches("POINT", shape.s.point);
    if (shape.type == MAT_SHAPE_SEG) {
        log_in_inches("SEG: PS", shape.s.seg.ps);
        log_in_inches("     PE", shape.s.seg.pe);
        return;
    }
    log_in_inches("CURVE: PS", shape.s.curve.ps);
    log_in_inches("       PE", shape.s.curve.pe);
    log_in_inches("       PC", shape.s.curve.pc);
}

}  // namespace

// An unset variable matches no value, and the comparison is exact: "1" does not match "01" or
// "TANGENT_INACCURACY". This lets one variable select different reports by its value.
bool mat_cop_env_is(const char *name, const char *value) {
    const char *actual = std::getenv(name);
    return actual && std::strcmp(actual, value) == 0;
}

void mat_cop_dump_ops(std::span<const mat__cop_shape_t> operands) {
    const mat_file file = mat_open_dump_file(OPERAND_FILE);
    // fp is only borrowed, so file has to stay in scope until the write is done.
    std::FILE *fp = file.get();
    CHECK_AS(fp, "fp != ((void *)0)", void());
    mat_cop_write_ops(operands, fp);
}

// An operand stands behind its polarity, P or N. An intersection is a numbered node, joined to the one before it.
void mat_cop_write_ops(std::span<const mat__cop_shape_t> operands, std::FILE *fp) {
    std::fputs("n0\n", fp);
    // At the top of each pass node - 1 is the node holding the result so far. The first
    // intersection writes n1 and its shape, then n2 with "& 0 1"; the second writes n3, then n4
    // with "& 2 3". Unions and differences add to the latest node and use up no number.
    int32_t node = 1;
    for (const mat__cop_shape_t &operand : operands) {
        if (operand.op == MAT_COP_OP_UNION) std::fputs("P\n", fp);
        if (operand.op == MAT_COP_OP_DIFF) std::fputs("N\n", fp);
        if (operand.op == MAT_COP_OP_INTERSECT) std::fprintf(fp, "n%d\n", node++);
        dump_shape(operand.shape, fp);
        if (operand.op != MAT_COP_OP_INTERSECT) continue;
        // After the increment above, node - 1 is the operand just written and node - 2 the earlier
        // result. The extra step below moves past the joined node.
        std::fprintf(fp, "n%d\n& %d %d\n", node, node - 2, node - 1);
        ++node;
    }
}

// The chains are told apart by number alone: c1 is the result and c2 the operand. Both get a
// heading even when they hold no edges.
void mat_cop_dump_local(const mat__cop_state_t &run) {
    vez__log_write_severity(0, "%s", RULE);
    dump_chain(run.result, 1);
    dump_chain(run.operand, 2);
    dump_loop(run.loop);
    vez__log_write_severity(0, "GLOBAL : alloc = %d num_free = %d\n",
                            static_cast<int32_t>(run.store.local_edges.size()), run.store.num_free);
}

void mat_cop_dump_points(const mat_cop_points_t &points) {
    vez__log_write_severity(0, "%s", RULE);
    for (int32_t np = 0; np < points.size(); ++np) {
        const mat__cop_cp_t &point = points[np];
        // The P number is the point's index in the container. The words are padded to equal length
        // to keep the columns aligned.
        vez__log_write_severity(0, "P%-4d: (%-5d %-5d) e=%4d nt=%d %s %c %s\n", np, round_i32(point.p.x),
                                round_i32(point.p.y), point.e, point.nt, point.is_start ? "Start" : "End  ",
                                point.is_arc ? 'A' : 'S', point.is_cw ? "CW " : "CCW");
    }
    int32_t number = 0;
    for (const mat__cop_ce_t &edge : points.ce_array) {
        vez__log_write_severity(0, "E%-4d: ps = %-4d pe = %-4d  local_edge=%-4d\n", number++, edge.ps, edge.pe,
                                edge.local_edge);
    }
}

// Keeps one entry per place and gathers the marks of repeated reports in it: marks 1 and then 4 on
// the same point leave a single entry with mark 5. Entries stay in order of first appearance, and
// each call searches the list from the start.
void mat_cop_crit_add_shape(mat_cop_debug_t &debug, const mat__shape_t &shape, uint32_t mark) {
    for (mat__cop_crit_t &known : debug.critical) {
        if (!is_same_place(known.shape, shape)) continue;
        known.mark |= mark;
        return;
    }
    debug.critical.push_back({shape, mark});
}

void mat_cop_crit_report(mat_cop_debug_t &debug) {
    if (debug.critical.empty()) return;
    vez__log_write_severity(0, "\n ******** %d critical points: ********\n",
                            static_cast<int32_t>(debug.critical.size()));
    int32_t number = 0;
    for (const mat__cop_crit_t &place : debug.critical) {
        vez__log_write_severity(0, "%3d: %X\n", number++, place.mark);
        log_place(place.shape);
    }
    // Emptying the list confines the next report to places found after this one.
    debug.critical.clear();
}

// The name in report carries the state between calls. While it is empty a temporary name is made
// and the file started afresh; later calls with the same report append, so the tries of one run
// collect in one file.
void mat_cop_tangent_report(mat_cop_tangent_file_t &report, int32_t try_number, int32_t status) {
    const bool is_new = report.name[0] == '\0';
    mat_file file;
    // The name is generated only on the first call, and 0 counts as success. If it fails, file
    // stays empty and the warning below is all that comes out.
    if (!is_new || vez__fs_tempname("/tmp", "tangent-report", report.name) == 0)
        file = mat_open_dump_file(report.name, is_new ? mat_dump_mode_t::REPLACE : mat_dump_mode_t::APPEND);
    if (!file) return vez__log_write("WARNING", "Cannot open file to store results of tangent debugging");
    vez__log_write("WARNING", "Results of tangent debugging are saved in the file %s", report.name);

    int32_t calculated, critical, significant, slight;
    mat__int_debug_get_tangent_info(&calculated, &critical, &significant, &slight);
    std::fprintf(file.get(), "Iteration %d %s\n", try_number, status ? "failed" : "succeeded");
    // This has to be tested first: with nothing calculated the three difference counts tell
    // nothing, and zeros there would be reported as agreement.
    if (calculated == 0) {
        std::fputs("No tangent intersection calculated by new algorithm\n", file.get());
    } else if (critical == 0 && significant == 0 && slight == 0) {
        std::fputs("The same results of new algorithm and new one\n", file.get());
    } else {
        std::fprintf(file.get(),
                     "Calculated tangent intersection: %d\nCritical differences           : %d\n"
                     "Significal differences         : %d\nSmall differences              : %d\n",
                     calculated, critical, significant, slight);
    }
    // The counters are global to the intersection code, so they are reset to make the next report
    // cover only what follows. The early return above does not get here, and the counts then run
    // on.
    mat__int_debug_reset_tangent_info();
}
