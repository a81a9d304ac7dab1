"""Small volumes, and what a test sees of the current one."""

import struct


def nifti(size, grey):
    """A file with a voxel of 1 mm for each grey(x, y, z), x to the right, y to the front, z up."""
    header = bytearray(352)
    struct.pack_into("<i", header, 0, 348)
    struct.pack_into("<8h", header, 40, 3, size, size, size, 1, 1, 1, 1)
    struct.pack_into("<2h", header, 70, 4, 16)
    struct.pack_into("<8f", header, 76, 1, 1, 1, 1, 0, 0, 0, 0)
    struct.pack_into("<2f", header, 108, 352, 1)
    header[123] = 2  # mm
    struct.pack_into("<h", header, 254, 1)
    struct.pack_into("<12f", header, 280, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0)
    header[344:348] = b"n+1\0"
    voxels = [grey(x, y, z) for z in range(size) for y in range(size) for x in range(size)]
    return bytes(header) + struct.pack(f"<{len(voxels)}h", *voxels)


def value(line, expression):
    """An expression's value as text."""
    reply = line.command(f'CECHO ${{""+({expression})}}')
    if not reply or not reply[0].startswith("303 O.K. "):
        raise AssertionError(f"{expression}: {reply}")
    return reply[0].removeprefix("303 O.K. ")


def numbers(line, *expressions):
    return [float(value(line, expression)) for expression in expressions]


def size(line):
    return tuple(int(n) for n in numbers(line, *(f"$root.vol[current].size.{axis}" for axis in "xyz")))


def greys(line, path):
    """All grey values of the first block, in the order of the voxels."""
    reply = line.command(f"SAVEGREY {path}")
    if reply != ["301 O.K."]:
        raise AssertionError(f"SAVEGREY: {reply}")
    header, data = path.read_bytes().split(b"\n\n", 1)
    x, y, z = (int(size) for size in header.split(b"\n")[1].split())
    return list(struct.unpack(f"<{x * y * z}H", data))


def rescaled(line, path):
    """The same in the unit of the volume, such as HU."""
    factor, offset = numbers(line, *(f"$root.vol[current].meta.hu.{name}" for name in ("factor", "offset")))
    return [factor * grey + offset for grey in greys(line, path)]
