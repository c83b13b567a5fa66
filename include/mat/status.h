/*
 * The statuses that functions return: 0 for success, otherwise a code of the module in which the failure arose. A code
 * is passed up unchanged, so a function may return the code of another module, or one of the support libraries.
 */
#ifndef MAT_STATUS_H
#define MAT_STATUS_H

#include <stdint.h>

/* The codes are macros, because the functions return them as int32_t. */
#define MAT_OK 0

/* An internal array could not grow (repair of self-intersections, placement check). */
#define MAT_ERR_ARRAY_GROWTH 1001

/* ---- Distances ---- */
#define MAT_DIST_ERR_ARGUMENT 15001 /* A bad argument, or an internal check failed. */
#define MAT_DIST_ERR_PAIR 15002     /* This pair of shape types cannot be measured. */
#define MAT_DIST_ERR_SHAPE 15003  /* A shape is illegal: a size is negative, or an edge is not of the kind required. */
#define MAT_DIST_ERR_MEMORY 15004 /* Out of memory. */

/* ---- Intersections ---- */
#define MAT_INT_ERR_ARGUMENT 16001      /* A bad argument, or an internal check failed. */
#define MAT_INT_ERR_MEMORY 16002        /* Out of memory. */
#define MAT_INT_ERR_PAIR 16003          /* This pair of shape types is not supported. */
#define MAT_INT_ERR_SHAPE 16004         /* A shape is illegal. */
#define MAT_INT_ERR_SHORT_SEGMENT 16005 /* A segment is too short to define a line. */

/* ---- Queries ---- */
#define MAT_QUERY_ERR_ARGUMENT 17001 /* A bad argument, or an internal check failed. */

/* ---- Transformations, limits and outlines ---- */
#define MAT_TRANS_ERR_ARGUMENT 18001   /* A bad argument, or an internal check failed. */
#define MAT_TRANS_ERR_MEMORY 18002     /* Out of memory. */
#define MAT_TRANS_ERR_SHAPE_TYPE 18003 /* This shape type is not supported. */

/* ---- Contours ---- */
#define MAT_CONT_ERR_ARGUMENT 19001       /* A bad argument, or an internal check failed. */
#define MAT_CONT_ERR_MEMORY 19002         /* Out of memory. */
#define MAT_CONT_ERR_STOPPED 19005        /* The host stopped the operation. */
#define MAT_CONT_ERR_REFUSED 19007        /* The edit was refused, or nothing was found to edit. */
#define MAT_CONT_ERR_TOO_MANY_POLYS 19008 /* The edit involves more than 1024 polygons. */
#define MAT_CONT_ERR_HOLE_CROSSES 19009   /* The edges of the edited hole would cross a hole inside it. */
#define MAT_CONT_ERR_TOO_FEW_EDGES 19010  /* The polygon has too few edges to lose a vertex. */
#define MAT_CONT_ERR_OPPOSITE_ARCS 19012  /* Two arcs of opposite sense cannot be joined. */

/* ---- Polygons ---- */
#define MAT_POLY_ERR_ARGUMENT 20001 /* A bad argument, or an internal check failed. */
#define MAT_POLY_ERR_MEMORY 20002   /* Out of memory. */

/* ---- Boolean operations ---- */
#define MAT_COP_ERR_ARGUMENT 21001       /* A bad argument, or an internal check failed. */
#define MAT_COP_ERR_MEMORY 21002         /* Out of memory. */
#define MAT_COP_ERR_STOPPED 21003        /* The host stopped the operation. */
#define MAT_COP_ERR_ENGINE 21998         /* The default engine failed with one of its codes from 15001 up. */
#define MAT_COP_ERR_ENGINE_SUPPORT 21999 /* The default engine failed with one of its codes from 11001 to 13000. */
#define MAT_COP_ERR_NO_RETRY 934002      /* An engine failed in a way that no other engine can mend. */

/* ---- Fills ---- */
#define MAT_FILL_ERR_ARGUMENT 22001         /* A bad argument, or an internal check failed. */
#define MAT_FILL_ERR_MEMORY 22002           /* Out of memory. */
#define MAT_FILL_ERR_NO_CORNER_CIRCLE 22003 /* No aperture fits into a corner. */
#define MAT_FILL_ERR_STOPPED 22004          /* The host stopped the operation. */

/* ---- Edges and offsets ---- */
#define MAT_VEC_ERR_ARGUMENT 23001 /* A bad argument, an edge without a direction, or no memory for an offset. */
#define MAT_VEC_ERR_MEMORY 23002   /* Out of memory. */
#define MAT_VEC_ERR_RANGE 23003    /* A lengthened edge would end outside the coordinate range. */

/* ---- Panel placement ---- */
#define MAT_PLACE_ERR_SIZE 24001     /* A size is degenerate. */
#define MAT_PLACE_ERR_ARGUMENT 24002 /* A bad argument, or an internal check failed. */
#define MAT_PLACE_ERR_MEMORY 24003   /* Out of memory. */
#define MAT_PLACE_ERR_NO_PACK 24004  /* A step-and-repeat record names a pack that does not exist. */

/* ---- Pattern fills ---- */
#define MAT_PAT_ERR_GEOMETRY 25001 /* The geometry cannot be filled. */
#define MAT_PAT_ERR_ARGUMENT 25002 /* A bad argument, a failed internal check, or no memory. */

/* ---- Rasteriser ---- */
#define MAT_RASTER_ERR_ARGUMENT 26001 /* A bad argument, or an internal check failed. */
#define MAT_RASTER_ERR_MEMORY 26002   /* Out of memory, or a size that cannot be allocated. */

/* ---- Families of shape groups ---- */
#define MAT_SORT_ERR_ARGUMENT 27001 /* A bad argument, or an internal check failed. */
#define MAT_SORT_ERR_MEMORY 27002   /* Out of memory. */
#define MAT_SORT_ERR_STOPPED 27003  /* The host stopped the operation. */

/* ---- Repair of self-intersections ---- */
#define MAT_SIP_ERR_ARGUMENT 28001 /* A bad argument, or an internal check failed. */
#define MAT_SIP_ERR_MEMORY 28002   /* Out of memory. */

/* ---- Text dump ---- */
#define MAT_DEBUG_ERR_ARGUMENT 28501 /* Any failure: a bad argument, a file that is missing or damaged, or no memory. */

/* ---- Shape utilities ---- */
#define MAT_UTIL_ERR_ARGUMENT 29001      /* A bad argument, or an internal check failed. */
#define MAT_UTIL_ERR_MEMORY 29002        /* Out of memory. */
#define MAT_UTIL_ERR_NO_PROFILE 29004    /* The rout path gives no acceptable profile. */
#define MAT_UTIL_ERR_ROUT_ARGUMENT 29005 /* A bad argument of the conversion from rout path to profile. */

/* ---- Clipping ---- */
#define MAT_CLIP_ERR_INTERNAL 270000 /* An internal check failed, or there is no memory for the result. */
#define MAT_CLIP_ERR_ARGUMENT 270001 /* A bad argument. */
#define MAT_CLIP_ERR_MEMORY 270002   /* Out of memory. */

/* ---- Shape lists ---- */
#define MAT_LIST_ERR_ARGUMENT 271001 /* A bad argument, or an internal check failed. */
#define MAT_LIST_ERR_MEMORY 271002   /* Out of memory. */

/* ---- Barcodes ---- */
#define MAT_BAR_ERR_ARGUMENT 272001  /* A bad argument, or an internal check failed. */
#define MAT_BAR_ERR_MEMORY 272002    /* Out of memory. */
#define MAT_BAR_ERR_CHARACTER 272003 /* A character cannot be encoded. */

/* ---- Drill paths ---- */
#define MAT_TSP_ERR_ARGUMENT 273001 /* Any failure: a bad argument, a failed internal check, or no memory. */

/* ---- Polylines ---- */
#define MAT_PLINE_ERR_ARGUMENT 274001 /* A bad argument, a failed internal check, or no memory for a longer polyline. */
#define MAT_PLINE_ERR_MEMORY 274002   /* Out of memory. */
#define MAT_PLINE_ERR_STOPPED 274003  /* The host stopped the operation. */

/* ---- Round holes of fills ---- */
#define MAT_FOPT_ERR_ARGUMENT 276001 /* A bad argument, or an internal check failed. */
#define MAT_FOPT_ERR_MEMORY 276002   /* Out of memory. */
#define MAT_FOPT_ERR_STOPPED 276003  /* The host stopped the operation. */

/* ---- Raster engine ---- */
#define MAT_BLAZE_ERR_ARGUMENT 277001 /* A bad argument, or an internal check failed. */
#define MAT_BLAZE_ERR_MEMORY 277002   /* Out of memory. */
#define MAT_BLAZE_ERR_STOPPED 277003  /* The host stopped the operation. */

/* ---- Placement check ---- */
#define MAT_PLCM_ERR_ARGUMENT 279000 /* A bad argument, a failed internal check, or the module is not initialised. */
#define MAT_PLCM_ERR_MEMORY 279001   /* Out of memory, or a bad count of the workspace. */
#define MAT_PLCM_ERR_REG_ARGUMENT 279002 /* A bad argument of the registration of point sets. */

/* ---- Indexed polygons ---- */
#define MAT_DIPOLY_ERR_ARGUMENT 669000 /* Any failure: a bad argument, a failed internal check, or no memory. */

/* ---- Slivers ---- */
#define MAT_SLIVER_ERR_ARGUMENT 670000 /* A bad argument, or an internal check failed. */
#define MAT_SLIVER_ERR_MEMORY 670001   /* Out of memory. */

/* ---- Repair of touching holes ---- */
#define MAT_HOLE_REPAIR_ERR_ARGUMENT 702000 /* A bad argument, or an internal check failed. */

/* ---- Double-precision contours ---- */
#define MAT_DCONT_ERR_ARGUMENT 709000     /* A bad argument, or an internal check failed. */
#define MAT_DCONT_ERR_MEMORY 709001       /* Out of memory. */
#define MAT_DCONT_ERR_STOPPED 709002      /* The host stopped the operation. */
#define MAT_DCONT_ERR_TOPOLOGY 709003     /* The edges do not close into faces. */
#define MAT_DCONT_ERR_INCONSISTENT 709004 /* A boolean combination met contradicting crossings. */

/* ---- Voronoi diagrams ---- */
#define MAT_VORONOI_ERR_ARGUMENT 853001 /* Any failure: a bad argument, or no memory. */

/* ---- Envelopes of boards ---- */
#define MAT_ENVELOPE_ERR_ARGUMENT 875001 /* A bad argument, no memory, or no envelope fits. */

/* ---- Fitting of two contours ---- */
#define MAT_FITCONT_ERR_ARGUMENT 875101 /* A bad argument, a failed internal check, or no memory. */
#define MAT_FITCONT_ERR_NO_ROLL 875102  /* One contour cannot be rolled around the other. */

/* ---- Sampled outlines ---- */
#define MAT_FITCONTSP_ERR_ARGUMENT 875201 /* A bad argument, no memory, or no sample was found. */

/* ---- Decomposition ---- */
#define MAT_DECOMPOSE_ERR_ARGUMENT 920001 /* A bad argument, or an internal check failed. */
#define MAT_DECOMPOSE_ERR_MEMORY 920002   /* Out of memory. */
#define MAT_DECOMPOSE_ERR_STOPPED 920003  /* The host stopped the operation. */

#endif
