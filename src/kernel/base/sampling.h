// The limit on work that a host chooses by a step length or a chord angle.
#pragma once

#include <cstdint>

// The most points that one call places along edges. A step that needs more is refused before any memory is taken.
constexpr int32_t MAT_MAX_SAMPLES = 1 << 24;
