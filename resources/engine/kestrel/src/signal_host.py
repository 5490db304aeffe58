"""Keeps the list of the agents that act in chat rooms: WORKSPACE/state/signal-host/matrixrtc-agents.json.

The program asks with files in WORKSPACE/state/control/signal-host: "rebind" takes up what the vault keeps for a room,
"teardown" lets it go. As long as nobody knows whose agent this is, nothing happens. Calls are not ours.
"""

import json
import sys
from contextlib import suppress
from pathlib import Path

sys.path.insert(0, str(Path(__file__).absolute().parents[1]))
from src.kestrel_config import data_dir, resolve_workspace  # noqa: E402
from src.service import become_the_only_one, tell, whenever_files_come, write_private  # noqa: E402

STATE = resolve_workspace() / "state"
AGENTS = STATE / "signal-host/matrixrtc-agents.json"
REQUESTS = STATE / "control/signal-host"


def read_json(path, kind):
    """Nothing, of that kind, when it can't be read."""
    with suppress(OSError, ValueError):
        value = json.loads(path.read_text())
        if isinstance(value, kind):
            return value
    return kind()


def take(path, owner):
    request = read_json(path, dict)
    key, kind = request.get("key"), request.get("kind")
    agents = [agent for agent in read_json(AGENTS, list) if agent.get("key") != key]
    if kind == "rebind":
        credential = read_json(data_dir() / "vault" / Path(request.get("vault_key", "")).name, dict)
        if credential.get("key") != key or credential.get("room_id") != request.get("room_id"):
            return tell(f"{key}: the vault keeps nothing for this room")
        known = {name: credential.get(name) for name in ("key", "room_id", "user_id", "device_id")}
        agents.append({"owner": owner, **known})
    if kind in ("rebind", "teardown"):
        AGENTS.parent.mkdir(parents=True, exist_ok=True)
        write_private(AGENTS, json.dumps(agents))
    tell(f"{key}: {kind}")


lock = become_the_only_one(STATE / "signal-host.pid")
for _ in whenever_files_come(REQUESTS, AGENTS.parent):
    owner = read_json(AGENTS.with_name("owner-profile.json"), dict).get("owner_mxid")
    for path in sorted([*REQUESTS.glob("*.taken"), *REQUESTS.glob("*.json")]) if owner else ():
        taken = path.with_suffix(".taken")  # a newer one may come meanwhile
        try:
            path.replace(taken)
            take(taken, owner)
            taken.unlink()
        except OSError as error:
            tell(f"{path.name}: {error}")
