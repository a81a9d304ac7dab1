#!/usr/bin/env python3
"""What commands for volumes and views do to the pictures that people see, in one program and in two."""

import re
import struct
import sys
import threading
import zlib

from zemtal_server import Server, check, wait_until


class Program:
    def __init__(self, server):
        self.server = server
        self.line = server.line()
        session = re.match("300 ([0-9a-f]{32}) ", self.line.reply("SESSION_SHOW"))[1]
        self.headers = {"Cookie": f"session{server.port:05d}={session}"}

    def value(self, expression):
        return self.line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")

    def picture(self, view):
        """Its width and its bytes."""
        status, _, png = self.server.request("GET", f"/View/PNG/0/ByPos/{view}/0/0/0", headers=self.headers)
        check(status == 200, f"no picture of {view}: {status}")
        data, at = b"", 8
        while at < len(png):
            length, kind = struct.unpack(">I4s", png[at:at + 8])
            data += png[at + 8:at + 8 + length] if kind == b"IDAT" else b""
            at += length + 12
        return struct.unpack(">I", png[16:20])[0], zlib.decompress(data)


program = sys.argv[1]
with Server(program, sample=True) as server:
    server.line().command("CECHO ${$root.view.Main.size.x = 300}")
    user = Program(server)
    check(user.picture("Main")[0] == 300, "the view keeps the size that it was given first")
    user.value("$root.view.Main.size.x = 256")
    check("300-Zemtal" in user.line.command("RENDERER_TYPE"), "the renderer types are listed")
    user.value("$root.view.Main.viewflags = 3")  # only what the renderers draw
    head = user.picture("Main")
    check(any(head[1]), "the sample shows")
    user.line.command("MARKCC 33-37 ${$root.view.Main.colorize}")
    check(any(user.picture("Main")[1]), "what people mark in it does not vanish")

    check(user.value("$root.view.Main.size.x = 100") == "100", "a new size")
    check(user.picture("Main")[0] == 100, "a picture of the new size")
    user.value("$root.view.Main.size.x = 256")

    # Saved pictures show what the commands before them asked for.
    saved = {}
    for zoom in (20, 40):
        user.value(f"$root.view.Main.zoom = {zoom}.0")
        for target in ("plain.ppm", '"|cat >piped.ppm"'):
            check(user.line.command(f"VIEW_SAVE {target}") == ["301 O.K."], f"no picture in {target}")
        saved[zoom] = (server.work / "plain.ppm").read_bytes()
        check(saved[zoom] == (server.work / "piped.ppm").read_bytes(), "the same for files and commands")
    check(saved[20] != saved[40] and len(saved[20]) == len(b"P6\n256 256\n255\n") + 3 * 256 * 256, "two pictures")
    for name, start in (("head.png", b"\x89PNG"), ("head.jpg", b"\xff\xd8\xff")):
        check(user.line.command(f"$saved = VIEW_SAVE {name}") == ["301 O.K."], f"no picture in {name}")
        check((server.work / name).read_bytes().startswith(start), f"{name} is of another kind")
    check(user.value("$saved") == "0", "the result of a picture")
    check(user.line.command("$saved = VIEW_SAVE /nowhere/head.png")[0].startswith("504 "), "a folder that there is not")
    check(user.value("$saved") == "-1500", "the result of none")
    check(user.line.command("VIEW_SAVE scp://host/x")[0].startswith("504 "), "a way that there is not")

    # Buffers that commands delete are there again with the next picture.
    before = user.picture("Main")
    for path in ("/view/Main/RB right", "/renderer/Main/Main/RB right", "/renderer/Main/Main/RV right"):
        check(user.line.command(f'FIELD_DEL "{path}"') == ["303 O.K. Field deleted."], path)
        check(user.picture("Main") == before, f"another picture without {path}")

    # A flight goes through the places that were recorded.
    for x in (111, 222, 333):
        user.value(f"$root.view.Main.cam.pos.x = {x}.0")
        if x < 333:
            user.line.command("VIEW_SAVEPOS flight")
    user.line.command("VIEW_PLAY flight")
    wait_until(lambda: user.value("$root.view.Main.playdir") == "0", "the flight ends")
    check(user.value("$root.view.Main.cam.pos.x") == "222.000000", "it ends at the last place")
    user.line.command("! generic/view/present")

    # Two views show two volumes: one its own, the other the current one.
    user.line.command("VIEW_ADD side")
    user.value("$root.view.side.viewflags = 3")
    volume = user.value("$root.vol.current.name")
    user.value(f'$root.renderer[$root.view.side.getrenderer(0)].field = "{volume}"')
    user.line.command("VOL_ADD empty 8 8 8")
    user.line.command("! generic/view/present 3d")
    check(not any(user.picture("Main")[1]), "a new volume is empty")
    check(any(user.picture("side")[1]), "the other view has a volume of its own")
    user.line.command("VOL_SET *NEXT*")
    user.line.command("! generic/view/present 3d")
    check(any(user.picture("Main")[1]), "the old volume again")

    # Commands on fields reach the pictures, whatever volume is the current one and wherever the field lies.
    user.line.command("VOL_SET empty")
    for field in ("/view/side/Norm", "/renderer/side/side/Norm", f"/vol/{volume}/Norm"):
        user.line.command(f"FIELD_COPY /vol/{volume}/Norm {field}")
        for command in ("KVFS_FIELD {0} x 3 100000", "FIELD_XCOPY /vol/{1}/Depth {0}"):
            before = user.picture("side")
            reply = user.line.command(command.format(field, volume))[0]
            check(reply[0] == "3" and user.picture("side") != before, f"{command} {field}: {reply}")
        user.line.command(f"FIELD_DEL {field}")

    # What is drawn into a new volume shows in 3-D.
    for command in ("MARKC_SPHERE i 4 4 4 3 3 3 0 1", "MARKGC 1 1000", "! generic/view/present body"):
        user.line.command(command)
    check(any(user.picture("Main")[1]), "a ball in a new volume")

    user.line.command("VOL_DEL *")
    for view in ("Main", "side"):
        check(not any(user.picture(view)[1]), "nothing remains of a volume that has gone")

    with Server(program) as other_server:
        other = Program(other_server)
        port = other.value("$root.global.udp.listenport")
        check(user.line.command(f"BUS_ADD localhost {port}") == ["301 O.K."], "a peer")
        other.value("$root.view.Main.bus.receive = 15")
        user.value("$root.view.Main.bus.send = 15, $root.view.Main.cam.pos.x = 1234.0")
        wait_until(lambda: other.value("$root.view.Main.cam.pos.x") == "1234.000000", "the other camera follows")

# A script saves the picture of its volume, and goes on with that, while somebody else goes from volume to volume.
SCRIPT = 'VOL_SET dark\nVIEW_SAVE dark.ppm\nRETURN ${$root.vol.current.name == "dark"}\n'
with Server(program, macros={"save": SCRIPT}) as server:
    user, other, done = Program(server), server.line(), threading.Event()
    for name, grey in (("dark", 0), ("bright", 60000)):
        for command in f"VOL_ADD {name} 20 20 20", f"MARKGC 0 {grey}":
            check(user.line.command(command)[0][0] == "3", command)
    user.line.command("! generic/view/present axial")
    window = "$root.renderer[$root.view.current.getrenderer(-1)].gwindow"
    user.value(f"{window}.min = 0.0, {window}.max = 65535.0, $root.view.Main.viewflags = 3")
    user.line.command("VIEW_SAVE bright.ppm")
    check(max((server.work / "bright.ppm").read_bytes()) > 200, "the bright one shows")

    def wander():
        while not done.is_set():
            other.command("VOL_SET *NEXT*")
    wanderer = threading.Thread(target=wander)
    wanderer.start()
    try:
        for _ in range(20):
            check(user.line.command("! save") == ["303 O.K. Macro save done rc=1."], "the script keeps its volume")
            picture = (server.work / "dark.ppm").read_bytes()
            check(max(picture[-3 * 256 * 256:]) < 200, "the other volume was saved")
    finally:
        done.set()
        wanderer.join()
