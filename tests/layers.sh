#!/usr/bin/env bash
# The rooms of src/ stand on each other: a file includes internal headers of its own room and of those below it, and
# platform/ knows nothing of what it carries. floors.sh PROJECT_FOLDER
set -euo pipefail
cd "$1"
rooms=(kernel contour boolean offset drawing fill decompose analysis panel)  # from the ground up

faults=0
# forbid FOLDER PATTERN: no file of the folder includes what matches.
forbid() {
    if grep -rnE "^ *# *include *[<\"]($2)" "$1"; then
        faults=1
    fi
}

for room in src/*/; do
    room=$(basename "$room")
    if [[ " ${rooms[*]} " != *" $room "* ]]; then
        echo "src/$room: which floor is it on? Name it in $0"
        faults=1
    fi
done
for i in "${!rooms[@]}"; do
    above=("${rooms[@]:i + 1}" '\.\.')
    if [ -d "src/${rooms[i]}" ]; then
        forbid "src/${rooms[i]}" "$(IFS='|'; echo "${above[*]}")/"
    fi
done
forbid platform "mat/|\.\./|$(IFS='|'; echo "${rooms[*]}")/"

[ $faults = 0 ] || echo "Lines above reach up: move what they need down a floor, or call it through include/mat."
exit $faults
