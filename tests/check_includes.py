#!/usr/bin/env python3
"""Says which folder of src/ includes one that stands below it."""
import pathlib
import re
import sys

HOUSE = ["common", "platform", "net", "state", "shell", "commands", "logging", "engine", "runtimes", "accounts", "voice",
         "cloud", "mcp", "chat", "terminal", "health", "supervision", "app"]

source = pathlib.Path(__file__).parent.parent / "src"
wrong = []
checked = 0
for file in sorted(source.rglob("*.?pp")):
    folder = file.relative_to(source).parts[0]
    if folder not in HOUSE:  # main programs
        continue
    for number, line in enumerate(file.read_text().splitlines(), 1):
        included = re.match(r'#include "(\w+)/', line)
        if included:
            checked += 1
            if HOUSE.index(included[1]) > HOUSE.index(folder):
                wrong.append(f"{file.relative_to(source.parent)}:{number}: {folder}/ may not include {included[1]}/")
print("\n".join(wrong) or f"{checked} includes point the right way")
sys.exit(bool(wrong) or not checked)
