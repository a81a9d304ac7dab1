"""Writes small DICOM pictures, uncompressed and little-endian; the DICOM library's own tools make the other
forms of them."""

import struct

TEXTS = {"0008,0016": "UI", "0008,0018": "UI", "0008,0060": "CS", "0008,103e": "LO", "0010,0010": "PN",
         "0010,0020": "LO", "0018,0050": "DS", "0018,1060": "DS", "0020,000d": "UI", "0020,000e": "UI",
         "0020,0013": "IS", "0020,0032": "DS", "0020,0037": "DS", "0028,0004": "CS", "0028,0008": "IS",
         "0028,0030": "DS", "0028,1052": "DS", "0028,1053": "DS", "0054,1300": "DS"}
EXPLICIT_LITTLE_ENDIAN = "1.2.840.10008.1.2.1"
SECONDARY_CAPTURE = "1.2.840.10008.5.1.4.1.1.7"


def element(tag, kind, data):
    group, number = (int(part, 16) for part in tag.split(","))
    if len(data) % 2:
        data += b"\0" if kind == "UI" else b" "
    length = struct.pack("<2xI" if kind in ("OB", "OW", "SQ") else "<H", len(data))
    return struct.pack("<HH2s", group, number, kind.encode()) + length + data


def text(value):
    values = value if isinstance(value, (list, tuple)) else [value]
    return "\\".join(f"{v:.10g}" if isinstance(v, float) else str(v) for v in values).encode()


def sequence(tag, *items):
    """Each item is a list of elements, in the order of their tags."""
    content = b"".join(struct.pack("<HHI", 0xFFFE, 0xE000, len(b"".join(item))) + b"".join(item) for item in items)
    return element(tag, "SQ", content)


def numbers(tag, *values):
    return element(tag, "DS", text([float(value) for value in values]))


def write(path, pixels, width, height, instance, signed=False, bits=16, further=None, **attributes):
    """`pixels` are rows from the top, frame after frame; `attributes` are named like g0020_0032. `further` holds
    whole elements by their tags."""
    values = {"0008,0016": SECONDARY_CAPTURE, "0008,0018": f"1.2.3.{instance}", "0020,000d": "1.2.1",
              "0020,000e": "1.2.2", "0028,0004": "MONOCHROME2"}
    values |= {name[1:].replace("_", ","): value for name, value in attributes.items()}
    numbers = {"0028,0002": 1, "0028,0010": height, "0028,0011": width, "0028,0100": 16, "0028,0101": bits,
               "0028,0102": bits - 1, "0028,0103": int(signed)}
    elements = {tag: element(tag, TEXTS[tag], text(value)) for tag, value in values.items()}
    elements |= {tag: element(tag, "US", struct.pack("<H", number)) for tag, number in numbers.items()}
    wide = bits > 16
    if wide:
        elements["0028,0100"] = element("0028,0100", "US", struct.pack("<H", 32))
    mask = (1 << bits) - 1
    data = struct.pack(f"<{len(pixels)}{'I' if wide else 'H'}", *(pixel & mask for pixel in pixels))
    elements |= further or {}
    elements["7fe0,0010"] = element("7fe0,0010", "OW", data)

    meta = element("0002,0001", "OB", b"\0\1") + element("0002,0002", "UI", SECONDARY_CAPTURE.encode())
    meta += element("0002,0003", "UI", text(values["0008,0018"]))
    meta += element("0002,0010", "UI", EXPLICIT_LITTLE_ENDIAN.encode())
    meta += element("0002,0012", "UI", b"1.2.4")
    with open(path, "wb") as file:
        file.write(bytes(128) + b"DICM" + element("0002,0000", "UL", struct.pack("<I", len(meta))) + meta)
        file.write(b"".join(elements[tag] for tag in sorted(elements)))
