// Keys of the host's configuration.
#pragma once

#include "kernel/base/num.h"
#include "vez/lowlevel.h"

// The number under a key, or `fallback` where the key is not set. Returns the status of the lookup.
inline int32_t configured_number(const char *key, double fallback, double &value) {
    uint8_t found = 0;
    const int32_t status = vez__cfg_get(key, &value, &found);
    if (status != 0 || !found) value = fallback;
    return status;
}

// The same for a length that is configured in mils, as board units.
inline int32_t configured_length(const char *key, double fallback_mils, int32_t &units) {
    double mils = 0;
    const int32_t status = configured_number(key, fallback_mils, mils);
    units = round_i32(mils / 1000 * MAT_UNITS_PER_INCH);
    return status;
}

// Whether a switch is on; one that cannot be read is off.
inline bool is_configured(const char *key) {
    double value = 0;
    configured_number(key, 0, value);
    return value != 0;
}
