#!/usr/bin/env python3
"""How long an update of 300 MB takes until its signature is checked, and how much memory, beside curl and then minisign.

    update.py PROGRAM      a quill-headless
"""
import json
import os
import pathlib
import socket
import subprocess
import sys
import tempfile
import time

TESTS = pathlib.Path(__file__).resolve().parent.parent / "tests"


def peak_memory(process):
    status = pathlib.Path(f"/proc/{process.pid}/status").read_text()
    return int(status.split("VmHWM:")[1].split()[0]) / 1024


def measure_program(root, environment):
    with subprocess.Popen([root / "usr/bin/quill", "--settings", root / "settings.json"], env=environment, text=True, bufsize=1,
                          stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as program:
        def wait_for(condition):
            while not condition(json.loads(program.stdout.readline())):
                pass

        def invoke(name):
            program.stdin.write(json.dumps({"id": name, "invoke": name}) + "\n")

        wait_for(lambda line: line.get("event") == "app-update-state")  # it has looked by itself
        invoke("app_update_check")
        wait_for(lambda line: line.get("id") == "app_update_check")
        memory = peak_memory(program)
        start = time.monotonic()
        invoke("app_update_install")
        wait_for(lambda line: line.get("payload") == {"status": "downloading", "version": "2.0.0", "percent": 100})
        print(f"quill: {time.monotonic() - start:.2f} s, {peak_memory(program) - memory:.1f} MB more memory")
        program.stdin.close()  # quits, and ends the engine


def measure_others(root, port):
    start = time.monotonic()
    subprocess.run(["curl", "-s", "-o", root / "copy.deb", f"http://127.0.0.1:{port}/quill.deb"], check=True)
    subprocess.run(["minisign", "-Vq", "-p", root / "key.pub", "-x", root / "quill.deb.minisig", "-m", root / "copy.deb"], check=True)
    print(f"curl and minisign: {time.monotonic() - start:.2f} s")


with tempfile.TemporaryDirectory(prefix="quill-") as folder, socket.create_server(("127.0.0.1", 0)) as free:
    root = pathlib.Path(folder)
    port = free.getsockname()[1]
    free.close()
    (root / "home").mkdir()
    settings = {"ui_port": 0, "update_endpoints": [f"http://127.0.0.1:{port}/latest.json"]}
    (root / "settings.json").write_text(json.dumps(settings))
    (root / "next").mkdir()
    with open(root / "next/filling", "wb") as filling:
        for _ in range(300):
            filling.write(os.urandom(1 << 20))
    environment = os.environ | {"HOME": f"{root}/home", "TMPDIR": folder, "XDG_RUNTIME_DIR": folder, "TESTS": str(TESTS),
                                "PROGRAM": os.path.abspath(sys.argv[1]), "PORT1": str(port)}
    subprocess.run(["bash", "-e", TESTS / "cases/updates/prepare"], env=environment, check=True)
    (root / "cloud/answers.later.json").rename(root / "cloud/answers.json")
    for _ in range(3):
        measure_others(root, port)
        measure_program(root, environment)
