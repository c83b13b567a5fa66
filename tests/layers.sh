#!/usr/bin/env bash
# The layers of src/ stand on each other: a file includes internal headers of its own layer and of those below it, and
# platform/ knows nothing of what it carries. layers.sh PROJECT_FOLDER
set -euo pipefail
cd "$1"
layers=(kernel contour boolean offset drawing fill decompose analysis panel)  # from the ground up

faults=0
# forbid FOLDER PATTERN: no file of the folder includes what matches.
forbid() {
    if grep -rnE "^ *# *include *[<\"]($2)" "$1"; then
        faults=1
    fi
}

for layer in src/*/; do
    layer=$(basename "$layer")
    if [[ " ${layers[*]} " != *" $layer "* ]]; then
        echo "src/$layer: which layer is this? Name it in $0"
        faults=1
    fi
done
for i in "${!layers[@]}"; do
    above=("${layers[@]:i + 1}" '\.\.')
    if [ -d "src/${layers[i]}" ]; then
        forbid "src/${layers[i]}" "$(IFS='|'; echo "${above[*]}")/"
    fi
done
forbid platform "mat/|\.\./|$(IFS='|'; echo "${layers[*]}")/"

[ $faults = 0 ] || echo "Lines above reach up: move what they need down a layer, or call it through include/mat."

# An export mat__X_... is defined in X.cpp or X_*.cpp.
misplaced=$(grep -rHoE --include='*.cpp' '^[a-z][a-z0-9_ ]* \*?mat__[a-z0-9_]+\(' src |
    awk -F: '{ module = $2; sub(/.*[ *]mat__/, "", module); sub(/[_(].*/, "", module)
               if ($1 !~ "/" module "(_[a-z0-9_]+)?[.]cpp$") print }')
if [ -n "$misplaced" ]; then
    printf 'Exports outside the files of their module:\n%s\n' "$misplaced"
    faults=1
fi

# The C library's sines and their like differ in the last digit between machines. Comments may name them.
code='^([^/]|/[^/])*' plain='(std::|(^|[^[:alnum:]_:.>])(::)?)'  # neither portable::sin nor trans.sin
functions='(a?(sin|cos|tan)h?|atan2|sincos|exp2?|expm1|log(2|10|1p)?|pow|hypot|cbrt)[fl]?'
if grep -rnE --exclude='portable.*' "$code$plain$functions *\(" src platform; then
    echo "Take these from quelm/portable.h, which gives the same bits on every machine; write powers and lengths out."
    faults=1
fi
exit $faults
