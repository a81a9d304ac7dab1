#!/usr/bin/env python3
"""Videos and pictures that a server has in tiles: they show, and whoever sends them cannot hold up the program."""

import http.server
import itertools
import os
import pathlib
import re
import struct
import subprocess
import sys
import tempfile
import threading
import zlib

from zemtal_server import Server, check, wait_until

os.environ["no_proxy"] = "127.0.0.1"
VIEW = "$root.view.Main"


class Viewer:
    """Looks straight at the x-y plane of a volume, which fills the view."""

    def __init__(self, server, renderer):
        self.server, self.line = server, server.line()
        session = re.match("300 ([0-9a-f]{32}) ", self.line.reply("SESSION_SHOW"))[1]
        self.headers = {"Cookie": f"session{server.port:05d}={session}"}
        self.run("LOAD data/letters.3d32", "303 O.K. File loaded.")
        self.value(f"{VIEW}.size.x = 128, {VIEW}.size.y = 128, {VIEW}.viewflags |= 2")
        self.line.command("! generic/view/present axial")
        self.run(f"RENDERER_TYPE {renderer}")

    def run(self, command, expected="301 O.K."):
        answer = self.line.command(command)
        check(answer == [expected], f"{command}: {answer}")

    def value(self, expression):
        return self.line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")

    def greys(self):
        """The brightness of the pixels, by rows."""
        status, _, png = self.server.request("GET", "/View/PNG/0/ByPos/Main/0/0/0", headers=self.headers)
        check(status == 200, f"no picture: {status}")
        data, at = b"", 8
        while at < len(png):
            length, kind = struct.unpack(">I4s", png[at:at + 8])
            data += png[at + 8:at + 8 + length] if kind == b"IDAT" else b""
            at += length + 12
        width, row = struct.unpack(">I", png[16:20])[0], 3 * struct.unpack(">I", png[16:20])[0] + 1
        data = zlib.decompress(data)
        return [[data[start + 1 + 3 * x + 1] for x in range(width)] for start in range(0, len(data), row)]

    def middle(self):
        picture = self.greys()
        return picture[len(picture) // 2][len(picture[0]) // 2]

    def rests(self):
        """Are there no frames without a reason?"""
        def count():
            return int(self.value("$root.global.framenum"))
        def quiet():
            before = count()
            threading.Event().wait(0.3)
            return count() == before
        wait_until(quiet, "the frames never end")


def write_video(path, levels):
    """A frame for each brightness, 16 x 16 pixels."""
    with open(path, "wb") as file:
        file.write(b"YUV4MPEG2 W16 H16 F10:1 Ip A1:1 C444\n")
        for level in levels:
            file.write(b"FRAME\n" + bytes([level]) * 256 + b"\x80" * 512)


def test_video(program, folder):
    write_video(folder / "a 'film'.y4m", [60, 90, 120, 150, 180, 210])
    os.mkfifo(folder / "stalled")
    with Server(program) as server:
        viewer = Viewer(server, "ffmpeg")
        viewer.run("FF_SETURI -x 3 a", "501 Usage: FF_SETURI ([opts] uri/filename)")
        viewer.run("FF_SETURI -r no a", "501 Usage: FF_SETURI ([opts] uri/filename)")
        viewer.run("FF_SETURI -r 25", "506 Parameter 1 (uri) invalid")

        viewer.run(f'FF_SETURI "{folder}/stalled"')
        check(viewer.value("1 + 1") == "2", "a video that does not come holds up commands")
        viewer.greys()

        before = viewer.middle()  # stays until the video comes
        viewer.run(f'FF_SETURI -r 20 "{folder}/a \'film\'.y4m"')
        seen = []

        def ended():
            seen.append(viewer.middle())
            return seen[-1] > 215
        wait_until(ended, "the video does not reach its end")
        film = list(itertools.dropwhile(lambda grey: grey == before, seen))
        check(film == sorted(film), f"pictures out of order: {seen}")
        viewer.rests()
        viewer.value(f"{VIEW}.zoom *= 1.01")
        check(viewer.middle() > 215, "the last picture stays")
        viewer.run("FF_SETURI /no/such/file")
        viewer.run(f'FF_SETURI "{folder}/stalled"')  # the program ends all the same


class Slide(http.server.BaseHTTPRequestHandler):
    """512 x 512 pixels in tiles of 128. Each tile has one brightness; a quarter of the sharp ones is missing."""

    asked = []
    stall = threading.Event()

    def do_GET(self):
        self.asked.append(self.path)
        if self.path == "/stalled.dzi":
            self.stall.wait()
        tile = re.match(r"/slide_files/(\d+)/(\d+)_(\d+)\.jpg$", self.path)
        if self.path == "/slide.dzi":
            content = b'<Image TileSize="128" Overlap="1" Format="jpg"><Size Width="512" Height="512"/></Image>'
        elif self.path == "/broken.dzi":
            content = b'<Image TileSize="0" Overlap="1" Format="jpg"><Size Width="512" Height="512"/></Image>'
        elif tile and not (tile[1] == "8" and tile[2] == tile[3] == "1"):
            level, column, row = map(int, tile.groups())
            grey = 100 + 50 * column + 20 * row if level == 8 else 40
            pgm = b"P5 129 129 255\n" + bytes([grey]) * 129 * 129
            content = subprocess.run(["cjpeg"], input=pgm, capture_output=True, check=True).stdout
        else:
            return self.send_error(404)
        self.send_response(200)
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        self.wfile.write(content)

    def log_message(self, *_):
        pass


def test_deep_zoom(program, folder):
    slides = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Slide)
    slides.daemon_threads = True
    threading.Thread(target=slides.serve_forever, daemon=True).start()
    address = f"http://127.0.0.1:{slides.server_port}"
    with Server(program) as server:
        viewer = Viewer(server, "DeepZoom")
        viewer.run("DZ_SETURI", "501 Usage: DZ_SETURI (uri)")
        for uri in ("/missing", "/broken"):
            viewer.run(f"DZ_SETURI {address}{uri}", "504 Error: Can't set URI.")
        viewer.run("DZ_SETURI --version", "504 Error: Can't set URI.")

        waiting = server.line()
        waiting.send(f"DZ_SETURI {address}/stalled\n")
        wait_until(lambda: "/stalled.dzi" in Slide.asked, "the descriptor is asked for")
        check(viewer.value("1 + 1") == "2", "a server that does not answer holds up commands")
        waiting.close()
        Slide.stall.set()

        viewer.run(f"DZ_SETURI {address}/slide")
        viewer.value(f"{VIEW}.zoom = 100.0")  # two pixels of the picture for one of the view: level 8

        def corners():
            picture = viewer.greys()
            return [picture[y][x] for y in (28, 100) for x in (6, 100)]
        expected = sorted([100, 150, 120, 40])  # the one that is missing shows a coarser level
        wait_until(lambda: max(abs(a - b) for a, b in zip(sorted(corners()), expected)) < 4,
                   "the tiles do not come")
        check(not any(path.startswith("/slide_files/9/") for path in Slide.asked), "finer tiles than needed")
        viewer.rests()


for name, test in list(globals().items()):
    if name.startswith("test_"):
        with tempfile.TemporaryDirectory() as directory:
            test(sys.argv[1], pathlib.Path(directory))
            print(name)
