/*
 * Which faces of the planar map are in the result, and which chains lie between in and out.
 *
 * A depth-first walk goes from face to face. Crossing a chain changes the winding numbers of the chain's own operands,
 * and nothing else; the way back undoes it. The last operand that affects a face determines it: a union inside of it, a
 * difference inside of it, an intersection outside of it.
 */
#include "quelm_stages.h"

namespace quelm {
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

// The winding numbers of all operands in the face that the walk is in.
class Windings {
public:
    explicit Windings(Work &work) : w(work), deciders(w.faces.decider_bits, w.load.op_kind.size() + 1) {
        w.faces.winding.assign(w.load.op_kind.size(), 0);
        for (uint32_t i = 0; i < w.load.op_kind.size(); i++) {
            if (w.load.op_kind[i] == op_intersection) deciders.flip(i);
        }
    }

    // Crosses a half edge from its right to its left. Crossing its twin undoes that.
    void cross_over(uint32_t half) {
        int32_t by = half & 1 ? 1 : -1;
        uint32_t c = half >> 1;
        add(w.map.operand[c], by);
        if (w.map.merged[c] == Merged::alone) return;
        while ((c = w.map.twins[c].same) != none)
            add(w.map.operand[c], w.map.twins[c].against ? -by : by);
    }

    bool is_in_result() const {
        uint32_t last = deciders.last();
        return last != none && w.load.op_kind[last] == op_union;
    }
    int32_t sum() const { return total; }

private:
    Work &w;
    Deciders deciders;
    int32_t total = 0;

    void add(uint32_t operand, int32_t by) {
        auto is_inside = [&](int32_t winding) {
            return w.load.op_rule[operand] == FillRule::non_zero ? winding != 0 : winding > 0;
        };
        int32_t &winding = w.faces.winding[operand];
        if (is_inside(winding) != is_inside(winding + by)) deciders.flip(operand);
        winding += by;
        total += by;
    }
};

void walk_faces(Work &w) {
    uint32_t faces = w.map.face_half.size();  // also the number of the face around everything
    w.faces.inside.assign(uint64_t(faces) + 1, face_unvisited);
    w.faces.depth.resize(uint64_t(faces) + 1);
    w.faces.region.resize(uint64_t(faces) + 1);
    Windings windings(w);

    // Every half edge and every component is to be seen to once at most, and every face is left again.
    w.faces.tasks.resize(uint64_t(w.map.sides.size()) + 2ull * faces + w.loops.size() + 2);
    Task *const bottom = w.faces.tasks.begin(), *top = bottom;
    w.faces.region[faces] = faces;
    *top++ = {none, faces};
    while (top != bottom) {
        auto [half, face] = *--top;
        if (face == none) {
            windings.cross_over(half ^ 1);
            continue;
        }
        if (w.faces.inside[face] != face_unvisited) continue;
        if (half != none) {
            windings.cross_over(half);
            *top++ = {half, none};
        }
        bool in = windings.is_in_result();
        w.faces.inside[face] = in ? face_in : face_out;
        w.faces.depth[face] = windings.sum();
        if (half != none) {
            uint32_t before = w.map.sides[half].face;
            w.faces.region[face] = in && w.faces.inside[before] == face_in ? w.faces.region[before] : face;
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
}

// Keeps the chains between in and out, and joins the regions on both sides of those inside. False when the map is not
// planar.
bool keep_outline(Work &w) {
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
            w.faces.kept[c] = in_right == face_in ? kept_along : kept_against;
        else if (in_right == face_in && w.faces.region[right] != w.faces.region[left])
            join(w.faces.region, right, left);
    }
    return true;
}

}  // namespace

bool mark_faces(Work &w) {
    walk_faces(w);
    return keep_outline(w);
}

}  // namespace quelm
