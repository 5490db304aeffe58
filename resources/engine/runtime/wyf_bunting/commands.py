"""The programs wyf-bunting-claude-local and wyf-bunting-codex-local: set an agent up, look at it, show and remove it.

Exit codes: 0 done; 1 not done, and the last line says why; 2 the conversation to go on with isn't there.
"""

import argparse
import json
import os
import re
import subprocess
import sys
import time
from contextlib import contextmanager, suppress
from pathlib import Path

from .agent import SESSION, Agent, write_private

NAMES = {"claude": "Claude Code", "codex": "Codex", "antigravity": "Antigravity CLI"}


def say(text):
    """Also when whoever has asked is gone: what was begun comes to its end."""
    with suppress(OSError):
        print(text, flush=True)


@contextmanager
def lock_as_claude(path):
    """Claude Code locks a file with a folder beside it. One that is ten seconds old has lost its owner."""
    lock = path.with_name(path.name + ".lock")
    for _ in range(150):
        try:
            lock.mkdir()
            break
        except FileExistsError:
            with suppress(FileNotFoundError):
                if abs(time.time() - lock.stat().st_mtime) > 10:
                    lock.rmdir()
            time.sleep(0.1)
    else:
        raise OSError(f"{lock} stays")
    try:
        yield
    finally:
        lock.rmdir()


def trust_folder(config, folder):
    """Claude Code would ask about it otherwise, with "No, exit" marked."""
    path = (Path(config) / ".claude.json").resolve()
    with lock_as_claude(path):
        known = json.loads(path.read_text(encoding="utf-8")) if path.exists() else {}
        project = known.setdefault("projects", {}).setdefault(os.path.realpath(folder), {})
        if project.get("hasTrustDialogAccepted") is not True:
            project["hasTrustDialogAccepted"] = True
            write_private(path, json.dumps(known, separators=(",", ":"), sort_keys=True))


def folder_of_conversation(home, conversation):
    """In which the CLI goes on with it; none when it isn't there."""
    for file in Path(home).glob(f"*/**/*{conversation}.jsonl"):
        with open(file, encoding="utf-8", errors="replace") as lines:
            for line in lines:
                with suppress(ValueError, AttributeError):
                    about = json.loads(line)
                    if folder := about.get("cwd") or about.get("payload", {}).get("cwd"):
                        return folder
    return None


def read_token():
    token = sys.stdin.readline().strip()
    if not token:
        raise OSError("no token came")
    return token


def install(agent, options):
    token = read_token()
    home_key = {"codex": "CODEX_HOME", "claude": "CLAUDE_CONFIG_DIR"}[agent.kind]
    home = options.codex_home if agent.kind == "codex" else options.claude_config_dir
    folder = folder_of_conversation(home, options.resume) if options.resume else str(Path(home) / "work")
    if not folder:
        say("this conversation is not among those of the agent")
        return 2
    settings = {
        "ALLOW_COLLABORATOR": "1" if options.allow_collaborator else "0",
        home_key: home,
        "CLI": options.codex if agent.kind == "codex" else options.claude,
        "FOLDER": folder,
        "RESUME": options.resume or "",
    }
    if agent.kind == "codex":
        settings["SANDBOX"] = options.sandbox
    else:
        trust_folder(home, folder)
    set_up(agent, settings, token)
    return 0


def set_up(agent, settings, token):
    agent.stop()
    write_private(agent.token, token + "\n")
    agent.write(settings)
    try:
        agent.start()
    except OSError:
        agent.remove()
        raise
    say(f"{NAMES[agent.kind]} runs for this agent")


def checks_of(agent, settings):
    yield "config", True, str(agent.conf)
    program = settings.get("CLI") or settings.get("ACP_COMMAND", "").rpartition(" ")[0].strip("'")
    yield "cli", os.access(program, os.X_OK), program
    yield "token", agent.token.exists(), "kept" if agent.token.exists() else "missing"
    runs = agent.worker() is not None and bool(agent.processes())
    yield "job", runs, f"{agent.server} {'active' if runs else 'inactive'}"


def verify(agent, _):
    settings = agent.read()
    checks = list(checks_of(agent, settings)) if settings else [("config", False, "this agent is not set up here")]
    for name, passed, detail in checks:
        say(f"{'PASS' if passed else 'FAIL'} {name}: {detail}")
    if settings:
        say("INFO server: this program keeps the agent ready here; it does not talk to a chat server")
    return 0 if all(passed for _, passed, _ in checks) else 1


def uninstall(agent, _):
    is_there = agent.read() is not None
    agent.remove()
    say("the agent was removed" if is_there else "there is no such agent here")
    return 0


def show(agent, _):
    if not agent.processes():
        raise OSError("the agent does not run just now")
    tmux = ["tmux", "-u", "-f", "/dev/null", "-L", agent.server]
    os.execvp("tmux", [*tmux, "attach-session", "-t", f"={SESSION}"])


def known_settings(agent):
    settings = agent.read()
    if settings is None:
        raise OSError("this agent is not set up here")
    return settings


def codex_models(home):
    with suppress(OSError, ValueError, KeyError, TypeError):
        models = json.loads((Path(home) / "models_cache.json").read_text(encoding="utf-8"))["models"]
        return [{"id": model["slug"], "name": model.get("display_name", model["slug"])} for model in models]
    return []


def model(agent, options):
    settings = known_settings(agent)
    wanted = options.set or options.name
    if wanted:
        settings["MODEL"] = "" if wanted == "default" else wanted
        agent.write(settings)
        agent.stop()
        agent.start()
    available = codex_models(settings["CODEX_HOME"]) if agent.kind == "codex" else []
    say(json.dumps({"current": settings.get("MODEL") or None, "available": available}))
    return 0


class SignIn:
    """Claude Code's own sign-in. It waits for its code in a tmux session of its own."""

    def __init__(self, agent):
        self.settings = known_settings(agent)
        self.agent = agent
        self.environment = {**os.environ, "CLAUDE_CONFIG_DIR": self.settings["CLAUDE_CONFIG_DIR"], "BROWSER": "true"}

    def tmux(self, *arguments, **options):
        return self.agent.tmux(*arguments, env=self.environment, **options)

    def state(self):
        command = [self.settings["CLI"], "auth", "status", "--json"]
        answer = subprocess.run(command, env=self.environment, capture_output=True, text=True, timeout=20)
        known = json.loads(answer.stdout or "{}")
        return {"signed_in": known.get("loggedIn") is True, "account": known.get("email")}

    def start(self):
        self.cancel()
        variable = f"CLAUDE_CONFIG_DIR={self.settings['CLAUDE_CONFIG_DIR']}"
        # In the foreground, or it couldn't read the code.
        tell_end = 'timeout --foreground 1h "$@"; echo "sign-in ended: $?"; exec sleep 600'
        command = ["sh", "-c", tell_end, "sign-in", self.settings["CLI"], "auth", "login"]
        self.tmux("new-session", "-d", "-s", "sign-in", "-x", "1000", "-e", variable, "-e", "BROWSER=true", *command)
        for _ in range(300):
            screen = self.tmux("capture-pane", "-p", "-J", "-t", "=sign-in:").stdout
            if link := re.search(r"https://\S+", screen):
                return {"link": link[0]}
            time.sleep(0.1)
        self.cancel()
        raise OSError("Claude Code did not name its sign-in page")

    def take(self, code):
        self.tmux("load-buffer", "-b", "code", "-", input=code)
        self.tmux("paste-buffer", "-d", "-b", "code", "-t", "=sign-in:", ";", "send-keys", "-t", "=sign-in:", "Enter")
        for _ in range(600):
            screen = self.tmux("capture-pane", "-p", "-t", "=sign-in:")
            end = re.search(r"Invalid code|sign-in ended: (\d+)$", screen.stdout, re.MULTILINE)
            if end or screen.returncode:
                break
            time.sleep(0.1)
        self.cancel()
        state = self.state()  # also of whoever was signed in before
        state["signed_in"] &= end is not None and end[1] == "0"
        if state["signed_in"]:
            self.agent.stop()
            self.agent.start()
        return state

    def cancel(self):
        self.tmux("kill-session", "-t", "=sign-in")
        return {}


def account(agent, options):
    sign_in = SignIn(agent)
    if options.start:
        reply = sign_in.start()
    elif options.code:
        reply = sign_in.take(sys.stdin.readline().strip())
    else:
        reply = sign_in.cancel() if options.cancel else sign_in.state()
    say(json.dumps(reply))
    return 0 if not options.code or reply["signed_in"] else 1


def add_install_options(parser, kind):
    if kind == "codex":
        parser.add_argument("--codex", required=True)
        parser.add_argument("--codex-home", required=True)
        parser.add_argument("--sandbox", default="workspace-write")
        parser.add_argument("--resume-thread", dest="resume")
    else:
        parser.add_argument("--claude", required=True)
        parser.add_argument("--claude-config-dir", required=True)
        parser.add_argument("--tmux")
        parser.add_argument("--resume-session", dest="resume")


def run(kind, install=install, add_install_options=add_install_options, verify=verify):
    parser = argparse.ArgumentParser(allow_abbrev=False)
    verbs = parser.add_subparsers(required=True)

    def verb(name, action):
        known = verbs.add_parser(name, allow_abbrev=False)
        known.add_argument("--agent", required=True)
        known.set_defaults(action=action)
        return known

    installs = verb("install", install)
    installs.add_argument("--token-stdin", action="store_true", required=True)
    installs.add_argument("--allow-collaborator", action=argparse.BooleanOptionalAction, default=True)
    add_install_options(installs, kind)
    verb("verify", verify).add_argument("--no-probe", action="store_true")
    verb("uninstall", uninstall)
    verb("attach", show)
    verb("view", show)
    models = verb("model", model)
    models.add_argument("name", nargs="?")
    models.add_argument("--set")
    models.add_argument("--confirm", action="store_true")
    if kind == "claude":
        accounts = verb("account", account)
        for option in "--start", "--code", "--cancel":
            accounts.add_argument(option, action="store_true")

    options = parser.parse_args()
    try:
        sys.exit(options.action(Agent(options.agent, kind), options))
    except (OSError, ValueError, subprocess.SubprocessError) as error:
        say(json.dumps({"detail": str(error)}) if options.action is account else f"error: {error}")
        sys.exit(1)


def claude():
    run("claude")


def codex():
    run("codex")
