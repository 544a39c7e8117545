#!/usr/bin/env bash
# run.sh ARGUMENTS: builds the example host if need be, and runs it. Standard output is the host's alone.
set -euo pipefail
root=$(dirname "$0")/..

"$root/scripts/build.sh" release host | sed '/^ninja: no work\|Re-checking globbed/d' >&2
exec "$root/build/release/bin/nimbrel" "$@"
