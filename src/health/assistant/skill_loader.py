"""Versioned cloud instructions, pinned by the caller for one conversation."""

import hashlib
import json
from contextlib import suppress
from pathlib import Path

LONGEST_DOCUMENT = 65536
LONGEST_CONTENT = 32768


def load(get, copies):
    """The instructions, their revision and where they come from. `get` gives the status and the bytes of an answer."""
    with suppress(Exception):  # whatever is wrong with the cloud's, there are ours
        status, body = get("/api/recovery/skill?toolsetVersion=1", 5, LONGEST_DOCUMENT + 1)
        document = json.loads(body) if status == 200 and len(body) <= LONGEST_DOCUMENT else {}
        content, revision = document["content"], str(document["revision"])[:64]
        if content.strip() and len(content.encode()) <= LONGEST_CONTENT:
            with suppress(OSError):  # a copy for whoever looks into a conversation later
                copies.mkdir(mode=0o700, parents=True, exist_ok=True)
                name = hashlib.sha256(revision.encode()).hexdigest()[:16]
                (copies / f"{name}.json").write_text(json.dumps(document))
            return content, revision, "cloud"
    return Path(__file__).with_name("recovery_skill.md").read_text(), "v1", "built-in"
