"""Files of DICOM series, named on the command line, become volumes: right values, places and order."""

import concurrent.futures
import math
import os
import pathlib
import random
import struct
import subprocess
import sys
import tempfile

import dicom
from volumes import greys, numbers, rescaled, size, value
from zemtal_server import Server, check

program = sys.argv[1]
WIDTH, HEIGHT = 6, 5


def stored(x, y, z, time=0):
    return 100 * z + 10 * y + x + 1000 * time


def picture(z, time=0):
    return [stored(x, y, z, time) for y in range(HEIGHT) for x in range(WIDTH)]


def volume(slices):
    return [number for z in slices for number in picture(z)]


def write_slice(path, z, offset=0, time=0, normal=(0.0, 0.0, 2.5), **attributes):
    """Slice z of a stack, whose pixels are lower by an offset."""
    place = [round(-20 + z * step, 6) for step in normal]
    attributes = {"g0020_0032": place, "g0020_0037": [1.0, 0, 0, 0, 1, 0], "g0028_0030": [0.75, 0.5],
                  "g0020_0013": z, "g0008_0060": "MR"} | attributes
    pixels = [pixel - offset for pixel in picture(z, time)]
    dicom.write(path, pixels, WIDTH, HEIGHT, f"{abs(hash(str(path)))}", signed=offset > 0, **attributes)


def convert(path, *command):
    """Replaces the file by another form of itself."""
    subprocess.run([command[0], *command[1:], path, f"{path}.new"], check=True, capture_output=True)
    pathlib.Path(f"{path}.new").rename(path)


def test_forms(folder):
    """The same slices in every form, signed or not, their names in another order than their places."""
    forms = [None, ["dcmconv", "+ti"], ["dcmconv", "+tb"], ["dcmcrle"], ["dcmcjpeg", "+e1"], ["dcmcjpls"],
             ["dcmconv", "-F"], ["dcmconv", "-F", "+ti"],
             ["gzip"]]
    order = list(range(7))
    random.Random(1).shuffle(order)
    for number, form in enumerate(forms):
        for offset in (0, 300):
            series = folder / f"{number}-{offset}"
            series.mkdir()
            for name, z in enumerate(order):
                path = series / f"IM{name}.dcm"
                write_slice(path, z, offset, g0028_1052=-24.0, g0028_1053=2.0)
                if form == ["gzip"]:
                    subprocess.run(["gzip", path], check=True)
                elif form:
                    convert(path, *form)
            with Server(program, *sorted(str(path) for path in series.iterdir())) as server:
                line = server.line()
                check(size(line) == (WIDTH, HEIGHT, 7), f"{form}: {size(line)}")
                expected = [2.0 * (pixel - offset) - 24 for pixel in volume(range(7))]
                check(rescaled(line, folder / "grey") == expected, f"{form} {offset}: values")
                place = numbers(line, *(f"$root.vol[current].{part}" for part in
                                        ("scale.x", "scale.y", "scale.z", "offset.x", "offset.z")))
                check(place == [0.5, 0.75, 2.5, -20, -20], f"{form}: {place}")


def test_gap_and_copies(folder):
    """A missing slice leaves a gap, a slice that is there twice counts once."""
    for z in (0, 1, 2, 4, 5):
        write_slice(folder / f"{z}.dcm", z)
    (folder / "copy.dcm").write_bytes((folder / "2.dcm").read_bytes())
    with Server(program, *sorted(str(path) for path in folder.iterdir())) as server:
        line = server.line()
        check(size(line) == (WIDTH, HEIGHT, 6), f"{size(line)}")
        expected = volume(range(3)) + [0] * WIDTH * HEIGHT + volume((4, 5))
        check(greys(line, folder / "grey") == expected, "values")
        check(numbers(line, "$root.vol[current].scale.z") == [2.5], "spacing")


def test_folder(folder):
    """A folder stands for the slices in it, whatever else is there."""
    (folder / "series" / "a").mkdir(parents=True)
    for z in range(3):
        write_slice(folder / "series" / "a" / f"{z}.dcm", z)
    (folder / "series" / "README").write_text("no picture")
    with Server(program, str(folder / "series")) as server:
        check(greys(server.line(), folder / "grey") == volume(range(3)), "values")
        check("Cannot load" not in server.error_text(), "the text file is no concern")
    # By command, as well as by a pattern.
    with Server(program) as server:
        line = server.line()
        for name in ("series", "series/a/*.dcm"):
            check(line.command(f"LOAD -R {folder}/{name}") == ["303 O.K. File loaded."], name)
            check(greys(line, folder / "grey") == volume(range(3)), f"values of {name}")
            check(value(line, "$root.vol.length()") == "4", "beside three links there is one volume")
        for name in ("series/b*", "empty"):
            (folder / "empty").mkdir(exist_ok=True)
            reply = line.command(f"LOAD -R {folder}/{name}")
            check(reply == ["504 Error: File not found or unreadable."], f"{name}: {reply}")
        check(size(line) == (WIDTH, HEIGHT, 3), "the old volume stays")


def test_oblique(folder):
    """Spacing is measured along the normal of tilted slices."""
    for z in range(4):
        write_slice(folder / f"{z}.dcm", z, normal=(0.0, -1.8, 2.4), g0020_0037=[1.0, 0, 0, 0, 0.8, 0.6])
    with Server(program, *(str(folder / f"{z}.dcm") for z in (2, 3, 0, 1))) as server:
        line = server.line()
        check(greys(line, folder / "grey") == volume(range(4)), "order")
        check(abs(numbers(line, "$root.vol[current].scale.z")[0] - 3) < 1e-5, "spacing")
        # Other programs see them tilted; their x and y run the other way.
        check(line.command(f"SAVEGREY -n {folder}/a.nii") == ["301 O.K."], "SAVEGREY")
        found = struct.unpack_from("<12f", (folder / "a.nii").read_bytes(), 280)
        wanted = -0.5, 0, 0, 20, 0, -0.6, 1.8, 20, 0, 0.45, 2.4, -20
        check(all(abs(a - b) < 1e-4 for a, b in zip(found, wanted)), f"{found}")


def test_several_times_and_series(folder):
    """Pictures of the same places at several times are one volume; other series and other files are apart."""
    for time in range(2):
        for z in range(3):
            write_slice(folder / f"a{time}{z}.dcm", z, time=time, g0018_1060=float(100 * time))
    write_slice(folder / "b.dcm", 9, g0020_000e="1.2.77")
    (folder / "c.txt").write_text("no picture")
    with Server(program, *sorted(str(path) for path in folder.iterdir())) as server:
        line = server.line()
        sizes = [value(line, f"$root.vol[current].size[{d}]") for d in range(4)]
        check(sizes == ["6", "5", "3", "2"], f"{sizes}")
        last = f'$root.func.mirel.getfield(".", "Norm", {WIDTH - 1}, {HEIGHT - 1}, 2, 1)'
        check(numbers(line, last) == [stored(WIDTH - 1, HEIGHT - 1, 2, 1)], "the second time")
        check("Cannot load " + str(folder / "c.txt") in server.error_text(), "the text file is reported")


def test_dynamic_pet(folder):
    """Of a PET often nothing but the time of the frame tells which slices belong together."""
    names = [5 * number % 9 for number in range(9)]
    for time in range(3):
        for z in range(3):
            write_slice(folder / f"{names[3 * time + z]}.dcm", z, time=time, g0008_0060="PT", g0054_1300=1000.0 * time)
    with Server(program, str(folder)) as server:
        found = [numbers(server.line(), f'$root.func.mirel.getfield(".", "Norm", 0, 0, {z}, {time})')
                 for time in range(3) for z in range(3)]
        check(found == [[stored(0, 0, z, time)] for time in range(3) for z in range(3)], f"{found}")


def test_template(folder):
    """Scripts that fill in a template leave its identifiers in all slices, whoever the patient is."""
    for patient in range(2):
        for z in range(3):
            write_slice(folder / f"{patient}{z}.dcm", z, time=patient, g0008_0018="1.2.3.4", g0010_0020=f"M{patient}")
    with Server(program, str(folder)) as server:
        line = server.line()
        for patient in range(2):
            expected = [pixel for z in range(3) for pixel in picture(z, patient)]
            check(greys(line, folder / "grey") == expected, f"patient {patient}")
            line.command("VOL_SET *NEXT*")


def test_neighbours(folder):
    """Numbered pictures of several patients: the one that was asked for is shown, or the series behind its survey."""
    def write(number, width, study, **attributes):
        dicom.write(folder / f"{number}.dcm", [number] * width * 5, width, 5, number, g0020_000d=study,
                    g0020_000e=f"{study}.{attributes.pop('series', number)}", **attributes)
    for number, width, study in ((1, 8, "1.2.1"), (2, 6, "1.2.2"), (3, 9, "1.2.3")):
        write(number, width, study)
    dicom.write(folder / "4.dcm", [4] * 30, 5, 3, 4, g0020_000d="1.2.4", g0020_000e="1.2.4.4", g0028_0008=2)
    write(5, 12, "1.2.5")
    write(7, 12, "1.2.7")
    # Whoever names a series that is no survey wants it, whatever follows; also when he names one of its last slices.
    for first, count, width, study in ((8, 3, 7, "1.2.7"), (12, 11, 3, "1.2.8"), (23, 2, 40, "1.2.8")):
        for z in range(count):
            write(first + z, width, study, series=first, g0020_0032=[0.0, 0, z], g0020_0037=[1.0, 0, 0, 0, 1, 0])
    for asked, width in ((1, 8), (2, 6), (4, 5), (7, 7), (12, 3), (20, 3)):
        with Server(program, str(folder / f"{asked}.dcm")) as server:
            check(size(server.line())[0] == width, f"{asked}.dcm is shown")
    with Server(program, str(folder)) as server:
        check(size(server.line())[0] == 40, "of a folder the largest volume is shown")
    os.truncate(folder / "5.dcm", os.path.getsize(folder / "5.dcm") - 20)
    (folder / "6.dcm").write_bytes((folder / "1.dcm").read_bytes())
    with Server(program, str(folder / "5.dcm")) as server:
        check(value(server.line(), "$root.vol.length()") == "3", "nothing but links in place of a damaged picture")
    # By command: the picture alone, or what the page makes of it.
    with Server(program) as server:
        line = server.line()
        for asked, alone, width in ((2, 6, 6), (1, 8, 8), (7, 12, 7)):
            for command, expected in ("LOAD_SLICES", alone), ("! generic/load/listed", width):
                line.command(f"LOAD {folder}/{asked}.dcm")
                check(line.command(command)[0][:3] == "303" and size(line)[0] == expected, f"{command} of {asked}.dcm")


def test_emptied_identifiers(folder):
    """Pictures of several patients stay apart when a program gave them no identifiers, or the same. So do those of one
    whose pixels have other sizes."""
    def spacing(edge):
        return {"0018,1164": dicom.element("0018,1164", "DS", f"{edge}\\{edge}".encode())}
    cases = {"no series": {"g0020_000d": "", "g0020_000e": ""}, "one identifier": {"instance": 1}}
    for name, attributes in cases.items():
        (folder / name).mkdir()
        for number, (patient, edge) in enumerate((("Weber^Eva", 0.2), ("Weber^Eva", 0.1), ("Braun^Tom", 0.1)), 1):
            dicom.write(folder / name / f"{number}.dcm", [number] * 30, WIDTH, HEIGHT, further=spacing(edge),
                        **{"instance": number, "g0020_0013": number, "g0010_0010": patient} | attributes)
        with Server(program) as server:
            line = server.line()
            line.command(f'LOAD -R "{folder}/{name}"')
            found = set()
            for _ in range(3):
                patient = '$root.func.mirel.meta.get(, "Dicom/(0010,0010)*")'
                found.add((value(line, patient), *numbers(line, "$root.vol.current.scale.x"), *greys(line, folder / "grey")[::29]))
                line.command("VOL_SET *NEXT*")
            check(found == {("Weber^Eva", 0.2, 1, 1), ("Weber^Eva", 0.1, 2, 2), ("Braun^Tom", 0.1, 3, 3)}, f"{name}: {found}")


def test_layer_of_another_patient(folder):
    """What was laid over the scan of one patient hides from the next one, and comes back with its own."""
    for name, patient in (("pet", "Weber^Eva"), ("ct", "Weber^Eva"), ("later", "Weber^Eva"), ("next", "Braun^Tom"),
                          ("his", "Braun^Tom")):
        (folder / name).mkdir()
        for z in range(3):
            write_slice(folder / name / f"{z}.dcm", z, g0020_000e=f"1.2.{name}", g0008_103e=name, g0010_0010=patient)
    with Server(program) as server:
        line = server.line()

        def run(*commands):
            for command in commands:
                check(line.command(command)[0][0] == "3", command)

        def seen():
            """The volume in the middle of the view; of two that lie there that of the lower layer."""
            run("VIEW_SAVE picture.ppm")
            value(line, "$root.view.current.pointat($root.view.current.size.x / 2, $root.view.current.size.y / 2)")
            return value(line, "$root.global.pointer.voxel.name")

        run(*(f"LOAD {folder}/{name}" for name in ("pet", "later", "next", "his", "ct")))
        field = "$root.renderer[$root.view.current.getrenderer(0)].field"
        for view in "Main", "second":
            if view != "Main":
                run(f"VIEW_ADD {view}", f"VIEW_SET {view}")
            run("! generic/view/present axial", "RENDERER_ADD over", f'CECHO ${{{field} = "pet"}}')
        for name, shown in (("later", "pet"), ("next", "next"), ("ct", "pet"), ("next", "next"), ("pet", "pet")):
            run(f"VOL_SET {name}", "! generic/view/present axial")
            for view in "Main", "second":
                run(f"VIEW_SET {view}")
                check(seen() == shown, f"{name}: {seen()} in {view}")
        # Also when nothing but the volume is chosen, as by somebody who goes back to his patient.
        run("VOL_SET next", "! generic/view/present axial")
        for name, shown in (("ct", "pet"), ("next", "next"), ("ct", "pet")):
            run(f"VOL_SET {name}")
            check(seen() == shown, f"{name} was chosen: {seen()}")
        # Also when the layer has shown a volume of the other patient meanwhile.
        for name, layer in (("next", "his"), ("ct", "pet")) * 2:
            run(f"VOL_SET {name}", "VIEW_SAVE picture.ppm", f'CECHO ${{{field} = "{layer}"}}')
            check(seen() == layer, f"{layer} over {name}: {seen()}")
        # A layer that is alone in the picture stays: nothing would take its place.
        main = "$root.renderer[$root.view.current.getrenderer(1)]"
        run(f"CECHO ${{{main}.combinemode = 8}}", "VOL_SET next")
        check(seen() == "pet", "a layer without another one")
        run(f"CECHO ${{{main}.combinemode = 0}}", "VOL_SET ct", "VIEW_SAVE picture.ppm", "VOL_SET next")
        # Where the next patient has a view of his own it does not matter who is chosen.
        run(f'CECHO ${{{main}.field = "next"}}')
        for name in "next", "ct", "later":
            run(f"VOL_SET {name}")
            check(seen() == "next", f"{name} was chosen elsewhere: {seen()}")
        run(f'CECHO .${{{main}.field = ""}}')
        # Who puts another volume there, or another patient's, wants to see it.
        run("VOL_SET next", "! generic/view/present axial", f'CECHO ${{{field} = "his"}}')
        check(seen() == "his", "the layer of the next patient")
        run(f'CECHO ${{{field} = "pet"}}', "RENDERER_DEL over", "RENDERER_ADD over", f'CECHO ${{{field} = "pet"}}')
        check(seen() == "pet", "a new layer")
        run("! generic/view/present axial")
        check(seen() == "pet", "a layer that was laid over on purpose")


def test_character_sets(folder):
    """Names of series are texts of the program's own: ISO 8859-1, and UTF-8 where that lacks a letter."""
    cases = {"ISO_IR 100": ("latin-1", "Schädel"), "ISO_IR 192": ("utf-8", "Hüfte"), "ISO_IR 101": ("iso8859-2", "Füße"),
             "": ("utf-8", "Nähte"), "ISO_IR 144": ("iso8859-5", "Голова"), "\\ISO 2022 IR 87": ("iso2022_jp", "頭部")}
    with Server(program) as server:
        line = server.line()
        for number, (character_set, (codec, name)) in enumerate(cases.items()):
            texts = {"0008,0005": dicom.element("0008,0005", "CS", character_set.encode()),
                     "0008,103e": dicom.element("0008,103e", "LO", name.encode(codec))}
            (folder / str(number)).mkdir()
            for z in range(2):
                write_slice(folder / str(number) / f"{z}.dcm", z, further=texts)
            line.command(f"LOAD {folder}/{number}")
            found = value(line, "$root.vol.current.name")
            sent = name if max(name) <= "\xff" else name.encode().decode("latin-1")
            check(found == sent, f"{character_set}: {found}")


def test_no_picture(folder):
    """Damaged files and documents take no volume away."""
    for name in ("good", "damaged"):
        write_slice(folder / f"{name}.dcm", 1)
    os.truncate(folder / "damaged.dcm", os.path.getsize(folder / "damaged.dcm") - 20)
    dicom.write(folder / "document.dcm", [], 0, 0, 1)
    with Server(program, str(folder / "good.dcm")) as server:
        line = server.line()
        for name in ("damaged", "document"):
            for option in ("", "-r ", "-R "):
                reply = line.command(f"LOAD {option}{folder}/{name}.dcm")
                check(reply == ["504 Error: File not found or unreadable."], f"{name}: {reply}")
                check(greys(line, folder / "grey") == picture(1), "the volume stays")


def test_frames(folder):
    """A file of several frames is a volume by itself."""
    dicom.write(folder / "frames.dcm", volume(range(4)), WIDTH, HEIGHT, 1, g0028_0008=4, g0018_0050=3.0,
                g0028_0030=[0.75, 0.5])
    convert(folder / "frames.dcm", "dcmcrle")
    with Server(program) as server:
        line = server.line()
        check(line.command(f"LOAD {folder}/frames.dcm") == ["303 O.K. File loaded."], "LOAD")
        check(greys(line, folder / "grey") == volume(range(4)), "values")
        scale = numbers(line, *(f"$root.vol[current].scale.{axis}" for axis in "xyz"))
        check(scale == [0.5, 0.75, 3], f"{scale}")
        # Who goes through them sees the film forwards.
        for command in "! generic/view/present axial", "! generic/view/scroll -99", "! generic/view/scroll 1":
            line.command(command)
        place = numbers(line, "$root.func.mirel.globaltolocalmove($root.view.current.cam.pos).z")
        check(place == [1.5], f"the second frame, not {place}")


def test_saved_pictures(folder):
    """All slices come back in their order, also those of one file, copies of others, and when nobody knows where they
    lie."""
    size = {"g0018_0050": 3.0, "g0028_0030": [0.75, 0.5]}
    dicom.write(folder / "frames.dcm", volume(range(4)), WIDTH, HEIGHT, 1, g0028_0008=4, **size)
    (folder / "files").mkdir()
    (folder / "photographs").mkdir()
    for z in range(4):
        dicom.write(folder / "files" / f"{z}.dcm", picture(z), WIDTH, HEIGHT, z, g0020_0013=z, **size)
        dicom.write(folder / "photographs" / f"{z}.dcm", picture(z), WIDTH, HEIGHT, z, g0020_0013=z)
    with Server(program) as server:
        line = server.line()
        for name in "frames.dcm", "files", "photographs":
            line.command(f"LOAD -R {folder}/{name}")
            line.command(f"VOL_PAD {WIDTH} {HEIGHT} 5 0 0 1")
            value(line, "$root.vol[current].selnum = 2")
            line.command("VOL_SUBSAMPLE . copy 1 1 1 MAX")
            value(line, "$root.vol[current].selnum = 1")
            check(line.command("VOL_JOIN z") == ["301 O.K."], "VOL_JOIN")
            before = greys(line, folder / "grey")
            check(len(before) == 10 * WIDTH * HEIGHT, "two of each slice")
            line.command(f"SAVEP5 {folder}/{name[:2]}1.pgm")
            line.command(f"LOAD -R {folder}/{name[:2]}*.pgm")
            check(greys(line, folder / "grey") == before, name)
        line.command("VOL_ADD made 2 2 3")
        line.command(f"SAVEP5 {folder}/made1.pgm")
        line.command(f"LOAD -R {folder}/made*.pgm")
        check(len(greys(line, folder / "grey")) == 12, "slices without any size")


def test_gap(folder):
    """Far behind the others lies another volume; the spacing is not spread over the gap."""
    for z in (0, 1, 2, 80, 81):
        write_slice(folder / f"{z}.dcm", z)
    with Server(program, str(folder)) as server:
        line = server.line()
        check(greys(line, folder / "grey") == volume(range(3)), "values")
        check(numbers(line, "$root.vol[current].scale.z") == [2.5], "spacing")
        check(value(line, "$root.vol.length()") == "5", "two volumes beside three links")
        check(f" in {folder} has a gap" in server.error_text(), "the log tells of it, and where")
        partly = "303 O.K. File loaded. Parts are missing; the log tells which."
        check(line.command(f"$status = LOAD -R {folder}") == [partly], "and so does the answer")
        check(value(line, "$status") == "1", "and the result, which is all that scripts see")
        # The same when the last slice is damaged, but documents belong to no scan.
        (folder / "80.dcm").unlink()
        dicom.write(folder / "81.dcm", [], 0, 0, 81)
        check(line.command(f"LOAD -R {folder}") == ["303 O.K. File loaded."], "a scan and a document")
        os.truncate(folder / "2.dcm", os.path.getsize(folder / "2.dcm") - 20)
        check(line.command(f"LOAD -R {folder}") == [partly], "a damaged slice")


def test_measures(folder):
    """Who measures is told when slices lie at other places than their voxels say."""
    wrong = "303 O.K. File loaded. Measures of it are wrong; the log tells why."
    cases = {
        "even": (range(5), (0.0, 0.0, 2.5), "303 O.K. File loaded.", "0"),
        "uneven": ((0, 1, 2, 3.2, 4.4), (0.0, 0.0, 2.5), wrong, "2"),
        "tilted": (range(5), (0.0, 0.75, 2.5), wrong, "2"),
        "both": ((0, 1, 3, 4, 5), (0.0, 0.75, 2.5), wrong.replace("M", "Parts are missing; the log tells which. M"), "1"),
    }
    with Server(program) as server:
        line = server.line()
        for name, (places, normal, answer, result) in cases.items():
            (folder / name).mkdir()
            for z, place in enumerate(places):
                write_slice(folder / name / f"{z}.dcm", z, g0020_0032=[-20 + place * step for step in normal])
            check(line.command(f"$status = LOAD -R {folder}/{name}") == [answer], name)
            check(value(line, "$status") == result, f"{name}: the result")
        check(f" in {folder}/tilted were taken" in server.error_text(), "the log tells where")
        check("volumes are measured 4.4 % too large" in server.error_text(), "how much")
        # Files made of it have the same faults.
        line.command(f"LOAD -R {folder}/tilted")
        for save in f"SAVEGREY -n {folder}/tilted.nii", f"SAVE {folder}/tilted.3d32":
            line.command(save)
            check(line.command(f"LOAD {save.split()[-1]}") == [wrong], save)


def write_frames(path, places):
    """Slices of a stack, each with its place and a scale of its own."""
    frames = [dicom.sequence("0020,9113", [dicom.numbers("0020,0032", -20, -20, 2.5 * z)]) +
              dicom.sequence("0028,9145", [dicom.numbers("0028,1052", z), dicom.numbers("0028,1053", z % 60 + 1)])
              for z in places]
    shared = (dicom.sequence("0020,9116", [dicom.numbers("0020,0037", 1, 0, 0, 0, 1, 0)]) +
              dicom.sequence("0028,9110", [dicom.numbers("0018,0050", 9), dicom.numbers("0028,0030", 0.75, 0.5)]))
    groups = {"5200,9229": dicom.sequence("5200,9229", [shared]),
              "5200,9230": dicom.sequence("5200,9230", *([frame] for frame in frames))}
    dicom.write(path, volume([z % 60 for z in places]), WIDTH, HEIGHT, 1, further=groups, g0028_0008=len(places))


def test_frames_with_places(folder):
    """Frames say where they lie and how they scale; they come in any order, and in two stacks."""
    write_frames(folder / "frames.dcm", [61, 0, 2, 60, 1, 62])
    with Server(program, str(folder / "frames.dcm")) as server:
        line = server.line()
        for name, first in (("Frames01", 0), ("Frames02", 60)):
            found = numbers(line, *(f'$root.vol["{name}"].{part}' for part in
                                    ("size.z", "scale.z", "offset.z", "meta.hu.factor", "meta.hu.offset")))
            check(found[:3] == [3, 2.5, 2.5 * first], f"{name}: {found}")
            for z in range(3):
                grey = numbers(line, f'$root.func.mirel.getfield("{name}", "Norm", 4, 3, {z})')[0]
                expected = (z + 1) * stored(4, 3, z) + z + first
                check(abs(grey * found[3] + found[4] - expected) <= found[3], f"{name} {z}: {grey} for {expected}")


def test_frames_read_again(folder):
    """LOAD_SLICES puts each frame where it was, behind a missing one, too, and with its numbers, also when the
    volume was saved meanwhile."""
    write_frames(folder / "frames.dcm", [4, 0, 1, 5, 2])
    saved = f"SAVE {folder}/saved", f"LOAD -R {folder}/saved"
    with Server(program) as server:
        line = server.line()
        for change, slices in ((), 6), (saved, 6), (("VOL_COLLAPSE . sum z SUM", *saved), 1):
            for command in f"LOAD -R {folder}/frames.dcm", *change:
                check(line.command(command)[0][0] == "3", command)
            before = rescaled(line, folder / "grey")
            check(len(before) == slices * WIDTH * HEIGHT, "the place of the missing frame")
            check(line.command("LOAD_SLICES") == ["303 O.K. Slices loaded."], f"{change}: LOAD_SLICES")
            after = rescaled(line, folder / "grey")
            check(max(abs(a - b) for a, b in zip(before, after)) < 0.1, f"{change}: {before} {after}")
        line.command(f"LOAD -R {folder}/frames.dcm")
        # A single frame is in the file as it was stored.
        for command in ("CECHO ${$root.vol.current.clip.min[2] = 5}", "VOL_CUT", "LOAD_SLICES", f"SAVE -s {folder}/last",
                        f"LOAD -R {folder}/last"):
            check(line.command(command)[0][0] == "3", command)
        last = rescaled(line, folder / "grey")
        check(last == [6 * pixel + 5 for pixel in picture(5)], f"{last}")


def test_frames_of_several_times(folder):
    """Frames come in any order; they may only be counted along each dimension. What lies beside others is no time."""
    order = [(time, z) for time in range(3) for z in range(3)]
    random.Random(1).shuffle(order)
    pixels = [pixel for time, z in order for pixel in picture(z, time)]
    for beside in 0, 40:
        frames = [dicom.sequence("0020,9111", [dicom.element("0020,9157", "UL", struct.pack("<2I", z + 1, time + 1))]) +
                  dicom.sequence("0020,9113", [dicom.numbers("0020,0032", 0, beside * time, z)]) for time, z in order]
        groups = {"5200,9229": dicom.sequence("5200,9229", [dicom.sequence("0020,9116", [
                      dicom.numbers("0020,0037", 1, 0, 0, 0, 1, 0)])]),
                  "5200,9230": dicom.sequence("5200,9230", *([frame] for frame in frames))}
        dicom.write(folder / "frames.dcm", pixels, WIDTH, HEIGHT, 1, further=groups, g0028_0008=len(order))
        with Server(program, str(folder / "frames.dcm")) as server:
            line = server.line()
            check(value(line, "$root.vol.length()") == ("6" if beside else "4"), "volumes and three links")
            if beside:
                continue
            found = numbers(line, *(f'$root.func.mirel.getfield(".", "Norm", 0, 0, {z}, {time})'
                                    for time in range(3) for z in range(3)))
            check(found == [stored(0, 0, z, time) for time in range(3) for z in range(3)], f"{found}")


def test_beside(folder):
    """What lies beside other slices of its series, or has other pixels, is another volume, not another time."""
    for z in range(3):
        place = [-20 + 2.5 * z, 0.0, 0.0]
        sagittal = {"g0020_0032": place, "g0020_0037": [0.0, 1, 0, 0, 0, -1]}
        for number, other in enumerate(({}, {"g0020_0032": [place[0], 0.0, -350.0]}, {"g0028_0030": [1.5, 1.0]})):
            write_slice(folder / f"{number}{z}.dcm", z, **sagittal | {"g0020_0013": 3 * number + z} | other)
    with Server(program, str(folder)) as server:
        line = server.line()
        check(value(line, "$root.vol.length()") == "6", "three volumes beside three links")
        check(value(line, "$root.vol[current].size[3]") == "1", "one time each")


def test_dose(folder):
    """Doses say how far their frames lie from the first one; their unit is far below 1."""
    dicom.write(folder / "dose.dcm", volume(range(4)), WIDTH, HEIGHT, 1, g0028_0008=4, g0028_0030=[2.0, 2.0],
                g0020_0032=[0.0, 0.0, 10.0], g0020_0037=[1.0, 0, 0, 0, 1, 0],
                further={"3004,000c": dicom.numbers("3004,000c", 0, 2.5, 5, 7.5),
                         "3004,0002": dicom.element("3004,0002", "CS", b"GY"),
                         "3004,000e": dicom.numbers("3004,000e", 1.5e-7)})
    with Server(program, str(folder / "dose.dcm")) as server:
        line = server.line()
        check(numbers(line, "$root.vol[current].scale.z") == [2.5], "spacing")
        nifti = folder / "dose.nii"
        check(line.command(f"SAVEGREY -n {nifti}") == ["301 O.K."], "SAVEGREY")
        slope, intercept = struct.unpack_from("<2f", nifti.read_bytes(), 112)
        check(abs(slope - 1.5e-7) < 1e-12 and intercept == 0, f"{slope} {intercept}")
        check(value(line, "$root.vol[current].meta.hu.unit") == "GY", "unit")


def test_frames_of_doses(folder):
    """Their frames go on to where the cross product of both directions leads, or back, or tell their heights."""
    supine, feet_first = [1.0, 0, 0, 0, 1, 0], [-1.0, 0, 0, 0, 1, 0]
    for directions, offsets, step in ((supine, (0, 2.5, 5), 2.5), (supine, (0, -2.5, -5), -2.5),
                                      (supine, (10, 7.5, 5), -2.5), (feet_first, (0, 2.5, 5), -2.5),
                                      (feet_first, (0, -2.5, -5), 2.5)):
        dicom.write(folder / "dose.dcm", volume(range(3)), WIDTH, HEIGHT, 1, g0028_0008=3, g0028_0030=[2.0, 2.0],
                    g0020_0032=[0.0, 0.0, 10.0], g0020_0037=directions,
                    further={"3004,000c": dicom.numbers("3004,000c", *offsets)})
        with Server(program, str(folder / "dose.dcm")) as server:
            line = server.line()
            place = "$root.func.mirel.globaltopatientmove($root.func.mirel.localtoglobalmove(0, 0, {})).z"
            heights = numbers(line, *(place.format(z) for z in range(3)))
            greys = numbers(line, *(f"$root.func.mirel.getvoxelnorm(4, 3, {z})" for z in range(3)))
            expected = {10 + step * frame: stored(4, 3, frame) for frame in range(3)}
            check(dict(zip(heights, greys)) == expected, f"{directions} {offsets}: {heights} {greys}")


def test_missing_frame(folder):
    """The place of a lost frame stays empty, and the answer says so for the file as for its folder."""
    dicom.write(folder / "dose.dcm", volume((0, 1, 2, 4, 5)), WIDTH, HEIGHT, 1, g0028_0008=5, g0028_0030=[2.0, 2.0],
                g0020_0032=[0.0, 0.0, 10.0], g0020_0037=[1.0, 0, 0, 0, 1, 0],
                further={"3004,000c": dicom.numbers("3004,000c", 0, 2.5, 5, 10, 12.5)})
    with Server(program) as server:
        line = server.line()
        for name in folder / "dose.dcm", folder:
            answer = line.command(f"LOAD -R {name}")
            check(answer == ["303 O.K. File loaded. Parts are missing; the log tells which."], f"{name}: {answer}")
            greys = numbers(line, *(f"$root.func.mirel.getvoxelnorm(4, 3, {z})" for z in range(6)))
            check(greys == [0 if z == 3 else stored(4, 3, z) for z in range(6)], f"{name}: {greys}")
        # Behind a gap lies another volume.
        dicom.write(folder / "dose.dcm", volume(range(5)), WIDTH, HEIGHT, 1, g0028_0008=5, g0028_0030=[2.0, 2.0],
                    g0020_0032=[0.0, 0.0, 10.0], g0020_0037=[1.0, 0, 0, 0, 1, 0],
                    further={"3004,000c": dicom.numbers("3004,000c", 0, 2.5, 5, 25, 27.5)})
        check(line.command(f"LOAD -R {folder}/dose.dcm") == answer, "a gap")


def test_reconstruction(folder):
    """The slices of a SPECT go on behind the first one, or in front of it; the lowest comes first all the same."""
    detector = [dicom.numbers("0020,0032", -20, -20, 10), dicom.numbers("0020,0037", 1, 0, 0, 0, 1, 0)]
    for step, lowest, order in ((2.5, 10, (0, 1, 2)), (-2.5, 5, (2, 1, 0))):
        kind = dicom.element("0008,0008", "CS", b"ORIGINAL\\PRIMARY\\RECON TOMO\\EMISSION")
        further = {"0008,0008": kind, "0018,0088": dicom.numbers("0018,0088", step),
                   "0054,0022": dicom.sequence("0054,0022", detector)}
        dicom.write(folder / "spect.dcm", volume(range(3)), WIDTH, HEIGHT, 1, further=further, g0008_0060="NM",
                    g0028_0008=3, g0028_0030=[0.75, 0.5])
        with Server(program, str(folder / "spect.dcm")) as server:
            line = server.line()
            place = "$root.func.mirel.globaltopatientmove($root.func.mirel.localtoglobalmove(0, 0, {})).z"
            check(numbers(line, "$root.func.mirel.hasSides()", place.format(0), place.format(2)) == [1, lowest, lowest + 5],
                  f"{step}: lies elsewhere")
            greys = numbers(line, *(f"$root.func.mirel.getvoxelnorm(4, 3, {z})" for z in range(3)))
            check(greys == [stored(4, 3, z) for z in order], f"{step}: {greys}")


def test_wide_pixels(folder):
    """32 bits are read in the usual order of bytes only: written the other way round they may mean anything."""
    dicom.write(folder / "wide.dcm", [pixel << 4 for pixel in picture(3)], WIDTH, HEIGHT, 1, bits=32)
    for form, expected in ((["cp"], 0), (["dcmconv", "+tb"], 1)):
        convert(folder / "wide.dcm", *form)
        with open(folder / "wide.dcm", "rb") as file:
            result = subprocess.run([pathlib.Path(program).parent / "mirel_dicom_to_P5"], stdin=file, capture_output=True)
        check(result.returncode == expected, f"{form}: {result.stderr}")


def placement(line, path):
    """Where other programs see the volume: three rows, each a step along x, y and z and where the first voxel lies."""
    check(line.command(f"SAVEGREY -n {path}") == ["301 O.K."], "SAVEGREY")
    return struct.unpack_from("<12f", path.read_bytes(), 280)


def write_sagittal(folder, count):
    for z in range(count):
        write_slice(folder / f"{z}.dcm", z, normal=(-2.5, 0.0, 0.0), g0020_0037=[0.0, 1, 0, 0, 0, -1])


def test_turned(folder):
    """A sagittal series that somebody turns by a hair stays sagittal for other programs, and after SAVE and LOAD."""
    write_sagittal(folder, 3)
    with Server(program, *(str(folder / f"{z}.dcm") for z in range(3))) as server:
        line = server.line()
        before = placement(line, folder / "a.nii")
        value(line, "$root.vol[current].turn[0].y = 0.001")
        turned = placement(line, folder / "b.nii")
        check(before != turned and all(abs(a - b) < 0.01 for a, b in zip(before, turned)), f"{before} {turned}")
        line.command(f"SAVE {folder}/a.3d32")
        line.command(f"LOAD -R {folder}/a.3d32")
        again = placement(line, folder / "c.nii")
        check(all(abs(a - b) < 0.01 for a, b in zip(before, again)), f"{before} {again}")


def test_cut(folder):
    """What is left of a sagittal series stays where it was: in the patient, too, and in files of every kind."""
    write_sagittal(folder, 6)
    with Server(program, *(str(folder / f"{z}.dcm") for z in range(6))) as server:
        line = server.line()
        whole = placement(line, folder / "a.nii")
        low = (2, 1, 3)
        expected = [whole[i + 3] + sum(whole[i + axis] * low[axis] for axis in range(3)) for i in (0, 4, 8)]
        functions = "$root.func.mirel"
        place = f"{functions}.globaltopatientmove({functions}.localtoglobalmove(2, 1, 3))"
        left, back, up = numbers(line, *(f"{place}.{axis}" for axis in "xyz"))
        check(math.dist((-left, -back, up), expected) < 0.001, f"{left} {back} {up} for {expected}")
        clip = "$root.vol[current].clip.min"
        value(line, f"{clip}.x = 2, {clip}.y = 1, {clip}.z = 3")
        for change in ("VOL_CUT", f"SAVE {folder}/a.3d32", f"LOAD -R {folder}/a.3d32", f"SAVEP5 {folder}/p1.pgm",
                       f"LOAD -R {folder}/p*.pgm"):
            check(line.command(change)[0][0] == "3", change)
            found = placement(line, folder / "b.nii")[3::4]
            check(all(abs(a - b) < 0.001 for a, b in zip(found, expected)), f"{change}: {found} for {expected}")
        line.command(f"LOAD -R {folder}/p3.pgm")
        line.command("LOAD_SLICES")
        expected = [place + 2 * step for place, step in zip(expected, whole[2::4])]
        found = placement(line, folder / "b.nii")[3::4]
        check(math.dist(found, expected) < 0.001, f"the last picture alone: {found} for {expected}")


def split_and_join(line, count):
    """Makes a volume of each slice, and one of all these."""
    line.command("VOL_COLLAPSE . part z SLICE")
    for z in range(count):
        value(line, f'$root.vol["part_0000{z}"].selnum = {z + 1}')
    check(line.command("VOL_JOIN z") == ["301 O.K."], "VOL_JOIN")
    line.command("VOL_SET part_00000")


def split_and_group(line, count):
    """The same, where metadata tell the order."""
    line.command("VOL_COLLAPSE . piece z SLICE")
    for z in range(count):
        value(line, f'$root.vol["piece_0000{z}"].group = 9')
        value(line, f'$root.func.mirel.meta.set("piece_0000{z}", "Place", "{z}")')
    line.command("VOL_GROUP cluster 9 9 Place z Order number")
    check(line.command("VOL_GROUP join 9 9 whole")[0][0] == "3", "VOL_GROUP")
    line.command("VOL_SET whole")


def test_reshaped(folder):
    """Slices that were added, axes that were exchanged and voxels that were merged leave a series where it was, after
    SAVE and LOAD, too."""
    for z in range(4):
        write_slice(folder / f"{z}.dcm", z, normal=(0.0, 0.0, -2.5), g0020_0037=[1.0, 0, 0, 0, -1, 0])
    with Server(program, *(str(folder / f"{z}.dcm") for z in range(4))) as server:
        line = server.line()
        (*rows,) = zip(*[iter(placement(line, folder / "a.nii"))] * 4)
        padded = [(x, y, z, place - z) for x, y, z, place in rows]
        swapped = [(x, z, y, place) for x, y, z, place in padded]
        merged = [(2 * x, z, y, place + x / 2) for x, z, y, place in swapped]  # the middle of the first two
        for change, expected in ((f"VOL_PAD {WIDTH} {HEIGHT} 5 0 0 1", padded), ("VOL_SWAP y z", swapped),
                                 ("VOL_RESAMPLE x -2", merged)):
            for step in change, f"SAVE {folder}/a.3d32", f"LOAD -R {folder}/a.3d32":
                check(line.command(step)[0][0] == "3", step)
                found = placement(line, folder / "b.nii")
                check(math.dist(found, sum(expected, ())) < 0.001, f"{change}, {step}: {found} for {expected}")
        split_and_join(line, HEIGHT)
        found = placement(line, folder / "b.nii")
        check(math.dist(found, sum(merged, ())) < 0.001, f"slices joined again: {found} for {merged}")
        line.command(f"SAVEP5 {folder}/p1.pgm")
        line.command(f"LOAD -R {folder}/p*.pgm")
        check(size(line) == (WIDTH // 2, 5, HEIGHT), "all pictures make one volume")


def test_exchanged(folder):
    """Once its axes were exchanged, a volume no longer takes its slices for the pictures in its files."""
    write_sagittal(folder, WIDTH)
    with Server(program, *(str(folder / f"{z}.dcm") for z in range(WIDTH))) as server:
        line = server.line()
        line.command("VOL_SWAP x z")
        before = greys(line, folder / "grey")
        line.command(f"SAVE {folder}/saved")
        for command in "LOAD_SLICES", f"SAVE -s {folder}/saved":
            check(line.command(command)[0][:3] == "504", command)
        for step in "CECHO", f"LOAD -R {folder}/saved":
            line.command(step)
            check(greys(line, folder / "grey") == before, f"{step}: other voxels")


def test_next_disc(folder):
    """Pictures of another patient, which took the place of a volume's files, do not come into it."""
    with Server(program) as server:
        line = server.line()
        for pack in "true", "gzip":  # the first one leaves them as they are
            disc = folder / pack
            disc.mkdir()
            for z in range(3):
                write_slice(disc / f"{z}.dcm", z)
            subprocess.run([pack, *disc.iterdir()], check=True)
            line.command(f"LOAD {disc}")
            for z in range(3):
                dicom.write(disc / f"{z}.dcm", [7] * 30, WIDTH, HEIGHT, f"9.{z}")
            subprocess.run([pack, "-f", *disc.glob("*.dcm")], check=True)
            check(line.command("LOAD_SLICES") == ["504 Error: Error loading slices."], f"{pack}: LOAD_SLICES")
            check(greys(line, folder / "grey") == volume(range(3)), f"{pack}: the voxels stay")
            check(line.command(f"SAVE -s {folder}/saved") == ["504 Error: Error saving file."], f"{pack}: SAVE -s")


def test_between_slices(folder):
    """A series stays sagittal also when none of its slices is left that had a position of its own."""
    write_sagittal(folder, 6)
    with Server(program, *(str(folder / f"{z}.dcm") for z in range(6))) as server:
        line = server.line()
        (*rows,) = zip(*[iter(placement(line, folder / "a.nii"))] * 4)
        expected = sum([(x, y, z, place + 0.75 * z) for x, y, z, place in rows], ())
        line.command("VOL_RESAMPLE z 2")
        value(line, "$root.vol[current].clip.min.z = 1")
        for change in "VOL_CUT", "VOL_RESAMPLE z -2", f"SAVE {folder}/a.3d32", f"LOAD -R {folder}/a.3d32":
            check(line.command(change)[0][0] == "3", change)
        found = placement(line, folder / "b.nii")
        check(math.dist(found, expected) < 0.001, f"{found} for {expected}")


def test_joined_slices(folder):
    """A series stays in its place, and its voxels as large as they were, when it is put together anew: also behind a
    slice without a position, and when its voxels are no longer those of the files."""
    (folder / "files").mkdir()
    write_sagittal(folder / "files", 3)
    with Server(program) as server:
        line = server.line()
        for change, count in ((f"VOL_PAD {WIDTH} {HEIGHT} 4 0 0 1", 4), ("VOL_RESAMPLE x -2", 3), ("VOL_RESAMPLE z 2", 6),
                              ("VOL_TURN . 0 0 90", 3)):
            line.command(f"LOAD -R {folder}/files")
            check(line.command(change) == ["301 O.K."], change)
            before = placement(line, folder / "a.nii")
            for put_together in split_and_join, split_and_group:
                put_together(line, count)
                found = placement(line, folder / "b.nii")
                check(math.dist(found, before) < 0.001, f"{change}, {put_together.__name__}: {found}, not {before}")


def test_promises(folder):
    """A short file that claims a huge picture is refused, and costs no memory."""
    dicom.write(folder / "huge", [0], 16388, 12035, "1")
    for options in ([], ["-f"]):
        converter = subprocess.Popen([pathlib.Path(program).parent / "mirel_dicom_to_P5", *options],
                                     stdin=open(folder / "huge", "rb"), stdout=subprocess.DEVNULL,
                                     stderr=subprocess.DEVNULL)
        _, status, used = os.wait4(converter.pid, 0)
        converter.returncode = os.waitstatus_to_exitcode(status)
        check(options or converter.returncode != 0, "it must be refused")
        check(used.ru_maxrss < 400_000, f"{options}: {used.ru_maxrss >> 10} MB")


def test_diffusion(folder):
    """Each file of a diffusion series tells its weight and direction."""
    directions = [(0, 0, 0), (1, 0, 0), (0, 1, 0), (0, 0, 1), (0.6, 0.8, 0), (0.6, 0, 0.8), (0, 0.6, 0.8)]
    for number, g in enumerate(directions):
        signal = round(40000 * math.exp(-0.2 * (g[0] ** 2 + g[1] ** 2) - 1.4 * g[2] ** 2))
        weight = {"0018,9087": dicom.element("0018,9087", "FD", struct.pack("<d", 1000.0 if number else 0.0)),
                  "0018,9089": dicom.element("0018,9089", "FD", struct.pack("<3d", *g))}
        dicom.write(folder / f"{number}.dcm", [signal] * 30, WIDTH, HEIGHT, number, further=weight, g0020_0013=number,
                    g0020_0032=[0.0, 0, 0], g0020_0037=[1.0, 0, 0, 0, 1, 0])
    with Server(program, str(folder)) as server:
        line = server.line()
        check(line.command("VOL_DTI . adc t ADC") == ["303 O.K. adc"], "VOL_DTI")
        check(abs(numbers(line, "$root.func.mirel.getvoxelnorm(2, 2, 0)")[0] - 600) <= 1, "mean diffusivity")


def test_differing_scales(folder):
    """Slices that scale their pixels differently, as counts of decays do, are made equal, whatever became of the volume
    meanwhile."""
    for z in range(3):
        write_slice(folder / f"{z}.dcm", z, g0028_1052=0.0, g0028_1053=float(z + 1))
    numbered = ", ".join(f"$root.vol._FN_000{z}.selnum = {z + 1}" for z in range(3))
    listed = f"LOAD -R {folder}/0.dcm", f"CECHO ${{{numbered}}}", "VOL_JOIN z", "VOL_SET _FN_0000"
    saved = f"SAVE {folder}/saved", f"LOAD -R {folder}/saved"
    cut = "CECHO ${$root.vol.current.clip.min[2] = 2}", "VOL_CUT"
    for commands, slices, one_scale in (((), range(3), False), ((*saved, "LOAD_SLICES"), range(3), False),
                                        ((*listed, *saved, "LOAD_SLICES"), range(3), False), (cut, [2], False),
                                        ((*cut, "LOAD_SLICES"), [2], True), ((*listed, *cut, "LOAD_SLICES"), [2], True)):
        with Server(program, *(str(folder / f"{z}.dcm") for z in range(3))) as server:
            line = server.line()
            expected = [(z + 1) * pixel for z in slices for pixel in picture(z)]

            def compare(after):
                check(all(line.command(command)[0][0] == "3" for command in after), f"{after}")
                found = rescaled(line, folder / "grey")
                check(len(found) == len(expected) and max(abs(a - b) for a, b in zip(found, expected)) <= 1.5,
                      f"{commands}, {after}: {found}")

            compare(commands)
            if one_scale:
                compare((f"SAVE -s {folder}/source", f"LOAD -R {folder}/source"))
            else:
                check(line.command(f"SAVE -s {folder}/source") == ["504 Error: Error saving file."], "SAVE -s has one scale")


def test_unread_slices(folder):
    """Slices whose files are gone keep their numbers when the others are read again with another scale."""
    for name, scale in (("a", 0.5), ("b", 3.0), ("c", 20.0)):
        (folder / name).mkdir()
        write_slice(folder / name / "0.dcm", 1, g0028_1052=0.0, g0028_1053=scale)
    with Server(program) as server:
        line = server.line()
        for number, name in enumerate("abc", 1):
            line.command(f"LOAD {folder}/{name}")
            value(line, f"$root.vol.current.selnum = {number}")
        check(line.command("VOL_JOIN z") == ["301 O.K."], "VOL_JOIN")
        (folder / "b" / "0.dcm").unlink()
        partly = ["303 O.K. Slices loaded. Some could not be read; the log tells which."]
        check(line.command("LOAD_SLICES") == partly, "LOAD_SLICES")
        found = rescaled(line, folder / "grey")
        expected = [scale * pixel for scale in (0.5, 3, 20) for pixel in picture(1)]
        check(len(found) == len(expected) and max(abs(a - b) for a, b in zip(found, expected)) <= 20, f"{found}")


def run(name):
    with tempfile.TemporaryDirectory() as directory:
        globals()[name](pathlib.Path(directory))
    return name


with concurrent.futures.ThreadPoolExecutor(3) as workers:  # most of them wait for a server to start
    for done in workers.map(run, [name for name in globals() if name.startswith("test_")]):
        print(done)
