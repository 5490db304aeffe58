#!/usr/bin/env python3
"""What quill costs while nobody needs it: all that it and the engine do in five minutes with one idle core.

    at_rest.py PROGRAM [SECONDS]      a quill-headless, or a quill with its window open, on a screen of its own
"""
import json
import os
import pathlib
import subprocess
import sys
import tempfile
import time

CLONE = pathlib.Path(__file__).resolve().parent.parent
TESTS = CLONE / "tests"
# Others have their screens and cores in /tmp, where the clone may lie, too.
ALONE = ["bwrap", "--uid", "0", "--gid", "0", "--unshare-user", "--unshare-net", "--unshare-pid", "--as-pid-1",
         "--die-with-parent", "--dev-bind", "/", "/", "--proc", "/proc", "--tmpfs", "/tmp", "--bind", CLONE, CLONE]
WINDOW = ["dbus-run-session", "--", "xvfb-run", "-a", "-s", "-screen 0 1280x1024x24"]

if os.getpid() != 1:  # there, all processes are ours
    sys.exit(subprocess.call([*ALONE, sys.executable, *sys.argv]))


def spent():
    """Seconds of processor time so far, also by processes that have ended, and how many have been started."""
    while os.waitid(os.P_ALL, 0, os.WEXITED | os.WNOHANG):
        pass
    ticks = 0
    for stat in pathlib.Path("/proc").glob("[0-9]*/stat"):
        ticks += sum(map(int, stat.read_text().rpartition(")")[2].split()[11:15]))
    return ticks / os.sysconf("SC_CLK_TCK"), int(pathlib.Path("/proc/loadavg").read_text().split()[-1])


with tempfile.TemporaryDirectory(prefix="quill-", ignore_cleanup_errors=True) as folder:
    root = pathlib.Path(folder)
    data = root / ".local/share/tessel.wyf.app"
    environment = {"HOME": folder, "PATH": os.environ["PATH"], "TMPDIR": folder, "TMUX_TMPDIR": folder, "XDG_RUNTIME_DIR": folder}
    (root / "settings.json").write_text(json.dumps({"ui_port": 0, "update_endpoints": [], "shared_tmux_socket": f"{folder}/shared"}))
    subprocess.run([TESTS / "engine_scripts/stand_in_cli.sh", data, "claude"], check=True)
    has_window = pathlib.Path(sys.argv[1]).name == "quill"
    command = [*WINDOW, sys.argv[1]] if has_window else [sys.argv[1], "--settings", root / "settings.json"]
    program = subprocess.Popen(command, env=environment,
                               stdin=subprocess.PIPE, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    log = root / ".local/state/Tessel/Logs/host.log"
    while not log.exists() or "agent-online" not in log.read_text():
        time.sleep(1)
    time.sleep(30)  # until all is done that follows a start
    seconds = int(sys.argv[2]) if len(sys.argv) > 2 else 300
    before = spent()
    time.sleep(seconds)
    time_spent, processes = (after - start for after, start in zip(spent(), before))
    print(f"at rest{', with a window' * has_window}: {time_spent / seconds * 100:.2f} % of a core, {processes / seconds * 60:.0f} processes and threads a minute")
