"""The window of the start script: the mouse and keys turn, move and magnify the view, which has the window's size."""

import sys

from volumes import numbers
from zemtal_server import Server, check, wait_until

with Server(sys.argv[1]) as server:
    line = server.line()

    # What the first command asks for stays.
    session = line.reply("SESSION_SHOW").split()[1]
    line.command("CECHO ${$root.view.Main.size.x = 500}")
    cookie = {"Cookie": f"session{server.port:05d}={session}"}
    _, _, picture = server.request("GET", "/View/PNG/1/ByPos/Main/0/0/0", headers=cookie)
    check(int.from_bytes(picture[16:20], "big") == 500, "the first command does not choose the view's size")

    line.command("LOAD data/letters.3d32")

    def value(expression):
        return line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")

    def act(*events):
        for event in events:
            check(line.command(f"EVENT_INJECT -w Main {event}") == ["301 O.K."], event)

    def vector(name):
        return value(f'$root.func.vector.tostring($root.view.Main.cam.{name}, 3)')

    line.command("WINDOW_SIZE Main 320 240")
    wait_until(lambda: value("$root.view.Main.size.x") == "320", "the view does not follow its window")

    before = vector("dir")
    act("MMOVE 100 100", "MPRESS left", "MMOVE 140 110", "MRELEASE left")
    wait_until(lambda: vector("dir") != before, "the left button does not turn the view")

    direction, before = vector("dir"), vector("pos")
    act("MPRESS right", "MMOVE 160 130", "MRELEASE right")
    wait_until(lambda: vector("pos") != before, "the right button does not move the view")
    check(vector("dir") == direction, "moving turns the view")

    for event in "MRELATIVE 0 0 0 1", "KCLICK 43":
        before = float(value("$root.view.Main.zoom"))
        act(event)
        wait_until(lambda: float(value("$root.view.Main.zoom")) < before, f"{event} does not magnify")

    # Within the volume the camera stays where it stands: the picture follows the hand, and keys tell where to look.
    line.command("CECHO .${$root.view.Main.cam.pos = $root.func.mirel.localtoglobalmove(1, 1, 1)}")
    before = vector("pos")
    drag_right = ["MMOVE 100 100", "MPRESS left", "MMOVE 140 100", "MRELEASE left"]
    for events, side in (drag_right, -1), (["KCLICK 57397"], 1):
        right, ahead = ([float(part) for part in vector(name).split()] for name in ("right", "dir"))
        direction = vector("dir")
        act(*events)
        wait_until(lambda: vector("dir") != direction, f"{events}: does not turn")
        turned = [float(part) for part in vector("dir").split()]
        check(side * sum(a * (b - c) for a, b, c in zip(right, turned, ahead)) > 0, f"{events}: turns the other way")
    zoom = value("$root.view.Main.zoom")
    act("MRELATIVE 0 0 0 1")
    wait_until(lambda: value("$root.view.Main.zoom") != zoom, "does not magnify")
    check(vector("pos") == before, "leaves its place")

    # In slices the wheel and arrows lead to others, the left button moves them, the right one sets their greys.
    line.command("! generic/view/present axial")
    greys = "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow.min"
    for events, changed in ((["MRELATIVE 0 0 0 1"], "$root.view.Main.cam.pos.z"),
                            (["KCLICK 57399"], "$root.view.Main.cam.pos.z"),
                            (["KCLICK 57394"], "$root.view.Main.cam.pos.z"),
                            (["MPRESS left", "MMOVE 120 140", "MRELEASE left"], "$root.view.Main.cam.pos.x"),
                            (["MPRESS right", "MMOVE 150 170", "MRELEASE right"], greys)):
        before, zoom, direction = value(changed), value("$root.view.Main.zoom"), vector("dir")
        act(*events)
        wait_until(lambda: value(changed) != before, f"{events} leave {changed}")
        check((value("$root.view.Main.zoom"), vector("dir")) == (zoom, direction), f"{events} change more")

    # A double click and Home show all of the slice again, and all of a body from where it was seen at first.
    line.command("CECHO ${$root.config.input.mouse.doubleclick.time = 100000}")  # on a busy machine, too

    def seen():
        return [vector("pos"), vector("dir"), value("$root.view.Main.zoom"), value(greys)]

    double_click = ["MMOVE 100 100", "MPRESS middle", "MRELEASE middle", *["MPRESS left", "MRELEASE left"] * 2]
    for kind in "axial", "body":
        line.command(f"! generic/view/present {kind}")
        line.command("! generic/view/scroll 2")
        line.command("! generic/view/reset")
        before = seen()
        for back in double_click, ["KCLICK 57400"]:
            act("KCLICK 43", "MMOVE 100 100", "MPRESS left", "MMOVE 150 140", "MRELEASE left")
            wait_until(lambda: seen()[0] != before[0] and seen()[2] != before[2], f"{kind}: nothing moves")
            act(*back)
            wait_until(lambda: seen() == before, f"{kind}, {back}: {before} is not seen again")

    # A browser gives the view a size of its own and hides its texts; the window takes both back when the pointer comes.
    line.command("CECHO ${$root.view.Main.size.x = 500, $root.view.Main.viewflags |= 1}")
    act("MMOVE 90 90")
    wait_until(lambda: value("$root.view.Main.size.x") == "320", "the view does not fit its window again")
    check(value("$root.view.Main.viewflags & 1") == "0", "the view shows no texts")

    # A slice fits windows of any shape, and is magnified as before when the first one comes back.
    line.command("! generic/view/present axial")
    line.command("! generic/view/reset")
    before = seen()
    extent = [f"$root.vol.current.size.{axis} * $root.vol.current.scale.{axis}" for axis in "xy"]
    for width, height in (100, 240), (320, 60), (320, 240):
        line.command(f"WINDOW_SIZE Main {width} {height}")
        wait_until(lambda: numbers(line, "$root.view.Main.size.x", "$root.view.Main.size.y") == [width, height],
                   "the view does not follow its window")
        zoom, *sides = numbers(line, "$root.view.Main.zoom", *extent)
        share = max(sides[0] * zoom / width, sides[1] * zoom / height)
        check(0.9 < share < 1, f"{share} of a window of {width} x {height} is filled")
    check(seen() == before, f"{before} is not seen again")
    line.command("! generic/view/present body")

    # Whoever watches sees new volumes in the middle of the picture, those in the same place from where they look.
    # Views that were aimed at them stay.
    # Until a frame has shown where the view looks, it counts as aimed.
    def is_drawn():
        view = "$root.view.Main"
        return value(f"$root.func.vector.equal({view}.cam.pos, {view}.vpos) && "
                     f"$root.func.vector.equal({view}.cam.dir, {view}.vdir)") == "1"

    def shown(kind, *commands):
        for command in commands:
            wait_until(is_drawn, "no frame")
            line.command(command)
        wait_until(lambda: value("$root.shown.volume") == value("$root.vol.current.name"), f"{commands}: not followed")
        check(value("$root.view.Main.camgeometry") == kind, f"{commands}: another kind of picture")
        return numbers(line, *(f"$root.view.Main.cam.pos.{axis}" for axis in "xyz"))

    shown("0", "CECHO ${$root.shown.watched = 1}", "! generic/view/present body", "VOL_ADD large 100 90 80")
    line.command("! generic/view/present axial")
    line.command("! generic/view/scroll 7")
    below = numbers(line, "$root.view.Main.cam.pos.z")
    check(shown("4", "VOL_ADD as_large 100 90 80")[2:] == below, "the next volume is seen elsewhere")
    shown("0", "! generic/view/present 3d", "VOL_ADD small 10 10 10")
    # A volume that takes the place and the name of another is a new one, too.
    for command in ("SAVE ./small.3d32", "LOAD ./small.3d32", "! generic/view/present axial"):
        line.command(command)
    wait_until(is_drawn, "no frame")
    line.send("VOL_DEL *\nLOAD ./small.3d32\n")
    wait_until(lambda: vector("dir") == "0.000 0.000 1.000", "no axial slice of the new volume")
    line.command("! generic/view/present 3d")
    line.send("VOL_ADD aimed 20 20 20\nCECHO ${$root.view.Main.cam.pos.x = 7.0}\nVIEW_SAVEPOS ./place\n")
    wait_until(lambda: value("$root.shown.volume") == "aimed", "not followed")
    check(value("$root.view.Main.cam.pos.x") == "7.000000", "the view does not stay where it was aimed")

    # Without a screen the window takes the size of a page that shows it.
    line.command("! generic/view/watch 400 300")
    wait_until(lambda: value("$root.view.Main.size.x") == "400", "the window does not follow the page")
    # A second view has a size of its own, also when it is the current one.
    for command in ("VIEW_ADD side", "VIEW_SET side", "! generic/view/resize VIEW side 120 90", "! generic/view/claim"):
        line.command(command)
    check(numbers(line, "$root.view.side.size.x", "$root.view.Main.size.x") == [120, 400], "views share a size")
    line.command("VIEW_SET Main")
    line.command("VIEW_DEL side")
