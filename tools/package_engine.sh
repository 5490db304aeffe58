#!/usr/bin/env bash
# package_engine.sh ENGINE RESOURCES: lays an engine out as the program carries it, in RESOURCES/engine and, for its two
# runtimes, RESOURCES/runtime-archives. Time stamps and modes stay: the program copies only what they show as changed.
set -euo pipefail
engine=$1 resources=$2

rm -rf "$resources/engine" "$resources/runtime-archives"
mkdir -p "$resources/engine" "$resources/runtime-archives"
for runtime in python node; do
    tar -C "$engine/runtime" --exclude=__pycache__ -cf "$resources/runtime-archives/$runtime.tar" "$runtime"
done
tar -C "$engine" --anchored --exclude=./runtime --no-anchored --exclude=__pycache__ -c . |
    tar -C "$resources/engine" -xp

# Whoever runs a copy of the engine learns from this that it has changed.
id=$resources/engine/build-id.txt
[[ -s $id ]] ||
    tar -C "$engine" --exclude=__pycache__ --sort=name --mtime=@0 --owner=0 --group=0 -c . |
    sha256sum | cut -c -16 >"$id"
