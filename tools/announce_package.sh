#!/usr/bin/env bash
# announce_package.sh PACKAGE FEED [NOTES]: signs a package with minisign and writes the feed that announces it. Both go
# to one folder of the server. MINISIGN_KEY names the secret key when it is not in its usual place.
set -euo pipefail
package=$1 feed=$2 notes=${3:-}

version=$(dpkg-deb --field "$package" Version)
minisign -S -H ${MINISIGN_KEY:+-s "$MINISIGN_KEY"} -t "$version" -m "$package" >&2
python3 - "$version" "$notes" "linux-$(uname -m)" "$package" >"$feed" <<'PYTHON'
import base64, json, pathlib, sys
version, notes, platform, package = sys.argv[1:]
signature = base64.b64encode(pathlib.Path(package + ".minisig").read_bytes()).decode()
entry = {"url": pathlib.Path(package).name, "signature": signature}
print(json.dumps({"version": version} | ({"notes": notes} if notes else {}) | {"platforms": {platform: entry}}))
PYTHON
