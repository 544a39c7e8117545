#!/usr/bin/env bash
# test.sh [PRESET]: builds everything and runs the tests.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

scripts/build.sh "$preset"
ctest --preset "$preset" --parallel "$(nproc)"
