"""Volume files against readers and writers that share no code with the server."""

import bz2
import gzip
import math
import os
import resource
import struct
import sys

from zemtal_server import Server, check

SIZE = 5, 4, 3
COUNT = 60
NORM = [(i * 4099 + 17) % 65536 for i in range(COUNT)]
CLASS = [i * 7 % 256 for i in range(COUNT)]
DEPTH = [i * 3 % 251 for i in range(COUNT)]
RECORDS = b"".join(struct.pack("<BBH", *record) for record in zip(DEPTH, CLASS, NORM))

# A quarter turn about z, so that no row of a matrix passes for a column.
TURN = (0, 1, 0), (-1, 0, 0), (0, 0, 1)
SCALE = 0.5, 2, 3
OFFSET = 10, -20, 30


def numbers(values):
    return " ".join(f"{value:f}" for value in values)


def volume_file(size=SIZE, records=RECORDS):
    keys = {"Image/TurnMatrix": numbers(sum(TURN, ())), "Image/Scale": numbers(SCALE),
            "Image/Offset": numbers(OFFSET), "Comment": "x" * 300}
    header = "3D32\n%d %d %d\n" % size + "".join(f"{key}:\t{text}\n" for key, text in keys.items())
    return header.encode() + b"\n" + records


def read_volume(data):
    """Sizes, metadata and records of a 3D32 or nD32 file."""
    header, _, records = data.partition(b"\n\n")
    lines = header.decode("latin-1").split("\n")
    sizes = lines[1] if lines[0] == "3D32" else lines[2]
    keys = {}
    for line in lines[2 if lines[0] == "3D32" else 3:]:
        key, _, text = line.partition(":\t")
        if key.startswith("+"):
            keys[key[1:]] += text
        else:
            keys[key] = text
    return tuple(map(int, sizes.split())), keys, records


def read_nifti(data):
    check(struct.unpack_from("<i", data)[0] == 348 and data[344:348] == b"n+1\0", "no NIfTI header")
    dim = struct.unpack_from("<8h", data, 40)
    check(struct.unpack_from("<hh", data, 70) == (512, 16), "other voxels than 16 bits without sign")
    start = int(struct.unpack_from("<f", data, 108)[0])
    return dim, struct.unpack_from("<12f", data, 280), data[start:]


with Server(sys.argv[1]) as server:
    line = server.line()
    work = server.work

    def run(command, answer="301 O.K."):
        found = line.command(command)
        check(found == [answer], f"{command}: {found}")

    for name, pack in (("a.3d32", bytes), ("b", gzip.compress), ("c", bz2.compress)):
        (work / name).write_bytes(pack(volume_file()))
        run(f"LOAD {name}", "303 O.K. File loaded.")
        run("SAVE again.3d32")
        size, keys, records = read_volume((work / "again.3d32").read_bytes())
        check(size == SIZE and records == RECORDS, f"{name} changed on its way")
        check(keys["Comment"] == "x" * 300, "a long text was cut")
        check(keys["Image/Scale"].split() == numbers(SCALE).split(), keys["Image/Scale"])

    spellings = "Müller", "Müller".encode().decode("latin-1")  # as a text, and as the disk has it
    for sent in spellings:
        run(f"SAVE {sent}")
        run(f"LOAD -R ./{sent}", "303 O.K. File loaded.")
        (work / "Müller").unlink()
        for name in spellings:
            run(f"VOL_SET {name}")
    old = work / os.fsdecode("Köpfe".encode("latin-1"))  # from a time when disks had such names, too
    old.mkdir()
    run("SAVE Köpfe/Müller")
    run("SAVEP5 Köpfe/Größe")
    run("VIEW_SAVE Köpfe/Höhe.png")
    check({"Müller", "Größe", "Höhe.png"} <= set(os.listdir(old)), f"{os.listdir(old)} in a folder with an old name")

    run("SAVEGREY grey")
    data = struct.pack(f"<{COUNT}H", *NORM)
    check((work / "grey").read_bytes() == b"GREY16\n5 4 3\n\n" + data, "GREY16")
    run("SAVECLASS class.gz")
    check(gzip.decompress((work / "class.gz").read_bytes()) == b"CLASS8\n5 4 3\n\n" + bytes(CLASS), "CLASS8")

    run("SAVECLASS -i class.mhd")
    header = dict(row.split(" = ") for row in (work / "class.mhd").read_text().splitlines())
    check(header["DimSize"] == "5 4 3" and header["ElementType"] == "MET_UCHAR", str(header))
    check(header["ElementSpacing"] == numbers(SCALE) and header["Offset"] == numbers(OFFSET), str(header))
    check(header["TransformMatrix"] == numbers(sum(TURN, ())), str(header))
    check((work / header["ElementDataFile"]).read_bytes() == bytes(CLASS), "MetaImage data")

    run("SAVEGREY -n a.nii")
    dim, srow, voxels = read_nifti((work / "a.nii").read_bytes())
    check(dim == (3, *SIZE, 1, 1, 1, 1), f"NIfTI sizes {dim}")
    check(voxels == data, "NIfTI voxels")
    for row, sign in enumerate((-1, -1, 1)):
        wanted = [sign * SCALE[axis] * TURN[axis][row] for axis in range(3)] + [sign * OFFSET[row]]
        check(list(srow[4 * row:4 * row + 4]) == wanted, f"NIfTI row {row}: {srow}, not {wanted}")

    # Back through the converter.
    run("LOAD -R a.nii", "303 O.K. File loaded.")
    run("SAVEGREY -n b.nii")
    check(read_nifti((work / "b.nii").read_bytes()) == (dim, srow, voxels), "NIfTI changed on its way")

    # Sizes of what was seen through a microscope are no millimetres.
    small = bytearray((work / "a.nii").read_bytes())
    small[123] = 3
    (work / "small.nii").write_bytes(small)
    run("LOAD -R small.nii", "303 O.K. File loaded.")
    run("SAVEGREY -n b.nii")
    check((work / "b.nii").read_bytes()[123] == 3 and (work / "a.nii").read_bytes()[123] == 0, "unit")
    (work / "small").mkdir()
    run("SAVEP5 small/1.pgm")
    run("LOAD -R small", "303 O.K. File loaded.")
    run("SAVEGREY -n c.nii")
    check((work / "c.nii").read_bytes()[:148] == (work / "b.nii").read_bytes()[:148], "sizes of its pictures")
    moved = math.dist(*(read_nifti((work / name).read_bytes())[1] for name in ("b.nii", "c.nii")))
    check(moved < 1e-4, f"its pictures lie elsewhere: {moved}")
    run("VOL_RESAMPLE x -5")
    run("SAVEGREY -n b.nii")
    run("SAVEP5 small/1.pgm")
    for command in "LOAD -R small/3.pgm", "LOAD_SLICES", "SAVEGREY -n c.nii":
        check(line.command(command)[0][0] == "3", command)
    whole, last = (read_nifti((work / name).read_bytes())[1] for name in ("b.nii", "c.nii"))
    wanted = [place + 2 * step for place, step in zip(whole[3::4], whole[2::4])]
    check(math.dist(last[3::4], wanted) < 1e-4, f"the last picture alone: {last}, not {wanted}")
    run("LOAD -R a.nii", "303 O.K. File loaded.")

    # Where several voxels became one, files tell the middle of these. The volume itself stays.
    offset = "CECHO ${$root.func.vector.tostring($root.vol.current.offset, 3)}"
    before = line.command(offset)
    for change in ("VOL_RESAMPLE x -5", "VOL_SUBSAMPLE . small 5 1 1 AVG"):
        run("LOAD -R a.nii", "303 O.K. File loaded.")
        check(line.command(change)[0][0] == "3", change)
        if "small" in change:
            run("VOL_SET small")
        check(line.command(offset) == before, f"{change}: moved")
        wanted = [part for x, y, z, place in zip(*[iter(srow)] * 4) for part in (5 * x, y, z, place + 2 * x)]
        for step in offset, "SAVE c.3d32", "LOAD -R c.3d32":
            line.command(step)
            run("SAVEGREY -n b.nii")
            merged = read_nifti((work / "b.nii").read_bytes())[1]
            check(all(abs(a - b) < 1e-4 for a, b in zip(merged, wanted)), f"{change}, {step}: {merged}, not {wanted}")
        run("LOAD -R b.nii", "303 O.K. File loaded.")  # so files of any resolution fit over each other
        check(line.command(offset) == before, f"{change}: its file lies elsewhere")
    run("LOAD -R a.nii", "303 O.K. File loaded.")
    # The middle of a volume that is turned stays in the patient, too, whether it begins in the world with the corner of
    # its first voxel or with what is that voxel's middle in the patient, as older files and slices from DICOM files do.
    measured = f"Image/Physicalsize:\t{numbers(SCALE)}\nImage/PhysicalsizeUnit:\tmm\nComment:"
    position = "Dicom/(0020,0032)Position:\t%d\\%d\\%d\n" % OFFSET
    for name, keys in ("older.3d32", measured), ("slices.3d32", position + measured):
        (work / name).write_bytes(volume_file().replace(b"Comment:", keys.encode()))
    for name in "a.nii", "older.3d32", "slices.3d32":
        run(f"LOAD -R {name}", "303 O.K. File loaded.")
        run("VOL_TURN . 0 0 180")
        run("SAVEGREY -n b.nii")
        turned = read_nifti((work / "b.nii").read_bytes())[1]
        middles = [[sum(part * (size - 1) / 2 for part, size in zip(row, SIZE)) + row[3]
                    for row in zip(*[iter(rows)] * 4)] for rows in (srow, turned)]
        check(math.dist(*middles) < 1e-4 and math.dist(srow, turned) > 1, f"{name}: turned about another place: {middles}")
        # What is turned about the same centre stays together.
        run(f"LOAD -R {name}", "303 O.K. File loaded.")
        run("VOL_TURN . 0 0 180 1 2 3")
        run("SAVEGREY -n b.nii")
        turned = read_nifti((work / "b.nii").read_bytes())[1]
        place = [2 * centre - place for centre, place in zip((-1, -2), srow[3::4])] + [srow[11]]
        check(math.dist(turned[3::4], place) < 1e-4, f"{name}: turned to {turned[3::4]}, not {place}")
    run("LOAD -R a.nii", "303 O.K. File loaded.")

    # A file that tells no orientation leaves the patient's sides unknown, whatever becomes of the volume.
    unknown = bytearray((work / "a.nii").read_bytes())
    unknown[252:256] = bytes(4)
    (work / "unknown.nii").write_bytes(unknown)
    (work / "slices").mkdir()
    for step in "LOAD -R a.nii", "LOAD -R unknown.nii", "SAVE c.3d32", "LOAD -R c.3d32", "SAVEP5 slices/1.pgm", "LOAD -R slices":
        check(line.command(step)[0][0] == "3", step)
        run("CECHO ${$root.func.mirel.hasSides()}", f"303 O.K. {int('a.nii' in step)}")
    # Its rows and columns still lead where they did.
    turned = []
    for step in "LOAD -R unknown.nii", "VOL_TURN . 0 0 90", "SAVEP5 slices/1.pgm", "LOAD -R slices":
        check(line.command(step)[0][0] == "3", step)
        run("SAVEGREY -n b.nii")
        turned.append(read_nifti((work / "b.nii").read_bytes())[1])
    check(math.dist(turned[0], turned[1]) > 1 and math.dist(turned[1], turned[3]) < 1e-4, f"{turned}")
    run("LOAD -R a.nii", "303 O.K. File loaded.")

    # Merging puts the classes back.
    run("MERGE a.3d32")
    run("SAVE again.3d32")
    check(read_volume((work / "again.3d32").read_bytes())[2] == RECORDS, "MERGE")
    run("MERGE grey", "504 Error: File not found or unreadable.")

    # What grey values stand for survives, however small: a map of probabilities, and Hounsfield units.
    for name, slope, intercept in (("map", 1 / 65535, 0), ("tiny", 1e-12, -3e-8), ("ct", 1, -1024)):
        keys = f"Dicom/(0028,1052)RescaleIntercept:\t{intercept}\nDicom/(0028,1053)RescaleSlope:\t{slope:.12g}\n"
        (work / name).write_bytes(volume_file().replace(b"Comment:", keys.encode() + b"Comment:"))
        run(f"LOAD -R {name}", "303 O.K. File loaded.")
        run("SAVE again.3d32")
        run("LOAD -R again.3d32", "303 O.K. File loaded.")
        run("SAVEGREY -n a.nii")
        for step in ("saved", "read back"):
            scale = struct.unpack_from("<2f", (work / "a.nii").read_bytes(), 112)
            check(all(abs(a - b) <= 1e-6 * abs(b) for a, b in zip(scale, (slope, intercept))), f"{name} {step}: {scale}")
            run("LOAD -R a.nii", "303 O.K. File loaded.")
            run("SAVEGREY -n a.nii")

    # Beside a damaged voxel the others may lose all that distinguishes them.
    header = bytearray((work / "a.nii").read_bytes()[:352])
    struct.pack_into("<2h", header, 70, 16, 32)
    struct.pack_into("<2f", header, 112, 0, 0)
    for highest, answer in (1, ""), (65000, " Numbers have become equal; the log tells which."):
        (work / "damaged.nii").write_bytes(header + struct.pack(f"<{COUNT}f", *(i / COUNT for i in range(1, COUNT)), highest))
        for name in "damaged.nii", "damaged*":
            run(f"LOAD -R {name}", "303 O.K. File loaded." + answer)

    # Other programs would take parts of colours for values.
    keys = b"Dicom/(0028,0004)PhotometricInterpretation:\tRGB\nComment:"
    (work / "colours").write_bytes(volume_file().replace(b"Comment:", keys))
    run("LOAD -R colours", "303 O.K. File loaded.")
    for command in "SAVEGREY -n colours.nii", "SAVECLASS -i colours.mhd", "SAVEP5 colours1.pgm":
        check(line.command(command)[0][0] == "5", command)
    # Once they are grey values, they stay so.
    for command in "MARKGC_FROMRGB -g 0", "SAVE grey.3d32", "LOAD -R grey.3d32", "SAVEGREY -n grey.nii":
        check(line.command(command)[0][0] == "3", command)

    # Label maps of other programs become classes: a MetaImage of our own, and a NIfTI file of another type.
    run("LOAD -R a.3d32", "303 O.K. File loaded.")
    run("SAVECLASS -i class.mhd")
    header = bytearray((work / "a.nii").read_bytes()[:352])
    struct.pack_into("<2h", header, 70, 8, 32)
    struct.pack_into("<2f", header, 112, 0, 0)
    (work / "labels.nii").write_bytes(header + struct.pack(f"<{COUNT}i", *CLASS))
    (work / "beyond.nii").write_bytes(header + struct.pack(f"<{COUNT}i", *([256] * COUNT)))
    for name in ("class.mhd", "labels.nii"):
        run("MERGECLASS -x class.gz")
        run("SAVECLASS now")
        check((work / "now").read_bytes().endswith(bytes(COUNT)), "no classes are left")
        run(f"MERGECLASS {name}")
        run("SAVECLASS now")
        check((work / "now").read_bytes().endswith(bytes(CLASS)), name)
    # They come to where their file says: of the last two slices...
    run("LOAD -R a.nii", "303 O.K. File loaded.")
    for name, first in ("part.nii", 1), ("beside.nii", 3):
        part = header.copy()
        struct.pack_into("<h", part, 46, 2)
        for at in 280, 296, 312:
            z, place = struct.unpack_from("<2f", header, at + 8)
            struct.pack_into("<f", part, at + 12, place + first * z)
        (work / name).write_bytes(part + struct.pack("<40i", *CLASS[20:]))
    run("MERGECLASS part.nii")
    run("SAVECLASS now")
    check((work / "now").read_bytes().endswith(bytes([0] * 20 + CLASS[20:])), "labels of a part")
    run("MERGECLASS beside.nii", "504 Error: File not found or unreadable.")
    # ...of another scan with the same sizes, nearly a slice away...
    away = header.copy()
    for at in 280, 296, 312:
        z, place = struct.unpack_from("<2f", header, at + 8)
        struct.pack_into("<f", away, at + 12, place + 0.8 * z)
    (work / "away.nii").write_bytes(away + struct.pack(f"<{COUNT}i", *CLASS))
    run("MERGECLASS away.nii")
    run("SAVECLASS now")
    check((work / "now").read_bytes().endswith(bytes([0] * 20 + CLASS[:40])), "labels of another scan")
    # ...of a series to their times...
    series = header.copy()
    struct.pack_into("<5h", series, 40, 4, *SIZE, 2)
    (work / "series.nii").write_bytes(series + struct.pack(f"<{2 * COUNT}i", *CLASS, *reversed(CLASS)))
    run("LOAD -R series.nii", "303 O.K. File loaded.")
    run("MERGECLASS series.nii")
    run("SAVE now")
    records = read_volume((work / "now").read_bytes())[2]
    check(list(records[1::4]) == CLASS + CLASS[::-1], "labels of a series")
    run("LOAD -R a.nii", "303 O.K. File loaded.")
    # ...to the current view's own classes, if it has some...
    run(f"FIELD_ADD /view/current/Class u8 3 {SIZE[0]} {SIZE[1]} {SIZE[2]}", "303 O.K. Created new field.")
    run("MERGECLASS series.nii")
    run("SAVECLASS view")
    run("FIELD_DEL /view/current/Class", "303 O.K. Field deleted.")
    run("SAVECLASS now")
    for name, labels in ("view", CLASS), ("now", [0] * COUNT):
        check((work / name).read_bytes().endswith(bytes(labels)), f"classes of a view: {name}")
    # ...also when one of them counts in micrometres...
    for name in "a.nii", "part.nii":
        small = bytearray((work / name).read_bytes())
        small[123] = 3
        for at in *range(80, 92, 4), *range(280, 328, 4):
            struct.pack_into("<f", small, at, 1000 * struct.unpack_from("<f", small, at)[0])
        (work / f"small_{name}").write_bytes(small)
    for volume, labels in ("a.nii", "small_part.nii"), ("small_a.nii", "part.nii"), ("a.nii", "small.mhd"):
        run(f"LOAD -R {volume}", "303 O.K. File loaded.")
        run(f"MERGECLASS {labels}")
        run("SAVECLASS now")
        check((work / "now").read_bytes().endswith(bytes([0] * 20 + CLASS[20:])), f"{labels} in {volume}")
        run("SAVECLASS -i small.mhd")
    # ...in the volume's order when they begin at 0 0 0, as those of programs do that know no place...
    nowhere = header.copy()
    struct.pack_into("<12f", nowhere, 280, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0)
    (work / "nowhere.nii").write_bytes(nowhere + struct.pack(f"<{COUNT}i", *CLASS))
    run("MERGECLASS nowhere.nii")
    run("SAVECLASS now")
    check((work / "now").read_bytes().endswith(bytes(CLASS)), "labels without a place")
    # ...of a scan with a tilted gantry, for which some programs write longer steps from the same first voxel...
    tilted = header.copy()
    struct.pack_into("<3h", tilted, 42, 1, COUNT, 1)
    (work / "tilted.nii").write_bytes(tilted + struct.pack(f"<{COUNT}i", *CLASS))
    for at in 280, 296, 312:
        y, z, place = struct.unpack_from("<3f", tilted, at + 4)
        struct.pack_into("<3f", tilted, at + 4, -1.1 * y, z, place + (COUNT - 1) * y)
    (work / "labels.nii").write_bytes(tilted + struct.pack(f"<{COUNT}i", *reversed(CLASS)))
    run("LOAD -R tilted.nii", "303 O.K. File loaded.")
    run("MERGECLASS labels.nii")
    run("SAVECLASS now")
    check((work / "now").read_bytes().endswith(bytes(CLASS)), "labels of a tilted scan")
    # ...and when x runs backwards, and y and z have changed places.
    struct.pack_into("<3h", header, 42, 5, 3, 4)
    for at in 280, 296, 312:
        x, y, z, place = struct.unpack_from("<4f", header, at)
        struct.pack_into("<4f", header, at, -x, z, y, place + 4 * x)
    turned = [CLASS[x + 5 * y + 20 * z] for y in range(4) for z in range(3) for x in reversed(range(5))]
    (work / "turned.nii").write_bytes(header + struct.pack(f"<{COUNT}i", *turned))
    run("LOAD -R a.nii", "303 O.K. File loaded.")
    run("MERGECLASS turned.nii")
    run("SAVECLASS now")
    check((work / "now").read_bytes().endswith(bytes(CLASS)), "turned labels")
    run("MERGE turned.nii")
    run("SAVEGREY -n b.nii")
    saved = (work / "b.nii").read_bytes()
    (slope, intercept), greys = struct.unpack_from("<2f", saved, 112), struct.unpack(f"<{COUNT}H", read_nifti(saved)[2])
    check([slope * grey + intercept for grey in greys] == CLASS, "turned grey values")
    (work / "high.nii").write_bytes(header + struct.pack(f"<{COUNT}i", *([70000] * COUNT)))
    run("MERGE high.nii", "303 O.K. File merged. Numbers beyond those that the volume can hold were cut off.")
    run("MERGECLASS beyond.nii", "504 Error: File not found or unreadable.")
    run("MERGECLASS a.3d32", "504 Error: File not found or unreadable.")

    # A few packed bytes promise hundreds of millions of voxels: memory grows with what arrives. The offsets of
    # slices that never come would fill 400 MB; what the thread sanitizer notes about their empty place fills 200 MB.
    def most_memory():
        return server.memory("VmHWM") >> 20

    before, most = most_memory(), 300 if server.address_space() > 1 << 40 else 100
    for sizes in "700 700 700", "1 1 50000000":
        (work / "promise.gz").write_bytes(gzip.compress(f"3D32\n{sizes}\n\nabcd".encode()))
        check(line.reply("LOAD promise.gz").startswith("504"), "a short file")
        check(most_memory() < before + most, f"{sizes}: {before} MB became {most_memory()}")

    # Of a packed file the program sees only on the way that its end is missing.
    line.reply("VOL_ADD large 500 500 70")
    for save, merge in ("SAVE", "MERGE"), ("SAVEGREY", "MERGEGREY"):
        run(f"{save} long")
        (work / "cut.gz").write_bytes(gzip.compress((work / "long").read_bytes(), 0)[:-1000])
        run(f"{merge} cut.gz", "504 Error: The file is damaged. A part of it was merged.")

    # Wherever memory ends, the old volume stays, all of it. With just enough the new one is right.
    limits = resource.prlimit(server.process.pid, resource.RLIMIT_AS)

    def greys():
        run("SAVEGREY now")
        return (work / "now").read_bytes()

    def change(command):
        before = greys()
        for megabytes in range(0, 200, 4):
            space = server.address_space() + (megabytes << 20)
            resource.prlimit(server.process.pid, resource.RLIMIT_AS, (space, limits[1]))
            answer = line.reply(command)
            resource.prlimit(server.process.pid, resource.RLIMIT_AS, limits)
            if answer.startswith("3"):
                return
            check(answer.startswith("504") and greys() == before, f"{command} with {megabytes} MB: {answer}")
            check("axis" not in answer and "fit together" not in answer, f"{command}: {answer}")
        check(False, f"{command}: {answer}")

    if server.address_space() < 1 << 40:  # sanitizers take all addresses, and end a program that gets no more
        for name in "more", "full":
            line.reply(f"VOL_ADD {name} 160 150 140")
            line.reply("MARKGC_NOISE 100 1000")
        whole = greys()
        line.reply("CECHO ${$root.vol.full.selnum = 1, $root.vol.more.selnum = 2}")
        change("VOL_JOIN x")
        line.reply("CECHO ${$root.vol.full.clip.max.x = 160}")
        for command in "VOL_CUT", "VOL_SWAP x z", "VOL_SWAP x z":
            change(command)
        check(greys() == whole, "voxels are elsewhere")
        for command in "VOL_UNMOSAIC 2 2", "VOL_RESAMPLE z -2":
            change(command)

    line.reply("VOL_ADD large 99 99 9")
    resource.prlimit(server.process.pid, resource.RLIMIT_FSIZE, (100_000, 100_000))
    run("SAVE large.3d32", "504 Error: Error saving file.")
