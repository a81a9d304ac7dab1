#!/usr/bin/env python3
"""Pictures over HTTP: streams that follow a view, and many clients that take pictures while others change all."""

import re
import socket
import struct
import sys
import threading
import zlib

from zemtal_server import TIMEOUT, Server, check

BOUNDARY = b"\r\n--ws3458rtcfigh\r\n"


def cookie(server):
    session = re.match("300 ([0-9a-f]{32}) ", server.line().reply("SESSION_SHOW"))[1]
    return {"Cookie": f"session{server.port:05d}={session}"}


class Stream:
    """The frames of a view as they come."""

    def __init__(self, server, owner):
        self.socket = socket.create_connection(("127.0.0.1", server.port), TIMEOUT)
        self.socket.sendall(f"GET /View/JPGM/80/0/ByPos/Main/0/0/0 HTTP/1.1\r\nCookie: {owner['Cookie']}\r\n\r\n".encode())
        self.received = b""
        header = self.read_until(b"\r\n\r\n")
        check(header.startswith(b"HTTP/1.1 200 ") and b"multipart/x-mixed-replace" in header, header)
        check(self.read_until(b"\r\n") == BOUNDARY.strip(), "the first part begins with a boundary")

    def read_until(self, end):
        while (at := self.received.find(end)) < 0:
            more = self.socket.recv(1 << 16)
            check(more, "the stream ended")
            self.received += more
        text, self.received = self.received[:at], self.received[at + len(end):]
        return text

    def frame(self):
        """The size of the next picture, which is complete."""
        header, picture = self.read_until(BOUNDARY).split(b"\r\n\r\n", 1)
        check(header == b"Content-Type: image/jpeg", header)
        check(picture.startswith(b"\xff\xd8") and picture.endswith(b"\xff\xd9"), "a picture that is cut")
        start = re.search(rb"\xff\xc0..\x08(..)(..)", picture, re.S)
        return struct.unpack(">H", start[2])[0], struct.unpack(">H", start[1])[0]

    def silent(self):
        self.socket.settimeout(0.5)
        try:
            self.socket.recv(1, socket.MSG_PEEK)
            return False
        except TimeoutError:
            return not self.received
        finally:
            self.socket.settimeout(TIMEOUT)


def resize(line, width, height):
    return line.command(f"CECHO ${{$root.view.Main.size.x={width}, $root.view.Main.size.y={height}}}")


def png_size(data):
    """Width and height of a PNG file whose pixels are all there."""
    check(data.startswith(b"\x89PNG\r\n\x1a\n"), data[:20])
    at, pixels = 8, b""
    while at < len(data):
        length, kind = struct.unpack(">I4s", data[at:at + 8])
        content = data[at + 8:at + 8 + length]
        if kind == b"IHDR":
            width, height = struct.unpack(">II", content[:8])
        elif kind == b"IDAT":
            pixels += content
        at += length + 12
    check(kind == b"IEND" and len(zlib.decompress(pixels)) == height * (3 * width + 1), "pixels are missing")
    return width, height


def follow(server, owner):
    line = server.line()
    stream = Stream(server, owner)
    stream.frame()
    # The view may still have been drawing when the stream began.
    while not stream.silent():
        stream.frame()
    for width, height in ((300, 200), (64, 48)):
        resize(line, width, height)
        while stream.frame() != (width, height):
            pass
    check(stream.silent(), "nothing is sent while nothing changes")
    for command in ("ECHO", "CAPTION"):
        line.command(command + " What a nice picture")
        stream.frame()
        while not stream.silent():
            stream.frame()
    stream.socket.close()

    # A picture shows what earlier commands asked for, without a pause.
    for width in range(40, 60):
        resize(line, width, 50)
        status, _, picture = server.request("GET", "/View/PNG/1/ByPos/Main/0/0/0", headers=owner)
        check(status == 200 and png_size(picture) == (width, 50), f"{width}: {status}")


def change_everything(server, owner):
    """Eight clients load and drop volumes and resize the view while others look."""
    over = threading.Event()
    failures = []

    def run(work):
        try:
            work()
        except BaseException as problem:  # reported by the main thread
            failures.append(problem)
            over.set()

    def change(number):
        line = server.line()
        for i in range(40):
            line.command(f"LOAD {'' if i % 4 else '-R '}data/2x2x2.3d32")
            resize(line, 32 + 10 * number + i, 40)
            if over.is_set():
                break

    def look():
        while not over.is_set():
            status, _, picture = server.request("GET", "/View/PNG/1/ByPos/Main/0/0/0", headers=owner)
            check(status == 200, f"{status} {picture[:200]}")
            check(png_size(picture)[1] == 40, "a picture of another size")

    def watch():
        stream = Stream(server, owner)
        while not over.is_set():
            stream.frame()

    resize(server.line(), 32, 40)
    watchers = [threading.Thread(target=run, args=(work,)) for work in (look, look, watch, watch)]
    changers = [threading.Thread(target=run, args=(lambda n=n: change(n),)) for n in range(8)]
    for thread in watchers + changers:
        thread.start()
    for thread in changers:
        thread.join()
    over.set()
    resize(server.line(), 700, 40)  # wakes the streams a last time
    for thread in watchers:
        thread.join()
    if failures:
        raise failures[0]


def write_absurd_settings(server, owner):
    """Whatever scripts write, there is a picture afterwards."""
    line = server.line()
    line.command("LOAD -R data/letters.3d32")
    view, volume, renderer = "$root.view.Main", "$root.vol.current", "$root.renderer[$root.view.Main.getrenderer(-1)]"
    huge = "$root.func.math.pow(10.0, 300.0)"
    settings = [f"{view}.{name}" for name in (
        "zoom", "aspect.x", "camgeometry", "colorize", "bgdepth", "stereo.mode", "scalemeup", "postflags", "viewflags",
        "mosaic.x", "mosaic.y", "fastrender.x", "fastrender.y", "size.x", "vwinorigin.x", "cam.pos.x", "vright.x")]
    settings += [f"{renderer}.{name}" for name in (
        "rendermodenum", "combinemode", "lightmode", "light", "opacity", "frontcut", "maxdepth", "postflags",
        "clip.min.x", "clip.max.x", "gwindow.min", "gwindow.max", "selectedpoint.x", "clut[1].opacity")]
    settings += [f"{volume}.{name}" for name in ("clip.min.x", "clip.max.z", "scale.x", "offset.y", "group")]
    settings += [f"$root.config.{name}" for name in (
        "computation.threads", "computation.dynFastrenderRate", "output.gamma")]
    for setting in settings:
        resize(line, 40, 30)
        before = line.command(f"CECHO ${{{setting}}}")
        check(before[0].startswith("303 O.K. "), f"{setting}: {before}")
        for value in ("0", "-1", "2147483647", "-2147483647", huge, "-" + huge):
            line.command(f"CECHO ${{{setting} = {value}, {view}.changed |= 0x40a}}")
            status, _, picture = server.request("GET", "/View/PNG/1/ByPos/Main/0/0/0", headers=owner)
            check(status == 200 and png_size(picture), f"{setting} = {value}: {status}")
        line.command(f"CECHO ${{{setting} = {before[0].removeprefix('303 O.K. ')}}}")


def main():
    with Server(sys.argv[1]) as server:
        owner = cookie(server)
        for test in (follow, change_everything, write_absurd_settings):
            test(server, owner)


if __name__ == "__main__":
    main()
