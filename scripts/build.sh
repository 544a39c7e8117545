#!/usr/bin/env bash
# build.sh [PRESET [TARGET]]: installs what is missing and builds into build/PRESET. With CI set, warnings are errors.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

scripts/setup.sh
if [[ -n ${CI:-} ]]; then
    cmake --preset "$preset" -DNIMBREL_WERROR=ON
elif [[ ! -f build/$preset/build.ninja ]]; then
    cmake --preset "$preset"
fi
cmake --build --preset "$preset" --target "${2:-all}"
