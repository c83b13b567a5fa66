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
 *   place_components  From the leftmost vertex of a connected component, the nearest edge to the left belongs to
 *                     the face around the component.
 *   mark_faces        Walks from face to face. Crossing a chain changes the winding of the chain's own operands, and
 *                     nothing else; the way back undoes it. The last operand that affects a face
 *                     determines it: a union inside of it, a difference inside of it, an intersection outside of it.
 */
#include "quelm_stages.h"

namespace quelm {
namespace {

// Arcs between the same two vertices that lie closer than this are one edge.
constexpr double same_edge = 0.9;

// Edges from one vertex may change places by a fraction of a unit, and where they are almost level that is many units along a line.
// What ends this far to the left of the nearest edge so far isn't looked at any more.
constexpr double tie = 16;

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
    Edge edge_of(const Link *link) const {
        return {link[0].a, link[1].a, link->curved ? w.sources[link->source].r : 0, 0, 0};
    }
    int order(const Ray &a, const Ray &b) const;
};

Ray ray_along(const Link *link, bool back, uint32_t half) {
    Ray r;
    r.link = link;
    r.to = back ? from(link[1].a, link[0].a) : from(link[0].a, link[1].a);
    r.half = half;
    r.back = back;
    // Without branches, here and below: directions are random, and each wrong guess costs more than the work.
    bool up = (r.to.y > 0) | ((r.to.y == 0) & (r.to.x > 0));
    r.quarter = uint8_t(up * (r.to.x <= 0) + !up * (3 - (r.to.x < 0)));
    return r;
}

Ray Mapper::ray(uint32_t half) const {
    const Chain &chain = w.map.chains[half >> 1];
    return half & 1 ? ray_along(&w.map.links[chain.last], true, half)
                    : ray_along(&w.map.links[chain.first], false, half);
}

// Below 0 when a comes before b counter-clockwise from the x axis. Edges don't cross, so where one ends beside the
// other tells more than the directions in which they start.
int Mapper::order(const Ray &a, const Ray &b) const {
    if (a.quarter != b.quarter) return int(a.quarter) - int(b.quarter);
    double turn;
    if (!a.link->curved && !b.link->curved) {
        turn = cross(a.to, b.to);
    } else {
        Edge e = edge_of(a.link), f = edge_of(b.link);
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
    Link link_e[2] = {{e.a, e.source, e.r != 0, 0}, {e.b, 0, 0, 0}};
    Link link_f[2] = {{f.a, f.source, f.r != 0, 0}, {f.b, 0, 0, 0}};
    if (below_e == below_f) return order(ray_along(link_e, e_down, 0), ray_along(link_f, f_down, 1)) < 0;
    if (above_e == above_f) return order(ray_along(link_e, !e_down, 0), ray_along(link_f, !f_down, 1)) > 0;
    return otherwise;
}

void Mapper::make_chains() {
    uint32_t loops = w.loops.size(), links = 0;
    w.map.links.resize(uint64_t(w.edges.size()) + loops);
    w.map.chain_of.resize(w.edges.size());
    w.map.loop_chain.resize(uint64_t(loops) + 1);
    w.map.chains.clear();
    w.map.operand.clear();
    constexpr uint32_t ahead = 12;  // edges whose split off parts are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t start = w.loops[l].left, i = start;
        w.map.loop_chain[l] = w.map.chains.size();
        w.marks[start] |= junction;
        do {
            uint32_t first = links, name = w.map.chains.size();
            w.map.operand.push(w.loops[l].operand);
            do {
                const Edge &e = w.edges[i];
                if (i + ahead < w.index.whole_edges) __builtin_prefetch(&w.edges[w.edges[i + ahead].next]);
                w.map.chain_of[i] = name;
                w.map.links[links++] = {e.a, e.source, e.r != 0, (w.marks[i] & tight) != 0};
                i = e.next;
            } while (!(w.marks[i] & junction));
            w.map.chains.push({first, links - 1, none, none});
        } while (i != start);
        w.map.links[links++] = {w.edges[start].a, 0, 0, 0};
    }
    w.map.loop_chain[loops] = w.map.chains.size();
}

void Mapper::name_vertices() {
    uint32_t n = w.map.chains.size(), loops = w.loops.size();
    uint32_t size = 16;
    while (size < n + n / 2)
        size *= 2;
    w.map.places.assign(size, none);
    w.map.vertices.clear();
    w.map.around_first.clear();
    Array<uint32_t> &owner = w.map.loop_through;
    owner.clear();
    w.map.component.resize(loops);
    for (uint32_t l = 0; l < loops; l++)
        w.map.component[l] = l;

    auto home = [&](Point p) { return uint32_t(hash_of(p) >> 32) & (size - 1); };
    auto start_of = [&](uint32_t c) { return w.map.links[w.map.chains[c].first].a; };
    constexpr uint32_t ahead = 16;  // chains whose places are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t first = w.map.loop_chain[l], end = w.map.loop_chain[l + 1];
        for (uint32_t c = first; c < end; c++) {
            if (c + ahead < n) __builtin_prefetch(&w.map.places[home(start_of(c + ahead))], 1);
            Point p = start_of(c);
            uint32_t &vertex = w.map.places[vertex_slot(w, p)];
            if (vertex == none) {
                vertex = w.map.vertices.size();
                w.map.vertices.push(p);
                w.map.around_first.push(0);
                owner.push(l);
            } else if (owner[vertex] != l) {
                join(w.map.component, owner[vertex], l);
            }
            w.map.around_first[vertex] += 2;  // one chain of the loop starts here, another one ends
            w.map.chains[c].u = vertex;
            if (c > first) w.map.chains[c - 1].v = vertex;
        }
        w.map.chains[end - 1].v = w.map.chains[first].u;
    }

    // Half edges by the vertex they leave.
    uint32_t sum = 0;
    for (uint32_t &first : w.map.around_first)
        first = sum += first;
    w.map.around_first.push(sum);
    w.map.around.resize(2ull * n);
    for (uint32_t c = n; c-- > 0;) {
        w.map.around[--w.map.around_first[w.map.chains[c].v]] = 2 * c + 1;
        w.map.around[--w.map.around_first[w.map.chains[c].u]] = 2 * c;
    }
}

template <class Less>
void merge_sort(uint32_t *at, uint32_t n, Array<uint32_t> &buffer, Less less) {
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
    merge_sort(at, half, buffer, less);
    merge_sort(at + half, n - half, buffer, less);
    if (buffer.size() < n) buffer.resize(n);
    memcpy(buffer.begin(), at, half * sizeof(uint32_t));
    uint32_t i = 0, k = half, out = 0;
    while (i < half)
        at[out++] = k < n && less(at[k], buffer[i]) ? at[k++] : buffer[i++];
}

// Whether two chains lead from a vertex to the same later one. (An earlier one has seen to them.)
bool Mapper::two_to_one_end(uint32_t first, uint32_t end, uint32_t v) const {
    if (end - first > 8) return true;
    uint32_t far[8], n = end - first;
    bool found = false;
    for (uint32_t k = 0; k < n; k++) {
        far[k] = end_vertex(w, w.map.around[first + k]);
        for (uint32_t i = 0; i < k; i++)
            found |= (far[i] == far[k]) & (far[k] > v);
    }
    return found;
}

// Chains of one edge between the same two vertices that lie on each other become one.
void Mapper::merge_equal(uint32_t first, uint32_t end, uint32_t v) {
    Array<uint32_t> &list = w.map.sort_list, &buffer = w.map.sort_buffer;
    auto rise = [&](uint32_t half) {
        Edge e = edge_of(&w.map.links[w.map.chains[half >> 1].first]);
        return bulge(from(e.a, e.b), e.r) * (half & 1 ? -1 : 1);  // bulge to the right, as seen from the vertex
    };
    list.clear();
    for (uint32_t k = first; k < end; k++) {
        const Chain &chain = w.map.chains[w.map.around[k] >> 1];
        if (chain.first == chain.last && end_vertex(w, w.map.around[k]) > v) list.push(w.map.around[k]);
    }
    if (list.size() < 2) return;
    merge_sort(list.begin(), list.size(), buffer, [&](uint32_t a, uint32_t b) {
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
            w.map.merged[list[m] >> 1] = Merged::absorbed;
            w.map.twins[list[m] >> 1] = {master >> 1, same, uint8_t((list[m] ^ master) & 1)};
            same = list[m] >> 1;
        }
        if (same != none) {
            w.map.merged[master >> 1] = Merged::master;
            w.map.twins[master >> 1] = {master >> 1, same, 0};
        }
        i = k;
    }
}

void Mapper::order_around() {
    uint32_t chains = w.map.chains.size();
    w.map.merged.assign(chains, Merged::alone);
    w.map.twins.resize(chains);
    w.map.sides.resize(2ull * chains);
    Array<uint32_t> &buffer = w.map.sort_buffer, &index = w.map.sort_list;
    Array<Ray> &rays = w.map.rays;
    uint32_t out = 0, total = w.map.around.size();
    for (uint32_t v = 0; v < w.map.vertices.size(); v++) {
        uint32_t first = w.map.around_first[v], end = w.map.around_first[v + 1];
        if (two_to_one_end(first, end, v)) merge_equal(first, end, v);
        uint32_t n = 0;
        rays.resize(end - first);
        for (uint32_t k = first; k < end; k++) {
            uint32_t half = w.map.around[k];
            if (k + 48 < total) {
                __builtin_prefetch(&w.map.chains[w.map.around[k + 48] >> 1]);
                __builtin_prefetch(&w.map.links[w.map.chains[w.map.around[k + 24] >> 1].first]);
            }
            if (w.map.merged[half >> 1] != Merged::absorbed) rays[n++] = ray(half);
        }
        w.map.around_first[v] = out;
        uint32_t *around = &w.map.around[out];
        index.resize(n);
        for (uint32_t i = 0; i < n; i++)
            index[i] = i;
        merge_sort(index.begin(), n, buffer, [&](uint32_t a, uint32_t b) {
            return rays[a].quarter != rays[b].quarter ? rays[a].quarter < rays[b].quarter : order(rays[a], rays[b]) < 0;
        });
        for (uint32_t i = 0; i < n; i++)
            around[i] = rays[index[i]].half;
        for (uint32_t i = 0; i < n; i++)
            w.map.sides[around[i] ^ 1] = {around[i + 1 < n ? i + 1 : 0], none};
        out += n;
    }
    w.map.around_first[w.map.vertices.size()] = out;
}

void Mapper::make_faces() {
    w.map.face_half.clear();
    for (uint32_t start = 0; start < w.map.sides.size(); start++) {
        if (w.map.merged[start >> 1] == Merged::absorbed || w.map.sides[start].face != none) continue;
        uint32_t name = w.map.face_half.size();
        w.map.face_half.push(start);
        uint32_t half = start;
        do {
            Side &side = w.map.sides[half];
            side.face = name;
            half = side.next;
        } while (half != start);
    }
}

// The face to the left of a vertex that has nothing of its own component to its left.
uint32_t Mapper::leftmost_outer_face(uint32_t vertex) const {
    uint32_t first = w.map.around_first[vertex], end = w.map.around_first[vertex + 1];
    uint32_t top = w.map.around[end - 1];
    for (uint32_t k = first; k < end; k++) {
        if (ray(w.map.around[k]).quarter <= 1) top = w.map.around[k];
    }
    return w.map.sides[top ^ 1].face;
}

// The face between an edge and what lies to the right of it on the page.
uint32_t face_right_of(const Work &w, uint32_t edge) {
    uint32_t c = w.map.chain_of[edge];
    bool up = w.edges[edge].b.y > w.edges[edge].a.y;
    bool forward = true;
    if (w.map.merged[c] == Merged::absorbed) {
        forward = !w.map.twins[c].against;
        c = w.map.twins[c].master;
    }
    return w.map.sides[2 * c + (up == forward ? 0 : 1)].face;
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

void build_map(Work &w) {
    Mapper mapper(w);
    mapper.make_chains();
    mapper.name_vertices();
    mapper.order_around();
    mapper.make_faces();
}

void place_components(Work &w) {
    Mapper mapper(w);
    uint32_t loops = w.loops.size(), faces = w.map.face_half.size();
    w.faces.child.assign(uint64_t(faces) + 1, none);  // the last one is the face around everything
    w.faces.sibling.assign(faces, none);
    if (loops == 0) return;

    // The leftmost loop of each component.
    Array<uint32_t> &best = w.faces.leftmost_loop;
    best.assign(loops, none);
    auto start_of = [&](uint32_t loop) { return w.map.links[w.map.chains[w.map.loop_chain[loop]].first].a; };
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t root = w.map.component[l] =
            w.map.component[w.map.component[l]];  // parents have lower numbers: all are roots now
        if (best[root] == none) {
            best[root] = l;
            continue;
        }
        Point p = start_of(l), q = start_of(best[root]);
        if (p.x < q.x || (p.x == q.x && p.y < q.y)) best[root] = l;
    }

    const Box &all = w.index.all;
    double usual_way = 2 * std::sqrt((double(all.x1) - all.x0) * (double(all.y1) - all.y0) / w.index.sorted.size()) + 1;

    for (uint32_t root = 0; root < loops; root++) {
        if (best[root] == none) continue;
        Point p = start_of(best[root]);
        uint32_t vertex = w.map.chains[w.map.loop_chain[best[root]]].u;
        uint32_t outer = mapper.leftmost_outer_face(vertex);

        double nearest = -1e300;
        uint32_t found = none;
        auto look_at = [&](uint32_t i) {
            const Edge &e = w.edges[i];
            if ((e.a.y <= p.y) == (e.b.y <= p.y) || (e.a.x >= p.x && e.b.x >= p.x)) return;
            if (e.a.x < nearest - tie && e.b.x < nearest - tie) return;
            double x = place_at(e, p.y);
            if (found != none && !mapper.further_right(i, found, p.y, x > nearest)) return;
            // Half a unit higher an edge that passes just to the left of p may be on its right already.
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
            w.index.tree.each({int32_t(left), p.y, p.x, p.y + (p.y < INT32_MAX)}, 0, [&](uint32_t k) {
                const Run &run = w.index.sorted[k];
                if (run.box.x1 < nearest - tie || w.map.component[run.loop] == root) return;
                if (n == most) return each_edge(w, run, look_at);
                uint32_t i = n++;
                for (; i > 0 && w.index.sorted[near[i - 1]].box.x1 > run.box.x1; i--)
                    near[i] = near[i - 1];
                near[i] = k;
            });
            while (n > 0 && w.index.sorted[near[--n]].box.x1 >= nearest - tie)
                each_edge(w, w.index.sorted[near[n]], look_at);
        }
        uint32_t around = found == none ? faces : face_right_of(w, found);
        w.faces.sibling[outer] = w.faces.child[around];
        w.faces.child[around] = outer;
    }
}

namespace {

// The operands that affect the present face, as a tree of bits that finds the last of them.
class Deciders {
public:
    Deciders(Array<uint64_t> &buffer, uint32_t n) : words(buffer) {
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
    uint32_t faces = w.map.face_half.size(), operands = w.load.op_kind.size();
    w.faces.inside.assign(uint64_t(faces) + 1, face_unvisited);
    w.faces.depth.resize(uint64_t(faces) + 1);
    w.faces.region.resize(uint64_t(faces) + 1);
    Array<int32_t> &winding = w.faces.winding;
    winding.assign(operands, 0);
    Deciders deciders(w.faces.decider_bits, operands + 1);
    for (uint32_t i = 0; i < operands; i++) {
        if (w.load.op_kind[i] == op_intersection) deciders.flip(i);
    }

    int32_t depth = 0;
    auto step = [&](uint32_t c, int32_t by) {
        uint32_t op = w.map.operand[c];
        int32_t before = winding[op], after = before + by;
        winding[op] = after;
        auto is_inside = [&](int32_t turns) {
            return w.load.op_rule[op] == FillRule::non_zero ? turns != 0 : turns > 0;
        };
        if (is_inside(before) != is_inside(after)) deciders.flip(op);
        depth += by;
    };
    // Over chain c from the right of half edge 2c or 2c + 1 to its left, or back.
    auto cross_chain = [&](uint32_t half, bool back) {
        int32_t by = ((half & 1) != 0) == back ? -1 : 1;
        uint32_t c = half >> 1;
        step(c, by);
        if (w.map.merged[c] == Merged::alone) return;
        while ((c = w.map.twins[c].same) != none)
            step(c, w.map.twins[c].against ? -by : by);
    };

    // Every half edge and every component is to be seen to once at most, and every face is left again.
    w.faces.tasks.resize(uint64_t(w.map.sides.size()) + 2ull * faces + w.loops.size() + 2);
    Task *const bottom = w.faces.tasks.begin(), *top = bottom;
    w.faces.region[faces] = faces;
    *top++ = {none, faces};
    while (top != bottom) {
        auto [half, face] = *--top;
        if (face == none) {
            cross_chain(half, true);
            continue;
        }
        if (w.faces.inside[face] != face_unvisited) continue;
        if (half != none) {
            cross_chain(half, false);
            *top++ = {half, none};
        }
        uint32_t last = deciders.last();
        bool in = last != none && w.load.op_kind[last] == op_union;
        w.faces.inside[face] = in ? face_in : face_out;
        w.faces.depth[face] = depth;
        if (half != none) {
            uint32_t before = w.map.sides[half].face;
            w.faces.region[face] = in && w.faces.inside[before] ? w.faces.region[before] : face;
        }

        // The components inside the face, and what lies across its sides.
        for (uint32_t inner = w.faces.child[face]; inner != none; inner = w.faces.sibling[inner]) {
            w.faces.region[inner] = w.faces.region[face];
            *top++ = {none, inner};
        }
        if (face == faces) continue;
        uint32_t start = half != none ? half ^ 1 : w.map.face_half[face], side = start;
        do {
            auto [after, beyond] = w.map.sides[side ^ 1];
            __builtin_prefetch(&w.map.sides[after]);
            *top = {side, beyond};
            top += w.faces.inside[beyond] == face_unvisited;
            side = w.map.sides[side].next;
        } while (side != start);
    }

    w.faces.kept.resize(w.map.chains.size());
    for (uint32_t c = 0; c < w.map.chains.size(); c++) {
        w.faces.kept[c] = 0;
        if (w.map.merged[c] == Merged::absorbed) continue;
        // A walk round any vertex comes back to its own winding. Where the order around a vertex is wrong, it doesn't.
        int32_t sum = 1;
        if (w.map.merged[c] == Merged::master) {
            for (uint32_t k = w.map.twins[c].same; k != none; k = w.map.twins[k].same)
                sum += w.map.twins[k].against ? -1 : 1;
        }
        uint32_t right = w.map.sides[2 * c].face, left = w.map.sides[2 * c + 1].face;
        FaceState in_right = w.faces.inside[right], in_left = w.faces.inside[left];
        if (in_right == face_unvisited || w.faces.depth[right] - w.faces.depth[left] != sum) return false;
        if (in_right != in_left)
            w.faces.kept[c] = in_right ? kept_along : kept_against;
        else if (in_right && w.faces.region[right] != w.faces.region[left])
            join(w.faces.region, right, left);
    }
    return true;
}

}  // namespace quelm
