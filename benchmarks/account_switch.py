#!/usr/bin/env python3
"""How long an agent's change to another account takes, beside the short answer of Claude Code that is part of it.

    account_switch.py PROGRAM [STORE]

PROGRAM is a quill-headless. STORE holds the Claude Code that quill has installed; without one there is nothing to
measure.
"""
import json
import os
import pathlib
import shutil
import statistics
import subprocess
import sys
import tempfile
import time

TESTS = pathlib.Path(__file__).resolve().parent.parent / "tests"
store = pathlib.Path(sys.argv[2] if len(sys.argv) > 2 else pathlib.Path.home() / ".local/share/tessel.wyf.app/cli/claude")
if not (store / "bin/claude").exists():
    print(f"not measured: no Claude Code in {store}; quill installs it when it sets up an agent")
    sys.exit()


def sign_in(folder, name):
    tokens = {"accessToken": f"{name}-1", "refreshToken": "r", "expiresAt": (int(time.time()) + 86400) * 1000,
              "scopes": ["user:inference", "user:profile"]}
    (folder / ".credentials.json").write_text(json.dumps({"claudeAiOauth": tokens}))
    (folder / ".claude.json").write_text(json.dumps(
        {"hasCompletedOnboarding": True, "theme": "dark", "oauthAccount": {"emailAddress": f"{name}@example.org"}}))


with tempfile.TemporaryDirectory(prefix="quill-") as folder:
    root = pathlib.Path(folder)
    data = root / ".local/share/tessel.wyf.app"
    shutil.copytree(store, data / "cli/claude", symlinks=True)
    (data / "agent-activation.json").write_text('{"activated":false}')  # the engine has no part in it
    port = subprocess.check_output([TESTS / "cloud/server.py", root / "maker"], text=True).strip()
    base = f"http://127.0.0.1:{port}"
    (root / "settings.json").write_text(json.dumps({"ui_port": 0, "update_endpoints": [], "usage_hosts": {"claude": base}}))
    environment = {"HOME": folder, "TMPDIR": folder, "XDG_RUNTIME_DIR": folder, "PATH": os.environ["PATH"],
                   "ANTHROPIC_BASE_URL": base}
    alone = root / "alone"
    alone.mkdir()
    sign_in(alone, "ann")

    with subprocess.Popen([sys.argv[1], "--settings", root / "settings.json"], env=environment, text=True, bufsize=1,
                          stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as program:
        def invoke(command, **arguments):
            about = {"agentId": "@a:b", "runtime": "claude"}
            program.stdin.write(json.dumps({"id": 1, "invoke": command, "args": about | arguments}) + "\n")
            while True:
                line = program.stdout.readline()
                if line.startswith('{"id":'):
                    return json.loads(line)["result"]

        while '"ready"' not in program.stdout.readline():
            pass
        invoke("agent_account_saved")
        home = next((data / "bunting/agents").glob("*/claude-config"))
        accounts = []
        for count, name in enumerate(("ann", "bob"), 1):
            sign_in(home, name)
            while len(accounts) < count:
                accounts = [account["id"] for account in invoke("agent_account_saved")]

        def change(account):
            for marker in data.glob("accounts/claude-local/*/*.verified"):
                marker.unlink()  # else it would not be tried again so soon
            start = time.monotonic()
            answer = invoke("agent_account_use", id=account)
            assert answer == "Switched. New conversations use this account.", answer
            return time.monotonic() - start

        def ask():
            start = time.monotonic()
            subprocess.run([data / "cli/claude/bin/claude", "-p", "Reply with OK.", "--model", "haiku", "--max-turns", "1"],
                           env=environment | {"CLAUDE_CONFIG_DIR": alone}, stdin=subprocess.DEVNULL,
                           stdout=subprocess.DEVNULL, check=True)
            return time.monotonic() - start

        times = [(change(accounts[number % 2]), ask()) for number in range(10)]
        ours, others = map(statistics.median, zip(*times))
        print(f"quill {ours * 1000:.0f} ms, Claude Code {others * 1000:.0f} ms, {ours / others:.2f} times")
        program.stdin.close()
