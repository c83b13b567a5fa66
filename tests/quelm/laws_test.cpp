// Random operands that meet in the worst ways, and the laws every result must keep.
//
// A run takes a share of the cases; MAT_LAWS=full takes all of them, MAT_LAWS=<family>:<seed> a single one, drawn to
// /tmp/quelm_law.svg.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "shapes.h"

using namespace quelm_test;

namespace {

class Dice {
public:
    explicit Dice(uint32_t seed) : engine(seed) {}
    int operator()(int n) { return int(engine() % uint32_t(n)); }
    int between(int a, int b) { return a + int(engine() % uint32_t(b - a + 1)); }

private:
    std::mt19937 engine;
};

int any_op(Dice &dice) {
    static const int ops[6] = {1, 1, 1, 3, 3, 2};
    return ops[dice(6)];
}

std::vector<mat__qpoint_t> lattice_polygon(Dice &dice, int pitch, int unit, int corners) {
    std::vector<mat__qpoint_t> p;
    for (int i = 0; i < corners; i++) {
        mat__qpoint_t q{dice(pitch + 1) * unit, dice(pitch + 1) * unit};
        if (i == 0 || q.x != p[0].x || q.y != p[0].y)  // back at its start a list may begin another polygon
            p.push_back(q);
    }
    return p;
}

// Polygons on a lattice: vertices lie on edges, edges on edges, many edges meet in a point.
std::vector<Operand> lattice(Dice &dice) {
    static const int units[5] = {33867, 1000, 100, 40, 1000003};
    int pitch = dice.between(3, 8), unit = units[dice(5)], n = dice.between(2, 6);
    std::vector<Operand> list;
    for (int i = 0; i < n; i++)
        list.push_back(poly(any_op(dice), lattice_polygon(dice, pitch, unit, dice.between(3, 6))));
    return list;
}

// Discs, squares, strokes and bands about lattice points, with sizes that make them touch.
std::vector<Operand> strokes(Dice &dice) {
    static const int units[4] = {1000, 25400, 101, 30};
    int pitch = dice.between(3, 8), unit = units[dice(4)], n = dice.between(2, 7);
    std::vector<Operand> list;
    for (int i = 0; i < n; i++) {
        int op = any_op(dice), x = dice(pitch + 1) * unit, y = dice(pitch + 1) * unit,
            r = dice.between(1, 4) * unit / 2;
        int x1 = dice(pitch + 1) * unit, y1 = dice(pitch + 1) * unit;
        switch (dice(7)) {
        case 0:
        case 1:
            list.push_back(circle(op, x, y, r));
            break;
        case 2:
            list.push_back(rect(op, x, y, r, dice.between(1, 4) * unit));
            break;
        case 3:
            list.push_back(cont(op, {{{x, y}, {2 * r, 0}}, {{x, y}, {-r, 0}}}));
            break;
        case 4: {
            if (unit < 1000)  // a short arc is stroked as a line
                break;
            int dx = dice.between(1, 3) * unit, dy = dice(3) * unit;  // a quarter of a ring
            list.push_back(
                arc(op, x + dx, y + dy, x - dy, y + dx, x, y, dice(2), std::max(1, std::min(r, dx) / 2), dice(2)));
            break;
        }
        default:
            list.push_back(line(op, x, y, x1, y1, r, dice(4) == 0));
        }
    }
    while (list.size() < 2)
        list.push_back(circle(1, unit, unit, unit));
    return list;
}

// The same shape again: as it was, shifted by a unit, or with a vertex more.
std::vector<Operand> copies(Dice &dice) {
    static const int units[3] = {33867, 1000, 77};
    int unit = units[dice(3)], n = dice.between(2, 5), x = dice(9) * unit, y = dice(9) * unit,
        r = dice.between(1, 5) * unit;
    int x1 = dice(9) * unit, y1 = dice(9) * unit, kind = dice(3);
    std::vector<mat__qpoint_t> corners = lattice_polygon(dice, 6, unit, dice.between(3, 6));
    std::vector<Operand> list;
    for (int i = 0; i < n; i++) {
        int op = any_op(dice), dx = dice(3) ? 0 : dice.between(-1, 1), dy = dice(3) ? 0 : dice.between(-1, 1);
        if (kind == 0) {
            list.push_back(circle(op, x + dx, y + dy, r + (dice(4) == 0)));
        } else if (kind == 1) {
            bool turn = dice(2);
            list.push_back(
                line(op, (turn ? x1 : x) + dx, (turn ? y1 : y) + dy, (turn ? x : x1) + dx, (turn ? y : y1) + dy, r));
        } else {
            std::vector<mat__qpoint_t> p = corners;
            for (mat__qpoint_t &q : p)
                q.x += dx, q.y += dy;
            if (dice(2)) {
                size_t k = size_t(dice(int(p.size())));
                mat__qpoint_t a = p[k], b = p[(k + 1) % p.size()];
                p.insert(p.begin() + int(k) + 1, {(a.x + b.x) / 2, (a.y + b.y) / 2});
            }
            if (dice(2)) std::reverse(p.begin(), p.end());
            list.push_back(poly(op, p));
        }
    }
    return list;
}

// Anything at all, with long thin triangles and strokes a unit wide.
std::vector<Operand> slivers(Dice &dice) {
    int size = dice(2) ? 100000 : 2000, n = dice.between(2, 8);
    std::vector<Operand> list;
    auto place = [&] { return dice(size); };
    for (int i = 0; i < n; i++) {
        int op = any_op(dice), x = place(), y = place(), x1 = place(), y1 = place();
        switch (dice(5)) {
        case 0:
            list.push_back(poly(op, {{x, y}, {x1, y1}, {x1 + dice.between(-2, 2), y1 + dice.between(-2, 2)}}));
            break;
        case 1:
            list.push_back(line(op, x, y, x1, y1, dice.between(1, 3)));
            break;
        case 2:
            list.push_back(circle(op, x, y, dice.between(1, size / 2)));
            break;
        case 3:
            list.push_back(line(op, x, y, x1, y1, dice.between(1, size / 4)));
            break;
        default:
            list.push_back(poly(op, {{x, y}, {x1, y1}, {place(), place()}, {place(), place()}}));
        }
    }
    return list;
}

// Traces with bends: discs of one size at the corners, sides that touch them.
std::vector<Operand> traces(Dice &dice) {
    std::vector<Operand> list;
    int n = dice.between(1, 4), unit = dice(2) ? 10160 : 2540;
    for (int i = 0; i < n; i++) {
        int x = dice(20) * unit, y = dice(20) * unit, r = dice.between(2, 6) * unit / 4;
        for (int k = dice.between(1, 4); k > 0; k--) {
            static const int dx[8] = {1, 1, 0, -1, -1, -1, 0, 1}, dy[8] = {0, 1, 1, 1, 0, -1, -1, -1};
            int turn = dice(8), length = dice.between(1, 8) * unit, x1 = x + dx[turn] * length,
                y1 = y + dy[turn] * length;
            if (dice(6) == 0) x1 = dice(20) * unit + dice(100), y1 = dice(20) * unit;
            list.push_back(line(dice(12) ? 1 : 3, x, y, x1, y1, r));
            x = x1, y = y1;
        }
        if (dice(2)) list.push_back(circle(1, x, y, dice(2) ? r : 2 * r));
    }
    if (list.size() < 2) list.push_back(list[0]);
    return list;
}

// A board that reaches to the ends of the coordinates.
std::vector<Operand> far_ends(Dice &dice) {
    int pitch = dice.between(3, 8), unit = int(3990000000u / uint32_t(pitch)), n = dice.between(2, 6);
    auto place = [&] { return int(-1995000000 + int64_t(dice(pitch + 1)) * unit); };
    std::vector<Operand> list;
    for (int i = 0; i < n; i++) {
        int op = any_op(dice), x = place(), y = place();
        if (dice(3)) {
            std::vector<mat__qpoint_t> p{{x, y}};
            for (int k = dice.between(2, 5); k > 0; k--) {
                mat__qpoint_t q{place(), place()};
                if (q.x != x || q.y != y) p.push_back(q);
            }
            list.push_back(poly(op, p));
            continue;
        }
        int capacity = 2000000000 - std::max(std::abs(x), std::abs(y)),
            r = dice(2) ? capacity : std::max(capacity / 3, 1000);
        list.push_back(dice(2) ? circle(op, x, y, r) : line(op, x, y, y, x, r));
    }
    return list;
}

// Many shapes on little room, and among them what came out of others.
std::vector<Operand> crowds(Dice &dice) {
    int size = dice(2) ? 30000 : 3000, n = dice.between(20, 90);
    std::vector<Operand> list;
    for (int i = 0; i < n; i++) {
        int op = i < n / 2 ? 1 : dice(3) ? 3 : 1, x = dice(size), y = dice(size), r = dice.between(1, size / 12);
        int x1 = x + dice.between(-size / 4, size / 4), y1 = y + dice.between(-size / 4, size / 4);
        if (dice(3) == 0)
            list.push_back(circle(op, x, y, r));
        else if (dice(4) == 0)
            list.push_back(rect(op, x, y, r, dice.between(1, size / 4)));
        else
            list.push_back(line(op, x, y, dice(3) ? x1 : x, dice(3) ? y1 : y, r, dice(5) == 0));
        if (i == n / 2) {
            Result result = combine(list);
            if (result.status == 0) {
                list.assign(1, cont(1, result.cont));
            }
        }
    }
    return list;
}

// Shapes made of one circle: discs, parts of it, its chords, strokes along it and strips that touch it, each a few
// units away from where it belongs. The sizes are those of a board.
std::vector<Operand> near_arcs(Dice &dice) {
    const double radius = 100 * std::exp(dice(10000) * 1.2e-3), x = dice(1000), y = dice(1000);
    double angles[3];
    for (double &t : angles)
        t = dice(4) ? dice(100000) * 2e-5 * pi : dice(8) * pi / 4;
    if (dice(4) == 0) angles[1] = angles[0] + (dice(400) - 200) / radius;
    int n = dice(3) ? 2 : dice.between(3, 6);
    std::vector<Operand> list;
    while (int(list.size()) < n) {
        int op = list.empty() ? 1 : any_op(dice), reach = dice(3) ? dice(3) : 30, jitter = dice(6) == 0;
        int cx = int(x) + dice.between(-reach, reach), cy = int(y) + dice.between(-reach, reach);
        double r = std::floor(radius) + (dice(2) ? 0 : dice.between(-3, 3)), a = angles[dice(3)], b = angles[dice(3)];
        auto at = [&](double t, double far, double along, int turn) {
            return Corner{int(std::lround(cx + far * std::cos(t) - along * std::sin(t))) + jitter * dice(2),
                          int(std::lround(cy + far * std::sin(t) + along * std::cos(t))), turn, cx, cy};
        };
        int width = int(r / 8) + dice(int(r / 4));
        switch (dice(8)) {
        case 0:
            list.push_back(circle(op, cx, cy, int(r)));
            continue;
        case 1:
            list.push_back(line(op, cx, cy, at(a, r, 0, 0).x, at(a, r, 0, 0).y, int(r)));
            continue;
        case 2: {  // beside the circle, inside or outside
            Corner c = at(a, dice(2) ? r + width : r - width, 0, 0);
            list.push_back(circle(op, c.x, c.y, width));
            continue;
        }
        case 3: {
            double middle = dice(2) ? r + width : r - width;
            Corner p = at(a, middle, 0, 0), q = at(b, middle, 0, 0);
            if (std::abs(p.x - q.x) > 500 || std::abs(p.y - q.y) > 500)  // else its ends count as one
                list.push_back(arc(op, p.x, p.y, q.x, q.y, cx, cy, dice(2), width, dice(2)));
            continue;
        }
        case 4: {
            double along = dice(2) ? r : dice(100), back = dice(2) ? r : 0, high = dice(2) ? r / 2 : -r / 2;
            std::vector<Corner> strip{at(a, r, -back, 0), at(a, r, along, 0), at(a, r + high, along, 0),
                                      at(a, r + high, -back, 0)};
            if (high > 0) std::reverse(strip.begin(), strip.end());
            list.push_back(region(op, strip));
            continue;
        }
        case 5: {
            std::vector<Corner> corners;
            int sides = dice.between(3, 9);
            for (int k = 0; k < sides; k++)
                corners.push_back(at(a - 2 * pi * k / sides, r, 0, 0));
            list.push_back(region(op, corners));
            continue;
        }
        default: {  // clockwise from one place to another, and back by the chord or the centre
            std::vector<Corner> part{at(a, r, 0, -1), at(b, r, 0, 0)};
            if (std::hypot(part[0].x - part[1].x, part[0].y - part[1].y) < 3 + r / 1e5) continue;
            if (dice(2)) part.push_back({cx, cy});
            list.push_back(region(op, part));
        }
        }
    }
    return list;
}

struct Family {
    const char *name;
    std::vector<Operand> (*make)(Dice &);
    int all, share;
};

const Family families[] = {
    {"lattice", lattice, 400000, 1500}, {"strokes", strokes, 400000, 1500},     {"copies", copies, 200000, 1000},
    {"slivers", slivers, 200000, 1000}, {"traces", traces, 200000, 800},        {"far_ends", far_ends, 100000, 500},
    {"crowds", crowds, 5000, 20},       {"near_arcs", near_arcs, 400000, 2000},
};

double length_of(const std::vector<Operand> &list) {
    double sum = 0;
    for (const Operand &o : list) {
        for (const Edge &e : o.outline)
            sum += e.turn ? sweep_of(e) * std::hypot(e.ax - e.cx, e.ay - e.cy) : std::hypot(e.bx - e.ax, e.by - e.ay);
    }
    return sum;
}

std::string breaks_law(std::vector<Operand> &list, Result &result, int seed) {
    bool normal = seed % 8 == 7;  // normal precision: low arcs become chords
    result = normal ? combine(list, 254, 20) : combine(list);
    if (result.status) return format("status %d", result.status);
    std::string why = illegal(result.cont, normal ? 1.05 : hair);
    if (why.empty()) why = differs(list, result.cont, 24, normal ? 25 : 5.8);
    if (!why.empty() || normal) return why;

    // A union is the same in any order, and every operand adds its own area or less.
    bool only_union = true;
    for (const Operand &o : list)
        only_union = only_union && o.op.op == 1 && !o.skipped;
    if (!only_union) return "";
    std::vector<Operand> turned(list.rbegin(), list.rend());
    Result other = combine(turned);
    double one = area_of(result.cont), two = other.status ? -1 : area_of(other.cont);
    if (std::fabs(one - two) > length_of(list)) return format("area %.0f, in reverse order %.0f", one, two);
    return "";
}

TEST(Laws, hold_for_random_operands) {
    const char *wish = getenv("MAT_LAWS");
    bool full = wish && !strcmp(wish, "full");
    for (const Family &family : families) {
        int first = 0, last = full ? family.all : family.share;
        if (wish && strchr(wish, ':')) {
            if (strncmp(wish, family.name, strlen(family.name))) continue;
            first = atoi(strchr(wish, ':') + 1);
            last = first + 1;
        }
        int broken = 0;
        for (int seed = first; seed < last; seed++) {
            Dice dice{uint32_t(seed)};
            std::vector<Operand> list = family.make(dice);
            Result result;
            std::string why = breaks_law(list, result, seed);
            if (why.empty()) continue;
            if (broken++ < 5) {
                ADD_FAILURE() << family.name << ":" << seed << ": " << why << "\n" << to_text(list);
                draw("/tmp/quelm_law.svg", list, result.cont);
            }
        }
        EXPECT_EQ(broken, 0) << family.name << " of " << last - first;
    }
}

}  // namespace
