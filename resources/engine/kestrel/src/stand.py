"""Whom the agent stands for in chats: the agent that is enrolled on the active lane, and a channel for each lane."""

import json

from src.kestrel_config import read_object
from src.lanes import CHANNELS, read_lanes, read_text, server_of

relays, parked = read_lanes()
state = read_object(CHANNELS / "wayfarer/connect-state.json")
active = read_text(CHANNELS / "active-gateway-lane").strip()


def agent_of(lane):
    return state.get(f"lane_agent_{lane}") or (state.get("agent_id") if lane == "primary" else None)


def describe(lane, relay):
    agent = agent_of(lane)
    status = "parked" if lane in parked else "active" if agent else "configured_unverified"
    return {
        "provider": "matrix",
        "stand_id": agent,
        "status": status,
        "identity": {"id": agent},
        "display": {"name": server_of(relay)},
        "evidence": {"subject_evidence": "enrolled" if agent else None},
    }


print(
    json.dumps(
        {
            "stand": {"stand_id": agent_of(active if active in relays else "primary")},
            "channels": [describe(lane, relay) for lane, relay in relays.items() if relay],
        }
    )
)
