"""Writes a picture of a Wayland screen to its output. The desktop takes it, and asks its user the first time."""

import sys
from pathlib import Path
from urllib.parse import unquote, urlsplit

from gi.repository import Gio, GLib

PORTAL = "org.freedesktop.portal.Desktop"
PLACE = "/org/freedesktop/portal/desktop"

loop = GLib.MainLoop()
answer = []


def hear(*signal):
    answer.extend(signal[5].unpack())
    loop.quit()


bus = Gio.bus_get_sync(Gio.BusType.SESSION)
sender = bus.get_unique_name()[1:].replace(".", "_")
request = f"{PLACE}/request/{sender}/quill"  # where the answer will come from
bus.signal_subscribe(PORTAL, "org.freedesktop.portal.Request", "Response", request, None, 0, hear)
options = {"handle_token": GLib.Variant("s", "quill"), "interactive": GLib.Variant("b", False)}
question = GLib.Variant("(sa{sv})", ("", options))
bus.call_sync(PORTAL, PLACE, "org.freedesktop.portal.Screenshot", "Screenshot", question, None, 0, -1)
loop.run()
refused, results = answer
if refused:
    sys.exit("the desktop refuses" if refused == 2 else "the user refuses")
file = Path(unquote(urlsplit(results["uri"]).path))
sys.stdout.buffer.write(file.read_bytes())
file.unlink()
