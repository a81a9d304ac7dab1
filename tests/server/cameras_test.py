"""A loaded volume is in view, or seen as it was when it was saved."""

import pathlib
import sys
import tempfile

from volumes import numbers, value
from zemtal_server import Server, check

WIDTH, HEIGHT, DEPTH = 6, 8, 4


def camera(line):
    return numbers(line, *(f"$root.view.Main.cam.{vector}.{axis}" for vector in ("pos", "dir") for axis in "xyz"))


def main():
    with Server(sys.argv[1]) as server, tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        (folder / "new.3d32").write_bytes(f"3D32\n{WIDTH} {HEIGHT} {DEPTH}\n\n".encode() + bytes(4 * 6 * 8 * 4))
        line = server.line()

        def run(command):
            answer = line.command(command)
            check(answer[0].startswith("30"), f"{command}: {answer}")

        in_front = [WIDTH / 2, -HEIGHT / 2, DEPTH / 2, 0, 1, 0]
        run(f"LOAD {folder}/new.3d32")
        check(camera(line) == in_front, f"{camera(line)}")

        chosen = [10, 20, 30, 0, 0, 1]
        for field, number in zip(("pos.x", "pos.y", "pos.z", "dir.x", "dir.y", "dir.z"), chosen):
            value(line, f"$root.view.Main.cam.{field}={float(number)}")
        run(f"MERGE {folder}/new.3d32")
        check(camera(line) == chosen, "the data changes, not how it is looked at")
        value(line, "$root.view.Main.zoom=20.0")
        run(f"SAVE {folder}/seen.3d32")
        run(f"LOAD {folder}/new.3d32")
        check(camera(line) == in_front, f"{camera(line)}")
        run(f"LOAD {folder}/seen.3d32")
        check(camera(line) + numbers(line, "$root.view.Main.zoom") == chosen + [20], f"{camera(line)}")


main()
