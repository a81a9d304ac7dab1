"""Stacks of slice files: saved, loaded again, and from the pictures of other programs."""

import pathlib
import struct
import subprocess
import sys
import tempfile

from volumes import greys, numbers, size, value
from zemtal_server import Server, check

program = sys.argv[1]
WIDTH, HEIGHT, DEPTH = 5, 4, 3
RECORDS = b"".join(bytes([z + 1, y + 1, x, 16 * z + y]) for z in range(DEPTH) for y in range(HEIGHT)
                   for x in range(WIDTH))
GREYS = [RECORDS[i + 2] + 256 * RECORDS[i + 3] for i in range(0, len(RECORDS), 4)]


def write_volume(path, **metadata):
    lines = "".join(f"{key}:\t{text}\n" for key, text in metadata.items())
    path.write_bytes(f"3D32\n{WIDTH} {HEIGHT} {DEPTH}\n{lines}\n".encode() + RECORDS)


def expect(line, *commands):
    for command, reply in commands:
        answer = line.command(command)
        check(answer == [reply], f"{command}: {answer}")


def voxel(line, field, x, y, z):
    return int(value(line, f"$root.func.mirel.getvoxel{field}({x},{y},{z})"))


def test_saved_stacks(folder):
    """Both forms keep the grey values and the place; the second one classes and depths, too."""
    write_volume(folder / "volume.3d32", **{"Image/Scale": "0.5 0.25 2", "Image/Physicalsize": "0.5 0.25 2",
                                            "Image/PhysicalsizeUnit": "mm", "Image/Offset": "1 2 3"})
    with Server(program, str(folder / "volume.3d32")) as server:
        line = server.line()
        expect(line, (f"SAVEP5 {folder}/s008.pgm", "301 O.K."), (f"SAVEP5 -f {folder}/f1.fst", "301 O.K."),
               (f'SAVEP5 -s "|cat >> {folder}/all"', "301 O.K."),
               (f"SAVEP5 {folder}/missing/a.pgm", "504 Error: Error saving stack."),
               ("SAVEP5 /dev/full", "504 Error: Error saving stack."))
    names = sorted(path.name for path in folder.iterdir())
    check(names == ["all", "f1.fst", "f2.fst", "f3.fst", "s008.pgm", "s009.pgm", "s010.pgm", "volume.3d32"],
          f"{names}")
    check((folder / "all").read_bytes().count(b"P5\n") == DEPTH, "every slice went through the command")
    pgm = subprocess.run(["pamfile", folder / "s009.pgm"], capture_output=True, check=True).stdout
    check(b"PGM raw, 5 by 4  maxval 65535" in pgm, f"{pgm}")

    for first in ("s008.pgm", "f1.fst"):
        with Server(program, str(folder / first)) as server:
            line = server.line()
            check(greys(line, folder / "grey") == GREYS, f"{first}: values")
            place = numbers(line, *(f"$root.vol[current].{part}" for part in
                                    ("scale.x", "scale.y", "scale.z", "offset.x", "offset.y", "offset.z")))
            check(place == [0.5, 0.25, 2, 1, 2, 3], f"{first}: {place}")
            if first == "f1.fst":
                check(voxel(line, "class", 1, 2, 1) == 3 and voxel(line, "depth", 1, 2, 1) == 2, "classes")


def test_pictures(folder):
    """Numbered pictures of several formats; the tenth comes after the ninth."""
    for number in range(1, 12):
        pixels = bytes(10 * number + i for i in range(6))
        pgm = b"P5\n3 2\n255\n" + pixels
        for ending, command in (("png", ["pnmtopng"]), ("jpg", ["cjpeg", "-quality", "100"]),
                                ("gif", ["pamtogif"]), ("tif", ["pamtotiff"]), ("pgm", ["cat"])):
            picture = subprocess.run(command, input=pgm, capture_output=True, check=True).stdout
            (folder / f"s{number}.{ending}").write_bytes(picture)
    for ending in ("png", "jpg", "gif", "tif", "pgm"):
        files = sorted(str(path) for path in folder.glob(f"s*.{ending}"))
        for arguments in (files, files[:1]):
            with Server(program, *arguments) as server:
                line = server.line()
                check(size(line) == (3, 2, 11), f"{ending}: {size(line)}")
                scale = 1 if ending == "tif" else 257
                check(voxel(line, "norm", 1, 1, 9) == scale * 104, f"{ending}: {voxel(line, 'norm', 1, 1, 9)}")
    # Loaded by command they are only listed at first, and lie in the same order afterwards.
    with Server(program) as server:
        line = server.line()
        expect(line, (f"LOAD {folder}/s1.pgm", "303 O.K. File loaded."),
               ("! generic/load/listed", "303 O.K. Macro generic/load/listed done rc=0."))
        check(voxel(line, "norm", 1, 1, 9) == 257 * 104, f"listed: {voxel(line, 'norm', 1, 1, 9)}")
        # One may have got a name meanwhile, which begins with that of another volume.
        expect(line, ("VOL_ADD chest 4 4 4", "303 O.K. chest"), (f"LOAD {folder}/s1.pgm", "303 O.K. File loaded."),
               ('CECHO ${$root.vol.current.name = "chest left"}', "303 O.K. chest left"),
               ("! generic/load/listed", "303 O.K. Macro generic/load/listed done rc=0."), ("VOL_SET chest", "301 O.K."))


def test_damaged_slices(folder):
    """What can be read is there, and the answers say that it is not all."""
    partly = "303 O.K. File loaded. Parts are missing; the log tells which."
    with Server(program) as server:
        line = server.line()
        for kept in (20, 5, 0, None):  # bytes; None is all
            for number in range(1, 5):
                (folder / f"d{number}.pgm").write_bytes(b"P5\n2 2\n65535\n" + bytes([number] * 8))
            if kept is not None:
                with open(folder / "d3.pgm", "r+b") as file:
                    file.truncate(kept)
            expect(line, (f"LOAD -R {folder}/d*.pgm", "303 O.K. File loaded." if kept is None else partly),
                   (f"! generic/load/series {folder}/d1.pgm",
                    f"303 O.K. Macro generic/load/series done rc={int(kept is not None)}."))


def tiff(pixels, width, form=1):
    """Rows of numbers without a sign (form 1), with one (2) or with fractions (3)."""
    size = 4 if form == 3 else 2
    height = len(pixels) // size // width
    # Width, height, bits, no compression, black is 0, where the pixels begin, one sample, rows, bytes, form.
    tags = {256: width, 257: height, 258: 8 * size, 259: 1, 262: 1, 273: 134, 277: 1, 278: height, 279: len(pixels),
            339: form}
    entries = b"".join(struct.pack("<HHII", tag, 4, 1, number) for tag, number in tags.items())
    return b"II*\0" + struct.pack("<IH", 8, len(tags)) + entries + bytes(4) + pixels


def test_damaged_tiff(folder):
    """The program that converts many files goes on behind one that is cut short."""
    picture = tiff(bytes([2, 1] * 1600), 40)
    huge = picture.replace(struct.pack("<2I", 1, 40), struct.pack("<2I", 1, 15000))
    (folder / "huge").mkdir()
    for number in range(3):
        (folder / "huge" / f"{number}.tif").write_bytes(huge)
    for number in range(40):
        (folder / f"t{number}.tif").write_bytes(picture[:{20: 60, 21: 2000}.get(number)])
    with Server(program) as server:
        line = server.line()
        expect(line, (f"LOAD {folder}/huge", "504 Error: File not found or unreadable."))
        used = server.memory("VmHWM")
        check(used < 1 << 30, f"{used >> 20} MB for what headers promise")
        expect(line, (f"LOAD -R {folder}/t*.tif", "303 O.K. File loaded. Parts are missing; the log tells which."))
        there = [voxel(line, "norm", 39, 39, z) for z in (0, 20, 21, 22, 39)]
        check(there == [258, 0, 0, 258, 258], f"{there}")


def test_tiff_numbers(folder):
    """A number is the same in all slices, whatever else there is in its file."""
    for form, letter in ((2, "h"), (3, "f")):
        for number in range(4):
            pixels = struct.pack(f"<4{letter}", -(10**number), 500, 1000 * number, 0)
            (folder / f"n{number}.tif").write_bytes(tiff(pixels, 2, form))
        with Server(program) as server:
            line = server.line()
            expect(line, (f"LOAD -R {folder}/n*.tif", "303 O.K. File loaded."))
            there = numbers(line, *(f"$root.func.mirel.toHU($root.func.mirel.getvoxelnorm({x},0,{z}))"
                                    for x in (0, 1) for z in range(4)))
            wanted = [-1, -10, -100, -1000] + 4 * [500]
            check(all(abs(a - b) < 0.1 for a, b in zip(there, wanted)), f"{letter}: {there}")
            check(value(line, "$root.func.mirel.hasSides()") == "0", "nobody said how a patient lay")


def test_missing_numbers(folder):
    """The place of a picture that is missing stays empty, if the others are evenly numbered."""
    partly = "303 O.K. File loaded. Parts are missing; the log tells which."
    with Server(program) as server:
        line = server.line()
        for numbers_there, slices, ending in (((8, 9, 11, 12), [8, 9, 0, 11, 12], ""), ((10, 20, 30), [10, 20, 30], ""),
                                              ((1, 2, 30, 44), [1, 2, 30, 44], ""),
                                              ((1, 2, 3, 5, 6), [1, 2, 3, 0, 5, 6], "_16bit")):
            for old in folder.glob("m*.pgm"):
                old.unlink()
            for number in numbers_there:
                (folder / f"m{number}{ending}.pgm").write_bytes(b"P5\n1 1\n65535\n" + bytes([0, number]))
            expect(line, (f"LOAD -R {folder}/m*.pgm", partly if 0 in slices else "303 O.K. File loaded."))
            check(size(line) == (1, 1, len(slices)), f"{numbers_there}: {size(line)}")
            there = [voxel(line, "norm", 0, 0, z) for z in range(len(slices))]
            check(there == slices, f"{numbers_there}: {there}")


def test_scans_apart(folder):
    """Pictures of the same numbers in other folders, or with other names, are other scans."""
    scans = {"apart": [("coffin/{}", range(1, 5)), ("mummy/{}", range(1, 6))],
             "energies": [("high{}", range(3)), ("low{}", range(3))],
             "overview": [("{}", range(5)), ("front", range(1))],
             "halves": [("a/{}", range(4)), ("b/{}", range(4, 8))],
             "colours": [(f"{z}c{{}}", range(2)) for z in range(5)],
             "letters": [("x{}", range(10)), ("y{}", range(10))]}
    wanted = {"apart": [4, 5], "energies": [3, 3], "overview": [1, 5], "halves": [8], "colours": [10], "letters": [20]}
    with Server(program) as server:
        line = server.line()
        for name, parts in scans.items():
            for form, numbers_there in parts:
                for number in numbers_there:
                    path = folder / name / (form.format(number) + ".pgm")
                    path.parent.mkdir(parents=True, exist_ok=True)
                    path.write_bytes(b"P5\n1 1\n255\n1")
            expect(line, (f"LOAD -R {folder}/{name}", "303 O.K. File loaded."))
            heights = []
            for _ in wanted[name]:
                heights.append(size(line)[2])
                line.command("VOL_SET *NEXT*")
            count = int(value(line, "$root.vol.length()")) - 3  # beside three links
            check(count == len(wanted[name]) and sorted(heights) == wanted[name], f"{name}: {count}, {heights}")


def test_placeholders(folder):
    """LOAD makes a volume of one voxel for every file of a list; LOAD_SLICES fetches the picture."""
    for number in (1, 2, 4):
        (folder / f"a{number}.pgm").write_bytes(b"P5\n# Image/Offset:\t1 2 3\n2 2\n65535\n" + bytes(range(8)))
    (folder / "list").write_text(f"MIREL_PFL\n# two\n\n{folder}/a4.pgm\n{folder}/a1.pgm\n")
    with Server(program) as server:
        line = server.line()
        name, flags = "$root.vol[current].name", "$root.vol[current].flags"
        expect(line, (f"LOAD {folder}/a1.pgm", "303 O.K. File loaded."))
        check(value(line, "$root.vol.length()") == "5", "beside three links: the series ends before the gap")
        check(value(line, name) == "_FN_0000", "the file that was named comes first")
        expect(line, (f"LOAD {folder}/list", "303 O.K. File loaded."))
        path = '$root.func.mirel.meta.get(".", "Data/Path")'
        check(value(line, path) == f"{folder}/a1.pgm" and size(line) == (1, 1, 1), value(line, path))
        check(int(value(line, flags)) & 0x20000, "not loaded")
        expect(line, ("LOAD_SLICES", "303 O.K. Slices loaded."))
        check(size(line) == (2, 2, 1) and greys(line, folder / "grey") == [1, 515, 1029, 1543], "slice")
        check(numbers(line, "$root.vol[current].offset.z", flags) == [3, 0], "place and flags")

        # What is left of a list is there.
        (folder / "partly").write_text(f"MIREL_PFL\n{folder}/gone.pgm\n{folder}/a4.pgm\n")
        expect(line, (f"LOAD {folder}/partly", "303 O.K. File loaded."), ("LOAD_SLICES", "303 O.K. Slices loaded."))

        # A picture that promises more than it has takes no volume away, and gives its room back.
        (folder / "b1.pgm").write_bytes(b"P5\n3000 2000\n255\nshort")
        expect(line, (f"LOAD -r {folder}/b1.pgm", "504 Error: File not found or unreadable."),
               (f"LOAD -R {folder}/b1.pgm", "504 Error: File not found or unreadable."))
        check(size(line) == (2, 2, 1), f"{size(line)}")
        expect(line, (f"LOAD {folder}/b1.pgm", "303 O.K. File loaded."),
               ("LOAD_SLICES", "504 Error: Error loading slices."))
        check(size(line) == (1, 1, 1), f"{size(line)}")

        # What follows it is no substitute, nor is any other volume, but the one that was seen before is.
        (folder / "b2.pgm").write_bytes(b"P5\n1 1\n255\n1")
        expect(line, (f"LOAD -R {folder}/a4.pgm", "303 O.K. File loaded."), ("LOAD_SLICES", "303 O.K. Slices loaded."),
               ('CECHO ${$root.vol.current.name = "seen"}', "303 O.K. seen"), ("VOL_ADD other 3 3 3", "303 O.K. other"),
               ("VOL_SET seen", "301 O.K."), ("! generic/view/present", "303 O.K. Macro generic/view/present done rc=0."),
               (f"LOAD {folder}/b1.pgm", "303 O.K. File loaded."),
               ("! generic/load/listed", "303 O.K. Macro generic/load/listed done rc=1."))
        check(size(line) == (2, 2, 1), f"in place of a damaged picture: {size(line)}")

        # Nothing to load from any more.
        expect(line, (f"LOAD {folder}/list", "303 O.K. File loaded."))
        (folder / "a1.pgm").unlink()
        expect(line, ("LOAD_SLICES", "504 Error: Error loading slices."))


def test_cut(folder):
    """What is left of a stack is read again from its own files; what was cut out of their middle is left alone."""
    for z in range(6):
        (folder / f"s{z}.pgm").write_bytes(b"P5\n3 1\n255\n" + bytes([10 * z, 10 * z + 1, 10 * z + 2]))
    with Server(program, *(str(folder / f"s{z}.pgm") for z in range(6))) as server:
        line = server.line()
        clip = "$root.vol[current].clip"
        for cut, reply, first in ((f"{clip}.min.z = 2, {clip}.max.z = 5", "303 O.K. Slices loaded.", 20),
                                  (f"{clip}.min.x = 1", "504 Error: Error loading slices.", 21)):
            value(line, cut)
            expect(line, ("VOL_CUT", "301 O.K."), ("LOAD_SLICES", reply))
            left = greys(line, folder / "grey")
            check(left[0] == 257 * first and left[-1] == 257 * 42, f"{cut}: {left}")
            expect(line, (f"SAVE -s {folder}/cut", "301 O.K." if first == 20 else "504 Error: Error saving file."))
        for change, reply in (("VOL_RESAMPLE x 2", "301 O.K."), ("VOL_RESAMPLE z -2", "301 O.K."),
                              ("VOL_COLLAPSE . mean z StrideAVG 2", "303 O.K. mean")):
            expect(line, (f"LOAD -R {folder}/s*.pgm", "303 O.K. File loaded."), (change, reply),
                   ("LOAD_SLICES", "504 Error: Error loading slices."),
                   (f"SAVE -s {folder}/cut", "504 Error: Error saving file."))


for name, test in list(globals().items()):
    if name.startswith("test_"):
        with tempfile.TemporaryDirectory() as directory:
            test(pathlib.Path(directory))
            print(name)
