#!/usr/bin/env python3
"""What is marked shows at once in every picture, and in the volume's own fields."""

import re
import sys
import tempfile

from volumes import nifti, value
from zemtal_server import Server, check

# Where no mark shows: a byte holds no height that reliefs and contours begin at, and directions have no classes.
HEIGHTS = ["Z-Shade", "Akku-ZSH", "KES", "KE"]
WITHOUT_MARKS = {"Grey": [], "Class": HEIGHTS, "gradlite": HEIGHTS, "Zemtal": [], "Greyplane": ["NORMRGB"], "Greyplane12": []}


# Flesh with a core of bone.
def ct(x, y, z):
    far = (x - 16) ** 2 + (y - 16) ** 2 + (z - 16) ** 2
    return 900 if far < 40 else 300 if far < 150 else -1000


def main():
    with Server(sys.argv[1]) as server, tempfile.TemporaryDirectory() as folder:
        line = server.line()
        session = re.match("300 ([0-9a-f]{32}) ", line.reply("SESSION_SHOW"))[1]
        owner = {"Cookie": f"session{server.port:05d}={session}"}

        def draw(view="Main"):
            line.command(f"CECHO ${{$root.view.{view}.changed |= 0x408}}")
            status, _, png = server.request("GET", f"/View/PNG/0/ByPos/{view}/0/0/0", headers=owner)
            check(status == 200, f"picture: {status}")
            return png

        def field_names():
            return re.findall(r"303-(\w+) \(", line.reply("FIELD_SHOW ."))

        line.command("CECHO ${$root.view.Main.size.x = 120, $root.view.Main.size.y = 100, $root.view.Main.viewflags |= 2}")
        with open(f"{folder}/ct.nii", "wb") as file:
            file.write(nifti(32, ct))
        line.command(f"LOAD {folder}/ct.nii")
        line.command("! generic/view/present 3d")

        # A class that nobody may change any more shows, too.
        line.command("SET protected 3")
        for kind, without in WITHOUT_MARKS.items():
            line.command(f"! generic/view/type {kind}")
            modes = re.findall("300-(.*)", line.reply("RENDERER_MODE"))
            check(set(without) < set(modes), f"{kind} has other modes: {modes}")
            for mode in modes:
                if mode in without:
                    continue
                line.command(f"! generic/view/mode {mode}")
                before = draw()
                # A disc through the middle, which also cuts the surface.
                check(line.command("MARKC_CUBE i 0 0 14 31 31 18 0 3")[0] == "305 O.K. 5120 voxels changed", "not marked")
                marked = draw()
                check(marked != before, f"{kind} {mode}: the mark does not show")
                line.command("MARKC_ALL 0")
                check(draw() == before, f"{kind} {mode}: the mark is still there")
        check(line.command("SET protected") == ["303 O.K. 3"], "the protected classes are other ones")
        line.command("SET protected !0-")

        # Greys that were filtered.
        for kind in ("Class", "gradlite"):
            line.command(f"! generic/view/type {kind}")
            before = draw()
            line.command("MARKGG_ADD 200")
            check(draw() != before, f"{kind}: the greys are old")
            line.command("MARKGG_ADD -200")
            check(draw() == before, f"{kind}: the greys are others")

        # Another view draws the same volume in another way.
        for command in ("VIEW_ADD Other 120 100", "VIEW_SET Other", "! generic/view/present 3d", "! generic/view/type Zemtal",
                        "! generic/view/mode XYZ"):
            check(line.command(command)[0][0] == "3", command)
        before = [draw(view) for view in ("Main", "Other")]
        line.command("MARKC_CUBE i 0 0 14 31 31 18 0 3")
        after = [draw(view) for view in ("Main", "Other")]
        check(after[0] != before[0] and after[1] != before[1], "a view does not show the mark")
        line.command("MARKC_ALL 0")
        check([draw(view) for view in ("Main", "Other")] == before, "a view still shows the mark")
        line.command("VIEW_DEL Other")
        line.command("VIEW_SET Main")

        # Painting with the view, and tags by the renderer's own command, reach the volume and its file.
        line.command("! generic/view/type Class")
        before = draw()
        line.command("CECHO ${$root.view.Main.colorize = 5, $root.view.Main.viewflags |= 16}")
        draw()
        line.command("CECHO ${$root.view.Main.viewflags &= ~16}")
        check(draw() != before, "what was painted does not show")
        painted = line.command("FINDVOXELCUBE c 5")
        check("-1" not in painted[0], f"nothing is painted: {painted}")
        grey = int(value(line, "$root.func.mirel.getvoxelnorm(16, 16, 16)"))
        line.command(f"CLASS_MARKCC {grey >> 12} 7")
        tagged = value(line, "$root.func.mirel.getvoxelnorm(16, 16, 16)")
        check(tagged == str(7 << 12 | grey & 0xfff), f"{grey} became {tagged}")
        draw()
        check(len(field_names()) > 3, "the renderer draws the volume's own fields")
        for command in (f"SAVE {folder}/marked.3d32", f"LOAD {folder}/marked.3d32"):
            check(line.command(command)[0][0] == "3", command)
        check(line.command("FINDVOXELCUBE c 5") == painted, "the marks are not in the file")
        check(value(line, "$root.func.mirel.getvoxelnorm(16, 16, 16)") == tagged, "the tags are not in the file")
        check(sorted(field_names()) == ["Class", "Depth", "Norm"], f"{field_names()} in the file")


if __name__ == "__main__":
    main()
