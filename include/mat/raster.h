/*
 * The rasteriser: shapes that draw or erase become horizontal runs, row by row from the bottom up.
 *
 * Open a session with mat__raster_get, add symbols and shapes, call mat__raster_get_line until it gives null, and
 * close the session. Rows are rendered a slice at a time while they are read. All lengths are in board units.
 */
#ifndef MAT_RASTER_H
#define MAT_RASTER_H

#include "mat/records.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct mat__raster_setup_t {
    /* Rows start at y_min and go on while their lower side is at most y_max. Runs are clipped to x_min and x_max. */
    mat__limits_t limits;
    /* The distance between rows, above 0. Along a row nothing is quantised. */
    int32_t resolution;
    /* Radii of circles and round line ends are quantised to this. Choose a divisor of the resolution, such as an
     * eighth. With 0 or less, or more than the resolution, reading a row with such a shape can fail. */
    int32_t circle_step;
    /* The number of rows that are rendered together; 0 means 256. */
    int32_t lines_per_slice;
    /* A hint of how many elements will be added; -1 means 1000. */
    int32_t expected_shapes;
    /* 1: the runs cover what is drawn. 0: they cover the gaps between x_min and x_max. */
    uint8_t positive_runs;
} mat__raster_setup_t;

typedef enum mat__raster_kind_t {
    MAT_RASTER_KIND_SYMBOL = 0,
    MAT_RASTER_KIND_SHAPE = 1
} mat__raster_kind_t;

/* An element of the picture. Later elements cover earlier ones. */
typedef struct mat__raster_shape_t {
    /* 1 draws and 0 erases. A symbol that is placed with 0 erases where it would draw, and the other way round. */
    uint8_t polarity;
    /* A mat__raster_kind_t: it selects s.sym or s.shape. */
    uint32_t kind;
    union {
        /* A line, arc, circle, square, rectangle or contour. */
        mat__shape_t shape;
        /* The symbol registered as `sym`, moved by x and y. */
        struct {
            int32_t x, y;
            uint32_t sym;
        } sym;
    } s;
} mat__raster_shape_t;

/* A symbol: shapes in its own coordinates that are rasterised once and stamped wherever it is placed. */
typedef struct mat__raster_special_t {
    /* The number by which placements name it: any but 4294967295. */
    uint32_t sym;
    /* The number of entries of `shapes`. */
    uint32_t num_shapes;
    /* Elements of the kind MAT_RASTER_KIND_SHAPE. They stay the caller's. */
    mat__raster_shape_t *shapes;
    /* The extent of the shapes. A symbol that is narrower or lower than the resolution stamps nothing. */
    mat__limits_t limits;
} mat__raster_special_t;

/* An interval of x, with start below end. */
typedef struct mat__raster_run_t {
    struct {
        int32_t start, end;
    } r;
} mat__raster_run_t;

/* One row. */
typedef struct mat__raster_line_t {
    /* The height of the row's centre. */
    int32_t y;
    /* Runs from left to right that neither overlap nor touch. It may be null when there are none. */
    mat__raster_run_t *runs;
    /* The number of runs. */
    int32_t num_runs;
    /* The capacity of `runs`. */
    int32_t num_alloc;
} mat__raster_line_t;

/* Opens a session and stores its handle, which mat__raster_close releases. A resolution of 0 or less, a negative
 * lines_per_slice, or a slice of more than 4194304 rows gives MAT_RASTER_ERR_MEMORY. */
MAT_API int32_t mat__raster_get(const mat__raster_setup_t *setup_st, int32_t *rsd_p);

/* Registers a symbol and rasterises it; this is allowed at any time. A number that is taken already gives
 * MAT_RASTER_ERR_ARGUMENT, and a symbol of more than 4194304 rows MAT_RASTER_ERR_MEMORY. */
MAT_API int32_t mat__raster_add_special(int32_t rsd, const mat__raster_special_t *sym_shape);

/* Adds a copy of an element, its contour included. It fails once reading has begun, and for a symbol that is not
 * registered or a shape with a negative count. A shape thinner than half the resolution is dropped; an arc, circle,
 * square or rectangle thinner than the resolution is widened to it. A point, segment, curve or point polygon is
 * accepted here, but makes mat__raster_get_line fail when its rows are reached. */
MAT_API int32_t mat__raster_shape(int32_t rsd, const mat__raster_shape_t *shape_p);

/* Stores a pointer to the next row, or null after the last one. The row belongs to the session and is valid until the
 * next call on that session.
 * The top row can be wrong by half a row: a rectangle or stroke that ends less than half the resolution below y_max may
 * cover it without reaching its centre, and where that centre lies above y_max, rectangles and contours leave it out.
 * With a y_max that lies a resolution above all shapes it is right. */
MAT_API int32_t mat__raster_get_line(int32_t rsd, mat__raster_line_t **line_p);

/* Lets elements be added again, and makes the next mat__raster_get_line start at the first row. */
MAT_API int32_t mat__raster_get_line_reset(int32_t rsd);

/* Releases a session. Its handle is refused from then on, until mat__raster_get hands the number out again. */
MAT_API int32_t mat__raster_close(int32_t rsd);

/* The intervals that two rows have in common; it needs no session. The result's y is 0. The caller frees its runs,
 * which are null when there are none, with vez__mem_free. */
MAT_API int32_t mat__raster_int_line(const mat__raster_line_t *line1_p, const mat__raster_line_t *line2_p,
                                     mat__raster_line_t *int_line_p);

#ifdef __cplusplus
}
MAT_LAYOUT(sizeof(mat__raster_setup_t) == 36 && sizeof(mat__raster_shape_t) == 48);
MAT_LAYOUT(sizeof(mat__raster_special_t) == 32 && sizeof(mat__raster_line_t) == 24);
#endif

#endif
