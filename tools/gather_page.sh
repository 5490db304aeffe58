#!/usr/bin/env bash
# gather_page.sh FOLDER: puts the program's own page together there, from ui/ and the npm packages that it uses. The
# registry is asked only when their list has changed.
set -euo pipefail
ui=$(dirname "$0")/../ui page=$1 packages=$1-packages

if ! cmp -s "$ui/package-lock.json" "$packages/installed"; then
    mkdir -p "$packages"
    cp "$ui"/package*.json "$packages"
    npm ci --prefix "$packages" --ignore-scripts --no-audit --no-fund --loglevel=error
    cp "$ui/package-lock.json" "$packages/installed"
fi

rm -rf "$page"
mkdir -p "$page/modules"
cp -a "$ui"/{*.{html,css,js,svg},subjects} "$page"
cp -a "$packages"/node_modules/{@xterm/*/{lib/*.mjs,css/*.css},preact/dist/preact.mjs} "$page/modules"
