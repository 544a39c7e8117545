#!/usr/bin/env bash
# setup.sh GROUP...: installs the Debian packages of these groups in packages.txt that are missing.
set -euo pipefail

packages() { sed "s/#.*//; /^\[$1]/,/^\[/!d; /^\[/d" "$(dirname "$0")/packages.txt"; }

missing=()
for package in $(for group; do packages "$group"; done); do
    dpkg-query -W -f '${Status}\n' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
((${#missing[@]})) || exit 0

echo "Installing ${missing[*]}"
as_root=()
((EUID == 0)) || as_root=(sudo)
"${as_root[@]}" apt-get update -qq
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
