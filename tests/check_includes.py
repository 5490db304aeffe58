#!/usr/bin/env python3
"""Says which room of src/ includes one that stands below it. The rooms and their order stand in CMakeLists.txt."""
import pathlib
import re
import sys

root = pathlib.Path(__file__).parent.parent
house = list(dict.fromkeys(re.findall(r"^quill_room\((\w+)", (root / "CMakeLists.txt").read_text(), re.MULTILINE)))
wrong = []
checked = 0
for file in sorted((root / "src").rglob("*.?pp")):
    room = file.relative_to(root / "src").parts[0]
    if room not in house:  # main programs
        continue
    for number, line in enumerate(file.read_text().splitlines(), 1):
        included = re.match(r'#include "(\w+)/', line)
        if included and included[1] in house:
            checked += 1
            if house.index(included[1]) > house.index(room):
                wrong.append(f"{file.relative_to(root)}:{number}: {room}/ may not include {included[1]}/")
print("\n".join(wrong) or f"{checked} includes point the right way")
sys.exit(bool(wrong) or not checked)
