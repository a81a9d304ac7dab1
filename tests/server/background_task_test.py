"""What a background task writes reaches the log, and nothing of the task stays behind."""

import pathlib
import sys

from zemtal_server import Server, wait_until

TASK = """SPAWN_BGTASK -t "A title" echo "it's out"; echo problem >&2"""
WANTED = {"ExtApp Info": "it's out", "ExtApp Error": "A title error: problem"}


def children(pid):
    return "".join(path.read_text() for path in pathlib.Path(f"/proc/{pid}/task").glob("*/children"))


with Server(sys.argv[1]) as server:
    line = server.line()
    assert line.command(TASK) == ["303 O.K. Task started."]
    for kind, text in WANTED.items():
        subsystem, severity = kind.split()
        query = f'CECHO ${{$root.func.debug.getlog(1,"{subsystem}","{severity}")}}'
        wait_until(lambda: text in line.reply(query), f"never seen: {text}")
    wait_until(lambda: not children(server.process.pid).strip(), "the task never ends")
