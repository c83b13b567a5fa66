/* Draws contours as SVG, arcs as true arcs. guide.c and demo.cpp write whole pictures with it. */
#ifndef SVG_H
#define SVG_H

#include <mat/mat.h>
#include <stdio.h>

/* Writes the data of a path: all outlines of a contour, in board units. Fill the path by the rule "evenodd", which
 * leaves holes open, and turn it upright by a transformation such as scale(1,-1), since the y axis of SVG points
 * down. */
static inline int32_t write_svg_path(FILE *svg, const mat__cont_rec_t *cont) {
    mat__point_t pen = {INT32_MAX, INT32_MAX}; /* An edge that does not start at the pen begins a polygon. */
    for (int32_t cursor = 0;;) {
        mat__cont_rec_t edge;
        int32_t status = mat__cont_get_next_edge(cont, &cursor, &edge);
        if (status != 0 || cursor == -1) return status;
        const mat__point_t start = edge.e.seg.ps, end = edge.e.seg.pe; /* The ends of an arc are in the same place. */
        if (start.x != pen.x || start.y != pen.y) fprintf(svg, "M%d,%d", start.x, start.y);
        if (edge.flags.type == MAT_CONT_TYPE_CURVE) {
            /* SVG has no arc for a full circle, so each arc is drawn as two halves. */
            double diameter, direction, sweep;
            mat__point_t middle;
            status = mat__trans_curve_representation(0, &edge.e.curve, &diameter, &direction, &sweep);
            if (status == 0) status = mat__query_curve_mid_pt(&edge.e.curve, &middle);
            if (status != 0) return status;
            const double r = diameter / 2;
            const int turn = sweep > 0;
            fprintf(svg, "A%.0f,%.0f 0 0 %d %d,%d", r, r, turn, middle.x, middle.y);
            fprintf(svg, "A%.0f,%.0f 0 0 %d %d,%d", r, r, turn, end.x, end.y);
        } else {
            fprintf(svg, "L%d,%d", end.x, end.y);
        }
        pen = end;
    }
}

#endif
