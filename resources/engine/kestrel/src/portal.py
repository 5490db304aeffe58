"""Asks a Wayland desktop for what its user may allow."""

import sys
from itertools import count

from gi.repository import Gio, GLib

NAME = "org.freedesktop.portal.Desktop"
PLACE = "/org/freedesktop/portal/desktop"

bus = Gio.bus_get_sync(Gio.BusType.SESSION)
numbers = count()


def ask(call, signature, *arguments, **options):
    """The desktop's answer, once its user has given his. `options` are the last argument of every call."""
    loop = GLib.MainLoop()
    answer = []

    def hear(*signal):
        answer.extend(signal[5].unpack())
        loop.quit()

    token = f"quill{next(numbers)}"
    request = f"{PLACE}/request/{bus.get_unique_name()[1:].replace('.', '_')}/{token}"  # where the answer will come from
    listener = bus.signal_subscribe(NAME, "org.freedesktop.portal.Request", "Response", request, None, 0, hear)
    interface, method = call.split(".")
    question = GLib.Variant(signature, (*arguments, {"handle_token": GLib.Variant("s", token), **options}))
    bus.call_sync(NAME, PLACE, f"org.freedesktop.portal.{interface}", method, question, None, 0, -1)
    loop.run()
    bus.signal_unsubscribe(listener)
    refused, results = answer
    if refused:
        sys.exit("the desktop refuses" if refused == 2 else "the user refuses")
    return results
