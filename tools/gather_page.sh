#!/usr/bin/env bash
# gather_page.sh FOLDER: puts the program's own page together there, from ui/ and the npm packages that it uses.
set -euo pipefail
tools=$(dirname "$0") page=$1 packages=$1-packages
ui=$tools/../ui

"$tools/fetch_packages.sh" "$ui" "$packages"
rm -rf "$page"
mkdir -p "$page/modules"
cp -a "$ui"/{*.{html,css,js,svg},subjects} "$page"
cp -a "$packages"/node_modules/{@xterm/*/{lib/*.mjs,css/*.css},preact/dist/preact.mjs} "$page/modules"
