// Placement in any orientation. All stages throw when there is no memory.
//
//     envelope_fit.cpp      the board has up to four envelopes: itself, an L, a circle and a rectangle
//     envelope_packs.cpp    each envelope offers packs: one copy, or a pair that nests
//     envelope_self.cpp     the pairs of the board's own outline, found by contour fitting
//     envelope_border.cpp   a circle or an L also offers packs that fill the whole border
//     envelope_search.cpp   for each envelope, the best grids of its packs; the envelope that covers most wins
//
// Each envelope is larger than the board by half the gap, the margin, on all sides, so that envelopes may touch.
#pragma once

#include <optional>

#include "kernel/base/holders.h"
#include "panel/place/place_internal.h"

enum mat__envelope_type_t {
    MAT_ENVELOPE_TYPE_SELF,
    MAT_ENVELOPE_TYPE_L,
    MAT_ENVELOPE_TYPE_ROUND,
    MAT_ENVELOPE_TYPE_RECT
};

// Which copies a grid may have.
enum class mat_rotation_mode_t {
    TURNED,
    UNTURNED,
    BOTH
};

// The first polygon of a contour as a closed list of points, arcs as chords.
struct mat_first_simple : mat__simple_t, mat_no_copy {
    mat_first_simple() : mat__simple_t() {}
    ~mat_first_simple() { mat_array<mat__point_t> points(p); }
    int32_t make(const mat__cont_rec_t *cont);
};

// The measures of a board's first polygon.
struct ContourInfo {
    const mat__cont_rec_t *contour = nullptr;
    int32_t margin = 0;
    mat_first_simple simple;
    double area = 0;
    mat__point_t centroid = {};    // of the boundary, not of the area
    mat_place_rect_t limits = {};  // with the margin

    int32_t measure(const mat__cont_rec_t *cont, int32_t around);
};

// Copies of the board that are repeated as one. Their box starts at the origin.
struct Pack {
    mat_vector<mat_place_sr_t> images;  // Single copies; or, in a repeated pack, grids that fill a border.
    int64_t w = 0, h = 0;
    double board_area = 0;  // What each copy covers.
    bool is_repeated = false;

    // Whether its copies stand. They differ by half turns only.
    bool is_turned() const { return images[0].angle % 2 != 0; }
    int64_t getShapeCount() const { return is_repeated ? 1 : std::ssize(images); }
    double getFillRatio() const {
        return static_cast<double>(getShapeCount()) * board_area / (static_cast<double>(w) * static_cast<double>(h));
    }
};

class Envelope;
using mat_envelopes_t = mat_vector<std::shared_ptr<const Envelope>>;

// A shape around the board that is cheap to repeat. The function createFitted of a kind appends an envelope, unless
// none of that kind suits the board.
class Envelope {
public:
    Envelope(const mat_place_rect_t &box, double covered) : limits(box), board_area(covered) {}
    virtual ~Envelope() = default;

    // `keepSingle` asks for the pack of one copy even when the search for pairs fails.
    virtual mat_vector<Pack> createPacks(bool keepSingle) const = 0;

    // The patterns of this kind over a whole border, if it has any and they fit.
    virtual mat_vector<Pack> placeInBorder(const mat_place_rect_t &, mat_rotation_mode_t, bool) const { return {}; }

protected:
    mat_place_rect_t limits;  // in the board's coordinates
    double board_area;        // as in Pack

    // A copy that is turned clockwise, with the lower left corner of its box at (x, y).
    mat_place_sr_t image_at(int32_t quarters, int64_t x, int64_t y) const;
    Pack single() const;

    // An unturned copy and a second one whose box lies (dx, dy) from that of the first; `quarters` is 0 or 2.
    Pack pair(int32_t quarters, int64_t dx, int64_t dy) const;
};

class RectEnvelope : public Envelope {
public:
    using Envelope::Envelope;
    mat_vector<Pack> createPacks(bool keepSingle) const override;
};

class RoundEnvelope : public Envelope {
public:
    using Envelope::Envelope;
    static void createFitted(const ContourInfo &info, mat_envelopes_t &envelopes);
    mat_vector<Pack> createPacks(bool keepSingle) const override;
    mat_vector<Pack> placeInBorder(const mat_place_rect_t &border, mat_rotation_mode_t mode,
                                   bool is_compact) const override;
};

class LEnvelope : public Envelope {
public:
    // Where the arms meet. A clockwise quarter turn takes each corner to the next.
    enum corner_t {
        LOWER_LEFT,
        UPPER_LEFT,
        UPPER_RIGHT,
        LOWER_RIGHT
    };

    LEnvelope(const mat_place_rect_t &box, double covered, corner_t elbow, int64_t arm_w, int64_t arm_h)
        : Envelope(box, covered), corner(elbow), armWidth(arm_w), armHeight(arm_h) {}
    static void createFitted(const ContourInfo &info, mat_envelopes_t &envelopes);
    mat_vector<Pack> createPacks(bool keepSingle) const override;
    mat_vector<Pack> placeInBorder(const mat_place_rect_t &border, mat_rotation_mode_t mode,
                                   bool is_compact) const override;

    // The signs of the direction from the elbow to the cut-out.
    static int64_t toward_x(corner_t elbow) { return elbow <= UPPER_LEFT ? 1 : -1; }
    static int64_t toward_y(corner_t elbow) { return elbow == LOWER_LEFT || elbow == LOWER_RIGHT ? 1 : -1; }

private:
    corner_t corner;
    int64_t armWidth, armHeight;  // the thickness of the vertical and of the horizontal arm

    // The pattern of diagonal chains, of copies that all lie or all stand.
    std::optional<Pack> chains_in(const mat_place_rect_t &border, bool is_turned) const;
};

class SelfEnvelope : public Envelope {
public:
    // The contour must outlive the envelope.
    SelfEnvelope(const mat_place_rect_t &box, double covered, const mat__cont_rec_t *cont, int32_t outer_margin)
        : Envelope(box, covered), contour(cont), margin(outer_margin) {}
    mat_vector<Pack> createPacks(bool keepSingle) const override;

private:
    const mat__cont_rec_t *contour;
    int32_t margin;

    // The good places of a copy after a half turn, from box to box.
    int32_t createSelfNesting(mat_vector<mat__point_t> &offsets) const;
};

// Appends the envelopes that can be fitted, in the order of mat__envelope_type_t.
int32_t mat_envelope_fit_all(const mat__cont_rec_t *cont, int32_t margin, bool with_self, mat_envelopes_t &envelopes);

// The packs of each envelope that is kept; a packs handle points to this.
using mat_pack_lists_t = mat_vector<mat_vector<Pack>>;

// The layout lies on the border; `covered` is the area of all its copies.
int32_t mat_envelope_place_cont(const mat__cont_rec_t *cont, int32_t margin, const mat_place_rect_t &border,
                                const mat__place_consts_t &consts, mat_place_layout_t &layout, double &covered);
int32_t mat_envelope_place_packs(const mat_pack_lists_t &lists, const mat_place_rect_t &border,
                                 const mat__place_consts_t &consts, mat_place_layout_t &layout, double &covered);

// The packs of the envelopes that fill their boxes nearly best. `border` and `consts` are both given or both null.
int32_t mat_envelope_create_packs(const mat__cont_rec_t *cont, const mat_place_rect_t *border,
                                  const mat__place_consts_t *consts, mat_pack_lists_t &lists);
