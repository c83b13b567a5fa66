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

// Edges from one vertex may change places by a hair, and where they are almost level a hair is many units along a line.
// What ends this far to the left of the nearest edge so far isn't looked at any more.
constexpr double tie = 16;

// A half edge as its vertex sees it.
struct Ray {
    const Part *part;  // its first one
    Vec to;            // the far end of that
    uint32_t half;
    uint8_t back;  // runs against the part
    uint8_t quarter;
};

class Mapper {
public:
    explicit Mapper(Work &work) : w(work) {}

    void make_chains();
    void name_vertices();
    void order_around();
    void make_faces();
    uint32_t leftmost_outer_face(uint32_t vertex) const;
    bool further_right(uint32_t i, uint32_t j, double y, bool otherwise) const;

private:
    Work &w;

    bool two_to_one_end(uint32_t first, uint32_t end, uint32_t v) const;
    void merge_equal(uint32_t first, uint32_t end, uint32_t v);
    Ray ray(uint32_t half) const;
    Edge edge_of(const Part *part) const {
        return {part[0].a, part[1].a, part->curved ? w.sources[part->source].r : 0, 0, 0};
    }
    int order(const Ray &a, const Ray &b) const;
};

Ray ray_along(const Part *part, bool back, uint32_t half) {
    Ray r;
    r.part = part;
    r.to = back ? from(part[1].a, part[0].a) : from(part[0].a, part[1].a);
    r.half = half;
    r.back = back;
    // Without branches, here and below: directions are random, and each wrong guess costs more than the work.
    bool up = (r.to.y > 0) | ((r.to.y == 0) & (r.to.x > 0));
    r.quarter = uint8_t(up * (r.to.x <= 0) + !up * (3 - (r.to.x < 0)));
    return r;
}

Ray Mapper::ray(uint32_t half) const {
    const Chain &chain = w.chains[half >> 1];
    return half & 1 ? ray_along(&w.parts[chain.last], true, half) : ray_along(&w.parts[chain.first], false, half);
}

// Below 0 when a comes before b counter-clockwise from the x axis. Edges don't cross, so where one ends beside the
// other tells more than the directions in which they start.
int Mapper::order(const Ray &a, const Ray &b) const {
    if (a.quarter != b.quarter) return int(a.quarter) - int(b.quarter);
    double turn;
    if (!a.part->curved && !b.part->curved) {
        turn = cross(a.to, b.to);
    } else {
        Edge e = edge_of(a.part), f = edge_of(b.part);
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

// Of two edges that cross the height y + 1/2. Numbers don't tell when they come from one vertex: its order does.
bool Mapper::further_right(uint32_t i, uint32_t j, double y, bool otherwise) const {
    const Edge &e = w.edges[i], &f = w.edges[j];
    bool e_down = e.b.y <= y, f_down = f.b.y <= y;  // to the end below the line
    Point below_e = e_down ? e.b : e.a, below_f = f_down ? f.b : f.a;
    Point above_e = e_down ? e.a : e.b, above_f = f_down ? f.a : f.b;
    Part part_e[2] = {{e.a, e.source, e.r != 0, 0}, {e.b, 0, 0, 0}};
    Part part_f[2] = {{f.a, f.source, f.r != 0, 0}, {f.b, 0, 0, 0}};
    if (below_e == below_f) return order(ray_along(part_e, e_down, 0), ray_along(part_f, f_down, 1)) < 0;
    if (above_e == above_f) return order(ray_along(part_e, !e_down, 0), ray_along(part_f, !f_down, 1)) > 0;
    return otherwise;
}

void Mapper::make_chains() {
    uint32_t loops = w.loops.size(), parts = 0;
    w.parts.resize(uint64_t(w.edges.size()) + loops);
    w.chain_of.resize(w.edges.size());
    w.loop_chain.resize(uint64_t(loops) + 1);
    w.chains.clear();
    w.operand.clear();
    constexpr uint32_t ahead = 12;  // edges whose split off parts are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t start = w.loops[l].left, i = start;
        w.loop_chain[l] = w.chains.size();
        w.marks[start] |= junction;
        do {
            uint32_t first = parts, name = w.chains.size();
            w.operand.push(w.loops[l].operand);
            do {
                const Edge &e = w.edges[i];
                if (i + ahead < w.whole_edges) __builtin_prefetch(&w.edges[w.edges[i + ahead].next]);
                w.chain_of[i] = name;
                w.parts[parts++] = {e.a, e.source, e.r != 0, (w.marks[i] & tight) != 0};
                i = e.next;
            } while (!(w.marks[i] & junction));
            w.chains.push({first, parts - 1, none, none});
        } while (i != start);
        w.parts[parts++] = {w.edges[start].a, 0, 0, 0};
    }
    w.loop_chain[loops] = w.chains.size();
}

void Mapper::name_vertices() {
    uint32_t n = w.chains.size(), loops = w.loops.size();
    uint32_t size = 16;
    while (size < n + n / 2)
        size *= 2;
    w.places.assign(size, none);
    w.vertices.clear();
    w.around_first.clear();
    Array<uint32_t> &owner = w.scratch[0];  // vertex -> a loop through it
    owner.clear();
    w.component.resize(loops);
    for (uint32_t l = 0; l < loops; l++)
        w.component[l] = l;

    auto home = [&](Point p) { return uint32_t(hash_of(p) >> 32) & (size - 1); };
    auto start_of = [&](uint32_t c) { return w.parts[w.chains[c].first].a; };
    constexpr uint32_t ahead = 16;  // chains whose places are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t first = w.loop_chain[l], end = w.loop_chain[l + 1];
        for (uint32_t c = first; c < end; c++) {
            if (c + ahead < n) __builtin_prefetch(&w.places[home(start_of(c + ahead))], 1);
            Point p = start_of(c);
            uint32_t &vertex = w.places[vertex_slot(w, p)];
            if (vertex == none) {
                vertex = w.vertices.size();
                w.vertices.push(p);
                w.around_first.push(0);
                owner.push(l);
            } else if (owner[vertex] != l) {
                join(w.component, owner[vertex], l);
            }
            w.around_first[vertex] += 2;  // one chain of the loop starts here, another one ends
            w.chains[c].u = vertex;
            if (c > first) w.chains[c - 1].v = vertex;
        }
        w.chains[end - 1].v = w.chains[first].u;
    }

    // Half edges by the vertex they leave.
    uint32_t sum = 0;
    for (uint32_t &first : w.around_first)
        first = sum += first;
    w.around_first.push(sum);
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
bool Mapper::two_to_one_end(uint32_t first, uint32_t end, uint32_t v) const {
    if (end - first > 8) return true;
    uint32_t far[8], n = end - first;
    bool found = false;
    for (uint32_t k = 0; k < n; k++) {
        far[k] = end_vertex(w, w.around[first + k]);
        for (uint32_t i = 0; i < k; i++)
            found |= (far[i] == far[k]) & (far[k] > v);
    }
    return found;
}

// Chains of one edge between the same two vertices that lie on each other become one.
void Mapper::merge_equal(uint32_t first, uint32_t end, uint32_t v) {
    Array<uint32_t> &list = w.scratch[0], &room = w.scratch[1];
    auto rise = [&](uint32_t half) {
        Edge e = edge_of(&w.parts[w.chains[half >> 1].first]);
        return bulge(from(e.a, e.b), e.r) * (half & 1 ? -1 : 1);  // bulge to the right, as seen from the vertex
    };
    list.clear();
    for (uint32_t k = first; k < end; k++) {
        const Chain &chain = w.chains[w.around[k] >> 1];
        if (chain.first == chain.last && end_vertex(w, w.around[k]) > v) list.push(w.around[k]);
    }
    if (list.size() < 2) return;
    merge_sort(list.begin(), list.size(), room, [&](uint32_t a, uint32_t b) {
        uint32_t far_a = end_vertex(w, a), far_b = end_vertex(w, b);
        if (far_a != far_b) return far_a < far_b;
        double rise_a = rise(a), rise_b = rise(b);
        return rise_a != rise_b ? rise_a < rise_b : a < b;
    });
    for (uint32_t i = 0; i < list.size();) {
        uint32_t k = i + 1;
        while (k < list.size() && end_vertex(w, list[k]) == end_vertex(w, list[i]) &&
               rise(list[k]) - rise(list[i]) < same_edge)
            k++;
        // The oldest one stands for all.
        uint32_t master = list[i];
        for (uint32_t m = i; m < k; m++)
            master = list[m] < master ? list[m] : master;
        uint32_t same = none;
        for (uint32_t m = i; m < k; m++) {
            if (list[m] == master) continue;
            w.merged[list[m] >> 1] = 2;
            w.twins[list[m] >> 1] = {master >> 1, same, uint8_t((list[m] ^ master) & 1)};
            same = list[m] >> 1;
        }
        if (same != none) {
            w.merged[master >> 1] = 1;
            w.twins[master >> 1] = {master >> 1, same, 0};
        }
        i = k;
    }
}

void Mapper::order_around() {
    uint32_t chains = w.chains.size();
    w.merged.assign(chains, 0);
    w.twins.resize(chains);
    w.sides.resize(2ull * chains);
    Array<uint32_t> &room = w.scratch[1], &index = w.scratch[2];
    Array<uint64_t> &bytes = w.scratch64[0];
    uint32_t out = 0, total = w.around.size();
    for (uint32_t v = 0; v < w.vertices.size(); v++) {
        uint32_t first = w.around_first[v], end = w.around_first[v + 1];
        if (two_to_one_end(first, end, v)) merge_equal(first, end, v);
        uint32_t n = 0;
        bytes.resize((uint64_t(end - first) * sizeof(Ray) + 7) / 8);
        Ray *rays = reinterpret_cast<Ray *>(bytes.begin());
        for (uint32_t k = first; k < end; k++) {
            uint32_t half = w.around[k];
            if (k + 48 < total) {
                __builtin_prefetch(&w.chains[w.around[k + 48] >> 1]);
                __builtin_prefetch(&w.parts[w.chains[w.around[k + 24] >> 1].first]);
            }
            if (w.merged[half >> 1] != 2) rays[n++] = ray(half);
        }
        w.around_first[v] = out;
        uint32_t *around = &w.around[out];
        index.resize(n);
        for (uint32_t i = 0; i < n; i++)
            index[i] = i;
        merge_sort(index.begin(), n, room, [&](uint32_t a, uint32_t b) {
            return rays[a].quarter != rays[b].quarter ? rays[a].quarter < rays[b].quarter : order(rays[a], rays[b]) < 0;
        });
        for (uint32_t i = 0; i < n; i++)
            around[i] = rays[index[i]].half;
        for (uint32_t i = 0; i < n; i++)
            w.sides[around[i] ^ 1] = {around[i + 1 < n ? i + 1 : 0], none};
        out += n;
    }
    w.around_first[w.vertices.size()] = out;
}

void Mapper::make_faces() {
    w.face_half.clear();
    for (uint32_t start = 0; start < w.sides.size(); start++) {
        if (w.merged[start >> 1] == 2 || w.sides[start].face != none) continue;
        uint32_t name = w.face_half.size();
        w.face_half.push(start);
        uint32_t half = start;
        do {
            Side &side = w.sides[half];
            side.face = name;
            half = side.next;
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
    return w.sides[top ^ 1].face;
}

// The face between an edge and what lies to the right of it on the page.
uint32_t face_right_of(const Work &w, uint32_t edge) {
    uint32_t c = w.chain_of[edge];
    bool up = w.edges[edge].b.y > w.edges[edge].a.y;
    bool forward = true;
    if (w.merged[c] == 2) {
        forward = !w.twins[c].against;
        c = w.twins[c].master;
    }
    return w.sides[2 * c + (up == forward ? 0 : 1)].face;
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
    mapper.order_around();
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
    auto start_of = [&](uint32_t loop) { return w.parts[w.chains[w.loop_chain[loop]].first].a; };
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t root = w.component[l] = w.component[w.component[l]];  // parents have lower numbers: all are roots now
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
        uint32_t vertex = w.chains[w.loop_chain[best[root]]].u;
        uint32_t outer = mapper.leftmost_outer_face(vertex);

        double nearest = -1e300;
        uint32_t found = none;
        auto look_at = [&](uint32_t i) {
            const Edge &e = w.edges[i];
            if ((e.a.y <= p.y) == (e.b.y <= p.y) || (e.a.x >= p.x && e.b.x >= p.x)) return;
            if (e.a.x < nearest - tie && e.b.x < nearest - tie) return;
            double x = place_at(e, p.y);
            if (found != none && !mapper.further_right(i, found, p.y, x > nearest)) return;
            // Half a unit higher an edge that passes by a hair to the left of p may be on its right already.
            if (in_box(e, p) && (side_of(e, p) < 0) != (e.b.y > e.a.y)) return;
            nearest = x;
            found = i;
        };
        // A short way to the left first: mostly something is near. What was found counts when it lies on that way.
        int64_t left = int64_t(p.x);
        for (double way = usual_way; found == none || nearest < double(left) + tie; way *= 8) {
            if (left == INT32_MIN) break;
            left = way > 8e9 || p.x - way < INT32_MIN ? INT32_MIN : p.x - int64_t(way);
            // What ends furthest to the right first: then little else needs a look.
            constexpr uint32_t most = 32;
            uint32_t near[most], n = 0;
            visit_runs(w, {int32_t(left), p.y, p.x, p.y + (p.y < INT32_MAX)}, 0, [&](uint32_t k) {
                const Run &run = w.sorted[k];
                if (run.box.x1 < nearest - tie || w.component[run.loop] == root) return;
                if (n == most) return each_edge(w, run, look_at);
                uint32_t i = n++;
                for (; i > 0 && w.sorted[near[i - 1]].box.x1 > run.box.x1; i--)
                    near[i] = near[i - 1];
                near[i] = k;
            });
            while (n > 0 && w.sorted[near[--n]].box.x1 >= nearest - tie)
                each_edge(w, w.sorted[near[n]], look_at);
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
    w.region.resize(uint64_t(faces) + 1);
    Array<uint32_t> &winding = w.scratch[0];
    winding.assign(operands, 0);
    Deciders deciders(w.scratch64[0], operands + 1);
    for (uint32_t i = 0; i < operands; i++) {
        if (w.op_kind[i] == 2) deciders.flip(i);
    }

    int32_t depth = 0;
    auto step = [&](uint32_t c, int32_t by) {
        uint32_t op = w.operand[c];
        int32_t before = int32_t(winding[op]), after = before + by;
        winding[op] = uint32_t(after);
        bool in_before = w.op_rule[op] ? before != 0 : before > 0, in_after = w.op_rule[op] ? after != 0 : after > 0;
        if (in_before != in_after) deciders.flip(op);
        depth += by;
    };
    // Over chain c from the right of half edge 2c or 2c + 1 to its left, or back.
    auto cross_chain = [&](uint32_t half, bool back) {
        int32_t by = ((half & 1) != 0) == back ? -1 : 1;
        uint32_t c = half >> 1;
        step(c, by);
        if (!w.merged[c]) return;
        while ((c = w.twins[c].same) != none)
            step(c, w.twins[c].against ? -by : by);
    };

    // Every half edge and every component is to be seen to once at most, and every face is left again.
    w.tasks.resize(uint64_t(w.sides.size()) + 2ull * faces + w.loops.size() + 2);
    Task *const bottom = w.tasks.begin(), *top = bottom;
    w.region[faces] = faces;
    *top++ = {none, faces};
    while (top != bottom) {
        auto [half, face] = *--top;
        if (face == none) {
            cross_chain(half, true);
            continue;
        }
        if (w.inside[face] != 2) continue;
        if (half != none) {
            cross_chain(half, false);
            *top++ = {half, none};
        }
        uint32_t last = deciders.last();
        bool in = last != none && w.op_kind[last] == 1;
        w.inside[face] = in;
        w.depth[face] = depth;
        if (half != none) {
            uint32_t before = w.sides[half].face;
            w.region[face] = in && w.inside[before] ? w.region[before] : face;
        }

        // The components inside the face, and what lies across its sides.
        for (uint32_t inner = w.child[face]; inner != none; inner = w.sibling[inner]) {
            w.region[inner] = w.region[face];
            *top++ = {none, inner};
        }
        if (face == faces) continue;
        uint32_t start = half != none ? half ^ 1 : w.face_half[face], side = start;
        do {
            auto [after, beyond] = w.sides[side ^ 1];
            __builtin_prefetch(&w.sides[after]);
            *top = {side, beyond};
            top += w.inside[beyond] == 2;
            side = w.sides[side].next;
        } while (side != start);
    }

    w.kept.resize(w.chains.size());
    for (uint32_t c = 0; c < w.chains.size(); c++) {
        w.kept[c] = 0;
        if (w.merged[c] == 2) continue;
        // A walk round any vertex comes back to its own winding. Where the order around a vertex is wrong, it doesn't.
        int32_t sum = 1;
        if (w.merged[c]) {
            for (uint32_t k = w.twins[c].same; k != none; k = w.twins[k].same)
                sum += w.twins[k].against ? -1 : 1;
        }
        uint32_t right = w.sides[2 * c].face, left = w.sides[2 * c + 1].face;
        uint8_t in_right = w.inside[right], in_left = w.inside[left];
        if (in_right == 2 || w.depth[right] - w.depth[left] != sum) return false;
        if (in_right != in_left)
            w.kept[c] = in_right ? 1 : 2;
        else if (in_right && w.region[right] != w.region[left])
            join(w.region, right, left);
    }
    return true;
}

}  // namespace quelm
