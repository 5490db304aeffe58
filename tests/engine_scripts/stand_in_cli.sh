#!/usr/bin/env bash
# stand_in_cli.sh DATA claude|codex
#
# Puts a small script where the program and its engine keep that coding CLI, stamped as if the installer had checked it.
# It repeats what is typed. It is signed in unless there is a file "signed-out" beside it, and never says so beside a
# file "hanging". "work until FILE" keeps it at work until there is such a file; then it writes FILE.reply. That it works
# it tells as the real one does, and not on its screen. In its sign-in the words "refused", "limited" and "slow" say what
# becomes of a question, and "old" becomes "new" meanwhile. To sign in, it runs the script "sign-in" beside it.
set -euo pipefail
store=$1/cli/$2 kind=$2
read -r version digest _ < <("$(dirname "$0")/pinned_cli.sh" "$kind")

if [[ $kind == claude ]]; then
    program=$store/versions/$version/claude
else
    program=$store/packages/standalone/releases/$version-stand-in/bin/codex
fi
mkdir -p "$store/bin" "$(dirname "$program")"
cat >"$program" <<'CLI'
#!/bin/bash
say() { # busy|idle
    if [[ $0 == */codex ]]; then
        [[ $1 == busy ]] && echo -ne '\e]2;⠋ kestrel\a' || echo -ne '\e]2;kestrel\a'
    else
        mkdir -p "$CLAUDE_CONFIG_DIR/sessions"
        echo "{\"pid\":$$,\"procStart\":\"$(cut -d ' ' -f 22 /proc/$$/stat)\",\"status\":\"$1\"}" \
            >"$CLAUDE_CONFIG_DIR/sessions/$$.json"
    fi
    echo -ne '❯ \e[7mT\e[0;2mry something\e[0m\r\e[2C'
}
case "$*" in
    --version) echo "stand-in" ;;
    "auth status"* | *"login status")
        [[ ! -e $(dirname "$0")/hanging ]] || { touch "$(dirname "$0")/asked" && exec sleep 1000; }
        [[ -e $(dirname "$0")/signed-out ]] && is_in=false || is_in=true
        if [[ $* == auth* && $is_in == false && ${ANTHROPIC_API_KEY-} ]]; then
            echo '{"loggedIn": true, "apiKeySource": "ANTHROPIC_API_KEY"}'
            exit
        fi
        echo "{\"loggedIn\": $is_in, \"email\": \"ann@example.org\"}"
        $is_in
        ;;
    "auth login"* | "login"*) source "$(dirname "$0")/sign-in" ;;
    "-p "* | --print | *" exec "*)
        [[ ! -e $(dirname "$0")/signed-out ]] || { echo "Not logged in" && exit 1; }
        [[ $0 == */codex ]] && file=$CODEX_HOME/auth.json || file=$CLAUDE_CONFIG_DIR/.credentials.json
        sign_in=$(cat "$file" 2>/dev/null)
        [[ $sign_in != *old* ]] || sed -i 's/old/new/' "$file"
        [[ $sign_in != *refused* ]] || { echo "API Error: 401" && exit 1; }
        [[ $sign_in != *limited* ]] || { echo "You've hit your limit ∙ resets 3pm." && exit 1; }
        [[ $sign_in != *slow* ]] || { touch "$(dirname "$0")/asked" && sleep 1000; }
        echo "you asked: $(cat)"
        ;;
    *)
        echo "❯ ready"
        say idle
        while read -r line; do
            file=${line#work until }
            if [[ $line != "$file" ]]; then
                say busy
                until [[ -e $file ]]; do sleep 0.1; done
                touch "$file.reply"
            fi
            echo -e "\r\e[Kyou said: $line"
            say idle
        done
        ;;
esac
CLI
chmod 755 "$program"
if [[ $kind == claude ]]; then
    ln -f "$program" "$store/bin/claude"
    echo "$version $digest $(stat -c '%s %Y' "$program") 0" >"$(dirname "$program")/.verified"
else
    ln -sf "$program" "$store/bin/codex"
    ln -sf "$program" "$store/bin/codex-code-mode-host"
fi
