/*
 * The planar map: chains of edges between junctions, and the faces between them.
 *
 *   build_map         Every loop falls into chains at its junctions (each loop has at least one: its leftmost vertex).
 *                     Around a vertex the half edges stand in counter-clockwise order; a face keeps to the right of its
 *                     half edges:
 *
 *                             \   g          Arriving along h, the face on the right of h goes on along g, the next
 *                         h    \ /           half edge counter-clockwise after the one that leads back along h.
 *                       --------v
 *                                \
 *   place_components  From the leftmost vertex of a connected component, the nearest edge to the left belongs to
 *                     the face around the component.
 */
#include "quelm_stages.h"

namespace quelm {
namespace {

// Arcs between the same two vertices that lie closer than this are one edge.
constexpr double SAME_EDGE_DISTANCE = 0.9;

// Edges from one vertex may change places by a fraction of a unit, and where they are almost level that is many units
// along a line. What ends this far to the left of the nearest edge so far isn't looked at any more.
constexpr double SEARCH_SLACK = 16;

class Mapper {
public:
    explicit Mapper(Work &work) : w(work) {}

    void make_chains();
    void name_vertices();
    void order_around();
    void make_faces();
    uint32_t leftmost_outer_face(uint32_t vertex) const;
    uint32_t edge_left_of(Point p, uint32_t root, double first_reach) const;

private:
    Work &w;

    bool further_right(uint32_t i, uint32_t j, double y, bool otherwise) const;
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
    constexpr uint32_t PREFETCH_AHEAD = 12;  // edges whose split off parts are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t start = w.loops[l].left, i = start;
        w.map.loop_chain[l] = w.map.chains.size();
        w.marks[start] |= junction;
        do {
            uint32_t first = links, name = w.map.chains.size();
            w.map.operand.push(w.loops[l].operand);
            do {
                const Edge &e = w.edges[i];
                if (i + PREFETCH_AHEAD < w.index.whole_edges)
                    __builtin_prefetch(&w.edges[w.edges[i + PREFETCH_AHEAD].next]);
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
    constexpr uint32_t PREFETCH_AHEAD = 16;  // chains whose places are on their way from memory
    for (uint32_t l = 0; l < loops; l++) {
        uint32_t first = w.map.loop_chain[l], end = w.map.loop_chain[l + 1];
        for (uint32_t c = first; c < end; c++) {
            if (c + PREFETCH_AHEAD < n) __builtin_prefetch(&w.map.places[home(start_of(c + PREFETCH_AHEAD))], 1);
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
               rise(list[k]) - rise(list[i]) < SAME_EDGE_DISTANCE)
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

// The nearest edge of another component that a ray from p to the left meets, or none. The search begins at the given
// distance, since mostly something is near, and widens until what it found lies within its reach.
uint32_t Mapper::edge_left_of(Point p, uint32_t root, double first_reach) const {
    double nearest = -1e300;
    uint32_t found = none;
    auto look_at = [&](uint32_t i) {
        const Edge &e = w.edges[i];
        if ((e.a.y <= p.y) == (e.b.y <= p.y) || (e.a.x >= p.x && e.b.x >= p.x)) return;
        if (e.a.x < nearest - SEARCH_SLACK && e.b.x < nearest - SEARCH_SLACK) return;
        double x = place_at(e, p.y);
        if (found != none && !further_right(i, found, p.y, x > nearest)) return;
        // Half a unit higher an edge that passes just to the left of p may be on its right already.
        if (in_box(e, p) && (side_of(e, p) < 0) != (e.b.y > e.a.y)) return;
        nearest = x;
        found = i;
    };
    int64_t left = int64_t(p.x);
    for (double reach = first_reach; found == none || nearest < double(left) + SEARCH_SLACK; reach *= 8) {
        if (left == INT32_MIN) break;
        left = reach > 8e9 || p.x - reach < INT32_MIN ? INT32_MIN : p.x - int64_t(reach);
        // What ends furthest to the right first: then little else needs a look.
        constexpr uint32_t MAX_SORTED_RUNS = 32;
        uint32_t near[MAX_SORTED_RUNS], n = 0;
        w.index.tree.each({int32_t(left), p.y, p.x, p.y + (p.y < INT32_MAX)}, 0, [&](uint32_t k) {
            const Run &run = w.index.sorted[k];
            if (run.box.x1 < nearest - SEARCH_SLACK || w.map.component[run.loop] == root) return;
            if (n == MAX_SORTED_RUNS) return each_edge(w, run, look_at);
            uint32_t i = n++;
            for (; i > 0 && w.index.sorted[near[i - 1]].box.x1 > run.box.x1; i--)
                near[i] = near[i - 1];
            near[i] = k;
        });
        while (n > 0 && w.index.sorted[near[--n]].box.x1 >= nearest - SEARCH_SLACK)
            each_edge(w, w.index.sorted[near[n]], look_at);
    }
    return found;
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
        // Parents have lower numbers, so they point at their roots already.
        uint32_t root = w.map.component[l] = w.map.component[w.map.component[l]];
        if (best[root] == none) {
            best[root] = l;
            continue;
        }
        Point p = start_of(l), q = start_of(best[root]);
        if (p.x < q.x || (p.x == q.x && p.y < q.y)) best[root] = l;
    }

    const Box &all = w.index.all;
    double first_reach =
        2 * std::sqrt((double(all.x1) - all.x0) * (double(all.y1) - all.y0) / w.index.sorted.size()) + 1;

    for (uint32_t root = 0; root < loops; root++) {
        if (best[root] == none) continue;
        Point p = start_of(best[root]);
        uint32_t vertex = w.map.chains[w.map.loop_chain[best[root]]].u;
        uint32_t outer = mapper.leftmost_outer_face(vertex);

        uint32_t found = mapper.edge_left_of(p, root, first_reach);
        uint32_t around = found == none ? faces : face_right_of(w, found);
        w.faces.sibling[outer] = w.faces.child[around];
        w.faces.child[around] = outer;
    }
}

}  // namespace quelm
