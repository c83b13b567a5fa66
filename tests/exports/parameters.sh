#!/bin/sh
# DECLARED(name, "parameters") for each function of the public headers, one a line: parameters.sh FOLDER
cat "$1"/*.h | sed -n '/^MAT_API /{:more; /;/!{N; b more}; s/\n */ /g; p}' |
    sed 's/^MAT_API [^(]*\b\(mat__[a-z0-9_]*\)(\(.*\));.*/DECLARED(\1, "\2")/'
