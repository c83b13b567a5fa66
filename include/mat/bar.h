/* Code 39 barcodes, drawn as rectangles. */
#ifndef MAT_BAR_H
#define MAT_BAR_H

#include "mat/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#define MAT_BAR_CODE_39 1            /* Digits, capitals, blank and - . $ / + %. Small letters become capitals. */
#define MAT_BAR_CODE_39_FULL_ASCII 2 /* All of ASCII, most of it as pairs of characters. */

/* How the narrow width is chosen. It is raised to 80 units in every mode but the last. */
#define MAT_BAR_SIZE_DEFAULT 0      /* It is 100 units. */
#define MAT_BAR_SIZE_LABEL 1        /* The label is `size` wide, less the rounding of the narrow width. */
#define MAT_BAR_SIZE_ONE_CHAR 2     /* A label with the text "1" would be `size` wide. */
#define MAT_BAR_SIZE_NARROW 3       /* It is `size`. */
#define MAT_BAR_SIZE_NARROW_EXACT 4 /* It is `size`, which must be at least 1. */

/* The bytes that the encoded text can take, with its terminator. */
#define MAT_BAR_TEXT_SIZE 100

typedef struct mat__bar_param_t {
    /* MAT_BAR_CODE_39 or MAT_BAR_CODE_39_FULL_ASCII. */
    uint32_t code_id;
    /* The height of the bars, in units. */
    int32_t height;
    /* One of MAT_BAR_SIZE_... */
    int32_t size_mode;
    /* A width in units, whose meaning depends on `size_mode`. */
    int32_t size;
    /* A wide element is this many times as wide as a narrow one; 0 or less means 3. */
    int32_t ratio;
    /* Not 0: the modulo-43 check character is appended. */
    uint8_t check_char;
    /* Not 0: a character that the code lacks becomes a blank. */
    uint8_t substitute;
} mat__bar_param_t;

/* The barcode of a text, as MAT_SHAPE_RECT bars from left to right. The caller frees *shape_p with vez__mem_free.
 * `bb_r` receives the label's rectangle, which starts at the origin and includes both quiet zones. `out_text` is null
 * or has MAT_BAR_TEXT_SIZE bytes; it receives the first 99 encoded characters, the check character included.
 * MAT_BAR_ERR_CHARACTER: the code lacks a character of the text. A label that exceeds the coordinate range gives
 * MAT_BAR_ERR_ARGUMENT. A failure leaves all results untouched. */
MAT_API int32_t mat__bar_create(const char *text, const mat__bar_param_t *barc, int32_t *num_shape_p,
                                mat__shape_t **shape_p, char *out_text, mat__shape_t *bb_r);

#ifdef __cplusplus
}
#endif

#endif
