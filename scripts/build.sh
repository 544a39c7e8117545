#!/usr/bin/env bash
# build.sh [PRESET [TARGET]]: installs what is missing and builds into build/PRESET: everything, with the tests and
# benchmarks, or one target. With CI set, warnings are errors.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release} target=${2:-all}

groups=(build)
[[ $target == all ]] && groups+=(test)
scripts/setup.sh "${groups[@]}"
# The tests are left out until their packages are there.
if [[ $target == all || ! -f build/$preset/build.ninja ]]; then
    cmake --preset "$preset" ${CI:+-DNIMBREL_WERROR=ON}
fi
cmake --build --preset "$preset" --target "$target"
