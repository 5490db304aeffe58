"""Bounded provider diagnostics. No model-selected command, arguments or shell."""

import os
import shutil
import subprocess
import tempfile
import time
from pathlib import Path

STATUS = {"claude": ["auth", "status"], "codex": ["login", "status"]}


def run(command, seconds, environment=None):
    """The exit code and the last of the output; no code when it took too long."""
    try:
        done = subprocess.run(
            command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=seconds, env=environment
        )
    except subprocess.TimeoutExpired:
        return None, ""
    except OSError as error:
        return 127, str(error)
    return done.returncode, done.stdout[-8192:].decode(errors="replace")


class Provider:
    """The core's coding CLI, as the engine's configuration tells which it is and where its settings lie."""

    def __init__(self, engine, data, redact):
        self.engine, self.data, self.redact = engine, data, redact

    def configured(self):
        code, output = run(["bash", self.engine / "kestrel/scripts/kestrel-config.sh", "core"], 15)
        lines = output.splitlines()
        if code or len(lines) < 3 or lines[0] not in STATUS:
            return None, None, dict(os.environ)
        name, variable, folder = lines[:3]
        own = self.data / "cli" / name / "bin" / name
        program = str(own) if own.exists() else shutil.which(name)
        return name, program, {**os.environ, variable: folder}

    def inspect(self):
        name, program, environment = self.configured()
        if not program:
            return {"provider": name, "status": "missing"}
        code, version = run([program, "--version"], 15, environment)
        signed_in, _ = run([program, *STATUS[name]], 20, environment)
        return {
            "provider": name,
            "status": "available" if code == 0 else "failed",
            "version": self.redact(version.strip())[:200],
            "authentication": {0: "authenticated", None: "timeout"}.get(signed_in, "signed_out"),
        }

    def test_startup(self):
        """Starts the CLI for a few seconds in a terminal of its own, and tells what it shows."""
        name, program, environment = self.configured()
        if not program:
            return {"provider": name, "status": "missing"}
        with isolated_tmux() as tmux:
            code, output = tmux("new-session", "-d", "-x", "120", "-y", "40", program, environment=environment)
            if code:
                return {"provider": name, "status": "failed", "output": self.redact(output)}
            time.sleep(5)
            code, screen = tmux("capture-pane", "-p")
            return {"provider": name, "status": "failed" if code else "running", "screen": self.redact(screen.strip())[-4000:]}

    def test_tmux(self):
        with isolated_tmux() as tmux:
            code, output = tmux("new-session", "-d", "sleep 5")
            return {"status": "failed" if code else "available", "output": self.redact(output.strip())[:400]}


class isolated_tmux:  # noqa: N801, used like a function
    """tmux with a server of its own, which goes at the end."""

    def __enter__(self):
        self.folder = tempfile.TemporaryDirectory()
        return self.ask

    def ask(self, *arguments, environment=None):
        socket = Path(self.folder.name, "tmux.sock")
        return run(["tmux", "-f", os.devnull, "-S", socket, *arguments], 10, environment)

    def __exit__(self, *_):
        self.ask("kill-server")
        self.folder.cleanup()
