#!/usr/bin/env bash
# Installs the release build into a scratch folder, and builds and runs a C host through pkg-config and through CMake.
set -euo pipefail
cd "$(dirname "$0")/.."
host=$PWD/tests/api/host_test.c
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT

cmake --install build/release --prefix "$scratch/prefix" >/dev/null
"$scratch/prefix/bin/nimbrel" --version

export PKG_CONFIG_PATH=$(dirname "$(find "$scratch/prefix" -name nimbrel.pc)")
cc -std=c11 "$host" -o "$scratch/host" $(pkg-config --cflags --libs nimbrel)
LD_LIBRARY_PATH=$(pkg-config --variable=libdir nimbrel) "$scratch/host" "$(pkg-config --variable=resourcedir nimbrel)"

cc -std=c11 -Wall -Wextra -Werror examples/make_document.c -o "$scratch/make_document" $(pkg-config --cflags --libs nimbrel)
LD_LIBRARY_PATH=$(pkg-config --variable=libdir nimbrel) \
    "$scratch/make_document" "$(pkg-config --variable=resourcedir nimbrel)" "$scratch/made.pdf"

LD_LIBRARY_PATH=$(pkg-config --variable=libdir nimbrel) \
    python3 examples/count_pages.py "$(pkg-config --variable=resourcedir nimbrel)" "$scratch/made.pdf"

cat >"$scratch/CMakeLists.txt" <<END
cmake_minimum_required(VERSION 3.25)
project(Host C)
find_package(Nimbrel REQUIRED)
add_executable(host "$host")
target_link_libraries(host Nimbrel::nimbrel)
add_custom_target(run host \${Nimbrel_RESOURCE_DIR})
END
cmake -S "$scratch" -B "$scratch/build" -DCMAKE_PREFIX_PATH="$scratch/prefix" >/dev/null
cmake --build "$scratch/build" --target run >/dev/null
echo "An installed copy works through pkg-config and through CMake."
