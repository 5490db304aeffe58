#!/usr/bin/env bash
# fetch_npm.sh ARCHIVE: brings the npm that the engine's Node.js runs, as its makers have packed it. Version 11 refuses the
# Node.js of Debian 12.
set -euo pipefail
version=10.9.11 digest=3ffefbb855a4fe1789b2bb94b529a3e8cd2f16b2a8b87cdef4c0a3c2085983ff

folder=$(mktemp -d "$1.XXXXXX")
trap 'rm -rf "$folder"' EXIT
npm pack --silent --pack-destination "$folder" "npm@$version" >/dev/null
sha256sum --check --quiet <<<"$digest  $folder/npm-$version.tgz"
mv "$folder/npm-$version.tgz" "$1"
