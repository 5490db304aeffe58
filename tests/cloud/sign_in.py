#!/usr/bin/env python3
"""Signs somebody in to a cloud without a browser: stores a session in the engine's vault, as the program would.

    sign_in.py BASE TOKEN USER_ID        PROGRAM, a quill-headless, says where the engine is, HOME where the vault

It prints the name of the token's entry in the vault.
"""
import os
import pathlib
import re
import subprocess
import sys

vault = pathlib.Path(os.environ["PROGRAM"]).parent / "resources/engine/kestrel/skills/secret-vault/secret-vault.py"


def entry(name, base):
    digits = 0xCBF29CE484222325
    for byte in base.encode():
        digits = (digits ^ byte) * 0x100000001B3 % 2**64
    return f"{name}_{re.sub('[^A-Z0-9]', '_', base.upper())}_{digits:016X}"


base, token, user_id = sys.argv[1:]
for name, value in (("WYF_CLOUD_USER_ID", user_id), ("WYF_CLOUD_TOKEN", token)):
    # -B: the engine is copied as it lies there, and must hold nothing compiled.
    subprocess.run([sys.executable, "-B", vault, "set", entry(name, base)], input=value.encode(), check=True)
print(entry(name, base))
