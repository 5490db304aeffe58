"""The program's lanes: one for each chat server, with the address of its relay and the token for it.

DATA/channels/wayfarer/.env, or WYF_DEVICE_ENV, sets up the primary lane and names the others, each with its folder below
DATA/channels. A lane may be parked; then nobody serves it.
"""

import os
import re
import shlex
from contextlib import suppress
from pathlib import Path

from src.kestrel_config import data_dir

CHANNELS = data_dir() / "channels"


def read_text(path):
    with suppress(FileNotFoundError):
        return path.read_text()
    return ""


def read_variables(path):
    """What a shell would have after it has read the file. But nothing is run, and a line that is wrong is left out."""
    values = {}
    for name, value in re.findall(r"^[ \t]*(?:export[ \t]+)?(\w+)=(.*)", read_text(path), re.MULTILINE):
        with suppress(ValueError):
            values[name] = next(iter(shlex.split(value)), "")
    return values


def relay_of(token, address=None):
    """Its address and the token for it; the address may stand before the token. None when either is missing."""
    parts = re.fullmatch(r"((?i:https?)://[^|]*)\|(.*)", token)
    address, token = address or (parts and parts[1]), parts[2] if parts else token
    return (address.rstrip("/"), token) if address and token else None


def server_of(relay):
    """With its port, if the address names one."""
    return re.split("[/?#]", relay[0].partition("://")[2])[0].rpartition("@")[2].lower()


def relay_of_lane(values):
    token = values.get("REMOTE_TASK_TOKEN") or values.get("WYF_REMOTE_TOKEN", "")
    return relay_of(token, values.get("REMOTE_TASK_URL") or values.get("WYF_REMOTE_URL"))


def read_lanes():
    """All relays by their lanes, the primary one first, and which of the lanes are parked."""
    values = read_variables(Path(os.environ.get("WYF_DEVICE_ENV") or CHANNELS / "wayfarer/.env"))
    relays = {"primary": relay_of_lane(values)}
    for name, token in values.items():
        if suffix := re.fullmatch(r"WYF_REMOTE_TOKEN_([A-Za-z0-9_]+)", name):
            folder = values.get("REMOTE_TASK_CHANNEL_DIR_" + suffix[1]) or suffix[1].lower() + "-wayfarer"
            own = read_variables(CHANNELS / folder / ".env")
            relays[suffix[1].lower()] = relay_of_lane({"WYF_REMOTE_TOKEN": token, **own})
    return relays, parked_lanes()


def parked_lanes():
    return set(re.split(r"[\s,]+", read_text(CHANNELS / "parked-sign-in-lanes")))


def active_lane():
    """The one that the user has chosen, if any."""
    return read_text(CHANNELS / "active-gateway-lane").strip()
