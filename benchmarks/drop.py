#!/usr/bin/env python3
"""How long it takes from a key press until the text that is selected lies before the agent as a task, beside xclip.

    drop.py PROGRAM      quill itself, whose small helper reads the selection
"""
import os
import pathlib
import statistics
import subprocess
import sys
import tempfile
import time

CLONE = pathlib.Path(__file__).resolve().parent.parent
TESTS = CLONE / "tests"
# Others have their screens and cores in /tmp, where the clone may lie, too.
ALONE = ["bwrap", "--uid", "0", "--gid", "0", "--unshare-user", "--unshare-net", "--unshare-pid", "--as-pid-1",
         "--die-with-parent", "--dev-bind", "/", "/", "--proc", "/proc", "--tmpfs", "/tmp", "--bind", CLONE, CLONE]
PRESSES = 30

if os.getpid() != 1:  # there, all processes are ours
    sys.exit(subprocess.call([*ALONE, sys.executable, *sys.argv]))


def milliseconds(work):
    start = time.perf_counter()
    work()
    return (time.perf_counter() - start) * 1000


with tempfile.TemporaryDirectory(prefix="quill-", ignore_cleanup_errors=True) as folder:
    root = pathlib.Path(folder)
    data = root / ".local/share/tessel.wyf.app"
    environment = {"HOME": folder, "PATH": os.environ["PATH"], "TMPDIR": folder, "TMUX_TMPDIR": folder,
                   "XDG_RUNTIME_DIR": folder, "DISPLAY": ":1"}
    subprocess.run(["bash", "-e", TESTS / "cases/drops/prepare"], env=environment | {"TESTS": str(TESTS), "DATA": str(data)},
                   check=True)
    subprocess.Popen(["dbus-run-session", sys.argv[1]], env=environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    log = root / ".local/state/Tessel/Logs/host.log"
    while not log.exists() or "agent-online" not in log.read_text():
        time.sleep(1)
    tasks = data / "workspace/tasks"

    def press(*keys):
        subprocess.run(["xdotool", *keys], env=environment, check=True, stdout=subprocess.DEVNULL)

    press("search", "--name", "^tk$", "windowactivate", "--sync")

    def count():
        return sum(1 for _ in tasks.glob("task-*.txt")) + sum(1 for _ in tasks.glob("archive/task-*.txt"))

    def drop():
        before = count()
        press("key", "alt+shift+c")
        while count() <= before:
            time.sleep(0.0002)

    drops, presses, reads = [], [], []
    for _ in range(PRESSES):
        drops.append(milliseconds(drop))
        presses.append(milliseconds(lambda: press("key", "shift")))
        reads.append(milliseconds(lambda: subprocess.run(["xclip", "-o"], env=environment, stdout=subprocess.DEVNULL)))
        time.sleep(0.1)
    drop_time, press_time, read_time = map(statistics.median, (drops, presses, reads))
    print(f"from the key to the task: {drop_time:.1f} ms, of which xdotool {press_time:.1f} ms; xclip -o: {read_time:.1f} ms")
