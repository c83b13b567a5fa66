// The contour block that the debug dumps of the boolean engines and of the rasteriser have in common.
#pragma once

#include <cstdio>

#include "mat/records.h"

// Writes a contour or a closed polygon. Anything else is logged and left out. The result is always 0.
int32_t mat_cop_dump_cont(const mat__cont_rec_t *contour, std::FILE *fp);
