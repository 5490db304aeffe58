#!/usr/bin/env bash
# Draws the pictures in resources/icons anew from ui/icon.svg. The smallest has no room for round corners.
set -euo pipefail
cd "$(dirname "$0")/.."

square=$(mktemp --suffix .svg)
trap 'rm "$square"' EXIT
sed 's/ rx="14"//' ui/icon.svg >"$square"
gdk-pixbuf-thumbnailer -s 16 "$square" resources/icons/16x16.png
gdk-pixbuf-thumbnailer -s 32 ui/icon.svg resources/icons/32x32.png
gdk-pixbuf-thumbnailer -s 128 ui/icon.svg resources/icons/128x128.png
gdk-pixbuf-thumbnailer -s 256 ui/icon.svg resources/icons/128x128@2x.png
