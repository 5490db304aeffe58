"""Keeps named secrets in the user's data folder, each in a file that only the user may read.

    secret-vault.py list | get NAME | set NAME | delete NAME        (set reads the value from its standard input)
"""

import os
import re
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).absolute().parents[2]))
from src.kestrel_config import data_dir  # noqa: E402

VAULT = data_dir() / "vault"


def list_names():
    names = sorted(path.name for path in VAULT.iterdir() if not path.name.startswith(".")) if VAULT.exists() else []
    print("\n".join(names) or "(no keys stored)")


def get(path):
    sys.stdout.buffer.write(path.read_bytes() + b"\n")


def set_value(path):
    value = sys.stdin.buffer.read()
    if not value:
        sys.exit("refusing to store an empty value")
    VAULT.mkdir(mode=0o700, parents=True, exist_ok=True)
    beside = VAULT / f".{path.name}.{os.getpid()}"
    try:
        with os.fdopen(os.open(beside, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "wb") as file:
            file.write(value)
            file.flush()
            os.fsync(file.fileno())
        beside.replace(path)
    finally:
        beside.unlink(missing_ok=True)


def remove_leftovers(path):
    """What a killed script was about to store."""
    for beside in VAULT.glob(f".{path.name}.*"):
        if not Path("/proc", beside.suffix[1:]).exists():
            beside.unlink(missing_ok=True)


def main(verb="", name="", *_):
    if verb == "list":
        return list_names()
    actions = {"get": get, "set": set_value, "delete": Path.unlink}
    if verb not in actions:
        sys.exit(f"unknown subcommand '{verb}'\n{__doc__}")
    if not re.fullmatch(r"[A-Za-z_][A-Za-z0-9_]*", name, re.ASCII):
        sys.exit(f"invalid key '{name}'")
    try:
        remove_leftovers(VAULT / name)
        actions[verb](VAULT / name)
    except FileNotFoundError:
        sys.exit(f"{name} not found in Keychain")
    except OSError as error:
        sys.exit(error.strerror)


main(*sys.argv[1:])
