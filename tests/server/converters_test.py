"""The converter programs, fed with files of other programs' formats."""

import gzip
import os
import pathlib
import re
import resource
import struct
import subprocess
import sys
import tempfile
import time
import zlib

from zemtal_server import TIMEOUT, Server, check, free_port

programs = pathlib.Path(sys.argv[1]).resolve().parent
VALUES = [7 * i - 50 for i in range(24)]
SIZES = (2, 3, 4)


def run(program, path, *arguments):
    with open(path, "rb") as file:
        return subprocess.run([programs / program, *arguments], stdin=file, capture_output=True, timeout=TIMEOUT)


class Volume:
    """What a converter wrote: sizes, metadata, and the values that its rescaling leads back to."""

    def __init__(self, program, path):
        result = run(program, path)
        check(result.returncode == 0, f"{path}: {result.stderr}")
        header, data = result.stdout.split(b"\n\n", 1)
        lines = header.decode("latin-1").split("\n")
        self.sizes = tuple(int(size) for size in lines[2 if lines[0] == "nD32" else 1].split())
        self.metadata = dict(line.split(":\t") for line in lines if ":\t" in line)
        slope = float(self.metadata.get("Dicom/(0028,1053)RescaleSlope", 1))
        intercept = float(self.metadata.get("Dicom/(0028,1052)RescaleIntercept", 0))
        self.values = [(record >> 16) * slope + intercept for (record,) in struct.iter_unpack("<I", data)]

    def numbers(self, key):
        return [float(number) for number in self.metadata[key].split()]


def close(a, b, tolerance):
    return len(a) == len(b) and all(abs(x - y) <= tolerance for x, y in zip(a, b))


def nifti(code, kind, values, order="<", sizes=SIZES, slope=0.0, magic=b"n+1\0"):
    """Turned by 90 degrees: x runs to the front, y to the left, z up."""
    header = bytearray(348)
    bits = 8 * struct.calcsize("<" + kind)
    fields = [(0, "i", [348]), (40, "8h", [len(sizes), *sizes, *[1] * (7 - len(sizes))]), (70, "2h", [code, bits]),
              (76, "4f", [1, 0.5, 2, 3]), (108, "3f", [352, slope, 10]), (123, "B", [2]), (254, "h", [1]),
              (280, "12f", [0, -2, 0, 11, 0.5, 0, 0, 22, 0, 0, 3, 33]), (344, "4s", [magic])]
    for offset, form, numbers in fields:
        struct.pack_into(order + form, header, offset, *numbers)
    return bytes(header), struct.pack(f"{order}{len(values)}{kind}", *values)


def test_nifti(folder):
    for code, kind, order in ((4, "h", "<"), (4, "h", ">"), (8, "i", "<"), (16, "f", ">"), (64, "d", "<")):
        header, data = nifti(code, kind, VALUES, order, slope=0.5)
        (folder / "a.nii").write_bytes(header + bytes(4) + data)
        volume = Volume("mirel_analyze_to_3d32", folder / "a.nii")
        check(volume.sizes == SIZES, f"{volume.sizes}")
        check(volume.values == [0.5 * value + 10 for value in VALUES], f"{kind}{order}: {volume.values}")
        # World axes here run to the left, to the back and up.
        check(volume.numbers("Image/TurnMatrix") == [0, -1, 0, 1, 0, 0, 0, 0, 1], f"{volume.metadata}")
        # The file tells the middle of the first voxel, and the volume begins with its corner.
        check(volume.numbers("Image/PatientOffset") == [-11, -22, 33], f"{volume.metadata}")
        check(volume.numbers("Image/Offset") == [-12, -21.75, 31.5], f"{volume.metadata}")
        check(volume.numbers("Image/Scale") == [0.5, 2, 3], f"{volume.metadata}")
        check("Image/PatientSides" not in volume.metadata, "the file tells them")

    # Neither of the two codes, nor the older format, says where the patient lay.
    header, data = nifti(4, "h", VALUES)
    for name, changed in (("a.nii", header[:252] + bytes(4) + header[256:]), ("a.hdr", header[:344] + bytes(4))):
        (folder / name).write_bytes(changed + (bytes(4) + data if name == "a.nii" else b""))
        (folder / "a.img").write_bytes(bytes(352) + data)
        check(Volume("mirel_analyze_to_3d32", folder / name).metadata["Image/PatientSides"] == "unknown", name)

    fractions = [value / 7 for value in VALUES]
    header, data = nifti(16, "f", fractions, sizes=(2, 3, 2, 2))
    (folder / "a.nii").write_bytes(header + bytes(4) + data)
    volume = Volume("mirel_analyze_to_3d32", folder / "a.nii")
    check(volume.sizes == (2, 3, 2, 2) and close(volume.values, fractions, 0.0003), f"{volume.values}")

    header, data = nifti(4, "h", VALUES, magic=b"ni1\0")
    (folder / "pair.hdr").write_bytes(header)
    (folder / "pair.img").write_bytes(bytes(352) + data)
    check(Volume("mirel_analyze_to_3d32", folder / "pair.hdr").values == VALUES, "two files")


def test_metaimage(folder):
    header = ("ObjectType = Image\nNDims = 3\nBinaryDataByteOrderMSB = {}\nCompressedData = {}\n"
              "TransformMatrix = 0 1 0 -1 0 0 0 0 1\nOffset = 1 2 3\nElementSpacing = 0.5 0.25 2\n"
              "DimSize = 2 3 4\nElementType = MET_SHORT\nElementDataFile = {}\n")
    data = struct.pack("<24h", *VALUES)
    (folder / "one.raw").write_bytes(data)
    for slice_number in range(4):
        (folder / f"part{slice_number + 7:02}.raw").write_bytes(data[12 * slice_number:][:12])
    for form, content in ((("False", "False", "LOCAL"), data),
                          (("True", "True", "LOCAL"), zlib.compress(struct.pack(">24h", *VALUES))),
                          (("False", "False", "one.raw"), b""), (("False", "False", "part%02d.raw 7 10 1"), b"")):
        (folder / "a.mhd").write_bytes(header.format(*form).encode() + content)
        volume = Volume("mirel_itk_to_3d32", folder / "a.mhd")
        check(volume.sizes == SIZES and volume.values == VALUES, f"{form}: {volume.values}")
        check(volume.numbers("Image/TurnMatrix") == [0, 1, 0, -1, 0, 0, 0, 0, 1], f"{volume.metadata}")
        check(volume.numbers("Image/PatientOffset") == [1, 2, 3], f"{volume.metadata}")


def test_colours(folder):
    """Of four numbers the last says how opaque a voxel is: the program has no room for it."""
    for samples, code in ((3, 128), (4, 2304)):
        colours = [[10 * i, 10 * i + 1, 10 * i + 2, 77][:samples] for i in range(24)]
        header, data = nifti(code, "B", sum(colours, []))
        (folder / "a.nii").write_bytes(header + bytes(4) + data)
        (folder / "a.mha").write_bytes(b"NDims = 3\nDimSize = 2 3 4\nElementNumberOfChannels = %d\n"
                                       b"ElementType = MET_UCHAR\nElementDataFile = LOCAL\n" % samples + data)
        for program, name in (("mirel_analyze_to_3d32", "a.nii"), ("mirel_itk_to_3d32", "a.mha")):
            records = run(program, folder / name).stdout.split(b"\n\n", 1)[1]
            check(records == b"".join(bytes([0, *colour[:3]]) for colour in colours), f"{name}: {records}")


def test_loading(folder):
    """The program leaves voxels in plain files until it needs them, and has packed ones sent: the same arrives."""
    forms = {}
    for code, kind, order in ((4, "h", "<"), (512, "H", ">"), (16, "f", ">"), (2, "B", "<"), (8, "i", "<")):
        values = [abs(number) if kind in "HB" else 99 * number for number in VALUES]
        header, data = nifti(code, kind, values, order, slope=0.5)
        forms[f"{kind}.nii"] = header + bytes(4) + data
    forms["a.mha"] = (b"NDims = 3\nDimSize = 2 3 4\nElementType = MET_SHORT\nElementDataFile = LOCAL\n"
                      + struct.pack("<24h", *VALUES))
    header, data = nifti(32, "f", [1.0] * 48)
    complex_numbers, cut_short = header + bytes(4) + data, forms["h.nii"][:-1]
    with Server(programs / "zemtal") as server:
        line = server.line()
        for name, content in forms.items():
            (folder / name).write_bytes(content)
            (folder / f"{name}.gz").write_bytes(gzip.compress(content))
            saved = []
            for path in (folder / name, folder / f"{name}.gz"):
                for command in (f"LOAD -R {path}", f"SAVE {folder}/saved",
                                "CECHO x${$root.func.mirel.setvoxelnorm(1, 1, 1, 7)}", f"MERGE {path}",
                                f"SAVE {folder}/merged"):
                    check(line.command(command)[0][0] == "3", f"{command}: {line.command(command)}")
                header, records = (folder / "saved").read_bytes().split(b"\n\n", 1)
                check((folder / "merged").read_bytes().endswith(b"\n\n" + records), f"{path}: merged")
                saved.append((re.findall(b"Dicom/.*", header), records))
            check(saved[0] == saved[1], f"{name}: {saved}")
        for content, reason in ((complex_numbers, "voxels of type 32 cannot be read"),
                                (cut_short, "the file is cut short")):
            (folder / "bad.nii").write_bytes(content)
            check(line.command(f"LOAD {folder}/bad.nii")[0][:3] == "504", reason)
            log = line.reply("CECHO ${$root.func.debug.getlog(9)}")
            check(reason in log, f"{reason}: {log}")


def tiff(pages, tags=(), white=1, first_row=1):
    """Pages of 2 x 3 pixels of one or two samples with 16 bits, and further tags for the first of them."""
    data, pointer = b"II*\0" + bytes(4), 4
    for number, pixels in enumerate(pages):
        strip, samples = len(data), len(pixels) // 6
        data += struct.pack(f"<{len(pixels)}H", *pixels)
        entries = [(256, 4, 1, 2), (257, 4, 1, 3), (258, 3, samples, 16 + (16 << 16)), (259, 3, 1, 1),
                   (262, 3, 1, white), (273, 4, 1, strip), (274, 3, 1, first_row), (277, 3, 1, samples),
                   (278, 4, 1, 3), (279, 4, 1, 12 * samples)]
        for tag, kind, content in tags if number == 0 else ():
            if kind == 3:  # a single number stands in the entry itself
                entries.append((tag, kind, 1, *struct.unpack("<H", content)))
                continue
            entries.append((tag, kind, len(content) // (8 if kind == 5 else 1), len(data)))
            data += content + bytes(len(content) % 2)
        data = data[:pointer] + struct.pack("<I", len(data)) + data[pointer + 4:]
        data += struct.pack("<H", len(entries)) + b"".join(struct.pack("<HHII", *entry) for entry in sorted(entries))
        pointer = len(data)
        data += bytes(4)
    return data


def test_tiff(folder):
    pages = [[100 * page + i for i in range(6)] for page in range(4)]
    (folder / "a.tif").write_bytes(tiff(pages))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
    check(volume.sizes == (2, 3, 4) and volume.values == sum(pages, []), f"{volume.values}")

    # Others begin at the bottom, and show 0 in white.
    (folder / "a.tif").write_bytes(tiff([range(6)], white=0, first_row=4))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
    check(volume.values == [4, 5, 2, 3, 0, 1], f"{volume.values}")
    check("MONOCHROME1" in volume.metadata.values(), f"{volume.metadata}")

    # A comment says that two channels alternate.
    comment = b"images=4\nchannels=2\nslices=2\nunit=micron\nspacing=1.5\n\0"
    resolution = struct.pack("<2I", 4, 1)
    (folder / "a.tif").write_bytes(tiff(pages, [(270, 2, comment), (282, 5, resolution), (283, 5, resolution)]))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
    check(volume.sizes == (2, 3, 2, 2) and volume.values == sum((pages[i] for i in (0, 2, 1, 3)), []), "channels")
    check(volume.numbers("Image/Scale") == [0.25, 0.25, 1.5], f"{volume.metadata}")

    # Times come before channels, which change first in the file: commands and pages take the fourth axis for time.
    many = [[100 * page + i for i in range(6)] for page in range(12)]
    (folder / "a.tif").write_bytes(tiff(many, [(270, 2, b"images=12\nchannels=2\nslices=2\nframes=3\n\0")]))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
    order = [2 * (2 * time + part) + channel for channel in range(2) for time in range(3) for part in range(2)]
    check(volume.sizes == (2, 3, 2, 3, 2) and volume.values == sum((many[i] for i in order), []), f"{volume.sizes}")

    # The same in XML, with times before channels, and edges of a voxel.
    comment = (b'<?xml version="1.0"?><Image><Pixels DimensionOrder="XYTCZ" SizeX="2" SizeY="3" SizeZ="2" SizeC="2" '
               b'SizeT="3" PhysicalSizeX="0.4" PhysicalSizeY="0.4" PhysicalSizeZ="2"><TiffData/></Pixels></Image>\0')
    (folder / "a.tif").write_bytes(tiff(many, [(270, 2, comment)]))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
    order = [6 * part + 3 * channel + time for channel in range(2) for time in range(3) for part in range(2)]
    check(volume.sizes == (2, 3, 2, 3, 2) and volume.values == sum((many[i] for i in order), []), f"{volume.sizes}")
    check(volume.numbers("Image/Scale") == [0.4, 0.4, 2], f"{volume.metadata}")

    # Whatever the unit of a file is, small voxels count in micrometres and large ones in millimetres.
    quarter = struct.pack("<2I", 1, 4)
    for unit, edges, own in ((b"mm", [4, 4, 2], "mm"), (b"cm", [40, 40, 20], "mm"), (b"nm", [0.004, 0.004, 0.002], "um"),
                             (b"pixel", [4, 4, 2], "pixel")):
        comment = b"images=4\nslices=4\nunit=%s\nspacing=2\n\0" % unit
        (folder / "a.tif").write_bytes(tiff(pages, [(270, 2, comment), (282, 5, quarter), (283, 5, quarter)]))
        volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
        check(close(volume.numbers("Image/Scale"), edges, 1e-9), f"{unit}: {volume.metadata}")
        check(volume.metadata["Image/PhysicalsizeUnit"] == own, f"{unit}: {volume.metadata}")
    for size, edges in ((b'X="40" PhysicalSizeXUnit="nm" PhysicalSizeY="0.04" PhysicalSizeZ="1"', [0.04, 0.04, 1]),
                        (b'X="400" PhysicalSizeY="400" PhysicalSizeZ="1" PhysicalSizeZUnit="mm"', [0.4, 0.4, 1]),
                        (b'X="1e999" PhysicalSizeY="1" PhysicalSizeZ="1"', None)):
        (folder / "a.tif").write_bytes(tiff(pages, [(270, 2, b'<Pixels SizeZ="4" PhysicalSize%s>\0' % size)]))
        volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
        check(close(volume.numbers("Image/Scale"), edges, 1e-9) if edges else "Image/Scale" not in volume.metadata,
              f"{size}: {volume.metadata}")

    # Of large files only the first picture has a page: the others lie behind it, as long as there are any.
    alone = tiff([range(6)], [(270, 2, b"images=3\nslices=3\n\0")])
    entry = struct.pack("<HHI", 273, 4, 1)
    moved = alone.replace(entry + struct.pack("<I", 8), entry + struct.pack("<I", len(alone)))
    for count, slices in (3, 3), (2, 1):
        (folder / "a.tif").write_bytes(moved + struct.pack(f"<{6 * count}H", *range(6 * count)))
        volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
        check(volume.sizes == (2, 3, slices) and volume.values == [*range(6 * slices)], f"{count}: {volume.values}")

    # Pixels may hold two channels, or a grey value and how opaque it is.
    for meaning, channels in (0, 2), (2, 1):
        (folder / "a.tif").write_bytes(tiff([range(12), range(50, 62)], [(338, 3, struct.pack("<H", meaning))]))
        volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
        values = [*range(0, 12, 2), *range(50, 62, 2), *range(1, 12, 2), *range(51, 62, 2)][:12 * channels]
        check(volume.sizes == (2, 3, 2, 2)[:2 + channels] and volume.values == values, f"{meaning}: {volume.values}")

    # Scanners for materials tell the size of their pixels as a resolution; others how large to print a picture.
    # Small ones count in micrometres, large ones in millimetres.
    for dots, unit, edge in ((4000, 3, 2.5), (10160, 2, 2.5), (40, 3, 0.25), (72, 2, None), (300, 2, None),
                             (4000, 1, None)):
        resolution = struct.pack("<2I", dots, 1)
        (folder / "a.tif").write_bytes(tiff([range(6)], [(282, 5, resolution), (283, 5, resolution),
                                                         (296, 3, struct.pack("<H", unit))]))
        volume = Volume("mirel_lsm_to_3d32", folder / "a.tif")
        edges = volume.numbers("Image/Scale") if "Image/Scale" in volume.metadata else None
        check(edges is None if edge is None else close(edges, [edge] * 3, 1e-6), f"{dots} {unit}: {edges}")
        header = run("mirel_lsm_to_3d32", folder / "a.tif", "-H").stdout
        size = f"Image/Physicalsize:\t{edge} {edge} {edge}\nImage/PhysicalsizeUnit:\t{'um' if edge == 2.5 else 'mm'}\n"
        check(size.encode() in header if edge else b"Physicalsize" not in header, f"{dots} {unit}: {header}")

    # A microscope's block: two slices at two times, edges in metres.
    block = struct.pack("<2I8i3d", 0x400494C, 64, 2, 3, 2, 1, 2, 1, 0, 0, 1e-7, 2e-7, 5e-7)
    (folder / "a.lsm").write_bytes(tiff(pages, [(34412, 1, block)]))
    volume = Volume("mirel_lsm_to_3d32", folder / "a.lsm")
    check(volume.sizes == (2, 3, 2, 2) and volume.values == sum(pages, []), f"{volume.sizes}")
    check(close(volume.numbers("Image/Scale"), [0.1, 0.2, 0.5], 1e-9), f"{volume.metadata}")


def test_slice_files(folder):
    picture = b"FIELD\nNorm\nU16 2\n2\n2 1\n4\n\1\2\3\4\nENDFIELD\n"
    capsule = b"FIELD\nFileCapsule\nU8 1\n1\n5\n5\n%PDF-\nENDFIELD\n"
    for content, expected in ((picture, b"P5\n2 1\n65535\n\1\2\3\4"), (picture + capsule, b"%PDF-")):
        (folder / "a.fst").write_bytes(b"MIREL_FST\n" + content)
        check(run("mirel_FST_extract", folder / "a.fst").stdout == expected, f"{expected}")
    (folder / "a.ppm").write_bytes(b"P6\n# Image/Number:\t5\n# made by hand\n2 # wide\n1 255\n123456")
    expected = b"# Image/Number:\t5\nDicom/(0028,0004)PhotometricInterpretation:\tRGB\nImage/PNMSize:\t2 1\n"
    check(run("mirel_pnm_header", folder / "a.ppm").stdout == expected, "comments and size")


def test_damaged(folder):
    """Files that end early or lie about their sizes: a message and an error, at once and without much memory."""
    header, data = nifti(4, "h", VALUES)
    huge, _ = nifti(4, "h", VALUES, sizes=(32767,) * 7)
    negative, _ = nifti(4, "h", VALUES, sizes=(2, -3, 4))
    wide = tiff([range(6)]).replace(struct.pack("<HHII", 256, 4, 1, 2), struct.pack("<HHII", 256, 4, 1, 30000))
    wide = wide.replace(struct.pack("<HHII", 257, 4, 1, 3), struct.pack("<HHII", 257, 4, 1, 30000))
    # Two rows of 2 colours, of which the second lies behind the end.
    tags = ((256, 1, 2), (257, 1, 2), (258, 1, 8), (259, 1, 1), (262, 1, 2), (273, 2, 8), (277, 1, 3), (278, 1, 1),
            (279, 2, 16))
    colours = (b"II*\0" + struct.pack("<5IH", 24, 4, 9999, 6, 6, len(tags))
               + b"".join(struct.pack("<HHII", tag, 4, count, number) for tag, count, number in tags) + bytes(4))
    for program, content in (("mirel_analyze_to_3d32", header + bytes(4) + data[:-1]),
                             ("mirel_analyze_to_3d32", header[:200]), ("mirel_analyze_to_3d32", huge + data),
                             ("mirel_analyze_to_3d32", negative + bytes(4) + data),
                             ("mirel_itk_to_3d32", b"ObjectType = Image\nDimSize = 99999 99999 99999\n"
                              b"ElementType = MET_SHORT\nElementDataFile = LOCAL\n1"),
                             ("mirel_itk_to_3d32", b"ObjectType = Image\nDimSize = 2 2\nElementType = MET_SHORT\n"
                              b"ElementDataFile = /dev/zero\n"),
                             ("mirel_lsm_to_3d32", tiff([range(6)])[:30]),
                             ("mirel_lsm_to_3d32", tiff([range(6), range(6)])[:-20]),
                             ("mirel_lsm_to_3d32", wide), ("mirel_lsm_to_3d32", colours),
                             ("mirel_dicom_to_P5", bytes(128) + b"DICM" + b"\2\0\0\0UL\4\0\xff\xff\xff\xff"),
                             ("mirel_FST_extract", b"MIREL_FST\nFIELD\nNorm\nU16 2\n2\n9 9\n162\n12")):
        (folder / "damaged").write_bytes(content)
        result = run(program, folder / "damaged")
        check(result.returncode == 1 and result.stderr, f"{program}: {result}")
    check(resource.getrusage(resource.RUSAGE_CHILDREN).ru_maxrss < 1 << 20, "more than a gigabyte was taken")


def test_storage(folder):
    """A picture becomes a DICOM object with the patient's name and arrives at a storage service."""
    (folder / "a.ppm").write_bytes(b"P6\n2 1\n255\n\1\2\3\4\5\6")
    patient = b"# Dicom/(0010,0010)PatientName:\tDoe^Jane\n# View/Zoom:\t1\n# View/PatientOrientation:\tLA\\F\n"
    made = subprocess.run([programs / "mirel_encapsulate_in_dicom", "-d", folder / "a.ppm"], input=patient,
                          capture_output=True, timeout=TIMEOUT, env=os.environ | {"MIREL_UID_ROOT": "1.2.99"})
    check(made.returncode == 0, f"{made.stderr}")
    (folder / "a.dcm").write_bytes(made.stdout)
    port = free_port()
    (folder / "in").mkdir()
    with subprocess.Popen(["storescp", "-od", folder / "in", str(port)], stdout=subprocess.DEVNULL,
                          stderr=subprocess.DEVNULL) as service:
        try:
            deadline = time.monotonic() + TIMEOUT
            while time.monotonic() < deadline:
                sent = subprocess.run([programs / "mirel_store", f"dcmstore://US@127.0.0.1:{port}/THEM"],
                                      input=made.stdout, capture_output=True, timeout=TIMEOUT)
                if sent.returncode == 0:
                    break
                time.sleep(0.05)
            check(sent.returncode == 0, f"{sent.stderr}")
        finally:
            service.kill()
    (arrived,) = (folder / "in").iterdir()
    check(b"Doe^Jane" in arrived.read_bytes(), "the patient's name")
    check(b"\x20\0\x60\0" in arrived.read_bytes(), "the side of the body, which pictures must have")
    told = run("mirel_dicom_to_P5", arrived, "-H").stdout.decode()
    for identifier in ("0008,0018", "0020,000d", "0020,000e"):
        check(re.search(rf"\({identifier}\)\w+:\t1\.2\.99\.", told), f"{identifier} under the site's root: {told}")
    check(b"\x20\0\x20\0CS\x04\0LA\\F" in arrived.read_bytes(), "the sides to which rows and columns lead")
    check("Modality:\tOT\n" in told and re.search(r"SeriesNumber:\t\d", told), f"{told}")
    check(run("mirel_dicom_to_P5", arrived).stdout == b"P6\n2 1\n255\n\1\2\3\4\5\6", "the picture")
    refused = subprocess.run([programs / "mirel_store", "dcmstore://-x:1/a", folder / "a.dcm"], capture_output=True,
                             timeout=TIMEOUT)
    check(refused.returncode == 1, "a host that looks like an option")


for name, test in list(globals().items()):
    if name.startswith("test_"):
        with tempfile.TemporaryDirectory() as directory:
            test(pathlib.Path(directory))
            print(name)
