#!/usr/bin/env bash
# Checks that each public header compiles alone as C11, and that the release library exports just what they declare.
set -euo pipefail
cd "$(dirname "$0")/.."

for header in include/nimbrel/*.h; do
    echo "#include <${header#include/}>" | cc -std=c11 -Wall -Wextra -Wpedantic -Werror -Iinclude -fsyntax-only -x c -
    [[ $header == */nimbrel.h ]] || grep -qF "<${header#include/}>" include/nimbrel/nimbrel.h ||
        { echo "nimbrel.h does not include $header"; exit 1; }
done

declared() {
    cc -E -P -Iinclude include/nimbrel/nimbrel.h | tr '\n' ' ' | grep -oP 'visibility\("default"\)\)\)[^(;]*?\K\w+(?=\()'
}
exported() { nm -D --defined-only build/release/lib/libnimbrel.so | awk '{ print $3 }'; }

diff <(declared | sort) <(exported | sort) || { echo "Declared (<) and exported (>) functions differ."; exit 1; }
echo "The library exports the $(exported | wc -l) functions that its headers declare."
