// The precision of boolean operations, raised for the time of a scope.
#pragma once

#include "kernel/base/config.h"
#include "kernel/base/holders.h"
#include "mat/cop.h"

// Whether the host's configuration asks for ultra-high precision where it is normal now. Otherwise the configuration is
// not read, which takes time.
inline bool mat_cop_asks_ultra_hi_prec() {
    int32_t is_ultra_high = 0;
    mat__cop_get_accuracy(&is_ultra_high);
    return !is_ultra_high && is_configured("edt_ultra_hi_prec");
}

// While one of these lives, boolean operations run at ultra-high precision if that is wanted.
class mat_cop_ultra_hi_prec : mat_no_copy {
public:
    explicit mat_cop_ultra_hi_prec(bool is_wanted = true) {
        mat__cop_get_accuracy(&previous);
        if (is_wanted) mat__cop_set_ultra_hi_prec();
    }
    ~mat_cop_ultra_hi_prec() { mat__cop_set_accuracy(previous); }

private:
    int32_t previous = 0;
};
