"""What a background task writes reaches the log, and nothing of the task stays behind."""

import pathlib
import sys
import time

from zemtal_server import Server

TASK = """SPAWN_BGTASK -t "A title" echo "it's out"; echo problem >&2"""
WANTED = {"ExtApp Info": "it's out", "ExtApp Error": "A title error: problem"}


def wait_for(what, ready):
    for _ in range(1000):
        if ready():
            return
        time.sleep(0.02)
    sys.exit(f"never seen: {what}")


def children(pid):
    return "".join(path.read_text() for path in pathlib.Path(f"/proc/{pid}/task").glob("*/children"))


with Server(sys.argv[1]) as server:
    line = server.line()
    assert line.command(TASK) == ["303 O.K. Task started."]
    for kind, text in WANTED.items():
        subsystem, severity = kind.split()
        query = f'CECHO ${{$root.func.debug.getlog(1,"{subsystem}","{severity}")}}'
        wait_for(text, lambda: text in line.reply(query))
    wait_for("the end of the task", lambda: not children(server.process.pid).strip())
