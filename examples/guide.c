/* The code of docs/guide.md. */
#include <mat/mat.h>
#include <stdio.h>
#include <vez/lowlevel.h>

#include "svg.h"

enum {
    MM = 400000,
    MIL = 10160
};

/* A board of 40 by 24 mm with a round corner, less a cut-out and a round pad. */
static int32_t make_plane(mat__cont_rec_t **plane) {
    mat__point_t outline[] = {
        {0, 0},
        {0, 24 * MM},
        {36 * MM, 24 * MM},        /* the start of an arc */
        {36 * MM, 20 * MM},        /* its centre */
        {MAT_POLY_MARK_CENTRE, 1}, /* its sense: 1 is clockwise, 0 counter-clockwise */
        {40 * MM, 20 * MM},        /* its end */
        {40 * MM, 0},
        {0, 0},
    };
    mat__cop_shape_t operands[] = {
        {{MAT_SHAPE_POLY, {.poly = {.p = outline, .num_p = 8}}}, MAT_COP_OP_UNION},
        {{MAT_SHAPE_RECT, {.rect = {{30 * MM, 0}, 10 * MM, 6 * MM}}}, MAT_COP_OP_DIFF},
        {{MAT_SHAPE_CIRCLE, {.circle = {{10 * MM, 12 * MM}, 2 * MM}}}, MAT_COP_OP_DIFF},
    };
    return mat__cop_do(operands, 3, plane, NULL);
}

static int32_t print_edges(const mat__cont_rec_t *poly) {
    for (int32_t cursor = 0;;) {
        mat__cont_rec_t edge;
        const int32_t status = mat__cont_get_next_edge(poly, &cursor, &edge);
        if (status != 0 || cursor == -1) return status;
        const mat__curve_t *arc = &edge.e.curve;
        if (edge.flags.type == MAT_CONT_TYPE_SEG) {
            printf("  segment to %d, %d\n", edge.e.seg.pe.x, edge.e.seg.pe.y);
        } else {
            printf("  arc to %d, %d about %d, %d, %s\n", arc->pe.x, arc->pe.y, arc->pc.x, arc->pc.y,
                   arc->flags.cw ? "clockwise" : "counter-clockwise");
        }
    }
}

static int32_t print_polygons(mat__cont_rec_t *cont) {
    for (int32_t cursor = 0;;) {
        mat__cont_rec_t *poly;
        int32_t status = mat__cont_get_next_poly(cont, &cursor, &poly);
        if (status != 0 || !poly) return status;
        puts(poly->e.poly.flags.is_island ? "island" : "hole");
        status = print_edges(poly);
        if (status != 0) return status;
    }
}

/* Draws a region into a file that every browser shows. */
static int32_t save_picture(const mat__cont_rec_t *region, const char *file) {
    mat__limits_t box;
    int32_t status = mat__cont_get_cont_limits(region, &box);
    if (status != 0) return status;
    FILE *svg = fopen(file, "w");
    if (!svg) return 1;
    const double width = (double)box.x_max - box.x_min, height = (double)box.y_max - box.y_min;
    fprintf(svg, "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"800\" viewBox=\"%d %d %.0f %.0f\">\n", box.x_min,
            -box.y_max, width, height);
    fputs("<path transform=\"scale(1,-1)\" fill=\"seagreen\" fill-rule=\"evenodd\" d=\"", svg);
    status = write_svg_path(svg, region);
    fputs("\"/>\n</svg>\n", svg);
    return fclose(svg) == 0 ? status : 1;
}

/* The clearance between a plane and a via inside one of its holes. */
static int32_t measure_via(mat__cont_rec_t **plane, int32_t *clearance) {
    const int32_t status = mat__cont_make_inh(plane); /* Once for all measurements; the contour may move. */
    if (status != 0) return status;
    const mat__shape_t copper = {MAT_SHAPE_CONT, {.cont = *plane}};
    const mat__shape_t via = {MAT_SHAPE_CIRCLE, {.circle = {{10 * MM, 12 * MM}, MM / 2}}};
    return mat__dist_dist(&via, &copper, clearance);
}

/* Shows the progress, and asks to stop at once. */
static int32_t show_and_stop(void *context, const char *text, double done) {
    (void)context;
    printf("%s: %.0f %%\n", text, 100 * done);
    return 1;
}

static int32_t fill_until_stopped(const mat__cont_rec_t *plane) {
    mat__fill_setup_t setup;
    mat__fill_lines_t strokes;
    mat__fill_default_setup(&setup, 0);
    setup.method = MAT_FILL_METHOD_OWN; /* The default method reports no progress. */
    int32_t status = mat__fill_construct(&strokes, 1000);
    if (status != 0) return status;
    vez__com_set_display(show_and_stop, NULL);
    status = mat__fill_contour(plane, &strokes, &setup);
    vez__com_set_display(NULL, NULL);
    mat__fill_destruct(&strokes);
    return status;
}

/* Fits boards on a panel of 18 by 24 inches, with a margin of half an inch and 100 mil between them. */
static int32_t print_panel(const mat__cont_rec_t *board) {
    const mat__place_border_t border = {.border = {{500 * MIL, 500 * MIL}, 17000 * MIL, 23000 * MIL}};
    const mat__place_consts_t consts = {
        .optimized = 1, .poly_dist_x = 100 * MIL, .poly_dist_y = 100 * MIL, .angle = -1};
    mat__place_pack_t *packs;
    mat__place_sr_t *records;
    int32_t num_packs, num_records;
    double used;
    const int32_t status = mat__place(board, &border, &consts, &packs, &num_packs, &records, &num_records, &used);
    if (status != 0) return status;
    for (const mat__place_sr_t *sr = records; sr < records + num_records; ++sr) {
        printf("%d by %d boards with %d quarter turns, the first moved by %.2f, %.2f mm\n", sr->nx, sr->ny, sr->angle,
               (double)sr->x / MM, (double)sr->y / MM);
    }
    vez__mem_free(records, 1, __FILE__, __LINE__);
    return 0;
}

int main(void) {
    mat__cont_rec_t *plane = NULL;
    int32_t clearance = 0;
    if (make_plane(&plane) || print_polygons(plane) || save_picture(plane, "plane.svg")) return 1;
    if (measure_via(&plane, &clearance) || print_panel(plane)) return 1;
    const int32_t status = fill_until_stopped(plane);
    printf("clearance %.2f mm, %s\n", (double)clearance / MM, status == MAT_FILL_ERR_STOPPED ? "stopped" : "finished");
    mat__cont_free(plane);
    return 0;
}
