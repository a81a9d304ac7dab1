#!/usr/bin/env python3
"""Scans that were only loaded show what is in them: as a body, and in slices that lie as people expect."""

import pathlib
import re
import struct
import sys
import tempfile
import zlib

import dicom
from volumes import nifti, numbers, value
from zemtal_server import Server, check


def rows(png):
    """The bytes of a picture that was sent without filters."""
    at, pixels = 8, b""
    while at < len(png):
        length, kind = struct.unpack(">I4s", png[at:at + 8])
        content = png[at + 8:at + 8 + length]
        if kind == b"IHDR":
            width, height = struct.unpack(">II", content[:8])
        elif kind == b"IDAT":
            pixels += content
        at += length + 12
    pixels = zlib.decompress(pixels)
    return [pixels[y * (3 * width + 1) + 1:(y + 1) * (3 * width + 1)] for y in range(height)]


def brightness(picture, x, y):
    """Around a place, as shares of the width and the height."""
    row, column = int(y * len(picture)), int(x * len(picture[0]) / 3)
    return sum(picture[row][3 * column:3 * column + 3]) // 3


def width(picture):
    """Of what the upper half shows."""
    lit = {x // 3 for row in picture[:len(picture) // 2] for x, level in enumerate(row) if level > 60}
    return max(lit) - min(lit) if lit else 0


# A ball of flesh with a bone in front, above and to the patient's right, and labels in its place.
def ct(x, y, z):
    inside = (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2 < 225
    bone = (x - 26) ** 2 + (y - 26) ** 2 + (z - 26) ** 2 < 16
    return 1000 if bone else 40 if inside else -1000


def labels(x, y, z):
    return {1000: 7, 40: 3, -1000: 0}[ct(x, y, z)]


# Labels of a few voxels, with gaps between them.
def atlas(x, y, z):
    return max(0, ((x + 5 * (y // 3) + 7 * (z // 3)) // 3 * 37 + y // 3 * 11 + z // 3 * 23) % 100 - 30)


# Three quarters of what is no air are blood with a contrast medium, as in a heart.
def angiogram(x, y, z):
    return -1000 if x < 8 else (40 if x < 16 else 400) + (7 * x + 5 * y) % 31


# A scan of 8 bits that was cut off below flesh: within a noisy skin all voxels are equal.
def clipped(x, y, z):
    depth = min(x, y, z, 39 - x, 39 - y, 39 - z)
    return 0 if depth < 4 else 80 if depth > 6 else 60 + (31 * x + 17 * y + 7 * z) % 90


# A ball of one matter, with a soft edge: nothing is brighter than its inside.
def phantom(x, y, z):
    return max(0, min(1000, int(500 * (17 - ((x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2) ** 0.5))))


# Muscles below fat, which is a little darker than matter on average.
def layers(x, y, z):
    radius = ((x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2) ** 0.5
    return 0 if radius > 18 else (900 if radius > 13 else 1050) + (31 * x + 17 * y + 7 * z) % 50


# A brain with more here and less there than on average, around which there is nothing.
def signed_map(x, y, z):
    inside = (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2 < 225
    return 0 if not inside else (x - 20) * 20


# A head in a CT that was turned to lie as others do, which left nothing in the corners.
def turned(x, y, z):
    return 0 if abs(x - y) > 16 or abs(x + y - 39) > 16 else ct(x, y, z) + (31 * x + 17 * y + 7 * z) % 20


# A belly that fills the picture but for a little air, and what was left of it when it was turned.
def belly(x, y, z):
    return (-1000 if x < 2 else 40) + (31 * x + 17 * y + 7 * z) % 20


def turned_belly(x, y, z):
    return belly(x, y, z) if 8 <= y < 36 else 0


# A head from which the same one was taken away, when it lay a little aside: noise is left, and edges.
def moved(x, y, z):
    seen = (x - 20) ** 2 + (y - 20) ** 2 < 380
    return ct(x + 4, y, z) - ct(x, y, z) + (31 * x + 17 * y + 7 * z) % 21 - 10 if seen else 0


# Blood that flows down in an MR of phases: what lies still is near 0, and air anywhere.
def flow(x, y, z):
    place = (x - 20) ** 2 + (y - 20) ** 2
    if place > 380:
        return (7919 * x * y + 4729 * y * z + 31 * x * z * z) % 8191 - 4095
    return -1500 if place < 9 else (31 * x + 17 * y + 7 * z) % 121 - 60


# A body in a scan whose voxels were repeated.
def enlarged(x, y, z):
    x, y, z = x // 6, y // 6, z // 6
    return 400 + (31 * x * y + 17 * y * z + 7 * x * x + 5 * z * z) % 37 if (2 * x - 5) ** 2 + (2 * y - 5) ** 2 < 28 else 0


# Its air alone, as when lungs were cut out.
def lungs(x, y, z):
    return min(turned(x, y, z), 0) if (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2 < 300 else 0


# A tracer that some organs take up, and tumours much more.
def tracer(x, y, z):
    place = (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2
    return 0 if place > 225 else (1500 if place < 16 else 400 if x < 14 else 100) + (31 * x + 17 * y + 7 * z) % 30


# A bladder where the tracer gathers, a hundred times as bright as the body.
def bladder(x, y, z):
    hot = (x - 20) ** 2 + (y - 20) ** 2 + (z - 12) ** 2 < 9
    return 20000 if hot else (100 if (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2 < 225 else 0) + (31 * x + 17 * y + 7 * z) % 5


# Flesh in a CT whose scanner wrote less than air around the circle that it saw.
def padded(x, y, z):
    if (x - 20) ** 2 + (y - 20) ** 2 > 380:
        return -3024
    return (40 if (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2 < 100 else -1000) + (31 * x + 17 * y + 7 * z) % 30


# Cells that shine in a microscope, and what its camera counts of nothing.
def cells(x, y, z):
    if any((x - a) ** 2 + (y - b) ** 2 + (z - c) ** 2 < 25 for a, b, c in ((8, 9, 20), (30, 12, 8), (20, 20, 20), (12, 31, 30))):
        return 10 * x
    return (31 * x + 17 * y + 7 * z) % 7 // 4


# Vessels that shine in an MR.
def vessels(x, y, z):
    place = (x - 20) ** 2 + (y - 20) ** 2 + (z - 20) ** 2
    return 0 if place > 225 else (1500 if (y - 20) ** 2 + (z - 20) ** 2 < 4 else 200) + (31 * x + 17 * y + 7 * z) % 30


def greys_fit(line, folder):
    """Slices are neither white nor black, and scans not taken for labels."""
    for name, grey in (("atlas", atlas), ("angiogram", angiogram), ("clipped", clipped), ("turned", turned), ("belly", belly),
                       ("turned_belly", turned_belly), ("moved", moved), ("flow", flow), ("enlarged", enlarged),
                       ("lungs", lungs), ("tracer", tracer), ("cells", cells), ("vessels", vessels)):
        with open(f"{folder}/{name}.nii", "wb") as file:
            file.write(nifti(40, grey))
    # Scanners choose another window for each slice: the first ones hold little.
    (folder / "series").mkdir()
    for z in range(5):
        window = {tag: dicom.numbers(tag, number) for tag, number in (("0028,1050", 100 * z + 50), ("0028,1051", 200 * z + 20))}
        dicom.write(folder / "series" / f"{z}.dcm", [20 * i for i in range(64)], 8, 8, z, g0028_0030=[1.0, 1.0],
                    g0020_0032=[0.0, 0.0, float(z)], g0020_0037=[1.0, 0, 0, 0, 1.0, 0], further=window)
    # The first time point of a diffusion series is much brighter than the others. Before a tracer arrives there is nothing.
    tissue, signed = [0 if i < 32 else 1000 + i for i in range(64)], [0 if i < 32 else 100 * (i % 8) - 400 for i in range(64)]
    for name, pixels, first, later in (("diffusion", tissue, 4, 1), ("uptake", tissue, 0, 4), ("changes", signed, 0, 4)):
        (folder / name).mkdir()
        for time in range(8):
            dicom.write(folder / name / f"{time}.dcm", [pixel * (later if time else first) // 4 for pixel in pixels], 8, 8, time,
                        signed=True, g0018_1060=float(time), g0020_0032=[0.0, 0.0, 0.0], g0020_0037=[1.0, 0, 0, 0, 1.0, 0])
    # A mask was taken away, and 1000 added: neither the window of an X-ray nor that of a CT suits the difference.
    for name, modality in ("mask", "XA"), ("bones", "CT"):
        (folder / name).mkdir()
        window = {tag: dicom.numbers(tag, number) for tag, number in (("0028,1050", 128), ("0028,1051", 50))}
        dicom.write(folder / name / "0.dcm", [1300 if i % 16 == 5 else 990 + 7 * i % 20 for i in range(256)], 16, 16, 0,
                    g0008_0060=modality, further=window)
    # Cone beams tell no true Hounsfield units: flesh around teeth is as bright as bone elsewhere. Of lungs that were cut out of
    # a CT nothing is as bright as flesh. A window that covers all greys says nothing, but a wide one for bones does. Where there
    # is no air, as within a head, flesh is the darkest.
    for name, centre, width, grey in (("teeth", 1000, 4000, lambda i: 2600 if i % 16 == 5 else 500 if i > 64 else -900),
                                      ("cut", 0, 0, lambda i: -850 if i > 128 else -1024),
                                      ("skull", 500, 2500, lambda i: 1100 if i % 16 == 5 else 20 if i > 64 else -1000),
                                      ("brain", 0, 0, lambda i: 1100 if i % 16 == 5 else 20)):
        (folder / name).mkdir()
        window = {tag: dicom.numbers(tag, number) for tag, number in (("0028,1050", centre), ("0028,1051", width))}
        dicom.write(folder / name / "0.dcm", [grey(i) + 71 * i % 130 for i in range(256)], 16, 16, 0, signed=True,
                    g0008_0060="CT", further=window if width else None)
    # Blood with a contrast medium, from which the CT before it was taken away.
    (folder / "blood").mkdir()
    dicom.write(folder / "blood" / "0.dcm", [0 if i < 64 else 350 if i % 16 == 5 else 37 * i % 121 - 60 for i in range(256)], 16, 16, 0,
                signed=True, g0008_0060="CT")
    # What was marked in a CT, in its place.
    (folder / "marks").mkdir()
    dicom.write(folder / "marks" / "0.dcm", [int(i > 30) for i in range(64)], 8, 8, 0, g0008_0060="CT")
    for name, darkest, brightest in (("atlas.nii", (0, 0), (511, 511)),
                                     ("angiogram.nii", (-300, 0), (500, 900)), ("clipped.nii", (0, 0), (80, 200)),
                                     ("turned.nii", (-160, -160), (240, 240)), ("belly.nii", (-160, -160), (240, 240)),
                                     ("turned_belly.nii", (-160, -160), (240, 240)), ("lungs.nii", (-1000, -900), (900, 1000)),
                                     ("moved.nii", (-1100, -1000), (1000, 1100)), ("flow.nii", (-4095, -4095), (3000, 4095)),
                                     ("enlarged.nii", (0, 0), (430, 436)), ("blood", (-350, -350), (350, 350)),
                                     ("tracer.nii", (0, 0), (1000, 1530)),
                                     ("cells.nii", (0, 0), (200, 340)),
                                     ("vessels.nii", (0, 0), (250, 700)),
                                     ("series", (40, 40), (459, 459)), ("diffusion", (0, 0), (1063, 1063)),
                                     ("uptake", (0, 0), (1063, 1063)), ("changes", (-400, -400), (400, 400)),
                                     ("mask", (990, 990), (1005, 1300)), ("bones", (990, 990), (1005, 1300)),
                                     ("teeth", (-1000, -700), (1500, 2800)), ("cut", (-1024, -1000), (-850, -500)),
                                     ("skull", (-750, -750), (1749, 1749)), ("brain", (-160, -160), (240, 240)),
                                     ("marks", (0, 0), (1, 1))):
        line.command(f"LOAD {folder}/{name}")
        line.command("! generic/view/present axial")
        window = "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow"
        for end, (least, most) in (("min", darkest), ("max", brightest)):
            found, = numbers(line, f"{window}.{end}")
            check(least <= found <= most, f"{name}: {end} {found}")
        middle = numbers(line, *(f"$root.func.mirel.globaltolocalmove($root.view.Main.cam.pos).{axis}" for axis in "xyz"))
        check(middle[0] > 0 and middle[2] >= 0, f"{name}: looks at {middle}")  # not past the volume
        check(abs(middle[2] % 1 - 0.5) < 0.01, f"{name}: looks between slices at {middle}")


def main():
    with Server(sys.argv[1]) as server, tempfile.TemporaryDirectory() as folder:
        line = server.line()
        session = re.match("300 ([0-9a-f]{32}) ", line.reply("SESSION_SHOW"))[1]
        owner = {"Cookie": f"session{server.port:05d}={session}"}
        line.command("CECHO ${$root.view.Main.size.x = 200, $root.view.Main.size.y = 200, $root.view.Main.viewflags |= 2}")

        def picture_now():
            line.command("CECHO ${$root.view.Main.changed |= 0x408}")
            status, _, picture = server.request("GET", "/View/PNG/0/ByPos/Main/0/0/0", headers=owner)
            check(status == 200, f"no picture: {status}")
            return rows(picture)

        def show(kind, macro="present"):
            check(line.command(f"! generic/view/{macro} {kind}")[0].startswith("303 "), kind)
            return picture_now()

        for name, grey in (("ct", ct), ("labels", labels)):
            path = f"{folder}/{name}.nii"
            with open(path, "wb") as file:
                file.write(nifti(40, grey))
            line.command(f"LOAD {path}")
            body = show("3d")
            check(brightness(body, 0.5, 0.5) > 30 > brightness(body, 0.02, 0.02), f"{name}: a body on black")
            # The bone lies on the left side of pictures that look at the patient, and above the middle.
            places = {"axial": (0.33, 0.33), "coronal": (0.33, 0.33), "sagittal": (0.33, 0.33)}
            for kind, place in places.items():
                slice_through = show(kind)
                check(brightness(slice_through, 0.5, 0.5) > 30, f"{name}, {kind}: the middle")
                check(brightness(slice_through, 0.02, 0.02) < 30, f"{name}, {kind}: the background")
                direction = {"axial": "z", "coronal": "y", "sagittal": "x"}[kind]
                # On to the slice with the bone.
                world = {"x": -26, "y": -26, "z": 26}[direction]
                line.command(f"CECHO ${{$root.view.Main.cam.pos.{direction} = {world}.0}}")
                picture = picture_now()
                flesh, bone = brightness(picture, 0.5, 0.55), brightness(picture, *place)
                check(abs(bone - flesh) > 20, f"{name}, {kind}: bone {bone}, flesh {flesh}")
            check(value(line, "$root.view.Main.camgeometry") == "4", "slices have a camera of their own")

        # What a scanner writes beside its circle changes neither a body nor a slice, whether the file has a unit or not.
        for unit in "HU", "US":
            pictures = []
            for name, grey in ("padded", padded), ("air", lambda x, y, z: max(-1000, padded(x, y, z))):
                with open(f"{folder}/{name}.nii", "wb") as file:
                    file.write(nifti(40, grey))
                line.command(f"LOAD {folder}/{name}.nii")
                line.command(f'CECHO ${{$root.vol.current.meta.hu.unit = "{unit}"}}')
                pictures.append(b"".join(show("3d") + show("axial")))
            difference = sum(abs(a - b) for a, b in zip(*pictures)) / len(pictures[0])
            check(difference < 10, f"a CT in {unit} changes by {difference} with what lies beside it")

        # A body is seen around its hot spots, and all of its slices.
        with open(f"{folder}/bladder.nii", "wb") as file:
            file.write(nifti(40, bladder))
        line.command(f"LOAD {folder}/bladder.nii")
        picture = show("3d")
        hot, body = brightness(picture, 0.5, 0.66), brightness(picture, 0.5, 0.4)
        check(hot > body + 60 and body > 15, f"a hot spot of {hot} in a body of {body}")
        picture = show("axial")
        check(brightness(picture, 0.1, 0.5) > 15 > brightness(picture, 0.05, 0.05), "a part of a slice")

        # What is marked, however small, stands in the glass of everything else.
        line.command(f"LOAD {folder}/ct.nii")
        solid = show("3d")
        line.command("MARKC_CUBE i 19 19 19 21 21 21 0 1")
        check(show("3d") != solid, "a small organ is hidden")
        # Who hides it finds it hidden by other types of renderers, until he asks for the same picture afresh.
        organ = "$root.renderer[$root.view.Main.getrenderer(-1)].clut[1].opacity"
        line.command(f"CECHO ${{{organ} = 0}}")
        for kind, macro, opacity in (("Class", "type", "0"), ("Grey", "type", "0"), ("3d", "present", "65535")):
            show(kind, macro)
            check(value(line, organ) == opacity, f"{kind}: {value(line, organ)}")
        # Marks on air, as in lungs, are seen as well.
        line.command("MARKCC 1-255 0")
        line.command("MARKC_CUBE i 15 35 15 25 39 25 0 2")
        marked = brightness(show("3d"), 0.3, 0.57)
        check(marked > 50, f"marks on air are black: {marked}")
        for mode in "Z-Shade", "Akku-ZSH", "KES":
            check(max(map(max, show(mode, "mode"))) > 100, f"marks are black in {mode}")
        for kind in "Class", "gradlite":
            show(kind, "type")
            check(brightness(show("MAP", "mode"), 0.1, 0.9) < 30, f"{kind} MAP: marks on air light up all of it")
        # They may reach into a corner.
        line.command("MARKC_CUBE i 0 0 0 12 12 12 0-255 5")
        for kind, mode in ("Grey", "KES"), ("Zemtal", "ZSH"):
            show(kind, "type")
            check(brightness(show(mode, "mode"), 0.1, 0.1) < 30, f"{kind} {mode}: a box around marks in a corner")

        # Deep inside a large body the glass is clearer.
        for command in ("VOL_ADD deep 160 160 160", "MARKC_SPHERE i 80 80 80 70 70 70 0 1", "MARKGC 1 500", "MARKCC 1 0",
                        "MARKC_SPHERE i 80 80 80 15 15 15 0 2"):
            line.command(command)
        picture = show("3d")
        organ, glass = brightness(picture, 0.5, 0.5), brightness(picture, 0.35, 0.5)
        check(organ > glass + 80, f"an organ like the glass before it: {organ}, {glass}")
        # The numbers of marks don't matter.
        line.command("MARKCC 2 200")
        for kind in "Class", "Greyplane12":
            picture = show(kind, "type")
            organ, glass = picture[100][300:303], brightness(picture, 0.35, 0.5)
            check(100 < max(organ) > min(organ) + 5 and glass > 10, f"{kind}: an organ of {list(organ)} in {glass}")
        # In micrometres a body of one metre is as far away as nothing else.
        line.command("CECHO ${" + ", ".join(f"$root.vol.current.scale.{axis} = 6250.0" for axis in "xyz") + "}")
        check(brightness(show("3d"), 0.5, 0.5) > 30, "nothing is seen of a large body")
        line.command("! generic/view/turn 200 0")
        check(brightness(picture_now(), 0.5, 0.5) > 30, "nothing is seen of it from behind")

        # A ball that is marked in a new volume, without any greys.
        line.command("VOL_ADD marks 40 40 40")
        check(not any(map(any, show("3d"))), "something shows of an empty volume")
        line.command("MARKC_SPHERE i 20 20 20 10 10 10 0 1")
        ball, cut = picture_now(), show("axial")
        check(brightness(ball, 0.5, 0.5) > 60 and brightness(ball, 0.1, 0.9) < 30, "no ball")
        check(brightness(cut, 0.5, 0.5) > 60 and cut[100][300:303] != cut[100][30:33], "no marks in a slice")
        for kind in "Zemtal", "Class", "gradlite":
            ball = show(kind, "type")
            check(brightness(ball, 0.5, 0.5) > brightness(ball, 0.4, 0.4) + 10 and brightness(ball, 0.1, 0.9) < 30, f"{kind}: no lit ball")
        show("Grey", "type")
        for mode in "Z-Shade", "Akku-ZSH":
            lit = sum(max(row[x:x + 3]) > 20 for row in show(mode, "mode") for x in range(0, len(row), 3))
            check(lit > 2500, f"{mode}: a ball full of holes, {lit} pixels")

        # Who chooses a renderer of planes by command gets the slice from before the body, too.
        line.command(f"LOAD {folder}/ct.nii")
        show("3d")
        line.command("RENDERER_TYPE Greyplane")
        check(brightness(show("axial", "slice"), 0.5, 0.5) > 30, "the slice lies before the volume")

        # Another type of renderer brings what it needs: without directions of surfaces the brightest greys. It doesn't
        # matter whether somebody has looked at the volume before.
        line.command(f"LOAD {folder}/ct.nii")
        at_once = show("Zemtal", "type")
        show("3d")
        check(show("Zemtal", "type") == at_once, "another picture at first")
        before = value(line, "$root.view.Main.cam.pos.x")
        check(brightness(show("Zemtal", "type"), 0.5, 0.5) > 100, "no projection")
        check(value(line, "$root.view.Main.cam.pos.x") == before, "the view is moved")
        check(brightness(show("Greyplane", "type"), 0.5, 0.5) > 30, "no slice")
        check(value(line, "$root.view.Main.camgeometry") == "4", "the camera of a body")

        check(brightness(show("ffmpeg", "type"), 0.5, 0.5) < 30, "without a video the slice before is still there")

        # Whatever else a renderer draws is made for it, and for nobody else: a body, neither a box nor nothing.
        line.command(f"LOAD {folder}/ct.nii")
        for kind, modes in {"Class": ["VR"], "gradlite": ["VR"], "Zemtal": ["XYZ", "KES", "GRY", "MIP"],
                            "Grey": ["KES", "Z-Shade", "MAP", "VR"]}.items():
            show(kind, "type")
            for mode in modes:
                picture = show(mode, "mode")
                check(max(map(max, picture)) > 100, f"{kind} {mode}: nothing")
                check(brightness(picture, 0.1, 0.9) < 30, f"{kind} {mode}: a box")
        check(line.command("GETSTATS 0")[0].startswith("303 Stats: Count=64000 Min=24 "), "the volume is another one")
        for place in (".", "/renderer/current/x"):
            check(line.command(f"FIELD_SHOWLINK {place}") == ["303-List follows:", "303 End of List."], f"a link is left: {place}")
        check(not any("_" in field for field in line.command("FIELD_SHOW .")), "a field is left")
        # All labels have surfaces, the first as well as the last, and so have a mask and both ends of a map, here of the
        # highest and lowest numbers that there are.
        for name, grey in (("mask", lambda x, y, z: int(labels(x, y, z) > 0)), ("raised", lambda x, y, z: phantom(x, y, z) + 20000),
                           ("ends", lambda x, y, z: 0 if not labels(x, y, z) else 32767 if x > 20 else -32768)):
            with open(f"{folder}/{name}.nii", "wb") as file:
                file.write(nifti(40, grey))
        for name, tones in {"labels": ["MAP"], "mask": ["MAP"], "ends": [], "raised": ["MAP"]}.items():
            line.command(f"LOAD {folder}/{name}.nii")
            whole = width(show("body"))
            for kind, modes in {"Class": ["VR"], "gradlite": ["VR"], "Zemtal": ["XYZ", "GRY", "VFG"],
                                "Grey": ["KES", "Z-Shade", "Akku-ZSH", "Gradient", "VR", *tones]}.items():
                show(kind, "type")
                for mode in modes:
                    picture = show(mode, "mode")
                    seen = width(picture)
                    check(abs(seen - whole) < 0.2 * whole, f"{name}, {kind} {mode}: {seen} pixels wide, not {whole}")
                    check(mode != "Gradient" or all(row[x] >= row[x + 2] for row in picture for x in range(0, len(row), 3)),
                          f"{name}: light in all colours")

        # Fog shows the surfaces of volumes that hold nothing else, also of large ones.
        for command in ("VOL_ADD shell 200 200 200", "MARKC_SPHERE i 100 100 100 80 80 80 0 1", "MARKC_SPHERE i 100 100 100 76 76 76 1 0",
                        "NORM2 1 0"):
            line.command(command)
        show("body")
        fog = brightness(show("VFG", "mode"), 0.5, 0.5)
        check(30 < fog < 200, f"fog on surfaces: {fog}")

        # The minerals of a stone may differ as much as the directions of surfaces do.
        for command in ("VOL_ADD stone 40 40 40", "MARKC_CUBE i 0 0 0 39 39 19 0 1", "MARKC_CUBE i 0 0 20 39 39 39 0 2", "MARKGC 1 18000",
                        "MARKGC 2 46600"):
            line.command(command)
        show("3d")
        check(value(line, "$root.scan.kind") != "surfaces", "minerals pass for directions")

        # Colours, too, are seen on black, whatever mode somebody chooses.
        for command in ("VOL_ADD colours 40 40 40", "MARKC_SPHERE i 20 20 20 10 10 10 0 200", "CECHO ${$root.vol.current.type = 2}"):
            line.command(command)
        show("body")
        for kind, mode in (("Grey", "Z-Shade"), ("Zemtal", "XYZ")):
            show(kind, "type")
            row = show(mode, "mode")[100]
            check(row[300] > 150 and not any(row[301:303]), f"{kind} {mode}: {list(row[300:303])} instead of red")
        # Bright ones are no directions of surfaces: they are seen in slices at first.
        line.command("MARKGC 200 64000")
        show("3d")
        check(value(line, "$root.view.Main.camgeometry") == "4", "colours pass for directions")

        # The pictures of a film are no body, and of the next one a picture is seen after the side of a body, too.
        frames = [(400 + 7 * i % 90) * (abs(i % 20 - 10) < 5) for i in range(400)] * 12
        for name in "first", "next":
            dicom.write(f"{folder}/{name}.dcm", frames, 20, 20, 0, g0008_0060="XA", g0028_0008=12,
                        further={"0018,1063": dicom.numbers("0018,1063", 66.7), "0018,1164": dicom.numbers("0018,1164", 0.4, 0.4)})
        line.command(f"LOAD {folder}/first.dcm")
        show("3d")
        check(value(line, "$root.view.Main.camgeometry") == "4", "a body of times")
        for steps, place in (-9999, 0.5), (1, 1.5):
            line.command(f"! generic/view/scroll {steps}")
            found, = numbers(line, "$root.func.mirel.globaltolocalmove($root.view.Main.cam.pos).z")
            check(abs(found - place) < 0.01, f"a film runs backwards: {found}")
        line.command(f"LOAD {folder}/ct.nii")
        show("coronal")
        line.command("CECHO ${$root.shown.watched = 1}")
        picture_now()
        line.command(f"LOAD {folder}/next.dcm")
        picture_now()
        check(value(line, "$root.func.mirel.getLocalAxis($root.view.Main.cam.dir)")[0] == "z", "a film from the side")
        line.command("CECHO ${$root.shown.watched = 0}")

        # What looks through several slices sees the only one, too, however large, and after a body.
        for edge in 1.0, 1000.0:
            dicom.write(f"{folder}/single.dcm", list(range(1600)), 40, 40, 0, g0028_0030=[edge, edge])
            line.command(f"LOAD {folder}/single.dcm")
            line.command("! generic/load/listed")
            single = show("axial")
            check(brightness(single, 0.5, 0.75) > 100, "no picture")
            for mode in "MIP", "MiIP":
                line.command(f"RENDERER_MODE {mode}")
                check(picture_now() == show(mode, "mode") == single, f"{mode} of a single picture with pixels of {edge} mm")
        line.command("CECHO ${$root.renderer[$root.view.Main.getrenderer(-1)].maxdepth = 1000000.0}")
        check(show("MIP", "mode") == single, "MIP as deep as a body")

        # Pictures show the letter at their edge as well, which tells the side.
        body = [900 * ((x - 50) ** 2 + (y - 50) ** 2 < 400) + (x * y) % 7 for y in range(100) for x in range(100)]
        for y in range(2, 6):
            body[100 * y + 2:100 * y + 6] = [1000] * 4
        dicom.write(f"{folder}/marked.dcm", body, 100, 100, 0, g0028_0030=[1.0, 1.0])
        with open(f"{folder}/marked.ppm", "wb") as file:
            file.write(b"P6\n100 100\n255\n" + bytes(byte for grey in body for byte in (grey // 4, grey // 4, 0)))
        for name in "marked.dcm", "marked.ppm":
            line.command(f"LOAD {folder}/{name}")
            line.command("! generic/load/listed")
            corner = [max(row[:60]) for row in show("axial")[:20]]
            check(max(corner) > 150, f"{name}: no letter")
        # Where small values are white they are no background.
        greys = [(0 if min(x, y) < 40 else 1000) + x * y % 7 for y in range(100) for x in range(100)]
        dicom.write(f"{folder}/inverted.dcm", greys, 100, 100, 1, g0028_0030=[1.0, 1.0], g0028_0004="MONOCHROME1")
        line.command(f"LOAD -R {folder}/inverted.dcm")
        line.command("! generic/load/listed")
        check(brightness(show("axial"), 0.5, 0.1) > 150, "what is white was cut off")
        # Who moves the pointer down wants it darker there, too.
        black = "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow.max"
        before, _ = numbers(line, black, "$root.global.pointer.mouse.rel.y = 30")
        line.command("! generic/view/window")
        check(numbers(line, black)[0] < before - 50, "the window does not darken the picture")

        # What is merged into the room beside a scan shows as well.
        line.command(f"LOAD {folder}/ct.nii")
        whole = show("Zemtal", "type")
        for command in ("CECHO ${$root.vol.current.clip.max[2] = 10}", "VOL_CUT", "VOL_PAD 40 40 40",
                        f"MERGE {folder}/ct.nii"):
            check(line.command(command)[0][0] == "3", command)
        check(show("Zemtal", "type") == whole, "what was merged is missing")

        # The brightest greys of flesh and of a bone behind it differ.
        line.command(f"LOAD {folder}/ct.nii")
        show("Grey", "type")
        picture = show("MAP", "mode")
        check(60 < brightness(picture, 0.5, 0.6) < 200, "a silhouette")
        # A relief of bones leaves out the flesh before them.
        for command in ("MARKC_SPHERE i 20 20 20 15 15 15 0 1", "MARKGC_NOISE 40 0 1", "MARKC_SPHERE i 20 20 20 6 6 6 1 2",
                        "MARKGC_NOISE 40 1000 2", "MARKCC 1-2 0"):
            line.command(command)
        show("Grey", "type")
        relief = show("Akku-ZSH", "mode")
        bone, flesh = brightness(relief, 0.5, 0.5), brightness(relief, 0.5, 0.75)
        check(bone > 60 and flesh < 30, f"a relief of flesh: {flesh}, bone: {bone}")

        # Opacities that somebody chose last while he looks at other modes.
        for kind, own, others in ("Grey", "VR", ("KES", "Z-Shade")), ("Zemtal", "MIP", ("XYZ", "VFG")):
            show(kind, "type")
            show(own, "mode")
            line.command("CLUT_ALPHA 0-255 0 450 0")
            chosen = picture_now()
            for mode in others:
                show(mode, "mode")
                check(show(own, "mode") == chosen, f"{kind}: other opacities after {mode}")

        # Modes that look at the same surfaces share them, as large ones take long to make.
        show("XYZ", "mode")
        surfaces = '$root.func.mirel.fieldversion(, "Norm_" + $root.view.Main.getrenderer(-1))'
        made = value(line, surfaces)
        show("KES", "mode")
        check(value(line, surfaces) == made, "surfaces are made again")

        # A marked vessel keeps its colour in a projection: flesh before or behind it, which is darker, doesn't cover it.
        with open(f"{folder}/vessel.nii", "wb") as file:
            file.write(nifti(40, vessels))
        line.command(f"LOAD {folder}/vessel.nii")
        for command in "MARKCG 1000 65535 0 3", "MARKGC 3 900", "MARKC_CUBE i 14 14 6 26 26 9 0 1", "MARKGC 1 1500", "MARKCC 1 0":
            line.command(command)
        red, green, blue = show("Zemtal", "type")[100][300:303]
        check(red > 120 and red > green + 40 and red > blue + 40, f"a marked vessel is lost: {red} {green} {blue}")

        # Its surface shows in the modes that look for one.
        with open(f"{folder}/phantom.nii", "wb") as file:
            file.write(nifti(40, phantom))
        line.command(f"LOAD {folder}/phantom.nii")
        show("Grey", "type")
        for mode in "Gradient", "GaussInt":
            check(brightness(show(mode, "mode"), 0.5, 0.5) > 60, f"{mode}: no surface")
        # It is that of all matter, as in the first picture.
        with open(f"{folder}/layers.nii", "wb") as file:
            file.write(nifti(40, layers))
        line.command(f"LOAD {folder}/layers.nii")
        whole = width(show("body"))
        for mode in "Gradient", "GaussInt":
            seen = width(show(mode, "mode"))
            check(abs(seen - whole) < 0.1 * whole, f"{mode}: {seen} pixels of a body with {whole}")
        # So do those of a series.
        for command in ("VOL_ADD series 40 40 40 2", "MARKC_SPHERE i 20 20 20 10 10 10 0 1", "MARKGC_NOISE 200 400 1", "MARKCC 1 0"):
            line.command(command)
        show("body")
        check(max(map(max, show("Akku-ZSH", "mode"))) > 100, "no relief of a series")
        # Marks at a later time that is shown count like those at the first.
        for mark, time in (3, 1), (0, 0):
            line.command(f'CECHO ${{$root.func.mirel.setfield(, "Class", {mark}, 20, 20, 20, 1)}}')
            line.command(f"CECHO ${{$root.renderer[$root.view.Main.getrenderer(-1)].selectedpoint[3] = {time}}}")
            show("3d")
            check(value(line, "$root.scan.marked") == str(time), f"a series with class {mark} at its second time")

        # Directions that a slice got since it was looked at are known to whoever wants to see them: the page tells of none else.
        show("axial")
        for command in ("MARKCG 500 65535 0 1", "NORM2 1-255 34"):
            check(" 0 " not in line.command(command)[0], command)
        for mode, directions in (("GREY", "0"), ("NORMRGB", "1")):
            show(mode, "mode")
            check(value(line, "$root.scan.surfaces") == directions, f"{mode}: directions")

        # Bright greys of 16 bits are no directions.
        scaled = "CECHO ${$root.vol.current.meta.hu.factor = 0.5}"
        for greys in (["MARKGC_NOISE 20000 42000 0-1"], ["MARKGC_NOISE -d spikes 0.5 65534 1"],
                      ["MARKGC_NOISE 32000 30000 1", scaled], ["MARKGC_NOISE 5000 57000 1"]):
            for command in ("VOL_ADD bright 40 40 40", "MARKC_SPHERE i 20 20 20 10 10 10 0 1", *greys):
                line.command(command)
            show("3d")
            check(value(line, "$root.scan.surfaces") == "0", f"bright greys pass for directions: {greys}")

        # Of labels with large numbers the smallest ones show, too.
        with open(f"{folder}/numbered.nii", "wb") as file:
            file.write(nifti(40, lambda x, y, z: {7: 2035, 3: 1, 0: 0}[labels(x, y, z)]))
        line.command(f"LOAD {folder}/numbered.nii")
        check(brightness(show("axial"), 0.5, 0.5) > 60, "a label passes for the ground")

        # Of a few specks a slice through one shows, not that between them.
        for brightest in 500, 900:
            with open(f"{folder}/specks.nii", "wb") as file:
                file.write(nifti(40, lambda x, y, z: {(2, 2, 2): 500, (10, 10, 10): brightest}.get((x // 3, y // 3, z // 3), 0)))
            line.command(f"LOAD {folder}/specks.nii")
            check(max(map(max, show("axial"))) > 150, "a slice between specks")

        # A scan whose voxels were repeated holds no labels.
        with open(f"{folder}/repeated.nii", "wb") as file:
            file.write(nifti(40, lambda x, y, z: 100 + (331 * (x // 4) + 177 * (y // 4) + 79 * (z // 4)) % 900))
        line.command(f"LOAD {folder}/repeated.nii")
        row = show("axial")[100]
        check(all(row[x] == row[x + 1] == row[x + 2] for x in range(0, len(row), 3)), "greys have colours")

        # Nor does one of few decays.
        for kind, labelled in (("OT", "1"), ("NM", "0")):
            counts = [labels(x, y, z) for z in range(40) for y in range(40) for x in range(40)]
            dicom.write(f"{folder}/counts.dcm", counts, 40, 40, 1, g0008_0060=kind, g0028_0008=40, g0028_0030=[1.0, 1.0])
            line.command(f"LOAD {folder}/counts.dcm")
            show("axial")
            check(value(line, "$root.scan.labels") == labelled, f"{kind}: labels")

        # The ground of a map is black, and what lies above and below it has colours of its own.
        with open(f"{folder}/map.nii", "wb") as file:
            file.write(nifti(40, signed_map))
        line.command(f"LOAD {folder}/map.nii")
        picture = show("axial")
        row = picture[100]
        less, more = row[3 * 130:3 * 130 + 3], row[3 * 70:3 * 70 + 3]
        check(max(row[:3] + row[3 * 100:3 * 100 + 3]) < 60, "the ground shows")
        check(any(map(max, show("3d"))) and value(line, "$root.view.Main.camgeometry") == "0", "no body of a map")
        check(more[0] > more[2] + 40 and less[2] > less[0] + 40, f"{list(more)} above, {list(less)} below the ground")
        # Surfaces have nothing around them, also where one side goes much farther than the other.
        with open(f"{folder}/rise.nii", "wb") as file:
            file.write(nifti(40, lambda x, y, z: max(4 * signed_map(x, y, z), -300)))
        line.command(f"LOAD {folder}/rise.nii")
        show("Grey", "type")
        picture = show("Gradient", "mode")
        check(value(line, "$root.scan.map") == "1" and 0 < width(picture) < 150, f"{width(picture)} pixels of a map")

        # Those of linear models have noise where there is no activity.
        with open(f"{folder}/design", "w") as file:
            file.write(10 * "1 0\n1 1\n")
        for command in ("VOL_ADD noise 40 40 20", "MARKGC_NOISE -s 1 100 500", "FIELD_ADD design f64 2 2 20",
                        f"FIELD_LOAD_ASCII design {folder}/design", "VOL_GLM . activity z design 1"):
            check(line.command(command)[0][:2] == "30", command)
        show("axial")
        check(value(line, "$root.scan.map") == "1", "noise passes for a scan")

        # Between two labels no others show.
        line.command(f"LOAD {folder}/labels.nii")
        show("body")
        check(show("IPIVR", "mode") == show("VR", "mode"), "the colour of another label")

        # What is not there changes nothing.
        for macro in "present", "type", "mode":
            reply = line.command(f"! generic/view/{macro} NOSUCH")
            check(reply[-1].endswith(" rc=1.") and picture_now() == show("VR", "mode"), f"{macro}: {reply}")

        # Greys that are multiplied look as before.
        line.command(f"LOAD {folder}/vessel.nii")
        before = brightness(show("axial"), 0.5, 0.3)
        line.command("MARKGG_MULT 10")
        after = brightness(show("axial"), 0.5, 0.3)
        check(60 < before < 180 and abs(after - before) < 10, f"greys of {before} became {after}")

        # Videos lie on the volume's x-y plane and hang upright; slices are seen from the feet again afterwards.
        for kind, right, down in (("ffmpeg", "x+", "y+"), ("Greyplane", "x-", "y-")):
            line.command(f"! generic/view/type {kind}")
            axes = [value(line, f"$root.func.mirel.getLocalAxis($root.view.Main.cam.{way})") for way in ("right", "down")]
            check(axes == [right, down], f"{kind}: {axes}")

        # Of a heart's short-axis slices the rows come closest to two of the patient's axes. Each kind still has its own.
        turn = (0.656, 0.753, -0.027), (0.429, -0.344, 0.834), (0.620, -0.560, -0.550)
        places = [(f"turn[{row}].{axis}", part) for row, parts in enumerate(turn) for axis, part in zip("xyz", parts)]
        line.command("CECHO " + " ".join(f"${{$root.vol.current.{place} = {part}}}" for place, part in places))
        axes = []
        for kind in "axial", "coronal", "sagittal":
            show(kind)
            axes.append(value(line, "$root.func.mirel.getLocalAxis($root.view.Main.cam.dir)"))
        check(axes == ["y+", "x+", "z-"], f"slices across {axes}")

        # What a script saves without ever aiming a view is seen from the front, too, and so is what was saved while a
        # slice was in view.
        for aimed in (), ("! generic/view/present axial",):
            for command in ("LOAD {}/ct.nii", *aimed, "SAVE {}/saved.3d32", "LOAD {}/saved.3d32",
                            "! generic/view/present 3d"):
                line.command(command.format(folder))
            ahead = numbers(line, "$root.view.Main.cam.dir.y")[0]
            check(ahead > 0.8, f"after {aimed or 'nothing'} a saved body is seen {ahead} from the front")
        # It begins afresh from there, however it was turned when its picture was saved. Only a file brings that along.
        for saved, stays in (["VIEW_SAVE {}/turned.png"], False), (["SAVE {}/saved.3d32", "LOAD -r {}/saved.3d32"], True):
            for command in ("! generic/view/turn 0 200", *saved, "! generic/view/present 3d"):
                line.command(command.format(folder))
            turned = numbers(line, "$root.view.Main.cam.dir.y")[0] != ahead
            check(turned == stays, f"after {saved[-1]} the body is {'still' if turned else 'no longer'} turned")

        # Opacity by grey values: what is darker than everything hides nothing, the whole range all.
        line.command(f"LOAD {folder}/ct.nii")
        show("3d")
        for lowest, highest, seen in ((-9000, -8000, True), (-9000, 9000, False)):
            check(line.command(f"CLUT_ALPHA -g 0-255 {lowest} {highest} 0") == ["301 O.K."], "the opacity")
            picture = picture_now()
            check((brightness(picture, 0.5, 0.5) > 30) == seen, f"opacity 0 from {lowest} to {highest}")

        # The flesh around what is marked doesn't stain it.
        line.command("MARKC_SPHERE i 20 20 20 10 10 10 0 5")
        show("3d")
        for mode in "Gradient", "Grad2", "GaussReg", "GaussInt":
            lit = [row[x:x + 3] for row in show(mode, "mode") for x in range(0, len(row), 3) if max(row[x:x + 3]) > 60]
            blue = [blue > red for red, green, blue in lit]
            check(len(blue) > 500 and all(blue), f"{mode}: {blue.count(False)} of {len(blue)} pixels are not blue")

        # Several slices in one picture are seen whole: with flesh in the middle of each and black between them.
        line.command("CECHO ${$root.view.Main.mosaic.x = 2, $root.view.Main.mosaic.y = 2}")
        several = show("axial")
        for x, y in ((0.25, 0.25), (0.75, 0.25), (0.25, 0.75), (0.75, 0.75)):
            check(brightness(several, x, y) > 30, f"the slice at {x}, {y}")
        check(brightness(several, 0.5, 0.5) < 30, "slices are cut")
        greys_fit(line, pathlib.Path(folder))


if __name__ == "__main__":
    main()
