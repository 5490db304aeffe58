#!/bin/bash
# attach-engine-git.sh: makes the core's program a git checkout with one commit on the branch main, so that a developer sees
# what he changes there. It becomes one all at once, or not at all.

source "$(dirname "$0")/engine.sh"
new=$run/attach-engine-git

exec 8>>"$run/engine-launch.lock" && flock 8 # no files change meanwhile
cd "$engine/kestrel" || exit
[[ ! -e .git ]] || exit 0
trap 'rm -rf "$new"' EXIT
rm -rf "$new"
export GIT_CONFIG_GLOBAL=/dev/null GIT_CONFIG_NOSYSTEM=1 # what the user has set up is for his own projects
export GIT_{AUTHOR,COMMITTER}_NAME=Kestrel GIT_{AUTHOR,COMMITTER}_EMAIL=kestrel@localhost
in_new() { git --git-dir="$new/.git" --work-tree=. "$@"; }
git init --quiet --initial-branch=main "$new" &&
    printf '%s\n' /workspace ax-read __pycache__/ .cache/ >"$new/.git/info/exclude" &&
    in_new add --all && in_new commit --quiet --message "The engine as it was installed" && mv "$new/.git" .git
