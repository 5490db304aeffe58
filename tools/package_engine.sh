#!/usr/bin/env bash
# package_engine.sh ENGINE RESOURCES NPM REDLAMP: lays an engine out as the program carries it, in RESOURCES/engine and, for
# its two runtimes, RESOURCES/runtime-archives. Its Node.js gets the packed NPM, unless it has one of its own, and it finds
# REDLAMP in its bin. Time stamps and modes stay: the program copies only what they show as changed.
set -euo pipefail
engine=$1 resources=$2 npm=$3 redlamp=$4

rm -rf "$resources/engine" "$resources/runtime-archives"
mkdir -p "$resources/engine" "$resources/runtime-archives"
for runtime in python node; do
    tar -C "$engine/runtime" --exclude=__pycache__ -cf "$resources/runtime-archives/$runtime.tar" "$runtime"
done
if [[ ! -e $engine/runtime/node/lib/node_modules/npm ]]; then
    unpacked=$(mktemp -d "$resources/npm.XXXXXX")
    tar -xzf "$npm" -C "$unpacked" --no-same-owner --exclude=package/{docs,man}
    tar -C "$unpacked" --transform 's,^package,node/lib/node_modules/npm,' \
        -rf "$resources/runtime-archives/node.tar" package
    rm -r "$unpacked"
fi
tar -C "$engine" --anchored --exclude=./runtime --no-anchored --exclude=__pycache__ -c . |
    tar -C "$resources/engine" -xp
install -D -p "$redlamp" "$resources/engine/bin/redlamp"

# What its scripts import. An engine that was built elsewhere brings it along.
if [[ -e $engine/package-lock.json && ! -e $engine/node_modules ]]; then
    "$(dirname "$0")/fetch_packages.sh" "$engine" "$resources-packages"
    cp -a "$resources-packages/node_modules" "$resources/engine"
fi

# The repair assistant asks for these two by name. It needs nothing of them, and takes them from nobody else.
mkdir -p "$resources/engine/wheels"
python3 - "$resources/engine/wheels" <<'END'
import sys, zipfile
for name, version, more in (("wyf", "1.0.3", "Provides-Extra: gemini\n"), ("httpx", "0.28.1", "")):
    info = f"{name}-{version}.dist-info"
    files = {"METADATA": f"Metadata-Version: 2.1\nName: {name}\nVersion: {version}\n{more}",
             "WHEEL": "Wheel-Version: 1.0\nGenerator: quill\nRoot-Is-Purelib: true\nTag: py3-none-any\n"}
    with zipfile.ZipFile(f"{sys.argv[1]}/{name}-{version}-py3-none-any.whl", "w") as wheel:
        for file, text in {**files, "RECORD": "".join(f"{info}/{file},,\n" for file in (*files, "RECORD"))}.items():
            wheel.writestr(zipfile.ZipInfo(f"{info}/{file}"), text)
END

# By which a developer sees whether what he has built is what was installed.
manifest=$resources/engine/ENGINE_MANIFEST.json
if [[ -d $resources/engine/kestrel/dist && ! -s $manifest ]]; then
    (cd "$resources/engine/kestrel" && find dist -type f -exec sha256sum {} +) | sort -k 2 |
        sed -E 's/^(.{64})  (.*)/"\2": {"sha256": "sha256:\1"}/' | paste -sd , | sed 's/.*/{"artifacts": {&}}/' >"$manifest"
fi

# The program of the agents on this computer: the engine's, else ours.
mkdir "$resources/engine/runtime"
if [[ -d $engine/runtime/wheels ]]; then
    cp -a "$engine/runtime/wheels" "$resources/engine/runtime"
else
    here=${BASH_SOURCE[0]%/*}
    "$here/pack_agents.py" "$here/../resources/engine/runtime/wyf_bunting" "$resources/engine/runtime/wheels/windows"
fi

# Whoever runs a copy of the engine learns from this that it has changed.
id=$resources/engine/build-id.txt
[[ -s $id ]] ||
    tar -C "$engine" --exclude=__pycache__ --sort=name --mtime=@0 --owner=0 --group=0 -c . |
    { cat - "$npm" "$redlamp"; find "$resources/engine/runtime" -name '*.sha256' -exec cat {} +; } |
        sha256sum | cut -c -16 >"$id"
