#!/usr/bin/env python3
"""pack_agents.py SOURCE FOLDER: packs the program of the agents on this computer as a Python wheel, with its digest beside
it. The same source gives the same bytes.
"""

import base64
import hashlib
import re
import sys
import zipfile
from pathlib import Path

source, folder = map(Path, sys.argv[1:])
version = re.search('__version__ = "(.*)"', (source / "__init__.py").read_text())[1]
about = f"wyf_bunting-{version}.dist-info"
scripts = {"claude": "commands:claude", "codex": "commands:codex", "antigravity": "adapters.antigravity.cli:main"}
entries = "".join(f"wyf-bunting-{name}-local = wyf_bunting.{place}\n" for name, place in scripts.items())
files = {f"{source.name}/{path.relative_to(source)}": path.read_bytes() for path in sorted(source.rglob("*.py"))}
files[f"{about}/METADATA"] = f"Metadata-Version: 2.1\nName: wyf-bunting\nVersion: {version}\n".encode()
files[f"{about}/WHEEL"] = b"Wheel-Version: 1.0\nGenerator: quill\nRoot-Is-Purelib: true\nTag: py3-none-any\n"
files[f"{about}/entry_points.txt"] = f"[console_scripts]\n{entries}".encode()


def digest(content):
    return base64.urlsafe_b64encode(hashlib.sha256(content).digest()).rstrip(b"=").decode()


record = "".join(f"{name},sha256={digest(content)},{len(content)}\n" for name, content in files.items())
files[f"{about}/RECORD"] = f"{record}{about}/RECORD,,\n".encode()

folder.mkdir(parents=True, exist_ok=True)
wheel = folder / f"wyf_bunting-{version}-py3-none-any.whl"
with zipfile.ZipFile(wheel, "w") as archive:
    for name, content in files.items():
        member = zipfile.ZipInfo(name)  # of 1980
        member.external_attr = 0o644 << 16
        archive.writestr(member, content, zipfile.ZIP_DEFLATED)
wheel.with_name(wheel.name + ".sha256").write_text(hashlib.sha256(wheel.read_bytes()).hexdigest() + "\n")
