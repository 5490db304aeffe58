"""What the engine's Python services share."""

import fcntl
import os
import sys
from contextlib import suppress


def tell(line):
    with suppress(OSError):  # the disk may be full
        print(line, flush=True)


def write_private(path, text):
    """Replaces a file as a whole; only its owner may read it."""
    beside = path.with_name(path.name + ".new")
    with os.fdopen(os.open(beside, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "w") as file:
        file.write(text)
    beside.replace(path)


def become_the_only_one(path):
    """Keep what it returns: the lock on the pid file, which the system takes back when its holder dies, however it dies."""
    file = open(path, "a")
    try:
        fcntl.flock(file, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        sys.exit("another one is running")
    file.truncate(0)
    print(os.getpid(), file=file, flush=True)
    return file
