#!/bin/bash
# Waits until the core has finished its reply and asks nothing. Then the script that GR_START_CLI names replaces it, and
# finds the restart's id in GR_RID.
#
# From then on the folder WORKSPACE/state/locks/graceful-restart.lock keeps others out (exit code 4). It outlives this
# script: whoever started it removes the folder when the new core is there, and loses it only by dying.

source "$(dirname "$0")/../../../engine.sh"
lock=$workspace/state/locks/graceful-restart.lock
export GR_RID=$$-$EPOCHSECONDS

is_idle() { [[ $(core_activity) == idle ]]; }

life_of() { # process id; a later process with the same id has another life
    echo "$1 $(sed 's/.*) //' "/proc/$1/stat" | cut -d ' ' -f 20)"
} 2>/dev/null

take_lock() {
    local owner
    exec 9>>"$run/graceful-restart.lock"
    flock 9
    owner=$(cat "$lock/owner" 2>/dev/null) && [[ $(life_of "${owner% *}") == "$owner" ]] && return 1
    rm -rf "$lock"
    mkdir -p "$lock" && life_of "$PPID" >"$lock/owner" && echo "$GR_RID" >"$lock/rid"
    exec 9>&-
}

until is_idle && sleep 1 && is_idle; do sleep 1; done
take_lock || exit 4
"$GR_START_CLI" && exit
code=$?
rm -r "$lock"
exit "$code"
