#!/usr/bin/env bash
# Installs a build and lets hosts find it as theirs would: by find_package in C and C++, and by pkg-config.
# run.sh BUILD_FOLDER WORK_FOLDER EXAMPLE [TOOLCHAIN_FILE EMULATOR...]
set -euo pipefail
build=$1 work=$2 example=$3 toolchain=${4:-}
emulator=("${@:5}")
here=$(cd "$(dirname "$0")" && pwd)

rm -rf "$work"
cmake --install "$build" --prefix "$work/installed" >/dev/null
cmake -S "$here" -B "$work/host" -DCMAKE_PREFIX_PATH="$work/installed" -DCMAKE_FIND_ROOT_PATH="$work/installed" \
    -DFIRST="$example" ${toolchain:+--toolchain "$toolchain"} >/dev/null
cmake --build "$work/host"

# check PROGRAM: it runs and prints the area of two overlapping circles.
check() {
    local output
    output=$("${emulator[@]}" "$1")
    echo "$1: $output"
    [[ $output = "5.05 square millimetres"* ]]
}
if [ -n "$toolchain" ]; then
    export WINEPATH=$work/installed/bin
    check "$work/host/host_c.exe"
    check "$work/host/host_cpp.exe"
    exit
fi
check "$work/host/host_c"
check "$work/host/host_cpp"

pc=$(find "$work/installed" -name mat.pc)
flags=$(PKG_CONFIG_PATH=$(dirname "$pc") pkg-config --cflags --libs mat)
# shellcheck disable=SC2086
cc -o "$work/host_pc" "$example" $flags -Wl,-rpath,"$(dirname "$(dirname "$pc")")"
check "$work/host_pc"
