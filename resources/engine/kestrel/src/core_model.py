"""Writes the model that the user has chosen for the core to where its coding CLI reads it at its start, and to
WORKSPACE/state/model-switch.json. Part of scripts/switch-model.sh, which lists the exit codes.
"""

import json
import re
import sys
import tomllib
from datetime import datetime, timezone
from pathlib import Path

from src.kestrel_config import core_runtime, find_core_config_dir, read_json, replace_file, resolve_workspace


def write_json(path, value):
    replace_file(path, json.dumps(value, indent=2, sort_keys=True) + "\n")


def set_claude_model(home, model):
    settings = read_json(home / "settings.json") or {}
    settings.pop("model", None)
    if model != "default":
        settings["model"] = model
    write_json(home / "settings.json", settings)


def set_codex_model(home, model):
    """Changes one line: the rest may hold comments."""
    path = home / "config.toml"
    old = path.read_text() if path.exists() else ""
    top = re.split(r"(?m)^\s*\[", old, maxsplit=1)[0]  # what stands before the first table
    new = f'model = "{model}"\n' + re.sub(r"(?m)^\s*model\s*=.*\n?", "", top) + old[len(top) :]
    if tomllib.loads(new) != tomllib.loads(old) | {"model": model}:
        sys.exit(f"{path} sets its model in a way that cannot be changed here")
    replace_file(path, new)


def main(model):
    if not re.fullmatch(r"[A-Za-z0-9][A-Za-z0-9._-]*(\[1m\])?", model) or model == "default[1m]":
        sys.exit(2)
    try:
        runtime = core_runtime()
        home = Path(find_core_config_dir(type_=runtime)["value"])
    except (OSError, ValueError, KeyError, TypeError):
        sys.exit(4)
    (set_codex_model if runtime == "codex" else set_claude_model)(home, model)
    now = datetime.now(timezone.utc).isoformat(timespec="milliseconds")
    write_json(
        resolve_workspace() / "state/model-switch.json",
        {"model": model, "runtime": runtime, "status": "pending", "ts": now},
    )


main(sys.argv[1])
