"""A source file includes only what stands in its own folder or in one above it in the README's table. Those that
serve tests look wherever they must."""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parent.parent
floors = re.findall(r"^\| `(\w+)/` \|", (root / "README.md").read_text(), re.MULTILINE)
assert floors.index("core") < floors.index("program"), floors
wrong = []
for number, floor in enumerate(floors):
    for path in sorted((root / floor).rglob("*.*")):
        if path.suffix not in (".cpp", ".h") or "_test" in path.name:
            continue
        for folder in re.findall(r'^#include "(\w+)/', path.read_text(), re.MULTILINE):
            if folder not in floors[:number + 1]:
                wrong.append(f"{path.relative_to(root)} includes {folder}/")
sys.exit("\n".join(wrong) or 0)
