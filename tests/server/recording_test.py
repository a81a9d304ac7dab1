"""A view and its window are recorded by a save module: a file for each frame that changed them."""

import pathlib
import shutil
import sys

from zemtal_server import Server, check, wait_until

program = pathlib.Path(sys.argv[1]).resolve()
server = Server(program)
modules = server.home / ".mirel/lib/modules/save"
modules.mkdir(parents=True)
shutil.copy(program.parents[2] / "fixtures/modules/save/recorder.so", modules)
with server:
    line = server.line()
    line.command("LOAD data/letters.3d32")
    check("300- pictures:view - PPM files of views" in line.command("HELP SAVE"), "the plug-in is not listed")
    for command in "VIEW_ADD left/right", "WINDOW_ADD Pair 40 30", "WIDGET_VIEW -w Pair 0 0 0 0 pair left/right":
        line.command(command)

    def pictures(kind):
        found = (server.work / "pictures").glob(f"*-left_right.{kind}.ppm")
        return [path for path in found if path.stat().st_size]  # the last one may be about to be written

    check(line.command("VIEW_RECORD recorder:nothing")[0].startswith("504 "), "a plug-in that there is not")
    for command in "WINDOW_RECORD Pair recorder:window", "VIEW_SET left/right", "VIEW_RECORD recorder:view":
        check(line.command(command) == ["301 O.K."], command)
    for change in range(2):
        before = len(pictures("view"))
        line.command("CECHO ${$root.view[\"left/right\"].zoom = " + str(20 + change) + "}")
        wait_until(lambda: len(pictures("view")) > before, "a changed view is not recorded")
    wait_until(lambda: any((server.work / "pictures").glob("*.window.ppm")), "the window is not recorded")
    picture = pictures("view")[0].read_bytes()
    check(picture.startswith(b"P6\n40 30\n255\n") and len(picture) == 13 + 40 * 30 * 3, picture[:20])

    # What cannot be saved ends the recording, and views may end while they are recorded.
    line.command("VIEW_SET Main")
    line.command("VIEW_RECORD recorder:view")
    line.command('CECHO ${$root.module.save.pathtemplate = "scp://nowhere"}')
    line.command("CECHO ${$root.view.Main.zoom = 10}")
    wait_until(lambda: "Recording of Main stops" in server.error_text(), "a failure is not told")
    line.command("VIEW_DEL left/right")
    check(line.command("WINDOW_DEL Pair") == ["301 O.K."], "a recorded window cannot be closed")
