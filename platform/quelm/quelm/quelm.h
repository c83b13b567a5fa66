/*
 * Quelm: the double-precision engine of boolean operations on shapes and contours.
 *
 * It reads and writes records of its own, which are laid out byte by byte below: little-endian, coordinates and counts
 * of 32 bits, flags of a whole byte, reserved bytes zero. Results come from the allocator of vez/lowlevel.h and belong
 * to the caller.
 */
#ifndef QUELM_QUELM_H
#define QUELM_QUELM_H

#include <stddef.h>
#include <stdint.h>

#if defined(_WIN32)
#if defined(QUELM_BUILD)
#define QUELM_API __declspec(dllexport)
#else
#define QUELM_API __declspec(dllimport)
#endif
#else
#define QUELM_API __attribute__((visibility("default")))
#endif

#ifdef __cplusplus
extern "C" {
#endif

typedef struct mat__qpoint_t {
    int32_t x, y;
} mat__qpoint_t;

/* One record of a contour: a HDR, a LIM with the limits of all polygons, then for each polygon a POLY, its LIM and
 * its edges. A bare polygon begins with its POLY. */
typedef struct mat__qcont_rec_t {
    uint32_t type; /* 0 HDR, 1 POLY, 2 LIM, 3 SEG, 4 CURVE, 5 DEL */
    union {
        struct {
            int32_t nrec;
            int32_t nalloc;
            int32_t h_ind_id; /* always -1 */
            uint8_t is_inh;
            uint8_t reserved_a[3];
            int32_t ndel;
            int32_t reserved_b[2];
        } hdr;
        struct {
            int32_t nedge;
            int32_t nalloc;
            int32_t ntop;
            int32_t ytop;
            int32_t next_isl;
            uint8_t is_island;
            uint8_t is_checked;
            uint8_t reserved[6];
        } poly;
        struct {
            int32_t xff, yff;
            int32_t x_min, y_min, x_max, y_max;
            int32_t reserved;
        } lim;
        struct {
            mat__qpoint_t ps, pe;
            int32_t reserved[3];
        } seg;
        struct {
            mat__qpoint_t ps, pe, pc;
            uint8_t cw; /* 1 clockwise */
            uint8_t convexity;
            uint8_t reserved[2];
        } curve;
    } e;
} mat__qcont_rec_t;

/* A shape; `type` has the values of the library's shape types, single bits from POINT 1 to CONT 512. */
typedef struct mat__qshape_t {
    uint32_t type;
    uint32_t reserved;
    union {
        mat__qpoint_t point;
        struct {
            mat__qpoint_t ps, pe;
        } seg;
        struct {
            mat__qpoint_t ps, pe, pc;
            uint8_t cw;
            uint8_t convexity;
        } curve;
        struct {
            mat__qpoint_t ps, pe;
            uint32_t cap; /* 0 round, 1 square */
            uint32_t r;   /* half the width */
        } line;
        struct {
            mat__qpoint_t pc;
            int32_t r; /* radius, or half the side of a square */
        } circle;
        struct {
            mat__qpoint_t pll; /* lower left corner */
            int32_t w, h;
        } rect;
        struct {
            mat__qpoint_t ps, pe, pc;
            uint8_t cw;
            uint8_t convexity;
            uint8_t reserved[2];
            uint32_t cap;
            uint32_t r;
        } arc;
        struct {
            mat__qpoint_t *p;
            int32_t num_p;
        } poly;
        mat__qcont_rec_t *cont;
        uint8_t bytes[40];
    } s;
} mat__qshape_t;

/* An operand: `op` joins the shape to the result of the operands before it. */
typedef struct mat__qop_t {
    mat__qshape_t shape;
    uint16_t op; /* 1 union, 2 intersection, 3 difference */
    uint16_t reserved[3];
} mat__qop_t;

typedef struct mat__qcop_setup_t {
    int32_t first_op;
    int32_t last_op;
    int32_t cb_interval;
    int32_t reserved_a;
    uint64_t cb; /* address of the call-back, or 0 */
    uint8_t use_index;
    uint8_t reserved_b[3];
    int32_t index_params[4];
    uint8_t log_index;
    uint8_t dump_on_error;
    uint8_t reserved_c[2];
    int32_t prec_a; /* not read */
    int32_t prec_b; /* an arc under an eighth turn that rises less than this over its chord becomes the chord */
    uint32_t method;
} mat__qcop_setup_t;

/* Apertures are given by their half width. */
typedef struct mat__qfill_setup_t {
    uint8_t use_2d_index;
    uint8_t reserved_a[3];
    int32_t index_2d_params[4];
    uint8_t quelm_flag1;
    uint8_t print;
    uint8_t quelm_flag2;
    uint8_t reserved_b;
    int32_t overlap;  /* by how much neighbouring strokes overlap at least */
    int32_t accuracy; /* how far the filled area may deviate from the contour; below 500 it counts as 500 */
    struct {
        int32_t min, max;
    } round, square;
    int32_t resolution; /* the grid of apertures, at least 16 */
    uint8_t allow_arcs;
    uint8_t reserved_c[3];
} mat__qfill_setup_t;

typedef struct mat__qshape_list_t {
    mat__qshape_t *shapes;
    int32_t num;
    int32_t reserved;
} mat__qshape_list_t;

#define QUELM_ERR_ARGUMENT 11001
#define QUELM_ERR_MEMORY 11002 /* out of memory, or a result too large to be held */
#define QUELM_ERR_RANGE 14001  /* a shape other than a square or a box reaches beyond 32-bit coordinates */

/* Readies the engine; may be repeated. */
QUELM_API int32_t quelm__mat_init(void);

/* Joins the operands in the order of their list. Squares and boxes are cut off at the end of the coordinates. A contour
 * may cross itself, and covers what its polygons go round more often clockwise than counter-clockwise. On success
 * `result` holds a contour, possibly without a polygon; it may be the record array of one of the operands. */
QUELM_API int32_t quelm__mat_dcop_do(mat__qop_t *operands, int32_t count, mat__qcont_rec_t **result,
                                     const mat__qcop_setup_t *setup);

/* Covers a contour or a bare polygon with round-capped lines, and with arcs where the setup allows them. What the
 * smallest round aperture cannot reach stays bare. `result` is written on success only; its `shapes` are null when
 * there is no stroke. */
QUELM_API int32_t quelm__mat_fill_contour(const mat__qcont_rec_t *cont, mat__qshape_list_t *result,
                                          const mat__qfill_setup_t *setup);

#ifdef __cplusplus
}

static_assert(sizeof(mat__qcont_rec_t) == 32 && offsetof(mat__qcont_rec_t, e.curve.cw) == 28);
static_assert(offsetof(mat__qcont_rec_t, e.poly.is_island) == 24 && offsetof(mat__qcont_rec_t, e.hdr.ndel) == 20);
static_assert(sizeof(mat__qshape_t) == 48 && offsetof(mat__qshape_t, s) == 8);
static_assert(offsetof(mat__qshape_t, s.arc.cap) == 36 && offsetof(mat__qshape_t, s.line.r) == 28);
static_assert(sizeof(mat__qop_t) == 56 && offsetof(mat__qop_t, op) == 48);
static_assert(offsetof(mat__qcop_setup_t, cb) == 16 && offsetof(mat__qcop_setup_t, prec_a) == 48);
static_assert(sizeof(mat__qfill_setup_t) == 56 && offsetof(mat__qfill_setup_t, overlap) == 24);
static_assert(offsetof(mat__qfill_setup_t, allow_arcs) == 52 && sizeof(mat__qshape_list_t) == 16);
#endif

#endif
