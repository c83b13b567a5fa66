/*
 * The records that pass between the stages of the engine, and the stages in running order.
 *
 *   stage             file              true after it
 *   load_operands     quelm_pieces.cpp  Every operand is closed loops of monotone edges: no edge turns more than a
 *                                       quarter, so its box tells which part of its circle it is. The interior lies on
 *                                       the right. Loops are cut into runs of up to eight edges, each with its box.
 *   index_runs        quelm_index.cpp   The runs stand in spatial order under a tree of boxes.
 *   cross_edges       quelm_cross.cpp   Edges meet only in shared integer end points: crossings are rounded, and an edge
 *                                       that passes through the unit square of a vertex is led through the vertex.
 *   build_map         quelm_faces.cpp   Chains of edges between junctions, equal ones merged, in turning order at every
 *                                       junction: the faces of a planar map.
 *   place_components  quelm_faces.cpp   Every connected piece of the map knows the face it lies in.
 *   mark_faces        quelm_faces.cpp   Every face is in or out, by the whole list of operands in its order.
 *   trace_result      quelm_trace.cpp   The chains between in and out as simple polygons, islands before their holes.
 */
#ifndef QUELM_PARTS_H
#define QUELM_PARTS_H

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <type_traits>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

#include "quelm/quelm.h"
#include "vez/lowlevel.h"

namespace quelm {

enum Status {
    done = 0,
    bad_argument = 11001,
    no_memory = 11002,
    out_of_range = 14001,  // a shape reaches beyond 32-bit coordinates
    not_planar = 15001,    // the map could not be made consistent
};

// The numbers of the exchange records, by name.
enum ShapeType : uint32_t {
    shape_line = 8,
    shape_circle = 16,
    shape_square = 32,
    shape_rect = 64,
    shape_arc = 128,
    shape_poly = 256,
    shape_cont = 512,
};
enum RecordType : uint32_t {
    record_header,
    record_poly,
    record_limits,
    record_segment,
    record_curve
};
enum Operation : uint8_t {
    op_union = 1,
    op_intersection,
    op_difference
};

// In the point list of a POLY shape, these values of x mark arcs.
constexpr int32_t arc_mark_centre = 0x7ffffff1;
constexpr int32_t arc_mark_cw = 0x7ffffff2;
constexpr int32_t arc_mark_ccw = 0x7ffffff3;
constexpr int32_t first_mark = 0x7ffffff0;

inline bool is_edge(const mat__qcont_rec_t &rec) {
    return rec.type == record_segment || rec.type == record_curve;
}

// The records of a contour behind its header and limits, or those of a bare polygon.
inline std::span<const mat__qcont_rec_t> polygon_records(const mat__qcont_rec_t *cont) {
    bool has_header = cont->type == record_header;
    int64_t count = has_header ? int64_t(cont->e.hdr.nrec) - 2 : int64_t(cont->e.poly.nedge) + 2;
    return {cont + (has_header ? 2 : 0), size_t(count < 0 ? 0 : count)};
}

struct FreeBlock {
    void operator()(void *block) const { vez__mem_free(block, 0, __FILE__, __LINE__); }
};
using Contour = std::unique_ptr<mat__qcont_rec_t[], FreeBlock>;

// What a result leaves out.
struct Precision {
    int32_t min_sagitta;  // in units; a short arc that rises less over its chord becomes the chord
    int32_t speck;        // in units; polygons up to this width or height are dropped
};

constexpr uint32_t none = 0xffffffffu;

// A larger block with the first `used` bytes of the old one, which is released; null when there is no memory.
void *grow(void *old, size_t used, size_t size);

// Plain records in one block. Growing leaves new records unwritten; clearing keeps the memory.
template <class T>
class Array {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    Array() = default;
    Array(const Array &) = delete;
    Array &operator=(const Array &) = delete;
    ~Array() { std::free(at_); }

    T *begin() { return at_; }
    T *end() { return at_ + size_; }
    const T *begin() const { return at_; }
    const T *end() const { return at_ + size_; }
    uint32_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    T &operator[](uint32_t i) { return at_[i]; }
    const T &operator[](uint32_t i) const { return at_[i]; }
    T &back() { return at_[size_ - 1]; }
    void clear() { size_ = 0; }
    void pop() { size_--; }
    uint64_t bytes() const { return uint64_t(room_) * sizeof(T); }

    void reserve(uint64_t room) {
        if (room <= room_) return;
        constexpr uint64_t most = 0xfffffff0u;
        if (room > most) throw std::bad_alloc();
        // From a certain size on an array gets whole large pages: hundreds of small ones cost more to map than all the work.
        constexpr uint64_t large_page = 2 << 20, takes_large_pages = 1 << 18;
        uint64_t bytes = room * sizeof(T);
        if (bytes >= takes_large_pages) bytes = (bytes + large_page - 1) / large_page * large_page;
        void *moved = grow(at_, uint64_t(size_) * sizeof(T), bytes);
        if (!moved) throw std::bad_alloc();
        at_ = static_cast<T *>(moved);
        room_ = uint32_t(bytes / sizeof(T) < most ? bytes / sizeof(T) : most);
    }
    void resize(uint64_t size) {
        if (size > room_) reserve(size + size / 4);
        size_ = uint32_t(size);
    }
    void assign(uint64_t size, const T &value) {
        resize(size);
        for (uint32_t i = 0; i < size_; i++)
            at_[i] = value;
    }
    void push(const T &value) {
        if (size_ == room_) {
            T copy = value;
            // A large block takes memory only where it is written: room costs nothing, moving does.
            reserve(uint64_t(room_) * (uint64_t(room_) * sizeof(T) < (1 << 20) ? 2 : 6) + 16);
            at_[size_++] = copy;
            return;
        }
        at_[size_++] = value;
    }
    void release() {
        std::free(at_);
        at_ = nullptr;
        size_ = room_ = 0;
    }

private:
    T *at_ = nullptr;
    uint32_t size_ = 0, room_ = 0;
};

struct Point {
    int32_t x, y;
    friend bool operator==(Point a, Point b) { return a.x == b.x && a.y == b.y; }
    friend bool operator!=(Point a, Point b) { return !(a == b); }
};

inline Point to_point(mat__qpoint_t p) {
    return {p.x, p.y};
}

// For hash tables of points: the upper half is as good as random.
inline uint64_t hash_of(Point p) {
    return (uint64_t(uint32_t(p.x)) << 32 | uint32_t(p.y)) * 0x9e3779b97f4a7c15u;
}

// Along the axes.
inline int64_t way_to(Point a, Point b) {
    return std::llabs(int64_t(b.x) - a.x) + std::llabs(int64_t(b.y) - a.y);
}

struct Box {
    int32_t x0, y0, x1, y1;
    void widen(Point p) {
        x0 = p.x < x0 ? p.x : x0;
        y0 = p.y < y0 ? p.y : y0;
        x1 = p.x > x1 ? p.x : x1;
        y1 = p.y > y1 ? p.y : y1;
    }
    void widen(const Box &b) {
        widen(Point{b.x0, b.y0});
        widen(Point{b.x1, b.y1});
    }
    bool meets(const Box &b) const { return (x0 <= b.x1) & (b.x0 <= x1) & (y0 <= b.y1) & (b.y0 <= y1); }
};
constexpr Box no_box{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};

// A shape of the caller's list, or one polygon of a contour.
struct Item {
    uint32_t operand;  // among those that have an area
    uint32_t record;   // of the polygon's first edge
    uint32_t stretch;  // the same for operands that follow each other with the same operation
    Point at;
};

// An edge as an operand gave it.
struct Source {
    Point a, c;
    double r;  // of its edges
    uint32_t loop;
    uint8_t arc, cw;
    uint8_t whole;  // a full circle
};
constexpr uint32_t most_sources = 1u << 30;

// Chords stand for smaller arcs: they have no room between whole numbers.
constexpr double smallest_radius = 64;

// A monotone edge from a to b: a segment where r is 0 (of an arc too, when chords stand for it), else the short arc of
// radius |r| through both ends that turns left (r > 0) or right (r < 0).
struct Edge {
    Point a, b;
    double r;
    uint32_t source;
    uint32_t next;  // in its loop
    Box box() const {
        return {a.x < b.x ? a.x : b.x, a.y < b.y ? a.y : b.y, a.x < b.x ? b.x : a.x, a.y < b.y ? b.y : a.y};
    }
};

struct Loop {
    uint32_t operand;
    uint32_t first;
    uint32_t left;   // the edge that starts at the leftmost vertex, the lowest of several
    uint8_t simple;  // can't meet itself: the outline of a shape that is not thin
};

// Edges that follow each other in a loop. Parts that are split off later lie between them.
//
//       from ========= to     Nothing of the run lies further from its spine than `wide`. The boxes of slanting traces
//                             meet while the traces lie far apart: the spines tell. They are found when they are needed.
struct Run {
    Box box;
    uint32_t first, count;
    uint32_t loop;
    float wide, length;
    Point from, to;

    Run() = default;
    Run(uint32_t first_edge, uint32_t own_loop) : box(no_box), first(first_edge), count(0), loop(own_loop), wide(-1) {}

    void add(const Edge &e) {
        box.widen(e.box());
        count++;
    }
    bool has_spine() const { return wide >= 0; }
    void find_spine(const Array<Edge> &edges);

    // True when not even bent edges could touch. Both have spines.
    bool beside(const Run &other) const { return is_beyond(other) || other.is_beyond(*this); }

private:
    // Whether the whole other spine lies far out on one side of this one.
    bool is_beyond(const Run &other) const {
        constexpr double clear = 16;
        double dx = double(to.x) - from.x, dy = double(to.y) - from.y;
        auto side = [&](Point p) { return dx * (double(p.y) - from.y) - dy * (double(p.x) - from.x); };
        double a = side(other.from), b = side(other.to), far = (double(wide) + other.wide + clear) * length;
        return (a > far && b > far) || (a < -far && b < -far);
    }
};
constexpr uint32_t run_length = 8;

enum Mark : uint8_t {
    junction = 1,  // the edge's start is a vertex of the map
    tight = 2,     // something passes so close that a bend of one unit matters
    fresh = 4,     // part of an edge that was bent: to be looked at again
    doubled = 8,   // the same as another fresh part, which is looked at in its place
};

struct Split {
    Point at;
    uint32_t next;  // of the same edge
};

// An edge of the map: it ends where the next record starts. The parts of a loop stand in one row from its leftmost vertex
// on, and one more record closes it. Small records: what a pass touches has to come from memory.
struct Part {
    Point a;
    uint32_t source : 30;
    uint32_t curved : 1;  // has the radius of its source, else it is a segment
    uint32_t tight : 1;
};

// Where another edge comes close to one.
struct Spot {
    Box area;
    uint32_t next;  // of the same edge
};

struct Chain {
    uint32_t first, last;  // parts
    uint32_t u, v;         // vertices
};

// One direction of a chain.
struct Side {
    uint32_t next;  // the half edge after it around the face on its right
    uint32_t face;  // on its right
};

// What a chain shares with others that lie on it.
struct Twin {
    uint32_t master;  // the chain this one was merged into
    uint32_t same;    // the next chain that was merged into the master
    uint8_t against;  // runs against its master
};

// A stretch of a result polygon that comes from one edge of an operand.
struct Piece {
    Point a, b;
    uint32_t source;
    uint8_t back;
    uint8_t mixed;    // laid together from segments on one line
    uint8_t crowded;  // something else passes close by
    double turned;    // sum of chord over radius: a little less than the angle
};

// A result polygon.
struct Ring {
    uint32_t first, count;  // records of its edges
    uint32_t region;
    uint32_t next;  // hole of the same island
    double area;    // above 0 for an island
    Box box;
    int32_t ntop, ytop;
};

// Eight boxes, for one test of all.
struct alignas(16) Boxes {
    int32_t x0[8], y0[8], x1[8], y1[8];
    uint32_t used;  // Bit i tells whether slot i holds a box: even an empty slot meets a box around all coordinates.

    // The slots are set in rising order.
    void set(int i, const Box &b) {
        used = (i == 0 ? 0 : used) | uint32_t(b.x0 <= b.x1) << i;
        x0[i] = b.x0;
        y0[i] = b.y0;
        x1[i] = b.x1;
        y1[i] = b.y1;
    }
    Box around() const {
        Box box = no_box;
        for (int i = 0; i < 8; i++) {
            if (x0[i] <= x1[i]) box.widen(Box{x0[i], y0[i], x1[i], y1[i]});
        }
        return box;
    }
    // Bit i tells whether box i meets b.
    uint32_t meeting(const Box &b) const {
#if defined(__SSE2__)
        uint32_t apart = 0;
        __m128i bx0 = _mm_set1_epi32(b.x0), by0 = _mm_set1_epi32(b.y0), bx1 = _mm_set1_epi32(b.x1),
                by1 = _mm_set1_epi32(b.y1);
        for (int i = 0; i < 8; i += 4) {
            auto four = [&](const int32_t *from) {
                return _mm_load_si128(reinterpret_cast<const __m128i *>(from + i));
            };
            __m128i beside = _mm_or_si128(_mm_cmpgt_epi32(four(x0), bx1), _mm_cmpgt_epi32(bx0, four(x1)));
            __m128i above = _mm_or_si128(_mm_cmpgt_epi32(four(y0), by1), _mm_cmpgt_epi32(by0, four(y1)));
            apart |= uint32_t(_mm_movemask_ps(_mm_castsi128_ps(_mm_or_si128(beside, above)))) << i;
        }
        return ~apart & used;
#else
        uint32_t mask = 0;
        for (int i = 0; i < 8; i++)
            mask |= uint32_t((x0[i] <= b.x1) & (b.x0 <= x1[i]) & (y0[i] <= b.y1) & (b.y0 <= y1[i])) << i;
        return mask & used;
#endif
    }
};

// What the walk over the faces has yet to do.
struct Task {
    uint32_t half;  // to cross on the way into the face; none: the face lies open
    uint32_t face;  // none: the half edge is crossed back
};

// A tree over boxes that stand in spatial order: eight neighbours share a box, and so do eight such boxes.
class BoxTree {
public:
    void clear() {
        nodes.clear();
        num_levels = 0;
    }
    template <class BoxOf>
    void build(uint32_t n, BoxOf box_of) {
        clear();
        for (uint32_t below = n; below > 0;) {
            Level level{nodes.size(), (below + 7) / 8};
            nodes.resize(uint64_t(level.first) + level.count);
            for (uint32_t k = 0; k < level.count * 8; k++) {
                Box box = no_box;
                if (k < below) box = num_levels == 0 ? box_of(k) : nodes[levels[num_levels - 1].first + k].around();
                nodes[level.first + k / 8].set(int(k % 8), box);
            }
            levels[num_levels++] = level;
            below = level.count > 1 ? level.count : 0;
        }
    }
    // Boxes 8 i to 8 i + 7.
    const Boxes &eight(uint32_t i) const { return nodes[i]; }

    // Calls visit(k) for every box from 8 `start` on that meets the given one.
    template <class Visit>
    void each(const Box &box, uint32_t start, Visit visit) const {
        struct {
            uint32_t level, node;
        } stack[8 * 12];
        int top = 0;
        if (num_levels > 0) stack[top++] = {uint32_t(num_levels - 1), 0};
        while (top) {
            auto [level, node] = stack[--top];
            uint32_t mask = nodes[levels[level].first + node].meeting(box);
            if (level == 0) {
                for (; mask; mask &= mask - 1)
                    visit(node * 8 + uint32_t(__builtin_ctz(mask)));
                continue;
            }
            uint32_t first = start >> (3 * (level - 1));
            while (mask) {
                uint32_t i = 31 - uint32_t(__builtin_clz(mask)), child = node * 8 + i;
                mask ^= 1u << i;
                if (child >= first) stack[top++] = {level - 1, child};
            }
        }
    }

private:
    struct Level {
        uint32_t first, count;
    };
    Array<Boxes> nodes;  // level by level
    Level levels[12];
    int num_levels = 0;
};

// Everything one operation needs. Kept from one operation to the next, because fresh memory costs as much as the work.
struct Work {
    Work() = default;

    Array<mat__qop_t> operands;  // those of the caller that count

    // load_operands
    Array<Item> items;
    Array<Source> sources;
    Array<Edge> edges;
    Array<uint8_t> marks;  // of the edges
    Array<Loop> loops;
    Array<Run> runs;
    Array<uint8_t> op_kind;  // 1 union, 2 intersection, 3 difference
    Array<uint8_t> op_rule;  // 0: inside where the winding is above 0; 1: where it isn't 0
    uint32_t whole_edges;    // edges that were there when the runs were made: later ones are parts
    bool overflow;
    bool chords;  // stand for all arcs

    // index_runs
    Array<Run> sorted;
    BoxTree tree;  // over their boxes
    Box all;       // around everything

    // cross_edges
    bool hopeless;  // there are too many pairs of edges, and there would be again
    double reach;   // an edge is led through a vertex whose square of this half size it touches
    Array<uint32_t> split_head;
    Array<Split> splits;
    Array<uint32_t> split_edges;
    Array<uint32_t> whole_of;  // edge -> the whole one it is a part of, where there is one
    Array<Edge> wholes;        // as they were before they were first split
    Array<uint32_t> retry;
    Array<uint32_t> spot_head;
    Array<Spot> spots;
    Array<uint32_t> again;
    Array<uint32_t> next_double;  // of a fresh part: the next one that is the same
    BoxTree part_tree;

    // build_map; half edge 2c runs along chain c, 2c + 1 against it
    Array<Part> parts;
    Array<Chain> chains;
    Array<uint32_t> chain_of;    // edge -> chain
    Array<uint32_t> loop_chain;  // loop -> its first chain
    Array<uint32_t> operand;     // chain -> whose it is
    Array<uint8_t> merged;       // chain -> 0: alone, 1: others were merged into it, 2: merged into another one
    Array<Twin> twins;           // of chains that are not alone
    Array<Point> vertices;
    Array<uint32_t> places;        // hash table of the vertices
    Array<uint32_t> around_first;  // vertex -> where its half edges begin in `around`
    Array<uint32_t> around;        // the half edges that leave a vertex, counter-clockwise
    Array<Side> sides;             // half edge -> its side
    Array<uint32_t> face_half;     // face -> one of its half edges
    Array<uint32_t> component;     // loop -> parent in a union-find forest

    // place_components
    Array<uint32_t> child, sibling;  // face -> the outer face of a component inside it -> the next one

    // mark_faces
    Array<Task> tasks;
    Array<uint8_t> inside;
    Array<int32_t> depth;
    Array<uint8_t> kept;     // chain -> 1: the result's outline runs along it, 2: against it, 0: neither
    Array<uint32_t> region;  // face -> parent in a union-find forest: faces that no kept chain parts

    // trace_result
    Array<uint8_t> crowd;  // vertex -> how many kept chains end there, 3 for more
    Array<Ring> rings;
    Array<Piece> pieces;
    Array<mat__qcont_rec_t> records;

    Array<uint32_t> scratch[6];
    Array<uint64_t> scratch64[2];
};

// Takes a list through all stages. Each operand has an area, and the first is a union.
int32_t combine(Work &w, std::span<const mat__qop_t> operands, Precision precision, Contour &result);

// The same, but stretches of operands that lie thick on each other are first united in groups. Overwrites the list.
int32_t combine_in_groups(Work &w, std::span<mat__qop_t> operands, Precision precision, Contour &result);

int32_t load_operands(Work &w, std::span<const mat__qop_t> operands);
void index_runs(Work &w);
void renew_runs(Work &w);
bool cross_edges(Work &w);
bool build_map(Work &w);
bool place_components(Work &w);
bool mark_faces(Work &w);
void trace_result(Work &w, Precision precision);
mat__qcont_rec_t *write_result(Work &w);

inline uint32_t find_root(Array<uint32_t> &parent, uint32_t i) {
    while (parent[i] != i) {
        parent[i] = parent[parent[i]];
        i = parent[i];
    }
    return i;
}

inline void join(Array<uint32_t> &parent, uint32_t a, uint32_t b) {
    a = find_root(parent, a);
    b = find_root(parent, b);
    if (a != b) parent[a < b ? b : a] = a < b ? a : b;
}

// Numbers places so that near ones get near numbers: along a curve that fills the box.
class PlaceKey {
public:
    explicit PlaceKey(const Box &all)
        : x0(all.x0), y0(all.y0), scale(65535.0 / (std::fmax(double(all.x1) - all.x0, double(all.y1) - all.y0) + 1)) {}
    uint32_t operator()(double x, double y) const {
        return spread(uint32_t((x - x0) * scale)) | spread(uint32_t((y - y0) * scale)) << 1;
    }

private:
    double x0, y0, scale;
    static uint32_t spread(uint32_t v) {
        v = (v | (v << 8)) & 0x00ff00ff;
        v = (v | (v << 4)) & 0x0f0f0f0f;
        v = (v | (v << 2)) & 0x33333333;
        return (v | (v << 1)) & 0x55555555;
    }
};

// Sorts by the upper halves of the keys; equal ones stay in order.
void sort_keys(Work &w, Array<uint64_t> &keys);

// The numbers of n boxes in spatial order, in the lower halves of the keys.
template <class BoxOf>
Array<uint64_t> &in_spatial_order(Work &w, uint32_t n, BoxOf box_of) {
    Array<uint64_t> &keys = w.scratch64[0];
    keys.resize(n);
    PlaceKey key(w.all);
    for (uint32_t i = 0; i < n; i++) {
        const Box &b = box_of(i);
        keys[i] = uint64_t(key((double(b.x0) + b.x1) / 2, (double(b.y0) + b.y1) / 2)) << 32 | i;
    }
    sort_keys(w, keys);
    return keys;
}

// ---- Geometry of an edge, shared by the stages ----

// Kept within 32 bits: an arc may reach over the end by a fraction of its rounding.
inline int32_t round_away(double v) {
    int64_t whole = int64_t(v + (v < 0 ? -0.5 : 0.5));
    return int32_t(whole > INT32_MAX ? INT32_MAX : whole < INT32_MIN ? INT32_MIN : whole);
}

inline bool in_range(double v) {
    return v > -2147483647.5 && v < 2147483647.5;
}

struct Vec {
    double x, y;
};
inline Vec operator-(Vec a, Vec b) {
    return {a.x - b.x, a.y - b.y};
}
inline Vec operator+(Vec a, Vec b) {
    return {a.x + b.x, a.y + b.y};
}
inline Vec operator*(Vec a, double k) {
    return {a.x * k, a.y * k};
}
inline double cross(Vec a, Vec b) {
    return a.x * b.y - a.y * b.x;
}
inline double dot(Vec a, Vec b) {
    return a.x * b.x + a.y * b.y;
}
inline double length(Vec a) {
    return std::sqrt(dot(a, a));
}
// The quarter a direction lies in, the axis it starts on included: 0 is from +x to before +y.
inline int quarter_of(Vec v) {
    return v.y >= 0 && v.x > 0 ? 0 : v.x <= 0 && v.y > 0 ? 1 : v.x < 0 ? 2 : 3;
}
inline Vec from(Point origin, Point p) {
    return {double(p.x) - double(origin.x), double(p.y) - double(origin.y)};
}

// The centre of an arc, seen from its start, and the radius that fits (a chord longer than the diameter widens it).
inline Vec arc_centre(Vec chord, double r, double &radius) {
    double square = dot(chord, chord);
    double rise = r * r / square - 0.25;
    radius = std::fabs(r);
    if (rise <= 0) {
        radius = std::sqrt(square) / 2;
        return chord * 0.5;
    }
    double k = r > 0 ? std::sqrt(rise) : -std::sqrt(rise);
    return {chord.x / 2 - k * chord.y, chord.y / 2 + k * chord.x};
}

// The centre that the library gives an arc whose ends p and q, seen from its stored centre, differ in distance: where
// the bisector of the chord crosses the vertical through the stored centre, or the horizontal if the chord is flat.
inline Vec recentred(Vec p, Vec q) {
    Vec chord = q - p, middle = (p + q) * 0.5;
    if (std::fabs(chord.x) < std::fabs(chord.y)) return {0, middle.y + middle.x * chord.x / chord.y};
    return {middle.x + middle.y * chord.y / chord.x, 0};
}

// How far an arc rises over its chord, to the right of it counted above 0: a left turn bulges to the right.
inline double bulge(Vec chord, double r) {
    if (r == 0) return 0;
    double quarter = dot(chord, chord) / 4;
    double rise = r * r - quarter;
    double high = std::fabs(r);
    double h = rise <= 0 ? high : quarter / (high + std::sqrt(rise));
    return r > 0 ? h : -h;
}

// On which side of the edge p lies, seen along it: above 0 on the left. In units of distance near the edge.
inline double side_of(const Edge &e, Point p) {
    Vec chord = from(e.a, e.b), q = from(e.a, p);
    if (e.r == 0) return cross(chord, q) / length(chord);
    double radius;
    Vec c = arc_centre(chord, e.r, radius);
    double out = (dot(q, q) - 2 * dot(q, c)) / (2 * radius);
    return e.r > 0 ? -out : out;
}

inline bool in_box(const Edge &e, Point p) {
    Box b = e.box();
    return (p.x >= b.x0) & (p.x <= b.x1) & (p.y >= b.y0) & (p.y <= b.y1);
}

// The slot of the hash table `places` that holds the vertex at p, or the free slot for it.
inline uint32_t vertex_slot(const Work &w, Point p) {
    uint32_t mask = w.places.size() - 1, at = uint32_t(hash_of(p) >> 32) & mask;
    while (w.places[at] != none && w.vertices[w.places[at]] != p)
        at = (at + 1) & mask;
    return at;
}

inline uint32_t end_vertex(const Work &w, uint32_t half) {
    return half & 1 ? w.chains[half >> 1].u : w.chains[half >> 1].v;
}

// Calls visit(i) for every edge of a run.
template <class Visit>
void each_edge(const Work &w, const Run &run, Visit visit) {
    uint32_t i = run.first;
    for (uint32_t left = run.count; left > 0; left--) {
        do {
            visit(i);
            i = w.edges[i].next;
        } while (i >= w.whole_edges);
    }
}

// Calls visit(i) for every run sorted[i] from 8 `start` on whose box meets the given one.
template <class Visit>
void visit_runs(const Work &w, const Box &box, uint32_t start, Visit visit) {
    w.tree.each(box, start, visit);
}

}  // namespace quelm

#endif
