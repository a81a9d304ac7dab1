#!/usr/bin/env python3
"""Who hangs up stops his command, so that nobody else waits for it; signals end the program like QUITPROGRAM."""

import contextlib
import gzip
import os
import pathlib
import signal
import socket
import struct
import sys
import tempfile
import time

from zemtal_server import Server, check, wait_until

MACROS = {
    "generic/for_ever": ":again\nCECHO x\nGOTO again\n",
    "generic/nested": "MACRO generic/for_ever\nSPAWNPROCESS touch not_reached\n",
}


class StandIn:
    """A script that runs in place of a program."""

    def __init__(self, name, text):
        self.folder = tempfile.TemporaryDirectory()
        self.path = os.environ["PATH"]
        program = pathlib.Path(self.folder.name) / name
        program.write_text(f"#!/bin/sh\n{text}\n")
        program.chmod(0o755)

    def __enter__(self):
        os.environ["PATH"] = f"{self.folder.name}:{self.path}"

    def __exit__(self, *_):
        os.environ["PATH"] = self.path
        self.folder.cleanup()


def vanish(connection):
    """Closes it as a client does that crashes: the server learns at once that nobody reads the replies."""
    connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    connection.close()


def hanging_commands(server):
    (server.work / "packed").write_bytes(gzip.compress(b"3D32\n"))
    pid = server.work / "pid"
    server.line().reply("VOL_ADD block 200 200 200")
    for command in ("MACRO generic/for_ever", "MACRO generic/nested", "SPAWNPROCESS sleep 1000",
                    f"CECHOPROCESS echo $$ >{pid}; sleep 1000; echo", "USLEEP 600000000", "LOAD packed",
                    "FILTB_MEDIAN 100"):
        line = server.line()
        line.send(f"{command}\nSPAWNPROCESS touch not_reached\n")
        if command == "MACRO generic/for_ever":
            line.close()
        else:
            time.sleep(0.1)  # else the command might go with the connection before it begins
            if str(pid) in command:
                wait_until(lambda: pid.exists() and pid.read_text(), "the program does not start")
            vanish(line.socket)
        check(server.line().reply("CECHO a") == "303 O.K. a\n", f"{command} holds up the others")
        check(not (server.work / "not_reached").exists(), f"what stands behind {command} must not run")
    wait_until(lambda: not pathlib.Path("/proc", pid.read_text().strip()).exists(), "the program lives on")


def named_pipes(server):
    """One that nobody writes is empty; a silent writer stops only who reads."""
    path = server.work / "pipe"
    os.mkfifo(path)
    line = server.line()
    for command in ("LOAD pipe", "MERGE pipe", "MERGECLASS pipe", "MERGEGREY pipe", "MERGEROI 1 pipe",
                    f"MACRO {path}", f"SCRIPT_OUTPUT {path}", "SAVE pipe",
                    'CECHO ${$root.func.file.open("pipe", "r")}', 'CECHO ${$root.func.file.open("pipe", "w")}'):
        check(line.reply(command), command)
    writer = os.open(path, os.O_RDWR)
    line.send("LOAD pipe\n")
    time.sleep(0.1)
    vanish(line.socket)
    check(server.line().reply("CECHO a") == "303 O.K. a\n", "a silent writer holds up the others")
    os.close(writer)


def hanging_requests(server):
    session = server.line().reply("SESSION_SHOW").split()[1]
    for request in ("GET /CMD/XML/1/SPAWNPROCESS+sleep+1000 HTTP/1.1\r\n{}\r\n",
                    "POST /CMD/XML HTTP/1.1\r\nContent-Length: 24\r\nConnection: keep-alive\r\n{}\r\n"
                    "SPAWNPROCESS sleep 1000\n"):
        browser = socket.create_connection(("127.0.0.1", server.port), 60)
        browser.sendall(request.format(f"Cookie: session{server.port:05d}={session}\r\n").encode())
        browser.close()
        check(server.line().reply("CECHO a") == "303 O.K. a\n", "a closed page holds up the others")


def background_tasks_go_on(server):
    line = server.line()
    line.reply("SPAWN_BGTASK sleep 3; touch done")
    line.close()
    wait_until((server.work / "done").exists, "a background task outlives its client")


def children(server):
    tasks = pathlib.Path(f"/proc/{server.process.pid}/task").glob("*/children")
    return [int(child) for task in tasks for child in task.read_text().split()]


def signals(program):
    """The running SAVE gets done and answered; what would run for ever stops. Terminals and service managers that
    close signal all that the program has started, too, and often twice."""
    for number in (signal.SIGTERM, signal.SIGINT, signal.SIGHUP):
        with Server(program, macros=MACROS) as server:
            line = server.line()
            line.reply("VOL_ADD block 300 300 300")
            waiting = server.line()
            line.send("SAVE volume.gz\nSPAWNPROCESS touch not_reached\n")
            packers = wait_until(lambda: children(server), "SAVE must begin")
            waiting.send("MACRO generic/for_ever\n")
            for _ in range(2):
                for process in (*packers, server.process.pid):
                    with contextlib.suppress(ProcessLookupError):
                        os.kill(process, number)
                time.sleep(0.1)
            check(line.rest().startswith("30"), "SAVE is answered")
            check(server.wait() == 0, "the exit code")
            with gzip.open(server.work / "volume.gz") as volume:
                check(volume.read().startswith(b"3D32"), "SAVE ends whole")
            check(not (server.work / "not_reached").exists(), "nothing runs behind it")


def endless_script_and_signal(program):
    with Server(program, macros=MACROS) as server:
        line = server.line()
        line.send("SPAWNPROCESS touch begun\nMACRO generic/for_ever\n")
        wait_until((server.work / "begun").exists, "the script must begin")
        server.process.send_signal(signal.SIGTERM)
        check(server.wait() == 0, "an endless script ends with the program")


def main():
    with StandIn("gunzip", "sleep 1000; cat"), Server(sys.argv[1], macros=MACROS) as server:
        for test in (hanging_commands, named_pipes, hanging_requests, background_tasks_go_on):
            test(server)
    signals(sys.argv[1])
    endless_script_and_signal(sys.argv[1])


if __name__ == "__main__":
    main()
