#!/usr/bin/env bash
# format.sh [--check]: formats the sources, or only reports those that need it.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh format

mode=(-i)
[[ ${1:-} == --check ]] && mode=(--dry-run --Werror)
git ls-files -z '*.c' '*.cpp' '*.h' | xargs -0 -n 40 -P "$(nproc)" clang-format "${mode[@]}"
