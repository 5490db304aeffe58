"""screen_cast.py TOKEN: films a Wayland screen, for a desktop that flashes with every screenshot. For each line of its input
it writes a picture of now, as a PNG file behind its length; it ends with its input. The desktop asks its user once, and
knows him again by what it has given us to keep in the file TOKEN.

Exit code 3: this computer lacks what it takes.
"""

import sys
import zlib
from pathlib import Path

import gi
from service import write_private

try:
    gi.require_version("Gst", "1.0")
    from gi.repository import Gst

    Gst.init(None)
except (ValueError, ImportError):
    sys.exit(3)
if not Gst.ElementFactory.find("pipewiresrc"):
    sys.exit(3)

from gi.repository import GLib  # noqa: E402
from portal import NAME, PLACE, ask, bus  # noqa: E402

TOKEN = Path(sys.argv[1])
MONITOR, WITH_CURSOR, UNTIL_REVOKED = 1, 2, 2


def begin():
    """The film, and the session with the desktop that it lasts for."""
    number = {name: GLib.Variant("u", value) for name, value in (("types", MONITOR), ("cursor_mode", WITH_CURSOR))}
    session = ask("ScreenCast.CreateSession", "(a{sv})", session_handle_token=GLib.Variant("s", "quill"))["session_handle"]
    known = {"restore_token": GLib.Variant("s", TOKEN.read_text())} if TOKEN.exists() else {}
    ask("ScreenCast.SelectSources", "(oa{sv})", session, **number, persist_mode=GLib.Variant("u", UNTIL_REVOKED), **known)
    started = ask("ScreenCast.Start", "(osa{sv})", session, "")
    if "restore_token" in started:
        write_private(TOKEN, started["restore_token"])
    cast = "org.freedesktop.portal.ScreenCast"
    question = GLib.Variant("(oa{sv})", (session, {}))
    _, files = bus.call_with_unix_fd_list_sync(NAME, PLACE, cast, "OpenPipeWireRemote", question, None, 0, -1, None, None)
    source = f"pipewiresrc fd={files.get(0)} path={started['streams'][0][0]}"
    film = Gst.parse_launch(f"{source} ! video/x-raw,format=BGRx ! appsink name=pictures max-buffers=1 drop=true sync=false")
    film.set_state(Gst.State.PLAYING)
    return film, session


def encode(sample):
    """A PNG file."""
    about = sample.get_caps().get_structure(0)
    width, height = about.get_value("width"), about.get_value("height")
    buffer = sample.get_buffer()
    data = buffer.extract_dup(0, buffer.get_size())
    line = len(data) // height  # it may be longer than the picture is wide
    colours = bytearray(3 * width * height)
    pixels = b"".join(data[start : start + 4 * width] for start in range(0, line * height, line))
    for place in range(3):
        colours[place::3] = pixels[2 - place :: 4]
    lines = (b"\0" + colours[start : start + 3 * width] for start in range(0, len(colours), 3 * width))

    def chunk(name, content):
        return len(content).to_bytes(4, "big") + name + content + zlib.crc32(name + content).to_bytes(4, "big")

    size = width.to_bytes(4, "big") + height.to_bytes(4, "big")
    image = zlib.compress(b"".join(lines), 1)
    return b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", size + b"\x08\x02\0\0\0") + chunk(b"IDAT", image) + chunk(b"IEND", b"")


film, session = begin()
ends = []
bus.signal_subscribe(NAME, "org.freedesktop.portal.Session", "Closed", session, None, 0, lambda *end: ends.append(end))
pictures = film.get_by_name("pictures")
picture = None
for _ in sys.stdin.buffer:
    while GLib.MainContext.default().iteration(False):
        pass
    if ends:
        sys.exit("the user has ended it")
    # Nothing new comes while the screen stays as it is.
    sample = pictures.emit("try-pull-sample", 0 if picture else 5 * Gst.SECOND)
    picture = encode(sample) if sample else picture
    if not picture:
        sys.exit("no picture has come")
    sys.stdout.buffer.write(len(picture).to_bytes(4, "big") + picture)
    sys.stdout.buffer.flush()
