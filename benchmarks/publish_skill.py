#!/usr/bin/env python3
"""How long it takes to publish a skill of 5,000 files and 44 MB, beside tar, gzip and curl for the same files.

    publish_skill.py PROGRAM      a quill-headless
"""
import json
import os
import pathlib
import random
import subprocess
import sys
import tempfile
import time

TESTS = pathlib.Path(__file__).resolve().parent.parent / "tests"
BARE = """
tar -C "$1" -c . | gzip -6 | curl -sf -o /dev/null -H 'Authorization: Bearer cloud-token' -F metadata='{}' \
    -F 'tarball=@-;filename=bare.tar.gz;type=application/gzip' "$2/api/brightwork/skills/upload"
"""

with tempfile.TemporaryDirectory(prefix="quill-") as folder:
    root = pathlib.Path(folder)
    environment = os.environ | {"HOME": folder, "TMPDIR": folder, "XDG_RUNTIME_DIR": folder}
    port = subprocess.check_output([TESTS / "cloud/server.py", root / "cloud"], text=True).strip()
    base = f"http://127.0.0.1:{port}"
    (root / "settings.json").write_text(json.dumps({"ui_port": 0, "update_endpoints": [], "cloud_base": base}))
    data = root / ".local/share/tessel.wyf.app"
    skill = data / "workspace/.claude-kestrel/skills/large"
    words = (TESTS / "cloud/server.py").read_text().split()
    for number in range(5000):
        file = skill / str(number % 50) / f"{number}.md"
        file.parent.mkdir(parents=True, exist_ok=True)
        file.write_text(" ".join(random.choices(words, k=2000))[:8800])
    (skill / "SKILL.md").write_text("# Large\n")

    with subprocess.Popen([sys.argv[1], "--settings", root / "settings.json"], env=environment, text=True, bufsize=1,
                          stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as program:
        def call(command, **arguments):
            program.stdin.write(json.dumps({"id": 1, "invoke": command, "args": arguments}) + "\n")
            while not (line := program.stdout.readline()).startswith('{"id":'):
                pass
            return json.loads(line)

        while not (data / "engine/build-id.txt").exists():
            time.sleep(0.1)
        assert "result" in call("cloud_login_mint", clerkJwt="j")

        def by_us():
            answer = call("publish_local_skill", skillId="large")
            assert "result" in answer, answer

        def bare():
            subprocess.run(["bash", "-o", "pipefail", "-c", BARE, "bare", skill, base], check=True)

        def time_of(work):
            start = time.monotonic()
            work()
            return (time.monotonic() - start) * 1000

        ours, others = map(min, zip(*[(time_of(by_us), time_of(bare)) for _ in range(5)]))  # others are at work, too
        print(f"quill {ours:.0f} ms, tar, gzip and curl {others:.0f} ms, {ours / others:.2f} times")
        program.stdin.close()
