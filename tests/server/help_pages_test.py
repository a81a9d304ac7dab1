"""Every command has a help page, and the examples on the pages are true."""

import os
import pathlib
import re
import shlex
import subprocess
import sys
import textwrap

from zemtal_server import SECRET, Server, check, free_port

program = sys.argv[1]
pages = pathlib.Path(program).resolve().parent.parent / "share/mirel/help/commands"


def registered_commands(line):
    """Names, without the titles of modules and sections."""
    return [row[6:].split()[0] for row in line.command("HELP COMMAND *") if row.startswith("300-  ")]


def examples(page):
    """Commands with their answers: indented lines, the commands behind "> "."""
    steps = []
    for block in page.read_text(encoding="ascii").split("\n\n"):
        for line in block.splitlines() if block.startswith("    > ") else []:
            if line.startswith("    > "):
                steps.append((line[6:], []))
            else:
                steps[-1][1].append(line[4:])
    return steps


def script(page, start="# "):
    """The first indented block that begins so, as a rule with a remark."""
    return next(textwrap.dedent(block) for block in page.read_text(encoding="ascii").split("\n\n")
                if block.startswith("    " + start))


with Server(program) as server:
    commands = registered_commands(server.line())
    missing = [name for name in commands for ending in ("txt", "html") if not (pages / f"{name}.{ending}").exists()]
    check("HELP" in commands and not missing, f"no help page: {missing}")
    for page in sorted(pages.glob("*.txt")):
        line = server.line()
        for command, expected in examples(page):
            answer = line.command(command)
            check(answer == expected, f"{page.name}: > {command}\nexpected: {expected}\nreceived: {answer}")
        line.close()

    # Words of people who know no command yet.
    for word, command in {"segment": "MARKCG", "measure": "GETSTATS", "smooth": "FILTSEP_MEDIAN",
                          "threshold": "MARKCG", "outline": "MESH_MEASURE"}.items():
        found = [row[5:].split()[0] for row in server.line().command(f"APROPOS {word}")[:-1]]
        check(command in found, f"{word}: {found}")

    # The guide to functions names all that there are.
    line = server.line()
    line.command("DECLARE struct $file")
    line.command('CECHO .${$file = $root.func.file.open("functions", "wct"), '
                 "$root.func.var.serialize($file, $root.func), $file.close()}")
    functions = re.findall(r"\(function\) +(\w+):", (server.work / "functions").read_text())
    described = set(re.findall(r"\w+", (pages / "FUNCTIONS.txt").read_text()))
    check("sqrt" in functions and described.issuperset(functions), f"not in the guide: {set(functions) - described}")

    # The script of the guide writes a table of a folder's scans, which tells of damaged ones.
    server.write("macros/table", script(pages / "SCRIPTS.txt") + "\n")
    server.line().command("! table data")
    table = (server.work / "volumes.csv").read_text().splitlines()
    check(table[:2] == ["name,x,y,z,average", "2x2x2.3d32,2,2,2,1003.000000"] and len(table) == 9, table)
    check("cut_short.3d32,,,,not measured" in table, table)

    # That of linear models finds what changes with the task: half of a small head.
    task, active = [0, 0, 1, 1] * 3, [x < 2 for _ in range(16) for x in range(4)]
    greys = [500 + 20 * on * here + (7 * i + 5 * t) % 11 for t, on in enumerate(task) for i, here in enumerate(active)]
    server.write("macros/active", script(pages / "VOL_GLM.txt") + "\n")
    (server.work / "greys").write_text("\n".join(map(str, greys)))
    (server.work / "design").write_text("".join(f"{on} 1\n" for on in task))
    for command in ("VOL_ADD head 4 4 4 12", "FIELD_LOAD_ASCII Norm greys", "SAVE head.nd32",
                    "! active head.nd32 design 0 4.5 active.csv"):
        answer = line.command(command)
        check(answer[0].startswith("30"), f"{command}: {answer}")
    table = (server.work / "active.csv").read_text().splitlines()
    check(len(table) == 2 and table[1].startswith("32,32.000000,"), table)

    # So does the program in Python with pictures; the page of what fails is none.
    server.write("pictures.py", script(pages / "CLIENTS.txt") + "\n" + script(pages / "CLIENTS.txt", "program.run"))
    told = subprocess.run([sys.executable, server.share / "pictures.py", server.work / "data", str(server.port)],
                          cwd=server.work, env={**os.environ, "HOME": str(server.home)}, capture_output=True,
                          text=True, timeout=300, check=True)
    pictures = sorted(set(server.work.glob("*.png")) - set(server.work.glob("slice*")))
    check(len(pictures) == 5 and all(file.read_bytes().startswith(b"\x89PNG") for file in pictures), (told, pictures))
    check((server.work / "slice000.png").exists(), "no slices")
    check("cut_short.3d32 504 Error: File not found or unreadable." in told.stdout, told)

    # That of outlines marks what lies inside of one with a bay, a hole and corners beyond the volume.
    server.write("macros/outlines", script(pages / "SEGMENT.txt", "# outlines") + "\n")
    (server.work / "organ.txt").write_text("1 -2 0.5 11.5 0.5 11.5 7.5 5.2 2.6 1 7.5\n1 2 1 4 1 4 3 2 3\n")
    for command in ("VOL_ADD scan 12 9 2", "MARKC_CUBE i 10 0 0 10 8 1 0 7", "! outlines organ.txt 2",
                    "FIELD_SAVE_ASCII Class marks"):
        line.command(command)
    marks = "".join((server.work / "marks").read_text().split())
    check(textwrap.wrap(marks, 12) == ["000000000070"] * 10 + [
        "220022222272", "220022222272", "222220222272", "222200022272", "222200000272", "022000000072", "020000000072",
        "000000000070"], marks)

    # A ball that grows, of which each phase has come by itself, is joined and measured as the guide to hearts says.
    guide = pages / "HEART.txt"
    server.write("macros/heart", script(guide) + "\n")
    line.command("VOL_DEL *")
    for milliseconds, radius in (200, 3), (0, 1), (100, 2):
        for command in (f"VOL_ADD phase{radius} 9 9 9", f"MARKC_CUBE i {4 - radius} {4 - radius} {4 - radius} "
                        f"{4 + radius} {4 + radius} {4 + radius} 0 1", "MARKGC 1 900", "MARKC_ALL 0", "CECHO "
                        f'.${{$root.func.mirel.meta.set(, "Dicom/(0018,1060)TriggerTime", "{milliseconds}")}}'):
            line.command(command)
    for command in script(guide, "VOL_GROUP cluster").splitlines():
        check(line.command(command)[0].startswith("304"), command)
    for command in "! generic/view/present axial", "CECHO ${$root.view.current.zoom = 12.0}", "! heart 4 4 4 600":
        line.command(command)
    table = (server.work / "heart.csv").read_text().splitlines()
    check(table == ["ms,ml", "0,0.027000", "100,0.125000", "200,0.343000"], table)
    beats = {(server.work / f"heart00{phase}.png").read_bytes() for phase in range(3)}
    check(len(beats) == 3, "a film without movement")

    # Cells are followed through time as the guide to them says: one moves on, the other one divides.
    guide = pages / "CELLS.txt"
    line = server.line()
    server.write("macros/series", script(guide, "# series") + "\n")
    server.write("macros/cells", script(guide, "# cells") + "\n")
    line.command("VOL_DEL *")
    for name, grey in ("nuclei", 500), ("marker", 900):
        for time, places in enumerate((((2, 3), (9, 9)), ((3, 3), (9, 9)), ((4, 3), (5, 9), (14, 9)))):
            for command in (f"VOL_ADD {name}{time} 20 20 8", *(f"MARKC_CUBE i {x} {y} 2 {x + 3} {y + 3} 5 0 1"
                            for x, y in places), f"MARKGC 1 {grey + time}", "MARKC_ALL 0"):
                line.command(command)
        for command in f"VOL_SET {name}0", "! series 3", f'CECHO ${{$root.vol.current.name = "{name}"}}':
            line.command(command)
    line.command("! cells cells.csv 400")
    table = [list(map(float, row.split(","))) for row in (server.work / "cells.csv").read_text().splitlines()[1:]]
    check([row[:6] for row in table] == [[0, 1, 64, 3.5, 4.5, 3.5], [0, 2, 64, 10.5, 10.5, 3.5],
                                         [1, 1, 64, 4.5, 4.5, 3.5], [1, 2, 64, 10.5, 10.5, 3.5],
                                         [2, 1, 64, 5.5, 4.5, 3.5], [2, 3, 64, 6.5, 10.5, 3.5],
                                         [2, 4, 64, 15.5, 10.5, 3.5]], table)
    check([row[6:] for row in table[::3]] == [[500, 900], [501, 901], [502, 902]], table)
    (server.share / "clut").mkdir()
    for colour in "red", "green":
        (server.share / f"clut/{colour}.ppm").write_bytes(b"P6\n512 512\n65535\n" + bytes(6 * 512 * 512))
    answers = [line.command(step)[-1] for step in script(guide, "VOL_COLLAPSE marker red").splitlines()]
    check(len(answers) > 10 and all(answer.startswith("30") for answer in answers), answers)

    # Those of the guide to vessels tell when a contrast medium comes, and where a vessel is narrow.
    guide = pages / "VESSELS.txt"
    for name in "arrival", "widths":
        server.write(f"macros/{name}", script(guide, f"# {name}") + "\n")
    greys = [900 * (x <= time < 3 > x) for time in range(3) for _ in range(16) for x in range(4)]
    (server.work / "greys").write_text("\n".join(map(str, greys)))
    for command in "VOL_ADD series 4 4 4 3", "FIELD_LOAD_ASCII Norm greys", "! generic/view/present axial", "! arrival 400":
        line.command(command)
    counts = [line.command(f"GETSTATS {number}")[0].split()[2] for number in (0, 10, 11, 12)]
    check(counts == ["Count=16"] * 4, f"arrival: {counts}")
    for command in ("VOL_ADD vessel 30 9 9", "MARKC_CUBE i 0 3 3 29 5 5 0 1", "MARKC_CUBE i 14 3 3 17 5 5 1 0",
                    "MARKC_CUBE i 14 4 4 17 4 4 0 1", "MARKGC 1 900", "MARKC_ALL 0", *2 * ["! widths 0 4 4 29 4 4 500"]):
        line.command(command)
    areas = [float(row.split(",")[1]) for row in (server.work / "widths.csv").read_text().splitlines()[1:]]
    check(areas == [9] * 7 + [1] * 2 + [9] * 6, f"widths: {areas}")

    # Two examinations are compared as the guide says, from the uptake values to the lesions.
    line = server.line()
    for name in "ct1", "pet1", "ct2", "pet2":
        for command in (f"VOL_ADD {name} 130 110 170", "MARKC_CUBE i 71 55 117 111 95 157 0 1", "MARKGC 1 33000",
                        "MARKC_ALL 0", "CECHO ${$root.vol.current.meta.hu.factor = 1.0}"):
            line.command(command)
    guide = (pages / "COMPARE.txt").read_text(encoding="ascii").split("\nUptake values\n")[1]
    answers = [line.command(step)[-1] for step in re.findall(r"^    (.*)$", guide, re.MULTILINE)]
    check(len(answers) > 30 and all(answer.startswith("30") for answer in answers), answers)
    seen = [re.match(r"303 Stats: Count=\d+ Min=\S+ Max=(\d+)", answer)[1] for answer in answers if "Stats" in answer]
    check(seen == ["12", "33000", "33000"], answers)

# Whoever follows the guide to a program without a terminal gets its link, also when he never made a secret.
with Server(program, secret=None) as server:
    guide = (pages / "OPERATING.txt").read_text(encoding="ascii")
    section = re.search(r"Without a terminal\n(.*?)Names and passwords\n", guide, re.DOTALL)[1]
    steps = "".join(re.findall(r"^    (.*\n)", section, re.MULTILINE))
    steps = steps.replace("08034", str(server.port)).replace("8034", str(server.port))
    told = subprocess.run(["bash", "-c", steps], env={**os.environ, "HOME": str(server.home)}, capture_output=True,
                          text=True, timeout=300, check=True)
    line = server.line(secret=(server.share / "config/cookie").read_text().strip())
    session = line.reply("SESSION_SHOW").split()[1]
    link = f"http://127.0.0.1:{server.port}/wizards/?session{server.port}={session}\n"
    check(told.stdout == link, (told, link))
    server.write("config/cookie", SECRET + "\n")  # with which the test ends it

# The module of the guide can be built as it says, and brings its command.
server = Server(program)
(server.work / "stretch.cpp").write_text(script(pages / "MODULES.txt", "// "))
sources = shlex.quote(str(pathlib.Path(__file__).parents[2]))
build = script(pages / "MODULES.txt", "mkdir").replace("/path/to/sources", sources)
subprocess.run(["sh", "-ec", build], cwd=server.work, env={**os.environ, "HOME": str(server.home)}, check=True)
with server:
    line = server.line()
    line.command("LOAD data/2x2x2.3d32")
    check(line.command("STRETCH 1000 1005") == ["305 O.K. 8 voxels changed"], "STRETCH")
    check(line.command("GETSTATS")[0].startswith("303 Stats: Count=8 Min=0 Max=65535 "), line.command("GETSTATS"))

    # What a night has left undone, the next one does; it names what failed.
    server.write("macros/mark", script(pages / "SCRIPTS.txt", "# mark") + "\n")
    night = script(pages / "SCRIPTS.txt", "#!/bin/bash").replace("/opt/zemtal/bin/zemtal", shlex.quote(program))
    night = night.replace(" -q ", f" -q -P {free_port()} ")
    results = server.work / "a night's results"
    results.mkdir()
    (results / "2x2x2.3d32.3d32.gz").write_text("done")
    told = subprocess.run(["bash", "-c", night, "night", server.work / "data", results], cwd=server.work,
                          env={**os.environ, "HOME": str(server.home)}, capture_output=True, text=True, timeout=300,
                          check=False)
    check((results / "2x2x2.3d32.3d32.gz").read_text() == "done", "done twice")
    check((results / "3x2x2.3d32.3d32.gz").exists(), (told, list(results.iterdir())))
    check(f"Not done: {server.work}/data/cut_short.3d32\n" in told.stdout, told)
