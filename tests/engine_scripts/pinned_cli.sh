#!/usr/bin/env bash
# pinned_cli.sh claude|codex: the version of a coding CLI that the program wants, and its digests for x86-64 and ARM.
table=$(dirname "$0")/../../src/engine/pinned_clis.hpp
tr -d '\n' <"$table" | grep -o "{\"$1\"[^}]*" | awk -F '"' '{print $4, $6, $8}'
