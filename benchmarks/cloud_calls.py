#!/usr/bin/env python3
"""How long the page waits for 1 MB from the cloud, alone and 32 times at once, beside a bare run of the vault's script
and then curl for each.

    cloud_calls.py PROGRAM      a quill-headless
"""
import json
import os
import pathlib
import subprocess
import sys
import tempfile
import time

TESTS = pathlib.Path(__file__).resolve().parent.parent / "tests"
SIZE = 1_000_000
BARE = """
for ((i = 0; i < $1; i++)); do
    { token=$("$ENGINE/runtime/python/bin/python3" "$ENGINE/kestrel/skills/secret-vault/secret-vault.py" get "$ENTRY")
      curl -sf -o /dev/null -H "Authorization: Bearer $token" "$BASE/api/long"; } &
done
wait
"""


def time_of(work):
    start = time.monotonic()
    work()
    return (time.monotonic() - start) * 1000


with tempfile.TemporaryDirectory(prefix="quill-") as folder:
    root = pathlib.Path(folder)
    environment = os.environ | {"HOME": folder, "TMPDIR": folder, "XDG_RUNTIME_DIR": folder, "PROGRAM": os.path.abspath(sys.argv[1])}
    port = subprocess.check_output([TESTS / "cloud/server.py", root / "cloud"], text=True).strip()
    base = f"http://127.0.0.1:{port}"
    (root / "long").write_text("x" * SIZE)
    (root / "cloud/answers.json").write_text(json.dumps({"GET /api/long": {"file": f"{root}/long"}}))
    (root / "settings.json").write_text(json.dumps({"ui_port": 0, "update_endpoints": [], "cloud_base": base}))
    entry = subprocess.check_output([TESTS / "cloud/sign_in.py", base, "token", "u1"], env=environment, text=True).strip()
    engine = root / ".local/share/tessel.wyf.app/engine"

    with subprocess.Popen([sys.argv[1], "--settings", root / "settings.json"], env=environment, text=True, bufsize=1,
                          stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as program:
        def by_us(count):
            for number in range(count):
                program.stdin.write(json.dumps({"id": number, "invoke": "cloud_fetch_get", "args": {"path": "/api/long"}}) + "\n")
            while count:
                line = program.stdout.readline()
                if line.startswith('{"id":'):
                    assert len(line) > SIZE, line
                    count -= 1

        def bare(count):
            subprocess.run(["bash", "-c", BARE, "bare", str(count)], check=True,
                           env=environment | {"ENGINE": str(engine), "ENTRY": entry, "BASE": base})

        while not (engine / "kestrel/skills/secret-vault/secret-vault.py").exists():
            time.sleep(0.1)
        for count in (1, 32):
            times = [(time_of(lambda: by_us(count)), time_of(lambda: bare(count))) for _ in range(10)]
            ours, others = map(min, zip(*times))  # others are at work, too
            print(f"{count} at once: quill {ours:.0f} ms, vault and curl {others:.0f} ms, {ours / others:.2f} times")
        program.stdin.close()
