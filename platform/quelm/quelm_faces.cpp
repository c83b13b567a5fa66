/*
 * The planar map: chains of edges between junctions, the faces between them, and which faces are in.
 *
 *   build_map         Every loop falls into chains at its junctions (each loop has at least one: its leftmost vertex).
 *                     Around a vertex the half edges stand in counter-clockwise order; a face keeps to the right of its
 *                     half edges:
 *
 *                             \   g          Arriving along h, the face on the right of h goes on along g, the next half
 *                         h    \ /           edge counter-clockwise after the one that leads back along h.
 *                       --------v
 *                                \
 *   place_components  From the leftmost vertex of a connected piece of the map, the nearest edge to the left belongs to
 *                     the face around the piece.
 *   mark_faces        Walks from face to face. Crossing a chain changes the winding of the chain's own operands, and
 *                     nothing else; the way back undoes it. Of a whole list of operands the last one that decides
 *                     decides: a union inside of it, a difference inside of it, an intersection outside of it.
 */
#include "quelm_parts.h"

namespace quelm {
namespace {

// Arcs between the same two vertices that lie closer than this are one edge.
constexpr double same_edge = 0.9;

// Edges from one vertex may change places by a hair next to it. Where they cross a line closer together than this, the
// order around the vertex tells which is which.
constexpr double tie = 0.7;

uint32_t find_root(Array<uint32_t> &parent, uint32_t i) {
    while (parent[i] != i) {
        parent[i] = parent[parent[i]];
        i = parent[i];
    }
    return i;
}

void join(Array<uint32_t> &parent, uint32_t a, uint32_t b) {
    a = find_root(parent, a);
    b = find_root(parent, b);
    if (a != b) parent[a < b ? b : a] = a < b ? a : b;
}

// A half edge as its vertex sees it.
struct Ray {
    uint32_t half, edge;
    Vec to;        // the far end of its first edge
    uint8_t back;  // runs against the edge
    uint8_t quarter;
};

class Mapper {
public:
    explicit Mapper(Work &work) : w(work) {}

    void make_chains();
    void name_vertices();
    bool two_to_one_end(uint32_t v) const;
    void merge_equal();
    void sort_around();
    void make_faces();
    uint32_t leftmost_outer_face(uint32_t vertex) const;
    int order(const Ray &a, const Ray &b) const;
    Ray ray(uint32_t half) const;
    Ray ray(uint32_t edge, bool back, uint32_t half) const;
    bool further_right(uint32_t i, uint32_t j, double y, bool otherwise) const;

private:
    Work &w;
};

Ray Mapper::ray(uint32_t half) const {
    const Chain &chain = w.chains[half >> 1];
    return half & 1 ? ray(chain.last, true, half) : ray(chain.first, false, half);
}

Ray Mapper::ray(uint32_t edge, bool back, uint32_t half) const {
    Ray r;
    r.half = half;
    r.edge = edge;
    r.back = back;
    const Edge &e = w.edges[edge];
    r.to = r.back ? from(e.b, e.a) : from(e.a, e.b);
    r.quarter = r.to.y >= 0 && r.to.x > 0 ? 0 : r.to.x <= 0 && r.to.y > 0 ? 1 : r.to.x < 0 ? 2 : 3;
    return r;
}

// Below 0 when a comes before b counter-clockwise from the x axis. Edges don't cross, so where one ends beside the
// other tells more than the directions in which they start.
int Mapper::order(const Ray &a, const Ray &b) const {
    if (a.quarter != b.quarter) return int(a.quarter) - int(b.quarter);
    const Edge &e = w.edges[a.edge], &f = w.edges[b.edge];
    double turn;
    if (e.r == 0 && f.r == 0) {
        turn = cross(a.to, b.to);
    } else {
        Point end_a = a.back ? e.a : e.b, end_b = b.back ? f.a : f.b;
        if (end_a == end_b) {
            double bulge_a = bulge(a.to, a.back ? -e.r : e.r), bulge_b = bulge(b.to, b.back ? -f.r : f.r);
            turn = bulge_a - bulge_b;  // the one further right comes first
        } else if (in_box(e, end_b)) {
            turn = a.back ? -side_of(e, end_b) : side_of(e, end_b);
        } else if (in_box(f, end_a)) {
            turn = b.back ? side_of(f, end_a) : -side_of(f, end_a);
        } else {
            turn = cross(a.to, b.to);
        }
    }
    if (turn != 0) return turn > 0 ? -1 : 1;
    return a.half < b.half ? -1 : 1;
}

// Of two edges that cross the height y + 1/2 at almost the same place. Numbers don't tell when they come from one vertex.
bool Mapper::further_right(uint32_t i, uint32_t j, double y, bool otherwise) const {
    const Edge &e = w.edges[i], &f = w.edges[j];
    bool e_down = e.b.y <= y, f_down = f.b.y <= y;  // to the end below the line
    Point below_e = e_down ? e.b : e.a, below_f = f_down ? f.b : f.a;
    Point above_e = e_down ? e.a : e.b, above_f = f_down ? f.a : f.b;
    if (below_e == below_f) return order(ray(i, e_down, 0), ray(j, f_down, 1)) < 0;
    if (above_e == above_f) return order(ray(i, !e_down, 0), ray(j, !f_down, 1)) > 0;
    return otherwise;
}

void Mapper::make_chains() {
    w.chains.clear();
    w.chain_of.resize(w.edges.size());
    for (uint32_t l = 0; l < w.loops.size(); l++) {
        uint32_t start = w.loops[l].left;
        w.marks[start] |= junction;
        uint32_t i = start;
        do {
            uint32_t first = i, last, name = w.chains.size();
            do {
                w.chain_of[i] = name;
                last = i;
                i = w.edges[i].next;
            } while (!(w.marks[i] & junction));
            w.chains.push({first, last, none, none, l, none, name, 0});
        } while (i != start);
    }
}

void Mapper::name_vertices() {
    uint32_t n = w.chains.size();
    uint32_t size = 16;
    while (size < n + n / 2)
        size *= 2;
    w.places.assign(size, {{0, 0}, none});
    w.vertices.clear();
    Array<uint32_t> &owner = w.scratch[0];  // vertex -> a loop through it
    owner.clear();
    w.component.resize(w.loops.size());
    for (uint32_t i = 0; i < w.loops.size(); i++)
        w.component[i] = i;

    auto home = [&](Point p) {
        uint64_t key = (uint64_t(uint32_t(p.x)) << 32 | uint32_t(p.y)) * 0x9e3779b97f4a7c15u;
        return uint32_t(key >> 32) & (size - 1);
    };
    constexpr uint32_t ahead = 16;  // chains whose places are on their way from memory
    for (uint32_t c = 0; c < n; c++) {
        if (c + ahead < n) __builtin_prefetch(&w.places[home(w.edges[w.chains[c + ahead].first].a)], 1);
        Chain &chain = w.chains[c];
        Point p = w.edges[chain.first].a;
        uint32_t at = home(p);
        while (w.places[at].vertex != none && w.places[at].at != p)
            at = (at + 1) & (size - 1);
        Place &place = w.places[at];
        if (place.vertex == none) {
            place = {p, w.vertices.size()};
            w.vertices.push(p);
            owner.push(chain.loop);
        } else if (owner[place.vertex] != chain.loop) {
            join(w.component, owner[place.vertex], chain.loop);
        }
        chain.u = place.vertex;
    }
    // The chains of a loop stand one after the other: each ends where the next one starts.
    uint32_t head = 0;
    for (uint32_t c = 0; c < n; c++) {
        bool last = c + 1 == n || w.chains[c + 1].loop != w.chains[c].loop;
        w.chains[c].v = w.chains[last ? head : c + 1].u;
        if (last) head = c + 1;
    }

    // Half edges by the vertex they leave.
    uint32_t vertices = w.vertices.size();
    w.around_first.assign(uint64_t(vertices) + 1, 0);
    for (const Chain &chain : w.chains) {
        w.around_first[chain.u]++;
        w.around_first[chain.v]++;
    }
    uint32_t sum = 0;
    for (uint32_t v = 0; v <= vertices; v++) {
        uint32_t count = v < vertices ? w.around_first[v] : 0;
        sum += count;
        w.around_first[v] = sum;
    }
    w.around.resize(2ull * n);
    for (uint32_t c = n; c-- > 0;) {
        w.around[--w.around_first[w.chains[c].v]] = 2 * c + 1;
        w.around[--w.around_first[w.chains[c].u]] = 2 * c;
    }
}

template <class Less>
void merge_sort(uint32_t *at, uint32_t n, Array<uint32_t> &room, Less less) {
    if (n <= 12) {
        for (uint32_t i = 1; i < n; i++) {
            uint32_t item = at[i], k = i;
            for (; k > 0 && less(item, at[k - 1]); k--)
                at[k] = at[k - 1];
            at[k] = item;
        }
        return;
    }
    uint32_t half = n / 2;
    merge_sort(at, half, room, less);
    merge_sort(at + half, n - half, room, less);
    if (room.size() < n) room.resize(n);
    memcpy(room.begin(), at, half * sizeof(uint32_t));
    uint32_t i = 0, k = half, out = 0;
    while (i < half)
        at[out++] = k < n && less(at[k], room[i]) ? at[k++] : room[i++];
}

// Whether two chains lead from a vertex to the same later one. (An earlier one has seen to them.)
bool Mapper::two_to_one_end(uint32_t v) const {
    uint32_t first = w.around_first[v], end = w.around_first[v + 1];
    if (end - first > 8) return true;
    uint32_t far[8], n = 0;
    for (uint32_t k = first; k < end; k++) {
        uint32_t other = end_vertex(w, w.around[k]);
        if (other <= v) continue;
        for (uint32_t i = 0; i < n; i++) {
            if (far[i] == other) return true;
        }
        far[n++] = other;
    }
    return false;
}

// Chains of one edge between the same two vertices that lie on each other become one.
void Mapper::merge_equal() {
    Array<uint32_t> &list = w.scratch[0], &room = w.scratch[1];
    auto other_end = [&](uint32_t half) { return half & 1 ? w.chains[half >> 1].u : w.chains[half >> 1].v; };
    auto rise = [&](uint32_t half) {
        const Edge &e = w.edges[w.chains[half >> 1].first];
        return bulge(from(e.a, e.b), e.r) * (half & 1 ? -1 : 1);  // bulge to the right, as seen from the vertex
    };
    for (uint32_t v = 0; v < w.vertices.size(); v++) {
        uint32_t first = w.around_first[v], end = w.around_first[v + 1];
        if (!two_to_one_end(v)) continue;
        list.clear();
        for (uint32_t k = first; k < end; k++) {
            const Chain &chain = w.chains[w.around[k] >> 1];
            if (chain.first == chain.last && other_end(w.around[k]) > v) list.push(w.around[k]);
        }
        if (list.size() < 2) continue;
        merge_sort(list.begin(), list.size(), room, [&](uint32_t a, uint32_t b) {
            uint32_t far_a = other_end(a), far_b = other_end(b);
            if (far_a != far_b) return far_a < far_b;
            double rise_a = rise(a), rise_b = rise(b);
            return rise_a != rise_b ? rise_a < rise_b : a < b;
        });
        for (uint32_t i = 0; i < list.size();) {
            uint32_t k = i + 1;
            while (k < list.size() && other_end(list[k]) == other_end(list[i]) &&
                   rise(list[k]) - rise(list[i]) < same_edge)
                k++;
            // The oldest one stands for all.
            uint32_t master = list[i];
            for (uint32_t m = i; m < k; m++)
                master = list[m] < master ? list[m] : master;
            for (uint32_t m = i; m < k; m++) {
                if (list[m] == master) continue;
                Chain &chain = w.chains[list[m] >> 1];
                chain.master = master >> 1;
                chain.against = (list[m] ^ master) & 1;
                chain.same = w.chains[master >> 1].same;
                w.chains[master >> 1].same = list[m] >> 1;
            }
            i = k;
        }
    }
}

void Mapper::sort_around() {
    w.next.resize(2ull * w.chains.size());
    Array<uint32_t> &room = w.scratch[0], &index = w.scratch[1];
    Array<uint64_t> &bytes = w.scratch64[0];
    uint32_t out = 0;
    for (uint32_t v = 0; v < w.vertices.size(); v++) {
        uint32_t first = w.around_first[v], end = w.around_first[v + 1];
        uint32_t n = 0;
        bytes.resize((uint64_t(end - first) * sizeof(Ray) + 7) / 8);
        Ray *rays = reinterpret_cast<Ray *>(bytes.begin());
        for (uint32_t k = first; k < end; k++) {
            uint32_t half = w.around[k];
            if (w.chains[half >> 1].master == half >> 1) rays[n++] = ray(half);
        }
        w.around_first[v] = out;
        if (n <= 12) {
            for (uint32_t i = 1; i < n; i++) {
                Ray item = rays[i];
                uint32_t k = i;
                for (; k > 0 && (item.quarter < rays[k - 1].quarter ||
                                 (item.quarter == rays[k - 1].quarter && order(item, rays[k - 1]) < 0));
                     k--)
                    rays[k] = rays[k - 1];
                rays[k] = item;
            }
            for (uint32_t i = 0; i < n; i++)
                w.around[out + i] = rays[i].half;
        } else {
            index.resize(n);
            for (uint32_t i = 0; i < n; i++)
                index[i] = i;
            merge_sort(index.begin(), n, room, [&](uint32_t a, uint32_t b) { return order(rays[a], rays[b]) < 0; });
            for (uint32_t i = 0; i < n; i++)
                w.around[out + i] = rays[index[i]].half;
        }
        for (uint32_t i = 0; i < n; i++)
            w.next[w.around[out + i] ^ 1] = w.around[out + (i + 1 < n ? i + 1 : 0)];
        out += n;
    }
    w.around_first[w.vertices.size()] = out;
}

void Mapper::make_faces() {
    uint32_t halves = 2 * w.chains.size();
    w.face.assign(halves, none);
    w.face_half.clear();
    for (uint32_t start = 0; start < halves; start++) {
        if (w.face[start] != none || w.chains[start >> 1].master != start >> 1) continue;
        uint32_t name = w.face_half.size();
        w.face_half.push(start);
        uint32_t half = start;
        do {
            w.face[half] = name;
            half = w.next[half];
        } while (half != start);
    }
}

// The face to the left of a vertex that has nothing of its own piece to its left.
uint32_t Mapper::leftmost_outer_face(uint32_t vertex) const {
    uint32_t first = w.around_first[vertex], end = w.around_first[vertex + 1];
    uint32_t top = w.around[end - 1];
    for (uint32_t k = first; k < end; k++) {
        if (ray(w.around[k]).quarter <= 1) top = w.around[k];
    }
    return w.face[top ^ 1];
}

// The face between an edge and what lies to the right of it on the page.
uint32_t face_right_of(const Work &w, uint32_t edge) {
    uint32_t c = w.chain_of[edge];
    bool up = w.edges[edge].b.y > w.edges[edge].a.y;
    bool forward = w.chains[c].against == 0;
    return w.face[2 * w.chains[c].master + (up == forward ? 0 : 1)];
}

// Where an edge that crosses the height y + 1/2 does so.
double place_at(const Edge &e, double y) {
    Vec chord = from(e.a, e.b);
    double rise = y + 0.5 - e.a.y;
    if (e.r == 0) return e.a.x + chord.x * (rise / chord.y);
    double radius;
    Vec c = arc_centre(chord, e.r, radius);
    double h = rise - c.y, wide = (radius - h) * (radius + h);
    wide = wide > 0 ? std::sqrt(wide) : 0;
    // The half of the circle the arc is on: a left turn that goes up is on the right half.
    bool right = (e.r > 0) == (chord.y > 0);
    return e.a.x + c.x + (right ? wide : -wide);
}

}  // namespace

bool build_map(Work &w) {
    Mapper mapper(w);
    mapper.make_chains();
    mapper.name_vertices();
    mapper.merge_equal();
    mapper.sort_around();
    mapper.make_faces();
    return true;
}

bool place_components(Work &w) {
    Mapper mapper(w);
    uint32_t loops = w.loops.size(), faces = w.face_half.size();
    w.child.assign(uint64_t(faces) + 1, none);  // the last one is the face around everything
    w.sibling.assign(faces, none);
    if (loops == 0) return true;

    // The leftmost loop of each component.
    Array<uint32_t> &best = w.scratch[0];
    best.assign(loops, none);
    auto start_of = [&](uint32_t loop) { return w.edges[w.loops[loop].left].a; };
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t root = find_root(w.component, l);
        if (best[root] == none) {
            best[root] = l;
            continue;
        }
        Point p = start_of(l), q = start_of(best[root]);
        if (p.x < q.x || (p.x == q.x && p.y < q.y)) best[root] = l;
    }

    const Box &all = w.all;
    double usual_way = 2 * std::sqrt((double(all.x1) - all.x0) * (double(all.y1) - all.y0) / w.sorted.size()) + 1;

    for (uint32_t root = 0; root < loops; root++) {
        if (best[root] == none) continue;
        Point p = start_of(best[root]);
        uint32_t vertex = w.chains[w.chain_of[w.loops[best[root]].left]].u;
        uint32_t outer = mapper.leftmost_outer_face(vertex);

        double nearest = -1e300;
        uint32_t found = none;
        auto look_at = [&](uint32_t i) {
            const Edge &e = w.edges[i];
            if ((e.a.y <= p.y) == (e.b.y <= p.y) || (e.a.x >= p.x && e.b.x >= p.x)) return;
            double x = place_at(e, p.y);
            if (x >= p.x || x < nearest - tie) return;
            if (x > nearest + tie || mapper.further_right(i, found, p.y, x > nearest)) {
                nearest = x;
                found = i;
            }
        };
        // A short way to the left first: mostly something is near. What was found counts when it lies on that way.
        int64_t left = int64_t(p.x);
        for (double way = usual_way; found == none || nearest < double(left) + tie; way *= 8) {
            if (left == INT32_MIN) break;
            left = way > 8e9 || p.x - way < INT32_MIN ? INT32_MIN : p.x - int64_t(way);
            visit_runs(w, {int32_t(left), p.y, p.x, p.y + (p.y < INT32_MAX)}, 0, [&](uint32_t k) {
                const Run &run = w.sorted[k];
                if (run.box.x1 < nearest - tie || find_root(w.component, run.loop) == root) return;
                each_edge(w, run, look_at);
            });
        }
        uint32_t around = found == none ? faces : face_right_of(w, found);
        w.sibling[outer] = w.child[around];
        w.child[around] = outer;
    }
    return true;
}

namespace {

// The operands that decide something at the present place, and the last of them.
class Deciders {
public:
    Deciders(Array<uint64_t> &room, uint32_t n) : words(room) {
        uint32_t total = 0;
        do {
            n = (n + 63) / 64;
            first[levels++] = total;
            total += n;
        } while (n > 1);
        words.assign(total, 0);
    }
    void flip(uint32_t i) {
        for (int level = 0; level < levels; level++) {
            uint64_t &word = words[first[level] + (i >> 6)];
            bool was = word != 0;
            word ^= uint64_t(1) << (i & 63);
            if ((word != 0) == was) return;
            i >>= 6;
        }
    }
    uint32_t last() const {
        if (words[first[levels - 1]] == 0) return none;
        uint32_t i = 0;
        for (int level = levels; level-- > 0;)
            i = i << 6 | uint32_t(63 - __builtin_clzll(words[first[level] + i]));
        return i;
    }

private:
    Array<uint64_t> &words;
    uint32_t first[6];
    int levels = 0;
};

}  // namespace

bool mark_faces(Work &w) {
    uint32_t faces = w.face_half.size(), operands = w.op_kind.size();
    w.inside.assign(uint64_t(faces) + 1, 2);
    w.depth.resize(uint64_t(faces) + 1);
    Array<uint32_t> &winding = w.scratch[0];
    winding.assign(operands, 0);
    Deciders deciders(w.scratch64[0], operands + 1);
    for (uint32_t i = 0; i < operands; i++) {
        if (w.op_kind[i] == 2) deciders.flip(i);
    }

    int32_t depth = 0;
    auto step = [&](uint32_t c, int32_t by) {
        uint32_t op = w.loops[w.chains[c].loop].operand;
        int32_t before = int32_t(winding[op]), after = before + by;
        winding[op] = uint32_t(after);
        bool in_before = w.op_rule[op] ? before != 0 : before > 0, in_after = w.op_rule[op] ? after != 0 : after > 0;
        if (in_before != in_after) deciders.flip(op);
        depth += by;
    };
    // Over chain c from the right of half edge 2c or 2c + 1 to its left, or back.
    auto cross_chain = [&](uint32_t half, bool back) {
        int32_t by = ((half & 1) != 0) == back ? -1 : 1;
        step(half >> 1, by);
        for (uint32_t c = w.chains[half >> 1].same; c != none; c = w.chains[c].same)
            step(c, w.chains[c].against ? -by : by);
    };
    auto enter = [&](uint32_t face) {
        uint32_t last = deciders.last();
        w.inside[face] = last != none && w.op_kind[last] == 1;
        w.depth[face] = depth;
    };

    // A stack of faces: the half edge by which each was entered (none: it lies in the face below, uncrossed), the next
    // component inside it and the next half edge to look across.
    Array<uint32_t> &entered = w.scratch[1], &inner = w.scratch[2], &across = w.scratch[3], &on = w.scratch[4];
    entered.clear();
    inner.clear();
    across.clear();
    on.clear();
    auto push = [&](uint32_t face, uint32_t by) {
        enter(face);
        on.push(face);
        entered.push(by);
        inner.push(w.child[face]);
        across.push(face == faces ? none : w.face_half[face]);
    };
    push(faces, none);
    while (!on.empty()) {
        if (inner.back() != none) {
            uint32_t face = inner.back();
            inner.back() = w.sibling[face];
            push(face, none);
            continue;
        }
        uint32_t half = across.back();
        if (half == none) {
            if (entered.back() != none) cross_chain(entered.back(), true);
            on.pop();
            entered.pop();
            inner.pop();
            across.pop();
            continue;
        }
        uint32_t next = w.next[half];
        across.back() = next == w.face_half[on.back()] ? none : next;
        uint32_t beyond = w.face[half ^ 1];
        if (w.inside[beyond] == 2) {
            cross_chain(half, false);
            push(beyond, half);
        }
    }

    // A walk round any vertex comes back to its own winding. Where the order around a vertex is wrong, it doesn't.
    for (uint32_t c = 0; c < w.chains.size(); c++) {
        if (w.chains[c].master != c) continue;
        int32_t sum = 1;
        for (uint32_t k = w.chains[c].same; k != none; k = w.chains[k].same)
            sum += w.chains[k].against ? -1 : 1;
        uint32_t right = w.face[2 * c], left = w.face[2 * c + 1];
        if (w.inside[right] == 2 || w.depth[right] - w.depth[left] != sum) return false;
    }
    return true;
}

}  // namespace quelm
