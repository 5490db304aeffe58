#!/bin/bash
# Keeps the agent quiet while its user presents something.
#
#   presenter-mode.sh start [MINUTES]   half an hour, unless told otherwise
#   presenter-mode.sh stop

source "$(dirname "$0")/../../engine.sh"
sentinel=$workspace/state/presenter-mode.sentinel # until when

case ${1-}:${2-30} in
    start:[1-9] | start:[1-9][0-9] | start:[1-9][0-9][0-9])
        date -u -d "+${2-30} minutes" +%FT%TZ >"$sentinel.new" && mv "$sentinel.new" "$sentinel" || exit
        echo "Presenter mode is on until $(date -d "$(cat "$sentinel")" +%H:%M)."
        ;;
    stop:*)
        rm -f "$sentinel" || exit
        echo "Presenter mode is off."
        ;;
    *)
        sed -n '2,/^$/s/^#//p' "$0" >&2
        exit 2
        ;;
esac
