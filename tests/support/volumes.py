"""What a test sees of the current volume."""

import struct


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
