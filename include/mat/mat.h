/* The whole library. */
#ifndef MAT_MAT_H
#define MAT_MAT_H

#include "mat/bar.h"
#include "mat/blaze.h"
#include "mat/clip.h"
#include "mat/cont.h"
#include "mat/cont_offset.h"
#include "mat/cop.h"
#include "mat/debug.h"
#include "mat/dist.h"
#include "mat/fill.h"
#include "mat/int.h"
#include "mat/list.h"
#include "mat/plcm.h"
#include "mat/pline.h"
#include "mat/poly.h"
#include "mat/query.h"
#include "mat/raster.h"
#include "mat/records.h"
#include "mat/sip.h"
#include "mat/sort.h"
#include "mat/status.h"
#include "mat/trans.h"
#include "mat/tsp.h"
#include "mat/types.h"
#include "mat/util.h"
#include "mat/vec.h"
#include "mat/voronoiif.h"

#endif
