#!/usr/bin/env bash
# Runs every verb of the release build's example host, and has other programs read what comes out.
set -euo pipefail
cd "$(dirname "$0")/.."
host=$PWD/build/release/bin/nimbrel
sample=$PWD/examples/sample.pdf
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT
cd "$scratch"

# expect WHAT PATTERN: fails unless standard input has the pattern. Reads all of it, or a writer might meet a closed pipe.
expect() { grep -- "$2" >/dev/null || { echo "The example host's verb failed: $1"; exit 1; }; }
# sound FILE WHAT [QPDF_OPTION...]: another program finds nothing wrong with the file, and reads the sample's words.
sound() {
    qpdf "${@:3}" --check "$1" >/dev/null
    pdftotext "${@:3}" -f 1 -l 1 "$1" - 2>/dev/null | expect "$2" 'drawn by the library'
}

"$host" info "$sample" | expect info '[Pp]ages.*1'
"$host" render --dpi 72 "$sample" page.png
file=$(head -c 4 page.png | tail -c 3)
[[ $file == PNG ]]
"$host" text "$sample" | expect text 'drawn by the library'

for level in 2 3; do
    "$host" print --level $level "$sample" job.ps
    gs -q -dNOPAUSE -dBATCH -sDEVICE=txtwrite -o - job.ps | expect "print --level $level" 'drawn by the library'
done

# Every write beyond the first kilobyte fails, and an older file stays as it is.
for request in "print job.ps" "print sheet.ppm" "render page.ppm"; do
    read -r verb out <<<"$request"
    "$host" "$verb" "$sample" "$out"
    cp "$out" older
    if (trap '' XFSZ; ulimit -f 1; "$host" "$verb" "$sample" "$out" 2>/dev/null); then exit 1; fi
    cmp "$out" older
    [[ ! -e $out.part ]]
done

for options in "" --incremental --linearize --object-streams --rewrite "--optimize --jpeg"; do
    # shellcheck disable=SC2086 # The options are words.
    "$host" save $options --title Saved "$sample" saved.pdf
    sound saved.pdf "save $options"
    pdfinfo saved.pdf | expect "save $options" 'Title: *Saved'
done
"$host" save --encrypt aes-256 --user-password open --owner-password all "$sample" encrypted.pdf
qpdf --password=open --show-encryption encrypted.pdf | expect "save --encrypt" 'AESv3'

"$host" stamp --text "Stamped Ωμέγα" "$sample" stamped.pdf
sound stamped.pdf stamp
pdftotext stamped.pdf - | expect stamp 'Ωμέγα'

"$host" merge --password open "$sample" encrypted.pdf stamped.pdf merged.pdf
sound merged.pdf merge
qpdf --show-npages merged.pdf | expect merge '^3$'

echo "Every verb of the example host gives what other programs read."
