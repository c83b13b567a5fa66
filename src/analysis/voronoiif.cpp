// Voronoi diagrams by Fortune's algorithm.
//
// A horizontal line sweeps downwards. The points that are as near to a site above it as to the line form the beach
// line, a sequence of parabolic arcs, whose breakpoints trace the edges of the diagram. A site event splits the arc
// above a new site. A circle event removes an arc that has shrunk to a point, which is a vertex; it is due when the
// line reaches the bottom of the circle through the sites of that arc and its two neighbours.
//
// Boards are full of collinear and cocircular sites. Whether three sites have a circle is therefore decided exactly,
// and the other formulas work relative to a site and avoid differences of nearly equal numbers.
#define MAT_MODULE "mat/mat_voronoiif"
#include "mat/voronoiif.h"

#include <queue>
#include <span>

#include "kernel/base/memory.h"
#include "kernel/base/vec2.h"

namespace {

constexpr int32_t NONE = -1;
constexpr uint32_t MAX_SITES = INT32_MAX / 8;  // It keeps the numbers of edges and events within 32 bits.

// An edge holds the numbers of its vertices in the order in which they were found.
struct edge_t {
    int32_t first = NONE, second = NONE;

    void add_end(int32_t vertex) { (first == NONE ? first : second) = vertex; }
};

}  // namespace

struct mat__voronoi_t {
    mat_vector<mat__dcircle_t> vertices;
    mat_vector<edge_t> edges;
};

namespace {

// The x where the arc of p, on the left, meets that of q when the sweep line is at y.
double breakpoint(const mat__point_t &p, const mat__point_t &q, double y) {
    if (p.y == q.y) return (static_cast<double>(p.x) + q.x) / 2;
    const double p_height = p.y - y, q_height = q.y - y;
    if (p_height == 0) return p.x;
    if (q_height == 0) return q.x;

    // The two forms are the same root of the difference of the parabolas.
    const mat__dpoint_t d = between(p, q);
    const double root = std::sqrt(p_height * q_height * dot(d, d));
    if (d.x > 0) return p.x + p_height * (d.x * d.x + q_height * d.y) / (root + p_height * d.x);
    return p.x + (root - p_height * d.x) / d.y;
}

// A quotient that is a whole number comes out exactly, so that truncation does not move a vertex of a grid.
double quotient(__int128 dividend, __int128 divisor) {
    const __int128 whole = dividend / divisor;
    return static_cast<double>(whole) + static_cast<double>(dividend - whole * divisor) / static_cast<double>(divisor);
}

// The vector from b to the centre of the circle through three points that are not collinear.
mat__dpoint_t to_circumcentre(const mat__point_t &a, const mat__point_t &b, const mat__point_t &c) {
    const __int128 ax = int64_t{a.x} - b.x, ay = int64_t{a.y} - b.y, cx = int64_t{c.x} - b.x, cy = int64_t{c.y} - b.y;
    const __int128 a2 = ax * ax + ay * ay, c2 = cx * cx + cy * cy, divisor = 2 * (ax * cy - ay * cx);
    return {quotient(a2 * cy - c2 * ay, divisor), quotient(c2 * ax - a2 * cx, divisor)};
}

class sweep_t {
public:
    explicit sweep_t(mat__voronoi_t &result) : diagram(result) {}

    // The sites are distinct, and sorted from the top down and then from the left. At equal y a site goes first.
    void run(const mat_vector<mat__point_t> &sites) {
        for (const mat__point_t &site : sites) {
            close_arcs_above(site.y);
            if (site.y == sites.front().y)
                append_arc(site);
            else
                split_arc(site);
        }
        close_arcs_above(-HUGE_VAL);
    }

private:
    struct arc_t {
        mat__point_t site;
        int32_t right_edge = NONE;  // The edge that its right breakpoint traces.
        int32_t event = NONE;       // The serial number of its circle event. Its other events in the queue are void.
    };

    struct circle_event_t {
        double y;
        int32_t serial, arc;
        mat__dcircle_t circle;

        // The greatest event is the next one: the highest, and of those the oldest.
        bool operator<(const circle_event_t &other) const { return y != other.y ? y < other.y : serial > other.serial; }
    };

    arc_t &arc_at(size_t place) { return arcs[beach[place]]; }

    int32_t new_arc(const arc_t &arc) {
        arcs.push_back(arc);
        return static_cast<int32_t>(arcs.size()) - 1;
    }

    int32_t new_edge() {
        diagram.edges.emplace_back();
        return static_cast<int32_t>(diagram.edges.size()) - 1;
    }

    // The sites of the top row have no arc above them.
    void append_arc(const mat__point_t &site) {
        if (!beach.empty()) arcs[beach.back()].right_edge = new_edge();
        beach.push_back(new_arc({site}));
    }

    size_t place_above(const mat__point_t &site) {
        size_t low = 0, high = beach.size() - 1;
        while (low < high) {
            const size_t middle = (low + high) / 2;
            if (breakpoint(arc_at(middle).site, arc_at(middle + 1).site, site.y) < site.x)
                low = middle + 1;
            else
                high = middle;
        }
        return low;
    }

    void split_arc(const mat__point_t &site) {
        const size_t place = place_above(site);
        const arc_t old = arc_at(place);
        const int32_t edge = new_edge();
        arc_at(place).right_edge = edge;
        beach.insert(beach.begin() + place + 1, {new_arc({site, edge}), new_arc(old)});
        renew_event(place);
        renew_event(place + 2);
    }

    void close_arcs_above(double y) {
        while (!events.empty() && events.top().y > y) {
            const circle_event_t event = events.top();
            events.pop();
            if (arcs[event.arc].event == event.serial) close_arc(event);
        }
    }

    void close_arc(const circle_event_t &event) {
        const size_t place = static_cast<size_t>(std::ranges::find(beach, event.arc) - beach.begin());
        const int32_t vertex = static_cast<int32_t>(diagram.vertices.size());
        diagram.vertices.push_back(event.circle);

        arc_t &left = arc_at(place - 1);
        const int32_t edge = new_edge();
        for (const int32_t meeting : {left.right_edge, arc_at(place).right_edge, edge})
            diagram.edges[meeting].add_end(vertex);
        left.right_edge = edge;
        beach.erase(beach.begin() + place);
        renew_event(place - 1);
        renew_event(place);
    }

    // An arc shrinks when its site makes a right turn between those of its neighbours.
    void renew_event(size_t place) {
        arc_t &arc = arc_at(place);
        arc.event = NONE;
        if (place == 0 || place + 1 == beach.size()) return;
        const mat__point_t &left = arc_at(place - 1).site, &right = arc_at(place + 1).site;
        if (exact_turn(left, arc.site, right) >= 0) return;

        const mat__dpoint_t to_centre = to_circumcentre(left, arc.site, right);
        const double radius = length(to_centre);
        const double drop = to_centre.y > 0 ? to_centre.x * to_centre.x / (radius + to_centre.y) : radius - to_centre.y;
        arc.event = event_count++;
        events.push({arc.site.y - drop, arc.event, beach[place], {to_dpoint(arc.site) + to_centre, radius}});
    }

    mat__voronoi_t &diagram;
    mat_vector<arc_t> arcs;
    mat_vector<int32_t> beach;  // The numbers of the present arcs, from left to right.
    std::priority_queue<circle_event_t, mat_vector<circle_event_t>> events;
    int32_t event_count = 0;
};

mat__voronoi_t diagram_of(std::span<const mat__point_t> points) {
    mat_vector<mat__point_t> sites(points.begin(), points.end());
    std::ranges::sort(sites,
                      [](const mat__point_t &a, const mat__point_t &b) { return a.y != b.y ? a.y > b.y : a.x < b.x; });
    sites.erase(std::unique(sites.begin(), sites.end(), same_point), sites.end());
    mat__voronoi_t diagram;
    sweep_t(diagram).run(sites);
    return diagram;
}

bool is_legal(const mat__dcircle_t &vertex, int32_t min, int32_t max) {
    return vertex.r <= MAT_FAR && min <= vertex.pc.x && vertex.pc.x <= max && min <= vertex.pc.y && vertex.pc.y <= max;
}

mat__voronoi_vertex_t truncated(const mat__dcircle_t &vertex) {
    return {trunc_i32(vertex.pc.x), trunc_i32(vertex.pc.y), trunc_i32(vertex.r)};
}

// Gives the host an array with convert(item) for each wanted item.
template <class Item, class Wanted, class Convert, class Record>
int32_t hand_out(const mat_vector<Item> &items, Wanted &&is_wanted, Convert &&convert, Record *&array, int32_t &count) {
    Record *records = NEW_ARRAY(Record, std::ranges::count_if(items, is_wanted));
    CHECK_ALLOC(IS_PTR(records));

    for (const Item &item : items) {
        if (is_wanted(item)) records[count++] = convert(item);
    }
    array = records;
    return 0;
}

}  // namespace

int32_t mat__voronoiif_get_voronoi(const mat__point_t *points, uint32_t num, mat__voronoi_t **voronoi_p) {
    if (IS_PTR(voronoi_p)) *voronoi_p = nullptr;
    CHECK(IS_PTR(points));
    CHECK(IS_PTR(voronoi_p));
    CHECK(num <= MAX_SITES);

    return mat_no_throw(MAT_VORONOI_ERR_ARGUMENT, [&] {
        mat__voronoi_t diagram = diagram_of({points, num});
        *voronoi_p = std::construct_at(mat_allocator<mat__voronoi_t>().allocate(1), std::move(diagram));
        return 0;
    });
}

int32_t mat__voronoiif_destroy_voronoi(mat__voronoi_t *voronoi) {
    CHECK(IS_PTR(voronoi));

    std::destroy_at(voronoi);
    mat_allocator<mat__voronoi_t>().deallocate(voronoi, 1);
    return 0;
}

int32_t mat__voronoiif_get_legal_vertices(const mat__voronoi_t *voronoi, int32_t min, int32_t max,
                                          mat__voronoi_vertex_t **vertices_p, int32_t *num_vertices_p) {
    CHECK(IS_PTR(vertices_p));
    CHECK(IS_PTR(num_vertices_p));
    *vertices_p = nullptr;
    *num_vertices_p = 0;
    CHECK_AS(IS_PTR(voronoi), "vDiagram != 0");

    const auto is_wanted = [&](const mat__dcircle_t &vertex) { return is_legal(vertex, min, max); };
    return hand_out(voronoi->vertices, is_wanted, truncated, *vertices_p, *num_vertices_p);
}

int32_t mat__voronoiif_get_legal_edges(const mat__voronoi_t *voronoi, int32_t min, int32_t max,
                                       mat__voronoi_edge_t **edges_p, int32_t *num_edges_p) {
    CHECK(IS_PTR(edges_p));
    CHECK(IS_PTR(num_edges_p));
    *edges_p = nullptr;
    *num_edges_p = 0;
    CHECK_AS(IS_PTR(voronoi), "vDiagram != 0");

    const auto &vertices = voronoi->vertices;
    const auto is_wanted = [&](const edge_t &edge) {
        return edge.second != NONE && is_legal(vertices[edge.first], min, max) &&
               is_legal(vertices[edge.second], min, max);
    };
    const auto convert = [&](const edge_t &edge) {
        const mat__voronoi_vertex_t a = truncated(vertices[edge.first]), b = truncated(vertices[edge.second]);
        return mat__voronoi_edge_t{a.x, a.y, a.r, b.x, b.y, b.r};
    };
    return hand_out(voronoi->edges, is_wanted, convert, *edges_p, *num_edges_p);
}
