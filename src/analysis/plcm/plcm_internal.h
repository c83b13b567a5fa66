// The placement check: its records and stages. All stages throw when there is no memory.
//
//     plcm.cpp            the exports, and the searches that propose placements of candidate `trial`
//     plcm_candidate.cpp  a component as a candidate: building, copying and moving it
//     plcm_match.cpp      the check of a placement; after it each pin of the candidate has its pad
//     plcm_optimise.cpp   moves a copy of a placement that passed until its pins are centred on their pads
//     plcm_score.cpp      rates that copy and appends it to the responses
#pragma once

#include "kernel/base/holders.h"
#include "mat/plcm.h"

constexpr int32_t MAT_PLCM_PERFECT = 10000;  // the highest quality
constexpr int32_t MAT_PLCM_NO_PAD = -1;
constexpr uint32_t MAT_PLCM_PIN_FIXED = 2, MAT_PLCM_PIN_LOOSE = 4;  // bits of a pin's type mask

struct mat__plcm_pad_t {
    const mat__shape_t *shape;  // the host's
    mat__limits_t box;
    mat__point_t centre;
    uint32_t value;     // its type mask
    int32_t owner = 0;  // 0 when free, a component's id + 1, or -1 when it was marked for two components
    int32_t pin = 0;    // the number of the pin that was marked on it, or -1
};

struct mat__plcm_wspc_t {
    mat_vector<mat__plcm_pad_t> pads;
    mat_cell_table table;  // pad indices under their boxes

    // Replaces the content of `found` by the pads near a box.
    int32_t find(const mat__limits_t &box, mat_ind_list &found) const;
};

// The cells of a box, widened by a whole cell. This decides which pads a search tries.
mat_cells_t mat_plcm_cells(const mat__limits_t &box);

// A copy of a shape that owns its contour or its points.
class mat_plcm_shape_t {
public:
    mat__shape_t shape = {};
    mat__limits_t box = MAT_NO_LIMITS;
    mat__point_t centre = {};

    int32_t assign(const mat__shape_t &from);
    int32_t transform(const mat__trans_t &trans);

private:
    mat_cont_holder cont;
    mat_vector<mat__point_t> points;

    int32_t measure();
};

struct mat__plcm_pin_pad_t {
    int32_t pad = MAT_PLCM_NO_PAD;
    bool is_close = false;  // The pin hardly overhangs its pad.
};

// A component and its placement. Pin 0 is the host's first pin, and the others follow by falling distance from it.
struct mat__plcm_cand_t {
    mat__limits_t limits = MAT_NO_LIMITS;
    mat_plcm_shape_t body;
    mat_vector<mat_plcm_shape_t> pins;
    mat_vector<uint32_t> pin_types;
    mat_vector<mat__plcm_pin_pad_t> pads;  // one for each pin, or empty until a pin has found a pad
    mat__point_t ref1 = {}, ref2 = {};     // the centres of pins 0 and 1, with `pending` applied
    mat__trans_t trans = {};               // what was applied to the shapes since they were given
    mat__trans_t pending = {};             // what is still to be applied; moves are composed so that they round once
    bool applied = true;
    double m = 0;         // the misplacement: the root of the sum of the pins' squared overhangs
    int32_t special = 0;  // pins that were let through onto special pads

    int32_t num_pins() const { return static_cast<int32_t>(pins.size()); }
    int32_t build(const mat__shape_t *shapes, const uint32_t *types, int32_t num_shapes);
    int32_t copy_from(mat__plcm_cand_t &source);
    void transform(const mat__trans_t &by);
    void translate(int64_t dx, int64_t dy);
    void put_pin0_at(const mat__point_t &p);
    void turn_about_pin0(double degrees, int32_t mirror);
    int32_t apply_pending();
};

// Hosts can observe all of this between calls, so it is one record for the process.
struct mat__plcm_data_t {
    mat__plcm_wspc_t wspc;
    mat__plcm_hints_t hints = {};  // a copy; its shapes are read only during the call that brought them
    int32_t owner = 0;             // the id + 1 of the component under check
    int32_t hint_pins = 0;         // the pins of the previous placement, -1 without hint shapes
    bool any_shape = false;
    bool pin0_optional = false;
    int32_t tol = 0;  // of the position test
    mat__point_t pos = {};
    double angle = 0;
    int32_t window_diag = 0;
    mat_ind_list sbset;      // the pads of the search window
    mat_ind_list near_pin1;  // the pads around hint shape 1
    mat_ind_list scratch;
    mat__plcm_cand_t given, trial;
    mat_vector<double> pins_w;  // the weight of each pin of `given` in the optimisation
    int32_t pin0_pad = MAT_PLCM_NO_PAD;

    int32_t accepted = 0, pad_half = 0;
    mat_vector<mat__plcm_resp_t> responses;
};

// One shape in search of a pad.
struct mat_plcm_probe_t {
    const mat__shape_t &shape;
    mat__limits_t box;
    int32_t pin = -1;  // -1 when it is no pin
    uint32_t type = 0;
    bool is_strict = false;  // A pad must have at least half its size.
    bool any_shape = false;
    mat__plcm_cand_t *cand = nullptr;  // takes the cost, and knows the pads of earlier pins
};

// The weight of each pin: in a part of three to five pins, those in line with few others weigh more.
mat_vector<double> mat_plcm_pin_weights(const mat__plcm_cand_t &cand);

// The best pad for a probe, or MAT_PLCM_NO_PAD: from a list, and from those near it.
int32_t mat_plcm_match_in(mat__plcm_data_t &data, const mat_plcm_probe_t &probe, const mat_ind_list &list,
                          int32_t &pad);
int32_t mat_plcm_match(mat__plcm_data_t &data, const mat_plcm_probe_t &probe, int32_t &pad);

// The strict probe of a pin that is matched on its own.
mat_plcm_probe_t mat_plcm_pin_probe(const mat__plcm_data_t &data, const mat__plcm_cand_t &cand, int32_t pin);

// Gives every pin a pad and sums the misplacement. `failed_pin` is where it stopped.
int32_t mat_plcm_assign_pads(mat__plcm_data_t &data, mat__plcm_cand_t &cand, bool skip_loose, bool &ok,
                             int32_t &failed_pin);

// Whether a placement is acceptable. It may move the candidate to centre it between two pads.
int32_t mat_plcm_check_trial(mat__plcm_data_t &data, mat__plcm_cand_t &cand, bool skip_loose, bool &ok);

int32_t mat_plcm_optimise(mat__plcm_data_t &data, mat__plcm_cand_t &cand);

// Appends at most one response for `data.trial`, which has passed its check.
int32_t mat_plcm_score(mat__plcm_data_t &data);

// The clockwise rotation of a placement in degrees.
inline double mat_plcm_degrees(const mat__trans_t &trans) {
    return trans.angle == -1 ? trans.radians * 180 / MAT_PI : trans.angle * 90.0;
}
