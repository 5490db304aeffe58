#!/usr/bin/env bash
# fetch_packages.sh FROM FOLDER: has the npm packages that FROM lists in FOLDER/node_modules. The registry is asked only
# when the list has changed.
set -euo pipefail
from=$1 packages=$2

cmp -s "$from/package-lock.json" "$packages/installed" && exit
mkdir -p "$packages"
cp "$from"/package*.json "$packages"
npm ci --prefix "$packages" --ignore-scripts --no-audit --no-fund --loglevel=error
cp "$from/package-lock.json" "$packages/installed"
