#!/usr/bin/env python3
"""Windows of the program as people elsewhere see them, with the viewers that they may use."""

import asyncio
import collections
import os
import pathlib
import re
import resource
import shutil
import struct
import sys

sys.path.append("/usr/lib/python3/dist-packages")  # of Debian's packages, for another Python, too
import websockets

from browser import Browser
from remote_viewer import RemoteViewer, login
from zemtal_server import Server, check, wait_until

PASSWORDS = 'QUIT 1\nFUNCTION login(string $user, string $password)\nRETURN ${$user == "ann" && $password == "right" ? 0 : 1}\n'


def shows(viewer, width, height, color):
    """Is it the picture that PAINT_WINDOW makes?"""
    if (viewer.width, viewer.height) != (width, height) or len(viewer.pixels) < width * height:
        return False
    rgb = color >> 16, color >> 8 & 255, color & 255
    return all(pixel == (rgb if (x // 8 + y // 8) % 2 else (255, 255, 255)) for (x, y), pixel in viewer.pixels.items())


def native_viewers(server, line, session):
    with RemoteViewer(server.port, session) as quick, RemoteViewer(server.port, session, lost=3) as lossy, \
            RemoteViewer(server.port, session, stream=True) as stream, \
            RemoteViewer(server.port, session, stream=True) as asleep:
        for color in (0x123456, 0x654321):
            line.command(f"PAINT_WINDOW main 200 100 {color}")
            for viewer in (quick, lossy, stream):
                viewer.wait_for(lambda: shows(viewer, 200, 100, color), "the picture arrives")
        clients = "$root.global.marigold.client"
        check(line.command(f"CECHO ${{{clients}[0].window}}") == ["303 O.K. main"], "scripts see who watches")
        line.command("WINDOW_ADD other 100 100")
        for name, other in (("main", "renamed"), ("renamed", "main")):
            line.command(f"WINDOW_RENAME {name} {other}")
            check(line.command(f"CECHO ${{{clients}[0].window}}") == [f"303 O.K. {other}"], "another name hides it")
        line.command("WINDOW_DEL other")

        check(line.command('REMOTE_URL main report "http://a/b c"') == ["304 O.K. 4 elements affected"], "all four see it")
        for viewer in (quick, stream):
            viewer.wait_for(lambda: viewer.addresses, "an address")
            check(viewer.addresses == [(b"report".ljust(16, b"\0"), b"http://a/b c\0")], viewer.addresses)

        # Pictures come while a command runs.
        signal = server.work / "go on"
        line.send(f'PAINT_WINDOW main 200 100 255 "{signal}"\n')
        for viewer in (quick, stream):
            viewer.wait_for(lambda: shows(viewer, 200, 100, 255), "a picture in the middle of a command")
        signal.touch()
        check(line.read_until("\n") == "301 O.K.", "the command ends")

        # A script removes what tells of the first one, who goes later.
        line.command(f"UNDECLARE {clients}[0]")

        # Rubbish ends a connection, and only that.
        asleep.socket.sendall(b"rubbish that is no packet")
        wait_until(lambda: asleep.receive() or asleep.ended, "the connection ends")
        line.command("PAINT_WINDOW main 200 100 7")
        stream.wait_for(lambda: shows(stream, 200, 100, 7), "the others go on")


def logins(server, line):
    with RemoteViewer(server.port) as viewer:
        viewer.send(login("ann", "wrong"))
        viewer.wait_for(lambda: viewer.replies, "an answer")
        viewer.send(login("ann", "right"))
        viewer.wait_for(lambda: len(viewer.replies) > 1 and viewer.pixels, "a picture")
        viewer.send(login("ann", "right"))
        viewer.wait_for(lambda: len(viewer.replies) > 2, "an answer")
        check(viewer.replies == ["User not found or password mismatch.", "Authentication ok.",
                                 "Re-authentication ok."], viewer.replies)

        # He is known by his address, and need not name his session.
        viewer.send((0x0113, struct.pack("<4i", 30, 5, 0, 0)))
        wait_until(lambda: line.command("CECHO ${$root.global.input.mouse.winpos.x}") == ["303 O.K. 30"], "the move")


def many_guesses(server, session):
    """They take turns for seconds; who has a session does not wait for them."""
    with RemoteViewer(server.port) as guesser:
        for _ in range(20):
            guesser.send(login("ann", "wrong"))
        with RemoteViewer(server.port, session) as viewer:
            viewer.wait_for(lambda: viewer.pixels, "a picture")


def no_descriptor_left(program):
    """The first viewer comes while no more files can be opened. The program goes on, and serves the next one."""
    with Server(program) as server:
        session = bytes.fromhex(re.match("300 ([0-9a-f]{32}) ", server.line().reply("SESSION_SHOW"))[1])
        if server.address_space() > 1 << 40:
            return  # sanitizers need descriptors to look at an object, and take it for a wrong one without
        pid = server.process.pid
        limits = resource.prlimit(pid, resource.RLIMIT_NOFILE)
        with RemoteViewer(server.port, stream=True) as connected:
            resource.prlimit(pid, resource.RLIMIT_NOFILE, (3, limits[1]))
            with RemoteViewer(server.port, session) as early:
                early.receive()
            connected.session = session
            connected.send((0x0280, b"\0\0"))
            wait_until(lambda: connected.receive() or connected.ended, "the connection ends")
        resource.prlimit(pid, resource.RLIMIT_NOFILE, limits)
        with RemoteViewer(server.port, session) as viewer:
            viewer.wait_for(lambda: viewer.arrived, "an answer")


def many_viewers(server, session):
    """All who watch by datagrams, or did until they vanished, share one socket."""
    for _ in range(10):
        with RemoteViewer(server.port, session) as viewer:
            viewer.wait_for(lambda: viewer.pixels, "a picture")
    open_files = pathlib.Path(f"/proc/{server.process.pid}/fd").iterdir()
    uses = collections.Counter(os.readlink(each) for each in open_files)
    check(max(count for name, count in uses.items() if "socket" in name) == 2, f"the listener's and one more: {uses}")


def websocket_library(server, cookie):
    address = f"ws://127.0.0.1:{server.port}/Marigold/websocket?main"

    async def watch():
        async with websockets.connect(address, extra_headers=cookie, ping_interval=0.1) as connection:
            check((await connection.recv()).startswith('Resize("main",200,100);'), "the size comes first")
            await asyncio.wait_for(await connection.ping(), 60)
            while not (call := await connection.recv()).startswith("Seq"):
                check(re.match(r'(Pal|Fill)\("main",\d+,\d+,\d+,\d+,', call), call)
            await connection.send(f"Ack(main,{re.search(',([0-9]+)', call)[1]})")

    asyncio.run(watch())
    for headers in ({}, {**cookie, "Origin": "http://elsewhere.example"}):
        status, _, _ = server.request("GET", "/Marigold/websocket?main", headers=headers)
        check(status == 403, f"a stranger may watch: {headers}")


def browser_page(server, line, session):
    with Browser(800, 457) as browser:
        browser.open(f"http://127.0.0.1:{server.port}/wizards/window.html?session{server.port:05d}={session}")
        for color in ("ff8000", "0080ff"):
            line.command(f"PAINT_WINDOW main 200 100 {int(color, 16)}")
            browser.wait_for("(() => { const c = document.querySelector('canvas'); if (!c || c.width !== 200) return false;"
                             "const d = c.getContext('2d').getImageData(8, 0, 1, 1).data;"
                             f"return [...d].slice(0, 3).map(x => x.toString(16).padStart(2, 0)).join('') === '{color}' }})()")

        # A dialog covers the window until a click answers it.
        asking = server.line()
        asking.send('CECHO ${$root.func.widget.confirm("",-1,-1,300,100,"Delete it?")}\n')
        browser.wait_for("document.title === 'Confirmation request' && canvas.width === 300")
        left, top = browser.run("(box => [box.left, box.top])(canvas.getBoundingClientRect())")
        browser.drag((left + 170, top + 75), (left + 171, top + 75))
        check(asking.read_until("\n") == "303 O.K. 1", "a click on Yes")
        browser.wait_for("document.title === 'main' && canvas.width === 200")
        errors = [each for each in browser.problems if "'level': 'warning'" not in str(each)]
        check(not errors, errors)

        # Whoever wrote a link, the name in it does not run, which counts until the first picture comes.
        line.command("DECLARE int $root.ran")
        browser.open(f"http://127.0.0.1:{server.port}/wizards/window.html?%24%7B%24root.ran%3D1%7D")
        browser.wait_for("document.title === 'main'")
        browser.run("shown = wanted")
        browser.drag((left + 100, top + 80), (left + 101, top + 80))
        browser.wait_for("waiting.length === 0 && !busy")
        reply = line.reply("CECHO ${$root.ran}")
        check(reply == "303 O.K. 0\n", f"a name in an address runs: {reply}")


def main():
    program = pathlib.Path(sys.argv[1]).resolve()
    server = Server(program, macros={"generic/auth/user": PASSWORDS})
    modules = server.home / ".mirel/lib/modules/command"
    modules.mkdir(parents=True)
    shutil.copy(program.parents[2] / "fixtures/modules/command/painter.so", modules)
    with server:
        line = server.line()
        session = re.match("300 ([0-9a-f]{32}) ", line.reply("SESSION_SHOW"))[1]
        line.command("SESSION_ADD ann")
        line.command("PAINT_WINDOW main 200 100 255")
        native_viewers(server, line, bytes.fromhex(session))
        logins(server, line)
        many_guesses(server, bytes.fromhex(session))
        many_viewers(server, bytes.fromhex(session))
        websocket_library(server, {"Cookie": f"session{server.port:05d}={session}"})
        browser_page(server, line, session)
    no_descriptor_left(program)


main()
