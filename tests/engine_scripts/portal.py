"""portal.py ANSWER FILE COMMAND …: runs the command where the desktop's portal answers so to whoever wants a picture of the
screen, which is FILE."""

import pathlib
import subprocess
import sys
import threading

from gi.repository import Gio, GLib

answer, file, *command = sys.argv[1:]
INTERFACE = """<node><interface name="org.freedesktop.portal.Screenshot"><method name="Screenshot">
    <arg type="s"/><arg type="a{sv}"/><arg type="o" direction="out"/></method></interface></node>"""


def take(bus, sender, path, interface, method, arguments, invocation):
    name = sender[1:].replace(".", "_")
    request = f"{path}/request/{name}/{arguments[1]['handle_token']}"
    invocation.return_value(GLib.Variant("(o)", (request,)))
    results = {"uri": GLib.Variant("s", pathlib.Path(file).as_uri())} if answer == "0" else {}
    response = GLib.Variant("(ua{sv})", (int(answer), results))
    bus.emit_signal(sender, request, "org.freedesktop.portal.Request", "Response", response)


def run(*_):
    outcome.append(subprocess.run(command).returncode)
    loop.quit()


outcome = []
loop = GLib.MainLoop()
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
interface = Gio.DBusNodeInfo.new_for_xml(INTERFACE).interfaces[0]
bus.register_object("/org/freedesktop/portal/desktop", interface, take)
start = threading.Thread(target=run).start
Gio.bus_own_name_on_connection(bus, "org.freedesktop.portal.Desktop", Gio.BusNameOwnerFlags.NONE, lambda *_: start())
loop.run()
sys.exit(outcome[0])
