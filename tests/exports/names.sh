#!/bin/sh
# The library exports the functions that its public headers declare, each of them named in exports.txt, and nothing
# else: names.sh LIBRARY PROJECT_FOLDER
set -eu
export LC_ALL=C
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
nm -D --defined-only "$1" | sed 's/.* //' | sort >"$work/exported"
"$(dirname "$0")/declared.sh" "$2/include/mat" >"$work/declared"
sort "$2/exports.txt" >"$work/planned"

faults=0
# report WHAT: the names on standard input are faults.
report() {
    names=$(cat)
    [ -n "$names" ] || return 0
    printf '%s:\n%s\n' "$1" "$names"
    faults=1
}
comm -23 "$work/exported" "$work/declared" >"$work/undeclared"
comm -13 "$work/exported" "$work/declared" >"$work/missing"
comm -23 "$work/exported" "$work/planned" >"$work/unplanned"
report "exported but not declared in include/mat" <"$work/undeclared"
report "exported but not in exports.txt" <"$work/unplanned"
report "declared in include/mat but not exported" <"$work/missing"
exit $faults
