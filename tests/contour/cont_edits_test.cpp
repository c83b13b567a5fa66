// A contour through hundreds of edits in a row. What must be in it is kept on the side, as a list of plain shapes with
// areas from school: after each edit all of it is there, once, where it belongs, in order, and nothing else is.
#define MAT_MODULE "tests"
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "contour/cont/cont_internal.h"
#include "contour/cont/cont_order.h"
#include "support/invariants.h"
#include "support/planes.h"

namespace {

constexpr int32_t STEP = 100000;  // from cell to cell

// The order matters: area() uses the value as an index into its factors, and any_island() draws
// from the first three, so islands are never octagons.
enum figure_t {
    DISC,
    SQUARE,
    DIAMOND,
    OCTAGON
};

// Its corners, or its rim, lie r from its centre; the sides of a square do.
struct thing_t {
    figure_t figure = DISC;
    int32_t r = 0;
    // Factors of r squared. A square has sides of 2r, hence 4; a diamond has diagonals of 2r,
    // hence 2; an octagon is eight triangles of r * r * sin(45 degrees) / 2, hence 2 * sqrt(2). A
    // thing that is not there has r 0 and so area 0.
    double area() const { return std::array{MAT_PI, 4.0, 2.0, 2 * std::sqrt(2.0)}[figure] * r * r; }
};

// A hole in the plane, an island in the hole, a hole in the island.
//
//     +--------+     Holes may be so large that they touch their neighbours and the plane's edge.
//     |  /\    |
//     | /[o]\  |
//     | \  /   |
//     +--------+
using cell_t = std::array<thing_t, 3>;

// Where the things went: turns, mirrorings and moves so far.
struct frame_t {
    // out() takes a point of the untouched board to where it is now. Each new motion is applied to
    // the result of all earlier ones, so the calls here must come in the same order as those on
    // the contour.
    double a = 1, b = 0, c = 0, d = 1, x = 0, y = 0;
    mat__dpoint_t out(mat__dpoint_t p) const { return {a * p.x + b * p.y + x, c * p.x + d * p.y + y}; }
    mat__dpoint_t back(mat__dpoint_t p) const {
        const double dx = p.x - x, dy = p.y - y, det = a * d - b * c;
        return {(d * dx - b * dy) / det, (a * dy - c * dx) / det};
    }
    void turn(double angle, mat__point_t pc) {  // clockwise
        const double s = std::sin(angle), co = std::cos(angle);
        // The turn itself is about the origin, so pc goes there first and returns afterwards. The
        // new frame is worked out from the old values as a whole before it is stored; member by
        // member, later terms would read changed ones. A quarter turn has s 1 and co 0 and takes
        // (1, 0) to (0, -1).
        move(-pc.x, -pc.y);
        *this = {co * a + s * c, co * b + s * d, co * c - s * a, co * d - s * b, co * x + s * y, co * y - s * x};
        move(pc.x, pc.y);
    }
    void move(double dx, double dy) { x += dx, y += dy; }
    void mirror() { a = -a, b = -b, x = -x; }
};

// Keeps a contour together with what should be in it. An edit calls the library on cont and brings
// cells, frame, drift or outline_area up to date by hand; faults() then compares the two. Within a
// cell a level needs the one before it: an island stands only in a hole, an inner hole only in an
// island, and the conditions passed to any_cell() keep it so. Cells are numbered row by row.
class board_t {
public:
    // side is declared before cells, so it is set by the time side * side is worked out. It must
    // be at least 2, because faults() knows the plane by an area above that of one cell.
    board_t(int32_t per_side, bool touching, uint32_t seed)
        : side(per_side), touches(touching), random(seed), cells(static_cast<size_t>(side * side)) {
        mat__cont_create_fn(2, &cont, __FILE__, __LINE__);
        mat__cont_add_phys_poly(outline(0), &cont);
        for (size_t i = 0; i < cells.size(); ++i) {
            if (below(4) == 0) continue;
            cells[i][0] = any_hole();
            mat__cont_add_phys_poly(polygon(i, 0), &cont);
        }
        order();
    }

    // Does one edit, if it is possible now, and says which.
    const char *edit(bool with_booleans) {
        const auto chosen = below(with_booleans ? 17 : 15);
        switch (chosen) {
        case 0:
        case 1:
            return add_hole();
        case 2:
        case 3:
            return delete_hole();
        case 4:
            return clean();
        case 5:
            return clean_all();
        case 6:
            return move();
        case 7:
            return turn();
        case 8:
            return copy();
        case 9:
            return append_islands();
        case 10:
            return insert_islands();
        case 11:
            return delete_trailing();
        case 12:
            return keep_plane();
        case 13:
            return take_apart();
        case 14:
            return replace_outline();
        case 15:
            return subtract();
        default:
            return add();
        }
    }

    // A line for everything that is missing, doubled, misplaced or of another size.
    std::string faults() const {
        std::ostringstream out;
        out << test::faults_of(cont);
        std::vector<std::array<int32_t, 3>> found(cells.size());
        size_t owner = cells.size();  // the island of the run: a cell's, or the plane behind the last cell
        double sum = 0;
        int32_t n = 0;
        each_poly(cont.cont, [&](const mat__cont_rec_t *poly, int32_t at) {
            double area = 0;
            mat__poly_calc_area(poly, &area);
            sum += area;
            const bool island = poly->e.poly.flags.is_island;
            const double size = std::fabs(area);
            // Only the plane should get here: the largest hole, a touching diamond, has 2 * 50000
            // * 50000 = 5e9, below the limit of 1e10, and the smallest plane, two cells by two,
            // has 4e10. Its area may be off by its perimeter, 4 * side * STEP, times the drift.
            if (size > double(STEP) * STEP) {
                owner = cells.size();
                if (!island || std::fabs(area - outline_area) > drift * side * STEP * 4) out << at << ": the plane\n";
                return;
            }
            ++n;
            const mat__limits_t &box = poly[1].e.lim.limits;
            // Each figure looks the same after half a turn, so the middle of its box is its centre
            // however the board was turned. Taken back through the frame, that gives the cell. The
            // sum is formed in double, where two large coordinates cannot overflow.
            const mat__dpoint_t p =
                frame.back({(double(box.x_min) + box.x_max) / 2, (double(box.y_min) + box.y_max) / 2});
            const auto column = static_cast<int32_t>(std::floor(p.x / STEP));
            const auto row = static_cast<int32_t>(std::floor(p.y / STEP));
            // The area alone tells the level. Inner holes have at most 4 * 3999 * 3999, about
            // 6.4e7; islands run from 2 * 11000 * 11000 = 2.4e8 to about 7.8e8; the smallest hole
            // in the plane, an octagon with r 25500, has about 1.8e9. Whoever changes the sizes in
            // any_hole() and its neighbours must check these limits.
            const size_t level = size < 1e8 ? 2 : size < 1e9 ? 1 : 0;
            if (column < 0 || column >= side || row < 0 || row >= side) {
                out << at << ": outside the plane\n";
                return;
            }
            const size_t i = static_cast<size_t>(row * side + column);
            const thing_t &thing = cells[i][level];
            const double off = std::hypot(p.x - (column + 0.5) * STEP, p.y - (row + 0.5) * STEP);
            // The area may differ by the perimeter times the drift, and 8 * r is the longest
            // perimeter, that of a square. Where nothing should be, r is 0 and leaves no
            // tolerance, so a polygon there is reported.
            if (island != (level == 1) || off > drift + 2 || std::fabs(size - thing.area()) > drift * 8 * thing.r) {
                out << at << ": cell " << i << ", level " << level << ", off " << off << ", area " << area << " of "
                    << thing.area() << '\n';
            }
            ++found[i][level];
            if (island) owner = i;
            // The order is checked only while the flag is set: holes of the plane must follow the
            // plane, an inner hole the island of its own cell. Appended islands may arrive with
            // the hole first.
            if (cont->e.hdr.flags.is_inh && !island && owner != (level == 0 ? cells.size() : i)) {
                out << at << ": cell " << i << ", level " << level << " behind another island\n";
            }
        });
        int32_t things = 0;
        double expected = outline_area;
        for (size_t i = 0; i < cells.size(); ++i) {
            for (size_t level = 0; level < 3; ++level) {
                const thing_t &thing = cells[i][level];
                things += thing.r > 0;
                expected += (level == 1 ? 1 : -1) * thing.area();
                if (found[i][level] != (thing.r > 0)) {
                    out << "cell " << i << ", level " << level << ": " << found[i][level] << " times\n";
                }
            }
        }
        double area = 0;
        int32_t holes = 0, islands = 0;
        mat__cont_calc_area(cont, &area);
        mat__cont_holes_isls(cont, &holes, &islands, nullptr);
        if (holes + islands != things + 1 || n != things) out << holes << " holes and " << islands << " islands\n";
        if (std::fabs(area - expected) > drift * side * side * STEP * 8)
            out << "area " << area << " of " << expected << '\n';
        if (std::fabs(area - sum) > 1e-9 * sum) out << "area " << area << " of polygons of " << sum << '\n';
        return out.str();
    }

    bool indexed() const { return cont->e.hdr.h_ind_id != -1; }

private:
    int32_t side;
    bool touches;
    std::mt19937 random;
    std::vector<cell_t> cells;
    frame_t frame;
    double outline_area = 0;
    // Slanted motions raise it, and with it the tolerances in faults() and record_of(). Quarter
    // turns and whole shifts take whole units to whole units and add nothing.
    double drift = 2;  // units that rounding may have moved a point by
    mat_cont_holder cont;

    static constexpr const char *NOT_NOW = "";

    int32_t below(int32_t n) { return static_cast<int32_t>(random() % static_cast<uint32_t>(n)); }
    thing_t any_hole() {
        const figure_t figure = static_cast<figure_t>(below(4));
        // With STEP / 2 the corners reach the sides of the cell and meet the neighbours' corners
        // or the plane's edge. Otherwise r is at most 45999, which leaves a gap of at least 4001
        // to each side.
        if (figure == DIAMOND) return {figure, touches && below(2) ? STEP / 2 : 36000 + below(10000)};
        return {figure, 25500 + below(5000)};
    }
    // Must fit into any hole: the farthest corner, a square's, is about 19800 from the centre,
    // while the narrowest hole, an octagon with r 25500, has its sides about 23560 away.
    thing_t any_island() { return {static_cast<figure_t>(below(3)), 11000 + below(3000)}; }
    thing_t any_inner_hole() { return {static_cast<figure_t>(below(4)), 1000 + below(3000)}; }

    mat__dpoint_t center(size_t cell) const {
        return {(static_cast<double>(cell % side) + 0.5) * STEP, (static_cast<double>(cell / side) + 0.5) * STEP};
    }

    static mat_cont_holder close(test::edges_t edges, bool island) {
        const int32_t n = static_cast<int32_t>(edges.size());
        mat_cont_holder poly;
        mat__poly_create_fn(n + 2, &poly, __FILE__, __LINE__);
        mat__poly_add_edges(&poly, edges.data(), n);
        mat__poly_close(poly);
        // The points may run either way round, since a mirrored frame reverses them, so the
        // polygon is turned round when it came out as the wrong kind.
        if (poly->e.poly.flags.is_island != island) mat__poly_change_dir(poly);
        return mat_cont_holder(poly.release());
    }

    // Builds a thing from cells and the frame as they are now, so an edit enters it in cells
    // before it calls this. as_island is for shapes to be cut out: they are passed as solid,
    // though a hole results.
    mat_cont_holder polygon(size_t cell, size_t level, bool as_island = false) const {
        const thing_t thing = cells[cell][level];
        const mat__dpoint_t c = center(cell);
        const bool island = as_island || level == 1;
        if (thing.figure == DISC) return close(test::round_hole(round_point(frame.out(c)), thing.r), island);
        test::edges_t edges;
        const int32_t n = thing.figure == OCTAGON ? 8 : 4;
        // A square's r is half its side, so its corners lie r * sqrt(2) out and begin half a step
        // round, at 45 degrees: r 25500 puts the first one at (25500, 25500) from the centre.
        const double r = thing.r * (thing.figure == SQUARE ? std::sqrt(2.0) : 1),
                     first = thing.figure == SQUARE ? 0.5 : 0;
        for (int32_t i = 0; i < n; ++i) {
            const double angle = (i + first) * 2 * MAT_PI / n;
            const auto p = round_point(frame.out({c.x + r * std::cos(angle), c.y + r * std::sin(angle)}));
            edges.push_back(seg_rec(p, {}));
        }
        return close(edges, island);
    }

    // The plane's edge, with some teeth that stand out.
    mat_cont_holder outline(int32_t teeth) {
        test::edges_t edges;
        const double s = side * STEP;
        const auto point = [&](double x, double y) { edges.push_back(seg_rec(round_point(frame.out({x, y})), {})); };
        point(0, 0);
        point(0, s);
        for (int32_t i = 0; i < teeth; ++i) {
            point(200 * i + 100, s + 60);
            point(200 * i + 200, s);
        }
        point(s, s);
        point(s, 0);
        // A tooth is a triangle 200 wide and 60 high and adds 6000. Since the expected area
        // changes here, outline() may be called only for an outline that does go into cont;
        // replace_outline() therefore asks indexed() first.
        outline_area = s * s + teeth * 200.0 * 60 / 2;
        return close(edges, true);
    }

    void order() { EXPECT_EQ(mat__cont_make_inh(&cont), 0); }

    // A cell for which something holds; one behind the last when luck finds none.
    template <class Holds>
    size_t any_cell(Holds &&holds) {
        for (int32_t i = 0; i < 30; ++i) {
            const size_t cell = static_cast<size_t>(below(side * side));
            if (holds(cells[cell])) return cell;
        }
        return cells.size();
    }

    // The record at which a thing's polygon stands.
    int32_t record_of(size_t cell, size_t level) const {
        const mat__dpoint_t c = frame.out(center(cell));
        int32_t found = -1;
        each_poly(cont.cont, [&](const mat__cont_rec_t *poly, int32_t at) {
            const mat__limits_t &box = poly[1].e.lim.limits;
            double area = 0;
            // The things of a cell share one centre, so the place alone is not enough and the area
            // picks the level. It is compared with cells, so delete_hole() has to ask before it
            // clears the entry. If nothing fits, the result is -1.
            const bool near = std::hypot((double(box.x_min) + box.x_max) / 2 - c.x,
                                         (double(box.y_min) + box.y_max) / 2 - c.y) < STEP / 4;
            if (near) mat__poly_calc_area(poly, &area);
            if (near && std::fabs(std::fabs(area) - cells[cell][level].area()) < drift * 8 * cells[cell][level].r)
                found = at;
        });
        return found;
    }

    const char *add_hole() {
        order();
        const size_t level = below(3) ? 0 : 2;
        const size_t cell = any_cell([&](const cell_t &c) { return c[level].r == 0 && (level == 0 || c[1].r > 0); });
        if (cell == cells.size()) return NOT_NOW;
        cells[cell][level] = level == 0 ? any_hole() : any_inner_hole();
        const mat_cont_holder island = polygon(cell, level, true);
        mat__shape_t shape = {MAT_SHAPE_CONT, {}};
        shape.s.cont = island;
        if (cells[cell][level].figure == DISC) {
            shape.type = MAT_SHAPE_CIRCLE;
            shape.s.circle = {round_point(frame.out(center(cell))), cells[cell][level].r};
        }
        if (indexed() && level == 0 && below(2)) {
            mat_cont_holder rest;
            EXPECT_EQ(mat_cont_ind_add_shape_holes(cont.cont, shape, rest), 0);
            EXPECT_FALSE(rest.cont);
            return "hole in the indexed plane";
        }
        EXPECT_EQ(mat__cont_add_hole(&cont, &shape), 0);
        return "hole";
    }

    const char *delete_hole() {
        order();
        const size_t level = below(2) ? 0 : 2;
        // A hole with an island in it is passed over: without the hole, the island would lie on
        // the plane itself.
        const size_t cell = any_cell([&](const cell_t &c) { return c[level].r > 0 && (level == 2 || c[1].r == 0); });
        if (cell == cells.size()) return NOT_NOW;
        EXPECT_EQ(mat__cont_del_hole(cont, record_of(cell, level)), 0);
        cells[cell][level] = {};
        return "hole deleted";
    }

    const char *clean() {
        order();
        // 12000 parts the sizes however width is measured: an inner hole is at most about 11300
        // across, along a square's diagonal, and an island at least about 15600, between a
        // diamond's sides. So the inner holes go and the rest stays, whichever value the last
        // argument has.
        EXPECT_EQ(mat__cont_clean_holes(&cont, 12000, below(3)), 0);
        for (cell_t &cell : cells)
            cell[2] = {};
        return "small holes cleaned";
    }

    const char *clean_all() {
        const bool islands_too = below(2);
        // 40000 takes the islands too: the widest, a square, measures about 39600 from corner to
        // corner, while the narrowest hole in the plane has about 47100 between opposite sides.
        // With an island goes its inner hole.
        EXPECT_EQ(mat__cont_clean_islands_holes(&cont, islands_too ? 40000 : 12000, below(3)), 0);
        for (cell_t &cell : cells) {
            cell[2] = {};
            if (islands_too) cell[1] = {};
        }
        return "small islands and holes cleaned";
    }

    // The drift goes from 2 to 3.5 and then to 5, so a board is slanted at most twice, by move()
    // and turn() together.
    bool may_slant() { return drift < 5 && below(4) == 0; }

    const char *move() {
        mat__trans_t trans = {};
        double angle = below(4) * MAT_PI / 2;
        // Quarter turns are passed as a number from 0 to 3. The -1 further down stands for an
        // angle given by radians, sin and cos.
        trans.angle = static_cast<int32_t>(std::lround(angle / (MAT_PI / 2)));
        trans.mirror = below(2);
        trans.origin = {below(2000001) - 1000000, below(2000001) - 1000000};
        trans.offset = {below(2000001) - 1000000, below(2000001) - 1000000};
        if (may_slant()) {
            angle = below(6000) / 1000.0;
            trans.angle = -1;
            trans.radians = angle;
            trans.sin = std::sin(angle);
            trans.cos = std::cos(angle);
            drift += 1.5;
        }
        EXPECT_EQ(mat__cont_trans(cont, &trans), 0);
        // The frame repeats the transformation step by step: origin to zero, turn, mirror, offset.
        // In another order the things would be expected elsewhere.
        frame.move(-trans.origin.x, -trans.origin.y);
        frame.turn(angle, {});
        if (trans.mirror) frame.mirror();
        frame.move(trans.offset.x, trans.offset.y);
        return "moved";
    }

    const char *turn() {
        const bool slanted = may_slant();
        const double angle = slanted ? below(6000) / 1000.0 : below(4) * MAT_PI / 2;
        const mat__point_t pc = {below(2000001) - 1000000, below(2000001) - 1000000};
        drift += slanted ? 1.5 : 0;
        EXPECT_EQ(mat__cont_rotate_fi(cont, &pc, angle), 0);
        frame.turn(angle, pc);
        return "turned";
    }

    const char *copy() {
        mat__cont_rec_t *copy = nullptr;
        EXPECT_EQ(mat__cont_dup_fn(cont, &copy, __FILE__, __LINE__), 0);
        cont.reset(copy);
        return "copied";
    }

    // Islands for some of the holes that have none, with holes of their own or without.
    mat_cont_holder new_islands(bool with_holes) {
        mat_cont_holder islands;
        mat__cont_create_fn(2, &islands, __FILE__, __LINE__);
        for (int32_t n = 1 + below(6); n-- > 0;) {
            const size_t i = any_cell([](const cell_t &c) { return c[0].r > 0 && c[1].r == 0; });
            if (i == cells.size()) break;
            // Entered at once, so that any_cell() cannot pick the same cell again. The caller must
            // therefore add the result to cont, and only once.
            cells[i][1] = any_island();
            if (with_holes && below(2)) cells[i][2] = any_inner_hole();
            const bool hole_first = below(2);
            if (cells[i][2].r && hole_first) mat__cont_add_phys_poly(polygon(i, 2), &islands);
            mat__cont_add_phys_poly(polygon(i, 1), &islands);
            if (cells[i][2].r && !hole_first) mat__cont_add_phys_poly(polygon(i, 2), &islands);
        }
        return mat_cont_holder(islands.release());
    }

    const char *append_islands() {
        EXPECT_EQ(mat__cont_add_phys_cont(new_islands(true), &cont), 0);
        return "islands appended";
    }

    const char *insert_islands() {
        if (!indexed()) return NOT_NOW;
        EXPECT_EQ(mat_cont_ind_insert_islands(cont.cont, new_islands(false)), 0);
        return "islands inserted";
    }

    const char *delete_trailing() {
        if (!indexed()) return NOT_NOW;
        EXPECT_EQ(mat__cont_del_trailing(cont), 0);
        for (cell_t &cell : cells)
            cell[1] = cell[2] = {};
        return "trailing islands deleted";
    }

    const char *keep_plane() {
        order();
        mat__cont_rec_t *plane = nullptr;
        uint32_t n = 0;
        // The plane is fetched in two ways. The first result is only checked, and freed before its
        // pointer is used again; the second becomes the board.
        EXPECT_EQ(mat__cont_get_main_islands(cont, &n, &plane), 0);
        EXPECT_EQ(n, 1u);
        EXPECT_EQ(test::faults_of(plane), "");
        mat__cont_free(plane);
        EXPECT_EQ(mat__cont_get_island(cont, 0, &plane), 0);
        EXPECT_EQ(test::faults_of(cont), "");
        cont.reset(plane);
        for (cell_t &cell : cells)
            cell[1] = cell[2] = {};
        return "plane taken out";
    }

    const char *take_apart() {
        order();
        std::vector<mat__cont_rec_t *> islands;
        uint32_t n = 0;
        EXPECT_EQ(mat__cont_get_nislands(cont, &n), 0);
        for (uint32_t i = 0; i < n; ++i) {
            islands.push_back(nullptr);
            EXPECT_EQ(mat__cont_get_island(cont, static_cast<int32_t>(i), &islands.back()), 0);
            EXPECT_EQ(test::faults_of(islands.back()), "");
        }
        std::shuffle(islands.begin(), islands.end(), random);
        cont.reset();
        // The pieces are joined in random order, starting from nothing, so the plane may well come
        // last. Adding leaves a piece with the caller, hence the free after each.
        for (mat__cont_rec_t *island : islands) {
            EXPECT_EQ(mat__cont_add_phys_cont(island, &cont), 0);
            mat__cont_free(island);
        }
        return "taken apart and joined";
    }

    const char *replace_outline() {
        if (!indexed()) return NOT_NOW;
        EXPECT_EQ(mat_cont_ind_replace_island(cont.cont, outline(below(200))), 0);
        return "outline replaced";
    }

    const char *subtract() {
        const size_t cell = any_cell([&](const cell_t &c) { return c[0].r == 0; });
        if (cell == cells.size()) return NOT_NOW;
        cells[cell][0] = any_hole();
        EXPECT_EQ(mat__cont_subtract_poly(polygon(cell, 0, true), &cont), 0);
        return "subtracted";
    }

    const char *add() {
        const size_t cell = any_cell([&](const cell_t &c) { return c[0].r > 0 && c[1].r == 0; });
        if (cell == cells.size()) return NOT_NOW;
        cells[cell][1] = any_island();
        EXPECT_EQ(mat__cont_add_poly(polygon(cell, 1), &cont), 0);
        return "added";
    }
};

void edit_often(int32_t side, int32_t edits, bool touching, bool booleans, uint32_t seed) {
    board_t board(side, touching, seed);
    ASSERT_EQ(board.faults(), "") << "seed " << seed;
    std::string way;
    for (int32_t i = 0; i < edits; ++i) {
        const std::string what = board.edit(booleans);
        if (what.empty()) continue;
        way += what + ", ";
        ASSERT_EQ(board.faults(), "") << "seed " << seed << ", edit " << i << ": "
                                      << way.substr(way.size() > 500 ? way.size() - 500 : 0);
        // Catches the EXPECTs inside the edits, which note a failure and go on. An ASSERT leaves
        // only this function, so the tests ask HasFailure() before the next seed.
        ASSERT_FALSE(testing::Test::HasFailure()) << "seed " << seed << ", edit " << i << ": " << what;
    }
}

TEST(cont_edits, everything_stays_in_its_place) {
    for (uint32_t seed = 0; seed < 100 && !HasFailure(); ++seed)
        edit_often(2 + seed % 10, 150, true, false, seed);
}

TEST(cont_edits, between_boolean_operations) {
    for (uint32_t seed = 100; seed < 150 && !HasFailure(); ++seed)
        edit_often(2 + seed % 8, 100, false, true, seed);
}

TEST(cont_edits, a_plane_with_20000_holes) {
    // 164 * 164 = 26896 cells, and the constructor gives about three in four of them a hole.
    edit_often(164, 30, true, false, 1000);
}

}  // namespace
