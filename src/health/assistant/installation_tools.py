"""Opt-in, reversible repair of a stale npm Codex launcher that hides a newer Codex on the PATH."""

import json
import os
import re
from pathlib import Path

from provider_tools import run


def version_of(program):
    code, output = run([program, "--version"], 10)
    found = re.search(r"\d+(?:\.\d+)+", output) if code == 0 else None
    return [int(part) for part in found[0].split(".")] if found else None


class Installations:
    """`note` remembers the one launcher that was moved aside."""

    def __init__(self, note):
        self.note = note

    def find(self):
        """Those on the PATH, the one that counts first."""
        folders = dict.fromkeys(filter(None, os.environ.get("PATH", "").split(":")))
        paths = [Path(folder, "codex") for folder in folders]
        return [path for path in paths if path.is_file() and os.access(path, os.X_OK)]

    def describe(self, path):
        version = version_of(path)
        return {
            "path": str(path).replace(str(Path.home()), "~"),
            "version": ".".join(map(str, version)) if version else "unknown",
            "source": "npm" if "node_modules" in os.path.realpath(path) else "other",
        }

    def inspect(self):
        return {"installations": [self.describe(path) for path in self.find()], "undo_available": self.note.exists()}

    def repair(self):
        first, *others = self.find() or [None]
        if not first or "node_modules" not in os.path.realpath(first):
            return {"status": "no_action", "reason": "The selected Codex does not come from npm"}
        old = version_of(first)
        if not any((version_of(other) or []) > (old or []) for other in others):
            return {"status": "no_action", "reason": "No newer Codex is hidden"}
        backup = first.with_name(f"codex.before-recovery-{os.getpid()}")
        if self.note.exists() or os.path.lexists(backup):
            return {"status": "blocked", "reason": "An earlier repair must be undone first"}
        self.note.write_text(json.dumps({"path": str(first), "backup": str(backup)}))  # before anything moves
        try:
            first.rename(backup)
        except OSError as error:
            self.note.unlink()
            return {"status": "failed", "reason": error.strerror}
        return {"status": "repaired", **self.inspect()}

    def undo(self):
        try:
            moved = json.loads(self.note.read_text())
        except (OSError, ValueError):
            return {"status": "no_action", "reason": "Nothing to undo"}
        if os.path.lexists(moved["path"]) or not os.path.lexists(moved["backup"]):
            return {"status": "blocked", "reason": "The launcher has changed since"}
        os.rename(moved["backup"], moved["path"])
        self.note.unlink()
        return {"status": "restored", **self.inspect()}
