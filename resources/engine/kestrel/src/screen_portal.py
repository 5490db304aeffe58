"""Writes a picture of a Wayland screen to its output. The desktop takes it, and asks its user the first time."""

import sys
from pathlib import Path
from urllib.parse import unquote, urlsplit

from gi.repository import GLib
from portal import ask

results = ask("Screenshot.Screenshot", "(sa{sv})", "", interactive=GLib.Variant("b", False))
file = Path(unquote(urlsplit(results["uri"]).path))
sys.stdout.buffer.write(file.read_bytes())
file.unlink()
