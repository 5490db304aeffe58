#!/bin/bash
# display_end.sh PROGRAM
#
# Takes the screen from the real program, as a logout does. Nothing that it has started may stay behind.
set -euo pipefail
here=$(cd "$(dirname "$0")/.." && pwd)
# Beside a quill that somebody uses it finds its ports taken. A container that can have no machine hardly has one.
[[ ${MACHINE-} ]] || ! "$here/own_machine.sh" || exec "$here/own_machine.sh" hs.example "$0" "$@"

folder=$(mktemp -d)
trap '(left || true) | xargs --no-run-if-empty kill -9; rm -rf "$folder"' EXIT
export HOME=$folder/home XDG_RUNTIME_DIR=$folder/run TMPDIR=$folder GDK_BACKEND=x11
mkdir -m 700 "$HOME" "$XDG_RUNTIME_DIR"
"$here/engine_scripts/stand_in_cli.sh" "$HOME/.local/share/tessel.wyf.app" claude

wait_for() { # what, command
    for _ in {1..1200}; do
        ! "${@:2}" || return 0
        sleep 0.1
    done
    echo "did not come: $1" >&2
    tail -n 30 "$folder/output" "$HOME/.local/state/Tessel/Logs/host.log" >&2
    return 1
}
is_online() { grep -qs 'engine outcome -> agent-online' "$HOME/.local/state/Tessel/Logs/host.log"; }
left() { pgrep --full "$HOME/.local/share/tessel.wyf.app"; }
has_ended() { ! left >"$folder/left"; }

exec 3< <(exec Xvfb -displayfd 1 -nolisten tcp -noreset 2>/dev/null)
screen=$!
read -r number <&3
# With a sanitizer it doesn't find its library by itself.
LD_LIBRARY_PATH=$(dirname "$1") DISPLAY=:$number "$1" >"$folder/output" 2>&1 &
wait_for "the agent" is_online
kill "$screen"
wait_for "the program's end" eval "! kill -0 $! 2>/dev/null"
wait_for "the agent's end" has_ended
