#!/bin/sh
# The names of the functions that public headers declare, one a line: declared.sh FOLDER
cat "$1"/*.h | sed -n 's/^MAT_API [^(]*\b\(mat__[a-z0-9_]*\)(.*/\1/p' | LC_ALL=C sort
