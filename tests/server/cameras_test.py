"""A loaded volume is in view, or seen as it was when it was saved."""

import pathlib
import struct
import sys
import tempfile

from volumes import numbers, value
from zemtal_server import Server, check

WIDTH, HEIGHT, DEPTH = 6, 8, 4


def camera(line):
    return numbers(line, *(f"$root.view.Main.cam.{vector}.{axis}" for vector in ("pos", "dir") for axis in "xyz"))


def nifti(*signs):
    """Voxels whose axes run to the right, to the front and up, or the other way where a sign is negative."""
    header = bytearray(352)
    for offset, form, values in ((0, "i", [348]), (40, "8h", [3, WIDTH, HEIGHT, DEPTH, 1, 1, 1, 1]), (70, "2h", [2, 8]),
                                 (76, "4f", [1, 1, 1, 1]), (108, "f", [352]), (254, "h", [1]),
                                 (280, "12f", [signs[0], 0, 0, 0, 0, signs[1], 0, 0, 0, 0, signs[2], 0]),
                                 (344, "4s", [b"n+1\0"])):
        struct.pack_into("<" + form, header, offset, *values)
    return bytes(header) + bytes(WIDTH * HEIGHT * DEPTH)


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

        # Atlases are stored in any order of voxels.
        for signs in ((1, 1, 1), (-1, 1, 1), (1, -1, -1)):
            (folder / "atlas.nii").write_bytes(nifti(*signs))
            run(f"LOAD {folder}/atlas.nii")
            down = numbers(line, *(f"$root.view.Main.cam.down.{axis}" for axis in "xyz"))
            check(down == [0, 0, -1], f"{signs}: {down}")


main()
